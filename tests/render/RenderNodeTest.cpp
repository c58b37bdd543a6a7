/*
 * Applies thousands of random changes to a tree of render nodes and to a slow model of it, and
 * compares the two now and then. The model reads the render flags from the real entities, so
 * Refresh has to run after an entity's change. It moves the node among its siblings and then does
 * the same for the ancestors. ExpectSame compares the children in their exact order, besides
 * counts, masks and priorities.
 */
#include "tests/mathlib/RandomMath.h"
#include "tests/support/RenderEngineTest.h"

#include <algorithm>
#include <map>
#include <vector>

namespace {
using RenderFlags = QX3dRenderFlags;

/// A scene graph that computes everything anew from the whole tree and moves siblings as described for lists
/// without gaps.
struct SlowGraph
{
    struct Node
    {
        RQX3dEntity* entity = nullptr; ///< null for the root
        int parent = -1;
        // The first renderingCount entries are the children that render.
        std::vector<int> children;
        int renderingCount = 0;
        int priority = 0;
        std::uint32_t mask = 0;
    };

    std::uint32_t CombinedMask(int node) const
    {
        std::uint32_t mask = nodes.at(node).mask;
        for (const int child : nodes.at(node).children)
            mask |= CombinedMask(child);
        return mask;
    }
    // Leaves out the node's own priority and starts at 0: children with -2 and 3 give 3, a lone
    // child with -2 gives 0.
    int SubtreePriority(int node) const
    {
        int highest = 0;
        for (const int child : nodes.at(node).children)
            highest = std::max({highest, nodes.at(child).priority, SubtreePriority(child)});
        return highest;
    }
    // Must not be called for the root, which has no entity. A node that isn't shown still renders
    // for the sake of rendering children, unless it is hidden together with them.
    bool IsRendering(int node) const
    {
        const std::uint32_t flags = nodes.at(node).entity->GetRenderFlags();
        return CombinedMask(node) != 0 &&
               ((flags & RenderFlags::Shown) != 0 ||
                ((flags & RenderFlags::HiddenWithChildren) == 0 && nodes.at(node).renderingCount != 0));
    }
    // Climbs to the root because a node that starts or stops rendering can change whether its
    // parent does. In {a, b, c} with a count of 1, c starting to render gives {a, c, b} and 2; if
    // a then stops, {c, a, b} and 1.
    void Refresh(int node)
    {
        for (; node > 0; node = nodes.at(node).parent) {
            Node& above = nodes.at(nodes.at(node).parent);
            const auto place = std::ranges::find(above.children, node);
            const bool inFront = place - above.children.begin() < above.renderingCount;
            if (IsRendering(node) && !inFront)
                std::iter_swap(place, above.children.begin() + above.renderingCount++);
            else if (!IsRendering(node) && inFront)
                std::iter_swap(place, above.children.begin() + --above.renderingCount);
        }
    }
    void Add(int node, int parent)
    {
        nodes.at(node).parent = parent;
        nodes.at(parent).children.push_back(node);
        Refresh(node);
    }
    // Erasing keeps the order of the others, unlike the swaps. The parent is refreshed because it
    // may have lost its last rendering child or mask bit.
    void Remove(int node)
    {
        const int parent = nodes.at(node).parent;
        Node& above = nodes.at(parent);
        const auto place = std::ranges::find(above.children, node);
        if (place - above.children.begin() < above.renderingCount)
            --above.renderingCount;
        above.children.erase(place);
        Refresh(parent);
    }

    std::map<int, Node> nodes{{0, {}}};
};

class RenderNodeTest : public RenderEngineTest
{
protected:
    RenderNode& NodeOf(const SlowGraph::Node& node)
    {
        return node.entity != nullptr ? node.entity->GetNode() : manager->GetRootNode();
    }

    void ExpectSame(const SlowGraph& graph)
    {
        for (const auto& [id, expected] : graph.nodes) {
            RenderNode& node = NodeOf(expected);
            std::vector<RenderNode*> children;
            for (const int child : expected.children)
                children.push_back(&NodeOf(graph.nodes.at(child)));
            const JxArray<RenderNode*>& actual = node.GetChildren();
            EXPECT_EQ(std::vector<RenderNode*>(actual.begin(), actual.end()), children) << "node " << id;
            EXPECT_EQ(node.RenderingCount(), expected.renderingCount) << "node " << id;
            EXPECT_EQ(node.GetCombinedMask(), graph.CombinedMask(id)) << "node " << id;
            EXPECT_EQ(node.GetSubtreePriority(), graph.SubtreePriority(id)) << "node " << id;
        }
    }
};

TEST_F(RenderNodeTest, FollowsAnyChangeOfTheTree)
{
    RandomMath random;
    SlowGraph graph;
    int lastId = 0;
    for (int step = 0; step < 6000; ++step) {
        auto chosen = graph.nodes.begin();
        std::advance(chosen, random.Int(0, static_cast<int>(graph.nodes.size()) - 1));
        const int id = chosen->first;
        SlowGraph::Node& node = chosen->second;
        // The root has no entity to change, so choosing it can only add a node.
        switch (id == 0 ? 0 : random.Int(0, 7)) {
        case 0:
            if (graph.nodes.size() < 40) {
                graph.nodes[++lastId].entity = CreateEntity();
                graph.Add(lastId, 0);
            }
            break;
        case 1:
            if (node.children.empty()) {
                context->DestroyObject(node.entity);
                graph.Remove(id);
                // Erased last, because Remove still looks up the parent in this entry.
                graph.nodes.erase(id);
            }
            break;
        case 2:
        case 3: {
            auto parent = graph.nodes.begin();
            std::advance(parent, random.Int(0, static_cast<int>(graph.nodes.size()) - 1));
            // The model follows only if the engine accepts the parent, as a cycle would keep
            // Refresh from ever reaching the root. The current parent is skipped, since the model
            // would move the node to the end of the list.
            if (parent->first != node.parent && node.entity->AttachToParent(parent->second.entity)) {
                graph.Remove(id);
                graph.Add(id, parent->first);
            }
            break;
        }
        case 4:
            // The shift binds tighter than the and, so this is one of three bits or 0: 4 & 5 gives
            // 4, 4 & 3 gives 0.
            node.mask = 1u << random.Int(0, 2) & random.Int(0, 7);
            node.entity->GetNode().SetRenderMask(node.mask);
            graph.Refresh(id);
            break;
        case 5:
            node.priority = random.Int(-2, 3);
            node.entity->SetDrawOrder(node.priority);
            break;
        default:
            node.entity->SetVisibility(random.Int(0, 2));
            graph.Refresh(id);
            break;
        }
        // Reading the children closes the gaps that removed ones leave, so let some gather.
        if (random.Int(0, 9) == 0)
            ExpectSame(graph);
        ASSERT_FALSE(HasFailure()) << "step " << step;
    }
}
} // namespace
