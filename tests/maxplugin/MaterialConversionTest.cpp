/*
 * Exports materials of the host on small meshes and checks the colours, textures, effects and mesh
 * channels that the engine loads. The fixture's helpers paint images into a folder of the test,
 * make materials and hang each on a node of its own, since the export starts from nodes. Materials
 * may still be changed after they are shown, as long as that happens before Export. Results are
 * then found by the material's name, or on the mesh of the node that shows it.
 */
#include "behavior/parameters/QXParameter.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostMaterials.h"
#include "platform/host/HostObjects.h"
#include "render/QXMaterialEffect.h"
#include "render/rasterizer/QXRenderStates.h"
#include "tests/maxplugin/ExportedScene.h"

#include <algorithm>
#include <vector>

namespace {
Color Gray(float shade)
{
    return {shade, shade, shade};
}

/// Files hold a byte for each part.
void ExpectNear(const JxColor& color, const JxColor& expected)
{
    // A little more than one step of a byte, so that both rounding and cutting off pass: 0.5 is
    // 127.5 of 255 and may come back as 127 or 128.
    constexpr float Step = 1.01f / 255.0f;
    EXPECT_NEAR(color.r, expected.r, Step);
    EXPECT_NEAR(color.g, expected.g, Step);
    EXPECT_NEAR(color.b, expected.b, Step);
    EXPECT_NEAR(color.a, expected.a, Step);
}
} // namespace

class MaterialConversion : public ExportedSceneTest
{
protected:
    /// A node that shows the material.
    Node* Show(Material* material, Mesh mesh = MakeSheet(1, 1, 1, 1))
    {
        // Tests find the mesh under this name, as "on Room" for the material Room.
        Node* node = scene->AddNode("on " + material->name, scene->Make<TriObject>(std::move(mesh)));
        Place(*scene, node, {0, 0, 0});
        node->material = material;
        return node;
    }
    StandardMaterial* Add(const char* name, TextureMap* diffuse = nullptr)
    {
        // Shown at once, so a caller has only to set what the test is about. Without an image the
        // diffuse slot stays empty, which is a case of its own for masks, bumps and reflections.
        auto material = scene->Make<StandardMaterial>(name);
        if (diffuse)
            material->SetMap(StandardMap::Diffuse, diffuse);
        Show(material);
        return material;
    }
    Material* AddGroup(ClassId classId, const char* name, std::vector<Material*> parts)
    {
        auto group = scene->Make<Material>(classId, name);
        // Parts may be null, as slots of a group can be empty.
        group->subMaterials = std::move(parts);
        Show(group);
        return group;
    }
    BitmapTexture* Paint(const char* name, int width, int height, const SampleImages::Painter& painter)
    {
        // Writes the image below the folder of the test, which is why some tests can name that
        // folder as a map folder and find the file by its bare name.
        return SampleImages(*scene, folder.File("maps")).Paint(name, width, height, painter);
    }
    BitmapTexture* Paint(const char* name, int width, int height, Color color)
    {
        return Paint(name, width, height, [&](float, float) { return color; });
    }

    QXMaterial* FindMaterial(const char* name) { return Find<QXMaterial>(name, QXClassIds::Material); }
    static std::uint32_t PixelOf(const QXMaterial* material, int x, int y)
    {
        const QXTexture* texture = material->GetTexture();
        // A material without a texture gives 0, which fails the comparison with a visible colour
        // instead of ending the test run.
        return texture ? texture->PixelAt(x, y, 0) : 0;
    }
};

