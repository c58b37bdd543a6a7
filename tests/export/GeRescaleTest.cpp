/*
 * Scales whole scenes by one factor and checks that everything with a length grows exactly once
 * while directions and proportions stay. Each test builds a small scene through the fixture's
 * export context, calls RescaleScene and compares what it reads from the engine's objects
 * afterwards. Where the exact result is hard to write down, the test samples before and after a
 * rescale by 10 and multiplies the second value by 0.1, which must give the first again. The cases
 * run from nested entities, lights and cameras to curves, meshes, skins and animation keys.
 */
#include "Sources/objects/QXObjectIdList.h"
#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "animation/controllers/QXMorphController.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "entities/RQX3dEntity.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"
#include "entities/curves/RQXCurve.h"
#include "entities/curves/RQXCurvePoint.h"
#include "export/GeExportContext.h"
#include "export/GeMeshDesc.h"
#include "geometry/mesh/QXMesh.h"
#include "tests/support/RenderEngineTest.h"

namespace {
constexpr float InchesToMetres = 0.0254f;

class GeRescale : public RenderEngineTest
{
protected:
    // Compares with a tolerance of 1e-5 for each coordinate, because scaling back by 0.1 doesn't
    // restore floats exactly.
    static void ExpectNear(const JxVec3& value, const JxVec3& expected)
    {
        EXPECT_NEAR(value.x, expected.x, 1e-5f);
        EXPECT_NEAR(value.y, expected.y, 1e-5f);
        EXPECT_NEAR(value.z, expected.z, 1e-5f);
    }

    // The base class is complete before this member is initialized, so its context can be used
    // here.
    const std::unique_ptr<GeExportContext> scene = std::make_unique<GeExportContext>(context, true);
};
} // namespace

TEST_F(GeRescale, EverythingKeepsItsPlaceInTheWhole)
{
    RQX3dEntity* parent = scene->Create3dObject("parent", 1);
    RQX3dEntity* child = scene->Create3dObject("child", 2);
    parent->SetLocation({100, 0, 0});
    child->AttachToParent(parent);
    // The place is relative to the parent, so the child stands at (100, 10, 0) in the world. It
    // must arrive at (2.54, 0.254, 0); scaling it on its own and again through its parent would
    // make it too small.
    child->SetLocation({0, 10, 0}, parent);
    RQXLight* light = scene->CreateLight(false, 1, "light", 3);
    light->SetReach(1000);
    RQXCamera* camera = scene->CreateCamera(false, "camera", 4);
    camera->SetNearClip(10);
    camera->SetFarClip(2000);
    const QXScene* level = context->GetCurrentLevel()->GetLevelScene();
    scene->GetEnvironment().startingCamera = camera;
    scene->GetEnvironment().fogEnd = 500;
    QXObjectIdList list;
    scene->FillSaveList(&list, false, true);

    EXPECT_EQ(scene->RescaleScene(InchesToMetres), 4);
    ExpectNear(parent->GetWorldTransform().GetRow(3), {2.54f, 0, 0});
    ExpectNear(child->GetWorldTransform().GetRow(3), {2.54f, 0.254f, 0});
    EXPECT_NEAR(light->GetReach(), 25.4f, 1e-4f);
    EXPECT_NEAR(camera->GetNearClip(), 0.254f, 1e-5f);
    EXPECT_NEAR(camera->GetFarClip(), 50.8f, 1e-4f);
    // The fog was set in the scene's environment but is read from the level: 500 * 0.0254 = 12.7.
    EXPECT_NEAR(level->GetFogEnd(), 12.7f, 1e-4f);
}

