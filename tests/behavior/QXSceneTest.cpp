/*
 * Checks which objects belong to a scene, what the scene remembers about each of them, and how
 * additions are reported to managers. The fixture offers a level with its own scene and a separate
 * scene named "Other", which is not current even when the level is. Members join with entry flags
 * and sometimes a captured state; the tests then activate, delete, copy, save and reload them. A
 * recording manager keeps the reported ids and can run an action in the middle of a report.
 */
#include "behavior/scenes/QXScene.h"

#include "Sources/files/QXFile.h"
#include "Sources/managers/QXBaseManager.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/scenes/QXLevel.h"
#include "tests/support/EngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <functional>

namespace {
using EntryFlags = QXSceneEntryFlags;
// CaptureStateNow is a one-time request: joining stores the member's present state and then drops
// this flag, while the other two stay in the entry.
constexpr std::uint32_t ResetToPresentState =
    EntryFlags::ResetOnActivation | EntryFlags::CaptureStateNow | EntryFlags::DeactivateAtStart;

/// Keeps the ids of every event of added objects.
class AdditionRecorder final : public QXBaseManager
{
public:
    explicit AdditionRecorder(QXEngineContext* context) : QXBaseManager(context, {0xADD, 1}, "additions")
    {
        // Registers itself on construction, so events are recorded from then on.
        context->RegisterManager(this);
    }
    std::uint32_t EventMask() const override { return QXManagerEvent::ObjectsAddedToScene; }
    QXResult ObjectsAddedToScene(QXScene*, const QXObjectId* ids, int count) override
    {
        // Recorded before the action runs, so events that the action causes are listed after the
        // one that triggered it.
        events.emplace_back(ids, ids + count);
        // The action may add objects and so enter this method again. Taking it out and clearing it
        // first makes it run only once; a moved-from function is not sure to be empty, hence the
        // explicit reset.
        if (const std::function<void()> once = std::move(action); once) {
            action = nullptr;
            once();
        }
        return 0;
    }

    std::vector<std::vector<QXObjectId>> events;
    std::function<void()> action;
};

class QXSceneTest : public EngineTest
{
protected:
    QXBeObject* Member(const char* name = nullptr, std::uint32_t options = 0)
    {
        return Create<QXBeObject>(QXClassIds::BeObject, name, options);
    }
    /// Joins with flags that a loaded object brings along.
    void Join(QXScene* to, QXBeObject* object, std::uint32_t flags)
    {
        // The flags must be stored on the object before it is inserted, because the scene picks
        // them up as it creates the entry.
        context->GetObjectManager()->StoreSceneEntryFlags(object, flags);
        to->InsertObject(object, true);
    }

    QXLevel* level = Create<QXLevel>(QXClassIds::Level, "Level");
    // Taken from the level, so it has to be declared after it.
    QXScene* scene = level->GetLevelScene();
    QXScene* other = Create<QXScene>(QXClassIds::Scene, "Other");
};

TEST_F(QXSceneTest, ReportsABatchOfAdditionsAtOnce)
{
    auto* recorder = new AdditionRecorder(context);
    QXBeObject* members[] = {Member(), Member(), Member(), Member()};
    scene->InsertObject(other, true); // scenes have no place in scenes
    EXPECT_EQ(recorder->events.size(), 0u);

    // Adds a member while the batch is being reported. It must neither disturb the list in use nor
    // get lost, so it arrives as a second event of its own.
    recorder->action = [&] { scene->InsertObject(members[3], true); };
    scene->BatchAdditions(true);
    // Batches nest: two calls with true need two with false, and only the last of them sends the
    // report.
    scene->BatchAdditions(true);
    scene->InsertObject(members[0], true);
    // Inserting a member again changes nothing, so its id is reported once.
    scene->InsertObject(members[0], true);
    scene->InsertObject(members[1], true);
    scene->BatchAdditions(false);
    // One batch is still open here, so this member joins the first two in a single event.
    scene->InsertObject(members[2], true);
    EXPECT_TRUE(recorder->events.empty());
    scene->BatchAdditions(false);
    const std::vector<std::vector<QXObjectId>> expected = {
        {members[0]->GetId(), members[1]->GetId(), members[2]->GetId()}, {members[3]->GetId()}};
    EXPECT_EQ(recorder->events, expected);
}

TEST_F(QXSceneTest, ALevelMayGoWhileItIsMade)
{
    AdditionRecorder recorder(context);
    // Deletes everything while CreateObject is still at work, so it must return null and not a
    // pointer to the deleted level. The fixture's level and scenes go too, which is why none are
    // left and why they must not be used afterwards.
    recorder.action = [this] { context->ClearAll(); };
    EXPECT_EQ(context->CreateObject(QXClassIds::Level, "New"), nullptr);
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Level), 0);
}

TEST_F(QXSceneTest, ResetsMembersWhenTheyAreActivatedInTheCurrentScene)
{
    QXBeObject* object = Member();
    for (QXScene* one : {scene, other}) {
        // Both scenes capture the object while it is visible, so a reset can be recognised by the
        // object being shown again.
        object->SetVisibility(1);
        Join(one, object, ResetToPresentState);
        EXPECT_EQ(one->GetEntryFlags(object), EntryFlags::ResetOnActivation | EntryFlags::DeactivateAtStart);
    }
    context->SetCurrentLevel(level);
    // Hidden now, contrary to the captured state.
    object->SetVisibility(0);
    // This scene is not the current one: the entry becomes active, but the object is not reset
    // even though a reset is requested.
    other->ActivateObject(object, true);
    EXPECT_TRUE(other->IsEntryActive(object));
    EXPECT_FALSE(object->IsShown());
    // In the current scene, but with false, so again there is no reset.
    scene->ActivateObject(object, false);
    EXPECT_FALSE(object->IsShown());
    // Makes the entry inactive so that the next call is a real activation, which resets the object
    // at last.
    scene->DeactivateObject(object);
    scene->ActivateObject(object, true);
    EXPECT_TRUE(object->IsShown());
}

