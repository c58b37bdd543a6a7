/*
 * Keeps a curve through a list of points and computes it only when a query needs it. Edits clear
 * the UpToDate flag; the next query calls Update, which also looks for points that moved by
 * themselves, and recomputes if needed. ComputeShape stores its results in the points, in the
 * curve's own space: positions first, because tangents and fitting read them, and distances last,
 * because they depend on both. SegmentAt then builds a segment from two points on demand.
 */
#include "entities/curves/RQXCurve.h"

#include "Sources/QXResult.h"
#include "Sources/objects/QXDependencyContext.h"
#include "entities/curves/CurveSegment.h"
#include "entities/curves/RQXCurvePoint.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxTransform.h"

#include <algorithm>
#include <cmath>

QXClassId RQXCurve::ClassId() const
{
    return QXClassIds::Curve;
}

int RQXCurve::MemorySize() const
{
    return RQX3dEntity::MemorySize() + 4 * points.Count() + 36;
}

// Shape

void RQXCurve::ShapeChanged()
{
    // The flag stays clear until the next ComputeShape, so further edits before it have nothing
    // left to do.
    if (!HasObjectFlags(QXObjectFlags::UpToDate))
        return;
    RemoveObjectFlags(QXObjectFlags::UpToDate);
    InvalidateBox();
}

/// Points that hang on something else, or stay where they are, move against the curve without a word to it.
bool RQXCurve::MovesByItself(const RQXCurvePoint& point) const
{
    return point.GetParentEntity() != this || (point.GetRenderFlags() & QX3dRenderFlags::IgnoresParent) != 0;
}

bool RQXCurve::FollowsOthers() const
{
    return std::any_of(points.begin(), points.end(), [this](const QXObject* point) {
        return MovesByItself(static_cast<const RQXCurvePoint&>(*point));
    });
}

void RQXCurve::NoticeMovedPoints()
{
    const auto hasMoved = [this](const QXObject* object) {
        const auto& point = static_cast<const RQXCurvePoint&>(*object);
        if (!MovesByItself(point))
            return false;
        JxVec3 place;
        // ComputeShape stored position through the same call, so a point that hasn't moved against
        // the curve can be compared without a tolerance.
        point.GetLocation(place, this);
        return place != point.position;
    };
    if (HasObjectFlags(QXObjectFlags::UpToDate) && std::any_of(points.begin(), points.end(), hasMoved))
        ShapeChanged();
}

void RQXCurve::Update()
{
    NoticeMovedPoints();
    if (!HasObjectFlags(QXObjectFlags::UpToDate))
        Recompute();
}

void RQXCurve::Recompute()
{
    // While loading, the flag stays as it is, so an Update afterwards can still do the work; until
    // then queries answer from old values.
    if (isLoading)
        return;
    ComputeShape();
    RefreshLineMesh();
}

void RQXCurve::ComputeShape()
{
    // All positions come before any tangent, since a tangent needs the points on both sides.
    // Without a fit, fittedPosition stays equal to position.
    for (int i = 0; i < PointCount(); ++i) {
        RQXCurvePoint& point = *PointAt(i);
        point.GetLocation(point.position, this);
        point.fittedPosition = point.position;
    }
    for (int i = 0; i < PointCount(); ++i) {
        RQXCurvePoint::Shape& shape = PointAt(i)->shape;
        if (!shape.hasOwnTangents)
            ComputeTangents(i, shape.inTangent, shape.outTangent);
    }
    if (fitCoefficient > 0.0f)
        FitPoints();
    MeasureSegments();
    AddObjectFlags(QXObjectFlags::UpToDate);
    isLineMeshCurrent = false;
}

