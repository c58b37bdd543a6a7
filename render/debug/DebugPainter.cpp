/*
 * Draws debug shapes, in one colour per call, as points, lines or triangles through a render
 * context. The shape methods work out points and, where useful, an index list, then hand them to
 * Draw3d with a world matrix or to Draw2d, which fill the context's draw data and submit it. Both
 * leave the world transform and the texture binding changed. The cross, plane and sphere also set
 * the debug render states and leave them set, while most other shapes are drawn with the states in
 * force, so a caller picks those beforehand with UseDebugStates or UseOverlayStates.
 */
#include "render/debug/DebugPainter.h"

#include "Sources/objects/QXObjectCast.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXRenderStates.h"
#include "render/rasterizer/ScopedStates.h"

#include <cmath>
#include <numbers>
#include <vector>

using State = QXRenderStateId;

namespace {

// Draw3d takes 16-bit indexes. Meshes with this many vertices or more are not drawn as faces, so
// the highest index that gets through is 65533.
constexpr int MostNamedVertices = 0xFFFF;

/// Two directions that stand upright on the given one and on each other.
struct Sides
{
    // The direction must have unit length, or the 0.8 limit loses its meaning. A cross product
    // with a nearly parallel axis would be close to zero and could not be normalized well, so X
    // replaces Y for steep directions: with y at 0.8 or more, x is at most 0.6. For direction Z,
    // the first side lies along X and the second along Y.
    explicit Sides(const JxVec3& direction)
    {
        const JxVec3& axis = std::abs(direction.y) < 0.8f ? JxAxisY : JxAxisX;
        first = JxNormalizeVec3(JxCrossVec3(axis, direction));
        second = JxNormalizeVec3(JxCrossVec3(direction, first));
    }

    JxVec3 first;
    JxVec3 second;
};

} // namespace

// Sets up opaque, unlit drawing that takes part in the depth test and writes depth, so debug
// shapes and the scene hide each other. Flat shading loses nothing, as all vertices of a call have
// the same colour. The former values are not kept, so a caller that needs them must restore them.
void DebugPainter::UseDebugStates()
{
    constexpr std::pair<std::uint32_t, std::uint32_t> States[] = {
        {State::Lighting, 0},
        {State::Specular, 0},
        {State::AlphaTest, 0},
        {State::CullMode, QXCullMode::CounterClockwise},
        {State::FillMode, QXFillMode::Solid},
        {State::ShadeMode, QXShadeMode::Flat},
        {State::AlphaBlend, 0},
        {State::DepthTest, 1},
        {State::DepthWrite, 1},
    };
    for (const auto& [state, value] : States)
        view.WriteRenderState(state, value);
}

// Depth is tested but not written: nearer geometry hides an overlay, yet the overlay does not hide
// what is drawn later. Culling is off so that faces show from both sides. Lighting and the alpha
// test keep the values they had.
void DebugPainter::UseOverlayStates()
{
    constexpr std::pair<std::uint32_t, std::uint32_t> States[] = {
        {State::FillMode, QXFillMode::Solid},
        {State::Specular, 0},
        {State::AlphaBlend, 0},
        {State::Fog, 0},
        {State::DepthWrite, 0},
        {State::CullMode, QXCullMode::None},
        {State::DepthTest, 1},
        {State::ShadeMode, QXShadeMode::Gouraud},
    };
    for (const auto& [state, value] : States)
        view.WriteRenderState(state, value);
    view.BindTexture(nullptr, false, 0);
}

// Points are in the space that the world matrix maps from. Without indexes they must already stand
// in drawing order, as in DrawCross; with indexes, corners can be shared between lines.
void DebugPainter::Draw3d(QXPrimitiveType type, std::span<const JxVec3> points, std::uint32_t color,
                          const JxMat4& world, std::span<const std::uint16_t> indexes)
{
    view.SetTransform(QXTransformKind::World, world);
    view.BindTexture(nullptr, false, 0);
    constexpr std::uint32_t flags = QXDrawFlags::Position3 | QXDrawFlags::Clip | QXDrawFlags::Diffuse;
    QXDrawVertexDataEx& data = view.AcquireDrawData(flags, static_cast<int>(points.size()));
    for (int i = 0; i < data.vertexCount; ++i) {
        QXElementAt<JxVec3>(data.positions, i) = points[static_cast<std::size_t>(i)];
        QXElementAt<std::uint32_t>(data.diffuse, i) = color;
    }
    view.DrawPrimitives(type, indexes.data(), static_cast<int>(indexes.size()), data);
}

