#pragma once

#include "platform/host/HostControllers.h"
#include "platform/host/HostObjects.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

/// Bits of a modifier's animation flags.
struct ModifierFlags
{
    enum : std::uint32_t
    {
        Disabled = 0x20,
    };
};

/// All parts of an object, in the notice of a change.
inline constexpr std::uint32_t AllParts = 0xFFFFFFFF;

/// Changes the object below it.
class HOST_API Modifier : public ReferenceMaker
{
public:
    explicit Modifier(ClassId classId) : classId(classId) {}

    ClassId Class() const { return classId; }

    bool HasFlags(std::uint32_t bits) const { return (flags & bits) == bits; }
    /// Objects notice a change of the flags only when they are told of it.
    void SetFlags(std::uint32_t bits);
    void ClearFlags(std::uint32_t bits);
    /// Drops what was evaluated before, unless the change is of no part or at no time.
    void NotifyChange(const Interval& when, std::uint32_t parts);

    /// Null when the modifier doesn't offer it. InterfaceOf asks with the right type.
    virtual BaseInterface* GetInterface(Interface_ID) { return nullptr; }
    /// For interfaces that must be given back.
    virtual void ReleaseInterface(Interface_ID, BaseInterface*) {}

    // For evaluation.
    virtual void Modify(HostObject& object, TimeValue t) const = 0;
    virtual Interval ValidityAt(TimeValue t) const = 0;
    /// A copy that knows about the second node what this modifier knows about the first.
    virtual std::unique_ptr<Modifier> Clone(const Node* from, Node* to) const = 0;
    /// Frees what is large, for modifiers that are out of use but keep their address.
    virtual void DropContent() {}
    /// Counts the noticed changes.
    unsigned Revision() const { return revision; }

protected:
    void CopyFlags(const Modifier& from) { flags = from.flags; }

private:
    ClassId classId;
    std::uint32_t flags = 0;
    unsigned revision = 0;
};

/// Moves points by a free function of the time.
class HOST_API PointDeformer : public Modifier
{
public:
    using Function = std::function<Point3(const Point3& point, TimeValue t)>;
    using Validity = std::function<Interval(TimeValue t)>;

    /// Without a validity the points move all the time.
    explicit PointDeformer(Function function, Validity validity = nullptr);

    void Modify(HostObject& object, TimeValue t) const override;
    Interval ValidityAt(TimeValue t) const override;
    std::unique_ptr<Modifier> Clone(const Node* from, Node* to) const override;

private:
    Function function;
    Validity validity;
};

/// A further shape on a channel's way to 100 percent.
struct ProgressiveTarget
{
    float weight = 100; ///< the percentage at which the shape is reached
    std::vector<Point3> points{};
};

/// Moves the points towards those of a target. With progressive targets the shape goes from the base to the
/// main target, on to each progressive one, and reaches the last of them at 100 percent.
struct MorphChannel
{
    std::string name;
    std::vector<Point3> target; ///< one point for each of the mesh; empty: the channel has no target
    float mainWeight = 100;     ///< the percentage at which the main target is reached
    std::vector<ProgressiveTarget> progressive;
    float weight = 0;                       ///< percent
    Controller* weightController = nullptr; ///< null when the weight isn't animated

    bool HasTarget() const { return !target.empty(); }
};

/// Blends the shapes of up to 100 channels into the mesh.
class HOST_API Morpher : public Modifier
{
public:
    static constexpr int ChannelCount = 100;

    Morpher() : Modifier(MorpherClass) {}

    /// Channels are numbered from 1 to 100. Null when there is none of that number.
    const MorphChannel* Channel(int number) const;
    MorphChannel& MakeChannel(int number);

    /// In percent. Channels that don't exist weigh nothing.
    float WeightAt(int number, TimeValue t) const;
    /// Moves the whole curve of an animated weight, so that it has the value at t.
    void SetWeight(int number, TimeValue t, float percent);

    void Modify(HostObject& object, TimeValue t) const override;
    Interval ValidityAt(TimeValue t) const override;
    std::unique_ptr<Modifier> Clone(const Node* from, Node* to) const override;
    void DropContent() override { channels.clear(); }

private:
    struct Slot
    {
        MorphChannel channel;
        float shift = 0; ///< what SetWeight adds to the controller's value
    };
    std::map<int, Slot> channels;
};

/// What one node's vertices take from the bones.
struct BoneInfluence
{
    int bone = 0; ///< index of the bone; a negative one names none
    float weight = 1;
};

/// The vertices of one node under a Skin.
class HOST_API SkinContext
{
public:
    int VertexCount() const { return static_cast<int>(vertices.size()); }
    int BoneCount(int vertex) const { return static_cast<int>(vertices[Index(vertex)].size()); }
    int AssignedBone(int vertex, int j) const { return vertices[Index(vertex)][Index(j)].bone; }
    float BoneWeight(int vertex, int j) const { return vertices[Index(vertex)][Index(j)].weight; }