void RQXCurve::FitPoints()
{
    for (int i = 0; i < PointCount(); ++i) {
        RQXCurvePoint& point = *PointAt(i);
        // Reads position, not fittedPosition, so points fitted earlier don't affect later ones.
        // With neighbours at 0 and 4, a point at 10 and a coefficient of 0.5, the middle is 2 and
        // the point goes to 6. An end of an open curve counts as its own neighbour and moves
        // towards the next point.
        const JxVec3 middle = (Neighbour(i - 1)->position + Neighbour(i + 1)->position) * 0.5f;
        point.fittedPosition = point.position + (middle - point.position) * fitCoefficient;
    }
}

void RQXCurve::MeasureSegments()
{
    length = 0.0f;
    if (PointCount() > 0)
        PointAt(0)->distance = 0.0f;
    // Each point gets the length up to it. The closing segment of a closed curve adds to length
    // but sets no distance, as point 0 keeps 0: segments of 2, 3 and 4 give distances 0, 2, 5 and
    // a length of 9.
    for (int i = 0; i < SegmentsOfPoints(); ++i) {
        const CurveSegment segment = SegmentAt(i);
        length += segment.Measure();
        if (i + 1 < PointCount())
            PointAt(i + 1)->distance = length;
    }
}

/// An open curve has a neighbour beyond each end: the end itself.
const RQXCurvePoint* RQXCurve::Neighbour(int index) const
{
    // Of 4 points, index -1 gives 0 on an open curve and 3 on a closed one; index 4 gives 3 or 0.
    // Adding count keeps the remainder from being negative at -1. The list must not be empty.
    const int count = PointCount();
    return PointAt(isOpen ? std::clamp(index, 0, count - 1) : (index + count) % count);
}

int RQXCurve::SegmentsOfPoints() const
{
    return PointCount() < 2 ? 0 : PointCount() - (isOpen ? 1 : 0);
}

CurveSegment RQXCurve::SegmentAt(int index) const
{
    // The last index is the way back to point 0, whose distance is 0, so this segment ends at
    // length instead.
    const bool closes = index == PointCount() - 1;
    const RQXCurvePoint& start = *PointAt(index);
    const RQXCurvePoint& end = *PointAt(closes ? 0 : index + 1);
    return {.start = start.fittedPosition,
            .end = end.fittedPosition,
            .startTangent = start.shape.outTangent,
            .endTangent = end.shape.inTangent,
            .isLinear = start.shape.isLinear,
            .startDistance = start.distance,
            .endDistance = closes ? length : end.distance};
}

// Tangents by D. Kochanek and R. Bartels, "Interpolating splines with local tension, continuity, and bias
// control", 1984.
void RQXCurve::ComputeTangents(int index, JxVec3& in, JxVec3& out) const
{
    const RQXCurvePoint& point = *PointAt(index);
    const JxVec3 before = point.position - Neighbour(index - 1)->position;
    const JxVec3 after = Neighbour(index + 1)->position - point.position;
    // The names follow the order of Shape's members, so reordering those changes the meaning here.
    const auto& [tension, continuity, bias, ownIn, ownOut, hasOwnTangents, isLinear] = point.shape;
    // With tension, continuity and bias 0 both factors are 0.5, so a before of 2 and an after of 4
    // make both tangents 3. Tension 1 makes them zero, and a continuity other than 0 can set them
    // apart.
    const float fromBefore = 0.5f * (1.0f - tension) * (1.0f + bias);
    const float fromAfter = 0.5f * (1.0f - tension) * (1.0f - bias);
    out = before * (fromBefore * (1.0f + continuity)) + after * (fromAfter * (1.0f - continuity));
    in = before * (fromBefore * (1.0f - continuity)) + after * (fromAfter * (1.0f + continuity));
}

QXResult RQXCurve::GetPointTangents(const RQXCurvePoint* point, JxVec3* in, JxVec3* out)
{
    return GetTangentsAt(IndexOf(point), in, out);
}

