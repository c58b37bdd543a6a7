/*
 * Builds small scenes through the export context and checks what it creates, finds again by source
 * key and would save. Most tests make objects, then ask for the save list and compare it in exact
 * order. Filling that list is more than a query: it drops animation data without keys and carries
 * the environment over to the level and its lights, so checks of those results must come after it.
 * All tests share one fixture, which sets up the classes, the engine context and the export
 * context in that order.
 */
#include "export/GeExportContext.h"

#include "Sources/managers/QXAttributeManager.h"
#include "Sources/objects/QXObjectIdList.h"
#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"
#include "entities/RenderClasses.h"
#include "entities/characters/RQXBodyPart.h"
#include "entities/characters/RQXCharacter.h"
#include "export/GeMeshDesc.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "render/rasterizer/QXRenderStates.h"
#include "tests/support/EngineTest.h"

#include <vector>

namespace {
class GeExportContextTest : public EngineTest
{
protected:
    GeExportContextTest()
    {
        // The render classes must be registered before objects of them are created, so this comes
        // first.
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
        // Keeps the order of the list, which the tests compare along with its contents.
        for (list.Rewind(); !list.AtEnd(); list.Next())
            objects.push_back(list.CurrentObject(context));
        return objects;
    }

    // A pointer, because the context it needs exists only once MakeContext has run in the
    // constructor body.
    std::unique_ptr<GeExportContext> scene;
};
} // namespace

TEST_F(GeExportContextTest, FindsObjectsByWhatTheyStandFor)
{
    const int node = 0;
    // Keys can be addresses or plain numbers, so high, low and inverted values must all be told
    // apart.
    const GeSourceKey keys[] = {GeKeyOf(&node), ~GeKeyOf(&node), 1, 8};
    std::vector<RQX3dEntity*> entities;
    for (const GeSourceKey key : keys)
        entities.push_back(scene->CreateEntity("entity", key));
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(scene->FindEntity(keys[i]), entities[i]);
    // Each kind of object is looked up separately; an entity's key finds no camera.
    EXPECT_EQ(scene->FindCamera(keys[0]), nullptr);

    RQX3dEntity* later = scene->Create3dObject("later", keys[0]);
    RQX3dEntity* hidden = scene->CreateEntity(nullptr, 0);
    // When a key is used twice, the newer object answers to it. The older one can no longer be
    // found this way but is still saved, as the list below shows.
    EXPECT_EQ(scene->FindEntity(keys[0]), later);
    // Key 0 stands for no source: the object is made and saved, but cannot be looked up.
    EXPECT_EQ(scene->FindEntity(0), nullptr);
    EXPECT_EQ(ListObjects(),
              (std::vector<QXObject*>{entities[0], entities[1], entities[2], entities[3], later, hidden}));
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
    // The environment holds a bare pointer, which would dangle if deleting the entity did not
    // clear it.
    EXPECT_EQ(scene->GetEnvironment().startingCamera, nullptr);
    EXPECT_EQ(ListObjects(), std::vector<QXObject*>{second});
    // The object is really destroyed in the context, not just taken off the list.
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Object3d), 0);
}

