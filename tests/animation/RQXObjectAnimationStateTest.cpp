/*
 * Tests how object animations are written to chunks and scene files and read back. Some tests save
 * an animation and load its state into another; others build chunks of older layouts by hand and
 * check the keys, flags, entity and length that come out. Controllers can be shared, so a state
 * may refer to another animation, and the result must hold whatever the order of saving and
 * loading and whether or not that owner still exists. The last test flips bits in such chunks,
 * loads them and goes on using the animation.
 */
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObjectIdList.h"
#include "Sources/objects/QXObjectState.h"
#include "mathlib/math/JxPackedNormal.h"
#include "tests/mathlib/RandomMath.h"
#include "tests/support/AnimationTest.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <bit>

namespace {
constexpr std::uint32_t WholeState = ~0u;

class RQXObjectAnimationState : public AnimationTest
{
protected:
    // One position key and one named float, both at time 2, so that a state has an unnamed and a
    // named controller to bring back.
    RQXObjectAnimation* CreateWithKeys(const char* name = nullptr)
    {
        RQXObjectAnimation* const animation = CreateObjectAnimation(nullptr, name);
        animation->InsertPositionKey(2, {3, 4, 5});
        QXAnimController* const smile = animation->MakeController(QXControllerType::LinearFloat, "Smile");
        const QXFloatKey key(2, 6);
        smile->InsertKey(&key);
        return animation;
    }

    /// Writes the animations into a scene file in this order and answers them as they come back.
    std::vector<RQXObjectAnimation*> SaveAndLoad(const std::vector<RQXObjectAnimation*>& animations)
    {
        QXObjectIdList list;
        for (const RQXObjectAnimation* animation : animations)
            list.AppendObject(animation);
        QXSceneFile file(context);
        // EXPECT is used because ASSERT needs a function that returns void; the caller checks how
        // many animations came back.
        EXPECT_EQ(file.BeginSave(folder.File("scene.zko").c_str(), WholeState), 0);
        file.AddObjects(list, WholeState);
        EXPECT_EQ(file.CompleteSave(), 0);
        std::vector<RQXObjectAnimation*> loaded;
        for (QXObject* object : SceneFileReader(folder.File("scene.zko")).LoadInto(*context))
            loaded.push_back(static_cast<RQXObjectAnimation*>(object));
        return loaded;
    }

    TempFolder folder;
};

void PutFloats(QXChunk& chunk, std::initializer_list<float> values)
{
    for (const float value : values)
        chunk.PutFloat(value);
}

void PutInts(QXChunk& chunk, std::initializer_list<int> values)
{
    for (const int value : values)
        chunk.PutInt(value);
}

// Chunks of older layouts: a morph key for two vertices, two position keys, one of rotation and one of the
// scale axis.

void PutMorphKey(QXChunk& chunk)
{
    // Time 7, then the size of the positions: two vertices of three floats are 24 bytes. The
    // second vertex is (4, 5, 6).
    PutFloats(chunk, {7});
    PutInts(chunk, {24});
    PutFloats(chunk, {1, 2, 3, 4, 5, 6});
}

void PutPositionKeys(QXChunk& chunk)
{
    // 32 bytes make two keys of a time and three floats each. Time 5, halfway between 0 and 10,
    // gives (2, 2, 2).
    PutInts(chunk, {32, 2});
    PutFloats(chunk, {0, 1, 1, 1, 10, 3, 3, 3});
}

void PutRotationKeys(QXChunk& chunk)
{
    // A single key of 20 bytes: time 0 and the rotation (0, 1, 0, 0).
    PutInts(chunk, {20, 1});
    PutFloats(chunk, {0, 0, 1, 0, 0});
    // A key has 24 bytes here, one float more than a rotation key; the scale axis (1, 0, 0, 0) is
    // its last four floats.
    PutInts(chunk, {24, 1});
    PutFloats(chunk, {0, -1, 1, 0, 0, 0});
}

// Version 1 keeps most values in section 0x1000, one after the other without tags, so the calls
// that fill it must stay in this order. Version 0 uses the same section for the root offset alone,
// so the version set has to match the layout.
std::unique_ptr<QXChunk> MakeOldChunk(const RQX3dEntity* entity)
{
    std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::ObjectAnimation);
    chunk->BeginWriting();
    chunk->SetObjectVersion(1);
    chunk->BeginSection(0x1000);
    PutFloats(*chunk, {1, 2, 3, 0, 0, 0, 0});
    // Two vertices, one morph key and the flag word 4.
    PutInts(*chunk, {2, 1, 4});
    chunk->PutObject(entity);
    PutFloats(*chunk, {30});
    PutMorphKey(*chunk);
    PutPositionKeys(*chunk);
    PutInts(*chunk, {0, 0}); // no scale keys
    PutRotationKeys(*chunk);
    chunk->BeginSection(0x1000000);
    // Eight bytes hold a packed normal for each vertex, low half first: 0x00040003 becomes {3, 4}
    // for the second.
    PutInts(*chunk, {8, 0x00020001, 0x00040003});
    chunk->BeginSection(0x800000); // of the first vertex only
    // Two words make one normal here, and their low halves count: 5 and 6. They take the place of
    // the {1, 2} that the section above has for this vertex.
    PutInts(*chunk, {8, 0x70005, 0x70006});
    chunk->Finish();
    return chunk;
}

