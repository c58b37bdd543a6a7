/*
 * Runs the blocks for meshes by name on the fixture's entity and checks return codes, outputs and
 * vertices. Make builds a block from inputs given as text, Run runs it, and RunNew does both at
 * once. The deforming blocks start from a first shape that is kept, so a second run has to give
 * the same vertices and not deform them further. Other tests go to the limits: flat meshes,
 * texture coordinates without a texel, patches, and blocks whose owner is not the entity they work
 * on.
 */
#include "tests/meshmod/MeshBehaviorsTest.h"

#include "Sources/managers/QXObjectManager.h"
#include "Sources/plugins/QXPluginManager.h"
#include "behavior/scenes/QXScene.h"
#include "geometry/material/QXTexture.h"
#include "meshmod/LODManager.h"

#include <cmath>

namespace {
TEST_F(MeshBehaviorsTest, AllBlocksAreDeclaredAndCanBeMade)
{
    constexpr int BlockCount = 30;
    EXPECT_EQ(QXDescribeMeshModifiers(1)->type, +QXManagers);
    EXPECT_EQ(QXDescribeMeshModifiers(2)->guid, LODManager::Guid);
    EXPECT_EQ(QXDescribeMeshModifiers(0)->type, +QXBuildingBlocks);
    JxArray<QXObjectDeclaration*> declarations;
    QXDeclareMeshModifiers(declarations);
    EXPECT_EQ(declarations.Count(), BlockCount);
    EXPECT_EQ(declarations[0]->name, "Set Vertex Properties");
    int made = 0;
    // The guid is compared because Make finds a block by its name: two blocks of one name would
    // give the same prototype, and the count would fall short. The declarations belong to this
    // test, which deletes each one after its use.
    for (QXObjectDeclaration* declaration : declarations) {
        SCOPED_TRACE(declaration->name.CStr());
        const QXBehavior* block = Make(declaration->name.CStr(), entity);
        made += block->GetPrototype()->GetGuid() == declaration->GetGuid() ? 1 : 0;
        delete declaration;
    }
    EXPECT_EQ(made, BlockCount);
}

TEST_F(MeshBehaviorsTest, EntitiesGetLoseAndChooseMeshes)
{
    QXMesh* first = AddMesh("first", {{}});
    auto* second = Create<QXMesh>(QXClassIds::Mesh, "second");
    EXPECT_EQ(RunNew("Add Mesh", entity, {"second"}), 0);
    EXPECT_EQ(entity->MeshCount(), 2);
    EXPECT_EQ(entity->GetActiveMesh(), first);
    EXPECT_EQ(RunNew("Select Mesh", entity, {"second"}), 0);
    EXPECT_EQ(entity->GetActiveMesh(), second);
    // The mesh taken away is the one shown, so the entity falls back to the one it has left.
    EXPECT_EQ(RunNew("Remove Mesh", entity, {"second"}), 0);
    EXPECT_EQ(entity->GetActiveMesh(), first);

    // The output starts without a target too.
    QXBehavior* block = Make("Add Mesh", level);
    EXPECT_EQ(Run(block), 0xA004);
    EXPECT_TRUE(block->GetOutput(0)->IsActive());
}

TEST_F(MeshBehaviorsTest, LevelOfDetailSettingsGoThroughParameters)
{
    auto* lodManager = static_cast<LODManager*>(context->GetManagerByGuid(LODManager::Guid));
    lodManager->QXInit();
    QXBehavior* get = Make("Get LOD Attribute", entity);
    // The entity has no such attribute yet, so the second output answers.
    Run(get);
    EXPECT_FALSE(get->GetOutput(0)->IsActive());
    EXPECT_TRUE(get->GetOutput(1)->IsActive());

    // The block takes per cent and the options hold fractions, so 50 becomes 0.5. No input here
    // gives the least share of faces, so its 0.03 is a default.
    QXBehavior* set = Make("Set LOD Attribute", entity, {"TRUE", nullptr, nullptr, "TRUE", "50"});
    EXPECT_EQ(Run(set), 0);
    const LODOptions* options = lodManager->GetObjectOptions(entity);
    ASSERT_NE(options, nullptr);
    EXPECT_EQ(options->flags, LODOptions::MultipleMeshes | LODOptions::Alpha);
    EXPECT_EQ(options->screenMag, 0.5f);
    EXPECT_FLOAT_EQ(options->facesMin, 0.03f);

    // Inputs that the setting leaves out change nothing.
    set = Make("Set LOD Attribute", entity, {nullptr, nullptr, nullptr, nullptr, "60", "2"});
    set->FetchLocalParam(0)->ParseValueText("Screen Min");
    // Tells the block that its setting has changed. From then on the 2 counts and becomes 0.02,
    // while the 60 must not replace the 0.5.
    set->InvokeCallback(QXBehaviorMessage::SettingsEdition);
    Run(set);
    // Read through the pointer from before the second run, which has to write into the same
    // options.
    EXPECT_EQ(options->flags, LODOptions::MultipleMeshes | LODOptions::Alpha);
    EXPECT_EQ(options->screenMag, 0.5f);
    EXPECT_FLOAT_EQ(options->screenMin, 0.02f);

    Run(get);
    EXPECT_TRUE(get->GetOutput(0)->IsActive());
    char text[32];
    // Outputs 3 and 4 answer to inputs 3 and 4 of the block that sets the options.
    get->FetchOutputParam(3)->FormatValueText(text);
    EXPECT_STREQ(text, "TRUE");
    get->FetchOutputParam(4)->FormatValueText(text);
    EXPECT_STREQ(text, "50%");

    EXPECT_EQ(RunNew("LOD Manager Options", entity, {"TRUE", "0.5", "TRUE"}), 0);
    EXPECT_TRUE(lodManager->IsActive() && lodManager->buildNormals);
    EXPECT_EQ(lodManager->globalFactor, 0.5f);
}

TEST_F(MeshBehaviorsTest, FartherEntitiesGetLaterMeshes)
{
    QXMesh* const meshes[] = {AddMesh("fine", {{}}), AddMesh("middle", {{}}), AddMesh("coarse", {{}})};
    FakeRenderContext view(*static_cast<RQXRenderManager*>(context->GetRenderManager()));
    view.viewpoint = CreateEntity("eye");
    renderContext = &view;
    QXBehavior* block = Make("Level Of Detail", entity, {"10", "20"});
    // The three meshes share the stretch from 10 to 20 in two steps of 5: 14 still gives the
    // first, 15 the second and 20 the last. Outside the stretch the first and the last mesh stay.
    for (const auto& [distance, mesh] : {std::pair(5, 0), {14, 0}, {15, 1}, {20, 2}, {99, 2}}) {
        entity->SetLocation({0, static_cast<float>(distance), 0});
        EXPECT_EQ(Run(block), 1);
        EXPECT_EQ(entity->GetActiveMesh(), meshes[mesh]) << distance;
    }
    // Until now the block has returned 1 to go on; this input ends it with 0.
    block->SignalInput(1, true);
    EXPECT_EQ(Run(block), 0);
    EXPECT_TRUE(block->GetOutput(1)->IsActive());
}

TEST_F(MeshBehaviorsTest, VerticesMoveWithinTheirRangeAndBack)
{
    QXMesh* mesh = AddMesh("mesh", {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}});
    QXScene* scene = level->GetLevelScene();
    // Comes before the insertion, so that the scene keeps the vertices as they are now. The reset
    // at the end goes back to them.
    context->GetObjectManager()->StoreSceneEntryFlags(mesh, QXSceneEntryFlags::CaptureStateNow);
    scene->InsertObject(mesh, true);
    entity->SetLocation({5, 5, 5});
    entity->SetScaling({2, 2, 2});

