/*
 * Tests cells of the tree and single points against the shapes that a query can look in. FindPlace
 * judges a whole cell: Outside rules out all of its points, Inside accepts them without a further
 * test, and Partly leaves the decision to smaller cells or to Contains. Partly is also the answer
 * in close cases, where it costs more tests but loses no point.
 */
#include "entities/pointcloud/CloudShapes.h"

#include <algorithm>
#include <cmath>

CloudCellPlace CloudBoxShape::FindPlace(const CloudCell& cell) const
{
    const JxBox cellBox = cell.GetBox();
    if (box.ContainsBox(cellBox))
        return CloudCellPlace::Inside;
    return JxBoxesIntersect(box, cellBox) ? CloudCellPlace::Partly : CloudCellPlace::Outside;
}

CloudCellPlace CloudSphereShape::FindPlace(const CloudCell& cell) const
{
    const JxBox box = cell.GetBox();
    if (!JxSphereIntersectsBox(sphere, box))
        return CloudCellPlace::Outside;
    const JxVec3 toMin = box.min - sphere.center;
    const JxVec3 toMax = box.max - sphere.center;
    // Takes the corner farthest from the centre. For radius 5 around the origin and a cell from
    // (1, 1, 1) to (2, 3, 3) it is about 4.69 away, so the cell is inside.
    const JxVec3 toFarthest{std::max(std::abs(toMin.x), std::abs(toMax.x)),
                            std::max(std::abs(toMin.y), std::abs(toMax.y)),
                            std::max(std::abs(toMin.z), std::abs(toMax.z))};
    return JxLengthVec3(toFarthest) < sphere.radius ? CloudCellPlace::Inside : CloudCellPlace::Partly;
}

bool CloudSphereShape::Contains(const JxVec3& point) const
{
    const JxVec3 fromCenter = point - sphere.center;
    return JxDotVec3(fromCenter, fromCenter) <= sphere.radius * sphere.radius;
}

bool operator==(const CloudOrientedBoxShape& a, const CloudOrientedBoxShape& b)
{
    return a.box.center == b.box.center && std::ranges::equal(a.box.axes, b.box.axes) &&
           std::ranges::equal(a.box.halfExtents, b.box.halfExtents);
}

bool CloudOrientedBoxShape::Contains(const JxVec3& point) const
{
    const JxVec3 fromCenter = point - box.center;
    for (int axis = 0; axis < 3; ++axis) {
        // The projection is a length only if the axes are unit vectors. Points on the surface
        // count as inside.
        if (std::abs(JxDotVec3(fromCenter, box.axes[axis])) > box.halfExtents[axis])
            return false;
    }
    return true;
}

CloudCellPlace CloudOrientedBoxShape::FindPlace(const CloudCell& cell) const
{
    if (!JxBoxIntersectsOrientedBox(cell.GetBox(), box))
        return CloudCellPlace::Outside;
    for (int corner = 0; corner < 8; ++corner) {
        const JxVec3 offset{(corner & 1) != 0 ? cell.size.x : 0.0f, (corner & 2) != 0 ? cell.size.y : 0.0f,
                            (corner & 4) != 0 ? cell.size.z : 0.0f};
        // The box is convex, so when all eight corners are in it, the whole cell is.
        if (!Contains(cell.min + offset))
            return CloudCellPlace::Partly;
    }
    return CloudCellPlace::Inside;
}

CloudCellPlace CloudConeShape::FindPlace(const CloudCell& cell) const
{
    const JxVec3 fromApex = cell.min + cell.size * 0.5f - cone.apex;
    const float along = JxDotVec3(cone.axis, fromApex);
    const float across = JxLengthVec3(JxCrossVec3(fromApex, cone.axis));
    // From the surface, or from the apex where all of the surface lies in front; negative inside the cone
    const bool isBehind = along * cone.cosine + across * cone.sine < 0.0f;
    // With a half angle of 45 degrees, a centre 2 along and 3 across is about 0.71 outside. A cell
    // of size 2 each way has reach 3, and the squared distance of 0.5 is below that: Partly.
    const float distance = isBehind ? JxLengthVec3(fromApex) : across * cone.cosine - along * cone.sine;
    // No point of the cell is farther from its centre than half its diagonal.
    const float reach = 0.25f * JxDotVec3(cell.size, cell.size);
    if (distance * distance <= reach)
        return CloudCellPlace::Partly;
    return distance < 0.0f ? CloudCellPlace::Inside : CloudCellPlace::Outside;
}

bool CloudConeShape::Contains(const JxVec3& point) const
{
    const JxVec3 fromApex = point - cone.apex;
    const float along = JxDotVec3(cone.axis, fromApex);
    // Squaring loses the sign, so along is checked first to keep out the mirrored cone behind the
    // apex. The apex itself and the surface don't count as inside.
    return along >= 0.0f && JxDotVec3(fromApex, fromApex) * cone.cosine * cone.cosine < along * along;
}
