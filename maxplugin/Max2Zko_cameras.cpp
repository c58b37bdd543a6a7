/*
 * Makes an engine camera from the host camera's state at time 0. The camera and its target are
 * placed first, then clip distances and view angle are set, and only then is their animation
 * added. View settings that are lost on the way are reported with the node's name. The camera
 * chosen as the starting one also turns the fog's shares of a range into distances.
 */
#include "maxplugin/Max2Zko.h"

#include "entities/RQXCamera.h"
#include "export/GeExportContext.h"
#include "maxplugin/ViewRotation.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostScene.h"

#include <algorithm>
#include <cmath>

void Max2Zko::ConvertCamera(Node& node)
{
    HostObject* object = node.Evaluate(0).object;
    if (object == nullptr)
        return;
    Report(ReportLevel::Steps, "%sCamera : %s.....", Indentation().CStr(), node.name.c_str());
    const CameraState& state = static_cast<CameraObject*>(object)->state;
    // The first argument decides whether the camera aims, so its aim target is used below only
    // under the same condition.
    RQXCamera& camera =
        *exportContext->CreateCamera(node.target != nullptr, node.name.c_str(), GeKeyOf(&node));
    PlaceEntity(node, camera);
    if (node.target != nullptr)
        PlaceTarget(*node.target, *camera.GetAimTarget());

    constexpr float minNearClip = 1.0f;
    // A manual near distance of 0.1 becomes 1. With a range of 0 to 0, near becomes 1 and far
    // stays 0, so the far distance isn't set.
    const float nearClip =
        std::max(state.manualClip ? state.nearClip : state.nearEnvironmentRange, minNearClip);
    const float farClip = state.manualClip ? state.farClip : state.farEnvironmentRange;
    camera.SetNearClip(nearClip);
    // Ranges that nobody has set would leave nothing to be seen.
    if (farClip > nearClip)
        camera.SetFarClip(farClip);
    camera.SetViewAngle(state.fieldOfView);
    if (!state.manualClip && farClip > nearClip)
        ReportLeftOut("view outside the environment range of", node.name);
    if (state.manualClip && state.nearClip < minNearClip)
        ReportLeftOut("view nearer than 1 unit of", node.name);
    if (state.orthographic)
        ReportLeftOut("parallel view of", node.name);
    // The lens is read once, at time 0, so a state that doesn't hold for the whole animation range
    // loses its later values.
    if (!object->ValidityAt(0).Covers(hostInterface->AnimationRange()))
        ReportLeftOut("changes of the lens of", node.name);
    // What aims stands upright.
    constexpr float leastRoll = 0.001f;
    if (node.target != nullptr && std::abs(ToViewMatrix(node.NodeMatrix(0)).rows[0].z) > leastRoll)
        ReportLeftOut("roll of", node.name);
    if (options.exportAnimation) {
        ConvertNodeAnimation(node, camera);
        if (node.target != nullptr)
            ConvertNodeAnimation(*node.target, *camera.GetAimTarget());
    }
    // The first of that name: the fog is fitted once.
    if (exportContext->GetEnvironment().startingCamera == nullptr &&
        options.startingCameraName == node.name.c_str())
        ApplyStartingCameraFog(camera, state.nearEnvironmentRange, state.farEnvironmentRange);
    Report(ReportLevel::Steps, "Done\r\n");
}
