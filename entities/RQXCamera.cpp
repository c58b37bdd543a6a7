/*
 * Keeps a camera's projection settings and turns them into an orthographic, a perspective or an
 * off-centre window matrix. Setters store a value and clear the UpToDate flag through
 * ProjectionChanged, while BuildProjection computes the matrix afresh from the stored values.
 * Saving writes the settings as one section after the entity's own state; loading reads that
 * section, or the separate ones of older chunks. The roll methods work on the axes inherited from
 * the entity and leave the projection alone.
 */
#include "entities/RQXCamera.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXParameter.h"
#include "mathlib/math/JxTransform.h"

#include <cmath>

namespace {
/// Sections of the chunk. Save flags with the same bits ask for them.
struct Sections
{
    enum : std::uint32_t
    {
        // Covers the bits of the five old sections below, so a save flag for one of them is enough
        // to have the whole projection written.
        Projection = 0xFC00000,

        // In chunks of object version 4 or below
        OldViewAngle = 0x400000,
        OldKind = 0x800000,
        OldZoom = 0x1000000,
        OldAspect = 0x2000000,
        OldClips = 0x4000000,
    };
};

/// The first object version with Sections::Projection.
constexpr int ProjectionVersion = 5;

constexpr float MinNearClip = 0.01f;

/// Attribute that holds the entity through whose box the camera looks, as through a window.
constexpr const char* WindowAttribute = "0KtfJb1xb0RlibMeyl3Wjyh";
} // namespace

RQXCamera::RQXCamera(QXEngineContext* context, const char* name) : RQX3dEntity(context, name)
{}

QXClassId RQXCamera::ClassId() const
{
    return QXClassIds::Camera;
}

int RQXCamera::MemorySize() const
{
    return RQX3dEntity::MemorySize() + 28;
}

void RQXCamera::ProjectionChanged()
{
    // Code that writes to projection directly has to call this afterwards, as LoadState and
    // CopyFrom do.
    RemoveObjectFlags(QXObjectFlags::UpToDate);
}

float RQXCamera::GetNearClip() const
{
    return projection.nearClip;
}

void RQXCamera::SetNearClip(float distance)
{
    // Zero, negative and NaN distances all fail this comparison and become 0.01. A perspective
    // matrix can't spread depth from a near plane at 0.
    projection.nearClip = distance > 0.0f ? distance : MinNearClip;
    ProjectionChanged();
}

float RQXCamera::GetFarClip() const
{
    return projection.farClip;
}

void RQXCamera::SetFarClip(float distance)
{
    projection.farClip = distance;
    ProjectionChanged();
}

float RQXCamera::GetViewAngle() const
{
    return projection.viewAngle;
}

void RQXCamera::SetViewAngle(float angle)
{
    projection.viewAngle = angle;
    ProjectionChanged();
}

std::uint32_t RQXCamera::GetProjectionKind() const
{
    return projection.kind;
}

void RQXCamera::SetProjectionKind(std::uint32_t kind)
{
    projection.kind = kind;
    ProjectionChanged();
}

void RQXCamera::SetOrthoZoom(float zoom)
{
    projection.orthoZoom = zoom;
    ProjectionChanged();
}

float RQXCamera::GetOrthoZoom() const
{
    return projection.orthoZoom;
}

void RQXCamera::SetAspect(int width, int height)
{
    // A bad size leaves the old one in place. BuildProjection divides by the height, so 0 must not
    // get in.
    if (width <= 0 || height <= 0)
        return;
    projection.aspectWidth = width;
    projection.aspectHeight = height;
    ProjectionChanged();
}

void RQXCamera::GetAspect(int& width, int& height) const
{
    width = projection.aspectWidth;
    height = projection.aspectHeight;
}

RQX3dEntity* RQXCamera::GetAimTarget() const
{
    return nullptr;
}

// Ignores the entity, in step with GetAimTarget, which returns null here.
void RQXCamera::SetAimTarget(RQX3dEntity*)
{}

void RQXCamera::BuildProjection(JxMat4& out) const
{
    const float aspect =
        static_cast<float>(projection.aspectWidth) / static_cast<float>(projection.aspectHeight);
    if ((projection.kind & Perspective) == 0)
        out = JxMat4::MakeOrthoProjection(projection.orthoZoom, aspect, projection.nearClip,
                                          projection.farClip);
    else if (!BuildWindowProjection(out))
        out = JxMat4::MakeProjection(projection.viewAngle, aspect, projection.nearClip, projection.farClip);
}

RQX3dEntity* RQXCamera::GetWindow() const
{
    if (GetContext() == nullptr || GetAttributeCount() == 0)
        return nullptr;
    const int type = GetContext()->GetAttributeManager()->GetAttributeTypeByName(WindowAttribute);
    auto* parameter = QXCastObject<QXParameter>(GetAttributeParameter(type), QXClassIds::Parameter);
    return parameter != nullptr
               ? QXCastObject<RQX3dEntity>(parameter->ReadObjectValue(), QXClassIds::Entity3d)
               : nullptr;
}

