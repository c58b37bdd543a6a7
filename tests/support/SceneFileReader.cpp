/*
 * Takes a saved scene file apart on its own, to check that its parts agree with each other. Read()
 * goes through header, object list, states and included files in the order in which they stand,
 * and reports contradictions as test failures. Each state that holds a chunk is also walked for
 * broken section chains and lists. LoadInto() then makes the objects in a context, gives their
 * states the new ids and loads managers, objects and final steps in that order.
 */
#include "tests/support/SceneFileReader.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunkFormat.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXBaseManager.h"
#include "Sources/objects/QXObject.h"

#include <cstring>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <zlib.h>

namespace {
using Bytes = std::vector<std::uint8_t>;

/// Takes little-endian words and byte runs from the front; reading past the end fails the test.
class Cursor
{
public:
    explicit Cursor(const Bytes& bytes) : bytes(bytes) {}

    std::uint32_t Word()
    {
        // The last byte is made unsigned before the shift, since 0x80 or more shifted by 24
        // doesn't fit an int. The bytes 08 20 03 07 give 0x07032008.
        const Bytes word = Take(4);
        return word[0] | word[1] << 8 | word[2] << 16 | static_cast<std::uint32_t>(word[3]) << 24;
    }
    QXGuid Guid()
    {
        const std::uint32_t first = Word();
        return {first, Word()};
    }
    Bytes Take(std::size_t count)
    {
        // When too few bytes are left, the result is all zeros and the cursor moves to the end:
        // asking for 4 with 3 left gives four zeros. Loops that read until nothing is left
        // therefore still end.
        Bytes taken(count);
        EXPECT_LE(count, Left());
        if (count <= Left())
            std::copy_n(bytes.begin() + static_cast<std::ptrdiff_t>(position), count, taken.begin());
        position += std::min(count, Left());
        return taken;
    }
    std::string Text(std::size_t count)
    {
        const Bytes taken = Take(count);
        return {taken.begin(), taken.end()};
    }
    std::size_t Left() const { return bytes.size() - position; }
    std::size_t Position() const { return position; }

private:
    // Only a reference, so the bytes must outlive the cursor.
    const Bytes& bytes;
    std::size_t position = 0;
};

Bytes Unpack(const Bytes& stored, std::size_t size, bool& isPacked)
{
    // There is no flag to ask: equal sizes mean that the bytes are stored plainly, and a packed
    // form must be smaller.
    isPacked = stored.size() != size;
    if (!isPacked)
        return stored;
    EXPECT_LT(stored.size(), size);
    Bytes unpacked(size);
    // Goes in as the room there is and comes back as the bytes written, which must fill the room
    // exactly.
    uLongf written = size;
    EXPECT_EQ(uncompress(unpacked.data(), &written, stored.data(), stored.size()), Z_OK);
    EXPECT_EQ(written, size);
    return unpacked;
}

/// Each section leads to one behind it, and the chain ends inside the data.
void CheckSections(const QXChunkLayout& layout)
{
    if (layout.dataSize < 2)
        return;
    for (std::uint32_t section = 0;;) {
        // The second word of a section holds the position of the next, 0 at the last. If word 1
        // holds 5, the next link is word 6, so the data need at least 7 words. As each position
        // must be greater than the one before, the walk can't go round in circles.
        ASSERT_LE(section + 2, static_cast<std::uint32_t>(layout.dataSize));
        const std::uint32_t next = layout.data[section + 1];
        if (next == 0)
            return;
        ASSERT_GT(next, section + 1);
        section = next;
    }
}

/// The walk ends early at an entry that doesn't fit, so all must be reached.
int CountVisited(const QXChunkLayout& layout, const QXPositionList& list, int runHeader)
{
    int entries = 0;
    for (QXPositionWalk walk(layout, list); walk.Next();) {
        // The list's count takes a run as two entries and a single position as one, so one run and
        // three single positions make 5.
        entries += walk.IsRun() ? 2 : 1;
        if (walk.IsRun()) {
            EXPECT_GE(walk.RunCount(runHeader), 0);
        }
    }
    return entries;
}

/// The words of a stored chunk, and what stands where in them.
struct ChunkWords
{
    // The first 4 bytes are the chunk's header, so the state must have at least that many; callers
    // turn away states without words first. The additional word keeps the vector from being empty:
    // a state of 12 bytes gives 2 words and a spare one.
    explicit ChunkWords(const Bytes& state) : words((state.size() - 4) / 4 + 1)
    {
        std::memcpy(words.data(), state.data() + 4, state.size() - 4);
        layout = QXReadPackedWords(state[3], state[2], words.data());
    }