void DebugPainter::Draw2d(QXPrimitiveType type, std::span<const JxVec2> points, std::uint32_t color,
                          std::span<const std::uint16_t> indexes)
{
    // The world transform is reset, so a matrix left by an earlier Draw3d is not still set for
    // these points.
    view.SetTransform(QXTransformKind::World, JxIdentityMatrix);
    view.BindTexture(nullptr, false, 0);
    QXDrawVertexDataEx& data =
        view.AcquireDrawData(QXDrawFlags::Clip | QXDrawFlags::Diffuse, static_cast<int>(points.size()));
    for (int i = 0; i < data.vertexCount; ++i) {
        const JxVec2& point = points[static_cast<std::size_t>(i)];
        // Without the Position3 flag each position takes four floats, so the point is filled up
        // with z 0 and w 1.
        QXElementAt<JxVec4>(data.positions, i) = {point.x, point.y, 0.0f, 1.0f};
        QXElementAt<std::uint32_t>(data.diffuse, i) = color;
    }
    view.DrawPrimitives(type, indexes.data(), static_cast<int>(indexes.size()), data);
}

void DebugPainter::DrawBox(const JxBox& box, std::uint32_t color, const JxMat4& world)
{
    // The bits of a corner's number choose max over min: bit 0 for x, bit 1 for y, bit 2 for z.
    // Corner 5, binary 101, has max x, min y and max z.
    JxVec3 corners[8];
    for (unsigned i = 0; i < 8; ++i)
        corners[i] = {i & 1 ? box.max.x : box.min.x, i & 2 ? box.max.y : box.min.y,
                      i & 4 ? box.max.z : box.min.z};
    // Twelve pairs, each joining two corners whose numbers differ in one bit, which makes them the
    // ends of an edge.
    constexpr std::uint16_t Edges[] = {0, 1, 1, 3, 3, 2, 2, 0, 4, 5, 5, 7,
                                       7, 6, 6, 4, 0, 4, 1, 5, 2, 6, 3, 7};
    Draw3d(QXPrimitiveType::LineList, corners, color, world, Edges);
}

void DebugPainter::DrawVector(const JxVec3& origin, const JxVec3& direction, std::uint32_t color,
                              const JxMat4& world)
{
    const float length = JxLengthVec3(direction);
    // A zero vector has no direction to divide by its length, so no side is worked out for it.
    const JxVec3 side = length > 0.0f ? Sides(direction * (1 / length)).first : JxVec3{};
    // The arrow head grows with the vector: for a length of 10 it begins 8 along the shaft and
    // spreads 1 to either side.
    const JxVec3 neck = origin + direction * 0.8f;
    const JxVec3 points[] = {origin, origin + direction, neck + side * (0.1f * length),
                             neck - side * (0.1f * length)};
    constexpr std::uint16_t Lines[] = {0, 1, 1, 2, 1, 3};
    Draw3d(QXPrimitiveType::LineList, points, color, world, Lines);
}

void DebugPainter::DrawCross(const JxVec3& point, std::uint32_t color, const JxMat4& world)
{
    UseDebugStates();
    const JxVec3 points[] = {point - JxAxisX, point + JxAxisX, point - JxAxisY,
                             point + JxAxisY, point - JxAxisZ, point + JxAxisZ};
    Draw3d(QXPrimitiveType::LineList, points, color, world);
}

void DebugPainter::DrawPlane(const JxPlane& plane, const JxVec3& point, std::uint32_t color,
                             const JxMat4& world)
{
    const float length = JxLengthVec3(plane.normal);
    // A plane without a normal has no direction to draw. Leaving here also keeps the render states
    // untouched.
    if (length == 0.0f)
        return;
    UseDebugStates();
    // Drops the point onto the plane for normals of any length, taking DistanceTo as the plane
    // equation's plain value. One division by the length turns that into a distance, the other
    // makes the normal a unit vector. With normal (0, 2, 0) and a value of 6 the factor is 1.5, so
    // the point moves 3 down along y.
    const JxVec3 foot = point - plane.normal * (plane.DistanceTo(point) / (length * length));
    const Sides sides(plane.normal * (1 / length));
    const JxVec3 x = sides.first * length;
    const JxVec3 y = sides.second * length;
    const JxVec3 neck = foot + plane.normal * 0.8f;
    const JxVec3 points[] = {foot,         foot + plane.normal, neck + x * 0.1f, neck - x * 0.1f,
                             foot + y + x, foot + y - x,        foot - y + x,    foot - y - x};
    // The first three pairs are the normal with its arrow head. The last two are the diagonals of
    // a square around the foot, which show the plane as an X.
    constexpr std::uint16_t Lines[] = {0, 1, 1, 2, 1, 3, 4, 7, 5, 6};
    Draw3d(QXPrimitiveType::LineList, points, color, world, Lines);
}

