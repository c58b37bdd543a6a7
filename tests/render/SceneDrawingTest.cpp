/*
 * Checks the order in which a scene is drawn, with entities that append their letter to a shared
 * string. The fixture is itself the SceneDrawing that the root node calls back, so it passes
 * entities on to Draw and puts brackets around what is drawn in a narrowed view. DrawFrame runs
 * the traversal and then the transparent list, with a bar between them. A result such as "o|1fn"
 * thus shows both passes at once.
 */
#include "render/scene/SceneDrawing.h"

#include "entities/grids/RQXPlace.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "tests/support/RenderEngineTest.h"

#include <string>

namespace {
/// Notes its letter when it is drawn. Everything is in view that isn't said to be outside.
class LetterEntity final : public RQX3dEntity
{
public:
    LetterEntity(char letter, std::string& drawn) : RQX3dEntity(nullptr), letter(letter), drawn(drawn)
    {
        GetNode().SetRenderMask(1);
    }

    bool WantsDrawing() const override { return true; }
    bool NeedsBlending() const override { return blended; }
    bool TestFrustum(QXRenderContext*, std::uint32_t) override
    {
        // Reports the node as wholly in view, so that a test can check whether its children are
        // still tested themselves.
        if (!outside)
            GetNode().ChangeFlags(RenderNode::Flags::FullyInside, 0);
        return !outside;
    }
    bool TestFrustumHierarchy(QXRenderContext*) override { return !outside; }
    bool Draw(QXRenderContext*, std::uint32_t) override
    {
        drawn += letter;
        return true;
    }

    const char letter;
    std::string& drawn;
    bool blended = false;
    bool outside = false;
};

class SceneDrawingTest : public RenderEngineTest, public SceneDrawing
{
protected:
    // The context is set in the body because the view is a member and doesn't exist before the
    // bases are built.
    SceneDrawingTest() : view(*manager) { renderContext = &view; }

    void DrawEntity(RQX3dEntity& entity, std::uint32_t drawFlags) override { entity.Draw(&view, drawFlags); }
    void NarrowView(const JxRect& pixels) override
    {
        narrowed = pixels;
        drawn += '[';
    }
    void RestoreView() override { drawn += ']'; }

    /// Along z.
    void LookFrom(const JxVec3& place)
    {
        viewpoint = place;
        JxMat4 fromWorld = JxIdentityMatrix;
        // The view isn't turned, so moving the world by the negated place is enough.
        fromWorld.SetRow(3, -place);
        view.rasterizerContext->SetTransform(QXTransformKind::View, fromWorld);
        view.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                             JxMat4::MakeProjection(1.0f, 1.0f, 1.0f, 100.0f));
    }
    void AddBlended(LetterEntity& entity, const JxBox& box)
    {
        // A test may call this again to give an entity another box, and then it must not be added
        // twice.
        if (entity.GetNode().GetParent() == nullptr)
            root.AddChild(entity.GetNode());
        entity.ForceBox(&box, true);
        entity.blended = true;
    }

    std::string DrawFrame()
    {
        drawn.clear();
        // Has to come first, as it leaves the blended entities for the transparent list.
        root.TraverseAndCull(*this, 0);
        drawn += '|';
        root.DrawTransparentList(*this, 0);
        return drawn;
    }

    FakeRenderContext view;
    RenderRootNode root;
    std::string drawn;
    JxRect narrowed;
};

TEST_F(SceneDrawingTest, DrawsHigherPrioritiesFirstAndSkipsWhatIsOutside)
{
    LetterEntity a('a', drawn), b('b', drawn), c('c', drawn), d('d', drawn), e('e', drawn);
    for (LetterEntity* entity : {&a, &b, &c})
        root.AddChild(entity->GetNode());
    a.SetDrawOrder(5);
    c.SetDrawOrder(5);
    // a and c share priority 5 and keep the order in which they were added; b has 0.
    EXPECT_EQ(DrawFrame(), "acb|");

    // A child's priority takes its parent along.
    d.AttachToParent(&b);
    e.AttachToParent(&b);
    e.SetDrawOrder(6);
    EXPECT_EQ(DrawFrame(), "acbed|");
    e.SetDrawOrder(0);
    c.outside = true;
    d.SetVisibility(0);
    EXPECT_EQ(DrawFrame(), "abe|");
    b.outside = true;
    // e vanishes with its parent b, though it isn't marked as outside itself.
    EXPECT_EQ(DrawFrame(), "a|");
}

TEST_F(SceneDrawingTest, ChildrenOfWhatIsWhollyInViewMayBeOutside)
{
    LetterEntity parent('p', drawn), child('c', drawn);
    root.AddChild(parent.GetNode());
    child.AttachToParent(&parent);
    parent.blended = true;
    child.outside = true;
    EXPECT_EQ(DrawFrame(), "|p");
}

