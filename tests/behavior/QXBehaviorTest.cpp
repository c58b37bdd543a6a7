/*
 * Checks how a behaviour changes between block, graph and script, passes messages to callbacks,
 * reports their faults, finds the object it acts on and hears of activation, and how prototypes
 * are built on demand. Most message tests put a callback straight into a block with Listen. Its
 * default, Note, logs the message number in a static vector and also returns it, so both the log
 * and the answer show what was handled. The constructor empties that vector for each test.
 */
#include "behavior/QXBehavior.h"

#include "Sources/managers/QXBehaviorManager.h"
#include "Sources/plugins/QXDeclarations.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/QXBehaviorPrototype.h"
#include "behavior/QXObjectDeclaration.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "tests/behavior/BehaviorTest.h"

#include <stdexcept>

namespace {
class QXBehaviorTest : public BehaviorTest
{
protected:
    QXBehaviorTest() { heard.clear(); }

    void Listen(QXBehavior* block, QXBehaviorCallback callback = Note)
    {
        // Needs a building block, since a behaviour that uses a graph has no function data. The
        // full mask lets through each message that a mask bit can select.
        block->GetFunction()->callback = callback;
        block->GetFunction()->callbackMask = ~0u;
    }
    static int Note(QXBehaviorContext& record)
    {
        // The record must carry the scene that is current at the time of the call.
        EXPECT_EQ(record.currentScene, record.context->GetCurrentScene());
        heard.push_back(record.message);
        return record.message;
    }

