/*
 * Ties together the scenes and render contexts of a level and one scene of its own, the level
 * scene, which receives the objects added to the level. The level, current and third scenes are
 * kept as ids, the other scenes and the render contexts as pointers, so the two kinds are cleaned
 * up by different methods. The level scene is made with the level and saved inside its state;
 * loading either fills the existing one or adopts the scene that the file names. The state also
 * records which managers are active, and loading switches them accordingly.
 */
#include "behavior/scenes/QXLevel.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectArrays.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "Sources/objects/QXRenderContext.h"
#include "behavior/QXBehavior.h"
#include "behavior/scenes/QXScene.h"

namespace {
constexpr int BareSize = 48;
constexpr int LevelPriority = 32000;

// Sections, and the save flags that ask for them.
constexpr std::uint32_t ScenesSection = 0x20000000;
constexpr std::uint32_t LevelSceneSection = 0x80000000;
constexpr std::uint32_t InactiveManagersSection = 0x2000;
constexpr std::uint32_t ChosenManagersSection = 0x4000;

constexpr int GuidSize = 8;
} // namespace

// One value for the whole program, not one for each context or level: each call of the setter
// replaces it for all readers. It is 0 until the first call.
static std::uint32_t loadedFileVersion = 0;

std::uint32_t QXGetLoadedFileVersion()
{
    return loadedFileVersion;
}

void QXSetLoadedFileVersion(std::uint32_t version)
{
    loadedFileVersion = version;
}

QXLevel::QXLevel(QXEngineContext* context, const char* name) : QXBeObject(context, name)
{
    SetPriority(LevelPriority);
    // Creating the scene needs the context. A level without one has no level scene, and
    // GetLevelScene returns null.
    if (context != nullptr)
        CreateLevelScene();
}

void QXLevel::BeforeDestroy()
{
    QXBeObject::BeforeDestroy();
    // The context would otherwise keep the address of a destroyed level.
    if (GetContext()->GetCurrentLevel() == this)
        GetContext()->SetCurrentLevel(nullptr);
}

QXClassId QXLevel::ClassId() const
{
    return QXClassIds::Level;
}

void QXLevel::CreateLevelScene()
{
    // Makes the call repeatable: LoadState uses it to get a level scene only where none is left.
    if (GetLevelScene() != nullptr)
        return;
    // During its own creation the level has no name yet; the context knows which one it will get.
    const char* sceneName = GetName() != nullptr ? GetName() : GetContext()->GetNameBeingCreated();
    // The scene is to be dynamic when its level is, also while the level itself is still being
    // created.
    const bool dynamic = IsDynamic() || GetContext()->IsCreatingDynamicObject();
    QXObject* scene =
        GetContext()->CreateObject(QXClassIds::Scene, sceneName, dynamic ? +QXCreationOptions::Dynamic : 0);
    // The level then goes on without a level scene, which is why the other methods test for null.
    if (scene == nullptr)
        return;
    TakeLevelScene(*static_cast<QXScene*>(scene));
}

// Makes the scene both the level scene and the current one, so a caller that wants another current
// scene has to set it afterwards. The level becomes an object of the scene, too.
void QXLevel::TakeLevelScene(QXScene& scene)
{
    levelScene = currentScene = scene.GetId();
    scene.SetLevel(this);
    scene.InsertObject(this, true);
}

namespace {
// The id is looked up anew on each call, so the level never holds on to the address of a scene
// known by id. Null without a context.
QXScene* SceneOf(QXEngineContext* context, QXObjectId id)
{
    return context != nullptr ? QXCastObject<QXScene>(context->GetObject(id), QXClassIds::Scene) : nullptr;
}
} // namespace

QXScene* QXLevel::GetCurrentScene() const
{
    return SceneOf(GetContext(), currentScene);
}

QXScene* QXLevel::GetLevelScene() const
{
    return SceneOf(GetContext(), levelScene);
}

QXScene* QXLevel::GetScene(int index) const
{
    return scenes.GetAt(index);
}

