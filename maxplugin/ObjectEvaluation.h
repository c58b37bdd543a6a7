#pragma once

#include "platform/host/HostObjects.h"

#include <memory>
#include <vector>

class Modifier;
class Node;

/// Ends a temporary copy; the host's own objects are left alone.
struct EndCopy
{
    bool isCopy = false;

    void operator()(ReferenceMaker* object) const
    {
        if (isCopy)
            object->DeleteMe();
    }
};

/// A node's object, converted to what a converter reads. Null when it can't become that.
template <typename Object>
using Evaluated = std::unique_ptr<Object, EndCopy>;

/// A modifier and where it stands.
struct FoundModifier
{
    Modifier* modifier = nullptr; ///< null: the node has none of that class
    int index = -1;               ///< among the object's modifiers
    DerivedObject* object = nullptr;
};

/// Whether the modifiers above this one change the shape that it leaves at time 0.
bool IsReshapedAbove(const Node& node, const FoundModifier& modifier);

/// Modifiers that are switched off while their node is read, and on again afterwards.
class SuspendedModifiers
{
public:
    SuspendedModifiers() = default;
    ~SuspendedModifiers() { Resume(); }
    SuspendedModifiers(const SuspendedModifiers&) = delete;
    SuspendedModifiers& operator=(const SuspendedModifiers&) = delete;

    /// Null and what is off already are left alone.
    void Suspend(Modifier* modifier);
    /// The node's modifiers of that class.
    void SuspendAll(const Node& node, ClassId classId);
    void Resume();
    bool IsEmpty() const { return modifiers.empty(); }

private:
    std::vector<Modifier*> modifiers;
};
