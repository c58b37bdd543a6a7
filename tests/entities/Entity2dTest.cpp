/*
 * Tests how 2D entities are laid out, ordered, drawn, picked and stored. The tests build small
 * trees through Make, change them, and read the result back as rectangles, as a string of names in
 * drawing order, or as the draws that the recorder has kept. Many expected numbers come from the
 * fixture's view, which is 200 by 100 pixels with its corner at (20, 10). When a test changes the
 * rectangle of the view, it calls Render2D before it compares, because rendering is what carries
 * the new size to the entities.
 */
#include "entities/sprites/RQX2dEntity.h"

#include "Sources/files/QXFile.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/scenes/QXLevel.h"
#include "geometry/material/RQXTexture.h"
#include "render/QXMaterialEffect.h"
#include "render/rasterizer/QXRenderStates.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/ScriptedShader.h"
#include "tests/support/TempFolder.h"

#include <algorithm>
#include <random>
#include <string>

namespace {

using Flags = QX2dEntityFlags;

// Adds a view to the engine that the base class sets up. The view is built on the manager and
// context of that base, so the destructor gives it up while both still stand.
class Entity2d : public RenderEngineTest
{
protected:
    Entity2d() : view(std::make_unique<FakeRenderContext>(*manager, context))
    {
        // The corner is not zero, so that a place in the view and a place on the target differ: an
        // entity at x = 30 is drawn at x = 50.
        view->viewRectangle = {20.0f, 10.0f, 220.0f, 110.0f};
        view->windowRectangle = {0.0f, 0.0f, 400.0f, 300.0f};
    }
    ~Entity2d() override { view.reset(); }

    /// Drawn in every scene.
    RQX2dEntity* Make(const char* name = nullptr, const JxRect& rect = {}, RQX2dEntity* parent = nullptr)
    {
        auto* const entity = Create<RQX2dEntity>(QXClassIds::Entity2d, name);
        entity->AddObjectFlags(QXObjectFlags::WorkingObject);
        // Rectangles of children count from the same origin as those of their parents, so the
        // place can be set before the parent is known and stays as it is when the entity is
        // attached.
        entity->SetScreenRect(rect);
        // Without a parent the entity goes below the front root, where NamesBelow finds it.
        entity->SetParent2D(parent);
        return entity;
    }

    /// Names of all below the entity, in the order of drawing.
    static std::string NamesBelow(const RQX2dEntity* top)
    {
        std::string names;
        // Null asks for the first entity below the top, and each result asks for the one after it.
        // The top itself is not part of the string.
        for (const RQX2dEntity* entity = nullptr; (entity = top->NextInHierarchy2D(entity)) != nullptr;)
            names += entity->GetName();
        return names;
    }

    static JxRect RectOf(const RQX2dEntity* entity)
    {
        JxRect rect;
        entity->GetScreenRect(rect);
        return rect;
    }

    std::unique_ptr<FakeRenderContext> view; ///< the main one
    RasterizerRecorder& recorder = RasterizerRecorder::Instance();
};

} // namespace