    // The layout points into these words, so they must not be resized, and changes through the
    // layout show up here.
    std::vector<std::uint32_t> words;
    QXChunkLayout layout;
};

void CheckChunk(const Bytes& state)
{
    constexpr int ManagerGuidWords = 2;
    const std::unique_ptr<QXChunk> chunk = SceneFileReader::ReadChunk(state);
    if (chunk->Words() == nullptr)
        return;
    // The lists stand behind the data; the stored form says which there are.
    const ChunkWords whole(state);
    // The counted words and the header must make up the whole state: 3 words belong to 16 bytes.
    const int counted = QXCountPackedWords(state[3], state.data() + 4, state.size() - 4);
    EXPECT_EQ(counted * 4u + 4u, state.size());
    QXVisitChunkTree(
        [](const QXChunkLayout& layout) {
            // A failed assertion leaves only CheckSections(), so the lists are still counted.
            CheckSections(layout);
            EXPECT_EQ(CountVisited(layout, layout.references, 1), layout.references.count);
            EXPECT_EQ(CountVisited(layout, layout.managerValues, 1 + ManagerGuidWords),
                      layout.managerValues.count);
            return 0;
        },
        whole.layout);
}

/// A chunk that was saved on its own, as those of level scenes are, names objects by the ids that they had.
Bytes WithIds(const std::map<QXObjectId, QXObjectId>& ids, Bytes state)
{
    // Such a state names no objects, and ChunkWords needs the words to be there.
    if (SceneFileReader::ReadChunk(state)->Words() == nullptr)
        return state;
    ChunkWords whole(state);
    QXVisitChunkTree(
        [&ids](const QXChunkLayout& layout) {
            for (QXPositionWalk walk(layout, layout.references); walk.Next();) {
                // A run begins with a word that is not an id, so its ids start one further on; a
                // single entry is the id itself.
                std::uint32_t* id = layout.data + walk.Position() + (walk.IsRun() ? 1 : 0);
                for (int left = walk.IsRun() ? walk.RunCount(1) : 1; left > 0; --left, ++id) {
                    // With 5 made anew as 12 and 9 unknown, the ids 5 and 9 become 12 and 0.
                    const auto made = ids.find(*id);
                    *id = made != ids.end() ? made->second : 0;
                }
            }
            return 0;
        },
        whole.layout);
    std::memcpy(state.data() + 4, whole.words.data(), state.size() - 4);
    return state;
}

// Makes AppendEntry() callable, so that LoadInto() can fill the file's entries without reading a
// file.
class LoadingFile : public QXSceneFile
{
public:
    using QXSceneFile::AppendEntry;
    using QXSceneFile::QXSceneFile;
};
} // namespace

std::unique_ptr<QXChunk> SceneFileReader::ReadChunk(const Bytes& state)
{
    // An empty state gives a new chunk that nothing was loaded into.
    std::unique_ptr<QXChunk> chunk = QXNewChunk(0);
    if (!state.empty()) {
        EXPECT_TRUE(chunk->LoadSerialized(state.data(), state.size()));
    }
    return chunk;
}

SceneFileReader::SceneFileReader(const std::string& fileName)
{
    // A file that can't be opened gives no bytes, which fails the size check in Read() and leaves
    // the reader empty.
    std::ifstream stream(fileName, std::ios::binary);
    Read({std::istreambuf_iterator<char>(stream), std::istreambuf_iterator<char>()});
}

