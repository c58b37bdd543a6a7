#pragma once

#include "mathlib/containers/JxArray.h"

#include <unordered_set>

class Material;

/// The materials of the exported nodes, each once, in the order in which they were met.
class SceneMaterialTable
{
public:
    void Add(Material* material)
    {
        if (known.insert(material).second)
            materials.PushBack(material);
    }

    int Count() const { return materials.Count(); }
    Material* const* begin() const { return materials.begin(); }
    Material* const* end() const { return materials.end(); }

private:
    std::unordered_set<Material*> known;
    JxArray<Material*> materials;
};
