/*
 * Exercises chunks and buffers with damaged data. From a seed it builds sound ones, stores them,
 * overwrites words or cuts the end, and then reads, copies, nests and translates the result at
 * random. FuzzDamagedChunk works on chunks alone, FuzzDamagedBuffer on a plain and a compressed
 * parser. Each run draws its choices from one Random, so a seed repeats its run only as long as
 * the order of the draws stays the same. Damaged input may be refused, but a broken demand prints
 * the seed and aborts.
 */
#include "tests/support/PersistenceFuzz.h"

#include "Sources/QXStrings.h"
#include "Sources/files/QXBufferParser.h"
#include "Sources/files/QXBuffers.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectIdList.h"
#include "Sources/pictures/QXPicture.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <vector>

namespace {
using Bytes = std::vector<std::uint8_t>;

// Writing and translating manager integers use the same guid, so that the translation meets
// entries that match.
constexpr QXGuid Manager(1, 2);

// Repeats its choices for a seed: mt19937 gives the same numbers on every platform, and Below
// takes a plain remainder, because the library's distributions may differ between implementations.
class Random
{
public:
    explicit Random(std::uint32_t seed) : engine(seed) {}

    /// 0 to below - 1.
    int Below(int below) { return static_cast<int>(engine() % below); }

    /// Numbers that sizes, counts and positions are likely to go wrong with.
    std::uint32_t Word()
    {
        // Some of these go wrong only once a count of words becomes bytes: 0x1FFFFFFF * 4 still
        // fits a signed 32-bit number, 0x20000000 * 4 is one too many, and 0x3FFFFFFF * 4 wraps to
        // -4.
        constexpr std::uint32_t edges[] = {0x7FFFFFFF, 0x80000000, 0xFFFFFFFF,
                                           0x20000000, 0x1FFFFFFF, 0x3FFFFFFF};
        switch (Below(4)) {
        case 0:
            return edges[Below(std::size(edges))];
        case 1:
            return static_cast<std::uint32_t>(engine());
        // Cases 2 and 3 both end here, so about half of the words are small, from 0 to 39.
        default:
            return Below(40);
        }
    }

private:
    std::mt19937 engine;
};

// Unlike assert this also works in release builds, and the printed seed is what repeats the
// failure.
void Demand(bool holds, const char* what, std::uint32_t seed)
{
    if (holds)
        return;
    std::fprintf(stderr, "seed %u: %s\n", seed, what);
    std::abort();
}

// Builds a sound chunk of one to four sections with up to five items each. Every level of nesting
// passes on a depth that is one less, and at 0 a null chunk is stored instead, which ends the
// recursion.
std::unique_ptr<QXChunk> MakeChunk(Random& random, int depth)
{
    auto chunk = QXNewChunk(random.Below(256));
    chunk->BeginWriting();
    for (int section = random.Below(4); section >= 0; --section) {
        chunk->BeginSection(random.Below(4));
        for (int item = random.Below(6); item > 0; --item) {
            const int count = random.Below(4);
            switch (random.Below(8)) {
            case 0:
                chunk->PutObjectId(random.Below(9));
                break;
            case 1:
                // A run announces its length first, so exactly count entries have to follow. The
                // count may be 0, which tests empty runs.
                chunk->BeginIdRun(count);
                for (int i = 0; i < count; ++i)
                    chunk->PutRunObjectId(i);
                break;
            case 2:
                chunk->PutManagerInt(Manager, random.Below(9));
                break;
            case 3:
                chunk->BeginManagerIntRun(Manager, count);
                for (int i = 0; i < count; ++i)
                    chunk->PutInt(i);
                break;
            case 4:
                chunk->PutNestedChunk(depth > 0 ? MakeChunk(random, depth - 1).get() : nullptr);
                break;
            case 5:
                chunk->BeginNestedChunkRun(count);
                // The first place is always null, so that longer runs can mix empty and filled
                // places.
                for (int i = 0; i < count; ++i)
                    chunk->PutRunNestedChunk(depth > 0 && i > 0 ? MakeChunk(random, depth - 1).get()
                                                                : nullptr);
                break;
            case 6:
                chunk->PutText("some text");
                break;
            default:
                chunk->PutInt(static_cast<std::int32_t>(random.Word()));
            }
        }
    }
    return chunk;
}

Bytes StoredBytes(QXChunk& chunk)
{
    // The first call, without a target, only asks for the size; the second one fills the bytes.
    Bytes stored(chunk.SaveSerialized(nullptr));
    if (!stored.empty())
        chunk.SaveSerialized(stored.data());
    return stored;
}

void Damage(Random& random, Bytes& bytes)
{
    // Overwrites one to five words, perhaps the same one twice.
    for (int i = random.Below(5); i >= 0 && !bytes.empty(); --i) {
        // Rounding up counts an incomplete last word: 10 bytes have 3 words, and of the last one
        // the inner loop changes only bytes 8 and 9.
        const int word = random.Below(static_cast<int>(bytes.size() + 3) / 4);
        const std::uint32_t value = random.Word();
        for (std::size_t b = 0; b < 4 && 4 * word + b < bytes.size(); ++b)
            bytes[4 * word + b] = static_cast<std::uint8_t>(value >> 8 * b);
    }
    if (random.Below(3) == 0)
        bytes.resize(random.Below(static_cast<int>(bytes.size()) + 1));
    // A random word would seldom leave a small number in this byte, so half of the runs give it
    // one from 0 to 8.
    if (bytes.size() > 2 && random.Below(2) == 0)
        bytes[2] = static_cast<std::uint8_t>(random.Below(9)); // format
    bytes.shrink_to_fit(); // so that the first byte behind the end is found
}

// Calls the reading methods without regard to what the chunk holds. Most results are dropped,
// since the point is that each call copes with a wrong place or wrong data.
void ReadAnything(Random& random, QXChunk& chunk, int depth)
{
    // The calls below ask for at most these 64 bytes, so a write behind them would be the chunk's
    // doing.
    Bytes room(64);
    chunk.BeginReading();
    for (int step = random.Below(40); step > 0; --step) {
        switch (random.Below(17)) {
        case 0:
            chunk.FindSection(random.Below(4));
            break;
        case 1:
            chunk.FindSectionWithSize(random.Below(4));
            break;
        case 2: {
            std::unique_ptr<std::uint8_t[]> block;
            chunk.FetchBlock(block);
            break;
        }
        case 3:
            chunk.FetchBlockInto(room.data(), 64);
            break;
        case 4:
            chunk.FetchRawBytes(random.Below(65), room.data());
            break;
        case 5: {
            char* text;
            // The pointer starts unset and is freed in any case, so this relies on FetchTextCopy
            // setting it even when there is no text.
            chunk.FetchTextCopy(text);
            QXFreeString(text);
            break;
        }
        case 6:
            chunk.FetchTextValue();
            break;
        case 7:
            chunk.FetchObjectId();
            break;
        case 8: {
            QXObjectIdList list;
            chunk.FetchObjectIdList(random.Below(2) == 0 ? nullptr : &list);
            break;
        }
        case 9:
            chunk.FetchIdArray();
            break;
        case 10:
            for (int left = chunk.OpenManagerIntRun(); left > 0; --left)
                chunk.FetchInt();
            break;
        case 11:
            // As an int the word can be negative or far larger than the chunk.
            chunk.SkipWords(static_cast<int>(random.Word()));
            break;
        case 12: {
            const int words = chunk.WordsLeft();
            // Copying every word that WordsLeft promises turns a count that is too high into a
            // read behind the end.
            std::vector<std::uint32_t> run(chunk.ReadAddress(), chunk.ReadAddress() + words);
            break;
        }
        case 13:
            chunk.FetchCount(1 + random.Below(3));
            break;
        case 14:
            chunk.FetchRawBitmap();
            break;
        default:
            // A nested chunk is fetched even at depth 0, but then it isn't read any further.
            if (const auto nested = chunk.FetchNestedChunk(random.Below(4) == 0);
                nested != nullptr && depth > 0)
                ReadAnything(random, *nested, depth - 1);
        }
    }
}
} // namespace

