/*
 * Keeps the parameters of a light in one rasterizer descriptor, which the setters write without
 * checks and the getters read back. For drawing, a copy of that descriptor is completed with what
 * depends on the moment: the colour scaled by the power, the place and direction from the world
 * transform, and the lighting model. Saving writes the settings and the power as two sections.
 * Loading reads either that layout or an older one, chosen by the object version, and then forces
 * the kind into the known range.
 */
#include "entities/RQXLight.h"

#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectState.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"

namespace {
struct LightFlags
{
    enum : std::uint32_t
    {
        // The kind shares the saved word with the flags but lives in settings.kind in memory, so
        // these bits of lightFlags stay clear.
        Kind = 0xFF, ///< in files
        Active = 0x100,
        Specular = 0x200,
    };
};

/// Sections of the chunk. Save flags with the same bits ask for them.
struct Sections
{
    enum : std::uint32_t
    {
        Settings = 0x400000,
        Power = 0x800000,
        // Covers both sections and four more bits. A save without a file that asks only for one of
        // those four still gets a chunk of this class, with neither section in it.
        Any = 0xFC00000,
    };
};

/// The first object version that holds the kind and the flags in one word.
constexpr int PackedFlagsVersion = 5;
constexpr std::uint32_t Opaque = 0xFF000000;

/// Lights whose attenuation factors sum up to less give no light.
constexpr float MinStrength = 0.00001f;

// Scales alpha along with the colour and doesn't clamp, so results above 1 are possible.
constexpr JxColor Multiply(const JxColor& color, float factor)
{
    return {color.r * factor, color.g * factor, color.b * factor, color.a * factor};
}

bool UsesDx5Lighting(QXEngineContext* context)
{
    return QXGetRenderSettings(context).dx5LightingModel != 0;
}
} // namespace

RQXLight::RQXLight(QXEngineContext* context, const char* name)
    : RQX3dEntity(context, name), lightFlags(LightFlags::Active)
{
    settings.kind = QXLightDesc::Point;
    settings.diffuse = {1.0f, 1.0f, 1.0f, 1.0f};
    settings.ambient = {0.0f, 0.0f, 0.0f, 1.0f};
    settings.range = 5000.0f;
    settings.falloff = 1.0f;
    // The lighting model is looked at once here for the defaults. A later change of the setting
    // leaves the factors of existing lights alone, while SetupRasterizerLight reads the setting
    // anew on each call.
    settings.constantAttenuation = UsesDx5Lighting(context) ? 1.0f : 0.5f;
    settings.linearAttenuation = UsesDx5Lighting(context) ? 0.0f : 0.02f;
    settings.innerCone = 0.6981317f; // 40 degrees
    settings.outerCone = 0.7853982f; // 45 degrees
}

QXClassId RQXLight::ClassId() const
{
    return QXClassIds::Light;
}

int RQXLight::MemorySize() const
{
    return RQX3dEntity::MemorySize() + 116;
}

void RQXLight::SetLightColour(const JxColor& colour)
{
    settings.diffuse = colour;
}

const JxColor& RQXLight::GetLightColour() const
{
    return settings.diffuse;
}

void RQXLight::SetAttenuationConstant(float value)
{
    settings.constantAttenuation = value;
}

void RQXLight::SetAttenuationLinear(float value)
{
    settings.linearAttenuation = value;
}

void RQXLight::SetAttenuationQuadratic(float value)
{
    settings.quadraticAttenuation = value;
}

float RQXLight::GetAttenuationConstant() const
{
    return settings.constantAttenuation;
}

float RQXLight::GetAttenuationLinear() const
{
    return settings.linearAttenuation;
}

float RQXLight::GetAttenuationQuadratic() const
{
    return settings.quadraticAttenuation;
}

int RQXLight::GetLightKind() const
{
    return settings.kind;
}

void RQXLight::SetLightKind(int kind)
{
    // Takes the number as it is; only LoadState replaces a kind outside of the known range.
    settings.kind = kind;
}

float RQXLight::GetReach() const
{
    return settings.range;
}

