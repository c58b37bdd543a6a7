#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

#include <cstdint>

class QXMaterial;
class QXParameter;
class RQX3dEntity;
struct QXShaderData;

/// Draws objects in place of the fixed pipeline. Belongs to the shader manager that made it.
///
/// One object is drawn with: SelectTechnique, TakeParameters, Begin, then for each pass SetObjectParameters,
/// BeginPass, the draw and EndPass, and End at last; all between BeginShading and EndShading of the manager.
class QXShader
{
public:
    virtual ~QXShader() = default;

    virtual const char* GetName() const = 0;
    /// Whether the shader can draw.
    virtual bool IsValid() const = 0;

    /// Answers the number of passes of the selected technique.
    virtual int Begin() = 0;
    virtual void BeginPass(int pass) = 0;
    virtual void EndPass() = 0;
    /// Makes parameters set since BeginPass count for the next draw.
    virtual void CommitParameters() = 0;
    virtual void End() = 0;
    virtual void SelectTechnique(int technique) = 0;
    /// -1 when the selected technique has no pass of that name.
    virtual int FindPass(const char* name) const = 0;
    /// The material's own parameter values are used from now on.
    virtual void TakeParameters(QXShaderData* data) = 0;
    /// Brings a material's list of parameters up to date with those of the shader.
    virtual bool RefreshParameters(std::uint32_t& scratch, JxArray<QXParameter*>& parameters) = 0;
    virtual void GetDefaultTechnique(int& technique, JxString& name) const = 0;
    /// -1 when no technique matches. `choose` is the flag that the material keeps with the name.
    virtual int FindTechnique(const char* name, bool choose) const = 0;
    /// Whether every pass of the technique moves the vertices by a program of its own.
    virtual bool HasVertexPrograms(int technique) const = 0;
    /// Variant 0 is for drivers of kind QXRasterizerDriverKind::Direct3D, variant 1 for the others.
    virtual void SetSource(const char* text, int variant) = 0;
    /// Keeps the shader out of what users see and save.
    virtual void MarkAsBuiltIn() = 0;
    /// Once for each object, after its transform was set. The entity may be null here and below.
    virtual void PrepareForObject(RQX3dEntity* entity, QXMaterial* material, QXShaderData* data,
                                  QXRenderContext* renderContext) = 0;
    /// Once for each pass.
    virtual void SetObjectParameters(RQX3dEntity* entity, QXMaterial* material, QXShaderData* data,
                                     QXRenderContext* renderContext) = 0;
};

/// Makes and finds shaders. The system holds none: callers ask the engine context for the manager of this
/// GUID and draw with the fixed pipeline when there is none.
class QXShaderManager : public QXBaseManager
{
public:
    static constexpr QXGuid Guid{0xBA495345, 0x5252B45F};

    using QXBaseManager::QXBaseManager;

    /// Whether entities that ask for it are skinned by their shader.
    virtual bool SkinsInHardware() const = 0;
    /// Whether anaglyph pictures can't be made now.
    virtual bool RefusesAnaglyph() const = 0;

    /// Bracket the shader passes of one object, or of many that are drawn in a row.
    virtual void BeginShading(QXRenderContext* renderContext) = 0;
    virtual void EndShading(QXRenderContext* renderContext) = 0;

    virtual void GetShaderVersions(float& vertexVersion, float& pixelVersion) const = 0;
    virtual int CountShaders() const = 0;
    /// Null when there is no shader of that name.
    virtual QXShader* FindShader(const char* name) const = 0;
    virtual QXShader* MakeShader(const char* name) = 0;
    virtual void ReleaseShader(QXShader* shader) = 0;
    /// False with the reasons in `errors`.
    virtual bool CompileShader(QXShader* shader, JxArray<JxString>& errors) = 0;

    virtual void OnRenderContextCreated(QXRenderContext* renderContext) = 0;
    virtual void OnRenderContextDestroyed(QXRenderContext* renderContext) = 0;

    /// A shader compiled under another value has to be compiled again.
    virtual std::uint32_t GetChangeCounter() const = 0;
    /// How tangent frames are built: from the corners of the faces, else summed over the faces.
    virtual bool UsesCornerTangents() const = 0;

    // Written by whoever draws, for the shaders to read.
    int passCount = 0; ///< of the current shader
    int currentPass = 0;
};