void FuzzDamagedChunk(std::uint32_t seed)
{
    Random random(seed);
    Bytes stored = StoredBytes(*MakeChunk(random, 3));
    const auto whole = QXNewChunk(0);
    // The round trip has to work before anything is damaged, or later failures would say nothing
    // about the damage.
    Demand(whole->LoadSerialized(stored.data(), stored.size()), "a sound chunk doesn't load", seed);
    Demand(StoredBytes(*whole) == stored, "a chunk changes when it is loaded and stored", seed);

    const QXDependencyContext walk(nullptr, QXDependencyMode::Copy);
    Damage(random, stored);
    auto chunk = QXNewChunk(0);
    // The result is ignored, because damaged bytes may be refused. The steps below have to cope
    // with whatever the chunk holds then.
    chunk->LoadSerialized(stored.data(), stored.size(), random.Below(2) == 0);
    for (int step = random.Below(6); step >= 0; --step) {
        // MakeChunk writes manager integers from 0 to 8 and the table has four entries, so values
        // inside and outside it occur.
        constexpr std::int32_t table[] = {5, 6, 7, 8};
        switch (random.Below(7)) {
        case 0:
            chunk->TranslateManagerInts(Manager, table, 4);
            chunk->TranslateObjectIds(nullptr, &walk);
            break;
        case 1:
            chunk = QXCopyChunk(*chunk);
            break;
        case 2: {
            // The container swallows the chunk and takes its place. Its newly begun section makes
            // the next step meet a chunk that is still being written.
            auto container = MakeChunk(random, 1);
            container->AbsorbChunk(std::move(chunk));
            container->BeginSection(1);
            chunk = std::move(container);
            break;
        }
        case 3:
            chunk->Finish();
            chunk->AbsorbChunk(MakeChunk(random, 1));
            break;
        case 4: {
            const auto container = QXNewChunk(0);
            container->PutNestedChunk(chunk.get());
            chunk = container->FetchNestedChunk();
            // Later steps use the chunk without a check, so it must not be null here.
            Demand(chunk != nullptr, "a nested chunk isn't found again", seed);
            break;
        }
        case 5: {
            // What can be stored loads again, and is the same then.
            const Bytes again = StoredBytes(*chunk);
            const auto loaded = QXNewChunk(0);
            const bool sound = again.empty() || (loaded->LoadSerialized(again.data(), again.size()) &&
                                                 StoredBytes(*loaded) == again);
            Demand(sound, "a stored chunk doesn't load again", seed);
            break;
        }
        default:
            ReadAnything(random, *chunk, 3);
        }
    }
}

