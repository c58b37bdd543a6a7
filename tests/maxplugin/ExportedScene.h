/*
 * Fixture for tests that look at an export from the engine's side. A test fills the scene, Export
 * writes it to a file and loads that into a new context, and Find fetches entities from there by
 * name. Each load replaces the context, so entities found earlier must not be used after it.
 */
#pragma once

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "entities/RQX3dEntity.h"
#include "maxplugin/ExportEngine.h"
#include "platform/host/samples/SampleParts.h"
#include "tests/maxplugin/ExporterTest.h"
#include "tests/support/SceneFileReader.h"

#include <memory>
#include <string>

/// Exports the host's scene and reads the file into a context of its own.
class ExportedSceneTest : public ExporterTest
{
protected:
    ExportedSceneTest()
    {
        EXPECT_EQ(PluginLoad(nullptr), 1);
        auto empty = std::make_unique<Scene>();
        scene = empty.get();
        GetCOREInterface()->OpenScene(std::move(empty));
        exporter = std::make_unique<Max2Zko>();
        exporter->options.reportLevel = 0;
    }
    // The exporter and the context go before the plugin is unloaded, the reverse of how they came.
    ~ExportedSceneTest() override
    {
        exporter.reset();
        CloseLoaded();
        PluginUnload();
    }

    // Keeps the scene member in step with the host, which takes ownership.
    void OpenScene(std::unique_ptr<Scene> opened)
    {
        scene = opened.get();
        GetCOREInterface()->OpenScene(std::move(opened));
    }

    // A failed ASSERT leaves only this helper, not the test; the context loaded before then stays.
    void Export(bool onlySelected = false)
    {
        const std::string target = folder.File("scene.zko");
        ASSERT_EQ(exporter->ExportScene(target.c_str(), GetCOREInterface(), onlySelected), 1);
        Load(target);
    }

    void Load(const std::string& fileName)
    {
        CloseLoaded();
        file = std::make_unique<SceneFileReader>(fileName);
        ASSERT_EQ(QXNewContext(loaded, nullptr, nullptr), QXResults::Ok);
        file->LoadInto(*loaded);
    }

    // The cast is unchecked, so T must fit classId. A missing object fails the test and gives
    // null.
    template <class T = RQX3dEntity>
    T* Find(const char* name, QXClassId classId = QXClassIds::Object3d)
    {
        QXObject* found = loaded->FindObjectByName(name, classId);
        EXPECT_NE(found, nullptr) << name;
        return static_cast<T*>(found);
    }

    Scene* scene = nullptr;
    std::unique_ptr<Max2Zko> exporter;
    std::unique_ptr<SceneFileReader> file;
    QXEngineContext* loaded = nullptr;

private:
    void CloseLoaded()
    {
        if (loaded)
            QXDeleteContext(loaded);
        loaded = nullptr;
    }
};
