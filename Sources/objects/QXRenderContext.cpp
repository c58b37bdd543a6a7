/*
 * Registers the first render context as the engine context's main one and withdraws it when it
 * ends.
 */
#include "Sources/objects/QXRenderContext.h"

#include "Sources/QXEngineContext.h"

QXRenderContext::QXRenderContext(QXEngineContext* context, const char* name) : QXObject(context, name)
{
    if (context != nullptr && context->GetMainRenderContext() == nullptr)
        context->SetMainRenderContext(this);
}

QXRenderContext::~QXRenderContext()
{
    // Covers destruction without a prior BeforeDestroy; after one, the comparison fails and
    // nothing happens.
    QXRenderContext::BeforeDestroy();
}

void QXRenderContext::BeforeDestroy()
{
    if (GetContext() != nullptr && GetContext()->GetMainRenderContext() == this)
        GetContext()->SetMainRenderContext(nullptr);
}
