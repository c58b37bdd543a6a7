/*
 * Checks a mesh of curved patches that is turned into triangles: its vertex sharing, normals,
 * materials, texture channels, strips, bounds and saved form. CreatePatches builds the points,
 * handles, edges and patch records by hand, and CreateRow uses it for the small surface that many
 * tests share. A test then changes patch data, calls TessellatePatches or asks something that
 * needs the surface, and looks at the resulting faces. SignedArea and ExpectWholeRow tell whether
 * these cover the row without gaps, overlaps or turned faces.
 */
#include "Sources/files/QXChunk.h"
#include "entities/RQX3dEntity.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "tests/geometry/MeshTest.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <algorithm>
#include <random>
#include <vector>

namespace {

// All bits set, so that no part is left out of a saved state.
constexpr std::uint32_t WholeState = ~std::uint32_t{0};
constexpr std::uint32_t PatchSection = 0x8000000;

using Corners = std::vector<int>;

// Patches are given counter-clockwise as seen from above, while the faces made from them wind the
// other way; the area and normal checks count on that.
class PatchMeshTest : public MeshTest
{
protected:
    /// Patches with straight sides between the points.
    RQXPatchMesh* CreatePatches(const std::vector<JxVec3>& points, const std::vector<Corners>& patches)
    {
        auto* const mesh = Create<RQXPatchMesh>(QXClassIds::PatchMesh, "Sheet");
        std::vector<QXPatch> records;
        std::vector<QXPatchEdge> edges;
        std::vector<JxVec3> vectors;
        for (const Corners& corners : patches) {
            const auto index = static_cast<std::uint16_t>(records.size());
            QXPatch& patch = records.emplace_back();
            // The type is the number of corners: 3 for a triangle, 4 for a quad.
            patch.type = static_cast<std::int32_t>(corners.size());
            for (std::size_t i = 0; i < corners.size(); ++i) {
                const auto from = static_cast<std::uint16_t>(corners[i]);
                const auto to = static_cast<std::uint16_t>(corners[(i + 1) % corners.size()]);
                patch.vertices[i] = from;
                // Neighbours that wind the same way run along their common side in opposite
                // directions, so an existing edge is looked up from end to start. In CreateRow the
                // first patch goes 1 to 4 and the second 4 to 1, which gives one edge.
                auto edge = std::find_if(edges.begin(), edges.end(), [&](const QXPatchEdge& other) {
                    return other.firstVertex == to && other.secondVertex == from;
                });
                if (edge == edges.end()) {
                    const auto handle = static_cast<std::uint16_t>(vectors.size());
                    // Handles at a third and two thirds of the way make a cubic curve straight and
                    // evenly paced: between 0 and 3 they lie at 1 and 2.
                    vectors.push_back(points[from] + (points[to] - points[from]) / 3);
                    vectors.push_back(points[to] + (points[from] - points[to]) / 3);
                    edges.push_back({from, handle, static_cast<std::uint16_t>(handle + 1), to, index});
                    // push_back may move the edges in memory, so the old iterator can't be used
                    // any more.
                    edge = edges.end() - 1;
                } else {
                    edge->secondPatch = index;
                }
                // A patch lists handles in its own direction. For a side stored as 1 to 4 but
                // walked from 4 to 1, the two handles change places.
                const bool isReversed = edge->firstVertex != from;
                patch.vectors[2 * i] = isReversed ? edge->secondVector : edge->firstVector;
                patch.vectors[2 * i + 1] = isReversed ? edge->firstVector : edge->secondVector;
                patch.edges[i] = static_cast<std::uint16_t>(edge - edges.begin());
                // One interior point for each corner, set aside here without a useful place. It
                // shares the numbering of the handles, so the first side takes vectors 0 and 1 and
                // its interior 2.
                patch.interiors[i] = static_cast<std::uint16_t>(vectors.size());
                vectors.emplace_back();
            }
        }
        // The counts come first, since the copies below write straight into the arrays of the
        // mesh.
        mesh->SetPointCounts(static_cast<int>(points.size()), static_cast<int>(vectors.size()));
        std::copy(points.begin(), points.end(), mesh->GetVertexPointArray());
        std::copy(vectors.begin(), vectors.end(), mesh->GetVectorArray());
        mesh->SetEdgeCount(static_cast<int>(edges.size()));
        for (std::size_t i = 0; i < edges.size(); ++i)
            mesh->SetEdge(static_cast<int>(i), edges[i]);
        mesh->SetPatchCount(static_cast<int>(records.size()));
        for (std::size_t i = 0; i < records.size(); ++i)
            mesh->SetPatch(static_cast<int>(i), records[i]);
        return mesh;
    }

