#pragma once

#include "entities/Entity3d.h"

class RQXBodyPart;

/// A 3D entity that keyed animations move by its body parts.
class RQXCharacter : public RQX3dEntity
{
public:
    using RQX3dEntity::RQX3dEntity;

    QXClassId ClassId() const override { return QXClassIds::Character; }

    /// Null out of range.
    virtual RQXBodyPart* PartAt(int /*index*/) const { return nullptr; }
    virtual int PartCount() const { return 0; }

    /// The part that marks the floor below the character, or null.
    virtual RQX3dEntity* GetFloorReference() const { return floorReference; }
    virtual void SetFloorReference(RQX3dEntity* entity) { floorReference = entity; }

    /// The share of its parts, from 0 to 1, that animations move while the character is seen.
    virtual void SetAnimationLevel(float level) { animationLevel = level; }
    virtual float GetAnimationLevel() const { return animationLevel; }

private:
    RQX3dEntity* floorReference = nullptr;
    float animationLevel = 1.0f;
};
