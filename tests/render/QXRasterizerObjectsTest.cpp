/*
 * Drives buffers, textures and sprites through a rasterizer that records its calls and draws.
 * Shared buffers are ranges inside larger pooled buffers. A range that has been drawn is not
 * written again: a new lock moves the shared buffer elsewhere, and the old range returns to the
 * pool after three frames, which BeginScene counts. The tests watch this through the used count of
 * the pooled buffer. Others cover flushing in any order, dynamic buffers, unbinding of textures
 * and sprites cut into tiles.
 */
#include "tests/support/RecordingRasterizer.h"

#include "render/rasterizer/QXRasterizer.h"
#include "render/rasterizer/QXRenderStates.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <random>

namespace {

using Kind = QXRasterizerObjectKind;
using Flags = QXRasterizerObjectFlags;

constexpr QXVertexFormat Points = QXVertexFormatBits::Position3;
constexpr std::uint32_t PointBytes = 12;

class QXRasterizerObjectsTest : public testing::Test
{
protected:
    // The recorder is shared by all tests, so it is reset first. The capability has to be set
    // before the start, so that the rasterizer finds it from the beginning.
    QXRasterizerObjectsTest()
    {
        RasterizerRecorder::Reset();
        recorder.driver.capabilities.flags = QXRasterizerCapabilityFlags::DynamicBuffers;
        rasterizer = StartRecordingRasterizer(nullptr, &lock);
        context = rasterizer->DriverAt(0)->MakeContext();
    }
    ~QXRasterizerObjectsTest() override { CloseRecordingRasterizer(rasterizer); }

    int MakeSharedVertices(int count)
    {
        QXSharedVBDesc wanted;
        wanted.flags = Flags::Exists | Flags::Buffer;
        wanted.format = Points;
        wanted.vertexSize = PointBytes;
        wanted.vertexCount = count;
        const int index = rasterizer->AllocateObjectIndex(Kind::SharedVertexBuffer, true);
        EXPECT_TRUE(context->MakeObject(index, Kind::SharedVertexBuffer, &wanted));
        return index;
    }

    int MakeSharedIndexes(int count)
    {
        QXSharedIBDesc wanted;
        wanted.flags = Flags::Exists | Flags::Buffer;
        wanted.indexCount = count;
        const int index = rasterizer->AllocateObjectIndex(Kind::SharedIndexBuffer, true);
        EXPECT_TRUE(context->MakeObject(index, Kind::SharedIndexBuffer, &wanted));
        return index;
    }

    int MakeTexture(std::uint32_t kind, int width, int height)
    {
        QXTextureDesc wanted;
        JxImageDescForPixelFormat(JxPixelFormats::Argb8888, wanted.format);
        wanted.format.width = width;
        wanted.format.height = height;
        const int index = rasterizer->AllocateObjectIndex(kind, true);
        EXPECT_TRUE(context->MakeObject(index, kind, &wanted));
        return index;
    }

    /// The whole buffer, its points numbered from a value on.
    float* Fill(int sharedBuffer, float firstValue)
    {
        // Numbers every float, so point i starts at firstValue + 3 * i. This needs points that lie
        // close together, three floats each. The address returned tells callers whether a lock has
        // moved the buffer, and lets them look at the old place later.
        QXDrawVertexDataEx arrays;
        arrays.vertexCount = context->SharedVertexBufferDescAt(sharedBuffer)->vertexCount;
        EXPECT_TRUE(context->LockSharedVertexBuffer(sharedBuffer, 0, arrays, 0));
        auto* const floats = static_cast<float*>(arrays.positions.data);
        std::iota(floats, floats + 3 * arrays.vertexCount, firstValue);
        context->UnlockSharedVertexBuffer(sharedBuffer);
        return floats;
    }

    bool Draw(int sharedBuffer)
    {
        const int count = context->SharedVertexBufferDescAt(sharedBuffer)->vertexCount;
        return context->DrawSharedVertexBuffer(QXPrimitiveType::PointList, sharedBuffer, 0, count, nullptr,
                                               0);
    }

