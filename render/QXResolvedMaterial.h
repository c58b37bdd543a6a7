#pragma once

#include <functional>

class QXMaterial;
class QXRenderContext;
class RQX3dEntity;
struct QXShaderData;

/// What a thing is drawn with, after the render context had its say.
struct QXResolvedMaterial
{
    /// Whether to draw between the passes of a shader instead of applying the material.
    bool HasShader() const { return shaderData != nullptr && technique >= 0; }

    QXMaterial* material = nullptr;
    QXMaterial* parameterMaterial = nullptr; ///< whose values the shader takes
    QXShaderData* shaderData = nullptr;
    int technique = -1;
};

/// Calls `draw` once for each pass of the shader. False, without a call, when there is no shader, no shader
/// manager, or when the render context is drawing with another shader already. The entity may be null.
bool QXDrawWithShader(QXRenderContext* renderContext, const QXResolvedMaterial& resolved, RQX3dEntity* entity,
                      const std::function<void()>& draw);
