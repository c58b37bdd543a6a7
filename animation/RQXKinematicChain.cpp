/*
 * Turns the joints between a start body and an end body so that the end body comes to a target. A
 * solve lists the joints, pulls the target to where the chain can come, and then goes toward it in
 * small passes. Each pass computes the smallest angle changes for its piece of the way and applies
 * them; when a joint breaks a limit, the pass is undone and tried again with that axis locked. The
 * joint list is working data that every solve builds anew, while the two bodies are what is saved
 * and copied.
 */
#include "animation/RQXKinematicChain.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "mathlib/JxTimer.h"
#include "mathlib/math/JxTransform.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

// Serves both as the section's number in the chunk and as the mask of save flags that ask for it.
constexpr std::uint32_t BodiesSection = 0xFF;

// As saved chunks count them
constexpr int OwnSize = 16;
constexpr int JointSize = 116;

constexpr int ProfileCounter = 7;

constexpr float CloseEnough = 0.05f;
constexpr float CloseEnoughPart = 0.001f; // of the chain's length, when that is less
constexpr int MaxPasses = 30;
constexpr float FirstDivisor = 10.0f;
constexpr float LeastSingularValue = 0.00001f;

// Matrices hold the position in their last row, and the axes in the three before it.
JxVec3 PositionOf(const RQX3dEntity& body)
{
    return body.GetWorldTransform().GetRow(3);
}

JxVec3 AnglesOf(const JxMat4& matrix)
{
    JxVec3 angles;
    JxMatrixToEulerAngles(matrix, angles.x, angles.y, angles.z);
    return angles;
}

// Brings an angle into the range from -pi to pi, in which limits are compared: 3.5 becomes about
// -2.78.
float WrapAngle(float angle)
{
    constexpr float pi = std::numbers::pi_v<float>;
    return std::remainder(angle, 2 * pi);
}

/// Moves the target along the line from the origin to that distance. False when there is no line.
bool SetDistance(JxVec3& target, const JxVec3& origin, float distance)
{
    const JxVec3 way = target - origin;
    const float length = JxLengthVec3(way);
    if (length == 0.0f)
        return false;
    target = origin + way * (distance / length);
    return true;
}

} // namespace

// The first axis has no flag of its own, so its mask of 0 makes it unlimited.
bool RQXKinematicChain::QXChainJoint::HasLimit(int axis) const
{
    constexpr std::uint32_t flags[] = {0, QXJointLimits::LimitsY, QXJointLimits::LimitsZ};
    return (limits.flags & flags[axis]) != 0;
}

// Positive beyond a limit, negative or 0 within. With limits of -1 and 0.5, an angle of 0.7 gives
// 0.2 and an angle of 0 gives -0.5. An axis without limits gives 0.
float RQXKinematicChain::QXChainJoint::ExcessOf(int axis, float angle) const
{
    return HasLimit(axis) ? std::max(limits.minimum[axis] - angle, angle - limits.maximum[axis]) : 0.0f;
}

RQXKinematicChain::RQXKinematicChain(QXEngineContext* context, const char* name)
    : QXKinematicChain(context, name)
{}

QXClassId RQXKinematicChain::ClassId() const
{
    return QXClassIds::KinematicChain;
}

// Saving and loading

std::unique_ptr<QXChunk> RQXKinematicChain::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = QXObject::SaveState(file, flags);
    // Without a file, the bodies are written only if the flags ask for them.
    if (file == nullptr && (flags & BodiesSection) == 0)
        return base;
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::KinematicChain, file);
    chunk->BeginSection(BodiesSection);
    // Loading reads three objects and drops the first, so this empty place has to stay in front of
    // the two bodies.
    chunk->PutObject(nullptr);
    chunk->PutObject(startBody);
    chunk->PutObject(endBody);
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::KinematicChain);
}

QXResult RQXKinematicChain::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    // A chunk without the section leaves the present bodies as they are.
    if (chunk->FindSection(BodiesSection)) {
        const auto fetchBody = [&] {
            return QXCastObject<RQX3dEntity>(chunk->FetchObject(GetContext()), QXClassIds::Entity3d);
        };
        chunk->FetchObject(GetContext());
        startBody = fetchBody();
        endBody = fetchBody();
    }
    return chunk->LoadResult();
}

