/*
 * Drives the render manager with a render context that records the calls it receives, so
 * forwarding to views can be checked without opening a graphics driver. The fixture registers the
 * recorder under the render context class ID, which makes the manager's own creation path build
 * it. Tests then act on the manager, the engine context or a level and compare the recorded text,
 * which shows both the calls and their order. Reading the record also empties it, so an
 * expectation covers just what happened since the previous read of that view.
 */
#include "render/RQXRenderManager.h"

#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXParameterManager.h"
#include "behavior/scenes/QXLevel.h"
#include "entities/sprites/RQX2dEntity.h"
#include "platform/system/SystemWindow.h"
#include "tests/support/RenderEngineTest.h"

#include <string>

namespace {

/// A render context as the manager makes them. Notes what it is told; can't be opened without a driver.
class NotingView final : public FakeRenderContext
{
public:
    explicit NotingView(QXEngineContext* context)
        : FakeRenderContext(*static_cast<RQXRenderManager*>(QXGetRenderManager(context)), context)
    {
        // Without this flag ClearAll would take the views too; the first test still counts 33 of
        // them afterwards.
        AddObjectFlags(QXObjectFlags::SurvivesClearAll);
        contextBit = manager.AllocateContextBit();
    }
    // A view made after the 32 bits ran out holds 0, so the manager is also handed 0 here.
    ~NotingView() override { manager.ReleaseContextBit(contextBit); }

    QXClassId ClassId() const override { return QXClassIds::RenderContext; }
    // No surface is opened; an unknown driver index is the one failure, and it makes
    // MakeRenderContext return null.
    QXResult Create(SystemWindow* newWindow, int driver, const JxIntRect*, bool, int, int, int, int) override
    {
        window = newWindow;
        return manager.GetDriver(driver) != nullptr ? 0 : -14;
    }
    SystemWindow* WindowHandle() const override { return window; }
    void AttachObject(RQXRenderObject* object) override { Note("attach ", object->GetName()); }
    void DetachObject(RQXRenderObject* object) override { Note("detach ", object->GetName()); }
    void Reset() override { Note("reset"); }
    void PrepareClearAll() override { Note("prepare"); }
    void BeginFrame(bool keepStatistics) override { Note(keepStatistics ? "begin and keep" : "begin"); }
    void EndFrame() override { Note("end"); }
    // Reports success but leaves the rasterizer context as it was, so a test that needs the
    // reopened state must set it by hand.
    bool SwitchDriver(int driver) override
    {
        Note("reopen ", std::to_string(driver));
        return true;
    }
    QXResult RenderFrame(std::uint32_t) override
    {
        Note("draw");
        return 0;
    }

    // Hands over the record and leaves it empty for the next expectation.
    std::string TakeNotes() { return std::exchange(notes, {}); }

private:
    void Note(const std::string& call, const std::string& argument = {})
    {
        notes += (notes.empty() ? "" : ", ") + call + argument;
    }

    SystemWindow* window = nullptr;
    std::string notes;
};

class RQXRenderManagerTest : public RenderEngineTest
{
protected:
    // Must come before the first view is made, because the cast in MakeView relies on the manager
    // building this class.
    RQXRenderManagerTest() { UseClass<NotingView>(QXClassIds::RenderContext); }

    NotingView* MakeView(SystemWindow* window = nullptr)
    {
        return static_cast<NotingView*>(manager->MakeRenderContext(window, 0));
    }
    void Write(const char* name, int value) { context->GetVariableManager()->SetIntValue(name, value); }
};

} // namespace

