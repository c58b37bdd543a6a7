/*
 * Puts a scene together from things that an export can't keep whole, exports it once as a level
 * and compares the report with a list of what was left out. The helpers add nodes, skinned sheets,
 * materials and images to the scene of the fixture. Some nodes are there to stay out of the list,
 * which shows that the report doesn't complain about what the file can hold. Lines are gathered
 * without regard to their order, but a doubled or additional one fails the test.
 */
#include "platform/host/HostClassIds.h"
#include "platform/host/HostModifiers.h"
#include "tests/maxplugin/ExportedScene.h"

namespace {
class LeftOut : public ExportedSceneTest
{
protected:
    Node* Add(const char* name, HostObject* object)
    {
        Node* node = scene->AddNode(name, object);
        Place(*scene, node, {0, 0, 0});
        return node;
    }

    /// A sheet that follows a bone. The others work above and below it.
    Node* AddSkin(const char* name, Modifier* above, Modifier* below)
    {
        // Either neighbour may be null and is then dropped from the list, which runs from the
        // uppermost modifier to the lowest.
        auto* skin = scene->Make<Skin>();
        skin->bones = {bone};
        std::vector<Modifier*> modifiers{above, skin, below};
        std::erase(modifiers, nullptr);
        Node* node = Add(name, scene->Make<DerivedObject>(scene->Make<TriObject>(MakeSheet(1, 1, 2, 2)),
                                                          std::move(modifiers)));
        // Four lists, one for each corner of the sheet, give bone 0 the full weight. The node has
        // to exist by now, as binding takes it.
        skin->Bind(node, std::vector<std::vector<BoneInfluence>>(4, {{0, 1}}));
        return node;
    }

    StandardMaterial* MakeMaterial(const char* name, std::map<int, TextureMap*> maps)
    {
        auto* material = scene->Make<StandardMaterial>(name);
        for (const auto& [slot, map] : maps)
            material->SetMap(slot, map);
        return material;
    }

    BitmapTexture* MakeImage(const char* name, int mapChannel = 1)
    {
        auto* image = scene->Make<BitmapTexture>();
        image->file.name = name;
        image->mapChannel = mapChannel;
        return image;
    }

