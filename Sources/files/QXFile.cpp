/*
 * Saves chosen objects as a scene file. BeginSave checks the target and prepares the context, the
 * Add methods fill the table of entries, and CompleteSave has objects and managers store their
 * states in chunks before it writes everything. BeginSave must have succeeded first, and
 * CompleteSave empties the table whatever its result. The bit sets saved and referenced keep track
 * of what was added in full or as a reference, and indexById gives an object's index in the table.
 * Two helper classes mark types and objects during the save and take their marks off again.
 */
#include "Sources/files/QXFile.h"

#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/QXStrings.h"
#include "Sources/files/QXBufferParser.h"
#include "Sources/files/QXFileFormat.h"
#include "Sources/files/QXFileThumbnail.h"
#include "Sources/files/QXStreamWriter.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/objects/QXMediaObject.h"
#include "Sources/objects/QXObject.h"
#include "Sources/objects/QXObjectIdList.h"
#include "Sources/plugins/QXPluginManager.h"
#include "behavior/QXBehavior.h"
#include "behavior/parameters/QXParameter.h"
#include "mathlib/files/QXPathSplitter.h"
#include "mathlib/logs/JxLogger.h"
#include "platform/system/SystemFiles.h"

#include <algorithm>
#include <limits>
#include <span>

namespace {
// Bits of the write mode.
constexpr int Packs = 0x01 | 0x08;
constexpr int WithoutThumbnail = 0x04;

// Messages to the application.
constexpr int SavingProgress = 1; ///< value 1: entries done, value 2: entries in all
constexpr int SavingScripts = 9;  ///< value 1: address of a JxArray of the scripts' ids

// A parameter whose type has this GUID holds the number of an attribute as its value.
constexpr QXGuid AttributeType = {0x3EA34EE9, 0x09FA5366};

bool IsProgram(const char* fileName)
{
    const QXPathSplitter parts(fileName);
    for (const char* extension :
         {".exe", ".pif", ".com", ".wsh", ".wsf", ".js", ".vb", ".bat", ".dll", ".sys"}) {
        // Letter case makes no difference, so scene.EXE is refused like scene.exe.
        if (JxStringRef(parts.ExtensionPart()).CompareIgnoringCase(extension) == 0)
            return true;
    }
    return false;
}

/// Types and attributes that the managers must save because values of the file name them. The marks go with
/// the scope.
class SavedTypeMarks
{
public:
    explicit SavedTypeMarks(QXSceneFile& file)
        : attributes(*file.GetContext()->GetAttributeManager()),
          parameters(*file.GetContext()->GetParameterManager())
    {
        for (const QXClassId classId : {+QXClassIds::ParameterOut, +QXClassIds::ParameterLocal}) {
            for (const int index : file.GetIndicesOfClass(classId)) {
                // The entry keeps just an id, and the object may have gone since it was added.
                if (QXObject* object = file.GetContext()->GetObject(file.GetEntry(index)->id))
                    MarkAttribute(static_cast<QXParameter&>(*object));
            }
        }
        for (int type = 0; type < parameters.GetTypeCount(); ++type)
            MarkType(type, file);
    }
    ~SavedTypeMarks()
    {
        for (const int type : markedAttributes)
            attributes.ChangeAttributeFlags(type, 0, QXAttributeFlags::AlwaysSaved);
        for (const int type : markedTypes) {
            if (QXParameterTypeRecord* record = parameters.GetTypeRecord(type))
                record->flags &= ~QXParameterTypeFlags::SavedWithFile;
        }
    }
    // A copy would take the marks off at its own end, perhaps while the first still needs them.
    SavedTypeMarks(const SavedTypeMarks&) = delete;
    SavedTypeMarks& operator=(const SavedTypeMarks&) = delete;

private:
    /// Lists of names that came out of a file. Whatever needs one names its GUID: parameters and inputs,
    /// columns of tables, states within states.
    void MarkType(int index, const QXSceneFile& file)
    {
        constexpr std::uint32_t ListTypes = QXParameterTypeFlags::Enumeration | QXParameterTypeFlags::FlagSet;

        // A type that already has the mark isn't put into markedTypes, so the destructor leaves it
        // marked. HoldsGuid searches the chunks, so the objects must have saved themselves before
        // this.
        QXParameterTypeRecord* const type = parameters.GetTypeRecord(index);
        if (type == nullptr || (type->flags & QXParameterTypeFlags::LoadedFromFile) == 0 ||
            (type->flags & ListTypes) == 0 || (type->flags & QXParameterTypeFlags::SavedWithFile) != 0 ||
            (!file.HoldsGuid(type->guid) && !IsValueOfAttribute(type->guid)))
            return;
        type->flags |= QXParameterTypeFlags::SavedWithFile;
        markedTypes.PushBack(index);
    }

