/*
 * Tests sampling, key insertion and the binary dump of a morph controller. The fixture builds two
 * keys, at times 10 and 20, with vertices at x = -1 and 1 and then at -3 and 3, and the expected
 * results are worked out from these. Every test gets a fixture of its own, so changes to the keys
 * do not carry over to the next.
 */
#include "animation/controllers/RQXMorphController.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
/// Two vertices that move apart along X while their normals turn from Z to X.
class RQXMorphControllerTest : public testing::Test
{
protected:
    RQXMorphControllerTest()
    {
        // The vertex count comes first, because FillKey writes to both vertices of keys that are
        // added empty.
        controller.SetVertexCount(2);
        controller.AddEmptyMorphKey(10.0f, true);
        controller.AddEmptyMorphKey(20.0f, true);
        FillKey(0, 1.0f, JxAxisZ);
        FillKey(1, 3.0f, JxAxisX);
    }

    void FillKey(int index, float x, const JxVec3& normal)
    {
        QXMorphKey& key = *controller.FetchKey(index);
        key.GetPositions()[0] = {-x, 0.0f, 0.0f};
        key.GetPositions()[1] = {x, 0.0f, 0.0f};
        key.GetNormals()[0] = key.GetNormals()[1] = JxPackedNormal::Encode(normal);
    }

    RQXMorphController controller;
};
} // namespace

TEST_F(RQXMorphControllerTest, SamplesVerticesIntoTightAndInterleavedArrays)
{
    struct Vertex
    {
        JxVec3 position;
        float other;
    };
    // Times before the first key or after the last get that key's vertices; 15 lies halfway, so x
    // = 1 + (3 - 1) / 2 = 2.
    const struct
    {
        float time, x;
    } cases[] = {{0.0f, 1.0f}, {10.0f, 1.0f}, {15.0f, 2.0f}, {20.0f, 3.0f}, {99.0f, 3.0f}};
    for (const auto& [time, x] : cases) {
        const JxVec3 expected = {x, 0.0f, 0.0f};
        JxVec3 tight[2];
        EXPECT_TRUE(controller.SampleIntoArrays(time, 2, tight, sizeof(JxVec3), nullptr));
        EXPECT_EQ(tight[0], -expected);
        EXPECT_EQ(tight[1], expected);

        // Asked for more vertices than there are, it leaves the rest alone.
        Vertex interleaved[3] = {{{}, 7.0f}, {{}, 7.0f}, {{9.0f, 9.0f, 9.0f}, 7.0f}};
        EXPECT_TRUE(controller.SampleIntoArrays(time, 3, interleaved, sizeof(Vertex), nullptr));
        EXPECT_EQ(interleaved[1].position, expected);
        EXPECT_EQ(interleaved[1].other, 7.0f);
        EXPECT_EQ(interleaved[2].position.x, 9.0f);
    }

    JxVec3 positions[2];
    JxPackedNormal normals[2];
    controller.SampleIntoArrays(15.0f, 2, positions, sizeof(JxVec3), normals);
    // Halfway from Z to X the unit normal has 1 / sqrt(2) = 0.7071 in both, and the tolerance
    // leaves room for the packing.
    const JxVec3 normal = JxVec3::FromPackedNormal(normals[1]);
    EXPECT_NEAR(normal.x, 0.7071f, 0.02f);
    EXPECT_NEAR(normal.z, 0.7071f, 0.02f);
}

