#pragma once

#include "platform/host/HostBase.h"
#include "platform/host/HostBitmaps.h"
#include "platform/host/HostMath.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

/// Parameters by number. None of them is animated.
class HOST_API ParameterBlock
{
public:
    ParameterBlock() = default;
    ParameterBlock(std::map<int, std::variant<int, float, BitmapInfo>> values) : values(std::move(values)) {}

    // False, and the value stays as it is, when there is no parameter of that number and type.
    bool Get(int id, int& value) const;
    bool Get(int id, float& value) const;
    bool Get(int id, BitmapInfo& value) const;

    std::map<int, std::variant<int, float, BitmapInfo>> values;
};

/// What materials put into their slots: images and procedures.
class HOST_API TextureMap : public ReferenceMaker
{
public:
    explicit TextureMap(ClassId classId) : classId(classId) {}

    ClassId Class() const { return classId; }
    /// Null when the map has no block of that number.
    const ParameterBlock* Block(int i) const;

    std::string name;
    bool explicitCoordinates = true; ///< uses the coordinates of a map channel
    int mapChannel = 1;
    std::map<int, ParameterBlock> blocks;

private:
    ClassId classId;
};

/// Bits of a bitmap texture's tiling.
struct TilingFlags
{
    enum : std::uint32_t
    {
        WrapU = 1,
        WrapV = 2,
        MirrorU = 4,
        MirrorV = 8,
    };
};

/// An image file on a surface. Block 1, when there is one, holds the crop: the integer 6 switches it on, the
/// floats 0 to 3 are u, v, width and height.
class HOST_API BitmapTexture : public TextureMap
{
public:
    BitmapTexture() : TextureMap(BitmapTextureClass) {}

    BitmapInfo file;
    std::unique_ptr<Bitmap> bitmap; ///< null while the file isn't loaded, as when it is missing
    std::uint32_t tiling = TilingFlags::WrapU | TilingFlags::WrapV;
    float uOffset = 0;
    float vOffset = 0;
    float uTiling = 1;
    float vTiling = 1;
    float angle = 0; ///< radians
};

/// Bits of what a material needs of its surface.
struct MaterialRequirements
{
    enum : std::uint32_t
    {
        FaceMap = 0x20,
    };
};

/// One slot for a map.
struct MapSlot
{
    TextureMap* map = nullptr;
    bool on = true;
    float amount = 1;
};

/// The surface of a node. All values are those at time 0 and stay so.
class HOST_API Material : public ReferenceMaker
{
public:
    Material(ClassId classId, std::string name) : name(std::move(name)), classId(classId) {}

    ClassId Class() const { return classId; }

    int SubMaterialCount() const { return static_cast<int>(subMaterials.size()); }
    /// Null for an empty slot and for one that isn't there.
    Material* SubMaterial(int i) const;

    /// Null for an empty slot and for one that isn't there.
    TextureMap* Map(int i) const;
    /// Whether the slot holds a map that is switched on.
    bool IsMapOn(int i) const;
    float MapAmount(int i) const;
    void SetMap(int i, TextureMap* map, float amount = 1, bool on = true);

    /// What the material and all its sub-materials need.
    std::uint32_t Requirements() const;
    /// Null when the material has no block of that number.
    const ParameterBlock* Block(int i) const;
    virtual BaseInterface* GetInterface(Interface_ID) { return nullptr; }

    std::string name;
    std::vector<Material*> subMaterials;
    std::uint32_t ownRequirements = 0;
    std::map<int, ParameterBlock> blocks;

private:
    ClassId classId;
    std::map<int, MapSlot> maps;
};

/// A shell holds the rendered material in slot 0 and the baked one in slot 1. The integer 0 of its block 0
/// tells which of them the viewports show.
HOST_API std::unique_ptr<Material> MakeShellMaterial(std::string name, Material* rendered, Material* baked,
                                                     int shown);

/// The slots of a standard material.
struct StandardMap
{
    enum : int
    {
        Diffuse = 1,
        SelfIllumination = 5,
        Opacity = 6,
        Bump = 8,
        Reflection = 9,
    };
};

enum class Shading
{
    Constant = 0,
    Smooth = 1,
};

/// The part of a standard material that knows how light falls on it.
struct MaterialShader
{
    bool selfIlluminationColorOn = false;
    Color selfIlluminationColor{};
};

/// An effect that a material shows in the viewports instead of its own look.
class HOST_API ViewportEffect
{
public:
    ViewportEffect(ClassId classId, bool hasParameters = true);
    ~ViewportEffect();

    ClassId Class() const { return classId; }
    /// Offers EffectParameters, unless the effect has none.
    BaseInterface* GetInterface(Interface_ID id);

    ParameterBlock parameters;

private:
    ClassId classId;
    std::unique_ptr<BaseInterface> access;
};

class HOST_API EffectParameters : public BaseInterface
{
public:
    static constexpr Interface_ID Id{0x40c926b8, 0x7c3a66b7};

    explicit EffectParameters(const ParameterBlock& block) : block(block) {}
    /// Null for all numbers but 0.
    const ParameterBlock* Block(int i) const { return i == 0 ? &block : nullptr; }

private:
    const ParameterBlock& block;
};

/// The viewport effects of one material.
class HOST_API ViewportShaderManager : public BaseInterface
{
public:
    static constexpr Interface_ID Id{0x5dbe33d6, 0x2e1b422b};

    /// Null when no effect is chosen.
    ViewportEffect* ActiveEffect() const { return effect.get(); }

    std::unique_ptr<ViewportEffect> effect;
};

/// Whether the viewports draw one material through the graphics hardware's shaders.
class HOST_API ViewportShaderSwitch : public BaseInterface
{
public:
    static constexpr Interface_ID Id{0x5a4d6672, 0x7d8a2857};

    bool IsStandardMaterialEnabled() const { return enabled; }

    bool enabled = true;
};

class HOST_API StandardMaterial : public Material
{
public:
    explicit StandardMaterial(std::string name) : Material(StandardMaterialClass, std::move(name)) {}

    /// Offers ViewportShaderManager and ViewportShaderSwitch as far as they are set.
    BaseInterface* GetInterface(Interface_ID id) override;
    /// Shows the Lightmap effect in the viewports.
    void SetLightmapEffect(ParameterBlock parameters);

    Color diffuse{0.5f, 0.5f, 0.5f};
    Color specular{0.9f, 0.9f, 0.9f};
    Color ambient{0.5f, 0.5f, 0.5f};
    float specularLevel = 0;
    float glossiness = 0.1f;
    float selfIllumination = 0;
    float transparency = 0;
    bool twoSided = false;
    bool wireframe = false;
    Shading shading = Shading::Smooth;
    std::optional<MaterialShader> shader = MaterialShader{};
    std::unique_ptr<ViewportShaderManager> viewportShaders;
    std::unique_ptr<ViewportShaderSwitch> viewportSwitch;
};
