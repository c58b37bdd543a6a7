#pragma once

#include "platform/host/HostControllers.h"
#include "platform/host/HostGeometry.h"
#include "platform/host/HostMaterials.h"
#include "platform/host/HostModifiers.h"
#include "platform/host/HostObjects.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

/// One thing in the scene's tree: a place, an object and a material.
class HOST_API Node : public ReferenceMaker
{
public:
    /// Null for the root alone; a node at the top of the scene has the root as its parent.
    Node* Parent() const { return parent; }
    bool IsRoot() const { return parent == nullptr; }
    int ChildCount() const { return static_cast<int>(children.size()); }
    Node* Child(int i) const { return children[static_cast<std::size_t>(i)]; }

    /// The text under a key of the user's own; null when there is none.
    const std::string* UserProperty(const std::string& key) const;

    /// The object at t, with its modifiers; for hidden nodes too.
    ObjectState Evaluate(TimeValue t) const;

    /// Where the node stands in the world.
    Matrix3 NodeMatrix(TimeValue t) const;
    /// Where the node's object stands in the world: its offset comes before the node's matrix.
    Matrix3 ObjectMatrix(TimeValue t) const;
    /// The span of time around t in which the node's matrix stays the same.
    Interval MatrixValidityAt(TimeValue t) const;

    std::string name;
    HostObject* object = nullptr;
    Material* material = nullptr;
    /// Null: the node stands where its parent stands.
    Controller* transform = nullptr;
    /// What a light or a camera looks at; null for those that look ahead and for all other nodes.
    Node* target = nullptr;
    bool selected = false;
    bool hidden = false;
    bool groupHead = false;
    bool showsVertexColors = false;
    Point3 offsetPosition;
    Quat offsetRotation;
    ScaleValue offsetScale;
    std::map<std::string, std::string> userProperties;

private:
    friend class Scene;

    Node* parent = nullptr;
    std::vector<Node*> children;
};

/// An effect of the air. All values are those at time 0 and stay so.
struct AtmosphericEffect
{
    enum FogType : int
    {
        StandardFog = 0,
        LayeredFog = 1,
    };
    /// Number of the integer that makes a fog exponential.
    static constexpr int ExponentialParameter = 15;

    std::string name = "Fog";
    bool isFog = true;
    int fogType = StandardFog;
    Color color{1, 1, 1};
    float nearPercent = 0; ///< 0 to 1, at the camera's near environment range
    float farPercent = 1;  ///< 0 to 1, at its far one
    bool fogsBackground = true;
    ParameterBlock parameters{}; ///< the effect's block 0
};

/// Light and air of the whole scene, at time 0.
struct Environment
{
    Color ambient;
    Color background;
    Color lightTint{1, 1, 1};
    float lightLevel = 1;
    /// A slot may be null.
    std::vector<std::unique_ptr<AtmosphericEffect>> effects;
};

struct SelectionSet
{
    std::string name;
    std::vector<Node*> nodes;
};

/// The length of one unit: unit type 0 inches, 1 feet, 2 miles, 3 millimetres, 4 centimetres, 5 metres,
/// 6 kilometres, times the scale.
struct MasterUnit
{
    int type = 0;
    float scale = 1;
};

/// Everything that stands in one file of the host, and the owner of it all.
class HOST_API Scene
{
public:
    Scene();
    ~Scene();
    Scene(const Scene&) = delete;
    Scene& operator=(const Scene&) = delete;

    Node* Root() const { return root; }
    /// Without a parent the node comes to the top of the scene.
    Node* AddNode(std::string name, HostObject* object, Node* parent = nullptr);
    void MoveNode(Node* node, Node* newParent);
    /// Takes the node out of the tree. It stays in memory, so that its address isn't used again.
    void RemoveNode(Node* node);
    /// Null when no node has the name.
    Node* FindNode(const std::string& name) const;

    /// Makes an object, modifier, controller, material or map of this scene.
    template <typename T, typename... Arguments>
    T* Make(Arguments&&... arguments)
    {
        return Keep(std::make_unique<T>(std::forward<Arguments>(arguments)...));
    }
    template <typename T>
    T* Keep(std::unique_ptr<T> made)
    {
        T* kept = made.get();
        things.push_back(std::move(made));
        return kept;
    }

    Interval animationRange{0, 100 * 160};
    int frameRate = 30;
    MasterUnit masterUnit;
    Environment environment;
    std::vector<SelectionSet> selectionSets;

private:
    std::vector<std::unique_ptr<ReferenceMaker>> things;
    Node* root;
};
