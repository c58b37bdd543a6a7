#pragma once

#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimControllerSet.h"

#include <array>
#include <memory>
#include <optional>

class RQXKeyedAnimation;

/// The object animation of the render engine. Every object of its class id is one.
class RQXObjectAnimation : public QXObjectAnimation
{
public:
    /// The part of the length over which SampleVelocity measures.
    static constexpr float VelocityStep = 0.02f;

    explicit RQXObjectAnimation(QXEngineContext* context, const char* name = nullptr);
    ~RQXObjectAnimation() override;

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    QXAnimController* MakeController(std::uint32_t type, const char* name = nullptr) override;
    bool DropController(QXAnimController* controller) override;
    void DropControllerOfType(std::uint32_t type, const char* name = nullptr) override;
    QXAnimController* FetchPositionController() const override;
    QXAnimController* FetchScaleController() const override;
    QXAnimController* FetchRotationController() const override;
    QXAnimController* FetchScaleAxisController() const override;
    QXMorphController* FetchMorphController() const override;
    int CountNamedControllers() const override;
    QXAnimController* FetchNamedController(int index) const override;
    const QXNamedController& FetchNamedEntry(int index) const override;

    bool SamplePosition(float time, JxVec3& position) override;
    bool SampleScale(float time, JxVec3& scale) override;
    bool SampleRotation(float time, JxQuat& rotation) override;
    bool SampleScaleAxis(float time, JxQuat& scaleAxis) override;
    bool SampleMorph(float time, int count, void* positions, int stride, JxPackedNormal* normals) override;
    void SampleAll(float step, JxQuat* rotation, JxVec3* position, JxVec3* scale, JxQuat* scaleAxis) override;

    bool HasMorphNormals() const override;
    bool HasMorph() const override;
    bool HasScale() const override;
    bool HasPosition() const override;
    bool HasRotation() const override;
    bool HasScaleAxis() const override;

    void InsertPositionKey(float time, const JxVec3& position) override;
    void InsertRotationKey(float time, const JxQuat& rotation) override;
    void InsertScaleKey(float time, const JxVec3& scale) override;
    void InsertScaleAxisKey(float time, const JxQuat& scaleAxis) override;

    bool CompareAt(const QXObjectAnimation* other, float threshold) const override;
    bool ShareControllers(QXObjectAnimation* other) override;
    void UnshareControllers() override;
    QXObjectAnimation* FetchControllerOwner() const override { return controllers->GetOwner(); }

    void SetFlagWord(std::uint32_t word) override { flagWord = word; }
    std::uint32_t QueryFlagWord() const override { return flagWord; }
    void Reset() override;
    void ResetAndRelease() override;

    float QueryMergeFactor() const override { return mergeFactor; }
    void SetMergeFactor(float factor) override { mergeFactor = factor; }
    bool IsMerged() const override { return (flagWord & QXObjectAnimationFlags::Merged) != 0; }
    QXObjectAnimation* CreateMergedAnimation(QXObjectAnimation* other, bool dynamic) override;

    void SetLength(float length) override;
    float QueryLength() const override { return controllers->GetLength(); }

    void SampleVelocity(float step, JxVec3* velocity) override;
    QXResult ApplyAtStep(float step, QXAnimation* keyedAnimation) override;
    QXResult ApplyAtTime(float time, QXAnimation* keyedAnimation) override;
    float QueryLastStep() const override { return lastStep; }

    void SetEntity(RQX3dEntity* value) override;
    RQX3dEntity* FetchEntity() const override { return entity; }
    int QueryMorphVertexCount() const override;

    void ComposeMergedAnimation(float length, QXObjectAnimation* from, float fromStep, QXObjectAnimation* to,
                                float toStep, bool useVelocity, bool relativeToFrom,
                                QXTransformState* start) override;
    void CopyFrom(QXObjectAnimation* other) override;

    void SampleNamedFloats(float time, JxArray<QXNamedFloatSample>& samples, bool withEnds) override;
    void ApplyNamedFloats(float time) override;
    float ComputeMotionScore() override;
    void FillMissingScaleKey(const RQX3dEntity& scaledEntity) override;

    QXAnimation* FetchKeyedAnimation() const override;
    void SetKeyedAnimation(QXAnimation* animation) override;

    /// For keyed animations.