TEST_F(Entity2d, ChildrenFollowTheirParentByTheirAnchors)
{
    constexpr std::uint32_t All =
        Flags::AnchorLeft | Flags::AnchorRight | Flags::AnchorTop | Flags::AnchorBottom;
    struct Case
    {
        std::uint32_t anchors;
        JxRect expected; ///< after the parent has become larger and moved
        JxRect expectedBelow;
    };
    // The parent grows from 100 by 100 to 200 by 300 and its corner moves to (10, 10). An anchored
    // edge keeps its distance: the right edge at 30 was 70 away from 100, so it lands at 210 - 70
    // = 140. With one anchor the size of 20 stays, with both it stretches. Without anchors the
    // centre keeps its fraction: 20 of 100 is 0.2, so x becomes 10 + 0.2 * 200 = 50 and the edges
    // are 40 and 60.
    const Case cases[] = {
        {Flags::AnchorLeft | Flags::AnchorTop, {20, 20, 40, 40}, {25, 25, 35, 35}},
        {Flags::AnchorRight | Flags::AnchorBottom, {120, 220, 140, 240}, {125, 225, 135, 235}},
        {All, {20, 20, 140, 240}, {25, 25, 135, 235}},
        {0, {40, 60, 60, 80}, {45, 65, 55, 75}},
    };
    for (const Case& expected : cases) {
        RQX2dEntity* const parent = Make("p", {0, 0, 100, 100});
        RQX2dEntity* const child = Make("c", {10, 10, 30, 30}, parent);
        RQX2dEntity* const below = Make("b", {15, 15, 25, 25}, child);
        // The second argument clears the anchors that the case leaves out, so that those an entity
        // starts with do not count.
        child->ChangeFlags2D(expected.anchors, All & ~expected.anchors);
        // Anchored on all sides, this one keeps its margin of 5 to the child and so shows that a
        // change travels down more than one level.
        below->ChangeFlags2D(All, 0);
        parent->SetScreenRect({10, 10, 210, 310});
        EXPECT_EQ(RectOf(child), expected.expected) << expected.anchors;
        EXPECT_EQ(RectOf(below), expected.expectedBelow) << expected.anchors;
        parent->SetScreenRect({0, 0, 1, 1}, true);
        EXPECT_EQ(RectOf(child), expected.expected) << "children that are kept";
    }

    // A parent without width has no middle.
    RQX2dEntity* const parent = Make("p", {10, 10, 10, 20});
    RQX2dEntity* const child = Make("c", {12, 10, 14, 12}, parent);
    // Without anchors the place would come from a division by the parent's width, which is 0 here.
    // The distance of 2 to the left edge is kept instead: 20 + 2 = 22.
    child->ChangeFlags2D(0, All);
    parent->SetScreenRect({20, 10, 120, 20});
    EXPECT_EQ(RectOf(child), (JxRect{22, 10, 24, 12}));
}

TEST_F(Entity2d, FractionsFollowTheView)
{
    RQX2dEntity* const entity = Make("e", {50, 25, 100, 50});
    RQX2dEntity* const child = Make("c", {50, 25, 75, 50}, entity);
    entity->SetUseRelativeRect(true);
    child->SetUseRelativeRect(true);
    JxVec2 extent;
    // In fractions of the 200 by 100 view, a size of 50 by 25 is 0.25 both ways.
    EXPECT_EQ(entity->GetExtent(extent, true), 0);
    EXPECT_EQ(extent, (JxVec2{0.25f, 0.25f}));
    entity->Render2D(view.get());

    view->viewRectangle = {0.0f, 0.0f, 400.0f, 400.0f};
    entity->Render2D(view.get());
    // The left edge was 50 of 200, a quarter, and is now a quarter of 400. The top was 25 of 100
    // and also becomes 100.
    EXPECT_EQ(RectOf(entity), (JxRect{100, 100, 200, 200}));
    EXPECT_EQ(RectOf(child), (JxRect{100, 100, 150, 200}));
    // Only the corner moves, to half of 400. The size of 100 by 100 remains.
    entity->SetCornerPosition({0.5f, 0.0f}, true);
    EXPECT_EQ(RectOf(entity), (JxRect{200, 0, 300, 100}));

    entity->SetUseRelativeRect(false);
    // Once the entity is no longer placed in fractions, asking for them fails, while the rectangle
    // in pixels stays where the fractions had put it.
    EXPECT_EQ(entity->GetExtent(extent, true), -1);
    EXPECT_EQ(RectOf(entity), (JxRect{200, 0, 300, 100}));
}

TEST_F(Entity2d, TheFractionsThatWereGivenLastHold)
{
    RQX2dEntity* const entity = Make("e");
    // An empty view offers no size to turn fractions into pixels. They have to be kept until the
    // real rectangle is back, when 0.25 of 200 gives 50.
    const JxRect window = std::exchange(view->viewRectangle, {});
    entity->SetUseRelativeRect(true);
    entity->SetRelativeRect({0.25f, 0.25f, 0.5f, 0.5f});
    view->viewRectangle = window;
    entity->Render2D(view.get());
    EXPECT_EQ(RectOf(entity), (JxRect{50, 25, 100, 50}));

    // The view grows while nobody draws the entity.
    entity->SetScreenRect({20, 10, 40, 20});
    // The pixels above were given for the 200 by 100 view, so they mean 0.1 and 0.2 of it. In the
    // doubled view the left edge goes from 20 to 40.
    view->viewRectangle = {0.0f, 0.0f, 400.0f, 200.0f};
    entity->Render2D(view.get());
    EXPECT_EQ(RectOf(entity), (JxRect{40, 20, 80, 40}));
}

