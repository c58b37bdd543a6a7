/*
 * Hands out object indexes that hold for all contexts of all drivers. Each table entry is a byte
 * with one bit for each kind, so objects of different kinds may share an index. Allocation may
 * grow the table, and then every context must grow its own; freeing clears the bit and has the
 * contexts delete the object. Siblings repeat both steps to keep their tables in line with this
 * one.
 */
#include "render/rasterizer/QXRasterizer.h"

#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <algorithm>
#include <bit>

namespace {

constexpr int FirstTableSize = 512;

} // namespace

QXRasterizer::QXRasterizer()
{
    indexTable.Resize(FirstTableSize);
    std::fill(indexTable.begin(), indexTable.end(), std::uint8_t{0});
    firstFreeIndex.fill(1); // 0 stands for no object
}

QXRasterizer::~QXRasterizer()
{
    // Ending a context frees indexes, of which all other contexts are told: none may outlive the first
    // driver.
    for (const auto& driver : drivers)
        driver->DropAllContexts();
}

bool QXRasterizer::Open(void* newWindow)
{
    window = newWindow;
    auto driver = std::make_unique<QXRasterizerDriver>(this);
    driver->DescribeNullDriver();
    AddDriver(std::move(driver));
    return true;
}

void QXRasterizer::Shutdown()
{}

int QXRasterizer::DriverCount() const
{
    return drivers.Count();
}

QXRasterizerDriver* QXRasterizer::DriverAt(int index) const
{
    const auto* const driver = drivers.GetAt(index);
    return driver ? driver->get() : nullptr;
}

// The kind must be a single bit among the lowest eight. The search starts at the lowest index that
// may be free and steps over taken ones.
int QXRasterizer::AllocateObjectIndex(std::uint32_t kind, bool mirror)
{
    int& firstFree = firstFreeIndex[static_cast<std::size_t>(QXLowestBitIndex(kind))];
    int index = firstFree;
    while (index < indexTable.Count() && (indexTable[index] & kind))
        ++index;
    if (index >= indexTable.Count()) {
        const int oldSize = indexTable.Count();
        // A full table of 512 yields index 512 and grows to 1024. The contexts follow before the
        // index is given out, so they have room for it.
        indexTable.Resize(2 * index);
        std::fill(indexTable.begin() + oldSize, indexTable.end(), std::uint8_t{0});
        ForEachContext([](QXRasterizerContext& context) { context.ResizeObjectTables(); });
    }
    indexTable[index] |= static_cast<std::uint8_t>(kind);
    firstFree = index + 1;
    if (mirror)
        for (QXRasterizer* const sibling : siblings)
            sibling->AllocateObjectIndex(kind, false);
    return index;
}

bool QXRasterizer::FreeObjectIndex(int index, std::uint32_t kind, bool mirror)
{
    if (index < 0 || index >= indexTable.Count() || !(indexTable[index] & kind))
        return false;
    // Free before the contexts are told: what they delete may free the same index once more.
    indexTable[index] &= static_cast<std::uint8_t>(~kind);
    ForEachContext([&](QXRasterizerContext& context) { context.DeleteObject(index, kind); });
    int& firstFree = firstFreeIndex[static_cast<std::size_t>(QXLowestBitIndex(kind))];
    // Only ever lowered here, so that no free index lies below it.
    firstFree = std::min(firstFree, index);
    if (mirror)
        for (QXRasterizer* const sibling : siblings)
            sibling->FreeObjectIndex(index, kind, false);
    return true;
}

void QXRasterizer::DeleteObject(int index, std::uint32_t kind)
{
    const auto deleteIn = [&](QXRasterizerContext& context) { context.DeleteObject(index, kind); };
    ForEachContext(deleteIn);
    for (QXRasterizer* const sibling : siblings)
        sibling->ForEachContext(deleteIn);
}

// Links one way: the other needs the same call to mirror back. Add each rasterizer once, or it
// allocates twice for one index.
void QXRasterizer::AddSiblingRasterizer(QXRasterizer* other)
{
    if (other != this)
        siblings.PushBack(other);
}

void QXRasterizer::SetEventCallback(QXRasterizerEventCallback callback, void* argument)
{
    eventCallback = callback;
    eventArgument = argument;
}

void QXRasterizer::RaiseEvent(QXRasterizerContext* context, int event) const
{
    if (eventCallback)
        eventCallback(context, event, eventArgument);
}

void QXRasterizer::AddDriver(std::unique_ptr<QXRasterizerDriver> driver)
{
    drivers.PushBack(std::move(driver));
}

// The action must not add or remove drivers or contexts, as both lists are being walked.
template <class Action>
void QXRasterizer::ForEachContext(Action action)
{
    for (const auto& driver : drivers)
        for (const auto& context : driver->GetContexts())
            action(*context);
}

// Kind 4 gives 2. Zero is caught because countr_zero would give 32, beyond the eight entries of
// firstFreeIndex.
int QXLowestBitIndex(std::uint32_t kind)
{
    return kind ? std::countr_zero(kind) : 0;
}