    bool IsValueOfAttribute(const QXGuid& type) const
    {
        // A type is also needed when an attribute that gets saved has values of it, even if no
        // chunk names its GUID.
        for (int i = 0; i < attributes.GetAttributeTypeCount(); ++i) {
            if (attributes.GetAttributeParameterGuid(i) == type &&
                (attributes.GetAttributeFlags(i) & QXAttributeFlags::NotSaved) == 0)
                return true;
        }
        return false;
    }

    /// The attribute that a parameter names.
    void MarkAttribute(QXParameter& parameter)
    {
        if (parameter.GetTypeGuid() != AttributeType)
            return;
        std::int32_t attribute = -1;
        parameter.CopyValueOut(&attribute, true);
        // An attribute that had the flag before isn't recorded, so the destructor doesn't take it
        // away.
        if (!attributes.IsValidType(attribute) ||
            (attributes.GetAttributeFlags(attribute) & QXAttributeFlags::AlwaysSaved) != 0)
            return;
        attributes.ChangeAttributeFlags(attribute, QXAttributeFlags::AlwaysSaved, 0);
        markedAttributes.PushBack(attribute);
    }

    QXAttributeManager& attributes;
    QXParameterManager& parameters;
    JxArray<int> markedAttributes;
    JxArray<int> markedTypes;
};

/// Objects that were added as references carry their mark while all save themselves.
class ReferenceMarks
{
public:
    ReferenceMarks(QXEngineContext& context, const std::vector<QXSceneFileObject>& entries) : context(context)
    {
        for (const QXSceneFileObject& entry : entries) {
            QXObject* object = entry.isReference ? context.GetObject(entry.id) : nullptr;
            // Objects that carried the mark before keep it afterwards, since they don't get into
            // the list.
            if (object == nullptr || object->HasObjectFlags(QXObjectFlags::SavedAsReference))
                continue;
            object->AddObjectFlags(QXObjectFlags::SavedAsReference);
            marked.PushBack(entry.id);
        }
    }
    ~ReferenceMarks()
    {
        for (const QXObjectId id : marked) {
            // Looked up again by id, because the object may have been deleted while others were
            // saved.
            if (QXObject* object = context.GetObject(id))
                object->RemoveObjectFlags(QXObjectFlags::SavedAsReference);
        }
    }
    ReferenceMarks(const ReferenceMarks&) = delete;
    ReferenceMarks& operator=(const ReferenceMarks&) = delete;

private:
    QXEngineContext& context;
    JxArray<QXObjectId> marked;
};

/// The name without folder in small letters: some systems tell no more apart.
std::string BareName(const JxString& path)
{
    std::string name = QXFileNameIn(path.CStr());
    std::ranges::transform(name, name.begin(), JxLowerCase);
    return name;
}

/// Each name may have separators of its own.
bool IsSamePath(const JxString& a, const JxString& b)
{
    return SystemPath(a.CStr()) == SystemPath(b.CStr());
}

/// The buffer's packed form when that is smaller.
std::unique_ptr<QXMemoryBufferParser> PackIfSmaller(std::unique_ptr<QXMemoryBufferParser> buffer, int level)
{
    // Without a packed form, or with one of the same size, the buffer stays as it is: 1000 bytes
    // that pack to 1000 are kept unpacked.
    std::unique_ptr<QXMemoryBufferParser> packed = buffer->Pack(buffer->Size(), level);
    return packed != nullptr && packed->Size() < buffer->Size() ? std::move(packed) : std::move(buffer);
}
} // namespace

QXSceneFile::QXSceneFile(QXEngineContext* context) : context(context)
{}

