/*
 * Exports small scenes and compares the loaded meshes with values worked out by hand. A test
 * builds a host mesh, puts it on a node and calls Export; only then can MeshOf find the result by
 * the node's name. FindVertex picks a vertex by place and direction, so its callers don't depend
 * on the order of the vertices. The expected values put a host point (x, y, z) at (x, z, y) in the
 * engine and turn v into 1 - v.
 */
#include "behavior/scenes/QXGroup.h"
#include "geometry/mesh/QXMesh.h"
#include "platform/host/HostMaterials.h"
#include "tests/maxplugin/ExportedScene.h"

#include <cmath>
#include <optional>

namespace {

struct Corner
{
    JxVec3 position;
    JxVec3 normal;
    JxVec2 uv;
    // Alpha, red, green and blue from the highest byte down: the top's 0x0000FF00 is green with
    // alpha 0, the front's 0xFF0000FF is opaque blue.
    std::uint32_t color;
};

bool IsNear(const JxVec3& a, const JxVec3& b)
{
    return std::abs(a.x - b.x) + std::abs(a.y - b.y) + std::abs(a.z - b.z) < 1e-5f;
}

} // namespace

class MeshConversion : public ExportedSceneTest
{
protected:
    /// A node at the origin without material, which shows the mesh.
    Node* Add(const char* name, Mesh mesh)
    {
        Node* node = scene->AddNode(name, scene->Make<TriObject>(std::move(mesh)));
        Place(*scene, node, {0, 0, 0});
        return node;
    }
    // A missing mesh is reported and comes back as null; ASSERT macros would need a function that
    // returns void.
    QXMesh* MeshOf(const char* node)
    {
        RQX3dEntity* entity = Find(node);
        QXMesh* mesh = entity ? entity->GetActiveMesh() : nullptr;
        EXPECT_NE(mesh, nullptr) << node;
        return mesh;
    }
    /// The only vertex that stands there and faces that way.
    static int FindVertex(const QXMesh& mesh, const JxVec3& position, const JxVec3& normal)
    {
        // -1 means not found. A second match fails inside the loop, so two vertices that share
        // place and direction are noticed.
        int found = -1;
        for (int i = 0; i < mesh.GetVertexCount(); i++) {
            JxVec3 place;
            JxVec3 direction;
            mesh.GetVertexPosition(i, place);
            mesh.GetVertexNormal(i, direction);
            if (IsNear(place, position) && IsNear(direction, normal)) {
                EXPECT_EQ(found, -1);
                found = i;
            }
        }
        EXPECT_NE(found, -1) << position.x << " " << position.y << " " << position.z;
        return found;
    }
    static JxVec2 UVOf(const QXMesh& mesh, int vertex, int channel = QXMesh::BaseChannel)
    {
        JxVec2 uv;
        mesh.GetVertexUV(vertex, uv.x, uv.y, channel);
        return uv;
    }
};

TEST_F(MeshConversion, CornersKeepTheirValuesInTheEnginesSpace)
{
    // From (-1, -2, 0) to (1, 2, 3), with a colour for each side and its alpha from another channel.
    Mesh box = MakeBox({-1, -2, 0}, {1, 2, 3});
    MapChannel& colors = box.MakeMap(MapChannelNumber::VertexColor);
    colors.vertices = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 0}, {1, 0, 1}, {0, 1, 1}};
    for (const Face& face : box.faces) {
        const auto color = static_cast<std::uint32_t>(face.materialId);
        colors.faces.push_back({color, color, color});
    }
    box.MakeMap(MapChannelNumber::VertexAlpha).vertices = {{1, 1, 1}, {0, 0, 0}}; // the rest is opaque
    Add("Box", box);
    Export();

    QXMesh& mesh = *MeshOf("Box");
    // Each of the 8 points belongs to 3 sides with different normals, so it splits into 3
    // vertices: 8 * 3 = 24.
    EXPECT_EQ(mesh.GetVertexCount(), 24);
    ASSERT_EQ(mesh.GetFaceCount(), 12);
    const Corner corners[] = {
        // The top.
        {{-1, 3, -2}, {0, 1, 0}, {0, 1}, 0x0000FF00},
        {{1, 3, -2}, {0, 1, 0}, {1, 1}, 0x0000FF00},
        {{1, 3, 2}, {0, 1, 0}, {1, 0}, 0x0000FF00},
        {{-1, 3, 2}, {0, 1, 0}, {0, 0}, 0x0000FF00},
        // The front and the right side where they meet.
        {{1, 0, -2}, {0, 0, -1}, {1, 1}, 0xFF0000FF},
        {{1, 3, -2}, {0, 0, -1}, {1, 0}, 0xFF0000FF},
        {{1, 0, -2}, {1, 0, 0}, {0, 1}, 0xFF00FFFF},
        {{1, 3, -2}, {1, 0, 0}, {0, 0}, 0xFF00FFFF},
    };
    for (const Corner& corner : corners) {
        const int vertex = FindVertex(mesh, corner.position, corner.normal);
        // FindVertex only records the failure, so this stops before -1 serves as an index.
        ASSERT_GE(vertex, 0);
        EXPECT_EQ(UVOf(mesh, vertex), corner.uv);
        EXPECT_EQ(mesh.GetVertexColor(vertex), corner.color);
    }
    // The engine works out the normals of faces from their winding.
    for (int face = 0; face < mesh.GetFaceCount(); face++) {
        int a, b, c;
        mesh.GetFaceVertexIndices(face, a, b, c);
        for (const int vertex : {a, b, c}) {
            JxVec3 normal;
            mesh.GetVertexNormal(vertex, normal);
            EXPECT_TRUE(IsNear(normal, mesh.GetFaceNormal(face))) << face;
        }
    }
}

