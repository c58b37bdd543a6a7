#pragma once

#include "mathlib/containers/JxHashMap.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/pictures/JxColor.h"
#include "render/rasterizer/QXRenderStates.h"

#include <cstdint>

class GeExportContext;
class QXMaterial;
class QXParameter;
class QXTexture;

/// The material effect that a description asks for by name, with its textures and parameters as texts. A
/// texture goes by the name that the effect has for it, or by "Texture 1" to "Texture 3".
struct GeEffectSettings
{
    struct Value
    {
        JxString text;
        QXTexture* texture = nullptr; ///< what the text names, where that is known
    };

    void SetValue(const char* name, const char* text) { values.Insert(name, {text, nullptr}); }
    /// Answers the effect's number; -1, and the material has no effect, when the engine has none of that
    /// name.
    int Apply(QXMaterial& material, GeExportContext& scene) const;

    JxString effectName;
    JxHashMap<JxString, Value> values;
};

/// Everything of which a material is made.
struct GeMaterialDesc
{
    /// Keeps the parameter's present value for the effect. False, and nothing is kept, for null and for a
    /// value without text.
    bool SetEffectParameter(const char* name, QXParameter* parameter);
    void FillMaterial(QXMaterial& material, GeExportContext& scene) const;

    JxColor diffuse{0.7f, 0.7f, 0.7f, 1.0f};
    JxColor specular{0.0f, 0.0f, 0.0f, 1.0f};
    JxColor ambient{0.0f, 0.0f, 0.0f, 1.0f};
    JxColor emissive{0.0f, 0.0f, 0.0f, 1.0f};
    float power = 0.0f;
    QXTexture* mainTexture = nullptr;
    GeEffectSettings effect;
    bool twoSided = false;
    std::uint32_t fillMode = QXFillMode::Solid;
    std::uint32_t shadeMode = QXShadeMode::Gouraud;
    bool alphaBlend = false;
    std::uint32_t sourceBlend = QXBlendFactor::One;
    std::uint32_t destBlend = QXBlendFactor::Zero;
    bool perspectiveCorrect = true;
    std::uint32_t minFilter = QXFilterMode::Linear;
    std::uint32_t magFilter = QXFilterMode::Linear;
    std::uint32_t textureBlendMode = QXTextureBlendMode::ModulateAlpha;
    std::uint32_t depthFunc = QXCompareFunction::LessEqual;
    bool depthWrite = true;
};
