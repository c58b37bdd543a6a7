/*
 * Makes texture coordinates from normals, reflections or positions, and sets up the lighting of a
 * floor by a normal map. ApplyTexGen turns a mode and a referential into a coordinate source,
 * transform flags and a texture matrix for one stage. ApplyFloorDot3Lighting packs the light's
 * direction into a colour and combines it with two textures. Where a result depends on the world
 * matrix of the drawn entity, the render context is told first, and if it answers true the method
 * leaves the stage alone. Matrices act on row vectors, with the translation in the last row.
 */
#include "geometry/material/RQXMaterial.h"

#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXRenderContext.h"
#include "behavior/parameters/QXParameter.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"
#include "geometry/material/QXTexture.h"
#include "mathlib/math/JxTransform.h"
#include "render/QXMaterialEffect.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <cmath>
#include <tuple>

// Texture coordinates that a stage makes for itself, and what else depends on where the drawn entity stands.

using State = QXTextureStageState;

namespace {

/// Of anything that looks from its place onto the drawn entity, but isn't a camera.
constexpr float DefaultViewAngle = 0.2f;

// Values of State::TransformFlags
constexpr std::uint32_t TwoCoordinates = 2;
constexpr std::uint32_t ThreeCoordinates = 3;
// Three coordinates plus the bit 0x100, which asks for a division by the last one.
constexpr std::uint32_t ThreeProjected = 0x103;

JxMat4 Scaling(float x, float y, float z, float w)
{
    return {{{x, 0, 0, 0}, {0, y, 0, 0}, {0, 0, z, 0}, {0, 0, 0, w}}};
}

/// The first one acts first.
JxMat4 operator*(const JxMat4& a, const JxMat4& b)
{
    // The arguments are swapped on purpose, as JxMultiplyMatrices applies its last one first.
    // Products in this file read from left to right.
    JxMat4 product;
    return JxMultiplyMatrices(product, b, a);
}

JxMat4 Inverse(const JxMat4& matrix)
{
    JxMat4 inverse;
    return JxInvertMatrix(inverse, matrix);
}

// Replaces the whole last row and doesn't add to it, so a translation from earlier products is
// lost.
void SetTranslation(JxMat4& matrix, float x, float y, float z)
{
    matrix[3][0] = x;
    matrix[3][1] = y;
    matrix[3][2] = z;
    matrix[3][3] = 1;
}

JxMat4 WorldOf(const RQX3dEntity* entity)
{
    return entity != nullptr ? entity->GetWorldTransform() : JxIdentityMatrix;
}

/// Looks from one place to another and stands as upright as it can.
JxMat4 LookingFrame(const JxVec3& from, const JxVec3& to)
{
    const JxVec3 z = JxNormalizeVec3(to - from);
    // Both places are the same, so there is no direction to look in.
    if (z == JxZeroVec3)
        return JxIdentityMatrix;
    // When the view is nearly vertical, the Y axis would leave almost nothing after the next step,
    // so Z serves as up.
    const JxVec3 up = std::abs(z.y) < 0.9999f ? JxVec3{0, 1, 0} : JxVec3{0, 0, 1};
    // Takes away the part of up that lies along z, which makes the two perpendicular. For z = (0,
    // 0.6, 0.8) this leaves (0, 0.64, -0.48), and normalizing gives (0, 0.8, -0.6).
    const JxVec3 y = JxNormalizeVec3(up - z * JxDotVec3(up, z));
    JxMat4 frame;
    frame.SetRow(0, JxCrossVec3(y, z));
    frame.SetRow(1, y);
    frame.SetRow(2, z);
    return frame;
}

/// The matrix for coordinates that come from reflections, normals or positions.
JxMat4 ProjectionFrom(const RQX3dEntity* referential, bool movesDepth)
{
    const bool isCamera = QXObjectDerivesFrom(referential, QXClassIds::Camera);
    const float angle =
        isCamera ? static_cast<const RQXCamera*>(referential)->GetViewAngle() : DefaultViewAngle;
    // Fits the view angle, in radians, to the width of the texture. At a right angle the scale is
    // 0.5, so a point at x = 1 and depth 1 lands at 0.5 + 0.5 = 1, the texture's edge.
    const float scale = 0.5f / std::tan(angle / 2);
    JxMat4 projection = Scaling(scale, -scale, 1, 1);
    // The half is multiplied by the depth, so after the division by depth it becomes a plain shift
    // to the middle of the texture.
    projection[2][0] = projection[2][1] = 0.5f;
    // The divisor has to be the fourth coordinate for OpenGL, so the depth moves there from the
    // third.
    if (movesDepth)
        for (float* const row : {projection[0], projection[1], projection[2], projection[3]}) {
            row[3] = row[2];
            row[2] = 0;
        }
    return projection;
}

} // namespace

