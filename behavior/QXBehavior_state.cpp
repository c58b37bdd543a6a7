/*
 * Moves the state of a behaviour to and from chunks and carries its references through dependency
 * walks, copies and deletion. For a file, the state is a data section with a flag word, the values
 * its bits announce, a mask of lists and the lists as references. Without a file, the states of
 * sub-behaviours and local parameters are nested instead. Loading picks one of three layouts, and
 * AfterLoad then relinks scripts and the behaviours flagged for it. Values are read back in
 * sequence, so saving and loading have to keep the same order.
 */
#include "behavior/QXBehavior.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXBeObject.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectArrays.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehaviorIO.h"
#include "behavior/QXBehaviorLink.h"
#include "behavior/parameters/QXParameterIn.h"
#include "behavior/parameters/QXParameterLocal.h"
#include "behavior/parameters/QXParameterOperation.h"
#include "behavior/parameters/QXParameterOut.h"
#include "behavior/scenes/QXScene.h"

#include <algorithm>

namespace {
// Sections. The bits of the lists are also those of the list mask and of the save flags.
constexpr std::uint32_t ExtraSection = 0x10;
constexpr std::uint32_t DataSection = 0x20;
constexpr std::uint32_t SceneFlagsSection = 0x200000;
constexpr std::uint32_t SubBehaviorList = 0x100;
constexpr std::uint32_t InputParamList = 0x200;
constexpr std::uint32_t OutputParamList = 0x400;
constexpr std::uint32_t InputList = 0x800;
constexpr std::uint32_t OutputList = 0x1000;
constexpr std::uint32_t OperationList = 0x4000;
constexpr std::uint32_t LocalParamList = 0x20000;
constexpr std::uint32_t LinkList = 0x80000;

constexpr std::uint32_t AnyContent = 0x1FFFFF0; // save flags without which a capture holds only the object
// Differs from the mask of the old layouts only in bits 0, 2 and 4, which are dropped here and
// kept there.
constexpr std::uint32_t LoadedFlags = 0xEF1FFFEA;
constexpr std::uint32_t OldLoadedFlags = 0xEF1FFFFF;
constexpr std::uint32_t WithoutExtras = 0x04; // write mode of files that leave out authoring data
constexpr int CurrentObjectVersion = 5;

namespace Oldest // sections of the layout without a data section
{
constexpr std::uint32_t Flags = 0x40;
constexpr std::uint32_t CompatibleClass = 0x80;
constexpr std::uint32_t Type = 0x8000;
constexpr std::uint32_t Owner = 0x10000;
constexpr std::uint32_t Prototype = 0x40000;
constexpr std::uint32_t Priority = 0x800000;
constexpr std::uint32_t Target = 0x1000000;
// A bit of the flags word, not a section.
constexpr std::uint32_t IsFunction = 0x8;
} // namespace Oldest

/// How the state of local parameters is saved along with that of sub-behaviours.
constexpr std::uint32_t StatesOfGraph = SubBehaviorList | LocalParamList;
constexpr std::uint32_t LocalParamState = 64;

// Writes a reference for each entry, null ones included, so that the run is as long as the count
// announced before it.
template <class T>
void SaveList(QXChunk& chunk, const JxCompactArray<T*>& list)
{
    chunk.BeginIdRun(list.Count());
    for (const T* object : list)
        chunk.PutRunObject(object);
}

/// Takes only objects of the class; what is missing is left out.
template <class T>
void LoadList(QXChunk& chunk, QXEngineContext* context, QXClassId classId, JxCompactArray<T*>& list)
{
    // How many objects pass the class check isn't known beforehand, so they are gathered first and
    // the list is sized once. Five references of which one has the wrong class give a list of
    // four, without a gap.
    JxArray<T*> found;
    for (QXObject* object : chunk.FetchObjectArray(context)) {
        if (QXObjectDerivesFrom(object, classId))
            found.PushBack(static_cast<T*>(object));
    }
    list.Resize(found.Count());
    std::copy(found.begin(), found.end(), list.begin());
}

// Position and count are read afresh in each round, so a list that changes its length while a part
// is collected doesn't leave a stale iterator behind.
template <class T>
void CollectList(const JxCompactArray<T*>& list, QXDependencyContext& walk)
{
    for (int i = 0; i < list.Count(); ++i) {
        if (list[i] != nullptr)
            list[i]->CollectDependencies(walk, true);
    }
}

// Replaces each entry in place, so the count and the order stay. The cast leads back to the
// pointer type of the list.
template <class List>
void RemapList(List& list, const QXDependencyContext& walk)
{
    for (auto& object : list)
        object = static_cast<std::remove_reference_t<decltype(object)>>(walk.GetCopy(object));
}

// Compares addresses only. A null object counts as held if the list has a null entry, so callers
// check for null where that matters.
template <class T>
bool Holds(const JxCompactArray<T*>& list, const QXObject* object)
{
    for (const T* entry : list) {
        if (entry == object)
            return true;
    }
    return false;
}

template <class T>
void AddList(QXSceneFile& file, const JxCompactArray<T*>& list)
{
    // The parts go in with all save flags set, whatever flags the behaviour itself was given.
    for (int i = 0; i < list.Count(); ++i)
        file.AddObject(list[i], ~0u);
}
} // namespace

