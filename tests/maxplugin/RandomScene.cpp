/*
 * Builds a scene, with export options to go with it, out of random numbers that start from a seed.
 * MakeRandomScene runs the constructor of SceneMaker, which draws the time range, then the
 * options, then the nodes one after the other, and at last the selection; nodes depend on the
 * options and on the nodes before them. Parts draw from forks of the dice, and many oddities are
 * drawn first and then put to kinds.Allow, so that a kind can be refused without a change to the
 * numbers that follow.
 */
#include "tests/maxplugin/RandomScene.h"

#include "maxplugin/Max2Zko.h"
#include "maxplugin/PlaceInFile.h"
#include "platform/host/HostInterface.h"
#include "platform/host/samples/SampleParts.h"
#include "tests/maxplugin/RandomSurfaces.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>
#include <utility>

// The strings have to match, letter for letter, the names that are given to Allow below, or an
// entry refers to nothing.
const std::set<std::string> SceneKinds::NotRightYet = {
    "things that vanish",                     // a few of a thousand still differ
    "slanted scales and a reset orientation", // without rotation keys the slant of the root is lost
};

namespace {

/// Goes evenly from one time to another and rests before and afterwards.
struct Course
{
    TimeValue start = 0;
    TimeValue end = 0;
    float speed = 1; ///< in ten frames

    float At(TimeValue t) const
    {
        // Times are clamped, so the value is 0 until the start and stays at its last one after the
        // end: from frame 0 to 20 at speed 2 it is 2 at frame 10 and 4 from frame 20 on.
        return static_cast<float>(std::clamp(t, start, end) - start) / static_cast<float>(Frame(10)) * speed;
    }
    Interval ValidityAt(TimeValue t) const
    {
        // At rest the value holds for the whole time before the start or after the end, and both
        // borders belong to the rest. In between each time has its own value, so it holds for that
        // instant alone.
        if (t <= start)
            return {Interval::Forever().start, start};
        return t >= end ? Interval{end, Interval::Forever().end} : Interval::Instant(t);
    }
};

/// Makes three faces of each by a point in its middle, as modifiers do that smooth or refine a mesh.
class Refiner : public Modifier
{
public:
    Refiner() : Modifier({0x62, 1}) {}

    void Modify(HostObject& object, TimeValue) const override
    {
        // The cast checks nothing, so the modifier must stand on a triangle mesh; MakeGeometry has
        // already returned for patches when it adds one.
        Mesh& mesh = static_cast<TriObject&>(object).mesh;
        const std::vector<Face> faces = std::move(mesh.faces);
        mesh.faces.clear();
        // Each map has a face for each face of the mesh, in the same order, so all maps are split
        // along with it.
        for (int channel = MapChannelNumber::VertexAlpha; channel < mesh.ChannelCount(); ++channel)
            if (mesh.Map(channel))
                Refine(mesh.MakeMap(channel).faces);
        for (const Face& face : faces) {
            Point3 middle;
            for (const std::uint32_t vertex : face.vertices)
                middle += mesh.vertices[vertex] * (1.0f / 3);
            const auto added = static_cast<std::uint32_t>(mesh.vertices.size());
            mesh.vertices.push_back(middle);
            for (std::size_t i = 0; i < 3; ++i) {
                Face part = face;
                // The two outer corners keep their order, so each part faces the way the whole
                // did. Twelve faces become 36 and bring 12 more vertices.
                part.vertices = {face.vertices[i], face.vertices[(i + 1) % 3], added};
                mesh.faces.push_back(part);
            }
        }
    }
    Interval ValidityAt(TimeValue) const override { return Interval::Forever(); }
    std::unique_ptr<Modifier> Clone(const Node*, Node*) const override { return std::make_unique<Refiner>(); }

private:
    static void Refine(std::vector<FaceCorners>& faces)
    {
        // The list is emptied and its old content walked through, as the loop adds to the same
        // list. No map vertices are added: corners 0 1 2 become 0 1 2, 1 2 0 and 2 0 1, so the new
        // middle takes the value of the opposite corner.
        for (const FaceCorners& corners : std::exchange(faces, {}))
            for (std::size_t i = 0; i < 3; ++i)
                faces.push_back({corners[i], corners[(i + 1) % 3], corners[(i + 2) % 3]});
    }
};

class SceneMaker
{
public:
    // Does all the work; afterwards made can be taken. The surfaces refer to the scene in made,
    // which is therefore declared, and so created, before them.
    SceneMaker(std::uint32_t seed, SceneKinds& kinds)
        : made{std::make_unique<Scene>(), {}}, dice(seed), kinds(kinds),
          surfaces(*made.scene, kinds, Dice(seed))
    {
        Dice first = dice.Fork();
        // Drawn whether or not it is used, so that refusing a kind leaves the numbers behind it as
        // they are.
        const int later = first.Number(1, 20);
        lastFrame = first.Number(6, 30);
        if (May(first, "ranges that begin later", 0.3f)) {
            firstFrame = later;
            lastFrame += later;
        } else if (May(first, "ranges that begin before time 0", 0.15f)) {
            firstFrame = -later;
        }
        scene().animationRange = {Frame(firstFrame), Frame(lastFrame)};
        const int frameRate = std::array{15, 24, 25, 60}[static_cast<std::size_t>(first.Number(0, 3))];
        if (May(first, "other frame rates", 0.2f))
            scene().frameRate = frameRate;
        const int ticks = TicksPerSecond / scene().frameRate;
        const int frames = Frame(lastFrame - firstFrame) / ticks;
        // Lies on a picture of the scene's own frame rate, from the first one after the start to
        // the last whole one in the range.
        made.cut = Frame(firstFrame) + first.Number(1, frames) * ticks;

        // The options come first, as AddNode asks them for the mode, layers, levels of detail and
        // sampling; Select needs the finished list of nodes.
        ChooseOptions(dice.Fork());
        for (int count = dice.Number(2, 7); count > 0; --count)
            AddNode(dice.Fork());
        Select(dice.Fork());
    }

