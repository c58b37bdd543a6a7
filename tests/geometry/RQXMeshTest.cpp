/*
 * Checks the data of a mesh through its public calls: bounds, vertices and channels, faces and
 * their materials, and copying. The fixture makes the meshes, some of them as grids of w by h
 * cells with (w + 1) * (h + 1) vertices and two faces per cell, and the tests rely on these
 * numbers for their indexes. Several things are derived from others, such as bounds from positions
 * and material lists from faces, so many tests change the source and then ask for the result
 * again.
 */
#include "tests/geometry/MeshTest.h"

#include <vector>

using Flags = QXMeshFlags;

namespace {

// Wide enough for expected values that are written with four decimals.
constexpr float Tolerance = 1e-3f;

// Compares by distance, so the error may lie in any direction. A result that isn't a number fails
// too, since no comparison with it is true.
void ExpectNear(const JxVec3& actual, const JxVec3& expected)
{
    EXPECT_LT(JxLengthVec3(actual - expected), Tolerance)
        << actual.x << ' ' << actual.y << ' ' << actual.z << " instead of " << expected.x << ' ' << expected.y
        << ' ' << expected.z;
}

// Copies the list, so the result doesn't depend on what the mesh does with its own array later.
// The count starts at 0, which gives an empty list if the call doesn't set it.
std::vector<int> FacesOf(QXMesh& mesh, int material)
{
    int count = 0;
    const int* const faces = mesh.GetMaterialFaceList(material, count);
    return {faces, faces + count};
}

} // namespace

TEST_F(MeshTest, BoundsAreTheMeanTheFarthestVertexAndTheBox)
{
    QXMesh* const mesh = CreateMesh();
    EXPECT_EQ(mesh->GetRadius(), 0.0f);
    EXPECT_EQ(mesh->GetLocalBox(), (JxBox{{}, {}}));

    mesh->SetVertexCount(3);
    mesh->SetVertexPosition(1, {3, 0, 0});
    mesh->SetVertexPosition(2, {0, -6, 0});
    // The mean of the three positions, (0 + 3 + 0) / 3 and (0 + 0 - 6) / 3, and not the middle of
    // the box, which would be (1.5, -3, 0). The farthest vertex is the last one, 1 across and 4
    // down from the mean, hence the root of 17.
    EXPECT_EQ(mesh->GetBoxCenter(), (JxVec3{1, -2, 0}));
    EXPECT_FLOAT_EQ(mesh->GetRadius(), std::sqrt(17.0f));
    // The box has its upper corner first and its lower corner second.
    EXPECT_EQ(mesh->GetLocalBox(), (JxBox{{3, 0, 0}, {0, -6, 0}}));

    // Two targets that pull vertex 1 up by 3 and 4 together, while its base position counts for the box.
    QXBlendShapeData shapes;
    shapes.targets.Resize(2);
    shapes.targets[0].deltas.PushBack({1, {0, 3, 0}, {}});
    shapes.targets[1].deltas.PushBack({1, {-1, 1, 0}, {}});
    shapes.baseVertices.PushBack({1, {3, 0, 0}, {}});
    mesh->SetBlendShapes(shapes);
    EXPECT_FLOAT_EQ(mesh->GetRadius(), std::sqrt(17.0f) + 4.0f);
    // Upwards the pulls add up to 3 + 1 = 4. The pull of -1 along x goes inwards, and the upper x
    // stays 3 because the unshaped position counts as well.
    EXPECT_EQ(mesh->GetLocalBox(), (JxBox{{3, 4, 0}, {0, -6, 0}}));

    // A skin moves the vertices elsewhere, and has bounds of its own.
    JxArray<QXVertexBlendRecord> records;
    records.Resize(3);
    static_cast<RQXMesh*>(mesh)->SetBlendRecords(std::move(records), 2);
    // The blend records don't touch the positions, so the mesh is told to work out its bounds
    // anew. The 4 that the shapes added is gone then.
    mesh->PositionsChanged();
    EXPECT_EQ(mesh->GetLocalBox(), (JxBox{{3, 0, 0}, {0, -6, 0}}));
}