// Other objects

void RQXKinematicChain::DropPendingDeletions()
{
    for (RQX3dEntity** const body : {&startBody, &endBody})
        if (*body != nullptr && (*body)->IsMarkedForDeletion())
            *body = nullptr;
    // The joints hold plain pointers to bodies, any of which may be about to go. The next solve
    // collects them again.
    joints.Free();
}

int RQXKinematicChain::MemorySize() const
{
    return QXObject::MemorySize() + OwnSize + JointSize * joints.Count();
}

bool RQXKinematicChain::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    const bool isBody = object != nullptr && (object == startBody || object == endBody);
    // The two bodies are reported only to those who ask for the body part class; other questions
    // go to the base class.
    return (classId == QXClassIds::BodyPart && isBody) || QXObject::ReferencesObject(object, classId);
}

// Runs on a copy whose bodies are still those of the source, as CopyFrom leaves them, and
// exchanges them for what the walk gives as their copies.
QXResult RQXKinematicChain::RemapReferences(QXDependencyContext& walk)
{
    if (const QXResult result = QXObject::RemapReferences(walk))
        return result;
    startBody = static_cast<RQX3dEntity*>(walk.GetCopy(startBody));
    endBody = static_cast<RQX3dEntity*>(walk.GetCopy(endBody));
    return QXResults::Ok;
}

QXResult RQXKinematicChain::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    if (const QXResult result = QXObject::CopyFrom(source, walk))
        return result;
    const auto& chain = static_cast<const RQXKinematicChain&>(source);
    startBody = chain.startBody;
    endBody = chain.endBody;
    return QXResults::Ok;
}

// The chain

QXResult RQXKinematicChain::SetStartBody(RQX3dEntity* entity)
{
    startBody = entity;
    return QXResults::Ok;
}

QXResult RQXKinematicChain::SetEndBody(RQX3dEntity* entity)
{
    endBody = entity;
    return QXResults::Ok;
}

// Adds up the distances from each body to its parent, from the given body, or the end body, up to
// the start body. They are measured in the world, so scaling counts. If the start body isn't
// above, the sum goes up to the topmost entity.
float RQXKinematicChain::MeasureChainLength(const RQX3dEntity* from) const
{
    float length = 0.0f;
    for (const RQX3dEntity* body = from != nullptr ? from : endBody; body != nullptr && body != startBody;) {
        const RQX3dEntity* const parent = body->GetParentEntity();
        if (parent != nullptr)
            length += JxLengthVec3(PositionOf(*body) - PositionOf(*parent));
        body = parent;
    }
    return length;
}

// Counts both ends, so a body directly below the start body gives 2. The result is 0 when the way
// up never meets the start body, which is how a broken chain is recognised.
int RQXKinematicChain::CountJoints(const RQX3dEntity* from) const
{
    int count = 0;
    for (const RQX3dEntity* body = from != nullptr ? from : endBody; body != nullptr;
         body = body->GetParentEntity()) {
        ++count;
        if (body == startBody)
            return count;
    }
    return 0;
}

// Index 0 is the start body and the last index the end body. Bodies know their parents, so the way
// goes up from the end: in a chain of 4, index 1 is two steps above it.
RQX3dEntity* RQXKinematicChain::FetchJoint(int index) const
{
    const int count = CountJoints(endBody);
    if (endBody == nullptr || index < 0 || index >= count)
        return nullptr;
    RQX3dEntity* body = endBody;
    for (int i = count - 1; i > index; --i)
        body = body->GetParentEntity();
    return body;
}

// Solving

