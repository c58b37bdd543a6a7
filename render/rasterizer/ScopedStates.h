#pragma once

#include "render/rasterizer/QXRasterizerContext.h"

/// Gives a render state another value until the scope ends.
class ScopedRenderState
{
public:
    ScopedRenderState(QXRasterizerContext& target, std::uint32_t state) : target(target), state(state)
    {
        target.ReadRenderState(state, usual);
    }
    ~ScopedRenderState() { target.WriteRenderState(state, usual); }
    ScopedRenderState(const ScopedRenderState&) = delete;
    ScopedRenderState& operator=(const ScopedRenderState&) = delete;

    void Set(std::uint32_t value) { target.WriteRenderState(state, value); }
    std::uint32_t Usual() const { return usual; }

private:
    QXRasterizerContext& target;
    const std::uint32_t state;
    std::uint32_t usual = 0;
};

/// Moves what is drawn over a surface a little towards the viewpoint, so that it isn't hidden by it.
class NearerProjection
{
public:
    static constexpr float ForPasses = 1.0025f;

    NearerProjection(QXRasterizerContext& target, float factor)
        : target(target), usual(target.GetProjectionMatrix())
    {
        JxMat4 nearer = usual;
        nearer[3][2] *= factor;
        target.SetTransform(QXTransformKind::Projection, nearer);
    }
    ~NearerProjection() { target.SetTransform(QXTransformKind::Projection, usual); }
    NearerProjection(const NearerProjection&) = delete;
    NearerProjection& operator=(const NearerProjection&) = delete;

private:
    QXRasterizerContext& target;
    const JxMat4 usual;
};
