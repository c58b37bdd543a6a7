/*
 * Creates, clears and ends an engine context, and passes object lookups on to its object manager.
 * QXNewContext constructs the context with its managers, lets the plug-ins join and then sends the
 * init event; QXDeleteContext clears the objects, sends the end event, lets the plug-ins leave and
 * deletes the context. Managers find each other and the objects through the context, so the order
 * in which they are made and deleted matters. The rest carries messages to behaviours and to the
 * application's callback, closes the profile of a frame and draws unused GUIDs.
 */
#include "Sources/QXEngineContext.h"

#include "Sources/QXResult.h"
#include "Sources/files/QXFile.h"
#include "Sources/files/QXStreamWriter.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXBehaviorManager.h"
#include "Sources/managers/QXHideContentManager.h"
#include "Sources/managers/QXMessageManager.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/managers/QXRenderContextOwner.h"
#include "Sources/managers/QXTimeManager.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/pictures/QXBitmapSettings.h"
#include "Sources/plugins/QXDeclarations.h"
#include "Sources/plugins/QXPluginManager.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/scenes/QXLevel.h"
#include "mathlib/memory/JxMemoryPools.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <new>

namespace {
// Includes the terminating zero, so a formatted console text has at most 255 characters.
constexpr int ConsoleTextSize = 256;
} // namespace

JxArray<QXEngineContext*>& QXContextList()
{
    static JxArray<QXEngineContext*> contexts;
    return contexts;
}

QXResult QXNewContext(QXEngineContext*& context, void* mainWindow, const char* settingsFile)
{
    // Set before anything can fail, so the caller holds null whenever construction throws, also
    // for exceptions that aren't caught here.
    context = nullptr;
    try {
        context = new QXEngineContext(mainWindow, settingsFile);
    } catch (const std::bad_alloc&) {
        return QXResults::OutOfMemory;
    }
    // Listed before the plug-ins start, so they can already find the context in QXContextList. The
    // init event waits until they are done, so that managers they register on the way are in place
    // for it.
    QXContextList().PushBack(context);
    QXGetPluginManager()->InitContext(context);
    context->initialised = true;
    context->DispatchQXInit();
    return QXResults::Ok;
}

QXResult QXDeleteContext(QXEngineContext* context)
{
    if (context == nullptr)
        return QXResults::InvalidParameter;
    QXContextList().EraseValue(context);
    // Objects go while the managers and plug-ins are still there to hear of it. The result is only
    // handed on: the context is deleted whatever it says.
    const QXResult result = context->ClearAll();
    context->DispatchQXEnd();
    QXGetPluginManager()->ExitContext(context);
    delete context;
    return result;
}

QXEngineContext::QXEngineContext(void* mainWindow, const char* settingsFile)
    : memoryPools(&JxMemoryPools::Instance()), defaultBitmapSettings(std::make_unique<QXBitmapSettings>()),
      ownStreamWriter(std::make_unique<QXFileStreamWriter>()),
      behaviorContext(std::make_unique<QXBehaviorContext>()), mainWindow(mainWindow)
{
    behaviorContext->context = this;
    defaultBitmapSettings->shortExtension = QXShortExtension("bmp");
    defaultBitmapSettings->extension = QXFileExtension("bmp");

    // Comes first because BindVariables and the managers made below publish their variables
    // through it.
    variableManager = new QXVariableManager(this);
    // No member keeps this pointer; the manager is reached through the context's manager lists,
    // from which EndContext deletes it.
    new QXHideContentManager(this);
    BindVariables(true);
    // Managers made from here on take their variables' values from the settings file.
    variableManager->SetIniFileName(settingsFile);

    objectManager = new QXObjectManager(this);
    parameterManager = new QXParameterManager(this);
    attributeManager = new QXAttributeManager(this);
    timeManager = new QXTimeManager(this);
    messageManager = new QXMessageManager(this);
    behaviorManager = new QXBehaviorManager(this);
    pathManager = new QXPathManager(this);
}

QXEngineContext::~QXEngineContext()
{
    // From here on GetStreamWriter answers null, also to managers that ask during their own
    // destruction.
    ownStreamWriter.reset();
    // IsEnding reports this to whatever runs during EndContext.
    destroying = true;
    EndContext();
}

