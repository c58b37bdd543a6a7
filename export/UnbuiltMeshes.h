#pragma once

#include "geometry/mesh/QXMesh.h"

#include <vector>

/// Meshes work out what is drawn of them as soon as they are asked for their materials, and files then hold
/// that too. This lets them forget what a pass has caused to be worked out.
class UnbuiltMeshes
{
public:
    template <class Meshes>
    explicit UnbuiltMeshes(const Meshes& allMeshes)
    {
        for (auto* object : allMeshes) {
            auto* mesh = static_cast<QXMesh*>(object);
            if ((mesh->GetMeshFlags() & QXMeshFlags::GroupsBuilt) == 0)
                meshes.push_back({mesh, mesh->GetMeshFlags()});
        }
    }
    /// All of them must still exist.
    ~UnbuiltMeshes()
    {
        for (const Unbuilt& unbuilt : meshes)
            unbuilt.mesh->SetMeshFlags(unbuilt.flags);
    }
    UnbuiltMeshes(const UnbuiltMeshes&) = delete;
    UnbuiltMeshes& operator=(const UnbuiltMeshes&) = delete;

private:
    struct Unbuilt
    {
        QXMesh* mesh;
        std::uint32_t flags;
    };
    std::vector<Unbuilt> meshes;
};
