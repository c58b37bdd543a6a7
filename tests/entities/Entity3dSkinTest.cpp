/*
 * Checks how the skin of an entity is saved, loaded, copied and dropped. The fixture builds a mesh
 * of two vertices and a skin that fits it, and the tests send them through chunks in memory or
 * through scene files. Skin and mesh share one duty, the vertex positions: preparing a save marks
 * the mesh to leave them out when the skin writes them, and that mark has to go again in time.
 * Loading must give either a usable skin or none.
 */
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObjectState.h"
#include "animation/QXSkin.h"
#include "geometry/mesh/RQXMesh.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <bit>

namespace {
constexpr std::uint32_t WholeState = ~0u;
// Serves both as the save flag that asks for the skin and as the identifier of its section in the
// chunk.
constexpr std::uint32_t SkinSection = 0x200000;

class Entity3dSkin : public RenderEngineTest
{
protected:
    // Vertex i follows bone i alone with weight 1. Bone 0 has an entity and bone 1 has none, so
    // both cases pass through each save.
    Entity3dSkin() : entity(CreateEntity()), bone(CreateEntity())
    {
        mesh = Create<QXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(2);
        entity->SelectMesh(mesh);
        QXSkin* skin = entity->MakeSkin();
        skin->ResizeBones(2);
        skin->FetchBoneRecord(0)->AttachBoneEntity(bone);
        skin->FetchBoneRecord(0)->StoreReservedWord(9);
        // As many as the mesh has vertices. Only a skin that fits in this way can stand in for the
        // positions of the mesh.
        skin->ResizeVertices(2);
        skin->ResizeNormals(2);
        for (int i = 0; i < 2; ++i) {
            QXSkinVertexData* vertex = skin->FetchVertexRecord(i);
            vertex->StoreInitialPosition({1.0f, 2.0f, static_cast<float>(i)});
            vertex->ResizeInfluences(1);
            vertex->StoreBone(0, i);
            vertex->StoreWeight(0, 1.0f);
            skin->StoreNormal(i, {0.0f, 1.0f, 0.0f});
        }
        skin->SetMatrixMode(QXSkinMatrixMode::World);
    }

    // The flag says that the positions are left out, so they are saved while it is clear.
    bool SavesPositions() { return (mesh->GetMeshFlags() & QXMeshFlags::PositionsNotSaved) == 0; }

    // Goes only through the start of a save. The file ends with this method and is never
    // completed, so the mesh keeps the mark that the entity gave it.
    void PrepareSave(std::uint32_t flags)
    {
        QXSceneFile file(context);
        ASSERT_EQ(file.BeginSave(folder.File("scene.zko").c_str(), flags), 0);
        entity->PrepareSave(&file, flags);
    }

    TempFolder folder;
    RQX3dEntity* entity;
    RQX3dEntity* bone;
    QXMesh* mesh;
};

TEST_F(Entity3dSkin, ComesBackFromItsChunk)
{
    const std::unique_ptr<QXChunk> chunk = QXSaveObjectState(entity, WholeState);
    RQX3dEntity* loaded = CreateEntity();
    EXPECT_EQ(loaded->LoadState(chunk.get(), nullptr), 0);
    QXSkin* skin = loaded->GetSkinData();
    ASSERT_NE(skin, nullptr);
    ASSERT_EQ(skin->CountBones(), 2);
    // Loading into the same context finds the bone by its identity, so it is the same entity and
    // not a copy.
    EXPECT_EQ(skin->FetchBoneRecord(0)->FetchBoneEntity(), bone);
    EXPECT_EQ(skin->FetchBoneRecord(0)->FetchReservedWord(), 9u);
    EXPECT_EQ(skin->FetchBoneRecord(1)->FetchBoneEntity(), nullptr);
    ASSERT_EQ(skin->CountVertices(), 2);
    EXPECT_EQ(*skin->FetchVertexRecord(1)->FetchInitialPosition(), (JxVec3{1.0f, 2.0f, 1.0f}));
    EXPECT_EQ(skin->FetchVertexRecord(1)->FetchBone(0), 1);
    EXPECT_EQ(skin->FetchVertexRecord(1)->FetchWeight(0), 1.0f);
    EXPECT_EQ(skin->CountNormals(), 2);
    EXPECT_EQ(skin->QueryMatrixMode(), QXSkinMatrixMode::World);
}

TEST_F(Entity3dSkin, DamagedChunksLeaveNoHalfSkin)
{
    const std::unique_ptr<QXChunk> whole = QXSaveObjectState(entity, WholeState);
    const std::vector<std::uint32_t> words = SectionOf(*whole, SkinSection);
    struct Case
    {
        std::size_t word; ///< of the section
        std::uint32_t value;
        QXResult result;
    };
    // Offsets in words: the number of bones is word 16, the two bones fill words 17 to 52, and the
    // number of vertices is word 16 + 1 + 2 + 34 = 53. The influences of the first vertex are
    // counted in word 54, and its first bone is word 59.
    constexpr std::size_t vertexCount = 16 + 1 + 2 + 2 * 17;
    constexpr std::size_t firstBone = vertexCount + 1 + 1 + 3 + 1;
    const Case cases[] = {
        {16, ~0u, -22},              // bones
        {vertexCount, 1000000, -22}, // vertices
        {vertexCount + 1, ~0u, -22}, // influences
        {firstBone, ~0u, 0},         // a bone that doesn't exist
    };
    for (const Case& damage : cases) {
        const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Entity3d);
        chunk->BeginWriting();
        chunk->SetObjectVersion(10);
        chunk->BeginSection(SkinSection);
        // Writes the sound section again with a single word exchanged, so the result depends on
        // that word alone.
        for (std::size_t i = 0; i < words.size(); ++i)
            chunk->PutDword(i == damage.word ? damage.value : words[i]);
        chunk->Finish();
        RQX3dEntity* loaded = CreateEntity();
        EXPECT_EQ(loaded->LoadState(chunk.get(), nullptr), damage.result) << "word " << damage.word;
        if (damage.result != 0) {
            // An impossible count fails the load, and the entity must not be left with a partly
            // filled skin.
            EXPECT_EQ(loaded->GetSkinData(), nullptr);
        } else {
            // The number of bones stands for none.
            EXPECT_EQ(loaded->GetSkinData()->FetchVertexRecord(0)->FetchBone(0), 2);
        }
    }
}

