/*
 * Finds the points of a cloud that lie in a shape, inside a mesh or close to a ray, and keeps the
 * named selections that receive them. The searches walk the tree from its root and hand down each
 * node's cell, since a point's position can be told only from its word and its cell. Whole cells
 * are dropped or taken where possible, so that single points are tested just near a boundary. All
 * tests but that of the clip planes run in the cloud's own frame, so meshes and rays are brought
 * there first. The Select methods stop adding once the selection is full.
 */
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXRenderContext.h"
#include "behavior/scenes/QXGroup.h"
#include "entities/pointcloud/RQX3dPointCloud.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "render/rasterizer/QXRasterizerContext.h"

#include <algorithm>
#include <cmath>

// Selections

CloudSelection* RQX3dPointCloud::AddSelection(const char* name, int capacity)
{
    // The cloud owns the selection on the heap, so the returned pointer stays valid while the
    // vector grows, until the selection is removed or a load replaces the list. Names aren't
    // checked for duplicates.
    return selections.emplace_back(std::make_unique<CloudSelection>(*this, name, capacity)).get();
}

int RQX3dPointCloud::GetSelectionCount() const
{
    return static_cast<int>(selections.size());
}

CloudSelection* RQX3dPointCloud::FindSelection(const char* name) const
{
    // With equal names, the one added first is found.
    for (const auto& selection : selections) {
        if (JxStringRef(selection->GetName()) == name)
            return selection.get();
    }
    return nullptr;
}

CloudSelection* RQX3dPointCloud::GetSelection(int index) const
{
    return index >= 0 && index < GetSelectionCount() ? selections[index].get() : nullptr;
}

void RQX3dPointCloud::RemoveSelectionByName(const char* name)
{
    // An unknown name passes null on, which matches no selection made by AddSelection, so nothing
    // is removed.
    RemoveSelection(FindSelection(name));
}

void RQX3dPointCloud::RemoveSelection(CloudSelection* selection)
{
    // Compares addresses, so a selection of another cloud is left alone. The match is destroyed
    // here, and pointers to it must not be used afterwards.
    std::erase_if(selections, [selection](const auto& owned) { return owned.get() == selection; });
}

// Points in a shape

namespace {
/// Adds points until the selection is full.
class Collector
{
public:
    // Both are held by reference, so a Collector must not outlive the query for which it is made.
    Collector(const CloudTree& tree, CloudSelection& selection) : tree(tree), selection(selection) {}

    template <class Shape>
    void CollectIn(const Shape& shape, const CloudNode& node, const CloudCell& cell)
    {
        if (selection.IsFull())
            return;
        // The place decides how much work a cell costs: one inside is taken without further tests,
        // one partly inside is opened, and any other is dropped with all that is below it.
        const CloudCellPlace place = shape.FindPlace(cell);
        if (place == CloudCellPlace::Inside)
            CollectAll(node, cell);
        else if (place == CloudCellPlace::Partly) {
            // The kind of node isn't checked here. The code counts on ForEachChild doing nothing
            // for a leaf, and on GetPoints being empty for a node with children.
            tree.ForEachChild(node, cell, [&](const CloudNode& child, const CloudCell& childCell) {
                CollectIn(shape, child, childCell);
            });
            CollectPoints(node, cell, [&](const JxVec3& position) { return shape.Contains(position); });
        }
    }

    // Goes down without asking the shape again, as the caller has found the whole cell to be
    // inside.
    void CollectAll(const CloudNode& node, const CloudCell& cell)
    {
        if (selection.IsFull())
            return;
        tree.ForEachChild(node, cell, [&](const CloudNode& child, const CloudCell& childCell) {
            CollectAll(child, childCell);
        });
        CollectPoints(node, cell, [](const JxVec3&) { return true; });
    }

