/*
 * Tests how objects with "_LOD1" in their names become further meshes of the objects they
 * simplify. The tests show entities with meshes named after them, call FindNamedLODGlobal once and
 * then look at the mesh counts, at the options in the LOD manager and at which objects are gone. A
 * simpler object normally disappears once its mesh has joined the full one; several tests cover
 * what has to stay, what can't be joined and how equal names are paired.
 */
#include "Sources/managers/QXAttributeManager.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXMorphController.h"
#include "behavior/parameters/QXParameter.h"
#include "entities/RQX3dEntity.h"
#include "entities/RenderClasses.h"
#include "export/GeExportContext.h"
#include "geometry/mesh/QXMesh.h"
#include "meshmod/LODManager.h"
#include "tests/support/EngineTest.h"

class GeLevelOfDetail : public EngineTest
{
protected:
    GeLevelOfDetail()
    {
        RQXRegisterRenderClasses();
        MakeContext();
        lodManager = new LODManager(context);
        lodManager->QXInit();
        scene = std::make_unique<GeExportContext>(context, true);
    }
    /// An entity that shows a mesh of its own, or that one.
    RQX3dEntity* Show(const std::string& name, QXMesh* mesh = nullptr)
    {
        // Keys count up from 1 with each call, so FindEntity(1) means the entity shown first and
        // FindEntity(key) the latest, even when names repeat.
        RQX3dEntity* entity = scene->Create3dObject(name.c_str(), ++key);
        entity->SelectMesh(mesh ? mesh : MakeMesh(name + "_Mesh"));
        return entity;
    }
    QXMesh* MakeMesh(const std::string& name) { return scene->CreateMesh(nullptr, name.c_str(), 0, false); }
    /// From there to 10 units above.
    QXMesh* MakePost(const std::string& name, float foot)
    {
        QXMesh* mesh = MakeMesh(name);
        mesh->SetVertexCount(2);
        mesh->SetVertexPosition(0, {0, foot, 0});
        mesh->SetVertexPosition(1, {1, foot + 10, 0});
        return mesh;
    }
    static float FootOf(const QXMesh& post)
    {
        JxVec3 position;
        post.GetVertexPosition(0, position);
        return position.y;
    }
    QXObject* Find(const char* name) { return context->FindObjectByName(name, QXClassIds::Object3d); }

    LODManager* lodManager;
    std::unique_ptr<GeExportContext> scene;
    GeSourceKey key = 0;
};

TEST_F(GeLevelOfDetail, SimplerMeshesJoinTheFullOneByTheirNames)
{
    // The simpler form comes first here, so the pairing can't depend on the full one being there
    // already.
    RQX3dEntity* simple = Show("Tree_LOD1");
    QXMesh* simpleMesh = simple->GetActiveMesh();
    scene->CreateObjectAnimation(simple, "Tree_LOD1", 77);
    RQX3dEntity* tree = Show("Tree");
    RQX3dEntity* copy = scene->Create3dObject("TreeCopy", 50);
    copy->SelectMesh(tree->GetActiveMesh());
    // Another level than the one asked for: it neither joins the tree nor gains a mesh.
    RQX3dEntity* other = Show("Tree_LOD0");
    const RQX3dEntity* wreck = Show("EXPLODED_Mesh_SMALL");
    Show("EXPLODED_Mesh_SMALL_LOD1");
    // Three entities gain a mesh, but tree and copy show the same one, and the count is 2.
    EXPECT_EQ(scene->FindNamedLODGlobal("LOD", 1), 2);

    for (RQX3dEntity* entity : {tree, copy}) {
        ASSERT_EQ(entity->MeshCount(), 2);
        EXPECT_EQ(entity->MeshAt(1), simpleMesh);
        EXPECT_EQ(entity->GetActiveMesh(), entity->MeshAt(0));
        const LODOptions* options = lodManager->GetObjectOptions(entity);
        ASSERT_NE(options, nullptr);
        EXPECT_EQ(options->flags, LODOptions::MultipleMeshes);
        EXPECT_FLOAT_EQ(options->screenMag, 0.4f);
        EXPECT_EQ(options->facesMin, 0.0f) << "or the simplest form might never be shown";
    }
    EXPECT_EQ(other->MeshCount(), 1);
    EXPECT_EQ(wreck->MeshCount(), 2);
    // Key 1 belonged to the simpler tree and must not lead to the deleted entity.
    EXPECT_EQ(scene->FindEntity(1), nullptr);
    EXPECT_EQ(context->FindObjectByName("Tree_LOD1", QXClassIds::Object3d), nullptr);
    EXPECT_EQ(context->FindObjectByName("Tree_LOD1", QXClassIds::ObjectAnimation), nullptr);
}

