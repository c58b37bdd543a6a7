/*
 * Checks what a point cloud stores and how it is filled, apart from drawing. Points come from
 * arrays, text files or data arrays; attributes are kept beside them by point index, in as many
 * bits as their descriptions say. The tests read places back through an iterator and compare most
 * of them with a small tolerance, since they are stored to a limited precision. Files, copies and
 * states must all give back the same cloud, together with its selections, materials and meshes.
 * The fixture for text files builds on the first one and writes its input to a temporary folder.
 */
#include "entities/pointcloud/RQX3dPointCloud.h"

#include "Sources/objects/QXObjectState.h"
#include "behavior/scenes/QXDataArray.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <cmath>

namespace {
constexpr std::uint32_t WholeState = ~0u;

class PointCloud : public RenderEngineTest
{
protected:
    PointCloud() { cloud = Create<RQX3dPointCloud>(QXClassIds::PointCloud, "Scan"); }

    /// On a line along x, from 0 up.
    void BuildLine(int count)
    {
        std::vector<JxVec3> positions(count);
        for (int i = 0; i < count; ++i)
            positions[i] = {static_cast<float>(i), 0.0f, 0.0f};
        JxVec3 precision;
        // A failed assertion leaves just this helper, and the test that called it goes on.
        ASSERT_TRUE(cloud->BuildFromArrays(count, positions.data(), nullptr, nullptr, nullptr, precision));
    }

    // The iterator need not follow the order of the indices, so the points are searched until the
    // index fits. The place is relative to the cloud's pivot, not to the world.
    static JxVec3 PlaceOf(RQX3dPointCloud& cloud, int point)
    {
        CloudIterator* const iterator = cloud.MakeIterator();
        while (iterator != nullptr && iterator->NextPoint()) {
            if (iterator->GetPointIndex() == point)
                return iterator->GetPointPosition();
        }
        ADD_FAILURE() << "no point " << point;
        return {};
    }
    static void ExpectNear(const JxVec3& vector, const JxVec3& expected)
    {
        EXPECT_LT(JxLengthVec3(vector - expected), 0.01f) << vector.x << ' ' << vector.y << ' ' << vector.z;
    }

