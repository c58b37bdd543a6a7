/*
 * Makes engine objects for an export and keeps the books on them. Most creators run Make, which
 * asks the engine context and logs a failure, and then List, which enters the object in saveList
 * and, under its source key, in a map. Body parts and object animations are also remembered in
 * lists, so that a character or animation made later can collect them, while one that is already
 * current gets them at once. Deletion runs through Forget, which must clear these lists, maps and
 * pointers before the engine destroys the objects.
 */
#include "export/GeExportContext.h"

#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXLevel.h"
#include "entities/RQX3dEntity.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"
#include "entities/characters/RQXBodyPart.h"
#include "entities/characters/RQXCharacter.h"
#include "entities/curves/RQXCurve.h"
#include "entities/curves/RQXCurvePoint.h"
#include "export/GeLog.h"
#include "export/GeMaterialDesc.h"
#include "export/GeMeshDesc.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "mathlib/files/QXPathSplitter.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>

GeExportContext::GeExportContext(QXEngineContext* engineContext, bool withLevel)
    : engineContext(engineContext)
{
    if (!withLevel)
        return;
    // The level isn't entered in saveList here, unlike the objects that go through List.
    auto* level = static_cast<QXLevel*>(engineContext->CreateObject(QXClassIds::Level, "Level"));
    level->CreateLevelScene();
    engineContext->SetCurrentLevel(level);
}

// Defined here because the header only declares GeMeshDesc, and destroying the kept descriptions
// needs the whole class.
GeExportContext::~GeExportContext() = default;

// The cast isn't checked at run time: the class id must belong to T or to a class derived from it.
// Null is passed on, so callers test the result before they use it.
template <class T>
T* GeExportContext::Make(QXClassId classId, const char* name)
{
    QXObject* object = engineContext->CreateObject(classId, name);
    if (!object && log)
        log->Printf("Can't make %s: %s\n", QXGetClassRecord(classId).name.CStr(), name ? name : "");
    return static_cast<T*>(object);
}

// Null passes straight through, which lets callers hand over the result of Make untested. When a
// key is used twice, the map finds the later object, but the earlier one stays in saveList and is
// still saved.
template <class T>
T* GeExportContext::List(KeyMap<T>& map, GeSourceKey key, T* object)
{
    if (!object)
        return nullptr;
    saveList.PushBack(object);
    if (key != 0)
        map.Insert(key, object);
    return object;
}

RQX3dEntity* GeExportContext::CreateEntity(const char* name, GeSourceKey key)
{
    auto* entity = Make<RQX3dEntity>(QXClassIds::Entity3d, name);
    // Helpers have no shape, just like entities that were targets.
    if (entity)
        entity->SetEntityFlags(QX3dEntityFlags::ReleasedAsTarget);
    return List(entities, key, entity);
}

RQX3dEntity* GeExportContext::Create3dObject(const char* name, GeSourceKey key)
{
    return List(entities, key, Make<RQX3dEntity>(QXClassIds::Object3d, name));
}

RQX3dEntity* GeExportContext::CreatePlace(const char* name, GeSourceKey key)
{
    return List(entities, key, Make<RQX3dEntity>(QXClassIds::Place, name));
}

RQXBodyPart* GeExportContext::MakeBodyPart(const char* name, GeSourceKey key)
{
    auto* part = Make<RQXBodyPart>(QXClassIds::BodyPart, name);
    // T is named because the map holds RQX3dEntity and the pointer is a RQXBodyPart, from which
    // the compiler would deduce two different types.
    if (!List<RQX3dEntity>(entities, key, part))
        return nullptr;
    bodyParts.PushBack(part);
    return part;
}

// Without a current character the part just waits in bodyParts until SetCurrentCharacter hands
// over the whole list. Parts that got a character at once are in that list too, so a character set
// later is given them as well.
RQX3dEntity* GeExportContext::CreateBodyPart(const char* name, GeSourceKey key)
{
    RQXBodyPart* part = MakeBodyPart(name, key);
    if (part && currentCharacter)
        currentCharacter->AddPart(part);
    return part;
}