TEST_F(GeLevelOfDetail, NothingDisappears)
{
    const RQX3dEntity* armor = Show("Armor");
    Show("Armor_LOD1");
    // There is no "Arm_LOD1", but "Armor_LOD1" starts with "Arm" as well, so this one gets a
    // second mesh too.
    const RQX3dEntity* arm = Show("Arm");
    Show("Tree");
    const RQX3dEntity* farTree = Show("Far", Show("Tree_LOD1")->GetActiveMesh());
    Show("House");
    RQX3dEntity* flag = Show("Flag");
    // The flag hangs on the simpler house, which therefore stays as a parent without a mesh
    // instead of taking its child along.
    flag->AttachToParent(Show("House_LOD1"));
    Show("Bus");
    // With the bush hidden, its simpler form is what can be seen and has to stay, although
    // "Bush_LOD1" also starts with the name of the visible "Bus".
    Show("Bush")->SetVisibility(0);
    const RQX3dEntity* bush = Show("Bush_LOD1");
    // Two simpler forms without a full one. As their names are equal, they are found by the last
    // two keys below.
    Show("Twin_LOD1");
    Show("Twin_LOD1");
    EXPECT_EQ(scene->FindNamedLODGlobal("LOD", 1), 4);

    EXPECT_EQ(armor->MeshCount(), 2);
    EXPECT_EQ(arm->MeshCount(), 2) << "is part of the name, too";
    EXPECT_EQ(Find("Tree_LOD1"), nullptr);
    EXPECT_EQ(farTree->MeshCount(), 1) << "stands for itself";
    EXPECT_EQ(flag->GetParentEntity(), Find("House_LOD1"));
    EXPECT_EQ(flag->GetParentEntity()->MeshCount(), 0);
    EXPECT_EQ(bush->MeshCount(), 1) << "the full form is hidden";
    EXPECT_EQ(scene->FindEntity(key)->MeshCount(), 1);
    EXPECT_EQ(scene->FindEntity(key - 1)->MeshCount(), 1);
}

TEST_F(GeLevelOfDetail, WhatHasAnotherShapeThanItsMeshKeepsIt)
{
    RQX3dEntity* arm = Show("Arm");
    // A skin belongs to the vertices of its own mesh, so a simpler mesh can't just take over.
    arm->MakeSkin();
    Show("Arm_LOD1");
    RQX3dEntity* flag = Show("Flag");
    Show("Flag_LOD1");
    auto* waves = static_cast<QXMorphController*>(
        scene->CreateObjectAnimation(flag, "Flag", 0)->MakeController(QXControllerType::Morph));
    waves->AddEmptyMorphKey(0, false);

    // The weights of shapes end when another mesh takes over; an animation goes on with them.
    QXBlendShapeData shapes;
    shapes.names.PushBack("Smile");
    // Face 0 has no weights, face 1 a fixed one and face 2 the same weight with a controller for
    // it. Only face 1 would lose its smile, so it alone gets no second mesh.
    RQX3dEntity* faces[3];
    for (const int i : {0, 1, 2}) {
        const std::string name = "Face" + std::to_string(i);
        QXMesh* meshes[] = {MakeMesh(name + "_Mesh"), MakeMesh(name + "_LOD1_Mesh")};
        for (QXMesh* mesh : meshes)
            mesh->SetBlendShapes(shapes);
        faces[i] = Show(name, meshes[0]);
        Show(name + "_LOD1", meshes[1]);
    }
    faces[1]->SetShapeWeight(0, 0.5f);
    faces[2]->SetShapeWeight(0, 0.5f);
    scene->CreateObjectAnimation(faces[2], "Face2", 0)
        ->MakeController(QXControllerType::LinearFloat, "Smile");

    scene->FindNamedLODGlobal("LOD", 1);
    for (const RQX3dEntity* entity : {arm, flag, faces[1]})
        EXPECT_EQ(entity->MeshCount(), 1) << entity->GetName();
    for (const RQX3dEntity* entity : {faces[0], faces[2]})
        EXPECT_EQ(entity->MeshCount(), 2) << entity->GetName();
    // Simpler forms that can't be used are deleted with their meshes, or they would stand inside
    // the full ones.
    for (const char* name : {"Arm_LOD1", "Flag_LOD1", "Face1_LOD1"}) {
        EXPECT_EQ(Find(name), nullptr) << name;
        const std::string mesh = std::string(name) + "_Mesh";
        EXPECT_EQ(context->FindObjectByName(mesh.c_str(), QXClassIds::Mesh), nullptr) << name;
    }
}

