/*
 * Two morphing blocks are tried here. Multi Mesh Morpher writes a weighted mix into the entity's
 * active mesh, and into the initial positions of its skin. Mesh Morpher shows a working copy
 * between a start and an end mesh in place of the entity's own, so most of its tests ask when the
 * own mesh comes back: when the target changes, before saving, and when the block is destroyed.
 */
#include "Sources/files/QXFile.h"
#include "animation/QXSkin.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "tests/meshmod/MeshBehaviorsTest.h"
#include "tests/support/TempFolder.h"

namespace {
using MeshMorphersTest = MeshBehaviorsTest;

TEST_F(MeshMorphersTest, PositionsAreMixed)
{
    QXMesh* mesh = AddMesh("mesh", {{}, {7, 7, 7}});
    AddMesh("a", {{4, 0, 0}, {0, 0, 0}});
    AddMesh("b", {{0, 4, 0}, {0, 0, 0}});
    AddMesh("short", {{0, 4, 0}});
    // The skin has a record for the first vertex alone, although the mesh has two.
    entity->MakeSkin()->ResizeVertices(1);

    // Coefficients are divided by their sum: (4,0,0) * 1 + (0,4,0) * 3 over 4 gives (1,3,0).
    QXBehavior* mix = Make("Multi Mesh Morpher", entity, {"a", "1", "b", "3"});
    EXPECT_EQ(Run(mix), 0);
    ExpectAt(mesh, 0, {1, 3, 0});
    EXPECT_EQ(*entity->GetSkinData()->FetchVertexRecord(0)->FetchInitialPosition(), (JxVec3{1, 3, 0}));

    // Local parameter 2 makes the mix relative: the first mesh is the neutral shape and the others
    // add their difference from it. (4,0,0) + 3 * (-4,4,0) gives (-8,12,0).
    mix->FetchLocalParam(2)->ParseValueText("TRUE");
    Run(mix);
    ExpectAt(mesh, 0, {-8, 12, 0});

    // The target may be mixed in itself.
    mesh->SetVertexPosition(0, {8, 0, 0});
    // Reading the target while writing it must not disturb the mix: (0,4,0) and the old (8,0,0) in
    // equal parts give (4,2,0).
    EXPECT_EQ(RunNew("Multi Mesh Morpher", entity, {"b", "1", "mesh", "1"}), 0);
    ExpectAt(mesh, 0, {4, 2, 0});

    // Vertices that one of the meshes doesn't have stay.
    mesh->SetVertexPosition(1, {7, 7, 7});
    EXPECT_EQ(RunNew("Multi Mesh Morpher", entity, {"a", "1", "short", "1"}), 0);
    ExpectAt(mesh, 0, {2, 2, 0});
    ExpectAt(mesh, 1, {7, 7, 7});
    // Without any mesh named there is nothing to mix, and the block returns an error code.
    mix = Make("Multi Mesh Morpher", entity);
    EXPECT_EQ(Run(mix), 0xA008);
}

TEST_F(MeshMorphersTest, SkinsTakeTheLightOfAMixedShapeAtAnyTime)
{
    AddMesh("flat", {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
    AddMesh("upright", {{0, 0, 0}, {1, 0, 0}, {0, 0, 1}});
    FakeRenderContext view(*static_cast<RQXRenderManager*>(context->GetRenderManager()));
    RQX3dEntity* bone = CreateEntity();
    JxVec3 normals[2];
    // The same mix is made once on a skin that was never drawn and once on one drawn before.
    // Drawing may leave data behind in the skin, and the light of the new shape must not depend on
    // that.
    for (const bool wasDrawn : {false, true}) {
        QXMesh* mesh = AddMesh("mesh", {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
        mesh->SetFaceCount(1);
        mesh->SetFaceVertexIndices(0, 0, 1, 2);
        mesh->BuildNormals();
        entity->SelectMesh(mesh);
        QXSkin* skin = entity->MakeSkin();
        skin->ResizeBones(1);
        skin->FetchBoneRecord(0)->AttachBoneEntity(bone);
        skin->ResizeVertices(3);
        for (int i = 0; i < 3; ++i) {
            skin->FetchVertexRecord(i)->ResizeInfluences(1);
            skin->FetchVertexRecord(i)->StoreWeight(0, 1.0f);
            JxVec3 position;
            mesh->GetVertexPosition(i, position);
            skin->FetchVertexRecord(i)->StoreInitialPosition(position);
        }
        if (wasDrawn)
            entity->Draw(&view, 0);
        // With weight 0 for the flat shape and 1 for the upright one, vertex 2 moves from (0,1,0)
        // to (0,0,1).
        RunNew("Multi Mesh Morpher", entity, {"flat", "0", "upright", "1"});
        entity->Draw(&view, 0);
        ExpectAt(mesh, 2, {0, 0, 1});
        mesh->GetVertexNormal(0, normals[wasDrawn]);
    }
    // The upright triangle lies in the xz plane, so its normal points along y; the flat one had
    // none of that. A zero here would mean that the old normals were kept.
    EXPECT_NE(normals[0].y, 0.0f);
    EXPECT_EQ(normals[0], normals[1]);
}

TEST_F(MeshMorphersTest, SettingsChooseTheInputsOfAMix)
{
    QXBehavior* mix = Make("Multi Mesh Morpher", entity);
    // Local parameter 0 holds the number of meshes and 2 the relative mode. The inputs are rebuilt
    // in the SettingsEdition callback, not when the texts are parsed.
    const auto edit = [&](const char* meshCount, const char* relative) {
        mix->FetchLocalParam(0)->ParseValueText(meshCount);
        mix->FetchLocalParam(2)->ParseValueText(relative);
        mix->InvokeCallback(QXBehaviorMessage::SettingsEdition);
    };
    // Four meshes with a coefficient each make eight inputs. In relative mode the first is called
    // Neutral, and its coefficient at index 1 carries the InputMark flag.
    edit("4", "TRUE");
    ASSERT_EQ(mix->CountInputParams(), 8);
    EXPECT_STREQ(mix->FetchInputParam(0)->GetName(), "Neutral");
    EXPECT_TRUE(mix->FetchInputParam(1)->HasObjectFlags(QXParameterFlags::InputMark));
    EXPECT_STREQ(mix->FetchInputParam(6)->GetName(), "Mesh 4");
    EXPECT_STREQ(mix->FetchInputParam(7)->GetName(), "Coef 4");
    EXPECT_EQ(mix->FetchInputParam(7)->GetTypeGuid(), QXParameterTypes::Float);

    // Huge counts are cut to 1000 meshes, which is 2000 inputs; below, -1 is raised to two meshes,
    // which is four.
    edit("2000000000", "TRUE");
    EXPECT_EQ(mix->CountInputParams(), 2000);
    edit("4", "TRUE");

    // The identifier is kept instead of the pointer, because the surplus input is destroyed and
    // its pointer could no longer be used.
    const QXObjectId surplus = mix->FetchInputParam(7)->GetId();
    edit("-1", "FALSE");
    EXPECT_EQ(mix->CountInputParams(), 4);
    EXPECT_EQ(context->GetObject(surplus), nullptr);
    EXPECT_STREQ(mix->FetchInputParam(0)->GetName(), "Mesh 1");
    EXPECT_FALSE(mix->FetchInputParam(1)->HasObjectFlags(QXParameterFlags::InputMark));
}

TEST_F(MeshMorphersTest, ACopyMovesBetweenTwoMeshes)
{
    QXMesh* own = AddMesh("own", {{}});
    QXMesh* start = AddMesh("start", {{1, 0, 0}, {}});
    AddMesh("end", {{0, 0, 3}, {}});
    AddMesh("other", {{}});
    // Three refusals in turn: no start, no end, and an end with one vertex where the start has
    // two. The console text gathers the three messages in that order.
    EXPECT_EQ(RunNew("Mesh Morpher", entity), 0xA008);
    EXPECT_EQ(RunNew("Mesh Morpher", entity, {"start"}), 0xA008);
    EXPECT_EQ(RunNew("Mesh Morpher", entity, {"start", "other"}), 0xA008);
    EXPECT_EQ(console, "You must provide a starting mesh\nYou must provide an ending mesh\n"
                       "Starting mesh and Ending Mesh must have the same vertices number\n");

    start->SetVertexNormal(0, {1, 0, 0});
    // Counted before the block exists, so that the working copy has to be gone again at the end.
    const int before = context->CountObjectsOfClass(QXClassIds::Mesh);
    QXBehavior* morpher = Make("Mesh Morpher", entity, {"start", "end", "50", "TRUE"});
    EXPECT_EQ(Run(morpher), 0);
    QXMesh* shown = entity->GetActiveMesh();
    EXPECT_STREQ(shown->GetName(), "start_Morpher");
    // A progress of 50 is halfway: between (1,0,0) and (0,0,3) lies (0.5,0,1.5). The start mesh
    // itself must not move.
    ExpectAt(shown, 0, {0.5f, 0, 1.5f});
    ExpectAt(start, 0, {1, 0, 0});
    JxVec3 normal;
    shown->GetVertexNormal(0, normal);
    EXPECT_EQ(normal, (JxVec3{1, 0, 0}));
    Run(morpher);
    // A second run reuses the working copy instead of making another.
    EXPECT_EQ(entity->GetActiveMesh(), shown);

    // Files get the entity's own mesh, also those that are never completed.
    const TempFolder folder;
    // BeginSave puts the own mesh back, and giving up the file without completing it has to bring
    // the working copy back to the entity.
    std::unique_ptr<QXSceneFile> file = context->CreateSceneFile();
    EXPECT_EQ(file->BeginSave(folder.File("a.zko").c_str(), ~0u), 0);
    EXPECT_EQ(entity->GetActiveMesh(), own);
    file.reset();
    EXPECT_EQ(entity->GetActiveMesh(), shown);

    context->DestroyObject(morpher);
    EXPECT_EQ(entity->GetActiveMesh(), own);
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Mesh), before);
}

TEST_F(MeshMorphersTest, WhoeverShowsTheWorkingMeshGetsItsOwnBack)
{
    QXMesh* own = AddMesh("own", {{}});
    QXBlendShapeData shapes;
    shapes.names.PushBack("smile");
    shapes.names.PushBack("smile");
    own->SetBlendShapes(shapes);
    // The start mesh has its shapes in another order: frown, smile, smile, against smile, smile in
    // the own mesh.
    shapes.names.Insert(0, "frown");
    AddMesh("start", {{}})->SetBlendShapes(shapes);
    // The mesh was selected before it had shapes, so it is selected anew before a weight is set.
    entity->SelectMesh(nullptr);
    entity->SelectMesh(own);
    entity->SetShapeWeight(1, 0.5f);
    auto* second = Create<RQX3dEntity>(QXClassIds::Object3d, "second");
    auto* other = Create<QXMesh>(QXClassIds::Mesh, "other");
    second->SelectMesh(other);
    const int meshCount = context->CountObjectsOfClass(QXClassIds::Mesh);

    // One block works on two entities in turn.
    QXBehavior* morpher = Make("Mesh Morpher", level, {"start", "start"});
    auto* target = Create<QXParameter>(QXClassIds::Parameter);
    Aim(morpher, target, "Entity");
    Run(morpher);
    EXPECT_NE(entity->GetActiveMesh(), own);
    // Weights follow the name and, among equal names, the order. The second smile is number 1 in
    // the own mesh and 2 in the start mesh; going back below, it must be 1 again.
    EXPECT_EQ(entity->GetShapeWeight(2), 0.5f);
    // The block now works on the second entity, which obliges it to give the first one its own
    // mesh back.
    target->ParseValueText("second");
    Run(morpher);
    EXPECT_EQ(entity->GetActiveMesh(), own);
    EXPECT_EQ(entity->GetShapeWeight(1), 0.5f);

    // The copy is made while its source shows the working mesh and so shows it too, though the
    // block never ran on it. PreSave must still find the mesh that belongs to it.
    auto* third = static_cast<RQX3dEntity*>(context->CopyObject(second));
    EXPECT_NE(third->GetActiveMesh(), other);
    context->NotifyAllBehaviors(QXBehaviorMessage::PreSave);
    EXPECT_EQ(third->GetActiveMesh(), other);
    context->NotifyAllBehaviors(QXBehaviorMessage::PostSave);

    third = static_cast<RQX3dEntity*>(context->CopyObject(second));
    EXPECT_NE(third->GetActiveMesh(), other);
    // The entity that the block worked on goes first, so the block has to repair the copy without
    // it.
    context->DestroyObject(second);
    context->DestroyObject(morpher);
    EXPECT_EQ(third->GetActiveMesh(), other);
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Mesh), meshCount);
}

TEST_F(MeshMorphersTest, CopiesTakeNoMorphFromTheirSource)
{
    QXMesh* own = AddMesh("own", {{}});
    auto* controller = Create<QXBeObject>(QXClassIds::BeObject);
    // One script belongs to the morphed entity itself, the other to an object that merely names
    // the entity as its target. Copying either must leave the picture of the source alone.
    for (QXBeObject* owner : {static_cast<QXBeObject*>(entity), controller}) {
        // The script names the target.
        QXBehavior* morpher = Make("Mesh Morpher", owner, {"own", "own"});
        auto* target = Create<QXParameterLocal>(QXClassIds::ParameterLocal);
        Aim(morpher, target, "Entity");
        // The target lives in the script, so a copy of the entity brings a script with a target of
        // its own.
        AddToScript(morpher)->AppendLocalParameter(target);
        Run(morpher);
        const QXMesh* shown = entity->GetActiveMesh();
        const auto* copy = static_cast<QXBeObject*>(context->CopyObject(owner));
        EXPECT_EQ(entity->GetActiveMesh(), shown);
        if (owner != entity)
            continue;
        const auto* copiedEntity = static_cast<const RQX3dEntity*>(copy);
        EXPECT_EQ(copiedEntity->GetActiveMesh(), own);
        // Running the copied block changes the copied entity, while the source keeps showing what
        // it showed.
        Run(copy->GetScript(0)->GetGraph()->subBehaviors[0]);
        EXPECT_EQ(entity->GetActiveMesh(), shown);
        EXPECT_NE(copiedEntity->GetActiveMesh(), own);
    }
}

TEST_F(MeshMorphersTest, SavingKeepsAMeshThatWasChosenAfterwards)
{
    QXMesh* own = AddMesh("own", {{}});
    AddMesh("start", {{}});
    QXBehavior* morpher = Make("Mesh Morpher", entity, {"start", "start"});
    const auto save = [&] {
        context->NotifyAllBehaviors(QXBehaviorMessage::PreSave);
        context->NotifyAllBehaviors(QXBehaviorMessage::PostSave);
    };
    // Saving before the first run has nothing to swap and must not change the mesh.
    save();
    EXPECT_EQ(entity->GetActiveMesh(), own);
    Run(morpher);
    // Someone else chose a mesh after the morph. PostSave must not put the working copy over that
    // choice, but the next run may show it again.
    entity->SelectMesh(own);
    save();
    EXPECT_EQ(entity->GetActiveMesh(), own);
    Run(morpher);
    EXPECT_NE(entity->GetActiveMesh(), own);
}
} // namespace