    /// Those of a leaf that pass.
    template <class Test>
    void CollectPoints(const CloudNode& leaf, const CloudCell& cell, Test passes)
    {
        for (const CloudNode& point : tree.GetPoints(leaf)) {
            // The word means nothing without the cell of this very leaf, which is why each walk
            // computes the child's cell along with the child.
            const JxVec3 position = cell.GetPosition(point.word);
            // Fullness is looked at first, so a full selection skips the shape's test for the rest
            // of the leaf.
            if (!selection.IsFull() && passes(position))
                selection.Add(position, point.GetPointIndex());
        }
    }

    /// Points behind all planes, which are those that the cell above wasn't wholly behind. Cells beyond the
    /// box aren't looked at.
    void CollectBehind(const JxArray<JxPlane>& planes, const JxOrientedBox& box, const CloudNode& node,
                       const CloudCell& cell)
    {
        // The box is a cheap first test that drops cells before any plane is looked at. It isn't
        // applied to single points.
        const JxBox cellBox = cell.GetBox();
        if (selection.IsFull() || !JxBoxIntersectsOrientedBox(cellBox, box))
            return;
        JxArray<JxPlane> crossing;
        for (const JxPlane& plane : planes) {
            // Positive means that the cell is wholly in front of the plane, zero that the plane
            // cuts it, negative that it is wholly behind. Being in front of one plane is enough to
            // drop the cell.
            const float distance = plane.DistanceToBox(cellBox);
            if (distance > 0.0f)
                return;
            // Only the planes that cut this cell go down to its children. With the six planes of a
            // cube, a cell that is behind four and cut by two leaves two to test below.
            if (distance == 0.0f)
                crossing.PushBack(plane);
        }
        // No plane cuts the cell and none has it in front, so every point in it is behind all of
        // them.
        if (crossing.IsEmpty()) {
            CollectAll(node, cell);
            return;
        }
        tree.ForEachChild(node, cell, [&](const CloudNode& child, const CloudCell& childCell) {
            CollectBehind(crossing, box, child, childCell);
        });
        CollectPoints(node, cell, [&](const JxVec3& position) {
            // A point that lies exactly on a plane has distance 0 and counts as inside.
            return std::none_of(crossing.begin(), crossing.end(),
                                [&](const JxPlane& plane) { return plane.DistanceTo(position) > 0.0f; });
        });
    }

private:
    const CloudTree& tree;
    CloudSelection& selection;
};
} // namespace

// Common path of the shape queries. Shape has to offer FindPlace for cells and Contains for
// positions, both in the cloud's frame.
template <class Shape>
int RQX3dPointCloud::Select(const Shape& shape, CloudSelection* selection, bool replace)
{
    if (selection == nullptr || tree.IsEmpty())
        return 0;
    // When BeginQuery declines, the tree isn't walked, and the result is all that the selection
    // holds rather than what was added.
    if (!selection->BeginQuery(shape, replace))
        return selection->GetCount();
    // Counted after BeginQuery, so that whatever replace has done to the old content is already
    // included. Going from 10 to 25 points returns 15.
    const int before = selection->GetCount();
    Collector(tree, *selection).CollectIn(shape, tree.GetRoot(), tree.GetRootCell());
    return selection->GetCount() - before;
}

int RQX3dPointCloud::SelectInBox(const JxBox& box, CloudSelection* selection, bool replace)
{
    return Select(CloudBoxShape{box}, selection, replace);
}

int RQX3dPointCloud::SelectInOrientedBox(const JxOrientedBox& box, CloudSelection* selection, bool replace)
{
    return Select(CloudOrientedBoxShape{box}, selection, replace);
}

int RQX3dPointCloud::SelectInSphere(const JxSphere& sphere, CloudSelection* selection, bool replace)
{
    return Select(CloudSphereShape{sphere}, selection, replace);
}

int RQX3dPointCloud::SelectInCone(const JxCone& cone, CloudSelection* selection, bool replace)
{
    return Select(CloudConeShape{cone}, selection, replace);
}

// Points in a mesh

