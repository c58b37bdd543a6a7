/*
 * Keeps the name of a sound file and its save option for the derived sounds. Names given by a
 * caller are resolved in the sound paths by StoreFileName; names from a state come without a
 * folder and go through LoadFileName.
 */
#include "behavior/sounds/QXSound.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXStrings.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/objects/QXObjectState.h"

namespace {
constexpr std::uint32_t FileSection = 0x1000;
constexpr int BareSize = 8;
} // namespace

QXSound::QXSound(QXEngineContext* context, const char* name) : QXBeObject(context, name)
{}

QXClassId QXSound::ClassId() const
{
    return QXClassIds::Sound;
}

std::unique_ptr<QXChunk> QXSound::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(QXBeObject::SaveState(file, flags), QXClassIds::Sound, file);

    // With saveOption 2 and an engine setting of 1 the file is included. The state still gets the
    // 2, so the setting is asked again at the next save.
    const int option = saveOption == FollowsEngineSetting ? GetContext()->GetSoundSaveOptions() : +saveOption;
    if (file != nullptr)
        file->AddMediaFile(fileName, QXPathManager::SoundPaths, option == IncludesFile);
    chunk->BeginSection(FileSection);
    chunk->PutInt(saveOption);
    JxString stored = fileName;
    chunk->PutText(fileName.IsEmpty() ? nullptr : QXStripPath(stored));
    // True for a plain sound only; derived classes may continue the chunk and finish it
    // themselves.
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Sound);
}

QXResult QXSound::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXBeObject::LoadState(chunk, file);
    if (chunk->FindSection(FileSection)) {
        saveOption = chunk->FetchInt();
        LoadFileName(*chunk, file);
    }
    return chunk->LoadResult();
}

int QXSound::MemorySize() const
{
    return QXBeObject::MemorySize() + BareSize;
}

QXResult QXSound::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXBeObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const QXSound&>(from);
    fileName = source.fileName;
    saveOption = source.saveOption;
    return QXResults::Ok;
}

void QXSound::LoadFileName(QXChunk& chunk, const QXSceneFile* file)
{
    // Without a file, "sounds/a.wav" stays when the state says "a.wav", but gives way to "b.wav".
    const JxString stored = chunk.FetchTextValue();
    // A state names the file without its folder, which the sound still knows.
    if (file != nullptr || QXFileNameIn(fileName.CStr()) != stored)
        fileName = stored;
}

void QXSound::StoreFileName(const char* file)
{
    // The copy comes first because callers pass GetFileName(), which points into fileName itself.
    JxString found = file;
    if (GetContext() != nullptr)
        GetContext()->GetPathManager()->ResolveFileName(found, QXPathManager::SoundPaths);
    fileName = found;
}
