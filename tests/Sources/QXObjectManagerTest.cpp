/*
 * Checks how the object manager hands out ids and names, and what remains after single, deferred
 * and complete deletions. The tests create objects through the context, delete them, and then ask
 * for the same id or name again, since a stale reference shows up once its id belongs to another
 * object. Several tests hook a block's callback or a listener class into a deletion, so that
 * objects are made or deleted while the manager is in the middle of its own work. Deferred
 * deletions wait for EndFrame, which the tests call by hand.
 */
#include "Sources/managers/QXObjectManager.h"

#include "Sources/objects/QXBeObject.h"
#include "Sources/objects/QXClassDefinition.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "tests/support/EngineTest.h"

#include <functional>
#include <random>
#include <string>
#include <vector>

namespace {
using Options = QXCreationOptions;
using Result = QXCreationResult;

class QXObjectManagerTest : public EngineTest
{};

TEST_F(QXObjectManagerTest, ReusesIdsOnlyWhenAllowed)
{
    struct Case
    {
        std::uint32_t creation;
        std::uint32_t deletion;
        bool reused;
    };
    // Either side can release the id: an object created as Dynamic, or a deletion with ReuseIds.
    // With neither, the next object gets a fresh id.
    for (const Case& c :
         {Case{0, 0, false}, Case{Options::Dynamic, 0, true}, Case{0, QXDeletionFlags::ReuseIds, true}}) {
        const QXObjectId id = Create(QXClassIds::Object, nullptr, c.creation)->GetId();
        context->DestroyObjectById(id, c.deletion);
        EXPECT_EQ(context->GetObject(id), nullptr);
        EXPECT_EQ(Create(QXClassIds::Object)->GetId() == id, c.reused);
    }
}

// The order of a class's ids shows in searches by name and in saved files.
TEST_F(QXObjectManagerTest, RandomCreationsAndDeletionsAgreeWithAModel)
{
    // The fixed seed repeats the same sequence on each run, so a failure can be reproduced.
    std::mt19937 random(7);
    std::vector<QXObjectId> ids;
    std::vector<QXObjectId> freed;
    QXObjectId highest = 0;
    for (int step = 0; step < 5000; ++step) {
        // Three steps in five create, so the number of living objects tends to grow while
        // deletions still free plenty of ids.
        if (ids.empty() || random() % 5 < 3) {
            const bool dynamic = random() % 2 == 0;
            // Freed ids form a stack: after 2 and then 5 are freed, the next objects get 5, then
            // 2, and then one more than the highest id so far.
            const QXObjectId expected = freed.empty() ? ++highest : freed.back();
            if (!freed.empty())
                freed.pop_back();
            const QXObject* object = Create(QXClassIds::Object, nullptr, dynamic ? +Options::Dynamic : 0);
            ASSERT_EQ(object->GetId(), expected);
            ids.push_back(expected);
        } else {
            const std::size_t index = random() % ids.size();
            // The object has to be asked whether it is dynamic before it is deleted. A dynamic one
            // frees its id even without the flag.
            const bool reusable = random() % 2 == 0 || context->GetObject(ids[index])->IsDynamic();
            context->DestroyObjectById(ids[index], reusable ? +QXDeletionFlags::ReuseIds : 0);
            if (reusable)
                freed.push_back(ids[index]);
            // The last id fills the gap: deleting 2 from {1, 2, 3, 4} leaves {1, 4, 3}. The
            // manager's own list must come out in this same order.
            ids[index] = ids.back();
            ids.pop_back();
        }
    }
    ASSERT_EQ(context->CountObjectsOfClass(QXClassIds::Object), static_cast<int>(ids.size()));
    const QXObjectId* listed = context->GetObjectIdsOfClass(QXClassIds::Object);
    EXPECT_EQ(std::vector<QXObjectId>(listed, listed + ids.size()), ids);
}

TEST_F(QXObjectManagerTest, CreationFollowsTheRuleForTakenNames)
{
    struct Case
    {
        QXClassId classId;
        std::uint32_t options;
        const char* name;
        Result result;
        // Whether the second call hands back the first object instead of making another.
        bool same;
        const char* expectedName;
    };
    // In each row an object named "Box" of that class exists before the second call. Reuse creates
    // when the name is free or null, and for a Level it creates even though the name is taken.
    // MakeUnique starts numbering at 000.
    const Case cases[] = {
        {QXClassIds::Object, Options::AlwaysCreate, "Box", Result::Created, false, "Box"},
        {QXClassIds::Object, Options::ReuseAndMark, "Box", Result::ReusedAndMarked, true, "Box"},
        {QXClassIds::Object, Options::MakeUnique, "Box", Result::CreatedWithUniqueName, false, "Box000"},
        {QXClassIds::Object, Options::Reuse, "Box", Result::Reused, true, "Box"},
        {QXClassIds::Object, Options::Reuse, "Free", Result::Created, false, "Free"},
        {QXClassIds::Object, Options::Reuse, nullptr, Result::Created, false, nullptr},
        {QXClassIds::Level, Options::Reuse, "Box", Result::Created, false, "Box"},
    };
    for (const Case& c : cases) {
        const QXObject* first = Create(c.classId, "Box");
        Result result{};
        const QXObject* second = context->CreateObject(c.classId, c.name, c.options, &result);
        EXPECT_EQ(result, c.result);
        EXPECT_EQ(first == second, c.same);
        EXPECT_STREQ(second->GetName(), c.expectedName);
        // Clearing leaves one "Box" at most for the next row to meet.
        context->ClearAll();
    }
    // Creation that cannot be done yields null, both for a number with no class and for Place.
    EXPECT_EQ(context->CreateObject(5000), nullptr);
    EXPECT_EQ(context->CreateObject(QXClassIds::Place), nullptr);
}

TEST_F(QXObjectManagerTest, UniqueNamesGoOnAfterTheHighestNumber)
{
    // "Cubes" begins like "Cube" but carries no number, so it must not affect the counting.
    for (const char* name : {"Cube", "Cube004", "Box", "Big2147483647", "Cubes"})
        Create(QXClassIds::Object, name);
    // The highest number in use is 4, so 5 follows, padded to three digits.
    EXPECT_STREQ(context->BuildUniqueName("Cube", QXClassIds::Object).CStr(), "Cube005");
    // The number passes the largest 32-bit signed value and must not wrap to a negative one.
    EXPECT_STREQ(context->BuildUniqueName("Big", QXClassIds::Object).CStr(), "Big2147483648");
    EXPECT_STREQ(context->MakeUniqueName("Box", QXClassIds::Object).CStr(), "Box001");
    // "Cube007" itself is free, but its stem is taken and its own number counts, so 8 follows
    // rather than 5.
    EXPECT_STREQ(context->MakeUniqueName("Cube007", QXClassIds::Object).CStr(), "Cube008");
    // A name without a rival comes back unchanged.
    EXPECT_STREQ(context->MakeUniqueName("Ball", QXClassIds::Object).CStr(), "Ball");
    // Long enough to show that names are not cut to some fixed length when the number is added.
    const std::string longName(2000, 'x');
    Create(QXClassIds::Object, longName.c_str());
    const QXObject* second = Create(QXClassIds::Object, longName.c_str(), Options::MakeUnique);
    EXPECT_EQ(second->GetName(), longName + "000");
}

TEST_F(QXObjectManagerTest, NamesSurviveBeingGivenBack)
{
    QXObject* object = Create(QXClassIds::Object, "Cube");
    // The argument points into the object's own text, so the setter must not free that text before
    // it is done with it.
    object->SetName(object->GetName());
    EXPECT_STREQ(object->GetName(), "Cube");
    // With true the object borrows the given text instead of copying it, and here that text is the
    // one it already holds.
    object->SetName(object->GetName(), true);
    EXPECT_STREQ(object->GetName(), "Cube");
    // Reuse finds the very object that owns the argument, so the name must outlive being set
    // again.
    EXPECT_EQ(Create(QXClassIds::Object, object->GetName(), Options::Reuse), object);
    EXPECT_STREQ(object->GetName(), "Cube");
}

TEST_F(QXObjectManagerTest, ClearAllSparesSurvivorsAndCutsTheirTies)
{
    QXBeObject* survivor = nullptr;
    // The survivor is the seventh of twenty, so objects on both sides of it go away.
    for (int i = 0; i < 20; ++i) {
        auto* object = Create<QXBeObject>(QXClassIds::BeObject);
        if (i == 6)
            survivor = object;
    }
    Create<QXScene>(QXClassIds::Scene)->InsertObject(survivor, true);
    auto* group = Create<QXGroup>(QXClassIds::Group);
    group->AddObject(survivor);
    survivor->SetAppData(this);
    auto* script = Create<QXBehavior>(QXClassIds::Behavior);
    script->SetOwner(survivor);
    survivor->AddScript(script);
    // From here on the object outlasts ClearAll, while the scene, group and script tied to it
    // above do not.
    survivor->AddObjectFlags(QXObjectFlags::SurvivesClearAll);
    auto* view = Create<QXScene>(QXClassIds::Scene);
    // The texture is made after the view and so has a higher id. It does not survive, which leaves
    // the view with a reference to nothing.
    view->SetBackgroundTexture(Create(QXClassIds::Object));
    view->AddObjectFlags(QXObjectFlags::SurvivesClearAll);
    context->ClearAll();

    EXPECT_FALSE(context->IsClearingAll());
    // The highest id falls back to that of the last survivor, so numbering goes on from there.
    EXPECT_EQ(context->GetObjectManager()->GetHighestId(), view->GetId());
    // This object takes the id the texture had. A view that still held the old id would now find
    // an unrelated object.
    Create(QXClassIds::Object);
    EXPECT_EQ(view->GetBackgroundTexture(), nullptr) << "a stranger by now";
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::BeObject), 1);
    EXPECT_EQ(survivor->GetAppData(), nullptr);
    EXPECT_EQ(survivor->GetScriptCount(), 0);
    // New ones are made because old membership kept by the survivor could be mistaken for
    // membership in these.
    auto* nextGroup = Create<QXGroup>(QXClassIds::Group);
    auto* nextScene = Create<QXScene>(QXClassIds::Scene);
    EXPECT_FALSE(survivor->IsInGroup(nextGroup));
    EXPECT_FALSE(survivor->BelongsToScene(nextScene));
}

