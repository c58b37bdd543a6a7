/*
 * Declares the controllers that run straight between keys: one template for the interpolation and
 * a thin class for each controller type. Position and scale share vector keys, rotation and scale
 * axis share quaternion keys, so the second of each pair derives from the first and only passes
 * another type number.
 */
#pragma once

#include "animation/controllers/QXKeyController.h"

/// The value runs straight from key to key; rotations take the short way round.
template <class Key>
class QXLinearController : public QXValueController<Key>
{
protected:
    using QXValueController<Key>::QXValueController;

    typename Key::Value Interpolate(int key, float fraction) override;
};

class QXLinearFloatController : public QXLinearController<QXFloatKey>
{
public:
    QXLinearFloatController() : QXLinearController(QXControllerType::LinearFloat) {}
};

class QXLinearPositionController : public QXLinearController<QXVectorKey>
{
public:
    QXLinearPositionController() : QXLinearPositionController(QXControllerType::LinearPosition) {}

protected:
    // Lets a derived class pass its own type. The public constructor delegates to it as well.
    explicit QXLinearPositionController(std::uint32_t type) : QXLinearController(type) {}
};

class QXLinearScaleController : public QXLinearPositionController
{
public:
    QXLinearScaleController() : QXLinearPositionController(QXControllerType::LinearScale) {}
};

class QXLinearRotationController : public QXLinearController<QXQuatKey>
{
public:
    QXLinearRotationController() : QXLinearRotationController(QXControllerType::LinearRotation) {}

protected:
    explicit QXLinearRotationController(std::uint32_t type) : QXLinearController(type) {}
};

class QXLinearScaleAxisController : public QXLinearRotationController
{
public:
    QXLinearScaleAxisController() : QXLinearRotationController(QXControllerType::LinearScaleAxis) {}
};
