/*
 * Turns a light node of the host, evaluated at time 0, into an engine light that is created under
 * the node's key. The light is placed first, then gets its cones, colour and reach from the
 * object's state. A spot with a target also has an aim entity, which is placed and animated from
 * the target node. Animation comes last and only if the options ask for it; changes of colour and
 * cone are merely reported.
 */
#include "maxplugin/Max2Zko.h"

#include "entities/RQXLight.h"
#include "export/GeExportContext.h"
#include "maxplugin/HostColor.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostScene.h"

namespace {
constexpr float RadiansPerDegree = 0.017453292f;

/// Of lights that the host doesn't attenuate, in units.
constexpr float UnattenuatedReach = 200.0f;

int ToLightKind(LightType type)
{
    switch (type) {
    case LightType::Spot:
        return QXLightDesc::Spot;
    case LightType::Directional:
        return QXLightDesc::Directional;
    default:
        return QXLightDesc::Point;
    }
}
} // namespace

void Max2Zko::ConvertLight(Node& node)
{
    HostObject* object = node.Evaluate(0).object;
    if (object == nullptr)
        return;
    Report(ReportLevel::Steps, "%sLight : %s.....", Indentation().CStr(), node.name.c_str());
    // The cast isn't checked, so callers must pass nodes whose object is a light.
    const LightState& state = static_cast<LightObject*>(object)->state;
    const int kind = ToLightKind(state.type);
    // Other kinds lose their target here, and the null pointer then skips each later step for the
    // aim.
    Node* target = kind == QXLightDesc::Spot ? node.target : nullptr;
    RQXLight& light = *exportContext->CreateLight(target != nullptr, kind, node.name.c_str(), GeKeyOf(&node));
    PlaceEntity(node, light);
    if (target != nullptr)
        PlaceTarget(*target, *light.GetAimTarget());

    if (kind == QXLightDesc::Spot) {
        // The host gives cones in degrees: a hotspot of 45 becomes about 0.785.
        light.SetInnerCone(state.hotspot * RadiansPerDegree);
        light.SetOuterCone(state.falloff * RadiansPerDegree);
    }
    light.SetLightColour(ToEngineColor(state.color));
    light.SetSpecularEnabled(state.affectsSpecular);
    light.SetActive(state.on);
    light.SetReach(state.usesAttenuation ? state.attenuationEnd : UnattenuatedReach);
    if (!state.usesAttenuation && kind != QXLightDesc::Directional)
        ReportLeftOut("light beyond 200 units of", node.name);
    if (!object->ValidityAt(0).Covers(hostInterface->AnimationRange()))
        ReportLeftOut("changes of colour and cone of", node.name);
    if (options.exportAnimation) {
        ConvertNodeAnimation(node, light);
        if (target != nullptr)
            ConvertNodeAnimation(*target, *light.GetAimTarget());
    }
    Report(ReportLevel::Steps, "Done\r\n");
}