    /// Two unit squares side by side and a triangle of half their size at the end, counter-clockwise.
    RQXPatchMesh* CreateRow()
    {
        // Nine edges in all, as two sides are shared. The area is 1 + 1 + 0.5 = 2.5.
        return CreatePatches({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {0, 1, 0}, {1, 1, 0}, {2, 1, 0}, {3, 0, 0}},
                             {{0, 1, 4, 3}, {1, 2, 5, 4}, {2, 6, 5}});
    }

    /// Texture coordinates that are the positions; a seam gives the second patch texture vertices of its own.
    static void AddUVs(RQXPatchMesh& mesh, int channel, bool hasSeam)
    {
        const int points = mesh.GetVertexPointCount();
        mesh.SetTexturePatchCount(mesh.GetPatchCount(), channel);
        // Two sets of texture vertices: the first lies on the points, the second has 10 added to
        // u. With a seam, corner 4 of the second patch uses texture vertex 4 + 7 = 11 in a row,
        // and its u is 11 instead of 1.
        mesh.SetTextureVertexCount(2 * points, channel);
        for (int i = 0; i < 2 * points; ++i) {
            JxVec3 position;
            mesh.GetVertexPoint(i % points, position);
            mesh.SetTextureVertex(i, position.x + (i < points ? 0.0f : 10.0f), position.y, channel);
        }
        for (int i = 0; i < mesh.GetPatchCount(); ++i) {
            QXTexturePatch texture{mesh.GetPatchArray()[i].vertices};
            for (std::uint16_t& vertex : texture.vertices)
                vertex = static_cast<std::uint16_t>(vertex + (hasSeam && i == 1 ? points : 0));
            mesh.SetTexturePatch(i, texture, channel);
        }
    }

    /// The summed areas of all faces as seen from above; those that face up count against it.
    static float SignedArea(RQXPatchMesh& mesh)
    {
        float area = 0;
        for (int face = 0; face < mesh.GetFaceCount(); ++face) {
            const JxVec3 a = mesh.GetFaceVertex(face, 0)->position;
            const JxVec3 side1 = mesh.GetFaceVertex(face, 1)->position - a;
            const JxVec3 side2 = mesh.GetFaceVertex(face, 2)->position - a;
            // For the face (0,0), (0,1), (1,0) the bracket is 0 * 0 - 1 * 1 = -1, so 0.5 is added.
            // A face that winds the other way takes its area off the sum.
            area -= (side1.x * side2.y - side1.y * side2.x) / 2;
        }
        return area;
    }

    /// Every face covers its part of a row's surface, once and with the right texture coordinates.
    static void ExpectWholeRow(RQXPatchMesh& mesh)
    {
        // A gap makes the sum smaller and an overlap larger. The normals below find a turned face
        // even where the sum happens to come out right.
        EXPECT_NEAR(SignedArea(mesh), 2.5f, 1e-4f);
        for (int face = 0; face < mesh.GetFaceCount(); ++face)
            EXPECT_NEAR(mesh.GetFaceNormal(face).z, -1.0f, 1e-4f) << face;
    }
};

} // namespace

TEST_F(PatchMeshTest, SidesAreCutIntoSegmentsThatNeighboursShare)
{
    struct Case
    {
        int iterations;
        int vertexCount;
        int faceCount;
    };
    RQXPatchMesh* const mesh = CreateRow();
    // With n iterations each side has n + 1 segments. For n = 2 the 9 edges add 2 vertices each,
    // the quads 4 inner ones each and the triangle 1: 7 + 18 + 9 = 34. The faces are 9 * (2 + 2 +
    // 1) = 45. A count below zero works like 0.
    for (const Case& test : {Case{0, 7, 5}, {1, 7 + 9 + 2, 20}, {2, 7 + 18 + 9, 45}, {-5, 7, 5}}) {
        mesh->SetIterationCount(test.iterations);
        mesh->TessellatePatches();
        EXPECT_EQ(mesh->GetVertexCount(), test.vertexCount);
        EXPECT_EQ(mesh->GetFaceCount(), test.faceCount);
        ExpectWholeRow(*mesh);
    }
}