    RandomScene made;

private:
    Scene& scene() { return *made.scene; }

    /// Whether this part of the scene has the kind.
    bool May(Dice& from, const char* kind, float chance) { return from.Chance(chance) && kinds.Allow(kind); }

    void ChooseOptions(Dice from);
    void AddNode(Dice from);
    void Select(Dice from);

    Node* ChooseParent(Dice from);
    void Stand(Node& node, Dice from);
    /// Leaves the node where it is, but what moves it answers its whole matrix at once, as figures do.
    void MoveAsWhole(Node& node, ClassId kind, Dice from);
    void Aim(Node& node, Dice from);
    HostObject* MakeCurve(Dice from);
    const Node* ChooseOriginal(Dice from);
    HostObject* MakePatches(Dice from);
    HostObject* MakeGeometry(Node& node, Dice from);
    /// Gives the mesh a name that goes with that of another one.
    void JoinForms(Node& node, const std::string& number, Dice from);
    Modifier* MakeModifier(const Node& node, const Mesh& mesh, Dice from);
    /// An even wave moves all points alike.
    Modifier* MakeWave(Dice from, float unevenness);
    Modifier* MakeMorpher(const Mesh& mesh, Dice from);
    Modifier* MakeSkin(const Node& node, const Mesh& mesh, Dice from);
    Modifier* MakePhysique(const Node& node, const Mesh& mesh, Dice from);
    std::vector<Node*> ChooseBones(const Node& bound, Dice& from);

    /// Whether the file has a sample for each frame that is compared.
    bool IsSampledClosely()
    {
        return made.options.samplingStepForKeyFrames == 1 && scene().frameRate % 30 == 0;
    }
    Course MakeCourse(Dice& from);
    /// Ascending, from before the range until behind it.
    std::vector<TimeValue> MakeTimes(Dice& from);
    template <typename Value, typename Tangent, typename Draw>
    Controller* MakeKeys(Dice from, Draw draw, float reach);
    Controller* MakeRotationKeys(Dice from);

