/*
 * Saves meshes into chunks and loads them again. Some tests compare the saved words one by one,
 * others compare a loaded mesh with its source or save it a second time and compare the sections.
 * A helper builds a mesh that fills the sections, and a writer lays out two triangles as older
 * object versions did. The last test overwrites words of such states at random and uses whatever
 * mesh comes out. Primitives are made on demand, so tests that want them saved call
 * GetMaterialCount first.
 */
#include "Sources/files/QXChunk.h"
#include "geometry/material/RQXMaterial.h"
#include "geometry/mesh/MeshSections.h"
#include "tests/geometry/MeshTest.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <array>
#include <bit>
#include <cstring>
#include <functional>
#include <random>
#include <vector>

using Sections = MeshSections;
using Words = std::vector<std::uint32_t>;

namespace {

constexpr std::uint32_t WholeState = Sections::Any;
// Sections are compared as words, so a coordinate of 1 shows up as the bit pattern of the float.
constexpr std::uint32_t One = std::bit_cast<std::uint32_t>(1.0f);

class MeshChunkTest : public MeshTest
{
protected:
    // The mesh comes back even if the result isn't the expected one, so a caller can go on to look
    // at what was loaded.
    QXMesh* Load(QXChunk& chunk, QXResult result = 0)
    {
        QXMesh* const mesh = CreateMesh();
        EXPECT_EQ(mesh->LoadState(&chunk, nullptr), result);
        return mesh;
    }

    /// The same state as the chunk's, but for what the flags say of the past.
    void ExpectSameState(QXChunk& chunk, QXMesh& mesh)
    {
        // A section that is absent reads as an empty list. One that got lost in loading, or that
        // only the second save wrote, therefore shows up as a difference.
        const std::unique_ptr<QXChunk> other = mesh.SaveState(nullptr, WholeState);
        for (std::uint32_t tag :
             {Sections::Channels, Sections::Faces, Sections::WideFaces, Sections::Vertices, Sections::Lines,
              Sections::WideLines, Sections::Weights, Sections::Groups, Sections::ChannelData,
              Sections::Primitives, Sections::WidePrimitives, Sections::Progressive, Sections::BlendShapes})
            EXPECT_EQ(SectionOf(chunk, tag), SectionOf(*other, tag)) << std::hex << tag;
    }

    /// A mesh that needs every section.
    QXMesh* CreateRichMesh(int columns, int rows)
    {
        QXMesh* const mesh = CreateWaves(columns, rows);
        QXMaterial* const material = CreateMaterial();
        // Two faces of three stay without a material, so that the state has to hold both kinds.
        for (int face = 0; face < mesh->GetFaceCount(); face += 3)
            mesh->SetFaceMaterial(face, material);
        for (int i = 0; i < mesh->GetVertexCount(); ++i) {
            mesh->SetVertexNormal(i, {0, 1, 0});
            mesh->SetVertexColor(i, static_cast<std::uint32_t>(i));
        }
        mesh->SetLineCount(3);
        // Three lines in a strip join four vertices, here the last four, so the lines hold the
        // highest indexes of the mesh.
        mesh->MakeLineStrip(0, 3, mesh->GetVertexCount() - 4);
        mesh->AddChannel(material, true);
        const int second = mesh->AddChannel(CreateMaterial(), true);
        mesh->SetChannelMaterial(second, material); // two channels of one material
        mesh->SetVertexUV(1, 6, 7, second);
        // Counts through the types from one to four floats, which needs their values to follow
        // each other. The array is long enough for the largest; smaller types use its beginning.
        for (int type = QXChannelDataType::Float1; type <= QXChannelDataType::Float4; ++type) {
            const float values[] = {1, 2, 3, 4};
            mesh->SetChannelVertexData(mesh->GetVertexCount() - 1, mesh->AddChannelEx(nullptr, true, type),
                                       values);
        }
        mesh->SetVertexWeightCount(mesh->GetVertexCount());
        mesh->SetVertexWeight(2, 0.5f);
        QXBlendShapeData shapes;
        shapes.names.PushBack("smile");
        // An empty name and, at index 0, a target without deltas: both have to keep their place,
        // since names and targets belong together by position.
        shapes.names.PushBack("");
        shapes.targets.Resize(2);
        shapes.targets[1].weightIndex = 1;
        shapes.targets[1].deltas.PushBack({2, {0, 0, 8}, {1, 0, 0}});
        shapes.baseVertices.PushBack({2, {1, 2, 3}, {0, 1, 0}});
        mesh->SetBlendShapes(shapes);
        mesh->GetMaterialCount(); // makes the primitives
        return mesh;
    }