TEST_F(PatchMeshTest, SurfacesFollowTheirHandles)
{
    // All handles lie one unit above the corners; the middle of the patch is known.
    struct Case
    {
        Corners corners;
        int iterations;
        float height;
    };
    // The iterations are chosen so that a vertex falls on the middle: two segments for the quad,
    // three for the triangle. In a cubic quad the weights there are 1/8, 3/8, 3/8, 1/8 each way.
    // Interiors left at height 1 would give 15/16; the expected 1.5 needs them at 2 (24/64 + 36/64
    // * 2), so the mesh must work them out from the handles.
    for (const Case& test : {Case{{0, 1, 2, 3}, 1, 1.5f}, Case{{0, 1, 2}, 2, 4.0f / 3}}) {
        RQXPatchMesh* const mesh =
            CreatePatches({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {test.corners});
        for (int i = 0; i < mesh->GetVectorCount(); ++i)
            mesh->GetVectorArray()[i].z = 1;
        mesh->SetIterationCount(test.iterations);
        mesh->TessellatePatches();
        EXPECT_NEAR(mesh->GetLocalBox().max.z, test.height, 1e-5f);
        EXPECT_EQ(mesh->GetLocalBox().min.z, 0.0f);
    }
}

TEST_F(PatchMeshTest, BoundsAndPicksFollowBeforeTheNextDrawing)
{
    RQXPatchMesh* const mesh = CreateRow();
    auto* const entity = Create<RQX3dEntity>(QXClassIds::Entity3d);
    entity->SelectMesh(mesh);
    // Sends the ray both ways, so the answer doesn't depend on which side of the surface can be
    // hit.
    const auto isHitAt = [&](float x) {
        return entity->IntersectRay({x, 0.2f, -1}, {x, 0.2f, 1}, nullptr, nullptr, 0) != 0 ||
               entity->IntersectRay({x, 0.2f, 1}, {x, 0.2f, -1}, nullptr, nullptr, 0) != 0;
    };
    EXPECT_TRUE(isHitAt(0.5f));
    EXPECT_EQ(entity->GetBox(false).max.x, 3);
    // TessellatePatches isn't called in this test: the box and the ray must bring the surface up
    // to date on their own.
    mesh->TranslateVertices({10, 0, 0});
    EXPECT_EQ(entity->GetBox(false).max.x, 13);
    EXPECT_FALSE(isHitAt(0.5f));
    EXPECT_TRUE(isHitAt(10.5f));
    // Point 6 is the tip of the triangle, which alone sets the largest x.
    mesh->SetVertexPoint(6, {20, 0, 0});
    EXPECT_EQ(entity->GetBox(false).max.x, 20);
}

TEST_F(PatchMeshTest, MirroredFramesLeaveTheSurfaceAsItWas)
{
    RQXPatchMesh* const mesh = CreateRow();
    AddUVs(*mesh, QXMesh::BaseChannel, false);
    mesh->SetIterationCount(2);
    mesh->TessellatePatches();
    auto* const entity = Create<RQX3dEntity>(QXClassIds::Entity3d);
    entity->SelectMesh(mesh);
    auto* const mirror = Create<RQX3dEntity>(QXClassIds::Entity3d);
    // A scale of -1 along one axis turns the winding of faces round, so moving the points alone
    // would leave the surface inside out.
    mirror->SetScaling({-1, 1, 1});
    entity->RebaseOnto(mirror);
    // The surface is asked for again from the patches, so that these too must fit the mirrored
    // frame and not just the faces made earlier.
    mesh->TessellatePatches();
    ExpectWholeRow(*mesh);
    for (int i = 0; i < mesh->GetVertexCount(); ++i) {
        JxVec3 place;
        mesh->GetVertexPosition(i, place);
        // The texture coordinates were taken from the points before the change of frame, so they
        // tell where each vertex has to lie once it is brought out of the entity's frame.
        entity->PointToFrame(place, place);
        float u = 0;
        float v = 0;
        mesh->GetVertexUV(i, u, v, QXMesh::BaseChannel);
        EXPECT_NEAR(u, place.x, 1e-5f) << i;
        EXPECT_NEAR(v, place.y, 1e-5f) << i;
    }
}

TEST_F(PatchMeshTest, HardEdgesAndTextureSeamsKeepTheirSidesApart)
{
    struct Case
    {
        const char* name;
        std::uint32_t smoothingGroups; ///< of the second patch; the first one is in group 1
        int seamChannel;               ///< the channel whose coordinates break between them; -2 for none
        int extraVertices;
        bool isSmooth;
    };
    // The smoothing groups are bits: 3 shares bit 1 with the first patch, while 2 and 0 share
    // none. With one iteration the common side has 3 vertices, so keeping its sides apart costs 3
    // more. A texture seam costs the same but must leave the normals smooth.
    for (const Case& test :
         {Case{"one surface", 3, -2, 0, true}, Case{"hard edge", 2, -2, 3, false},
          Case{"no smoothing at all", 0, -2, 3, false}, Case{"texture seam", 1, -1, 3, true},
          Case{"seam in a channel", 1, 0, 3, true}}) {
        SCOPED_TRACE(test.name);
        // Two squares with a right angle between them.
        RQXPatchMesh* const mesh = CreatePatches(
            {{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 1, 0}, {1, 1, 0}, {1, 1, 1}}, {{0, 1, 4, 3}, {1, 2, 5, 4}});
        mesh->SetPatchWord(0, test.smoothingGroups == 0 ? 0 : 1);
        mesh->SetPatchWord(1, test.smoothingGroups);
        // Channel 0 has to exist before AddUVs can fill it; channel -1 belongs to the mesh itself.
        mesh->AddChannel(CreateMaterial(), false);
        for (const int channel : {-1, 0})
            AddUVs(*mesh, channel, channel == test.seamChannel);
        mesh->SetIterationCount(1);
        mesh->TessellatePatches();
        // Without doubled vertices there are 6 points, 7 edge middles and 2 patch middles.
        EXPECT_EQ(mesh->GetVertexCount(), 6 + 7 + 2 + test.extraVertices);

        float farthest = 0;
        for (int i = 0; i < 3 * mesh->GetFaceCount(); ++i) {
            const auto index = static_cast<int>(mesh->GetFaceIndexArray()[i]);
            const JxVec3 position = mesh->GetPositionArray()[index];
            // These are the vertices on the fold. The first patch has no x in its normal there and
            // the second has nothing but x, so a shared normal comes to about 0.71 and a separate
            // one to 1.
            if (position.x == 1 && position.z == 0)
                farthest = std::max(farthest, std::abs(mesh->GetNormalArray()[index].x));
            // The first patch makes 2 * 2 * 2 = 8 faces, which come first in the index array.
            const bool isSecond = i >= 3 * 8;
            for (const int channel : {-1, 0}) {
                const float shift = isSecond && channel == test.seamChannel ? 10.0f : 0.0f;
                EXPECT_NEAR(mesh->GetUVArray(channel)[index].x, position.x + shift, 1e-5f);
            }
        }
        EXPECT_NEAR(farthest, test.isSmooth ? std::sqrt(0.5f) : 1.0f, 0.25f);
        // The tolerance above lets a smooth normal reach 0.96, still below this bound, so the two
        // kinds can't be confused.
        EXPECT_EQ(farthest > 0.99f, !test.isSmooth);
    }
}

TEST_F(PatchMeshTest, EachMaterialIsDrawnAsOneStrip)
{
    for (const int iterations : {1, 2, 3}) {
        SCOPED_TRACE(iterations);
        RQXPatchMesh* const mesh = CreateRow();
        // Patches 0 and 2 stay without material and don't touch, yet they must end up in one
        // strip, joined by triangles without area.
        mesh->SetPatchMaterial(1, CreateMaterial());
        mesh->SetIterationCount(iterations);
        mesh->TessellatePatches();
        ASSERT_EQ(mesh->GetGroups().Count(), 2);
        for (const std::unique_ptr<QXMaterialGroup>& group : mesh->GetGroups()) {
            ASSERT_EQ(group->type, QXPrimitiveType::TriangleStrip);
            ASSERT_EQ(group->indexCount, group->indices.Count());
            // Every other triangle is turned round; those without area only lead on.
            std::vector<std::uint32_t> drawn;
            for (int i = 0; i + 2 < group->indexCount; ++i) {
                std::uint32_t corners[3];
                for (int k = 0; k < 3; ++k) {
                    const int vertex = group->indices[i + k];
                    // A group with its own vertex list numbers its vertices by their places in
                    // that list; otherwise the indices are those of the mesh.
                    corners[k] = group->vertexList.IsEmpty() ? static_cast<std::uint32_t>(vertex)
                                                             : group->vertexList[vertex];
                }
                // In a strip 0, 1, 2, 3 the second triangle reads 1, 2, 3 but has to be drawn as
                // 2, 1, 3 to face the same way as the first.
                if (i % 2 != 0)
                    std::swap(corners[0], corners[1]);
                if (corners[0] != corners[1] && corners[1] != corners[2] && corners[2] != corners[0])
                    drawn.insert(drawn.end(), corners, corners + 3);
            }
            // Equal numbers, together with the comparison below, mean that no face of the group is
            // missing or drawn twice.
            ASSERT_EQ(drawn.size(), 3 * static_cast<std::size_t>(group->faceList.Count()));
            auto corner = drawn.begin();
            for (const int face : group->faceList) {
                const std::uint32_t* const expected = mesh->GetFaceIndexArray() + std::ptrdiff_t{3} * face;
                // A strip may start a triangle at another corner. Turning 2, 0, 1 into 0, 1, 2
                // keeps the winding, so a flipped triangle still fails. If the first corner isn't
                // found, nothing is turned and the comparison fails as well.
                std::rotate(corner, std::find(corner, corner + 3, expected[0]), corner + 3);
                EXPECT_TRUE(std::equal(corner, corner + 3, expected)) << "face " << face;
                corner += 3;
            }
        }
    }
}

TEST_F(PatchMeshTest, LargeMeshesGetFewerSegments)
{
    std::vector<JxVec3> points;
    std::vector<Corners> patches;
    for (int i = 0; i <= 300; ++i) {
        points.push_back({static_cast<float>(i), 0, 0});
        points.push_back({static_cast<float>(i), 1, 0});
        if (i > 0)
            patches.push_back({2 * i - 2, 2 * i, 2 * i + 1, 2 * i - 1});
    }
    RQXPatchMesh* const mesh = CreatePatches(points, patches);
    // Ten iterations would make 300 * 2 * 11 * 11 = 72600 faces; the expected 6 make 300 * 2 * 7 *
    // 7 = 29400. The second number has a square far beyond 32 bits, so finding the limit must not
    // depend on such a product.
    for (const int wanted : {10, 2000000000}) {
        mesh->SetIterationCount(wanted);
        mesh->TessellatePatches();
        EXPECT_EQ(mesh->GetIterationCount(), 6);
        EXPECT_NEAR(SignedArea(*mesh), 300.0f, 0.01f);
    }
}

TEST_F(PatchMeshTest, FacesFollowWhenVerticesGetNewNumbers)
{
    RQXPatchMesh* const mesh = CreateRow();
    mesh->SetIterationCount(2);
    mesh->TessellatePatches();
    mesh->SetPatchWord(1, 0); // same number of faces, more vertices
    // The point is put where it already lies: the shape stays the same, but the patches have been
    // written to before the next tessellation.
    mesh->SetVertexPoint(0, {0, 0, 0});
    mesh->TessellatePatches();
    // The middle patch no longer shares a group with its neighbours, so both common sides are
    // doubled, with 4 vertices each at two iterations.
    EXPECT_EQ(mesh->GetVertexCount(), 34 + 4 + 4);
    ExpectWholeRow(*mesh);

    // Splitting gives each face corner a vertex of its own. The next tessellation makes shared
    // vertices again, and old face indices would then point to the wrong ones.
    mesh->SplitVertices();
    mesh->SetVertexPoint(0, {0, 0, 0});
    mesh->TessellatePatches();
    ExpectWholeRow(*mesh);
}

TEST_F(PatchMeshTest, FacesHaveTheMaterialsOfTheirPatches)
{
    RQXPatchMesh* const mesh = CreateRow();
    QXMaterial* const stone = CreateMaterial();
    QXMaterial* const grass = CreateMaterial();
    mesh->SetPatchMaterial(0, stone);
    mesh->SetPatchMaterial(1, grass);
    EXPECT_EQ(mesh->GetMaterialCount(), 2) << "asked before the mesh was tessellated";
    // Faces follow the order of the patches: 0 and 1 are the first square, 2 and 3 the second, 4
    // the triangle, which has no material.
    EXPECT_EQ(mesh->GetFaceMaterial(1), stone);
    EXPECT_EQ(mesh->GetFaceMaterial(2), grass);
    EXPECT_EQ(mesh->GetFaceMaterial(4), nullptr);

    mesh->SetPatchMaterial(1, stone);
    EXPECT_EQ(mesh->GetMaterialCount(), 1);
    mesh->ReplaceMaterial(stone, grass, false);
    EXPECT_EQ(mesh->GetPatchMaterial(0), grass);
    EXPECT_EQ(mesh->GetMaterial(0), grass);

    // The material now serves both patches and a channel, so its destruction has to clear the
    // patches and remove the channel, while the surface stays whole.
    mesh->AddChannel(grass, true);
    context->DestroyObject(grass);
    EXPECT_EQ(mesh->GetPatchMaterial(0), nullptr);
    EXPECT_EQ(mesh->GetChannelCount(), 0);
    EXPECT_EQ(mesh->GetMaterialCount(), 0);
    ExpectWholeRow(*mesh);
}

TEST_F(PatchMeshTest, ChannelsWithoutMaterialStayApart)
{
    RQXPatchMesh* const mesh = CreateRow();
    AddUVs(*mesh, -1, false);
    QXMaterial* const material = CreateMaterial();
    EXPECT_EQ(mesh->AddChannel(nullptr, true), 0);
    EXPECT_EQ(mesh->AddChannel(nullptr, true), 1);
    EXPECT_EQ(mesh->AddChannel(material, true), 2);
    // A material that already has a channel gets that one back, whereas a null material made a new
    // channel at each call above.
    EXPECT_EQ(mesh->AddChannel(material, true), 2);
    mesh->SetTextureVertex(0, 7, 8, 1);
    mesh->TessellatePatches();
    ASSERT_TRUE(mesh->GetUVArray(2));
    EXPECT_EQ(mesh->GetUVArray(0)[0], (JxVec2{0, 0}));
    EXPECT_EQ(mesh->GetUVArray(1)[0], (JxVec2{7, 8}));

    // Removes both channels without material, so the remaining one moves from number 2 to 0.
    mesh->RemoveChannelOfMaterial(nullptr);
    EXPECT_EQ(mesh->GetChannelCount(), 1);
    EXPECT_EQ(mesh->GetChannelMaterial(0), material);
    EXPECT_EQ(mesh->GetTexturePatchCount(), 3) << "the mapping of the vertices is no channel";
}

TEST_F(PatchMeshTest, APatchIsSavedWordForWord)
{
    // The shape doesn't matter here, since the test compares stored words. Three sides give 6
    // handles and 3 interiors, so 9 vectors and 12 points in all.
    RQXPatchMesh* const mesh = CreatePatches({{1, 0, 0}, {0, 0, 0}, {0, 0, 0}}, {{0, 1, 2}});
    QXMaterial* const material = CreateMaterial();
    mesh->SetPatchMaterial(0, material);
    mesh->SetPatchWord(0, 5);
    mesh->SetIterationCount(4);
    mesh->SetTextureVertexCount(1);
    mesh->SetTexturePatchCount(1);
    mesh->SetTexturePatch(0, {{1, 2, 3, 4}});
    const std::unique_ptr<QXChunk> chunk = mesh->SaveState(nullptr, WholeState);
    EXPECT_EQ(chunk->OwnerClass(), 53);

    const std::vector<std::uint32_t> words = SectionOf(*chunk, PatchSection);
    // Five words of counts, then three floats for each of the 12 points. Among the counts are 4
    // iterations, 9 vectors and 12 * 12 = 144 bytes of points.
    constexpr std::size_t pointsEnd = 5 + 3 * 12;
    ASSERT_GT(words.size(), pointsEnd);
    EXPECT_EQ(std::vector(words.begin(), words.begin() + 6),
              (std::vector<std::uint32_t>{2, 4, 9, 144, 12, 0x3F800000}));
    // Numbers of 16 bits go two to a word, the first in the lower half: 0x40003 is 3, then 4. The
    // first edge is 0, 0, 1, 1, 0 and 0xFFFF: vertex, two handles, vertex, its patch and no second
    // patch. That makes 12 bytes an edge and 36 for three.
    const std::vector<std::uint32_t> expected = {1,          material->GetId(), // materials
                                                 3,          5,
                                                 0x10000,    2,
                                                 0x10000,    0x40003,
                                                 0x70006,    0,
                                                 0x50002,    8,
                                                 0x10000,    2, // the patch
                                                 36,         3,
                                                 0,          0x10001,
                                                 0xFFFF0000, 0x30001,
                                                 0x20004,    0xFFFF0000,
                                                 0x60002,    7,
                                                 0xFFFF0000, // edges
                                                 1,          0,
                                                 1,          3,
                                                 0,          8,
                                                 1,          0x20001,
                                                 0x40003,    8,
                                                 1,          0,
                                                 0}; // texture coordinates
    EXPECT_EQ(std::vector(words.begin() + pointsEnd, words.end()), expected);
}

TEST_F(PatchMeshTest, WhatIsDrawnIsSavedInTheOrderOfThePatches)
{
    constexpr std::uint32_t flagsSection = 0x2000;
    constexpr std::uint32_t primitivesSection = 0x400000;
    struct Case
    {
        int iterations;
        std::vector<std::uint32_t> indices;
        std::vector<std::uint32_t> counts; ///< behind the type
    };
    // The indices start with their size in bytes and are packed two to a word. Without iterations
    // they are 0, 3, 1, 1, 3, 2, the two faces one after the other. With one iteration the strip
    // runs 0, 7, 4, 8, 1, 5, repeats 5 and 7 to reach the next row, and goes on 3, 8, 6, 5, 2. The
    // last two counts are vertices and indices: 4 and 6, then 9 and 14.
    for (const Case& test :
         {Case{0, {12, 0x30000, 0x10001, 0x20003}, {4, 4, 6}},
          Case{1, {28, 0x70000, 0x80004, 0x50001, 0x70005, 0x30007, 0x60008, 0x20005}, {5, 9, 14}}}) {
        SCOPED_TRACE(test.iterations);
        RQXPatchMesh* const mesh =
            CreatePatches({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1, 2, 3}});
        mesh->SetIterationCount(test.iterations);
        mesh->TessellatePatches();
        const std::unique_ptr<QXChunk> chunk = mesh->SaveState(nullptr, WholeState);
        std::vector<std::uint32_t> expected{1, 0, 0};
        expected.insert(expected.end(), test.indices.begin(), test.indices.end());
        expected.insert(expected.end(), test.counts.begin(), test.counts.end());
        expected.insert(expected.end(), 3, 0);
        EXPECT_EQ(SectionOf(*chunk, primitivesSection), expected);
        EXPECT_EQ(SectionOf(*chunk, flagsSection), (std::vector<std::uint32_t>{0x802000E}));
    }
}

