/*
 * Lets a chain of bodies reach for targets and checks how near its end comes, which joint limits
 * hold and which chains are refused. The fixture links four bodies as parent and child and names
 * the first and last as start and end. Solving turns the joints in place, so each call goes on
 * from the pose the last one left, and several tests build on that.
 */
#include "animation/RQXKinematicChain.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "tests/support/AnimationTest.h"

namespace {

/// An arm of four bodies, bent a little.
class KinematicChainTest : public AnimationTest
{
protected:
    // The chain's member initializer runs before this body, so the chain exists when its ends are
    // set. The first body has no predecessor to hang from. The offsets are each 1 long, the bent
    // one too since 0.6² + 0.8² = 1, so the whole measures 3.
    KinematicChainTest()
    {
        for (RQXBodyPart*& part : parts) {
            part = Create<RQXBodyPart>(QXClassIds::BodyPart);
            if (&part != parts) {
                (&part)[-1]->AttachChild(part);
                part->SetLocationXYZ(&part == parts + 2 ? 0.6f : 0, &part == parts + 2 ? 0.8f : 1, 0,
                                     (&part)[-1]);
            }
        }
        chain->SetStartBody(parts[0]);
        chain->SetEndBody(parts[3]);
    }

    float DistanceTo(const JxVec3& target)
    {
        return JxLengthVec3(parts[3]->GetWorldTransform().GetRow(3) - target);
    }

