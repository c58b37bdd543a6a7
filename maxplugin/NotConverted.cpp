// What the exporter knows of but doesn't convert. The report names each thing, so that nobody takes the file
// for the whole scene.

#include "maxplugin/Max2Zko.h"

#include "export/GeMeshDesc.h"

static void ReportNotConverted(Max2Zko& exporter, const char* what, const std::string& name)
{
    exporter.Report(ReportLevel::Always, "%sNot converted: %s %s\r\n", exporter.Indentation().CStr(), what,
                    name.c_str());
}

/// The same for a part of a node, whose own line in the report goes on afterwards.
static void ReportPartNotConverted(Max2Zko& exporter, const char* what, const std::string& name)
{
    exporter.Report(ReportLevel::Always, "\r\n");
    ReportNotConverted(exporter, what, name);
}

void Max2Zko::ConvertPatchMesh(Node& node, RQX3dEntity&)
{
    ReportPartNotConverted(*this, "patch mesh", node.name);
}

void Max2Zko::ConvertBlendShapes(Node& node, Mesh&, GeMeshDesc&)
{
    if (FindModifier(node, MorpherClass).modifier)
        ReportPartNotConverted(*this, "blend shapes of", node.name);
}

void Max2Zko::ConvertSceneMaterials()
{
    for (const Material* material : sceneMaterials)
        ReportNotConverted(*this, "material", material->name);
}

void Max2Zko::ConvertLight(Node& node)
{
    ReportNotConverted(*this, "light", node.name);
}

void Max2Zko::ConvertCamera(Node& node)
{
    ReportNotConverted(*this, "camera", node.name);
}

void Max2Zko::ConvertCurve(Node& node)
{
    ReportNotConverted(*this, "curve", node.name);
}

void Max2Zko::ConvertEnvironment()
{
    ReportNotConverted(*this, "light and fog of", "the scene");
}

void Max2Zko::ConvertNodeAnimation(Node& node, RQX3dEntity&)
{
    const Interval range = hostInterface->AnimationRange();
    if (node.transform && !node.transform->ValidityAt(range.start).Covers(range))
        ReportPartNotConverted(*this, "animation of", node.name);
}

void Max2Zko::ConvertDeformation(Node& node)
{
    const Interval range = hostInterface->AnimationRange();
    const HostObject* object = node.Evaluate(0).object;
    if (object && !object->ValidityAt(0).Covers(range))
        ReportNotConverted(*this, "deformation of", node.name);
}