QXSceneFile::~QXSceneFile()
{
    if (context == nullptr)
        return;
    // A file that goes away in the middle of a save must not stay the context's saving file.
    GiveUpSave();
    context->SetSaveMarkers({});
}

/// Ends a save that was begun and never completed, for all who prepared for it.
void QXSceneFile::GiveUpSave()
{
    // The save may belong to another file, or there may be none. After EndSave the context names
    // no file, so a further call does nothing.
    if (context->GetSavingFile() != this)
        return;
    // Answers the PreSave that BeginSave sent to the behaviors; EndSave answers DispatchPreSave.
    context->NotifyAllBehaviors(QXBehaviorMessage::PostSave);
    EndSave();
}

// Leaves includedFiles and lastHeader alone. Files included before BeginSave therefore stay,
// unless an open save of this file had to be given up first; it is EndSave that clears them.
void QXSceneFile::Reset()
{
    highestId = 0;
    entries.clear();
    managerData.Free();
    indicesByClass.Free();
    saveFlags = 0;
    fileName = "";
    indexById.Clear();
    saved.ClearAll();
    referenced.ClearAll();
    pictureFiles.reset();
}

QXResult QXSceneFile::BeginSave(const char* name, std::uint32_t flags)
{
    GiveUpSave();
    Reset();
    context->SetSavingFile(nullptr);
    // Nobody has been told of a save yet, so a null name needs no PostSave.
    if (name == nullptr)
        return QXResults::InvalidFile;
    fileName = name;
    context->SetSavingFile(this);
    context->DispatchPreSave();
    saveFlags = flags;
    holdsSceneOrLevel = false;
    // One list for each class id, so that AppendEntry can use the id itself as the index.
    indicesByClass.Resize(static_cast<int>(QXGetClassIdCount()));

    QXResult result = QXResults::Ok;
    if (IsProgram(name)) {
        JxLogger::Instance()
            .SetContext(QXLogSource, JxLogLevel::Error, __LINE__, "QXFile")
            .Report("Invalid extension choice when saving a Quillmar file, only ZKC, ZKO , ZKW , ZKS are "
                    "allowed");
        result = QXResults::InvalidFile;
    } else if (context->GetStreamWriter()->TestAppend(name) == 0) {
        result = QXResults::CannotWriteToFile;
    }
    // DispatchPreSave has already run and needs its counterpart. The behaviors haven't had their
    // PreSave yet and so get no PostSave either.
    if (result != QXResults::Ok) {
        context->DispatchPostSave();
        context->SetSavingFile(nullptr);
        return result;
    }
    context->NotifyAllBehaviors(QXBehaviorMessage::PreSave);
    return QXResults::Ok;
}

bool QXSceneFile::MayBeSaved(const QXObject& object)
{
    return !object.IsDynamic() && !object.HasObjectFlags(QXObjectFlags::NeverSaved);
}

void QXSceneFile::NoteObject(QXObject* object)
{
    highestId = std::max(highestId, object->GetId());
    holdsSceneOrLevel = holdsSceneOrLevel || QXIsSceneOrLevel(object);
}

// An object must come here once at most, as indexById has a single index for an id. The returned
// reference lasts until the next entry is added, since the vector may move.
QXSceneFileObject& QXSceneFile::AppendEntry(QXObject* object, std::uint32_t flags, bool isReference)
{
    QXSceneFileObject entry;
    entry.id = object->GetId();
    entry.classId = object->ClassId();
    entry.name = object->GetName();
    entry.saveFlags = flags;
    entry.isReference = isReference;
    const int index = static_cast<int>(entries.size());
    entries.push_back(std::move(entry));
    indexById.Insert(object->GetId(), index);
    const int classId = static_cast<int>(object->ClassId());
    // An entry with a class id beyond the table is still saved, but GetIndicesOfClass won't list
    // it.
    if (classId < indicesByClass.Count())
        indicesByClass[classId].PushBack(index);
    return entries.back();
}

