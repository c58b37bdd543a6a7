/*
 * Keeps one end of a behaviour: its kind and signal state as bits of the object flag word, its
 * behaviour as an id, and the list of links that start here. Links enter and leave the list by
 * their own calls to AddLink and ForgetLink, so saving and copying an end leave the list out. A
 * copy is complete only after CopyFrom and then RemapReferences. Destruction clears the end from
 * the links of the surrounding graphs.
 */
#include "behavior/QXBehaviorIO.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXBehaviorLink.h"

#include <utility>

namespace {
constexpr int BareSize = 12;
constexpr std::uint32_t WordSection = 0x08;
constexpr std::uint32_t AnyContent = 0xF0; // save flags without which a capture holds only the object

// The saved word.
constexpr std::uint32_t SavedInput = 0x001;
constexpr std::uint32_t SavedOutput = 0x002;
constexpr std::uint32_t SavedActive = 0x100;

// Clears the end's id in each link of the behaviour's graph. The links themselves stay listed
// there, with that end set to 0. A behaviour without a graph has nothing to clear.
void ForgetInLinks(const QXBehavior* behavior, const QXBehaviorIO* end)
{
    if (behavior == nullptr || behavior->GetGraph() == nullptr)
        return;
    for (QXBehaviorLink* link : behavior->GetGraph()->links) {
        if (link != nullptr)
            link->ForgetEnd(end);
    }
}
} // namespace

QXBehaviorIO::QXBehaviorIO(QXEngineContext* context, const char* name) : QXObject(context, name)
{}

QXClassId QXBehaviorIO::ClassId() const
{
    return QXClassIds::BehaviorIO;
}

// The behaviour is held by id and looked up on each call, so callers must handle null, which also
// comes back when there is no context.
QXBehavior* QXBehaviorIO::GetBehavior() const
{
    return GetContext() != nullptr ? QXCastToBehavior(GetContext()->GetObject(behavior)) : nullptr;
}

void QXBehaviorIO::SetBehavior(const QXBehavior* value)
{
    behavior = value != nullptr ? value->GetId() : 0;
}

void QXBehaviorIO::SetActive(bool active)
{
    if (active)
        AddObjectFlags(QXBehaviorIOFlags::Active);
    else
        RemoveObjectFlags(QXBehaviorIOFlags::Active);
}

void QXBehaviorIO::SetSavedIOFlags(std::uint32_t word)
{
    // All four top bits are cleared first, so loading over an existing end leaves no old kind or
    // state behind. The saved word uses other positions than the flag word: 0x101 becomes Input
    // with Active, 0x50000000.
    RemoveObjectFlags(QXBehaviorIOFlags::All);
    if ((word & SavedInput) != 0)
        AddObjectFlags(QXBehaviorIOFlags::Input);
    if ((word & SavedOutput) != 0)
        AddObjectFlags(QXBehaviorIOFlags::Output);
    SetActive((word & SavedActive) != 0);
}

std::uint32_t QXBehaviorIO::GetSavedIOFlags() const
{
    std::uint32_t word = IsActive() ? SavedActive : 0;
    if (HasObjectFlags(QXBehaviorIOFlags::Input))
        word |= SavedInput;
    if (HasObjectFlags(QXBehaviorIOFlags::Output))
        word |= SavedOutput;
    return word;
}

// Partitions in place: front counts the links already known to lead elsewhere, and each further
// one is swapped to that position. With A leading back and B and C leading out, A B C becomes B A
// C, then B C A. A link without a destination stays in the rear group, and the rear group may
// change its order.
void QXBehaviorIO::OrderLinks()
{
    int front = 0;
    for (int i = 0; i < links.Count(); ++i) {
        const QXBehaviorIO* end = links[i]->GetDestination();
        if (end != nullptr && end->behavior != behavior)
            std::swap(links[i], links[front++]);
    }
}

int QXBehaviorIO::AddLink(QXBehaviorLink* link)
{
    // A link may register more than once, from Connect, AfterLoad or RemapReferences, so a repeat
    // is refused with 0 and the list holds it once.
    if (links.Contains(link))
        return 0;
    links.InsertAt(links.Count(), link);
    return 1;
}

void QXBehaviorIO::ForgetLink(const QXBehaviorLink* link)
{
    links.Remove(const_cast<QXBehaviorLink*>(link));
}

QXBehaviorLink* QXBehaviorIO::GetLink(int index) const
{
    return index >= 0 && index < links.Count() ? links[index] : nullptr;
}

std::unique_ptr<QXChunk> QXBehaviorIO::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = QXObject::SaveState(file, flags);
    if (file == nullptr && (flags & AnyContent) == 0)
        return base;
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::BehaviorIO, file);
    chunk->BeginSection(WordSection);
    chunk->PutDword(GetSavedIOFlags());
    chunk->Finish();
    return chunk;
}

QXResult QXBehaviorIO::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    // Without the section the present kind and state stay as they are.
    if (chunk->FindSection(WordSection))
        SetSavedIOFlags(chunk->FetchDword());
    return chunk->LoadResult();
}

void QXBehaviorIO::BeforeDestroy()
{
    QXBehavior* owner = GetBehavior();
    if (owner == nullptr)
        return;
    // When the behaviour is going too, its own lists and graph need no update.
    if (!owner->IsMarkedForDeletion()) {
        owner->ForgetIO(this);
        ForgetInLinks(owner, this);
    }
    // The graph around the behaviour may stay when the behaviour itself goes.
    const QXBehavior* parent = owner->GetParent();
    if (parent != nullptr && !parent->IsMarkedForDeletion())
        ForgetInLinks(parent, this);
}

int QXBehaviorIO::MemorySize() const
{
    // Adds a fixed size, however many links are listed.
    return QXObject::MemorySize() + BareSize;
}

QXResult QXBehaviorIO::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXObject::RemapReferences(walk);
    if (result == QXResults::Ok)
        walk.RemapId(behavior);
    return result;
}

QXResult QXBehaviorIO::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const QXBehaviorIO&>(from);
    RemoveObjectFlags(QXBehaviorIOFlags::All);
    AddObjectFlags(source.GetObjectFlags() & QXBehaviorIOFlags::All);
    // Still the id of the source's behaviour; RemapReferences translates it afterwards. The links
    // aren't taken over, since a copied link adds itself to its source when it is remapped.
    behavior = source.behavior;
    return QXResults::Ok;
}
