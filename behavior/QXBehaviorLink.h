#pragma once

#include "Sources/objects/QXObject.h"

class QXBehaviorIO;

/// Leads from an output to an input, with delays counted in frames.
class QXBehaviorLink final : public QXObject
{
public:
    explicit QXBehaviorLink(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void AfterLoad() override;
    void BeforeDestroy() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    QXBehaviorIO* GetSource() const;
    QXBehaviorIO* GetDestination() const;
    /// The new source lists the link.
    void Connect(QXBehaviorIO* from, QXBehaviorIO* to);
    /// For an end that is about to be destroyed.
    void ForgetEnd(const QXBehaviorIO* end);

private:
    std::int16_t activationDelay = 1;
    std::int16_t initialDelay = 1;
    QXObjectId source = 0;
    QXObjectId destination = 0;
};
