/*
 * Checks how a material is written to and read from chunks, and how it deals with the textures,
 * parameters and shaders that it refers to. Some chunks come from SaveState, others are put
 * together by hand, word by word, to stand for older versions or to hold references of the wrong
 * kind. SectionOf gives the words of one section, so that saved states can be compared as numbers.
 * The remaining tests follow objects through changes of effect, copying and deletion, where a
 * material must neither keep a dead pointer nor take over what belongs to another.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXVariableManager.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "geometry/material/QXShaderData.h"
#include "render/RQXRenderManager.h"
#include "tests/geometry/MaterialTest.h"
#include "tests/support/ChunkSections.h"

namespace {

constexpr std::uint32_t ColorsAndStates = 0x1000;

class RQXMaterialTest : public MaterialTest
{
protected:
    // Loads a chunk into a new material through a scene file that lives only for this call. A
    // failed load is reported without ending the test, and the material is returned all the same.
    RQXMaterial* Load(QXChunk& chunk)
    {
        RQXMaterial* const material = CreateMaterial();
        QXSceneFile file(context);
        EXPECT_EQ(material->LoadState(&chunk, &file), 0);
        return material;
    }

    QXParameter* CreateParameter(const char* name, const QXGuid& type)
    {
        auto* const parameter = Create<QXParameter>(QXClassIds::Parameter, name);
        parameter->ChangeTypeByGuid(type);
        return parameter;
    }
};

} // namespace

TEST_F(RQXMaterialTest, SavesItsColorsAndStatesInNineWords)
{
    RQXMaterial* const material = CreateMaterial();
    EXPECT_EQ(SectionOf(*material->SaveState(nullptr, ColorsAndStates), ColorsAndStates),
              (std::vector<std::uint32_t>{0xFFB2B2B2, 0xFF4C4C4C, 0xFF7F7F7F, 0xFF000000, 0, 0, 0, 0x13212264,
                                          0x00080406}));

    RQXTexture* const texture = CreateTexture();
    // Colours are saved as one word each with alpha in the top byte: 0.2 * 255 = 51 = 0x33,
    // followed by full red, gives 0x33FF0000.
    material->SetDiffuse({1, 0, 0, 0.2f});
    material->SetAmbient({0, 1, 0, 1});
    material->SetSpecular({0, 0, 1, 1});
    material->SetEmissive({1, 1, 1, 1});
    // Saved as the bits of a float, 10.0 being 0x41200000.
    material->SetPower(10.0f);
    material->SetMainTexture(texture);
    material->SetTextureBorderColor(0x11223344);
    material->SetTextureBlendMode(QXTextureBlendMode::Add);
    material->SetTextureMinFilter(QXFilterMode::Anisotropic);
    material->SetTextureMagFilter(QXFilterMode::Nearest);
    material->SetSourceBlend(QXBlendFactor::SourceAlpha);
    material->SetDestBlend(QXBlendFactor::InverseSourceAlpha);
    material->SetShadeMode(QXShadeMode::Flat);
    material->SetFillMode(QXFillMode::Wireframe);
    material->SetTextureAddressMode(QXAddressMode::Clamp);
    // The switches set from here on share the low byte of the last word. All six are the opposite
    // of their defaults, which turns 0x06 into 0x39, so none can be missed.
    material->SetTwoSided(true);
    material->SetTwoSidedLighting(true);
    material->SetDepthWrite(false);
    material->SetPerspectiveCorrect(false);
    material->SetAlphaBlend(true);
    material->SetAlphaTest(true);
    material->SetDepthFunc(QXCompareFunction::Equal);
    material->SetAlphaFunc(QXCompareFunction::Greater);
    // Ends up in the top byte of the last word, 0xAB050339.
    material->SetAlphaRef(0xAB);
    const std::unique_ptr<QXChunk> chunk = material->SaveState(nullptr, WholeState);
    EXPECT_EQ(SectionOf(*chunk, ColorsAndStates),
              (std::vector<std::uint32_t>{0x33FF0000, 0xFF00FF00, 0xFF0000FF, 0xFFFFFFFF, 0x41200000,
                                          texture->GetId(), 0x11223344, 0x32165178, 0xAB050339}));

    // The texture is found again through the id in the chunk, which works because it still lives
    // in the same context. Saving once more must give the same words, so nothing is lost in either
    // direction.
    RQXMaterial* const loaded = Load(*chunk);
    EXPECT_EQ(loaded->GetTexture(0), texture);
    EXPECT_EQ(SectionOf(*loaded->SaveState(nullptr, WholeState), ColorsAndStates),
              SectionOf(*chunk, ColorsAndStates));
}

TEST_F(RQXMaterialTest, ShinesOnlyAboveTheLowestPower)
{
    // What the rasterizer gets is seen through a copy of the colours.
    RQXMaterial* const material = CreateMaterial();
    // The limit lies between 0.05, which doesn't shine yet, and 0.06, which does. The last step
    // goes back to 0 to show that the specular colour is taken away again.
    for (const auto& [power, shines] : {std::pair{0.05f, false}, {0.06f, true}, {0.0f, false}}) {
        material->SetPower(power);
        EXPECT_EQ(material->GetLightingMaterial().specular, shines ? material->GetSpecular() : JxColor());
    }
}

TEST_F(RQXMaterialTest, LoadsEveryOlderVersion)
{
    // One material in the old form and what has to become of it. The first five values go into the
    // chunk, the other three are expected after loading.
    struct Case
    {
        int version;
        std::uint32_t switches;
        float alpha;
        std::uint32_t sourceBlend;
        std::uint32_t destBlend;
        std::uint32_t states; ///< last word of the present form
        std::uint32_t loadedSourceBlend;
        std::uint32_t loadedDestBlend;
    };
    using Blend = QXBlendFactor;
    // The same alpha of 0.5 is read differently by version. In version 3 it turns One and Zero
    // into SourceAlpha and InverseSourceAlpha, and the last word from 0x00080407 into 0x0008040D.
    // In version 4 the factors stay as they are written. An opaque colour leaves them alone in
    // version 3 too.
    for (const Case& test :
         {Case{4, 0x01, 0.5f, Blend::One, Blend::Zero, 0x00080401, Blend::One, Blend::Zero},
          Case{3, 0x01, 1.0f, Blend::One, Blend::Zero, 0x00080407, Blend::One, Blend::Zero},
          Case{3, 0x00, 1.0f, Blend::One, Blend::Zero, 0x00080406, Blend::One, Blend::Zero},
          Case{3, 0x01, 0.5f, Blend::One, Blend::Zero, 0x0008040D, Blend::SourceAlpha,
               Blend::InverseSourceAlpha},
          Case{3, 0x02, 1.0f, Blend::One, Blend::One, 0x00080408, Blend::One, Blend::One}}) {
        const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Material);
        chunk->BeginWriting();
        chunk->SetObjectVersion(test.version);
        chunk->BeginSection(ColorsAndStates);
        // The old form stores each colour as four floats, not as one packed word. The first is the
        // diffuse colour, whose alpha the cases vary.
        const JxColor colors[] = {{0.5f, 0.5f, 0.5f, test.alpha}, {0, 0, 0, 1}, {1, 1, 1, 1}, {0, 0, 0, 1}};
        for (const JxColor& color : colors)
            chunk->PutBlock(sizeof(color), &color);
        chunk->PutFloat(10.0f);
        chunk->PutObject(nullptr);
        chunk->PutDword(test.switches);
        // The order is fixed by the format, as the words have no names: the two blend factors are
        // the fourth and fifth of nine.
        for (const std::uint32_t state : {2u, 6u, 2u, test.sourceBlend, test.destBlend, 3u, 3u, 1u, 0u})
            chunk->PutDword(state);
        chunk->Finish();

        const RQXMaterial* const material = Load(*chunk);
        EXPECT_EQ(material->GetDiffuse(), colors[0]);
        EXPECT_EQ(material->GetShadeMode(), +QXShadeMode::Gouraud);
        EXPECT_EQ(material->GetSourceBlend(), test.loadedSourceBlend);
        EXPECT_EQ(material->GetDestBlend(), test.loadedDestBlend);
        // Saving writes the present form whatever version was loaded, so a single word, the ninth,
        // shows what became of all the old switches.
        const std::uint32_t states = SectionOf(
            *const_cast<RQXMaterial*>(material)->SaveState(nullptr, WholeState), ColorsAndStates)[8];
        EXPECT_EQ(states, test.states);
    }
}

TEST_F(RQXMaterialTest, ReferencesToOtherObjectsAreIgnored)
{
    // A group is a valid object but neither a texture nor a parameter, so it is put wherever the
    // chunk expects one of those.
    QXObject* const stranger = context->CreateObject(QXClassIds::Group, "stranger");
    RQXTexture* const texture = CreateTexture();
    const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Material);
    chunk->BeginWriting();
    chunk->SetObjectVersion(10);
    chunk->BeginSection(0x2000);
    // These are for the texture slots from 1 on: slot 1 must stay empty while slot 2 still gets
    // its texture, so a wrong object doesn't shift the ones after it.
    for (const QXObject* object : {stranger, static_cast<QXObject*>(texture), stranger})
        chunk->PutObject(object);
    chunk->BeginSection(0x10000);
    chunk->PutObject(stranger);
    // The effect number is kept although the parameter before it is refused.
    chunk->PutInt(60);
    chunk->BeginSection(0x20000);
    chunk->PutText("chrome");
    chunk->PutText("fast");
    chunk->PutInt(1);
    chunk->PutInt(1);
    // Announces the two objects that follow. Only the second is a parameter, so the list ends up
    // with one entry.
    chunk->PutInt(2);
    chunk->PutObject(stranger);
    chunk->PutObject(CreateParameter("amount", QXParameterTypes::Float));
    chunk->Finish();

    RQXMaterial* const material = Load(*chunk);
    EXPECT_EQ(material->GetTexture(1), nullptr);
    EXPECT_EQ(material->GetTexture(2), texture);
    EXPECT_EQ(material->GetEffect(), 60);
    EXPECT_EQ(material->GetEffectParameter(), nullptr);

    // There is no such shader, and the names are kept.
    const QXShaderData* const data = material->GetShaderData(true);
    ASSERT_NE(data, nullptr);
    EXPECT_EQ(data->technique, -1);
    EXPECT_EQ(data->techniqueName, "fast");
    EXPECT_EQ(data->parameters.Count(), 1);
    const float value = 2.5f;
    // Goes through the parameter that was loaded, so a value written by name can be read back by
    // the same name. An unknown name gives an error, and so does a material without shader data.
    EXPECT_EQ(material->SetShaderParamByName("amount", &value), 0);
    float read = 0;
    EXPECT_EQ(material->GetShaderParamByName("amount", &read), 0);
    EXPECT_EQ(read, value);
    EXPECT_NE(material->SetShaderParamByName("missing", &value), 0);
    EXPECT_NE(CreateMaterial()->SetShaderParamByName("amount", &value), 0);
}

TEST_F(RQXMaterialTest, EffectsHaveTheParameterThatTheyDescribe)
{
    auto* const manager = new RQXRenderManager(context);
    QXMaterialEffectInfo info;
    info.parameterType = QXParameterTypes::Integer;
    info.parameterDescription = "Mode";
    info.parameterDefault = "3";
    const int mode = manager->AddEffect(info);
    // The same info is filled in again for the second effect. The first must not change with it,
    // which the name "Mode" shows further down.
    info.parameterType = QXParameterTypes::Float;
    info.parameterDescription = "Scale";
    info.parameterDefault = "2.5";
    const int scaling = manager->AddEffect(info);

    RQXMaterial* const material = CreateMaterial();
    material->SetEffect(mode);
    // Choosing an effect creates the parameter and fills it from the description: its name, its
    // type and the default, given as text and converted to 3.
    QXParameter* const parameter = material->GetEffectParameter();
    ASSERT_NE(parameter, nullptr);
    EXPECT_STREQ(parameter->GetName(), "Mode");
    EXPECT_EQ(parameter->GetTypeGuid(), QXParameterTypes::Integer);
    int choice = 0;
    parameter->CopyValueOut(&choice);
    EXPECT_EQ(choice, 3);

    material->SetEffect(scaling);
    // Going from one effect to another keeps the parameter object and changes its name, type and
    // value, so pointers to it stay good.
    EXPECT_EQ(material->GetEffectParameter(), parameter);
    EXPECT_STREQ(parameter->GetName(), "Scale");
    float scale = 0;
    parameter->CopyValueOut(&scale);
    EXPECT_EQ(scale, 2.5f);

    // Saved while the scaling effect is chosen. The state is used again below, after the parameter
    // it names has been destroyed.
    const std::unique_ptr<QXChunk> chunk = material->SaveState(nullptr, WholeState);
    EXPECT_EQ(SectionOf(*chunk, 0x10000),
              (std::vector<std::uint32_t>{parameter->GetId(), static_cast<std::uint32_t>(scaling)}));
    auto* const copy = static_cast<RQXMaterial*>(context->CopyObject(material));
    // The copy needs a parameter of its own, or changing one material would change the other.
    EXPECT_NE(copy->GetEffectParameter(), parameter);
    EXPECT_EQ(copy->GetEffect(), scaling);

    // A number from a file may name an effect that this engine doesn't have.
    material->SetEffect(63);
    EXPECT_EQ(material->GetEffectParameter(), parameter);
    // The id is taken first, because effect 0 destroys the parameter and the pointer can't be used
    // after that.
    const QXObjectId id = parameter->GetId();
    material->SetEffect(0);
    EXPECT_EQ(material->GetEffectParameter(), nullptr);
    EXPECT_EQ(context->GetObject(id), nullptr);

    // The state still names the parameter, but nobody else's is taken for it.
    QXParameter* const stranger = CreateParameter("Mine", QXParameterTypes::Integer);
    RQXMaterial* const other = CreateMaterial();
    // One material has lost its parameter and the other never had any. Both must make a new one
    // from the same state, and not share it.
    for (RQXMaterial* const restored : {material, other}) {
        EXPECT_EQ(restored->LoadState(chunk.get(), nullptr), 0);
        ASSERT_NE(restored->GetEffectParameter(), nullptr);
        EXPECT_STREQ(restored->GetEffectParameter()->GetName(), "Scale");
    }
    EXPECT_STREQ(stranger->GetName(), "Mine");
    EXPECT_NE(material->GetEffectParameter(), other->GetEffectParameter());
    // The parameter can also be deleted from outside, and the material has to forget it then.
    context->DestroyObject(material->GetEffectParameter());
    EXPECT_EQ(material->GetEffectParameter(), nullptr);
}

TEST_F(RQXMaterialTest, DropsTexturesThatAreDeleted)
{
    RQXMaterial* const material = CreateMaterial();
    RQXTexture* const texture = CreateTexture();
    // One texture stands in three slots, so clearing only the first reference that is found
    // wouldn't be enough.
    material->SetTexture(0, texture);
    material->SetTexture(3, texture);
    material->SetTexture(4, texture);
    EXPECT_TRUE(material->ReferencesObject(texture, QXClassIds::Texture));
    context->DestroyObject(texture);
    EXPECT_EQ(material->GetTexture(0), nullptr);
    EXPECT_EQ(material->GetTexture(3), nullptr);
    EXPECT_EQ(material->GetTexture(4), nullptr);
}

TEST_F(RQXMaterialTest, BlendingWithWhatIsBehindMakesItTransparent)
{
    RQXMaterial* const material = CreateMaterial();
    // With a factor of Zero nothing of the background is left in the result, so blending alone
    // doesn't make the material transparent. With One it does, until the alpha test is switched on
    // as well.
    material->SetDestBlend(QXBlendFactor::Zero);
    material->SetAlphaBlend(true);
    EXPECT_FALSE(material->IsTransparent());
    material->SetDestBlend(QXBlendFactor::One);
    EXPECT_TRUE(material->IsTransparent());
    material->SetAlphaTest(true);
    EXPECT_FALSE(material->IsTransparent());
}

TEST_F(RQXMaterialTest, SettingsKeepShaderTexturesOutOfFiles)
{
    std::int32_t setting = 0;
    QXVariableManager* const variables = context->GetVariableManager();
    // The variable is tied to a local integer, so it has to be unregistered before the test
    // returns. The checks in between are all of the kind that carries on after a failure, so the
    // end is reached.
    variables->RegisterIntVariable("Shader/When Saving a ZKO", &setting, 0, 0, "");
    RQXTexture* const main = CreateTexture("main");
    RQXTexture* const shaded = CreateTexture("shaded");
    auto data = std::make_unique<QXShaderData>();
    data->parameters.PushBack(CreateParameter("map", QXGetClassParameterGuid(QXClassIds::Texture)));
    RQXMaterial* const material = CreateMaterial();
    material->SetMainTexture(main);
    // The material takes over the shader data, and the local pointer is empty from here on.
    material->SetShaderData(std::move(data));
    EXPECT_EQ(material->SetShaderParamFrom("map", shaded), 0);
    EXPECT_EQ(material->GetShaderParamObject("map"), shaded);

    for (const int value : {0, 1, 2}) {
        variables->SetIntValue("Shader/When Saving a ZKO", value);
        const std::unique_ptr<QXSceneFile> file = context->CreateSceneFile();
        file->AddObject(material, WholeState);
        EXPECT_GE(file->FindFileIndex(main->GetId()), 0);
        // Only the value 2 keeps the shader's texture out of the file. The main texture and the
        // parameter itself are saved with every setting, and an index below 0 means that the
        // object isn't in the file.
        EXPECT_EQ(file->FindFileIndex(shaded->GetId()) >= 0, value != 2) << value;
        EXPECT_GE(file->FindFileIndex(material->GetShaderData(false)->parameters[0]->GetId()), 0);
    }
    variables->UnregisterVariable("Shader/When Saving a ZKO");
}