QXRenderContext* QXLevel::GetRenderContext(int index) const
{
    return renderContexts.GetAt(index);
}

void QXLevel::AddRenderContext(QXRenderContext* renderContext)
{
    // The option is set only when the context is new to the list; adding it again changes nothing.
    if (renderContext != nullptr && renderContexts.AddIfAbsent(renderContext))
        renderContext->SetRenderOptions(renderContext->GetRenderOptions() | QXRenderOptions::BelongsToLevel);
}

QXResult QXLevel::AddObject(QXObject* object)
{
    // A level is a scene object as well, so it has to be refused by name.
    if (!QXObjectDerivesFrom(object, QXClassIds::SceneObject) ||
        QXObjectDerivesFrom(object, QXClassIds::Level) || GetLevelScene() == nullptr)
        return QXResults::InvalidParameter;
    GetLevelScene()->InsertObject(static_cast<QXSceneObject*>(object), true);
    return QXResults::Ok;
}

QXResult QXLevel::AddScene(QXScene* scene)
{
    if (scene == nullptr)
        return QXResults::InvalidParameter;
    // Lasts until the method returns, so it still stands when the marks for deletion are read
    // below.
    const QXObjectHold hold(GetContext());
    scene->SetLevel(this);
    scene->InsertObject(this, true);
    // Tested after the insertion, so that a scene marked by then doesn't get into the list.
    if (IsMarkedForDeletion() || scene->IsMarkedForDeletion())
        return QXResults::InvalidParameter;
    // A scene that is in the list already gives Ok too, but no second message.
    if (scenes.AddIfAbsent(scene) && GetContext()->GetInterfaceCallback() != nullptr)
        GetContext()->SendInterfaceMessage(QXInterfaceMessage::SceneAdded, scene->GetId());
    return QXResults::Ok;
}

void QXLevel::RemoveRenderContext(QXRenderContext* renderContext)
{
    if (renderContext == nullptr)
        return;
    // Erased first, so that the new main context is one that remains: with R1 and R2 listed and R1
    // the main one, removing R1 makes R2 the main one.
    renderContexts.EraseValue(renderContext);
    renderContext->SetRenderOptions(renderContext->GetRenderOptions() & ~QXRenderOptions::BelongsToLevel);
    if (GetContext()->GetMainRenderContext() == renderContext)
        GetContext()->SetMainRenderContext(GetRenderContext(0));
}

void QXLevel::ForgetScene(const QXScene* scene)
{
    // Goes on after a match, since one scene can be under several ids; TakeLevelScene sets two of
    // them to the same scene.
    for (QXObjectId* id : {&currentScene, &levelScene, &thirdScene}) {
        if (*id == scene->GetId())
            *id = 0;
    }
}

// Works in two passes. First, each script of the level gets an entry in every scene that the level
// is in. Then behaviors left without a proper owner are gathered from the level scene and the
// listed scenes and destroyed.
void QXLevel::CheckScripts()
{
    // The base class is named because the level's own GetScene reads the list of scenes instead of
    // those that the level is in.
    for (int i = 0; i < QXSceneObject::GetSceneCount(); ++i) {
        QXScene* scene = QXSceneObject::GetScene(i);
        for (int k = 0; scene != nullptr && k < GetScriptCount(); ++k) {
            QXBehavior* script = GetScript(k);
            if (script != nullptr && scene->FindEntry(script) == nullptr)
                scene->AddEntry(script);
        }
    }

    // Only ids are gathered during the walk. Destroying a behavior at once could change the
    // entries that are being walked.
    JxArray<QXObjectId> orphans;
    const auto collect = [&](const QXScene* scene) {
        for (const auto& entry : scene->GetEntries()) {
            QXBehavior* behavior = QXCastToBehavior(GetContext()->GetObject(entry.key));
            if (behavior == nullptr)
                continue;
            const QXBeObject* owner = behavior->FindOwnerObject();
            const bool isScript = (behavior->GetFlagWord() & QXBehaviorFlags::Script) != 0;
            // A script must be known to its owner as well; for other behaviors it is enough to
            // have an owner. A behavior with entries in several scenes is noted once.
            if (owner == nullptr || (isScript && !owner->HasScript(behavior)))
                orphans.AddIfAbsent(entry.key);
        }
    };
    if (GetLevelScene() != nullptr)
        collect(GetLevelScene());
    for (const QXScene* scene : scenes)
        collect(scene);
    GetContext()->DestroyObjects(orphans.begin(), orphans.Count());
}

