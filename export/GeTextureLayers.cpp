/*
 * Appends stages to a layered material, turning the choice between multiplying and covering by
 * alpha into a pair of blend factors.
 */
#include "export/GeTextureLayers.h"

#include "render/rasterizer/QXRenderStates.h"

int GeTextureLayers::AddStage(QXMaterial* material, bool active, bool lit, bool multiplies)
{
    if (!material)
        return -1;
    stages.PushBack({material, active, lit, multiplies ? +QXBlendFactor::Zero : +QXBlendFactor::SourceAlpha,
                     multiplies ? +QXBlendFactor::SourceColor : +QXBlendFactor::InverseSourceAlpha});
    return stages.Count() - 1;
}
