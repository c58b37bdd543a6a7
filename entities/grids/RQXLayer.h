#pragma once

#include "Sources/objects/QXObject.h"
#include "mathlib/containers/JxArray.h"

class RQXGrid;

/// One 32-bit value for each square of a grid. What it means depends on the layer's type, of which a grid has
/// one layer at most. The layer has the name of its type.
class RQXLayer : public QXObject
{
public:
    using QXObject::QXObject;

    bool IsShown() const override;
    QXClassId ClassId() const override;
    /// Null without a grid manager.
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    /// -11 without a grid manager.
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    /// Types are those of the grid manager.
    virtual int SetType(int newType);
    virtual int GetType() const;
    /// Only layers of format 0 save their values.
    virtual void SetFormat(int newFormat);
    virtual int GetFormat() const;

    // Values. The grid has a column for each unit of x and a row for each of z.

    /// For squares of the grid.
    virtual void SetSquareUnchecked(int column, int row, std::uint32_t value);
    virtual std::uint32_t GetSquareUnchecked(int column, int row) const;
    /// False, and nothing changes, outside the grid.
    virtual bool SetSquare(int column, int row, std::uint32_t value);
    /// False, and 0, outside the grid.
    virtual bool GetSquare(int column, int row, std::uint32_t& value) const;
    /// Row after row; null without a grid.
    virtual std::uint32_t* GetSquareArray();
    virtual void SetSquareArray(JxArray<std::uint32_t>&& values);

    virtual void SetVisible(bool on);

    /// All values become 0.
    virtual void SetGrid(QXObjectId newGrid);
    /// Keeps the values. Answers the grid.
    virtual RQXGrid* AttachToGrid(QXObjectId newGrid);
    /// 0 without a grid.
    virtual QXObjectId GetGridId() const;

    /// For the grid: whether its display shows the present values.
    bool IsDisplayCurrent() const { return isDisplayCurrent; }
    void DisplayPainted() { isDisplayCurrent = true; }

private:
    /// -1 outside the grid. The layer may have fewer squares than that.
    int IndexOf(int column, int row) const;
    int SquareCount() const;
    void FitSquares();
    void ClearSquares();
    void LoadSquares(QXChunk& chunk);

    RQXGrid* grid = nullptr;
    int type = 1;
    int format = 0;
    std::uint32_t layerFlags = 1;
    JxArray<std::uint32_t> squares;
    bool isDisplayCurrent = false;
};
