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

/// Unlocks a render state, so that the scope can lock it at another value, and puts both back at its end.
class ScopedStateLock
{
public:
    ScopedStateLock(QXRasterizerContext& target, std::uint32_t state)
        : target(target), state(state), wasLocked(FindEntry().IsLocked()), usual(FindEntry().GetValue())
    {
        FindEntry().Unlock();
    }
    ~ScopedStateLock()
    {
        FindEntry().Unlock();
        if (!wasLocked)
            return;
        target.WriteRenderState(state, usual);
        FindEntry().Lock();
    }
    ScopedStateLock(const ScopedStateLock&) = delete;
    ScopedStateLock& operator=(const ScopedStateLock&) = delete;

private:
    QXStateCache::Entry& FindEntry() const { return *target.GetStateCache().RenderState(state); }

    QXRasterizerContext& target;
    const std::uint32_t state;
    const bool wasLocked;
    const std::uint32_t usual;
};

/// Gives the rasterizer its transforms and its viewport back when the scope ends.
class ScopedView
{
public:
    explicit ScopedView(QXRasterizerContext& target)
        : target(target), world(target.GetWorldMatrix()), view(target.GetViewMatrix()),
          projection(target.GetProjectionMatrix()), viewport(target.GetViewport())
    {}
    ~ScopedView()
    {
        if (isKept)
            return;
        target.SetTransform(QXTransformKind::World, world);
        target.SetTransform(QXTransformKind::View, view);
        target.SetTransform(QXTransformKind::Projection, projection);
        target.ApplyViewport(viewport);
    }
    ScopedView(const ScopedView&) = delete;
    ScopedView& operator=(const ScopedView&) = delete;

    /// Lets the rasterizer have its present ones.
    void Keep() { isKept = true; }
    const JxMat4& GetProjection() const { return projection; }

private:
    QXRasterizerContext& target;
    const JxMat4 world;
    const JxMat4 view;
    const JxMat4 projection;
    const QXViewport viewport;
    bool isKept = false;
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