TEST_F(MeshTest, IndexesThatDontExistAreIgnored)
{
    // Has 3 * 2 = 6 vertices. Weights, lines and faces are brought to 6 too, so that 5 is the last
    // index everywhere and 6 the first that doesn't exist.
    QXMesh* const mesh = CreateWaves(2, 1);
    QXMaterial* const material = CreateMaterial();
    mesh->AddChannelEx(nullptr, false, QXChannelDataType::Float3);
    mesh->SetVertexWeightCount(6);
    mesh->SetLineCount(6);
    mesh->SetFaceCount(6);
    for (const auto& [index, exists] : {std::pair{-1, false}, {5, true}, {6, false}, {INT32_MIN, false}}) {
        SCOPED_TRACE(index);
        // What a read has to give: the value just written if the index exists, otherwise the
        // neutral value that the variable started with.
        const auto expected = [&](auto value, decltype(value) neutral = {}) {
            return exists ? value : neutral;
        };

        mesh->SetVertexColor(index, 0x11);
        mesh->SetVertexSpecularColor(index, 0x22);
        mesh->SetVertexNormal(index, {1, 2, 3});
        mesh->SetVertexPosition(index, {4, 5, 6});
        mesh->SetVertexUV(index, 7, 8);
        mesh->SetVertexWeight(index, 9);
        EXPECT_EQ(mesh->GetVertexColor(index), expected(0x11u));
        EXPECT_EQ(mesh->GetVertexSpecularColor(index), expected(0x22u));
        JxVec3 normal, position;
        mesh->GetVertexNormal(index, normal);
        mesh->GetVertexPosition(index, position);
        EXPECT_EQ(normal, expected(JxVec3{1, 2, 3}));
        EXPECT_EQ(position, expected(JxVec3{4, 5, 6}));
        float u = 0, v = 0;
        mesh->GetVertexUV(index, u, v);
        // Puts both coordinates into one number, 7 + 10 * 8 = 87.
        EXPECT_EQ(u + 10 * v, expected(87.0f));
        EXPECT_EQ(mesh->GetVertexWeight(index), expected(9.0f));
        const float values[] = {1, 2, 3};
        float read[3] = {};
        mesh->SetChannelVertexData(index, 0, values);
        mesh->GetChannelVertexData(index, 0, read);
        EXPECT_EQ(read[2], expected(3.0f));

        int a = 0, b = 0, c = 0;
        mesh->SetFaceVertexIndices(index, 1, 2, 4);
        mesh->GetFaceVertexIndices(index, a, b, c);
        EXPECT_EQ(a + b + c, expected(7));
        mesh->SetFaceMaterial(index, material);
        EXPECT_EQ(mesh->GetFaceMaterial(index), expected(material));
        // A face has corners 0 to 2, so corner 3 gives null even for a face that exists.
        EXPECT_EQ(mesh->GetFaceVertex(index, 3), nullptr);
        EXPECT_EQ(mesh->GetFaceVertex(index, 2) != nullptr, exists);
        // Compares addresses, not values: a missing face gives the shared zero vector, while an
        // existing one must give its own normal even if that is zero.
        EXPECT_EQ(&mesh->GetFaceNormal(index) == &JxZeroVec3, !exists);
        int from = 0, to = 0;
        mesh->SetLine(index, 3, 4);
        mesh->GetLine(index, from, to);
        EXPECT_EQ(from + to, expected(7));
    }
}