QXResult RQXKinematicChain::SolveToward(const JxVec3* target, const RQX3dEntity* reference,
                                        RQX3dEntity* otherEnd)
{
    RQX3dEntity* const end = otherEnd != nullptr ? otherEnd : endBody;
    if (target == nullptr)
        return QXResults::InvalidParameter;
    const int count = startBody != nullptr && end != nullptr ? CountJoints(end) : 0;
    // Rejects both a start body that isn't above the end (0) and a chain that is a single body
    // (1).
    if (count < 2)
        return QXResults::InvalidKinematicChain;
    CollectJoints(*end, count);
    // The target is given in the frame of the reference, or in the world without one. From here on
    // the goal is in the world, like the positions it is compared with.
    JxVec3 goal = *target;
    if (reference != nullptr)
        reference->PointToFrame(goal, *target);
    if (const QXResult result = PullIntoReach(goal))
        return result;

    JxArray<JxMat4> startPose(count);
    for (const QXChainJoint& joint : joints)
        startPose.PushBack(joint.body->GetLocalTransform());
    const auto restore = [&] {
        for (int i = 0; i < count; ++i)
            joints[i].body->SetLocalTransform(startPose[i]);
    };
    const float startDistance = JxLengthVec3(goal - PositionOf(*end));
    float distance = startDistance;
    float divisor = FirstDivisor;
    // A chain of length 20 has to come within 0.02; from a length of 50 on, 0.05 is enough.
    const float closeEnough = std::min(CloseEnough, MeasureChainLength(end) * CloseEnoughPart);
    for (int pass = 0; pass < MaxPasses && distance > closeEnough; ++pass) {
        const float before = distance;
        // The angles are computed as if the movement were linear in them, which holds only for
        // small turns. So each pass asks for a part of the remaining way, at first a tenth.
        if (const QXResult result = SolveStep((goal - PositionOf(*end)) * (1.0f / divisor)))
            return result;
        distance = JxLengthVec3(goal - PositionOf(*end));
        // A pass that led away from the goal sends the chain back to its pose before the solve,
        // not just before the pass, and makes the steps half as long. One that more than halved
        // the distance makes them longer: a divisor of 10 becomes 7.5.
        if (distance > before) {
            divisor *= 2.0f;
            restore();
            distance = startDistance;
        } else if (2.0f * distance < before) {
            divisor *= 0.75f;
        }
    }
    if (distance > startDistance)
        restore();
    // This is also the result when the passes ran out before the goal was reached.
    return QXResults::Ok;
}

// Fills the list from its end while going up, so that the start body comes first and the end body
// last. The count must come from CountJoints for the same end, or the way up would run past the
// start body.
void RQXKinematicChain::CollectJoints(RQX3dEntity& end, int count)
{
    joints.Free();
    joints.Resize(count);
    RQX3dEntity* body = &end;
    for (int i = count - 1; i >= 0; --i, body = body->GetParentEntity()) {
        QXChainJoint& joint = joints[i];
        joint.body = body;
        if (const auto* const part = QXCastObject<RQXBodyPart>(body, QXClassIds::BodyPart))
            part->GetJointLimits(joint.limits);
        // A joint that can't turn about any axis only carries on what the joints before it do.
        joint.isStiff = !(joint.IsFree(0) || joint.IsFree(1) || joint.IsFree(2));
    }
}

// Looks from the given index on, with a step of 1 toward the end body or -1 toward the start.
// Gives -1 when no joint on that way can turn.
int RQXKinematicChain::FindMovingJoint(int first, int step) const
{
    const int count = joints.Count() - 1; // the end body only follows
    for (int i = first; i >= 0 && i < count; i += step)
        if (!joints[i].isStiff)
            return i;
    return -1;
}

