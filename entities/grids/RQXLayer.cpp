/*
 * Holds one 32-bit value per square of a grid, row after row, and asks the grid for the size
 * whenever it is needed. The array may therefore be shorter than the grid: reading gives 0 for
 * what it lacks, while writing and saving extend it through FitSquares where necessary. Changes of
 * values or visibility clear isDisplayCurrent, which makes the grid renew its display. Type
 * numbers hold for one run, so LoadState finds the type by the layer's name and hands the colour
 * and GUID from files to the grid manager.
 */
#include "entities/grids/RQXLayer.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "entities/grids/QXGridManager.h"
#include "entities/grids/RQXGrid.h"

#include <algorithm>
#include <cstring>

namespace {
/// The section of the chunk, and the save flag that asks for it outside of files.
constexpr std::uint32_t LayerSection = 0x10;

/// What a file tells of the layer's type has grown.
struct TypeVersions
{
    // A file has the fields up to its version: 2 brings colour and flags but no GUID, for which
    // LoadState takes OldValues.
    enum : std::int32_t
    {
        Colour = 1,
        Flags = 2,
        ParameterGuid = 3,
        Current = ParameterGuid,
    };
};

constexpr std::uint32_t Visible = 1;
constexpr std::uint32_t DataOption = 1;

/// As saved chunks count it.
constexpr int OwnSize = 24;
} // namespace

QXClassId RQXLayer::ClassId() const
{
    return QXClassIds::Layer;
}

int RQXLayer::MemorySize() const
{
    return QXObject::MemorySize() + OwnSize;
}

bool RQXLayer::IsShown() const
{
    return (layerFlags & Visible) != 0;
}

void RQXLayer::SetVisible(bool on)
{
    layerFlags = on ? layerFlags | Visible : layerFlags & ~Visible;
    isDisplayCurrent = false;
}

int RQXLayer::SetType(int newType)
{
    type = newType;
    return type;
}

int RQXLayer::GetType() const
{
    return type;
}

// Format 0 is the one whose squares are saved and loaded. The array stays as it is.
void RQXLayer::SetFormat(int newFormat)
{
    format = newFormat;
}

int RQXLayer::GetFormat() const
{
    return format;
}

// Squares

int RQXLayer::SquareCount() const
{
    return grid != nullptr ? grid->GetWidth() * grid->GetLength() : 0;
}

int RQXLayer::IndexOf(int column, int row) const
{
    // Column and row are checked apart, since on a grid 10 wide column 12 of row 0 would otherwise
    // be index 12, the square at column 2 of row 1.
    if (grid == nullptr || column < 0 || column >= grid->GetWidth() || row < 0 || row >= grid->GetLength())
        return -1;
    return column + row * grid->GetWidth();
}

/// As many as the grid has: it may have changed, and files may hold fewer. New ones are 0.
void RQXLayer::FitSquares()
{
    const int known = squares.Count();
    // Values keep their index, not their square: index 12 is column 2 of row 1 at a width of 10,
    // but column 4 of row 1 at a width of 8.
    squares.Resize(SquareCount());
    if (known < squares.Count())
        std::fill(squares.begin() + known, squares.end(), 0);
}

void RQXLayer::ClearSquares()
{
    // With nothing left, FitSquares fills the whole array with 0.
    squares.Free();
    FitSquares();
}

void RQXLayer::SetSquareUnchecked(int column, int row, std::uint32_t value)
{
    // Outside the grid nothing is stored, and the caller isn't told.
    SetSquare(column, row, value);
}

std::uint32_t RQXLayer::GetSquareUnchecked(int column, int row) const
{
    std::uint32_t value = 0;
    GetSquare(column, row, value);
    return value;
}

bool RQXLayer::SetSquare(int column, int row, std::uint32_t value)
{
    const int index = IndexOf(column, row);
    if (index < 0)
        return false;
    if (index >= squares.Count())
        FitSquares();
    squares[index] = value;
    isDisplayCurrent = false;
    return true;
}

bool RQXLayer::GetSquare(int column, int row, std::uint32_t& value) const
{
    const int index = IndexOf(column, row);
    // A square of the grid that the array doesn't reach gives 0 and still answers true; outside
    // the grid, value becomes 0 as well.
    value = index >= 0 && index < squares.Count() ? squares[index] : 0;
    return index >= 0;
}

// The pointer holds until the array is next resized or replaced. Values written through it don't
// clear isDisplayCurrent.
std::uint32_t* RQXLayer::GetSquareArray()
{
    // Layers of other formats may have none at all.
    if (squares.Count() < SquareCount() && (format == 0 || !squares.IsEmpty()))
        FitSquares();
    return squares.begin();
}

void RQXLayer::SetSquareArray(JxArray<std::uint32_t>&& values)
{
    // An array shorter than the grid will do, as the missing squares count as 0.
    squares = std::move(values);
    isDisplayCurrent = false;
}

