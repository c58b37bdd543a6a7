/*
 * Checks which points of a cloud are found by boxes, spheres, cones, meshes and rays, mostly
 * against a plain look at the stored points. The fixture fills a cloud with random points and
 * reads back the places it holds. A test then runs a query that writes into the shared selection
 * and hands the same shape as a predicate to ExpectSelected, which compares indices and the
 * returned count. The places are in the cloud's own frame, so tests that move the cloud have to
 * convert them.
 */
#include "behavior/scenes/QXGroup.h"
#include "entities/pointcloud/RQX3dPointCloud.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/mesh/QXMesh.h"
#include "tests/support/RenderEngineTest.h"

#include <cmath>
#include <functional>
#include <random>
#include <set>

namespace {
class CloudSelections : public RenderEngineTest
{
protected:
    CloudSelections()
    {
        std::mt19937 random(3);
        std::uniform_real_distribution<float> coordinate(-10.0f, 10.0f);
        std::vector<JxVec3> positions(Points);
        for (JxVec3& position : positions)
            position = {coordinate(random), coordinate(random), coordinate(random)};
        cloud = Create<RQX3dPointCloud>(QXClassIds::PointCloud, "Scan");
        JxVec3 precision;
        cloud->BuildFromArrays(Points, positions.data(), nullptr, nullptr, nullptr, precision);
        // The places come from the cloud and not from positions, so the comparisons use the
        // coordinates and indices that the cloud itself gives out.
        CloudIterator* const iterator = cloud->MakeIterator();
        while (iterator->NextPoint())
            places[iterator->GetPointIndex()] = iterator->GetPointPosition();
        selection = cloud->AddSelection("Found", Points);
    }

    /// Compares with a look at every point.
    void ExpectSelected(int added, const std::function<bool(const JxVec3&)>& isInside)
    {
        // Sets leave the order of the results free. A point found twice would vanish in the set,
        // but the returned count below would then be too high.
        std::set<int> expected, found;
        for (const auto& [index, place] : places) {
            if (isInside(place))
                expected.insert(index);
        }
        for (int i = 0; i < selection->GetCount(); ++i)
            found.insert(selection->GetPointIndex(i));
        EXPECT_GT(expected.size(), 10u);
        EXPECT_EQ(found, expected);
        EXPECT_EQ(added, static_cast<int>(expected.size()));
    }

    /// From -1 to 1, with its faces turned outward.
    RQX3dEntity* CreateCube()
    {
        auto* const mesh = Create<QXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(8);
        for (int i = 0; i < 8; ++i)
            mesh->SetVertexPosition(i, {i & 1 ? 1.0f : -1.0f, i & 2 ? 1.0f : -1.0f, i & 4 ? 1.0f : -1.0f});
        // Two triangles for each side. The order of the corners sets the normal: for 0, 4, 6 the
        // edges (0, 0, 2) and (0, 2, 2) have the cross product (-4, 0, 0), which points out of the
        // side at x = -1.
        constexpr int faces[][3] = {{0, 4, 6}, {0, 6, 2}, {1, 3, 7}, {1, 7, 5}, {0, 1, 5}, {0, 5, 4},
                                    {2, 6, 7}, {2, 7, 3}, {0, 2, 3}, {0, 3, 1}, {4, 5, 7}, {4, 7, 6}};
        mesh->SetFaceCount(std::size(faces));
        for (int i = 0; i < mesh->GetFaceCount(); ++i)
            mesh->SetFaceVertexIndices(i, faces[i][0], faces[i][1], faces[i][2]);
        mesh->BuildFaceNormals();
        RQX3dEntity* const entity = CreateEntity();
        entity->SelectMesh(mesh);
        return entity;
    }

