/*
 * Checks how the world matrix of an RQX3dEntity follows aiming, moving, turning, scaling and
 * changes of frame. Rows 0 to 2 of that matrix are the right, up and forward axes times their
 * scales and row 3 is the position, so the checks can read single rows. The fixture makes entities
 * at a chosen place, and a null reference stands for world space. Several tests go there and back
 * through a pair of calls and compare the result with the start.
 */
#include "behavior/scenes/QXLevel.h"
#include "tests/mathlib/RandomMath.h"
#include "tests/support/RenderEngineTest.h"

namespace {
class Entity3dTransform : public RenderEngineTest
{
protected:
    RQX3dEntity* CreateAt(const JxVec3& position, const JxVec3& scale, const JxQuat& rotation = {})
    {
        RQX3dEntity* entity = CreateEntity();
        entity->BuildWorldTransform(position, scale, rotation);
        return entity;
    }
};

TEST_F(Entity3dTransform, AimsAtPoints)
{
    constexpr JxVec3 x = JxAxisX, y = JxAxisY, z = JxAxisZ;
    struct Case
    {
        const char* name;
        JxVec3 way;
        JxVec3 right, up, direction;
    };
    // Right is the cross product of up and direction, as in z × y = -x for "up". The 1e-7 of
    // "almost down" becomes one float step, about 1.19e-7, when added to the position's x of 1,
    // and even that decides the up axis: x instead of the z of "down".
    const Case cases[] = {
        {"to the side", {5.0f, 0.0f, 0.0f}, -z, y, x}, {"up", {0.0f, 5.0f, 0.0f}, -x, z, y},
        {"down", {0.0f, -5.0f, 0.0f}, x, z, -y},       {"almost down", {1e-7f, -5.0f, 0.0f}, -z, x, -y},
        {"behind", {0.0f, 0.0f, -5.0f}, -x, y, -z},    {"at its own position", {}, x, y, z},
    };
    const JxVec3 position{1.0f, 2.0f, 3.0f};
    for (const Case& expected : cases) {
        SCOPED_TRACE(expected.name);
        RQX3dEntity* entity = CreateAt(position, {2.0f, 3.0f, 4.0f});
        entity->AimAt(position + expected.way);
        const JxMat4& world = entity->GetWorldTransform();
        // The lengths 2, 3 and 4 have to outlast the aiming. The position may not change at all,
        // hence the tolerance of 0 in the last check.
        ExpectNear(world.GetRow(0), expected.right * 2.0f, 1e-5f);
        ExpectNear(world.GetRow(1), expected.up * 3.0f, 1e-5f);
        ExpectNear(world.GetRow(2), expected.direction * 4.0f, 1e-5f);
        ExpectNear(world.GetRow(3), position, 0.0f);
    }

    // With a scene from before 7 March 2008 nothing aims straight up or down.
    for (const auto& [version, height] : {std::pair{0x06032008u, 0.0f}, {0x07032008u, 1.0f}}) {
        // The version is set apart from the entity, so it has to be in place before the aiming. A
        // height of 0 means that the forward axis stayed level, 1 that it points straight up.
        QXSetLoadedFileVersion(version);
        RQX3dEntity* entity = CreateEntity();
        entity->AimAt({0.0f, 5.0f, 0.0f});
        EXPECT_EQ(entity->GetWorldTransform().GetRow(2).y, height);
    }
    // The version outlives this test, so it is put back for those that follow.
    QXSetLoadedFileVersion(0);
}

TEST_F(Entity3dTransform, TurnsAndMovesInTheFrameOfAReference)
{
    // The reference's x axis points up, its y axis to the left.
    const JxQuat quarter = JxQuat::FromAxisAngle(JxAxisZ, 1.5707964f);
    RQX3dEntity* reference = CreateAt({10.0f, 0.0f, 0.0f}, {1.0f, 1.0f, 1.0f}, quarter);
    JxVec3 up;
    reference->VectorToFrame(up, JxAxisX);

    RQX3dEntity* entity = CreateEntity();
    // A move uses the axes of the reference but not its position: 2 along its x is 2 up.
    // SetLocation below adds the position, too, which brings in the 10.
    entity->MoveBy({2.0f, 0.0f, 0.0f}, reference);
    ExpectNear(entity->GetWorldTransform().GetRow(3), up * 2.0f, 1e-5f);
    entity->SetLocation({2.0f, 0.0f, 0.0f}, reference);
    ExpectNear(entity->GetWorldTransform().GetRow(3), up * 2.0f + JxVec3{10.0f, 0.0f, 0.0f}, 1e-5f);

    JxQuat rotation;
    // No rotation in the reference's frame is the reference's own rotation in the world.
    entity->SetRotation(JxQuat(), reference);
    entity->SetRotation(JxQuat(), entity); // it stays as it is
    entity->GetRotation(rotation);
    ExpectNear(rotation, quarter, 1e-5f);
    entity->GetRotation(rotation, reference);
    ExpectNear(rotation, JxQuat(), 1e-5f);
}

TEST_F(Entity3dTransform, PointsAndVectorsGoThereAndBack)
{
    RandomMath random;
    const auto place = [&] { return CreateAt(random.Vec3(9.0f), {1.0f, 2.0f, 0.5f}, random.Rotation()); };
    for (int i = 0; i < 50; ++i) {
        const RQX3dEntity* entity = place();
        // Every fifth round, from i = 0 on, goes through world space instead of another entity.
        const RQX3dEntity* reference = i % 5 == 0 ? nullptr : place();
        const JxVec3 point = random.Vec3(9.0f);
        JxVec3 out, points[] = {point, point};
        entity->PointToFrame(out, point, reference);
        // Input and output are the same vector here, so the result may not be written before the
        // input has been read in full. The array calls below get the same treatment.
        entity->PointFromFrame(out, out, reference);
        ExpectNear(out, point, 1e-4f);
        entity->VectorToFrame(out, point, reference);
        entity->VectorFromFrame(out, out, reference);
        ExpectNear(out, point, 1e-4f);
        entity->PointsToFrame(points, points, 2, reference);
        entity->PointsFromFrame(points, points, 2, reference);
        ExpectNear(points[1], point, 1e-4f);
    }
}

TEST_F(Entity3dTransform, ScaleSurvivesRotationsAndChildrenStay)
{
    RQX3dEntity* entity = CreateAt({1.0f, 2.0f, 3.0f}, {2.0f, 3.0f, 4.0f});
    RQX3dEntity* child = CreateAt({4.0f, 4.0f, 4.0f}, {1.0f, 1.0f, 1.0f});
    child->AttachToParent(entity);
    const JxMat4 place = child->GetWorldTransform();
    for (int i = 0; i < 20; ++i)
        entity->SetRotation(JxQuat::FromAxisAngle(JxAxisY, 0.1f * i), nullptr, true, true);
    // These are 0.1 degrees a step, 2000 degrees in all. Rounding errors of so many steps would
    // add up in the scale if nothing held it.
    for (int i = 0; i < 20000; ++i)
        entity->RotateAround(JxAxisY, 0.0017453293f, nullptr, true);
    JxVec3 scale;
    entity->GetScaling(scale);
    ExpectNear(scale, {2.0f, 3.0f, 4.0f}, 1e-4f);
    // The comparison is exact: the child's world matrix may not pick up even a rounding error
    // while its parent turns.
    EXPECT_EQ(child->GetWorldTransform(), place);
}

TEST_F(Entity3dTransform, RotationsGoThereAndBackWhateverIsMirrored)
{
    RandomMath random;
    // The digits of i choose the case: 2 × 2 × 2 × 4 = 32 combinations, each met twice at other
    // random places. So i = 13 has a mirrored entity, a plain parent, true as the flag for
    // attaching, and the parent as reference.
    for (int i = 0; i < 64; ++i) {
        // Whole scales, since a turned child of what is stretched has no right angles.
        const auto place = [&](bool isMirrored) {
            return CreateAt(random.Vec3(9.0f), {isMirrored ? -2.0f : 2.0f, 2.0f, 2.0f}, random.Rotation());
        };
        RQX3dEntity* const entity = place(i % 2 != 0);
        RQX3dEntity* const parent = place(i / 2 % 2 != 0);
        const RQX3dEntity* const references[] = {nullptr, parent, place(false), place(true)};
        entity->AttachToParent(parent, i / 4 % 2 != 0);
        // Taken after attaching, so that whatever this does to the entity isn't counted as a
        // change by the rotation.
        const JxMat4 before = entity->GetWorldTransform();
        const RQX3dEntity* const reference = references[i / 8 % 4];
        JxQuat rotation;
        entity->GetRotation(rotation, reference);
        entity->SetRotation(rotation, reference, false, true);
        for (int row = 0; row < 4; ++row)
            ExpectNear(entity->GetWorldTransform().GetRow(row), before.GetRow(row), 1e-4f);
    }
}

TEST_F(Entity3dTransform, ScalesOfZeroLeaveDirections)
{
    RQX3dEntity* entity = CreateAt({}, {2.0f, 2.0f, 2.0f});
    // A scale of 0 ends up as 1e-7, which keeps the axis's direction in the matrix. The tolerance
    // of 1e-12 tells this from a real 0.
    entity->SetScaling({0.0f, 1.0f, 1.0f});
    ExpectNear(entity->GetWorldTransform().GetRow(0), {1e-7f, 0.0f, 0.0f}, 1e-12f);

    JxMat4 flat;
    // This row has no direction left to scale. SetScaling falls back to the y axis for it, and the
    // multiplication then makes 6 out of 3.
    flat.SetRow(1, JxZeroVec3);
    entity->SetLocalTransform(flat);
    entity->SetScaling({3.0f, 3.0f, 3.0f});
    ExpectNear(entity->GetWorldTransform().GetRow(1), {0.0f, 3.0f, 0.0f}, 1e-6f);
    entity->MultiplyScaling({1.0f, 2.0f, 1.0f}, false, false);
    ExpectNear(entity->GetWorldTransform().GetRow(1), {0.0f, 6.0f, 0.0f}, 1e-6f);
}
} // namespace
