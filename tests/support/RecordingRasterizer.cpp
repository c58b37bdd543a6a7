/*
 * Plays the part of a graphics rasterizer that draws nothing and keeps a record instead. Starting
 * it makes a rasterizer with one driver, whose contexts note operations by name in the
 * process-wide recorder and ask it there whether to fail. Draws, loaded images and texture
 * matrices are copied into the recorder as well, so a test can look at them after the engine has
 * moved on. The driver description and stereo setting are read once when the driver is made,
 * whereas refusals are looked up at each call.
 */
#include "tests/support/RecordingRasterizer.h"

#include "render/rasterizer/QXRasterizer.h"
#include "render/rasterizer/QXRenderStates.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <string_view>

namespace {

/// Notes the call; false when it is to fail.
bool Record(const char* operation)
{
    // The name is added before the refusal is looked up, so a refused operation still shows in the
    // calls and in Count().
    RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    recorder.calls.emplace_back(operation);
    return !recorder.refused.contains(operation);
}

// Copies one element of a strided array. Without data the target keeps its value, so the defaults
// of RecordedVertex stay. With fewer bytes than T has, the rest of the target stays too.
template <class T>
void Read(const JxStridedData& array, int index, T& out, std::size_t bytes = sizeof(T))
{
    if (array.data)
        std::memcpy(&out, static_cast<const std::uint8_t*>(array.data) + std::size_t{array.stride} * index,
                    bytes);
}

/// A set that ends the vertex may have one float only.
std::size_t CoordinateBytes(const JxStridedData& positions, const JxStridedData& set)
{
    // Two floats may be too many for a set inside an interleaved vertex. With a stride of 32 and a
    // set at offset 28, only 32 - 28 = 4 bytes are left, and reading 8 would run past the end of
    // the last vertex. At offset 24 both floats fit. A set outside the vertex is read in full.
    const std::ptrdiff_t offset =
        static_cast<const std::uint8_t*>(set.data) - static_cast<const std::uint8_t*>(positions.data);
    const bool isInVertex = offset > 0 && offset < std::ptrdiff_t{positions.stride};
    return isInVertex ? std::min(sizeof(JxVec2), positions.stride - static_cast<std::size_t>(offset))
                      : sizeof(JxVec2);
}

std::vector<RecordedVertex> ReadVertices(const QXDrawVertexDataEx& data)
{
    const bool threeFloats = (data.flags & QXDrawFlags::Position3) != 0;
    // A negative count gives no vertices, and the loop below is not entered either.
    std::vector<RecordedVertex> vertices(static_cast<std::size_t>(std::max(data.vertexCount, 0)));
    for (int i = 0; i < data.vertexCount; ++i) {
        RecordedVertex& vertex = vertices[static_cast<std::size_t>(i)];
        // Must come before the position is read: three floats fill only x, y and z and leave this
        // w, while four floats overwrite it.
        vertex.position.w = 1.0f;
        Read(data.positions, i, vertex.position, threeFloats ? sizeof(JxVec3) : sizeof(JxVec4));
        Read(data.normals, i, vertex.normal);
        Read(data.diffuse, i, vertex.diffuse);
        Read(data.specular, i, vertex.specular);
        Read(data.textureSet0, i, vertex.coordinates[0], CoordinateBytes(data.positions, data.textureSet0));
        Read(data.furtherSets[0], i, vertex.coordinates[1],
             CoordinateBytes(data.positions, data.furtherSets[0]));
    }
    return vertices;
}

class RecordingContext : public QXRasterizerContext
{
public:
    using QXRasterizerContext::QXRasterizerContext;

    bool OpenSurface(void*, const QXSurfaceRequest& request) override
    {
        // A refused call leaves the surface as it was.
        if (!Record("OpenSurface"))
            return false;
        // Bit counts of 0 or less take the defaults of 32 colour, 24 depth and 8 stencil bits;
        // larger ones are taken over as asked.
        surface = {request.x,
                   request.y,
                   request.width,
                   request.height,
                   request.colorBits > 0 ? request.colorBits : 32,
                   request.depthBits > 0 ? request.depthBits : 24,
                   request.stencilBits > 0 ? request.stencilBits : 8,
                   JxPixelFormats::Argb8888};
        return true;
    }

