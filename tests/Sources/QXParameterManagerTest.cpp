/*
 * Checks the table of parameter types: how types are registered, found, related, removed and
 * loaded from saved data, and how operations are chosen for them. A type is known by its GUID,
 * while its index is its place in the table and can pass to another type after removal. Parameters
 * are created to show what happens to values whose type goes away or is replaced. The fixture's
 * manager belongs to the current context, so it has to be fetched again after each MakeContext.
 */
#include "Sources/managers/QXParameterManager.h"

#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXVariableManager.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "tests/support/EngineTest.h"

#include <initializer_list>

namespace {
using Types = QXParameterTypes;
constexpr QXGuid Colors{1, 1};
constexpr QXGuid Others{2, 1};

class QXParameterManagerTest : public EngineTest
{
protected:
    // Returns the entries as the manager writes them, "name=value" with commas, which lets a test
    // compare numbers and order at once.
    std::string EnumText(const QXGuid& type) const
    {
        JxString text;
        manager->FormatEnumText(manager->GetTypeIndex(type), text);
        return text.CStr();
    }
    std::string FlagsText(const QXGuid& type) const
    {
        JxString text;
        manager->FormatFlagsText(manager->GetTypeIndex(type), text);
        return text.CStr();
    }
    QXParameter* MakeParameter(const QXGuid& type, int value)
    {
        auto* parameter = Create<QXParameter>(QXClassIds::Parameter);
        parameter->ChangeTypeByGuid(type);
        parameter->StoreValue(&value, sizeof(value));
        return parameter;
    }

    // Read while the fixture is being constructed, which works because the base class and its
    // context come first.
    QXParameterManager* manager = context->GetParameterManager();
};

JxArray<QXGuid> ListOf(std::initializer_list<QXGuid> guids)
{
    JxArray<QXGuid> list;
    for (const QXGuid& guid : guids)
        list.PushBack(guid);
    return list;
}
} // namespace

TEST_F(QXParameterManagerTest, DefaultTypesHaveFixedIndexes)
{
    // Samples spread over the table: a default type inserted or left out before one of them would
    // shift its index.
    const struct
    {
        int index;
        const char* name;
    } types[] = {{0, "None"},         {6, "Float"},      {9, "Integer"}, {12, "String"},
                 {23, "Percentage"},  {31, "Direction"}, {50, "Filter"}, {62, "Shadow Map Fallback Policy"},
                 {63, "Basic Object"}};
    for (const auto& type : types)
        EXPECT_EQ(manager->FindTypeByName(type.name), type.index) << type.name;
    // The count is one past the last index, and asking for it gives null.
    EXPECT_EQ(manager->GetTypeRecord(manager->GetTypeCount()), nullptr);
}

TEST_F(QXParameterManagerTest, ClassesBecomeTypesAndEntries)
{
    const QXParameterTypeRecord* level =
        manager->GetTypeRecord(manager->GetClassTypeIndex(QXClassIds::Level));
    ASSERT_NE(level, nullptr);
    EXPECT_EQ(level->classId, QXClassIds::Level);
    // The parent is the direct one, while the next check follows the chain further up to Object.
    EXPECT_EQ(level->parent, manager->GetClassTypeGuid(QXClassIds::BeObject));
    EXPECT_TRUE(manager->IsDerivedFrom(level->index, manager->GetClassTypeIndex(QXClassIds::Object)));

    // Links have no type of their own.
    EXPECT_EQ(manager->GetClassTypeIndex(QXClassIds::BehaviorLink), -1);
    // The entries give each class's number and begin in alphabetical order.
    EXPECT_EQ(EnumText(Types::RegisteredClass).substr(0, 30), "Array=52,Basic Object=1,Behavi");
    // A class without a type of its own is still listed here.
    EXPECT_NE(EnumText(Types::RegisteredClass).find(",Behavior Link=6,"), std::string::npos);
    EXPECT_EQ(EnumText(Types::Error).substr(0, 24), "Ok=0,InvalidParameter=-1");
}

