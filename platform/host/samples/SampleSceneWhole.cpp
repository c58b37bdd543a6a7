/*
 * Builds a scene of 60 frames in which many kinds of geometry, modifiers, controllers, materials,
 * lights and cameras stand side by side. The free functions make meshes and patches. The
 * constructor of WholeScene does all the work: it makes the materials and shared objects, runs the
 * Add methods, and then looks nodes up by name for the selection sets and the selection. The names
 * used there must therefore match those given in the Add methods. What is made belongs to the
 * scene's graph, so the builder itself is needed only while it runs.
 */
#include "platform/host/samples/SampleMaterials.h"
#include "platform/host/samples/SampleParts.h"

#include <cmath>

namespace {

/// Gives the mesh a further channel with the coordinates of channel 1, changed by the function.
template <typename Function>
void AddChannel(Mesh& mesh, int channel, Function change)
{
    // Channel 1 must exist already. It is copied whole, so the new channel gets its faces too, and
    // nothing refers to the old channel while MakeMap changes the mesh.
    MapChannel copy = *mesh.Map(MapChannelNumber::DefaultCoordinates);
    for (Point3& vertex : copy.vertices)
        vertex = change(vertex);
    mesh.MakeMap(channel) = copy;
}

// Leaves coordinates as they are, for a further channel that equals channel 1.
Point3 Same(const Point3& coordinates)
{
    return coordinates;
}

/// The vertices moved by a function.
template <typename Function>
std::vector<Point3> Moved(const Mesh& mesh, Function move)
{
    // Works on a copy, so that the mesh keeps its rest shape and can be the base of several
    // targets.
    std::vector<Point3> points = mesh.vertices;
    for (Point3& point : points)
        point = move(point);
    return points;
}

/// Squares in a row, each with a material id of its own and the whole of each channel.
Mesh MakeSwatches(int count)
{
    Mesh mesh = MakeSheet(count, 1, static_cast<float>(count), 1);
    // The two triangles of a square follow each other: faces 4 and 5 both get id 2.
    for (int i = 0; i < mesh.FaceCount(); i++)
        mesh.faces[static_cast<std::size_t>(i)].materialId = i / 2;
    // Stretches the coordinates along the row, so that square i spans i to i + 1 instead of a
    // fraction of the image. This has to come before the calls below, which copy channel 1 as it
    // is then.
    for (Point3& coordinates : mesh.MakeMap(MapChannelNumber::DefaultCoordinates).vertices)
        coordinates.x *= static_cast<float>(count);
    AddChannel(mesh, 2, Same);
    AddChannel(mesh, 3, Same);
    return mesh;
}

/// A square patch with a triangular one at its right side.
PatchMesh MakePatches()
{
    PatchMesh mesh;
    mesh.tessellationSteps = 4;
    mesh.vertices = {{0, 0, 0}, {6, 0, 0}, {6, 6, 0}, {0, 6, 0}, {12, 3, 0}};
    // The key has a direction: {1, 2} is the vector at vertex 1 towards 2, and {2, 1} the one at
    // the other end. The square and the triangle run through their common side in opposite
    // directions, but ask for the same two keys and so share the vectors.
    std::map<std::pair<int, int>, int> sides; // the vector at the first vertex of a side
    auto vector = [&](int from, int to) {
        // The index noted for a new side is the one that push_back fills below, so no other vector
        // may be added in between.
        auto [side, isNew] = sides.try_emplace({from, to}, static_cast<int>(mesh.vectors.size()));
        if (isNew) {
            const Point3& start = mesh.vertices[static_cast<std::size_t>(from)];
            const Point3& end = mesh.vertices[static_cast<std::size_t>(to)];
            // A third of the way along the side and raised by 0.5: from (6, 0, 0) towards (6, 6,
            // 0) this gives (6, 2, 0.5).
            mesh.vectors.push_back(start + (end - start) * (1.0f / 3) + Point3{0, 0, 0.5f});
        }
        return side->second;
    };
    auto add = [&](std::vector<int> corners, int materialId) {
        Patch patch{static_cast<int>(corners.size()), 1, materialId};
        Point3 middle;
        for (int corner : corners)
            middle +=
                mesh.vertices[static_cast<std::size_t>(corner)] * (1 / static_cast<float>(corners.size()));
        for (std::size_t i = 0; i < corners.size(); i++) {
            int next = corners[(i + 1) % corners.size()];
            patch.vertices[i] = corners[i];
            // Side i takes two places: first the vector at its own corner, then the one at the
            // next corner, pointing back. The last side closes the ring through the remainder
            // above.
            patch.vectors[2 * i] = vector(corners[i], next);
            patch.vectors[2 * i + 1] = vector(next, corners[i]);
            const Point3& corner = mesh.vertices[static_cast<std::size_t>(corners[i])];
            patch.interiors[i] = static_cast<int>(mesh.vectors.size());
            // Interior vectors belong to one patch and are not looked up in sides. Each lies half
            // way to the middle and 1 higher: for corner (0, 0, 0) of the square, whose middle is
            // (3, 3, 0), it is (1.5, 1.5, 1).
            mesh.vectors.push_back(corner + (middle - corner) * 0.5f + Point3{0, 0, 1});
        }
        mesh.patches.push_back(patch);
    };
    add({0, 1, 2, 3}, 0);
    // Both patches list their corners in the same sense of rotation, so that they face the same
    // way.
    add({1, 4, 2}, 1);
    mesh.BuildEdges();

    for (int channel : {1, 2}) {
        PatchMapChannel& map = mesh.MakeMap(channel);
        // Channel 2 repeats channel 1 at twice the size: vertex (12, 3) has (1, 0.5) in the first
        // and (2, 1) in the second.
        auto scale = static_cast<float>(channel);
        for (const Point3& vertex : mesh.vertices)
            map.vertices.push_back({vertex.x / 12 * scale, vertex.y / 6 * scale, 0});
        // One map vertex was made for each mesh vertex, so these are the corner indices of the
        // patches. The last 0 only fills the fourth place of the triangle.
        map.patches = {{0, 1, 2, 3}, {1, 4, 2, 0}};
    }
    return mesh;
}

/// Puts the scene together, one group of nodes after the other.
class WholeScene
{
public:
    // The selection comes last because Find sees only nodes that the Add methods have made. One
    // set stays empty on purpose of the data: readers of the scene meet a set without nodes.
    WholeScene(Scene& scene, const std::string& mapFolder)
        : scene(scene), materials(MakeSampleMaterials(scene, mapFolder)),
          dummy(Parametric(HelperSuperClass, DummyObjectClass, "Dummy")),
          targetObject(Parametric(GeometrySuperClass, TargetObjectClass, "Target"))
    {
        scene.animationRange = {0, Frame(60)};
        AddBoxes();
        AddMaterialSamples();
        AddLevelsOfDetail();
        AddPatches();
        AddWave();
        AddFace();
        AddArm();
        AddLeg();
        AddLights();
        AddCameras();
        AddSplines();
        AddGroups();
        AddAir();
        scene.selectionSets = {{"Boxes", {Find("Box"), Find("Sharp")}},
                               {"Nothing", {}},
                               {"Lamps", {Find("Spot"), Find("Tree")}}};
        // The result of Find is used at once, so each name here must be that of a node added
        // above.
        for (const char* name : {"Box", "Sheet", "Arm", "Bone01", "Path", "Nested Member"})
            Find(name)->selected = true;
    }

private:
    Node* Find(const char* name) { return scene.FindNode(name); }

