/*
 * Holds the host's triangle meshes, Bezier patches and splines, and derives from them what isn't
 * stored directly: normals and patch edges. Mesh::BuildNormals collects the normals of all
 * vertices in one flat list; RenderVertexAt cuts a vertex's share out of it, SmoothNormal picks
 * the one that fits a face, and MeshNormalSpec::Build uses that for corners without a given
 * normal. BuildNormals therefore has to run before these. The object classes wrap one piece of
 * geometry each, copy it for clones and pass its points through a mover.
 */
#include "platform/host/HostGeometry.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

void MeshNormalSpec::Specify(int face, int corner, const Point3& normal)
{
    specified[Index(face, corner)] = normal;
}

void MeshNormalSpec::Build(const Mesh& mesh)
{
    // Three entries for each face in a row, so corner 1 of face 2 is entry 7. Normals given for
    // faces that the mesh doesn't have are ignored.
    normals.resize(mesh.faces.size() * 3);
    for (int f = 0; f < mesh.FaceCount(); f++)
        for (int corner = 0; corner < 3; corner++) {
            auto given = specified.find(Index(f, corner));
            normals[Index(f, corner)] =
                given != specified.end() ? given->second : mesh.SmoothNormal(f, corner);
        }
}

const MapChannel* Mesh::Map(int channel) const
{
    auto found = maps.find(channel);
    return found != maps.end() ? &found->second : nullptr;
}

MapChannel& Mesh::MakeMap(int channel)
{
    return maps[channel];
}

int Mesh::ChannelCount() const
{
    // The map is sorted, so its last key is the highest channel: 5 gives 6, while channel 0 alone
    // gives the minimum of 2.
    return maps.empty() ? 2 : std::max(2, maps.rbegin()->first + 1);
}

const std::vector<float>* Mesh::VertexData(int channel) const
{
    auto found = vertexData.find(channel);
    return found != vertexData.end() ? &found->second : nullptr;
}

std::vector<float>& Mesh::MakeVertexData(int channel)
{
    return vertexData[channel];
}

Point3 Mesh::FaceNormal(int face) const
{
    const FaceCorners& corners = faces[static_cast<std::size_t>(face)].vertices;
    const Point3& a = vertices[corners[0]];
    return CrossProduct(vertices[corners[1]] - a, vertices[corners[2]] - a).Normalized();
}

// Each vertex has a linked list of parts whose smoothing groups don't overlap. A face joins the
// part that shares a group with it, starts a new one when none does, and merges several when it
// shares groups with each. With faces of groups 1, 2 and 3 (both bits) at a vertex, the first two
// make separate parts and the third leaves one part with groups 3.
void Mesh::BuildNormals()
{
    // The normals of a vertex are a list: one for each set of faces that smoothing groups hold together.
    struct Part
    {
        RenderNormal sum;
        // Index into parts, -1 at the end of the list. Indices stay valid when the vector grows,
        // pointers wouldn't.
        int next = -1;
    };
    std::vector<Part> parts;
    std::vector<int> firstParts(vertices.size(), -1);
    parts.reserve(vertices.size());

    for (int f = 0; f < FaceCount(); f++) {
        const Face& face = faces[static_cast<std::size_t>(f)];
        Point3 normal = FaceNormal(f);
        // Flat faces and faces without area add nothing, so a vertex that has no others ends up
        // with an empty list.
        if (face.smoothingGroups == 0 || normal == Point3{})
            continue;
        for (int corner = 0; corner < 3; corner++) {
            // Weighted by the corner's angle, so that it doesn't matter how a flat side is cut into faces.
            std::uint32_t vertex = face.vertices[corner];
            Point3 toNext = (vertices[face.vertices[(corner + 1) % 3]] - vertices[vertex]).Normalized();
            Point3 toLast = (vertices[face.vertices[(corner + 2) % 3]] - vertices[vertex]).Normalized();
            // Rounding can push the product of two unit vectors slightly past 1, where acos would
            // give NaN.
            float angle = std::acos(std::clamp(DotProduct(toNext, toLast), -1.0f, 1.0f));

            int* link = &firstParts[vertex];
            int joined = -1;
            while (*link >= 0) {
                Part& part = parts[static_cast<std::size_t>(*link)];
                if ((part.sum.smoothingGroups & face.smoothingGroups) != 0) {
                    if (joined < 0)
                        joined = *link;
                    else {
                        // The face connects two parts that had nothing in common before.
                        Part& first = parts[static_cast<std::size_t>(joined)];
                        // Both sums are still weighted and not normalized, so adding them gives
                        // the same as if the faces had shared one part from the start.
                        first.sum.normal += part.sum.normal;
                        first.sum.smoothingGroups |= part.sum.smoothingGroups;
                        *link = part.next;
                        // The link already leads to the part after the removed one; advancing it
                        // here would skip that part. The removed one stays in parts, but no list
                        // reaches it.
                        continue;
                    }
                }
                link = &part.next;
            }
            if (joined < 0) {
                // The index that push_back is about to fill. It has to be written first, because
                // link may point into parts, which push_back can move.
                joined = static_cast<int>(parts.size());
                *link = joined;
                parts.push_back({});
            }
            Part& part = parts[static_cast<std::size_t>(joined)];
            part.sum.normal += normal * angle;
            part.sum.smoothingGroups |= face.smoothingGroups;
        }
    }

    // firstNormals gets one entry more than there are vertices, so that the difference of
    // neighbours is a count: vertices with 1, 0 and 2 normals give 0, 1, 1, 3.
    renderNormals.clear();
    firstNormals.clear();
    for (std::size_t vertex = 0; vertex < vertices.size(); vertex++) {
        firstNormals.push_back(static_cast<std::uint32_t>(renderNormals.size()));
        auto given = specifiedVertexNormals.find(static_cast<std::uint32_t>(vertex));
        if (given != specifiedVertexNormals.end()) {
            // Replaces all computed parts; with every group bit set it matches any face that is
            // smoothed.
            renderNormals.push_back({given->second, ~0u});
            continue;
        }
        for (int i = firstParts[vertex]; i >= 0; i = parts[static_cast<std::size_t>(i)].next) {
            const RenderNormal& sum = parts[static_cast<std::size_t>(i)].sum;
            renderNormals.push_back({sum.normal.Normalized(), sum.smoothingGroups});
        }
    }
    firstNormals.push_back(static_cast<std::uint32_t>(renderNormals.size()));
}