void DebugPainter::DrawFrustum(const JxFrustum& frustum, std::uint32_t color, const JxMat4& world)
{
    JxVec3 corners[8];
    frustum.GetCorners(corners);
    // One strip over all twelve edges. Three edges meet at each corner, so no single path can
    // avoid repeats: four of the 16 segments run over an edge again. This counts on corners 0 to 3
    // going round one end and 4 to 7 lying opposite them in the same order.
    constexpr std::uint16_t Path[] = {0, 1, 2, 3, 0, 4, 5, 6, 7, 4, 0, 1, 5, 6, 2, 3, 7};
    Draw3d(QXPrimitiveType::LineStrip, corners, color, world, Path);
}

void DebugPainter::DrawSphere(const JxSphere& sphere, std::uint32_t color, int pointCount,
                              const JxMat4& world)
{
    // With one point the step below would divide by zero.
    if (pointCount < 2)
        return;
    UseDebugStates();
    // Dividing by one less than the count puts the last point back on the first and closes the
    // circle. Five points give steps of 90 degrees, from 0 to 360, and so a square.
    const float step = 2 * std::numbers::pi_v<float> / static_cast<float>(pointCount - 1);
    const std::pair<JxVec3, JxVec3> circles[] = {{JxAxisX, JxAxisY}, {JxAxisY, JxAxisZ}, {JxAxisZ, JxAxisX}};
    std::vector<JxVec3> points(static_cast<std::size_t>(pointCount));
    for (const auto& [x, y] : circles) {
        for (int i = 0; i < pointCount; ++i) {
            const float angle = step * static_cast<float>(i);
            points[static_cast<std::size_t>(i)] =
                sphere.center + (x * std::cos(angle) + y * std::sin(angle)) * sphere.radius;
        }
        Draw3d(QXPrimitiveType::LineStrip, points, color, world);
    }
}

void DebugPainter::DrawTrajectory(const QXTrajectory& trajectory, std::uint32_t color, int segmentCount,
                                  const JxMat4& world)
{
    // The two extra points are the start and the end, so even a zero or negative count leaves a
    // step to divide by. A duration of 3 with a count of 2 gives four points, at times 0, 1, 2 and
    // 3.
    std::vector<JxVec3> points(static_cast<std::size_t>(std::max(segmentCount, 0) + 2));
    const float step = trajectory.duration / static_cast<float>(points.size() - 1);
    for (std::size_t i = 0; i < points.size(); ++i) {
        const float time = step * static_cast<float>(i);
        points[i] =
            trajectory.origin + trajectory.velocity * time + trajectory.acceleration * (0.5f * time * time);
    }
    Draw3d(QXPrimitiveType::LineList, points, color, world);
}

void DebugPainter::Draw2DPoint(const JxVec2& point, std::uint32_t color)
{
    Draw2d(QXPrimitiveType::PointList, {&point, 1}, color);
}

void DebugPainter::Draw2DRect(const JxRect& rect, std::uint32_t color)
{
    const JxVec2 corners[] = {
        {rect.left, rect.top}, {rect.right, rect.top}, {rect.right, rect.bottom}, {rect.left, rect.bottom}};
    // The first corner comes again at the end to close the outline.
    constexpr std::uint16_t Outline[] = {0, 1, 2, 3, 0};
    Draw2d(QXPrimitiveType::LineStrip, corners, color, Outline);
}

void DebugPainter::Draw2DFilledRect(const JxRect& rect, std::uint32_t color)
{
    // The corners must go round the rim, since the fan forms its triangles from 0, 1, 2 and 0, 2,
    // 3.
    const JxVec2 corners[] = {
        {rect.left, rect.top}, {rect.right, rect.top}, {rect.right, rect.bottom}, {rect.left, rect.bottom}};
    Draw2d(QXPrimitiveType::TriangleFan, corners, color);
}

