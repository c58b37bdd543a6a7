/*
 * Turns a triangle list into one long strip that goes easy on the vertex cache. Prepare sets up
 * the adjacency and the marks, FindStrips tries out many starts and keeps the best strips of each
 * round, CutIntoPieces limits their length, OrderPieces sorts the pieces by what the cache holds,
 * and JoinPieces writes them with triangles without area in between. Marks are numbers of the
 * running trial and strip, so a new trial makes the old marks void without clearing them.
 */
#include "geometry/optimize/TriangleStripBuilder.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>

namespace {

/// Vertices that a strip is made to keep in the cache: of the usual 16, less some to spare.
constexpr int CacheSize = 10;

// How many starting triangles compete in a round. Each is tried with three edges in two
// directions, which makes up to 60 trials.
constexpr int PlacesPerRound = 10;
constexpr float SearchStep = 0.1f;
// Half a step, so that the next sweep through the mesh starts between the places of the one
// before.
constexpr float SearchRestart = 0.05f;

bool Holds(const std::array<int, 3>& corners, int vertex)
{
    return std::find(corners.begin(), corners.end(), vertex) != corners.end();
}

/// The corner besides x and y. Of a triangle without area, one that stands for two.
int OtherCorner(const std::array<int, 3>& corners, int x, int y)
{
    for (const int vertex : corners)
        if (vertex != x && vertex != y)
            return vertex;
    // Reached when each corner is x or y. For {4, 4, 7} with 4 and 7 this gives 4, the doubled
    // one.
    return corners[0] == corners[1] || corners[0] == corners[2] ? corners[0] : corners[1];
}

bool ComesRoundTo(const std::array<int, 3>& corners, int x, int y)
{
    // Expects x to be one of the corners; the last case takes it to be the third.
    return corners[0] == x ? corners[1] == y : corners[1] == x ? corners[2] == y : corners[0] == y;
}

/// The last vertices that were transformed.
class VertexCache
{
public:
    // First in, first out: a vertex that is found doesn't move to the front, and a new one pushes
    // out the oldest.
    void Use(const std::array<int, 3>& corners)
    {
        for (const int vertex : corners) {
            if (std::find(vertices.begin(), vertices.end(), vertex) != vertices.end())
                continue;
            std::shift_right(vertices.begin(), vertices.end(), 1);
            vertices[0] = vertex;
        }
    }
    const std::array<int, CacheSize>& GetVertices() const { return vertices; }

private:
    // -1 is no vertex, so places not filled yet match nothing.
    std::array<int, CacheSize> vertices = [] {
        std::array<int, CacheSize> none{};
        none.fill(-1);
        return none;
    }();
};

} // namespace

JxArray<std::uint16_t> TriangleStripBuilder::Build(const JxArray<std::uint16_t>& indices)
{
    // Too few or too many indexes give an empty strip.
    if (indices.Count() < 3 || indices.Count() > MaxIndices)
        return {};
    Prepare(indices);
    const StripList pieces = CutIntoPieces(FindStrips());
    return JoinPieces(pieces, OrderPieces(pieces));
}

void TriangleStripBuilder::Prepare(const JxArray<std::uint16_t>& indices)
{
    const auto refill = [](auto& array, int count, auto value) {
        array.Resize(count);
        std::fill(array.begin(), array.end(), value);
    };
    mesh = TriangleAdjacency(indices);
    vertexEnd = *std::max_element(indices.begin(), indices.end()) + 1;
    // The additional last entry points to itself for good and ends every search in SkipDone.
    nextFree.Resize(mesh.TriangleCount() + 1);
    std::iota(nextFree.begin(), nextFree.end(), 0);
    refill(trialOf, mesh.TriangleCount(), -1);
    refill(stripOf, mesh.TriangleCount(), -1);
    refill(coveredBy, vertexEnd, -1);
    // Marks start at -1 and both counters are raised before their first use, so nothing counts as
    // taken at the beginning.
    trial = strip = 0;
    isFirstSearch = true;
    searchPosition = 0.0f;

    // Each vertex has a chain of its edges: firstEdgeOf leads to the latest entry in vertexEdges,
    // and `next` to the one before, down to -1.
    refill(firstEdgeOf, vertexEnd, -1);
    vertexEdges.Clear();
    for (int i = 0; i < mesh.GetEdges().Count(); ++i) {
        const TriangleAdjacency::Edge& edge = mesh.GetEdges()[i];
        for (const int vertex : {edge.low, edge.high}) {
            vertexEdges.PushBack({i, firstEdgeOf[vertex]});
            firstEdgeOf[vertex] = vertexEdges.Count() - 1;
        }
    }
}

