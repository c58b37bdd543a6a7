#pragma once

#include "Sources/objects/QXBeObject.h"
#include "mathlib/containers/JxString.h"

/// Base of all sounds: the name of a sound file, and how scene files keep that file.
class QXSound : public QXBeObject
{
public:
    explicit QXSound(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    int MemorySize() const override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    /// Empty when there is none.
    const char* GetFileName() const { return fileName.CStr(); }

protected:
    void LoadFileName(QXChunk& chunk, const QXSceneFile* file);
    /// Keeps the file that the name leads to in the sound paths, or the name itself.
    void StoreFileName(const char* file);

    JxString fileName;

private:
    enum SaveOption : std::int32_t
    {
        ReferencesFile = 0,
        IncludesFile = 1,
        FollowsEngineSetting = 2,
    };

    std::int32_t saveOption = FollowsEngineSetting;
};
