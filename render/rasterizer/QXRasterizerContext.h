#pragma once

#include "mathlib/JxLock.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxMat4.h"
#include "mathlib/math/JxPlane.h"
#include "mathlib/math/JxRect.h"
#include "mathlib/pictures/JxColor.h"
#include "mathlib/pictures/JxImageDesc.h"
#include "render/rasterizer/QXDrawData.h"
#include "render/rasterizer/QXRasterizerObjects.h"
#include "render/rasterizer/QXSharedBufferPool.h"
#include "render/rasterizer/QXStateCache.h"

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>

class QXRasterizer;
class QXRasterizerDriver;
struct QXFrameStatistics;

/// The surface that a render context asks for.
struct QXSurfaceRequest
{
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
    int colorBits = 0;
    bool fullScreen = false;
    int refreshRate = 0;
    int depthBits = 0;
    int stencilBits = 0;
};

/// The surface that a context has; all 0 when it has none.
struct QXSurfaceSettings
{
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
    int colorBits = 0;
    int depthBits = 0;
    int stencilBits = 0;
    JxPixelFormat format = JxPixelFormats::Unknown;
};

struct QXViewport
{
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
    float minDepth = 0.0f;
    float maxDepth = 0.0f;
};

/// How lit surfaces answer to light.
struct QXLightingMaterial
{
    JxColor diffuse;
    JxColor ambient;
    JxColor specular;
    JxColor emissive;
    float power = 0.0f; ///< specular exponent
};

struct QXLightDesc
{
    enum Kind : std::int32_t
    {
        None = 0,
        Point = 1,
        Spot = 2,
        Directional = 3,
    };

    std::int32_t kind = None;
    JxColor diffuse;
    JxColor specular;
    JxColor ambient;
    JxVec3 position;
    JxVec3 direction;
    float range = 0.0f;
    float falloff = 0.0f; ///< between the cones
    float constantAttenuation = 0.0f;
    float linearAttenuation = 0.0f;
    float quadraticAttenuation = 0.0f;
    float innerCone = 0.0f;          ///< radians
    float outerCone = 0.0f;          ///< radians
    std::uint32_t lightingModel = 0; ///< value of "QX2_3D/DX5LightingModel"
};

/// First argument of QXRasterizerContext::SetTransform.
struct QXTransformKind
{
    enum : std::uint32_t
    {
        World = 1,
        View = 2,
        Projection = 3,
        Texture = 16, ///< plus the stage
        /// Plus the number of the blend matrix. Of a skin, matrix 0 is the entity's place, and the bone that
        /// vertices name by index i has matrix i + 1.
        Blend = 256,
    };
};

/// Products of the transforms, as bits for QXRasterizerContext::UpdateMatrices.
struct QXCombinedMatrix
{
    enum : std::uint32_t
    {
        WorldViewProjection = 0x1,
        ViewProjection = 0x2,
    };
};

enum class QXBoxVisibility : std::int32_t
{
    Outside = 0,
    Partial = 1,
    Inside = 2,
};

/// Selects a buffer of the surface.
struct QXSurfaceBuffer
{
    enum : std::uint32_t
    {
        Color = 1,
        Depth = 2,
        Stencil = 4,
    };
};

/// Options of a lock.
struct QXBufferLockFlags
{
    enum : std::uint32_t
    {
        Append = 1,  ///< vertices in use stay as they are
        Discard = 2, ///< the buffer's old content is no longer needed
    };
};

/// Options for textures that the rasterizer loads by itself.
struct QXTextureLoadOptions
{
    int mipLevelCount = 0;
    bool bitmapFlag40 = false; ///< as QXRasterizerObjectFlags::BitmapFlag40
};

/// Four words that are handed on to a rasterizer that knows them.
using QXRasterizerRecord = std::array<std::uint32_t, 4>;

/// The drawing interface of one render context. By itself it is the context of the null rasterizer: it keeps
/// all states, transforms vertices and holds buffers in system memory, but makes no textures and draws no
/// pixel. A rasterizer that draws derives from it.
///
/// Indexes come from QXRasterizer::AllocateObjectIndex; 0 stands for no object.
class QXRasterizerContext
{
public:
    static constexpr std::uint32_t LightCount = 128;
    static constexpr int FrameSlotCount = 3; ///< frames for which a rasterizer may still read what it drew