TEST_F(Entity3dSkin, MeshesSaveTheirPositionsUnlessTheSkinDoes)
{
    PrepareSave(WholeState);
    EXPECT_FALSE(SavesPositions());
    // The file was given up; other states of the mesh have no skin beside them.
    constexpr JxVec3 place{3.0f, 4.0f, 5.0f};
    mesh->SetVertexPosition(0, place);
    // The mark from the prepared file is still on the mesh, yet a state saved for the mesh alone
    // must contain the positions. Setting them to zero in between proves that they come from the
    // state.
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(mesh, WholeState);
    mesh->SetVertexPosition(0, JxZeroVec3);
    EXPECT_EQ(QXLoadObjectState(mesh, state.get()), 0);
    JxVec3 position;
    mesh->GetVertexPosition(0, position);
    EXPECT_EQ(position, place);
    PrepareSave(WholeState);
    // The first call sets the mark, the second saves without the skin and has to take it back.
    PrepareSave(WholeState & ~SkinSection);
    EXPECT_TRUE(SavesPositions());

    PrepareSave(WholeState);
    // Without a skin nothing else would write the positions, so dropping it clears the mark as
    // well.
    entity->DropSkin();
    EXPECT_TRUE(SavesPositions());

    // One vertex in the skin against two in the mesh: such a skin cannot replace the positions.
    entity->MakeSkin()->ResizeVertices(1);
    PrepareSave(WholeState);
    EXPECT_TRUE(SavesPositions());
}

TEST_F(Entity3dSkin, MeshesAreWholeAgainAfterAFile)
{
    ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {entity}), 0);
    // A completed save leaves no mark behind on the mesh in use.
    EXPECT_TRUE(SavesPositions());
    QXMesh* loaded = nullptr;
    for (QXObject* object : SceneFileReader(folder.File("scene.zko")).LoadInto(*context)) {
        if (object->ClassId() == QXClassIds::Mesh)
            loaded = static_cast<QXMesh*>(object);
    }
    ASSERT_NE(loaded, nullptr);
    EXPECT_EQ(loaded->GetMeshFlags() & QXMeshFlags::PositionsNotSaved, 0u);
    JxVec3 position;
    loaded->GetVertexPosition(0, position);
    // The fixture gives positions only to the skin. These are the initial ones of its vertex 0,
    // handed to the mesh on loading.
    EXPECT_EQ(position, (JxVec3{1.0f, 2.0f, 0.0f}));
}

TEST_F(Entity3dSkin, GoesWhenAFileBringsMeshesWithoutOne)
{
    constexpr std::uint32_t placement = 0x100000, meshes = 0x4000;
    RQX3dEntity* const plain = CreateEntity();
    QXSceneFile file(context);
    // The chunk comes with a file but has no meshes in it, so it says nothing about the skin and
    // the skin stays.
    EXPECT_EQ(entity->LoadState(plain->SaveState(nullptr, placement).get(), &file), 0);
    EXPECT_EQ(entity->LoadState(plain->SaveState(nullptr, WholeState).get(), nullptr), 0); // from before it
    EXPECT_NE(entity->GetSkinData(), nullptr);
    // Only both together, a file and a chunk with meshes but no skin section, mean that there is
    // no skin.
    EXPECT_EQ(entity->LoadState(plain->SaveState(nullptr, placement | meshes).get(), &file), 0);
    EXPECT_EQ(entity->GetSkinData(), nullptr);
}

TEST_F(Entity3dSkin, ForgetsDeletedBonesAndFollowsCopies)
{
    RQX3dEntity* copy = static_cast<RQX3dEntity*>(context->CopyObject(entity));
    ASSERT_NE(copy->GetSkinData(), nullptr);
    // The copy owns a skin of its own, but its bone was not copied and so is shared. Deleting the
    // bone must therefore clear the link in both skins.
    EXPECT_NE(copy->GetSkinData(), entity->GetSkinData());
    EXPECT_EQ(copy->GetSkinData()->FetchBoneRecord(0)->FetchBoneEntity(), bone);
    context->DestroyObject(bone);
    EXPECT_EQ(entity->GetSkinData()->FetchBoneRecord(0)->FetchBoneEntity(), nullptr);
    EXPECT_EQ(copy->GetSkinData()->FetchBoneRecord(0)->FetchBoneEntity(), nullptr);
}
} // namespace
