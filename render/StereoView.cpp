/*
 * Draws a frame once for each eye, from places half the separation to either side of the usual
 * viewpoint, and keeps the colour rows that merge two pictures into an anaglyph. GetFrameMode
 * settles what is possible at the moment; DrawFrame takes a mode and either hands over to the
 * composing methods or paints the eyes straight into the back buffers. Both ways lead to DrawEye,
 * whose EyeFrame holds the changes to viewpoint, projection, draw buffer and textures and takes
 * them back before the next eye.
 */
#include "render/StereoView.h"

#include "Sources/QXResult.h"
#include "Sources/QXScopedValue.h"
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

// The weights add up to 1, so white keeps its full brightness.
constexpr JxVec3 Brightness{0.299f, 0.587f, 0.114f};

using Rows = std::array<JxVec3, 3>;

// Each row is the same brightness, scaled by one part of the filter: {1, 0, 0} gives a red row
// equal to Brightness and two empty ones.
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
    // The shader manager is asked only while there is no shader, as before the first anaglyph or
    // after Reset.
    const bool isRefused = mode == QXStereoMode::Anaglyph && shader == nullptr &&
                           (shaders == nullptr || shaders->RefusesAnaglyph());
    // What a callback draws while one eye is drawn belongs to the picture of that eye.
    const bool isWithinPicture = owner.IsDrawingIntoTexture() || eye != QXEye::Both;
    return isWithinPicture || isRefused ? QXStereoMode::None : mode;
}

/// What the drawing of one eye changes for the moment. Puts it back in its destructor, whatever has happened
/// on the way.
class StereoView::EyeFrame
{
public:
    EyeFrame(StereoView& stereo, QXEye drawn, bool hasTwoBuffers)
        : stereo(stereo), eye(stereo.eye, drawn), viewpoint(*stereo.owner.Viewpoint()),
          middle(viewpoint.GetLocalTransform()), hasTwoBuffers(hasTwoBuffers)
    {
        if (hasTwoBuffers)
            stereo.owner.RasterizerContext()->SetDrawBuffer(drawn == QXEye::Right ? RightBuffer : LeftBuffer);
    }
    ~EyeFrame()
    {
        if (swapsTextures)
            stereo.SwapCompanions();
        if (!viewpoint.IsMarkedForDeletion())
            viewpoint.SetLocalTransform(middle);
        // DrawEye may have put a projection of its own straight into the rasterizer context; it is
        // replaced here.
        stereo.owner.UpdateProjection(true);
        if (hasTwoBuffers)
            stereo.owner.RasterizerContext()->SetDrawBuffer(UsualBuffer);
    }
    EyeFrame(const EyeFrame&) = delete;
    EyeFrame& operator=(const EyeFrame&) = delete;

    /// Moves the viewpoint along its x axis.
    void StepAside(float distance)
    {
        JxMat4 place = middle;
        // Counted from the middle and not from the present place, so a second call doesn't add to
        // the first. The axis is normalized because a scaled viewpoint would otherwise change the
        // distance.
        place.SetRow(3, middle.GetRow(3) + JxNormalizeVec3(middle.GetRow(0)) * distance);
        viewpoint.SetLocalTransform(place);
    }
    /// Textures show what is meant for the right eye.
    void SwapTextures()
    {
        stereo.MatchCompanions();
        stereo.SwapCompanions();
        swapsTextures = true;
    }

private:
    StereoView& stereo;
    const QXScopedValue<QXEye> eye;
    RQX3dEntity& viewpoint;
    const JxMat4 middle;
    const bool hasTwoBuffers;
    bool swapsTextures = false;
};

QXResult StereoView::DrawFrame(QXStereoMode frameMode, std::uint32_t options)
{
    if (owner.Viewpoint() == nullptr)
        return QXResults::InvalidRenderContext;
    if (frameMode == QXStereoMode::Anaglyph || frameMode == QXStereoMode::Interleaved) {
        if ((options & QXRenderOptions::SkipScene) != 0)
            return owner.ClearBuffers(options, 0);
        if (frameMode == QXStereoMode::Anaglyph)
            DrawAnaglyph(options);
        else
            DrawInterleaved(options);
        return QXResults::Ok;
    }
    const bool hasTwoBuffers = HasTwoBuffers();
    QXResult result = QXResults::Ok;
    // With two back buffers both eyes are drawn whatever the mode, the right one first; a failure
    // there leaves the left one out.
    if (frameMode == QXStereoMode::RightEye || hasTwoBuffers)
        result = DrawEye(QXEye::Right, options);
    if (result == QXResults::Ok && (frameMode == QXStereoMode::LeftEye || hasTwoBuffers))
        result = DrawEye(QXEye::Left, options);
    return result;
}

bool StereoView::HasTwoBuffers() const
{
    return owner.RasterizerContext()->GetDriver()->IsStereo() && !owner.IsDrawingIntoTexture();
}

/// Clears what the options say and paints the scene as the eye sees it.
QXResult StereoView::DrawEye(QXEye drawn, std::uint32_t options)
{
    // Asked again because the other eye's scene may have been painted since DrawFrame's check, and
    // EyeFrame dereferences the viewpoint.
    if (owner.Viewpoint() == nullptr)
        return QXResults::InvalidRenderContext;
    const float side = drawn == QXEye::Right ? 1.0f : -1.0f;
    // Made before the clearing, which has to hit the buffer of this eye.
    EyeFrame frame(*this, drawn, HasTwoBuffers());
    owner.ClearBuffers(options, 0);
    frame.StepAside(side * separation / 2);

    owner.UpdateProjection(false);
    const QXViewProjection& projection = owner.GetProjection();
    if (owner.GetCameraWindow() == nullptr && projection.isPerspective) {
        // Both views meet at the focal distance.
        JxRect view;
        owner.GetViewRectangle(view);
        // Half the width of the near plane. With a view angle of 90 degrees, near clip 1,
        // separation 2 and focal distance 10, width is 1 and shift 0.1: the right eye sees -1.1 to
        // 0.9, which at distance 10 is -11 to 9 from its place at 1, thus -10 to 10 from the
        // middle, the same as for the left eye. The focal distance must not be 0.
        const float width = std::tan(projection.viewAngle / 2) * projection.nearClip;
        const float height = width * view.Height() / view.Width();
        const float shift = side * separation * projection.nearClip / 2 / focalDistance;
        owner.RasterizerContext()->SetTransform(
            QXTransformKind::Projection,
            JxMat4::MakeProjectionFromRect(-width - shift, width - shift, height, -height,
                                           projection.nearClip, projection.farClip));
    }
    if (drawn == QXEye::Right)
        frame.SwapTextures();
    return owner.PaintScene(options);
}