    /// The state of such a mesh, with levels of detail in which each vertex stands in for the next one.
    std::unique_ptr<QXChunk> SaveRichMesh(int columns, int rows)
    {
        // The levels are written by hand into a chunk of their own and then appended. The word for
        // vertex i stands at place 3 + i and holds i - 1, so vertex 7 collapses into vertex 6. The
        // first word is the number of vertices to render; 20 fits even the smallest mesh built
        // here, which has 5 * 4 vertices.
        QXMesh* const mesh = CreateRichMesh(columns, rows);
        std::unique_ptr<QXChunk> chunk = mesh->SaveState(nullptr, WholeState);
        const std::unique_ptr<QXChunk> levels = QXNewChunk(QXClassIds::Mesh);
        // Both chunks must state the same version, as the appended section is read as part of the
        // first.
        levels->SetObjectVersion(chunk->ObjectVersion());
        levels->BeginSection(Sections::Progressive);
        for (int word : {20, 1, 5, 0})
            levels->PutInt(word);
        for (int i = 1; i < mesh->GetVertexCount(); ++i)
            levels->PutInt(i - 1);
        levels->Finish();
        chunk->AppendChunk(*levels);
        return chunk;
    }
};

} // namespace

TEST_F(MeshChunkTest, ATriangleIsSavedWordForWord)
{
    QXMesh* const mesh = CreateMesh();
    QXMaterial* const material = CreateMaterial();
    mesh->SetVertexCount(3);
    mesh->SetVertexPosition(1, {1, 0, 0});
    mesh->SetVertexPosition(2, {0, 1, 0});
    mesh->SetVertexColor(1, 0xFF112233);
    mesh->SetFaceCount(1);
    mesh->SetFaceVertexIndices(0, 0, 1, 2);
    mesh->SetFaceMaterial(0, material);
    mesh->BuildNormals();
    mesh->GetMaterialCount();
    const std::unique_ptr<QXChunk> chunk = mesh->SaveState(nullptr, WholeState);
    EXPECT_EQ(chunk->OwnerClass(), 32);
    EXPECT_EQ(chunk->ObjectVersion(), 10);

    const std::uint32_t id = material->GetId();
    EXPECT_EQ(SectionOf(*chunk, Sections::Groups), (Words{2, 0, 0, id, 0}));
    // Two 16-bit numbers share a word, the lower half first: 0x10000 is corners 0 and 1, and
    // 0x10002 is corner 2 and group 1, the group of the material.
    EXPECT_EQ(SectionOf(*chunk, Sections::Faces), (Words{1, 0x10000, 0x10002}));
    // One specular colour and one pair of texture coordinates for all, and no normals.
    EXPECT_EQ(SectionOf(*chunk, Sections::Vertices), (Words{3, 0xE, 16, 0, 0, 0, One, 0, 0, 0, One, 0,
                                                            0xFFFFFFFF, 0xFF112233, 0xFFFFFFFF, 0, 0, 0}));
    EXPECT_EQ(SectionOf(*chunk, Sections::Primitives),
              (Words{2,  0, 0, 0,       4, 0, 0, 0, 0, 0, // nothing has no material
                     id, 0, 6, 0x10000, 2, 4, 3, 3, 0, 0, 0}));
    EXPECT_EQ(SectionOf(*chunk, Sections::BlendShapes), (Words{0, 0, 0}));
    for (std::uint32_t absent :
         {Sections::Lines, Sections::Channels, Sections::Weights, Sections::Progressive})
        EXPECT_TRUE(SectionOf(*chunk, absent).empty());

    EXPECT_TRUE(SectionOf(*mesh->SaveState(nullptr, 0), Sections::Groups).empty()) << "nothing asked for it";
}

