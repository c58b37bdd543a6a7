/*
 * Checks three functions against tables and each other: one turns draw flags into a vertex format,
 * one adds up the size of a vertex from its format, and one fills a record of arrays with pointers
 * into an interleaved vertex buffer. Sizes and offsets are in bytes.
 */
#include "render/rasterizer/QXVertexFormat.h"

#include "render/rasterizer/QXDrawData.h"
#include "render/rasterizer/QXRasterizerObjects.h"

#include <gtest/gtest.h>

TEST(QXVertexFormat, DrawFlagsGiveAFormatOfTheSameSize)
{
    struct Case
    {
        const char* what;
        std::uint32_t drawFlags;
        QXVertexFormat format;
        std::uint32_t size;
    };
    const Case cases[] = {
        {"lines in space", 0x15, 0x42, 16},
        {"lines on the screen", 0x14, 0x44, 20},
        {"2D entity", 0x214, 0x144, 28},
        {"2D entity with vertex program", 0x20000214, 0x4142, 28},
        {"3D sprite", 0x235, 0x1C2, 28},
        {"full-screen quad", 0x411, 0x242, 32},
        {"mesh with vertex colours", 0x213, 0x152, 36},
        {"mesh with eight sets", 0x10003, 0x812, 88},
        {"skinned mesh", 0x2400203, 0x111A, 44},
        {"mesh with tangents", 0x443, 0x140412, 64},
        {"tangents alone", 0x41, 0x50212, 48},
        {"normals on the screen are left out", 0x242, 0x104, 24},
    };
    for (const Case& c : cases) {
        std::uint32_t size = 0;
        EXPECT_EQ(QXConvertDrawFlags(c.drawFlags, size), c.format) << c.what;
        EXPECT_EQ(size, c.size) << c.what;
        // The size is worked out twice, during the conversion and from the format alone. Buffers
        // and arrays fit together only if both agree.
        EXPECT_EQ(QXComputeVertexSize(c.format), c.size) << c.what;
    }
    EXPECT_EQ(QXComputeVertexSize(0x10152), 40u) << "three floats in set 0";
    EXPECT_EQ(QXComputeVertexSize(0xF02), 12 + 15 * 8u) << "more sets than sizes";
}

TEST(QXVertexFormat, ArraysFollowEachOtherInTheVertex)
{
    // Three weights of which one holds bone indexes, all else, and sets of 2, 3 and 1 floats.
    QXVertexBufferDesc buffer;
    // In bytes: position 12, two weights 8, bone indexes 4, normal 12, point size 4, two colours
    // 8, and sets of 8, 12 and 4, which makes 72. Each offset below is the sum of what comes
    // before it.
    buffer.format = 0x3413FA;
    buffer.vertexSize = QXComputeVertexSize(buffer.format);
    std::uint8_t vertices[2 * 72];
    ASSERT_EQ(buffer.vertexSize, 72u);

    QXDrawVertexDataEx arrays;
    QXDescribeVertexArrays(vertices, buffer, arrays);
    // Gives the distance from the start of the first vertex, and checks on the way that the array
    // steps by whole vertices.
    const auto offset = [&](const JxStridedData& array) {
        EXPECT_EQ(array.stride, buffer.vertexSize);
        return static_cast<std::uint8_t*>(array.data) - vertices;
    };
    EXPECT_EQ(offset(arrays.positions), 0);
    EXPECT_EQ(offset(arrays.weights), 12);
    EXPECT_EQ(offset(arrays.boneIndexes), 20);
    EXPECT_EQ(offset(arrays.normals), 24);
    EXPECT_EQ(offset(arrays.diffuse), 40) << "behind the point size";
    EXPECT_EQ(offset(arrays.specular), 44);
    EXPECT_EQ(offset(arrays.textureSet0), 48);
    EXPECT_EQ(offset(arrays.furtherSets[0]), 56);
    EXPECT_EQ(offset(arrays.furtherSets[1]), 68);
    EXPECT_EQ(arrays.furtherSets[2].data, nullptr);
    // The unary plus makes a temporary of the constant, since EXPECT_EQ binds its arguments to
    // references.
    EXPECT_EQ(arrays.flags, +QXDrawFlags::Position3);

    // The same record described anew for plain points on the screen keeps nothing of all this.
    buffer.format = QXVertexFormatBits::Transformed;
    buffer.vertexSize = 16;
    QXDescribeVertexArrays(vertices, buffer, arrays);
    EXPECT_EQ(arrays.flags, 0u);
    for (const JxStridedData& absent : {arrays.weights, arrays.boneIndexes, arrays.normals, arrays.diffuse,
                                        arrays.specular, arrays.textureSet0, arrays.furtherSets[0]})
        EXPECT_EQ(absent.data, nullptr);
}
