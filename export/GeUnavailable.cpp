// What an export asks for and the engine can't do yet. Each operation says so in the log and changes nothing;
// it moves to a file of its own once it is built.

#include "export/GeExportContext.h"
#include "export/GeLog.h"

int GeExportContext::ReportUnavailable(const char* what) const
{
    if (log)
        log->Printf("%s: not available yet, nothing was done\n", what);
    return -1;
}

RQXPatchMesh* GeExportContext::CreatePatchMesh(const char*, GeSourceKey)
{
    ReportUnavailable("Patch meshes");
    return nullptr;
}

RQXCharacter* GeExportContext::CreateCharacter(const char*)
{
    ReportUnavailable("Characters");
    return nullptr;
}

void GeExportContext::SetCurrentCharacter(RQXCharacter*)
{
    ReportUnavailable("Characters");
}