namespace {
/// Around the box in the frame to which the matrix leads, where its sides may no longer stand at right
/// angles.
JxOrientedBox TransformBox(const JxBox& box, const JxMat4& matrix)
{
    const JxVec3 half = box.HalfSize();
    // The rows of the matrix are the images of the box's axes, so these are its three half sides
    // in the new frame.
    const JxVec3 sides[] = {matrix.GetRow(0) * half.x, matrix.GetRow(1) * half.y, matrix.GetRow(2) * half.z};
    JxOrientedBox out;
    JxTransformPoint(out.center, matrix, box.Center());
    // The first axis keeps the direction of the first side, the third stands upright on the first
    // two sides, and the second completes the right angles. The first two rows must be neither
    // zero nor parallel, or there is no such direction.
    out.axes[0] = JxNormalizeVec3(matrix.GetRow(0));
    out.axes[2] = JxNormalizeVec3(JxCrossVec3(matrix.GetRow(0), matrix.GetRow(1)));
    out.axes[1] = JxCrossVec3(out.axes[2], out.axes[0]);
    // Half the width along an axis is the sum of what each half side contributes to it. Half sides
    // (2,0,0), (1,1,0) and (0,0,1) give the half extents 2+1=3, 1 and 1, which enclose the slanted
    // box.
    for (int axis = 0; axis < 3; ++axis) {
        for (const JxVec3& side : sides)
            out.halfExtents[axis] += std::abs(JxDotVec3(side, out.axes[axis]));
    }
    return out;
}

/// The planes of the mesh's faces, in the frame to which the matrix leads.
JxArray<JxPlane> FindFacePlanes(QXMesh& mesh, const JxMat4& matrix, bool isInsideOut)
{
    JxArray<JxPlane> planes(mesh.GetFaceCount());
    for (int face = 0; face < mesh.GetFaceCount(); ++face) {
        JxVec3 corners[3];
        int vertices[3] = {};
        mesh.GetFaceVertexIndices(face, vertices[0], vertices[1], vertices[2]);
        for (int i = 0; i < 3; ++i) {
            mesh.GetVertexPosition(vertices[i], corners[i]);
            JxTransformPoint(corners[i], matrix, corners[i]);
        }
        // Scales bend a normal, but not the side on which it stands.
        JxVec3 side;
        JxRotateVector(side, matrix, mesh.GetFaceNormal(face));
        // Taken from the transformed corners, this is perpendicular to the transformed face under
        // any scale. The order of the corners leaves its sign open, which the mesh's own normal
        // settles.
        const JxVec3 across = JxCrossVec3(corners[1] - corners[0], corners[2] - corners[0]);
        // A face without area has no plane, so the result may have fewer planes than the mesh has
        // faces, or none.
        if (JxLengthVec3(across) == 0.0f)
            continue;
        // Turns the normal when exactly one of the two holds: it disagrees with the face's normal,
        // or the mesh is inside out. If both hold, the two turns cancel and it stays.
        const bool pointsInwards = (JxDotVec3(across, side) < 0.0f) != isInsideOut;
        const JxVec3 normal = JxNormalizeVec3(pointsInwards ? -across : across);
        planes.PushBack(JxPlane::FromNormalAndPoint(normal, corners[0]));
    }
    return planes;
}
} // namespace

// Inside means behind the planes of all faces, which describes the interior of a convex mesh.
int RQX3dPointCloud::SelectInEntity(RQX3dEntity* entity, CloudSelection* selection, bool replace)
{
    QXMesh* const mesh = entity != nullptr ? entity->GetActiveMesh() : nullptr;
    if (mesh == nullptr || selection == nullptr || tree.IsEmpty())
        return 0;
    JxMat4 toCloud;
    // Leads from the entity's frame through the world into the cloud's, so that the tree can be
    // searched as it is.
    JxMultiplyMatrices(toCloud, GetWorldToLocal(), entity->GetWorldTransform());
    const JxOrientedBox box = TransformBox(entity->GetBox(true), toCloud);
    // A throwaway selection for one point makes the search end at the first point in the box. If
    // there is none, the mesh isn't read and the given selection stays as it was, even with
    // replace.
    CloudSelection anyPoint(*this, "", 1);
    if (SelectInOrientedBox(box, &anyPoint, true) == 0)
        return 0;
    selection->BeginQuery({}, replace);
    const int before = selection->GetCount();
    // Has to come before FindFacePlanes, which reads the vertices as they are at that moment.
    entity->RestorePose();
    const JxArray<JxPlane> planes = FindFacePlanes(*mesh, toCloud, entity->IsShapeMirrored(true));
    // Without planes, CollectBehind would find nothing that cuts the root cell and take the entire
    // cloud.
    if (!planes.IsEmpty())
        Collector(tree, *selection).CollectBehind(planes, box, tree.GetRoot(), tree.GetRootCell());
    return selection->GetCount() - before;
}