    // The dummy and the target pass neither a built class nor a builder. Bones and the arc pass
    // both, and then the class has to name the kind of object that the builder returns.
    ParametricObject* Parametric(std::uint32_t superClass, ClassId classId, const char* name,
                                 ClassId built = {}, ParametricObject::Builder build = nullptr)
    {
        return scene.Make<ParametricObject>(superClass, classId, name, built, std::move(build));
    }

    // Callers that set keys cast the transform of the returned node to TransformController. Nodes
    // that get another kind of transform, such as those of the walking figure, are made with
    // scene.AddNode instead.
    Node* Add(const char* name, HostObject* object, const Point3& position, Node* parent = nullptr,
              Material* material = nullptr)
    {
        Node* node = scene.AddNode(name, object, parent);
        node->material = material;
        Place(scene, node, position);
        return node;
    }

    // Two nodes that are given the same result share the modifier as well as the object below it,
    // as Sheet and SheetCopy do.
    HostObject* Under(HostObject* object, Modifier* modifier)
    {
        return scene.Make<DerivedObject>(object, std::vector<Modifier*>{modifier});
    }

    // The key type of the vector decides which kind of KeyedController is made, so callers spell
    // that type out.
    template <typename Keys>
    Controller* Keyed(Keys keys)
    {
        return scene.Make<KeyedController>(std::move(keys));
    }

