/*
 * Evaluates the objects of nodes into the kinds that converters read, and searches or switches the
 * modifiers stacked on them. Each conversion goes through ConvertObject, whose result knows
 * whether it has to be deleted. Searching, counting and suspending share one walk through the
 * stack, which ends as soon as its visitor answers true. What is suspended stays off in the host's
 * scene until Resume or the end of the SuspendedModifiers object, so evaluations in between see
 * the node without it.
 */
#include "maxplugin/ObjectEvaluation.h"

#include "maxplugin/Max2Zko.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostGeometry.h"
#include "platform/host/HostModifiers.h"
#include "platform/host/HostScene.h"

namespace {
template <typename Object>
Evaluated<Object> ConvertObject(HostObject* object, ClassId classId, TimeValue t)
{
    if (object == nullptr || !object->CanConvertTo(classId))
        return nullptr;
    // The conversion may answer the object itself, which belongs to the host. Comparing the
    // pointers tells EndCopy whether there is a copy to delete.
    auto* converted = static_cast<Object*>(object->ConvertTo(classId, t));
    return {converted, EndCopy{converted != object}};
}

void Switch(Modifier& modifier, bool on)
{
    if (on)
        modifier.ClearFlags(ModifierFlags::Disabled);
    else
        modifier.SetFlags(ModifierFlags::Disabled);
    modifier.NotifyChange(Interval::Forever(), AllParts);
}

/// Runs the visitor on the node's modifiers from the top down, until it answers true.
template <typename Visit>
void VisitModifiers(const Node& node, Visit visit)
{
    // Derived objects can be stacked on each other. The walk follows their references down until
    // it meets an object without modifiers.
    for (HostObject* object = node.object;
         object != nullptr && object->SuperClass() == DerivedObjectSuperClass;) {
        auto* derived = static_cast<DerivedObject*>(object);
        // The index starts again at 0 in each derived object, so it means something only together
        // with the object stored beside it.
        for (int i = 0; i < derived->ModifierCount(); ++i) {
            if (visit(FoundModifier{derived->ModifierAt(i), i, derived}))
                return;
        }
        object = derived->ObjectReference();
    }
}

// Answers the topmost modifier that passes the test, or a FoundModifier with null and -1 when none
// does.
template <typename Test>
FoundModifier FindFirst(const Node& node, Test test)
{
    FoundModifier found;
    VisitModifiers(node, [&](const FoundModifier& candidate) {
        if (!test(*candidate.modifier))
            return false;
        found = candidate;
        return true;
    });
    return found;
}
} // namespace

// The modifier must have been found, since its object is used unchecked. Only vertices are
// compared, so a change to the faces alone doesn't count, and neither does a shape that can't
// become triangles.
bool IsReshapedAbove(const Node& node, const FoundModifier& modifier)
{
    const Evaluated<TriObject> left = ConvertObject<TriObject>(
        modifier.object->EvaluateUpTo(0, modifier.index).object, TriangleObjectClass, 0);
    const Evaluated<TriObject> shown = Max2Zko::EvalTriObject(node, 0);
    return left != nullptr && shown != nullptr && left->mesh.vertices != shown->mesh.vertices;
}

// Passing over what is off already keeps Resume from switching on a modifier that was off before.
// It also keeps one that is given twice from being listed twice.
void SuspendedModifiers::Suspend(Modifier* modifier)
{
    if (modifier == nullptr || modifier->HasFlags(ModifierFlags::Disabled))
        return;
    Switch(*modifier, false);
    modifiers.push_back(modifier);
}

void SuspendedModifiers::SuspendAll(const Node& node, ClassId classId)
{
    // Answering false keeps the walk going, so every modifier of the class is reached.
    VisitModifiers(node, [&](const FoundModifier& found) {
        if (found.modifier->Class() == classId)
            Suspend(found.modifier);
        return false;
    });
}

void SuspendedModifiers::Resume()
{
    for (Modifier* modifier : modifiers)
        Switch(*modifier, true);
    // With the list empty, the destructor's own Resume does nothing after an explicit one.
    modifiers.clear();
}

Evaluated<TriObject> Max2Zko::EvalTriObject(const Node& node, TimeValue t)
{
    return ConvertObject<TriObject>(node.Evaluate(t).object, TriangleObjectClass, t);
}

Evaluated<PatchObject> Max2Zko::EvalPatchObject(const Node& node, TimeValue t)
{
    HostObject* object = node.Evaluate(t).object;
    // Only an object that is a patch already counts; one that could merely be converted gives
    // null.
    const bool isPatch = object != nullptr && object->SuperClass() == GeometrySuperClass &&
                         object->Class() == PatchObjectClass;
    return isPatch ? ConvertObject<PatchObject>(object, PatchObjectClass, t) : nullptr;
}

Evaluated<SplineShapeObject> Max2Zko::EvalSplineShape(const Node& node, TimeValue t)
{
    HostObject* object = node.Evaluate(t).object;
    const bool isShape = object != nullptr && object->SuperClass() == ShapeSuperClass;
    return isShape ? ConvertObject<SplineShapeObject>(object, SplineShapeClass, 0) : nullptr;
}

// Finds switched-off modifiers too, unlike FindWorkingModifier, which passes over them to a
// working one further down.
FoundModifier Max2Zko::FindModifier(const Node& node, ClassId classId)
{
    return FindFirst(node, [=](const Modifier& modifier) { return modifier.Class() == classId; });
}

FoundModifier Max2Zko::FindWorkingModifier(const Node& node, ClassId classId)
{
    return FindFirst(node, [=](const Modifier& modifier) {
        return modifier.Class() == classId && !modifier.HasFlags(ModifierFlags::Disabled);
    });
}

int Max2Zko::CountModifiers(const Node& node, ClassId classId)
{
    int count = 0;
    VisitModifiers(node, [&](const FoundModifier& candidate) {
        count += candidate.modifier->Class() == classId ? 1 : 0;
        return false;
    });
    return count;
}

// A skin that is suspended isn't found, so look for it before suspending it.
FoundModifier Max2Zko::FindSkin(const Node& node)
{
    return FindWorkingModifier(node, SkinClass);
}
