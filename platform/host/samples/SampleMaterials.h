#pragma once

#include "platform/host/samples/SampleParts.h"

// The materials of the whole sample scene. For the host's own use.

struct SampleMaterials
{
    Material* box = nullptr;        ///< three slots; slot 0 has a light map on channel 2
    Material* faceMapped = nullptr; ///< shows its image on each face
    Material* swatches =
        nullptr; ///< one slot for each kind of standard material, an empty one, and a nested multi
    Material* lit = nullptr;   ///< two with the Lightmap effect, on channel 3, over the same image
    Material* shell = nullptr; ///< shows its baked material, which has a light map alone
    Material* blend = nullptr;
    Material* layers = nullptr;     ///< three layers, on the channels 1 to 3
    Material* twoLayered = nullptr; ///< two slots, each of two layers
    Material* unknown = nullptr;    ///< of a class that no exporter knows
};

SampleMaterials MakeSampleMaterials(Scene& scene, const std::string& mapFolder);
