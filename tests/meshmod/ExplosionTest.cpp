/*
 * Runs the Explode block frame by frame and checks which mesh the entity shows. At its start the
 * block puts a working mesh of loose faces in place of the entity's own mesh. Further runs move
 * the pieces on, and the own mesh comes back when the time is over, before a save or when the
 * block is destroyed. Mesh Morpher, which shows a working mesh too, is stacked with it in the
 * later tests.
 */
#include "Sources/managers/QXObjectManager.h"
#include "geometry/material/QXMaterial.h"
#include "tests/meshmod/MeshBehaviorsTest.h"

#include <cmath>
#include <utility>

namespace {
/// An entity with a square of two faces that share an edge.
class ExplosionTest : public MeshBehaviorsTest
{
protected:
    ExplosionTest()
    {
        mesh = AddMesh("mesh", {{-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}});
        mesh->SetFaceCount(2);
        mesh->SetFaceVertexIndices(0, 0, 1, 2);
        mesh->SetFaceVertexIndices(1, 0, 2, 3);
        // Frame counts below hang on this value: 60 * 16.7 = 1002 ms passes a limit of 1000, while
        // 59 * 16.7 = 985.3 does not.
        elapsedMilliseconds = 16.7f;
    }

    QXMesh* mesh;
};

TEST_F(ExplosionTest, FacesFlyApartUntilTheTimeIsOver)
{
    QXMaterial* material = Create<QXMaterial>(QXClassIds::Material);
    mesh->SetMeshMaterial(material);
    // Counted before the start, so that a working mesh left behind would show at the end.
    const int meshCount = context->CountObjectsOfClass(QXClassIds::Mesh);
    QXBehavior* explosion = Make("Explode", entity, {"1000", nullptr, "2", nullptr, "FALSE"});
    EXPECT_EQ(Run(explosion), 0);
    QXMesh* shown = entity->GetActiveMesh();
    EXPECT_NE(shown, mesh);
    EXPECT_EQ(shown->GetVertexCount(), 6);
    EXPECT_EQ(shown->GetFaceMaterial(0), material);
    // The start already uses up the time of one frame.
    int frames = 1;
    for (; explosion->GetOutput(1)->IsActive() && frames < 100; ++frames) {
        explosion->SignalOutput(1, false);
        Run(explosion, 1);
        EXPECT_FALSE(explosion->IsInputSignalled(1));
        if (frames == 40) {
            EXPECT_GT(shown->GetRadius(), mesh->GetRadius());
            JxVec3 edge[2];
            // Vertices 1 and 2 are still corners of the first face, from (1, -1, 0) to (1, 1, 0),
            // so their difference stays (0, 2, 0) however far it has flown.
            shown->GetVertexPosition(1, edge[0]);
            shown->GetVertexPosition(2, edge[1]);
            EXPECT_LT(JxLengthVec3(edge[1] - edge[0] - JxVec3{0, 2, 0}), 1e-4f); // faces keep their shape
        }
    }
    EXPECT_EQ(frames, 60);
    EXPECT_TRUE(explosion->GetOutput(0)->IsActive());
    EXPECT_EQ(entity->GetActiveMesh(), mesh);
    EXPECT_FALSE(entity->IsShown());
    ExpectAt(mesh, 0, {-1, -1, 0});
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Mesh), meshCount);
}

TEST_F(ExplosionTest, ANewStartBeginsWithTheWholeMesh)
{
    QXBehavior* explosion = Make("Explode", entity, {nullptr, nullptr, "0", "9,0,0"});
    Run(explosion);
    // The second start measures from the square again: the corner stands 0.9 * 1.414 = 1.27 to the
    // right of -1, without adding up both runs.
    EXPECT_EQ(Run(explosion), 0);
    ExpectAt(entity->GetActiveMesh(), 0, {-1 + 0.9f * std::sqrt(2.0f), -1, 0});
    context->NotifyAllBehaviors(QXBehaviorMessage::PreSave);
    EXPECT_EQ(entity->GetActiveMesh(), mesh);
    context->NotifyAllBehaviors(QXBehaviorMessage::PostSave);
    EXPECT_NE(entity->GetActiveMesh(), mesh);
    context->DestroyObject(explosion);
    EXPECT_EQ(entity->GetActiveMesh(), mesh);
}

