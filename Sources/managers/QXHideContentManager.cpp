/*
 * Ties one process-wide string to a named engine variable for as long as the manager exists, and
 * writes a chunk without content on each save.
 */
#include "Sources/managers/QXHideContentManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXVariableManager.h"
#include "mathlib/containers/JxString.h"

namespace {
constexpr QXGuid HideContentManagerGuid = {0xD6B354D7, 0x9B751CA5};
constexpr QXClassId OwnerClass = 1001;

/// Stands for "no password".
constexpr const char* NoPassword = "Empty";

/// One for the whole process, like the content it protects.
JxString& Password()
{
    // Built at the first call and kept until the process ends, so the address given to the
    // variable manager outlasts each manager that registers it.
    static JxString password;
    return password;
}
} // namespace

QXHideContentManager::QXHideContentManager(QXEngineContext* context)
    : QXBaseManager(context, HideContentManagerGuid, "HideContentManager")
{
    context->RegisterManager(this);
    context->GetVariableManager()->RegisterStringVariable(
        QXContentPasswordVariable, &Password(), NoPassword, 0,
        "If you choose to hide content, this value is the one you will need if you want to UnHide this same "
        "content.");
}

QXHideContentManager::~QXHideContentManager()
{
    // Needs the variable manager to be alive still. The string itself keeps its value, as it does
    // not belong to this object.
    GetContext()->GetVariableManager()->UnregisterVariable(QXContentPasswordVariable);
}

std::unique_ptr<QXChunk> QXHideContentManager::SaveData(QXSceneFile* file)
{
    std::unique_ptr<QXChunk> chunk = QXNewChunk(OwnerClass, file);
    chunk->BeginWriting();
    chunk->Finish();
    return chunk;
}

std::uint32_t QXHideContentManager::EventMask() const
{
    return QXManagerEvent::PostClearAll;
}
