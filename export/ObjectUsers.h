#pragma once

#include "Sources/QXEngineContext.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/QXMesh.h"

#include <unordered_map>
#include <vector>

/// Who uses each object, so that a pass over thousands needn't ask everybody for each of them.
template <class User>
class ObjectUsers
{
public:
    /// One after the other: a user that has the object several times counts once.
    void Note(const QXObject* object, User* user)
    {
        std::vector<User*>& list = users[object];
        if (list.empty() || list.back() != user)
            list.push_back(user);
    }

    /// In the order in which they were noted.
    const std::vector<User*>& Of(const QXObject* object) const
    {
        static const std::vector<User*> nobody;
        const auto found = users.find(object);
        return found != users.end() ? found->second : nobody;
    }

private:
    std::unordered_map<const QXObject*, std::vector<User*>> users;
};

/// The entities that have each mesh, whether it is the active one or not.
inline ObjectUsers<RQX3dEntity> FindMeshUsers(QXEngineContext& context)
{
    ObjectUsers<RQX3dEntity> users;
    for (QXObject* object : context.ListObjectsOfClass(QXClassIds::Entity3d, true)) {
        auto* entity = static_cast<RQX3dEntity*>(object);
        for (int i = 0; i < entity->MeshCount(); ++i)
            users.Note(entity->MeshAt(i), entity);
        users.Note(entity->GetActiveMesh(), entity);
    }
    return users;
}
