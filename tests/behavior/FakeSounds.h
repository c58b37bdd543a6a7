/*
 * Stands in for sound hardware and for a sound decoder in tests. The manager registers itself with
 * the context, and creating, locking and playing all work on its one list of sources, so a test
 * can write through Lock and hear the result through Play. The reader takes its bytes and its
 * planned faults from a single static Setup, which a test fills after Register because Register
 * resets it. Decode chooses the block that GetDataBuffer then hands out, so the two are called in
 * that order.
 */
#pragma once

#include "Sources/QXEngineContext.h"
#include "Sources/plugins/QXPluginManager.h"
#include "behavior/sounds/QXSoundInterfaces.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

/// Keeps the buffers of wave sounds and plays them byte by byte. The engine context owns it.
class FakeSoundManager final : public QXSoundManager
{
public:
    // Callers hold its address as an opaque QXSoundSource. The list keeps sources by unique_ptr,
    // so the address stays good when the list grows or others are released.
    struct Source
    {
        int kind = 0;
        QXWaveFormat format;
        std::vector<std::uint8_t> buffer;
        bool stream = false;
        int playPosition = 0;
        bool playing = false;
        QXSoundMixing mixing;
        QXSound3dValues values;
    };

    explicit FakeSoundManager(QXEngineContext* context)
        : QXSoundManager(context, QXSoundManagerGuid, "fake sound manager")
    {
        context->RegisterManager(this);
    }
    /// Whoever leaves a source behind is found by the tests.
    ~FakeSoundManager() override { EXPECT_TRUE(sources.empty()); }

    /// The source made last.
    Source& Last() { return *sources.back(); }

    /// Plays on and answers what was heard.
    std::vector<std::uint8_t> Play(int count)
    {
        // Needs a source with a non-empty buffer, since the wrap divides by its size. With 1000
        // bytes, position 990 and a count of 20, it returns bytes 990 to 999 and then 0 to 9, and
        // leaves the position at 10. The source stays marked as playing afterwards, until Stop.
        std::vector<std::uint8_t> heard;
        Last().playing = true;
        for (int i = 0; i < count; ++i) {
            heard.push_back(Last().buffer[Last().playPosition]);
            Last().playPosition = (Last().playPosition + 1) % static_cast<int>(Last().buffer.size());
        }
        return heard;
    }