TEST_F(QXObjectManagerTest, DeferredDeletionsRunAtTheEndOfTheFrameAndEndWithAClear)
{
    const QXObjectId id = Create(QXClassIds::Object)->GetId();
    context->SetDeferredDeletion(true);
    // While deferral is on, the call only notes the deletion, and the object can still be found
    // until EndFrame.
    context->DestroyObjectById(id);
    EXPECT_NE(context->GetObject(id), nullptr);
    context->GetObjectManager()->EndFrame();
    EXPECT_EQ(context->GetObject(id), nullptr);

    // Dynamic, so that its id is free again as soon as it is really deleted.
    const QXObjectId taken = Create(QXClassIds::Object, nullptr, Options::Dynamic)->GetId();
    context->DestroyObjectById(taken);
    context->SetDeferredDeletion(false);
    // With deferral off, this deletes at once although the earlier request is still waiting. The
    // next object takes the id, and the waiting request must not hit it.
    context->DestroyObjectById(taken);
    ASSERT_EQ(Create(QXClassIds::Object)->GetId(), taken);
    context->GetObjectManager()->EndFrame();
    EXPECT_NE(context->GetObject(taken), nullptr) << "another object by now";

    context->SetDeferredDeletion(true);
    const QXObjectId old = Create(QXClassIds::Object)->GetId();
    context->DestroyObjectById(old);
    // Clearing also drops the requests still waiting.
    context->ClearAll();
    // Creates objects until the old id is in use again. Otherwise the check after EndFrame would
    // have no object to look for.
    while (Create(QXClassIds::Object)->GetId() < old) {
    }
    context->GetObjectManager()->EndFrame();
    EXPECT_NE(context->GetObject(old), nullptr);

    // A block may switch them as it ends.
    for (const bool isOn : {true, false}) {
        auto* block = Create<QXBehavior>(QXClassIds::Behavior);
        block->GetFunction()->callbackMask = ~0u;
        // The callback captures nothing, so the argument carries the setting: a pointer means on,
        // null means off.
        block->GetFunction()->callbackArgument = isOn ? block : nullptr;
        block->GetFunction()->callback = [](QXBehaviorContext& call) {
            call.context->SetDeferredDeletion(call.callbackArgument != nullptr);
            return 0;
        };
        // Starts from the opposite setting. For true, the block is deleted at once and its
        // callback turns deferral on; for false, it is deleted in EndFrame and its callback turns
        // deferral off while the waiting deletions run.
        context->SetDeferredDeletion(!isOn);
        context->DestroyObject(block);
        context->GetObjectManager()->EndFrame();
        const QXObjectId next = Create(QXClassIds::Object)->GetId();
        context->DestroyObjectById(next);
        // The object is still there exactly when its deletion was deferred, which reveals the
        // setting the callback left behind.
        EXPECT_EQ(context->GetObject(next) != nullptr, isOn);
    }
}