TEST_F(MaterialConversion, SurfacesKeepTheirLook)
{
    StandardMaterial* glass = Add("Glass");
    glass->diffuse = {0.2f, 0.4f, 0.6f};
    glass->specular = {1, 0.5f, 0};
    glass->specularLevel = 0.5f;
    glass->selfIllumination = 0.5f;
    glass->glossiness = 0.25f;
    glass->transparency = 0.75f;
    glass->twoSided = true;
    StandardMaterial* wire = Add("Wire");
    wire->wireframe = true;
    wire->shading = Shading::Constant;
    // The shader's colour comes back as the emissive one below.
    wire->shader = MaterialShader{true, {1, 0, 0.5f}};
    Export();

    const QXMaterial* material = FindMaterial("Glass");
    // Alpha is what the transparency leaves: 1 - 0.75 = 0.25.
    ExpectNear(material->GetDiffuse(), {0.2f, 0.4f, 0.6f, 0.25f});
    // The diffuse colour times the self-illumination of 0.5, with the same alpha as above.
    ExpectNear(material->GetEmissive(), {0.1f, 0.2f, 0.3f, 0.25f});
    // The specular colour times its level: 1 and 0.5 become 0.5 and 0.25.
    ExpectNear(material->GetSpecular(), {0.5f, 0.25f, 0, 1});
    // Glossiness runs to 1 in the host and to 100 here.
    EXPECT_EQ(material->GetPower(), 25.0f);
    EXPECT_TRUE(material->IsTwoSided());
    EXPECT_TRUE(material->IsAlphaBlendOn());
    EXPECT_EQ(material->GetSourceBlend(), QXBlendFactor::SourceAlpha);
    EXPECT_EQ(material->GetDestBlend(), QXBlendFactor::InverseSourceAlpha);
    // What lies behind glass must still be drawn after it, so it leaves no depth. The opaque wire
    // below does.
    EXPECT_FALSE(material->IsDepthWriteOn());

    material = FindMaterial("Wire");
    ExpectNear(material->GetEmissive(), {1, 0, 0.5f, 1});
    EXPECT_EQ(material->GetFillMode(), QXFillMode::Wireframe);
    EXPECT_EQ(material->GetShadeMode(), QXShadeMode::Flat);
    EXPECT_FALSE(material->IsAlphaBlendOn());
    EXPECT_TRUE(material->IsDepthWriteOn());
}

