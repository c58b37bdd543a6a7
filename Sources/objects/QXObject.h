#pragma once

#include "Sources/QXTypes.h"

#include <memory>

/// Bits of an object's flag word.
struct QXObjectFlags
{
    enum : std::uint32_t
    {
        WorkingObject = 0x1, ///< helper of an editor or of the engine: not picked
        InterfaceObject =
            0x2, ///< like WorkingObject; also counts as in the current scene, and no scene saves it
        IdReusable = 0x08,
        MarkedForDeletion = 0x10,
        NeverSaved = 0x20,
        Shown = 0x40,
        NameBorrowed = 0x80,
        DynamicOnly = 0x100,
        Dynamic = 0x108, ///< created at run time; always tested as a whole
        HiddenWithChildren = 0x200,
        UpToDate = 0x400,          ///< each class says what is up to date
        Mark = 0x800,              ///< temporary, for walks over objects
        SavedAsReference = 0x1000, ///< marked so in files; a parameter leaves out its value
        SurvivesClearAll = 0x2000,
        HasAppData = 0x4000,
        HasSceneEntryFlags = 0x8000,
        ReplacesLoaded = 0x10000, ///< the creation reused an existing object, which is loaded over
        KeepsSceneEntryFlags = 0x20000,
        ClassSpecific = 0x40000, ///< on a reused object: its class replaces the parts it owns
        ReusedByCreation = 0x50000,
        Grouped = 0x80000,
        ParameterBits = 0x0FC00000,
        OwnedByMessage = 0x08000000,
        BehaviorIOBits = 0xF0000000,
        VisibilityBits = Shown | HiddenWithChildren,
    };
};

/// Root of all engine objects. Made by QXEngineContext::CreateObject, ended by the context's destroy
/// operations; nobody else calls new or delete on one. Everyone but the context only borrows objects.
class QXObject
{
public:
    /// The name is copied. Without a context the object has id 0 and lives on its own.
    explicit QXObject(QXEngineContext* context, const char* name = nullptr);
    QXObject(const QXObject&) = delete;
    QXObject& operator=(const QXObject&) = delete;

    /// 1 shows the object, 2 hides it with its children, anything else hides it alone.
    virtual void SetVisibility(std::uint32_t mode);
    virtual bool IsHiddenByAncestor() const;
    virtual int GetHideSupport() const;
    virtual bool IsShown() const;
    virtual ~QXObject();
    virtual QXClassId ClassId() const;

    /// Adds the objects that this one can't do without to the file.
    virtual void PrepareSave(QXSceneFile* file, std::uint32_t flags);

    /// The object's state, with references to those that it points to. Without a file the chunk refers to
    /// other objects by id. Derived classes go on writing into what their base answers; the most derived one
    /// finishes the chunk.
    virtual std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags);
    /// What a reference leads to may be missing or of another class.
    virtual QXResult LoadState(QXChunk* chunk, QXSceneFile* file);
    virtual void AfterLoad();

    /// Called right before the object is destroyed, while all others still exist.
    virtual void BeforeDestroy();

    /// Objects of classes that asked for it drop their pointers to objects marked for deletion.
    virtual void DropPendingDeletions();

    /// The same after the deletion, for references by id.
    virtual void DropMissingReferences();

    /// Estimate in bytes, with the sizes that saved chunks reserve; not the size in this process.
    virtual int MemorySize() const;
    virtual bool ReferencesObject(const QXObject* object, QXClassId classId) const;

    /// 0 when the object was reached for the first time; -17 when it was before, -40 when the walk refuses
    /// it. An override passes the walk on to those that are copied or deleted along with the object.
    virtual QXResult CollectDependencies(QXDependencyContext& walk, bool nested);
    /// For a copy, once all others are copied: pointers and ids lead to the copies from here on.
    virtual QXResult RemapReferences(QXDependencyContext& walk);
    /// Takes over what the source has, its pointers included.
    virtual QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk);

    QXObjectId GetId() const { return id; }
    const char* GetName() const { return name; }
    QXEngineContext* GetContext() const { return context; }

    std::uint32_t GetObjectFlags() const { return flags; }
    void SetObjectFlags(std::uint32_t value) { flags = value; }
    void AddObjectFlags(std::uint32_t bits) { flags |= bits; }
    void RemoveObjectFlags(std::uint32_t bits) { flags &= ~bits; }
    bool HasObjectFlags(std::uint32_t bits) const { return (flags & bits) == bits; }
    bool IsDynamic() const { return HasObjectFlags(QXObjectFlags::Dynamic); }
    bool IsMarkedForDeletion() const { return HasObjectFlags(QXObjectFlags::MarkedForDeletion); }

    /// A borrowed text stays the caller's and must outlive the object; otherwise the name is copied.
    void SetName(const char* text, bool borrowed = false);

    /// Takes over a text made by QXDuplicateString.
    void TakeOverName(char* text);

    void SetAppData(void* data);
    void* GetAppData() const;

private:
    friend class QXObjectManager; // takes the id away from what is deleted

    QXObjectId id = 0;
    const char* name = nullptr;
    std::uint32_t flags = QXObjectFlags::Shown;
    QXEngineContext* context = nullptr;
};