    bool ResizeSurface(int x, int y, int width, int height, std::uint32_t) override
    {
        if (!Record("ResizeSurface"))
            return false;
        surface.x = x;
        surface.y = y;
        surface.width = width;
        surface.height = height;
        return true;
    }

    bool ClearSurface(std::uint32_t, std::uint32_t color, float, std::uint32_t, int,
                      const JxIntRect*) override
    {
        // Kept even when the clear is refused, so CopyToMemory() shows this colour from now on.
        clearColor = color;
        return Record("ClearSurface");
    }

    bool Present() override { return Record("Present"); }

    bool BeginScene() override
    {
        // The base class begins its scene even when the call is then refused; its own result is
        // not used.
        QXRasterizerContext::BeginScene();
        return Record("BeginScene");
    }

    bool EndScene() override { return Record("EndScene"); }

    bool EnableLight(std::uint32_t, bool enable) override
    {
        // Two names, so that a test can count or refuse switching on and switching off separately.
        return Record(enable ? "EnableLight" : "DisableLight");
    }

    bool WriteRenderState(std::uint32_t state, std::uint32_t value) override
    {
        // Noted only when the base class returns false. When it returns true, the call succeeds
        // without a record, and refusing the name has no effect on it.
        return QXRasterizerContext::WriteRenderState(state, value) || Record("WriteRenderState");
    }

    bool SetTransform(std::uint32_t kind, const JxMat4& matrix) override
    {
        // Only texture kinds reach the recorder, by stage: Texture + 2 is stored under 2. The base
        // class gets the matrix in either case, and no call is noted.
        if (kind >= QXTransformKind::Texture && kind < QXTransformKind::Texture + QXStateCache::StageCount)
            RasterizerRecorder::Instance()
                .textureMatrices[static_cast<int>(kind - QXTransformKind::Texture)] = matrix;
        return QXRasterizerContext::SetTransform(kind, matrix);
    }

    bool BindTexture(int textureIndex, std::uint32_t stage) override
    {
        // A stage out of range fails before the call is noted, unlike a refusal, which is noted.
        if (stage >= textures.size() || !Record("BindTexture"))
            return false;
        // The index is kept for the records of draws, the description for the base class's table;
        // both must change together.
        textures[stage] = textureIndex;
        boundTextures[stage] = TextureDescAt(textureIndex);
        return true;
    }

    bool WriteTextureStageState(std::uint32_t stage, std::uint32_t state, std::uint32_t value) override
    {
        // The result of Record() is dropped here, so refusing this name changes nothing. Only
        // acceptsStageBlend can make the call fail, and only for StageBlend.
        if (!QXRasterizerContext::WriteTextureStageState(stage, state, value))
            Record("WriteTextureStageState");
        return state != QXTextureStageState::StageBlend || RasterizerRecorder::Instance().acceptsStageBlend;
    }

    bool DrawPrimitive(QXPrimitiveType type, const std::uint16_t* indexes, int indexCount,
                       const QXDrawVertexDataEx& data) override
    {
        if (!Record("DrawPrimitive"))
            return false;
        // Filled by position, so the order must match the fields of RecordedDraw. The two empty
        // braces are the indexes and the pictures, which follow below. The values are copies, so
        // later state changes don't alter a recorded draw.
        RecordedDraw draw{type,
                          data.flags,
                          ReadVertices(data),
                          {},
                          GetWorldMatrix(),
                          GetViewMatrix(),
                          GetProjectionMatrix(),
                          GetMaterial(),
                          textures,
                          {},
                          RasterizerRecorder::Instance().textureMatrices,
                          GetStateCache()};
        // The hash is taken at the time of the draw, so a texture that is loaded anew later
        // doesn't change what this draw showed. A bound texture that was never loaded gives 0, as
        // an empty stage does.
        for (std::size_t stage = 0; stage < textures.size(); ++stage)
            draw.pictures[stage] = textures[stage] != 0 ? loadedPictures[textures[stage]] : 0;
        if (indexes)
            draw.indexes.assign(indexes, indexes + indexCount);
        // A wrong index is reported as a test failure, but the draw is still recorded.
        for (const std::uint16_t index : draw.indexes)
            EXPECT_LT(index, draw.vertices.size()) << "an index points behind the vertices";
        RasterizerRecorder::Instance().draws.push_back(std::move(draw));
        return true;
    }

