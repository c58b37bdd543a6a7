/*
 * Exports lights, cameras and fog and measures what the engine has after loading. The tests open
 * the sample scene or build a small one, set the options, export, and then look the results up by
 * name and class. A position (x, y, z) of the host is expected as (x, z, y). Fog and background
 * are checked on the scene inside the level, so those tests export a level instead of objects.
 */
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/samples/SampleScene.h"
#include "tests/maxplugin/ExportedScene.h"

namespace {
void ExpectNear(const JxVec3& vector, const JxVec3& expected)
{
    // Bounds the distance between the two points, not the error of each part.
    EXPECT_LT(JxLengthVec3(vector - expected), 1e-4f) << vector.x << ' ' << vector.y << ' ' << vector.z;
}
} // namespace

class LightsAndCameras : public ExportedSceneTest
{
protected:
    Node* AddTarget(const char* name, const Point3& position, Node* parent = nullptr)
    {
        // The position counts from the parent if there is one.
        Node* target = scene->AddNode(
            name, scene->Make<ParametricObject>(GeometrySuperClass, TargetObjectClass, "Target"), parent);
        Place(*scene, target, position);
        return target;
    }
    Node* AddCamera(const CameraState& state)
    {
        // The fog test relies on this name: it is the starting camera unless the options say
        // otherwise.
        return scene->AddNode("Camera01", scene->Make<CameraObject>(state));
    }
};

TEST_F(LightsAndCameras, LightsShineAsInTheHost)
{
    OpenScene(MakeSampleScene("whole", folder.File("maps")));
    Export();

    // A light with a target has a class of its own, so looking for it among the plain lights would
    // find nothing.
    const auto* spot = Find<RQXTargetLight>("Spot", QXClassIds::TargetLight);
    const auto* sun = Find<RQXLight>("Sun", QXClassIds::Light);
    const auto* omni = Find<RQXLight>("Omni", QXClassIds::Light);
    const auto* ambient = Find<RQXLight>("Ambient", QXClassIds::Light);
    ASSERT_TRUE(spot && sun && omni && ambient);
    EXPECT_EQ(spot->GetLightKind(), QXLightDesc::Spot);
    EXPECT_EQ(sun->GetLightKind(), QXLightDesc::Directional);
    EXPECT_EQ(omni->GetLightKind(), QXLightDesc::Point);
    EXPECT_EQ(ambient->GetLightKind(), QXLightDesc::Point);
    EXPECT_FLOAT_EQ(spot->GetInnerCone(), Degrees(30));
    EXPECT_FLOAT_EQ(spot->GetOuterCone(), Degrees(50));
    // Compared as bytes, since 0.9 of 255 is 229.5 and can't come back exactly.
    EXPECT_EQ(JxColorToArgb(spot->GetLightColour()), JxColorToArgb({1.0f, 0.9f, 0.8f, 1.0f}));
    EXPECT_TRUE(spot->IsSpecularEnabled());
    EXPECT_FALSE(sun->IsSpecularEnabled());
    EXPECT_TRUE(sun->IsActive());
    EXPECT_FALSE(omni->IsActive());
    EXPECT_EQ(omni->GetReach(), 35.0f);
    EXPECT_EQ(sun->GetReach(), 200.0f);

    const RQX3dEntity* target = spot->GetAimTarget();
    ASSERT_NE(target, nullptr);
    EXPECT_STREQ(target->GetName(), "Spot_Target");
    ExpectNear(target->GetWorldTransform().GetRow(3), {3.0f, 0.0f, 0.0f});
    JxVec3 direction;
    spot->GetAxes(&direction, nullptr);
    // The light looks 3 along x for every 20 down. Both are brought to length 1, so the distance
    // to the target doesn't matter.
    ExpectNear(direction, JxNormalizeVec3(JxVec3{3.0f, -20.0f, 0.0f}));
}

