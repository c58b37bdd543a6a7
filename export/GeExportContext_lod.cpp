// Meshes whose names mark them as simpler forms of others join those in the entities that show them.

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXClassRegistry.h"
#include "animation/QXObjectAnimation.h"
#include "entities/RQX3dEntity.h"
#include "export/GeExportContext.h"
#include "export/GeLog.h"
#include "geometry/mesh/QXMesh.h"

#include <algorithm>
#include <cstdlib>

/// Whether the first occurrence of the suffix in the name is followed by a number above 0. Only so many
/// characters count as the number.
static bool HasLODNumber(JxStringRef name, JxStringRef suffix, int digitCount)
{
    const int place = name.FindTextFrom(suffix);
    if (place < 0 || place + digitCount >= name.Length())
        return false;
    const int start = place + suffix.Length();
    if (start >= name.Length())
        return false;
    const JxString digits(name.CStr() + start, std::min(digitCount, name.Length() - start));
    return std::atoi(digits.CStr()) > 0;
}

/// What the names of a mesh's simpler forms hold.
static JxString BaseNameOf(const QXMesh& mesh)
{
    constexpr int Length = 5;
    JxString name = mesh.GetName();
    const int place = name.FindTextFrom("_Mesh");
    if (place >= 0)
        name.RemoveRange(place, Length);
    return name;
}

static bool HasMesh(const RQX3dEntity& entity, const QXMesh* mesh)
{
    for (int i = 0; i < entity.MeshCount(); ++i) {
        if (entity.MeshAt(i) == mesh)
            return true;
    }
    return false;
}

int GeExportContext::FindNamedLODGlobal(const char* suffix, int digitCount)
{
    const auto report = [this](const char* format, auto... arguments) {
        if (log)
            log->Printf(format, arguments...);
    };
    report("FindNamedLODGlobal\n");
    JxArray<QXMesh*> allMeshes;
    for (QXObject* object : engineContext->ListObjectsOfClass(QXClassIds::Mesh, true)) {
        if (!object->HasObjectFlags(QXObjectFlags::NeverSaved)) // as the lines of curves are
            allMeshes.PushBack(static_cast<QXMesh*>(object));
    }
    JxArray<RQX3dEntity*> shown; // entities with meshes
    for (QXObject* object : engineContext->ListObjectsOfClass(QXClassIds::Entity3d, true)) {
        auto* entity = static_cast<RQX3dEntity*>(object);
        if (entity->MeshCount() > 0)
            shown.PushBack(entity);
    }
    JxArray<QXObject*> emptied;
    const auto takeFromEntities = [&](QXMesh* mesh) {
        report("Removing Unused 3DEntities: ");
        JxArray<RQX3dEntity*> left;
        for (RQX3dEntity* entity : shown) {
            if (HasMesh(*entity, mesh))
                entity->DetachMesh(mesh);
            if (entity->MeshCount() > 0) {
                left.PushBack(entity);
                continue;
            }
            // The entity stood for the simpler form alone; so does what moves it.
            emptied.PushBack(entity);
            for (int i = 0; i < entity->AnimationCount(); ++i)
                emptied.PushBack(entity->AnimationAt(i));
            report("%s, ", entity->GetName());
        }
        shown = std::move(left);
        report("\b\b.\n");
    };
    const auto giveToHolders = [&](QXMesh* mesh, const QXMesh* full) {
        report("Adding LOD Mesh to 3DEntities: ");
        for (RQX3dEntity* entity : shown) {
            if (!HasMesh(*entity, full))
                continue;
            entity->AttachMesh(mesh);
            report("%s, ", entity->GetName());
            if (!SetObjectAttribute(entity, "LOD Object", "TRUE:FALSE:FALSE:FALSE:40:1:100:2:10:5",
                                    "LOD Options", "LOD (Level Of Detail)"))
                report("(without its options) ");
        }
        report("\b\b.\n");
    };

    int joined = 0;
    for (QXMesh* full : allMeshes) {
        report("FindNamedLOD %s\n", full->GetName());
        const JxString base = BaseNameOf(*full);
        for (QXMesh* mesh : allMeshes) {
            if (mesh == full)
                continue;
            const JxStringRef name = mesh->GetName();
            if (name.FindTextFrom(base) < 0 || !HasLODNumber(name, suffix, digitCount)) {
                report("Suffix Not Found: p=%s, cur=%s\n", full->GetName(), mesh->GetName());
                continue;
            }
            report("Found LOD suffix: p=%s, cur=%s\n", full->GetName(), mesh->GetName());
            takeFromEntities(mesh);
            giveToHolders(mesh, full);
            ++joined;
        }
    }
    DeleteObjects(emptied);
    return joined;
}
