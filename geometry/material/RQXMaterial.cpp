/*
 * Carries a material's state through change, copying, scene membership and deletion. Setters write
 * a member and renew the change stamp from the context's counter, so that users of the material
 * can tell when their results are stale. A copy is made in steps: CollectDependencies names what
 * goes along, CopyFrom takes over the source's pointers, and RemapReferences exchanges them for
 * the copies. Shader values live in a separate record that may be null, and its parameters are
 * looked up by name for each access.
 */
#include "geometry/material/RQXMaterial.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/objects/QXDependencyContext.h"
#include "behavior/parameters/QXParameter.h"
#include "geometry/material/QXShaderData.h"
#include "geometry/material/QXTexture.h"

namespace {

constexpr int BareSize = 156;

/// Dependency option of the class: textures go along.
constexpr std::uint32_t WithTextures = 0x1;

} // namespace

RQXMaterial::RQXMaterial(QXEngineContext* context, const char* name) : QXMaterial(context, name)
{
    colors.diffuse = {0.7f, 0.7f, 0.7f, 1.0f};
    colors.ambient = {0.3f, 0.3f, 0.3f, 1.0f};
    // Black here although GetSpecular starts at a grey of 0.5; UpdateEffectiveSpecular brings the
    // two together.
    colors.specular = {0.0f, 0.0f, 0.0f, 1.0f};
    colors.emissive = {0.0f, 0.0f, 0.0f, 1.0f};
}

// Whoever deletes a material deletes its parameters as well.
RQXMaterial::~RQXMaterial() = default;

QXClassId RQXMaterial::ClassId() const
{
    return QXClassIds::Material;
}

void RQXMaterial::AfterLoad()
{
    QXMaterial::AfterLoad();
    if (shaderData != nullptr && shaderData->shader != nullptr)
        shaderData->Refresh();
}

void RQXMaterial::BeforeDestroy()
{
    QXMaterial::BeforeDestroy();
    // Drops the record alone; unlike FreeShaderData, this doesn't ask the context to destroy the
    // parameters.
    shaderData.reset();
}

void RQXMaterial::DropPendingDeletions()
{
    QXMaterial::DropPendingDeletions();
    for (QXTexture*& texture : textures)
        if (texture != nullptr && texture->IsMarkedForDeletion())
            Set<QXTexture*>(texture, nullptr); // meshes choose their texture stages anew
    const auto isGoing = [](const QXParameter* parameter) {
        return parameter != nullptr && parameter->IsMarkedForDeletion();
    };
    if (isGoing(GetEffectParameter()))
        effectParameter = 0;
    // remove_if moves the parameters that stay to the front in their order, and their count
    // becomes the new size: of a, b and c with b marked, a and c are left and the size is 2. Only
    // pointers are dropped here, not the objects.
    if (shaderData != nullptr)
        shaderData->parameters.Resize(static_cast<int>(
            std::remove_if(shaderData->parameters.begin(), shaderData->parameters.end(), isGoing) -
            shaderData->parameters.begin()));
}

int RQXMaterial::MemorySize() const
{
    return QXMaterial::MemorySize() + BareSize;
}

bool RQXMaterial::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    if (classId != QXClassIds::Texture)
        return QXMaterial::ReferencesObject(object, classId);
    // Without the null test, a null object would match any empty texture slot.
    return object != nullptr &&
           std::find(std::begin(textures), std::end(textures), object) != std::end(textures);
}

// Copies and scenes

QXResult RQXMaterial::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = QXMaterial::CollectDependencies(walk, false);
    if (result != QXResults::Ok)
        return result;
    const auto collect = [&](QXObject* object) {
        if (object != nullptr)
            object->CollectDependencies(walk, true);
    };
    // RemapReferences tests the same option, and the two have to agree. When it is off, the copy
    // shares the source's textures; parameters go along either way.
    if ((walk.GetClassOptions(QXClassIds::Material) & WithTextures) != 0)
        for (QXTexture* texture : textures)
            collect(texture);
    collect(GetEffectParameter());
    if (shaderData != nullptr)
        for (QXParameter* parameter : shaderData->parameters)
            collect(parameter);
    return QXResults::Ok;
}

QXResult RQXMaterial::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXMaterial::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    if ((walk.GetClassOptions(QXClassIds::Material) & WithTextures) != 0)
        for (QXTexture*& texture : textures)
            texture = static_cast<QXTexture*>(walk.GetCopy(texture));
    if (shaderData != nullptr)
        for (QXParameter*& parameter : shaderData->parameters)
            parameter = static_cast<QXParameter*>(walk.GetCopy(parameter));
    walk.RemapId(effectParameter);
    // CopyFrom writes the members directly, so the copy's stamp is renewed here, once its
    // references are right.
    Touch();
    return QXResults::Ok;
}

QXResult RQXMaterial::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXMaterial::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const RQXMaterial&>(from);
    std::copy(std::begin(source.textures), std::end(source.textures), textures);
    colors = source.colors;
    specular = source.specular;
    stage = source.stage;
    switches = source.switches;
    alphaReference = source.alphaReference;
    depthFunction = source.depthFunction;
    alphaFunction = source.alphaFunction;
    // RemapReferences puts the copies of the parameters in place of the source's.
    effect = source.effect;
    effectParameter = source.effectParameter;
    FreeShaderData(shaderData);
    if (source.shaderData != nullptr) {
        // This copies pointers, not parameters: until RemapReferences has run, both records name
        // the source's, and freeing this one would destroy them.
        shaderData = std::make_unique<QXShaderData>(*source.shaderData);
        shaderData->scratch = 0;
        shaderData->technique = QXShaderData::NoTechnique;
    }
    return QXResults::Ok;
}

