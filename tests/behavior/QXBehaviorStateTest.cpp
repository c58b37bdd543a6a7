/*
 * Builds a script with a nested graph and checks that it comes back whole after saving to a file,
 * restoring a captured state and copying. Build makes the objects and Expect reads them back, so
 * the two must change together. Block callbacks log what they hear in static vectors, which a test
 * clears just before the step it watches. Each new context needs RegisterAddition again, since the
 * operation is registered with the context's own parameter manager. The last test instead writes
 * chunks by hand to load graphs that contain each other.
 */
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObjectState.h"
#include "Sources/plugins/QXDeclarations.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/QXBehaviorPrototype.h"
#include "behavior/QXObjectDeclaration.h"
#include "behavior/parameters/QXParameterOperation.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "tests/behavior/BehaviorTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

namespace {
constexpr QXGuid BlockGuid{0xB10C, 7};
constexpr QXGuid Addition{0xADD, 7};

/// An object whose script holds a block, and a nested graph with another one, all wired up.
class QXBehaviorStateTest : public BehaviorTest
{
protected:
    QXBehaviorStateTest()
    {
        QXObjectDeclaration* declaration = QXNewObjectDeclaration("Test Block");
        declaration->SetDeclarationGuid(BlockGuid);
        declaration->SetPrototypeFactory([](QXBehaviorPrototype*& made) {
            made = QXNewBehaviorPrototype("Test Block");
            made->AddInputDecl("In");
            made->AddOutputDecl("Out");
            made->AddInParamDecl("Size", QXParameterTypes::Float);
            // Does nothing when run, but Expect demands that blocks have an execute function after
            // loading or copying.
            made->SetExecuteFunction([](QXBehaviorContext&) { return 0; });
            made->SetCallback(
                [](QXBehaviorContext& record) {
                    // The lambda captures nothing, so its findings go into static members.
                    heard.push_back(record.message);
                    // A block may have no input yet: MakeTestBlock sets up the prototype before it
                    // appends Size. While the input exists, sizes grows in step with heard.
                    if (const QXParameterIn* size = record.behavior->FetchInputParam(0))
                        sizes.push_back(size->FindValueSource());
                    return 0;
                },
                ~0u, nullptr);
            return 0;
        });
        QXDeclarationTable().Insert(BlockGuid, declaration);
        // Static members outlive a test, so the log must be emptied here. The vector sizes is left
        // to the test that reads it.
        heard.clear();
        RegisterAddition();
    }

    void RegisterAddition()
    {
        using Types = QXParameterTypes;
        context->GetParameterManager()->RegisterOperationFunction(
            Addition, "Addition", Types::Float, Types::Float, Types::Float,
            [](QXEngineContext*, QXParameterOut* out, QXParameterIn* first, QXParameterIn* second) {
                // Start at zero, so an input that writes nothing adds nothing.
                float a = 0.0f, b = 0.0f;
                first->ReadValue(&a);
                second->ReadValue(&b);
                const float sum = a + b;
                out->StoreValue(&sum);
            });
    }

    QXBehavior* MakeTestBlock(QXBehavior* graph, const QXObject* size)
    {
        QXBehavior* block = MakeBlock(graph, "Test Block");
        // The guid has to stand in the function data before InitFromPrototypeGuid is called. The
        // version is an arbitrary mark that Expect looks for.
        block->GetFunction()->prototype = BlockGuid;
        block->GetFunction()->blockVersion = 0x20000;
        block->InitFromPrototypeGuid();
        MakeInput(block);
        MakeOutput(block);
        // The source decides what the block reads: the sum for the first block, the local
        // parameter itself for the second.
        QXParameterIn* input = MakeIn(QXParameterTypes::Float, size);
        input->SetName("Size");
        block->AppendInputParameter(input);
        return block;
    }

