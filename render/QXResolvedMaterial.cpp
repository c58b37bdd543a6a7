/*
 * Draws one object through a shader by running the caller's draw function inside each pass. The
 * result tells the caller who did the work: after false nothing has been drawn or changed, and the
 * caller still has to draw with the material itself.
 */
#include "render/QXResolvedMaterial.h"

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXRenderContext.h"
#include "entities/RQX3dEntity.h"
#include "geometry/material/QXShaderData.h"
#include "render/QXShaderManager.h"
#include "render/rasterizer/QXRasterizerContext.h"

bool QXDrawWithShader(QXRenderContext* renderContext, const QXResolvedMaterial& resolved, RQX3dEntity* entity,
                      const std::function<void()>& draw)
{
    QXRasterizerContext& target = *renderContext->RasterizerContext();
    if (!resolved.HasShader() || target.IsInShaderBatch())
        return false;
    auto* const manager =
        static_cast<QXShaderManager*>(renderContext->GetContext()->GetManagerByGuid(QXShaderManager::Guid));
    if (manager == nullptr)
        return false;

    QXShaderData* const data = resolved.shaderData;
    QXShader& shader = *data->shader;
    manager->BeginShading(renderContext);
    shader.SelectTechnique(resolved.technique);
    shader.TakeParameters(data);
    // Published in the manager for shaders to read. With 0 passes nothing is drawn, yet the answer
    // is still true.
    manager->passCount = shader.Begin();
    if (entity != nullptr)
        target.SetTransform(QXTransformKind::World, entity->GetWorldTransform());
    // Has to follow the world matrix, from which the combined one is made. Without an entity, the
    // world matrix already set is used.
    target.UpdateMatrices(QXCombinedMatrix::WorldViewProjection);
    shader.PrepareForObject(entity, resolved.parameterMaterial, data, renderContext);
    for (int pass = 0; pass < manager->passCount; ++pass) {
        // Set before the parameters, so that the shader can read which pass they are for.
        manager->currentPass = pass;
        shader.SetObjectParameters(entity, resolved.parameterMaterial, data, renderContext);
        shader.BeginPass(pass);
        draw();
        shader.EndPass();
    }
    shader.End();
    manager->EndShading(renderContext);
    return true;
}
