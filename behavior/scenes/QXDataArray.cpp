/*
 * Keeps a table whose columns fix the type of their cells: numbers, texts, objects and parameters.
 * A cell owns its text but names objects and parameters by ID, and the array owns the parameters
 * it makes. ForEachCell, on which clearing and dependency work rest, goes by the column types, so
 * the columns must outlive the rows. In a file the parameters are objects of their own, which
 * AfterLoad adopts or replaces if missing; outside files their states are nested in the chunk.
 * Copying takes the IDs as they are and leaves it to RemapReferences to change them.
 */
#include "behavior/scenes/QXDataArray.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXStrings.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"

#include <cstring>

namespace {
constexpr std::uint32_t ColumnsSection = 0x1000;
constexpr std::uint32_t RowsSection = 0x2000;
constexpr std::uint32_t WordsSection = 0x4000;
constexpr std::uint32_t ParameterSaveFlags = 0xFFFF;
/// Until this object version, chunks outside files held no index column.
constexpr int LastWithoutIndexColumn = 4;

// Dependency options
constexpr std::uint32_t ObjectsOption = 1;
// Without it a copy gets the columns but no rows.
constexpr std::uint32_t DataOption = 2;

constexpr int BareSize = 32;
constexpr int ColumnListSize = 8;

/// Objects that cells name don't follow the array when they are these.
bool IsFollowed(const QXObject* object)
{
    return object != nullptr && !QXIsSceneOrLevel(object);
}
} // namespace

QXDataArray::QXDataArray(QXEngineContext* context, const char* name) : QXBeObject(context, name)
{}

QXDataArray::~QXDataArray()
{
    Clear(false);
}

QXClassId QXDataArray::ClassId() const
{
    return QXClassIds::DataArray;
}

template <typename Visit>
void QXDataArray::ForEachCell(QXColumnType type, Visit visit) const
{
    // Goes column by column; one of another type fails the inner condition at row 0. Cells come
    // out writable although the method is const, which AfterLoad and others rely on.
    for (int i = 0; i < columns.Count(); ++i) {
        for (int row = 0; columns[i].type == type && row < rows.Count(); ++row)
            visit(rows[row][i], columns[i]);
    }
}

QXColumnType QXDataArray::GetColumnKind(int column) const
{
    return column >= 0 && column < columns.Count() ? columns[column].type : QXColumnType::None;
}

QXArrayCell* QXDataArray::GetRow(int row) const
{
    return row >= 0 && row < rows.Count() ? rows[row].get() : nullptr;
}

QXArrayCell* QXDataArray::GetElement(int row, int column) const
{
    QXArrayCell* cells = GetRow(row);
    return cells != nullptr && column >= 0 && column < columns.Count() ? cells + column : nullptr;
}

bool QXDataArray::GetElementValue(int row, int column, void* out) const
{
    const QXArrayCell* cell = GetElement(row, column);
    if (cell == nullptr)
        return false;
    if (columns[column].type == QXColumnType::Parameter) {
        QXParameter* parameter = GetParameter(*cell);
        return parameter != nullptr && parameter->CopyValueOut(out, false) == QXResults::Ok;
    }
    // For a text, out receives the pointer, which the cell still owns, so it needs room for a
    // pointer; the other types here take the size of an integer.
    const bool isText = columns[column].type == QXColumnType::String;
    std::memcpy(out, cell, isText ? sizeof(cell->text) : sizeof(cell->integer));
    return true;
}

QXParameter* QXDataArray::GetParameter(const QXArrayCell& cell) const
{
    // Looked up at each use, so a parameter that is gone shows as null.
    return QXCastObject<QXParameter>(GetContext()->GetObject(cell.objectId), QXClassIds::Parameter);
}

bool QXDataArray::OwnsParameter(const QXArrayCell& cell) const
{
    // A cell can name a parameter that belongs to something else; ClearRows must not destroy that
    // one.
    const QXParameter* parameter = GetParameter(cell);
    return parameter != nullptr && parameter->GetOwner() == this;
}

QXParameter* QXDataArray::MakeParameter(const QXGuid& type)
{
    auto* parameter =
        static_cast<QXParameter*>(GetContext()->CreateParameterOutByGuid(nullptr, type, IsDynamic()));
    parameter->AssignOwner(this);
    return parameter;
}