    static constexpr int Points = 4000;
    RQX3dPointCloud* cloud;
    CloudSelection* selection;
    std::map<int, JxVec3> places;
};

TEST_F(CloudSelections, ShapesFindTheirPoints)
{
    const JxBox box{{4.0f, 3.0f, 9.0f}, {-6.0f, -2.0f, 0.0f}};
    ExpectSelected(cloud->SelectInBox(box, selection, true),
                   [&](const JxVec3& place) { return box.ContainsPoint(place); });

    const JxSphere sphere{{1.0f, 2.0f, 3.0f}, 6.0f};
    ExpectSelected(cloud->SelectInSphere(sphere, selection, true),
                   [&](const JxVec3& place) { return JxLengthVec3(place - sphere.center) <= sphere.radius; });

    // Used in two parts of an axis it gives a length of 1, turned by 45 degrees about z. The third
    // axis stays z itself, so the predicate can use offset.z.
    const float half = std::sqrt(0.5f);
    const JxOrientedBox turned{{1.0f, 0.0f, 0.0f},
                               {{half, half, 0.0f}, {-half, half, 0.0f}, {0.0f, 0.0f, 1.0f}},
                               {6.0f, 2.0f, 4.0f}};
    ExpectSelected(cloud->SelectInOrientedBox(turned, selection, true), [&](const JxVec3& place) {
        const JxVec3 offset = place - turned.center;
        return std::abs(JxDotVec3(offset, turned.axes[0])) <= 6.0f &&
               std::abs(JxDotVec3(offset, turned.axes[1])) <= 2.0f && std::abs(offset.z) <= 4.0f;
    });

    std::mt19937 random(5);
    std::uniform_real_distribution<float> number(-1.0f, 1.0f);
    for (int round = 0; round < 100; ++round) {
        SCOPED_TRACE(round);
        // Between 0.3 and 1.5 radians, below a right angle, so the cosine stays positive and the
        // predicate may compare squares.
        const float halfAngle = 0.9f + 0.6f * number(random);
        const JxVec3 axis = JxNormalizeVec3({number(random), number(random), number(random)});
        const JxCone cone{axis * -6.0f, axis, std::cos(halfAngle), std::sin(halfAngle)};
        ExpectSelected(cloud->SelectInCone(cone, selection, true), [&](const JxVec3& place) {
            const JxVec3 offset = place - cone.apex;
            const float along = JxDotVec3(offset, cone.axis);
            // Compares along / length with the cosine without taking a root. Squaring loses the
            // sign, so along > 0 keeps out the mirrored cone behind the apex. With along 4 and
            // length 5, a cosine of 0.6 gives 16 > 9, inside; 0.9 gives 16 < 20.25, outside.
            return along > 0.0f && along * along > JxDotVec3(offset, offset) * cone.cosine * cone.cosine;
        });
    }
}

TEST_F(CloudSelections, QueriesReplaceOrAdd)
{
    const JxBox box{{4.0f, 3.0f, 9.0f}, {-6.0f, -2.0f, 0.0f}};
    const int count = cloud->SelectInBox(box, selection, true);
    EXPECT_EQ(cloud->SelectInBox(box, selection, true), count);
    EXPECT_EQ(cloud->SelectInBox(box, selection, false), count);
    EXPECT_EQ(selection->GetCount(), 2 * count);
    EXPECT_EQ(cloud->SelectInBox(box, selection, true), count); // not the doubled points
    selection->Empty();
    EXPECT_EQ(cloud->SelectInBox(box, selection, true), count);
    // The whole cloud matches now, but the count returned is that of the points that found room.
    selection->SetCapacity(5);
    EXPECT_EQ(cloud->SelectInBox(cloud->GetBox(true), selection, true), 5);
    EXPECT_EQ(cloud->SelectInBox(box, nullptr, true), 0);

    cloud->RemoveSelection(nullptr);
    EXPECT_EQ(cloud->GetSelectionCount(), 1);
    cloud->RemoveSelectionByName("Found");
    EXPECT_EQ(cloud->GetSelectionCount(), 0);
}

TEST_F(CloudSelections, MeshesFindThePointsInThem)
{
    cloud->SetLocation({1.0f, 0.0f, 0.0f});
    RQX3dEntity* const cube = CreateCube();
    cube->SetScaling({6.0f, 2.0f, 3.0f});
    cube->RotateAround(JxAxisY, 0.5f);
    // Asks in the cube's frame, where it reaches from -1 to 1 whatever its scaling. The frame is
    // read at each call, so the changes to the cube further down count too.
    const auto isInside = [&](const JxVec3& place) {
        JxVec3 local;
        cube->PointFromFrame(local, place, cloud);
        return std::abs(local.x) <= 1.0f && std::abs(local.y) <= 1.0f && std::abs(local.z) <= 1.0f;
    };
    ExpectSelected(cloud->SelectInEntity(cube, selection, true), isInside);
    cloud->SetScaling({1.0f, 3.0f, 1.0f}); // in its frame the cube's sides stand at other angles now
    cube->SetScaling({6.0f, 12.0f, 3.0f});
    cube->RotateAround(JxAxisX, 0.7f);
    ExpectSelected(cloud->SelectInEntity(cube, selection, true), isInside);

    // This cube is too far away to hold a point, so the group must find just what the other cube
    // does.
    RQX3dEntity* const farAway = CreateCube();
    farAway->SetLocation({100.0f, 0.0f, 0.0f});
    auto* const group = Create<QXGroup>(QXClassIds::Group);
    group->AddObject(farAway);
    group->AddObject(cube);
    ExpectSelected(cloud->SelectInGroup(group, selection, true), isInside);
    EXPECT_EQ(cloud->SelectInEntity(CreateEntity(), selection, true), 0);

    const FakeRenderContext view(*manager, context); // skins ask for one
    RQX3dEntity* const skinned = CreateCube();
    HangOnBone(*skinned, cube);
    // A negative scaling mirrors the mesh and turns its faces inward, but what lies inside stays
    // the same.
    cube->SetScaling({-6.0f, 12.0f, 3.0f});
    ExpectSelected(cloud->SelectInEntity(skinned, selection, true), isInside);
}

TEST_F(CloudSelections, RaysFindTheNearestPoint)
{
    cloud->SetLocation({0.0f, 0.0f, 50.0f});
    cloud->SetScaling({2.0f, 2.0f, 2.0f});
    // In the cloud's own units: the search below compares it with unscaled places, though the
    // cloud is twice as large in the world.
    cloud->SetPickTolerance(0.5f);
    int nearest = -1;
    for (const auto& [index, place] : places) {
        // The test for nearest < 0 has to come first, since places[-1] would add an entry to the
        // map.
        if (std::hypot(place.x, place.y) < 0.5f && (nearest < 0 || place.z < places[nearest].z))
            nearest = index;
    }
    QXRayHit hit;
    ASSERT_EQ(cloud->IntersectRay(JxZeroVec3, {0.0f, 0.0f, 4.0f}, &hit), 1);
    EXPECT_EQ(hit.entity, cloud);
    EXPECT_EQ(hit.point, places[nearest]);
    JxVec3 world;
    cloud->PointToFrame(world, places[nearest]);
    EXPECT_NEAR(hit.distance, JxLengthVec3(world), 1e-3f);
    EXPECT_EQ(cloud->IntersectRay(JxZeroVec3, {0.0f, 0.0f, 4.0f}, nullptr, nullptr, QXRayFlags::Segment), 0);
    EXPECT_EQ(cloud->IntersectRay(JxZeroVec3, {0.0f, 4.0f, 0.0f}, nullptr), 0);

    // What a plane of the world cuts away is out of the way.
    cloud->SetClipPlaneCount(1);
    // The plane stands 0.01 behind the nearest point and keeps the side its normal points to, so a
    // point farther back has to be found.
    cloud->SetClipPlane(0, JxPlane::FromNormalAndPoint(JxAxisZ, world + JxVec3{0.0f, 0.0f, 0.01f}));
    ASSERT_EQ(cloud->IntersectRay(JxZeroVec3, {0.0f, 0.0f, 4.0f}, &hit), 1);
    EXPECT_GT(hit.point.z, places[nearest].z);
    cloud->SetClipPlaneCount(0);

    struct View : FakeRenderContext
    {
        using FakeRenderContext::FakeRenderContext;
        // Puts a screen point at depth 1, so {9, 0} becomes (9, 0, 1).
        bool ScreenToViewpoint(const JxVec2& point, JxVec3& out, bool) const override
        {
            out = {point.x, point.y, 1.0f};
            return true;
        }
    };
    View view(*manager);
    view.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                         JxMat4::MakeProjection(1.0f, 1.0f, 1.0f, 100.0f));
    ASSERT_EQ(cloud->SelectAtScreenPoint(&view, {0.0f, 0.0f}, selection, true), 1);
    EXPECT_EQ(selection->GetPointIndex(0), nearest);
    // The ray from the eye through (9, 0, 1) is at x = 270 when it reaches z = 30, far beside the
    // cloud.
    EXPECT_EQ(cloud->SelectAtScreenPoint(&view, {9.0f, 0.0f}, selection, true), 0);
    // In a parallel view, places beside each other are seen along the same direction.
    view.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                         JxMat4::MakeOrthoProjection(1.0f, 1.0f, 1.0f, 100.0f));
    // The ray now runs along z at x = 9, which is 4.5 in the cloud's units and so within it.
    EXPECT_EQ(cloud->SelectAtScreenPoint(&view, {9.0f, 0.0f}, selection, true), 1);
}
} // namespace