void QXSceneFile::AddObjectReference(QXObject* object, std::uint32_t flags)
{
    if (object == nullptr || !MayBeSaved(*object) || saved.TestBit(object->GetId()) ||
        referenced.TestBit(object->GetId()))
        return;
    // Set before PrepareSave, so that objects which lead back to this one end at the test above.
    referenced.SetBit(object->GetId());
    NoteObject(object);
    if (QXObjectDerivesFrom(object, QXClassIds::BeObject))
        object->PrepareSave(this, flags);
    // What it needs may have added it in full meanwhile.
    if (referenced.TestBit(object->GetId()))
        AppendEntry(object, flags, true);
}

void QXSceneFile::AddObject(QXObject* object, std::uint32_t flags)
{
    if (object == nullptr)
        return;
    const QXObjectId id = object->GetId();
    bool isConverted = false;
    if (referenced.TestBit(id)) {
        // The object has been marked as a reference, so a request to save it in full changes
        // nothing.
        if (object->HasObjectFlags(QXObjectFlags::SavedAsReference))
            return;
        // Cleared with or without an entry. If there is none yet, the full entry is made below,
        // and the AddObjectReference that still waits for PrepareSave then finds the bit gone and
        // adds nothing.
        referenced.ClearBit(id);
        // The entry is missing while the object is still being added as a reference.
        const int index = FindFileIndex(id);
        isConverted = index >= 0;
        if (isConverted) {
            // The entry is changed in place, so the object keeps the index it already has.
            entries[static_cast<std::size_t>(index)].isReference = false;
            entries[static_cast<std::size_t>(index)].saveFlags = flags;
        }
    } else if (object->HasObjectFlags(QXObjectFlags::SavedAsReference)) {
        AddObjectReference(object, flags);
        return;
    }
    if (saved.TestBit(id))
        return;
    // Set before the object is examined or prepared. One that may not be saved is thus not looked
    // at again, and a circle, such as A needing B and B needing A, ends at the test above.
    saved.SetBit(id);
    if (!MayBeSaved(*object))
        return;
    NoteObject(object);

    // What an object needs stands before it; what a level holds stands behind it.
    const bool isLevel = QXObjectDerivesFrom(object, QXClassIds::Level);
    if (!isLevel)
        object->PrepareSave(this, flags);
    if (!isConverted)
        AppendEntry(object, flags, false);
    if (isLevel)
        object->PrepareSave(this, flags);
}

QXResult QXSceneFile::AddObjects(QXObjectIdList& list, std::uint32_t flags)
{
    // The ids are copied first because adding runs the PrepareSave of objects, which may move the
    // list's own cursor or change the list.
    JxArray<QXObjectId> ids;
    for (list.Rewind(); !list.AtEnd(); list.Next())
        ids.PushBack(list.CurrentId());
    AddObjectArray(ids.begin(), ids.Count(), flags);
    return QXResults::Ok;
}

void QXSceneFile::AddObjectArray(QXObject* const* objects, int count, std::uint32_t flags)
{
    for (int i = 0; i < count; ++i)
        AddObject(objects[i], flags);
}

void QXSceneFile::AddObjectArray(const QXObjectId* ids, int count, std::uint32_t flags)
{
    // An id that names no object gives null, which AddObject passes over.
    for (int i = 0; i < count; ++i)
        AddObject(context->GetObject(ids[i]), flags);
}

bool QXSceneFile::AddIncludedFile(JxString& name, int pathCategory)
{
    // A negative category means that the name is taken as it stands, without a search.
    const bool isLookedFor = pathCategory >= 0;
    if (name.IsEmpty() ||
        (isLookedFor && context->GetPathManager()->ResolveFileName(name, pathCategory) != QXResults::Ok))
        return false;
    // What was found may be an address, and the sizes of included files are 31-bit numbers.
    JxFile file;
    const bool isOpen = file.Open(name.CStr(), JxFileMode::Read);
    // A file that opens is judged by its size and may have 2147483647 bytes at most. One that
    // doesn't open is refused if it was looked for; a name without a category is still accepted.
    if (isOpen ? file.Size() > std::numeric_limits<std::int32_t>::max() : isLookedFor)
        return false;
    // The file keeps names without their folders, so two of one name would become one.
    const JxStringRef added = QXFileNameIn(name.CStr());
    for (const JxString& included : includedFiles) {
        // Letter case doesn't count, so a/Wood.png and b/wood.PNG clash, and so does a file that
        // is added twice.
        if (added.CompareIgnoringCase(QXFileNameIn(included.CStr())) == 0)
            return false;
    }
    includedFiles.PushBack(name);
    return true;
}

