#pragma once

#include "animation/controllers/QXKeyController.h"

/// Cubic curves between keys with tangents. Custom tangents are given; all others follow from the keys around
/// them, where the last key counts as the one before the first, a length of the animation earlier.
template <class Key>
class QXBezierController : public QXValueController<Key>
{
public:
    using Value = typename Key::Value;

    std::int64_t WriteKeys(void* buffer) const override;
    std::int64_t ReadKeys(const void* buffer, std::int64_t available) override;

    void ScaleKeyTimes(float factor) override;

    /// Works out all tangents that aren't custom. Sampling does it when the keys have changed.
    void UpdateAllTangents();

    /// Works out the smooth tangents of one key; the others must be up to date.
    void UpdateKeyTangents(int index);

protected:
    using QXValueController<Key>::QXValueController;

    Value Interpolate(int key, float fraction) override;
    bool HaveEqualShape(const Key& a, const Key& b) const override;
    void DropDerivedData() override { tangentsValid = false; }

private:
    int IndexBefore(int index) const { return index > 0 ? index - 1 : this->keys.Count() - 1; }
    int IndexAfter(int index) const { return index + 1 < this->keys.Count() ? index + 1 : 0; }

    float QXKeySpan(int from, int to) const;
    float KeyDivisor(int from, int to) const;
    void UpdateInTangent(int index);
    void UpdateOutTangent(int index);
    void SetForwardTangent(int index);
    void SetBackwardTangent(int index);

    bool tangentsValid = false;
};

class QXBezierFloatController : public QXBezierController<QXBezierFloatKey>
{
public:
    QXBezierFloatController() : QXBezierController(QXControllerType::BezierFloat) {}
};

class QXBezierPositionController : public QXBezierController<QXBezierVectorKey>
{
public:
    QXBezierPositionController() : QXBezierPositionController(QXControllerType::BezierPosition) {}

protected:
    explicit QXBezierPositionController(std::uint32_t type) : QXBezierController(type) {}
};

class QXBezierScaleController : public QXBezierPositionController
{
public:
    QXBezierScaleController() : QXBezierPositionController(QXControllerType::BezierScale) {}
};