QXGroup* GeExportContext::CreateGroup(const char* name, GeSourceKey key)
{
    return List(groups, key, Make<QXGroup>(QXClassIds::Group, name));
}

// splitEntities holds one entry for each further piece, under the entity it was cut from. An
// entity with two such pieces therefore puts three objects into the group; one that was never cut
// has an empty range and adds only itself.
void GeExportContext::AddToGroup(QXGroup& group, RQX3dEntity& entity) const
{
    group.AddObject(&entity);
    const auto [first, last] = splitEntities.equal_range(&entity);
    for (auto piece = first; piece != last; ++piece)
        group.AddObject(piece->second);
}

RQXCurve* GeExportContext::CreateCurve(const char* name, GeSourceKey key)
{
    auto* curve = Make<RQXCurve>(QXClassIds::Curve, name);
    List<RQX3dEntity>(entities, key, curve);
    return curve;
}

RQXCurvePoint* GeExportContext::CreateCurvePoint(RQXCurve* curve, const char* name, GeSourceKey key)
{
    auto* point = Make<RQXCurvePoint>(QXClassIds::CurvePoint, name);
    // Without a curve the point is still listed and can be found by its key.
    if (curve)
        curve->AddPoint(point);
    List<RQX3dEntity>(entities, key, point);
    return point;
}

QXMesh* GeExportContext::CreateMesh(const GeMeshDesc* description, const char* name, GeSourceKey key,
                                    bool keepDescription)
{
    auto* mesh = Make<QXMesh>(QXClassIds::Mesh, name);
    if (mesh && description) {
        description->FillMesh(*mesh);
        if (keepDescription) {
            // Each copy has its own allocation, so the bare pointers in meshDescs stay valid when
            // the array grows and moves its elements.
            keptMeshDescs.PushBack(std::make_unique<GeMeshDesc>(*description));
            // Entered under the mesh's address and, if there is one, under the source key, so that
            // FindMeshDesc works from either side.
            meshDescs.Insert(GeKeyOf(mesh), keptMeshDescs.Back().get());
            if (key != 0)
                meshDescs.Insert(key, keptMeshDescs.Back().get());
        }
    }
    return List(meshes, key, mesh);
}

RQXPatchMesh* GeExportContext::CreatePatchMesh(const char* name, GeSourceKey key)
{
    auto* mesh = Make<RQXPatchMesh>(QXClassIds::PatchMesh, name);
    List<QXMesh>(meshes, key, mesh);
    return mesh;
}

// Lights and cameras

RQX3dEntity* GeExportContext::CreateTarget(const char* name, const char* kind)
{
    // The name "Lamp" gives "Lamp_Target"; a light without a name gives "Light_Target".
    JxString targetName(name ? name : kind);
    targetName.AppendText("_Target");
    auto* target = Make<RQX3dEntity>(QXClassIds::Entity3d, targetName.CStr());
    // Goes into saveList without a key, so a target is saved but none of the Find methods returns
    // it.
    if (target)
        saveList.PushBack(target);
    return target;
}

RQXLight* GeExportContext::CreateLight(bool targeted, int kind, const char* name, GeSourceKey key,
                                       bool withTarget)
{
    auto* light = Make<RQXLight>(targeted ? QXClassIds::TargetLight : QXClassIds::Light, name);
    if (!light)
        return nullptr;
    // With withTarget off, a targeted light leaves here without an aim, and setting one is up to
    // the caller.
    if (targeted && withTarget)
        light->SetAimTarget(CreateTarget(name, "Light"));
    light->SetLightKind(kind);
    // Lights have a map of their own: FindEntity doesn't see them, and the same key may stand for
    // an entity as well.
    List<RQX3dEntity>(lights, key, light);
    return light;
}

