#pragma once

#include "Sources/objects/QXBeObject.h"
#include "mathlib/pictures/JxColor.h"

#include <cstdint>
#include <memory>

class QXParameter;
class QXRenderContext;
class QXShader;
class QXTexture;
struct QXShaderData;

/// How a surface is drawn: colours, up to four textures with their stages, blending, depth and alpha test, an
/// effect that combines the textures, or a shader. The values of stages and states are the numbers of
/// render/rasterizer/QXRenderStates.h.
///
/// Textures, shaders and parameters are borrowed from the engine context. Every setter renews the material's
/// change stamp.
class QXMaterial : public QXBeObject
{
public:
    static constexpr int TextureCount = 4;

    using QXBeObject::QXBeObject;

    virtual float GetPower() const = 0;
    /// Specular exponent. Nothing shines up to 0.05.
    virtual void SetPower(float power) = 0;
    virtual const JxColor& GetAmbient() const = 0;
    virtual void SetAmbient(const JxColor& color) = 0;
    virtual const JxColor& GetDiffuse() const = 0;
    virtual void SetDiffuse(const JxColor& color) = 0;
    virtual const JxColor& GetSpecular() const = 0;
    virtual void SetSpecular(const JxColor& color) = 0;
    virtual const JxColor& GetEmissive() const = 0;
    virtual void SetEmissive(const JxColor& color) = 0;

    /// Texture 0 is the main texture; 1 to 3 are for effects. Null for any other index.
    virtual QXTexture* GetTexture(int index = 0) const = 0;
    virtual void SetTexture(int index, QXTexture* texture) = 0;
    virtual void SetMainTexture(QXTexture* texture) = 0;
    virtual void SetTextureBlendMode(std::uint32_t mode) = 0;
    virtual std::uint32_t GetTextureBlendMode() const = 0;
    virtual void SetTextureMinFilter(std::uint32_t filter) = 0;
    virtual std::uint32_t GetTextureMinFilter() const = 0;
    virtual void SetTextureMagFilter(std::uint32_t filter) = 0;
    virtual std::uint32_t GetTextureMagFilter() const = 0;
    virtual void SetTextureAddressMode(std::uint32_t mode) = 0;
    virtual std::uint32_t GetTextureAddressMode() const = 0;
    virtual void SetTextureBorderColor(std::uint32_t argb) = 0;
    virtual std::uint32_t GetTextureBorderColor() const = 0;

    virtual void SetSourceBlend(std::uint32_t factor) = 0;
    virtual void SetDestBlend(std::uint32_t factor) = 0;
    virtual std::uint32_t GetSourceBlend() const = 0;
    virtual std::uint32_t GetDestBlend() const = 0;
    virtual bool IsTwoSided() const = 0;
    virtual void SetTwoSided(bool on) = 0;
    virtual bool HasTwoSidedLighting() const = 0;
    virtual void SetTwoSidedLighting(bool on) = 0;
    virtual bool IsDepthWriteOn() const = 0;
    virtual void SetDepthWrite(bool on) = 0;
    virtual bool IsAlphaBlendOn() const = 0;
    virtual void SetAlphaBlend(bool on) = 0;
    virtual std::uint32_t GetDepthFunc() const = 0;
    virtual void SetDepthFunc(std::uint32_t function) = 0;
    virtual bool IsPerspectiveCorrectOn() const = 0;
    virtual void SetPerspectiveCorrect(bool on) = 0;
    virtual void SetFillMode(std::uint32_t mode) = 0;
    virtual std::uint32_t GetFillMode() const = 0;
    virtual void SetShadeMode(std::uint32_t mode) = 0;
    virtual std::uint32_t GetShadeMode() const = 0;

    /// Hands the material to the rasterizer of the render context. Without lighting the colours stay.
    virtual bool ApplyToContext(QXRenderContext* renderContext, bool lighting, int stage) = 0;
    /// Whether what lies behind a surface shows through it, so that it has to be drawn after all others.
    virtual bool IsTransparent() const = 0;

    virtual bool IsAlphaTestOn() const = 0;
    virtual void SetAlphaTest(bool on) = 0;
    virtual std::uint32_t GetAlphaFunc() const = 0;
    virtual void SetAlphaFunc(std::uint32_t function) = 0;
    virtual std::uint8_t GetAlphaRef() const = 0;
    virtual void SetAlphaRef(std::uint8_t reference) = 0;

    /// Takes a QXMaterialEffect or the number of one that was added. An effect that has a parameter gets it
    /// here.
    virtual void SetEffect(int effect) = 0;
    virtual int GetEffect() const = 0;
    /// Null when the effect has none.
    virtual QXParameter* GetEffectParameter() const = 0;

    // Shaders. Without a shader manager a material keeps the names of what it would draw with.

    /// Null when the material has no shader data. With refresh, the parameters and the technique are first
    /// brought up to date with the shader.
    virtual QXShaderData* GetShaderData(bool refresh = false) = 0;
    /// Null takes the shader away.
    virtual void SetShader(QXShader* shader) = 0;
    virtual void SetShaderByName(const char* name) = 0;
    /// 0, or what the parameter answers; not 0 as well when there is no parameter of that name. The value has
    /// the size of the parameter's type.
    virtual QXResult SetShaderParamByName(const char* name, const void* value) = 0;
    virtual QXResult SetShaderParamFrom(const char* name, const QXObject* object) = 0;
    virtual QXResult GetShaderParamByName(const char* name, void* value) const = 0;
    virtual QXObject* GetShaderParamObject(const char* name) const = 0;
    virtual void SetShaderData(std::unique_ptr<QXShaderData> data) = 0;
    /// Destroys the parameters of a record as well.
    virtual void FreeShaderData(std::unique_ptr<QXShaderData>& data) = 0;
};
