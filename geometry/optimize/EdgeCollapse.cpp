/*
 * Ranks the vertices of a mesh by collapsing them one after another, cheapest first. The
 * constructor links vertices and faces both ways; Run puts all vertices into a heap by cost, and
 * each one taken from it is merged into its target, after which its former neighbours get new
 * costs and new places in the heap. The vertices' neighbour and face lists must agree with each
 * other after each collapse, as costs are computed from both. A run uses up these lists and the
 * heap, so an object serves for one Run.
 */
#include "geometry/optimize/EdgeCollapse.h"

#include <algorithm>

namespace {

// Edge costs are never negative, so vertices without neighbours go before all others.
constexpr float CostWithoutNeighbours = -0.01f;
// Above HighestCost, so that a given-up place in the heap ranks behind every vertex.
constexpr float CostOfNobody = 1e13f;
/// Of edges as long as numbers reach, too.
constexpr float HighestCost = 1e12f;

// What ComputeEdgeCost gets for faces that lie in one plane: (1.002 - 1) * 0.5. As it isn't 0,
// length still decides between flat edges.
constexpr float LeastCurvature = 0.001f;
constexpr float BorderCurvature = 1.0f;

} // namespace

EdgeCollapse::EdgeCollapse(const JxArray<JxVec3>& positions, const JxArray<std::uint32_t>& indices)
{
    vertices.Resize(positions.Count());
    sides.Resize(positions.Count());
    for (int i = 0; i < positions.Count(); ++i)
        vertices[i].position = positions[i];
    // One or two indexes left over at the end make no face.
    faces.Resize(indices.Count() / 3);
    for (int i = 0; i < faces.Count(); ++i) {
        Face& face = faces[i];
        for (int corner = 0; corner < 3; ++corner)
            face.corners[corner] = static_cast<int>(indices[3 * i + corner]);
        ComputeNormal(face);
        for (const int vertex : face.corners) {
            vertices[vertex].faces.PushBack(i);
            for (const int other : face.corners)
                if (other != vertex)
                    vertices[vertex].neighbours.AddIfAbsent(other);
        }
    }
}

void EdgeCollapse::Run()
{
    heap.Reserve(vertices.Count());
    for (int i = 0; i < vertices.Count(); ++i) {
        // The cost must be there before Push, which sorts the vertex in by it.
        ComputeCost(i);
        Push(i);
    }

    newIndexes.Resize(vertices.Count());
    JxArray<int> targets; // by new index
    targets.Resize(vertices.Count());
    // Numbers are given from the top: of four vertices the first to go becomes 3. A target goes
    // later than the vertex that moves into it and so gets a lower number. That number isn't known
    // yet, which is why the map is filled after this loop.
    for (int last = vertices.Count() - 1; last >= 0; --last) {
        const int vertex = TakeCheapest();
        newIndexes[vertex] = last;
        targets[last] = vertices[vertex].target;
        Collapse(vertex);
    }
    collapseMap.Reserve(targets.Count());
    for (const int target : targets)
        collapseMap.PushBack(target == None ? 0 : static_cast<std::uint32_t>(newIndexes[target]));
}

// What a collapse costs

void EdgeCollapse::ComputeNormal(Face& face) const
{
    const JxVec3& a = vertices[face.corners[0]].position;
    const JxVec3& b = vertices[face.corners[1]].position;
    const JxVec3& c = vertices[face.corners[2]].position;
    const JxVec3 normal = JxCrossVec3(b - a, c - b);
    const float length = JxLengthVec3(normal);
    // A face without area keeps the normal it had, for instance the one from before MoveCorner.
    if (length > 0.0f)
        face.normal = normal * (1.0f / length);
}

void EdgeCollapse::ComputeCost(int index)
{
    Vertex& vertex = vertices[index];
    vertex.target = None;
    if (vertex.neighbours.IsEmpty()) {
        vertex.cost = CostWithoutNeighbours;
        return;
    }
    ListNormals(index);
    // One border edge is enough to make all edges of the vertex count as bent to the full, so that
    // outlines last longer than flat inner parts.
    const bool isOnBorder = std::any_of(vertex.neighbours.begin(), vertex.neighbours.end(),
                                        [&](int neighbour) { return sides[neighbour].Count() == 1; });
    int widest = 0;
    for (const int neighbour : vertex.neighbours) {
        const float length = JxLengthVec3(vertices[neighbour].position - vertex.position);
        // The best cost so far lets ComputeEdgeCost stop early. What it returns then is no lower
        // than the limit and loses the comparison below.
        const float limit = vertex.target == None ? CostOfNobody : vertex.cost;
        const float product =
            isOnBorder ? length * BorderCurvature : ComputeEdgeCost(length, sides[neighbour], limit, widest);
        const float cost = product < HighestCost ? product : HighestCost; // also when it is no number
        // The first neighbour is taken whatever it costs, so a vertex with neighbours always gets
        // a target. Among equals the earlier one stays.
        if (vertex.target == None || cost < vertex.cost) {
            vertex.target = neighbour;
            vertex.cost = cost;
        }
    }
}

/// Fills `around`, and `sides` of all neighbours.
void EdgeCollapse::ListNormals(int index)
{
    around.Clear();
    // The loop over the corners fills this list too, though no edge leads from the vertex to
    // itself. Without clearing, it would grow with each call.
    sides[index].Clear();
    for (const int neighbour : vertices[index].neighbours)
        sides[neighbour].Clear();
    for (const int face : vertices[index].faces) {
        around.PushBack(faces[face].normal);
        for (const int corner : faces[face].corners)
            sides[corner].PushBack(faces[face].normal);
    }
}