RQXCamera* GeExportContext::CreateCamera(bool targeted, const char* name, GeSourceKey key, bool withTarget)
{
    auto* camera = Make<RQXCamera>(targeted ? QXClassIds::TargetCamera : QXClassIds::Camera, name);
    if (!camera)
        return nullptr;
    if (targeted && withTarget)
        camera->SetAimTarget(CreateTarget(name, "Camera"));
    List<RQX3dEntity>(cameras, key, camera);
    return camera;
}

// Animations

QXObjectAnimation* GeExportContext::CreateObjectAnimation(RQX3dEntity* entity, const char* name,
                                                          GeSourceKey key)
{
    auto* animation = Make<QXObjectAnimation>(QXClassIds::ObjectAnimation, name);
    if (animation)
        animation->SetEntity(entity);
    // Null is fine here, since List stops it before anything is attached.
    AddObjectAnimation(animation, key);
    return animation;
}

void GeExportContext::AddObjectAnimation(QXObjectAnimation* animation, GeSourceKey key)
{
    if (!List(objectAnimationMap, key, animation))
        return;
    // Remembered even when there is a current animation, because CreateAnimation attaches the
    // whole list to each new one.
    objectAnimationList.PushBack(animation);
    if (currentAnimation)
        currentAnimation->AttachObjectAnimation(animation);
}

QXAnimation* GeExportContext::CreateAnimation(const char* name)
{
    // Replaces the current animation even on failure: it is null then, and object animations made
    // afterwards only wait in the list.
    currentAnimation = Make<QXAnimation>(QXClassIds::KeyedAnimation, name);
    if (!currentAnimation)
        return nullptr;
    for (QXObjectAnimation* animation : objectAnimationList)
        currentAnimation->AttachObjectAnimation(animation);
    if (currentCharacter)
        currentCharacter->AddCharacterAnimation(currentAnimation);
    saveList.PushBack(currentAnimation);
    return currentAnimation;
}

RQXCharacter* GeExportContext::CreateCharacter(const char* name)
{
    auto* character = Make<RQXCharacter>(QXClassIds::Character, name);
    if (!character)
        return nullptr;
    // Hands the new character the body parts and the animation made so far.
    SetCurrentCharacter(character);
    saveList.PushBack(character);
    return character;
}

/// Skins and hats often stand beside the bones. Those that carry most of the body are the ones that walk.
static RQXBodyPart* FindWalkingPart(const RQXCharacter& character)
{
    RQXBodyPart* found = character.GetRootPart();
    // Counts the body parts from the given entity downwards, itself included. A null top gives 0,
    // so a character without a root part takes the first part that stands directly below it.
    const auto countBelow = [](const RQX3dEntity* top) {
        int count = 0;
        for (const RQX3dEntity* entity = top; entity; entity = top->NextInHierarchy(entity))
            count += entity->ClassId() == QXClassIds::BodyPart ? 1 : 0; // not what cameras look at
        return count;
    };
    // The present root is the one to beat, and only a higher count does so. If a skin is the root
    // with a count of 1 and a pelvis beside it has 20, the pelvis wins; on a tie the earlier
    // choice stays.
    int most = countBelow(found);
    for (int i = 0; i < character.PartCount(); ++i) {
        RQXBodyPart* part = character.PartAt(i);
        // Only parts directly below the character compete. The others get 0, which is never more
        // than the highest count.
        const int count = part->GetParentEntity() == &character ? countBelow(part) : 0;
        if (count > most) {
            most = count;
            found = part;
        }
    }
    return found;
}

void GeExportContext::SetCurrentCharacter(RQXCharacter* character)
{
    currentCharacter = character;
    if (!character)
        return;
    // The parts must be added before the root is chosen, because FindWalkingPart goes through the
    // parts that the character has by then.
    character->AddParts(bodyParts);
    character->SetRootPart(FindWalkingPart(*character));
    if (currentAnimation)
        character->AddCharacterAnimation(currentAnimation);
}

