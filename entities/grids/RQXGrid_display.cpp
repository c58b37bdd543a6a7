/*
 * Shows the values of a grid's layers as a coloured board with a wireframe below it.
 * BuildDisplayMesh makes a mesh, two materials and a texture, and PaintDisplay adds up the layers'
 * colours in the texture, square by square. The grid keeps a pointer to the mesh alone;
 * GetDisplayObjects finds the rest through the mesh's faces, so building and destroying both
 * depend on the order of the faces. When the grid or a layer reports a change, Draw destroys the
 * display and builds a new one instead of repainting the old.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "behavior/scenes/QXLevel.h"
#include "entities/grids/QXGridManager.h"
#include "entities/grids/RQXGrid.h"
#include "entities/grids/RQXLayer.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/containers/JxString.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>
#include <cmath>

namespace {
/// Neither picked nor saved, and no part of a scene.
constexpr std::uint32_t DisplayFlags =
    QXObjectFlags::WorkingObject | QXObjectFlags::InterfaceObject | QXObjectFlags::NeverSaved;

// The first faces are the board, the others stand around it.
constexpr int BoardVertices = 4;
constexpr int BoardFaces = 2;
// Vertices 0 to 3 are the board's corners at height 1; 4 to 11 lie in pairs near the corners at
// height 0. Faces 2 to 5 are slivers that run up a corner, 6 to 9 slivers along a bottom edge;
// drawn as wireframe they look like single lines.
constexpr std::uint8_t Faces[][3] = {{0, 1, 2}, {0, 2, 3}, {5, 9, 1},  {6, 10, 2}, {7, 11, 3},
                                     {4, 8, 0}, {4, 5, 9}, {5, 6, 10}, {6, 7, 11}, {7, 4, 8}};
constexpr int FaceCount = std::size(Faces);

/// Texels along each side of a square.
constexpr int TexelsPerSquare = 2;
constexpr int SmallestTexture = 16;

// Sides are powers of two of at least 16 texels: 10 squares need 20 texels and get 32, 3 squares
// need 6 and get 16. The texture's size, the UVs and PaintDisplay have to use the same result.
int TexelsFor(int squares)
{
    return std::max(SmallestTexture, static_cast<int>(JxNextPowerOfTwo(TexelsPerSquare * squares)));
}

// The id has to be that of T, as the cast at the end checks nothing. Answers null when the context
// makes no object.
template <class T>
T* MakeDisplayObject(const RQXGrid& grid, QXClassId id, const char* suffix)
{
    JxString name(grid.GetName());
    name.AppendText(suffix);
    QXObject* const object =
        grid.GetContext()->CreateObject(id, name.CStr(), grid.IsDynamic() ? +QXCreationOptions::Dynamic : 0);
    if (object != nullptr)
        object->AddObjectFlags(DisplayFlags);
    return static_cast<T*>(object);
}

void ShapeDisplay(QXMesh& mesh, float width, float length, float alpha)
{
    constexpr float gap = 0.0001f; // keeps the vertices of each corner apart
    const JxVec3 positions[] = {
        {0.0f, 1.0f, 0.0f},          {0.0f, 1.0f, length},        {width, 1.0f, length},
        {width, 1.0f, 0.0f},         {0.0f, 0.0f, gap},           {gap, 0.0f, length},
        {width, 0.0f, length - gap}, {width - gap, 0.0f, 0.0f},   {gap, 0.0f, 0.0f},
        {0.0f, 0.0f, length - gap},  {width - gap, 0.0f, length}, {width, 0.0f, gap}};
    constexpr std::uint32_t opaqueBlack = 0xFF000000;
    const std::uint32_t boardColour = JxComponentsToArgb(1.0f, 1.0f, 1.0f, alpha);
    const std::uint32_t frameColour = JxComponentsToArgb(1.0f, 0.5f, 0.1f, alpha);

    mesh.SetVertexCount(std::size(positions));
    for (int i = 0; i < mesh.GetVertexCount(); ++i) {
        mesh.SetVertexPosition(i, positions[i]);
        // The alpha stays readable in the colour of vertex 0, from where Draw takes it for the
        // next display.
        mesh.SetVertexColor(i, i < BoardVertices ? boardColour : frameColour);
        mesh.SetVertexSpecularColor(i, opaqueBlack);
    }
    // The texture may be larger than the painted part, so the board ends where the paint does: 10
    // squares fill 20 of 32 texels, which gives 0.625.
    const float u = TexelsPerSquare * width / static_cast<float>(TexelsFor(static_cast<int>(width)));
    const float v = TexelsPerSquare * length / static_cast<float>(TexelsFor(static_cast<int>(length)));
    mesh.SetVertexUV(0, 0.0f, 0.0f);
    mesh.SetVertexUV(1, 0.0f, v);
    mesh.SetVertexUV(2, u, v);
    mesh.SetVertexUV(3, u, 0.0f);

    mesh.SetFaceCount(FaceCount);
    for (int i = 0; i < FaceCount; ++i)
        mesh.SetFaceVertexIndices(i, Faces[i][0], Faces[i][1], Faces[i][2]);
    mesh.BuildFaceNormals();
    mesh.SetLitMode(QXLitMode::Prelit);
}

void SetUpBoardMaterial(QXMaterial& material, float alpha)
{
    material.SetAlphaBlend(true);
    material.SetDepthWrite(false);
    material.SetSourceBlend(QXBlendFactor::SourceAlpha);
    material.SetDestBlend(QXBlendFactor::InverseSourceAlpha);
    material.SetTwoSided(true);
    material.SetDiffuse({1.0f, 1.0f, 1.0f, alpha});
    // Nearest filtering keeps the edges of the squares sharp and mixes in nothing from unpainted
    // texels next to the last ones.
    material.SetTextureMagFilter(QXFilterMode::Nearest);
    material.SetTextureMinFilter(QXFilterMode::Nearest);
    material.SetTextureBlendMode(QXTextureBlendMode::ModulateAlpha);
}

void SetUpFrameMaterial(QXMaterial& material)
{
    material.SetFillMode(QXFillMode::Wireframe);
    material.SetTwoSided(true);
    material.SetDiffuse({1.0f, 1.0f, 1.0f, 1.0f});
}

struct PaintedLayer
{
    const RQXLayer* layer = nullptr;
    JxColor colour;
    bool hasTwoBits = false;
};

/// The layers' colours, each as bright as the layer's value, add up.
std::uint32_t ColourOfSquare(const JxArray<PaintedLayer>& layers, int column, int row)
{
    constexpr int brightest = 255;
    // Values 0 to 3 spread over the whole range: 1 gives 85, 2 gives 170 and 3 gives 255.
    constexpr int brightnessOfOne = brightest / 3; // for values of two bits
    double red = 0.0, green = 0.0, blue = 0.0;
    for (const auto& [layer, colour, hasTwoBits] : layers) {
        std::uint32_t value = 0;
        layer->GetSquare(column, row, value);
        // Negative values darken what other layers add.
        const float brightness = static_cast<float>(static_cast<std::int32_t>(value)) *
                                 static_cast<float>(hasTwoBits ? brightnessOfOne : 1);
        red += std::trunc(brightness * colour.r);
        green += std::trunc(brightness * colour.g);
        blue += std::trunc(brightness * colour.b);
    }
    // Sums are limited before the conversion, since a negative or huge double may have no defined
    // value as an unsigned integer. Two layers that add 200 and 100 end at 255.
    const auto byteOf = [](double sum) {
        return sum > 0.0 ? static_cast<std::uint32_t>(std::min<double>(sum, brightest)) : 0;
    };
    return 0xFF000000 | byteOf(red) << 16 | byteOf(green) << 8 | byteOf(blue);
}
} // namespace

QXMesh* RQXGrid::BuildDisplayMesh(float alpha)
{
    // An existing display is selected as it is, neither repainted nor given the new alpha; whoever
    // wants that calls DestroyDisplayMesh first, as Draw does.
    if (displayMesh != nullptr)
        return SelectMesh(displayMesh);
    if (GetContext() == nullptr)
        return nullptr;
    auto* const mesh = MakeDisplayObject<QXMesh>(*this, QXClassIds::Mesh, " mesh");
    auto* const board = MakeDisplayObject<QXMaterial>(*this, QXClassIds::Material, " material");
    auto* const frame = MakeDisplayObject<QXMaterial>(*this, QXClassIds::Material, " material2");
    auto* const texture = MakeDisplayObject<QXTexture>(*this, QXClassIds::Texture, " texture");
    if (mesh == nullptr || board == nullptr || frame == nullptr || texture == nullptr)
        return nullptr;

    ShapeDisplay(*mesh, static_cast<float>(width), static_cast<float>(length), alpha);
    SetUpBoardMaterial(*board, alpha);
    SetUpFrameMaterial(*frame);
    for (int i = 0; i < FaceCount; ++i)
        mesh->SetFaceMaterial(i, i < BoardFaces ? board : frame);
    board->SetMainTexture(texture);
    // Has to be set before the loop over GetDisplayObjects below, which starts from this pointer.
    displayMesh = mesh;
    isDisplayStale = false;

    texture->Create(TexelsFor(width), TexelsFor(length));
    texture->SetStoredPixelFormat(JxPixelFormats::Bgr565);
    // PaintDisplay relies on both and checks neither.
    if (GetManager() == nullptr || texture->SlotPixels(0) == nullptr)
        return nullptr;
    PaintDisplay(*texture);
    if (QXLevel* const level = GetContext()->GetCurrentLevel()) {
        for (QXObject* const object : GetDisplayObjects())
            level->AddObject(object);
    }
    mesh->ForceTransparent(true);
    return SelectMesh(mesh);
}

// Face 0 leads to the board's material and through it to the texture, face 2 to the frame's
// material. This holds as long as the faces keep the materials that BuildDisplayMesh gave them.
std::array<QXObject*, 4> RQXGrid::GetDisplayObjects() const
{
    if (displayMesh == nullptr)
        return {};
    QXMaterial* const board = displayMesh->GetFaceMaterial(0);
    QXMaterial* const frame = displayMesh->GetFaceMaterial(BoardFaces);
    return {displayMesh, board, frame, board != nullptr ? board->GetTexture() : nullptr};
}

void RQXGrid::DestroyDisplayMesh()
{
    if (displayMesh == nullptr || GetContext()->IsClearingAll())
        return;
    // Collected first, because the way to the materials and the texture leads through displayMesh,
    // which is null by the time the objects are destroyed.
    JxArray<QXObjectId> ids;
    for (const QXObject* const object : GetDisplayObjects()) {
        if (object != nullptr)
            ids.PushBack(object->GetId());
    }
    DetachMesh(displayMesh);
    displayMesh = nullptr;
    GetContext()->DestroyObjects(ids.begin(), ids.Count());
}

void RQXGrid::PaintDisplay(QXTexture& texture)
{
    const QXGridManager& manager = *GetManager();
    JxArray<PaintedLayer> painted;
    for (int i = 0; i < LayerCount(); ++i) {
        RQXLayer* const layer = LayerAt(i);
        if (layer == nullptr)
            continue;
        // Hidden layers are told as well: IsDisplayCurrent asks them too, and one just switched
        // off would otherwise have the display rebuilt at each drawing.
        layer->DisplayPainted();
        if (layer->IsShown())
            painted.PushBack(
                {layer, manager.GetLayerTypeColour(layer->GetType()),
                 manager.GetLayerTypeParameterGuid(layer->GetType()) == QXGridManager::TwoBitValues});
    }

    const int texelsPerRow = TexelsFor(width);
    auto* const texels = reinterpret_cast<std::uint32_t*>(texture.SlotPixels(0));
    for (int row = 0; row < length; ++row) {
        for (int column = 0; column < width; ++column) {
            std::uint32_t* const first = texels + TexelsPerSquare * (row * texelsPerRow + column);
            const std::uint32_t colour = ColourOfSquare(painted, column, row);
            for (int y = 0; y < TexelsPerSquare; ++y)
                std::fill_n(first + y * texelsPerRow, TexelsPerSquare, colour);
        }
    }
    texture.MarkChanged(0);
}

bool RQXGrid::IsDisplayCurrent() const
{
    if (isDisplayStale)
        return false;
    for (int i = 0; i < LayerCount(); ++i) {
        const RQXLayer* const layer = LayerAt(i);
        if (layer != nullptr && !layer->IsDisplayCurrent())
            return false;
    }
    return true;
}

bool RQXGrid::Draw(QXRenderContext* renderContext, std::uint32_t drawFlags)
{
    if (IsShown() && displayMesh != nullptr && GetManager() != nullptr && !IsDisplayCurrent()) {
        const float alpha = JxColor::FromARGB(displayMesh->GetVertexColor(0)).a;
        // BuildDisplayMesh would only select the old mesh if it were still there.
        DestroyDisplayMesh();
        BuildDisplayMesh(alpha);
    }
    return RQX3dEntity::Draw(renderContext, drawFlags);
}
