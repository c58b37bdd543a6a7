#pragma once

#include "behavior/parameters/QXParameter.h"

/// A value private to a behaviour. As a "myself" parameter it stands for the object that the behaviour acts
/// for, and can't be written.
class QXParameterLocal : public QXParameter
{
public:
    explicit QXParameterLocal(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void BeforeDestroy() override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    QXResult StoreValue(const void* source, int size = 0) override;
    QXResult TakeValueFrom(QXParameter* other, bool refresh = true) override;
    void* WriteValueAddress() override;
    QXResult ParseValueText(const char* text) override;
    void AssignOwner(QXObject* object) override;

    void SetMyselfParameter(bool on);
    bool IsMyselfParameter() const;
};
