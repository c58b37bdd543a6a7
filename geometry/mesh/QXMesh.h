#pragma once

#include "Sources/objects/QXBeObject.h"
#include "geometry/mesh/MeshTypes.h"
#include "render/scene/RenderCallbackList.h"

#include <cstdint>

class QXMaterial;
class QXMesh;
class RQX3dEntity;
struct JxBox;
struct QXShaderData;

/// Functions called while a mesh is drawn: before it, after it or in its place.
using QXMeshDrawCallbacks = RenderCallbacks<RQX3dEntity*, QXMesh*>;
using QXMeshDrawCallback = QXMeshDrawCallbacks::Callback;

/// Triangles with materials, and lines. Channels add further layers of texture coordinates, colours or plain
/// numbers, each with a material of its own.
///
/// Indexes count from 0. Setters ignore an index that doesn't exist; getters answer a neutral value then and
/// leave outputs as they were. Faces may name missing vertices only while there are none at all. Materials
/// and shader data are borrowed.
class QXMesh : public QXBeObject
{
public:
    /// Names the texture coordinates and colours of the vertices themselves where a channel is asked for.
    static constexpr int BaseChannel = -1;

    using QXBeObject::QXBeObject;

    /// Whether any material lets what lies behind it show through.
    virtual bool IsDrawnTransparent() = 0;
    virtual void ForceTransparent(bool on) = 0;
    /// QXWrapMode.
    virtual void SetUVLooping(std::uint32_t mode) = 0;
    virtual std::uint32_t GetUVLooping() const = 0;
    virtual void SetLitMode(QXLitMode mode) = 0;
    virtual QXLitMode GetLitMode() const = 0;
    /// QXMeshFlags. Switching KeepsTangents builds or frees the tangents.
    virtual std::uint32_t GetMeshFlags() const = 0;
    virtual void SetMeshFlags(std::uint32_t flags) = 0;

    // For whoever moves vertices: vertex animations and behaviours. Meshes made of patches answer with their
    // control points. Call one of the Done operations after the last change.

    /// To be called before the first change. The mesh loses the expression of its blend shapes; the next
    /// drawing adds it again.
    virtual QXVertexArray<JxVec3> GetDeformPositions() = 0;
    /// All of them, also those that the present level of detail doesn't draw.
    virtual int GetDeformVertexCount() const = 0;
    virtual void GetDeformPosition(int index, JxVec3& position) const = 0;
    virtual void SetDeformPosition(int index, const JxVec3& position) = 0;
    /// The normals of a lit mesh are rebuilt or, when they came with the positions, only those of its faces
    /// are out of date.
    virtual void DeformPositionsDone(bool rebuildNormals, bool faceNormalsStale) = 0;
    virtual QXVertexArray<JxVec2> GetDeformUVs(int channel = BaseChannel) = 0;
    virtual int GetDeformUVCount(int channel = BaseChannel) const = 0;
    virtual void GetDeformUV(int index, float& u, float& v, int channel = BaseChannel) const = 0;
    virtual void SetDeformUV(int index, float u, float v, int channel = BaseChannel) = 0;
    virtual void DeformUVsDone(int channel = BaseChannel) = 0;

    // Vertices

    virtual int GetVertexCount() const = 0;
    /// New vertices are white and otherwise 0. A change of the count drops the blend shapes.
    virtual void SetVertexCount(int count) = 0;
    virtual void SetVertexColor(int index, std::uint32_t argb) = 0;
    virtual void SetVertexSpecularColor(int index, std::uint32_t argb) = 0;
    virtual void SetVertexNormal(int index, const JxVec3& normal) = 0;
    virtual void SetVertexPosition(int index, const JxVec3& position) = 0;
    virtual void SetVertexUV(int index, float u, float v, int channel = BaseChannel) = 0;
    virtual QXVertexArray<std::uint32_t> GetColorArray(int channel = BaseChannel) = 0;
    virtual QXVertexArray<std::uint32_t> GetSpecularArray() = 0;
    virtual QXVertexArray<JxVec3> GetNormalArray() = 0;
    virtual QXVertexArray<JxVec3> GetPositionArray() = 0;
    /// For a channel of floats, its data: as many floats for each vertex as its type says.
    virtual QXVertexArray<JxVec2> GetUVArray(int channel = BaseChannel) = 0;
    virtual std::uint32_t GetVertexColor(int index) const = 0;
    virtual std::uint32_t GetVertexSpecularColor(int index) const = 0;
    virtual void GetVertexNormal(int index, JxVec3& normal) const = 0;
    virtual void GetVertexPosition(int index, JxVec3& position) const = 0;
    virtual void GetVertexUV(int index, float& u, float& v, int channel = BaseChannel) const = 0;

