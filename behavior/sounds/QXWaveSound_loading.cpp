/*
 * Loads a sound into a buffer of the sound manager and keeps refilling that buffer when the sound
 * is streamed. LoadSoundFile first lets the manager open the file, then tries a reader plugin, and
 * with report set falls back to silence. The reader path either copies all blocks and drops the
 * reader, or keeps it for StreamUpdate, which must be called again before the play position has
 * gone once round the buffer. A stream uses the buffer as a ring: blocks go in at writePosition,
 * and playedSize against totalSize tells when the sound has ended.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/plugins/QXPluginManager.h"
#include "behavior/sounds/QXWaveSound.h"
#include "mathlib/files/JxSubFile.h"
#include "mathlib/files/QXPathSplitter.h"
#include "platform/system/SystemClock.h"

#include <algorithm>
#include <limits>

namespace {
constexpr QXResult LoadFailed = -1;
constexpr QXResult NothingStreamed = -50;
// Buffer sizes and offsets are int, so longer data is refused or cut down to this.
constexpr std::int64_t MostBytes = std::numeric_limits<int>::max();

/// Tries in a row without any data after which a reader has failed.
constexpr int MostFruitlessTries = 2000;

int BytesOf(std::uint32_t milliseconds, std::uint32_t bytesPerSecond)
{
    constexpr std::uint64_t MillisecondsPerSecond = 1000;
    // The product needs 64 bits: 30,000 ms at 176,400 bytes per second is 5,292,000,000 before the
    // division, more than 32 bits hold.
    const std::uint64_t size = std::uint64_t{milliseconds} * bytesPerSecond / MillisecondsPerSecond;
    return static_cast<int>(std::min<std::uint64_t>(size, MostBytes));
}

/// Place in a ring buffer of a position that may lie up to one length outside.
int Wrap(std::int64_t position, int bufferSize)
{
    // The length is added first because % keeps the sign of a negative number: in a buffer of
    // 1000, -300 becomes 700 and 1200 becomes 200. The buffer size must not be 0.
    return static_cast<int>((position + bufferSize) % bufferSize);
}

struct Block
{
    const std::uint8_t* data = nullptr;
    int size = 0; ///< 0 for no block
};

// Fetches what the reader decoded last without decoding further, so a block that had to wait can
// be asked for again. A failed call and an empty block look the same to the caller: size 0.
Block CurrentBlock(QXSoundReader& reader)
{
    Block block;
    return reader.GetDataBuffer(&block.data, &block.size) == 0 && block.size > 0 ? block : Block{};
}
} // namespace

QXResult QXWaveSound::LoadSoundFile(bool report)
{
    QXSoundManager* player = GetManager();
    if (player == nullptr)
        return LoadFailed;
    // This and the reading of the values must come before Release, which sets the source to null.
    const bool loadsAgain = source != nullptr;
    ReadValues(mixing, values3d);
    Release();
    SetFlag(Flags::StoppedAtEnd, false);

    if (!fileName.IsEmpty())
        source = player->OpenFile(static_cast<int>(flags & Flags::Kind), GetFileName(),
                                  HasFlag(Flags::Stream), format);
    if (source != nullptr) {
        SetFlag(Flags::WhollyLoaded, true);
        player->GetWaveFormat(source, format);
        // A new source knows nothing of the old one's values, so a repeated load writes them back.
        // A first load only has to pass on a mixing value 0 that differs from 1.
        if (loadsAgain)
            WriteValues();
        else if (mixing0 != 1.0f)
            SetMixingValue(0, mixing0);
        return QXResults::Ok;
    }
    const QXResult result = LoadThroughReader();
    // With report set, the caller gets Ok for the blank sound too, and LoadFailed only if even
    // that can't be made.
    return result == QXResults::Ok || !report ? result : MakeBlankSound();
}

void QXWaveSound::Release()
{
    ReleaseReader();
    if (QXSoundManager* player = GetManagerOfSource())
        player->ReleaseSource(source);
    source = nullptr;
    // -1 means that nothing was written yet: WriteBlock then starts at 0 without looking at the
    // play position.
    writePosition = -1;
}

void QXWaveSound::ReleaseReader()
{
    // The reader goes first, since it was opened on the memory that packagedFile owns.
    reader.reset();
    packagedFile.reset();
}

/// Silence in the place of a sound that can't be had, so that its players go on.
QXResult QXWaveSound::MakeBlankSound()
{
    constexpr std::uint32_t SamplesPerSecond = 22100;

    JxString text;
    text.PrintFormatted("QXError : Failed to load sound file (%s), creating a default blank sound.",
                        GetFileName());
    GetContext()->OutputToConsole(text.CStr(), true);

    format = {.formatTag = QXWaveFormat::Pcm,
              .channels = 1,
              .samplesPerSecond = SamplesPerSecond,
              .averageBytesPerSecond = SamplesPerSecond,
              .blockAlign = 1,
              .bitsPerSample = 8};
    SetFlag(Flags::BlockPending, false);
    SetFlag(Flags::WhollyLoaded, true);
    // With one byte per sample the byte rate equals the sample rate: a default length of 500 ms
    // gives 11,050 bytes.
    const int size = BytesOf(manager->GetDefaultBufferLength(), SamplesPerSecond);
    totalSize = size;
    source = manager->CreateSource(static_cast<int>(flags & Flags::Kind), format, size, false);
    if (source == nullptr)
        return LoadFailed;
    Silence(0, size);
    WriteValues();
    return QXResults::Ok;
}

QXResult QXWaveSound::LoadThroughReader()
{
    duration = 0;
    lastPlayPosition = 0;
    takenSize = 0;
    playedSize = 0;
    totalSize = 0;
    try {
        if (OpenReader() && FillBuffer())
            return QXResults::Ok;
    } catch (...) {
        ReportReaderFailure();
    }
    // Reached after a refusal as well as an exception, so a half-filled source or an open reader
    // is never left behind.
    Release();
    return LoadFailed;
}

bool QXWaveSound::OpenReader()
{
    if (fileName.IsEmpty())
        return false;
    const QXFileExtension extension(QXPathSplitter(GetFileName()).ExtensionPart());
    reader.reset(QXGetPluginManager()->FindSoundReader(extension.text));
    if (reader == nullptr)
        return false;
    const QXPathManager& paths = *GetContext()->GetPathManager();
    if (!paths.IsPackagedName(GetFileName()))
        return reader->OpenFile(GetFileName()) == 0;

    JxSubFile packaged;
    // A packaged sound has no file of its own to open, so the reader must be able to work from
    // memory. The bytes stay in packagedFile for as long as the reader lives.
    if ((reader->GetCapabilities() & QXReaderCapabilities::LoadsMemory) == 0 ||
        !paths.OpenPackagedFile(GetFileName(), &packaged) || packaged.Size() > MostBytes)
        return false;
    const int size = static_cast<int>(packaged.Size());
    packagedFile = std::make_unique_for_overwrite<std::uint8_t[]>(static_cast<std::size_t>(size));
    return packaged.Read(packagedFile.get(), size) == size &&
           reader->OpenMemory(packagedFile.get(), size) == 0;
}

bool QXWaveSound::FillBuffer()
{
    reader->GetWaveFormat(format);
    SetFlag(Flags::BlockPending | Flags::WhollyLoaded, false);
    const int dataSize = reader->GetDataSize();
    const int readerDuration = reader->GetDuration();
    if (dataSize < 1)
        return false;
    totalSize = dataSize;
    // Only a stream longer than the default buffer is really streamed. At 176,400 bytes per second
    // and 500 ms the limit is 88,200 bytes; a shorter sound gets a buffer of its full size and is
    // loaded whole.
    const int bufferSize =
        HasFlag(Flags::Stream)
            ? std::min(dataSize, BytesOf(manager->GetDefaultBufferLength(), format.averageBytesPerSecond))
            : dataSize;
    const bool streams = bufferSize < dataSize;
    SetFlag(Flags::WhollyLoaded, !streams);

    source = manager->CreateSource(static_cast<int>(flags & Flags::Kind), format, bufferSize, streams);
    if (source == nullptr)
        return false;
    reader->Play();
    if (streams ? StreamUpdate() != QXResults::Ok : !LoadWhole())
        return false;
    // Comes after the loading, because LoadWhole may have replaced the source by another one.
    WriteValues();
    duration = std::max(readerDuration, 0);
    return true;
}

/// Takes all blocks of the reader. Its announced size may be wrong: the buffer ends up as long as the data.
bool QXWaveSound::LoadWhole()
{
    std::int64_t loaded = 0;
    int fruitless = 0;
    for (int decoded; (decoded = reader->Decode()) != QXSoundReader::EndOfData;) {
        const Block block = decoded == QXSoundReader::BlockReady ? CurrentBlock(*reader) : Block{};
        if (block.size == 0) {
            // The count starts again with each block, so only an unbroken row of empty tries, each
            // followed by a sleep of 1 ms, ends the loading.
            if (++fruitless >= MostFruitlessTries)
                return ReportReaderFailure();
            SystemSleep(1);
            continue;
        }
        fruitless = 0;
        const std::int64_t needed = loaded + block.size;
        const std::int64_t bufferSize = manager->GetBufferSize(source);
        // Has to precede the clamp below, whose lower bound must not exceed its upper one. With
        // 900 bytes in a buffer of 1000, a block of 300 needs 1200 and the buffer grows to 2000; a
        // block of 1500 needs 2400 and gets exactly that.
        if (needed > MostBytes)
            return false;
        // Twice the size, since one more block each time would copy a long sound over and over.
        if (needed > bufferSize &&
            !ReplaceBuffer(static_cast<int>(loaded),
                           static_cast<int>(std::clamp(2 * bufferSize, needed, MostBytes))))
            return false;
        if (!CopyIntoBuffer(static_cast<int>(loaded), block.data, block.size))
            return false;
        loaded = needed;
    }
    const int size = static_cast<int>(loaded);
    const int rest = manager->GetBufferSize(source) - size;
    // Cuts the buffer to the length of the data. If no smaller one can be had, the larger stays
    // and its tail is silenced.
    if (size > 0 && rest > 0 && !ReplaceBuffer(size, size))
        Silence(size, rest);
    ReleaseReader();
    return size > 0;
}

bool QXWaveSound::ReportReaderFailure()
{
    JxString text;
    text.PrintFormatted("SoundReader Error : %s", GetFileName());
    GetContext()->OutputToConsole(text.CStr(), true);
    return false;
}

bool QXWaveSound::CopyIntoBuffer(int offset, const std::uint8_t* data, int size)
{
    QXSoundBufferPart part;
    if (manager->Lock(source, offset, size, part) != QXResults::Ok)
        return false;
    // A range that runs over the end of the ring comes in two parts: of 300 bytes with a first
    // part of 100, the other 200 go to the second. Less room than asked for counts as failure.
    const int firstSize = std::clamp(part.firstSize, 0, size);
    const int secondSize = std::clamp(part.secondSize, 0, size - firstSize);
    std::copy_n(data, firstSize, part.first);
    std::copy_n(data + firstSize, secondSize, part.second);
    manager->Unlock(source, part);
    return firstSize + secondSize == size;
}

// Moves the first keptSize bytes into a new source of newSize bytes. On failure the old source
// stays in use with its data.
bool QXWaveSound::ReplaceBuffer(int keptSize, int newSize)
{
    QXSoundSource old = source;
    source = manager->CreateSource(static_cast<int>(flags & Flags::Kind), format, newSize, false);
    bool copied = source != nullptr;
    if (copied && keptSize > 0) {
        QXSoundBufferPart part;
        copied = manager->Lock(old, 0, keptSize, part) == QXResults::Ok;
        if (copied) {
            copied = part.firstSize >= keptSize && CopyIntoBuffer(0, part.first, keptSize);
            manager->Unlock(old, part);
        }
    }
    // After the swap, old holds the source to give up in either case: the former one on success,
    // the new one, possibly null, on failure.
    if (!copied)
        std::swap(old, source);
    if (old != nullptr)
        manager->ReleaseSource(old);
    return copied;
}

void QXWaveSound::Silence(int offset, int size)
{
    constexpr std::uint16_t SignedSampleBits = 16;
    constexpr std::uint8_t UnsignedMiddle = 128;

    QXSoundBufferPart part;
    if (size <= 0 || manager->Lock(source, offset, size, part) != QXResults::Ok)
        return;
    // Samples of 16 bits are signed and rest at 0, those of 8 bits are unsigned and rest at 128.
    const std::uint8_t silent = format.bitsPerSample == SignedSampleBits ? 0 : UnsignedMiddle;
    std::fill_n(part.first, part.firstSize, silent);
    std::fill_n(part.second, part.secondSize, silent);
    manager->Unlock(source, part);
}

QXResult QXWaveSound::StreamUpdate()
{
    QXSoundManager* player = GetManagerOfSource();
    const int bufferSize = player != nullptr ? player->GetBufferSize(source) : 0;
    // A wholly loaded sound has given up its reader and ends here.
    if (bufferSize <= 0 || reader == nullptr)
        return NothingStreamed;
    const int playPosition = player->GetPlayPosition(source);
    const int elapsed = playPosition - lastPlayPosition;
    // A smaller position than last time means the ring was passed: from 900 to 100 in a buffer of
    // 1000 gives -800, thus 200 bytes played.
    playedSize += elapsed < 0 ? elapsed + bufferSize : elapsed;
    if (playedSize > totalSize) {
        if (player->IsPlaying(source))
            StopAtEnd();
        return QXResults::Ok;
    }
    lastPlayPosition = playPosition;
    try {
        if (StreamBlocks(elapsed))
            return QXResults::Ok;
    } catch (...) {
        ReportReaderFailure();
    }
    return LoadFailed;
}

/// Takes blocks until one has to wait or there are no more for now; false when the reader failed.
bool QXWaveSound::StreamBlocks(int elapsed)
{
    if (HasFlag(Flags::BlockPending)) {
        const Block block = CurrentBlock(*reader);
        // The waiting block is tried before any new Decode, which would move the reader past it.
        // It goes on waiting only if it has data and still finds no room.
        SetFlag(Flags::BlockPending, block.size > 0 && !WriteBlock(block.data, block.size));
        return true;
    }
    int fruitless = 0;
    while (!HasFlag(Flags::BlockPending)) {
        switch (reader->Decode()) {
        case QXSoundReader::BlockReady: {
            const Block block = CurrentBlock(*reader);
            // Such a block would wait forever, as no play position ever makes room for it.
            if (block.size > manager->GetBufferSize(source))
                return ReportReaderFailure();
            SetFlag(Flags::BlockPending, block.size == 0 || !WriteBlock(block.data, block.size));
            fruitless = 0;
            break;
        }
        case QXSoundReader::EndOfData:
            if (HasFlag(Flags::Loop)) {
                // Counts the new pass from its own start: with 1000 bytes taken and 800 played,
                // playedSize becomes -200 and reaches 0 when the old pass has been heard.
                playedSize -= takenSize;
                takenSize = 0;
                reader->Seek(0);
                reader->Play();
            } else {
                FillSilence(true);
            }
            return true;
        default:
            if (++fruitless < MostFruitlessTries)
                break;
            [[fallthrough]];
        case QXSoundReader::NothingYet:
            SkipAhead(elapsed);
            return true;
        }
    }
    return true;
}

/// False when the block would cover what wasn't played yet.
bool QXWaveSound::WriteBlock(const std::uint8_t* data, int size)
{
    const int bufferSize = manager->GetBufferSize(source);
    const int playPosition = manager->GetPlayPosition(source);
    if (size > bufferSize)
        return false;
    if (writePosition < 0) {
        writePosition = 0;
    } else {
        const std::int64_t end = std::int64_t{writePosition} + size;
        // Both ends count as a collision when the block doesn't reach the buffer's end. Otherwise
        // it covers two stretches: 300 bytes at 900 in a buffer of 1000 collide with positions
        // from 900 up and below 200.
        const bool collides = end < bufferSize
                                  ? writePosition <= playPosition && playPosition <= end
                                  : playPosition >= writePosition || playPosition < end % bufferSize;
        if (collides)
            return false;
    }
    if (!CopyIntoBuffer(writePosition, data, size))
        return false;
    writePosition = Wrap(std::int64_t{writePosition} + size, bufferSize);
    takenSize += size;
    return true;
}

/// Lets the playing go on through silence until the reader has more.
void QXWaveSound::SkipAhead(int elapsed)
{
    constexpr int SkippedPart = 4;
    constexpr int LowPart = 10;

    const int bufferSize = manager->GetBufferSize(source);
    const int skipped = bufferSize / SkippedPart;
    FillSilence(false);
    // Before the first block, a quarter of silence is played in front of the data, so the total
    // grows by it.
    if (writePosition < 0) {
        writePosition = skipped;
        totalSize += skipped;
        return;
    }
    const int distance = writePosition - manager->GetPlayPosition(source);
    // Distance in the direction of playing: writing at 20 and playing at 950 of 1000 gives -930,
    // thus 70. That is below a tenth, so writing moves on by at least 250.
    const int ahead = distance > 0 ? distance : distance + bufferSize;
    if (ahead < bufferSize / LowPart) {
        // What was skipped counts as not played.
        writePosition = Wrap(std::int64_t{writePosition} + std::max(skipped, elapsed), bufferSize);
        playedSize -= std::max(skipped, elapsed);
    }
}

/// Silences all that was played, the whole buffer before the first write.
void QXWaveSound::FillSilence(bool advance)
{
    const int bufferSize = manager->GetBufferSize(source);
    const int start = std::max(writePosition, 0);
    int size = bufferSize;
    // Runs from the write position round to the play position: 900 and 200 in a buffer of 1000
    // give 300 bytes. Equal positions give 0 and nothing is silenced.
    if (writePosition >= 0)
        size = Wrap(std::int64_t{manager->GetPlayPosition(source)} - start, bufferSize);
    Silence(start, size);
    if (advance)
        writePosition = Wrap(std::int64_t{start} + size, bufferSize);
}

void QXWaveSound::StopAtEnd()
{
    manager->Stop(this, source);
    try {
        reader->Stop();
    } catch (...) {
        ReportReaderFailure();
    }
    // Set even if the reader threw, since the source has been stopped by then.
    SetFlag(Flags::StoppedAtEnd, true);
}
