#pragma once

#include "Sources/objects/QXRenderContext.h"
#include "geometry/kernels/GeometryKernels.h"
#include "mathlib/JxTimer.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/math/JxMat4.h"
#include "mathlib/math/JxPlane.h"
#include "mathlib/math/JxRect.h"
#include "render/QXFrameStatistics.h"
#include "render/StereoView.h"
#include "render/debug/DebugMode.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/scene/QXDynamicDrawData.h"
#include "render/scene/RenderCallbackList.h"
#include "render/scene/RenderedScene.h"
#include "render/scene/SceneFrame.h"

#include <array>
#include <optional>

class QXRasterizerDriver;
class QXShader;
class QXShaderManager;
class RQXRenderManager;

/// Functions called with the render context and their own argument.
using QXFrameCallbacks = RenderCallbacks<>;
using QXFrameCallback = QXFrameCallbacks::Callback;

/// What lies under a point.
struct QXPickResult
{
    RQX3dEntity* entity = nullptr;
    RQX2dEntity* entity2d = nullptr;
    QXRayHit hit; ///< of the 3D entity
};

struct QXDrawSettings
{
    enum : int
    {
        Wireframe = 0,
        Flat = 1,
        AsMaterial = 2,
    };

    int mode = AsMaterial;
    bool texturing = true;       ///< with the textures and effects of the materials
    bool wireframeLayer = false; ///< draws meshes once more as wireframes over their surface
};

/// Draws the engine's scene into a window or onto the whole screen. Has a rasterizer context as soon as its
/// surface is open; before that, drawing operations do nothing. Rectangles are left, top, right and bottom in
/// pixels of the window.
///
/// The render manager makes and keeps the render contexts of an engine context.
class RQXRenderContext final : public QXRenderContext
{
public:
    explicit RQXRenderContext(QXEngineContext* context);
    ~RQXRenderContext() override;

    // QXObject

    QXClassId ClassId() const override;
    void BeforeDestroy() override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;

    // What is shown

    std::uint32_t GetContextBit() const override { return contextBit; }
    /// 2D entities show in all render contexts as long as one has them.
    void AttachObject(RQXRenderObject* object) override;
    /// With all 3D entities below it.
    void AttachObjectTree(RQXRenderObject* object);
    void DetachObject(RQXRenderObject* object) override;
    bool ContainsObject(const RQXRenderObject* object) const;
    void Reset() override;
    void PrepareClearAll() override;
    /// 3D entities without parent, whatever render context they are in.
    JxArray<QXObjectId> List3dRoots() const;
    /// 2D entities without parent, those of the background first.
    JxArray<QXObjectId> List2dObjects() const;
    RQX2dEntity* Get2dRoot(bool background) const;
    /// Encloses all that the render context shows in 3D; not valid when that is nothing.
    JxBox ComputeSceneBox() const;
    RenderedScene& GetScene() { return scene; }

    // The surface

    QXResult Create(SystemWindow* newWindow, int wantedDriver, const JxIntRect* rectangle,
                    bool wantsFullScreen, int colorBits, int depthBits, int stencilBits,
                    int refreshRate) override;
    QXRasterizerContext* RasterizerContext() const override { return rasterizer; }
    int GetDriverIndex() const { return driverIndex; }
    bool SwitchDriver(int index) override;
    SystemWindow* WindowHandle() const override { return window; }
    bool InFullScreen() const { return isFullScreen; }
    QXResult EnterFullScreen(int width, int height, int colorBits, int wantedDriver, int refreshRate);
    QXResult LeaveFullScreen();

