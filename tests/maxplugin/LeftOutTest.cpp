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
        auto* skin = scene->Make<Skin>();
        skin->bones = {bone};
        std::vector<Modifier*> modifiers{above, skin, below};
        std::erase(modifiers, nullptr);
        Node* node = Add(name, scene->Make<DerivedObject>(scene->Make<TriObject>(MakeSheet(1, 1, 2, 2)),
                                                          std::move(modifiers)));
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

    Node* bone = Add("Bone", scene->Make<ParametricObject>(HelperSuperClass, DummyObjectClass, "Dummy"));
};

TEST_F(LeftOut, ReportNamesWhatFilesHaveNoPlaceFor)
{
    auto* stretch = scene->Make<PointDeformer>([](const Point3& point, TimeValue) { return point * 2; },
                                               [](TimeValue) { return Interval::Forever(); });
    auto* wave = scene->Make<PointDeformer>([](const Point3& point, TimeValue t) {
        return point + Point3{0, 0, static_cast<float>(t)};
    });
    AddSkin("Face", nullptr, wave);
    AddSkin("Suit", stretch, nullptr);
    AddSkin("Glove", nullptr, stretch);

    TextureMap* noise = scene->Make<TextureMap>(ClassId{0x234, 0});
    BitmapTexture* turned = MakeImage("turned.bmp");
    turned->angle = 1;
    BitmapTexture* image = MakeImage("image.bmp");
    const auto show = [&](const char* name, std::map<int, TextureMap*> maps) {
        Add(name, scene->Make<TriObject>(MakeSheet(1, 1, 2, 2)))->material = MakeMaterial(name, maps);
    };
    show("Marble", {{StandardMap::Diffuse, noise}});
    show("Parquet", {{StandardMap::Diffuse, turned}});
    show("Lake",
         {{StandardMap::Diffuse, image}, {StandardMap::Bump, image}, {StandardMap::Reflection, image}});
    show("Brick", {{StandardMap::Diffuse, image}, {StandardMap::Bump, image}});

    Mesh box = MakeBox({0, 0, 0}, {1, 1, 1});
    for (int channel = 2; channel <= 9; ++channel)
        box.MakeMap(channel) = *box.Map(1);
    Node* room = Add("Room", scene->Make<TriObject>(box));
    room->material = scene->Make<Material>(MultiMaterialClass, "Sides");
    room->material->subMaterials = {
        MakeMaterial("Floor", {{StandardMap::Diffuse, image}}),
        MakeMaterial("Walls", {{StandardMap::Diffuse, image},
                               {StandardMap::SelfIllumination, MakeImage("light.bmp", 2)}})};

    auto* camera = scene->Make<CameraObject>(CameraState{.orthographic = true});
    camera->validity = Interval::Instant(0);
    Add("Eye", camera);
    Node* tilted =
        Add("Tilted Eye", scene->Make<CameraObject>(CameraState{.manualClip = true, .nearClip = 0.5f}));
    tilted->target = bone;
    Place(*scene, tilted, {0, 0, 9}, Quat::FromAngleAxis(1, {0, 1, 0}));
    auto* light = scene->Make<LightObject>(LightState());
    light->validity = Interval::Instant(0);
    Add("Lamp", light);

    exporter->options.reportLevel = ReportLevel::Steps;
    exporter->options.forceAllUVs = true;
    Export();

    std::set<std::string> lines;
    const std::string& report = exporter->ReportText();
    constexpr std::string_view start = "Left out: ";
    for (std::size_t at = report.find(start); at != std::string::npos; at = report.find(start, at + 1))
        lines.insert(report.substr(at + start.size(), report.find("\r\n", at) - at - start.size()));
    EXPECT_EQ(lines, (std::set<std::string>{
                         "all but the bones that moves Face",
                         "order of bones and modifiers in Suit",
                         "diffuse map, which is no image, of Marble",
                         "turn of the image of Parquet",
                         "bumps of Lake",
                         "lightmaps of some faces of Room",
                         "further map channels of Room",
                         "view outside the environment range of Eye",
                         "parallel view of Eye",
                         "changes of the lens of Eye",
                         "view nearer than 1 unit of Tilted Eye",
                         "roll of Tilted Eye",
                         "light beyond 200 units of Lamp",
                         "changes of colour and cone of Lamp",
                     }))
        << report;
}
} // namespace