    RQX3dPointCloud* cloud;
};

TEST_F(PointCloud, AttributesHoldAsManyBitsAsTheySay)
{
    BuildLine(40);
    // Some widths divide 32 evenly and others, such as 5, 27 and 31, do not, so values are also
    // tried that would cross a word when packed one behind the other.
    for (const int bits : {1, 5, 8, 10, 16, 27, 29, 31, 32}) {
        // From the second pass on, the name exists already and the same index comes back: 4,
        // behind the four attributes of every cloud. The new size is given while the attribute is
        // disabled.
        const int index = cloud->AddAttribute({CloudAttributeKind::Integer, "Code", bits, 0});
        cloud->EnableAttribute(index, false);
        cloud->SetAttributeDesc(index, {CloudAttributeKind::Integer, "Code", bits, 0});
        EXPECT_EQ(index, 4);
        cloud->EnableAttribute(index, true);
        EXPECT_EQ(cloud->GetAttributeInt(0, index), 0u) << "values of another size are gone";
        const auto valueOf = [&](int point) {
            // The product scatters the bits, and the shift keeps the top ones: point 0 has 19 for
            // 5 bits. With widths from 1 to 32 the shift stays between 31 and 0, never the
            // undefined 32.
            return (0x9E3779B9u * static_cast<std::uint32_t>(point + 1)) >> (32 - bits);
        };
        // All values are written, from the last to the first, before one is read, so a write that
        // spills over into a neighbour on either side shows up.
        for (int point = 39; point >= 0; --point)
            cloud->SetAttributeInt(point, index, valueOf(point));
        for (int point = 0; point < 40; ++point)
            EXPECT_EQ(cloud->GetAttributeInt(point, index), valueOf(point)) << bits << " bits";
    }
    // With 40 points the last index is 39. Writing beyond it does nothing, and reading gives 0.
    cloud->SetAttributeInt(40, 4, 1); // there is no such point
    EXPECT_EQ(cloud->GetAttributeInt(40, 4), 0u);
}

TEST_F(PointCloud, HasColoursNormalsAndValuesOfItsOwn)
{
    BuildLine(3);
    EXPECT_EQ(cloud->GetAttributeCount(), 4);
    // Without colours a point counts as white. Once they are enabled, points not yet coloured are
    // black.
    EXPECT_EQ(cloud->GetPointColor(0), 0xFFFFFFFFu);
    cloud->SetPointColor(0, 0xFF123456); // disabled
    EXPECT_EQ(cloud->GetPointNormal(0), JxZeroVec3);
    // Lighting needs normals. It is refused with a message now and accepted below, after they are
    // enabled.
    cloud->EnableLighting(true);
    EXPECT_FALSE(cloud->IsLightingEnabled());
    EXPECT_NE(console.find("Lighting can not be enabled"), std::string::npos);

    cloud->EnableColors(true);
    cloud->EnableNormals(true);
    cloud->EnableLighting(true);
    EXPECT_TRUE(cloud->IsLightingEnabled());
    cloud->SetPointColor(1, 0xFF123456);
    // The colour given while colours were disabled has not been kept.
    EXPECT_EQ(cloud->GetPointColor(0), 0xFF000000u);
    // Five, six and five bits are left for red, green and blue: 0x12 becomes 0x10, 0x34 stays, and
    // 0x56 becomes 0x50.
    EXPECT_EQ(cloud->GetPointColor(1), 0xFF103450u);
    for (const JxVec3& normal : {JxAxisX, JxAxisY, JxAxisZ, JxVec3{-1.0f, 0.0f, 0.0f}}) {
        cloud->SetPointNormal(2, normal);
        // Normals are stored coarsely, so the direction comes back only roughly.
        EXPECT_LT(JxLengthVec3(cloud->GetPointNormal(2) - normal), 0.3f);
    }
    // Takes lighting away too, since it cannot do without normals.
    cloud->EnableNormals(false);
    EXPECT_FALSE(cloud->IsLightingEnabled());

    // What every cloud has can't be taken away.
    cloud->RemoveAttribute(3);
    // Ignored, like the removal: name, size and the stored colour are as before.
    cloud->SetAttributeDesc(1, {CloudAttributeKind::Float, "Other", 32, 0});
    EXPECT_EQ(cloud->FindAttribute("Colors"), 1);
    EXPECT_EQ(cloud->GetAttributeDesc(1)->bits, 16);
    EXPECT_FALSE(cloud->IsAttributeInVertexBuffer(1));
    EXPECT_EQ(cloud->GetPointColor(1), 0xFF103450u);
}

TEST_F(PointCloud, ThePivotMovesWithoutThePoints)
{
    BuildLine(11);
    CloudSelection* const selection = cloud->AddSelection("All", 100);
    cloud->SelectInBox(cloud->GetBox(true), selection, true);
    cloud->SetLocation({100.0f, 0.0f, 0.0f});
    cloud->SetScaling({2.0f, 2.0f, 2.0f});
    CloudIterator* const iterator = cloud->MakeIterator();
    // The iterator stays on this first point while the pivot moves, and must then give its new
    // position without being made again.
    iterator->NextPoint();
    const JxVec3 inFile = iterator->GetPointPositionInFileUnits();
    // The pivot is given in world coordinates. Point 0 is at 100 in the world and the scale is 2,
    // so its place becomes (100 - 110) / 2 = -5 in x and (0 - 4) / 2 = -2 in y.
    cloud->SetPivot({110.0f, 4.0f, 0.0f});
    ExpectNear(iterator->GetPointPosition(), {-5.0f, -2.0f, 0.0f});
    ExpectNear(iterator->GetPointPositionInFileUnits(), inFile);
    EXPECT_EQ(cloud->GetWorldTransform().GetRow(3), (JxVec3{110.0f, 4.0f, 0.0f}));
    JxVec3 place;
    cloud->PointToFrame(place, PlaceOf(*cloud, 10));
    // Point 10 remains at 100 + 2 * 10 = 120 in the world.
    ExpectNear(place, {120.0f, 0.0f, 0.0f});
    // A selection holds positions of its own, which have to be shifted along with those of the
    // cloud.
    cloud->PointToFrame(place, selection->GetPoint(0)->position);
    ExpectNear(place, {100.0f, 0.0f, 0.0f});
    ExpectNear(cloud->GetBox(false).max, {120.0f, 0.0f, 0.0f});
}

TEST_F(PointCloud, KeepsEverythingInFilesStatesAndCopies)
{
    BuildLine(100);
    auto* const material = Create<QXMaterial>(QXClassIds::Material, "Dots");
    cloud->SetMaterial(material);
    cloud->SetPointSprites(true);
    cloud->SetDisplayLevel(2);
    cloud->SetLevelPointCount(1, 80);
    cloud->SetLevelPointCount(2, 90); // more than level 1 has
    // Level 2 was cut from 90 to the 80 that level 1 had then. Lowering level 1 afterwards does
    // not touch it, so 80 is expected below.
    cloud->SetLevelPointCount(1, 70);
    cloud->SetPointSize(3.0f);
    cloud->ShowPoints(false);
    cloud->EnableColors(true);
    cloud->SetPointColor(99, 0xFFFF0000);
    const int heat = cloud->AddAttribute({CloudAttributeKind::Float, "Heat", 0, 4});
    cloud->EnableAttribute(heat, true);
    cloud->SetAttributeFloat(98, heat, 36.6f);
    CloudSelection* const selection = cloud->AddSelection("Near", 7);
    selection->SetMaterial(Create<QXMaterial>(QXClassIds::Material, "Marks"));
    selection->SetMesh(Create<QXMesh>(QXClassIds::Mesh, "Mark"));
    selection->SetDisplayMode(CloudSelectionMode::Sprites);
    selection->Show(false);

    // One set of checks for the scene file, the copy and the restored state, so that the three
    // ways cannot drift apart.
    const auto expectAll = [&](RQX3dPointCloud& other) {
        EXPECT_EQ(other.GetPointCount(), 100);
        ExpectNear(PlaceOf(other, 42), {42.0f, 0.0f, 0.0f});
        EXPECT_TRUE(other.UsesPointSprites());
        EXPECT_EQ(other.GetDisplayLevel(), 2);
        EXPECT_EQ(other.GetLevelPointCount(2), 80);
        // Left at its default, an eighth of the points: 100 / 8, rounded down.
        EXPECT_EQ(other.GetLevelPointCount(3), 12);
        EXPECT_EQ(other.GetPointSize(), 3.0f);
        EXPECT_FALSE(other.ArePointsShown());
        EXPECT_EQ(other.GetPointColor(99), 0xFFF80000u);
        // Floats are kept in full, unlike colours, so the value is compared exactly.
        EXPECT_EQ(other.GetAttributeFloat(98, other.FindAttribute("Heat")), 36.6f);
        ExpectNear(other.GetBox(true).max, {99.0f, 0.0f, 0.0f});
        const CloudSelection* const near = other.FindSelection("Near");
        ASSERT_NE(near, nullptr);
        EXPECT_EQ(near->GetCapacity(), 7);
        EXPECT_EQ(near->GetDisplayMode(), CloudSelectionMode::Sprites);
        EXPECT_FALSE(near->IsShown());
        ASSERT_NE(other.GetMaterial(), nullptr);
        ASSERT_NE(near->GetMaterial(), nullptr);
        EXPECT_STREQ(near->GetMaterial()->GetName(), "Marks");
        EXPECT_NE(near->GetMesh(), nullptr);
    };
    // Taken before the cloud is cleared, and loaded back into the same object further down.
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(cloud, WholeState);
    const TempFolder folder;
    // Just the cloud is listed; its materials and the mesh have to come along because it refers to
    // them.
    ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {cloud}), 0);
    for (QXObject* object : SceneFileReader(folder.File("scene.zko")).LoadInto(*context)) {
        if (object->ClassId() == QXClassIds::PointCloud)
            expectAll(static_cast<RQX3dPointCloud&>(*object));
    }
    auto* const copy = static_cast<RQX3dPointCloud*>(context->CopyObject(cloud));
    expectAll(*copy);

    cloud->Clear();
    cloud->SetPointSize(1.0f);
    EXPECT_EQ(cloud->GetSelectionCount(), 0);
    // An empty cloud still has an iterator, which ends at once.
    EXPECT_FALSE(cloud->MakeIterator()->NextPoint());
    EXPECT_EQ(QXLoadObjectState(cloud, state.get()), 0);
    expectAll(*cloud);
    // Destroyed materials must be forgotten by the cloud and by its selection, or both would keep
    // pointers to them.
    context->DestroyObject(material);
    context->DestroyObject(cloud->GetSelection(0)->GetMaterial());
    EXPECT_EQ(cloud->GetMaterial(), nullptr);
    EXPECT_EQ(cloud->GetSelection(0)->GetMaterial(), nullptr);
}

