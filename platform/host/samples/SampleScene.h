#pragma once

#include "platform/host/HostScene.h"

#include <memory>
#include <string>
#include <vector>

/// The names that MakeSampleScene knows: "basic" holds meshes, groups, helpers and instances, "whole"
/// everything that an exporter meets, "large" what takes it time.
HOST_API std::vector<std::string> SampleSceneNames();

/// A scene written in code; null for an unknown name. The images of its materials are written into the
/// folder, which is made when it is missing and becomes one of the host's map folders.
HOST_API std::unique_ptr<Scene> MakeSampleScene(const std::string& name, const std::string& mapFolder);
