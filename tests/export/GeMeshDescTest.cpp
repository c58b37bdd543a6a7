/*
 * Tests how a mesh description with separate lists of points, normals, colours and texture
 * coordinates is built into vertices. Each list has faces of its own that index it by corner, and
 * corners with equal values in all lists share one vertex. Further tests cover lists that are
 * incomplete, faces that point nowhere, blend shapes that follow the built vertices, and
 * refreshing vertices after points or normals have changed.
 */
#include "export/GeMeshDesc.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <tuple>
#include <vector>

namespace {
// Tuples bring the equality and the order that the set of combinations needs, and both treat -0
// and 0 as the same.
auto Values(const JxVec3& v)
{
    return std::tuple(v.x, v.y, v.z);
}

/// Two triangles over four points, with a normal for each corner of each.
GeMeshDesc Quad()
{
    // Points 0 and 2 belong to both faces. With a different normal for each face they are needed
    // twice, which makes 6 vertices; without normals there are 4.
    GeMeshDesc mesh;
    for (const JxVec3& point : {JxVec3{0, 0, 0}, JxVec3{1, 0, 0}, JxVec3{1, 1, 0}, JxVec3{0, 1, 0}})
        mesh.points.PushBack(point);
    mesh.AddFace(0, 1, 2, nullptr);
    mesh.AddFace(0, 2, 3, nullptr);
    for (const JxVec3& normal : {JxVec3{0, 0, 1}, JxVec3{0, 1, 0}})
        mesh.normals.PushBack(normal);
    mesh.AddNormalFace(0, 0, 0);
    mesh.AddNormalFace(1, 1, 1);
    return mesh;
}
} // namespace

TEST(GeMeshDesc, MakesOneVertexForEachCombinationOfValues)
{
    std::mt19937 random(7);
    const auto below = [&](int count) { return static_cast<int>(random() % count); };
    // So few values make many corners coincide. -0 and 0 differ in their bits but are equal, so
    // they have to end up in the same vertex.
    const auto any = [&] { return std::vector<float>{-0.0f, 0.0f, 1.0f, 0.25f}[below(4)]; };

    GeMeshDesc mesh;
    constexpr int pointCount = 20;
    constexpr int valueCount = 40;
    // The index in z keeps any two points from being equal.
    for (int i = 0; i < pointCount; ++i)
        mesh.points.PushBack({any(), any(), static_cast<float>(i)});
    for (int i = 0; i < valueCount; ++i) {
        mesh.normals.PushBack({any(), any(), 0.0f});
        mesh.colors.PushBack({any(), 0.0f, 0.0f, any()});
        mesh.AddUV(any(), any(), 0);
        mesh.AddUV({any(), 1.0f, any(), any()}, 1); // only the first two are compared
    }
    for (int face = 0; face < 2000; ++face) {
        mesh.AddFace(below(pointCount), below(pointCount), below(pointCount), nullptr);
        mesh.AddNormalFace(below(valueCount), below(valueCount), below(valueCount));
        mesh.AddColorFace(below(valueCount), below(valueCount), below(valueCount));
        mesh.AddChannelFace(below(valueCount), below(valueCount), below(valueCount), 0);
        mesh.AddChannelFace(below(valueCount), below(valueCount), below(valueCount), 1);
    }
    ASSERT_TRUE(mesh.BuildVertices());
    ASSERT_EQ(mesh.activeChannels, 2);

    const auto key = [](const JxVec3& point, const JxVec3& normal, const JxColor& color, const JxVec4& uv0,
                        const JxVec4& uv1) {
        return std::tuple(Values(point), Values(normal), color.r, color.a, uv0.x, uv0.y, uv1.x);
    };
    std::set<decltype(key({}, {}, {}, {}, {}))> combinations;
    for (int face = 0; face < mesh.faces.Count(); ++face) {
        for (int corner = 0; corner < 3; ++corner) {
            const auto expected =
                key(mesh.points[mesh.faces[face].corners[corner]],
                    mesh.normals[mesh.normalFaces[face][corner]], mesh.colors[mesh.colorFaces[face][corner]],
                    mesh.uvs[0][mesh.uvFaces[0][face][corner]], mesh.uvs[1][mesh.uvFaces[1][face][corner]]);
            const GeVertex& vertex = mesh.vertices[mesh.builtFaces[face].corners[corner]];
            ASSERT_EQ(key(vertex.position, vertex.normal, mesh.VertexColor(vertex), mesh.VertexUV(vertex, 0),
                          mesh.VertexUV(vertex, 1)),
                      expected);
            combinations.insert(expected);
        }
    }
    // The check in the loop shows that no different corners were merged; the equal count shows
    // that no vertex was made twice.
    EXPECT_EQ(mesh.vertices.Count(), static_cast<int>(combinations.size()));
}

