#pragma once

#include "Sources/objects/QXObjectArrays.h"
#include "behavior/scenes/QXScene.h"
#include "mathlib/math/JxMat4.h"

#include <optional>

class QXMaterial;
class QXRasterizerContext;
class RQX2dEntity;
class RQX3dEntity;
class RQXCamera;
class RQXRenderContext;
class RQXRenderObject;

/// How the view maps to the screen, as long as no camera says otherwise.
struct QXViewProjection
{
    /// Aspect is width / height of the view.
    JxMat4 BuildMatrix(float aspect) const;

    bool isPerspective = true;
    float viewAngle = 0.785398f; ///< across the width of the view, in radians
    float orthoZoom = 1.0f;      ///< the width of an orthographic view is 2 / zoom
    float nearClip = 1.0f;
    float farClip = 4000.0f;

    friend bool operator==(const QXViewProjection&, const QXViewProjection&) = default;
};

/// What a view takes over from its camera.
struct QXCameraView
{
    bool HasShapeOf(const QXCameraView& other) const
    {
        return aspectWidth == other.aspectWidth && aspectHeight == other.aspectHeight;
    }
    friend bool operator==(const QXCameraView&, const QXCameraView&) = default;

    QXViewProjection projection;
    int aspectWidth = 0;
    int aspectHeight = 0;
};

struct QXFogSettings
{
    QXFogMode mode = QXFogMode::None;
    float start = 1.0f;
    float end = 100.0f;
    float density = 1.0f;
    std::uint32_t color = 0; ///< A8R8G8B8
};

/// What a render context shows, and from where: its objects, its viewpoint and background, fog and ambient
/// light. Belongs to the render context.
class RenderedScene
{
public:
    explicit RenderedScene(RQXRenderContext& owner);
    ~RenderedScene();
    RenderedScene(const RenderedScene&) = delete;
    RenderedScene& operator=(const RenderedScene&) = delete;

    // Objects. The render context takes care that each is there once and knows it.

    void AddObject(RQXRenderObject& object);
    void RemoveObject(RQXRenderObject& object);
    void Reset();
    void DropPendingDeletions();

    const QXObjectPtrArray& GetEntities() const { return entities; } ///< cameras and lights too
    const QXObjectPtrArray& GetCameras() const { return cameras; }
    const QXObjectPtrArray& GetLights() const { return lights; }

    /// Null when somebody has destroyed it; the same for the viewpoint.
    QXMaterial* BackgroundMaterial() const;
    RQX3dEntity* Viewpoint() const;

    RQXCamera* GetCamera() const { return camera; }
    void SetCamera(RQXCamera* newCamera)
    {
        camera = newCamera;
        cameraView.reset();
    }
    /// As the last frame has taken it over; none since the camera was attached.
    std::optional<QXCameraView> cameraView;

    QXFogSettings fog;
    std::uint32_t ambientLight = 0xFF0F0F0F; ///< A8R8G8B8

    // Steps of a frame

    /// Puts the viewpoint to the attached camera and takes over its projection.
    void RefreshFromCamera();
    /// Turns cameras and lights to their targets, then does the same when the camera has changed. Takes
    /// QXRenderOptions.
    void PrepareFrameCamera(std::uint32_t options);
    /// Gives the view the proportions of the camera, where the options ask for it. The projection is built
    /// anew when that changes the view, or with force.
    void UpdateViewRect(bool force, std::uint32_t options);
    /// The rasterizer looks from the viewpoint and has all lights.
    void PrepareCameraMatrices();
    void SetupLights(QXRasterizerContext& rasterizer);

private:
    QXCameraView DescribeCamera() const;
    void LeaveRootList(RQX2dEntity& entity) const;

    RQXRenderContext& owner;
    QXObjectId backgroundMaterial = 0;
    QXObjectId viewpointEntity = 0;
    RQXCamera* camera = nullptr;
    QXObjectPtrArray entities;
    QXObjectPtrArray cameras;
    QXObjectPtrArray lights;
    QXObjectPtrArray entities2d;
    std::uint32_t lightCount = 0; ///< switched on in the rasterizer
};
