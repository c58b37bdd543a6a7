/*
 * Tests how the export scene finds or creates textures, and how a material description turns into
 * a material with an effect. Image files are written to a temporary folder and read by a fake
 * reader. The description is filled by name, with an effect and its parameters, and CreateMaterial
 * then sets the effect, its textures and its values.
 */
#include "export/GeMaterialDesc.h"

#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXStructParameterView.h"
#include "export/GeExportContext.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "render/QXMaterialEffect.h"
#include "tests/support/FakeImageReader.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/TempFolder.h"

namespace {
class GeMaterialDescTest : public RenderEngineTest
{
protected:
    GeMaterialDescTest() { FakeImageReader::Register(); }

    QXTexture* LoadTexture(const char* fileName, int width)
    {
        // The width tells the tests which file a texture was read from.
        const std::string path =
            folder.Write(fileName, FakeImageReader::File(width, 2, JxPixelFormats::Argb8888, 0xFF102030));
        return scene.GetOrCreateTexture(path.c_str(), nullptr, 0);
    }

    std::string MemberText(QXMaterial* material, const char* name)
    {
        const QXStructParameterView members(material->GetEffectParameter());
        for (int i = 0; i < members.GetMemberCount(); ++i) {
            // The string makes this compare the text; two plain pointers would be compared by
            // address.
            if (members.GetMemberName(i) != std::string(name))
                continue;
            char text[100] = {};
            members.GetMember(i)->FormatValueText(text);
            return text;
        }
        return "no such member";
    }

    TempFolder folder;
    // Members are set up before the constructor's body runs, so the context has to be there from
    // the base class.
    GeExportContext scene{context, false};
    GeMaterialDesc description;
};
} // namespace

TEST_F(GeMaterialDescTest, HasOneTextureForEachImageFile)
{
    QXTexture* wood = LoadTexture("wood.v2.fake", 4);
    // Just the last extension is cut off, so "v2" remains part of the name.
    EXPECT_STREQ(wood->GetName(), "wood.v2");
    EXPECT_EQ(wood->ImageWidth(), 4);
    const std::string path = folder.File("wood.v2.fake");
    EXPECT_EQ(scene.GetOrCreateTexture(path.c_str(), "another name", 0), wood);
    EXPECT_EQ(scene.GetOrCreateTexture(nullptr, "wood.v2", 0), wood);

    // A file that can't be found still gives a texture. It goes by the name passed in, so a search
    // for "missing", after the file, finds nothing.
    QXTexture* missing = scene.GetOrCreateTexture("C:\\maps\\missing.fake", "named", 0);
    EXPECT_STREQ(missing->GetName(), "named");
    EXPECT_EQ(scene.GetOrCreateTexture(nullptr, "missing", 0), nullptr);
    EXPECT_EQ(scene.GetOrCreateTexture("", nullptr, 0), nullptr);
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Texture), 2);
}

TEST_F(GeMaterialDescTest, GivesMaterialsTheirEffect)
{
    std::filesystem::create_directory(folder.path / "other");
    LoadTexture("bumps.fake", 4);
    // Two textures are now called "bumps". Passing the object as the parameter picks the second
    // one, where its name alone would be ambiguous.
    QXTexture* bumps = LoadTexture("other/bumps.fake", 8); // of the same name
    description.effect.effectName = "Environment Bump Map";
    EXPECT_TRUE(description.SetEffectParameter("Bump Texture",
                                               scene.CreateObjectParameter(bumps, QXClassIds::Texture)));
    // A parameter without a texture is refused, and so the second slot of the material stays empty
    // further down.
    EXPECT_FALSE(description.SetEffectParameter("Env. Texture",
                                                scene.CreateObjectParameter(nullptr, QXClassIds::Texture)));
    EXPECT_FALSE(description.SetEffectParameter("Amplitude", nullptr));
    EXPECT_FALSE(description.SetEffectParameter("Amplitude", scene.CreateStringParameter("")));
    EXPECT_TRUE(description.SetEffectParameter("Amplitude", scene.CreateFloatParameter(0.25f)));
    EXPECT_TRUE(description.SetEffectParameter("EnvMap TexGen", scene.CreateStringParameter("Chrome")));

    QXMaterial* material = scene.CreateMaterial(&description, "bumpy", 1);
    EXPECT_EQ(material->GetEffect(), QXMaterialEffect::EnvironmentBumpMap);
    EXPECT_EQ(material->GetTexture(1), bumps);
    EXPECT_EQ(material->GetTexture(2), nullptr);
    EXPECT_EQ(MemberText(material, "Amplitude"), "0.25");
    EXPECT_EQ(MemberText(material, "EnvMap TexGen"), "Chrome");

    // An effect takes as many textures as it has room for.
    description.effect.effectName = "Combine 2 Textures";
    // Here the textures are given by name and looked up when the material is made. Both values are
    // set, but slot 2 stays empty.
    description.effect.SetValue("Texture 1", "bumps");
    description.effect.SetValue("Texture 2", "bumps");
    material = scene.CreateMaterial(&description, "combined", 2);
    EXPECT_STREQ(material->GetTexture(1)->GetName(), "bumps");
    EXPECT_EQ(material->GetTexture(2), nullptr);

    // An unknown effect doesn't stop the material: it is created without one, keeps its other
    // values such as the power and can be found by its key.
    description.effect.effectName = "no such effect";
    description.power = 20.0f;
    material = scene.CreateMaterial(&description, "plain", 3);
    EXPECT_EQ(material->GetEffect(), QXMaterialEffect::None);
    EXPECT_EQ(material->GetPower(), 20.0f);
    EXPECT_EQ(scene.FindMaterial(3), material);
}