/// Moves the target to where the chain, and then its moving part, can come.
QXResult RQXKinematicChain::PullIntoReach(JxVec3& target) const
{
    const int count = joints.Count();
    // Leaves a target within reach alone and moves one beyond it onto the sphere of that radius. A
    // rigid part can only be on the sphere, so nearer targets are moved out too: with a reach of
    // 10, a target 6 away ends up 10 away. Fails only when a target to be moved lies on the origin
    // and so has no direction.
    const auto pull = [&target](const JxVec3& origin, float reach, bool isRigid) {
        const float distance = JxLengthVec3(target - origin);
        return (distance <= reach && !(isRigid && distance < reach)) || SetDistance(target, origin, reach);
    };
    if (!pull(PositionOf(*startBody), MeasureChainLength(joints.Back().body), count == 2))
        return QXResults::InvalidKinematicChain;

    const int first = FindMovingJoint(0, 1);
    const int last = FindMovingJoint(count - 2, -1);
    if (first < 0)
        return QXResults::InvalidKinematicChain;
    float reach = 0.0f;
    const JxVec3 origin = PositionOf(*joints[first].body);
    JxVec3 previous = origin;
    for (int i = first + 1; i < count; ++i) {
        // Stiff joints are passed over, because what lies between two moving joints keeps its
        // shape and only the straight distance counts. Links of 3 and 4 at a right angle around a
        // stiff joint reach 5, not 7. The end body counts in any case.
        if (joints[i].isStiff && i != count - 1)
            continue;
        const JxVec3 position = PositionOf(*joints[i].body);
        reach += JxLengthVec3(position - previous);
        previous = position;
    }
    return pull(origin, reach, first == last) ? QXResults::Ok : QXResults::InvalidKinematicChain;
}

// Makes one small movement of the end body. Locks last for this step only, so every pass starts
// with the joints as free as their limits allow.
QXResult RQXKinematicChain::SolveStep(const JxVec3& movement)
{
    JxCycleTimer timer;
    timer.Start();
    for (QXChainJoint& joint : joints) {
        joint.savedMatrix = joint.body->GetLocalTransform();
        joint.isLocked = {};
    }
    QXResult result = QXResults::Ok;
    for (int attempt = 0;; ++attempt) {
        // No angles means that everything is stiff or locked by now. The joints are then at their
        // saved matrices.
        const JxArray<JxVec3> angles = ComputeAngles(movement);
        if (angles.IsEmpty()) {
            result = QXResults::InvalidKinematicChain;
            break;
        }
        bool* const lock = Turn(angles);
        // Done when no limit was broken. The number of tries is bounded, at most 6 for a list of 4
        // joints, and the last turn then stands.
        if (lock == nullptr || attempt > joints.Count())
            break;
        // The next try has to start from the same pose, or the turns would add up. The lock points
        // into the joint list, which therefore mustn't be resized in between.
        for (const QXChainJoint& joint : joints)
            joint.body->SetLocalTransform(joint.savedMatrix);
        *lock = true;
    }
    if (GetContext() != nullptr)
        GetContext()->AddProfileTime(ProfileCounter, timer.ElapsedMilliseconds());
    return result;
}

