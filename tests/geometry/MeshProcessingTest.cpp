/*
 * Checks that a mesh keeps its data together while splitting, merging and the removal of faces
 * give its vertices new numbers. The fixture fills positions, weights, texture coordinates,
 * channel data, blend shape deltas and skin bones with random zeros and ones. Describe gathers
 * these for one vertex into a list of floats, and DescribeFaces and DescribeLines do so for face
 * corners and line ends. The first test compares such lists before and after, because the vertex
 * numbers themselves may change; the second looks at positions and counts.
 */
#include "animation/QXSkin.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/RQXMesh.h"
#include "tests/support/RenderEngineTest.h"

#include <array>
#include <random>
#include <set>
#include <vector>

/// A mesh that has everything that goes by vertex numbers. Its values are few, so that many vertices are
/// equal.
class MeshProcessing : public RenderEngineTest
{
protected:
    using Corner = std::vector<float>;

    MeshProcessing()
    {
        entity = CreateEntity("entity");
        mesh = Create<RQXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(VertexCount);
        mesh->SetVertexWeightCount(VertexCount);
        channel = mesh->AddChannel(Create<QXMaterial>(QXClassIds::Material), false);
        numbers = mesh->AddChannelEx(nullptr, false, QXChannelDataType::Float3);
        QXBlendShapeData shapes;
        shapes.names.PushBack("shape");
        shapes.targets.Resize(1);
        for (int i = 0; i < VertexCount; ++i) {
            mesh->SetVertexPosition(i, {Few(), Few(), Few()});
            mesh->SetVertexNormal(i, {0, 0, 1});
            mesh->SetVertexColor(i, 0xFF000000);
            mesh->SetVertexWeight(i, Few());
            mesh->SetVertexUV(i, Few(), 0, channel);
            // Just the third number varies, which is why Describe keeps values[2] and drops the
            // other two.
            const float values[] = {1, 2, Few()};
            mesh->SetChannelVertexData(i, numbers, values);
            // Vertices 0, 7, 14 and so on up to 294 get a delta. The others have none, which
            // Describe reports as a shift of 0, the same as for a delta of 0.
            if (i % 7 == 0) {
                shapes.baseVertices.PushBack({i, {}, {}});
                shapes.targets[0].deltas.PushBack({i, {Few(), 0, 0}, {}});
            }
        }
        mesh->SetBlendShapes(shapes);
        mesh->SetFaceCount(FaceCount);
        for (int i = 0; i < FaceCount; ++i)
            mesh->SetFaceVertexIndices(i, Any(), Any(), Any());
        // The lines run along sides of the first ten faces, so they need no vertices of their own.
        // With other ends, the vertex counts that the first test expects from the faces alone
        // could be too small.
        mesh->SetLineCount(10);
        for (int i = 0; i < 10; ++i) {
            int a, b, c;
            mesh->GetFaceVertexIndices(i, a, b, c);
            mesh->SetLine(i, a, b);
        }
        entity->SelectMesh(mesh);
        QXSkin* skin = entity->MakeSkin();
        skin->ResizeBones(3);
        skin->ResizeVertices(VertexCount);
        for (int i = 0; i < VertexCount; ++i) {
            QXSkinVertexData* vertex = skin->FetchVertexRecord(i);
            vertex->ResizeInfluences(1);
            vertex->StoreBone(0, static_cast<int>(random() % 2));
            vertex->StoreWeight(0, 1);
        }
    }

    float Few() { return static_cast<float>(random() % 2); }
    int Any() { return static_cast<int>(random() % VertexCount); }

