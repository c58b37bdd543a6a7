#pragma once

#include "entities/Entity3d.h"
#include "entities/RenderClasses.h"
#include "tests/support/EngineTest.h"
#include "tests/support/FakeRenderEngine.h"

/// A test with all classes of the render engine and a render manager.
class RenderEngineTest : public EngineTest
{
protected:
    RenderEngineTest()
    {
        RQXRegisterRenderClasses();
        MakeContext();
        manager = new FakeRenderManager(context);
    }

    RQX3dEntity* CreateEntity(const char* name = nullptr)
    {
        return Create<RQX3dEntity>(QXClassIds::Entity3d, name);
    }

    FakeRenderManager* manager;
};
