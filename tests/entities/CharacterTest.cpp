/*
 * Checks how a character holds together its body parts, animations and joints. Parts and
 * animations belong to one character at a time, so many tests move them to a second character and
 * look at both sides afterwards. The others send the whole through a scene file, a state chunk, a
 * copy or deletion, and check that the result refers to its own objects and to none that are gone.
 * The last two tests deal with the limits of a single joint and their older file layout.
 */
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObjectState.h"
#include "tests/support/AnimationTest.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

namespace {
using CharacterTest = CharacterAnimationTest;

// All bits set, so that no part of the state is left out.
constexpr std::uint32_t WholeState = ~0u;

TEST_F(CharacterTest, GathersPartsAroundItsRoot)
{
    RQXBodyPart* const leg = CreatePart("Leg", root);
    // CreatePart has already made the leg a part, and a second time is an error of its own, unlike
    // no part at all.
    EXPECT_EQ(character->AddPart(leg), -17);
    EXPECT_EQ(character->AddPart(nullptr), -1);
    EXPECT_EQ(character->PartCount(), 2);
    // An index behind the last part gives nothing.
    EXPECT_EQ(character->PartAt(2), nullptr);
    EXPECT_EQ(character->GetRootPart(), root);
    EXPECT_EQ(root->GetParentEntity(), character);

    // A second part without parent takes the root's place, and the first one stays a part.
    RQXBodyPart* const body = CreatePart("Body");
    EXPECT_EQ(character->GetRootPart(), body);
    EXPECT_EQ(root->GetOwnerCharacter(), character);

    auto* const other = Create<RQXCharacter>(QXClassIds::Character);
    // Adding takes the leg away from its former character, which therefore can't remove it any
    // more.
    EXPECT_EQ(other->AddPart(leg), 0);
    EXPECT_EQ(leg->GetOwnerCharacter(), other);
    EXPECT_EQ(character->PartCount(), 2);
    EXPECT_EQ(character->RemovePart(leg), -1);

    // The root part, too, stays with who takes it.
    other->AddPart(body);
    // Body was the root until other took it. Naming a new root must not release a part that
    // belongs to someone else by now.
    character->SetRootPart(root);
    EXPECT_EQ(body->GetOwnerCharacter(), other);
}

TEST_F(CharacterTest, FindsTheFloorByTheNamesBelowTheRoot)
{
    const struct
    {
        std::vector<const char*> names;
        int floor;
    } cases[] = {{{"LeftFoot", "FloorRef01"}, 1}, {{"Pas_G"}, 0}, {{"Pas", "foot", "Footsteps"}, 2}};
    for (const auto& [names, floor] : cases) {
        auto* const one = Create<RQXCharacter>(QXClassIds::Character);
        auto* const body = Create<RQXBodyPart>(QXClassIds::BodyPart);
        std::vector<RQXBodyPart*> children;
        for (const char* name : names) {
            children.push_back(Create<RQXBodyPart>(QXClassIds::BodyPart, name));
            // The children hang below the body before it is added, and they are not added as parts
            // themselves.
            body->AttachChild(children.back());
        }
        one->AddPart(body);
        EXPECT_EQ(one->GetFloorReference(), children[floor]) << names[0];
    }

    RQXBodyPart* const foot = CreatePart("Foot", root);
    RQXBodyPart* const reference = CreatePart("FloorRef", root);
    // A reference once found is kept, even when a better name arrives. Only the removal of the
    // foot leads to a new search.
    EXPECT_EQ(character->GetFloorReference(), foot);
    character->RemovePart(foot);
    EXPECT_EQ(character->GetFloorReference(), reference);
}

TEST_F(CharacterTest, BindsAnimationsOfOthersToItsPartsByName)
{
    RQXKeyedAnimation* const walk = CreateAnimation();
    auto* const other = Create<RQXCharacter>(QXClassIds::Character);
    auto* const otherRoot = Create<RQXBodyPart>(QXClassIds::BodyPart, "Root");
    other->AddPart(otherRoot);
    RQXObjectAnimation* const way = CreateObjectAnimation(otherRoot, "Root");
    walk->AttachObjectAnimation(way);
    // Without a character the animation is bound by what its tracks point to and by their names.
    walk->SetCharacter(nullptr);
    EXPECT_EQ(other->AddCharacterAnimation(walk), 0);
    // Adding it again is no error, but must not list it twice.
    EXPECT_EQ(other->AddCharacterAnimation(walk), 0);
    EXPECT_EQ(other->CharacterAnimationCount(), 1);
    EXPECT_EQ(walk->QueryRootEntity(), otherRoot);

    EXPECT_EQ(character->AddCharacterAnimation(walk), 0);
    EXPECT_EQ(walk->QueryCharacter(), character);
    // The animation has moved: the former character and its root no longer know it, and the track
    // points to the part of the same name here.
    EXPECT_EQ(other->CharacterAnimationCount(), 0);
    EXPECT_EQ(otherRoot->AnimationCount(), 0);
    EXPECT_EQ(way->FetchEntity(), root);
    EXPECT_EQ(walk->QueryRootEntity(), root);

    // One that comes without its character leaves the former one's body, too; a part without a counterpart
    // rests.
    RQXBodyPart* const tail = CreatePart("Tail", root);
    RQXObjectAnimation* const wag = CreateObjectAnimation(tail, "Tail");
    walk->AttachObjectAnimation(wag);
    character->SetActiveAnimation(walk);
    // Active and secondary at the same time, so the removal has to clear both places.
    character->PlaySecondaryAnimation(walk, 0, 0, 0, 0);
    character->RemoveCharacterAnimation(walk);
    EXPECT_EQ(character->GetActiveAnimation(), nullptr);
    EXPECT_EQ(character->SecondaryAnimationCount(), 0);
    EXPECT_EQ(tail->AnimationCount(), 0);
    other->AddCharacterAnimation(walk);
    EXPECT_EQ(way->FetchEntity(), otherRoot);
    // The other character has no Tail, so this track drives nothing and must not keep the part of
    // the former body.
    EXPECT_EQ(wag->FetchEntity(), nullptr);

    // Names may occur more than once: an animation made for these parts keeps them.
    RQXBodyPart* const twin = CreatePart("Root", root);
    RQXKeyedAnimation* const run = CreateAnimation();
    run->SetCharacter(nullptr);
    RQXObjectAnimation* const twinWay = CreateObjectAnimation(twin, "Root");
    run->AttachObjectAnimation(twinWay);
    character->AddCharacterAnimation(run);
    // The track already points to a part of this character. A search for its name could have ended
    // at root.
    EXPECT_EQ(twinWay->FetchEntity(), twin);
}

TEST_F(CharacterTest, ComesBackFromASceneFile)
{
    RQXBodyPart* const floor = CreatePart("FloorRef", root);
    QXJointLimits limits;
    limits.flags |= QXJointLimits::LimitsY;
    limits.maximum = {1, 2, 3};
    floor->SetJointLimits(limits);
    RQXKeyedAnimation* const walk = CreateAnimation(10, "Walk");
    AddWay(*walk, root, {}, {10, 0, 0});
    character->AddCharacterAnimation(walk);
    character->SetActiveAnimation(walk);
    // Moved after the animation became active and without a step, so the file has to hold this
    // place and not one from the walk.
    root->SetLocation({5, 0, 0});

    const TempFolder folder;
    // Only the character is given; parts and animations must come along with it.
    ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {character}), 0);
    const SceneFileReader file(folder.File("scene.zko"));
    EXPECT_EQ(file.Count(QXClassIds::KeyedAnimation), 1); // without the warper
    RQXCharacter* loaded = nullptr;
    // The saved character is still in the context, so only the loaded objects are searched.
    for (QXObject* object : file.LoadInto(*context)) {
        if (object->ClassId() == QXClassIds::Character)
            loaded = static_cast<RQXCharacter*>(object);
    }
    ASSERT_TRUE(loaded);
    ASSERT_EQ(loaded->PartCount(), 2);
    RQXBodyPart* const loadedRoot = loaded->GetRootPart();
    ASSERT_TRUE(loadedRoot);
    EXPECT_NE(loadedRoot, root);
    EXPECT_STREQ(loadedRoot->GetName(), "Root");
    EXPECT_EQ(loadedRoot->GetParentEntity(), loaded);
    EXPECT_EQ(loadedRoot->GetOwnerCharacter(), loaded);
    EXPECT_EQ(loadedRoot->GetWorldTransform().GetRow(3), (JxVec3{5, 0, 0}));
    ASSERT_TRUE(loaded->GetFloorReference());
    EXPECT_STREQ(loaded->GetFloorReference()->GetName(), "FloorRef");
    ASSERT_EQ(loaded->CharacterAnimationCount(), 1);
    EXPECT_EQ(loaded->GetActiveAnimation(), loaded->CharacterAnimationAt(0));
    // The links lead among the loaded objects and not back to the first character.
    EXPECT_EQ(loaded->GetActiveAnimation()->QueryCharacter(), loaded);

    QXJointLimits loadedLimits;
    // The parts keep their order: the root comes first, then the floor reference.
    loaded->PartAt(1)->GetJointLimits(loadedLimits);
    EXPECT_EQ(loadedLimits.flags, limits.flags);
    EXPECT_EQ(loadedLimits.maximum, limits.maximum);
}

