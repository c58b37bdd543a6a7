#pragma once

#include "animation/RQXKeyedAnimation.h"
#include "animation/RQXObjectAnimation.h"
#include "entities/characters/RQXBodyPart.h"
#include "entities/characters/RQXCharacter.h"
#include "tests/support/RenderEngineTest.h"

/// A test with object animations, keyed animations and characters.
class AnimationTest : public RenderEngineTest
{
protected:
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

/// A character whose root part carries the other parts.
class CharacterAnimationTest : public AnimationTest
{
protected:
    CharacterAnimationTest()
        : character(Create<RQXCharacter>(QXClassIds::Character)), root(CreatePart("Root"))
    {}

    RQXBodyPart* CreatePart(const char* name, RQX3dEntity* parent = nullptr)
    {
        auto* const part = Create<RQXBodyPart>(QXClassIds::BodyPart, name);
        if (parent != nullptr)
            parent->AttachChild(part);
        character->AddPart(part);
        return part;
    }

    RQXKeyedAnimation* CreateAnimation(float length = 10, const char* name = nullptr)
    {
        auto* const animation = Create<RQXKeyedAnimation>(QXClassIds::KeyedAnimation, name);
        animation->SetCharacter(character);
        animation->ResizeLength(length);
        return animation;
    }

    /// Moves the entity from one place to another within the animation's length.
    RQXObjectAnimation* AddWay(RQXKeyedAnimation& animation, RQX3dEntity* entity, const JxVec3& from,
                               const JxVec3& to)
    {
        RQXObjectAnimation* const way = CreateObjectAnimation(entity);
        way->InsertPositionKey(0, from);
        way->InsertPositionKey(animation.QueryLength(), to);
        EXPECT_EQ(animation.AttachObjectAnimation(way), 0);
        return way;
    }

    /// Turns the entity about the y axis, from one angle to another.
    RQXObjectAnimation* AddTurn(RQXKeyedAnimation& animation, RQX3dEntity* entity, float from, float to)
    {
        RQXObjectAnimation* const turn = CreateObjectAnimation(entity);
        turn->InsertRotationKey(0, TurnY(from));
        turn->InsertRotationKey(animation.QueryLength(), TurnY(to));
        animation.AttachObjectAnimation(turn);
        return turn;
    }

    RQXCharacter* character;
    RQXBodyPart* root;
};
