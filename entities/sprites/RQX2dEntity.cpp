/*
 * Keeps 2D entities in trees, in one of two layers and in draw order, and copies, saves and loads
 * them. An entity without a parent has a null parent pointer yet normally stands in the children
 * list of a root, so code that needs its list asks GetHolder instead of reading parent.
 * SetParent2D, SetBackLayer, CopyFrom, RemapReferences and loading change places through
 * MoveBelow, which takes the entity out of its old list, sets parent and layer, and sorts the new
 * list. Flags, draw order and layer have to be set before that call, because it chooses the root
 * and the position by them.
 */
#include "entities/sprites/RQX2dEntity.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "Sources/objects/QXRenderContext.h"
#include "geometry/material/QXMaterial.h"
#include "render/QXRenderManager.h"

#include <algorithm>

namespace {

using Flags = QX2dEntityFlags;

constexpr int OwnSize = 108; // of the class's fields, as saved chunks count them

/// Bits of the dependency options.
struct Options
{
    enum : std::uint32_t
    {
        Material = 1,
        Children = 2,
    };
};

/// Tags of the state chunk, which are also the save flags that ask for them.
struct Sections
{
    enum : std::uint32_t
    {
        // Equals the five old tags combined: 0x1000 | 0x2000 | 0x4000 | 0x8000 | 0x100000 =
        // 0x10F000. The object version therefore has to be checked before any of them is looked
        // up.
        Placement = 0x10F000,
        Material = 0x200000,
        Children = 0x400000, ///< save flag only

        // In chunks of object version 4 or below
        OldTextureWindow = 0x1000,
        OldSize = 0x2000,
        OldFlags = 0x4000,
        OldPosition = 0x8000,
        OldDrawOrder = 0x100000,
    };
};

/// The first object version with Sections::Placement.
constexpr int PlacementVersion = 5;

void PutRect(QXChunk& chunk, const JxRect& rect)
{
    for (const float side : {rect.left, rect.top, rect.right, rect.bottom})
        chunk.PutFloat(side);
}

// Reads the sides in the order in which PutRect writes them; the two have to change together.
JxRect FetchRect(QXChunk& chunk)
{
    JxRect rect;
    for (float* side : {&rect.left, &rect.top, &rect.right, &rect.bottom})
        *side = chunk.FetchFloat();
    return rect;
}

} // namespace

RQX2dEntity::RQX2dEntity(QXEngineContext* context, const char* name) : RQXRenderObject(context, name)
{}

QXClassId RQX2dEntity::ClassId() const
{
    return QXClassIds::Entity2d;
}

int RQX2dEntity::MemorySize() const
{
    return RQXRenderObject::MemorySize() + OwnSize;
}

// Hierarchy

bool RQX2dEntity::IsTopLevel() const
{
    // Also true for what stands in a root's list, since parent stays null there.
    return parent == nullptr;
}

RQX2dEntity* RQX2dEntity::GetParent2D() const
{
    return parent;
}

int RQX2dEntity::ChildCount2D() const
{
    return children.Count();
}

RQX2dEntity* RQX2dEntity::ChildAt2D(int index) const
{
    return children.GetAt(index);
}

// Null without a render manager, so callers have to check the answer.
RQX2dEntity* RQX2dEntity::GetRoot(bool background) const
{
    const QXRenderManager* const manager = QXGetRenderManager(GetContext());
    return manager != nullptr ? manager->Get2dRoot(background) : nullptr;
}

bool RQX2dEntity::IsRoot() const
{
    return this == GetRoot(false) || this == GetRoot(true);
}

RQX2dEntity* RQX2dEntity::GetHolder() const
{
    if (parent != nullptr)
        return parent;
    // Both lists are searched instead of trusting the layer flag, because SetBackLayer changes the
    // flag while the entity still stands in its old list.
    for (const bool background : {false, true}) {
        RQX2dEntity* const root = GetRoot(background);
        if (root != nullptr && std::ranges::find(root->children, this) != root->children.end())
            return root;
    }
    return nullptr;
}

