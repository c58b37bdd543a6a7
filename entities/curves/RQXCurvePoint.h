#pragma once

#include "entities/RQX3dEntity.h"

class RQXCurve;

/// A control point of a curve, and a child of it. The curve passes through it, in a direction that follows
/// from its tension, continuity and bias unless it has tangents of its own.
class RQXCurvePoint : public RQX3dEntity
{
public:
    using RQX3dEntity::RQX3dEntity;

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    virtual RQXCurve* GetOwnerCurve() const;
    virtual float GetTcbBias() const;
    virtual void SetTcbBias(float value);
    virtual float GetTcbTension() const;
    virtual void SetTcbTension(float value);
    virtual float GetTcbContinuity() const;
    virtual void SetTcbContinuity(float value);
    /// Whether the curve goes straight from here to the next point.
    virtual bool IsLinear() const;
    virtual void SetLinear(bool on);
    /// Without automatic tangents the curve keeps those of WriteTangents. It isn't told of the change.
    virtual void SetAutoTangents(bool on);
    virtual bool HasAutoTangents() const;
    /// Along the curve, from its first point.
    virtual float GetDistanceOnCurve() const;
    // Tangents arriving at the point and leaving it, in the frame of the curve. Each may be null.
    virtual void ReadTangents(JxVec3* in, JxVec3* out) const;
    virtual void WriteTangents(const JxVec3* in, const JxVec3* out);
    /// Tells the curve that its shape has changed; answers it.
    virtual RQXCurve* NotifyCurve();

    /// For the curve. The point becomes a child of it and stays where it is; null leaves the parent as it is.
    void SetOwnerCurve(RQXCurve* curve);

protected:
    void LocalMatrixChanged() override;

private:
    friend class RQXCurve;

    struct Shape
    {
        float tension = 0.0f;
        float continuity = 0.0f;
        float bias = 0.0f;
        JxVec3 inTangent;
        JxVec3 outTangent;
        bool hasOwnTangents = false;
        bool isLinear = false;
    };

    RQXCurve* owner = nullptr;
    Shape shape;

    // Kept by the curve, in its frame
    float distance = 0.0f; ///< along the curve
    JxVec3 position;
    JxVec3 fittedPosition;
};