void QXDataArray::ClearRows(bool destroyParameters)
{
    ForEachCell(QXColumnType::String,
                [](const QXArrayCell& cell, const QXArrayColumn&) { QXFreeString(cell.text); });
    // The IDs are gathered while the cells exist and destroyed after the rows are gone, so the
    // array no longer names the parameters as they go.
    JxArray<QXObjectId> owned;
    if (destroyParameters) {
        ForEachCell(QXColumnType::Parameter, [&](const QXArrayCell& cell, const QXArrayColumn&) {
            if (OwnsParameter(cell))
                owned.PushBack(cell.objectId);
        });
    }
    rows.Free();
    if (!owned.IsEmpty())
        GetContext()->DestroyObjects(owned.begin(), owned.Count(),
                                     QXDeletionFlags::ReuseIds | QXDeletionFlags::Silent);
}

void QXDataArray::Clear(bool destroyParameters)
{
    // Rows first: ClearRows finds texts and parameters by the column types.
    ClearRows(destroyParameters);
    columns.Free();
}

void QXDataArray::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    QXBeObject::PrepareSave(file, flags);
    ForEachCell(QXColumnType::Parameter, [&](const QXArrayCell& cell, const QXArrayColumn&) {
        // In a file SaveCell writes just a reference, so the parameters have to be added here.
        // Objects in cells are not added.
        file->AddObject(GetParameter(cell), ~0u);
    });
}

std::unique_ptr<QXChunk> QXDataArray::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(QXBeObject::SaveState(file, flags), QXClassIds::DataArray, file);

    chunk->BeginSection(ColumnsSection);
    chunk->PutInt(columns.Count());
    for (const QXArrayColumn& column : columns) {
        chunk->PutText(column.name.CStr());
        chunk->PutInt(static_cast<std::int32_t>(column.type));
        // LoadColumns makes the same test, so the two must change together.
        if (column.type == QXColumnType::Parameter)
            chunk->PutGuid(column.parameterType);
    }
    chunk->BeginSection(RowsSection);
    chunk->PutInt(rows.Count());
    for (const Row& row : rows) {
        // Cells carry no type of their own; the loader knows it from the columns written before.
        for (int i = 0; i < columns.Count(); ++i)
            SaveCell(*chunk, file, row[i], columns[i].type);
    }
    chunk->BeginSection(WordsSection);
    chunk->PutInt(extraWord1);
    chunk->PutInt(extraWord2);
    // Comes last, so that loading can leave it out for chunks that lack it.
    chunk->PutInt(indexColumn);
    chunk->Finish();
    return chunk;
}

void QXDataArray::SaveCell(QXChunk& chunk, QXSceneFile* file, const QXArrayCell& cell, QXColumnType type)
{
    switch (type) {
    case QXColumnType::Float:
        return chunk.PutFloat(cell.real);
    case QXColumnType::String:
        return chunk.PutText(cell.text);
    case QXColumnType::Object:
        return chunk.PutObject(GetContext()->GetObject(cell.objectId));
    case QXColumnType::Parameter:
        break;
    default:
        return chunk.PutInt(cell.integer);
    }
    QXParameter* parameter = GetParameter(cell);
    if (file != nullptr)
        return chunk.PutObject(parameter);
    // LoadCell makes a fresh parameter where it finds no state.
    if (parameter == nullptr)
        return chunk.PutNestedChunk(nullptr);
    // The loaded parameter gets the array that loads it as its owner.
    const bool owned = parameter->GetOwner() == this;
    if (owned)
        parameter->AssignOwner(nullptr);
    const std::unique_ptr<QXChunk> state = parameter->SaveState(nullptr, ParameterSaveFlags);
    // Put back at once, or OwnsParameter would deny it and ClearRows would leave it behind.
    if (owned)
        parameter->AssignOwner(this);
    chunk.PutNestedChunk(state.get());
}

QXResult QXDataArray::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXBeObject::LoadState(chunk, file);
    // A chunk without columns leaves the present contents alone.
    if (chunk->FindSection(ColumnsSection)) {
        Clear(true);
        LoadColumns(*chunk);
        if (!columns.IsEmpty() && chunk->FindSection(RowsSection))
            LoadRows(*chunk, file);
    }
    if (chunk->FindSection(WordsSection)) {
        extraWord1 = chunk->FetchInt();
        extraWord2 = chunk->FetchInt();
        // Outside files, version 4 keeps the present index column and version 5 reads one.
        if (file != nullptr || chunk->ObjectVersion() > LastWithoutIndexColumn)
            indexColumn = chunk->FetchInt();
    }
    return chunk->LoadResult();
}