TEST_F(MaterialConversion, OpacityMapsBecomeAlphaOfTheMaterialsThatHaveThem)
{
    BitmapTexture* leaf = Paint("leaf.bmp", 8, 8, Color{0, 1, 0});
    BitmapTexture* bark = Paint("bark.bmp", 8, 8, Color{1, 0, 0});
    // White above, black below, and smaller than the images.
    BitmapTexture* mask =
        Paint("mask.bmp", 2, 2, [](float, float v) { return Gray(v < 0.5f ? 1.0f : 0.0f); });
    const auto addMasked = [&](const char* name, BitmapTexture* image, float amount) {
        Add(name, image)->SetMap(StandardMap::Opacity, mask, amount);
    };
    // These materials differ in just one respect from each other: no mask, half its strength, the
    // same mask again, or another image. That shows when a texture may be shared and when it needs
    // a copy.
    addMasked("Masked", leaf, 1);
    Add("Window", leaf)->transparency = 0.5f;
    addMasked("Half masked", leaf, 0.5f);
    addMasked("Masked too", leaf, 1);
    addMasked("Bark", bark, 1);
    StandardMaterial* fence = Add("Fence");
    // Has a mask but no image, so the mask alone has to make the texture.
    fence->SetMap(StandardMap::Opacity, mask);
    fence->transparency = 0.5f;
    exporter->options.exportAlphaMap = true;
    exporter->options.alphaRef = 9;

    // No file has the alpha, so it is saved even when images aren't.
    for (const bool onlyNames : {false, true}) {
        exporter->options.storeOnlyTextureFileName = onlyNames;
        Export();
        const QXMaterial* masked = FindMaterial("Masked");
        // The mask's two rows are stretched over the eight of the image: rows 0 to 3 are opaque
        // and 4 to 7 clear. The colour stays green even where nothing is seen.
        EXPECT_EQ(PixelOf(masked, 3, 0), 0xFF00FF00);
        EXPECT_EQ(PixelOf(masked, 3, 7), 0x0000FF00u);
        EXPECT_TRUE(masked->IsAlphaBlendOn());
        EXPECT_TRUE(masked->IsAlphaTestOn());
        EXPECT_EQ(masked->GetAlphaRef(), 9);
        EXPECT_EQ(masked->GetAlphaFunc(), QXCompareFunction::GreaterEqual);
        // The same image with the same mask at the same strength gives one texture for both.
        EXPECT_EQ(FindMaterial("Masked too")->GetTexture(), masked->GetTexture());
        EXPECT_EQ(PixelOf(FindMaterial("Half masked"), 3, 0), 0xFF00FF00);
        // At half strength black takes away only half of the alpha: 0.5 of 255 is 127, or 7F.
        EXPECT_EQ(PixelOf(FindMaterial("Half masked"), 3, 7), 0x7F00FF00u);
        const std::uint32_t plain = PixelOf(FindMaterial("Window"), 3, 7);
        // The plain image has a file, so with names alone there may be no pixels to compare.
        EXPECT_TRUE(onlyNames || plain == 0xFF00FF00) << "has no opacity map";
        EXPECT_FALSE(FindMaterial("Window")->IsAlphaTestOn());
        EXPECT_EQ(PixelOf(FindMaterial("Bark"), 3, 7), 0x00FF0000u);
        // The texture is white and as small as the mask, so row 1 is already its clear half. White
        // leaves the colour to the material.
        EXPECT_EQ(PixelOf(FindMaterial("Fence"), 0, 0), 0xFFFFFFFF) << "shows the material's colour";
        EXPECT_EQ(PixelOf(FindMaterial("Fence"), 0, 1), 0x00FFFFFFu);
        EXPECT_TRUE(FindMaterial("Fence")->IsDepthWriteOn()) << "what comes later would cover it";
        // The leaf with its mask, at half strength and plain makes three, the masked bark is the
        // fourth and the fence the fifth.
        EXPECT_EQ(file->Count(QXClassIds::Texture), 5) << "the bark is never shown without its mask";
    }
}

TEST_F(MaterialConversion, BumpsAndReflectionsAreEffects)
{
    BitmapTexture* bumps = Paint("bumps.bmp", 4, 4, Gray(0.5f));
    BitmapTexture* sky = Paint("sky.bmp", 4, 4, Color{0, 0, 1});
    Add("Bumpy")->SetMap(StandardMap::Bump, bumps, 0.5f);
    StandardMaterial* water = Add("Water", Paint("waves.bmp", 4, 4, Color{0, 1, 0}));
    water->SetMap(StandardMap::Bump, bumps);
    water->SetMap(StandardMap::Reflection, sky);
    Export();

    const auto textOf = [](QXParameter* parameter) {
        // The parameter writes a text that ends with a zero into this buffer, so the length has to
        // be cut back to it afterwards.
        std::string text(200, 0);
        parameter->FormatValueText(text.data());
        return std::string(text.c_str());
    };
    const QXMaterial* material = FindMaterial("Bumpy");
    EXPECT_EQ(material->GetEffect(), QXMaterialEffect::EnvironmentBumpMap);
    ASSERT_NE(material->GetTexture(1), nullptr);
    EXPECT_STREQ(material->GetTexture(1)->GetName(), "bumps");
    // The strength of the bump map comes first in the text. Water, which has no bumps in its
    // effect, begins with the blend instead.
    EXPECT_EQ(textOf(material->GetEffectParameter()), "0.5;Add;Chrome;NULL");

    material = FindMaterial("Water");
    // There is one second texture, and the reflection gets it before the bumps.
    EXPECT_EQ(material->GetEffect(), QXMaterialEffect::Combine2Textures);
    ASSERT_NE(material->GetTexture(1), nullptr);
    EXPECT_STREQ(material->GetTexture(1)->GetName(), "sky");
    EXPECT_EQ(textOf(material->GetEffectParameter()), "Add;Chrome;NULL");
}

