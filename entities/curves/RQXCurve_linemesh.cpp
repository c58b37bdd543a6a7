/*
 * Draws the curve as a strip of lines in a mesh that is made only when needed. Showing the curve,
 * changing its colour or asking for its box leads to RefreshLineMesh, which brings the shape up to
 * date, makes a missing mesh and rewrites an outdated one, in that order. Two marks keep this
 * cheap: the UpToDate flag for the shape and isLineMeshCurrent for the mesh.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "entities/curves/CurveSegment.h"
#include "entities/curves/RQXCurve.h"
#include "entities/curves/RQXCurvePoint.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/pictures/JxColor.h"

#include <algorithm>

namespace {
/// Neither picked nor saved, and no part of a scene.
constexpr std::uint32_t LineMeshFlags =
    QXObjectFlags::WorkingObject | QXObjectFlags::InterfaceObject | QXObjectFlags::NeverSaved;

constexpr std::uint32_t OpaqueBlack = 0xFF000000;

/// As many as drawing can tell apart.
constexpr int MaxLines = 0xFFFE;
} // namespace

// The count is stored unchecked; its limits are applied where lines are counted.
void RQXCurve::SetSegmentCount(int count)
{
    segmentCount = count;
    ShapeChanged();
}

int RQXCurve::GetSegmentCount() const
{
    return segmentCount;
}

JxColor RQXCurve::GetLineColour() const
{
    return JxColor::FromARGB(lineColour);
}

QXResult RQXCurve::SetLineColour(const JxColor& colour)
{
    lineColour = JxColorToArgb(colour);
    // The shape stays valid, only the vertex colours are old. While the curve is hidden the mark
    // stays unset, so the colour is written at the next refresh after it is shown.
    isLineMeshCurrent = false;
    return RefreshLineMesh();
}

void RQXCurve::SetVisibility(std::uint32_t mode)
{
    // Comes first, because RefreshLineMesh returns early as long as the curve isn't shown.
    RQX3dEntity::SetVisibility(mode);
    RefreshLineMesh();
}

/// Only a look at its box makes the line mesh.
bool RQXCurve::WantsDrawing() const
{
    const bool awaitsMesh = GetActiveMesh() == nullptr && GetContext() != nullptr &&
                            GetContext()->GetInterfaceMode() != 0 && HasObjectFlags(QXObjectFlags::Shown);
    return awaitsMesh || RQX3dEntity::WantsDrawing();
}

bool RQXCurve::FindShapeBox(JxBox& box)
{
    RefreshLineMesh();
    return RQX3dEntity::FindShapeBox(box);
}

void RQXCurve::RecomputeBox(bool world)
{
    RefreshLineMesh();
    RQX3dEntity::RecomputeBox(world);
}

QXResult RQXCurve::BuildLineMesh()
{
    if (GetContext() == nullptr)
        return QXResults::OutOfMemory;
    JxString name(GetName());
    name.AppendText("LineMesh");
    QXObject* mesh = GetContext()->CreateObject(QXClassIds::Mesh, name.CStr(),
                                                IsDynamic() ? +QXCreationOptions::Dynamic : 0);
    if (mesh == nullptr)
        return QXResults::OutOfMemory;
    mesh->AddObjectFlags(LineMeshFlags);
    SelectMesh(static_cast<QXMesh*>(mesh), true);
    // The new mesh has no lines yet; the next refresh fills it.
    isLineMeshCurrent = false;
    return QXResults::Ok;
}

QXResult RQXCurve::RefreshLineMesh()
{
    // During loading the points and settings may not match each other yet.
    if (isLoading || !IsShown())
        return QXResults::Ok;
    // Has to precede the test of the flag, so that points which have moved are taken into account.
    NoticeMovedPoints();
    if (!HasObjectFlags(QXObjectFlags::UpToDate))
        ComputeShape();
    if (GetActiveMesh() == nullptr)
        BuildLineMesh();
    if (GetActiveMesh() == nullptr)
        return QXResults::NotFound;
    if (!isLineMeshCurrent)
        WriteLineMesh(*GetActiveMesh());
    return QXResults::Ok;
}

/// A longer segment gets more lines, and a straight one needs only one.
int RQXCurve::LinesOf(const CurveSegment& segment) const
{
    if (segment.isLinear)
        return 1;
    const auto all = static_cast<float>(std::min(segmentCount, MaxLines));
    // The share of the length decides: with 100 lines and a length of 10, a segment from 2.5 to 5
    // gets 25. A length of 0 gives no number, fails the comparison below and yields one line.
    const float lines = all * ((segment.endDistance - segment.startDistance) / length);
    // Also for lengths that aren't finite
    return lines > 1.0f ? static_cast<int>(std::min(lines, all)) : 1;
}

void RQXCurve::WriteLineMesh(QXMesh& mesh)
{
    JxArray<JxVec3> line;
    for (int i = 0; i < SegmentsOfPoints(); ++i) {
        const CurveSegment segment = SegmentAt(i);
        const int lines = LinesOf(segment);
        // Leaves out the end of the segment, which is the start of the next one; otherwise the
        // joints would have two vertices.
        for (int k = 0; k < lines; ++k)
            line.PushBack(segment.PositionAt(static_cast<float>(k) / static_cast<float>(lines)));
    }
    if (line.IsEmpty()) {
        // Without segments the mesh still gets its usual number of vertices, all at the origin of
        // the curve.
        line.Resize(std::clamp(segmentCount, 0, MaxLines) + 1);
        std::fill(line.begin(), line.end(), JxZeroVec3);
    } else {
        // Adds the one end still missing: the last point of an open curve, or the first again to
        // close the ring. Segments of 25 and 75 lines thus make 101 vertices and 100 lines.
        line.PushBack(PointAt(isOpen ? PointCount() - 1 : 0)->fittedPosition);
    }

    mesh.AddObjectFlags(LineMeshFlags);
    mesh.SetVertexCount(line.Count());
    mesh.SetLineCount(line.Count() - 1);
    for (int i = 0; i < line.Count(); ++i) {
        mesh.SetVertexPosition(i, line[i]);
        mesh.SetVertexColor(i, lineColour);
        mesh.SetVertexSpecularColor(i, OpaqueBlack);
    }
    mesh.MakeLineStrip(0, line.Count() - 1, 0);
    mesh.PositionsChanged();
    // Only those who build scenes see their curves.
    if (GetContext()->GetInterfaceMode() == 0)
        mesh.SetVisibility(0);
    isLineMeshCurrent = true;
}
