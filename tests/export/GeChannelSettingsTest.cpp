/*
 * Reads small text files of channel settings into a scene with one mesh, and checks the number of
 * lines that took effect as well as the blend factors and flags the channel ends up with.
 */
#include "entities/RenderClasses.h"
#include "export/GeExportContext.h"
#include "export/GeMaterialDesc.h"
#include "geometry/mesh/QXMesh.h"
#include "tests/support/EngineTest.h"
#include "tests/support/TempFolder.h"

TEST_F(EngineTest, ChannelSettingsReachTheNamedChannels)
{
    RQXRegisterRenderClasses();
    MakeContext();
    GeExportContext scene(context, true);
    const GeMaterialDesc description;
    scene.CreateMaterial(&description, "Old wood", 3); // of another mesh
    QXMaterial* material = scene.CreateMaterial(&description, "Old wood", 1);
    scene.CreateMaterial(&description, "Stone", 2);
    QXMesh* mesh = scene.CreateMesh(nullptr, "Box_Mesh", 1, false);
    // Only this material becomes a channel. Stone exists in the scene but not on the mesh, so a
    // line that asks for it must fail.
    const int channel = mesh->AddChannel(material, false);

    const TempFolder folder;
    const auto read = [&](const std::string& text) {
        return scene.ReadChannelSettings(folder.Write("channels.txt", text).c_str());
    };
    // The last word ends with the line, on any system.
    EXPECT_EQ(read("SetChannel Box_Mesh \"Old wood\" TRUE False srcalpha InvSrcAlpha\r\n"), 1);
    EXPECT_EQ(mesh->GetChannelSourceBlend(channel), QXBlendFactor::SourceAlpha);
    EXPECT_EQ(mesh->GetChannelDestBlend(channel), QXBlendFactor::InverseSourceAlpha);
    EXPECT_TRUE(mesh->IsChannelActive(channel));
    EXPECT_FALSE(mesh->IsChannelLit(channel));

    // Bad lines keep nothing from the good ones around them.
    EXPECT_EQ(
        read("\nsetchannel Box_Mesh\nclear a b c d e f\nsetchannel Ball_Mesh Stone true true one one\n" +
             std::string(400, 'x') + "\nsetchannel Box_Mesh Stone true true one one\n" +
             "setchannel Box_Mesh \"Old wood\" false true sometimes zero"),
        1);
    // An unknown blend word gives One. It cannot be left over from the first text, which had set
    // SourceAlpha.
    EXPECT_EQ(mesh->GetChannelSourceBlend(channel), QXBlendFactor::One);
    EXPECT_EQ(mesh->GetChannelDestBlend(channel), QXBlendFactor::Zero);
    EXPECT_FALSE(mesh->IsChannelActive(channel));
    // A file that cannot be opened gives -1, which callers can tell from 0 for a file without any
    // usable line.
    EXPECT_EQ(scene.ReadChannelSettings(folder.File("nothing.txt").c_str()), -1);
}
