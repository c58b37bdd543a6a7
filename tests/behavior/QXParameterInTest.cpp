/*
 * Connects input parameters to sources, directly or through other inputs, and checks how values,
 * types and deletions pass along such chains. Reading follows the chain to its end, and a type
 * change runs the same way as far as the graphs allow. The last test removes parameters from the
 * behaviours that list them.
 */
#include "behavior/QXBehavior.h"
#include "tests/behavior/ParameterTest.h"

namespace {
using Types = QXParameterTypes;

class QXParameterInTest : public ParameterTest
{
protected:
    // A null parent makes the behaviour the top of its graph.
    QXBehavior* MakeGraph(QXBehavior* parent)
    {
        auto* behavior = Create<QXBehavior>(QXClassIds::Behavior);
        behavior->UseGraph();
        behavior->SetParent(parent);
        return behavior;
    }
};
} // namespace

TEST_F(QXParameterInTest, InputsReadTheSourceAtTheEndOfTheirChain)
{
    QXParameter* slider = Make(Types::FloatSlider, "3:1:5");
    QXParameterIn* outer = MakeIn(Types::Float, slider);
    QXParameterIn* inner = MakeIn(Types::Float, outer);
    EXPECT_EQ(inner->FindValueSource(), slider);

    // The reader's variable has the size of the input's own type.
    float values[2] = {0, 7};
    EXPECT_EQ(inner->ReadValue(values), 0);
    EXPECT_EQ(values[0], 3);
    // The second element is a guard: it stays 7 only if no more than one float is written.
    EXPECT_EQ(values[1], 7);

    // Now each input is the source of the other. The search has to notice the ring and end without
    // a source.
    ConnectInput(outer, Types::Float, inner);
    EXPECT_EQ(inner->FindValueSource(), nullptr);
    EXPECT_EQ(inner->ReadValue(values), -24);
    ConnectInput(outer, Types::Float, slider);
    context->DestroyObject(slider);
    EXPECT_EQ(outer->GetSource(), nullptr);
    // The deletion is felt two steps away: inner still has outer as its source, but nothing stands
    // behind that.
    EXPECT_EQ(inner->ReadValueAddress(), nullptr);
}

TEST_F(QXParameterInTest, InputsChangeTheTypeOfWhatFeedsThemInTheirGraph)
{
    QXBehavior* top = MakeGraph(nullptr);
    QXBehavior* middle = MakeGraph(top);
    QXBehavior* block = MakeGraph(middle);
    QXParameterLocal* local = MakeLocal(Types::Float);
    top->AppendLocalParameter(local);
    QXParameterIn* outer = MakeIn(Types::Float, local);
    middle->AppendInputParameter(outer);
    QXParameterIn* inner = MakeIn(Types::Float, outer);
    block->AppendInputParameter(inner);

    // The change runs from block through middle to top, because each source belongs to the graph
    // around its reader. The name arrives at the local as well.
    inner->ChangeTypeByGuid(Types::Vector, true, "Where");
    EXPECT_EQ(outer->GetTypeGuid(), Types::Vector);
    EXPECT_EQ(local->GetTypeGuid(), Types::Vector);
    EXPECT_STREQ(local->GetName(), "Where");

    // The local no longer belongs to the graph in which middle stands, so the next change stops at
    // outer and leaves it a Vector.
    local->AssignOwner(middle);
    inner->ChangeTypeByGuid(Types::Float, true);
    EXPECT_EQ(outer->GetTypeGuid(), Types::Float);
    EXPECT_EQ(local->GetTypeGuid(), Types::Vector);
}

TEST_F(QXParameterInTest, DestroyedParametersLeaveAllBehaviours)
{
    // Without a script at the top.
    QXBehavior* graph = MakeGraph(nullptr);
    QXBehavior* block = MakeGraph(graph);
    QXParameterOut* out = MakeOut(Types::Float);
    block->AppendOutputParameter(out);
    graph->AppendOutputParameter(out);
    // Two behaviours list the output but only one owns it, so removing it through the owner alone
    // would leave a dead entry in graph.
    out->AssignOwner(block);
    QXParameterIn* input = MakeIn(Types::Float, out);
    block->AppendInputParameter(input);
    block->SetTargetParameter(input);
    QXParameterLocal* local = MakeLocal(Types::Float);
    block->AppendLocalParameter(local);

    const QXObjectId ids[] = {out->GetId(), input->GetId(), local->GetId()};
    context->DestroyObjects(ids, 3);
    EXPECT_EQ(graph->CountOutputParams(), 0);
    EXPECT_EQ(block->CountOutputParams() + block->CountInputParams() + block->CountLocalParams(), 0);
    EXPECT_EQ(block->GetTargetParameter(), nullptr);
}
