#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "Sources/plugins/QXDataReader.h"
#include "mathlib/containers/QXGuid.h"

#include <cstdint>

class QXWaveSound;

/// Format of a wave sound's samples, as files and chunks hold it.
struct QXWaveFormat
{
    static constexpr std::uint16_t Pcm = 1;

    std::uint16_t formatTag = 0;
    std::uint16_t channels = 0;
    std::uint32_t samplesPerSecond = 0;
    std::uint32_t averageBytesPerSecond = 0;
    std::uint16_t blockAlign = 0; ///< bytes of one sample of all channels
    std::uint16_t bitsPerSample = 0;
    std::uint16_t extraSize = 0;
};

/// Chooses values of the two records below.
struct QXSoundValueMask
{
    enum : std::uint32_t
    {
        Mixing0 = 0x10, ///< the bits of the further mixing values follow
        Mixing = 0x1F0,
        MixingOf3dSounds = 0xF0,
        Cone = 0x1000,
        Distances = 0x2000,
        All3d = 0xFF000,
    };
};

/// What each value means is up to the sound manager.
struct QXSoundMixing
{
    static constexpr int Count = 5;
    float values[Count] = {1.0f, 1.0f, 1.0f, 0.5f, 0.0f};
};

/// Angles in degrees. The meaning of the nameless fields is up to the sound manager.
struct QXSound3dValues
{
    std::uint16_t word = 0;
    std::uint16_t distanceWord = 0;
    float innerConeAngle = 360.0f;
    float outerConeAngle = 360.0f;
    float outerLevel = 0.0f;
    float minimumDistance = 10.0f;
    float maximumDistance = 20.0f;
    float further[8] = {};
    float last[4] = {1.0f, 0.0f, 1.0f, 0.0f};
};

/// A manager's own handle of one sample buffer or MIDI player.
using QXSoundSource = void*;

/// A part of a source's buffer, opened for writing and reading. The second piece is there when the part wraps
/// around the buffer's end.
struct QXSoundBufferPart
{
    std::uint8_t* first = nullptr;
    int firstSize = 0;
    std::uint8_t* second = nullptr;
    int secondSize = 0;
};

inline constexpr QXGuid QXSoundManagerGuid{0xDCE135F6, 0};
inline constexpr QXGuid QXMidiManagerGuid{0x594154A6, 0};

/// Plays the buffers of wave sounds. The engine has none of its own: the application or a plug-in registers
/// one under QXSoundManagerGuid. Sources handed to it are its own and never null.
class QXSoundManager : public QXBaseManager
{
public:
    using QXBaseManager::QXBaseManager;

    enum Capabilities : std::uint32_t
    {
        ChangesKindInPlace = 0x1,
    };
    virtual std::uint32_t GetCapabilities() const = 0;

    /// Null when there is no such source to be had.
    virtual QXSoundSource CreateSource(int kind, const QXWaveFormat& format, int size, bool stream) = 0;
    virtual void ReleaseSource(QXSoundSource source) = 0;

    virtual void SetLooping(QXWaveSound* sound, QXSoundSource source, bool on) = 0;
    /// Byte in the buffer that is heard now.
    virtual int GetPlayPosition(QXSoundSource source) = 0;
    virtual void Stop(QXWaveSound* sound, QXSoundSource source) = 0;
    virtual bool IsPlaying(QXSoundSource source) = 0;

    virtual void GetWaveFormat(QXSoundSource source, QXWaveFormat& format) = 0;
    virtual int GetBufferSize(QXSoundSource source) = 0;
    /// 0 for success; then Unlock follows.
    virtual QXResult Lock(QXSoundSource source, int offset, int size, QXSoundBufferPart& part) = 0;
    virtual void Unlock(QXSoundSource source, const QXSoundBufferPart& part) = 0;

    virtual void SetKind(QXSoundSource source, int kind) = 0;
    virtual int GetKind(QXSoundSource source) = 0;
    /// Both copy the masked values into the source with set, else out of it.
    virtual void TransferMixing(QXSoundSource source, std::uint32_t mask, QXSoundMixing& values,
                                bool set) = 0;
    virtual void Transfer3dValues(QXSoundSource source, std::uint32_t mask, QXSound3dValues& values,
                                  bool set) = 0;

    /// Milliseconds of sound that the buffer of a stream holds.
    virtual std::uint32_t GetDefaultBufferLength() const = 0;
    /// A source that plays the file without help; null when the manager can't.
    virtual QXSoundSource OpenFile(int kind, const char* fileName, bool stream, QXWaveFormat& format) = 0;
};

/// Plays MIDI files; registered like the sound manager, under QXMidiManagerGuid.
class QXMidiManager : public QXBaseManager
{
public:
    using QXBaseManager::QXBaseManager;

    virtual QXSoundSource CreateSource(void* mainWindow) = 0;
    virtual void ReleaseSource(QXSoundSource source) = 0;
    virtual QXResult SetFile(QXSoundSource source, const char* fileName) = 0;
};

/// Decodes a sound file block by block. Any operation may throw; the sound then gives up the file.
class QXSoundReader : public QXDataReader
{
public:
    enum DecodeResult : int
    {
        BlockReady = 0,
        EndOfData = -2,
        NothingYet = -3, ///< no block at the moment
    };

    /// 0 for success.
    virtual int OpenFile(const char* fileName) = 0;
    /// Prepares the next block. Answers other than DecodeResult ask for another try.
    virtual int Decode() = 0;
    /// The present block, the same until the next Decode; 0 for success.
    virtual int GetDataBuffer(const std::uint8_t** data, int* size) = 0;
    virtual void GetWaveFormat(QXWaveFormat& format) = 0;
    /// Of the whole sound in bytes; below 1 when the reader can't tell.
    virtual int GetDataSize() = 0;
    /// In milliseconds; 0 when the reader can't tell.
    virtual int GetDuration() = 0;

    /// Delivers blocks from the present position on.
    virtual void Play() = 0;
    virtual void Stop() = 0;
    /// To a byte of the data.
    virtual void Seek(int position) = 0;
    /// Opens a file that is in memory and stays there until the reader ends; 0 for success.
    virtual int OpenMemory(const void* data, int size) = 0;
};
