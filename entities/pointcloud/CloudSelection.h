#pragma once

#include "entities/pointcloud/CloudShapes.h"
#include "mathlib/containers/JxString.h"
#include "render/RasterizerIndex.h"

#include <variant>
#include <vector>

class QXMaterial;
class QXMesh;
class RQX3dPointCloud;

struct CloudSelectedPoint
{
    JxVec3 position; ///< in the cloud's frame
    int index = 0;   ///< in the cloud
};

/// How a selection shows its points.
enum class CloudSelectionMode : std::uint32_t
{
    Points = 0,
    Sprites = 1, ///< with the selection's material
    Meshes = 2,  ///< the selection's mesh at each point
};

/// Points that a query has found in a cloud, which owns the selection and draws it over its own points. Files
/// keep the settings, not the points.
class CloudSelection
{
public:
    CloudSelection(RQX3dPointCloud& cloud, const char* name, int capacity);

    const char* GetName() const { return name.CStr(); }
    void SetName(const char* text) { name = text; }
    QXMaterial* GetMaterial() const { return material; }
    void SetMaterial(QXMaterial* newMaterial);
    /// Draws all points in the material's diffuse colour.
    void SetUseMaterialColor(bool on);
    bool UsesMaterialColor() const;
    bool IsShown() const;
    void Show(bool on);
    bool IsLightingEnabled() const;
    void EnableLighting(bool on);

    int GetCount() const { return points.Count(); }
    const CloudSelectedPoint* GetPoint(int index) const { return points.GetAt(index); }
    /// -1 when there is no such point.
    int GetPointIndex(int index) const;
    /// No query selects more points. Those that are there stay until the next one.
    int GetCapacity() const { return capacity; }
    void SetCapacity(int newCapacity);

    CloudSelectionMode GetDisplayMode() const;
    void SetDisplayMode(CloudSelectionMode mode);
    QXMesh* GetMesh() const { return mesh; }
    void SetMesh(QXMesh* newMesh) { mesh = newMesh; }

    void Empty();

    // For the cloud

    bool IsFull() const { return points.Count() >= capacity; }
    void Add(const JxVec3& position, int index) { points.PushBack({position, index}); }
    /// The cloud's frame has moved against its points.
    void MovePoints(const JxVec3& offset);

    /// What the last query looked for, so that asking again costs nothing.
    using Query =
        std::variant<std::monostate, CloudBoxShape, CloudSphereShape, CloudOrientedBoxShape, CloudConeShape>;
    /// Before a query that selects anew or adds to the selection. False when the points are its answer
    /// already.
    bool BeginQuery(const Query& query, bool replaces);

    void DropPendingDeletions();
    void Save(QXChunk& chunk) const;
    static std::unique_ptr<CloudSelection> Load(QXChunk& chunk, RQX3dPointCloud& cloud);

    void Draw(QXRenderContext& renderContext);

private:
    void ChangeFlags(std::uint32_t bits, bool on);
    /// After a change of the points or of the colour that all have.
    void VerticesChanged() { ++change; }
    void DrawMeshes(QXRenderContext& renderContext);
    void DrawPoints(QXRenderContext& renderContext);
    void FillBuffer(QXRasterizerContext& rasterizer, int buffer, std::span<const CloudSelectedPoint> part);

    RQX3dPointCloud& cloud;
    JxString name;
    int capacity;
    std::uint32_t flags;
    QXMaterial* material = nullptr;
    QXMesh* mesh = nullptr;
    JxArray<CloudSelectedPoint> points;
    Query lastQuery;
    std::vector<RasterizerIndex> buffers;
    std::uint32_t change = 1;
    std::uint32_t materialColor = 0; ///< in which the points were drawn last, if in that of the material
};
