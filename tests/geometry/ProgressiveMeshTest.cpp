/*
 * Checks the levels of detail that BuildProgressiveMesh gives a mesh, by building them on small
 * meshes and looking at what is drawn afterwards. The build puts the vertices in an order of
 * importance, so that a level of n vertices draws only indexes below n, and SetRenderedVertexCount
 * picks the level. The tests compare the drawn indexes with the level, with the area that they
 * cover or with blended positions. Since the build changes the order, an index taken before it
 * doesn't name the same vertex afterwards.
 */
#include "Sources/files/QXChunk.h"
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "animation/controllers/QXMorphController.h"
#include "entities/RQX3dEntity.h"
#include "tests/geometry/MeshTest.h"

#include <algorithm>
#include <limits>
#include <set>

namespace {

// The helpers are static and keep nothing, so a test can call them before and after a change and
// compare the results.
class ProgressiveMeshTest : public MeshTest
{
protected:
    /// What the groups draw, in vertices of the mesh, face after face.
    static JxArray<std::uint32_t> DrawnVertices(QXMesh& mesh)
    {
        mesh.GetMaterialCount(); // makes the groups current
        JxArray<std::uint32_t> vertices;
        // An index in a group is a place in the group's own vertex list, if it has one: with a
        // list of 40, 41 and 57, place 2 means vertex 57. Without a list the place is already the
        // vertex of the mesh.
        for (const auto& group : static_cast<RQXMesh&>(mesh).GetGroups())
            for (const std::uint16_t place : group->indices)
                vertices.PushBack(group->vertexList.IsEmpty() ? place : group->vertexList[place]);
        return vertices;
    }

