#include "maxplugin/ExportEngine.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/managers/QXVariableManager.h"
#include "meshmod/MeshModifiers.h"
#include "platform/host/HostBitmaps.h"
#include "readers/MediaReaders.h"
#include "render/QXRenderEngine.h"

static QXEngineContext* sharedContext = nullptr;
static bool pluginsRegistered = false;

QXEngineContext* OpenExportEngine(void* mainWindow)
{
    if (!pluginsRegistered) {
        RegisterRenderEngine();
        RegisterMediaReaders();
        RegisterMeshModifiers();
        pluginsRegistered = true;
    }
    if (sharedContext)
        return sharedContext;

    QXEngineContext* context = nullptr;
    if (QXNewContext(context, mainWindow, nullptr) != QXResults::Ok)
        return nullptr;
    context->GetVariableManager()->SetValueFromText("Globals/StartingFlags", "Disable Sound,Disable Input");
    for (int i = 0; i < TheManager->MapFolderCount(); i++)
        context->GetPathManager()->AddPath(QXPathManager::BitmapPaths, TheManager->MapFolder(i).c_str());
    sharedContext = context;
    return context;
}

void CloseExportEngine()
{
    if (sharedContext)
        QXDeleteContext(sharedContext);
    sharedContext = nullptr;
    pluginsRegistered = false;
}