    /// For QXRasterizerDriver::MakeContext.
    explicit QXRasterizerContext(QXRasterizerDriver* driver);
    QXRasterizerContext(const QXRasterizerContext&) = delete;
    QXRasterizerContext& operator=(const QXRasterizerContext&) = delete;
    virtual ~QXRasterizerContext();

    // Surface

    virtual bool OpenSurface(void* window, const QXSurfaceRequest& request);
    virtual int QueryRasterizerStatus();
    virtual bool ResizeSurface(int x, int y, int width, int height, std::uint32_t flags);
    /// Clears the buffers that the render options name, the whole surface without rectangles.
    virtual bool ClearSurface(std::uint32_t options, std::uint32_t color, float depth, std::uint32_t stencil,
                              int rectangleCount, const JxIntRect* rectangles);
    virtual bool Present();
    /// Counts a frame and retires what was deleted three frames ago, unless a texture is drawn into or the
    /// frame is held.
    virtual bool BeginScene();
    virtual bool EndScene();

    // States

    virtual bool SetLight(std::uint32_t index, const QXLightDesc& light);
    virtual bool EnableLight(std::uint32_t index, bool enable);
    /// False while QXRenderStateId::MaterialLock is set. Null changes nothing.
    virtual bool ApplyMaterial(const QXLightingMaterial* material);
    virtual bool ApplyViewport(const QXViewport& newViewport);
    /// Null stands for the whole target. False for a rectangle that reaches beyond it.
    virtual bool SetDrawRectangle(const JxIntRect* rectangle);
    /// Takes a QXTransformKind. Texture matrices are for rasterizers that draw.
    virtual bool SetTransform(std::uint32_t kind, const JxMat4& matrix);

    /// True when nothing is left to do: the state is locked, unknown or has the value already. A rasterizer
    /// that draws applies the value when this answers false.
    virtual bool WriteRenderState(std::uint32_t state, std::uint32_t value);
    /// The current value and true, or the default and false when the rasterizer may use another.
    virtual bool ReadRenderState(std::uint32_t state, std::uint32_t& value) const;
    /// Index 0 unbinds.
    virtual bool BindTexture(int textureIndex, std::uint32_t stage);
    /// As WriteRenderState. A rasterizer with texture stages answers true as well for a
    /// QXTextureStageState::StageBlend that it can do: meshes ask in this way.
    virtual bool WriteTextureStageState(std::uint32_t stage, std::uint32_t state, std::uint32_t value);
    /// Unbinds the textures and takes back the coordinates and blending of all stages that were written to.
    virtual void ResetTextureStages();
    /// 0 selects the fixed pipeline.
    virtual bool SelectVertexProgram(int program);

    // Drawing. Without indexes the vertices are drawn in their order, and the index count doesn't matter.

    virtual bool DrawPrimitive32(QXPrimitiveType type, const std::uint32_t* indexes, int indexCount,
                                 const QXDrawVertexDataEx& data);
    /// All other draws end here.
    virtual bool DrawPrimitive(QXPrimitiveType type, const std::uint16_t* indexes, int indexCount,
                               const QXDrawVertexDataEx& data);
    virtual bool DrawVertexBuffer32(QXPrimitiveType type, int vertexBuffer, int firstVertex, int vertexCount,
                                    const std::uint32_t* indexes, int indexCount);
    virtual bool DrawVertexBuffer(QXPrimitiveType type, int vertexBuffer, int firstVertex, int vertexCount,
                                  const std::uint16_t* indexes, int indexCount);
    virtual bool DrawIndexedVertexBuffer(QXPrimitiveType type, int vertexBuffer, int indexBuffer,
                                         int firstVertex, int vertexCount, int firstIndex, int indexCount);

    // Objects

    /// Makes what the descriptor asks for: a QXTextureDesc for textures and sprites, else that of the
    /// QXRasterizerObjectKind. A rasterizer may write back what it made.
    virtual bool MakeObject(int index, std::uint32_t kind, QXRasterizerObjectDesc* wanted);
    virtual bool DeleteObject(int index, std::uint32_t kind);
    /// Deletes all objects of the kinds. Shared buffers lose their memory with either kind of buffer.
    virtual bool FlushObjects(std::uint32_t kinds);
    /// For the rasterizer: its index table has grown.
    virtual void ResizeObjectTables();