    /// A box with every kind of channel and of key, an instance of it, and one with normals and an offset of
    /// its own.
    void AddBoxes()
    {
        Mesh mesh = MakeBox({-2, -1, 0}, {2, 1, 2});
        for (Face& face : mesh.faces) {
            // The sides of the box come numbered 0 to 5 in materialId. The groups must be taken
            // from that number before the next line replaces it: sides 0 and 1 get group 1, the
            // others 2. Afterwards sides 0 to 3 have id 0, while 4 and 5 have an id beyond the
            // slots of the material.
            face.smoothingGroups = face.materialId < 2 ? 1 : 2;
            face.materialId = face.materialId < 4 ? 0 : 7; // of three slots
        }
        MapChannel& colors = mesh.MakeMap(MapChannelNumber::VertexColor);
        MapChannel& alpha = mesh.MakeMap(MapChannelNumber::VertexAlpha);
        std::vector<float>& weights = mesh.MakeVertexData(1);
        // Each mesh vertex gets one entry, in mesh order, which lets the loop below reuse the
        // mesh's own vertex indices as map faces. Corner (2, 1, 2) gets colour (1, 1, 1), alpha
        // 0.5 and weight 1; corner (-2, -1, 0) gets black, alpha 1 and weight 0.
        for (const Point3& vertex : mesh.vertices) {
            colors.vertices.push_back({vertex.x > 0 ? 1.0f : 0.0f, vertex.y > 0 ? 1.0f : 0.0f, vertex.z / 2});
            alpha.vertices.push_back({vertex.z > 0 ? 0.5f : 1.0f, 0, 0});
            weights.push_back(vertex.z / 2);
        }
        for (const Face& face : mesh.faces) {
            colors.faces.push_back(face.vertices);
            alpha.faces.push_back(face.vertices);
        }
        AddChannel(mesh, 2, Same);
        // Channel 3 leaves the range 0 to 1 and makes use of the third coordinate: (0.5, 1)
        // becomes (5, 10, 1.5). Channel 4 keeps only x, shifted: (1, 1) becomes (-4, 0.5, 0.25).
        AddChannel(mesh, 3, [](const Point3& c) { return Point3{c.x * 10, c.y * 10, c.x + c.y}; });
        AddChannel(mesh, 4, [](const Point3& c) { return Point3{c.x - 5, 0.5f, 0.25f}; });

        auto object = scene.Make<TriObject>(mesh);
        Node* box = Add("Box", object, {0, 0, 0}, nullptr, materials.box);
        box->userProperties["MapChannel:3"] = "Wear float xyz";
        auto transform = static_cast<TransformController*>(box->transform);
        // The three parts of the transform have different kinds of keys. Their times differ too:
        // the middle key lies at frame 20 here, but at 30 for rotation and scale, so no single
        // list of key times fits all three.
        transform->positionController =
            Keyed(std::vector<TcbKey<Point3>>{{0, {0, 0, 0}},
                                              {Frame(20), {10, 0, 0}, 0.5f, 0, 0, 0, 0.3f},
                                              {Frame(60), {10, 5, 3}, 0, 0.5f, -0.5f, 0.2f, 0}});
        transform->rotationController =
            Keyed(std::vector<LinearKey<Quat>>{{0, {}},
                                               {Frame(30), Quat::FromAngleAxis(Degrees(90), {0, 0, 1})},
                                               {Frame(60), Quat::FromAngleAxis(Degrees(120), {1, 0, 1})}});
        std::uint32_t slowToFast = BezierKeyFlags(TangentType::Slow, TangentType::Fast);
        // The scale is uneven at frame 30 and even again at 60. The last key declares its tangents
        // custom and therefore carries vectors for them after its value.
        transform->scaleController =
            Keyed(std::vector<BezierScaleKey>{{0, 0, {{1, 1, 1}}},
                                              {Frame(30), slowToFast, {{1, 2, 1}}},
                                              {Frame(60),
                                               BezierKeyFlags(TangentType::Custom, TangentType::Custom),
                                               {{2, 2, 2}},
                                               {-0.0001f, 0, 0},
                                               {}}});

        // Shares the object and the material of the box but none of its keys.
        Add("BoxCopy", object, {0, 12, 0}, nullptr, materials.box);

        Mesh sharp = MakeBox({-1, -1, -1}, {1, 1, 1});
        // Only the three corners of face 2 get a normal set by hand, so the mesh has faces with
        // and without one.
        for (int corner = 0; corner < 3; corner++)
            sharp.normalSpec.Specify(2, corner, Point3{0.2f, 0.1f, 1}.Normalized());
        Node* node = Add("Sharp", scene.Make<TriObject>(sharp), {0, -8, 1}, nullptr, materials.faceMapped);
        // A negative factor mirrors the node, which reverses the winding of its faces as seen in
        // the world.
        static_cast<TransformController*>(node->transform)->scale.factors = {-1, 1, 1};
        node->offsetPosition = {0, 0, 1};
        node->offsetRotation = Quat::FromAngleAxis(Degrees(30), {0, 1, 0});
        // The factors work along axes turned by 45 degrees about z, so the offset shears the box
        // and cannot be written as one factor for each of its own axes.
        node->offsetScale = {{1, 2, 0.5f}, Quat::FromAngleAxis(Degrees(45), {0, 0, 1})};
    }