// Changes the list alone: parent keeps its value, and GetHolder goes on answering it until the
// caller clears it, as MoveBelow does.
void RQX2dEntity::LeaveHolder()
{
    if (RQX2dEntity* holder = GetHolder())
        holder->children.EraseValue(this);
}

void RQX2dEntity::SortChildren()
{
    // Ascending, since what comes later in the list is drawn in front: draw orders 5, 0, 2 become
    // 0, 2, 5.
    children.SortChildren(
        [](const RQX2dEntity* a, const RQX2dEntity* b) { return a->drawOrder < b->drawOrder ? -1 : 1; });
}

// Climbs from the other entity by parent pointers. True for the entity itself, false for null.
bool RQX2dEntity::IsSelfOrAncestorOf(const RQX2dEntity* other) const
{
    while (other != nullptr && other != this)
        other = other->parent;
    return other != nullptr;
}

bool RQX2dEntity::SetParent2D(RQX2dEntity* newParent)
{
    return MoveBelow(newParent, true);
}

/// Draws the entity before its equals, behind them, or after them.
bool RQX2dEntity::MoveBelow(RQX2dEntity* newParent, bool drawnFirst)
{
    // Checked before anything changes, so a refusal leaves the tree as it was. A parent taken from
    // below the entity would close a ring, and the loops that climb by parent would not end. Null
    // passes this test.
    if (IsRoot() || IsSelfOrAncestorOf(newParent))
        return false;
    // Has to come while parent is still set, because GetHolder finds the old list through it.
    LeaveHolder();
    parent = nullptr;
    RQX2dEntity* const holder = newParent != nullptr ? newParent : GetRoot(IsBackLayer());
    // Without a render manager there are no roots: the entity is left without a parent and in no
    // list, which still counts as success.
    if (holder == nullptr)
        return true;
    // Below a root, parent stays null. Below another entity, everything under this one changes to
    // that entity's layer too.
    if (!holder->IsRoot()) {
        MarkBackLayer(holder->IsBackLayer());
        parent = holder;
    }
    // The place of insertion matters among equal draw orders; the sort then takes care of the
    // others.
    holder->children.Insert(drawnFirst ? 0 : holder->children.Count(), this);
    holder->SortChildren();
    return true;
}

void RQX2dEntity::SetBackLayer(bool on)
{
    if (parent != nullptr || IsBackLayer() == on || IsRoot())
        return;
    // The flag goes first because MoveBelow picks the new root by it.
    MarkBackLayer(on);
    SetParent2D(nullptr);
}

void RQX2dEntity::MarkBackLayer(bool on)
{
    SetFlag(Flags::BackLayer, on);
    for (RQX2dEntity* child : children)
        child->MarkBackLayer(on);
}

bool RQX2dEntity::IsBackLayer() const
{
    return HasFlag(Flags::BackLayer);
}

void RQX2dEntity::SetDrawOrder(int order)
{
    drawOrder = order;
    // An entity that stands in no list just stores the order; MoveBelow sorts when it is inserted.
    if (RQX2dEntity* holder = GetHolder())
        holder->SortChildren();
}

int RQX2dEntity::GetDrawOrder() const
{
    return drawOrder;
}

// Keeps nothing between calls and finds its position again from the current entity. If A holds B
// and C, and B holds D, the answers from A are B, D, C and null.
RQX2dEntity* RQX2dEntity::NextInHierarchy2D(const RQX2dEntity* current) const
{
    if (current == nullptr)
        current = this;
    if (!current->children.IsEmpty())
        return current->children[0];
    // With no children to enter, climbs until some level has a next sibling. Reaching this entity
    // ends the walk, so its own siblings are not visited.
    while (current != nullptr && current != this) {
        // The holder and not parent, so that a walk that starts at a root can step along the
        // root's list, where parent is null.
        const RQX2dEntity* const holder = current->GetHolder();
        if (holder == nullptr)
            return nullptr;
        const auto* const position = std::ranges::find(holder->children, current);
        if (position + 1 < holder->children.end())
            return position[1];
        current = holder;
    }
    return nullptr;
}

