#pragma once

#include "platform/host/HostBase.h"
#include "platform/host/HostMath.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

class HostObject;
class Modifier;
class Node;

/// What a node looks like at one time: null when its object gives nothing.
struct ObjectState
{
    HostObject* object = nullptr;
};

/// Moves one control point: its index and its place, both in the object's own space.
using PointMover = std::function<Point3(int index, const Point3& point)>;

/// What a node shows. Nodes that refer to the same object are instances of each other.
class HOST_API HostObject : public ReferenceMaker
{
public:
    HostObject(std::uint32_t superClass, ClassId classId, std::string className);

    std::uint32_t SuperClass() const { return superClass; }
    ClassId Class() const { return classId; }
    const std::string& ClassName() const { return className; }

    virtual bool CanConvertTo(ClassId wanted) const { return wanted == classId; }
    /// The object itself when it is of that class already, else a temporary that the caller ends with
    /// DeleteMe. Null when it can't become one.
    virtual HostObject* ConvertTo(ClassId wanted, TimeValue t);
    /// The span of time around t in which the object stays as it is at t.
    virtual Interval ValidityAt(TimeValue) const { return validity; }

    /// The object with all its modifiers at t. The answer is the same object each time, with new content, and
    /// its address is never used again while the scene is open.
    virtual ObjectState Evaluate(TimeValue) { return {this}; }

    /// A copy of its own, with copies of its modifiers. What they know about the one node holds for the
    /// other.
    virtual std::unique_ptr<HostObject> Clone(const Node* from, Node* to) const = 0;

    // For evaluation.

    /// A new object of the kind that modifiers work on; null for an object without points.
    virtual std::unique_ptr<HostObject> MakeEditable(TimeValue) const { return nullptr; }
    /// Becomes a copy of the other object. False when that is of another kind.
    virtual bool TakeContent(const HostObject&) { return false; }
    virtual void MovePoints(const PointMover&) {}
    /// Changes whenever a modifier noticed a change.
    virtual unsigned Revision() const { return 0; }
    /// Frees what is large, for objects that are out of use but keep their address.
    virtual void DropContent() {}

    /// When the object looks as it does now: always, unless modifiers made it for a time.
    Interval validity = Interval::Forever();

private:
    std::uint32_t superClass;
    ClassId classId;
    std::string className;
};

/// An object under modifiers. The first modifier is the top one; they work from the last to the first.
class HOST_API DerivedObject : public HostObject
{
public:
    explicit DerivedObject(HostObject* below, std::vector<Modifier*> modifiers = {});
    ~DerivedObject() override;

    int ModifierCount() const { return static_cast<int>(modifiers.size()); }
    Modifier* ModifierAt(int i) const { return modifiers[static_cast<std::size_t>(i)]; }
    HostObject* ObjectReference() const { return below; }

    Interval ValidityAt(TimeValue t) const override;
    ObjectState Evaluate(TimeValue t) override;
    /// The state that modifier i leaves: all below it and the modifier itself have worked.
    ObjectState EvaluateUpTo(TimeValue t, int i);
    std::unique_ptr<HostObject> Clone(const Node* from, Node* to) const override;
    unsigned Revision() const override;
    void DropContent() override;

private:
    struct Result;

    ObjectState Work(Result& result, TimeValue t, int first) const;

    HostObject* below;
    std::vector<Modifier*> modifiers;
    /// What a clone has for itself; all else belongs to the scene.
    std::vector<std::unique_ptr<ReferenceMaker>> owned;
    std::unique_ptr<Result> whole;
    std::unique_ptr<Result> partial;
};

/// An object that is known by its class alone, such as a target, or made from parameters: a box, a bone, a
/// circle. Its mesh or its splines are built anew for each conversion.
class HOST_API ParametricObject : public HostObject
{
public:
    /// Makes a triangle object, a patch object or a spline shape.
    using Builder = std::function<std::unique_ptr<HostObject>()>;

    /// Without a builder it converts to nothing.
    ParametricObject(std::uint32_t superClass, ClassId classId, std::string className,
                     ClassId builtClass = {}, Builder build = nullptr);

    bool CanConvertTo(ClassId wanted) const override;
    HostObject* ConvertTo(ClassId wanted, TimeValue t) override;
    std::unique_ptr<HostObject> Clone(const Node* from, Node* to) const override;
    std::unique_ptr<HostObject> MakeEditable(TimeValue t) const override;

private:
    ClassId builtClass;
    Builder build;
};

enum class LightType
{
    Omni = 0,
    Spot = 1,
    Directional = 2,
    Ambient = 3,
};

struct LightState
{
    LightType type = LightType::Omni;
    Color color{1, 1, 1};
    float hotspot = 43; ///< degrees
    float falloff = 45; ///< degrees
    bool usesAttenuation = false;
    float attenuationEnd = 200;
    bool affectsSpecular = true;
    bool on = true;
};

class HOST_API LightObject : public HostObject
{
public:
    explicit LightObject(const LightState& state);
    std::unique_ptr<HostObject> Clone(const Node* from, Node* to) const override;

    LightState state;
};

struct CameraState
{
    bool orthographic = false;
    float fieldOfView = 0.7853982f; ///< radians
    float targetDistance = 160;
    bool showsHorizon = false;
    bool manualClip = false;
    float nearClip = 1;
    float farClip = 1000;
    float nearEnvironmentRange = 0;
    float farEnvironmentRange = 1000;
};

class HOST_API CameraObject : public HostObject
{
public:
    explicit CameraObject(const CameraState& state);
    std::unique_ptr<HostObject> Clone(const Node* from, Node* to) const override;

    CameraState state;
};