// SaveToFile writes mere references to the parts, so the parts themselves have to be entered in
// the file here. The active and delayed links aren't entered from their own lists, nor does
// SaveToFile write those lists.
void QXBehavior::PrepareSave(QXSceneFile* file, std::uint32_t saveFlags)
{
    QXObject::PrepareSave(file, saveFlags);
    if (graph != nullptr) {
        AddList(*file, graph->subBehaviors);
        AddList(*file, graph->links);
        AddList(*file, graph->operations);
    }
    AddList(*file, inputs);
    AddList(*file, outputs);
    AddList(*file, inputParams);
    AddList(*file, outputParams);
    AddList(*file, localParams);
    // The target parameter is known by its id and isn't reached through the list of input
    // parameters, so it needs an entry of its own.
    file->AddObject(GetTargetParameter(), ~0u);
}

std::unique_ptr<QXChunk> QXBehavior::SaveState(QXSceneFile* file, std::uint32_t saveFlags)
{
    std::unique_ptr<QXChunk> base = QXObject::SaveState(file, saveFlags);
    // Flags such as 0x0F share no bit with AnyContent, and the state of the base class is then the
    // whole answer. With a file the flags don't matter here.
    if (file == nullptr && (saveFlags & AnyContent) == 0)
        return base;
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Behavior, file);
    if (file != nullptr)
        SaveToFile(*chunk, *file);
    else
        SaveNestedStates(*chunk, saveFlags);
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Behavior);
}