TEST_F(CharacterTest, RestoresThePartsWithItsOwnState)
{
    RQXBodyPart* const arm = CreatePart("Arm", root);
    arm->SetLocation({1, 0, 0});
    // The state of the character includes that of its parts, so the arm's place is saved here.
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(character, WholeState);
    arm->SetLocation({7, 0, 0});
    auto* const other = Create<RQXCharacter>(QXClassIds::Character);
    other->AddPart(arm);
    // Three things have changed since then: the place, the owner and the animation that drives the
    // arm. Loading has to undo them all and take the arm from the other's list.
    arm->SetDrivingAnimation(CreateAnimation()); // of the other one
    EXPECT_EQ(character->LoadState(state.get(), nullptr), 0);
    EXPECT_EQ(arm->GetWorldTransform().GetRow(3).x, 1);
    EXPECT_EQ(arm->GetOwnerCharacter(), character);
    EXPECT_EQ(arm->GetDrivingAnimation(), nullptr);
    EXPECT_EQ(other->PartCount(), 0);

    // Cut off anywhere, the state still leaves a whole character.
    std::vector<std::uint8_t> bytes(state->SaveSerialized(nullptr));
    state->SaveSerialized(bytes.data());
    // The cuts go through the data in steps of 4 bytes. What LoadState returns is left open, but
    // each part listed afterwards must be a real one.
    for (std::size_t size = 4; size < bytes.size(); size += 4) {
        const std::unique_ptr<QXChunk> cut = QXNewChunk(0);
        cut->LoadSerialized(bytes.data(), size);
        character->LoadState(cut.get(), nullptr);
        for (int i = 0; i < character->PartCount(); ++i)
            EXPECT_EQ(character->PartAt(i)->ClassId(), QXClassIds::BodyPart);
    }
    EXPECT_EQ(character->LoadState(nullptr, nullptr), -1);
}

