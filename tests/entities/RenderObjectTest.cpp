/*
 * Tests the draw callbacks of a render object, and the context bits that entities pass up to their
 * parents. The callbacks append letters to one shared string, which a simulated drawing clears
 * first and returns at the end. A result such as "ab-a" thus shows which callbacks ran, in what
 * order, and on which side of the drawing. Some callbacks change the list while it is being run.
 */
#include "tests/support/RenderEngineTest.h"

#include <string>

namespace {
// The callbacks are plain functions that receive no fixture, so they leave their trace here.
std::string called;

// The letter is both what gets written and part of the entry's identity: the same function with
// another letter is another entry.
void Note(QXRenderContext*, RQXRenderObject*, std::intptr_t letter)
{
    called += static_cast<char>(letter);
}

void NoteAndLeave(QXRenderContext*, RQXRenderObject* object, std::intptr_t letter)
{
    called += static_cast<char>(letter);
    // Function and letter must both match those of the adding call, or the entry would stay.
    object->RemoveBeforeDrawCallback(NoteAndLeave, letter);
}

/// Removes the callbacks of "ab" and adds "x".
void NoteAndReplace(QXRenderContext*, RQXRenderObject* object, std::intptr_t letter)
{
    called += static_cast<char>(letter);
    object->RemoveBeforeDrawCallback(Note, 'a');
    object->RemoveBeforeDrawCallback(NoteAndReplace, letter);
    // Added during the run, this entry goes to the end of the list and is still called in the same
    // pass.
    object->AddBeforeDrawCallback(Note, 'x');
}

void ClearAll(QXRenderContext*, RQXRenderObject* object, std::intptr_t)
{
    called += '!';
    object->ClearDrawCallbacks();
}

class RenderObject : public RenderEngineTest
{
protected:
    RenderObject() : object(Create<RQXRenderObject>(QXClassIds::RenderObject)) {}

    /// What a drawing does with the callbacks.
    std::string Draw()
    {
        called.clear();
        // The shared pointer keeps the callbacks alive while they run, even if one of them makes
        // the object drop them. An object without callbacks gives "" and not "-".
        if (const std::shared_ptr<QXDrawCallbacks> callbacks = object->GetDrawCallbacks()) {
            callbacks->RunPreCallbacks(nullptr, object);
            called += '-';
            callbacks->RunPostCallbacks(nullptr, object);
        }
        return called;
    }

