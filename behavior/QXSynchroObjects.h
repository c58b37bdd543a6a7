#pragma once

#include "Sources/objects/QXObject.h"
#include "Sources/objects/QXObjectIdList.h"

// Small objects through which behaviours work together. Creating one under a name that is taken answers the
// object of that name, so behaviours meet by name. What the data mean is agreed among the behaviours.

/// A count and two lists of behavioural objects.
class QXSynchroObject final : public QXObject
{
public:
    explicit QXSynchroObject(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropMissingReferences() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;

    std::int32_t count = 0;
    // Looking an object up moves the iterator of its list.
    mutable QXObjectIdList firstList;
    mutable QXObjectIdList secondList;
};

/// Which object is inside a critical section.
class QXCriticalSectionObject final : public QXObject
{
public:
    explicit QXCriticalSectionObject(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropMissingReferences() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;

    QXObjectId holder = 0; ///< 0 while it is free
};

/// One word.
class QXStateObject final : public QXObject
{
public:
    explicit QXStateObject(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    int MemorySize() const override;

    std::int32_t state = 0;
};
