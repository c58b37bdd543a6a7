/*
 * Holds what one control point contributes to a curve and reports each change that alters the
 * shape. The setters, apart from SetAutoTangents, write into shape and call NotifyCurve, which
 * marks the owner's results as out of date without computing anything. The owner later works out
 * the distance and the positions and writes them back here, so GetDistanceOnCurve has it catch up
 * first. The owner is a plain pointer: loading, copying, remapping and deletion each have to keep
 * it valid.
 */
#include "entities/curves/RQXCurvePoint.h"

#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "entities/curves/RQXCurve.h"

namespace {
/// Sections of the chunk.
struct Sections
{
    enum : std::uint32_t
    {
        // Covers the upper ten bits, among them those of the four sections below, so one such bit
        // in the flags is enough.
        Any = 0xFFC00000, ///< save flags that ask for a chunk of the class
        Shape = 0x10000000,

        // In chunks of object version 4 or below
        OldTcb = 0x20000000,
        OldTangents = 0x40000000,
        OldCurvePosition = 0x80000000,
    };
};

/// The first object version with the whole shape in one section.
constexpr int WholeShapeVersion = 5;
} // namespace

QXClassId RQXCurvePoint::ClassId() const
{
    return QXClassIds::CurvePoint;
}

int RQXCurvePoint::MemorySize() const
{
    return RQX3dEntity::MemorySize() + 76;
}

RQXCurve* RQXCurvePoint::GetOwnerCurve() const
{
    return owner;
}

// The owner changes only after the attachment, so a matrix change reported during it still goes to
// the former curve, if there was one.
void RQXCurvePoint::SetOwnerCurve(RQXCurve* curve)
{
    if (curve != nullptr)
        AttachToParent(curve, true);
    owner = curve;
}

// Without an owner nothing happens and the answer is null.
RQXCurve* RQXCurvePoint::NotifyCurve()
{
    if (owner != nullptr)
        owner->ShapeChanged();
    return owner;
}

// The local matrix is relative to the curve. Moving a point against its curve therefore counts as
// a change of shape, while moving the curve with its points does not.
void RQXCurvePoint::LocalMatrixChanged()
{
    NotifyCurve();
}

float RQXCurvePoint::GetTcbBias() const
{
    return shape.bias;
}

void RQXCurvePoint::SetTcbBias(float value)
{
    shape.bias = value;
    NotifyCurve();
}

float RQXCurvePoint::GetTcbTension() const
{
    return shape.tension;
}

void RQXCurvePoint::SetTcbTension(float value)
{
    shape.tension = value;
    NotifyCurve();
}

float RQXCurvePoint::GetTcbContinuity() const
{
    return shape.continuity;
}

void RQXCurvePoint::SetTcbContinuity(float value)
{
    shape.continuity = value;
    NotifyCurve();
}

bool RQXCurvePoint::IsLinear() const
{
    return shape.isLinear;
}

void RQXCurvePoint::SetLinear(bool on)
{
    shape.isLinear = on;
    NotifyCurve();
}

// The flag is stored the other way round. The stored tangents are left alone, so they are there
// again when automatic ones are switched off.
void RQXCurvePoint::SetAutoTangents(bool on)
{
    shape.hasOwnTangents = !on;
}

bool RQXCurvePoint::HasAutoTangents() const
{
    return !shape.hasOwnTangents;
}

// The distance is a result of the owner. Update has to come before the read, or an older value
// would be returned; without an owner the last stored value is the answer.
float RQXCurvePoint::GetDistanceOnCurve() const
{
    if (owner != nullptr)
        owner->Update();
    return distance;
}

void RQXCurvePoint::ReadTangents(JxVec3* in, JxVec3* out) const
{
    if (in != nullptr)
        *in = shape.inTangent;
    if (out != nullptr)
        *out = shape.outTangent;
}

// Leaves the choice between automatic and own tangents as it is; the curve is told even when both
// arguments are null.
void RQXCurvePoint::WriteTangents(const JxVec3* in, const JxVec3* out)
{
    if (in != nullptr)
        shape.inTangent = *in;
    if (out != nullptr)
        shape.outTangent = *out;
    NotifyCurve();
}

std::unique_ptr<QXChunk> RQXCurvePoint::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = RQX3dEntity::SaveState(file, flags);
    if (file == nullptr && (flags & Sections::Any) == 0)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::CurvePoint, file);
    // LoadState reads these values back in the same order, so a change here needs the same change
    // there, and a new object version if old chunks are to stay readable.
    chunk->BeginSection(Sections::Shape);
    chunk->PutObject(owner);
    chunk->PutInt(shape.hasOwnTangents ? 1 : 0);
    chunk->PutInt(shape.isLinear ? 1 : 0);
    chunk->PutFloat(shape.tension);
    chunk->PutFloat(shape.continuity);
    chunk->PutFloat(shape.bias);
    chunk->PutVec3(shape.inTangent);
    chunk->PutVec3(shape.outTangent);
    chunk->Finish();
    return chunk;
}

QXResult RQXCurvePoint::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQX3dEntity::LoadState(chunk, file);
    const bool isOld = chunk->ObjectVersion() < WholeShapeVersion;
    const auto loadTcb = [&] {
        shape.tension = chunk->FetchFloat();
        shape.continuity = chunk->FetchFloat();
        shape.bias = chunk->FetchFloat();
    };
    const auto loadTangents = [&] {
        chunk->FetchVec3(shape.inTangent);
        chunk->FetchVec3(shape.outTangent);
    };

    if (chunk->FindSection(Sections::Shape)) {
        // Sets the owner directly and not through SetOwnerCurve, so the parent isn't touched here.
        owner = QXCastObject<RQXCurve>(chunk->FetchObject(GetContext()), QXClassIds::Curve);
        shape.hasOwnTangents = chunk->FetchInt() != 0;
        shape.isLinear = chunk->FetchInt() != 0;
        // Up to version 4 this section goes on with the location of the point. Read as the newer
        // layout, its coordinates would end up in tension, continuity and bias.
        if (isOld) {
            JxVec3 place;
            chunk->FetchVec3(place);
            SetLocation(place);
        } else {
            loadTcb();
            loadTangents();
        }
    }
    if (isOld) {
        if (chunk->FindSection(Sections::OldTcb))
            loadTcb();
        if (chunk->FindSection(Sections::OldCurvePosition))
            chunk->FetchVec3(position);
        if (chunk->FindSection(Sections::OldTangents))
            loadTangents();
    }
    NotifyCurve();
    return chunk->LoadResult();
}

void RQXCurvePoint::DropPendingDeletions()
{
    RQX3dEntity::DropPendingDeletions();
    // The pointer has to go while the curve still exists, since later calls would follow it.
    if (owner != nullptr && owner->IsMarkedForDeletion())
        owner = nullptr;
}

QXResult RQXCurvePoint::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::RemapReferences(walk);
    // After CopyFrom the copy still names the curve of its source. Here it is exchanged for that
    // curve's counterpart in the walk, and the point is attached to it.
    if (result == QXResults::Ok && owner != nullptr)
        SetOwnerCurve(static_cast<RQXCurve*>(walk.GetCopy(owner)));
    return result;
}

QXResult RQXCurvePoint::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    // The cast is unchecked, so the source must be a curve point.
    const RQXCurvePoint& source = static_cast<const RQXCurvePoint&>(from);
    owner = source.owner;
    shape = source.shape;
    distance = source.distance;
    position = source.position;
    fittedPosition = source.fittedPosition;
    return QXResults::Ok;
}