    EXPECT_EQ(RunNew("Vertex Translate", entity, {"1", "2", "0,2,0"}), 0);
    ExpectAt(mesh, 0, {0, 0, 0});
    // The move is given in the world and the entity is scaled by 2, so 2 becomes 1 in the mesh.
    // The location of the entity plays no part, as a move is a direction and not a point.
    ExpectAt(mesh, 2, {2, 1, 0});
    EXPECT_EQ(RunNew("Vertex Translate", entity, {"1", "3", "0,1,0", "Entity"}), 0xA008);
    // Adding 1 to the largest int overflows, and a negative sum could pass for a small range.
    EXPECT_EQ(RunNew("Vertex Translate", entity, {"1", "2147483647", "0,1,0"}), 0xA008);
    EXPECT_EQ(console, "Bad vertices number...\nBad vertices number...\n");

    // The range names vertex 1 alone, yet vertex 2 goes back too: a reset does not stop at the
    // range.
    QXBehavior* reset = Make("Vertex Translate", entity, {"1", "1", "0,7,0"});
    reset->SignalInput(1, true);
    EXPECT_EQ(Run(reset), 0);
    ExpectAt(mesh, 2, {2, 0, 0});
}

TEST_F(MeshBehaviorsTest, TexelsDisplaceVertices)
{
    QXMesh* mesh = AddMesh("mesh", {{0, 1, 0}, {1, 1, 0}, {2, 1, 0}});
    mesh->SetVertexUV(0, 0.1f, 0.1f);
    // Repeats to 0.75, which is the fourth texel of the row and black. The next vertex has no
    // texel at all; its place is not checked, but the lookup must not leave the image.
    mesh->SetVertexUV(1, -0.25f, 0.0f);
    mesh->SetVertexUV(2, INFINITY, NAN);
    mesh->SetVertexNormal(1, {1, 0, 0});
    auto* texture = Create<QXTexture>(QXClassIds::Texture, "heights");
    ASSERT_TRUE(texture->CreateSlotImage(4, 4, 32, 0));
    std::fill_n(texture->SlotPixels(0), 4, 0xFF); // the first texel is white, all others black
    EXPECT_EQ(RunNew("Texture Displace", entity, {"heights"}), 0);
    // A full channel moves a vertex by 51. Black has just its alpha, so this one goes along its
    // normal from 1 to 52.
    ExpectAt(mesh, 1, {52, 1, 0}); // black still has its alpha

    QXBehavior* flat = Make("Texture Displace", entity, {"heights"});
    flat->FetchLocalParam(0)->ParseValueText("FALSE");
    EXPECT_EQ(Run(flat), 0);
    // White has four full channels, 4 * 51 = 204. With this setting the height replaces the old y
    // of 1, or it would be 205.
    ExpectAt(mesh, 0, {0, 204, 0});
}