int RQX3dPointCloud::SelectInEntities(const JxArray<QXObject*>* entities, CloudSelection* selection,
                                      bool replace)
{
    if (entities == nullptr || selection == nullptr || tree.IsEmpty())
        return 0;
    // Replacing happens once, here. The entities then add with replace off, or each would throw
    // out the points of the one before.
    selection->BeginQuery({}, replace);
    int added = 0;
    for (QXObject* const object : *entities)
        added += SelectInEntity(QXCastObject<RQX3dEntity>(object, QXClassIds::Entity3d), selection, false);
    return added;
}

int RQX3dPointCloud::SelectInGroup(QXGroup* group, CloudSelection* selection, bool replace)
{
    if (group == nullptr)
        return 0;
    // Only pointers are gathered, so the list can go away after the call.
    JxArray<QXObject*> members;
    for (int i = 0; i < group->GetObjectCount(); ++i)
        members.PushBack(group->GetObject(i));
    return SelectInEntities(&members, selection, replace);
}

// Points near a ray

namespace {
// Walks the tree depth first for the point nearest to the ray's origin. The best find so far is
// kept in nearest, position and index, and narrows the rest of the walk.
struct RaySearch
{
    void Search(const CloudNode& node, const CloudCell& cell)
    {
        JxBox box = cell.GetBox();
        // A point may be within the tolerance of a ray that misses its cell, so the box is widened
        // by as much before the test.
        box.Inflate(tolerance);
        if (isSegment ? !JxSegmentHitsBox(ray, box) : !JxRayHitsBox(ray, box))
            return;
        // Cells that the ray enters no nearer than the best point so far are skipped, so an early
        // near find saves much of the walk.
        JxVec3 entry;
        if (JxIntersectRayBox(ray, box, entry) > 0 && SquaredDistance(entry) >= nearest)
            return;
        tree.ForEachChild(node, cell, [this](const CloudNode& child, const CloudCell& childCell) {
            Search(child, childCell);
        });
        for (const CloudNode& point : tree.GetPoints(node)) {
            const JxVec3 place = cell.GetPosition(point.word);
            const float away =
                isSegment ? JxSquaredDistanceToSegment(place, ray) : JxSquaredDistanceToRay(place, ray);
            // The strict limits mean that a tolerance of 0 finds nothing and that of two equally
            // near points the first one stays. IsClipped comes last because it has to transform
            // the point.
            if (away >= tolerance * tolerance || SquaredDistance(place) >= nearest || IsClipped(place))
                continue;
            nearest = SquaredDistance(place);
            position = place;
            index = point.GetPointIndex();
        }
    }

    bool IsClipped(const JxVec3& point) const
    {
        // The clip planes are in world space, unlike the points. One plane with the point on its
        // negative side hides it.
        JxVec3 inWorld;
        JxTransformPoint(inWorld, toWorld, point);
        return std::ranges::any_of(clipPlanes,
                                   [&](const JxPlane& plane) { return plane.DistanceTo(inWorld) < 0.0f; });
    }

    float SquaredDistance(const JxVec3& point) const
    {
        const JxVec3 fromOrigin = point - ray.origin;
        return JxDotVec3(fromOrigin, fromOrigin);
    }

