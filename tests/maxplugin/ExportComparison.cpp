/*
 * Exports a random scene, loads the file and returns a text that lists where the engine's scene
 * departs from the host's. Compare drives it all: it checks surfaces and parents once, then moves
 * the animation through its range and compares the corners of each node at each chosen frame.
 * CornersInHost and CornersInEngine have to list their points in the same order, since they are
 * compared index by index. How far they may be apart is worked out by Tolerance from the sampling
 * step and the node's own motion. Members such as random, entities and characterTurn belong to the
 * scene last compared.
 */
#include "tests/maxplugin/ExportComparison.h"

#include "animation/QXAnimation.h"
#include "entities/characters/RQXBodyPart.h"
#include "entities/characters/RQXCharacter.h"
#include "entities/curves/RQXCurve.h"
#include "entities/curves/RQXCurvePoint.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "mathlib/math/JxMatrixDecompose.h"
#include "mathlib/math/JxTransform.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/PlaceInFile.h"
#include "maxplugin/ViewRotation.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostModifiers.h"
#include "tests/maxplugin/RandomSurfaces.h"
#include "tests/maxplugin/SurfaceComparison.h"
#include "tests/support/FakeRenderContext.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

namespace {
// Visits a node before its children and leaves out the node it starts from. The visitor is copied
// at each level, so whatever it gathers has to be held by reference.
template <typename Visit>
void VisitNodes(const Node& node, Visit visit)
{
    for (int i = 0; i < node.ChildCount(); ++i) {
        visit(*node.Child(i));
        VisitNodes(*node.Child(i), visit);
    }
}

/// Of each patch. Those of all patches come last, and the engine places them by the others.
constexpr int InnerVectors = 4;

/// Takes back what is changed in the host's scene meanwhile.
struct HeldChanges
{
    // Begins to record changes, and takes them back at the end of the scope. CornersInHost relies
    // on this, as it may alter weights just to evaluate a shape.
    HeldChanges() { theHold.SuperBegin(); }
    ~HeldChanges() { theHold.SuperCancel(); }
};

/// Gives the shapes the weights that they have at time 0.
void StopShapes(const Node& node, TimeValue t)
{
    // Without a morpher the pointer is null and the loop ends before its first pass. Channels are
    // counted from 1.
    auto* morpher = static_cast<Morpher*>(Max2Zko::FindWorkingModifier(node, MorpherClass).modifier);
    for (int number = 1; morpher && number <= Morpher::ChannelCount; ++number)
        morpher->SetWeight(number, t, morpher->WeightAt(number, 0));
}

} // namespace

// Gives the place and the tips of the three axes as points, so that a wrong turn shows up as a
// distance like a wrong place. The scale applies to the place alone: with 0.5, a node at {10, 0,
// 0} has its x tip at {6, 0, 0}.
static ExportComparison::Corners PlaceAndAxes(const JxMat4& matrix, float scale)
{
    const JxVec3 place = matrix.GetRow(3) * scale;
    return {{place, {}},
            {place + matrix.GetRow(0), {}},
            {place + matrix.GetRow(1), {}},
            {place + matrix.GetRow(2), {}}};
}

static float SizeOf(const Node& node, int frame)
{
    // The determinant is the change in volume, and its cube root the mean change in length: a
    // scale of 2 along all axes gives 8 and thus 2. A mirrored node counts with its positive size,
    // and a vanished one has 0.
    return std::cbrt(std::abs(node.NodeMatrix(Frame(frame)).Determinant()));
}

// Looks at what is above the node and not at the node itself, which callers test on their own. The
// node can't be the root, since its parent is used at once.
static bool IsBelowVanished(const Node& node, int frame)
{
    const Node& parent = *node.Parent();
    return HasVanished(parent.NodeMatrix(Frame(frame))) ||
           (!parent.IsRoot() && IsBelowVanished(parent, frame));
}

