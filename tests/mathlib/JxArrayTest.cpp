/*
 * Checks the growth, insertion, removal and copying of the array containers, and the order a list
 * keeps. The growth test runs for a plain int and for Boxed, which owns heap memory, because slots
 * of the two may be handled differently. ArrayOf builds the input and Content copies an array into
 * a vector for comparison. Several checks fix the exact capacity, so a change to the growth rules
 * shows up here.
 */
#include "mathlib/containers/JxArray.h"

#include "mathlib/containers/JxCompactArray.h"
#include "mathlib/containers/JxList.h"
#include "mathlib/containers/JxString.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

namespace {
/// A number in a heap block, so that a slot destroyed twice or never shows.
struct Boxed
{
    // Converts from int implicitly, so the same steps can pass plain numbers to both element
    // types. Copies share the block, and a wrong number of destructions upsets its count.
    Boxed(int number = 0) : number(std::make_shared<int>(number)) {}
    bool operator==(const Boxed& other) const { return *number == *other.number; }
    std::shared_ptr<int> number;
};

template <class T>
std::vector<T> Content(const JxArray<T>& array)
{
    return {array.begin(), array.end()};
}

template <class T>
JxArray<T> ArrayOf(std::initializer_list<int> numbers)
{
    JxArray<T> array;
    for (int number : numbers)
        array.PushBack(number);
    return array;
}

template <class T>
class JxArrayOf : public testing::Test
{};
using Elements = testing::Types<int, Boxed>;
TYPED_TEST_SUITE(JxArrayOf, Elements);
} // namespace

TYPED_TEST(JxArrayOf, FollowsTheRulesOfGrowth)
{
    using Array = JxArray<TypeParam>;
    // The first insert makes room for 2 ints, but for only 1 element of the other type.
    const int firstOfInsert = std::is_same_v<TypeParam, int> ? 2 : 1;
    // Each step works on the array the step before it left, so the order matters. PushBack and
    // Insert double a full array, 5 to 10 and 2 to 4. AppendArray goes from 4 to 5 although four
    // elements would fit into 4. Reserve and Resize take the exact number when they make storage,
    // and Reserve also cuts the content: Reserve(2) leaves two of the five sevens.
    const struct
    {
        const char* name;
        void (*run)(Array&);
        std::vector<TypeParam> content;
        int capacity;
    } steps[] = {
        {"dropping from nothing", [](Array& a) { a.GrowBy(-1); }, {}, 0},
        {"first insert", [](Array& a) { a.Insert(0, 5); }, {5}, firstOfInsert},
        {"reserve nothing", [](Array& a) { a.Reserve(0); }, {}, 0},
        {"append array",
         [](Array& a) {
             a.AppendArray(ArrayOf<TypeParam>({1, 2, 3}));
         },
         {1, 2, 3},
         4},
        {"append array again", [](Array& a) { a.AppendArray(ArrayOf<TypeParam>({4})); }, {1, 2, 3, 4}, 5},
        {"push into spare room", [](Array& a) { a.PushBack(5); }, {1, 2, 3, 4, 5}, 5},
        {"push beyond", [](Array& a) { a.PushBack(6); }, {1, 2, 3, 4, 5, 6}, 10},
        {"insert into spare room", [](Array& a) { a.Insert(a.begin() + 1, 9); }, {1, 9, 2, 3, 4, 5, 6}, 10},
        {"add a present one", [](Array& a) { a.AddIfAbsent(9); }, {1, 9, 2, 3, 4, 5, 6}, 10},
        {"erase", [](Array& a) { a.EraseValue(9); }, {1, 2, 3, 4, 5, 6}, 10},
        {"erase an absent one", [](Array& a) { a.EraseValue(9); }, {1, 2, 3, 4, 5, 6}, 10},
        {"assign a shorter one", [](Array& a) { a = ArrayOf<TypeParam>({}), a = Array(a); }, {}, 0},
        {"grow", [](Array& a) { a.GrowBy(5), std::fill(a.begin(), a.end(), 7); }, {7, 7, 7, 7, 7}, 8},
        {"reserve less", [](Array& a) { a.Reserve(2); }, {7, 7}, 2},
        {"insert beyond", [](Array& a) { a.Insert(1, 8); }, {7, 8, 7}, 4},
        {"resize beyond", [](Array& a) { a.Resize(5), a.Resize(1); }, {7}, 5},
    };
    Array array;
    for (const auto& step : steps) {
        SCOPED_TRACE(step.name);
        step.run(array);
        EXPECT_TRUE(Content(array) == step.content);
        EXPECT_EQ(array.Capacity(), step.capacity);
    }

    // The array still has room for 5 from the last step, so these two elements go into the storage
    // it has.
    const Array small = ArrayOf<TypeParam>({1, 2});
    array = small;
    EXPECT_EQ(array.Capacity(), 5) << "assignment keeps storage that is large enough";
    EXPECT_EQ(Array(array).Capacity(), 2) << "a copy has no spare room";
}