    // Adds the heights of the three corners of each face. A multiset ignores the order of the
    // faces but keeps equal sums apart, so a face that is lost or doubled changes the result.
    static std::multiset<float> FaceHeights(QXMesh& mesh)
    {
        std::multiset<float> heights;
        for (int face = 0; face < mesh.GetFaceCount(); ++face)
            heights.insert(mesh.GetFaceVertex(face, 0)->position.z + mesh.GetFaceVertex(face, 1)->position.z +
                           mesh.GetFaceVertex(face, 2)->position.z);
        return heights;
    }
};

TEST_F(ProgressiveMeshTest, LevelsDrawFewerFacesOfFewerVertices)
{
    QXMesh& mesh = *CreateWaves(12, 9);
    mesh.SetFaceMaterial(7, CreateMaterial("red"));
    const std::multiset<float> heights = FaceHeights(mesh);
    ASSERT_EQ(mesh.BuildProgressiveMesh(), 0);
    EXPECT_NE(mesh.BuildProgressiveMesh(), 0) << "it has levels already";
    EXPECT_EQ(FaceHeights(mesh), heights) << "the same faces in another order";
    EXPECT_EQ(mesh.GetRenderedVertexCount(), mesh.GetVertexCount());
    EXPECT_EQ(DrawnVertices(mesh).Count(), 3 * mesh.GetFaceCount());

    int faces = mesh.GetFaceCount();
    // Goes down from 129 of the 130 vertices to none. The number of faces may stay the same from
    // one level to the next but never rise, and the asserts stop at the first level that fails,
    // which the trace names.
    for (int level = mesh.GetVertexCount() - 1; level >= 0; --level) {
        SCOPED_TRACE(level);
        mesh.SetRenderedVertexCount(level);
        const JxArray<std::uint32_t> drawn = DrawnVertices(mesh);
        ASSERT_LE(drawn.Count() / 3, faces);
        faces = drawn.Count() / 3;
        ASSERT_TRUE(std::all_of(drawn.begin(), drawn.end(), [&](std::uint32_t vertex) {
            return vertex < static_cast<std::uint32_t>(level);
        }));
        // A triangle needs three vertices, so levels 2, 1 and 0 draw nothing, while level 3 must
        // still have a face.
        ASSERT_EQ(faces == 0, level < 3) << "a surface stays as long as it can";
    }

    // A count beyond the vertices of the mesh is cut down to 130.
    mesh.SetRenderedVertexCount(1000);
    EXPECT_EQ(mesh.GetRenderedVertexCount(), mesh.GetVertexCount());
    // The levels are destroyed while a low one is in use, so that the faces it left out have to
    // come back.
    mesh.SetRenderedVertexCount(5);
    mesh.DestroyProgressiveMesh();
    EXPECT_EQ(mesh.GetRenderedVertexCount(), 0);
    EXPECT_EQ(DrawnVertices(mesh).Count(), 3 * mesh.GetFaceCount()) << "all of them again";
}

TEST_F(ProgressiveMeshTest, FlatPartsGoFirst)
{
    // A plane with one peak in its middle, which must outlive what is flat around it.
    QXMesh& mesh = *CreateWaves(8, 8);
    for (int i = 0; i < mesh.GetVertexCount(); ++i) {
        JxVec3 position = mesh.GetPositionArray()[i];
        // The grid has 9 by 9 vertices one unit apart, so x = 4 and y = 4 is met by exactly one of
        // them.
        position.z = position.x == 4 && position.y == 4 ? 6.0f : 0.0f;
        mesh.SetVertexPosition(i, position);
    }
    ASSERT_EQ(mesh.BuildProgressiveMesh(), 0);
    // Read after the build, because the place of the peak in the new order is what tells how long
    // it lasts.
    const QXVertexArray<JxVec3> positions = mesh.GetPositionArray();
    int peak = 0;
    while (positions[peak].z == 0)
        ++peak;
    // At place 39 or lower, at least 41 of the 81 vertices have a higher index and are gone before
    // the peak is.
    EXPECT_LT(peak, 40) << "most of the 49 vertices inside go before it";
}

TEST_F(ProgressiveMeshTest, FacesWithVerticesOfTheirOwnStayJoined)
{
    QXMesh& mesh = *CreateWaves(20, 20);
    // Corners that meet at one position are now separate vertices. A build that treated them as
    // unrelated could pull the faces apart.
    mesh.SplitVertices();
    mesh.BuildNormals();
    ASSERT_EQ(mesh.BuildProgressiveMesh(), 0);
    const QXVertexArray<JxVec3> positions = mesh.GetPositionArray();
    for (const int level : {1200, 600, 300}) {
        mesh.SetRenderedVertexCount(level);
        const JxArray<std::uint32_t> drawn = DrawnVertices(mesh);
        // Half the z of the cross product is the signed area of a face on the xy plane. Holes make
        // the sum smaller and faces turned over count against it, so it stays near 20 * 20 = 400
        // only while the surface is closed.
        float area = 0; // as seen from above
        for (int i = 0; i < drawn.Count(); i += 3) {
            const JxVec3& a = positions[static_cast<int>(drawn[i])];
            const JxVec3& b = positions[static_cast<int>(drawn[i + 1])];
            const JxVec3& c = positions[static_cast<int>(drawn[i + 2])];
            area += JxCrossVec3(b - a, c - a).z / 2;
        }
        EXPECT_NEAR(area, 400, 20) << level;
        // Three indexes make a face, so level 300 must have fewer than 200 faces.
        EXPECT_LT(drawn.Count(), 2 * level) << "faces go with their vertices";
    }
}

TEST_F(ProgressiveMeshTest, CompanionsFollowTheNewOrder)
{
    QXMesh& mesh = *CreateWaves(5, 5);
    const int count = mesh.GetVertexCount() + 1;
    mesh.SetVertexCount(count);
    // Runs from the end, as each vertex takes the position of the one before it, which must not
    // have been overwritten yet. There are 37 vertices now, and vertex 0 is left without a face.
    for (int i = count - 1; i > 0; --i) { // the first one isn't used
        JxVec3 position;
        mesh.GetVertexPosition(i - 1, position);
        mesh.SetVertexPosition(i, position);
    }
    // The corners move up by one together with the positions, so the surface looks as before.
    for (int i = 0; i < 3 * mesh.GetFaceCount(); ++i)
        ++mesh.GetFaceIndexArray()[i];
    // The indexes were changed directly in their array, so the mesh has to be told.
    mesh.InvalidateRenderData();
    const int channel = mesh.AddChannelEx(nullptr, false, QXChannelDataType::Float3);
    auto* const entity = Create<RQX3dEntity>(QXClassIds::Entity3d, "shown");
    entity->SelectMesh(&mesh);
    QXSkin& skin = *entity->MakeSkin();
    skin.ResizeBones(1);
    skin.ResizeVertices(count);
    auto* const animation = Create<QXObjectAnimation>(QXClassIds::ObjectAnimation, "morph");
    animation->SetEntity(entity);
    auto& morph = static_cast<QXMorphController&>(*animation->MakeController(QXControllerType::Morph));
    morph.SetVertexCount(count);
    morph.AddEmptyMorphKey(0.0f, false);
    JxVec3* const positions = morph.FetchKey(0)->GetPositions();
    for (int i = 0; i < count; ++i) {
        // Channel, skin and morph key each get the vertex's own position. After the build they
        // must still agree with the mesh at every index, which fails if one of them is reordered
        // differently.
        const JxVec3 position = mesh.GetPositionArray()[i];
        mesh.SetChannelVertexData(i, channel, &position.x);
        skin.FetchVertexRecord(i)->StoreInitialPosition(position);
        positions[i] = position;
    }
    QXBlendShapeData shapes;
    shapes.names.PushBack("up");
    mesh.SetBlendShapes(shapes);

    ASSERT_EQ(mesh.BuildProgressiveMesh(), 0);
    EXPECT_EQ(mesh.GetBlendShapeCount(), 0);
    EXPECT_NE(console.find("Blend shapes have been detected"), std::string::npos);
    // The vertex without a face is dropped, 37 becoming 36, and the morph controller shrinks with
    // the mesh.
    ASSERT_EQ(mesh.GetVertexCount(), count - 1);
    EXPECT_EQ(morph.GetVertexCount(), count - 1);
    for (int i = 0; i < count - 1; ++i) {
        SCOPED_TRACE(i);
        const JxVec3 position = mesh.GetPositionArray()[i];
        JxVec3 ofChannel;
        mesh.GetChannelVertexData(i, channel, &ofChannel.x);
        EXPECT_EQ(ofChannel, position);
        EXPECT_EQ(*skin.FetchVertexRecord(i)->FetchInitialPosition(), position);
        // The key is fetched again, since the pointer used above belongs to the time before the
        // build.
        EXPECT_EQ(morph.FetchKey(0)->GetPositions()[i], position);
    }
}

TEST_F(ProgressiveMeshTest, LoadedLevelsOutlastAStateFromBeforeThem)
{
    constexpr std::uint32_t WholeState = ~0u;
    QXMesh& mesh = *CreateWaves(5, 5);
    mesh.SplitVertices();
    mesh.BuildNormals(); // which states leave out
    const int channel = mesh.AddChannel(CreateMaterial(), true);
    for (int i = 0; i < mesh.GetVertexCount(); ++i)
        mesh.SetVertexUV(i, static_cast<float>(i % 2), 0, channel);
    // Holds the vertices in their old order, as the levels don't exist yet.
    const std::unique_ptr<QXChunk> before = mesh.SaveState(nullptr, WholeState);
    ASSERT_EQ(mesh.BuildProgressiveMesh(), 0);

    QXMesh& loaded = *CreateMesh();
    ASSERT_EQ(loaded.LoadState(mesh.SaveState(nullptr, WholeState).get(), nullptr), 0);
    // Moves the loaded vertices away, so that they match again only if LoadVertices really writes
    // them, each at its place in the new order.
    loaded.TranslateVertices({0, 0, 5});
    EXPECT_EQ(loaded.LoadVertices(before.get()), 0);
    EXPECT_TRUE(loaded.HasProgressiveMesh());
    for (int i = 0; i < mesh.GetVertexCount(); ++i)
        ASSERT_EQ(loaded.GetPositionArray()[i], mesh.GetPositionArray()[i]) << i;
}

TEST_F(ProgressiveMeshTest, GeomorphBlendsTwoLevels)
{
    QXMesh& mesh = *CreateWaves(12, 9); // 130 vertices
    ASSERT_EQ(mesh.BuildProgressiveMesh(), 0);
    const JxArray<JxVec3> rest = [&] {
        JxArray<JxVec3> positions;
        for (int i = 0; i < mesh.GetVertexCount(); ++i)
            positions.PushBack(mesh.GetPositionArray()[i]);
        return positions;
    }();
    mesh.SetGeomorph(true);

    // One blend: the share is how far the wanted count lies between the low and the high level.
    // For 124 between 120 and 130 it is 4 / 10 = 0.4, and for 40 between 32 and 64 it is 8 / 32 =
    // 0.25. With 0 steps the low level is half of the high one.
    struct Case
    {
        int steps;
        int wanted;
        int low;
        int high;
        float share;
    };
    for (const Case& level : {Case{10, 124, 120, 130, 0.4f}, Case{10, 130, 130, 130, 0.0f},
                              Case{0, 130, 65, 130, 1.0f}, Case{0, 40, 32, 64, 0.25f}}) {
        SCOPED_TRACE(level.wanted);
        mesh.SetGeomorphSteps(level.steps);
        mesh.SetRenderedVertexCount(level.wanted);
        const JxArray<std::uint32_t> drawn = DrawnVertices(mesh);
        ASSERT_FALSE(drawn.IsEmpty());
        const ProgressiveMeshData& data = *static_cast<RQXMesh&>(mesh).GetProgressiveData();
        for (const std::uint32_t vertex : drawn) {
            const int index = static_cast<int>(vertex);
            ASSERT_LT(index, level.high);
            // Follows the collapses until the vertex exists in the low level too. A vertex that is
            // already below it stays itself, and is then expected at its unblended position.
            int low = index;
            while (low >= level.low)
                low = mesh.GetCollapsedVertex(low);
            const JxVec3 expected = rest[low] + (rest[index] - rest[low]) * level.share;
            ASSERT_LT(JxLengthVec3(data.morphedVertices[index].position - expected), 1e-4f);
        }
    }

    mesh.TranslateVertices({0, 0, 100});
    // Reading the groups comes first, because that brings them up to date after the move.
    const auto first = static_cast<int>(DrawnVertices(mesh)[0]);
    EXPECT_GT(static_cast<RQXMesh&>(mesh).GetProgressiveData()->morphedVertices[first].position.z, 90)
        << "what is drawn follows the vertices";
}

TEST_F(ProgressiveMeshTest, OddMeshes)
{
    QXMesh& tooLarge = *CreateMesh("large");
    // One more than the 65535 vertices that are allowed, the indexes of a group having 16 bits.
    tooLarge.SetVertexCount(65536);
    EXPECT_NE(tooLarge.BuildProgressiveMesh(), 0);
    EXPECT_NE(console.find("more than 65535"), std::string::npos);
    EXPECT_FALSE(tooLarge.HasProgressiveMesh());

    EXPECT_EQ(CreateMesh("empty")->BuildProgressiveMesh(), 0);

    QXMesh& onlyFaces = *CreateMesh("faces");
    onlyFaces.SetFaceCount(1);
    // The face names vertices of a mesh that has none, so nothing may be drawn, even with
    // geomorphing on.
    onlyFaces.SetFaceVertexIndices(0, 1, 2, 3);
    EXPECT_EQ(onlyFaces.BuildProgressiveMesh(), 0);
    onlyFaces.SetGeomorph(true);
    EXPECT_TRUE(DrawnVertices(onlyFaces).IsEmpty());
    QXMesh& onlyLines = *CreateMesh("lines");
    onlyLines.SetVertexCount(2);
    onlyLines.SetLineCount(1);
    // The line ends at vertex 70 of only two, which the build has to bear.
    onlyLines.SetLine(0, 1, 70);
    EXPECT_EQ(onlyLines.BuildProgressiveMesh(), 0);

    // Positions that are no numbers must not keep any vertex from being found.
    QXMesh& broken = *CreateWaves(3, 3);
    broken.SetVertexPosition(5, {std::numeric_limits<float>::quiet_NaN(), 1e30f, 0});
    EXPECT_EQ(broken.BuildProgressiveMesh(), 0);

    // Levels of vertices that aren't there any more are given up.
    QXMesh& changed = *CreateWaves(3, 3);
    ASSERT_EQ(changed.BuildProgressiveMesh(), 0);
    // The levels were built for 16 vertices and don't fit 20.
    changed.SetVertexCount(20);
    changed.SetVertexPosition(0, {9, 9, 9});
    changed.InvalidateRenderData();
    EXPECT_EQ(DrawnVertices(changed).Count() % 3, 0);
    EXPECT_FALSE(changed.HasProgressiveMesh());
}

} // namespace
