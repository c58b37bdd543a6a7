/*
 * Runs the hash map against a plain vector of pairs that follows the same rules, for four kinds of
 * key. A removal puts the last entry into the gap, a known key gets its value changed in place,
 * and a new key goes to the end. Further tests cover growth and arguments that refer into the
 * map's own storage.
 */
#include "mathlib/containers/JxHashMap.h"

#include <gtest/gtest.h>

#include <random>
#include <utility>
#include <vector>

namespace {
template <class K>
K MakeKey(int number);

template <>
int MakeKey(int number)
{
    return number * 8; // many share a bucket
}
template <>
const char* MakeKey(int number)
{
    // Numbers below 700 reach at most offset 69900, so each key is a distinct address inside the
    // array.
    static const char places[100000] = {};
    return places + number * 100;
}
template <>
QXGuid MakeKey(int number)
{
    // Three numbers in a row share the first word: 6, 7 and 8 give 2 there and differ in the
    // second alone.
    return {static_cast<std::uint32_t>(number / 3), static_cast<std::uint32_t>(number)};
}
template <>
JxString MakeKey(int number)
{
    JxString key = "a longer name that ends with ";
    key.AppendInt(number);
    return key;
}

template <class K>
class JxHashMapOf : public testing::Test
{};
using Keys = testing::Types<int, const char*, QXGuid, JxString>;
TYPED_TEST_SUITE(JxHashMapOf, Keys);
} // namespace

// Tables are saved in the order of their entries, so that order counts as much as the content.
TYPED_TEST(JxHashMapOf, KeepsContentAndOrder)
{
    std::mt19937 random(2);
    JxHashMap<TypeParam, int> map(4);
    std::vector<std::pair<TypeParam, int>> expected;
    for (int i = 0; i < 20000; ++i) {
        const TypeParam key = MakeKey<TypeParam>(random() % 700);
        const auto known = std::find_if(expected.begin(), expected.end(),
                                        [&](const auto& entry) { return entry.first == key; });
        const int* const value = map.FindValue(key);
        ASSERT_EQ(value != nullptr, known != expected.end());
        if (value) {
            ASSERT_EQ(*value, known->second);
        }

        if (random() % 5 < 3) {
            map.Insert(key, i);
            if (known != expected.end())
                known->second = i;
            else
                expected.emplace_back(key, i);
        } else {
            map.Remove(key);
            if (known != expected.end()) {
                *known = expected.back();
                expected.pop_back();
            }
        }
    }
    // The copy must own its entries: the source is emptied before the copy is compared.
    const JxHashMap<TypeParam, int> copy = map;
    map.Clear();
    EXPECT_EQ(map.Find(expected[0].first), map.end());
    ASSERT_EQ(copy.Count(), static_cast<int>(expected.size()));
    for (int i = 0; i < copy.Count(); ++i) {
        EXPECT_TRUE(copy.begin()[i].key == expected[i].first);
        EXPECT_EQ(copy.begin()[i].value, expected[i].second);
        EXPECT_EQ(copy.Find(expected[i].first), copy.begin() + i);
    }
}

TEST(JxHashMap, DoublesWhenThreeQuartersFull)
{
    EXPECT_EQ((JxHashMap<int, int>(0).Capacity()), 3);
    EXPECT_EQ((JxHashMap<int, int>(5).Capacity()), 6);
    JxHashMap<int, int> map(4);
    for (int capacity : {3, 6, 12, 24}) {
        // Keys run from 0 without gaps, so Count() is the next unused one. With 3 entries the map
        // is full; the fourth key takes the capacity to 6.
        while (map.Count() < capacity)
            map.Insert(map.Count(), 0);
        map.Insert(0, 1);
        EXPECT_EQ(map.Capacity(), capacity) << "a new value for a known key needs no room";
        map.Insert(map.Count(), 0);
    }
}

TEST(JxHashMap, TakesItsOwnEntriesAsInput)
{
    JxHashMap<JxString, JxString> map(4);
    map.Insert("first", "a text too long to be anything but a block of the heap");
    for (int i = 0; i < 50; ++i) {
        // Both arguments refer to an entry of the map, which may have to move its entries to make
        // room. That is also why the last entry is looked up anew after the insert.
        const JxHashMap<JxString, JxString>::Entry& last = map.end()[-1];
        map.Insert(last.value, last.key);
        map.end()[-1].value.AppendInt(i);
    }
    EXPECT_EQ(map.Count(), 51);
    for (const auto& entry : map)
        EXPECT_EQ(map.Find(entry.key), &entry);
    // The key passed in belongs to the very entry that is removed.
    map.Remove(map.begin()->key);
    EXPECT_EQ(map.Count(), 50);
}
