/*
 * Saves a material to a chunk and loads it back, for scene files as well as for states in memory,
 * where the file is null. PrepareSave hands the file the objects that the chunk will refer to,
 * SaveState writes a section for each group of values, and LoadState finds the sections again.
 * Within a section nothing but the order tells the values apart, so each save method and its load
 * method have to change together. Older object versions have a wider layout for colours and
 * states, which is still read but not written.
 */
#include "geometry/material/RQXMaterial.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXParameter.h"
#include "geometry/material/QXShaderData.h"
#include "geometry/material/QXTexture.h"
#include "render/QXShaderManager.h"

namespace {

/// Sections of the chunk, which are also the save flags that ask for them.
struct Sections
{
    // Any covers bits 12 to 19, so it takes in each of the sections above. SaveState uses it to
    // see whether a state in memory asks for anything from this class.
    enum : std::uint32_t
    {
        ColorsAndStates = 0x1000,
        MoreTextures = 0x2000,
        Effect = 0x4000,
        EffectWithParameter = 0x10000,
        Shader = 0x20000,
        EffectParameterState = 0x40000, ///< only in states that are kept in memory
        Any = 0xFF000,
    };
};

constexpr std::uint32_t AllSaveFlags = ~0u;

/// Value of "Shader/When Saving a ZKO" that keeps the textures of shader parameters out of files.
constexpr std::int32_t WithoutShaderTextures = 2;

// Object versions from which on the states are packed, and have their present defaults.
constexpr int PackedVersion = 5;
// Version 4 has the wide layout, but its switches are taken as stored. Below it,
// LoadOldColorsAndStates works out some switches and the blending from other values.
constexpr int SwitchesVersion = 4;

/// The stage word has four bits for each state, the first ones lowest.
class NibbleWriter
{
public:
    void operator()(std::uint32_t value)
    {
        // Values above 15 lose their upper bits. The values 2, 1 and 2 give 0x212, and eight
        // values fill the word, so there is no room for a ninth.
        word |= (value & 0xF) << shift;
        shift += 4;
    }
    std::uint32_t word = 0;

private:
    int shift = 0;
};

// Takes the values out from the lowest bits up, so it has to be called in the order in which
// NibbleWriter was.
class NibbleReader
{
public:
    explicit NibbleReader(std::uint32_t word) : word(word) {}
    void operator()(std::uint32_t& value)
    {
        value = word & 0xF;
        word >>= 4;
    }

private:
    std::uint32_t word;
};

/// Hands over the states of a stage in the order of files.
template <class Stage, class Transfer>
void TransferStage(Stage& stage, Transfer& transfer)
{
    // Saving, loading and the old layout share this one list, which keeps their order the same.
    // Moving an entry would give existing files a different meaning.
    transfer(stage.blendMode);
    transfer(stage.minFilter);
    transfer(stage.magFilter);
    transfer(stage.sourceBlend);
    transfer(stage.destBlend);
    transfer(stage.shadeMode);
    transfer(stage.fillMode);
    transfer(stage.addressMode);
}

bool NamesTexture(const QXParameter& parameter)
{
    return parameter.GetTypeClassId() != 0 &&
           parameter.GetTypeGuid() == QXGetClassParameterGuid(QXClassIds::Texture);
}

} // namespace

// Saving

void RQXMaterial::PrepareSave(QXSceneFile* file, std::uint32_t saveFlags)
{
    QXMaterial::PrepareSave(file, saveFlags);
    // The parameter goes in with all flags, whatever the caller asked for, so its value is saved
    // in full.
    if ((saveFlags & Sections::EffectWithParameter) != 0 && effect != 0)
        file->AddObject(GetEffectParameter(), AllSaveFlags);
    if ((saveFlags & Sections::ColorsAndStates) != 0)
        for (QXTexture* texture : textures)
            file->AddObject(texture, saveFlags);
    if ((saveFlags & Sections::Shader) == 0 || shaderData == nullptr)
        return;

    std::int32_t saving = 0;
    GetContext()->GetVariableManager()->GetIntValue("Shader/When Saving a ZKO", saving);
    // The setting holds back only the textures that parameters refer to. The parameters themselves
    // are added in either case, since SaveShader lists them.
    for (QXParameter* parameter : shaderData->parameters) {
        if (saving != WithoutShaderTextures && NamesTexture(*parameter))
            file->AddObject(parameter->ReadObjectValue(), saveFlags);
        file->AddObject(parameter, AllSaveFlags);
    }
}

