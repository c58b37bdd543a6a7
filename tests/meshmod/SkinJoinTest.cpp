/*
 * Tests a behaviour that makes the vertices of one mesh, the sleeve, follow nearby vertices of
 * other objects' meshes. The fixture builds a sleeve and two limbs, and the tests then run the
 * join, move the objects and draw. Matching happens when the join runs, while the sleeve's
 * vertices are rewritten on drawing, so each check of a position needs a Draw before it. Positions
 * are compared in the sleeve's own space.
 */
#include "behavior/parameters/QXParameterTypes.h"
#include "tests/meshmod/MeshBehaviorsTest.h"

#include <cmath>
#include <random>

namespace {
/// A sleeve between two limbs that lie a unit from its ends.
class SkinJoinTest : public MeshBehaviorsTest
{
protected:
    SkinJoinTest() : view(*static_cast<RQXRenderManager*>(context->GetRenderManager()))
    {
        sleeve = AddMesh("sleeve", {{0, 0, 0}, {4, 0, 0}, {-9, 0, 0}});
        upper = AddLimb("upper", {1, 0, 0});
        lower = AddLimb("lower", {3, 0, 0});
        // With a reach of 1.5, sleeve vertex 0 pairs with upper and vertex 1 with lower, each 1
        // away. Vertex 2 at x = -9 is 10 from the nearest limb and stays free.
        join = Make("Skin Join", entity, {"1.5", "upper", "lower"});
        join->InvokeCallback(QXBehaviorMessage::ParametersEdition);
    }

    // Vertex 0 gets no position because the tests count on it lying at the limb's origin. Vertex 1
    // is 50 away, beyond the join's reach.
    RQX3dEntity* AddLimb(const char* name, const JxVec3& position)
    {
        auto* limb = Create<RQX3dEntity>(QXClassIds::Object3d, name);
        auto* mesh = Create<QXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(2);
        mesh->SetVertexPosition(1, {0, 50, 0});
        mesh->SetVertexNormal(0, {0, 1, 0});
        limb->SelectMesh(mesh);
        limb->SetLocation(position);
        return limb;
    }
    void Draw() { EXPECT_TRUE(entity->Draw(&view, 0)); }