/// A camera or light that is lost with what has vanished has no axes for others to stand in.
static bool IsOnLostView(const Node& node, int frame)
{
    // Asking IsBelowVanished about the node includes its parent, so this also holds for a view
    // that has vanished itself.
    const Node& parent = *node.Parent();
    return !parent.IsRoot() &&
           ((IsCameraOrLight(parent) && IsBelowVanished(node, frame)) || IsOnLostView(parent, frame));
}

static bool HasModifier(const Node& node, ClassId modifier)
{
    return Max2Zko::FindWorkingModifier(node, modifier).modifier;
}

static bool HasBones(const Node& node)
{
    return HasModifier(node, SkinClass) || HasModifier(node, PhysiqueClass);
}

/// Whether the file has no more of the node than its place.
static bool IsDummy(const Node& node, const ExportOptions& options)
{
    // Shapes are decided by their own option before anything else is looked at. After that,
    // helpers are dummies whatever the options say, and parts of a figure are dummies if their
    // geometry isn't saved.
    if (node.object->SuperClass() == ShapeSuperClass)
        return options.splinesAsDummies;
    const bool isFigure = node.transform->Class() == BipedSlaveControllerClass;
    return node.object->SuperClass() == HelperSuperClass || (isFigure && !options.saveBipedGeom);
}

// Goes as far as the shorter list reaches and gives 0 for an empty one. Where the number of points
// matters, it has to be compared separately, as CompareNode does beforehand.
static float FarthestOff(const ExportComparison::Corners& a, const ExportComparison::Corners& b)
{
    float farthest = 0;
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        farthest = std::max(farthest, JxLengthVec3(a[i].position - b[i].position));
    return farthest;
}

// Lists three corners for each face, so vertices that several faces share come up again. That
// makes the result independent of how the vertices are split or ordered, but not of the order of
// the faces. Positions are in the world, normals stay in the mesh's own space.
static ExportComparison::Corners CornersOfFaces(const QXMesh& mesh, const JxMat4& place)
{
    ExportComparison::Corners corners;
    for (int face = 0; face < mesh.GetFaceCount(); ++face) {
        std::array<int, 3> vertices{};
        mesh.GetFaceVertexIndices(face, vertices[0], vertices[1], vertices[2]);
        for (const int vertex : vertices) {
            ExportComparison::Corner corner;
            mesh.GetVertexPosition(vertex, corner.position);
            mesh.GetVertexNormal(vertex, corner.normal);
            JxTransformPoint(corner.position, place, corner.position);
            corners.push_back(corner);
        }
    }
    return corners;
}

ExportComparison::ExportComparison()
{
    RandomSurfaces::PaintImages(*scene, folder.File("maps"));
    TheManager->SetMapFolders({folder.File("maps")});
}

// The folders are a setting of the shared manager, which outlives this object and would go on
// pointing at the folder used here.
ExportComparison::~ExportComparison()
{
    TheManager->SetMapFolders({});
}

