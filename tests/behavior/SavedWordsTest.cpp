// The saved form of objects, word by word: files and captured states must stay readable, and a fault that
// saving and loading share would get through every test that only compares the two.

#include "Sources/managers/QXMessageManager.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXObjectArrays.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXSynchroObjects.h"
#include "behavior/parameters/QXCurve2D.h"
#include "behavior/parameters/QXParameterOperation.h"
#include "behavior/parameters/QXParameterValues.h"
#include "behavior/scenes/QXDataArray.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXScene.h"
#include "tests/behavior/BehaviorTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <bit>
#include <cstring>
#include <source_location>

namespace {
using Types = QXParameterTypes;
using Words = std::vector<std::uint32_t>;

// The next position is that of a count, and the entries follow it. In the data {tag, 0, 1, id} the
// list {InRun, 2} points to the 1 and so covers the id at position 3.
constexpr std::uint32_t InRun = 0xFFFFFFFF; // in a list of positions: a run starts at the next one
constexpr std::uint32_t FormatVersion = 7;

std::uint32_t WordOf(float value)
{
    return std::bit_cast<std::uint32_t>(value);
}

// Takes the first list by value and extends that copy, so both operands stay as they were. A
// braced list can't be an operand, which is why callers write Words{...}.
Words operator+(Words first, const Words& second)
{
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

/// A chunk as it has to be, put together from its sections and the lists of the places where object ids,
/// nested chunks and values of managers stand.
class ExpectedChunk
{
public:
    // Version 10 is what objects are saved with here; the chunks nested in a parameter's value
    // pass 0.
    explicit ExpectedChunk(QXClassId owner, std::uint32_t version = 10) : owner(owner), version(version) {}

    ExpectedChunk& Section(std::uint32_t tag, const Words& content)
    {
        // The second word of a section is the position of the next one, known only now. After a
        // section with five words of content the next starts at 7, so data[1] becomes 7. The last
        // section keeps its 0.
        if (!data.empty())
            data[lastSection + 1] = static_cast<std::uint32_t>(data.size());
        lastSection = data.size();
        data = data + Words{tag, 0} + content;
        return *this;
    }
    // Places count words from the start of the data, with the two header words of each section
    // included. The first word of content in the first section is at 2. A second call replaces the
    // list.
    ExpectedChunk& References(const Words& places) { return SetList(0, places); }
    ExpectedChunk& Nested(const Words& places) { return SetList(1, places); }
    ExpectedChunk& ManagerValues(const Words& places) { return SetList(2, places); }

    /// By itself, or in a file, where other objects are named by their places in it.
    Words Stored(bool inFile = false) const
    {
        // In the order of the lists, not of the bits: references, nested chunks, values of
        // managers.
        constexpr std::uint32_t ListOptions[] = {0x01, 0x04, 0x02};
        std::uint32_t options = inFile ? 0x18 : 0x10;
        Words all = Words{SizeOf(data)} + data;
        for (int i = 0; i < 3; ++i) {
            // An empty list leaves out both its option and its size, so a reader learns from the
            // options alone which sizes follow.
            if (lists[i].empty())
                continue;
            options |= ListOptions[i];
            all = all + Words{SizeOf(lists[i])} + lists[i];
        }
        // One byte each for the version, owner, format version and options, from the lowest up.
        // Version 10 of owner 14 without lists gives 0x10070E0A. An owner above 255 would run into
        // the format version.
        return Words{version | owner << 8 | FormatVersion << 16 | options << 24} + all;
    }
    /// Inside another chunk.
    Words Inside() const
    {
        // Unlike the stored form this has no options, so the sizes of all three lists are written
        // even when they are 0. An empty chunk takes eight words: the size 7 and these seven.
        const Words content = Words{owner,
                                    version | FormatVersion << 16,
                                    SizeOf(data),
                                    0,
                                    SizeOf(lists[0]),
                                    SizeOf(lists[1]),
                                    SizeOf(lists[2])} +
                              data + lists[0] + lists[1] + lists[2];
        return Words{SizeOf(content)} + content;
    }

private:
    static std::uint32_t SizeOf(const Words& words) { return static_cast<std::uint32_t>(words.size()); }
    ExpectedChunk& SetList(int which, const Words& places)
    {
        lists[which] = places;
        return *this;
    }

    QXClassId owner;
    std::uint32_t version;
    Words data;
    Words lists[3];
    // Where the header of the latest section starts; it has a meaning only once data isn't empty.
    std::size_t lastSection = 0;
};

/// A parameter's type and what follows it.
ExpectedChunk Value(QXClassId owner, const QXGuid& type, const Words& value)
{
    // The type fills positions 2 and 3, so the value begins at 4. The places in the tests below
    // count on this.
    return ExpectedChunk(owner).Section(0x40, Words{type.first, type.second} + value);
}

class SavedWordsTest : public BehaviorTest
{
protected:
    static Words ToWords(const std::vector<std::uint8_t>& bytes)
    {
        // The number of bytes has to be a multiple of four, as all of them are copied into the
        // words.
        Words words(bytes.size() / 4);
        std::memcpy(words.data(), bytes.data(), bytes.size());
        return words;
    }

    /// Compares the object's state outside files.
    static void ExpectCaptured(QXObject* object, const ExpectedChunk& expected,
                               std::source_location line = std::source_location::current())
    {
        // The default argument is evaluated where the helper is called, so a failure names the
        // line in the test and not this one.
        const testing::ScopedTrace trace(line.file_name(), static_cast<int>(line.line()), "");
        const std::unique_ptr<QXChunk> chunk = QXSaveObjectState(object, ~0u);
        // Called with nullptr it only returns the size; the second call writes the bytes.
        std::vector<std::uint8_t> bytes(static_cast<std::size_t>(chunk->SaveSerialized(nullptr)));
        chunk->SaveSerialized(bytes.data());
        EXPECT_EQ(ToWords(bytes), expected.Stored());
    }

    /// Saves the object with all that it needs.
    void File(QXObject* object)
    {
        const TempFolder folder;
        ASSERT_EQ(SaveObjects(folder.File("objects.zko"), {object}), 0);
        // The objects are read into memory here, as the folder is local to this method. A second
        // call replaces those of the first.
        filed = SceneFileReader(folder.File("objects.zko")).objects;
    }
    std::uint32_t PlaceOf(const QXObject* object) const
    {
        for (std::size_t i = 0; i < filed.size(); ++i) {
            // Objects are matched by the id that the file recorded. One that wasn't saved throws,
            // because any index returned in its place would point to another object.
            if (filed[i].id == object->GetId())
                return static_cast<std::uint32_t>(i);
        }
        throw std::logic_error("not in the file");
    }
    void ExpectFiled(const QXObject* object, const ExpectedChunk& expected,
                     std::source_location line = std::source_location::current()) const
    {
        const testing::ScopedTrace trace(line.file_name(), static_cast<int>(line.line()), "");
        // Needs File to have been called, with an object that brings this one along.
        EXPECT_EQ(ToWords(filed[PlaceOf(object)].state), expected.Stored(true));
    }

    std::vector<SceneFileReader::Object> filed;
};

TEST_F(SavedWordsTest, Parameters)
{
    constexpr QXClassId Parameter = QXClassIds::Parameter;
    const QXGuid beObject = QXGetClassParameterGuid(QXClassIds::BeObject);
    const std::uint32_t id = Create(QXClassIds::BeObject, "Lamp")->GetId();
    const auto wave = static_cast<std::uint32_t>(context->GetMessageManager()->RegisterMessageType("Wave"));

    QXParameter* number = Make(Types::Float, "1.5");
    // A plain value is the word 1, its size in bytes and its data: 4 bytes for a float.
    ExpectCaptured(number, Value(Parameter, Types::Float, {1, 4, WordOf(1.5f)}));
    // The size counts the closing zero, so "abcd" has 5 bytes and takes two words. The first
    // character is in the lowest byte, which makes the first word 0x64636261.
    ExpectCaptured(Make(Types::String, "abcd"), Value(Parameter, Types::String, {1, 5, 0x64636261, 0}));
    // A message type is a number that its manager gave out, so its place is listed for translation
    // when another context has numbered its messages differently.
    ExpectCaptured(Make(Types::Message, "Wave"),
                   Value(Parameter, Types::Message, {0x466A0FAC, 0, wave}).ManagerValues({4}));
    // An object is stored as the word 2 and its id. The id is at position 5, behind the two words
    // of the type and the 2.
    ExpectCaptured(Make(beObject, "Lamp"), Value(Parameter, beObject, {2, id}).References({5}));
    ExpectCaptured(
        Make(Types::RegisteredParameter, "Vector"),
        Value(Parameter, Types::RegisteredParameter, {1, Types::Vector.first, Types::Vector.second}));

    QXParameter* collection = Make(Types::Collection);
    QXGetCollection(collection)->PushBack(id);
    const ExpectedChunk ids = ExpectedChunk(0x50, 0).Section(0x50, {1, id}).References({InRun, 2});
    // A value that needs a chunk of its own starts with 0. The nested chunk follows with its size
    // at position 5, and that is the place listed.
    ExpectCaptured(collection, Value(Parameter, Types::Collection, Words{0} + ids.Inside()).Nested({5}));

    Words points = {2, 0, 0, 0}; // two ids of 0, and the smoothing
    // The default curve runs from (0, 0) to (1, 1). Each of its two points is one word of flags
    // and eleven floats, so with the four words before them the section has 28.
    for (const float end : {0.0f, 1.0f}) {
        const float in = end == 0.0f ? 0.0001f : 1.0f;
        const float out = end == 0.0f ? 1.0f : 0.001f;
        points.push_back(0x10000000);
        for (const float value : {end, end, 0.0f, 0.0f, 0.0f, 0.0f, 0.0f, in, in, out, out})
            points.push_back(WordOf(value));
    }
    const ExpectedChunk curve = ExpectedChunk(14).Section(0x100, points).References({InRun, 2});
    // The curve is wrapped twice: its own chunk is inside a second one of the same owner with
    // version 0, and that one is inside the parameter.
    const ExpectedChunk around = ExpectedChunk(14, 0).Section(14, curve.Inside()).Nested({2});
    ExpectCaptured(Make(Types::Curve2D),
                   Value(Parameter, Types::Curve2D, Words{0} + around.Inside()).Nested({5}));

    QXParameterOut* out = MakeOut(Types::Angle, "0:0");
    out->AddDestination(number, true);
    // The first section takes 7 words, so the second has its header at 7 and 8, the count at 9 and
    // the destination's id at 10.
    ExpectCaptured(out, Value(QXClassIds::ParameterOut, Types::Angle, {1, 4, 0})
                            .Section(0x20, {1, number->GetId()})
                            .References({10}));
    QXParameterLocal* local = MakeLocal(Types::Float);
    local->AddObjectFlags(QXParameterFlags::ValueNotSaved | QXParameterFlags::LocalMark);
    // The type is still written when the value is not, so the parameter can be made again with the
    // right type.
    ExpectCaptured(local, Value(QXClassIds::ParameterLocal, Types::Float, {}).Section(0x400, {}));
    local->SetMyselfParameter(true);
    // For a myself parameter an empty section takes the place of the type and value.
    ExpectCaptured(local, ExpectedChunk(QXClassIds::ParameterLocal).Section(0x200, {}).Section(0x400, {}));

    const Words floatType = {Types::Float.first, Types::Float.second};
    QXParameterIn* input = MakeIn(Types::Float, number);
    ExpectCaptured(input, ExpectedChunk(QXClassIds::ParameterIn)
                              .Section(0x1000, floatType + Words{number->GetId()})
                              .References({4}));
    // The source is an input this time and not a parameter with a value of its own, which gives
    // section 0x800 in place of 0x1000. The content has the same form.
    QXParameterIn* sharing = MakeIn(Types::Float, input);
    sharing->AddObjectFlags(QXParameterFlags::InputMark);
    ExpectCaptured(sharing, ExpectedChunk(QXClassIds::ParameterIn)
                                .Section(0x800, floatType + Words{input->GetId()})
                                .Section(0x2000, {})
                                .References({4}));
}

TEST_F(SavedWordsTest, ScenesGroupsAndArrays)
{
    auto* lamp = Create<QXBeObject>(QXClassIds::BeObject, "Lamp");
    const std::uint32_t id = lamp->GetId();
    auto* group = Create<QXGroup>(QXClassIds::Group, "Group");
    group->AddObject(lamp);
    group->AddObjectFlags(QXObjectFlags::Grouped);
    // Takes the member as an id or as a place in the file, since the words are otherwise the same.
    const auto groupOf = [](std::uint32_t member) {
        return ExpectedChunk(QXClassIds::Group).Section(0xFFFFF, {1, member}).Section(0x100000, {});
    };
    ExpectCaptured(group, groupOf(id).References({InRun, 2}));
    File(group);
    // In a file the member is a place and not an id, so no references are listed.
    ExpectFiled(group, groupOf(PlaceOf(lamp)));

    auto* scene = Create<QXScene>(QXClassIds::Scene, "Scene");
    constexpr std::uint32_t CaptureAndReset = 0xC0;
    context->GetObjectManager()->StoreSceneEntryFlags(lamp, CaptureAndReset);
    scene->InsertObject(lamp, true);
    scene->SetStartingCamera(lamp);
    scene->SetFogMode(QXFogMode::Linear);
    // The lamp has nothing to save beyond the head of its chunk, which makes eight words.
    const Words state = ExpectedChunk(QXClassIds::BeObject).Inside();
    const Words one = {WordOf(1.0f)};
    // The lamp's id is at 5, behind its count at 4. The count of 2 at position 6 covers its
    // captured state and an empty chunk, written as a single 0. With the sections before it, this
    // puts the starting camera's id at 30. The flags went in as 0xC0 and 0x40 is written.
    ExpectCaptured(scene, ExpectedChunk(QXClassIds::Scene)
                              .Section(0x20000, Words{0, 1, 1, id, 2} + state + Words{0, 0x40})
                              .Section(0x40000, {2})
                              .Section(0x80000, Words{0, 0x0F0F0F, 3, 0} + one + Words{WordOf(100.0f)} + one +
                                                    Words{0, id})
                              .References({InRun, 4, 30})
                              .Nested({InRun, 6}));

    // Arrays get their cells from chunks only.
    const Words columns = {
        5, 2, 'a', 1, 2, 'b', 2, 2, 'c', 3, 2, 'd', 4, 2, 'e', 5, Types::Float.first, Types::Float.second};
    // One row with a cell for each of the first four columns: the number 7, 0.5, the text "hi"
    // with 3 bytes including its zero, and the id. The fifth cell is added separately, as it
    // differs between what is loaded and what is saved.
    const Words cells = {1, 7, WordOf(0.5f), 3, 0x6968, id};
    const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::DataArray);
    chunk->BeginWriting();
    chunk->SetObjectVersion(10);
    for (const auto& [tag, content] :
         {std::pair(0x1000, columns), {0x2000, cells + Words{0}}, {0x4000, {11, 12, 13}}}) {
        chunk->BeginSection(static_cast<std::uint32_t>(tag));
        for (const std::uint32_t word : content)
            chunk->PutDword(word);
    }
    auto* array = Create<QXDataArray>(QXClassIds::DataArray, "Array");
    ASSERT_EQ(array->LoadState(chunk.get(), nullptr), 0);
    // The loaded chunk has 0 where the parameter's chunk would be. The array still has a float
    // parameter of value 0 there, and saves it. It starts at 28, right behind the id at 27.
    const Words parameter = Value(QXClassIds::ParameterOut, Types::Float, {1, 4, 0}).Inside();
    ExpectCaptured(array, ExpectedChunk(QXClassIds::DataArray)
                              .Section(0x1000, columns)
                              .Section(0x2000, cells + parameter)
                              .Section(0x4000, {11, 12, 13})
                              .References({27})
                              .Nested({28}));
}

TEST_F(SavedWordsTest, BehavioursInAFile)
{
    constexpr QXGuid Block{0xB10C, 1};
    constexpr QXGuid Sum{0x5000, 1};
    QXBehavior* graph = MakeGraph("Graph");
    QXBehavior* block = MakeBlock(graph, "Block");
    block->SetPriority(3);
    block->GetFunction()->prototype = Block;
    block->GetFunction()->blockVersion = 0x20000;
    QXBehaviorIO* in = MakeInput(block);
    QXBehaviorIO* out = MakeOutput(block);
    out->SetActive(true);
    QXBehaviorLink* link = MakeLink(graph, out, in);
    QXParameterLocal* local = MakeLocal(Types::Float);
    graph->AppendLocalParameter(local);
    QXParameterIn* target = MakeIn(QXGetClassParameterGuid(QXClassIds::BeObject), local);
    block->SetTargetParameter(target);
    // The block is expected in the file in spite of NeverSaved; PlaceOf would throw if it were
    // missing.
    block->ModifyFlags(QXBehaviorFlags::HasTarget | QXBehaviorFlags::NeverSaved, 0);

    auto* operation = Create<QXParameterOperation>(QXClassIds::ParameterOperation);
    QXParameterIn* first = MakeIn(Types::Float, local);
    QXParameterIn* second = MakeIn(Types::Float, local);
    QXParameterOut* sum = MakeOut(Types::Float);
    operation->SetOperationGuid(Sum);
    operation->SetParameters(first, second, sum);
    operation->SetOwner(graph);
    operation->Reconstruct();
    graph->GetGraph()->operations.InsertAt(0, operation);
    File(graph);

    // One bit for each list that follows as a count and its places. The four bits here are for
    // blocks, links, operations and local parameters; the two of BlockLists are for inputs and
    // outputs. Empty lists have neither a bit nor a count.
    constexpr std::uint32_t GraphLists = 0xA4100;
    constexpr std::uint32_t BlockLists = 0x1800;
    ExpectFiled(graph, ExpectedChunk(QXClassIds::Behavior)
                           .Section(0x20, {0x4000, GraphLists, 1, PlaceOf(block), 1, PlaceOf(link), 1,
                                           PlaceOf(operation), 1, PlaceOf(local)}));
    // Behind the flags come the prototype, block version, priority and target, which the graph
    // doesn't have. Its section goes straight from the flags to the lists.
    ExpectFiled(block, ExpectedChunk(QXClassIds::Behavior)
                           .Section(0x20, {0x4C00C, Block.first, Block.second, 0x20000, 3, PlaceOf(target),
                                           BlockLists, 1, PlaceOf(in), 1, PlaceOf(out)}));
    ExpectFiled(in, ExpectedChunk(QXClassIds::BehaviorIO).Section(0x08, {0x001}));
    // The output was made active above, which the input was not, so it has the extra 0x100.
    ExpectFiled(out, ExpectedChunk(QXClassIds::BehaviorIO).Section(0x08, {0x102}));
    ExpectFiled(link,
                ExpectedChunk(QXClassIds::BehaviorLink).Section(0x20, {0x10001, PlaceOf(out), PlaceOf(in)}));
    ExpectFiled(operation, ExpectedChunk(QXClassIds::ParameterOperation)
                               .Section(0x400, {Sum.first, Sum.second, 3, PlaceOf(first), PlaceOf(second),
                                                PlaceOf(sum)}));
    ExpectFiled(sum, Value(QXClassIds::ParameterOut, Types::Float, {3})); // computed, so not saved
}

TEST_F(SavedWordsTest, MeetingObjects)
{
    QXObject* lamp = Create(QXClassIds::BeObject);
    auto* synchro = Create<QXSynchroObject>(QXClassIds::SynchroObject, "Meeting");
    synchro->count = 3;
    synchro->firstList.AppendObject(lamp);
    auto* section = Create<QXCriticalSectionObject>(QXClassIds::CriticalSectionObject, "Meeting");
    section->holder = lamp->GetId();
    auto* state = Create<QXStateObject>(QXClassIds::StateObject, "Meeting");
    state->state = 7;
    // The content starts at 2, so the count of the first list is at 3 and the lamp's id at 4. The
    // second list is only a 0 and isn't listed as a reference.
    ExpectCaptured(synchro, ExpectedChunk(QXClassIds::SynchroObject)
                                .Section(0x10, {3, 1, lamp->GetId(), 0})
                                .References({InRun, 3}));
    ExpectCaptured(
        section,
        ExpectedChunk(QXClassIds::CriticalSectionObject).Section(0x10, {lamp->GetId()}).References({2}));
    // A plain number and no object, so there must be no list of references.
    ExpectCaptured(state, ExpectedChunk(QXClassIds::StateObject).Section(0x10, {7}));
}
} // namespace
