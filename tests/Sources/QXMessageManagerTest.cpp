/*
 * Tests messages from sending to their end. SendMessage only queues a message; EndFrame hands it
 * to the objects that wait in the active scene, and the next EndFrame takes it away again. The
 * tests follow who is reached by each way of sending, how long the parameters of a message live,
 * how waiting behaviours are woken, and how message types travel in files by name. The fixture
 * supplies a current level, on whose scene the listeners depend.
 */
#include "Sources/managers/QXMessageManager.h"

#include "Sources/objects/QXBeObject.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXBehaviorIO.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "tests/support/EngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <algorithm>

namespace {
class QXMessages : public EngineTest
{
protected:
    QXMessages()
    {
        // The context is used here and in the initialiser of messages, so EngineTest must have it
        // ready when it is constructed, before SetUp.
        level = Create<QXLevel>(QXClassIds::Level);
        context->SetCurrentLevel(level);
    }

    /// An object that is active in the current scene and waits for messages.
    template <class T = QXBeObject>
    T* MakeListener(QXClassId classId = QXClassIds::BeObject)
    {
        T* listener = Create<T>(classId);
        level->AddObject(listener);
        // An object has to be in the level before its scene can activate it, and its wait count
        // must be above zero for messages to be kept for it.
        level->GetLevelScene()->ActivateObject(listener, false);
        listener->ChangeWaitCount(1);
        return listener;
    }