void QXBehavior::SaveToFile(QXChunk& chunk, const QXSceneFile& file) const
{
    // The section is begun even if there is no extra chunk. LoadState reads it back in interface
    // mode only.
    if (GetContext()->GetInterfaceMode() != 0 && (GetContext()->GetFileWriteMode() & WithoutExtras) == 0) {
        chunk.BeginSection(ExtraSection);
        chunk.PutNestedChunk(extraChunk.get());
    }

    chunk.BeginSection(DataSection);
    // Only the word for the file is changed from here on; the flags of the behaviour stay as they
    // are.
    std::uint32_t word = flags & ~QXBehaviorFlags::NeverSaved;
    // A graph gathers this bit from its parts when it is relinked, so its own isn't written.
    if ((flags & QXBehaviorFlags::BuildingBlock) == 0)
        word &= ~QXBehaviorFlags::FromPrototype;
    // What lies in a graph is relinked with it, and a script by itself; whatever the file has without its
    // graph has to ask for it.
    const QXBehavior* const graphAround = GetParent();
    // A sub-behaviour that is saved alone has a parent the file doesn't list. The index is then
    // negative, and the bit makes AfterLoad relink it.
    if ((flags & QXBehaviorFlags::Script) == 0 &&
        (graphAround == nullptr || file.FindFileIndex(graphAround->GetId()) < 0))
        word |= QXBehaviorFlags::RelinkAfterLoad;
    // A priority of 0 and the class BeObject needn't be written: LoadFromFile puts them in when
    // the bits are clear.
    if (priority != 0)
        word |= QXBehaviorFlags::HasPriorityWord;
    if (compatibleClass != QXClassIds::BeObject)
        word |= QXBehaviorFlags::HasClassWord;
    // Goes first, as its bits tell the reader which of the following values are there.
    chunk.PutDword(word);
    // A graph to be processed carries the class word's bit too, so the bits decide, not what set them.
    if ((word & QXBehaviorFlags::BuildingBlock) != 0) {
        chunk.PutGuid(GetPrototypeGuid());
        chunk.PutDword(GetBlockVersion());
    }
    if ((word & QXBehaviorFlags::HasPriorityWord) != 0)
        chunk.PutInt(priority);
    if ((word & QXBehaviorFlags::HasClassWord) != 0)
        chunk.PutDword(compatibleClass);
    if ((word & QXBehaviorFlags::HasTarget) != 0)
        chunk.PutObject(GetTargetParameter());

    // An empty list gets no bit and isn't written at all. A block with only inputs and outputs has
    // the mask 0x800 | 0x1000 = 0x1800.
    const auto bitOf = [](const auto& list, std::uint32_t bit) { return list.IsEmpty() ? 0 : bit; };
    std::uint32_t lists = bitOf(inputParams, InputParamList) | bitOf(outputParams, OutputParamList) |
                          bitOf(localParams, LocalParamList) | bitOf(inputs, InputList) |
                          bitOf(outputs, OutputList);
    if (graph != nullptr)
        lists |= bitOf(graph->subBehaviors, SubBehaviorList) | bitOf(graph->links, LinkList) |
                 bitOf(graph->operations, OperationList);
    chunk.PutDword(lists);
    const auto save = [&](const auto& list, std::uint32_t bit) {
        if ((lists & bit) != 0)
            SaveList(chunk, list);
    };
    // The mask says which lists follow but not where each one starts, so this order has to stay
    // the same as in LoadLists.
    if (graph != nullptr) {
        save(graph->subBehaviors, SubBehaviorList);
        save(graph->links, LinkList);
        save(graph->operations, OperationList);
    }
    save(inputParams, InputParamList);
    save(outputParams, OutputParamList);
    save(localParams, LocalParamList);
    save(inputs, InputList);
    save(outputs, OutputList);

    // Has a section of its own, which LoadState looks up after either kind of loading.
    SaveSceneFlags(chunk, file, SceneFlagsSection);
}

void QXBehavior::SaveNestedStates(QXChunk& chunk, std::uint32_t saveFlags) const
{
    // The same save flags are passed down, so one call captures the whole tree below. Each entry
    // is a reference followed by a nested state, and LoadNestedStates reads them in these pairs.
    if ((saveFlags & SubBehaviorList) != 0 && graph != nullptr && !graph->subBehaviors.IsEmpty()) {
        chunk.BeginSection(SubBehaviorList);
        chunk.PutInt(graph->subBehaviors.Count());
        for (QXBehavior* behavior : graph->subBehaviors) {
            chunk.PutObject(behavior);
            chunk.PutNestedChunk(QXSaveObjectState(behavior, saveFlags).get());
        }
    }
    if ((saveFlags & LocalParamList) != 0 && GetType() != QXBehaviorType::BuildingBlock) {
        chunk.BeginSection(LocalParamList);
        chunk.PutInt(localParams.Count());
        for (QXParameterLocal* parameter : localParams) {
            chunk.PutObject(parameter);
            // Only exactly 0x100 | 0x20000 = 0x20100 chooses the special state. One more bit in
            // the save flags, and the parameters are saved with all flags.
            const std::uint32_t how = saveFlags == StatesOfGraph ? LocalParamState : ~0u;
            chunk.PutNestedChunk(QXSaveObjectState(parameter, how).get());
        }
    }
}