TEST_F(GeExportContextTest, SavesAnimationsThatHaveKeys)
{
    RQX3dEntity* entity = scene->CreateEntity("entity", 1);
    const auto animate = [&](const char* name) { return scene->CreateObjectAnimation(entity, name, 0); };
    QXObjectAnimation* moving = animate("moving");
    QXObjectAnimation* still = animate("still");
    // A new animation takes in the object animations made before it, and those made afterwards
    // join it as well, hence three.
    QXAnimation* animation = scene->CreateAnimation("animation");
    QXObjectAnimation* later = animate("later"); // joins the animation too
    ASSERT_EQ(animation->CountObjectAnimations(), 3);

    moving->InsertPositionKey(0.0f, {1, 2, 3});
    moving->MakeController(QXControllerType::LinearRotation);
    // Controllers without keys are mixed with filled ones here, to show that they are removed one
    // by one and do not take their object animation with them.
    moving->MakeController(QXControllerType::LinearFloat, "without keys");
    const QXFloatKey key(0.0f, 0.5f);
    moving->MakeController(QXControllerType::LinearFloat, "Smile")->InsertKey(&key);
    // One key in a named controller is enough for an object animation to be saved; no movement is
    // needed.
    later->MakeController(QXControllerType::LinearFloat, "Smile")->InsertKey(&key);
    still->MakeController(QXControllerType::LinearScale);

    // Animation-only lists leave out the entity and put the animation before its parts. The full
    // list on the next line follows the order of creation instead.
    EXPECT_EQ(ListObjects(true), (std::vector<QXObject*>{animation, moving, later}));
    EXPECT_EQ(ListObjects(), (std::vector<QXObject*>{entity, moving, animation, later}));
    // Filling the list has removed the empty rotation controller from the object itself, and the
    // nameless "still" from the animation, which now counts two.
    EXPECT_EQ(moving->FetchRotationController(), nullptr);
    EXPECT_EQ(moving->CountNamedControllers(), 1);
    EXPECT_EQ(animation->CountObjectAnimations(), 2);

    scene->DeleteObject(moving);
    scene->DeleteObject(later);
    EXPECT_TRUE(ListObjects(true).empty()) << "an animation of nothing";
    // Once its last object animation is gone, the animation goes too and is no longer the current
    // one.
    EXPECT_EQ(scene->GetCurrentAnimation(), nullptr);
    EXPECT_EQ(ListObjects(), std::vector<QXObject*>{entity});
}

TEST_F(GeExportContextTest, CharactersGatherBodyPartsAndTheAnimation)
{
    // Made first and deleted before the character exists, so it must be neither counted as a part
    // nor chosen as the root.
    RQX3dEntity* gone = scene->CreateBodyPart("gone", 1);
    RQX3dEntity* body = scene->CreateBodyPart("body", 2);
    RQX3dEntity* arm = scene->CreateBodyPart("arm", 3);
    // With the arm attached to it, the body is the only part without a parent, which makes it the
    // root.
    arm->AttachToParent(body);
    QXObjectAnimation* way = scene->CreateObjectAnimation(body, "body", 2);
    way->InsertPositionKey(0, {1, 2, 3});
    way->InsertPositionKey(10, {5, 2, 3});
    body->SetLocation({1, 2, 3});
    scene->DeleteObject(gone);
    QXAnimation* first = scene->CreateAnimation("first");
    RQXCharacter* character = scene->CreateCharacter("golem");
    // Made after the character, while "first" was made before it. Both must end up with the
    // character.
    QXAnimation* second = scene->CreateAnimation("second");

    ASSERT_EQ(character->PartCount(), 2);
    EXPECT_EQ(character->GetRootPart(), body);
    EXPECT_EQ(character->CharacterAnimationAt(0), first);
    EXPECT_EQ(character->CharacterAnimationAt(1), second);
    EXPECT_EQ(second->FindRootEntity(), body);
    EXPECT_EQ(ListObjects(), (std::vector<QXObject*>{body, arm, way, first, character, second}));
    // Row 3 of the transform holds the position, which is the one given to the body above.
    EXPECT_EQ(character->GetWorldTransform().GetRow(3), (JxVec3{1, 2, 3})) << "stands where its root does";

    scene->DeleteObject(character);
    EXPECT_EQ(scene->GetCurrentCharacter(), nullptr);
    // New body parts must not be tied to the character that was just deleted.
    EXPECT_EQ(scene->CreateBodyPart("later", 4)->GetParentEntity(), nullptr);
}

