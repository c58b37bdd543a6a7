/*
 * Checks how a skin moves a mesh with its bones, both when the processor computes the vertices and
 * when a rasterizer gets weights and matrices instead. The fixture binds the skin while entity and
 * bones are at their starting places; a test then moves bones, refreshes the skin and reads
 * positions and normals back from the mesh. Further tests use a skin of their own without a mesh
 * and look at its records after influences are limited, bones reduced or vertices renumbered.
 * Binding must come before the bones move, since the bind matrices define the pose at rest.
 */
#include "animation/RQXSkin.h"

#include "geometry/mesh/QXVertexSplitMap.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "tests/support/RenderEngineTest.h"

#include <bit>
#include <initializer_list>
#include <vector>

// Stands in the global namespace like the type itself, because std::vector finds it by
// argument-dependent lookup, which would not look into the unnamed namespace below. Bones must
// match exactly; weights may differ by less than 1e-6, which absorbs the rounding of sums and
// quotients.
static bool operator==(const QXSkinInfluence& a, const QXSkinInfluence& b)
{
    return a.bone == b.bone && std::abs(a.weight - b.weight) < 1e-6f;
}

// GoogleTest finds this by the same lookup and prints a failed comparison as "bone: weight"
// instead of raw bytes.
static void PrintTo(const QXSkinInfluence& influence, std::ostream* out)
{
    *out << influence.bone << ": " << influence.weight;
}

namespace {

using Influences = std::vector<QXSkinInfluence>;

Influences InfluencesOf(QXSkin& skin, int vertex)
{
    // The cast is needed for begin() and end(). The influences are copied, so the result keeps its
    // values when the skin changes later.
    const auto& record = static_cast<const RQXSkinVertexData&>(*skin.FetchVertexRecord(vertex));
    return {record.begin(), record.end()};
}

/// Vertices at (1, 0, 0), (2, 0, 0) and so on.
void SetInfluences(QXSkin& skin, const std::vector<Influences>& vertices)
{
    skin.ResizeVertices(static_cast<int>(vertices.size()));
    for (int i = 0; i < skin.CountVertices(); ++i) {
        const Influences& influences = vertices[static_cast<std::size_t>(i)];
        QXSkinVertexData* const vertex = skin.FetchVertexRecord(i);
        vertex->StoreInitialPosition({1.0f + static_cast<float>(i), 0.0f, 0.0f});
        vertex->ResizeInfluences(static_cast<int>(influences.size()));
        for (int k = 0; k < vertex->CountInfluences(); ++k) {
            vertex->StoreBone(k, influences[static_cast<std::size_t>(k)].bone);
            vertex->StoreWeight(k, influences[static_cast<std::size_t>(k)].weight);
        }
    }
}

/// An entity away from the origin whose mesh hangs on two bones at the origin.
class RQXSkinTest : public RenderEngineTest
{
protected:
    RQXSkinTest()
    {
        // Set before MakeContext, so that the context and its render manager are made with a
        // driver that already reports vertex blending.
        RasterizerRecorder::Instance().driver.capabilities.flags =
            QXRasterizerCapabilityFlags::VertexBlending;
        MakeContext();
        manager = static_cast<RQXRenderManager*>(context->GetRenderManager());
        view = std::make_unique<FakeRenderContext>(*manager, context);
        entity = CreateEntity();
        entity->SetLocation({0.0f, 0.0f, 5.0f});
        mesh = Create<RQXMesh>(QXClassIds::Mesh);
        bones[0] = CreateEntity();
        bones[1] = CreateEntity();
    }

