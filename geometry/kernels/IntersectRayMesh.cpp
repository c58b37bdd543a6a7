/*
 * Counts the faces of a mesh that a ray hits and describes the nearest. One RayTest serves the
 * whole call: Prepare notes for each vertex on which side of two planes through the ray it lies,
 * and HitsFace uses that to drop faces before the exact test. Prepare must therefore run before
 * HitsFace. Texture coordinates are worked out only for hits that need an alpha test and for the
 * face finally described.
 */
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxIntersect.h"
#include "mathlib/math/JxTransform.h"
#include "mathlib/memory/JxMemoryPools.h"

#include <algorithm>
#include <cstring>

namespace {

/// For fewer faces the look at all vertices doesn't pay.
constexpr int MinFacesForSides = 16;

// The shares of a face's corners at a point, by which any value of the vertices can be blended.
// Shares of 0.5, 0.25 and 0.25 with u at 0, 1 and 1 give u = 0.5.
struct Weights
{
    float a, b, c;

    template <class Value>
    Value Blend(const Value& atA, const Value& atB, const Value& atC) const
    {
        return atA * a + atB * b + atC * c;
    }
};

Weights Weigh(const JxVec3& point, const JxVec3& a, const JxVec3& b, const JxVec3& c, int axis1, int axis2)
{
    Weights weights;
    JxBarycentricCoordinates(point, a, b, c, axis1, axis2, weights.a, weights.b, weights.c);
    return weights;
}

JxVec3 ProjectToScreen(const JxVec3& point, const JxMat4& toClipSpace)
{
    JxVec4 clip;
    JxTransformPointToVec4(clip, toClipSpace, point);
    // After the division by w, x and y are places on the screen, where textures without
    // perspective correction run evenly.
    return JxVec3{clip.x, clip.y, clip.z} / clip.w;
}

// A threshold of 0 switches the test off, so such a face is hit wherever the ray meets it.
bool TestsAlpha(const QXMaterial* material)
{
    const QXTexture* const texture = material != nullptr ? material->GetTexture() : nullptr;
    return texture != nullptr && texture->PickThreshold() != 0;
}

// Asked once for each ray, so that a mesh without such materials needn't look at the texture of
// every face hit.
bool HasMaterialWithAlpha(QXMesh& mesh)
{
    for (int i = 0; i < mesh.GetMaterialCount(); ++i)
        if (TestsAlpha(mesh.GetMaterial(i)))
            return true;
    return false;
}

/// One ray against the faces of a mesh.
class RayTest
{
public:
    struct Hit
    {
        int face = -1;
        QXMaterial* material = nullptr;
        JxVec3 point;
        // Starts so far out that the first hit at any ordinary distance replaces it.
        float distance = 1e35f;
        int axis1 = 0; ///< on which the corners are weighed
        int axis2 = 0;
    };

    // The arrays are fetched once, so the mesh's vertices and faces must not be replaced while the
    // test is in use.
    RayTest(QXMesh& mesh, const JxRay& ray, std::uint32_t flags, const JxMat4* toClipSpace)
        : mesh(mesh), ray(ray), flags(flags), toClipSpace(toClipSpace), faces(mesh.GetFaceRecordArray()),
          indices(mesh.GetFaceIndexArray()), vertexCount(mesh.GetVertexCount()),
          // A vertex begins with its position.
          vertices(static_cast<const QXMeshVertex*>(mesh.GetPositionArray().data)),
          testsAlpha(!Has(QXRayFlags::IgnoreAlpha) && HasMaterialWithAlpha(mesh)),
          sides(static_cast<std::size_t>(vertexCount))
    {}

    /// Looks for faces that can't be hit. False when that are all.
    bool Prepare()
    {
        // A side that all vertices share means that the whole mesh lies beside the ray, and the
        // caller can stop at once.
        if (mesh.GetFaceCount() >= MinFacesForSides)
            return FindSides() == 0;
        // With 0 for each vertex the comparison of sides in HitsFace drops nothing, and every face
        // with valid indices gets the exact test.
        std::memset(sides.Data(), 0, static_cast<std::size_t>(vertexCount));
        return true;
    }

    bool HitsFace(int face, Hit& hit) const
    {
        const std::uint32_t* const index = indices + 3 * face;
        // A face that names a vertex beyond the array counts as missed, before any of its corners
        // are read.
        if (std::max({index[0], index[1], index[2]}) >= static_cast<std::uint32_t>(vertexCount))
            return false;
        // A bit that all three corners have puts the face on one side of a plane. Sides 5, 6 and 5
        // share bit 4, so the face is dropped; 5, 6 and 9 share none, so it is tested exactly.
        const auto* const side = static_cast<const std::uint8_t*>(sides.Data());
        if ((side[index[0]] & side[index[1]] & side[index[2]]) != 0)
            return false;
        hit.face = face;
        hit.material = mesh.GetFaceMaterial(face);
        const bool isTwoSided =
            Has(QXRayFlags::AllTwoSided) ||
            (!Has(QXRayFlags::IgnoreTwoSided) && hit.material != nullptr && hit.material->IsTwoSided());
        const JxVec3 front = Has(QXRayFlags::InsideOut) ? -faces[face].normal : faces[face].normal;
        if (ChooseTest(isTwoSided)(ray, vertices[index[0]].position, vertices[index[1]].position,
                                   vertices[index[2]].position, front, hit.point, hit.distance, hit.axis1,
                                   hit.axis2) == 0)
            return false;
        // This comes last because the texture coordinates need the point and axes that the exact
        // test has just stored. A hit on a texel that is too transparent still becomes a miss.
        if (!testsAlpha || !TestsAlpha(hit.material))
            return true;
        const JxVec2 uv = FindUV(hit);
        return QXTestMaterialTexelAlpha(*hit.material, uv.x, uv.y);
    }

