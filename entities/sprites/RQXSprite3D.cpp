#include "entities/sprites/RQXSprite3D.h"

#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "Sources/objects/QXRenderContext.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/ScopedBlendFog.h"
#include "mathlib/pictures/JxColor.h"
#include "render/QXMaterialEffect.h"
#include "render/QXResolvedMaterial.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRenderStates.h"
#include "render/scene/RenderBatcher.h"

#include <algorithm>
#include <cmath>

using RenderFlags = QX3dRenderFlags;

namespace {

struct Sections
{
    enum : std::uint32_t
    {
        Sprite = 0x400000,
        Any = 0xFC00000, ///< save flags that ask for a chunk of the class
    };
};

constexpr std::uint32_t WithMaterial = 1; // dependency option

constexpr int OwnSize = 32;
/// Of the specular colour, which doesn't count below it.
constexpr float LeastPower = 0.05f;

struct Vertex
{
    JxVec3 position;
    std::uint32_t diffuse;
    std::uint32_t specular;
    JxVec2 coordinates;
};

template <class T>
JxStridedData ArrayOf(T& first)
{
    return {&first, sizeof(Vertex)};
}

} // namespace

RQXSprite3D::RQXSprite3D(QXEngineContext* context, const char* name) : RQX3dEntity(context, name)
{
    localBox = {{1, 1, 0}, {-1, -1, 0}};
}

QXClassId RQXSprite3D::ClassId() const
{
    return QXClassIds::Sprite3d;
}

int RQXSprite3D::MemorySize() const
{
    return RQX3dEntity::MemorySize() + OwnSize;
}

// Other objects

void RQXSprite3D::DropPendingDeletions()
{
    RQX3dEntity::DropPendingDeletions();
    if (material != nullptr && material->IsMarkedForDeletion())
        material = nullptr;
}

bool RQXSprite3D::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    return (object != nullptr && object == material) || RQX3dEntity::ReferencesObject(object, classId);
}

QXResult RQXSprite3D::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = RQX3dEntity::CollectDependencies(walk, false);
    if (result != QXResults::Ok)
        return result;
    if (material != nullptr && (walk.GetClassOptions(QXClassIds::Sprite3d) & WithMaterial) != 0)
        material->CollectDependencies(walk, true);
    return QXResults::Ok;
}

QXResult RQXSprite3D::RemapReferences(QXDependencyContext& walk)
{
    if (const QXResult result = RQX3dEntity::RemapReferences(walk))
        return result;
    material = static_cast<QXMaterial*>(walk.GetCopy(material));
    return QXResults::Ok;
}

QXResult RQXSprite3D::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    if (const QXResult result = RQX3dEntity::CopyFrom(source, walk))
        return result;
    const auto& sprite = static_cast<const RQXSprite3D&>(source);
    material = sprite.material;
    localBox = sprite.localBox;
    offset = sprite.offset;
    uvRect = sprite.uvRect;
    facingMode = sprite.facingMode;
    InvalidateBox();
    return QXResults::Ok;
}

// Saving and loading

void RQXSprite3D::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    RQX3dEntity::PrepareSave(file, flags);
    file->AddObject(material, flags);
}

std::unique_ptr<QXChunk> RQXSprite3D::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = RQX3dEntity::SaveState(file, flags);
    if (file == nullptr && (flags & Sections::Any) == 0)
        return base;
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Sprite3d, file);
    JxVec2 size;
    RQXSprite3D::GetSpriteSize(size);
    chunk->BeginSection(Sections::Sprite);
    chunk->PutInt(facingMode);
    for (const float value : {size.x * 0.5f, size.y * 0.5f, offset.x, offset.y, uvRect.left, uvRect.top,
                              uvRect.right, uvRect.bottom})
        chunk->PutFloat(value);
    chunk->PutObject(material);
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Sprite3d);
}

QXResult RQXSprite3D::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQX3dEntity::LoadState(chunk, file);
    if (chunk->FindSection(Sections::Sprite)) {
        facingMode = chunk->FetchInt();
        JxVec2 size;
        for (float* const value : {&size.x, &size.y, &offset.x, &offset.y, &uvRect.left, &uvRect.top,
                                   &uvRect.right, &uvRect.bottom})
            *value = chunk->FetchFloat();
        PlaceBox(size * 2.0f);
        material = QXCastObject<QXMaterial>(chunk->FetchObject(GetContext()), QXClassIds::Material);
        RemoveObjectFlags(QXObjectFlags::UpToDate);
    }
    return chunk->LoadResult();
}

// The rectangle