TEST_F(ExplosionTest, GoesOnWhenAFileHasLostThePieces)
{
    QXBehavior* explosion = Make("Explode", entity, {"400"});
    Run(explosion);
    for (int frame = 2; frame <= 15; ++frame)
        Run(explosion, 1);
    // Brings about what such a file leaves: the own mesh is shown while the block is at 15 * 16.7
    // = 250.5 of its 400 ms.
    entity->SelectMesh(mesh);
    context->NotifyAllBehaviors(QXBehaviorMessage::Load);
    EXPECT_EQ(Run(explosion, 1), 0);
    EXPECT_GT(entity->GetActiveMesh()->GetRadius(), mesh->GetRadius());
    // The time goes on from there: run 23 ends at 384.1 ms, run 24 at 400.8 ms.
    for (int frame = 17; frame <= 24; ++frame) {
        EXPECT_FALSE(explosion->GetOutput(0)->IsActive());
        Run(explosion, 1);
    }
    EXPECT_TRUE(explosion->GetOutput(0)->IsActive());
}

TEST_F(ExplosionTest, CopiesWithMeshesOfTheirOwnAreWhole)
{
    QXBehavior* explosion = Make("Explode", entity);
    AddToScript(explosion);
    Run(explosion);
    QXDependencyOptions everything;
    everything.modeWord = QXDependencyOptions::AllOptions;
    // Includes the working mesh, so one more means that the copy got the own mesh alone.
    const int meshCount = context->CountObjectsOfClass(QXClassIds::Mesh);
    const auto* copy = static_cast<RQX3dEntity*>(context->CopyObject(entity, &everything));
    ASSERT_NE(copy->GetActiveMesh(), nullptr);
    EXPECT_EQ(copy->GetActiveMesh()->GetVertexCount(), mesh->GetVertexCount());
    EXPECT_NE(copy->GetActiveMesh(), mesh);
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Mesh), meshCount + 1);
}

TEST_F(ExplosionTest, PatchesFlyApartTooBeforeTheirFirstDrawing)
{
    RQXPatchMesh* patches = CreatePatch();
    patches->SetIterationCount(2);
    entity->SelectMesh(patches);
    EXPECT_EQ(Run(Make("Explode", entity)), 0);
    QXMesh* shown = entity->GetActiveMesh();
    FakeRenderContext view(*static_cast<RQXRenderManager*>(context->GetRenderManager()));
    EXPECT_TRUE(entity->Draw(&view, 0));
    ASSERT_GT(shown->GetFaceCount(), 1);
    EXPECT_EQ(shown->GetVertexCount(), 3 * shown->GetFaceCount());
}

TEST_F(ExplosionTest, FilesGetTheOwnMeshOfAMorphThatExplodes)
{
    QXBehavior* morph = Make("Mesh Morpher", entity, {"mesh", "mesh"});
    Run(morph);
    // First the explosion lies over the morph, then the restarted morph over the explosion; a save
    // has to get past both.
    for (QXBehavior* last : {Make("Explode", entity), morph}) {
        Run(last);
        QXMesh* shown = entity->GetActiveMesh();
        context->NotifyAllBehaviors(QXBehaviorMessage::PreSave);
        EXPECT_EQ(entity->GetActiveMesh(), mesh);
        context->NotifyAllBehaviors(QXBehaviorMessage::PostSave);
        EXPECT_EQ(entity->GetActiveMesh(), shown);
    }
}

TEST_F(ExplosionTest, FilesGetAnOwnMeshThatIsNotListed)
{
    entity->DetachMesh(mesh);
    entity->SelectMesh(mesh, false);
    // Made before the morph but started after it, so the order of making is not the order in which
    // the meshes were replaced.
    QXBehavior* explosion = Make("Explode", entity);
    Run(Make("Mesh Morpher", entity, {"mesh", "mesh"}));
    Run(explosion);
    context->NotifyAllBehaviors(QXBehaviorMessage::PreSave);
    EXPECT_EQ(entity->GetActiveMesh(), mesh);
}

TEST_F(ExplosionTest, BlocksThatEndTogetherLeaveTheOwnMesh)
{
    for (const auto& [newestFirst, deferred] :
         {std::pair(true, false), std::pair(false, false), std::pair(false, true)}) {
        SCOPED_TRACE(testing::Message() << newestFirst << deferred);
        JxArray<QXObjectId> blocks;
        for (int i = 0; i < 3; ++i) {
            QXBehavior* morph = Make("Mesh Morpher", entity, {"mesh", "mesh"});
            Run(morph);
            // Whichever block ends first, none may hand back the working mesh of another that is
            // ending too.
            blocks.Insert(newestFirst ? 0 : i, morph->GetId());
        }
        context->SetDeferredDeletion(deferred);
        context->DestroyObjects(blocks.begin(), blocks.Count(), QXDeletionFlags::Silent);
        // Deferred deletions are carried out here.
        context->GetObjectManager()->EndFrame();
        EXPECT_EQ(entity->GetActiveMesh(), mesh);
        EXPECT_EQ(entity->MeshCount(), 1) << "the entity hears that the working meshes end";
    }
}
} // namespace
