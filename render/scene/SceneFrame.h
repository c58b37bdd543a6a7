#pragma once

#include "Sources/QXScopedValue.h"
#include "mathlib/JxTimer.h"
#include "mathlib/math/JxMat4.h"
#include "render/rasterizer/ScopedStates.h"
#include "render/scene/FrameBatches.h"
#include "render/scene/SceneDrawing.h"

#include <optional>

class QXEngineContext;
class RenderedScene;
class RQXCamera;

/// What a frame collects. Kept by the render context from frame to frame, for its memory.
struct SceneFrameStorage
{
    FrameBatches batches;
    SceneDrawing::Lists lists;
};

/// One painting of what a render context shows. Owns all that is changed for the moment and puts it back in
/// its destructor: an exception leaves nothing behind for the next frame, and when a callback has painted
/// this one in the middle of another, that one goes on as if nothing had been.
class SceneFrame final : public SceneDrawing
{
public:
    explicit SceneFrame(RQXRenderContext& view);
    ~SceneFrame() override;

    /// Takes QXRenderOptions.
    void Paint(std::uint32_t options);

    /// Null while things are drawn at once.
    FrameBatches* GetActiveBatches() { return isBatching ? &storage.batches : nullptr; }
    FrameBatches& GetBatches() { return storage.batches; }

    // SceneDrawing

    void DrawEntity(RQX3dEntity& entity, std::uint32_t drawFlags) override;
    void NarrowView(const JxRect& pixels) override;
    void RestoreView() override;

private:
    /// Puts the camera back to where it stood.
    class CameraPlace
    {
    public:
        explicit CameraPlace(RQXCamera* camera);
        ~CameraPlace();
        CameraPlace(const CameraPlace&) = delete;
        CameraPlace& operator=(const CameraPlace&) = delete;

    private:
        RQXCamera* const camera;
        const JxMat4 place;
    };

    SceneFrameStorage& TakeStorage() const;
    void ApplyRenderStates();
    void DrawLayer2D(std::uint32_t options, bool background);
    void Draw3dScene(std::uint32_t options);
    void LookThroughWindow(const RQX3dEntity& window);
    template <class Run>
    void Time3dEntities(Run run);

    RQXRenderContext& view;
    RenderedScene& scene;
    QXRasterizerContext& rasterizer;
    QXEngineContext& context;
    SceneFrame* const outer; ///< whose callback paints this one; null for none
    const int depth;         ///< how many there are around it
    SceneFrameStorage& storage;
    const bool wasInTexture;
    const bool opensScene;
    bool isBatching = false;
    JxCycleTimer walkTimer; ///< runs while no entity is being drawn

    const QXScopedValue<SceneFrame*> current;
    const QXScopedValue<RQX3dEntity*> currentEntity;
    // How a single object is drawn, should it be in the middle of that.
    ScopedRenderState winding;
    ScopedRenderState vertexBlend;
    ScopedRenderState indexedVertexBlend;
    // Locked in wireframes and for flat shading.
    const ScopedStateLock fillMode;
    const ScopedStateLock shadeMode;
    std::optional<CameraPlace> cameraPlace; ///< while a window may have turned the camera
    std::optional<ScopedView> wholeView;    ///< while a 2D layer or a part of the view is drawn
};
