/*
 * Gives engine objects their shared base: identity, name, visibility and the default answers that
 * derived classes build on. The constructor gets an id from the context's object manager and the
 * destructor hands it back, while app data stays in the manager under that id. One flag word ties
 * the rest together: it tells whether the name is owned or borrowed, and two of its bits hold the
 * visibility that is saved, loaded and copied. For a copy, CopyFrom runs first and RemapReferences
 * once the others are copied.
 */
#include "Sources/objects/QXObject.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/QXStrings.h"
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXDependencyContext.h"
#include "mathlib/containers/JxString.h"

#include <cstring>

namespace {
constexpr int ObjectVersion = 10;
constexpr int BareSize = 20; // of an unnamed object, as saved chunks count it

// Sections that say how the object is hidden.
constexpr std::uint32_t HiddenSection = 4;
constexpr std::uint32_t HiddenWithChildrenSection = 24;

// Options that a copy's name depends on.
constexpr std::uint32_t CopyName = 1;
constexpr std::uint32_t CopyUniqueName = 2;

/// The source's name cut before the suffix, should it carry one already, and followed by it.
JxString AppendSuffix(const char* name, const JxString& suffix)
{
    // The first match counts, wherever it stands: with the suffix "_copy", both "Box_copy" and
    // "Box_copy_old" give "Box_copy". A match at the very start is not cut, since nothing of the
    // name would be left, so "_copy" becomes "_copy_copy".
    const char* found = std::strstr(name, suffix.CStr());
    JxString result = name;
    if (found != nullptr && found != name)
        result.KeepRange(0, static_cast<int>(found - name));
    result.AppendText(suffix.CStr());
    return result;
}

/// What a copy is called, by the options of its class.
void NameCopy(QXObject& copy, const QXObject& source, const QXDependencyContext& walk)
{
    const std::uint32_t options = walk.GetClassOptions(QXClassIds::Object);
    const std::uint32_t classFlags = QXGetClassRecord(copy.ClassId()).flags;
    // A class with either reuse flag set never gets a unique name here, whatever the options ask
    // for.
    const bool uniqueNames = (classFlags & (QXClassFlags::NeverReuse | QXClassFlags::AlwaysReuse)) == 0 &&
                             (options & CopyUniqueName) != 0;
    const bool hasSuffix = walk.GetNameSuffix().Length() > 0;
    const bool sourceBorrows = source.HasObjectFlags(QXObjectFlags::NameBorrowed);
    const char* name = source.GetName();

    if (uniqueNames) {
        // An unnamed source gives nothing to make unique, so the copy keeps the name it has.
        if (name == nullptr)
            return;
        const bool append = (options & CopyName) != 0 && hasSuffix;
        const JxString base = append ? AppendSuffix(name, walk.GetNameSuffix()) : JxString(name);
        // The generated text is a temporary that lives only until the end of this statement, so
        // SetName has to copy it, as it does by default.
        copy.SetName(copy.GetContext()->MakeUniqueName(base.CStr(), source.ClassId()).CStr());
        return;
    }
    if (hasSuffix && QXObjectDerivesFrom(&copy, QXClassIds::BeObject)) {
        const bool append = (options & CopyName) != 0 && name != nullptr;
        copy.SetName(append ? AppendSuffix(name, walk.GetNameSuffix()).CStr() : name);
        return;
    }
    // The copy's present name stays only if all of these hold; a single failing one, such as a
    // borrowed name or a parameter class, makes it take the source's name.
    const bool keepsOwnName =
        (options & CopyName) == 0 &&
        !(walk.GetOptions() != nullptr && walk.GetOptions()->modeWord == QXDependencyOptions::NoOptions) &&
        !copy.HasObjectFlags(QXObjectFlags::NameBorrowed) && copy.ClassId() != QXClassIds::ParameterIn &&
        copy.ClassId() != QXClassIds::ParameterOut;
    // A borrowed source name is shared by pointer and stays borrowed in the copy; an owned one is
    // duplicated, so that each object frees its own.
    if (!keepsOwnName)
        copy.SetName(name, sourceBorrows);
}
} // namespace

QXObject::QXObject(QXEngineContext* context, const char* name)
    : name(QXDuplicateString(name)), context(context)
{
    // The manager receives the object while it is still being built: virtual calls made on it now
    // reach QXObject's versions, not those of a derived class.
    if (context != nullptr)
        id = context->GetObjectManager()->AllocateId(this);
}

QXObject::~QXObject()
{
    if (context != nullptr)
        context->GetObjectManager()->ReleaseId(id);
    if (!HasObjectFlags(QXObjectFlags::NameBorrowed))
        QXFreeString(name);
}

void QXObject::SetVisibility(std::uint32_t mode)
{
    // Both bits are cleared first, so they are never set together here. Bit 1 wins over bit 2:
    // mode 3 shows the object, and mode 0 leaves both clear, which means hidden alone.
    flags &= ~QXObjectFlags::VisibilityBits;
    if ((mode & 1) != 0)
        flags |= QXObjectFlags::Shown;
    else if ((mode & 2) != 0)
        flags |= QXObjectFlags::HiddenWithChildren;
}

bool QXObject::IsHiddenByAncestor() const
{
    return false;
}