TEST_F(PatchMeshTest, EverythingComesBack)
{
    RQXPatchMesh* const mesh = CreateRow();
    mesh->SetPatchMaterial(1, CreateMaterial("Stone"));
    mesh->AddChannel(CreateMaterial("Shadow"), true);
    AddUVs(*mesh, -1, true);
    AddUVs(*mesh, 0, false);
    mesh->SetChannelDestBlend(0, QXBlendFactor::One);
    mesh->SetIterationCount(3);
    mesh->SetLitMode(QXLitMode::Prelit);
    const TempFolder folder;
    const std::string path = folder.File("mesh.zko");
    ASSERT_EQ(SaveObjects(path, {mesh}), 0);

    RQXPatchMesh* loaded = nullptr;
    // The file brings the materials along with the mesh, so the mesh is picked out by its class.
    for (QXObject* object : SceneFileReader(path).LoadInto(*context))
        if (object->ClassId() == QXClassIds::PatchMesh)
            loaded = static_cast<RQXPatchMesh*>(object);
    ASSERT_NE(loaded, nullptr);
    // The original needs its surface too, as its vertices are what the loaded mesh and the copy
    // are compared with.
    mesh->TessellatePatches();
    auto* const copy = static_cast<RQXPatchMesh*>(context->CopyObject(mesh));
    ASSERT_NE(copy, nullptr);
    for (RQXPatchMesh* const other : {loaded, copy}) {
        EXPECT_EQ(other->GetLitMode(), QXLitMode::Prelit);
        // Compared by name, because loading makes new material objects.
        EXPECT_STREQ(other->GetPatchMaterial(1)->GetName(), "Stone");
        EXPECT_STREQ(other->GetChannelMaterial(0)->GetName(), "Shadow");
        EXPECT_EQ(other->GetChannelDestBlend(0), +QXBlendFactor::One);
        ASSERT_EQ(other->GetVertexCount(), mesh->GetVertexCount());
        for (int i = 0; i < mesh->GetVertexCount(); ++i) {
            EXPECT_EQ(other->GetPositionArray()[i], mesh->GetPositionArray()[i]);
            EXPECT_EQ(other->GetUVArray(-1)[i], mesh->GetUVArray(-1)[i]);
            EXPECT_EQ(other->GetUVArray(0)[i], mesh->GetUVArray(0)[i]);
        }
        ExpectWholeRow(*other);
    }
}