    /// Mip level -1 has all levels made from the image.
    virtual bool LoadTexture(int textureIndex, const JxImageDesc& image, int mipLevel);
    virtual QXTextureDesc* TextureDescAt(int index) const;
    /// Null stands for the whole of the target or texture. `face` is that of a cube map.
    virtual bool CopyRenderTargetTo(int textureIndex, const JxRect* source, const JxRect* destination,
                                    int face);
    /// From now on draws go into the texture; with all 0 they go to the surface again.
    virtual bool SetTargetTexture(int textureIndex, int width, int height, int face, int mipLevelCount);
    /// Copies an image, at least as large as the sprite, into its tiles.
    virtual bool LoadSprite(int spriteIndex, const JxImageDesc& image);
    virtual QXSpriteDesc* SpriteDescAt(int index) const;
    virtual bool DrawSprite(int spriteIndex, const JxRect& source, const JxRect& screen);

    /// The vertices from the first on; null without the buffer or when the range passes its end.
    virtual void* LockVertexBuffer(int index, int firstVertex, int vertexCount, std::uint32_t lockFlags);
    virtual bool UnlockVertexBuffer(int index);
    virtual QXVertexBufferDesc* VertexBufferDescAt(int index) const;

    // Reading and writing the surface

    /// Copies a QXSurfaceBuffer and describes it. Answers the bytes of the image, which are not copied while
    /// the description has no pixel memory; 0 when it can't be done. Null stands for the whole surface.
    virtual int CopyToMemory(const JxIntRect* rectangle, std::uint32_t buffer, JxImageDesc& image);
    virtual int CopyFromMemory(const JxIntRect* rectangle, std::uint32_t buffer, const JxImageDesc& image);

    // Transforms and odds and ends

    virtual int QueryRasterizerFlag();
    /// With world, view and projection. False without positions.
    virtual bool TransformVertices(int count, QXTransformVerticesData& request);
    /// Whether the viewport shows the box, which lies in the world or else in the drawn object's frame. The
    /// rectangle on the screen is written unless the box is outside; it may be null.
    virtual QXBoxVisibility ComputeBoxVisibility(const JxBox& box, bool inWorld, JxRect* screen);
    virtual void SetRasterizerFlag(bool on);
    virtual int SetRasterizerValue(int value);
    /// Null marks the list instead.
    virtual void AddRecord(const QXRasterizerRecord* record);
    virtual void ClearRecords();
    /// Answers the value that is used.
    virtual int SetMaxAnisotropy(int value);
    virtual bool SetClipPlane(int index, const JxPlane& plane);
    virtual void SetDefaultRenderStates();
    virtual bool LoadCubeFace(int textureIndex, const JxImageDesc& image, int face, int mipLevel);
    /// 0 for the usual back buffer, 2 for that of the right eye.
    virtual void SetDrawBuffer(int buffer);

    // Index buffers and shared buffers

    virtual std::uint16_t* LockIndexBuffer(int index, int firstIndex, int indexCount,
                                           std::uint32_t lockFlags);
    virtual bool UnlockIndexBuffer(int index);
    virtual QXIndexBufferDesc* IndexBufferDescAt(int index) const;
    /// Points the arrays of `out` to as many vertices as it counts.
    virtual bool LockVertexBufferArrays(int index, int firstVertex, QXDrawVertexDataEx& out,
                                        std::uint32_t lockFlags);
    virtual bool DrawSharedVertexBuffer32(QXPrimitiveType type, int sharedVertexBuffer, int firstVertex,
                                          int vertexCount, const std::uint32_t* indexes, int indexCount);
    virtual bool DrawSharedVertexBuffer(QXPrimitiveType type, int sharedVertexBuffer, int firstVertex,
                                        int vertexCount, const std::uint16_t* indexes, int indexCount);
    virtual bool DrawSharedIndexedVertexBuffer(QXPrimitiveType type, int sharedVertexBuffer,
                                               int sharedIndexBuffer, int firstVertex, int vertexCount,
                                               int firstIndex, int indexCount);
    /// What the last frames have drawn is never overwritten: a buffer still in use gets fresh memory, whose
    /// content is not set, so a lock is for writing all of it.
    virtual bool LockSharedVertexBuffer(int index, int firstVertex, QXDrawVertexDataEx& out,
                                        std::uint32_t lockFlags);
    virtual bool UnlockSharedVertexBuffer(int index);
    virtual QXSharedVBDesc* SharedVertexBufferDescAt(int index) const;
    virtual std::uint16_t* LockSharedIndexBuffer(int index, int firstIndex, int indexCount,
                                                 std::uint32_t lockFlags);
    virtual bool UnlockSharedIndexBuffer(int index);
    virtual QXSharedIBDesc* SharedIndexBufferDescAt(int index) const;

