/*
 * Checks what happens to an object's attributes, scripts, priority, scenes and groups when it is
 * saved, loaded, copied or destroyed. The fixture registers three attribute types, sets them on
 * one object and stores a 7 in one of them; the tests then change that object and compare it with
 * the 7 or with a second object. The states to load are either captured from the object or written
 * section by section to imitate a certain layout. Attribute types are plain numbers of one
 * attribute manager, so they must be fetched again, or translated, once the context is replaced.
 */
#include "Sources/objects/QXBeObject.h"

#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehavior.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/EngineTest.h"
#include "tests/support/TempFolder.h"

#include <algorithm>
#include <random>
#include <set>

namespace {
/// An object with an attribute that has a value, one without and one whose value is neither copied nor saved.
class QXBeObjectTest : public EngineTest
{
protected:
    QXBeObjectTest()
    {
        // Weight, Tag and Kept get their numbers in this order. The translation table in
        // AttributeTypesAreRenumberedByName is laid out by it.
        weight = Register("Weight", QXParameterTypes::Integer, 0);
        tag = Register("Tag", QXGuid{}, 0);
        kept = Register("Kept", QXParameterTypes::Integer,
                        QXAttributeFlags::NotCopied | QXAttributeFlags::NotSaved);
        // The order of setting differs from that of registering. TakesItsParametersAlongWhenItGoes
        // expects its callbacks in this one.
        for (const int type : {tag, weight, kept})
            object->SetAttribute(type);
        // Comes after SetAttribute, because the parameter that takes the value belongs to an
        // attribute that is set.
        SetValue(object, weight, 7);
    }

    int Register(const char* name, const QXGuid& type, std::uint32_t flags)
    {
        return attributes->RegisterAttributeType(name, type, QXClassIds::BeObject, flags);
    }
    // Null for an attribute without a value, such as tag. SetValue and ValueOf don't test for
    // that, so they may be called just for weight or kept on an object that has them.
    static QXParameter* ParameterOf(const QXBeObject* owner, int type)
    {
        return static_cast<QXParameter*>(owner->GetAttributeParameter(type));
    }
    static void SetValue(const QXBeObject* owner, int type, std::int32_t value)
    {
        ParameterOf(owner, type)->StoreValue(&value);
    }
    static std::int32_t ValueOf(const QXBeObject* owner, int type)
    {
        // No test expects -1, so a parameter that copies nothing out is noticed.
        std::int32_t value = -1;
        ParameterOf(owner, type)->CopyValueOut(&value);
        return value;
    }

