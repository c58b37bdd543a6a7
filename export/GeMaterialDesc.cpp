/*
 * Carries a material description over to an engine material. SetEffectParameter stores parameter
 * values by name, FillMaterial sets the plain states, and then the effect settings look up their
 * effect and give it the stored values. Textures are matched by the effect's names for them,
 * parameters by the names of the struct's members.
 */
#include "export/GeMaterialDesc.h"

#include "Sources/objects/QXObjectCast.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXStructParameterView.h"
#include "export/GeExportContext.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "render/QXMaterialEffect.h"
#include "render/QXRenderManager.h"

#include <algorithm>

bool GeMaterialDesc::SetEffectParameter(const char* name, QXParameter* parameter)
{
    if (!name || !parameter)
        return false;
    // Textures of different folders may have one name, or none, so the text alone wouldn't do.
    QXObject* object = parameter->GetTypeClassId() != 0 ? parameter->ReadObjectValue() : nullptr;
    auto* texture = QXCastObject<QXTexture>(object, QXClassIds::Texture);
    // Called with null, this only tells the size; the second call below fills the buffer.
    const int size = parameter->FormatValueText(nullptr);
    // A texture without a name is still kept, because its pointer is enough for Apply.
    if (size <= 1 && !texture) // at most a terminator
        return false;
    JxString text(size);
    if (size > 0)
        parameter->FormatValueText(text.Data());
    effect.values.Insert(name, {text.CStr(), texture});
    return true;
}

void GeMaterialDesc::FillMaterial(QXMaterial& material, GeExportContext& scene) const
{
    material.SetDiffuse(diffuse);
    material.SetSpecular(specular);
    material.SetAmbient(ambient);
    material.SetEmissive(emissive);
    material.SetPower(power);
    material.SetMainTexture(mainTexture);
    material.SetTwoSided(twoSided);
    material.SetFillMode(fillMode);
    material.SetShadeMode(shadeMode);
    material.SetAlphaBlend(alphaBlend);
    material.SetSourceBlend(sourceBlend);
    material.SetDestBlend(destBlend);
    material.SetPerspectiveCorrect(perspectiveCorrect);
    material.SetTextureMagFilter(magFilter);
    material.SetTextureMinFilter(minFilter);
    material.SetTextureBlendMode(textureBlendMode);
    material.SetDepthFunc(depthFunc);
    material.SetDepthWrite(depthWrite);
    // The answer is dropped: with an unknown effect the material keeps the states set above.
    effect.Apply(material, scene);
}

static const QXMaterialEffectInfo* FindEffect(const QXRenderManager* manager, const JxString& name)
{
    // Without a render manager the loop never runs, and Apply answers -1.
    for (int i = 0; manager && i < manager->EffectCount(); ++i) {
        const QXMaterialEffectInfo* info = manager->EffectInfo(i);
        if (info->name == name)
            return info;
    }
    return nullptr;
}

int GeEffectSettings::Apply(QXMaterial& material, GeExportContext& scene) const
{
    const QXMaterialEffectInfo* info = FindEffect(QXGetRenderManager(scene.GetEngineContext()), effectName);
    if (!info)
        return -1;
    // The effect has to be set before the material is asked for its effect parameter below.
    material.SetEffect(info->index);

    constexpr const char* PlainNames[] = {"Texture 1", "Texture 2", "Texture 3"};
    // There are only three plain names, so an effect with five textures gets its first three.
    for (int i = 0; i < std::min(info->textureCount, 3); ++i) {
        const JxString& ownName = info->textureNames[i];
        // A name of the effect's own replaces the plain one: a value stored as "Texture 1" isn't
        // found when the effect calls that texture something else.
        const Value* value = values.FindValue(ownName.IsEmpty() ? PlainNames[i] : ownName.CStr());
        // The known texture goes before its text; only values without one are looked up by name.
        // Index 0 goes to texture slot 1, and a slot without a value isn't touched.
        if (value)
            material.SetTexture(i + 1, value->texture
                                           ? value->texture
                                           : scene.GetOrCreateTexture(nullptr, value->text.CStr(), 0));
    }

    if (QXParameter* parameter = material.GetEffectParameter()) {
        const QXStructParameterView members(parameter);
        for (int i = 0; i < members.GetMemberCount(); ++i) {
            // Members for which no value was stored are left as they are, and values that match no
            // member are ignored.
            if (const Value* value = values.FindValue(members.GetMemberName(i)))
                members.GetMember(i)->ParseValueText(value->text.CStr());
        }
    }
    return info->index;
}
