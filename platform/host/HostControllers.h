#pragma once

#include "platform/host/HostBase.h"
#include "platform/host/HostMath.h"

#include <cstdint>
#include <functional>
#include <variant>
#include <vector>

template <typename T>
struct LinearKey
{
    TimeValue time = 0;
    T value{};
};

/// How a tangent of a bezier key is found.
enum class TangentType : std::uint32_t
{
    Smooth = 0,
    Linear = 1,
    Step = 2,
    Fast = 3,
    Slow = 4,
    Custom = 5,
};

/// The flag word of a bezier key: the type of its in tangent in bits 7 to 9, of its out tangent in bits 10
/// to 12.
constexpr std::uint32_t BezierKeyFlags(TangentType in, TangentType out)
{
    return static_cast<std::uint32_t>(in) << 7 | static_cast<std::uint32_t>(out) << 10;
}

/// Tangents are changes of the value per tick; the in tangent points back in time.
template <typename T, typename Tangent = T>
struct BezierKey
{
    TimeValue time = 0;
    std::uint32_t flags = 0;
    T value{};
    Tangent inTangent{};
    Tangent outTangent{};
};

/// Tension, continuity and bias run from -1 to 1, the eases from 0 to 1. A rotation key holds the turn since
/// the key before it.
template <typename T>
struct TcbKey
{
    TimeValue time = 0;
    T value{};
    float tension = 0;
    float continuity = 0;
    float bias = 0;
    float easeIn = 0;
    float easeOut = 0;
};

using BezierScaleKey = BezierKey<ScaleValue, Point3>;

/// The keys of one controller, in the order of their times.
using KeyList =
    std::variant<std::vector<LinearKey<float>>, std::vector<LinearKey<Point3>>, std::vector<LinearKey<Quat>>,
                 std::vector<LinearKey<ScaleValue>>, std::vector<BezierKey<float>>,
                 std::vector<BezierKey<Point3>>, std::vector<BezierScaleKey>, std::vector<TcbKey<float>>,
                 std::vector<TcbKey<Point3>>, std::vector<TcbKey<AngleAxis>>,
                 std::vector<TcbKey<ScaleValue>>>;

/// Animates one thing of the scene: a number, a position, a rotation, a scale or a whole transform. A
/// controller answers for its own kind of value; for all others, and while it has no keys, it answers the
/// given value.
class HOST_API Controller : public ReferenceMaker
{
public:
    explicit Controller(ClassId classId) : classId(classId) {}

    ClassId Class() const { return classId; }

    // The parts of a transform controller; null for all other controllers and for parts that aren't animated.
    virtual Controller* PositionController() const { return nullptr; }
    virtual Controller* RotationController() const { return nullptr; }
    virtual Controller* ScaleController() const { return nullptr; }

    /// Null for controllers that have no keys by nature. KeysOf reads them.
    virtual const KeyList* Keys() const { return nullptr; }

    virtual float FloatAt(TimeValue t, float value) const;
    virtual Point3 PositionAt(TimeValue t, const Point3& value) const;
    virtual Quat RotationAt(TimeValue t, const Quat& value) const;
    virtual ScaleValue ScaleAt(TimeValue t, const ScaleValue& value) const;
    /// The world matrix of a node whose parent has the given one.
    virtual Matrix3 TransformAt(TimeValue t, const Matrix3& parent) const;

    /// The span of time around t in which the answers stay the same.
    virtual Interval ValidityAt(TimeValue t) const;

protected:
    ClassId classId;
};

/// The controller's keys of one kind. No keys for a null controller, one without keys and one whose keys are
/// of another kind.
template <typename Key>
const std::vector<Key>& KeysOf(const Controller* controller)
{
    static const std::vector<Key> none;
    const KeyList* keys = controller ? controller->Keys() : nullptr;
    const std::vector<Key>* found = keys ? std::get_if<std::vector<Key>>(keys) : nullptr;
    return found ? *found : none;
}

/// A controller with keys. Before the first and after the last key it holds their values.
class HOST_API KeyedController : public Controller
{
public:
    /// The kind of the keys decides on the class.
    explicit KeyedController(KeyList keys);
    /// For the smooth rotation, whose keys are those of the linear one.
    KeyedController(ClassId classId, KeyList keys);

    const KeyList* Keys() const override { return &keys; }
    float FloatAt(TimeValue t, float value) const override;
    Point3 PositionAt(TimeValue t, const Point3& value) const override;
    Quat RotationAt(TimeValue t, const Quat& value) const override;
    ScaleValue ScaleAt(TimeValue t, const ScaleValue& value) const override;
    Interval ValidityAt(TimeValue t) const override;

    KeyList keys;
};

/// The host's standard transform: scale, then rotation, then position, then the parent. A value stands where
/// its controller is null or has no keys.
class HOST_API TransformController : public Controller
{
public:
    TransformController() : Controller(PositionRotationScaleClass) {}

    Controller* PositionController() const override { return positionController; }
    Controller* RotationController() const override { return rotationController; }
    Controller* ScaleController() const override { return scaleController; }
    Matrix3 TransformAt(TimeValue t, const Matrix3& parent) const override;
    Interval ValidityAt(TimeValue t) const override;

    Point3 position;
    Quat rotation;
    ScaleValue scale;
    Controller* positionController = nullptr;
    Controller* rotationController = nullptr;
    Controller* scaleController = nullptr;
};

/// Its values are free functions of the time; those that aren't set leave the value as it is. It stands for
/// expressions, constraints and all other controllers without keys.
class HOST_API FunctionController : public Controller
{
public:
    explicit FunctionController(ClassId classId = FunctionControllerClass) : Controller(classId) {}

    float FloatAt(TimeValue t, float value) const override;
    Point3 PositionAt(TimeValue t, const Point3& value) const override;
    Quat RotationAt(TimeValue t, const Quat& value) const override;
    ScaleValue ScaleAt(TimeValue t, const ScaleValue& value) const override;
    Matrix3 TransformAt(TimeValue t, const Matrix3& parent) const override;
    Interval ValidityAt(TimeValue t) const override;

    std::function<float(TimeValue)> number;
    std::function<Point3(TimeValue)> position;
    std::function<Quat(TimeValue)> rotation;
    std::function<ScaleValue(TimeValue)> scale;
    std::function<Matrix3(TimeValue, const Matrix3& parent)> transform;
    /// Without it the values change all the time.
    std::function<Interval(TimeValue)> validity;
};
