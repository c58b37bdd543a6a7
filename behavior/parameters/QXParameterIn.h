#pragma once

#include "Sources/objects/QXObject.h"
#include "mathlib/containers/QXGuid.h"

struct QXParameterTypeRecord;

/// An input of a behaviour or an operation. Holds no value of its own: it reads its source, a parameter or
/// another parameter-in whose source it shares.
class QXParameterIn final : public QXObject
{
public:
    explicit QXParameterIn(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void BeforeDestroy() override;
    void DropPendingDeletions() override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    QXObject* GetOwner() const;
    void SetOwner(const QXObject* object);
    /// A parameter, or the parameter-in whose source is shared.
    QXObject* GetSource() const;
    const QXParameterTypeRecord* GetType() const { return type; }
    int GetTypeIndex() const;
    QXGuid GetTypeGuid() const;

    /// With updateSource, the shared inputs and the local parameter of the parent graphs change along.
    void ChangeType(int typeIndex, bool updateSource = false, const char* newName = nullptr);
    void ChangeTypeByGuid(const QXGuid& guid, bool updateSource = false, const char* newName = nullptr);

    /// The parameter that supplies the value in the end; null when there is none.
    QXParameter* FindValueSource() const;
    /// Copies at most the size of the input's own type when that has one.
    QXResult ReadValue(void* out) const;
    void* ReadValueAddress() const;

private:
    QXParameterIn* GetSharedInput() const;
    void LoadSource(QXObject* object, bool shared);

    QXObjectId owner = 0;
    QXObjectId source = 0;
    const QXParameterTypeRecord* type = nullptr;
};
