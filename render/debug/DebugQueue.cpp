/*
 * Keeps developers' shapes and texts and draws them again until their time is over. Each function
 * that queues a shape wraps the matching DebugPainter call, with copies of its arguments, in a
 * function object and files it under its kind; the painter itself is passed in only at drawing.
 * Draw3d, Draw2d and DrawTexts each walk their own lists, draw every item and take the frame time
 * off its lifetime, so a second call in one frame ages the items twice.
 */
#include "render/debug/DebugQueue.h"

#include <algorithm>

/// Calls `draw(item)` for each and drops those whose time is over.
template <class Item, class Draw>
static void DrawAndAge(std::vector<Item>& items, float frameTime, Draw draw)
{
    // An item is drawn before it ages, so even one with lifetime 0 shows once. With a lifetime of
    // 40 and frames of 16 it is drawn at 40, 24 and 8, then dropped at -8. Those that stay keep
    // their order. The callback must not add to or clear the list that is being walked.
    std::erase_if(items, [&](Item& item) {
        draw(item);
        item.lifetime -= frameTime;
        return item.lifetime <= 0.0f;
    });
}

void DebugQueue::QueueBox(const JxBox& box, std::uint32_t color, float lifetime, const JxMat4& world)
{
    // Captured by value: the caller's box and matrix may be gone when this runs in a later frame.
    shapes[Box].push_back({[=](DebugPainter& painter) { painter.DrawBox(box, color, world); }, lifetime});
}

void DebugQueue::QueueVector(const JxVec3& origin, const JxVec3& direction, std::uint32_t color,
                             float lifetime, const JxMat4& world)
{
    shapes[Vector].push_back(
        {[=](DebugPainter& painter) { painter.DrawVector(origin, direction, color, world); }, lifetime});
}

void DebugQueue::QueueCross(const JxVec3& point, std::uint32_t color, float lifetime, const JxMat4& world)
{
    shapes[Cross].push_back(
        {[=](DebugPainter& painter) { painter.DrawCross(point, color, world); }, lifetime});
}

void DebugQueue::QueuePlane(const JxPlane& plane, const JxVec3& point, std::uint32_t color, float lifetime,
                            const JxMat4& world)
{
    shapes[Plane].push_back(
        {[=](DebugPainter& painter) { painter.DrawPlane(plane, point, color, world); }, lifetime});
}

void DebugQueue::QueueFrustum(const JxFrustum& frustum, std::uint32_t color, float lifetime,
                              const JxMat4& world)
{
    shapes[Frustum].push_back(
        {[=](DebugPainter& painter) { painter.DrawFrustum(frustum, color, world); }, lifetime});
}

void DebugQueue::QueueSphere(const JxSphere& sphere, std::uint32_t color, int pointCount, float lifetime,
                             const JxMat4& world)
{
    shapes[Sphere].push_back(
        {[=](DebugPainter& painter) { painter.DrawSphere(sphere, color, pointCount, world); }, lifetime});
}

void DebugQueue::QueueTrajectory(const QXTrajectory& trajectory, std::uint32_t color, int segmentCount,
                                 float lifetime, const JxMat4& world)
{
    shapes[Trajectory].push_back(
        {[=](DebugPainter& painter) { painter.DrawTrajectory(trajectory, color, segmentCount, world); },
         lifetime});
}

void DebugQueue::Queue2DPoint(const JxVec2& point, std::uint32_t color, float lifetime)
{
    shapes[Point].push_back({[=](DebugPainter& painter) { painter.Draw2DPoint(point, color); }, lifetime});
}

void DebugQueue::Queue2DRect(const JxRect& rect, std::uint32_t color, float lifetime)
{
    shapes[Rect].push_back({[=](DebugPainter& painter) { painter.Draw2DRect(rect, color); }, lifetime});
}

void DebugQueue::Queue2DFilledRect(const JxRect& rect, std::uint32_t color, float lifetime)
{
    shapes[FilledRect].push_back(
        {[=](DebugPainter& painter) { painter.Draw2DFilledRect(rect, color); }, lifetime});
}

void DebugQueue::QueueDebugText(const char* text, std::uint32_t color, float lifetime)
{
    texts.push_back({text, color, lifetime});
}

// Draws the kinds from first up to, but not including, end; within a kind the shape queued first
// is drawn first.
void DebugQueue::DrawKinds(int first, int end, DebugPainter& painter, float frameTime)
{
    for (int kind = first; kind < end; ++kind)
        DrawAndAge(shapes[static_cast<std::size_t>(kind)], frameTime,
                   [&](const Shape& shape) { shape.draw(painter); });
}

void DebugQueue::Draw3d(DebugPainter& painter, float frameTime)
{
    DrawKinds(0, First2d, painter, frameTime);
}

void DebugQueue::Draw2d(DebugPainter& painter, float frameTime)
{
    // Filled rectangles are the first 2D kind, so outlines and points are drawn after them and
    // stay visible on top.
    DrawKinds(First2d, KindCount, painter, frameTime);
}

void DebugQueue::DrawTexts(const std::function<void(const char*, std::uint32_t)>& draw, float frameTime)
{
    DrawAndAge(texts, frameTime, [&](const Text& text) { draw(text.text.CStr(), text.color); });
}

bool DebugQueue::IsEmpty() const
{
    return texts.empty() &&
           std::ranges::all_of(shapes, [](const std::vector<Shape>& ofKind) { return ofKind.empty(); });
}
