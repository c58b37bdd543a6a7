#pragma once

#include "Sources/objects/QXObjectArrays.h"
#include "entities/RQX3dEntity.h"

class QXAnimation;
class RQXBodyPart;

/// How a character changes to its next animation.
struct QXTransitionFlags
{
    enum : std::uint32_t
    {
        AtOnce = 0x1,           ///< when the active animation is interruptible
        AfterActive = 0x8,      ///< at the end of the active animation, without a transition
        RestartWhenLate = 0x80, ///< the active animation plays again only if it is past its first third
        OwnOfAnimation = 0x200, ///< the animation's own flags take the place of these, if it has any

        // Each builds a transition from the active animation.
        ToGivenFrame = 0x2,
        ToBestFrame = 0x20, ///< ends where the next animation looks most like the present pose
        ToSameStep = 0x100, ///< ends as far on in the next animation as the active one is
        WarpModes = ToGivenFrame | 0x10 | ToBestFrame | ToSameStep,

        /// Together with one of these, for animations that walk: the root goes on with their speed. Without
        /// it the root goes from its place in the one animation to that in the other, back by all that it has
        /// walked. Its height stays, too: who sits down needs the places.
        KeepSpeed = 0x40,
    };
};

/// What a secondary animation does at its end. Without any of these it is taken away.
struct QXSecondaryFlags
{
    enum : std::uint32_t
    {
        Loop = 0x8,
        StayAtEnd = 0x20,
        CountPlays = 0x40, ///< plays as often as told, then ends as the other flags say
        Warp = 0x80,       ///< comes out of what plays until then and goes back into the active animation
        OwnOfAnimation = 0x100,
    };
};

/// An animation that plays on top of a character's active one.
struct QXSecondaryAnimation
{
    enum class State : std::int32_t
    {
        None = 0,
        WarpingIn = 1,
        Playing = 2,
        WarpingOut = 3,
    };

    QXObjectId animation = 0;
    QXAnimation* warper = nullptr; ///< made when needed; stays with the place in the list
    std::uint32_t flags = 0;       ///< QXSecondaryFlags
    float warpLength = 0.0f;       ///< in frames
    float startFrame = 0.0f;
    State state = State::None;
    int playsLeft = 0;
};

/// A 3D entity made of body parts, with the animations that move them.
///
/// The root part carries the motion: after each step of an animation the character follows it (FollowRoot),
/// and whatever plays goes on from there. Transitions between animations are built in an animation of the
/// character's own, the warper.
class RQXCharacter : public RQX3dEntity
{
public:
    explicit RQXCharacter(QXEngineContext* context, const char* name = nullptr);

    void SetVisibility(std::uint32_t mode) override;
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
    /// Also takes in loaded parts that name this character as their owner, when it has none.
    void DropNonScriptBehaviors() override;

    // Boxes enclose all that stands below the character.

    const JxBox& GetBox(bool local) override;
    bool GetCentre(JxVec3& out) override;
    float GetBoundingRadius() override;

    // Parts

    /// Takes the part from the character it belongs to. A part without parent becomes a child of this one and
    /// its root part. -1 for null, -17 for a part that is listed.
    virtual QXResult AddPart(RQXBodyPart* part);
    /// The same for many parts whose hierarchy is complete. None is null.
    void AddParts(const JxArray<RQXBodyPart*>& added);
    virtual QXResult RemovePart(RQXBodyPart* part);
    virtual RQXBodyPart* GetRootPart() const;
    /// Leaves the list of parts as it is.
    virtual void SetRootPart(RQXBodyPart* part);
    /// Null out of range.
    virtual RQXBodyPart* PartAt(int index) const;
    virtual int PartCount() const;

    // Animations

    /// Takes the animation from the character it belongs to.
    virtual QXResult AddCharacterAnimation(QXAnimation* animation);
    virtual QXResult RemoveCharacterAnimation(QXAnimation* animation);
    /// Null out of range.
    virtual QXAnimation* CharacterAnimationAt(int index) const;
    virtual int CharacterAnimationCount() const;

    // Playing. Lengths and frames are counted in frames, elapsed times in milliseconds.

    /// The animation that holds transitions. Null without an engine context.
    virtual QXAnimation* GetWarper() const;
    virtual QXAnimation* GetActiveAnimation() const;
    virtual QXAnimation* GetNextAnimation() const;
    /// Has no other effect.
    virtual void SetActiveAnimation(QXAnimation* animation);
    /// Chooses what plays next; takes QXTransitionFlags. Null lets the active animation end, at once if it is
    /// interruptible, and answers -1, as an animation of another character does.
    virtual QXResult SetNextAnimation(QXAnimation* animation, std::uint32_t flags, float warpLength);
    /// Moves everything on by one frame.
    virtual void ProcessAnimation(float elapsed);
    /// Kept and saved for the application, which calls ProcessAnimation.
    virtual void SetSelfStepping(bool on);
    virtual bool IsSelfStepping() const;
    /// How far the next step would move the root part; moves nothing.
    virtual void EstimateRootMotion(float elapsed, JxVec3* out);

