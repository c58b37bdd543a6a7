#include "tests/support/RenderEngineTest.h"

#include "Sources/plugins/QXPluginManager.h"
#include "render/QXRenderEngine.h"

void RegisterRecordingRenderEngine()
{
    RasterizerRecorder::Reset();
    QXGetPluginManager()->AddRasterizer([](QXRasterizerInfo* info) {
        info->description = "Recording Rasterizer";
        info->start = StartRecordingRasterizer;
        info->close = CloseRecordingRasterizer;
    });
    RegisterRenderEngine();
}

RenderEngineTest::RenderEngineTest()
{
    RegisterRecordingRenderEngine();
    MakeContext();
    manager = static_cast<RQXRenderManager*>(context->GetRenderManager());
}
