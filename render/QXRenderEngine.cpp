/*
 * Builds the process-wide list of rasterizers and presents the render engine as a plug-in.
 * RegisterRenderEngine asks for the plug-in's record, and asking for it fills the list, registers
 * the render classes and selects the geometry kernels. The plug-in's start function then makes a
 * render manager for the context it is given.
 */
#include "render/QXRenderEngine.h"

#include "Sources/QXResult.h"
#include "Sources/plugins/QXPluginManager.h"
#include "entities/RenderClasses.h"
#include "geometry/kernels/GeometryKernels.h"
#include "render/RQXRenderManager.h"
#include "render/rasterizer/QXNullRasterizer.h"

JxArray<QXRasterizerInfo>& QXGetRasterizerList()
{
    static JxArray<QXRasterizerInfo> rasterizers;
    return rasterizers;
}

void QXEnumerateRasterizers()
{
    static bool done = false;
    if (done)
        return;
    // Set before any describer runs, so a describer that gets back here returns at once instead of
    // filling the list twice.
    done = true;
    JxArray<QXRasterizerInfo>& rasterizers = QXGetRasterizerList();
    for (const QXRasterizerDescriber describe : QXGetPluginManager()->GetRasterizers()) {
        QXRasterizerInfo info;
        describe(&info);
        rasterizers.PushBack(info);
    }
    // Keeps the list from being empty after this call even without rasterizer plug-ins.
    if (rasterizers.IsEmpty())
        rasterizers.PushBack(
            {"", "NULL Rasterizer", 0, QXStartNullRasterizer, QXCloseNullRasterizer, nullptr});
}

/// The manager registers itself with the context, which owns it from then on.
static QXResult QXCreateRenderManager(QXEngineContext* context)
{
    // The pointer is dropped on purpose, since the constructor has already handed the object to
    // the context.
    new RQXRenderManager(context);
    return QXResults::Ok;
}

const QXPluginEntry* QXDescribeRenderEngine()
{
    QXEnumerateRasterizers();
    RQXRegisterRenderClasses();
    QXSelectGeometryKernels();

    static const QXPluginEntry entry({0x0AABCF63, 0}, QXFileExtension(), "Default Render Engine", "Quillmar",
                                     "Quillmar Default Rendering Engine", 1, QXCreateRenderManager, nullptr,
                                     QXRenderEngines);
    return &entry;
}

void RegisterRenderEngine()
{
    QXPluginManager& plugins = *QXGetPluginManager();
    plugins.RegisterPlugin(0, QXDescribeRenderEngine(), nullptr, nullptr);
    plugins.AddPluginFile("Render Engine", 1);
}
