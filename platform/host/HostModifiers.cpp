/*
 * Moves the points of an evaluated object in place: by a free function, by blended shapes, or by
 * the motion of bones since time 0. Modify does the work for one time and ValidityAt tells how
 * long the outcome holds, so both must look at the same inputs. Skin and Physique share
 * BoneMotion, which makes one matrix per bone; Physique first has FigureBones number its nodes.
 * NotifyChange raises the revision that marks older outcomes as stale. What Physique hands out for
 * export is counted until it is given back.
 */
#include "platform/host/HostModifiers.h"

#include "platform/host/HostInterface.h"
#include "platform/host/HostScene.h"

#include <algorithm>

void Modifier::SetFlags(std::uint32_t bits)
{
    // The step given to theHold puts back the whole flag word and raises the revision itself. The
    // call proper leaves the revision alone, so its caller has to follow up with NotifyChange.
    theHold.Put([this, before = flags] {
        flags = before;
        revision++;
    });
    flags |= bits;
}

void Modifier::ClearFlags(std::uint32_t bits)
{
    theHold.Put([this, before = flags] {
        flags = before;
        revision++;
    });
    flags &= ~bits;
}

void Modifier::NotifyChange(const Interval& when, std::uint32_t parts)
{
    if (!when.IsEmpty() && parts != 0)
        revision++;
}

PointDeformer::PointDeformer(Function function, Validity validity)
    : Modifier(PointDeformerClass), function(std::move(function)), validity(std::move(validity))
{}

void PointDeformer::Modify(HostObject& object, TimeValue t) const
{
    object.MovePoints([&](int, const Point3& point) { return function(point, t); });
}

Interval PointDeformer::ValidityAt(TimeValue t) const
{
    // Without a validity function the outcome holds for the single tick t, so another time needs a
    // new evaluation.
    return validity ? validity(t) : Interval::Instant(t);
}

std::unique_ptr<Modifier> PointDeformer::Clone(const Node*, Node*) const
{
    auto clone = std::make_unique<PointDeformer>(function, validity);
    clone->CopyFlags(*this);
    return clone;
}

const MorphChannel* Morpher::Channel(int number) const
{
    auto found = channels.find(number);
    return found != channels.end() ? &found->second.channel : nullptr;
}

MorphChannel& Morpher::MakeChannel(int number)
{
    // Creates an empty channel when the number is new. The map keeps its elements in place, so the
    // reference survives the making of further channels.
    return channels[number].channel;
}

float Morpher::WeightAt(int number, TimeValue t) const
{
    auto found = channels.find(number);
    if (found == channels.end())
        return 0;
    // The shift is added to the controller's value or to the fixed weight alike, so neither of
    // those is ever written by SetWeight.
    const auto& [channel, shift] = found->second;
    return (channel.weightController ? channel.weightController->FloatAt(t, channel.weight)
                                     : channel.weight) +
           shift;
}

void Morpher::SetWeight(int number, TimeValue t, float percent)
{
    auto found = channels.find(number);
    if (found == channels.end())
        return;
    Slot& slot = found->second;
    // The step looks the slot up by its number instead of keeping a reference, since DropContent
    // may have cleared the map by then.
    theHold.Put([this, number, before = slot.shift] {
        channels[number].shift = before;
        NotifyChange(Interval::Forever(), AllParts);
    });
    // The old shift must go first, so that WeightAt returns the bare value. If the controller
    // gives 30 at t and 50 is wanted, the shift becomes 20; where the controller gives 10, the
    // weight is then 30.
    slot.shift = 0;
    slot.shift = percent - WeightAt(number, t);
    NotifyChange(Interval::Forever(), AllParts);
}

