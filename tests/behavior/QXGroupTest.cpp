/*
 * Exercises groups whose membership is recorded twice, in the list of the group and in bits of the
 * member, and which may contain other groups. A random run against a simple model checks that both
 * records agree. Further tests build nested groups to see that rings are refused and that walks
 * through shared members end in reasonable time. The last one compares copies that share their
 * members with copies that bring their own.
 */
#include "behavior/scenes/QXGroup.h"

#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXMessageManager.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/scenes/QXScene.h"
#include "tests/support/EngineTest.h"

#include <algorithm>
#include <random>

namespace {
class QXGroupTest : public EngineTest
{
protected:
    QXGroup* Group(const char* name = nullptr) { return Create<QXGroup>(QXClassIds::Group, name); }
};

TEST_F(QXGroupTest, KeepsItsListAndTheMembersBitsEqual)
{
    std::mt19937 random(4);
    QXGroup* const groups[] = {Group(), Group(), Group()};
    // One list for each group, in the order of adding, which the group has to keep as well.
    std::vector<std::vector<QXBeObject*>> model(3);
    std::vector<QXBeObject*> objects;
    for (int step = 0; step < 3000; ++step) {
        const std::size_t which = random() % 3;
        // Of 100 steps about 40 create an object, 40 add one to a group, 18 destroy one and 2
        // clear a group. Without objects a step creates one, because the other branches take a
        // remainder by their number.
        const unsigned action = random() % 100;
        if (action < 40 || objects.empty()) {
            objects.push_back(Create<QXBeObject>(QXClassIds::BeObject));
        } else if (action < 80) {
            QXBeObject* object = objects[random() % objects.size()];
            const bool present = std::ranges::count(model[which], object) != 0;
            // A second adding returns -17 and must leave the list as it is, so the model does not
            // grow either.
            EXPECT_EQ(groups[which]->AddObject(object), present ? -17 : 0);
            if (!present)
                model[which].push_back(object);
        } else if (action < 98) {
            QXBeObject* object = objects[random() % objects.size()];
            std::erase(objects, object);
            for (auto& members : model)
                std::erase(members, object);
            // Nothing tells the groups about this directly; the destroyed object has to vanish
            // from all of their lists, as it did from the model.
            context->DestroyObject(object);
        } else {
            groups[which]->Clear();
            model[which].clear();
        }
        if (step % 50 != 0)
            continue;
        for (std::size_t i = 0; i < 3; ++i) {
            ASSERT_EQ(groups[i]->GetObjectCount(), static_cast<int>(model[i].size()));
            for (int k = 0; k < groups[i]->GetObjectCount(); ++k)
                EXPECT_EQ(groups[i]->GetObject(k), model[i][k]);
            for (const QXBeObject* object : objects)
                EXPECT_EQ(object->IsInGroup(groups[i]), std::ranges::count(model[i], object) != 0);
        }
    }
    // Its index goes to the next group, which starts without members.
    context->DestroyObject(groups[1]);
    const QXGroup* next = Group();
    for (const QXBeObject* object : objects)
        EXPECT_FALSE(object->IsInGroup(next));
}

TEST_F(QXGroupTest, RefusesRingsOfAnyLength)
{
    QXGroup* const a = Group("a");
    QXGroup* const b = Group("b");
    QXGroup* const c = Group("c");
    EXPECT_EQ(a->AddObject(a), -1);
    EXPECT_EQ(b->AddObject(a), 0);
    EXPECT_EQ(c->AddObject(b), 0);
    // By now c contains b and b contains a, so adding c to a would close a ring over three groups.
    EXPECT_EQ(a->AddObject(c), -1);
    EXPECT_EQ(a->AddObject(b), -1);
    EXPECT_EQ(a->AddObject(nullptr), -1);

    // A stored list can name them all.
    const std::unique_ptr<QXChunk> ring = QXNewChunk(QXClassIds::Group);
    ring->BeginSection(0xFFFFF);
    ring->SetObjectVersion(10);
    ring->BeginIdRun(3);
    for (const QXGroup* group : {a, b, c})
        ring->PutRunObject(group);
    // All three entries would close a ring, a itself included. They are skipped without an error,
    // and a stays empty.
    EXPECT_EQ(a->LoadState(ring.get(), nullptr), 0);
    EXPECT_EQ(a->GetObjectCount(), 0);
    // Hiding c reaches a through b, which shows that loading left the membership of a in b alone.
    c->SetVisibility(0);
    EXPECT_FALSE(a->IsShown());
}

TEST_F(QXGroupTest, SharedMembersAreWalkedOnce)
{
    auto* object = Create<QXBeObject>(QXClassIds::BeObject);
    QXGroup* below[] = {Group(), Group()};
    for (QXGroup* group : below)
        group->AddObject(object);
    // Each pair doubles the number of ways down.
    for (int i = 0; i < 50; ++i) {
        // Both new groups must take in both earlier ones before these are replaced. After 50
        // rounds there are 2^50 ways from a top group to the object, more than 10^15, though only
        // 102 groups exist. A walk that followed each way would not finish, and that includes the
        // search for rings in AddObject.
        QXGroup* const pair[] = {Group(), Group()};
        for (QXGroup* group : pair)
            for (QXGroup* member : below)
                ASSERT_EQ(group->AddObject(member), 0);
        std::ranges::copy(pair, below);
    }
    // The other top group stays visible, but one hidden group above the object is enough.
    below[0]->SetVisibility(0);
    EXPECT_FALSE(object->IsShown());
    auto* scene = Create<QXScene>(QXClassIds::Scene);
    below[0]->JoinScene(scene, true);
    EXPECT_TRUE(object->BelongsToScene(scene));
    below[0]->LeaveScene(scene, true);
    EXPECT_FALSE(object->BelongsToScene(scene));
    QXMessageManager& messages = *context->GetMessageManager();
    // No expectation follows, since delivering the message only has to come to an end.
    messages.SendMessage(0, QXMessage::ToGroupMembers, below[0]->GetId());
    messages.EndFrame();
}

TEST_F(QXGroupTest, CopiesItsMembersWhenAsked)
{
    QXGroup* group = Group("Group");
    QXBeObject* member = Create<QXBeObject>(QXClassIds::BeObject, "Member");
    group->AddObject(member);

    // Without options the copy lists the same members, and these get a bit for the new group.
    auto* shared = static_cast<QXGroup*>(context->CopyObject(group));
    EXPECT_EQ(shared->GetObject(0), member);
    EXPECT_TRUE(member->IsInGroup(shared));

    QXDependencyOptions everything;
    everything.modeWord = QXDependencyOptions::AllOptions;
    auto* deep = static_cast<QXGroup*>(context->CopyObject(group, &everything));
    ASSERT_EQ(deep->GetObjectCount(), 1);
    EXPECT_NE(deep->GetObject(0), member);
    EXPECT_TRUE(deep->GetObject(0)->IsInGroup(deep));
    EXPECT_FALSE(member->IsInGroup(deep));

    // With the member first, its copy is in the original group before that is copied.
    QXGroup* source = Group("Source");
    source->AddObject(member);
    QXDependencyContext walk(context, QXDependencyMode::Copy);
    walk.PushOptions(&everything);
    const QXObjectId ids[] = {member->GetId(), source->GetId()};
    // The order of the ids matters, because it puts the copying of the member before that of the
    // group.
    walk.AddObjects(ids, 2);
    walk.Copy(nullptr);
    const auto* late = static_cast<QXGroup*>(walk.GetCopy(source));
    // The source then lists the member and its copy. The copied group must not take both, nor the
    // same copy twice.
    ASSERT_EQ(late->GetObjectCount(), 1);
    EXPECT_EQ(late->GetObject(0), walk.GetCopy(member));
}
} // namespace