std::uint32_t RQXMaterial::ApplyTexGen(QXRenderContext& renderContext, int mode, RQX3dEntity* referential,
                                       int stageNumber)
{
    QXRasterizerContext& target = *renderContext.RasterizerContext();
    const RQX3dEntity* const viewpoint = renderContext.Viewpoint();
    // Generated coordinates start out relative to the viewpoint, so a referential that is missing
    // or is the viewpoint itself needs no change of frame. The matrix then keeps its initial
    // value, which has to be the identity.
    const bool isViewpoint = referential == nullptr || referential == viewpoint;
    std::uint32_t flags = 0;
    std::uint32_t source = 0;
    JxMat4 matrix;
    switch (mode) {
    case QXTexGenMode::Transform: {
        flags = TwoCoordinates;
        if (!isViewpoint)
            matrix = WorldOf(referential);
        // Two coordinates are moved by the third row.
        const float w = matrix[3][3];
        // Two coordinates reach the matrix as (u, v, 1), so a translation left in the last row
        // would have no effect.
        matrix.SetRow(2, {matrix[3][0], matrix[3][1], 1});
        matrix[2][3] = w;
        break;
    }
    case QXTexGenMode::Reflect:
    case QXTexGenMode::Chrome: {
        const bool isChrome = mode == QXTexGenMode::Chrome;
        flags = TwoCoordinates;
        source = isChrome ? QXCoordinateSource::Normals : QXCoordinateSource::Reflection;
        if (!isViewpoint) {
            // Even with nothing written, the answer is Coordinates, which keeps ApplyTextures from
            // putting plain coordinates on the stage.
            if (renderContext.NoteTexGen(this, mode, referential, stageNumber))
                return QXMaterialEffectResult::Coordinates;
            matrix = Inverse(LookingFrame(referential->GetWorldTransform().GetRow(3),
                                          target.GetWorldMatrix().GetRow(3))) *
                     WorldOf(viewpoint);
        }
        // Chrome stays clear of the texture's border: with no change of frame, a normal with x
        // from -1 to 1 gives 0.1 to 0.9 once 0.5 is added. Y is negated because texture rows run
        // downwards.
        matrix = matrix * (isChrome ? Scaling(0.4f, -0.4f, 0.4f, 0.4f) : Scaling(1, -1, 1, 1));
        SetTranslation(matrix, 0.5f, 0.5f, 0);
        break;
    }
    case QXTexGenMode::Planar:
        flags = ThreeCoordinates;
        source = QXCoordinateSource::Positions;
        if (!isViewpoint)
            matrix = WorldOf(viewpoint) * referential->GetWorldToLocal();
        // In the referential's frame, x from -1 to 1 covers the texture from 0 to 1, and y = 1
        // falls on 0. The half is added to the last row, as the translation there is part of the
        // position and must survive.
        matrix = matrix * Scaling(0.5f, -0.5f, 0.5f, 1);
        matrix[3][0] += 0.5f;
        matrix[3][1] += 0.5f;
        break;
    case QXTexGenMode::Project:
        flags = ThreeProjected;
        source = QXCoordinateSource::Positions;
        if (!isViewpoint)
            matrix = WorldOf(viewpoint) * referential->GetWorldToLocal();
        // Without another referential the viewpoint is the projector, and its view angle counts if
        // it is a camera.
        matrix = matrix *
                 ProjectionFrom(isViewpoint ? viewpoint : referential,
                                target.GetDriver()->GetDescription().kind == QXRasterizerDriverKind::OpenGL);
        break;
    case QXTexGenMode::CubeMapReflect:
    case QXTexGenMode::CubeMapSkyMap:
    case QXTexGenMode::CubeMapNormals:
    case QXTexGenMode::CubeMapPositions:
        // Among the cube map modes only this one uses the world matrix of the drawn entity, so
        // only this one is noted.
        if (mode == QXTexGenMode::CubeMapPositions &&
            renderContext.NoteTexGen(this, mode, referential, stageNumber))
            return QXMaterialEffectResult::Coordinates;
        flags = ThreeCoordinates;
        // The sky map shares positions with the last mode; they differ only in the step into the
        // entity's own frame below.
        source = mode == QXTexGenMode::CubeMapReflect   ? +QXCoordinateSource::Reflection
                 : mode == QXTexGenMode::CubeMapNormals ? +QXCoordinateSource::Normals
                                                        : +QXCoordinateSource::Positions;
        matrix = WorldOf(isViewpoint ? viewpoint : referential);
        if (mode == QXTexGenMode::CubeMapPositions)
            matrix = matrix * Inverse(target.GetWorldMatrix());
        // A cube map is looked up by direction, so only the rotation and scale may remain.
        SetTranslation(matrix, 0, 0, 0);
        break;
    default: {
        // FirstSet + 2 picks coordinate set 2. A mode that isn't known gets the set with the
        // stage's own number.
        const bool isSet = mode >= QXTexGenMode::FirstSet && mode <= QXTexGenMode::LastSet;
        UsePlainCoordinates(target, stageNumber, isSet ? mode - QXTexGenMode::FirstSet : stageNumber);
        return QXMaterialEffectResult::Coordinates;
    }
    }
    target.WriteTextureStageState(stageNumber, State::TransformFlags, flags);
    // The source is added to the stage number, so with source 0 the stage reads the mesh's set of
    // that number.
    target.WriteTextureStageState(stageNumber, State::CoordinateIndex,
                                  source + static_cast<std::uint32_t>(stageNumber));
    target.SetTransform(QXTransformKind::Texture + stageNumber, matrix);
    return QXMaterialEffectResult::Coordinates;
}

