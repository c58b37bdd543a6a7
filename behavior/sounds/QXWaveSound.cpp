/*
 * Keeps the settings of a sampled sound and exchanges them with the sound manager that plays it.
 * Live mixing and 3D values belong to the manager's source, so getters and setters go through
 * GetManagerOfSource and do without the manager when that is null. Loading sets the name and flags
 * first, then calls LoadSoundFile, and only then sends values, because they need a source to go
 * to. Values from a state also stay in loadedMixing and loadedValues3d, from which SaveState takes
 * them while there is no usable source.
 */
#include "behavior/sounds/QXWaveSound.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectState.h"

namespace {
constexpr std::uint32_t OldFileSection = 0x100000;
constexpr std::uint32_t SettingsSection = 0x400000;
constexpr std::uint32_t DurationSection = 0x800000;
// Covers bits 20 to 27. The section ids above serve as save flags too, so a caller without a file
// can ask for single sections.
constexpr std::uint32_t OwnSaveFlags = 0xFF00000;
// A fixed amount that doesn't count the sample buffer.
constexpr int BareSize = 200;

// Object versions
constexpr int FirstWithOwnFlags = 2;
// Also marks a change of layout: version 2 has two more words after the first mixing value, and
// nothing is read after the mixing values of a plain sound.
constexpr int FirstWithReport = 3;
constexpr int LastWithoutCone = 9;

constexpr int PlainKind = 1;

void PutVectorBlock(QXChunk& chunk, const JxVec3& vector)
{
    chunk.PutInt(sizeof(vector));
    chunk.PutVec3(vector);
}
} // namespace

QXWaveSound::QXWaveSound(QXEngineContext* context, const char* name) : QXSound(context, name)
{
    if (context != nullptr)
        manager = static_cast<QXSoundManager*>(context->GetManagerByGuid(QXSoundManagerGuid));
}

QXWaveSound::~QXWaveSound()
{
    Release();
}

QXClassId QXWaveSound::ClassId() const
{
    return QXClassIds::WaveSound;
}

// Asks the context on each call, because the manager can be replaced while the sound lives. The
// kept pointer is only compared, so a stale one does no harm here.
QXSoundManager* QXWaveSound::GetManager() const
{
    const bool present = manager != nullptr && GetContext()->GetManagerByGuid(QXSoundManagerGuid) == manager;
    return present ? manager : nullptr;
}

QXObject* QXWaveSound::GetAttachedObject() const
{
    return GetContext()->GetObject(attachedObject);
}

std::unique_ptr<QXChunk> QXWaveSound::SaveState(QXSceneFile* file, std::uint32_t saveFlags)
{
    std::unique_ptr<QXChunk> base = QXSound::SaveState(file, saveFlags);
    if (file == nullptr && (saveFlags & OwnSaveFlags) == 0)
        return base;
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::WaveSound, file);
    if (file != nullptr || (saveFlags & DurationSection) != 0) {
        chunk->BeginSection(DurationSection);
        chunk->PutInt(duration);
    }
    if (file != nullptr || (saveFlags & SettingsSection) != 0) {
        // The source has the current values. Without one the values last loaded are written again,
        // so loading and saving a scene where no sound manager is registered doesn't lose them.
        const bool hasSource = GetManagerOfSource() != nullptr;
        const auto mixingValue = [&](int index) {
            return hasSource ? GetMixingValue(index) : loadedMixing.values[index];
        };
        const QXSound3dValues values =
            hasSource ? Read3dValues(QXSoundValueMask::Cone | QXSoundValueMask::Distances) : loadedValues3d;
        chunk->BeginSection(SettingsSection);
        chunk->PutDword(flags);
        chunk->PutFloat(mixingValue(3));
        // Taken from the member, since SetMixingValue keeps this one value even without a source.
        // Value 1 isn't saved at all.
        chunk->PutFloat(mixing0);
        chunk->PutFloat(mixingValue(4));
        chunk->PutFloat(mixingValue(2));
        // LoadSettings skips these three words, so they must stay to keep the later fields in
        // place.
        for (int unused = 0; unused < 3; ++unused)
            chunk->PutFloat(0.0f);
        chunk->PutFloat(values.innerConeAngle);
        chunk->PutFloat(values.outerConeAngle);
        chunk->PutFloat(values.outerLevel);
        chunk->PutFloat(values.minimumDistance);
        chunk->PutFloat(values.maximumDistance);
        chunk->PutInt(values.distanceWord);
        chunk->PutObject(GetAttachedObject());
        PutVectorBlock(*chunk, position);
        PutVectorBlock(*chunk, direction);
        chunk->PutInt(0);
    }
    chunk->Finish();
    return chunk;
}

QXResult QXWaveSound::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXSound::LoadState(chunk, file);
    if (chunk->FindSection(OldFileSection))
        LoadFileName(*chunk, file);
    SetFileName(GetFileName());
    if (chunk->FindSection(DurationSection))
        duration = chunk->FetchInt();
    // The sound file is loaded once either way: LoadSettings does it itself, after it has read the
    // loop setting or the flags.
    if (chunk->FindSection(SettingsSection))
        LoadSettings(*chunk);
    else
        LoadSoundFile(false);
    return chunk->LoadResult();
}

