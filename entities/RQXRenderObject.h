#pragma once

#include "Sources/objects/QXBeObject.h"
#include "render/scene/RenderCallbackList.h"

#include <memory>

class RQXRenderObject;

/// Functions called while an object is drawn: before it, after it or in its place.
using QXDrawCallbacks = RenderCallbacks<RQXRenderObject*>;
using QXDrawCallback = QXDrawCallbacks::Callback;

/// Base of everything that a render context draws: knows in which render contexts it is shown and which
/// functions take part in its drawing.
class RQXRenderObject : public QXBeObject
{
public:
    explicit RQXRenderObject(QXEngineContext* context, const char* name = nullptr);
    ~RQXRenderObject() override;

    int GetHideSupport() const override;
    QXClassId ClassId() const override;
    int MemorySize() const override;

    virtual bool IsInContext(const QXRenderContext* renderContext) const;
    /// Whether render contexts may take the object itself; otherwise it is only drawn by another.
    virtual bool IsTopLevel() const;
    virtual bool WantsDrawing() const;
    /// Objects with a higher order, from -10000 to 10000, are drawn first.
    virtual void SetDrawOrder(int order);
    virtual int GetDrawOrder() const;
    virtual bool NeedsBlending() const;

    /// False for a null function and for one that is there with the same argument. A temporary callback goes
    /// with the end of the frame. With drawAlone the object is never drawn as part of a batch.
    virtual bool AddBeforeDrawCallback(QXDrawCallback function, std::intptr_t argument,
                                       bool temporary = false, bool drawAlone = false);
    virtual bool RemoveBeforeDrawCallback(QXDrawCallback function, std::intptr_t argument);
    /// The function that draws in place of the object.
    virtual bool SetDrawOverride(QXDrawCallback function, std::intptr_t argument);
    virtual bool ClearDrawOverride();
    virtual bool AddAfterDrawCallback(QXDrawCallback function, std::intptr_t argument, bool temporary = false,
                                      bool drawAlone = false);
    virtual bool RemoveAfterDrawCallback(QXDrawCallback function, std::intptr_t argument);
    virtual void ClearDrawCallbacks();

    /// For the render context alone, which keeps the list of its objects.
    void JoinContext(const QXRenderContext* renderContext);
    void LeaveContext(const QXRenderContext* renderContext);
    /// One bit for each render context that shows the object.
    std::uint32_t GetContextMask() const { return contextMask; }

    /// Null until the first callback. A callback may clear the callbacks of the object being drawn, so the
    /// drawing keeps a copy of the pointer until it has ended.
    const std::shared_ptr<QXDrawCallbacks>& GetDrawCallbacks() const { return callbacks; }

protected:
    /// Called with a new context mask; with propagate, whatever sums up masks is to follow at once.
    virtual void ContextMaskChanged(bool propagate);

    /// Whether the file holds the object because it holds one of its scenes.
    bool ComesWithScene(const QXSceneFile& file) const;

private:
    void ChangeContextMask(std::uint32_t mask, const QXRenderContext* renderContext);
    QXDrawCallbacks& NeedCallbacks();

    std::uint32_t contextMask = 0;
    std::shared_ptr<QXDrawCallbacks> callbacks;
};
