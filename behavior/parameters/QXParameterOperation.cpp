/*
 * Computes an output parameter from up to two inputs, with a function that the parameter manager
 * finds by the operation's identifier and the three parameter types. Parameters and owner are kept
 * as object ids and looked up at each use, so no pointer to them is held between calls.
 * Reconstruct ties the parameters to the operation and chooses the function; DoOperation, which
 * reading the output leads to, chooses again if something changed, runs it and lets the output
 * pass its value on. A file gets ids alone, other chunks also the parameters' states. After
 * CopyFrom, RemapReferences must run before the copy is used.
 */
#include "behavior/parameters/QXParameterOperation.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/QXScopedValue.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehavior.h"
#include "behavior/parameters/QXParameterIn.h"
#include "behavior/parameters/QXParameterOut.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "mathlib/JxTimer.h"

#include <cstring>

namespace {
constexpr int BareSize = 32;
constexpr int OperationsCounter = 4; // of the context's profile

// Sections; outside a file they are also save flags.
constexpr std::uint32_t InputsSection = 0x40;
constexpr std::uint32_t OutputSection = 0x80;
constexpr std::uint32_t GuidSection = 0x100;
constexpr std::uint32_t OwnerSection = 0x200;
constexpr std::uint32_t FileSection = 0x400;

constexpr std::uint32_t WholeState = 0xFFFF;
// Files below this version have one more id ahead of the three parameter ids; LoadState skips it.
constexpr int FirstVersionWithoutOwner = 5;

constexpr char FirstInputName[] = "Pin 0";
constexpr char SecondInputName[] = "Pin 1";
constexpr char OutputName[] = "Pout 0";

struct Renumbering
{
    QXGuid old;
    QXGuid current;
};

/// Operations that older files name otherwise.
constexpr Renumbering Renumbered[] = {
    {{0x0CD9471A, 0x52D93818}, {0x4BC87AEA, 0x6B5B643E}},
    {{0x48C20DED, 0xFEC20DA3}, {0x4BC87AEA, 0x6B5B643E}},
    {{0x48C20DEF, 0xFECD00A0}, {0x12926657, 0x6228322E}},
    {{0x48C20DEE, 0xFEC200AD}, {0x389F72BD, 0x7AEF3482}},
    {{0x48C20DED, 0xFEC20DA0}, {0x093D5158, 0x53EF47A0}},
    {{0x06B94737, 0x20D32C21}, {0x25991E7E, 0x32CC55E7}},
};

// Both layouts that LoadState reads go through here. An identifier without a row is returned as it
// was saved. Two rows share the first half 0x48C20DED and differ only in the second, so the whole
// identifier has to be compared.
QXGuid FetchOperationGuid(QXChunk& chunk)
{
    const QXGuid saved = chunk.FetchGuid();
    for (const Renumbering& row : Renumbered) {
        if (row.old == saved)
            return row.current;
    }
    return saved;
}

/// Objects of another class don't count.
template <class T>
T* FindObject(const QXEngineContext* context, QXObjectId id, QXClassId classId)
{
    return context != nullptr ? QXCastObject<T>(context->GetObject(id), classId) : nullptr;
}

QXObjectId IdOf(const QXObject* object)
{
    return object != nullptr ? object->GetId() : 0;
}

/// Names a parameter unless it has a name of its own. The texts are shared by all operations.
void GiveStandardName(QXObject& parameter, const char* name)
{
    // A name that already reads the same is replaced by the shared text too; any other name stays.
    if (parameter.GetName() == nullptr || std::strcmp(parameter.GetName(), name) == 0)
        parameter.SetName(name, true);
}

// An absent parameter counts as type None, so losing one changes the types that DoOperation
// compares and makes it choose the function again.
template <class Parameter>
QXGuid TypeOf(const Parameter* parameter)
{
    return parameter != nullptr ? parameter->GetTypeGuid() : QXParameterTypes::None;
}

// Writes the id first and the state after it; fetchParameter in LoadState relies on this order.
void PutWithState(QXChunk& chunk, QXObject* parameter)
{
    chunk.PutObject(parameter);
    chunk.PutNestedChunk(QXSaveObjectState(parameter, WholeState).get());
}
} // namespace

