#pragma once

#include "Sources/objects/QXObject.h"

class QXMaterial;
class QXTexture;
class RQX3dEntity;
class RQXCamera;
class RQXMaterial;
class RQXRenderObject;
class RenderBatcher;
enum class QXFogMode : std::uint32_t;
enum class QXPrimitiveType : std::uint32_t;
struct JxImageDesc;
struct JxIntRect;
struct JxRect;
struct JxVec2;
struct JxVec3;
struct QXDrawVertexData;
struct QXResolvedMaterial;
struct SystemWindow;

/// Options of a render context's frame operations. Without any of the low 16 bits they stand for the render
/// context's own options.
struct QXRenderOptions
{
    enum : std::uint32_t
    {
        BackgroundLayer = 0x1, ///< 2D entities behind the 3D scene
        ForegroundLayer = 0x2,
        CameraAspect = 0x8, ///< the view has the proportions of the attached camera
        ClearDepth = 0x10,
        ClearColor = 0x20,
        ClearStencil = 0x40,
        ClearAll = ClearDepth | ClearColor | ClearStencil,
        Present = 0x80,
        ClearViewOnly = 0x100, ///< instead of the whole window
        WaitForRefresh = 0x200,
        SkipScene = 0x400,
        SubView = 0x800, ///< a view within the picture, kept for picking
        Skip3d = 0x1000,
        OpaqueOnly = 0x2000, ///< nothing that needs blending
        GivenMask = 0xFFFF,
        BelongsToLevel = 0x10000,
        ResetDefaults = 0x20000, ///< draws nothing and changes the render context's own options

        Default = 0xFF,
    };
};

/// How a render context changes what things are drawn with.
enum class QXMaterialOverrideMode : std::uint32_t
{
    None = 0,
    Material = 1,   ///< one material stands in for all
    NoMaterial = 2, ///< nothing is applied: whoever draws has set the states
    NamedPass = 3,  ///< shaders draw only their pass of a certain name
    Technique = 4,  ///< shaders use their technique of a certain name, or one shader stands in for them
};

/// A view onto the scene. The engine core only knows which one is the main one; the render engine gives it
/// its operations.
class QXRenderContext : public QXObject
{
public:
    /// Becomes the context's main render context when there is none yet.
    explicit QXRenderContext(QXEngineContext* context, const char* name = nullptr);
    ~QXRenderContext() override;
    void BeforeDestroy() override;

    /// Null before there is a surface to draw on.
    virtual QXRasterizerContext* RasterizerContext() const { return nullptr; }

    /// Whether materials are drawn with their textures and effects.
    virtual bool IsTexturingOn() const { return true; }

    /// The bit that stands for this render context in the masks of what it shows; 0 when it got none.
    virtual std::uint32_t GetContextBit() const { return 0; }

    /// Whether masks that change are only stored, to be summed up later all at once.
    virtual bool DefersRenderMasks() const { return false; }

    /// See QXRenderOptions.
    virtual std::uint32_t GetRenderOptions() const = 0;
    virtual void SetRenderOptions(std::uint32_t options) = 0;

    /// Left, top, right and bottom of the view in pixels.
    virtual void GetViewRectangle(JxRect& out) const = 0;
    /// Opens the surface anew with another driver, or with -1 with the present one. False when that can't be
    /// done; the surface is then the one before.
    virtual bool SwitchDriver(int driver) = 0;
    virtual QXResult RenderFrame(std::uint32_t options) = 0;

    enum BufferKind
    {
        ColorBuffer = 1,
    };
    /// Copies a buffer as a 32-bit picture and fills its description. Without pixel memory it only answers
    /// how many bytes it needs; 0 when it can't copy.
    virtual int CopyToMemory(const JxRect* part, int bufferKind, JxImageDesc& image) = 0;

    // For the render manager