// Materials

QXMaterial* GeExportContext::CreateMaterial(const GeMaterialDesc* description, const char* name,
                                            GeSourceKey key)
{
    auto* material = Make<QXMaterial>(QXClassIds::Material, name);
    // Filling gets this context too. Whatever it lists here stands before the material in
    // saveList.
    if (material && description)
        description->FillMaterial(*material, *this);
    return List(materials, key, material);
}

QXTexture* GeExportContext::GetOrCreateTexture(const char* filePath, const char* name, GeSourceKey key)
{
    const JxStringRef path(filePath);
    if (path.IsEmpty())
        return FindTextureByName(name);
    // A known path returns its texture at once; the name and key of this call are then ignored,
    // and the key isn't entered in the map.
    if (QXTexture* const* known = texturesByPath.FindValue(path))
        return *known;
    auto* texture = Make<QXTexture>(QXClassIds::Texture, name ? name : QXPathSplitter(filePath).NamePart());
    if (!texture)
        return nullptr;
    // The application may find the image that isn't here.
    if (!texture->LoadImage(filePath) && texture->SlotCount() == 0)
        texture->SetSlotFileName(0, filePath);
    // Entered even if the image couldn't be loaded, so the next call with this path gets the same
    // texture and doesn't try the file again.
    texturesByPath.Insert(path, texture);
    return List(textures, key, texture);
}

// The copy has no key and isn't entered by path. Searches by path or name go on finding the
// original.
QXTexture* GeExportContext::CopyTexture(QXTexture& texture)
{
    return List(textures, 0, static_cast<QXTexture*>(engineContext->CopyObject(&texture)));
}

// Looks only at textures that were made from a path. The name may be the texture's whole name or
// just the name part of it, and the first match in the map wins.
QXTexture* GeExportContext::FindTextureByName(JxStringRef name) const
{
    for (const auto& entry : texturesByPath) {
        const char* ownName = entry.value->GetName();
        if (name == ownName || name == QXPathSplitter(ownName).NamePart())
            return entry.value;
    }
    return nullptr;
}

// Parameters and attributes

QXParameter* GeExportContext::CreateParameter(const QXGuid& type, const void* value, int size)
{
    auto* parameter = static_cast<QXParameter*>(engineContext->CreateObject(QXClassIds::Parameter));
    // The type comes first, since it settles what the bytes stored next mean.
    parameter->ChangeTypeByGuid(type);
    parameter->StoreValue(value, size);
    return parameter;
}

QXParameter* GeExportContext::CreateObjectParameter(const QXObject* object, QXClassId classId)
{
    // The value is the object's id and not its address; 0 means no object. The given class counts
    // only in that case, otherwise the object's own class picks the type.
    const QXObjectId id = object ? object->GetId() : 0;
    return CreateParameter(QXGetClassParameterGuid(object ? object->ClassId() : classId), &id, sizeof id);
}

QXParameter* GeExportContext::CreateFloatParameter(float value)
{
    return CreateParameter(QXParameterTypes::Float, &value, sizeof value);
}

QXParameter* GeExportContext::CreateStringParameter(const char* text)
{
    const JxStringRef value(text);
    // One more than the length, for the closing zero: "abc" is stored as 4 bytes.
    return CreateParameter(QXParameterTypes::String, value.CStr(), value.Length() + 1);
}

