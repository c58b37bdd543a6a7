/*
 * Evaluates objects, above all a DerivedObject: a stack of modifiers over another object. Work
 * evaluates the object below, copies it into a Result and lets the enabled modifiers change that
 * copy, so the source keeps its points. Evaluate reuses its Result while the time and the revision
 * fit; EvaluateUpTo has a Result of its own. Parametric objects take part by building an editable
 * object, while lights and cameras just carry their state.
 */
#include "platform/host/HostObjects.h"

#include "platform/host/HostModifiers.h"

HostObject::HostObject(std::uint32_t superClass, ClassId classId, std::string className)
    : superClass(superClass), classId(classId), className(std::move(className))
{}

HostObject* HostObject::ConvertTo(ClassId wanted, TimeValue)
{
    return wanted == classId ? this : nullptr;
}

/// The object that an evaluation leaves, and how long it holds.
struct DerivedObject::Result
{
    std::unique_ptr<HostObject> object;
    // Empty at first, so it contains no time before an evaluation has filled it.
    Interval validity{1, 0};
    unsigned revision = 0;
    /// Objects of another kind from before: their addresses may still be remembered.
    std::vector<std::unique_ptr<HostObject>> retired;

    /// Becomes a copy of the source, at the address that it had before. False for an object without points.
    bool Take(const HostObject& source, TimeValue t)
    {
        // Refilling the existing object keeps its address for those who remember it. If it can't
        // take the source directly, an editable form of the source is tried next, and only then is
        // the object replaced.
        if (object && object->TakeContent(source))
            return true;
        std::unique_ptr<HostObject> editable = source.MakeEditable(t);
        if (!editable)
            return false;
        if (object && object->TakeContent(*editable))
            return true;
        if (object)
            retired.push_back(std::move(object));
        object = std::move(editable);
        return true;
    }
};

DerivedObject::DerivedObject(HostObject* below, std::vector<Modifier*> modifiers)
    : HostObject(DerivedObjectSuperClass, {}, "Derived Object"), below(below),
      modifiers(std::move(modifiers)), whole(std::make_unique<Result>()), partial(std::make_unique<Result>())
{}

// Defaulted here, where Result is complete.
DerivedObject::~DerivedObject() = default;

Interval DerivedObject::ValidityAt(TimeValue t) const
{
    Interval all = below->ValidityAt(t);
    // Disabled modifiers don't limit the time, just as Work doesn't run them.
    for (const Modifier* modifier : modifiers)
        if (!modifier->HasFlags(ModifierFlags::Disabled))
            all = all.Intersect(modifier->ValidityAt(t));
    return all;
}

unsigned DerivedObject::Revision() const
{
    // The modifiers' counts only go up, so changes can't cancel each other out in the sum.
    // Disabled modifiers are included, so switching one off or on is noticed once NotifyChange was
    // called.
    unsigned sum = below->Revision();
    for (const Modifier* modifier : modifiers)
        sum += modifier->Revision();
    return sum;
}

ObjectState DerivedObject::Evaluate(TimeValue t)
{
    unsigned revision = Revision();
    if (whole->object && whole->validity.Contains(t) && whole->revision == revision)
        return {whole->object.get()};
    whole->revision = revision;
    return Work(*whole, t, 0);
}

// The index is the lowest one applied: of three modifiers, i = 1 runs 2 and 1 and leaves out 0. It
// works afresh on each call, and the next call overwrites the object it returned.
ObjectState DerivedObject::EvaluateUpTo(TimeValue t, int i)
{
    return Work(*partial, t, i);
}

ObjectState DerivedObject::Work(Result& result, TimeValue t, int first) const
{
    HostObject* source = below->Evaluate(t).object;
    if (!source)
        return {};
    // An object without points is passed on as it is, and no modifier runs.
    if (!result.Take(*source, t))
        return {source};

    result.validity = source->ValidityAt(t);
    // The last modifier in the list lies next to the object below and works first; index 0 is the
    // top of the stack. Each one sees the points as the previous one left them.
    for (int i = ModifierCount() - 1; i >= first; i--) {
        const Modifier* modifier = ModifierAt(i);
        if (modifier->HasFlags(ModifierFlags::Disabled))
            continue;
        modifier->Modify(*result.object, t);
        result.validity = result.validity.Intersect(modifier->ValidityAt(t));
    }
    // The object carries the common validity itself, since the returned state holds nothing but
    // the pointer.
    result.object->validity = result.validity;
    return {result.object.get()};
}

std::unique_ptr<HostObject> DerivedObject::Clone(const Node* from, Node* to) const
{
    std::vector<std::unique_ptr<ReferenceMaker>> parts;
    std::unique_ptr<HostObject> belowClone = below->Clone(from, to);
    // The raw pointers stay valid when the owners move into parts, and later into the clone, which
    // then keeps its whole stack alive. Evaluated results aren't copied.
    HostObject* newBelow = belowClone.get();
    parts.push_back(std::move(belowClone));
    std::vector<Modifier*> newModifiers;
    for (const Modifier* modifier : modifiers) {
        std::unique_ptr<Modifier> clone = modifier->Clone(from, to);
        newModifiers.push_back(clone.get());
        parts.push_back(std::move(clone));
    }
    auto clone = std::make_unique<DerivedObject>(newBelow, std::move(newModifiers));
    clone->owned = std::move(parts);
    return clone;
}

void DerivedObject::DropContent()
{
    below->DropContent();
    for (Modifier* modifier : modifiers)
        modifier->DropContent();
    // Both results hold copies of the points, so they are emptied along with their sources.
    for (Result* result : {whole.get(), partial.get()})
        if (result->object)
            result->object->DropContent();
}

ParametricObject::ParametricObject(std::uint32_t superClass, ClassId classId, std::string className,
                                   ClassId builtClass, Builder build)
    : HostObject(superClass, classId, std::move(className)), builtClass(builtClass), build(std::move(build))
{}

bool ParametricObject::CanConvertTo(ClassId wanted) const
{
    // Without a builder the object converts to nothing but its own class.
    return wanted == Class() || (build && wanted == builtClass);
}

HostObject* ParametricObject::ConvertTo(ClassId wanted, TimeValue t)
{
    if (wanted == Class())
        return this;
    // A conversion builds a new object on each call and passes its ownership on to HandOut.
    return CanConvertTo(wanted) ? HandOut(MakeEditable(t).release()) : nullptr;
}

std::unique_ptr<HostObject> ParametricObject::MakeEditable(TimeValue) const
{
    // The builder gets no time, so the form is the same at every t. Null tells Take that there are
    // no points to modify.
    return build ? build() : nullptr;
}

std::unique_ptr<HostObject> ParametricObject::Clone(const Node*, Node*) const
{
    auto clone = std::make_unique<ParametricObject>(SuperClass(), Class(), ClassName(), builtClass, build);
    // The constructor doesn't take the validity, so it is copied separately.
    clone->validity = validity;
    return clone;
}

LightObject::LightObject(const LightState& state)
    : HostObject(LightSuperClass, LightObjectClass, "Light"), state(state)
{}

std::unique_ptr<HostObject> LightObject::Clone(const Node*, Node*) const
{
    // The state names no node, so the clone doesn't depend on which nodes are given.
    return std::make_unique<LightObject>(state);
}

CameraObject::CameraObject(const CameraState& state)
    : HostObject(CameraSuperClass, CameraObjectClass, "Camera"), state(state)
{}

std::unique_ptr<HostObject> CameraObject::Clone(const Node*, Node*) const
{
    return std::make_unique<CameraObject>(state);
}
