/*
 * Checks how a mesh turns face windings and smoothing groups into vertex normals, and how patches
 * come to share edges. The mesh tests fill in vertices and faces by hand, call BuildNormals and
 * read the result through RenderVertexAt or normalSpec.
 */
#include "platform/host/HostGeometry.h"

#include <gtest/gtest.h>

#include <cmath>

/// Two triangles that meet at the edge from (0, 0, 0) to (0, 1, 0), one lying, one standing.
static Mesh Corner(std::uint32_t lyingGroups, std::uint32_t standingGroups)
{
    Mesh mesh;
    mesh.vertices = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {0, 0, 1}};
    // Wound so that the lying face has the normal (0, 0, 1) and the standing one (1, 0, 0). Both
    // use vertices 0 and 1.
    mesh.faces = {{{0, 2, 1}, lyingGroups}, {{0, 1, 3}, standingGroups}};
    return mesh;
}

TEST(HostGeometry, SmoothingGroupsDecideOnTheNormals)
{
    // Groups are bit masks, and faces with a common bit share a normal: 3 and 2 meet in one bit
    // and give the normalized (1, 0, 1), while 1 and 2 keep two normals. A face without groups
    // adds none here.
    struct Case
    {
        std::uint32_t lying;
        std::uint32_t standing;
        std::size_t normals;
        Point3 first;
    } cases[] = {{1, 1, 1, Point3{1, 0, 1}.Normalized()},
                 {1, 2, 2, {0, 0, 1}},
                 {3, 2, 1, Point3{1, 0, 1}.Normalized()},
                 {1, 0, 1, {0, 0, 1}},
                 {0, 0, 0, {}}};
    for (const Case& one : cases) {
        SCOPED_TRACE(std::to_string(one.lying) + " and " + std::to_string(one.standing));
        Mesh mesh = Corner(one.lying, one.standing);
        mesh.BuildNormals();
        RenderVertex shared = mesh.RenderVertexAt(0);
        ASSERT_EQ(shared.normals.size(), one.normals);
        EXPECT_EQ(shared.flags & RenderVertex::CountMask, one.normals);
        if (one.normals > 0) {
            EXPECT_NEAR((shared.normals[0].normal - one.first).Length(), 0, 1e-6f);
        }
    }
}

TEST(HostGeometry, LateFaceJoinsTheGroupsItTouches)
{
    // Three sides of a box corner: the third belongs to the groups of both others.
    Mesh mesh;
    mesh.vertices = {{0, 0, 0}, {-1, 0, 0}, {0, -1, 0}, {0, 0, -1}};
    // The first two faces have no bit in common and need a normal each; the third, with mask 3,
    // must merge both into one.
    mesh.faces = {{{0, 1, 2}, 1}, {{0, 2, 3}, 2}, {{0, 3, 1}, 3}};
    mesh.BuildNormals();
    RenderVertex vertex = mesh.RenderVertexAt(0);
    ASSERT_EQ(vertex.normals.size(), 1u);
    EXPECT_EQ(vertex.normals[0].smoothingGroups, 3u);
    EXPECT_NEAR((vertex.normals[0].normal - Point3{1, 1, 1}.Normalized()).Length(), 0, 1e-6f);
}

TEST(HostGeometry, SpecifiedNormalsStandBesideBuiltOnes)
{
    Mesh mesh = Corner(1, 1);
    EXPECT_FALSE(mesh.normalSpec.AnySpecified());
    // Corner 2 of face 1 is vertex 3. This sets one corner, while the entry below is kept by
    // vertex.
    mesh.normalSpec.Specify(1, 2, {0, 1, 0});
    mesh.specifiedVertexNormals[1] = {0, -1, 0};
    mesh.BuildNormals();
    mesh.normalSpec.Build(mesh);
    EXPECT_EQ(mesh.normalSpec.Normal(1, 2), (Point3{0, 1, 0}));
    EXPECT_EQ(mesh.normalSpec.Normal(1, 1), (Point3{0, -1, 0}));
    EXPECT_NEAR((mesh.normalSpec.Normal(0, 0) - Point3{1, 0, 1}.Normalized()).Length(), 0, 1e-6f);
    EXPECT_NE(mesh.RenderVertexAt(1).flags & RenderVertex::SpecifiedNormal, 0u);
}

TEST(HostGeometry, PatchesShareTheEdgesBetweenThem)
{
    // A square and a triangle side by side; the triangle runs along the shared side the other way.
    PatchMesh mesh;
    mesh.patches.resize(2);
    mesh.patches[0].vertices = {0, 1, 2, 3};
    mesh.patches[0].vectors = {0, 1, 2, 3, 4, 5, 6, 7};
    mesh.patches[1].type = 3;
    mesh.patches[1].vertices = {2, 1, 4};
    // Vectors go in pairs along the sides: 3, 2 is the square's pair 2, 3 read backwards. Of 4 + 3
    // sides one is shared, which leaves 6 edges.
    mesh.patches[1].vectors = {3, 2, 8, 9, 10, 11};
    mesh.BuildEdges();
    ASSERT_EQ(mesh.edges.size(), 6u);
    EXPECT_EQ(mesh.patches[1].edges[0], mesh.patches[0].edges[1]);
    EXPECT_EQ(mesh.edges[1].patches, (std::vector<int>{0, 1}));
    EXPECT_EQ(mesh.edges[0].patches, (std::vector<int>{0}));
}
