/*
 * Settings for the level of detail of a mesh, all kept in `progressive`. Without it the setters do
 * nothing and the getters answer 0 or false. A setter drops the flag only when its value really
 * changes, so repeated calls cause no rebuilding.
 */
#include "geometry/mesh/RQXMesh.h"

#include <algorithm>

// A change of the level clears QXObjectFlags::UpToDate: the faces of the new one are built when they are
// needed.

void RQXMesh::SetRenderedVertexCount(int count)
{
    // Clamped before the comparison: with 100 vertices, asking for 150 while 100 are rendered
    // changes nothing.
    count = std::clamp(count, 0, vertices.Count());
    if (progressive == nullptr || progressive->renderedVertexCount == count)
        return;
    progressive->renderedVertexCount = count;
    RemoveObjectFlags(QXObjectFlags::UpToDate);
}

int RQXMesh::GetRenderedVertexCount() const
{
    return progressive != nullptr ? progressive->renderedVertexCount : 0;
}

void RQXMesh::DestroyProgressiveMesh()
{
    if (progressive == nullptr)
        return;
    progressive.reset();
    // Comes after the reset, so that the groups are built for a mesh without levels.
    BuildMaterialGroups();
}

void RQXMesh::SetGeomorph(bool on)
{
    if (progressive == nullptr || progressive->geomorph == on)
        return;
    progressive->geomorph = on;
    RemoveObjectFlags(QXObjectFlags::UpToDate);
}

bool RQXMesh::IsGeomorphOn() const
{
    return progressive != nullptr && progressive->geomorph;
}

void RQXMesh::SetGeomorphSteps(int count)
{
    if (progressive == nullptr || progressive->geomorphSteps == count)
        return;
    progressive->geomorphSteps = count;
    RemoveObjectFlags(QXObjectFlags::UpToDate);
}

int RQXMesh::GetGeomorphSteps() const
{
    return progressive != nullptr ? progressive->geomorphSteps : 0;
}

int RQXMesh::GetCollapsedVertex(int vertex) const
{
    if (progressive == nullptr)
        return 0;
    const std::uint32_t* const target = progressive->collapseMap.GetAt(vertex);
    // 0 can mean vertex 0 as well as no entry.
    return target != nullptr ? static_cast<int>(*target) : 0;
}