TEST_F(MaterialConversion, ReflectionsAreAsStrongAsInTheHostAndLeaveGlassClear)
{
    BitmapTexture* image = Paint("image.bmp", 4, 4, Color{0, 1, 0});
    BitmapTexture* sky = Paint("sky.bmp", 4, 4, Color{0, 0, 1});
    Add("Mirror", image)->SetMap(StandardMap::Reflection, sky);
    Add("Table", image)->SetMap(StandardMap::Reflection, sky, 0.2f);
    StandardMaterial* pane = Add("Pane", image);
    pane->SetMap(StandardMap::Reflection, sky);
    pane->transparency = 0.7f;
    Add("Chrome")->SetMap(StandardMap::Reflection, sky);
    Export();

    const auto reflectionOf = [this](const char* name) {
        const QXTexture* texture = FindMaterial(name)->GetTexture(1);
        return texture ? texture->PixelAt(0, 0, 0) : 0;
    };
    EXPECT_EQ(reflectionOf("Mirror"), 0xFF0000FF);
    // The strength is worked into the pixels: 0.2 of 255 is 51, or 33 in hex.
    EXPECT_EQ(reflectionOf("Table"), 0xFF000033);
    // The pane has the same sky at full strength, but its texture carries no alpha, so adding it
    // doesn't make the glass more opaque.
    EXPECT_EQ(reflectionOf("Pane"), 0x000000FFu) << "the engine adds the alpha, too";
    // Only images have effects.
    const QXMaterial* chrome = FindMaterial("Chrome");
    // With no image to lie on, the sky is the first texture and not the second.
    EXPECT_EQ(PixelOf(chrome, 0, 0), 0xFF0000FF);
    EXPECT_EQ(chrome->GetEffect(), QXMaterialEffect::TexGenWithReferential);
    EXPECT_EQ(chrome->GetTextureBlendMode(), QXTextureBlendMode::Add);
}

TEST_F(MaterialConversion, ImagesComeFromTheFoldersOfThisExport)
{
    BitmapTexture* wood = Paint("wood.bmp", 4, 4, Gray(1));
    // Without its path the image can be found through the map folders alone.
    wood->file.name = "wood.bmp";
    Add("Table", wood);
    for (const bool isThere : {true, false}) {
        // The round without folders comes second, so an image remembered from the first export
        // would be noticed. It also leaves the folders empty for the tests that follow.
        TheManager->SetMapFolders(isThere ? std::vector{folder.File("maps")} : std::vector<std::string>());
        Export();
        EXPECT_EQ(FindMaterial("Table")->GetTexture()->HasSlotPixels(0), isThere);
    }
}

