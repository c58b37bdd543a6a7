#pragma once

#include "Sources/objects/QXCharacterPart.h"
#include "entities/RQX3dEntity.h"

class QXAnimation;
class RQXCharacter;

/// How far a joint turns. Angles are in radians, as those of JxMatrixToEulerAngles.
struct QXJointLimits
{
    enum Flags : std::uint32_t
    {
        TurnsAboutX = 0x1,
        TurnsAboutY = 0x2,
        TurnsAboutZ = 0x4,
        LimitsY = 0x10, ///< the angle about X has no limit
        LimitsZ = 0x20,
    };

    std::uint32_t flags = TurnsAboutX | TurnsAboutY | TurnsAboutZ;
    JxVec3 minimum;
    JxVec3 maximum;
    JxVec3 unused; ///< saved and copied with the others
};

/// A bone or limb of a character.
class RQXBodyPart : public RQX3dObject, public QXCharacterPart
{
public:
    using RQX3dObject::RQX3dObject;

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    virtual RQXCharacter* GetOwnerCharacter() const;
    QXObject* GetOwningCharacter() const override;

    /// The only keyed animation that may move the part; null lets any do it.
    virtual void SetDrivingAnimation(QXAnimation* animation);
    virtual QXAnimation* GetDrivingAnimation() const;

    virtual void GetJointLimits(QXJointLimits& limits) const;
    /// Limits that were set are saved with the part.
    virtual void SetJointLimits(const QXJointLimits& limits);
    /// Turns the part back to within its limits.
    virtual void ApplyJointLimits();

    /// For RQXCharacter, which keeps the list of parts.
    void SetOwnerCharacter(RQXCharacter* character);

private:
    void FetchOwner(QXChunk& chunk);
    void FetchOldLimits(QXChunk& chunk);
    void TakeLimits(QXChunk& chunk, std::uint32_t flags);

    RQXCharacter* owner = nullptr;
    QXAnimation* drivingAnimation = nullptr;
    QXJointLimits jointLimits;
};
