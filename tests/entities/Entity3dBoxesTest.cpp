/*
 * Checks the boxes of 3D entities and what RebaseOnto does to their meshes. A box comes from the
 * mesh or is forced, can be asked for in the entity's own space or in the world, and can take in
 * the subtree. The tests change meshes, places and parents between queries, so a stale box would
 * show. Rebasing gives an entity the transform of another one and rewrites the mesh so that it
 * looks the same in the world.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectState.h"
#include "geometry/mesh/RQXMesh.h"
#include "tests/mathlib/RandomMath.h"
#include "tests/support/RenderEngineTest.h"

namespace {
class Entity3dBoxes : public RenderEngineTest
{
protected:
    /// With the vertices (0, 0, 0) and (1, 2, 3).
    QXMesh* CreateMesh()
    {
        QXMesh* mesh = Create<QXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(2);
        mesh->SetVertexPosition(1, {1.0f, 2.0f, 3.0f});
        return mesh;
    }
};

// The maximum comes first and the minimum second, as in the expected boxes below.
constexpr JxBox UnitBox{{1.0f, 1.0f, 1.0f}, {-1.0f, -1.0f, -1.0f}};

TEST_F(Entity3dBoxes, FollowTheMeshUnlessForced)
{
    RQX3dEntity* entity = CreateEntity();
    QXMesh* mesh = CreateMesh();
    entity->SelectMesh(mesh);
    entity->SetLocation({10.0f, 0.0f, 0.0f});
    EXPECT_EQ(entity->GetBox(true), (JxBox{{1.0f, 2.0f, 3.0f}, {}}));
    EXPECT_EQ(entity->GetBox(false), (JxBox{{11.0f, 2.0f, 3.0f}, {10.0f, 0.0f, 0.0f}}));
    // The entity is not told about the change and has to notice it at the next query.
    mesh->SetVertexPosition(1, {5.0f, 5.0f, 5.0f});
    EXPECT_EQ(entity->GetBox(true).max, (JxVec3{5.0f, 5.0f, 5.0f}));

    entity->ForceBox(&UnitBox, false);
    // The box was forced in world space, and the entity stands at x = 10, so its own maximum in x
    // is 1 - 10 = -9.
    EXPECT_EQ(entity->GetBox(true).max, (JxVec3{-9.0f, 1.0f, 1.0f}));
    entity->ForceBox(nullptr, false);
    EXPECT_EQ(entity->GetBox(true).max, (JxVec3{5.0f, 5.0f, 5.0f}));
}

TEST_F(Entity3dBoxes, EncloseTheSubtree)
{
    RQX3dEntity* top = CreateEntity();
    RQX3dEntity* middle = CreateEntity();
    RQX3dEntity* leaf = CreateEntity();
    middle->AttachToParent(top);
    leaf->AttachToParent(middle);
    leaf->SelectMesh(CreateMesh());
    leaf->SetLocation({10.0f, 0.0f, 0.0f});
    // The minimum is 10 and not 0, although top and middle stand at the origin without a shape.
    EXPECT_EQ(top->GetSubtreeBox(false), (JxBox{{11.0f, 2.0f, 3.0f}, {10.0f, 0.0f, 0.0f}}));

    // Changes anywhere below are seen, and entities without shape take no room.
    leaf->MoveBy({0.0f, 10.0f, 0.0f});
    EXPECT_EQ(top->GetSubtreeBox(false).max, (JxVec3{11.0f, 12.0f, 3.0f}));
    middle->ForceBox(&UnitBox, true);
    EXPECT_EQ(top->GetSubtreeBox(false).min, (JxVec3{-1.0f, -1.0f, -1.0f}));
    top->SetLocation({100.0f, 0.0f, 0.0f});
    // The whole subtree moves with top, so the box in the space of top stays the same.
    EXPECT_EQ(top->GetSubtreeBox(true).max, (JxVec3{11.0f, 12.0f, 3.0f}));
    QXMesh* const mesh = leaf->GetActiveMesh();
    // Saved before the vertices move, so that loading it is one more way to change the mesh: x
    // goes from 11 to 61 and back.
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(mesh, ~0u);
    mesh->TranslateVertices({50.0f, 0.0f, 0.0f});
    EXPECT_EQ(top->GetSubtreeBox(true).max, (JxVec3{61.0f, 12.0f, 3.0f}));
    QXLoadObjectState(mesh, state.get());
    EXPECT_EQ(top->GetSubtreeBox(true).max, (JxVec3{11.0f, 12.0f, 3.0f}));
    leaf->AttachToParent(nullptr);
    EXPECT_EQ(top->GetSubtreeBox(true).max, (JxVec3{1.0f, 1.0f, 1.0f}));
}

TEST_F(Entity3dBoxes, RadiusAndCentreTakeTheScaleAlong)
{
    RQX3dEntity* entity = CreateEntity();
    EXPECT_EQ(entity->GetBoundingRadius(), 0.0f);
    entity->ForceBox(&UnitBox, true);
    // The radius is half the edge of 2, not the distance to a corner, which would be about 1.73.
    EXPECT_EQ(entity->GetBoundingRadius(), 1.0f);
    QXMesh* mesh = CreateMesh();
    entity->SelectMesh(mesh);
    entity->BuildWorldTransform({10.0f, 0.0f, 0.0f}, {1.0f, 4.0f, 2.0f}, JxQuat());
    // The largest of the three scales counts, and the mesh takes precedence over the forced box.
    EXPECT_FLOAT_EQ(entity->GetBoundingRadius(), 4.0f * mesh->GetRadius());
    JxVec3 centre;
    EXPECT_TRUE(entity->GetCentre(centre));
    // The middle of the mesh, (0.5, 1, 1.5), is scaled to (0.5, 4, 3) and then moved by 10 in x.
    ExpectNear(centre, {10.5f, 4.0f, 3.0f}, 1e-5f);
}

TEST_F(Entity3dBoxes, RebasedMeshesStayWhereTheyAre)
{
    RandomMath random;
    const auto place = [&](RQX3dEntity* entity) {
        entity->BuildWorldTransform(random.Vec3(9.0f), {1.0f, 1.0f, 1.0f}, random.Rotation());
        return entity;
    };
    for (const bool withReference : {true, false}) {
        RQX3dEntity* entity = place(CreateEntity());
        const RQX3dEntity* reference = withReference ? place(CreateEntity()) : nullptr;
        QXMesh* mesh = CreateMesh();
        entity->SelectMesh(mesh);
        // Gives the vertex in world space, which must not change while both the transform and the
        // mesh do.
        const auto vertex = [&] {
            JxVec3 position;
            mesh->GetVertexPosition(1, position);
            entity->PointToFrame(position, position);
            return position;
        };
        const JxVec3 position = vertex();
        entity->RebaseOnto(reference);
        ExpectNear(vertex(), position, 1e-4f);
        EXPECT_EQ(entity->GetWorldTransform(), withReference ? reference->GetWorldTransform() : JxMat4());
        // From the identity on.
        entity->RebaseOnto(nullptr);
        reference = place(CreateEntity());
        entity->RebaseOnto(reference);
        ExpectNear(vertex(), position, 1e-4f);
        EXPECT_EQ(entity->GetWorldTransform(), reference->GetWorldTransform());
    }
}

TEST_F(Entity3dBoxes, RebasedMeshesShowTheSameSide)
{
    RQX3dEntity* entity = CreateEntity();
    RQX3dEntity* mirrored = CreateEntity();
    mirrored->SetScaling({-1.0f, 1.0f, 1.0f});
    QXMesh* mesh = CreateMesh();
    mesh->SetVertexCount(3);
    mesh->SetFaceCount(1);
    mesh->SetFaceVertexIndices(0, 0, 1, 2);
    mesh->SetVertexNormal(0, {1.0f, 0.0f, 0.0f});
    entity->SelectMesh(mesh);
    // The first pass mirrors the mesh, the second finds it mirrored already and must leave it
    // alone, and the last turns it back.
    for (const RQX3dEntity* reference : {mirrored, mirrored, static_cast<RQX3dEntity*>(nullptr)}) {
        entity->RebaseOnto(reference);
        const bool isTurned = reference != nullptr;
        EXPECT_EQ((entity->GetRenderFlags() & QX3dRenderFlags::Mirrored) != 0, isTurned);
        int corners[3];
        mesh->GetFaceVertexIndices(0, corners[0], corners[1], corners[2]);
        // Mirroring turns the faces round, so the corners 0, 1, 2 have to become 0, 2, 1 to show
        // the same side.
        EXPECT_EQ(corners[1], isTurned ? 2 : 1);
        JxVec3 normal;
        mesh->GetVertexNormal(0, normal);
        EXPECT_EQ(normal, (JxVec3{isTurned ? -1.0f : 1.0f, 0.0f, 0.0f}));
    }

    // The slope between x and y is flatter once x is stretched.
    entity->SetScaling({3.0f, 1.0f, 1.0f});
    mesh->SetVertexNormal(0, {0.6f, 0.8f, 0.0f});
    entity->RebaseOnto(nullptr);
    JxVec3 normal;
    mesh->GetVertexNormal(0, normal);
    // Normals take the inverse of the scale: 0.6 / 3 = 0.2 against 0.8 gives 0.25. Scaling them
    // like positions would give 2.25.
    EXPECT_NEAR(normal.x / normal.y, 0.25f, 1e-5f);
}
} // namespace