TEST_F(PatchMeshTest, LoadsTheOlderLayout)
{
    RQXPatchMesh* const source = CreatePatches({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1, 2, 3}});
    QXMaterial* const common = CreateMaterial();
    const std::unique_ptr<QXChunk> chunk = MakeChunk(10, [&](QXChunk& out) {
        out.BeginSection(0x1000000);
        out.PutDword(QXPatchFlags::Tessellated);
        out.PutObject(common);
        out.PutInt(1);
        const int pointCount = source->GetDeformVertexCount();
        out.PutInt(source->GetVectorCount());
        out.PutInt(12 * pointCount);
        out.PutInt(pointCount);
        // The points run on from the corners into the handles, which follow them in the same
        // array.
        for (int i = 0; i < pointCount; ++i)
            out.PutVec3(source->GetVertexPointArray()[i]);
        // Here each number takes a whole word, where the layout tested above packs two into one.
        const auto put = [&](const auto& numbers) {
            for (const int number : numbers)
                out.PutInt(number);
        };
        const QXPatch& patch = source->GetPatchArray()[0];
        // One patch takes 22 words, 88 bytes: the type, 4 corners, 8 handles, 4 interiors, the -1
        // and 4 edges.
        put(std::vector<int>{88, 1, 4});
        put(patch.vertices);
        put(patch.vectors);
        put(patch.interiors);
        out.PutInt(-1);
        put(patch.edges);
        // Four edges of six words each are 96 bytes. The -1 at the end of an edge must come back
        // as NoPatch.
        put(std::vector<int>{96, 4});
        for (const QXPatchEdge& edge : source->GetEdgeArray())
            put(std::vector<int>{edge.firstVertex, edge.firstVector, edge.secondVector, edge.secondVertex, 0,
                                 -1});
        // One texture patch of 16 bytes whose four corners all name texture vertex 0, then that
        // single vertex in 8 bytes. This is why vertex 3 has the coordinates 0.5 and 0.25 below.
        put(std::vector<int>{16, 1, 0, 0, 0, 0, 8, 1});
        out.PutFloat(0.5f);
        out.PutFloat(0.25f);
        out.BeginSection(0x2000000);
        // Eight bytes with two words: 6 goes to the patch, and 7 has no patch to go to and must be
        // passed over.
        put(std::vector<int>{8, 2, 6, 7}); // one more than there are patches
    });
    auto* const mesh = Create<RQXPatchMesh>(QXClassIds::PatchMesh);
    EXPECT_EQ(mesh->LoadState(chunk.get(), nullptr), 0);
    EXPECT_EQ(mesh->GetFaceCount(), 8);
    EXPECT_NEAR(SignedArea(*mesh), 1.0f, 1e-5f);
    EXPECT_EQ(mesh->GetPatchMaterial(0), common);
    EXPECT_EQ(mesh->GetPatchWord(0), 6u);
    EXPECT_EQ(mesh->GetUVArray(-1)[3], (JxVec2{0.5f, 0.25f}));
    QXPatchEdge edge;
    mesh->GetEdge(3, edge);
    EXPECT_EQ(edge.secondPatch, QXPatchEdge::NoPatch);

    // A state without any section is reported on the console but isn't an error, and the patch
    // loaded before stays.
    const std::unique_ptr<QXChunk> none = MakeChunk(10, [](QXChunk&) {});
    EXPECT_EQ(mesh->LoadState(none.get(), nullptr), 0);
    EXPECT_NE(console.find("Obsolete version of PatchMesh format"), std::string::npos);
    EXPECT_EQ(mesh->GetPatchCount(), 1);
}

