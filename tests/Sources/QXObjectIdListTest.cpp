/*
 * Puts an id list and a simple model through the same 3000 random steps and compares count,
 * iterator position and current id after each one. The model states the rules in a few lines, so a
 * failure shows where the list departs from them. Real objects are needed because some list calls
 * ask the context whether an id still exists. After the steps, the filled list is copied to check
 * what a copy takes along.
 */
#include "Sources/objects/QXObjectIdList.h"
#include "Sources/objects/QXObject.h"
#include "tests/support/EngineTest.h"

#include <algorithm>
#include <deque>
#include <random>

/// What a list holds, and where its iterator stands: -1 past the end.
struct ListModel
{
    std::deque<QXObjectId> ids;
    int current = -1;

    QXObjectId CurrentId() const { return current < 0 ? 0 : ids[current]; }
    void Append(QXObjectId id)
    {
        ids.push_back(id);
        // The first id puts the iterator on it; later ones leave it alone, so a list that stood
        // past the end stays there.
        current = ids.size() == 1 ? 0 : current;
    }
    void Prepend(QXObjectId id)
    {
        ids.push_front(id);
        // A valid position moves up by one to stay on the same id, and an empty list goes from -1
        // to 0.
        current += ids.size() == 1 || current >= 0;
    }
    void MoveTo(int index) { current = index < std::ssize(ids) ? index : -1; }
    bool Find(QXObjectId id)
    {
        // A 0 entry stops the search as well: in {5, 0, 7}, looking for 7 ends at index 1 and
        // fails, with the iterator left on the 0.
        const auto found =
            std::ranges::find_if(ids, [&](QXObjectId other) { return other == 0 || other == id; });
        MoveTo(static_cast<int>(found - ids.begin()));
        return CurrentId() != 0;
    }
};

class QXObjectIdListTest : public EngineTest
{};

TEST_F(QXObjectIdListTest, KeepsIdsAndIteratorLikeAModel)
{
    std::vector<QXObjectId> ids(6);
    for (QXObjectId& id : ids)
        id = context->CreateObject(QXClassIds::Group)->GetId();
    // One above the last id handed out, so no object has it.
    const QXObjectId missing = ids.back() + 1;
    ids.insert(ids.end(), {missing, 0});

    std::mt19937 random;
    QXObjectIdList list;
    ListModel model;
    for (int step = 0; step < 3000; ++step) {
        SCOPED_TRACE(step);
        const QXObjectId id = ids[random() % ids.size()];
        switch (random() % 6) {
        case 0:
            list.Append(id);
            model.Append(id);
            break;
        case 1:
            list.Prepend(id);
            model.Prepend(id);
            break;
        case 2:
            EXPECT_EQ(list.Find(id), model.Find(id));
            break;
        case 3:
            list.Next();
            if (model.current >= 0)
                model.MoveTo(model.current + 1);
            break;
        case 4:
            if (const QXObject* const object = context->GetObject(id)) {
                // The search runs on a copy of the model because FindObjectId must leave the
                // list's iterator where it is.
                EXPECT_EQ(list.FindObjectId(object), ListModel(model).Find(id) ? id : 0);
            }
            break;
        default:
            // Removing on few steps lets the list grow long in between.
            if (step % 20 != 0)
                break;
            const auto isGone = [&](QXObjectId other) { return other == 0 || other == missing; };
            EXPECT_EQ(list.RemoveMissing(context), std::erase_if(model.ids, isGone) > 0);
            // The iterator ends up past the end even when nothing was removed.
            model.current = -1;
        }
        ASSERT_EQ(list.GetCount(), std::ssize(model.ids));
        ASSERT_EQ(list.AtEnd(), model.current < 0);
        ASSERT_EQ(list.CurrentId(), model.CurrentId());
        ASSERT_TRUE(list.AtEnd() || list.CurrentIndex() == model.current);
    }

    QXObjectIdList copy(&list);
    EXPECT_TRUE(list.AtEnd());
    // Copying drops the 0 entries but keeps the id without an object.
    std::erase(model.ids, 0);
    ASSERT_EQ(copy.GetCount(), std::ssize(model.ids));
    copy.Rewind();
    for (const QXObjectId id : model.ids) {
        EXPECT_EQ(copy.CurrentId(), id);
        copy.Next();
    }
    copy.Clear();
    EXPECT_TRUE(copy.IsEmpty());
    EXPECT_FALSE(copy.RemoveMissing(context));
}
