#pragma once

#include "Sources/objects/QXObjectArrays.h"
#include "entities/RQX3dEntity.h"
#include "entities/pointcloud/CloudAttributes.h"
#include "entities/pointcloud/CloudDrawGroups.h"
#include "entities/pointcloud/CloudIterator.h"
#include "entities/pointcloud/CloudSelection.h"
#include "entities/pointcloud/CloudVertexLayout.h"

#include <functional>

class QXDataArray;
class QXGroup;
class QXMaterial;
struct QXRenderSettings;

/// A large number of points with a place each, and with attributes: a colour, a normal, a small number and
/// whatever users add. The places are kept in an octree, as exactly as wanted; the points are numbered from 0
/// in the order in which they were given.
///
/// The cloud draws itself from vertex buffers that it fills over several frames, at one of four levels of
/// detail: level 0 shows all points.
class RQX3dPointCloud : public RQX3dEntity
{
public:
    static constexpr int MaxClipPlanes = 4;

    explicit RQX3dPointCloud(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;
    bool WantsDrawing() const override;
    bool NeedsBlending() const override;
    bool Draw(QXRenderContext* renderContext, std::uint32_t drawFlags) override;
    /// 1 for a point within the pick tolerance, the one nearest to the origin.
    int IntersectRay(const JxVec3& origin, const JxVec3& end, QXRayHit* hit,
                     const RQX3dEntity* reference = nullptr, std::uint32_t flags = 0) override;
    void RecomputeBox(bool world = true) override;

    // Points. Selections stay, but are empty then.

    /// A text file with a line for each point; see RQX3dPointCloud_textfile.cpp. False when it can't be read.
    virtual bool LoadTextFile(const char* path);
    /// All arrays but the positions may be null. Colours are A8R8G8B8. The precision says how far a point may
    /// be moved along each axis; for one of length 0 the usual precision is used and written there. False
    /// without points.
    virtual bool BuildFromArrays(int count, const JxVec3* positions, const JxVec3* normals,
                                 const std::uint32_t* colors, const std::uint8_t* values, JxVec3& precision);
    /// From three columns of floats, or one of vectors or of texts.
    virtual bool CreateFromArray(const QXDataArray* array, int columnX, int columnY, int columnZ);
    virtual void Clear(bool keepSelections = false);

    // Looks

    /// Only for clouds with normals.
    virtual void EnableLighting(bool on);
    virtual bool IsLightingEnabled() const;
    virtual void SetPointSize(float size);
    virtual float GetPointSize() const;
    /// Hidden points leave the selections visible.
    virtual void ShowPoints(bool on);
    virtual bool ArePointsShown() const;
    virtual void SetPickTolerance(float distance);
    virtual float GetPickTolerance() const;
    /// Draws each point as a picture, with the material.
    virtual void SetPointSprites(bool on);
    virtual bool UsesPointSprites() const;
    virtual void SetMaterial(QXMaterial* newMaterial);
    virtual QXMaterial* GetMaterial() const;
    /// Draws all points in the material's diffuse colour.
    virtual void SetUseMaterialColor(bool on);
    virtual bool UsesMaterialColor() const;
    /// 0 to 3.
    virtual void SetDisplayLevel(int level);
    virtual int GetDisplayLevel() const;
    /// For levels 1 to 3; at most as many points as the level above has.
    virtual void SetLevelPointCount(int level, int count);
    /// 0 for a level that doesn't exist.
    virtual int GetLevelPointCount(int level) const;
    /// At most MaxClipPlanes.
    virtual void SetClipPlaneCount(int count);
    virtual int GetClipPlaneCount() const;
    /// Planes of the world: what lies behind one isn't drawn.
    virtual void SetClipPlane(int index, const JxPlane& plane);
    virtual void GetClipPlane(int index, JxPlane& plane) const;

    // What there is

    virtual int GetPointCount() const;
    virtual int GetTreeMemory() const;
    virtual int GetDrawGroupCount() const;
    virtual std::int64_t GetVertexDataSize() const;
    /// Text files give positions that are moved by this and then scaled.
    virtual const JxVec3& GetTranslation() const;
    virtual float GetRescale() const;
    /// Moves the origin of the cloud's frame and leaves the points where they are.
    virtual void SetPivot(const JxVec3& position, const RQX3dEntity* reference = nullptr);
    /// Ends the iterator made before. It lives until the cloud gets other points.
    virtual CloudIterator* MakeIterator();

    // Selections, which belong to the cloud. Queries answer how many points were added; with `replace` the
    // selection is emptied first. They stop at the selection's capacity.

    virtual CloudSelection* AddSelection(const char* name, int capacity);
    virtual int GetSelectionCount() const;
    virtual CloudSelection* FindSelection(const char* name) const;
    virtual CloudSelection* GetSelection(int index) const;
    virtual void RemoveSelectionByName(const char* name);
    virtual void RemoveSelection(CloudSelection* selection);

    /// The nearest point within the pick tolerance. The place is one of the render context's window.
    virtual int SelectAtScreenPoint(QXRenderContext* renderContext, const JxVec2& place,
                                    CloudSelection* selection, bool replace);
    // Shapes are those of the cloud's frame.
    virtual int SelectInOrientedBox(const JxOrientedBox& box, CloudSelection* selection, bool replace);
    virtual int SelectInBox(const JxBox& box, CloudSelection* selection, bool replace);
    virtual int SelectInSphere(const JxSphere& sphere, CloudSelection* selection, bool replace);
    virtual int SelectInCone(const JxCone& cone, CloudSelection* selection, bool replace);
    /// Within the active mesh, which is taken as convex.
    virtual int SelectInEntity(RQX3dEntity* entity, CloudSelection* selection, bool replace);
    virtual int SelectInEntities(const JxArray<QXObject*>* entities, CloudSelection* selection, bool replace);
    virtual int SelectInGroup(QXGroup* group, CloudSelection* selection, bool replace);

    // Attributes, by their index (CloudAttributes::Index). Values of disabled ones are 0, the colour white,
    // and can't be set.

    virtual bool AreNormalsEnabled() const;
    virtual bool AreColorsEnabled() const;
    virtual void EnableNormals(bool on);
    virtual void EnableColors(bool on);
    virtual std::uint32_t GetPointColor(int point) const;
    virtual void SetPointColor(int point, std::uint32_t argb);
    virtual JxVec3 GetPointNormal(int point) const;
    virtual void SetPointNormal(int point, const JxVec3& normal);
    virtual std::uint8_t GetPointValue(int point) const;
    virtual void SetPointValue(int point, std::uint8_t value);

    /// Answers the index. An attribute of that name stays as it is.
    virtual int AddAttribute(const CloudAttributeDesc& desc);
    /// Not for the attributes that every cloud has.
    virtual void RemoveAttribute(int index);
    /// -1 when there is none.
    virtual int FindAttribute(const char* name) const;
    virtual int GetAttributeCount() const;
    virtual const CloudAttributeDesc* GetAttributeDesc(int index) const;
    /// Of colours and normals only the flags can change. Values of another size start at 0.
    virtual void SetAttributeDesc(int index, const CloudAttributeDesc& desc);
    virtual bool IsAttributeEnabled(int index) const;
    virtual void EnableAttribute(int index, bool on);
    virtual bool IsAttributeInVertexBuffer(int index) const;
    virtual void SetAttributeInVertexBuffer(int index, bool on);
    virtual std::uint32_t GetAttributeInt(int point, int index) const;
    virtual float GetAttributeFloat(int point, int index) const;
    virtual void SetAttributeInt(int point, int index, std::uint32_t value);
    virtual void SetAttributeFloat(int point, int index, float value);

    /// One number for each point. Floats become (number + offset) * scale. False when something is missing;
    /// what was read stays.
    virtual bool LoadAttributesFromTextFile(int index, const char* path, float offset, float scale);
    virtual bool LoadAttributesFromArray(int index, const QXDataArray* array, int column, float offset,
                                         float scale);

    // For selections

    const CloudAttributes& GetAttributes() const { return attributes; }
    /// Another number after each change of what vertices hold besides positions.
    std::uint32_t GetStreamsChange() const { return streamsChange; }
    /// Before points are drawn: their own colours answer to light, and they hide each other.
    static void SetPointStates(QXRasterizerContext& rasterizer, bool lit);
    /// Calls `draw` as often as the material asks for. It may be null, and counts for sprites and shaders.
    void DrawWithMaterial(QXRenderContext& renderContext, QXMaterial* drawnMaterial, bool asSprites,
                          std::span<const JxPlane> clippedBy, const std::function<void()>& draw) const;

private:
    QXRenderSettings* FindSettings() const;
    void ReportToConsole(const char* text, bool wantsAttention = true) const;

    static bool CanHold(int pointCount);
    JxVec3 CompletePrecision(const JxVec3& wanted, const JxBox& box) const;
    bool Build(const JxBox& box, const JxVec3& newPrecision, int count, const JxVec3* positions,
               const JxVec3* normals, const std::uint32_t* colors, const std::uint8_t* values);
    void SetTree(CloudTree&& newTree);
    void ResetLevelCounts();
    static float GetUsualPickTolerance(const JxBox& box);

    /// After a change of an attribute's values or of what goes into the vertices.
    void AttributeChanged(int index);
    void VerticesChanged();

    template <class Shape>
    int Select(const Shape& shape, CloudSelection* selection, bool replace);
    bool FindAlongRay(const JxRay& ray, bool isSegment, JxVec3& position, int& point) const;

    void SaveCloud(QXChunk& chunk) const;
    void LoadCloud(QXChunk& chunk);
    void LoadDescription(QXChunk& chunk);
    void LoadLook(QXChunk& chunk);
    void LoadSelections(QXChunk& chunk);

    void ReportMemory(QXRenderSettings& settings) const;
    void PrepareGroups(const QXRasterizerContext& rasterizer, QXRenderSettings& settings);
    void Cull(QXRasterizerContext& rasterizer);
    void FillBuffers(QXRasterizerContext& rasterizer, int level, float budget);
    bool FillBuffer(QXRasterizerContext& rasterizer, const CloudDrawGroup& group, CloudDrawBuffer& buffer,
                    std::uint32_t levelMask);
    void ReleaseHiddenBuffers(QXRasterizerContext& rasterizer);
    bool IsReady(const CloudDrawBuffer& buffer, const QXRasterizerContext& rasterizer) const;
    void FindStandIns(const QXRasterizerContext& rasterizer, QXRenderSettings& settings);
    void DrawPoints(QXRenderContext& renderContext, QXRenderSettings& settings);
    void DrawGroups(QXRasterizerContext& rasterizer, QXRenderSettings& settings) const;

    CloudAttributes attributes;
    CloudTree tree;
    JxVec3 precision;
    JxVec3 translation;
    float rescale = 1.0f;
    std::unique_ptr<CloudIterator> iterator;
    std::vector<std::unique_ptr<CloudSelection>> selections;

    QXMaterial* material = nullptr;
    float pointSize = 1.0f;
    float pickTolerance = 1.0f;
    bool usesMaterialColor = false;
    bool usesPointSprites = false;
    bool isLit = false;
    bool arePointsShown = true;
    int displayLevel = 0;
    std::array<int, CloudLevels::Count> levelCounts{};
    std::array<JxPlane, MaxClipPlanes> clipPlanes{};
    int clipPlaneCount = 0;

    CloudDrawGroups groups;
    CloudVertexLayout vertexLayout;
    // Each rasterizer context has buffers of its own, which know the changes that they have.
    std::uint32_t positionsChange = 1;
    std::uint32_t streamsChange = 1; ///< of colours, normals and other attributes
    std::uint32_t materialColor =
        0; ///< in which the points were drawn last, when they take that of the material
    bool areLevelsCurrent = false;
    bool lacksBuffers = false; ///< the rasterizer has refused one
};
