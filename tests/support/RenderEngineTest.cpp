/*
 * Sets up tests whose render engine draws into the recorder. The recorder is emptied and the
 * rasterizer and engine are registered before the context is made, because registration counts for
 * the contexts that follow.
 */
#include "tests/support/RenderEngineTest.h"

#include "Sources/plugins/QXPluginManager.h"
#include "animation/QXSkin.h"
#include "geometry/mesh/QXMesh.h"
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

void RenderEngineTest::HangOnBone(RQX3dEntity& entity, RQX3dEntity* bone)
{
    QXSkin& skin = *entity.MakeSkin();
    // Both bind matrices are default ones, and the single influence of each vertex has the full
    // weight 1, so no other bone has a share in the movement.
    skin.StoreObjectBindMatrix(JxMat4());
    skin.ResizeBones(1);
    skin.FetchBoneRecord(0)->AttachBoneEntity(bone);
    skin.FetchBoneRecord(0)->StoreBindMatrix(JxMat4());
    skin.ResizeVertices(entity.GetActiveMesh()->GetVertexCount());
    // The entity needs an active mesh, whose current positions become the skin's rest positions.
    for (int i = 0; i < skin.CountVertices(); ++i) {
        JxVec3 position;
        entity.GetActiveMesh()->GetVertexPosition(i, position);
        QXSkinVertexData* const vertex = skin.FetchVertexRecord(i);
        vertex->StoreInitialPosition(position);
        vertex->ResizeInfluences(1);
        vertex->StoreWeight(0, 1.0f);
    }
}