    std::uint32_t GetCapabilities() const override { return 0; }
    QXSoundSource CreateSource(int kind, const QXWaveFormat& format, int size, bool stream) override
    {
        // Refused before anything is stored, so a test can lower largestBuffer to play out a
        // failed creation.
        if (size > largestBuffer)
            return nullptr;
        sources.push_back(std::make_unique<Source>());
        Last().kind = kind;
        Last().format = format;
        // A fill other than zero lets a test tell bytes that were never written from written
        // silence.
        Last().buffer.resize(size, 0xEE);
        Last().stream = stream;
        return sources.back().get();
    }
    void ReleaseSource(QXSoundSource source) override
    {
        // Exactly one entry must match, so releasing a source twice, or a pointer that was not
        // made here, fails the test. Erasing the entry also destroys the source.
        EXPECT_EQ(std::erase_if(sources, [&](const auto& one) { return one.get() == source; }), 1u);
    }
    void SetLooping(QXWaveSound*, QXSoundSource, bool) override {}
    int GetPlayPosition(QXSoundSource source) override { return Of(source).playPosition; }
    void Stop(QXWaveSound*, QXSoundSource source) override { Of(source).playing = false; }
    bool IsPlaying(QXSoundSource source) override { return Of(source).playing; }
    void GetWaveFormat(QXSoundSource source, QXWaveFormat& format) override { format = Of(source).format; }
    int GetBufferSize(QXSoundSource source) override { return static_cast<int>(Of(source).buffer.size()); }
    QXResult Lock(QXSoundSource source, int offset, int size, QXSoundBufferPart& part) override
    {
        std::vector<std::uint8_t>& buffer = Of(source).buffer;
        const int total = static_cast<int>(buffer.size());
        // An offset equal to the total is refused, while a size equal to the total is allowed at
        // each valid offset and covers the whole ring once.
        if (offset < 0 || offset >= total || size > total)
            return -1;
        part.first = buffer.data() + offset;
        // The buffer is a ring, so a range past its end goes on at its start. With 1000 bytes,
        // offset 900 and size 300, the first part is 100 bytes at 900 and the second 200 bytes at
        // 0. When the range fits, secondSize is 0 although second still points at the start.
        part.firstSize = std::min(size, total - offset);
        part.second = buffer.data();
        part.secondSize = size - part.firstSize;
        return 0;
    }
    void Unlock(QXSoundSource, const QXSoundBufferPart&) override {}
    void SetKind(QXSoundSource source, int kind) override { Of(source).kind = kind; }
    int GetKind(QXSoundSource source) override { return Of(source).kind; }
    void TransferMixing(QXSoundSource source, std::uint32_t mask, QXSoundMixing& values, bool set) override
    {
        for (int i = 0; i < QXSoundMixing::Count; ++i) {
            float& own = Of(source).mixing.values[i];
            // The shift binds before the mask test, so bit i above Mixing0 selects value i. With
            // set the value goes from the caller to the source, otherwise the other way; values
            // that are not selected stay untouched on both sides.
            if ((mask & QXSoundValueMask::Mixing0 << i) != 0)
                (set ? own : values.values[i]) = set ? values.values[i] : own;
        }
    }
    void Transfer3dValues(QXSoundSource source, std::uint32_t mask, QXSound3dValues& values,
                          bool set) override
    {
        // The target is a reference, so writes reach the source or the caller, while the origin is
        // a copy.
        QXSound3dValues& to = set ? Of(source).values : values;
        const QXSound3dValues from = set ? values : Of(source).values;
        // An equality test, not a bit test: just the full mask copies the whole structure. Other
        // masks move no more than the cone and distance groups below.
        if (mask == QXSoundValueMask::All3d)
            to = from;
        if ((mask & QXSoundValueMask::Cone) != 0) {
            to.innerConeAngle = from.innerConeAngle;
            to.outerConeAngle = from.outerConeAngle;
            to.outerLevel = from.outerLevel;
        }
        if ((mask & QXSoundValueMask::Distances) != 0) {
            to.minimumDistance = from.minimumDistance;
            to.maximumDistance = from.maximumDistance;
            to.distanceWord = from.distanceWord;
        }
    }
    std::uint32_t GetDefaultBufferLength() const override { return bufferLength; }
    QXSoundSource OpenFile(int kind, const char*, bool stream, QXWaveFormat&) override
    {
        // The source gets a buffer of one byte and a default format; the caller's format is not
        // filled in. The largestBuffer limit holds here too.
        return opensFiles ? CreateSource(kind, {}, 1, stream) : nullptr;
    }

    // The newest stands at the back, which Last relies on. Must be empty again when the manager is
    // destroyed.
    std::vector<std::unique_ptr<Source>> sources;
    std::uint32_t bufferLength = 1000;
    bool opensFiles = false;
    int largestBuffer = 1 << 20;

private:
    // Undoes the opaque handle without a check, so the source must come from CreateSource and not
    // be released yet.
    static Source& Of(QXSoundSource source) { return *static_cast<Source*>(source); }
};

/// Hands out the bytes of Setup in blocks of random sizes, for files named *.fakesound.
class FakeSoundReader final : public QXSoundReader
{
public:
    // One instance serves all readers, so a test can steer and watch readers that the engine
    // creates by itself.
    struct Setup
    {
        std::vector<std::uint8_t> data;
        int announcedSize = 0;
        int largestBlock = 100;
        int idleEvery = 0;   ///< each so many Decodes there is nothing yet
        int failsAfter = 0;  ///< throws after so many Decodes
        int endlessCode = 0; ///< Decode answers this alone
        int openReaders = 0;
        std::string openedMemory;
    };
    static Setup& Current()
    {
        static Setup setup;
        return setup;
    }