    /// All that the mesh and the skin know of a vertex, whatever its number.
    Corner Describe(int vertex)
    {
        JxVec3 position;
        mesh->GetVertexPosition(vertex, position);
        float u = 0;
        float v = 0;
        mesh->GetVertexUV(vertex, u, v, channel);
        float values[4] = {};
        mesh->GetChannelVertexData(vertex, numbers, values);
        float shift = 0;
        QXBlendShapeData shapes;
        mesh->GetBlendShapes(shapes);
        for (const QXBlendShapeVertex& delta : shapes.targets[0].deltas) {
            if (delta.vertex == vertex)
                shift = delta.position.x;
        }
        const auto bone = static_cast<float>(entity->GetSkinData()->FetchVertexRecord(vertex)->FetchBone(0));
        // Eight values of 0 or 1 allow at most 256 different vertices, fewer than the 300 of the
        // fixture, so merging is sure to find equal ones. Normal and colour are the same for all
        // vertices and are left out.
        return {position.x, position.y, position.z, mesh->GetVertexWeight(vertex), u, values[2], shift, bone};
    }
    std::vector<Corner> DescribeFaces()
    {
        std::vector<Corner> corners;
        for (int face = 0; face < mesh->GetFaceCount(); ++face) {
            std::array<int, 3> vertices;
            mesh->GetFaceVertexIndices(face, vertices[0], vertices[1], vertices[2]);
            for (const int vertex : vertices)
                corners.push_back(Describe(vertex));
        }
        return corners;
    }
    std::vector<Corner> DescribeLines()
    {
        std::vector<Corner> ends;
        for (int line = 0; line < mesh->GetLineCount(); ++line) {
            int a, b;
            mesh->GetLine(line, a, b);
            ends.push_back(Describe(a));
            ends.push_back(Describe(b));
        }
        return ends;
    }

    static constexpr int VertexCount = 300;
    static constexpr int FaceCount = 400;
    // The fixed seed gives the same mesh in each run. The initialiser runs before the constructor
    // body, which already draws from it.
    std::mt19937 random{3};
    RQX3dEntity* entity;
    RQXMesh* mesh;
    int channel;
    int numbers;
};

TEST_F(MeshProcessing, SplittingAndMergingKeepEveryCorner)
{
    // Both lists must be taken before the split, as they are read through the vertex numbers of
    // the moment.
    const std::vector<Corner> faces = DescribeFaces();
    const std::vector<Corner> lines = DescribeLines();
    mesh->SplitVertices();
    EXPECT_EQ(mesh->GetVertexCount(), 3 * FaceCount);
    EXPECT_EQ(entity->GetSkinData()->CountVertices(), 3 * FaceCount);
    EXPECT_EQ(DescribeFaces(), faces);
    EXPECT_EQ(DescribeLines(), lines);

    mesh->MergeVertices();
    EXPECT_EQ(DescribeFaces(), faces);
    EXPECT_EQ(DescribeLines(), lines);
    // The set drops repeats, so its size is the number of corners that differ in at least one
    // value. A larger vertex count would mean that equal vertices or unused ones were left.
    const std::set<Corner> distinct(faces.begin(), faces.end());
    EXPECT_EQ(mesh->GetVertexCount(), static_cast<int>(distinct.size()));
}

TEST_F(MeshProcessing, DegenerateFacesGoWithTheirVertices)
{
    // Faces 0 and 1 have no area; only they use the new vertices.
    mesh->SetVertexCount(VertexCount + 4);
    mesh->SetVertexPosition(VertexCount, {5, 5, 5});
    // Face 0 names vertex 300 twice, so it has no area wherever its corners lie.
    mesh->SetFaceVertexIndices(0, VertexCount, VertexCount + 1, VertexCount);
    mesh->SetFaceVertexIndices(1, VertexCount + 1, VertexCount + 2, VertexCount + 3);
    // Once face 0 is gone, this line is the one use that vertex 300 has left.
    mesh->SetLine(0, VertexCount, 0);
    mesh->RemoveDegenerateFaces();
    for (int face = 0; face < mesh->GetFaceCount(); ++face) {
        std::array<JxVec3, 3> corners;
        std::array<int, 3> vertices;
        mesh->GetFaceVertexIndices(face, vertices[0], vertices[1], vertices[2]);
        for (std::size_t i = 0; i < 3; ++i)
            mesh->GetVertexPosition(vertices[i], corners[i]);
        // The cross product of two sides is zero if corners coincide or lie on one line. The
        // coordinates are small whole numbers, so an exact comparison will do.
        EXPECT_NE(JxCrossVec3(corners[1] - corners[0], corners[2] - corners[0]), JxVec3()) << face;
    }
    int a, b;
    mesh->GetLine(0, a, b);
    JxVec3 position;
    mesh->GetVertexPosition(a, position);
    EXPECT_EQ(position, JxVec3(5, 5, 5)); // a line keeps its vertex
    // A second pass has nothing left to remove and must not touch the vertices.
    const int count = mesh->GetVertexCount();
    mesh->RemoveDegenerateFaces();
    EXPECT_EQ(mesh->GetVertexCount(), count);
}
