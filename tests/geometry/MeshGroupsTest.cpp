/*
 * Checks how a mesh divides its faces among materials and channels by comparing lists of
 * triangles. One list is read from the mesh's own faces, the other from the primitives of a
 * material group or from the indexes of a channel. Where the order of drawing is free, both are
 * brought into a common order first. Other tests change or remove materials below a channel, load
 * a state over them, and destroy a mesh to see its rasterizer indexes freed. The last one follows
 * triangles through a map of split vertices.
 */
#include "Sources/files/QXFile.h"
#include "geometry/mesh/QXVertexSplitMap.h"
#include "render/rasterizer/QXRasterizerObjects.h"
#include "tests/geometry/MeshTest.h"
#include "tests/support/RenderEngineTest.h"

#include <algorithm>
#include <array>
#include <vector>

namespace {
using Triangles = std::vector<std::array<std::uint32_t, 3>>;

/// Sorted, each from its lowest corner on.
Triangles Sorted(Triangles triangles)
{
    // Turning a triangle keeps its winding: {5, 2, 3} becomes {2, 3, 5}, but the reversed {5, 3,
    // 2} becomes {2, 5, 3}. A flipped face is therefore still noticed.
    for (auto& triangle : triangles)
        std::rotate(triangle.begin(), std::min_element(triangle.begin(), triangle.end()), triangle.end());
    std::sort(triangles.begin(), triangles.end());
    return triangles;
}

// Keeps the order of the mesh; a null material gives the faces that have none.
Triangles FacesWith(QXMesh& mesh, const QXMaterial* material)
{
    Triangles triangles;
    const std::uint32_t* index = mesh.GetFaceIndexArray();
    for (int face = 0; face < mesh.GetFaceCount(); ++face, index += 3)
        if (mesh.GetFaceMaterial(face) == material)
            triangles.push_back({index[0], index[1], index[2]});
    return triangles;
}

/// What the rasterizer gets to draw, in vertices of the mesh.
Triangles DrawnWith(QXMaterialGroup& group)
{
    Triangles triangles;
    group.ForEachPrimitive([&](const QX65KPrimitive& primitive) {
        EXPECT_EQ(primitive.indexCount, primitive.indices.Count());
        EXPECT_LE(primitive.vertexCount, 65535);
        for (int i = 0; i < primitive.indices.Count(); i += 3) {
            triangles.emplace_back();
            for (int corner = 0; corner < 3; ++corner) {
                // An index is a place in the primitive's vertex list: with the list {7, 9, 12},
                // index 1 means vertex 9. Without a list it is the vertex itself.
                const int place = primitive.indices[i + corner];
                triangles.back()[corner] =
                    primitive.vertexList.IsEmpty() ? place : primitive.vertexList[place];
            }
        }
    });
    return triangles;
}

Triangles TrianglesOf(const QXMeshChannel& channel)
{
    JxArray<std::uint32_t> indices;
    channel.CollectVertexIndices(indices);
    Triangles triangles;
    for (int i = 0; i < indices.Count(); i += 3)
        triangles.push_back({indices[i], indices[i + 1], indices[i + 2]});
    return triangles;
}

} // namespace

// Goes from small meshes to ones with more vertices than a primitive can hold. A grid of 255 by
// 255 has 256 * 256 = 65536 vertices, one above the limit of 65535, so it needs one further
// primitive.
TEST_F(MeshTest, MaterialsDrawTheirFaces)
{
    struct Case
    {
        int columns;
        int rows;
        int materialCount;
        int subPrimitives; ///< of the first material
    };
    for (const Case& test :
         {Case{5, 5, 1, 0}, Case{20, 20, 40, 0}, Case{255, 255, 1, 1}, Case{300, 300, 2, 1}}) {
        SCOPED_TRACE(testing::Message()
                     << test.columns << " columns, " << test.materialCount << " materials");
        QXMesh* const mesh = CreateWaves(test.columns, test.rows);
        std::vector<QXMaterial*> materials;
        for (int i = 0; i < test.materialCount; ++i)
            materials.push_back(CreateMaterial());
        // Deals the faces out in turn, so those of one material are scattered over the whole mesh.
        for (int face = 0; face < mesh->GetFaceCount(); ++face)
            mesh->SetFaceMaterial(face, materials[face % test.materialCount]);
        ASSERT_EQ(mesh->GetMaterialCount(), test.materialCount);
        const auto& groups = static_cast<RQXMesh*>(mesh)->GetGroups();
        // Group 0 is for faces without material and is empty here, so material i has group i + 1.
        EXPECT_EQ(groups[1]->subPrimitives.Count(), test.subPrimitives);
        EXPECT_EQ(groups[0]->indexCount, 0);
        for (int i = 0; i < test.materialCount; ++i)
            EXPECT_TRUE(Sorted(DrawnWith(*groups[i + 1])) == Sorted(FacesWith(*mesh, materials[i])));
    }
}

