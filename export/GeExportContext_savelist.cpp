/*
 * Puts together the list of objects that go into a file and readies the scene for it. FillSaveList
 * first runs the steps that create or delete objects, the cutting of meshes and the removal of
 * animations without keys. It reads the context's lists only afterwards, so that they name what is
 * left. For a level, the scene objects then join the level's scene, which takes over the
 * environment's settings, and the level goes last on the list.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectIdList.h"
#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "animation/controllers/QXMorphController.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "entities/RQXLight.h"
#include "entities/characters/RQXCharacter.h"
#include "export/GeExportContext.h"
#include "export/GeMeshDesc.h"
#include "export/GeTextureLayers.h"
#include "geometry/material/QXTexture.h"

// Answers false for a null list alone, and then nothing in the scene has changed yet. What the
// steps in between answer isn't looked at.
bool GeExportContext::FillSaveList(QXObjectIdList* list, bool animationOnly, bool level)
{
    if (!list)
        return false;
    if (splitByMultilayer)
        SplitMeshesByMultilayerMaterial();
    DropEmptyAnimations();
    if (currentCharacter)
        currentCharacter->AlignToRoot();

    if (animationOnly) {
        list->AppendObject(currentAnimation);
        for (const QXObjectAnimation* animation : objectAnimationList)
            list->AppendObject(animation);
    } else {
        for (const QXObject* object : saveList)
            list->AppendObject(object);
    }
    if (level)
        ApplyLevelSettings(*list);
    return true;
}

/// Drops the controllers without keys; false when none is left.
static bool KeepFilledControllers(QXObjectAnimation& animation)
{
    bool isFilled = false;
    for (QXAnimController* controller :
         {animation.FetchPositionController(), animation.FetchRotationController(),
          animation.FetchScaleController(), animation.FetchScaleAxisController(),
          static_cast<QXAnimController*>(animation.FetchMorphController())}) {
        if (controller && controller->GetKeyCount() == 0)
            animation.DropController(controller);
        else if (controller)
            isFilled = true;
    }
    // The index stays put after a drop, because the next controller moves into the freed place. An
    // entry without a controller, or one that can't be dropped, counts as filled; otherwise the
    // loop would come back to it for ever.
    for (int i = 0; i < animation.CountNamedControllers();) {
        QXAnimController* controller = animation.FetchNamedController(i);
        if (controller && controller->GetKeyCount() == 0 && animation.DropController(controller))
            continue;
        isFilled = true;
        ++i;
    }
    return isFilled;
}

void GeExportContext::DropEmptyAnimations()
{
    JxArray<QXObject*> dropped;
    for (QXObjectAnimation* animation : objectAnimationList) {
        if (!KeepFilledControllers(*animation))
            dropped.PushBack(animation);
    }
    // When every object animation goes, currentAnimation goes with them. An empty list passes too,
    // as 0 equals 0.
    if (currentAnimation && dropped.Count() == objectAnimationList.Count())
        dropped.PushBack(currentAnimation);
    DeleteObjects(dropped);
}

static void ApplyLightSettings(RQXLight& light, const GeEnvironment& environment)
{
    const JxColor& tint = environment.lightTint;
    const JxColor colour = light.GetLightColour();
    // Multiplies each component: a red of 0.5 under a tint of 0.5 becomes 0.25. A second run on
    // the same light would tint it again.
    light.SetLightColour({colour.r * tint.r, colour.g * tint.g, colour.b * tint.b, colour.a * tint.a});
    light.SetPower(light.GetPower() * environment.lightLevel);
}

void GeExportContext::ApplyLevelSettings(QXObjectIdList& list)
{
    QXLevel* level = engineContext->GetCurrentLevel();
    QXScene* scene = level ? level->GetLevelScene() : nullptr;
    if (!scene)
        return;

    // The engine context uses its own list again while objects join the scene.
    const JxArray<QXObject*> objects = engineContext->ListObjectsOfClass(QXClassIds::SceneObject, true);
    scene->BatchAdditions(true);
    for (QXObject* object : objects) {
        // The scene may itself be among the listed objects and mustn't be put into itself.
        if (object != scene)
            scene->InsertObject(static_cast<QXSceneObject*>(object), false);
        if (auto* light = QXCastObject<RQXLight>(object, QXClassIds::Light))
            ApplyLightSettings(*light, environment);
    }
    scene->BatchAdditions(false);

    scene->SetAmbientLightColor(JxColorToArgb(environment.ambientColor));
    scene->SetBackgroundColor(JxColorToArgb(environment.backgroundColor));
    scene->SetBackgroundTexture(environment.backgroundTexture);
    scene->SetFogColor(JxColorToArgb(environment.fogColor));
    scene->SetFogMode(environment.fogMode);
    scene->SetFogStart(environment.fogStart);
    scene->SetFogEnd(environment.fogEnd);
    scene->SetFogDensity(environment.fogDensity);
    scene->SetStartingCamera(environment.startingCamera);

    engineContext->SetInterfaceMode(1, nullptr, 0);
    list.AppendObject(level);
}
