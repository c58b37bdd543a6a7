/*
 * Tests two behaviours that displace the vertices of a mesh, one by noise and one by a wave that
 * advances with each run. Both are run directly and the mesh is read back without drawing. The
 * noise is checked for repeatable, gradual results, the wave against a cosine computed here.
 */
#include "Sources/managers/QXObjectManager.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/scenes/QXScene.h"
#include "meshmod/BehaviorAccess.h"
#include "tests/meshmod/MeshBehaviorsTest.h"

#include <cmath>

namespace {
using WaveDeformationTest = MeshBehaviorsTest;

TEST_F(WaveDeformationTest, NoiseIsSmoothAndRepeatable)
{
    QXMesh* mesh = AddMesh("mesh", {{0.5f, -0.5f, 99.5f}, {0.2f, 0.3f, -5000.2f}, {0.2001f, 0.3f, -5000.2f}});
    QXBehavior* noise = Make("Noise", entity, {"0", "1", "0.1,0.1,0"});
    EXPECT_EQ(Run(noise), 0);
    ExpectAt(mesh, 0, {0.5f, -0.5f, 99.5f}); // on the points of the noise's grid
    JxVec3 moved;
    JxVec3 neighbour;
    mesh->GetVertexPosition(1, moved);
    mesh->GetVertexPosition(2, neighbour);
    EXPECT_NE(moved.x, 0.2f);
    // The strength along z is 0, so z must come back exactly, while x may move by less than its
    // 0.1.
    EXPECT_EQ(moved.z, -5000.2f);
    EXPECT_LT(std::fabs(moved.x - 0.2f), 0.1f);
    EXPECT_LT(JxLengthVec3(moved - neighbour), 0.001f);

    // The run moved the vertex, so it goes back to its start before the same result can be
    // expected again.
    mesh->SetVertexPosition(1, {0.2f, 0.3f, -5000.2f});
    Run(noise);
    ExpectAt(mesh, 1, moved);

    // In older files the seed is a whole number.
    QXBehavior* old = Make("Noise", entity, {nullptr, "1", "0.1,0.1,0"});
    auto* seed = Create<QXParameter>(QXClassIds::Parameter);
    seed->ChangeTypeByGuid(QXParameterTypes::Integer);
    seed->ParseValueText("100");
    ConnectInput(old->FetchInputParam(0), QXParameterTypes::Integer, seed);
    mesh->SetVertexPosition(0, {0.5f, 0.5f, 0.5f});
    Run(old);
    ExpectAt(mesh, 0, {0.5f, 0.5f, 0.5f}); // 100 hundredths lie on the grid
}

TEST_F(WaveDeformationTest, WavesRunWithTime)
{
    QXMesh* mesh = AddMesh("mesh", {{1, 1, 0}});
    QXScene* scene = level->GetLevelScene();
    context->GetObjectManager()->StoreSceneEntryFlags(mesh, QXSceneEntryFlags::CaptureStateNow);
    scene->InsertObject(mesh, true);
    // Half a second at speed 2 advances the phase by 1 a run, hence the whole steps below. The
    // last is 7 less a full turn, about 0.72.
    elapsedMilliseconds = 500;
    for (const bool backwards : {false, true}) {
        SCOPED_TRACE(backwards);
        QXBehavior* wave = Make("Sine Deform", entity, {"1,0,1", "0.5", backwards ? "-2" : "2"});
        for (const float phase : {0.0f, 1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f, 7.0f - 6.2831855f}) {
            EXPECT_EQ(Run(wave), 0);
            // The phase is used before it advances, so the first run shows 0. Offsets count from x
            // = 1 and not from where the last run left the vertex: phase 1 gives 1 + cos(2) * 0.5,
            // about 0.79.
            ExpectAt(mesh, 0, {1 + std::cos((backwards ? -phase : phase) + 1) * 0.5f, 1, 0});
        }
        // The time doesn't grow, or it would lose its fractions.
        EXPECT_LT(ReadValue<float>(wave->FetchLocalParam(0)), 3.2f);
        wave->InvokeCallback(QXBehaviorMessage::Reset);
        Run(wave);
        ExpectAt(mesh, 0, {1 + std::cos(1.0f) * 0.5f, 1, 0});
    }
}
} // namespace