    QXSkin& MakeSkin(const std::vector<Influences>& vertices)
    {
        mesh->SetVertexCount(static_cast<int>(vertices.size()));
        entity->SelectMesh(mesh);
        QXSkin& skin = *entity->MakeSkin();
        // Taken after the constructor has moved the entity to z = 5. Together with the inverse
        // matrices of the bones below it fixes the rest pose: as long as no bone moves, the
        // vertices stay where SetInfluences puts them.
        skin.StoreObjectBindMatrix(entity->GetWorldTransform());
        skin.ResizeBones(2);
        for (int i = 0; i < 2; ++i) {
            skin.FetchBoneRecord(i)->AttachBoneEntity(bones[i]);
            skin.FetchBoneRecord(i)->StoreBindMatrix(bones[i]->GetWorldToLocal());
        }
        SetInfluences(skin, vertices);
        skin.ResizeNormals(skin.CountVertices());
        for (int i = 0; i < skin.CountVertices(); ++i)
            skin.StoreNormal(i, JxAxisX);
        return skin;
    }

    // Compares in the entity's own space, so its place at z = 5 must not show up in the expected
    // values. Lengths of differences are checked, which leaves room for rounding of up to 1e-5.
    void ExpectVertex(int index, const JxVec3& position, const JxVec3& normal)
    {
        SCOPED_TRACE(index);
        JxVec3 found;
        mesh->GetVertexPosition(index, found);
        EXPECT_LT(JxLengthVec3(found - position), 1e-5f) << found.x << " " << found.y << " " << found.z;
        mesh->GetVertexNormal(index, found);
        EXPECT_LT(JxLengthVec3(found - normal), 1e-5f) << found.x << " " << found.y << " " << found.z;
    }

