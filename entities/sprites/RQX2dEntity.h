#pragma once

#include "entities/RQXRenderObject.h"
#include "mathlib/math/JxRect.h"

#include <optional>

class QXMaterial;
struct QXResolvedMaterial;

/// Bits of a 2D entity's flag word.
struct QX2dEntityFlags
{
    enum : std::uint32_t
    {
        LegacyVisible = 0x1, ///< in old files: shown
        UseTextureWindow = 0x20,
        BackLayer = 0x40, ///< behind the 3D scene
        NotPickable = 0x80,
        ViewportRelative = 0x100,  ///< coordinates count from the corner of the view, not of the window
        RelativeRect = 0x200,      ///< placed in fractions of the parent, or of the view or window
        ClipToViewport = 0x400,    ///< otherwise only the window clips
        RelativeRectStale = 0x800, ///< the fractions are to be worked out again from the screen rectangle
        ClippedByParent = 0x1000,
        HasTextureWindow = 0x10000, ///< in files
        HasDrawOrder = 0x20000,     ///< in files
        HasParent = 0x40000,        ///< in files
        // Edges of the parent to which the entity keeps its distance
        AnchorLeft = 0x80000,
        AnchorRight = 0x100000,
        AnchorTop = 0x200000,
        AnchorBottom = 0x400000,

        Default = LegacyVisible | ViewportRelative | ClipToViewport | AnchorLeft | AnchorTop,
    };
};

/// A rectangle on the screen, in front of the 3D scene or behind it, textured through a material.
///
/// 2D entities form trees: children are placed, clipped and drawn relative to their parent. Those without a
/// parent stand in the list of one of the two roots of the render manager. Within a list, entities with a
/// higher draw order are drawn later, in front of the others.
///
/// With keepChildren a change of place leaves the children where they are; otherwise they follow by their
/// anchors, or by their fractions.
class RQX2dEntity : public RQXRenderObject
{
public:
    explicit RQX2dEntity(QXEngineContext* context, const char* name = nullptr);

    // QXObject

    bool IsHiddenByAncestor() const override;
    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t saveFlags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t saveFlags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void AfterLoad() override;
    void BeforeDestroy() override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    // RQXRenderObject

    bool IsTopLevel() const override;
    void SetDrawOrder(int order) override;
    int GetDrawOrder() const override;

    // Placement: in pixels, or with relative in fractions. -1, and nothing is written, for fractions that the
    // entity doesn't have; setting them then does nothing.

    /// Counted from the corner of the reference when there is one.
    virtual QXResult GetCornerPosition(JxVec2& out, bool relative = false,
                                       const RQX2dEntity* reference = nullptr) const;
    virtual void SetCornerPosition(const JxVec2& position, bool relative = false, bool keepChildren = false,
                                   const RQX2dEntity* reference = nullptr);
    /// Width and height.
    virtual QXResult GetExtent(JxVec2& out, bool relative = false) const;
    virtual void SetExtent(const JxVec2& extent, bool relative = false, bool keepChildren = false);
    virtual void SetScreenRect(const JxRect& rect, bool keepChildren = false);
    virtual void GetScreenRect(JxRect& out) const;
    virtual QXResult SetRelativeRect(const JxRect& rect, bool keepChildren = false);
    virtual void GetRelativeRect(JxRect& out) const;

    /// The part of the texture that is shown, in fractions.
    virtual void SetTextureWindow(const JxRect& rect);
    virtual void GetTextureWindow(JxRect& out) const;
    virtual void SetUseTextureWindow(bool on);
    virtual bool UsesTextureWindow() const;

    virtual void SetPickEnabled(bool on);
    virtual bool IsPickEnabled() const;
    /// Moves the entity, with all below it, to a layer. Those with a parent stay in the layer of that.
    virtual void SetBackLayer(bool on);
    virtual bool IsBackLayer() const;
    virtual void SetClippedByParent(bool on);
    virtual bool IsClippedByParent() const;

    /// See QX2dEntityFlags.
    virtual void SetFlags2D(std::uint32_t newFlags);
    /// Answers the new flags.
    virtual std::uint32_t ChangeFlags2D(std::uint32_t set, std::uint32_t clear);
    virtual std::uint32_t GetFlags2D() const;
    virtual void SetViewportRelative(bool on);
    /// What stands in another entity counts from where that does.
    virtual bool IsViewportRelative() const;

    // Hierarchy