    QXAttributeManager* attributes = context->GetAttributeManager();
    QXBeObject* object = Create<QXBeObject>(QXClassIds::BeObject, "Box");
    int weight = -1;
    int tag = -1;
    int kept = -1;
};

TEST_F(QXBeObjectTest, RestoresItsAttributesFromACapture)
{
    // Taken while weight is 7 and tag is set; the three changes below are what the load has to
    // deal with.
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(object, ~0u);
    SetValue(object, weight, 8);
    SetValue(object, kept, 9);
    object->RemoveAttribute(tag);
    EXPECT_EQ(QXLoadObjectState(object, state.get()), 0);
    // Weight goes back from 8 to the captured 7. Kept stays at 9, since its NotSaved flag keeps
    // its value out of the capture, and the removed tag is set again, still without a parameter.
    EXPECT_EQ(ValueOf(object, weight), 7);
    EXPECT_EQ(ValueOf(object, kept), 9);
    EXPECT_TRUE(object->HasAttribute(tag));
    EXPECT_EQ(object->GetAttributeParameter(tag), nullptr);

    // The parameters that the state names by their ids may belong to somebody else.
    auto* other = Create<QXBeObject>(QXClassIds::BeObject);
    EXPECT_EQ(QXLoadObjectState(other, state.get()), 0);
    EXPECT_EQ(ValueOf(other, weight), 7);
    EXPECT_NE(other->GetAttributeParameter(weight), object->GetAttributeParameter(weight));

    // Refused for three reasons: the object has the attribute already, 1000 is the number of no
    // type, and the last type is meant for levels while this is a plain object.
    EXPECT_FALSE(object->SetAttribute(weight));
    EXPECT_FALSE(object->SetAttribute(1000));
    const int levelsOnly = attributes->RegisterAttributeType("Level", QXGuid{}, QXClassIds::Level, 0);
    EXPECT_FALSE(object->SetAttribute(levelsOnly));
}

// Sections of older versions: longer ones for the priority, attributes by name.
TEST_F(QXBeObjectTest, LoadsOlderLayouts)
{
    const auto file = context->CreateSceneFile();
    // The second round leaves out the class id in front of each attribute name. Such a layout
    // still loads, but raises the warning flag.
    for (const bool hasClassIds : {true, false}) {
        auto* value = static_cast<QXParameter*>(
            context->CreateParameterOutByGuid(nullptr, QXParameterTypes::Integer, false));
        const std::int32_t number = 12;
        value->StoreValue(&number);
        const std::unique_ptr<QXChunk> state = MakeChunk(4, [&](QXChunk& chunk) {
            chunk.BeginSection(0x40);
            // The fifth number, 77, is the one that has to arrive as the priority.
            for (const int word : {0, 1, 2, 3, 77})
                chunk.PutInt(word);
            chunk.BeginSection(0x10);
            chunk.PutInt(2);
            // Mass is unknown in the first round, so loading has to register it from the name,
            // category and value type given here. Weight exists already and must be found by its
            // name.
            for (const char* name : {"Mass", "Weight"}) {
                if (hasClassIds)
                    chunk.PutInt(QXClassIds::BeObject);
                chunk.PutText(name);
                chunk.PutText("Physics");
                chunk.PutGuid(QXParameterTypes::Integer);
                // Mass gets the parameter with the 12, Weight gets none. Weight must therefore
                // read 0 after the load and not the 7 from the fixture.
                chunk.PutObject(name[0] == 'M' ? value : nullptr);
            }
        });
        // The flag is global and would otherwise carry over from one round to the next.
        QXLoadWarningFlag = 0;
        EXPECT_EQ(object->LoadState(state.get(), file.get()), 0);
        EXPECT_EQ(QXLoadWarningFlag, hasClassIds ? 0 : 1);
        EXPECT_EQ(object->GetPriority(), 77);
        const int mass = attributes->GetAttributeTypeByName("Mass");
        EXPECT_EQ(attributes->GetAttributeCategory(mass), attributes->GetCategoryIndex("Physics"));
        // The loaded attributes replace the old ones: of the three that the fixture set, tag and
        // kept are gone, and Mass has joined Weight.
        EXPECT_EQ(object->GetAttributeCount(), 2);
        EXPECT_EQ(object->GetAttributeParameter(mass), value);
        EXPECT_EQ(ValueOf(object, weight), 0);
    }
    EXPECT_EQ(console, "");
}

TEST_F(QXBeObjectTest, LoadedScriptsReplaceThoseOfTheirNames)
{
    // Leaves the script without an owner. The present scripts get theirs in the loop below, the
    // loaded one is attached by LoadState.
    const auto makeScript = [this](const char* name) {
        auto* script = Create<QXBehavior>(QXClassIds::Behavior, name);
        script->UseGraph();
        script->SetType(QXBehaviorType::Script);
        return script;
    };
    // Two scripts share the name Walk, to show that the loaded one replaces both and not just the
    // first match.
    QXBehavior* present[] = {makeScript("Walk"), makeScript("Walk"), makeScript("Run")};
    for (QXBehavior* script : present) {
        script->SetOwner(object);
        object->AddScript(script);
    }
    QXBehavior* loaded = makeScript("Walk");
    const std::unique_ptr<QXChunk> state = MakeChunk(10, [&](QXChunk& chunk) {
        chunk.BeginSection(0x800);
        chunk.BeginIdRun(1);
        chunk.PutRunObject(loaded);
    });
    const TempFolder folder;
    const auto file = context->CreateSceneFile();
    constexpr std::uint32_t replaceScripts = 0x200;
    // Called for the options that it hands to the file; nothing is saved here. The object is then
    // marked as reused, and both are in place before LoadState runs.
    file->BeginSave(folder.File("a.zko").c_str(), replaceScripts);
    object->AddObjectFlags(QXObjectFlags::ReusedByCreation);
    EXPECT_EQ(object->LoadState(state.get(), file.get()), 0);
    ASSERT_EQ(object->GetScriptCount(), 2);
    // Run isn't in the state, so it stays and moves from index 2 to 0, with the loaded Walk behind
    // it.
    EXPECT_EQ(object->GetScript(0), present[2]);
    EXPECT_EQ(object->GetScript(1), loaded);
    // Two behaviors in the whole context mean that the replaced scripts were destroyed and not
    // merely detached.
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Behavior), 2);
    // The state has no section for attributes, which leaves the three of the fixture alone.
    EXPECT_EQ(object->GetAttributeCount(), 3);
}

