/*
 * Holds the state of a timeline as a step, the part of the length already played, and derives the
 * frame from it on demand. Moving by frame or by step ends in StoreStepRaw, which neither clamps
 * the value nor applies anything; RQXKeyedAnimation overrides MoveToStep to move entities. Single
 * switches and two mode fields share one flag word.
 */
#pragma once

#include "animation/QXAnimation.h"

/// The animation of the render engine: holds a timeline's settings and moves nothing by itself.
class RQXAnimation : public QXAnimation
{
public:
    explicit RQXAnimation(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    float QueryLength() const override { return length; }
    float QueryFrame() const override { return step * length; }
    float ComputeNextFrame(float elapsed) const override;
    float QueryStep() const override { return step; }
    // Stores the step directly and doesn't go through MoveToStep.
    void MoveToFrame(float frame) override { StoreStepRaw(StepOf(frame)); }
    void MoveToStep(float value) override { StoreStepRaw(value); }
    // The step stays, so the frame moves along: at step 0.5, going from 100 to 200 frames turns
    // frame 50 into frame 100.
    void ResizeLength(float frames) override { length = frames; }

    RQXCharacter* QueryCharacter() const override { return character; }
    void LockToFrameRate(bool on, float rate) override;
    float QueryFrameRate() const override { return frameRate; }
    bool IsFrameRateLocked() const override { return HasFlag(QXAnimationFlags::LockedToFrameRate); }

    std::uint32_t SetTransitionModeBits(std::uint32_t value) override;
    std::uint32_t QueryTransitionModeBits() const override;
    std::uint32_t SetSecondaryModeBits(std::uint32_t value) override;
    std::uint32_t QuerySecondaryModeBits() const override;
    void SetFlag4(bool on) override { SwitchFlag(QXAnimationFlags::Interruptible, on); }
    bool HasFlag4() const override { return HasFlag(QXAnimationFlags::Interruptible); }
    void SetFlag16(bool on) override { SwitchFlag(QXAnimationFlags::AlignsOrientation, on); }
    bool HasFlag16() const override { return HasFlag(QXAnimationFlags::AlignsOrientation); }
    // Replaces the whole word, both mode fields and the Sorted flag included.
    std::uint32_t SetFlagWord(std::uint32_t word) override { return flagWord = word; }
    std::uint32_t QueryFlagWord() const override { return flagWord; }

    RQX3dEntity* FindRootEntity() override { return rootEntity; }
    void StoreStepRaw(float value) override { step = value; }

    void SetCharacter(RQXCharacter* value) override { character = value; }
    RQX3dEntity* QueryRootEntity() const override { return rootEntity; }
    void SetRootEntity(RQX3dEntity* entity) override { rootEntity = entity; }

protected:
    /// The part of the length at which a frame stands; 0 in an animation without length.
    float StepOf(float frame) const { return length != 0.0f ? frame / length : 0.0f; }

    // True if at least one of the given bits is set.
    bool HasFlag(std::uint32_t flag) const { return (flagWord & flag) != 0; }
    void SwitchFlag(std::uint32_t flag, bool on) { flagWord = on ? flagWord | flag : flagWord & ~flag; }

private:
    void LoadSettings(QXChunk& chunk);

    // Not owned; DropPendingDeletions clears it once the character is marked for deletion.
    RQXCharacter* character = nullptr;
    float length = 100.0f; ///< in frames
    float step = 0.0f;     ///< from 0 to 1
    // Not owned either. A derived class may prefer another root in QueryRootEntity.
    RQX3dEntity* rootEntity = nullptr;
    // A new animation is locked, so ComputeNextFrame goes by the elapsed time and not by the
    // number of calls.
    std::uint32_t flagWord = QXAnimationFlags::LockedToFrameRate | QXAnimationFlags::Interruptible;
    float frameRate = 30.0f; ///< in frames per second
};