TEST_F(GeExportContextTest, LevelsHoldAllObjectsAndTheEnvironment)
{
    RQX3dEntity* entity = scene->CreateEntity("entity", 1);
    QXGroup* group = scene->CreateGroup("group", 2);
    // This is a reference, so the values set through it are only stored for now. They reach the
    // level when the list is filled with its level argument set.
    GeEnvironment& environment = scene->GetEnvironment();
    environment.ambientColor = {1.0f, 0.0f, 0.0f, 1.0f};
    environment.fogMode = QXFogMode::Linear;
    environment.fogColor = {0.0f, 0.0f, 1.0f, 1.0f};
    environment.fogStart = 2.0f;
    environment.fogEnd = 30.0f;
    environment.fogDensity = 0.5f;
    environment.startingCamera = entity;

    // The level is there before the list is first filled; it is then listed after the objects it
    // holds.
    QXLevel* level = context->GetCurrentLevel();
    ASSERT_NE(level, nullptr);
    EXPECT_STREQ(level->GetName(), "Level");
    EXPECT_EQ(ListObjects(false, true), (std::vector<QXObject*>{entity, group, level}));

    const QXScene* levelScene = level->GetLevelScene();
    EXPECT_TRUE(levelScene->ContainsObject(entity));
    EXPECT_TRUE(levelScene->ContainsObject(group));
    EXPECT_EQ(levelScene->GetAmbientLightColor(), 0xFFFF0000);
    // The test sets no background colour, so white is what comes out by default.
    EXPECT_EQ(levelScene->GetBackgroundColor(), 0xFFFFFFFF);
    EXPECT_EQ(levelScene->GetFogMode(), QXFogMode::Linear);
    EXPECT_EQ(levelScene->GetFogColor(), 0xFF0000FF);
    EXPECT_EQ(levelScene->GetFogStart(), 2.0f);
    EXPECT_EQ(levelScene->GetFogEnd(), 30.0f);
    EXPECT_EQ(levelScene->GetFogDensity(), 0.5f);
    EXPECT_EQ(levelScene->GetStartingCamera(), entity);
}

TEST_F(GeExportContextTest, LightsAndCamerasComeWithTheirTargets)
{
    // The light and the camera below share key 1 without getting in each other's way, and their
    // targets cannot be found as entities under it.
    RQXLight* spot = scene->CreateLight(true, QXLightDesc::Spot, nullptr, 1);
    RQXLight* sun = scene->CreateLight(false, QXLightDesc::Directional, "Sun", 2);
    RQXCamera* camera = scene->CreateCamera(true, "Eye", 1);
    EXPECT_EQ(spot->GetLightKind(), QXLightDesc::Spot);
    EXPECT_EQ(scene->FindLight(1), spot);
    EXPECT_EQ(scene->FindCamera(1), camera);
    EXPECT_EQ(scene->FindEntity(1), nullptr);
    ASSERT_TRUE(spot->GetAimTarget() && camera->GetAimTarget());
    // The light was given no name, so the target's name is built from the default, "Light".
    EXPECT_STREQ(spot->GetAimTarget()->GetName(), "Light_Target");
    EXPECT_STREQ(camera->GetAimTarget()->GetName(), "Eye_Target");
    EXPECT_EQ(ListObjects(),
              (std::vector<QXObject*>{spot->GetAimTarget(), spot, sun, camera->GetAimTarget(), camera}));
}

TEST_F(GeExportContextTest, LevelsTintTheirLights)
{
    RQXLight* light = scene->CreateLight(false, QXLightDesc::Point, "Lamp", 0);
    light->SetLightColour({0.5f, 1.0f, 1.0f, 1.0f});
    light->SetPower(0.5f);
    scene->GetEnvironment().lightTint = {0.5f, 0.25f, 1.0f, 1.0f};
    scene->GetEnvironment().lightLevel = 2.0f;
    ListObjects(false, true);
    // The tint is multiplied into each component: 0.5 * 0.5 = 0.25, 1 * 0.25 = 0.25 and 1 * 1 = 1.
    // The power becomes 0.5 * 2 = 1.
    EXPECT_EQ(light->GetLightColour(), (JxColor{0.25f, 0.25f, 1.0f, 1.0f}));
    EXPECT_EQ(light->GetPower(), 1.0f);
    EXPECT_EQ(light->GetAttenuationConstant(), 1.0f) << "would make the light darker";
}

TEST_F(GeExportContextTest, SetsAttributesFromText)
{
    const auto set = [&](QXBeObject* object, const char* name, const char* value, const char* type) {
        return scene->SetObjectAttribute(object, name, value, type, "Export");
    };
    RQX3dEntity* entity = scene->CreateEntity("entity", 0);
    // A failed call must not leave a half-made attribute behind, or the next line could not create
    // it with the right type.
    EXPECT_FALSE(set(entity, "Mass", "2.5", "no such type"));
    ASSERT_TRUE(set(entity, "Mass", "2.5", "Float"));
    ASSERT_TRUE(set(entity, "Mass", "4", "ignored: the attribute exists"));

    QXAttributeManager* attributes = context->GetAttributeManager();
    const int type = attributes->GetAttributeTypeByName("Mass");
    EXPECT_EQ(attributes->GetAttributeCategory(type), attributes->GetCategoryIndex("Export"));
    float value = 0.0f;
    static_cast<QXParameter*>(entity->GetAttributeParameter(type))->CopyValueOut(&value);
    // The second successful call replaced 2.5 although its type text names no type.
    EXPECT_EQ(value, 4.0f);

    EXPECT_FALSE(set(scene->CreateGroup("group", 0), "Mass", "1", "Float")) << "only 3D entities have it";
}