void RQXMaterial::EnterScene(QXScene* scene, bool withDependencies)
{
    QXMaterial::EnterScene(scene, withDependencies);
    // Only the main texture follows the material into a scene; textures 1 to 3 don't. ExitScene
    // mirrors this.
    if (withDependencies && textures[0] != nullptr)
        textures[0]->JoinScene(scene, withDependencies);
}

void RQXMaterial::ExitScene(QXScene* scene, bool withDependencies)
{
    QXMaterial::ExitScene(scene, withDependencies);
    if (withDependencies && textures[0] != nullptr)
        textures[0]->LeaveScene(scene, withDependencies);
}

// Colours, textures and states

/// Whatever was built from the material for an earlier stamp is out of date.
void RQXMaterial::Touch()
{
    // The counter is only read, so changes made during one count share a stamp. Without a context
    // the old stamp stays.
    if (GetContext() != nullptr)
        changeStamp = GetContext()->ChangeCounter;
}

void RQXMaterial::UpdateEffectiveSpecular()
{
    // At a power of 0.05 or less the rasterizer gets the default colour, but the member specular
    // keeps the one that was set, so a later power of 10 brings it back.
    colors.specular = Shines() ? specular : JxColor();
    Touch();
}

void RQXMaterial::SetPower(float power)
{
    colors.power = power;
    UpdateEffectiveSpecular();
}

void RQXMaterial::SetSpecular(const JxColor& color)
{
    specular = color;
    UpdateEffectiveSpecular();
}

QXTexture* RQXMaterial::GetTexture(int index) const
{
    return index >= 0 && index < TextureCount ? textures[index] : nullptr;
}

void RQXMaterial::SetTexture(int index, QXTexture* texture)
{
    if (index >= 0 && index < TextureCount)
        Set(textures[index], texture);
}

void RQXMaterial::SetDestBlend(std::uint32_t factor)
{
    Set(stage.destBlend, factor);
}

void RQXMaterial::Switch(Switches bit, bool on)
{
    Set(switches, static_cast<std::uint8_t>(on ? switches | bit : switches & ~bit));
}

bool RQXMaterial::IsTransparent() const
{
    // A destination factor of zero wipes out what lies behind, so blending alone isn't enough:
    // with the default factors the answer stays false. With the alpha test on, a material counts
    // as opaque too.
    return IsAlphaBlendOn() && !IsAlphaTestOn() && stage.destBlend != QXBlendFactor::Zero;
}

// Shaders

QXShaderData* RQXMaterial::GetShaderData(bool refresh)
{
    if (refresh && shaderData != nullptr)
        shaderData->Refresh();
    return shaderData.get();
}

void RQXMaterial::SetShader(QXShader* shader)
{
    // Setting the same shader again keeps the record with its parameter values and leaves the
    // stamp alone.
    if (shader != nullptr && shaderData != nullptr && shaderData->shader == shader)
        return;
    FreeShaderData(shaderData);
    if (shader != nullptr) {
        shaderData = std::make_unique<QXShaderData>();
        shaderData->shader = shader;
        shaderData->Initialise();
    }
    Touch();
}

void RQXMaterial::SetShaderByName(const char* name)
{
    // A name that isn't found gives null, which takes the present shader away.
    SetShader(QXFindShader(GetContext(), name));
}

QXResult RQXMaterial::SetShaderParamByName(const char* name, const void* value)
{
    QXParameter* const parameter = shaderData != nullptr ? shaderData->FindParameter(name) : nullptr;
    if (parameter == nullptr)
        return QXResults::NotFound;
    // Comes before the store, so the stamp is renewed even when the parameter refuses the value.
    Touch();
    return parameter->StoreValue(value);
}

QXResult RQXMaterial::SetShaderParamFrom(const char* name, const QXObject* object)
{
    // The parameter is handed the object's id, or 0 for none, so its type has to be one that holds
    // an id.
    const QXObjectId id = object != nullptr ? object->GetId() : 0;
    return SetShaderParamByName(name, &id);
}

QXResult RQXMaterial::GetShaderParamByName(const char* name, void* value) const
{
    QXParameter* const parameter = shaderData != nullptr ? shaderData->FindParameter(name) : nullptr;
    return parameter != nullptr ? parameter->CopyValueOut(value) : +QXResults::NotFound;
}

QXObject* RQXMaterial::GetShaderParamObject(const char* name) const
{
    QXParameter* const parameter = shaderData != nullptr ? shaderData->FindParameter(name) : nullptr;
    return parameter != nullptr ? parameter->ReadObjectValue() : nullptr;
}

void RQXMaterial::SetShaderData(std::unique_ptr<QXShaderData> data)
{
    shaderData = std::move(data);
    Touch();
}

void RQXMaterial::FreeShaderData(std::unique_ptr<QXShaderData>& data)
{
    QXDestroyShaderData(GetContext(), data);
}
