#include "meshmod/LODManager.h"

#include "Sources/QXAttributeManager.h"
#include "behavior/QXParameter.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "tests/support/RenderEngineTest.h"

class LODManagerTest : public RenderEngineTest
{
protected:
    LODManagerTest()
    {
        lodManager = new LODManager(context);
        lodManager->QXInit();
        entity = CreateEntity("entity");
        type = context->GetAttributeManager()->GetAttributeTypeByName(LODManager::AttributeName);
        entity->SetAttribute(type);
    }
    QXMesh* AddMesh(int faces)
    {
        auto* mesh = Create<QXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(4);
        mesh->SetFaceCount(faces);
        entity->AttachMesh(mesh);
        return mesh;
    }
    QXParameter& Value() { return *static_cast<QXParameter*>(entity->GetAttributeParameter(type)); }
    std::string ValueText()
    {
        char text[128];
        Value().FormatValueText(text);
        return text;
    }

    LODManager* lodManager;
    RQX3dEntity* entity;
    int type;
};

TEST_F(LODManagerTest, OptionsHaveATextForm)
{
    EXPECT_EQ(ValueText(), "FALSE:FALSE:FALSE:FALSE:40:1:100:2:10:5");
    Value().ParseValueText("TRUE:FALSE:FALSE:TRUE:50:2.5:80");
    EXPECT_EQ(ValueText(), "TRUE:FALSE:FALSE:TRUE:50:2.5:80:2:10:5");
    for (const char* refused : {"true:FALSE:FALSE:FALSE:1:2:3:4:5:6", "TRUE:1:2:3:4:5:6", ""}) {
        Value().ParseValueText(refused);
        EXPECT_EQ(ValueText(), "TRUE:FALSE:FALSE:TRUE:50:2.5:80:2:10:5") << refused;
    }
}

TEST_F(LODManagerTest, MeshIsChosenByItsFaces)
{
    QXMesh* fine = AddMesh(100);
    QXMesh* middle = AddMesh(50);
    QXMesh* coarse = AddMesh(10);
    LODOptions options;
    options.flags = LODOptions::MultipleMeshes;
    const struct
    {
        QXMesh* current;
        float level;
        QXMesh* chosen;
    } cases[] = {{fine, 0.5f, fine}, {coarse, 0.5f, middle}, {fine, 0, coarse}, {coarse, 7, fine}};
    for (const auto& one : cases) {
        entity->SelectMesh(one.current);
        lodManager->ChooseDetail(entity, one.level, 1, options);
        EXPECT_EQ(entity->GetActiveMesh(), one.chosen) << one.level;
    }
}