TEST_F(QXParameterManagerTest, EntriesWithoutAReadableNumberAreCounted)
{
    // An entry without a number follows the one before it: enums add one, flags double. After B=5,
    // C becomes 6 as an enum and 10 as a flag. Text set later counts by one for both kinds. An
    // unreadable number becomes 0 at registration but repeats the previous value when set later.
    // An empty entry counts too, and 2147483648 wraps to the lowest int.
    const struct
    {
        const char* text;
        const char* asEnum;
        const char* asFlags;
        const char* asNewText;
    } cases[] = {
        {"A,B=5,C", "A=0,B=5,C=6", "A=1,B=5,C=10", "A=0,B=5,C=6"},
        {"A,B,C=16,D", "A=0,B=1,C=16,D=17", "A=1,B=2,C=16,D=32", "A=0,B=1,C=16,D=17"},
        {"A=3,B=x,C", "A=3,B=0,C=1", "A=3,B=0,C=0", "A=3,B=3,C=4"},
        {" A = -2,,B=2147483648", " A =-2,=-1,B=-2147483648", " A =-2,=-4,B=-2147483648",
         " A =-2,=-1,B=-2147483648"},
    };
    for (const auto& c : cases) {
        manager->RegisterEnumType(Colors, "Colors", c.text);
        manager->RegisterFlagsType(Others, "Others", c.text);
        EXPECT_EQ(EnumText(Colors), c.asEnum);
        EXPECT_EQ(FlagsText(Others), c.asFlags);
        // Replaces the entries of a type that is already registered, which follows the third
        // column of results.
        manager->SetEnumText(Colors, c.text);
        manager->SetFlagsText(Others, c.text);
        EXPECT_EQ(EnumText(Colors), c.asNewText);
        EXPECT_EQ(FlagsText(Others), c.asNewText);
        // Frees both GUIDs so that the next row can register them again.
        manager->UnregisterType(Colors);
        manager->UnregisterType(Others);
    }
}

TEST_F(QXParameterManagerTest, RegistrationsThatMakeNoSenseAreRefused)
{
    const int count = manager->GetTypeCount();
    QXParameterTypeRecord taken;
    taken.guid = Types::Float;
    // The GUID is already in use.
    EXPECT_EQ(manager->RegisterType(taken), -2);
    // This code stands for a type that exists but is not an enum; setting enum text on it gives
    // the same answer.
    EXPECT_EQ(manager->RegisterEnumType(Types::Float, "Colors", "Red"), -48);
    EXPECT_EQ(manager->RegisterFlagsType(Colors, "Colors", nullptr), -1);
    EXPECT_EQ(manager->RegisterStructType(Colors, "Colors", "", {}), -1);
    // Two member names but one GUID: the numbers must agree.
    EXPECT_EQ(manager->RegisterStructType(Colors, "Colors", "Red,Blue", ListOf({Types::Float})), -1);
    EXPECT_EQ(manager->SetEnumText(Types::Float, "Red"), -48);
    EXPECT_EQ(manager->UnregisterType(Colors), -1);
    // A refused call must leave no entry behind.
    EXPECT_EQ(manager->GetTypeCount(), count);
}

