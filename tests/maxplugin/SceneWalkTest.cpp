/*
 * Builds small scenes in the host, exports them and checks which entities and groups come out, how
 * they stand to each other and what the report says. Each test adds its nodes and sets flags,
 * controllers and options first, then calls Export once, and only then looks for results by name
 * or in the report text. Tests that read the report ask for ReportLevel::Steps before the export.
 */
#include "behavior/scenes/QXGroup.h"
#include "platform/host/HostClassIds.h"
#include "tests/maxplugin/ExportedScene.h"

#include <set>

class SceneWalk : public ExportedSceneTest
{
protected:
    HostObject* MakeShape() { return scene->Make<TriObject>(MakeSheet(1, 1, 1, 1)); }
    HostObject* MakeDummy()
    {
        return scene->Make<ParametricObject>(HelperSuperClass, DummyObjectClass, "Dummy");
    }
    // A group that isn't found gives an empty set, so the comparison fails without touching a null
    // pointer. The set makes the order of the members irrelevant.
    std::set<std::string> MembersOf(const char* group)
    {
        std::set<std::string> names;
        const QXGroup* found = Find<QXGroup>(group, QXClassIds::Group);
        for (int i = 0; found && i < found->GetObjectCount(); i++)
            names.insert(found->GetObject(i)->GetName());
        return names;
    }
};

TEST_F(SceneWalk, NodesStandWhereTheyStoodBelowTheirParents)
{
    Node* parent = scene->AddNode("Parent", MakeDummy());
    Place(*scene, parent, {10, 20, 30}, Quat::FromAngleAxis(Degrees(90), {0, 0, 1}), {1, 1, 2});
    Node* child = scene->AddNode("Child", MakeShape(), parent);
    Place(*scene, child, {1, 2, 3});
    child->hidden = true;
    Export();

    RQX3dEntity* entity = Find("Child");
    RQX3dEntity* above = Find("Parent", QXClassIds::Entity3d);
    ASSERT_TRUE(entity && above);
    EXPECT_EQ(entity->GetParentEntity(), above);
    EXPECT_FALSE(entity->IsShown());
    EXPECT_TRUE(above->IsShown());
    // A quarter turn takes the child from (1, 2, 3) to (2, -1, 6), seen from its parent.
    const JxMat4& world = entity->GetWorldTransform();
    // The engine's y and z are the host's z and y. The parent at (10, 20, 30) plus (2, -1, 6) is
    // (12, 19, 36) in the host, so the last row is (12, 36, 19). The parent's doubled z axis is
    // found in the second row.
    const JxVec3 expected[] = {{0, 0, -1}, {0, 2, 0}, {1, 0, 0}, {12, 36, 19}};
    for (int row = 0; row < 4; row++) {
        EXPECT_NEAR(world.GetRow(row).x, expected[row].x, 1e-4) << row;
        EXPECT_NEAR(world.GetRow(row).y, expected[row].y, 1e-4) << row;
        EXPECT_NEAR(world.GetRow(row).z, expected[row].z, 1e-4) << row;
    }
}

TEST_F(SceneWalk, GroupsHoldTheirHeadsMembersAndGroups)
{
    const auto addGroup = [this](const char* name, Node* parent) {
        Node* head = scene->AddNode(name, MakeDummy(), parent);
        head->groupHead = true;
        return head;
    };
    Node* team = addGroup("Team", nullptr);
    Node* pair = addGroup("Pair", team);
    scene->AddNode("Inner", MakeShape(), pair);
    scene->AddNode("Outer", MakeShape(), team);
    scene->AddNode("Alone", MakeShape());
    // A head without an object can't indent what follows.
    Node* bare = addGroup("Bare", nullptr);
    bare->object = nullptr;
    scene->AddNode("Last", MakeShape());
    exporter->options.reportLevel = ReportLevel::Steps;
    Export();

    EXPECT_EQ(MembersOf("Team"), (std::set<std::string>{"Team", "Pair", "Outer"}));
    EXPECT_EQ(MembersOf("Pair"), (std::set<std::string>{"Pair", "Inner"}));
    const std::string& report = exporter->ReportText();
    // Each level of groups indents by two spaces. The leading line break pins the indentation to
    // the start of a line, so "Last" wouldn't match if a level were left over from the bare head.
    for (const char* line : {"\nGroup : Team.....", "\n  Group : Pair.....", "\n    Mesh : Inner.....",
                             "\n  Mesh : Outer.....", "\nMesh : Alone.....", "\nMesh : Last....."})
        EXPECT_NE(report.find(line), std::string::npos) << line << report;
}

TEST_F(SceneWalk, OnlySelectedNodesAreConverted)
{
    Node* parent = scene->AddNode("Parent", MakeShape());
    Node* child = scene->AddNode("Child", MakeShape(), parent);
    scene->AddNode("Grandchild", MakeShape(), child);
    child->selected = true;
    Export(true);
    // Neither the unselected parent nor the unselected grandchild is converted, so the selected
    // node between them ends up without a parent.
    EXPECT_EQ(file->Count(QXClassIds::Object3d), 1);
    EXPECT_EQ(Find("Child")->GetParentEntity(), nullptr);
}

TEST_F(SceneWalk, MirroredNodesAndBipedsAreReported)
{
    Place(*scene, scene->AddNode("Mirrored", MakeShape()), {0, 0, 0}, {}, {-1, 1, 1});
    Node* foot = scene->AddNode("Foot", MakeShape());
    foot->transform = scene->Make<FunctionController>(FootstepControllerClass);
    exporter->options.reportLevel = ReportLevel::Steps;
    Export();

    const std::string& report = exporter->ReportText();
    EXPECT_NE(report.find("Warning Indirect Matrix detected for Mirrored object..."), std::string::npos);
    EXPECT_NE(report.find("Biped Object: Foot....."), std::string::npos);
    RQX3dEntity* floor = Find("FloorRef");
    ASSERT_NE(floor, nullptr);
    EXPECT_FALSE(floor->IsShown());
    EXPECT_EQ(floor->MeshCount(), 0);
}

TEST_F(SceneWalk, CancelKeepsWhatWasDone)
{
    for (const char* name : {"First", "Second", "Third", "Fourth"})
        scene->AddNode(name, MakeShape());
    // Two of four objects are 50 percent, which isn't above the limit, so the request comes with
    // the third object and the first two stay in the file.
    GetCOREInterface()->WatchProgress([](const Progress& progress) {
        if (progress.percent > 50)
            GetCOREInterface()->SetCancel(true);
    });
    exporter->options.reportLevel = ReportLevel::Steps;
    Export();
    // The callback is held by the interface, not by this test's exporter, so it is taken off
    // before it can cancel the export of another test.
    GetCOREInterface()->WatchProgress(nullptr);
    EXPECT_EQ(file->Count(QXClassIds::Object3d), 2);
    EXPECT_NE(exporter->ReportText().find("Canceled by user at object 3\r\n"), std::string::npos);
}
