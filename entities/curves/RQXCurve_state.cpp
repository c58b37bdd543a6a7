/*
 * Saves and loads the points and settings of a curve. In a file the points are objects of their
 * own, which PrepareSave adds; outside of files their states are nested in the chunk of the curve,
 * so that one chunk restores both. Loading first settles which points belong to the curve, then
 * loads their states, and finally claims them from other curves. While it runs, isLoading keeps
 * the line mesh from being refreshed.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "entities/curves/RQXCurve.h"
#include "entities/curves/RQXCurvePoint.h"

namespace {
/// Sections of the chunk.
struct Sections
{
    enum : std::uint32_t
    {
        Curve = 0xFFC00000,       ///< also the save flags that ask for a chunk of the class
        PointStates = 0xFF000000, ///< outside of files

        // In chunks of object version 4 or below
        OldFitCoefficient = 0x400000,
        OldPoints = 0x800000,
        OldSegmentCount = 0x1000000,
        OldOpen = 0x2000000,
    };
};

/// The first object version with Sections::Curve.
constexpr int CurveVersion = 5;
constexpr std::uint32_t AllSaveFlags = ~0u;
} // namespace

void RQXCurve::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    RQX3dEntity::PrepareSave(file, flags);
    for (QXObject* point : points)
        file->AddObject(point, AllSaveFlags);
}

std::unique_ptr<QXChunk> RQXCurve::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = RQX3dEntity::SaveState(file, flags);
    // Outside of files a caller who sets none of the class's flags gets only the state of the
    // base.
    if (file == nullptr && (flags & Sections::Curve) == 0)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Curve, file);
    chunk->BeginSection(Sections::Curve);
    // LoadState fetches in this order: points, fit coefficient, segment count, open or closed.
    points.Save(*chunk);
    chunk->PutFloat(fitCoefficient);
    chunk->PutInt(segmentCount);
    chunk->PutInt(isOpen ? 1 : 0);
    if (file == nullptr) {
        chunk->BeginSection(Sections::PointStates);
        chunk->PutInt(points.Count());
        for (QXObject* point : points) {
            chunk->PutObject(point);
            chunk->PutNestedChunk(QXSaveObjectState(point, flags).get());
        }
    }
    chunk->Finish();
    return chunk;
}

QXResult RQXCurve::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    // Set before the base loads, since what happens there could otherwise refresh the mesh from
    // half-loaded data.
    isLoading = true;
    RQX3dEntity::LoadState(chunk, file);
    if (chunk->ObjectVersion() >= CurveVersion) {
        if (chunk->FindSection(Sections::Curve)) {
            LoadPoints(*chunk, true);
            fitCoefficient = chunk->FetchFloat();
            segmentCount = chunk->FetchInt();
            isOpen = chunk->FetchInt() != 0;
        }
        if (file == nullptr && chunk->FindSection(Sections::PointStates))
            LoadPointStates(*chunk);
    } else {
        // Old chunks have a section for each value, and a value whose section is missing keeps
        // what it had. Points that they don't name are released from the list but not destroyed.
        if (chunk->FindSection(Sections::OldPoints))
            LoadPoints(*chunk, false);
        if (chunk->FindSection(Sections::OldFitCoefficient))
            fitCoefficient = chunk->FetchFloat();
        if (chunk->FindSection(Sections::OldSegmentCount))
            segmentCount = chunk->FetchInt();
        if (chunk->FindSection(Sections::OldOpen))
            isOpen = chunk->FetchInt() != 0;
        if (chunk->FindSection(Sections::PointStates))
            LoadPointStates(*chunk);
    }
    isLoading = false;
    // Follows once everything is loaded, so the shape is next computed from the new points and
    // settings together.
    ShapeChanged();
    return chunk->LoadResult();
}

/// Points that the state doesn't know were added later; they end with it when destroysOthers is set.
void RQXCurve::LoadPoints(QXChunk& chunk, bool destroysOthers)
{
    // Names that lead to no curve point are skipped and repeated ones count once. With points A,
    // B, C and a chunk naming A, C, D, the list becomes A, C, D, and B is destroyed if
    // destroysOthers is set.
    const JxArray<QXObjectId>& named = chunk.FetchIdArray();
    QXObjectPtrArray loaded;
    for (const QXObjectId id : named) {
        QXObject* const object = GetContext() != nullptr ? GetContext()->GetObject(id) : nullptr;
        if (QXObjectDerivesFrom(object, QXClassIds::CurvePoint))
            loaded.AddIfAbsent(object);
    }
    // Up to here nothing has changed, so a damaged list leaves the curve with its points.
    if (chunk.IsDamaged())
        return;
    // They have all been replaced since, as a new export does it.
    if (loaded.IsEmpty() && !named.IsEmpty())
        return;
    JxArray<QXObjectId> others;
    for (const QXObject* point : points) {
        if (!loaded.Contains(const_cast<QXObject*>(point)))
            others.PushBack(point->GetId());
    }
    points = loaded;
    OwnPoints();
    // Comes after the list has been replaced, so the curve no longer holds the points that are
    // destroyed.
    if (destroysOthers && !others.IsEmpty())
        GetContext()->DestroyObjects(others.begin(), others.Count());
}

/// Takes the points from the curves that have them.
void RQXCurve::OwnPoints()
{
    for (QXObject* const object : points) {
        auto& point = static_cast<RQXCurvePoint&>(*object);
        // The former curve must let go of the point first; once the owner is overwritten, there is
        // no way back to it.
        if (point.owner != nullptr && point.owner != this)
            point.owner->RemovePoint(&point);
        // Only the owner is set; the parent of the point stays as it is, unlike with
        // SetOwnerCurve.
        point.owner = this;
    }
}

void RQXCurve::LoadPointStates(QXChunk& chunk)
{
    constexpr int wordsPerPoint = 2;
    for (int count = chunk.FetchCount(wordsPerPoint); count > 0; --count) {
        auto* point = QXCastObject<RQXCurvePoint>(chunk.FetchObject(GetContext()), QXClassIds::CurvePoint);
        // Fetched even when the point is gone, so that the next round begins at the next pair.
        const std::unique_ptr<QXChunk> state = chunk.FetchNestedChunk();
        if (point != nullptr && state != nullptr)
            QXLoadObjectState(point, state.get());
    }
    OwnPoints(); // they may have been those of another curve
}
