#pragma once

#include "platform/host/HostMath.h"

#include <algorithm>
#include <vector>

class Node;
class RQX3dEntity;

/// Whether the matrix leaves things no extent in some direction, as a scale of 0 does. It has no inverse
/// then.
bool HasVanished(const Matrix3& matrix);

/// Time 0, or the first of the times if the matrix has vanished then but not later.
template <class MatrixAt>
TimeValue FindShownTime(const std::vector<TimeValue>& times, const MatrixAt& matrixAt)
{
    const auto isShown = [&matrixAt](TimeValue t) { return !HasVanished(matrixAt(t)); };
    const auto shown = isShown(0) ? times.end() : std::find_if(times.begin(), times.end(), isShown);
    return shown != times.end() ? *shown : 0;
}

/// Whether the node's controllers know nothing but its place below its parent.
bool HasOwnTransform(const Node& node);

/// Where the entity that was made for a node stands in the file, in the host's axes. That is where the node
/// stands, but for what the engine sees in another way: cameras and lights look along another axis and have
/// no scale, places begin at the origin, and what hangs on a node without entity hangs on nothing.
class PlaceInFile
{
public:
    /// Null for a node without entity.
    PlaceInFile(const Node& node, const RQX3dEntity* entity) : node(node), entity(entity) {}

    Matrix3 WorldAt(TimeValue t) const;
    /// Seen from what the entity hangs on, and before the turn of cameras and lights.
    Matrix3 LocalAt(TimeValue t) const;

    /// Whether what the entity hangs on has vanished. LocalAt asks the node's own controller then.
    bool IsLostAt(TimeValue t) const { return HasVanished(Above().WorldAt(t)); }
    /// Whether LocalAt has the turn below what it hangs on, also when that has vanished.
    bool KnowsTurnAt(TimeValue t) const;
    /// How long LocalAt answers what it does at time 0.
    Interval FirstRest() const;
    /// Whether the entity stands to what it hangs on as the node does to its parent, at all of these times.
    bool IsLocalAsInHost(const std::vector<TimeValue>& times) const;

private:
    PlaceInFile Above() const;
    bool HasOwnAxes() const;
    bool IsAsInHost(const Quat& turn, const std::vector<TimeValue>& times) const;

    const Node& node;
    const RQX3dEntity* entity;
};
