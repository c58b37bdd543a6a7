/*
 * Puts a render manager and a render context over the recording rasterizer, so that code can get
 * object indexes, effects and a rasterizer context without a window or a picture. The manager
 * opens the rasterizer, registers itself with the engine context and closes the rasterizer when it
 * is destroyed. Its frame events call the base class's upkeep of entities and temporary callbacks.
 * The render context takes its rasterizer context from the manager's driver 0, so the manager has
 * to exist first.
 */
#pragma once

#include "Sources/QXEngineContext.h"
#include "Sources/QXRenderContext.h"
#include "render/QXMaterialEffect.h"
#include "render/QXRenderManager.h"
#include "render/rasterizer/QXRasterizer.h"
#include "tests/support/RecordingRasterizer.h"

#include <vector>

/// A render manager over the recording rasterizer. The engine context owns it from the start.
class FakeRenderManager final : public QXRenderManager
{
public:
    explicit FakeRenderManager(QXEngineContext* context)
        : QXRenderManager(context, QXRenderManagerGuid, "fake render manager"),
          rasterizer(StartRecordingRasterizer(nullptr, nullptr))
    {
        // Registering waits for the body, when the rasterizer is already open, so the engine
        // context never gets a manager without one.
        context->RegisterManager(this);
    }
    ~FakeRenderManager() override { CloseRecordingRasterizer(rasterizer); }

    void DestroyRenderContexts() override {}
    // The mask has to match the event methods overridden below; one that is added there needs its
    // bit here.
    std::uint32_t EventMask() const override
    {
        return QXManagerEvent::BeginFrame | QXManagerEvent::EndFrame | QXManagerEvent::PreClearAll;
    }
    QXResult BeginFrame() override
    {
        BeginEntityFrame();
        FlushTemporaryCallbacks();
        return 0;
    }
    QXResult EndFrame() override
    {
        EndEntityFrame();
        return 0;
    }
    // A clear drops the temporary callbacks, where the start of a frame only flushes them.
    QXResult PreClearAll() override
    {
        ForgetEntities();
        ClearTemporaryCallbacks();
        return 0;
    }
    int AllocateObjectIndex(std::uint32_t kind) override
    {
        return rasterizer->AllocateObjectIndex(kind, false);
    }
    void FreeObjectIndex(int index, std::uint32_t kind) override
    {
        rasterizer->FreeObjectIndex(index, kind, false);
    }
    // The manager keeps no list of the render contexts made over it, so it reports none.
    int RenderContextCount() const override { return 0; }
    QXRenderContext* RenderContextAt(int) const override { return nullptr; }
    void DetachCompanionTexture(QXTexture*) override {}
    int EffectCount() const override { return static_cast<int>(effects.size()); }
    const QXMaterialEffectInfo* EffectInfo(int effect) const override
    {
        // The pointer leads into the vector and can become invalid when AddEffect makes it grow.
        // An index below 0 or at the count gives null.
        return effect >= 0 && effect < EffectCount() ? &effects[effect] : nullptr;
    }
    int AddEffect(const QXMaterialEffectInfo& info) override
    {
        // The index is the position in the vector, so the first effect gets 0. An effect that is
        // added twice gets two indexes.
        effects.push_back(info);
        return EffectCount() - 1;
    }

    QXRasterizer* const rasterizer;
    std::vector<QXMaterialEffectInfo> effects;
};

/// A render context that only leads to the rasterizer.
class FakeRenderContext final : public QXRenderContext
{
public:
    explicit FakeRenderContext(const FakeRenderManager& manager)
        : QXRenderContext(nullptr), rasterizerContext(manager.rasterizer->DriverAt(0)->MakeContext())
    {}

    QXRasterizerContext* GetRasterizerContext() const override { return rasterizerContext; }
    bool IsTexturingOn() const override { return texturing; }
    std::uint32_t GetContextBit() const override { return contextBit; }
    std::uint32_t GetRenderOptions() const override { return 0; }
    void SetRenderOptions(std::uint32_t) override {}

    // There is no picture.
    void GetViewRectangle(JxRect& out) const override { out = {}; }
    void GetWindowRectangle(JxRect& out, bool) const override { out = {}; }
    QXResult SwitchDriver(int) override { return 0; }
    QXResult RenderFrame(std::uint32_t) override { return 0; }
    int CopyToMemory(const JxRect*, int, JxImageDesc&) override { return 0; }

    // And nothing to show.
    QXResult Create(SystemWindow*, int, const JxIntRect*, bool, int, int, int, int) override { return 0; }
    SystemWindow* GetWindow() const override { return nullptr; }
    void AttachObject(RQXRenderObject*) override {}
    void DetachObject(RQXRenderObject*) override {}
    void Reset() override {}
    void PrepareClearAll() override {}
    void BeginFrame(bool) override {}
    void EndFrame() override {}
    void InvalidateProjection() override {}
    void ClearCompanionTextures() override {}
    void DetachCompanionTexture(QXTexture*) override {}
    QXFogMode GetFogMode() const override { return {}; }
    // Returning false leaves out unwritten, so callers can't take a material from it.
    bool ResolveMaterialOverride(QXMaterial*, QXResolvedMaterial&) const override { return false; }
    bool DrawPrimitives(QXPrimitiveType, const std::uint16_t*, int, QXDrawVertexData&) override
    {
        // Nothing reaches the rasterizer this way; only draws made directly on rasterizerContext
        // do.
        return false;
    }
    void Add2dTime(float) override {}

    QXRasterizerContext* const rasterizerContext;
    bool texturing = true;
    std::uint32_t contextBit = 1;
};