    /// Null, or one of the two roots, leaves the entity without a parent. False, and nothing changes, for the
    /// entity itself and all below it, and for the roots, which can't be moved.
    virtual bool SetParent2D(RQX2dEntity* newParent);
    virtual RQX2dEntity* GetParent2D() const;
    /// The parent or the root in whose list the entity stands; null when it stands in none.
    RQX2dEntity* GetHolder() const;
    /// Takes the entity out of that list, so that nothing draws it.
    void LeaveHolder();
    virtual int ChildCount2D() const;
    virtual RQX2dEntity* ChildAt2D(int index) const;
    /// Walks everything below this entity, parents first: begin with null, go on with the last answer until
    /// that is null.
    virtual RQX2dEntity* NextInHierarchy2D(const RQX2dEntity* current) const;

    virtual void SetMaterial2D(QXMaterial* newMaterial);
    virtual QXMaterial* GetMaterial2D() const;

    /// Keeps the entity's place in fractions from now on, or in pixels again.
    virtual void SetUseRelativeRect(bool on);
    virtual bool UsesRelativeRect() const;
    virtual void SetClipToViewport(bool on);
    virtual bool ClipsToViewport() const;

    // Drawing

    /// Draws the entity and all below it.
    virtual void Render2D(QXRenderContext* renderContext);
    /// Draws the entity alone, where ComputeDrawRects has placed it.
    virtual QXResult Draw(QXRenderContext* renderContext);
    virtual void GetDrawRects(JxRect& source, JxRect& screen) const;
    virtual void SetDrawRects(const JxRect& source, const JxRect& screen);
    /// For entities that show a picture: takes over its size.
    virtual void FitRectToImage();

    /// Moves along with the rectangle of what it is placed in, by its anchors or fractions.
    void FollowParent(const JxRect& before, const JxRect& now);
    /// What the fractions refer to: the parent's rectangle, or the view or window with its corner at 0, 0.
    JxRect GetReferenceRect() const;
    /// Where the fractions put the entity now. Its rectangle follows at the next drawing.
    JxRect FindPlace() const;
    /// Works out which part is visible in the render context; false when there is none.
    bool ComputeDrawRects(QXRenderContext* renderContext);
    /// The frontmost entity that the render context shows at a point of its window, this one or one below it;
    /// null when there is none.
    RQX2dEntity* FindUnderPoint(QXRenderContext& renderContext, const JxVec2& point, bool includeUnpickable);

protected:
    /// The part of the picture that is shown, in the units of whoever draws it.
    virtual JxRect GetSourceRect();
    /// Whether a point of the visible part is hit, and not what lies behind it.
    virtual bool IsOpaqueAt(const QXRenderContext& renderContext, const JxVec2& point) const;
    /// Without updateRelative a place in fractions stays what it is.
    void ApplyScreenRect(const JxRect& newRect, bool keepChildren, bool updateRelative);

private:
    bool HasFlag(std::uint32_t flag) const { return (flags2d & flag) != 0; }
    void SetFlag(std::uint32_t flag, bool on) { flags2d = on ? flags2d | flag : flags2d & ~flag; }
    /// Null when the entity is placed in pixels.
    const JxRect* GetActiveRelativeRect() const;

    bool IsRoot() const;
    RQX2dEntity* GetRoot(bool background) const;
    bool MoveBelow(RQX2dEntity* newParent, bool drawnFirst);
    void SortChildren();
    bool IsSelfOrAncestorOf(const RQX2dEntity* other) const;
    void MarkBackLayer(bool on);

    void ForgetDrawRects();
    JxRect GetClipArea(const QXRenderContext& renderContext) const;
    void DrawWithMaterial(QXRenderContext& renderContext, QXRasterizerContext& target,
                          const QXResolvedMaterial& resolved) const;

    void AddSiblings(QXSceneFile& file) const;
    void LoadPlacement(QXChunk& chunk, bool hasFile);
    void LoadOldPlacement(QXChunk& chunk);

    JxRect rect; ///< in pixels
    std::optional<JxRect> relativeRect;
    JxRect drawRect; ///< what was visible at the last computation
    JxRect drawSourceRect;
    std::uint32_t flags2d = QX2dEntityFlags::Default;
    RQX2dEntity* parent = nullptr;
    QXMaterial* material = nullptr;
    JxArray<RQX2dEntity*> children;
    JxRect textureWindow{0.0f, 0.0f, 1.0f, 1.0f};
    int drawOrder = 0;
};
