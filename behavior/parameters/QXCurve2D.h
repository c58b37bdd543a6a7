#pragma once

#include "Sources/QXTypes.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxVector.h"

#include <memory>

class QXCurve2D;

struct QXCurve2DPointFlags
{
    enum : std::uint32_t
    {
        GivenTangents = 0x1, ///< the tangents are kept as they are
        Linear = 0x2,        ///< the segment that starts here is straight
    };
};

/// A control point of a curve. The two operations bring the whole curve up to date; since that sorts the
/// points, the reference may name another one afterwards. After a change of fields call QXCurve2D::Update.
struct QXCurve2DPoint
{
    void SetPosition(float x, float y);
    void SetLinear(bool on);
    bool HasFlag(std::uint32_t flag) const { return (flags & flag) != 0; }

    QXCurve2D* curve = nullptr;
    float tension = 0.0f;
    float continuity = 0.0f;
    float bias = 0.0f;
    float lengthSoFar = 0.0f; ///< along the curve from its first point
    JxVec2 position;
    JxVec2 inTangent;  ///< for the segment that ends here
    JxVec2 outTangent; ///< for the segment that starts here
    JxVec2 smoothedPosition;
    std::uint32_t flags = 0;
};

/// A function y(x) over 0..1, made of Kochanek-Bartels and straight segments between its control points.
class QXCurve2D
{
public:
    /// From (0, 0) to (1, 1).
    QXCurve2D();
    QXCurve2D(const QXCurve2D& other);
    QXCurve2D& operator=(const QXCurve2D& other);

    int GetPointCount() const { return points.Count(); }
    QXCurve2DPoint& GetPoint(int index) { return points[index]; }
    float GetLength() const { return length; }

    void AddControlPoint(float x, float y);
    /// Sorts the points and works out tangents and lengths.
    void Update();
    /// In 0..1; 0 behind the last point.
    float Evaluate(float x) const;

    std::unique_ptr<QXChunk> Save() const;
    QXResult Load(QXChunk* chunk);

private:
    void AdoptPoints();
    void UpdateTangents();
    void UpdateSmoothedPositions();
    void UpdateLengths();

    JxArray<QXCurve2DPoint> points; ///< by x
    float length = 0.0f;
    float smoothing = 0.0f; ///< how far smoothed positions move towards the middle of the neighbours
};