QXResult QXBehavior::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    // Refused before anything of the behaviour is changed.
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    if (file != nullptr) {
        // The oldest layout adds its flags to what is there, so they have to start from zero.
        flags = 0;
        // Finding the section also moves the reading position to it, and the loaders fetch from
        // there at once. With a data section, version 4 takes the old layout and version 5 the
        // current one; without it the version isn't asked.
        if (!chunk->FindSection(DataSection))
            LoadOldestLayout(*chunk);
        else if (chunk->ObjectVersion() >= CurrentObjectVersion)
            LoadFromFile(*chunk);
        else
            LoadOldLayout(*chunk);
        if (GetContext()->GetInterfaceMode() != 0 && chunk->FindSection(ExtraSection))
            extraChunk = chunk->FetchNestedChunk();
        // SaveToFile leaves these bits out too. Here they are cleared for all three layouts,
        // whatever their flags word held.
        flags &= ~QXBehaviorFlags::NeverSaved;
    } else {
        LoadNestedStates(*chunk);
    }
    if (chunk->FindSection(SceneFlagsSection)) {
        const std::uint32_t sceneFlags = chunk->FetchDword();
        if (sceneFlags != 0)
            GetContext()->GetObjectManager()->StoreSceneEntryFlags(this, sceneFlags);
    }
    return chunk->LoadResult();
}

// The guid and the version have to be in place before the last call, which takes no arguments and
// has to work from what is stored.
void QXBehavior::TakePrototype(const QXGuid& prototype, std::uint32_t blockVersion)
{
    UseFunction();
    function->prototype = prototype;
    function->blockVersion = blockVersion;
    InitFromPrototypeGuid();
}

void QXBehavior::LoadFromFile(QXChunk& chunk)
{
    const std::uint32_t word = chunk.FetchDword();
    // Set before the prototype is taken, so that flags set on the way there aren't overwritten.
    flags = word & LoadedFlags;
    if ((word & QXBehaviorFlags::BuildingBlock) != 0) {
        // The guid is fetched in a statement of its own because C++ doesn't fix the order in which
        // arguments are evaluated. Within one call the version might be read first.
        const QXGuid prototype = chunk.FetchGuid();
        TakePrototype(prototype, chunk.FetchDword());
    } else {
        // LoadLists passes over the three lists of the graph if there is no graph yet.
        UseGraph();
        flags |= QXBehaviorFlags::GraphToProcess;
    }
    priority = (word & QXBehaviorFlags::HasPriorityWord) != 0 ? chunk.FetchInt() : 0;
    compatibleClass =
        (word & QXBehaviorFlags::HasClassWord) != 0 ? chunk.FetchDword() : +QXClassIds::BeObject;
    target = (word & QXBehaviorFlags::HasTarget) != 0 ? chunk.FetchObjectId() : 0;

    // The mask alone decides here, as the lists follow one another in the same section.
    const std::uint32_t lists = chunk.FetchDword();
    LoadLists(chunk, [lists](std::uint32_t list) { return (lists & list) != 0; });
}

/// In the order of the save; `find(list)` answers whether the list follows.
template <class Find>
void QXBehavior::LoadLists(QXChunk& chunk, Find find)
{
    // In the older layouts the question also moves the reading position to the section of the
    // list, so it has to be asked right before that list is loaded.
    const auto load = [&](auto& list, QXClassId classId, std::uint32_t which) {
        if (find(which))
            LoadList(chunk, GetContext(), classId, list);
    };
    if (graph != nullptr) {
        load(graph->subBehaviors, QXClassIds::Behavior, SubBehaviorList);
        load(graph->links, QXClassIds::BehaviorLink, LinkList);
        load(graph->operations, QXClassIds::ParameterOperation, OperationList);
    }
    load(inputParams, QXClassIds::ParameterIn, InputParamList);
    load(outputParams, QXClassIds::ParameterOut, OutputParamList);
    load(localParams, QXClassIds::ParameterLocal, LocalParamList);
    load(inputs, QXClassIds::BehaviorIO, InputList);
    load(outputs, QXClassIds::BehaviorIO, OutputList);
}

