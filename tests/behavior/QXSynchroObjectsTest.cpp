/*
 * Checks that synchro, critical section and state objects are found again by class and name, and
 * that a destroyed object disappears from them, even when a state captured earlier is loaded
 * later. States go into a chunk through QXSaveObjectState and come back through QXLoadObjectState.
 * A second test shows that interface data load only once the context has an interface mode.
 */
#include "behavior/QXSynchroObjects.h"

#include "Sources/objects/QXObjectState.h"
#include "behavior/scenes/QXInterfaceObjectManager.h"
#include "tests/support/EngineTest.h"

namespace {
class QXSynchroObjectsTest : public EngineTest
{};

TEST_F(QXSynchroObjectsTest, AreSharedByNameAndForgetDeletedObjects)
{
    QXObject* const kept = Create(QXClassIds::BeObject);
    QXObject* const deleted = Create(QXClassIds::BeObject);
    auto* synchro = Create<QXSynchroObject>(QXClassIds::SynchroObject, "Meeting");
    auto* section = Create<QXCriticalSectionObject>(QXClassIds::CriticalSectionObject, "Meeting");
    auto* state = Create<QXStateObject>(QXClassIds::StateObject, "Meeting");
    synchro->count = 3;
    synchro->firstList.AppendObject(deleted);
    synchro->firstList.AppendObject(kept);
    synchro->secondList.AppendObject(deleted);
    section->holder = deleted->GetId();
    state->state = 7;

    for (QXObject* object :
         {static_cast<QXObject*>(synchro), static_cast<QXObject*>(section), static_cast<QXObject*>(state)}) {
        // All three have the same name, so the class has to be part of the lookup.
        EXPECT_EQ(Create(object->ClassId(), "Meeting"), object);
        EXPECT_EQ(object->ReferencesObject(deleted, QXClassIds::BeObject), object != state);
    }
    // Captured while the object still exists, so the chunks contain an id that is gone when they
    // are loaded.
    const std::unique_ptr<QXChunk> synchroState = QXSaveObjectState(synchro, ~0u);
    const std::unique_ptr<QXChunk> sectionState = QXSaveObjectState(section, ~0u);
    const std::unique_ptr<QXChunk> stateState = QXSaveObjectState(state, ~0u);
    context->DestroyObject(deleted);
    EXPECT_EQ(synchro->firstList.GetCount(), 1);
    EXPECT_EQ(synchro->secondList.GetCount(), 0);
    EXPECT_EQ(section->holder, 0u);

    // Set to 0 so that the 3 and the 7 can only come from the chunks.
    synchro->count = state->state = 0;
    EXPECT_EQ(QXLoadObjectState(synchro, synchroState.get()), 0);
    EXPECT_EQ(QXLoadObjectState(section, sectionState.get()), 0);
    EXPECT_EQ(QXLoadObjectState(state, stateState.get()), 0);
    EXPECT_EQ(synchro->count, 3);
    // Two ids were saved for this list. The one without an object is left out and not kept as an
    // empty entry.
    EXPECT_EQ(synchro->firstList.GetCount(), 1);
    EXPECT_TRUE(synchro->firstList.ContainsObject(kept));
    EXPECT_EQ(synchro->secondList.GetCount(), 0);
    EXPECT_EQ(state->state, 7);
}

TEST_F(QXSynchroObjectsTest, InterfaceDataLoadOnlyWhereThereIsAnInterface)
{
    auto* data = Create<QXInterfaceObjectManager>(QXClassIds::InterfaceObjectManager);
    data->guid = {1, 2};
    data->chunks.PushBack(QXNewChunk(0));
    data->chunks[0]->BeginSection(5);
    data->chunks[0]->PutInt(42);
    // An empty entry must keep its place in the saved list.
    data->chunks.PushBack(nullptr);
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(data, ~0u);

    auto* loaded = Create<QXInterfaceObjectManager>(QXClassIds::InterfaceObjectManager);
    EXPECT_EQ(QXLoadObjectState(loaded, state.get()), -1);
    EXPECT_EQ(loaded->chunks.Count(), 0);
    context->SetInterfaceMode(1, nullptr, 0);
    // The second load has to replace the chunks of the first, or there would be four.
    for (int time = 0; time < 2; ++time)
        ASSERT_EQ(QXLoadObjectState(loaded, state.get()), 0);
    EXPECT_EQ(loaded->guid, (QXGuid{1, 2}));
    ASSERT_EQ(loaded->chunks.Count(), 2);
    ASSERT_TRUE(loaded->chunks[0]->FindSection(5));
    EXPECT_EQ(loaded->chunks[0]->FetchInt(), 42);
    EXPECT_EQ(loaded->chunks[1], nullptr);
}
} // namespace
