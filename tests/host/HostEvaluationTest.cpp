/*
 * Builds small scenes and checks how a node arrives at its final mesh. A DerivedObject passes its
 * base through a stack of modifiers, and the result is kept and reused until its validity ends or
 * a modifier announces a change. The fixture supplies a triangle with two point deformers;
 * HostMorpher replaces them with a Morpher, and the last test uses Skin and Physique. The checks
 * also cover undoing changes through theHold and giving back temporaries and handles.
 */
#include "platform/host/HostInterface.h"

#include <gtest/gtest.h>

static Mesh Triangle()
{
    Mesh mesh;
    mesh.vertices = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    mesh.faces = {{{0, 1, 2}, 1}};
    return mesh;
}

// The cast is unchecked, so the node must evaluate to a TriObject. The reference points into the
// evaluated object, which later evaluations fill again, so use it before evaluating at another
// time.
static const std::vector<Point3>& PointsAt(Node* node, TimeValue t)
{
    return static_cast<TriObject*>(node->Evaluate(t).object)->mesh.vertices;
}

/// A triangle that is first lifted by 1 and then stretched by the time.
class HostEvaluation : public testing::Test
{
protected:
    void SetUp() override
    {
        GetCOREInterface()->OpenScene(nullptr);
        Scene& scene = GetCOREInterface()->OpenedScene();
        // Lifting does not depend on the time, so its result holds forever and the limits come
        // from stretch alone.
        lift = scene.Make<PointDeformer>(
            [](const Point3& p, TimeValue) {
                return p + Point3{0, 0, 1};
            },
            [](TimeValue) { return Interval::Forever(); });
        stretch =
            scene.Make<PointDeformer>([](const Point3& p, TimeValue t) { return p * static_cast<float>(t); },
                                      [](TimeValue t) {
                                          // Before 100 the result holds for one instant, from 100
                                          // on a range is reported. This lets a test tell the two
                                          // apart.
                                          return t >= 100 ? Interval{100, 200} : Interval::Instant(t);
                                      });
        base = scene.Make<TriObject>(Triangle());
        // The list runs from the top of the stack to the bottom, so lift, the last entry, works
        // first.
        derived = scene.Make<DerivedObject>(base, std::vector<Modifier*>{stretch, lift});
        node = scene.AddNode("Node", derived);
    }
    void TearDown() override { GetCOREInterface()->OpenScene(nullptr); }

    PointDeformer* lift;
    PointDeformer* stretch;
    TriObject* base;
    DerivedObject* derived;
    Node* node;
};

TEST_F(HostEvaluation, ModifiersWorkFromTheBottomUp)
{
    // {1, 0, 0} is lifted to {1, 0, 1} and then stretched to {3, 0, 3}. The other order would give
    // {3, 0, 1}.
    EXPECT_EQ(PointsAt(node, 3)[1], (Point3{3, 0, 3}));
    EXPECT_EQ(base->mesh.vertices[1], (Point3{1, 0, 0}));
    // Starting at index 1 leaves out stretch at index 0, so just the lift shows. The full
    // evaluation afterwards must not pick up this partial result.
    auto below = static_cast<TriObject*>(derived->EvaluateUpTo(3, 1).object);
    EXPECT_EQ(below->mesh.vertices[1], (Point3{1, 0, 1}));
    EXPECT_EQ(PointsAt(node, 3)[1], (Point3{3, 0, 3}));
}

TEST_F(HostEvaluation, EvaluatedObjectKeepsItsAddressAndItsValidity)
{
    // Both nodes share one derived object, and therefore one evaluated object whose contents
    // change with the time asked for.
    Node* instance = GetCOREInterface()->OpenedScene().AddNode("Instance", derived);
    HostObject* object = node->Evaluate(3).object;
    EXPECT_EQ(object->ValidityAt(3), Interval::Instant(3));
    EXPECT_EQ(node->Evaluate(150).object, object);
    EXPECT_EQ(object->ValidityAt(150), (Interval{100, 200}));
    EXPECT_EQ(instance->Evaluate(0).object, object);
    EXPECT_NE(object, base);
}

TEST_F(HostEvaluation, DisabledModifierIsSkippedOnceTheObjectIsTold)
{
    EXPECT_EQ(PointsAt(node, 2)[1], (Point3{2, 0, 2}));
    lift->SetFlags(ModifierFlags::Disabled);
    // Setting the flag alone leaves the kept result in use; NotifyChange is what makes the stack
    // run again. The same holds for clearing it.
    EXPECT_EQ(PointsAt(node, 2)[1], (Point3{2, 0, 2}));
    lift->NotifyChange(Interval::Forever(), AllParts);
    EXPECT_EQ(PointsAt(node, 2)[1], (Point3{2, 0, 0}));
    lift->ClearFlags(ModifierFlags::Disabled);
    lift->NotifyChange(Interval::Forever(), AllParts);
    EXPECT_EQ(PointsAt(node, 2)[1], (Point3{2, 0, 2}));
}

