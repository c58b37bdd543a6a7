#pragma once

#include "tests/maxplugin/Dice.h"
#include "tests/maxplugin/RandomScene.h"

/// Makes the materials of a random scene, and the map channels that their images lie on.
class RandomSurfaces
{
public:
    RandomSurfaces(Scene& scene, SceneKinds& kinds) : scene(scene), kinds(kinds) {}

    Material* MakeMaterial(Dice from);
    /// Gives the mesh coordinates, colours and numbers. The node says which channel holds the numbers.
    void Paint(Mesh& mesh, Node& node, Dice from);
    void Paint(PatchMesh& patches, Dice from);

private:
    static constexpr int ImageChannels = 3;

    bool May(Dice& from, const char* kind, float chance) { return from.Chance(chance) && kinds.Allow(kind); }
    StandardMaterial* MakeStandard(Dice from, bool mayHaveLight);
    Material* MakeGroup(ClassId classId, Dice from);
    /// Gives all parts the same light, of which files have one for each mesh.
    void Light(const Material& group, Dice from);
    BitmapTexture* MakeImage(Dice from, int mapChannel);

    Scene& scene;
    SceneKinds& kinds;
    int materialCount = 0;
    int imageCount = 0;
};