TEST_F(MeshTest, FacesStayInOrderWithoutVertexCache)
{
    auto* const manager = new RQXRenderManager(context);
    manager->GetSettings().vertexCache = 0;
    QXMesh* const mesh = CreateWaves(5, 5);
    QXMaterial* const material = CreateMaterial();
    mesh->SetMeshMaterial(material);
    EXPECT_EQ(mesh->GetMaterialCount(), 1);
    const auto& groups = static_cast<RQXMesh*>(mesh)->GetGroups();
    EXPECT_TRUE(groups[1]->indices.IsEmpty()) << "the mesh's own indexes will do";
    // Taking one face away means that the group no longer covers the whole mesh and can't rely on
    // the mesh's indexes.
    mesh->SetFaceMaterial(0, nullptr);
    EXPECT_EQ(mesh->GetMaterialCount(), 1);
    // Compared without sorting, so the order of the faces and the first corner of each must be
    // kept too.
    EXPECT_EQ(DrawnWith(*groups[1]), FacesWith(*mesh, material));
}

TEST_F(MeshTest, ChannelsDrawTheFacesTheyAreGiven)
{
    QXMesh* const mesh = CreateWaves(3, 3);
    std::vector<QXMaterial*> materials;
    for (int i = 0; i < 3; ++i) {
        materials.push_back(CreateMaterial());
        for (int face = i; face < mesh->GetFaceCount(); face += 3)
            mesh->SetFaceMaterial(face, materials.back());
    }
    const int index = mesh->AddChannel(materials[0], true);
    const QXMeshChannel& channel = *static_cast<RQXMesh*>(mesh)->ChannelAt(index);
    EXPECT_TRUE(TrianglesOf(channel).empty()) << "all faces need no list";

    const std::uint32_t own[] = {4, 5, 6, 0, 1, 99, 3, 2, 1};
    EXPECT_TRUE(mesh->SetChannelFaces(index, 9, own));
    // A triangle with a bad corner is left out as a whole, and the ones around it stay.
    EXPECT_EQ(TrianglesOf(channel), (Triangles{{4, 5, 6}, {3, 2, 1}})) << "vertex 99 doesn't exist";

    // Refused are a material named twice, the number 3 where 0 to 2 exist, and a negative one. The
    // call after that names a channel that doesn't exist.
    for (const std::vector<int>& refused : {std::vector{1, 1}, {3}, {-1}})
        EXPECT_FALSE(mesh->SetChannelGroups(index, refused.data(), static_cast<int>(refused.size())));
    EXPECT_FALSE(mesh->SetChannelGroups(index + 1, nullptr, 0));
    const int last[] = {2};
    EXPECT_TRUE(mesh->SetChannelGroups(index, last, 1));
    EXPECT_EQ(TrianglesOf(channel), FacesWith(*mesh, materials[2]));
    // Vertex 15 is the last of the 4 by 4 vertices; its coordinates must survive the change of
    // faces.
    EXPECT_EQ(mesh->GetUVArray(index)[15], (JxVec2{1, 1})) << "the data stay";

    // A channel that can use the buffers of the materials follows them when their numbers change.
    mesh->SetChannelFlags(index,
                          QXChannelFlags::Active | QXChannelFlags::MayDrawGroups | QXChannelFlags::BaseUVs);
    EXPECT_TRUE(mesh->SetChannelGroups(index, last, 1));
    // Removing material 1 moves the third material from number 2 to 1. The channel stores numbers,
    // so it has to be renumbered or it would point past the end.
    mesh->ReplaceMaterial(materials[1], nullptr);
    ASSERT_EQ(channel.materials.Count(), 1);
    EXPECT_EQ(mesh->GetMaterial(channel.materials[0]), materials[2]);
    mesh->SetChannelFlags(index, QXChannelFlags::Active | QXChannelFlags::ListedGroups);
    // The channel now needs a list of its own, which must be made from the renumbered material.
    EXPECT_EQ(TrianglesOf(channel), FacesWith(*mesh, materials[2]));

    // It draws nothing, and not all, when the last of them is gone.
    mesh->SetChannelFlags(index,
                          QXChannelFlags::Active | QXChannelFlags::MayDrawGroups | QXChannelFlags::BaseUVs);
    const int first[] = {0};
    EXPECT_TRUE(mesh->SetChannelGroups(index, first, 1));
    mesh->ReplaceMaterial(materials[0], nullptr);
    ASSERT_EQ(mesh->GetMaterialCount(), 1);
    EXPECT_FALSE(channel.IsPass());
}