namespace {

/// Where a weight stands on a channel's way: between two shapes, of which the first may be the base.
struct MorphStep
{
    // Null stands for the base, which is known only point by point in Modify.
    const std::vector<Point3>* from = nullptr;
    const std::vector<Point3>* to = nullptr;
    float part = 0;
};

// Walks along the shapes until the percentage lies in the current stretch. With a main weight of
// 40 and progressive weights of 70 and 100, 55 percent passes 40 and stops before 70: from the
// main target to the first progressive one, with part (55 - 40) / (70 - 40) = 0.5.
MorphStep FindStep(const MorphChannel& channel, float percent)
{
    MorphStep step{nullptr, &channel.target, 0};
    float start = 0;
    // The main weight counts only when progressive targets follow; a lone target is reached at
    // 100.
    float end = channel.progressive.empty() ? 100 : channel.mainWeight;
    for (std::size_t i = 0; i < channel.progressive.size() && percent > end; i++) {
        step = {step.to, &channel.progressive[i].points, 0};
        start = end;
        // The last stretch ends at 100 whatever weight its shape carries.
        end = i + 1 == channel.progressive.size() ? 100 : channel.progressive[i].weight;
    }
    // A stretch without length would divide by zero, so it counts as completed. The clamp keeps
    // weights above 100 at the last shape.
    step.part = end > start ? std::clamp((percent - start) / (end - start), 0.0f, 1.0f) : 1;
    return step;
}

} // namespace

void Morpher::Modify(HostObject& object, TimeValue t) const
{
    // The steps are found once for all points. They point into the channels, which must stay
    // unchanged until MovePoints is done.
    std::vector<MorphStep> steps;
    for (const auto& [number, slot] : channels)
        if (float percent = WeightAt(number, t); slot.channel.HasTarget() && percent > 0)
            steps.push_back(FindStep(slot.channel, percent));
    if (steps.empty())
        return;

    object.MovePoints([&](int index, const Point3& base) {
        auto i = static_cast<std::size_t>(index);
        Point3 moved = base;
        for (const MorphStep& step : steps) {
            // A shape with fewer points than the mesh leaves the remaining points to the other
            // channels.
            if (i >= step.to->size() || (step.from && i >= step.from->size()))
                continue;
            const Point3& from = step.from ? (*step.from)[i] : base;
            // Each channel adds its own offset from the base, so the order of channels doesn't
            // matter beyond rounding. With the base at 0, from at 10, to at 20 and a part of 0.5,
            // it adds 10 + 5 = 15.
            moved += from - base + ((*step.to)[i] - from) * step.part;
        }
        return moved;
    });
}

Interval Morpher::ValidityAt(TimeValue t) const
{
    // Fixed weights don't limit the time; a change by SetWeight is noticed through the revision
    // instead.
    Interval validity = Interval::Forever();
    for (const auto& [number, slot] : channels)
        if (slot.channel.weightController && slot.channel.HasTarget())
            validity = validity.Intersect(slot.channel.weightController->ValidityAt(t));
    return validity;
}

std::unique_ptr<Modifier> Morpher::Clone(const Node*, Node*) const
{
    auto clone = std::make_unique<Morpher>();
    clone->CopyFlags(*this);
    // The copied channels keep their controller pointers, so the clone's weights are driven by the
    // same controllers.
    clone->channels = channels;
    return clone;
}

namespace {

/// Moves an object's points as bones have moved since time 0.
class BoneMotion
{
public:
    BoneMotion(const Node& node, const std::vector<Node*>& bones, TimeValue t)
    {
        Matrix3 objectThen = node.ObjectMatrix(0);
        Matrix3 objectNow = node.ObjectMatrix(t);
        for (const Node* bone : bones) {
            Matrix3 then = bone->NodeMatrix(0);
            Matrix3 now = bone->NodeMatrix(t);
            // What rests must rest exactly.
            bool rests = then == now && objectThen == objectNow;
            // Read from left to right: out of the object's space at time 0, into the bone's space
            // at that time, out again with the bone as it stands at t, and back into the object's
            // space at t. The general product would leave rounding errors for a bone at rest,
            // hence the exact identity.
            motions.push_back(rests ? Matrix3() : objectThen * then.Inverse() * now * objectNow.Inverse());
        }
    }

    Point3 Move(const Point3& point, const std::vector<BoneInfluence>& influences) const
    {
        Point3 offset;
        float sum = 0;
        for (const BoneInfluence& influence : influences) {
            // The weight counts even when the index names no bone, so that share holds the point
            // back. With 0.5 on a bone that moves it by 10 and 0.5 on bone -1, the point moves by
            // 5.
            sum += influence.weight;
            if (influence.bone >= 0 && influence.bone < static_cast<int>(motions.size()))
                offset +=
                    (point * motions[static_cast<std::size_t>(influence.bone)] - point) * influence.weight;
        }
        // Dividing by the sum lets weights add up to something other than 1. Without any weight
        // the point stays.
        return sum > 0 ? point + offset * (1 / sum) : point;
    }

private:
    std::vector<Matrix3> motions;
};

Interval ValidityOfNodes(const Node& node, const std::vector<Node*>& bones, TimeValue t)
{
    // The node's own matrix is part of each bone's motion, so its validity counts as well.
    Interval validity = node.MatrixValidityAt(t);
    for (const Node* bone : bones)
        validity = validity.Intersect(bone->MatrixValidityAt(t));
    return validity;
}

} // namespace

