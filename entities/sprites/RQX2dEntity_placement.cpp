/*
 * Keeps the place of 2D entities and works out which part of them shows. The place is held in
 * pixels in rect and, if wanted, also as fractions of the parent, view or window in relativeRect.
 * Changes go through ApplyScreenRect, which keeps both forms in step and makes the children
 * follow. While the fractions are marked as stale, the pixels are what counts. ComputeDrawRects
 * brings the place up to date and cuts it to the clip area, and has to run for a parent before its
 * children.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/objects/QXRenderContext.h"
#include "entities/sprites/RQX2dEntity.h"

#include <algorithm>
#include <utility>

namespace {

using Flags = QX2dEntityFlags;

/// One side of a rectangle, from left to right or from top to bottom.
struct Span
{
    float low;
    float high;

    float Length() const { return high - low; }
};

/// Where a child goes when its parent's side changes.
Span FollowAnchors(const Span& child, const Span& before, const Span& now, bool anchoredLow,
                   bool anchoredHigh)
{
    // Take a child from 10 to 30 whose parent grows from 0 to 100 to 0 to 200. Anchored low it
    // stays at 10 to 30, anchored high it moves to 110 to 130, and anchored on both sides it
    // stretches to 10 to 130.
    const float length = child.Length();
    const float high = now.high - (before.high - child.high);
    // A parent without length has no middle to keep to.
    if (anchoredLow || (!anchoredHigh && before.Length() == 0.0f)) {
        const float low = now.low + (child.low - before.low);
        return {low, anchoredHigh ? high : low + length};
    }
    if (anchoredHigh)
        return {high - length, high};
    // Without anchors the child keeps its length and the relative place of its middle. From 10 to
    // 30 in a parent of 100 the middle is at 0.2, so in a parent of 200 the child goes to 30 to
    // 50.
    const float middle = (child.low + length / 2 - before.low) / before.Length();
    const float low = now.low + middle * now.Length() - length / 2;
    return {low, low + length};
}

// Fractions of a side without length can't be formed, so this is asked before a rectangle serves
// as reference.
bool HasSize(const JxRect& rect)
{
    return rect.Width() != 0.0f && rect.Height() != 0.0f;
}

} // namespace

// The pointer leads into the member itself, so it follows later changes of the fractions and ends
// with them. Null means that the entity is placed in pixels.
const JxRect* RQX2dEntity::GetActiveRelativeRect() const
{
    return UsesRelativeRect() && relativeRect.has_value() ? &*relativeRect : nullptr;
}

bool RQX2dEntity::UsesRelativeRect() const
{
    return HasFlag(Flags::RelativeRect);
}

void RQX2dEntity::SetUseRelativeRect(bool on)
{
    if (on) {
        if (UsesRelativeRect())
            return;
        const JxRect reference = GetReferenceRect();
        SetFlag(Flags::RelativeRect, true);
        // Against a reference without size the fractions are worthless. The mark makes FindPlace
        // go by rect until the fractions can be worked out.
        SetFlag(Flags::RelativeRectStale, !HasSize(reference));
        relativeRect = rect.ToFractionsOf(reference);
        return;
    }
    // Has to come before the flag is cleared, because FindPlace looks at the fractions only while
    // it is set.
    rect = FindPlace();
    SetFlag(Flags::RelativeRect, false);
    relativeRect.reset();
}

JxRect RQX2dEntity::GetReferenceRect() const
{
    // Asks the parent for its computed place, not its stored one, and so climbs as long as the
    // ancestors are placed by fractions.
    if (parent != nullptr)
        return parent->FindPlace();
    JxRect view;
    const QXRenderContext* const renderContext =
        GetContext() != nullptr ? GetContext()->GetMainRenderContext() : nullptr;
    if (renderContext != nullptr && IsViewportRelative())
        renderContext->GetViewRectangle(view);
    else if (renderContext != nullptr)
        renderContext->GetWindowRectangle(view, false);
    // Only the size counts. The corner of the view is added in ComputeDrawRects, and would be
    // counted twice if it were kept here.
    return {0.0f, 0.0f, view.Width(), view.Height()};
}

// Computes the place without storing it. Fractions from 0.25 to 0.5 of a reference from 0 to 200
// give 50 to 100. If the fractions are stale or the reference has no size, the last rect in pixels
// holds.
JxRect RQX2dEntity::FindPlace() const
{
    const JxRect* const fractions = GetActiveRelativeRect();
    if (fractions == nullptr || HasFlag(Flags::RelativeRectStale))
        return rect;
    const JxRect reference = GetReferenceRect();
    return HasSize(reference) ? fractions->FromFractionsOf(reference) : rect;
}

// Callers pass updateRelative when the pixels are what was given, and leave it out when they were
// themselves worked out from the fractions.
void RQX2dEntity::ApplyScreenRect(const JxRect& newRect, bool keepChildren, bool updateRelative)
{
    if (updateRelative && GetActiveRelativeRect() != nullptr) {
        const JxRect reference = GetReferenceRect();
        // Nothing has been changed yet at this point, so the old place and the stale mark both
        // remain.
        if (!HasSize(reference))
            return;
        relativeRect = newRect.ToFractionsOf(reference);
        SetFlag(Flags::RelativeRectStale, false);
    }
    // The children may look at the new one.
    const JxRect before = std::exchange(rect, newRect);
    // An all-zero rectangle means that there was no earlier place, and so nothing the children
    // could keep their distance to.
    if (!keepChildren && !before.IsAllZero()) {
        for (RQX2dEntity* child : children)
            child->FollowParent(before, newRect);
    }
}

void RQX2dEntity::FollowParent(const JxRect& before, const JxRect& now)
{
    // Such a child ignores its anchors. Its fractions stay as they are, and only the pixels are
    // worked out anew from the parent's new place.
    if (GetActiveRelativeRect() != nullptr) {
        ApplyScreenRect(FindPlace(), false, false);
        return;
    }
    const Span x = FollowAnchors({rect.left, rect.right}, {before.left, before.right}, {now.left, now.right},
                                 HasFlag(Flags::AnchorLeft), HasFlag(Flags::AnchorRight));
    const Span y = FollowAnchors({rect.top, rect.bottom}, {before.top, before.bottom}, {now.top, now.bottom},
                                 HasFlag(Flags::AnchorTop), HasFlag(Flags::AnchorBottom));
    // Passes the change on, so that the child's own children follow in turn.
    ApplyScreenRect({x.low, y.low, x.high, y.high}, false, true);
}

void RQX2dEntity::SetScreenRect(const JxRect& newRect, bool keepChildren)
{
    ApplyScreenRect(newRect, keepChildren, true);
}

void RQX2dEntity::GetScreenRect(JxRect& out) const
{
    out = rect;
}

// Fails unless the entity is placed by fractions at the moment.
QXResult RQX2dEntity::SetRelativeRect(const JxRect& newRect, bool keepChildren)
{
    if (GetActiveRelativeRect() == nullptr)
        return QXResults::InvalidParameter;
    relativeRect = newRect;
    // Has to be cleared before FindPlace is asked, which would otherwise return the old rect.
    SetFlag(Flags::RelativeRectStale, false);
    ApplyScreenRect(FindPlace(), keepChildren, false);
    return QXResults::Ok;
}

// Leaves the output as it was when no fractions are in use.
void RQX2dEntity::GetRelativeRect(JxRect& out) const
{
    if (const JxRect* fractions = GetActiveRelativeRect())
        out = *fractions;
}

// The reference counts for pixels only: a corner at 150 with a reference starting at 100 gives 50.
// On failure the output isn't written.
QXResult RQX2dEntity::GetCornerPosition(JxVec2& out, bool relative, const RQX2dEntity* reference) const
{
    const JxRect* const place = relative ? GetActiveRelativeRect() : &rect;
    if (place == nullptr)
        return QXResults::InvalidParameter;
    out = {place->left, place->top};
    if (!relative && reference != nullptr)
        out = {out.x - reference->rect.left, out.y - reference->rect.top};
    return QXResults::Ok;
}

void RQX2dEntity::SetCornerPosition(const JxVec2& position, bool relative, bool keepChildren,
                                    const RQX2dEntity* reference)
{
    const auto moved = [](const JxRect& from, const JxVec2& to) {
        return JxRect{to.x, to.y, to.x + from.Width(), to.y + from.Height()};
    };
    // Without fractions in use, a relative position is dropped without notice. The size is kept in
    // both cases.
    if (relative) {
        if (const JxRect* fractions = GetActiveRelativeRect())
            SetRelativeRect(moved(*fractions, position), keepChildren);
        return;
    }
    JxVec2 corner = position;
    // Undoes the subtraction in GetCornerPosition, so a position read with a reference can be set
    // again with the same one.
    if (reference != nullptr)
        corner = {corner.x + reference->rect.left, corner.y + reference->rect.top};
    SetScreenRect(moved(rect, corner), keepChildren);
}

QXResult RQX2dEntity::GetExtent(JxVec2& out, bool relative) const
{
    const JxRect* const place = relative ? GetActiveRelativeRect() : &rect;
    if (place == nullptr)
        return QXResults::InvalidParameter;
    out = {place->Width(), place->Height()};
    return QXResults::Ok;
}

// The top left corner stays and the far sides move: a rectangle starting at 10 with an extent of
// 50 ends at 60.
void RQX2dEntity::SetExtent(const JxVec2& extent, bool relative, bool keepChildren)
{
    const auto resized = [&](const JxRect& from) {
        return JxRect{from.left, from.top, from.left + extent.x, from.top + extent.y};
    };
    if (relative) {
        if (const JxRect* fractions = GetActiveRelativeRect())
            SetRelativeRect(resized(*fractions), keepChildren);
        return;
    }
    SetScreenRect(resized(rect), keepChildren);
}

// An entity of this class has no image to take a size from. RQXSprite does the work in its own
// version.
void RQX2dEntity::FitRectToImage()
{}

void RQX2dEntity::GetDrawRects(JxRect& source, JxRect& screen) const
{
    source = drawSourceRect;
    screen = drawRect;
}

/// For an entity that isn't drawn, nor anything below it.
void RQX2dEntity::ForgetDrawRects()
{
    drawRect = {};
    drawSourceRect = {};
    for (RQX2dEntity* child : children)
        child->ForgetDrawRects();
}

void RQX2dEntity::SetDrawRects(const JxRect& source, const JxRect& screen)
{
    drawSourceRect = source;
    drawRect = screen;
}

// The source is counted in fractions here, with 0 to 1 for the whole texture. RQXSprite counts it
// in pixels.
JxRect RQX2dEntity::GetSourceRect()
{
    return UsesTextureWindow() ? textureWindow : JxRect{0.0f, 0.0f, 1.0f, 1.0f};
}

// The area is given in window coordinates, like the screen rectangle that is cut to it.
JxRect RQX2dEntity::GetClipArea(const QXRenderContext& renderContext) const
{
    JxRect area;
    if (ClipsToViewport()) {
        renderContext.GetViewRectangle(area);
        return area;
    }
    renderContext.GetWindowRectangle(area, false);
    return {0.0f, 0.0f, area.Width(), area.Height()};
}

bool RQX2dEntity::ComputeDrawRects(QXRenderContext* renderContext)
{
    const JxRect whole = GetSourceRect();
    // Cleared first, so that the early returns leave an entity that doesn't show without
    // rectangles.
    drawRect = {};
    drawSourceRect = {};
    JxRect clip = GetClipArea(*renderContext);
    // The parent's drawRect has itself been cut already, so the limits of several levels add up.
    if (IsClippedByParent() && parent != nullptr && !clip.ClipTo(parent->drawRect))
        return false;

    if (HasFlag(Flags::RelativeRectStale))
        ApplyScreenRect(rect, true, true); // works the fractions out
    else if (const JxRect place = FindPlace(); !(place == rect))
        ApplyScreenRect(place, false, false);
    JxRect screen = rect;
    // Taken before anything is cut off, because the cuts below are measured against the full size.
    const float width = screen.Width();
    const float height = screen.Height();
    screen.right = std::max(screen.left, screen.right);
    screen.bottom = std::max(screen.top, screen.bottom);
    if (IsViewportRelative()) {
        JxRect view;
        renderContext->GetViewRectangle(view);
        screen = {screen.left + view.left, screen.top + view.top, screen.right + view.left,
                  screen.bottom + view.top};
    }
    // Touching edges still count as inside. An entity without width has both sides at one place,
    // so it is either turned away here or not cut at all, and the divisions by width below never
    // meet a zero. The same holds for the height.
    if (screen.left > clip.right || screen.right < clip.left || screen.top > clip.bottom ||
        screen.bottom < clip.top)
        return false;

    // What is cut off the screen rectangle is cut off the source in proportion.
    JxRect source = whole;
    // With a screen rectangle from 90 to 190 and a clip area from 100, 10 of 100 pixels go, and a
    // source from 0 to 1 then starts at 0.1.
    if (const float cut = clip.left - screen.left; cut > 0.0f) {
        source.left += cut * whole.Width() / width;
        screen.left = clip.left;
    }
    if (const float cut = clip.top - screen.top; cut > 0.0f) {
        source.top += cut * whole.Height() / height;
        screen.top = clip.top;
    }
    // Measured from the uncut source, so an earlier cut on the left doesn't disturb it. If 40 of
    // 100 pixels go on the right, a source from 0 to 1 ends at 0.6.
    if (const float cut = screen.right - clip.right; cut > 0.0f) {
        source.right = whole.left + (width - cut) * whole.Width() / width;
        screen.right = clip.right;
    }
    if (const float cut = screen.bottom - clip.bottom; cut > 0.0f) {
        source.bottom = whole.top + (height - cut) * whole.Height() / height;
        screen.bottom = clip.bottom;
    }
    drawRect = screen;
    drawSourceRect = source;
    return true;
}