TEST_F(HostEvaluation, ConversionsThatDifferAreTemporaries)
{
    // An object that already has the class returns itself, so a caller may delete the result only
    // if it differs from the source.
    EXPECT_EQ(base->ConvertTo(TriangleObjectClass, 0), base);
    EXPECT_EQ(base->ConvertTo(PatchObjectClass, 0), nullptr);

    ParametricObject box(GeometrySuperClass, BoxObjectClass, "Box", TriangleObjectClass,
                         [] { return std::make_unique<TriObject>(Triangle()); });
    ASSERT_TRUE(box.CanConvertTo(TriangleObjectClass));
    // The count is compared with its value before, so temporaries from elsewhere do not matter.
    int before = ReferenceMaker::LiveTemporaries();
    HostObject* mesh = box.ConvertTo(TriangleObjectClass, 0);
    EXPECT_NE(mesh, &box);
    EXPECT_EQ(ReferenceMaker::LiveTemporaries(), before + 1);
    mesh->DeleteMe();
    EXPECT_EQ(ReferenceMaker::LiveTemporaries(), before);
}

/// A Morpher over a triangle: a plain channel and one that goes by two shapes on its way.
class HostMorpher : public HostEvaluation
{
protected:
    void SetUp() override
    {
        // Must come first, since it opens the scene and makes the base and the node used below.
        HostEvaluation::SetUp();
        Scene& scene = GetCOREInterface()->OpenedScene();
        morpher = scene.Make<Morpher>();
        MorphChannel& plain = morpher->MakeChannel(1);
        plain.name = "up";
        plain.target = {{0, 0, 8}, {1, 0, 8}, {0, 1, 8}};
        MorphChannel& stepped = morpher->MakeChannel(5);
        stepped.name = "way";
        stepped.target = {{4, 0, 0}, {5, 0, 0}, {4, 1, 0}};
        // The channel reaches its target at 40, the second shape at 60 and the last at 100.
        // Relative to the base these are shifts of {4, 0, 0}, {4, 4, 0} and {0, 4, 0}.
        stepped.mainWeight = 40;
        stepped.progressive = {{60, {{4, 4, 0}, {5, 4, 0}, {4, 5, 0}}},
                               {100, {{0, 4, 0}, {1, 4, 0}, {0, 5, 0}}}};
        node->object = scene.Make<DerivedObject>(base, std::vector<Modifier*>{morpher});
    }

    Morpher* morpher;
};

TEST_F(HostMorpher, WeightsBlendTheShapes)
{
    struct Case
    {
        // Weights between two shapes blend them: 50 lies half-way from 40 to 60 and gives {4, 2,
        // 0}, and 80 lies half-way from 60 to 100 and gives {2, 4, 0}. Weights stop at 0 and 100,
        // and the shifts of the two channels add up.
        float plain;
        float stepped;
        Point3 corner;
    } cases[] = {{0, 0, {0, 0, 0}},   {50, 0, {0, 0, 4}}, {0, 20, {2, 0, 0}},    {0, 40, {4, 0, 0}},
                 {0, 50, {4, 2, 0}},  {0, 80, {2, 4, 0}}, {100, 100, {0, 4, 8}}, {0, 130, {0, 4, 0}},
                 {25, 60, {4, 4, 2}}, {-10, 0, {0, 0, 0}}};
    for (const Case& one : cases) {
        SCOPED_TRACE(std::to_string(one.plain) + " and " + std::to_string(one.stepped));
        morpher->SetWeight(1, 0, one.plain);
        morpher->SetWeight(5, 0, one.stepped);
        Point3 corner = PointsAt(node, 0)[0];
        EXPECT_NEAR((corner - one.corner).Length(), 0, 1e-5f);
    }
}