TEST_F(MeshConversion, FaceMapsShowTheWholeImageOnEachSquare)
{
    auto* material = scene->Make<StandardMaterial>("On each face");
    material->ownRequirements = MaterialRequirements::FaceMap;
    Add("Sheet", MakeSheet(2, 1, 4, 2))->material = material;
    Export();

    QXMesh& mesh = *MeshOf("Sheet");
    ASSERT_EQ(mesh.GetVertexCount(), 8) << "the triangles of a square agree, the squares don't";
    // The squares share an edge whose points need u = 1 in one square and u = 0 in the other,
    // hence 2 * 4 vertices, not 6. Face 2 opens the second square and repeats the coordinates of
    // face 0.
    const struct
    {
        int face;
        JxVec2 uvs[3];
    } faces[] = {{0, {{0, 1}, {1, 0}, {1, 1}}}, {1, {{1, 0}, {0, 1}, {0, 0}}}, {2, {{0, 1}, {1, 0}, {1, 1}}}};
    for (const auto& [face, uvs] : faces) {
        int corners[3];
        mesh.GetFaceVertexIndices(face, corners[0], corners[1], corners[2]);
        for (int i = 0; i < 3; i++)
            EXPECT_EQ(UVOf(mesh, corners[i]), uvs[i]) << face << " " << i;
    }
}

TEST_F(MeshConversion, ObjectOffsetMovesPointsAndNormals)
{
    Node* node = Add("Sheet", MakeSheet(1, 1, 2, 2));
    // Corner (1, 1, 0) is scaled to (3, 1, 0), turned upright and then shifted, so x ends at 13.
    // Shifting before scaling would give (1 + 10) * 3 = 33.
    node->offsetPosition = {10, 0, 0};
    node->offsetRotation = Quat::FromAngleAxis(Degrees(90), {1, 0, 0});
    node->offsetScale.factors = {3, 1, 1};
    Export();

    QXMesh& mesh = *MeshOf("Sheet");
    ASSERT_EQ(mesh.GetVertexCount(), 4);
    for (int i = 0; i < 4; i++) {
        JxVec3 position;
        JxVec3 normal;
        mesh.GetVertexPosition(i, position);
        mesh.GetVertexNormal(i, normal);
        EXPECT_NEAR(std::abs(position.x - 10), 3, 1e-5);
        EXPECT_NEAR(std::abs(position.y), 1, 1e-5); // the sheet stands upright now
        EXPECT_NEAR(position.z, 0, 1e-5);
        EXPECT_NEAR(std::abs(normal.z), 1, 1e-5);
    }
}