    RQXBodyPart* parts[4];
    RQXKinematicChain* chain = Create<RQXKinematicChain>(QXClassIds::KinematicChain, "chain");
};

TEST_F(KinematicChainTest, TheEndComesToTheTarget)
{
    // Null stands for the end body that was set on the chain.
    EXPECT_EQ(chain->CountJoints(nullptr), 4);
    EXPECT_NEAR(chain->MeasureChainLength(nullptr), 3, 1e-5f);
    EXPECT_EQ(chain->FetchJoint(1), parts[1]);
    for (const JxVec3& target : {JxVec3{1, 2, 0.5f}, JxVec3{-1.5f, 1, 1}, JxVec3{0.5f, 1, -1}}) {
        ASSERT_EQ(chain->SolveToward(&target, nullptr, nullptr), 0);
        EXPECT_LT(DistanceTo(target), 0.15f) << "each pass leaves nine tenths of the way";
        EXPECT_NEAR(chain->MeasureChainLength(nullptr), 3, 1e-3f) << "joints turn and don't stretch";
    }

    // Out of reach: as far as the arm goes.
    const JxVec3 far{30, 0, 0};
    ASSERT_EQ(chain->SolveToward(&far, nullptr, nullptr), 0);
    EXPECT_LT(DistanceTo({3, 0, 0}), 0.2f);

    // A giant's arm comes as near, and so does his other one, which is mirrored.
    RQX3dEntity* const giant = CreateEntity();
    giant->AttachChild(parts[0]);
    // The scale of 30 makes the reach 90, and the targets lie about 62 away. The tolerance grows
    // by the same factor.
    for (const float side : {30.0f, -30.0f}) {
        giant->SetLocalTransform(JxMat4::Compose({}, {side, 30, 30}, {}));
        for (const JxVec3& high : {JxVec3{-20, 50, 30}, JxVec3{20, 50, -30}}) {
            ASSERT_EQ(chain->SolveToward(&high, nullptr, nullptr), 0);
            EXPECT_LT(DistanceTo(high), 0.2f * 30) << side;
        }
    }
    // The arm stays attached to the giant, so its size has to be undone before the next check.
    giant->SetLocalTransform({});

    RQX3dEntity* const reference = CreateEntity();
    reference->SetLocationXYZ(1, 1, 1);
    const JxVec3 near{0, 0, 0};
    // The target is given in the space of the reference, so its origin means (1, 1, 1) in the
    // world.
    ASSERT_EQ(chain->SolveToward(&near, reference, nullptr), 0);
    EXPECT_LT(DistanceTo({1, 1, 1}), 0.15f);
}

TEST_F(KinematicChainTest, JointsKeepToTheirLimits)
{
    QXJointLimits limits;
    limits.flags = QXJointLimits::TurnsAboutZ | QXJointLimits::LimitsZ;
    limits.minimum = {0, 0, -0.4f};
    limits.maximum = {0, 0, 0.4f};
    parts[0]->SetJointLimits(limits);
    const JxVec3 target{2, 1.5f, 0};
    ASSERT_EQ(chain->SolveToward(&target, nullptr, nullptr), 0);
    JxVec3 angles;
    JxMatrixToEulerAngles(parts[0]->GetLocalTransform(), angles.x, angles.y, angles.z);
    EXPECT_LE(std::abs(angles.z), 0.401f);
    EXPECT_LT(DistanceTo(target), 0.1f) << "the other joints do the rest";
}

TEST_F(KinematicChainTest, AnElbowLeavesItsLimits)
{
    // An upper arm and a forearm, in centimetres and in metres.
    QXJointLimits elbow;
    elbow.flags = QXJointLimits::TurnsAboutZ | QXJointLimits::LimitsZ;
    elbow.maximum = {0, 0, 2.6f};
    parts[1]->SetJointLimits(elbow);
    // The same arm in two sizes shows that the solver has no tolerance tied to one unit. The
    // distance is divided by the unit, so one bound serves both.
    for (const float unit : {1.0f, 0.01f}) {
        SCOPED_TRACE(unit);
        for (RQXBodyPart* const part : {parts[1], parts[2]})
            part->SetLocalTransform(JxMat4::Compose({30 * unit, 0, 0}, {1, 1, 1}, {}));
        const auto reach = [&](const JxVec3& target) {
            const JxVec3 place = target * unit;
            EXPECT_EQ(chain->SolveToward(&place, nullptr, parts[2]), 0);
            return JxLengthVec3(parts[2]->GetWorldTransform().GetRow(3) - place) / unit;
        };
        // At the limit of 2.6 the end is still 60 * cos(1.3) = 16 from the shoulder. This target
        // is 1.4 away and can't be reached, which presses the elbow against its limit. The next
        // one, at 44.6, needs it to open again.
        for (int i = 0; i < 10; ++i)
            reach({1, 1, 0}); // bends it as far as it goes
        for (int i = 0; i < 3; ++i)
            reach({30, 33, 0});
        for (float x = 30; x < 40; x += 0.2f)
            EXPECT_LT(reach({x, 33, 0}), 0.1f) << x;

        // An animation, which knows no limits, has bent it further.
        JxMat4 bent;
        JxMatrixFromEulerAngles(bent, 0, 0, 2.8f);
        // Setting the transform replaces the offset to the parent too, so the forearm's place has
        // to be put back in. The angle of 2.8 is beyond the limit and is taken as it is.
        bent.SetRow(3, {30 * unit, 0, 0});
        parts[1]->SetLocalTransform(bent);
        for (int i = 0; i < 3; ++i)
            reach({30, 33, 0});
        EXPECT_LT(reach({30, 33, 0}), 0.1f);
    }
}

TEST_F(KinematicChainTest, ImpossibleChainsAreRefused)
{
    const JxVec3 target{1, 1, 1};
    EXPECT_EQ(chain->SolveToward(nullptr, nullptr, nullptr), QXResults::InvalidParameter);
    // The new entity isn't below the start body, so no chain leads to it.
    EXPECT_EQ(chain->SolveToward(&target, nullptr, CreateEntity()), QXResults::InvalidKinematicChain);
    const JxVec3 start{0, 0, 0};
    EXPECT_EQ(chain->SolveToward(&start, nullptr, parts[1]), QXResults::InvalidKinematicChain)
        << "a single segment can't turn into its own start";
    QXJointLimits stiff;
    // No flag means no axis to turn about, and with all joints stiff nothing can move.
    stiff.flags = 0;
    for (RQXBodyPart* part : parts)
        part->SetJointLimits(stiff);
    EXPECT_EQ(chain->SolveToward(&target, nullptr, nullptr), QXResults::InvalidKinematicChain);

    context->DestroyObject(parts[3]);
    EXPECT_EQ(chain->FetchEndBody(), nullptr);
}

TEST_F(KinematicChainTest, BodiesAreSaved)
{
    const std::unique_ptr<QXChunk> chunk = chain->SaveState(nullptr, 0xFF);
    auto* const loaded = Create<RQXKinematicChain>(QXClassIds::KinematicChain, "loaded");
    // The state is loaded in the same context, so the saved bodies resolve to the very same
    // objects.
    ASSERT_EQ(loaded->LoadState(chunk.get(), nullptr), 0);
    EXPECT_EQ(loaded->FetchStartBody(), parts[0]);
    EXPECT_EQ(loaded->FetchEndBody(), parts[3]);
}

} // namespace