// Returns an empty text if nothing differs, or else one line for each difference found. Surfaces
// and parents come first, then the scene as loaded, then another animation if the scene plays some
// in turn, and the exported animation last.
std::string ExportComparison::Compare(std::uint32_t seed, SceneKinds& kinds)
{
    random = MakeRandomScene(seed, kinds);
    // A turn found for the former scene must not be applied to this one, whose first comparison
    // comes before any call of FindTurn.
    characterTurn = JxMat4();
    OpenScene(std::move(random.scene));
    exporter->SetDefaultOptions();
    exporter->options = random.options;
    Export(random.onlySelected);

    // The pointers belong to what was loaded before. Objects without a name are left out, as nodes
    // are looked up by name.
    entities.clear();
    for (QXObject* object : loaded->ListObjectsOfClass(QXClassIds::Entity3d, true))
        if (object->GetName())
            entities[object->GetName()] = static_cast<RQX3dEntity*>(object);
    const JxArray<QXObject*>& animations = loaded->ListObjectsOfClass(QXClassIds::KeyedAnimation, true);
    auto* animation = animations.IsEmpty() ? nullptr : static_cast<QXAnimation*>(animations[0]);

    // Skins move with the bones only where something is drawn.
    const FakeRenderContext view(static_cast<RQXRenderManager&>(*loaded->GetRenderManager()), loaded);
    std::map<const Node*, std::string> differences;
    const auto compareAll = [&](int frame) {
        VisitNodes(*scene->Root(), [&](const Node& node) {
            // A node with a difference isn't compared again, so the text shows the first frame at
            // which it went wrong and isn't filled with those that follow.
            if (std::string& difference = differences[&node]; difference.empty())
                difference = CompareNode(node, frame);
        });
    };
    const auto play = [&](const std::vector<QXAnimation*>& played, const Interval& range) {
        // At the ends, and to and fro between them.
        const int first = range.start / Frame(1);
        const int last = range.end / Frame(1);
        // For a range from 0 to 10 this gives 0, 10, 0, then 1, 3, 5, 7, 9, then 9, 6, 3. Jumps
        // and steps backwards show whether a pose depends on what was shown before.
        std::vector<int> frames{first, last, first};
        for (int frame = first + 1; frame < last; frame += 2)
            frames.push_back(frame);
        for (int frame = last - 1; frame > first; frame -= 3)
            frames.push_back(frame);
        constexpr float Rounding = 1e-4f; // keys between the engine's frames have been reached, too
        for (const int frame : frames) {
            // An animation counts from 0 at the start of its range, and in frames of its own rate.
            // 15 frames of a host with 30 per second are half a second, which is frame 30 at a
            // rate of 60.
            for (QXAnimation* each : played)
                if (each)
                    each->MoveToFrame(static_cast<float>((frame - first) * Frame(1)) *
                                          each->QueryFrameRate() / TicksPerSecond +
                                      Rounding);
            // Needs the animation at its first frame, and has to come before the comparison that
            // uses the turn. It is found again whenever the first frame comes round.
            if (frame == first)
                characterTurn = FindTurn(range.start);
            compareAll(frame);
        }
    };
    VisitNodes(*scene->Root(), [&](const Node& node) {
        std::vector<RQX3dEntity*> pieces;
        // Collects the entity with the node's name and then the parts of a split mesh. With one
        // piece found the next name ends in "_SM1", with two in "_SM2", until a number is missing.
        for (auto found = entities.find(node.name); found != entities.end();
             found = entities.find(node.name + "_SM" + std::to_string(pieces.size())))
            pieces.push_back(found->second);
        if (!pieces.empty())
            differences[&node] = CompareSurfaces(node, random.options, pieces);
        // Added to what the surfaces gave. A node that has text from either check is skipped by
        // compareAll later on.
        differences[&node] += CompareParents(node);
    });
    const Interval range = scene->animationRange;
    // As it was loaded. A character stands where its animation begins.
    if (range.start == 0 || !random.options.exportAsCharacter) {
        compareAll(0);
        VisitNodes(*scene->Root(),
                   [&](const Node& node) { differences[&node] += CompareSimplerForms(node); });
    }
    // A range of the same length right behind the first: 0 to 60 is followed by 60 to 120.
    const Interval next{range.end, range.end + (range.end - range.start)};
    if (QXAnimation* another = random.playsInTurn ? ExportAnother(next, false) : nullptr) {
        another->MoveToStep(1);
        // What plays on top of others goes on as they left it.
        if (!random.options.reduceRedondantKeys || !random.options.ignore1KeyAnimation) {
            PlaceCharacter(next.start);
            // Moves some of the parts once more, to where they are.
            play({another, random.hasGesture ? ExportAnother(next, true) : nullptr}, next);
        }
        // The other animation may have left the character elsewhere. It has to be back at the
        // start before the first animation is played.
        PlaceCharacter(range.start);
    }
    play({animation}, range);
    std::string all;
    for (const auto& [node, difference] : differences)
        all += difference;
    return all;
}

