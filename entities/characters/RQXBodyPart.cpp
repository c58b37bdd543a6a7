/*
 * Ties a body part to its character, to the animation that drives it and to the limits of its
 * joint. The limits do nothing by themselves: ApplyJointLimits has to be called to force the local
 * rotation into them. Loading accepts two layouts, which differ in where the limits are and how
 * their flags are stored. The pointers to other objects are plain ones, so they are cleared when
 * their targets are about to be deleted, and the owner is exchanged when objects are copied
 * together.
 */
#include "entities/characters/RQXBodyPart.h"

#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "animation/QXAnimation.h"
#include "entities/characters/RQXCharacter.h"

#include <algorithm>

namespace {
/// Sections of the chunk.
struct Sections
{
    enum : std::uint32_t
    {
        OldJointLimits = 0x1000000,
        Owner = 0x4000000, ///< and the joint limits, if the entity flags say so
        // SaveState tests this mask as a whole: any of its bits brings the owner section, and not
        // just the bit of that section.
        Any = 0x7F000000,  ///< save flags that ask for a chunk of the class
    };
};

/// The first object version with the joint limits beside the owner.
constexpr int LimitsWithOwnerVersion = 5;

constexpr int OwnSize = 48; // as saved chunks count it

// The order is that of LoadState and TakeLimits: first the word of flags, then three vectors. The
// unused one is written too, because the reader expects it.
void PutLimits(QXChunk& chunk, const QXJointLimits& limits)
{
    chunk.PutDword(limits.flags);
    chunk.PutVec3(limits.minimum);
    chunk.PutVec3(limits.maximum);
    chunk.PutVec3(limits.unused);
}
} // namespace

QXClassId RQXBodyPart::ClassId() const
{
    return QXClassIds::BodyPart;
}

int RQXBodyPart::MemorySize() const
{
    return RQX3dObject::MemorySize() + OwnSize;
}

RQXCharacter* RQXBodyPart::GetOwnerCharacter() const
{
    return owner;
}

QXObject* RQXBodyPart::GetOwningCharacter() const
{
    return owner;
}

void RQXBodyPart::SetOwnerCharacter(RQXCharacter* character)
{
    // Changes only this side; the character's own list of parts isn't touched.
    owner = character;
}

void RQXBodyPart::SetDrivingAnimation(QXAnimation* animation)
{
    drivingAnimation = animation;
}

QXAnimation* RQXBodyPart::GetDrivingAnimation() const
{
    return drivingAnimation;
}

// Joint limits

void RQXBodyPart::GetJointLimits(QXJointLimits& limits) const
{
    limits = jointLimits;
}

void RQXBodyPart::SetJointLimits(const QXJointLimits& limits)
{
    jointLimits = limits;
    // Without this flag SaveState would leave the limits out, and LoadState wouldn't look for
    // them.
    SetEntityFlags(GetEntityFlags() | QX3dEntityFlags::HasJointLimits);
}

void RQXBodyPart::ApplyJointLimits()
{
    // With a range from -0.5 to 0.5 an angle of 0.8 becomes 0.5, while without the flag it stays
    // 0.8. The maximum is applied last, so it wins if the two are the wrong way round.
    const auto limit = [this](std::uint32_t flag, float angle, float minimum, float maximum) {
        return (jointLimits.flags & flag) != 0 ? std::min(std::max(angle, minimum), maximum) : angle;
    };
    JxVec3 angles;
    JxMatrixToEulerAngles(GetLocalTransform(), angles.x, angles.y, angles.z);
    // Only y and z are limited; x goes into the new rotation as it was.
    const float y = limit(QXJointLimits::LimitsY, angles.y, jointLimits.minimum.y, jointLimits.maximum.y);
    const float z = limit(QXJointLimits::LimitsZ, angles.z, jointLimits.minimum.z, jointLimits.maximum.z);
    // An exact comparison works here, since an angle within its range is returned unchanged. It
    // spares the matrix a needless rebuild, with its rounding, and the update of the world
    // transform.
    if (y == angles.y && z == angles.z)
        return;

    JxVec3 scale;
    // Read before the rows are overwritten: a matrix made from angles has no scale, so it must be
    // put back below.
    GetScaling(scale, true);
    JxMat4 turned;
    JxMatrixFromEulerAngles(turned, angles.x, y, z);
    JxMat4& matrix = AccessLocalTransform();
    // Just the three axes are replaced; row 3, the position, stays.
    for (int axis = 0; axis < 3; ++axis)
        matrix.SetRow(axis, turned.GetRow(axis) * scale[axis]);
    // The rows were written directly, so the world transform has to be brought up to date
    // afterwards.
    RecomputeWorldFromLocal();
}

