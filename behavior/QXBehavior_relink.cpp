#include "behavior/QXBehavior.h"

#include "behavior/QXBehaviorIO.h"
#include "behavior/QXBehaviorPrototype.h"
#include "behavior/parameters/QXParameterIn.h"
#include "behavior/parameters/QXParameterLocal.h"
#include "behavior/parameters/QXParameterOperation.h"
#include "behavior/parameters/QXParameterOut.h"

#include <cstring>

namespace {
/// Blocks whose instances carry names of their own.
bool KeepsOwnName(const char* prototype)
{
    for (const char* name : {"Particle Systems", "Eval", "Run QSL"}) {
        if (std::strcmp(prototype, name) == 0)
            return true;
    }
    return false;
}

/// Takes the declared text in place of an equal one of its own.
void ShareName(QXObject* object, const char* declared)
{
    if (object != nullptr && declared != nullptr && object->GetName() != nullptr &&
        std::strcmp(object->GetName(), declared) == 0)
        object->SetName(declared, true);
}
} // namespace

// Rebuilds what a loaded behaviour's parts know of it, and shares the texts of the prototype.
void QXBehavior::Relink()
{
    const QXBehaviorPrototype* prototype = GetPrototype();
    const auto declared = [prototype](const char* (QXBehaviorPrototype::*nameAt)(int) const, int index) {
        return prototype != nullptr ? (prototype->*nameAt)(index) : nullptr;
    };
    if (prototype != nullptr && !KeepsOwnName(prototype->GetName()))
        SetName(prototype->GetName(), true);
    if (QXParameterIn* parameter = GetTargetParameter())
        parameter->SetOwner(this);

    for (int i = 0; i < inputParams.Count(); ++i) {
        const char* name = declared(&QXBehaviorPrototype::GetInParamName, i);
        inputParams[i]->SetOwner(this);
        ShareName(inputParams[i], name);
        ShareName(inputParams[i]->FindValueSource(), name);
    }
    for (int i = 0; i < outputParams.Count(); ++i) {
        if (outputParams[i]->HasObjectFlags(QXParameterFlags::ComputedOnDemand))
            continue;
        outputParams[i]->AssignOwner(this);
        ShareName(outputParams[i], declared(&QXBehaviorPrototype::GetOutParamName, i));
    }
    for (int i = 0; i < localParams.Count(); ++i) {
        localParams[i]->AssignOwner(this);
        ShareName(localParams[i], declared(&QXBehaviorPrototype::GetLocalParamName, i));
    }
    for (int i = 0; i < inputs.Count(); ++i) {
        inputs[i]->SetBehavior(this);
        ShareName(inputs[i], declared(&QXBehaviorPrototype::GetInputName, i));
    }
    for (int i = 0; i < outputs.Count(); ++i) {
        outputs[i]->SetBehavior(this);
        outputs[i]->OrderLinks();
        ShareName(outputs[i], declared(&QXBehaviorPrototype::GetOutputName, i));
    }
    RelinkGraph();
}

void QXBehavior::RelinkGraph()
{
    if (graph == nullptr)
        return;
    // A damaged file may list the behaviour, or one it stands in, among its own parts.
    for (int i = graph->subBehaviors.Count() - 1; i >= 0; --i) {
        if (graph->subBehaviors[i] == nullptr || IsPartOf(graph->subBehaviors[i]))
            graph->subBehaviors.RemoveAt(i);
    }
    for (int i = 0; i < graph->subBehaviors.Count(); ++i) {
        QXBehavior* behavior = graph->subBehaviors[i];
        behavior->SetParent(this);
        if (owner != 0 && (behavior->flags & QXBehaviorFlags::Script) == 0)
            behavior->owner = owner;
        behavior->flags &= ~QXBehaviorFlags::RelinkAfterLoad;
        behavior->Relink();
        // A block finds its prototype before it has a parent to tell of this.
        flags |= behavior->flags & QXBehaviorFlags::FromPrototype;
    }
    SortSubBehaviors();
    for (QXParameterOperation* operation : graph->operations) {
        operation->SetOwner(this);
        operation->Reconstruct();
    }
}

bool QXBehavior::HasPart(const QXBehavior* other, JxBitSet& seen) const
{
    if (other == this)
        return true;
    if (graph == nullptr || seen.TestBit(GetId()))
        return false;
    seen.SetBit(GetId());
    for (const QXBehavior* part : graph->subBehaviors) {
        if (part != nullptr && part->HasPart(other, seen))
            return true;
    }
    return false;
}

// Relinking unties the graphs of scripts on its way down. Those that nobody relinks have to end as well.
void QXBehavior::DropRings()
{
    for (int i = graph != nullptr ? graph->subBehaviors.Count() - 1 : -1; i >= 0; --i) {
        JxBitSet seen;
        if (graph->subBehaviors[i]->HasPart(this, seen))
            graph->subBehaviors.RemoveAt(i);
    }
}