TEST_F(QXBeObjectTest, CopiesTakeAlongWhatTheOptionsSay)
{
    auto* script = Create<QXBehavior>(QXClassIds::Behavior, "Script");
    script->UseGraph();
    script->SetType(QXBehaviorType::Script);
    script->SetOwner(object);
    object->AddScript(script);
    // Beyond the limit: the copies below report 32000.
    object->SetPriority(40000);
    auto* group = Create<QXGroup>(QXClassIds::Group);
    group->AddObject(object);
    // Set after the fixture has filled the object, so it runs for the copies alone. An 8 in a copy
    // proves that the copied 7 doesn't overwrite what the callback stored.
    attributes->SetAttributeCallback(
        weight,
        [](int type, int set, QXBeObject* changed, void*) {
            if (set != 0)
                SetValue(changed, type, 8);
        },
        nullptr);
    // Bit 1 stands for scripts, bit 2 for attributes and bit 4 for groups; 0 to 7 goes through all
    // combinations. With 5, for instance, the copy has a script and the group but no attributes.
    for (std::uint32_t options = 0; options < 8; ++options) {
        QXDependencyOptions chosen = QXCopyDependencyOptions(QXDependencyMode::Copy);
        chosen.masks[QXClassIds::BeObject] = options;
        auto* copy = static_cast<QXBeObject*>(context->CopyObject(object, &chosen));
        ASSERT_NE(copy, nullptr);
        EXPECT_EQ(copy->GetPriority(), 32000);
        ASSERT_EQ(copy->GetScriptCount(), (options & 1) != 0 ? 1 : 0);
        EXPECT_NE(copy->GetScript(0), script);
        // Two of three, because kept is flagged as NotCopied.
        ASSERT_EQ(copy->GetAttributeCount(), (options & 2) != 0 ? 2 : 0);
        if (copy->GetAttributeCount() > 0) {
            EXPECT_NE(copy->GetAttributeParameter(weight), object->GetAttributeParameter(weight));
            EXPECT_EQ(ValueOf(copy, weight), 8);
            EXPECT_EQ(ValueOf(object, weight), 7);
        }
        EXPECT_EQ(copy->IsInGroup(group), (options & 4) != 0);
    }
}

TEST_F(QXBeObjectTest, TakesItsParametersAlongWhenItGoes)
{
    // Static, because callbacks without captures can't reach a local variable, and therefore
    // cleared in case the test is repeated in one process.
    static std::vector<int> removed;
    removed.clear();
    for (const int type : {tag, weight, kept})
        attributes->SetAttributeCallback(
            type, [](int which, int set, QXBeObject*, void*) { removed.push_back(set == 0 ? which : -1); },
            nullptr);
    // The id is remembered instead of the pointer, so that the parameter can be looked up after
    // its owner is gone.
    const QXObjectId outliving = object->GetAttributeParameter(kept)->GetId();
    context->DestroyObject(object);
    EXPECT_EQ(removed, (std::vector<int>{tag, weight, kept}));
    // The parameter of weight goes with the object; the one left over is that of kept.
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::ParameterOut), 1);
    EXPECT_NE(context->GetObject(outliving), nullptr);
}

TEST_F(QXBeObjectTest, KnowsItsScenes)
{
    // A fixed seed makes the run repeatable. The set joined is the model: joining twice or leaving
    // a scene that was not joined must change neither it nor the object's count.
    std::mt19937 random(5);
    std::vector<QXScene*> scenes;
    std::set<QXScene*> joined;
    for (int step = 0; step < 2000; ++step) {
        const unsigned action = random() % 10;
        // Creates a scene in two of ten cases, up to 100. Beyond that, actions 0 and 1 fall
        // through and join one instead.
        if (scenes.size() < 100 && (action < 2 || scenes.empty())) {
            scenes.push_back(Create<QXScene>(QXClassIds::Scene));
            continue;
        }
        QXScene* scene = scenes[random() % scenes.size()];
        if (action < 5) {
            object->JoinScene(scene, true);
            joined.insert(scene);
        } else if (action < 9) {
            object->LeaveScene(scene, true);
            joined.erase(scene);
        } else {
            // The model forgets the scene before it is destroyed, and the object has to forget it
            // by itself.
            std::erase(scenes, scene);
            joined.erase(scene);
            context->DestroyObject(scene);
        }
        ASSERT_EQ(object->GetSceneCount(), static_cast<int>(joined.size()));
    }
    // Compared as sets, so the order in which the object lists its scenes doesn't matter.
    std::set<QXScene*> listed;
    for (int i = 0; i < object->GetSceneCount(); ++i)
        listed.insert(object->GetScene(i));
    EXPECT_EQ(listed, joined);
    EXPECT_EQ(object->GetScene(object->GetSceneCount()), nullptr);
    object->RemoveFromAllScenes();
    EXPECT_EQ(object->GetSceneCount(), 0);
}