bool RQX2dEntity::IsHiddenByAncestor() const
{
    // Starts above the entity, so its own flag doesn't count, and ends before the roots, to which
    // no parent pointer leads.
    for (const RQX2dEntity* ancestor = parent; ancestor != nullptr; ancestor = ancestor->parent) {
        if (ancestor->HasObjectFlags(QXObjectFlags::HiddenWithChildren))
            return true;
    }
    return false;
}

// Flags and material

void RQX2dEntity::SetTextureWindow(const JxRect& newWindow)
{
    textureWindow = newWindow;
}

void RQX2dEntity::GetTextureWindow(JxRect& out) const
{
    out = textureWindow;
}

void RQX2dEntity::SetUseTextureWindow(bool on)
{
    SetFlag(Flags::UseTextureWindow, on);
}

bool RQX2dEntity::UsesTextureWindow() const
{
    return HasFlag(Flags::UseTextureWindow);
}

void RQX2dEntity::SetPickEnabled(bool on)
{
    // Stored the other way round: a clear bit means that the entity can be picked.
    SetFlag(Flags::NotPickable, !on);
}

bool RQX2dEntity::IsPickEnabled() const
{
    return !HasFlag(Flags::NotPickable);
}

void RQX2dEntity::SetClippedByParent(bool on)
{
    SetFlag(Flags::ClippedByParent, on);
}

bool RQX2dEntity::IsClippedByParent() const
{
    return HasFlag(Flags::ClippedByParent);
}

void RQX2dEntity::SetFlags2D(std::uint32_t newFlags)
{
    // Replaces the whole word, the layer bit included, but moves nothing between the lists of the
    // roots; SetBackLayer does both.
    flags2d = newFlags;
}

std::uint32_t RQX2dEntity::ChangeFlags2D(std::uint32_t set, std::uint32_t clear)
{
    // Clearing comes last, so a bit given in both masks ends up off.
    return flags2d = (flags2d | set) & ~clear;
}

std::uint32_t RQX2dEntity::GetFlags2D() const
{
    return flags2d;
}

void RQX2dEntity::SetViewportRelative(bool on)
{
    SetFlag(Flags::ViewportRelative, on);
}

bool RQX2dEntity::IsViewportRelative() const
{
    // The topmost ancestor decides; the entity's own flag has no effect as long as it has a
    // parent.
    return parent != nullptr ? parent->IsViewportRelative() : HasFlag(Flags::ViewportRelative);
}

void RQX2dEntity::SetClipToViewport(bool on)
{
    SetFlag(Flags::ClipToViewport, on);
}

bool RQX2dEntity::ClipsToViewport() const
{
    return HasFlag(Flags::ClipToViewport);
}

void RQX2dEntity::SetMaterial2D(QXMaterial* newMaterial)
{
    material = newMaterial;
}

QXMaterial* RQX2dEntity::GetMaterial2D() const
{
    return material;
}

// Life of the object

void RQX2dEntity::AfterLoad()
{
    RQXRenderObject::AfterLoad();
    if (parent == nullptr)
        return;
    // Render contexts hold only what has no parent.
    const QXRenderManager* const manager = QXGetRenderManager(GetContext());
    for (int i = 0; manager != nullptr && i < manager->RenderContextCount(); ++i) {
        if (QXRenderContext* renderContext = manager->RenderContextAt(i))
            renderContext->DetachObject(this);
    }
}

