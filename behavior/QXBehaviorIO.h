#pragma once

#include "Sources/objects/QXObject.h"
#include "mathlib/containers/JxCompactArray.h"

class QXBehaviorLink;

/// Bits of the object flag word of an input or output.
struct QXBehaviorIOFlags
{
    enum : std::uint32_t
    {
        Input = 0x10000000,
        Output = 0x20000000,
        Active = 0x40000000,
        All = 0xF0000000,
    };
};

/// An input or output of a behaviour, with the links that start at it.
class QXBehaviorIO final : public QXObject
{
public:
    explicit QXBehaviorIO(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void BeforeDestroy() override;
    int MemorySize() const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    void SetActive(bool active);
    bool IsActive() const { return HasObjectFlags(QXBehaviorIOFlags::Active); }

    /// Kind and state as a saved word.
    void SetSavedIOFlags(std::uint32_t word);
    std::uint32_t GetSavedIOFlags() const;

    QXBehavior* GetBehavior() const;
    void SetBehavior(const QXBehavior* value);

    /// Links that lead back into the same behaviour come last.
    void OrderLinks();
    int AddLink(QXBehaviorLink* link);
    void ForgetLink(const QXBehaviorLink* link);
    int CountLinks() const { return links.Count(); }
    QXBehaviorLink* GetLink(int index) const;

private:
    JxCompactArray<QXBehaviorLink*> links;
    QXObjectId behavior = 0;
};
