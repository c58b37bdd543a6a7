#pragma once

#include "mathlib/containers/QXGuid.h"

#include <cstdint>

class QXParameterManager;

/// When an entity is drawn with how much detail: the value of its attribute "LOD Object". Fractions of the
/// screen are those of its height that the entity covers. Files hold it as it is.
struct LODOptions
{
    enum : std::uint32_t
    {
        Alpha = 1,          ///< fades out when it is small
        MultipleMeshes = 2, ///< takes the one of its meshes that has the right number of faces
        CharacterAnimation = 4,
        PatchMesh = 8,
    };
    static constexpr QXGuid ParameterType{0x2B2D2F43, 0x02AB7BC5};

    std::uint32_t flags = 0;
    float screenMag = 0.4f; ///< from this fraction on it has the detail facesMag
    float screenMin = 0.01f;
    float facesMag = 1.0f;
    float facesMin = 0.02f;
    float screenAlphaMag = 0.1f; ///< from this fraction on it is opaque
    float screenAlphaMin = 0.05f;
};

void RegisterLODOptionsType(QXParameterManager& parameters);