void QXDataArray::LoadColumns(QXChunk& chunk)
{
    constexpr int WordsPerColumn = 2;

    // The least a column takes is a name and a type; a parameter column adds a GUID.
    columns.Resize(chunk.FetchCount(WordsPerColumn));
    for (QXArrayColumn& column : columns) {
        chunk.FetchTextInto(column.name);
        const int type = chunk.FetchInt();
        // Checked before the cast. An unknown type leaves it open how the data goes on, so the
        // columns are dropped, and LoadState then skips the rows.
        if (type < static_cast<int>(QXColumnType::Integer) ||
            type > static_cast<int>(QXColumnType::Parameter)) {
            chunk.MarkDamaged();
            return columns.Free();
        }
        column.type = static_cast<QXColumnType>(type);
        // Older GUIDs are replaced here, so LoadCell and AfterLoad make parameters of the current
        // type.
        if (column.type == QXColumnType::Parameter)
            column.parameterType = QXCurrentParameterType(chunk.FetchGuid());
    }
}

void QXDataArray::LoadRows(QXChunk& chunk, QXSceneFile* file)
{
    // A cell takes at least one word, so 10 rows of 3 columns need 30 or more.
    const int count = chunk.FetchCount(columns.Count());
    rows.Reserve(count);
    for (int i = 0; i < count; ++i) {
        rows.PushBack(std::make_unique<QXArrayCell[]>(static_cast<std::size_t>(columns.Count())));
        for (int k = 0; k < columns.Count(); ++k)
            rows[i][k] = LoadCell(chunk, file, columns[k]);
    }
}

QXArrayCell QXDataArray::LoadCell(QXChunk& chunk, QXSceneFile* file, const QXArrayColumn& column)
{
    QXArrayCell cell{};
    switch (column.type) {
    case QXColumnType::Float:
        cell.real = chunk.FetchFloat();
        return cell;
    case QXColumnType::String: {
        const JxString text = chunk.FetchTextValue();
        cell.text = text.IsEmpty() ? nullptr : QXDuplicateString(text.CStr());
        return cell;
    }
    case QXColumnType::Object:
        cell.objectId = chunk.FetchObjectId();
        return cell;
    case QXColumnType::Parameter:
        break;
    default:
        cell.integer = chunk.FetchInt();
        return cell;
    }
    if (file != nullptr) {
        // The parameter is loaded as an object of its own; AfterLoad sees to it that it exists and
        // has an owner.
        cell.objectId = chunk.FetchObjectId();
        return cell;
    }
    QXParameter* parameter = MakeParameter(column.parameterType);
    if (const std::unique_ptr<QXChunk> state = chunk.FetchNestedChunk()) {
        // Cleared so that an owner found after loading can only come from the state. If there is
        // none, as for parameters the array owned when saved, this array takes the parameter.
        parameter->AssignOwner(nullptr);
        parameter->LoadState(state.get(), nullptr);
        if (parameter->GetOwner() == nullptr)
            parameter->AssignOwner(this);
    }
    cell.objectId = parameter->GetId();
    return cell;
}

void QXDataArray::AfterLoad()
{
    QXBeObject::AfterLoad();
    ForEachCell(QXColumnType::Parameter, [&](QXArrayCell& cell, const QXArrayColumn& column) {
        QXParameter* parameter = GetParameter(cell);
        // A missing parameter gives way to a fresh one of the column's type; one with another
        // owner stays as it is.
        if (parameter == nullptr)
            cell.objectId = MakeParameter(column.parameterType)->GetId();
        else if (parameter->GetOwner() == nullptr)
            parameter->AssignOwner(this);
    });
}

void QXDataArray::DropPendingDeletions()
{
    // An array that is to go itself needs no replacements.
    if (IsMarkedForDeletion())
        return;
    ForEachCell(QXColumnType::Parameter, [&](QXArrayCell& cell, const QXArrayColumn& column) {
        QXParameter* parameter = GetParameter(cell);
        if (parameter == nullptr || !parameter->IsMarkedForDeletion())
            return;
        // The deletion may have taken the type away along with what the value owned.
        QXParameter* replacement = MakeParameter(column.parameterType);
        // The value is taken while the old parameter still exists; the cell then names the new
        // one.
        replacement->TakeValueFrom(parameter);
        cell.objectId = replacement->GetId();
    });
}