TEST_F(QXSceneTest, ForgetsMembersThatWereDeletedSilently)
{
    QXBeObject* old = Member(nullptr, QXCreationOptions::Dynamic);
    Join(scene, old, ResetToPresentState);
    const QXObjectId id = old->GetId();
    // A silent deletion does not tell the scene, so its old entry stays behind under the id.
    context->DestroyObject(old, QXDeletionFlags::Silent);
    QXBeObject* next = Member(nullptr, QXCreationOptions::Dynamic);
    // The test depends on the id being given out again; otherwise the checks below would prove
    // nothing.
    ASSERT_EQ(next->GetId(), id);
    EXPECT_FALSE(scene->ContainsObject(next));
    scene->InsertObject(next, true);
    // The new object must get a fresh entry and inherit neither the captured state nor the flags
    // of the deleted one.
    EXPECT_EQ(scene->GetInitialStateChunk(next), nullptr);
    EXPECT_EQ(scene->GetEntryFlags(next), +EntryFlags::Default);
}

TEST_F(QXSceneTest, KeepsEntriesAndEnvironmentThroughFilesAndCopies)
{
    QXBeObject* reset = Member("Reset");
    QXBeObject* camera = Member("Camera");
    QXBeObject* texture = Member("Texture");
    QXBeObject* passing = Member("Passing", QXCreationOptions::Dynamic);
    Join(other, reset, ResetToPresentState);
    for (QXBeObject* member : {camera, passing})
        other->InsertObject(member, true);
    other->SetEntryFlags(camera, EntryFlags::ActivateAtStart | EntryFlags::Active);
    other->SetStartingCamera(texture); // not a member
    EXPECT_EQ(other->GetStartingCamera(), nullptr);
    other->SetStartingCamera(camera);
    // Unlike the starting camera, the background texture need not be a member.
    other->SetBackgroundTexture(texture);
    other->SetBackgroundColor(0xFF102030);
    other->SetAmbientLightColor(0xFF0A0B0C);
    other->SetFogMode(QXFogMode::ExponentialSquared);
    other->SetFogColor(0xFF445566);
    other->SetFogStart(2.5f);
    other->SetFogEnd(50.0f);
    other->SetFogDensity(0.25f);

    // Members are looked up by name in whatever context is set at the time of the call, so the
    // same checks serve the copy and the scene loaded later.
    const auto expectSame = [this](QXScene* found, int memberCount) {
        const auto named = [this](const char* name) {
            return context->FindObjectByName(name, QXClassIds::BeObject);
        };
        EXPECT_EQ(found->GetEntries().Count(), memberCount);
        EXPECT_EQ(found->GetEntryFlags(named("Reset")),
                  EntryFlags::ResetOnActivation | EntryFlags::DeactivateAtStart);
        EXPECT_NE(found->GetInitialStateChunk(named("Reset")), nullptr);
        EXPECT_EQ(found->GetEntryFlags(named("Camera")), EntryFlags::ActivateAtStart | EntryFlags::Active);
        EXPECT_EQ(found->GetInitialStateChunk(named("Camera")), nullptr);
        EXPECT_EQ(found->GetStartingCamera(), named("Camera"));
        EXPECT_EQ(found->GetBackgroundTexture(), named("Texture"));
        EXPECT_EQ(found->GetBackgroundColor(), 0xFF102030u);
        EXPECT_EQ(found->GetAmbientLightColor(), 0xFF0A0B0Cu);
        EXPECT_EQ(found->GetFogMode(), QXFogMode::ExponentialSquared);
        EXPECT_EQ(found->GetFogColor(), 0xFF445566u);
        EXPECT_EQ(found->GetFogStart(), 2.5f);
        EXPECT_EQ(found->GetFogEnd(), 50.0f);
        EXPECT_EQ(found->GetFogDensity(), 0.25f);
    };
    // The copied scene has entries for the same three objects, the dynamic one included.
    expectSame(static_cast<QXScene*>(context->CopyObject(other)), 3);

    const TempFolder folder;
    // Reset and Camera are not listed but are saved as members of the scene. The dynamic object is
    // not, so two members remain after loading.
    ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {texture, other}), 0);
    // An earlier build knew one kind of fog.
    const std::unique_ptr<QXSceneFile> oldFile = context->CreateSceneFile();
    oldFile->SetProductBuild(0x2000000);
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(other, ~0u);
    // With a file of that build, the saved squared fog must be read as linear. It comes after
    // saving, so the file on disk keeps the real mode.
    EXPECT_EQ(other->LoadState(state.get(), oldFile.get()), 0);
    EXPECT_EQ(other->GetFogMode(), QXFogMode::Linear);

    // The fixture's context is replaced for a while so that loading starts with an empty one. It
    // must be put back after the new one is deleted, since the fixture still needs it.
    QXEngineContext* const first = context;
    QXNewContext(context, nullptr, nullptr);
    SceneFileReader(folder.File("scene.zko")).LoadInto(*context);
    expectSame(static_cast<QXScene*>(context->FindObjectByName("Other", QXClassIds::Scene)), 2);
    QXDeleteContext(context);
    context = first;
}
} // namespace
