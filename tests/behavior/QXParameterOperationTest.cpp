/*
 * Exercises operations that combine two input parameters into an output through a function
 * registered with the parameter manager. The manager finds the function by the operation's guid
 * together with the types of the three parameters. Reading the output is enough to run the
 * operation, so the tests mostly wire up parameters and then look at the output's value or text.
 * Some also call DoOperation directly to see its result code.
 */
#include "behavior/parameters/QXParameterOperation.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectState.h"
#include "tests/behavior/ParameterTest.h"

namespace {
using Types = QXParameterTypes;

class QXParameterOperationTest : public ParameterTest
{
protected:
    // The guid and the parameters are set before Reconstruct. The second input may be null.
    QXParameterOperation* MakeOperation(QXParameterIn* first, QXParameterIn* second, QXParameterOut* out)
    {
        auto* operation = Create<QXParameterOperation>(QXClassIds::ParameterOperation);
        operation->SetOperationGuid(Minus);
        operation->SetParameters(first, second, out);
        operation->Reconstruct();
        return operation;
    }

    const QXGuid Minus{3, 1};
};

// Shared by all tests in the program, so a test that counts sets it to zero first.
int runs = 0;

/// Subtracts the second input from the first.
void Subtract(QXEngineContext*, QXParameterOut* out, QXParameterIn* in1, QXParameterIn* in2)
{
    ++runs;
    // Both start at zero, so an input that writes nothing counts as 0.
    int a = 0;
    int b = 0;
    in1->ReadValue(&a);
    in2->ReadValue(&b);
    const int result = a - b;
    out->StoreValue(&result);
}
} // namespace

TEST_F(QXParameterOperationTest, OutputsAreComputedWhenTheyAreRead)
{
    // Found by the parents of the types, with the inputs the other way round.
    const QXGuid sides{1, 1};
    manager->RegisterEnumType(sides, "Sides", "Left,Right");
    manager->RegisterOperationFunction(Minus, "Minus", Types::Integer, Types::Integer, Types::Boolean,
                                       Subtract);
    QXParameterOut* out = MakeOut(sides);
    QXParameter* follower = Make(Types::Integer);
    out->AddDestination(follower, true);
    QXParameter* number = Make(Types::Integer, "8");
    QXParameterIn* first = MakeIn(Types::Boolean, Make(Types::Boolean, "TRUE"));
    // Subtract gets the inputs swapped to fit its registered types: the number 8 comes first and
    // TRUE, which is 1, second. That gives 8 - 1 = 7, where the given order would yield -7.
    QXParameterOperation* operation = MakeOperation(first, MakeIn(sides, number), out);
    EXPECT_STREQ(operation->GetName(), "Minus");
    EXPECT_STREQ(first->GetName(), "Pin 0");

    runs = 0;
    EXPECT_EQ(ValueOf(out), 7);
    EXPECT_EQ(TextOf(out), "7");
    EXPECT_EQ(runs, 3); // the text's size is asked for first
    // The follower has no operation of its own; the 7 reached it when Subtract stored its result
    // in the output.
    EXPECT_EQ(ValueOf(follower), 7);

    const std::unique_ptr<QXChunk> state = QXSaveObjectState(operation, ~0u);
    number->ParseValueText("3");
    // Clears the links so that only the loaded state can bring them back. The number is now 3, so
    // the next read computes 3 - 1 = 2 and shows that the old result was not kept.
    operation->SetParameters(nullptr, nullptr, nullptr);
    EXPECT_EQ(QXLoadObjectState(operation, state.get()), 0);
    EXPECT_EQ(operation->GetOutput(), out);
    EXPECT_EQ(ValueOf(out), 2);

    context->DestroyObject(first);
    EXPECT_EQ(operation->GetFirstInput(), nullptr);
}

TEST_F(QXParameterOperationTest, OperationsThatFeedEachOtherEnd)
{
    manager->RegisterOperationFunction(Minus, "Minus", Types::Integer, Types::Integer, Types::Integer,
                                       Subtract);
    QXParameter* one = Make(Types::Integer, "1");
    QXParameterOut* a = MakeOut(Types::Integer);
    QXParameterOut* b = MakeOut(Types::Integer);
    MakeOperation(MakeIn(Types::Integer, b), MakeIn(Types::Integer, one), a);
    MakeOperation(MakeIn(Types::Integer, a), MakeIn(Types::Integer, one), b);
    // Reading a runs its operation, which reads b, whose operation reads a again. That inner read
    // must not start another round and yields a's stored 0, so b becomes 0 - 1 = -1 and a becomes
    // -1 - 1 = -2.
    EXPECT_EQ(ValueOf(a), -2);
}

TEST_F(QXParameterOperationTest, UnknownOperationsPassTheFirstInputOn)
{
    QXParameterOut* out = MakeOut(Types::Integer);
    QXParameterOperation* operation =
        MakeOperation(MakeIn(Types::Integer, Make(Types::Integer, "4")), nullptr, out);
    EXPECT_EQ(operation->GetName(), nullptr);
    // A direct call reports that no function was found, while reading the output still passes on
    // the first input's 4.
    EXPECT_EQ(operation->DoOperation(), -24);
    EXPECT_EQ(ValueOf(out), 4);
}

TEST_F(QXParameterOperationTest, FunctionsAreCalledForTheTypesTheyAreMadeForAlone)
{
    context->GetParameterManager()->RegisterOperationFunction(Minus, "Minus", Types::Integer, Types::Integer,
                                                              Types::Integer, Subtract);
    QXParameterIn* first = MakeIn(Types::Integer, Make(Types::Integer, "4"));
    QXParameterIn* second = MakeIn(Types::Integer, Make(Types::Integer, "1"));
    QXParameterOut* out = MakeOut(Types::Integer);
    QXParameterOperation* operation = MakeOperation(first, second, out);
    EXPECT_EQ(operation->DoOperation(), 0);

    out->ChangeTypeByGuid(Types::Vector);
    // Subtract stores one int, which can't fill a Vector, so the function found for the earlier
    // type must not be called here.
    EXPECT_EQ(operation->DoOperation(), -24);
    out->ChangeTypeByGuid(Types::Integer);
    EXPECT_EQ(operation->DoOperation(), 0);
    context->GetParameterManager()->UnregisterOperation(
        context->GetParameterManager()->FindOperationIndex(Minus));
    // The operation was working a moment ago, so it must not hold on to a function that has been
    // unregistered.
    EXPECT_EQ(operation->DoOperation(), -24);
}