    Dice dice;
    SceneKinds& kinds;
    RandomSurfaces surfaces;
    int firstFrame = 0;
    int lastFrame = 0;
    std::vector<Node*> nodes; ///< null for those that are left out
    Node* body = nullptr;     ///< what all others of a character hang on
};

void SceneMaker::ChooseOptions(Dice from)
{
    ExportOptions& options = made.options;
    const int longStep = from.Number(2, 7);
    const int step = May(from, "sampling steps", 0.4f) ? longStep : 1;
    options.samplingStepForDeformables = step;
    options.samplingStepForKeyFrames = step;
    options.samplingStepForBlendShapes = step;
    options.reduceRedondantBlendShapesKeys = false;

    if (May(from, "level", 0.2f))
        options.SetMode(ExportMode::Level);
    // Where an option is negated, the kind names the rarer state. If all kinds are refused, the
    // scene still exports its animation, with convertToSkin and saveBipedGeom set.
    options.exportAnimation = !May(from, "without animation", 0.1f);
    options.ignore1KeyAnimation = !May(from, "single keys", 0.3f);
    options.groupToPlace = May(from, "groups as places", 0.3f);
    options.forceSkinToMorph = May(from, "skins as morphs", 0.3f);
    options.convertToSkin = !May(from, "figures as morphs", 0.3f);
    options.ExportBlendShapes = May(from, "blend shapes", 0.4f);
    options.ExportBlendShapeAnims = May(from, "animated blend shapes", 0.4f);
    options.IncludeBlendShapesInMorphController = !May(from, "morphs without blend shapes", 0.3f);
    options.forceAllUVs = May(from, "all coordinates", 0.3f);
    options.shellMaterialExportBoth = May(from, "both parts of shells", 0.3f);
    options.unitIsMeter = May(from, "metres", 0.2f);
    if (May(from, "reduced keys", 0.2f)) {
        options.reduceRedondantKeys = true;
        options.reduceKeysThreshold = 0.001f;
    }
    if (May(from, "reduced weights", 0.2f)) {
        options.reduceRedondantBlendShapesKeys = true;
        options.reduceBlendShapesKeysThreshold = 0.001f;
    }
    options.DASIMesh = May(from, "shared meshes", 0.2f);
    options.DASIAnimation = May(from, "shared animations", 0.2f);
    if (May(from, "characters", 0.15f)) {
        // Comes after the mode for levels and replaces it when both are drawn. Several animations
        // need exportAnimation, which is settled above.
        options.SetMode(ExportMode::Character);
        made.playsInTurn = options.exportAnimation && May(from, "several animations", 0.5f);
    }
    options.splitMesh = May(from, "meshes cut by their layers", 0.25f);
    options.DASIMaterial = May(from, "shared materials", 0.2f);
    options.LOD = May(from, "levels of detail", 0.25f);
    options.alignAnimOnZ = May(from, "reset orientations", 0.3f);
    options.splinesAsDummies = May(from, "splines as dummies", 0.2f);
    options.DASITexture = May(from, "shared textures", 0.2f);
    options.hideHelpers = May(from, "hidden helpers", 0.2f);
    options.deactivateMeshChannels = May(from, "channels that are off", 0.2f);
    options.saveBipedGeom = !May(from, "figures without geometry", 0.2f);
    options.compressionLevel = May(from, "compressed files", 0.2f) ? 9 : 0;
}

void SceneMaker::Select(Dice from)
{
    made.onlySelected = May(from, "selected nodes only", 0.2f) && !made.options.exportAsCharacter;
    for (Node* node : nodes) {
        // Drawn for null entries too, so that a node left out doesn't change the selection of the
        // others.
        const bool isLeftOut = from.Chance(0.3f);
        if (node)
            node->selected = !isLeftOut;
    }
    if (made.hasGesture)
        body->selected = false; // else what is left out isn't part of the character either
}

Node* SceneMaker::ChooseParent(Dice from)
{
    if (nodes.empty())
        return nullptr;
    const bool isTop = from.Chance(0.3f);
    Node* parent = nodes[static_cast<std::size_t>(from.Number(0, static_cast<int>(nodes.size()) - 1))];
    // Left out, a camera or light, or without object: such a choice falls back to the body, which
    // is null outside characters. In a character, nodes without object are refused whatever the
    // kinds allow.
    if (isTop || !parent || (IsCameraOrLight(*parent) && !kinds.Allow("things on cameras and lights")) ||
        (!parent->object && (body || !kinds.Allow("things on nodes without object"))))
        return body;
    return parent;
}

void SceneMaker::AddNode(Dice from)
{
    const std::string number = std::to_string(nodes.size() + 1);
    // The first node of a character that isn't left out becomes its body. It draws from the share
    // of the meshes below.
    const bool isBody = made.options.exportAsCharacter && !body;
    const float kind = from.Between(0, isBody ? 0.6f : 1);
    const bool isPart = made.playsInTurn; // an animation alone moves the parts of a body
    Dice object = from.Fork();
    Node* parent = ChooseParent(from.Fork());
    // A refused node still takes its place as null. The next one therefore keeps its number, and
    // the choices by index among the nodes stay as they were: if node 2 is refused, a mesh after
    // it is still Mesh 3.
    if (!kinds.Allow("node " + number)) {
        nodes.push_back(nullptr);
        return;
    }

    Node* node = scene().AddNode("Dummy " + number, nullptr, parent);
    Stand(*node, from.Fork());
    if (isBody && isPart && !node->transform->ScaleController() && May(from, "gestures", 0.5f)) {
        MoveAsWhole(*node, BipedSlaveControllerClass, from.Fork());
        made.hasGesture = true;
    }
    // The number picks the sort: 0.6 for meshes, 0.1 for cameras, 0.07 for lights, 0.015 each for
    // curves and nodes without object, the rest for dummies. A refused sort falls through to the
    // next test that allows it, so 0.65 without cameras can give a light.
    if (kind < 0.6f) {
        node->name = "Mesh " + number;
        if (May(object, "materials", 0.7f))
            node->material = surfaces.MakeMaterial(object.Fork());
        node->object = MakeGeometry(*node, object);
        if (made.options.splitMesh)
            node->material = surfaces.LayeredMaterial();
        if (made.options.LOD)
            JoinForms(*node, number, from.Fork());
    } else if (kind < 0.7f && !isPart && kinds.Allow("cameras")) {
        node->name = "Camera " + number;
        node->object = scene().Make<CameraObject>(CameraState());
        Aim(*node, object);
    } else if (kind < 0.77f && !isPart && kinds.Allow("lights")) {
        node->name = "Light " + number;
        const auto type = static_cast<LightType>(object.Number(0, 2));
        node->object = scene().Make<LightObject>(LightState{.type = type});
        if (type != LightType::Omni)
            Aim(*node, object);
    } else if (kind < 0.785f && !isPart && kinds.Allow("curves")) {
        node->name = "Curve " + number;
        node->object = MakeCurve(object);
    } else if (kind < 0.8f && kinds.Allow("nodes without object")) {
        node->name = "Nothing " + number;
    } else {
        node->object = scene().Make<ParametricObject>(HelperSuperClass, DummyObjectClass, "Dummy");
        node->groupHead = kind < 0.9f && kinds.Allow("groups");
    }
    // Added at the end, so that the node can't become its own parent, original, bone or full form,
    // which are all picked from this list.
    nodes.push_back(node);
    if (isBody)
        body = node;
}

/// Some cameras and lights look at a target, which hangs on something else. Others look at that thing, or at
/// its own target.
void SceneMaker::Aim(Node& node, Dice from)
{
    if (!May(from, "targets", 0.4f))
        return;
    Node* const seen = ChooseParent(from.Fork());
    Dice place = from.Fork();
    const Point3 eye = from.Point(10);
    // A place goes in straight lines from sample to sample, and its group's head in arcs.
    const bool bends = seen && seen->groupHead && made.options.groupToPlace && !IsSampledClosely();
    if (seen && !bends && May(from, "things that are looked at", 0.4f)) {
        node.target = seen->target ? seen->target : seen;
    } else {
        // The target isn't added to nodes: no later node hangs on it, and Select leaves it alone.
        node.target = scene().AddNode(
            node.name + ".Target",
            scene().Make<ParametricObject>(GeometrySuperClass, TargetObjectClass, "Target"), seen);
        Stand(*node.target, place);
    }
    LookAtTarget(scene(), &node, eye);
}

Course SceneMaker::MakeCourse(Dice& from)
{
    const int start = from.Number(std::min(firstFrame, 0), lastFrame);
    const int end = start + from.Number(1, 20);
    const float speed = from.Between(0.5f, 3);
    // Half of the courses last from frame -100 to 1000 and so never rest within the range, which
    // lies between -20 and 50.
    if (from.Chance(0.5f))
        return {Frame(-100), Frame(1000), speed};
    // A refused early start is moved into the range: with the range from 10 on, a course from 4 to
    // 12 becomes one from 10 to 22.
    if (start < firstFrame && !kinds.Allow("moves before the range"))
        return {Frame(firstFrame), Frame(end + firstFrame), speed};
    return {Frame(start), Frame(end), speed};
}

std::vector<TimeValue> SceneMaker::MakeTimes(Dice& from)
{
    std::vector<TimeValue> times;
    int frame = from.Number(firstFrame - 5, lastFrame);
    for (int count = from.Number(1, 5); count > 0; --count) {
        times.push_back(Frame(frame));
        // The next key is at least one frame on, so no two share a time. With a start at -3 and
        // steps of 4 and 12 the keys lie at -3, 1 and 13.
        frame += from.Number(1, 12);
    }
    return times;
}

// Fills the lists of all three key families and uses one, so the numbers drawn per key don't
// depend on the family. The caller's draw gives the values; reach limits how far a tangent climbs.
template <typename Value, typename Tangent, typename Draw>
Controller* SceneMaker::MakeKeys(Dice from, Draw draw, float reach)
{
    std::vector<LinearKey<Value>> linear;
    std::vector<BezierKey<Value, Tangent>> bezier;
    std::vector<TcbKey<Value>> tcb;
    const int family = from.Number(0, 2);
    for (const TimeValue time : MakeTimes(from)) {
        const Value value = draw(from);
        linear.push_back({time, value});
        const auto in = static_cast<TangentType>(from.Number(0, 5));
        const auto out = static_cast<TangentType>(from.Number(0, 5));
        // Slopes are per tick: a reach of 10 allows a change of up to 10 in 20 frames, up or down.
        const float slope = from.Between(-reach, reach) / static_cast<float>(Frame(20));
        Tangent tangent{};
        if constexpr (std::is_same_v<Tangent, Point3>)
            tangent = {slope, slope, slope};
        else
            tangent = slope;
        bezier.push_back({time, BezierKeyFlags(in, out), value, tangent, tangent * -1.0f});
        const float tension = from.Between(-1, 1);
        const float continuity = from.Between(-1, 1);
        // One side of the key gets this ease and the other what is missing to 0.5, so two
        // neighbours together take at most 1, the whole way between them.
        const float ease = from.Between(0, 0.5f);
        tcb.push_back({time, value, tension, continuity, from.Between(-1, 1), ease, 0.5f - ease});
    }
    if (family == 0)
        return scene().Make<KeyedController>(linear);
    if (family == 1)
        return scene().Make<KeyedController>(bezier);
    return scene().Make<KeyedController>(tcb);
}

Controller* SceneMaker::MakeRotationKeys(Dice from)
{
    std::vector<LinearKey<Quat>> linear;
    std::vector<TcbKey<AngleAxis>> tcb;
    const int family = from.Number(0, 2);
    for (const TimeValue time : MakeTimes(from)) {
        linear.push_back({time, from.Turn()});
        const Point3 axis = from.Direction();
        const float angle = from.Between(-3, 3);
        tcb.push_back({time, AngleAxis{angle, axis}, from.Between(-1, 1), from.Between(-1, 1)});
    }
    const bool swings = May(from, "swings", 0.2f);
    const bool turnsFar = !swings && May(from, "turns beyond half a turn", 0.2f);
    for (std::size_t i = 1; i < tcb.size(); ++i) {
        AngleAxis& turn = tcb[i].value;
        // A turn of this family starts from the key before it, so the negated angle goes back:
        // angles of 2, -2, 2 swing to and fro on the axis of the first key.
        if (swings)
            turn = {-tcb[i - 1].value.angle, tcb[i - 1].value.axis};
        // Whole frames between the keys. The angle is at most 3, so four times as much is 12
        // radians, and over five frames or more that is at most 2.4 a frame on average, less than
        // half a turn.
        const auto frames = static_cast<float>((tcb[i].time - tcb[i - 1].time) / Frame(1));
        if (turnsFar && frames > 4) // else each picture shows another side
            turn.angle *= 4;
    }
    if (family == 0)
        return scene().Make<KeyedController>(linear);
    if (family == 1)
        return scene().Make<KeyedController>(SmoothRotationClass, linear);
    return scene().Make<KeyedController>(tcb);
}

/// Gives the node its place and what moves it.
void SceneMaker::Stand(Node& node, Dice from)
{
    TransformController& transform = *Place(scene(), &node, from.Point(10));
    transform.rotation = from.Turn();
    const float size = from.Between(0.5f, 2);
    if (May(from, "scales", 0.4f))
        transform.scale.factors = {size, size, size};
    const Point3 factors = Point3{1.5f, 1.5f, 1.5f} + from.Point(1);
    // False once the node is stretched unevenly or mirrored. Scale keys are then left out, and
    // rotation keys and sampled controllers need a further kind.
    bool isPlain = true;
    if (May(from, "uneven scales", 0.2f)) {
        transform.scale.factors = factors;
        const bool isReset = made.options.alignAnimOnZ && made.options.exportAsCharacter;
        if (May(from, "slanted scales", 0.3f) &&
            (!isReset || kinds.Allow("slanted scales and a reset orientation")))
            transform.scale.orientation = from.Turn();
        isPlain = false;
    }
    if (May(from, "mirrors", 0.1f)) {
        transform.scale.factors.x *= -1;
        isPlain = false;
    }

    Dice positions = from.Fork();
    Dice rotations = from.Fork();
    Dice scales = from.Fork();
    Dice sampled = from.Fork();
    if (May(positions, "position keys", 0.4f))
        transform.positionController = MakeKeys<Point3, Point3>(
            positions.Fork(), [](Dice& d) { return d.Point(10); }, 10);
    if (May(rotations, "rotation keys", 0.4f) &&
        (isPlain || kinds.Allow("rotation keys of what is stretched or mirrored")))
        transform.rotationController = MakeRotationKeys(rotations.Fork());
    if (isPlain && May(scales, "scale keys", 0.2f)) {
        const bool isSlanted = May(scales, "slanted scale keys", 0.2f);
        const bool vanishes = May(scales, "things that vanish", 0.3f);
        // Lights below have no scale, and so a sudden one to make up for the other.
        const bool turnsOver = May(scales, "scale keys that mirror", 0.1f) && IsSampledClosely();
        transform.scaleController = MakeKeys<ScaleValue, Point3>(
            scales.Fork(),
            [=](Dice& d) {
                float factor = d.Between(0.8f, 2);
                // Drawn even when neither applies. About half the keys get the odd factor: 0 if
                // the node vanishes, which goes before a mirror, else the negative one. Three
                // negative factors mirror as a single one does.
                const bool isOther = d.Chance(0.5f);
                if (isOther && (vanishes || turnsOver))
                    factor = vanishes ? 0 : -factor;
                return isSlanted ? ScaleValue{{factor, 1, 1}, d.Turn()}
                                 : ScaleValue{{factor, factor, factor}};
            },
            0.1f);
    }

    Dice whole = from.Fork();
    if (!transform.scaleController && May(whole, "whole transforms", 0.1f)) {
        const bool isFigure = whole.Chance(0.5f);
        // The reference transform still names the inner controller, which the new one asks at each
        // call, so controllers set on it below move the node as well.
        MoveAsWhole(node, isFigure ? BipedSlaveControllerClass : FunctionControllerClass, whole);
    }

    const bool isSampled = May(sampled, "sampled controllers", 0.3f);
    if (!isSampled || (!isPlain && !kinds.Allow("sampled controllers of what is stretched or mirrored")))
        return;
    auto* function = scene().Make<FunctionController>();
    const Course course = MakeCourse(sampled);
    // The functions hold copies of what they need, since they are asked after this call and the
    // SceneMaker have ended.
    function->validity = [course](TimeValue t) { return course.ValidityAt(t); };
    const Point3 axis = sampled.Direction();
    if (sampled.Chance(0.5f)) {
        Point3 leap;
        if (May(sampled, "cuts", 0.4f)) {
            leap = sampled.Point(20);
            // A resting course is valid without end in one direction, but not across the leap:
            // before the cut the interval ends at cut - 1, and from the cut on it starts there.
            function->validity = [course, cut = made.cut](TimeValue t) {
                const Interval forever = Interval::Forever();
                return course.ValidityAt(t).Intersect(t < cut ? Interval{forever.start, cut - 1}
                                                              : Interval{cut, forever.end});
            };
        }
        function->position = [=, cut = made.cut, base = transform.position](TimeValue t) {
            return base + axis * (5 * std::sin(course.At(t))) + (t < cut ? Point3{} : leap);
        };
        transform.positionController = function;
    } else {
        function->rotation = [course, axis](TimeValue t) { return Quat::FromAngleAxis(course.At(t), axis); };
        transform.rotationController = function;
    }
}

void SceneMaker::MoveAsWhole(Node& node, ClassId kind, Dice from)
{
    const Controller* own = node.transform;
    // Whatever its parent does. Samples that are further apart don't make up for that.
    const bool isFree = from.Chance(0.3f) && IsSampledClosely();
    auto* whole = scene().Make<FunctionController>(kind);
    // With isFree the old controller gets the identity as its parent, so its own matrix is taken
    // for the place in the world.
    whole->transform = [own, isFree](TimeValue t, const Matrix3& parent) {
        return own->TransformAt(t, isFree ? Matrix3() : parent);
    };
    whole->validity = [own](TimeValue t) { return own->ValidityAt(t); };
    node.transform = whole;
}

HostObject* SceneMaker::MakeCurve(Dice from)
{
    Spline3D spline;
    for (int count = from.Number(2, 5); count > 0; --count)
        spline.knots.push_back({from.Point(5), from.Point(2), from.Point(2), from.Chance(0.5f)});
    spline.closed = from.Chance(0.3f);
    return scene().Make<SplineShapeObject>(BezierShape{{spline}});
}

/// For a node that is to be an instance; null for all others.
const Node* SceneMaker::ChooseOriginal(Dice from)
{
    const bool isInstance = from.Chance(0.25f);
    // One number picks the node; the remainder guards the upper bound, where 3.0 among three nodes
    // would point behind the end and becomes 0.
    const float place = from.Between(0, static_cast<float>(nodes.size()));
    const Node* original = nodes.empty() ? nullptr : nodes[static_cast<std::size_t>(place) % nodes.size()];
    // A simpler form in its place has vertices made for its own node alone, so it can't serve as
    // original.
    if (!isInstance || !original || !original->object || made.formsInPlace.contains(original) ||
        original->object->SuperClass() == HelperSuperClass || IsCameraOrLight(*original) ||
        !kinds.Allow("instances"))
        return nullptr;
    const bool hasBones = Max2Zko::CountModifiers(*original, SkinClass) > 0 ||
                          Max2Zko::CountModifiers(*original, PhysiqueClass) > 0;
    return !hasBones || kinds.Allow("instances of what bones move") ? original : nullptr;
}

HostObject* SceneMaker::MakePatches(Dice from)
{
    PatchMesh patches;
    const int count = from.Number(1, 3);
    for (int i = 0; i < count; ++i) {
        Patch& patch = patches.patches.emplace_back();
        // No patch shares points with another. The interiors of all lie behind the edge vectors of
        // all: with two patches the second has vertices 4 to 7, vectors 8 to 15 and interiors 20
        // to 23 of 24.
        std::iota(patch.vertices.begin(), patch.vertices.end(), 4 * i);
        std::iota(patch.vectors.begin(), patch.vectors.end(), 8 * i);
        std::iota(patch.interiors.begin(), patch.interiors.end(), 8 * count + 4 * i);
    }
    for (int i = 0; i < 4 * count; ++i)
        patches.vertices.push_back(from.Point(4));
    for (int i = 0; i < 12 * count; ++i)
        patches.vectors.push_back(from.Point(4));
    patches.BuildEdges();
    surfaces.Paint(patches, from.Fork());
    auto* object = scene().Make<PatchObject>(std::move(patches));
    if (!kinds.Allow("waves"))
        return object;
    return scene().Make<DerivedObject>(object, std::vector<Modifier*>{MakeWave(from.Fork(), 0.1f)});
}

HostObject* SceneMaker::MakeGeometry(Node& node, Dice from)
{
    const Point3 low = Point3{-3, -3, -3} + from.Point(2);
    Mesh mesh = from.Chance(0.5f) ? MakeBox(low, Point3{3, 3, 3} + from.Point(2))
                                  : MakeSheet(from.Number(1, 4), from.Number(1, 3), 8, 5);
    Dice pivot = from.Fork();
    if (May(pivot, "pivots", 0.4f)) {
        node.offsetPosition = pivot.Point(4);
        node.offsetRotation = pivot.Turn();
        node.offsetScale = {Point3{1.5f, 1.5f, 1.5f} + pivot.Point(1), pivot.Turn()};
        if (May(pivot, "mirroring pivots", 0.2f))
            node.offsetScale.factors.x *= -1;
    }

    // An instance takes the original's object and drops the mesh drawn above. Its pivot may differ
    // unless that kind is refused; then the original's pivot is copied.
    if (const Node* original = ChooseOriginal(from.Fork())) {
        if (!kinds.Allow("instances with pivots of their own")) {
            node.offsetPosition = original->offsetPosition;
            node.offsetRotation = original->offsetRotation;
            node.offsetScale = original->offsetScale;
        }
        node.userProperties = original->userProperties;
        return original->object;
    }

    if (May(from, "patches", 0.15f))
        return MakePatches(from.Fork());

    surfaces.Paint(mesh, node, from.Fork());
    Dice looks = from.Fork();
    if (May(looks, "smoothing groups", 0.5f)) {
        // The groups are bits: 0 means none, 1 and 2 one of two groups, and 3 both.
        for (Face& face : mesh.faces)
            face.smoothingGroups = static_cast<std::uint32_t>(looks.Number(0, 3));
    }
    if (May(looks, "normals set by hand", 0.2f)) {
        for (int face = 0; face < mesh.FaceCount(); face += 2)
            mesh.normalSpec.Specify(face, looks.Number(0, 2), looks.Direction());
    }

    // In the order of the materials, as the pieces will have them.
    const int materials = looks.Number(1, 3);
    // Integer division gives ascending, nearly equal runs: with 3 materials and 12 faces, faces 0
    // to 3 get 0, 4 to 7 get 1 and 8 to 11 get 2.
    for (int face = 0; made.options.splitMesh && face < mesh.FaceCount(); ++face)
        mesh.faces[static_cast<std::size_t>(face)].materialId = materials * face / mesh.FaceCount();

    // From the top down.
    std::vector<Modifier*> modifiers;
    Dice top = from.Fork();
    // Stands on top because it adds vertices: the modifiers below are made for the vertices that
    // mesh has now.
    if (May(top, "refined meshes", 0.1f))
        modifiers.push_back(scene().Make<Refiner>());
    if (May(top, "modifiers that are off", 0.1f)) {
        modifiers.push_back(MakeModifier(node, mesh, top.Fork()));
        if (modifiers.back())
            modifiers.back()->SetFlags(ModifierFlags::Disabled);
    }
    Modifier* lowest = MakeModifier(node, mesh, from.Fork());
    const bool hasBones = lowest && (lowest->Class() == SkinClass || lowest->Class() == PhysiqueClass);
    // Files have no place for what else moves a skin, nor for what moves a mesh before its blend shapes do.
    if (!hasBones && May(top, "several modifiers", 0.2f)) {
        // With blend shapes, what is added here has to be a wave, and one with unevenness 0, which
        // shifts the whole mesh alike.
        const bool isWave = top.Chance(0.5f) || made.options.HasBlendShapes();
        modifiers.push_back(isWave ? MakeWave(top.Fork(), 0) : MakeMorpher(mesh, top.Fork()));
    }
    modifiers.push_back(lowest);
    std::erase(modifiers, nullptr);
    auto* object = scene().Make<TriObject>(std::move(mesh));
    if (modifiers.empty())
        return object;
    return scene().Make<DerivedObject>(object, modifiers);
}

void SceneMaker::JoinForms(Node& node, const std::string& number, Dice from)
{
    std::vector<const Node*> fullForms;
    std::copy_if(nodes.begin(), nodes.end(), std::back_inserter(fullForms), [](const Node* other) {
        return other && other->name.starts_with("Mesh") && other->name.find("_LOD") == std::string::npos;
    });
    const float kind = from.Between(0, 1);
    if (fullForms.empty() || kind < 0.2f)
        return;
    const int last = static_cast<int>(fullForms.size()) - 1;
    const Node* full = fullForms[static_cast<std::size_t>(from.Number(0, last))];
    if (kind < 0.5f && kinds.Allow("names that hold others")) {
        // Mesh 1 and number 3 give Mesh 13, a name that begins with another one but is no level of
        // it.
        node.name = full->name + number;
        return;
    }
    node.name = full->name + "_LOD" + number;
    const Evaluated<TriObject> shape = Max2Zko::EvalTriObject(*full, 0);
    const Matrix3 there = full->NodeMatrix(0);
    const Matrix3 here = node.NodeMatrix(0);
    // Leads from the full form's object space to the world at time 0 and back into this node's, so
    // that the copied vertices lie in the same place although the nodes stand elsewhere.
    const Matrix3 change =
        Max2Zko::ObjectOffsetMatrix(*full) * there * (Max2Zko::ObjectOffsetMatrix(node) * here).Inverse();
    // A determinant of 0 or less means flattened or mirrored; the node then keeps the mesh it has,
    // under the joined name.
    const bool isMirrored = there.Determinant() * here.Determinant() <= 0 || change.Determinant() <= 0;
    // Files may have the full form without its shapes.
    const bool hasShapes = Max2Zko::CountModifiers(*full, MorpherClass) > 0;
    if (!May(from, "simpler forms in their places", 0.5f) || !shape || isMirrored || hasShapes)
        return;
    Mesh mesh = shape->mesh;
    for (Point3& vertex : mesh.vertices)
        vertex = vertex * change;
    node.object = scene().Make<TriObject>(std::move(mesh));
    made.formsInPlace.insert(&node);
}

/// Null when the mesh shall have none.
Modifier* SceneMaker::MakeModifier(const Node& node, const Mesh& mesh, Dice from)
{
    // From 0.6 on there is no modifier. Below that a refused sort goes on to the next one: 0.1
    // without waves becomes a morpher if those are allowed.
    const float kind = from.Between(0, 1);
    if (kind < 0.2f && kinds.Allow("waves"))
        return MakeWave(from.Fork(), 0.1f);
    if (kind < 0.4f && kinds.Allow("morphers"))
        return MakeMorpher(mesh, from.Fork());
    if (kind < 0.5f && kinds.Allow("skins"))
        return MakeSkin(node, mesh, from.Fork());
    if (kind < 0.6f && kinds.Allow("figures"))
        return MakePhysique(node, mesh, from.Fork());
    return nullptr;
}

Modifier* SceneMaker::MakeWave(Dice from, float unevenness)
{
    const Course course = MakeCourse(from);
    const Point3 way = from.Point(3);
    return scene().Make<PointDeformer>(
        [course, way, unevenness](const Point3& point, TimeValue t) {
            // Unevenness lets the speed grow with x: at 0.1 a point with x 5 runs 1.5 times as
            // fast, while 0 gives all points the same shift.
            return point + way * std::sin(course.At(t) * (1 + unevenness * point.x));
        },
        [course](TimeValue t) { return course.ValidityAt(t); });
}

Modifier* SceneMaker::MakeMorpher(const Mesh& mesh, Dice from)
{
    auto* morpher = scene().Make<Morpher>();
    for (int number = 1; number <= 3; ++number) {
        Dice shape = from.Fork();
        MorphChannel& channel = morpher->MakeChannel(number);
        channel.name = "Shape " + std::to_string(number);
        const Point3 side = shape.Direction();
        const Point3 way = shape.Point(3);
        // Moves the points on one side of a plane through the origin and leaves the others, so the
        // target always has as many points as the mesh.
        const auto moved = [&](float amount) {
            std::vector<Point3> points = mesh.vertices;
            for (Point3& point : points)
                if (DotProduct(point, side) > 0)
                    point += way * amount;
            return points;
        };
        channel.target = moved(1);
        if (May(shape, "progressive shapes", 0.3f)) {
            // The first target is reached at weight 30, the next, half the way in the opposite
            // direction, at 60, and twice the way at 100.
            channel.mainWeight = 30;
            channel.progressive = {{60, moved(-0.5f)}, {100, moved(2)}};
        }
        channel.weight = shape.Chance(0.5f) ? 0 : shape.Between(0, 100);
        const float motion = shape.Between(0, 1);
        if (motion < 0.3f && kinds.Allow("weight keys")) {
            channel.weightController = MakeKeys<float, float>(
                shape.Fork(), [](Dice& d) { return d.Between(0, 100); }, 50);
        } else if (motion < 0.5f && kinds.Allow("sampled weights")) {
            auto* function = scene().Make<FunctionController>();
            const Course course = MakeCourse(shape);
            function->number = [course](TimeValue t) { return 50 + 50 * std::sin(course.At(t)); };
            function->validity = [course](TimeValue t) { return course.ValidityAt(t); };
            channel.weightController = function;
        }
    }
    return morpher;
}

// Draws for null nodes too, so that a node left out doesn't change the choice among the others.
// The bound node isn't in the list yet and can't be its own bone. An empty result means that the
// caller makes no modifier.
std::vector<Node*> SceneMaker::ChooseBones(const Node& bound, Dice& from)
{
    std::vector<Node*> chosen;
    // What has vanished at time 0 tells nobody how it is bound.
    if (HasVanished(bound.NodeMatrix(0)))
        return chosen;
    for (Node* node : nodes) {
        const bool isBone = from.Chance(0.6f);
        if (isBone && node && node->object && !HasVanished(node->NodeMatrix(0)) &&
            !IsCameraOrLight(*node)) // these have no scale in the engine
            chosen.push_back(node);
    }
    return chosen;
}

Modifier* SceneMaker::MakeSkin(const Node& node, const Mesh& mesh, Dice from)
{
    const std::vector<Node*> bones = ChooseBones(node, from);
    if (bones.empty())
        return nullptr;
    auto* skin = scene().Make<Skin>();
    skin->bones = bones;
    std::vector<std::vector<BoneInfluence>> vertices;
    for (int i = 0; i < mesh.VertexCount(); ++i) {
        const float weight = from.Between(0.02f, 0.98f); // the engine leaves out less than a hundredth
        const int last = static_cast<int>(bones.size()) - 1;
        const int first = from.Number(0, last);
        // The two weights add up to 1. Both numbers can name the same bone, as they must when
        // there is one: 0.3 and 0.7 then both go to it.
        vertices.push_back({{first, weight}, {from.Number(0, last), 1 - weight}});
    }
    skin->Bind(&node, vertices);
    return skin;
}

Modifier* SceneMaker::MakePhysique(const Node& node, const Mesh& mesh, Dice from)
{
    const std::vector<Node*> bones = ChooseBones(node, from);
    if (bones.empty())
        return nullptr;
    auto* physique = scene().Make<Physique>();
    std::vector<PhysiqueBinding> vertices;
    for (int i = 0; i < mesh.VertexCount(); ++i) {
        const auto last = static_cast<int>(bones.size()) - 1;
        Node* first = bones[static_cast<std::size_t>(from.Number(0, last))];
        Node* second = bones[static_cast<std::size_t>(from.Number(0, last))];
        const float weight = from.Between(0.1f, 1);
        // These weights needn't add up to 1, as in 0.8 and 0.4, and they name the nodes themselves
        // instead of indices.
        vertices.push_back({{{first, weight}, {second, from.Between(0.1f, 1)}}});
    }
    physique->Bind(&node, vertices);
    return physique;
}

} // namespace

RandomScene MakeRandomScene(std::uint32_t seed, SceneKinds& kinds)
{
    // The maker lives until the end of this statement, long enough to move the result out. The
    // scene is held by pointer and stays where it is, so pointers into it remain valid.
    return std::move(SceneMaker(seed, kinds).made);
}

bool IsCameraOrLight(const Node& node)
{
    return node.object &&
           (node.object->SuperClass() == CameraSuperClass || node.object->SuperClass() == LightSuperClass);
}
