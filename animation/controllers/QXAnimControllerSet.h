#pragma once

#include "animation/controllers/QXMorphController.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"

#include <array>
#include <memory>

class QXObjectAnimation;

/// A float channel with a name, such as the weight of a blend shape. The controller can be missing.
struct QXNamedController
{
    JxString name;
    std::unique_ptr<QXAnimController> controller;
};

/// Values of one named controller. Dead once the set gains or loses named controllers.
struct QXNamedFloatSample
{
    const QXNamedController* entry = nullptr;
    float value = 0.0f;
    float first = 0.0f; ///< the first key's value, when asked for
    float last = 0.0f;  ///< the last key's value, when asked for
};

/// All keys of an object animation: up to one controller for each channel and any number of named float
/// controllers. Object animations can share a set; each of them holds a std::shared_ptr to it.
class QXAnimControllerSet
{
public:
    static constexpr float DefaultLength = 100.0f;

    QXAnimControllerSet() = default;
    QXAnimControllerSet(const QXAnimControllerSet&) = delete;
    QXAnimControllerSet& operator=(const QXAnimControllerSet&) = delete;

    /// Drops all controllers; the length becomes 0.
    void Clear();

    /// In frames; holds for all controllers, those to come included.
    void SetLength(float value);
    float GetLength() const { return length; }
    /// Whether the length was ever set since the set was new or cleared.
    bool HasOwnLength() const { return hasOwnLength; }

    /// Moves the keys in time and leaves the length. Only factors above 0 count.
    void ScaleKeyTimes(float factor);

    /// One-sided: channels that only the other set has are not compared. Named controllers must be equal.
    bool IsSimilar(const QXAnimControllerSet* other, float threshold) const;
    int MemorySize() const;

    /// Fills the list with the values of the named controllers that have keys.
    void SampleNamed(float time, JxArray<QXNamedFloatSample>& samples, bool withEnds) const;

    /// Replaces the controller of that name or appends a new one. A null controller removes the entry of that
    /// name; when there is none, it appends one without a controller.
    QXAnimController* SetNamedController(std::unique_ptr<QXAnimController> controller, const char* name);

    /// Makes a controller in place of its channel's present one. Takes a QXControllerType, or the channel
    /// codes of position, rotation, scale and morph for a linear one. The name is for float controllers.
    /// Null for other types.
    QXAnimController* CreateController(std::uint32_t type, const char* name = nullptr);

    /// Copies length, controllers and keys; null only clears.
    void CopyFrom(const QXAnimControllerSet* other);

    /// Takes a QXControllerChannel other than Float; null when the channel has no controller.
    QXAnimController* GetController(std::uint32_t channel) const;
    QXMorphController* GetMorphController() const;
    void DropController(std::uint32_t channel);

    const JxArray<QXNamedController>& GetNamedControllers() const { return named; }

    /// Does nothing out of range.
    void RemoveNamedController(int index) { named.RemoveAt(index); }

    /// The object animation that saves the keys for all that share them.
    QXObjectAnimation* GetOwner() const { return owner; }
    void SetOwner(QXObjectAnimation* animation) { owner = animation; }

private:
    static constexpr int ChannelCount = 5;

    template <class Action>
    void ForEachController(Action action) const;

    std::array<std::unique_ptr<QXAnimController>, ChannelCount> channels;
    JxArray<QXNamedController> named;
    float length = DefaultLength;
    bool hasOwnLength = false;
    QXObjectAnimation* owner = nullptr;
};