    std::unique_ptr<FakeRenderContext> view;
    RQX3dEntity* entity;
    RQXMesh* mesh;
    RQX3dEntity* bones[2];
};

TEST_F(RQXSkinTest, VerticesFollowTheirBones)
{
    // The last three vertices have no influence, one of weight 0, and one of bone 2, which is past
    // the end of the two bones. The second list differs only in vertex 1, so that no vertex has
    // more than one influence.
    const std::vector<Influences> blended = {
        {{0, 1.0f}}, {{0, 0.5f}, {1, 0.5f}}, {}, {{0, 0.0f}}, {{2, 1.0f}},
    };
    const std::vector<Influences> single = {{{0, 1.0f}}, {{1, 1.0f}}, {}, {{0, 0.0f}}, {{2, 1.0f}}};
    for (const std::vector<Influences>& influences : {blended, single}) {
        QXSkin& skin = MakeSkin(influences);
        mesh->SetVertexUV(1, 0.25f, 0.75f, QXMesh::BaseChannel);
        // Bone 0 turns x to y and goes up; bone 1 goes along x.
        JxMat4 turned;
        // Each row holds what an axis turns into, and row 3 holds the translation.
        turned.SetRow(0, JxAxisY);
        turned.SetRow(1, -JxAxisX);
        turned.SetRow(3, {0.0f, 10.0f, 0.0f});
        bones[0]->SetWorldTransform(turned);
        bones[1]->SetLocation({4.0f, 0.0f, 0.0f});
        ASSERT_TRUE(entity->RefreshSkin());

        const bool isBlended = influences == blended;
        // Bone 0 takes (1, 0, 0) to (0, 1, 0) and lifts it by 10. Vertex 1 starts at (2, 0, 0):
        // bone 0 takes it to (0, 12, 0) and bone 1 to (6, 0, 0), so half of each gives (3, 6, 0).
        // Its normal is mixed the same way and is not brought back to length 1.
        ExpectVertex(0, {0.0f, 11.0f, 0.0f}, JxAxisY);
        ExpectVertex(1, isBlended ? JxVec3{3.0f, 6.0f, 0.0f} : JxVec3{6.0f, 0.0f, 0.0f},
                     isBlended ? JxVec3{0.5f, 0.5f, 0.0f} : JxAxisX);
        for (int i = 2; i < 5; ++i) // those that no bone moves
            ExpectVertex(i, {1.0f + static_cast<float>(i), 0.0f, 0.0f}, JxAxisX);
        float u = 0.0f, v = 0.0f;
        mesh->GetVertexUV(1, u, v, QXMesh::BaseChannel);
        EXPECT_EQ(u, 0.25f);
        EXPECT_EQ(v, 0.75f);

        // The plain loop agrees with the fast ones.
        JxVec3 points[5];
        EXPECT_TRUE(skin.DeformPoints(5, points, sizeof(JxVec3)));
        for (int i = 0; i < 5; ++i) {
            JxVec3 position;
            mesh->GetVertexPosition(i, position);
            EXPECT_LT(JxLengthVec3(points[i] - position), 1e-5f) << i;
        }
        // The next MakeSkin takes its bind matrices from the bones as they stand, so they must be
        // back at rest before the second list runs.
        bones[0]->SetWorldTransform(JxIdentityMatrix);
        bones[1]->SetWorldTransform(JxIdentityMatrix);
    }
}

TEST_F(RQXSkinTest, MeshesOfOtherSizesAreSafe)
{
    QXSkin& skin = MakeSkin({{{0, 1.0f}}, {{1, 1.0f}}, {{0, 1.0f}}});
    // A skin may have more vertices than its mesh, here 3 for 2, but not fewer, and a mesh without
    // vertices is refused as well.
    mesh->SetVertexCount(2);
    EXPECT_TRUE(entity->RefreshSkin());
    mesh->SetVertexCount(4);
    EXPECT_FALSE(entity->RefreshSkin());
    mesh->SetVertexCount(0);
    EXPECT_FALSE(entity->RefreshSkin());

    // Bones that are gone move nothing.
    mesh->SetVertexCount(3);
    // Had bone 0 still counted, vertex 0 would end at x = 10. With no bones left its influence
    // points past the end, so it stays at x = 1, and the refresh still succeeds.
    bones[0]->SetLocation({9.0f, 0.0f, 0.0f});
    skin.ResizeBones(0);
    EXPECT_TRUE(entity->RefreshSkin());
    ExpectVertex(0, JxAxisX, JxAxisX);
}

TEST_F(RQXSkinTest, SkinsWithoutNormalsTakeThoseOfTheMeshAtRest)
{
    QXSkin& skin = MakeSkin({{{0, 1.0f}}, {{0, 1.0f}}, {{0, 1.0f}}});
    // Moves the third corner off the x axis; three points in a line would span no face and give no
    // normal.
    skin.FetchVertexRecord(2)->StoreInitialPosition({1.0f, 0.0f, 1.0f});
    // With no normals of its own, the skin has to compute them from the face during the refresh
    // and keep them, which is why the count is 3 afterwards.
    skin.ResizeNormals(0);
    EXPECT_EQ(skin.CountNormals(), 0);
    mesh->SetFaceCount(1);
    mesh->SetFaceVertexIndices(0, 0, 1, 2);
    JxMat4 turned; // y to z
    turned.SetRow(1, JxAxisZ);
    turned.SetRow(2, -JxAxisY);
    bones[0]->SetWorldTransform(turned);
    ASSERT_TRUE(entity->RefreshSkin());
    EXPECT_EQ(skin.CountNormals(), 3);
    JxVec3 normal;
    mesh->GetVertexNormal(0, normal);
    // The edges from corner 0 are x and z, and their cross product is -y. Bone 0 turns y to z, so
    // the normal ends as -z.
    EXPECT_LT(JxLengthVec3(normal - -JxAxisZ), 1e-5f) << normal.x << " " << normal.y << " " << normal.z;
}

TEST_F(RQXSkinTest, RasterizersGetWeightsAndMatrices)
{
    // Vertex 0 lists its bones out of order and includes bone 7, which the skin does not have.
    QXSkin& skin = MakeSkin({{{1, 0.3f}, {0, 0.5f}, {7, 0.2f}}, {{1, 1.0f}}});
    bones[0]->SetLocation({0.0f, 3.0f, 0.0f});
    ASSERT_TRUE(skin.DeformMesh(entity, view.get()));
    // The mesh keeps its rest positions although bone 0 has moved, since the rasterizer is to do
    // the blending.
    ExpectVertex(0, JxAxisX, JxAxisX); // at rest
    ASSERT_EQ(mesh->GetBlendRecords().Count(), 2);
    EXPECT_EQ(mesh->GetInfluenceCount(), 3);
    const auto bits = [](float weight) { return std::bit_cast<std::uint32_t>(weight); };
    // The heaviest influence comes first. The weights 0.5 and 0.3 are stored, and the last one
    // follows as 1 - 0.5 - 0.3 = 0.2. The third word holds one bone index per byte, lowest byte
    // first: 0, 1, and 2 in place of the unknown bone 7.
    EXPECT_EQ(mesh->GetBlendRecords()[0].words,
              (std::array<std::uint32_t, 4>{bits(0.5f), bits(0.3f), 0x020100, 0}));
    EXPECT_EQ(mesh->GetBlendRecords()[1].words, (std::array<std::uint32_t, 4>{bits(1.0f), 0, 0x000001, 0}));

    QXRasterizerContext& rasterizer = *view->RasterizerContext();
    skin.PrepareHardwareSkinning(&rasterizer, entity);
    std::uint32_t weights = 0;
    rasterizer.ReadRenderState(QXRenderStateId::VertexBlend, weights);
    // Three influences need only two stored weights.
    EXPECT_EQ(weights, 2u);
    const JxArray<JxMat4>& matrices = rasterizer.GetBlendMatrices();
    ASSERT_EQ(matrices.Count(), 4); // the entity's, two bones and none
    EXPECT_EQ(matrices[0].GetRow(3), (JxVec3{0.0f, 0.0f, 5.0f}));
    // The entity's matrix comes first, so bone k is found at k + 1. This one leads from the
    // entity's space back into it, hence the offset of 3 without the 5 of the entity.
    EXPECT_EQ(matrices[1].GetRow(3), (JxVec3{0.0f, 3.0f, 0.0f}));
    EXPECT_EQ(matrices[3], JxIdentityMatrix);

    // Matrices may lead into the world or to the viewer instead.
    view->viewpoint = CreateEntity();
    view->viewpoint->SetLocation({0.0f, 1.0f, 0.0f});
    skin.SetMatrixMode(QXSkinMatrixMode::World);
    ASSERT_TRUE(skin.DeformMesh(entity, view.get()));
    // The rise of bone 0 by 3 now comes on top of the entity's place at z = 5. The entry after the
    // last bone carries the entity's place alone.
    EXPECT_EQ(skin.FetchBoneMatrices()[0].GetRow(3), (JxVec3{0.0f, 3.0f, 5.0f}));
    EXPECT_EQ(skin.FetchBoneMatrices()[2].GetRow(3), (JxVec3{0.0f, 0.0f, 5.0f}));
    skin.SetMatrixMode(QXSkinMatrixMode::View);
    ASSERT_TRUE(skin.DeformMesh(entity, view.get()));
    // The viewer stands at y = 1, so each height drops by 1 compared with the world: 3 to 2, and 0
    // to -1.
    EXPECT_EQ(skin.FetchBoneMatrices()[0].GetRow(3), (JxVec3{0.0f, 2.0f, 5.0f}));
    EXPECT_EQ(skin.FetchBoneMatrices()[2].GetRow(3), (JxVec3{0.0f, -1.0f, 5.0f}));

    // Another order of the vertices needs other weights; the processor needs none.
    const std::int32_t swapped[] = {1, 0};
    skin.ReorderVertices(swapped, 2);
    ASSERT_TRUE(skin.DeformMesh(entity, view.get()));
    EXPECT_EQ(mesh->GetBlendRecords()[0].words[0], bits(1.0f));
    // Without a rasterizer the processor writes moved positions and removes the blend records; had
    // they stayed, the vertices could be blended a second time.
    ASSERT_TRUE(entity->RefreshSkin());
    EXPECT_TRUE(mesh->GetBlendRecords().IsEmpty());
    // This is the former vertex 0. Bone 0 lifts it by 3 with weight 0.5, giving 1.5; bone 1 has
    // not moved, and the share of the unknown bone 7 holds it at rest.
    ExpectVertex(1, {1.0f, 1.5f, 0.0f}, JxAxisX);
}

TEST(RQXSkin, LimitsInfluences)
{
    struct Case
    {
        int limit;
        Influences before, after;
    };
    // The number of bones, and so the first index past the last bone. A vertex that nothing moves
    // is bound to it with weight 1.
    constexpr int none = 10;
    // In the second case 0.005 is dropped before equal bones are merged: 0.5 + 0.1 = 0.6 and 0.2
    // give 0.6 / 0.8 = 0.75 and 0.25. The third loses its lightest bone and is scaled by the
    // remaining 0.9. The fourth loses nothing, so its sum of 0.9 stays and only the order changes.
    const Case cases[] = {
        {1, {{3, 0.6f}, {3, 0.4f}}, {{3, 1.0f}}},
        {4, {{1, 0.005f}, {1, 0.5f}, {1, 0.1f}, {2, 0.2f}}, {{1, 0.75f}, {2, 0.25f}}},
        {2, {{5, 0.1f}, {6, 0.3f}, {7, 0.6f}}, {{7, 0.6f / 0.9f}, {6, 0.3f / 0.9f}}},
        {4, {{0, 0.3f}, {1, 0.6f}}, {{1, 0.6f}, {0, 0.3f}}},
        {4, {}, {{none, 1.0f}}},
        {4, {{2, 0.0f}, {3, 0.0f}}, {{none, 1.0f}}},
    };
    for (const Case& test : cases) {
        RQXSkin skin;
        skin.ResizeBones(none);
        SetInfluences(skin, {test.before});
        EXPECT_EQ(skin.LimitInfluences(test.limit), static_cast<int>(test.after.size()));
        EXPECT_EQ(InfluencesOf(skin, 0), test.after);
        // A second call with the same limit must change nothing.
        EXPECT_EQ(skin.LimitInfluences(test.limit), static_cast<int>(test.after.size()));
        EXPECT_EQ(InfluencesOf(skin, 0), test.after);
    }

    // All vertices have as many as the one with the most.
    RQXSkin skin;
    skin.ResizeBones(none);
    SetInfluences(skin, {{{0, 0.4f}, {1, 0.3f}, {2, 0.2f}, {3, 0.05f}, {4, 0.05f}}, {}, {{5, 2.0f}}});
    EXPECT_EQ(skin.LimitInfluences(4), 4);
    // Shorter lists are filled up with bone 0 at weight 0, which moves nothing.
    EXPECT_EQ(InfluencesOf(skin, 1), (Influences{{none, 1.0f}, {0, 0.0f}, {0, 0.0f}, {0, 0.0f}}));
    EXPECT_EQ(InfluencesOf(skin, 2), (Influences{{5, 1.0f}, {0, 0.0f}, {0, 0.0f}, {0, 0.0f}}));
}

TEST_F(RQXSkinTest, TheLightestBonesGoWhenThereAreTooMany)
{
    // A finger, its hand, a thumb without a parent and an arm.
    RQX3dEntity* const finger = CreateEntity();
    RQX3dEntity* const hand = CreateEntity();
    RQX3dEntity* const thumb = CreateEntity();
    RQX3dEntity* const arm = CreateEntity();
    // Gives the finger a parent among the bones, so its influences have somewhere to go when it is
    // removed.
    finger->AttachToParent(hand);
    RQXSkin skin;
    skin.ResizeBones(4);
    int index = 0;
    for (RQX3dEntity* const bone : {finger, hand, thumb, arm})
        skin.FetchBoneRecord(index++)->AttachBoneEntity(bone);
    SetInfluences(skin, {{{0, 1.0f}},
                         {{2, 0.9f}},
                         {{1, 0.6f}, {0, 0.4f}},
                         {{1, 1.0f}},
                         {{3, 1.0f}},
                         {{3, 1.0f}},
                         {{3, 0.97f}, {1, 0.03f}}});
    skin.LimitInfluences(4);
    skin.ReduceBoneCount(5);
    // Four bones and the index for no bone fit into 5, so nothing is removed.
    EXPECT_EQ(skin.CountBones(), 4);

    skin.ReduceBoneCount(3);
    // Two bones and the index for no bone make up the 3. The arm carries about 3 in weight, the
    // hand 1.6, the finger 1.4 and the thumb 0.9, so the first two stay, heaviest first.
    ASSERT_EQ(skin.CountBones(), 2);
    EXPECT_EQ(skin.FetchBoneRecord(0)->FetchBoneEntity(), arm);
    EXPECT_EQ(skin.FetchBoneRecord(1)->FetchBoneEntity(), hand);
    // The finger's weight passes to its parent, the hand, now bone 1: 0.6 + 0.4 becomes 1 in
    // vertex 2. The thumb has no parent, so its vertex gets index 2, no bone. In the last vertex
    // the hand's 0.03 is gone and the arm has it all.
    const std::vector<Influences> expected = {{{1, 1.0f}}, {{2, 1.0f}}, {{1, 1.0f}}, {{1, 1.0f}},
                                              {{0, 1.0f}}, {{0, 1.0f}}, {{0, 1.0f}}};
    for (int i = 0; i < skin.CountVertices(); ++i)
        EXPECT_EQ(InfluencesOf(skin, i), expected[static_cast<std::size_t>(i)]) << i;
}

TEST(RQXSkin, FollowsMeshesThatRenumberTheirVertices)
{
    RQXSkin skin;
    skin.ResizeBones(3);
    SetInfluences(skin, {{{0, 1.0f}}, {{1, 1.0f}}, {{2, 1.0f}}});
    skin.ResizeNormals(3);
    for (int i = 0; i < 3; ++i)
        skin.StoreNormal(i, {static_cast<float>(i), 0.0f, 0.0f});
    // Position, bone and normal of a vertex all encode its first index, so a mix-up between the
    // three lists would show.
    const auto expectOrder = [&](std::initializer_list<int> oldIndexes) {
        ASSERT_EQ(skin.CountVertices(), static_cast<int>(oldIndexes.size()));
        ASSERT_EQ(skin.CountNormals(), skin.CountVertices());
        int i = 0;
        for (const int old : oldIndexes) {
            EXPECT_EQ(skin.FetchVertexRecord(i)->FetchInitialPosition()->x, static_cast<float>(old + 1));
            EXPECT_EQ(skin.FetchVertexRecord(i)->FetchBone(0), old);
            EXPECT_EQ(skin.FetchNormal(i)->x, static_cast<float>(old));
            ++i;
        }
    };

    // Maps old indexes to new ones, with -1 for a vertex that goes. A map whose length differs
    // from the vertex count is ignored.
    const std::int32_t dropsFirst[] = {-1, 1, 0};
    skin.ReorderVertices(dropsFirst, 2); // of another mesh
    expectOrder({0, 1, 2});
    skin.ReorderVertices(dropsFirst, 3);
    expectOrder({2, 1});
    EXPECT_EQ(skin.QueryInfluenceLimit(), 0);

    const std::uint32_t faces[] = {0, 1, 0, 1, 1, 0};
    // This map is for three vertices while the skin has two left, so it must change nothing
    // either.
    skin.SplitVertices(QXVertexSplitMap(faces, 6, 3));
    expectOrder({2, 1});
    skin.SplitVertices(QXVertexSplitMap(faces, 6, 2));
    // Six corners end up with a vertex each: the first two keep vertices 0 and 1, and the other
    // four are copies of 0, 1, 1 and 0 added behind them.
    expectOrder({2, 1, 2, 1, 1, 2});

    const std::int32_t dropsAll[] = {-1, -1, -1, -1, -1, -1};
    skin.ReorderVertices(dropsAll, 6);
    EXPECT_EQ(skin.CountVertices(), 0);
}

} // namespace
