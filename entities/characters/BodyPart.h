#pragma once

#include "entities/Entity3d.h"

class QXAnimation;

/// A bone or limb of a character.
class RQXBodyPart : public RQX3dObject
{
public:
    using RQX3dObject::RQX3dObject;

    QXClassId ClassId() const override { return QXClassIds::BodyPart; }

    /// The only keyed animation that may move the part; null lets any do it.
    virtual void SetDrivingAnimation(QXAnimation* animation) { drivingAnimation = animation; }
    virtual QXAnimation* GetDrivingAnimation() const { return drivingAnimation; }

private:
    QXAnimation* drivingAnimation = nullptr;
};
