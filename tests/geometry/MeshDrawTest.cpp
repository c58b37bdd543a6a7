/*
 * Draws small generated meshes into a recorder and compares the order, vertices, indexes and
 * states of the recorded draws with what the mesh was told. Meshes from the fixture carry the
 * number of each vertex in its x, so a draw can be read back as a list of corners. Tests change a
 * mesh between two draws to see whether its buffers follow. The recorder is one shared instance:
 * the fixture empties its list before drawing, and its switch for stage blending decides whether
 * channels may share a pass. With a batcher in the view, surfaces can be filed there instead of
 * being drawn. The last two tests need no mesh and check vertex copying and the choice of fog for
 * blend factors.
 */
#include "geometry/material/RQXTexture.h"
#include "geometry/mesh/QXVertexCopyList.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/ScopedBlendFog.h"
#include "render/QXMaterialEffect.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/scene/RenderBatcher.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/ScriptedShader.h"

#include <algorithm>
#include <array>

namespace {

using State = QXRenderStateId;

/// Notes what it is handed.
class RecordingBatcher final : public RenderBatcher
{
public:
    // Whatever the priority, the same group comes back, so tests can look at it afterwards.
    BatchPriorityGroup& GetPriorityGroup(int) override { return group; }
    SameChannelsBatch* FindChannelsBatch(BatchPriorityGroup&, const ChannelSetKey& key, bool) override
    {
        // The key is kept and no batch is ever found, so AddToMaterialBatch has to cope with a
        // null SameChannelsBatch.
        channelSets.push_back(key);
        return nullptr;
    }
    void AddToMaterialBatch(BatchPriorityGroup&, const PrimitiveBatchKey& key, const BatchEntry& entry,
                            SameChannelsBatch*, int pass) override
    {
        entries.push_back({key, entry, pass});
    }
    void AddToChannelBatch(BatchPriorityGroup&, const PrimitiveBatchKey&, const PreparedDraw& draw,
                           int) override
    {
        prepared.push_back(draw);
    }
    void AddQuad(BatchPriorityGroup&, const PrimitiveBatchKey&, const BatchQuad&) override {}

    struct Filed
    {
        PrimitiveBatchKey key;
        BatchEntry entry;
        int pass;
    };
    BatchPriorityGroup group;
    std::vector<ChannelSetKey> channelSets;
    std::vector<Filed> entries;
    std::vector<PreparedDraw> prepared;
};

class MeshDraw : public RenderEngineTest
{
protected:
    MeshDraw() : view(*manager, context) {}

    /// Faces that each have three vertices of their own. The x of a vertex is its index.
    RQXMesh* CreateMesh(int faceCount)
    {
        auto* const mesh = Create<RQXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(3 * faceCount);
        for (int i = 0; i < 3 * faceCount; ++i)
            mesh->SetVertexPosition(i, {static_cast<float>(i), 0.0f, 0.0f});
        mesh->SetFaceCount(faceCount);
        // Face n takes the vertices 3n to 3n + 2 and shares none of them, so a corner names its
        // face too: 7 belongs to face 2.
        for (int i = 0; i < faceCount; ++i)
            mesh->SetFaceVertexIndices(i, 3 * i, 3 * i + 1, 3 * i + 2);
        return mesh;
    }

    /// A material that is known by its red.
    QXMaterial* CreateMaterial(float red)
    {
        auto* const material = Create<QXMaterial>(QXClassIds::Material);
        material->SetDiffuse({red, 0.0f, 0.0f, 1.0f});
        return material;
    }
    QXMaterial* CreateTexturedMaterial()
    {
        auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
        texture->Create(4, 4, 32, 0);
        QXMaterial* const material = CreateMaterial(1.0f);
        material->SetMainTexture(texture);
        return material;
    }

    // Returns the recorder's own list and not a copy. A reference that a test keeps therefore
    // shows the latest draw after each further call, while references to single draws end with the
    // next call, which clears the list.
    const std::vector<RecordedDraw>& Draw(RQXMesh& mesh, RQX3dEntity* entity = nullptr)
    {
        view.currentEntity = entity;
        RasterizerRecorder::Instance().draws.clear();
        mesh.Draw(&view, entity);
        return RasterizerRecorder::Instance().draws;
    }