void FuzzDamagedBuffer(std::uint32_t seed)
{
    Random random(seed);
    QXMemoryBufferParser buffer(4000);
    for (int i = random.Below(20); i > 0; --i) {
        const std::uint32_t word = random.Word();
        // Writing one to four bytes lets the chunks start at positions that aren't multiples of 4.
        buffer.Write(&word, 1 + random.Below(4));
        buffer.WriteChunk(random.Below(4) == 0 ? nullptr : MakeChunk(random, 1).get());
    }
    buffer.Seek(0);
    Bytes bytes(4000);
    buffer.Read(bytes.data(), 4000);
    int packedSize = 0;
    const auto packed = QXCompressBuffer(bytes.data(), 4000, packedSize, 1);
    Bytes packedBytes(packed.get(), packed.get() + packedSize);
    Damage(random, bytes);
    // In half of the runs the packed bytes stay whole, so that reading gets beyond the unpacking.
    if (random.Below(2) == 0)
        Damage(random, packedBytes);

    QXMemoryBufferParser plain(static_cast<int>(bytes.size()), bytes.data());
    // The unpacked size that the parser is told is either the true 4000 or a random word.
    QXCompressedMemoryBufferParser compressed(packedBytes.data(), static_cast<int>(packedBytes.size()),
                                              random.Below(2) == 0 ? 4000 : static_cast<int>(random.Word()));
    Bytes room(100);
    for (int step = 60; step > 0; --step) {
        // The parsers take turns, 30 steps each, and keep their positions between them. The cast
        // gives both branches the base type.
        QXBufferParser& parser = step % 2 == 0 ? static_cast<QXBufferParser&>(plain) : compressed;
        // A third of the sizes are raw words, which may be negative or huge as an int.
        const int size = random.Below(3) == 0 ? static_cast<int>(random.Word()) : random.Below(300);
        switch (random.Below(10)) {
        case 0:
            parser.Seek(size);
            break;
        case 1:
            parser.Skip(size);
            break;
        case 2:
            QXFreeString(parser.ReadText());
            break;
        case 3:
            // The chunk's size is itself read from the damaged bytes.
            if (const auto chunk = parser.ExtractChunk(parser.ReadInt(), nullptr))
                ReadAnything(random, *chunk, 1);
            break;
        case 4:
            parser.Checksum(size, 1);
            break;
        case 5:
            parser.ExtractBuffer(size);
            break;
        case 6:
            if (const auto content = parser.Unpack(size, random.Below(300)))
                content->Read(room.data(), 100);
            break;
        case 7:
            parser.Pack(size, 1);
            break;
        default:
            parser.Read(room.data(), random.Below(101));
        }
        // Holds after every step, even one with an absurd size. A position equal to the size is
        // allowed, as it is the end.
        Demand(parser.Position() >= 0 && parser.Position() <= parser.Size(), "a position left its buffer",
               seed);
    }
}
