/*
 * Keeps a curve's control points sorted by x and answers y for a given x. Update derives
 * everything else in a fixed order: sorting, tangents, smoothed positions, then lengths, which are
 * measured along segments shaped by the fresh tangents. Changes through AddControlPoint, a point's
 * setters and Load all end in Update. Points hold a pointer back to their curve, which must be set
 * anew whenever points are copied or loaded. Save writes the inputs and tangents, while lengths
 * are worked out again after loading.
 */
#include "behavior/parameters/QXCurve2D.h"

#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr QXClassId ChunkOwner = 14;
constexpr int ObjectVersion = 10;
constexpr std::uint32_t PointsSection = 0x100;
constexpr std::uint32_t WholePoint = 0x10000000; // in the saved flags of a point that follows

// Chunks of older curves, with one nested chunk for each point.
constexpr std::uint32_t OldSmoothingSection = 0x40;
constexpr std::uint32_t OldPointsSection = 0x3F800;
constexpr std::uint32_t OldPositionSection = 0x4000;
constexpr std::uint32_t OldShapeSection = 0x800;
constexpr std::uint32_t OldTangentsSection = 0x1000;

// Widths of tangents that lead out of the curve or between points above each other.
constexpr float LeastWidth = 0.0001f;
constexpr float LastOutWidth = 0.001f;

constexpr int LengthSteps = 100; // of a curved segment
constexpr int SearchSteps = 1000;
constexpr float SearchTolerance = 0.00001f;

// Cubic Hermite blend: t = 0 gives the start, t = 1 the end, and t = 0.5 weighs both positions by
// 0.5, the out tangent by 0.125 and the in tangent by -0.125.
JxVec2 SegmentPoint(const QXCurve2DPoint& from, const QXCurve2DPoint& to, float t)
{
    const float h00 = 2.0f * t * t * t - 3.0f * t * t + 1.0f;
    const float h01 = t * t * (3.0f - 2.0f * t);
    const float h10 = t * (t - 1.0f) * (t - 1.0f);
    const float h11 = t * t * (t - 1.0f);
    return h00 * from.position + h01 * to.position + h10 * from.outTangent + h11 * to.inTangent;
}

float Distance(const JxVec2& a, const JxVec2& b)
{
    const JxVec2 way = b - a;
    return std::sqrt(way.x * way.x + way.y * way.y);
}

// Scales both components, so the slope stays: (2, 1) at width 0.5 becomes (0.5, 0.25). A vertical
// or zero tangent has no width to scale and is left alone.
void StretchToWidth(JxVec2& tangent, float width)
{
    if (tangent.x != 0.0f)
        tangent *= width / tangent.x;
}

void FetchVec2(QXChunk& chunk, JxVec2& out)
{
    out.x = chunk.FetchFloat();
    out.y = chunk.FetchFloat();
}

void FetchShape(QXChunk& chunk, QXCurve2DPoint& point)
{
    point.tension = chunk.FetchFloat();
    point.continuity = chunk.FetchFloat();
    point.bias = chunk.FetchFloat();
}

QXCurve2DPoint LoadOldPoint(QXChunk& chunk)
{
    QXCurve2DPoint point;
    chunk.BeginReading();
    if (chunk.FindSection(OldPositionSection)) {
        // The id is read only to move on to the two flag words behind it.
        chunk.FetchObjectId();
        if (chunk.FetchDword() != 0)
            point.flags |= QXCurve2DPointFlags::GivenTangents;
        if (chunk.FetchDword() != 0)
            point.flags |= QXCurve2DPointFlags::Linear;
        FetchVec2(chunk, point.position);
    }
    if (chunk.FindSection(OldShapeSection))
        FetchShape(chunk, point);
    if (chunk.FindSection(OldTangentsSection)) {
        FetchVec2(chunk, point.inTangent);
        FetchVec2(chunk, point.outTangent);
    }
    return point;
}
} // namespace

void QXCurve2DPoint::SetPosition(float x, float y)
{
    position = {x, y};
    curve->Update();
}

void QXCurve2DPoint::SetLinear(bool on)
{
    flags = on ? flags | QXCurve2DPointFlags::Linear : flags & ~QXCurve2DPointFlags::Linear;
    curve->Update();
}

