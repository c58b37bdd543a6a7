#pragma once

#include "Sources/QXTypes.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/pictures/JxColor.h"

#include <map>
#include <memory>
#include <unordered_map>
#include <vector>

class GeLog;
class GeMeshDesc;
class QXAnimation;
class QXMaterial;
class QXMesh;
class QXObjectAnimation;
class QXParameter;
class QXTexture;
class RQX3dEntity;
class RQXBodyPart;
class RQXCamera;
class RQXCharacter;
class RQXCurve;
class RQXCurvePoint;
class RQXLight;
class RQXPatchMesh;
enum class QXFogMode : std::uint32_t;
struct GeMaterialDesc;
struct GeTextureLayers;

/// Stands for the thing of the host that an engine object was made for: its address as a rule, or any other
/// number that is unique among its kind. 0 stands for nothing.
using GeSourceKey = std::uintptr_t;

inline GeSourceKey GeKeyOf(const void* thing)
{
    return reinterpret_cast<GeSourceKey>(thing);
}

/// What a level looks like, beside its objects.
struct GeEnvironment
{
    JxColor ambientColor{0.0f, 0.0f, 0.0f, 1.0f};
    JxColor backgroundColor{128.0f, 128.0f, 128.0f, 1.0f}; ///< shown as white: colours end at 1
    QXTexture* backgroundTexture = nullptr;
    JxColor fogColor{0.0f, 0.0f, 0.0f, 1.0f};
    QXFogMode fogMode{}; ///< none
    float fogDensity = 1.0f;
    float fogStart = 1.0f;
    float fogEnd = 100.0f;
    RQX3dEntity* startingCamera = nullptr;
    JxColor lightTint{1.0f, 1.0f, 1.0f, 1.0f}; ///< multiplies the colour of every light
    float lightLevel = 1.0f;                   ///< multiplies the power of every light
};

/// Builds the scene of one export: makes every engine object, finds it again by the thing of the host that it
/// stands for, and lists what is to be saved.
///
/// The objects belong to the engine context and outlive this one. Names may be null. An object made with the
/// key 0 is saved but can't be found; one made with a key in use takes the earlier one's place. What the
/// engine context can't make is null and isn't saved.
class GeExportContext
{
public:
    /// With a level, objects can be exported as one: it is made here and becomes the current level.
    GeExportContext(QXEngineContext* engineContext, bool withLevel);
    ~GeExportContext();
    GeExportContext(const GeExportContext&) = delete;
    GeExportContext& operator=(const GeExportContext&) = delete;

    QXEngineContext* GetEngineContext() const { return engineContext; }
    /// Null for none. The log is borrowed.
    void SetLog(GeLog* newLog) { log = newLog; }
    GeEnvironment& GetEnvironment() { return environment; }
    /// FillSaveList first gives every layered material a mesh of its own.
    void SetSplitByMultilayer(bool on) { splitByMultilayer = on; }

    // Making objects

    /// An empty mesh when the description is null or has built no vertices. A copy of the description can be
    /// kept for FindMeshDesc.
    QXMesh* CreateMesh(const GeMeshDesc* description, const char* name, GeSourceKey key,
                       bool keepDescription);
    RQXPatchMesh* CreatePatchMesh(const char* name, GeSourceKey key);
    RQX3dEntity* CreateEntity(const char* name, GeSourceKey key);
    RQX3dEntity* Create3dObject(const char* name, GeSourceKey key);
    RQX3dEntity* CreatePlace(const char* name, GeSourceKey key);
    /// Belongs to the current character, now or as soon as there is one.
    RQX3dEntity* CreateBodyPart(const char* name, GeSourceKey key);
    QXGroup* CreateGroup(const char* name, GeSourceKey key);
    /// With those that show the pieces of its mesh once that was cut.
    void AddToGroup(QXGroup& group, RQX3dEntity& entity) const;
    RQXCurve* CreateCurve(const char* name, GeSourceKey key);
    RQXCurvePoint* CreateCurvePoint(RQXCurve* curve, const char* name, GeSourceKey key);
    /// The kind is 1 for point lights, 2 for spots and 3 for directional ones. With a target, a targeted
    /// light aims at a new entity named after it.
    RQXLight* CreateLight(bool targeted, int kind, const char* name, GeSourceKey key, bool withTarget = true);
    RQXCamera* CreateCamera(bool targeted, const char* name, GeSourceKey key, bool withTarget = true);