void QXWaveSound::LoadSettings(QXChunk& chunk)
{
    const int version = chunk.ObjectVersion();
    if (version < FirstWithOwnFlags) {
        constexpr int WordsBeforeLoop = 8;
        chunk.SkipWords(WordsBeforeLoop);
        SetLoop(chunk.FetchInt() != 0);
        LoadSoundFile(false);
        return;
    }

    flags = chunk.FetchDword();
    // Must come before the mixing values: SetMixingValue and the 3D setters reach only an existing
    // source.
    LoadSoundFile(version >= FirstWithReport);
    const auto loadMixing = [&](int index) {
        loadedMixing.values[index] = chunk.FetchFloat();
        SetMixingValue(index, loadedMixing.values[index]);
    };
    loadMixing(3);
    if (version < FirstWithReport)
        chunk.SkipWords(2);
    loadMixing(0);
    loadMixing(4);
    loadMixing(2);
    if (version < FirstWithReport && GetKind() == PlainKind)
        return;
    chunk.SkipWords(3);
    const float inner = chunk.FetchFloat();
    const float outer = chunk.FetchFloat();
    const float outerLevel = chunk.FetchFloat();
    // Versions 3 to 9 hold cone values that aren't used. They are fetched all the same, to get to
    // the distances behind them.
    if (version < FirstWithReport || version > LastWithoutCone) {
        loadedValues3d.innerConeAngle = inner;
        loadedValues3d.outerConeAngle = outer;
        loadedValues3d.outerLevel = outerLevel;
        SetCone(inner, outer, outerLevel);
    }
    loadedValues3d.minimumDistance = chunk.FetchFloat();
    loadedValues3d.maximumDistance = chunk.FetchFloat();
    loadedValues3d.distanceWord = static_cast<std::uint16_t>(chunk.FetchInt());
    SetDistances(loadedValues3d.minimumDistance, loadedValues3d.maximumDistance, loadedValues3d.distanceWord);
    attachedObject = chunk.FetchObjectId();
    chunk.FetchBlockInto(&position, sizeof(position));
    chunk.FetchBlockInto(&direction, sizeof(direction));
}

void QXWaveSound::DropMissingReferences()
{
    if (GetAttachedObject() == nullptr)
        attachedObject = 0;
}

int QXWaveSound::MemorySize() const
{
    return QXSound::MemorySize() + BareSize;
}

QXResult QXWaveSound::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXSound::RemapReferences(walk);
    // Done whatever the base answers, so the attached object follows the copied objects.
    walk.RemapId(attachedObject);
    return result;
}

QXResult QXWaveSound::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    constexpr std::uint32_t CopiedFlags = Flags::Kind | Flags::Loop | Flags::Stream;

    const QXResult result = QXSound::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& other = static_cast<const QXWaveSound&>(from);
    // The other bits describe this sound's own loading and stay. Own flags 0x8001 and other flags
    // 0x400A give 0x8000 | 0x000A = 0x800A: loop and kind 2 are taken over, BlockPending isn't.
    flags = (flags & ~CopiedFlags) | (other.flags & CopiedFlags);
    attachedObject = other.attachedObject;
    position = other.position;
    direction = other.direction;
    format = other.format;
    duration = other.duration;
    mixing0 = other.mixing0;
    loadedMixing = other.loadedMixing;
    loadedValues3d = other.loadedValues3d;
    // Needs the name and flags copied above, and must precede WriteValues, which does nothing
    // without a source. The copy answers Ok even if the file can't be loaded.
    LoadSoundFile(true);
    // Loading sets the values of an unused source.
    other.ReadValues(mixing, values3d);
    WriteValues();
    return QXResults::Ok;
}

QXResult QXWaveSound::SetFileName(const char* file)
{
    if (file == nullptr)
        return QXResults::InvalidParameter;
    StoreFileName(file);
    return QXResults::Ok;
}

// Without a usable source this is 1, whatever kind the flags hold.
int QXWaveSound::GetKind() const
{
    QXSoundManager* player = GetManagerOfSource();
    return player != nullptr ? player->GetKind(source) : PlainKind;
}

void QXWaveSound::SetKind(int kind)
{
    QXSoundManager* player = GetManager();
    const std::uint32_t bits = static_cast<std::uint32_t>(kind) & Flags::Kind;
    if (player == nullptr || bits == (flags & Flags::Kind))
        return;
    // LoadSoundFile isn't told the kind, so the flags must have it before the reload. Kind 2 turns
    // 0x2009 into 0x200A.
    flags = (flags & ~Flags::Kind) | bits;
    if ((player->GetCapabilities() & QXSoundManager::ChangesKindInPlace) == 0)
        LoadSoundFile(false);
    else if (source != nullptr)
        player->SetKind(source, kind);
}