QXCurve2D::QXCurve2D()
{
    AddControlPoint(0.0f, 0.0f);
    AddControlPoint(1.0f, 1.0f);
}

QXCurve2D::QXCurve2D(const QXCurve2D& other)
    : points(other.points), length(other.length), smoothing(other.smoothing)
{
    // The copied points still name the other curve, and their setters would update that one.
    AdoptPoints();
}

QXCurve2D& QXCurve2D::operator=(const QXCurve2D& other)
{
    points = other.points;
    length = other.length;
    smoothing = other.smoothing;
    AdoptPoints();
    return *this;
}

void QXCurve2D::AdoptPoints()
{
    for (QXCurve2DPoint& point : points)
        point.curve = this;
}

void QXCurve2D::AddControlPoint(float x, float y)
{
    QXCurve2DPoint point;
    point.curve = this;
    point.position = {x, y};
    points.PushBack(point);
    Update();
}

void QXCurve2D::Update()
{
    points.SortChildren([](const QXCurve2DPoint& a, const QXCurve2DPoint& b) {
        return a.position.x < b.position.x ? -1 : a.position.x > b.position.x;
    });
    // Below two points there is no segment, so tangents and lengths stay as they were.
    if (points.Count() < 2)
        return;
    UpdateTangents();
    UpdateSmoothedPositions();
    UpdateLengths();
}

// With tension, continuity and bias at 0 each tangent is the mean of the ways from the previous
// and to the next point. For (0, 0), (0.2, 0.2), (1, 0.2) the middle point gets (0.5, 0.1), which
// is then stretched to (0.2, 0.04) on the way in and (0.8, 0.16) on the way out.
void QXCurve2D::UpdateTangents()
{
    const int last = points.Count() - 1;
    for (int i = 0; i <= last; ++i) {
        QXCurve2DPoint& point = points[i];
        const JxVec2 before = i > 0 ? point.position - points[i - 1].position : JxVec2{};
        const JxVec2 after = i < last ? points[i + 1].position - point.position : JxVec2{};
        if (!point.HasFlag(QXCurve2DPointFlags::GivenTangents)) {
            const float loose = 1.0f - point.tension;
            const float back = 1.0f + point.bias;
            const float ahead = 1.0f - point.bias;
            const float plus = 1.0f + point.continuity;
            const float minus = 1.0f - point.continuity;
            point.outTangent = (before * (loose * plus * back) + after * (loose * minus * ahead)) / 2.0f;
            point.inTangent = (before * (loose * minus * back) + after * (loose * plus * ahead)) / 2.0f;
        }
        // Given tangents are stretched as well. When both tangents of a segment are as wide as the
        // segment, its x grows evenly with t, which makes the first guess in Evaluate fit.
        const float widthBefore = before.x != 0.0f ? before.x : LeastWidth;
        const float widthAfter = after.x != 0.0f ? after.x : LeastWidth;
        StretchToWidth(point.inTangent, i == 0 ? LeastWidth : widthBefore);
        StretchToWidth(point.outTangent, i == last ? LastOutWidth : widthAfter);
    }
}

void QXCurve2D::UpdateSmoothedPositions()
{
    const int last = points.Count() - 1;
    for (int i = 0; i <= last; ++i) {
        // An end point takes its own position for the missing neighbour. Only raw positions are
        // read, so the result doesn't depend on the order of the loop: at smoothing 0.5 a y of 1
        // between two of 0 becomes 0.5.
        const JxVec2 middle =
            (points[std::max(i - 1, 0)].position + points[std::min(i + 1, last)].position) * 0.5f;
        points[i].smoothedPosition = points[i].position + smoothing * (middle - points[i].position);
    }
}

void QXCurve2D::UpdateLengths()
{
    length = 0.0f;
    points[0].lengthSoFar = 0.0f;
    for (int i = 0; i + 1 < points.Count(); ++i) {
        const QXCurve2DPoint& from = points[i];
        QXCurve2DPoint& to = points[i + 1];
        if (from.HasFlag(QXCurve2DPointFlags::Linear)) {
            length += Distance(from.position, to.position);
        } else {
            JxVec2 previous = from.position;
            for (int step = 1; step <= LengthSteps; ++step) {
                // The curve is measured as 100 short chords, using tangents that must be up to
                // date by now.
                const JxVec2 next = SegmentPoint(from, to, static_cast<float>(step) / LengthSteps);
                length += Distance(previous, next);
                previous = next;
            }
        }
        to.lengthSoFar = length;
    }
}

