#pragma once

#include "animation/QXKinematicChain.h"
#include "entities/characters/RQXBodyPart.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxMat4.h"

#include <array>

/// The kinematic chain of the render engine.
///
/// Each step moves the end body a little towards the target by the smallest possible change of all angles. An
/// angle that would leave its limits is locked, and the step is made again without it. One that is beyond
/// them already may come back.
class RQXKinematicChain : public QXKinematicChain
{
public:
    explicit RQXKinematicChain(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    float MeasureChainLength(const RQX3dEntity* from) const override;
    int CountJoints(const RQX3dEntity* from) const override;
    RQX3dEntity* FetchStartBody() const override { return startBody; }
    QXResult SetStartBody(RQX3dEntity* entity) override;
    RQX3dEntity* FetchJoint(int index) const override;
    RQX3dEntity* FetchEndBody() const override { return endBody; }
    QXResult SetEndBody(RQX3dEntity* entity) override;
    QXResult SolveToward(const JxVec3* target, const RQX3dEntity* reference, RQX3dEntity* otherEnd) override;

private:
    struct QXChainJoint
    {
        RQX3dEntity* body = nullptr;
        QXJointLimits limits;
        JxMat4 savedMatrix; ///< before the present step
        bool isStiff = false;
        std::array<bool, 3> isLocked{};

        bool IsFree(int axis) const { return (limits.flags & 1u << axis) != 0 && !isLocked[axis]; }
        bool HasLimit(int axis) const;
        /// How far the angle is beyond its limits; not above 0 within them.
        float ExcessOf(int axis, float angle) const;
    };

    void CollectJoints(RQX3dEntity& end, int count);
    /// The joint nearest to one end of the chain that can turn; -1 when none can.
    int FindMovingJoint(int first, int step) const;
    QXResult PullIntoReach(JxVec3& target) const;
    QXResult SolveStep(const JxVec3& movement);
    JxArray<JxVec3> ComputeAngles(const JxVec3& movement) const;
    /// The lock of the angle that is farthest beyond its limits then, but for those that come back; or null.
    bool* Turn(const JxArray<JxVec3>& angles);

    RQX3dEntity* startBody = nullptr;
    RQX3dEntity* endBody = nullptr;
    JxArray<QXChainJoint> joints; ///< of the last solution, the start body first
};