    // The first mesh has as many squares as its material has sub-materials, so each slot shows on
    // one square. The other nodes share a mesh of two squares with ids 0 and 1, and stand 5 apart
    // in a row.
    void AddMaterialSamples()
    {
        int count = materials.swatches->SubMaterialCount();
        Add("Swatches", scene.Make<TriObject>(MakeSwatches(count)), {0, -20, 0}, nullptr, materials.swatches);
        auto pair = scene.Make<TriObject>(MakeSwatches(2));
        Add("Lit", pair, {0, -22, 0}, nullptr, materials.lit);
        Add("Shelled", pair, {5, -22, 0}, nullptr, materials.shell);
        Add("Blended", pair, {10, -22, 0}, nullptr, materials.blend);
        Add("Layers", pair, {15, -22, 0}, nullptr, materials.layers);
        Add("Two Layered", pair, {20, -22, 0}, nullptr, materials.twoLayered);
        Add("Strange", pair, {25, -22, 0}, nullptr, materials.unknown);
    }

    // Two sheets of the same size and place, one of 32 faces and one of 2. Nothing but the suffix
    // of the name ties the coarse one to the fine one. Their material is a slot of the box's
    // material, shared and not copied.
    void AddLevelsOfDetail()
    {
        Material* green = materials.box->SubMaterial(1);
        Add("Tree", scene.Make<TriObject>(MakeSheet(4, 4, 3, 6)), {20, 0, 3}, nullptr, green);
        Add("Tree_LOD1", scene.Make<TriObject>(MakeSheet(1, 1, 3, 6)), {20, 0, 3}, nullptr, green);
    }