int TriangleStripBuilder::FindEdge(int x, int y) const
{
    // The chains hold edges by their ordered ends, so x and y may come either way round.
    const auto [low, high] = std::minmax(x, y);
    for (int i = firstEdgeOf[x]; i >= 0; i = vertexEdges[i].next) {
        const TriangleAdjacency::Edge& edge = mesh.GetEdges()[vertexEdges[i].edge];
        if (edge.low == low && edge.high == high)
            return vertexEdges[i].edge;
    }
    return -1;
}

// Finding strips

TriangleStripBuilder::StripList TriangleStripBuilder::FindStrips()
{
    StripList strips;
    StripList candidate;
    StripList best;
    for (;;) {
        // Starts anew in each round. A trial has at least one triangle and is worth 2 or more, so
        // every round finds a best one and finishes some triangles.
        float bestValue = 0.0f;
        std::array<int, PlacesPerRound> places{};
        for (int i = 0; i < PlacesPerRound; ++i) {
            // Trials finish no triangle, so a round can run out of them only at its first place.
            const int triangle = FindFreeTriangle();
            if (triangle < 0)
                return strips;
            places[i] = triangle;
            // With few free triangles left, several places lead to the same one.
            if (std::find(places.begin(), places.begin() + i, triangle) != places.begin() + i)
                continue;
            const std::array<int, 3>& corners = mesh.CornersOf(triangle);
            for (int corner = 0; corner < 3; ++corner) {
                const int edge = FindEdge(corners[corner], corners[(corner + 1) % 3]);
                for (const bool upward : {true, false}) {
                    LayStrips({triangle, edge, upward}, candidate);
                    const auto count = static_cast<float>(candidate.Count());
                    const float meanLength = static_cast<float>(candidate.triangles.Count()) / count;
                    // This equals the number of triangles plus the mean length. Twelve triangles
                    // in one strip are worth 12 * 2 = 24, in two strips 6 * 3 = 18.
                    const float value = meanLength * (1.0f + count);
                    if (value > bestValue) {
                        bestValue = value;
                        // Swapping avoids a copy. What lands in `candidate` is cleared by the next
                        // LayStrips.
                        std::swap(best, candidate);
                    }
                }
            }
        }
        for (int i = 0; i < best.Count(); ++i) {
            for (const int triangle : best[i]) {
                // From now on the triangle is done for good: a free one points to itself.
                nextFree[triangle] = triangle + 1;
                strips.triangles.PushBack(triangle);
            }
            strips.ends.PushBack(strips.triangles.Count());
        }
    }
}

/// From another part of the mesh each time; -1 when all are done.
int TriangleStripBuilder::FindFreeTriangle()
{
    const int count = mesh.TriangleCount();
    // The very first search prefers a corner of the mesh. Later ones, and meshes without a corner,
    // go by searchPosition: at 0.5 of 101 triangles, the search begins at 50.
    int first = std::exchange(isFirstSearch, false) ? FindCorner() : -1;
    if (first < 0)
        first = static_cast<int>(static_cast<float>(count - 1) * searchPosition);
    int triangle = SkipDone(first);
    // Nothing free up to the end, so the part before the starting point is searched too.
    if (triangle == count)
        triangle = SkipDone(0);
    if (triangle == count)
        return -1;
    searchPosition += SearchStep;
    if (searchPosition > 1.0f)
        searchPosition = SearchRestart;
    return triangle;
}

