/*
 * Joins two behaviour ends by their ids and carries two delays. Only the source end lists the
 * link, so whatever changes the source must take the link out of the old end's list and enter it
 * in the new one. Connect does both at once, while loading and copying set the ids first and
 * register through AfterLoad once the source can be found. Destruction takes the link out of its
 * source and out of the graphs around its ends.
 */
#include "behavior/QXBehaviorLink.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXBehaviorIO.h"

namespace {
constexpr int BareSize = 12;
constexpr std::uint32_t DataSection = 0x20;
constexpr std::uint32_t AnyContent = 0xF0; // save flags without which a capture holds only the object

namespace Old {
constexpr std::uint32_t ActivationDelay = 0x04;
constexpr std::uint32_t Ends = 0x08;
constexpr std::uint32_t InitialDelay = 0x10;
} // namespace Old

QXBehaviorIO* EndOf(const QXEngineContext* context, QXObjectId id)
{
    return context != nullptr ? QXCastObject<QXBehaviorIO>(context->GetObject(id), QXClassIds::BehaviorIO)
                              : nullptr;
}

// An id of 0 stands for a missing end, here and in ForgetEnd.
QXObjectId IdOf(const QXObject* object)
{
    return object != nullptr ? object->GetId() : 0;
}
} // namespace

QXBehaviorLink::QXBehaviorLink(QXEngineContext* context, const char* name) : QXObject(context, name)
{}

QXClassId QXBehaviorLink::ClassId() const
{
    return QXClassIds::BehaviorLink;
}

QXBehaviorIO* QXBehaviorLink::GetSource() const
{
    return EndOf(GetContext(), source);
}

QXBehaviorIO* QXBehaviorLink::GetDestination() const
{
    return EndOf(GetContext(), destination);
}

void QXBehaviorLink::Connect(QXBehaviorIO* from, QXBehaviorIO* to)
{
    // Must run before the ids change, because GetSource finds the old end through the stored id.
    // Either argument may be null, which leaves that side open. The destination isn't told, and
    // adding the link to a graph's list is left to the caller.
    if (QXBehaviorIO* previous = GetSource())
        previous->ForgetLink(this);
    source = IdOf(from);
    destination = IdOf(to);
    if (from != nullptr)
        from->AddLink(this);
}

// Called while the end is being destroyed, so only the ids are cleared and the end's own list
// isn't touched. Both tests are needed, as a link may start and finish at the same end.
void QXBehaviorLink::ForgetEnd(const QXBehaviorIO* end)
{
    if (source == end->GetId())
        source = 0;
    if (destination == end->GetId())
        destination = 0;
}

std::unique_ptr<QXChunk> QXBehaviorLink::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = QXObject::SaveState(file, flags);
    if (file == nullptr && (flags & AnyContent) == 0)
        return base;
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::BehaviorLink, file);
    chunk->BeginSection(DataSection);
    // Activation delay in the low half, initial delay in the high half: 1 and 2 give 0x00020001.
    // The cast to 16 unsigned bits keeps a negative activation delay from spreading its sign into
    // the high half, so -1 and 2 give 0x0002FFFF.
    chunk->PutDword(static_cast<std::uint16_t>(activationDelay) |
                    static_cast<std::uint32_t>(static_cast<std::uint16_t>(initialDelay)) << 16);
    chunk->PutObject(GetSource());
    chunk->PutObject(GetDestination());
    chunk->Finish();
    return chunk;
}

QXResult QXBehaviorLink::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    // The old source has to drop the link while its id is still known; the ids are overwritten
    // below.
    if (QXBehaviorIO* previous = GetSource())
        previous->ForgetLink(this);
    // Source before destination, the order in which SaveState writes them.
    const auto loadEnds = [&] {
        source = chunk->FetchObjectId();
        destination = chunk->FetchObjectId();
    };
    if (chunk->FindSection(DataSection)) {
        const std::uint32_t delays = chunk->FetchDword();
        // The signed cast restores negative values: 0xFFFF reads back as -1.
        activationDelay = static_cast<std::int16_t>(delays & 0xFFFF);
        initialDelay = static_cast<std::int16_t>(delays >> 16);
        loadEnds();
    } else {
        // The older layout keeps each delay and the pair of ends in sections of their own. A
        // section that isn't there leaves its value unchanged.
        if (chunk->FindSection(Old::ActivationDelay))
            activationDelay = static_cast<std::int16_t>(chunk->FetchInt());
        if (chunk->FindSection(Old::Ends))
            loadEnds();
        if (chunk->FindSection(Old::InitialDelay))
            initialDelay = static_cast<std::int16_t>(chunk->FetchInt());
    }
    // With a file the source may still have to load.
    if (file == nullptr)
        AfterLoad();
    return chunk->LoadResult();
}

// Enters the link at its source. Repeating it does no harm, since AddLink refuses duplicates.
void QXBehaviorLink::AfterLoad()
{
    if (QXBehaviorIO* end = GetSource())
        end->AddLink(this);
}

void QXBehaviorLink::BeforeDestroy()
{
    QXBehaviorIO* end = GetSource();
    if (end != nullptr && !end->IsMarkedForDeletion())
        end->ForgetLink(this);
    // The graph that lists the link is the behaviour of one end, or has it among its own.
    for (const QXBehaviorIO* either : {GetSource(), GetDestination()}) {
        const QXBehavior* behavior = either != nullptr ? either->GetBehavior() : nullptr;
        if (behavior == nullptr)
            continue;
        // Which of the two graphs lists the link isn't recorded, so it is removed from both. A
        // link between two blocks is found through their parent, one from a graph's own input
        // through the graph itself. Holders marked for deletion are left alone.
        for (const QXBehavior* holder : {behavior, static_cast<const QXBehavior*>(behavior->GetParent())}) {
            if (holder != nullptr && holder->GetGraph() != nullptr && !holder->IsMarkedForDeletion())
                holder->GetGraph()->links.Remove(this);
        }
    }
}

int QXBehaviorLink::MemorySize() const
{
    return QXObject::MemorySize() + BareSize;
}

bool QXBehaviorLink::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    // Ends are compared by id, so neither has to be looked up.
    return (object != nullptr && (object->GetId() == source || object->GetId() == destination)) ||
           QXObject::ReferencesObject(object, classId);
}

QXResult QXBehaviorLink::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXObject::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    walk.RemapId(source);
    walk.RemapId(destination);
    // Registration waits until here because only now does the source id name the end that the copy
    // belongs to.
    AfterLoad();
    return QXResults::Ok;
}

QXResult QXBehaviorLink::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& other = static_cast<const QXBehaviorLink&>(from);
    activationDelay = other.activationDelay;
    initialDelay = other.initialDelay;
    // These are still the ends of the original. Registering the copy now would add it to the
    // original's source, so RemapReferences has to follow.
    source = other.source;
    destination = other.destination;
    return QXResults::Ok;
}