// The channel names material 1, but the loaded state has no materials. The channel itself must
// outlast the loading without that number.
TEST_F(MeshTest, ChannelsForgetMaterialsThatALoadedStateReplaces)
{
    QXMesh* const mesh = CreateWaves(2, 2);
    for (int face = 0; face < 2; ++face)
        mesh->SetFaceMaterial(face, CreateMaterial());
    const int index = mesh->AddChannel(CreateMaterial(), true);
    mesh->SetChannelFlags(index,
                          QXChannelFlags::Active | QXChannelFlags::MayDrawGroups | QXChannelFlags::BaseUVs);
    const int second[] = {1};
    EXPECT_TRUE(mesh->SetChannelGroups(index, second, 1));
    QXSceneFile file(context);
    // The saved state is a temporary that lives until the end of the whole expression, so the raw
    // pointer is valid while it is loaded.
    EXPECT_EQ(mesh->LoadState(CreateWaves(2, 2)->SaveState(nullptr, ~0u).get(), &file), 0);
    EXPECT_EQ(mesh->GetMaterialCount(), 0);
    EXPECT_EQ(mesh->GetChannelCount(), 1);
}

TEST_F(MeshTest, ADestroyedMeshGivesItsRasterizerIndexesBack)
{
    RegisterRecordingRenderEngine();
    MakeContext();
    QXRenderManager& manager = *QXGetRenderManager(context);
    QXMesh* const mesh = CreateWaves(300, 300);
    mesh->SetMeshMaterial(CreateMaterial());
    mesh->AddChannel(mesh->GetMaterial(0), true);
    // Removing a channel and adding another shows that the indexes of a channel that left earlier
    // don't get lost either.
    mesh->RemoveChannel(0);
    mesh->AddChannel(mesh->GetMaterial(0), true);
    using Kind = QXRasterizerObjectKind;
    // A result above 4 proves that the mesh holds the low indexes. This index itself isn't
    // released, but afterwards the lowest free one must be 1 again.
    EXPECT_GT(manager.AllocateObjectIndex(Kind::SharedVertexBuffer), 4);
    context->DestroyObject(mesh);
    for (std::uint32_t kind : {Kind::SharedVertexBuffer, Kind::SharedIndexBuffer})
        EXPECT_EQ(manager.AllocateObjectIndex(kind), 1);
}

TEST(QXVertexSplitMap, FollowsTrianglesToTheirNewVertices)
{
    // Each corner gets a new vertex with the number of its place: vertex 1 becomes 1 and 4, vertex
    // 2 becomes 2 and 3, vertex 3 becomes 5. Vertex 4 is in no face and becomes nothing.
    const std::uint32_t faces[] = {0, 1, 2, 2, 1, 3};
    const QXVertexSplitMap map(faces, 6, 5);
    const auto splits = map.GetSplitVertices(2);
    EXPECT_EQ(std::vector(splits.begin(), splits.end()), (std::vector<std::uint32_t>{2, 3}));
    EXPECT_TRUE(map.GetSplitVertices(4).empty());

    using Triangle = std::array<std::uint32_t, 3>;
    const std::pair<Triangle, Triangle> cases[] = {
        {{1, 2, 0}, {1, 2, 0}}, // the first face, turned
        {{3, 1, 2}, {5, 4, 3}}, // the second one, reversed
        {{0, 3, 1}, {0, 5, 1}}, // none: the first vertex that each became
        {{0, 4, 1}, {0, 0, 0}}, // a vertex that is gone
    };
    // The pair is copied, because RemapTriangle writes the new numbers into the corners it is
    // given.
    for (auto [triangle, expected] : cases) {
        map.RemapTriangle(triangle[0], triangle[1], triangle[2]);
        EXPECT_EQ(triangle, expected);
    }
}
