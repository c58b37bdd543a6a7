/*
 * Creates, names, copies and deletes the objects of a context. CreateObject decides from the
 * options and class flags whether an object of that name is reused or MakeObject constructs and
 * registers a new one. Deletion has two steps: PrepareDeletion collects the objects and their
 * dependencies in the shared deletionWalk, and FlushDeletion hands the collected ids to the object
 * manager. Requests from callbacks join a collection that is under way, while others are queued if
 * deferredDeletion is set. A copy has a walk of its own.
 */
#include "Sources/QXEngineContext.h"

#include "Sources/QXResult.h"
#include "Sources/QXScopedValue.h"
#include "Sources/QXStrings.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXObject.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterIn.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <mutex>

namespace {
bool IsDigit(char c)
{
    // The cast matters: isdigit is undefined for negative values, which plain char can have for
    // non-ASCII text.
    return std::isdigit(static_cast<unsigned char>(c)) != 0;
}

/// The digits that the text begins with as a number, 0 for none. Numbers without a successor of the same kind
/// count as none.
std::int64_t LeadingNumber(const char* text)
{
    // Eighteen nines plus one still fit into 64 bits, while nineteen digits may not. Leading zeros
    // count towards the limit.
    constexpr int MostDigits = 18;
    std::int64_t number = 0;
    // Stops at the first other character, so "007b" gives 7 and "b7" gives 0.
    for (int digits = 0; IsDigit(*text); ++text) {
        if (++digits > MostDigits)
            return 0;
        number = number * 10 + (*text - '0');
    }
    return number;
}

JxString WithNumber(const char* base, std::int64_t number)
{
    char digits[32];
    // Pads to at least three digits but doesn't cut longer numbers: 7 becomes "007" and 1234 stays
    // "1234".
    std::snprintf(digits, sizeof(digits), "%03lld", static_cast<long long>(number));
    JxString name = base;
    name.AppendText(digits);
    return name;
}
} // namespace

// Returns null for an unknown class or when no object could be made. In those cases the result
// isn't written, and the name is neither freed nor taken over, even with TakeOverName.
QXObject* QXEngineContext::CreateObject(QXClassId id, const char* name, std::uint32_t options,
                                        QXCreationResult* result)
{
    const std::lock_guard guard(lock);
    if (id >= static_cast<QXClassId>(QXGetClassCount()))
        return nullptr;

    const QXClassRecord& record = QXGetClassRecord(id);
    // Class flags override the rule that the caller asks for. AlwaysReuse is tested last, so it
    // wins over NeverReuse, but it needs a name to search by.
    std::uint32_t rule = options & QXCreationOptions::RuleMask;
    if ((record.flags & QXClassFlags::NeverReuse) != 0)
        rule = QXCreationOptions::AlwaysCreate;
    if (name != nullptr && (record.flags & QXClassFlags::AlwaysReuse) != 0)
        rule = QXCreationOptions::Reuse;

    const bool namingRule = rule == QXCreationOptions::ReuseAndMark ||
                            rule == QXCreationOptions::MakeUnique || rule == QXCreationOptions::Reuse;
    // Under AlwaysCreate, or without a name, no search is made, so several objects of a class may
    // share a name.
    QXObject* object = name != nullptr && namingRule ? FindObjectByName(name, id) : nullptr;
    QXCreationResult code = QXCreationResult::Created;
    JxString uniqueName;
    if (object != nullptr && rule == QXCreationOptions::ReuseAndMark) {
        object->AddObjectFlags(QXObjectFlags::ReusedByCreation);
        code = QXCreationResult::ReusedAndMarked;
    } else if (object != nullptr && rule == QXCreationOptions::Reuse) {
        code = QXCreationResult::Reused;
    } else {
        // Only MakeUnique gets here with an object, which means that the name is taken. That
        // object stays as it is, and a new one gets a numbered name.
        if (object != nullptr) {
            uniqueName = BuildUniqueName(name, id);
            code = QXCreationResult::CreatedWithUniqueName;
        }
        object = MakeObject(id, name, options);
        if (object == nullptr)
            return nullptr;
    }

    const bool takesOver = (options & QXCreationOptions::TakeOverName) != 0;
    if (code == QXCreationResult::CreatedWithUniqueName) {
        object->SetName(uniqueName.CStr());
        // The caller has given the name away, but the object uses the numbered one, so the buffer
        // is freed here.
        if (takesOver)
            QXFreeString(name);
    } else if (takesOver) {
        // The object keeps the caller's buffer itself, hence the cast. The buffer must be one that
        // QXFreeString can free, as the branch above does.
        object->TakeOverName(const_cast<char*>(name));
    } else {
        object->SetName(name);
    }
    if (result != nullptr)
        *result = code;
    return object;
}