void RQXLight::SetReach(float value)
{
    settings.range = value;
}

float RQXLight::GetInnerCone() const
{
    return settings.innerCone;
}

float RQXLight::GetOuterCone() const
{
    return settings.outerCone;
}

void RQXLight::SetInnerCone(float angle)
{
    settings.innerCone = angle;
}

void RQXLight::SetOuterCone(float angle)
{
    settings.outerCone = angle;
}

float RQXLight::GetConeFalloff() const
{
    return settings.falloff;
}

void RQXLight::SetConeFalloff(float value)
{
    settings.falloff = value;
}

void RQXLight::SetLightFlag(std::uint32_t flag, bool on)
{
    // Touches just the given bits; the rest of the word, including bits without a name here that
    // came from a file, stays as it was.
    lightFlags = on ? lightFlags | flag : lightFlags & ~flag;
}

void RQXLight::SetActive(bool on)
{
    SetLightFlag(LightFlags::Active, on);
}

bool RQXLight::IsActive() const
{
    return (lightFlags & LightFlags::Active) != 0;
}

void RQXLight::SetSpecularEnabled(bool on)
{
    SetLightFlag(LightFlags::Specular, on);
}

bool RQXLight::IsSpecularEnabled() const
{
    return (lightFlags & LightFlags::Specular) != 0;
}

RQX3dEntity* RQXLight::GetAimTarget() const
{
    return nullptr;
}

void RQXLight::SetAimTarget(RQX3dEntity*)
{}

float RQXLight::GetPower() const
{
    return power;
}

void RQXLight::SetPower(float value)
{
    // Kept apart from the diffuse colour, so GetLightColour still returns exactly what was set.
    power = value;
}

bool RQXLight::SetupRasterizerLight(QXRasterizerContext& rasterizer, std::uint32_t index) const
{
    // With factors of 0.5, 0.02 and 0 the sum is 0.52, far above MinStrength, and the light is
    // used. Three zeros fail the test below, except for a directional light, which is exempt from
    // it.
    const float strength =
        settings.constantAttenuation + settings.linearAttenuation + settings.quadraticAttenuation;
    // Returning here leaves the rasterizer untouched: a light that was enabled earlier under this
    // index isn't disabled, so that is up to the caller.
    if (!IsShown() || !IsActive() || (settings.kind != QXLightDesc::Directional && strength < MinStrength))
        return false;

    // Work on a copy: scaling the stored colour itself would apply the power again on each call.
    QXLightDesc light = settings;
    // A diffuse red of 0.5 with a power of 2 becomes 1.0. This has to come before the specular
    // colour, which reuses the scaled value.
    light.diffuse = Multiply(settings.diffuse, power);
    light.specular = IsSpecularEnabled() ? light.diffuse : JxColor{0.0f, 0.0f, 0.0f, 1.0f};
    // Row 3 of the world matrix is the position, and row 2 is the z axis along which the light
    // shines. Any scale of the entity stays in that row, as it isn't normalized here.
    light.position = GetWorldTransform().GetRow(3);
    light.direction = GetWorldTransform().GetRow(2);
    light.lightingModel = UsesDx5Lighting(GetContext()) ? 1 : 0;
    rasterizer.SetLight(index, light);
    rasterizer.EnableLight(index, true);
    return true;
}

