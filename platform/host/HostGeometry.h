#pragma once

#include "platform/host/HostObjects.h"

#include <array>
#include <cstdint>
#include <map>
#include <span>
#include <unordered_map>
#include <vector>

/// Channels of texture vertices by number; the channels 1 to 99 hold coordinates.
struct MapChannelNumber
{
    enum : int
    {
        VertexAlpha = -2,
        VertexColor = 0,
        DefaultCoordinates = 1,
        Highest = 99,
    };
};

using FaceCorners = std::array<std::uint32_t, 3>;

struct Face
{
    /// The visible edges: bit 0 from corner 0 to 1, bit 1 from 1 to 2, bit 2 from 2 to 0.
    static constexpr std::uint32_t AllEdges = 7;

    FaceCorners vertices{};
    std::uint32_t smoothingGroups = 0; ///< 0: flat
    int materialId = 0;
    std::uint32_t visibleEdges = AllEdges;
};

/// Texture vertices or colours with a face of their own for each face of the mesh.
struct MapChannel
{
    std::vector<Point3> vertices;
    std::vector<FaceCorners> faces;
};

struct RenderNormal
{
    Point3 normal;
    std::uint32_t smoothingGroups = 0;
};

/// The normals of one vertex, as BuildNormals left them.
struct RenderVertex
{
    static constexpr std::uint32_t CountMask = 0xFF;
    static constexpr std::uint32_t SpecifiedNormal = 0x4000;

    std::uint32_t flags = 0; ///< the number of normals in the low byte, and SpecifiedNormal
    std::span<const RenderNormal> normals;
};

class Mesh;

/// Normals given for single corners of faces. Build, after the mesh's BuildNormals, completes them for all
/// others.
class HOST_API MeshNormalSpec
{
public:
    void Specify(int face, int corner, const Point3& normal);

    bool AnySpecified() const { return !specified.empty(); }
    void Build(const Mesh& mesh);
    /// Valid after Build; of the length that it was given with.
    const Point3& Normal(int face, int corner) const { return normals[Index(face, corner)]; }

private:
    static std::size_t Index(int face, int corner) { return static_cast<std::size_t>(face) * 3 + corner; }

    std::unordered_map<std::size_t, Point3> specified;
    std::vector<Point3> normals;
};

/// Triangles, counter-clockwise seen from outside.
class HOST_API Mesh
{
public:
    std::vector<Point3> vertices;
    std::vector<Face> faces;
    MeshNormalSpec normalSpec;
    /// Vertices that bring a normal of their own.
    std::unordered_map<std::uint32_t, Point3> specifiedVertexNormals;

    int VertexCount() const { return static_cast<int>(vertices.size()); }
    int FaceCount() const { return static_cast<int>(faces.size()); }

    /// Null when the mesh doesn't support the channel. A supported channel may be empty.
    const MapChannel* Map(int channel) const;
    /// Adds the channel when it isn't there.
    MapChannel& MakeMap(int channel);
    /// One more than the highest supported channel, 2 at least.
    int ChannelCount() const;

    /// One number for each vertex, null when the mesh doesn't support the channel. Channel 1 holds weights.
    const std::vector<float>* VertexData(int channel) const;
    std::vector<float>& MakeVertexData(int channel);

    /// To be called before RenderVertexAt, and again when the mesh has changed.
    void BuildNormals();
    RenderVertex RenderVertexAt(int vertex) const;
    /// Of length 1; zero for a face without area.
    Point3 FaceNormal(int face) const;

private:
    friend class MeshNormalSpec;
    Point3 SmoothNormal(int face, int corner) const;

    std::map<int, MapChannel> maps;
    std::map<int, std::vector<float>> vertexData;
    std::vector<RenderNormal> renderNormals;
    std::vector<std::uint32_t> firstNormals;
};

class HOST_API TriObject : public HostObject
{
public:
    TriObject();
    explicit TriObject(Mesh mesh);
    std::unique_ptr<HostObject> Clone(const Node* from, Node* to) const override;
    std::unique_ptr<HostObject> MakeEditable(TimeValue t) const override;
    bool TakeContent(const HostObject& other) override;
    void MovePoints(const PointMover& move) override;
    void DropContent() override { mesh = {}; }

    Mesh mesh;
};

struct Patch
{
    int type = 4; ///< number of sides: 3 or 4
    std::uint32_t smoothingGroups = 0;
    int materialId = 0;
    std::array<int, 4> vertices{};
    std::array<int, 8> vectors{};   ///< two for each side, beginning with the one at its first vertex
    std::array<int, 4> interiors{}; ///< vectors inside the patch, one for each corner
    std::array<int, 4> edges{};
};

struct PatchEdge
{
    int firstVertex = 0;
    int firstVector = 0;
    int secondVector = 0;
    int secondVertex = 0;
    std::vector<int> patches{}; ///< those that use the edge
};

using TexturePatch = std::array<int, 4>;

struct PatchMapChannel
{
    std::vector<Point3> vertices;
    std::vector<TexturePatch> patches; ///< the last index of a triangle has no meaning
};

/// Bezier patches. Vectors are places in the object's space, not offsets.
class HOST_API PatchMesh
{
public:
    std::vector<Point3> vertices;
    std::vector<Point3> vectors;
    std::vector<Patch> patches;
    std::vector<PatchEdge> edges;
    int tessellationSteps = 5;

    /// Finds the edges from the sides of the patches.
    void BuildEdges();
    /// Null when the channel isn't there; channels 1 to 99.
    const PatchMapChannel* Map(int channel) const;
    PatchMapChannel& MakeMap(int channel);

private:
    std::map<int, PatchMapChannel> maps;
};

class HOST_API PatchObject : public HostObject
{
public:
    PatchObject();
    explicit PatchObject(PatchMesh patchMesh);
    std::unique_ptr<HostObject> Clone(const Node* from, Node* to) const override;
    std::unique_ptr<HostObject> MakeEditable(TimeValue t) const override;
    bool TakeContent(const HostObject& other) override;
    /// The vertices, then the vectors.
    void MovePoints(const PointMover& move) override;
    void DropContent() override { patchMesh = {}; }

    PatchMesh patchMesh;
};

struct Knot
{
    Point3 point{};
    Point3 inVector{};      ///< relative to the point
    Point3 outVector{};     ///< relative to the point
    bool automatic = false; ///< a smooth knot, whose vectors follow from its neighbours
    bool line = false;      ///< the segment that begins here is straight
};

struct Spline3D
{
    std::vector<Knot> knots{};
    bool closed = false;

    int KnotCount() const { return static_cast<int>(knots.size()); }
};

struct BezierShape
{
    std::vector<Spline3D> splines;

    int SplineCount() const { return static_cast<int>(splines.size()); }
};

class HOST_API SplineShapeObject : public HostObject
{
public:
    SplineShapeObject();
    explicit SplineShapeObject(BezierShape shape);
    std::unique_ptr<HostObject> Clone(const Node* from, Node* to) const override;
    std::unique_ptr<HostObject> MakeEditable(TimeValue t) const override;
    bool TakeContent(const HostObject& other) override;
    void MovePoints(const PointMover& move) override;
    void DropContent() override { shape = {}; }

    BezierShape shape;
};