void DebugPainter::DrawCurve2d(std::span<const JxVec2> points, std::uint32_t color)
{
    Draw2d(QXPrimitiveType::LineStrip, points, color);
}

// Details of meshes

static std::vector<JxVec3> PositionsOf(const QXMesh& mesh)
{
    std::vector<JxVec3> positions(static_cast<std::size_t>(mesh.GetVertexCount()));
    for (std::size_t i = 0; i < positions.size(); ++i)
        mesh.GetVertexPosition(static_cast<int>(i), positions[i]);
    return positions;
}

void DebugPainter::DrawMeshVertices(QXMesh& mesh, std::uint32_t color, const JxMat4& world)
{
    Draw3d(QXPrimitiveType::PointList, PositionsOf(mesh), color, world);
}

void DebugPainter::DrawVertexNormals(QXMesh& mesh, std::uint32_t color, const JxMat4& world)
{
    std::vector<JxVec3> lines;
    for (int i = 0; i < mesh.GetVertexCount(); ++i) {
        JxVec3 position;
        JxVec3 normal;
        mesh.GetVertexPosition(i, position);
        mesh.GetVertexNormal(i, normal);
        // The normal is drawn at its stored length. Both ends go through the world matrix, so a
        // scale in it stretches the line as well.
        lines.insert(lines.end(), {position, position + normal});
    }
    Draw3d(QXPrimitiveType::LineList, lines, color, world);
}

void DebugPainter::DrawMeshFaces(QXMesh& mesh, std::uint32_t color, const JxMat4& world)
{
    // The vertex limit keeps the narrowing to 16 bits below from wrapping round to wrong vertices.
    // The rasterizer context is needed for the fill mode.
    if (mesh.GetVertexCount() >= MostNamedVertices || view.RasterizerContext() == nullptr)
        return;
    // Declared at method level, so that it outlives the draw call at the end.
    ScopedRenderState fillMode(*view.RasterizerContext(), State::FillMode);
    fillMode.Set(QXFillMode::Wireframe);
    const std::uint32_t* const corners = mesh.GetFaceIndexArray();
    const std::vector<std::uint16_t> indexes(corners, corners + 3 * mesh.GetFaceCount());
    // An empty index list would reach Draw3d as a call without indexes, the form other shapes use
    // to have their points drawn in order.
    if (!indexes.empty())
        Draw3d(QXPrimitiveType::TriangleList, PositionsOf(mesh), color, world, indexes);
}

void DebugPainter::DrawFaceNormals(QXMesh& mesh, std::uint32_t color, const JxMat4& world)
{
    std::vector<JxVec3> lines;
    for (int i = 0; i < mesh.GetFaceCount(); ++i) {
        int corners[3];
        mesh.GetFaceVertexIndices(i, corners[0], corners[1], corners[2]);
        JxVec3 center;
        for (const int corner : corners) {
            JxVec3 position;
            mesh.GetVertexPosition(corner, position);
            // Adds a third of each corner, which gives the centroid: (0, 0, 0), (3, 0, 0) and (0,
            // 3, 0) lead to (1, 1, 0).
            center = center + position * (1.0f / 3);
        }
        lines.insert(lines.end(), {center, center + mesh.GetFaceNormal(i)});
    }
    Draw3d(QXPrimitiveType::LineList, lines, color, world);
}

void DebugPainter::DrawPatches(QXMesh& mesh, std::uint32_t color, const JxMat4& world)
{
    // The cast yields null for a mesh that is not a patch mesh, and then nothing is drawn.
    const auto* const patches = QXCastObject<RQXPatchMesh>(&mesh, QXClassIds::PatchMesh);
    if (patches == nullptr)
        return;
    std::vector<JxVec3> lines;
    for (const QXPatchEdge& edge : patches->GetEdgeArray()) {
        const int pointCount = patches->GetVertexPointCount();
        // Edges that name a vertex beyond the point array are left out whole, which keeps the list
        // in pairs.
        if (edge.firstVertex >= pointCount || edge.secondVertex >= pointCount)
            continue;
        for (const std::uint16_t end : {edge.firstVertex, edge.secondVertex})
            patches->GetVertexPoint(end, lines.emplace_back());
    }
    Draw3d(QXPrimitiveType::LineList, lines, color, world);
}
