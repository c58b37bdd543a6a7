#pragma once

#include "Sources/QXClassDefinition.h"
#include "geometry/material/RQXMaterial.h"
#include "geometry/material/RQXTexture.h"
#include "tests/support/EngineTest.h"

inline constexpr QXClassDefinition MaterialClasses[] = {
    {.name = "RQXTexture",
     .id = QXClassIds::Texture,
     .parent = QXClassIds::BeObject,
     .typeName = "Texture",
     .parameterGuid = {0x155B2870, 0x183679F8},
     .create = &QXCreateObjectOf<RQXTexture>,
     .release = &QXReleaseObjectOf<RQXTexture>},
    {.name = "RQXMaterial",
     .id = QXClassIds::Material,
     .parent = QXClassIds::BeObject,
     .typeName = "Material",
     .parameterGuid = {0x55AB12CD, 0x22AE6A8B},
     .create = &QXCreateObjectOf<RQXMaterial>,
     .release = &QXReleaseObjectOf<RQXMaterial>,
     .toldOf = {QXClassIds::Texture},
     .dependencyDefaults = {1, 0, 0, 1},
     .optionCounts = {1, 1, 0, 1},
     .options = {{"Texture"}}},
};

/// A test with textures and materials, and without a render engine.
class MaterialTest : public EngineTest
{
protected:
    MaterialTest()
    {
        QXRegisterClassTable<MaterialClasses>();
        QXBuildClassHierarchy();
        MakeContext();
    }

    RQXTexture* CreateTexture(const char* name = nullptr)
    {
        return Create<RQXTexture>(QXClassIds::Texture, name);
    }
    RQXMaterial* CreateMaterial(const char* name = nullptr)
    {
        return Create<RQXMaterial>(QXClassIds::Material, name);
    }
};

/// Save flags with which a state without a file holds all that it can.
inline constexpr std::uint32_t WholeState = 0xFFFFF000;
