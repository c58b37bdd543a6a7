/*
 * Checks that whatever is stored per vertex follows when a mesh renumbers its vertices. The
 * fixture derives colour, channel data, weight, bone, initial skin position and blend shape
 * records from the vertex's position, so ExpectCompanionsFit can work them out again for any
 * numbering and compare. The tests split, merge or remove faces and then call it. Line ends and
 * the channel's triangle are compared with positions remembered from before the renumbering.
 */
#include "animation/QXSkin.h"
#include "entities/RQX3dEntity.h"
#include "tests/geometry/MeshTest.h"

#include <functional>

namespace {

/// A mesh with all that can belong to its vertices, each value worked out from the vertex's position.
class MeshReindexTest : public MeshTest
{
protected:
    MeshReindexTest()
    {
        mesh->SetVertexCount(8); // 6 of them for faces, one for a line, one without use
        mesh->SetVertexPosition(6, {7, 7, 7});
        mesh->SetVertexPosition(7, {8, 8, 8});
        mesh->SetLineCount(1);
        mesh->SetLine(0, 4, 7);
        channel = mesh->AddChannelEx(nullptr, false, QXChannelDataType::Float3);
        const std::uint32_t lastFace[] = {4, 5, 3}; // turned by one corner
        mesh->SetChannelFaces(channel, 3, lastFace);
        mesh->SetVertexWeightCount(8);
        entity->SelectMesh(mesh);
        // The bone number is the x of the position, which reaches 8 at vertex 7, so nine bones are
        // needed.
        skin->ResizeBones(9);
        skin->ResizeVertices(8);

        QXBlendShapeData shapes;
        shapes.names.PushBack("up");
        shapes.targets.Resize(1);
        for (int i = 0; i < 8; ++i) {
            const JxVec3 position = mesh->GetPositionArray()[i];
            mesh->SetVertexColor(i, ColorAt(position));
            mesh->SetChannelVertexData(i, channel, &position.x);
            mesh->SetVertexWeight(i, position.x);
            QXSkinVertexData& record = *skin->FetchVertexRecord(i);
            record.StoreInitialPosition(position);
            record.ResizeInfluences(1);
            record.StoreBone(0, static_cast<int>(position.x));
            record.StoreWeight(0, 1);
            shapes.baseVertices.PushBack({i, position, {}});
            // Twice the position, so that a delta can't be mistaken for its base record.
            shapes.targets[0].deltas.PushBack({i, position * 2.0f, {}});
        }
        mesh->SetBlendShapes(shapes);
    }

    static std::uint32_t ColorAt(const JxVec3& position)
    {
        return static_cast<std::uint32_t>(position.x * 7);
    }

    // Gives the place of a corner and not its vertex number, so results from before and after a
    // renumbering can be compared.
    JxVec3 CornerAt(int face, int corner) { return mesh->GetFaceVertex(face, corner)->position; }

    // Needs the values that the constructor derived from the positions; a test that changes one of
    // them on purpose can't call this afterwards. The counts are asserted first because the loop
    // indexes the skin and the weights by vertex number.
    void ExpectCompanionsFit()
    {
        const int count = mesh->GetVertexCount();
        ASSERT_EQ(skin->CountVertices(), count);
        ASSERT_EQ(mesh->GetVertexWeightCount(), count);
        for (int i = 0; i < count; ++i) {
            SCOPED_TRACE(i);
            const JxVec3 position = mesh->GetPositionArray()[i];
            JxVec3 data;
            mesh->GetChannelVertexData(i, channel, &data.x);
            EXPECT_EQ(data, position);
            EXPECT_EQ(mesh->GetVertexColor(i), ColorAt(position));
            EXPECT_EQ(mesh->GetVertexWeight(i), position.x);
            EXPECT_EQ(*skin->FetchVertexRecord(i)->FetchInitialPosition(), position);
            EXPECT_EQ(skin->FetchVertexRecord(i)->FetchBone(0), static_cast<int>(position.x));
        }
        QXBlendShapeData shapes;
        mesh->GetBlendShapes(shapes);
        // A vertex that was split needs a record for each of its copies, and a dropped vertex must
        // take its record along.
        ASSERT_EQ(shapes.baseVertices.Count(), count);
        ASSERT_EQ(shapes.targets[0].deltas.Count(), count);
        for (const QXBlendShapeVertex& base : shapes.baseVertices)
            EXPECT_EQ(base.position, mesh->GetPositionArray()[base.vertex]);
        for (const QXBlendShapeVertex& delta : shapes.targets[0].deltas)
            EXPECT_EQ(delta.position, mesh->GetPositionArray()[delta.vertex] * 2.0f);

        // The line must still join the same two places, whatever numbers its ends have now.
        int from = 0, to = 0;
        mesh->GetLine(0, from, to);
        EXPECT_EQ(mesh->GetPositionArray()[from], lineStart);
        EXPECT_EQ(mesh->GetPositionArray()[to], (JxVec3{8, 8, 8}));
        JxArray<std::uint32_t> triangle;
        static_cast<RQXMesh*>(mesh)->ChannelAt(channel)->CollectVertexIndices(triangle);
        ASSERT_EQ(triangle.Count(), 3);
        for (int corner = 0; corner < 3; ++corner)
            EXPECT_EQ(mesh->GetPositionArray()[static_cast<int>(triangle[corner])], channelCorners[corner]);
    }

