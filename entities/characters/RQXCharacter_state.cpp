/*
 * Carries a character's links to other objects through saving, loading, copying and deletion: its
 * parts, its animations, the two animations that play, the root part and the floor reference.
 * SaveState writes sections whose words LoadState has to read back in the same order, while
 * LoadOldReferences does this for chunks of earlier object versions. Parts are restored before
 * their states, which go by position in the list. For a copy, CopyFrom first takes the source's
 * own pointers and RemapReferences then exchanges them.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "animation/QXAnimation.h"
#include "entities/characters/RQXBodyPart.h"
#include "entities/characters/RQXCharacter.h"

#include <algorithm>

namespace {
/// Sections of the chunk. Save flags with the same bits ask for them.
struct Sections
{
    // References covers bits 22 to 31, so a request for Parts (bit 22) or PartStates (bit 28) also
    // asks for it. 0x400000 alone, for example, writes both the Parts and the References section.
    enum : std::uint32_t
    {
        Parts = 0x400000,
        PartStates = 0x10000000, ///< only outside scene files
        References = 0xFFC00000,

        // In chunks of object version 4 or below
        OldAnimations = 0x1000000,
        OldRootPart = 0x2000000,
        OldActiveAnimations = 0x4000000,
        OldFloorReference = 0x20000000,
    };
};

/// The first object version with Sections::References.
constexpr int ReferencesVersion = 5;

constexpr std::uint32_t AllSaveFlags = ~0u;
constexpr std::uint32_t PartStateFlags = 0x7FFFFFFF;

/// Dependency options of the 3D entity and of the character.
constexpr std::uint32_t AnimationsOption = 4;
constexpr std::uint32_t ShareAnimationsOption = 1;

// Either option is enough. CollectDependencies and CopyFrom must get the same answer from it, or a
// copy would hold animations that this class never added to the walk.
bool WantsAnimations(const QXDependencyContext& walk)
{
    return (walk.GetClassOptions(QXClassIds::Entity3d) & AnimationsOption) != 0 ||
           (walk.GetClassOptions(QXClassIds::Character) & ShareAnimationsOption) != 0;
}

void PutObjects(QXChunk& chunk, const QXObjectPtrList& objects)
{
    chunk.BeginIdRun(objects.Count());
    for (const QXObject* object : objects)
        chunk.PutRunObject(object);
}

void KeepObjectsOf(QXObjectPtrList& objects, QXClassId classId)
{
    // remove_if moves the objects to keep to the front in their order and returns the end of them;
    // Resize cuts off the rest. Of A, x, B with x unfit, A and B remain and the count is 2.
    QXObject** const end = std::remove_if(objects.begin(), objects.end(), [classId](const QXObject* object) {
        return !QXObjectDerivesFrom(object, classId) || object->IsMarkedForDeletion();
    });
    objects.Resize(static_cast<int>(end - objects.begin()));
}

template <class T>
void DropMarked(T*& object)
{
    if (object != nullptr && object->IsMarkedForDeletion())
        object = nullptr;
}

template <class T>
void Remap(T*& object, const QXDependencyContext& walk)
{
    object = static_cast<T*>(walk.GetCopy(object));
}
} // namespace

// Saving

void RQXCharacter::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    RQX3dEntity::PrepareSave(file, flags);
    file->AddObject(rootPart, AllSaveFlags);
    file->AddObjectArray(parts.begin(), parts.Count(), AllSaveFlags);
    file->AddObjectArray(animations.begin(), animations.Count(), AllSaveFlags);
}

std::unique_ptr<QXChunk> RQXCharacter::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = RQX3dEntity::SaveState(file, flags);
    const bool savesReferences = (flags & Sections::References) != 0;
    // Without a file and without a flag of the mask there is nothing to add, so the base's chunk
    // goes out as it is. With a file the character's state is begun even if no section follows.
    if (file == nullptr && !savesReferences)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Character, file);
    if ((flags & Sections::Parts) != 0) {
        chunk->BeginSection(Sections::Parts);
        PutObjects(*chunk, parts);
    }
    if (file == nullptr && (flags & Sections::PartStates) != 0) {
        chunk->BeginSection(Sections::PartStates);
        chunk->BeginNestedChunkRun(parts.Count());
        // Each state is a temporary that ends with its statement, so the chunk must not keep a
        // pointer to it.
        for (QXObject* part : parts)
            chunk->PutRunNestedChunk(part->SaveState(nullptr, PartStateFlags).get());
    }
    if (savesReferences) {
        chunk->BeginSection(Sections::References);
        // LoadState reads this list only when it has a file itself, so a chunk has to be loaded
        // the way it was saved; otherwise the ids after the list are read from the wrong place.
        if (file != nullptr)
            PutObjects(*chunk, animations);
        // A transition isn't kept: the character goes on with what follows it.
        const QXObject* const active = activeAnimation != warper ? activeAnimation : nullptr;
        // The order is the format: LoadPlaying reads the first two, then LoadState the root part
        // and the floor reference.
        const QXObject* const references[] = {active, nextAnimation, rootPart, floorReference};
        chunk->BeginIdRun(std::size(references));
        for (const QXObject* object : references)
            chunk->PutRunObject(object);
    }
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Character);
}

// Loading

QXResult RQXCharacter::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQX3dEntity::LoadState(chunk, file);
    if (chunk->ObjectVersion() < ReferencesVersion) {
        LoadOldReferences(*chunk, file != nullptr);
        return chunk->LoadResult();
    }

    // Parts come first, because LoadPartStates matches the states with this list by count and
    // position.
    if (chunk->FindSection(Sections::Parts))
        LoadParts(*chunk);
    if (chunk->FindSection(Sections::PartStates))
        LoadPartStates(*chunk);
    if (chunk->FindSection(Sections::References)) {
        if (file != nullptr)
            LoadAnimations(*chunk);
        // Passes over the word ahead of the four ids, which are then fetched in the order
        // SaveState put them.
        chunk->SkipWords(1);
        LoadPlaying(*chunk);
        rootPart = QXCastObject<RQXBodyPart>(chunk->FetchObject(GetContext()), QXClassIds::BodyPart);
        floorReference = QXCastObject<RQX3dEntity>(chunk->FetchObject(GetContext()), QXClassIds::Entity3d);
        // Without a usable root part, the first child that is a body part takes its place. The
        // loop doesn't run at all when the id gave one.
        for (int i = 0; rootPart == nullptr && i < ChildCount(); ++i)
            rootPart = QXCastObject<RQXBodyPart>(ChildAt(i), QXClassIds::BodyPart);
    }
    return chunk->LoadResult();
}

void RQXCharacter::LoadParts(QXChunk& chunk)
{
    parts.Load(GetContext(), chunk);
    // The list can get shorter here than the one that was saved. If 5 parts were saved and 4 are
    // left, LoadPartStates finds 5 states for 4 parts and skips them all.
    KeepObjectsOf(parts, QXClassIds::BodyPart);
}

/// The states belong to the parts in their order, so they are of no use for other parts.
void RQXCharacter::LoadPartStates(QXChunk& chunk)
{
    if (chunk.FetchCount() != parts.Count())
        return;
    // A part whose state names another owner leaves the list.
    const QXObjectPtrList listed = parts;
    for (QXObject* part : listed) {
        if (const std::unique_ptr<QXChunk> state = chunk.FetchNestedChunk())
            part->LoadState(state.get(), nullptr);
    }
}

/// What plays on top isn't kept either, so nothing did.
void RQXCharacter::LoadPlaying(QXChunk& chunk)
{
    FlushSecondaryAnimations();
    warpDestinationFrame = 0.0f;
    activeAnimation = QXCastObject<QXAnimation>(chunk.FetchObject(GetContext()), QXClassIds::Animation);
    nextAnimation = QXCastObject<QXAnimation>(chunk.FetchObject(GetContext()), QXClassIds::Animation);
}

/// When the character takes the place of one that was there before, so do its animations.
void RQXCharacter::LoadAnimations(QXChunk& chunk)
{
    QXObjectPtrList previous;
    previous.Swap(animations);
    animations.Load(GetContext(), chunk);
    KeepObjectsOf(animations, QXClassIds::Animation);
    // Without this flag the old animations only leave the list and aren't destroyed here.
    if (!HasObjectFlags(QXObjectFlags::ClassSpecific))
        return;
    JxArray<QXObjectId> replaced;
    for (QXObject* const animation : previous) {
        // An animation in both lists survives: with A, B, C before and B, D loaded, A and C are
        // destroyed. The playing animations may be among them, so the callers run LoadPlaying
        // next, which sets both pointers anew.
        if (!animations.Contains(animation))
            replaced.PushBack(animation->GetId());
    }
    GetContext()->DestroyObjects(replaced.begin(), replaced.Count());
}

void RQXCharacter::LoadOldReferences(QXChunk& chunk, bool fromFile)
{
    // The two kinds of old chunk differ: one from a file can hold the part list and the
    // animations, the other the playing animations and the part states.
    if (fromFile) {
        if (chunk.FindSection(Sections::Parts))
            LoadParts(chunk);
        if (chunk.FindSection(Sections::OldAnimations)) {
            LoadAnimations(chunk);
            // Here the playing animations follow the list in the same section, with no word to
            // skip.
            LoadPlaying(chunk);
        }
    } else {
        if (chunk.FindSection(Sections::OldActiveAnimations)) {
            chunk.SkipWords(1);
            LoadPlaying(chunk);
        }
        if (chunk.FindSection(Sections::PartStates)) {
            constexpr int leastWords = 2;
            for (int i = chunk.FetchCount(leastWords); i > 0; --i) {
                QXObject* const part = chunk.FetchObject(GetContext());
                // Fetched before the part is checked, so that the next entry is read from the
                // right place even when this part is gone. Since each entry names its part, order
                // and count needn't match the list, unlike in LoadPartStates.
                const std::unique_ptr<QXChunk> state = chunk.FetchNestedChunk();
                if (state != nullptr && QXObjectDerivesFrom(part, QXClassIds::BodyPart))
                    part->LoadState(state.get(), nullptr);
            }
        }
    }
    if (chunk.FindSection(Sections::OldRootPart))
        rootPart = QXCastObject<RQXBodyPart>(chunk.FetchObject(GetContext()), QXClassIds::BodyPart);
    if (chunk.FindSection(Sections::OldFloorReference))
        floorReference = QXCastObject<RQX3dEntity>(chunk.FetchObject(GetContext()), QXClassIds::Entity3d);
}

void RQXCharacter::DropNonScriptBehaviors()
{
    RQX3dEntity::DropNonScriptBehaviors();
    // A list that was loaded stands. An empty one is rebuilt from the body parts that name this
    // character as their owner.
    if (parts.IsEmpty() && GetContext() != nullptr) {
        const JxArray<QXObject*> candidates = GetContext()->ListObjectsOfClass(QXClassIds::BodyPart, true);
        for (QXObject* object : candidates) {
            auto* const part = static_cast<RQXBodyPart*>(object);
            if (part->GetOwnerCharacter() == this)
                TakePart(part);
        }
    }
    if (floorReference == nullptr)
        FindFloorReference();
}

// Other objects

void RQXCharacter::DropPendingDeletions()
{
    RQX3dEntity::DropPendingDeletions();
    parts.DropDeleted();
    animations.DropDeleted();
    DropMarked(rootPart);
    DropMarked(floorReference);
    DropMarked(activeAnimation);
    DropMarked(nextAnimation);
    DropMarked(warper);
    DropMarked(warpSource);
    for (QXSecondaryAnimation& record : secondaryRecords)
        DropMarked(record.warper);
    // At once: the next object can get the same id.
    for (int i = secondaryCount - 1; i >= 0; --i) {
        // Counting down keeps the indexes still to be visited valid when RemoveSecondaryAt takes a
        // record out.
        const QXAnimation* const animation = GetAnimation(secondaryRecords[i]);
        if (animation == nullptr || animation->IsMarkedForDeletion())
            RemoveSecondaryAt(i);
    }
}

bool RQXCharacter::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    QXObject* const wanted = const_cast<QXObject*>(object);
    if (classId == QXClassIds::Animation && animations.Contains(wanted))
        return true;
    if (classId == QXClassIds::BodyPart && parts.Contains(wanted))
        return true;
    return RQX3dEntity::ReferencesObject(object, classId);
}

QXResult RQXCharacter::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = RQX3dEntity::CollectDependencies(walk, nested);
    if (result != QXResults::Ok)
        return result;

    parts.CollectDependencies(walk);
    if (floorReference != nullptr)
        floorReference->CollectDependencies(walk, true);
    // A copy takes the animations along only on request; in the other modes they are always
    // visited.
    if (walk.GetMode() != QXDependencyMode::Copy || WantsAnimations(walk))
        animations.CollectDependencies(walk);
    // The warpers are of no use to anybody else.
    if (walk.GetMode() == QXDependencyMode::Delete) {
        for (const QXSecondaryAnimation& record : secondaryRecords) {
            if (record.warper != nullptr)
                record.warper->CollectDependencies(walk, true);
        }
        if (warper != nullptr)
            warper->CollectDependencies(walk, true);
    }
    return QXResults::Ok;
}

QXResult RQXCharacter::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    parts.Remap(walk);
    animations.Remap(walk);
    // Animations that stay with the source would move its parts.
    walk.RemapToCopy(activeAnimation);
    walk.RemapToCopy(nextAnimation);
    Remap(floorReference, walk);
    Remap(rootPart, walk);
    return QXResults::Ok;
}

QXResult RQXCharacter::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const RQXCharacter&>(from);
    if (WantsAnimations(walk)) {
        animations = source.animations;
        nextAnimation = source.nextAnimation;
        // A transition isn't copied: the copy begins with what follows it.
        activeAnimation = source.activeAnimation != source.warper ? source.activeAnimation : nullptr;
    }
    // The copy shares these with the source until RemapReferences exchanges them.
    parts = source.parts;
    rootPart = source.rootPart;
    warpDestinationFrame = source.warpDestinationFrame;
    floorReference = source.floorReference;
    return QXResults::Ok;
}