TEST_F(GeLevelOfDetail, PiecesJoinByTheirNumbers)
{
    const RQX3dEntity* roof[] = {Show("Roof"), Show("Roof_SM1", MakeMesh("Roof_Mesh_SM1"))};
    QXMesh* simpler[] = {Show("Roof_LOD1")->GetActiveMesh(), MakeMesh("Roof_LOD1_Mesh_SM1")};
    Show("Roof_LOD1_SM1", simpler[1]);
    // The wall is in two pieces but its simpler form in one, which would be too much for either
    // piece.
    const RQX3dEntity* wall[] = {Show("Wall"), Show("Wall_SM1", MakeMesh("Wall_Mesh_SM1"))};
    Show("Wall_LOD1");
    scene->FindNamedLODGlobal("LOD", 1);
    for (const int i : {0, 1}) {
        ASSERT_EQ(roof[i]->MeshCount(), 2);
        EXPECT_EQ(roof[i]->MeshAt(1), simpler[i]);
        EXPECT_EQ(wall[i]->MeshCount(), 1) << "its simpler form isn't cut";
    }
    EXPECT_EQ(Find("Wall_LOD1"), nullptr);
}

TEST_F(GeLevelOfDetail, EachOfManyCopiesHasItsOwnSimplerForm)
{
    // Made before the trees and deleted before the search, so a gap in front of the meshes must
    // not shift the pairing.
    QXMesh* duplicate = MakeMesh("Brick_Mesh");
    std::vector<std::pair<RQX3dEntity*, QXMesh*>> trees;
    for (int i = 0; i < 3; ++i) {
        RQX3dEntity* tree = Show("Tree");
        // The names are the same in each round, so the order of creation has to tell which form
        // belongs to which tree.
        trees.emplace_back(tree, Show("Tree_LOD1")->GetActiveMesh());
    }
    scene->DeleteObject(duplicate); // as when identical meshes are shared
    EXPECT_EQ(scene->FindNamedLODGlobal("LOD", 1), 3);
    for (const auto& [tree, simpler] : trees) {
        ASSERT_EQ(tree->MeshCount(), 2);
        EXPECT_EQ(tree->MeshAt(1), simpler);
    }
}

TEST_F(GeLevelOfDetail, ThingsStandInTheirPlacesFromAfar)
{
    // The simpler forms have their pivots in their middle.
    QXMesh* barn[] = {MakePost("Barn_Mesh", 0), MakePost("Barn_LOD1_Mesh", -5)};
    // The full barn stands at height 0 with its foot at 0, the simpler one at 5 with its foot at
    // -5. Under the full barn's pivot the simpler mesh has to rise by 5, to a foot of 0. Two barns
    // share it, and raising it for each would give 5.
    for (const float place : {30.0f, 60.0f}) {
        Show("Barn", barn[0])->SetLocation({place, 0, 0}, nullptr, false);
        Show("Barn_LOD1", barn[1])->SetLocation({place, 5, 0}, nullptr, false);
    }
    // This one is for two trees and suits the second.
    QXMesh* treeFromAfar = MakePost("Tree_LOD1_Mesh", -5);
    // The first tree would need this mesh 5 higher, the second needs it as it is. One mesh can't
    // do both, so it stays unmoved.
    Show("Tree_LOD1", treeFromAfar)->SetLocation({0, 5, 0}, nullptr, false);
    Show("Tree", MakePost("Tree_Mesh", 0));
    Show("Tree", MakePost("Tree_Mesh", -5))->SetLocation({90, 5, 0}, nullptr, false);
    scene->FindNamedLODGlobal("LOD", 1);
    EXPECT_EQ(FootOf(*barn[1]), 0);
    EXPECT_EQ(FootOf(*treeFromAfar), -5);
}
