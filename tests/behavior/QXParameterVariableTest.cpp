/*
 * Checks parameters that are bound to an engine variable by name and hold no value of their own
 * while bound. Reads and writes go through to the C++ variable and notify its watcher, subject to
 * the variable's own rules. The single test rebinds one parameter to variables of several kinds,
 * then saves it, changes a type and unregisters the variables.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXObjectState.h"
#include "tests/behavior/ParameterTest.h"

namespace {
using Types = QXParameterTypes;

class QXParameterVariableTest : public ParameterTest
{};

// Counts the calls around reads and writes that go through the manager; plain C++ access to the
// variable is not seen.
struct CountingWatcher : QXVariableManager::Watcher
{
    void BeforeRead(const char*) override { ++reads; }
    void AfterWrite(const char*) override { ++writes; }

    int reads = 0;
    int writes = 0;
};
} // namespace

TEST_F(QXParameterVariableTest, VariableParametersAreTheVariable)
{
    QXVariableManager* variables = context->GetVariableManager();
    std::int32_t number = 0;
    std::int32_t ranged = 0;
    std::int32_t fixed = 0;
    JxString text;
    variables->RegisterIntVariable("Test/Number", &number, 5, 0, "");
    variables->RegisterIntVariableRep("Test/Range", &ranged, 70, 0, "range:0;100", "");
    variables->RegisterIntVariable("Test/Fixed", &fixed, 0, QXVariableFlags::ReadOnly, "");
    variables->RegisterStringVariable("Test/Text", &text, "none", 0, "");
    // Set behind the manager's back, so that a write of the registered default 0 would show up as
    // well.
    fixed = 9;
    CountingWatcher watcher;
    variables->AddWatcher("Test/Number", &watcher);

    auto* parameter = Create<QXParameterVariable>(QXClassIds::ParameterVariable);
    EXPECT_EQ(parameter->BindVariable("Test/Nothing"), -11);
    EXPECT_EQ(parameter->BindVariable("Test/Number"), 0);
    EXPECT_STREQ(parameter->GetName(), "Test/Number");
    EXPECT_EQ(TextOf(parameter), "5");
    // Clears the counts left by the earlier text read. The watcher keeps its address, so it stays
    // registered.
    watcher = {};
    EXPECT_EQ(ValueOf(parameter), 5);
    parameter->ParseValueText("6");
    EXPECT_EQ(number, 6);
    parameter->TakeValueFrom(Make(Types::Integer, "7"));
    EXPECT_EQ(number, 7);
    EXPECT_EQ(watcher.reads, 1);
    // One write from the parsed text and one from TakeValueFrom.
    EXPECT_EQ(watcher.writes, 2);

    EXPECT_EQ(parameter->BindVariable("Test/Range"), 0);
    EXPECT_EQ(TextOf(parameter), "70");

    EXPECT_EQ(parameter->BindVariable("Test/Fixed"), 0);
    // Writing to a read-only variable reports success, yet the value stays 9.
    EXPECT_EQ(parameter->StoreValue(&number), 0);
    EXPECT_EQ(parameter->WriteValueAddress(), nullptr);
    EXPECT_EQ(fixed, 9);

    EXPECT_EQ(parameter->BindVariable("Test/Text"), 0);
    parameter->TakeValueFrom(Make(Types::String, "another text"));
    EXPECT_STREQ(text.CStr(), "another text");
    EXPECT_EQ(parameter->GetDataSize(), 13);
    QXParameter* copy = Make(Types::String);
    // Changed directly, so the parameter must read the variable afresh and not hand out a
    // remembered text.
    text = "short";
    EXPECT_EQ(copy->TakeValueFrom(parameter), 0);
    EXPECT_EQ(TextOf(copy), "short");
    parameter->StoreValue("unfinished", 3);
    // The last of the three bytes counts as the closing zero, so only two characters remain,
    // unlike in a plain string parameter, which would keep "unf".
    EXPECT_STREQ(text.CStr(), "un");
    EXPECT_EQ(parameter->TakeValueFrom(Make(Types::Integer)), -2);

    // Saved by name only.
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(parameter, ~0u);
    auto* loaded = Create<QXParameterVariable>(QXClassIds::ParameterVariable, "Test/Number");
    loaded->LoadState(state.get(), nullptr);
    // The state was saved while bound to Test/Text, yet the loaded parameter reads the 7 of
    // Test/Number, the variable it is named after.
    EXPECT_EQ(ValueOf(loaded), 7);

    // Neither a variable's end nor another type harms the other.
    loaded->ChangeTypeByGuid(Types::Vector);
    EXPECT_EQ(TextOf(loaded), "0,0,0");
    EXPECT_EQ(number, 7);
    // The watcher and the variables live on this function's stack, so the manager must let go of
    // them before the test returns.
    variables->RemoveWatcher("Test/Number");
    for (const char* name : {"Test/Number", "Test/Range", "Test/Fixed", "Test/Text"})
        variables->UnregisterVariable(name);
    // The parameter is still bound to Test/Text here; it must notice that the variable is gone and
    // not return its old address.
    EXPECT_EQ(parameter->ReadValueAddress(), nullptr);
}