void QXLevel::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    QXBeObject::PrepareSave(file, flags);
    if ((flags & LevelSceneSection) == 0)
        return;
    for (int i = 0; i < scenes.Count(); ++i)
        file->AddObject(scenes[i], flags);
    // The level scene is saved within the level, but its members are objects of the file.
    if (QXScene* scene = GetLevelScene())
        scene->PrepareSave(file, flags);
}

std::unique_ptr<QXChunk> QXLevel::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = QXBeObject::SaveState(file, flags);
    if (file == nullptr)
        return base;
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Level, file);
    if ((flags & ScenesSection) != 0) {
        chunk->BeginSection(ScenesSection);
        // LoadState reads three runs from this section. The two empty ones must stay, or the
        // scenes would be read from the wrong place.
        chunk->BeginIdRun(0);
        chunk->BeginIdRun(0);
        chunk->BeginIdRun(scenes.Count());
        for (const QXScene* scene : scenes)
            chunk->PutRunObject(scene);
    }
    if ((flags & LevelSceneSection) != 0) {
        chunk->BeginSection(LevelSceneSection);
        // LoadState reads in this order: the current scene, the level scene, then the state of the
        // level scene.
        chunk->PutObject(GetCurrentScene());
        chunk->PutObject(GetLevelScene());
        chunk->PutNestedChunk(QXSaveObjectState(GetLevelScene(), ~0u).get());
    }
    SaveManagers(*chunk, flags);
    chunk->Finish();
    return chunk;
}

void QXLevel::SaveManagers(QXChunk& chunk, std::uint32_t flags) const
{
    const QXEngineContext& context = *GetContext();
    if (context.GetInactiveManagerCount() == 0)
        return;
    if ((flags & InactiveManagersSection) != 0) {
        chunk.BeginSection(InactiveManagersSection);
        for (int i = 0; i < context.GetInactiveManagerCount(); ++i) {
            const QXGuid& guid = context.GetInactiveManager(i)->GetGuid();
            // Writes a guid only when no active manager has it. Where one has, the name in the
            // next section tells which manager was chosen.
            if (context.GetManagerByGuid(guid) == nullptr)
                chunk.PutGuid(guid);
        }
    }
    if ((flags & ChosenManagersSection) != 0) {
        chunk.BeginSection(ChosenManagersSection);
        for (int i = 0; i < context.GetManagerCount(); ++i) {
            const QXBaseManager* manager = context.GetManagerByIndex(i);
            if (context.IsGuidOfInactiveManager(manager->GetGuid()))
                chunk.PutText(manager->GetName());
        }
        // The empty text ends the list; LoadManagers reads names until it meets one.
        chunk.PutText("");
    }
}