std::unique_ptr<QXChunk> RQXMaterial::SaveState(QXSceneFile* file, std::uint32_t saveFlags)
{
    std::unique_ptr<QXChunk> base = QXMaterial::SaveState(file, saveFlags);
    // A state in memory without any of our flags is just the base class's chunk; a file always
    // gets a chunk of this class.
    if (file == nullptr && (saveFlags & Sections::Any) == 0)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Material, file);
    if ((saveFlags & Sections::ColorsAndStates) != 0)
        SaveColorsAndStates(*chunk);
    if (effect != 0)
        SaveEffect(*chunk, file, saveFlags);
    // In files only effects need them.
    const bool hasMoreTextures = effect != 0 && (textures[1] || textures[2] || textures[3]);
    // States in memory keep the extra textures even when there is no effect, so that loading
    // brings back empty places too. Null entries are written because LoadState reads a fixed
    // number of them.
    if ((saveFlags & Sections::MoreTextures) != 0 && (file == nullptr || hasMoreTextures)) {
        chunk->BeginSection(Sections::MoreTextures);
        for (int i = 1; i < TextureCount; ++i)
            chunk->PutObject(textures[i]);
    }
    if ((saveFlags & Sections::Shader) != 0 && shaderData != nullptr)
        SaveShader(*chunk);
    chunk->Finish();
    return chunk;
}

void RQXMaterial::SaveColorsAndStates(QXChunk& chunk) const
{
    chunk.BeginSection(Sections::ColorsAndStates);
    chunk.PutDword(JxColorToArgb(colors.diffuse));
    chunk.PutDword(JxColorToArgb(colors.ambient));
    chunk.PutDword(JxColorToArgb(specular));
    chunk.PutDword(JxColorToArgb(colors.emissive));
    chunk.PutFloat(colors.power);
    chunk.PutObject(textures[0]);
    chunk.PutDword(stage.borderColor);
    // Eight states share one word, four bits each; LoadColorsAndStates unpacks them with the same
    // TransferStage.
    NibbleWriter writer;
    TransferStage(stage, writer);
    chunk.PutDword(writer.word);
    // Switches take the lowest byte, the depth function bits 8 to 11, the alpha function bits 16
    // to 19 and the alpha reference the top byte. Switches 0x12, depth function 4, alpha function
    // 8 and reference 0x80 give 0x80080412.
    chunk.PutDword(switches | (depthFunction & 0xF) << 8 | (alphaFunction & 0xF) << 16 |
                   std::uint32_t{alphaReference} << 24);
}

void RQXMaterial::SaveEffect(QXChunk& chunk, const QXSceneFile* file, std::uint32_t saveFlags) const
{
    QXParameter* const parameter = GetEffectParameter();
    // At most one of the two effect sections is written. When the parameter is missing, the number
    // alone is saved, provided that its flag is set.
    if ((saveFlags & Sections::EffectWithParameter) != 0 && parameter != nullptr) {
        chunk.BeginSection(Sections::EffectWithParameter);
        chunk.PutObject(parameter);
        chunk.PutInt(effect);
        // In memory the reference alone isn't enough, as the parameter may be gone by the time the
        // state is loaded, so its contents are kept as well.
        if (file == nullptr) {
            chunk.BeginSection(Sections::EffectParameterState);
            chunk.PutNestedChunk(QXSaveObjectState(parameter, AllSaveFlags).get());
        }
    } else if ((saveFlags & Sections::Effect) != 0) {
        chunk.BeginSection(Sections::Effect);
        chunk.PutInt(effect);
    }
}