    /// Opens a surface in the window: in all of it without a rectangle, and with -1 with the usual depth of a
    /// buffer.
    virtual QXResult Create(SystemWindow* window, int driver, const JxIntRect* rectangle, bool fullScreen,
                            int colorBits, int depthBits, int stencilBits, int refreshRate) = 0;
    virtual SystemWindow* WindowHandle() const = 0;
    /// Shows the object from now on. Null, and objects that only others draw, are ignored.
    virtual void AttachObject(RQXRenderObject* object) = 0;
    virtual void DetachObject(RQXRenderObject* object) = 0;
    /// Detaches all objects.
    virtual void Reset() = 0;
    /// Lets go of all that a clear-all deletes.
    virtual void PrepareClearAll() = 0;
    /// Starts new frame statistics; the present ones become those of the last frame when they are kept.
    virtual void BeginFrame(bool keepStatistics) = 0;
    virtual void EndFrame() = 0;
    /// The projection is built anew for the next frame.
    virtual void InvalidateProjection() = 0;
    /// Whether 2D entities are laid out anew when the window gets another size.
    virtual bool Follows2dPlacement() const = 0;
    virtual void ClearCompanionTextures() = 0;
    virtual void DetachCompanionTexture(QXTexture* texture) = 0;

    // For what draws itself

    /// Left, top, right and bottom of the surface, in its window or on the screen.
    virtual void GetWindowRectangle(JxRect& out, bool onScreen) const = 0;
    virtual QXFogMode GetFogMode() const = 0;
    /// What to draw with in place of the material, which may be null; false when that is the material itself.
    virtual bool ResolveMaterialOverride(QXMaterial* material, QXResolvedMaterial& out) const = 0;
    /// Without indexes the vertices are drawn in their order. Vertices without normals are not lit.
    virtual bool DrawPrimitives(QXPrimitiveType type, const std::uint16_t* indexes, int indexCount,
                                const QXDrawVertexData& data) = 0;
    virtual QXMaterialOverrideMode GetMaterialOverrideMode() const = 0;
    /// Null when there is none.
    virtual QXMaterial* GetOverrideMaterial() const = 0;
    /// Whether meshes are drawn once more as wireframes over their surface.
    virtual bool DrawsWireframeLayer() const = 0;
    /// Collects what the present frame draws, to draw it in groups later. Null while things are drawn at
    /// once.
    virtual RenderBatcher* GetActiveBatcher() = 0;

    // The material of a batch is set up once for all that it draws. Effects that look different on each
    // entity are then only noted, to be set up with the same arguments before each of them. False: set it up
    // now.

    virtual bool NoteTexGen(RQXMaterial*, int /*mode*/, RQX3dEntity* /*referential*/, int /*stage*/)
    {
        return false;
    }
    virtual bool NoteFloorDot3Lighting(RQXMaterial*, int /*stage*/) { return false; }

    /// The camera that gives the view; null for none.
    virtual RQXCamera* AttachedCamera() const { return nullptr; }
    /// The entity from whose place the scene is seen.
    virtual RQX3dEntity* Viewpoint() const = 0;
    /// The point of the window, or of the screen, on the near plane as seen from the viewpoint. False without
    /// a rasterizer context.
    virtual bool ScreenToViewpoint(const JxVec2& /*point*/, JxVec3& /*out*/, bool /*onScreen*/ = false) const
    {
        return false;
    }
    /// The 3D entity whose mesh is being drawn; null for none.
    virtual RQX3dEntity* GetCurrentEntity() const = 0;
    virtual void SetCurrentEntity(RQX3dEntity* entity) = 0;

    /// Notes where on the screen an entity was drawn, for picking. Null stands for something else: it only
    /// widens the extents of the whole picture.
    virtual void AddExtents(const JxRect& screen, RQX3dEntity* entity) = 0;
    /// Notes an entity drawn without extents, in case the frame is a view within another.
    virtual void RecordDrawnObject(RQX3dEntity* entity) = 0;

    /// Milliseconds that belong to 2D entities, for the frame statistics; the same for 3D entities.
    virtual void Add2dTime(float milliseconds) = 0;
    virtual void Add3dTime(float milliseconds) = 0;
    /// What skins took, which is part of none of the two.
    virtual void AddSkinTime(float milliseconds) = 0;
    virtual void CountDrawnMesh() = 0;

    /// Whether a developer wants to see what is drawn, line by line.
    virtual bool ListsDraws() const = 0;
    /// Adds a line, and may show the picture as it is by now.
    virtual void ListDraw(const char* line) = 0;
};