TEST_F(QXParameterManagerTest, UnregisteringATypeTakesItsFamilyAlong)
{
    // Angle and Percentage derive from Float, Integer does not, so the first two lose their type
    // below and the third keeps it.
    QXParameter* angle = MakeParameter(Types::Angle, 0);
    QXParameter* integer = MakeParameter(Types::Integer, 7);
    MakeParameter(Types::Percentage, 0);
    const int floatIndex = manager->GetTypeIndex(Types::Float);
    // A derived type fits its parent, but two types with the same parent do not fit each other.
    EXPECT_TRUE(manager->IsCompatible(manager->GetTypeIndex(Types::Angle), floatIndex));
    EXPECT_FALSE(
        manager->IsCompatible(manager->GetTypeIndex(Types::Angle), manager->GetTypeIndex(Types::Percentage)));

    EXPECT_EQ(manager->UnregisterType(Types::Float), 0);
    for (const QXGuid& type :
         {Types::Float, Types::Angle, Types::FloatSlider, Types::Time, Types::Percentage})
        EXPECT_EQ(manager->GetTypeIndex(type), -1);
    // The parameter itself lives on without a type.
    EXPECT_EQ(angle->GetType(), nullptr);
    EXPECT_EQ(integer->GetTypeGuid(), Types::Integer);
    // One for each type in use.
    const std::string warning = "Warning : Some parameters are not valid any more.\n";
    // Five types go, but just Angle and Percentage have parameters, hence two warnings.
    EXPECT_EQ(console, warning + warning);

    manager->RegisterEnumType(Others, "Others", "Red");
    // The new type takes the freed place, so an index kept from before the removal may now mean
    // something else.
    EXPECT_EQ(manager->GetTypeIndex(Others), floatIndex);
}

TEST_F(QXParameterManagerTest, UnregisteredStructuresLetTheirMembersGo)
{
    manager->RegisterStructType(Colors, "Colors", "Red,Blue", ListOf({Types::Integer, Types::Float}));
    for (int i = 0; i < 3; ++i)
        Create<QXParameter>(QXClassIds::ParameterOut)->ChangeTypeByGuid(Colors);
    // Each structure brings a parameter for each of its two members: 3 + 3 * 2 = 9. Removing the
    // type leaves the three outer ones.
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::ParameterOut), 9);
    manager->UnregisterType(Colors);
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::ParameterOut), 3);
}

namespace {
// The three functions do nothing because the test compares their addresses and never calls them.
void TwoLevelsUp(QXEngineContext*, QXParameterOut*, QXParameterIn*, QXParameterIn*)
{}
void FirstLevelUp(QXEngineContext*, QXParameterOut*, QXParameterIn*, QXParameterIn*)
{}
void Exact(QXEngineContext*, QXParameterOut*, QXParameterIn*, QXParameterIn*)
{}
} // namespace

TEST_F(QXParameterManagerTest, OperationsServeTypesDerivedFromTheirs)
{
    const QXGuid add{3, 1};
    const QXGuid object = manager->GetClassTypeGuid(QXClassIds::Object);
    const QXGuid beObject = manager->GetClassTypeGuid(QXClassIds::BeObject);
    const QXGuid level = manager->GetClassTypeGuid(QXClassIds::Level);
    const auto find = [&](const QXGuid& out, const QXGuid& in1, const QXGuid& in2) {
        return manager->FindOperationFunction(add, out, in1, in2);
    };
    // The operation is not registered yet, so nothing is found.
    EXPECT_EQ(find(Types::Float, level, level), nullptr);

    manager->RegisterOperationFunction(add, "Add", Types::Float, object, object, TwoLevelsUp);
    // The inputs climb from Level through BeObject to Object. The result works too, as Percentage
    // derives from Float.
    EXPECT_EQ(find(Types::Percentage, level, level), TwoLevelsUp);
    // With closer functions added, the exact match wins. For Level and BeObject, both climb to
    // BeObject and Object, then the first reaches Object too, so TwoLevelsUp is chosen;
    // FirstLevelUp would need the first input to climb alone.
    manager->RegisterOperationFunction(add, "Add", Types::Float, beObject, beObject, FirstLevelUp);
    manager->RegisterOperationFunction(add, "Add", Types::Float, level, level, Exact);
    EXPECT_EQ(find(Types::Float, level, level), Exact);
    EXPECT_EQ(find(Types::Float, beObject, beObject), FirstLevelUp);
    // Both inputs climb as far as they can before one climbs alone.
    EXPECT_EQ(find(Types::Float, level, beObject), TwoLevelsUp);
    // Integer does not derive from Float, so no function can deliver it.
    EXPECT_EQ(find(Types::Integer, level, level), nullptr);

    manager->UnregisterType(beObject); // and Level with it
    // The function registered for Object does not depend on the removed types and must still be
    // found.
    EXPECT_EQ(find(Types::Float, object, object), TwoLevelsUp);
    EXPECT_EQ(manager->UnregisterOperation(manager->FindOperationIndex(add)), 0);
    EXPECT_EQ(find(Types::Float, object, object), nullptr);
    // No operation is left, so even index 0 is refused.
    EXPECT_EQ(manager->UnregisterOperation(0), -4);
}

