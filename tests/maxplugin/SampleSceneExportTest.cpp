// Whole exports of the sample scenes through the host's menu and by script, as users run them.

#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "entities/characters/RQXCharacter.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxBox.h"
#include "maxplugin/ExportDialogs.h"
#include "maxplugin/options/OptionsDialogTemplate.h"
#include "platform/host/HostScript.h"
#include "platform/host/samples/SampleScene.h"
#include "render/rasterizer/QXRenderStates.h"
#include "tests/maxplugin/ExportedScene.h"

#include <set>

using Id = OptionsControl;

// Opens a sample scene, exports it through the plug-in's dialogs or by script, loads the written
// file again and compares it with fixed names, places and counts. Open has to come first, and a
// Load must stand between an export and the checks, since these look at what was loaded last.
// ExportFromMenu plays the user through the callback in use and keeps the text of the report
// dialog in report, where a test can look for what was not converted. The tests run from a plain
// scene over one with many options switched on to a character and to scripted exports.
class SampleSceneExport : public ExportedSceneTest
{
protected:
    void Open(const char* name) { OpenScene(MakeSampleScene(name, folder.File("maps"))); }

    /// Exports from the host's menu. The user switches on what is named.
    void ExportFromMenu(const char* name, const std::vector<int>& switchedOn = {})
    {
        // Serves both dialogs of an export. The one that has a report text is read and left alone;
        // any other is taken for the options.
        use = [&](Dialog& dialog) {
            if (dialog.Find(ReportTextControl)) {
                report = dialog.Text(ReportTextControl);
                return;
            }
            for (const int control : switchedOn)
                EXPECT_TRUE(dialog.IsChecked(control) || dialog.Click(control)) << control;
        };
        // A failed assertion leaves this helper but not the test that called it, so the checks
        // there still run, without a freshly loaded file.
        ASSERT_EQ(plugin->ExportScene(folder.File(name), false, false), 1);
        // The callback refers to parameters of this call and must not be there for a dialog that
        // opens later.
        use = nullptr;
        Load(folder.File(name));
    }

    /// Every node that is named stands there, below that parent.
    struct Placed
    {
        // An empty parent means that the node hangs on nothing, an empty mesh that it shows none.
        // The position is that in the world, not the one relative to the parent.
        const char* name;
        QXClassId classId;
        const char* parent;
        JxVec3 position;
        const char* mesh;
    };
    void ExpectPlaced(const std::vector<Placed>& nodes)
    {
        for (const Placed& node : nodes) {
            SCOPED_TRACE(node.name);
            const RQX3dEntity* entity = Find(node.name, node.classId);
            // Ends the whole comparison, as the checks below need the entity. Nodes further down
            // the list are then not looked at.
            ASSERT_NE(entity, nullptr);
            // The last row of the world matrix holds the translation.
            const JxVec3 position = entity->GetWorldTransform().GetRow(3);
            EXPECT_LT(JxLengthVec3(position - node.position), 1e-4f)
                << position.x << " " << position.y << " " << position.z;
            const RQX3dEntity* parent = entity->GetParentEntity();
            EXPECT_STREQ(parent ? parent->GetName() : "", node.parent);
            const QXMesh* mesh = entity->GetActiveMesh();
            EXPECT_STREQ(mesh ? mesh->GetName() : "", node.mesh);
        }
    }

    // Stays empty until an export from the menu has shown its report.
    std::string report;
};

