#pragma once

#include "tests/maxplugin/Dice.h"
#include "tests/maxplugin/RandomScene.h"

#include <optional>
#include <string>
#include <utility>

/// Makes the materials of a random scene, and the map channels that their images lie on.
class RandomSurfaces
{
public:
    RandomSurfaces(Scene& scene, SceneKinds& kinds, Dice forLayers)
        : scene(scene), kinds(kinds), forLayers(std::move(forLayers))
    {}

    /// Makes the files of some images, which all scenes show.
    static void PaintImages(Scene& scene, const std::string& folder);
    /// Of all pixels; nothing for an image that has no file.
    static std::optional<Color> ColorOf(const BitmapTexture& image);

    Material* MakeMaterial(Dice from);
    /// One for all nodes: for three kinds of faces, of which the first two have a layer of their own each.
    Material* LayeredMaterial();
    /// Gives the mesh coordinates, colours and numbers. The node says which channel holds the numbers.
    void Paint(Mesh& mesh, Node& node, Dice from);
    void Paint(PatchMesh& patches, Dice from);

private:
    static constexpr int ImageChannels = 3;

    bool May(Dice& from, const char* kind, float chance) { return from.Chance(chance) && kinds.Allow(kind); }
    StandardMaterial* MakeStandard(Dice from, bool mayHaveLight);
    /// Shows nothing but light, which lies over others.
    StandardMaterial* MakeBakedLight(Dice from);
    Material* MakeGroup(ClassId classId, Dice from);
    /// Gives all parts the same light, of which files have one for each mesh.
    void Light(const Material& group, Dice from);
    BitmapTexture* MakeImage(Dice from, int mapChannel);

    Scene& scene;
    SceneKinds& kinds;
    Dice forLayers;
    Material* layeredMaterial = nullptr;
    int materialCount = 0;
    int imageCount = 0;
};
