#include "render/StereoView.h"

#include "Sources/QXResult.h"
#include "entities/RQX3dEntity.h"
#include "render/QXShaderManager.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <cmath>

namespace {

/// Numbers of the back buffers of a stereo driver.
enum DrawBuffer
{
    UsualBuffer = 0,
    LeftBuffer = 1,
    RightBuffer = 2,
};

constexpr JxVec3 Brightness{0.299f, 0.587f, 0.114f};

using Rows = std::array<JxVec3, 3>;

Rows GreyRows(const JxVec3& filter)
{
    return {Brightness * filter.x, Brightness * filter.y, Brightness * filter.z};
}

Rows ColorRows(const JxVec3& filter)
{
    return {JxVec3{filter.x, 0.0f, 0.0f}, JxVec3{0.0f, filter.y, 0.0f}, JxVec3{0.0f, 0.0f, filter.z}};
}

Rows RedlessRows(const JxVec3& filter)
{
    constexpr JxVec3 greenAndBlue{0.0f, 0.7f, 0.3f};
    return {greenAndBlue * filter.x, greenAndBlue * filter.y, greenAndBlue * filter.z};
}

} // namespace

StereoView::StereoView(RQXRenderContext& owner) : owner(owner)
{
    SetAnaglyphMode(QXAnaglyphMode::Optimized);
}

void StereoView::SetAnaglyphMode(int anaglyphMode)
{
    const auto& [left, right] = filterColors;
    switch (anaglyphMode) {
    case QXAnaglyphMode::Grey:
        colorRows = {GreyRows(left), GreyRows(right)};
        break;
    case QXAnaglyphMode::Color:
        colorRows = {ColorRows(left), ColorRows(right)};
        break;
    case QXAnaglyphMode::HalfColor:
        colorRows = {GreyRows(left), ColorRows(right)};
        break;
    case QXAnaglyphMode::Optimized:
        colorRows = {RedlessRows(left), ColorRows(right)};
        break;
    case QXAnaglyphMode::Custom:
        break;
    default:
        colorRows = {};
        break;
    }
}

QXStereoMode StereoView::GetFrameMode() const
{
    if (mode != QXStereoMode::Anaglyph && mode != QXStereoMode::Interleaved)
        return mode;
    const QXShaderManager* const shaders = owner.GetShaderManager();
    const bool isRefused = mode == QXStereoMode::Anaglyph && shader == nullptr &&
                           (shaders == nullptr || shaders->RefusesAnaglyph());
    return owner.IsDrawingIntoTexture() || isRefused ? QXStereoMode::None : mode;
}

QXResult StereoView::DrawFrame(QXStereoMode frameMode, std::uint32_t options)
{
    RQX3dEntity* const viewpoint = owner.Viewpoint();
    if (viewpoint == nullptr)
        return QXResults::InvalidRenderContext;
    QXRasterizerContext& rasterizer = *owner.RasterizerContext();
    const bool hasTwoBuffers = rasterizer.GetDriver()->IsStereo() && !owner.IsDrawingIntoTexture();
    const auto drawInto = [&](DrawBuffer buffer, QXEye drawn) {
        if (hasTwoBuffers)
            rasterizer.SetDrawBuffer(buffer);
        return DrawEye(drawn, options);
    };

    middle = viewpoint->GetLocalTransform();
    // Whatever happens on the way.
    struct Return
    {
        ~Return()
        {
            view.eye = QXEye::Both;
            viewpoint.SetLocalTransform(view.middle);
            view.owner.UpdateProjection(true);
        }
        StereoView& view;
        RQX3dEntity& viewpoint;
    } const returning{*this, *viewpoint};
    QXResult result = QXResults::Ok;
    if (frameMode == QXStereoMode::Anaglyph || frameMode == QXStereoMode::Interleaved) {
        if ((options & QXRenderOptions::SkipScene) != 0)
            result = owner.ClearBuffers(options, 0);
        else if (frameMode == QXStereoMode::Anaglyph)
            DrawAnaglyph(options);
        else
            DrawInterleaved(options);
    } else {
        if (frameMode == QXStereoMode::RightEye || hasTwoBuffers)
            result = drawInto(RightBuffer, QXEye::Right);
        if (result == QXResults::Ok && (frameMode == QXStereoMode::LeftEye || hasTwoBuffers))
            result = drawInto(LeftBuffer, QXEye::Left);
        if (hasTwoBuffers)
            rasterizer.SetDrawBuffer(UsualBuffer);
    }
    return result;
}

/// Clears what the options say and paints the scene as the eye sees it.
QXResult StereoView::DrawEye(QXEye drawn, std::uint32_t options)
{
    const bool isRight = drawn == QXEye::Right;
    const float side = isRight ? 1.0f : -1.0f;
    eye = drawn;
    owner.ClearBuffers(options, 0);

    const JxVec3 toTheRight = JxNormalizeVec3(middle.GetRow(0));
    JxMat4 place = middle;
    place.SetRow(3, middle.GetRow(3) + toTheRight * (side * separation / 2));
    owner.Viewpoint()->SetLocalTransform(place);

    owner.UpdateProjection(false);
    const QXViewProjection& projection = owner.GetProjection();
    if (owner.GetCameraWindow() == nullptr && projection.isPerspective) {
        // Both views meet at the focal distance.
        JxRect view;
        owner.GetViewRectangle(view);
        const float width = std::tan(projection.viewAngle / 2) * projection.nearClip;
        const float height = width * view.Height() / view.Width();
        const float shift = side * separation * projection.nearClip / 2 / focalDistance;
        owner.RasterizerContext()->SetTransform(
            QXTransformKind::Projection,
            JxMat4::MakeProjectionFromRect(-width - shift, width - shift, height, -height,
                                           projection.nearClip, projection.farClip));
    }

    if (!isRight)
        return owner.PaintScene(options);
    owner.SyncCompanionTextures();
    owner.SwapCompanionTextures();
    const QXResult result = owner.PaintScene(options);
    owner.SwapCompanionTextures();
    return result;
}