/// The smallest changes of the free angles that move the end body so; empty when no angle is free.
JxArray<JxVec3> RQXKinematicChain::ComputeAngles(const JxVec3& movement) const
{
    // How the end body moves with each angle, as three columns: one for each direction of the world.
    const JxVec3 end = PositionOf(*joints.Back().body);
    // Three angles for each joint but the last, since turning the end body doesn't change its own
    // position. Angle 7 is axis 1 of joint 2.
    const int angleCount = 3 * (joints.Count() - 1);
    std::array<JxArray<float>, 3> columns;
    bool anyFree = false;
    for (int i = 0; i < angleCount; ++i) {
        const QXChainJoint& joint = joints[i / 3];
        JxVec3 effect;
        if (joint.IsFree(i % 3)) {
            const JxMat4& world = joint.body->GetWorldTransform();
            // A turn about an axis moves the end at right angles to the axis and to the line from
            // the joint: about z, with the end 2 away along x, it moves 2 along y per radian. The
            // axis is normalized because a scaled body has longer rows.
            effect = JxCrossVec3(JxNormalizeVec3(world.GetRow(i % 3)), end - world.GetRow(3));
            if (JxMatrixMirrors(world)) // a mirrored body turns the other way round
                effect = -effect;
            anyFree = true;
        }
        for (int k = 0; k < 3; ++k)
            columns[k].PushBack(effect[k]);
    }
    if (!anyFree)
        return {};

    // Turns the three columns, and the world's directions with them, until they are at right angles to each
    // other. Then each direction can be moved along by itself.
    JxVec3 directions[3] = {JxAxisX, JxAxisY, JxAxisZ};
    const auto dot = [&](int a, int b) {
        double sum = 0;
        for (int i = 0; i < angleCount; ++i)
            sum += double{columns[a][i]} * columns[b][i];
        return sum;
    };
    constexpr int maxSweeps = 30;
    bool isDone = false;
    for (int sweep = 0; sweep < maxSweeps && !isDone; ++sweep) {
        isDone = true;
        for (const auto& [a, b] : {std::pair{0, 1}, std::pair{0, 2}, std::pair{1, 2}}) {
            const double product = dot(a, b);
            const double difference = dot(a, a) - dot(b, b);
            // Skips pairs that are nearly at right angles for their lengths, and columns of zeros
            // as well. A sweep that skips all three pairs ends the loop.
            if (std::abs(product) <= 1e-7 * std::sqrt(dot(a, a) * dot(b, b)))
                continue;
            isDone = false;
            // This angle makes the product of the two columns zero. For columns of equal length
            // with a positive product it is 45 degrees.
            const double angle = 0.5 * std::atan2(2 * product, difference);
            const auto c = static_cast<float>(std::cos(angle));
            const auto s = static_cast<float>(std::sin(angle));
            for (int i = 0; i < angleCount; ++i) {
                const float first = columns[a][i];
                const float second = columns[b][i];
                columns[a][i] = c * first + s * second;
                columns[b][i] = c * second - s * first;
            }
            // The directions get the same turn as the columns, or they would no longer belong
            // together. The old value is kept because the second line still needs it.
            const JxVec3 first = directions[a];
            directions[a] = first * c + directions[b] * s;
            directions[b] = directions[b] * c - first * s;
        }
    }

    JxArray<JxVec3> angles;
    angles.Resize(joints.Count() - 1);
    std::fill(angles.begin(), angles.end(), JxZeroVec3);
    for (int k = 0; k < 3; ++k) {
        const double square = dot(k, k);
        // The chain can hardly move in this direction, as when it is stretched out along it.
        // Dividing by the tiny square would give huge angles.
        if (std::sqrt(square) < LeastSingularValue)
            continue;
        // Dividing by the square gives the smallest angles that do it: if one angle alone moves
        // the end by 2 per radian, the square is 4, a movement of 1 gives a share of 0.25, and the
        // angle becomes 2 * 0.25 = 0.5.
        const auto share = static_cast<float>(JxDotVec3(directions[k], movement) / square);
        for (int i = 0; i < angleCount; ++i)
            angles[i / 3][i % 3] += columns[k][i] * share;
    }
    return angles;
}

// Turns every joint, even after one has broken a limit, and returns the lock of the axis that is
// furthest beyond its limits, or null if none is. Undoing the turn is left to SolveStep.
bool* RQXKinematicChain::Turn(const JxArray<JxVec3>& angles)
{
    float worst = 0.0f;
    bool* lock = nullptr;
    for (int i = 0; i < angles.Count(); ++i) {
        QXChainJoint& joint = joints[i];
        JxMat4 matrix = joint.body->GetLocalTransform();
        const JxVec3 present = AnglesOf(matrix);
        JxMat4 rotation;
        JxMatrixFromEulerAngles(rotation, angles[i].x, angles[i].y, angles[i].z);
        // The product is also written back into the matrix, from which the angles after the turn
        // are read next.
        joint.body->SetLocalTransform(JxMultiplyAffineMatrices(matrix, matrix, rotation));
        const JxVec3 turned = AnglesOf(matrix);
        for (int axis = 0; axis < 3; ++axis) {
            const float excess = joint.ExcessOf(axis, WrapAngle(present[axis] + angles[i][axis]));
            // What stood beyond its limits may come back step by step. Turns about several axes don't just
            // add up, so only the angle that it really has then can tell.
            const float before = joint.ExcessOf(axis, present[axis]);
            const bool comesBack = before > 0.0f && joint.ExcessOf(axis, turned[axis]) < before;
            // Only the worst axis gets locked in one try. With excesses of 0.05 and 0.2 it is the
            // second, and the first may stay within its limits once the angles are computed anew.
            if (joint.IsFree(axis) && !comesBack && excess > worst) {
                worst = excess;
                lock = &joint.isLocked[axis];
            }
        }
    }
    return lock;
}