TEST_F(PointCloud, NewPointsTakeOverTheValuesOfAttributes)
{
    BuildLine(100);
    const int heat = cloud->AddAttribute({CloudAttributeKind::Float, "Heat", 0, 0});
    cloud->EnableAttribute(heat, true);
    cloud->SetAttributeFloat(98, heat, 36.6f);
    // Takes the points away but keeps the attribute values, which the next points pick up by
    // index.
    cloud->Clear();
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(cloud, WholeState); // of no point
    // A new name alone keeps the values; a new size would drop them.
    cloud->SetAttributeDesc(heat, {CloudAttributeKind::Float, "Warmth", 0, 0});  // of the same size
    BuildLine(100);
    EXPECT_EQ(cloud->GetAttributeFloat(98, heat), 36.6f);
    // A state without points has to empty a cloud that has some by now.
    EXPECT_EQ(QXLoadObjectState(cloud, state.get()), 0);
    EXPECT_EQ(cloud->GetPointCount(), 0);
}

TEST_F(PointCloud, TheUsualPrecisionFollowsFromTheSize)
{
    // Far from the origin but close to each other. Floats are 0.125 apart near 2000000 and 0.5
    // near 5000000, so the precision has to follow from the extent of the points and not from
    // their coordinates.
    const std::vector<JxVec3> positions{{2e6f, 5e6f, 0.0f}, {2e6f + 10.0f, 5e6f + 20.0f, 30.0f}};
    const JxVec3 usual = JxVec3{10.0f, 20.0f, 30.0f} * 5e-6f;
    for (const JxVec3& given : {JxZeroVec3, JxVec3{0.5f, 0.0f, -1.0f}}) {
        JxVec3 precision = given;
        ASSERT_TRUE(cloud->BuildFromArrays(2, positions.data(), nullptr, nullptr, nullptr, precision));
        // The precision goes in and comes out. A part above zero is kept, and zero or less is
        // replaced by 5e-6 of the extent: the second case keeps 0.5 for x and gets 20 * 5e-6 =
        // 0.0001 for y.
        EXPECT_EQ(precision, (JxVec3{given.x > 0.0f ? given.x : usual.x, usual.y, usual.z}));
        ExpectNear(PlaceOf(*cloud, 1), positions[1]);
    }
}

