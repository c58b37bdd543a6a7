#include "Sources/managers/QXBaseManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXStrings.h"
#include "Sources/files/QXChunk.h"

QXBaseManager::QXBaseManager(QXEngineContext* context, const QXGuid& guid, const char* name)
    : guid(guid), name(QXDuplicateString(name)), context(context)
{}

QXBaseManager::~QXBaseManager()
{
    context->ForgetManager(this);
    QXFreeString(name);
}

std::unique_ptr<QXChunk> QXBaseManager::SaveData(QXSceneFile*)
{
    return nullptr;
}

int QXBaseManager::EventPriority(std::uint32_t) const
{
    return 0;
}

std::uint32_t QXBaseManager::EventMask() const
{
    return 0;
}

QXResult QXBaseManager::DestroyObject(QXObject* object, std::uint32_t options,
                                      const QXDependencyOptions* dependencies)
{
    return context->DestroyObject(object, options, dependencies);
}

// Events that a manager doesn't care for.
QXResult QXBaseManager::LoadSavedData(QXChunk*, QXSceneFile*)
{
    return 0;
}
QXResult QXBaseManager::PreClearAll()
{
    return 0;
}
QXResult QXBaseManager::PostClearAll()
{
    return 0;
}
QXResult QXBaseManager::BeginFrame()
{
    return 0;
}
QXResult QXBaseManager::EndFrame()
{
    return 0;
}
QXResult QXBaseManager::ObjectsAddedToScene(QXScene*, const QXObjectId*, int)
{
    return 0;
}
QXResult QXBaseManager::ObjectsRemovedFromScene(QXScene*, const QXObjectId*, int)
{
    return 0;
}
QXResult QXBaseManager::ExtraHandler9(std::intptr_t, std::intptr_t)
{
    return 0;
}
QXResult QXBaseManager::ExtraHandler10(std::intptr_t, std::intptr_t)
{
    return 0;
}
QXResult QXBaseManager::QXInit()
{
    return 0;
}
QXResult QXBaseManager::QXEnd()
{
    return 0;
}
QXResult QXBaseManager::OnReset()
{
    return 0;
}
QXResult QXBaseManager::OnEventBit17()
{
    return 0;
}
QXResult QXBaseManager::OnPause()
{
    return 0;
}
QXResult QXBaseManager::OnResume()
{
    return 0;
}
QXResult QXBaseManager::ObjectsToBeDeleted(const QXObjectId*, int)
{
    return 0;
}
QXResult QXBaseManager::ObjectsDeleted(const QXObjectId*, int)
{
    return 0;
}
QXResult QXBaseManager::ExtraHandler19()
{
    return 0;
}
QXResult QXBaseManager::OnEventBit15()
{
    return 0;
}
QXResult QXBaseManager::PreSave()
{
    return 0;
}
QXResult QXBaseManager::PostSave()
{
    return 0;
}
QXResult QXBaseManager::PreCopy(QXDependencyContext&)
{
    return 0;
}
QXResult QXBaseManager::PostCopy(QXDependencyContext&)
{
    return 0;
}
QXResult QXBaseManager::PreRender(QXRenderContext*)
{
    return 0;
}
QXResult QXBaseManager::PostRender(QXRenderContext*)
{
    return 0;
}
QXResult QXBaseManager::PreSpriteRender(QXRenderContext*)
{
    return 0;
}
QXResult QXBaseManager::PostSpriteRender(QXRenderContext*)
{
    return 0;
}
QXResult QXBaseManager::PreBackToFront(QXRenderContext*)
{
    return 0;
}
QXResult QXBaseManager::PostBackToFront(QXRenderContext*)
{
    return 0;
}
QXResult QXBaseManager::PreFullscreen(int, QXRenderContext*)
{
    return 0;
}
QXResult QXBaseManager::PostFullscreen(int, QXRenderContext*)
{
    return 0;
}
QXResult QXBaseManager::OnRasterizerEvent(int, void*)
{
    return 0;
}