    // Textures that the rasterizer reads by itself

    virtual bool LockTextureVideoMemory(int textureIndex, JxImageDesc& image, int mipLevel,
                                        std::uint32_t lockFlags);
    virtual bool UnlockTextureVideoMemory(int textureIndex, int mipLevel);
    virtual bool LoadTextureFile(int textureIndex, const char* fileName, const QXTextureLoadOptions& options);
    virtual bool LoadTextureMemory(int textureIndex, const void* data, std::uint32_t size,
                                   const QXTextureLoadOptions& options);
    virtual bool LoadCubeTextureFile(int textureIndex, const char* fileName,
                                     const QXTextureLoadOptions& options);
    virtual bool LoadCubeTextureMemory(int textureIndex, const void* data, std::uint32_t size,
                                       const QXTextureLoadOptions& options);
    virtual bool LoadVolumeTextureFile(int textureIndex, const char* fileName,
                                       const QXTextureLoadOptions& options);
    virtual bool LoadVolumeTextureMemory(int textureIndex, const void* data, std::uint32_t size,
                                         const QXTextureLoadOptions& options);
    virtual bool LoadVolumeSlice(int textureIndex, const JxImageDesc& image, int slice, int mipLevel);

    /// Told of every dynamic vertex buffer whose vertices are no longer needed.
    virtual void OnVertexBufferRecycled(int index);
    virtual bool MakeSharedVertexBuffer(int index, const QXSharedVBDesc* wanted);
    virtual bool MakeSharedIndexBuffer(int index, const QXSharedIBDesc* wanted);
    /// Answers the total in bytes. Each out pointer may be null.
    virtual float TextureMemoryStatistics(int* textureCount, int* spriteCount, float* textureBytes,
                                          float* spriteBytes) const;
    virtual bool FlushCommands();

    // What every context has

    QXRasterizerDriver* GetDriver() const { return driver; }
    QXRasterizer* GetRasterizer() const { return rasterizer; }

    const QXSurfaceSettings& GetSurface() const { return surface; }
    /// Size of the texture drawn into, else of the surface.
    void GetTargetSize(int& width, int& height) const;
    /// Index of the texture drawn into, 0 for the surface.
    int GetTargetTexture() const { return targetTexture; }
    /// Whether a scene is open already, so that the render context draws without opening one.
    bool IsInScene() const { return inScene; }

    /// While set, a scene belongs to the same frame as the one before: BeginScene doesn't count it.
    void HoldFrame(bool hold) { frameHeld = hold; }
    /// Scenes counted so far.
    std::int64_t GetFrame() const { return frame; }

    /// Makes the QXCombinedMatrix bits current. The getters below do so by themselves.
    void UpdateMatrices(std::uint32_t matrices);
    const JxMat4& GetWorldMatrix() const { return world; }
    const JxMat4& GetViewMatrix() const { return view; }
    const JxMat4& GetProjectionMatrix() const { return projection; }
    const JxMat4& GetWorldViewMatrix() const { return worldView; }
    const JxMat4& GetViewProjectionMatrix();
    const JxMat4& GetWorldViewProjectionMatrix();
    const JxArray<JxMat4>& GetBlendMatrices() const { return blendMatrices; }

    const QXViewport& GetViewport() const { return viewport; }
    const JxIntRect& GetDrawRectangle() const { return drawRectangle; }
    const QXLightingMaterial& GetMaterial() const { return material; }
    /// Null beyond LightCount.
    const QXLightDesc* GetLight(std::uint32_t index) const;

    QXStateCache& GetStateCache() { return states; }
    /// Forgets all states and bound textures, as after a change from outside.
    void InvalidateStateCache();

    // Set before the surface is opened
    int GetMultisampleCount() const { return multisampleCount; }
    void SetMultisampleCount(int count) { multisampleCount = count; }
    int GetOffscreenMultisampleCount() const { return offscreenMultisampleCount; }
    void SetOffscreenMultisampleCount(int count) { offscreenMultisampleCount = count; }
    /// Screen refreshes between two presentations.
    int GetPresentationInterval() const { return presentationInterval; }
    void SetPresentationInterval(int interval) { presentationInterval = interval; }
    int GetMaxAnisotropy() const { return maxAnisotropy; }

    /// Counters of the frame, for rasterizers that draw. Borrowed; may be null.
    void SetFrameStatistics(QXFrameStatistics* newStatistics) { statistics = newStatistics; }
    QXFrameStatistics* GetFrameStatistics() const { return statistics; }