void RQX2dEntity::BeforeDestroy()
{
    RQXRenderObject::BeforeDestroy();
    if (IsRoot())
        return;
    // The children go to the nearest ancestor that stays. When none does, survivor is null and
    // they go to the root of their layer.
    RQX2dEntity* survivor = parent;
    while (survivor != nullptr && survivor->IsMarkedForDeletion())
        survivor = survivor->parent;

    JxArray<RQX2dEntity*> orphans;
    // Emptied before the loop, because SetParent2D erases each child from this entity's list and
    // would otherwise change the array being walked.
    orphans.Swap(children);
    // Each goes in front of the others of its draw order.
    for (int i = orphans.Count() - 1; i >= 0; --i) {
        // Going backwards keeps the order: of A and B, B is inserted first and A then goes before
        // it. Children that are marked themselves stay behind.
        if (!orphans[i]->IsMarkedForDeletion())
            orphans[i]->SetParent2D(survivor);
    }
    LeaveHolder();
}

void RQX2dEntity::DropPendingDeletions()
{
    RQXRenderObject::DropPendingDeletions();
    if (material != nullptr && material->IsMarkedForDeletion())
        material = nullptr;
    // A clear-all destroys without BeforeDestroy.
    if (parent != nullptr && parent->IsMarkedForDeletion())
        parent = nullptr;
    // Moves the children that stay to the front in their order and answers the leftover tail. With
    // 2 of 5 marked, the tail has 2 elements and the list is cut to 3.
    const auto gone = std::ranges::remove_if(
        children, [](const RQX2dEntity* child) { return child->IsMarkedForDeletion(); });
    children.Resize(children.Count() - static_cast<int>(gone.size()));
}

QXResult RQX2dEntity::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = RQXRenderObject::CollectDependencies(walk, nested);
    if (result != QXResults::Ok)
        return result;
    const std::uint32_t options = walk.GetClassOptions(QXClassIds::Entity2d);
    if ((options & Options::Material) != 0 && material != nullptr)
        material->CollectDependencies(walk, true);
    if ((options & Options::Children) != 0) {
        for (RQX2dEntity* child : children)
            child->CollectDependencies(walk, true);
    }
    return QXResults::Ok;
}

QXResult RQX2dEntity::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = RQXRenderObject::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    // The same options as in CollectDependencies, so that references are remapped for the kinds
    // that were followed there.
    const std::uint32_t options = walk.GetClassOptions(QXClassIds::Entity2d);
    if ((options & Options::Material) != 0)
        material = static_cast<QXMaterial*>(walk.GetCopy(material));
    // Each copied child moves itself. CopyFrom leaves the children list out and puts the copy
    // below the original's parent; from there it goes on to the copy of that parent.
    if ((options & Options::Children) != 0) {
        auto* const copy = static_cast<RQX2dEntity*>(walk.GetCopy(parent));
        if (copy != parent)
            MoveBelow(copy, false); // they come in their order
    }
    return QXResults::Ok;
}

QXResult RQX2dEntity::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = RQXRenderObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const RQX2dEntity&>(from);
    // Flags and draw order come before SetParent2D, which needs the layer bit to find the root and
    // the order to sort.
    flags2d = source.flags2d;
    textureWindow = source.textureWindow;
    drawOrder = source.drawOrder;
    rect = source.rect;
    material = source.material;
    SetParent2D(source.parent);
    if (source.relativeRect.has_value())
        relativeRect = source.relativeRect;
    return QXResults::Ok;
}

// State chunk

/// Adds those that have to stand before the entity, whichever of them a scene names first: files hold
/// children in their order, and what has no parent from front to back. Children whose parent stays behind
/// stand as the scene names them.
void RQX2dEntity::AddSiblings(QXSceneFile& file) const
{
    const RQX2dEntity* const holder = file.HoldsSceneOrLevel() ? GetHolder() : nullptr;
    if (holder == nullptr || (parent != nullptr && !parent->ComesWithScene(file)))
        return;
    const JxArray<RQX2dEntity*>& siblings = holder->children;
    const int step = parent != nullptr ? 1 : -1;
    // Runs up to the entity itself and has no other end, so the holder's list must contain it. For
    // A, B, C in a list, saving child C adds A, then B; without a parent, saving A adds C, then B.
    for (int i = step > 0 ? 0 : siblings.Count() - 1; siblings[i] != this; i += step) {
        if (!file.WasAdded(siblings[i]->GetId()) && (parent != nullptr || siblings[i]->ComesWithScene(file)))
            file.AddObject(siblings[i], ~0u);
    }
}

