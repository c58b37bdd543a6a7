#pragma once

#include "mathlib/containers/JxArray.h"

#include <cstdint>

class QXMaterial;

/// One layer of a layered material: how its material is drawn over those below.
struct GeTextureStage
{
    QXMaterial* material = nullptr;
    bool active = true;
    bool lit = true;
    std::uint32_t sourceBlend = 5; ///< source alpha
    std::uint32_t destBlend = 6;   ///< inverse source alpha

    friend bool operator==(const GeTextureStage&, const GeTextureStage&) = default;
};

/// A material of several layers, the lowest first.
struct GeTextureLayers
{
    /// Answers the stage's index; -1, and nothing is added, without a material. A stage that multiplies
    /// darkens what lies below in place of covering it by its alpha.
    int AddStage(QXMaterial* material, bool active, bool lit, bool multiplies = false);

    QXMaterial* base = nullptr; ///< the lowest layer, which faces carry
    JxArray<GeTextureStage> stages;
};
