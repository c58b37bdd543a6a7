#pragma once

#include "maxplugin/options/ExportOptions.h"
#include "platform/host/HostScene.h"

#include <cstdint>
#include <memory>
#include <set>
#include <string>

/// The kinds of things that random scenes are made of, by the names under which RandomScene.cpp asks for
/// them. Leaving one out changes nothing else in the scene of a seed, so one can find out what a fault needs.
struct SceneKinds
{
    /// Kinds that the exporter doesn't bring into the file as they are. Whoever mends one takes it out here.
    static const std::set<std::string> NotRightYet;

    /// Whether a scene that would have this kind gets it.
    bool Allow(const std::string& kind)
    {
        met.insert(kind);
        return !leftOut.contains(kind);
    }

    std::set<std::string> leftOut = NotRightYet;
    std::set<std::string> met; ///< by the scenes made so far
};

struct RandomScene
{
    std::unique_ptr<Scene> scene; ///< all nodes have names of their own
    ExportOptions options;
    bool onlySelected = false;
    bool playsInTurn = false; ///< a character, with another animation
    bool hasGesture = false;  ///< one more for the selected parts alone; all of them hang on a bone
    /// Simpler forms that stand where the full one does, whatever their own axes.
    std::set<const Node*> formsInPlace{};
    TimeValue cut = 0; ///< the frame from which on some things without keys stand elsewhere
};

/// A few nodes of all sorts that hang on each other, move and deform, and options to export them with.
RandomScene MakeRandomScene(std::uint32_t seed, SceneKinds& kinds);

bool IsCameraOrLight(const Node& node);