// Exports the animation alone for another range, loads it into the scene that is already there and
// hands it to the character. Gives nullptr if the file holds no keyed animation. The scene's range
// and the exporter's options are put back before it returns, since later comparisons read both.
QXAnimation* ExportComparison::ExportAnother(const Interval& range, bool onlySelected)
{
    const Interval former = std::exchange(scene->animationRange, range);
    exporter->options.SetMode(ExportMode::AnimationOnly);
    const std::string target = folder.File("another.zko");
    exporter->ExportScene(target.c_str(), GetCOREInterface(), onlySelected);
    QXAnimation* another = nullptr;
    for (QXObject* object : SceneFileReader(target).LoadInto(*loaded))
        if (object->ClassId() == QXClassIds::KeyedAnimation)
            another = static_cast<QXAnimation*>(object);
    if (another)
        Find<RQXCharacter>("Character", QXClassIds::Character)->AddCharacterAnimation(another);
    scene->animationRange = former;
    exporter->options = random.options;
    return another;
}

// Moves the character to where the host has its root at that time, in the engine's units. Only the
// place is set, not the turn. The root part needs a node of the same name in the scene.
void ExportComparison::PlaceCharacter(TimeValue t)
{
    auto* character = Find<RQXCharacter>("Character", QXClassIds::Character);
    const Node& root = *scene->FindNode(character->GetRootPart()->GetName());
    character->SetLocation(SwapAxes(root.NodeMatrix(t).rows[3]) * UnitScale());
}

// With alignAnimOnZ the whole character is turned against the host. This finds that turn from the
// root part at the start of the animation, and CompareNode applies it to the host's corners. An
// empty matrix is returned if the options don't ask for it, or if there is no root.
JxMat4 ExportComparison::FindTurn(TimeValue start)
{
    const ExportOptions& options = random.options;
    if (!options.alignAnimOnZ || !options.exportAsCharacter || !options.exportAnimation)
        return {};
    const RQX3dEntity* root = Find<RQXCharacter>("Character", QXClassIds::Character)->GetRootPart();
    if (!root)
        return {};
    const JxMat4& engine = root->GetWorldTransform();
    JxMat4 host = Max2Zko::ToEngineMatrix(scene->FindNode(root->GetName())->NodeMatrix(start));
    host.SetRow(3, host.GetRow(3) * UnitScale());

    constexpr float Tolerance = 0.01f;
    const bool isInPlace = JxLengthVec3(engine.GetRow(3) - host.GetRow(3)) < Tolerance;
    // The two numbers that hold the heading are opposite at a quarter turn. Which they are depends on the
    // root's own axes.
    JxQuat rotation;
    JxDecomposeMatrix(engine, &rotation, nullptr, nullptr, nullptr);
    // For y = 0.707 and w = -0.707 the first sum is 0, and so the root counts as aligned.
    const bool isAligned =
        std::min(std::abs(rotation.y + rotation.w), std::abs(rotation.x + rotation.z)) < Tolerance;
    JxMat4 toHost;
    // A root that is in the wrong place or not aligned gets no turn. The comparison then shows the
    // difference, where a turn made to fit would hide it.
    if (!isInPlace || !isAligned || !JxInvertAffineMatrix(toHost, host))
        return {};
    JxMat4 turn;
    // Takes a point from the host's root back to its own space and from there to the engine's
    // root, so what stands around the one stands in the same way around the other.
    return JxMultiplyAffineMatrices(turn, engine, toHost);
}

