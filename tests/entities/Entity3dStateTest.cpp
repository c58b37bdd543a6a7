/*
 * Checks that the state of an entity survives scene files, chunks in memory, older chunk layouts
 * and copying. Most tests build a small group of parent, child, meshes and animations, save or
 * copy it, and compare the result with the original. Others write chunks by hand, section by
 * section, to fix the layout or to offer wrong objects and counts. The last ones follow the links
 * to meshes, animations and scenes when these are deleted, detached or joined later.
 */
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObjectState.h"
#include "animation/RQXObjectAnimation.h"
#include "behavior/scenes/QXScene.h"
#include "geometry/mesh/RQXMesh.h"
#include "tests/mathlib/RandomMath.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <bit>

namespace {
using RenderFlags = QX3dRenderFlags;

constexpr std::uint32_t WholeState = ~0u;

// Gives the bits of the number, not its rounded value, so that floats can be compared with the raw
// words of a chunk.
constexpr std::uint32_t Word(float value)
{
    return std::bit_cast<std::uint32_t>(value);
}

class Entity3dState : public RenderEngineTest
{
protected:
    QXMesh* CreateMesh(const char* name = nullptr) { return Create<QXMesh>(QXClassIds::Mesh, name); }
    RQXObjectAnimation* CreateAnimation(const char* name = nullptr)
    {
        return Create<RQXObjectAnimation>(QXClassIds::ObjectAnimation, name);
    }

    // The mesh only names its shapes. Their weights are kept by the entity that uses it.
    QXMesh* CreateMeshWithShapes(std::initializer_list<const char*> names)
    {
        QXMesh* mesh = CreateMesh("Face");
        QXBlendShapeData shapes;
        for (const char* name : names)
            shapes.names.PushBack(name);
        mesh->SetBlendShapes(shapes);
        return mesh;
    }
};

TEST_F(Entity3dState, ComesBackFromASceneFileWithAllItHas)
{
    RQX3dEntity* parent = CreateEntity("Parent");
    parent->SetLocation({1.0f, 2.0f, 3.0f});
    // Created with another class than the parent, which lets the loop below pick it out of the
    // loaded objects.
    RQX3dEntity* child = Create<RQX3dEntity>(QXClassIds::Object3d, "Child");
    child->AttachToParent(parent);
    // The scale of -1 in x mirrors the child, and the parent at (1, 2, 3) makes its local matrix
    // differ from its world matrix. Both must come back exactly.
    child->SetWorldTransform(JxMat4::Compose({4.0f, 5.0f, 6.0f}, {-1.0f, 1.0f, 1.0f}, JxQuat()));
    child->ChangeRenderFlags(RenderFlags::Mirrored, 0);
    child->SetDrawOrder(-7);
    child->AttachMesh(CreateMesh("Body"));
    // Selecting also adds the mesh to the list, here at index 1 behind "Body". It has to come
    // before the weight is set, because the name "Frown" is looked up in the active mesh.
    child->SelectMesh(CreateMeshWithShapes({"Smile", "Frown"}));
    child->SetShapeWeightByName("Frown", 0.5f);
    child->AttachAnimation(CreateAnimation("Walk"));

    const TempFolder folder;
    QXSceneFile file(context);
    ASSERT_EQ(file.BeginSave(folder.File("scene.zko").c_str(), WholeState), 0);
    // Only the parent is named. The child, its meshes and its animation must get into the file
    // through it.
    file.AddObject(parent, WholeState);
    ASSERT_EQ(file.CompleteSave(), 0);
    RQX3dEntity* loaded = nullptr;
    for (QXObject* object : SceneFileReader(folder.File("scene.zko")).LoadInto(*context)) {
        if (object->ClassId() == QXClassIds::Object3d)
            loaded = static_cast<RQX3dEntity*>(object);
    }

    ASSERT_NE(loaded, nullptr);
    ASSERT_NE(loaded->GetParentEntity(), nullptr);
    // Loading makes new objects beside the old ones, and the child must point to the new parent.
    EXPECT_NE(loaded->GetParentEntity(), parent);
    EXPECT_EQ(loaded->GetWorldTransform(), child->GetWorldTransform());
    EXPECT_EQ(loaded->GetLocalTransform(), child->GetLocalTransform());
    EXPECT_NE(loaded->GetRenderFlags() & RenderFlags::Mirrored, 0u);
    EXPECT_EQ(loaded->GetDrawOrder(), -7);
    ASSERT_EQ(loaded->MeshCount(), 2);
    ASSERT_EQ(loaded->GetActiveMesh(), loaded->MeshAt(1));
    EXPECT_STREQ(loaded->GetActiveMesh()->GetName(), "Face");
    EXPECT_EQ(loaded->GetShapeWeightByName("Frown"), 0.5f);
    ASSERT_EQ(loaded->AnimationCount(), 1);
    EXPECT_STREQ(loaded->AnimationAt(0)->GetName(), "Walk");
}

TEST_F(Entity3dState, ChildrenKeepTheirOrderInFiles)
{
    // The scene names them in another order, and their parent last.
    auto* const scene = Create<QXScene>(QXClassIds::Scene);
    RQX3dEntity* const gun = CreateEntity("Gun");
    RQX3dEntity* const turret = CreateEntity("Turret");
    RQX3dEntity* const tank = CreateEntity("Tank");
    // This order, turret before gun, is the one that counts.
    for (RQX3dEntity* part : {turret, gun})
        part->AttachToParent(tank);
    for (RQX3dEntity* member : {gun, turret, tank})
        scene->InsertObject(member, false);
    const TempFolder folder;
    ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {scene}), 0);
    // A fresh context, so the search by name below can only find what was loaded. The pointers
    // from before are not used again.
    MakeContext();
    SceneFileReader(folder.File("scene.zko")).LoadInto(*context);
    const auto* const loaded =
        static_cast<RQX3dEntity*>(context->FindObjectByName("Tank", QXClassIds::Entity3d));
    ASSERT_EQ(loaded->ChildCount(), 2);
    EXPECT_STREQ(loaded->ChildAt(0)->GetName(), "Turret");
}

