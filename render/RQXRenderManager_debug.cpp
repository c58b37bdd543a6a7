/*
 * Draws developer information over the pictures of render contexts: outlines of single entities,
 * queued debug shapes and texts, and the profiling display. What an entity shows depends on the
 * bits of one setting. The queue is drawn in two steps: PostRender draws its 3D part and, for the
 * first render context, the profiling display; PostSpriteRender then draws its 2D part and its
 * texts. The texts go through DrawDebugText, which has the debug font made at the first use and
 * keeps its index for later calls.
 */
#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXTimeManager.h"
#include "entities/RQX3dEntity.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"
#include "render/QXFontManager.h"
#include "render/RQXRenderContext.h"
#include "render/RQXRenderManager.h"
#include "render/rasterizer/ScopedStates.h"

namespace {

/// Bits of "QX2_3D/DisplayObjectInformation".
enum Information : std::int32_t
{
    // Single bits, so that they add up: 5 shows the world box and the subtree box. The numbers
    // must agree with the flag list under which the variable is registered.
    WorldBox = 1,
    LocalBox = 2,
    SubtreeBox = 4,
    BoundingSphere = 8,
    Vertices = 16,
    VertexNormals = 32,
    Faces = 64,
    FaceNormals = 128,
    Patches = 256,
};

constexpr float TextMargin = 2.0f; // pixels
constexpr float TextHeight = 8.0f;

std::uint32_t Color(float r, float g, float b)
{
    return JxComponentsToArgb(r, g, b, 1.0f);
}

/// Draws the details of the mesh that the bits ask for.
void DrawMeshInformation(DebugPainter& painter, QXMesh& mesh, const JxMat4& world, std::int32_t wanted)
{
    if ((wanted & Vertices) != 0)
        painter.DrawMeshVertices(mesh, Color(0.0f, 0.8f, 1.0f), world);
    if ((wanted & VertexNormals) != 0)
        painter.DrawVertexNormals(mesh, Color(0.0f, 0.8f, 1.0f), world);
    if ((wanted & Faces) != 0)
        painter.DrawMeshFaces(mesh, Color(0.8f, 0.6f, 1.0f), world);
    if ((wanted & FaceNormals) != 0)
        painter.DrawFaceNormals(mesh, Color(1.0f, 0.8f, 0.0f), world);
    if ((wanted & Patches) != 0)
        painter.DrawPatches(mesh, Color(0.6f, 0.0f, 0.0f), world);
}

} // namespace

void RQXRenderManager::DrawObjectInformation(QXRenderContext* renderContext, RQX3dEntity& entity)
{
    // With no bit set, it leaves before a painter is made. Otherwise the render context must not
    // be null and must be an RQXRenderContext, as the cast isn't checked.
    const std::int32_t wanted = settings.displayObjectInformation;
    if (wanted == 0)
        return;
    DebugPainter painter(static_cast<RQXRenderContext&>(*renderContext));
    painter.UseOverlayStates();
    // Has a name so that it lives to the end of the method and covers every shape below; a
    // temporary would end on this line.
    const NearerProjection nearer(*renderContext->RasterizerContext(), 1.001f);
    const JxMat4& world = entity.GetWorldTransform();
    painter.UseDebugStates();
    if ((wanted & LocalBox) != 0)
        painter.DrawBox(entity.GetBox(true), Color(0.8f, 0.8f, 0.0f), world);
    // Passed without the matrix, since this box is in world space already; the local box above
    // needs it.
    if ((wanted & WorldBox) != 0)
        painter.DrawBox(entity.GetBox(false), Color(0.8f, 0.0f, 0.0f));
    if ((wanted & SubtreeBox) != 0 && entity.ChildCount() != 0) {
        // A little larger, so that it doesn't hide that of the entity.
        JxBox box = entity.GetSubtreeBox(false);
        // One percent of the half size on each side: a box 100 wide gets a margin of 0.5 and
        // becomes 101 wide.
        const JxVec3 margin = box.HalfSize() * 0.01f;
        // The maximum comes first in a JxBox; swapped corners would turn the box inside out.
        box = {box.max + margin, box.min - margin};
        painter.DrawBox(box, Color(0.0f, 0.0f, 0.8f));
    }
    QXMesh* const mesh = entity.GetActiveMesh();
    if ((wanted & BoundingSphere) != 0) {
        // Without a mesh the sphere lies around the origin of the entity.
        const JxSphere sphere = mesh != nullptr ? JxSphere{mesh->GetBoxCenter(), mesh->GetRadius()}
                                                : JxSphere{{}, entity.GetBoundingRadius()};
        painter.DrawSphere(sphere, Color(0.0f, 0.8f, 0.0f), 32, world);
    }
    if (mesh != nullptr) {
        painter.UseOverlayStates(); // faces show from behind, too
        DrawMeshInformation(painter, *mesh, world, wanted);
    }
}