bool GeExportContext::SetObjectAttribute(QXBeObject* object, const char* attributeName, const char* valueText,
                                         const char* parameterTypeName, const char* categoryName)
{
    QXAttributeManager* attributes = engineContext->GetAttributeManager();
    int type = attributes->GetAttributeTypeByName(attributeName);
    // A negative number means that the name is unknown. For a known attribute the given parameter
    // type and category are ignored, and it keeps those it was registered with.
    if (type < 0) {
        const QXParameterManager* parameters = engineContext->GetParameterManager();
        const int parameterType = parameters->FindTypeByName(parameterTypeName);
        if (parameterType < 0)
            return false;
        type = attributes->RegisterAttributeType(attributeName, parameters->GetTypeGuid(parameterType),
                                                 QXClassIds::Entity3d, QXAttributeFlags::SavedWhenUnused);
        attributes->SetAttributeCategory(type, categoryName);
    }
    // The object may have the attribute already, which isn't a failure.
    object->SetAttribute(type);
    // The parameter, and not the result of SetAttribute, decides about success. If it is missing,
    // a type registered above stays registered all the same.
    auto* parameter = static_cast<QXParameter*>(object->GetAttributeParameter(type));
    if (!parameter)
        return false;
    parameter->ParseValueText(valueText);
    return true;
}

// Deletion

void GeExportContext::DeleteObject(QXObject* object)
{
    JxArray<QXObject*> objects;
    if (object)
        objects.PushBack(object);
    DeleteObjects(objects);
}

// The ids are read while the objects still exist, and Forget runs before they are destroyed, so
// nothing here points to a dead object afterwards. The array may not hold null, as each entry is
// asked for its id.
void GeExportContext::DeleteObjects(const JxArray<QXObject*>& objects)
{
    Forget(objects);
    JxArray<QXObjectId> ids;
    for (const QXObject* object : objects)
        ids.PushBack(object->GetId());
    engineContext->DestroyObjects(ids.begin(), ids.Count());
}

// Takes a copy because it sorts the array, and the caller goes on using its own.
void GeExportContext::Forget(JxArray<QXObject*> objects)
{
    for (const QXObject* object : objects) {
        // These three are keyed by the object's address. A new object could get the same address
        // later and would otherwise inherit the old entries.
        meshDescs.Remove(GeKeyOf(object));
        formerNames.erase(object);
        splitEntities.erase(object);
    }
    // Needed by the binary search in isGone, which runs for every entry of every list and map
    // below.
    std::sort(objects.begin(), objects.end());
    const auto isGone = [&](QXObject* object) {
        return std::binary_search(objects.begin(), objects.end(), object);
    };
    const auto cleanList = [&](auto& list) {
        // remove_if moves the remaining objects forward in their old order, so saveList keeps the
        // order of creation. Resize then cuts off the rest.
        list.Resize(static_cast<int>(std::remove_if(list.begin(), list.end(), isGone) - list.begin()));
    };
    const auto cleanMap = [&](auto& map) {
        // The end is asked for anew each time because it moves with every removal. With A, B and
        // C, where A is gone, C moves to the front and is tested next, then B. The remaining
        // entries may thus change their order.
        for (auto* entry = map.begin(); entry != map.end();) {
            // The last entry takes the place of a removed one.
            if (isGone(entry->value))
                map.Remove(entry->key);
            else
                ++entry;
        }
    };
    const auto cleanPointer = [&](auto*& object) {
        if (isGone(object))
            object = nullptr;
    };
    // The loop above dropped the pieces of deleted entities; this drops pieces that are deleted
    // themselves while their entity stays.
    std::erase_if(splitEntities, [&](const auto& entry) { return isGone(entry.second); });
    cleanList(saveList);
    cleanList(objectAnimationList);
    cleanList(bodyParts);
    // meshDescs isn't among these maps, because its values are descriptions and not engine
    // objects.
    cleanMap(entities);
    cleanMap(lights);
    cleanMap(cameras);
    cleanMap(meshes);
    cleanMap(materials);
    cleanMap(textures);
    cleanMap(groups);
    cleanMap(objectAnimationMap);
    cleanMap(texturesByPath);
    // Once these are null, parts and object animations made later wait for a new character or
    // animation.
    cleanPointer(currentAnimation);
    cleanPointer(currentCharacter);
    cleanPointer(environment.backgroundTexture);
    cleanPointer(environment.startingCamera);
}
