/*
 * Loads a saved level again and again with random words of its object states overwritten, then
 * uses, copies, saves and destroys what came out. Nothing is expected of the damaged objects'
 * contents; the test passes if every round runs to its end. One intact file is written first and
 * supplies the states for all rounds, each of which starts with a new context.
 */
#include "Sources/files/QXFile.h"
#include "behavior/QXSynchroObjects.h"
#include "behavior/scenes/QXDataArray.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "tests/behavior/BehaviorTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <algorithm>
#include <cstring>
#include <random>

namespace {
// Lets the test call AppendEntry, so that it can fill the file's table of objects without reading
// a file.
class LoadedFile : public QXSceneFile
{
public:
    using QXSceneFile::AppendEntry;
    using QXSceneFile::QXSceneFile;
};

class DamagedStatesTest : public BehaviorTest
{
protected:
    /// A level with something of everything.
    QXLevel* Build()
    {
        auto* level = Create<QXLevel>(QXClassIds::Level, "Level");
        auto* owner = Create<QXBeObject>(QXClassIds::BeObject, "Owner");
        QXBehavior* script = MakeScript(owner, "Script");
        QXBehavior* inner = AddTo(script, MakeGraph("Inner"));
        QXParameterLocal* local = MakeLocal(QXParameterTypes::Float);
        script->AppendLocalParameter(local);
        for (QXBehavior* graph : {script, inner}) {
            QXBehavior* block = MakeBlock(graph, "Block");
            // The block's first output leads back to its own input and the second to an input of
            // the graph around it, so both kinds of link get saved.
            MakeLink(graph, MakeOutput(block), MakeInput(block));
            MakeLink(graph, MakeOutput(block), MakeInput(graph));
            // The block of the inner graph also reads the local parameter of the outer script,
            // which makes a reference across graphs.
            block->AppendInputParameter(MakeIn(QXParameterTypes::Float, local));
            block->AppendOutputParameter(MakeOut(QXParameterTypes::Vector));
        }
        script->Relink();

        auto* group = Create<QXGroup>(QXClassIds::Group, "Group");
        auto* groups = Create<QXGroup>(QXClassIds::Group, "Groups");
        groups->AddObject(group);
        group->AddObject(owner);
        auto* further = Create<QXScene>(QXClassIds::Scene, "Further");
        level->AddScene(further);
        // Both scenes hold the same group of groups, so its members are reached by more than one
        // way.
        for (QXScene* scene : {level->GetLevelScene(), further})
            scene->InsertObject(groups, true);
        return level;
    }

    /// An array of parameters and references; arrays get their cells from chunks only.
    QXDataArray* BuildArray(QXObject* object)
    {
        auto* array = Create<QXDataArray>(QXClassIds::DataArray, "Array");
        const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::DataArray);
        chunk->BeginSection(0x1000);
        chunk->PutInt(3);
        for (const int type : {3, 4, 5}) {
            chunk->PutText("column");
            chunk->PutInt(type);
        }
        // Written once, after the last column.
        chunk->PutGuid(QXParameterTypes::Float);
        chunk->BeginSection(0x2000);
        chunk->PutInt(5);
        // Each of the five rows has one value per column: a text, an object and an empty nested
        // chunk.
        for (int i = 0; i < 5; ++i) {
            chunk->PutText("cell");
            chunk->PutObject(object);
            chunk->PutNestedChunk(nullptr);
        }
        EXPECT_EQ(array->LoadState(chunk.get(), nullptr), 0);
        return array;
    }

    // The fixed seed gives the same sequence of numbers in each run, so a failing round can be
    // repeated.
    std::mt19937 random{21};
};

TEST_F(DamagedStatesTest, LoadAsFarAsTheyCanAndLeaveObjectsThatWork)
{
    const TempFolder folder;
    QXLevel* level = Build();
    auto* synchro = Create<QXSynchroObject>(QXClassIds::SynchroObject, "Meeting");
    synchro->firstList.AppendObject(level);
    // The level must come first, because objects[0] is cast to QXLevel below.
    ASSERT_EQ(SaveObjects(folder.File("whole.zkc"), {level, BuildArray(level), synchro}), 0);
    const SceneFileReader whole(folder.File("whole.zkc"));

    const std::uint32_t values[] = {0, 1, 2, 5, 100, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
    for (int round = 0; round < 150; ++round) {
        MakeContext();
        LoadedFile file(context);
        std::vector<QXObject*> objects;
        // All objects are made and entered in the file's order before the first state is loaded,
        // since a state may refer to an object that comes later.
        for (const SceneFileReader::Object& object : whole.objects) {
            objects.push_back(Create(object.classId, object.name.c_str()));
            file.AppendEntry(objects.back(), 0, object.isReference);
        }
        for (std::size_t i = 0; i < objects.size(); ++i) {
            std::vector<std::uint8_t> state = whole.objects[i].state;
            for (unsigned damages = random() % 4; damages > 0 && state.size() > 8; --damages) {
                // The first two words are left whole. In a state of 40 bytes, which is 10 words,
                // the damage hits one of the words 2 to 9.
                const std::size_t word = 2 + random() % (state.size() / 4 - 2);
                // One value in four is fully random; the rest are small counts and the limits of
                // signed and unsigned numbers, which are likelier to upset sizes and indexes.
                const std::uint32_t value = random() % 4 == 0 ? static_cast<std::uint32_t>(random())
                                                              : values[random() % std::size(values)];
                std::memcpy(state.data() + 4 * word, &value, 4);
            }
            const std::unique_ptr<QXChunk> chunk = QXNewChunk(0, &file);
            chunk->LoadSerialized(state.data(), state.size());
            // The result is ignored, as a damaged state may well be refused; the object is still
            // used afterwards.
            objects[i]->LoadState(chunk.get(), &file);
        }
        for (QXObject* object : objects)
            object->AfterLoad();

        context->SetCurrentLevel(static_cast<QXLevel*>(objects[0]));
        static_cast<QXLevel*>(objects[0])->CheckScripts();
        std::vector<QXObjectId> ids;
        // Copies made in this loop may get ids within the bound, and are then copied or destroyed
        // as well.
        for (QXObjectId id = 1; id <= 2 * objects.size(); ++id) {
            if (QXObject* object = context->GetObject(id)) {
                ids.push_back(id);
                if (random() % 8 == 0)
                    context->CopyObject(object);
            }
        }
        SaveObjects(folder.File("again.zkc"), {objects[0]});
        std::ranges::shuffle(ids, random);
        // Ids are kept instead of pointers, because destroying one object can take others with it
        // and leave their pointers dangling. The shuffle keeps the order of destruction from
        // mattering.
        for (const QXObjectId id : ids)
            context->DestroyObjectById(id);
    }
}
} // namespace