float QXCurve2D::Evaluate(float x) const
{
    x = std::clamp(x, 0.0f, 1.0f);
    if (points.Count() < 2)
        return 0.0f;
    // Finds the first point at or behind x. At or before the first point, from and to are both
    // that point, so the width is 0 and its y is the answer; past the last point the answer is 0.
    int end = 0;
    while (end < points.Count() && points[end].position.x < x)
        ++end;
    if (end == points.Count())
        return 0.0f;
    const QXCurve2DPoint& from = points[std::max(end - 1, 0)];
    const QXCurve2DPoint& to = points[end];
    const float width = to.position.x - from.position.x;
    if (width == 0.0f)
        return from.position.y;
    if (from.HasFlag(QXCurve2DPointFlags::Linear))
        return from.position.y + (to.position.y - from.position.y) * (x - from.position.x) / width;

    // Halve the bounds of the parameter until the segment's x is near enough.
    float t = (x - from.position.x) / width;
    float low = 0.0f;
    float high = 1.0f;
    JxVec2 found;
    for (int step = 0; step < SearchSteps; ++step) {
        found = SegmentPoint(from, to, t);
        const float middle = (low + high) / 2.0f;
        if (x > found.x)
            low = middle;
        else if (x < found.x)
            high = middle;
        t = middle;
        if (!(std::fabs(found.x - x) > SearchTolerance))
            break;
    }
    // The cubic may swing beyond its end points, so y is cut to the range.
    return std::clamp(found.y, 0.0f, 1.0f);
}

std::unique_ptr<QXChunk> QXCurve2D::Save() const
{
    std::unique_ptr<QXChunk> chunk = QXNewChunk(ChunkOwner);
    chunk->BeginWriting();
    chunk->SetObjectVersion(ObjectVersion);
    chunk->BeginSection(PointsSection);
    // Points were objects once: their ids are still counted.
    chunk->BeginIdRun(points.Count());
    // Load takes the number of points from this run of ids, so there must be one for each point.
    for (int i = 0; i < points.Count(); ++i)
        chunk->PutRunObjectId(0);
    chunk->PutFloat(smoothing);
    for (const QXCurve2DPoint& point : points) {
        chunk->PutDword(point.flags | WholePoint);
        for (const float value :
             {point.position.x, point.position.y, point.tension, point.continuity, point.bias, 0.0f, 0.0f,
              point.inTangent.x, point.inTangent.y, point.outTangent.x, point.outTangent.y})
            chunk->PutFloat(value);
    }
    chunk->Finish();
    return chunk;
}

QXResult QXCurve2D::Load(QXChunk* chunk)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    chunk->BeginReading();
    if (chunk->ObjectVersion() < 1) {
        if (chunk->FindSection(OldSmoothingSection))
            smoothing = chunk->FetchFloat();
        if (chunk->FindSection(OldPointsSection)) {
            points.Clear();
            for (int count = chunk->FetchCount(); count > 0; --count) {
                chunk->FetchObjectId();
                if (const std::unique_ptr<QXChunk> point = chunk->FetchNestedChunk())
                    points.PushBack(LoadOldPoint(*point));
            }
        }
    }
    if (chunk->FindSection(PointsSection)) {
        points.Clear();
        const int count = chunk->FetchIdArray().Count();
        smoothing = chunk->FetchFloat();
        for (int i = 0; i < count && !chunk->IsDamaged(); ++i) {
            QXCurve2DPoint point;
            point.flags = chunk->FetchDword();
            // Without this bit no values follow the flags, so the next word belongs to the next
            // point.
            if ((point.flags & WholePoint) == 0)
                continue;
            point.flags &= ~WholePoint;
            FetchVec2(*chunk, point.position);
            FetchShape(*chunk, point);
            // Passes over the two zeros that Save puts between the shape and the tangents.
            chunk->SkipWords(2);
            FetchVec2(*chunk, point.inTangent);
            FetchVec2(*chunk, point.outTangent);
            points.PushBack(point);
        }
    }
    // Points built above have no curve yet, and their setters go through it.
    AdoptPoints();
    Update();
    return chunk->LoadResult();
}