// Version 0 spreads the data over sections of their own and adds two sources for merging. It has
// no normals, so the loaded animation must report none.
std::unique_ptr<QXChunk> MakeOldestChunk(const RQX3dEntity* entity, const RQXObjectAnimation* source)
{
    std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::ObjectAnimation);
    chunk->BeginWriting();
    chunk->SetObjectVersion(0);
    chunk->BeginSection(0x200000);
    // The key count precedes the vertex count, the other way round from version 1.
    PutInts(*chunk, {1, 2});
    PutMorphKey(*chunk);
    chunk->BeginSection(0x4000);
    PutPositionKeys(*chunk);
    chunk->BeginSection(0x8000);
    PutRotationKeys(*chunk);
    chunk->BeginSection(0x40000);
    PutInts(*chunk, {0x84}); // merged, which the section of the sources takes back
    chunk->BeginSection(0x80000);
    chunk->PutObject(entity);
    chunk->BeginSection(0x2000);
    PutFloats(*chunk, {30});
    chunk->BeginSection(0x100000);
    PutFloats(*chunk, {0.25f});
    PutInts(*chunk, {0});
    chunk->PutObject(source);
    // The second source is null, and the flag word ends up as 4 instead of 0x84.
    chunk->PutObject(nullptr);
    chunk->BeginSection(0x1000);
    PutFloats(*chunk, {1, 2, 3});
    chunk->Finish();
    return chunk;
}
} // namespace

TEST_F(RQXObjectAnimationState, HoldsFlagsEntityLengthAndKeys)
{
    constexpr auto word = [](float value) { return std::bit_cast<std::uint32_t>(value); };
    RQXObjectAnimation* const animation = CreateWithKeys();
    RQX3dEntity* const entity = CreateEntity();
    animation->SetEntity(entity);
    animation->SetFlagWord(QXObjectAnimationFlags::RotationOff);
    const std::unique_ptr<QXChunk> chunk = QXSaveObjectState(animation, WholeState);
    EXPECT_EQ(chunk->OwnerClass(), 15);
    // After seven zeros come the flag word (RotationOff is 8), the entity and the length. The 5
    // counts the words of the position keys: one key, its time 2 and its values 3, 4 and 5.
    EXPECT_EQ(SectionOf(*chunk, 0x4000000),
              (std::vector<std::uint32_t>{0, 0, 0, 0, 0, 0, 0, 8, entity->GetId(), word(100), 0x637C4301, 5,
                                          1, word(2), word(3), word(4), word(5), 0}));
    // One named controller: the name takes 6 bytes with its terminator, padded to two words. The 3
    // counts the words of its keys: one key, time 2, value 6.
    EXPECT_EQ(SectionOf(*chunk, 0x8000000),
              (std::vector<std::uint32_t>{1, 6, 0x6C696D53, 0x65, 0x40856620, 3, 1, word(2), word(6)}));

    RQXObjectAnimation* const loaded = CreateObjectAnimation();
    EXPECT_EQ(loaded->LoadState(chunk.get(), nullptr), 0);
    EXPECT_EQ(loaded->FetchEntity(), entity);
    EXPECT_EQ(loaded->QueryFlagWord(), 8u);
    // Compared both ways, so that neither may have something the other lacks.
    EXPECT_TRUE(loaded->CompareAt(animation, 0));
    EXPECT_TRUE(animation->CompareAt(loaded, 0));
}