void QXSceneFile::AddMediaFile(const JxString& fileName, int pathCategory, bool isWanted)
{
    JxString name = fileName;
    context->GetPathManager()->ResolveFileName(name, pathCategory);
    // A file that isn't wanted goes in all the same when it is temporary. AddIncludedFile does its
    // work within this condition. When it refuses, the list is searched for the same path, because
    // a file that is already included is no reason for a report.
    if (name.IsEmpty() || (!isWanted && !context->GetPathManager()->IsTemporary(name.CStr())) ||
        AddIncludedFile(name, pathCategory) ||
        std::ranges::any_of(includedFiles, [&](const JxString& file) { return IsSamePath(file, name); }))
        return;
    JxString report;
    report.PrintFormatted("The file %s can not be included", fileName.CStr());
    context->OutputToConsole(report.CStr(), true);
}

bool QXSceneFile::CanReferToPicture(const JxString& fileName)
{
    if (context->GetPathManager()->IsTemporary(fileName.CStr()))
        return false;
    // The list is made at the first question and kept until Reset, so media objects added after
    // that aren't in it.
    if (!pictureFiles.has_value())
        ListPictureFiles();
    const auto found = pictureFiles->find(BareName(fileName));
    // The picture can be referred to when no listed one bears its bare name, or when the listed
    // one is the same file.
    return found == pictureFiles->end() || IsSamePath(found->second, fileName);
}

void QXSceneFile::ListPictureFiles()
{
    pictureFiles.emplace();
    for (const QXSceneFileObject& entry : entries) {
        const auto* const media = dynamic_cast<const QXMediaObject*>(context->GetObject(entry.id));
        if (media == nullptr || entry.isReference)
            continue;
        for (JxString& name : media->GetPictureFiles()) {
            if (context->GetPathManager()->ResolveFileName(name, QXPathManager::BitmapPaths) != QXResults::Ok)
                continue;
            // The bare name is the key, so a/Wood.png goes under wood.png, and the first path
            // found is kept when the same one comes again.
            const auto [place, isNew] = pictureFiles->try_emplace(BareName(name), name);
            if (!isNew && !IsSamePath(place->second, name))
                place->second = "";
        }
    }
}

int QXSceneFile::FindFileIndex(QXObjectId id) const
{
    const int* index = indexById.FindValue(id);
    return index != nullptr ? *index : -1;
}

const QXSceneFileObject* QXSceneFile::GetEntry(int fileIndex) const
{
    const bool known = fileIndex >= 0 && fileIndex < GetEntryCount();
    // The pointer lasts until the table grows or is emptied.
    return known ? &entries[static_cast<std::size_t>(fileIndex)] : nullptr;
}

const QXSceneFileObject* QXSceneFile::FindSavedEntry(QXObjectId savedId) const
{
    // Goes through the entries themselves and so doesn't depend on indexById being filled.
    for (const QXSceneFileObject& entry : entries) {
        if (entry.id == savedId)
            return &entry;
    }
    return nullptr;
}

int QXSceneFile::GetEntryCount() const
{
    return static_cast<int>(entries.size());
}

const JxArray<int>& QXSceneFile::GetIndicesOfClass(QXClassId id) const
{
    static const JxArray<int> none;
    // A class id beyond the table gets the shared empty array, so callers can loop over the result
    // without a test.
    return id < static_cast<QXClassId>(indicesByClass.Count()) ? indicesByClass[static_cast<int>(id)] : none;
}

int QXSceneFile::TranslateManagerInts(const QXGuid& manager, const std::int32_t* table, int tableSize)
{
    int count = 0;
    for (const QXSceneFileObject& entry : entries) {
        // An entry can be without a chunk, for instance when its object threw an exception in
        // SaveObjects. The chunks in managerData are not visited.
        if (entry.chunk != nullptr)
            count += entry.chunk->TranslateManagerInts(manager, table, tableSize);
    }
    return count;
}

JxBitSet QXSceneFile::FindManagerInts(const QXGuid& manager, int end) const
{
    JxBitSet found;
    for (const QXSceneFileObject& entry : entries) {
        if (entry.chunk != nullptr)
            entry.chunk->FindManagerInts(manager, end, found);
    }
    return found;
}

