#pragma once

#include "animation/controllers/QXKeyController.h"

/// Slopes of the curve before and after a key; for rotations the control quaternions.
template <class T>
struct QXTCBTangents
{
    T incoming{};
    T outgoing{};
};

/// One entry for each key. What no sample needs keeps its default value: the first key's incoming and the
/// last key's outgoing tangent.
template <class T>
using QXTCBTangentTable = JxArray<QXTCBTangents<T>>;

/// Bends the way from one key (0) to the next (1): the first key eases away over the part easeFrom, the
/// second one eases in over the part easeTo.
float QXEaseCurve(float fraction, float easeFrom, float easeTo);

/// A smooth curve through the keys, shaped by their tension, continuity and bias.
template <class Key>
class QXTCBController : public QXValueController<Key>
{
public:
    using Value = typename Key::Value;

    /// Works the tangents out anew. Sampling does it when the keys have changed.
    void PrepareTangents();

protected:
    using QXValueController<Key>::QXValueController;

    Value Interpolate(int key, float fraction) override;
    bool HaveEqualShape(const Key& a, const Key& b) const override;
    void DropDerivedData() override { tangents.Clear(); }

private:
    QXTCBTangentTable<Value> tangents;
};

class QXTCBFloatController : public QXTCBController<QXTCBFloatKey>
{
public:
    QXTCBFloatController() : QXTCBController(QXControllerType::TCBFloat) {}
};

class QXTCBPositionController : public QXTCBController<QXTCBVectorKey>
{
public:
    QXTCBPositionController() : QXTCBPositionController(QXControllerType::TCBPosition) {}

protected:
    explicit QXTCBPositionController(std::uint32_t type) : QXTCBController(type) {}
};

class QXTCBScaleController : public QXTCBPositionController
{
public:
    QXTCBScaleController() : QXTCBPositionController(QXControllerType::TCBScale) {}
};

class QXTCBRotationController : public QXTCBController<QXTCBQuatKey>
{
public:
    QXTCBRotationController() : QXTCBRotationController(QXControllerType::TCBRotation) {}

protected:
    explicit QXTCBRotationController(std::uint32_t type) : QXTCBController(type) {}
};

class QXTCBScaleAxisController : public QXTCBRotationController
{
public:
    QXTCBScaleAxisController() : QXTCBRotationController(QXControllerType::TCBScaleAxis) {}
};