TEST_F(GeRescale, WhatHangsOnSomethingVanishedKeepsItsOwnSize)
{
    RQX3dEntity* vanished = scene->Create3dObject("vanished", 1);
    RQX3dEntity* child = scene->Create3dObject("child", 2);
    child->AttachToParent(vanished);
    JxMat4 place = vanished->GetWorldTransform();
    // Without its three axes the parent's matrix has no inverse, so the child's place in the world
    // can't be worked out by way of the parent.
    for (int row = 0; row < 3; ++row)
        place.SetRow(row, {});
    vanished->SetWorldTransform(place);
    place = JxMat4();
    place.SetRow(3, {0, 10, 0});
    // Set after the parent has collapsed, so that the child has axes of full length below a parent
    // that has none.
    child->SetWorldTransform(place);

    scene->RescaleScene(InchesToMetres);
    // The axes keep their length of 1, and only the distance shrinks: 10 * 0.0254 = 0.254.
    ExpectNear(child->GetWorldTransform().GetRow(0), {1, 0, 0});
    ExpectNear(child->GetWorldTransform().GetRow(3), {0, 0.254f, 0});
}

TEST_F(GeRescale, CurvesKeepTheirBends)
{
    RQXCurve* curve = scene->CreateCurve("curve", 1);
    const JxVec3 in{0, -3, 0};
    const JxVec3 out{0, 5, 0};
    for (const float x : {0.0f, 4.0f}) {
        RQXCurvePoint* point = scene->CreateCurvePoint(curve, nullptr, 0);
        point->SetLocation({x, 0, 0});
        point->SetAutoTangents(false);
        // Tangents are lengths too. If only the points grew, x would still fit afterwards but the
        // bend in y would be too flat.
        point->WriteTangents(&in, &out);
    }
    JxVec3 before;
    JxVec3 after;
    curve->EvaluateAt(0.25f, &before);
    scene->RescaleScene(10);
    curve->EvaluateAt(0.25f, &after);
    // On a straight curve the comparison below would say nothing about the tangents.
    EXPECT_NE(before.y, 0.0f);
    ExpectNear(after * 0.1f, before);
}

TEST_F(GeRescale, MeshesAndTheirShapesGrow)
{
    GeMeshDesc description;
    for (const JxVec3& point : {JxVec3{0, 0, 0}, JxVec3{0, 4, 0}, JxVec3{2, 0, 0}})
        description.points.PushBack(point);
    description.AddFace(0, 1, 2, nullptr);
    description.BuildVertices();
    QXMesh* mesh = scene->CreateMesh(&description, "mesh", 1, false);
    QXBlendShapeData shapes;
    shapes.names.PushBack("Smile");
    shapes.baseVertices.PushBack({1, {0, 4, 0}, {0, 0, 1}});
    shapes.targets.Resize(1);
    // A delta is an offset from the base vertex, so it grows by the same factor, from 6 to 60.
    shapes.targets[0].deltas.PushBack({1, {0, 0, 6}, {0, 0, 0}});
    mesh->SetBlendShapes(shapes);

    EXPECT_EQ(scene->RescaleScene(10), 1);
    JxVec3 position;
    mesh->GetVertexPosition(1, position);
    ExpectNear(position, {0, 40, 0});
    mesh->GetBlendShapes(shapes);
    ExpectNear(shapes.baseVertices[0].position, {0, 40, 0});
    ExpectNear(shapes.targets[0].deltas[0].position, {0, 0, 60});
    // Normals are directions and must not grow with the positions.
    ExpectNear(shapes.baseVertices[0].normal, {0, 0, 1});
}