TEST_F(RQXRenderManagerTest, OutlivesAllThatItHolds)
{
    NotingView* const first = MakeView();
    std::uint32_t bits = first->contextBit;
    // The OR reaches all ones only if the 32 views hold 32 different bits; a repeated bit would
    // leave a gap.
    for (int i = 1; i < 32; ++i)
        bits |= MakeView()->contextBit;
    EXPECT_EQ(bits, ~0u);
    // A 33rd view is still made, but with no bit of its own.
    EXPECT_EQ(MakeView()->contextBit, 0u);
    const std::uint32_t freed = first->contextBit;
    EXPECT_EQ(manager->DestroyRenderContext(first), 0);
    // The bit given back by the destroyed view is the only free one, so the new view must get it.
    NotingView* const last = MakeView();
    EXPECT_EQ(last->contextBit, freed);
    EXPECT_EQ(manager->MakeRenderContext(nullptr, 7), nullptr);
    // 33 made, one destroyed, one made again; the failed attempt with driver 7 must leave nothing
    // behind.
    EXPECT_EQ(manager->RenderContextCount(), 33);

    for (const bool background : {false, true}) {
        auto* const entity = Create<RQX2dEntity>(QXClassIds::Entity2d);
        entity->SetParent2D(manager->Get2dRoot(background));
    }
    CreateEntity()->AttachChild(CreateEntity());
    context->ClearAll();
    EXPECT_EQ(last->TakeNotes(), "reset, prepare");
    EXPECT_EQ(manager->GetRootNode().GetChildren().Count(), 0);
    EXPECT_EQ(manager->Get2dRoot(false)->ChildCount2D(), 0);
    EXPECT_EQ(manager->Get2dRoot(true)->ChildCount2D(), 0);
    EXPECT_NE(manager->GetDefaultMaterial(QXDefaultMaterial::Plain), nullptr);
    EXPECT_EQ(manager->RenderContextCount(), 33);

    // The application may have destroyed a root itself.
    context->DestroyObject(manager->Get2dRoot(false));
    // With one of the two roots gone there is nothing to save, and the manager must notice that
    // rather than use the old pointer.
    EXPECT_EQ(manager->SaveData(nullptr), nullptr);
    context->DispatchQXEnd();
    EXPECT_EQ(manager->Get2dRoot(true), nullptr);
}

TEST_F(RQXRenderManagerTest, SavesTheExtentOfTheRoots)
{
    constexpr std::uint32_t ChunkTag = 0xA213C8D5;
    manager->Get2dRoot(false)->SetExtent({640.0f, 480.0f});
    const std::unique_ptr<QXChunk> chunk = manager->SaveData(nullptr);
    // A different extent, so that the check below can pass only if loading restores the saved one.
    manager->Get2dRoot(false)->SetExtent({1.0f, 1.0f});
    EXPECT_EQ(manager->LoadSavedData(chunk.get(), nullptr), 0);
    // Just the foreground root was resized above, yet loading applies the saved extent to both.
    for (const bool background : {false, true}) {
        JxRect rect;
        manager->Get2dRoot(background)->GetScreenRect(rect);
        EXPECT_EQ(rect, (JxRect{0.0f, 0.0f, 640.0f, 480.0f}));
    }
    // An export has no window, and a damaged file any.
    for (const JxVec2& extent : {JxVec2{0.0f, 0.0f}, JxVec2{-5.0f, 7.0f}, JxVec2{INFINITY, 480.0f}}) {
        const std::unique_ptr<QXChunk> other = QXNewChunk(ChunkTag);
        other->BeginWriting();
        other->BeginSection(ChunkTag);
        other->PutFloat(extent.x);
        other->PutFloat(extent.y);
        other->Finish();
        // A zero extent is accepted but ignored, while a negative or infinite one is refused with
        // -22; in all three cases the roots keep 640 by 480.
        EXPECT_EQ(manager->LoadSavedData(other.get(), nullptr), extent.x == 0.0f ? 0 : -22);
        JxRect rect;
        manager->Get2dRoot(false)->GetScreenRect(rect);
        EXPECT_EQ(rect, (JxRect{0.0f, 0.0f, 640.0f, 480.0f}));
    }
    EXPECT_EQ(manager->LoadSavedData(nullptr, nullptr), -1);
    // A chunk without the manager's section is not an error.
    EXPECT_EQ(manager->LoadSavedData(QXNewChunk(0).get(), nullptr), 0);
}

