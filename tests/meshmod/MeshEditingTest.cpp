/*
 * Blocks that write counts, faces, vertices and patch steps are run on small meshes, and the
 * result is read back from the mesh itself. Odd corner numbers and an unsuitable mesh must be
 * survived without an error code.
 */
#include "geometry/material/QXMaterial.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "tests/meshmod/MeshBehaviorsTest.h"

namespace {
using MeshEditingTest = MeshBehaviorsTest;

TEST_F(MeshEditingTest, VerticesAndFacesAreEdited)
{
    QXMesh* mesh = AddMesh("mesh", {{}});
    QXMaterial* material = Create<QXMaterial>(QXClassIds::Material, "stone");
    EXPECT_EQ(RunNew("Set Vertex Count", mesh, {"3"}), 0);
    EXPECT_EQ(RunNew("Set Face Count", mesh, {"2"}), 0);
    EXPECT_EQ(mesh->GetVertexCount(), 3);
    EXPECT_EQ(mesh->GetFaceCount(), 2);

    // Corner numbers arrive as a vector of floats and lose their fraction: 1.9 becomes corner 1.
    EXPECT_EQ(RunNew("Set Face Properties", mesh, {"1", "stone", "2,1.9,0"}), 0);
    int corners[3];
    mesh->GetFaceVertexIndices(1, corners[0], corners[1], corners[2]);
    EXPECT_TRUE(corners[0] == 2 && corners[1] == 1 && corners[2] == 0);
    EXPECT_EQ(mesh->GetFaceMaterial(1), material);
    // The null keeps the default material input, while -5 and 1e30 are no vertices of this mesh.
    // BuildNormals goes through the faces afterwards and has to cope with what was stored.
    EXPECT_EQ(RunNew("Set Face Properties", mesh, {"0", nullptr, "1,-5,1e30"}), 0);
    mesh->BuildNormals(); // such a face is no danger

    const auto setVertex = [&] {
        EXPECT_EQ(RunNew("Set Vertex Properties", mesh,
                         {"2", "1,2,3", "0,1,0", "255,0,0,255", "0,0,255,255", "0.5,0.25"}),
                  0);
    };
    JxVec3 normal;
    setVertex();
    ExpectAt(mesh, 2, {1, 2, 3});
    EXPECT_EQ(mesh->GetUVArray()[2], (JxVec2{0.5f, 0.25f}));
    mesh->GetVertexNormal(2, normal);
    EXPECT_EQ(normal, (JxVec3{0, 1, 0}));
    // A lit mesh takes the normal but not the colours, so this one is still white.
    EXPECT_EQ(mesh->GetVertexColor(2), 0xFFFFFFFFu);

    mesh->SetLitMode(QXLitMode::Prelit);
    // A prelit mesh works the other way round: the colours are written and this normal must stay.
    mesh->SetVertexNormal(2, {1, 0, 0});
    setVertex();
    mesh->GetVertexNormal(2, normal);
    EXPECT_EQ(normal, (JxVec3{1, 0, 0}));
    EXPECT_EQ(mesh->GetVertexColor(2), 0xFFFF0000u);
    EXPECT_EQ(mesh->GetVertexSpecularColor(2), 0xFF0000FFu);
}

TEST_F(MeshEditingTest, PatchMeshesTakeTheirSteps)
{
    auto* patchMesh = Create<RQXPatchMesh>(QXClassIds::PatchMesh, "patches");
    EXPECT_EQ(RunNew("Set PatchMesh Steps", patchMesh, {"3"}), 0);
    EXPECT_EQ(patchMesh->GetIterationCount(), 3);
    entity->SelectMesh(patchMesh);
    EXPECT_EQ(RunNew("Set PatchMesh Steps", entity, {"4"}), 0);
    EXPECT_EQ(patchMesh->GetIterationCount(), 4);
    // The entity now shows a plain mesh without steps, which still counts as success.
    entity->SelectMesh(AddMesh("mesh", {{}}));
    EXPECT_EQ(RunNew("Set PatchMesh Steps", entity, {"5"}), 0);
}
} // namespace