    static inline std::vector<int> heard;
};

TEST_F(QXBehaviorTest, IsABlockAGraphOrAScript)
{
    auto* behavior = Create<QXBehavior>(QXClassIds::Behavior);
    EXPECT_EQ(behavior->GetFlagWord(), 0xC008u);
    EXPECT_EQ(behavior->GetType(), QXBehaviorType::BuildingBlock);
    // Graph and function data exclude each other: UseGraph drops the function, and UseFunction
    // further down drops the graph.
    behavior->UseGraph();
    EXPECT_EQ(behavior->GetType(), QXBehaviorType::Graph);
    EXPECT_EQ(behavior->GetFunction(), nullptr);
    behavior->SetType(QXBehaviorType::Script);
    EXPECT_EQ(behavior->GetFlagWord(), 0x4002u);
    EXPECT_EQ(behavior->GetType(), QXBehaviorType::Script);
    behavior->UseFunction();
    EXPECT_EQ(behavior->GetType(), QXBehaviorType::BuildingBlock);
    EXPECT_EQ(behavior->GetGraph(), nullptr);
}

TEST_F(QXBehaviorTest, HearsOnlyTheMessagesOfItsMask)
{
    // The index is the message number and the entry the mask bit that lets it through. Entries of
    // 0, at 0, 8 and 20, mean that no mask does. Messages 9 and 14 share the bit 0x1000.
    constexpr std::uint32_t Masks[] = {0,      0x1,    0x2,    0x4,    0x8,     0x10,    0x20,
                                       0x40,   0,      0x1000, 0x100,  0x200,   0x400,   0x800,
                                       0x1000, 0x2000, 0x4000, 0x8000, 0x10000, 0x20000, 0};
    QXBehavior* block = MakeBlock(MakeGraph());
    Listen(block);
    for (int message = 0; message < static_cast<int>(std::size(Masks)); ++message) {
        // Tries the message's own bit alone, then all bits but that one. Message 5 is heard with
        // 0x10 and not with its complement; message 0 is not heard even with all bits set.
        for (const std::uint32_t mask : {Masks[message], ~Masks[message]}) {
            block->GetFunction()->callbackMask = mask;
            heard.clear();
            const int answer = block->InvokeCallback(static_cast<QXBehaviorMessage>(message));
            const bool hears = mask != 0 && mask == Masks[message];
            EXPECT_EQ(heard.size(), hears ? 1u : 0u) << "message " << message << ", mask " << mask;
            // A message that is held back answers 0.
            EXPECT_EQ(answer, hears ? message : 0);
        }
    }
}

TEST_F(QXBehaviorTest, PassesMessagesThroughGraphs)
{
    QXBehavior* script = MakeScript(nullptr);
    // With no block to hear it, the message is answered with -1.
    EXPECT_EQ(script->SendCallback(QXBehaviorMessage::Reset), -1);
    QXBehavior* inner = AddTo(script, MakeGraph());
    QXBehavior* const blocks[] = {MakeBlock(script), MakeBlock(inner), MakeBlock(inner)};
    for (QXBehavior* block : blocks)
        Listen(block);
    blocks[1]->GetFunction()->prototype = {1, 2};
    // Without a prototype the message reaches all three blocks, including the two inside the
    // nested graph.
    EXPECT_EQ(script->SendCallback(QXBehaviorMessage::Reset), 9);
    EXPECT_EQ(heard.size(), 3u);
    const QXGuid prototype{1, 2};
    // With a prototype only blocks made from it are reached, so 11 is added once to the three 9s.
    script->SendCallback(QXBehaviorMessage::Load, &prototype);
    EXPECT_EQ(heard, (std::vector<int>{9, 9, 9, 11}));
}

TEST_F(QXBehaviorTest, ACallbackThatCausesAnotherFindsItsOwnRecordAgain)
{
    // Static, so that the lambda below can use both without capturing them.
    static QXBehavior* second;
    static QXBehavior* seen;
    second = MakeBlock(MakeGraph());
    Listen(second);
    QXBehavior* first = MakeBlock(MakeGraph());
    Listen(first, [](QXBehaviorContext& record) {
        // Runs before the outer record is read. If the inner call left its own data there, seen
        // would be the second block.
        second->InvokeCallback(QXBehaviorMessage::Load);
        seen = record.behavior;
        return record.message;
    });
    EXPECT_EQ(first->InvokeCallback(QXBehaviorMessage::Reset), 9);
    EXPECT_EQ(seen, first);
    // Only the second block logs through Note; the first one's lambda writes nothing to heard.
    EXPECT_EQ(heard, std::vector<int>{11});
}

TEST_F(QXBehaviorTest, SaysWhoseCallbackFailed)
{
    const auto fail = [](QXBehaviorContext&) -> int { throw std::runtime_error("fault"); };
    QXBehavior* alone = Create<QXBehavior>(QXClassIds::Behavior);
    Listen(alone, fail);
    // The exception must not leave InvokeCallback: the answer is 0 and the report goes to the
    // console text.
    EXPECT_EQ(alone->InvokeCallback(QXBehaviorMessage::PreSave), 0);
    EXPECT_EQ(console, "Unnamed Behavior=>Error(Pre Save)\nUnnamed Script\nNot applied to any object\n");

    console.clear();
    // Long enough to show that the report does not cut names to a short buffer.
    const std::string longName(2000, 'x');
    QXBeObject* owner = Create<QXBeObject>(QXClassIds::BeObject, longName.c_str());
    // The block sits one graph below the script, yet the report must name the script and its
    // owner, not the graph between them.
    QXBehavior* block = MakeBlock(AddTo(MakeScript(owner, "Script"), MakeGraph()), "Block");
    Listen(block, fail);
    block->InvokeCallback(QXBehaviorMessage::Delete);
    EXPECT_EQ(console, "Block=>Error(Execution)\nScript:Script\nOwner:" + longName + "\n");

    console.clear();
    owner->SetName(nullptr);
    block->ReportError("Text", nullptr, true, false);
    // With these two flags the report has a line for the owner but none for the script.
    EXPECT_EQ(console, "Block=>Text\nUnnamed Owner\n");
}

TEST_F(QXBehaviorTest, ActsOnItsTargetOrItsOwner)
{
    QXBeObject* owner = Create<QXBeObject>(QXClassIds::BeObject);
    QXBehavior* block = MakeBlock(MakeScript(owner));
    EXPECT_EQ(block->ResolveTarget(), owner);

    // The source may hold a wider class than the target asks for, so it can carry an object that
    // is no scene.
    QXParameter* source = MakeOut(QXGetClassParameterGuid(QXClassIds::BeObject));
    QXParameterIn* target = MakeIn(QXGetClassParameterGuid(QXClassIds::Scene), source);
    block->SetTargetParameter(target);
    for (QXObject* object : {Create(QXClassIds::BeObject), Create(QXClassIds::Scene)}) {
        const QXObjectId id = object->GetId();
        source->StoreValue(&id, sizeof(id));
        // An object of the wrong class gives nullptr. The owner does not step in while a target
        // parameter is set.
        EXPECT_EQ(block->ResolveTarget(), object->ClassId() == QXClassIds::Scene ? object : nullptr);
    }
    // Once the parameter is gone, the block must act on its owner again instead of using a dead
    // pointer.
    context->DestroyObject(target);
    EXPECT_EQ(block->ResolveTarget(), owner);
}

TEST_F(QXBehaviorTest, HearsOfItsActivationInTheCurrentSceneOnly)
{
    QXLevel* level = Create<QXLevel>(QXClassIds::Level);
    context->SetCurrentLevel(level);
    QXScene* other = Create<QXScene>(QXClassIds::Scene);
    QXBeObject* owner = Create<QXBeObject>(QXClassIds::BeObject);
    QXBehavior* script = MakeScript(owner);
    Listen(MakeBlock(script));
    // The scene that is not current comes first, so the log can be checked for silence before the
    // level's own scene fills it.
    for (QXScene* scene : {other, level->GetLevelScene()}) {
        scene->InsertObject(owner, true);
        ASSERT_TRUE(scene->ContainsObject(script));
        scene->ActivateObject(owner, true);
        scene->ActivateObject(owner, true);
        scene->ActivateObject(script, true);
        // Entries are marked active in both scenes, even where no message is sent.
        EXPECT_TRUE(scene->IsEntryActive(owner) && script->IsActiveInScene(scene));
        if (scene == other) {
            EXPECT_TRUE(heard.empty());
            EXPECT_EQ(context->GetBehaviorManager()->GetActiveCount(owner->GetId()), 0);
        }
    }
    // Three calls to ActivateObject in the current scene lead to just two messages.
    EXPECT_EQ(heard, (std::vector<int>{16, 16}));
    EXPECT_EQ(script->GetFlagWord() & 0x10C00000, 0x10800000u);
    level->GetLevelScene()->DeactivateObject(script);
    EXPECT_EQ(heard.back(), 17);
    // Of the three bits compared, activation leaves 0x10000000 and 0x00800000 set, and
    // deactivation leaves 0x00400000 alone.
    EXPECT_EQ(script->GetFlagWord() & 0x10C00000, 0x00400000u);
}

TEST_F(QXBehaviorTest, PrototypesAreBuiltOnceAndOnlyWhole)
{
    static int calls;
    // Static, so it would keep its count if the test ran again in the same process.
    calls = 0;
    constexpr QXGuid Guid{0xB10C, 1};
    QXObjectDeclaration* declaration = QXNewObjectDeclaration("Block");
    declaration->SetDeclarationGuid(Guid);
    declaration->SetTargetClass(QXClassIds::BeObject);
    QXDeclarationTable().Insert(Guid, declaration);
    // Both lookups give nullptr: the first guid is not declared, and the second has a declaration
    // but no factory yet.
    EXPECT_EQ(QXGetPrototype({0xB10C, 2}), nullptr);
    EXPECT_EQ(QXGetPrototype(Guid), nullptr);
    // Fails with a code, then without a prototype, then succeeds.
    declaration->SetPrototypeFactory([](QXBehaviorPrototype*& made) {
        // The second call reports success but makes nothing, which must count as a failure too.
        if (++calls == 2)
            return 0;
        made = QXNewBehaviorPrototype("Block");
        EXPECT_EQ(made->AddInputDecl("In"), 0);
        EXPECT_EQ(made->AddInputDecl("Reset"), 1);
        EXPECT_EQ(made->AddOutputDecl("Out"), 0);
        EXPECT_EQ(made->AddInParamDecl("Size", QXParameterTypes::Float, "1"), 0);
        EXPECT_EQ(made->AddInParamDeclBytes("Raw", QXParameterTypes::Float, "1234", 4), 1);
        // A size without bytes stores no default, so the count checked at the end is 0 and not 4.
        EXPECT_EQ(made->AddInParamDeclBytes("None", QXParameterTypes::Float, nullptr, 4), 2);
        EXPECT_EQ(made->AddSettingDecl("Setting", QXParameterTypes::Integer), 0);
        // Settings and local parameters share one numbering, so this one follows the setting as
        // number 1.
        EXPECT_EQ(made->AddLocalParamDecl("Local", QXParameterTypes::Integer), 1);
        // The first call builds a complete prototype but answers with an error code, so the lookup
        // must reject it.
        return calls == 1 ? -6 : 0;
    });
    EXPECT_EQ(QXGetPrototype(Guid), nullptr);
    EXPECT_EQ(QXGetPrototype(Guid), nullptr);
    const QXBehaviorPrototype* prototype = QXGetPrototype(Guid);
    ASSERT_NE(prototype, nullptr);
    EXPECT_EQ(QXGetPrototype(Guid), prototype);
    // Two failed lookups and one good one called the factory. The lookup after that found the
    // finished prototype, while failures were not remembered.
    EXPECT_EQ(calls, 3);
    EXPECT_EQ(prototype->GetGuid(), Guid);
    EXPECT_EQ(prototype->GetTargetClass(), +QXClassIds::BeObject);
    EXPECT_STREQ(prototype->GetInputName(1), "Reset");
    EXPECT_STREQ(prototype->GetLocalParamName(1), "Local");
    // There is one output, number 0, so the next index answers nullptr.
    EXPECT_EQ(prototype->GetOutputName(1), nullptr);
    EXPECT_EQ(prototype->GetInParams()[1].defaultBytes.Count(), 4);
    EXPECT_EQ(prototype->GetInParams()[2].defaultBytes.Count(), 0);
}
} // namespace