TEST_F(MeshTest, TextureCoordinatesOfChannelsStandWhereTheirFlagsSay)
{
    QXMesh* const mesh = CreateWaves(4, 4);
    QXMaterial* const material = CreateMaterial();
    const int own = mesh->AddChannel(material, true);
    // A material has one channel at most when added this way, so the second call returns the first
    // channel. Without a material the call is refused, while AddChannelEx accepts that.
    EXPECT_EQ(mesh->AddChannel(material, true), own);
    EXPECT_EQ(mesh->AddChannel(nullptr, true), -1);
    const int shared = mesh->AddChannel(CreateMaterial(), false);
    mesh->SetChannelFlags(shared, mesh->GetChannelFlags(shared) | QXChannelFlags::BaseUVs);
    const int single = mesh->AddChannelEx(nullptr, true, QXChannelDataType::Float1);

    // The strides tell where the coordinates stand: inside vertices of 32 bytes, in an array of
    // two floats, or in one of single floats. The shared channel points to the coordinates of the
    // mesh itself.
    EXPECT_EQ(mesh->GetUVArray().stride, 32u);
    EXPECT_EQ(mesh->GetUVArray(own).stride, 8u);
    EXPECT_EQ(mesh->GetUVArray(shared).data, mesh->GetUVArray().data);
    EXPECT_EQ(mesh->GetUVArray(single).stride, 4u);
    EXPECT_EQ(mesh->GetUVArray(single + 1).data, nullptr);

    for (int channel = QXMesh::BaseChannel; channel <= single; ++channel) {
        SCOPED_TRACE(channel);
        // The other two channels have no pair of coordinates of their own. Writing to them does
        // nothing, and reading leaves the -1 that was put in before.
        const bool hasOwn = channel == QXMesh::BaseChannel || channel == own;
        float u = -1, v = -1;
        mesh->SetVertexUV(7, 5.0f + static_cast<float>(channel), 9.0f, channel);
        mesh->GetVertexUV(7, u, v, channel);
        EXPECT_EQ(u, hasOwn ? 5.0f + static_cast<float>(channel) : -1.0f);
        EXPECT_EQ(v, hasOwn ? 9.0f : -1.0f);
    }

    // A channel keeps what it has when vertices are added.
    mesh->SetVertexCount(100);
    // The channel still has 5 + 0 and 9, its own number being 0, although the mesh grew from 25 to
    // 100 vertices. The new ones start at zero.
    EXPECT_EQ(mesh->GetUVArray(own)[7], (JxVec2{5, 9}));
    EXPECT_EQ(mesh->GetUVArray(own)[99], JxVec2());
}

TEST_F(MeshTest, NormalsFollowWhenAMeshIsMoved)
{
    // The lit mode must make no difference to how the normals are turned.
    for (QXLitMode mode : {QXLitMode::Lit, QXLitMode::Prelit}) {
        SCOPED_TRACE(static_cast<int>(mode));
        QXMesh* const mesh = CreateMesh();
        mesh->SetLitMode(mode);
        mesh->SetVertexCount(3);
        mesh->SetVertexPosition(1, {1, 0, 0});
        mesh->SetVertexPosition(2, {0, 1, 0});
        mesh->SetFaceCount(1);
        mesh->SetFaceVertexIndices(0, 0, 1, 2);
        mesh->BuildNormals();
        // Fetched once and used to the end, also for writing, so the array has to stay where it is
        // while the mesh is moved.
        const QXVertexArray<JxVec3> normals = mesh->GetNormalArray();
        ExpectNear(normals[2], {0, 0, 1});

        // Half a turn about the y axis
        mesh->RotateVertices(JxAxisY, 3.14159265f);
        ExpectNear(mesh->GetPositionArray()[1], {-1, 0, 0});
        ExpectNear(mesh->GetFaceNormal(0), {0, 0, -1});
        ExpectNear(normals[2], {0, 0, -1});

        const JxVec3 pivot{-1, 0, 0};
        normals[2] = {0.6f, 0, 0.8f};
        // The pivot is where vertex 1 lies, so that one stays. Vertex 2 goes from (0, 1, 0) to -1
        // + 1 * 4 = 3 and 1 * 3 = 3. Its normal is multiplied by the factors, 0.6 * 4 = 2.4 and
        // 0.8 * 3 = 2.4, and brought back to length 1.
        mesh->ScaleVertices(4, 3, 3, &pivot);
        ExpectNear(mesh->GetPositionArray()[1], {-1, 0, 0});
        ExpectNear(mesh->GetPositionArray()[2], {3, 3, 0});
        ExpectNear(normals[2], {0.7071f, 0, 0.7071f});

        mesh->ReverseWinding();
        int a = 0, b = 0, c = 0;
        mesh->GetFaceVertexIndices(0, a, b, c);
        // The second and third corners change places, which turns the face normal round, and the
        // normals of the vertices are negated to match.
        EXPECT_EQ(b, 2);
        ExpectNear(mesh->GetFaceNormal(0), {0, 0, 1});
        ExpectNear(normals[2], {-0.7071f, 0, -0.7071f});
    }
}