/// The first free triangle from there on, or their number. Makes the way shorter for the next search.
int TriangleStripBuilder::SkipDone(int triangle)
{
    // Each step also lets the passed entry point two links ahead. With 0 to 2 done and links 1, 2,
    // 3, 3, the way from 0 goes to 2 and then to 3.
    while (nextFree[triangle] != triangle)
        triangle = nextFree[triangle] = nextFree[nextFree[triangle]];
    return triangle;
}

/// The first triangle with one neighbour at most.
int TriangleStripBuilder::FindCorner() const
{
    for (int i = 0; i < mesh.TriangleCount(); ++i) {
        const std::array<int, 3>& neighbours = mesh.NeighboursOf(i);
        if (std::count(neighbours.begin(), neighbours.end(), -1) >= 2)
            return i;
    }
    return -1;
}

/// Lays strips side by side for as long as one leads to the next.
void TriangleStripBuilder::LayStrips(Start start, StripList& trialStrips)
{
    trialStrips.Clear();
    // Frees all triangles that earlier trials took without finishing them.
    ++trial;
    // Each next start depends on the strip just laid, whose marks FindNextStart reads.
    for (; start.triangle >= 0; start = FindNextStart(start))
        LayStrip(start, trialStrips);
}

void TriangleStripBuilder::LayStrip(const Start& start, StripList& trialStrips)
{
    ++strip;
    const TriangleAdjacency::Edge& edge = mesh.GetEdges()[start.edge];
    // The strip's first triangle is first, second, third; `upward` tells from which end of the
    // edge it sets out.
    const int first = start.upward ? edge.low : edge.high;
    const int second = start.upward ? edge.high : edge.low;
    const int third = OtherCorner(mesh.CornersOf(start.triangle), first, second);
    // Must come before the walks, so that neither of them runs back into the starting triangle.
    Take(start.triangle);
    forward.Clear();
    backward.Clear();
    Walk(start.triangle, second, third, forward);
    // Read backwards the triangle is third, second, first, so the way back leads across the edge
    // between the last two of these. It comes second and can't use what the way forward took.
    Walk(start.triangle, second, first, backward);

    // The way back was noted from the start outwards, so it is turned round: backward {7, 3},
    // start 5 and forward {9} give 3, 7, 5, 9.
    for (int i = backward.Count() - 1; i >= 0; --i)
        trialStrips.triangles.PushBack(backward[i]);
    trialStrips.triangles.PushBack(start.triangle);
    for (const int triangle : forward)
        trialStrips.triangles.PushBack(triangle);
    trialStrips.ends.PushBack(trialStrips.triangles.Count());
}

/// Goes on from a triangle across the edge between its last two vertices.
void TriangleStripBuilder::Walk(int triangle, int x, int y, JxArray<int>& passed)
{
    for (;;) {
        triangle = mesh.NeighbourAcross(triangle, x, y);
        if (triangle < 0 || IsTaken(triangle))
            return;
        const int next = OtherCorner(mesh.CornersOf(triangle), x, y);
        // A strip that comes back to one of its vertices would turn in circles.
        if (coveredBy[next] == strip)
            return;
        Take(triangle);
        passed.PushBack(triangle);
        // The next edge joins the two newest vertices: after 1, 2 and a new 3 it runs from 2 to 3.
        x = y;
        y = next;
    }
}

void TriangleStripBuilder::Take(int triangle)
{
    trialOf[triangle] = trial;
    stripOf[triangle] = strip;
    // Walk stops at vertices with the present strip's mark.
    for (const int vertex : mesh.CornersOf(triangle))
        coveredBy[vertex] = strip;
}

bool TriangleStripBuilder::IsTaken(int triangle) const
{
    // Either finished in an earlier round or used in the present trial.
    return nextFree[triangle] != triangle || trialOf[triangle] == trial;
}

bool TriangleStripBuilder::IsInStrip(int triangle) const
{
    // Accepts -1, which stands for a missing neighbour.
    return triangle >= 0 && stripOf[triangle] == strip;
}