    QXBeObject* Build()
    {
        auto* owner = Create<QXBeObject>(QXClassIds::BeObject, "Owner");
        QXBehavior* script = MakeScript(owner, "Script");
        auto* local = MakeLocal(QXParameterTypes::Float);
        local->SetName("Local");
        // The operation below takes this parameter as both of its inputs, so the sum is 2.5 + 2.5
        // = 5.
        local->ParseValueText("2.5");
        script->AppendLocalParameter(local);

        auto* operation = Create<QXParameterOperation>(QXClassIds::ParameterOperation);
        JxCompactArray<QXParameterOperation*>& operations = script->GetGraph()->operations;
        operations.InsertAt(0, operation);
        QXParameterOut* sum = MakeOut(QXParameterTypes::Float);
        operation->SetOperationGuid(Addition);
        operation->SetParameters(MakeIn(QXParameterTypes::Float, local),
                                 MakeIn(QXParameterTypes::Float, local), sum);

        QXBehavior* first = MakeTestBlock(script, sum);
        QXBehavior* inner = AddTo(script, MakeGraph("Inner"));
        // Blocks have priority 0, so 5 puts this graph ahead of the first block although it was
        // added later.
        inner->SetPriority(5);
        QXBehavior* second = MakeTestBlock(inner, local);
        // The graph needs its own input before the two links below can name it. One link enters it
        // from the script's level, the other leads on from the same input to the block inside.
        MakeInput(inner);
        MakeLink(script, first->GetOutput(0), inner->GetInput(0));
        MakeLink(inner, inner->GetInput(0), second->GetInput(0));
        script->Relink();
        return owner;
    }

    /// Everything about the script that a reader of files or a copy must bring back.
    void Expect(const QXBeObject* owner)
    {
        // A failed ASSERT leaves only this function, not the calling test. It is used where later
        // lines index into what was counted.
        ASSERT_EQ(owner->GetScriptCount(), 1);
        const QXBehavior* script = owner->GetScript(0);
        EXPECT_STREQ(script->GetName(), "Script");
        EXPECT_EQ(script->GetType(), QXBehaviorType::Script);
        EXPECT_EQ(script->FindOwnerObject(), owner);
        ASSERT_EQ(script->GetGraph()->subBehaviors.Count(), 2);
        // The one of higher priority comes first.
        const QXBehavior* inner = script->GetGraph()->subBehaviors[0];
        const QXBehavior* first = script->GetGraph()->subBehaviors[1];
        EXPECT_STREQ(inner->GetName(), "Inner");
        EXPECT_EQ(inner->GetPriority(), 5);
        EXPECT_EQ(first->GetPriority(), 0);
        // The plus turns the constant into a plain value, because EXPECT_EQ takes its arguments by
        // reference.
        EXPECT_EQ(first->GetCompatibleClass(), +QXClassIds::BeObject);
        ASSERT_EQ(inner->GetGraph()->subBehaviors.Count(), 1);
        const QXBehavior* second = inner->GetGraph()->subBehaviors[0];

        // A prototype is built once per guid, so comparing pointers is enough to tell that both
        // blocks found the same one.
        const QXBehaviorPrototype* prototype = QXGetPrototype(BlockGuid);
        for (const QXBehavior* block : {first, second}) {
            EXPECT_EQ(block->GetType(), QXBehaviorType::BuildingBlock);
            EXPECT_EQ(block->GetPrototype(), prototype);
            EXPECT_EQ(block->GetBlockVersion(), 0x20000u);
            EXPECT_NE(block->GetFunction()->execute, nullptr);
            EXPECT_EQ(block->FindOwnerObject(), owner);
            EXPECT_EQ(block->GetOwnerScript(), script);
            // For character pointers EXPECT_EQ asks for the same address, where EXPECT_STREQ would
            // accept equal text.
            EXPECT_EQ(block->GetName(), prototype->GetName());
            EXPECT_EQ(block->FetchInputParam(0)->GetName(), prototype->GetInParamName(0));
            EXPECT_EQ(block->GetInput(0)->GetBehavior(), block);
        }
        float size = 0.0f;
        EXPECT_EQ(first->ReadInputParam(0, &size), 0);
        // Reached through the addition, so this also proves that the operation, its inputs and its
        // output are tied together. Both 5 and 2.5 are exact as floats, so no tolerance is needed.
        EXPECT_EQ(size, 5.0f);
        EXPECT_EQ(second->ReadInputParam(0, &size), 0);
        EXPECT_EQ(size, 2.5f);

        ASSERT_EQ(script->GetGraph()->links.Count(), 1);
        const QXBehaviorLink* link = script->GetGraph()->links[0];
        EXPECT_EQ(link->GetSource(), first->GetOutput(0));
        EXPECT_EQ(link->GetDestination(), inner->GetInput(0));
        // The link must be known from both sides: it names the output, and the output lists it.
        EXPECT_EQ(first->GetOutput(0)->GetLink(0), link);
        ASSERT_EQ(inner->GetGraph()->links.Count(), 1);
        EXPECT_EQ(inner->GetGraph()->links[0]->GetDestination(), second->GetInput(0));
    }

