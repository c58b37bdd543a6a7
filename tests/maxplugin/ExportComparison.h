#pragma once

#include "tests/maxplugin/ExportedScene.h"
#include "tests/maxplugin/RandomScene.h"

#include <map>
#include <vector>

/// Exports random scenes, loads the files, plays them, and looks whether everything stands where the host
/// shows it.
///
/// The tests do it with some seeds. `fuzz_exports` goes on for as long as one wants, and finds out for each
/// seed that fails which kinds of things the fault needs. Kinds that aren't right yet are listed at the top
/// of RandomScene.cpp. To mend one, run `fuzz_exports 60 1 "name of the kind"`, which switches it on; when
/// nothing fails any more, take it off the list.
class ExportComparison : public ExportedSceneTest
{
public:
    /// What differs, each node on a line of its own; empty when all is as in the host.
    std::string Compare(std::uint32_t seed, SceneKinds& kinds);

private:
    using Points = std::vector<JxVec3>;

    /// As the host shows them at that frame, in the engine's world: the corners of all faces, place and axes
    /// of cameras and lights, the place of all others.
    Points PointsInHost(const Node& node, int frame) const;
    /// The same of the loaded scene, as it is now.
    static Points PointsInEngine(RQX3dEntity& entity);
    /// How far the engine may be off where it only has samples of what the host shows.
    float Tolerance(const Node& node, int frame, const Points& host) const;
    std::string CompareNode(const Node& node, int frame) const;

    RandomScene random;
    std::map<std::string, RQX3dEntity*> entities;
};
