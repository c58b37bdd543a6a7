#pragma once

#include "tests/maxplugin/ExportedScene.h"
#include "tests/maxplugin/RandomScene.h"

#include <map>
#include <vector>

class QXAnimation;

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
    struct Corner
    {
        JxVec3 position; ///< in the engine's world
        JxVec3 normal;   ///< in the space of the entity
    };
    /// Of all faces; place and axes of cameras and lights; the place alone of all others.
    using Corners = std::vector<Corner>;

    ExportComparison();
    ~ExportComparison() override;

    /// What differs, each node on a line of its own; empty when all is as in the host.
    std::string Compare(std::uint32_t seed, SceneKinds& kinds);

private:
    /// Gives the character an animation of another part of the scene's time; null when the scene has none.
    QXAnimation* ExportAnother(const Interval& range, bool onlySelected);
    /// Where its root is at that time: the ways of animations count from where the character stands.
    void PlaceCharacter(TimeValue t);
    float UnitScale() const { return random.options.unitIsMeter ? 0.0254f : 1; }
    /// Takes the host's character to where this one stands at the start of an animation whose initial
    /// orientation is reset. The identity for all others, and for what isn't turned as it should be.
    JxMat4 FindTurn(TimeValue start);
    /// As the host shows the node: its shape of one time where it stands at another.
    Corners CornersInHost(const Node& node, TimeValue t, TimeValue placeTime) const;
    /// As the loaded scene is now.
    Corners CornersInEngine(RQX3dEntity& entity) const;
    /// What the node's entity may show from afar, as it was loaded.
    std::string CompareSimplerForms(const Node& node) const;
    /// In frames of 30 a second; 0 when there are samples of each that is compared.
    int SamplingStep() const;
    /// How far the node moves and deforms from one time to another, but for its jump at a cut.
    float WayInHost(const Node& node, TimeValue from, TimeValue to) const;
    /// How far the engine may be off where it only has samples of what the host shows.
    float Tolerance(const Node& node, int frame, const Corners& host) const;
    bool HasExactNormals(const Node& node) const;
    /// Null when the file has none of that name.
    RQX3dEntity* FindEntity(const std::string& name) const;
    /// Whether the node's entity, and the target that it looks at, hang on what they hang on in the host.
    std::string CompareParents(const Node& node) const;
    std::string CompareNode(const Node& node, int frame) const;

    RandomScene random;
    JxMat4 characterTurn; ///< see FindTurn
    std::map<std::string, RQX3dEntity*> entities;
};