    struct ResizeFlags
    {
        enum : std::uint32_t
        {
            KeepPosition = 1,
            KeepSize = 2,
        };
    };
    /// Without a width or a height it takes those of the window. Opens the surface when there is none.
    QXResult ResizeWindow(int x, int y, int width, int height, std::uint32_t flags = 0);
    QXResult SetWindowRectangle(const JxRect& rectangle, std::uint32_t flags = 0);
    void GetWindowRectangle(JxRect& out, bool onScreen) const override;
    int GetWidth() const { return surface.width; }
    int GetHeight() const { return surface.height; }
    /// Bits per pixel of the three buffers, with the format of the first one.
    const QXSurfaceSettings& GetSurface() const { return surface; }
    /// Both answer false without a window.
    bool ScreenToClientPoint(JxVec2& point) const;
    bool ClientToScreenPoint(JxVec2& point) const;

    // A frame. Without options of their own these operations take those of the render context.

    std::uint32_t GetRenderOptions() const override { return renderOptions; }
    void SetRenderOptions(std::uint32_t options) override { renderOptions = options; }
    /// Answers the new options. What is in both arguments is removed.
    std::uint32_t ChangeRenderOptions(std::uint32_t add, std::uint32_t remove);
    void SetClearBackground(bool on) { SwitchRenderOption(QXRenderOptions::ClearColor, on); }
    bool GetClearBackground() const { return HasRenderOption(QXRenderOptions::ClearColor); }
    void SetClearDepth(bool on) { SwitchRenderOption(QXRenderOptions::ClearDepth, on); }
    bool GetClearDepth() const { return HasRenderOption(QXRenderOptions::ClearDepth); }
    void SetRenderingEnabled(bool on) { isRenderingEnabled = on; }

    /// Clears, paints and presents.
    QXResult RenderFrame(std::uint32_t options) override;
    /// The background material's texture, if any, takes the place of the cleared colour.
    QXResult ClearBuffers(std::uint32_t options, std::uint32_t stencilValue);
    QXResult PaintScene(std::uint32_t options);
    QXResult BackToFront(std::uint32_t options);
    void PrepareFrameCamera(std::uint32_t options);
    void RefreshFromCamera() { scene.RefreshFromCamera(); }

    void BeginFrame(bool keepStatistics) override;
    void EndFrame() override;
    QXFrameStatistics& GetRunningStatistics() { return statistics; }
    /// Of the last frame; only the first render context keeps them.
    const QXFrameStatistics& GetStatistics() const { return lastStatistics; }

    // Callbacks of each frame: before the 3D scene, after it or before its transparent entities, and after
    // the 2D layers. Temporary ones go with the end of the frame.

    bool RegisterPreRenderCallback(QXFrameCallback function, std::intptr_t argument, bool temporary = false);
    bool UnregisterPreRenderCallback(QXFrameCallback function, std::intptr_t argument);
    bool RegisterPostRenderCallback(QXFrameCallback function, std::intptr_t argument, bool temporary = false,
                                    bool beforeTransparent = false);
    bool UnregisterPostRenderCallback(QXFrameCallback function, std::intptr_t argument);
    bool RegisterPostSpriteCallback(QXFrameCallback function, std::intptr_t argument, bool temporary = false);
    bool UnregisterPostSpriteCallback(QXFrameCallback function, std::intptr_t argument);

    // The view

    void SetViewRectangle(const JxRect& rectangle);
    void GetViewRectangle(JxRect& out) const override;
    const QXViewport& GetViewport() const { return viewport; }
    const QXViewProjection& GetProjection() const { return projection; }
    void SetProjection(const QXViewProjection& settings) { projection = settings; }
    void InvalidateProjection() override { isProjectionCurrent = false; }
    /// Hands projection and view rectangle to the rasterizer, unless it has them already. False without a
    /// rasterizer context.
    bool UpdateProjection(bool force);
    /// Takes over the view; false when it is the present one.
    bool TakeViewport(const QXViewport& newViewport);
    /// Draws a part of the view only, where that shows in the whole.
    void SetSubViewProjection(const JxRect& pixels, const JxMat4& wholeProjection);
    /// Gives the rasterizer another viewport for the moment.
    void ApplyViewport(const JxRect& rectangle);
    /// 2D entities that no render context shows follow the size of the window, too.
    void SetFollow2dPlacement(bool on) { follows2dPlacement = on; }
    bool Follows2dPlacement() const override { return follows2dPlacement; }

