/*
 * Checks how an output parameter hands its value on to its destinations and which destinations it
 * accepts. One test compares the spread of values through a random network with a reachability
 * search of its own; the other goes through refused links, deleted destinations and saved state.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectState.h"
#include "tests/behavior/ParameterTest.h"

#include <random>
#include <set>
#include <vector>

namespace {
using Types = QXParameterTypes;

class QXParameterOutTest : public ParameterTest
{};
} // namespace

TEST_F(QXParameterOutTest, ValuesTravelToAllThatCanBeReached)
{
    constexpr int Count = 30;
    // The fixed seed gives the same network in every run, so a failure can be repeated.
    std::mt19937 random(7);
    std::vector<QXParameterOut*> outs;
    for (int i = 0; i < Count; ++i)
        outs.push_back(MakeOut(Types::Integer, "0"));
    std::vector<std::set<int>> links(Count);
    for (int i = 0; i < 2 * Count; ++i) {
        const int from = static_cast<int>(random() % Count);
        const int to = static_cast<int>(random() % Count); // itself included
        // Only accepted links enter the model; a repeated link, for instance, is refused.
        if (outs[from]->AddDestination(outs[to], true) == 0)
            links[from].insert(to);
    }
    for (int value = 1; value <= Count; ++value) {
        const int start = static_cast<int>(random() % Count);
        std::set<int> reached = {start};
        for (std::vector<int> open = {start}; !open.empty();) {
            const int from = open.back();
            open.pop_back();
            for (const int to : links[from]) {
                // Following an output only on its first visit ends the search even where links
                // form a loop.
                if (reached.insert(to).second)
                    open.push_back(to);
            }
        }
        // The outputs start at 0 and each round stores a new number from 1 to 30, so an output
        // equals the current value only if this round reached it.
        outs[start]->StoreValue(&value);
        for (int i = 0; i < Count; ++i)
            EXPECT_EQ(ValueOf(outs[i]) == value, reached.count(i) == 1) << i;
    }
}

TEST_F(QXParameterOutTest, DestinationsAreCheckedAndForgotten)
{
    QXParameterOut* source = MakeOut(Types::Float);
    QXParameterOut* back = MakeOut(Types::Angle);
    QXParameter* vector = Make(Types::Vector, "1,2,3");
    auto* myself = Create<QXParameterLocal>(QXClassIds::ParameterLocal);
    myself->SetMyselfParameter(true);

    EXPECT_EQ(source->AddDestination(nullptr, true), -1);
    EXPECT_EQ(source->AddDestination(vector, true), -40);
    EXPECT_EQ(source->AddDestination(myself, false), -40);
    EXPECT_EQ(source->AddDestination(back, true), 0);
    EXPECT_EQ(source->AddDestination(back, true), -17);
    // Refused because source already leads straight to back.
    EXPECT_EQ(back->AddDestination(source, true), -1);
    // Passing false skips the type check that gave -40 above, but the link carries no value
    // between unlike types: the vector keeps its text below.
    EXPECT_EQ(source->AddDestination(vector, false), 0);

    const float value = 2.5f;
    source->StoreValue(&value);
    EXPECT_EQ(ValueOf(back), ValueOf(source));
    EXPECT_EQ(TextOf(vector), "1,2,3");

    const std::unique_ptr<QXChunk> state = QXSaveObjectState(source, ~0u);
    // The saved state still lists the vector, so loading has to drop a destination that no longer
    // exists.
    context->DestroyObject(vector);
    EXPECT_EQ(source->CountDestinations(), 1);
    auto* copy = Create<QXParameterOut>(QXClassIds::ParameterOut);
    EXPECT_EQ(QXLoadObjectState(copy, state.get()), 0);
    ASSERT_EQ(copy->CountDestinations(), 1);
    EXPECT_EQ(copy->GetDestination(0), back);
}