TEST_F(HostMorpher, CancelledHoldLeavesTheSceneAsItWas)
{
    KeyedController weight{std::vector<LinearKey<float>>{{0, 30}, {100, 50}}};
    // Channel 1 exists already and keeps its target, so the weight of 30 lifts the corner by 0.3 *
    // 8 = 2.4.
    morpher->MakeChannel(1).weightController = &weight;
    Node* root = GetCOREInterface()->RootNode();
    int children = root->ChildCount();

    theHold.SuperBegin();
    std::vector<Node*> clones = GetCOREInterface()->CloneNodes({node}, false, {});
    ASSERT_EQ(clones.size(), 1u);
    EXPECT_EQ(root->ChildCount(), children + 1);
    EXPECT_NE(clones[0]->Evaluate(0).object, node->Evaluate(0).object);
    auto copy = static_cast<Morpher*>(static_cast<DerivedObject*>(clones[0]->object)->ModifierAt(0));
    // Setting a weight on a channel with keys shifts the whole curve: 30 becomes 100 at time 0, so
    // 50 becomes 120 at time 100. The original keeps its 2.4, so the clone must have keys of its
    // own.
    copy->SetWeight(1, 0, 100);
    EXPECT_EQ(PointsAt(clones[0], 0)[0].z, 8);
    EXPECT_EQ(copy->WeightAt(1, 100), 120);
    EXPECT_NEAR(PointsAt(node, 0)[0].z, 2.4f, 1e-5f);
    morpher->SetWeight(1, 0, 0);
    morpher->SetFlags(ModifierFlags::Disabled);
    // Takes back everything since SuperBegin: the cloned node, the weight and the flag. The clone
    // must not be used after this.
    theHold.SuperCancel();

    EXPECT_EQ(root->ChildCount(), children);
    EXPECT_EQ(morpher->WeightAt(1, 0), 30);
    EXPECT_FALSE(morpher->HasFlags(ModifierFlags::Disabled));
    EXPECT_NEAR(PointsAt(node, 0)[0].z, 2.4f, 1e-5f);
}

TEST_F(HostEvaluation, BonesMoveTheVerticesThatFollowThem)
{
    Scene& scene = GetCOREInterface()->OpenedScene();
    auto rise = scene.Make<TransformController>();
    // The bone stands at height 3 at time 0 and at 13 at time 100, so it rises by 10. At time 0
    // the vertices must equal the base, so the starting height must not count.
    rise->positionController =
        scene.Make<KeyedController>(std::vector<LinearKey<Point3>>{{0, {0, 0, 3}}, {100, {0, 0, 13}}});
    Node* still = scene.AddNode("Still", nullptr);
    Node* moving = scene.AddNode("Moving", nullptr);
    moving->transform = rise;

    auto skin = scene.Make<Skin>();
    skin->bones = {still, moving};
    node->object = scene.Make<DerivedObject>(base, std::vector<Modifier*>{skin});
    // One entry for each vertex, with bone index and weight: the first follows the still bone, the
    // second both by half, the third the moving one. They rise by 0, 5 and 10.
    skin->Bind(node, {{{0, 1}}, {{0, 0.5f}, {1, 0.5f}}, {{1, 1}}});

    auto physique = scene.Make<Physique>();
    Node* leg = scene.AddNode("Leg", scene.Make<DerivedObject>(base, std::vector<Modifier*>{physique}));
    // The same binding by node, but the middle weights are 2 and 2. They have to be divided by
    // their sum of 4 to give the same 5.
    physique->Bind(leg, {{{{still, 1}}}, {{{still, 2}, {moving, 2}}}, {{{moving, 1}}, true}});

    for (Node* bound : {node, leg}) {
        EXPECT_EQ(PointsAt(bound, 0), base->mesh.vertices);
        const std::vector<Point3>& moved = PointsAt(bound, 100);
        EXPECT_NEAR(moved[0].z, 0, 1e-5f);
        EXPECT_NEAR(moved[1].z, 5, 1e-5f);
        EXPECT_NEAR(moved[2].z, 10, 1e-5f);
    }

    // The skin was bound to the other node, so it has no context for this one.
    EXPECT_EQ(InterfaceOf<SkinInterface>(skin)->ContextOf(leg), nullptr);
    auto exporter = InterfaceOf<PhysiqueExportInterface>(physique);
    PhysiqueContext* context = exporter->ContextOf(leg);
    context->ConvertToRigid(true);
    context->AllowBlending(true);
    // One bone gives a rigid vertex and two give a blended one. The third vertex, bound with true,
    // stays deformable even after ConvertToRigid.
    PhysiqueVertexType types[] = {PhysiqueVertexType::Rigid, PhysiqueVertexType::RigidBlended,
                                  PhysiqueVertexType::Deformable};
    for (int i = 0; i < 3; i++) {
        PhysiqueVertex* vertex = context->VertexAt(i);
        EXPECT_EQ(vertex->Type(), types[i]);
        context->ReleaseVertex(vertex);
    }
    // The vertices were released in the loop, which leaves the interface and the context. They are
    // given back in the reverse order of getting them.
    EXPECT_EQ(physique->OpenHandles(), 2);
    exporter->ReleaseContext(context);
    physique->ReleaseInterface(PhysiqueExportInterface::Id, exporter);
    EXPECT_EQ(physique->OpenHandles(), 0);
}
