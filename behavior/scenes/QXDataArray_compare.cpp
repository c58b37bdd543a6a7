// How rows of a data array are sorted and searched. Every order here is consistent, whatever the values are:
// a sort routine could otherwise leave the array.

#include "Sources/files/QXChunk.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/scenes/QXDataArray.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {
// A borrowed view: data points into the parameter's own memory, so it holds only as long as that
// value stays where it is.
struct Bytes
{
    const void* data = nullptr;
    int size = 0;
};

/// A parameter's value; no bytes for an empty cell.
Bytes ValueOf(QXParameter* parameter)
{
    const void* data = parameter != nullptr ? parameter->ReadValueAddress() : nullptr;
    // Without an address the size is 0 as well, so that neither CompareBytes nor TestRow ever
    // hands a null pointer to memcmp.
    return data != nullptr ? Bytes{data, parameter->GetDataSize()} : Bytes{};
}

int CompareIntegers(std::int32_t a, std::int32_t b)
{
    // The difference is taken in 64 bits and then clamped, which keeps its sign. 2147483647 and -1
    // give 2147483648, which becomes 2147483647. The lower bound is -2147483647, so CompareRows
    // can negate any outcome.
    constexpr std::int64_t Most = 0x7FFFFFFF;
    return static_cast<int>(std::clamp(std::int64_t{a} - b, -Most, Most));
}

/// What is not a number stands before all numbers.
int CompareFloats(float a, float b)
{
    constexpr int Step = 2;
    // With a not a number and b 1.0 this gives 2 * (0 - 1) = -2; with neither a number it gives 0.
    // Without this case such a value would count as less than every number and every number as
    // less than it.
    if (std::isnan(a) || std::isnan(b))
        return Step * (static_cast<int>(std::isnan(b)) - static_cast<int>(std::isnan(a)));
    return a == b ? 0 : a > b ? Step : -Step;
}

/// A value that another begins with stands before it.
int CompareBytes(const Bytes& a, const Bytes& b)
{
    const int common = std::min(a.size, b.size);
    // Compares unsigned bytes, not numbers: on a little-endian machine an integer 256 stands
    // before 1.
    const int order = common > 0 ? std::memcmp(a.data, b.data, static_cast<std::size_t>(common)) : 0;
    return order != 0 ? order : a.size - b.size;
}

/// Whether a comparison with that outcome, negative, 0 or positive, passes.
bool Passes(int order, QXComparisonOperator comparison)
{
    switch (comparison) {
    case QXComparisonOperator::Equal:
        return order == 0;
    case QXComparisonOperator::NotEqual:
        return order != 0;
    case QXComparisonOperator::Less:
        return order < 0;
    case QXComparisonOperator::LessOrEqual:
        return order <= 0;
    case QXComparisonOperator::Greater:
        return order > 0;
    case QXComparisonOperator::GreaterOrEqual:
        return order >= 0;
    }
    // Reached only by a value that is none of the enumerators; it passes nothing.
    return false;
}
} // namespace

int QXDataArray::CompareRows(const QXArrayCell* first, const QXArrayCell* second, int column,
                             bool descending) const
{
    const QXArrayCell& a = first[column];
    const QXArrayCell& b = second[column];
    int order = 0;
    switch (GetColumnKind(column)) {
    case QXColumnType::None:
        break;
    case QXColumnType::Integer:
        order = CompareIntegers(a.integer, b.integer);
        break;
    case QXColumnType::Object:
        // The order is that of the ids as signed numbers, not of the objects' names.
        order = CompareIntegers(static_cast<std::int32_t>(a.objectId), static_cast<std::int32_t>(b.objectId));
        break;
    case QXColumnType::Float:
        order = CompareFloats(a.real, b.real);
        break;
    case QXColumnType::String:
        order = JxStringRef(a.text).Compare(b.text);
        break;
    case QXColumnType::Parameter:
        order = CompareBytes(ValueOf(GetParameter(a)), ValueOf(GetParameter(b)));
        break;
    }
    return descending ? -order : order;
}

bool QXDataArray::TestRow(const QXArrayCell* row, int column, QXComparisonOperator comparison,
                          const void* reference, int referenceSize) const
{
    const QXArrayCell& cell = row[column];
    switch (GetColumnKind(column)) {
    case QXColumnType::None:
        break;
    case QXColumnType::Integer:
    case QXColumnType::Object: {
        std::int32_t value = 0;
        std::memcpy(&value, reference, sizeof(value));
        return Passes(CompareIntegers(cell.integer, value), comparison);
    }
    case QXColumnType::Float: {
        float value = 0.0f;
        std::memcpy(&value, reference, sizeof(value));
        // Unlike in the sort order, what is not a number equals nothing here, not even itself, and
        // is neither less nor greater. CompareFloats would give 0 for two such values and let
        // Equal pass.
        if (std::isnan(cell.real) || std::isnan(value))
            return comparison == QXComparisonOperator::NotEqual;
        return Passes(CompareFloats(cell.real, value), comparison);
    }
    case QXColumnType::String:
        return Passes(JxStringRef(cell.text).Compare(static_cast<const char*>(reference)), comparison);
    case QXColumnType::Parameter: {
        const Bytes value = ValueOf(GetParameter(cell));
        const int common = std::min(value.size, referenceSize);
        // Only the common length counts, unlike in CompareBytes: a value of 8 bytes equals a
        // reference of 4 when its first 4 agree. The default size of 0 fails every comparison,
        // NotEqual included.
        return common > 0 &&
               Passes(std::memcmp(value.data, reference, static_cast<std::size_t>(common)), comparison);
    }
    }
    return false;
}