TEST_F(Entity3dState, ReturnsToAnEarlierState)
{
    RQX3dEntity* parent = CreateEntity();
    RQX3dEntity* child = CreateEntity();
    RQX3dEntity* entity = CreateEntity();
    entity->AttachToParent(parent);
    child->AttachToParent(entity);
    entity->SetLocation({1.0f, 2.0f, 3.0f});
    const JxMat4 place = entity->GetWorldTransform();
    const JxBox box{{1.0f, 1.0f, 1.0f}, {-1.0f, -1.0f, -1.0f}};
    entity->ForceBox(&box, true);
    const std::unique_ptr<QXChunk> chunk = QXSaveObjectState(entity, WholeState);

    entity->AttachToParent(nullptr);
    entity->SetLocation({7.0f, 7.0f, 7.0f});
    entity->SetVisibility(2);
    // Taken after the entity has moved away, since the child is to stay where it is now and not
    // where it was at the time of saving.
    const JxMat4 placeOfChild = child->GetWorldTransform();
    EXPECT_EQ(QXLoadObjectState(entity, chunk.get()), 0);
    EXPECT_EQ(entity->GetParentEntity(), parent);
    EXPECT_EQ(entity->GetWorldTransform(), place);
    // The box reaches from -1 to 1, and the radius is half its side, not half its diagonal.
    EXPECT_EQ(entity->GetBoundingRadius(), 1.0f);
    EXPECT_TRUE(entity->IsShown());
    EXPECT_EQ(child->GetWorldTransform(), placeOfChild);
    // Entity and child, each listed once although the entity moved several times. The parent never
    // moved.
    EXPECT_EQ(manager->GetMovedEntities().Count(), 2);
}

TEST_F(Entity3dState, ChunkHoldsThePlacementInThisOrder)
{
    RQX3dEntity* parent = CreateEntity();
    RQX3dEntity* entity = CreateEntity();
    entity->AttachToParent(parent);
    entity->SetDrawOrder(3);
    entity->BuildWorldTransform({1.0f, 2.0f, 3.0f}, {4.0f, 5.0f, 6.0f}, JxQuat());
    const std::unique_ptr<QXChunk> chunk = entity->SaveState(nullptr, 0x100000);
    EXPECT_EQ(chunk->OwnerClass(), 33);
    const std::uint32_t renderFlags = entity->GetRenderFlags();
    // After two leading words, the second being the render flags, come three axes of three floats,
    // which hold the scales 4, 5 and 6 on their diagonal. The position, the id of the parent and
    // the draw order follow. A plain 0 equals the bits of 0.0f.
    EXPECT_EQ(SectionOf(*chunk, 0x100000),
              (std::vector<std::uint32_t>{0x120000, renderFlags, Word(4), 0, 0, 0, Word(5), 0, 0, 0, Word(6),
                                          Word(1), Word(2), Word(3), parent->GetId(), 3}));
    EXPECT_EQ(SectionOf(*chunk, 0x4FAE17D7), std::vector<std::uint32_t>{0});
    // Meshes were not asked for, so their section must be absent rather than empty.
    EXPECT_EQ(chunk->FindSectionWithSize(0x4000), -1);

    // Without any of the class's own flags it is the state of the class below.
    EXPECT_EQ(entity->SaveState(nullptr, 0xFF0)->OwnerClass(), 19);
}

