#pragma once

#include "geometry/mesh/MeshTypes.h"
#include "mathlib/math/JxVector.h"

#include <cstdint>

class QXMaterial;
class QXMesh;
class RQX3dEntity;
struct JxMat4;
struct JxRay;

/// Where a ray, or a click into the picture, meets something.
struct QXRayHit
{
    RQX3dEntity* viewpoint = nullptr; ///< given by the caller
    RQX3dEntity* entity = nullptr;
    JxVec3 point;
    JxVec3 normal; ///< blended from those of the vertices, of any length
    float u = 0.0f;
    float v = 0.0f;
    float distance = 0.0f; ///< in lengths of the ray's direction
    int face = 0;
};
using QXPickRecord = QXRayHit;

/// How QXIntersectRayMesh tests.
struct QXRayFlags
{
    enum : std::uint32_t
    {
        Segment = 0x1, ///< the ray ends where its direction does
        IgnoreAlpha = 0x2,
        AnyHit = 0x4, ///< stop at the first face hit; the hit record stays as it is
        AllTwoSided = 0x8,
        IgnoreTwoSided = 0x10, ///< of the materials: faces are hit from the front only
        InsideOut = 0x20,      ///< the front of a face is where its normal doesn't point
    };
};

/// Every normal gets length 1; of a face without area it is zero.
void QXBuildFaceNormals(QXMeshFace* faces, const std::uint32_t* indices, int faceCount,
                        const QXMeshVertex* vertices);

/// Face normals, and for each vertex the mean direction of its faces; zero for a vertex without faces.
void QXBuildVertexNormals(QXMeshFace* faces, const std::uint32_t* indices, int faceCount,
                          QXMeshVertex* vertices, int vertexCount);

void QXNormalizeVertexNormals(QXMeshVertex* vertices, int count);

/// The number of faces hit by a ray in the mesh's frame; the record gets the nearest one. The face normals
/// must be current.
///
/// Materials without perspective correction show their textures straight on the screen. To find their texture
/// coordinates at the hit, give the matrix from the mesh's frame to clip space when the record's viewpoint is
/// the one that the main render context looks through.
int QXIntersectRayMesh(QXMesh& mesh, const JxRay& ray, std::uint32_t flags, QXRayHit* hit,
                       const JxMat4* toClipSpace = nullptr);

/// Whether the material's texture is opaque enough at a point to be picked there.
bool QXTestMaterialTexelAlpha(const QXMaterial& material, float u, float v);

/// The loops of the functions above that go over all vertices or faces.
struct GeometryKernelTable
{
    decltype(&QXBuildFaceNormals) buildFaceNormals;
    decltype(&QXNormalizeVertexNormals) normalizeVertexNormals;

    /// Tells on which side of two planes each vertex lies: bit 1 or 2 for the first plane, 4 or 8 for the
    /// second. A plane is its normal and its distance from the origin along it. Answers the bits that all
    /// vertices have.
    std::uint32_t (*classifyVertices)(const QXMeshVertex* vertices, int count, const JxVec4& plane1,
                                      const JxVec4& plane2, std::uint8_t* sides);
};

extern const GeometryKernelTable PlainGeometryKernels;
/// Four vertices or faces at a time.
extern const GeometryKernelTable SseGeometryKernels;

/// The loops in use: the plain ones until others are selected.
const GeometryKernelTable& QXGetGeometryKernels();
/// Selects the fastest loops that the processor can run.
void QXSelectGeometryKernels();
void QXSelectGeometryKernels(const GeometryKernelTable& table);