void Skin::Bind(const Node* node, std::vector<std::vector<BoneInfluence>> vertices)
{
    SkinContext context;
    context.vertices = std::move(vertices);
    bindings.push_back({node, std::move(context)});
}

BaseInterface* Skin::GetInterface(Interface_ID id)
{
    // The cast is possible only inside the class, because the interface is a private base. Nothing
    // is counted here, so there is nothing to give back.
    return id == SkinInterface::Id ? static_cast<SkinInterface*>(this) : nullptr;
}

bool Skin::InitialMatrix(const Node* node, Matrix3& matrix) const
{
    if (!ContextOf(node))
        return false;
    // Nothing was stored at binding: the matrix is evaluated at time 0 on each call. For an
    // unbound node the caller's matrix stays untouched.
    matrix = node->NodeMatrix(0);
    return true;
}

// When a node was bound twice, the earlier binding is found.
const SkinContext* Skin::ContextOf(const Node* node) const
{
    for (const Binding& binding : bindings)
        if (binding.node == node)
            return &binding.context;
    return nullptr;
}

void Skin::Modify(HostObject& object, TimeValue t) const
{
    if (bindings.empty())
        return;
    // Only the first binding is used, whichever node is being evaluated. Vertices beyond its count
    // stay where they are.
    const auto& [node, context] = bindings.front();
    BoneMotion motion(*node, bones, t);
    object.MovePoints([&](int index, const Point3& point) {
        return index < context.VertexCount()
                   ? motion.Move(point, context.vertices[static_cast<std::size_t>(index)])
                   : point;
    });
}

Interval Skin::ValidityAt(TimeValue t) const
{
    return bindings.empty() ? Interval::Forever() : ValidityOfNodes(*bindings.front().node, bones, t);
}

std::unique_ptr<Modifier> Skin::Clone(const Node* from, Node* to) const
{
    auto clone = std::make_unique<Skin>();
    clone->CopyFlags(*this);
    clone->bones = bones;
    // Only the binding of the first node is carried over, now under the second. The bones stay the
    // same nodes. If the first node isn't bound, the clone moves nothing.
    if (const SkinContext* context = ContextOf(from))
        clone->bindings.push_back({to, *context});
    return clone;
}

namespace {

// A copy of one vertex's influences, made by TakenContext::VertexAt and deleted by ReleaseVertex.
class TakenVertex final : public PhysiqueVertex
{
public:
    PhysiqueVertexType Type() const override { return type; }
    int NodeCount() const override { return static_cast<int>(influences.size()); }
    Node* NodeAt(int i) const override { return influences[static_cast<std::size_t>(i)].node; }
    float WeightAt(int i) const override { return influences[static_cast<std::size_t>(i)].weight; }

    PhysiqueVertexType type = PhysiqueVertexType::Deformable;
    std::vector<PhysiqueInfluence> influences;
};

class TakenContext final : public PhysiqueContext
{
public:
    // Keeps references to the binding's vertices and to the exporter's counter, so it mustn't
    // outlive the Physique.
    TakenContext(const std::vector<PhysiqueBinding>& vertices, int& openHandles)
        : vertices(vertices), openHandles(openHandles)
    {}

    int VertexCount() const override { return static_cast<int>(vertices.size()); }
    void ConvertToRigid(bool convert) override { rigid = convert; }
    void AllowBlending(bool allow) override { blending = allow; }

    // The caller owes a ReleaseVertex for each result, and the index must be in range. The two
    // settings apply to vertices taken after they were made. With weights 0.3 and 0.7, blending
    // gives RigidBlended with both nodes; without it the vertex is Rigid and follows the second
    // node with weight 1.
    PhysiqueVertex* VertexAt(int i) override
    {
        const PhysiqueBinding& binding = vertices[static_cast<std::size_t>(i)];
        auto taken = new TakenVertex;
        openHandles++;
        taken->influences = binding.influences;
        if (!rigid || binding.refusesRigid || binding.influences.empty())
            return taken;
        taken->type = PhysiqueVertexType::RigidBlended;
        if (binding.influences.size() == 1 || !blending) {
            taken->type = PhysiqueVertexType::Rigid;
            auto heaviest =
                std::max_element(binding.influences.begin(), binding.influences.end(),
                                 [](const auto& a, const auto& b) { return a.weight < b.weight; });
            taken->influences = {{heaviest->node, 1}};
        }
        return taken;
    }

