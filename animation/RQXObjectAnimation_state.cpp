/*
 * Turns an object animation into a chunk and back: root offset, flag word, entity, merge sources
 * and the controllers with their keys. PrepareSave puts the sources into the file, then SaveState
 * writes either the controllers or a reference to the animation that saved them. LoadState chooses
 * a reader by the chunk's version and by the section it finds, so that older layouts load too.
 * Values carry no labels inside a section, so each reader must fetch them in the order in which
 * they were written. Named controllers lie in a section of their own.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "animation/RQXKeyedAnimation.h"
#include "animation/RQXObjectAnimation.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxPackedNormal.h"

#include <algorithm>
#include <cstring>

namespace {
using Channel = QXControllerChannel;
using Flags = QXObjectAnimationFlags;
using Type = QXControllerType;

struct Sections
{
    enum : std::uint32_t
    {
        Shared = 0x2000000, ///< refers to the animation that saved the controllers
        Whole = 0x4000000,
        NamedControllers = 0x8000000,

        // Of older chunks, which had linear keys only.
        OldWhole = 0x1000,
        OldPackedNormals = 0x1000000,
        OldNormals = 0x800000,
    };
};

/// Sections of the oldest chunks: one for each item.
struct OldestSections
{
    enum : std::uint32_t
    {
        RootOffset = 0x1000,
        Length = 0x2000,
        PositionKeys = 0x4000,
        RotationKeys = 0x8000,
        ScaleKeys = 0x20000,
        FlagWord = 0x40000,
        Entity = 0x80000,
        Sources = 0x100000,
        MorphKeys = 0x200000,
    };
};

// Without a file, SaveState adds its own section only if one of these 28 low bits is set.
constexpr std::uint32_t AnySaveFlag = 0x0FFFFFFF;
constexpr int ReservedWords = 4; // behind the root offset

/// The type id, the number of words and the keys as the controller writes them.
void PutController(QXChunk& chunk, const QXAnimController& controller)
{
    // Called without a buffer, WriteKeys serves to tell the size in bytes: 40 bytes make 10 words.
    // The division drops a remainder, so keys must fill whole words.
    const int words = static_cast<int>(controller.WriteKeys(nullptr) / 4);
    chunk.PutDword(controller.GetType());
    chunk.PutInt(words);
    controller.WriteKeys(chunk.ReserveWords(words));
    chunk.SkipWords(words);
}

/// The number of words and the keys, which are skipped when there is no controller for them.
void FetchKeys(QXChunk& chunk, QXAnimController* controller)
{
    const int words = chunk.FetchCount();
    if (controller != nullptr && words > 0 &&
        controller->ReadKeys(chunk.ReadAddress(), std::int64_t{4} * words) == 0)
        chunk.MarkDamaged();
    // Goes by the stated number even if ReadKeys failed, so that the next controller is found
    // where it begins.
    chunk.SkipWords(words);
}

bool HasChunk(const QXSceneFile& file, const QXObject& object)
{
    const QXSceneFileObject* const entry = file.GetEntry(file.FindFileIndex(object.GetId()));
    return entry != nullptr && entry->chunk != nullptr;
}

// Older chunks

struct OldScaleAxisKey
{
    // Records are copied from the chunk as raw bytes, so the members' order and sizes are the
    // stored layout and mustn't change.
    float time;
    std::uint32_t reserved;
    JxQuat scaleAxis;
};

// Has the member names of JxPackedNormal, so that FetchOldNormals can read both kinds.
struct OldNormal
{
    std::uint32_t elevation; // the low halves count
    std::uint32_t azimuth;
};

/// The size of all records in bytes, their number, the records.
template <class Record>
JxArray<Record> FetchOldRecords(QXChunk& chunk)
{
    constexpr int recordWords = sizeof(Record) / 4;
    const int size = std::max(chunk.FetchInt(), 0);
    const int stated = chunk.FetchInt();
    // Rounds up to whole words: 50 bytes take 13.
    const int words = size / 4 + (size % 4 != 0);
    JxArray<Record> records;
    // The stated number is held to what really fits. With 13 words and records of 4 words, a
    // stated 5 becomes 3; if the chunk has just 6 words left, it becomes 1.
    records.Resize(std::clamp(stated, 0, std::min(words, chunk.WordsLeft()) / recordWords));
    chunk.FetchRawBytes(records.Count() * 4 * recordWords, records.begin());
    // Moves past the rest of the block, 13 - 3 * 4 = 1 word in that example, so that the next
    // block is read from its beginning.
    chunk.SkipWords(words - records.Count() * recordWords);
    return records;
}

template <class Key>
void FetchOldKeys(QXChunk& chunk, QXAnimControllerSet& controllers, std::uint32_t type)
{
    const JxArray<Key> keys = FetchOldRecords<Key>(chunk);
    QXAnimController* const controller = keys.IsEmpty() ? nullptr : controllers.CreateController(type);
    for (const Key& key : keys)
        controller->InsertKey(&key);
}

void FetchOldScaleAxisKeys(QXChunk& chunk, QXAnimControllerSet& controllers)
{
    const JxArray<OldScaleAxisKey> keys = FetchOldRecords<OldScaleAxisKey>(chunk);
    QXAnimController* const controller =
        keys.IsEmpty() ? nullptr : controllers.CreateController(Type::LinearScaleAxis);
    for (const OldScaleAxisKey& old : keys) {
        const QXQuatKey key(old.time, old.scaleAxis);
        controller->InsertKey(&key);
    }
}

/// For each key its time, the size of its vertices in bytes and the vertices.
void FetchOldMorphKeys(QXChunk& chunk, QXAnimControllerSet& controllers, int keyCount, int vertexCount)
{
    if (keyCount <= 0)
        return;
    auto* const morph = static_cast<QXMorphController*>(controllers.CreateController(Type::Morph));
    morph->SetVertexCount(vertexCount);
    for (int i = 0; i < keyCount; ++i) {
        const float time = chunk.FetchFloat();
        std::unique_ptr<std::uint8_t[]> vertices;
        // Each vertex needs 12 bytes: for 10 vertices a block of 110 bytes holds 9 and the key is
        // refused, while one of 130 passes and its last 10 bytes aren't used.
        const int size = chunk.FetchBlock(vertices);
        // Keys that lack vertices would take more memory than the chunk has.
        if (size / static_cast<int>(sizeof(JxVec3)) < vertexCount) {
            chunk.MarkDamaged();
            continue;
        }
        QXMorphKey key(time, vertexCount, false);
        if (vertexCount > 0)
            std::memcpy(key.GetPositions(), vertices.get(), vertexCount * sizeof(JxVec3));
        morph->InsertMorphKey(&key, false);
    }
    // If each key was refused, the controller made above would stay without keys.
    if (morph->GetKeyCount() == 0)
        controllers.DropController(Channel::Morph);
}

/// For each key the size of its normals in bytes and the normals.
template <class Normal>
void FetchOldNormals(QXChunk& chunk, QXMorphController& morph)
{
    for (int i = 0; i < morph.GetKeyCount(); ++i) {
        std::unique_ptr<std::uint8_t[]> bytes;
        const int count = chunk.FetchBlock(bytes) / static_cast<int>(sizeof(Normal));
        if (count == 0)
            continue;
        QXMorphKey& key = *morph.FetchKey(i);
        key.CreateNormals();
        // Ends with the shorter of the two: for 10 vertices, a block of 12 normals gives 10 and
        // one of 8 gives 8.
        for (int k = 0; k < std::min(count, key.GetVertexCount()); ++k) {
            Normal normal;
            std::memcpy(&normal, bytes.get() + k * sizeof(normal), sizeof(normal));
            key.GetNormals()[k] = {static_cast<std::uint16_t>(normal.elevation),
                                   static_cast<std::uint16_t>(normal.azimuth)};
        }
    }
}
} // namespace

// Saving

/// Who blends two others has no keys of its own.
void RQXObjectAnimation::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    QXObjectAnimation::PrepareSave(file, flags);
    file->AddObject(sourceA, flags);
    file->AddObject(sourceB, flags);
}

std::unique_ptr<QXChunk> RQXObjectAnimation::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = QXObjectAnimation::SaveState(file, flags);
    // Neither a file nor a flag asks for what this class adds, so the base state is the whole
    // result.
    if (file == nullptr && (flags & AnySaveFlag) == 0)
        return base;
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::ObjectAnimation, file);

    // The first to be saved of those who share the controllers saves them.
    const QXObjectAnimation* const owner = controllers->GetOwner();
    // Suppose A and B share controllers and A is saved first. A finds no other owner with a chunk,
    // becomes the owner and writes a whole section. B then finds A as the owner, and once A's
    // chunk is in the file, B writes just the reference. Without a file there is no chunk to look
    // for, and ShouldReference decides.
    const bool refers = owner != nullptr && owner != this && chunk->ShouldReference(owner) &&
                        (file == nullptr || HasChunk(*file, *owner));
    if (!refers && file != nullptr)
        controllers->SetOwner(this);

    if (keyedAnimation != nullptr)
        keyedAnimation->FindRootEntity();
    chunk->BeginSection(refers ? Sections::Shared : Sections::Whole);
    if (refers)
        chunk->PutObject(owner);
    chunk->PutVec3(IsRoot() ? keyedAnimation->QueryRootOffset() : JxZeroVec3);
    for (int i = 0; i < ReservedWords; ++i)
        chunk->PutFloat(0.0f);
    // Must stand before the merge data: LoadMerging relies on the flags already loaded to tell
    // whether that data follows.
    chunk->PutDword(flagWord);
    chunk->PutObject(entity);
    // A reference has no length, since that belongs to the controllers; LoadShared doesn't expect
    // one.
    if (!refers)
        chunk->PutFloat(QueryLength());
    if (IsMerged()) {
        chunk->PutFloat(mergeFactor);
        chunk->PutObject(sourceA);
        chunk->PutObject(sourceB);
    }
    if (!refers) {
        SaveControllers(*chunk);
        if (CountNamedControllers() > 0)
            SaveNamedControllers(*chunk);
    }
    chunk->Finish();
    return chunk;
}

void RQXObjectAnimation::SaveControllers(QXChunk& chunk) const
{
    for (const std::uint32_t channel :
         {Channel::Position, Channel::Rotation, Channel::Scale, Channel::ScaleAxis, Channel::Morph}) {
        if (const QXAnimController* const controller = controllers->GetController(channel))
            PutController(chunk, *controller);
    }
    // Type 0 ends the list; LoadWhole reads on until it meets it.
    chunk.PutInt(0);
}

void RQXObjectAnimation::SaveNamedControllers(QXChunk& chunk) const
{
    chunk.BeginSection(Sections::NamedControllers);
    chunk.PutInt(CountNamedControllers());
    for (const QXNamedController& entry : controllers->GetNamedControllers()) {
        chunk.PutText(entry.name.CStr());
        if (entry.controller != nullptr) {
            PutController(chunk, *entry.controller);
        } else {
            chunk.PutInt(0);
            chunk.PutInt(0);
        }
    }
}

// Loading

/// The vertices at the first key.
static JxArray<JxVec3> FirstShapeOf(QXMorphController* controller)
{
    JxArray<JxVec3> positions;
    if (controller == nullptr || controller->GetKeyCount() == 0)
        return positions;
    const QXMorphKey& key = *controller->FetchKey(0);
    // A copy, because loading may clear the controller that holds these positions.
    positions.Resize(key.GetVertexCount());
    std::copy_n(key.GetPositions(), key.GetVertexCount(), positions.begin());
    return positions;
}

QXResult RQXObjectAnimation::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObjectAnimation::LoadState(chunk, file);
    // Taken before the controllers are replaced; BringFromState needs the old shape next to the
    // new keys.
    const JxArray<JxVec3> replaced = FirstShapeOf(FetchMorphController());
    Reset();
    if (keyedAnimation != nullptr)
        lastStep = keyedAnimation->QueryStep(); // its own state may have been loaded already
    // Otherwise a chunk without an offset would bring back the one of an earlier load.
    loadedRootOffset = JxZeroVec3;
    // The version has to be asked first, since section ids mean different things: 0x1000 is the
    // root offset in the oldest chunks and the whole state in the later old ones.
    if (chunk->ObjectVersion() == 0)
        LoadOldest(*chunk);
    else if (chunk->FindSection(Sections::Shared))
        LoadShared(*chunk);
    else if (chunk->FindSection(Sections::Whole))
        LoadWhole(*chunk);
    else
        LoadOldWhole(*chunk);
    // Comes after the other readers, since LoadWhole, LoadOldWhole and LoadOldest clear the
    // controllers before they fill them.
    if (chunk->FindSection(Sections::NamedControllers))
        LoadNamedControllers(*chunk);

    if (file == nullptr && FetchMorphController() != nullptr && entity != nullptr &&
        entity->GetActiveMesh() != nullptr)
        static_cast<const RQXMesh*>(entity->GetActiveMesh())
            ->BringFromState(*FetchMorphController(), replaced);

    if (loadedRootOffset != JxZeroVec3)
        SetAppData(&loadedRootOffset);
    else
        TakeLoadedRootOffset();
    // Damaged keys don't stop the loading: the rest is read, and the chunk's result tells how it
    // went.
    return chunk->LoadResult();
}

RQXObjectAnimation* RQXObjectAnimation::FetchAnimation(QXChunk& chunk) const
{
    return QXCastObject<RQXObjectAnimation>(chunk.FetchObject(GetContext()), QXClassIds::ObjectAnimation);
}

void RQXObjectAnimation::LoadRootOffset(QXChunk& chunk)
{
    // Seven words in all: three of the offset and the four reserved ones that SaveState fills with
    // zeros.
    chunk.FetchVec3(loadedRootOffset);
    chunk.SkipWords(ReservedWords);
}

void RQXObjectAnimation::LoadFlagsAndEntity(QXChunk& chunk)
{
    flagWord = chunk.FetchDword();
    entity = QXCastObject<RQX3dEntity>(chunk.FetchObject(GetContext()), QXClassIds::Entity3d);
}

void RQXObjectAnimation::LoadMerging(QXChunk& chunk)
{
    if (!IsMerged())
        return;
    mergeFactor = chunk.FetchFloat();
    LoadSources(chunk);
}

void RQXObjectAnimation::LoadSources(QXChunk& chunk)
{
    // Fetched in a statement of its own, since C++ doesn't fix the order in which arguments are
    // evaluated; with both calls in one list the sources could change places.
    RQXObjectAnimation* const a = FetchAnimation(chunk);
    SetSources(a, FetchAnimation(chunk));
}

void RQXObjectAnimation::LoadShared(QXChunk& chunk)
{
    RQXObjectAnimation* const owner = FetchAnimation(chunk);
    // The reference stands first, and what follows is read even if it led to no animation: flags,
    // entity and sources are this animation's own.
    LoadRootOffset(chunk);
    LoadFlagsAndEntity(chunk);
    LoadMerging(chunk);
    // Without the owner the present controllers are the best there is.
    if (owner == nullptr)
        return;
    // Those that the owner only borrows now aren't the ones that were shared.
    if (owner->BorrowsControllers())
        owner->UnshareControllers();
    ShareControllers(owner);
}

/// Those who borrow the controllers from this animation see the loaded ones.
void RQXObjectAnimation::EmptyControllers()
{
    // Without this, Clear would empty the controllers of the animation they are borrowed from.
    if (BorrowsControllers())
        ShareControllers(nullptr);
    controllers->Clear();
}

void RQXObjectAnimation::LoadWhole(QXChunk& chunk)
{
    EmptyControllers();
    LoadRootOffset(chunk);
    LoadFlagsAndEntity(chunk);
    controllers->SetLength(chunk.FetchFloat());
    LoadMerging(chunk);
    // A type for which MakeController gives no controller costs just its own keys: FetchKeys skips
    // them and the loop goes on to the next type.
    for (std::uint32_t type = chunk.FetchDword(); type != 0; type = chunk.FetchDword())
        FetchKeys(chunk, MakeController(type));
}

void RQXObjectAnimation::LoadNamedControllers(QXChunk& chunk)
{
    constexpr int leastWords = 3;
    const int count = chunk.FetchCount(leastWords);
    for (int i = 0; i < count; ++i) {
        const JxString name = chunk.FetchTextValue();
        const std::uint32_t type = chunk.FetchDword();
        FetchKeys(chunk, MakeController(type, name.CStr()));
    }
}

void RQXObjectAnimation::LoadOldWhole(QXChunk& chunk)
{
    if (chunk.FindSection(Sections::OldWhole)) {
        constexpr int leastKeyWords = 2;
        EmptyControllers();
        LoadRootOffset(chunk);
        const int vertexCount = std::max(chunk.FetchInt(), 0);
        const int keyCount = chunk.FetchCount(leastKeyWords);
        LoadFlagsAndEntity(chunk);
        controllers->SetLength(chunk.FetchFloat());
        LoadMerging(chunk);
        FetchOldMorphKeys(chunk, *controllers, keyCount, vertexCount);
        // The blocks carry no type, so their order alone tells position, scale, rotation and scale
        // axis apart.
        FetchOldKeys<QXVectorKey>(chunk, *controllers, Type::LinearPosition);
        FetchOldKeys<QXVectorKey>(chunk, *controllers, Type::LinearScale);
        FetchOldKeys<QXQuatKey>(chunk, *controllers, Type::LinearRotation);
        FetchOldScaleAxisKeys(chunk, *controllers);
    }
    QXMorphController* const morph = FetchMorphController();
    if (morph == nullptr)
        return;
    if (chunk.FindSection(Sections::OldPackedNormals))
        FetchOldNormals<JxPackedNormal>(chunk, *morph);
    if (chunk.FindSection(Sections::OldNormals))
        FetchOldNormals<OldNormal>(chunk, *morph);
}

void RQXObjectAnimation::LoadOldest(QXChunk& chunk)
{
    using Sections = OldestSections;
    EmptyControllers();
    if (chunk.FindSection(Sections::MorphKeys)) {
        constexpr int leastKeyWords = 2;
        if (const int keyCount = chunk.FetchCount(leastKeyWords); keyCount > 0) {
            const int vertexCount = std::max(chunk.FetchInt(), 0);
            FetchOldMorphKeys(chunk, *controllers, keyCount, vertexCount);
        }
    }
    if (chunk.FindSection(Sections::PositionKeys))
        FetchOldKeys<QXVectorKey>(chunk, *controllers, Type::LinearPosition);
    if (chunk.FindSection(Sections::RotationKeys)) {
        FetchOldKeys<QXQuatKey>(chunk, *controllers, Type::LinearRotation);
        // The scale axis keys have no section of their own but follow the rotation keys.
        FetchOldScaleAxisKeys(chunk, *controllers);
    }
    if (chunk.FindSection(Sections::ScaleKeys))
        FetchOldKeys<QXVectorKey>(chunk, *controllers, Type::LinearScale);
    if (chunk.FindSection(Sections::FlagWord))
        flagWord = chunk.FetchDword();
    if (chunk.FindSection(Sections::Entity))
        entity = QXCastObject<RQX3dEntity>(chunk.FetchObject(GetContext()), QXClassIds::Entity3d);
    if (chunk.FindSection(Sections::Length))
        controllers->SetLength(chunk.FetchFloat());
    if (chunk.FindSection(Sections::Sources)) {
        mergeFactor = chunk.FetchFloat();
        const bool merged = chunk.FetchInt() != 0;
        // Replaces the bit of the flag word fetched above, so this section must be handled after
        // that one. Both sources are loaded whichever way the bit goes.
        flagWord = merged ? flagWord | Flags::Merged : flagWord & ~Flags::Merged;
        LoadSources(chunk);
    }
    if (chunk.FindSection(Sections::RootOffset))
        chunk.FetchVec3(loadedRootOffset);
}
