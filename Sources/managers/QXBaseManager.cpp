/*
 * Gives managers their common start and end, and the defaults for saving and for destroying
 * objects, which goes to the context.
 */
#include "Sources/managers/QXBaseManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXStrings.h"
#include "Sources/files/QXChunk.h"

QXBaseManager::QXBaseManager(QXEngineContext* context, const QXGuid& guid, const char* name)
    : guid(guid), name(QXDuplicateString(name)), context(context)
{}

QXBaseManager::~QXBaseManager()
{
    // Comes first, so that the context lets go while the manager's name still exists.
    context->ForgetManager(this);
    QXFreeString(name);
}

std::unique_ptr<QXChunk> QXBaseManager::SaveData(QXSceneFile*)
{
    return nullptr;
}

QXResult QXBaseManager::DestroyObject(QXObject* object, std::uint32_t options,
                                      const QXDependencyOptions* dependencies)
{
    return context->DestroyObject(object, options, dependencies);
}