    bool MakeObject(int index, std::uint32_t kind, QXRasterizerObjectDesc* wanted) override
    {
        // The call is noted before the description is checked, so a null one counts as a call and
        // then fails.
        if (!Record(kind == QXRasterizerObjectKind::Texture ? "MakeTexture" : "MakeObject") || !wanted)
            return false;
        if (kind != QXRasterizerObjectKind::Texture)
            return QXRasterizerContext::MakeObject(index, kind, wanted);
        // For textures the description must really be a QXTextureDesc, since the cast doesn't
        // check it. The stored object is a copy of its own.
        auto texture = std::make_unique<QXTextureDesc>(static_cast<const QXTextureDesc&>(*wanted));
        texture->flags |= QXRasterizerObjectFlags::Exists;
        // What is asked for as -1 becomes all that the size has.
        if (texture->mipLevelCount < 0)
            texture->mipLevelCount = std::bit_width(
                static_cast<unsigned>(std::max(texture->format.width, texture->format.height)));
        // Written back so that the caller learns the count that was chosen: 256 by 64 pixels asked
        // for with -1 give 9 levels, from 256 down to 1.
        static_cast<QXTextureDesc*>(wanted)->mipLevelCount = texture->mipLevelCount;
        texture->format.bytesPerLine =
            texture->format.width * static_cast<int>(texture->format.bitsPerPixel) / 8;
        return StoreObject(index, kind, std::move(texture));
    }

    bool LoadTexture(int textureIndex, const JxImageDesc& image, int) override
    {
        // A texture must have been made before it can be loaded; the attempt is noted in either
        // case.
        if (!Record("LoadTexture") || !TextureDescAt(textureIndex))
            return false;
        RecordedImage& recorded = RasterizerRecorder::Instance().images[textureIndex];
        recorded.desc = image;
        // The pixels are copied, whole lines with their padding, and the description is turned to
        // the copy, so the record doesn't depend on the caller's memory.
        recorded.pixels.assign(image.image, image.image + std::ptrdiff_t{image.bytesPerLine} * image.height);
        recorded.desc.image = recorded.pixels.data();
        // Only the bytes count, not the size or format, so two textures with equal bytes have
        // equal hashes.
        loadedPictures[textureIndex] = std::hash<std::string_view>()(
            {reinterpret_cast<const char*>(recorded.pixels.data()), recorded.pixels.size()});
        return true;
    }

    /// Reads nothing.
    bool LoadCubeTextureFile(int textureIndex, const char*, const QXTextureLoadOptions& options) override
    {
        // Stands for the file with a texture of 4 by 4 pixels and the cube map flag. MakeObject()
        // notes "MakeTexture" in its turn, so refusing either name makes the load fail. A level
        // count of -1 becomes 3.
        QXTextureDesc wanted;
        wanted.flags = QXRasterizerObjectFlags::CubeMap;
        JxImageDescForPixelFormat(JxPixelFormats::Argb8888, wanted.format);
        wanted.format.width = wanted.format.height = 4;
        wanted.mipLevelCount = options.mipLevelCount;
        return Record("LoadCubeTextureFile") &&
               MakeObject(textureIndex, QXRasterizerObjectKind::Texture, &wanted);
    }

    bool SetClipPlane(int, const JxPlane&) override { return Record("SetClipPlane"); }

    bool CopyRenderTargetTo(int textureIndex, const JxRect*, const JxRect*, int) override
    {
        return Record("CopyRenderTargetTo") && TextureDescAt(textureIndex);
    }

    bool SetTargetTexture(int textureIndex, int, int, int, int) override
    {
        // Index 0 needs no texture and ends drawing into one; another index must name an existing
        // texture.
        QXTextureDesc* const next = TextureDescAt(textureIndex);
        if (!Record("SetTargetTexture") || (textureIndex != 0 && !next))
            return false;
        // The former target loses its flag before the next one gets it. In the other order,
        // setting the same texture twice would leave it without the flag.
        if (QXTextureDesc* const former = TextureDescAt(targetTexture))
            former->flags &= ~QXRasterizerObjectFlags::RenderTarget;
        if (next) {
            next->flags |= QXRasterizerObjectFlags::RenderTarget;
            next->mipLevelCount = 0; // as with rasterizers that draw into plain textures only
        }
        targetTexture = textureIndex;
        return true;
    }

