/*
 * Builds a wall of four triangles whose materials may carry a second layer, has the export scene
 * split it, and checks which faces, vertices and attached data end up in which piece. MakeMesh
 * turns a description into a mesh and shows it on an entity; a test then adds what it needs, such
 * as shapes, morph keys, a skin or groups, before SplitMeshesByMultilayerMaterial runs. The mesh
 * and its entity live on as the first piece, and the other pieces hang below the entity as
 * children. Vertices carry their old number in their coordinates, so that a renumbered one can be
 * traced back.
 */
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "animation/controllers/QXMorphController.h"
#include "behavior/scenes/QXGroup.h"
#include "entities/RenderClasses.h"
#include "entities/characters/RQXBodyPart.h"
#include "entities/characters/RQXCharacter.h"
#include "export/GeExportContext.h"
#include "export/GeMaterialDesc.h"
#include "export/GeMeshDesc.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "tests/support/EngineTest.h"

#include <vector>

/// Four triangles in a row, each with corners that nobody shares: wood, stone, a plain material and wood
/// again.
class GeMeshSplit : public EngineTest
{
protected:
    GeMeshSplit()
    {
        // The scene is built on the context that MakeContext provides and creates its objects
        // there, so this order has to stay.
        RQXRegisterRenderClasses();
        MakeContext();
        scene = std::make_unique<GeExportContext>(context, true);
        for (const char* name : {"wood", "stone", "plain", "dirt", "moss", "unused"})
            materials.push_back(scene->CreateMaterial(&description, name, materials.size() + 1));
    }
    /// The mesh with the given material over the first ones, and an entity that shows it.
    void MakeMesh(const std::vector<int>& layers)
    {
        GeMeshDesc wall;
        wall.layerChannels = 1;
        for (int i = 0; i < 12; ++i) {
            // The same number goes into the position and into the second UV set: vertex 7 lies at
            // x = 7 and has v = 7 in set 1, but v = 0 in set 0.
            wall.points.PushBack({static_cast<float>(i), 0, 0});
            wall.AddUV(0, 0, 0);
            wall.AddUV(0, static_cast<float>(i), 1);
        }
        for (int i = 0; i < 4; ++i) {
            // The four faces get materials 0, 1, 2 and 0. The layers are looked up by material and
            // not by face: with {3, 4}, faces 0 and 3 get dirt on top, face 1 gets moss, and face
            // 2 stays bare because 2 is past the end.
            const auto material = static_cast<std::size_t>(i % 3);
            GeTextureLayers over;
            over.base = materials[0];
            if (material < layers.size())
                over.AddStage(materials[static_cast<std::size_t>(layers[material])], true, false);
            wall.AddFace(3 * i, 3 * i + 1, 3 * i + 2, materials[material],
                         over.stages.IsEmpty() ? +GeFace::NoLayers : wall.AddLayers(over));
        }
        wall.BuildVertices();
        mesh = scene->CreateMesh(&wall, "Wall_Mesh", 1, true);
        entity = scene->Create3dObject("Wall", 1);
        entity->SelectMesh(mesh);
    }

    const GeMaterialDesc description;
    // Can't be initialized here, as the context only exists once the constructor's body has run.
    std::unique_ptr<GeExportContext> scene;
    std::vector<QXMaterial*> materials;
    QXMesh* mesh = nullptr;
    RQX3dEntity* entity = nullptr;
};

TEST_F(GeMeshSplit, LayersLieOnTheirFacesAlone)
{
    MakeMesh({3, 3, 3});
    EXPECT_EQ(scene->SplitMeshesByMultilayerMaterial(), 1) << "all faces have the same layer";
    EXPECT_EQ(entity->ChildCount(), 0);

    MakeMesh({3});
    // The mesh of the first call is still there and counts as one. The new one falls into the two
    // faces with dirt and the two without.
    EXPECT_EQ(scene->SplitMeshesByMultilayerMaterial(), 1 + 2);
    EXPECT_EQ(mesh->GetFaceCount(), 2);
    ASSERT_EQ(mesh->GetChannelCount(), 1);
    EXPECT_EQ(mesh->GetChannelMaterial(0), materials[3]);
    EXPECT_EQ(mesh->GetChannelSourceBlend(0), QXBlendFactor::SourceAlpha);
    EXPECT_FALSE(mesh->IsChannelLit(0));
    ASSERT_EQ(entity->ChildCount(), 1);
    EXPECT_EQ(entity->ChildAt(0)->GetActiveMesh()->GetFaceCount(), 2);
    EXPECT_EQ(entity->ChildAt(0)->GetActiveMesh()->GetChannelCount(), 0);
    EXPECT_EQ(context->FindObjectByName("unused", QXClassIds::Material), nullptr);
    // Dirt is no face's own material, so being a layer has to be enough to keep it.
    EXPECT_EQ(context->FindObjectByName("dirt", QXClassIds::Material), materials[3]);
}