    // Made before the body of the test runs but after the base class, whose scene it needs. The
    // skins and the target of a camera use it.
    Node* bone = Add("Bone", scene->Make<ParametricObject>(HelperSuperClass, DummyObjectClass, "Dummy"));
};

TEST_F(LeftOut, ReportNamesWhatFilesHaveNoPlaceFor)
{
    // Gives the same shape at any time and says so with its interval, while wave moves points by
    // the time itself. Below the bones the first costs nothing, so Glove has no line, but the
    // second is reported for Face.
    auto* stretch = scene->Make<PointDeformer>([](const Point3& point, TimeValue) { return point * 2; },
                                               [](TimeValue) { return Interval::Forever(); });
    auto* wave = scene->Make<PointDeformer>([](const Point3& point, TimeValue t) {
        return point + Point3{0, 0, static_cast<float>(t)};
    });
    AddSkin("Face", nullptr, wave);
    AddSkin("Suit", stretch, nullptr);
    AddSkin("Glove", nullptr, stretch);
    // Without bones the same wave gets another kind of message, which is looked for at the end.
    Add("Grass", scene->Make<DerivedObject>(scene->Make<PatchObject>(), std::vector<Modifier*>{wave}));

    TextureMap* noise = scene->Make<TextureMap>(ClassId{0x234, 0});
    BitmapTexture* turned = MakeImage("turned.bmp");
    turned->angle = 1;
    BitmapTexture* image = MakeImage("image.bmp");
    const auto show = [&](const char* name, std::map<int, TextureMap*> maps) {
        Add(name, scene->Make<TriObject>(MakeSheet(1, 1, 2, 2)))->material = MakeMaterial(name, maps);
    };
    show("Marble", {{StandardMap::Diffuse, noise}});
    show("Parquet", {{StandardMap::Diffuse, turned}});
    // Image, bumps and reflection are one more than the material keeps, and the bumps give way.
    // Brick has just image and bumps and isn't reported.
    show("Lake",
         {{StandardMap::Diffuse, image}, {StandardMap::Bump, image}, {StandardMap::Reflection, image}});
    show("Brick", {{StandardMap::Diffuse, image}, {StandardMap::Bump, image}});

    BitmapTexture* tiled = MakeImage("mesh.bmp");
    tiled->uTiling = 16;
    // The tiling puts the mask on other coordinates than the image it belongs to. Leaf, whose two
    // maps lie alike, has no line.
    show("Fence", {{StandardMap::Diffuse, image}, {StandardMap::Opacity, tiled}});
    show("Leaf", {{StandardMap::Diffuse, image}, {StandardMap::Opacity, MakeImage("leaf.bmp")}});
    show("Netting", {{StandardMap::Opacity, turned}});
    show("Facade", {{StandardMap::Diffuse, image}, {StandardMap::SelfIllumination, image}});

    Material* const faded = MakeMaterial("Faded", {});
    // Set here because MakeMaterial passes no strength.
    faded->SetMap(StandardMap::Diffuse, image, 0.5f);
    Add("Wall", scene->Make<TriObject>(MakeSheet(1, 1, 2, 2)))->material = faded;

    // On channel 2 a layer is drawn, but not where the light of a shell takes its place.
    auto* ground = scene->Make<Material>(CompositeMaterialClass, "Ground");
    // Path lies on channel 1 like Grass beneath it and is reported, while Snow on channel 2 is
    // not. In Hill it is Snow that has to go, because of the baked light.
    ground->subMaterials = {MakeMaterial("Grass", {{StandardMap::Diffuse, image}}),
                            MakeMaterial("Path", {{StandardMap::Diffuse, image}}),
                            MakeMaterial("Snow", {{StandardMap::Diffuse, MakeImage("snow.bmp", 2)}})};
    Add("Garden", scene->Make<TriObject>(MakeSheet(1, 1, 2, 2)))->material = ground;
    auto* hill = scene->Make<Material>(CompositeMaterialClass, "Hill");
    hill->subMaterials = {ground->subMaterials[0], ground->subMaterials[2]};
    Material* const baked =
        MakeMaterial("Baked", {{StandardMap::SelfIllumination, MakeImage("light.bmp", 3)}});
    // Both shells share Hill, yet its lost layer may be reported just once.
    for (const char* name : {"Park", "Second Park"})
        Add(name, scene->Make<TriObject>(MakeSheet(1, 1, 2, 2)))->material =
            scene->Keep(MakeShellMaterial("Shell", hill, baked, 0));

    PatchMesh patches;
    patches.vertices = {{0, 0, 0}, {3, 0, 0}, {3, 3, 0}, {0, 3, 0}};
    patches.vectors.resize(12);
    patches.patches.push_back({});
    patches.patches[0].vertices = {0, 1, 2, 3};
    patches.BuildEdges();
    patches.MakeMap(1).vertices = {{0, 0, 0}};
    patches.MakeMap(1).patches = {{0, 0, 0, 0}};
    Node* const quilt = Add("Quilt", scene->Make<PatchObject>(patches));
    quilt->material = MakeMaterial("Squares", {{StandardMap::Diffuse, image}});
    // Asks for the image on each patch, whatever the coordinates made above say.
    quilt->material->ownRequirements = MaterialRequirements::FaceMap;

    Mesh box = MakeBox({0, 0, 0}, {1, 1, 1});
    // Together with channel 1 this makes nine, and forceAllUVs below asks for all of them.
    for (int channel = 2; channel <= 9; ++channel)
        box.MakeMap(channel) = *box.Map(1);
    Node* room = Add("Room", scene->Make<TriObject>(box));
    room->material = scene->Make<Material>(MultiMaterialClass, "Sides");
    room->material->subMaterials = {
        MakeMaterial("Floor", {{StandardMap::Diffuse, image}}),
        MakeMaterial("Walls", {{StandardMap::Diffuse, image},
                               {StandardMap::SelfIllumination, MakeImage("light.bmp", 2)}})};

    auto* camera = scene->Make<CameraObject>(CameraState{.orthographic = true});
    // A state that holds at time 0 alone tells that the lens changes later, without any keys. The
    // lamp below does the same for its colour and cone.
    camera->validity = Interval::Instant(0);
    Add("Eye", camera);
    Node* tilted =
        Add("Tilted Eye", scene->Make<CameraObject>(CameraState{.manualClip = true, .nearClip = 0.5f}));
    tilted->target = bone;
    Place(*scene, tilted, {0, 0, 9}, Quat::FromAngleAxis(1, {0, 1, 0}));
    auto* light = scene->Make<LightObject>(LightState());
    light->validity = Interval::Instant(0);
    Add("Lamp", light);

    scene->environment.effects.push_back(std::make_unique<AtmosphericEffect>(
        AtmosphericEffect{.name = "Mist", .fogType = AtmosphericEffect::LayeredFog}));

    exporter->options.SetMode(ExportMode::Level);
    exporter->options.reportLevel = ReportLevel::Steps;
    exporter->options.forceAllUVs = true;
    exporter->options.exportAlphaMap = true;
    exporter->options.shellMaterialExportBoth = true;
    Export();

    std::multiset<std::string> lines;
    const std::string& report = exporter->ReportText();
    constexpr std::string_view start = "Left out: ";
    // The start has 10 characters. With a match at 100 and the line's end at 121, the text taken
    // is the 11 characters from 110 on, such as "effect Mist".
    for (std::size_t at = report.find(start); at != std::string::npos; at = report.find(start, at + 1))
        lines.insert(report.substr(at + start.size(), report.find("\r\n", at) - at - start.size()));
    EXPECT_EQ(lines, (std::multiset<std::string>{
                         "all but the bones that moves Face",
                         "order of bones and modifiers in Suit",
                         "diffuse map, which is no image, of Marble",
                         "turn of the image of Parquet",
                         "bumps of Lake",
                         "coordinates of the opacity map of Fence",
                         "coordinates of the opacity map of Netting",
                         "lightmap of Facade",
                         "strength of the missing image of Faded",
                         "layer Path of Ground",
                         "layer Snow of Hill",
                         "images on each patch of Quilt",
                         "lightmaps of some faces of Room",
                         "further map channels of Room",
                         "view outside the environment range of Eye",
                         "parallel view of Eye",
                         "changes of the lens of Eye",
                         "view nearer than 1 unit of Tilted Eye",
                         "roll of Tilted Eye",
                         "light beyond 200 units of Lamp",
                         "changes of colour and cone of Lamp",
                         "effect Mist",
                     }))
        << report;
    EXPECT_NE(report.find("Not converted: deformation of Grass\r\n"), std::string::npos) << report;
    // Neither camera of this scene has the name of the starting camera.
    EXPECT_NE(report.find("Not in the file: starting camera Camera01\r\n"), std::string::npos) << report;
}
} // namespace
