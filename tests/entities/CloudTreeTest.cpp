/*
 * Checks the octree that holds a cloud's points: how exactly it keeps them, when leaves divide,
 * how it is stored and how an iterator walks it. BuildTree feeds positions to a builder, and
 * PlacesIn reads them back through an iterator into a map by index, so results can be held against
 * the input. For storage, SaveTree writes a tree into a section of a chunk, which has to be
 * switched to reading and moved to that section before a tree can load from it.
 */
#include "entities/pointcloud/CloudTreeBuilder.h"

#include "entities/pointcloud/CloudIterator.h"
#include "tests/support/ChunkSections.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

namespace {
constexpr JxBox UnitBox{{1.0f, 1.0f, 1.0f}, {0.0f, 0.0f, 0.0f}};
constexpr std::uint32_t TreeSection = 0x1000000;

// A point's index is its position in the vector, which lets the tests look up the original of a
// point they read back. The points are expected to lie within box.
CloudTree BuildTree(const std::vector<JxVec3>& positions, const JxVec3& precision, const JxBox& box = UnitBox)
{
    CloudTreeBuilder builder(box, precision);
    for (const JxVec3& position : positions)
        builder.Add(position);
    return builder.Finish();
}

/// The place of each point, by index.
std::map<int, JxVec3> PlacesIn(const CloudTree& tree)
{
    std::map<int, JxVec3> places;
    CloudIterator iterator(tree, 1.0f, {});
    while (iterator.NextPoint())
        EXPECT_TRUE(places.emplace(iterator.GetPointIndex(), iterator.GetPointPosition()).second);
    return places;
}

std::unique_ptr<QXChunk> SaveTree(const CloudTree& tree)
{
    return MakeChunk(1, [&](QXChunk& chunk) {
        chunk.BeginSection(TreeSection);
        tree.Save(chunk);
    });
}

TEST(CloudTree, KeepsPointsAsExactlyAsWanted)
{
    struct Case
    {
        const char* name;
        JxVec3 precision;
        std::vector<JxVec3> positions;
    };
    std::mt19937 random(1);
    std::uniform_real_distribution<float> coordinate(0.0f, 1.0f);
    std::vector<JxVec3> mixed{{0.0f, 0.0f, 0.0f}, {1.0f, 1.0f, 1.0f}};
    for (int i = 0; i < 3000; ++i) {
        // Many of them close to each other, and many on a plane
        const float spread = i % 3 == 0 ? 0.001f : 1.0f;
        mixed.push_back({coordinate(random) * spread, coordinate(random) * spread,
                         i % 2 == 0 ? 0.5f : coordinate(random) * spread});
    }
    std::vector<JxVec3> grid; // its points stand on the steps of large cells
    // 129 points have 128 = 2^7 gaps between them, so halving the box along x or z meets points
    // again and again. For i = 130 the point is at x = 0.7, z = 0.7.
    for (int i = 0; i < 129 * 129; ++i)
        grid.push_back({static_cast<float>(i % 129) * 0.7f, 0.0f, static_cast<float>(i / 129) * 0.7f});
    // A dense scan in national coordinates, where floats are half a metre apart
    std::vector<JxVec3> farAway(600, {4825250.5f, 0.0f, 5530010.0f});
    // The sums round to half metres, which leaves at most 41 * 3 = 123 different places for these
    // 6000 points, so many of them coincide.
    for (int i = 0; i < 6000; ++i)
        farAway.push_back({4825241.0f + 20.0f * coordinate(random), 0.0f, 5530000.0f + coordinate(random)});

    const Case cases[] = {{"mixed", {1e-4f, 1e-3f, 1e-5f}, mixed},
                          {"rough", {1e-2f, 1e-2f, 1e-2f}, mixed},
                          {"grid", {4.5e-4f, 0.0f, 4.5e-4f}, grid},
                          {"far away", {1e-4f, 0.0f, 1e-4f}, farAway}};
    for (const Case& tested : cases) {
        SCOPED_TRACE(tested.name);
        // Starts at the first point and not at zero, as a box reaching to the origin would be
        // millions of units wide for the far away case.
        JxBox box{tested.positions[0], tested.positions[0]};
        for (const JxVec3& position : tested.positions)
            box.GrowToPoint(position);
        float worst = 0.0f; // as a part of the precision
        // The precision is 0 along the flat axis. No error is passed over there instead of
        // dividing 0 by 0, and an error would give infinity, which fails the limit below.
        const auto compare = [&worst](float error, float precision) {
            if (error != 0.0f)
                worst = std::max(worst, std::abs(error) / precision);
        };
        for (const auto& [index, place] : PlacesIn(BuildTree(tested.positions, tested.precision, box))) {
            const JxVec3 error = place - tested.positions[index];
            compare(error.x, tested.precision.x);
            compare(error.y, tested.precision.y);
            compare(error.z, tested.precision.z);
        }
        EXPECT_LT(worst, 1.001f);
    }
}

TEST(CloudTree, FlatCloudsStayFlat)
{
    const JxBox box{{1.0f, 2.0f, 1.0f}, {0.0f, 2.0f, 0.0f}};
    const CloudTree tree = BuildTree({{0.3f, 2.0f, 0.7f}, {0.9f, 2.0f, 0.1f}}, {5e-6f, 0.0f, 5e-6f}, box);
    // Halving a side of 1 down to 5e-6 takes about 18 steps, so a tree with a level for each of
    // them would fail here.
    EXPECT_LT(tree.GetDepth(), 15);
    for (const auto& [index, place] : PlacesIn(tree))
        EXPECT_EQ(place.y, 2.0f);
}

TEST(CloudTree, FullLeavesDivide)
{
    const JxVec3 rough{0.1f, 0.1f, 0.1f};
    struct Case
    {
        const char* name;
        int points;
        float spread;
        int depth;
        int stored;
    };
    // A leaf takes 512 points. 511 stay in one, 600 between 0.25 and 0.849 need one division, and
    // of 513 in the same place one isn't stored, as dividing can't separate them.
    const Case cases[] = {
        {"some points in one leaf", 511, 0.001f, 1, 511},
        {"different places", 600, 0.001f, 2, 600},
        {"one place", 513, 0.0f, 1, 512},
    };
    for (const Case& tested : cases) {
        std::vector<JxVec3> positions;
        for (int i = 0; i < tested.points; ++i)
            positions.push_back({0.25f + tested.spread * static_cast<float>(i), 0.0f, 0.0f});
        const CloudTree tree = BuildTree(positions, rough);
        EXPECT_EQ(tree.GetDepth(), tested.depth) << tested.name;
        EXPECT_EQ(PlacesIn(tree).size(), tested.stored) << tested.name;
    }

    // A point that has to go deeper than a leaf full of others.
    std::vector<JxVec3> positions(512, {0.25f, 0.25f, 0.25f});
    positions.push_back({0.2512f, 0.25f, 0.25f});
    EXPECT_EQ(PlacesIn(BuildTree(positions, {1e-3f, 1e-3f, 1e-3f})).size(), 513u);
}

TEST(CloudNode, OnlyPointsKeepLevelsWithTheirIndex)
{
    constexpr std::uint32_t farIndex = 300000000; // of a node, which takes more bits than that of a point
    // The index 300000000 takes 29 bits. A leaf's reference needs them for itself, so adding or
    // clearing levels must leave it as it is, while a single point gives back both its levels and
    // its index.
    CloudNode leaf{CloudNode::Points | 2 << CloudNode::CountShift, farIndex};
    EXPECT_EQ(leaf.GetLevels(), 0u);
    leaf.AddLevels(4);
    leaf.ClearLevels();
    EXPECT_EQ(leaf.reference, farIndex);
    CloudNode point{CloudNode::SinglePoint, 7};
    point.AddLevels(4);
    EXPECT_EQ(point.GetLevels(), 4u);
    EXPECT_EQ(point.GetPointIndex(), 7);
}

TEST(CloudTree, IsStoredLevelByLevel)
{
    // Points 0 and 1 coincide and share a leaf, point 2 stands alone. The words are the number of
    // levels, then for each level its base, its node count and two words per node. The second
    // level has its nodes at 16, 24, 32 and 40: the leaf, the single point and the leaf's two
    // points. The leaf therefore refers to 16 + 2 * 8 = 32.
    const CloudTree tree =
        BuildTree({{0.0f, 0.0f, 0.0f}, {0.0f, 0.0f, 0.0f}, {0.503f, 0.0f, 0.503f}}, {0.002f, 0.002f, 0.002f});
    const std::unique_ptr<QXChunk> chunk = SaveTree(tree);
    chunk->BeginReading();
    // Two levels with their bases; references are those plus 8 for each node.
    EXPECT_EQ(SectionOf(*chunk, TreeSection),
              WordsOf(2, 8, 1, 0x2102, 16, 16, 4, 0x240, 32, 0x01000180, 2, 0x20, 0, 0x20, 1));

    std::mt19937 random(2);
    std::uniform_real_distribution<float> coordinate(0.0f, 1.0f);
    std::vector<JxVec3> positions(2000);
    for (JxVec3& position : positions)
        position = {coordinate(random), coordinate(random), coordinate(random)};
    const CloudTree large = BuildTree(positions, {0.01f, 0.01f, 0.01f});
    const std::unique_ptr<QXChunk> stored = SaveTree(large);
    stored->BeginReading();
    ASSERT_TRUE(stored->FindSection(TreeSection));
    CloudTree loaded;
    // The box isn't among the stored words, so it has to be the one the tree was built with.
    loaded.Load(*stored, UnitBox);
    EXPECT_FALSE(stored->IsDamaged());
    EXPECT_EQ(PlacesIn(loaded), PlacesIn(large));
}

TEST(CloudTree, DamagedTreesAreRefused)
{
    const std::vector<std::uint32_t> good =
        WordsOf(2, 8, 1, 0x2102, 16, 16, 4, 0x240, 32, 0x80, 2, 0x20, 1, 0x20, 0);
    struct Case
    {
        const char* name;
        int word;
        std::uint32_t value;
        bool isGood;
    };
    // Each case changes one word of the good tree; the first writes the value already there, to
    // show that the rest loads. The root has two children, so a reference of 40 would put the
    // second at 48, behind the last node, and 20 falls between the nodes at 16 and 24.
    const Case cases[] = {{"as it was", 0, 2, true},
                          {"children beyond the level", 4, 40, false},
                          {"children between nodes", 4, 20, false},
                          {"other number of octants", 3, 0x2103, false},
                          {"points that are nodes", 8, 16, false},
                          {"more points than there are", 7, 0x7FFF40, false},
                          {"too many levels", 0, 4, false},
                          {"too many nodes", 6, 0x7FFFFFFF, false},
                          {"no root", 2, 0, false}};
    for (const Case& tested : cases) {
        std::vector<std::uint32_t> words = good;
        words[tested.word] = tested.value;
        const std::unique_ptr<QXChunk> chunk = MakeChunk(1, [&](QXChunk& written) {
            written.BeginSection(TreeSection);
            for (const std::uint32_t word : words)
                written.PutDword(word);
        });
        chunk->BeginReading();
        chunk->FindSection(TreeSection);
        CloudTree tree;
        tree.Load(*chunk, UnitBox);
        EXPECT_EQ(chunk->IsDamaged(), !tested.isGood) << tested.name;
        // A refused tree is left empty, not half loaded.
        EXPECT_EQ(tree.IsEmpty(), !tested.isGood) << tested.name;
    }
}

TEST(CloudIterator, WalksUpAndDown)
{
    const CloudTree tree =
        BuildTree({{0.1f, 0.1f, 0.1f}, {0.9f, 0.1f, 0.9f}, {0.9f, 0.9f, 0.9f}}, {1e-3f, 1e-3f, 1e-3f});
    CloudIterator iterator(tree, 0.5f, {1.0f, 2.0f, 3.0f});
    EXPECT_FALSE(iterator.Up());
    // The points lie in octants 0, 5 and 7, where x counts 1, y 2 and z 4. EnterOctant asks for
    // such a number and octant 3 is empty; EnterChild counts just the children there are, and a
    // fourth is missing. Both failures leave the iterator at the root.
    EXPECT_FALSE(iterator.EnterOctant(3));
    EXPECT_FALSE(iterator.EnterChild(3));
    ASSERT_TRUE(iterator.EnterChild(1)); // octant 5
    EXPECT_EQ(iterator.GetCellBox().min, (JxVec3{0.5f, 0.0f, 0.5f}));
    // File units are the place times the scale minus the offset: for y, 0.5 * 0.5 - 2 = -1.75.
    EXPECT_EQ(iterator.GetCellBoxInFileUnits().max, (JxVec3{-0.5f, -1.75f, -2.5f}));
    ASSERT_TRUE(iterator.Up());
    EXPECT_EQ(iterator.GetCellBox(), UnitBox);
    // Starts at 1 for the root, where the iterator stands again after Up.
    int nodes = 1;
    while (iterator.NextNode())
        ++nodes;
    EXPECT_EQ(nodes * 8, tree.GetMemory());

    const CloudTree small = BuildTree({{}, {}}, {1.0f, 1.0f, 1.0f});
    EXPECT_EQ(PlacesIn(small).size(), 2u); // in the root itself

    const CloudTree none;
    CloudIterator nowhere(none, 1.0f, {});
    EXPECT_FALSE(nowhere.NextPoint() || nowhere.NextNode() || nowhere.EnterChild(0) || nowhere.Up());
    EXPECT_EQ(nowhere.GetPointPosition(), JxZeroVec3);
    EXPECT_EQ(nowhere.GetPointIndex(), 0);
}
} // namespace