TEST_F(PatchMeshTest, DamagedStatesHurtNothing)
{
    RQXPatchMesh* const mesh = CreateRow();
    AddUVs(*mesh, -1, true);
    mesh->SetIterationCount(2);
    std::vector<std::uint32_t> words = SectionOf(*mesh->SaveState(nullptr, WholeState), PatchSection);
    std::mt19937 random(1);
    for (int round = 0; round < 2000; ++round) {
        std::vector<std::uint32_t> damaged = words;
        // The shift by 0 to 31 bits gives numbers of all sizes. Small ones can pass for counts and
        // indices and so get further into the loading than large ones.
        for (int i = 0; i < 3; ++i)
            damaged[random() % damaged.size()] = random() >> (random() % 32);
        // About half of the rounds also lose words at the end; at least one word is left.
        damaged.resize(damaged.size() - random() % 2 * (random() % damaged.size()));
        const std::unique_ptr<QXChunk> chunk = MakeChunk(10, [&](QXChunk& out) {
            out.BeginSection(PatchSection);
            for (const std::uint32_t word : damaged)
                out.PutDword(word);
        });
        auto* const loaded = Create<RQXPatchMesh>(QXClassIds::PatchMesh);
        // The result isn't looked at, since a damaged state may load or fail. What counts is that
        // this call and the ones after it, which work with whatever was loaded, come to an end
        // without a crash.
        loaded->LoadState(chunk.get(), nullptr);
        loaded->GetMaterialCount();
        loaded->LoadVertices(chunk.get());
        loaded->TessellatePatches();
        context->DestroyObject(loaded);
    }
}
