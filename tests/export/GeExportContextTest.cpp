#include "export/GeExportContext.h"

#include "Sources/QXAttributeManager.h"
#include "Sources/QXObjectIdList.h"
#include "behavior/QXGroup.h"
#include "behavior/QXLevel.h"
#include "behavior/QXParameter.h"
#include "behavior/QXParameterTypes.h"
#include "behavior/QXScene.h"
#include "entities/Entity3d.h"
#include "entities/RenderClasses.h"
#include "tests/support/EngineTest.h"

#include <vector>

namespace {
class GeExportContextTest : public EngineTest
{
protected:
    GeExportContextTest()
    {
        RQXRegisterRenderClasses();
        MakeContext();
        scene = std::make_unique<GeExportContext>(context, true);
    }

    /// What would be saved.
    std::vector<QXObject*> ListObjects(bool animationOnly = false, bool level = false)
    {
        QXObjectIdList list;
        EXPECT_TRUE(scene->FillSaveList(&list, animationOnly, level));
        std::vector<QXObject*> objects;
        for (list.Rewind(); !list.AtEnd(); list.Next())
            objects.push_back(list.CurrentObject(context));
        return objects;
    }

    std::unique_ptr<GeExportContext> scene;
};
} // namespace

TEST_F(GeExportContextTest, FindsObjectsByWhatTheyStandFor)
{
    const int node = 0;
    const GeSourceKey keys[] = {GeKeyOf(&node), ~GeKeyOf(&node), 1, 8};
    std::vector<RQX3dEntity*> entities;
    for (const GeSourceKey key : keys)
        entities.push_back(scene->CreateEntity("entity", key));
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(scene->FindEntity(keys[i]), entities[i]);
    EXPECT_EQ(scene->FindCamera(keys[0]), nullptr);

    RQX3dEntity* later = scene->Create3dObject("later", keys[0]);
    RQX3dEntity* hidden = scene->CreateEntity(nullptr, 0);
    EXPECT_EQ(scene->FindEntity(keys[0]), later);
    EXPECT_EQ(scene->FindEntity(0), nullptr);
    EXPECT_EQ(ListObjects(), (std::vector<QXObject*>{entities[0], entities[1], entities[2], entities[3], later, hidden}));
}

TEST_F(GeExportContextTest, ForgetsDeletedObjectsEverywhere)
{
    RQX3dEntity* first = scene->CreateEntity("first", 1);
    RQX3dEntity* second = scene->CreateEntity("second", 2);
    RQX3dEntity* third = scene->Create3dObject("third", 0);
    scene->GetEnvironment().startingCamera = first;
    scene->DeleteObject(first);
    scene->DeleteObject(third);
    scene->DeleteObject(nullptr);
    EXPECT_EQ(scene->FindEntity(1), nullptr);
    EXPECT_EQ(scene->FindEntity(2), second);
    EXPECT_EQ(scene->GetEnvironment().startingCamera, nullptr);
    EXPECT_EQ(ListObjects(), std::vector<QXObject*>{second});
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Object3d), 0);
}

TEST_F(GeExportContextTest, LevelsHoldAllObjectsAndTheEnvironment)
{
    RQX3dEntity* entity = scene->CreateEntity("entity", 1);
    QXGroup* group = scene->CreateGroup("group", 2);
    GeEnvironment& environment = scene->GetEnvironment();
    environment.ambientColor = {1.0f, 0.0f, 0.0f, 1.0f};
    environment.fogMode = QXFogMode::Linear;
    environment.fogColor = {0.0f, 0.0f, 1.0f, 1.0f};
    environment.fogStart = 2.0f;
    environment.fogEnd = 30.0f;
    environment.fogDensity = 0.5f;
    environment.startingCamera = entity;

    QXLevel* level = context->GetCurrentLevel();
    ASSERT_NE(level, nullptr);
    EXPECT_STREQ(level->GetName(), "Level");
    EXPECT_EQ(ListObjects(false, true), (std::vector<QXObject*>{entity, group, level}));

    const QXScene* levelScene = level->GetLevelScene();
    EXPECT_TRUE(levelScene->ContainsObject(entity));
    EXPECT_TRUE(levelScene->ContainsObject(group));
    EXPECT_EQ(levelScene->GetAmbientLightColor(), 0xFFFF0000);
    EXPECT_EQ(levelScene->GetBackgroundColor(), 0xFFFFFFFF);
    EXPECT_EQ(levelScene->GetFogMode(), QXFogMode::Linear);
    EXPECT_EQ(levelScene->GetFogColor(), 0xFF0000FF);
    EXPECT_EQ(levelScene->GetFogStart(), 2.0f);
    EXPECT_EQ(levelScene->GetFogEnd(), 30.0f);
    EXPECT_EQ(levelScene->GetFogDensity(), 0.5f);
    EXPECT_EQ(levelScene->GetStartingCamera(), entity);
}

TEST_F(GeExportContextTest, SetsAttributesFromText)
{
    const auto set = [&](QXBeObject* object, const char* name, const char* value, const char* type) {
        return scene->SetObjectAttribute(object, name, value, type, "Export");
    };
    RQX3dEntity* entity = scene->CreateEntity("entity", 0);
    EXPECT_FALSE(set(entity, "Mass", "2.5", "no such type"));
    ASSERT_TRUE(set(entity, "Mass", "2.5", "Float"));
    ASSERT_TRUE(set(entity, "Mass", "4", "ignored: the attribute exists"));

    QXAttributeManager* attributes = context->GetAttributeManager();
    const int type = attributes->GetAttributeTypeByName("Mass");
    EXPECT_EQ(attributes->GetAttributeCategory(type), attributes->GetCategoryIndex("Export"));
    float value = 0.0f;
    static_cast<QXParameter*>(entity->GetAttributeParameter(type))->CopyValueOut(&value);
    EXPECT_EQ(value, 4.0f);

    EXPECT_FALSE(set(scene->CreateGroup("group", 0), "Mass", "1", "Float")) << "only 3D entities have it";
}

TEST_F(GeExportContextTest, MakesParametersForEffects)
{
    RQX3dEntity* entity = scene->CreateEntity("entity", 0);
    EXPECT_EQ(scene->CreateObjectParameter(entity, 0)->ReadObjectValue(), entity);
    QXParameter* empty = scene->CreateObjectParameter(nullptr, QXClassIds::Entity3d);
    EXPECT_EQ(empty->GetTypeClassId(), QXClassIds::Entity3d);
    EXPECT_EQ(empty->ReadObjectValue(), nullptr);

    float value = 0.0f;
    scene->CreateFloatParameter(0.25f)->CopyValueOut(&value);
    EXPECT_EQ(value, 0.25f);
    QXParameter* text = scene->CreateStringParameter("Chrome");
    EXPECT_EQ(text->GetTypeGuid(), QXParameterTypes::String);
    EXPECT_STREQ(static_cast<const char*>(text->ReadValueAddress()), "Chrome");
    EXPECT_EQ(ListObjects(), std::vector<QXObject*>{entity}) << "parameters are saved with what uses them";
}
