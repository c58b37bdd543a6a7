/*
 * Checks that equal textures, materials, meshes and animation keys are merged into the first of
 * their kind, and that whatever used a duplicate then uses the one that was kept. The fixture's
 * helpers create small objects that differ in just one chosen respect, so each test can tell what
 * counts as equal. The sharing steps return how many duplicates they found, and the tests compare
 * that number with the pointers, names and object counts that remain. Some tests attach the log,
 * whose exact text is checked as well. The last test resizes textures instead of sharing them.
 */
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXMorphController.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "entities/sprites/RQX2dEntity.h"
#include "entities/sprites/RQXSprite3D.h"
#include "export/GeExportContext.h"
#include "export/GeLog.h"
#include "export/GeMaterialDesc.h"
#include "export/GeMeshDesc.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"
#include "render/rasterizer/QXRenderStates.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/TempFolder.h"

#include <cstring>

namespace {
class GeShareIdentical : public RenderEngineTest
{
protected:
    GeShareIdentical() { log.Open(); }

    /// A texture of one colour.
    QXTexture* MakeTexture(const char* name, std::uint32_t color, int width = 4, int height = 4)
    {
        // The name alone creates a texture without a picture; the pixels come from the slot image
        // below.
        QXTexture* texture = scene.GetOrCreateTexture(name, nullptr, 0);
        QXPicture picture(width, height, JxPixelFormats::Argb8888);
        // Argb8888 takes four bytes for each pixel, hence the step of 4 and the four bytes copied
        // from the colour.
        for (int i = 0; i < width * height; ++i)
            std::memcpy(picture.pixels.get() + 4 * i, &color, 4);
        texture->SetSlotImage(0, std::move(picture));
        return texture;
    }
    QXMaterial* MakeMaterial(const char* name, QXTexture* texture = nullptr)
    {
        GeMaterialDesc description;
        description.mainTexture = texture;
        return scene.CreateMaterial(&description, name, 0);
    }
    /// An entity that shows a triangle of that height.
    RQX3dEntity* Show(const char* name, float height, QXMaterial* material)
    {
        GeMeshDesc description;
        for (const JxVec3& point : {JxVec3{0, 0, 0}, JxVec3{0, height, 0}, JxVec3{2, 0, 0}})
            description.points.PushBack(point);
        description.AddFace(0, 1, 2, material);
        description.BuildVertices();
        RQX3dEntity* entity = scene.Create3dObject(name, 0);
        // The mesh gets the same name as its entity, and each call makes a new mesh even if the
        // height is the same.
        entity->SelectMesh(scene.CreateMesh(&description, name, 0, false));
        return entity;
    }
    bool LogHas(const char* text) const
    {
        // Reads the file while the log is still open, so it finds only what has been written out
        // by then.
        return TempFolder::Read(log.GetFileName()).find(text) != std::string::npos;
    }
    int Count(QXClassId classId) const { return context->CountObjectsOfClass(classId); }

    // The order of these members matters: the log's path lies in the folder, and on destruction
    // the scene goes before the log it may write to, and the log before the folder.
    TempFolder folder;
    GeFileLog log{folder.File("log.txt").c_str()};
    GeExportContext scene{context, false};
};
} // namespace

TEST_F(GeShareIdentical, TexturesWithTheSamePixelsBecomeOne)
{
    QXTexture* first = MakeTexture("first", 0xFF102030);
    QXTexture* second = MakeTexture("second", 0xFF102030);
    // Has the same pixels as the first, but the key colour makes it look different.
    QXTexture* keyed = MakeTexture("keyed", 0xFF102030);
    keyed->EnableKeyColor(true);
    // Differs from the first by one in the lowest byte of the colour.
    QXTexture* other = MakeTexture("other", 0xFF102031);
    // Textures without a picture can't be compared, so these two must not be taken for equal.
    QXTexture* missing[] = {scene.GetOrCreateTexture("missing", nullptr, 0),
                            scene.GetOrCreateTexture("missing too", nullptr, 0)};
    const QXMaterial* material = MakeMaterial("material", second);
    scene.SetLog(&log);

    EXPECT_EQ(scene.ShareIdenticalTextures(), 1);
    EXPECT_EQ(material->GetTexture(), first);
    // Given only the second name, the call looks a texture up without creating one, so null means
    // that the duplicate is gone.
    EXPECT_EQ(scene.GetOrCreateTexture(nullptr, "second", 0), nullptr);
    for (const QXTexture* kept : {keyed, other, missing[0], missing[1]})
        EXPECT_EQ(scene.GetOrCreateTexture(nullptr, kept->GetName(), 0), kept);
    // The text has to match to the byte, with its spelling and the two backspaces after the last
    // name of the list.
    EXPECT_TRUE(LogHas("DASITexturesGlobal\nDASITextures first\nFound Dupplicates: p=first, cur=second\n"
                       "Relinking Materials: material, \b\b.\n"
                       "Not same IsTransparent: t1=first, t2=keyed\n"
                       "Not same Slot[0].Pixel[0][0].Color: t1=first, t2=other\n"));
}

