#pragma once

#include "Sources/objects/QXObjectArrays.h"
#include "animation/RQXAnimation.h"
#include "mathlib/math/JxVector.h"

class RQXObjectAnimation;

/// Plays object animations together, usually one for each body part of a character.
///
/// One of the entities is the root: the character's root part, or without one the first entity above which
/// there is no other. Its way is counted from a position of its own, so that the character can go on from
/// wherever it stands. Whoever lets a character follow its root counts the way anew with
/// SetRootReferenceFrame.
class RQXKeyedAnimation : public RQXAnimation
{
public:
    using RQXAnimation::RQXAnimation;

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    void MoveToFrame(float frame) override { MoveToStep(StepOf(frame)); }
    void MoveToStep(float step) override;
    void ResizeLength(float frames) override;
    RQX3dEntity* QueryRootEntity() const override;
    RQX3dEntity* FindRootEntity() override;
    void SetRootReferenceFrame(float frame) override;
    float QueryMergeFactor() const override { return mergeFactor; }
    void SetMergeFactor(float factor) override;
    bool IsMergedAnimation() const override { return merged; }
    QXAnimation* MakeMergedAnimation(QXAnimation* other, bool dynamic) override;
    float BuildTransition(QXAnimation* from, QXAnimation* to, std::uint32_t mode, float length,
                          float frameTo) override;

    QXResult AttachObjectAnimation(QXObjectAnimation* animation) override;
    QXResult DetachObjectAnimation(QXObjectAnimation* animation) override;
    int CountObjectAnimations() const override { return objectAnimations.Count(); }
    QXObjectAnimation* FetchObjectAnimation(int index) const override;
    QXObjectAnimation* FindAnimationForEntity(const RQX3dEntity* entity) override;
    QXResult ResetObjectAnimations() override;
    void Rebuild() override;
    void SetBodyPartsAnimation(QXAnimation* animation) override;
    void BindBodyPartsByName() override;
    void SortObjectAnimations() override;

    /// Is added to the position of the root entity.
    const JxVec3& QueryRootOffset() const { return rootOffset; }

private:
    RQXObjectAnimation* AnimationAt(int index) const;
    template <class Action>
    void ForEachAnimation(Action action) const
    {
        for (int i = 0; i < CountObjectAnimations(); ++i)
            action(*AnimationAt(i));
    }

    RQXObjectAnimation* TakeRootAnimation();
    void ListHasChanged();
    void LoadObjectAnimations(QXChunk& chunk);
    void LoadObjectStates(QXChunk& chunk);
    int CountAnimationsToApply() const;
    void AddAnimationsUpTo(int count);

    QXObjectPtrList objectAnimations; ///< never null, in the order in which they are applied
    bool merged = false;              ///< made by MakeMergedAnimation
    float mergeFactor = 0.5f;
    JxVec3 rootOffset;
};