// Doesn't name the object. The constructor can see the name in nameBeingCreated, and CreateObject
// sets it afterwards.
QXObject* QXEngineContext::MakeObject(QXClassId id, const char* name, std::uint32_t options)
{
    const auto create = QXGetClassRecord(id).callbacks.create;
    if (create == nullptr)
        return nullptr;
    const bool dynamic = (options & QXCreationOptions::Dynamic) != 0;
    const QXObjectHold hold(this);
    QXObject* object;
    {
        // A constructor may create objects of its own, so the outer values come back afterwards.
        const QXScopedValue<bool> dynamicScope(creatingDynamic, dynamic);
        const QXScopedValue<const char*> nameScope(nameBeingCreated, name);
        object = create(this);
    }
    // A constructor that makes other objects calls out, and that may delete the new one or clear all.
    if (object == nullptr || object->GetId() == 0)
        return nullptr;
    // Set before registration, so that RegisterObject already sees the flag.
    if (dynamic)
        object->AddObjectFlags(QXObjectFlags::Dynamic);
    objectManager->RegisterObject(object);
    return object;
}

QXObject* QXEngineContext::CreateParameterIn(const char* name, int typeIndex, bool dynamic)
{
    // Checked first, so that a wrong type leaves no object behind.
    if (!parameterManager->IsValidTypeIndex(typeIndex))
        return nullptr;
    QXObject* object = CreateObject(QXClassIds::ParameterIn, name, dynamic ? +QXCreationOptions::Dynamic : 0);
    if (object != nullptr)
        static_cast<QXParameterIn*>(object)->ChangeType(typeIndex);
    return object;
}

QXObject* QXEngineContext::CreateParameterOut(const char* name, int typeIndex, bool dynamic)
{
    QXObject* object =
        CreateObject(QXClassIds::ParameterOut, name, dynamic ? +QXCreationOptions::Dynamic : 0);
    // Unlike in CreateParameterIn, a wrong type index doesn't prevent creation: the parameter then
    // keeps the type it was made with. CreateParameterOutByGuid passes its looked-up index through
    // here too.
    if (object != nullptr && parameterManager->IsValidTypeIndex(typeIndex))
        static_cast<QXParameter*>(object)->ChangeType(typeIndex);
    return object;
}

QXObject* QXEngineContext::CreateParameterOutByGuid(const char* name, const QXGuid& type, bool dynamic)
{
    return CreateParameterOut(name, parameterManager->GetTypeIndex(type), dynamic);
}

// Appends a number above those in use after this base, without filling gaps. If only "Box" exists
// the result is "Box000"; with "Box000" and "Box005" it is "Box006".
JxString QXEngineContext::BuildUniqueName(const char* base, QXClassId id) const
{
    const std::size_t length = std::strlen(base);
    std::int64_t highest = -1;
    const QXObjectId* ids = GetObjectIdsOfClass(id);
    for (int i = 0; i < CountObjectsOfClass(id); ++i) {
        const char* name = GetObject(ids[i])->GetName();
        // Names equal to the base don't count. One with another ending, such as "Boxer", counts as
        // number 0, so it leads to "Box001".
        if (name != nullptr && std::strncmp(name, base, length) == 0 && name[length] != 0)
            highest = std::max(highest, LeadingNumber(name + length));
    }
    return WithNumber(base, highest + 1);
}