// Grid

void RQXLayer::SetGrid(QXObjectId newGrid)
{
    // First the grid, then the squares, whose number comes from it.
    AttachToGrid(newGrid);
    ClearSquares();
    isDisplayCurrent = false;
}

// Unlike SetGrid, keeps the values. An id without a grid detaches the layer.
RQXGrid* RQXLayer::AttachToGrid(QXObjectId newGrid)
{
    QXObject* const object = GetContext() != nullptr ? GetContext()->GetObject(newGrid) : nullptr;
    grid = QXCastObject<RQXGrid>(object, QXClassIds::Grid);
    return grid;
}

QXObjectId RQXLayer::GetGridId() const
{
    return grid != nullptr ? grid->GetId() : 0;
}

void RQXLayer::DropPendingDeletions()
{
    if (grid != nullptr && grid->IsMarkedForDeletion())
        grid = nullptr;
}

QXResult RQXLayer::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXObject::RemapReferences(walk);
    if (result == QXResults::Ok)
        grid = static_cast<RQXGrid*>(walk.GetCopy(grid));
    return result;
}

QXResult RQXLayer::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const RQXLayer&>(from);
    // Set before ClearSquares below, which sizes the array by it.
    grid = source.grid;
    type = source.type;
    format = source.format;
    layerFlags = source.layerFlags;
    if ((walk.GetClassOptions(QXClassIds::Layer) & DataOption) != 0)
        squares = source.squares;
    else
        ClearSquares();
    return QXResults::Ok;
}

// Saving and loading

std::unique_ptr<QXChunk> RQXLayer::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    QXGridManager* const manager = QXGetGridManager(GetContext());
    if (manager == nullptr)
        return nullptr;
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(QXObject::SaveState(file, flags), QXClassIds::Layer, file);
    if (file != nullptr || (flags & LayerSection) != 0) {
        chunk->BeginSection(LayerSection);
        chunk->PutObject(grid);
        if (file == nullptr)
            chunk->PutInt(type);
        chunk->PutInt(format);
        if (file != nullptr) {
            chunk->PutInt(TypeVersions::Current);
            chunk->PutDword(JxColorToArgb(manager->GetLayerTypeColour(type)));
            chunk->PutGuid(manager->GetLayerTypeParameterGuid(type));
        }
        chunk->PutDword(layerFlags);
        if (format == 0 && grid != nullptr) {
            // Makes the block hold a value for every square, even if fewer were loaded or set.
            FitSquares();
            chunk->PutBlock(squares.Count() * 4, squares.begin());
        }
    }
    if (file != nullptr)
        manager->NoteSavedLayerType(type);
    chunk->Finish();
    return chunk;
}

QXResult RQXLayer::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    if (!chunk->FindSection(LayerSection))
        return chunk->LoadResult();
    QXGridManager* const manager = QXGetGridManager(GetContext());
    if (manager == nullptr)
        return QXResults::NotFound;

    // The numbers of the types differ from run to run.
    type = manager->GetLayerTypeByName(GetName());
    // A type unknown in this run is registered, so that its layers can load.
    if (type == 0)
        type = manager->RegisterLayerType(GetName());
    grid = QXCastObject<RQXGrid>(chunk->FetchObject(GetContext()), QXClassIds::Grid);
    if (file == nullptr)
        chunk->SkipWords(1);
    format = chunk->FetchInt();
    if (file == nullptr) {
        layerFlags = chunk->FetchDword();
    } else if (const int version = chunk->FetchInt(); version >= TypeVersions::Colour) {
        // Colour and GUID belong to the type, so this changes them for its other layers too.
        manager->SetLayerTypeColour(type, JxColor::FromARGB(chunk->FetchDword()));
        if (version >= TypeVersions::Flags) {
            manager->SetLayerTypeParameterGuid(
                type, version >= TypeVersions::ParameterGuid ? chunk->FetchGuid() : QXGridManager::OldValues);
            layerFlags = chunk->FetchDword();
        } else {
            // Version 1 has no flags; its layers are shown.
            layerFlags = Visible;
        }
    }
    LoadSquares(*chunk);
    return chunk->LoadResult();
}

void RQXLayer::LoadSquares(QXChunk& chunk)
{
    squares.Free();
    isDisplayCurrent = false;
    if (format != 0 || grid == nullptr)
        return;
    std::unique_ptr<std::uint8_t[]> bytes;
    const int size = chunk.FetchBlock(bytes);
    // Bytes beyond the last whole value are dropped: 10 bytes make 2 values.
    squares.Resize(size / 4);
    if (!squares.IsEmpty())
        std::memcpy(squares.begin(), bytes.get(), std::size_t(squares.Count()) * 4);
}
