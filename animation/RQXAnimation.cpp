/*
 * Keeps a timeline's plain state: length, step, flag word, frame rate, character and root entity.
 * SaveState writes it in sections that LoadState looks up one by one, so a section that is absent
 * leaves its members as they were. Copying takes two steps: CopyFrom takes over the source's
 * pointers, then RemapReferences exchanges them for the copies. ComputeNextFrame only works out a
 * frame and doesn't move there.
 */
#include "animation/RQXAnimation.h"

#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "entities/characters/RQXCharacter.h"

namespace {
/// Sections of the chunk. Save flags with the same bits ask for them.
struct Sections
{
    enum : std::uint32_t
    {
        Settings = 0x10,
        Length = 0x40,
        RootEntity = 0x80,
        Character = 0x100,
        Step = 0x200,
    };
};

constexpr int OwnSize = 24; // as saved chunks count it
constexpr int SettingsSize = 8;
constexpr int OldSettingsSize = 12;

// Where the mode bits stand in the flag word.
constexpr int TransitionShift = 8;
constexpr std::uint32_t TransitionBits = 0x1FF;
constexpr int SecondaryShift = 16;
// A mask with gaps: bits 2, 3 and 5 to 7, which land on bits 18, 19 and 21 to 23 of the flag word.
// Bit 16 is the last of the transition field, so the two fields don't overlap.
constexpr std::uint32_t SecondaryBits = 0xEC;
} // namespace

RQXAnimation::RQXAnimation(QXEngineContext* context, const char* name) : QXAnimation(context, name)
{}

QXClassId RQXAnimation::ClassId() const
{
    return QXClassIds::Animation;
}

std::unique_ptr<QXChunk> RQXAnimation::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(QXAnimation::SaveState(file, flags), QXClassIds::Animation, file);

    // Opens a section only if it will be filled: a scene file gets them all, a state without a
    // file just those its flags ask for.
    const auto begin = [&](std::uint32_t section) {
        const bool wanted = file != nullptr || (flags & section) != 0;
        if (wanted)
            chunk->BeginSection(section);
        return wanted;
    };
    if (begin(Sections::Settings)) {
        chunk->PutDword(flagWord);
        chunk->PutFloat(frameRate);
    }
    if (begin(Sections::Length))
        chunk->PutFloat(length);
    if (begin(Sections::RootEntity)) {
        chunk->PutObjectIdList(nullptr, nullptr); // a list that older animations had
        // The call is virtual, so a derived class can save a root that it finds elsewhere than in
        // the member.
        chunk->PutObject(QueryRootEntity());
    }
    if (begin(Sections::Character))
        chunk->PutObject(character);
    if (begin(Sections::Step))
        chunk->PutFloat(step);

    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Animation);
}

QXResult RQXAnimation::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXAnimation::LoadState(chunk, file);
    if (chunk->FindSection(Sections::Length))
        length = chunk->FetchFloat();
    LoadSettings(*chunk);
    if (chunk->FindSection(Sections::RootEntity)) {
        // Reads past the list that SaveState puts before the root; otherwise the root would be
        // read from the wrong place.
        chunk->FetchObjectIdList(nullptr);
        rootEntity = QXCastObject<RQX3dEntity>(chunk->FetchObject(GetContext()), QXClassIds::Entity3d);
    }
    if (chunk->FindSection(Sections::Character))
        character = QXCastObject<RQXCharacter>(chunk->FetchObject(GetContext()), QXClassIds::Character);
    if (chunk->FindSection(Sections::Step))
        step = chunk->FetchFloat();
    return chunk->LoadResult();
}

void RQXAnimation::LoadSettings(QXChunk& chunk)
{
    const int size = chunk.FindSectionWithSize(Sections::Settings);
    if (size == OldSettingsSize) {
        // The older layout has two switches and the rate instead of a flag word; the other flags
        // keep their values.
        SetFlag4(chunk.FetchInt() != 0);
        const bool locked = chunk.FetchInt() != 0;
        LockToFrameRate(locked, chunk.FetchFloat());
    } else if (size == SettingsSize) {
        flagWord = chunk.FetchDword();
        frameRate = chunk.FetchFloat();
    }
}

void RQXAnimation::DropPendingDeletions()
{
    QXAnimation::DropPendingDeletions();
    if (character != nullptr && character->IsMarkedForDeletion())
        character = nullptr;
    if (rootEntity != nullptr && rootEntity->IsMarkedForDeletion())
        rootEntity = nullptr;
}

int RQXAnimation::MemorySize() const
{
    return QXAnimation::MemorySize() + OwnSize;
}

QXResult RQXAnimation::RemapReferences(QXDependencyContext& walk)
{
    if (const QXResult result = QXAnimation::RemapReferences(walk))
        return result;
    // A root that wasn't copied belongs to another hierarchy.
    QXObject* const root = walk.GetCopy(rootEntity);
    rootEntity = root != rootEntity ? static_cast<RQX3dEntity*>(root) : nullptr;
    // The character is kept even if it wasn't copied, so a copy of the animation alone still
    // belongs to it.
    character = static_cast<RQXCharacter*>(walk.GetCopy(character));
    return QXResults::Ok;
}

QXResult RQXAnimation::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    if (const QXResult result = QXAnimation::CopyFrom(source, walk))
        return result;
    const auto& other = static_cast<const RQXAnimation&>(source);
    character = other.character;
    rootEntity = other.rootEntity;
    length = other.length;
    step = other.step;
    flagWord = other.flagWord;
    frameRate = other.frameRate;
    return QXResults::Ok;
}

float RQXAnimation::ComputeNextFrame(float elapsed) const
{
    constexpr float secondsPerMillisecond = 0.001f;
    // Locked at 30 frames per second, 20 milliseconds give 30 * 20 * 0.001 = 0.6 frames; unlocked,
    // a call counts one frame whatever the time. The result may lie beyond the length.
    return QueryFrame() + (IsFrameRateLocked() ? frameRate * elapsed * secondsPerMillisecond : 1.0f);
}

void RQXAnimation::LockToFrameRate(bool on, float rate)
{
    frameRate = rate;
    SwitchFlag(QXAnimationFlags::LockedToFrameRate, on);
}

std::uint32_t RQXAnimation::SetTransitionModeBits(std::uint32_t value)
{
    // The value isn't masked, so it must fit into nine bits: 0x3 becomes 0x300, while 0x200 would
    // reach bit 17.
    return flagWord = (flagWord & ~(TransitionBits << TransitionShift)) | value << TransitionShift;
}

std::uint32_t RQXAnimation::QueryTransitionModeBits() const
{
    return flagWord >> TransitionShift & TransitionBits;
}

std::uint32_t RQXAnimation::SetSecondaryModeBits(std::uint32_t value)
{
    // The value may only have bits of the mask, as others would land in neighbouring flags, bit 0
    // in the transition field.
    return flagWord = (flagWord & ~(SecondaryBits << SecondaryShift)) | value << SecondaryShift;
}

std::uint32_t RQXAnimation::QuerySecondaryModeBits() const
{
    return flagWord >> SecondaryShift & SecondaryBits;
}