void SceneFileReader::Read(const std::vector<std::uint8_t>& file)
{
    // The header has 8 bytes of text and 14 words, 64 bytes together.
    ASSERT_GE(file.size(), 64u);

    Cursor head(file);
    // The length is given because the text ends in a zero byte that belongs to the comparison.
    EXPECT_EQ(head.Text(8), std::string("Zelk Fi\0", 8));
    const std::uint32_t checksum = head.Word();
    EXPECT_EQ(head.Word(), 0x07032008u);
    EXPECT_EQ(head.Word(), 8u);
    EXPECT_EQ(head.Word(), 0u);
    writeMode = head.Word();
    const std::uint32_t listStored = head.Word();
    const std::uint32_t dataStored = head.Word();
    const std::uint32_t dataSize = head.Word();
    const std::uint32_t managerCount = head.Word();
    const std::uint32_t objectCount = head.Word();
    const std::uint32_t highestId = head.Word();
    EXPECT_EQ(head.Word(), 0u);
    EXPECT_EQ(head.Word(), 0x04001000u);
    const std::uint32_t listSize = head.Word();

    const Bytes storedList = head.Take(listStored);
    const Bytes storedData = head.Take(dataStored);
    // The checksum covers the data as they are stored, before unpacking, and starts from 0 instead
    // of zlib's usual 1. The list is not part of it.
    EXPECT_EQ(adler32(0, storedData.data(), static_cast<uInt>(storedData.size())), checksum);
    const Bytes list = Unpack(storedList, listSize, isHeaderPacked);
    const Bytes data = Unpack(storedData, dataSize, isDataPacked);

    Cursor records(list);
    std::vector<std::uint32_t> offsets;
    QXObjectId highest = 0;
    for (std::uint32_t i = 0; i < objectCount; ++i) {
        Object object;
        const std::uint32_t id = records.Word();
        // The top bit marks a reference and the rest is the id: 0x80000005 is a reference with the
        // id 5.
        object.id = id & 0x7FFFFFFF;
        object.isReference = id >> 31 != 0;
        object.classId = records.Word();
        offsets.push_back(records.Word());
        // Going through c_str() cuts the name at its first zero byte, so zeros that fill it up
        // don't get into comparisons.
        object.name = records.Text(records.Word()).c_str();
        highest = std::max(highest, object.id);
        objects.push_back(object);
    }
    EXPECT_EQ(highest, highestId);
    EXPECT_EQ(records.Position() % 4, 0u);
    // Also stops when the records run out, so a wrong count can't keep the loop going.
    for (std::uint32_t count = records.Word(); count > 0 && records.Left() > 0; --count) {
        Dependency dependency;
        dependency.category = static_cast<int>(records.Word());
        for (std::uint32_t n = records.Word(); n > 0 && records.Left() > 0; --n)
            dependency.plugins.push_back(records.Guid());
        dependencies.push_back(dependency);
    }
    EXPECT_EQ(records.Word(), 4u);
    const std::uint32_t includedCount = records.Word();
    EXPECT_EQ(records.Left(), 0u);

    Cursor states(data);
    for (std::uint32_t i = 0; i < managerCount; ++i) {
        ManagerData manager;
        manager.manager = states.Guid();
        manager.state = states.Take(states.Word());
        CheckChunk(manager.state);
        managers.push_back(manager);
    }
    for (std::uint32_t i = 0; i < objectCount; ++i) {
        // Offsets count from the start of the file as if the list were stored unpacked. With a
        // list of 100 bytes and 20 bytes of states before it, an object's state is expected at 64
        // + 100 + 20 = 184.
        EXPECT_EQ(offsets[i], 64 + listSize + states.Position()) << objects[i].name;
        objects[i].state = states.Take(states.Word());
        if (!objects[i].state.empty())
            CheckChunk(objects[i].state);
    }
    EXPECT_EQ(states.Left(), 0u);

    // Included files have no table; each is a name and a content with their lengths in front, up
    // to the end of the file.
    while (head.Left() > 0 && !testing::Test::HasFatalFailure()) {
        IncludedFile included;
        included.name = head.Text(head.Word());
        included.content = head.Take(head.Word());
        includedFiles.push_back(included);
    }
    EXPECT_GE(includedFiles.size(), includedCount);
}

const SceneFileReader::Object* SceneFileReader::Find(QXClassId classId, const std::string& name) const
{
    // The first match wins when several objects share class and name. The pointer leads into the
    // reader's own list.
    for (const Object& object : objects) {
        if (object.classId == classId && object.name == name)
            return &object;
    }
    return nullptr;
}

int SceneFileReader::Count(QXClassId classId) const
{
    int count = 0;
    for (const Object& object : objects)
        count += object.classId == classId ? 1 : 0;
    return count;
}

std::vector<QXObject*> SceneFileReader::LoadInto(QXEngineContext& context) const
{
    LoadingFile file(&context);
    std::vector<QXObject*> made;
    std::map<QXObjectId, QXObjectId> ids;
    for (const Object& object : objects) {
        QXObject* created =
            context.CreateObject(object.classId, object.name.empty() ? nullptr : object.name.c_str());
        EXPECT_NE(created, nullptr) << "class " << object.classId;
        // Returns the objects made so far, with no state loaded into them.
        if (created == nullptr)
            return made;
        made.push_back(created);
        // All objects are made before a state is translated, because a state may name objects that
        // come later in the file.
        ids[object.id] = created->GetId();
    }
    const auto chunkOf = [&](const Bytes& stored) {
        const Bytes state = WithIds(ids, stored);
        std::unique_ptr<QXChunk> chunk = QXNewChunk(0, &file);
        chunk->LoadSerialized(state.data(), state.size());
        return chunk;
    };
    // The managers renumber what the objects' states name.
    for (std::size_t i = 0; i < made.size(); ++i)
        file.AppendEntry(made[i], 0, objects[i].isReference).chunk = chunkOf(objects[i].state);
    for (const ManagerData& data : managers) {
        // Data of managers that this context doesn't have are passed over.
        if (QXBaseManager* manager = context.GetManagerByGuid(data.manager))
            manager->LoadSavedData(chunkOf(data.state).get(), &file);
    }
    for (std::size_t i = 0; i < made.size(); ++i) {
        if (!objects[i].state.empty()) {
            QXChunk* const state = file.GetEntry(static_cast<int>(i))->chunk.get();
            EXPECT_EQ(made[i]->LoadState(state, &file), 0) << objects[i].name;
        }
    }
    // Runs only after all states are loaded, and also for objects whose state is empty.
    for (QXObject* object : made)
        object->AfterLoad();
    return made;
}