QXResult RQXCurve::GetTangentsAt(int index, JxVec3* in, JxVec3* out)
{
    const RQXCurvePoint* point = PointAt(index);
    if (point == nullptr)
        return QXResults::InvalidParameter;
    Update();
    JxVec3 arriving = point->shape.inTangent;
    JxVec3 leaving = point->shape.outTangent;
    if (point->HasAutoTangents())
        ComputeTangents(index, arriving, leaving);
    if (in != nullptr)
        *in = arriving;
    if (out != nullptr)
        *out = leaving;
    return QXResults::Ok;
}

QXResult RQXCurve::SetPointTangents(const RQXCurvePoint* point, const JxVec3& in, const JxVec3& out)
{
    return SetTangentsAt(IndexOf(point), in, out);
}

// The tangents aren't stored; a bias is set that makes the sum of the computed ones match in one
// axis. With before 2, after 4, tension 0 and in and out 4 each, difference is -2 and the bias (8
// - 6) / -2 = -1, for which ComputeTangents gives 4 and 4 again.
QXResult RQXCurve::SetTangentsAt(int index, const JxVec3& in, const JxVec3& out)
{
    RQXCurvePoint* point = PointAt(index);
    if (point == nullptr)
        return QXResults::InvalidParameter;
    Update();
    // With continuity 0 the computed tangents add up to (1 - tension) * (before + after + bias * difference),
    // which one axis can be made to match.
    const JxVec3 before = point->position - Neighbour(index - 1)->position;
    const JxVec3 after = Neighbour(index + 1)->position - point->position;
    const JxVec3 difference = before - after;
    const JxVec3 size = {std::abs(difference.x), std::abs(difference.y), std::abs(difference.z)};
    const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
    const float looseness = 1.0f - point->GetTcbTension();
    float bias = 0.0f;
    // Evenly spaced points on a line make the difference 0, and tension 1 makes the looseness 0.
    // No bias could change the sum then, so it stays 0.
    if (difference[axis] != 0.0f && looseness != 0.0f)
        bias = ((in + out)[axis] / looseness - (before + after)[axis]) / difference[axis];
    point->SetTcbBias(bias);
    return QXResults::Ok;
}

float RQXCurve::GetCurveLength()
{
    Update();
    return length;
}

void RQXCurve::OpenCurve()
{
    if (isOpen)
        return;
    isOpen = true;
    ShapeChanged();
}

void RQXCurve::CloseCurve()
{
    if (!isOpen)
        return;
    isOpen = false;
    ShapeChanged();
}

bool RQXCurve::IsOpen() const
{
    return isOpen;
}

void RQXCurve::SetFitCoefficient(float value)
{
    // Zero and below mean no fit, as ComputeShape checks for a value above 0.
    fitCoefficient = value;
    ShapeChanged();
}

float RQXCurve::GetFitCoefficient() const
{
    return fitCoefficient;
}

QXResult RQXCurve::EvaluateAt(float parameter, JxVec3* position, JxVec3* direction)
{
    const QXResult result = EvaluateAtLocal(parameter, position, direction);
    if (result != QXResults::Ok)
        return result;
    JxTransformPoint(*position, GetWorldTransform(), *position);
    if (direction != nullptr) {
        JxRotateVector(*direction, GetWorldTransform(), *direction);
        // The world transform may scale, so the unit length is restored.
        direction->Normalize();
    }
    return QXResults::Ok;
}

QXResult RQXCurve::EvaluateAtLocal(float parameter, JxVec3* position, JxVec3* direction)
{
    Update();
    if (position == nullptr || PointCount() < 2)
        return QXResults::InvalidParameter;
    // An open curve stops at its ends; a closed one goes round, so 1.25 becomes 0.25 and -0.25
    // becomes 0.75. Exactly 1 stays and gives the end.
    if (isOpen)
        parameter = std::clamp(parameter, 0.0f, 1.0f);
    else if (parameter < 0.0f || parameter > 1.0f)
        parameter -= std::floor(parameter);

    // The last segment whose start isn't beyond the place.
    const float distance = parameter * length;
    // On a closed curve with distances 0, 2, 5 and a length of 9, parameter 0.5 means 4.5: index
    // stops at 1 and u is 2.5 / 3. The bound keeps index on the last segment at the very end.
    int index = 0;
    while (index + 1 < SegmentsOfPoints() && PointAt(index + 1)->distance <= distance)
        ++index;
    const CurveSegment segment = SegmentAt(index);
    const float span = segment.endDistance - segment.startDistance;
    const float u = span != 0.0f ? (distance - segment.startDistance) / span : 0.0f;
    *position = segment.PositionAt(u);
    if (direction != nullptr)
        *direction = JxNormalizeVec3(segment.DirectionAt(u));
    return QXResults::Ok;
}

