#include "Sources/managers/QXAttributeManager.h"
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
    RQX3dEntity* Show(const char* name)
    {
        RQX3dEntity* entity = scene->Create3dObject(name, ++key);
        entity->SelectMesh(scene->CreateMesh(nullptr, (std::string(name) + "_Mesh").c_str(), key, false));
        return entity;
    }

    LODManager* lodManager;
    std::unique_ptr<GeExportContext> scene;
    GeSourceKey key = 0;
};

TEST_F(GeLevelOfDetail, SimplerMeshesJoinTheFullOneByTheirNames)
{
    RQX3dEntity* simple = Show("Tree_LOD1");
    QXMesh* simpleMesh = simple->GetActiveMesh();
    scene->CreateObjectAnimation(simple, "Tree_LOD1", 77);
    RQX3dEntity* tree = Show("Tree");
    RQX3dEntity* copy = scene->Create3dObject("TreeCopy", 50);
    copy->SelectMesh(tree->GetActiveMesh());
    RQX3dEntity* other = Show("Tree_LOD0");
    EXPECT_EQ(scene->FindNamedLODGlobal("LOD", 1), 1);

    for (RQX3dEntity* entity : {tree, copy}) {
        ASSERT_EQ(entity->MeshCount(), 2);
        EXPECT_EQ(entity->MeshAt(1), simpleMesh);
        EXPECT_EQ(entity->GetActiveMesh(), entity->MeshAt(0));
        const LODOptions* options = lodManager->GetObjectOptions(entity);
        ASSERT_NE(options, nullptr);
        EXPECT_EQ(options->flags, LODOptions::MultipleMeshes);
        EXPECT_FLOAT_EQ(options->screenMag, 0.4f);
    }
    EXPECT_EQ(other->MeshCount(), 1);
    EXPECT_EQ(scene->FindEntity(1), nullptr);
    EXPECT_EQ(context->FindObjectByName("Tree_LOD1", QXClassIds::Object3d), nullptr);
    EXPECT_EQ(context->FindObjectByName("Tree_LOD1", QXClassIds::ObjectAnimation), nullptr);
}