TEST_F(MeshChunkTest, MissingVerticesDontBecomeOthersWithShortIndexes)
{
    QXMesh* const mesh = CreateMesh();
    mesh->SetVertexCount(3);
    mesh->SetFaceCount(1);
    // The mesh has no vertex 0x10002, but the lower half of that number is 2, which it does have.
    // Cutting the index to 16 bits would make a real triangle of it, so the face is saved with
    // zeros.
    mesh->SetFaceVertexIndices(0, 0, 1, 0x10002);
    EXPECT_EQ(SectionOf(*mesh->SaveState(nullptr, WholeState), Sections::Faces), (Words{1, 0, 0}));
}

TEST_F(MeshChunkTest, EverythingComesBack)
{
    struct Case
    {
        int columns;
        int rows;
        int vertexCount;
        std::uint32_t faces;
        std::uint32_t primitives;
    };
    // A mesh has (columns + 1) * (rows + 1) vertices: 10 * 5 = 50, 217 * 302 = 65534 and 255 * 257
    // = 65535. The last two lie on either side of the count at which faces need wide indexes; the
    // primitives are wide on both sides.
    for (const Case& test : {Case{9, 4, 50, Sections::Faces, Sections::Primitives},
                             Case{216, 301, 65534, Sections::Faces, Sections::WidePrimitives},
                             Case{254, 256, 65535, Sections::WideFaces, Sections::WidePrimitives}}) {
        const std::unique_ptr<QXChunk> chunk = SaveRichMesh(test.columns, test.rows);
        EXPECT_FALSE(SectionOf(*chunk, test.faces).empty());
        EXPECT_FALSE(SectionOf(*chunk, test.primitives).empty());
        QXMesh* const loaded = Load(*chunk);
        EXPECT_EQ(loaded->GetVertexCount(), test.vertexCount);
        EXPECT_EQ(loaded->GetRenderedVertexCount(), 20);
        EXPECT_EQ(loaded->GetCollapsedVertex(7), 6);
        ExpectSameState(*chunk, *loaded);
    }
}

TEST_F(MeshChunkTest, SavingKeepsTheLight)
{
    // Each takes away what BuildNormals had made, for a single vertex among many at least.
    const std::vector<std::function<void(QXMesh&)>> changes = {
        [](QXMesh& mesh) {
            mesh.SetVertexNormal(700, {0, 0, 1});
        },
        [](QXMesh& mesh) {
            mesh.SetVertexPosition(700, {5, 5, 9});
        },
        [](QXMesh& mesh) { mesh.SetFaceVertexIndices(0, 0, 0, 0); },
    };
    // After such a change the stored normals no longer follow from the faces. A state that left
    // them out, to be built again on loading, would light the mesh differently. Each change gets a
    // new mesh, so that one can't hide behind another.
    for (const auto& change : changes) {
        QXMesh* const mesh = CreateWaves(30, 30);
        mesh->BuildNormals();
        change(*mesh);
        const QXMesh* const loaded = Load(*mesh->SaveState(nullptr, WholeState));
        for (int i = 0; i < mesh->GetVertexCount(); ++i) {
            JxVec3 saved, restored;
            mesh->GetVertexNormal(i, saved);
            loaded->GetVertexNormal(i, restored);
            ASSERT_LT(JxLengthVec3(saved - restored), 0.02f) << i;
        }
    }
}

