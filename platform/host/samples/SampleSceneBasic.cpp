#include "platform/host/samples/SampleParts.h"

/// Triangle meshes, groups, helpers and instances, without materials and animation.
std::unique_ptr<Scene> MakeBasicScene()
{
    auto scene = std::make_unique<Scene>();
    auto dummy = scene->Make<ParametricObject>(HelperSuperClass, DummyObjectClass, "Dummy");

    // A box with a colour on each side; the sides meet in hard edges.
    Mesh box = MakeBox({-1, -2, 0}, {1, 2, 3});
    MapChannel& colors = box.MakeMap(MapChannelNumber::VertexColor);
    colors.vertices = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 0}, {1, 0, 1}, {0, 1, 1}};
    for (const Face& face : box.faces) {
        auto color = static_cast<std::uint32_t>(face.materialId);
        colors.faces.push_back({color, color, color});
    }
    auto crate = scene->Make<TriObject>(box);
    Node* first = scene->AddNode("Crate", crate);
    Place(*scene, first, {10, 20, 30});
    first->selected = true;
    Place(*scene, scene->AddNode("CrateCopy", crate), {-10, 0, 0},
          Quat::FromAngleAxis(Degrees(90), {0, 0, 1}), {1, 1, 2});

    // A group of a smooth shape and of a second group; a mesh that is made from parameters in that.
    Node* team = scene->AddNode("Team", dummy);
    team->groupHead = true;
    Place(*scene, team, {0, 50, 0});
    Mesh gem;
    gem.vertices = {{0, 0, -1}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}, {0, 0, 1}};
    for (std::uint32_t i = 1; i <= 4; i++) {
        std::uint32_t next = i % 4 + 1;
        gem.faces.push_back({{5, i, next}, 1});
        gem.faces.push_back({{0, next, i}, 1});
    }
    Place(*scene, scene->AddNode("Gem", scene->Make<TriObject>(gem), team), {0, 0, 5});
    Node* pair = scene->AddNode("Pair", dummy, team);
    pair->groupHead = true;
    Place(*scene, pair, {5, 0, 0});
    auto brick =
        scene->Make<ParametricObject>(GeometrySuperClass, BoxObjectClass, "Box", TriangleObjectClass, [] {
            return std::make_unique<TriObject>(MakeBox({0, 0, 0}, {2, 1, 1}));
        });
    Place(*scene, scene->AddNode("Brick", brick, pair), {1, 1, 1});
    Node* second = scene->AddNode("BrickCopy", brick, pair);
    Place(*scene, second, {1, 1, 3});
    second->selected = true;

    // A helper that carries a mesh nobody sees.
    Node* marker = scene->AddNode("Marker", dummy);
    Place(*scene, marker, {0, 0, -10});
    Node* unseen = scene->AddNode("Unseen", scene->Make<TriObject>(MakeSheet(2, 1, 4, 2)), marker);
    Place(*scene, unseen, {0, 3, 0});
    unseen->hidden = true;
    return scene;
}