TEST_F(MaterialConversion, LightmapShadersGiveAnImageAndItsLight)
{
    BitmapTexture* wall = Paint("wall.bmp", 4, 4, Color{1, 0, 0});
    // Only the file is needed, as the shader below names it without a path.
    Paint("light.bmp", 4, 4, Gray(1));
    // Found in the map folders.
    TheManager->SetMapFolders({folder.File("maps")});
    std::vector<Material*> sides;
    for (const char* name : {"Left", "Right"}) {
        auto side = scene->Make<StandardMaterial>(name);
        // The light is parameter 0 and the image parameter 1. Both sides get the same values, so
        // they can become one material.
        side->SetLightmapEffect({{{0, BitmapInfo{"light.bmp"}}, {1, wall->file}, {5, 1}, {6, 1}, {7, 2}}});
        sides.push_back(side);
    }
    Mesh box = MakeBox({0, 0, 0}, {1, 1, 1});
    // The light lies on a second channel, which has to exist on the mesh.
    box.MakeMap(2) = *box.Map(1);
    auto room = scene->Make<Material>(MultiMaterialClass, "Room");
    room->subMaterials = sides;
    Show(room, box);
    exporter->options.forceAllUVs = true;
    Export();
    // Done before the checks, because a failed ASSERT leaves the test and would hand the folders
    // on to the next one.
    TheManager->SetMapFolders({});

    QXMesh* mesh = Find("on Room")->GetActiveMesh();
    ASSERT_NE(mesh, nullptr);
    // The first of the equal sides gives the name, so "Right" isn't expected anywhere.
    ASSERT_EQ(mesh->GetMaterialCount(), 1) << "both sides show one image";
    const QXMaterial* left = mesh->GetMaterial(0);
    EXPECT_STREQ(left->GetName(), "Left");
    EXPECT_EQ(PixelOf(left, 0, 0), 0xFFFF0000);
    ASSERT_EQ(mesh->GetChannelCount(), 1);
    // The light adds no colour of its own to the wall.
    EXPECT_EQ(mesh->GetChannelSourceBlend(0), QXBlendFactor::Zero) << "light hides nothing";
    const QXMaterial* lightmap = mesh->GetChannelMaterial(0);
    ASSERT_NE(lightmap, nullptr);
    EXPECT_STREQ(lightmap->GetName(), "light");
    EXPECT_EQ(PixelOf(lightmap, 0, 0), 0xFFFFFFFF);
    EXPECT_EQ(lightmap->GetTextureAddressMode(), QXAddressMode::Clamp);
    // The group just deals materials out to faces and has no look to be saved.
    EXPECT_EQ(loaded->FindObjectByName("Room", QXClassIds::Material), nullptr);
}

TEST_F(MaterialConversion, ImagesLieOnTheCoordinatesThatTheirMapsName)
{
    // The further channels are the first one made smaller; the last isn't shown by any material.
    Mesh sheet = MakeSheet(1, 1, 1, 1);
    // The width of the coordinates tells the channels apart later: 1/2 on channel 2, 1/3 on 3 and
    // 1/4 on 4.
    for (int channel = 2; channel <= 4; channel++) {
        MapChannel& smaller = sheet.MakeMap(channel);
        smaller = *sheet.Map(MapChannelNumber::DefaultCoordinates);
        for (Point3& coordinates : smaller.vertices)
            coordinates = coordinates * (1.0f / static_cast<float>(channel));
    }
    const auto onChannel = [this](const char* name, int channel, int slot = StandardMap::Diffuse) {
        BitmapTexture* image = Paint((std::string(name) + ".bmp").c_str(), 4, 4, Gray(1));
        image->mapChannel = channel;
        auto* material = scene->Make<StandardMaterial>(name);
        material->SetMap(slot, image);
        return material;
    };
    // Returns the largest u, which is the width because the sheet's coordinates begin at 0.
    const auto widthOf = [](const QXMesh& mesh, int channel) {
        float widest = 0;
        for (int i = 0; i < mesh.GetVertexCount(); i++) {
            JxVec2 uv;
            mesh.GetVertexUV(i, uv.x, uv.y, channel);
            widest = std::max(widest, uv.x);
        }
        return widest;
    };
    auto* layers = scene->Make<Material>(CompositeMaterialClass, "Layers");
    // The order of the channels is mixed, so taking them in the order of the layers would give
    // wrong widths. Snow shares channel 1 with Ground and must get it all the same.
    layers->subMaterials = {onChannel("Ground", 1), onChannel("Grass", 3), onChannel("Snow", 1),
                            onChannel("Path", 2)};
    Show(layers, sheet);
    // Only the light that was worked out for the object.
    Material* shell = scene->Keep(MakeShellMaterial("Shell", onChannel("Drawn", 1),
                                                    onChannel("Baked", 3, StandardMap::SelfIllumination), 1));
    Show(shell, sheet);
    exporter->options.forceAllUVs = true;
    exporter->options.splitMesh = true;
    Export();

    const QXMesh& layered = *Find("on Layers")->GetActiveMesh();
    const std::pair<const char*, float> expected[] = {
        {"Grass", 1.0f / 3}, {"Snow", 1.0f}, {"Path", 1.0f / 2}};
    for (const auto& [name, width] : expected) {
        // The place of a channel in the engine's mesh isn't the host's number, so it is looked up
        // by material. A negative result means that no channel shows it.
        const int channel = layered.FindChannelOfMaterial(FindMaterial(name));
        ASSERT_GE(channel, 0) << name;
        // Exact, since the widest coordinate is 1 times the same quotient.
        EXPECT_EQ(widthOf(layered, channel), width) << name;
    }
    // The baked material is on channel 3 and replaces the drawn one, so its coordinates become the
    // base of the mesh.
    EXPECT_EQ(widthOf(*Find("on Shell")->GetActiveMesh(), QXMesh::BaseChannel), 1.0f / 3);
}

