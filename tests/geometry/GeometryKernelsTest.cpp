/*
 * Holds two kernel tables against slower references: normals against the vector functions of the
 * math library, rays against a mesh taken apart into single faces. The fixture puts the table
 * under test into a shared selection, so the mesh code that a test calls needs no word of it. The
 * last test doesn't switch tables: it reads a texture's alpha through the picking threshold, then
 * sends rays through a mesh that wears the texture.
 */
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/material/QXTexture.h"
#include "mathlib/math/JxIntersect.h"
#include "tests/geometry/MeshTest.h"
#include "tests/mathlib/RandomMath.h"

#include <limits>
#include <vector>

namespace {

/// Each test runs with both tables.
class GeometryKernelsTest : public MeshTest, public testing::WithParamInterface<const GeometryKernelTable*>
{
protected:
    // The selection outlives the test object, so the destructor puts the plain table back; later
    // tests would otherwise run with whichever table came last.
    GeometryKernelsTest() { QXSelectGeometryKernels(*GetParam()); }
    ~GeometryKernelsTest() override { QXSelectGeometryKernels(PlainGeometryKernels); }
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Tables, GeometryKernelsTest,
                         testing::Values(&PlainGeometryKernels, &SseGeometryKernels), [](const auto& table) {
                             return table.param == &PlainGeometryKernels ? "Plain" : "Sse";
                         });

TEST_P(GeometryKernelsTest, NormalsAreUnitVectorsWhateverTheCount)
{
    RandomMath random;
    // Zero must do nothing; the others lie below, at and above multiples of four, where code that
    // takes four at a time has a rest to finish.
    for (int count : {0, 1, 3, 4, 5, 9, 1000}) {
        SCOPED_TRACE(count);
        // Face i takes the vertices i to i + 2, so the last face needs two more than count. These
        // two also show that normalizing stops at count: their normals keep a random length in the
        // expected copy.
        std::vector<QXMeshVertex> vertices(static_cast<std::size_t>(count + 2));
        std::vector<QXMeshFace> faces(static_cast<std::size_t>(count));
        std::vector<std::uint32_t> indices;
        for (QXMeshVertex& vertex : vertices)
            vertex = {random.Vec3(10), random.Vec3(10), {7, 8}};
        // From far too small to far too large for the squares of single precision, and without area.
        const float scales[] = {1.0f, 1e-12f, 1e12f, 0.0f};
        for (int i = 0; i < count; ++i) {
            vertices[static_cast<std::size_t>(i)].normal *= scales[i % 4];
            // Faces 0, 7, 14 and so on use their first corner twice. One edge then has no length,
            // and the cross product is zero.
            for (int corner : {0, 1, i % 7 == 0 ? 0 : 2})
                indices.push_back(static_cast<std::uint32_t>(i + corner));
            faces[static_cast<std::size_t>(i)].group = 5;
        }
        // The kernel works in place, so the reference has to be made from a copy before it runs.
        std::vector<QXMeshVertex> expected = vertices;
        for (int i = 0; i < count; ++i)
            expected[static_cast<std::size_t>(i)].normal.Normalize();

        QXNormalizeVertexNormals(vertices.data(), count);
        QXBuildFaceNormals(faces.data(), indices.data(), count, vertices.data());
        for (std::size_t i = 0; i < vertices.size(); ++i) {
            EXPECT_LT(JxLengthVec3(vertices[i].normal - expected[i].normal), 1e-5f) << i;
            EXPECT_EQ(vertices[i].uv, (JxVec2{7, 8}));
        }
        for (std::size_t i = 0; i < faces.size(); ++i) {
            const JxVec3& a = vertices[indices[3 * i]].position;
            const JxVec3 normal = JxNormalizeVec3(JxCrossVec3(vertices[indices[3 * i + 1]].position - a,
                                                              vertices[indices[3 * i + 2]].position - a));
            EXPECT_LT(JxLengthVec3(faces[i].normal - normal), 1e-3f) << i;
            EXPECT_EQ(faces[i].group, 5);
        }
    }
}

TEST_P(GeometryKernelsTest, ARayHitsAMeshWhereItHitsItsFaces)
{
    RandomMath random;
    QXMesh* const mesh = CreateWaves(10, 10);
    QXMaterial* const material = CreateMaterial();
    material->SetTwoSided(true);
    // Every other face gets the two-sided material, so whether a ray from behind hits depends on
    // the face as well as on the flags.
    for (int face = 0; face < mesh->GetFaceCount(); face += 2)
        mesh->SetFaceMaterial(face, material);
    // The same faces, each as a mesh that is too small for the look at the sides of its vertices.
    std::vector<QXMesh*> singles;
    for (int face = 0; face < mesh->GetFaceCount(); ++face) {
        QXMesh* const single = singles.emplace_back(CreateMesh());
        single->SetVertexCount(3);
        single->SetFaceCount(1);
        single->SetFaceVertexIndices(0, 0, 1, 2);
        single->SetFaceMaterial(0, mesh->GetFaceMaterial(face));
        for (int corner = 0; corner < 3; ++corner)
            single->SetVertexPosition(corner, mesh->GetFaceVertex(face, corner)->position);
    }

    int hits = 0;
    for (int round = 0; round < 300; ++round) {
        SCOPED_TRACE(round);
        const JxVec3 origin = JxVec3{5, 5, 0} + random.Vec3(8);
        const JxVec3 target = JxVec3{5, 5, 0} + random.Vec3(4);
        // Origin plus direction reaches a thousandth of the way to the target, four fifths of it,
        // or twice as far, which matters to the rays taken as segments.
        const float length = round % 3 == 0 ? 1e-3f : round % 3 == 1 ? 0.8f : 2.0f;
        const JxRay ray{origin, (target - origin) * length};
        for (std::uint32_t flags : {0u, +QXRayFlags::Segment, +QXRayFlags::AllTwoSided,
                                    QXRayFlags::Segment | QXRayFlags::IgnoreTwoSided}) {
            QXRayHit nearest;
            nearest.distance = 1e30f;
            int expected = 0;
            for (std::size_t face = 0; face < singles.size(); ++face) {
                QXRayHit hit;
                if (QXIntersectRayMesh(*singles[face], ray, flags, &hit) == 0)
                    continue;
                ++expected;
                // At equal distances the lower face number stays, and the large mesh has to decide
                // in the same way.
                if (hit.distance < nearest.distance) {
                    nearest = hit;
                    nearest.face = static_cast<int>(face);
                }
            }
            QXRayHit hit;
            // Without AnyHit the result counts the faces that were hit, not just the nearest. With
            // it the result is 1 or 0, and no place for a hit is needed.
            ASSERT_EQ(QXIntersectRayMesh(*mesh, ray, flags, &hit), expected);
            EXPECT_EQ(QXIntersectRayMesh(*mesh, ray, flags | QXRayFlags::AnyHit, nullptr), expected != 0);
            hits += expected;
            if (expected == 0)
                continue;
            EXPECT_EQ(hit.face, nearest.face);
            // Compared without a tolerance: the large mesh must arrive at the very number that the
            // single face gives.
            EXPECT_EQ(hit.distance, nearest.distance);
            // The texture lies flat over the mesh.
            EXPECT_NEAR(hit.u, hit.point.x / 10, 1e-3f);
            EXPECT_NEAR(hit.v, hit.point.y / 10, 1e-3f);
        }
    }
    EXPECT_GT(hits, 300);
}

TEST_F(MeshTest, OnlyOpaqueTexelsArePicked)
{
    auto* const texture = Create<QXTexture>(QXClassIds::Texture);
    texture->Create(256, 1);
    auto* const pixels = reinterpret_cast<std::uint32_t*>(texture->SlotPixels(0));
    for (int column = 0; column < 256; ++column)
        pixels[column] = static_cast<std::uint32_t>(column) << 24;
    QXMaterial* const material = CreateMaterial();
    // The alpha of a column is its number: the threshold at which picking passes through tells the column.
    const auto columnAt = [&](float u) {
        int column = -1;
        for (std::uint32_t threshold = 1; threshold < 256; ++threshold) {
            texture->SetPickThreshold(threshold);
            if (QXTestMaterialTexelAlpha(*material, u, 0.0f))
                column = static_cast<int>(threshold);
        }
        return column;
    };
    EXPECT_TRUE(QXTestMaterialTexelAlpha(*material, 0, 0)) << "without a texture";
    material->SetMainTexture(texture);
    EXPECT_TRUE(QXTestMaterialTexelAlpha(*material, 0, 0)) << "without a threshold";

    constexpr float infinite = std::numeric_limits<float>::infinity();
    constexpr int none = -1;
    struct Case
    {
        std::uint32_t mode;
        float u;
        int column;
    };
    // The column is the fraction times 255, cut to a whole number: wrapping turns -0.25 into 0.75,
    // which gives 191.25 and so 191, and 7.5 into 0.5, which gives 127. Wrapping 1.0 ends at
    // column 0 and so at none, while clamping 1.5 stops at 1 and gives 255.
    for (const Case& test :
         {Case{QXAddressMode::Wrap, -0.25f, 191}, Case{QXAddressMode::Wrap, 1.0f, none},
          Case{QXAddressMode::Wrap, 7.5f, 127}, Case{QXAddressMode::Wrap, infinite, none},
          Case{QXAddressMode::Mirror, 1.25f, 191}, Case{QXAddressMode::Mirror, -0.25f, 191},
          Case{QXAddressMode::Clamp, 1.5f, 255}, Case{QXAddressMode::Clamp, -infinite, none},
          Case{QXAddressMode::Border, 1.0f, 255}, Case{0, 0.5f, 127}, Case{0, 1.5f, none}}) {
        material->SetTextureAddressMode(test.mode);
        EXPECT_EQ(columnAt(test.u), test.column) << "mode " << test.mode << ", u " << test.u;
    }

    // The key colour decides alone, and what isn't in memory counts as opaque.
    texture->EnableKeyColor(true);
    EXPECT_EQ(columnAt(0.5f), none);
    texture->SetKeyColor(0x102030);
    EXPECT_EQ(columnAt(0.5f), 255);
    texture->EnableKeyColor(false);
    auto* const unloaded = Create<QXTexture>(QXClassIds::Texture);
    unloaded->SetSlotFileName(0, "leaf.dds");
    unloaded->SetPickThreshold(255);
    material->SetMainTexture(unloaded);
    EXPECT_TRUE(QXTestMaterialTexelAlpha(*material, 0.5f, 0.5f));
    material->SetMainTexture(texture);

    // A mesh with that texture is hit through its left half, which is nearly transparent.
    QXMesh* const mesh = CreateWaves(1, 1);
    mesh->SetMeshMaterial(material);
    material->SetTextureAddressMode(QXAddressMode::Clamp);
    // Has to be set again, as columnAt left 255. At 0.2 the alpha is about 51 and falls short of
    // 128; at 0.8 it is about 204 and passes.
    texture->SetPickThreshold(128);
    for (float x : {0.2f, 0.8f}) {
        const JxRay ray{{x, 0.1f, 9}, {0, 0, -1}};
        EXPECT_EQ(QXIntersectRayMesh(*mesh, ray, 0, nullptr), x > 0.5f);
        EXPECT_EQ(QXIntersectRayMesh(*mesh, ray, QXRayFlags::IgnoreAlpha, nullptr), 1);
    }
}