// Gives the points by which a node is compared: axes for views, one place for dummies, knots,
// control points or the corners of faces. The shape is taken at t and the place at placeTime, so
// WayInHost can change one while the other rests.
ExportComparison::Corners ExportComparison::CornersInHost(const Node& node, TimeValue t,
                                                          TimeValue placeTime) const
{
    // Without an animation the file holds just the state at time 0, whatever frame is asked for.
    if (!random.options.exportAnimation)
        t = placeTime = 0;
    const float scale = UnitScale();
    const Matrix3 place = node.NodeMatrix(placeTime);
    if (IsCameraOrLight(node)) {
        Corners view = PlaceAndAxes(Max2Zko::ToEngineViewMatrix(place), scale);
        // The target's place is added if the file has an entity for it. CornersInEngine asks the
        // same, so both lists keep the same length.
        if (FindEntity(node.name + "_Target"))
            view.push_back({SwapAxes(node.target->NodeMatrix(placeTime).rows[3]) * scale, {}});
        return view;
    }
    if (IsDummy(node, random.options))
        return {{SwapAxes(place.rows[3]) * scale, {}}};
    // Knots are taken at time 0 because a curve's shape isn't animated in the file. Its place
    // still follows placeTime.
    if (const Evaluated<SplineShapeObject> curve = Max2Zko::EvalSplineShape(node, 0)) {
        Corners points;
        for (const Knot& knot : curve->shape.splines.front().knots)
            points.push_back({SwapAxes(knot.point * Max2Zko::ObjectOffsetMatrix(node) * place) * scale, {}});
        return points;
    }

    // From here on weights may be set and modifiers suspended for the evaluation below. Both
    // objects take that back when the method is left, on whichever path.
    const HeldChanges held;
    SuspendedModifiers morphers;
    // Shapes that are exported without their animation keep the weights of time 0 in the engine.
    // If shapes aren't exported in any form, the morphers are left out altogether. Either has to
    // happen before the object is evaluated.
    if (random.options.ExportBlendShapes && !random.options.ExportBlendShapeAnims)
        StopShapes(node, t);
    else if (!random.options.HasBlendShapes() && !random.options.IncludeBlendShapesInMorphController)
        morphers.SuspendAll(node, MorpherClass);
    const Matrix3 offset = Max2Zko::ObjectOffsetMatrix(node);
    if (const Evaluated<PatchObject> patches = Max2Zko::EvalPatchObject(node, t)) {
        Corners points;
        for (const std::vector<Point3>* part : {&patches->patchMesh.vertices, &patches->patchMesh.vectors})
            for (const Point3& point : *part)
                points.push_back({SwapAxes(point * offset * place) * scale, {}});
        // The inner vectors stand at the end of the list and are cut off. A single patch with four
        // corners has 4 vertices, 8 vectors on its edges and 4 inside, of which 12 points remain.
        points.resize(points.size() - InnerVectors * patches->patchMesh.patches.size());
        return points;
    }
    const Evaluated<TriObject> source = Max2Zko::EvalTriObject(node, t);
    Mesh& mesh = source->mesh;
    mesh.BuildNormals();
    mesh.normalSpec.Build(mesh);
    // Normals go through the transposed inverse to stay upright on a stretched surface. With an
    // offset that doubles x, the normal {1, 1, 0} leans to {0.5, 1, 0} before it is normalized.
    // The node's place isn't applied, just as CornersOfFaces leaves it out.
    const Matrix3 inverse = offset.Inverse();
    // The engine's axes turn faces round, and so does an offset that mirrors.
    const std::array<int, 3> order = offset.Determinant() < 0 ? std::array{0, 1, 2} : std::array{0, 2, 1};
    Corners corners;
    for (int face = 0; face < mesh.FaceCount(); ++face) {
        const FaceCorners& vertices = mesh.faces[static_cast<std::size_t>(face)].vertices;
        for (const int corner : order) {
            const Point3& position = mesh.vertices[vertices[static_cast<std::size_t>(corner)]];
            const Point3& normal = mesh.normalSpec.Normal(face, corner);
            const Point3 leaning{DotProduct(normal, inverse.rows[0]), DotProduct(normal, inverse.rows[1]),
                                 DotProduct(normal, inverse.rows[2])};
            corners.push_back({SwapAxes(position * offset * place) * scale, SwapAxes(leaning.Normalized())});
        }
    }
    return corners;
}