TEST_F(GeRescale, BonesMoveTheSameVertices)
{
    const JxVec3 points[] = {{0, 0, 0}, {0, 4, 0}, {2, 0, 0}};
    GeMeshDesc description;
    for (const JxVec3& point : points)
        description.points.PushBack(point);
    description.AddFace(0, 1, 2, nullptr);
    description.BuildVertices();
    QXMesh* mesh = scene->CreateMesh(&description, "mesh", 1, false);
    RQX3dEntity* entity = scene->Create3dObject("entity", 1);
    entity->SetLocation({1, 0, 0});
    entity->SelectMesh(mesh);
    RQX3dEntity* bone = scene->Create3dObject("bone", 2);
    bone->SetLocation({5, 1, 0});

    QXSkin* skin = entity->MakeSkin();
    skin->StoreObjectBindMatrix(entity->GetWorldTransform());
    skin->ResizeBones(1);
    skin->FetchBoneRecord(0)->AttachBoneEntity(bone);
    // The bind matrix is taken before the bone turns. Taken afterwards it would already contain
    // the turn, and the skin would leave the vertices where they are.
    skin->FetchBoneRecord(0)->StoreBindMatrix(bone->GetWorldToLocal());
    skin->ResizeVertices(3);
    for (int i = 0; i < 3; ++i) {
        skin->FetchVertexRecord(i)->StoreInitialPosition(points[i]);
        skin->FetchVertexRecord(i)->ResizeInfluences(1);
        skin->FetchVertexRecord(i)->StoreWeight(0, 1.0f);
    }
    // Vertex 1 rests at (1, 4, 0) in the world, which is (-4, 3, 0) away from the bone, so the
    // turn really moves it.
    bone->RotateAround({0, 0, 1}, 1.0f);

    // Bones only move what is seen.
    FakeRenderContext view(*manager, context);
    context->SetMainRenderContext(&view);
    JxVec3 before;
    JxVec3 after;
    ASSERT_TRUE(entity->RefreshSkin());
    mesh->GetVertexPosition(1, before);
    EXPECT_NE(before, points[1]);
    EXPECT_EQ(scene->RescaleScene(10), 4);
    // The skin works out the vertices anew from its own initial positions and bind matrices. The
    // result only fits if these have grown together with the mesh and the entities.
    ASSERT_TRUE(entity->RefreshSkin());
    mesh->GetVertexPosition(1, after);
    ExpectNear(after * 0.1f, before);
    // The view is a local object, so the context has to let go of it before the test ends.
    context->SetMainRenderContext(nullptr);
}

TEST_F(GeRescale, MovingThingsTakeTheSameWay)
{
    RQX3dEntity* entity = scene->Create3dObject("entity", 1);
    QXObjectAnimation* animation = scene->CreateObjectAnimation(entity, "entity", 1);
    QXAnimController* controller = animation->MakeController(QXControllerType::BezierPosition);
    for (const float time : {0.0f, 10.0f, 20.0f}) {
        // The positions are 0, 100 and 400, so the speed changes on the way and the tangents
        // matter.
        QXBezierVectorKey key(time, {time * time, 0, 0});
        // The first half of the way has tangents of its own.
        if (time < 20.0f) {
            key.inMode = key.outMode = QXTangentMode::Custom;
            key.inTangent = {0, -3, 0};
            key.outTangent = {0, 5, 0};
        }
        controller->InsertKey(&key);
    }
    auto* morph = static_cast<QXMorphController*>(animation->MakeController(QXControllerType::Morph));
    morph->SetVertexCount(1);
    morph->FetchKey(morph->AddEmptyMorphKey(0, false))->GetPositions()[0] = {1, 2, 3};
    // Two animations now use the same controllers, whose keys must still grow only once.
    scene->CreateObjectAnimation(nullptr, "has the same keys", 0)->ShareControllers(animation);
    scene->CreateAnimation("animation");

    JxVec3 before[2];
    // Time 4 lies between two keys with custom tangents, time 14 between a custom one and one that
    // keeps its default mode.
    animation->SamplePosition(4, before[0]);
    animation->SamplePosition(14, before[1]);
    EXPECT_EQ(scene->RescaleScene(10), 2);
    JxVec3 after;
    animation->SamplePosition(4, after);
    ExpectNear(after * 0.1f, before[0]);
    animation->SamplePosition(14, after);
    ExpectNear(after * 0.1f, before[1]);
    // Scaling the shared keys once for each animation would give {100, 200, 300}.
    ExpectNear(morph->FetchKey(0)->GetPositions()[0], {10, 20, 30});
}
