/*
 * Drives wave and MIDI sounds through fake managers and a fake reader, so that the bytes in a
 * sound's buffer and the words in its saved chunk can be compared exactly. The fixture makes the
 * context and the manager; a test then sets up the shared reader and the manager's switches before
 * it loads a sound, because loading is what consults them. Settings reach a sound through its
 * setters or through a chunk written word by word in the layout of a given object version. The
 * streaming tests extend the same fixture and alternate playing with StreamUpdate.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/managers/QXVariableManager.h"
#include "behavior/sounds/QXMidiSound.h"
#include "behavior/sounds/QXWaveSound.h"
#include "mathlib/files/JxFilePackage.h"
#include "tests/behavior/FakeSounds.h"
#include "tests/support/EngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <bit>

namespace {
// All save flags. The settings section depends on the upper 16 bits, since the first test finds
// none after a save with 0xFFFF.
constexpr std::uint32_t Everything = ~0u;
// Holds an integer and then the file name, and is written even when the save flags are 0.
constexpr std::uint32_t FileSection = 0x1000;
constexpr std::uint32_t SettingsSection = 0x400000;

class QXSoundTest : public EngineTest
{
protected:
    QXSoundTest()
    {
        FakeSoundReader::Register();
        MakeContext();
        // Comes after MakeContext because the constructor takes the finished context. The fixture
        // keeps a plain pointer and does not delete it.
        manager = new FakeSoundManager(context);
    }
    ~QXSoundTest() override
    {
        // A sound that still streams keeps its reader open, so the sounds have to go before the
        // readers are counted. What is still open after that has leaked.
        context->ClearAll();
        EXPECT_EQ(reader.openReaders, 0);
    }

    // Only names the file. Nothing is loaded until the test calls LoadSoundFile, so it can still
    // change the reader or the manager in between.
    QXWaveSound* Make(const char* file = "sound.fakesound")
    {
        auto* sound = Create<QXWaveSound>(QXClassIds::WaveSound, "Sound");
        sound->SetFileName(file);
        return sound;
    }
    /// A sound's settings, as a chunk of the given object version has them.
    QXWaveSound* Load(int version, const std::vector<std::uint32_t>& settings)
    {
        QXWaveSound* sound = Create<QXWaveSound>(QXClassIds::WaveSound);
        const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::WaveSound);
        chunk->BeginSection(FileSection);
        // The version decides how the words of the settings section are read, so it has to match
        // the layout of the given settings.
        chunk->SetObjectVersion(version);
        chunk->PutInt(0);
        chunk->PutText("sound.fakesound");
        chunk->BeginSection(SettingsSection);
        for (const std::uint32_t word : settings)
            chunk->PutDword(word);
        EXPECT_EQ(sound->LoadState(chunk.get(), nullptr), 0);
        return sound;
    }
    static std::vector<std::uint8_t> SomeData(int size)
    {
        std::vector<std::uint8_t> data(size);
        // Multiplying by 7 alone would repeat after 256 bytes. Adding i / 251 breaks that: byte 0
        // is 0, but byte 256 is 1792 + 1 = 1793, which wraps to 1. A block that is lost, repeated
        // or swapped therefore shows up in a comparison.
        for (int i = 0; i < size; ++i)
            data[i] = static_cast<std::uint8_t>(i * 7 + i / 251);
        return data;
    }

    FakeSoundManager* manager;
    // A reference, not a copy: what a test writes here changes what the fake readers do from then
    // on, even between two loads of one sound.
    FakeSoundReader::Setup& reader = FakeSoundReader::Current();
};

// Gives the bits of a float as a chunk stores them, not its rounded value: 1.0f becomes
// 0x3F800000, not 1.
constexpr std::uint32_t Word(float value)
{
    return std::bit_cast<std::uint32_t>(value);
}

TEST_F(QXSoundTest, SavesItsSettingsWordByWordAndLoadsThem)
{
    reader.data = SomeData(50);
    reader.announcedSize = 50;
    QXWaveSound* sound = Make();
    sound->SetKind(2);
    sound->SetLoop(true);
    // Loaded before the mixing values are set, so that they go to a real source of the manager.
    ASSERT_EQ(sound->LoadSoundFile(false), 0);
    sound->SetMixingValue(0, 0.25f);
    sound->SetMixingValue(2, 0.5f);
    sound->SetMixingValue(3, 0.75f);
    sound->SetMixingValue(4, 0.125f);
    sound->SetCone(30.0f, 60.0f, 0.5f);
    sound->SetDistances(3.0f, 7.0f, 9);

    const std::unique_ptr<QXChunk> chunk = sound->SaveState(nullptr, Everything);
    ASSERT_TRUE(chunk->FindSection(SettingsSection));
    // The first word is 0x8000 for wholly loaded, 0x8 for the loop and 2 for the kind. The next
    // four are mixing values 3, 0, 4 and 2, in that order. Behind the attached object each vector
    // stands as its size of 12 bytes and three floats, here (0, 0, 0) and (0, 0, 1), and a last 0
    // ends the section.
    std::uint32_t expected[] = {
        0x800A, // loops, of kind 2, wholly loaded
        Word(0.75f), Word(0.25f), Word(0.125f),
        Word(0.5f),  0,           0,
        0,           Word(30.0f), Word(60.0f),
        Word(0.5f),  Word(3.0f),  Word(7.0f),
        9,
        0, // attached to nothing
        12,          0,           0,
        0,           12,          0,
        0,           Word(1.0f),  0,
    };
    for (const std::uint32_t word : expected)
        EXPECT_EQ(chunk->FetchDword(), word);
    // All 24 words are used up, so a setting added to the end of the section would be noticed
    // here.
    EXPECT_EQ(chunk->WordsLeft(), 0);

    // Takes the expected words by reference, so the change made between the two calls counts for
    // the second. A failed ASSERT leaves only the lambda, not the test.
    const auto expectSettings = [&](QXWaveSound* other, const char* what) {
        const std::unique_ptr<QXChunk> again = other->SaveState(nullptr, Everything);
        ASSERT_TRUE(again->FindSection(SettingsSection));
        for (const std::uint32_t word : expected)
            EXPECT_EQ(again->FetchDword(), word) << what;
        EXPECT_STREQ(other->GetFileName(), "sound.fakesound");
        EXPECT_EQ(other->GetDuration(), 1234);
    };
    QXWaveSound* loaded = Create<QXWaveSound>(QXClassIds::WaveSound);
    ASSERT_EQ(loaded->LoadState(chunk.get(), nullptr), 0);
    expectSettings(loaded, "loaded");
    // Index 3 is mixing value 4, which was set to 0.125. The sound loaded from the chunk keeps it,
    // while the copy is expected to have 0.
    expected[3] = 0; // sources with 3D values don't read this one back
    expectSettings(static_cast<QXWaveSound*>(context->CopyObject(sound)), "copy");
    // Without a file and with none of its flags it saves what every sound has.
    EXPECT_FALSE(sound->SaveState(nullptr, 0xFFFF)->FindSection(SettingsSection));
}

TEST_F(QXSoundTest, LoadsSettingsOfOlderVersions)
{
    reader.data = SomeData(50);
    reader.announcedSize = 50;
    const float cone = 45.0f;
    const auto coneOf = [](const QXWaveSound* sound) {
        float inner, outer, level;
        sound->GetCone(inner, outer, level);
        return inner;
    };
    // Version 1 has nine words. LoadState brings in the sound data itself, as the manager's buffer
    // is full without a call of LoadSoundFile.
    const QXWaveSound* oldest = Load(1, {0, 0, 0, 0, 0, 0, 0, 0, 1});
    EXPECT_EQ(manager->Last().buffer, reader.data);
    EXPECT_STREQ(oldest->GetFileName(), "sound.fakesound");
    // Version 2 has 20 words, two more than the later layout below: they stand at indexes 2 and 3,
    // behind mixing value 3. The inner cone angle is therefore at index 10 here and at index 8
    // there.
    const QXWaveSound* second =
        Load(2, {2,          Word(0.3f), 0, 0,          Word(0.2f), Word(0.4f), Word(0.6f), 0, 0, 0,
                 Word(cone), 0,          0, Word(5.0f), Word(6.0f), 1,          0,          0, 0, 0});
    EXPECT_EQ(coneOf(second), cone);
    EXPECT_FLOAT_EQ(second->GetMixingValue(3), 0.3f);
    EXPECT_FLOAT_EQ(second->GetMixingValue(2), 0.6f);
    const auto third = {2u, Word(0.3f), Word(0.2f), Word(0.4f), Word(0.6f), 0u, 0u, 0u, Word(cone),
                        0u, 0u,         Word(5.0f), Word(6.0f), 1u,         0u, 0u, 0u, 0u};
    // The same 18 words are loaded under both versions. Version 9 ignores the saved cone and gives
    // 360, version 10 takes the 45, so the border between the two must stay exactly here.
    EXPECT_EQ(coneOf(Load(9, third)), 360.0f);
    EXPECT_EQ(coneOf(Load(10, third)), cone);
}

TEST_F(QXSoundTest, AnswersWithoutManagers)
{
    // Deleted before any sound exists, so none of them can have a source. The manager member must
    // not be used in the rest of this test.
    delete manager;
    QXWaveSound* sound = Make("C:\\sounds\\ding.fakesound");
    // Asking for a blank sound on failure does not help either, since no manager is there to hold
    // its buffer.
    EXPECT_EQ(sound->LoadSoundFile(true), -1);
    EXPECT_EQ(sound->StreamUpdate(), -50);
    EXPECT_EQ(sound->SetFileName(nullptr), -1);
    EXPECT_EQ(sound->GetKind(), 1);
    EXPECT_FALSE(sound->IsPlaying());
    // Without a source this mixing value is dropped and reads back as 0.
    sound->SetMixingValue(3, 0.7f);
    EXPECT_EQ(sound->GetMixingValue(3), 0.0f);
    EXPECT_TRUE(console.empty());

    // The chunk gets only the last part of the path, "ding.fakesound", although the sound keeps
    // the whole of it.
    const std::unique_ptr<QXChunk> chunk = sound->SaveState(nullptr, 0);
    ASSERT_TRUE(chunk->FindSection(FileSection));
    EXPECT_EQ(chunk->FetchInt(), 2);
    EXPECT_STREQ(chunk->FetchTextValue().CStr(), "ding.fakesound");
    // The bare name from the chunk is loaded into the sound that still knows the full path, and
    // must not replace it.
    EXPECT_EQ(sound->LoadState(chunk.get(), nullptr), 0);
    EXPECT_STREQ(sound->GetFileName(), "C:\\sounds\\ding.fakesound") << "a reset knows the folder";

    // What was loaded is saved again.
    const auto settings = {1u, Word(0.3f),  Word(0.2f), Word(0.4f), Word(0.6f), 0u,         0u,
                           0u, Word(45.0f), Word(0.1f), Word(0.7f), Word(5.0f), Word(6.0f), 1u};
    // The 14 settings are copied and filled up with zeros to 18 words: index 14 is the attached
    // object, 15 and 16 are the sizes of the two vectors, and 17 is the last word. Only the 14 are
    // compared after saving.
    std::vector<std::uint32_t> whole = settings;
    whole.resize(18); // attached to nothing, without vectors
    const std::unique_ptr<QXChunk> again = Load(10, whole)->SaveState(nullptr, Everything);
    ASSERT_TRUE(again->FindSection(SettingsSection));
    for (const std::uint32_t word : settings)
        EXPECT_EQ(again->FetchDword(), word);

    auto* midi = Create<QXMidiSound>(QXClassIds::MidiSound);
    // The call fails without a manager, yet the name is kept, so that it can still be saved and
    // copied.
    EXPECT_EQ(midi->SetFileName("song.mid"), -24);
    EXPECT_STREQ(midi->GetFileName(), "song.mid");
    EXPECT_STREQ(static_cast<QXMidiSound*>(context->CopyObject(midi))->GetFileName(), "song.mid");
}

/// Knows one song.
class FakeMidiManager final : public QXMidiManager
{
public:
    explicit FakeMidiManager(QXEngineContext* context)
        : QXMidiManager(context, QXMidiManagerGuid, "fake midi")
    {
        context->RegisterManager(this);
    }
    // Each source is the manager itself, so sources can't be told apart; only their number is
    // tracked, and it is 0 again once each one is released.
    QXSoundSource CreateSource(void*) override
    {
        ++sourceCount;
        return this;
    }
    void ReleaseSource(QXSoundSource) override { --sourceCount; }
    QXResult SetFile(QXSoundSource, const char* file) override
    {
        // Noted before the result is decided, so that files which fail are in the list too.
        played.push_back(file);
        return played.back() == "song.mid" ? 0 : -11;
    }

    int sourceCount = 0;
    std::vector<std::string> played;
};

TEST_F(QXSoundTest, MidiSoundsPlayTheirFileThroughTheManager)
{
    auto* midi = new FakeMidiManager(context);
    auto* sound = Create<QXMidiSound>(QXClassIds::MidiSound);
    EXPECT_EQ(sound->SetFileName("missing.mid"), -11);
    EXPECT_EQ(sound->SetFileName("song.mid"), 0);
    // The copy gets its own source and sets the file on it, which is the third name in the list
    // below.
    context->CopyObject(sound);
    const std::unique_ptr<QXChunk> state = sound->SaveState(nullptr, Everything);
    // Another file is set first, so that the load has to bring back "song.mid" and can't pass by
    // doing nothing.
    sound->SetFileName("missing.mid");
    EXPECT_EQ(sound->LoadState(state.get(), nullptr), 0);
    EXPECT_EQ(midi->played,
              (std::vector<std::string>{"missing.mid", "song.mid", "song.mid", "missing.mid", "song.mid"}));
    // One source for the sound and one for its copy. Setting files and loading a state reuse the
    // source that is there.
    EXPECT_EQ(midi->sourceCount, 2);
    // The manager is still read after this, so clearing the context must release the sources but
    // leave the manager alive.
    context->ClearAll();
    EXPECT_EQ(midi->sourceCount, 0);
}

TEST_F(QXSoundTest, IncludesItsFileInSceneFilesWhenTheSettingSaysSo)
{
    const TempFolder folder;
    const std::string name = folder.Write("ding.fakesound", "sound data");
    context->GetVariableManager()->SetIntValue("File Options/Sounds", 1);
    QXWaveSound* sound = Make(name.c_str());
    ASSERT_EQ(SaveObjects(folder.File("with.zko"), {sound}), 0);

    const SceneFileReader read(folder.File("with.zko"));
    ASSERT_EQ(read.includedFiles.size(), 1u);
    EXPECT_EQ(read.includedFiles[0].name, "ding.fakesound");
    const auto chunk = SceneFileReader::ReadChunk(read.Find(QXClassIds::WaveSound, "Sound")->state);
    ASSERT_TRUE(chunk->FindSection(FileSection));
    EXPECT_EQ(chunk->FetchInt(), 2);

    // What can't come along is named, once for each file.
    const TempFolder grass;
    // The same file name in a second folder. Files are included under their bare name, so the two
    // can't both be in one scene file.
    const std::string other = grass.Write("ding.fakesound", "other data");
    console.clear();
    // The first two sounds share one path and need the file only once, without a complaint. The
    // third has the clashing name, and it alone is reported.
    ASSERT_EQ(SaveObjects(folder.File("with.zko"), {sound, Make(name.c_str()), Make(other.c_str())}), 0);
    EXPECT_EQ(console, "The file " + other + " can not be included\n");

    // What came with a file goes on with it.
    context->GetVariableManager()->SetIntValue("File Options/Sounds", 0);
    JxString temporary;
    context->GetPathManager()->GetTemporaryFolder(temporary);
    // A file in the temporary folder counts as one that came with a scene file, and is included
    // even though the setting is now 0. The first sound's file lies elsewhere and stays out, which
    // leaves one included file.
    const std::string arrived = std::string(temporary.CStr()) + "/arrived.fakesound";
    // The unnamed stream is closed at the end of this statement, so the data are in the file
    // before the scene is saved.
    std::ofstream(arrived) << "sound data";
    ASSERT_EQ(SaveObjects(folder.File("on.zko"), {sound, Make(arrived.c_str())}), 0);
    const SceneFileReader passedOn(folder.File("on.zko"));
    ASSERT_EQ(passedOn.includedFiles.size(), 1u);
    EXPECT_EQ(passedOn.includedFiles[0].name, "arrived.fakesound");
}

TEST_F(QXSoundTest, ForgetsADeletedAttachedObject)
{
    QXObject* followed = Create(QXClassIds::BeObject);
    // Index 14 holds the id of the attached object.
    QXWaveSound* sound = Load(10, {1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, followed->GetId(), 0, 0, 0});
    ASSERT_EQ(sound->GetAttachedObject(), followed);
    // With ReuseIds the next object can get the same id. A sound that went on looking up the bare
    // id would then return a stranger.
    context->DestroyObject(followed, QXDeletionFlags::ReuseIds);
    Create(QXClassIds::BeObject); // takes over the id
    EXPECT_EQ(sound->GetAttachedObject(), nullptr);
}

TEST_F(QXSoundTest, FilesOpenedByTheManagerNeedNoReader)
{
    manager->opensFiles = true;
    // No reader knows this extension, so success shows that the manager took over the file.
    EXPECT_EQ(Make("sound.unknown")->LoadSoundFile(true), 0);
    EXPECT_EQ(manager->Last().buffer.size(), 1u);
    EXPECT_TRUE(console.empty());
}

TEST_F(QXSoundTest, PlaysAtTheVolumeThatWasSetWhileNothingWasLoaded)
{
    reader.data = SomeData(50);
    reader.announcedSize = 50;
    for (const bool opensFiles : {false, true}) {
        SCOPED_TRACE(opensFiles);
        manager->opensFiles = opensFiles;
        QXWaveSound* sound = Make();
        sound->SetMixingValue(0, 0.25f);
        ASSERT_EQ(sound->LoadSoundFile(false), 0);
        EXPECT_EQ(sound->GetMixingValue(0), 0.25f);

        // Replaces the loaded file by one that neither a reader nor the manager can open. The
        // volume has to outlast the lost source and the failed load, and apply again to the next
        // file.
        sound->SetFileName("sound.unknown");
        manager->opensFiles = false;
        EXPECT_EQ(sound->LoadSoundFile(false), -1);
        manager->opensFiles = opensFiles;
        sound->SetFileName("sound.fakesound");
        ASSERT_EQ(sound->LoadSoundFile(false), 0);
        EXPECT_EQ(sound->GetMixingValue(0), 0.25f);
    }
}

TEST_F(QXSoundTest, LoadsWholeSoundsWhateverSizeIsAnnounced)
{
    // The fixed seed makes each run go through the same sizes.
    std::mt19937 random(3);
    for (int round = 0; round < 60; ++round) {
        const int size = 1 + static_cast<int>(random() % 3000);
        reader.data = SomeData(size);
        // Two rounds in three announce a size between 1 and twice the real one. If it is too small
        // the buffer has to grow, if it is too large the rest has to be cut off; in both cases the
        // buffer must equal the data.
        reader.announcedSize = round % 3 == 0 ? size : 1 + static_cast<int>(random() % (2 * size));
        reader.largestBlock = 1 + static_cast<int>(random() % (2 * size));
        reader.idleEvery = round % 10 == 0 ? 4 : 0;
        QXWaveSound* sound = Make();
        ASSERT_EQ(sound->LoadSoundFile(false), 0);
        // The sound of the round before was destroyed, and its source must have gone with it.
        ASSERT_EQ(manager->sources.size(), 1u);
        EXPECT_EQ(manager->Last().buffer, reader.data);
        EXPECT_EQ(reader.openReaders, 0);
        context->DestroyObject(sound);
    }
}

TEST_F(QXSoundTest, PutsSilenceInThePlaceOfSoundsThatCannotBeLoaded)
{
    const auto expectSilence = [&](QXWaveSound* sound, const std::string& text) {
        console.clear();
        EXPECT_EQ(sound->LoadSoundFile(false), -1);
        EXPECT_TRUE(manager->sources.empty());
        // Drops what the first attempt printed, since only the text of the second one is compared.
        console.clear();
        ASSERT_EQ(sound->LoadSoundFile(true), 0);
        EXPECT_EQ(console, text + "QXError : Failed to load sound file (" + sound->GetFileName() +
                               "), creating a default blank sound.\n");
        // 128 is the middle of unsigned 8-bit samples, and so silence; zeros would not be.
        EXPECT_EQ(manager->Last().buffer, std::vector<std::uint8_t>(22100, 128));
        EXPECT_EQ(manager->Last().format.samplesPerSecond, 22100u);
        EXPECT_EQ(reader.openReaders, 0);
        context->DestroyObject(sound);
    };
    expectSilence(Make("sound.unknown"), "");
    reader.data = SomeData(1000);
    expectSilence(Make(), ""); // a reader that can't tell the size
    reader.announcedSize = 1000;
    reader.failsAfter = 3;
    expectSilence(Make(), "SoundReader Error : sound.fakesound\n");
    // Turns the failure off again. The announced size is still 1000, so this case is a reader that
    // promises data and has none.
    reader.failsAfter = 0;
    reader.data.clear();
    expectSilence(Make(), "");
}

TEST_F(QXSoundTest, GivesUpOnReadersThatNeverDeliver)
{
    // No data are given, only a code that the reader keeps returning. Loading has to end by itself
    // and report the reader once.
    reader.announcedSize = 1000;
    reader.endlessCode = 5;
    EXPECT_EQ(Make()->LoadSoundFile(false), -1);
    EXPECT_EQ(console, "SoundReader Error : sound.fakesound\n");
}

TEST_F(QXSoundTest, ReadsPackagedSoundsFromMemory)
{
    const TempFolder folder;
    // The sound's 12 bytes start at offset 3. The x on both sides would show up in openedMemory if
    // the offset or the size were wrong.
    const std::string name = folder.Write("all.package", "xxxpacked soundxxx");
    auto package = std::make_unique<JxFilePackage>();
    ASSERT_TRUE(package->Open(name.c_str(), ""));
    package->AddEntry("ding.fakesound", 3, 12);
    context->GetPathManager()->AddFilePackage(std::move(package));
    reader.data = SomeData(20);
    reader.announcedSize = 20;
    QXWaveSound* sound = Make("ding.fakesound");
    // Giving the file name already finds the entry in the package and changes the name to the
    // packaged form.
    EXPECT_STREQ(sound->GetFileName(), "%0%ding.fakesound");
    EXPECT_EQ(sound->LoadSoundFile(false), 0);
    EXPECT_EQ(reader.openedMemory, "packed sound");
}

/// Streams with the flags that a chunk gives.
class QXSoundStreamTest : public QXSoundTest
{
protected:
    static constexpr std::uint32_t Loop = 0x8;
    static constexpr std::uint32_t Stream = 0x2000;

    // The reader and the buffer length are set first, because Load starts the stream at once. The
    // flags are added to kind 1: a looping stream has 0x2009 as its first word.
    QXWaveSound* Start(std::uint32_t flags, int size, int bufferSize)
    {
        reader.data = SomeData(size);
        reader.announcedSize = size;
        manager->bufferLength = bufferSize; // 1000 bytes in a second
        return Load(10, {1 | flags, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
    }
    /// Hears so many bytes, in steps that leave the stream time.
    std::vector<std::uint8_t> Hear(QXWaveSound* sound, int count, int step)
    {
        std::vector<std::uint8_t> heard;
        // Each step plays a little and then lets the stream refill, so a step must be short
        // against the buffer. Play has to return something for this loop to end.
        while (static_cast<int>(heard.size()) < count) {
            const std::vector<std::uint8_t> more = manager->Play(step);
            heard.insert(heard.end(), more.begin(), more.end());
            EXPECT_EQ(sound->StreamUpdate(), 0);
        }
        // The last step may bring more than was asked for. Those bytes are dropped and the next
        // call does not get them.
        heard.resize(count);
        return heard;
    }
};

TEST_F(QXSoundStreamTest, DeliversAllInOrderAndStops)
{
    std::mt19937 random(5);
    for (int round = 0; round < 20; ++round) {
        const int bufferSize = 200 + static_cast<int>(random() % 300);
        // At least one byte longer than the buffer, so the sound never fits in at once and has to
        // be refilled.
        const int size = bufferSize + 1 + static_cast<int>(random() % 3000);
        reader.largestBlock = bufferSize / 4;
        QXWaveSound* sound = Start(Stream, size, bufferSize);
        ASSERT_EQ(manager->Last().buffer.size(), static_cast<std::size_t>(bufferSize));
        EXPECT_EQ(Hear(sound, size, 1), reader.data);
        // The last byte of data has been heard, but the stream stops only at a later update, after
        // some silence has been played.
        EXPECT_TRUE(sound->IsPlaying());
        const std::vector<std::uint8_t> silence(5, 128);
        EXPECT_EQ(Hear(sound, 5, 1), silence);
        EXPECT_FALSE(sound->IsPlaying());
        context->DestroyObject(sound);
    }
}

TEST_F(QXSoundStreamTest, LoopsWithoutAGap)
{
    reader.largestBlock = 50;
    // 700 bytes don't divide evenly into a buffer of 300, so the start of the data falls on
    // changing places in it. Byte 700 of what is heard must be byte 0 of the data again.
    QXWaveSound* sound = Start(Stream | Loop, 700, 300);
    std::vector<std::uint8_t> expected;
    for (int i = 0; i < 10; ++i)
        expected.insert(expected.end(), reader.data.begin(), reader.data.end());
    EXPECT_EQ(Hear(sound, 7000, 1), expected);
    EXPECT_TRUE(sound->IsPlaying());
}

TEST_F(QXSoundStreamTest, SurvivesWhatReadersDo)
{
    // Nothing at times: what is heard may hold silence, but all of the data in order.
    reader.idleEvery = 3;
    reader.largestBlock = 50;
    QXWaveSound* sound = Start(Stream, 700, 300);
    std::vector<std::uint8_t> heard = Hear(sound, 700, 1);
    // The refills stay ahead of the playing in spite of the idle reads, so the bytes match without
    // any silence between them.
    EXPECT_EQ(heard, reader.data);

    reader.idleEvery = 0;
    reader.largestBlock = 1000;
    Start(Stream, 5000, 10); // blocks longer than the buffer
    EXPECT_NE(console.find("SoundReader Error"), std::string::npos);
    // From here on it is enough that loading returns 0, which Load checks, and that it comes back
    // at all.
    Start(Stream, 5000, 0); // a buffer without any room
    reader.endlessCode = 7;
    Start(Stream, 5000, 100);
}
} // namespace