bool QXSceneFile::HoldsGuid(const QXGuid& guid) const
{
    const std::uint32_t halves[] = {guid.first, guid.second};
    return std::ranges::any_of(entries, [&halves](const QXSceneFileObject& entry) {
        if (entry.chunk == nullptr || entry.chunk->Words() == nullptr)
            return false;
        // The two halves are searched for as neighbors among the raw words, whatever those words
        // mean. This finds GUIDs that no position list names, such as the type of a parameter.
        const std::span data(entry.chunk->Words() + 1,
                             static_cast<std::size_t>(entry.chunk->PayloadSize()) / sizeof(std::uint32_t));
        return !std::ranges::search(data, halves).empty();
    });
}

QXResult QXSceneFile::CompleteSave()
{
    const QXObjectHold hold(context); // so that no entry's id names another object
    const QXResult result = CollectStates() ? WriteFile() : +QXResults::Canceled;
    // Also runs after a cancelled or failed save. It isn't GiveUpSave, because CollectStates has
    // already sent PostSave to the behaviors.
    EndSave();
    return result;
}

/// False when a callback has cleared all. The ids of the entries name strangers then.
bool QXSceneFile::CollectStates()
{
    // The number of clears is compared, not the objects, so a clear is noticed even when new
    // objects have taken over the old ids.
    const int clears = context->GetObjectManager()->GetClearCount();
    const auto isCleared = [&] { return context->GetObjectManager()->GetClearCount() != clears; };
    // While the marks are set, AddObject keeps these entries as references, even if an object that
    // is saving itself adds them again. They come off when this method returns.
    const ReferenceMarks references(*context, entries);
    TellOfScripts();
    SaveObjects();
    context->NotifyAllBehaviors(QXBehaviorMessage::PostSave);
    if (isCleared())
        return false;
    // Stands after SaveObjects because it searches the finished chunks, and before SaveManagers
    // because the managers go by the marks.
    const SavedTypeMarks types(*this);
    SaveManagers();
    if (isCleared())
        return false;
    QXGetPluginManager()->CollectFileDependencies(this);
    return true;
}

void QXSceneFile::EndSave()
{
    Reset();
    includedFiles.Clear();
    context->SetSaveMarkers({});
    // GetSavingFile still gives this file during the call, though its table is already empty.
    context->DispatchPostSave();
    context->SetSavingFile(nullptr);
}

void QXSceneFile::TellOfScripts()
{
    if (context->GetInterfaceCallback() == nullptr)
        return;
    JxArray<QXObjectId> scripts;
    for (const QXSceneFileObject& entry : entries) {
        const QXBehavior* behavior = QXCastToBehavior(context->GetObject(entry.id));
        if (behavior != nullptr && (behavior->GetFlagWord() & QXBehaviorFlags::Script) != 0 &&
            behavior->GetExtraChunk() == nullptr)
            scripts.PushBack(entry.id);
    }
    // The array lives until this method returns, so a receiver must not keep its address.
    context->SendInterfaceMessage(SavingScripts, reinterpret_cast<std::intptr_t>(&scripts));
}

// Objects may add others while they save themselves, so the table is walked by index.
void QXSceneFile::SaveObjects()
{
    for (std::size_t i = 0; i < entries.size(); ++i) {
        if (QXObject* object = context->GetObject(entries[i].id)) {
            try {
                // SaveState may make the table grow and move, so no reference to an entry is held
                // across it. Entries added meanwhile get their turn in this same loop.
                std::unique_ptr<QXChunk> chunk = object->SaveState(this, entries[i].saveFlags);
                if (chunk != nullptr)
                    chunk->Finish();
                entries[i].chunk = std::move(chunk);
            } catch (...) {
                // One failing object doesn't stop the save; its entry merely stays without a
                // chunk.
                JxString report = "Save Error:";
                report.AppendText(object->GetName());
                context->OutputToConsole(report.CStr(), true);
            }
        }
        // The total can rise from one message to the next, as objects add others.
        context->SendInterfaceMessage(SavingProgress, static_cast<std::intptr_t>(i),
                                      static_cast<std::intptr_t>(entries.size()));
    }
}