    void ReleaseVertex(PhysiqueVertex* vertex) override
    {
        openHandles--;
        // The destructor of PhysiqueVertex is protected and not virtual, so the delete must go
        // through the concrete type.
        delete static_cast<TakenVertex*>(vertex);
    }

private:
    const std::vector<PhysiqueBinding>& vertices;
    int& openHandles;
    bool rigid = false;
    bool blending = false;
};

/// The nodes that a figure's bindings name, and the bindings by their numbers.
struct FigureBones
{
    std::vector<Node*> nodes;
    std::vector<std::vector<BoneInfluence>> vertices;

    explicit FigureBones(const std::vector<PhysiqueBinding>& bindings)
    {
        for (const PhysiqueBinding& binding : bindings) {
            auto& influences = vertices.emplace_back();
            for (const PhysiqueInfluence& influence : binding.influences) {
                auto found = std::find(nodes.begin(), nodes.end(), influence.node);
                // For a new node the distance to the end is the index that push_back gives it
                // next, so it must be taken before the list grows. Nodes A, B, A become 0, 1, 0.
                influences.push_back({static_cast<int>(found - nodes.begin()), influence.weight});
                if (found == nodes.end())
                    nodes.push_back(influence.node);
            }
        }
    }
};

} // namespace

// The one exporter of a Physique. Its counter covers interfaces, contexts and vertices together.
class Physique::Export : public PhysiqueExportInterface
{
public:
    explicit Export(const Physique& owner) : owner(owner) {}

    PhysiqueContext* ContextOf(const Node* node) override
    {
        if (node != owner.node)
            return nullptr;
        openHandles++;
        return new TakenContext(owner.vertices, openHandles);
    }

    void ReleaseContext(PhysiqueContext* context) override
    {
        openHandles--;
        delete static_cast<TakenContext*>(context);
    }

    int openHandles = 0;

private:
    const Physique& owner;
};

Physique::Physique() : Modifier(PhysiqueClass), exporter(std::make_unique<Export>(*this))
{}

// Defaulted here, where Export is complete, as the unique_ptr needs it to delete the exporter.
Physique::~Physique() = default;

void Physique::Bind(const Node* newNode, std::vector<PhysiqueBinding> newVertices)
{
    // Replaces an earlier binding; unlike a Skin, a Physique knows one node at a time.
    node = newNode;
    vertices = std::move(newVertices);
}

int Physique::OpenHandles() const
{
    return exporter->openHandles;
}

BaseInterface* Physique::GetInterface(Interface_ID id)
{
    if (id != PhysiqueExportInterface::Id)
        return nullptr;
    // Every call returns the same object, but each one must be matched by a ReleaseInterface.
    exporter->openHandles++;
    return exporter.get();
}

void Physique::ReleaseInterface(Interface_ID, BaseInterface* taken)
{
    if (taken == exporter.get())
        exporter->openHandles--;
}

void Physique::Modify(HostObject& object, TimeValue t) const
{
    if (!node)
        return;
    FigureBones bones(vertices);
    // The motions follow the order of bones.nodes, which the indices in bones.vertices refer to.
    BoneMotion motion(*node, bones.nodes, t);
    object.MovePoints([&](int index, const Point3& point) {
        auto i = static_cast<std::size_t>(index);
        return i < bones.vertices.size() ? motion.Move(point, bones.vertices[i]) : point;
    });
}

Interval Physique::ValidityAt(TimeValue t) const
{
    // The temporary FigureBones lives until the full expression ends, so its node list is valid
    // throughout the call.
    return node ? ValidityOfNodes(*node, FigureBones(vertices).nodes, t) : Interval::Forever();
}

std::unique_ptr<Modifier> Physique::Clone(const Node* from, Node* to) const
{
    auto clone = std::make_unique<Physique>();
    clone->CopyFlags(*this);
    // For any other node the clone stays unbound and leaves all points alone.
    if (node == from)
        clone->Bind(to, vertices);
    return clone;
}