// The counterpart of CornersInHost, with the same kinds of points in the same order. It works on
// the pose in which the entity stands now, so the animation has to be moved to the frame
// beforehand.
ExportComparison::Corners ExportComparison::CornersInEngine(RQX3dEntity& entity) const
{
    auto* mesh = static_cast<RQXMesh*>(entity.GetActiveMesh());
    if (IsView(&entity)) {
        Corners view = PlaceAndAxes(entity.GetWorldTransform(), 1);
        if (const RQX3dEntity* target = FindEntity(std::string(entity.GetName()) + "_Target"))
            view.push_back({target->GetWorldTransform().GetRow(3), {}});
        return view;
    }
    if (QXObjectDerivesFrom(&entity, QXClassIds::Curve)) {
        const auto& curve = static_cast<const RQXCurve&>(entity);
        Corners points;
        for (int i = 0; i < curve.PointCount(); ++i)
            points.push_back({curve.PointAt(i)->GetWorldTransform().GetRow(3), {}});
        return points;
    }
    if (!mesh)
        return {{entity.GetWorldTransform().GetRow(3), {}}};
    // Shapes are applied before the skin, which then moves the vertices that they have displaced.
    if (!entity.GetShapeWeights().IsEmpty())
        mesh->ApplyBlendShapes(entity, nullptr, entity.GetShapeWeights());
    entity.RefreshSkin();
    if (QXObjectDerivesFrom(mesh, QXClassIds::PatchMesh)) {
        Corners corners;
        // The inner vectors are left out here as they are in CornersInHost, so that the numbers of
        // points agree.
        const int count = mesh->GetDeformVertexCount() -
                          InnerVectors * static_cast<RQXPatchMesh*>(entity.GetActiveMesh())->GetPatchCount();
        for (int i = 0; i < count; ++i) {
            Corner& point = corners.emplace_back();
            mesh->GetDeformPosition(i, point.position);
            JxTransformPoint(point.position, entity.GetWorldTransform(), point.position);
        }
        return corners;
    }
    return CornersOfFaces(*mesh, entity.GetWorldTransform());
}

// Checks the simpler meshes that an entity has for being seen from afar. They have to belong to
// the node itself and, where the scene says that a form stands in place, have the corners of the
// form's own node. The first that is off ends the search.
std::string ExportComparison::CompareSimplerForms(const Node& node) const
{
    const auto found = entities.find(node.name);
    if (!random.options.LOD || random.options.splitMesh || random.options.DASIMesh || found == entities.end())
        return {};
    std::string others;
    bool hasOwn = false;
    for (int i = 0; i < found->second->MeshCount(); ++i) {
        const QXMesh& mesh = *found->second->MeshAt(i);
        const std::string whole = mesh.GetName();
        // From "Tree_LOD1_Mesh" this makes the name "Tree_LOD1" and then the full name "Tree". A
        // mesh without "_LOD" has the same text in both and is skipped.
        const std::string name = whole.substr(0, whole.find("_Mesh"));
        const std::string full = name.substr(0, name.find("_LOD"));
        if (full == name)
            continue;
        const bool isOwn = full == node.name;
        hasOwn |= isOwn;
        // Instances have one mesh, and all simpler forms of it.
        const QXObject* fullMesh = loaded->FindObjectByName((full + "_Mesh").c_str(), QXClassIds::Mesh);
        if (!isOwn && fullMesh && fullMesh != found->second->MeshAt(0))
            others += node.name + " turns into " + name + "\n";
        const Node* form = scene->FindNode(name);
        if (!isOwn || !random.formsInPlace.contains(form))
            continue;
        const float off =
            FarthestOff(CornersInHost(*form, 0, 0), CornersOfFaces(mesh, found->second->GetWorldTransform()));
        if (off > 0.05f)
            return name + " is off by " + std::to_string(off) + " from afar\n";
    }
    // Forms of other nodes count as a difference only if the node has a form of its own among its
    // meshes.
    return hasOwn ? others : "";
}

// How many frames to either side a sample may lie, or 0 if each frame has its own. A step of 5 at
// 30 frames per second gives 1 + 5 = 6; the 1 makes up for the integer division, which rounds
// down.
int ExportComparison::SamplingStep() const
{
    const int step = random.options.samplingStepForKeyFrames;
    return step == 1 && scene->frameRate >= 30 ? 0 : 1 + step * 30 / scene->frameRate;
}

