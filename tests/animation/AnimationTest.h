#pragma once

#include "animation/RQXKeyedAnimation.h"
#include "animation/RQXObjectAnimation.h"
#include "entities/characters/BodyPart.h"
#include "entities/characters/Character.h"
#include "tests/support/RenderEngineTest.h"

#include <vector>

/// A character whose parts and references tests can set.
class TestCharacter : public RQXCharacter
{
public:
    using RQXCharacter::RQXCharacter;

    RQXBodyPart* PartAt(int index) const override { return parts[index]; }
    int PartCount() const override { return static_cast<int>(parts.size()); }

    std::vector<RQXBodyPart*> parts;
};

/// A test with object animations, keyed animations and characters.
class AnimationTest : public RenderEngineTest
{
protected:
    AnimationTest()
    {
        UseClass<TestCharacter>(QXClassIds::Character);
        UseClass<RQXBodyPart>(QXClassIds::BodyPart);
    }

    /// Without keys, so that the entity gives it none either.
    RQXObjectAnimation* CreateObjectAnimation(RQX3dEntity* entity = nullptr, const char* name = nullptr)
    {
        auto* const animation = Create<RQXObjectAnimation>(QXClassIds::ObjectAnimation, name);
        animation->SetEntity(entity);
        return animation;
    }
};

inline JxQuat TurnY(float angle)
{
    return JxQuat::FromAxisAngle(JxAxisY, angle);
}