    void AttachViewpointToCamera(RQXCamera* camera);
    void DetachViewpointFromCamera() { scene.SetCamera(nullptr); }
    RQXCamera* AttachedCamera() const override { return scene.GetCamera(); }
    RQX3dEntity* Viewpoint() const override { return scene.Viewpoint(); }
    QXMaterial* BackgroundMaterial() const { return scene.BackgroundMaterial(); }

    /// The point of the window, or of the screen, on the near plane as seen from the viewpoint. False without
    /// a rasterizer context.
    bool ScreenToViewpoint(const JxVec2& point, JxVec3& out, bool onScreen = false) const override;
    /// The same with the projection of a camera.
    bool ScreenToCamera(const JxVec2& point, JxVec3& out, const RQXCamera& camera,
                        bool onScreen = false) const;

    // Picking. Points and rectangles are those of the last frame, in pixels of the window.

    /// Answers the 3D entity; the result may be null.
    RQX3dEntity* PickAt(const JxVec2& point, QXPickResult* out = nullptr, bool includeUnpickable = false);
    RQX2dEntity* Pick2dAt(const JxVec2& point, bool includeUnpickable = false);
    /// Entities whose extents lie in the rectangle, wholly or in part.
    JxArray<RQXRenderObject*> PickRectangle(const JxRect& rectangle, bool fullyInside) const;

    // Stereo, and drawing into textures

    StereoView& GetStereo() { return stereo; }
    /// The frames that follow go into the texture, until null is given. False when they can't, or go into
    /// another one already.
    bool RedirectToTexture(QXTexture* texture, int cubeFace = 0);
    /// The same, but the view keeps the size of the window: its picture lies in the texture's upper left
    /// part.
    bool RedirectWindowToTexture(QXTexture& texture);
    bool IsDrawingIntoTexture() const { return redirection.texture != 0; }

    // Fog and ambient light; colours are A8R8G8B8

    void SetAmbientLight(std::uint32_t color) { scene.ambientLight = color; }
    void SetAmbientLightRGB(float r, float g, float b);
    std::uint32_t GetAmbientLight() const { return scene.ambientLight; }
    void SetFog(const QXFogSettings& fog) { scene.fog = fog; }
    const QXFogSettings& GetFog() const { return scene.fog; }
    QXFogMode GetFogMode() const override { return scene.fog.mode; }

    // States and transforms. Without a rasterizer context nothing happens, and what is read is 0.

    bool WriteRenderState(std::uint32_t state, std::uint32_t value);
    std::uint32_t ReadRenderState(std::uint32_t state) const;
    bool WriteTextureStageState(std::uint32_t state, std::uint32_t value, int stage);
    /// Null takes the stage's texture away.
    bool BindTexture(QXTexture* texture, bool clamp, int stage);
    /// Null takes the texture of stage 0 away.
    bool SetCurrentMaterial(QXMaterial* material, bool lighting);
    /// Takes a QXTransformKind.
    bool SetTransform(std::uint32_t kind, const JxMat4& matrix);
    JxMat4 GetWorldMatrix() const;
    JxMat4 GetViewMatrix() const;
    JxMat4 GetProjectionMatrix() const;
    /// Planes 0 to 5 are kept for GetClipPlane.
    bool SetClipPlane(int index, const JxPlane& plane);
    /// Null for other planes.
    const JxPlane* GetClipPlane(int index) const;

    std::uint32_t UsedStencilBits() const { return usedStencilBits; }
    void ReserveStencilBits(std::uint32_t mask) { usedStencilBits |= mask; }
    /// -1 when all are used.
    int FindFreeStencilBit() const;

