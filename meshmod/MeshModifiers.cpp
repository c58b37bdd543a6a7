/*
 * Describes two plug-ins, the building blocks and the level-of-detail manager, and registers them
 * with the plug-in manager. Each record carries the functions to be called with an engine context:
 * the one for the building blocks registers their parameter types, the other creates the manager.
 */
#include "meshmod/MeshModifiers.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/plugins/QXPluginManager.h"
#include "meshmod/LODManager.h"

namespace {
constexpr QXGuid BuildingBlocksGuid{0x68CA037D, 0x6BEF5E1A};
constexpr char Author[] = "Quillmar";

QXResult QXInitMeshModifiers(QXEngineContext* context)
{
    using Types = QXMeshModifierTypes;
    QXParameterManager& parameters = *context->GetParameterManager();
    // ReadDisplacement numbers the channel of its one-channel version in the same way, so the
    // values have to stay in step.
    parameters.RegisterEnumType(Types::RGBComponent, "RGB Component", "Red=0,Green=1,Blue=2");
    // In the order of the inputs that they switch on and off.
    parameters.RegisterFlagsType(Types::LODManagerFlags, "",
                                 "Activate=1,Global LOD Factor=2,Build Normals For Progressive Meshes=4");
    // These bits stand for inputs and aren't those of LODOptions::flags: Alpha is 8 here and 1
    // there, so one set can't be used as the other.
    parameters.RegisterFlagsType(Types::LODAttributeFlags, "",
                                 "Multiple Meshes=1,Character Animation=2,Patch Mesh=4,Alpha=8,"
                                 "Screen Mag=16,Screen Min=32,Face Mag=64,Face Min=128,"
                                 "Screen Alpha Mag=256,Screen Alpha Min=512");
    // The records exist only once the types are registered, so this comes last.
    for (const QXGuid& type : {Types::LODManagerFlags, Types::LODAttributeFlags})
        parameters.GetTypeRecordByGuid(type)->flags |= QXParameterTypeFlags::Hidden;
    return QXResults::Ok;
}

QXResult QXExitMeshModifiers(QXEngineContext* context)
{
    context->GetParameterManager()->UnregisterType(QXMeshModifierTypes::RGBComponent);
    return QXResults::Ok;
}

/// The manager registers itself with the context, which owns it from then on.
QXResult QXCreateLODManager(QXEngineContext* context)
{
    new LODManager(context);
    return QXResults::Ok;
}
} // namespace

const QXPluginEntry* QXDescribeMeshModifiers(int index)
{
    // All calls share this record: asking for index 1 overwrites what a pointer from index 0 still
    // points to.
    static QXPluginEntry entry;
    if (index == 0)
        entry = QXPluginEntry(BuildingBlocksGuid, QXFileExtension(), "Mesh Modification building blocks",
                              Author, "Mesh Modifications", 1, QXInitMeshModifiers, QXExitMeshModifiers,
                              QXBuildingBlocks);
    else if (index == 1)
        entry = QXPluginEntry(LODManager::Guid, QXFileExtension(), "Level Of Detail Manager", Author,
                              LODManager::CategoryName, 1, QXCreateLODManager, nullptr, QXManagers);
    return &entry;
}

void RegisterMeshModifiers()
{
    QXPluginManager& plugins = *QXGetPluginManager();
    // The numbers match the indices of QXDescribeMeshModifiers. Only the building blocks have
    // declarations to add, so the manager passes none.
    plugins.RegisterPlugin(0, QXDescribeMeshModifiers(0), QXDeclareMeshModifiers, nullptr);
    plugins.RegisterPlugin(1, QXDescribeMeshModifiers(1), nullptr, nullptr);
    plugins.AddPluginFile("Meshes", 2);
}