TEST_F(PointCloud, OldDescriptionsTellLess)
{
    // Writes a description by hand, value by value in the order the loader reads them. The last
    // two values exist from version 1 on. The chunk lives until the end of the call to LoadState.
    const auto load = [&](int version, int pointCount) {
        return cloud->LoadState(
            MakeChunk(
                5,
                [&](QXChunk& chunk) {
                    chunk.BeginSection(0x400000);
                    chunk.PutInt(version);
                    chunk.PutInt(pointCount);
                    chunk.PutInt(0);
                    for (const JxVec3& vector : {JxZeroVec3, JxZeroVec3, JxVec3{3000.0f, 4000.0f, 0.0f}})
                        chunk.PutVec3(vector);
                    chunk.PutFloat(2.0f);
                    chunk.PutVec3(JxZeroVec3);
                    chunk.PutFloat(1.0f);
                    if (version > 0) {
                        chunk.PutFloat(0.5f);
                        chunk.PutInt(0);
                    }
                })
                .get(),
            nullptr);
    };
    EXPECT_EQ(load(0, 100), 0);
    // Version 0 has no tolerance of its own, so a thousandth of the size is used: (3000, 4000, 0)
    // is 5000 long and gives 5.
    EXPECT_EQ(cloud->GetPickTolerance(), 5.0f);
    EXPECT_TRUE(cloud->ArePointsShown());
    EXPECT_EQ(cloud->GetLevelPointCount(2), 25);
    EXPECT_EQ(load(1, 100), 0);
    EXPECT_EQ(cloud->GetPickTolerance(), 0.5f);
    // Version 1 says whether the points are shown, and the 0 written above hides them.
    EXPECT_FALSE(cloud->ArePointsShown());
    // A negative number of points is refused with an error code.
    EXPECT_EQ(load(1, -1), -22);
}

