/*
 * Saves and loads the state of a scene: its level, entries, flags and environment. SaveState
 * writes each section field by field, and LoadState reads the fields back in the same order.
 * Entries come in two layouts: runs of ids, chunks and flags go through LoadEntries, while object
 * version 0 has one chunk per entry and goes through LoadOldEntries. Both hand their entries to
 * FileEntry, which keys an entry by its object's id and marks the object as being in the scene.
 */
#include "behavior/scenes/QXScene.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehavior.h"

#include <utility>

namespace {
constexpr std::uint32_t EntriesSection = 0x20000;
constexpr std::uint32_t FlagsSection = 0x40000;
constexpr std::uint32_t EnvironmentSection = 0x80000;

constexpr std::uint32_t LoadedSceneFlag = 0x1; // cleared whenever the scene loads

/// Until this object version, entry flags had other bits.
constexpr int LastOldFlagsVersion = 7;
/// Files of earlier builds knew no exponential fog.
constexpr std::uint32_t FirstExponentialFogBuild = 0x2010000;

namespace Old // layouts of object version 0
{
constexpr std::uint32_t EntrySection = 0xFF;
constexpr std::uint32_t LevelSection = 0x8000;
constexpr std::uint32_t EntriesSection = 0x10000;
constexpr std::uint32_t ShortFlags = 0x02;
} // namespace Old

// The Active bit keeps its place, and 0x02 becomes ResetOnActivation. Bit 0x01 chooses between the
// two start flags, so even 0 yields one of them. Old 0x03 gives ResetOnActivation with
// ActivateAtStart; 0x02 gives ResetOnActivation with DeactivateAtStart.
std::uint32_t ConvertOldFlags(std::uint32_t old)
{
    std::uint32_t flags = old & QXSceneEntryFlags::Active;
    if ((old & 0x02) != 0)
        flags |= QXSceneEntryFlags::ResetOnActivation;
    return flags |
           ((old & 0x01) != 0 ? +QXSceneEntryFlags::ActivateAtStart : +QXSceneEntryFlags::DeactivateAtStart);
}
} // namespace

void QXScene::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    QXBeObject::PrepareSave(file, flags);
    DropMissingEntries();
    for (int i = 0; i < entries.Count(); ++i) {
        QXObject* member = GetContext()->GetObject(entries.begin()[i].key);
        const QXBehavior* behavior = QXCastToBehavior(member);
        // Levels, and behaviors whose owner is a level, aren't added to the file here. SaveState
        // doesn't make this distinction and still writes their entries.
        const bool ofLevel =
            behavior != nullptr && QXObjectDerivesFrom(behavior->FindOwnerObject(), QXClassIds::Level);
        if (!ofLevel && !QXObjectDerivesFrom(member, QXClassIds::Level))
            file->AddObject(member, ~0u);
    }
}

std::unique_ptr<QXChunk> QXScene::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(QXBeObject::SaveState(file, flags), QXClassIds::Scene, file);

    chunk->BeginSection(EntriesSection);
    chunk->PutObject(GetContext()->GetObject(level));
    // The loop below dereferences each member without a null test, so entries without an object
    // must be gone by then.
    DropMissingEntries();
    // Points into entries, which therefore mustn't change until the flags are written.
    JxArray<const QXSceneEntry*> kept;
    for (const auto& entry : entries) {
        const QXObject* member = GetContext()->GetObject(entry.key);
        if (!member->IsDynamic() && !member->HasObjectFlags(QXObjectFlags::InterfaceObject))
            kept.PushBack(&entry.value);
    }
    // Entries are stored by column: 3 kept entries give the count 3, then 3 ids, 6 chunk slots and
    // 3 flag words. With none, the count 0 stands alone and LoadEntries fetches no runs.
    chunk->PutInt(kept.Count());
    if (!kept.IsEmpty()) {
        chunk->BeginIdRun(kept.Count());
        for (const QXSceneEntry* entry : kept)
            chunk->PutRunObject(GetContext()->GetObject(entry->objectId));
        chunk->BeginNestedChunkRun(2 * kept.Count());
        for (const QXSceneEntry* entry : kept) {
            chunk->PutRunNestedChunk(entry->initialState.get());
            // Nothing is kept in the second slot, but LoadEntries fetches two per entry, so it has
            // to be written.
            chunk->PutRunNestedChunk(nullptr);
        }
        for (const QXSceneEntry* entry : kept)
            chunk->PutDword(entry->flags);
    }

    chunk->BeginSection(FlagsSection);
    chunk->PutDword(sceneFlags);

    chunk->BeginSection(EnvironmentSection);
    chunk->PutDword(backgroundColor);
    chunk->PutDword(ambientLightColor);
    chunk->PutDword(static_cast<std::uint32_t>(fogMode));
    chunk->PutDword(fogColor);
    chunk->PutFloat(fogStart);
    chunk->PutFloat(fogEnd);
    chunk->PutFloat(fogDensity);
    chunk->PutObject(GetBackgroundTexture());
    chunk->PutObject(GetStartingCamera());
    chunk->Finish();
    return chunk;
}

