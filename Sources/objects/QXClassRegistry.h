#pragma once

#include "Sources/QXTypes.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxBitSet.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

/// How objects of a class are created when their name is taken, or copied.
struct QXClassFlags
{
    enum : std::uint32_t
    {
        NeverReuse = 1,
        AlwaysReuse = 4,
    };
};

/// The functions through which the engine knows a class. Any of them may be null.
struct QXClassCallbacks
{
    /// Sets the class's parameter type, flags, dependency defaults and notifications; run by every hierarchy
    /// build.
    void (*registerClass)() = nullptr;
    /// Makes an object; the context may be null, the object then lives on the general heap.
    QXObject* (*create)(QXEngineContext* context) = nullptr;
    /// Destroys an object made by create with the same context.
    void (*release)(QXEngineContext* context, QXObject* object) = nullptr;
    const char* (*typeName)() = nullptr;
    /// Name of one dependency option in a walk mode, or null.
    const char* (*dependencyOptionName)(int option, QXDependencyMode mode) = nullptr;
    int (*dependencyOptionCount)(QXDependencyMode mode) = nullptr;
};

/// Everything the engine knows of one class. The record of an id that nobody registered stays empty.
struct QXClassRecord
{
    bool buildMark = false;
    JxString name;
    QXClassId parent = 0; ///< 0 for a root class
    QXClassCallbacks callbacks;
    std::uint32_t flags = 0;
    std::uint32_t copyDefault = 0;
    std::uint32_t deleteDefault = 0;
    std::uint32_t replaceDefault = 0;
    std::uint32_t saveDefault = 0;
    QXGuid parameterGuid{};
    int depth = 0;
    JxBitSet ancestors;   ///< the class itself and all above it
    JxBitSet descendants; ///< the class itself and all below it
    JxBitSet ownNotifications;
    JxBitSet notifications;                ///< classes whose deletion this class hears about
    std::uint32_t notificationKinds = ~0u; ///< bit 0: before a deletion, bit 1: after it
};

/// The dependency options of every class in one walk mode.
struct QXDependencyOptions
{
    enum ModeWord : std::uint32_t
    {
        UseMasks = 0,
        NoOptions = 1,
        AllOptions = 2,
    };

    JxArray<std::uint32_t> masks; ///< one option mask per class id
    std::uint32_t modeWord = NoOptions;
};

void QXRegisterClass(const char* name, QXClassId id, QXClassId parent, const QXClassCallbacks& callbacks);

/// A free class id above the fixed ones, and room for it wherever objects are kept by class.
QXClassId QXAllocateClassId();

/// Works out ancestors, descendants, defaults and notifications. Call it after a batch of registrations.
void QXBuildClassHierarchy();

/// Forgets all classes; part of the engine's shut-down.
void QXClearClassTable();

/// True also for a class and itself; false for ids beyond the table.
bool QXClassDerivesFrom(QXClassId derived, QXClassId base);

/// False for a null object.
bool QXObjectDerivesFrom(const QXObject* object, QXClassId base);
bool QXIsSceneOrLevel(const QXObject* object);

/// Number of class ids that structures with one entry per class reserve.
QXClassId QXGetClassIdCount();

/// Number of records in the class table.
int QXGetClassCount();
QXClassRecord& QXGetClassRecord(QXClassId id);

/// The parameter type that stands for objects of the class; (0, 0) beyond the table.
QXGuid QXGetClassParameterGuid(QXClassId id);
void QXSetClassParameterGuid(QXClassId id, const QXGuid& guid);
void QXSetClassFlags(QXClassId id, std::uint32_t flags);
void QXSetClassDependencyDefault(QXClassId id, std::uint32_t mask, QXDependencyMode mode);

/// The listener hears about deletions of objects of the other class and all classes below it. Only inside a
/// register callback.
void QXAddClassNotification(QXClassId listener, QXClassId deleted);

/// The defaults of a walk mode, shared by the whole process; null for an unknown mode.
QXDependencyOptions* QXGetDependencyOptions(QXDependencyMode mode);
QXDependencyOptions QXCopyDependencyOptions(QXDependencyMode mode);
