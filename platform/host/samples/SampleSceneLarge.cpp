/*
 * Builds a scene of great size over 100 frames. The materials come first, since the helper that
 * adds nodes picks one for each node by its place number. The same number sets the node's position
 * on a grid, so the places given to the stones, the face and the flag also keep these apart.
 */
#include "platform/host/samples/SampleParts.h"

#include <cmath>

/// What takes an exporter time, each thing once: a mesh of 200,000 faces, 2,000 nodes that share a few small
/// ones, 100 images of 512 x 512, 20 blend shapes, and a mesh that moves in each of 100 frames.
std::unique_ptr<Scene> MakeLargeScene(const std::string& mapFolder)
{
    auto scene = std::make_unique<Scene>();
    scene->animationRange = {0, Frame(100)};
    SampleImages images(*scene, mapFolder);

    std::vector<Material*> materials;
    for (int i = 0; i < 100; i++) {
        std::string name = "pattern" + std::to_string(i);
        auto shade = static_cast<float>(i) / 100;
        auto material = scene->Make<StandardMaterial>(name);
        material->SetMap(StandardMap::Diffuse,
                         images.Paint(name + ".bmp", 512, 512, [shade](float u, float v) {
                             return Color{u, v, shade};
                         }));
        materials.push_back(material);
    }

    auto add = [&](const std::string& name, HostObject* object, int place) {
        Node* node = scene->AddNode(name, object);
        node->material = materials[static_cast<std::size_t>(place) % materials.size()];
        // Fifty places make a row, 4 units apart: place 73 gets material 73 and stands at x = 92,
        // y = 4.
        Place(*scene, node, {static_cast<float>(place % 50) * 4, static_cast<float>(place / 50) * 4, 0});
    };

    Mesh land = MakeSheet(400, 250, 400, 250);
    for (Point3& point : land.vertices)
        point.z = std::sin(point.x / 10) * std::cos(point.y / 7);
    add("Land", scene->Make<TriObject>(std::move(land)), 0);

    std::vector<HostObject*> stones;
    for (int i = 0; i < 20; i++)
        stones.push_back(scene->Make<TriObject>(MakeBox({0, 0, 0}, {1, 1, 1 + static_cast<float>(i) / 10})));
    for (int i = 0; i < 2000; i++)
        add("Stone" + std::to_string(i), stones[static_cast<std::size_t>(i) % stones.size()], i);

    Mesh face = MakeSheet(40, 40, 4, 4);
    auto morpher = scene->Make<Morpher>();
    for (int i = 0; i < 20; i++) {
        MorphChannel& channel = morpher->MakeChannel(i + 1);
        channel.name = "Shape" + std::to_string(i);
        channel.target = face.vertices;
        // Shape i is highest where x = (i - 10) / 5, so the peak wanders from -2 for the first to
        // 1.8 for the last. The targets start from the vertices of face, which may therefore be
        // moved away only after this loop.
        for (Point3& point : channel.target)
            point.z += std::exp(-std::abs(point.x * 5 + 10 - static_cast<float>(i)));
    }
    add("Face",
        scene->Make<DerivedObject>(scene->Make<TriObject>(std::move(face)), std::vector<Modifier*>{morpher}),
        2000);

    // The phase grows by 1 every ten frames, so no two neighbouring frames show the same mesh.
    auto wind = scene->Make<PointDeformer>([](const Point3& point, TimeValue t) {
        return point + Point3{0, 0, std::sin(point.x + static_cast<float>(t) / Frame(10))};
    });
    add("Flag",
        scene->Make<DerivedObject>(scene->Make<TriObject>(MakeSheet(60, 40, 6, 4)),
                                   std::vector<Modifier*>{wind}),
        2001);
    return scene;
}