void RQXMaterial::SaveShader(QXChunk& chunk) const
{
    chunk.BeginSection(Sections::Shader);
    // The shader is stored by name and looked up again on loading; an empty name stands for none.
    chunk.PutText(shaderData->shader != nullptr ? shaderData->shader->GetName() : "");
    chunk.PutText(shaderData->techniqueName.CStr());
    chunk.PutInt(shaderData->choose);
    chunk.PutInt(shaderData->secondFlag);
    chunk.PutInt(shaderData->parameters.Count());
    for (const QXParameter* parameter : shaderData->parameters)
        chunk.PutObject(parameter);
}

// Loading

QXResult RQXMaterial::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXMaterial::LoadState(chunk, file);
    // A negative size means that the section is absent, and the present values stay. The size is
    // in bytes while the old layout counts words, so 116 bytes are passed on as 29 words.
    const int size = chunk->FindSectionWithSize(Sections::ColorsAndStates);
    if (size >= 0) {
        if (chunk->ObjectVersion() >= PackedVersion)
            LoadColorsAndStates(*chunk);
        else
            LoadOldColorsAndStates(*chunk, size / 4);
        // Applies to both layouts: a shade mode above Gouraud is brought down to it.
        if (stage.shadeMode > QXShadeMode::Gouraud)
            stage.shadeMode = QXShadeMode::Gouraud;
    }
    if (chunk->FindSection(Sections::MoreTextures))
        for (int i = 1; i < TextureCount; ++i)
            textures[i] = FetchTexture(*chunk);
    // Comes after the colours, because the old layout resets the effect to 0 there. It also runs
    // when no effect was saved, and then clears the one the material has.
    LoadEffect(*chunk, file);
    LoadShader(*chunk, file);
    Touch();
    return chunk->LoadResult();
}

QXTexture* RQXMaterial::FetchTexture(QXChunk& chunk) const
{
    // The reference is consumed even if its object turns out to be no texture and null is
    // returned, so the values after it are still read from the right place.
    QXObject* const object = chunk.FetchObject(GetContext());
    return QXObjectDerivesFrom(object, QXClassIds::Texture) ? static_cast<QXTexture*>(object) : nullptr;
}

QXParameter* RQXMaterial::FetchParameter(QXChunk& chunk) const
{
    QXObject* const object = chunk.FetchObject(GetContext());
    return QXObjectDerivesFrom(object, QXClassIds::Parameter) ? static_cast<QXParameter*>(object) : nullptr;
}

void RQXMaterial::LoadColorsAndStates(QXChunk& chunk)
{
    colors.diffuse = JxColor::FromARGB(chunk.FetchDword());
    colors.ambient = JxColor::FromARGB(chunk.FetchDword());
    specular = JxColor::FromARGB(chunk.FetchDword());
    colors.emissive = JxColor::FromARGB(chunk.FetchDword());
    SetPower(chunk.FetchFloat());
    textures[0] = FetchTexture(chunk);
    stage.borderColor = chunk.FetchDword();
    NibbleReader reader(chunk.FetchDword());
    TransferStage(stage, reader);
    const std::uint32_t states = chunk.FetchDword();
    // The reverse of the packing in SaveColorsAndStates: 0x80080412 gives switches 0x12, depth
    // function 4, alpha function 8 and reference 0x80.
    switches = static_cast<std::uint8_t>(states);
    depthFunction = states >> 8 & 0xF;
    alphaFunction = states >> 16 & 0xF;
    alphaReference = static_cast<std::uint8_t>(states >> 24);
    // Zero isn't kept as a compare function; Always lets everything pass.
    if (alphaFunction == 0)
        alphaFunction = QXCompareFunction::Always;
}