TEST_F(RQXObjectAnimationState, KeepsControllersSharedInFiles)
{
    // Whichever is saved first becomes the owner, among the live animations as well as the loaded
    // ones. With the sharer first, the former owner ends up borrowing from it.
    for (const bool ownerFirst : {true, false}) {
        RQXObjectAnimation* const owner = CreateWithKeys();
        RQXObjectAnimation* const sharer = CreateObjectAnimation();
        sharer->ShareControllers(owner);
        std::vector<RQXObjectAnimation*> order{owner, sharer};
        if (!ownerFirst)
            std::swap(order[0], order[1]);
        const std::vector<RQXObjectAnimation*> loaded = SaveAndLoad(order);
        ASSERT_EQ(loaded.size(), 2u);
        EXPECT_EQ(owner->FetchControllerOwner(), order[0]); // has saved them
        EXPECT_EQ(loaded[1]->FetchControllerOwner(), loaded[0]);
        EXPECT_EQ(loaded[1]->FetchPositionController(), loaded[0]->FetchPositionController());
        EXPECT_TRUE(loaded[1]->CompareAt(owner, 0));
    }

    // States taken one by one refer to the owner as long as there is one.
    RQXObjectAnimation* const owner = CreateWithKeys();
    RQXObjectAnimation* const sharer = CreateObjectAnimation();
    sharer->ShareControllers(owner);
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(sharer, WholeState);
    EXPECT_EQ(state->FindSectionWithSize(0x8000000), -1) << "the named ones are the owner's, too";
    // Ending the sharing here makes sure that it is the load that brings it back.
    sharer->ShareControllers(nullptr);
    EXPECT_EQ(sharer->LoadState(state.get(), nullptr), 0);
    EXPECT_EQ(sharer->FetchPositionController(), owner->FetchPositionController());
    context->DestroyObject(owner);
    // The state refers to an owner that is gone by now. The load still succeeds, and the sharer is
    // not left without a position controller.
    EXPECT_EQ(sharer->LoadState(state.get(), nullptr), 0);
    EXPECT_TRUE(sharer->FetchPositionController());
}

TEST_F(RQXObjectAnimationState, ReadsOldMorphKeysWithoutVertices)
{
    const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::ObjectAnimation);
    chunk->BeginWriting();
    chunk->SetObjectVersion(0);
    chunk->BeginSection(0x200000);
    // One key for zero vertices, followed by its time 7 and a size of zero bytes for the
    // positions.
    PutInts(*chunk, {1, 0});
    PutFloats(*chunk, {7});
    PutInts(*chunk, {0});
    chunk->Finish();
    RQXObjectAnimation* const animation = CreateWithKeys();
    EXPECT_EQ(animation->LoadState(chunk.get(), nullptr), 0);
    EXPECT_EQ(animation->QueryMorphVertexCount(), 0);
}

TEST_F(RQXObjectAnimationState, BringsBackWhoseKeysWereWhose)
{
    // Three with keys of their own and one that borrows. Then all borrow from the last, and are set back in
    // any order.
    std::vector<int> order{0, 1, 2, 3};
    // The vector starts out sorted, so next_permutation goes through all 24 orders before it
    // returns false.
    do {
        RQXObjectAnimation* animations[4];
        std::unique_ptr<QXChunk> states[4];
        for (int i = 0; i < 4; ++i) {
            animations[i] = CreateObjectAnimation();
            animations[i]->InsertPositionKey(0, {static_cast<float>(i), 0, 0});
        }
        // Animation 1 gives up its own key at x = 1 for that of animation 0, which is why 0 is
        // expected of it below.
        animations[1]->ShareControllers(animations[0]);
        // The four states must be taken before the regrouping that follows, because they are what
        // undoes it.
        for (int i = 0; i < 4; ++i)
            states[i] = QXSaveObjectState(animations[i], WholeState);
        for (int i = 0; i < 3; ++i)
            animations[i]->ShareControllers(animations[3]);
        // The state of animation 1 may come before that of animation 0, which then still borrows
        // from animation 3. Both must end up with the right keys all the same.
        for (const int i : order)
            animations[i]->LoadState(states[i].get(), nullptr);
        for (int i = 0; i < 4; ++i) {
            JxVec3 position;
            animations[i]->SamplePosition(0, position);
            EXPECT_EQ(position.x, i == 1 ? 0 : i);
        }
        EXPECT_EQ(animations[1]->FetchPositionController(), animations[0]->FetchPositionController());
    } while (std::next_permutation(order.begin(), order.end()));
}

