#pragma once

#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxFrustum.h"
#include "mathlib/math/JxIntersect.h"
#include "mathlib/math/JxMat4.h"
#include "mathlib/math/JxRect.h"

#include <cstdint>
#include <span>

class QXMesh;
class RQXRenderContext;
enum class QXPrimitiveType : std::uint32_t;

/// The flight of a thrown body.
struct QXTrajectory
{
    JxVec3 origin;
    JxVec3 velocity;
    JxVec3 acceleration;
    float duration = 0.0f;
};

/// Draws lines and simple shapes at once, for developers. Colours are A8R8G8B8; 3D shapes lie in the frame of
/// the matrix, 2D ones in pixels of the window.
class DebugPainter
{
public:
    explicit DebugPainter(RQXRenderContext& view) : view(view) {}

    /// Shapes are hidden by what stands in front of them.
    void UseDebugStates();
    /// The same, but they hide nothing and know no fog.
    void UseOverlayStates();

    void DrawBox(const JxBox& box, std::uint32_t color, const JxMat4& world = JxIdentityMatrix);
    /// An arrow.
    void DrawVector(const JxVec3& origin, const JxVec3& direction, std::uint32_t color,
                    const JxMat4& world = JxIdentityMatrix);
    void DrawCross(const JxVec3& point, std::uint32_t color, const JxMat4& world = JxIdentityMatrix);
    /// Its normal and a square, at the place that is nearest to the point.
    void DrawPlane(const JxPlane& plane, const JxVec3& point, std::uint32_t color,
                   const JxMat4& world = JxIdentityMatrix);
    void DrawFrustum(const JxFrustum& frustum, std::uint32_t color, const JxMat4& world = JxIdentityMatrix);
    /// Three circles of so many points, the last of which is the first again.
    void DrawSphere(const JxSphere& sphere, std::uint32_t color, int pointCount,
                    const JxMat4& world = JxIdentityMatrix);
    void DrawTrajectory(const QXTrajectory& trajectory, std::uint32_t color, int segmentCount,
                        const JxMat4& world = JxIdentityMatrix);

    void Draw2DPoint(const JxVec2& point, std::uint32_t color);
    void Draw2DRect(const JxRect& rect, std::uint32_t color);
    void Draw2DFilledRect(const JxRect& rect, std::uint32_t color);
    /// A strip of lines.
    void DrawCurve2d(std::span<const JxVec2> points, std::uint32_t color);

    void DrawMeshVertices(QXMesh& mesh, std::uint32_t color, const JxMat4& world);
    void DrawVertexNormals(QXMesh& mesh, std::uint32_t color, const JxMat4& world);
    /// As wireframes; nothing for meshes with more vertices than 16 bits can name.
    void DrawMeshFaces(QXMesh& mesh, std::uint32_t color, const JxMat4& world);
    void DrawFaceNormals(QXMesh& mesh, std::uint32_t color, const JxMat4& world);
    /// The straight edges of patches; nothing for other meshes.
    void DrawPatches(QXMesh& mesh, std::uint32_t color, const JxMat4& world);

private:
    void Draw3d(QXPrimitiveType type, std::span<const JxVec3> points, std::uint32_t color,
                const JxMat4& world, std::span<const std::uint16_t> indexes = {});
    void Draw2d(QXPrimitiveType type, std::span<const JxVec2> points, std::uint32_t color,
                std::span<const std::uint16_t> indexes = {});

    RQXRenderContext& view;
};