TEST_F(Entity3dState, ReadsOlderChunks)
{
    RQX3dEntity* parent = CreateEntity();
    // The negative scale in z mirrors the matrix. The old flags below do not say so, and the
    // loader has to set the flag from the matrix.
    const JxMat4 place = JxMat4::Compose({1.0f, 2.0f, 3.0f}, {1.0f, 1.0f, -1.0f}, JxQuat());
    const std::unique_ptr<QXChunk> chunk = MakeChunk(4, [&](QXChunk& old) {
        old.BeginSection(0x8000);
        old.PutObject(parent);
        old.BeginSection(0x10000);
        old.PutDword(0x400);
        // The two box flags describe a box that this chunk does not contain, so they must not be
        // taken over.
        old.PutDword(RenderFlags::Shown | RenderFlags::BoxCurrent | RenderFlags::BoxForced);
        old.BeginSection(0x20000);
        old.PutInt(64);
        old.PutMatrix(place);
    });
    RQX3dEntity* entity = CreateEntity();
    EXPECT_EQ(entity->LoadState(chunk.get(), nullptr), 0);
    EXPECT_EQ(entity->GetParentEntity(), parent);
    EXPECT_TRUE(entity->GetBlendHint());
    EXPECT_EQ(entity->GetWorldTransform(), place);
    // Whether the inverse has been computed yet does not matter here and is masked out.
    EXPECT_EQ(entity->GetRenderFlags() & ~RenderFlags::InverseCurrent,
              RenderFlags::Shown | RenderFlags::Moved | RenderFlags::Mirrored);
}

TEST_F(Entity3dState, TakesOnlyWhatFitsFromDamagedChunks)
{
    QXMesh* mesh = CreateMeshWithShapes({"Smile"});
    RQX3dEntity* wrong = CreateEntity();
    // Each section names an object of the wrong class: an entity as the active mesh, a mesh as
    // animation, a mesh as parent. The one proper entry, the mesh in the list, has to be kept.
    const std::unique_ptr<QXChunk> wrongClasses = MakeChunk(10, [&](QXChunk& chunk) {
        chunk.BeginSection(0x4000);
        chunk.PutObject(wrong);
        chunk.BeginIdRun(2);
        chunk.PutRunObject(wrong);
        chunk.PutRunObject(mesh);
        chunk.BeginSection(0x2000);
        chunk.BeginIdRun(1);
        chunk.PutRunObject(mesh);
        chunk.BeginSection(0x8000);
        chunk.PutObject(mesh);
    });
    RQX3dEntity* entity = CreateEntity();
    EXPECT_EQ(entity->LoadState(wrongClasses.get(), nullptr), 0);
    EXPECT_EQ(entity->GetActiveMesh(), nullptr);
    EXPECT_EQ(entity->MeshCount(), 1);
    EXPECT_EQ(entity->AnimationCount(), 0);
    EXPECT_EQ(entity->GetParentEntity(), nullptr);

    // A negative count and one far beyond the size of the chunk. Both must be refused before any
    // memory is set aside by them.
    for (const int count : {-1, 1000000000}) {
        const std::unique_ptr<QXChunk> counts = MakeChunk(10, [&](QXChunk& chunk) {
            chunk.BeginSection(0x4000);
            chunk.PutObject(mesh);
            chunk.BeginIdRun(0);
            chunk.BeginSection(0x4FAE17D7);
            chunk.PutInt(count);
        });
        EXPECT_EQ(entity->LoadState(counts.get(), nullptr), -22);
        // What was read before the bad count stays in effect, and the weights remain at zero.
        EXPECT_EQ(entity->GetActiveMesh(), mesh);
        EXPECT_EQ(entity->GetShapeWeight(0), 0.0f);
    }
}

