/*
 * Looks up what materials, texture maps and viewport effects hold under numbers, and builds shell
 * materials and lightmap effects. Lookups hand out pointers into the owner's maps or null, and
 * they never add an entry. Sub-materials and maps are plain pointers that a material doesn't own,
 * while a standard material does own its viewport effect and switch.
 */
#include "platform/host/HostMaterials.h"

namespace {

// The stored type must match exactly, without conversion: an integer 6 asked for as a float gives
// false and leaves value untouched.
template <typename T>
bool GetValue(const std::map<int, std::variant<int, float, BitmapInfo>>& values, int id, T& value)
{
    auto found = values.find(id);
    const T* held = found != values.end() ? std::get_if<T>(&found->second) : nullptr;
    if (held)
        value = *held;
    return held != nullptr;
}

const ParameterBlock* FindBlock(const std::map<int, ParameterBlock>& blocks, int i)
{
    auto found = blocks.find(i);
    return found != blocks.end() ? &found->second : nullptr;
}

} // namespace

bool ParameterBlock::Get(int id, int& value) const
{
    return GetValue(values, id, value);
}

bool ParameterBlock::Get(int id, float& value) const
{
    return GetValue(values, id, value);
}

bool ParameterBlock::Get(int id, BitmapInfo& value) const
{
    return GetValue(values, id, value);
}

const ParameterBlock* TextureMap::Block(int i) const
{
    return FindBlock(blocks, i);
}

const ParameterBlock* Material::Block(int i) const
{
    return FindBlock(blocks, i);
}

Material* Material::SubMaterial(int i) const
{
    return i >= 0 && i < SubMaterialCount() ? subMaterials[static_cast<std::size_t>(i)] : nullptr;
}

TextureMap* Material::Map(int i) const
{
    auto found = maps.find(i);
    return found != maps.end() ? found->second.map : nullptr;
}

// A slot that is on but holds no map counts as off.
bool Material::IsMapOn(int i) const
{
    auto found = maps.find(i);
    return found != maps.end() && found->second.map && found->second.on;
}

// An absent slot reads as 1, the same as SetMap's default; a slot that is off still reports its
// own amount.
float Material::MapAmount(int i) const
{
    auto found = maps.find(i);
    return found != maps.end() ? found->second.amount : 1;
}

void Material::SetMap(int i, TextureMap* map, float amount, bool on)
{
    maps[i] = {map, on, amount};
}

// Joins the bits down the whole tree: a material with none of its own and a sub-material with
// FaceMap gives 0x20. A material must not contain itself, directly or deeper, or the recursion
// wouldn't end.
std::uint32_t Material::Requirements() const
{
    std::uint32_t all = ownRequirements;
    for (const Material* sub : subMaterials)
        if (sub)
            all |= sub->Requirements();
    return all;
}

std::unique_ptr<Material> MakeShellMaterial(std::string name, Material* rendered, Material* baked, int shown)
{
    auto shell = std::make_unique<Material>(ShellMaterialClass, std::move(name));
    shell->subMaterials = {rendered, baked};
    // Has to be stored as an int, since a reader asking for another type would find nothing.
    shell->blocks[0].values[0] = shown;
    return shell;
}

ViewportEffect::ViewportEffect(ClassId classId, bool hasParameters) : classId(classId)
{
    if (hasParameters)
        access = std::make_unique<EffectParameters>(parameters);
}

ViewportEffect::~ViewportEffect() = default;

BaseInterface* ViewportEffect::GetInterface(Interface_ID id)
{
    return id == EffectParameters::Id ? access.get() : nullptr;
}

// Both answers are null until SetLightmapEffect has run.
BaseInterface* StandardMaterial::GetInterface(Interface_ID id)
{
    if (id == ViewportShaderManager::Id)
        return viewportShaders.get();
    if (id == ViewportShaderSwitch::Id)
        return viewportSwitch.get();
    return nullptr;
}

// Replaces an earlier manager and switch, so pointers that GetInterface gave out for them end
// here. The new switch starts enabled, even if the old one was off.
void StandardMaterial::SetLightmapEffect(ParameterBlock parameters)
{
    viewportShaders = std::make_unique<ViewportShaderManager>();
    viewportShaders->effect = std::make_unique<ViewportEffect>(LightmapEffectClass);
    viewportShaders->effect->parameters = std::move(parameters);
    viewportSwitch = std::make_unique<ViewportShaderSwitch>();
}