// Measures how far the corners get between two times, once for the change of shape and once for
// the change of place, and adds both. If the cut lies between the times, the way is measured on
// each side of it and the jump itself isn't counted. With a cut at 100, the way from 90 to 110 is
// that from 90 to 99 and that from 100 to 110.
float ExportComparison::WayInHost(const Node& node, TimeValue from, TimeValue to) const
{
    const TimeValue cut = random.cut;
    const TimeValue lastBefore = from < cut ? cut - 1 : cut;
    const TimeValue firstBehind = from < cut ? cut : cut - 1;
    if ((from < cut) != (to < cut))
        return WayInHost(node, from, lastBefore) + WayInHost(node, firstBehind, to);
    const Corners start = CornersInHost(node, from, from);
    return FarthestOff(start, CornersInHost(node, to, from)) +
           FarthestOff(start, CornersInHost(node, from, to));
}

// Adds up what rounding, thinned keys and the distance between samples may cost at this frame.
// Rounding grows with the distance from the origin: a corner 500 units away allows 0.001 + 1.
float ExportComparison::Tolerance(const Node& node, int frame, const Corners& host) const
{
    float largest = 0;
    for (const Corner& corner : host)
        largest = std::max(largest, JxLengthVec3(corner.position));
    constexpr float SameWithin = 0.001f; // samples count as equal within that
    const float rounding = SameWithin + 0.002f * largest;

    // Between two samples the engine may have the place and the shape that the host has at either of them.
    float way = 0;
    // With a step of 6, frame 20 is compared with 14 to 26. With a step of 0 there is just the
    // frame itself, and the way stays 0.
    for (int near = frame - SamplingStep(); near <= frame + SamplingStep(); ++near) {
        way = std::max(way, WayInHost(node, Frame(frame), Frame(near)));
        // Cameras and lights undo the scale of what they hang on.
        if (const float size = SizeOf(*node.Parent(), frame); IsCameraOrLight(node) && size > 0)
            way = std::max(way, (SameWithin + std::abs(SizeOf(*node.Parent(), near) - size)) / size);
    }
    // Thresholds are for single numbers of keys, of which each node above this one has some.
    const ExportOptions& options = random.options;
    const float thinned =
        (options.reduceRedondantKeys ? 200 * options.reduceKeysThreshold : 0) +
        (options.reduceRedondantBlendShapesKeys ? 500 * options.reduceBlendShapesKeysThreshold : 0);
    return rounding + thinned + 2 * way;
}

/// The engine adds up the normals of bones and shapes, where the host finds them anew. Those of painted
/// meshes don't count for their light.
bool ExportComparison::HasExactNormals(const Node& node) const
{
    const Evaluated<TriObject> object = Max2Zko::EvalTriObject(node, 0);
    const bool isPainted = object && object->mesh.Map(MapChannelNumber::VertexColor);
    // Where samples lie apart, the engine's shape between them is a mixture, whose normals can't
    // be expected to match the host's.
    return SamplingStep() == 0 && !isPainted && !HasBones(node) &&
           !(random.options.HasBlendShapes() && HasModifier(node, MorpherClass));
}

RQX3dEntity* ExportComparison::FindEntity(const std::string& name) const
{
    const auto found = entities.find(name);
    return found != entities.end() ? found->second : nullptr;
}