// Panels in panels, placed in fractions or by anchors, whatever is asked on the way.
TEST_F(Entity2d, LayoutsReturnWithTheSizeOfTheirParent)
{
    // The fixed seed gives the same layouts in each run, so a round that fails can be repeated.
    std::mt19937 random(3);
    const auto below = [&](int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); };
    for (int round = 0; round < 200; ++round) {
        RQX2dEntity* const top = Make("t", {0, 0, 640, 480});
        std::vector<RQX2dEntity*> entities{top};
        std::vector<JxRect> places{RectOf(top)};
        for (int i = 0; i < 8; ++i) {
            const JxVec2 corner{static_cast<float>(below(500)), static_cast<float>(below(400))};
            const JxRect place{corner.x, corner.y, corner.x + 16, corner.y + 16};
            // The parent is picked among the entities made so far, so the tree cannot contain a
            // circle. The child may well lie outside its parent.
            RQX2dEntity* const entity = Make(
                "e", place, entities[static_cast<std::size_t>(below(static_cast<int>(entities.size())))]);
            // The factor turns a number from 0 to 15 into a combination of the four anchors, which
            // relies on their bits lying side by side from AnchorLeft on.
            entity->ChangeFlags2D(static_cast<std::uint32_t>(below(16)) * Flags::AnchorLeft,
                                  15 * Flags::AnchorLeft);
            entity->SetUseRelativeRect(below(2) == 0);
            entities.push_back(entity);
            places.push_back(place);
        }
        // The top doubles to 1280 by 960 and returns to 640 by 480, so the places from the start
        // must come back.
        for (const float width : {1280.0f, 640.0f}) {
            top->SetScreenRect({0, 0, width, width * 0.75f});
            for (const RQX2dEntity* entity : entities) {
                // The answer is not used. Asking some entities between the resize and the drawing
                // must not change where they end up.
                if (below(2) == 0)
                    entity->GetReferenceRect();
            }
            top->Render2D(view.get());
        }
        for (std::size_t i = 0; i < entities.size(); ++i) {
            // Growing and shrinking rounds the floats twice on every level, so a tenth of a pixel
            // is allowed.
            EXPECT_NEAR(RectOf(entities[i]).left, places[i].left, 0.1f) << "round " << round;
            EXPECT_NEAR(RectOf(entities[i]).bottom, places[i].bottom, 0.1f) << "round " << round;
        }
        context->DestroyObject(top);
    }
}

TEST_F(Entity2d, StandsInOneListInDrawOrder)
{
    RQX2dEntity* const front = manager->Get2dRoot(false);
    RQX2dEntity* const back = manager->Get2dRoot(true);
    RQX2dEntity* const a = Make("a");
    RQX2dEntity* const b = Make("b");
    RQX2dEntity* const c = Make("c", {}, b);
    Make("d", {}, b);
    Make("e", {}, c);
    // A new entity goes ahead of its equals, so b stands before a and d before c. The order of 1
    // would keep a last in any case, and children follow directly after their parent.
    a->SetDrawOrder(1);
    EXPECT_EQ(NamesBelow(front), "bdcea");

    EXPECT_FALSE(b->SetParent2D(b));
    // The first child of c is e, which stands below b, so this would close a circle just as the
    // line before. The two roots cannot be moved either, and a refused call leaves the list as it
    // was.
    EXPECT_FALSE(b->SetParent2D(c->ChildAt2D(0)));
    EXPECT_FALSE(front->SetParent2D(nullptr));
    EXPECT_FALSE(back->SetParent2D(a));
    EXPECT_EQ(NamesBelow(front), "bdcea");

    // The layer belongs to the whole subtree: c, d and e move along with b.
    b->SetBackLayer(true);
    EXPECT_TRUE(c->IsBackLayer());
    EXPECT_EQ(NamesBelow(front), "a");
    EXPECT_EQ(NamesBelow(back), "bdce");
    b->SetBackLayer(false);
    a->SetBackLayer(true);
    b->SetParent2D(a);
    EXPECT_TRUE(c->IsBackLayer());
    // Losing its parent does not bring b back to the front. It stays in the layer it took over
    // from a, as the list of the back root shows further down.
    b->SetParent2D(nullptr);
    a->SetBackLayer(false);

    // What stood below a destroyed entity moves up, and nobody keeps the entity.
    a->SetParent2D(back);
    context->DestroyObject(c);
    // The place of c below b is taken by e, ahead of d, and a still comes last by its order of 1.
    EXPECT_EQ(NamesBelow(back), "beda");
    context->DestroyObject(a);
    context->DestroyObject(b);
    EXPECT_EQ(NamesBelow(back), "ed");
    EXPECT_EQ(NamesBelow(front), "");
}

