#pragma once

#include "Sources/objects/QXObjectArrays.h"
#include "entities/RQX3dEntity.h"

#include <array>

class QXGridManager;
class QXTexture;
class RQXLayer;

/// A board of squares on the entity's x-z plane, each 1 long in its frame; scaling gives them their size.
/// Layers, which the grid owns, hold a value for each square. People who build scenes see the values as
/// colours on a mesh, which no file holds.
class RQXGrid : public RQX3dEntity
{
public:
    static constexpr int MaxSquares = 128; ///< along each side

    explicit RQXGrid(QXEngineContext* context, const char* name = nullptr);

    void SetVisibility(std::uint32_t mode) override;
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
    bool Draw(QXRenderContext* renderContext, std::uint32_t drawFlags) override;
    void RecomputeBox(bool world = true) override;

    /// Makes the display, whose colours have the alpha, and selects it; answers the mesh selected before.
    virtual QXMesh* BuildDisplayMesh(float alpha = 0.5f);
    virtual void DestroyDisplayMesh();
    virtual bool IsActiveInScene() const;
    virtual void SetHeightScale(float scale);
    virtual float GetHeightScale() const;

    virtual int GetWidth() const;  ///< columns, along x
    virtual int GetLength() const; ///< rows, along z
    /// Scales the grid to the given size and sets the values of all layers to 0. Answers the number of
    /// layers.
    virtual int SetDimensions(int newWidth, int newLength, float sizeX, float sizeZ);
    /// The square, which may lie outside the grid, at a point of the world; answers how high the point is
    /// above the grid, in its frame.
    virtual float GetSquareAt(const JxVec3& point, int& column, int& row) const;
    /// In the world.
    virtual void GetSquareCentre(JxVec3& out, int column, int row) const;

    // Attributes of a certain category say which objects the grid accepts. Both answer -11 when nothing
    // changes.

    virtual QXResult AddClassificationByName(const char* attribute);
    virtual QXResult AddClassification(int attribute);
    virtual QXResult RemoveClassificationByName(const char* attribute);
    virtual QXResult RemoveClassification(int attribute);
    /// Whether the object has a classification that the grid has, too.
    virtual bool AcceptsObject(const QXBeObject* object) const;

    // For whoever uses the grid; it only keeps them.

    virtual void SetGridValue1(std::int32_t value);
    virtual std::int32_t GetGridValue1() const;
    virtual void SetGridValue2(std::int32_t value);
    virtual std::int32_t GetGridValue2() const;

    // Layers. Types are those of the grid manager; without one no layer is added or removed alone.

    /// Null for an unknown type and for one that has a layer already. Layers can be made in format 0 only.
    virtual RQXLayer* AddLayerByName(const char* type, int format = 0);
    virtual RQXLayer* AddLayer(int type, int format = 0);
    virtual RQXLayer* FindLayerByName(const char* type) const;
    virtual RQXLayer* FindLayerByType(int type) const;
    virtual int LayerCount() const;
    virtual RQXLayer* LayerAt(int index) const;
    /// -11 when there is nothing to remove.
    virtual QXResult RemoveLayerByName(const char* type);
    virtual QXResult RemoveLayer(int type);
    virtual QXResult RemoveAllLayers();

private:
    int ClampSquares(int count, const char* warning) const;
    QXGridManager* GetManager() const;
    void DropMissingLayers();
    void LoadLayers(QXChunk& chunk, bool withStates);

    /// The display mesh with its materials and texture; null for what isn't there.
    std::array<QXObject*, 4> GetDisplayObjects() const;
    bool IsDisplayCurrent() const;
    void PaintDisplay(QXTexture& texture);

    QXObjectIdArray layers;
    int width = 0;
    int length = 0;
    std::int32_t value1 = 0;
    std::int32_t value2 = 0;
    QXMesh* displayMesh = nullptr;
    bool isDisplayStale = false; ///< for reasons that no layer knows
};