// The values up to the target are all present and in fixed order, even the guid of a graph, which
// has to be fetched to get at the word behind it. The lists lie in sections of their own.
void QXBehavior::LoadOldLayout(QXChunk& chunk)
{
    constexpr std::uint32_t FirstBlockVersion = 0x10000;

    const QXGuid prototype = chunk.FetchGuid();
    const std::uint32_t word = chunk.FetchDword();
    flags = word & OldLoadedFlags;
    const bool isFunction = (word & QXBehaviorFlags::BuildingBlock) != 0;
    if (isFunction) {
        TakePrototype(prototype, 0);
    } else {
        UseGraph();
        flags |= QXBehaviorFlags::GraphToProcess;
    }
    // Masked again because the branches above may have set flags outside the mask.
    flags &= OldLoadedFlags;
    compatibleClass = chunk.FetchDword();
    SetType(static_cast<QXBehaviorType>(chunk.FetchInt()));
    priority = chunk.FetchInt();
    // Both older layouts hold the owner. The current one doesn't, and RelinkGraph hands it down to
    // the parts instead.
    owner = chunk.FetchObjectId();
    const std::uint32_t blockVersion = chunk.FetchDword();
    // The version comes long after the guid in this layout, so TakePrototype was given 0 and the
    // value is filled in here. A stored 0 becomes 0x10000.
    if (isFunction && function != nullptr)
        function->blockVersion = blockVersion != 0 ? blockVersion : FirstBlockVersion;
    target = chunk.FetchObjectId();
    LoadLists(chunk, [&chunk](std::uint32_t list) { return chunk.FindSection(list); });
}

// Each value has a section of its own, and a missing one leaves the field as it was. The guid and
// the flags are read first, since they decide between function and graph, and LoadLists depends on
// that.
void QXBehavior::LoadOldestLayout(QXChunk& chunk)
{
    const QXGuid prototype = chunk.FindSection(Oldest::Prototype) ? chunk.FetchGuid() : QXGuid{};
    if (chunk.FindSection(Oldest::Flags))
        flags |= chunk.FetchDword();
    if ((flags & Oldest::IsFunction) != 0) {
        TakePrototype(prototype, 0);
    } else {
        UseGraph();
        flags |= QXBehaviorFlags::GraphToProcess;
    }
    if (chunk.FindSection(Oldest::CompatibleClass))
        compatibleClass = chunk.FetchDword();
    if (chunk.FindSection(Oldest::Type))
        SetType(static_cast<QXBehaviorType>(chunk.FetchInt()));
    if (chunk.FindSection(Oldest::Owner))
        owner = chunk.FetchObjectId();
    if (chunk.FindSection(Oldest::Priority))
        priority = chunk.FetchInt();
    if (chunk.FindSection(Oldest::Target))
        target = chunk.FetchObjectId();
    LoadLists(chunk, [&chunk](std::uint32_t list) { return chunk.FindSection(list); });
}

void QXBehavior::LoadNestedStates(QXChunk& chunk)
{
    constexpr int LeastWords = 2; // of an entry: the reference and an empty chunk
    for (const std::uint32_t section : {SubBehaviorList, LocalParamList}) {
        if (!chunk.FindSection(section))
            continue;
        const QXClassId classId =
            section == SubBehaviorList ? QXClassIds::Behavior : QXClassIds::ParameterLocal;
        for (int count = chunk.FetchCount(LeastWords); count > 0; --count) {
            // Both parts of the entry are fetched before the checks. An entry that is turned down
            // is thus read past, and the next one starts at the right place.
            QXObject* object = chunk.FetchObject(GetContext());
            const std::unique_ptr<QXChunk> state = chunk.FetchNestedChunk();
            // Somebody else's object may have got the id meanwhile.
            const bool isOwnPart = classId == QXClassIds::Behavior
                                       ? graph != nullptr && Holds(graph->subBehaviors, object)
                                       : Holds(localParams, object);
            if (object != nullptr && isOwnPart && state != nullptr)
                QXLoadObjectState(object, state.get());
        }
    }
    // Called once the nested states are in, and also if the chunk had neither section.
    InvokeCallback(QXBehaviorMessage::ReadState);
}