void QXEngineContext::EndContext()
{
    // Render contexts are destroyed while their manager and the objects still exist. Without a
    // render engine there is no such manager and nothing to do.
    if (QXBaseManager* manager = GetRenderManager())
        static_cast<QXRenderContextOwner*>(manager)->DestroyRenderContexts();
    objectManager->ReleaseAllObjects();

    // Managers may look up variables and objects to their end, so those two managers go last.
    const auto deleteAll = [this](JxArray<QXBaseManager*>& list) {
        // Deleting a manager must take it off the list through its destructor, so the index moves
        // only past the two that are kept. With variable, hide, object and parameter manager
        // listed, index 1 deletes the hide manager, then finds the object manager there and passes
        // it, and index 2 deletes the parameter manager.
        for (int i = 0; i < list.Count();) {
            if (list[i] == variableManager || list[i] == objectManager)
                ++i;
            else
                delete list[i];
        }
    };
    deleteAll(managers);
    deleteAll(inactiveManagers);
    delete objectManager;
    // The named variables point into the settings of this context, so they are unbound while the
    // variable manager still exists.
    BindVariables(false);
    delete variableManager;
}

QXResult QXEngineContext::ClearAll()
{
    if (clearing)
        return QXResults::Ok; // a callback of the one under way
    clearing = true;
    DispatchPreClearAll();
    objectManager->DeleteAllObjects();
    // The level is kept by id, and 0 stands for none.
    currentLevel = 0;
    clearStamp = productVersion;
    DispatchPostClearAll();

    // The loop runs over a copy because activating a manager can change the list. An entry that
    // has left the list is only compared, not dereferenced.
    const JxArray<QXBaseManager*> inactive = inactiveManagers;
    for (QXBaseManager* manager : inactive) {
        if (inactiveManagers.Contains(manager)) // and not ended by one before it
            ActivateManager(manager, true);
    }
    return QXResults::Ok;
}

QXObject* QXEngineContext::GetObject(QXObjectId id) const
{
    return objectManager->GetObject(id);
}

QXObject* QXEngineContext::FindObjectByName(const char* name, QXClassId id, const QXObject* previous) const
{
    return objectManager->FindObjectByName(name, id, previous);
}

QXObject* QXEngineContext::FindObjectByNameAndBaseClass(const char* name, QXClassId id,
                                                        const QXObject* previous) const
{
    return objectManager->FindObjectByNameAndBaseClass(name, id, previous);
}

int QXEngineContext::CountObjectsOfClass(QXClassId id) const
{
    return objectManager->CountObjectsOfClass(id);
}

const QXObjectId* QXEngineContext::GetObjectIdsOfClass(QXClassId id) const
{
    return objectManager->GetObjectIdsOfClass(id);
}

const JxArray<QXObject*>& QXEngineContext::ListObjectsOfClass(QXClassId id, bool includeDerived)
{
    // The array is a member shared by all calls, so the objects of the call before must go first.
    listedObjects.Resize(0);
    objectManager->ListObjects(id, listedObjects, includeDerived);
    return listedObjects;
}

QXLevel* QXEngineContext::GetCurrentLevel() const
{
    return QXCastObject<QXLevel>(GetObject(currentLevel), QXClassIds::Level);
}

QXScene* QXEngineContext::GetCurrentScene() const
{
    const QXLevel* level = GetCurrentLevel();
    return level != nullptr ? level->GetCurrentScene() : nullptr;
}

void QXEngineContext::SetCurrentLevel(QXLevel* level)
{
    // Keeping the id instead of a pointer makes GetCurrentLevel look the level up each time, so no
    // pointer to a destroyed level stays behind.
    currentLevel = level != nullptr ? level->GetId() : 0;
}

void QXEngineContext::NotifyAllBehaviors(QXBehaviorMessage message)
{
    // Callbacks may create and destroy behaviours.
    JxArray<QXObjectId> ids;
    // The object manager's array is read only here, before the first callback can change it.
    const QXObjectId* behaviors = GetObjectIdsOfClass(QXClassIds::Behavior);
    for (int i = 0; i < CountObjectsOfClass(QXClassIds::Behavior); ++i)
        ids.PushBack(behaviors[i]);
    for (const QXObjectId id : ids) {
        // Looked up again by id, since a callback before this one may have destroyed the
        // behaviour; the owner is checked just as late. Behaviours created during the round aren't
        // in the list and don't get this message.
        QXBehavior* behavior = QXCastToBehavior(GetObject(id));
        if (behavior != nullptr && behavior->FindOwnerObject() != nullptr)
            behavior->InvokeCallback(message);
    }
}

