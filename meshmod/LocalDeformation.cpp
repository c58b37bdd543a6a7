/*
 * Building blocks that change a mesh or an entity in place: they reverse the winding, rebase an
 * entity, move a run of vertices, or displace vertices by the texels of a texture. Each run
 * function first looks up its target and answers NoTarget without one. The two that write
 * positions tell the mesh afterwards. The texture displacement turns its inputs into a
 * Displacement, whose layout depends on the block's version, and then finds the texel of each
 * vertex through two TexelRange objects, one for columns and one for rows.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "behavior/QXBehaviorContext.h"
#include "entities/RQX3dEntity.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"
#include "meshmod/BehaviorAccess.h"
#include "meshmod/MeshBehaviors.h"
#include "meshmod/ResetMesh.h"

#include <algorithm>
#include <cmath>

namespace {
using Results = QXBehaviorResult;

/// The texels that displace vertices, and by how much each colour counts.
struct Displacement
{
    JxVec2 firstCorner;
    // Corners are in texels, not in 0..1. WrapInto turns the default -1 into the last column or
    // row, 255 for a size of 256.
    JxVec2 secondCorner{-1.0f, -1.0f};
    float scales[4] = {}; ///< of blue, green, red and alpha, as the bytes of a texel stand
    bool resetMesh = false;
    bool rebuildNormals = true;
    bool alongNormals = false;
};

Displacement ReadDisplacement(const QXBehavior& behavior)
{
    // Each version of the block got further inputs.
    constexpr std::uint32_t OneChannel = 0x10000;
    constexpr std::uint32_t AllChannels = 0x20000;
    constexpr std::uint32_t WithOptions = 0x30000;
    constexpr int Red = 2;

    // A version that is none of the three reads no input and keeps the defaults, whose scales are
    // all zero.
    const std::uint32_t version = behavior.GetBlockVersion();
    Displacement result;
    if (version == OneChannel) {
        const int channel = ReadInput(behavior, 2, 0); // red, green, blue
        // The input counts red, green, blue from 0, but the bytes of a texel start with blue, so
        // the index is mirrored: red 0 goes to scales[2], blue 2 to scales[0]. For another number
        // all scales stay zero.
        if (channel >= 0 && channel <= Red)
            result.scales[Red - channel] = ReadInput(behavior, 1, 0.0f);
        result.firstCorner = ReadInput(behavior, 3, result.firstCorner);
        result.secondCorner = ReadInput(behavior, 4, result.secondCorner);
    } else if (version == AllChannels || version == WithOptions) {
        for (int channel = 0; channel <= Red; ++channel)
            result.scales[Red - channel] = ReadInput(behavior, 1 + channel, 0.0f);
        result.scales[3] = ReadInput(behavior, 4, 0.0f);
        result.firstCorner = ReadInput(behavior, 5, result.firstCorner);
        result.secondCorner = ReadInput(behavior, 6, result.secondCorner);
    }
    if (version == WithOptions) {
        result.resetMesh = ReadInputFlag(behavior, 7, false);
        result.rebuildNormals = ReadInputFlag(behavior, 8, true);
        result.alongNormals = ReadLocal<std::int32_t>(behavior, 0, 0) != 0;
    }
    return result;
}

/// Brings a coordinate into 0..size, where size itself stays.
float WrapInto(float value, float size)
{
    if (value >= 0.0f && value <= size)
        return value;
    const float rest = std::fmod(value, size);
    // An infinite or NaN value, or a size of 0, makes the rest NaN, which must not get into the
    // range.
    if (!std::isfinite(rest))
        return 0.0f;
    // Multiples of the size stay at the far end instead of falling to 0: with a size of 256, 512
    // gives 256 and 300 gives 44.
    if (value > size)
        return rest == 0.0f ? size : rest;
    // The rest has the sign of the value, so a negative one is lifted by the size: -1 gives 255
    // for a size of 256, while -256 gives 0.
    return rest == 0.0f ? 0.0f : rest + size;
}

/// The columns or rows of an image that one direction of texture coordinates runs over.
class TexelRange
{
public:
    TexelRange(float from, float to, int size) : size(size)
    {
        from = WrapInto(from, static_cast<float>(size));
        to = WrapInto(to, static_cast<float>(size));
        start = from > to ? 0.0f : from;
        extent = std::fabs(to - from);
    }
    /// Coordinates outside 0..1 repeat the range.
    int At(float coordinate) const
    {
        // Only the fraction counts, also below zero: 1.25 and -0.75 both give 0.25.
        const float part = coordinate - std::floor(coordinate);
        // With start 0 and extent 255, a part of 0.5 gives column 127. The clamp is needed where
        // both corners lie at the size itself, since the sum is then one past the last index. A
        // coordinate that isn't finite takes index 0, because converting NaN to int is undefined.
        return std::isfinite(part) ? std::clamp(static_cast<int>(part * extent + start), 0, size - 1) : 0;
    }

private:
    int size;
    float start;
    float extent;
};

void ResetForDisplacement(const QXBehaviorContext& context, QXMesh& mesh, bool withNormals)
{
    // Normals are built only after a state was loaded, so that a displacement along them follows
    // the reset shape. Patch meshes keep their present shape.
    if (!QXObjectDerivesFrom(&mesh, QXClassIds::PatchMesh) && LoadFirstState(context, mesh) && withNormals)
        mesh.BuildNormals();
}
} // namespace

int RunInvertWinding(QXBehaviorContext& context)
{
    // The output starts before the target is looked up, so it starts without a target as well.
    SignalDone(*context.behavior);
    QXMesh* mesh = FindTargetMesh(*context.behavior);
    if (mesh == nullptr)
        return Results::NoTarget;
    mesh->ReverseWinding();
    return Results::Done;
}

int RunChangeReferential(QXBehaviorContext& context)
{
    SignalDone(*context.behavior);
    RQX3dEntity* entity = FindTargetEntity(*context.behavior);
    if (entity == nullptr)
        return Results::NoTarget;
    entity->RebaseOnto(ReadInputEntity(*context.behavior, 0));
    return Results::Done;
}

int RunVertexTranslate(QXBehaviorContext& context)
{
    constexpr int Reset = 1;

    QXBehavior& behavior = *context.behavior;
    const RQX3dEntity* entity = FindTargetEntity(behavior);
    QXMesh* mesh = entity != nullptr ? entity->GetActiveMesh() : nullptr;
    if (mesh == nullptr)
        return Results::NoTarget;
    // Input 1 resets, input 0 moves. If both are signalled the reset wins, and this run leaves
    // input 0 as it is.
    if (behavior.IsInputSignalled(Reset)) {
        ResetMesh(context, *mesh);
        behavior.SignalInput(Reset, false);
    } else {
        const int start = ReadInput(behavior, 0, 0);
        const int count = ReadInput(behavior, 1, 0);
        JxVec3 way = ReadInput(behavior, 2, JxVec3{});
        const RQX3dEntity* reference = ReadInputEntity(behavior, 3);
        // The way is given in the axes of the reference entity and has to be in those of the
        // target, in which the vertices are stored. With the target as its own reference there is
        // nothing to convert.
        if (reference != entity)
            entity->VectorFromFrame(way, way, reference);
        // The sum is formed in 64 bits, since start + count may overflow an int. The check
        // precedes the first write, so a bad range moves nothing, and neither the output starts
        // nor the input is cleared. A count of zero or less passes and moves no vertex.
        if (start < 0 || std::int64_t{start} + count > mesh->GetDeformVertexCount()) {
            context.context->OutputToConsole("Bad vertices number...", true);
            return Results::BadInput;
        }
        const QXVertexArray<JxVec3> positions = mesh->GetDeformPositions();
        for (int i = start; i < start + count; ++i)
            positions[i] += way;
        behavior.SignalInput(0, false);
    }
    mesh->DeformPositionsDone(true, false);
    behavior.SignalOutput(0, true);
    return Results::Done;
}

int RunTextureDisplace(QXBehaviorContext& context)
{
    constexpr int UsableDepth = 32;

    QXBehavior& behavior = *context.behavior;
    QXMesh* mesh = FindActiveMesh(behavior);
    if (mesh == nullptr)
        return Results::NoTarget;
    // Without a texture, and also without usable texels or arrays further down, the answer is Done
    // but the output doesn't start, because SignalDone comes only after the loop.
    auto* texture = QXCastObject<QXTexture>(behavior.ReadInputParamObject(0), QXClassIds::Texture);
    if (texture == nullptr)
        return Results::Done;
    if (texture->ShowsOneSlot())
        texture->BringBackPixels(-1);
    JxImageDesc image;
    texture->DescribeSlotImage(image);
    const std::uint8_t* texels = texture->SlotPixels(-1);
    EnsureVertices(*mesh);
    // The loop below reads four bytes for each texel, so an image of another depth can't be used.
    if (image.bitsPerPixel != UsableDepth || texels == nullptr || !mesh->GetUVArray() ||
        !mesh->GetPositionArray())
        return Results::Done;

    const Displacement displacement = ReadDisplacement(behavior);
    // The reset comes before the arrays are fetched, so that the loop works on the loaded state
    // and its normals.
    if (displacement.resetMesh)
        ResetForDisplacement(context, *mesh, displacement.alongNormals);
    const QXVertexArray<JxVec2> coordinates = mesh->GetUVArray();
    const QXVertexArray<JxVec3> positions = GetDrawnPositions(*mesh);
    const QXVertexArray<JxVec3> normals = mesh->GetNormalArray();
    const int width = texture->ImageWidth();
    const TexelRange columns(displacement.firstCorner.x, displacement.secondCorner.x, width);
    const TexelRange rows(displacement.firstCorner.y, displacement.secondCorner.y, texture->ImageHeight());
    for (int i = 0; i < mesh->GetVertexCount(); ++i) {
        // Rows follow each other without padding: with a width of 256, row 2 and column 3 give
        // texel 515, whose bytes start at 2060.
        const std::size_t place =
            static_cast<std::size_t>(rows.At(coordinates[i].y)) * static_cast<std::size_t>(width) +
            static_cast<std::size_t>(columns.At(coordinates[i].x));
        float height = 0.0f;
        // Bytes count as 0..255 and aren't brought to 0..1: a red of 200 with a scale of 0.1 adds
        // 20.
        for (std::size_t channel = 0; channel < 4; ++channel)
            height += static_cast<float>(texels[4 * place + channel]) * displacement.scales[channel];
        // Along the normals the height is added, so repeated runs pile up unless the mesh is reset
        // each time. Otherwise it replaces y, and a second run with the same inputs changes
        // nothing.
        if (displacement.alongNormals)
            positions[i] += normals[i] * height;
        else
            positions[i].y = height;
    }
    DrawnPositionsDone(*mesh, displacement.rebuildNormals);
    SignalDone(behavior);
    return Results::Done;
}
