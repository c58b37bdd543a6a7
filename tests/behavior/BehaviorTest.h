/*
 * Builds behaviour graphs for tests without loading a file. A graph or script comes first, then
 * blocks are put into it, then inputs and outputs are made and joined by links. The helpers write
 * straight into the lists of the graph, so they also set parent and owner themselves.
 */
#pragma once

#include "Sources/objects/QXBeObject.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXBehaviorIO.h"
#include "behavior/QXBehaviorLink.h"
#include "tests/behavior/ParameterTest.h"

/// Behaviours of a test, put together by hand.
class BehaviorTest : public ParameterTest
{
protected:
    QXBehavior* MakeGraph(const char* name = nullptr)
    {
        auto* graph = Create<QXBehavior>(QXClassIds::Behavior, name);
        graph->UseGraph();
        return graph;
    }
    // Without an owner the script is made all the same, but belongs to no object's script list.
    QXBehavior* MakeScript(QXBeObject* owner, const char* name = nullptr)
    {
        QXBehavior* script = MakeGraph(name);
        script->SetType(QXBehaviorType::Script);
        script->SetOwner(owner);
        if (owner != nullptr)
            owner->AddScript(script);
        return script;
    }
    /// Puts the behaviour into a graph.
    static QXBehavior* AddTo(QXBehavior* graph, QXBehavior* behavior)
    {
        JxCompactArray<QXBehavior*>& list = graph->GetGraph()->subBehaviors;
        list.InsertAt(list.Count(), behavior);
        behavior->SetParent(graph);
        // The owner is looked up once, at this moment. Put an inner graph into its script before
        // filling it, or its blocks may miss the owner.
        behavior->SetOwner(graph->FindOwnerObject());
        return behavior;
    }
    QXBehavior* MakeBlock(QXBehavior* graph, const char* name = nullptr)
    {
        return AddTo(graph, Create<QXBehavior>(QXClassIds::Behavior, name));
    }
    QXBehaviorIO* MakeInput(QXBehavior* behavior)
    {
        auto* io = Create<QXBehaviorIO>(QXClassIds::BehaviorIO, "In");
        io->SetSavedIOFlags(1);
        behavior->AppendInput(io);
        return io;
    }
    QXBehaviorIO* MakeOutput(QXBehavior* behavior)
    {
        auto* io = Create<QXBehaviorIO>(QXClassIds::BehaviorIO, "Out");
        io->SetSavedIOFlags(2);
        behavior->AppendOutput(io);
        return io;
    }
    QXBehaviorLink* MakeLink(QXBehavior* graph, QXBehaviorIO* from, QXBehaviorIO* to)
    {
        auto* link = Create<QXBehaviorLink>(QXClassIds::BehaviorLink);
        link->Connect(from, to);
        JxCompactArray<QXBehaviorLink*>& list = graph->GetGraph()->links;
        // The link is listed in the given graph only, whichever behaviours its two ends belong to.
        list.InsertAt(list.Count(), link);
        return link;
    }
};
