#include "meshmod/MeshModifiers.h"

#include "Sources/QXPluginManager.h"
#include "Sources/QXResult.h"
#include "meshmod/LODManager.h"

/// The manager registers itself with the context, which owns it from then on.
static QXResult CreateLODManager(QXEngineContext* context)
{
    new LODManager(context);
    return QXResults::Ok;
}

const QXPluginEntry* QXDescribeLODManager()
{
    static const QXPluginEntry entry(LODManager::Guid, QXFileExtension(), "Level Of Detail Manager",
                                     "Quillmar", LODManager::CategoryName, 1, CreateLODManager, nullptr,
                                     QXManagers);
    return &entry;
}

void RegisterMeshModifiers()
{
    QXPluginManager& plugins = *QXGetPluginManager();
    plugins.RegisterPlugin(0, QXDescribeLODManager(), nullptr, nullptr);
    plugins.AddPluginFile("Meshes", 1);
}
