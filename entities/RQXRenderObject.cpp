/*
 * Keeps a bit mask of the render contexts that show an object and a set of draw callbacks that is
 * made on first use. Joining or leaving a context changes the mask and then tells derived classes
 * through a virtual hook. The drawing questions get neutral answers here, which derived classes
 * may override. Removing or clearing callbacks works without a set and creates none.
 */
#include "entities/RQXRenderObject.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXRenderContext.h"
#include "behavior/scenes/QXScene.h"
#include "render/QXRenderManager.h"

namespace {
constexpr int OwnSize = 8; // of the class's fields, as saved chunks count them

std::uint32_t FlagsOf(bool temporary, bool drawAlone)
{
    return (temporary ? RenderCallbackList::Flags::Temporary : 0u) |
           (drawAlone ? RenderCallbackList::Flags::DrawAlone : 0u);
}
} // namespace

RQXRenderObject::RQXRenderObject(QXEngineContext* context, const char* name) : QXBeObject(context, name)
{}

RQXRenderObject::~RQXRenderObject()
{
    // Named with its class because virtual dispatch no longer reaches derived classes in a
    // destructor. It runs while the base, and with it the context that leads to the render
    // manager, still exists.
    RQXRenderObject::ClearDrawCallbacks();
}

int RQXRenderObject::GetHideSupport() const
{
    return 2;
}

QXClassId RQXRenderObject::ClassId() const
{
    return QXClassIds::RenderObject;
}

int RQXRenderObject::MemorySize() const
{
    return QXBeObject::MemorySize() + OwnSize;
}

bool RQXRenderObject::ComesWithScene(const QXSceneFile& file) const
{
    // Files without a scene or level, and objects that may not be saved, are ruled out first.
    // After that a single scene that may be saved and was added, itself or through its level, is
    // enough.
    if (!file.HoldsSceneOrLevel() || !QXSceneFile::MayBeSaved(*this))
        return false;
    for (int i = 0; i < GetSceneCount(); ++i) {
        const QXScene* const scene = GetScene(i);
        // A level brings its scenes.
        if (scene != nullptr && QXSceneFile::MayBeSaved(*scene) &&
            (file.WasAdded(scene->GetId()) || file.WasAdded(scene->GetLevelId())))
            return true;
    }
    return false;
}

bool RQXRenderObject::IsInContext(const QXRenderContext* renderContext) const
{
    return (renderContext->GetContextBit() & contextMask) != 0;
}

bool RQXRenderObject::IsTopLevel() const
{
    return true;
}

bool RQXRenderObject::WantsDrawing() const
{
    return true;
}

// Ignores the order, in step with GetDrawOrder, which answers 0 here. A class that keeps an order
// has to override both.
void RQXRenderObject::SetDrawOrder(int)
{}

int RQXRenderObject::GetDrawOrder() const
{
    return 0;
}

bool RQXRenderObject::NeedsBlending() const
{
    return false;
}

// The one place that creates the set. The adding methods and SetDrawOverride go through it; the
// others test the pointer, so null stands for no callbacks.
QXDrawCallbacks& RQXRenderObject::NeedCallbacks()
{
    if (callbacks == nullptr)
        callbacks = std::make_shared<QXDrawCallbacks>();
    return *callbacks;
}

bool RQXRenderObject::AddBeforeDrawCallback(QXDrawCallback function, std::intptr_t argument, bool temporary,
                                            bool drawAlone)
{
    return NeedCallbacks().AddPreCallback(function, argument, FlagsOf(temporary, drawAlone),
                                          QXGetRenderManager(GetContext()));
}

bool RQXRenderObject::RemoveBeforeDrawCallback(QXDrawCallback function, std::intptr_t argument)
{
    return callbacks != nullptr && callbacks->RemovePreCallback(function, argument);
}

bool RQXRenderObject::SetDrawOverride(QXDrawCallback function, std::intptr_t argument)
{
    NeedCallbacks().SetOverride(function, argument);
    return true;
}

// False means that no callback set exists. With a set the answer is true, even if no override was
// in it.
bool RQXRenderObject::ClearDrawOverride()
{
    if (callbacks == nullptr)
        return false;
    callbacks->ClearOverride();
    return true;
}

bool RQXRenderObject::AddAfterDrawCallback(QXDrawCallback function, std::intptr_t argument, bool temporary,
                                           bool drawAlone)
{
    return NeedCallbacks().AddPostCallback(function, argument, FlagsOf(temporary, drawAlone),
                                           QXGetRenderManager(GetContext()));
}

bool RQXRenderObject::RemoveAfterDrawCallback(QXDrawCallback function, std::intptr_t argument)
{
    return callbacks != nullptr && callbacks->RemovePostCallback(function, argument);
}

void RQXRenderObject::ClearDrawCallbacks()
{
    if (callbacks == nullptr)
        return;
    // Emptied before the pointer is let go: a drawing that holds a copy of it keeps the set alive,
    // and reset alone would leave the functions in there.
    callbacks->Clear(QXGetRenderManager(GetContext()));
    callbacks.reset();
}

void RQXRenderObject::JoinContext(const QXRenderContext* renderContext)
{
    // A mask of 0x1 and a context bit of 0x4 give 0x5; LeaveContext with the same context brings
    // back 0x1.
    ChangeContextMask(contextMask | renderContext->GetContextBit(), renderContext);
}

void RQXRenderObject::LeaveContext(const QXRenderContext* renderContext)
{
    ChangeContextMask(contextMask & ~renderContext->GetContextBit(), renderContext);
}

void RQXRenderObject::ChangeContextMask(std::uint32_t mask, const QXRenderContext* renderContext)
{
    // Stored before the hook runs, so that an override sees the new mask. The hook is skipped
    // while the engine context clears everything, and it is called even when the mask comes out
    // the same.
    contextMask = mask;
    if (GetContext() == nullptr || !GetContext()->IsClearingAll())
        ContextMaskChanged(!renderContext->DefersRenderMasks());
}

void RQXRenderObject::ContextMaskChanged(bool)
{}