TEST_F(MeshChunkTest, StatesOfEmptyMeshesEmptyThem)
{
    QXMesh* const mesh = CreateMesh();
    // Saved before the mesh gets its contents. Loading it later has to clear what the state
    // doesn't mention, and not merely skip it.
    const std::unique_ptr<QXChunk> empty = mesh->SaveState(nullptr, WholeState);
    mesh->SetVertexCount(3);
    mesh->SetFaceCount(1);
    mesh->SetLineCount(2);
    mesh->SetVertexWeightCount(3);
    EXPECT_EQ(mesh->LoadState(empty.get(), nullptr), 0);
    EXPECT_EQ(mesh->GetVertexCount(), 0);
    EXPECT_EQ(mesh->GetFaceCount(), 0);
    EXPECT_EQ(mesh->GetLineCount(), 0);
    EXPECT_EQ(mesh->GetVertexWeightCount(), 0);
}

TEST_F(MeshChunkTest, ASceneFileHoldsTheMaterials)
{
    QXMesh* const mesh = CreateWaves(1, 1);
    mesh->SetFaceMaterial(0, CreateMaterial("Stone"));
    mesh->AddChannel(CreateMaterial("Shadow"), true);
    const TempFolder folder;
    const std::string path = folder.File("mesh.zko");
    // Only the mesh is handed over; its materials get into the file because a face and a channel
    // refer to them.
    ASSERT_EQ(SaveObjects(path, {mesh}), 0);

    QXMesh* loaded = nullptr;
    for (QXObject* object : SceneFileReader(path).LoadInto(*context))
        if (object->ClassId() == QXClassIds::Mesh)
            loaded = static_cast<QXMesh*>(object);
    ASSERT_NE(loaded, nullptr);
    ASSERT_NE(loaded->GetFaceMaterial(0), nullptr);
    // The first material still lives in the same context, so this tells a newly loaded one from a
    // mere link to the old.
    EXPECT_NE(loaded->GetFaceMaterial(0), mesh->GetFaceMaterial(0));
    EXPECT_STREQ(loaded->GetFaceMaterial(0)->GetName(), "Stone");
    ASSERT_EQ(loaded->GetChannelCount(), 1);
    EXPECT_STREQ(loaded->GetChannelMaterial(0)->GetName(), "Shadow");
}

TEST_F(MeshChunkTest, MeshesWorkWithoutAContext)
{
    // Declared before the mesh that points to it, so it is destroyed after the mesh.
    RQXMaterial material(nullptr);
    RQXMesh mesh(nullptr);
    mesh.SetVertexCount(3);
    mesh.SetVertexPosition(1, {1, 0, 0});
    mesh.SetVertexPosition(2, {0, 1, 0});
    mesh.SetFaceCount(1);
    mesh.SetFaceVertexIndices(0, 0, 1, 2);
    mesh.SetFaceMaterial(0, &material);
    mesh.AddChannel(&material, true);
    mesh.BuildNormals();
    EXPECT_EQ(mesh.GetMaterialCount(), 1);
    RQXMesh loaded(nullptr);
    EXPECT_EQ(loaded.LoadState(mesh.SaveState(nullptr, WholeState).get(), nullptr), 0);
    // Nobody called BuildNormals on the loaded mesh: loading has to make the face normals. The
    // edges (1, 0, 0) and (0, 1, 0) give the z axis.
    EXPECT_EQ(loaded.GetFaceNormal(0), JxAxisZ);
    EXPECT_EQ(loaded.GetFaceMaterial(0), nullptr) << "nothing knows the material";
}