TEST_F(Entity2d, EqualsKeepTheirOrderInCopiesAndResets)
{
    RQX2dEntity* const panel = Make("p");
    // Made in the order c, b, a, they read as abc, since each goes ahead of its equals. Inserting
    // copies one after another in that way would turn the order round.
    RQX2dEntity* const c = Make("c", {}, panel);
    Make("b", {}, panel);
    Make("a", {}, panel);
    QXObject* copy = panel;
    for (int i = 0; i < 2; ++i) {
        QXDependencyOptions options = QXCopyDependencyOptions(QXDependencyMode::Copy);
        // With all bits set for this class, the copy takes the children along.
        options.masks[QXClassIds::Entity2d] = ~0u;
        copy = context->CopyObject(copy, &options);
        ASSERT_NE(copy, nullptr);
        EXPECT_EQ(NamesBelow(static_cast<RQX2dEntity*>(copy)), "abc");
    }
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(c, ~0u);
    QXLoadObjectState(c, state.get());
    // Linking c anew would put it first and give cab, so loading its own state must leave it in
    // its place.
    c->AfterLoad();
    EXPECT_EQ(NamesBelow(panel), "abc");
}

TEST_F(Entity2d, SiblingsKeepTheirOrderInFiles)
{
    const RQX2dEntity* const front = manager->Get2dRoot(false);
    std::mt19937 random(1);
    for (int round = 0; round < 10; ++round) {
        std::vector<QXObject*> made;
        for (const char* name : {"a", "b", "c", "d", "e", "f"})
            made.push_back(Make(name, {}, made.size() < 3 ? nullptr : static_cast<RQX2dEntity*>(made[0])));
        // The root now holds c, b and a, and a holds f, d and, by its order, e. The names read
        // cbafde.
        static_cast<RQX2dEntity*>(made[4])->SetDrawOrder(1);
        const std::string names = NamesBelow(front);

        // Members of a scene stand in any order once some have left it.
        auto* const scene = Create<QXScene>(QXClassIds::Scene);
        // The order in the scene no longer tells anything about the siblings, so the file itself
        // has to carry it.
        std::ranges::shuffle(made, random);
        for (QXObject* object : made)
            scene->InsertObject(static_cast<QXSceneObject*>(object), false);
        const TempFolder folder;
        ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {scene}), 0);
        // The originals must be gone before loading, or the list would show both them and the
        // loaded ones.
        for (QXObject* object : made)
            context->DestroyObject(object);
        const std::vector<QXObject*> loaded = SceneFileReader(folder.File("scene.zko")).LoadInto(*context);
        EXPECT_EQ(NamesBelow(front), names);
        for (QXObject* object : loaded)
            context->DestroyObject(object);
    }
}

TEST_F(Entity2d, FilesHoldNothingFromScenesThatStayBehind)
{
    auto* const level = Create<QXLevel>(QXClassIds::Level);
    auto* const scene = Create<QXScene>(QXClassIds::Scene);
    // The dynamic scene is part of the level but is not written to the file, and with it panel and
    // x stay out.
    auto* const temporary = Create<QXScene>(QXClassIds::Scene, nullptr, QXCreationOptions::Dynamic);
    level->AddScene(scene);
    level->AddScene(temporary);
    RQX2dEntity* const panel = Make("panel");
    for (RQX2dEntity* entity : {panel, Make("x")})
        temporary->InsertObject(entity, false);
    for (RQX2dEntity* entity : {Make("a"), Make("b", {}, panel), Make("c", {}, panel), Make("d", {}, panel)})
        scene->InsertObject(entity, false);
    EXPECT_EQ(NamesBelow(panel), "dcb");

    const TempFolder folder;
    ASSERT_EQ(SaveObjects(folder.File("level.zko"), {level}), 0);
    // The view was built on the present manager and context, so it has to go before they are
    // replaced.
    view.reset();
    MakeContext();
    SceneFileReader(folder.File("level.zko")).LoadInto(*context);
    // The three from the panel now stand directly below the root, still in the order d, c, b, and
    // ahead of a.
    EXPECT_EQ(NamesBelow(static_cast<RQXRenderManager*>(context->GetRenderManager())->Get2dRoot(false)),
              "dcba");
}