    // Leaves the record's viewpoint and entity as they are.
    void Describe(const Hit& hit, QXRayHit& out) const
    {
        const QXMeshVertex& a = Corner(hit, 0);
        const QXMeshVertex& b = Corner(hit, 1);
        const QXMeshVertex& c = Corner(hit, 2);
        const JxVec2 uv = FindUV(hit);
        out.point = ray.PointAt(hit.distance);
        out.normal = Weigh(hit.point, a.position, b.position, c.position, hit.axis1, hit.axis2)
                         .Blend(a.normal, b.normal, c.normal);
        out.u = uv.x;
        out.v = uv.y;
        out.distance = hit.distance;
        out.face = hit.face;
    }

private:
    bool Has(std::uint32_t flag) const { return (flags & flag) != 0; }
    const QXMeshVertex& Corner(const Hit& hit, int corner) const
    {
        return vertices[indices[3 * hit.face + corner]];
    }

    // The four tests have the same signature, so HitsFace can call whichever is chosen with the
    // same arguments.
    decltype(&JxIntersectRayFace) ChooseTest(bool isTwoSided) const
    {
        if (Has(QXRayFlags::Segment))
            return isTwoSided ? JxIntersectSegmentFace : JxIntersectSegmentFaceFront;
        return isTwoSided ? JxIntersectRayFace : JxIntersectRayFaceFront;
    }

    /// On which side of two planes through the ray each vertex lies. A face with all its corners on one side
    /// can't be hit. Answers the sides that all vertices have in common.
    std::uint32_t FindSides()
    {
        const JxVec3 direction = JxNormalizeVec3(ray.direction);
        // Any vector across the ray will do as a start. For a ray along the y axis this product
        // vanishes, so the x axis takes over. A ray along z ends up with plane normals along x and
        // y, which sort the vertices into four quarters around it.
        JxVec3 across = JxCrossVec3(direction, JxAxisY);
        if (JxDotVec3(across, across) < JxEpsilon)
            across = JxCrossVec3(direction, JxAxisX);
        const JxVec3 normal2 = JxCrossVec3(direction, across);
        const JxVec3 normal1 = JxCrossVec3(direction, normal2);
        const auto planeThroughRay = [&](const JxVec3& normal) {
            // Measuring the distance at the ray's origin puts the whole line of the ray into the
            // plane, since the normal is at right angles to it.
            return JxVec4{normal.x, normal.y, normal.z, JxDotVec3(ray.origin, normal)};
        };
        return QXGetGeometryKernels().classifyVertices(vertices, vertexCount, planeThroughRay(normal1),
                                                       planeThroughRay(normal2),
                                                       static_cast<std::uint8_t*>(sides.Data()));
    }

    /// The texture coordinates at the hit.
    JxVec2 FindUV(const Hit& hit) const
    {
        // Without perspective correction the hit and the corners are projected first and weighed
        // by screen x and y, axes 0 and 1. Without a matrix or a material they are weighed in the
        // mesh's frame, on the axes that the exact test chose.
        const bool isFlat = toClipSpace != nullptr && hit.material && !hit.material->IsPerspectiveCorrectOn();
        const auto place = [&](const JxVec3& point) {
            return isFlat ? ProjectToScreen(point, *toClipSpace) : point;
        };
        const QXMeshVertex& a = Corner(hit, 0);
        const QXMeshVertex& b = Corner(hit, 1);
        const QXMeshVertex& c = Corner(hit, 2);
        return Weigh(place(hit.point), place(a.position), place(b.position), place(c.position),
                     isFlat ? 0 : hit.axis1, isFlat ? 1 : hit.axis2)
            .Blend(a.uv, b.uv, c.uv);
    }

    QXMesh& mesh;
    // Held by reference, so the ray must outlive the test. Members are initialised in the order
    // declared here: flags must stay before testsAlpha, which asks Has, and vertexCount before
    // sides, which takes its size from it.
    const JxRay& ray;
    const std::uint32_t flags;
    const JxMat4* const toClipSpace;
    const QXMeshFace* const faces;
    const std::uint32_t* const indices;
    const int vertexCount;
    const QXMeshVertex* const vertices;
    const bool testsAlpha;
    const JxScratchBuffer sides; ///< one byte for each vertex
};

} // namespace

int QXIntersectRayMesh(QXMesh& mesh, const JxRay& ray, std::uint32_t flags, QXRayHit* hit,
                       const JxMat4* toClipSpace)
{
    if (mesh.GetFaceCount() == 0 || mesh.GetVertexCount() == 0)
        return 0;
    RayTest test(mesh, ray, flags, toClipSpace);
    if (!test.Prepare())
        return 0;
    int hitCount = 0;
    RayTest::Hit nearest;
    for (int face = 0; face < mesh.GetFaceCount(); ++face) {
        RayTest::Hit found;
        if (!test.HitsFace(face, found))
            continue;
        if ((flags & QXRayFlags::AnyHit) != 0)
            return 1;
        ++hitCount;
        // Of two faces at the same distance the earlier one stays.
        if (found.distance < nearest.distance)
            nearest = found;
    }
    // When nothing was hit, face is still -1 and the caller's record is left alone.
    if (hit != nullptr && nearest.face >= 0)
        test.Describe(nearest, *hit);
    return hitCount;
}