TEST_F(LightsAndCameras, CamerasSeeWhatTheHostShows)
{
    OpenScene(MakeSampleScene("whole", folder.File("maps")));
    Export();

    const auto* first = Find<RQXCamera>("Camera01", QXClassIds::TargetCamera);
    const auto* second = Find<RQXCamera>("Cam2", QXClassIds::TargetCamera);
    ASSERT_TRUE(first && second);
    EXPECT_EQ(first->GetNearClip(), 10.0f);
    EXPECT_EQ(first->GetFarClip(), 200.0f);
    EXPECT_FLOAT_EQ(first->GetViewAngle(), Degrees(45));
    EXPECT_EQ(second->GetNearClip(), 1.0f);
    EXPECT_EQ(second->GetFarClip(), 300.0f);

    // An environment range from 0 to 0, taken as it is, would leave no depth between the clip
    // planes.
    scene->FindNode("Cam2")->object =
        scene->Make<CameraObject>(CameraState{.nearEnvironmentRange = 0.0f, .farEnvironmentRange = 0.0f});
    Export();
    // Looked up again, so that the second export is measured and not the first.
    second = Find<RQXCamera>("Cam2", QXClassIds::TargetCamera);
    EXPECT_GT(second->GetFarClip(), second->GetNearClip()) << "nothing to be seen";
}

TEST_F(LightsAndCameras, TargetsHangOnTheirParentsAndCarryTheirChildren)
{
    Node* camera = AddCamera({});
    HostObject* shape = scene->Make<TriObject>(MakeSheet(1, 1, 1, 1));
    Node* carrier = scene->AddNode("Carrier", shape);
    Place(*scene, carrier, {5, 5, 0});
    camera->target = AddTarget("Camera01.Target", {0, 0, 1}, carrier);
    Node* child = scene->AddNode("Child", shape, camera->target);
    Place(*scene, child, {0, 0, 2});
    Export();

    const RQX3dEntity* target = Find<RQXCamera>("Camera01", QXClassIds::TargetCamera)->GetAimTarget();
    ASSERT_NE(target, nullptr);
    EXPECT_EQ(target->GetParentEntity(), Find("Carrier"));
    // One unit up from the carrier is the host's z and therefore the engine's y.
    ExpectNear(target->GetLocalTransform().GetRow(3), {0.0f, 1.0f, 0.0f});
    EXPECT_EQ(Find("Child")->GetParentEntity(), target);
    // The steps add up along the parents: (5, 5, 0), one up and two up give (5, 5, 3) in the host,
    // which is (5, 3, 5) here.
    ExpectNear(Find("Child")->GetWorldTransform().GetRow(3), {5.0f, 3.0f, 5.0f});
}