TEST_F(SampleSceneExport, EverythingOfTheBasicSceneStandsInTheFile)
{
    Open("basic");
    ExportFromMenu("basic.zko");
    // Six of the objects below have a mesh, but CrateCopy and BrickCopy use those of Crate and
    // Brick, which leaves four.
    EXPECT_EQ(file->Count(QXClassIds::Mesh), 4) << "instances share theirs";
    ExpectPlaced({
        {"Crate", QXClassIds::Object3d, "", {10, 30, 20}, "Crate_Mesh"},
        {"CrateCopy", QXClassIds::Object3d, "", {-10, 0, 0}, "Crate_Mesh"},
        {"Team", QXClassIds::Entity3d, "", {0, 0, 50}, ""},
        {"Gem", QXClassIds::Object3d, "Team", {0, 5, 50}, "Gem_Mesh"},
        {"Pair", QXClassIds::Entity3d, "Team", {5, 0, 50}, ""},
        {"Brick", QXClassIds::Object3d, "Pair", {6, 1, 51}, "Brick_Mesh"},
        {"BrickCopy", QXClassIds::Object3d, "Pair", {6, 3, 51}, "Brick_Mesh"},
        {"Marker", QXClassIds::Entity3d, "", {0, -10, 0}, ""},
        {"Unseen", QXClassIds::Object3d, "Marker", {0, -10, 3}, "Unseen_Mesh"},
    });
    EXPECT_FALSE(Find("Unseen")->IsShown());

    // The corners of the gem lie on the axes at distance 1, with smooth normals that point the same way.
    const QXMesh& gem = *Find("Gem")->GetActiveMesh();
    // Smooth normals let the faces share their corners. With a normal for each face, the eight
    // triangles would need 24 vertices.
    EXPECT_EQ(gem.GetVertexCount(), 6);
    EXPECT_EQ(gem.GetFaceCount(), 8);
    JxVec3 sum;
    for (int i = 0; i < gem.GetVertexCount(); i++) {
        JxVec3 position;
        JxVec3 normal;
        gem.GetVertexPosition(i, position);
        gem.GetVertexNormal(i, normal);
        // This alone would also let {0.5, 0.5, 0} pass. Such a point is shorter than 1, though,
        // and can't equal its unit normal in the next check, so both together put the corner on an
        // axis.
        EXPECT_EQ(std::abs(position.x) + std::abs(position.y) + std::abs(position.z), 1.0f);
        EXPECT_LT(JxLengthVec3(position - normal), 1e-5f);
        sum += position;
    }
    // Opposite corners cancel out. If one stood twice and another were missing, something would be
    // left over.
    EXPECT_EQ(sum, JxZeroVec3);
}

