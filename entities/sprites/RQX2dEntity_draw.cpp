/*
 * Draws 2D entities together with their children and finds the one under a point. Both walks go
 * from parent to child and first let ComputeDrawRects set drawRect and drawSourceRect, because a
 * clipped child is cut to its parent's drawRect. While drawing, the callbacks run around Draw,
 * which takes either the material or, outside play, a placeholder. The search works on the same
 * two members but puts their old values back when it ends.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/QXScopedValue.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/objects/QXRenderContext.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "entities/sprites/RQX2dEntity.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXShaderData.h"
#include "geometry/material/QXTexture.h"
#include "mathlib/JxTimer.h"
#include "render/QXMaterialEffect.h"
#include "render/QXResolvedMaterial.h"
#include "render/QXShaderManager.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"

#include <array>
#include <cmath>

namespace {

constexpr std::uint32_t White = 0xFFFFFFFF;
constexpr JxColor PlaceholderColor{0.0f, 0.0f, 0.0f, 0.4f};

// Position, colour and coordinates lie side by side, so the distance from one corner to the next
// is sizeof(Vertex) for all three streams.
struct Vertex
{
    JxVec4 position; ///< in pixels with 1 / w, or in clip space
    std::uint32_t color = 0;
    JxVec2 coordinates;
};

/// The corners of a rectangle, from the top left one clockwise.
using Corners = std::array<Vertex, 4>;

std::array<JxVec2, 4> CornersOf(const JxRect& rect)
{
    return {
        {{rect.left, rect.top}, {rect.right, rect.top}, {rect.right, rect.bottom}, {rect.left, rect.bottom}}};
}

// The draw data only points into the corners, which therefore have to outlive the DrawPrimitives
// call. Without indexes the four corners are taken in their own order, which as a fan gives the
// triangles 0 1 2 and 0 2 3.
void DrawCorners(QXRenderContext& renderContext, QXPrimitiveType type, const std::uint16_t* indexes,
                 int indexCount, Corners& corners, std::uint32_t flags)
{
    QXDrawVertexData data;
    data.vertexCount = static_cast<int>(corners.size());
    data.flags = flags;
    data.positions = {&corners[0].position, sizeof(Vertex)};
    data.diffuse = {&corners[0].color, sizeof(Vertex)};
    // Without this flag the coordinates stream stays unset, as for the placeholder, whose corners
    // have none worth reading.
    if ((flags & QXDrawFlags::TextureSet1) != 0)
        data.textureSet0 = {&corners[0].coordinates, sizeof(Vertex)};
    renderContext.DrawPrimitives(type, indexes, indexCount, data);
}

/// Marks where an entity without material is, for whoever edits the scene.
void DrawPlaceholder(QXRenderContext& renderContext, QXRasterizerContext& target, const JxRect& rect)
{
    using State = QXRenderStateId;
    // With the depth test always passing and no depth written, the marker shows over the scene
    // without hiding what is drawn later. Culling is off, so the winding of the corners doesn't
    // matter.
    constexpr std::pair<std::uint32_t, std::uint32_t> States[] = {
        {State::AlphaBlend, 1},
        {State::AlphaTest, 0},
        {State::SourceBlend, QXBlendFactor::SourceAlpha},
        {State::DestBlend, QXBlendFactor::InverseSourceAlpha},
        {State::CullMode, QXCullMode::None},
        {State::DepthWrite, 0},
        {State::DepthFunction, QXCompareFunction::Always},
        {State::Fog, 0},
    };
    for (const auto& [state, value] : States)
        target.WriteRenderState(state, value);
    // The corners carry a diffuse colour only, so the texture of an earlier draw must not stay
    // bound.
    target.BindTexture(0, 0);

    constexpr std::uint32_t flags = QXDrawFlags::Clip | QXDrawFlags::Diffuse;
    const std::array<JxVec2, 4> places = CornersOf(rect);
    Corners corners;
    for (std::size_t i = 0; i < corners.size(); ++i)
        corners[i] = {{places[i].x, places[i].y, 0.0f, 1.0f}, JxColorToArgb(PlaceholderColor), {}};
    DrawCorners(renderContext, QXPrimitiveType::TriangleFan, nullptr, 0, corners, flags);

    // The outline's last pixels belong to the rectangle.
    constexpr std::uint16_t Outline[] = {0, 1, 2, 3, 0};
    // The same corners serve again for the outline. Only their colour and the far sides change, so
    // the filled rectangle has to be drawn first.
    for (Vertex& corner : corners)
        corner.color = White;
    // A rectangle from 10 to 20 fills the pixels 10 to 19, so the line on its right side has to
    // run at 19, not at 20. The same goes for the bottom.
    corners[1].position.x -= 1.0f;
    corners[2].position.x -= 1.0f;
    corners[2].position.y -= 1.0f;
    corners[3].position.y -= 1.0f;
    DrawCorners(renderContext, QXPrimitiveType::LineStrip, Outline, std::size(Outline), corners, flags);
}

/// Texture coordinates of some textures count texels.
JxVec2 CoordinateScale(const QXMaterial& material, const QXRasterizerContext& target)
{
    // Only such a texture under OpenGL needs a factor: with 256 by 128 texels, the fraction 0.5
    // becomes 128 across and 64 down. Elsewhere the factor 1 leaves the fractions alone.
    const QXTexture* const texture = material.GetTexture();
    if (texture == nullptr || !texture->HasBitmapFlags(QXBitmapDataFlags::TexelCoordinates) ||
        target.GetDriver()->GetKind() != QXRasterizerDriverKind::OpenGL)
        return {1.0f, 1.0f};
    return {static_cast<float>(texture->ImageWidth()), static_cast<float>(texture->ImageHeight())};
}

/// Onto whole pixels, as the driver counts them.
JxVec4 PixelPosition(const JxVec2& place, std::uint32_t driverKind)
{
    // For places from zero upwards, adding a half before cutting off the fraction rounds to the
    // nearest pixel. A place of 10.3 gives 10, which is handed to Direct3D as 9.5 and to other
    // drivers as 10.
    const float centre = driverKind == QXRasterizerDriverKind::Direct3D ? 0.5f : 0.0f;
    return {std::trunc(place.x + 0.5f) - centre, std::trunc(place.y + 0.5f) - centre, 0.0f, 1.0f};
}

JxVec4 ClipPosition(const JxVec2& place, const JxRect& view)
{
    // In a view from 0 to 800 the places 0, 400 and 800 become -1, 0 and 1. The vertical axis is
    // turned round, since clip space counts upwards: the top edge gives 1 and the bottom edge -1.
    return {2.0f * place.x / (view.left + view.right) - 1.0f,
            1.0f - 2.0f * place.y / (view.top + view.bottom), 0.0f, 1.0f};
}

/// The low half of a file's version is its year, the next byte its month.
constexpr std::uint32_t Year2007 = 0x2007;
constexpr std::uint32_t April = 4;

} // namespace

void RQX2dEntity::Render2D(QXRenderContext* renderContext)
{
    // This flag ends the walk for the whole branch, whereas an entity that merely isn't shown
    // still passes the walk on to its children.
    if (HasObjectFlags(QXObjectFlags::HiddenWithChildren))
        return;
    const bool drawsItself = IsShown() && (BelongsToScene(GetContext()->GetCurrentScene()) ||
                                           HasObjectFlags(QXObjectFlags::WorkingObject));
    // An entity that doesn't draw itself goes on if it has children, because they need its
    // rectangles for clipping.
    if (!drawsItself && children.IsEmpty())
        return;

    // Taken before the first callback, because members of this entity are still read after
    // callbacks have run.
    const QXObjectHold hold(GetContext());
    const std::uint32_t version = QXGetLoadedFileVersion();
    // The year is written in hexadecimal digits: a version of 0x00042007 has 0x2007 in its low
    // half and 4 as its month. A version of 0 gives false here, so its post callbacks run after
    // the children.
    const bool isSince2007 = (version & 0xFFFF) >= Year2007;
    // Done before the callbacks, so that they find the rectangles of this frame.
    bool isVisible = ComputeDrawRects(renderContext);
    const std::shared_ptr<QXDrawCallbacks> callbacks = drawsItself ? GetDrawCallbacks() : nullptr;
    if (callbacks != nullptr) {
        JxCycleTimer timer;
        timer.Start();
        callbacks->RunPreCallbacks(renderContext, this);
        renderContext->Add2dTime(timer.ElapsedMilliseconds());
        // A callback may have deleted the entity. Then neither it nor its children are drawn.
        if (IsMarkedForDeletion())
            return;
        // A callback may have moved the entity. What was made for older versions doesn't count on it.
        if (version == 0 || (isSince2007 && (version >> 16 & 0xFF) >= April)) {
            isVisible = ComputeDrawRects(renderContext);
        } else {
            // The rectangles stay as they were computed before the callbacks. Only their overlap
            // with the view is tested again, and touching edges count as visible.
            JxRect view;
            renderContext->GetViewRectangle(view);
            isVisible = view.left <= drawRect.right && drawRect.left <= view.right &&
                        view.top <= drawRect.bottom && drawRect.top <= view.bottom;
        }
    }
    // An override takes the place of Draw, while the callbacks before and after it run even when
    // the entity isn't visible.
    if (isVisible && drawsItself) {
        if (callbacks != nullptr && callbacks->HasOverride())
            callbacks->RunOverride(renderContext, this);
        else
            Draw(renderContext);
    }

    // Files since 2007 get these callbacks before the children are drawn, older ones after them,
    // at the end of this method. Deletion is asked about again because drawing or an override may
    // have caused it.
    if (callbacks != nullptr && isSince2007 && !IsMarkedForDeletion())
        callbacks->RunPostCallbacks(renderContext, this);
    // The children of a root have no parent set, so they are compared with null. The comparison
    // leaves out a child that was given another parent during the walk.
    const RQX2dEntity* const parentOfChildren = IsRoot() ? nullptr : this;
    QXForEachLiving(children, [&](RQX2dEntity* child) {
        if (child->parent != parentOfChildren)
            return;
        // Under an invisible parent, a child that isn't clipped by it may still show. The others
        // lose their rectangles, so that none from an earlier frame remain.
        if (isVisible || !child->IsClippedByParent())
            child->Render2D(renderContext);
        else
            child->ForgetDrawRects();
    });
    if (callbacks != nullptr && !isSince2007 && !IsMarkedForDeletion())
        callbacks->RunPostCallbacks(renderContext, this);
}

// The result is Ok even when there is nothing to draw with or nothing to draw.
QXResult RQX2dEntity::Draw(QXRenderContext* renderContext)
{
    QXRasterizerContext* const target = renderContext->RasterizerContext();
    if (target == nullptr)
        return QXResults::Ok;
    QXResolvedMaterial resolved;
    renderContext->ResolveMaterialOverride(material, resolved);
    if (resolved.material != nullptr)
        DrawWithMaterial(*renderContext, *target, resolved);
    else if (!GetContext()->IsPlaying() && GetContext()->GetInterfaceMode() != 0)
        DrawPlaceholder(*renderContext, *target, drawRect);
    else
        return QXResults::Ok;
    // Both ways of drawing have switched fog off, so it is set again from the render context's
    // mode. The early returns above haven't touched it.
    target->WriteRenderState(QXRenderStateId::Fog, renderContext->GetFogMode() != QXFogMode::None);
    return QXResults::Ok;
}

void RQX2dEntity::DrawWithMaterial(QXRenderContext& renderContext, QXRasterizerContext& target,
                                   const QXResolvedMaterial& resolved) const
{
    // Kept whole, because its depth range goes into the wider viewport and the viewport itself is
    // put back at the end.
    const QXViewport viewport = target.GetViewport();
    JxRect window;
    renderContext.GetWindowRectangle(window, false);
    if (!ClipsToViewport())
        target.ApplyViewport({0, 0, static_cast<int>(window.Width()), static_cast<int>(window.Height()),
                              viewport.minDepth, viewport.maxDepth});

    // Written before the material is applied, so that a material that uses the second stage itself
    // can still set it up.
    target.WriteTextureStageState(1, QXTextureStageState::StageBlend, 0);
    resolved.material->ApplyToContext(&renderContext, true, 0);
    // These states have to follow ApplyToContext, which may write the material's own values for
    // them.
    target.WriteRenderState(QXRenderStateId::CullMode, QXCullMode::None);
    target.WriteRenderState(QXRenderStateId::Fog, 0);
    // A back layer covers what is there already and leaves no depth behind, so whatever is drawn
    // later can cover it.
    if (IsBackLayer()) {
        target.WriteRenderState(QXRenderStateId::DepthFunction, QXCompareFunction::Always);
        target.WriteRenderState(QXRenderStateId::DepthWrite, 0);
    }

    // A shader that moves the vertices by itself can't be handed finished ones.
    const bool inClipSpace =
        resolved.HasShader() && resolved.shaderData->shader->HasVertexPrograms(resolved.technique);
    JxRect view;
    renderContext.GetViewRectangle(view);
    const std::array<JxVec2, 4> places = CornersOf(drawRect);
    const std::array<JxVec2, 4> sources = CornersOf(drawSourceRect);
    const JxVec2 scale = CoordinateScale(*resolved.material, target);
    const std::uint32_t color = JxColorToArgb(resolved.material->GetDiffuse());
    Corners corners;
    // Both arrays list their corners in the same order, so one index pairs a place on the screen
    // with its point in the texture.
    for (std::size_t i = 0; i < corners.size(); ++i) {
        corners[i].position = inClipSpace ? ClipPosition(places[i], view)
                                          : PixelPosition(places[i], target.GetDriver()->GetKind());
        corners[i].color = color;
        corners[i].coordinates = {sources[i].x * scale.x, sources[i].y * scale.y};
    }

    constexpr std::uint32_t Flags = QXDrawFlags::Clip | QXDrawFlags::Diffuse | QXDrawFlags::TextureSet1;
    const auto draw = [&] {
        DrawCorners(renderContext, QXPrimitiveType::TriangleFan, nullptr, 0, corners,
                    inClipSpace ? Flags | QXDrawFlags::Position4 : Flags);
    };
    // When the shader path reports that it hasn't drawn, the same corners go out directly.
    if (!QXDrawWithShader(&renderContext, resolved, nullptr, draw))
        draw();
    if (resolved.material->GetEffect() != QXMaterialEffect::None)
        target.ResetTextureStages(); // of which effects use several
    if (!ClipsToViewport())
        target.ApplyViewport(viewport);
}

// Children are asked before the entity itself, because they are drawn after it and so lie on top.
// Among them the search starts with the last and ends at the first hit.
RQX2dEntity* RQX2dEntity::FindUnderPoint(QXRenderContext& renderContext, const JxVec2& point,
                                         bool includeUnpickable)
{
    if (HasObjectFlags(QXObjectFlags::HiddenWithChildren))
        return nullptr;
    const bool isCandidate = (includeUnpickable || IsPickEnabled()) && IsShown() &&
                             !HasObjectFlags(QXObjectFlags::InterfaceObject) &&
                             BelongsToScene(GetContext()->GetCurrentScene());
    if (!isCandidate && children.IsEmpty())
        return nullptr;
    // Another render context may have drawn the entity since, and selections go by that.
    const QXScopedValue<JxRect> drawnLast(drawRect, drawRect);
    // Both values come back only on return, so during the search the children are clipped against
    // the rectangles computed for this render context.
    const QXScopedValue<JxRect> sourceOfLast(drawSourceRect, drawSourceRect);
    const bool isVisible = ComputeDrawRects(&renderContext);
    for (int i = children.Count() - 1; i >= 0; --i) {
        if (!isVisible && children[i]->IsClippedByParent())
            continue;
        if (RQX2dEntity* found = children[i]->FindUnderPoint(renderContext, point, includeUnpickable))
            return found;
    }
    // An entity that isn't visible has all-zero rectangles. The test for them comes first, so that
    // the point 0, 0 doesn't count as a hit.
    const bool isHit = isCandidate && !drawRect.IsAllZero() && drawRect.ContainsPoint(point) &&
                       IsOpaqueAt(renderContext, point);
    return isHit ? this : nullptr;
}

// Turns the point into a fraction of the unclipped rectangle, that into a place in the texture
// window, and asks the material for the alpha there. Without material the whole rectangle counts
// as opaque.
bool RQX2dEntity::IsOpaqueAt(const QXRenderContext& renderContext, const JxVec2& point) const
{
    if (material == nullptr)
        return true;
    JxVec2 place = point;
    // For such entities rect counts from the view's corner, while the point counts from the
    // window's. With a view starting at 100, a point at 150 lies at 50.
    if (IsViewportRelative()) {
        JxRect view;
        renderContext.GetViewRectangle(view);
        place = {place.x - view.left, place.y - view.top};
    }
    // A rectangle without size stands for the point, to make use of the conversion for rectangles.
    // In a rect from 100 to 300, a point at 150 gives 0.25.
    const JxRect fractions = JxRect{place.x, place.y, place.x, place.y}.ToFractionsOf(rect);
    const JxVec2 texel = textureWindow.PointAtFractions({fractions.left, fractions.top});
    return QXTestMaterialTexelAlpha(*material, texel.x, texel.y);
}
