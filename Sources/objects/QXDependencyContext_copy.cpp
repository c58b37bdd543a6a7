/*
 * Carries out a copy in passes over the table of reached objects: collect, create and fill, remap
 * references, announce, and join the scenes. Each pass needs the one before it to be complete,
 * since a reference can only be remapped once the copy it leads to exists. Callbacks in between
 * can reach further objects or end the walk by a clear-all, so the loops ask CountReached afresh
 * on each turn.
 */
#include "Sources/objects/QXDependencyContext.h"

#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXSceneObject.h"
#include "behavior/QXBehavior.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"

/// Attribute types and blocks may act at once on what the copy consists of.
static void TellOfCopy(QXObject& copy)
{
    if (QXObjectDerivesFrom(&copy, QXClassIds::BeObject))
        static_cast<QXBeObject&>(copy).AnnounceAttributes();
    auto* behavior = QXCastToBehavior(&copy);
    if (behavior == nullptr || behavior->GetType() != QXBehaviorType::BuildingBlock)
        return;
    behavior->InvokeCallback(QXBehaviorMessage::AfterCopy);
    // The AfterCopy callback may have marked the behavior for deletion, so this is tested only
    // after it.
    if (!behavior->IsMarkedForDeletion() && behavior->FindOwnerObject() != nullptr)
        behavior->InvokeCallback(QXBehaviorMessage::Attach);
}

void QXDependencyContext::Copy(const char* suffix)
{
    const QXObjectHold hold(context);
    nameSuffix = suffix;
    mode = QXDependencyMode::Copy;
    for (int i = 0; i < objects.Count(); ++i) {
        if (QXObject* object = context->GetObject(objects[i]))
            object->CollectDependencies(*this, false);
    }

    // Both are worked out before the pre-copy dispatch, so that its listeners can use CopiesClass
    // and GetScripts. The script ids are still those of the sources here.
    classes.ClearAll();
    scripts.Resize(0);
    for (const auto& entry : copies) {
        const QXObject* object = context->GetObject(entry.key);
        if (object == nullptr)
            continue;
        classes.SetBit(static_cast<int>(object->ClassId()));
        if (QXObjectDerivesFrom(object, QXClassIds::Behavior) &&
            static_cast<const QXBehavior*>(object)->GetType() == QXBehaviorType::Script)
            scripts.PushBack(entry.key);
    }
    context->DispatchPreCopy(*this);

    // The callbacks of a copy may reach more objects, which moves the table.
    for (int i = 0; i < CountReached(); ++i) {
        const QXObject* source = context->GetObject(copies.begin()[i].key);
        QXObject* copy =
            source != nullptr ? context->CreateObject(source->ClassId(), nullptr, createOptions) : nullptr;
        if (copy == nullptr)
            continue;
        // Entered before CopyFrom, so that RemapId already finds the new object while it is being
        // filled. When creation fails, the value stays 0 and the source counts as having no copy.
        copies.begin()[i].value = copy->GetId();
        copy->CopyFrom(*source, *this);
    }
    // This needs a pass of its own: entry 0 may refer to entry 3, whose copy exists only once the
    // loop above has got there.
    for (int i = 0; i < CountReached(); ++i) {
        if (QXObject* copy = context->GetObject(copies.begin()[i].value))
            copy->RemapReferences(*this);
    }
    // Only now nothing in a copy leads to its source any more.
    for (int i = 0; i < CountReached(); ++i) {
        if (QXObject* copy = context->GetObject(copies.begin()[i].value))
            TellOfCopy(*copy);
    }
    CopyScenes();

    // Post-copy listeners thus find the copies in GetScripts, while GetObjects still names the
    // sources until the dispatch is over.
    for (QXObjectId& id : scripts)
        RemapId(id);
    context->DispatchPostCopy(*this);
    for (QXObjectId& id : objects)
        RemapId(id);
}

// Copies join the level scene with their sources, and all other scenes when "Scenes Belonging" is on.
void QXDependencyContext::CopyScenes()
{
    constexpr std::uint32_t ScenesBelonging = 1;
    const bool allScenes = (GetClassOptions(QXClassIds::SceneObject) & ScenesBelonging) != 0;
    QXLevel* level = context->GetCurrentLevel();
    const QXScene* levelScene = level != nullptr ? level->GetLevelScene() : nullptr;

    QXForEachLiving(context->ListObjectsOfClass(QXClassIds::Scene, false), [&](QXObject* object) {
        auto* scene = static_cast<QXScene*>(object);
        // Without a current level levelScene is null, and then only the option lets a scene
        // through.
        if (scene != levelScene && !allScenes)
            return;
        scene->BatchAdditions(true);
        for (int i = 0; i < CountReached(); ++i) {
            const auto& entry = copies.begin()[i];
            JoinLikeSource(scene, level, context->GetObject(entry.key), context->GetObject(entry.value));
        }
        scene->BatchAdditions(false);
    });
}

void QXDependencyContext::JoinLikeSource(QXScene* scene, QXLevel* level, const QXObject* source,
                                         QXObject* copy) const
{
    // Another object may have got the id of one that was deleted since.
    if (source == nullptr || copy == nullptr || source->ClassId() != copy->ClassId())
        return;
    if (copy->ClassId() == QXClassIds::Scene) {
        if (level != nullptr)
            level->AddScene(static_cast<QXScene*>(copy));
        return;
    }
    if (!QXObjectDerivesFrom(copy, QXClassIds::SceneObject) ||
        !static_cast<const QXSceneObject*>(source)->BelongsToScene(scene))
        return;
    const std::uint32_t sourceFlags = scene->GetEntryFlags(source);
    scene->InsertObjectEntry(static_cast<QXSceneObject*>(copy));
    // Active is held back, so that the copy enters the scene inactive and is switched on by
    // ActivateObject below.
    scene->SetEntryFlags(copy, sourceFlags & ~QXSceneEntryFlags::Active);

    // ActivateCopies switches on copies of BeObject classes even where the source is inactive;
    // otherwise a copy follows its source's state in this scene.
    const bool asked = (createOptions & QXCreationOptions::ActivateCopies) != 0 &&
                       QXObjectDerivesFrom(copy, QXClassIds::BeObject);
    if (asked || (sourceFlags & QXSceneEntryFlags::Active) != 0)
        scene->ActivateObject(copy, true);
}