    virtual void TranslateVertices(const JxVec3& offset) = 0;
    virtual void ScaleVertices(float x, float y, float z, const JxVec3* pivot = nullptr) = 0;
    virtual void ScaleVertices(const JxVec3& scale, const JxVec3* pivot = nullptr) = 0;
    /// Around the origin, by an angle in radians.
    virtual void RotateVertices(const JxVec3& axis, float angle) = 0;

    // To be called after changes through the arrays.

    virtual void PositionsChanged() = 0;
    virtual void UVsChanged(int channel = BaseChannel) = 0;
    virtual void NormalsChanged() = 0;
    virtual void ColorsChanged() = 0;

    // Faces

    virtual int GetFaceCount() const = 0;
    /// New faces name vertex 0 three times and have no material.
    virtual void SetFaceCount(int count) = 0;
    /// Three vertex indexes for each face.
    virtual std::uint32_t* GetFaceIndexArray() = 0;
    virtual void GetFaceVertexIndices(int face, int& a, int& b, int& c) const = 0;
    virtual QXMaterial* GetFaceMaterial(int face) const = 0;
    virtual const JxVec3& GetFaceNormal(int face) = 0;
    /// The vertex at a corner from 0 to 2; null when there is none.
    virtual QXMeshVertex* GetFaceVertex(int face, int corner) = 0;
    /// One record for each face, with its present normal; null without faces.
    virtual QXMeshFace* GetFaceRecordArray() = 0;
    virtual void SetFaceVertexIndices(int face, int a, int b, int c) = 0;
    virtual void SetFacesMaterial(const int* faces, int count, QXMaterial* material) = 0;
    virtual void SetFaceMaterial(int face, QXMaterial* material) = 0;
    /// Merged, the faces join those that have the new material already.
    virtual void ReplaceMaterial(QXMaterial* oldMaterial, QXMaterial* newMaterial, bool merge = false) = 0;
    /// For all faces.
    virtual void SetMeshMaterial(QXMaterial* material) = 0;

    /// Gives every corner of every face a vertex of its own.
    virtual void SplitVertices() = 0;
    /// Joins vertices that are equal in everything.
    virtual void MergeVertices() = 0;

    // Lines

    virtual void SetLineCount(int count) = 0;
    virtual int GetLineCount() const = 0;
    /// Two vertex indexes for each line.
    virtual std::uint32_t* GetLineIndexArray() = 0;
    virtual void SetLine(int line, int a, int b) = 0;
    virtual void GetLine(int line, int& a, int& b) const = 0;
    /// Joins that many vertices, and the one behind them, in a row. Answers the line that follows.
    virtual int MakeLineStrip(int firstLine, int count, int firstVertex) = 0;

    /// Removes faces, lines, materials and channels, and the vertices unless they are to stay.
    virtual void ClearGeometry(bool keepVertices = false) = 0;
    virtual void ReverseWinding() = 0;
    /// Removes faces without area, and then all vertices that no face uses.
    virtual void RemoveDegenerateFaces() = 0;
    /// What is drawn will be made again from the faces.
    virtual void InvalidateRenderData() = 0;

    // Extent

    /// Reaches from GetBoxCenter to the farthest vertex.
    virtual float GetRadius() = 0;
    virtual const JxBox& GetLocalBox() = 0;
    /// The mean of all vertices; not the middle of the box.
    virtual const JxVec3& GetBoxCenter() = 0;

    // Channels

    virtual int GetChannelCount() const = 0;
    /// The channel of the material, which is added when there is none; -1 for null. Its texture coordinates
    /// are 0 or copies of those of the vertices.
    virtual int AddChannel(QXMaterial* material, bool copyBaseUVs) = 0;
    virtual void RemoveChannelsUsing(const QXShaderData* shaderData) = 0;
    virtual void RemoveChannel(int index) = 0;
    virtual void RemoveChannelOfMaterial(const QXMaterial* material) = 0;
    /// -1 for none, here and below.
    virtual int FindChannelOfMaterial(const QXMaterial* material) const = 0;
    virtual int FindChannelByShader(const QXMaterial* material, const QXShaderData* shaderData) const = 0;
    virtual QXShaderData* GetChannelShaderData(int index) const = 0;
    virtual void ActivateChannel(int index, bool on) = 0;
    virtual bool IsChannelActive(int index) const = 0;
    virtual void ActivateAllChannels(bool on) = 0;
    virtual void SetChannelLit(int index, bool lit) = 0;
    virtual bool IsChannelLit(int index) const = 0;
    /// QXChannelFlags. Switching OwnColors and BaseUVs makes or frees the channel's colours and data.
    virtual std::uint32_t GetChannelFlags(int index) const = 0;
    virtual void SetChannelFlags(int index, std::uint32_t flags) = 0;
    virtual QXMaterial* GetChannelMaterial(int index) const = 0;
    /// QXBlendFactor.
    virtual std::uint32_t GetChannelSourceBlend(int index) const = 0;
    virtual std::uint32_t GetChannelDestBlend(int index) const = 0;
    /// Channels of floats take no material.
    virtual void SetChannelMaterial(int index, QXMaterial* material) = 0;
    virtual void SetChannelSourceBlend(int index, std::uint32_t factor) = 0;
    virtual void SetChannelDestBlend(int index, std::uint32_t factor) = 0;
    virtual void SetChannelShader(int index, int technique, QXShaderData* shaderData) = 0;

