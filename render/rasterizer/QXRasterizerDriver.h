#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/pictures/JxImageDesc.h"

#include <cstdint>
#include <memory>

class QXRasterizer;
class QXRasterizerContext;

struct QXDisplayMode
{
    int width = 0;
    int height = 0;
    int bitsPerPixel = 0;
    int refreshRate = 0; ///< 0 when unknown
};

/// Bits of QXRasterizerCapabilities::flags.
struct QXRasterizerCapabilityFlags
{
    enum : std::uint32_t
    {
        ClampBorder = 0x2, ///< clamped textures need a transparent border
        DynamicBuffers = 0x4,
        BatchDynamicBuffers = 0x40, ///< with DynamicBuffers: batches may draw from them too
        PointSprites = 0x2000,
        RedInLowByte = 0x4000,    ///< vertex colours are A8B8G8R8
        CombineTextures = 0x8000, ///< OpenGL only: several textures can be combined
        VertexBlending = 0x20000, ///< skins can be deformed by the rasterizer
        EmulatedTextureTarget =
            0x80000000, ///< a texture that can't be drawn into is copied from the back buffer
    };
};

/// Bits of QXRasterizerCapabilities::fogFlags.
struct QXRasterizerFogFlags
{
    enum : std::uint32_t
    {
        RangeFog = 0x10000,
        PixelFog = 0x100100, ///< both bits are needed
    };
};

/// What a driver can do; all 0 for one that draws nothing.
struct QXRasterizerCapabilities
{
    int minTextureWidth = 0;
    int minTextureHeight = 0;
    int maxTextureWidth = 0;
    int maxTextureHeight = 0;
    int maxTextureAspect = 0; ///< longer side / shorter side; 0 for any
    int textureStageCount = 0;
    int maxVerticesPerBuffer = 0;    ///< 0 for any number
    bool powerOfTwoTextures = false; ///< other sizes are refused
    std::uint32_t fogFlags = 0;      ///< QXRasterizerFogFlags
    std::uint32_t flags = 0;         ///< QXRasterizerCapabilityFlags
};

/// The family of a driver, where callers have to tell them apart.
struct QXRasterizerDriverKind
{
    enum : std::uint32_t
    {
        Direct3D = 0,   ///< pixel centres lie half a texel off; also the null driver
        OpenGL = 1,     ///< y is flipped, and texture coordinates may count texels
        ColorKey = 3,   ///< applies colour keys by itself
        SkinInView = 5, ///< blend matrices of skins lead to the camera's frame
    };
};

/// Bits of QXRenderDriverInfo::surfaceFlags. The others that drivers set have no meaning here.
struct QXRasterizerSurfaceFlags
{
    enum : std::uint32_t
    {
        Windowed = 0x1, ///< the driver can draw into a window
        All = 0x7,
    };
};

/// A driver as the render manager lists it.
struct QXRenderDriverInfo
{
    JxString description;
    bool hardware = false;
    JxArray<QXDisplayMode> displayModes;
    JxArray<JxImageDesc> textureFormats; ///< what a texture may look like; sizes don't count
    QXRasterizerCapabilities capabilities;
    std::uint32_t kind = QXRasterizerDriverKind::Direct3D;
    std::uint32_t surfaceFlags = 0;
};

/// One way of drawing that a rasterizer offers. Makes and owns contexts.
class QXRasterizerDriver
{
public:
    explicit QXRasterizerDriver(QXRasterizer* rasterizer);
    QXRasterizerDriver(const QXRasterizerDriver&) = delete;
    QXRasterizerDriver& operator=(const QXRasterizerDriver&) = delete;
    virtual ~QXRasterizerDriver();

    virtual QXRasterizerContext* MakeContext();
    /// Ends a context of this driver.
    virtual bool DropContext(QXRasterizerContext* context);
    /// Whether a texture can have the format. Plain formats, which masks describe, all have code 0.
    virtual bool HasTextureFormat(JxPixelFormat code) const;

    /// Becomes the driver that draws nothing.
    void DescribeNullDriver();

    /// Ends all contexts.
    void DropAllContexts();

    QXRasterizer* GetRasterizer() const { return rasterizer; }
    const JxArray<std::unique_ptr<QXRasterizerContext>>& GetContexts() const { return contexts; }

    /// False until the driver has filled its description.
    bool IsDescribed() const { return described; }
    const QXRenderDriverInfo& GetDescription() const { return description; }
    const QXRasterizerCapabilities& GetCapabilities() const { return description.capabilities; }
    bool HasCapability(std::uint32_t flag) const { return (description.capabilities.flags & flag) != 0; }
    std::uint32_t GetKind() const { return description.kind; }

    /// Whether both eyes of a stereo picture have a back buffer of their own.
    bool IsStereo() const { return stereo; }

protected:
    void SetDescription(const QXRenderDriverInfo& newDescription);
    void SetStereo(bool newStereo) { stereo = newStereo; }
    QXRasterizerContext* AddContext(std::unique_ptr<QXRasterizerContext> context);

private:
    QXRasterizer* rasterizer;
    bool described = false;
    QXRenderDriverInfo description;
    JxArray<std::unique_ptr<QXRasterizerContext>> contexts;
    bool stereo = false;
};