QXResult QXScene::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    chunk->BeginReading();
    sceneFlags &= ~LoadedSceneFlag;
    QXBeObject::LoadState(chunk, file);
    // For version 0 only the level and the entries are read; flags and environment keep their
    // present values. A section that isn't found likewise leaves its fields alone.
    if (chunk->ObjectVersion() > 0) {
        if (chunk->FindSection(EntriesSection))
            LoadEntries(*chunk);
        if (chunk->FindSection(FlagsSection))
            sceneFlags = chunk->FetchDword();
        if (chunk->FindSection(EnvironmentSection))
            LoadEnvironment(*chunk, file);
    } else {
        if (chunk->FindSection(Old::LevelSection))
            level = chunk->FetchObjectId();
        if (chunk->FindSection(Old::EntriesSection))
            LoadOldEntries(*chunk);
    }
    // The scene's own scripts need entries too; those that already have one keep it.
    for (int i = 0; i < GetScriptCount(); ++i) {
        QXBehavior* script = GetScript(i);
        if (script != nullptr && FindEntry(script) == nullptr)
            AddEntry(script);
    }
    return chunk->LoadResult();
}

void QXScene::FileEntry(QXSceneEntry&& entry)
{
    QXObject* member = GetContext()->GetObject(entry.objectId);
    // An entry whose object isn't a scene object is dropped without an error.
    if (!QXObjectDerivesFrom(member, QXClassIds::SceneObject))
        return;
    entries.Insert(member->GetId(), std::move(entry));
    static_cast<QXSceneObject*>(member)->MarkInScene(this);
}

void QXScene::LoadEntries(QXChunk& chunk)
{
    level = chunk.FetchObjectId();
    const int count = chunk.FetchCount();
    JxArray<QXSceneEntry> loaded;
    loaded.Resize(count);
    if (count > 0) {
        const JxArray<QXObjectId>& members = chunk.FetchIdArray();
        // Bounded by both counts: with count 3 and 2 ids, the third entry keeps its default id.
        for (int i = 0; i < count && i < members.Count(); ++i)
            loaded[i].objectId = members[i];
        chunk.FetchInt(); // of the run of chunks; each entry has two
        for (QXSceneEntry& entry : loaded) {
            entry.initialState = chunk.FetchNestedChunk();
            chunk.FetchNestedChunk(true);
        }
        // The flags follow the chunks of all entries, so the entries are gathered in loaded and
        // filed only when complete. Words up to version 7 are converted; from version 8 on they
        // are taken as they are.
        for (QXSceneEntry& entry : loaded) {
            const std::uint32_t flags = chunk.FetchDword();
            entry.flags = chunk.ObjectVersion() > LastOldFlagsVersion ? flags : ConvertOldFlags(flags);
        }
    }
    for (QXSceneEntry& entry : loaded)
        FileEntry(std::move(entry));
    QXObject* owner = GetContext()->GetObject(level);
    if (QXObjectDerivesFrom(owner, QXClassIds::Level))
        InsertObject(static_cast<QXSceneObject*>(owner), true);
}

void QXScene::LoadEnvironment(QXChunk& chunk, QXSceneFile* file)
{
    backgroundColor = chunk.FetchDword();
    ambientLightColor = chunk.FetchDword();
    fogMode = static_cast<QXFogMode>(chunk.FetchDword());
    fogColor = chunk.FetchDword();
    fogStart = chunk.FetchFloat();
    fogEnd = chunk.FetchFloat();
    fogDensity = chunk.FetchFloat();
    backgroundTexture = chunk.FetchObjectId();
    startingCamera = chunk.FetchObjectId();
    // A state loaded without a file keeps its fog mode. In a file of build 0x2000000 either
    // exponential mode becomes Linear; build 0x2010000 itself keeps it.
    if (file != nullptr && file->GetProductBuild() < FirstExponentialFogBuild &&
        (fogMode == QXFogMode::Exponential || fogMode == QXFogMode::ExponentialSquared))
        fogMode = QXFogMode::Linear;
}

void QXScene::LoadOldEntries(QXChunk& chunk)
{
    for (int count = chunk.FetchCount(); count > 0; --count) {
        const std::unique_ptr<QXChunk> stored = chunk.FetchNestedChunk();
        if (stored == nullptr)
            continue;
        QXSceneEntry entry;
        entry.ReadFromChunk(*stored);
        FileEntry(std::move(entry));
    }
}

void QXSceneEntry::ReadFromChunk(QXChunk& chunk)
{
    chunk.BeginReading();
    if (!chunk.FindSection(Old::EntrySection))
        return;
    objectId = chunk.FetchObjectId();
    initialState = chunk.FetchNestedChunk();
    chunk.FetchNestedChunk(true);
    // Fetched before ShortFlags is looked up, because finding a section moves the reading
    // position. That section is only a marker: when present, just the low 16 bits count, so
    // 0x12340003 becomes 0x0003.
    std::uint32_t word = chunk.FetchDword();
    if (chunk.FindSection(Old::ShortFlags))
        word &= 0xFFFF;
    flags = ConvertOldFlags(word);
}