TEST_F(PointCloud, TakesPointsAndAttributesFromDataArrays)
{
    // Fills an array by loading a state made up here: first the columns with their types, then two
    // rows, whose cells putRow writes in the order of the columns.
    const auto makeArray = [&](std::initializer_list<QXColumnType> columns, auto putRow) {
        auto* const array = Create<QXDataArray>(QXClassIds::DataArray);
        EXPECT_EQ(array->LoadState(MakeChunk(10,
                                             [&](QXChunk& chunk) {
                                                 chunk.BeginSection(0x1000);
                                                 chunk.PutInt(static_cast<int>(columns.size()));
                                                 for (const QXColumnType type : columns) {
                                                     chunk.PutText("column");
                                                     chunk.PutInt(static_cast<int>(type));
                                                 }
                                                 chunk.BeginSection(0x2000);
                                                 chunk.PutInt(2);
                                                 for (int row = 0; row < 2; ++row)
                                                     putRow(chunk, row);
                                             })
                                       .get(),
                                   nullptr),
                  0);
        return array;
    };
    QXDataArray* const floats = makeArray({QXColumnType::Float, QXColumnType::Float, QXColumnType::Float},
                                          [](QXChunk& chunk, int row) {
                                              chunk.PutFloat(1.0f + static_cast<float>(row));
                                              chunk.PutFloat(2.0f);
                                              chunk.PutFloat(3.0f);
                                          });
    ASSERT_TRUE(cloud->CreateFromArray(floats, 0, 1, 2));
    EXPECT_EQ(PlaceOf(*cloud, 0), (JxVec3{1.0f, 2.0f, 3.0f}));
    const int heat = cloud->AddAttribute({CloudAttributeKind::Float, "Heat", 0, 0});
    cloud->EnableAttribute(heat, true);
    ASSERT_TRUE(cloud->LoadAttributesFromArray(heat, floats, 0, 1.0f, 2.0f));
    // The offset is added before scaling: row 1 holds 2, and (2 + 1) * 2 = 6.
    EXPECT_EQ(cloud->GetAttributeFloat(1, heat), 6.0f);
    // The array has columns 0 to 2, so there is no column 3.
    EXPECT_FALSE(cloud->LoadAttributesFromArray(heat, floats, 3, 1.0f, 2.0f));

    QXDataArray* const texts = makeArray(
        {QXColumnType::String}, [](QXChunk& chunk, int row) { chunk.PutText(row == 0 ? "1 2 3" : "7"); });
    // The same column three times means that one cell holds the whole position.
    ASSERT_TRUE(cloud->CreateFromArray(texts, 0, 0, 0));
    // Positions read from text have y and z swapped, unlike those from three float columns.
    EXPECT_EQ(PlaceOf(*cloud, 0), (JxVec3{1.0f, 3.0f, 2.0f}));
    // The second text has a single number. What is missing is taken from the row before: 3 and 2.
    ExpectNear(PlaceOf(*cloud, 1), {7.0f, 3.0f, 2.0f});
    cloud->EnableAttribute(CloudAttributes::Values, true);
    // This attribute takes integers, so the texts are refused and the values stay at 0.
    EXPECT_FALSE(cloud->LoadAttributesFromArray(CloudAttributes::Values, texts, 0, 0.0f, 1.0f));
    EXPECT_NE(console.find("(expecting integers)"), std::string::npos);
    EXPECT_EQ(cloud->GetPointValue(0), 0);

    QXDataArray* const integers =
        makeArray({QXColumnType::Integer}, [](QXChunk& chunk, int row) { chunk.PutInt(row); });
    EXPECT_FALSE(cloud->CreateFromArray(integers, 0, 0, 0));
    EXPECT_NE(console.find("expecting floats , vector parameters or string"), std::string::npos);
    BuildLine(3);
    // The rows must match the points in number: two against the three just built.
    EXPECT_FALSE(cloud->LoadAttributesFromArray(heat, integers, 0, 0.0f, 1.0f));
    EXPECT_NE(console.find("(2 points instead of expected 3)"), std::string::npos);
}

// Text files

class CloudTextFile : public PointCloud
{
protected:
    /// The lines with blanks behind them, since short files are refused.
    bool Load(const std::string& lines, const std::string& description = {})
    {
        const std::string path = folder.Write("scan.asc", lines + std::string(256, ' '));
        // A description left by an earlier call would otherwise be applied to the new points.
        std::filesystem::remove(path + ".desc");
        if (!description.empty())
            folder.Write("scan.asc.desc", description);
        return cloud->LoadTextFile(path.c_str());
    }

    const TempFolder folder;
};