TEST_F(GeShareIdentical, MaterialsKeepTheirPlacesInMeshes)
{
    QXTexture* bumps = MakeTexture("bumps", 0xFF000000);
    QXMaterial* materials[] = {MakeMaterial("A"), MakeMaterial("B"), MakeMaterial("C"), MakeMaterial("D"),
                               MakeMaterial("bumpy")};
    // The texture in slot 1 is all that sets this material apart from the other four.
    materials[4]->SetTexture(1, bumps);
    QXMesh* mesh = Show("first", 1, materials[1])->GetActiveMesh();
    // B on the face and C in the first channel both turn into A. D equals A as well, but A is then
    // already a channel of this mesh, so D stays: two materials go, not three.
    mesh->AddChannel(materials[2], true);
    // Of two equal channels in one mesh, files would keep one only.
    mesh->AddChannel(materials[3], true);
    const QXMesh* plain = Show("second", 1, materials[4])->GetActiveMesh();
    // Counts the engine's own materials too, so only the difference says something.
    const int countBefore = Count(QXClassIds::Material);
    scene.SetLog(&log); // which looks at each pair from both sides

    // The engine has materials of its own, which look the same and aren't saved.
    EXPECT_EQ(scene.ShareIdenticalMaterials(), 2);
    EXPECT_EQ(Count(QXClassIds::Material), countBefore - 2);
    EXPECT_EQ(mesh->GetFaceMaterial(0), materials[0]);
    EXPECT_EQ(mesh->GetChannelCount(), 2);
    EXPECT_EQ(mesh->GetChannelMaterial(0), materials[0]);
    EXPECT_EQ(mesh->GetChannelMaterial(1), materials[3]);
    EXPECT_EQ(plain->GetFaceMaterial(0), materials[4]);
}

TEST_F(GeShareIdentical, EntitiesKeepTheLookOfTheirMeshes)
{
    // The first, second and last meshes have the same triangle; the third is twice as high.
    RQX3dEntity* entities[] = {Show("first", 1, nullptr), Show("second", 1, nullptr),
                               Show("higher", 2, nullptr), Show("moving", 1, nullptr)};
    QXBlendShapeData shapes;
    shapes.names.PushBack("Smile");
    for (RQX3dEntity* entity : entities)
        entity->GetActiveMesh()->SetBlendShapes(shapes);
    for (int i = 0; i < 4; ++i) {
        QXMesh* mesh = entities[i]->GetActiveMesh();
        // Selecting the mesh anew lets the entity meet it with the shapes that were set above,
        // before it gets a weight.
        entities[i]->SelectMesh(nullptr);
        entities[i]->SelectMesh(mesh);
        // The weights are 0, 0.25, 0.5 and 0.75. They belong to the entity, so the second one must
        // keep its 0.25 when it changes to the first mesh.
        entities[i]->SetShapeWeight(0, 0.25f * static_cast<float>(i));
    }
    auto* morph = static_cast<QXMorphController*>(
        scene.CreateObjectAnimation(entities[3], "moving", 0)->MakeController(QXControllerType::Morph));
    // One empty key is enough to mark the entity's vertices as moving. Sharing its mesh would move
    // the first entity's vertices too.
    morph->SetVertexCount(3);
    morph->AddEmptyMorphKey(0, false);

    const QXMesh* kept = entities[0]->GetActiveMesh();
    EXPECT_EQ(scene.ShareIdenticalMeshes(), 1);
    EXPECT_EQ(entities[1]->GetActiveMesh(), kept);
    // The old mesh must leave the entity's list and not stay beside the shared one.
    EXPECT_EQ(entities[1]->MeshCount(), 1);
    EXPECT_EQ(entities[1]->GetShapeWeight(0), 0.25f);
    EXPECT_NE(entities[2]->GetActiveMesh(), kept);
    EXPECT_NE(entities[3]->GetActiveMesh(), kept) << "its vertices move";
    EXPECT_EQ(Count(QXClassIds::Mesh), 3);
}

TEST_F(GeShareIdentical, AllWhoShowAMaterialOrTextureKeepIt)
{
    QXTexture* textures[] = {MakeTexture("sky", 0xFF102030), MakeTexture("second sky", 0xFF102030)};
    QXLevel* level = Create<QXLevel>(QXClassIds::Level);
    context->SetCurrentLevel(level);
    level->CreateLevelScene();
    level->GetLevelScene()->SetBackgroundTexture(textures[1]);
    // The scene's environment holds a pointer of its own next to the level's, and both must be
    // changed.
    scene.GetEnvironment().backgroundTexture = textures[1];
    EXPECT_EQ(scene.ShareIdenticalTextures(), 1);
    EXPECT_EQ(level->GetLevelScene()->GetBackgroundTexture(), textures[0]);
    EXPECT_EQ(scene.GetEnvironment().backgroundTexture, textures[0]);

    QXMaterial* materials[] = {MakeMaterial("A"), MakeMaterial("B")};
    // These two hold their material directly and not through a mesh, so going over the meshes
    // alone would miss them.
    auto* flat = Create<RQX2dEntity>(QXClassIds::Entity2d);
    flat->SetMaterial2D(materials[1]);
    auto* sprite = Create<RQXSprite3D>(QXClassIds::Sprite3d);
    sprite->SetSpriteMaterial(materials[1]);
    EXPECT_EQ(scene.ShareIdenticalMaterials(), 1);
    EXPECT_EQ(flat->GetMaterial2D(), materials[0]);
    EXPECT_EQ(sprite->GetSpriteMaterial(), materials[0]);
}