TEST_F(Entity2d, NobodyInheritsThePlaceOfADeletedRoot)
{
    const QXObjectId id = manager->Get2dRoot(false)->GetId();
    // Letting the id be used again is the point here: the next entity gets the number under which
    // the manager knew its root.
    context->DestroyObjects(&id, 1, QXDeletionFlags::ReuseIds);
    RQX2dEntity* const entity = Make("e");
    ASSERT_EQ(entity->GetId(), id);
    EXPECT_EQ(manager->Get2dRoot(false), nullptr);
    // There is no root to fall back to any more, and the call has to cope with that.
    Make("c", {}, entity)->SetParent2D(nullptr);
}

TEST_F(Entity2d, DrawsThePartThatIsInView)
{
    auto* const material = Create<QXMaterial>(QXClassIds::Material);
    material->SetDiffuse({1.0f, 0.0f, 0.0f, 1.0f});
    // The view cuts off the left half, x from -40 to 0. What remains is 0 to 40 across and 20 to
    // 60 down.
    RQX2dEntity* const entity = Make("e", {-40, 20, 40, 60});
    entity->SetMaterial2D(material);
    entity->SetTextureWindow({0, 0, 0.5f, 1});
    entity->SetUseTextureWindow(true);
    // It ends at y = 10 while its parent begins at y = 20, so clipping by the parent leaves
    // nothing.
    RQX2dEntity* const inside = Make("c", {0, 0, 10, 10}, entity);
    inside->SetMaterial2D(material);
    inside->SetClippedByParent(true);
    view->fogMode = QXFogMode::Linear;
    manager->Get2dRoot(false)->Render2D(view.get());

    ASSERT_EQ(recorder.draws.size(), 1u) << "the child lies outside its parent";
    const RecordedDraw& draw = recorder.draws[0];
    // The visible corner (0, 20) plus the view's corner (20, 10) is (20, 30), and half a pixel is
    // taken off so that texels meet pixels.
    EXPECT_EQ(draw.vertices[0].position, (JxVec4{19.5f, 29.5f, 0, 1}));
    EXPECT_EQ(draw.vertices[2].position, (JxVec4{59.5f, 69.5f, 0, 1}));
    // The window spans 0 to 0.5 in u. Losing the left half of the entity moves its start to 0.25.
    EXPECT_EQ(draw.vertices[0].coordinates[0], (JxVec2{0.25f, 0}));
    EXPECT_EQ(draw.vertices[2].coordinates[0], (JxVec2{0.5f, 1}));
    EXPECT_EQ(draw.vertices[1].diffuse, 0xFFFF0000u);
    EXPECT_EQ(draw.State(QXRenderStateId::Fog), 0u);
    std::uint32_t fog = 0;
    view->rasterizerContext->ReadRenderState(QXRenderStateId::Fog, fog);
    // Fog is off for the draw itself only and has to be on again for whatever the view draws next.
    EXPECT_EQ(fog, 1u);

    // Only what belongs to the current scene is picked.
    EXPECT_EQ(entity->FindUnderPoint(*view, {30, 40}, false), nullptr);
    auto* const level = Create<QXLevel>(QXClassIds::Level);
    level->CreateLevelScene();
    context->SetCurrentLevel(level);
    level->AddObject(entity);
    EXPECT_EQ(entity->FindUnderPoint(*view, {30, 40}, false), entity);
    // The visible part ends at 60 on the target, so a point at 70 misses.
    EXPECT_EQ(entity->FindUnderPoint(*view, {70, 40}, false), nullptr);
    RQX2dEntity* const outside = Make("o", {1000, 1000, 1100, 1100});
    level->AddObject(outside);
    outside->Render2D(view.get());
    // Nothing of this entity is left after clipping, and an empty rectangle must not be hit at its
    // origin.
    EXPECT_EQ(outside->FindUnderPoint(*view, {0, 0}, false), nullptr);
    // This value hides the entity together with what stands below it, so the next rendering adds
    // no draw.
    entity->SetVisibility(2);
    EXPECT_TRUE(inside->IsHiddenByAncestor());
    manager->Get2dRoot(false)->Render2D(view.get());
    EXPECT_EQ(recorder.draws.size(), 1u);

    auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
    texture->Create(4, 4, 32, 0);
    material->SetMainTexture(texture);
    material->SetTexture(1, texture);
    material->SetEffect(QXMaterialEffect::Combine2Textures);
    // Calling Draw directly goes past the visibility, which Render2D respects.
    entity->Draw(view.get());
    EXPECT_NE(recorder.draws.back().textures[1], 0);
    outside->SetMaterial2D(Create<QXMaterial>(QXClassIds::Material));
    outside->Draw(view.get());
    EXPECT_EQ(recorder.draws.back().textures[1], 0) << "its reflection is left for the next one";

    // As a text on its panel.
    RQX2dEntity* const panel = Make("p", {20, 20, 100, 100});
    RQX2dEntity* const text = Make("t", {30, 30, 60, 40}, panel);
    text->SetViewportRelative(false);
    panel->Render2D(view.get());
    JxRect source;
    JxRect drawn;
    text->GetDrawRects(source, drawn);
    // The text does not refer to the viewport itself but gets the view's corner through its panel:
    // 30 + 20 = 50 and 30 + 10 = 40.
    EXPECT_EQ(drawn, (JxRect{50, 40, 80, 50}));
}