TEST_F(CloudTextFile, TheFirstLineTellsTheFormat)
{
    struct Case
    {
        const char* line;
        bool isGood;
        bool hasNormals;
        bool hasColors;
        bool hasValues;
    };
    // How many numbers a line has decides what they are: a value may follow as the 4th, 7th or
    // 10th, while 5 and 8 numbers fit nothing. Three numbers behind the position are normals if
    // they have a decimal point and colours if not. The large values test the range: 300 and
    // 1609459200300 both leave 44 in the low eight bits.
    const Case cases[] = {{"1 2 3", true, false, false, false},
                          {"1 2 3 300", true, false, false, true},
                          {"1 2 3 1609459200300", true, false, false, true},
                          {"1 2 3 0.5 0.5 0.5", true, true, false, false},
                          {"1 2 3 1.0 1.0 0.0 44", true, true, false, true},
                          {"1 2 3 255 0 0", true, false, true, false},
                          {"1 2 3 255 0 0 44", true, false, true, true},
                          {"1 2 3 255 0 0 0 0 1", true, true, true, false},
                          {"1 2 3 255 0 0 0 0 1 44", true, true, true, true},
                          {"1 2 3 4 5", false, false, false, false},
                          {"1 2 3 4 5 6 7 8", false, false, false, false},
                          {"# a comment", false, false, false, false}};
    for (const Case& tested : cases) {
        // Both kinds of line ends are tried, and the unfinished third line must not become a
        // point.
        const std::string lines = std::string(tested.line) + "\r\n" + tested.line + "\n1 2\n";
        ASSERT_EQ(Load(lines), tested.isGood) << tested.line;
        // A refused file leaves the cloud empty, even after the good one of the case before.
        EXPECT_EQ(cloud->GetPointCount(), tested.isGood ? 2 : 0) << tested.line;
        if (!tested.isGood)
            continue;
        EXPECT_EQ(cloud->AreNormalsEnabled(), tested.hasNormals) << tested.line;
        EXPECT_EQ(cloud->AreColorsEnabled(), tested.hasColors) << tested.line;
        EXPECT_EQ(cloud->GetPointValue(1), tested.hasValues ? 44 : 0) << tested.line;
        EXPECT_EQ(PlaceOf(*cloud, 1), (JxVec3{1.0f, 3.0f, 2.0f})) << tested.line;
        EXPECT_EQ(cloud->GetPointColor(1), tested.hasColors ? 0xFFF80000u : 0xFFFFFFFFu) << tested.line;
    }
    // Points without colour are black.
    ASSERT_TRUE(Load("1 2 3 0 0 0\n1 2 3 0 0 200\n"));
    // 200 is 0xC8, whose low three bits are zero, so it passes through the five bits for blue
    // unchanged.
    EXPECT_EQ(cloud->GetPointColor(1), 0xFF0000C8u);
    // Colours have no decimal point, however long the normals are.
    for (const char* lines : {"1 2 3 0.0 0.0 0.0\n1 2 3 0.0 3.0 4.0\n", "1 2 3 0 1 0\n1 2 3 0 1 4.4e-08\n"}) {
        // The first line of the second text could be a colour. The decimal point in its second
        // line settles it, so looking at the first line is not enough.
        ASSERT_TRUE(Load(lines));
        EXPECT_TRUE(cloud->AreNormalsEnabled()) << lines;
    }
    // Each line stands for itself.
    ASSERT_TRUE(Load("1 2 3 0.53\n\n4 5 6 7 8\n7 8\n9 9 9 9\n"));
    // Blank lines are skipped, and the fifth number of the next line is ignored. The line with two
    // numbers ends the reading, so the complete one behind it gives no point.
    EXPECT_EQ(cloud->GetPointCount(), 2);
    ExpectNear(PlaceOf(*cloud, 1), {4.0f, 6.0f, 5.0f});
    EXPECT_EQ(cloud->GetPointValue(1), 7);
    // Without a description the file is read twice.
    EXPECT_NE(console.find("scan.asc.desc, loading cloud in two steps"), std::string::npos);
    EXPECT_NE(console.find("Invalid Asc File:"), std::string::npos);
    // A first line of 305 characters is refused, although it begins with a good position.
    EXPECT_FALSE(Load("1 2 3" + std::string(300, ' ') + "\n"));
}