TEST_F(MeshTest, FacesWithoutUseOrAreaHaveZeroNormals)
{
    QXMesh* const mesh = CreateMesh();
    mesh->SetFaceCount(2);
    mesh->SetFaceVertexIndices(0, 0, 1, 900); // beyond the vertices that come later
    // These corners will lie on one line, so the face has no area and no direction.
    mesh->SetFaceVertexIndices(1, 0, 1, 2);
    mesh->SetVertexCount(4);
    mesh->SetVertexPosition(1, {1, 1, 1});
    mesh->SetVertexPosition(2, {2, 2, 2});
    mesh->BuildNormals();
    EXPECT_EQ(mesh->GetFaceNormal(0), JxZeroVec3);
    EXPECT_EQ(mesh->GetFaceNormal(1), JxZeroVec3);
    // No face adds anything to these vertices, and a sum of zero has to stay zero instead of being
    // divided by its length.
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(mesh->GetNormalArray()[i], JxZeroVec3);
}

TEST_F(MeshTest, FacesAreListedByMaterial)
{
    QXMesh* const mesh = CreateWaves(2, 2);
    QXMaterial* const wood = CreateMaterial();
    QXMaterial* const stone = CreateMaterial();
    QXMaterial* const glass = CreateMaterial();
    EXPECT_EQ(mesh->GetMaterialCount(), 0);

    mesh->SetMeshMaterial(wood);
    EXPECT_EQ(FacesOf(*mesh, 0), (std::vector{0, 1, 2, 3, 4, 5, 6, 7}));

    // There are only 8 faces, so 99 has to be passed over without spoiling the others.
    const int some[] = {1, 4, 99};
    mesh->SetFacesMaterial(some, 3, stone);
    mesh->SetFaceMaterial(7, nullptr);
    // Glass is given to a face and taken away at once, so the mesh has met a material that no face
    // uses any more.
    mesh->SetFaceMaterial(2, glass);
    mesh->SetFaceMaterial(2, wood);
    ASSERT_EQ(mesh->GetMaterialCount(), 2) << "no face has glass any more";
    EXPECT_EQ(mesh->GetMaterial(1), stone);
    EXPECT_EQ(FacesOf(*mesh, 0), (std::vector{0, 2, 3, 5, 6}));
    EXPECT_EQ(FacesOf(*mesh, 1), (std::vector{1, 4}));

    mesh->ReplaceMaterial(stone, wood, true);
    ASSERT_EQ(mesh->GetMaterialCount(), 1);
    // All but face 7, which has no material and so isn't touched by the replacement.
    EXPECT_EQ(FacesOf(*mesh, 0).size(), 7u);
    mesh->SetMeshMaterial(glass);
    EXPECT_EQ(mesh->GetFaceMaterial(7), glass) << "also the face that had no material";
    mesh->ReplaceMaterial(glass, nullptr);
    EXPECT_EQ(mesh->GetMaterialCount(), 0);
    // Null stands for having no material, and can be replaced like any other.
    mesh->ReplaceMaterial(nullptr, stone);
    EXPECT_EQ(mesh->GetFaceMaterial(3), stone);
}

TEST_F(MeshTest, MaterialsThatBecameOneAreReplacedAsOne)
{
    QXMesh* const mesh = CreateWaves(2, 1);
    QXMaterial* const brick = CreateMaterial();
    QXMaterial* const stone = CreateMaterial();
    for (int face = 0; face < 4; ++face)
        mesh->SetFaceMaterial(face, face % 2 == 0 ? brick : stone);
    // Faces 1 and 3 come to brick by replacement, the other two had it from the start. The next
    // replacement and the deletion must reach both kinds.
    mesh->ReplaceMaterial(stone, brick, false);
    QXMaterial* const gold = CreateMaterial();
    mesh->ReplaceMaterial(brick, gold, false);
    for (int face = 0; face < 4; ++face)
        EXPECT_EQ(mesh->GetFaceMaterial(face), gold);
    context->DestroyObject(gold);
    for (int face = 0; face < 4; ++face)
        EXPECT_EQ(mesh->GetFaceMaterial(face), nullptr);
}

