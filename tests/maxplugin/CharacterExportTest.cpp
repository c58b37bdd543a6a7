/*
 * Exports a sample scene as a character with one animation and checks that the engine's body parts
 * stand where the host's nodes stand. The fixture opens the scene and sets the mode and the names
 * "Walker" and "Stroll"; a test then changes nodes, selection or options, calls Export and looks
 * up what was loaded by name. Two tests export twice and keep a vertex count from the first pass,
 * as morph keys written later have to fit the mesh written earlier.
 */
#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXMorphController.h"
#include "entities/characters/RQXBodyPart.h"
#include "entities/characters/RQXCharacter.h"
#include "entities/grids/RQXPlace.h"
#include "geometry/mesh/QXMesh.h"
#include "maxplugin/HostAxes.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/samples/SampleScene.h"
#include "tests/maxplugin/ExportedScene.h"

namespace {
// SelectBody selects these and ExpectSamePlaces compares them. WalksAsInTheHost expects four parts
// and four object animations because there are four names here, so a further name changes those
// counts, too.
constexpr const char* BodyNodes[] = {"Bip01", "Bip01 Footsteps", "Bip01 Thigh", "Bip01 Calf"};

class CharacterExport : public ExportedSceneTest
{
protected:
    CharacterExport()
    {
        OpenScene(MakeSampleScene("whole", folder.File("maps")));
        exporter->options.SetMode(ExportMode::Character);
        exporter->options.characterName = "Walker";
        exporter->options.animationName = "Stroll";
    }

    // Prepares an export of the selection. Nodes that are not named here keep their state, so a
    // test may select more of them before or after the call. The names have to exist in the scene,
    // as the result of FindNode is used at once.
    void SelectBody()
    {
        for (const char* name : BodyNodes)
            scene->FindNode(name)->selected = true;
        for (const char* name : {"Box", "Sheet", "Arm", "Bone01", "Path", "Nested Member"})
            scene->FindNode(name)->selected = false;
    }