    /// Patches that sway all the time, and an instance.
    void AddPatches()
    {
        // Made without a function for validity, unlike the deformer in AddWave. The phase grows by
        // 1 every ten frames, and each point lags or leads by its x.
        auto sway = scene.Make<PointDeformer>([](const Point3& point, TimeValue t) {
            return point + Point3{0, 0, std::sin(static_cast<float>(t) / Frame(10) + point.x / 3)};
        });
        HostObject* sheet = Under(scene.Make<PatchObject>(MakePatches()), sway);
        Add("Sheet", sheet, {-20, 0, 0}, nullptr, materials.box);
        Add("SheetCopy", sheet, {-20, 10, 0}, nullptr, materials.box);
    }

    /// Rests, rises from frame 15 to 40, and rests again.
    void AddWave()
    {
        auto rise = scene.Make<PointDeformer>(
            [](const Point3& point, TimeValue t) {
                // The height runs from 0 to 1 between the two frames and is held outside them: at
                // frame 25 it is (25 - 15) / 25 = 0.4.
                float height =
                    static_cast<float>(std::clamp(t, Frame(15), Frame(40)) - Frame(15)) / Frame(25);
                return point + Point3{0, 0, height * std::cos(point.x)};
            },
            [](TimeValue t) {
                // Tells for how long a result holds: up to frame 15, from frame 40 on, or just for
                // the instant in between. It must keep to the same two frames as the function
                // above, or a moving shape would be taken for a resting one.
                if (t <= Frame(15))
                    return Interval{Interval::Forever().start, Frame(15)};
                return t >= Frame(40) ? Interval{Frame(40), Interval::Forever().end} : Interval::Instant(t);
            });
        Add("Wave", Under(scene.Make<TriObject>(MakeSheet(6, 1, 6, 2)), rise), {-20, -10, 0});
    }

    void AddFace()
    {
        Mesh mesh = MakeSheet(4, 4, 4, 4);
        auto morpher = scene.Make<Morpher>();
        // Raises by z the vertices that lie on the side to which (x, y) points: Smile lifts those
        // with x > 0 by 1, the first Blink those with x < 0 by 2. The returned reference is used
        // up before the next channel is made.
        auto channel = [&](int number, const char* name, float x, float y, float z) -> MorphChannel& {
            MorphChannel& made = morpher->MakeChannel(number);
            made.name = name;
            made.target = Moved(mesh, [&](const Point3& p) {
                return p.x * x + p.y * y > 0 ? p + Point3{0, 0, z} : p;
            });
            return made;
        };
        std::uint32_t smooth = BezierKeyFlags(TangentType::Smooth, TangentType::Smooth);
        channel(1, "Smile", 1, 0, 1).weightController = Keyed(
            std::vector<BezierKey<float>>{{0, smooth, 0}, {Frame(30), smooth, 100}, {Frame(60), smooth, 20}});
        // This channel goes through three targets: its own at weight 30, the mesh enlarged 1.2
        // times at 60, and 1.5 times at 100. The controller below swings the weight between 0 and
        // 100, starting at 50, so all of them are passed.
        MorphChannel& open = channel(2, "Open", 0, 1, 1);
        open.mainWeight = 30;
        open.progressive = {{60, Moved(mesh, [](const Point3& p) { return p * 1.2f; })},
                            {100, Moved(mesh, [](const Point3& p) { return p * 1.5f; })}};
        auto breathe = scene.Make<FunctionController>();
        breathe->number = [](TimeValue t) { return 50 + 50 * std::sin(static_cast<float>(t) / Frame(8)); };
        open.weightController = breathe;
        // Channels 3 and 4 are left out, and two channels have the same name, so neither position
        // nor name is enough to identify a channel; the number is.
        channel(5, "Blink", -1, 0, 2).weight = 25;
        channel(6, "Blink", 0, -1, 2);
        Add("Face", Under(scene.Make<TriObject>(mesh), morpher), {-20, -16, 0}, nullptr,
            materials.box->SubMaterial(2));
    }