std::string ExportComparison::CompareParents(const Node& node) const
{
    const auto compare = [this](const std::string& name, const Node& parent) -> std::string {
        const RQX3dEntity* entity = FindEntity(name);
        // An entity that is missing isn't reported here, as CompareNode does that.
        if (!entity || entity->ClassId() == QXClassIds::Place) // places hang on nothing
            return {};
        const RQX3dEntity* above = entity->GetParentEntity();
        // If the parent isn't in the file either, both sides are null and the entity rightly hangs
        // on nothing. Parts may also hang on the character in place of their node's parent.
        if (above == FindEntity(parent.name) || (above && above->ClassId() == QXClassIds::Character))
            return {};
        return name + " hangs on " + (above ? above->GetName() : "nothing") + "\n";
    };
    std::string difference = compare(node.name, *node.Parent());
    // The engine has a target for each camera and light, which what they look at carries.
    if (const Node* seen = node.target) {
        // A node that is missing from the file or has vanished at time 0 can't carry the target,
        // which then hangs on that node's parent.
        const bool carries = FindEntity(seen->name) && !HasVanished(seen->NodeMatrix(0));
        difference += compare(node.name + "_Target", carries ? *seen : *seen->Parent());
    }
    return difference;
}

// Compares one node with its entity at a frame and returns a line for the first kind of
// difference: missing, number of corners, distance or normals. The cases in which the two can't
// agree return early with an empty text.
std::string ExportComparison::CompareNode(const Node& node, int frame) const
{
    // Places begin at the origin.
    const bool isPlace = node.groupHead && random.options.groupToPlace && !random.options.PlaysInTurn();
    const bool isTarget = node.object && node.object->Class() == TargetObjectClass;
    if (!node.object || isPlace || isTarget || (random.onlySelected && !node.selected))
        return {};
    const auto found = entities.find(node.name);
    // What is a simpler form of something else stands for nothing by itself.
    if (random.options.LOD && node.name.find("_LOD") != std::string::npos &&
        (found == entities.end() || !found->second->GetActiveMesh()))
        return {};
    if (found == entities.end())
        return node.name + " isn't in the file\n";

    Corners host = CornersInHost(node, Frame(frame), Frame(frame));
    // Normals aren't turned along, since both sides have them in the object's own space.
    for (Corner& corner : host)
        JxTransformPoint(corner.position, characterTurn, corner.position);
    Corners engine = CornersInEngine(*found->second);
    const bool hasVanished = HasVanished(node.NodeMatrix(Frame(frame)));
    if ((!hasVanished && IsBelowVanished(node, frame)) || IsOnLostView(node, frame))
        return {}; // what aims or stands by itself may still be seen in the host, but never in the engine
    if (hasVanished && node.object->SuperClass() == ShapeSuperClass)
        return {}; // a curve is loaded as it stands later
    if (hasVanished && HasBones(node))
        return {}; // bones can't move what has no axes
    if (hasVanished && IsCameraOrLight(node)) {
        // Without axes there is no direction to compare. The first corner is the place, which
        // still has to match.
        host.resize(1); // it looks nowhere
        engine.resize(1);
    }
    // Pieces are appended in the order of their numbers and compared by index, so together they
    // have to follow the order of the host's faces.
    for (int piece = 1; entities.contains(node.name + "_SM" + std::to_string(piece)); ++piece) {
        const Corners further = CornersInEngine(*entities.at(node.name + "_SM" + std::to_string(piece)));
        engine.insert(engine.end(), further.begin(), further.end());
    }
    // Filled with zeros, so the text is empty if none of the cases below applies. Longer lines are
    // cut off at its size.
    std::array<char, 200> text{};
    const char* name = node.name.c_str();
    // Comes before the distances, because FarthestOff ignores the corners that one side has in
    // excess.
    if (host.size() != engine.size()) {
        std::snprintf(text.data(), text.size(), "%s has %zu corners in place of %zu\n", name, engine.size(),
                      host.size());
    } else if (const float off = FarthestOff(host, engine); off > Tolerance(node, frame, host)) {
        std::snprintf(text.data(), text.size(), "%s is off by %g at frame %d\n", name, off, frame);
    } else if (HasExactNormals(node)) {
        float widest = 0;
        for (std::size_t i = 0; i < host.size(); ++i)
            widest = std::max(widest, JxLengthVec3(host[i].normal - engine[i].normal));
        if (widest > 0.03f) // keys hold them in steps of that size
            std::snprintf(text.data(), text.size(), "%s has normals that are off by %g at frame %d\n", name,
                          widest, frame);
    }
    return text.data();
}