TEST_F(RQXMorphControllerTest, TakesKeysOfAnyTimeAndSize)
{
    const QXMorphKey sameTime(20.0f, 2, false);
    // A key already stands at 20, so its index comes back and its vertices stay as they are.
    EXPECT_EQ(controller.InsertKey(&sameTime), 1);
    EXPECT_EQ(controller.FetchKey(1)->GetPositions()[1].x, 3.0f);
    EXPECT_EQ(controller.InsertKey(nullptr), -1);

    controller.SetVertexCount(3);
    QXMorphKey small(15.0f, 1, false);
    small.GetPositions()[0] = JxAxisY;
    // Time 15 falls between 10 and 20, hence index 1. The stored key has the controller's three
    // vertices, although the one passed in has one.
    ASSERT_EQ(controller.InsertMorphKey(&small, false), 1);
    EXPECT_EQ(controller.FetchKey(1)->GetVertexCount(), 3);
    EXPECT_EQ(controller.FetchKey(1)->GetPositions()[0], JxAxisY);
    EXPECT_EQ(controller.FetchKey(1)->GetNormals(), nullptr);

    // The neighbours still hold two vertices.
    JxVec3 positions[3];
    JxPackedNormal normals[3];
    EXPECT_TRUE(controller.SampleIntoArrays(12.0f, 3, positions, sizeof(JxVec3), normals));
    RQXMorphController copy;
    EXPECT_TRUE(copy.CopyKeysFrom(controller));
    EXPECT_TRUE(copy.IsSimilar(&controller, 0.0f));
    // The copy has vertices of its own, or this change would show in both and they would still be
    // similar. A difference of 0.1 counts even with a tolerance of 1.
    copy.FetchKey(0)->GetPositions()[0].y = 0.1f;
    EXPECT_FALSE(copy.IsSimilar(&controller, 1.0f));
}

TEST_F(RQXMorphControllerTest, ReadsWhatItWroteAndRefusesDumpsThatEndTooSoon)
{
    // Whatever the keys lack is written as zeros: they hold two vertices, and the second can have no normals.
    const struct
    {
        int vertexCount;
        bool secondHasNormals;
        // A 12-byte header, then for each key 4 bytes of time and 16 for each vertex: 84 bytes for
        // two vertices, 116 for three.
        std::int64_t size;
    } cases[] = {{2, true, 12 + 2 * (4 + 2 * 16)},
                 {3, true, 12 + 2 * (4 + 3 * 16)},
                 {2, false, 12 + 2 * (4 + 2 * 16)}};
    for (const auto& [vertexCount, secondHasNormals, size] : cases) {
        // One controller goes through the cases in turn, so the case that drops normals for good
        // has to come last.
        controller.SetVertexCount(vertexCount);
        if (!secondHasNormals)
            controller.FetchKey(1)->DropNormals();
        ASSERT_EQ(controller.WriteKeys(nullptr), size);
        std::vector<char> dump(size);
        controller.WriteKeys(dump.data());

        RQXMorphController read;
        ASSERT_EQ(read.ReadKeys(dump.data(), size), size);
        EXPECT_EQ(read.GetVertexCount(), vertexCount);
        const QXMorphKey& key = *read.FetchKey(1);
        EXPECT_EQ(key.GetPositions()[1].x, 3.0f);
        EXPECT_EQ(key.GetNormals()[1], secondHasNormals ? JxPackedNormal::Encode(JxAxisX) : JxPackedNormal());

        // One byte short of the end, one byte into the first key, and one byte short of the
        // header. Nothing stays in the reader, not even the keys it has from the load above.
        for (const std::int64_t cut : {size - 1, std::int64_t{13}, std::int64_t{11}}) {
            const std::vector<char> part(dump.begin(), dump.begin() + cut);
            EXPECT_EQ(read.ReadKeys(part.data(), cut), 0) << cut;
            EXPECT_EQ(read.GetKeyCount(), 0);
        }
        // The first two words of the header must not get through with a huge or a negative count.
        for (const int word : {0, 1})
            for (const std::int32_t count : {0x7FFFFFFF, -1}) {
                std::vector<char> damaged = dump;
                std::memcpy(damaged.data() + 4 * word, &count, sizeof(count));
                EXPECT_EQ(read.ReadKeys(damaged.data(), size), 0);
                EXPECT_EQ(read.GetKeyCount(), 0);
            }
    }
}
