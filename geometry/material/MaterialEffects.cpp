/*
 * Gives a material its effect and runs it for a render context. SetEffect stores the number and
 * fits one parameter object to what the effect's description asks for; ApplyEffect later finds the
 * description by the same number and calls its callback. Without a render manager no description
 * is found, so the number is still stored but applying it does nothing.
 */
#include "geometry/material/RQXMaterial.h"

#include "Sources/QXEngineContext.h"
#include "behavior/QXParameter.h"
#include "render/QXMaterialEffect.h"
#include "render/QXRenderManager.h"

namespace {

const QXMaterialEffectInfo* FindEffect(const QXEngineContext* context, int effect)
{
    const QXRenderManager* const manager = QXGetRenderManager(context);
    return manager != nullptr && effect < manager->EffectCount() ? manager->EffectInfo(effect) : nullptr;
}

} // namespace

void RQXMaterial::SetEffect(int number)
{
    // An unfit number isn't refused but cut to its low bits, so -1 becomes Limit - 1. This needs a
    // Limit that is a power of two.
    Set(effect, number & (QXMaterialEffect::Limit - 1));
    if (effect == QXMaterialEffect::None) {
        if (effectParameter != nullptr)
            GetContext()->DestroyObject(effectParameter, QXDeletionFlags::ReuseIds | QXDeletionFlags::Silent);
        effectParameter = nullptr;
        return;
    }
    const QXMaterialEffectInfo* const info = FindEffect(GetContext(), effect);
    if (info == nullptr || info->parameterType == QXGuid())
        return;
    const char* const name = info->parameterDescription.CStr();
    if (effectParameter == nullptr) {
        effectParameter = static_cast<QXParameter*>(GetContext()->CreateObject(
            QXClassIds::Parameter, name, IsDynamic() ? +QXCreationOptions::Dynamic : 0));
        if (effectParameter != nullptr)
            effectParameter->ChangeTypeByGuid(info->parameterType);
        return;
    }
    effectParameter->SetName(name);
    // A parameter that already has the right type keeps its value from one effect to the next; the
    // default is written here only after a change of type.
    if (effectParameter->GetTypeGuid() != info->parameterType) {
        effectParameter->ChangeTypeByGuid(info->parameterType);
        effectParameter->ParseValueText(info->parameterDefault.CStr());
    }
}

/// Answers QXMaterialEffectResult.
std::uint32_t RQXMaterial::ApplyEffect(QXRenderContext& renderContext, int stageNumber)
{
    const QXMaterialEffectInfo* const info = FindEffect(GetContext(), effect);
    if (info == nullptr || info->callback == nullptr)
        return QXMaterialEffectResult::Nothing;
    return info->callback(&renderContext, this, stageNumber, info->callbackArgument);
}
