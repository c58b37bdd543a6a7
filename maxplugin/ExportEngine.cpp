/*
 * Keeps one engine context alive between exports and replaces it when the host's list of map
 * folders changes. The context stays owned here, so callers must not delete it or keep the pointer
 * beyond the next call that opens or closes the engine.
 */
#include "maxplugin/ExportEngine.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/managers/QXVariableManager.h"
#include "meshmod/MeshModifiers.h"
#include "platform/host/HostBitmaps.h"
#include "readers/MediaReaders.h"
#include "render/QXRenderEngine.h"

#include <string>
#include <vector>

static QXEngineContext* sharedContext = nullptr;
static std::vector<std::string> sharedMapFolders; ///< in which that context looks for images
static bool pluginsRegistered = false;

static std::vector<std::string> ListMapFolders()
{
    std::vector<std::string> folders;
    for (int i = 0; i < TheManager->MapFolderCount(); i++)
        folders.push_back(TheManager->MapFolder(i));
    return folders;
}

static void CloseContext()
{
    if (sharedContext)
        QXDeleteContext(sharedContext);
    sharedContext = nullptr;
}

QXEngineContext* OpenExportEngine(void* mainWindow)
{
    if (!pluginsRegistered) {
        RegisterRenderEngine();
        RegisterMediaReaders();
        RegisterMeshModifiers();
        pluginsRegistered = true;
    }
    std::vector<std::string> mapFolders = ListMapFolders();
    // The order of the folders counts as well: the same ones in another order lead to a new
    // context.
    if (sharedContext && mapFolders == sharedMapFolders)
        return sharedContext;

    // The old context goes first. If making the new one fails, none is left and the next call
    // tries again.
    CloseContext();
    QXEngineContext* context = nullptr;
    if (QXNewContext(context, mainWindow, nullptr) != QXResults::Ok)
        return nullptr;
    context->GetVariableManager()->SetValueFromText("Globals/StartingFlags", "Disable Sound,Disable Input");
    for (const std::string& folder : mapFolders)
        context->GetPathManager()->AddPath(QXPathManager::BitmapPaths, folder.c_str());
    sharedContext = context;
    sharedMapFolders = std::move(mapFolders);
    return context;
}

void CloseExportEngine()
{
    CloseContext();
    // Makes the next OpenExportEngine register the plug-ins anew.
    pluginsRegistered = false;
}
