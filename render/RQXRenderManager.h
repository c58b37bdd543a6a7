#pragma once

#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXObjectArrays.h"
#include "mathlib/math/JxRect.h"
#include "render/QXMaterialEffect.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"
#include "render/QXVertexBuffer.h"
#include "render/debug/DebugQueue.h"
#include "render/debug/ProfilingDisplay.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <array>
#include <memory>

class QXFontManager;
class QXMaterial;
class QXRasterizer;
struct SystemWindow;

/// The manager of the render engine: one in every engine context. Starts the rasterizers and lists their
/// drivers, publishes the settings, and holds what all render contexts share: default materials, the two 2D
/// roots, the material effects, the root of the scene graph.
class RQXRenderManager final : public QXRenderManager
{
public:
    explicit RQXRenderManager(QXEngineContext* context);
    ~RQXRenderManager() override;

    // QXBaseManager

    std::unique_ptr<QXChunk> SaveData(QXSceneFile* file) override;
    QXResult LoadSavedData(QXChunk* chunk, QXSceneFile* file) override;
    QXResult PreClearAll() override;
    QXResult BeginFrame() override;
    QXResult EndFrame() override;
    QXResult ObjectsAddedToScene(QXScene* scene, const QXObjectId* ids, int count) override;
    QXResult ObjectsRemovedFromScene(QXScene* scene, const QXObjectId* ids, int count) override;
    QXResult QXEnd() override;
    QXResult OnReset() override;
    QXResult OnPause() override;
    QXResult ObjectsDeleted(const QXObjectId* ids, int count) override;
    QXResult OnEventBit15() override;
    QXResult PostRender(QXRenderContext* renderContext) override;
    QXResult PostSpriteRender(QXRenderContext* renderContext) override;
    std::uint32_t EventMask() const override;

    // Drivers, hardware first

    int DriverCount() const;
    /// Null beyond the count.
    const QXRenderDriverInfo* DriverInfo(int index) const;
    /// Null beyond the count; a rasterizer may also lack a driver that it counts.
    QXRasterizerDriver* GetDriver(int index) const;
    /// The driver to take where hardware is not wanted.
    int GetDefaultDriverIndex() const;

    int AllocateObjectIndex(std::uint32_t kind) override;
    void FreeObjectIndex(int index, std::uint32_t kind) override;
    void DeleteObjects(int index, std::uint32_t kind) override;

    // Settings

    /// The storage of the named variables. Results are written here; settings go through the variable
    /// manager.
    QXRenderSettings& GetSettings() override { return settings; }
    /// Writes the variable "QX2_3D/" and the name.
    void SetRenderOption(const char* name, int value);
    void GetTextureVideoFormat(JxImageDesc& out) const;
    /// Tells no watcher. Answers the format that was found.
    JxPixelFormat SetTextureVideoFormat(const JxImageDesc& image);

    // Render contexts

    /// Opens a view in a window. Without a rectangle it takes the whole window, with -1 the usual depth of a
    /// buffer. Null when it can't be opened.
    QXRenderContext* MakeRenderContext(SystemWindow* window, int driver, const JxIntRect* rectangle = nullptr,
                                       bool fullScreen = false, int colorBits = -1, int depthBits = -1,
                                       int stencilBits = -1, int refreshRate = 0);
    /// -1 for null and for a render context of another manager.
    QXResult DestroyRenderContext(QXRenderContext* renderContext);
    /// Leaves the render context to the caller.
    void DetachRenderContext(const QXRenderContext* renderContext);
    void DestroyRenderContexts() override;
    int RenderContextCount() const override;
    QXRenderContext* RenderContextAt(int index) const override;
    /// Calls `call(renderContext)` for each render context that still exists.
    template <class Call>
    void ForEachRenderContext(Call call) const
    {
        for (int i = 0; i < renderContexts.Count(); ++i) {
            if (QXRenderContext* renderContext = RenderContextAt(i))
                call(*renderContext);
        }
    }
    /// Among those whose window is at that place of the screen, the first one that shows something there, or
    /// what the same window shows over it; else the first one. Null when no window is there.
    QXRenderContext* RenderContextAtPoint(int x, int y) const;
    void RenderAllContexts();

    /// The bit that stands for a new render context; 0 when all are taken.
    std::uint32_t AllocateContextBit();
    void ReleaseContextBit(std::uint32_t bit);

    /// To be called before the rasterizer context ends: objects forget that they have a copy there.
    void DetachRasterizerContext(const QXRasterizerContext* rasterizerContext);
    void DetachCompanionTexture(QXTexture* texture) override;
    /// All textures and sprites leave the video memory, unless the settings keep them there.
    void ReleaseVideoMemory();

    // For developers, over the pictures of all render contexts

    DebugQueue& GetDebugQueue() { return debugQueue; }
    /// Draws nothing without a font manager. The colour is A8R8G8B8.
    void DrawDebugText(QXRenderContext& renderContext, const char* text, const JxVec2& position,
                       std::uint32_t color);
    void DrawObjectInformation(QXRenderContext* renderContext, RQX3dEntity& entity) override;

    // What render contexts share

    /// Stays until it is destroyed or the engine context is cleared.
    QXVertexBuffer* MakeVertexBuffer();
    void DestroyVertexBuffer(const QXVertexBuffer* buffer);

    int EffectCount() const override;
    const QXMaterialEffectInfo* EffectInfo(int effect) const override;
    int AddEffect(const QXMaterialEffectInfo& info) override;

    RQX2dEntity* Get2dRoot(bool background) const override;
    QXMaterial* GetDefaultMaterial(QXDefaultMaterial which) const override;

private:
    struct StartedRasterizer
    {
        QXRasterizer* rasterizer = nullptr;
        void (*close)(QXRasterizer* rasterizer) = nullptr;
    };
    struct DriverEntry
    {
        QXRasterizer* rasterizer = nullptr;
        QXRasterizerDriver* driver = nullptr;
    };

    QXFontManager* PrepareDebugFont();
    void StartRasterizers();
    void CloseRasterizers();
    static void ForwardRasterizerEvent(QXRasterizerContext* rasterizerContext, int event, void* manager);

    void RegisterSettings();
    void UnregisterSettings();

    void MakeDefaultMaterials();
    void Make2dRoots();
    void LayOut2d(const JxVec2& extent);
    void AddBuiltInEffects();
    void RegisterEffectTypes();

    JxArray<StartedRasterizer> rasterizers;
    JxArray<DriverEntry> drivers;

    QXRenderSettings settings;
    std::array<std::unique_ptr<QXVariableManager::Watcher>, 4> watchers;

    DebugQueue debugQueue;
    ProfilingDisplay profilingDisplay;
    int debugFont = -1;
    JxArray<std::unique_ptr<QXVertexBuffer>> vertexBuffers;

    QXObjectIdArray renderContexts; ///< in the order of their creation
    std::uint32_t freeContextBits = ~0u;

    std::array<QXObjectId, static_cast<std::size_t>(QXDefaultMaterial::Count)> defaultMaterials{};
    std::array<QXObjectId, 2> roots2d{}; ///< foreground, background
    JxArray<std::unique_ptr<QXMaterialEffectInfo>>
        effects; ///< each stays where it is, since others keep its address
};
