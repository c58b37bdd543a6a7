/*
 * Tests four containers of objects, two that hold ids and two that hold pointers. They are filled
 * with the same objects and then taken through deletion, saving, loading and copying, which they
 * have to survive with matching contents. Ids are checked against the context, while pointers rely
 * on the deletion mark of the object itself. The second test feeds the list with chunks that are
 * wrong, empty or old.
 */
#include "Sources/objects/QXObjectArrays.h"

#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXDependencyContext.h"
#include "tests/support/EngineTest.h"

namespace {
class QXObjectArrays : public EngineTest
{
protected:
    QXObjectArrays()
    {
        for (QXObject*& object : objects)
            object = Create(QXClassIds::Object);
    }
    template <class Array>
    static std::vector<QXObject*> Listed(const Array& array)
    {
        return {array.begin(), array.end()};
    }
    std::unique_ptr<QXChunk> StartChunk()
    {
        std::unique_ptr<QXChunk> chunk = QXNewChunk(QXChunk::ReferencesAll);
        chunk->BeginWriting();
        return chunk;
    }

    QXObject* objects[3];
};

TEST_F(QXObjectArrays, FollowTheirObjects)
{
    QXObjectIdArray ids;
    QXObjectIdCompactArray compactIds;
    QXObjectPtrArray pointers;
    QXObjectPtrList list;
    for (QXObject* object : objects) {
        ids.PushBack(object->GetId());
        compactIds.InsertAt(compactIds.Count(), object->GetId());
        pointers.PushBack(object);
        list.PushBack(object);
    }
    EXPECT_FALSE(ids.DropMissing(context));
    const auto saved = StartChunk();
    // Both are written one after the other without sections, so they must be read back in this
    // order.
    ids.Save(*saved, context);
    pointers.Save(*saved);
    saved->Finish();

    // Pointers have to be dropped while the object still exists, since its mark is read through
    // them. Ids can wait until it is destroyed.
    objects[1]->AddObjectFlags(QXObjectFlags::MarkedForDeletion);
    EXPECT_TRUE(pointers.DropDeleted());
    EXPECT_TRUE(list.DropDeleted());
    objects[1]->RemoveObjectFlags(QXObjectFlags::MarkedForDeletion);
    context->DestroyObject(objects[1]);
    EXPECT_TRUE(ids.DropMissing(context));
    EXPECT_TRUE(compactIds.DropMissing(context));
    const std::vector<QXObject*> left = {objects[0], objects[2]};
    EXPECT_EQ(Listed(pointers), left);
    EXPECT_EQ(Listed(list), left);
    EXPECT_EQ(ids.GetObject(context, 1), objects[2]);
    EXPECT_EQ(compactIds[1], objects[2]->GetId());
    // Two ids are left, so index 2 is past the end and gives null.
    EXPECT_EQ(ids.GetObject(context, 2), nullptr);

    saved->BeginReading();
    ids.LoadIds(*saved);
    // Loading ids doesn't look the objects up, so the destroyed one is back. LoadObjects below
    // leaves it out.
    EXPECT_EQ(ids.Count(), 3);
    pointers.LoadObjects(context, *saved);
    EXPECT_EQ(Listed(pointers), left);

    QXDependencyContext walk(context, QXDependencyMode::Copy);
    ids.CollectDependencies(walk);
    list.CollectDependencies(walk);
    // Each object counts once though both containers name it, and the missing one isn't counted.
    EXPECT_EQ(walk.GetReached().Count(), 2);
    const QXObjectId first = objects[0]->GetId();
    walk.AddObjects(&first, 1);
    walk.Copy(nullptr);
    list.Remap(walk);
    ids.RemapIds(walk);
    EXPECT_NE(list[0], objects[0]);
    EXPECT_EQ(ids.GetObject(context, 0), list[0]);
    // The missing id still takes up index 1, so index 2 here matches index 1 of the list.
    EXPECT_EQ(ids.GetObject(context, 2), list[1]);
}

TEST_F(QXObjectArrays, AListIsKeptWhenNothingIsFound)
{
    QXObjectPtrList list;
    // The count is given apart from the ids, so that it can be wrong.
    const auto load = [&](std::initializer_list<QXObjectId> ids, int count) {
        const auto chunk = StartChunk();
        chunk->PutInt(count);
        for (const QXObjectId id : ids)
            chunk->PutObjectId(id);
        chunk->Finish();
        chunk->BeginReading();
        list.Load(context, *chunk);
        return Listed(list);
    };
    const std::vector<QXObject*> both = {objects[2], objects[0]};
    EXPECT_EQ(load({objects[2]->GetId(), 999, objects[0]->GetId()}, 3), both);
    EXPECT_EQ(load({999}, 1), both);
    EXPECT_EQ(load({}, 0), both);
    // The id exists, but a count beyond the data makes the list refuse the whole chunk.
    EXPECT_EQ(load({objects[1]->GetId()}, 0x7FFFFFFF), both);

    // In old chunks a mark of five words stands in front of plain ids.
    const std::uint32_t stored[] = {
        0x30000,    1,          8,          0,          0, 0,   0xE192BD47,
        0x13246628, 0x13EAB3CE, 0x7891AEFC, 0x13984562, 2, 999, objects[1]->GetId()};
    const std::unique_ptr<QXChunk> old = QXNewChunk(1);
    ASSERT_TRUE(old->LoadSerialized(stored, sizeof stored));
    list.Load(context, *old);
    // After the mark come the count 2 and two ids, of which 999 isn't found.
    EXPECT_EQ(Listed(list), std::vector<QXObject*>{objects[1]});
}
} // namespace