/// Null without a font manager.
QXFontManager* RQXRenderManager::PrepareDebugFont()
{
    auto* const fonts = static_cast<QXFontManager*>(GetContext()->GetManagerByGuid(QXFontManager::Guid));
    // debugFont is -1 until the font is made, so the texture is created once, not for each text.
    if (fonts == nullptr || debugFont >= 0)
        return fonts;
    auto* const texture =
        static_cast<QXTexture*>(GetContext()->CreateObject(QXClassIds::Texture, "DebugFontTexture"));
    // debugFont stays -1 here, so the next text tries again.
    if (texture == nullptr)
        return nullptr;
    texture->AddObjectFlags(QXObjectFlags::WorkingObject | QXObjectFlags::InterfaceObject |
                            QXObjectFlags::NeverSaved | QXObjectFlags::SurvivesClearAll);
    // The file name is appended without a separator, so the start path must end with one.
    JxString picture(QXGetStartPath());
    picture.AppendText("font_rendermanager.tga");
    texture->LoadImage(picture.CStr());
    // The rectangle spans the whole picture, so the image has to be loaded before its size is
    // read.
    debugFont = fonts->MakeFont(
        "QDebugFont", texture,
        {0.0f, 0.0f, static_cast<float>(texture->ImageWidth()), static_cast<float>(texture->ImageHeight())},
        16, 8);
    return fonts;
}

void RQXRenderManager::DrawDebugText(QXRenderContext& renderContext, const char* text, const JxVec2& position,
                                     std::uint32_t color)
{
    QXRasterizerContext* const rasterizer = renderContext.RasterizerContext();
    QXFontManager* const fonts = PrepareDebugFont();
    if (rasterizer == nullptr || fonts == nullptr)
        return;
    // The world matrix may still be that of an entity drawn before, which would displace the text.
    rasterizer->SetTransform(QXTransformKind::World, JxIdentityMatrix);
    fonts->DrawText(&renderContext, debugFont, text, position, {1.0f, 1.0f}, color, color);
}

QXResult RQXRenderManager::PostRender(QXRenderContext* renderContext)
{
    if (debugQueue.IsEmpty() && !GetContext()->IsProfilingEnabled())
        return QXResults::Ok;
    RQXRenderContext& view = static_cast<RQXRenderContext&>(*renderContext);
    const QXTimeManager& time = *GetContext()->GetTimeManager();
    DebugPainter painter(view);
    painter.UseOverlayStates();
    debugQueue.Draw3d(painter, time.GetDeltaTime());
    // The other views keep no statistics.
    if (GetContext()->IsProfilingEnabled() && renderContext == RenderContextAt(0)) {
        JxRect rectangle;
        view.GetViewRectangle(rectangle);
        QXProfileStats profile;
        GetContext()->GetProfileStats(profile);
        profilingDisplay.Draw(painter, rectangle, settings, view.GetStatistics(), profile,
                              GetContext()->IsPlaying(), time.GetRawDeltaTime());
    }
    return QXResults::Ok;
}

QXResult RQXRenderManager::PostSpriteRender(QXRenderContext* renderContext)
{
    if (debugQueue.IsEmpty())
        return QXResults::Ok;
    RQXRenderContext& view = static_cast<RQXRenderContext&>(*renderContext);
    const float frameTime = GetContext()->GetTimeManager()->GetDeltaTime();
    DebugPainter painter(view);
    painter.UseOverlayStates();
    debugQueue.Draw2d(painter, frameTime);
    JxRect rectangle;
    view.GetViewRectangle(rectangle);
    // The lambda holds this by reference, and each text moves it down: in a view whose top is 0,
    // the texts start at 2, 10 and 18.
    JxVec2 position{rectangle.left + TextMargin, rectangle.top + TextMargin};
    debugQueue.DrawTexts(
        [&](const char* text, std::uint32_t color) {
            DrawDebugText(view, text, position, color);
            position.y += TextHeight;
        },
        frameTime);
    return QXResults::Ok;
}