    /// The x of all corners in the order in which they are drawn.
    static std::vector<int> CornersOf(const RecordedDraw& draw)
    {
        std::vector<int> corners;
        // Goes through the indexes, so the result doesn't depend on how the vertices were gathered
        // or reordered in the buffer.
        for (const std::uint16_t index : draw.indexes)
            corners.push_back(static_cast<int>(draw.vertices[index].position.x));
        return corners;
    }

    // Lives as long as the test, so buffers that a mesh makes for this view are there for later
    // draws.
    FakeRenderContext view;
};

// Faces 0 and 2 get blended materials, face 1 an opaque one and face 3 none. Sorting for the draw
// must not change which material each face reports.
TEST_F(MeshDraw, BlendedMaterialsComeLastAndFacesKeepTheirs)
{
    RQXMesh& mesh = *CreateMesh(4);
    std::array<QXMaterial*, 3> materials{};
    for (int i = 0; i < 3; ++i) {
        materials[i] = CreateMaterial(static_cast<float>(i));
        mesh.SetFaceMaterial(i, materials[i]);
    }
    for (const int i : {0, 2}) {
        materials[i]->SetAlphaBlend(true);
        materials[i]->SetSourceBlend(QXBlendFactor::SourceAlpha);
        materials[i]->SetDestBlend(QXBlendFactor::InverseSourceAlpha);
    }
    materials[2]->SetTwoSided(true);

    // The face without material, the opaque one, and the two-sided one from behind before its front.
    const std::vector<RecordedDraw>& draws = Draw(mesh);
    // By corners these are the faces 3, 1, 0, 2 and 2 again.
    const std::vector<std::vector<int>> expected{{9, 10, 11}, {3, 4, 5}, {0, 1, 2}, {6, 7, 8}, {6, 7, 8}};
    ASSERT_EQ(draws.size(), expected.size());
    for (std::size_t i = 0; i < expected.size(); ++i)
        EXPECT_EQ(CornersOf(draws[i]), expected[i]);
    EXPECT_EQ(draws[1].material.diffuse.r, 1.0f);
    EXPECT_EQ(draws[2].State(State::AlphaBlend), 1u);
    // Culling the clockwise side first leaves the back of face 2, and the opposite mode then adds
    // its front over it.
    EXPECT_EQ(draws[3].State(State::CullMode), +QXCullMode::Clockwise);
    EXPECT_EQ(draws[4].State(State::CullMode), +QXCullMode::CounterClockwise);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(mesh.GetFaceMaterial(i), materials[i]);

    // A material that changes later on.
    materials[1]->SetAlphaBlend(true);
    materials[1]->SetSourceBlend(QXBlendFactor::SourceAlpha);
    materials[1]->SetDestBlend(QXBlendFactor::InverseSourceAlpha);
    materials[0]->SetAlphaBlend(false);
    // The materials 0 and 1 have changed places: face 0 is opaque now and comes second, right
    // after the face without material.
    EXPECT_EQ(CornersOf(Draw(mesh)[1]), expected[2]);
}

// Each change is followed by a draw of its own, so a buffer that was filled by an earlier draw and
// not renewed would show the old value.
TEST_F(MeshDraw, BuffersFollowEveryChange)
{
    RQXMesh& mesh = *CreateMesh(2);
    mesh.SetLitMode(QXLitMode::Prelit);
    // Returns the vertex by value, because the next call clears the list it came from.
    const auto vertex = [&](std::size_t index) { return Draw(mesh).at(0).vertices.at(index); };
    EXPECT_EQ(vertex(1).position.x, 1.0f);
    mesh.SetVertexPosition(1, {7.0f, 0.0f, 0.0f});
    EXPECT_EQ(vertex(1).position.x, 7.0f);
    mesh.SetVertexColor(1, 0x11223344);
    mesh.SetVertexSpecularColor(1, 0x55667788);
    EXPECT_EQ(vertex(1).diffuse, 0x11223344u);
    EXPECT_EQ(vertex(1).specular, 0x55667788u);
    mesh.SetVertexUV(1, 0.25f, 0.5f, QXMesh::BaseChannel);
    EXPECT_EQ(vertex(1).coordinates[0], (JxVec2{0.25f, 0.5f}));
    mesh.SetLitMode(QXLitMode::Lit);
    mesh.SetVertexNormal(1, {0.0f, 0.0f, 1.0f});
    EXPECT_EQ(vertex(1).normal, (JxVec3{0.0f, 0.0f, 1.0f}));

    // The second face now uses 0, 2 and 4, so corner 5 must have left the indexes while 4 is still
    // in them.
    mesh.SetFaceVertexIndices(1, 0, 2, 4);
    std::vector<int> corners = CornersOf(Draw(mesh)[0]);
    EXPECT_TRUE(std::find(corners.begin(), corners.end(), 4) != corners.end());
    EXPECT_TRUE(std::find(corners.begin(), corners.end(), 5) == corners.end());
    mesh.SetVertexCount(3);
    EXPECT_EQ(Draw(mesh).at(0).vertices.size(), 3u) << "the second face names a vertex that is gone";

    // Another view has buffers of its own, and may end.
    {
        FakeRenderContext other(*manager, context);
        mesh.Draw(&other, nullptr);
    }
    EXPECT_EQ(vertex(1).position.x, 7.0f);
}

// A mesh is given dynamic buffers when it changes often in relation to its draws, and loses them
// when it calms down. The second round continues with the same mesh, so it also tests the way
// back.
TEST_F(MeshDraw, MeshesThatChangeOftenGetDynamicBuffers)
{
    RQXMesh& mesh = *CreateMesh(1);
    for (const bool isLively : {true, false}) {
        // The choice is made at the draw after 21 others.
        for (int i = 0; i < 22; ++i) {
            // The lively round reports 16 changes in 22 draws: ten at the start, then one in every
            // second turn. The other one reports 11 in 28 draws, since every fourth turn draws
            // twice.
            if (i % 2 == 0 || (isLively && i < 10))
                mesh.PositionsChanged();
            if (!isLively && i % 4 == 0)
                mesh.Draw(&view, nullptr);
            mesh.Draw(&view, nullptr);
        }
        EXPECT_EQ(mesh.HasMeshFlag(QXMeshFlags::DynamicBuffers), isLively);
        // The contents must be complete after the buffers have changed their kind.
        EXPECT_EQ(Draw(mesh).at(0).vertices.at(2).position.x, 2.0f);
    }
}

// A channel that covers the whole mesh is expected as the second texture stage of the one draw.
// Otherwise it becomes a second draw, which multiplies the colours that are already there.
TEST_F(MeshDraw, ChannelsAreStagesOfThePassOrPassesOfTheirOwn)
{
    RQXMesh& mesh = *CreateMesh(2);
    mesh.SetMeshMaterial(CreateMaterial(0.5f));
    QXMaterial* const lightMap = CreateTexturedMaterial();
    const int channel = mesh.AddChannel(lightMap, false);
    mesh.SetVertexUV(1, 0.25f, 0.5f, channel);
    const JxVec2 coordinates{0.25f, 0.5f};

    const std::vector<RecordedDraw>* draws = &Draw(mesh);
    ASSERT_EQ(draws->size(), 1u);
    EXPECT_NE(draws->at(0).textures[1], 0);
    EXPECT_EQ(draws->at(0).vertices[1].coordinates[1], coordinates);
    mesh.SetVertexUV(1, 0.5f, 0.5f, channel);
    EXPECT_EQ(Draw(mesh)[0].vertices[1].coordinates[1], (JxVec2{0.5f, 0.5f}));
    // Goes back to the first value, since expectPass compares with these coordinates.
    mesh.SetVertexUV(1, 0.25f, 0.5f, channel);

    // Once the rasterizer refuses, or the channel doesn't lie over everything.
    const auto expectPass = [&](const std::vector<int>& corners) {
        // Fog is switched on with a colour that is neither white nor black, so it shows both that
        // the pass replaces the colour and that it puts it back.
        view.rasterizerContext->WriteRenderState(State::Fog, 1);
        view.rasterizerContext->WriteRenderState(State::FogColor, 0x123456);
        draws = &Draw(mesh);
        ASSERT_EQ(draws->size(), 2u);
        EXPECT_EQ(draws->at(0).textures[1], 0);
        const RecordedDraw& pass = draws->at(1);
        EXPECT_EQ(CornersOf(pass), corners);
        EXPECT_EQ(pass.vertices[1].coordinates[0], coordinates);
        EXPECT_NE(pass.textures[0], 0);
        EXPECT_EQ(pass.State(State::AlphaBlend), 1u);
        EXPECT_EQ(pass.State(State::SourceBlend), +QXBlendFactor::Zero);
        // Zero and SourceColor multiply what is below by the source. Fog of pure white multiplies
        // by one where it is dense, so only the first draw is fogged.
        EXPECT_EQ(pass.State(State::DestBlend), +QXBlendFactor::SourceColor);
        EXPECT_EQ(pass.State(State::DepthWrite), 0u);
        EXPECT_EQ(pass.State(State::FogColor), 0xFFFFFFFFu) << "fog must not darken twice";
        std::uint32_t fogColor = 0;
        view.rasterizerContext->ReadRenderState(State::FogColor, fogColor);
        EXPECT_EQ(fogColor, 0x123456u);
        // The blending belongs to the pass and must not stay behind in the material, which others
        // may use.
        EXPECT_FALSE(lightMap->IsAlphaBlendOn());
    };
    RasterizerRecorder::Instance().acceptsStageBlend = false;
    // The recorder's answer changes outside the mesh, so the mesh is touched before the draw that
    // has to respect it.
    mesh.Touch();
    expectPass({0, 1, 2, 3, 4, 5});
    // With stages allowed again, only the limited faces of the channel can be the reason for a
    // second draw.
    RasterizerRecorder::Instance().acceptsStageBlend = true;
    const std::uint32_t firstFace[] = {0, 1, 2};
    mesh.SetChannelFaces(channel, 3, firstFace);
    expectPass({0, 1, 2});
    mesh.SetVertexPosition(2, {8.0f, 0.0f, 0.0f});
    // The vertex moved after the pass had its buffers, so its last corner must now read 8 and not
    // 2.
    expectPass({0, 1, 8});

    mesh.ActivateChannel(channel, false);
    EXPECT_EQ(Draw(mesh).size(), 1u);
    // This change falls in a time when the channel isn't drawn. It must not be lost: the pass
    // shows 9 once the channel is active again.
    mesh.SetVertexPosition(2, {9.0f, 0.0f, 0.0f});
    EXPECT_EQ(Draw(mesh).size(), 1u);
    mesh.ActivateChannel(channel, true);
    expectPass({0, 1, 9});
}

// Adds three channels of each data type from Float4 down to Float1, twelve in all, and draws them
// once with stages allowed and once without.
TEST_F(MeshDraw, ChannelsOfAnyDataTypeFitTheirBuffers)
{
    for (const bool asStage : {true, false}) {
        RQXMesh& mesh = *CreateMesh(1);
        mesh.SetMeshFlags(mesh.GetMeshFlags() | QXMeshFlags::KeepsTangents);
        RasterizerRecorder::Instance().acceptsStageBlend = asStage;
        for (int type = QXChannelDataType::Float4; type >= QXChannelDataType::Float1; --type)
            for (int i = 0; i < 3; ++i) {
                const int channel = mesh.AddChannelEx(CreateTexturedMaterial(), false, type);
                // Four values are handed over whatever the type. Only the first one is compared
                // later, as it is the one that even a Float1 channel holds.
                const float values[] = {0.5f, 0.75f, 1.0f, 2.0f};
                for (int vertex = 0; vertex < 3; ++vertex)
                    mesh.SetChannelVertexData(vertex, channel, values);
            }
        const std::vector<RecordedDraw>& draws = Draw(mesh);
        // Without stages there is one draw for the mesh and one for each channel, 1 + 12 = 13.
        // With them, five draws are saved.
        EXPECT_EQ(draws.size(), asStage ? 8u : 13u);
        EXPECT_EQ(draws.back().vertices.at(2).position.x, 2.0f);
        EXPECT_EQ(draws.back().vertices.at(2).coordinates[0].x, 0.5f);
        // The same type with the texture coordinates of the vertices.
        mesh.SetChannelFlags(0, QXChannelFlags::Active | QXChannelFlags::BaseUVs);
        // Taking the coordinates from the vertices changes where channel 0 gets its data but not
        // how many draws there are.
        EXPECT_EQ(Draw(mesh).size(), asStage ? 8u : 13u);
    }
}

// Callers may read the flags, change the mesh and write the old flags back. If the note that
// something changed lived only in those flags, it would be wiped out and the old buffers would be
// drawn.
TEST_F(MeshDraw, FlagsThatCallersPutBackHideNoChange)
{
    RQXMesh& mesh = *CreateMesh(2);
    const int channel = mesh.AddChannel(CreateMaterial(1.0f), true);
    const std::uint32_t own[] = {3, 4, 5};
    mesh.SetChannelFaces(channel, 3, own);
    Draw(mesh);
    // Read after a draw, when the buffers are up to date, so these flags tell of no pending
    // change.
    const std::uint32_t channelFlags = mesh.GetChannelFlags(channel);
    const std::uint32_t meshFlags = mesh.GetMeshFlags();
    mesh.SetChannelFaces(channel, 0, nullptr);
    // The channel had the second face for itself and now covers the whole mesh again, which is
    // down to its first face.
    mesh.SetChannelFlags(channel, channelFlags & ~QXChannelFlags::OwnFaces);
    mesh.SetFaceCount(1);
    mesh.SetFaceVertexIndices(0, 0, 1, 2);
    mesh.SetMeshFlags(meshFlags);
    const std::vector<RecordedDraw>& draws = Draw(mesh);
    ASSERT_EQ(draws.size(), 2u);
    // A stale channel buffer would begin with vertex 3, so its x would be 3 instead of 0. A draw
    // without indexes begins with its first vertex.
    for (const RecordedDraw& draw : draws)
        EXPECT_EQ(draw.vertices.at(draw.indexes.empty() ? 0 : draw.indexes.at(0)).position.x, 0.0f);
}

TEST_F(MeshDraw, ChannelsGoWithTheLastFace)
{
    RQXMesh& mesh = *CreateMesh(2);
    mesh.AddChannel(CreateMaterial(1.0f), true);
    mesh.SetLineCount(1);
    mesh.SetLine(0, 0, 5);
    // One draw each for the faces, the channel and the line.
    EXPECT_EQ(Draw(mesh).size(), 3u);
    mesh.RemoveDegenerateFaces(); // all vertices stand in a row
    // Both faces have no area and go, so only the ends of the line, once the vertices 0 and 5, are
    // still used.
    EXPECT_EQ(mesh.GetVertexCount(), 2);
    const std::vector<RecordedDraw>& draws = Draw(mesh);
    // A channel has nothing to lie on without faces, so the line is the only draw left.
    ASSERT_EQ(draws.size(), 1u);
    EXPECT_EQ(draws[0].type, QXPrimitiveType::LineList);
}

// A channel must size its buffers by the vertices that remain, even if its flags claim faces of
// its own that were never set.
TEST_F(MeshDraw, ChannelsKnowWhichVerticesAreLeft)
{
    RQXMesh& mesh = *CreateMesh(1);
    mesh.SetVertexCount(1000);
    // Lifts one corner out of the row, so the face has an area and survives the removal below.
    mesh.SetVertexPosition(1, {1.0f, 1.0f, 0.0f});
    const int channel = mesh.AddChannel(CreateMaterial(1.0f), true);
    mesh.RemoveDegenerateFaces(); // and what they don't use
    // As a file may say of triangles that it doesn't have.
    mesh.SetChannelFlags(channel, QXChannelFlags::Active | QXChannelFlags::OwnFaces);
    const std::vector<RecordedDraw>& draws = Draw(mesh);
    ASSERT_EQ(draws.size(), 2u);
    // Of the 1000 vertices only the three of the face are left, and the pass must not count the
    // others.
    EXPECT_EQ(draws[1].vertices.size(), 3u);
}

TEST_F(MeshDraw, LinesAreDrawnWithTheColoursOfTheirVertices)
{
    RQXMesh& mesh = *CreateMesh(1);
    mesh.SetVertexColor(2, 0xFF00FF00);
    mesh.SetLineCount(2);
    mesh.SetLine(0, 0, 2);
    // There are only three vertices, so this line has an end that doesn't exist. The first line
    // must be drawn all the same.
    mesh.SetLine(1, 1, 99);
    const auto expectLines = [&](const RecordedDraw& lines) {
        EXPECT_EQ(lines.type, QXPrimitiveType::LineList);
        // This is the second end of the first line, whether the draw has indexes or lists its
        // vertices in order.
        EXPECT_EQ(lines.vertices.at(lines.indexes.empty() ? 1 : lines.indexes.at(1)).diffuse, 0xFF00FF00u);
        EXPECT_EQ(lines.State(State::Lighting), 0u);
        EXPECT_EQ(lines.textures[0], 0);
    };
    const std::vector<RecordedDraw>& draws = Draw(mesh);
    ASSERT_EQ(draws.size(), 2u);
    expectLines(draws[1]);
    // Without faces the lines become the first and only draw, which the reference from above then
    // shows at place 0.
    mesh.SetFaceCount(0);
    mesh.SetMeshFlags(mesh.GetMeshFlags() | QXMeshFlags::KeepsTangents);
    ASSERT_EQ(Draw(mesh).size(), 1u);
    expectLines(draws[0]);

    // More vertices than 16 bits can count.
    mesh.SetVertexCount(70000);
    mesh.SetVertexPosition(69999, {5.0f, 0.0f, 0.0f});
    mesh.SetVertexColor(69999, 0xFF00FF00);
    mesh.SetLine(0, 0, 69999);
    ASSERT_EQ(Draw(mesh).size(), 1u);
    expectLines(draws[0]);
    // The far vertex stands at place 1 of the draw, so the vertices of the lines were gathered and
    // the indexes stay small although the mesh counts up to 69999.
    EXPECT_EQ(draws[0].vertices.at(1).position.x, 5.0f);

    mesh.SetLineCount(0);
    EXPECT_TRUE(Draw(mesh).empty());
}

// 30000 faces with their own corners make 90000 vertices, too many for one draw with 16-bit
// indexes.
TEST_F(MeshDraw, LargeMeshesAreDrawnInSeveralParts)
{
    RQXMesh& mesh = *CreateMesh(30000);
    std::vector<int> corners;
    const std::vector<RecordedDraw>& draws = Draw(mesh);
    EXPECT_EQ(draws.size(), 2u);
    for (const RecordedDraw& draw : draws) {
        const std::vector<int> part = CornersOf(draw);
        corners.insert(corners.end(), part.begin(), part.end());
    }
    // The parts may come in any order. Sorting makes equal corners neighbours, so 90000 values
    // without equal neighbours mean that each corner is drawn exactly once.
    std::sort(corners.begin(), corners.end());
    ASSERT_EQ(corners.size(), 90000u);
    EXPECT_TRUE(std::adjacent_find(corners.begin(), corners.end()) == corners.end());
}

TEST_F(MeshDraw, StripsReplaceListsThatAreLonger)
{
    RQXMesh& mesh = *CreateMesh(2);
    mesh.SetMeshFlags(mesh.GetMeshFlags() | QXMeshFlags::BuildStrips);
    EXPECT_EQ(Draw(mesh).at(0).type, QXPrimitiveType::TriangleList);
    // The second face now shares the edge between 1 and 2 with the first. A strip needs four
    // indexes for both, a list six. Before this the faces shared nothing, and the list stayed.
    mesh.SetFaceVertexIndices(1, 2, 1, 3);
    const RecordedDraw& draw = Draw(mesh).at(0);
    EXPECT_EQ(draw.type, QXPrimitiveType::TriangleStrip);
    EXPECT_EQ(CornersOf(draw), (std::vector<int>{0, 1, 2, 3}));
}

// Face 0 has a material with red 0.5, face 1 has none and comes first, so the second draw is the
// one whose red is compared. The third draw, where there is one, is the channel.
TEST_F(MeshDraw, ViewsAndEntitiesCanReplaceTheMaterials)
{
    struct Case
    {
        QXMaterialOverrideMode mode;
        std::uint32_t renderFlags;
        float red;            ///< of the present material; below 0 for any
        std::uint32_t blends; ///< whether the surface leaves the colours below it
        std::size_t draws;
    };
    using Mode = QXMaterialOverrideMode;
    RQXMesh& mesh = *CreateMesh(2);
    mesh.SetFaceMaterial(0, CreateMaterial(0.5f));
    // Keeps the channel a pass of its own, so it shows in the number of draws.
    RasterizerRecorder::Instance().acceptsStageBlend = false;
    mesh.AddChannel(CreateTexturedMaterial(), true);
    view.overrideMaterial = CreateMaterial(0.25f);
    RQX3dEntity* const entity = CreateEntity();
    for (const Case& test : {Case{Mode::None, 0, 0.5f, 0, 3}, Case{Mode::Material, 0, 0.25f, 0, 3},
                             Case{Mode::NoMaterial, 0, 0.125f, 0, 2}, Case{Mode::Technique, 0, 0.5f, 0, 2},
                             Case{Mode::None, QX3dRenderFlags::DepthOnly, -1.0f, 1, 3},
                             Case{Mode::None, QX3dRenderFlags::StencilOnly, -1.0f, 1, 2}}) {
        SCOPED_TRACE(static_cast<int>(test.mode) * 10 + static_cast<int>(test.blends));
        view.overrideMode = test.mode;
        entity->SetRenderFlags(QX3dRenderFlags::Shown | test.renderFlags);
        // Leaves a red of 0.125 in the context. The case NoMaterial expects exactly this value,
        // because the mesh then applies no material and the present one stays.
        CreateMaterial(0.125f)->ApplyToContext(&view, true, 0);
        const std::vector<RecordedDraw>& draws = Draw(mesh, entity);
        ASSERT_EQ(draws.size(), test.draws);
        EXPECT_TRUE(test.red < 0.0f || draws[1].material.diffuse.r == test.red);
        EXPECT_EQ(draws[1].State(State::AlphaBlend), test.blends);
    }
}

// Stage 1 holds the second texture of a reflecting material. It must be empty again for the plain
// channel that is drawn after two reflecting surfaces.
TEST_F(MeshDraw, OnlyMaterialsWithReflectionsShowThem)
{
    const auto createReflecting = [&] {
        QXMaterial* const material = CreateTexturedMaterial();
        material->SetTexture(1, material->GetTexture());
        material->SetEffect(QXMaterialEffect::Combine2Textures);
        return material;
    };
    RQXMesh& mesh = *CreateMesh(1);
    mesh.SetMeshMaterial(createReflecting());
    mesh.AddChannel(createReflecting(), true);
    mesh.AddChannel(CreateTexturedMaterial(), true);
    const std::vector<RecordedDraw>& draws = Draw(mesh);
    ASSERT_EQ(draws.size(), 3u);
    for (std::size_t i = 0; i < draws.size(); ++i)
        EXPECT_EQ(draws[i].textures[1] != 0, i < 2) << i;
    // The reflection borrows the coordinates of the first layer.
    mesh.SetVertexUV(1, 0.25f, 0.5f, 0);
    // Drawing again renews the list behind the reference, so the next lines see the new
    // coordinates: in stage 1 for the mesh itself, and in stage 0 for channel 0, which owns them.
    Draw(mesh);
    EXPECT_EQ(draws[0].vertices[1].coordinates[1], (JxVec2{0.25f, 0.5f}));
    EXPECT_EQ(draws[1].vertices[1].coordinates[0], (JxVec2{0.25f, 0.5f}));

    RecordingBatcher batcher;
    view.batcher = &batcher;
    mesh.Draw(&view, CreateEntity(), &batcher.group);
    EXPECT_EQ(batcher.entries.size(), 3u);
    // Stage 1 is taken by the reflection, so the channels are filed as entries of their own and
    // not as a set that shares the draw of the mesh.
    EXPECT_TRUE(batcher.channelSets.empty());
}

// Only face 0 has the shader, which draws it in two passes; face 1 takes the usual way.
TEST_F(MeshDraw, ShadersDrawWhatTheirMaterialsHave)
{
    auto* const shaders = new ScriptedShaderManager(context);
    RQXMesh& mesh = *CreateMesh(2);
    QXMaterial* const material = CreateMaterial(1.0f);
    material->SetShader(&shaders->shader);
    mesh.SetFaceMaterial(0, material);
    EXPECT_EQ(Draw(mesh).size(), 3u) << "the plain face, and two passes";
    EXPECT_EQ(shaders->calls, "[T0B(0)(1)E]");
}

// Draws through an entity with a batcher in the view. Nothing may reach the rasterizer, and no
// stage may keep a trace of the channels.
TEST_F(MeshDraw, BatchesGetEverythingAndDrawNothingYet)
{
    RecordingBatcher batcher;
    view.batcher = &batcher;
    RQXMesh& mesh = *CreateMesh(2);
    mesh.SetUVLooping(QXWrapMode::UVLooping);
    QXMaterial* const material = CreateMaterial(0.5f);
    mesh.SetFaceMaterial(1, material);
    QXMaterial* const lightMap = CreateTexturedMaterial();
    mesh.AddChannel(lightMap, true);
    const int pass = mesh.AddChannel(CreateTexturedMaterial(), true);
    // A channel that adds its colours stays out of the channel set and is filed as an entry with
    // pass 1, while the light map goes into the set.
    mesh.SetChannelSourceBlend(pass, QXBlendFactor::One);
    mesh.SetChannelDestBlend(pass, QXBlendFactor::One);
    mesh.SetLineCount(1);
    RQX3dEntity* const entity = CreateEntity();
    entity->SelectMesh(&mesh);
    entity->ChangeRenderFlags(QX3dRenderFlags::FrustumTested, 0);
    EXPECT_TRUE(entity->Draw(&view, 0));
    EXPECT_TRUE(RasterizerRecorder::Instance().draws.empty());
    const QXStateCache::Entry& blend =
        *view.rasterizerContext->GetStateCache().StageState(1, QXTextureStageState::StageBlend);
    EXPECT_EQ(blend.GetValue(), 0u) << "the next thing that is drawn would show the light map";

    using KeyFlags = PrimitiveBatchKey::Flags;
    // One entry each for the face without material, the face with it and the adding channel.
    ASSERT_EQ(batcher.entries.size(), 3u);
    EXPECT_EQ(batcher.entries[1].key.resolved.material, material);
    EXPECT_EQ(batcher.entries[1].key.flags, KeyFlags::Lit | KeyFlags::WrapMask);
    EXPECT_EQ(batcher.entries[1].entry.entity, entity);
    EXPECT_EQ(batcher.entries[2].key.flags, 0x22000018u);
    EXPECT_EQ(batcher.entries[2].entry.channel, mesh.ChannelAt(pass));
    EXPECT_EQ(batcher.entries[2].pass, 1);
    ASSERT_EQ(batcher.channelSets.size(), 1u);
    EXPECT_EQ(batcher.channelSets[0].count, 1);
    // The set names the material by its id and not by a pointer.
    EXPECT_EQ(batcher.channelSets[0].channels[0].material, lightMap->GetId());
    EXPECT_EQ(batcher.prepared.size(), 1u);

    // A deformed mesh may be shared, so it is drawn as soon as it has its shape.
    QXBlendShapeData shapes;
    shapes.names.PushBack("smile");
    mesh.SetBlendShapes(shapes);
    // Selects the mesh anew, so that the entity takes it up with its blend shapes.
    entity->SelectMesh(nullptr);
    entity->SelectMesh(&mesh);
    entity->ChangeRenderFlags(QX3dRenderFlags::FrustumTested, 0);
    EXPECT_TRUE(entity->Draw(&view, 0));
    // Still the three entries of the first draw: the entity was noted in the group's direct list
    // instead of adding to them.
    EXPECT_EQ(batcher.entries.size(), 3u);
    EXPECT_EQ(batcher.group.directEntities.Count(), 1);
}

TEST(QXVertexCopyList, GathersVerticesAndSwapsOnlyColours)
{
    using Words = std::array<std::uint32_t, 4>;
    // Two vertices of two words each, hence the stride of 8 bytes. The first word is plain data,
    // the second a colour.
    const Words source{0x01020304, 0x11121314, 0x21222324, 0x31323334};
    Words destination{};
    QXVertexCopyList list;
    list.Add({&source[0], 8}, {&destination[0], 8}, 4);
    list.AddColor({&source[1], 8}, {&destination[1], 8});
    list.Run({}, 2, true);
    // Without a list the vertices are copied in order. The swap exchanges the first and third
    // lowest byte of the colours, so 0x11121314 becomes 0x11141312, and leaves plain data alone.
    EXPECT_EQ(destination, (Words{0x01020304, 0x11141312, 0x21222324, 0x31343332}));
    JxArray<std::uint32_t> second;
    second.PushBack(1);
    list.Run(second, 1, false);
    // The list picks source vertex 1 for place 0, this time without the swap. The second vertex
    // isn't written and keeps its colour from the first run.
    EXPECT_EQ(destination, (Words{0x21222324, 0x31323334, 0x21222324, 0x31343332}));
}

TEST(QXClassifyBlendForFog, KeepsFogFromCountingTwice)
{
    using Factor = QXBlendFactor;
    // A second layer must get a fog colour that changes nothing where fog is full: white if it
    // multiplies, black if it adds. Layers that cover by alpha take the usual colour.
    EXPECT_EQ(QXClassifyBlendForFog(Factor::Zero, Factor::SourceColor), QXFogBlending::White);
    EXPECT_EQ(QXClassifyBlendForFog(Factor::One, Factor::One), QXFogBlending::Black);
    EXPECT_EQ(QXClassifyBlendForFog(Factor::SourceAlpha, Factor::InverseSourceAlpha),
              QXFogBlending::UsualColor);
    EXPECT_EQ(QXClassifyBlendForFog(Factor::BothSourceAlpha, Factor::BothInverseSourceAlpha),
              QXFogBlending::UsualColor);
    EXPECT_EQ(QXClassifyBlendForFog(Factor::Zero, Factor::One), QXFogBlending::WithoutFog);
    EXPECT_EQ(QXClassifyBlendForFog(14, 1), QXFogBlending::WithoutFog);
}

} // namespace
