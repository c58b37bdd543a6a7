/*
 * Keeps the operations on parameter types and finds the function that computes one for given
 * types. Each operation is a record in a slot of operations, and operationIndexes leads from its
 * guid to that slot, so the two have to change together. Registration keeps a record's functions
 * sorted by type, which the binary search in registration and lookup relies on. Lookup starts with
 * the exact types and climbs through their ancestors.
 */
#include "Sources/managers/QXParameterManager.h"

#include "Sources/QXResult.h"

#include <algorithm>
#include <tuple>

namespace {
/// Where the function for these types stands or belongs.
template <class Functions>
auto* PlaceOf(Functions& functions, const std::array<QXGuid, 3>& types)
{
    // Entries are ordered by first input, second input and output type. The result is the first
    // entry that isn't smaller than types, perhaps a different one or the end, so callers compare
    // the types before they use it.
    const auto before = [](const auto& entry, const std::array<QXGuid, 3>& key) {
        return std::lexicographical_compare(entry.types.begin(), entry.types.end(), key.begin(), key.end(),
                                            [](const QXGuid& a, const QXGuid& b) {
                                                return std::tie(a.first, a.second) <
                                                       std::tie(b.first, b.second);
                                            });
    };
    return std::lower_bound(functions.begin(), functions.end(), types, before);
}
} // namespace

int QXParameterManager::FindOperationIndex(const QXGuid& guid) const
{
    const int* index = operationIndexes.FindValue(guid);
    return index != nullptr ? *index : -1;
}

bool QXParameterManager::IsValidOperationIndex(int index) const
{
    return GetOperationRecord(index) != nullptr;
}

const QXOperationRecord* QXParameterManager::GetOperationRecord(int index) const
{
    // The record lives behind a unique_ptr, so a pointer to it outlasts growth of the array, but
    // not UnregisterOperation or ClearOperations.
    return index >= 0 && index < operations.Count() ? operations[index].get() : nullptr;
}

const QXOperationRecord* QXParameterManager::GetOperationByGuid(const QXGuid& guid) const
{
    return GetOperationRecord(FindOperationIndex(guid));
}

const char* QXParameterManager::GetOperationName(int index) const
{
    return IsValidOperationIndex(index) ? operations[index]->name.CStr() : nullptr;
}

QXGuid QXParameterManager::GetOperationGuid(int index) const
{
    return IsValidOperationIndex(index) ? operations[index]->guid : QXGuid{};
}

void QXParameterManager::RegisterOperationFunction(const QXGuid& operation, const char* name,
                                                   const QXGuid& outType, const QXGuid& in1Type,
                                                   const QXGuid& in2Type, QXOperationFunction function)
{
    ++operationsStamp;
    int index = FindOperationIndex(operation);
    // A new operation takes the first empty slot, so the other indexes stay as they are: with
    // slots 0 to 2 and 1 unregistered, the next new guid gets 1. The name is stored only here;
    // later registrations leave it alone.
    if (index < 0) {
        index = 0;
        while (index < operations.Count() && operations[index] != nullptr)
            ++index;
        if (index == operations.Count())
            operations.PushBack(nullptr);
        operations[index] = std::make_unique<QXOperationRecord>();
        operations[index]->name = name;
        operations[index]->guid = operation;
        operationIndexes.Insert(operation, index);
    }

    JxArray<QXOperationRecord::FunctionEntry>& functions = operations[index]->functions;
    // The key order is in1, in2, out, unlike the parameters, and has to match the one
    // FindOperationFunction builds.
    const QXOperationRecord::FunctionEntry entry{{in1Type, in2Type, outType}, function};
    QXOperationRecord::FunctionEntry* place = PlaceOf(functions, entry.types);
    if (place != functions.end() && place->types == entry.types)
        *place = entry;
    else
        functions.Insert(place, entry);
}

QXOperationFunction QXParameterManager::FindOperationFunction(const QXGuid& operation, const QXGuid& outType,
                                                              const QXGuid& in1Type,
                                                              const QXGuid& in2Type) const
{
    const int index = FindOperationIndex(operation);
    if (!IsValidOperationIndex(index))
        return nullptr;
    const JxArray<QXOperationRecord::FunctionEntry>& functions = operations[index]->functions;

    // Each type with its ancestors, the nearest first.
    const auto lineOf = [this](const QXGuid& type) {
        JxArray<QXGuid> line;
        QXGuid ancestor = type;
        // A parent that is already in the line ends the climb, so circular parents can't loop
        // forever.
        do
            line.PushBack(ancestor);
        while (GetParentGuid(ancestor, ancestor) && !line.Contains(ancestor));
        return line;
    };
    const JxArray<QXGuid> outs = lineOf(outType);
    const JxArray<QXGuid> firsts = lineOf(in1Type);
    const JxArray<QXGuid> seconds = lineOf(in2Type);
    JxBitSet tried;

    // Climbs by one parent of some of the types, as deep as it goes before the next combination is tried.
    const auto search = [&](const auto& self, int out, int in1, int in2) -> QXOperationFunction {
        struct Step
        {
            int out, in1, in2;
        };
        // With two types in each line, (0, 0, 0) is followed by (1, 1, 1), then (0, 1, 1), (1, 1,
        // 0) and so on down the table.
        constexpr Step steps[] = {{1, 1, 1}, {0, 1, 1}, {1, 1, 0}, {0, 1, 0},
                                  {1, 0, 1}, {0, 0, 1}, {1, 0, 0}};

        if (out == outs.Count() || in1 == firsts.Count() || in2 == seconds.Count())
            return nullptr;
        // Gives each combination its own number: with 2 outs, 2 firsts and 3 seconds, (1, 1, 2) is
        // (1 * 2 + 1) * 3 + 2 = 11, the last of 12. Without the marks a combination would be
        // searched again along each path to it.
        const int combination = (out * firsts.Count() + in1) * seconds.Count() + in2;
        if (tried.TestBit(combination))
            return nullptr;
        tried.SetBit(combination);
        const std::array<QXGuid, 3> types = {firsts[in1], seconds[in2], outs[out]};
        const QXOperationRecord::FunctionEntry* entry = PlaceOf(functions, types);
        if (entry != functions.end() && entry->types == types && entry->function != nullptr)
            return entry->function;
        for (const Step& step : steps) {
            if (QXOperationFunction found = self(self, out + step.out, in1 + step.in1, in2 + step.in2))
                return found;
        }
        return nullptr;
    };
    return search(search, 0, 0, 0);
}

QXResult QXParameterManager::UnregisterOperation(int index)
{
    if (!IsValidOperationIndex(index))
        return QXResults::InvalidOperation;
    // The guid is read from the record, so this has to come before the reset. The empty slot stays
    // for RegisterOperationFunction to fill again.
    operationIndexes.Remove(operations[index]->guid);
    operations[index].reset();
    ++operationsStamp;
    return QXResults::Ok;
}

void QXParameterManager::ClearOperations()
{
    operations.Free();
    operationIndexes.Clear();
    ++operationsStamp;
}