std::uint32_t RQXMaterial::ApplyFloorDot3Lighting(QXRenderContext& renderContext, int stageNumber)
{
    QXRasterizerContext& target = *renderContext.RasterizerContext();
    // Answering Nothing lets ApplyTextures draw the floor with its plain texture.
    if (target.GetDriver()->GetDescription().kind == QXRasterizerDriverKind::OpenGL)
        return QXMaterialEffectResult::Nothing;
    if (renderContext.NoteFloorDot3Lighting(this, stageNumber))
        return QXMaterialEffectResult::Textures;

    // The normal map takes the first stage and the material's own texture the one after it, so
    // this effect needs two stages in a row.
    QXTexture* const normals = textures[1];
    if (normals != nullptr)
        normals->ApplyToStage(&renderContext, false, stageNumber);
    else
        target.BindTexture(0, stageNumber);
    textures[0]->ApplyToStage(&renderContext, false, stageNumber + 1);
    if (IsAlphaTestOn())
        ApplyAlphaTest(target); // which textures switch off

    // The light's direction in the frame of the floor, as a colour.
    QXParameter* const parameter = GetEffectParameter();
    const QXObject* const chosen = parameter != nullptr ? parameter->ReadObjectValue() : nullptr;
    // When the setting names no 3D entity, the viewpoint takes the place of the light.
    const RQX3dEntity* const light = QXObjectDerivesFrom(chosen, QXClassIds::Entity3d)
                                         ? static_cast<const RQX3dEntity*>(chosen)
                                         : renderContext.Viewpoint();
    const bool isDirectional =
        QXObjectDerivesFrom(light, QXClassIds::Light) &&
        static_cast<const RQXLight*>(light)->GetLightKind() == QXLightDesc::Directional;
    const JxMat4 lightFrame = WorldOf(light);
    const JxMat4& world = target.GetWorldMatrix();
    // A directional light shines along its own z axis wherever it stands; any other one shines
    // from its place towards the floor's origin.
    JxVec3 direction = isDirectional ? lightFrame.GetRow(2) : world.GetRow(3) - lightFrame.GetRow(3);
    JxRotateVector(direction, Inverse(world), direction);
    // Swaps axes so that the floor's upward Y becomes the blue channel, and reverses it to point
    // at the light. A light shining straight down, (0, -1, 0), becomes (0, 0, 1).
    direction = JxNormalizeVec3({direction.x, -direction.z, -direction.y});
    // Maps -1 to 1 onto 1 to 255, with 0 at 128; the vector is normalized first, so each part fits
    // a byte. The light straight above gives 0xFF8080FF.
    const auto pack = [](float value) { return static_cast<std::uint32_t>(127 * value + 128); };
    target.WriteRenderState(QXRenderStateId::TextureFactor, 0xFF000000 | pack(direction.x) << 16 |
                                                                pack(direction.y) << 8 | pack(direction.z));

    for (const int used : {stageNumber, stageNumber + 1}) {
        // Both stages read the same coordinate set, which keeps the normals aligned with the
        // floor's picture.
        UsePlainCoordinates(target, used, stageNumber);
        ApplyFiltersAndAddressing(target, used);
    }
    using Combine = QXTextureCombineOp;
    using Argument = QXTextureArgument;
    // The first number is the offset from stageNumber. The first stage multiplies the normals with
    // the light colour as vectors and passes the alpha on unchanged; the second multiplies the
    // result with the floor's own texture, in colour and alpha.
    const std::tuple<int, std::uint32_t, std::uint32_t> states[] = {
        {0, State::ColorOperation, Combine::DotProduct3},
        {0, State::ColorArgument1, Argument::Texture},
        {0, State::ColorArgument2, Argument::Factor},
        {0, State::AlphaOperation, Combine::SelectArgument1},
        {0, State::AlphaArgument1, Argument::Current},
        {1, State::ColorOperation, Combine::Modulate},
        {1, State::ColorArgument1, Argument::Texture},
        {1, State::ColorArgument2, Argument::Current},
        {1, State::AlphaOperation, Combine::Modulate},
        {1, State::AlphaArgument1, Argument::Texture},
        {1, State::AlphaArgument2, Argument::Current},
    };
    for (const auto& [place, state, value] : states)
        target.WriteTextureStageState(stageNumber + place, state, value);
    return QXMaterialEffectResult::Textures;
}