void QXEngineContext::SetInterfaceMode(int mode, QXInterfaceCallback callback, std::intptr_t data)
{
    interfaceMode = mode;
    interfaceCallback = callback;
    // Handed back unchanged with each message, so the application can find its own state in a
    // plain function callback.
    interfaceData = data;
}

int QXEngineContext::SendInterfaceMessage(int command, std::intptr_t value1, std::intptr_t value2,
                                          std::intptr_t value3)
{
    if (interfaceCallback == nullptr)
        return QXResults::NotificationNotHandled;
    // The message is a temporary, so the callback must copy what it wants to keep.
    return interfaceCallback(QXInterfaceMessage{command, value1, value2, value3}, interfaceData);
}

int QXEngineContext::OutputToConsole(const char* text, bool attention)
{
    // Failures are reported in the middle of what must be completed.
    try {
        // The text travels as an integer and is only lent: ConsolePrintf and ConsoleAlertf pass a
        // buffer on their stack, which is gone after the call.
        return SendInterfaceMessage(QXInterfaceMessage::ConsoleText, reinterpret_cast<std::intptr_t>(text),
                                    attention ? 1 : 0);
    } catch (...) {
        return QXResults::NotificationNotHandled;
    }
}

int QXEngineContext::ConsolePrintf(const char* format, ...)
{
    char text[ConsoleTextSize];
    va_list arguments;
    va_start(arguments, format);
    // Longer text is cut, not refused: of 300 characters the first 255 arrive, always with a
    // terminating zero.
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    return OutputToConsole(text, false);
}

int QXEngineContext::ConsoleAlertf(const char* format, ...)
{
    char text[ConsoleTextSize];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    return OutputToConsole(text, true);
}

std::unique_ptr<QXSceneFile> QXEngineContext::CreateSceneFile()
{
    return std::make_unique<QXSceneFile>(this);
}

QXStreamWriter* QXEngineContext::GetStreamWriter() const
{
    return ownStreamWriter.get();
}

const char* QXEngineContext::GetLastLoadedFile() const
{
    return settings.lastLoadedFile.CStr();
}

const char* QXEngineContext::GetLastSavedFile() const
{
    return lastSavedFile.CStr();
}

void QXEngineContext::SetLastSavedFile(const char* name)
{
    lastSavedFile = name;
}

void QXEngineContext::EndProfileFrame()
{
    // The second counter is what is left of the whole frame without the third and the fourth.
    float* running = profile.values;
    // A frame of 16 ms with 5 and 3 in the third and fourth counters leaves 8. When those two add
    // up to more than the frame, the answer is 0 instead of a negative time.
    running[1] = std::max(0.0f, running[0] - (running[2] + running[3]));
    // Copied before the counters are cleared, since GetProfileStats answers from this copy.
    lastFrameProfile = profile;
    std::fill(running + 2, running + QXProfileStats::Count, 0.0f);
    // These have no copy for the last frame, so whoever wants them reads GetFrameCounters before
    // this call.
    std::fill(std::begin(frameCounters), std::end(frameCounters), 0);
}

QXGuid QXEngineContext::GenerateGuid() const
{
    const auto drawWord = [] {
        // std::rand may give as few as 15 bits, so a word is put together from two draws: high
        // 0x1234 and low 0xABCD make 0x1234ABCD.
        const std::uint32_t low = static_cast<std::uint32_t>(std::rand()) & 0xFFFF;
        const std::uint32_t high = static_cast<std::uint32_t>(std::rand()) & 0xFFFF;
        return high << 16 | low;
    };
    for (;;) {
        const std::uint32_t first = drawWord();
        const QXGuid guid{first, drawWord()};
        // Draws again until none of the four lookups knows the GUID. Nothing reserves the answer,
        // so it counts as used only once the caller has registered something under it.
        if (QXFindObjectDeclaration(guid) == nullptr && parameterManager->GetTypeIndex(guid) < 0 &&
            parameterManager->FindOperationIndex(guid) < 0 && GetManagerByGuid(guid) == nullptr)
            return guid;
    }
}