TEST_F(MeshTest, DeletedMaterialsLeaveFacesAndChannels)
{
    QXMesh* const mesh = CreateWaves(2, 1);
    QXMaterial* const deleted = CreateMaterial();
    QXMaterial* const kept = CreateMaterial();
    mesh->SetFaceMaterial(0, deleted);
    mesh->SetFaceMaterial(1, kept);
    mesh->AddChannel(deleted, false);
    mesh->AddChannel(kept, false);
    context->DestroyObject(deleted);
    EXPECT_EQ(mesh->GetFaceMaterial(0), nullptr);
    EXPECT_EQ(mesh->GetFaceMaterial(1), kept);
    // The channel goes away with its material and the one after it moves down to 0, whereas a face
    // stays and only loses its material.
    ASSERT_EQ(mesh->GetChannelCount(), 1);
    EXPECT_EQ(mesh->GetChannelMaterial(0), kept);
}

TEST_F(MeshTest, CopiesHaveAllThatIsDrawn)
{
    QXMesh* const mesh = CreateWaves(3, 3);
    QXMaterial* const material = CreateMaterial();
    mesh->SetFaceMaterial(5, material);
    mesh->BuildNormals();
    mesh->SetMeshFlags(mesh->GetMeshFlags() | Flags::KeepsTangents);
    mesh->AddChannel(material, true);
    mesh->AddChannelEx(nullptr, false, QXChannelDataType::Float4);
    mesh->AddChannel(CreateMaterial(), false);
    // Adding the material a second time would return channel 0, so the channel is made with
    // another material and given this one afterwards. The copy must still have three channels.
    mesh->SetChannelMaterial(2, material); // two channels of one material
    const float values[] = {1, 2, 3, 4};
    mesh->SetChannelVertexData(6, 1, values);
    mesh->SetVertexUV(6, 0.25f, 0.75f, 2);
    mesh->SetVertexWeightCount(16);
    mesh->SetVertexWeight(9, 0.5f);
    QXBlendShapeData shapes;
    shapes.names.PushBack("smile");
    shapes.targets.Resize(1);
    // A pull of 8 makes the radius larger, so the comparison of radii at the end also covers the
    // shapes.
    shapes.targets[0].deltas.PushBack({2, {0, 0, 8}, {}});
    shapes.baseVertices.PushBack({2, {}, {}});
    mesh->SetBlendShapes(shapes);

    auto* const copy = static_cast<QXMesh*>(context->CopyObject(mesh));
    ASSERT_NE(copy, nullptr);
    EXPECT_EQ(copy->GetVertexCount(), 16);
    EXPECT_EQ(copy->GetPositionArray()[9], mesh->GetPositionArray()[9]);
    EXPECT_EQ(copy->GetFaceNormal(5), mesh->GetFaceNormal(5));
    EXPECT_EQ(copy->GetFaceMaterial(5), material);
    EXPECT_EQ(copy->GetFaceMaterial(4), nullptr);
    ASSERT_EQ(copy->GetChannelCount(), 3);
    float read[4] = {};
    copy->GetChannelVertexData(6, 1, read);
    // The last of four values shows that the channel was copied with its full width.
    EXPECT_EQ(read[3], 4.0f);
    EXPECT_EQ(copy->GetUVArray(2)[6], (JxVec2{0.25f, 0.75f}));
    EXPECT_EQ(copy->GetVertexWeight(9), 0.5f);
    EXPECT_EQ(copy->FindBlendShape("smile"), 0);
    EXPECT_EQ(copy->FindBlendShape("frown"), -1);
    EXPECT_EQ(copy->GetRadius(), mesh->GetRadius());
}

TEST_F(MeshTest, MaterialsDecideWhetherAMeshIsTransparent)
{
    QXMesh* const mesh = CreateWaves(1, 1);
    QXMaterial* const material = CreateMaterial();
    mesh->SetFaceMaterial(1, material);
    EXPECT_FALSE(mesh->IsDrawnTransparent());
    material->SetAlphaBlend(true);
    material->SetDestBlend(QXBlendFactor::InverseSourceAlpha);
    EXPECT_TRUE(mesh->IsDrawnTransparent());
    // The material is still transparent, but no face uses it any more, so the mesh isn't. Forcing
    // works without any material.
    mesh->SetFaceMaterial(1, nullptr);
    EXPECT_FALSE(mesh->IsDrawnTransparent());
    mesh->ForceTransparent(true);
    EXPECT_TRUE(mesh->IsDrawnTransparent());
}