TEST_F(Entity2d, IsDrawnOnceForEachPassOfItsShader)
{
    auto& shaders = *new ScriptedShaderManager(context);
    shaders.shader.vertexPrograms = true;
    auto* const material = Create<QXMaterial>(QXClassIds::Material);
    material->SetShaderByName("scripted");
    RQX2dEntity* const entity = Make("e", {0, 0, 200, 100});
    entity->SetMaterial2D(material);
    entity->Render2D(view.get());
    EXPECT_EQ(shaders.calls, "[T0B(0)(1)E]");
    ASSERT_EQ(recorder.draws.size(), 2u);
    // With vertex programs the positions are no longer pixels: 20 of 240 becomes 2 * 20 / 240 - 1,
    // about -0.833.
    EXPECT_NEAR(recorder.draws[1].vertices[0].position.x, 2 * 20 / 240.0f - 1, 1e-6f) << "in clip space";

    // In the middle of another shader's passes it is drawn without its own.
    view->rasterizerContext->SetInShaderBatch(true);
    entity->Render2D(view.get());
    // The log of the shader has not grown, yet one more draw is recorded.
    EXPECT_EQ(shaders.calls, "[T0B(0)(1)E]");
    EXPECT_EQ(recorder.draws.size(), 3u);
}

TEST_F(Entity2d, CallbacksDrawInItsPlace)
{
    // Static, so that the callback can reach it without a capture. It outlives the test and is
    // therefore cleared first.
    static std::string calls;
    calls.clear();
    const auto note = [](QXRenderContext*, RQXRenderObject*, std::intptr_t letter) {
        calls += static_cast<char>(letter);
    };
    RQX2dEntity* const entity = Make("e", {0, 0, 10, 10});
    entity->AddBeforeDrawCallback(note, 'a');
    entity->AddAfterDrawCallback(note, 'd');
    Make("c", {0, 0, 10, 10}, entity)->SetDrawOverride(note, 'c');
    entity->SetDrawOverride(note, 'b');
    entity->Render2D(view.get());
    // The override replaces the entity's own draw, the child follows, and the callback for
    // afterwards waits until the child is done.
    EXPECT_EQ(calls, "abcd");

    // Beside the view, and where the callback wants it.
    entity->SetClipToViewport(false);
    entity->AddBeforeDrawCallback(
        [](QXRenderContext*, RQXRenderObject* moved, std::intptr_t) {
            // The new place lies beyond the 200 by 100 view, so it is drawn only because clipping
            // is off. It already holds for the draw in progress: 300 + 20 = 320.
            static_cast<RQX2dEntity*>(moved)->SetScreenRect({300, 200, 310, 210});
        },
        0);
    calls.clear();
    entity->Render2D(view.get());
    EXPECT_EQ(calls.substr(0, 2), "ab");
    JxRect source;
    JxRect drawn;
    entity->GetDrawRects(source, drawn);
    EXPECT_EQ(drawn, (JxRect{320, 210, 330, 220}));
}