void QXWaveSound::SetLoop(bool on)
{
    SetFlag(Flags::Loop, on);
    // A stream that isn't wholly loaded only gets the flag; the manager's looping is left alone.
    // With flags 0x2000 this is true, with 0xA000 false.
    const bool filling = HasFlag(Flags::Stream) && !HasFlag(Flags::WhollyLoaded);
    // IsPlaying is true only with a source and its manager, so GetManager can't be null here.
    if (!filling && IsPlaying())
        GetManager()->SetLooping(this, source, on);
}

bool QXWaveSound::IsPlaying() const
{
    QXSoundManager* player = GetManagerOfSource();
    return player != nullptr && player->IsPlaying(source);
}

float QXWaveSound::GetMixingValue(int index) const
{
    QXSoundManager* player = GetManagerOfSource();
    if (player == nullptr)
        return 0.0f;
    QXSoundMixing read;
    // Each value has its own mask bit: index 2 gives 0x10 << 2 = 0x40, index 4 gives 0x100. An
    // index outside 0 to 4 would read past the array.
    player->TransferMixing(source, QXSoundValueMask::Mixing0 << index, read, false);
    return read.values[index];
}

void QXWaveSound::SetMixingValue(int index, float value)
{
    // Kept even without a source, unlike the other four values, which are then lost.
    if (index == 0)
        mixing0 = value;
    QXSoundMixing sent;
    // The rest of the record holds defaults; the mask keeps them from reaching the source.
    sent.values[index] = value;
    if (QXSoundManager* player = GetManagerOfSource())
        player->TransferMixing(source, QXSoundValueMask::Mixing0 << index, sent, true);
}

// Without a usable source the record's defaults come back: cone angles of 360 and distances of 10
// and 20. ReadValues answers 1 and 2 for the distances in that case.
QXSound3dValues QXWaveSound::Read3dValues(std::uint32_t mask) const
{
    QXSound3dValues read;
    if (QXSoundManager* player = GetManagerOfSource())
        player->Transfer3dValues(source, mask, read, false);
    return read;
}

void QXWaveSound::GetCone(float& inner, float& outer, float& outerLevel) const
{
    const QXSound3dValues read = Read3dValues(QXSoundValueMask::Cone);
    inner = read.innerConeAngle;
    outer = read.outerConeAngle;
    outerLevel = read.outerLevel;
}

void QXWaveSound::SetCone(float inner, float outer, float outerLevel)
{
    QXSound3dValues sent;
    sent.innerConeAngle = inner;
    sent.outerConeAngle = outer;
    sent.outerLevel = outerLevel;
    if (QXSoundManager* player = GetManagerOfSource())
        player->Transfer3dValues(source, QXSoundValueMask::Cone, sent, true);
}

void QXWaveSound::GetDistances(float& minimum, float& maximum, int& word) const
{
    const QXSound3dValues read = Read3dValues(QXSoundValueMask::Distances);
    minimum = read.minimumDistance;
    maximum = read.maximumDistance;
    word = read.distanceWord;
}

void QXWaveSound::SetDistances(float minimum, float maximum, int word)
{
    QXSound3dValues sent;
    sent.minimumDistance = minimum;
    sent.maximumDistance = maximum;
    // Only the low 16 bits are kept: 0x10001 is sent as 1.
    sent.distanceWord = static_cast<std::uint16_t>(word);
    if (QXSoundManager* player = GetManagerOfSource())
        player->Transfer3dValues(source, QXSoundValueMask::Distances, sent, true);
}

/// The values that the source has; while nothing is loaded, those of a new one with the volume that was set.
void QXWaveSound::ReadValues(QXSoundMixing& mixingOut, QXSound3dValues& values3dOut) const
{
    constexpr int KindWith3dValues = 2;

    QXSoundManager* player = GetManagerOfSource();
    if (player == nullptr) {
        mixingOut = {{mixing0, 1.0f, 1.0f, 1.0f, 0.0f}};
        values3dOut = {};
        values3dOut.minimumDistance = 1.0f;
        values3dOut.maximumDistance = 2.0f;
        std::fill(std::begin(values3dOut.last), std::end(values3dOut.last), 0.0f);
        return;
    }
    // What a kind doesn't have stays as the caller passed it: a plain sound leaves values3dOut
    // alone, kind 2 leaves mixing value 4, as 0xF0 covers values 0 to 3. Other kinds change
    // nothing.
    const int kind = player->GetKind(source);
    if (kind == PlainKind) {
        player->TransferMixing(source, QXSoundValueMask::Mixing, mixingOut, false);
    } else if (kind == KindWith3dValues) {
        player->TransferMixing(source, QXSoundValueMask::MixingOf3dSounds, mixingOut, false);
        player->Transfer3dValues(source, QXSoundValueMask::All3d, values3dOut, false);
    }
}

// Sends all mixing and 3D values whatever the kind, so mixing and values3d must be filled first,
// as CopyFrom does through ReadValues.
void QXWaveSound::WriteValues()
{
    if (QXSoundManager* player = GetManagerOfSource()) {
        player->TransferMixing(source, QXSoundValueMask::Mixing, mixing, true);
        player->Transfer3dValues(source, QXSoundValueMask::All3d, values3d, true);
    }
}