/// A free triangle at the vertex to which the last strip's first edge leads.
TriangleStripBuilder::Start TriangleStripBuilder::FindNextStart(const Start& start) const
{
    const TriangleAdjacency::Edge& last = mesh.GetEdges()[start.edge];
    const int vertex = start.upward ? last.high : last.low;
    for (int i = firstEdgeOf[vertex]; i >= 0; i = vertexEdges[i].next) {
        const TriangleAdjacency::Edge& edge = mesh.GetEdges()[vertexEdges[i].edge];
        int next = -1;
        // Picks a free triangle at an edge that the last strip doesn't touch from either side. For
        // a border edge, which has no second triangle, only the first one is considered.
        if (!IsInStrip(edge.first) && edge.second >= 0 && !IsTaken(edge.second))
            next = edge.second;
        else if (!IsInStrip(edge.second) && !IsTaken(edge.first))
            next = edge.first;
        if (next < 0)
            continue;
        const std::array<int, 3>& neighbours = mesh.NeighboursOf(next);
        const bool touchesStrip = std::any_of(neighbours.begin(), neighbours.end(),
                                              [&](int neighbour) { return IsInStrip(neighbour); });
        // When the new triangle borders on the last strip, the new one sets out from the shared
        // vertex; otherwise its first edge leads to that vertex.
        return {next, vertexEdges[i].edge, (touchesStrip ? edge.low : edge.high) == vertex};
    }
    return {};
}

// Putting them together

TriangleStripBuilder::StripList TriangleStripBuilder::CutIntoPieces(const StripList& strips) const
{
    StripList pieces;
    pieces.triangles = strips.triangles;
    int first = 0;
    for (const int end : strips.ends) {
        // Only the ends are added; the triangles stay in their order. A strip of 23 becomes pieces
        // of 10, 10 and 3, one of 20 becomes two of 10 without an empty rest.
        for (; end - first > CacheSize; first += CacheSize)
            pieces.ends.PushBack(first + CacheSize);
        pieces.ends.PushBack(end);
        first = end;
    }
    return pieces;
}

/// The piece on the outermost place first, then always that which finds most of its vertices in the cache.
JxArray<int> TriangleStripBuilder::OrderPieces(const StripList& pieces) const
{
    // The pieces at each vertex, once for every corner.
    JxArray<VertexEdge> uses(3 * mesh.TriangleCount());
    // Chains like those of Prepare, but here the `edge` of an entry holds the number of a piece.
    JxArray<int> lastUseOf;
    lastUseOf.Resize(vertexEnd);
    std::fill(lastUseOf.begin(), lastUseOf.end(), -1);

    int next = 0;
    // Higher than any mean, as a triangle has at most three neighbours. Of equal pieces the first
    // is kept.
    float fewest = 10000.0f;
    for (int piece = 0; piece < pieces.Count(); ++piece) {
        int neighbourCount = 0;
        for (const int triangle : pieces[piece]) {
            const std::array<int, 3>& neighbours = mesh.NeighboursOf(triangle);
            neighbourCount += 3 - static_cast<int>(std::count(neighbours.begin(), neighbours.end(), -1));
            for (const int vertex : mesh.CornersOf(triangle)) {
                uses.PushBack({piece, lastUseOf[vertex]});
                lastUseOf[vertex] = uses.Count() - 1;
            }
        }
        const float mean = static_cast<float>(neighbourCount) / static_cast<float>(pieces[piece].size());
        if (mean < fewest) {
            fewest = mean;
            next = piece;
        }
    }

    JxArray<int> order(pieces.Count());
    JxArray<bool> isOrdered;
    isOrdered.Resize(pieces.Count());
    std::fill(isOrdered.begin(), isOrdered.end(), false);
    JxArray<int> hits;
    hits.Resize(pieces.Count());
    std::fill(hits.begin(), hits.end(), 0);
    JxArray<int> touched;
    VertexCache cache;
    // Pieces below this number are all ordered. It only moves forward, so finding the end costs
    // one pass altogether.
    int firstWaiting = 0;
    for (;;) {
        order.PushBack(next);
        isOrdered[next] = true;
        for (const int triangle : pieces[next])
            cache.Use(mesh.CornersOf(triangle));
        while (firstWaiting < pieces.Count() && isOrdered[firstWaiting])
            ++firstWaiting;
        if (firstWaiting == pieces.Count())
            return order;

        touched.Clear();
        // Counts for each waiting piece how many of its corners are in the cache. A piece is
        // listed at its first hit, so that the choice and the resetting below pass over the
        // others.
        for (const int vertex : cache.GetVertices())
            for (int i = vertex >= 0 ? lastUseOf[vertex] : -1; i >= 0; i = uses[i].next)
                if (!isOrdered[uses[i].edge] && hits[uses[i].edge]++ == 0)
                    touched.PushBack(uses[i].edge);
        // Stays the choice when no waiting piece has a vertex in the cache.
        next = firstWaiting;
        float most = 0.0f;
        for (const int piece : touched) {
            // Hits are measured by size: 6 hits on 3 triangles give 2.0 and win over 12 hits on
            // 10, which give 1.2. Among equals the lower number wins, so the result doesn't depend
            // on the order of the chains.
            const float mean = static_cast<float>(hits[piece]) / static_cast<float>(pieces[piece].size());
            if (mean > most || (mean == most && piece < next)) {
                most = mean;
                next = piece;
            }
            // The counts must be back at 0 for the next round, which lists a piece only when it
            // finds a 0.
            hits[piece] = 0;
        }
    }
}

