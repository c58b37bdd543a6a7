#include "export/GeTextureLayers.h"

#include "render/rasterizer/QXRenderStates.h"

int GeTextureLayers::AddStage(QXMaterial* material, bool active, bool lit)
{
    if (!material)
        return -1;
    stages.PushBack({material, active, lit, QXBlendFactor::SourceAlpha, QXBlendFactor::InverseSourceAlpha});
    return stages.Count() - 1;
}
