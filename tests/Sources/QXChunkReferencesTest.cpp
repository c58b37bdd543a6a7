/*
 * Checks what chunks do with references to objects: which ones are left out when an object isn't
 * to be saved, and how ids are exchanged for those of copies. The fixture supplies two objects in
 * a context. The first test writes and reads them under different settings; the second makes
 * copies through a dependency walk, then translates the ids in a current chunk, a nested chunk and
 * data of an old format.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObject.h"
#include "Sources/objects/QXObjectIdList.h"
#include "tests/support/EngineTest.h"

#include <vector>

class QXChunkReferences : public EngineTest
{
protected:
    QXObject* const first = context->CreateObject(QXClassIds::Group);
    QXObject* const second = context->CreateObject(QXClassIds::Group);
};

TEST_F(QXChunkReferences, LeaveOutWhatIsNotSaved)
{
    // From here on, second stands for an object that isn't saved with the others.
    second->AddObjectFlags(QXObjectFlags::Dynamic);
    const auto read = [&](QXClassId ownerClass, bool keep) {
        const auto chunk = QXNewChunk(ownerClass);
        chunk->SetKeepUnsavedReferences(keep);
        chunk->BeginWriting();
        chunk->PutObject(first);
        chunk->PutObject(second);
        chunk->PutObject(nullptr);
        QXObjectIdList list;
        list.AppendObject(second);
        list.AppendObject(first);
        list.Append(1000);
        chunk->PutObjectIdList(&list, context);
        std::vector<QXObject*> objects;
        for (int i = 0; i < 3; ++i)
            objects.push_back(chunk->FetchObject(context));
        for (QXObject* object : chunk->FetchObjectArray(context))
            objects.push_back(object);
        return objects;
    };
    using Objects = std::vector<QXObject*>;
    EXPECT_EQ(read(1, true), (Objects{first, second, nullptr, second, first}));
    // A single reference that is left out still takes its place and reads as null, so that what
    // follows stays aligned. In a list the entry is dropped altogether. The id 1000, for which no
    // object was made here, shows up in none of the lists.
    EXPECT_EQ(read(1, false), (Objects{first, nullptr, nullptr, first}));
    EXPECT_EQ(read(QXChunk::ReferencesAll, false), (Objects{first, second, nullptr, second, first}));
}

TEST_F(QXChunkReferences, FollowCopiesInAllFormats)
{
    const QXObjectId ids[] = {first->GetId(), second->GetId()};
    QXDependencyContext walk(context, QXDependencyMode::Copy);
    walk.AddObjects(ids, 2);
    walk.Copy("");
    const QXObjectId copies[] = {walk.GetCopy(first)->GetId(), walk.GetCopy(second)->GetId()};
    // If copying had kept the ids, the checks below would pass without any translation.
    ASSERT_NE(copies[0], ids[0]);

    const auto put = [&](QXChunk& chunk) {
        chunk.BeginWriting();
        chunk.PutObjectId(ids[0]);
        chunk.BeginIdRun(3);
        chunk.PutRunObjectId(ids[1]);
        chunk.PutRunObjectId(0);
        chunk.PutRunObjectId(1000); // has no copy
    };
    const auto expectCopies = [&](QXChunk& chunk) {
        EXPECT_EQ(chunk.FetchObjectId(), copies[0]);
        const JxArray<QXObjectId>& run = chunk.FetchIdArray();
        ASSERT_EQ(run.Count(), 3);
        EXPECT_EQ(run[0], copies[1]);
        EXPECT_EQ(run[1], 0);
        EXPECT_EQ(run[2], 1000);
    };
    const auto nested = QXNewChunk(1);
    put(*nested);
    const auto chunk = QXNewChunk(1);
    put(*chunk);
    chunk->PutNestedChunk(nested.get());
    // The result counts the references visited, not those changed: ids[0], ids[1], 0 and 1000 make
    // four in this chunk and four in the nested one.
    EXPECT_EQ(chunk->TranslateObjectIds(context, &walk), 8);
    expectCopies(*chunk);
    expectCopies(*chunk->FetchNestedChunk());

    // With markers in front of the ids. The last run is longer than the data.
    const std::uint32_t old[] = {0x30000,    1,          23,         0,          0,          0,
                                 0xE32BC4C9, 0x134212E3, 0xFCBAE9DC, ids[0],     0xE192BD47, 0x13246628,
                                 0x13EAB3CE, 0x7891AEFC, 0x13984562, 3,          ids[1],     0,
                                 1000,       0xE192BD47, 0x13246628, 0x13EAB3CE, 0x7891AEFC, 0x13984562,
                                 5,          ids[0],     0xE32BC4C9, 0x134212E3, 0xFCBAE9DC};
    ASSERT_TRUE(chunk->LoadSerialized(old, sizeof old));
    // Only the first id and the run of three are counted. The last run claims 5 ids with 4 words
    // left, so none of it is translated, and ids[0] is still found unchanged behind its count.
    EXPECT_EQ(chunk->TranslateObjectIds(context, &walk), 4);
    expectCopies(*chunk);
    EXPECT_EQ(chunk->FetchIdArray().Count(), 0);
    EXPECT_EQ(chunk->FetchInt(), ids[0]);
}