TEST_F(MeshBehaviorsTest, DisplacedPatchesGetNewNormals)
{
    auto* texture = Create<QXTexture>(QXClassIds::Texture, "heights");
    ASSERT_TRUE(texture->CreateSlotImage(4, 4, 32, 0));
    for (const QXLitMode mode : {QXLitMode::Lit, QXLitMode::Prelit}) {
        RQXPatchMesh* sheet = CreatePatch();
        // The corners lie in the plane y = 0 and the image has one colour throughout, so the sheet
        // stays flat and its true normals have no x.
        for (int i = 0; i < 3; ++i)
            sheet->SetDeformPosition(i, {static_cast<float>(i % 2), 0, static_cast<float>(i / 2)});
        sheet->SetLitMode(mode);
        entity->SelectMesh(sheet);
        sheet->TessellatePatches();
        // Wrong on purpose, and set after the tessellation, which makes the vertex. It goes away
        // if the block works out new normals, as it has to for prelit patches too.
        sheet->SetVertexNormal(0, {1, 0, 0});
        QXBehavior* flatten = Make("Texture Displace", entity, {"heights"});
        flatten->FetchLocalParam(0)->ParseValueText("FALSE");
        EXPECT_EQ(Run(flatten), 0);
        JxVec3 normal;
        sheet->GetVertexNormal(0, normal);
        EXPECT_NEAR(normal.x, 0, 1e-5f) << static_cast<int>(mode);
    }
}

TEST_F(MeshBehaviorsTest, MeshesAreDeformedAlongAnAxis)
{
    // The radius at which a height of 1 turns by 1 / r = pi / 4, or 45 degrees; the root below is
    // both the sine and the cosine of that. The point at x = 1 lies r - 1 = 0.273 from the centre
    // of the bend and ends near (1.08, 0.19).
    const float bendRadius = 4.0f / 3.1415927f;
    const float root = std::sqrt(0.5f);
    const struct
    {
        const char* block;
        std::initializer_list<const char*> inputs;
        JxVec3 expected; ///< where (1, 1, 1) of a box from -1 to 1 goes
    } cases[] = {
        {"Twist", {"0:180", nullptr, "0,0,1"}, {1, -1, 1}},
        {"Twist", {"0:180", "0", "1,0,0"}, {1, 1, -1}},
        {"Taper", {"0.1", "0", "0,0,1"}, {0.95f, 0.95f, 1}},
        {"Taper", {"0.1", "0", "0,0,1", "TRUE", "FALSE"}, {1, 1.05f, 1}},
        {"Taper", {"0.1", "0", "0,1,0"}, {0.95f, 1, 0.95f}},
        {"Stretch", {"0", "0", "0,0,1"}, {1, 1, 1}},
        {"Stretch", {"1", "0", "0,0,1"}, {1, 1, 2}},
        {"Bend", {"0:180", "0", "0,0,1"}, {bendRadius - root * (bendRadius - 1), root * (bendRadius - 1), 1}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.block);
        // Two opposite corners are enough to span the box. Its middle stays, so an end gets half
        // of the whole: a twist of 180 degrees turns z = 1 by 90, and a taper of 0.1 scales by
        // 0.95, or by 1.05 on the curve of the fourth case.
        QXMesh* mesh = AddMesh("mesh", {{1, 1, 1}, {-1, -1, -1}});
        entity->SelectMesh(mesh);
        EXPECT_EQ(RunNew(one.block, entity, one.inputs), 0);
        ExpectAt(mesh, 0, one.expected);
    }

    // The ends of a tube keep their width, wherever it stands and whatever shapes it can take.
    QXBlendShapeData shapes;
    shapes.targets.Resize(1);
    // Belongs to a shape that is not in use. Counted into the extent of the mesh, a delta of 90
    // would move the ends of the tube.
    shapes.targets[0].deltas.PushBack({1, {90, 90, 90}, {}});
    for (int axis = 0; axis < 3; ++axis) {
        JxVec3 points[3];
        for (int i = 0; i < 3; ++i) {
            points[i][axis] = static_cast<float>(10 + 2 * i);
            points[i][(axis + 1) % 3] = 1;
        }
        QXMesh* tube = AddMesh("tube", {points[0], points[1], points[2]});
        entity->SelectMesh(tube);
        shapes.baseVertices.Clear();
        shapes.baseVertices.PushBack({1, points[1], {}});
        tube->SetBlendShapes(shapes);
        const char* const names[] = {"1,0,0", "0,1,0", "0,0,1"};
        EXPECT_EQ(RunNew("Stretch", entity, {"1", "0", names[axis]}), 0);
        for (int i = 0; i < 3; ++i) {
            // A stretch of 1 doubles the distance from the pivot, so 10, 12 and 14 become 20, 24
            // and 28. The middle shrinks to half its width.
            points[i][axis] *= 2;
            points[i][(axis + 1) % 3] = i == 1 ? 0.5f : 1.0f;
            ExpectAt(tube, i, points[i]);
        }
    }

    // Flat along the axis: nothing there can be deformed, and nothing is lost.
    for (const char* block : {"Twist", "Taper", "Stretch", "Bend"}) {
        // The extent along z is 0, and a division by it would leave the vertices without a finite
        // place.
        QXMesh* mesh = AddMesh("flat", {{1, 1, 0}, {-1, -1, 0}});
        entity->SelectMesh(mesh);
        Run(Make(block, entity, {"1", nullptr, "0,0,1"}));
        ExpectAt(mesh, 0, {1, 1, 0});
    }
}

TEST_F(MeshBehaviorsTest, DeformationsStartFromTheFirstShapeAndKeepTheLight)
{
    constexpr std::uint32_t Grey = 0xFFA9A9A9;
    auto* texture = Create<QXTexture>(QXClassIds::Texture, "heights");
    ASSERT_TRUE(texture->CreateSlotImage(4, 4, 32, 0));
    const struct
    {
        const char* name;
        std::initializer_list<const char*> inputs;
    } blocks[] = {{"Twist", {}},
                  {"Taper", {}},
                  {"Stretch", {}},
                  {"Bend", {}},
                  {"Noise", {"7", "0.3", "1,1,1"}},
                  {"Sine Deform", {}},
                  {"Texture Displace", {"heights", "20", "20", "20", "20", "0,0", "-1,-1", "TRUE"}}};
    for (const auto& block : blocks) {
        SCOPED_TRACE(block.name);
        // Loaded objects and copies come without a state in the scene.
        QXMesh* mesh = AddMesh("mesh", {{1, 2, 3}, {-1, -1, -1}});
        mesh->SetVertexNormal(0, {0, 0, 1});
        level->GetLevelScene()->InsertObject(mesh, true);
        entity->SelectMesh(mesh);
        mesh->SetLitMode(QXLitMode::Prelit);
        mesh->SetVertexColor(0, Grey);
        QXBehavior* first = Make(block.name, entity, block.inputs);
        EXPECT_EQ(Run(first), 0);
        JxVec3 deformed;
        mesh->GetVertexPosition(0, deformed);
        // Makes sure that the block moves the vertex, or comparing the two runs would prove
        // nothing.
        EXPECT_GT(JxLengthVec3(deformed - JxVec3{1, 2, 3}), 0.01f);
        // One step away from the first colour, so a second run that put the old colour back or
        // worked out the light anew would show.
        mesh->SetVertexColor(0, Grey - 1);
        // Starts from the kept shape again; from the deformed one the vertex would move on.
        EXPECT_EQ(Run(first), 0);
        ExpectAt(mesh, 0, deformed);
        EXPECT_EQ(mesh->GetVertexColor(0), Grey - 1);
    }
}

TEST_F(MeshBehaviorsTest, DeformationsMeasureWhatTheyDeform)
{
    auto* other = Create<RQX3dEntity>(QXClassIds::Object3d, "other");
    // Its extent differs from that of the entity's mesh, so a block that measured its owner
    // instead of its target would give other vertices.
    other->SelectMesh(Create<QXMesh>(QXClassIds::Mesh));
    other->GetActiveMesh()->SetVertexCount(2);
    other->GetActiveMesh()->SetVertexPosition(0, {50, 60, 70});
    const struct
    {
        const char* name;
        std::initializer_list<const char*> inputs;
    } blocks[] = {{"Twist", {nullptr, nullptr, nullptr, "FALSE"}},
                  {"Twist", {}},
                  {"Taper", {}},
                  {"Taper", {nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, "FALSE"}},
                  {"Stretch", {nullptr, nullptr, nullptr, "FALSE"}},
                  {"Bend", {nullptr, nullptr, nullptr, "FALSE"}}};
    for (const auto& block : blocks) {
        SCOPED_TRACE(block.name);
        JxVec3 expected;
        // The entity has to come first, as its run gives the place that the other two owners must
        // reach.
        for (const QXBeObject* owner : {static_cast<QXBeObject*>(entity), static_cast<QXBeObject*>(level),
                                        static_cast<QXBeObject*>(other)}) {
            QXMesh* mesh = AddMesh("mesh", {{1, 2, 3}, {-1, -1, -1}});
            entity->SelectMesh(mesh);
            QXBehavior* behavior = Make(block.name, owner, block.inputs);
            if (owner != entity)
                Aim(behavior, Create<QXParameter>(QXClassIds::Parameter), "Entity");
            EXPECT_EQ(Run(behavior), 0);
            EXPECT_TRUE(behavior->GetOutput(0)->IsActive());
            if (owner == entity)
                mesh->GetVertexPosition(0, expected);
            ExpectAt(mesh, 0, expected);
        }
    }
}

TEST_F(MeshBehaviorsTest, BentThingsAreLitAlikeAtAllSizes)
{
    JxVec3 expected;
    // The same shape at two sizes, the large one first because it gives the expected normal. A
    // normal turns by the same angle at both, so a measure of fixed length in the calculation
    // would show at 0.01.
    for (const float size : {100.0f, 0.01f}) {
        QXMesh* mesh = AddMesh("mesh", {{0, size, 0}, {0, -size, 0}, {0, 0, size}});
        mesh->SetVertexNormal(0, {0.6f, 0.8f, 0});
        entity->SelectMesh(mesh);
        Run(Make("Bend", entity));
        JxVec3 normal;
        mesh->GetVertexNormal(0, normal);
        if (size > 1)
            expected = normal;
        EXPECT_LT(JxLengthVec3(normal - expected), 0.01f);
    }
}

TEST_F(MeshBehaviorsTest, BentPatchesKeepTheirShapeAndGetNewLight)
{
    RQXPatchMesh* sheet = CreatePatch();
    for (int i = 0; i < 3; ++i)
        sheet->SetDeformPosition(i, {static_cast<float>(i % 2), static_cast<float>(i / 2), 0});
    level->GetLevelScene()->InsertObject(sheet, true);
    entity->SelectMesh(sheet);
    QXBehavior* bend = Make("Bend", entity, {"0:180", "1.57", "0,1,0"});
    FakeRenderContext view(*static_cast<RQXRenderManager*>(context->GetRenderManager()));
    JxVec3 expected;
    // The drawings between the runs work on the bent patches, and neither they nor a repeated run
    // may bend the sheet further. The corner has to stay where the first run put it.
    for (int frame = 0; frame < 4; ++frame) {
        EXPECT_EQ(Run(bend), 0);
        JxVec3 corner;
        sheet->GetDeformPosition(1, corner);
        if (frame == 0)
            expected = corner;
        EXPECT_LT(JxLengthVec3(corner - expected), 1e-4f) << frame;
        EXPECT_TRUE(entity->Draw(&view, 0));
    }
}

TEST_F(MeshBehaviorsTest, PatchesStayInPlaceWhenTheirShapeIsReset)
{
    RQXPatchMesh* sheet = CreatePatch();
    level->GetLevelScene()->InsertObject(sheet, true);
    entity->SelectMesh(sheet);
    entity->AttachMesh(sheet);
    entity->SetLocation({1, 2, 0});
    QXBehavior* twist = Make("Twist", entity, {"0"});
    // A twist of 0 leaves the sheet alone, but this run makes the block keep the first shape.
    EXPECT_EQ(Run(twist), 0);
    // Moves the pivot to the origin of the world while the sheet stays where it is, so the corner
    // now reads (1, 2, 0) in the mesh.
    entity->RebaseOnto(nullptr);
    // Lost again in the next run, which goes back to the first shape. That shape has to follow the
    // new pivot, or the sheet would jump back by the old location of the entity.
    sheet->SetDeformPosition(0, {5, 5, 5});
    EXPECT_EQ(Run(twist), 0);
    JxVec3 corner;
    sheet->GetDeformPosition(0, corner);
    EXPECT_LT(JxLengthVec3(corner - JxVec3{1, 2, 0}), 1e-5f);
}
} // namespace
