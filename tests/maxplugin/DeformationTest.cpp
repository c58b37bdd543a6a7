/*
 * Checks that skins, morphs, blend shapes and patches take the same shape in the engine as in the
 * host. ShapeInHost evaluates a node at a frame, ShapeInEngine applies the loaded animations and
 * then skin and blend shapes, and ExpectSameShapes pairs the vertices of both. The counts of morph
 * keys follow from the two sampling steps that the fixture sets, so a change of these changes the
 * expected numbers.
 */
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "animation/controllers/RQXMorphController.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "maxplugin/HostAxes.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostModifiers.h"
#include "platform/host/samples/SampleScene.h"
#include "tests/maxplugin/ExportedScene.h"
#include "tests/support/FakeRenderContext.h"

#include <algorithm>
#include <limits>
#include <vector>

namespace {

using Shape = std::vector<JxVec3>;

class Deformation : public ExportedSceneTest
{
protected:
    Deformation()
    {
        OpenScene(MakeSampleScene("whole", folder.File("maps")));
        exporter->options.samplingStepForDeformables = 6;
        exporter->options.samplingStepForKeyFrames = 5;
    }

    /// The node's vertices in the engine's world, as the host shows them.
    Shape ShapeInHost(const char* name, int frame)
    {
        const Node& node = *scene->FindNode(name);
        const Evaluated<TriObject> source = Max2Zko::EvalTriObject(node, Frame(frame));
        // Vertices are multiplied from the left, so the object's offset acts first and the node's
        // matrix after it.
        const Matrix3 toWorld = Max2Zko::ObjectOffsetMatrix(node) * node.NodeMatrix(Frame(frame));
        Shape shape;
        for (const Point3& vertex : source->mesh.vertices)
            shape.push_back(SwapAxes(vertex * toWorld));
        return shape;
    }

    /// The same as the loaded scene shows them.
    Shape ShapeInEngine(const char* name, int frame)
    {
        // All object animations are applied, not just that of the named entity, because bones and
        // parents have to stand at the same frame.
        for (QXObject* animation : loaded->ListObjectsOfClass(QXClassIds::ObjectAnimation, true))
            static_cast<QXObjectAnimation*>(animation)->ApplyAtTime(static_cast<float>(frame),
                                                                    QXObjectAnimation::Unconditional);
        RQX3dEntity* entity = Find(name);
        {
            // The context is needed while the skin is refreshed and goes away with this block.
            FakeRenderContext view(static_cast<RQXRenderManager&>(*loaded->GetRenderManager()), loaded);
            // The skin has to be refreshed where the entity has skin data, and nowhere else.
            EXPECT_EQ(entity->RefreshSkin(), entity->GetSkinData() != nullptr);
        }
        auto& mesh = static_cast<RQXMesh&>(*entity->GetActiveMesh());
        mesh.ApplyBlendShapes(*entity, nullptr, entity->GetShapeWeights());
        Shape shape(static_cast<std::size_t>(mesh.GetVertexCount()));
        for (int i = 0; i < mesh.GetVertexCount(); ++i) {
            JxVec3& position = shape[static_cast<std::size_t>(i)];
            mesh.GetVertexPosition(i, position);
            JxTransformPoint(position, entity->GetWorldTransform(), position);
        }
        return shape;
    }

    // Pairs each vertex of the engine with the nearest one of the host at frame 0 and follows the
    // pairs through the given frames. Host vertices from the index hostVertices on are left out,
    // so 9 compares vertices 0 to 8, and a number above the mesh's own count compares all. Points
    // of the mesh that move differently have to lie apart at frame 0, or the pairs would be mixed
    // up.
    void ExpectSameShapes(const char* name, const std::vector<int>& frames, int hostVertices)
    {
        // The two have their vertices in different orders.
        const Shape hostStart = ShapeInHost(name, 0);
        const Shape engineStart = ShapeInEngine(name, 0);
        const auto find = [&](const JxVec3& place) {
            const auto nearest =
                std::min_element(hostStart.begin(), hostStart.end(), [&](const JxVec3& a, const JxVec3& b) {
                    return JxLengthVec3(a - place) < JxLengthVec3(b - place);
                });
            // A vertex without a partner in the same place is reported here, since the nearest one
            // might belong to another part of the mesh.
            EXPECT_LT(JxLengthVec3(*nearest - place), 1e-3f) << name;
            return static_cast<std::size_t>(nearest - hostStart.begin());
        };
        for (const int frame : frames) {
            const Shape host = ShapeInHost(name, frame);
            const Shape engine = ShapeInEngine(name, frame);
            ASSERT_EQ(engine.size(), engineStart.size());
            for (std::size_t i = 0; i < engine.size(); ++i) {
                const std::size_t vertex = find(engineStart[i]);
                if (vertex < static_cast<std::size_t>(hostVertices)) {
                    EXPECT_LT(JxLengthVec3(engine[i] - host[vertex]), 2e-3f)
                        << name << " frame " << frame << " vertex " << vertex;
                }
            }
        }
    }