// Continues the numbering of a base that already ends in digits: "Box007" gives "Box008", or more
// if a higher number exists. A base without such digits comes back unchanged if no name of the
// class begins with it.
JxString QXEngineContext::MakeUniqueName(const char* base, QXClassId id) const
{
    constexpr int NumberDigits = 3;
    JxString stem = base;
    std::int64_t highest = -1;
    const int digitsAt = stem.Length() - NumberDigits;
    // Exactly the last three digits are split off, and only if something remains before them.
    // "Box1234" has the stem "Box1" and number 234, which leads back to "Box1235", while "123" is
    // all stem.
    if (digitsAt > 0 && std::all_of(stem.CStr() + digitsAt, stem.CStr() + stem.Length(), IsDigit)) {
        highest = LeadingNumber(stem.CStr() + digitsAt);
        stem.KeepRange(0, digitsAt);
    }

    const std::size_t length = static_cast<std::size_t>(stem.Length());
    const QXObjectId* ids = GetObjectIdsOfClass(id);
    for (int i = 0; i < CountObjectsOfClass(id); ++i) {
        const char* name = GetObject(ids[i])->GetName();
        // Here a name equal to the stem does count, as number 0, so "Box" becomes "Box001" if it
        // is taken.
        if (name != nullptr && std::strncmp(name, stem.CStr(), length) == 0)
            highest = std::max(highest, LeadingNumber(name + length));
    }
    return highest < 0 ? stem : WithNumber(stem.CStr(), highest + 1);
}

QXResult QXEngineContext::DestroyObject(QXObject* object, std::uint32_t options,
                                        const QXDependencyOptions* dependencies)
{
    if (object == nullptr || object->IsMarkedForDeletion())
        return QXResults::InvalidParameter;
    const QXObjectId id = object->GetId();
    return DestroyObjects(&id, 1, options, dependencies);
}

QXResult QXEngineContext::DestroyObjectById(QXObjectId id, std::uint32_t options,
                                            const QXDependencyOptions* dependencies)
{
    return DestroyObject(GetObject(id), options, dependencies);
}

// Returns Ok also when the request was ignored, queued or joined to another, so the result doesn't
// tell whether the objects are gone yet.
QXResult QXEngineContext::DestroyObjects(const QXObjectId* ids, int count, std::uint32_t options,
                                         const QXDependencyOptions* dependencies)
{
    if (count <= 0 || clearing)
        return QXResults::Ok;
    // Also at the end of a frame, what callbacks ask for joins the deletion.
    const bool joins = deletionWalk != nullptr && deletionWalk->CountReached() > 0;
    if (deferredDeletion && !joins) {
        QueueDeletion(ids, count, dependencies, options);
        return QXResults::Ok;
    }
    // Only the request that began the collection gets Ok and deletes. It passes deletionFlags, not
    // its own options, because joined requests may have narrowed them.
    if (PrepareDeletion(ids, count, options, dependencies) == QXResults::Ok)
        FlushDeletion(deletionFlags);
    return QXResults::Ok;
}