TEST_F(QXBeObjectTest, AttributesListTheObjectsOfTheCurrentScene)
{
    // Empty although the object has the tag, because there is no current level yet.
    EXPECT_TRUE(attributes->GetObjectsWithAttribute(tag).IsEmpty());
    auto* level = Create<QXLevel>(QXClassIds::Level);
    context->SetCurrentLevel(level);
    level->AddObject(object);
    ASSERT_EQ(attributes->GetObjectsWithAttribute(tag).Count(), 1);
    EXPECT_EQ(attributes->GetObjectsWithAttribute(tag)[0], object);
    // The result is dropped. The query for the unknown type 1000 must come out empty even right
    // after another listing.
    context->ListObjectsOfClass(QXClassIds::BeObject, true);
    EXPECT_TRUE(attributes->GetObjectsWithAttribute(1000).IsEmpty());
    // The object keeps its tag but has left the scene, and that alone takes it off the list.
    level->GetLevelScene()->RemoveObjectEntry(object);
    EXPECT_TRUE(attributes->GetObjectsWithAttribute(tag).IsEmpty());
}

TEST_F(QXBeObjectTest, AttributeTypesAreRenumberedByName)
{
    attributes->SetAttributeCategory(weight, "Physics");
    const std::unique_ptr<QXChunk> data = attributes->SaveData(context->CreateSceneFile().get());
    EXPECT_TRUE(attributes->WasSaved(weight));
    EXPECT_FALSE(attributes->WasSaved(kept));
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(object, ~0u);

    // The variable object belongs to the context replaced here and must not be used from now on.
    // The two chunks live on.
    MakeContext();
    attributes = context->GetAttributeManager();
    // Takes the number 0 that Weight had when the state was saved, so the old numbers don't fit
    // any more.
    Register("Other", QXGuid{}, 0);
    const int newTag = Register("Tag", QXGuid{}, QXAttributeFlags::Permanent);
    EXPECT_EQ(attributes->LoadSavedData(data.get(), context->CreateSceneFile().get()), 0);
    const int newWeight = attributes->GetAttributeTypeByName("Weight");
    EXPECT_EQ(attributes->GetAttributeTypeByName("Tag"), newTag);
    EXPECT_EQ(attributes->GetAttributeTypeByName("Kept"), -1);
    EXPECT_EQ(attributes->GetAttributeParameterGuid(newWeight), QXParameterTypes::Integer);
    EXPECT_EQ(attributes->GetAttributeCategory(newWeight), attributes->GetCategoryIndex("Physics"));

    // What is saved holds the numbers of its own time.
    const std::int32_t table[] = {newWeight, newTag};
    // The old number is the index into the table: 0 was Weight and becomes 2, 1 was Tag and stays
    // 1. This has to happen before the load, which takes the numbers as they stand.
    state->TranslateManagerInts(attributes->GetGuid(), table, 2);
    auto* loaded = Create<QXBeObject>(QXClassIds::BeObject);
    QXLoadObjectState(loaded, state.get());
    EXPECT_EQ(ValueOf(loaded, newWeight), 7);
    EXPECT_TRUE(loaded->HasAttribute(newTag));

    // A clear-all frees the slots of types that aren't permanent; the last one is taken first.
    context->ClearAll();
    EXPECT_EQ(attributes->GetAttributeTypeByName("Tag"), newTag);
    EXPECT_EQ(attributes->GetCategoryIndex("Physics"), -1);
    // Other had slot 0, Tag 1 and Weight 2. Tag is permanent and stays, so 2 is given out first
    // and then 0.
    EXPECT_EQ(Register("A", QXGuid{}, 0), 2);
    EXPECT_EQ(Register("B", QXGuid{}, 0), 0);
}
} // namespace