void QXSceneFile::SaveManagers()
{
    for (int i = 0; i < context->GetManagerCount(); ++i) {
        QXBaseManager* manager = context->GetManagerByIndex(i);
        try {
            // A manager that returns null has nothing to store and gets no place in managerData.
            // One that throws is reported, and the rest still have their turn.
            if (std::unique_ptr<QXChunk> chunk = manager->SaveData(this))
                managerData.PushBack({manager->GetGuid(), std::move(chunk)});
        } catch (...) {
            context->ConsolePrintf("[%s] Error : SaveData", manager->GetName());
        }
    }
}

QXResult QXSceneFile::WriteFile()
{
    const int writeMode = context->GetFileWriteMode();
    const QXSceneFileSizes sizes = QXMeasureSceneFile(entries, managerData, pluginDependencies);
    // Sizes are checked and both buffers built before the stream is opened, so a lack of memory is
    // noticed while the target is not yet being written.
    if (!sizes.FitFile())
        return QXResults::OutOfMemory;

    QXSceneFileHeader header;
    header.writeMode = static_cast<std::uint32_t>(writeMode);
    header.dataSize = static_cast<std::uint32_t>(sizes.data);
    header.managerCount = static_cast<std::uint32_t>(managerData.Count());
    header.objectCount = static_cast<std::uint32_t>(entries.size());
    header.highestId = highestId;
    header.productVersion = context->GetProductVersion();
    header.productBuild = context->GetProductBuild();
    header.headerSize = static_cast<std::uint32_t>(sizes.header);

    std::unique_ptr<QXMemoryBufferParser> list =
        QXBuildHeaderBuffer(sizes, entries, pluginDependencies, includedFiles.Count());
    std::unique_ptr<QXMemoryBufferParser> data =
        list != nullptr ? QXBuildDataBuffer(sizes, entries, managerData) : nullptr;
    if (data == nullptr)
        return QXResults::OutOfMemory;
    // Either bit of Packs is enough. PackIfSmaller decides for each buffer by itself, so one may
    // end up packed and the other not.
    if ((writeMode & Packs) != 0) {
        list = PackIfSmaller(std::move(list), context->GetCompressionLevel());
        data = PackIfSmaller(std::move(data), context->GetCompressionLevel());
    }
    header.headerStoredSize = static_cast<std::uint32_t>(list->Size());
    header.dataStoredSize = static_cast<std::uint32_t>(data->Size());
    // The checksum covers the data in its stored form and so has to wait until packing is settled.
    // It starts at the current position, hence the return to 0.
    data->Seek(0);
    header.checksum = data->Checksum(data->Size(), 0);
    lastHeader = header;

    context->SetLastSavedFile(fileName.CStr());
    QXStreamWriter& stream = *context->GetStreamWriter();
    if (stream.Open(fileName.CStr()) == 0)
        return QXResults::CannotWriteToFile;
    std::uint8_t head[QXSceneFileHeader::Size];
    header.Write(head);
    // The file holds the header, the list of entries, the data and then the included files, in
    // this order. A failed write keeps those behind it from being tried.
    bool complete =
        stream.Write(head, sizeof(head)) != 0 && list->WriteToStream(stream) && data->WriteToStream(stream);
    // Both buffers are written by now; freeing them makes room before the thumbnail is made and
    // the included files are read.
    list.reset();
    data.reset();

    JxString thumbnail;
    // A thumbnail that can't be made is left out and doesn't fail the save. One that is made goes
    // behind the other included files and leaves the list again with EndSave.
    if (complete && context->SavesThumbnail() && (writeMode & WithoutThumbnail) == 0 &&
        QXMakeThumbnail(*context, thumbnail))
        includedFiles.PushBack(thumbnail);
    for (int i = 0; complete && i < includedFiles.Count(); ++i)
        complete = QXWriteIncludedFile(stream, includedFiles[i]);
    // The stream is closed in either case and learns whether the file is whole. A failure in any
    // part, an included file among them, comes back as NotEnoughDiskPlace, whatever its cause.
    return stream.Close(complete) ? +QXResults::Ok : +QXResults::NotEnoughDiskPlace;
}
