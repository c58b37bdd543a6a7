#pragma once

#include "mathlib/containers/JxString.h"
#include "render/debug/DebugPainter.h"

#include <array>
#include <functional>
#include <vector>

class QXFontManager;

/// Shapes and texts that stay in the picture for some time, for developers. Lifetimes are milliseconds; with
/// 0 a shape shows in one frame. The render manager has one queue for all render contexts.
class DebugQueue
{
public:
    void QueueBox(const JxBox& box, std::uint32_t color, float lifetime,
                  const JxMat4& world = JxIdentityMatrix);
    void QueueVector(const JxVec3& origin, const JxVec3& direction, std::uint32_t color, float lifetime,
                     const JxMat4& world = JxIdentityMatrix);
    void QueueCross(const JxVec3& point, std::uint32_t color, float lifetime,
                    const JxMat4& world = JxIdentityMatrix);
    void QueuePlane(const JxPlane& plane, const JxVec3& point, std::uint32_t color, float lifetime,
                    const JxMat4& world = JxIdentityMatrix);
    void QueueFrustum(const JxFrustum& frustum, std::uint32_t color, float lifetime,
                      const JxMat4& world = JxIdentityMatrix);
    void QueueSphere(const JxSphere& sphere, std::uint32_t color, int pointCount, float lifetime,
                     const JxMat4& world = JxIdentityMatrix);
    void QueueTrajectory(const QXTrajectory& trajectory, std::uint32_t color, int segmentCount,
                         float lifetime, const JxMat4& world = JxIdentityMatrix);
    void Queue2DPoint(const JxVec2& point, std::uint32_t color, float lifetime);
    void Queue2DRect(const JxRect& rect, std::uint32_t color, float lifetime);
    void Queue2DFilledRect(const JxRect& rect, std::uint32_t color, float lifetime);
    void QueueDebugText(const char* text, std::uint32_t color, float lifetime);

    /// Each draws its shapes and makes them older by the time of the frame.
    void Draw3d(DebugPainter& painter, float frameTime);
    void Draw2d(DebugPainter& painter, float frameTime);
    /// Calls `draw(text, color)` for each text.
    void DrawTexts(const std::function<void(const char*, std::uint32_t)>& draw, float frameTime);

    void Clear() { *this = {}; }
    bool IsEmpty() const;

private:
    struct Shape
    {
        std::function<void(DebugPainter& painter)> draw;
        float lifetime;
    };
    struct Text
    {
        JxString text;
        std::uint32_t color;
        float lifetime;
    };
    /// In the order in which they are drawn.
    enum Kind
    {
        Box,
        Cross,
        Vector,
        Plane,
        Frustum,
        Sphere,
        Trajectory,
        FilledRect,
        Rect,
        Point,
        KindCount,
        First2d = FilledRect,
    };

    void DrawKinds(int first, int end, DebugPainter& painter, float frameTime);

    std::array<std::vector<Shape>, KindCount> shapes;
    std::vector<Text> texts;
};