TEST_F(CharacterTest, IsCopiedWithPartsAndAnimations)
{
    CreatePart("FloorRef", root);
    RQXKeyedAnimation* const walk = CreateAnimation();
    AddWay(*walk, root, {}, {10, 0, 0});
    character->AddCharacterAnimation(walk);
    character->SetActiveAnimation(walk);
    // Something secondary is running, to see that the copied root isn't tied to it.
    character->PlaySecondaryAnimation(walk, 0, 0, 0, 0);

    auto* const copy = static_cast<RQXCharacter*>(context->CopyObject(character));
    ASSERT_TRUE(copy);
    ASSERT_EQ(copy->PartCount(), 2);
    EXPECT_EQ(copy->GetRootPart(), copy->PartAt(0));
    EXPECT_NE(copy->GetRootPart(), root);
    EXPECT_EQ(copy->GetRootPart()->GetOwnerCharacter(), copy);
    EXPECT_EQ(copy->GetRootPart()->GetDrivingAnimation(), nullptr);
    EXPECT_EQ(copy->GetFloorReference(), copy->PartAt(1));
    ASSERT_EQ(copy->CharacterAnimationCount(), 1);
    // The copy plays a copy of the animation, which knows the new character as its own.
    EXPECT_NE(copy->GetActiveAnimation(), walk);
    EXPECT_EQ(copy->GetActiveAnimation()->QueryCharacter(), copy);
    EXPECT_NE(copy->GetWarper(), character->GetWarper());
}

TEST_F(CharacterTest, LetsGoOfWhatIsDeleted)
{
    RQXBodyPart* const arm = CreatePart("Arm", root);
    RQXKeyedAnimation* const walk = CreateAnimation();
    RQXKeyedAnimation* const run = CreateAnimation();
    AddWay(*walk, root, {}, {10, 0, 0});
    for (RQXKeyedAnimation* animation : {walk, run})
        character->AddCharacterAnimation(animation);
    character->SetActiveAnimation(walk);
    // Set by hand, so the arm depends on an animation that isn't the active one.
    arm->SetDrivingAnimation(run);
    context->DestroyObject(run);
    EXPECT_EQ(arm->GetDrivingAnimation(), nullptr);
    context->DestroyObject(walk);
    context->DestroyObject(root);
    EXPECT_EQ(character->CharacterAnimationCount(), 0);
    EXPECT_EQ(character->GetActiveAnimation(), nullptr);
    EXPECT_EQ(character->GetRootPart(), nullptr);
    // Without root and active animation a step has nothing to move, but must still get through.
    character->ProcessAnimation(10);

    // The warpers go with the character, and one that survives a clear-all makes new ones.
    character->AddObjectFlags(QXObjectFlags::SurvivesClearAll);
    context->ClearAll();
    EXPECT_EQ(character->GetWarper(), nullptr);
    EXPECT_EQ(character->PartCount(), 0);
    context->DestroyObject(character);
    Create<RQXCharacter>(QXClassIds::Character);
    // This one is the warper that the new character made for itself; it goes when the character
    // goes.
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::KeyedAnimation), 1);
    context->DestroyObjectById(context->GetObjectIdsOfClass(QXClassIds::Character)[0]);
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::KeyedAnimation), 0);
}

