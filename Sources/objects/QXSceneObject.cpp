/*
 * Records which scenes an object belongs to, as one bit for each scene index, and passes requests
 * to join or leave on to the scene. JoinScene and LeaveScene check the request, then call the
 * virtual EnterScene and ExitScene, which have the scene change its entries. MarkInScene and
 * UnmarkInScene touch the bit alone, so bit and entry agree only while the scene calls them in
 * step with its list. Membership queries read the bits, while activity and saved flags come from
 * the entry.
 */
#include "Sources/objects/QXSceneObject.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXBeObject.h"
#include "Sources/objects/QXClassRegistry.h"
#include "behavior/scenes/QXScene.h"

namespace {
constexpr int BitSetSize = 8;
}

QXSceneObject::QXSceneObject(QXEngineContext* context, const char* name) : QXObject(context, name), scenes(1)
{}

QXSceneObject::~QXSceneObject() = default;

QXClassId QXSceneObject::ClassId() const
{
    return QXClassIds::SceneObject;
}

int QXSceneObject::MemorySize() const
{
    // Size() counts bits, so the division gives bytes: 64 bits add 8 to the fixed 8.
    return QXObject::MemorySize() + BitSetSize + static_cast<int>(scenes.Size()) / 8;
}

void QXSceneObject::JoinScene(QXScene* scene, bool withDependencies)
{
    if (scene == nullptr || scene->IsMarkedForDeletion() || IsMarkedForDeletion())
        return;
    // The hold lasts until the function returns and so spans the whole virtual call, whose event
    // handlers may delete objects.
    const QXObjectHold hold(GetContext());
    EnterScene(scene, withDependencies);
}

void QXSceneObject::LeaveScene(QXScene* scene, bool withDependencies)
{
    if (scene == nullptr || scene->IsMarkedForDeletion() || IsMarkedForDeletion())
        return;
    const QXObjectHold hold(GetContext());
    ExitScene(scene, withDependencies);
}

void QXSceneObject::EnterScene(QXScene* scene, bool)
{
    scene->InsertObjectEntry(this);
}

void QXSceneObject::ExitScene(QXScene* scene, bool)
{
    scene->RemoveObjectEntry(this);
}

bool QXSceneObject::BelongsToScene(const QXScene* scene) const
{
    return scene != nullptr && scenes.TestBit(scene->GetSceneIndex());
}

bool QXSceneObject::IsActiveInCurrentScene() const
{
    const QXScene* current = GetContext()->GetCurrentScene();
    return current != nullptr && current->IsEntryActive(this);
}

int QXSceneObject::GetSceneCount() const
{
    int count = 0;
    for (int i = 0; i < static_cast<int>(scenes.Size()); ++i)
        count += scenes.TestBit(i) ? 1 : 0;
    return count;
}

QXScene* QXSceneObject::GetScene(int index) const
{
    int sceneIndex = 0;
    for (; sceneIndex < static_cast<int>(scenes.Size()); ++sceneIndex) {
        // The index counts down at set bits only, as the left operand is tested first. With bits
        // 1, 4 and 6 set, GetScene(1) passes bit 1 and stops at 4.
        if (scenes.TestBit(sceneIndex) && index-- == 0)
            break;
    }
    if (sceneIndex == static_cast<int>(scenes.Size()))
        return nullptr;
    const int count = GetContext()->CountObjectsOfClass(QXClassIds::Scene);
    const QXObjectId* ids = GetContext()->GetObjectIdsOfClass(QXClassIds::Scene);
    for (int i = 0; i < count; ++i) {
        QXScene* scene = static_cast<QXScene*>(GetContext()->GetObject(ids[i]));
        if (scene->GetSceneIndex() == sceneIndex)
            return scene;
    }
    return nullptr;
}

void QXSceneObject::RemoveFromAllScenes()
{
    const QXObjectHold hold(GetContext());
    // From the last scene to the first, so that a cleared bit shifts no position still to come.
    for (int i = GetSceneCount() - 1; i >= 0; --i) {
        // This goes to the scene directly, so overrides of ExitScene don't run. GetScene gives
        // null when no scene has the index of the bit.
        if (QXScene* scene = GetScene(i))
            scene->RemoveObjectEntry(this);
    }
}

void QXSceneObject::MarkInScene(QXScene* scene)
{
    scenes.SetBit(static_cast<std::uint32_t>(scene->GetSceneIndex()));
}

bool QXSceneObject::UnmarkInScene(QXScene* scene)
{
    const int index = scene->GetSceneIndex();
    // Read before clearing, or the answer would be false each time.
    const bool wasSet = scenes.TestBit(index);
    scenes.ClearBit(index);
    return wasSet;
}

void QXSceneObject::KeepSceneBits(const JxBitSet& sceneIndexes)
{
    for (int i = 0; i < static_cast<int>(scenes.Size()); ++i) {
        if (!sceneIndexes.TestBit(i))
            scenes.ClearBit(i);
    }
}

void QXSceneObject::SaveSceneFlags(QXChunk& chunk, const QXSceneFile& file, std::uint32_t section) const
{
    if (file.HoldsSceneOrLevel())
        return;
    const QXScene* const scene = GetContext()->GetCurrentScene();
    const QXSceneEntry* const entry = scene != nullptr ? scene->FindEntry(this) : nullptr;
    std::uint32_t flags = 0;
    // Without an entry in the current scene, the object manager is asked for flags; if it has none
    // either, no section is written.
    if (entry != nullptr)
        flags =
            entry->initialState != nullptr ? entry->flags | QXSceneEntryFlags::CaptureStateNow : entry->flags;
    else if (!GetContext()->GetObjectManager()->FindSceneEntryFlags(this, flags))
        return;
    chunk.BeginSection(section);
    chunk.PutDword(flags);
}