TEST_F(SampleSceneExport, LevelWithEveryOption)
{
    Open("whole");
    exporter->options.reportLevel = ReportLevel::Verbose;
    exporter->options.SelectionAsGroup = true; // has no control
    // The last two words of the line come back further down as the source and destination blend of
    // this channel of the box.
    exporter->options.ReadChannelsFilename =
        folder
            .Write("channels.txt",
                   "setchannel Box_Mesh \"Planks in light_Lightmap\" true false zero srccolor")
            .c_str();
    // Has to follow the settings above and precede the export, or they wouldn't be among the saved
    // options.
    exporter->SaveOptions();
    ExportFromMenu("whole.zkc", {Id::BlendShapes, Id::BlendShapeAnimations, Id::AlphaMap, Id::SplitMeshes,
                                 Id::LevelOfDetail, Id::RescaleUnit, Id::ResizeTextures, Id::ShareAnimations,
                                 Id::ShareMeshes, Id::ShareMaterials, Id::ShareTextures, Id::ReduceKeys,
                                 Id::ReadChannels});

    std::vector<std::string> missing;
    // Each find starts one character after the last match, so no line is found twice. A line ends
    // at its carriage return; without one, substr takes the rest of the report.
    for (std::size_t at = 0; (at = report.find("Not converted: ", at)) != std::string::npos; at++)
        missing.push_back(report.substr(at, report.find('\r', at) - at));
    // The lists must agree in full and in order, so one more loss in the report fails the test
    // too.
    EXPECT_EQ(missing,
              (std::vector<std::string>{"Not converted: image missing.bmp", "Not converted: material Strange",
                                        "Not converted: all splines but the first of Ring"}));

    // With RescaleUnit on, the inches of the scene become metres in the file. The basic scene is
    // exported without it, and its numbers are compared unscaled.
    constexpr float Inch = 0.0254f;
    ExpectPlaced({
        {"Box", QXClassIds::Object3d, "", {0, 0, 0}, "Box_Mesh"},
        {"BoxCopy", QXClassIds::Object3d, "", {0, 0, 12 * Inch}, "Box_Mesh"},
        {"Tree", QXClassIds::Object3d, "", {20 * Inch, 3 * Inch, 0}, "Tree_Mesh"},
        {"Two Layered_SM1",
         QXClassIds::Object3d,
         "Two Layered",
         {20 * Inch, 0, -22 * Inch},
         "Two Layered_Mesh_SM1"},
        {"Bone02", QXClassIds::Object3d, "Bone01", {30 * Inch, 0, 3 * Inch}, ""},
        {"Camera01", QXClassIds::TargetCamera, "", {0, 10 * Inch, -40 * Inch}, ""},
        {"Cam2_Target", QXClassIds::Entity3d, "Carrier", {5 * Inch, Inch, 5 * Inch}, ""},
        {"Ring", QXClassIds::Curve, "", {0, 0, 30 * Inch}, ""},
        {"Nested Member", QXClassIds::Object3d, "Nested Team", {51 * Inch, 0, 5 * Inch}, "Carrier_Mesh"},
    });
    // The lower level of detail is a second mesh of Tree and, as the next line checks, no object
    // of its own.
    EXPECT_EQ(Find("Tree")->MeshCount(), 2);
    EXPECT_EQ(loaded->FindObjectByName("Tree_LOD1", QXClassIds::Object3d), nullptr);

    QXMesh& box = *Find("Box")->GetActiveMesh();
    // Looks at the mesh itself: its corners must be scaled as well, not just the places of the
    // entities.
    EXPECT_LT(JxLengthVec3(box.GetLocalBox().max - JxVec3{2 * Inch, 2 * Inch, Inch}), 1e-5f);
    const int light =
        box.FindChannelOfMaterial(Find<QXMaterial>("Planks in light_Lightmap", QXClassIds::Material));
    // The index is used right below, so a channel that wasn't found has to end the test here.
    ASSERT_GE(light, 0);
    EXPECT_EQ(box.GetChannelSourceBlend(light), QXBlendFactor::Zero);
    EXPECT_EQ(box.GetChannelDestBlend(light), QXBlendFactor::SourceColor);
    const auto* odd = Find<QXTexture>("odd", QXClassIds::Texture);
    // Both sides become powers of two, 48 going up to 64 and 20 down to 16.
    EXPECT_EQ(std::pair(odd->ImageWidth(), odd->ImageHeight()), std::pair(64, 16)) << "was 48 x 20";

    const auto* lamps = Find<QXGroup>("Lamps", QXClassIds::Group);
    ASSERT_EQ(lamps->GetObjectCount(), 2);
    EXPECT_STREQ(lamps->GetObject(0)->GetName(), "Spot");
    EXPECT_EQ(lamps->GetObject(1), Find("Tree"));

    const QXObjectAnimation* moves = Find("Box")->AnimationAt(0);
    JxVec3 place;
    moves->FetchPositionController()->SampleAt(20, &place);
    EXPECT_LT(JxLengthVec3(place - JxVec3{10 * Inch, 0, 0}), 1e-5f);
    EXPECT_EQ(moves->FetchRotationController()->GetKeyCount(), 3);

    // From 20 % of the fog at 10 inches from the camera to 80 % at 200.
    const QXScene* level = Find<QXLevel>("Level", QXClassIds::Level)->GetLevelScene();
    EXPECT_STREQ(level->GetStartingCamera()->GetName(), "Camera01");
    EXPECT_TRUE(lamps->BelongsToScene(level));
    // 60 % of the fog lie on 190 inches, so the whole takes 316.667, and 20 % of that are 63.333.
    // The fog thus starts at 10 - 63.333 = -53.333 inches, behind the camera, and ends at 200 +
    // 63.333 = 263.333.
    EXPECT_NEAR(level->GetFogStart(), -53.3333f * Inch, 1e-4f);
    EXPECT_NEAR(level->GetFogEnd(), 263.3333f * Inch, 1e-4f);
}