std::unique_ptr<QXChunk> RQXLight::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = RQX3dEntity::SaveState(file, flags);
    // With a file the chunk of this class is begun whatever the flags say; without one, at least
    // one bit of Any is needed.
    if (file == nullptr && (flags & Sections::Any) == 0)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Light, file);
    if ((flags & Sections::Settings) != 0) {
        chunk->BeginSection(Sections::Settings);
        // An active light with specular and a kind of 2 is saved as 0x302; LoadState splits the
        // word again with the same mask.
        chunk->PutDword(lightFlags | (static_cast<std::uint32_t>(settings.kind) & LightFlags::Kind));
        // The top byte is forced to full, so the alpha of the diffuse colour isn't kept.
        chunk->PutDword(JxColorToArgb(settings.diffuse) | Opaque);
        chunk->PutFloat(settings.constantAttenuation);
        chunk->PutFloat(settings.linearAttenuation);
        chunk->PutFloat(settings.quadraticAttenuation);
        chunk->PutFloat(settings.range);
        // LoadState tests the same kind before it reads these three, so condition and order must
        // agree on both sides. Other kinds lose their cone values in a save.
        if (settings.kind == QXLightDesc::Spot) {
            chunk->PutFloat(settings.outerCone);
            chunk->PutFloat(settings.innerCone);
            chunk->PutFloat(settings.falloff);
        }
    }
    // A power of exactly 1 is left out, and LoadState takes a missing section as 1.
    if ((flags & Sections::Power) != 0 && power != 1.0f) {
        chunk->BeginSection(Sections::Power);
        chunk->PutFloat(power);
    }
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Light);
}

QXResult RQXLight::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    // The result of the base isn't looked at; what this method returns comes from the chunk at the
    // end.
    RQX3dEntity::LoadState(chunk, file);
    if (chunk->ObjectVersion() < PackedFlagsVersion) {
        LoadOldSettings(*chunk);
    } else {
        if (chunk->FindSection(Sections::Settings)) {
            const std::uint32_t flagsAndKind = chunk->FetchDword();
            lightFlags = flagsAndKind & ~LightFlags::Kind;
            settings.kind = static_cast<std::int32_t>(flagsAndKind & LightFlags::Kind);
            settings.diffuse = JxColor::FromARGB(chunk->FetchDword());
            settings.constantAttenuation = chunk->FetchFloat();
            settings.linearAttenuation = chunk->FetchFloat();
            settings.quadraticAttenuation = chunk->FetchFloat();
            settings.range = chunk->FetchFloat();
            if (settings.kind == QXLightDesc::Spot) {
                settings.outerCone = chunk->FetchFloat();
                settings.innerCone = chunk->FetchFloat();
                settings.falloff = chunk->FetchFloat();
            }
        }
        // Set even without the section, or a light that is loaded over would keep its former
        // power. The settings differ: without their section they stay as they are.
        power = chunk->FindSection(Sections::Power) ? chunk->FetchFloat() : 1.0f;
    }
    // Done after both layouts, since the old one delivers the kind as a full integer. The test
    // relies on Point being the lowest kind and Directional the highest.
    if (settings.kind < QXLightDesc::Point || settings.kind > QXLightDesc::Directional)
        settings.kind = QXLightDesc::Point;
    return chunk->LoadResult();
}

// Reads the layout in which kind, flags and colour channels each have a value of their own and the
// cones are there for every kind. Without the section nothing changes, not even the power.
void RQXLight::LoadOldSettings(QXChunk& chunk)
{
    if (!chunk.FindSection(Sections::Settings))
        return;
    settings.kind = chunk.FetchInt();
    settings.diffuse.r = chunk.FetchFloat();
    settings.diffuse.g = chunk.FetchFloat();
    settings.diffuse.b = chunk.FetchFloat();
    // Read and dropped, to bring the reading position to the flags; the alpha of the diffuse
    // colour keeps its value.
    chunk.FetchFloat();
    SetActive(chunk.FetchInt() != 0);
    SetSpecularEnabled(chunk.FetchInt() != 0);
    settings.constantAttenuation = chunk.FetchFloat();
    settings.linearAttenuation = chunk.FetchFloat();
    settings.quadraticAttenuation = chunk.FetchFloat();
    settings.range = chunk.FetchFloat();
    settings.outerCone = chunk.FetchFloat();
    settings.innerCone = chunk.FetchFloat();
    settings.falloff = chunk.FetchFloat();
    // This layout has no power, so the neutral factor replaces whatever the light had.
    power = 1.0f;
}

QXResult RQXLight::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    // The cast isn't checked: the source must be a light. When the base fails, the method has
    // already returned and the fields below are unchanged.
    const RQXLight& source = static_cast<const RQXLight&>(from);
    settings = source.settings;
    lightFlags = source.lightFlags;
    power = source.power;
    return QXResults::Ok;
}
