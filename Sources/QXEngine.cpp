/*
 * Starts and stops what all contexts share: the base library, the start and plug-in paths, the log
 * source, the plug-in categories and the class table. QXStartEngine comes before the first context
 * and QXStopEngine after the last. The two path strings are function-local statics, so they
 * outlast a stop and the next start fills them again.
 */
#include "Sources/QXEngine.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXCoreClasses.h"
#include "Sources/plugins/QXDeclarations.h"
#include "Sources/plugins/QXPluginManager.h"
#include "mathlib/JxLibrary.h"
#include "mathlib/JxSharedLibrary.h"
#include "mathlib/files/JxDirectories.h"
#include "mathlib/files/QXPathSplitter.h"
#include "mathlib/logs/JxLogger.h"

#include <cstdlib>
#include <ctime>

int QXLogSource = 0;

namespace {
void QXComputeStartPaths(void* module)
{
    char fileName[JxMaxPath];
    // Without a file name both paths keep what they held, which is empty text on a first start or
    // after a stop.
    if (JxModuleFileName(module, fileName, sizeof(fileName)) == 0)
        return;
    const QXPathSplitter parts(fileName);
    QXStartPathText() = parts.DrivePart();
    QXStartPathText().AppendText(parts.DirectoryPart());
    // An empty entry would make programs run from the current folder.
    if (QXStartPathText().Length() > 0)
        JxPrependToPath(QXStartPathText().CStr());
    JxJoinDirectoryAndFile(QXPluginPathText(), QXStartPathText().CStr(), "Plugins");
}
} // namespace

JxString& QXStartPathText()
{
    static JxString path;
    return path;
}

JxString& QXPluginPathText()
{
    static JxString path;
    return path;
}

const char* QXGetStartPath()
{
    return QXStartPathText().CStr();
}

const char* QXGetPluginPath()
{
    return QXPluginPathText().CStr();
}

QXResult QXStartEngine(void* module)
{
    JxStartLibrary();
    QXComputeStartPaths(module != nullptr ? module : JxModuleHandle(nullptr));
    // QXEngineContext::GenerateGuid draws from std::rand, which would repeat the same sequence in
    // each run without a seed.
    std::srand(static_cast<unsigned>(std::time(nullptr)));
    // The listener added next is tied to this index, so the source must be registered first.
    QXLogSource = JxLogger::Instance().RegisterSource("QX2");
    JxLogger::Instance().AddListener(JxListenerKinds::DebugOutput, "OUTPUTDEBUG LISTENER", QXLogSource);

    for (const char* category : {"Bitmap Readers", "Sound Readers", "Model Readers", "Managers",
                                 "BuildingBlocks", "Render Engines", "Movie Readers", "Extensions"})
        QXGetPluginManager()->AddCategory(category);
    QXRegisterCoreClasses();
    QXBuildClassHierarchy();
    return QXResults::Ok;
}

QXResult QXStopEngine()
{
    QXDeleteObjectDeclarations();
    QXGetPluginManager()->UnloadAll();
    // Emptied rather than destroyed, so the path getters stay callable and answer empty text until
    // the next start.
    QXStartPathText() = "";
    QXPluginPathText() = "";
    QXClearClassTable();
    QXContextList().Resize(0);
    JxStopLibrary();
    return QXResults::Ok;
}