TEST_F(GeMeshSplit, EachLayeredMaterialGetsItsPiece)
{
    MakeMesh({3, 4});
    QXBlendShapeData shapes;
    shapes.names.PushBack("up");
    // Vertex 4 belongs to the stone face and vertex 9 to the second wooden one, so a single shape
    // has to be divided between two pieces, and the third piece gets nothing of it.
    shapes.baseVertices.PushBack({4, {4, 0, 0}, {}});
    shapes.baseVertices.PushBack({9, {9, 0, 0}, {}});
    QXBlendShapeTarget target;
    target.deltas = shapes.baseVertices;
    shapes.targets.PushBack(target);
    // The mesh is taken off and selected again, so that the entity meets it with its shapes in
    // place before a weight is set.
    entity->SelectMesh(nullptr);
    mesh->SetBlendShapes(shapes);
    entity->SelectMesh(mesh);
    entity->SetShapeWeight(0, 0.5f);
    QXObjectAnimation* animation = scene->CreateObjectAnimation(entity, "Wall", 1);
    animation->InsertPositionKey(0, {1, 2, 3});
    auto* morph = static_cast<QXMorphController*>(animation->MakeController(QXControllerType::Morph));
    morph->SetVertexCount(12);
    QXMorphKey key(0, 12, false);
    // The morph key moves each vertex to a height equal to its number, which shows later whether
    // the keys were renumbered in step with the mesh.
    for (int i = 0; i < 12; ++i)
        key.GetPositions()[i] = {0, static_cast<float>(i), 0};
    morph->InsertMorphKey(&key, false);
    entity->SetVisibility(0);
    EXPECT_EQ(scene->SplitMeshesByMultilayerMaterial(), 3);

    ASSERT_EQ(entity->ChildCount(), 2);
    RQX3dEntity* child = entity->ChildAt(0);
    EXPECT_STREQ(child->GetName(), "Wall_SM1");
    EXPECT_FALSE(child->IsShown());
    EXPECT_EQ(child->GetShapeWeight(0), 0.5f);
    QXMesh* piece = child->GetActiveMesh();
    EXPECT_STREQ(piece->GetName(), "Wall_Mesh_SM1");

    // What the second face had, under new numbers; the two others of wood, which stay together; and the plain
    // one.
    const struct
    {
        QXMesh* mesh;
        QXObjectAnimation* animation;
        QXMaterial* layer;
        // Old vertex numbers in their new order: in {3, 4, 5}, the new vertex 1 was number 4.
        std::vector<int> vertices;
        // New numbers of the vertices that the shape moves: the old 4 is now 1 in its piece, and
        // the old 9 is 3 in {0, 1, 2, 9, 10, 11}.
        std::vector<int> shaped;
    } parts[] = {
        {piece, child->AnimationAt(0), materials[4], {3, 4, 5}, {1}},
        {mesh, animation, materials[3], {0, 1, 2, 9, 10, 11}, {3}},
        {entity->ChildAt(1)->GetActiveMesh(), entity->ChildAt(1)->AnimationAt(0), nullptr, {6, 7, 8}, {}}};
    for (const auto& part : parts) {
        SCOPED_TRACE(part.mesh->GetName());
        ASSERT_EQ(part.mesh->GetVertexCount(), static_cast<int>(part.vertices.size()));
        EXPECT_EQ(part.mesh->GetFaceCount(), part.mesh->GetVertexCount() / 3);
        ASSERT_EQ(part.mesh->GetChannelCount(), part.layer ? 1 : 0);
        // For the plain piece this expects null, since it has no channel 0.
        EXPECT_EQ(part.mesh->GetChannelMaterial(0), part.layer);
        QXMorphController* morphs = part.animation->FetchMorphController();
        ASSERT_EQ(morphs->GetKeyCount(), 1);
        for (std::size_t i = 0; i < part.vertices.size(); ++i) {
            JxVec3 position;
            part.mesh->GetVertexPosition(static_cast<int>(i), position);
            EXPECT_EQ(position.x, part.vertices[i]);
            EXPECT_EQ(morphs->FetchKey(0)->GetPositions()[i].y, part.vertices[i]);
            JxVec2 uv;
            part.mesh->GetVertexUV(static_cast<int>(i), uv.x, uv.y, 0);
            // A piece with a layer shows the coordinates of UV set 1 here, which count up with the
            // old vertices; without a layer they stay 0.
            EXPECT_EQ(uv.y, part.layer ? part.vertices[i] : 0);
        }
        QXBlendShapeData left;
        part.mesh->GetBlendShapes(left);
        // The target stays even where no vertex is left to move, so a shape has the same index in
        // each piece.
        ASSERT_EQ(left.targets.Count(), 1);
        ASSERT_EQ(left.targets[0].deltas.Count(), static_cast<int>(part.shaped.size()));
        for (int i = 0; i < left.targets[0].deltas.Count(); ++i)
            EXPECT_EQ(left.targets[0].deltas[i].vertex, part.shaped[static_cast<std::size_t>(i)]);
    }
    EXPECT_TRUE(animation->HasPosition());
}

