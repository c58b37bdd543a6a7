#pragma once

#include "mathlib/containers/JxArray.h"

#include <algorithm>
#include <cstdint>

/// Gives the vertices that one primitive uses their places in its buffer, in the order of their first use.
class VertexNumbering
{
public:
    explicit VertexNumbering(int meshVertexCount)
    {
        places.Resize(meshVertexCount);
        std::fill(places.begin(), places.end(), 0);
    }

    /// Goes on with the next primitive.
    void Restart() { first = next; }
    int Count() const { return static_cast<int>(next - first); }

    /// The place of a vertex, which is appended to the list when it is used for the first time.
    std::uint32_t PlaceOf(std::uint32_t vertex, JxArray<std::uint32_t>& vertexList)
    {
        std::uint32_t& place = places[static_cast<int>(vertex)];
        if (place <= first) {
            place = ++next;
            vertexList.PushBack(vertex);
        }
        return place - first - 1;
    }

private:
    // Places are counted on from one primitive to the next, and from 1: lower ones are those of others.
    JxArray<std::uint32_t> places;
    std::uint32_t first = 0;
    std::uint32_t next = 0;
};