TEST(JxArray, TakesItsOwnElementsAsInput)
{
    const JxString text = "a text too long to be anything but a block of the heap";
    JxArray<JxString> array;
    array.PushBack(text);
    for (int i = 0; i < 5; ++i) {
        // The argument lies in the array's own storage, which is replaced when a full array grows.
        // The text must be read before the old block goes; the same holds for Back() below.
        array.PushBack(array[0]);
        array.Insert(0, array.Back());
    }
    array.AppendArray(array);
    // 1 + 5 * 2 = 11 elements, doubled by appending the array to itself.
    EXPECT_EQ(array.Count(), 22);
    for (const JxString& element : array)
        EXPECT_EQ(element, text);
}

TEST(JxArray, AnswersNullOutside)
{
    JxArray<int> numbers = ArrayOf<int>({1, 2, 3});
    EXPECT_EQ(numbers.GetAt(3), nullptr);
    EXPECT_EQ(numbers.GetAt(-1), nullptr);
    EXPECT_EQ(numbers.RemoveAt(numbers.end()), nullptr);
    // The returned pointer is to the element that moved into the gap; removing at the end has none
    // to give.
    EXPECT_EQ(*numbers.RemoveAt(numbers.begin()), 2);
    EXPECT_EQ(Content(numbers), (std::vector{2, 3}));
    EXPECT_EQ(numbers.IndexOf(1), -1);
}

TEST(JxArray, RefusesImpossibleSizes)
{
    struct Record
    {
        std::int64_t words[4];
    };
    JxArray<Record> records(3);
    // A Record has 32 bytes, so 0x08000000 of them take 2^32 bytes. In the next call 3 +
    // 0x7fffffff overflows an int. Both must throw and leave the capacity at 3.
    EXPECT_THROW(records.Reserve(0x08000000), std::bad_array_new_length);
    EXPECT_THROW(records.GrowBy(0x7fffffff), std::bad_array_new_length);
    EXPECT_EQ(records.Capacity(), 3);
}

TEST(JxArray, LetsGoOfRemovedOwnersAtOnce)
{
    struct Owner
    {
        ~Owner() { --alive; }
        int& alive;
    };
    // Starts at the number of owners made below, because only the destructor counts.
    int alive = 4;
    JxArray<std::unique_ptr<Owner>> owners;
    for (int i = 0; i < 4; ++i)
        owners.PushBack(std::unique_ptr<Owner>(new Owner{alive}));
    owners.RemoveAt(3);
    EXPECT_EQ(alive, 3);
    // The others move down, and the slot left over at the end must not keep an owner alive.
    owners.RemoveAt(0);
    EXPECT_EQ(alive, 2);
    owners.Clear();
    EXPECT_EQ(alive, 0);
}

TEST(JxArray, SortsWithoutMixingEqualOnes)
{
    JxArray<int> numbers = ArrayOf<int>({31, 12, 32, 11, 33, 20});
    // Compares the tens only: 12 must stay before 11, and 31, 32, 33 in the order they came.
    numbers.SortChildren([](int a, int b) { return a / 10 - b / 10; });
    EXPECT_EQ(Content(numbers), (std::vector{12, 11, 20, 31, 32, 33}));
}

TEST(JxCompactArray, InsertsAndRemovesAtPositions)
{
    JxCompactArray<int> array;
    array.InsertAt(0, 3);
    array.InsertAt(array.begin(), 1);
    array.InsertAt(1, 2);
    array.InsertAt(array.end(), 4);
    // Takes the 2 out of 1, 2, 3, 4 and gets the 3 that follows it.
    EXPECT_EQ(*array.RemoveAt(1), 3);
    EXPECT_TRUE(array.Remove(4));
    EXPECT_FALSE(array.Remove(4));
    const JxCompactArray<int> copy = array;
    EXPECT_EQ(std::vector<int>(copy.begin(), copy.end()), (std::vector{1, 3}));
    array.Resize(1);
    // Nothing follows the only element, so the answer is null although it was there.
    EXPECT_EQ(array.RemoveAt(0), nullptr);
}

TEST(JxList, KeepsItsElementsInOrder)
{
    JxList<JxString> list;
    for (const char* text : {"one", "two", "three"})
        list.PushBack(text);
    JxString all;
    for (const JxString& text : list)
        all.AppendString(text);
    EXPECT_EQ(all, "onetwothree");
    EXPECT_EQ(list.Count(), 3);
}