TEST_F(GeExportContextTest, MakesParametersForEffects)
{
    RQX3dEntity* entity = scene->CreateEntity("entity", 0);
    // With 0 as the class, the object alone is enough. Without an object, the class has to be
    // given, as in the next call.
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

TEST_F(GeExportContextTest, MakesMeshesFromDescriptions)
{
    auto* skin = Create<QXMaterial>(QXClassIds::Material);
    auto* dirt = Create<QXMaterial>(QXClassIds::Material);
    GeMeshDesc description;
    // The points form a unit square: 0 at (0, 0), 1 at (1, 0), 2 at (0, 1) and 3 at (1, 1).
    // Colours and coordinates are derived from the position, so every vertex can be checked
    // against its point later.
    for (int i = 0; i < 4; ++i) {
        const float x = static_cast<float>(i & 1), y = static_cast<float>(i >> 1);
        description.points.PushBack({x, y, 0.0f});
        description.colors.PushBack({x, y, 0.0f, 1.0f});
        description.AddUV(x, y, 0);
        description.AddUV(2 * x, 2 * y, 1);
        description.AddUV({x, y, 5.0f, 6.0f}, 2);
    }
    description.AddFace(0, 1, 3, skin);
    description.AddFace(0, 3, 2, nullptr);
    description.AddMaterialChannel(dirt);
    // The argument is how many numbers each vertex gets. Neither 0 nor 5 is possible, and a
    // refused call must not add a channel, as the count of two below confirms.
    EXPECT_FALSE(description.AddExtendedChannel(0));
    EXPECT_FALSE(description.AddExtendedChannel(5));
    ASSERT_TRUE(description.AddExtendedChannel(3));
    description.AddBlendShapeName("Smile");
    GeBlendShape smile;
    GeBlendShapeDelta delta;
    delta.face = 1;
    // Corner 1 of face 1 is point 3, because that face was added as 0, 3, 2. The base position
    // expected below is therefore (1, 1, 0).
    delta.positions[1] = {0, 0, 1};
    smile.deltas.PushBack(delta);
    description.AddBlendShape(smile);
    // Comes after all the data has been added, since it works out the vertices from the points,
    // faces and coordinates.
    ASSERT_TRUE(description.BuildVertices());

    const int node = 0;
    QXMesh* mesh = scene->CreateMesh(&description, "Box_Mesh", GeKeyOf(&node), true);
    ASSERT_EQ(mesh->GetVertexCount(), 4);
    ASSERT_EQ(mesh->GetFaceCount(), 2);
    for (int i = 0; i < 4; ++i) {
        // Vertices need not be in the order of the points, so each one is traced back through its
        // point index.
        const JxVec3& point = description.points[description.vertices[i].pointIndex];
        JxVec3 position;
        JxVec3 normal;
        float u = 0.0f, v = 0.0f, dirtU = 0.0f, dirtV = 0.0f;
        float numbers[3] = {};
        mesh->GetVertexPosition(i, position);
        mesh->GetVertexNormal(i, normal);
        mesh->GetVertexUV(i, u, v);
        // Channel 0 takes the second set of coordinates, which is twice the first.
        mesh->GetVertexUV(i, dirtU, dirtV, 0);
        mesh->GetChannelVertexData(i, 1, numbers);
        EXPECT_EQ(position, point);
        EXPECT_EQ(std::abs(normal.z), 1.0f) << "built, for want of normals in the description";
        EXPECT_EQ(mesh->GetVertexColor(i), JxColorToArgb({point.x, point.y, 0.0f, 1.0f}));
        EXPECT_EQ(JxVec2(u, v), JxVec2(point.x, point.y));
        EXPECT_EQ(JxVec2(dirtU, dirtV), JxVec2(2 * point.x, 2 * point.y));
        // The extended channel takes the third set and keeps three of its four numbers, so the 6
        // is dropped.
        EXPECT_EQ(JxVec3(numbers[0], numbers[1], numbers[2]), JxVec3(point.x, point.y, 5.0f));
    }
    EXPECT_EQ(mesh->GetFaceMaterial(0), skin);
    EXPECT_EQ(mesh->GetFaceMaterial(1), nullptr);
    ASSERT_EQ(mesh->GetChannelCount(), 2);
    EXPECT_EQ(mesh->GetChannelMaterial(0), dirt);
    EXPECT_EQ(mesh->GetChannelSourceBlend(0), QXBlendFactor::SourceAlpha);
    EXPECT_EQ(mesh->GetChannelDestBlend(0), QXBlendFactor::InverseSourceAlpha);

    QXBlendShapeData shapes;
    mesh->GetBlendShapes(shapes);
    // Only the vertex that the shape moves is stored, not all four.
    ASSERT_EQ(shapes.baseVertices.Count(), 1);
    EXPECT_EQ(shapes.baseVertices[0].vertex, shapes.targets[0].deltas[0].vertex);
    EXPECT_EQ(shapes.baseVertices[0].position, (JxVec3{1, 1, 0}));

    GeMeshDesc* kept = scene->FindMeshDesc(GeKeyOf(&node));
    ASSERT_NE(kept, nullptr);
    // Enough further meshes to make a growing container move its elements, which would leave the
    // earlier pointer dangling.
    for (int i = 0; i < 20; ++i)
        scene->CreateMesh(&description, nullptr, 0, true);
    EXPECT_EQ(scene->FindMeshDesc(GeKeyOf(mesh)), kept) << "others leave it where it is";
    EXPECT_EQ(kept->vertices.Count(), 4);
    // Deleting the mesh must also drop its description, which could be found by the mesh's own
    // address as well as by the node's key.
    scene->DeleteObject(mesh);
    EXPECT_EQ(scene->FindMeshDesc(GeKeyOf(mesh)), nullptr);
}

TEST_F(GeExportContextTest, MeshesKeepTheNormalsOfTheirDescription)
{
    // Has length 1 and leans away from the z axis, so it cannot be mistaken for the normal built
    // from the flat triangle, which is z up or down.
    const JxVec3 slanted{0.6f, 0.0f, 0.8f};
    const auto firstNormal = [&](int normalCount, bool unlit, bool expand) {
        GeMeshDesc description(unlit);
        for (const JxVec3& point : {JxVec3{0, 0, 0}, JxVec3{1, 0, 0}, JxVec3{0, 1, 0}})
            description.points.PushBack(point);
        description.AddFace(0, 1, 2, nullptr);
        for (int i = 0; i < normalCount; ++i)
            description.normals.PushBack(slanted);
        description.BuildVertices(expand);
        QXMesh* mesh = scene->CreateMesh(&description, nullptr, 0, false);
        EXPECT_EQ(mesh->GetLitMode(), unlit ? QXLitMode::Prelit : QXLitMode::Lit);
        JxVec3 normal;
        mesh->GetVertexNormal(0, normal);
        return normal;
    };
    EXPECT_EQ(firstNormal(3, false, true), slanted);
    EXPECT_EQ(firstNormal(3, false, false), slanted);
    EXPECT_EQ(std::abs(firstNormal(0, false, true).z), 1.0f);
    // Two normals for three points cannot be matched up, so they are ignored and new ones are
    // built.
    EXPECT_EQ(std::abs(firstNormal(2, false, true).z), 1.0f) << "too few count as none";
    EXPECT_EQ(firstNormal(0, true, true), JxVec3{}) << "unlit meshes need none";

    GeMeshDesc unbuilt;
    unbuilt.points.PushBack({});
    // Points without a face give no vertices. CreateMesh still returns a mesh for such a
    // description, and for none at all, but an empty one.
    EXPECT_FALSE(unbuilt.BuildVertices());
    EXPECT_EQ(scene->CreateMesh(&unbuilt, "empty", 0, true)->GetVertexCount(), 0);
    EXPECT_EQ(scene->CreateMesh(nullptr, "empty", 0, true)->GetVertexCount(), 0);
}
