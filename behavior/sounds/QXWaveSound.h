#pragma once

#include "Sources/objects/QXMediaObject.h"
#include "behavior/sounds/QXSound.h"
#include "behavior/sounds/QXSoundInterfaces.h"
#include "mathlib/math/JxVector.h"

#include <memory>

/// A sampled sound in a buffer of the context's sound manager. A sound reader fills the buffer, at once or as
/// a stream, unless the manager opens the file itself. Without manager the sound only keeps its settings.
class QXWaveSound final : public QXSound, public QXMediaObject
{
public:
    explicit QXWaveSound(QXEngineContext* context, const char* name = nullptr);
    ~QXWaveSound() override;

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropMissingReferences() override;
    int MemorySize() const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    const QXDataReader* GetMediaReader() const override { return reader.get(); }

    /// Loads nothing yet. -1 for null.
    QXResult SetFileName(const char* file);
    /// With report, a sound that can't be loaded is named on the console and replaced by silence.
    QXResult LoadSoundFile(bool report);
    /// For the sound manager, regularly while it plays a stream: refills the buffer behind the play position.
    /// -1 when the reader fails, -50 when nothing is streamed.
    QXResult StreamUpdate();

    /// 1 is a plain sound, 2 one with 3D values.
    int GetKind() const;
    void SetKind(int kind);
    void SetLoop(bool on);
    bool IsPlaying() const;
    /// In milliseconds; 0 while it isn't known.
    int GetDuration() const { return duration; }
    QXObject* GetAttachedObject() const;

    // Values of the playing sound, which the manager keeps. Without manager, sets do nothing.

    /// 0 to 4; 0.0 without manager.
    float GetMixingValue(int index) const;
    void SetMixingValue(int index, float value);
    void GetCone(float& inner, float& outer, float& outerLevel) const;
    void SetCone(float inner, float outer, float outerLevel);
    void GetDistances(float& minimum, float& maximum, int& word) const;
    void SetDistances(float minimum, float maximum, int word);

private:
    struct Flags
    {
        enum : std::uint32_t
        {
            Kind = 0x7,
            Loop = 0x8,
            Stream = 0x2000,
            BlockPending = 0x4000, ///< a block taken from the reader waits for room
            WhollyLoaded = 0x8000,
            StoppedAtEnd = 0x10000,
        };
    };

    bool HasFlag(std::uint32_t flag) const { return (flags & flag) != 0; }
    void SetFlag(std::uint32_t flag, bool on) { flags = on ? flags | flag : flags & ~flag; }
    /// Null without manager, or when the context put another in its place.
    QXSoundManager* GetManager() const;
    /// Null also while nothing is loaded.
    QXSoundManager* GetManagerOfSource() const { return source != nullptr ? GetManager() : nullptr; }
    void ReadValues(QXSoundMixing& mixingOut, QXSound3dValues& values3dOut) const;
    void WriteValues();
    QXSound3dValues Read3dValues(std::uint32_t mask) const;
    void LoadSettings(QXChunk& chunk);

    // Loading
    void Release();
    void ReleaseReader();
    QXResult LoadThroughReader();
    bool OpenReader();
    bool FillBuffer();
    bool LoadWhole();
    QXResult MakeBlankSound();
    /// Always false.
    bool ReportReaderFailure();

    // The buffer
    bool CopyIntoBuffer(int offset, const std::uint8_t* data, int size);
    /// Moves the first bytes into a new buffer; false when there is none to be had.
    bool ReplaceBuffer(int keptSize, int newSize);
    void Silence(int offset, int size);

    // Streaming
    bool StreamBlocks(int elapsed);
    bool WriteBlock(const std::uint8_t* data, int size);
    void SkipAhead(int elapsed);
    void FillSilence(bool advance);
    void StopAtEnd();

    QXSoundManager* manager = nullptr;
    QXSoundSource source = nullptr;
    std::uint32_t flags = 1;
    QXObjectId attachedObject = 0; ///< that the sound follows
    JxVec3 position;
    JxVec3 direction{0.0f, 0.0f, 1.0f};
    float mixing0 = 1.0f;
    QXWaveFormat format;
    QXSoundMixing mixing;
    QXSound3dValues values3d;
    // Loaded values, to be saved again while there is no source that has them
    QXSoundMixing loadedMixing{{0.0f, 0.0f, 0.0f, 0.0f, 0.0f}};
    QXSound3dValues loadedValues3d;
    std::int32_t duration = 0;

    std::unique_ptr<std::uint8_t[]> packagedFile; ///< that the reader reads, when it isn't on the disk
    QXReaderPtr<QXSoundReader> reader;            ///< while the sound loads or streams
    int writePosition = -1;                       ///< in the buffer; -1 before the first write
    int lastPlayPosition = 0;
    // In bytes since the stream began
    std::int64_t takenSize = 0;
    std::int64_t playedSize = 0;
    std::int64_t totalSize = 0;
};
