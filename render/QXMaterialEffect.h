#pragma once

#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

#include <cstdint>

class QXMaterial;
class QXRenderContext;

/// Numbers of the built-in material effects. Files hold them.
struct QXMaterialEffect
{
    enum : int
    {
        None = 0,
        TexGen = 1,
        TexGenWithReferential = 2,
        EnvironmentBumpMap = 3,
        FloorDotProduct3Lighting = 4,
        Combine2Textures = 5,
        Combine3Textures = 6,
        FirstAdded = 7,
        Limit = 64, ///< a material has room for smaller numbers
    };
};

/// How texture coordinates are generated, as parameters hold it.
struct QXTexGenMode
{
    enum : int
    {
        None = 0,
        Transform = 1,
        Reflect = 2,
        Chrome = 3,
        Planar = 4,
        Project = 5,
        FirstSet = 6, ///< the texture coordinates 0 of the mesh, and so on
        LastSet = 13,
        CubeMapReflect = 31,
        CubeMapSkyMap = 32,
        CubeMapNormals = 33,
        CubeMapPositions = 34,
    };
};

/// What a material effect has done to the texture stages.
struct QXMaterialEffectResult
{
    enum : std::uint32_t
    {
        Nothing = 0,
        Coordinates = 0x1, ///< the stage's coordinate source and texture matrix are set
        Textures = 0x2,    ///< all textures and stages are set
    };
};

/// One entry of the render manager's table of material effects.
struct QXMaterialEffectInfo
{
    /// Answers QXMaterialEffectResult.
    using Function = std::uint32_t (*)(QXRenderContext* renderContext, QXMaterial* material, int stage,
                                       std::intptr_t argument);

    int index = 0;
    JxString name;
    JxString description;
    JxString previewImage;
    int textureCount = 0; ///< besides the material's own
    int requiredTextureCount = 0;
    JxString textureNames[3];
    Function callback = nullptr; ///< null for the built-in effects
    std::intptr_t callbackArgument = 0;
    QXGuid parameterType{}; ///< (0, 0) when the effect has no parameter
    JxString parameterDescription;
    JxString parameterDefault;
};