    // Bones and parts of the biped build the same box, 3 long in z, and differ in class id and
    // class name. The mesh exists only once the builder is called.
    ParametricObject* Bone(ClassId classId, const char* className)
    {
        return Parametric(GeometrySuperClass, classId, className, TriangleObjectClass, [] {
            return std::make_unique<TriObject>(MakeBox({-0.2f, -0.2f, 0}, {0.2f, 0.2f, 3}));
        });
    }

    /// A strip of five rows along two bones, of which the upper one bends.
    void AddArm()
    {
        auto bone = Bone(BoneObjectClass, "Bone");
        Node* lower = Add("Bone01", bone, {30, 0, 0});
        Node* upper = Add("Bone02", bone, {0, 3, 0}, lower);
        static_cast<TransformController*>(upper->transform)->rotationController = Keyed(
            std::vector<LinearKey<Quat>>{{0, {}}, {Frame(60), Quat::FromAngleAxis(Degrees(60), {1, 0, 0})}});

        // The sheet has two vertices in each of its five rows, so Bind gets ten lists in that
        // order. Each pair is an index into skin->bones and a weight: the first row follows the
        // lower bone alone, the third both by half, the last rows the upper one. The index -1 of
        // the last vertex names no bone.
        auto skin = scene.Make<Skin>();
        skin->bones = {lower, upper};
        Node* arm = Add("Arm", Under(scene.Make<TriObject>(MakeSheet(1, 4, 1, 6)), skin), {30, 3, 0});
        skin->Bind(arm, {{{0, 1}},
                         {{0, 1}},
                         {{0, 0.75f}, {1, 0.25f}},
                         {{0, 0.75f}, {1, 0.25f}},
                         {{0, 0.5f}, {1, 0.5f}},
                         {{0, 0.5f}, {1, 0.5f}},
                         {{1, 1}},
                         {{1, 1}},
                         {{1, 1}},
                         {{-1, 1}}});
    }

    /// A figure that walks, and a strip along its leg.
    void AddLeg()
    {
        auto figure = Bone(BipedObjectClass, "Biped");
        // Position and swing are captured by value because the controller outlives this method.
        // The matrix starts from the parent's, moves, and then turns, so each part swings about
        // its own origin. The angle reaches at most swing, in radians, and is 0 at time 0.
        auto walking = [&](ClassId classId, const Point3& position, float swing) {
            auto controller = scene.Make<FunctionController>(classId);
            controller->transform = [position, swing](TimeValue t, const Matrix3& parent) {
                Matrix3 matrix = parent;
                matrix.PreTranslate(position);
                matrix.PreRotateMatrix(
                    Quat::FromAngleAxis(swing * std::sin(static_cast<float>(t) / Frame(5)), {1, 0, 0}));
                return matrix;
            };
            return controller;
        };
        // At time 0 the positions add up down the chain: the body is at height 8, the thigh at 4,
        // and the calf and the footsteps at 0.
        Node* body = scene.AddNode("Bip01", figure);
        body->transform = walking(BipedBodyControllerClass, {40, 0, 8}, 0.1f);
        Node* steps = scene.AddNode("Bip01 Footsteps", figure, body);
        steps->transform = walking(FootstepControllerClass, {0, 0, -8}, 0);
        Node* thigh = scene.AddNode("Bip01 Thigh", figure, body);
        thigh->transform = walking(BipedSlaveControllerClass, {0, 0, -4}, 0.5f);
        Node* calf = scene.AddNode("Bip01 Calf", figure, thigh);
        calf->transform = walking(BipedSlaveControllerClass, {0, 0, -4}, 0.3f);

        auto physique = scene.Make<Physique>();
        Node* leg = Add("Leg", Under(scene.Make<TriObject>(MakeSheet(1, 2, 1, 8)), physique), {40, 0, 4});
        // One entry for each of the six vertices, from the lowest row up, naming the nodes
        // themselves and not indices as Skin does. The weights of the third vertex add up to 0.8,
        // so they cannot be taken as fractions of 1.
        physique->Bind(leg, {{{{calf, 1}}},
                             {{{calf, 1}}},
                             {{{thigh, 0.2f}, {calf, 0.6f}}},
                             {{{thigh, 0.5f}, {calf, 0.5f}}},
                             {{{thigh, 1}}},
                             {{{thigh, 1}}, true}});
    }