    // What only some rasterizers know

    int QueryRasterizerFlag() const;
    void SetRasterizerFlag(bool on);
    /// Handed to every rasterizer context that the render context will have.
    int SetRasterizerValue(int value);
    void AddRasterizerRecord(const QXRasterizerRecord* record);
    void ClearRasterizerRecords();
    /// Answers the total in bytes. Each out pointer may be null.
    float TextureMemoryStatistics(int* textureCount, int* spriteCount, float* textureBytes,
                                  float* spriteBytes) const;
    bool FlushCommands();
    int QueryRasterizerStatus() const;

    // Immediate drawing

    /// Arrays for so many vertices with what the QXDrawFlags say. They stay the render context's and are good
    /// until the next call. With QXDrawFlags::DynamicBuffer they may lie in a buffer of the rasterizer.
    QXDrawVertexDataEx& AcquireDrawData(std::uint32_t flags, int vertexCount);
    std::uint16_t* AcquireDrawIndices(int count) { return scratch.NeedIndexes(count); }
    /// More vertices in the dynamic buffer of the last AcquireDrawData; null without one.
    QXDrawVertexDataEx* LockDynamicVertices(int vertexCount);
    void UnlockDynamicVertices();
    bool DrawPrimitives(QXPrimitiveType type, const std::uint16_t* indexes, int indexCount,
                        const QXDrawVertexData& data) override;
    bool DrawPrimitives(QXPrimitiveType type, const std::uint16_t* indexes, int indexCount,
                        const QXDrawVertexDataEx& data);
    bool DrawPrimitives32(QXPrimitiveType type, const std::uint32_t* indexes, int indexCount,
                          const QXDrawVertexDataEx& data);
    /// Null stands for the world's frame.
    bool TransformPoints(int count, QXTransformVerticesData& request, const RQX3dEntity* entity);
    /// To the screen: x, y, z and 1 / w.
    bool TransformPoint(JxVec4& out, const JxVec3& point, const RQX3dEntity* entity);

    // How things are drawn

    const QXDrawSettings& GetDrawSettings() const { return drawSettings; }
    void SetDrawSettings(const QXDrawSettings& settings) { drawSettings = settings; }
    bool IsTexturingOn() const override { return drawSettings.texturing; }
    bool DrawsWireframeLayer() const override { return drawSettings.wireframeLayer; }

    /// The name is that of a pass or a technique, where the mode asks for one.
    void SetMaterialOverride(QXMaterialOverrideMode mode, QXMaterial* material, const char* name);
    QXMaterialOverrideMode GetMaterialOverrideMode() const override { return overrideMode; }
    QXMaterial* GetOverrideMaterial() const override;
    const JxString& GetOverrideName() const { return overrideName; }
    bool ResolveMaterialOverride(QXMaterial* material, QXResolvedMaterial& out) const override;
    /// Null while there is no shader manager.
    QXShaderManager* GetShaderManager() const;
    /// Hands the shader what it needs to know of an object; the entity may be null.
    void PrepareShaderForObject(QXShader& shader, const QXResolvedMaterial& resolved, RQX3dEntity* entity);

    /// While on, masks of objects that change are only stored. Switching it off sums them up.
    void SetDefersRenderMasks(bool on);
    bool DefersRenderMasks() const override { return defersRenderMasks; }

    // For what draws itself

