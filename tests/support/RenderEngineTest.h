#pragma once

#include "Sources/objects/QXClassDefinition.h"
#include "entities/RQX3dEntity.h"
#include "tests/support/EngineTest.h"
#include "tests/support/FakeRenderContext.h"
#include "tests/support/RecordingRasterizer.h"

/// Registers the render engine, which then draws with the recording rasterizer, for the next engine contexts.
void RegisterRecordingRenderEngine();

/// A test with a render engine over the recording rasterizer.
class RenderEngineTest : public EngineTest
{
protected:
    RenderEngineTest();

    /// Objects of the class are made as T from now on.
    template <class T>
    static void UseClass(QXClassId id)
    {
        QXClassCallbacks& callbacks = QXGetClassRecord(id).callbacks;
        callbacks.create = &QXCreateObjectOf<T>;
        callbacks.release = &QXReleaseObjectOf<T>;
    }

    RQX3dEntity* CreateEntity(const char* name = nullptr)
    {
        return Create<RQX3dEntity>(QXClassIds::Entity3d, name);
    }

    /// From now on the bone alone moves the entity's mesh, which rests where it is.
    static void HangOnBone(RQX3dEntity& entity, RQX3dEntity* bone);

    RQXRenderManager* manager; ///< of the first context
};
