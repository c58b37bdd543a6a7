/*
 * Lays out the material as the render engine keeps it: states held by value, borrowed textures,
 * one effect with its parameter and an optional shader record. Simple setters go through Set or
 * Switch, which store the value and then call Touch. Power and specular colour go through
 * UpdateEffectiveSpecular instead, because the two together decide what the rasterizer gets. A new
 * member that affects drawing needs a setter that renews the stamp as well, or results built from
 * the old value stay in use.
 */
#pragma once

#include "geometry/material/QXMaterial.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRenderStates.h"

class RQX3dEntity;

/// The material of the render engine.
class RQXMaterial : public QXMaterial
{
public:
    explicit RQXMaterial(QXEngineContext* context, const char* name = nullptr);
    // Defined in the source file, where QXShaderData is complete; here it is only declared, and
    // unique_ptr can't delete an incomplete type.
    ~RQXMaterial() override;

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t saveFlags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t saveFlags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void AfterLoad() override;
    void BeforeDestroy() override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& from, QXDependencyContext& walk) override;

    float GetPower() const override { return colors.power; }
    void SetPower(float power) override;
    const JxColor& GetAmbient() const override { return colors.ambient; }
    // Set takes its value by copy, so a colour of this same material may be passed in.
    void SetAmbient(const JxColor& color) override { Set(colors.ambient, color); }
    const JxColor& GetDiffuse() const override { return colors.diffuse; }
    void SetDiffuse(const JxColor& color) override { Set(colors.diffuse, color); }
    // Returns the colour as it was set, even while the power is too low and GetLightingMaterial
    // holds black in its place.
    const JxColor& GetSpecular() const override { return specular; }
    void SetSpecular(const JxColor& color) override;
    const JxColor& GetEmissive() const override { return colors.emissive; }
    void SetEmissive(const JxColor& color) override { Set(colors.emissive, color); }

    // The default index of QXMaterial isn't repeated here, and defaults go by the static type: a
    // call through RQXMaterial has to name the index. The same goes for refresh in GetShaderData.
    QXTexture* GetTexture(int index) const override;
    void SetTexture(int index, QXTexture* texture) override;
    void SetMainTexture(QXTexture* texture) override { Set(textures[0], texture); }
    void SetTextureBlendMode(std::uint32_t mode) override { Set(stage.blendMode, mode); }
    std::uint32_t GetTextureBlendMode() const override { return stage.blendMode; }
    void SetTextureMinFilter(std::uint32_t filter) override { Set(stage.minFilter, filter); }
    std::uint32_t GetTextureMinFilter() const override { return stage.minFilter; }
    void SetTextureMagFilter(std::uint32_t filter) override { Set(stage.magFilter, filter); }
    std::uint32_t GetTextureMagFilter() const override { return stage.magFilter; }
    void SetTextureAddressMode(std::uint32_t mode) override { Set(stage.addressMode, mode); }
    std::uint32_t GetTextureAddressMode() const override { return stage.addressMode; }
    void SetTextureBorderColor(std::uint32_t argb) override { Set(stage.borderColor, argb); }
    std::uint32_t GetTextureBorderColor() const override { return stage.borderColor; }

    void SetSourceBlend(std::uint32_t factor) override { Set(stage.sourceBlend, factor); }
    void SetDestBlend(std::uint32_t factor) override;
    std::uint32_t GetSourceBlend() const override { return stage.sourceBlend; }
    std::uint32_t GetDestBlend() const override { return stage.destBlend; }
    bool IsTwoSided() const override { return Is(TwoSided); }
    void SetTwoSided(bool on) override { Switch(TwoSided, on); }
    bool HasTwoSidedLighting() const override { return Is(TwoSidedLighting); }
    void SetTwoSidedLighting(bool on) override { Switch(TwoSidedLighting, on); }
    bool IsDepthWriteOn() const override { return Is(DepthWrite); }
    void SetDepthWrite(bool on) override { Switch(DepthWrite, on); }
    bool IsAlphaBlendOn() const override { return Is(AlphaBlend); }
    void SetAlphaBlend(bool on) override { Switch(AlphaBlend, on); }
    std::uint32_t GetDepthFunc() const override { return depthFunction; }
    void SetDepthFunc(std::uint32_t function) override { Set(depthFunction, function); }
    bool IsPerspectiveCorrectOn() const override { return Is(PerspectiveCorrect); }
    void SetPerspectiveCorrect(bool on) override { Switch(PerspectiveCorrect, on); }
    void SetFillMode(std::uint32_t mode) override { Set(stage.fillMode, mode); }
    std::uint32_t GetFillMode() const override { return stage.fillMode; }
    void SetShadeMode(std::uint32_t mode) override { Set(stage.shadeMode, mode); }
    std::uint32_t GetShadeMode() const override { return stage.shadeMode; }

    // A parameter called stage, as in the base class, would hide the member of that name.
    bool ApplyToContext(QXRenderContext* renderContext, bool lighting, int stageNumber) override;
    /// Makes the stage generate its texture coordinates (QXTexGenMode) as seen from the referential or, for
    /// null, from the viewpoint.
    std::uint32_t ApplyTexGen(QXRenderContext& renderContext, int mode, RQX3dEntity* referential,
                              int stageNumber);
    /// Lights the texture by a map of normals in front of it.
    std::uint32_t ApplyFloorDot3Lighting(QXRenderContext& renderContext, int stageNumber);
    bool IsTransparent() const override;

    bool IsAlphaTestOn() const override { return Is(AlphaTest); }
    void SetAlphaTest(bool on) override { Switch(AlphaTest, on); }
    std::uint32_t GetAlphaFunc() const override { return alphaFunction; }
    void SetAlphaFunc(std::uint32_t function) override { Set(alphaFunction, function); }
    std::uint8_t GetAlphaRef() const override { return alphaReference; }
    void SetAlphaRef(std::uint8_t reference) override { Set(alphaReference, reference); }

    void SetEffect(int number) override;
    int GetEffect() const override { return effect; }
    QXParameter* GetEffectParameter() const override;

    QXShaderData* GetShaderData(bool refresh) override;
    void SetShader(QXShader* shader) override;
    void SetShaderByName(const char* name) override;
    QXResult SetShaderParamByName(const char* name, const void* value) override;
    QXResult SetShaderParamFrom(const char* name, const QXObject* object) override;
    QXResult GetShaderParamByName(const char* name, void* value) const override;
    QXObject* GetShaderParamObject(const char* name) const override;
    void SetShaderData(std::unique_ptr<QXShaderData> data) override;
    void FreeShaderData(std::unique_ptr<QXShaderData>& data) override;

    /// The colours as the rasterizer gets them.
    const QXLightingMaterial& GetLightingMaterial() const { return colors; }

    /// The context's change counter at the last change.
    std::int32_t GetChangeStamp() const { return changeStamp; }