TEST_F(Entity3dState, CopiesFollowTheOptions)
{
    RQX3dEntity* parent = CreateEntity("Parent");
    parent->SetLocation({1.0f, 2.0f, 3.0f});
    RQX3dEntity* child = CreateEntity("Child");
    child->AttachToParent(parent);
    QXMesh* mesh = CreateMesh();
    child->SelectMesh(mesh);
    // Giving the animation its entity also enters it in the entity's own list, as the count on the
    // copy shows.
    CreateAnimation()->SetEntity(child);
    const JxBox zone{{1.0f, 2.0f, 3.0f}, {-1.0f, -1.0f, -1.0f}};
    parent->ForceBox(&zone, true);

    // By default children and animations go along, and meshes are shared.
    RQX3dEntity* copy = static_cast<RQX3dEntity*>(context->CopyObject(parent));
    ASSERT_NE(copy, nullptr);
    EXPECT_EQ(copy->GetWorldTransform(), parent->GetWorldTransform());
    EXPECT_EQ(copy->GetBox(false), parent->GetBox(false));
    // The copied child must hang below the copy and not be added to the original parent.
    EXPECT_EQ(parent->ChildCount(), 1);
    ASSERT_EQ(copy->ChildCount(), 1);
    const RQX3dEntity* copiedChild = copy->ChildAt(0);
    EXPECT_EQ(copiedChild->GetActiveMesh(), mesh);
    ASSERT_EQ(copiedChild->AnimationCount(), 1);
    EXPECT_NE(copiedChild->AnimationAt(0), child->AnimationAt(0));
    // The copied animation has to drive the copied child. Still pointing to the original would
    // move the wrong entity.
    EXPECT_EQ(static_cast<RQXObjectAnimation*>(copiedChild->AnimationAt(0))->FetchEntity(), copiedChild);
}

TEST_F(Entity3dState, DeletedMeshesAndAnimationsLeaveTheEntity)
{
    RQX3dEntity* entity = CreateEntity();
    QXMesh* first = CreateMesh();
    QXMesh* second = CreateMesh();
    entity->SelectMesh(first);
    entity->SelectMesh(second);
    RQXObjectAnimation* animation = CreateAnimation();
    entity->AttachAnimation(animation);
    EXPECT_TRUE(entity->ReferencesObject(first, QXClassIds::Mesh));
    // A mesh that the entity never had gives -1, whereas a successful removal gives 0.
    EXPECT_EQ(entity->DetachMesh(CreateMesh()), -1);

    context->DestroyObject(animation);
    EXPECT_EQ(entity->AnimationCount(), 0);
    context->DestroyObject(second);
    // No other mesh takes over when the active one is deleted, even though the first is still
    // listed.
    EXPECT_EQ(entity->GetActiveMesh(), nullptr);
    EXPECT_EQ(entity->MeshCount(), 1);
    entity->SelectMesh(first);
    EXPECT_EQ(entity->DetachMesh(first), 0);
    EXPECT_EQ(entity->GetActiveMesh(), nullptr);
}

TEST_F(Entity3dState, JoinsScenesWithWhatItHas)
{
    QXScene* scene = Create<QXScene>(QXClassIds::Scene);
    RQX3dEntity* entity = CreateEntity();
    RQX3dEntity* child = CreateEntity();
    child->AttachToParent(entity);
    QXMesh* mesh = CreateMesh();
    child->SelectMesh(mesh);
    // With true the things that belong to the entity join as well, down to the mesh of its child.
    scene->InsertObject(entity, true);
    EXPECT_TRUE(child->BelongsToScene(scene));
    EXPECT_TRUE(mesh->BelongsToScene(scene));
    RQXObjectAnimation* animation = CreateAnimation();
    // Attached only after the child has joined, and still it must enter the scene by itself.
    child->AttachAnimation(animation);
    EXPECT_TRUE(animation->BelongsToScene(scene));
    // The child takes its mesh along when it leaves, but its parent stays in the scene.
    child->LeaveScene(scene, true);
    EXPECT_FALSE(mesh->BelongsToScene(scene));
    EXPECT_TRUE(entity->BelongsToScene(scene));
}
} // namespace
