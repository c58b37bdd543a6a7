// Finds textures, materials, meshes and animations that are the same and keeps one of each.

#include "Sources/QXEngineContext.h"
#include "animation/QXObjectAnimation.h"
#include "entities/RQX3dEntity.h"
#include "export/GeExportContext.h"
#include "export/GeLog.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"

#include <unordered_set>

namespace {
const char* NameOf(const QXObject& object)
{
    return object.GetName() ? object.GetName() : "";
}

/// The objects of exactly that class.
template <class T>
JxArray<T*> Pick(const JxArray<QXObject*>& objects, QXClassId classId)
{
    JxArray<T*> picked;
    for (QXObject* object : objects) {
        if (object->ClassId() == classId)
            picked.PushBack(static_cast<T*>(object));
    }
    return picked;
}

template <class T>
JxArray<T*> ListAll(QXEngineContext& context, QXClassId classId)
{
    JxArray<T*> objects;
    for (QXObject* object : context.ListObjectsOfClass(classId, true))
        objects.PushBack(static_cast<T*>(object));
    return objects;
}

/// Compares all objects with each other and answers those that equal an earlier one. `replace(kept,
/// duplicate, user)` puts the one in the other's place and says whether the user had it.
template <class T, class User, class Equal, class Replace>
JxArray<QXObject*> FindDuplicates(GeLog* log, const char* kind, const char* userKind, JxArray<T*> objects,
                                  const JxArray<User*>& users, Equal equal, Replace replace)
{
    JxArray<QXObject*> duplicates;
    for (int i = 0; i < objects.Count(); ++i) {
        T* const kept = objects[i];
        if (!kept)
            continue;
        if (log)
            log->Printf("DASI%s %s\n", kind, NameOf(*kept));
        // What came before is known to differ; only the log tells it once more.
        for (int j = log ? 0 : i + 1; j < objects.Count(); ++j) {
            T* const current = objects[j];
            if (!current || current == kept)
                continue;
            JxString reason;
            if (!equal(*kept, *current, log ? &reason : nullptr)) {
                if (log)
                    log->Printf("%s", reason.CStr());
                continue;
            }
            if (log)
                log->Printf("Found Dupplicates: p=%s, cur=%s\nRelinking %s: ", NameOf(*kept),
                            NameOf(*current), userKind);
            for (User* user : users) {
                if (replace(*kept, *current, *user) && log)
                    log->Printf("%s, ", NameOf(*user));
            }
            if (log)
                log->Printf("\b\b.\n");
            duplicates.PushBack(current);
            objects[j] = nullptr;
        }
    }
    return duplicates;
}

bool ReplaceTexture(QXTexture& kept, const QXTexture& duplicate, QXMaterial& material)
{
    bool had = false;
    for (int i = 0; i < QXMaterial::TextureCount; ++i) {
        if (material.GetTexture(i) == &duplicate) {
            material.SetTexture(i, &kept);
            had = true;
        }
    }
    return had;
}

bool ReplaceMaterial(QXMaterial& kept, QXMaterial& duplicate, QXMesh& mesh)
{
    bool had = false;
    for (int i = 0; i < mesh.GetMaterialCount(); ++i)
        had |= mesh.GetMaterial(i) == &duplicate;
    if (had)
        mesh.ReplaceMaterial(&duplicate, &kept);
    const int channel = mesh.FindChannelOfMaterial(&duplicate);
    if (channel >= 0)
        mesh.SetChannelMaterial(channel, &kept);
    return had || channel >= 0;
}

bool ReplaceMesh(QXMesh& kept, QXMesh& duplicate, RQX3dEntity& entity)
{
    const bool isActive = entity.GetActiveMesh() == &duplicate;
    JxArray<float> weights;
    for (int i = 0; isActive && i < duplicate.GetBlendShapeCount(); ++i)
        weights.PushBack(entity.GetShapeWeight(i));
    if (entity.DetachMesh(&duplicate) != 0 && !isActive)
        return false;
    if (!isActive) {
        entity.AttachMesh(&kept);
        return true;
    }
    entity.SelectMesh(&kept);
    for (int i = 0; i < weights.Count(); ++i)
        entity.SetShapeWeight(i, weights[i]);
    return true;
}

/// Whether something moves the vertices of the entity's meshes.
bool IsDeformed(const RQX3dEntity& entity)
{
    for (int i = 0; i < entity.AnimationCount(); ++i) {
        if (entity.AnimationAt(i)->HasMorph())
            return true;
    }
    return entity.GetSkinData() != nullptr;
}
} // namespace