void QXDataArray::DropMissingReferences()
{
    ForEachCell(QXColumnType::Object, [&](QXArrayCell& cell, const QXArrayColumn&) {
        // IDs can be used again, as the ReuseIds flag in ClearRows shows, so a stale one could
        // later name a stranger.
        if (GetContext()->GetObject(cell.objectId) == nullptr)
            cell.objectId = 0;
    });
}

int QXDataArray::MemorySize() const
{
    // Ten rows, three columns and a capacity of 16 give 10 * 5 + 18 + 16 = 84 words, so 336 bytes
    // plus 32 and 8. The length of texts and the memory of the parameters are not counted.
    const int words = rows.Count() * (columns.Count() + 2) + columns.Count() * 6 + rows.Capacity();
    return QXBeObject::MemorySize() + BareSize + (columns.IsEmpty() ? 0 : ColumnListSize) + 4 * words;
}

bool QXDataArray::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    if (object == nullptr)
        return false;
    bool found = false;
    ForEachCell(QXColumnType::Object, [&](const QXArrayCell& cell, const QXArrayColumn&) {
        found = found || cell.objectId == object->GetId();
    });
    ForEachCell(QXColumnType::Parameter, [&](const QXArrayCell& cell, const QXArrayColumn&) {
        QXParameter* parameter = found ? nullptr : GetParameter(cell);
        // The class test keeps numbers and other plain values from being read as objects.
        found = found || (parameter != nullptr && parameter->GetTypeClassId() != 0 &&
                          parameter->ReadObjectValue(false) == object);
    });
    return found || QXBeObject::ReferencesObject(object, classId);
}

QXResult QXDataArray::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = QXBeObject::CollectDependencies(walk, false);
    const std::uint32_t options = walk.GetClassOptions(QXClassIds::DataArray);
    // A copy without rows needs nothing that the cells name; other modes go on regardless of the
    // option.
    if (result != QXResults::Ok || (walk.GetMode() == QXDependencyMode::Copy && (options & DataOption) == 0))
        return result;

    const bool withObjects = (options & ObjectsOption) != 0;
    const auto follow = [&](QXObject* object) {
        if (withObjects && IsFollowed(object))
            object->CollectDependencies(walk, true);
    };
    ForEachCell(QXColumnType::Object, [&](const QXArrayCell& cell, const QXArrayColumn&) {
        follow(GetContext()->GetObject(cell.objectId));
    });
    ForEachCell(QXColumnType::Parameter, [&](const QXArrayCell& cell, const QXArrayColumn&) {
        QXParameter* parameter = GetParameter(cell);
        if (parameter == nullptr)
            return;
        QXObject* value = parameter->GetTypeClassId() != 0 ? parameter->ReadObjectValue(false) : nullptr;
        // Owned parameters come along whatever ObjectsOption says; others are left out, though
        // their values may still be followed.
        if (parameter->GetOwner() == this)
            parameter->CollectDependencies(walk, true);
        follow(value);
    });
    return QXResults::Ok;
}

QXResult QXDataArray::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXBeObject::RemapReferences(walk);
    if (result != QXResults::Ok || (walk.GetClassOptions(QXClassIds::DataArray) & DataOption) == 0)
        return result;
    // Until this runs, the cells filled by CopyFrom still hold the IDs of the source's cells.
    for (const QXColumnType type : {QXColumnType::Object, QXColumnType::Parameter})
        ForEachCell(type, [&](QXArrayCell& cell, const QXArrayColumn&) { walk.RemapId(cell.objectId); });
    return QXResults::Ok;
}

QXResult QXDataArray::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXBeObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const QXDataArray&>(from);
    // Must come before the new columns, since the old cells are cleared by their old types.
    Clear(true);
    columns = source.columns;
    indexColumn = source.indexColumn;
    extraWord1 = source.extraWord1;
    extraWord2 = source.extraWord2;
    if ((walk.GetClassOptions(QXClassIds::DataArray) & DataOption) == 0)
        return QXResults::Ok;
    rows.Reserve(source.rows.Count());
    for (const Row& row : source.rows) {
        Row copy = std::make_unique<QXArrayCell[]>(static_cast<std::size_t>(columns.Count()));
        for (int i = 0; i < columns.Count(); ++i) {
            copy[i] = row[i];
            // Sharing the pointer would make both arrays free the same text.
            if (columns[i].type == QXColumnType::String)
                copy[i].text = QXDuplicateString(row[i].text);
        }
        rows.PushBack(std::move(copy));
    }
    return QXResults::Ok;
}