TEST_F(GeShareIdentical, LaterStepsFindWhatWasSharedByItsName)
{
    const GeMaterialDesc description;
    scene.CreateMaterial(&description, "dirt", 1);
    QXMaterial* dirt = scene.CreateMaterial(&description, "more dirt", 2);
    RQX3dEntity* house = Show("House", 1, nullptr);
    RQX3dEntity* shed = Show("Shed", 1, nullptr);
    // The heights 2 and 3 keep these meshes apart from each other and from the shared one.
    Show("House_LOD1", 2, nullptr);
    Show("Shed_LOD1", 3, nullptr);
    QXMesh* wall = scene.CreateMesh(nullptr, "Wall", 1, false);
    wall->AddChannel(dirt, true);
    EXPECT_EQ(scene.ShareIdenticalMaterials(), 1);
    EXPECT_EQ(scene.ShareIdenticalMeshes(), 1);

    EXPECT_EQ(scene.FindNamedLODGlobal("LOD", 1), 2);
    // The house and the shed show one mesh now, so each gets both meshes that were found: 1 + 2 =
    // 3.
    EXPECT_EQ(house->MeshCount(), 3);
    EXPECT_EQ(shed->MeshCount(), 3);
    // The file still uses the name of the merged material, which has to lead to the one that
    // replaced it. The quotes hold a name with a space together.
    EXPECT_EQ(scene.ReadChannelSettings(
                  folder.Write("channels.txt", "setchannel Wall \"more dirt\" true true zero one").c_str()),
              1);
    EXPECT_EQ(wall->GetChannelSourceBlend(0), QXBlendFactor::Zero);
}

TEST_F(GeShareIdentical, EqualAnimationsShareTheirKeys)
{
    QXObjectAnimation* animations[4];
    // A reference to the pointer, so that the loop fills the array itself.
    for (QXObjectAnimation*& animation : animations) {
        animation = scene.CreateObjectAnimation(nullptr, "animation", 0);
        animation->InsertPositionKey(0, {1, 2, 3});
    }
    // A rotation sets animation 1 apart and a second position key animation 3, which leaves
    // animation 2 as the only copy of animation 0.
    animations[1]->InsertRotationKey(0, {0, 0, 0, 1});
    animations[3]->InsertPositionKey(5, {1, 2, 3});
    EXPECT_EQ(scene.ShareIdenticalAnimations(), 1);
    EXPECT_EQ(animations[2]->FetchControllerOwner(), animations[0]);
    EXPECT_NE(animations[1]->FetchRotationController(), nullptr);
    EXPECT_EQ(animations[3]->FetchPositionController()->GetKeyCount(), 2);
    EXPECT_EQ(scene.ShareIdenticalAnimations(), 0) << "what shares already doesn't count again";
}

TEST_F(GeShareIdentical, TexturesGetSizesThatArePowersOfTwo)
{
    struct Case
    {
        int width, height, mode;
        bool square;
        int newWidth, newHeight;
    };
    // Mode 0 takes the nearest power: 100 is 28 below 128 and 36 above 64, 80 goes down to 64, and
    // 96, right in the middle, goes up. Mode 1 goes down, mode 2 goes up, and mode 3 changes
    // nothing. With square set, both sides get the larger result: 128 and 64 become 128 and 128.
    constexpr Case Cases[] = {{100, 80, 0, false, 128, 64}, {96, 256, 0, false, 128, 256},
                              {100, 3, 1, false, 64, 2},    {100, 3, 2, false, 128, 4},
                              {100, 50, 0, true, 128, 128}, {100, 50, 3, false, 100, 50},
                              {64, 1, 2, false, 64, 1}};
    // A texture without a picture must neither fail nor be counted.
    scene.GetOrCreateTexture("missing", nullptr, 0);
    QXTexture* texture = MakeTexture("texture", 0xFF102030);
    for (const Case& test : Cases) {
        QXPicture picture(test.width, test.height, JxPixelFormats::Argb8888);
        std::memset(picture.pixels.get(), 0x55, static_cast<std::size_t>(picture.Size()));
        texture->SetSlotImage(0, std::move(picture));
        const bool changes = test.width != test.newWidth || test.height != test.newHeight;
        EXPECT_EQ(scene.ResizeTexturesToPowerOfTwo(test.mode, test.square), changes ? 1 : 0);
        EXPECT_EQ(texture->ImageWidth(), test.newWidth);
        EXPECT_EQ(texture->ImageHeight(), test.newHeight);
    }
}