    // The order of these members matters: skin is made from entity, and lineStart and
    // channelCorners read the mesh. They are set before the constructor body runs, from the
    // untouched waves of 6 vertices and 4 faces.
    QXMesh* mesh = CreateWaves(2, 1);
    RQX3dEntity* entity = Create<RQX3dEntity>(QXClassIds::Object3d);
    QXSkin* skin = entity->MakeSkin();
    int channel = 0;
    const JxVec3 lineStart = mesh->GetPositionArray()[4];
    const JxVec3 channelCorners[3] = {mesh->GetPositionArray()[4], mesh->GetPositionArray()[5],
                                      mesh->GetPositionArray()[3]};
};

} // namespace

TEST_F(MeshReindexTest, SplitVerticesComeTogetherAgain)
{
    const JxVec3 corner = CornerAt(3, 1);
    mesh->SplitVertices();
    EXPECT_EQ(mesh->GetVertexCount(), 3 * 4 + 1) << "the line keeps its vertex";
    // After a split, corner k of face f is vertex 3 * f + k. The next test relies on this to
    // address a single corner.
    for (int i = 0; i < 12; ++i)
        EXPECT_EQ(mesh->GetFaceIndexArray()[i], static_cast<std::uint32_t>(i));
    EXPECT_EQ(CornerAt(3, 1), corner);
    ExpectCompanionsFit();

    mesh->MergeVertices();
    // The copies fall together into the 6 vertices of the waves, plus the end of the line. Vertex
    // 6, which nothing used, went with the split and doesn't come back.
    EXPECT_EQ(mesh->GetVertexCount(), 7);
    EXPECT_EQ(CornerAt(3, 1), corner);
    ExpectCompanionsFit();
}

TEST_F(MeshReindexTest, VerticesThatDifferInAnythingStayApart)
{
    const float other[] = {1, 2, 4};
    // Each at a corner that shares its vertex with others.
    const struct
    {
        const char* what;
        // Counts through the faces (0,1,3), (1,4,3), (1,2,4), (2,5,4): corners 3 and 6 are vertex
        // 1, corner 5 is vertex 3, corners 8 and 11 are vertex 4, corner 9 is vertex 2. Each of
        // these vertices keeps at least one unchanged corner, so a change adds exactly one vertex.
        int corner;
        std::function<void(int)> change;
    } cases[] = {
        {"normal", 3,
         [&](int i) {
             mesh->SetVertexNormal(i, {0, 1, 0});
         }},
        {"specular colour", 6, [&](int i) { mesh->SetVertexSpecularColor(i, 5); }},
        {"channel", 5, [&](int i) { mesh->SetChannelVertexData(i, channel, other); }},
        {"weight", 8, [&](int i) { mesh->SetVertexWeight(i, 0.25f); }},
        {"bone", 11, [&](int i) { skin->FetchVertexRecord(i)->StoreBone(0, 8); }},
        {"blend shape", 9,
         [&](int i) {
             QXBlendShapeData shapes;
             mesh->GetBlendShapes(shapes);
             for (QXBlendShapeVertex& delta : shapes.targets[0].deltas)
                 if (delta.vertex == i)
                     delta.normal.z = 1;
             mesh->SetBlendShapes(shapes);
         }},
    };
    // The changes pile up, as the mesh isn't reset between the cases. After the sixth the count is
    // 13: all 12 corners apart and the end of the line.
    int expected = 7;
    for (const auto& [what, corner, change] : cases) {
        SCOPED_TRACE(what);
        mesh->SplitVertices();
        change(corner);
        mesh->MergeVertices();
        EXPECT_EQ(mesh->GetVertexCount(), ++expected);
    }
}

TEST_F(MeshReindexTest, FacesWithoutAreaGoWithTheirVertices)
{
    const JxVec3 corner = CornerAt(3, 1);
    mesh->SetFaceVertexIndices(0, 0, 0, 1);
    mesh->RemoveDegenerateFaces();
    EXPECT_EQ(mesh->GetFaceCount(), 3);
    EXPECT_EQ(CornerAt(0, 1), corner) << "the last face took the first place";
    // Of the 8 vertices, number 0 belonged to the removed face alone and number 6 to nothing.
    EXPECT_EQ(mesh->GetVertexCount(), 6);
    ExpectCompanionsFit();

    // Two corners in one place, which the shape parts.
    int a = 0, b = 0, c = 0;
    mesh->GetFaceVertexIndices(2, a, b, c);
    // Only the position moves; the deltas of the two corners still differ. The face has no area at
    // rest but gets one when the shape is applied, so it has to stay until the shapes are gone.
    mesh->SetVertexPosition(a, CornerAt(2, 1));
    mesh->DeformPositionsDone(false, true);
    mesh->RemoveDegenerateFaces();
    EXPECT_EQ(mesh->GetFaceCount(), 3);
    mesh->SetBlendShapes({});
    mesh->RemoveDegenerateFaces();
    EXPECT_EQ(mesh->GetFaceCount(), 2);
}