    /// Vertices in use in the buffer behind a shared one.
    int UsedVertices(int sharedBuffer) const
    {
        const QXSharedVBDesc* const desc = context->SharedVertexBufferDescAt(sharedBuffer);
        // Counts the whole pooled buffer: neighbours in it and ranges still waiting for their
        // frames are included. The shared buffer passed in must be alive, since the way leads
        // through its range.
        return context->VertexBufferDescAt(desc->range.pool->GetBufferIndex())->usedVertexCount;
    }

    RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    // Handed to the rasterizer by address. The destructor body closes the rasterizer before
    // members go, so the lock outlives it.
    JxLock lock;
    QXRasterizer* rasterizer;
    QXRasterizerContext* context;
};

} // namespace

TEST_F(QXRasterizerObjectsTest, PoolRangesNeverOverlapAndComeBackWhole)
{
    // Stays alive to the end, so that there is still a pool to ask when all others are gone.
    const int keeper = MakeSharedVertices(1);
    std::vector<int> buffers;
    std::mt19937 random(3);
    for (int step = 0; step < 2000; ++step) {
        // Three steps in five add a buffer of 1 to 300 vertices and the others free one, so the
        // list grows and fills several pools.
        if (random() % 5 < 3)
            buffers.push_back(MakeSharedVertices(static_cast<int>(random() % 300) + 1));
        else if (!buffers.empty()) {
            // The chosen buffer goes to the back, where it can be removed without moving the rest.
            std::swap(buffers[random() % buffers.size()], buffers.back());
            rasterizer->FreeObjectIndex(buffers.back(), Kind::SharedVertexBuffer, true);
            buffers.pop_back();
        }
        if (step % 100 != 0)
            continue;
        std::vector<std::pair<const QXSharedBufferPool*, std::pair<int, int>>> ranges;
        for (const int buffer : buffers) {
            const QXSharedVBDesc& desc = *context->SharedVertexBufferDescAt(buffer);
            ASSERT_GE(desc.range.length, desc.vertexCount);
            ranges.push_back({desc.range.pool, {desc.range.first, desc.range.length}});
        }
        std::sort(ranges.begin(), ranges.end());
        for (std::size_t i = 1; i < ranges.size(); ++i)
            if (ranges[i].first == ranges[i - 1].first) {
                // After sorting by pool and start, it is enough to compare neighbours: each range
                // has to begin at or after the end of the one before.
                ASSERT_GE(ranges[i].second.first, ranges[i - 1].second.first + ranges[i - 1].second.second);
            }
    }
    for (const int buffer : buffers)
        rasterizer->FreeObjectIndex(buffer, Kind::SharedVertexBuffer, true);
    EXPECT_EQ(UsedVertices(keeper), 1);
    // The pool has 5000 vertices and the keeper holds one. The rest must be a single piece again,
    // so freed neighbours have to be joined.
    EXPECT_EQ(context->SharedVertexBufferDescAt(keeper)->range.pool->GetLargestFree(), 4999);
}

TEST_F(QXRasterizerObjectsTest, SharedBuffersDrawTheirOwnVertices)
{
    // Takes the front of the pool, so that a forgotten offset would show in the draws below. The
    // first index buffer does the same.
    MakeSharedVertices(10);
    const int vertices = MakeSharedVertices(4);
    Fill(vertices, 100.0f);
    MakeSharedIndexes(10);
    const int indexes = MakeSharedIndexes(6);
    std::uint16_t* const words = context->LockSharedIndexBuffer(indexes, 0, 6, 0);
    std::iota(words, words + 6, std::uint16_t{0});

    // Draws three vertices from the second on with three indexes. The second point starts at 100 +
    // 3 = 103, and the indexes count from the first vertex drawn, not from the start of the pool.
    EXPECT_TRUE(
        context->DrawSharedIndexedVertexBuffer(QXPrimitiveType::TriangleList, vertices, indexes, 1, 3, 0, 3));
    const std::uint32_t wide[] = {2, 1, 0};
    EXPECT_TRUE(context->DrawSharedVertexBuffer32(QXPrimitiveType::TriangleList, vertices, 0, 4, wide, 3));
    ASSERT_EQ(recorder.draws.size(), 2u);
    EXPECT_EQ(recorder.draws[0].indexes, (std::vector<std::uint16_t>{0, 1, 2}));
    ASSERT_EQ(recorder.draws[0].vertices.size(), 3u);
    EXPECT_EQ(recorder.draws[0].vertices[0].position, JxVec4(103.0f, 104.0f, 105.0f, 1.0f));
    EXPECT_EQ(recorder.draws[0].flags, QXDrawFlags::Position3 | QXDrawFlags::Clip);
    EXPECT_EQ(recorder.draws[1].indexes, (std::vector<std::uint16_t>{2, 1, 0}));

    // Nobody reaches into a neighbour's range.
    QXDrawVertexDataEx arrays;
    arrays.vertexCount = 3;
    // 2 + 3 vertices would end behind the 4 of this buffer. The indexed draw below asks for
    // indexes 4 to 6 of only 6.
    EXPECT_FALSE(context->LockSharedVertexBuffer(vertices, 2, arrays, 0));
    EXPECT_FALSE(context->DrawSharedVertexBuffer(QXPrimitiveType::PointList, vertices, 2, 3, nullptr, 0));
    EXPECT_EQ(context->LockSharedIndexBuffer(indexes, -1, 2, 0), nullptr);
    EXPECT_FALSE(
        context->DrawSharedIndexedVertexBuffer(QXPrimitiveType::TriangleList, vertices, indexes, 0, 4, 4, 3));
}

