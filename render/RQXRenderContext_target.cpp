/*
 * Turns a render context's drawing from the window into a texture and back. BeginRedirection keeps
 * the view state and the rasterizer's viewport and projection in `redirection`, then fits surface
 * and viewport to the target; EndRedirection puts them back. Where the rasterizer can't target the
 * texture but emulates this, CopyToRedirectedTexture moves the picture over afterwards.
 */
#include "geometry/material/RQXTexture.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"

bool RQXRenderContext::RedirectToTexture(QXTexture* texture, int cubeFace)
{
    if (rasterizer == nullptr)
        return false;
    // A null texture ends the redirection and succeeds even if none was going on.
    if (texture == nullptr) {
        EndRedirection();
        return true;
    }
    return BeginRedirection(*texture, cubeFace, false);
}

bool RQXRenderContext::RedirectWindowToTexture(QXTexture& texture)
{
    return rasterizer != nullptr && BeginRedirection(texture, 0, true);
}

bool RQXRenderContext::BeginRedirection(QXTexture& texture, int cubeFace, bool showsWindow)
{
    // Redirections don't nest, since a second one would overwrite the state kept for the window.
    // The texture has to be in video memory before its index goes to the rasterizer.
    if (IsDrawingIntoTexture() || !texture.EnsureInVideoMemory(this, false))
        return false;

    const bool isCubeMap = texture.HasBitmapFlags(QXBitmapDataFlags::CubeMap);
    const bool isTarget = rasterizer->SetTargetTexture(texture.GetRasterizerIndex(), texture.ImageWidth(),
                                                       isCubeMap ? -1 : texture.ImageHeight(), cubeFace,
                                                       texture.GetMipmapMode());
    if (isTarget)
        static_cast<RQXTexture&>(texture).AcceptMipmapsOfTarget();
    else if (!driver->HasCapability(QXRasterizerCapabilityFlags::EmulatedTextureTarget))
        return false;
    // Kept before surface and viewport change below. With isCopied set, EndRedirection has no
    // target to take back.
    redirection = {texture.GetId(),
                   cubeFace,
                   showsWindow,
                   !isTarget,
                   GetViewState(),
                   rasterizer->GetViewport(),
                   rasterizer->GetProjectionMatrix()};
    surface.x = surface.y = 0;
    // A redirected window keeps its own size: at 800 by 600 the viewport becomes 800 by 600 even
    // for a texture of 256 by 256.
    if (!showsWindow) {
        surface.width = texture.ImageWidth();
        surface.height = texture.ImageHeight();
    }
    viewport = {0, 0, surface.width, surface.height, viewport.minDepth, viewport.maxDepth};
    WriteRenderState(QXRenderStateId::TextureTarget, 1);
    UpdateProjection(true);
    return true;
}

void RQXRenderContext::EndRedirection()
{
    if (!IsDrawingIntoTexture())
        return;
    const Redirection ended = std::exchange(redirection, {});
    if (!ended.isCopied)
        rasterizer->SetTargetTexture(0, 0, 0, 0, 0);
    surface = rasterizer->GetSurface();
    SetViewState(ended.usual);
    WriteRenderState(QXRenderStateId::TextureTarget, 0);
    // This sets the rasterizer from the restored view, so the kept projection and viewport have to
    // follow it, or they would be overwritten.
    UpdateProjection(true);
    rasterizer->SetTransform(QXTransformKind::Projection, ended.projection);
    rasterizer->ApplyViewport(ended.rasterizerViewport);
    isProjectionCurrent = false; // that one may be from before the window's last change
}

void RQXRenderContext::DetachCompanionTexture(QXTexture* texture)
{
    if (redirection.texture == texture->GetId())
        EndRedirection();
    stereo.DetachCompanion(*texture);
}

void RQXRenderContext::SetViewState(const ViewState& state)
{
    viewport = state.viewport;
    projection = state.projection;
    scene.cameraView = state.cameraView;
}

/// For rasterizers that can't draw into the texture itself.
void RQXRenderContext::CopyToRedirectedTexture()
{
    auto* const texture =
        QXCastObject<QXTexture>(GetContext()->GetObject(redirection.texture), QXClassIds::Texture);
    if (texture != nullptr) {
        // Copies need the same format, with or without alpha.
        const auto withAlpha = [](JxPixelFormat format) {
            // Rgb888In32 and Argb8888 come out equal and need no change. Rgb555 becomes Argb1555,
            // which differs from Argb8888, so such a texture is made anew in the surface's format.
            return format == JxPixelFormats::Rgb888In32 ? +JxPixelFormats::Argb8888
                   : format == JxPixelFormats::Rgb555   ? +JxPixelFormats::Argb1555
                                                        : format;
        };
        const JxPixelFormat format = rasterizer->GetSurface().format;
        if (withAlpha(format) != withAlpha(texture->GetVideoPixelFormat())) {
            texture->SetStoredPixelFormat(format);
            texture->ReleaseVideoMemory();
            texture->EnsureInVideoMemory(this, false);
        }
        const JxRect whole{0.0f, 0.0f, static_cast<float>(texture->ImageWidth()),
                           static_cast<float>(texture->ImageHeight())};
        if (texture->CopyFromRenderTarget(this, &whole, &whole, redirection.cubeFace))
            return;
    }
    // Reached when the texture is gone or the copy failed; a good copy leaves the redirection on.
    EndRedirection();
}