void RQXMaterial::LoadOldColorsAndStates(QXChunk& chunk, int sectionWords)
{
    // Some sections stop before the depth function, and only the end position shows whether there
    // is one to read.
    const int end = chunk.Position() + sectionWords;
    for (JxColor* color : {&colors.diffuse, &colors.ambient, &specular, &colors.emissive})
        chunk.FetchBlockInto(color, sizeof(*color));
    SetPower(chunk.FetchFloat());
    textures[0] = FetchTexture(chunk);
    switches = static_cast<std::uint8_t>(chunk.FetchDword());
    // Here each state has a whole word, so TransferStage gets a function that fetches one word at
    // a time.
    const auto fetch = [&](std::uint32_t& state) { state = chunk.FetchDword(); };
    TransferStage(stage, fetch);
    fetch(stage.borderColor);
    depthFunction = chunk.Position() < end ? chunk.FetchDword() & 0x1F : 0;
    if (depthFunction == 0)
        depthFunction = QXCompareFunction::LessEqual;
    alphaFunction = QXCompareFunction::Always;
    alphaReference = 0;
    effect = 0;
    if (chunk.ObjectVersion() >= SwitchesVersion)
        return;

    // The oldest files know only whether a surface has two sides, and blend where the colour says so.
    if (switches <= TwoSided)
        switches |= DepthWrite | PerspectiveCorrect;
    // A diffuse alpha of 0.5 with the factors One and Zero becomes ordinary transparency,
    // SourceAlpha and InverseSourceAlpha. The test below then sees a destination factor other than
    // Zero, turns blending on and stops depth writing, so it has to come second.
    if (colors.diffuse.a < 1.0f && stage.sourceBlend == QXBlendFactor::One &&
        stage.destBlend == QXBlendFactor::Zero) {
        stage.sourceBlend = QXBlendFactor::SourceAlpha;
        stage.destBlend = QXBlendFactor::InverseSourceAlpha;
    }
    if (stage.destBlend != QXBlendFactor::Zero) {
        switches |= AlphaBlend;
        switches &= ~DepthWrite;
    }
}

/// Files bring parameters along. A state in memory only names them, and what it names may be gone or somebody
/// else's: the material keeps its own, or gets new ones.
void RQXMaterial::LoadEffect(QXChunk& chunk, const QXSceneFile* file)
{
    if (chunk.FindSection(Sections::Effect))
        return SetEffect(chunk.FetchInt());
    // With neither section present the material had no effect, and SetEffect(0) also removes the
    // parameter it may have now.
    if (!chunk.FindSection(Sections::EffectWithParameter))
        return SetEffect(0);
    // Fetched for states in memory too, although unused there, since the effect number comes after
    // it.
    const QXParameter* const parameter = FetchParameter(chunk);
    // Has to be set before SetEffect, which would otherwise not find the file's parameter and
    // would create a new one.
    if (file != nullptr)
        effectParameter = parameter != nullptr ? parameter->GetId() : 0;
    SetEffect(chunk.FetchInt());
    // SetEffect has by now made sure of a parameter of the right type if it could, and the saved
    // contents go into that one.
    if (file == nullptr && chunk.FindSection(Sections::EffectParameterState))
        QXLoadObjectState(GetEffectParameter(), chunk.FetchNestedChunk().get());
}

void RQXMaterial::LoadShader(QXChunk& chunk, const QXSceneFile* file)
{
    // No section means that the material had no shader when it was saved, so present shader data
    // is dropped.
    if (!chunk.FindSection(Sections::Shader))
        return FreeShaderData(shaderData);
    if (shaderData != nullptr)
        return;
    shaderData = std::make_unique<QXShaderData>();
    shaderData->shader = QXFindShader(GetContext(), chunk.FetchTextValue().CStr());
    shaderData->techniqueName = chunk.FetchTextValue();
    shaderData->choose = chunk.FetchInt() != 0;
    shaderData->secondFlag = chunk.FetchInt() != 0;
    // A state in memory lists parameters as well, but they aren't read back; Refresh takes over
    // from the names and flags.
    if (file == nullptr)
        return shaderData->Refresh();
    // References that don't lead to a parameter are left out, so the list can be shorter than the
    // saved count.
    for (int i = chunk.FetchCount(); i > 0; --i)
        if (QXParameter* const parameter = FetchParameter(chunk))
            shaderData->parameters.PushBack(parameter);
}
