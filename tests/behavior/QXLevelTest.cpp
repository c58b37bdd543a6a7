/*
 * Follows a level from its creation, with a scene of its own, through saving and loading into a
 * fresh context. MakeContext replaces the context, so what lives outside the files, such as
 * registered types and managers, has to be set up again before loading, and objects are found
 * again by name. One test fixes the exact words of a saved level, others what must survive the
 * trip: contents, scripts and the choice of managers. The last one covers the clearing of scripts
 * without an owner.
 */
#include "behavior/scenes/QXLevel.h"

#include "Sources/managers/QXBaseManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/scenes/QXScene.h"
#include "tests/behavior/BehaviorTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <bit>
#include <cstring>

namespace {
class QXLevelTest : public BehaviorTest
{
protected:
    TempFolder folder;
};

TEST_F(QXLevelTest, HasASceneOfItsNameFromTheStart)
{
    const QXLevel* level = Create<QXLevel>(QXClassIds::Level, "Level", QXCreationOptions::Dynamic);
    const QXScene* scene = level->GetLevelScene();
    ASSERT_NE(scene, nullptr);
    EXPECT_STREQ(scene->GetName(), "Level");
    EXPECT_TRUE(scene->IsDynamic());
    // The level is a member of its own scene, and that scene is the current one until another is
    // chosen.
    EXPECT_TRUE(scene->ContainsObject(level));
    EXPECT_EQ(level->GetCurrentScene(), scene);
    EXPECT_EQ(scene->GetLevelId(), level->GetId());
    // The dynamic option applies to the level and its scene only and must not carry over to
    // objects created later.
    EXPECT_FALSE(Create(QXClassIds::BeObject)->IsDynamic());
}

TEST_F(QXLevelTest, IsSavedWordByWord)
{
    QXLevel* level = Create<QXLevel>(QXClassIds::Level, "Level");
    ASSERT_EQ(SaveObjects(folder.File("level.zkc"), {level}), 0);
    const SceneFileReader file(folder.File("level.zkc"));
    // Only the level counts as an object of the file; its scene travels inside the state of the
    // level.
    ASSERT_EQ(file.objects.size(), 1u);

    // Both names stand for the same bits, because the value has two roles in the table below.
    constexpr std::uint32_t None = 0xFFFFFFFF;
    constexpr std::uint32_t Run = 0xFFFFFFFF;
    constexpr std::uint32_t One = std::bit_cast<std::uint32_t>(1.0f);
    const std::uint32_t expected[] = {
        0x1C07150A, // options, format, class and version
        50,
        0x40, // priority
        4,
        0x10000000,
        32000,
        0x20000000, // further scenes
        9,
        0,
        0,
        0,
        0x80000000, // the level scene, which has no place in the file's table
        0,
        None,
        None,
        // its state, in which objects are named by their ids
        36,
        10,
        0x0007000A,
        24,
        0,
        3,
        2,
        0,
        0x20000, // members
        10,
        1,
        1,
        1,
        1,
        2,
        0,
        0,
        0x41,
        0x40000, // flags
        13,
        2,
        0x80000, // environment
        0,
        0,
        0x0F0F0F,
        0,
        0,
        One,
        std::bit_cast<std::uint32_t>(100.0f),
        One,
        0,
        0,
        2, // where ids and nested chunks stand
        Run,
        4,
        Run,
        6,
        1, // the same for the level
        13,
    };
    const std::vector<std::uint8_t>& state = file.objects[0].state;
    // The table has 54 words, so the state must be 216 bytes long. Stopping here on a difference
    // keeps the loop from reading past its end.
    ASSERT_EQ(state.size(), sizeof(expected));
    for (std::size_t i = 0; i < std::size(expected); ++i) {
        std::uint32_t word = 0;
        // The bytes need not be aligned for a word, so they are copied instead of read through a
        // cast pointer.
        std::memcpy(&word, state.data() + 4 * i, 4);
        EXPECT_EQ(word, expected[i]) << "word " << i;
    }
}

/// A manager that does nothing.
class IdleManager final : public QXBaseManager
{
public:
    // Registers itself with the context, so a test only has to create it. Several managers may
    // have the same guid and differ by name.
    IdleManager(QXEngineContext* context, std::uint32_t guid, const char* name)
        : QXBaseManager(context, {guid, 0}, name)
    {
        context->RegisterManager(this);
    }
};

TEST_F(QXLevelTest, ComesBackOnceWithAllThatItsContextLists)
{
    const QXGuid effect{1, 1};
    // Goes through the context member at each call and therefore serves the context that is
    // current at that time, not the one from the first call.
    const auto registerStructure = [&] {
        JxArray<QXGuid> members;
        members.PushBack(QXParameterTypes::Float);
        context->GetParameterManager()->RegisterStructType(effect, "Effect", "Speed", members);
    };
    registerStructure();
    context->CreateParameterOutByGuid("Glow", effect, false);
    Create<QXLevel>(QXClassIds::Level, "Level")->AddObject(Create(QXClassIds::BeObject, "Member"));
    std::size_t count = 0;
    for (int generation = 0; generation < 4; ++generation) {
        // Asks for the base class with derived classes included, which gives all objects, also
        // those that the level would bring along by itself.
        const JxArray<QXObject*>& all = context->ListObjectsOfClass(QXClassIds::Object, true);
        ASSERT_EQ(SaveObjects(folder.File("all.zko"), {all.begin(), all.end()}), 0);
        const SceneFileReader file(folder.File("all.zko"));
        // The first round has nothing to compare with and only sets the count. From then on, an
        // object that was saved both by itself and with its level, and loaded twice, would make
        // the file grow.
        EXPECT_EQ(generation == 0 ? file.objects.size() : count, file.objects.size());
        count = file.objects.size();

        MakeContext();
        // The file contains a parameter of this type, so the type must be known before loading.
        registerStructure();
        file.LoadInto(*context);
        auto* const level = static_cast<QXLevel*>(context->FindObjectByName("Level", QXClassIds::Level));
        QXObject* const added = Create(QXClassIds::BeObject, "Added");
        EXPECT_EQ(level->AddObject(added), 0);
        EXPECT_TRUE(level->GetCurrentScene()->ContainsObject(added));
        // Otherwise the next round would save one object more.
        context->DestroyObject(added);
    }
}

TEST_F(QXLevelTest, BringsTheScriptsOfItsOwnSceneAlong)
{
    QXLevel* level = Create<QXLevel>(QXClassIds::Level, "Level");
    // Taken before the script exists. Loading it afterwards must not drop the script, which the
    // earlier state does not know.
    const std::unique_ptr<QXChunk> earlier = QXSaveObjectState(level->GetLevelScene(), ~0u);
    MakeScript(level->GetLevelScene(), "Weather");
    QXLoadObjectState(level->GetLevelScene(), earlier.get());
    EXPECT_EQ(level->GetLevelScene()->GetScriptCount(), 1);
    ASSERT_EQ(SaveObjects(folder.File("level.zkc"), {level}), 0);

    MakeContext();
    SceneFileReader(folder.File("level.zkc")).LoadInto(*context);
    level = static_cast<QXLevel*>(context->FindObjectByName("Level", QXClassIds::Level));
    ASSERT_EQ(level->GetLevelScene()->GetScriptCount(), 1);
    EXPECT_STREQ(level->GetLevelScene()->GetScript(0)->GetName(), "Weather");

    // A block may have got the id of a script that is gone.
    QXScene* scene = level->GetLevelScene();
    // Created before the script is destroyed, so that it cannot take the id which is about to
    // become free.
    QXBehavior* other = MakeScript(level);
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(scene, ~0u);
    context->DestroyObject(scene->GetScript(0), QXDeletionFlags::ReuseIds);
    // The block is meant to receive the freed id, which the saved state still lists as a script.
    // Checking only that the id exists would put the block among the scripts of the scene.
    MakeBlock(other);
    QXLoadObjectState(scene, state.get());
    EXPECT_EQ(scene->GetScriptCount(), 0);
}

TEST_F(QXLevelTest, RestoresTheChoiceOfManagers)
{
    const auto addManagers = [this] {
        new IdleManager(context, 0xAA, "First");
        // Has the guid of the first manager. Of two with one guid the first registered is active
        // until another is chosen.
        new IdleManager(context, 0xAA, "Second");
        new IdleManager(context, 0xBB, "Unwanted");
    };
    const auto active = [this](std::uint32_t guid) {
        const QXBaseManager* manager = context->GetManagerByGuid({guid, 0});
        return std::string(manager != nullptr ? manager->GetName() : "none");
    };
    addManagers();
    context->ActivateManager(context->GetManagerByName("Second"), true);
    // No other manager has this guid, so looking it up finds nothing from here on.
    context->ActivateManager(context->GetManagerByName("Unwanted"), false);
    ASSERT_EQ(SaveObjects(folder.File("level.zkc"), {Create(QXClassIds::Level, "Level")}), 0);

    MakeContext();
    addManagers();
    // Shows the default of the new context, so that the change after loading can only come from
    // the file.
    EXPECT_EQ(active(0xAA), "First");
    SceneFileReader(folder.File("level.zkc")).LoadInto(*context);
    EXPECT_EQ(active(0xAA), "Second");
    EXPECT_EQ(active(0xBB), "none");
    // Clearing the context also undoes the loaded choice, and the manager that was switched off
    // answers again.
    context->ClearAll();
    EXPECT_EQ(active(0xBB), "Unwanted");
}

TEST_F(QXLevelTest, DestroysBehavioursThatBelongToNobody)
{
    QXLevel* level = Create<QXLevel>(QXClassIds::Level, "Level");
    QXScene* further = Create<QXScene>(QXClassIds::Scene, "Further");
    level->AddScene(further);
    // Scripts of the level, of a scene and of an object stay.
    QXBehavior* ofLevel = MakeScript(level);
    QXBehavior* ofScene = MakeScript(further);
    QXBeObject* object = Create<QXBeObject>(QXClassIds::BeObject);
    QXBehavior* ofObject = MakeScript(object);
    QXBehavior* unlisted = MakeScript(object);
    // From here on no object lists this script, but the scene gets it below, and CheckScripts can
    // find it there.
    object->RemoveScript(unlisted);
    for (QXBehavior* script : {ofScene, ofObject, unlisted})
        further->InsertObject(script, false);
    ASSERT_TRUE(further->ContainsObject(unlisted));
    // The pointer is invalid after the check, so the id is kept to ask for the object.
    const QXObjectId gone = unlisted->GetId();

    level->CheckScripts();
    EXPECT_EQ(context->GetObject(gone), nullptr);
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Behavior), 3);
    // The loop above did not insert the script of the level into this scene, yet it must have an
    // entry that starts it with the scene.
    EXPECT_EQ(further->GetEntryFlags(ofLevel), +QXSceneEntryFlags::ActivateAtStart);
    context->SetCurrentLevel(level);
    QXBehavior* later = MakeScript(level);
    level->CheckScripts();
    // Once the level is the current one, a new script of the level gets the default flags in the
    // level scene instead.
    EXPECT_EQ(level->GetLevelScene()->GetEntryFlags(later), +QXSceneEntryFlags::Default);
}
} // namespace