TEST_F(QXParameterManagerTest, LoadedUserTypesMeetThoseThatExist)
{
    constexpr char Variable[] = "File Options/On Load Duplicate User Flags & Enums";
    const QXGuid shades{4, 1};
    manager->RegisterEnumType(Colors, "Colors", "Red,Green");
    manager->RegisterFlagsType(Others, "Others", "Big,Small");
    // Shares its name with a default type, to provoke a clash with a type that is no enum.
    manager->RegisterEnumType(shades, "Float", "Dark");
    // Marks the types so that SaveData writes them.
    for (const QXGuid& type : {Colors, Others, shades})
        manager->GetTypeRecordByGuid(type)->flags |= QXParameterTypeFlags::SavedWithFile;
    // Held outside the contexts, because it is loaded into three new ones below.
    const std::unique_ptr<QXChunk> saved = manager->SaveData(nullptr);

    for (const bool replace : {false, true}) {
        SCOPED_TRACE(replace);
        const char* done = replace ? "replaced\n" : "ignored\n";
        MakeContext();
        manager = context->GetParameterManager();
        // Has to be set before loading: 0 keeps the existing type, 1 lets the saved one replace
        // it.
        context->GetVariableManager()->SetIntValue(Variable, replace ? 1 : 0);
        // Drops earlier output, since the whole text is compared below.
        console.clear();

        // The same GUID with other entries, and another type of the same name.
        const QXGuid local{5, 1};
        manager->RegisterEnumType(Colors, "Tints", "Blue");
        manager->RegisterFlagsType(local, "Others", "Huge");
        // A parameter in use shows whether a replaced type carries its values along.
        QXParameter* parameter = MakeParameter(local, 2);
        EXPECT_EQ(manager->LoadSavedData(saved.get(), nullptr), 0);

        const std::string warning = "Warning: Loading User Enum/Flag: ";
        // A file never takes the place of a type of another kind.
        EXPECT_EQ(console, warning + "Colors 's GUID already exists, " + done + warning +
                               "Others 's name already exists, " + done + warning +
                               "Float 's name already exists, ignored\n");
        EXPECT_EQ(EnumText(Colors), replace ? "Red=0,Green=1" : "Blue=0");
        EXPECT_EQ(manager->GetTypeRecordByGuid(Colors)->name, replace ? "Colors" : "Tints");
        // On replacement the parameter moves to the GUID from the file, and its value 2 stays as
        // it was.
        EXPECT_EQ(parameter->GetTypeGuid(), replace ? Others : local);
        int value = 0;
        parameter->CopyValueOut(&value);
        EXPECT_EQ(value, 2);
        // The default type is untouched in both rounds.
        EXPECT_EQ(manager->GetTypeIndex(Types::Float), 6);
    }

    MakeContext();
    manager = context->GetParameterManager();
    // With Float gone its name is free, so the saved enum called "Float" can now be loaded.
    manager->UnregisterType(Types::Float);
    manager->LoadSavedData(saved.get(), nullptr);
    EXPECT_EQ(EnumText(shades), "Dark=0");
    EXPECT_EQ(FlagsText(Others), "Big=1,Small=2");
}
