#pragma once

#include "Sources/objects/QXObjectArrays.h"
#include "behavior/parameters/QXParameter.h"

/// A parameter that passes every new value on to others. One that an operation owns is computed when it is
/// read.
class QXParameterOut final : public QXParameter
{
public:
    explicit QXParameterOut(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void BeforeDestroy() override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    QXResult StoreValue(const void* source, int size = 0) override;
    QXResult TakeValueFrom(QXParameter* other, bool refresh = true) override;
    void* ReadValueAddress(bool refresh = true) override;
    int FormatValueText(char* buffer, bool refresh = true) override;

    QXResult AddDestination(QXParameter* parameter, bool checkTypes);
    int CountDestinations() const { return destinations.Count(); }
    QXParameter* GetDestination(int index) const;
    /// Ends also where destinations lead back to this parameter.
    void PropagateValue();
    void RefreshFromOwner();

private:
    QXObjectIdArray destinations;
    bool propagating = false;
};