TEST_F(MaterialConversion, FacesKeepTheirLightWhereOthersHaveLayers)
{
    auto* layers = scene->Make<Material>(CompositeMaterialClass, "Layers");
    // Neither layer has light, while the brick in the other slot of the house does. Splitting
    // gives both slots a mesh, and each has its own use for a further channel.
    layers->subMaterials = {scene->Make<StandardMaterial>("Grass"), scene->Make<StandardMaterial>("Path")};
    BitmapTexture* light = Paint("light.bmp", 4, 4, Gray(0.5f));
    light->mapChannel = 2;
    auto* brick = scene->Make<StandardMaterial>("Brick");
    brick->SetMap(StandardMap::Diffuse, Paint("brick.bmp", 4, 4, Gray(1)));
    brick->SetMap(StandardMap::SelfIllumination, light);
    auto* house = scene->Make<Material>(MultiMaterialClass, "House");
    house->subMaterials = {layers, brick};
    Mesh box = MakeBox({0, 0, 0}, {1, 1, 1});
    box.MakeMap(2) = *box.Map(1);
    Show(house, box);
    exporter->options.splitMesh = true;
    Export();
    // "_SM1" is the part with the second material, counted from 0. The light's material is named
    // after the brick that it lies on.
    EXPECT_GE(Find("on House_SM1")->GetActiveMesh()->FindChannelOfMaterial(FindMaterial("Brick_Lightmap")),
              0);
}

TEST_F(MaterialConversion, TheReportNamesWhatIsMissing)
{
    auto missing = scene->Make<BitmapTexture>();
    missing->file.name = "missing.bmp";
    Add("Missing", missing);
    // A width of 6 is no power of two, so the report gives the size.
    Add("Odd", Paint("odd.bmp", 6, 4, Color{1, 0, 0}));
    BitmapTexture* strange = Paint("image.bmp", 4, 4, Color{1, 0, 0});
    // Renamed after painting, so no image can be read under the name that the material holds.
    strange->file.name = "image.psd";
    Add("Unreadable", strange);
    Add("Also unreadable", strange);
    AddGroup({0x7777, 1}, "Of no known class", {});
    // Two empty slots must not stop the export. The report isn't asked about them.
    AddGroup(CompositeMaterialClass, "Empty", {nullptr, nullptr});
    exporter->options.reportLevel = 3;
    Export();

    const std::string report = exporter->ReportText();
    for (const char* part :
         {"missing.bmp : file not found...", "Not converted: image missing.bmp", "odd.bmp :w:6 - h:4",
          "Not converted: image image.psd", "Not converted: material Of no known class"})
        EXPECT_NE(report.find(part), std::string::npos) << part;
    // The first place found is also the last: two materials use the image, but it is reported
    // once.
    EXPECT_EQ(report.find("image image.psd"), report.rfind("image image.psd"));
    const QXTexture* texture = FindMaterial("Missing")->GetTexture();
    // The texture is kept with its file name even though no pixels could be read.
    ASSERT_NE(texture, nullptr);
    EXPECT_STREQ(texture->SlotFileName(0), "missing.bmp") << "the application may have it";
}