// Requests that come while a deletion is being collected join it; only the outermost one deletes.
QXResult QXEngineContext::PrepareDeletion(const QXObjectId* ids, int count, std::uint32_t flags,
                                          const QXDependencyOptions* dependencies)
{
    // Anything but Ok keeps the caller from flushing.
    if (count <= 0)
        return QXResults::AlreadyPresent;
    const QXObjectHold hold(this);
    if (deletionWalk == nullptr || deletionWalk->IsOutdated())
        deletionWalk = std::make_shared<QXDependencyContext>(this, QXDependencyMode::Delete);
    // A callback may clear all and then delete others, which takes a walk of its own.
    const std::shared_ptr<QXDependencyContext> walk = deletionWalk;
    // Has to be found out before collecting, which fills the reached set.
    const bool first = walk->GetReached().Count() == 0;
    // A flag survives only if all joined requests have it: binary 11 joined by 01 leaves 01.
    deletionFlags = first ? flags : deletionFlags & flags;
    walk->PushOptions(dependencies);
    // What merely hangs on a run-time object stays when it lasts, but not what a callback asks for.
    const QXScopedValue<int> ownDepth(walk->depth, 0);
    try {
        // A callback may clear all and so outdate the walk, which ends the loop. Ids without an
        // object or with one already marked are passed over.
        for (int i = 0; i < count && !walk->IsOutdated(); ++i) {
            QXObject* object = GetObject(ids[i]);
            if (object != nullptr && !object->IsMarkedForDeletion())
                object->CollectDependencies(*walk, true);
        }
    } catch (...) {
        // An emptied walk lets the next request count as the first one; otherwise it would join a
        // collection that nobody flushes.
        walk->PopOptions();
        walk->Clear();
        throw;
    }
    walk->PopOptions();
    return first ? QXResults::Ok : QXResults::AlreadyPresent;
}

// True from the time the object is collected until FlushDeletion empties the walk. The object must
// not be null.
bool QXEngineContext::IsCollectedForDeletion(const QXObject* object) const
{
    return deletionWalk != nullptr && !deletionWalk->IsOutdated() && deletionWalk->IsMarked(object->GetId());
}

void QXEngineContext::FlushDeletion(std::uint32_t flags)
{
    if (deletionWalk == nullptr || deletionWalk->IsOutdated())
        return;
    JxArray<QXObjectId> ids;
    ids.Reserve(deletionWalk->GetReached().Count());
    for (const auto& entry : deletionWalk->GetReached())
        ids.PushBack(entry.key);
    // The ids are copied out and the walk emptied before anything is deleted, so requests made
    // during the deletion begin a new collection.
    deletionWalk->Clear();
    objectManager->DeleteObjects(ids.begin(), ids.Count(), flags);
}

void QXEngineContext::QueueDeletion(const QXObjectId* ids, int count, const QXDependencyOptions* dependencies,
                                    std::uint32_t flags)
{
    // Other flags are dropped before the search for a matching request, so they neither separate
    // requests nor reach the deferred deletion.
    flags &= QXDeletionFlags::ReuseIds | QXDeletionFlags::Silent;
    QXDeferredDeletion* request = objectManager->FindDeferredRequest(dependencies, flags);
    if (request == nullptr) {
        auto made = std::make_unique<QXDeferredDeletion>();
        made->flags = flags;
        // The pointer stays valid after the move, since only the ownership passes to the object
        // manager.
        request = made.get();
        objectManager->AddDeferredRequest(std::move(made));
    }
    for (int i = 0; i < count; ++i)
        request->ids.PushBack(ids[i]);
    // Copied because the request is carried out later, when the caller's options may no longer
    // exist.
    if (dependencies != nullptr)
        request->options = std::make_unique<QXDependencyOptions>(*dependencies);
}

QXObject* QXEngineContext::CopyObject(QXObject* object, const QXDependencyOptions* dependencies,
                                      std::uint32_t creationOptions, const char* appendedText)
{
    if (object == nullptr)
        return nullptr;
    QXDependencyContext walk(this, QXDependencyMode::Copy, creationOptions);
    walk.PushOptions(dependencies);
    // Read up front, as the object may not outlive the callbacks during the copy.
    const QXObjectId id = object->GetId();
    walk.AddObjects(&id, 1);
    walk.Copy(appendedText);
    walk.PopOptions();
    // By now the original may be gone. It is never the answer: callers would change or destroy it.
    QXObjectId copy = id;
    // RemapId replaces the id in the variable with that of the copy. An unchanged id means that
    // the object wasn't copied, which gives null.
    return walk.RemapId(copy) != id ? GetObject(copy) : nullptr;
}