    std::vector<std::vector<BoneInfluence>> vertices;

private:
    static std::size_t Index(int i) { return static_cast<std::size_t>(i); }
};

/// The skin interface of a Skin modifier.
class HOST_API SkinInterface : public BaseInterface
{
public:
    static constexpr Interface_ID Id{0x10000, 0};

    virtual int BoneCount() const = 0;
    virtual Node* BoneNode(int i) const = 0;
    /// The node's matrix, without object offset, from the time when it was bound. False when it isn't bound.
    virtual bool InitialMatrix(const Node* node, Matrix3& matrix) const = 0;
    /// Null for a node that the modifier doesn't know.
    virtual const SkinContext* ContextOf(const Node* node) const = 0;
};

/// Moves vertices along with bones, by weights.
class HOST_API Skin : public Modifier, private SkinInterface
{
public:
    Skin() : Modifier(SkinClass) {}

    /// Binds a node's vertices to the bones as they all stand at time 0. The first node is the one whose
    /// place counts when the modifier works.
    void Bind(const Node* node, std::vector<std::vector<BoneInfluence>> vertices);

    BaseInterface* GetInterface(Interface_ID id) override;
    void Modify(HostObject& object, TimeValue t) const override;
    Interval ValidityAt(TimeValue t) const override;
    std::unique_ptr<Modifier> Clone(const Node* from, Node* to) const override;
    void DropContent() override { bindings.clear(); }

    std::vector<Node*> bones;

private:
    struct Binding
    {
        const Node* node = nullptr;
        SkinContext context;
    };

    int BoneCount() const override { return static_cast<int>(bones.size()); }
    Node* BoneNode(int i) const override { return bones[static_cast<std::size_t>(i)]; }
    bool InitialMatrix(const Node* node, Matrix3& matrix) const override;
    const SkinContext* ContextOf(const Node* node) const override;

    std::vector<Binding> bindings;
};

/// How a vertex follows its nodes under a Physique.
enum class PhysiqueVertexType
{
    Rigid = 1,
    Deformable = 2, ///< not yet, or not to be, converted to rigid
    RigidBlended = 5,
};

/// One vertex, to be given back to its context.
class HOST_API PhysiqueVertex
{
public:
    virtual PhysiqueVertexType Type() const = 0;
    virtual int NodeCount() const = 0;
    virtual Node* NodeAt(int i) const = 0;
    virtual float WeightAt(int i) const = 0;

protected:
    ~PhysiqueVertex() = default;
};

/// The vertices of one node, to be given back to the interface.
class HOST_API PhysiqueContext
{
public:
    virtual int VertexCount() const = 0;
    /// Without it every vertex counts as deformable.
    virtual void ConvertToRigid(bool convert) = 0;
    /// Without it a converted vertex follows the heaviest of its nodes alone.
    virtual void AllowBlending(bool allow) = 0;
    virtual PhysiqueVertex* VertexAt(int i) = 0;
    virtual void ReleaseVertex(PhysiqueVertex* vertex) = 0;

protected:
    ~PhysiqueContext() = default;
};

/// The export interface of a Physique modifier, to be given back to the modifier.
class HOST_API PhysiqueExportInterface : public BaseInterface
{
public:
    static constexpr Interface_ID Id{0x100100, 0};

    /// Null for a node that the modifier doesn't know.
    virtual PhysiqueContext* ContextOf(const Node* node) = 0;
    virtual void ReleaseContext(PhysiqueContext* context) = 0;
};

struct PhysiqueInfluence
{
    Node* node = nullptr;
    float weight = 1;
};

/// How one vertex is bound.
struct PhysiqueBinding
{
    std::vector<PhysiqueInfluence> influences{};
    bool refusesRigid = false; ///< stays deformable whatever is asked
};

/// Moves vertices along with the nodes of a figure.
class HOST_API Physique : public Modifier
{
public:
    Physique();
    ~Physique() override;

    /// Binds a node's vertices to other nodes as they all stand at time 0.
    void Bind(const Node* node, std::vector<PhysiqueBinding> vertices);
    /// Interfaces, contexts and vertices that were taken and not given back.
    int OpenHandles() const;

    BaseInterface* GetInterface(Interface_ID id) override;
    void ReleaseInterface(Interface_ID id, BaseInterface* taken) override;
    void Modify(HostObject& object, TimeValue t) const override;
    Interval ValidityAt(TimeValue t) const override;
    std::unique_ptr<Modifier> Clone(const Node* from, Node* to) const override;
    void DropContent() override { vertices.clear(); }

private:
    class Export;

    const Node* node = nullptr;
    std::vector<PhysiqueBinding> vertices;
    std::unique_ptr<Export> exporter;
};