    void AddLights()
    {
        auto light = [&](const char* name, const LightState& state, const Point3& position) {
            return Add(name, scene.Make<LightObject>(state), position);
        };
        // Named initialisers must keep the order of the fields in LightState. Fields left out have
        // their defaults, as the type has for Omni.
        Node* spot =
            light("Spot", {.type = LightType::Spot, .color = {1, 0.9f, 0.8f}, .hotspot = 30, .falloff = 50},
                  {0, 0, 20});
        // The target has to be set and in its place before LookAtTarget turns the light. Sun has
        // no target and is aimed by a rotation.
        spot->target = Add("Spot.Target", targetObject, {3, 0, 0});
        LookAtTarget(scene, spot, {0, 0, 20});
        Node* sun = light("Sun", {.type = LightType::Directional, .affectsSpecular = false}, {0, 0, 50});
        static_cast<TransformController*>(sun->transform)->rotation =
            Quat::FromAngleAxis(Degrees(40), {1, 1, 0});
        light("Omni", {.usesAttenuation = true, .attenuationEnd = 35, .on = false}, {10, 10, 10});
        light("Ambient", {.type = LightType::Ambient, .color = {0.1f, 0.1f, 0.2f}}, {0, 0, 0});
    }

    void AddCameras()
    {
        auto first =
            scene.Make<CameraObject>(CameraState{.nearEnvironmentRange = 10, .farEnvironmentRange = 200});
        Node* camera = Add("Camera01", first, {0, -40, 10});
        camera->target = Add("Camera01.Target", targetObject, {0, 0, 5});
        // This camera has a target too, but its rotation comes from keys and turns by 20 degrees
        // in all.
        static_cast<TransformController*>(camera->transform)->rotationController =
            Keyed(std::vector<LinearKey<Quat>>{{0, Quat::FromAngleAxis(Degrees(-80), {1, 0, 0})},
                                               {Frame(60), Quat::FromAngleAxis(Degrees(-100), {1, 0, 0})}});

        auto second = scene.Make<CameraObject>(
            CameraState{.fieldOfView = 1, .manualClip = true, .nearClip = 0.5f, .farClip = 300});
        // Gets no place here, because LookAtTarget is given the position once the target exists.
        Node* camera2 = scene.AddNode("Cam2", second);
        // The target hangs on a node that stands behind its camera in the tree.
        Node* carrier = Add("Carrier", scene.Make<TriObject>(MakeBox({0, 0, 0}, {1, 1, 1})), {5, 5, 0});
        camera2->target = Add("Cam2.Target", targetObject, {0, 0, 1}, carrier);
        LookAtTarget(scene, camera2, {20, 20, 10});
    }

    void AddSplines()
    {
        BezierShape ring;
        ring.splines.resize(2);
        // The four knots differ: an automatic one, one whose two vectors form a corner and leave
        // the plane, one marked as a line without vectors, and a smooth one with opposite vectors.
        ring.splines[0] = {
            {{.point = {5, 0, 0}, .inVector = {0, -2, 0}, .outVector = {0, 2, 0}, .automatic = true},
             {.point = {0, 5, 0}, .inVector = {3, 0, 0}, .outVector = {-1, 0, 1}},
             {.point = {-5, 0, 0}, .line = true},
             {.point = {0, -5, 0}, .inVector = {-2, 0, 0}, .outVector = {2, 0, 0}}},
            true};
        ring.splines[1] = {{{.point = {0, 0, 0}}, {.point = {0, 0, 9}}}};
        Node* node = Add("Ring", scene.Make<SplineShapeObject>(ring), {0, 30, 0});
        node->offsetPosition = {0, 0, 2};
        node->offsetRotation = Quat::FromAngleAxis(Degrees(90), {1, 0, 0});

        // Its splines come from parameters, so that each conversion makes a copy.
        auto arc = Parametric(ShapeSuperClass, {0x42, 1}, "Arc", SplineShapeClass, [] {
            BezierShape shape;
            shape.splines = {{{{.point = {0, 0, 0}, .outVector = {1, 0, 0}},
                               {.point = {4, 4, 0}, .inVector = {0, -1, 0}, .outVector = {0, 1, 0}},
                               {.point = {4, 9, 0}, .inVector = {0, -1, 0}}}}};
            return std::make_unique<SplineShapeObject>(shape);
        });
        Node* path = Add("Path", arc, {0, 40, 0});
        // Replaces the position given to Add by a circle of radius 1 around it, starting at (1,
        // 40, 0). A full turn takes about 63 frames, a little more than the scene has.
        auto circle = scene.Make<FunctionController>();
        circle->position = [](TimeValue t) {
            float angle = static_cast<float>(t) / Frame(10);
            return Point3{std::cos(angle), 40 + std::sin(angle), 0};
        };
        static_cast<TransformController*>(path->transform)->positionController = circle;
    }

