#pragma once

#include "Sources/objects/QXObjectArrays.h"
#include "entities/RQX3dEntity.h"

struct CurveSegment;
struct JxColor;
class RQXCurvePoint;

/// A line through points, which are entities of their own below it. Between two points it is bent by their
/// tangents or straight. It is drawn by a mesh of lines, its active mesh, which no file holds.
///
/// Parameters run from 0 to 1. They meet each point at its distance along the whole length; between points
/// the speed varies. Beyond 0 and 1 an open curve stays at its ends, and a closed one begins again.
class RQXCurve : public RQX3dEntity
{
public:
    using RQX3dEntity::RQX3dEntity;

    void SetVisibility(std::uint32_t mode) override;
    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;
    bool WantsDrawing() const override;
    void RecomputeBox(bool world = true) override;

    virtual float GetCurveLength();
    virtual void OpenCurve();
    virtual void CloseCurve();
    virtual bool IsOpen() const;

    /// Place and direction in the world; the direction may be null. -1, and nothing is written, for a curve
    /// of less than two points.
    virtual QXResult EvaluateAt(float parameter, JxVec3* position, JxVec3* direction = nullptr);
    /// The same in the frame of the curve.
    virtual QXResult EvaluateAtLocal(float parameter, JxVec3* position, JxVec3* direction = nullptr);

    // Tangents arriving at a point and leaving it, in the frame of the curve. Setting them chooses the
    // point's bias so that their sum comes close. -1 for what is no point of the curve.

    virtual QXResult GetPointTangents(const RQXCurvePoint* point, JxVec3* in, JxVec3* out);
    virtual QXResult GetTangentsAt(int index, JxVec3* in, JxVec3* out);
    virtual QXResult SetPointTangents(const RQXCurvePoint* point, const JxVec3& in, const JxVec3& out);
    virtual QXResult SetTangentsAt(int index, const JxVec3& in, const JxVec3& out);

    /// 0 leads the curve through its points, 1 through the middles between their neighbours.
    virtual void SetFitCoefficient(float value);
    virtual float GetFitCoefficient() const;

    /// -1 for a point that isn't on the curve.
    virtual QXResult RemovePoint(RQXCurvePoint* point);
    /// In front of another point, or behind the last one when that isn't on the curve. The point leaves its
    /// former curve, becomes a child of this one and stays where it is; -17 when it is on the curve already.
    virtual QXResult InsertPoint(const RQXCurvePoint* before, RQXCurvePoint* point);
    virtual QXResult AddPoint(RQXCurvePoint* point);
    virtual int PointCount() const;
    virtual RQXCurvePoint* PointAt(int index) const;
    virtual void RemoveAllPoints();

    /// How many lines stand for the whole curve.
    virtual void SetSegmentCount(int count);
    virtual int GetSegmentCount() const;
    /// -6 when no mesh can be made.
    virtual QXResult BuildLineMesh();
    /// Does nothing while the curve is hidden; -11 when there is no mesh.
    virtual QXResult RefreshLineMesh();
    virtual JxColor GetLineColour() const;
    virtual QXResult SetLineColour(const JxColor& colour);
    virtual void Recompute();

    bool FollowsOthers() const override;

    /// Recomputes the curve unless it is up to date.
    void Update();
    /// For the points: all that follows from the shape is out of date.
    void ShapeChanged();

protected:
    bool FindShapeBox(JxBox& box) override;

private:
    int IndexOf(const RQXCurvePoint* point) const;
    const RQXCurvePoint* Neighbour(int index) const;
    /// How many ways there are from point to point.
    int SegmentsOfPoints() const;
    CurveSegment SegmentAt(int index) const;

    bool MovesByItself(const RQXCurvePoint& point) const;
    void NoticeMovedPoints();
    void ComputeShape();
    void ComputeTangents(int index, JxVec3& in, JxVec3& out) const;
    void FitPoints();
    void MeasureSegments();
    int LinesOf(const CurveSegment& segment) const;
    void WriteLineMesh(QXMesh& mesh);

    void LoadPoints(QXChunk& chunk, bool destroysOthers);
    void LoadPointStates(QXChunk& chunk);
    void OwnPoints();

    QXObjectPtrArray points;
    bool isOpen = true;
    float length = 0.0f; ///< while the curve is up to date
    int segmentCount = 100;
    float fitCoefficient = 0.0f;
    std::uint32_t lineColour = 0xFFFFFFFF;
    bool isLoading = false;
    bool isLineMeshCurrent = false;
};
