#pragma once

#include "Sources/objects/QXBeObject.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxCompactArray.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

enum class QXColumnType : std::int32_t
{
    None = 0,
    Integer = 1,
    Float = 2,
    String = 3,
    Object = 4,
    Parameter = 5,
};

enum class QXComparisonOperator : std::int32_t
{
    Equal = 1,
    NotEqual = 2,
    Less = 3,
    LessOrEqual = 4,
    Greater = 5,
    GreaterOrEqual = 6,
};

struct QXArrayColumn
{
    JxString name;
    QXColumnType type = QXColumnType::Integer;
    QXGuid parameterType{}; ///< of a Parameter column
};

/// One cell; its column says which member holds.
union QXArrayCell
{
    std::int32_t integer;
    float real;
    char* text;          ///< owned by the array, null for the empty text
    QXObjectId objectId; ///< of an object or a parameter
};

/// A table of typed columns.
class QXDataArray final : public QXBeObject
{
public:
    explicit QXDataArray(QXEngineContext* context, const char* name = nullptr);
    ~QXDataArray() override;

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void AfterLoad() override;
    void DropPendingDeletions() override;
    void DropMissingReferences() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    int GetColumnCount() const { return columns.Count(); }
    /// None outside the array.
    QXColumnType GetColumnKind(int column) const;
    int CountRows() const { return rows.Count(); }
    /// One cell for each column; null outside the array.
    QXArrayCell* GetRow(int row) const;
    /// Null outside the array.
    QXArrayCell* GetElement(int row, int column) const;
    /// Copies 4 bytes, a text's address or the value of a parameter. False outside the array.
    bool GetElementValue(int row, int column, void* out) const;

    /// Parameters that the array owns are destroyed on request, or left to the context.
    void ClearRows(bool destroyParameters);
    /// The same with the columns.
    void Clear(bool destroyParameters);

    /// Negative when the first row stands before the second in that order, 0 when they are equal there.
    int CompareRows(const QXArrayCell* first, const QXArrayCell* second, int column, bool descending) const;
    /// Compares a row's cell with an integer, a float, a text or, in a Parameter column, as many bytes as are
    /// given and the value has; a value without any bytes never passes.
    bool TestRow(const QXArrayCell* row, int column, QXComparisonOperator comparison, const void* reference,
                 int referenceSize = 0) const;

private:
    using Row = std::unique_ptr<QXArrayCell[]>;

    /// Calls visit(cell, column) for every cell of the columns of that type.
    template <typename Visit>
    void ForEachCell(QXColumnType type, Visit visit) const;
    /// Null for an empty cell.
    QXParameter* GetParameter(const QXArrayCell& cell) const;
    bool OwnsParameter(const QXArrayCell& cell) const;
    /// A new parameter that the array owns.
    QXParameter* MakeParameter(const QXGuid& type);

    void SaveCell(QXChunk& chunk, QXSceneFile* file, const QXArrayCell& cell, QXColumnType type);
    void LoadColumns(QXChunk& chunk);
    void LoadRows(QXChunk& chunk, QXSceneFile* file);
    QXArrayCell LoadCell(QXChunk& chunk, QXSceneFile* file, const QXArrayColumn& column);

    JxCompactArray<QXArrayColumn> columns;
    JxArray<Row> rows;
    // Of the array's users, who alone know what they mean
    std::int32_t indexColumn = -1;
    std::int32_t extraWord1 = 0;
    std::int32_t extraWord2 = 0;
};
