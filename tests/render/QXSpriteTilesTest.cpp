/*
 * Checks how the side of a sprite is cut into tiles, each with a texture whose size is a power of
 * two, by comparing the spans with a table.
 */
#include "render/rasterizer/QXSpriteTiles.h"

#include <gtest/gtest.h>

#include <vector>

TEST(QXSpriteTiles, CutsASideIntoTexturesOfPowersOfTwo)
{
    struct Case
    {
        int size;
        int minimum;
        int maximum;
        std::vector<std::pair<int, int>> tiles; ///< sizes of tile and texture
    };
    // For example, 230 pixels waste only 26 of a texture of 256 and stay whole, while 130 would
    // waste 126 and become 128 and 2, the latter in the smallest texture of 8.
    const Case cases[] = {
        {5, 8, 256, {{5, 8}}},
        {256, 8, 256, {{256, 256}}},
        {230, 8, 256, {{230, 256}}},
        {130, 8, 256, {{128, 128}, {2, 8}}},
        {300, 8, 256, {{256, 256}, {32, 32}, {8, 8}, {4, 8}}},
        {288, 8, 256, {{256, 256}, {32, 32}}},
        {600, 0, 256, {{256, 256}, {256, 256}, {64, 64}, {16, 16}, {8, 8}}},
        {0, 8, 256, {}},
    };
    for (const Case& c : cases) {
        int start = 0;
        std::vector<std::pair<int, int>> tiles;
        for (const QXSpriteTileSpan& span : QXSplitSpriteSide(c.size, c.minimum, c.maximum)) {
            EXPECT_EQ(span.start, start);
            start += span.size;
            tiles.emplace_back(span.size, span.textureSize);
        }
        EXPECT_EQ(tiles, c.tiles) << c.size << " pixels";
    }
}

TEST(QXSpriteTiles, LeavesALargeRestToOneTexture)
{
    // A driver without textures reports no sizes.
    const auto spans = QXSplitSpriteSide(300, 8, 0);
    // Fifteen tiles take one pixel each, and the remaining 285 go into the next power of two, 512.
    ASSERT_EQ(spans.Count(), 16);
    EXPECT_EQ(spans.Back().start, 15);
    EXPECT_EQ(spans.Back().size, 285);
    EXPECT_EQ(spans.Back().textureSize, 512);
}