void RQXSprite3D::PlaceBox(const JxVec2& size)
{
    const JxVec2 half = size * 0.5f;
    localBox.max = {(offset.x + 1) * half.x, (offset.y + 1) * half.y, 0};
    localBox.min = {(offset.x - 1) * half.x, (offset.y - 1) * half.y, 0};
    InvalidateBox();
}

void RQXSprite3D::SetSpriteSize(const JxVec2& size)
{
    PlaceBox(size);
}

void RQXSprite3D::GetSpriteSize(JxVec2& out) const
{
    out = {localBox.max.x - localBox.min.x, localBox.max.y - localBox.min.y};
}

void RQXSprite3D::SetSpriteOffset(const JxVec2& newOffset)
{
    JxVec2 size;
    RQXSprite3D::GetSpriteSize(size);
    offset = newOffset;
    PlaceBox(size);
}

void RQXSprite3D::RecomputeBox(bool world)
{
    if (!world || (renderFlags & RenderFlags::BoxCurrent) != 0)
        return;
    worldBox.SetTransformed(localBox, GetWorldTransform());
    renderFlags |= RenderFlags::BoxCurrent | RenderFlags::HasBox;
}

void RQXSprite3D::ForceBox(const JxBox*, bool)
{}

JxBox RQXSprite3D::GetRoomInAnyView() const
{
    JxBox room = worldBox;
    if (TurnsToViewpoint()) {
        const float reach = std::hypot(std::max(std::abs(localBox.min.x), std::abs(localBox.max.x)),
                                       std::max(std::abs(localBox.min.y), std::abs(localBox.max.y)));
        const JxVec3 place = GetWorldTransform().GetRow(3);
        room.GrowToBox({place + JxVec3{reach, reach, reach}, place - JxVec3{reach, reach, reach}});
    }
    return room;
}

bool RQXSprite3D::FindShapeBox(JxBox& box)
{
    box = localBox;
    return true;
}

int RQXSprite3D::IntersectRay(const JxVec3& origin, const JxVec3& end, QXRayHit* hit,
                              const RQX3dEntity* reference, std::uint32_t flags)
{
    JxVec3 from = origin;
    JxVec3 to = end;
    if (reference != this) {
        PointFromFrame(from, origin, reference);
        PointFromFrame(to, end, reference);
    }
    const JxVec3 direction = to - from;
    if (direction.z == 0.0f || ((flags & QXRayFlags::Segment) != 0 && from.z * to.z > 0.0f))
        return 0;
    const float t = -from.z / direction.z;
    const JxVec3 point = from + direction * t;
    if (t < 0.0f || point.x < localBox.min.x || point.x > localBox.max.x || point.y < localBox.min.y ||
        point.y > localBox.max.y)
        return 0;
    if (hit == nullptr)
        return 1;
    const JxVec3 size = localBox.max - localBox.min;
    const auto part = [](float distance, float length) { return length != 0.0f ? distance / length : 0.0f; };
    const float u = uvRect.left + (uvRect.right - uvRect.left) * part(point.x - localBox.min.x, size.x);
    const float v = uvRect.bottom - (uvRect.bottom - uvRect.top) * part(point.y - localBox.min.y, size.y);
    if ((flags & QXRayFlags::IgnoreAlpha) == 0 && material != nullptr &&
        !QXTestMaterialTexelAlpha(*material, u, v))
        return 0;
    hit->entity = this;
    hit->distance = t * JxLengthVec3(end - origin);
    hit->point = point;
    hit->normal = {0, 0, -1};
    hit->face = 0;
    hit->u = u;
    hit->v = v;
    return 1;
}

// Drawing

bool RQXSprite3D::WantsDrawing() const
{
    return (renderFlags & RenderFlags::Shown) != 0 && material != nullptr;
}

bool RQXSprite3D::NeedsBlending() const
{
    return (renderFlags & RenderFlags::DrawnFirst) == 0 && material != nullptr && material->IsTransparent();
}

void RQXSprite3D::FaceViewpoint(const JxMat4& view)
{
    if (!TurnsToViewpoint())
        return;
    JxVec3 axes[3] = {JxAxisX, JxAxisY, JxAxisZ};
    if (facingMode == QXSprite3DMode::XRotate) {
        const JxVec3 up = view.GetRow(1);
        axes[2] = JxNormalizeVec3({0, -up.z, up.y});
        axes[1] = JxNormalizeVec3({0, axes[2].z, -axes[2].y});
    } else if (facingMode == QXSprite3DMode::YRotate) {
        const JxVec3 ahead = view.GetRow(2);
        axes[0] = JxNormalizeVec3({ahead.z, 0, -ahead.x});
        axes[2] = JxNormalizeVec3({-axes[0].z, 0, axes[0].x});
    } else {
        for (int i = 0; i < 3; ++i)
            axes[i] = JxNormalizeVec3(view.GetRow(i));
    }
    // Seen along the axis that is kept, every side is as good.
    for (const JxVec3& axis : axes)
        if (axis == JxZeroVec3)
            return;
    for (int i = 0; i < 3; ++i)
        AccessWorldTransform().SetRow(i, axes[i]);
    RecomputeLocalFromWorld();
}