    /// Makes the running engine know the reader.
    static void Register()
    {
        // Clears what an earlier test left. This also zeroes openReaders, so no reader may still
        // be alive here, or its destructor would count below zero.
        Current() = {};
        const QXPluginEntry entry = Entry();
        QXGetPluginManager()->RegisterPlugin(0, &entry, nullptr,
                                             [](int) -> QXDataReader* { return new FakeSoundReader; });
        QXGetPluginManager()->AddPluginFile("fake sounds", 1);
    }

    FakeSoundReader() { ++Current().openReaders; }
    ~FakeSoundReader() override { --Current().openReaders; }

    const QXPluginEntry* GetPluginEntry() const override
    {
        // Static, because the caller gets a pointer that must outlive this call.
        static const QXPluginEntry entry = Entry();
        return &entry;
    }
    int GetCapabilities() const override
    {
        return QXReaderCapabilities::LoadsFiles | QXReaderCapabilities::LoadsMemory;
    }
    int OpenFile(const char*) override { return 0; }
    int OpenMemory(const void* data, int size) override
    {
        Current().openedMemory.assign(static_cast<const char*>(data), static_cast<std::size_t>(size));
        return 0;
    }
    int Decode() override
    {
        const Setup& setup = Current();
        ++decodes;
        // Faults are tried in a fixed order: throwing, then the endless code, then idling. With
        // failsAfter at 3 the fourth call throws.
        if (setup.failsAfter > 0 && decodes > setup.failsAfter)
            throw std::runtime_error("damaged sound");
        if (setup.endlessCode != 0)
            return setup.endlessCode;
        // Counts all calls, so idleEvery at 3 makes calls 3, 6 and 9 idle. An idle call keeps the
        // current block and position, and a value of 1 would never deliver.
        if (setup.idleEvery > 0 && decodes % setup.idleEvery == 0)
            return NothingYet;
        // Steps past the block handed out before. Zeroing the size keeps a repeated call at the
        // end, or while stopped, from stepping twice.
        next += blockSize;
        blockSize = 0;
        if (!delivers || next >= static_cast<int>(setup.data.size()))
            return EndOfData;
        const int left = static_cast<int>(setup.data.size()) - next;
        // Between 1 and largestBlock bytes, cut to what is left. At least one byte is left here,
        // so a block is never empty; largestBlock must not be 0.
        blockSize = std::min<int>(left, 1 + static_cast<int>(random() % setup.largestBlock));
        return BlockReady;
    }
    // Points into the Setup data instead of copying, so the bytes hold until a test changes that
    // vector.
    int GetDataBuffer(const std::uint8_t** data, int* size) override
    {
        *data = Current().data.data() + next;
        *size = blockSize;
        return 0;
    }
    void GetWaveFormat(QXWaveFormat& format) override
    {
        // One channel of 8 bits at 1000 samples a second, so a thousand bytes last one second.
        format = {QXWaveFormat::Pcm, 1, 1000, 1000, 1, 8, 0};
    }
    int GetDataSize() override { return Current().announcedSize; }
    int GetDuration() override { return 1234; }
    void Play() override { delivers = true; }
    void Stop() override { delivers = false; }
    void Seek(int position) override
    {
        next = position;
        // Without this the next Decode would add the old block to the new position and skip bytes.
        blockSize = 0;
    }

private:
    static QXPluginEntry Entry()
    {
        return QXPluginEntry({0x50D1, 1}, QXFileExtension("fakesound"), "fake sounds", "", "", 1, nullptr,
                             nullptr, QXSoundReaders);
    }

    // The fixed seed gives each reader the same series of block sizes, so failures repeat.
    std::mt19937 random{17};
    int decodes = 0;
    int next = 0;
    int blockSize = 0;
    bool delivers = false;
};