    /// Compares where the body parts stand in both worlds.
    void ExpectSamePlaces(int frame, float unit)
    {
        for (const char* name : BodyNodes) {
            SCOPED_TRACE(std::string(name) + " at frame " + std::to_string(frame));
            const Node& node = *scene->FindNode(name);
            // The footsteps are told by the class of their controller, and their part is looked up
            // as "FloorRef" in place of the node's own name.
            const bool isFloor = node.transform->Class() == FootstepControllerClass;
            const RQX3dEntity* part = Find(isFloor ? "FloorRef" : name, QXClassIds::BodyPart);
            JxMat4 expected = Max2Zko::ToEngineMatrix(node.NodeMatrix(Frame(frame)));
            // The unit scales the place alone. Rows 0 to 2 hold the axes, which keep their length
            // whatever the unit is.
            expected.SetRow(3, expected.GetRow(3) * unit);
            for (int row = 0; row < 4; ++row)
                EXPECT_LT(JxLengthVec3(part->GetWorldTransform().GetRow(row) - expected.GetRow(row)), 2e-3f)
                    << "row " << row;
        }
    }
};

// Runs the whole export twice, in the scene's units and in metres. The motion is then checked in
// two ways: by moving the animation itself to a frame, and by letting the character play it.
TEST_F(CharacterExport, WalksAsInTheHost)
{
    SelectBody();
    // The body moves on while it turns.
    auto* way = scene->Make<FunctionController>(BipedBodyControllerClass);
    // At frame 30 the body has turned by 30 / 60 = 0.5 radians about z and stands at {70, 2, 8},
    // before the parent's matrix is applied.
    way->transform = [](TimeValue t, const Matrix3& parent) {
        const float frame = static_cast<float>(t) / Frame(1);
        Matrix3 matrix = Matrix3::Rotation(Quat::FromAngleAxis(frame / 60, {0, 0, 1}));
        matrix.rows[3] = {40 + frame, 2, 8};
        return matrix * parent;
    };
    scene->FindNode("Bip01")->transform = way;
    exporter->options.samplingStepForKeyFrames = 1;
    // The loop over the parts expects a mesh on each of them, so the figure's geometry has to be
    // exported.
    exporter->options.saveBipedGeom = true;

    for (const bool inMetres : {false, true}) {
        SCOPED_TRACE(inMetres);
        exporter->options.unitIsMeter = inMetres;
        Export(true);
        const float unit = exporter->running.unitScale;
        // The scale differs from 1 in the pass with metres and in no other. If it were 1 there as
        // well, the second pass would repeat the first.
        ASSERT_EQ(unit != 1.0f, inMetres);
        auto* character = Find<RQXCharacter>("Walker", QXClassIds::Character);
        auto* stroll = Find<QXAnimation>("Stroll", QXClassIds::KeyedAnimation);
        ASSERT_TRUE(character && stroll);
        ASSERT_EQ(character->PartCount(), 4);
        for (int i = 0; i < 4; ++i) {
            EXPECT_EQ(character->PartAt(i)->GetOwnerCharacter(), character);
            EXPECT_NE(character->PartAt(i)->GetActiveMesh(), nullptr);
        }
        EXPECT_STREQ(character->GetRootPart()->GetName(), "Bip01");
        EXPECT_STREQ(character->GetFloorReference()->GetName(), "FloorRef");
        ASSERT_EQ(character->CharacterAnimationCount(), 1);
        EXPECT_EQ(character->CharacterAnimationAt(0), stroll);
        EXPECT_EQ(stroll->QueryCharacter(), character);
        EXPECT_EQ(stroll->CountObjectAnimations(), 4);
        ExpectSamePlaces(0, unit);

        // The animation moves the parts directly here, without the character taking part.
        stroll->MoveToFrame(20);
        ExpectSamePlaces(20, unit);
        // Played by the character, which follows its root.
        character->SetNextAnimation(stroll, 0, 0);
        // No time passes, but the parts still stand at frame 20 from the check above. They have to
        // go back to the beginning.
        character->ProcessAnimation(0);
        ExpectSamePlaces(0, unit);
        constexpr float halfSecond = 500; // 15 frames
        // Nothing sets the time back between the passes, so the half seconds add up: 500 ms reach
        // frame 15, 1000 ms frame 30 and 1500 ms frame 45.
        for (const int frame : {15, 30, 45}) {
            // Unseen, it would move its root alone.
            character->ChangeRenderFlags(QX3dRenderFlags::CharacterSeen, 0);
            character->ProcessAnimation(halfSecond);
            ExpectSamePlaces(frame, unit);
            // Compared without any tolerance: the character has to stand exactly where its root
            // part does.
            EXPECT_EQ(character->GetWorldTransform().GetRow(3),
                      character->GetRootPart()->GetWorldTransform().GetRow(3));
        }
    }
}

// The range begins at frame 30, so the start of the animation has to show the host's frame 30
// rather than frame 0. A hat and four cameras are exported along with the body, and "Bip01" still
// has to become the root.
TEST_F(CharacterExport, WalksFromWhereTheRangeBegins)
{
    auto* way = scene->Make<FunctionController>(BipedBodyControllerClass);
    way->transform = [](TimeValue t, const Matrix3& parent) {
        return Matrix3::Translation({static_cast<float>(t) / Frame(1), 2, 8}) * parent;
    };
    scene->FindNode("Bip01")->transform = way;
    SelectBody();
    // Newer than the bones, a hat comes after them. All look at it.
    Node* hat = scene->AddNode("Hat", scene->Make<TriObject>(MakeSheet(1, 1, 1, 1)));
    // SelectBody leaves nodes alone that it doesn't name, so the hat and the cameras join the
    // selected body.
    hat->selected = true;
    for (const char* name : {"Front", "Back", "Left", "Right"}) {
        Node* camera = scene->AddNode(name, scene->Make<CameraObject>(CameraState()));
        camera->target = hat;
        camera->selected = true;
    }
    scene->animationRange = {Frame(30), Frame(60)};
    exporter->options.samplingStepForKeyFrames = 1;
    Export(true);

    auto* character = Find<RQXCharacter>("Walker", QXClassIds::Character);
    EXPECT_STREQ(character->GetRootPart()->GetName(), "Bip01");
    character->SetNextAnimation(Find<QXAnimation>("Stroll", QXClassIds::KeyedAnimation), 0, 0);
    character->ProcessAnimation(0);
    // The body's x is the number of the frame, so a start at frame 0 would be off by 30.
    ExpectSamePlaces(30, 1);
    constexpr float halfSecond = 500; // 15 frames
    character->ChangeRenderFlags(QX3dRenderFlags::CharacterSeen, 0);
    character->ProcessAnimation(halfSecond);
    // Half a second after the beginning: 30 + 15 frames.
    ExpectSamePlaces(45, 1);
}

// The rider hangs on a moving saddle, and the sword on a grip below the calf. Saddle and grip
// aren't selected, so the keys of rider and sword have to make up for what these would have added.
TEST_F(CharacterExport, AnimationsAloneFitTheCharacterOfTheSameSelection)
{
    Node* saddle = scene->AddNode("Saddle", scene->FindNode("Bone01")->object);
    auto* way = scene->Make<FunctionController>(BipedSlaveControllerClass);
    // At frame 30 the saddle stands at {30, 0, 5} and carries the rider with it.
    way->transform = [](TimeValue t, const Matrix3& parent) {
        return Matrix3::Translation({static_cast<float>(t) / Frame(1), 0, 5}) * parent;
    };
    saddle->transform = way;
    Node* rider = scene->FindNode("Bip01");
    scene->MoveNode(rider, saddle);
    Node* grip =
        scene->AddNode("Grip", scene->FindNode("Nested Member")->object, scene->FindNode("Bip01 Calf"));
    Node* sword = scene->AddNode("Sword", scene->FindNode("Box")->object, grip);
    // The sword shares its object with "Box", but it is a node of its own. SelectBody takes "Box"
    // out of the selection and leaves the sword in.
    sword->selected = true;
    SelectBody();
    exporter->options.SetMode(ExportMode::AnimationOnly);
    Export(true);

    // The horse and the grip are in neither file.
    for (const Node* node : {rider, sword}) {
        auto* animation = Find<QXObjectAnimation>(node->name.c_str(), QXClassIds::ObjectAnimation);
        JxVec3 place;
        ASSERT_TRUE(animation && animation->SamplePosition(30, place)) << node->name;
        // Row 3 of the node's matrix is its place in the world, with the motion of all that it
        // hangs on.
        EXPECT_LT(JxLengthVec3(place - SwapAxes(node->NodeMatrix(Frame(30)).rows[3])), 1e-3f) << node->name;
    }
}

// The character is exported with all texture coordinates and its animation without that option.
// Morph keys hold a position for each vertex, so both exports have to split the mesh into the same
// number of vertices.
TEST_F(CharacterExport, AnimationsFromScriptsFitTheCharacterFromTheMenu)
{
    // No material shows the second coordinates, which part the faces.
    Mesh cape = MakeSheet(1, 1, 8, 8);
    cape.MakeMap(2).vertices = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}, {5, 0, 0}};
    // The two faces share no coordinate in this channel. Six coordinates for a sheet of four
    // points part the corners along the common edge.
    cape.MakeMap(2).faces = {{0, 1, 2}, {3, 4, 5}};
    // The cape grows to twice its size at frame 10. It has to move, or there would be no need for
    // morph keys.
    auto* wind = scene->Make<PointDeformer>(
        [](const Point3& point, TimeValue t) { return point * (1 + static_cast<float>(t) / Frame(10)); });
    scene->AddNode("Cape",
                   scene->Make<DerivedObject>(scene->Make<TriObject>(cape), std::vector<Modifier*>{wind}));
    exporter->options.forceAllUVs = true; // as the menu has it
    Export();
    const int vertexCount = Find("Cape", QXClassIds::BodyPart)->GetActiveMesh()->GetDeformVertexCount();

    exporter->options.forceAllUVs = false;
    exporter->options.SetMode(ExportMode::AnimationOnly);
    Export();
    auto* cloth = Find<QXObjectAnimation>("Cape", QXClassIds::ObjectAnimation)->FetchMorphController();
    ASSERT_NE(cloth, nullptr);
    EXPECT_EQ(static_cast<const QXMorphKey*>(cloth->FetchKey(0))->GetVertexCount(), vertexCount);
}

