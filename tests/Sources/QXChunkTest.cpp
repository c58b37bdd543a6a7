/*
 * Checks the chunk container word by word: how items, sections and the lists of references, nested
 * chunks and manager values are laid out, and how they are read back. Helpers build chunks either
 * by writing items or from raw words as a file would hold them, and turn a chunk back into words
 * for comparison. Further tests feed it older and later formats and damaged sizes, counts and
 * links, and watch the position, the words left and the load result. The rest cover borrowed
 * memory, translation of values, absorbing other chunks and deep nesting.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/QXStrings.h"
#include "Sources/files/QXChunkFormat.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObjectIdList.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"
#include "mathlib/math/JxMat4.h"

#include <functional>
#include <gtest/gtest.h>

namespace {
using Words = std::vector<std::uint32_t>;

Words WordsOf(QXChunk& chunk)
{
    // Without a buffer, saving only returns the size in bytes, which the second call then fills. A
    // chunk that can't be stored has size 0 and gives an empty vector.
    Words stored(chunk.SaveSerialized(nullptr) / 4);
    chunk.SaveSerialized(stored.data());
    return stored;
}

/// A chunk as it would come from a file, with that data and no lists.
std::unique_ptr<QXChunk> ChunkOf(Words data, std::uint32_t formatVersion = 7)
{
    data.insert(data.begin(), {formatVersion << 16, static_cast<std::uint32_t>(data.size())});
    auto chunk = QXNewChunk(0);
    // data ends with this function, so the chunk must not borrow its words as it could with a
    // third argument.
    EXPECT_TRUE(chunk->LoadSerialized(data.data(), 4 * data.size()));
    return chunk;
}

constexpr QXGuid Manager(0xA, 0xB);

std::unique_ptr<QXChunk> NestedChunk()
{
    // Class 200 doesn't fit a signed byte, which shows in the stored form of this chunk.
    auto chunk = QXNewChunk(200);
    chunk->SetObjectVersion(4);
    chunk->BeginWriting();
    chunk->PutObjectId(6);
    return chunk;
}

std::unique_ptr<QXChunk> ChunkWithEveryKindOfItem()
{
    auto chunk = QXNewChunk(1);
    chunk->BeginWriting();
    chunk->BeginSection(0x10);
    chunk->PutInt(-2);
    chunk->PutFloat(1.5f);
    chunk->PutGuid(Manager);
    chunk->PutVec3({1, 2, 3});
    chunk->PutBlock(5, "abcde");
    chunk->PutRawBytes(2, "xy");
    chunk->PutText("abc");
    chunk->PutText("abcd");
    chunk->PutText(nullptr);
    chunk->BeginSection(0x11);
    chunk->PutObjectId(9);
    chunk->PutObjectId(0);
    chunk->BeginIdRun(2);
    chunk->PutRunObjectId(4);
    chunk->PutRunObjectId(5);
    chunk->PutManagerInt(Manager, 3);
    chunk->BeginManagerIntRun(Manager, 2);
    chunk->PutInt(1);
    chunk->PutInt(2);
    chunk->PutNestedChunk(NestedChunk().get());
    chunk->PutNestedChunk(nullptr);
    chunk->BeginNestedChunkRun(2);
    chunk->PutRunNestedChunk(nullptr);
    chunk->PutRunNestedChunk(QXNewChunk(1).get());
    return chunk;
}
} // namespace

TEST(QXChunk, StoresEveryKindOfItemBehindWhatItHolds)
{
    auto chunk = QXNewChunk(30);
    chunk->BeginWriting();
    chunk->BeginSection(1);
    chunk->PutInt(7);
    chunk->AbsorbChunk(ChunkWithEveryKindOfItem());
    chunk->SetObjectVersion(10);
    chunk->BeginSection(0x12);

    // A section starts with its tag and the place of the next one, or 0 for the last. Places count
    // from the first data word, so absorbing a chunk behind three words moves its links, 19 to 22,
    // and all its list entries by 3. In the lists, a plain entry is the place of one item, and
    // 0xFFFFFFFF announces the place of a run's count: 24 is a single reference, 26 a run. Null
    // references and missing chunks stand in the data but get no entry of their own.
    const Words expected = {
        0x17071E0A,                // header: lists and kept references, format 7, class 30, object version 10
        60,                        // data size
        1,          3,          7, // 0: the first section
        0x10,       22,            // 3: the absorbed chunk's first section
        0xFFFFFFFE, 0x3FC00000,    // 5
        0xA,        0xB,           // 7
        0x3F800000, 0x40000000, 0x40400000,                       // 9
        5,          0x64636261, 0x65,                             // 12: block
        0x7978,                                                   // 15: bytes
        4,          0x00636261,                                   // 16: texts
        5,          0x64636261, 0,                                // 18
        0,                                                        // 21
        0x11,       58,                                           // 22
        9,                                                        // 24: reference
        0,                                                        // 25
        2,          4,          5,                                // 26: run of references
        0xA,        0xB,        3,                                // 29: value of a manager
        2,          0xA,        0xB,        1,  2,                // 32: run of values
        9,          0xFFFFFFC8, 0x00070004, 1,  0, 1, 0, 0, 6, 0, // 37: nested chunk
        0,                                                        // 47: no nested chunk
        2,          0,          7,          1,  0, 0, 0, 0, 0, 0, // 48: run of nested chunks
        0x12,       0,                                            // 58: the last section
        3,          24,         0xFFFFFFFF, 26,                   // references
        3,          37,         0xFFFFFFFF, 48,                   // nested chunks
        3,          29,         0xFFFFFFFF, 32,                   // values of managers
    };
    // A nested chunk has its length in words first: 9 covers seven header words, the data word 6
    // and one list entry. Its class 200 is stored as a widened signed byte, 200 - 256 = -56 or
    // 0xFFFFFFC8. The header goes on with format 7 and object version 4, a data size of 1, a 0,
    // and the lengths of the three lists, 1, 0 and 0.
    EXPECT_EQ(WordsOf(*chunk), expected);
}

TEST(QXChunk, ReadsSectionsInAnyOrder)
{
    auto chunk = ChunkWithEveryKindOfItem();
    chunk->BeginSection(0x12);
    chunk->PutMatrix({{{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}, {13, 14, 15, 16}}});

    // The size is in bytes, 16 floats of 4 bytes, and reaches to the end of the data because this
    // section is the last.
    EXPECT_EQ(chunk->FindSectionWithSize(0x12), 64);
    JxMat4 matrix;
    chunk->FetchMatrix(matrix);
    EXPECT_EQ(matrix[0][1], 2);
    EXPECT_EQ(matrix[3][3], 16);

    ASSERT_TRUE(chunk->FindSection(0x11));
    EXPECT_EQ(chunk->FetchObjectId(), 9);
    EXPECT_EQ(chunk->FetchObjectId(), 0);
    const JxArray<QXObjectId>& ids = chunk->FetchIdArray();
    ASSERT_EQ(ids.Count(), 2);
    EXPECT_EQ(ids[1], 5);
    // A manager's value is its guid followed by the number, so the two can be fetched one after
    // the other.
    EXPECT_EQ(chunk->FetchGuid(), Manager);
    EXPECT_EQ(chunk->FetchInt(), 3);
    QXGuid manager;
    EXPECT_EQ(chunk->OpenManagerIntRun(&manager), 2);
    EXPECT_EQ(manager, Manager);
    // Opening the run only reads its count and manager; the two values must be passed over to
    // reach the nested chunk.
    chunk->SkipWords(2);
    const std::unique_ptr<QXChunk> nested = chunk->FetchNestedChunk();
    ASSERT_NE(nested, nullptr);
    EXPECT_EQ(WordsOf(*nested), WordsOf(*NestedChunk()));
    EXPECT_EQ(chunk->FetchNestedChunk(), nullptr);
    EXPECT_EQ(chunk->FetchCount(), 2);
    EXPECT_EQ(chunk->FetchNestedChunk(), nullptr);
    // This entry does hold a chunk. Asked to skip it, the call returns null as well but still
    // moves behind it.
    EXPECT_EQ(chunk->FetchNestedChunk(true), nullptr);

    // A section that isn't there leaves the position alone.
    const int position = chunk->Position();
    EXPECT_FALSE(chunk->FindSection(0x13));
    EXPECT_EQ(chunk->FindSectionWithSize(0x13), -1);
    EXPECT_EQ(chunk->Position(), position);

    ASSERT_TRUE(chunk->FindSection(0x10));
    EXPECT_EQ(chunk->FetchInt(), -2);
    EXPECT_EQ(chunk->FetchFloat(), 1.5f);
    EXPECT_EQ(chunk->FetchGuid(), Manager);
    JxVec3 vector;
    chunk->FetchVec3(vector);
    EXPECT_EQ(vector, (JxVec3{1, 2, 3}));
    std::unique_ptr<std::uint8_t[]> block;
    ASSERT_EQ(chunk->FetchBlock(block), 5);
    EXPECT_EQ(block[4], 'e');
    char bytes[2];
    chunk->FetchRawBytes(2, bytes);
    EXPECT_EQ(bytes[1], 'y');
    char* text = nullptr;
    // The length includes the closing zero. The copy belongs to the caller, who has to free it
    // before the pointer is used again.
    EXPECT_EQ(chunk->FetchTextCopy(text), 4);
    EXPECT_STREQ(text, "abc");
    QXFreeString(text);
    EXPECT_EQ(chunk->FetchTextValue(), "abcd");
    // A null text is stored as a length of 0 and sets the pointer to null, so the freed copy isn't
    // left in it.
    EXPECT_EQ(chunk->FetchTextCopy(text), 0);
    EXPECT_EQ(text, nullptr);
    EXPECT_EQ(chunk->LoadResult(), 0);
}

TEST(QXChunk, MarksDamagedDataAndStaysInside)
{
    struct Case
    {
        const char* name;
        Words data;
        std::function<void(QXChunk&)> read;
        int wordsLeft;
    };
    constexpr std::uint32_t most = 0x7FFFFFFF;
    constexpr std::uint32_t negative = 0x80000000;
    const auto fetchBlock = [](QXChunk& chunk) {
        std::unique_ptr<std::uint8_t[]> block;
        EXPECT_EQ(chunk.FetchBlock(block), 0);
        EXPECT_EQ(block, nullptr);
    };
    const auto fetchText = [](QXChunk& chunk) { EXPECT_EQ(chunk.FetchTextValue(), ""); };
    const auto fetchIds = [](QXChunk& chunk) { EXPECT_EQ(chunk.FetchIdArray().Count(), 0); };
    const auto fetchNested = [](QXChunk& chunk) { EXPECT_EQ(chunk.FetchNestedChunk(), nullptr); };
    // Blocks, texts and skips that reach too far use up all words, while a bad count of ids or
    // items leaves the words behind it unread. A nested chunk with a usable length but wrong sizes
    // is passed over as a whole, leaving only the 6. In "nested sizes negative" the sizes 2,
    // 0x80000000 and 0x7FFFFFFF add up to 1 in 32 bits, just what a length of 8 leaves after seven
    // header words. Each size must therefore be checked by itself and not only their sum.
    const Case cases[] = {
        {"no word left", {}, [](QXChunk& chunk) { EXPECT_EQ(chunk.FetchInt(), 0); }, 0},
        {"block too long", {9, 1, 2}, fetchBlock, 0},
        {"block of most bytes", {most, 1, 2}, fetchBlock, 0},
        {"negative block", {negative, 1, 2}, fetchBlock, 0},
        {"text too long", {5, 0x41414141}, fetchText, 0},
        {"too many ids", {3, 1, 2}, fetchIds, 2},
        {"negative count of ids", {negative, 1, 2}, fetchIds, 2},
        {"items don't fit", {2, 1, 2, 3}, [](QXChunk& chunk) { EXPECT_EQ(chunk.FetchCount(2), 0); }, 3},
        {"items overflow", {most, 1}, [](QXChunk& chunk) { EXPECT_EQ(chunk.FetchCount(most), 0); }, 1},
        {"values don't fit", {1, 0, 0}, [](QXChunk& chunk) { EXPECT_EQ(chunk.OpenManagerIntRun(), 0); }, 0},
        {"skip too far", {1, 2}, [](QXChunk& chunk) { chunk.SkipWords(most); }, 0},
        {"skip back too far", {1, 2}, [](QXChunk& chunk) { chunk.SkipWords(-1); }, 2},
        {"nested chunk too long", {9, 1, 0x70000, 1, 0, 0, 0, 0, 5}, fetchNested, 0},
        {"nested sizes too small", {8, 1, 0x70000, 0, 0, 0, 0, 0, 5, 6}, fetchNested, 1},
        {"nested sizes negative", {8, 1, 0x70000, 2, 0, most + 1, most, 0, 5, 6}, fetchNested, 1},
        {"nested chunk without header", {1, 1, 6}, fetchNested, 1},
        {"nested chunk of negative size", {negative, 1}, fetchNested, 1},
    };
    for (const Case& damaged : cases) {
        SCOPED_TRACE(damaged.name);
        const auto chunk = ChunkOf(damaged.data);
        damaged.read(*chunk);
        EXPECT_EQ(chunk->WordsLeft(), damaged.wordsLeft);
        // Every kind of damage ends in the same result, which stays set after the read that found
        // it.
        EXPECT_EQ(chunk->LoadResult(), -22);
    }
}

TEST(QXChunk, EndsDamagedSectionChains)
{
    // The last word is the link of the second section, which would be followed for ever or out of the data.
    for (const std::uint32_t link : {3u, 1u, 0u, 5u, 6u, 0x7FFFFFFFu, 0x80000000u}) {
        SCOPED_TRACE(link);
        // Section 1 is at place 0 and links to section 2 at 3, whose own link is at 4 and whose
        // only value is 8. A link of 3 leads to itself and 0 or 1 back, 5 leaves one word for a
        // header of two, and 6 is the end of the data. All are taken as the end of the chain.
        const auto chunk = ChunkOf({1, 3, 7, 2, link, 8});
        EXPECT_FALSE(chunk->FindSection(9));
        EXPECT_EQ(chunk->FindSectionWithSize(2), 4);
        EXPECT_EQ(chunk->FetchInt(), 8);

        // What is appended stays in reach.
        auto added = QXNewChunk(0);
        added->BeginSection(9);
        chunk->Finish();
        chunk->AbsorbChunk(std::move(added));
        // The new section starts at 6, and section 2 must now link to it. If the bad link stayed,
        // section 9 would be out of reach; the size of section 2 is still one word.
        EXPECT_EQ(chunk->FindSectionWithSize(2), 4);
        EXPECT_TRUE(chunk->FindSection(9));
    }
}

TEST(QXChunk, FillsWhatBlocksLack)
{
    const auto chunk = ChunkOf({0x04030201});
    std::uint8_t bytes[6] = {9, 9, 9, 9, 9, 9};
    chunk->FetchRawBytes(6, bytes);
    EXPECT_EQ(bytes[3], 4);
    // Four of the six bytes exist. The others are set to zero instead of keeping the 9 they had,
    // so callers don't work with leftovers.
    EXPECT_EQ(bytes[5], 0);
    EXPECT_TRUE(chunk->IsDamaged());

    const auto block = ChunkOf({8, 0x04030201, 0x08070605, 77});
    // The result is the stored size, not the room given. Reading goes on behind the whole block,
    // and a block larger than the room doesn't count as damage.
    EXPECT_EQ(block->FetchBlockInto(bytes, 2), 8);
    EXPECT_EQ(bytes[1], 2);
    EXPECT_EQ(bytes[2], 3); // beyond the room
    EXPECT_EQ(block->FetchInt(), 77);
    EXPECT_FALSE(block->IsDamaged());
}

TEST(QXChunk, ReadsAllFormats)
{
    constexpr std::uint32_t markedId[] = {0xE32BC4C9, 0x134212E3, 0xFCBAE9DC};
    struct Format
    {
        int version;
        Words stored;
        bool canBeStored;
    };
    // All four hold the same items: references 9 and 0, a run of 4 and 5, an empty list, a nested
    // chunk with reference 6, and 77. Format 7 packs class and version into one word and puts each
    // list's length before the list. Format 5 has the three lengths in its header and format 4
    // only two. Format 3 has no lists and marks references within the data instead, with a null
    // reference left unmarked.
    const Format formats[] = {
        {7,
         {0x05070000, 17, 9, 0, 2, 4,  5, 0, 9,          1, 0x70000, 1, 0,
          1,          0,  0, 6, 0, 77, 3, 0, 0xFFFFFFFF, 2, 1,       6},
         true},
        {5,
         {0x50000, 1,       17, 0, 3, 1, 0, 9, 0, 2,  4, 5,          0, 9,
          1,       0x50000, 1,  0, 1, 0, 0, 6, 0, 77, 0, 0xFFFFFFFF, 2, 6},
         true},
        {4,
         {0x40000, 1,       16, 0, 3, 1, 9, 0, 2,  4, 5,          0, 8,
          1,       0x40000, 1,  0, 1, 0, 6, 0, 77, 0, 0xFFFFFFFF, 2, 6},
         false},
        {3,
         {0x30000,     1,           23,          0,          0,          0,          markedId[0], markedId[1],
          markedId[2], 9,           0,           0xE192BD47, 0x13246628, 0x13EAB3CE, 0x7891AEFC,  0x13984562,
          2,           4,           5,           0,          8,          1,          4,           0,
          markedId[0], markedId[1], markedId[2], 6,          77},
         false},
    };
    for (const Format& format : formats) {
        SCOPED_TRACE(format.version);
        const auto chunk = QXNewChunk(0);
        ASSERT_TRUE(chunk->LoadSerialized(format.stored.data(), 4 * format.stored.size()));
        EXPECT_EQ(chunk->FormatVersion(), format.version);
        // The second round starts over and skips the nested chunk, which must bring the position
        // to 77 just as reading it does.
        for (const bool skipNested : {false, true}) {
            chunk->BeginReading();
            EXPECT_EQ(chunk->FetchObjectId(), 9);
            EXPECT_EQ(chunk->FetchObjectId(), 0);
            const JxArray<QXObjectId>& ids = chunk->FetchIdArray();
            ASSERT_EQ(ids.Count(), 2);
            EXPECT_EQ(ids[0], 4);
            EXPECT_EQ(ids[1], 5);
            QXObjectIdList list;
            // The entry put in beforehand shows that fetching an empty list clears the target.
            list.Append(3);
            chunk->FetchObjectIdList(&list);
            EXPECT_TRUE(list.IsEmpty());
            const std::unique_ptr<QXChunk> nested = chunk->FetchNestedChunk(skipNested);
            ASSERT_EQ(nested == nullptr, skipNested);
            if (!skipNested) {
                EXPECT_EQ(nested->OwnerClass(), 1);
                EXPECT_EQ(nested->FetchObjectId(), 6);
            }
            EXPECT_EQ(chunk->FetchInt(), 77);
            EXPECT_EQ(chunk->WordsLeft(), 0);
            EXPECT_FALSE(chunk->IsDamaged());
        }

        // Data that mean the same today are stored as today, all others not at all.
        const Words again = WordsOf(*chunk);
        // Format 5 is saved with the header of format 7, including its bits for the reference and
        // nested chunk lists. Formats 3 and 4 give no words at all.
        EXPECT_EQ(again.empty() ? 0 : again[0] >> 16, format.canBeStored ? 0x0507 : 0);

        // Every word counts.
        EXPECT_FALSE(chunk->LoadSerialized(format.stored.data(), 4 * format.stored.size() - 4));
        EXPECT_EQ(chunk->WordsLeft(), 0);
    }
}

TEST(QXChunk, LoadsLaterFormatsAsEmpty)
{
    const Words later = {0x0F080000, 100};
    const auto chunk = QXNewChunk(0);
    // Format 8 is newer than the 7 written here. Its size of 100 is not held against the 8 bytes
    // given; the chunk loads as empty and saves as two header words.
    EXPECT_TRUE(chunk->LoadSerialized(later.data(), 8));
    EXPECT_EQ(chunk->PayloadSize(), 0);
    EXPECT_EQ(WordsOf(*chunk).size(), 2);
}

TEST(QXChunk, BorrowsWordsUntilTheyChange)
{
    Words stored = WordsOf(*ChunkWithEveryKindOfItem());
    const Words original = stored;
    const auto chunk = QXNewChunk(0);
    ASSERT_TRUE(chunk->LoadSerialized(stored.data(), 4 * stored.size(), true));
    // The chunk points into stored, behind the header word, so stored has to outlive it.
    EXPECT_EQ(chunk->Words(), &stored[1]);
    const std::unique_ptr<QXChunk> copy = QXCopyChunk(*chunk);
    EXPECT_NE(copy->Words(), chunk->Words());
    EXPECT_EQ(WordsOf(*copy), original);

    constexpr std::int32_t table[] = {8, 9, 10, 11};
    // The values 3, 1 and 2 are indexes into the table and become 11, 9 and 10. As stored stays
    // the same, the chunk must take words of its own before it changes them.
    EXPECT_EQ(chunk->TranslateManagerInts(Manager, table, 4), 3);
    EXPECT_EQ(stored, original);
    EXPECT_NE(WordsOf(*chunk), original);
}

TEST(QXChunk, TranslatesValuesOfOneManagerInAllNestedChunks)
{
    const QXGuid other(0xA, 0xC);
    const auto write = [&](QXChunk& chunk) {
        chunk.BeginWriting();
        chunk.PutManagerInt(Manager, 1);
        chunk.PutManagerInt(other, 1);
        chunk.BeginManagerIntRun(Manager, 3);
        chunk.PutInt(0);
        chunk.PutInt(2); // outside the table
        chunk.PutInt(-1);
    };
    const auto inner = QXNewChunk(1);
    write(*inner);
    const auto middle = QXNewChunk(1);
    middle->BeginWriting();
    middle->BeginNestedChunkRun(2);
    middle->PutRunNestedChunk(nullptr);
    middle->PutRunNestedChunk(inner.get());
    const auto chunk = QXNewChunk(1);
    write(*chunk);
    chunk->PutNestedChunk(middle.get());

    constexpr std::int32_t table[] = {70, 71};
    // Each of the two written chunks has four values of this manager, and all eight are counted,
    // even 2 and -1, which lie outside the table and stay as they are. The middle chunk has none
    // itself but must be passed through.
    EXPECT_EQ(chunk->TranslateManagerInts(Manager, table, 2), 8);
    EXPECT_EQ(chunk->TranslateManagerInts(QXGuid(0xB, 0xA), table, 2), 0);
    const auto check = [&](QXChunk& read) {
        // The guids are read along as plain words. Only 1 and 0 of the first manager turn into 71
        // and 70; the 1 of the other manager, 0xA and 0xC, stays.
        for (const int expected : {0xA, 0xB, 71, 0xA, 0xC, 1, 3, 0xA, 0xB, 70, 2, -1})
            EXPECT_EQ(read.FetchInt(), expected);
    };
    chunk->BeginReading();
    check(*chunk);
    const std::unique_ptr<QXChunk> loaded = chunk->FetchNestedChunk();
    ASSERT_NE(loaded, nullptr);
    EXPECT_EQ(loaded->FetchCount(), 2);
    EXPECT_EQ(loaded->FetchNestedChunk(), nullptr);
    check(*loaded->FetchNestedChunk());
}

TEST(QXChunk, VisitsNoMoreThanAThousandLevels)
{
    // Every chunk holds nothing but the next one: eight words in front of it, and its place, 0, behind it.
    constexpr std::uint32_t levels = 100000;
    Words data;
    // Written from the outside in. The innermost chunk takes 8 words, and each level around it
    // adds 8 in front and 1 behind, so inner levels take 9 * inner - 1 words. The length adds
    // seven header words and one list entry to that: 9 * inner + 7.
    for (std::uint32_t inner = levels - 1; inner > 0; --inner)
        data.insert(data.end(), {9 * inner + 7, 1, 0x70000, 9 * inner - 1, 0, 0, 1, 0});
    data.insert(data.end(), {7, 1, 0x70000, 0, 0, 0, 0, 0});
    // Adds the list entries of all levels but the innermost, one zero each, at the end.
    data.resize(9 * levels - 1);
    QXChunkLayout layout{7, data.data(), static_cast<int>(data.size()), {}, {}, {}};
    const std::uint32_t first = 0;
    layout.nestedChunks = {&first, 1};
    // The visitor returns 1 per chunk and the results are added up, so the sum is the number of
    // chunks visited.
    EXPECT_EQ(QXVisitChunkTree([](const QXChunkLayout&) { return 1; }, layout), 1000);
}

TEST(QXChunk, KeepsWhatItAbsorbedFromFinishedChunks)
{
    for (const bool isEmpty : {true, false}) {
        SCOPED_TRACE(isEmpty);
        auto base = ChunkWithEveryKindOfItem();
        base->Finish();
        const auto chunk = QXNewChunk(30);
        chunk->BeginWriting();
        // With no section begun, the absorbed sections come first in the chunk; otherwise the
        // chain has to be joined to them.
        if (!isEmpty)
            chunk->BeginSection(1);
        chunk->AbsorbChunk(std::move(base));
        chunk->BeginSection(2);
        chunk->AbsorbChunk(QXNewChunk(1)); // nothing to take over
        chunk->BeginSection(3);
        EXPECT_TRUE(chunk->FindSection(0x11));
        EXPECT_EQ(chunk->FetchObjectId(), 9);
        EXPECT_TRUE(chunk->FindSection(2));
        EXPECT_TRUE(chunk->FindSection(3));
        // The upper bits still announce all three lists, so absorbing a finished chunk hasn't lost
        // any. The class is that of the absorbing chunk, 30.
        EXPECT_EQ(WordsOf(*chunk)[0], 0x17071E00);
    }
}

TEST(QXChunk, HoldsNoOldMemory)
{
    const auto chunk = QXNewChunk(1);
    chunk->BeginWriting();
    // Reserving makes room for 100 words without moving the position. Only the two skipped next
    // become part of the data.
    std::uint32_t* const words = chunk->ReserveWords(100);
    words[0] = 5;
    chunk->SkipWords(2);
    chunk->SyncSize();
    chunk->SkipWords(300);
    chunk->PutInt(6);
    // Two header words and 2 + 300 + 1 data words make 305. Those that were skipped and never
    // written must be zero, not what the memory held before.
    Words expected(305);
    expected[0] = 0x10070100;
    expected[1] = 303;
    expected[2] = 5;
    expected[304] = 6;
    EXPECT_EQ(WordsOf(*chunk), expected);
}

TEST(QXChunk, RefersToObjectsByTheirPlaceInItsFile)
{
    QXSceneFile file(nullptr);
    const auto chunk = QXNewChunk(1, &file);
    chunk->BeginWriting();
    chunk->PutObjectId(9);
    chunk->BeginIdRun(1);
    chunk->PutRunObjectId(9);
    // With a file, references are stored as places in that file. The id 9 has none in this empty
    // one, so 0xFFFFFFFF is stored, alone and in the run alike, and the header announces no lists.
    EXPECT_EQ(WordsOf(*chunk), (Words{0x18070100, 3, 0xFFFFFFFF, 1, 0xFFFFFFFF}));
    EXPECT_EQ(chunk->FetchObjectId(), 0);
}