/// False for a camera that doesn't look through a window.
bool RQXCamera::BuildWindowProjection(JxMat4& out) const
{
    // Only the camera's position counts here, not its rotation, and the view angle and aspect are
    // not used either.
    const RQX3dEntity* const window = GetWindow();
    if (window == nullptr)
        return false;

    JxVec3 eye;
    window->PointFromFrame(eye, GetWorldTransform().GetRow(3));
    const JxBox& box = window->GetOwnLocalBox();
    // No view leads through a window seen from its edge.
    if (eye.z == 0.0f || box.max.x == box.min.x || box.max.y == box.min.y)
        return false;
    // Similar triangles bring the window, at z = 0 in its own frame, onto the near plane. With the
    // eye at (0, 0, -4), a near clip of 1 and a box from -2 to 2 in x, scale is 0.25 and the x
    // edges passed on are 0.5 and -0.5.
    const float scale = projection.nearClip / std::abs(eye.z);
    out = JxMat4::MakeProjectionFromRect(scale * (box.max.x - eye.x), scale * (box.min.x - eye.x),
                                         scale * (box.min.y - eye.y), scale * (box.max.y - eye.y),
                                         projection.nearClip, projection.farClip);
    return true;
}

void RQXCamera::RemoveRoll()
{
    JxVec3 direction;
    GetAxes(&direction, nullptr);
    constexpr JxVec3 worldUp = {0.0f, 1.0f, 0.0f};
    constexpr JxVec3 worldFront = {0.0f, 0.0f, 1.0f};
    constexpr float nearlyVertical = 0.1f;
    // Being square to the world's y axis, right is level. Its length is the sine of the angle to
    // the vertical, so below 0.1, about 6 degrees, it is too short to rely on. The z axis then
    // steps in, and a camera looking straight up or down gets its top towards +z.
    JxVec3 right = JxCrossVec3(worldUp, direction);
    if (JxLengthVec3(right) < nearlyVertical)
        right = JxCrossVec3(worldFront, direction);
    right.Normalize();
    SetAxes(direction, JxCrossVec3(direction, right), &right);
}

void RQXCamera::RollBy(float angle)
{
    JxMat4 roll;
    JxMatrixFromAxisAngle(roll, {0.0f, 0.0f, 1.0f}, angle);
    // The roll is the right operand and acts first, so the camera turns about its own z axis and
    // not about its parent's.
    SetLocalTransform(JxMultiplyAffineMatrices(roll, GetLocalTransform(), roll));
}

std::unique_ptr<QXChunk> RQXCamera::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = RQX3dEntity::SaveState(file, flags);
    const bool savesProjection = (flags & Sections::Projection) != 0;
    // Without a file and without projection flags, the entity's state is returned with no camera
    // part.
    if (file == nullptr && !savesProjection)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Camera, file);
    if (savesProjection) {
        chunk->BeginSection(Sections::Projection);
        chunk->PutDword(projection.kind);
        chunk->PutFloat(projection.viewAngle);
        chunk->PutFloat(projection.orthoZoom);
        // Width goes into the low half and height into the high half: 4 by 3 gives 0x00030004. The
        // mask keeps a width above 65535 from spilling into the height. LoadState has to read
        // these fields in the same order.
        chunk->PutDword((static_cast<std::uint32_t>(projection.aspectWidth) & 0xFFFF) |
                        static_cast<std::uint32_t>(projection.aspectHeight) << 16);
        chunk->PutFloat(projection.nearClip);
        chunk->PutFloat(projection.farClip);
    }
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Camera);
}

QXResult RQXCamera::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQX3dEntity::LoadState(chunk, file);
    // In both layouts, a section that isn't found leaves the present values as they are.
    if (chunk->ObjectVersion() < ProjectionVersion) {
        LoadOldProjection(*chunk);
    } else if (chunk->FindSection(Sections::Projection)) {
        projection.kind = chunk->FetchDword();
        projection.viewAngle = chunk->FetchFloat();
        projection.orthoZoom = chunk->FetchFloat();
        const std::uint32_t aspect = chunk->FetchDword();
        SetAspect(static_cast<int>(aspect & 0xFFFF), static_cast<int>(aspect >> 16));
        projection.nearClip = chunk->FetchFloat();
        projection.farClip = chunk->FetchFloat();
    }
    ProjectionChanged();
    return chunk->LoadResult();
}

void RQXCamera::LoadOldProjection(QXChunk& chunk)
{
    if (chunk.FindSection(Sections::OldViewAngle))
        projection.viewAngle = chunk.FetchFloat();
    if (chunk.FindSection(Sections::OldKind))
        projection.kind = chunk.FetchDword();
    if (chunk.FindSection(Sections::OldZoom))
        projection.orthoZoom = chunk.FetchFloat();
    if (chunk.FindSection(Sections::OldAspect)) {
        // Read in a statement of its own, because C++ doesn't fix the order in which arguments are
        // evaluated and the width comes first in the chunk.
        const int width = chunk.FetchInt();
        SetAspect(width, chunk.FetchInt());
    }
    if (chunk.FindSection(Sections::OldClips)) {
        projection.nearClip = chunk.FetchFloat();
        projection.farClip = chunk.FetchFloat();
    }
}

QXResult RQXCamera::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    // The cast isn't checked at run time, so from must be a camera. If the entity's copy fails,
    // the projection stays untouched.
    projection = static_cast<const RQXCamera&>(from).projection;
    ProjectionChanged();
    return QXResults::Ok;
}