bool RQXSprite3D::TestFrustum(QXRenderContext* renderContext, std::uint32_t drawFlags)
{
    if (const RQX3dEntity* viewpoint = renderContext != nullptr ? renderContext->Viewpoint() : nullptr)
        FaceViewpoint(viewpoint->GetWorldTransform());
    return RQX3dEntity::TestFrustum(renderContext, drawFlags);
}

void RQXSprite3D::DrawShape(QXRenderContext& renderContext, QXRasterizerContext& rasterizer)
{
    QXResolvedMaterial resolved;
    renderContext.ResolveMaterialOverride(material, resolved);
    if (resolved.material == nullptr)
        return;
    const QXMaterial& shown = *resolved.material;
    rasterizer.WriteTextureStageState(1, QXTextureStageState::StageBlend, 0);
    resolved.material->ApplyToContext(&renderContext, false, 0);
    rasterizer.WriteRenderState(QXRenderStateId::Lighting, 0);
    rasterizer.WriteRenderState(QXRenderStateId::TextureWrap0, 0);

    const BatchQuad quad = DescribeQuad(shown);
    const JxRect& area = quad.coordinates;
    Vertex vertices[] = {
        {quad.corners[0], quad.diffuse, quad.specular, {area.left, area.bottom}},
        {quad.corners[1], quad.diffuse, quad.specular, {area.left, area.top}},
        {quad.corners[2], quad.diffuse, quad.specular, {area.right, area.top}},
        {quad.corners[3], quad.diffuse, quad.specular, {area.right, area.bottom}},
    };
    rasterizer.SetTransform(QXTransformKind::World, JxIdentityMatrix);
    QXDrawVertexDataEx data;
    data.vertexCount = 4;
    data.flags = QXDrawFlags::Position3 | QXDrawFlags::Clip | QXDrawFlags::Diffuse | QXDrawFlags::Specular |
                 QXDrawFlags::TextureSet1;
    data.positions = ArrayOf(vertices[0].position);
    data.diffuse = ArrayOf(vertices[0].diffuse);
    data.specular = ArrayOf(vertices[0].specular);
    data.textureSet0 = ArrayOf(vertices[0].coordinates);
    const auto draw = [&] { rasterizer.DrawPrimitive(QXPrimitiveType::TriangleFan, nullptr, 0, data); };
    if (!QXDrawWithShader(&renderContext, resolved, this, draw)) {
        const ScopedBlendFog fog(rasterizer);
        draw();
    }
    if (shown.GetEffect() != QXMaterialEffect::None)
        rasterizer.ResetTextureStages(); // of which effects use several
}

BatchQuad RQXSprite3D::DescribeQuad(const QXMaterial& shown) const
{
    BatchQuad quad;
    quad.corners = {{{localBox.min.x, localBox.min.y, 0},
                     {localBox.min.x, localBox.max.y, 0},
                     {localBox.max.x, localBox.max.y, 0},
                     {localBox.max.x, localBox.min.y, 0}}};
    for (JxVec3& corner : quad.corners)
        PointToFrame(corner, corner);
    quad.coordinates = uvRect;
    quad.diffuse = JxColorToArgb(shown.GetDiffuse());
    quad.specular = shown.GetPower() > LeastPower ? JxColorToArgb(shown.GetSpecular()) : 0;
    return quad;
}

/// Shaders and most effects want to know the entity, and sprites that are drawn together have one winding.
bool RQXSprite3D::CanBeBatched() const
{
    return RQX3dEntity::CanBeBatched() && (renderFlags & RenderFlags::Mirrored) == 0 && material != nullptr &&
           material->GetShaderData() == nullptr && material->GetEffect() == QXMaterialEffect::None;
}

void RQXSprite3D::FileShape(QXRenderContext& renderContext, BatchPriorityGroup& group)
{
    QXResolvedMaterial resolved;
    renderContext.ResolveMaterialOverride(material, resolved);
    if (resolved.material == nullptr)
        return;
    // What takes the place of the material may need the entity, too.
    if (resolved.HasShader() || resolved.material->GetEffect() != QXMaterialEffect::None)
        group.directEntities.PushBack(this);
    else
        renderContext.GetActiveBatcher()->AddQuad(group, {resolved, 0, 0}, DescribeQuad(*resolved.material));
}