TEST(GeMeshDesc, TakesNormalsByCornerOrByPointAndOnlyWhenThereAreEnough)
{
    struct Case
    {
        const char* what;
        int normalCount;
        std::vector<GeCorners> corners;
        bool expand;
        int vertexCount;
        std::vector<int> normalIndexes; // of the first three vertices
    };
    const GeCorners flat0{0, 0, 0};
    const GeCorners flat1{1, 1, 1};
    // Normals go by corner if expansion is on, each face has normal corners and these are all
    // valid. Otherwise they go by point, if there is one for each of the 4 points, and failing
    // that there are none, shown as -1. So the index 4 among 4 normals falls back to points, while
    // -1 among 2 normals leaves nothing.
    const Case cases[] = {
        {"by corner", 2, {flat0, flat1}, true, 6, {0, 0, 0}},
        {"by point", 4, {}, true, 4, {0, 1, 2}},
        {"too few", 3, {}, true, 4, {-1, -1, -1}},
        {"a face is missing", 4, {flat0}, true, 4, {0, 1, 2}},
        {"a value is missing", 4, {flat0, {1, 4, 1}}, true, 4, {0, 1, 2}},
        {"a negative index", 2, {flat0, {1, -1, 1}}, true, 4, {-1, -1, -1}},
        {"not expanded", 4, {flat0, flat1}, false, 4, {0, 1, 2}},
        {"not expanded, too few", 2, {flat0, flat1}, false, 4, {-1, -1, -1}},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        GeMeshDesc mesh = Quad();
        mesh.normals.Clear();
        for (int i = 0; i < test.normalCount; ++i)
            mesh.normals.PushBack({static_cast<float>(i), 0.0f, 1.0f});
        mesh.normalFaces.Clear();
        for (const GeCorners& corners : test.corners)
            mesh.normalFaces.PushBack(corners);

        ASSERT_TRUE(mesh.BuildVertices(test.expand));
        ASSERT_EQ(mesh.vertices.Count(), test.vertexCount);
        for (int i = 0; i < 3; ++i) {
            const int expected = test.normalIndexes[i];
            EXPECT_EQ(mesh.vertices[i].normalIndex, expected);
            EXPECT_EQ(mesh.vertices[i].normal, expected < 0 ? JxVec3{} : mesh.normals[expected]);
        }
    }
}

TEST(GeMeshDesc, BuildsTheChannelsUpToTheFirstEmptyOne)
{
    const auto activeChannels = [](std::vector<int> valueCounts) {
        GeMeshDesc mesh = Quad();
        for (int channel = 0; channel < static_cast<int>(valueCounts.size()); ++channel) {
            for (int i = 0; i < valueCounts[channel]; ++i)
                mesh.AddUV(0.5f, 0.5f, channel);
        }
        mesh.BuildVertices();
        return mesh.activeChannels;
    };
    // Without faces for the coordinates a channel goes by point and needs 4 values. An empty
    // channel ends the list, so {4, 4, 0, 4} gives 2, but one with 3 values discards the channels
    // before it too.
    EXPECT_EQ(activeChannels({4, 4, 0, 4}), 2);
    EXPECT_EQ(activeChannels({0, 4}), 0);
    EXPECT_EQ(activeChannels({4, 3, 4}), 0) << "a channel without a value for each point";
    EXPECT_EQ(activeChannels({4, 4, 4, 4, 4, 4, 4, 4}), 8);
}