TEST_F(SceneDrawingTest, PlacesAreSeenThroughTheirPortal)
{
    struct VisiblePlace final : RQXPlace
    {
        using RQXPlace::RQXPlace;
        // Keeps the place in view, so that only the portal decides what is drawn.
        bool TestFrustumHierarchy(QXRenderContext*) override { return true; }
    } place(nullptr);
    LetterEntity inside('i', drawn), behind('b', drawn);
    root.AddChild(place.GetNode());
    root.AddChild(behind.GetNode());
    place.AttachChild(&inside);
    place.SetDrawOrder(1);
    view.viewRectangle = {0, 0, 200, 100};
    EXPECT_EQ(DrawFrame(), "ib|");
    place.SetPortalRectangle({0.5f, 0, 1, 0.5f});
    EXPECT_EQ(DrawFrame(), "[i]b|");
    // The portal is given in fractions of the view: 0.5 to 1 of 200 pixels is 100 to 200, and 0 to
    // 0.5 of 100 is 0 to 50.
    EXPECT_EQ(narrowed, (JxRect{100, 0, 200, 50}));
    // Only 0.001 of 200 pixels wide, which is 0.2 of a pixel. The place is then skipped without
    // narrowing the view.
    place.SetPortalRectangle({0.5f, 0, 0.501f, 1});
    EXPECT_EQ(DrawFrame(), "b|") << "too small to see anything";
}

TEST_F(SceneDrawingTest, BlendedEntitiesComeLastAndFarthestFirst)
{
    LetterEntity far('f', drawn), near('n', drawn), opaque('o', drawn), first('1', drawn);
    const JxBox box{{1.0f, 1.0f, 1.0f}, {-1.0f, -1.0f, -1.0f}};
    float z = 10.0f;
    for (LetterEntity* entity : {&near, &far, &opaque, &first}) {
        root.AddChild(entity->GetNode());
        entity->ForceBox(&box, true);
        entity->SetLocation({0.0f, 0.0f, z += 10.0f});
        entity->blended = entity != &opaque;
    }
    view.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                         JxMat4::MakeProjection(1.0f, 1.0f, 1.0f, 100.0f));
    // Now the nearest, it would come last by distance, but its priority puts it before the other
    // blended ones.
    first.SetLocation({0.0f, 0.0f, 5.0f});
    first.SetDrawOrder(1);
    EXPECT_EQ(DrawFrame(), "o|1fn");
    near.SetLocation({0.0f, 0.0f, 60.0f});
    EXPECT_EQ(DrawFrame(), "o|1nf");
    far.blended = false;
    EXPECT_EQ(DrawFrame(), "fo|1n");
}

TEST_F(SceneDrawingTest, WhatStandsOnWaterIsDrawnAfterIt)
{
    LookFrom({0.0f, 10.0f, 0.0f});
    LetterEntity boat('b', drawn), water('w', drawn);
    // The boat's center is about 22 units from the eye and the water's only about 10, so sorting
    // by centers would draw the water over the boat. The boat's bottom at y = 0 touches the
    // water's top.
    AddBlended(boat, {{1.0f, 2.0f, 21.0f}, {-1.0f, 0.0f, 19.0f}});
    for (const float depth : {0.0f, 0.5f}) {
        AddBlended(water, {{90.0f, 0.0f, 90.0f}, {-90.0f, -depth, -90.0f}});
        EXPECT_EQ(DrawFrame(), "|wb") << depth;
    }

    // Sheets whose pivots lie elsewhere.
    LookFrom({-5.0f, 0.0f, 0.0f});
    // Both sheets span 10 to 30 in z, so only x can order them. Seen from x = -5, the boat at 1
    // lies in front of water at 2 but behind water at 0.5.
    AddBlended(boat, {{1.0f, 5.0f, 30.0f}, {1.0f, -5.0f, 10.0f}});
    for (const bool isBehind : {true, false}) {
        const float x = isBehind ? 2.0f : 0.5f;
        AddBlended(water, {{x, 5.0f, 30.0f}, {x, -5.0f, 10.0f}});
        EXPECT_EQ(DrawFrame(), isBehind ? "|wb" : "|bw");
    }
}

TEST_F(SceneDrawingTest, PanesBesideEachOtherMayBeTurned)
{
    LookFrom({});
    LetterEntity near('n', drawn), far('f', drawn);
    for (LetterEntity* pane : {&near, &far}) {
        AddBlended(*pane, {{5.0f, 5.0f, 0.0f}, {-5.0f, -5.0f, 0.0f}});
        pane->RotateAround({0.0f, 1.0f, 0.0f}, 0.7853982f);
    }
    near.SetLocation({0.0f, 0.0f, 30.0f});
    // Two units behind the other, but with the nearer edge.
    const JxMat4& frame = near.GetWorldTransform();
    // Picks the direction along the pane that leads towards the eye. At 45 degrees the two units
    // behind add about 1.4 to z and the four sideways take off about 2.8, so the farther pane has
    // its center at about 28.6, nearer than the other's 30.
    const float side = frame.GetRow(0).z < 0.0f ? 4.0f : -4.0f;
    far.SetLocation(frame.GetRow(3) + frame.GetRow(2) * 2.0f + frame.GetRow(0) * side);
    EXPECT_EQ(DrawFrame(), "|fn");

    // What sticks in a pane doesn't flicker while both turn.
    AddBlended(far, {{1.0f, 2.0f, 0.0f}, {-1.0f, 0.0f, 0.0f}});
    for (int step = 0; step < 50; ++step) {
        for (LetterEntity* pane : {&near, &far})
            pane->RotateAround({0.0f, 1.0f, 0.0f}, 0.01f);
        // Puts the small pane into the plane of the large one, where it covers 0.3 to 2.3 of a
        // half width of 5. Rounding could place it on either side, yet the order must stay the
        // same. The location is set after both have turned, because it follows the new axis.
        far.SetLocation(near.GetWorldTransform().GetRow(3) + near.GetWorldTransform().GetRow(0) * 1.3f);
        EXPECT_EQ(DrawFrame(), "|fn") << step;
    }
}
} // namespace
