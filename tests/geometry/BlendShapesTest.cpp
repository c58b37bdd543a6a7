/*
 * Applies blend shapes to a small mesh and checks the one vertex they move, along with its normal
 * and tangent. The fixture gives the mesh two shapes and selects it on an entity; Apply then
 * passes one weight for each shape, and the tests read the mesh's arrays. Where the entity has a
 * skin that fits the mesh, the result goes into the skin's initial positions instead.
 */
#include "animation/QXSkin.h"
#include "entities/RQX3dEntity.h"
#include "tests/geometry/MeshTest.h"

namespace {

struct OpenMesh : RQXMesh
{
    // Naming the member through the derived class gives access to it, yet the pointer has the base
    // class's type, so it works on any RQXMesh without a cast.
    static const JxArray<JxVec3>& TangentsOf(const RQXMesh& mesh) { return mesh.*&OpenMesh::tangents; }
};

/// A square whose second corner two shapes move, one of them in two steps.
class BlendShapesTest : public MeshTest
{
protected:
    BlendShapesTest()
    {
        shapes.names.PushBack("far");
        shapes.names.PushBack("up");
        shapes.baseVertices.PushBack({1, {1, 0, 0}, {0, 0, 1}});
        shapes.targets.Resize(3);
        // Far reaches its first target at weight 0.5 and its second at 1; up has a single target
        // at 1.
        shapes.targets[0] = {{}, 0, 0.5f, 2, -2};
        shapes.targets[1] = {{}, 0, 1, 2, -1};
        shapes.targets[2] = {{}, 1, 1, 1, -1};
        shapes.targets[0].deltas.PushBack({1, {1, 0, 0}, {}});
        shapes.targets[1].deltas.PushBack({1, {4, 0, 0}, {}});
        shapes.targets[2].deltas.PushBack({1, {0, 0, 2}, {1, 0, 0}});
        mesh->SetVertexPosition(0, {0, 0, 0});
        mesh->SetVertexPosition(1, {1, 0, 0});
        mesh->SetVertexPosition(2, {0, 1, 0});
        mesh->SetVertexPosition(3, {1, 1, 0});
        mesh->BuildNormals();
        mesh->SetBlendShapes(shapes);
        entity->SelectMesh(mesh);
    }

    // The weights have to stand in the order of the shapes' names.
    void Apply(float far, float up)
    {
        JxArray<float> weights;
        weights.PushBack(far);
        weights.PushBack(up);
        mesh->ApplyBlendShapes(*entity, nullptr, weights);
    }

    JxVec3 Position() const { return mesh->GetPositionArray()[1]; }

    QXBlendShapeData shapes;
    RQXMesh* mesh = static_cast<RQXMesh*>(CreateWaves(1, 1));
    RQX3dEntity* entity = Create<RQX3dEntity>(QXClassIds::Entity3d, "entity");
};

TEST_F(BlendShapesTest, WeightsLeadFromShapeToShape)
{
    struct Case
    {
        float far;
        float up;
        JxVec3 position;
    };
    // Between two targets the offsets are blended: 0.75 is halfway from offset 1 to offset 4, so x
    // = 1 + 2.5 = 3.5. At 0.25 half of the first offset counts, which gives 1.5.
    for (const Case& pose :
         {Case{0.25f, 0, {1.5f, 0, 0}}, Case{0.5f, 0, {2, 0, 0}}, Case{0.75f, 0, {3.5f, 0, 0}},
          Case{1, 1, {5, 0, 2}}, Case{0, 0.5f, {1, 0, 1}}, Case{0, 0, {1, 0, 0}}}) {
        Apply(pose.far, pose.up);
        EXPECT_EQ(Position(), pose.position) << pose.far << " " << pose.up;
    }
    EXPECT_EQ(mesh->GetNormalArray()[1], JxVec3(0, 0, 1));

    Apply(1, 1);
    mesh->ApplyBlendShapes(*entity, nullptr, {}); // not one for each shape
    // A list of the wrong length changes nothing, so the pose from before stays.
    EXPECT_EQ(Position(), JxVec3(5, 0, 2));
}

TEST_F(BlendShapesTest, ChunksMayNameVerticesThatAreNotThere)
{
    // The mesh has only vertices 0 to 3 and there are only two weights. The entries that don't fit
    // are passed over, and the valid first target still moves x from 1 to 2.
    shapes.baseVertices.PushBack({77, {}, {}});
    shapes.targets[0].deltas.PushBack({-5, {}, {}});
    shapes.targets[1].weightIndex = 9;
    mesh->SetBlendShapes(shapes);
    mesh->SetMeshFlags(mesh->GetMeshFlags() | QXMeshFlags::KeepsTangents);
    Apply(0.5f, 0);
    EXPECT_EQ(Position(), JxVec3(2, 0, 0));
}

TEST_F(BlendShapesTest, TangentsTurnWithTheShape)
{
    mesh->SetMeshFlags(mesh->GetMeshFlags() | QXMeshFlags::KeepsTangents);
    const JxVec3 rest = OpenMesh::TangentsOf(*mesh)[1];
    Apply(0, 1);
    const JxVec3 moved = OpenMesh::TangentsOf(*mesh)[1];
    EXPECT_NE(moved, rest);
    Apply(0, 0.5f);
    // Half the weight gives the plain mean of both tangents.
    EXPECT_LT(JxLengthVec3(OpenMesh::TangentsOf(*mesh)[1] - (rest + moved) * 0.5f), 1e-6f);
}

TEST_F(BlendShapesTest, NormalsStandUprightOnStretchedShapes)
{
    entity->SetScaling({3, 1, 1});
    entity->RebaseOnto(nullptr);
    Apply(0, 1); // whose slope was one of 45 degrees
    const JxVec3 normal = mesh->GetNormalArray()[1];
    // The shape's normal is (1, 0, 1). Stretching x by 3 flattens the slope, so the normal's x is
    // divided by 3; the ratio leaves its length out.
    EXPECT_NEAR(normal.x / normal.z, 1 / 3.0f, 1e-5f);
}

TEST_F(BlendShapesTest, SkinsMoveOnFromTheShape)
{
    QXSkin& skin = *entity->MakeSkin();
    skin.ResizeBones(1);
    skin.ResizeVertices(4);
    Apply(1, 0);
    EXPECT_EQ(*skin.FetchVertexRecord(1)->FetchInitialPosition(), JxVec3(5, 0, 0));
    EXPECT_EQ(Position(), JxVec3(1, 0, 0)) << "the skin writes it";

    // With five records for four vertices the skin is passed over, and the shape goes straight
    // into the mesh.
    skin.ResizeVertices(5); // doesn't fit
    Apply(1, 0);
    EXPECT_EQ(Position(), JxVec3(5, 0, 0));
}

} // namespace