    QXMessageManager& messages = *context->GetMessageManager();
    QXLevel* level = nullptr;
};

TEST_F(QXMessages, ReachWhoTheyAreSentToForOneFrame)
{
    auto* outer = MakeListener<QXGroup>(QXClassIds::Group);
    auto* inner = MakeListener<QXGroup>(QXClassIds::Group);
    QXBeObject* member = MakeListener();
    QXBeObject* other = MakeListener();
    outer->AddObject(inner);
    inner->AddObject(member);
    struct Case
    {
        QXMessage::SendMode mode;
        // Holds a class id instead when the mode is ToClass.
        QXObjectId recipient;
        std::vector<QXBeObject*> reached;
    };
    const Case cases[] = {
        {QXMessage::ToObject, outer->GetId(), {outer}},
        {QXMessage::ToGroupMembers, outer->GetId(), {outer, inner, member}},
        {QXMessage::ToObject, other->GetId(), {other}},
        {QXMessage::ToClass, QXClassIds::Group, {outer, inner}},
        {QXMessage::ToClass, QXClassIds::BeObject, {outer, inner, member, other}},
        {QXMessage::ToObject, 9999, {}},
    };
    for (const Case& c : cases) {
        messages.SendMessage(0, c.mode, c.recipient);
        messages.EndFrame();
        for (QXBeObject* object :
             {static_cast<QXBeObject*>(outer), static_cast<QXBeObject*>(inner), member, other})
            EXPECT_EQ(object->GetLastFrameMessageCount(), std::ranges::count(c.reached, object));
        // Nothing was sent since, so this frame must leave the list of last messages empty.
        messages.EndFrame();
        EXPECT_EQ(other->GetLastFrameMessageCount(), 0);
    }

    // Who waits for the next message only is woken in nested groups, too.
    member->ChangeWaitCount(-1);
    messages.AddWait(0, member, nullptr, nullptr);
    messages.SendMessage(0, QXMessage::ToGroupMembers, outer->GetId());
    messages.EndFrame();
    EXPECT_EQ(member->GetLastFrameMessageCount(), 1);
}

TEST_F(QXMessages, EndWithTheirParameters)
{
    QXBeObject* listener = MakeListener();
    const auto send = [&] {
        QXMessage* message = messages.SendMessage(0, QXMessage::ToObject, listener->GetId());
        QXObject* parameter = context->CreateParameterOutByGuid(nullptr, QXParameterTypes::Integer, false);
        // Marks the parameter as the message's own, which is why it has to disappear with it.
        parameter->AddObjectFlags(QXObjectFlags::OwnedByMessage);
        message->parameters = std::make_unique<JxArray<QXObjectId>>();
        message->parameters->PushBack(parameter->GetId());
    };
    // Counts in the whole context, which works because the test makes no other output parameters.
    const auto parameters = [&] { return context->CountObjectsOfClass(QXClassIds::ParameterOut); };
    send();
    messages.EndFrame();
    // The parameter outlives the delivery by one frame, so that receivers can still read it.
    EXPECT_EQ(parameters(), 1);
    messages.EndFrame();
    EXPECT_EQ(parameters(), 0);

    send();
    // A reset drops messages that were not delivered yet, along with their parameters.
    messages.OnReset();
    EXPECT_EQ(parameters(), 0);

    send();
    messages.EndFrame();
    // When the receiver dies, its delivered message ends at once. The EndFrame after it must cope
    // with the missing object.
    context->DestroyObject(listener);
    EXPECT_EQ(parameters(), 0);
    messages.EndFrame();
}

TEST_F(QXMessages, WakeBehavioursThatWait)
{
    QXBeObject* object = MakeListener();
    auto* script = Create<QXBehavior>(QXClassIds::Behavior);
    // The script belongs to the listener, and each block hangs below the script. A block is woken
    // only while that script is active.
    script->UseGraph();
    script->SetType(QXBehaviorType::Script);
    script->SetOwner(object);
    const auto makeBlock = [&] {
        auto* block = Create<QXBehavior>(QXClassIds::Behavior);
        block->SetParent(script);
        block->ModifyFlags(QXBehaviorFlags::WaitsForMessage, 0);
        auto* output = Create<QXBehaviorIO>(QXClassIds::BehaviorIO);
        block->AppendOutput(output);
        // The wait names the output to switch on when the message arrives.
        messages.AddWait(0, object, block, output);
        return block;
    };
    QXBehavior* block = makeBlock();
    const auto frame = [&] {
        messages.SendMessage(0, QXMessage::ToObject, object->GetId());
        messages.EndFrame();
    };
    frame();
    EXPECT_FALSE(block->GetOutput(0)->IsActive()); // its script isn't active
    // The wait has outlived the frame before: the next message fires it without another AddWait.
    script->ModifyFlags(QXBehaviorFlags::ActiveScript, 0);
    frame();
    EXPECT_TRUE(block->GetOutput(0)->IsActive());
    EXPECT_EQ(block->GetFlagWord() & QXBehaviorFlags::WaitsForMessage, 0u);
    // Switched off by hand, so that the next frame shows the wait was used up.
    block->GetOutput(0)->SetActive(false);
    frame();
    EXPECT_FALSE(block->GetOutput(0)->IsActive());

    // A deleted behaviour waits no longer.
    auto* gone = Create<QXBehavior>(QXClassIds::Behavior);
    messages.AddWait(0, object, gone, nullptr);
    // The wait still names the behaviour at this point, so the frame below would reach a dead
    // object if deletion didn't remove it.
    context->DestroyObject(gone);
    frame();
}

TEST_F(QXMessages, TypesAreNamedInFilesThatUseThem)
{
    // The empty name and "null" can't be registered.
    EXPECT_EQ(messages.RegisterMessageType("null"), -1);
    EXPECT_EQ(messages.RegisterMessageType(""), -1);
    EXPECT_EQ(messages.RegisterMessageType("OnDblClick"), 1);
    EXPECT_EQ(messages.RegisterMessageType("onclick"), 2);

    auto* parameter = static_cast<QXParameter*>(
        context->CreateParameterOutByGuid("Type", QXParameterTypes::Message, false));
    // The unknown type 9999 must leave no data of the manager in the file. Type 2 comes last
    // because its round clears the context, after which the parameter isn't used again.
    for (const std::int32_t type : {9999, 2}) {
        parameter->StoreValue(&type);
        const TempFolder folder;
        ASSERT_EQ(SaveObjects(folder.File("a.zko"), {parameter}), 0);
        const SceneFileReader written(folder.File("a.zko"));
        EXPECT_EQ(std::any_of(written.managers.begin(), written.managers.end(),
                              [&](const auto& data) { return data.manager == messages.GetGuid(); }),
                  type == 2);
        if (type != 2)
            continue;
        context->ClearAll();
        EXPECT_EQ(messages.FindMessageType("onclick"), -1);
        // Takes a number before the file is loaded, so "onclick" comes back as 3 instead of 2. The
        // saved type is thus matched by name, not by number.
        messages.RegisterMessageType("New");
        written.LoadInto(*context);
        EXPECT_EQ(messages.FindMessageType("onclick"), 3);
    }
}
} // namespace
