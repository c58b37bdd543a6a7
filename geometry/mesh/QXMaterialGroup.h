#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/memory/JxPoolObject.h"
#include "render/RasterizerIndex.h"
#include "render/rasterizer/QXDrawData.h"

#include <cstdint>
#include <memory>

class QXMaterial;
class QXRasterizerContext;

/// Triangles that the rasterizer can draw from one pair of buffers, since 16 bits are enough to count their
/// vertices.
class QX65KPrimitive : public JxPoolObject
{
public:
    explicit QX65KPrimitive(const QXEngineContext* context);

    /// Gives the primitive a vertex list of its own when it uses only some of the mesh's vertices.
    void CompactVertices(int meshVertexCount);

    /// Draws from the buffers with the present states.
    void Draw(QXRasterizerContext& target) const;

    JxArray<std::uint32_t> vertexList; ///< the mesh's vertex at each place; empty for all in their order
    RasterizerIndex indexBuffer;
    RasterizerIndex vertexBuffer;
    JxArray<std::uint16_t> indices; ///< empty when the mesh's face indexes are drawn as they are
    QXPrimitiveType type = QXPrimitiveType::TriangleList;
    int vertexCount = 0;
    int indexCount = 0;
    JxArray<int> stripLengths; ///< triangles of each strip; empty when one call draws all
};

/// The faces of a mesh that share a material.
class QXMaterialGroup : public QX65KPrimitive
{
public:
    struct Flags
    {
        enum : std::uint32_t
        {
            TwoSidedTransparent = 0x1, ///< drawn in two passes, the back sides first
        };
    };

    /// Null makes the group of the faces without material.
    QXMaterialGroup(const QXEngineContext* context, QXMaterial* material);

    /// Leaves only the material.
    void Clear();
    /// Goes on with a new primitive, for vertices that this one can't count any more.
    QX65KPrimitive& AddSubPrimitive();

    /// Calls `call(primitive)` for the group itself and then for each of its sub-primitives.
    template <class Call>
    void ForEachPrimitive(Call call)
    {
        call(static_cast<QX65KPrimitive&>(*this));
        for (const std::unique_ptr<QX65KPrimitive>& primitive : subPrimitives)
            call(*primitive);
    }

    /// Draws all primitives with the present states.
    void DrawAll(QXRasterizerContext& target);

    QXMaterial* material;
    std::uint32_t flags = 0;
    JxArray<int> faceList; ///< empty when one group has all faces
    JxArray<std::unique_ptr<QX65KPrimitive>> subPrimitives;

private:
    const QXEngineContext* context;
};