void RQX2dEntity::PrepareSave(QXSceneFile* file, std::uint32_t saveFlags)
{
    // Goes first, so that the siblings are added ahead of whatever the base class adds.
    AddSiblings(*file);
    RQXRenderObject::PrepareSave(file, saveFlags);
    if ((saveFlags & Sections::Material) != 0)
        file->AddObject(material, saveFlags);
    if ((saveFlags & Sections::Children) != 0) {
        // All bits set also asks for the material and the children of each child.
        for (int i = 0; i < children.Count(); ++i)
            file->AddObject(children[i], ~0u);
    }
}

std::unique_ptr<QXChunk> RQX2dEntity::SaveState(QXSceneFile* file, std::uint32_t saveFlags)
{
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(RQXRenderObject::SaveState(file, saveFlags), QXClassIds::Entity2d, file);

    // These three bits describe the chunk, not the entity: they are worked out anew here and taken
    // off again by LoadPlacement. With a draw order of 3, an all-zero window and no parent, a
    // single integer follows the rectangle.
    std::uint32_t word = flags2d & ~(Flags::HasTextureWindow | Flags::HasDrawOrder | Flags::HasParent);
    if (!textureWindow.IsAllZero())
        word |= Flags::HasTextureWindow;
    if (drawOrder != 0)
        word |= Flags::HasDrawOrder;
    if (parent != nullptr)
        word |= Flags::HasParent;
    chunk->BeginSection(Sections::Placement);
    chunk->PutDword(word);
    // Either fractions or pixels, with no mark of its own; the loader tells them apart by the
    // flags written before.
    PutRect(*chunk, GetActiveRelativeRect() != nullptr ? *relativeRect : rect);
    if ((word & Flags::HasTextureWindow) != 0)
        PutRect(*chunk, textureWindow);
    if ((word & Flags::HasDrawOrder) != 0)
        chunk->PutInt(drawOrder);
    if ((word & Flags::HasParent) != 0)
        chunk->PutObject(parent);

    // Derived classes get the chunk without Finish, so they can still add sections, and without
    // the material.
    if (ClassId() != QXClassIds::Entity2d) {
        chunk->SyncSize();
        return chunk;
    }
    // The sections of derived classes have the same tag.
    if (material != nullptr) {
        chunk->BeginSection(Sections::Material);
        chunk->PutObject(material);
    }
    chunk->Finish();
    return chunk;
}

QXResult RQX2dEntity::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQXRenderObject::LoadState(chunk, file);
    if (chunk->ObjectVersion() < PlacementVersion) {
        LoadOldPlacement(*chunk);
    } else {
        if (chunk->FindSection(Sections::Placement))
            LoadPlacement(*chunk, file != nullptr);
        // Cleared for derived classes as well, whose section with this tag must not be read as a
        // material.
        material = nullptr;
        if (ClassId() == QXClassIds::Entity2d && chunk->FindSection(Sections::Material))
            material = QXCastObject<QXMaterial>(chunk->FetchObject(GetContext()), QXClassIds::Material);
    }
    // Comes last, because the place depends on the parent and the fractions that were just loaded.
    rect = FindPlace();
    return chunk->LoadResult();
}