TEST_F(MeshConversion, SmoothingGroupsDecideWhichCornersShareAVertex)
{
    // Two faces that meet at the edge from (0, 0, 0) to (0, 1, 0), one flat, one upright.
    Mesh bent;
    // Face 0 looks along (0, 0, 1) and face 1 along (1, 0, 0) in the host. A common smoothing
    // group averages them to (0.707, 0, 0.707), which is (half, half, 0) in the engine.
    bent.vertices = {{0, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, 0, -1}};
    bent.faces = {{{0, 1, 2}, 1}, {{1, 0, 3}, 1}};
    Mesh sharp = bent;
    sharp.faces[1].smoothingGroups = 2;
    Mesh flat = bent;
    // Group 0 smooths with nothing, so two equal zeros must keep the edge as sharp as groups 1 and
    // 2 do.
    flat.faces[0].smoothingGroups = flat.faces[1].smoothingGroups = 0;
    Mesh specified = bent;
    specified.normalSpec.Specify(0, 0, {0, 0, 2});
    Add("Smooth", bent);
    Add("Sharp", sharp);
    Add("Flat", flat);
    Add("Specified", specified);
    Export();

    const float half = std::sqrt(0.5f);
    EXPECT_EQ(MeshOf("Smooth")->GetVertexCount(), 4);
    FindVertex(*MeshOf("Smooth"), {0, 0, 1}, {half, half, 0});
    for (const char* name : {"Sharp", "Flat"}) {
        // Only the two points of the common edge split: 2 * 2 + 2 = 6 vertices.
        EXPECT_EQ(MeshOf(name)->GetVertexCount(), 6) << name;
        FindVertex(*MeshOf(name), {0, 0, 1}, {0, 1, 0});
        FindVertex(*MeshOf(name), {0, 0, 1}, {1, 0, 0});
    }
    // One corner has a normal of its own, of length 1.
    EXPECT_EQ(MeshOf("Specified")->GetVertexCount(), 5);
    // The given (0, 0, 2) comes back with length 1, while the other face's corner at this point
    // keeps the averaged normal.
    FindVertex(*MeshOf("Specified"), {0, 0, 0}, {0, 1, 0});
}

TEST_F(MeshConversion, FurtherChannelsBecomeChannelsOfFloats)
{
    Mesh sheet = MakeSheet(1, 1, 2, 2);
    const auto addChannel = [&sheet](int number, std::vector<Point3> vertices) {
        MapChannel& channel = sheet.MakeMap(number);
        channel.vertices = std::move(vertices);
        for (const Face& face : sheet.faces)
            channel.faces.push_back(face.vertices);
    };
    // Channels 2 and 3 come through. Channel 4 holds one value on all vertices, and the property
    // of channel 5 ends in a letter that gets reported.
    addChannel(2, {{.1f, .2f, .3f}, {.4f, .5f, .6f}, {.7f, .8f, .9f}, {1, 1, 1}});
    addChannel(3, {{5, 0, 0}, {5, 1, 0}, {5, 2, 0}, {5, 3, 0}}); // only the second component varies
    addChannel(4, {{7, 7, 7}, {7, 7, 7}, {7, 7, 7}, {7, 7, 7}});
    addChannel(5, {{1, 2, 3}, {1, 2, 3}, {1, 2, 3}, {1, 2, 3}});
    Node* node = Add("Sheet", sheet);
    node->userProperties["MapChannel:2"] = "Data FLOAT bm1";
    node->userProperties["MapChannel:5"] = "floatq";
    exporter->options.forceAllUVs = true;
    Export();

    QXMesh& mesh = *MeshOf("Sheet");
    ASSERT_EQ(mesh.GetChannelCount(), 2);
    const int vertex = FindVertex(mesh, {1, 0, -1}, {0, 1, 0}); // the host's vertex 1
    // Each character after FLOAT fills one component. Vertex 1 holds (.4, .5, .6): b takes the
    // third value, m turns the second into 1 - .5, and 1 gives the constant 1.
    float named[4] = {};
    mesh.GetChannelVertexData(vertex, 0, named);
    EXPECT_NEAR(named[0], .6f, 1e-6);
    EXPECT_NEAR(named[1], 1 - .5f, 1e-6);
    EXPECT_NEAR(named[2], 1, 1e-6);
    float unnamed[4] = {};
    // Channel 3 has no property, and its second value is turned like a v coordinate: the host's
    // (5, 1, 0) gives 5 and 1 - 1 = 0.
    mesh.GetChannelVertexData(vertex, 1, unnamed);
    EXPECT_EQ(unnamed[0], 5);
    EXPECT_EQ(unnamed[1], 1 - 1);
    const std::string& report = exporter->ReportText();
    EXPECT_NE(report.find("Unknown character 'q' at for component 0."), std::string::npos) << report;
}