    QXMesh* sleeve;
    RQX3dEntity* upper;
    RQX3dEntity* lower;
    QXBehavior* join;
    FakeRenderContext view;
};

TEST_F(SkinJoinTest, VerticesStayOnTheirPartners)
{
    EXPECT_EQ(Run(join), 1);
    // Moving the sleeve by -2 after the join puts upper, still at x = 1, at x = 3 in the sleeve's
    // space, and lower at (5, 5, 0).
    entity->SetLocation({-2, 0, 0});
    lower->SetLocation({3, 5, 0});
    lower->RotateAround({0, 0, 1}, 1.5707964f);
    Draw();
    ExpectAt(sleeve, 0, {3, 0, 0});
    ExpectAt(sleeve, 1, {5, 5, 0});
    ExpectAt(sleeve, 2, {-9, 0, 0});
    JxVec3 normal;
    sleeve->GetVertexNormal(1, normal);
    // The quarter turn about z takes the limb's normal from y onto the x axis; the sign is left
    // open.
    EXPECT_NEAR(std::fabs(normal.x), 1.0f, 1e-5f);

    // Without one limb the other keeps its own vertices.
    context->DestroyObject(upper);
    lower->SetLocation({3, 6, 0});
    Draw();
    ExpectAt(sleeve, 0, {3, 0, 0});
    ExpectAt(sleeve, 1, {5, 6, 0});

    // The vertex count now differs from the three that were joined, first above and then below,
    // and drawing has to cope with both.
    sleeve->SetVertexCount(5);
    Draw();
    sleeve->SetVertexCount(1);
    Draw();

    sleeve->SetVertexPosition(0, {});
    EXPECT_EQ(Run(join, 1), 0);
    Draw();
    ExpectAt(sleeve, 0, {});
}

TEST_F(SkinJoinTest, JoiningFollowsTheScript)
{
    // Puts vertex 0 back at the origin before drawing, so x = 1 can only come from this draw and
    // not from an earlier one.
    const auto joinsAfter = [&](QXBehaviorMessage message) {
        join->InvokeCallback(message);
        sleeve->SetVertexPosition(0, {});
        Draw();
        JxVec3 position;
        sleeve->GetVertexPosition(0, position);
        return position.x == 1.0f;
    };
    Run(join);
    EXPECT_FALSE(joinsAfter(QXBehaviorMessage::Pause));
    EXPECT_TRUE(joinsAfter(QXBehaviorMessage::Resume));
    EXPECT_FALSE(joinsAfter(QXBehaviorMessage::NewScene)); // which doesn't hold the entity
    EXPECT_TRUE(joinsAfter(QXBehaviorMessage::ActivateScript));
    EXPECT_FALSE(joinsAfter(QXBehaviorMessage::Reset));
    // Reset ends the join for good: unlike after Pause, Resume doesn't bring it back until the
    // behaviour runs again.
    EXPECT_FALSE(joinsAfter(QXBehaviorMessage::Resume));
    Run(join);
    // The entity must still draw once the behaviour that joined it is gone.
    context->DestroyObject(join);
    Draw();
}

TEST_F(SkinJoinTest, OutOfViewASleeveBorrowsABoxUntilItIsSwitchedOff)
{
    entity->SetLocation({1e6f, 0, 0});
    Draw();
    // The box is only borrowed for an entity out of view, so the rest would prove nothing if this
    // didn't hold.
    ASSERT_TRUE(entity->WasFullyOutside());
    const JxBox own = entity->GetBox(false);
    Run(join);
    EXPECT_NE(entity->GetBox(false).max, own.max);
    Run(join, 1);
    EXPECT_EQ(entity->GetBox(false).max, own.max);
}

TEST_F(SkinJoinTest, EachVertexFindsTheNearestOfMany)
{
    constexpr int Count = 400;
    std::mt19937 random(3);
    const auto scatter = [&random](QXMesh* mesh) {
        mesh->SetVertexCount(Count);
        for (int i = 0; i < Count; ++i)
            mesh->SetVertexPosition(i, {static_cast<float>(random() % 12), static_cast<float>(random() % 12),
                                        static_cast<float>(random() % 12)});
    };
    scatter(sleeve);
    QXMesh* limb = upper->GetActiveMesh();
    scatter(limb);
    // Comparisons with NaN are false, so the search below passes over this vertex, and the join
    // has to do the same.
    limb->SetVertexPosition(7, {NAN, 0, 0});
    upper->SetLocation({});
    lower->SelectMesh(nullptr);
    JxVec3 expected[Count];
    for (int i = 0; i < Count; ++i) {
        sleeve->GetVertexPosition(i, expected[i]);
        // A copy, since expected[i] is overwritten during the search and distances must be
        // measured from the starting place.
        const JxVec3 from = expected[i];
        float nearest = 1.5f;
        for (int k = 0; k < Count; ++k) {
            JxVec3 place;
            limb->GetVertexPosition(k, place);
            // On whole coordinates many distances tie, and the strict comparison keeps the lowest
            // index. Neighbours at 1 and 1.41 are within 1.5, but 1.73 is not.
            if (const float distance = JxLengthVec3(place - from); distance < nearest) {
                nearest = distance;
                expected[i] = place;
            }
        }
    }
    join->InvokeCallback(QXBehaviorMessage::ParametersEdition);
    Run(join);
    Draw();
    for (int i = 0; i < Count; ++i)
        ExpectAt(sleeve, i, expected[i]);
}

TEST_F(SkinJoinTest, FurtherInputsBecomeObjects)
{
    join->CreateInputParameterByGuid("more", QXParameterTypes::Float);
    join->InvokeCallback(QXBehaviorMessage::ParametersEdition);
    EXPECT_STREQ(join->FetchInputParam(3)->GetName(), "Object 3");
    EXPECT_EQ(join->FetchInputParam(3)->GetTypeGuid(), QXGetClassParameterGuid(QXClassIds::Object3d));
    EXPECT_STREQ(join->FetchInputParam(2)->GetName(), "Object 2");
}
} // namespace
