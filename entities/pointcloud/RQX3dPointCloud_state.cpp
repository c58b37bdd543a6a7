/*
 * Saves a cloud into the sections of a chunk and restores it from them. SaveCloud and LoadCloud
 * are a pair: values carry no names, so each loader must fetch in the order in which they were
 * put. Scene files and CopyFrom share this pair, so a field added to both is saved and copied
 * alike. Sections that a chunk lacks are passed over when loading.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "entities/pointcloud/RQX3dPointCloud.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "render/QXRenderSettings.h"

#include <algorithm>

namespace {
/// Sections of the chunk.
struct Sections
{
    // Each is one bit within AnySection. Saved chunks contain them, so a changed value would make
    // the loader miss that section in older files.
    enum : std::uint32_t
    {
        Description = 0x400000,
        Tree = 0x1000000,
        Attributes = 0x2000000,
        Look = 0x4000000,
        Selections = 0x8000000,
    };
};

/// Save flags that ask for a chunk of the class outside of files.
constexpr std::uint32_t AnySection = 0x0FC00000;

/// Versions of Sections::Description.
constexpr int PickToleranceVersion = 1;
// Later versions append to the section: 1 added the pick tolerance and whether points are shown, 2
// the level counts. New fields belong at the end under the next number.
constexpr int LevelsVersion = 2;

/// Says that Sections::Look has a content.
constexpr int HasLook = 1;
} // namespace

void RQX3dPointCloud::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    // The chunk merely refers to the material through PutObject, so the object itself has to be
    // given to the file here.
    RQX3dEntity::PrepareSave(file, flags);
    file->AddObject(material, flags);
    for (const auto& selection : selections) {
        file->AddObject(selection->GetMaterial(), flags);
        file->AddObject(selection->GetMesh(), flags);
    }
}

std::unique_ptr<QXChunk> RQX3dPointCloud::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = RQX3dEntity::SaveState(file, flags);
    // Outside of files, the cloud's part is written only on request. Any bit of the mask brings
    // all sections, not just the one it names.
    if (file == nullptr && (flags & AnySection) == 0)
        return base;
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::PointCloud, file);
    SaveCloud(*chunk);
    chunk->Finish();
    return chunk;
}

void RQX3dPointCloud::SaveCloud(QXChunk& chunk) const
{
    chunk.BeginSection(Sections::Description);
    chunk.PutInt(LevelsVersion);
    chunk.PutInt(GetPointCount());
    chunk.PutInt(isLit ? 1 : 0);
    chunk.PutVec3(precision);
    chunk.PutVec3(tree.GetBox().min);
    chunk.PutVec3(tree.GetBox().max);
    chunk.PutFloat(pointSize);
    chunk.PutVec3(translation);
    chunk.PutFloat(rescale);
    chunk.PutFloat(pickTolerance);
    chunk.PutInt(arePointsShown ? 1 : 0);
    // Level 0 isn't stored. After loading, its count is what ResetLevelCounts makes it.
    for (int level = 1; level < CloudLevels::Count; ++level)
        chunk.PutInt(levelCounts[level]);

    chunk.BeginSection(Sections::Tree);
    tree.Save(chunk);

    chunk.BeginSection(Sections::Look);
    chunk.PutInt(HasLook);
    chunk.PutObject(material);
    // LoadLook fetches this text and drops it. It doesn't reach the point size and the zero at the
    // end, and the size in use comes from the description.
    chunk.PutText("");
    chunk.PutInt(usesPointSprites ? 1 : 0);
    chunk.PutInt(displayLevel);
    chunk.PutInt(usesMaterialColor ? 1 : 0);
    chunk.PutFloat(pointSize);
    chunk.PutInt(0);

    chunk.BeginSection(Sections::Attributes);
    attributes.Save(chunk);

    chunk.BeginSection(Sections::Selections);
    chunk.PutInt(GetSelectionCount());
    for (const auto& selection : selections)
        selection->Save(chunk);
}

QXResult RQX3dPointCloud::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQX3dEntity::LoadState(chunk, file);
    LoadCloud(*chunk);
    return chunk->LoadResult();
}

void RQX3dPointCloud::LoadCloud(QXChunk& chunk)
{
    JxCycleTimer timer;
    timer.Start();
    // Has to be first: it sets a tree whose box the next section needs, and it resets the
    // attributes that the last section fills.
    if (chunk.FindSection(Sections::Description))
        LoadDescription(chunk);
    if (chunk.FindSection(Sections::Tree)) {
        // Loaded aside and then handed over whole, so that SetTree sees a finished tree.
        CloudTree loaded;
        loaded.Load(chunk, tree.GetBox());
        SetTree(std::move(loaded));
    }
    if (chunk.FindSection(Sections::Look))
        LoadLook(chunk);
    if (chunk.FindSection(Sections::Selections))
        LoadSelections(chunk);
    if (chunk.FindSection(Sections::Attributes))
        attributes.Load(chunk);
    // Comes after all sections, when the tree and its box are final.
    VerticesChanged();
    ForceBox(&tree.GetBox(), true);
    if (QXRenderSettings* const settings = FindSettings())
        settings->pointsLoadingTime = timer.ElapsedMilliseconds();
}

void RQX3dPointCloud::LoadDescription(QXChunk& chunk)
{
    const int version = chunk.FetchInt();
    // Fetched here to keep the order of the section, but checked only after the other fields.
    const int pointCount = chunk.FetchInt();
    isLit = chunk.FetchInt() != 0;
    chunk.FetchVec3(precision);
    JxBox box;
    chunk.FetchVec3(box.min);
    chunk.FetchVec3(box.max);
    pointSize = chunk.FetchFloat();
    chunk.FetchVec3(translation);
    rescale = chunk.FetchFloat();
    if (version >= PickToleranceVersion) {
        pickTolerance = chunk.FetchFloat();
        arePointsShown = chunk.FetchInt() != 0;
    } else {
        // Version 0 has no tolerance, so it is derived from the size of the cloud.
        pickTolerance = GetUsualPickTolerance(box);
        arePointsShown = true;
    }
    // Still without points, this tree carries the box to LoadCloud, which passes it to the loading
    // of the real one.
    SetTree(CloudTree(box));

    // The attributes' own sizes follow with them.
    if (pointCount < 0 || static_cast<std::uint32_t>(pointCount) > CloudNode::MaxPoints) {
        // LoadState and CopyFrom report the damage through LoadResult. The attributes and level
        // counts keep their old state.
        chunk.MarkDamaged();
        return;
    }
    attributes = {};
    attributes.SetPointCount(pointCount);
    ResetLevelCounts();
    // Before version 2 nothing is fetched and the reset counts stay. Stored counts are held within
    // the points: of 100 points, 250 becomes 100 and -3 becomes 0.
    for (int level = 1; version >= LevelsVersion && level < CloudLevels::Count; ++level)
        levelCounts[level] = std::clamp(chunk.FetchInt(), 0, pointCount);
}

void RQX3dPointCloud::LoadLook(QXChunk& chunk)
{
    if (chunk.FetchInt() < HasLook)
        return;
    material = QXCastObject<QXMaterial>(chunk.FetchObject(GetContext()), QXClassIds::Material);
    chunk.FetchTextValue();
    usesPointSprites = chunk.FetchInt() != 0;
    SetDisplayLevel(chunk.FetchInt());
    usesMaterialColor = chunk.FetchInt() != 0;
}

void RQX3dPointCloud::LoadSelections(QXChunk& chunk)
{
    constexpr int wordsPerSelection = 6;
    selections.clear();
    // Ends at the first damage, so that a wrong count doesn't lead to reading on.
    for (int count = chunk.FetchCount(wordsPerSelection); count > 0 && !chunk.IsDamaged(); --count)
        selections.push_back(CloudSelection::Load(chunk, *this));
}

QXResult RQX3dPointCloud::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    // A chunk in memory stands in for a file, so the copy owns its tree, attributes and
    // selections. The object copied must be a point cloud, as the cast below relies on it.
    const std::unique_ptr<QXChunk> state = QXNewChunk(QXClassIds::PointCloud);
    state->BeginWriting();
    static_cast<const RQX3dPointCloud&>(from).SaveCloud(*state);
    state->BeginReading();
    LoadCloud(*state);
    return state->LoadResult();
}