    /// Belongs to the current animation, now or as soon as there is one.
    QXObjectAnimation* CreateObjectAnimation(RQX3dEntity* entity, const char* name, GeSourceKey key);
    /// The same for an object animation that exists.
    void AddObjectAnimation(QXObjectAnimation* animation, GeSourceKey key);
    /// The animation that gathers all object animations. The current character gets it.
    QXAnimation* CreateAnimation(const char* name);
    /// The character that gathers all body parts. It gets the current animation.
    RQXCharacter* CreateCharacter(const char* name);
    /// The same for a character that exists; null leaves those made later without one.
    void SetCurrentCharacter(RQXCharacter* character);
    QXAnimation* GetCurrentAnimation() const { return currentAnimation; }
    RQXCharacter* GetCurrentCharacter() const { return currentCharacter; }

    QXMaterial* CreateMaterial(const GeMaterialDesc* description, const char* name, GeSourceKey key);
    /// One texture for each image file, named after it unless a name is given. Without a path it is the first
    /// texture of that name, null when there is none.
    QXTexture* GetOrCreateTexture(const char* filePath, const char* name, GeSourceKey key);
    /// A texture of its own with the same pictures.
    QXTexture* CopyTexture(QXTexture& texture);

    // Values for effects and attributes. They are saved with what uses them.

    /// Holds the object, or none, with the type of the object's class or else of the given one.
    QXParameter* CreateObjectParameter(const QXObject* object, QXClassId classId);
    QXParameter* CreateFloatParameter(float value);
    QXParameter* CreateStringParameter(const char* text);

    /// Sets the attribute from a text. An attribute that the engine doesn't know is declared first, for 3D
    /// entities, with that type and category; false when there is no such type or the object can't have it.
    bool SetObjectAttribute(QXBeObject* object, const char* attributeName, const char* valueText,
                            const char* parameterTypeName, const char* categoryName);

    // Finding them again; null when there is none

    RQX3dEntity* FindEntity(GeSourceKey key) const { return Find(entities, key); }
    RQX3dEntity* FindLight(GeSourceKey key) const { return Find(lights, key); }
    RQX3dEntity* FindCamera(GeSourceKey key) const { return Find(cameras, key); }
    QXMaterial* FindMaterial(GeSourceKey key) const { return Find(materials, key); }
    /// The kept description of the mesh that was made for the key, or of the mesh at that address.
    GeMeshDesc* FindMeshDesc(GeSourceKey key) const { return Find(meshDescs, key); }

    /// Destroys an object made here and forgets it. Null does nothing.
    void DeleteObject(QXObject* object);
    /// The same for many at once.
    void DeleteObjects(const JxArray<QXObject*>& objects);

    /// Adds what is to be saved: the animation alone or every object, and the level that holds them. Drops
    /// animations without keys first. False for a null list.
    bool FillSaveList(QXObjectIdList* list, bool animationOnly, bool level);

    // Passes over the finished scene. They answer how much they changed; -1 when they couldn't run.

    /// Turns all lengths into another unit.
    int RescaleScene(float factor);
    /// Mode 0 takes the nearest power, 1 the lower and 2 the higher one. Square makes both sides equal.
    int ResizeTexturesToPowerOfTwo(int mode, bool square);
    // Of objects that are the same one stays, in the place of all others. Animations stay and share their
    // keys.
    int ShareIdenticalTextures();
    int ShareIdenticalMaterials();
    int ShareIdenticalMeshes();
    int ShareIdenticalAnimations();
    /// Makes meshes whose names hold the suffix and a number the lower levels of detail of others.
    int FindNamedLODGlobal(const char* suffix, int digitCount);
    int ReadChannelSettings(const char* filePath);
    int RemoveSingleKeyControllers(QXAnimation* animation);
    /// The threshold is a length in the world, in the unit before RescaleScene; turns and scales may change
    /// less.
    int ReduceKeys(QXAnimation* animation, float threshold);
    int ReduceBlendShapeKeys(QXAnimation* animation, float threshold);
    int SplitMeshesByMultilayerMaterial();