    bool DrawSprite(int spriteIndex, const JxRect&, const JxRect&) override
    {
        return Record("DrawSprite") && SpriteDescAt(spriteIndex);
    }

    /// Every pixel has the colour of the last clear.
    int CopyToMemory(const JxIntRect* rectangle, std::uint32_t, JxImageDesc& image) override
    {
        if (!Record("CopyToMemory"))
            return 0;
        JxImageDescForPixelFormat(JxPixelFormats::Argb8888, image);
        image.width = rectangle ? rectangle->right - rectangle->left : surface.width;
        image.height = rectangle ? rectangle->bottom - rectangle->top : surface.height;
        image.bytesPerLine = image.width * 4;
        const int pixelCount = image.width * image.height;
        // Without memory only the description is filled, and the byte count is still returned, so
        // a caller can ask for the size first. A rectangle of 4 by 2 pixels gives 16 bytes per
        // line and returns 32.
        for (int i = 0; image.image && i < pixelCount; ++i)
            std::memcpy(image.image + 4 * i, &clearColor, sizeof clearColor);
        return 4 * pixelCount;
    }

private:
    // Texture indexes by stage, set by BindTexture() and copied into each recorded draw.
    std::array<int, QXStateCache::StageCount> textures{};
    std::map<int, std::size_t> loadedPictures; ///< hashes by texture
    std::uint32_t clearColor = 0;
};

class RecordingDriver : public QXRasterizerDriver
{
public:
    explicit RecordingDriver(QXRasterizer* rasterizer) : QXRasterizerDriver(rasterizer)
    {
        // Copied here, so a test must change the recorder's driver and stereo before the
        // rasterizer is started.
        SetDescription(RasterizerRecorder::Instance().driver);
        SetStereo(RasterizerRecorder::Instance().stereo);
    }

    QXRasterizerContext* MakeContext() override
    {
        return AddContext(std::make_unique<RecordingContext>(this));
    }
};

class RecordingRasterizer : public QXRasterizer
{
public:
    bool Open(void*) override
    {
        AddDriver(std::make_unique<RecordingDriver>(this));
        return true;
    }
};

} // namespace

RasterizerRecorder& RasterizerRecorder::Instance()
{
    // Made at first use and kept until the process ends. Reset() assigns over it, so references to
    // the recorder itself stay valid, but those to its elements don't.
    static RasterizerRecorder recorder;
    return recorder;
}

int RasterizerRecorder::Count(const std::string& operation) const
{
    return static_cast<int>(std::count(calls.begin(), calls.end(), operation));
}

QXRenderDriverInfo RasterizerRecorder::DefaultDriver()
{
    QXRenderDriverInfo driver;
    driver.description = "Recording Rasterizer";
    driver.displayModes.PushBack({640, 480, 32, 60});
    JxImageDesc format;
    JxImageDescForPixelFormat(JxPixelFormats::Argb8888, format);
    driver.textureFormats.PushBack(format);
    driver.capabilities.minTextureWidth = driver.capabilities.minTextureHeight = 1;
    driver.capabilities.maxTextureWidth = driver.capabilities.maxTextureHeight = 256;
    driver.capabilities.textureStageCount = 8;
    driver.surfaceFlags = QXRasterizerSurfaceFlags::All;
    return driver;
}

QXRasterizer* StartRecordingRasterizer(void* window, JxLock* lock)
{
    if (!Record("Start"))
        return nullptr;
    auto rasterizer = std::make_unique<RecordingRasterizer>();
    // Set before Open(), so the lock is in place when the driver is added.
    rasterizer->SetLock(lock);
    rasterizer->Open(window);
    // The caller owns the rasterizer now and gives it back through CloseRecordingRasterizer().
    return rasterizer.release();
}

void CloseRecordingRasterizer(QXRasterizer* rasterizer)
{
    // The result is not used: the rasterizer is deleted even when "Close" is refused.
    Record("Close");
    delete rasterizer;
}