/// Grows with the angle by which the faces around the vertex turn away from those at the edge. Gives up at
/// the limit. The search begins with the face that was the widest for the last edge: mostly it decides again.
float EdgeCollapse::ComputeEdgeCost(float length, const JxArray<JxVec3>& edgeSides, float limit,
                                    int& widest) const
{
    // For each face around the vertex the best match among the edge's faces counts, and of these
    // values the worst one decides. A face at right angles to its best match gives (1.002 - 0) *
    // 0.5 = 0.501, so an edge of length 2 costs 1.002.
    float curvature = LeastCurvature;
    const int first = widest;
    for (int i = 0; i < around.Count() && !(length * curvature >= limit); ++i) {
        // Goes round from the remembered face: with five faces and a first of 3, the order is 3,
        // 4, 0, 1, 2.
        const int face = first + i < around.Count() ? first + i : first + i - around.Count();
        float least = 1.0f;
        for (const JxVec3& side : edgeSides)
            least = std::min(least, (1.002f - JxDotVec3(around[face], side)) * 0.5f);
        if (least > curvature) {
            curvature = least;
            widest = face;
        }
    }
    return length * curvature;
}

// Collapsing

void EdgeCollapse::Collapse(int index)
{
    Vertex& vertex = vertices[index];
    const int target = vertex.target;
    // A copy, because the calls below empty the vertex's own list, and the costs of all former
    // neighbours are due at the end.
    const JxArray<int> neighbours = vertex.neighbours;
    if (target != None) {
        // Faces with both ends must go first, or MoveCorner would give them the target twice. Both
        // loops run backwards because each call erases the entry from the list they walk through.
        for (int i = vertex.faces.Count() - 1; i >= 0; --i)
            if (faces[vertex.faces[i]].Has(target))
                RemoveFace(vertex.faces[i]);
        for (int i = vertex.faces.Count() - 1; i >= 0; --i)
            MoveCorner(vertex.faces[i], index, target);
    }
    for (const int neighbour : vertex.neighbours)
        vertices[neighbour].neighbours.EraseValue(index);
    vertex.neighbours.Free();
    vertex.faces.Free();
    if (target == None)
        return;
    for (const int neighbour : neighbours) {
        // The new cost may be lower or higher, so the vertex is moved both ways; its position is
        // read again for the second move.
        ComputeCost(neighbour);
        MoveUp(vertices[neighbour].heapPosition);
        MoveDown(vertices[neighbour].heapPosition);
    }
}

void EdgeCollapse::RemoveFace(int index)
{
    const std::array<int, 3> corners = faces[index].corners;
    // The face must be out of these lists before PartUnlessJoined looks in them for another shared
    // face.
    for (const int vertex : corners)
        vertices[vertex].faces.EraseValue(index);
    for (int i = 0; i < 3; ++i)
        PartUnlessJoined(corners[i], corners[(i + 1) % 3]);
}

void EdgeCollapse::MoveCorner(int index, int from, int to)
{
    Face& face = faces[index];
    *std::find(face.corners.begin(), face.corners.end(), from) = to;
    vertices[from].faces.EraseValue(index);
    vertices[to].faces.PushBack(index);
    // `from` no longer lists this face, so it parts from each corner with which it shares no other
    // face.
    for (const int vertex : face.corners)
        PartUnlessJoined(from, vertex);
    for (int i = 0; i < 3; ++i)
        Join(face.corners[i], face.corners[(i + 1) % 3]);
    ComputeNormal(face);
}

void EdgeCollapse::Join(int a, int b)
{
    vertices[a].neighbours.AddIfAbsent(b);
    vertices[b].neighbours.AddIfAbsent(a);
}

void EdgeCollapse::PartUnlessJoined(int a, int b)
{
    const JxArray<int>& around = vertices[a].faces;
    if (std::any_of(around.begin(), around.end(), [&](int face) { return faces[face].Has(b); }))
        return;
    vertices[a].neighbours.EraseValue(b);
    vertices[b].neighbours.EraseValue(a);
}

// The heap

float EdgeCollapse::HeapCost(int position) const
{
    // Children beyond the end look like given-up places, which spares MoveDown its own checks.
    return position < heap.Count() && heap[position] != None ? vertices[heap[position]].cost : CostOfNobody;
}

void EdgeCollapse::Swap(int a, int b)
{
    std::swap(heap[a], heap[b]);
    for (const int position : {a, b})
        if (heap[position] != None)
            vertices[heap[position]].heapPosition = position;
}

void EdgeCollapse::MoveUp(int position)
{
    while (position > 0 && HeapCost((position - 1) / 2) > HeapCost(position)) {
        Swap(position, (position - 1) / 2);
        position = (position - 1) / 2;
    }
}

void EdgeCollapse::MoveDown(int position)
{
    for (;;) {
        const int left = 2 * position + 1;
        const float cost = HeapCost(position);
        if (HeapCost(left) >= cost && HeapCost(left + 1) >= cost)
            return;
        const int child = HeapCost(left) > HeapCost(left + 1) ? left + 1 : left;
        Swap(position, child);
        position = child;
    }
}

void EdgeCollapse::Push(int vertex)
{
    vertices[vertex].heapPosition = heap.Count();
    heap.PushBack(vertex);
    MoveUp(heap.Count() - 1);
}

int EdgeCollapse::TakeCheapest()
{
    const int vertex = heap[0];
    vertices[vertex].heapPosition = None;
    // The heap doesn't shrink: the hole sinks until no vertex is left below it. Run takes as many
    // vertices as it pushed, so the top holds one at each call.
    heap[0] = None;
    MoveDown(0);
    return vertex;
}
