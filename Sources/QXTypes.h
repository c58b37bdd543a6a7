#pragma once

#include <cstdint>

class QXBaseManager;
class QXBeObject;
class QXBehavior;
class QXChunk;
class QXDependencyContext;
class QXEngineContext;
class QXGroup;
class QXLevel;
class QXObject;
class QXObjectIdList;
class QXParameter;
class QXRasterizerContext;
class QXRenderContext;
class QXScene;
class QXSceneFile;
class QXSceneObject;
struct QXDependencyOptions;
struct QXGuid;

/// Index of an engine object in its context's object table; 0 means no object.
using QXObjectId = std::uint32_t;

/// Index of a class in the class table; 0 is never a class.
using QXClassId = std::uint32_t;

/// Answer of an engine operation: 0 for success, negative for a failure (names in QXResult.h).
using QXResult = std::int32_t;

/// Why objects are walked; chooses the dependency options that apply.
enum class QXDependencyMode : std::uint32_t
{
    None = 0,
    Copy = 1,
    Delete = 2,
    Replace = 3,
    Save = 4,
    CopyDefaults = 5, ///< answered with the defaults of Copy
};

/// Options word of QXEngineContext::CreateObject. The low four bits are the rule for a name that is taken.
struct QXCreationOptions
{
    enum : std::uint32_t
    {
        AlwaysCreate = 0,
        ReuseAndMark = 1, ///< return the object of that name, marked with QXObjectFlags::ReusedByCreation
        MakeUnique = 2,
        Reuse = 3,
        RuleMask = 0x0F,
        Dynamic = 0x10,
        ActivateCopies = 0x20, ///< copies only: behavioural copies become active in the scenes they join
        TakeOverName = 0x40, ///< the name comes from QXDuplicateString and belongs to the object from now on
    };
};

/// What QXEngineContext::CreateObject did.
enum class QXCreationResult : std::int32_t
{
    Created = 0,
    ReusedAndMarked = 1,
    CreatedWithUniqueName = 2,
    Reused = 3,
};

/// Options word of the destroy operations.
struct QXDeletionFlags
{
    enum : std::uint32_t
    {
        ReuseIds = 1,
        Silent = 2, ///< no notification and no event
    };
};

/// Class ids that never change. Classes registered later are numbered from FirstFree upward.
struct QXClassIds
{
    enum : QXClassId
    {
        Object = 1,
        ParameterIn = 2,
        ParameterOut = 3,
        ParameterOperation = 4,
        StateObject = 5,
        BehaviorLink = 6,
        Behavior = 8,
        BehaviorIO = 9,
        Scene = 10,
        SceneObject = 11,
        RenderContext = 12,
        KinematicChain = 13,
        ObjectAnimation = 15,
        Animation = 16,
        KeyedAnimation = 18,
        BeObject = 19,
        SynchroObject = 20,
        Level = 21,
        Place = 22,
        Group = 23,
        Sound = 24,
        WaveSound = 25,
        MidiSound = 26,
        Entity2d = 27,
        Sprite = 28,
        SpriteText = 29,
        Material = 30,
        Texture = 31,
        Mesh = 32,
        Entity3d = 33,
        Camera = 34,
        TargetCamera = 35,
        CurvePoint = 36,
        Sprite3d = 37,
        Light = 38,
        TargetLight = 39,
        Character = 40,
        Object3d = 41,
        BodyPart = 42,
        Curve = 43,
        ParameterLocal = 45,
        Parameter = 46,
        RenderObject = 47,
        InterfaceObjectManager = 48,
        CriticalSectionObject = 49,
        Grid = 50,
        Layer = 51,
        DataArray = 52,
        PatchMesh = 53,
        ParameterVariable = 55,
        PointCloud = 56,
        FirstFree = 58,
    };
};
