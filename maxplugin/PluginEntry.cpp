// The functions by which the host knows the plug-in, and its one class.

#include "Sources/QXEngine.h"
#include "maxplugin/ExportEngine.h"
#include "maxplugin/Max2Zko.h"
#include "maxplugin/PluginTexts.h"
#include "platform/system/SystemProcessor.h"

#include <cfenv>
#include <new>

namespace {

class AsciiExpClassDesc : public ClassDesc
{
public:
    int IsPublic() override { return 1; }
    SceneExport* Create() override { return new (std::nothrow) Max2Zko; }
    const char* ClassName() override { return PluginTexts::ClassName; }
    std::uint32_t SuperClass() override { return SceneExportSuperClass; }
    ClassId Class() override { return {0x2DEE0760, 0x75462793}; }
    const char* Category() override { return PluginTexts::Category; }
};

AsciiExpClassDesc classDescriptor;
bool engineStarted = false;

} // namespace

int PluginLoad(void* module)
{
    if (engineStarted)
        return 1;
    // Exports divide by zero, which must not stop a host that traps it.
    fedisableexcept(FE_ALL_EXCEPT);
    // Beside that the host computes as before.
    const SystemFloatingPointGuard guard;
    QXStartEngine(module);
    engineStarted = true;
    return 1;
}

void PluginUnload()
{
    if (!engineStarted)
        return;
    CloseExportEngine();
    QXStopEngine();
    // The module may stay in memory and be loaded again.
    engineStarted = false;
}

const char* LibDescription()
{
    return PluginTexts::LibraryDescription;
}

int LibNumberClasses()
{
    return 1;
}

ClassDesc* LibClassDesc(int index)
{
    return index == 0 ? &classDescriptor : nullptr;
}

std::uint32_t LibVersion()
{
    return 0x36B02600;
}

int CanAutoDefer()
{
    return 0;
}
