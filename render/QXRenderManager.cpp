#include "render/QXRenderManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXVariableManager.h"

QXRenderManager* QXGetRenderManager(const QXEngineContext* context)
{
    return context != nullptr ? static_cast<QXRenderManager*>(context->GetRenderManager()) : nullptr;
}

int QXGetRenderSetting(QXEngineContext* context, const char* name, int valueWithoutEngine)
{
    std::int32_t value = valueWithoutEngine;
    if (context != nullptr && context->GetVariableManager() != nullptr)
        context->GetVariableManager()->GetIntValue(name, value);
    return value;
}