TEST_F(Entity2d, ComesBackFromItsChunk)
{
    constexpr std::uint32_t Placement = 0x10F000;
    auto* const material = Create<QXMaterial>(QXClassIds::Material);
    RQX2dEntity* const parent = Make("p", {0, 0, 100, 100});
    RQX2dEntity* const entity = Make("e", {10, 10, 20, 30}, parent);
    Make("s", {}, parent);
    entity->SetMaterial2D(material);
    std::unique_ptr<QXChunk> chunk = entity->SaveState(nullptr, 0);
    const std::vector<std::uint32_t> words = SectionOf(*chunk, Placement);
    ASSERT_EQ(words.size(), 10u);
    EXPECT_EQ(words[0], 0x2D0501u);
    // The last word names the parent by its id, which is how loading finds it again.
    EXPECT_EQ(words[9], parent->GetId());

    // As a copy, and over an entity that has a place already.
    QXSceneFile file(context);
    // Without a file the entity enters ahead of its equals, like a new one, and with a file it
    // goes behind them. In the first case its own order of 3 must have been replaced, or it would
    // stand last there too.
    for (QXSceneFile* from : {static_cast<QXSceneFile*>(nullptr), &file}) {
        RQX2dEntity* const loaded = Make("l", {1, 2, 3, 4});
        loaded->SetDrawOrder(3);
        EXPECT_EQ(loaded->LoadState(chunk.get(), from), 0);
        loaded->AfterLoad();
        EXPECT_EQ(RectOf(loaded), (JxRect{10, 10, 20, 30}));
        EXPECT_EQ(loaded->GetMaterial2D(), material);
        EXPECT_EQ(loaded->GetParent2D(), parent);
        EXPECT_EQ(NamesBelow(manager->Get2dRoot(false)), from == nullptr ? "plse" : "psel");
        context->DestroyObject(loaded);
    }

    // A parent that stands below the entity by now would never end.
    parent->SetParent2D(nullptr);
    entity->SetParent2D(nullptr);
    parent->SetParent2D(entity);
    // The chunk names parent, which is now a child of entity. Loading has to take parent out to
    // the root first and only then put entity below it, behind s.
    EXPECT_EQ(entity->LoadState(chunk.get(), &file), 0);
    entity->AfterLoad();
    EXPECT_EQ(entity->GetParent2D(), parent);
    EXPECT_EQ(NamesBelow(manager->Get2dRoot(false)), "pse");

    RQX2dEntity* const root = manager->Get2dRoot(false);
    // The chunk asks for a parent here too, but a root never takes one.
    root->LoadState(chunk.get(), &file);
    root->AfterLoad();
    EXPECT_EQ(root->GetParent2D(), nullptr);
}

TEST_F(Entity2d, ReadsOldChunks)
{
    const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Entity2d);
    // Up to this version the place is spread over sections of whole numbers: the corner (5, 6) and
    // the size (10, 20), which give {5, 6, 15, 26}.
    chunk->SetObjectVersion(4);
    chunk->BeginSection(0x4000);
    chunk->PutDword(Flags::ViewportRelative | Flags::RelativeRectStale);
    chunk->BeginSection(0x8000);
    chunk->PutInt(5);
    chunk->PutInt(6);
    chunk->BeginSection(0x2000);
    chunk->PutInt(10);
    chunk->PutInt(20);
    chunk->Finish();
    RQX2dEntity* const entity = Make();
    EXPECT_EQ(entity->LoadState(chunk.get(), nullptr), 0);
    EXPECT_EQ(RectOf(entity), (JxRect{5, 6, 15, 26}));
    // The stale mark from the chunk is dropped, while the left and top anchors, which the chunk
    // does not mention, are there. LegacyVisible does not make the entity shown.
    EXPECT_EQ(entity->GetFlags2D(),
              Flags::LegacyVisible | Flags::ViewportRelative | Flags::AnchorLeft | Flags::AnchorTop);
    EXPECT_FALSE(entity->IsShown());
}
