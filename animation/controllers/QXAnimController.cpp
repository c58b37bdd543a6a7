/*
 * Checks while compiling that a record of each key family, read as an array of floats, holds its
 * members in the expected order without padding. Distinct numbers go into each key, so swapped
 * members or an added one stop the build instead of garbling keys that are copied byte for byte.
 */
#include "animation/controllers/QXAnimController.h"

#include <array>
#include <bit>

// Files hold key records as they stand in memory, in these words.
template <class Key, std::size_t Words>
static constexpr bool IsStoredAs(const Key& key, const std::array<float, Words>& words)
{
    // The cast compiles only when key and array have the same size, so a wrong word count is an
    // error as well.
    return std::bit_cast<std::array<float, Words>>(key) == words;
}

// Value components go up to 5, so the numbers from 6 on can't be mistaken for one.
template <class Key>
static constexpr Key MakeTCBKey(const typename Key::Value& value)
{
    Key key(1.0f, value);
    key.tension = 6.0f;
    key.continuity = 7.0f;
    key.bias = 8.0f;
    key.easeTo = 9.0f;
    key.easeFrom = 10.0f;
    return key;
}

template <class Key>
static constexpr Key MakeBezierKey(const typename Key::Value& value)
{
    Key key(1.0f, value);
    key.inMode = QXTangentMode::Custom;
    key.outMode = QXTangentMode::Step;
    key.inTangent = value;
    key.outTangent = value;
    return key;
}

static constexpr JxVec3 vector{2.0f, 3.0f, 4.0f};
static constexpr JxQuat rotation{2.0f, 3.0f, 4.0f, 5.0f};

static_assert(IsStoredAs<QXFloatKey, 2>({1.0f, 2.0f}, {1, 2}));
static_assert(IsStoredAs<QXVectorKey, 4>({1.0f, vector}, {1, 2, 3, 4}));
static_assert(IsStoredAs<QXQuatKey, 5>({1.0f, rotation}, {1, 2, 3, 4, 5}));
static_assert(IsStoredAs<QXTCBFloatKey, 7>(MakeTCBKey<QXTCBFloatKey>(2.0f), {1, 2, 6, 7, 8, 9, 10}));
static_assert(IsStoredAs<QXTCBVectorKey, 9>(MakeTCBKey<QXTCBVectorKey>(vector),
                                            {1, 2, 3, 4, 6, 7, 8, 9, 10}));
static_assert(IsStoredAs<QXTCBQuatKey, 10>(MakeTCBKey<QXTCBQuatKey>(rotation),
                                           {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}));

// The two 16-bit modes share one word, with inMode, which comes first, in the low half: 4 << 16 |
// 32 is 0x00040020.
static constexpr float modes = std::bit_cast<float>(QXTangentMode::Step << 16 | QXTangentMode::Custom);
static_assert(IsStoredAs<QXBezierFloatKey, 5>(MakeBezierKey<QXBezierFloatKey>(2.0f), {1, 2, modes, 2, 2}));
static_assert(IsStoredAs<QXBezierVectorKey, 11>(MakeBezierKey<QXBezierVectorKey>(vector),
                                                {1, 2, 3, 4, modes, 2, 3, 4, 2, 3, 4}));
