/*
 * Checks the links that a light and a camera keep to the entity they aim at. A fixture makes one
 * of each, and the tests lead those links through retargeting, deletion, copying, scene membership
 * and a saved file. Several tests let light and camera aim at each other or in a row, since the
 * engine follows the links from object to object and has to come to an end.
 */
#include "behavior/scenes/QXScene.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

namespace {
using Flags = QX3dEntityFlags;

class AimingEntityTest : public RenderEngineTest
{
protected:
    AimingEntityTest()
    {
        light = Create<RQXTargetLight>(QXClassIds::TargetLight, "Light");
        camera = Create<RQXTargetCamera>(QXClassIds::TargetCamera, "Camera");
    }

    RQXTargetLight* light;
    RQXTargetCamera* camera;
};

TEST_F(AimingEntityTest, TargetsKnowThatTheyAreOne)
{
    RQX3dEntity* first = CreateEntity();
    RQX3dEntity* second = CreateEntity();
    light->SetAimTarget(first);
    light->SetAimTarget(light);
    // Aiming at itself came in between, yet first must end up with exactly the LightTarget flag.
    light->SetAimTarget(first);
    EXPECT_EQ(light->GetAimTarget(), first);
    EXPECT_EQ(first->GetEntityFlags(), Flags::LightTarget);
    light->SetAimTarget(second);
    // The whole flag word is compared: ReleasedAsTarget replaces LightTarget, and a new aim
    // replaces it in turn.
    EXPECT_EQ(first->GetEntityFlags(), Flags::ReleasedAsTarget);
    camera->SetAimTarget(first);
    EXPECT_EQ(first->GetEntityFlags(), Flags::CameraTarget);
    // A camera that goes releases its target just as a retargeting does. The fixture's pointer is
    // stale from here on.
    context->DestroyObject(camera);
    EXPECT_EQ(first->GetEntityFlags(), Flags::ReleasedAsTarget);
}

TEST_F(AimingEntityTest, DeletedTargetsAreForgotten)
{
    RQX3dEntity* target = CreateEntity();
    light->SetAimTarget(target);
    EXPECT_TRUE(light->ReferencesObject(target, QXClassIds::Entity3d));
    context->DestroyObject(target);
    EXPECT_EQ(light->GetAimTarget(), nullptr);
    // Whoever gets the id next is no target.
    for (int i = 0; i < 10; ++i)
        CreateEntity();
    EXPECT_EQ(light->GetAimTarget(), nullptr);

    light->SetAimTarget(CreateEntity());
    // The two now aim at each other, and ClearAll has to get through that ring.
    camera->SetAimTarget(light);
    light->SetAimTarget(camera);
    context->ClearAll();
}

TEST_F(AimingEntityTest, TargetsAreCopiedAndJoinScenesWithTheirLight)
{
    RQX3dEntity* target = CreateEntity("Target");
    light->SetAimTarget(target);
    auto* copy = static_cast<RQXTargetLight*>(context->CopyObject(light));
    ASSERT_NE(copy, nullptr);
    ASSERT_NE(copy->GetAimTarget(), nullptr);
    EXPECT_NE(copy->GetAimTarget(), target);
    EXPECT_STREQ(copy->GetAimTarget()->GetName(), "Target");

    auto* scene = Create<QXScene>(QXClassIds::Scene);
    light->SetAimTarget(camera);
    camera->SetAimTarget(light); // they mustn't bring each other along for ever
    scene->InsertObject(light, true);
    EXPECT_TRUE(camera->BelongsToScene(scene));
    light->LeaveScene(scene, true);
    EXPECT_FALSE(camera->BelongsToScene(scene));
}

TEST_F(AimingEntityTest, FilesHoldTheTargets)
{
    camera->SetAimTarget(CreateEntity("Target"));
    light->SetAimTarget(camera);
    const TempFolder folder;
    // Only the light is handed over; the camera and its own target must come along through the
    // links.
    ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {light}), 0);
    RQXTargetLight* loaded = nullptr;
    // The first light still lives in the context, so the search runs over the loaded objects only.
    for (QXObject* object : SceneFileReader(folder.File("scene.zko")).LoadInto(*context)) {
        if (object->ClassId() == QXClassIds::TargetLight)
            loaded = static_cast<RQXTargetLight*>(object);
    }
    ASSERT_NE(loaded, nullptr);
    auto* loadedCamera = static_cast<RQXTargetCamera*>(loaded->GetAimTarget());
    ASSERT_NE(loadedCamera, nullptr);
    EXPECT_NE(loadedCamera, camera);
    ASSERT_NE(loadedCamera->GetAimTarget(), nullptr);
    EXPECT_STREQ(loadedCamera->GetAimTarget()->GetName(), "Target");
}
} // namespace