// A behaviour with neither flag is relinked by the graph around it, if at all. Until then it only
// has to lose the parts that lead back to itself, as a walk down the graph would never end.
void QXBehavior::AfterLoad()
{
    if ((flags & (QXBehaviorFlags::Script | QXBehaviorFlags::RelinkAfterLoad)) != 0)
        Relink();
    else
        DropRings();
}

void QXBehavior::BeforeDestroy()
{
    // Old files list behaviours among the scripts that aren't flagged as such.
    QXBeObject* object = FindOwnerObject();
    // An owner or a parent that is marked for deletion itself is left alone.
    if (object != nullptr && !object->IsMarkedForDeletion())
        object->RemoveScript(this);
    QXBehavior* above = GetParent();
    if (above != nullptr && !above->IsMarkedForDeletion() && above->graph != nullptr)
        above->graph->subBehaviors.Remove(this);
}

// Most parts leave the lists themselves. Loaded ones may be listed where they don't know of.
void QXBehavior::DropPendingDeletions()
{
    QXDropMarked(inputs);
    QXDropMarked(outputs);
    QXDropMarked(inputParams);
    QXDropMarked(outputParams);
    QXDropMarked(localParams);
    if (graph == nullptr)
        return;
    QXDropMarked(graph->subBehaviors);
    QXDropMarked(graph->operations);
    QXDropMarked(graph->links);
    // A link may stand in these two lists besides the list of all links, so a marked one has to
    // leave all three.
    QXDropMarked(graph->activeLinks);
    QXDropMarked(graph->delayedLinks);
}

// An estimate from fixed amounts for each list in use. A graph with sub-behaviours and links, no
// operations and room for 3 active and 1 delayed links adds 8 + 0 + 12 + 16 = 36 bytes.
int QXBehavior::MemorySize() const
{
    int size = QXSceneObject::MemorySize() + 80;
    for (const bool used : {!inputs.IsEmpty(), !outputs.IsEmpty(), !inputParams.IsEmpty(),
                            !outputParams.IsEmpty(), !localParams.IsEmpty()})
        size += used ? 8 : 0;
    if (graph != nullptr) {
        size += graph->subBehaviors.IsEmpty() ? 0 : 8;
        size += graph->operations.IsEmpty() ? 0 : 8;
        size += graph->links.IsEmpty() ? 4 : 12;
        // Counts the room taken rather than the links in it, since spare room needs memory too.
        size += 4 * (graph->activeLinks.Capacity() + graph->delayedLinks.Capacity());
    }
    return size + (function != nullptr ? 4 : 0);
}

// The class decides which lists are searched. The base class is asked for other classes and
// whenever nothing was found.
bool QXBehavior::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    bool found = false;
    switch (classId) {
    case QXClassIds::ParameterIn:
        // Without the check for null, a behaviour that has no target would seem to refer to a null
        // object.
        found = Holds(inputParams, object) || (object != nullptr && object == GetTargetParameter());
        break;
    case QXClassIds::ParameterOut:
        found = Holds(outputParams, object);
        break;
    case QXClassIds::ParameterOperation:
        found = graph != nullptr && Holds(graph->operations, object);
        break;
    case QXClassIds::BehaviorLink:
        found = graph != nullptr && Holds(graph->links, object);
        for (int i = 0; !found && graph != nullptr && i < graph->activeLinks.Count(); ++i)
            found = graph->activeLinks[i] == object;
        break;
    case QXClassIds::Behavior:
        found = graph != nullptr && Holds(graph->subBehaviors, object);
        break;
    case QXClassIds::BehaviorIO:
        found = Holds(inputs, object) || Holds(outputs, object);
        break;
    case QXClassIds::ParameterLocal:
        found = Holds(localParams, object);
        break;
    default:
        break;
    }
    return found || QXObject::ReferencesObject(object, classId);
}

