#pragma once

#include "entities/RenderClasses.h"
#include "geometry/material/RQXMaterial.h"
#include "geometry/material/RQXTexture.h"
#include "tests/support/EngineTest.h"

/// A test with textures and materials, and without a render engine.
class MaterialTest : public EngineTest
{
protected:
    MaterialTest()
    {
        RQXRegisterRenderClasses();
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