    const CloudTree& tree;
    const JxMat4& toWorld;
    std::span<const JxPlane> clipPlanes;
    JxRay ray;
    bool isSegment;
    float tolerance;
    // A squared distance, so 1e20 stands for 1e10 units from the origin. Points beyond that aren't
    // found.
    float nearest = 1e20f;
    JxVec3 position{};
    int index = -1;
};
} // namespace

/// The point within the pick tolerance that is nearest to the origin. What the clip planes hide isn't found.
bool RQX3dPointCloud::FindAlongRay(const JxRay& ray, bool isSegment, JxVec3& position, int& point) const
{
    // A ray without a direction finds nothing, and both results stay untouched. On a plain miss
    // below, they are set to zero and -1.
    if (tree.IsEmpty() || JxLengthVec3(ray.direction) == 0.0f)
        return false;
    RaySearch search{.tree = tree,
                     .toWorld = GetWorldTransform(),
                     .clipPlanes = std::span(clipPlanes).first(clipPlaneCount),
                     .ray = ray,
                     .isSegment = isSegment,
                     .tolerance = pickTolerance};
    search.Search(tree.GetRoot(), tree.GetRootCell());
    position = search.position;
    point = search.index;
    return point >= 0;
}

int RQX3dPointCloud::SelectAtScreenPoint(QXRenderContext* renderContext, const JxVec2& place,
                                         CloudSelection* selection, bool replace)
{
    JxVec3 onNearPlane;
    if (renderContext == nullptr || selection == nullptr || tree.IsEmpty() ||
        !renderContext->ScreenToViewpoint(place, onNearPlane))
        return 0;
    selection->BeginQuery({}, replace);
    // In a parallel projection w doesn't depend on depth, so this element is zero. In a
    // perspective one it isn't.
    const bool isParallel = renderContext->RasterizerContext()->GetProjectionMatrix()[2][3] == 0.0f;
    // Parallel rays start straight behind the place on the near plane, perspective ones at the
    // viewpoint itself.
    const JxVec3 eye = isParallel ? JxVec3{onNearPlane.x, onNearPlane.y, 0.0f} : JxZeroVec3;
    // Far from the origin, a short ray would lose its direction by rounding.
    JxVec3 origin, end;
    PointFromFrame(origin, eye, renderContext->Viewpoint());
    PointFromFrame(end, eye + (onNearPlane - eye) * 1000.0f, renderContext->Viewpoint());
    JxVec3 position;
    int point = -1;
    // The ray isn't a segment, so end gives no more than the direction, and points behind it are
    // found too.
    if (selection->IsFull() || !FindAlongRay({origin, end - origin}, false, position, point))
        return 0;
    selection->Add(position, point);
    return 1;
}

int RQX3dPointCloud::IntersectRay(const JxVec3& origin, const JxVec3& end, QXRayHit* hit,
                                  const RQX3dEntity* reference, std::uint32_t flags)
{
    if (tree.IsEmpty())
        return 0;
    JxVec3 localOrigin = origin;
    JxVec3 localEnd = end;
    // A ray given in the cloud's own frame is ready for use.
    if (reference != this) {
        PointFromFrame(localOrigin, origin, reference);
        PointFromFrame(localEnd, end, reference);
    }
    // Filled in before the search, so that a miss leaves a very large distance behind.
    if (hit != nullptr) {
        hit->viewpoint = const_cast<RQX3dEntity*>(reference);
        hit->distance = 1e20f;
    }
    const JxRay ray{localOrigin, localEnd - localOrigin};
    JxVec3 position;
    int point = -1;
    if (!FindAlongRay(ray, (flags & QXRayFlags::Segment) != 0, position, point))
        return 0;
    if (hit != nullptr) {
        hit->entity = this;
        hit->point = position;
        // Scales the distance in the cloud back to the frame of reference. If the ray is 10 long
        // there and 5 in the cloud, a point 2 away in the cloud is 2*10/5=4 away. The divisor
        // isn't zero, as FindAlongRay has refused such rays.
        hit->distance =
            JxLengthVec3(position - localOrigin) * JxLengthVec3(end - origin) / JxLengthVec3(ray.direction);
    }
    return 1;
}