    RQXRenderObject* object;
};

TEST_F(RenderObject, CallbacksAreListedOnce)
{
    EXPECT_FALSE(object->RemoveBeforeDrawCallback(Note, 'a'));
    EXPECT_FALSE(object->ClearDrawOverride());
    // The failed removals above must not have created an empty list.
    EXPECT_EQ(object->GetDrawCallbacks(), nullptr);

    EXPECT_FALSE(object->AddBeforeDrawCallback(nullptr, 'a'));
    EXPECT_TRUE(object->AddBeforeDrawCallback(Note, 'a'));
    EXPECT_FALSE(object->AddBeforeDrawCallback(Note, 'a'));
    EXPECT_TRUE(object->AddBeforeDrawCallback(Note, 'b'));
    // The lists before and after drawing are separate, so the same function and letter may stand
    // once in each.
    EXPECT_TRUE(object->AddAfterDrawCallback(Note, 'a'));
    EXPECT_FALSE(object->AddAfterDrawCallback(Note, 'a'));
    EXPECT_EQ(Draw(), "ab-a");
    EXPECT_TRUE(object->RemoveAfterDrawCallback(Note, 'a'));
    EXPECT_FALSE(object->RemoveAfterDrawCallback(Note, 'a'));
    EXPECT_TRUE(object->RemoveBeforeDrawCallback(Note, 'a'));
    EXPECT_EQ(Draw(), "b-");
}

TEST_F(RenderObject, CallbacksMayChangeTheListThatCallsThem)
{
    for (const char letter : {'a', 'b', 'c'})
        object->AddBeforeDrawCallback(letter == 'c' ? Note : NoteAndLeave, letter);
    // "a" and "b" each remove themselves while running, and the entry that follows must not be
    // skipped for it.
    EXPECT_EQ(Draw(), "abc-");
    EXPECT_EQ(Draw(), "c-");

    object->RemoveBeforeDrawCallback(Note, 'c');
    for (const char letter : {'a', 'b', 'c', 'd'})
        object->AddBeforeDrawCallback(letter == 'b' ? NoteAndReplace : Note, letter);
    // "a" runs, "b" removes "a" and itself and adds "x", then "c", "d" and the new "x" follow. The
    // second pass has only the last three left.
    EXPECT_EQ(Draw(), "abcdx-") << "each of the others once";
    EXPECT_EQ(Draw(), "cdx-");
    object->RemoveBeforeDrawCallback(Note, 'd');
    object->RemoveBeforeDrawCallback(Note, 'x');

    object->AddBeforeDrawCallback(ClearAll, 0);
    object->AddBeforeDrawCallback(Note, 'd');
    object->AddAfterDrawCallback(Note, 'e');
    // Clearing stops "d" and also "e" on the other side. The dash still appears because Draw()
    // holds the old list; the next drawing finds none.
    EXPECT_EQ(Draw(), "c!-");
    EXPECT_EQ(Draw(), "");
}

TEST_F(RenderObject, TemporaryCallbacksGoWithTheFrame)
{
    object->AddBeforeDrawCallback(Note, 'a', true);
    object->AddBeforeDrawCallback(Note, 'b');
    object->AddAfterDrawCallback(Note, 'c', true);
    EXPECT_EQ(Draw(), "ab-c");
    // Starting a frame drops the entries added with true as third argument, on both sides, and "b"
    // stays.
    manager->BeginFrame();
    EXPECT_EQ(Draw(), "b-");

    object->AddBeforeDrawCallback(Note, 'a', true);
    // The object goes while its temporary entry is still pending, so the next frame must not reach
    // for it. The fixture's pointer must not be used after this.
    context->DestroyObject(object);
    manager->BeginFrame();
}

TEST_F(RenderObject, OnlyEntriesThatAskForItForceDrawingAlone)
{
    object->AddBeforeDrawCallback(Note, 'a');
    EXPECT_FALSE(object->GetDrawCallbacks()->ForcesDrawingAlone());
    object->SetDrawOverride(Note, 'o');
    EXPECT_TRUE(object->GetDrawCallbacks()->ForcesDrawingAlone());
    // A null function takes the override away, and the remaining plain callback does not force
    // anything.
    object->SetDrawOverride(nullptr, 0);
    EXPECT_FALSE(object->GetDrawCallbacks()->ForcesDrawingAlone());
    object->AddAfterDrawCallback(Note, 'b', false, true);
    EXPECT_TRUE(object->GetDrawCallbacks()->ForcesDrawingAlone());
}

TEST_F(RenderObject, IsShownInSeveralRenderContexts)
{
    FakeRenderContext first(*manager);
    FakeRenderContext second(*manager);
    // Each context needs a bit of its own, or leaving one could not be told from leaving the
    // other.
    second.contextBit = 2;
    RQX3dEntity* parent = CreateEntity();
    RQX3dEntity* entity = CreateEntity();
    entity->AttachToParent(parent);
    entity->JoinContext(&first);
    entity->JoinContext(&second);
    EXPECT_TRUE(entity->IsInContext(&first));
    // The parent joined neither context; its mask gathers the bits of the child, 1 | 2 = 3. When
    // the child leaves the first context, only 2 remains.
    EXPECT_EQ(parent->GetNode().GetCombinedMask(), 3u);
    entity->LeaveContext(&first);
    EXPECT_FALSE(entity->IsInContext(&first));
    EXPECT_TRUE(entity->IsInContext(&second));
    EXPECT_EQ(parent->GetNode().GetCombinedMask(), 2u);
}
} // namespace