TEST_F(RQXObjectAnimationState, ReadsOlderLayouts)
{
    RQX3dEntity* const entity = CreateEntity();
    const std::unique_ptr<QXChunk> old = MakeOldChunk(entity),
                                   oldest = MakeOldestChunk(entity, CreateWithKeys());
    for (QXChunk* const chunk : {old.get(), oldest.get()}) {
        SCOPED_TRACE(chunk->ObjectVersion());
        // Starts out with a position key and a named float, so that leftovers of them would show
        // in the checks below.
        RQXObjectAnimation* const animation = CreateWithKeys();
        EXPECT_EQ(animation->LoadState(chunk, nullptr), 0);
        EXPECT_EQ(animation->QueryFlagWord(), 4u);
        EXPECT_EQ(animation->FetchEntity(), entity);
        EXPECT_EQ(animation->QueryLength(), 30);
        EXPECT_EQ(animation->CountNamedControllers(), 0);
        EXPECT_FALSE(animation->HasScale());
        JxVec3 positions[2];
        JxPackedNormal normals[2];
        EXPECT_TRUE(animation->SampleMorph(7, 2, positions, sizeof(JxVec3), normals));
        EXPECT_EQ(positions[1], (JxVec3{4, 5, 6}));
        EXPECT_EQ(animation->HasMorphNormals(), chunk == old.get());
        if (animation->HasMorphNormals()) {
            EXPECT_EQ(normals[0], (JxPackedNormal{5, 6}));
            EXPECT_EQ(normals[1], (JxPackedNormal{3, 4}));
        }
        animation->SetFlagWord(0);
        JxVec3 position;
        EXPECT_TRUE(animation->SamplePosition(5, position));
        // The keys in the chunk count, not the (3, 4, 5) of the source that the oldest chunk
        // refers to.
        EXPECT_EQ(position, (JxVec3{2, 2, 2}));
        JxQuat rotation, scaleAxis;
        EXPECT_TRUE(animation->SampleRotation(0, rotation));
        EXPECT_TRUE(animation->SampleScaleAxis(0, scaleAxis));
        EXPECT_EQ(rotation, (JxQuat{0, 1, 0, 0}));
        EXPECT_EQ(scaleAxis, (JxQuat{1, 0, 0, 0}));
        // The offset is handed out once; a second call finds nothing.
        EXPECT_EQ(animation->TakeLoadedRootOffset(), (JxVec3{1, 2, 3}));
        EXPECT_EQ(animation->TakeLoadedRootOffset(), std::nullopt);
    }
}

TEST_F(RQXObjectAnimationState, RefusesSourcesThatLeadBack)
{
    RQXObjectAnimation* const a = CreateWithKeys();
    RQXObjectAnimation* const b = CreateWithKeys();
    QXObjectAnimation* const blend = a->CreateMergedAnimation(b, false);
    QXObjectAnimation* const loop = blend->CreateMergedAnimation(b, false);
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(loop, WholeState);
    // As if the file said that one source blends what is made of it.
    EXPECT_EQ(a->LoadState(state.get(), nullptr), 0);
    JxVec3 position;
    EXPECT_TRUE(loop->SamplePosition(2, position));
    // Both a and b began with this key, so the loop gives it whichever of them it still reaches.
    EXPECT_EQ(position, (JxVec3{3, 4, 5}));
}

TEST_F(RQXObjectAnimationState, SurvivesDamagedChunks)
{
    RQXObjectAnimation* const source = CreateWithKeys();
    auto* const morph = static_cast<QXMorphController*>(source->MakeController(QXControllerType::Morph));
    morph->SetVertexCount(3);
    morph->AddEmptyMorphKey(1, true);
    source->MakeController(QXControllerType::BezierScale);
    source->InsertScaleKey(1, {1, 2, 3});
    RQX3dEntity* const entity = CreateEntity();
    const std::unique_ptr<QXChunk> chunks[] = {QXSaveObjectState(source, WholeState), MakeOldChunk(entity),
                                               MakeOldestChunk(entity, source)};
    RandomMath random;
    RQXObjectAnimation* const target = CreateObjectAnimation();
    int refused = 0;
    for (const std::unique_ptr<QXChunk>& chunk : chunks) {
        // Without a buffer, SaveSerialized just tells the size in bytes, four to a word.
        std::vector<std::uint32_t> intact(chunk->SaveSerialized(nullptr) / 4);
        chunk->SaveSerialized(intact.data());
        const int last = static_cast<int>(intact.size()) - 1;
        for (int round = 0; round < 3000; ++round) {
            std::vector<std::uint32_t> damaged = intact;
            // Up to three bits change at random places, but not in the first two words.
            for (int i = random.Int(0, 2); i >= 0; --i)
                damaged[random.Int(2, last)] ^= 1u << random.Int(0, 31);
            const std::unique_ptr<QXChunk> loaded = QXNewChunk(0);
            if (!loaded->LoadSerialized(damaged.data(), damaged.size() * 4))
                continue;
            // Damage may also pass unnoticed. Whatever the load made of the target, it is sampled
            // and saved, and it goes into the next round in that condition.
            refused += target->LoadState(loaded.get(), nullptr) == QXResults::InvalidFile ? 1 : 0;
            JxVec3 positions[3];
            target->SampleMorph(1, 3, positions, sizeof(JxVec3), nullptr);
            target->SamplePosition(1, positions[0]);
            QXSaveObjectState(target, WholeState);
        }
    }
    // Of at most 9000 loads, more than 1000 must be refused by LoadState itself; otherwise the
    // damage would hardly get that far and the test would show little.
    EXPECT_GT(refused, 1000);
}