// Saving and loading

std::unique_ptr<QXChunk> RQXBodyPart::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = RQX3dObject::SaveState(file, flags);
    if (file == nullptr && (flags & Sections::Any) == 0)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::BodyPart, file);
    chunk->BeginSection(Sections::Owner);
    chunk->PutObject(owner);
    // LoadState decides by the same entity flag whether limits follow the owner, so the two
    // conditions must stay alike.
    if ((GetEntityFlags() & QX3dEntityFlags::HasJointLimits) != 0)
        PutLimits(*chunk, jointLimits);
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::BodyPart);
}

QXResult RQXBodyPart::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    // Must come first: the test for joint limits further down needs the entity flags of the loaded
    // state.
    RQX3dObject::LoadState(chunk, file);
    // The character of the file lists its parts itself.
    if (file != nullptr && owner != nullptr)
        owner->RemovePart(this);

    if (chunk->ObjectVersion() < LimitsWithOwnerVersion) {
        // The old layout has a section of its own for the limits, so its presence decides here and
        // not the entity flag.
        if (chunk->FindSection(Sections::OldJointLimits))
            FetchOldLimits(*chunk);
        if (chunk->FindSection(Sections::Owner))
            FetchOwner(*chunk);
    } else if (chunk->FindSection(Sections::Owner)) {
        FetchOwner(*chunk);
        // The flags word is an argument, so it is read before TakeLimits fetches the vectors that
        // follow it.
        if ((GetEntityFlags() & QX3dEntityFlags::HasJointLimits) != 0)
            TakeLimits(*chunk, chunk->FetchDword());
    }
    return chunk->LoadResult();
}

void RQXBodyPart::FetchOwner(QXChunk& chunk)
{
    auto* const loaded = QXCastObject<RQXCharacter>(chunk.FetchObject(GetContext()), QXClassIds::Character);
    // The former character lets go of the part before the pointer changes. If the same one is
    // loaded again, the part stays in its list.
    if (owner != nullptr && owner != loaded)
        owner->RemovePart(this);
    owner = loaded;
}

/// A block of nine truth values and the nine angles.
void RQXBodyPart::FetchOldLimits(QXChunk& chunk)
{
    // One entry for each truth value, in the order of the block. If the second and the fifth are
    // set, the flags become 0x1 | 0x10 = 0x11. Values with an entry of 0 have no flag but must
    // still be read to reach the angles.
    constexpr std::uint32_t flagOfTruth[] = {0x80000000, 0x1, 0x2, 0, 0x10, 0x20, 0, 0x100, 0x200};
    // Nine truth values and nine angles of 4 bytes each: 18 * 4 = 72.
    constexpr std::uint32_t blockSize = 72;
    if (chunk.FetchDword() != blockSize) {
        chunk.MarkDamaged();
        return;
    }
    std::uint32_t flags = 0;
    for (const std::uint32_t flag : flagOfTruth) {
        if (chunk.FetchDword() != 0)
            flags |= flag;
    }
    TakeLimits(chunk, flags);
}

/// The angles follow in the chunk.
void RQXBodyPart::TakeLimits(QXChunk& chunk, std::uint32_t flags)
{
    // Filled apart and taken over only if the chunk held out, so a damaged one can't leave half of
    // the limits replaced.
    QXJointLimits loaded{flags, {}, {}, {}};
    chunk.FetchVec3(loaded.minimum);
    chunk.FetchVec3(loaded.maximum);
    chunk.FetchVec3(loaded.unused);
    if (!chunk.IsDamaged())
        jointLimits = loaded;
}

// Other objects

void RQXBodyPart::DropPendingDeletions()
{
    RQX3dObject::DropPendingDeletions();
    if (owner != nullptr && owner->IsMarkedForDeletion())
        owner = nullptr;
    if (drivingAnimation != nullptr && drivingAnimation->IsMarkedForDeletion())
        drivingAnimation = nullptr;
}

QXResult RQXBodyPart::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = RQX3dObject::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    // The driving animation needs no such step, as CopyFrom doesn't pass it on.
    owner = static_cast<RQXCharacter*>(walk.GetCopy(owner));
    return QXResults::Ok;
}

QXResult RQXBodyPart::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = RQX3dObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    // Nothing plays on the copy that could let go of it again, so it has no driving animation.
    const auto& source = static_cast<const RQXBodyPart&>(from);
    // This is still the character of the source; RemapReferences exchanges it for what the walk
    // names as its copy.
    owner = source.owner;
    jointLimits = source.jointLimits;
    return QXResults::Ok;
}
