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
        context->RegisterManager(this);
    }
    ~FakeRenderManager() override { CloseRecordingRasterizer(rasterizer); }

    void DestroyRenderContexts() override {}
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
    void DetachCompanionTexture(QXTexture*) override {}
    int EffectCount() const override { return static_cast<int>(effects.size()); }
    const QXMaterialEffectInfo* EffectInfo(int effect) const override
    {
        return effect >= 0 && effect < EffectCount() ? &effects[effect] : nullptr;
    }
    int AddEffect(const QXMaterialEffectInfo& info) override
    {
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
    std::uint32_t GetRenderOptions() const override { return 0; }
    void SetRenderOptions(std::uint32_t) override {}

    // There is no picture.
    virtual void GetViewRectangle(JxRect& out) const { out = {}; }
    virtual QXResult SwitchDriver(int) { return 0; }
    virtual QXResult RenderFrame(std::uint32_t) { return 0; }
    virtual int CopyToMemory(const JxRect*, int, JxImageDesc&) { return 0; }

    QXRasterizerContext* const rasterizerContext;
    bool texturing = true;
};