TEST_F(MeshConversion, InstancesShareAMeshUnlessTheirMaterialsDiffer)
{
    auto* object = scene->Make<TriObject>(MakeSheet(1, 1, 1, 1));
    Node* nodes[] = {scene->AddNode("First", object), scene->AddNode("Second", object),
                     scene->AddNode("Painted", object)};
    nodes[2]->material = scene->Make<StandardMaterial>("Paint");
    Export();
    // One mesh for the two nodes without a material, one for the painted node.
    EXPECT_EQ(file->Count(QXClassIds::Mesh), 2);
    EXPECT_EQ(MeshOf("First"), MeshOf("Second"));
    EXPECT_NE(MeshOf("First"), MeshOf("Painted"));
}

TEST_F(MeshConversion, BaseShapeIsTakenAndTheHostsSceneStaysAsItWas)
{
    const Mesh sheet = MakeSheet(1, 1, 2, 2);
    auto* morpher = scene->Make<Morpher>();
    MorphChannel& channel = morpher->MakeChannel(1);
    channel.name = "Up";
    // At weight 100 the host shows the sheet at height 9, while the exported mesh must keep the
    // height 0 of the sheet below the modifier.
    channel.target = {{-1, -1, 9}, {1, -1, 9}, {-1, 1, 9}, {1, 1, 9}};
    channel.weight = 100;
    auto* below = scene->Make<TriObject>(sheet);
    Node* node = scene->AddNode("Face", scene->Make<DerivedObject>(below, std::vector<Modifier*>{morpher}));
    // Without a triangle mesh the conversion stops early.
    auto* second = scene->Make<Morpher>();
    auto* empty = scene->Make<ParametricObject>(GeometrySuperClass, BoxObjectClass, "Empty");
    scene->AddNode("Empty", scene->Make<DerivedObject>(empty, std::vector<Modifier*>{second}));
    exporter->options.ExportBlendShapes = true;
    Export();

    FindVertex(*MeshOf("Face"), {1, 0, 1}, {0, 1, 0});
    // The full conversion and the early stop must both leave the modifiers on; otherwise the node
    // would evaluate to height 0 below.
    EXPECT_FALSE(morpher->HasFlags(ModifierFlags::Disabled));
    EXPECT_FALSE(second->HasFlags(ModifierFlags::Disabled));
    const auto* seen = static_cast<const TriObject*>(node->Evaluate(0).object);
    EXPECT_EQ(seen->mesh.vertices[0].z, 9);
}

TEST_F(MeshConversion, InstancesShowTheSameShape)
{
    auto* morpher = scene->Make<Morpher>();
    MorphChannel& channel = morpher->MakeChannel(3);
    channel.name = "Up";
    channel.target = {{-1, -1, 9}, {1, -1, 9}, {-1, 1, 9}, {1, 1, 9}};
    channel.weight = 40;
    auto* object = scene->Make<DerivedObject>(scene->Make<TriObject>(MakeSheet(1, 1, 2, 2)),
                                              std::vector<Modifier*>{morpher});
    scene->AddNode("First", object);
    scene->AddNode("Second", object);
    exporter->options.ExportBlendShapes = true;
    Export();
    EXPECT_EQ(MeshOf("First"), MeshOf("Second"));
    // The mesh is shared, but each entity is asked for its weight: the host's 40 percent become
    // 0.4. Channel 3 is the only one in use and so gets index 0.
    for (const char* name : {"First", "Second"})
        EXPECT_FLOAT_EQ(Find(name)->GetShapeWeight(0), 0.4f) << name;
}

TEST_F(MeshConversion, WeightsFollowTheirPoints)
{
    Mesh box = MakeBox({0, 0, 0}, {1, 1, 1});
    // One weight for each of the 8 host points, which all vertices made from that point must
    // repeat. Point 5 carries .5f and is looked up on two of its sides.
    box.MakeVertexData(1) = {0, .1f, .2f, .3f, .4f, .5f, .6f, .7f};
    Add("Box", box);
    Export();
    QXMesh& mesh = *MeshOf("Box");
    ASSERT_EQ(mesh.GetVertexWeightCount(), 24);
    EXPECT_EQ(mesh.GetVertexWeight(FindVertex(mesh, {1, 1, 0}, {1, 0, 0})), .5f); // the host's (1, 0, 1)
    EXPECT_EQ(mesh.GetVertexWeight(FindVertex(mesh, {1, 1, 0}, {0, 1, 0})), .5f);
}