    // Whether one object may stand in for the other. The reason why not is one line for the log; it may be
    // null.

    static bool TexturesEqual(QXTexture& first, QXTexture& second, JxString* reason);
    static bool MaterialsEqual(const QXMaterial& first, const QXMaterial& second, JxString* reason);
    static bool MeshesEqual(QXMesh& first, QXMesh& second, JxString* reason);

private:
    struct KeyTraits : JxKeyTraits<GeSourceKey>
    {
        /// Spreads addresses, which lie at regular distances, and small numbers alike.
        static std::uint32_t Hash(GeSourceKey key)
        {
            return static_cast<std::uint32_t>(std::uint64_t{key} * 0x9E3779B97F4A7C15 >> 32);
        }
    };
    /// In the order in which the keys came.
    template <class T>
    using KeyMap = JxHashMap<GeSourceKey, T*, KeyTraits>;

    template <class T>
    static T* Find(const KeyMap<T>& map, GeSourceKey key)
    {
        T* const* const value = map.FindValue(key);
        return value ? *value : nullptr;
    }

    template <class T>
    T* Make(QXClassId classId, const char* name);
    /// Belongs to no character yet.
    RQXBodyPart* MakeBodyPart(const char* name, GeSourceKey key);
    /// The object, unless null, is going to be saved and can be found.
    template <class T>
    T* List(KeyMap<T>& map, GeSourceKey key, T* object);
    /// For a light or camera of that name; the kind stands for a missing name.
    RQX3dEntity* CreateTarget(const char* name, const char* kind);
    QXParameter* CreateParameter(const QXGuid& type, const void* value, int size);

    QXTexture* FindTextureByName(JxStringRef name) const;

    /// Drops objects that are going to be destroyed from all lists and maps.
    void Forget(JxArray<QXObject*> objects);

    void DropEmptyAnimations();
    void ApplyLevelSettings(QXObjectIdList& list);

    /// An object and the equal one that takes its place.
    struct Duplicate
    {
        QXObject* object;
        QXObject* kept;
    };
    int DeleteDuplicates(const std::vector<Duplicate>& duplicates);
    /// Its own one, or that of an object whose place it has taken.
    bool HasName(const QXObject& object, JxStringRef name) const;

    /// Joins levels of detail.
    class FormJoiner;

    /// Cuts meshes by their layered materials.
    class LayerSplitter;

    QXEngineContext* engineContext;
    GeLog* log = nullptr;
    GeEnvironment environment;
    bool splitByMultilayer = false;
    float lengthUnit = 1.0f; ///< what RescaleScene has made of a length of 1

    // Whatever holds objects is cleaned in Forget.

    // By source key.
    KeyMap<RQX3dEntity> entities;
    KeyMap<RQX3dEntity> lights;
    KeyMap<RQX3dEntity> cameras;
    KeyMap<QXMesh> meshes;
    KeyMap<QXMaterial> materials;
    KeyMap<QXTexture> textures;
    KeyMap<QXGroup> groups;
    KeyMap<QXObjectAnimation> objectAnimationMap;
    KeyMap<GeMeshDesc> meshDescs; ///< also by the mesh's address

    JxHashMap<JxString, QXTexture*> texturesByPath;
    JxArray<std::unique_ptr<GeMeshDesc>> keptMeshDescs;

    /// Of the objects in whose place one was kept.
    std::unordered_multimap<const QXObject*, JxString> formerNames;
    /// Those that show further pieces of an entity's mesh.
    std::multimap<const QXObject*, RQX3dEntity*> splitEntities;
    JxArray<QXObject*> saveList; ///< in the order of creation
    JxArray<QXObjectAnimation*> objectAnimationList;
    JxArray<RQXBodyPart*> bodyParts;
    QXAnimation* currentAnimation = nullptr;
    RQXCharacter* currentCharacter = nullptr;
};