TEST_F(QXObjectManagerTest, WhatACallbackMakesDuringAClearAllIsListedOnce)
{
    auto* behavior = Create<QXBehavior>(QXClassIds::Behavior);
    behavior->GetFunction()->callbackMask = ~0u;
    // Creates an object while the manager is emptying its lists. It must remain afterwards and be
    // entered once in the list of its class.
    behavior->GetFunction()->callback = [](QXBehaviorContext& call) {
        call.context->CreateObject(QXClassIds::Object, "New");
        return 0;
    };
    context->ClearAll();
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Object), 1);
}

TEST_F(QXObjectManagerTest, BlocksTakeTheirHelpersWithThem)
{
    for (const std::uint32_t options : {0u, +Options::Dynamic}) {
        QXObject* helper = Create(QXClassIds::Object);
        // Kept as a number because the pointer is of no use once the helper is gone.
        const QXObjectId helperId = helper->GetId();
        auto* block = Create<QXBehavior>(QXClassIds::Behavior, nullptr, options);
        block->GetFunction()->callbackMask = ~0u;
        block->GetFunction()->callbackArgument = helper;
        // Deletes a second object from inside the deletion of the first, for an ordinary block and
        // for a dynamic one.
        block->GetFunction()->callback = [](QXBehaviorContext& call) {
            call.context->DestroyObject(static_cast<QXObject*>(call.callbackArgument));
            return 0;
        };
        context->DestroyObject(block);
        EXPECT_EQ(context->GetObject(helperId), nullptr) << options;
    }
}