TEST_F(GeMeshSplit, PiecesMoveAsTheWholeDid)
{
    MakeMesh({3, 4});
    const QXFloatKey up(0, 0.75f);
    scene->CreateObjectAnimation(entity, "Wall", 1)
        ->MakeController(QXControllerType::LinearFloat, "up")
        ->InsertKey(&up);
    QXSkin* skin = entity->MakeSkin();
    skin->SetMatrixMode(QXSkinMatrixMode::View);
    skin->ResizeBones(1);
    skin->FetchBoneRecord(0)->StoreReservedWord(7);
    skin->ResizeVertices(12);
    for (const int vertex : {3, 4})
        skin->FetchVertexRecord(vertex)->ResizeInfluences(1);
    skin->FetchVertexRecord(4)->StoreBone(0, 900); // stands for none
    EXPECT_EQ(scene->SplitMeshesByMultilayerMaterial(), 3);

    RQX3dEntity* child = entity->ChildAt(0);
    float weight = 0.0f;
    child->AnimationAt(0)->FetchNamedController(0)->SampleAt(0, &weight);
    EXPECT_EQ(weight, 0.75f);
    QXSkin* part = child->GetSkinData();
    EXPECT_EQ(part->QueryMatrixMode(), QXSkinMatrixMode::View);
    ASSERT_EQ(part->CountBones(), 1);
    EXPECT_EQ(part->FetchBoneRecord(0)->FetchReservedWord(), 7u);
    EXPECT_EQ(part->FetchVertexRecord(0)->FetchBone(0), 0);
    // The old vertex 4 named bone 900, though there is only bone 0. In the piece this becomes 1,
    // the number of bones, which still names none of them.
    EXPECT_EQ(part->FetchVertexRecord(1)->FetchBone(0), 1);
}

TEST_F(GeMeshSplit, GroupsHoldAllPieces)
{
    MakeMesh({3, 4});
    QXGroup* before = scene->CreateGroup("Walls", 1);
    // This group knows the entity before the split, so the split itself has to add the two pieces.
    scene->AddToGroup(*before, *entity);
    scene->SplitMeshesByMultilayerMaterial();
    QXGroup* after = scene->CreateGroup("Selection", 2);
    // Here the pieces exist already, and adding the entity alone has to bring them along.
    scene->AddToGroup(*after, *entity);
    for (QXGroup* group : {before, after}) {
        ASSERT_EQ(group->GetObjectCount(), 3);
        EXPECT_EQ(group->GetObject(0), entity);
        EXPECT_EQ(group->GetObject(1), entity->ChildAt(0));
    }
    // A deleted piece must not get into groups filled later, which leaves the entity and its
    // second piece.
    scene->DeleteObject(entity->ChildAt(0));
    QXGroup* left = scene->CreateGroup("Rest", 3);
    scene->AddToGroup(*left, *entity);
    EXPECT_EQ(left->GetObjectCount(), 2);
}

TEST_F(GeMeshSplit, PiecesOfBodyPartsJoinTheCharacter)
{
    MakeMesh({3, 4});
    RQX3dEntity* body = scene->CreateBodyPart("Body", 2);
    // Only the body part is to show the mesh, so that the pieces become its children and not those
    // of the plain entity.
    entity->SelectMesh(nullptr);
    body->SelectMesh(mesh);
    const RQXCharacter* character = scene->CreateCharacter("Golem");
    EXPECT_EQ(scene->SplitMeshesByMultilayerMaterial(), 3);
    ASSERT_EQ(character->PartCount(), 3);
    EXPECT_STREQ(character->PartAt(1)->GetName(), "Body_SM1");
    EXPECT_EQ(character->PartAt(1)->GetParentEntity(), body);
    EXPECT_EQ(character->GetRootPart(), body);
}
