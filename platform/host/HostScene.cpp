/*
 * Keeps the tree of nodes and works out where they stand. Matrices and their validity are found by
 * recursion up to the root, anew at each call. The scene owns what it makes through one list,
 * while parent and child links are plain pointers.
 */
#include "platform/host/HostScene.h"

#include <algorithm>

const std::string* Node::UserProperty(const std::string& key) const
{
    auto found = userProperties.find(key);
    return found != userProperties.end() ? &found->second : nullptr;
}

ObjectState Node::Evaluate(TimeValue t) const
{
    return object ? object->Evaluate(t) : ObjectState();
}

Matrix3 Node::NodeMatrix(TimeValue t) const
{
    Matrix3 above = parent ? parent->NodeMatrix(t) : Matrix3();
    return transform ? transform->TransformAt(t, above) : above;
}

Matrix3 Node::ObjectMatrix(TimeValue t) const
{
    Matrix3 matrix = NodeMatrix(t);
    matrix.PreTranslate(offsetPosition);
    matrix.PreRotateMatrix(offsetRotation);
    matrix.ApplyScaling(offsetScale);
    return matrix;
}

Interval Node::MatrixValidityAt(TimeValue t) const
{
    Interval above = parent ? parent->MatrixValidityAt(t) : Interval::Forever();
    return transform ? above.Intersect(transform->ValidityAt(t)) : above;
}

// Making the root already adds to the list of things, so that member has to stay declared before
// root.
Scene::Scene() : root(Make<Node>())
{
    root->name = "Scene Root";
}

Scene::~Scene() = default;

Node* Scene::AddNode(std::string name, HostObject* object, Node* parent)
{
    Node* node = Make<Node>();
    node->name = std::move(name);
    node->object = object;
    node->parent = parent ? parent : root;
    node->parent->children.push_back(node);
    return node;
}

void Scene::MoveNode(Node* node, Node* newParent)
{
    RemoveNode(node);
    node->parent = newParent;
    newParent->children.push_back(node);
}

// The node keeps its parent pointer and its children, so MoveNode can put it back later.
void Scene::RemoveNode(Node* node)
{
    std::erase(node->parent->children, node);
}

// Searches depth first, so of several nodes with the name the first in that order wins. The start
// node itself isn't tested.
static Node* FindBelow(Node* node, const std::string& name)
{
    for (int i = 0; i < node->ChildCount(); i++) {
        Node* child = node->Child(i);
        if (child->name == name)
            return child;
        if (Node* found = FindBelow(child, name))
            return found;
    }
    return nullptr;
}

Node* Scene::FindNode(const std::string& name) const
{
    return FindBelow(root, name);
}
