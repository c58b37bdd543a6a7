#pragma once

#include "mathlib/math/JxQuat.h"
#include "mathlib/math/JxVector.h"
#include "mathlib/memory/JxPoolObject.h"

#include <cstdint>

/// What a controller moves: the low byte of its type.
struct QXControllerChannel
{
    enum : std::uint32_t
    {
        Position = 0x01,
        Rotation = 0x02,
        Scale = 0x04,
        ScaleAxis = 0x08,
        Morph = 0x10,
        Float = 0x20,
        Mask = 0xFF,
    };
};

/// The classes of controllers, as files name them.
struct QXControllerType
{
    enum : std::uint32_t
    {
        LinearFloat = 0x40856620,
        LinearPosition = 0x637C4301,
        LinearScale = 0x654A3A04,
        LinearRotation = 0x49ED4002,
        LinearScaleAxis = 0x2F200B08,
        TCBFloat = 0x5CB57A20,
        TCBPosition = 0x347E4A01,
        TCBScale = 0x1B545904,
        TCBRotation = 0x45B52A02,
        TCBScaleAxis = 0x32595908,
        BezierFloat = 0x5ED10220,
        BezierPosition = 0x921AB801,
        BezierScale = 0x18AB4404,
        Morph = 0x73847810,
    };
};

/// How a bezier key's tangent is found. Only custom tangents are the key's own and saved.
struct QXTangentMode
{
    enum : std::uint16_t
    {
        Smooth = 1,
        Linear = 2,
        Step = 4,
        Fast = 8,
        Slow = 16,
        Custom = 32,
    };
};

/// What all key records begin with.
struct QXAnimKey
{
    float time = 0.0f; ///< in frames, from 0 to the controller's length

    QXAnimKey() = default;
    constexpr explicit QXAnimKey(float time) : time(time) {}
};

/// Key of a linear controller. Files hold these records, and those of the other families, byte for byte.
template <class T>
struct QXLinearKey : QXAnimKey
{
    using Value = T;
    Value value{};

    QXLinearKey() = default;
    constexpr QXLinearKey(float time, const Value& value) : QXAnimKey(time), value(value) {}
};

/// Key with tension, continuity and bias (-1 to 1), and the parts of the way to it and from it that are eased
/// (0 to 1).
template <class T>
struct QXTCBKey : QXLinearKey<T>
{
    float tension = 0.0f;
    float continuity = 0.0f;
    float bias = 0.0f;
    float easeTo = 0.0f;
    float easeFrom = 0.0f;

    using QXLinearKey<T>::QXLinearKey;
};

/// Key with a tangent on either side, in value units for each frame. The in tangent points back in time.
template <class T>
struct QXBezierKey : QXLinearKey<T>
{
    std::uint16_t inMode = QXTangentMode::Smooth;
    std::uint16_t outMode = QXTangentMode::Smooth;
    T inTangent{};
    T outTangent{};

    using QXLinearKey<T>::QXLinearKey;
};

using QXFloatKey = QXLinearKey<float>;
using QXVectorKey = QXLinearKey<JxVec3>;
using QXQuatKey = QXLinearKey<JxQuat>;
using QXTCBFloatKey = QXTCBKey<float>;
using QXTCBVectorKey = QXTCBKey<JxVec3>;
using QXTCBQuatKey = QXTCBKey<JxQuat>;
using QXBezierFloatKey = QXBezierKey<float>;
using QXBezierVectorKey = QXBezierKey<JxVec3>;

/// The keys of one animated channel, in the order of their times. Made and owned by a QXAnimControllerSet.
/// Keys come and go as pointers to the record of the controller's family.
class QXAnimController : public JxPoolObject
{
public:
    /// Writes the channel's value (float, JxVec3 or JxQuat); false without keys, and nothing is written then.
    virtual bool SampleAt(float time, void* value) = 0;

    /// Answers the key's index, -1 for null. A key of exactly that time keeps all but its value.
    virtual int InsertKey(const QXAnimKey* key) = 0;

    /// The key itself, valid until keys are added or removed; null out of range. Who changes it in place ends
    /// with InsertKey of the first key, which makes the controller work out its tangents again.
    virtual QXAnimKey* FetchKey(int index) = 0;
    virtual void DeleteKey(int index) = 0;

    /// Writes all keys in the form that files hold; only answers the size in bytes when the buffer is null.
    virtual std::int64_t WriteKeys(void* buffer) const = 0;

    /// Replaces the keys by those that WriteKeys wrote and answers the bytes used. Answers 0 for a null
    /// buffer, and for one that ends too soon: then no keys are left.
    virtual std::int64_t ReadKeys(const void* buffer, std::int64_t available) = 0;

    /// Same type, same number of keys, and no time or value further apart than the threshold.
    virtual bool IsSimilar(const QXAnimController* other, float threshold) const = 0;

    /// Takes over keys and length; refuses a controller of another type.
    virtual bool CopyKeysFrom(const QXAnimController& other) = 0;

    virtual int GetKeyCount() const = 0;

    /// Lets the curve take that many times as long. The length stays.
    virtual void ScaleKeyTimes(float factor)
    {
        for (int i = 0; i < GetKeyCount(); ++i)
            FetchKey(i)->time *= factor;
    }

    /// One of QXControllerType.
    std::uint32_t GetType() const { return type; }
    std::uint32_t GetChannel() const { return type & QXControllerChannel::Mask; }

    /// Length of the animation in frames.
    float GetLength() const { return length; }
    void SetLength(float value) { length = value; }

protected:
    explicit QXAnimController(std::uint32_t type) : type(type) {}

private:
    std::uint32_t type;
    float length = 0.0f;
};

/// 0 without a controller.
inline int QXCountKeys(const QXAnimController* controller)
{
    return controller != nullptr ? controller->GetKeyCount() : 0;
}