QXParameterOperation::QXParameterOperation(QXEngineContext* context, const char* name)
    : QXObject(context, name)
{}

QXClassId QXParameterOperation::ClassId() const
{
    return QXClassIds::ParameterOperation;
}

QXBehavior* QXParameterOperation::GetOwner() const
{
    return FindObject<QXBehavior>(GetContext(), owner, QXClassIds::Behavior);
}

void QXParameterOperation::SetOwner(const QXBehavior* behavior)
{
    owner = IdOf(behavior);
}

QXParameterIn* QXParameterOperation::GetFirstInput() const
{
    return FindObject<QXParameterIn>(GetContext(), firstInput, QXClassIds::ParameterIn);
}

QXParameterIn* QXParameterOperation::GetSecondInput() const
{
    return FindObject<QXParameterIn>(GetContext(), secondInput, QXClassIds::ParameterIn);
}

QXParameterOut* QXParameterOperation::GetOutput() const
{
    return FindObject<QXParameterOut>(GetContext(), output, QXClassIds::ParameterOut);
}

// Stores ids only. The parameters learn of their new owner, and the output becomes computed on
// demand, when Reconstruct runs.
void QXParameterOperation::SetParameters(const QXParameterIn* first, const QXParameterIn* second,
                                         const QXParameterOut* out)
{
    firstInput = IdOf(first);
    secondInput = IdOf(second);
    output = IdOf(out);
}

// One parameter may fill several places, so the loop doesn't stop at the first match. A null
// parameter has id 0 and matches only places that are empty already.
void QXParameterOperation::ForgetParameter(const QXObject* parameter)
{
    for (QXObjectId* kept : {&firstInput, &secondInput, &output}) {
        if (*kept == IdOf(parameter))
            *kept = 0;
    }
}

void QXParameterOperation::Reconstruct()
{
    const QXParameterManager* manager = GetContext()->GetParameterManager();
    SetName(manager->GetOperationName(manager->FindOperationIndex(operation)));

    QXParameterIn* first = GetFirstInput();
    QXParameterIn* second = GetSecondInput();
    QXParameterOut* out = GetOutput();
    if (first != nullptr) {
        first->SetOwner(this);
        GiveStandardName(*first, FirstInputName);
    }
    if (second != nullptr) {
        second->SetOwner(this);
        GiveStandardName(*second, SecondInputName);
    }
    if (out != nullptr) {
        out->AssignOwner(this);
        // Without this flag QXParameterOut would return its stored value on a read and never ask
        // the operation to compute.
        out->AddObjectFlags(QXParameterFlags::ComputedOnDemand);
        GiveStandardName(*out, OutputName);
    }

    ChooseFunction({TypeOf(first), TypeOf(second), TypeOf(out)});
}

// Looks for the types as connected, then with the inputs exchanged. If an operation is registered
// for (A, B) but connected as (B, A), the second search finds it and sets swapped, and DoOperation
// hands the inputs over in the order (A, B).
void QXParameterOperation::ChooseFunction(const Types& types)
{
    const QXParameterManager* manager = GetContext()->GetParameterManager();
    const auto& [firstType, secondType, outType] = types;
    function = manager->FindOperationFunction(operation, outType, firstType, secondType);
    swapped = false;
    if (function == nullptr) {
        function = manager->FindOperationFunction(operation, outType, secondType, firstType);
        swapped = function != nullptr;
    }
    // Remembered even if no function was found, so a failed search is repeated only after the
    // types or the registered operations change.
    chosenFor = types;
    chosenFrom = manager->GetOperationsStamp();
}