// The span looks into renderNormals, so the next BuildNormals makes it invalid.
RenderVertex Mesh::RenderVertexAt(int vertex) const
{
    auto index = static_cast<std::size_t>(vertex);
    std::span all(renderNormals);
    std::span own = all.subspan(firstNormals[index], firstNormals[index + 1] - firstNormals[index]);
    // Capped at 255 to keep the count out of the higher flag bits; the span still holds all
    // normals.
    auto flags = static_cast<std::uint32_t>(std::min<std::size_t>(own.size(), RenderVertex::CountMask));
    if (specifiedVertexNormals.contains(static_cast<std::uint32_t>(vertex)))
        flags |= RenderVertex::SpecifiedNormal;
    return {flags, own};
}

Point3 Mesh::SmoothNormal(int f, int corner) const
{
    const Face& face = faces[static_cast<std::size_t>(f)];
    RenderVertex vertex = RenderVertexAt(static_cast<int>(face.vertices[static_cast<std::size_t>(corner)]));
    // The groups of a vertex's normals don't overlap after BuildNormals, so at most one part fits
    // a face that was counted there. A specified normal applies even to flat faces, which have no
    // group to match.
    for (const RenderNormal& normal : vertex.normals)
        if ((normal.smoothingGroups & face.smoothingGroups) != 0 ||
            (vertex.flags & RenderVertex::SpecifiedNormal) != 0)
            return normal.normal;
    return FaceNormal(f);
}

namespace {

void MoveAll(std::vector<Point3>& points, const PointMover& move, std::size_t firstIndex = 0)
{
    for (std::size_t i = 0; i < points.size(); i++)
        points[i] = move(static_cast<int>(firstIndex + i), points[i]);
}

} // namespace

TriObject::TriObject() : TriObject(Mesh())
{}

TriObject::TriObject(Mesh mesh)
    : HostObject(GeometrySuperClass, TriangleObjectClass, "Mesh"), mesh(std::move(mesh))
{}

std::unique_ptr<HostObject> TriObject::Clone(const Node*, Node*) const
{
    return MakeEditable(0);
}

std::unique_ptr<HostObject> TriObject::MakeEditable(TimeValue) const
{
    auto copy = std::make_unique<TriObject>(mesh);
    copy->validity = validity;
    return copy;
}

// An object of another class is refused and leaves the mesh as it was.
bool TriObject::TakeContent(const HostObject& other)
{
    auto same = dynamic_cast<const TriObject*>(&other);
    if (same)
        mesh = same->mesh;
    return same != nullptr;
}

void TriObject::MovePoints(const PointMover& move)
{
    // Moves the vertices alone; the normals have to be built again afterwards.
    MoveAll(mesh.vertices, move);
}