TEST_F(CloudTextFile, ADescriptionPlacesThePoints)
{
    const std::string description = "Version 1\nPoints 2\nFormat 0\nPrecision (0.001,0.001,0.001)\n"
                                    "BoxMin (0.0,0.0,0.0)\nBoxMax (10.0,10.0,10.0)\n"
                                    "Translate (1.0,2.0,3.0)\nRescale 2.0\n";
    ASSERT_TRUE(Load("0 0 0\n10 10 10\n20 1 1\n", description)); // the last one outside of the box
    // Translated first, then scaled: (0 + 1, 0 + 2, 0 + 3) * 2 is (2, 4, 6), and swapping y and z
    // makes it (2, 6, 4).
    EXPECT_EQ(PlaceOf(*cloud, 0), (JxVec3{2.0f, 6.0f, 4.0f}));
    // The file has one point more than the description says, and it lies outside of the box. It is
    // still taken, at its right place.
    ExpectNear(PlaceOf(*cloud, 2), {42.0f, 8.0f, 6.0f});
    CloudIterator* const iterator = cloud->MakeIterator();
    // File units know nothing of the translation and the scale.
    ExpectNear(iterator->GetCellBoxInFileUnits().min, {0.0f, 0.0f, 0.0f});
    // National coordinates; the scale mirrors.
    ASSERT_TRUE(Load("512000.1 5412000.2 431.5\n512001.2 5412001.3 432.6\n",
                     "Version 1\nPoints 2\nFormat 0\nPrecision (0.001,0.001,0.001)\n"
                     "BoxMin (512000,5412000,431)\nBoxMax (512002,5412002,433)\n"
                     "Translate (-512000,-5412000,-431.5)\nRescale -1\n"));
    // The translation must be applied before the numbers are cut to floats, which are 0.5 apart
    // near 5412000 and would lose the 0.2. Here 0.1 and 0.2 are left, and the scale of -1 turns
    // their signs.
    EXPECT_LT(JxLengthVec3(PlaceOf(*cloud, 0) - JxVec3{-0.1f, 0.0f, -0.2f}), 0.002f);
    EXPECT_LT(JxLengthVec3(PlaceOf(*cloud, 1) - JxVec3{-1.2f, -1.1f, -1.3f}), 0.002f);
    // Two points need no more than a tiny tree, also with large coordinates and a negative scale.
    EXPECT_LT(cloud->GetTreeMemory(), 100);
    // A description may be short: without translation and scale the points stay where they are.
    ASSERT_TRUE(Load("0 0 0\n10 10 10\n", "Version 1\nPoints 2\n"));
    EXPECT_EQ(PlaceOf(*cloud, 0), JxZeroVec3);
    ASSERT_TRUE(Load("nan 0 0\n1 inf 1\n1 1 1\n"));
    // Places that are not finite do not make the file fail. They keep their indices, so the good
    // point is number 2 and must not be displaced by them.
    EXPECT_EQ(PlaceOf(*cloud, 2), (JxVec3{1.0f, 1.0f, 1.0f}));
}

TEST_F(CloudTextFile, GivesAttributesTheirValues)
{
    BuildLine(3);
    const int heat = cloud->AddAttribute({CloudAttributeKind::Float, "Heat", 0, 0});
    // Values are separated by blanks or line ends alike, and may have a sign, a fraction or an
    // exponent.
    const std::string path = folder.Write("heat.txt", "1 -2.5\n3e1");
    EXPECT_FALSE(cloud->LoadAttributesFromTextFile(heat, path.c_str(), 1.0f, 2.0f)); // disabled
    cloud->EnableAttribute(heat, true);
    ASSERT_TRUE(cloud->LoadAttributesFromTextFile(heat, path.c_str(), 1.0f, 2.0f));
    EXPECT_EQ(cloud->GetAttributeFloat(0, heat), 4.0f);
    // Offset first, then scale, as with data arrays: (30 + 1) * 2 = 62.
    EXPECT_EQ(cloud->GetAttributeFloat(2, heat), 62.0f);
    cloud->EnableAttribute(CloudAttributes::Values, true);
    // Two values for three points count as a failure, but those already read stay in place, as the
    // next line shows.
    EXPECT_FALSE(cloud->LoadAttributesFromTextFile(3, folder.Write("few.txt", "7 8").c_str(), 0.0f, 1.0f));
    EXPECT_EQ(cloud->GetPointValue(1), 8);
    EXPECT_FALSE(cloud->LoadAttributesFromTextFile(3, folder.File("none.txt").c_str(), 0.0f, 1.0f));
    EXPECT_NE(console.find("Could not load"), std::string::npos);
}
} // namespace