// Points

int RQXCurve::PointCount() const
{
    return points.Count();
}

int RQXCurve::IndexOf(const RQXCurvePoint* point) const
{
    return points.IndexOf(const_cast<RQXCurvePoint*>(point));
}

RQXCurvePoint* RQXCurve::PointAt(int index) const
{
    return static_cast<RQXCurvePoint*>(points.GetAt(index));
}

QXResult RQXCurve::AddPoint(RQXCurvePoint* point)
{
    return InsertPoint(nullptr, point);
}

QXResult RQXCurve::InsertPoint(const RQXCurvePoint* before, RQXCurvePoint* point)
{
    if (point == nullptr)
        return QXResults::InvalidParameter;
    if (points.Contains(point))
        return QXResults::AlreadyPresent;
    // RemovePoint clears the point's owner, so this has to happen before SetOwnerCurve, or the new
    // owner would be lost.
    if (RQXCurve* const former = point->GetOwnerCurve())
        former->RemovePoint(point);
    // A null or unknown before puts the point at the end, which AddPoint relies on.
    const int index = IndexOf(before);
    points.Insert(index >= 0 ? index : points.Count(), point);
    point->SetOwnerCurve(this);
    ShapeChanged();
    return QXResults::Ok;
}

QXResult RQXCurve::RemovePoint(RQXCurvePoint* point)
{
    if (points.EraseValue(point) == nullptr)
        return QXResults::InvalidParameter;
    point->SetOwnerCurve(nullptr);
    ShapeChanged();
    return QXResults::Ok;
}

void RQXCurve::RemoveAllPoints()
{
    points.Clear();
    ShapeChanged();
}

void RQXCurve::DropPendingDeletions()
{
    RQX3dEntity::DropPendingDeletions();
    if (points.DropDeleted())
        ShapeChanged();
}

// Other objects

bool RQXCurve::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    if (classId == QXClassIds::CurvePoint)
        return points.Contains(const_cast<QXObject*>(object));
    return RQX3dEntity::ReferencesObject(object, classId);
}

QXResult RQXCurve::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = RQX3dEntity::CollectDependencies(walk, false);
    if (result != QXResults::Ok)
        return result;
    points.CollectDependencies(walk);
    // A copy builds a mesh of its own.
    if (GetActiveMesh() != nullptr && walk.GetMode() != QXDependencyMode::Copy)
        GetActiveMesh()->CollectDependencies(walk, true);
    return QXResults::Ok;
}

QXResult RQXCurve::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    points.Remap(walk);
    ShapeChanged();
    return QXResults::Ok;
}

QXResult RQXCurve::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const RQXCurve& source = static_cast<const RQXCurve&>(from);
    // The copy lets go of the source's mesh and gets its own from BuildLineMesh.
    if (source.GetActiveMesh() != nullptr)
        DetachMesh(source.GetActiveMesh());
    points = source.points;
    isOpen = source.isOpen;
    segmentCount = source.segmentCount;
    fitCoefficient = source.fitCoefficient;
    lineColour = source.lineColour;
    BuildLineMesh();
    // Makes the next Update compute the shape anew, from the points that RemapReferences has put
    // in place of the source's by then.
    RemoveObjectFlags(QXObjectFlags::UpToDate);
    return QXResults::Ok;
}