TEST_F(QXRasterizerObjectsTest, WhatLastFramesDrewIsNotOverwritten)
{
    const int buffer = MakeSharedVertices(100);
    const float* const first = Fill(buffer, 1.0f);
    EXPECT_EQ(Fill(buffer, 1.0f), first) << "not drawn yet";
    Draw(buffer);

    const float* const second = Fill(buffer, 5.0f);
    // The first range has been drawn, so the lock has to give another one and leave the old
    // numbers as they are.
    EXPECT_NE(second, first);
    EXPECT_EQ(first[0], 1.0f);
    EXPECT_EQ(Fill(buffer, 5.0f), second) << "a second lock in one frame";
    // 100 vertices in use now and 100 still kept for the frame that drew them.
    EXPECT_EQ(UsedVertices(buffer), 200);

    // The check comes before each new scene, so the old range is still there after two and must be
    // gone after the third.
    for (int frame = 1; frame <= 3; ++frame) {
        EXPECT_EQ(UsedVertices(buffer), 200) << "frame " << frame;
        context->BeginScene();
    }
    EXPECT_EQ(UsedVertices(buffer), 100);
}

TEST_F(QXRasterizerObjectsTest, DeletedBuffersLiveUntilTheThirdFrame)
{
    const int keeper = MakeSharedVertices(1);
    const int drawn = MakeSharedVertices(100);
    const int idle = MakeSharedVertices(50);
    Draw(drawn);
    context->DeleteObject(drawn, Kind::SharedVertexBuffer);
    context->DeleteObject(idle, Kind::SharedVertexBuffer);
    // The idle buffer was never drawn and goes at once, which leaves 1 + 100.
    EXPECT_EQ(UsedVertices(keeper), 101);

    // Scenes that draw into a texture, or belong to the same frame, don't count.
    context->SetTargetTexture(MakeTexture(Kind::Texture, 8, 8), 8, 8, 0, 0);
    context->BeginScene();
    context->SetTargetTexture(0, 0, 0, 0, 0);
    context->HoldFrame(true);
    context->BeginScene();
    context->HoldFrame(false);
    // Of the five scenes in this test, only this one and the next two count as frames.
    context->BeginScene();
    context->BeginScene();
    EXPECT_EQ(UsedVertices(keeper), 101);
    context->BeginScene();
    EXPECT_EQ(UsedVertices(keeper), 1);
}

TEST_F(QXRasterizerObjectsTest, ManyPicturesInTexturesAreFramesToo)
{
    const int buffer = MakeSharedVertices(100);
    context->SetTargetTexture(MakeTexture(Kind::Texture, 8, 8), 8, 8, 0, 0);
    // Each round fills a buffer that was just drawn and so needs a new range. Without any coming
    // back, the 500 rounds would take 50,000 vertices, although no scene here is drawn to the
    // screen.
    for (int i = 0; i < 500; ++i) {
        context->BeginScene();
        Fill(buffer, 1.0f);
        Draw(buffer);
    }
    EXPECT_LT(UsedVertices(buffer), 100 * 100);
}

