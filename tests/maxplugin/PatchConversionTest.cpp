/*
 * Exports the sample scene and compares the patch meshes that come out with the patches they were
 * made from. The fixture opens the scene; each test changes nodes or options first and calls
 * Export afterwards, since the meshes are looked up in the exported result. The tests cover
 * control points at two times, edges, texture corners, layered materials and a mesh that is too
 * large to convert.
 */
#include "animation/QXObjectAnimation.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "maxplugin/HostAxes.h"
#include "platform/host/HostGeometry.h"
#include "platform/host/HostModifiers.h"
#include "platform/host/samples/SampleScene.h"
#include "tests/maxplugin/ExportedScene.h"

namespace {
class PatchConversion : public ExportedSceneTest
{
protected:
    PatchConversion() { OpenScene(MakeSampleScene("whole", folder.File("maps"))); }

    // EXPECT doesn't end the test, so a node without a mesh reports its name and yields null to
    // the caller.
    RQXPatchMesh* MeshOf(const char* node)
    {
        QXMesh* mesh = Find(node)->GetActiveMesh();
        EXPECT_TRUE(mesh != nullptr && mesh->ClassId() == QXClassIds::PatchMesh) << node;
        return static_cast<RQXPatchMesh*>(mesh);
    }
};

TEST_F(PatchConversion, KeepsControlPointsPatchesAndEdges)
{
    // Whatever becomes of other Morphers, this one moves the control points.
    auto* morpher = scene->Make<Morpher>();
    MorphChannel& lifted = morpher->MakeChannel(1);
    lifted.target = {{0, 0, 5}};
    // The weight goes from 0 to 100 until frame 60, so the points are compared at rest and at the
    // full shape.
    lifted.weightController =
        scene->Make<KeyedController>(std::vector<LinearKey<float>>{{0, 0}, {Frame(60), 100}});
    Node& sheet = *scene->FindNode("Sheet");
    sheet.object = scene->Make<DerivedObject>(sheet.object, std::vector<Modifier*>{morpher});
    // Both nodes have to hold the same object again, or they would no longer be instances that
    // share one mesh.
    scene->FindNode("SheetCopy")->object = sheet.object;
    exporter->options.ExportBlendShapes = true;
    Export();
    RQXPatchMesh* mesh = MeshOf("Sheet");
    ASSERT_TRUE(mesh);
    EXPECT_EQ(MeshOf("SheetCopy"), mesh);
    EXPECT_STREQ(mesh->GetName(), "Sheet_Mesh");
    EXPECT_EQ(mesh->GetIterationCount(), 4);

    const auto expectPointsAt = [&](int frame) {
        const Evaluated<PatchObject> source = Max2Zko::EvalPatchObject(sheet, Frame(frame));
        const PatchMesh& patches = source->patchMesh;
        // A failed ASSERT leaves this lambda, not the test.
        ASSERT_EQ(mesh->GetVertexPointCount(), static_cast<int>(patches.vertices.size()));
        ASSERT_EQ(mesh->GetVectorCount(), static_cast<int>(patches.vectors.size()));
        JxVec3 point;
        for (int i = 0; i < mesh->GetVertexPointCount(); ++i) {
            mesh->GetVertexPoint(i, point);
            EXPECT_LT(JxLengthVec3(point - SwapAxes(patches.vertices[static_cast<std::size_t>(i)])), 1e-4f);
        }
        // The inner ones follow from the others.
        mesh->GetVector(0, point);
        EXPECT_LT(JxLengthVec3(point - SwapAxes(patches.vectors[0])), 1e-4f);
    };
    expectPointsAt(0);

    ASSERT_EQ(mesh->GetPatchCount(), 2);
    QXPatch quad, triangle;
    mesh->GetPatch(0, quad);
    mesh->GetPatch(1, triangle);
    EXPECT_EQ(quad.type, QXPatch::Quad);
    EXPECT_EQ(triangle.type, QXPatch::Triangle);
    EXPECT_EQ(quad.vertices, (std::array<std::uint16_t, 4>{0, 1, 2, 3}));
    EXPECT_NE(mesh->GetPatchMaterial(0), mesh->GetPatchMaterial(1));
    // Four sides and three sides with one in common make 4 + 3 - 1 = 6 edges.
    ASSERT_EQ(mesh->GetEdgeCount(), 6);
    QXPatchEdge shared, open;
    mesh->GetEdge(quad.edges[1], shared);
    mesh->GetEdge(quad.edges[0], open);
    EXPECT_EQ(shared.firstPatch, 0);
    EXPECT_EQ(shared.secondPatch, 1);
    EXPECT_EQ(open.secondPatch, QXPatchEdge::NoPatch);
    // Five segments a side.
    EXPECT_EQ(mesh->GetFaceCount(), 2 * 25 + 25);

    auto* animation = Find<QXObjectAnimation>("Sheet", QXClassIds::ObjectAnimation);
    ASSERT_TRUE(animation);
    animation->ApplyAtTime(60, QXObjectAnimation::Unconditional);
    expectPointsAt(60);
}

TEST_F(PatchConversion, TheFirstMapChannelBelongsToTheVertices)
{
    // Without the material the copy gets a mesh of its own instead of sharing that of Sheet.
    scene->FindNode("SheetCopy")->material = nullptr;
    Export();
    const RQXPatchMesh* mesh = MeshOf("SheetCopy");
    ASSERT_TRUE(mesh);
    EXPECT_NE(mesh, MeshOf("Sheet"));
    ASSERT_EQ(mesh->GetChannelCount(), 1);
    for (const int channel : {-1, 0}) {
        SCOPED_TRACE(channel);
        ASSERT_EQ(mesh->GetTextureVertexCount(channel), 5);
        ASSERT_EQ(mesh->GetTexturePatchCount(channel), 2);
        QXTexturePatch corners;
        mesh->GetTexturePatch(1, corners, channel);
        EXPECT_EQ(corners.vertices, (std::array<std::uint16_t, 4>{1, 4, 2, 0}));
        float u = 0, v = 0;
        mesh->GetTextureVertex(4, u, v, channel);
        // Channel -1 expects u 1 and v 0.5, channel 0 expects 2 and 0, so channels that are mixed
        // up show.
        const auto scale = static_cast<float>(channel + 2);
        EXPECT_FLOAT_EQ(u, scale);
        EXPECT_FLOAT_EQ(v, 1 - 0.5f * scale);
    }
}

TEST_F(PatchConversion, LayeredMaterialsLeaveThePatchesTogether)
{
    scene->FindNode("Sheet")->material = scene->FindNode("Two Layered")->material;
    exporter->options.splitMesh = true;
    Export();
    EXPECT_EQ(Find("Sheet")->ChildCount(), 0);
    // The quad gives 2 * 25 faces and the triangle 25, so 75 mean that no patch was cut off.
    EXPECT_EQ(MeshOf("Sheet")->GetFaceCount(), 75);
}

TEST_F(PatchConversion, WhatIsTooLargeIsReported)
{
    PatchMesh patches;
    // Patch corners are 16-bit indices in the exported mesh, which end at 65535, so 70000 vertices
    // can't be addressed.
    patches.vertices.resize(70000);
    patches.vectors.resize(12);
    patches.patches.resize(1);
    patches.BuildEdges();
    scene->AddNode("Huge", scene->Make<PatchObject>(patches));
    Export();
    EXPECT_EQ(Find("Huge")->GetActiveMesh(), nullptr);
    EXPECT_NE(exporter->ReportText().find("Not converted: patch mesh Huge"), std::string::npos);
}
} // namespace
