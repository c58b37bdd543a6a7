/*
 * Keeps the record that ties a material or a mesh channel to its shader in step with that shader.
 * Initialise fills a new record and Refresh updates it later, both asking the shader only while it
 * is valid. The parameters are objects of the engine context, which QXDestroyShaderData asks to
 * destroy them along with the record.
 */
#include "geometry/material/QXShaderData.h"

#include "Sources/QXEngineContext.h"
#include "behavior/parameters/QXParameter.h"
#include "render/QXShaderManager.h"

void QXShaderData::Initialise()
{
    if (shader == nullptr || !shader->IsValid())
        return;
    shader->RefreshParameters(scratch, parameters);
    shader->GetDefaultTechnique(technique, techniqueName);
    // The name has to be filled in before this: it is looked up together with choose, and the
    // answer replaces the default's number.
    technique = shader->FindTechnique(techniqueName.CStr(), choose);
}

void QXShaderData::Refresh()
{
    // Only the number is reset; the parameters and the technique's name stay in the record.
    if (shader == nullptr || !shader->IsValid())
        technique = NoTechnique;
    else if (shader->RefreshParameters(scratch, parameters))
        technique = shader->FindTechnique(techniqueName.CStr(), choose);
}

QXParameter* QXShaderData::FindParameter(const char* name) const
{
    for (QXParameter* parameter : parameters)
        if (JxStringRef(parameter->GetName()) == name)
            return parameter;
    return nullptr;
}

QXShader* QXFindShader(const QXEngineContext* context, const char* name)
{
    QXBaseManager* const manager =
        context != nullptr ? context->GetManagerByGuid(QXShaderManager::Guid) : nullptr;
    return manager != nullptr ? static_cast<QXShaderManager*>(manager)->FindShader(name) : nullptr;
}

void QXDestroyShaderData(QXEngineContext* context, std::unique_ptr<QXShaderData>& data)
{
    if (data == nullptr)
        return;
    // Moved out first, so the caller's pointer is already null while the context destroys the
    // parameters. Without a context only the record goes.
    const std::unique_ptr<QXShaderData> ended = std::move(data);
    for (QXParameter* parameter : ended->parameters)
        if (context != nullptr)
            context->DestroyObject(parameter);
}
