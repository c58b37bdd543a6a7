#include "behavior/QXBehaviorLink.h"

#include "Sources/QXChunk.h"
#include "Sources/QXDependencyContext.h"
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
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

QXBehaviorIO* FetchEnd(QXChunk& chunk, QXEngineContext* context)
{
    QXObject* object = chunk.FetchObject(context);
    return QXObjectDerivesFrom(object, QXClassIds::BehaviorIO) ? static_cast<QXBehaviorIO*>(object) : nullptr;
}
} // namespace

QXBehaviorLink::QXBehaviorLink(QXEngineContext* context, const char* name) : QXObject(context, name)
{}

QXClassId QXBehaviorLink::ClassId() const
{
    return QXClassIds::BehaviorLink;
}

void QXBehaviorLink::Connect(QXBehaviorIO* from, QXBehaviorIO* to)
{
    if (source != nullptr)
        source->ForgetLink(this);
    source = from;
    destination = to;
    if (source != nullptr)
        source->AddLink(this);
}

void QXBehaviorLink::ForgetEnd(const QXBehaviorIO* end)
{
    if (source == end)
        source = nullptr;
    if (destination == end)
        destination = nullptr;
}

std::unique_ptr<QXChunk> QXBehaviorLink::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = QXObject::SaveState(file, flags);
    if (file == nullptr && (flags & AnyContent) == 0)
        return base;
    std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::BehaviorLink, file);
    chunk->BeginWriting();
    chunk->AbsorbChunk(std::move(base));
    chunk->BeginSection(DataSection);
    chunk->PutDword(static_cast<std::uint16_t>(activationDelay) |
                    static_cast<std::uint32_t>(static_cast<std::uint16_t>(initialDelay)) << 16);
    chunk->PutObject(source);
    chunk->PutObject(destination);
    chunk->Finish();
    return chunk;
}

QXResult QXBehaviorLink::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    if (source != nullptr)
        source->ForgetLink(this);
    const auto loadEnds = [&] {
        source = FetchEnd(*chunk, GetContext());
        destination = FetchEnd(*chunk, GetContext());
    };
    if (chunk->FindSection(DataSection)) {
        const std::uint32_t delays = chunk->FetchDword();
        activationDelay = static_cast<std::int16_t>(delays & 0xFFFF);
        initialDelay = static_cast<std::int16_t>(delays >> 16);
        loadEnds();
    } else {
        if (chunk->FindSection(Old::ActivationDelay))
            activationDelay = static_cast<std::int16_t>(chunk->FetchInt());
        if (chunk->FindSection(Old::Ends))
            loadEnds();
        if (chunk->FindSection(Old::InitialDelay))
            initialDelay = static_cast<std::int16_t>(chunk->FetchInt());
    }
    return chunk->LoadResult();
}

void QXBehaviorLink::AfterLoad()
{
    if (source != nullptr)
        source->AddLink(this);
}

void QXBehaviorLink::BeforeDestroy()
{
    if (source != nullptr && !source->IsMarkedForDeletion())
        source->ForgetLink(this);
    // A link is listed by the graph it stands in, which needn't be that of its source.
    for (int i = 0; i < GetContext()->CountObjectsOfClass(QXClassIds::Behavior); ++i) {
        QXObject* object =
            GetContext()->GetObject(GetContext()->GetObjectIdsOfClass(QXClassIds::Behavior)[i]);
        QXBehaviorGraph* graph = static_cast<QXBehavior*>(object)->GetGraph();
        if (graph == nullptr || object->IsMarkedForDeletion())
            continue;
        graph->links.Remove(this);
        graph->activeLinks.EraseValue(this);
        graph->delayedLinks.EraseValue(this);
    }
}

int QXBehaviorLink::MemorySize() const
{
    return QXObject::MemorySize() + BareSize;
}

bool QXBehaviorLink::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    return (object != nullptr && (object == source || object == destination)) ||
           QXObject::ReferencesObject(object, classId);
}

QXResult QXBehaviorLink::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXObject::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    source = static_cast<QXBehaviorIO*>(walk.GetCopy(source));
    destination = static_cast<QXBehaviorIO*>(walk.GetCopy(destination));
    if (source != nullptr)
        source->AddLink(this);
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
    source = other.source;
    destination = other.destination;
    return QXResults::Ok;
}
