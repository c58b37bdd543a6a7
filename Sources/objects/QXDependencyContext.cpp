/*
 * Keeps the state of one walk: which objects were reached, the copy of each, and the options that
 * decide what goes along. MarkObject enters an object with 0 for its copy, a copying walk fills in
 * the copy's id, and RemapId and GetCopy then lead from source to copy. The walk notes the object
 * manager's clear count at its start; once that differs, marking and remapping do nothing.
 */
#include "Sources/objects/QXDependencyContext.h"

#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXObject.h"

#include <algorithm>

namespace {
constexpr int ReachedBuckets = 16;

int CountClears(const QXEngineContext* context)
{
    return context != nullptr ? context->GetObjectManager()->GetClearCount() : 0;
}
} // namespace

QXDependencyContext::QXDependencyContext(QXEngineContext* context, QXDependencyMode mode,
                                         std::uint32_t createOptions)
    : context(context), copies(ReachedBuckets), mode(mode), createOptions(createOptions),
      clearCount(CountClears(context))
{}

bool QXDependencyContext::IsOutdated() const
{
    return CountClears(context) != clearCount;
}

std::uint32_t QXDependencyContext::GetClassOptions(QXClassId id) const
{
    const QXDependencyOptions* inForce = options;
    if (inForce != nullptr) {
        if (inForce->modeWord == QXDependencyOptions::NoOptions)
            return 0;
        if (inForce->modeWord == QXDependencyOptions::AllOptions)
            return 0xFFFF;
    } else {
        // With no options pushed, the mode's default masks are read directly and their modeWord
        // isn't looked at.
        inForce = QXGetDependencyOptions(mode);
    }
    const bool known = inForce != nullptr && id < static_cast<QXClassId>(inForce->masks.Count());
    return known ? inForce->masks[static_cast<int>(id)] : 0;
}

void QXDependencyContext::PushOptions(const QXDependencyOptions* pushed)
{
    // The entry may be null, and popping back to it puts the defaults of the mode in force again.
    optionsStack.PushBack(options);
    options = pushed;
}

void QXDependencyContext::PopOptions()
{
    if (optionsStack.Count() == 0)
        return;
    options = optionsStack[optionsStack.Count() - 1];
    optionsStack.Resize(optionsStack.Count() - 1);
}

bool QXDependencyContext::MarkObject(QXObjectId id)
{
    // An outdated walk answers false as if the object had been reached before, so a caller that
    // descends only on true stops.
    if (IsMarked(id) || IsOutdated())
        return false;
    copies.Insert(id, 0);
    return true;
}

bool QXDependencyContext::IsMarked(QXObjectId id) const
{
    return copies.FindValue(id) != nullptr;
}

void QXDependencyContext::AddObjects(const QXObjectId* ids, int count)
{
    objects.Reserve(std::max(objects.Capacity(), objects.Count() + count));
    for (int i = 0; i < count; ++i) {
        // Ids without a living object are dropped, duplicates are not.
        if (context->GetObject(ids[i]) != nullptr)
            objects.PushBack(ids[i]);
    }
}

QXObjectId QXDependencyContext::RemapId(QXObjectId& id) const
{
    if (id != 0 && !IsOutdated()) {
        const QXObjectId* copy = copies.FindValue(id);
        if (copy != nullptr && *copy != 0)
            id = *copy;
    }
    return id;
}

QXObject* QXDependencyContext::GetCopy(QXObject* object) const
{
    if (object == nullptr)
        return nullptr;
    QXObjectId id = object->GetId();
    QXObject* const copy = context->GetObject(RemapId(id));
    // When somebody has deleted the copy, another object may have got its id.
    return copy != nullptr && copy->ClassId() == object->ClassId() ? copy : nullptr;
}

bool QXDependencyContext::CopiesClass(QXClassId id) const
{
    return classes.TestBit(static_cast<int>(id));
}

void QXDependencyContext::Clear()
{
    copies.Clear();
    objects.Resize(0);
    scripts.Resize(0);
    classes.ClearAll();
    // Takes the present count, so that an outdated walk can be used anew. Mode, options and depth
    // stay.
    clearCount = CountClears(context);
}

QXDependencyScope::QXDependencyScope(QXDependencyContext& walk, const QXObject* object, bool nested)
{
    if (!nested || !object->IsDynamic())
        return;
    counted = &walk;
    ++walk.depth;
}

QXDependencyScope::~QXDependencyScope()
{
    // Undoes only what the constructor counted, without asking the object again.
    if (counted != nullptr)
        --counted->depth;
}