void RQX2dEntity::LoadPlacement(QXChunk& chunk, bool hasFile)
{
    // The fields have no tags of their own, so they must be read in exactly the order in which
    // SaveState writes them.
    const std::uint32_t word = chunk.FetchDword();
    const JxRect saved = FetchRect(chunk);
    // The stale bit goes too: the fractions that were just read are valid and must not be worked
    // out again from an old rectangle.
    flags2d =
        word & ~(Flags::HasTextureWindow | Flags::HasDrawOrder | Flags::HasParent | Flags::RelativeRectStale);
    if (UsesRelativeRect())
        relativeRect = saved;
    else
        rect = saved;

    if ((word & Flags::HasTextureWindow) != 0)
        textureWindow = FetchRect(chunk);
    else
        textureWindow = ClassId() == QXClassIds::Entity2d ? JxRect{0.0f, 0.0f, 1.0f, 1.0f} : JxRect{};
    drawOrder = (word & Flags::HasDrawOrder) != 0 ? chunk.FetchInt() : 0;

    RQX2dEntity* savedParent = nullptr;
    if ((word & Flags::HasParent) != 0)
        savedParent = QXCastObject<RQX2dEntity>(chunk.FetchObject(GetContext()), QXClassIds::Entity2d);
    // Roots take over the values but can't be moved.
    if (IsRoot())
        return;
    // Children that already stand below may still carry the former layer.
    MarkBackLayer(IsBackLayer());
    if (savedParent == this || (savedParent != nullptr && savedParent->IsRoot()))
        savedParent = nullptr;
    // MoveBelow would refuse a parent from below this entity. If B stands below A now and the
    // chunk puts A below B, B is first moved to a root's list, and A can then go below it.
    if (IsSelfOrAncestorOf(savedParent))
        savedParent->SetParent2D(nullptr); // it stands below this entity until its own state is loaded
    RQX2dEntity* const holder = GetHolder();
    if (holder != nullptr && holder == (savedParent != nullptr ? savedParent : GetRoot(IsBackLayer()))) {
        holder->SortChildren(); // it keeps its place among its equals
        return;
    }
    // Files hold entities without a parent from front to back, so each goes before the earlier
    // ones: C, B, A in the file become A, B, C in the list.
    MoveBelow(savedParent, !hasFile || savedParent == nullptr); // files hold children in their order
}

void RQX2dEntity::LoadOldPlacement(QXChunk& chunk)
{
    // Each section may be missing, and its values then stay as they are. The flags come first
    // because they decide how the position and size are read.
    if (chunk.FindSection(Sections::OldFlags)) {
        flags2d = chunk.FetchDword();
        // Old files kept visibility in this bit. A hidden entity is now hidden through
        // SetVisibility, and the bit is set so that it no longer tells them apart.
        if (!HasFlag(Flags::LegacyVisible)) {
            flags2d |= Flags::LegacyVisible;
            SetVisibility(0);
        }
        ChangeFlags2D(Flags::AnchorLeft | Flags::AnchorTop, Flags::RelativeRectStale);
    }
    const bool relative = UsesRelativeRect();
    if (relative && !relativeRect.has_value())
        relativeRect.emplace();
    JxRect& saved = relative ? *relativeRect : rect;
    // Fractions were saved as floats, pixels as integers.
    const auto fetch = [&] { return relative ? chunk.FetchFloat() : static_cast<float>(chunk.FetchInt()); };
    if (chunk.FindSection(Sections::OldPosition)) {
        saved.left = fetch();
        saved.top = fetch();
    }
    // Old files hold the size, not the far sides, so the position has to be read first: left 10
    // and width 100 give right 110.
    if (chunk.FindSection(Sections::OldSize)) {
        saved.right = saved.left + fetch();
        saved.bottom = saved.top + fetch();
    }
    if (chunk.FindSection(Sections::OldTextureWindow)) {
        // Right comes before left here, unlike in FetchRect, and the sides are integers.
        for (float* side :
             {&textureWindow.right, &textureWindow.left, &textureWindow.top, &textureWindow.bottom})
            *side = static_cast<float>(chunk.FetchInt());
    }
    if (chunk.FindSection(Sections::OldDrawOrder))
        drawOrder = chunk.FetchInt();
}