TEST_F(QXRasterizerObjectsTest, SharedBuffersOutliveTheirPool)
{
    // Whatever is flushed or deleted first, the rest can still be used and ended.
    std::vector<std::uint32_t> order{Kind::VertexBuffer, Kind::IndexBuffer, Kind::SharedVertexBuffer,
                                     Kind::SharedIndexBuffer};
    // next_permutation ends at the highest order, so all 24 are tried only if the kinds ascend as
    // listed above.
    do {
        const int vertices = MakeSharedVertices(100);
        const int indexes = MakeSharedIndexes(100);
        const int retired = MakeSharedVertices(100);
        Draw(retired);
        context->DeleteObject(retired, Kind::SharedVertexBuffer);
        const int buffer = context->SharedVertexBufferDescAt(vertices)->range.pool->GetBufferIndex();
        EXPECT_NE(context->GetDynamicVertexBuffer(Points, 10, PointBytes), 0);

        // In these six orders the vertex buffer behind the pool is deleted by itself first,
        // without a flush.
        if (order[0] == Kind::IndexBuffer)
            rasterizer->FreeObjectIndex(buffer, Kind::VertexBuffer, true);
        for (const std::uint32_t kind : order) {
            context->FlushObjects(kind);
            QXDrawVertexDataEx arrays;
            arrays.vertexCount = 1;
            // From the first flush on, whichever kind it was, both shared buffers must refuse
            // locks and draws instead of using a pool that has gone.
            EXPECT_FALSE(context->LockSharedVertexBuffer(vertices, 0, arrays, 0));
            EXPECT_EQ(context->LockSharedIndexBuffer(indexes, 0, 1, 0), nullptr);
            EXPECT_FALSE(context->DrawSharedIndexedVertexBuffer(QXPrimitiveType::TriangleList, vertices,
                                                                indexes, 0, 3, 0, 3));
            // With one scene for each kind, four frames pass, enough for the retired range to come
            // due after its pool was flushed.
            context->BeginScene();
        }
        for (const std::uint32_t kind : order)
            EXPECT_EQ(context->CountObjects(kind), 0);
        // The lowest free index is handed out, so anything but 1 means that one is still taken. It
        // is freed again for the next round.
        EXPECT_EQ(rasterizer->AllocateObjectIndex(Kind::VertexBuffer, true), 1) << "an index was not freed";
        rasterizer->FreeObjectIndex(1, Kind::VertexBuffer, true);
    } while (std::next_permutation(order.begin(), order.end()));
}

TEST_F(QXRasterizerObjectsTest, DynamicBuffersAreKeptForEachFormatAndFrame)
{
    const int buffer = context->GetDynamicVertexBuffer(Points, 5000, PointBytes);
    ASSERT_NE(buffer, 0);
    EXPECT_EQ(context->VertexBufferDescAt(buffer)->maxVertexCount, 5100);
    EXPECT_EQ(context->GetDynamicVertexBuffer(Points, 3000, PointBytes), buffer);
    EXPECT_NE(context->GetDynamicVertexBuffer(QXVertexFormatBits::Transformed, 3000, 16), buffer);
    // A mark set by hand, to see when the buffer is emptied.
    context->VertexBufferDescAt(buffer)->usedVertexCount = 10;

    context->BeginScene();
    // Each of three frames has its own buffer for a format. The first returns after the third
    // scene with its count back at 0; until then the 10 must stay.
    EXPECT_NE(context->GetDynamicVertexBuffer(Points, 3000, PointBytes), buffer);
    context->BeginScene();
    EXPECT_EQ(context->VertexBufferDescAt(buffer)->usedVertexCount, 10);
    context->BeginScene();
    EXPECT_EQ(context->GetDynamicVertexBuffer(Points, 3000, PointBytes), buffer);
    EXPECT_EQ(context->VertexBufferDescAt(buffer)->usedVertexCount, 0);
}