    /// Set while batches are drawn with shaders.
    bool IsInShaderBatch() const { return inShaderBatch; }
    void SetInShaderBatch(bool in) { inShaderBatch = in; }

    /// A vertex buffer with room for so many vertices, to be filled anew in each frame; 0 when the driver has
    /// none.
    int GetDynamicVertexBuffer(QXVertexFormat format, int vertexCount, std::uint32_t vertexSize);

    /// Objects that the context holds of one kind.
    int CountObjects(std::uint32_t kind) const;

protected:
    /// Puts a descriptor of the given kind in place of the one at the index. False when the index lies
    /// outside the table.
    bool StoreObject(int index, std::uint32_t kind, std::unique_ptr<QXRasterizerObjectDesc> desc);
    /// The descriptor at the index, with or without QXRasterizerObjectFlags::Exists; null when there is none.
    QXRasterizerObjectDesc* FindObject(int index, std::uint32_t kind) const;

    QXSurfaceSettings surface;
    bool inScene = false;
    int targetTexture = 0;
    int maxAnisotropy = 2;
    int rasterizerValue = 0;
    bool recordListMarked = false;
    JxArray<QXRasterizerRecord> records;
    std::array<const QXTextureDesc*, QXStateCache::StageCount> boundTextures{};
    /// One bit for each stage that needs no reset unless states of it were written.
    std::uint32_t cleanStages = 0;

private:
    using ObjectPtr = std::unique_ptr<QXRasterizerObjectDesc>;
    using ObjectTable = JxArray<ObjectPtr>;

    /// Null for a kind or an index without a place. Allocating an index may move it.
    ObjectPtr* SlotAt(int index, std::uint32_t kind);
    /// Null as well for a descriptor whose object doesn't exist.
    template <class Desc>
    Desc* ExistingAt(int index, std::uint32_t kind) const
    {
        QXRasterizerObjectDesc* const desc = FindObject(index, kind);
        return desc && (desc->flags & QXRasterizerObjectFlags::Exists) ? static_cast<Desc*>(desc) : nullptr;
    }
    std::unique_lock<JxLock> LockObjects() const;

    /// Destroys the descriptor, some frames later when its memory may still be read.
    void LetGo(ObjectPtr desc, std::uint32_t kind);
    void UnbindTexture(int index);
    bool MakeSprite(int index, const QXTextureDesc& wanted);
    void DropDynamicBuffers();

    bool WasDrawnLately(const QXSharedBufferDesc& desc) const;
    /// From a pool of the key; without one that has room a new one is made as described. No pool in the
    /// answer when it can't be made.
    QXPoolRange TakePoolRange(const QXSharedBufferPool::Key& key, int length, int newCapacity,
                              QXRasterizerObjectDesc& newBuffer);
    void ReleasePoolOf(int bufferIndex, std::uint32_t kind);
    void ReleaseAllPools();
    /// Takes the pool, null for all, from the shared buffers that have a range of it.
    void ForgetPool(const QXSharedBufferPool* pool);
    void EndPool(const QXSharedBufferPool& pool);

    int FrameSlot() const { return static_cast<int>(frame % FrameSlotCount); }

    QXRasterizerDriver* driver;
    QXRasterizer* rasterizer;

    JxMat4 world;
    JxMat4 view;
    JxMat4 projection;
    JxMat4 worldView;
    JxMat4 viewProjection;
    JxMat4 worldViewProjection;
    std::uint32_t currentMatrices = 0; // QXCombinedMatrix
    JxArray<JxMat4> blendMatrices;
    QXViewport viewport;
    JxIntRect drawRectangle;

    QXLightingMaterial material;
    std::array<QXLightDesc, LightCount> lights;
    QXStateCache states;
    int highestStage = -1; // of those written to since the last reset

    int multisampleCount = 0;
    int offscreenMultisampleCount = 0;
    int presentationInterval = 1;
    QXFrameStatistics* statistics = nullptr;
    bool inShaderBatch = false;

    std::array<ObjectTable, QXRasterizerObjectKind::Count> objects;
    JxArray<std::unique_ptr<QXSharedBufferPool>> pools;
    std::array<JxHashMap<QXVertexFormat, int>, FrameSlotCount> dynamicBuffers; // indexes by format
    std::array<JxArray<ObjectPtr>, FrameSlotCount> deferred; // deleted, but perhaps still being drawn
    std::int64_t frame = 0;
    bool frameHeld = false;
    int scenesInTextures = 0; ///< since the last frame
};