QXResult QXBehavior::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = QXObject::CollectDependencies(walk, false);
    if (result != QXResults::Ok)
        return result;
    QXBeObject* object = FindOwnerObject();
    // The owner is drawn into the walk only in this mode.
    if (walk.GetMode() == QXDependencyMode::CopyDefaults && object != nullptr)
        object->CollectDependencies(walk, true);
    // The callbacks run before the walk goes on to the parts. Detach comes first and only if there
    // is an owner; Delete comes in any case.
    if (walk.GetMode() == QXDependencyMode::Delete) {
        if (object != nullptr)
            InvokeCallback(QXBehaviorMessage::Detach);
        InvokeCallback(QXBehaviorMessage::Delete);
    }
    if (QXParameterIn* parameter = GetTargetParameter())
        parameter->CollectDependencies(walk, true);
    CollectList(inputs, walk);
    CollectList(outputs, walk);
    if (graph != nullptr) {
        CollectList(graph->subBehaviors, walk);
        CollectList(graph->links, walk);
        CollectList(graph->operations, walk);
    }
    CollectList(inputParams, walk);
    CollectList(outputParams, walk);
    CollectList(localParams, walk);
    return QXResults::Ok;
}

QXResult QXBehavior::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXObject::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    // A copy without its owner belongs to nobody.
    const QXObjectId before = owner;
    // The id is remapped in place, so the old one has to be kept for the comparison. Owner 12
    // copied as 40 gives 40, and the copy keeps it. If 12 comes back, the owner wasn't copied, and
    // the copy leaves it and all scenes.
    if (walk.RemapId(owner) == before) {
        owner = 0;
        RemoveFromAllScenes();
    }
    walk.RemapId(parent);
    walk.RemapId(target);
    RemapList(inputs, walk);
    RemapList(outputs, walk);
    RemapList(inputParams, walk);
    RemapList(outputParams, walk);
    RemapList(localParams, walk);
    if (graph != nullptr) {
        RemapList(graph->subBehaviors, walk);
        RemapList(graph->links, walk);
        RemapList(graph->operations, walk);
        RemapList(graph->activeLinks, walk);
        RemapList(graph->delayedLinks, walk);
    }
    // Has to follow the remapping of the lists. Before that they still hold the parameters of the
    // source, which would then be given the wrong owner.
    for (QXParameterLocal* parameter : localParams) {
        if (parameter != nullptr)
            parameter->AssignOwner(this);
    }
    // The extra chunk holds object ids as well, which have to follow the copies.
    if (GetContext()->GetInterfaceMode() != 0 && extraChunk != nullptr)
        extraChunk->TranslateObjectIds(GetContext(), &walk);
    return QXResults::Ok;
}

// Takes the ids and pointers over as they are, so the copy still refers to the parts of the source
// until RemapReferences exchanges them. The source has to be a behaviour, as the cast doesn't
// check it.
QXResult QXBehavior::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const QXBehavior&>(from);
    target = source.target;
    owner = source.owner;
    parent = source.parent;
    compatibleClass = source.compatibleClass;
    priority = source.priority;
    flags = source.flags & ~QXBehaviorFlags::RunTimeBits;
    // Function, graph and extra chunk are duplicated, so that each behaviour owns its own. The
    // lists in the new graph still name the old parts at this point.
    function = source.function != nullptr ? std::make_unique<QXBehaviorFunction>(*source.function) : nullptr;
    graph = source.graph != nullptr ? std::make_unique<QXBehaviorGraph>(*source.graph) : nullptr;
    inputs = source.inputs;
    outputs = source.outputs;
    inputParams = source.inputParams;
    outputParams = source.outputParams;
    localParams = source.localParams;
    extraChunk = source.extraChunk != nullptr ? QXCopyChunk(*source.extraChunk) : nullptr;
    return QXResults::Ok;
}
