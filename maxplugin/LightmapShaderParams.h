#pragma once

#include <optional>
#include <string>

class Material;

/// What a material's Lightmap effect shows in the viewports.
struct LightmapShaderParams
{
    std::string lightmapFile;
    std::string diffuseFile;
    bool lightmapOn = false;
    bool diffuseOn = false;
    int lightmapChannel = 3;
};

/// Nothing for materials that don't show the effect.
std::optional<LightmapShaderParams> ReadLightmapShader(Material& material);