    RenderBatcher* GetActiveBatcher() override;
    bool NoteTexGen(RQXMaterial* material, int mode, RQX3dEntity* referential, int stage) override;
    bool NoteFloorDot3Lighting(RQXMaterial* material, int stage) override;
    RQX3dEntity* GetCurrentEntity() const override { return currentEntity; }
    void SetCurrentEntity(RQX3dEntity* entity) override { currentEntity = entity; }
    void AddExtents(const JxRect& screen, RQX3dEntity* entity) override;
    /// Encloses what was drawn without an entity since it was last set.
    const JxRect& GetDrawnExtents() const { return drawnExtents; }
    void SetDrawnExtents(const JxRect& extents) { drawnExtents = extents; }
    void RecordDrawnObject(RQX3dEntity* entity) override;
    void Add2dTime(float milliseconds) override { statistics.entity2dTime += milliseconds; }
    void Add3dTime(float milliseconds) override { statistics.entity3dTime += milliseconds; }
    void AddSkinTime(float milliseconds) override { statistics.skinTime += milliseconds; }
    void CountDrawnMesh() override { ++statistics.drawnMeshes; }
    /// The entity through whose box the attached camera looks in this frame; null for none.
    const RQX3dEntity* GetCameraWindow() const;

    DebugMode& GetDebugMode() { return debug; }
    bool ListsDraws() const override { return debug.IsOn(); }
    void ListDraw(const char* line) override { debug.AddDraw(line); }

    void DetachCompanionTexture(QXTexture* texture) override;
    void ClearCompanionTextures() override { stereo.ClearCompanions(); }

    // Copies of the buffers; takes a QXSurfaceBuffer. Null stands for the whole surface.

    int CopyToMemory(const JxRect* part, int bufferKind, JxImageDesc& image) override;
    /// 0 when it can't copy.
    int CopyFromMemory(const JxRect* part, int bufferKind, const JxImageDesc& image);
    /// In the format that the name's extension stands for.
    QXResult SaveBufferToFile(const char* fileName, const JxRect* part, int bufferKind);

private:
    friend class SceneFrame;
    class FrameWithinFrame;
    class RedirectionPause;

    /// A frame that was drawn into a part of the picture.
    struct SubView
    {
        JxArray<RQX3dEntity*> entities; ///< drawn in it; null for those that are gone
        JxRect view;
        std::uint32_t options = 0;
        RQXCamera* camera = nullptr;
    };

    /// What a frame into a texture, or one within another, changes for the moment.
    struct ViewState
    {
        QXViewport viewport;
        QXViewProjection projection;
        std::optional<QXCameraView> cameraView;
    };
    ViewState GetViewState() const { return {viewport, projection, scene.cameraView}; }
    void SetViewState(const ViewState& state);

    /// While a texture is drawn into.
    struct Redirection
    {
        QXObjectId texture = 0;
        int cubeFace = 0;
        bool showsWindow = false; ///< in the window's size
        bool isCopied = false;    ///< from the back buffer, by rasterizers that can't draw into it
        ViewState usual;          ///< to return to, as all that follows
        QXViewport rasterizerViewport;
        JxMat4 projection;
    };

    struct DrawnObject
    {
        RQX3dEntity* entity = nullptr; ///< null when it is gone
        JxRect extents;
    };

    void SwitchRenderOption(std::uint32_t option, bool on);
    bool HasRenderOption(std::uint32_t option) const { return (renderOptions & option) != 0; }
    std::uint32_t OwnOptionsFor(std::uint32_t options) const;

    static constexpr int PresentDriver = -1; ///< for SwitchDriver
    int ChooseDriver(int wanted) const;
    QXRasterizerContext* OpenRasterizer(QXRasterizerDriver& with, const QXSurfaceRequest& request,
                                        int interval) const;
    void TakeRasterizer(QXRasterizerContext* opened);
    void ReleaseRasterizerContext();
    QXResult OpenInWindow(int wantedDriver);
    void ReturnToWindow();
    bool CanSurfaceChange() const { return !isBusy && framesUnderWay == 0; }
    int UsualRefreshInterval() const;

    template <class Draw>
    bool DrawArrays(const QXDrawVertexDataEx& data, Draw draw);
    void ClearCallbacks();
    void DrawBackgroundPicture(QXMaterial& background);
    void ApplyWholeWindow();
    void MeasureFrameRate();
    bool NormaliseScreenPoint(const JxVec2& point, bool onScreen, JxVec2& out) const;
    void Place2dEntities();