    // Gives nullptr if no object animation has the name, so that tests can also ask for the lack
    // of a morph.
    QXMorphController* MorphOf(const char* name)
    {
        QXObject* animation = loaded->FindObjectByName(name, QXClassIds::ObjectAnimation);
        return animation != nullptr ? static_cast<QXMorphController*>(
                                          static_cast<QXObjectAnimation*>(animation)->FetchMorphController())
                                    : nullptr;
    }
};

TEST_F(Deformation, SkinsMoveAsInTheHost)
{
    exporter->options.reportLevel = ReportLevel::Steps;
    Export();
    // The last vertex of each is bound to nothing that can be taken along.
    ExpectSameShapes("Arm", {0, 30, 60}, 9);
    ExpectSameShapes("Leg", {0, 15, 60}, 5);
    // The motion is kept in the skin, so there must be no morph keys beside it.
    EXPECT_EQ(MorphOf("Arm"), nullptr);
    EXPECT_EQ(MorphOf("Leg"), nullptr);
    EXPECT_NE(exporter->ReportText().find("WARNING: Invalid bone index"), std::string::npos);
    EXPECT_NE(exporter->ReportText().find("Leg : Invalid skin vertex type"), std::string::npos);
    const auto* physique =
        static_cast<const Physique*>(Max2Zko::FindModifier(*scene->FindNode("Leg"), PhysiqueClass).modifier);
    // The export opens handles on the modifier to read its bones, and it has to give all of them
    // back.
    EXPECT_EQ(physique->OpenHandles(), 0);
}

TEST_F(Deformation, MovingMeshesBecomeMorphs)
{
    exporter->options.forceSkinToMorph = true;
    exporter->options.convertToSkin = false;
    exporter->options.IncludeBlendShapesInMorphController = true;
    Export();
    for (const char* name : {"Arm", "Leg", "Face"}) {
        EXPECT_EQ(Find(name)->GetSkinData(), nullptr);
        ASSERT_NE(MorphOf(name), nullptr) << name;
        // One key for every 6 frames from 0 to 60, both ends included: 60 / 6 + 1 = 11.
        EXPECT_EQ(MorphOf(name)->GetKeyCount(), 11) << name;
        ExpectSameShapes(name, {0, 30, 60}, 100);
    }
    // Rests until frame 15 and from 40 on: keys at 0 and 15, 21 to 39 and 40.
    ASSERT_NE(MorphOf("Wave"), nullptr);
    // These are 0, 15, 21, 27, 33, 39 and 40. The steps of 6 count from the frame where the motion
    // sets in, and the last one is cut short.
    EXPECT_EQ(MorphOf("Wave")->GetKeyCount(), 7);
    ExpectSameShapes("Wave", {0, 21, 33, 40, 60}, 100);
    EXPECT_EQ(MorphOf("Box"), nullptr);

    exporter->options.IncludeBlendShapesInMorphController = false;
    Export();
    // Blend shapes are what moves this mesh, so nothing is left to sample without them. The
    // modifier has to be enabled again once the export is done.
    EXPECT_EQ(MorphOf("Face"), nullptr);
    EXPECT_FALSE(Max2Zko::FindModifier(*scene->FindNode("Face"), MorpherClass)
                     .modifier->HasFlags(ModifierFlags::Disabled));
}

// The lid is closed at frame 22 alone. Samples at every sixth frame would fall on 18 and 24 and
// miss it, so the keys of the weight have to count as well.
TEST_F(Deformation, EyesCloseBetweenTwoSamples)
{
    auto* morpher = scene->Make<Morpher>();
    MorphChannel& closed = morpher->MakeChannel(1);
    closed.target = {{-1, -1, 9}, {1, -1, 9}, {-1, 1, 9}, {1, 1, 9}};
    closed.weightController = scene->Make<KeyedController>(
        std::vector<LinearKey<float>>{{Frame(21), 0}, {Frame(22), 100}, {Frame(23), 0}});
    scene->AddNode("Lid", scene->Make<DerivedObject>(scene->Make<TriObject>(MakeSheet(1, 1, 2, 2)),
                                                     std::vector<Modifier*>{morpher}));
    Export();
    ExpectSameShapes("Lid", {20, 22, 24}, 4);
}

// With the largest int as the step, adding it to any frame above 0 would overflow. Two keys have
// to come out, one at each end of the range.
TEST_F(Deformation, SamplesEndWithTheRangeWhateverTheStep)
{
    exporter->options.samplingStepForDeformables = std::numeric_limits<int>::max();
    exporter->options.forceSkinToMorph = true;
    Export();
    ASSERT_NE(MorphOf("Arm"), nullptr);
    ASSERT_EQ(MorphOf("Arm")->GetKeyCount(), 2);
    EXPECT_EQ(MorphOf("Arm")->FetchKey(1)->time, 60);
}

// "Wave" rests until frame 15, so nothing moves between 0 and 10. It still needs keys there, or it
// would keep the shape in which another animation of the character left it.
TEST_F(Deformation, WhatRestsInOneOfACharactersAnimationsHasKeysThere)
{
    exporter->options.SetMode(ExportMode::Character);
    scene->animationRange = {Frame(0), Frame(10)};
    Export();
    ASSERT_NE(MorphOf("Wave"), nullptr);
    EXPECT_EQ(MorphOf("Wave")->GetKeyCount(), 2);
}

TEST_F(Deformation, BlendShapesFollowTheirWeights)
{
    exporter->options.ExportBlendShapeAnims = true;
    exporter->options.samplingStepForBlendShapes = 3;
    // No keys are thinned out, so the shapes can be compared closely at any frame.
    exporter->options.reduceRedondantBlendShapesKeys = false;
    exporter->options.reportLevel = ReportLevel::Verbose;
    const Node& node = *scene->FindNode("Face");
    const auto& morpher = static_cast<const Morpher&>(*Max2Zko::FindModifier(node, MorpherClass).modifier);
    // Counted before the export to show that nodes added on the way are gone afterwards.
    const int nodeCount = scene->Root()->ChildCount();
    Export();
    EXPECT_EQ(scene->Root()->ChildCount(), nodeCount) << "no copies are left";
    EXPECT_EQ(morpher.WeightAt(5, 0), 25) << "weights are as before";

    QXBlendShapeData shapes;
    Find("Face")->GetActiveMesh()->GetBlendShapes(shapes);
    ASSERT_EQ(shapes.names.Count(), 4);
    EXPECT_EQ(shapes.names[1], "Open");
    struct Target
    {
        int shape;
        float peak;
        float below;
    };
    // Shape 1 has three targets in a row. The slope is one divided by the distance to the peak
    // below: 1 / 0.3 from 0 to 0.3 and from 0.3 to 0.6, then 1 / 0.4 from 0.6 to 1. A weight of
    // 0.45 is thus (0.45 - 0.3) / 0.3, or half of the way from the first target to the second.
    const Target expected[] = {{0, 1, 1},        {1, 0.3f, 1 / 0.3f}, {1, 0.6f, 1 / 0.3f},
                               {1, 1, 1 / 0.4f}, {2, 1, 1},           {3, 1, 1}};
    ASSERT_EQ(shapes.targets.Count(), 6);
    for (int i = 0; i < 6; ++i) {
        SCOPED_TRACE(i);
        EXPECT_EQ(shapes.targets[i].weightIndex, expected[i].shape);
        EXPECT_NEAR(shapes.targets[i].peakWeight, expected[i].peak, 1e-6f);
        EXPECT_NEAR(shapes.targets[i].slopeBelow, expected[i].below, 1e-4f);
        EXPECT_FALSE(shapes.targets[i].deltas.IsEmpty());
    }
    EXPECT_NE(exporter->ReportText().find("Duplicated blend shape name found in node Face for channel #4! "
                                          "name = Blink."),
              std::string::npos);

    // Smile is at its peak, Open between its shapes and Blink at a quarter.
    ExpectSameShapes("Face", {0, 9, 30, 60}, 100);
}

// Calls the sampling directly, without an export. The points of a key are the patch's vertices
// followed by its vectors, which is why the last position is compared with the last vector.
TEST_F(Deformation, PatchesMorphByTheirControlPoints)
{
    const Node& node = *scene->FindNode("Sheet");
    const Evaluated<PatchObject> source = Max2Zko::EvalPatchObject(node, Frame(10));
    const std::size_t pointCount = source->patchMesh.vertices.size() + source->patchMesh.vectors.size();
    const Point3 lastVector = source->patchMesh.vectors.back();
    RQXMorphController morph;
    for (const int frame : {10, 10, 20})
        EXPECT_TRUE(exporter->SamplePatchMorphKey(morph, node, Frame(frame)));
    // Frame 10 is sampled twice and has one key: the second call succeeds without adding another.
    ASSERT_EQ(morph.GetKeyCount(), 2);
    const QXMorphKey& key = *morph.FetchKey(0);
    ASSERT_EQ(key.GetVertexCount(), static_cast<int>(pointCount));
    // The offset of the object is part of the key, but the node's own matrix isn't, as the entity
    // brings that itself.
    EXPECT_EQ(key.GetPositions()[key.GetVertexCount() - 1],
              SwapAxes(lastVector * Max2Zko::ObjectOffsetMatrix(node)));
}

} // namespace