private:
    // Being private, these two can't be called on an RQXMaterial from outside; a virtual call
    // through the base class still reaches them.
    void EnterScene(QXScene* scene, bool withDependencies) override;
    void ExitScene(QXScene* scene, bool withDependencies) override;

    /// The low byte of the state word in files.
    enum Switches : std::uint8_t
    {
        // Each switch has a bit of its own, so one can change without the others: the initial 0x06
        // becomes 0x0E when AlphaBlend goes on, and 0x0C when DepthWrite then goes off. Saved
        // files hold these values, so an existing one can't be renumbered.
        TwoSided = 0x01,
        DepthWrite = 0x02,
        PerspectiveCorrect = 0x04,
        AlphaBlend = 0x08,
        AlphaTest = 0x10,
        TwoSidedLighting = 0x20,
    };

    /// States of the texture stage and of drawing, in the order of files.
    struct Stage
    {
        std::uint32_t blendMode = QXTextureBlendMode::ModulateAlpha;
        std::uint32_t minFilter = QXFilterMode::LinearMipLinear;
        std::uint32_t magFilter = QXFilterMode::Linear;
        // With One and Zero the drawn colour replaces the one in the target: source times 1 plus
        // target times 0.
        std::uint32_t sourceBlend = QXBlendFactor::One;
        std::uint32_t destBlend = QXBlendFactor::Zero;
        std::uint32_t shadeMode = QXShadeMode::Gouraud;
        std::uint32_t fillMode = QXFillMode::Solid;
        std::uint32_t addressMode = QXAddressMode::Wrap;
        std::uint32_t borderColor = 0;
    };

    // The stamp is renewed even when the value is the same as before. Both arguments have to give
    // the same Value type, so a plain nullptr needs the type spelled out, and an int result for a
    // byte member needs a cast. A member assigned without Set needs a Touch of its own.
    template <class Value>
    void Set(Value& member, Value value)
    {
        member = value;
        Touch();
    }
    void Touch();
    bool Is(Switches bit) const { return (switches & bit) != 0; }
    void Switch(Switches bit, bool on);
    /// Below a certain power the specular colour doesn't count.
    bool Shines() const { return colors.power > 0.05f; }
    // Has to run after each change of power or specular colour; otherwise colors.specular would
    // still be the one for the former pair.
    void UpdateEffectiveSpecular();

    bool ApplyTextures(QXRenderContext& renderContext, QXRasterizerContext& target, int stageNumber);
    std::uint32_t ApplyEffect(QXRenderContext& renderContext, int stageNumber);
    std::uint32_t ApplyEnvironmentBump(QXRenderContext& renderContext);
    std::uint32_t ApplyCombineTextures(QXRenderContext& renderContext, int stageNumber);
    void ApplyBaseTexture(QXRenderContext& renderContext, int stageNumber);
    static void UsePlainCoordinates(QXRasterizerContext& target, int stageNumber, int set);
    void ApplyFiltersAndAddressing(QXRasterizerContext& target, int stageNumber) const;
    void ApplyAlphaTest(QXRasterizerContext& target) const;

    void SaveColorsAndStates(QXChunk& chunk) const;
    void SaveEffect(QXChunk& chunk, const QXSceneFile* file, std::uint32_t saveFlags) const;
    void SaveShader(QXChunk& chunk) const;
    void LoadColorsAndStates(QXChunk& chunk);
    void LoadOldColorsAndStates(QXChunk& chunk, int sectionWords);
    void LoadEffect(QXChunk& chunk, const QXSceneFile* file);
    void LoadShader(QXChunk& chunk, const QXSceneFile* file);
    QXTexture* FetchTexture(QXChunk& chunk) const;
    QXParameter* FetchParameter(QXChunk& chunk) const;

    // Borrowed, and null where a slot is free. DropPendingDeletions clears the slots of textures
    // marked for deletion, so that no pointer to them is left.
    QXTexture* textures[TextureCount] = {};
    QXLightingMaterial colors; ///< its specular colour is black while the power is too low to shine
    JxColor specular{0.5f, 0.5f, 0.5f, 1.0f};
    Stage stage;
    std::uint8_t switches = DepthWrite | PerspectiveCorrect;
    std::uint8_t alphaReference = 0;
    // LessEqual lets a surface drawn a second time at the same depth pass again, which Less would
    // refuse.
    std::uint32_t depthFunction = QXCompareFunction::LessEqual;
    // Always discards no pixel, so turning the alpha test on changes nothing in that respect until
    // another function is set, though IsTransparent answers false at once.
    std::uint32_t alphaFunction = QXCompareFunction::Always;
    // SetEffect keeps this from being negative, and FindEffect relies on that, as it tests only
    // the upper end.
    int effect = 0;
    QXObjectId effectParameter = 0; ///< of the effect; belongs to this material
    // Owns the record but not the parameters in it: resetting this pointer leaves them to the
    // context, while FreeShaderData has both destroyed.
    std::unique_ptr<QXShaderData> shaderData;
    // Stays 0 until the first change, since the constructor doesn't call Touch. CopyFrom doesn't
    // take over the source's stamp.
    std::int32_t changeStamp = 0;
};