TEST_F(LightsAndCameras, FogCoversTheRangeOfTheStartingCamera)
{
    constexpr auto fog = [](float nearPercent, float farPercent, bool exponential = false) {
        AtmosphericEffect effect{.nearPercent = nearPercent, .farPercent = farPercent};
        if (exponential)
            effect.parameters = {{{AtmosphericEffect::ExponentialParameter, 1}}};
        return effect;
    };
    struct Case
    {
        AtmosphericEffect effect;
        float range[2]; ///< of the camera
        float start;
        float end;
        float density;
    };
    // The percentages are the fog at both ends of the camera's range; a line through them gives
    // the start where it reaches 0 and the end where it reaches 1. In the second case fog grows
    // from 0.25 to 0.75 over 100 units, 0.005 for each, so it starts at -50 and ends at 150. An
    // empty range still ends 0.05 after its start, and fog that doesn't grow ends at 100000.
    const Case cases[] = {
        {fog(0.0f, 1.0f), {10.0f, 110.0f}, 10.0f, 110.0f, 0.0f},
        {fog(0.25f, 0.75f), {0.0f, 100.0f}, -50.0f, 150.0f, 0.0f},
        {fog(0.0f, 1.0f, true), {0.0f, 100.0f}, 0.0f, 100.0f, 0.0920499f},
        // One that is thick already where the camera stands, a wall of fog, and one that never comes
        {fog(0.5f, 1.0f, true), {0.0f, 100.0f}, -100.0f, 100.0f, 4.602496f},
        {fog(0.0f, 1.0f), {50.0f, 50.0f}, 50.0f, 50.05f, 0.0f},
        {fog(0.0f, 0.0f), {0.0f, 100.0f}, 0.0f, 100000.0f, 0.0f},
    };
    exporter->options.exportAsLevel = true;
    exporter->options.exportAsObjects = false;
    for (const Case& tested : cases) {
        // A new scene keeps the camera and the fog of the case before out of this one.
        OpenScene(std::make_unique<Scene>());
        AddCamera({.nearEnvironmentRange = tested.range[0], .farEnvironmentRange = tested.range[1]});
        scene->environment.effects.push_back(std::make_unique<AtmosphericEffect>(tested.effect));
        Export();
        const QXScene* level = Find<QXLevel>("Level", QXClassIds::Level)->GetLevelScene();
        ASSERT_NE(level, nullptr);
        // A density of 0 marks the linear cases of the table.
        EXPECT_EQ(level->GetFogMode(), tested.density != 0.0f ? QXFogMode::Exponential : QXFogMode::Linear);
        EXPECT_NEAR(level->GetFogStart(), tested.start, 1e-3f);
        // The tolerance grows with the distance: 1 unit at 100000, but 0.0005 at 50.05.
        EXPECT_NEAR(level->GetFogEnd(), tested.end, tested.end * 1e-5f);
        EXPECT_NEAR(level->GetFogDensity(), tested.density, 1e-4f);
    }
    // Without its range it would hide everything.
    exporter->options.startingCameraName = "Nobody";
    // The scene of the last case is still open, so its linear fog is what has to vanish.
    Export();
    EXPECT_EQ(Find<QXLevel>("Level", QXClassIds::Level)->GetLevelScene()->GetFogMode(), QXFogMode::None);
}

TEST_F(LightsAndCameras, LevelsHaveTheAirOfTheScene)
{
    OpenScene(MakeSampleScene("whole", folder.File("maps")));
    exporter->options.exportAsLevel = true;
    exporter->options.exportAsObjects = false;
    exporter->options.startingCameraName = "Nobody";
    exporter->options.hideHelpers = true;
    Export();
    // The mist is the last fog; neither the fog on the ground nor the fire changes that.
    const QXScene* level = Find<QXLevel>("Level", QXClassIds::Level)->GetLevelScene();
    ASSERT_NE(level, nullptr);
    const std::uint32_t mist = JxColorToArgb({0.6f, 0.7f, 0.8f, 1.0f});
    // The starting camera isn't found here either, yet this exponential fog stays, unlike the
    // linear one in the test above.
    EXPECT_EQ(level->GetFogMode(), QXFogMode::Exponential);
    EXPECT_EQ(level->GetFogColor(), mist);
    EXPECT_EQ(level->GetBackgroundColor(), mist);
    EXPECT_EQ(level->GetAmbientLightColor(), JxColorToArgb({0.1f, 0.15f, 0.2f, 1.0f}));
    EXPECT_EQ(level->GetFogStart(), 0.2f);
    EXPECT_EQ(level->GetStartingCamera(), nullptr);
    EXPECT_NE(exporter->ReportText().find("fog"), std::string::npos) << exporter->ReportText();
    const auto* sun = Find<RQXLight>("Sun", QXClassIds::Light);
    EXPECT_EQ(JxColorToArgb(sun->GetLightColour()), JxColorToArgb({1.0f, 0.9f, 0.9f, 1.0f}));
    // Colours end at 1 in their bytes, so a strength of 1.5 has to be kept apart from them.
    EXPECT_EQ(sun->GetPower(), 1.5f);
    EXPECT_TRUE(sun->IsShown()) << "hidden lights don't shine";
    EXPECT_FALSE(Find("Camera01", QXClassIds::TargetCamera)->IsShown());
}