int GeExportContext::ShareIdenticalTextures()
{
    if (log)
        log->Printf("DASITexturesGlobal\n");
    const JxArray<QXObject*> duplicates = FindDuplicates(
        log, "Textures", "Materials", Pick<QXTexture>(saveList, QXClassIds::Texture),
        ListAll<QXMaterial>(*engineContext, QXClassIds::Material), &TexturesEqual, &ReplaceTexture);
    DeleteObjects(duplicates);
    return duplicates.Count();
}

int GeExportContext::ShareIdenticalMaterials()
{
    if (log)
        log->Printf("DASIMaterialsGlobal\n");
    const JxArray<QXMesh*> meshes = ListAll<QXMesh>(*engineContext, QXClassIds::Mesh);
    const auto equal = [&](const QXMaterial& first, const QXMaterial& second, JxString* reason) {
        if (!MaterialsEqual(first, second, reason))
            return false;
        // Files keep one channel of a mesh for each material.
        for (const QXMesh* mesh : meshes) {
            if (mesh->FindChannelOfMaterial(&first) >= 0 && mesh->FindChannelOfMaterial(&second) >= 0)
                return false;
        }
        return true;
    };
    const JxArray<QXObject*> duplicates =
        FindDuplicates(log, "Materials", "Meshes", Pick<QXMaterial>(saveList, QXClassIds::Material), meshes,
                       equal, &ReplaceMaterial);
    DeleteObjects(duplicates);
    return duplicates.Count();
}

int GeExportContext::ShareIdenticalMeshes()
{
    if (log)
        log->Printf("DASIMeshesGlobal\n");
    // A mesh whose vertices move has the shape of one entity alone.
    const JxArray<RQX3dEntity*> entities = ListAll<RQX3dEntity>(*engineContext, QXClassIds::Entity3d);
    std::unordered_set<const QXMesh*> deformed;
    for (const RQX3dEntity* entity : entities) {
        for (int i = 0; IsDeformed(*entity) && i < entity->MeshCount(); ++i)
            deformed.insert(entity->MeshAt(i));
    }
    JxArray<QXMesh*> meshes;
    for (QXMesh* mesh : Pick<QXMesh>(saveList, QXClassIds::Mesh)) {
        if (!deformed.contains(mesh))
            meshes.PushBack(mesh);
    }
    const JxArray<QXObject*> duplicates =
        FindDuplicates(log, "Meshes", "3DEntities", meshes, entities, &MeshesEqual, &ReplaceMesh);
    DeleteObjects(duplicates);
    return duplicates.Count();
}

int GeExportContext::ShareIdenticalAnimations()
{
    if (log)
        log->Printf("DASIAnimationsGlobal\n");
    const auto usesOwnKeys = [](const QXObjectAnimation* animation) {
        return animation->FetchControllerOwner() == animation;
    };
    constexpr float Tolerance = 1.1920929e-7f;
    int count = 0;
    for (int i = 0; i < objectAnimationList.Count(); ++i) {
        QXObjectAnimation* kept = objectAnimationList[i];
        if (log)
            log->Printf("DASIAnimations %s\n", NameOf(*kept));
        for (int j = log ? 0 : i + 1; usesOwnKeys(kept) && j < objectAnimationList.Count(); ++j) {
            QXObjectAnimation* current = objectAnimationList[j];
            if (current == kept || !usesOwnKeys(current))
                continue;
            // Each looks only at the channels that it has itself.
            const bool isEqual = kept->CompareAt(current, Tolerance) && current->CompareAt(kept, Tolerance);
            if (isEqual) {
                current->ShareControllers(kept);
                ++count;
            }
            if (log)
                log->Printf(isEqual ? "Sharing Object Animation from a1=%s to a2=%s\n"
                                    : "Not same Object Animation: a1=%s, a2=%s\n",
                            NameOf(*kept), NameOf(*current));
        }
    }
    return count;
}