/// Runs a piece of the test when others are deleted.
class Listener : public QXObject
{
public:
    using QXObject::QXObject;
    QXClassId ClassId() const override { return Id; }
    // Called on the listener when objects of the class it subscribed to are deleted.
    void DropPendingDeletions() override
    {
        // A listener made without an action stays silent; calling an empty std::function would
        // throw.
        if (action)
            action();
    }

    // Static because the class callbacks need it without an instance. It stays 0 until the test
    // allocates a number.
    static inline QXClassId Id = 0;
    std::function<void()> action;
};

TEST_F(QXObjectManagerTest, ListenersMayDeleteAndCreateDuringADeletion)
{
    // The order matters: the id comes first since the callbacks use it, then the registration,
    // then the hierarchy, and only then can a Listener be created.
    Listener::Id = QXAllocateClassId();
    QXClassCallbacks callbacks;
    callbacks.registerClass = [] { QXAddClassNotification(Listener::Id, QXClassIds::BeObject); };
    callbacks.create = QXCreateObjectOf<Listener>;
    callbacks.release = QXReleaseObjectOf<Listener>;
    QXRegisterClass("Listener", Listener::Id, QXClassIds::Object, callbacks);
    QXBuildClassHierarchy();

    auto* listener = Create<Listener>(Listener::Id);
    const QXObjectId first = Create(QXClassIds::BeObject)->GetId();
    const QXObjectId second = Create(QXClassIds::BeObject)->GetId();
    int made = 0;
    // Deleting the second object calls the action again from within itself. The counter makes that
    // inner call return at once, which ends the recursion.
    listener->action = [&] {
        if (made++ > 0)
            return;
        // Its id is freed right away, so an object created next may take it while the outer
        // deletion is still running.
        context->DestroyObjectById(second, QXDeletionFlags::ReuseIds);
        Create(QXClassIds::BeObject, "New");
        Create<Listener>(Listener::Id);
    };
    context->DestroyObjectById(first);
    // One call for each deleted object. The listener made by the action has no action of its own
    // and adds nothing.
    EXPECT_EQ(made, 2);
    EXPECT_EQ(context->GetObject(first), nullptr);
    // The first two are gone, and the one named "New" remains.
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::BeObject), 1);
    EXPECT_NE(context->FindObjectByName("New", QXClassIds::BeObject), nullptr);
}
} // namespace