TEST_F(MeshChunkTest, LosesOnlyWhatNeedsAMissingMaterial)
{
    QXMesh* const mesh = CreateWaves(2, 1);
    QXMaterial* const lost = CreateMaterial();
    QXMaterial* const kept = CreateMaterial();
    mesh->SetFaceMaterial(0, lost);
    mesh->SetFaceMaterial(1, kept);
    mesh->AddChannel(lost, true);
    const int numbers = mesh->AddChannelEx(nullptr, false, QXChannelDataType::Float1);
    mesh->AddChannel(kept, true);
    mesh->SetVertexUV(3, 6, 7, 2);
    const float value = 5;
    mesh->SetChannelVertexData(3, numbers, &value);
    mesh->GetMaterialCount();
    const std::unique_ptr<QXChunk> chunk = mesh->SaveState(nullptr, WholeState);
    // Destroyed only after saving, so the state holds an id for which the context no longer has an
    // object.
    context->DestroyObject(lost);

    QXMesh* const loaded = Load(*chunk);
    EXPECT_EQ(loaded->GetFaceMaterial(0), nullptr);
    EXPECT_EQ(loaded->GetFaceMaterial(1), kept);
    ASSERT_EQ(loaded->GetMaterialCount(), 1);
    int count = 0;
    loaded->GetMaterialFaceList(0, count);
    EXPECT_EQ(count, 1);
    // Channel 0 goes with its material, and the others move down: the numbers from 1 to 0 and the
    // kept material from 2 to 1. Channels without a material are not lost, as they never named
    // one.
    ASSERT_EQ(loaded->GetChannelCount(), 2);
    float read = 0;
    loaded->GetChannelVertexData(3, 0, &read);
    EXPECT_EQ(read, value);
    EXPECT_EQ(loaded->GetUVArray(1)[3], (JxVec2{6, 7}));
}

TEST_F(MeshChunkTest, ChannelFlagsBringTheirColoursAndTakeTheirData)
{
    QXMesh* const mesh = CreateWaves(2, 1);
    const int channel = mesh->AddChannel(CreateMaterial(), true);
    mesh->SetChannelFlags(channel,
                          QXChannelFlags::Active | QXChannelFlags::OwnColors | QXChannelFlags::BaseUVs);
    QXMesh* const loaded = Load(*mesh->SaveState(nullptr, WholeState));
    const QXVertexArray<std::uint32_t> colors = loaded->GetColorArray(0);
    ASSERT_TRUE(colors);
    // Nobody set these colours: the flag alone brings an array filled with white, up to the last
    // of the 3 * 2 vertices.
    EXPECT_EQ(colors[5], 0xFFFFFFFF);
    // The same address, not equal contents: the channel uses the coordinates of the mesh and has
    // none of its own.
    EXPECT_EQ(loaded->GetUVArray(0).data, loaded->GetUVArray().data);
}

TEST_F(MeshChunkTest, VerticesCanBeLoadedAlone)
{
    QXMesh* const mesh = CreateWaves(4, 4);
    mesh->BuildNormals();
    const float radius = mesh->GetRadius();
    const JxVec3 normal = mesh->GetNormalArray()[7];
    const std::unique_ptr<QXChunk> chunk = mesh->SaveState(nullptr, WholeState);
    // Changes shape and normals, so that the old values can only come from the state. The material
    // is set after saving and must survive, because faces are not part of this load.
    mesh->ScaleVertices(1, 2, 3);
    mesh->BuildNormals();
    mesh->SetFaceMaterial(1, CreateMaterial());
    EXPECT_EQ(mesh->LoadVertices(chunk.get()), 0);
    EXPECT_EQ(mesh->GetRadius(), radius);
    EXPECT_EQ(mesh->GetNormalArray()[7], normal);
    EXPECT_NE(mesh->GetFaceMaterial(1), nullptr);
}

namespace {

/// Writes two triangles in the way of an object version.
class LegacyWriter
{
public:
    // Writes the whole state at once, so the chunk is ready to read when the constructor ends.
    // Version 0 differs in its faces and in how blocks are written, versions below 5 store one
    // vertex after the other, and later ones store a list for each kind of value.
    LegacyWriter(int version, bool isLit, const QXMaterial* material)
        : version(version), isLit(isLit), material(material), chunk(QXNewChunk(QXClassIds::Mesh))
    {
        chunk->BeginWriting();
        chunk->SetObjectVersion(version);
        chunk->BeginSection(Sections::Flags);
        // Tells the reader which values to expect: prelit vertices bring colours, the others
        // normals.
        chunk->PutDword(QXMeshFlags::Visible | (isLit ? 0u : +QXMeshFlags::Prelit));
        chunk->BeginSection(Sections::Vertices);
        chunk->PutInt(4);
        if (version < 5)
            PutWholeVertices();
        else
            PutListsOfValues();
        chunk->BeginSection(Sections::Faces);
        chunk->PutInt(2);
        if (version == 0)
            PutSingleFaces();
        else
            PutFacesByMaterial();
        PutLine();
        chunk->Finish();
    }