TEST_F(QXRasterizerObjectsTest, TexturesInUseAreUnboundBeforeTheyGo)
{
    const int texture = MakeTexture(Kind::Texture, 16, 8);
    context->BindTexture(texture, 3);
    context->SetTargetTexture(texture, 16, 8, 0, 0);
    int width = 0;
    int height = 0;
    context->GetTargetSize(width, height);
    EXPECT_EQ(width, 16);

    recorder.calls.clear();
    rasterizer->FreeObjectIndex(texture, Kind::Texture, true);
    // The texture is the target and is bound to one stage, so exactly one call for each is due,
    // the target first.
    EXPECT_EQ(recorder.calls, (std::vector<std::string>{"SetTargetTexture", "BindTexture"}));
    EXPECT_EQ(context->GetTargetTexture(), 0);
    EXPECT_EQ(context->TextureDescAt(texture), nullptr);

    const int other = MakeTexture(Kind::Texture, 16, 8);
    context->BindTexture(other, 0);
    context->BindTexture(other, 2);
    context->FlushObjects(Kind::Texture);
    context->DrawPrimitive(QXPrimitiveType::PointList, nullptr, 0, {});
    // Draws record what all eight stages hold, so a stage still bound after the flush would show
    // as a number other than 0.
    EXPECT_EQ(recorder.draws.back().textures, (std::array<int, 8>{}));
}

TEST_F(QXRasterizerObjectsTest, SpritesShowTheirImageInTiles)
{
    constexpr int Width = 300;
    constexpr int Height = 70;
    const int sprite = MakeTexture(Kind::Sprite, Width, Height);
    std::vector<std::uint32_t> pixels(Width * Height);
    // Every pixel gets its own number from 1 on, so a tile in the wrong place shows, and so does a
    // gap, which stays 0.
    std::iota(pixels.begin(), pixels.end(), 1u);
    JxImageDesc image = context->SpriteDescAt(sprite)->format;
    image.bytesPerLine = Width * 4;
    image.image = reinterpret_cast<std::uint8_t*>(pixels.data());
    ASSERT_TRUE(context->LoadSprite(sprite, image));

    // The tiles put together again are the image.
    std::vector<std::uint32_t> shown(Width * Height);
    // A texture can be wider than its tile, so lines are read at the texture's pitch, but only the
    // tile's width is copied.
    for (const QXSpriteTile& tile : context->SpriteDescAt(sprite)->tiles) {
        const RecordedImage& texture = recorder.images.at(tile.textureIndex);
        ASSERT_EQ(texture.desc.width, tile.textureWidth);
        for (int line = 0; line < tile.height; ++line)
            std::memcpy(&shown[static_cast<std::size_t>((tile.y + line) * Width + tile.x)],
                        &texture.pixels[static_cast<std::size_t>(line * texture.desc.bytesPerLine)],
                        static_cast<std::size_t>(tile.width) * 4);
    }
    EXPECT_EQ(shown, pixels);

    --image.height;
    EXPECT_FALSE(context->LoadSprite(sprite, image)) << "an image smaller than the sprite";

    float spriteBytes = 0.0f;
    int textureCount = 0;
    context->TextureMemoryStatistics(&textureCount, nullptr, nullptr, &spriteBytes);
    // Counts the sprite's own 300 * 70 * 4 = 84,000 bytes, whatever size its tiles' textures have.
    EXPECT_EQ(spriteBytes, Width * Height * 4);
    EXPECT_GT(textureCount, 1);
    rasterizer->FreeObjectIndex(sprite, Kind::Sprite, true);
    EXPECT_EQ(context->CountObjects(Kind::Texture), 0) << "tiles go with their sprite";
}

TEST_F(QXRasterizerObjectsTest, SpritesWithoutTexturesAreRefused)
{
    QXTextureDesc wanted;
    wanted.format.width = 20;
    wanted.format.height = 20;
    recorder.refused.insert("MakeTexture");
    // When a tile gets no texture, the whole sprite fails and leaves no description behind, so its
    // index can be used again.
    EXPECT_FALSE(context->MakeObject(1, Kind::Sprite, &wanted));
    EXPECT_EQ(context->SpriteDescAt(1), nullptr);
    wanted.format.width = 40000;
    EXPECT_FALSE(context->MakeObject(1, Kind::Sprite, &wanted));
}
