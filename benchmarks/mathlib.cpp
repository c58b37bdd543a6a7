#include "benchmarks/Ratio.h"

#include "mathlib/JxTransform.h"

#include <vector>

namespace {

struct Vertex
{
    JxVec3 position;
    JxVec3 normal;
    JxVec2 texture;
};

/// A million positions in the vertex records of meshes of ordinary size, against a plain loop.
void TransformInterleavedPoints(benchmark::State& state)
{
    constexpr int MeshCount = 1000;
    constexpr int VertexCount = 1000;
    const std::vector<Vertex> source(VertexCount, Vertex{{1, 2, 3}, {0, 0, 1}, {0, 1}});
    std::vector<Vertex> target(VertexCount);
    JxMat4 matrix;
    JxMatrixFromEulerAngles(matrix, 0.1f, 0.2f, 0.3f);

    const auto forEachMesh = [](const auto& transform) {
        for (int mesh = 0; mesh < MeshCount; ++mesh) {
            transform();
            benchmark::ClobberMemory();
        }
    };
    const auto plain = [&] {
        for (int i = 0; i < VertexCount; ++i) {
            const JxVec3 p = source[i].position;
            for (int axis = 0; axis < 3; ++axis)
                target[i].position[axis] =
                    p.x * matrix[0][axis] + p.y * matrix[1][axis] + p.z * matrix[2][axis] + matrix[3][axis];
        }
    };
    const auto library = [&] {
        JxTransformStridedPoints({target.data(), sizeof(Vertex)}, {source.data(), sizeof(Vertex)}, matrix,
                                 VertexCount);
    };
    MeasureAgainst(
        state, [&] { forEachMesh(plain); }, [&] { forEachMesh(library); });
}
BENCHMARK(TransformInterleavedPoints)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace
