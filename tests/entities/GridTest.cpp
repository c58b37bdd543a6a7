/*
 * Checks RQXGrid and its RQXLayer objects: the mapping of points to squares, the values in the
 * layers, the painted display, copies, files and saved states. A grid asks the manager registered
 * with the engine context about its layer types, so the fixture registers a fake one whose types
 * the tests can read and replace. Values go into a layer by column and row. Showing the grid
 * builds a mesh with a texture, and a later change of values gets into that texture with the next
 * Draw. Adding returns null when it is refused, while removing and classifying return 0 or -11.
 */
#include "entities/grids/RQXGrid.h"

#include "Sources/files/QXFile.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/objects/QXObjectState.h"
#include "entities/grids/QXGridManager.h"
#include "entities/grids/RQXLayer.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

namespace {
// Sets all flags, so that no part of the state is left out.
constexpr std::uint32_t WholeState = ~0u;

/// Types are numbered from 1. Belongs to the engine context.
class FakeGridManager final : public QXGridManager
{
public:
    struct Type
    {
        std::string name;
        JxColor colour;
        QXGuid parameter;
    };

    explicit FakeGridManager(QXEngineContext* context) : QXGridManager(context, Guid, "fake grid manager")
    {
        // Objects of the context find the manager through this registration, so the tests don't
        // have to hand it to the grid.
        context->RegisterManager(this);
    }

    int GetLayerTypeByName(const char* name) const override
    {
        // The number is the index plus 1, which leaves 0 for a name that isn't known.
        for (std::size_t i = 0; i < types.size(); ++i) {
            if (types[i].name == name)
                return static_cast<int>(i + 1);
        }
        return 0;
    }
    const char* GetLayerTypeName(int type) const override
    {
        // Numbers outside 1 to the count give null. The functions below that take a type index
        // without this check and need a valid number.
        return type > 0 && type <= static_cast<int>(types.size()) ? types[type - 1].name.c_str() : nullptr;
    }
    int RegisterLayerType(const char* name) override
    {
        types.push_back({name, {}, {}});
        // The new size is the number of the type just added: the third type gets 3. Names aren't
        // compared, so registering one twice makes two types.
        return static_cast<int>(types.size());
    }
    void SetLayerTypeParameterGuid(int type, const QXGuid& guid) override
    {
        types[type - 1].parameter = guid;
    }
    QXGuid GetLayerTypeParameterGuid(int type) const override { return types[type - 1].parameter; }
    void SetLayerTypeColour(int type, const JxColor& colour) override { types[type - 1].colour = colour; }
    JxColor GetLayerTypeColour(int type) const override { return types[type - 1].colour; }
    int GetClassificationCategory() const override
    {
        // Looked up by name on each call, so a test may add the category after the manager exists.
        return GetContext()->GetAttributeManager()->GetCategoryIndex("Grid Classification");
    }
    // Keeps the order and repetitions of the calls, so a test can see which types were reported
    // while saving, and how often.
    void NoteSavedLayerType(int type) override { savedTypes.push_back(type); }

    // The order matters, since tests use the numbers directly: Height is 1, Access is 2.
    std::vector<Type> types{{"Height", {1.0f, 0.5f, 0.0f, 1.0f}, {}},
                            {"Access", {1.0f, 0.0f, 0.0f, 1.0f}, TwoBitValues}};
    std::vector<int> savedTypes;
};

class Grid : public RenderEngineTest
{
protected:
    Grid()
    {
        grids = new FakeGridManager(context);
        grid = Create<RQXGrid>(QXClassIds::Grid, "Board");
        // 9 by 4 squares over 18 by 4 units, so a square is 2 wide and 1 deep.
        grid->SetDimensions(9, 4, 18.0f, 4.0f);
    }

    // Neighbouring squares are two texels apart: square (1, 2) is read at texel (3, 5). The grid
    // has to be shown, since a hidden one has no mesh to ask.
    static std::uint32_t TexelAt(const RQXGrid& grid, int column, int row)
    {
        QXTexture* const texture = grid.GetActiveMesh()->GetFaceMaterial(0)->GetTexture();
        return texture->PixelAt(2 * column + 1, 2 * row + 1, 0);
    }
    static std::uint32_t ValueAt(const RQXLayer& layer, int column, int row)
    {
        // 99 is a value that the tests don't store, so it would show up if GetSquare wrote
        // nothing.
        std::uint32_t value = 99;
        layer.GetSquare(column, row, value);
        return value;
    }
    // Counts what the display is made of, to show whether repainting or destroying a grid changes
    // the number of these objects.
    int CountHelpers() const
    {
        return context->CountObjectsOfClass(QXClassIds::Mesh) +
               context->CountObjectsOfClass(QXClassIds::Texture);
    }

    FakeGridManager* grids;
    RQXGrid* grid;
};

TEST_F(Grid, SquaresCoverItsSize)
{
    grid->SetLocation({100.0f, 5.0f, 0.0f});
    int column = 0, row = 0;
    // The point is 3 to the right of the grid's corner, and 3 / 2 = 1.5 gives column 1; z = 2.5
    // gives row 2. It lies 10 above the grid, at the top of its box, for which the result is 1.
    EXPECT_FLOAT_EQ(grid->GetSquareAt({103.0f, 15.0f, 2.5f}, column, row), 1.0f);
    EXPECT_EQ(column, 1);
    EXPECT_EQ(row, 2);
    // This x is half a square to the left of the grid and still gives column 0. The z is far
    // beyond what an int can hold.
    grid->GetSquareAt({99.0f, 0.0f, 1e20f}, column, row);
    EXPECT_EQ(column, 0);
    JxVec3 centre;
    // The centre is (1 + 0.5) × 2 = 3 along x and (2 + 0.5) × 1 = 2.5 along z from the corner, at
    // the grid's own height.
    grid->GetSquareCentre(centre, 1, 2);
    EXPECT_EQ(centre, (JxVec3{103.0f, 5.0f, 2.5f}));
    EXPECT_EQ(grid->GetBox(false).max, (JxVec3{118.0f, 15.0f, 4.0f}));

    grid->SetHeightScale(3.0f);
    // The width is clamped before the size of a square is worked out: 64 / 128 = 0.5, and 50 / 50
    // = 1. The 3 between them is the height scale.
    grid->SetDimensions(200, 50, 64.0f, 50.0f);
    EXPECT_NE(console.find("Grid width can not be larger than 128, clamping the value to 128"),
              std::string::npos);
    EXPECT_EQ(grid->GetWidth(), 128);
    JxVec3 scaling;
    grid->GetScaling(scaling);
    EXPECT_EQ(scaling, (JxVec3{0.5f, 3.0f, 1.0f}));
    // Counts of zero or less are refused as a whole, so the size of 1 by 1 doesn't take effect
    // either.
    grid->SetDimensions(0, -1, 1.0f, 1.0f);
    grid->GetScaling(scaling);
    EXPECT_EQ(scaling, (JxVec3{0.5f, 3.0f, 1.0f}));
}

TEST_F(Grid, HasOneLayerOfEachType)
{
    RQXLayer* const height = grid->AddLayerByName("Height");
    ASSERT_NE(height, nullptr);
    // Refused for three reasons in turn: there is a Height layer already, no type has the number
    // 3, and type 2 isn't accepted with a second argument of 1.
    EXPECT_EQ(grid->AddLayer(1), nullptr);
    EXPECT_EQ(grid->AddLayer(3), nullptr);
    EXPECT_EQ(grid->AddLayer(2, 1), nullptr);
    EXPECT_EQ(grid->LayerCount(), 1);
    EXPECT_EQ(grid->FindLayerByName("Height"), height);

    EXPECT_TRUE(height->SetSquare(8, 3, 7));
    EXPECT_FALSE(height->SetSquare(9, 0, 7));
    EXPECT_EQ(ValueAt(*height, 8, 3), 7u);
    // Column 9 is outside the grid. The read gives 0 rather than leaving the 99 of ValueAt.
    EXPECT_EQ(ValueAt(*height, 9, 3), 0u);
    // Changing the number of squares clears the values, even those of squares that exist before
    // and after.
    grid->SetDimensions(10, 4, 10.0f, 4.0f);
    EXPECT_EQ(ValueAt(*height, 8, 3), 0u);
    // Squares that the layer doesn't have yet are those of the grid, too.
    JxArray<std::uint32_t> few(2);
    few.PushBack(5);
    few.PushBack(6);
    // The layer takes over the array with 2 values for 40 squares. They belong to the first two
    // columns of row 0, and the rest reads as 0.
    height->SetSquareArray(std::move(few));
    std::uint32_t value = 99;
    EXPECT_TRUE(height->GetSquare(9, 3, value));
    EXPECT_EQ(value, 0u);
    // The last of the 40 squares, far behind the two values given. The unchecked calls need
    // storage for it, and the two values have to survive.
    height->SetSquareUnchecked(9, 3, 7);
    EXPECT_EQ(height->GetSquareUnchecked(9, 3), 7u);
    EXPECT_EQ(ValueAt(*height, 1, 0), 6u);
    EXPECT_EQ(ValueAt(*height, 2, 0), 0u);

    EXPECT_EQ(grid->RemoveLayerByName("Access"), -11);
    EXPECT_EQ(grid->RemoveLayerByName("Height"), 0);
    EXPECT_EQ(grid->LayerCount(), 0);
    grid->AddLayer(1);
    // Destroying a layer directly takes it out of its grid, so of the two layers one is left.
    // Destroying the grid then takes that one along.
    context->DestroyObject(grid->AddLayer(2));
    EXPECT_EQ(grid->LayerCount(), 1);
    context->DestroyObject(grid);
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Layer), 0);
}

TEST_F(Grid, AcceptsObjectsOfItsClassification)
{
    QXAttributeManager& attributes = *context->GetAttributeManager();
    attributes.AddCategory("Grid Classification", 0);
    for (const char* name : {"Walker", "Swimmer", "Red"})
        attributes.RegisterAttributeType(name, {}, QXClassIds::BeObject, 0);
    // Walker and Swimmer belong to the category that the manager names; Red is left out of it on
    // purpose.
    attributes.SetAttributeCategory(attributes.GetAttributeTypeByName("Walker"), "Grid Classification");
    attributes.SetAttributeCategory(attributes.GetAttributeTypeByName("Swimmer"), "Grid Classification");
    RQX3dEntity* const entity = CreateEntity();
    entity->SetAttribute(attributes.GetAttributeTypeByName("Swimmer"));
    entity->SetAttribute(attributes.GetAttributeTypeByName("Red"));

    EXPECT_EQ(grid->AddClassificationByName("Walker"), 0);
    EXPECT_EQ(grid->AddClassificationByName("Walker"), -11);
    grid->AddClassificationByName("Red");
    // The entity has Red and the grid lists Red, but attributes outside the category don't count.
    EXPECT_FALSE(grid->AcceptsObject(entity));
    grid->AddClassificationByName("Swimmer");
    // One shared classification is enough: the entity isn't a Walker.
    EXPECT_TRUE(grid->AcceptsObject(entity));
    EXPECT_EQ(grid->RemoveClassificationByName("Swimmer"), 0);
    EXPECT_EQ(grid->RemoveClassificationByName("Swimmer"), -11);
    EXPECT_FALSE(grid->AcceptsObject(entity));
}

TEST_F(Grid, PaintsTheValuesOfItsLayers)
{
    RQXLayer* const height = grid->AddLayerByName("Height");
    RQXLayer* const access = grid->AddLayerByName("Access");
    height->SetSquare(1, 2, 100);
    access->SetSquare(2, 2, 3);
    access->SetSquare(1, 2, 2);
    grid->SetVisibility(0);
    EXPECT_EQ(grid->GetActiveMesh(), nullptr);
    // Showing the grid builds the mesh and paints the values set so far, without a Draw.
    grid->SetVisibility(1);
    ASSERT_NE(grid->GetActiveMesh(), nullptr);
    EXPECT_EQ(TexelAt(*grid, 0, 0), 0xFF000000u);
    // 3 is the highest two-bit value and gives the full red of the Access colour.
    EXPECT_EQ(TexelAt(*grid, 2, 2), 0xFFFF0000u);
    // Layers add up. Height's 100 times its colour gives red 100 and green 50, which is 0x32; the
    // red of Access comes on top and the sum stops at 255.
    EXPECT_EQ(TexelAt(*grid, 1, 2), 0xFFFF3200u); // more red than there is
    const QXTexture* const texture = grid->GetActiveMesh()->GetFaceMaterial(0)->GetTexture();
    // Two texels for each square take at least 18 by 8, and the sides are powers of two above
    // that.
    EXPECT_EQ(texture->ImageWidth(), 32);
    EXPECT_EQ(texture->ImageHeight(), 16);

    FakeRenderContext view(*manager);
    const int helpers = CountHelpers();
    height->SetSquare(0, 0, 255);
    access->SetVisible(false);
    grid->Draw(&view, 0);
    // 255 × 0.5 is 127.5, cut off to 0x7F. The hidden Access layer no longer adds its red to
    // square (2, 2) below.
    EXPECT_EQ(TexelAt(*grid, 0, 0), 0xFFFF7F00u);
    EXPECT_EQ(TexelAt(*grid, 2, 2), 0xFF000000u);
    EXPECT_EQ(grid->GetActiveMesh()->GetVertexColor(0) >> 24, 0x80u);
    // Draw repaints the texture it has, so the count of meshes and textures stays the same.
    EXPECT_EQ(CountHelpers(), helpers);
    access->SetVisible(true);
    // Height values are read as signed, so this one takes away red: 255 - 100 = 155, or 0x9B,
    // where Access has its 3. Square (3, 2) has nothing to take from and stops at 0.
    height->SetSquare(2, 2, static_cast<std::uint32_t>(-100));
    height->SetSquare(3, 2, static_cast<std::uint32_t>(-100));
    grid->Draw(&view, 0);
    EXPECT_EQ(TexelAt(*grid, 2, 2), 0xFF9B0000u); // darker by 100
    EXPECT_EQ(TexelAt(*grid, 3, 2), 0xFF000000u);
    grid->RemoveLayer(2);
    grid->Draw(&view, 0);
    EXPECT_EQ(TexelAt(*grid, 2, 2), 0xFF000000u);

    // Nothing stays behind, and nobody keeps what is gone.
    context->DestroyObject(grid->GetActiveMesh());
    // The mesh was destroyed behind the grid's back, so the grid must have let go of it before it
    // draws. Hiding and showing then gives it a display again, which goes away with the grid.
    grid->Draw(&view, 0);
    grid->SetVisibility(0);
    grid->SetVisibility(1);
    context->DestroyObject(grid);
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Mesh), 0);
}

TEST_F(Grid, CopiesHaveLayersAndDisplayOfTheirOwn)
{
    grid->SetVisibility(0);
    grid->SetVisibility(1);
    RQXLayer* const height = grid->AddLayerByName("Height");
    height->SetSquare(1, 1, 5);
    QXMesh* const display = grid->GetActiveMesh();
    auto* const copy = static_cast<RQXGrid*>(context->CopyObject(grid));
    ASSERT_NE(copy, nullptr);
    // Copying may not hand the original's mesh to the copy or add one to the original.
    EXPECT_EQ(grid->GetActiveMesh(), display);
    EXPECT_EQ(grid->MeshCount(), 1);
    ASSERT_NE(copy->GetActiveMesh(), nullptr);
    EXPECT_NE(copy->GetActiveMesh(), display);
    EXPECT_EQ(copy->MeshCount(), 1);
    ASSERT_EQ(copy->LayerCount(), 1);
    RQXLayer* const copied = copy->LayerAt(0);
    EXPECT_NE(copied, height);
    // The copied layer has to name its new grid; with the old id it would point to a grid that is
    // destroyed below.
    EXPECT_EQ(copied->GetGridId(), copy->GetId());
    context->DestroyObject(grid);
    EXPECT_EQ(ValueAt(*copied, 1, 1), 5u);
}

TEST_F(Grid, KeepsItsLayersInFilesAndStates)
{
    grid->SetVisibility(0);
    grid->SetVisibility(1);
    grid->SetGridValue2(-3);
    RQXLayer* const access = grid->AddLayerByName("Access");
    access->SetSquare(8, 3, 2);
    access->SetVisible(false);
    // Taken while the grid has its 9 by 4 squares; the last part of the test goes back to it.
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(grid, WholeState);

    const TempFolder folder;
    ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {grid}), 0);
    // Saving reports the type of the grid's one layer to the manager, and does so once.
    EXPECT_EQ(grids->savedTypes, std::vector{2});
    const SceneFileReader file(folder.File("scene.zko"));
    // The display is left out of the file, although the grid is shown while it is saved.
    EXPECT_EQ(file.Count(QXClassIds::Mesh), 0);
    // With no types known, loading has to register what the layer needs. The old list is kept for
    // the grid that is still there.
    const std::vector<FakeGridManager::Type> known = std::exchange(grids->types, {});
    RQXGrid* loaded = nullptr;
    for (QXObject* object : file.LoadInto(*context)) {
        if (object->ClassId() == QXClassIds::Grid)
            loaded = static_cast<RQXGrid*>(object);
    }
    ASSERT_NE(loaded, nullptr);
    ASSERT_NE(loaded, grid);
    EXPECT_EQ(loaded->GetWidth(), 9);
    EXPECT_EQ(loaded->GetGridValue2(), -3);
    ASSERT_EQ(loaded->LayerCount(), 1);
    EXPECT_EQ(loaded->LayerAt(0)->GetGridId(), loaded->GetId());
    EXPECT_EQ(ValueAt(*loaded->LayerAt(0), 8, 3), 2u);
    EXPECT_FALSE(loaded->LayerAt(0)->IsShown());
    // Access was type 2 when saved and is now type 1, so a layer's type has to be found by name
    // and not by its saved number.
    ASSERT_EQ(grids->types.size(), 1u); // made again from the file
    EXPECT_EQ(grids->types[0].name, "Access");
    EXPECT_EQ(grids->types[0].colour, (JxColor{1.0f, 0.0f, 0.0f, 1.0f}));
    EXPECT_EQ(grids->types[0].parameter, QXGridManager::TwoBitValues);

    // The first grid's layer still counts on Access being type 2, so the list comes back before
    // its state is read.
    grids->types = known;
    // Clears the values, so the 2 found below can only come from the state. It is read through the
    // old pointer: loading fills the layer that exists.
    grid->SetDimensions(3, 3, 3.0f, 3.0f);
    EXPECT_EQ(QXLoadObjectState(grid, state.get()), 0);
    EXPECT_EQ(grid->GetWidth(), 9);
    EXPECT_EQ(ValueAt(*access, 8, 3), 2u);
}

TEST_F(Grid, LayersOfOldAndDamagedFilesAreRead)
{
    RQXLayer* const layer = grid->AddLayerByName("Height");
    const std::unique_ptr<QXSceneFile> file = context->CreateSceneFile();
    const auto load = [&](int version) {
        // The chunk is a temporary that lives until the end of this whole statement, so LoadState
        // may use the plain pointer.
        return layer->LoadState(MakeChunk(1,
                                          [&](QXChunk& chunk) {
                                              chunk.BeginSection(0x10);
                                              chunk.PutObject(grid);
                                              chunk.PutInt(0);
                                              chunk.PutInt(version);
                                              chunk.PutDword(0xFF0000FF);
                                              // From version 2 on there is one more value, and the
                                              // 0 hides the layer. Without it the layer is shown.
                                              if (version > 1)
                                                  chunk.PutDword(0);
                                              const std::uint32_t values[] = {4, 5};
                                              chunk.PutBlock(sizeof(values), values);
                                          })
                                    .get(),
                                file.get());
    };
    // Hidden first, so that being shown afterwards is the work of the load.
    layer->SetVisible(false);
    EXPECT_EQ(load(1), 0);
    EXPECT_TRUE(layer->IsShown());
    // The colour 0xFF0000FF is opaque blue, with alpha in the top byte. Reading a layer also sets
    // the colour of its type in the manager.
    EXPECT_EQ(grids->types[0].colour.b, 1.0f);
    EXPECT_EQ(ValueAt(*layer, 1, 0), 5u);
    EXPECT_EQ(ValueAt(*layer, 2, 0), 0u); // the file has less than the grid
    EXPECT_EQ(load(2), 0);
    EXPECT_FALSE(layer->IsShown());
    EXPECT_EQ(grids->types[0].parameter, QXGridManager::OldValues);

    // A layer in this format has no array of squares, and saving and loading have to get along
    // without one.
    layer->SetFormat(1);
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(layer, WholeState);
    EXPECT_EQ(QXLoadObjectState(layer, state.get()), 0);
    EXPECT_EQ(layer->GetSquareArray(), nullptr);
}

TEST_F(Grid, DoesWithoutAManager)
{
    // From here on the pointer in the fixture is dangling and may not be used. Grid and layer have
    // to notice that the manager is gone.
    delete grids;
    EXPECT_EQ(grid->AddLayerByName("Height"), nullptr);
    EXPECT_EQ(grid->RemoveLayer(1), -11);
    EXPECT_FALSE(grid->AcceptsObject(grid));
    grid->SetVisibility(0);
    grid->SetVisibility(1);
    EXPECT_EQ(grid->GetActiveMesh(), nullptr);
    auto* const layer = Create<RQXLayer>(QXClassIds::Layer);
    EXPECT_EQ(layer->SaveState(nullptr, WholeState), nullptr);
    const TempFolder folder;
    // The layer has no state to give, yet saving it along with the grid still succeeds.
    ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {grid, layer}), 0);
    context->DestroyObject(grid);
    EXPECT_EQ(CountHelpers(), 0);
}
} // namespace