    static JxVec3 Position(int i) { return {static_cast<float>(i % 2), static_cast<float>(i / 2), 0}; }
    static std::uint32_t Color(int i) { return 0xFF000000u + static_cast<std::uint32_t>(i); }

private:
    // Version 0 writes both a normal and colours, whatever the flag says. Versions 1 to 4 write
    // the normal only for lit vertices and the two colours only for prelit ones. Position and
    // texture coordinates are always there.
    void PutWholeVertices()
    {
        const JxVec3 normal = JxAxisY;
        for (int i = 0; i < 4; ++i) {
            const JxVec3 position = Position(i);
            if (version == 0) {
                chunk->PutBlock(sizeof(position), &position);
                chunk->PutBlock(sizeof(normal), &normal);
            } else {
                chunk->PutVec3(position);
                if (isLit)
                    chunk->PutVec3(normal);
            }
            if (version == 0 || !isLit) {
                chunk->PutDword(Color(i));
                chunk->PutDword(0);
            }
            chunk->PutFloat(position.x);
            chunk->PutFloat(position.y);
        }
    }

    void PutListsOfValues()
    {
        // Says that a single specular colour follows for the four vertices, so it is written once
        // and outside the loop. The order is fixed: positions, colours or normals, then texture
        // coordinates.
        chunk->PutDword(QXVertexBlockFlags::OneSpecular);
        for (int i = 0; i < 4; ++i)
            chunk->PutVec3(Position(i));
        for (int i = 0; i < 4 && !isLit; ++i)
            chunk->PutDword(Color(i));
        if (!isLit)
            chunk->PutDword(0);
        for (int i = 0; i < 4 && isLit; ++i)
            chunk->PutVec3(JxAxisY);
        for (int i = 0; i < 4; ++i) {
            chunk->PutFloat(Position(i).x);
            chunk->PutFloat(Position(i).y);
        }
    }

    void PutSingleFaces()
    {
        for (const auto& [a, b, c] : {std::array{0, 1, 2}, {1, 3, 2}}) {
            // The fourth number must be skipped by the reader. With only four vertices, 77 could
            // not pass for a corner if the places were mixed up.
            for (int index : {a, b, c, 77})
                chunk->PutInt(index);
            chunk->PutObject(a == 0 ? nullptr : material);
        }
    }

    // Each group names its material and its number of faces, then packs the corners in pairs,
    // lower half first: 0x30001 and 2 are the corners 1, 3 and 2.
    void PutFacesByMaterial()
    {
        chunk->PutInt(2);
        chunk->PutObject(nullptr);
        for (std::uint32_t word : {1u, 0x10000u, 2u})
            chunk->PutDword(word);
        chunk->PutObject(material);
        for (std::uint32_t word : {1u, 0x30001u, 2u})
            chunk->PutDword(word);
    }

    void PutLine()
    {
        const std::uint32_t line[] = {1, 2};
        chunk->BeginSection(Sections::Lines);
        chunk->PutInt(1);
        if (version == 0)
            chunk->PutRawBytes(sizeof(line), line);
        else
            chunk->PutBlock(sizeof(line), line);
    }

    const int version;
    const bool isLit;
    const QXMaterial* const material;

public:
    const std::unique_ptr<QXChunk> chunk;
};

} // namespace