// The first export sees the sheet at rest and the second one sees it deformed. At frame 0 of the
// second all points lie on one line, so the shape at that moment doesn't tell which corners differ
// in their normals, yet the number of vertices has to stay the same.
TEST_F(CharacterExport, AnimationsFromOtherScenesFindTheVerticesOfWhatRestsInTheFirst)
{
    // Half of the faces have normals of their own.
    auto* sheet = scene->Make<TriObject>(MakeSheet(2, 2, 8, 8));
    // Faces 0 and 1 of every four get no smoothing group, faces 2 and 3 get group 1.
    for (std::size_t face = 0; face < sheet->mesh.faces.size(); ++face)
        sheet->mesh.faces[face].smoothingGroups = face % 4 < 2 ? 0 : 1;
    Node* cape = scene->AddNode("Cape", sheet);
    Export();
    const int vertexCount = Find("Cape", QXClassIds::BodyPart)->GetActiveMesh()->GetDeformVertexCount();

    // It unfolds from nothing.
    auto* wind = scene->Make<PointDeformer>([](const Point3& point, TimeValue t) {
        // At frame 0 the part is 0 and only x remains. At frame 5 it is 0.5, which takes {4, 4, 0}
        // to {4, 2, 8}.
        const float part = static_cast<float>(t) / Frame(10);
        return Point3{point.x, point.y * part, point.x * point.y * part};
    });
    cape->object = scene->Make<DerivedObject>(sheet, std::vector<Modifier*>{wind});
    exporter->options.SetMode(ExportMode::AnimationOnly);
    Export();
    auto* cloth = Find<QXObjectAnimation>("Cape", QXClassIds::ObjectAnimation)->FetchMorphController();
    ASSERT_NE(cloth, nullptr);
    EXPECT_EQ(static_cast<const QXMorphKey*>(cloth->FetchKey(0))->GetVertexCount(), vertexCount);
}