TEST_F(RQXRenderManagerTest, TellsViewsOfFramesAndScenes)
{
    SystemWindow left{.width = 100, .height = 100};
    SystemWindow right{.x = 100, .width = 100, .height = 100};
    NotingView* const first = MakeView(&left);
    NotingView* const second = MakeView(&right);
    EXPECT_EQ(manager->RenderContextAtPoint(150, 50), second);
    EXPECT_EQ(manager->RenderContextAtPoint(150, 150), nullptr);
    // Two views share a window.
    NotingView* const third = MakeView(&right);
    second->windowRectangle = {100, 0, 140, 100};
    third->windowRectangle = {140, 0, 180, 100};
    // The right edge is exclusive: x 139 belongs to the second view and x 140 to the third.
    EXPECT_EQ(manager->RenderContextAtPoint(139, 50), second);
    EXPECT_EQ(manager->RenderContextAtPoint(140, 50), third);
    // Inside the window but in neither rectangle, the point falls to the earlier of the two views.
    EXPECT_EQ(manager->RenderContextAtPoint(190, 50), second) << "beside both";
    second->windowRectangle = {100, 0, 200, 100};
    EXPECT_EQ(manager->RenderContextAtPoint(140, 50), third) << "drawn over the second";
    manager->DestroyRenderContext(third);

    manager->BeginFrame();
    manager->RenderAllContexts();
    manager->EndFrame();
    // Of the two views, just the first is told to keep the statistics.
    EXPECT_EQ(first->TakeNotes(), "begin and keep, draw, end");
    EXPECT_EQ(second->TakeNotes(), "begin, draw, end");

    auto* const level = Create<QXLevel>(QXClassIds::Level);
    level->CreateLevelScene();
    context->SetCurrentLevel(level);
    // The first view is not added to the level, so it must hear nothing of the entity.
    level->AddRenderContext(second);
    RQX3dEntity* const entity = CreateEntity("house");
    level->AddObject(entity);
    entity->RemoveFromAllScenes();
    EXPECT_EQ(first->TakeNotes(), "");
    EXPECT_EQ(second->TakeNotes(), "attach house, detach house");

    manager->DetachRenderContext(second);
    // Once detached, the view is unknown to the manager, which refuses to destroy it; the level
    // has let go of it as well.
    EXPECT_EQ(manager->DestroyRenderContext(second), -1);
    EXPECT_EQ(level->GetRenderContextCount(), 0);
}

TEST_F(RQXRenderManagerTest, NewSettingsReachTheOpenViews)
{
    NotingView* const view = MakeView();
    QXRasterizerContext& surface = *view->rasterizerContext;
    Write("QX2_3D/MaxAnisotropy", 16);
    EXPECT_EQ(manager->GetSettings().maxAnisotropy, 2) << "as much as the rasterizer can do";

    manager->SetRenderOption("Antialias", 4);
    EXPECT_EQ(view->TakeNotes(), "reopen -1, draw");
    EXPECT_EQ(surface.GetMultisampleCount(), 4);
    Write("QX2_3D/Antialias", 4);
    // The surface already has 4 samples, so writing the same value must not reopen it.
    EXPECT_EQ(view->TakeNotes(), "");
    Write("QX2_3D/OffscreenMultiSampledBuffer", 1);
    EXPECT_EQ(view->TakeNotes(), "reopen -1, draw");
    // What the reopened surface would have.
    surface.SetMultisampleCount(0);
    surface.SetOffscreenMultisampleCount(4);
    // The sample count now has to be compared with the offscreen buffer's, since the surface
    // itself has 0.
    Write("QX2_3D/Antialias", 4);
    EXPECT_EQ(view->TakeNotes(), "");
    Write("QX2_3D/ForceTwoSidedLighting", 1);
    // This setting needs a new picture but no new surface.
    EXPECT_EQ(view->TakeNotes(), "draw");

    JxImageDesc format;
    JxImageDescForPixelFormat(JxPixelFormats::Rgb565, format);
    EXPECT_EQ(manager->SetTextureVideoFormat(format), JxPixelFormats::Rgb565);
    JxImageDesc read;
    manager->GetTextureVideoFormat(read);
    EXPECT_FALSE(read != format);
}

TEST_F(RQXRenderManagerTest, EffectsCanBeAdded)
{
    // Held across the additions below: growing the effect list must not move or change the entries
    // already handed out.
    const QXMaterialEffectInfo* const bumpMap = manager->EffectInfo(QXMaterialEffect::EnvironmentBumpMap);
    QXMaterialEffectInfo info;
    info.name = "Own";
    // The manager numbers added effects in sequence and fills in the index, which is not set here.
    for (int effect = QXMaterialEffect::FirstAdded; effect < 20; ++effect)
        EXPECT_EQ(manager->AddEffect(info), effect);
    EXPECT_EQ(manager->EffectInfo(19)->index, 19);
    EXPECT_EQ(bumpMap->name, "Environment Bump Map");
    EXPECT_EQ(manager->EffectInfo(20), nullptr);
    EXPECT_EQ(manager->EffectInfo(-1), nullptr);

    // Each effect's parameter can be made.
    const QXParameterManager& types = *context->GetParameterManager();
    // Starts at 1, leaving effect 0 unchecked; a negative index would mean the parameter type
    // isn't registered.
    for (int effect = 1; effect < QXMaterialEffect::FirstAdded; ++effect)
        EXPECT_GE(types.GetTypeIndex(manager->EffectInfo(effect)->parameterType), 0) << effect;
}
