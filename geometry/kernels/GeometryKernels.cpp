/*
 * Holds the table of mesh loops in use and sends the public normal functions through it. The table
 * is a single static pointer that starts at the plain loops, so these functions work before
 * anything is selected.
 */
#include "geometry/kernels/GeometryKernels.h"

#include "mathlib/JxProcessor.h"

static const GeometryKernelTable* selectedKernels = &PlainGeometryKernels;

void QXSelectGeometryKernels()
{
    JxDetectProcessor();
    const bool hasSse = (JxProcessorFeatures() & JxProcessorFeature::SSE) != 0;
    QXSelectGeometryKernels(hasSse ? SseGeometryKernels : PlainGeometryKernels);
}

void QXSelectGeometryKernels(const GeometryKernelTable& table)
{
    // Only the address is kept, so a table must live as long as it is selected.
    selectedKernels = &table;
}

const GeometryKernelTable& QXGetGeometryKernels()
{
    return *selectedKernels;
}

void QXBuildFaceNormals(QXMeshFace* faces, const std::uint32_t* indices, int faceCount,
                        const QXMeshVertex* vertices)
{
    selectedKernels->buildFaceNormals(faces, indices, faceCount, vertices);
}

void QXBuildVertexNormals(QXMeshFace* faces, const std::uint32_t* indices, int faceCount,
                          QXMeshVertex* vertices, int vertexCount)
{
    QXBuildFaceNormals(faces, indices, faceCount, vertices);
    for (int i = 0; i < vertexCount; ++i)
        vertices[i].normal = JxZeroVec3;
    // Face normals of length 1 are summed, so a large face weighs no more than a small one.
    for (int face = 0; face < faceCount; ++face, indices += 3)
        for (int corner = 0; corner < 3; ++corner)
            vertices[indices[corner]].normal += faces[face].normal;
    QXNormalizeVertexNormals(vertices, vertexCount);
}

void QXNormalizeVertexNormals(QXMeshVertex* vertices, int count)
{
    selectedKernels->normalizeVertexNormals(vertices, count);
}