QXResult QXLevel::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    // Without a file nothing is read, not even the base class's part, and the level stays as it
    // is.
    if (file == nullptr)
        return QXResults::Ok;
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXBeObject::LoadState(chunk, file);
    if (chunk->FindSection(ScenesSection)) {
        scenes.Clear();
        // All three runs go into the one list, and a scene named in more than one is added once.
        for (int list = 0; list < 3; ++list) {
            for (QXObject* object : chunk->FetchObjectArray(GetContext())) {
                if (QXObjectDerivesFrom(object, QXClassIds::Scene))
                    scenes.AddIfAbsent(static_cast<QXScene*>(object));
            }
        }
    }
    if (chunk->FindSection(LevelSceneSection)) {
        // Kept aside, because TakeLevelScene and CreateLevelScene below both overwrite
        // currentScene.
        const QXObjectId current = chunk->FetchObjectId();
        // The level's scene travels within its state. Where a file has it among its objects, too, the two are
        // one again.
        QXScene* const loadedScene = SceneOf(GetContext(), chunk->FetchObjectId());
        if (loadedScene != nullptr && loadedScene != GetLevelScene()) {
            // Noted before TakeLevelScene overwrites it. With level scene 7 and loaded scene 12,
            // the level first changes to 12 and then 7 is destroyed, so the level isn't without a
            // scene in between.
            const QXObjectId replaced = levelScene;
            TakeLevelScene(*loadedScene);
            GetContext()->DestroyObjectById(replaced);
        }
        // Does nothing unless the level still has no scene, so that the nested state below has one
        // to go into.
        CreateLevelScene();
        currentScene = current;
        if (const std::unique_ptr<QXChunk> state = chunk->FetchNestedChunk())
            QXLoadObjectState(GetLevelScene(), state.get());
    }
    // The level scene has no place in the file's table, so a reference to it comes back as nothing.
    if (GetCurrentScene() == nullptr)
        currentScene = levelScene;
    LoadManagers(*chunk);
    return chunk->LoadResult();
}

void QXLevel::LoadManagers(QXChunk& chunk)
{
    // A negative size means that the section is missing; the names are then not looked for either.
    const int size = chunk.FindSectionWithSize(InactiveManagersSection);
    if (size < 0)
        return;
    // The section has no count, so the number follows from its size: 24 bytes are 3 guids.
    for (int i = 0; i < size / GuidSize; ++i)
        GetContext()->ActivateManager(GetContext()->GetManagerByGuid(chunk.FetchGuid()), false);
    if (!chunk.FindSection(ChosenManagersSection))
        return;
    // Comes after the deactivations, so a manager named here ends up active.
    for (JxString name = chunk.FetchTextValue(); !name.IsEmpty(); name = chunk.FetchTextValue())
        GetContext()->ActivateManager(GetContext()->GetManagerByName(name.CStr()), true);
}

void QXLevel::DropPendingDeletions()
{
    // These lists hold addresses, which must go before the objects do. The scenes known by id are
    // handled in DropMissingReferences.
    QXDropMarked(scenes);
    QXDropMarked(renderContexts);
}

void QXLevel::DropMissingReferences()
{
    for (QXObjectId* id : {&currentScene, &levelScene, &thirdScene}) {
        if (GetContext()->GetObject(*id) == nullptr)
            *id = 0;
    }
}

int QXLevel::MemorySize() const
{
    // Counts 4 bytes a slot: room for 3 scenes and 2 render contexts adds 20 to the 48.
    return QXBeObject::MemorySize() + BareSize + 4 * (scenes.Capacity() + renderContexts.Capacity());
}

bool QXLevel::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    // Null is kept out because a level without a level scene would otherwise claim to reference it
    // in the last comparison.
    if (object != nullptr && classId == QXClassIds::Scene) {
        for (const QXScene* scene : scenes) {
            if (scene == object)
                return true;
        }
        return object == GetLevelScene();
    }
    if (classId == QXClassIds::RenderContext) {
        for (const QXRenderContext* renderContext : renderContexts) {
            if (renderContext == object)
                return true;
        }
        return false;
    }
    return QXBeObject::ReferencesObject(object, classId);
}

QXResult QXLevel::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = QXBeObject::CollectDependencies(walk, false);
    if (result != QXResults::Ok)
        return result;
    // The listed scenes are left out when defaults are copied, and the render contexts when
    // saving. The level scene is walked in every mode.
    if (walk.GetMode() != QXDependencyMode::CopyDefaults) {
        for (int i = 0; i < scenes.Count(); ++i)
            scenes[i]->CollectDependencies(walk, true);
    }
    if (walk.GetMode() != QXDependencyMode::Save) {
        for (int i = 0; i < renderContexts.Count(); ++i)
            renderContexts[i]->CollectDependencies(walk, true);
    }
    if (QXScene* scene = GetLevelScene())
        scene->CollectDependencies(walk, true);
    return QXResults::Ok;
}