    /// Takes QXSecondaryFlags. -1 for null and for animations of other characters.
    virtual QXResult PlaySecondaryAnimation(QXAnimation* animation, float startFrame, std::uint32_t flags,
                                            float warpLength, int playCount);
    /// Goes back into the active animation when the animation's own flags say so.
    virtual QXResult StopSecondaryAnimation(QXAnimation* animation, float warpLength);
    virtual QXResult StopSecondaryAnimationEx(QXAnimation* animation, bool warp, float warpLength);
    virtual int SecondaryAnimationCount() const;
    /// Null out of range.
    virtual QXObject* SecondaryAnimationAt(int index) const;
    virtual void FlushSecondaryAnimations();

    /// Moves the character to its root part, and turns it with an active animation that asks for it. The
    /// parts stay where they are.
    virtual void AlignToRoot();
    /// The entity that marks the floor below the character, or null.
    virtual RQX3dEntity* GetFloorReference() const;
    virtual void SetFloorReference(RQX3dEntity* entity);
    /// The share of its parts, from 0 to 1, that animations move while the character is seen.
    virtual void SetAnimationLevel(float level);
    virtual float GetAnimationLevel() const;

    /// The last transition; each output may be null.
    virtual void GetWarpParameters(std::uint32_t* flags, QXAnimation** source, float* sourceFrame,
                                   QXAnimation** destination, float* destinationFrame) const;
    /// The destination frame is where the animation begins after a transition.
    virtual QXResult SetNextAnimationEx(QXAnimation* animation, std::uint32_t flags, float warpLength,
                                        float destinationFrame);

private:
    void EnterScene(QXScene* scene, bool withDependencies) override;
    void ExitScene(QXScene* scene, bool withDependencies) override;

    bool TakePart(RQXBodyPart* part);
    void FindFloorReference();
    void BindToParts(QXAnimation& animation, bool wasElsewhere) const;

    void LoadParts(QXChunk& chunk);
    void LoadPartStates(QXChunk& chunk);
    void LoadPlaying(QXChunk& chunk);
    void LoadAnimations(QXChunk& chunk);
    void LoadOldReferences(QXChunk& chunk, bool fromFile);

    QXAnimation* MakeWarper(const char* name, bool dynamic, std::uint32_t flag);
    void FollowRoot();
    void MoveOn(QXAnimation& animation, float frame);
    void MoveFrom(QXAnimation& animation, float start, float frame);
    void CompletePose();
    void PlayFrom(QXAnimation& animation, float frame);
    void SwitchToNext(float overshoot);
    void StepActiveAnimation(float elapsed);
    void Enqueue(QXAnimation* animation, float frame = 0.0f);
    void WarpInto(QXAnimation& animation, std::uint32_t flags, float length, float destinationFrame);

    QXAnimation* GetAnimation(const QXSecondaryAnimation& record) const;
    QXAnimation* GetMovedAnimation(const QXSecondaryAnimation& record) const;
    int FindSecondary(const QXAnimation& animation) const;
    bool BeginWarp(QXSecondaryAnimation& record, QXAnimation* from, QXAnimation* to, float frameTo,
                   QXSecondaryAnimation::State state);
    bool WarpOut(QXSecondaryAnimation& record, QXAnimation* from);
    bool StepSecondary(QXSecondaryAnimation& record, float elapsed);
    bool EndSecondaryPlay(QXSecondaryAnimation& record, QXAnimation& animation, float overshoot);
    void StepSecondaryAnimations(float elapsed);
    void ReleaseParts(const QXSecondaryAnimation& record) const;
    void RemoveSecondaryAt(int index);

    QXObjectPtrList parts;      ///< none null, in the order in which they came
    QXObjectPtrList animations; ///< the same
    JxArray<QXSecondaryAnimation> secondaryRecords;
    int secondaryCount = 0; ///< of the records in use, which come first
    RQXBodyPart* rootPart = nullptr;
    QXAnimation* activeAnimation = nullptr;
    QXAnimation* nextAnimation = nullptr;
    QXAnimation* warper = nullptr;
    RQX3dEntity* floorReference = nullptr;
    float animationLevel = 1.0f;

    float warpDestinationFrame = 0.0f; ///< where the next animation begins
    float warpSourceFrame = 0.0f;
    QXAnimation* warpSource = nullptr;
    std::uint32_t transitionFlags = 0;
};