TEST_F(CharacterTest, TakesInLoadedPartsThatNameIt)
{
    RQXBodyPart* const foot = CreatePart("Foot", root);
    auto* const other = Create<RQXCharacter>(QXClassIds::Character);
    // The parts name their character without AddPart, as they do after loading, so its list
    // doesn't hold them yet.
    root->SetOwnerCharacter(other);
    foot->SetOwnerCharacter(other);
    other->SetRootPart(root);
    other->DropNonScriptBehaviors();
    EXPECT_EQ(other->PartCount(), 2);
    EXPECT_EQ(other->GetFloorReference(), foot);
}

TEST_F(CharacterTest, JointsTurnBackIntoTheirLimits)
{
    const auto angles = [this] {
        JxVec3 result;
        JxMatrixToEulerAngles(root->GetLocalTransform(), result.x, result.y, result.z);
        return result;
    };
    JxMat4 turned;
    JxMatrixFromEulerAngles(turned, 2.0f, 1.0f, -1.5f);
    // A scale on one axis and a place, to show later that limiting touches nothing but the angles.
    turned.SetRow(0, turned.GetRow(0) * 3.0f);
    turned.SetRow(3, {4, 5, 6});
    root->SetLocalTransform(turned);
    root->ApplyJointLimits();
    // Without limits the matrix stays the same to the last bit and isn't taken apart and put
    // together again.
    EXPECT_EQ(root->GetLocalTransform(), turned);

    QXJointLimits limits;
    // X has no flag, so its range from 0 to 0 must not count and the angle stays 2.
    limits.flags |= QXJointLimits::LimitsY | QXJointLimits::LimitsZ;
    limits.minimum = {0, -0.5f, -0.25f};
    limits.maximum = {0, 0.5f, 0.25f};
    root->SetJointLimits(limits);
    root->ApplyJointLimits();
    EXPECT_NEAR(angles().x, 2.0f, 1e-5f);
    // Each angle goes to the nearer end of its range: 1 to 0.5, and -1.5 to -0.25.
    EXPECT_NEAR(angles().y, 0.5f, 1e-5f);
    EXPECT_NEAR(angles().z, -0.25f, 1e-5f);
    JxVec3 scale;
    root->GetScaling(scale);
    EXPECT_NEAR(scale.x, 3.0f, 1e-5f);
    EXPECT_EQ(root->GetLocalTransform().GetRow(3), (JxVec3{4, 5, 6}));
    // The character stands at the origin, so both are equal once the world matrix has followed.
    EXPECT_EQ(root->GetWorldTransform(), root->GetLocalTransform());
}

TEST_F(CharacterTest, JointLimitsOfOldFilesHaveOneSize)
{
    constexpr int oldVersion = 4;
    for (const int size : {72, 40}) {
        const std::unique_ptr<QXChunk> old = MakeChunk(oldVersion, [size](QXChunk& chunk) {
            chunk.BeginSection(0x1000000);
            // The size in bytes comes before the values: 72 for 18 of them, 40 for 10.
            chunk.PutInt(size);
            for (int i = 0; i < size / 4; ++i)
                chunk.PutFloat(i == 4 ? 1.0f : 0.0f); // the fifth limits y
        });
        // Clears what the first size left, so the refused one has to show the defaults.
        root->SetJointLimits({});
        // Any other size than 72 is refused as a whole, and the limits stay as they were.
        EXPECT_EQ(root->LoadState(old.get(), nullptr), size == 72 ? 0 : -22);
        QXJointLimits limits;
        root->GetJointLimits(limits);
        // The plus makes a plain number of the flag, so that both branches give one.
        EXPECT_EQ(limits.flags, size == 72 ? +QXJointLimits::LimitsY : QXJointLimits().flags);
    }
}
} // namespace