    // Numbers of the messages in the order the blocks heard them.
    static inline std::vector<int> heard;
    static inline std::vector<QXParameter*> sizes; ///< that the blocks read when they hear something
};

TEST_F(QXBehaviorStateTest, ScriptsComeBackFromFiles)
{
    QXBeObject* owner = Build();
    // Checked before saving, so that a failure further down points to the file and not to Build.
    Expect(owner);
    const TempFolder folder;
    ASSERT_EQ(SaveObjects(folder.File("script.zko"), {owner}), 0);

    MakeContext();
    // Without the operation in the new context, the first block could not read 5.
    RegisterAddition();
    SceneFileReader(folder.File("script.zko")).LoadInto(*context);
    auto* loaded = static_cast<QXBeObject*>(context->FindObjectByName("Owner", QXClassIds::BeObject));
    Expect(loaded);

    QXLevel* level = Create<QXLevel>(QXClassIds::Level);
    level->AddObject(loaded);
    // Adding the owner must bring its script into the level's scene as well.
    EXPECT_TRUE(level->GetLevelScene()->ContainsObject(loaded->GetScript(0)));
    context->DestroyObject(loaded);
    // The script goes with its owner, and so do the nested graph, the blocks and the links in
    // both.
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Behavior), 0);
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::BehaviorLink), 0);
}

TEST_F(QXBehaviorStateTest, GraphsWorkWithoutTheScriptTheyCameWith)
{
    const TempFolder folder;
    ASSERT_EQ(SaveObjects(folder.File("script.zko"), {Build()}), 0);
    const QXObject* saved = nullptr;
    // The first pass loads the whole script and saves just the inner graph to graph.zko. The
    // second pass loads that file, so the checks after the loop look at a graph that came without
    // its script.
    for (const char* file : {"script.zko", "graph.zko"}) {
        MakeContext();
        RegisterAddition();
        SceneFileReader(folder.File(file)).LoadInto(*context);
        // Looked up anew in each pass, because the object belongs to the context made in that
        // pass.
        saved = context->FindObjectByName("Inner", QXClassIds::Behavior);
        ASSERT_NE(saved, nullptr);
        ASSERT_EQ(SaveObjects(folder.File("graph.zko"), {const_cast<QXObject*>(saved)}), 0);
    }
    const QXBehavior* block = static_cast<const QXBehavior*>(saved)->GetGraph()->subBehaviors[0];
    EXPECT_EQ(block->GetInput(0)->GetBehavior(), block);
    EXPECT_EQ(block->GetParent(), saved);
    EXPECT_EQ(block->FetchInputParam(0)->GetOwner(), block);
}

TEST_F(QXBehaviorStateTest, CapturedStatesBringLocalValuesBack)
{
    const QXBeObject* owner = Build();
    QXBehavior* script = owner->GetScript(0);
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(script, ~0u);
    const float changed = 9.0f;
    // Had loading left this value in place, Expect would find 18 and 9 where it wants 5 and 2.5.
    script->WriteLocalParam(0, &changed);
    // Cleared after the capture, so messages sent while saving do not count.
    heard.clear();
    ASSERT_EQ(QXLoadObjectState(script, state.get()), 0);
    Expect(owner);
    EXPECT_EQ(heard, (std::vector<int>{14, 14})); // both blocks read their state

    // What the state names by its id may belong to somebody else.
    script->WriteLocalParam(0, &changed);
    // The state goes into a graph it was not captured from. If the ids in it were followed, the
    // first script's local parameter would fall back to 2.5.
    EXPECT_EQ(QXLoadObjectState(MakeGraph(), state.get()), 0);
    float value = 0.0f;
    script->ReadLocalParam(0, &value);
    EXPECT_EQ(value, changed);
}