TEST_F(CharacterExport, TakesInTheWholeScene)
{
    Export();
    auto* character = Find<RQXCharacter>("Walker", QXClassIds::Character);
    // No body part may stand outside the character, and the next check finds no plain objects
    // beside them.
    EXPECT_EQ(character->PartCount(), file->Count(QXClassIds::BodyPart));
    EXPECT_EQ(file->Count(QXClassIds::Object3d), 0);
    ExpectSamePlaces(0, 1);
}

// "Leg" is exported without the calf that moves it. It keeps its skin all the same, and the report
// names the missing bone in both modes.
TEST_F(CharacterExport, BodiesKeepTheirSkinForOtherAnimationsWhenBonesAreMissing)
{
    SelectBody();
    scene->FindNode("Leg")->selected = true;
    // Has to come after SelectBody, which selects the calf.
    scene->FindNode("Bip01 Calf")->selected = false;
    exporter->options.reportLevel = ReportLevel::Steps;
    Export(true);
    EXPECT_NE(Find("Leg", QXClassIds::BodyPart)->GetSkinData(), nullptr);
    const std::string line = "Left out: bone Bip01 Calf, which moves Leg";
    EXPECT_NE(exporter->ReportText().find(line), std::string::npos);

    // The search in the second report starts here. Otherwise the line from the first export would
    // be found again and prove nothing.
    const std::size_t told = exporter->ReportText().size();
    exporter->options.SetMode(ExportMode::AnimationOnly);
    Export(true);
    EXPECT_NE(exporter->ReportText().find(line, told), std::string::npos);
}

// The head of the group is moved and turned, but the place that it becomes stays at the origin.
// The members therefore carry the whole way themselves, and their places in the world are still
// the host's.
TEST_F(CharacterExport, GroupsBecomePlacesWhenTheUserAsksForIt)
{
    exporter->options.SetMode(ExportMode::Objects);
    exporter->options.groupToPlace = true;
    Place(*scene, scene->FindNode("Team"), {40.3f, 30.7f, 7.1f}, Quat::FromAngleAxis(0.7f, {1, 2, 3}));
    Export();
    EXPECT_EQ(file->Count(QXClassIds::Group), 0);
    auto* team = Find<RQXPlace>("Team", QXClassIds::Place);
    ASSERT_TRUE(team);
    EXPECT_EQ(team->GetWorldTransform(), JxIdentityMatrix);
    ASSERT_GT(team->ChildCount(), 0);
    const RQX3dEntity& member = *team->ChildAt(0);
    EXPECT_EQ(member.GetOwningPlace(), team);
    const JxMat4 expected = Max2Zko::ToEngineMatrix(scene->FindNode(member.GetName())->NodeMatrix(0));
    EXPECT_LT(JxLengthVec3(member.GetWorldTransform().GetRow(3) - expected.GetRow(3)), 1e-3f);
}
} // namespace
