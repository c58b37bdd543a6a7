#include "maxplugin/Max2Zko.h"

#include "behavior/scenes/QXScene.h"
#include "entities/RQXCamera.h"
#include "export/GeExportContext.h"
#include "maxplugin/HostColor.h"
#include "platform/host/HostScene.h"

#include <algorithm>
#include <cmath>

void Max2Zko::ConvertEnvironment()
{
    GeEnvironment& environment = exportContext->GetEnvironment();
    environment.fogMode = QXFogMode::None;
    environment.ambientColor = ToEngineColor(hostInterface->AmbientColor());
    environment.backgroundColor = ToEngineColor(hostInterface->BackgroundColor());
    environment.lightTint = ToEngineColor(hostInterface->LightTint());
    environment.lightLevel = hostInterface->LightLevel();

    for (int i = 0; i < hostInterface->AtmosphericEffectCount(); ++i) {
        const AtmosphericEffect* effect = hostInterface->AtmosphericEffectAt(i);
        if (effect == nullptr)
            continue;
        if (!effect->isFog || effect->fogType == AtmosphericEffect::LayeredFog) {
            ReportLeftOut("effect", effect->name);
            continue;
        }
        environment.fogColor = ToEngineColor(effect->color);
        if (effect->fogsBackground)
            environment.backgroundColor = environment.fogColor;
        // Shares of the starting camera's range, until that camera comes.
        environment.fogStart = effect->nearPercent;
        environment.fogEnd = effect->farPercent;
        environment.fogDensity = 0.0f;
        int isExponential = 0;
        effect->parameters.Get(AtmosphericEffect::ExponentialParameter, isExponential);
        environment.fogMode = isExponential != 0 ? QXFogMode::Exponential : QXFogMode::Linear;
    }
}

bool Max2Zko::ApplyStartingCameraFog(RQXCamera& camera, float nearRange, float farRange)
{
    GeEnvironment& environment = exportContext->GetEnvironment();
    environment.startingCamera = &camera;
    if (environment.fogMode == QXFogMode::None)
        return false;

    // The fog grows evenly over the camera's range. Where it jumps or stays the same, a very steep or very
    // flat slope stands for that.
    constexpr float tiny = 0.001f;
    float range = farRange - nearRange;
    if (range == 0.0f)
        range = tiny * std::max(nearRange, 1.0f);
    float growth = environment.fogEnd - environment.fogStart;
    if (growth == 0.0f)
        growth = tiny;
    const float slope = growth / range;
    const float atCamera = environment.fogStart - nearRange * slope;
    environment.fogStart = -atCamera / slope;
    environment.fogEnd = (1.0f - atCamera) / slope;

    if (environment.fogMode == QXFogMode::Exponential) {
        // Nearly all is fog where linear fog would be half as thick as it gets, which must lie before the
        // camera.
        constexpr float logOf2e = 1.6931472f;
        constexpr float halfOfInverseE = 0.18393973f;
        const float leastSum = 0.01f * std::abs(environment.fogEnd - environment.fogStart);
        const float sum = std::max(environment.fogEnd + environment.fogStart, leastSum);
        environment.fogDensity = logOf2e / (sum * halfOfInverseE);
    }
    return true;
}