int QXObject::GetHideSupport() const
{
    return 0;
}

bool QXObject::IsShown() const
{
    return HasObjectFlags(QXObjectFlags::Shown);
}

QXClassId QXObject::ClassId() const
{
    return QXClassIds::Object;
}

void QXObject::PrepareSave(QXSceneFile*, std::uint32_t)
{}

std::unique_ptr<QXChunk> QXObject::SaveState(QXSceneFile* file, std::uint32_t)
{
    std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Object, file);
    if (IsDynamic())
        chunk->SetKeepUnsavedReferences(true);
    chunk->BeginWriting();
    chunk->SetObjectVersion(ObjectVersion);
    // A shown object writes no section, so absence means shown. HiddenWithChildren is tested first
    // and therefore wins should both bits be set.
    if (HasObjectFlags(QXObjectFlags::HiddenWithChildren))
        chunk->BeginSection(HiddenWithChildrenSection);
    else if (!HasObjectFlags(QXObjectFlags::Shown))
        chunk->BeginSection(HiddenSection);
    return chunk;
}

QXResult QXObject::LoadState(QXChunk* chunk, QXSceneFile*)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    chunk->BeginReading();
    // Reverses SaveState: section 4 leaves both bits clear, section 24 sets HiddenWithChildren,
    // and neither of them sets Shown. The old visibility must go first, or it would mix with the
    // loaded one.
    flags &= ~QXObjectFlags::VisibilityBits;
    if (chunk->FindSection(HiddenSection))
        return QXResults::Ok;
    flags |= chunk->FindSection(HiddenWithChildrenSection) ? QXObjectFlags::HiddenWithChildren
                                                           : QXObjectFlags::Shown;
    return QXResults::Ok;
}

void QXObject::AfterLoad()
{}

void QXObject::BeforeDestroy()
{}

void QXObject::DropPendingDeletions()
{}

void QXObject::DropMissingReferences()
{}

int QXObject::MemorySize() const
{
    // Only an owned name counts, with its terminator: "Box" gives 20 + 3 + 1 = 24.
    if (name == nullptr || HasObjectFlags(QXObjectFlags::NameBorrowed))
        return BareSize;
    return BareSize + static_cast<int>(std::strlen(name)) + 1;
}

bool QXObject::ReferencesObject(const QXObject*, QXClassId) const
{
    return false;
}

QXResult QXObject::CollectDependencies(QXDependencyContext& walk, bool)
{
    // Both refusals come before MarkObject, so a refused object is not recorded as reached.
    if (walk.GetMode() == QXDependencyMode::Save && HasObjectFlags(QXObjectFlags::NeverSaved))
        return QXResults::IncompatibleParameters;
    // Depth above 0 means that the walk came here through another object. Such an object must be
    // dynamic, except in a copy walk.
    if (walk.GetDepth() > 0 && !IsDynamic() && walk.GetMode() != QXDependencyMode::Copy)
        return QXResults::IncompatibleParameters;
    return walk.MarkObject(id) ? QXResults::Ok : QXResults::AlreadyPresent;
}

QXResult QXObject::RemapReferences(QXDependencyContext&)
{
    return QXResults::Ok;
}

QXResult QXObject::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    // Only the visibility bits come from the source. A copy with 0x148 and a source with 0x200
    // give 0x308: the copy stays dynamic and takes over the hiding.
    flags = (flags & ~QXObjectFlags::VisibilityBits) | (source.flags & QXObjectFlags::VisibilityBits);
    NameCopy(*this, source, walk);
    // The pointer itself is handed on, so both objects then refer to the same data. Without the
    // flag on the source, the copy's own app data stays.
    if (source.HasObjectFlags(QXObjectFlags::HasAppData))
        SetAppData(source.GetAppData());
    return QXResults::Ok;
}

void QXObject::SetName(const char* text, bool borrowed)
{
    // A copy comes first: the text may be the very name that is freed.
    const char* next = borrowed ? text : QXDuplicateString(text);
    // Borrowing the text already held must stop here, since an owned name would otherwise be freed
    // and then kept. The flag stays too, so an owned name remains owned.
    if (borrowed && next == name)
        return;
    // The flag still describes the old name here, so it may change only after this test.
    if (!HasObjectFlags(QXObjectFlags::NameBorrowed))
        QXFreeString(name);
    name = next;
    flags = borrowed ? flags | QXObjectFlags::NameBorrowed : flags & ~QXObjectFlags::NameBorrowed;
}

void QXObject::TakeOverName(char* text)
{
    // The same pointer must not be freed and then stored again.
    if (text == name)
        return;
    if (!HasObjectFlags(QXObjectFlags::NameBorrowed))
        QXFreeString(name);
    name = text;
    flags &= ~QXObjectFlags::NameBorrowed;
}

void QXObject::SetAppData(void* data)
{
    // Without a context there is no manager to hold the data: the call does nothing and GetAppData
    // answers null.
    if (context == nullptr)
        return;
    flags = data != nullptr ? flags | QXObjectFlags::HasAppData : flags & ~QXObjectFlags::HasAppData;
    context->GetObjectManager()->SetAppData(id, data);
}

void* QXObject::GetAppData() const
{
    return context != nullptr ? context->GetObjectManager()->GetAppData(id) : nullptr;
}
