/*
 * Holds a value and hands each newly stored one to a list of destination parameters, kept as ids.
 * StoreValue and TakeValueFrom change the value and then call PropagateValue, which makes the
 * destinations take it; a destination that is an output itself passes it on in turn. Reading with
 * refresh first runs the owning operation if the parameter is computed on demand. The propagating
 * flag is shared by these paths: it stops loops and holds back propagation while a value is still
 * being taken.
 */
#include "behavior/parameters/QXParameterOut.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/QXScopedValue.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObjectCast.h"
#include "behavior/parameters/QXParameterOperation.h"
#include "behavior/parameters/QXParameterOwner.h"

namespace {
constexpr std::uint32_t DestinationsSection = 0x20;
constexpr std::uint32_t ReferenceFlags = 0x40;
constexpr int BareSize = 8;
constexpr int SizeWithDestinations = 16;
} // namespace

QXParameterOut::QXParameterOut(QXEngineContext* context, const char* name) : QXParameter(context, name)
{}

QXClassId QXParameterOut::ClassId() const
{
    return QXClassIds::ParameterOut;
}

void QXParameterOut::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    QXParameter::PrepareSave(file, flags);
    for (int i = 0; i < destinations.Count(); ++i) {
        if (QXParameter* destination = GetDestination(i))
            file->AddObjectReference(destination, ReferenceFlags);
    }
}

std::unique_ptr<QXChunk> QXParameterOut::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk = QXParameter::SaveState(file, flags);
    if (!destinations.IsEmpty()) {
        chunk->BeginSection(DestinationsSection);
        chunk->PutInt(destinations.Count());
        // Destinations that no longer resolve are written too, as null, so the number of entries
        // matches the count.
        for (int i = 0; i < destinations.Count(); ++i)
            chunk->PutObject(GetDestination(i));
    }
    chunk->Finish();
    return chunk;
}

QXResult QXParameterOut::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    const QXResult result = QXParameter::LoadState(chunk, file);
    // A chunk without this section leaves the present destinations alone.
    if (chunk == nullptr || !chunk->FindSection(DestinationsSection))
        return result;
    destinations.Clear();
    for (int count = chunk->FetchCount(); count > 0; --count) {
        QXObject* object = chunk->FetchObject(GetContext());
        // Each entry is fetched before it is judged, which keeps the reading in step. Types aren't
        // compared here, but AddDestination's other checks apply.
        if (QXObjectDerivesFrom(object, QXClassIds::Parameter))
            AddDestination(static_cast<QXParameter*>(object), false);
    }
    return result != QXResults::Ok ? result : chunk->LoadResult();
}

void QXParameterOut::BeforeDestroy()
{
    QXLeaveParameterOwner(this, GetOwner());
}

void QXParameterOut::DropPendingDeletions()
{
    // Runs backwards because removing an entry moves the later ones down.
    for (int i = destinations.Count() - 1; i >= 0; --i) {
        const QXParameter* destination = GetDestination(i);
        if (destination == nullptr || destination->IsMarkedForDeletion())
            destinations.RemoveAt(i);
    }
}

int QXParameterOut::MemorySize() const
{
    return QXParameter::MemorySize() + (destinations.IsEmpty() ? BareSize : SizeWithDestinations);
}

bool QXParameterOut::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    if (object != nullptr && QXClassDerivesFrom(classId, QXClassIds::Parameter) &&
        destinations.Contains(object))
        return true;
    return QXParameter::ReferencesObject(object, classId);
}

QXResult QXParameterOut::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXParameter::RemapReferences(walk);
    destinations.RemapIds(walk);
    return result;
}

QXResult QXParameterOut::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXParameter::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const QXParameterOut&>(from);
    // These are still the source's destinations; RemapReferences replaces their ids afterwards.
    // Ones that are gone or don't fit the type are left out.
    for (int i = 0; i < source.destinations.Count(); ++i)
        AddDestination(source.GetDestination(i), true);
    return QXResults::Ok;
}

QXResult QXParameterOut::StoreValue(const void* source, int newSize)
{
    const QXResult result = QXParameter::StoreValue(source, newSize);
    if (result == QXResults::Ok)
        PropagateValue();
    return result;
}

QXResult QXParameterOut::TakeValueFrom(QXParameter* other, bool refresh)
{
    QXResult result;
    {
        // What the type stores meanwhile is passed on once, at the end.
        const QXScopedValue<bool> scope(propagating, true);
        result = QXParameter::TakeValueFrom(other, refresh);
    }
    // The scope has to end first, or PropagateValue would return at once. If this call came from a
    // propagation of the same parameter, the flag is still set and the value goes no further.
    if (result == QXResults::Ok)
        PropagateValue();
    return result;
}

void* QXParameterOut::ReadValueAddress(bool refresh)
{
    if (refresh && HasObjectFlags(QXParameterFlags::ComputedOnDemand))
        RefreshFromOwner();
    // The refresh has been done above, so the base class is told not to repeat it. If the
    // operation is already running, the value stored so far is read.
    return QXParameter::ReadValueAddress(false);
}

int QXParameterOut::FormatValueText(char* buffer, bool refresh)
{
    if (refresh && HasObjectFlags(QXParameterFlags::ComputedOnDemand))
        RefreshFromOwner();
    return QXParameter::FormatValueText(buffer, false);
}

QXResult QXParameterOut::AddDestination(QXParameter* parameter, bool checkTypes)
{
    if (parameter == nullptr)
        return QXResults::InvalidParameter;
    const bool isMyself = QXObjectDerivesFrom(parameter, QXClassIds::ParameterLocal) &&
                          parameter->HasObjectFlags(QXParameterFlags::Myself);
    if (isMyself || (checkTypes && !parameter->IsCompatibleWith(this)))
        return QXResults::IncompatibleParameters;
    // Refuses a direct pair: if B already lists A, A can't add B. Longer loops such as A, B, C, A
    // are accepted and end in PropagateValue.
    if (QXObjectDerivesFrom(parameter, QXClassIds::ParameterOut) &&
        static_cast<const QXParameterOut*>(parameter)->destinations.Contains(this))
        return QXResults::InvalidParameter;
    return destinations.AddIfAbsent(parameter->GetId()) ? +QXResults::Ok : +QXResults::AlreadyPresent;
}

QXParameter* QXParameterOut::GetDestination(int index) const
{
    QXObject* object = GetContext() != nullptr ? destinations.GetObject(GetContext(), index) : nullptr;
    return QXCastObject<QXParameter>(object, QXClassIds::Parameter);
}

// In a loop A, B, C, A the value comes back to A while A is still propagating, so A stores it and
// returns here without starting another round.
void QXParameterOut::PropagateValue()
{
    if (propagating)
        return;
    const QXObjectHold hold(GetContext()); // variables call those who watch them
    const QXScopedValue<bool> scope(propagating, true);
    // Count and deletion mark are read anew each time, since taking a value can run other code
    // that changes either.
    for (int i = 0; i < destinations.Count() && !IsMarkedForDeletion(); ++i) {
        if (QXParameter* destination = GetDestination(i))
            destination->TakeValueFrom(this, false);
    }
}

void QXParameterOut::RefreshFromOwner()
{
    QXObject* operation = IsMarkedForDeletion() ? nullptr : GetOwner();
    // The result is dropped: if nothing was computed, the reader gets the value at hand.
    if (QXObjectDerivesFrom(operation, QXClassIds::ParameterOperation))
        static_cast<QXParameterOperation*>(operation)->DoOperation();
}
