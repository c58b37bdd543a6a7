/*
 * Connects a sound's file name with a source of the MIDI manager. The constructor asks the manager
 * for the source, the destructor gives it back, and SetFileName passes the resolved name on to it.
 * Loading and copying both end in SetFileName, since the base class only changes the stored name.
 */
#include "behavior/sounds/QXMidiSound.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectState.h"

namespace {
constexpr std::uint32_t OldFileSection = 0x100000;
constexpr std::uint32_t OwnSaveFlags = 0xFF00000;
constexpr int BareSize = 8;
} // namespace

QXMidiSound::QXMidiSound(QXEngineContext* context, const char* name) : QXSound(context, name)
{
    if (context != nullptr)
        manager = static_cast<QXMidiManager*>(context->GetManagerByGuid(QXMidiManagerGuid));
    if (manager != nullptr)
        source = manager->CreateSource(context->GetMainWindow());
}

QXMidiSound::~QXMidiSound()
{
    if (HasSource())
        manager->ReleaseSource(source);
}

// The context may have ended the manager or put another in its place.
bool QXMidiSound::HasSource() const
{
    // The kept pointer may be stale, so it is only compared with the context's present manager and
    // not dereferenced. Without a source the context isn't asked, which also covers a sound made
    // without one.
    return source != nullptr && GetContext()->GetManagerByGuid(QXMidiManagerGuid) == manager;
}

QXClassId QXMidiSound::ClassId() const
{
    return QXClassIds::MidiSound;
}

QXResult QXMidiSound::SetFileName(const char* file)
{
    StoreFileName(file);
    return HasSource() ? manager->SetFile(source, GetFileName()) : +QXResults::NotInitialized;
}

std::unique_ptr<QXChunk> QXMidiSound::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = QXSound::SaveState(file, flags);
    // A state made without a file stays the base's own unless one of the bits 20 to 27 is set.
    if (file == nullptr && (flags & OwnSaveFlags) == 0)
        return base;
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::MidiSound, file);
    chunk->Finish();
    return chunk;
}

QXResult QXMidiSound::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXSound::LoadState(chunk, file);
    if (chunk->FindSection(OldFileSection))
        LoadFileName(*chunk, file);
    // The manager's answer is ignored, so a state also loads when there is no manager.
    SetFileName(GetFileName());
    return chunk->LoadResult();
}

int QXMidiSound::MemorySize() const
{
    return QXSound::MemorySize() + BareSize;
}

QXResult QXMidiSound::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXSound::CopyFrom(from, walk);
    if (result == QXResults::Ok)
        SetFileName(GetFileName());
    return result;
}