JxArray<std::uint16_t> TriangleStripBuilder::JoinPieces(const StripList& pieces,
                                                        const JxArray<int>& order) const
{
    JxArray<std::uint16_t> strip;
    const auto write = [&](int vertex) { strip.PushBack(static_cast<std::uint16_t>(vertex)); };
    for (const int piece : order) {
        // The first vertex is the one that the second triangle lacks, the second one that the third lacks.
        const std::span<const int> triangles = pieces[piece];
        const std::array<int, 3>& firstCorners = mesh.CornersOf(triangles[0]);
        std::array<int, 3> last = firstCorners;
        if (triangles.size() > 1) {
            const std::array<int, 3>& second = mesh.CornersOf(triangles[1]);
            // A second triangle with the same corners leaves none to find, and the order stays as
            // it is.
            const auto own = std::find_if(last.begin(), last.end(), [&](int v) { return !Holds(second, v); });
            if (own != last.end())
                std::swap(*own, last[0]);
        }
        if (triangles.size() > 2) {
            const std::array<int, 3>& third = mesh.CornersOf(triangles[2]);
            if (!Holds(third, last[0]) && Holds(third, last[1]))
                std::swap(last[1], last[2]);
        }

        // Repeating the last vertex and the next first one makes only triangles without area
        // between the pieces. After 1, 2, 3 a triangle 4, 5, 6 first adds 3 and 4. That makes five
        // entries, an odd number that would turn it round, so one more 4 follows: 1, 2, 3, 3, 4,
        // 4, 4, 5, 6.
        if (!strip.IsEmpty()) {
            write(strip.Back());
            write(last[0]);
        }
        // Every other triangle of a strip is turned round.
        if ((strip.Count() % 2 == 0) != ComesRoundTo(firstCorners, last[0], last[1]))
            write(last[0]);
        for (const int vertex : last)
            write(vertex);
        for (const int triangle : triangles.subspan(1)) {
            const std::array<int, 3>& corners = mesh.CornersOf(triangle);
            const auto added =
                std::find_if(corners.begin(), corners.end(), [&](int v) { return !Holds(last, v); });
            // A triangle whose corners are all among the last three vertices adds nothing and is
            // left out.
            if (added == corners.end())
                continue;
            write(*added);
            // The window moves on by one vertex, so that the next triangle is compared with the
            // three written last.
            last = {last[1], last[2], *added};
        }
    }
    return strip;
}