    /// Whether its entity stands somewhere below the other.
    bool MovesBelow(const RQX3dEntity* other) const;
    /// The time at which a step is sampled.
    float TimeAt(float step) const;
    bool HasOwnLength() const { return controllers->HasOwnLength(); }
    /// The step that counts as the one last applied.
    void SetLastStep(float step) { lastStep = step; }
    /// Moves the keys in time and leaves the length.
    void ScaleKeyTimes(float factor) { controllers->ScaleKeyTimes(factor); }
    /// The root offset that came with the last load. Nothing when it was 0 or has been taken already.
    std::optional<JxVec3> TakeLoadedRootOffset();

private:
    /// What the entity's axes were made of when the animation wrote them. Once they are mirrored or have
    /// vanished, a matrix doesn't tell anymore.
    struct WrittenAxes
    {
        std::array<JxVec3, 3> rows;
        JxVec3 scale;
        JxQuat rotation;
    };

    /// Gives the controllers up; the first of the others that use them saves them from now on.
    void LeaveControllers();
    void UseControllers(std::shared_ptr<QXAnimControllerSet> set);
    void UseNewControllers();
    void UseCopyOfControllers(const QXAnimControllerSet& set);
    bool BorrowsControllers() const { return controllers->GetOwner() != this; }

    /// Leaves out a source that is, or blends, this animation.
    void SetSources(RQXObjectAnimation* a, RQXObjectAnimation* b);
    bool BlendsAnimation(const RQXObjectAnimation* animation) const;
    RQXObjectAnimation* FindOnlySource() const;
    bool EitherSource(bool (QXObjectAnimation::*has)() const) const;
    bool HasController(std::uint32_t channel) const { return controllers->GetController(channel) != nullptr; }

    bool IsOff(std::uint32_t flag) const { return (flagWord & flag) != 0; }
    bool SampleChannel(std::uint32_t channel, float time, void* value) const;
    bool SampleMergedPosition(float time, JxVec3& position);
    bool SampleMergedScale(float time, JxVec3& scale);
    bool SampleMergedRotation(float time, JxQuat& rotation);
    bool SampleMergedScaleAxis(float time, JxQuat& scaleAxis);
    bool SampleMergedMorph(float time, int count, void* positions, int stride, JxPackedNormal* normals);
    void SampleMergedNamedFloats(float time, JxArray<QXNamedFloatSample>& samples, bool withEnds);
    float StepOf(float time) const;
    bool IsRoot() const;
    JxVec3 FindRootOrigin();

    bool MayMoveEntity(const QXAnimation* animation) const;
    void MoveEntity(const QXTransformState& pose, std::uint32_t channels);
    QXTransformState SplitTransform(const JxMat4& matrix, bool hasScaleAxis) const;
    const WrittenAxes* FindWrittenAxes(const std::array<JxVec3, 3>& rows) const;
    void MoveVertices(float time);

    void SaveControllers(QXChunk& chunk) const;
    void SaveNamedControllers(QXChunk& chunk) const;
    void EmptyControllers();
    void LoadShared(QXChunk& chunk);
    void LoadWhole(QXChunk& chunk);
    void LoadOldWhole(QXChunk& chunk);
    void LoadOldest(QXChunk& chunk);
    void LoadNamedControllers(QXChunk& chunk);
    void LoadRootOffset(QXChunk& chunk);
    void LoadFlagsAndEntity(QXChunk& chunk);
    void LoadMerging(QXChunk& chunk);
    void LoadSources(QXChunk& chunk);
    RQXObjectAnimation* FetchAnimation(QXChunk& chunk) const;

    std::shared_ptr<QXAnimControllerSet> controllers; ///< never null
    std::uint32_t flagWord = 0;                       ///< QXObjectAnimationFlags
    RQX3dEntity* entity = nullptr;
    float lastStep = 0.0f;
    float mergeFactor = 0.5f;
    RQXObjectAnimation* sourceA = nullptr; ///< blended by a merged animation
    RQXObjectAnimation* sourceB = nullptr;
    JxArray<QXNamedFloatSample> namedSamples; ///< keeps its memory from frame to frame
    RQXKeyedAnimation* keyedAnimation = nullptr;
    std::optional<WrittenAxes> writtenAxes;
    JxVec3 loadedRootOffset; ///< attached as application data until the keyed animation takes it
};

/// The whole frames of a length, at least 1.
int RQXCountFrames(float length);

/// How the entity of the animation has turned since the animation's start.
JxQuat RQXRotationFromStart(QXObjectAnimation& animation, float time);
