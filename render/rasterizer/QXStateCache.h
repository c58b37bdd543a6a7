#pragma once

#include <array>
#include <cstdint>

/// The last value written to each render state and texture-stage state, so that a rasterizer hears only of
/// changes.
class QXStateCache
{
public:
    static constexpr std::uint32_t RenderStateCount = 256;
    static constexpr std::uint32_t StageCount = 8;
    static constexpr std::uint32_t StageStateCount = 41;

    class Entry
    {
    public:
        std::uint32_t GetValue() const { return value; }
        std::uint32_t GetDefault() const { return defaultValue; }
        void SetDefault(std::uint32_t newDefault) { defaultValue = newDefault; }

        /// Whether the rasterizer is known to use the value.
        bool IsKnown() const { return (flags & Known) != 0; }
        /// The next write reaches the rasterizer even when it repeats the value.
        void Forget() { flags &= ~Known; }

        /// A locked entry ignores writes until it is unlocked or the cache is invalidated.
        void Lock() { flags |= Locked; }
        /// As Lock, but it outlasts Invalidate.
        void LockForGood() { flags |= LockedForGood; }
        void Unlock() { flags &= ~(Locked | LockedForGood); }
        bool IsLocked() const { return (flags & (Locked | LockedForGood)) != 0; }

    private:
        friend class QXStateCache;
        enum : std::uint32_t
        {
            Known = 0x1,
            Locked = 0x2,
            LockedForGood = 0x4,
        };

        std::uint32_t value = 0;
        std::uint32_t defaultValue = 0;
        std::uint32_t flags = 0;
    };

    /// Null for a number outside the tables.
    Entry* RenderState(std::uint32_t state);
    const Entry* RenderState(std::uint32_t state) const;
    Entry* StageState(std::uint32_t stage, std::uint32_t state);

    /// Stores the value. True when the rasterizer has to apply it, false when the entry is null, locked or
    /// known to hold the value already.
    bool Write(Entry* entry, std::uint32_t value);

    /// Sets every state to its default value, which no rasterizer is known to use yet.
    void Invalidate();

    /// Writes that a rasterizer was spared, and writes that it had to apply.
    std::uint32_t GetSkippedCount() const { return skipped; }
    std::uint32_t GetPassedCount() const { return passed; }
    void ResetCounts() { skipped = passed = 0; }

private:
    std::array<Entry, RenderStateCount> renderStates;
    std::array<std::array<Entry, StageStateCount>, StageCount> stageStates;
    std::uint32_t skipped = 0;
    std::uint32_t passed = 0;
};