    // Normals

    /// Of faces and vertices.
    virtual void BuildNormals() = 0;
    virtual void BuildFaceNormals() = 0;

    // Drawing

    virtual QXResult Draw(QXRenderContext* renderContext, RQX3dEntity* entity) = 0;
    /// False for a null function and for one that is there with the same argument. A temporary callback goes
    /// with the end of the frame.
    virtual bool AddPreRenderCallback(QXMeshDrawCallback function, std::intptr_t argument,
                                      bool temporary = false) = 0;
    virtual bool RemovePreRenderCallback(QXMeshDrawCallback function, std::intptr_t argument) = 0;
    virtual bool AddPostRenderCallback(QXMeshDrawCallback function, std::intptr_t argument,
                                       bool temporary = false) = 0;
    virtual bool RemovePostRenderCallback(QXMeshDrawCallback function, std::intptr_t argument) = 0;
    /// The function that draws in place of the mesh.
    virtual void SetRenderCallback(QXMeshDrawCallback function, std::intptr_t argument) = 0;
    virtual void RemoveRenderCallback() = 0;
    virtual void RemoveAllCallbacks() = 0;

    // Materials that faces have

    virtual int GetMaterialCount() = 0;
    virtual QXMaterial* GetMaterial(int index) = 0;
    virtual const int* GetMaterialFaceList(int index, int& count) = 0;

    // Weights of vertices: one free number for each

    virtual int GetVertexWeightCount() const = 0;
    /// New weights are 0.
    virtual void SetVertexWeightCount(int count) = 0;
    virtual float* GetVertexWeightArray() = 0;
    virtual float GetVertexWeight(int index) const = 0;
    virtual void SetVertexWeight(int index, float weight) = 0;

    /// Takes only the vertices out of a saved state.
    virtual QXResult LoadVertices(QXChunk* chunk) = 0;

    // Level of detail. A progressive mesh can be drawn with any number of its vertices.

    virtual void SetRenderedVertexCount(int count) = 0;
    virtual int GetRenderedVertexCount() const = 0;
    /// Reorders vertices and faces and removes the blend shapes. -1 when it can't be done.
    virtual QXResult BuildProgressiveMesh() = 0;
    virtual void DestroyProgressiveMesh() = 0;
    virtual bool HasProgressiveMesh() const = 0;
    /// Changes of detail go smoothly.
    virtual void SetGeomorph(bool on) = 0;
    virtual bool IsGeomorphOn() const = 0;
    /// The distance between two smoothly joined levels, in vertices; 0 for halves.
    virtual void SetGeomorphSteps(int count) = 0;
    virtual int GetGeomorphSteps() const = 0;

    // More of channels

    /// The channel draws these triangles only, given as vertex indexes, three for each.
    virtual bool SetChannelFaces(int index, int indexCount, const std::uint32_t* indices) = 0;
    /// The channel draws the faces of these materials only, given by their indexes as in GetMaterial. False,
    /// with nothing changed, when one doesn't exist or is there twice.
    virtual bool SetChannelGroups(int index, const int* materials, int count) = 0;
    /// The vertex that stands in for the given one when the detail is lower.
    virtual int GetCollapsedVertex(int vertex) const = 0;
    /// As AddChannel. Channels of floats (QXChannelDataType) are always new and may be without material.
    virtual int AddChannelEx(QXMaterial* material, bool copyBaseUVs, int dataType) = 0;
    virtual int GetChannelDataType(int index) const = 0;
    /// Drops the channel's data when the type changes; forced, in any case.
    virtual void SetChannelDataType(int index, int dataType, bool force = false) = 0;
    /// As many floats as the channel's type has.
    virtual void SetChannelVertexData(int vertex, int channel, const float* values) = 0;
    virtual void GetChannelVertexData(int vertex, int channel, float* values) const = 0;

    // Blend shapes

    virtual void SetBlendShapes(const QXBlendShapeData& shapes) = 0;
    virtual void GetBlendShapes(QXBlendShapeData& shapes) const = 0;
    virtual int GetBlendShapeCount() const = 0;
    virtual const JxString& GetBlendShapeName(int index) const = 0;
    /// -1 when there is none of that name.
    virtual int FindBlendShape(const char* name) const = 0;
};