TEST(GeMeshDesc, BuildsNothingFromFacesWithoutPoints)
{
    GeMeshDesc mesh = Quad();
    // Built once with success, so that the failures below have old vertices and faces to clear
    // away.
    ASSERT_TRUE(mesh.BuildVertices());
    // The valid points are 0 to 3; these are the nearest indexes on either side.
    for (const int missing : {4, -1}) {
        mesh.faces[1].corners[2] = missing;
        EXPECT_FALSE(mesh.BuildVertices());
        EXPECT_TRUE(mesh.vertices.IsEmpty());
        EXPECT_TRUE(mesh.builtFaces.IsEmpty());
    }
    mesh.faces.Clear();
    EXPECT_FALSE(mesh.BuildVertices());
    EXPECT_FALSE(mesh.RefreshVertices());
}

TEST(GeMeshDesc, MovesEachVertexOnceForEachTarget)
{
    GeMeshDesc mesh = Quad();
    mesh.normalFaces.Clear();
    mesh.normals.Clear(); // both faces share the vertices of points 0 and 2

    GeBlendShape shape;
    shape.weightIndex = 3;
    shape.peakWeight = 0.5f;
    GeBlendShapeDelta delta;
    delta.face = 0;
    delta.positions[0] = {0, 0, 1};
    delta.normals[1] = {0, 1, 0};
    shape.deltas.PushBack(delta);
    delta.face = 2; // doesn't exist
    shape.deltas.PushBack(delta);
    // The corners of face 1 are points 0, 2 and 3. Vertex 0 has been moved by face 0 already and
    // keeps that move of 1, neither replaced by 2 nor added up to 3. Vertex 2 gets no change and
    // so no delta, which leaves vertices 0, 1 and 3.
    delta.face = 1;
    delta.positions[0] = {0, 0, 2};
    delta.normals[1] = {};
    delta.positions[2] = {0, 0, 3};
    shape.deltas.PushBack(delta);
    mesh.AddBlendShape(shape);
    // The same shape again: what was noted as moved for the first target must not hold back the
    // second.
    mesh.AddBlendShape(shape);

    ASSERT_TRUE(mesh.BuildVertices());
    ASSERT_EQ(mesh.builtBlendShapes.Count(), 2);
    for (const QXBlendShapeTarget& target : mesh.builtBlendShapes) {
        EXPECT_EQ(target.weightIndex, 3);
        EXPECT_EQ(target.peakWeight, 0.5f);
        ASSERT_EQ(target.deltas.Count(), 3);
        EXPECT_EQ(target.deltas[0].vertex, 0);
        EXPECT_EQ(target.deltas[0].position, (JxVec3{0, 0, 1}));
        EXPECT_EQ(target.deltas[1].vertex, 1);
        EXPECT_EQ(target.deltas[1].normal, (JxVec3{0, 1, 0}));
        EXPECT_EQ(target.deltas[2].vertex, 3);
    }
}

TEST(GeMeshDesc, FollowsItsPointsAndNormalsThroughAnAnimation)
{
    GeMeshDesc mesh = Quad();
    ASSERT_TRUE(mesh.BuildVertices());
    for (JxVec3& point : mesh.points)
        point.z = 5.0f;
    mesh.normals[1] = {1, 0, 0};
    ASSERT_TRUE(mesh.RefreshVertices());
    // The last corner of face 1, point 3 with normal 1. The reference is used again after the next
    // refresh, which relies on the vertices being updated in place.
    const GeVertex& last = mesh.vertices.Back();
    EXPECT_EQ(last.position, (JxVec3{0, 1, 5}));
    EXPECT_EQ(last.normal, (JxVec3{1, 0, 0}));

    // An unlit mesh has no use for new normals, so a refresh leaves the old one in the vertex.
    mesh.unlit = true;
    mesh.normals[1] = {0, 0, 1};
    ASSERT_TRUE(mesh.RefreshVertices());
    EXPECT_EQ(last.normal, (JxVec3{1, 0, 0}));
}