void PatchMesh::BuildEdges()
{
    edges.clear();
    // Two patches share an edge when they meet at the same vertices along the same curve.
    std::map<std::tuple<int, int, int, int>, int> known;
    for (std::size_t p = 0; p < patches.size(); p++) {
        Patch& patch = patches[p];
        for (int side = 0; side < patch.type; side++) {
            // Side 3 of a four-sided patch runs from vertex 3 back to vertex 0 with vectors 6 and
            // 7; the remainder closes the ring for triangles too.
            PatchEdge edge{patch.vertices[side],
                           patch.vectors[2 * side],
                           patch.vectors[2 * side + 1],
                           patch.vertices[(side + 1) % patch.type],
                           {}};
            auto there =
                known.find({edge.firstVertex, edge.firstVector, edge.secondVector, edge.secondVertex});
            // A neighbour usually runs along the shared edge the other way, with ends and vectors
            // swapped: a side 2, 11, 10, 1 finds the edge stored as 1, 10, 11, 2.
            auto back =
                known.find({edge.secondVertex, edge.secondVector, edge.firstVector, edge.firstVertex});
            if (there == known.end())
                there = back;
            // For a new edge this is the place that push_back fills below, so it is read before
            // the list grows.
            int index = there != known.end() ? there->second : static_cast<int>(edges.size());
            if (there == known.end()) {
                known[{edge.firstVertex, edge.firstVector, edge.secondVector, edge.secondVertex}] = index;
                edges.push_back(edge);
            }
            edges[static_cast<std::size_t>(index)].patches.push_back(static_cast<int>(p));
            patch.edges[side] = index;
        }
    }
}

const PatchMapChannel* PatchMesh::Map(int channel) const
{
    auto found = maps.find(channel);
    return found != maps.end() ? &found->second : nullptr;
}

PatchMapChannel& PatchMesh::MakeMap(int channel)
{
    return maps[channel];
}

PatchObject::PatchObject() : PatchObject(PatchMesh())
{}

PatchObject::PatchObject(PatchMesh patchMesh)
    : HostObject(GeometrySuperClass, PatchObjectClass, "Patch Mesh"), patchMesh(std::move(patchMesh))
{}

std::unique_ptr<HostObject> PatchObject::Clone(const Node*, Node*) const
{
    return MakeEditable(0);
}

std::unique_ptr<HostObject> PatchObject::MakeEditable(TimeValue) const
{
    auto copy = std::make_unique<PatchObject>(patchMesh);
    copy->validity = validity;
    return copy;
}

bool PatchObject::TakeContent(const HostObject& other)
{
    auto same = dynamic_cast<const PatchObject*>(&other);
    if (same)
        patchMesh = same->patchMesh;
    return same != nullptr;
}

void PatchObject::MovePoints(const PointMover& move)
{
    MoveAll(patchMesh.vertices, move);
    // The vectors are places too, so they move like points. Their numbers follow on from the
    // vertices: with 4 vertices, the first vector is number 4.
    MoveAll(patchMesh.vectors, move, patchMesh.vertices.size());
}

SplineShapeObject::SplineShapeObject() : SplineShapeObject(BezierShape())
{}

SplineShapeObject::SplineShapeObject(BezierShape shape)
    : HostObject(ShapeSuperClass, SplineShapeClass, "Spline"), shape(std::move(shape))
{}

std::unique_ptr<HostObject> SplineShapeObject::Clone(const Node*, Node*) const
{
    return MakeEditable(0);
}

std::unique_ptr<HostObject> SplineShapeObject::MakeEditable(TimeValue) const
{
    auto copy = std::make_unique<SplineShapeObject>(shape);
    copy->validity = validity;
    return copy;
}

bool SplineShapeObject::TakeContent(const HostObject& other)
{
    auto same = dynamic_cast<const SplineShapeObject*>(&other);
    if (same)
        shape = same->shape;
    return same != nullptr;
}

// The knots are numbered through all splines, and the mover gets a knot's number three times: for
// the point and for the end of each vector.
void SplineShapeObject::MovePoints(const PointMover& move)
{
    int index = 0;
    for (Spline3D& spline : shape.splines)
        for (Knot& knot : spline.knots) {
            Point3 point = move(index, knot.point);
            // The vector's end is moved as a place and made relative again. Scaling by 2 about the
            // origin takes a point at 1 with a vector of 1 to a point at 2 and an end at 4, so the
            // vector becomes 2; a plain shift leaves it unchanged.
            knot.inVector = move(index, knot.point + knot.inVector) - point;
            knot.outVector = move(index, knot.point + knot.outVector) - point;
            // Stored last, since both vector ends are worked out from the old point.
            knot.point = point;
            index++;
        }
}