    /// A group in a group, and nodes that show nothing.
    void AddGroups()
    {
        auto block = scene.Make<TriObject>(MakeBox({0, 0, 0}, {1, 1, 1}));
        // The same dummy serves for group heads and for a plain helper; only the groupHead flag
        // tells them apart. Members belong to a group through their parent.
        Node* team = Add("Team", dummy, {50, 0, 0});
        team->groupHead = true;
        Add("Member", block, {1, 0, 0}, team);
        Node* nested = Add("Nested Team", dummy, {0, 5, 0}, team);
        nested->groupHead = true;
        Add("Nested Member", block, {1, 0, 0}, nested);
        Add("Helper", dummy, {50, 10, 0});
        Add("Hidden", block, {50, 15, 0})->hidden = true;
        // A node without an object still has a transform, and a child with a mesh hangs on it, so
        // it cannot simply be dropped.
        Node* nothing = Add("Nothing", nullptr, {50, 20, 0});
        Add("Child of Nothing", block, {0, 0, 1}, nothing);
    }

    void AddAir()
    {
        Environment& environment = scene.environment;
        environment.ambient = {0.1f, 0.15f, 0.2f};
        environment.background = {0.3f, 0.5f, 0.7f};
        environment.lightTint = {1, 0.9f, 0.9f};
        environment.lightLevel = 1.5f;
        // The effect is taken by value and moved into a pointer that the environment owns.
        auto add = [&](AtmosphericEffect effect) {
            environment.effects.push_back(std::make_unique<AtmosphericEffect>(std::move(effect)));
        };
        add({.name = "Haze",
             .color = {0.8f, 0.8f, 0.8f},
             .nearPercent = 0.1f,
             .farPercent = 0.9f,
             .fogsBackground = false});
        // Differs from Haze in kind through its exponential parameter, and leaves fogsBackground
        // at its default.
        add({.name = "Mist",
             .color = {0.6f, 0.7f, 0.8f},
             .nearPercent = 0.2f,
             .farPercent = 0.8f,
             .parameters = {{{AtmosphericEffect::ExponentialParameter, 1}}}});
        add({.name = "Ground Fog", .fogType = AtmosphericEffect::LayeredFog, .color = {1, 0, 0}});
        add({.name = "Fire", .isFog = false, .color = {1, 0.5f, 0}});
        // An empty entry: whoever walks through the effects has to expect null.
        environment.effects.push_back(nullptr);
    }

    // Must stay the first member. Members are initialised in the order of their declaration, and
    // Parametric already uses the scene while dummy and targetObject are being made.
    Scene& scene;
    SampleMaterials materials;
    ParametricObject* dummy;
    ParametricObject* targetObject;
};

} // namespace

std::unique_ptr<Scene> MakeWholeScene(const std::string& mapFolder)
{
    auto scene = std::make_unique<Scene>();
    // A temporary is enough, since the constructor leaves everything in the scene.
    WholeScene(*scene, mapFolder);
    return scene;
}
