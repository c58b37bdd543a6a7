#include "maxplugin/Max2Zko.h"

#include "entities/curves/RQXCurve.h"
#include "entities/curves/RQXCurvePoint.h"
#include "export/GeExportContext.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/PlaceInFile.h"
#include "maxplugin/SampleTimes.h"
#include "platform/host/HostScene.h"

/// Takes what hangs on the node from where it stands at that time to where it would stand at time 0.
static Matrix3 BackToStart(const Node& node, TimeValue t)
{
    const Matrix3 later = node.NodeMatrix(t);
    const Matrix3 first = node.NodeMatrix(0);
    return t == 0 || HasVanished(later) || HasVanished(first) ? Matrix3() : later.Inverse() * first;
}

void Max2Zko::ConvertCurve(Node& node)
{
    const Evaluated<SplineShapeObject> object = EvalSplineShape(node, 0);
    if (!object || object->shape.splines.empty()) {
        ReportPartNotConverted("curve", node.name);
        return;
    }
    Report(ReportLevel::Steps, "%sCurve : %s.....", Indentation().CStr(), node.name.c_str());
    const Spline3D& spline = object->shape.splines.front();
    RQXCurve& curve = *exportContext->CreateCurve(node.name.c_str(), GeKeyOf(&node));

    // A curve that grows from nothing stands as it does later: its points would all be one for good.
    std::vector<TimeValue> times;
    if (options.exportAnimation)
        times = SampleTimes(hostInterface->AnimationRange(), options.samplingStepForKeyFrames, true);
    const TimeValue shown = FindShownTime(times, [&node](TimeValue t) { return node.NodeMatrix(t); });

    const Matrix3 back = BackToStart(*node.Parent(), shown);
    const Matrix3 objectMatrix = node.ObjectMatrix(shown) * back;
    const Matrix3 offset = ObjectOffsetMatrix(node);
    for (const Knot& knot : spline.knots) {
        RQXCurvePoint& point = *exportContext->CreateCurvePoint(&curve, nullptr, 0);
        point.SetLocation(SwapAxes(knot.point * objectMatrix), nullptr, true);
        if (!knot.automatic) {
            // A Bezier handle stands at a third of the tangent. Tangents belong to the frame of the curve,
            // which is that of the node.
            const auto toTangent = [&](const Point3& handle) {
                return SwapAxes(offset.TransformVector(handle * 3.0f));
            };
            const JxVec3 in = toTangent(-knot.inVector);
            const JxVec3 out = toTangent(knot.outVector);
            point.SetAutoTangents(false);
            point.WriteTangents(&in, &out);
        }
        if (knot.line)
            point.SetLinear(true);
    }
    if (spline.closed)
        curve.CloseCurve();
    PlaceEntity(node, curve);
    if (shown != 0)
        curve.SetWorldTransform(ToEngineMatrix(node.NodeMatrix(shown) * back), true);
    if (options.exportAnimation)
        ConvertNodeAnimation(node, curve);
    if (object->shape.SplineCount() > 1)
        ReportPartNotConverted("all splines but the first of", node.name);
    Report(ReportLevel::Steps, "Done\r\n");
}
