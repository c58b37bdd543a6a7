/*
 * Saves, loads and copies a grid and drops its references to objects that are gone. SaveState and
 * LoadState have to agree word for word on the layout of the section, which depends on whether
 * there is a file: files carry a version and the ids of the layers, while without a file the
 * layers' states are nested after the ids. For copies, CollectDependencies, CopyFrom and
 * RemapReferences share one option that decides whether the layers come along. The display isn't
 * copied; loading and remapping build it anew when the grid is shown.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "entities/grids/RQXGrid.h"
#include "entities/grids/RQXLayer.h"
#include "geometry/mesh/QXMesh.h"

#include <algorithm>

namespace {
constexpr std::uint32_t GridSection = 0x400000;
/// Save flags that ask for a chunk of the class outside of files.
constexpr std::uint32_t AnySection = 0x0FC00000;

constexpr std::uint32_t LayersOption = 1;

/// Stands in front of the layers in files.
constexpr std::int32_t LayersVersion = 1;
} // namespace

void RQXGrid::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    // Files hold the active mesh alone.
    for (int i = MeshCount() - 1; i >= 0; --i) {
        if (MeshAt(i) != GetActiveMesh())
            DetachMesh(MeshAt(i));
    }
    AttachMesh(GetActiveMesh());
    RQX3dEntity::PrepareSave(file, flags);
    file->AddObjectArray(layers.begin(), layers.Count(), flags);
}

std::unique_ptr<QXChunk> RQXGrid::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = RQX3dEntity::SaveState(file, flags);
    if (file == nullptr && (flags & AnySection) == 0)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Grid, file);
    chunk->BeginSection(GridSection);
    chunk->PutInt(width);
    chunk->PutInt(length);
    // Holds the place that LoadState skips after the length.
    chunk->PutInt(0);
    chunk->PutInt(value1);
    chunk->PutInt(value2);
    if (file != nullptr)
        chunk->PutInt(LayersVersion);
    layers.Save(*chunk, GetContext());
    // No file saves the layers here, so their states go along, in the order of the ids that
    // LoadLayers reads.
    if (file == nullptr) {
        for (int i = 0; i < LayerCount(); ++i) {
            if (RQXLayer* const layer = LayerAt(i))
                chunk->PutNestedChunk(QXSaveObjectState(layer, flags).get());
        }
    }
    chunk->Finish();
    return chunk;
}

QXResult RQXGrid::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQX3dEntity::LoadState(chunk, file);
    // Its size and layers are about to change; if the grid is shown, a new one is built at the
    // end.
    if (file == nullptr)
        DestroyDisplayMesh();
    if (chunk->FindSection(GridSection)) {
        const int savedWidth = chunk->FetchInt();
        const int savedLength = chunk->FetchInt();
        // 200 columns become 128 and -5 become 0; loading goes on, but the chunk is marked as
        // damaged.
        width = std::clamp(savedWidth, 0, MaxSquares);
        length = std::clamp(savedLength, 0, MaxSquares);
        if (width != savedWidth || length != savedLength)
            chunk->MarkDamaged();
        isDisplayStale = true;
        chunk->SkipWords(1);
        value1 = chunk->FetchInt();
        value2 = chunk->FetchInt();
        if (file != nullptr)
            chunk->SkipWords(1);
        LoadLayers(*chunk, file == nullptr);
    }
    // With a file, AfterLoad does this, as the layers' own states don't come with this chunk.
    if (file == nullptr && IsShown())
        BuildDisplayMesh();
    return chunk->LoadResult();
}

void RQXGrid::LoadLayers(QXChunk& chunk, bool withStates)
{
    layers.LoadIds(chunk);
    for (int i = 0; withStates && i < LayerCount(); ++i) {
        const std::unique_ptr<QXChunk> state = chunk.FetchNestedChunk();
        RQXLayer* const layer = LayerAt(i);
        if (layer != nullptr && state != nullptr)
            QXLoadObjectState(layer, state.get());
    }
    // Not before the loop: removing a layer would shift the later ones and give them their
    // neighbours' states.
    DropMissingLayers();
}

void RQXGrid::AfterLoad()
{
    if (IsShown())
        BuildDisplayMesh();
    RQX3dEntity::AfterLoad();
}

// Other objects

void RQXGrid::DropMissingLayers()
{
    // From the end, so that a removal doesn't shift an entry still to be checked.
    for (int i = LayerCount() - 1; i >= 0; --i) {
        if (LayerAt(i) != nullptr)
            continue;
        layers.RemoveAt(i);
        isDisplayStale = true;
    }
}

void RQXGrid::DropPendingDeletions()
{
    RQX3dEntity::DropPendingDeletions();
    // Otherwise the pointer would outlive the mesh, and BuildDisplayMesh would select it instead
    // of making a new one.
    if (displayMesh != nullptr && displayMesh->IsMarkedForDeletion())
        displayMesh = nullptr;
}

void RQXGrid::DropMissingReferences()
{
    RQX3dEntity::DropMissingReferences();
    DropMissingLayers();
}

bool RQXGrid::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    if (classId == QXClassIds::Layer)
        return layers.Contains(object);
    return RQX3dEntity::ReferencesObject(object, classId);
}

QXResult RQXGrid::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const bool isCopied = walk.GetMode() == QXDependencyMode::Copy;
    // A copy builds a display of its own.
    QXMesh* const active = GetActiveMesh();
    const bool hidesDisplay = isCopied && displayMesh != nullptr;
    if (hidesDisplay)
        DetachMesh(displayMesh);
    const QXResult result = RQX3dEntity::CollectDependencies(walk, nested);
    if (hidesDisplay) {
        // Done before the result is looked at, so that the source keeps its display and selection
        // even after a failure.
        AttachMesh(displayMesh);
        SelectMesh(active);
    }
    if (result != QXResults::Ok)
        return result;

    // Only copying depends on the option; walks for other purposes take the layers in any case.
    if (!isCopied || (walk.GetClassOptions(QXClassIds::Grid) & LayersOption) != 0)
        layers.CollectDependencies(walk);
    if (walk.GetMode() == QXDependencyMode::Delete) {
        for (QXObject* const object : GetDisplayObjects()) {
            if (object != nullptr)
                object->CollectDependencies(walk, true);
        }
    }
    return QXResults::Ok;
}

QXResult RQXGrid::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    // After CopyFrom the ids are still those of the source's layers. The display comes later,
    // since it paints the layers found through them.
    if ((walk.GetClassOptions(QXClassIds::Grid) & LayersOption) != 0)
        layers.RemapIds(walk);
    if (IsShown())
        BuildDisplayMesh();
    return QXResults::Ok;
}

QXResult RQXGrid::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const RQXGrid&>(from);
    // The base copy can bring the source's display into this grid's meshes. displayMesh itself
    // isn't copied, so RemapReferences can build a new one.
    if (source.displayMesh != nullptr)
        DetachMesh(source.displayMesh);
    width = source.width;
    length = source.length;
    value1 = source.value1;
    value2 = source.value2;
    if ((walk.GetClassOptions(QXClassIds::Grid) & LayersOption) != 0)
        layers = source.layers;
    return QXResults::Ok;
}
