/*
 * Covers the life of a parameter's value: changing its type, saving and loading it, copying it,
 * and following objects that it refers to. Most tests make a parameter from text, send it through
 * a state chunk or a copy, and compare the text or the stored data. Others write chunks by hand to
 * see how damaged or older data is taken in. Values that own something, such as collections,
 * curves and structures, get extra checks, since their copies must not share it.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXMessageManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObjectArrays.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXCurve2D.h"
#include "behavior/parameters/QXParameterValues.h"
#include "behavior/parameters/QXStructParameterView.h"
#include "tests/behavior/ParameterTest.h"

#include <cstring>
#include <vector>

namespace {
using Types = QXParameterTypes;

class QXParameterTest : public ParameterTest
{
protected:
    /// A chunk as a file may hold it: the type, then whatever the test puts behind it.
    static std::unique_ptr<QXChunk> BeginSavedValue(const QXGuid& type, std::uint32_t kind)
    {
        // The order matters: writing is begun and the version set before the section is opened,
        // and the type's guid precedes the kind of value. The section stays open for the caller to
        // append the value; Load closes the chunk.
        std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Parameter);
        chunk->BeginWriting();
        chunk->SetObjectVersion(10);
        chunk->BeginSection(0x40);
        chunk->PutGuid(type);
        chunk->PutDword(kind);
        return chunk;
    }
    static QXResult Load(QXParameter* parameter, const std::unique_ptr<QXChunk>& chunk)
    {
        // Finish ends the writing, so nothing may be added to the chunk after this call.
        chunk->Finish();
        return parameter->LoadState(chunk.get(), nullptr);
    }

    // Saves the parameter and loads the state into a fresh one that has no type yet, so the type
    // must come out of the state as well as the value.
    QXParameter* CopyByState(QXParameter* parameter)
    {
        auto* copy = Create<QXParameter>(QXClassIds::Parameter);
        const std::unique_ptr<QXChunk> state = QXSaveObjectState(parameter, ~0u);
        EXPECT_EQ(QXLoadObjectState(copy, state.get()), 0);
        EXPECT_EQ(copy->GetTypeGuid(), parameter->GetTypeGuid());
        return copy;
    }
};
} // namespace

TEST_F(QXParameterTest, ChangedTypesKeepWhatTheyCanOfTheValue)
{
    const QXGuid object = manager->GetClassTypeGuid(QXClassIds::Object);
    const QXGuid types[] = {Types::Float,  Types::Angle, Types::FloatSlider, Types::Integer, Types::String,
                            Types::Vector, object};
    // The bits of the float 1.0, used simply as four recognisable bytes at the start of the value.
    const std::uint32_t first = 0x3F800000;
    for (const QXGuid& from : types) {
        for (const QXGuid& to : types) {
            SCOPED_TRACE(manager->GetTypeRecordByGuid(from)->name.CStr());
            SCOPED_TRACE(manager->GetTypeRecordByGuid(to)->name.CStr());
            QXParameter* parameter = Make(from);
            std::memcpy(parameter->WriteValueAddress(), &first, sizeof(first));
            // The id is kept to show that a change of type alters the parameter in place and does
            // not replace the object.
            const QXObjectId id = parameter->GetId();
            EXPECT_EQ(parameter->ChangeTypeByGuid(to), 0);

            EXPECT_EQ(context->GetObject(id), parameter);
            const int size = manager->GetTypeRecordByGuid(to)->defaultSize;
            ASSERT_EQ(parameter->GetDataSize(), size);
            // All zero at first: after the change only the first four bytes may survive, and only
            // between compatible types. The rest of the value must be cleared, whatever the
            // earlier type held there.
            std::vector<std::uint32_t> expected(size / 4);
            if (manager->IsCompatible(manager->GetTypeIndex(from), manager->GetTypeIndex(to)))
                expected[0] = first;
            std::vector<std::uint32_t> value(size / 4);
            parameter->CopyValueOut(value.data());
            EXPECT_EQ(value, expected);
        }
    }
}

TEST_F(QXParameterTest, ValuesMayComeOutOfThemselves)
{
    QXParameter* parameter = Make(Types::String, "a longer text");
    // Offset 9 skips "a longer " and points at "text" inside the parameter's own buffer.
    // StoreValue must therefore not release or overwrite that buffer before it has copied the 5
    // bytes, zero byte included.
    const char* tail = static_cast<const char*>(parameter->ReadValueAddress()) + 9;
    EXPECT_EQ(parameter->StoreValue(tail, 5), 0);
    EXPECT_EQ(TextOf(parameter), "text");

    // Index -1 leaves the parameter without a type, and so without data to copy.
    parameter->ChangeType(-1);
    EXPECT_EQ(parameter->GetDataSize(), 0);
    int value = 0;
    EXPECT_EQ(parameter->CopyValueOut(&value), -24);
}

TEST_F(QXParameterTest, StateKeepsEveryKindOfValue)
{
    // The index is kept to check further down that loading a message value finds the registered
    // type and does not add a second one of the same name.
    const int wave = context->GetMessageManager()->RegisterMessageType("Wave");
    auto* lamp = Create<QXObject>(QXClassIds::BeObject, "Lamp");
    const QXGuid effect{1, 1};
    JxArray<QXGuid> members;
    members.PushBack(Types::Float);
    members.PushBack(Types::String);
    manager->RegisterStructType(effect, "Effect", "Speed,Label", members);

    const struct
    {
        QXGuid type;
        const char* text;
    } cases[] = {{Types::Vector, "1,2,3"},    {Types::String, "a text"},
                 {Types::Message, "Wave"},    {manager->GetClassTypeGuid(QXClassIds::BeObject), "Lamp"},
                 {effect, "2.5;fast"},        {Types::Integer, "-7"},
                 {Types::Percentage, "12.5%"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // The expected text is the very text the value was made from, so each entry must already
        // be in the form in which its type is shown.
        EXPECT_EQ(TextOf(CopyByState(Make(c.type, c.text))), c.text);
    }
    EXPECT_EQ(context->GetMessageManager()->FindMessageType("Wave"), wave);

    QXParameter* collection = Make(Types::Collection);
    // The same object goes in twice on purpose: a collection keeps duplicates, and their number
    // and places survive saving.
    QXGetCollection(collection)->PushBack(lamp->GetId());
    QXGetCollection(collection)->PushBack(lamp->GetId());
    EXPECT_EQ(TextOf(collection), "2 Elements");
    EXPECT_EQ(QXGetCollection(CopyByState(collection))->GetId(1), lamp->GetId());

    QXParameter* curve = Make(Types::Curve2D);
    QXGetCurve2D(curve)->AddControlPoint(0.5f, 0.25f);
    // The added point is at index 1 because another point comes before it on a new curve.
    EXPECT_EQ(QXGetCurve2D(CopyByState(curve))->GetPoint(1).position, (JxVec2{0.5f, 0.25f}));

    // A type is saved by what it is, since its index differs between contexts.
    QXParameter* type = Make(Types::RegisteredParameter, "Vector");
    EXPECT_EQ(TextOf(CopyByState(type)), "Vector");
    // Registered after the parameter was made, so the names that its text is matched against must
    // include types added later.
    context->GetParameterManager()->RegisterEnumType({77, 77}, "Weather", "Sun,Rain");
    EXPECT_EQ(type->ParseValueText("Weather"), 0);
    EXPECT_EQ(TextOf(type), "Weather");

    QXParameter* valueless = Make(Types::Vector, "1,2,3");
    // The flag holds back the value but not the type: the copy is still a Vector, with all
    // components zero.
    valueless->AddObjectFlags(QXParameterFlags::ValueNotSaved);
    EXPECT_EQ(TextOf(CopyByState(valueless)), "0,0,0");
}

TEST_F(QXParameterTest, DependencyOptionsAreSavedAsWhatDiffersFromTheDefaults)
{
    // The value is a pointer to options that belong to the parameter, so changes made through it
    // alter the parameter itself.
    const auto optionsOf = [](QXParameter* parameter) {
        QXDependencyOptions* options = nullptr;
        parameter->CopyValueOut(&options);
        return options;
    };
    QXParameter* source = Make(Types::CopyDependencies);
    const std::uint32_t groupDefault = optionsOf(source)->masks[QXClassIds::Group];
    optionsOf(source)->masks[QXClassIds::DataArray] = 1;
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(source, ~0u);

    QXParameter* target = Make(Types::CopyDependencies);
    // Spoils a mask that the source left at its default. The state holds only differences, so
    // loading must first go back to the defaults; otherwise this mask would stay inverted.
    optionsOf(target)->masks[QXClassIds::Group] = ~groupDefault;
    target->LoadState(state.get(), nullptr);
    EXPECT_EQ(optionsOf(target)->masks[QXClassIds::DataArray], 1u);
    EXPECT_EQ(optionsOf(target)->masks[QXClassIds::Group], groupDefault);

    optionsOf(source)->modeWord = QXDependencyOptions::AllOptions;
    EXPECT_EQ(optionsOf(CopyByState(source))->modeWord, QXDependencyOptions::AllOptions);
}

TEST_F(QXParameterTest, DamagedValuesKeepTheShapeOfTheirType)
{
    // The numbers that a saved value carries to say whether plain bytes or an object's id follows.
    constexpr std::uint32_t Block = 1;
    constexpr std::uint32_t Object = 2;
    const float one = 1.0f;

    std::unique_ptr<QXChunk> chunk = BeginSavedValue(Types::Vector, Block);
    // Four bytes for a type of twelve: the first component becomes 1 and the others are cleared,
    // so neither the old 5 and 6 nor stray memory shows through.
    chunk->PutBlock(sizeof(one), &one);
    QXParameter* parameter = Make(Types::Vector, "4,5,6");
    EXPECT_EQ(Load(parameter, chunk), 0);
    EXPECT_EQ(TextOf(parameter), "1,0,0");

    // Bytes in place of something that the value owns.
    for (const QXGuid& type : {Types::Collection, Types::Curve2D, Types::StateChunk, Types::Pointer}) {
        // These types hold a pointer, so bytes from a chunk must never be taken over as the value:
        // using or freeing such an address would crash. Whether loading reports an error is left
        // open.
        const std::uint64_t address = 0x1234567812345678;
        chunk = BeginSavedValue(type, Block);
        chunk->PutBlock(sizeof(address), &address);
        parameter = Make(type);
        Load(parameter, chunk);
        std::uint64_t value = 0;
        parameter->CopyValueOut(&value);
        EXPECT_NE(value, address);
    }
    // An object's id where a state chunk belongs. Nothing is compared; the test passes if loading
    // and later cleaning up do no harm.
    chunk = BeginSavedValue(Types::StateChunk, Object);
    chunk->PutObjectId(77);
    Load(Make(Types::StateChunk), chunk);

    // A type that nobody registered leaves the parameter with no type at all, even though it had
    // one before loading.
    EXPECT_EQ(Load(parameter, BeginSavedValue({9, 9}, Block)), -2);
    EXPECT_EQ(parameter->GetType(), nullptr);
    EXPECT_EQ(console, " : Unknown Parameter Type (Dll declaring this parameter is maybe absent)\n");
}

TEST_F(QXParameterTest, OlderFilesNameMessagesAndCountTimeInIntegers)
{
    constexpr std::uint32_t Block = 1;
    std::unique_ptr<QXChunk> chunk = BeginSavedValue({0x213661CC, 0x7D1A2D54}, Block);
    // Four bytes without a closing zero, so the name has to be read by the block's length. The old
    // type's guid must turn into the Message type on loading.
    chunk->PutBlock(4, "Wave");
    auto* parameter = Create<QXParameter>(QXClassIds::Parameter);
    EXPECT_EQ(Load(parameter, chunk), 0);
    EXPECT_EQ(parameter->GetTypeGuid(), Types::Message);
    EXPECT_EQ(TextOf(parameter), "Wave");

    // Time holds a float, so the saved integer must be converted and not copied bit by bit. 61234
    // is 60000 + 1000 + 234, hence 1 minute, 1 second and 234 milliseconds.
    const int milliseconds = 61234;
    chunk = BeginSavedValue({0x4A4D4867, 0x3C28773F}, Block);
    chunk->PutBlock(sizeof(milliseconds), &milliseconds);
    EXPECT_EQ(Load(parameter, chunk), 0);
    EXPECT_EQ(TextOf(parameter), "01m 01s 234ms");
}

TEST_F(QXParameterTest, ReferencesFollowDeletionsAndCopies)
{
    auto* lamp = Create<QXObject>(QXClassIds::BeObject, "Lamp");
    const QXGuid beObject = manager->GetClassTypeGuid(QXClassIds::BeObject);
    auto* bulb = Create<QXObject>(QXClassIds::BeObject, "Bulb");
    QXParameter* reference = Make(beObject, "Lamp");
    QXParameter* collection = Make(Types::Collection);
    QXGetCollection(collection)->PushBack(lamp->GetId());
    QXGetCollection(collection)->PushBack(bulb->GetId());
    JxArray<QXGuid> members;
    members.PushBack(beObject);
    manager->RegisterStructType({1, 1}, "Switch", "What", members);
    QXParameter* structure = Make({1, 1}, "Lamp");

    QXDependencyContext walk(context, QXDependencyMode::Copy);
    // The bulb is left out on purpose: references to objects that are copied along move to the
    // copies, while others keep pointing to the object they had.
    const QXObjectId ids[] = {lamp->GetId(), reference->GetId(), collection->GetId(), structure->GetId()};
    walk.AddObjects(ids, 4);
    walk.Copy(nullptr);
    QXObject* lampCopy = walk.GetCopy(lamp);
    ASSERT_NE(lampCopy, lamp);
    EXPECT_EQ(static_cast<QXParameter*>(walk.GetCopy(reference))->ReadObjectValue(), lampCopy);
    const QXObjectIdArray* copied = QXGetCollection(static_cast<QXParameter*>(walk.GetCopy(collection)));
    EXPECT_EQ(copied->GetId(0), lampCopy->GetId());
    EXPECT_EQ(copied->GetId(1), bulb->GetId());
    const QXStructParameterView view(static_cast<QXParameter*>(walk.GetCopy(structure)));
    EXPECT_EQ(view.GetMember(0)->ReadObjectValue(), lampCopy);
    // Remapping must touch the copy's members alone; the source structure still refers to the
    // lamp.
    EXPECT_EQ(QXStructParameterView(structure).GetMember(0)->ReadObjectValue(), lamp);

    context->DestroyObject(lamp);
    // Starts at 1 so that a call that writes nothing can't pass for a cleared reference.
    QXObjectId id = 1;
    reference->CopyValueOut(&id);
    EXPECT_EQ(id, 0u);
    // The deleted object's place is set to 0 and not removed, so the bulb stays at index 1.
    EXPECT_EQ(QXGetCollection(collection)->GetId(0), 0u);
    EXPECT_EQ(QXGetCollection(collection)->GetId(1), bulb->GetId());
}

TEST_F(QXParameterTest, StructuresTakeTheirMembersAlong)
{
    const QXGuid effect{1, 1};
    JxArray<QXGuid> members;
    members.PushBack(Types::Float);
    members.PushBack(Types::Vector);
    manager->RegisterStructType(effect, "Effect", "Speed,Where", members);
    QXParameter* parameter = Make(effect, "2;1,2,3");
    auto* copy = static_cast<QXParameter*>(context->CopyObject(parameter));
    // Changes the source after copying: if both shared their members, the copy's speed would
    // become 3 too.
    parameter->ParseValueText("3");
    EXPECT_EQ(TextOf(copy), "2;1,2,3");

    // A file can't give a member another type than the structure declares.
    QXStructParameterView view(parameter);
    EXPECT_STREQ(view.GetMemberName(1), "Where");
    // Gives the member a wrong type before saving, so the state disagrees with the structure's
    // declaration and the declaration has to win.
    view.GetMember(1)->ChangeTypeByGuid(Types::Boolean);
    EXPECT_EQ(QXStructParameterView(CopyByState(parameter)).GetMember(1)->GetTypeGuid(), Types::Vector);

    context->DestroyObject(parameter);
    context->DestroyObject(copy);
    // Each structure owns two members of this class. The source and its copy took theirs with
    // them, which leaves the two of the parameter made by CopyByState.
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::ParameterOut), 2);
}
