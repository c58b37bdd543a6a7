/*
 * Holds what one material draws as a chain of primitives whose vertices 16 bits can count. The
 * group itself is the first and passes its type on to each one added.
 */
#include "geometry/mesh/QXMaterialGroup.h"

#include "geometry/mesh/VertexNumbering.h"
#include "render/rasterizer/QXRasterizerObjects.h"

QX65KPrimitive::QX65KPrimitive(const QXEngineContext* context)
    : indexBuffer(context, QXRasterizerObjectKind::SharedIndexBuffer),
      vertexBuffer(context, QXRasterizerObjectKind::SharedVertexBuffer)
{}

void QX65KPrimitive::CompactVertices(int meshVertexCount)
{
    VertexNumbering numbering(meshVertexCount);
    JxArray<std::uint32_t> used;
    JxArray<std::uint16_t> places(indices.Count());
    // Turns mesh vertices into places in the new list: 7, 2, 7 needs only two entries. A second
    // call would mistake places for mesh vertices.
    for (std::uint16_t vertex : indices)
        places.PushBack(static_cast<std::uint16_t>(numbering.PlaceOf(vertex, used)));
    if (used.Count() >= meshVertexCount)
        return;
    vertexCount = used.Count();
    vertexList = std::move(used);
    indices = std::move(places);
}

QXMaterialGroup::QXMaterialGroup(const QXEngineContext* context, QXMaterial* material)
    : QX65KPrimitive(context), material(material), context(context)
{}

void QXMaterialGroup::Clear()
{
    type = QXPrimitiveType::TriangleList;
    vertexList.Free();
    indices.Free();
    stripLengths.Free();
    faceList.Free();
    subPrimitives.Free();
    vertexCount = 0;
    indexCount = 0;
}

QX65KPrimitive& QXMaterialGroup::AddSubPrimitive()
{
    // Held by pointer, the returned primitive stays put while the array grows; Clear destroys it.
    subPrimitives.PushBack(std::make_unique<QX65KPrimitive>(context));
    subPrimitives.Back()->type = type;
    return *subPrimitives.Back();
}