    bool PickInSubViews(const JxVec2& point, const JxVec2& place, QXRayHit& hit, bool includeUnpickable);
    void PickInScene(const JxVec2& point, const JxVec2& place, QXRayHit& hit, bool includeUnpickable);
    bool PickLine(RQX3dEntity& entity, const JxVec2& place, QXRayHit& hit);
    QXResult RenderWholeFrame(std::uint32_t options);
    QXResult DrawFrame(std::uint32_t options);
    bool BeginRedirection(QXTexture& texture, int cubeFace, bool showsWindow);
    void EndRedirection();
    void CopyToRedirectedTexture();

    /// Whether what is drawn is seen in the window, even if by way of a texture.
    bool DrawsForWindow() const { return !IsDrawingIntoTexture() || redirection.showsWindow; }
    void DumpBuffersOnRequest();

    RQXRenderManager* const manager; ///< null without a render engine
    std::uint32_t contextBit = 0;
    RenderedScene scene;
    SceneFrame* painting = nullptr; ///< the innermost one
    int framesUnderWay = 0;         ///< with those that are only painted or presented
    JxArray<std::unique_ptr<SceneFrameStorage>> frameStorage; ///< one for each frame within a frame

    SystemWindow* window = nullptr;
    QXRasterizerDriver* driver = nullptr;
    QXRasterizerContext* rasterizer = nullptr;
    int driverIndex = 0;
    int windowedDriverIndex = 0;
    QXSurfaceSettings surface;
    QXSurfaceSettings windowedSurface; ///< to return to
    bool isFullScreen = false;
    SystemWindow* windowedParent = nullptr;
    std::optional<JxIntRect> windowedPlace; ///< in the parent
    bool isBusy = false;                    ///< while the surface changes
    bool mustReopen = false;                ///< after the frame under way
    bool isRenderingEnabled = false;
    int refreshInterval = -1; ///< for the next surface; -1 for the usual one
    int rasterizerValue = 0;

    QXViewport viewport{0, 0, 0, 0, 0.0f, 1.0f};
    std::array<QXViewport, 2> viewportsOf2d{}; ///< in which each 2D layer was last drawn for the window
    QXViewProjection projection;
    bool isProjectionCurrent = false;
    bool follows2dPlacement = false;

    std::uint32_t renderOptions = QXRenderOptions::Default;
    QXDrawSettings drawSettings;
    QXFrameCallbacks frameCallbacks;
    QXFrameCallbacks opaqueCallbacks;
    QXFrameCallbacks spriteCallbacks;

    int frameCount = 0;
    int framesSinceSample = 0;
    float framesPerSecond = 0.0f;
    JxTimer rateTimer;
    QXFrameStatistics statistics;
    QXFrameStatistics lastStatistics;

    JxRect drawnExtents{1e6f, 1e6f, -1e6f, -1e6f};
    JxArray<DrawnObject> drawnObjects; ///< of the last frame in the window
    JxArray<SubView> subViews;         ///< of this frame, or of the last one while that is over
    int currentSubView = -1;           ///< the one that is being drawn
    bool isFrameOver = false;
    RQX3dEntity* currentEntity = nullptr;
    DebugMode debug{*this};
    StereoView stereo;
    Redirection redirection;

    std::uint32_t usedStencilBits = 0;
    std::array<JxPlane, 6> clipPlanes{};
    bool defersRenderMasks = false;
    QXMaterialOverrideMode overrideMode = QXMaterialOverrideMode::None;
    QXObjectId overrideMaterial = 0;
    JxString overrideName;

    QXDynamicDrawData scratch;
    struct
    {
        int index = 0; ///< 0 for none
        int firstVertex = -1;
        std::uint32_t flags = 0;
        int lockCount = 0;
    } dynamicBuffer;
};
