#pragma once

#include "mathlib/containers/JxArray.h"

#include <array>
#include <cstdint>
#include <memory>

class JxLock;
class QXRasterizerContext;
class QXRasterizerDriver;

/// Hears of what happens to the surface of a context.
using QXRasterizerEventCallback = void (*)(QXRasterizerContext* context, int event, void* argument);

/// Offers drivers and hands out the indexes under which contexts keep their objects. By itself it is the null
/// rasterizer; a rasterizer that draws derives from it.
class QXRasterizer
{
public:
    QXRasterizer();
    QXRasterizer(const QXRasterizer&) = delete;
    QXRasterizer& operator=(const QXRasterizer&) = delete;
    /// Ends all contexts, then the drivers.
    virtual ~QXRasterizer();

    /// Makes the drivers for a window, which may be null.
    virtual bool Open(void* window);
    virtual void Shutdown();

    virtual int DriverCount() const;
    /// Null beyond the count.
    virtual QXRasterizerDriver* DriverAt(int index) const;

    /// The lowest index that is free for a kind of objects, never 0. With `mirror` the siblings allocate too.
    virtual int AllocateObjectIndex(std::uint32_t kind, bool mirror);
    /// Deletes the object in all contexts. False when the index isn't allocated for the kind.
    virtual bool FreeObjectIndex(int index, std::uint32_t kind, bool mirror);
    /// Deletes the object in all contexts, those of the siblings included. The index stays allocated.
    void DeleteObject(int index, std::uint32_t kind);

    /// Another rasterizer that allocates and frees the same indexes. Ignored for this one.
    void AddSiblingRasterizer(QXRasterizer* other);
    /// To be called on all siblings before the first one is deleted.
    void ForgetSiblings() { siblings.Clear(); }

    /// Indexes that a context needs room for.
    int GetIndexTableSize() const { return indexTable.Count(); }

    void* GetWindow() const { return window; }

    /// Guards the deletion of objects; may be null. Borrowed.
    JxLock* GetLock() const { return lock; }
    void SetLock(JxLock* newLock) { lock = newLock; }

    void SetEventCallback(QXRasterizerEventCallback callback, void* argument);
    /// For rasterizers that draw: tells the callback, when there is one.
    void RaiseEvent(QXRasterizerContext* context, int event) const;

protected:
    void AddDriver(std::unique_ptr<QXRasterizerDriver> driver);

private:
    template <class Action>
    void ForEachContext(Action action);

    JxArray<std::uint8_t> indexTable;  // the kinds allocated at each index
    std::array<int, 8> firstFreeIndex; // of each kind: no index below it is free
    JxArray<QXRasterizer*> siblings;
    void* window = nullptr;
    JxArray<std::unique_ptr<QXRasterizerDriver>> drivers;
    JxLock* lock = nullptr;
    QXRasterizerEventCallback eventCallback = nullptr;
    void* eventArgument = nullptr;
};

/// Position of the lowest set bit of a kind of objects; 0 for 0.
int QXLowestBitIndex(std::uint32_t kind);