TEST_F(SampleSceneExport, CharacterOfAllNodes)
{
    Open("whole");
    ExportFromMenu("character.zko", {Id::AsCharacter, Id::BothShellMaterials, Id::GroupsAsPlaces,
                                     Id::SplinesAsDummies, Id::BipedGeometry, Id::ResetOrientation});
    auto* character = Find<RQXCharacter>("Character", QXClassIds::Character);
    // Each body part in the file belongs to this one character. The zeros below show that no node
    // was also written in its usual form, not even groups as places, though that option is on.
    EXPECT_EQ(character->PartCount(), file->Count(QXClassIds::BodyPart));
    EXPECT_EQ(file->Count(QXClassIds::Object3d), 0);
    EXPECT_EQ(file->Count(QXClassIds::Curve), 0);
    EXPECT_EQ(file->Count(QXClassIds::Group), 0);
    EXPECT_EQ(file->Count(QXClassIds::Place), 0);
    // SplinesAsDummies keeps the spline as a part without a shape, while BipedGeometry gives the
    // calf below its mesh.
    EXPECT_EQ(Find("Ring", QXClassIds::BodyPart)->MeshCount(), 0);
    EXPECT_EQ(Find("Bip01 Calf", QXClassIds::BodyPart)->MeshCount(), 1);
    QXMesh& shelled = *Find("Shelled", QXClassIds::BodyPart)->GetActiveMesh();
    // With both materials of the shell exported, the first channel must still show the rendered
    // one.
    EXPECT_STREQ(shelled.GetMaterial(0)->GetName(), "Rendered");
}

TEST_F(SampleSceneExport, ScriptsExportTheSelectionOrTheAnimationAlone)
{
    Open("whole");
    const auto namesOf = [this](QXClassId classId) {
        std::set<std::string> names;
        for (const SceneFileReader::Object& object : file->objects) {
            // A set drops repeated names, so these comparisons tell which names occur but not how
            // often.
            if (object.classId == classId)
                names.insert(object.name);
        }
        return names;
    };
    const std::string target = folder.File("a.zko");
    EXPECT_EQ(RunScript("export2zko \"" + target + "\" true 1"), &ok);
    Load(target);
    EXPECT_EQ(namesOf(QXClassIds::Object3d),
              (std::set<std::string>{"Box", "Sheet", "Arm", "Bone01", "Nested Member"}));
    EXPECT_EQ(namesOf(QXClassIds::Curve), std::set<std::string>{"Path"});
    EXPECT_EQ(namesOf(QXClassIds::ObjectAnimation).count("Box"), 1u);

    // Such a file holds no materials and splines, and bones have no shape, so nothing is lost.
    scene->FindNode("Bone01")->object->validity = Interval::Instant(0);
    ScriptListener& listener = GetScriptThread(thread_locals_index).listener;
    // Drops what the first export may have written, so that the check below sees the second alone.
    listener.Clear();
    EXPECT_EQ(RunScript("export2zko \"" + target + "\" false 3"), &ok);
    EXPECT_EQ(listener.Text(), "");
    // Both exports write to the same path, so without loading again the checks would look at the
    // first file.
    Load(target);
    EXPECT_EQ(namesOf(QXClassIds::KeyedAnimation), std::set<std::string>{"Animation"});
    // One animation and its object animations make up the whole count, so an object of any other
    // class would show here.
    EXPECT_EQ(file->objects.size(), 1u + static_cast<std::size_t>(file->Count(QXClassIds::ObjectAnimation)));
}
