/*
 * Starts the rasterizers of the engine's list, gathers their drivers in one list and answers
 * questions about it. StartRasterizers has to run before a driver can be found; CloseRasterizers
 * ends the rasterizers and empties both lists. A driver index is a place in that list, where
 * hardware comes first. Object indexes are handled by the rasterizer of the first driver. Events
 * travel the other way, from a rasterizer context through the manager to the engine context.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXRenderContext.h"
#include "mathlib/JxLock.h"
#include "render/QXRenderEngine.h"
#include "render/RQXRenderManager.h"
#include "render/rasterizer/QXRasterizer.h"

#include <algorithm>

namespace {

/// Part of the names of libraries of which only one can be in use.
constexpr const char* ExclusiveLibrary = "QXDX";

/// Guards the objects of all rasterizer contexts.
JxLock& QXRenderEngineLock()
{
    // Made at the first call and kept to the end of the program, so the address given to the
    // rasterizers stays valid.
    static JxLock lock;
    return lock;
}

bool IsExclusive(const QXRasterizerInfo& info)
{
    // Works on a copy in capitals, so case doesn't matter: "qxdx9" counts as exclusive. A hit at
    // place 0 counts, too.
    JxString name = info.libraryName;
    name.MakeUppercase();
    return name.FindTextFrom(ExclusiveLibrary) >= 0;
}

/// Null when the rasterizer can't run.
QXRasterizer* Start(const QXRasterizerInfo& info, void* window, bool referenceMode)
{
    // Has to come before the start, which takes no such argument.
    if (info.setReferenceMode != nullptr)
        info.setReferenceMode(referenceMode);
    // A rasterizer that throws is treated like one that answers null, and the others still get
    // their turn.
    try {
        return info.start(window, &QXRenderEngineLock());
    } catch (...) {
        return nullptr;
    }
}

QXRenderDriverInfo DescribeMissingDriver()
{
    QXRenderDriverInfo description;
    description.description = "NULL Rasterizer";
    description.displayModes.PushBack({640, 480, 32, 0});
    description.surfaceFlags = QXRasterizerSurfaceFlags::All;
    return description;
}

} // namespace

void RQXRenderManager::StartRasterizers()
{
    // This is the engine's own list, not a copy: entries that don't start are removed for
    // everyone.
    JxArray<QXRasterizerInfo>& infos = QXGetRasterizerList();
    bool hasExclusive = false;
    for (int i = 0; i < infos.Count();) {
        const QXRasterizerInfo& info = infos[i];
        const bool exclusive = IsExclusive(info);
        QXRasterizer* const rasterizer =
            exclusive && hasExclusive
                ? nullptr
                : Start(info, GetContext()->GetMainWindow(), settings.enableRefRasterizer != 0);
        if (rasterizer == nullptr) {
            // The next entry moves to place i, so i stays. The reference info must not be used
            // after this.
            infos.RemoveAt(i);
            continue;
        }
        rasterizers.PushBack({rasterizer, info.close});
        // An exclusive rasterizer without drivers doesn't block the next one. Once one with
        // drivers runs, later exclusive ones are dropped without being started.
        hasExclusive = hasExclusive || (exclusive && rasterizer->DriverCount() != 0);
        ++i;
    }

    // A loop of its own, since each rasterizer is told of all the others, which must have started
    // by then.
    for (const StartedRasterizer& started : rasterizers) {
        started.rasterizer->SetEventCallback(ForwardRasterizerEvent, this);
        for (const StartedRasterizer& other : rasterizers)
            started.rasterizer->AddSiblingRasterizer(other.rasterizer);
        for (int i = 0; i < started.rasterizer->DriverCount(); ++i)
            drivers.PushBack({started.rasterizer, started.rasterizer->DriverAt(i)});
    }
    // Keeps the order within both groups: software, hardware A, hardware B becomes A, B, software.
    // Entries without a driver go with the software.
    std::stable_partition(drivers.begin(), drivers.end(), [](const DriverEntry& entry) {
        return entry.driver != nullptr && entry.driver->GetDescription().hardware;
    });
}

void RQXRenderManager::CloseRasterizers()
{
    drivers.Free();
    // One that ends frees indexes, of which it would tell those that have ended before.
    for (const StartedRasterizer& started : rasterizers)
        started.rasterizer->ForgetSiblings();
    for (const StartedRasterizer& started : rasterizers)
        started.close(started.rasterizer);
    rasterizers.Free();
}

void RQXRenderManager::ForwardRasterizerEvent(QXRasterizerContext* rasterizerContext, int event,
                                              void* argument)
{
    const auto* const manager = static_cast<const RQXRenderManager*>(argument);
    for (int i = 0; i < manager->RenderContextCount(); ++i) {
        QXRenderContext* const renderContext = manager->RenderContextAt(i);
        // An event of a rasterizer context that no render context uses is dropped.
        if (renderContext != nullptr && renderContext->RasterizerContext() == rasterizerContext) {
            manager->GetContext()->DispatchRasterizerEvent(event, renderContext);
            return;
        }
    }
}

int RQXRenderManager::DriverCount() const
{
    return drivers.Count();
}

const QXRenderDriverInfo* RQXRenderManager::DriverInfo(int index) const
{
    static const QXRenderDriverInfo missing = DescribeMissingDriver();
    if (index < 0 || index >= drivers.Count())
        return nullptr;
    const QXRasterizerDriver* const driver = drivers[index].driver;
    return driver != nullptr ? &driver->GetDescription() : &missing;
}

QXRasterizerDriver* RQXRenderManager::GetDriver(int index) const
{
    const DriverEntry* const entry = drivers.GetAt(index);
    return entry != nullptr ? entry->driver : nullptr;
}

int RQXRenderManager::GetDefaultDriverIndex() const
{
    // With hardware at 0, software at 1 and OpenGL software at 2, the answer is 2; without the
    // last it is 1. With hardware alone, or no driver, it is 0.
    int firstSoftware = -1;
    for (int i = 0; i < drivers.Count(); ++i) {
        const QXRasterizerDriver* const driver = drivers[i].driver;
        if (driver == nullptr || driver->GetDescription().hardware)
            continue;
        if (driver->GetKind() == QXRasterizerDriverKind::OpenGL)
            return i;
        if (firstSoftware < 0)
            firstSoftware = i;
    }
    return std::max(firstSoftware, 0);
}

int RQXRenderManager::AllocateObjectIndex(std::uint32_t kind)
{
    // Freeing and deleting use the first entry as well, so an index goes back to the rasterizer
    // that gave it. Without drivers the answer is 0.
    return drivers.IsEmpty() ? 0 : drivers[0].rasterizer->AllocateObjectIndex(kind, true);
}

void RQXRenderManager::FreeObjectIndex(int index, std::uint32_t kind)
{
    if (!drivers.IsEmpty())
        drivers[0].rasterizer->FreeObjectIndex(index, kind, true);
}

void RQXRenderManager::DeleteObjects(int index, std::uint32_t kind)
{
    if (!drivers.IsEmpty())
        drivers[0].rasterizer->DeleteObject(index, kind);
}