TEST_F(QXBehaviorStateTest, CopiesActForTheCopiedOwnerOrForNobody)
{
    QXBeObject* owner = Build();
    QXLevel* level = Create<QXLevel>(QXClassIds::Level);
    level->AddObject(owner);
    // Emptied after the owner joins the level, so only messages caused by copying are compared.
    heard.clear();
    sizes.clear();
    auto* copy = static_cast<QXBeObject*>(context->CopyObject(owner));
    Expect(copy);
    Expect(owner);
    // Each block hears 7 and then 3, and one block is done with both before the other starts.
    EXPECT_EQ(heard, (std::vector<int>{7, 3, 7, 3}));
    QXParameter* local = copy->GetScript(0)->FetchLocalParam(0);
    QXParameter* sum = copy->GetScript(0)->GetGraph()->operations[0]->GetOutput();
    // The block in the inner graph comes first. Both its messages find the copy's local parameter,
    // and the other block's find the copy's sum, so inputs already point into the copy, not the
    // original, when the first message arrives.
    EXPECT_EQ(sizes, (std::vector<QXParameter*>{local, local, sum, sum}));

    const auto* alone = static_cast<QXBehavior*>(context->CopyObject(owner->GetScript(0)));
    // The original has an owner and stands in a scene, but a script copied by itself takes over
    // neither.
    EXPECT_EQ(alone->FindOwnerObject(), nullptr);
    EXPECT_EQ(alone->GetSceneCount(), 0);
    Expect(owner);
}

TEST_F(QXBehaviorStateTest, GraphsThatHoldThemselvesAreUntied)
{
    constexpr std::uint32_t DataSection = 0x20;
    const auto file = context->CreateSceneFile();
    for (const std::uint32_t flags : {+QXBehaviorFlags::RelinkAfterLoad, 0u}) {
        QXBehavior* const graphs[] = {MakeGraph(), MakeGraph(), MakeGraph()};
        for (int i = 0; i < 3; ++i) {
            const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Behavior);
            chunk->BeginSection(DataSection);
            chunk->SetObjectVersion(10);
            chunk->PutDword(flags);
            chunk->PutDword(0x100);
            chunk->BeginIdRun(2);
            // Each graph lists itself and the next one: 0 holds 0 and 1, 1 holds 1 and 2, 2 holds
            // 2 and 0. That makes three direct loops and one ring through all three.
            for (const int part : {i, (i + 1) % 3})
                chunk->PutRunObject(graphs[part]);
            EXPECT_EQ(graphs[i]->LoadState(chunk.get(), file.get()), 0);
        }
        int parts = 0;
        // Runs in a loop of its own, after all three chunks are loaded, so the whole ring exists
        // when it is untied.
        for (QXBehavior* graph : graphs)
            graph->AfterLoad();
        for (QXBehavior* graph : graphs) {
            parts += graph->GetGraph()->subBehaviors.Count();
            // Walking down a ring would not end. The answer -1 is that of a graph in which no
            // block listens.
            EXPECT_EQ(graph->SendCallback(QXBehaviorMessage::Reset), -1);
            EXPECT_NE(QXSaveObjectState(graph, ~0u), nullptr);
        }
        // Of six entries, the three that name their own graph are dropped and one more is cut to
        // open the ring, which leaves a chain of three graphs.
        EXPECT_EQ(parts, 2);
        // What stood in it goes along.
        context->DestroyObject(graphs[1]);
        for (int i = 0; i < context->CountObjectsOfClass(QXClassIds::Behavior); ++i) {
            QXObject* left = context->GetObject(context->GetObjectIdsOfClass(QXClassIds::Behavior)[i]);
            // In a chain 0, 1, 2, destroying the middle graph takes 2 along and must leave 0 with
            // an empty list.
            EXPECT_EQ(static_cast<QXBehavior*>(left)->GetGraph()->subBehaviors.Count(), 0);
        }
        // The second round counts behaviours by class, so none of the first round's may be left.
        context->ClearAll();
    }
}
} // namespace
