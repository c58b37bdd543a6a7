#pragma once

#include "behavior/sounds/QXSound.h"
#include "behavior/sounds/QXSoundInterfaces.h"

/// A MIDI file, played by the context's MIDI manager.
class QXMidiSound final : public QXSound
{
public:
    explicit QXMidiSound(QXEngineContext* context, const char* name = nullptr);
    ~QXMidiSound() override;

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    int MemorySize() const override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    /// The manager's answer; -24 without one. The name is kept in any case.
    QXResult SetFileName(const char* file);

private:
    /// Whether the manager that made the source is still there to use it.
    bool HasSource() const;

    QXMidiManager* manager = nullptr;
    QXSoundSource source = nullptr;
};