QXResult QXParameterOperation::DoOperation()
{
    // Reading an input may lead back to this operation's output.
    if (running)
        return QXResults::NotInitialized;
    // Covers every return below, so an early one can't leave the operation marked as running.
    const QXScopedValue<bool> scope(running, true);
    JxTimer timer;
    timer.Start();
    QXParameterIn* first = GetFirstInput();
    QXParameterIn* second = GetSecondInput();
    QXParameterOut* out = GetOutput();
    // Parameters may have been destroyed or have got another type, and the function's plug-in may be gone.
    const Types types = {TypeOf(first), TypeOf(second), TypeOf(out)};
    if (types != chosenFor || chosenFrom != GetContext()->GetParameterManager()->GetOperationsStamp())
        ChooseFunction(types);
    if (function == nullptr) {
        // With no function the output takes over the value behind the first input. The caller
        // still gets NotInitialized, as nothing was computed.
        if (first != nullptr && out != nullptr)
            out->TakeValueFrom(first->FindValueSource(), true);
        return QXResults::NotInitialized;
    }

    // An absent parameter arrives here as null if the function was found with None for its type.
    function(GetContext(), out, swapped ? second : first, swapped ? first : second);
    if (out != nullptr)
        out->PropagateValue();
    // The time includes the search, the function and the propagation. An operation that runs
    // meanwhile adds its own time as well, so nested work counts in both.
    if (GetContext()->IsProfilingEnabled())
        GetContext()->AddProfileTime(OperationsCounter, timer.ElapsedMilliseconds());
    return QXResults::Ok;
}

// A file holds the parameters as objects of their own, which is why SaveState can write just their
// ids there.
void QXParameterOperation::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    QXObject::PrepareSave(file, flags);
    file->AddObject(GetOutput(), flags);
    file->AddObject(GetFirstInput(), flags);
    file->AddObject(GetSecondInput(), flags);
}

// The file layout ignores the flags and leaves the owner out. Elsewhere each flag selects a
// section: 0x140 writes the identifier (0x100) and the inputs (0x40), but neither owner nor
// output.
std::unique_ptr<QXChunk> QXParameterOperation::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(QXObject::SaveState(file, flags), QXClassIds::ParameterOperation, file);
    if (file != nullptr) {
        chunk->BeginSection(FileSection);
        chunk->PutGuid(operation);
        chunk->BeginIdRun(3);
        // LoadState takes these ids by position: first input, second input, output.
        chunk->PutRunObject(GetFirstInput());
        chunk->PutRunObject(GetSecondInput());
        chunk->PutRunObject(GetOutput());
        chunk->Finish();
        return chunk;
    }

    if ((flags & GuidSection) != 0) {
        chunk->BeginSection(GuidSection);
        chunk->PutGuid(operation);
    }
    if ((flags & OwnerSection) != 0) {
        chunk->BeginSection(OwnerSection);
        chunk->PutObject(GetOwner());
    }
    if ((flags & InputsSection) != 0) {
        chunk->BeginSection(InputsSection);
        PutWithState(*chunk, GetFirstInput());
        PutWithState(*chunk, GetSecondInput());
    }
    if ((flags & OutputSection) != 0) {
        chunk->BeginSection(OutputSection);
        PutWithState(*chunk, GetOutput());
    }
    chunk->Finish();
    return chunk;
}