TEST_F(MeshChunkTest, LoadsEveryOlderLayout)
{
    // These lie at the borders of the layouts: 0 alone, 1 and 4 at the ends of the whole vertices,
    // 5 and 8 within the lists.
    for (int version : {0, 1, 4, 5, 8})
        for (bool isLit : {false, true}) {
            SCOPED_TRACE(testing::Message() << "version " << version << (isLit ? ", lit" : ", prelit"));
            QXMaterial* const material = CreateMaterial();
            QXMesh* const mesh = Load(*LegacyWriter(version, isLit, material).chunk);
            ASSERT_EQ(mesh->GetVertexCount(), 4);
            EXPECT_EQ(mesh->GetPositionArray()[3], LegacyWriter::Position(3));
            EXPECT_EQ(mesh->GetUVArray()[3], (JxVec2{1, 1}));
            // What the layout leaves out gets a default: a normal of zero for prelit vertices,
            // white for lit ones. Version 0 stores both, so neither default applies to it.
            EXPECT_EQ(mesh->GetNormalArray()[3], isLit || version == 0 ? JxAxisY : JxZeroVec3);
            EXPECT_EQ(mesh->GetVertexColor(3), isLit && version != 0 ? ~0u : LegacyWriter::Color(3));
            int a = 0, b = 0, c = 0;
            ASSERT_EQ(mesh->GetFaceCount(), 2);
            mesh->GetFaceVertexIndices(1, a, b, c);
            EXPECT_EQ((std::array{a, b, c}), (std::array{1, 3, 2}));
            EXPECT_EQ(mesh->GetFaceMaterial(0), nullptr);
            EXPECT_EQ(mesh->GetFaceMaterial(1), material);
            EXPECT_EQ(mesh->GetFaceNormal(1), JxAxisZ);
            mesh->GetLine(0, a, b);
            // Checks both ends in one number: 1 + 10 * 2.
            EXPECT_EQ(a + 10 * b, 21);
        }
}

TEST_F(MeshChunkTest, DamagedStatesLeaveAMeshThatWorks)
{
    // A fixed seed gives the same damage in each run, so a failing round can be repeated.
    std::mt19937 random(1);
    const auto below = [&](std::size_t end) { return static_cast<std::size_t>(random()) % end; };
    std::vector<std::vector<std::uint8_t>> sources;
    for (int version : {0, 3, 7, 10}) {
        const std::unique_ptr<QXChunk> chunk =
            version == 10 ? SaveRichMesh(4, 3)
                          : QXCopyChunk(*LegacyWriter(version, true, CreateMaterial()).chunk);
        // Called with null, SaveSerialized only tells the size; the second call fills the buffer.
        sources.emplace_back(static_cast<std::size_t>(chunk->SaveSerialized(nullptr)));
        chunk->SaveSerialized(sources.back().data());
    }
    int refused = 0;
    for (int round = 0; round < 1000; ++round) {
        SCOPED_TRACE(round);
        std::vector<std::uint8_t> bytes = sources[below(sources.size())];
        // The limit is drawn anew before each pass. The first pass always runs, the second in two
        // of three cases, and a fourth never, so one to three words are overwritten.
        for (std::size_t i = 0; i < 1 + below(3); ++i) {
            constexpr std::uint32_t values[] = {0, 1, 3, 0xFFFF, 0x10000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
            const std::uint32_t value = values[below(std::size(values))];
            // Whole words at multiples of four, chosen among those that fit, so the copy stays
            // within the buffer.
            std::memcpy(bytes.data() + 4 * below(bytes.size() / 4), &value, 4);
        }
        const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Mesh);
        if (!chunk->LoadSerialized(bytes.data(), bytes.size()))
            continue;
        QXMesh* const mesh = CreateMesh();
        // A refused state is no reason to stop: the mesh must still build its normals, list its
        // faces and save itself.
        refused += mesh->LoadState(chunk.get(), nullptr) != 0 ? 1 : 0;
        mesh->BuildNormals();
        mesh->GetRadius();
        for (int i = 0; i < mesh->GetMaterialCount(); ++i) {
            int count = 0;
            const int* const faces = mesh->GetMaterialFaceList(i, count);
            for (int k = 0; k < count; ++k)
                mesh->GetFaceNormal(faces[k]);
        }
        EXPECT_NE(mesh->SaveState(nullptr, WholeState), nullptr);
        context->DestroyObject(mesh);
    }
    // Shows that the damage often gets past the chunk and reaches the checks of the mesh;
    // otherwise the rounds would test little.
    EXPECT_GT(refused, 100);
}
