#pragma once

#include "Sources/QXTypes.h"

#include <memory>

class RQX3dEntity;

/// A light or a camera with a target: another entity that it is turned towards. Base says how to aim; the
/// target marks itself as one (QX3dEntityFlags).
template <class Base>
class AimingEntity : public Base
{
public:
    using Base::Base;
    ~AimingEntity() override;

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropMissingReferences() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    /// Null when there is none or it is gone.
    RQX3dEntity* GetAimTarget() const override;
    /// Null for no target; nothing can aim at itself.
    void SetAimTarget(RQX3dEntity* entity) override;

private:
    void EnterScene(QXScene* scene, bool withDependencies) override;
    void ExitScene(QXScene* scene, bool withDependencies) override;

    QXObjectId target = 0;
};