QXResult QXParameterOperation::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);

    if (file != nullptr && chunk->FindSection(FileSection)) {
        operation = FetchOperationGuid(*chunk);
        const JxArray<QXObjectId>& ids = chunk->FetchIdArray();
        // Version 4 gives 1, so at least four ids are needed and those at 1, 2 and 3 are used;
        // version 5 gives 0 and needs three. With fewer ids the present ones stay.
        const int firstOfThree = chunk->ObjectVersion() < FirstVersionWithoutOwner ? 1 : 0;
        if (ids.Count() >= firstOfThree + 3) {
            firstInput = ids[firstOfThree];
            secondInput = ids[firstOfThree + 1];
            output = ids[firstOfThree + 2];
        }
        // Reconstruct isn't called on this path, unlike for a chunk outside a file, so names,
        // owners and flags of the parameters are left as they are.
        return chunk->LoadResult();
    }

    // Outside a file the parameters' states follow them.
    const auto fetchParameter = [&] {
        const QXObjectId id = chunk->FetchObjectId();
        if (file == nullptr) {
            // Fetched even if the object turns out to be gone, because the second input's id
            // follows the first one's state.
            const std::unique_ptr<QXChunk> state = chunk->FetchNestedChunk();
            QXObject* parameter = GetContext()->GetObject(id);
            // The id may belong to an object of another kind by now, which must not receive a
            // parameter's state.
            if (QXObjectDerivesFrom(parameter, QXClassIds::ParameterIn) ||
                QXObjectDerivesFrom(parameter, QXClassIds::ParameterOut))
                QXLoadObjectState(parameter, state.get());
        }
        return id;
    };
    if (chunk->FindSection(GuidSection))
        operation = FetchOperationGuid(*chunk);
    if (chunk->FindSection(OwnerSection))
        owner = chunk->FetchObjectId();
    if (chunk->FindSection(OutputSection))
        output = fetchParameter();
    if (chunk->FindSection(InputsSection)) {
        firstInput = fetchParameter();
        secondInput = fetchParameter();
    }
    // Has to come last, since it needs the identifier and all three ids, and the parameter types
    // that the nested states may have changed.
    if (file == nullptr)
        Reconstruct();
    return chunk->LoadResult();
}

// Takes the operation out of its behaviour's graph, so that the graph doesn't keep a pointer to
// it. A behaviour that is being deleted itself is left alone.
void QXParameterOperation::BeforeDestroy()
{
    const QXBehavior* behavior = GetOwner();
    QXBehaviorGraph* graph =
        behavior != nullptr && !behavior->IsMarkedForDeletion() ? behavior->GetGraph() : nullptr;
    if (graph != nullptr)
        graph->operations.Remove(this);
}

int QXParameterOperation::MemorySize() const
{
    return QXObject::MemorySize() + BareSize;
}

bool QXParameterOperation::ReferencesObject(const QXObject* object, QXClassId) const
{
    const QXObjectId id = IdOf(object);
    // The test for 0 keeps a null object from matching an empty place. The owner doesn't count as
    // a reference here.
    return id != 0 && (id == firstInput || id == secondInput || id == output);
}

QXResult QXParameterOperation::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = QXObject::CollectDependencies(walk, false);
    if (result != QXResults::Ok)
        return result;
    // The casts give the braced list one element type, which the loop needs.
    for (QXObject* parameter :
         {static_cast<QXObject*>(GetFirstInput()), static_cast<QXObject*>(GetSecondInput()),
          static_cast<QXObject*>(GetOutput())}) {
        if (parameter != nullptr)
            parameter->CollectDependencies(walk, true);
    }
    return QXResults::Ok;
}

QXResult QXParameterOperation::RemapReferences(QXDependencyContext& walk)
{
    QXObject::RemapReferences(walk);
    for (QXObjectId* id : {&firstInput, &secondInput, &output, &owner})
        walk.RemapId(*id);
    // Must follow the remapping: with the old ids it would make this copy the owner of the
    // source's parameters.
    Reconstruct();
    return QXResults::Ok;
}

// Copies the ids as they are, so they still name the source's parameters and owner. The function
// isn't copied; Reconstruct chooses it once RemapReferences has replaced the ids.
QXResult QXParameterOperation::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const QXParameterOperation&>(from);
    firstInput = source.firstInput;
    secondInput = source.secondInput;
    output = source.output;
    owner = source.owner;
    operation = source.operation;
    return QXResults::Ok;
}
