#pragma once

#include "Sources/QXTypes.h"
#include "Sources/objects/QXClassRegistry.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxBitSet.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/containers/JxString.h"

/// One walk over objects and what they depend on, for a copy, a deletion, a replacement or a save.
class QXDependencyContext
{
public:
    QXDependencyContext(QXEngineContext* context, QXDependencyMode mode, std::uint32_t createOptions = 0);

    QXEngineContext* GetContext() const { return context; }
    QXDependencyMode GetMode() const { return mode; }
    std::uint32_t GetCreateOptions() const { return createOptions; }
    const JxString& GetNameSuffix() const { return nameSuffix; }

    /// Option bits of a class: those in force, or the defaults of the mode.
    std::uint32_t GetClassOptions(QXClassId id) const;

    /// The options in force; null when the defaults of the mode apply. Pushed options stay the caller's.
    const QXDependencyOptions* GetOptions() const { return options; }
    void PushOptions(const QXDependencyOptions* pushed);
    void PopOptions();

    /// True when the object was not reached before.
    bool MarkObject(QXObjectId id);
    bool IsMarked(QXObjectId id) const;

    /// All objects reached, in the order in which they were, with their copies.
    const JxHashMap<QXObjectId, QXObjectId>& GetReached() const { return copies; }

    void AddObjects(const QXObjectId* ids, int count);
    const JxArray<QXObjectId>& GetObjects() const { return objects; }

    /// Replaces an id by that of the object's copy, if there is one, and answers it.
    QXObjectId RemapId(QXObjectId& id) const;

    /// The object's copy, or the object itself when it has none.
    QXObject* GetCopy(QXObject* object) const;

    /// Replaces the pointer by one to the object's copy, or by null when it has none.
    template <class T>
    void RemapToCopy(T*& object) const
    {
        QXObject* const copy = GetCopy(object);
        object = copy != object ? static_cast<T*>(copy) : nullptr;
    }

    /// Scripts among the copied objects.
    const JxArray<QXObjectId>& GetScripts() const { return scripts; }
    bool CopiesClass(QXClassId id) const;

    void Clear();
    /// Whether a clear-all has come since the walk began: it reaches nothing any more.
    bool IsOutdated() const;

    /// Copies the objects and all that goes along with them, and points the copies at each other.
    void Copy(const char* suffix);

    int GetDepth() const { return depth; }

private:
    friend class QXDependencyScope;
    friend class QXEngineContext;

    void CopyScenes();
    /// Callbacks may make it grow, or end it.
    int CountReached() const { return IsOutdated() ? 0 : copies.Count(); }
    void JoinLikeSource(QXScene* scene, QXLevel* level, const QXObject* source, QXObject* copy) const;

    QXEngineContext* context;
    const QXDependencyOptions* options = nullptr;
    JxHashMap<QXObjectId, QXObjectId> copies;
    JxArray<QXObjectId> objects;
    JxArray<const QXDependencyOptions*> optionsStack;
    JxArray<QXObjectId> scripts;
    QXDependencyMode mode;
    std::uint32_t createOptions;
    int depth = 0;
    int clearCount; ///< of the object manager when the walk began
    JxString nameSuffix;
    JxBitSet classes;
};

/// Counts how deep a walk stands inside dynamic objects. Every CollectDependencies holds one for its whole
/// body.
class QXDependencyScope
{
public:
    QXDependencyScope(QXDependencyContext& walk, const QXObject* object, bool nested);
    ~QXDependencyScope();
    QXDependencyScope(const QXDependencyScope&) = delete;
    QXDependencyScope& operator=(const QXDependencyScope&) = delete;

private:
    QXDependencyContext* counted = nullptr;
};
