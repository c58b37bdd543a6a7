/*
 * Checks links between behaviours and the inputs and outputs at their ends. The tests cover how an
 * end's flags are packed for saving, the order and uniqueness of the links listed at an output,
 * and whether graphs survive losing their parts in random order.
 */
#include "behavior/QXBehaviorLink.h"

#include "Sources/objects/QXObjectState.h"
#include "tests/behavior/BehaviorTest.h"

#include <algorithm>
#include <random>

namespace {
class QXBehaviorLinkTest : public BehaviorTest
{};

TEST_F(QXBehaviorLinkTest, EndsKeepTheirKindAndStateInTheSavedWord)
{
    auto* io = Create<QXBehaviorIO>(QXClassIds::BehaviorIO);
    // The saved word and the top four bits of the object flags carry the same facts in other
    // places: 0x100 stands for 0x40000000, 2 for 0x20000000 and 1 for 0x10000000. So 0x102 becomes
    // 0x60000000.
    const struct
    {
        std::uint32_t saved;
        std::uint32_t flags;
    } cases[] = {{0x102, 0x60000000}, {0x001, 0x10000000}, {0x101, 0x50000000}, {0, 0}};
    for (const auto& one : cases) {
        io->SetSavedIOFlags(one.saved);
        EXPECT_EQ(io->GetObjectFlags() & 0xF0000000, one.flags);
        EXPECT_EQ(io->GetSavedIOFlags(), one.saved);
        const std::unique_ptr<QXChunk> state = QXSaveObjectState(io, 0x10);
        // A value that none of the cases uses, so the check below passes only if loading really
        // brings the word back.
        io->SetSavedIOFlags(0x103);
        EXPECT_EQ(QXLoadObjectState(io, state.get()), 0);
        EXPECT_EQ(io->GetSavedIOFlags(), one.saved);
    }
}

TEST_F(QXBehaviorLinkTest, LinksBackIntoTheirBehaviourComeLast)
{
    QXBehavior* graph = MakeGraph();
    QXBehavior* const blocks[] = {MakeBlock(graph), MakeBlock(graph), MakeBlock(graph)};
    QXBehaviorIO* from = MakeOutput(blocks[0]);
    QXBehaviorLink* toB = MakeLink(graph, from, MakeInput(blocks[1]));
    // Made second, yet it leads back into the block that owns the output, so ordering must move it
    // behind toC. The other two keep the order they were made in.
    QXBehaviorLink* toOwn = MakeLink(graph, from, MakeInput(blocks[0]));
    QXBehaviorLink* toC = MakeLink(graph, from, MakeInput(blocks[2]));
    from->OrderLinks();
    EXPECT_EQ(from->GetLink(0), toB);
    EXPECT_EQ(from->GetLink(1), toC);
    EXPECT_EQ(from->GetLink(2), toOwn);

    // A restored link is listed once.
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(toB, ~0u);
    // The link already stands in the output's list when its state is loaded, so each load could
    // add it again.
    for (int time = 0; time < 2; ++time)
        EXPECT_EQ(QXLoadObjectState(toB, state.get()), 0);
    EXPECT_EQ(from->CountLinks(), 3);
    EXPECT_EQ(toB->GetDestination(), blocks[1]->GetInput(0));
}

TEST_F(QXBehaviorLinkTest, PartsDestroyedInAnyOrderLeaveNoPointerBehind)
{
    std::mt19937 random(8);
    for (int round = 0; round < 30; ++round) {
        QXBehavior* outer = MakeGraph();
        QXBehavior* inner = AddTo(outer, MakeGraph());
        std::vector<QXObjectId> ids;
        std::vector<QXBehavior*> behaviors = {outer, inner};
        // Three blocks go into each graph. With the two graphs that makes 8 behaviours with an
        // input and an output each, so 24 ids, and the 40 links bring a round to 64.
        for (int i = 0; i < 6; ++i)
            behaviors.push_back(MakeBlock(i % 2 == 0 ? outer : inner));
        std::vector<QXBehaviorIO*> inputs, outputs;
        for (QXBehavior* behavior : behaviors) {
            inputs.push_back(MakeInput(behavior));
            outputs.push_back(MakeOutput(behavior));
            ids.push_back(behavior->GetId());
            ids.push_back(inputs.back()->GetId());
            ids.push_back(outputs.back()->GetId());
        }
        for (int i = 0; i < 40; ++i) {
            // Graph and ends are drawn apart from each other, so links may cross graphs or join a
            // behaviour to itself.
            QXBehavior* graph = random() % 2 == 0 ? outer : inner;
            ids.push_back(
                MakeLink(graph, outputs[random() % outputs.size()], inputs[random() % inputs.size()])
                    ->GetId());
        }
        std::ranges::shuffle(ids, random);
        for (const QXObjectId id : ids) {
            // Ids stand in for pointers, because an object may already have gone along with a
            // graph destroyed before it.
            context->DestroyObjectById(id, random() % 2 == 0 ? QXDeletionFlags::ReuseIds : 0u);
            // Whatever is left gets along without it.
            for (int i = 0; i < context->CountObjectsOfClass(QXClassIds::Behavior); ++i) {
                QXObject* object = context->GetObject(context->GetObjectIdsOfClass(QXClassIds::Behavior)[i]);
                static_cast<QXBehavior*>(object)->Relink();
            }
        }
        EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::BehaviorLink), 0);
    }
}
} // namespace
