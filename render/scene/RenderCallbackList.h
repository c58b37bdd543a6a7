#pragma once

#include "mathlib/containers/JxArray.h"

#include <cstdint>
#include <optional>

class QXRenderContext;
class QXRenderManager;

/// Functions that take part in the drawing of something, without their types. RenderCallbacks adds those.
class RenderCallbackList
{
public:
    using Function = void (*)();

    enum class Kind
    {
        Pre,
        Post,
    };

    struct Flags
    {
        enum : std::uint32_t
        {
            Temporary = 1, ///< also known to the render manager, which removes the entry after the frame
            DrawAlone = 2, ///< the owner can't be drawn as part of a batch
        };
    };

    RenderCallbackList() = default;
    RenderCallbackList(const RenderCallbackList&) = delete;
    RenderCallbackList& operator=(const RenderCallbackList&) = delete;

    /// False for a null function and for an entry that is there already. Temporary entries stay without a
    /// manager.
    bool Add(Kind kind, Function function, std::intptr_t argument, std::uint32_t flags,
             QXRenderManager* manager);
    /// False when there is no such entry.
    bool Remove(Kind kind, Function function, std::intptr_t argument);

    void ClearOverride() { instead.reset(); }
    bool HasOverride() const { return instead.has_value(); }
    bool HasPreCallbacks() const { return !before.IsEmpty(); }
    bool HasPostCallbacks() const { return !after.IsEmpty(); }
    /// Entries of all three kinds.
    int CountEntries() const { return before.Count() + after.Count() + (HasOverride() ? 1 : 0); }
    /// Whether the owner can't be drawn as part of a batch.
    bool ForcesDrawingAlone() const;

    /// Drops all entries, the temporary ones also from the render manager, which may be null.
    void Clear(QXRenderManager* manager);

protected:
    struct Entry
    {
        Function function = nullptr;
        std::intptr_t argument = 0;
        std::uint32_t flags = 0;
    };

    /// Calls `call(entry)` for each entry in order. The call may change the list; what it adds at the end is
    /// called as well.
    template <class Call>
    void ForEach(const JxArray<Entry>& entries, Call call)
    {
        const Run run(*this);
        for (int i = 0; i < entries.Count(); ++i) {
            if (entries[i].function != nullptr)
                call(Entry(entries[i]));
        }
    }

    JxArray<Entry> before;
    std::optional<Entry> instead;
    JxArray<Entry> after;

private:
    /// Entries that are removed while the list runs leave a gap, so that all others keep their places.
    class Run
    {
    public:
        explicit Run(RenderCallbackList& list) : list(list) { ++list.runCount; }
        ~Run()
        {
            if (--list.runCount == 0 && list.hasGaps)
                list.CloseGaps();
        }
        Run(const Run&) = delete;
        Run& operator=(const Run&) = delete;

    private:
        RenderCallbackList& list;
    };
    void CloseGaps();

    int runCount = 0; ///< a callback may have the same list run again
    bool hasGaps = false;
};

/// The same for owners whose functions receive the render context, what is drawn, and their own argument.
template <class... Drawn>
class RenderCallbacks : public RenderCallbackList
{
public:
    using Callback = void (*)(QXRenderContext* renderContext, Drawn... drawn, std::intptr_t argument);

    bool AddPreCallback(Callback function, std::intptr_t argument, std::uint32_t flags,
                        QXRenderManager* manager)
    {
        return Add(Kind::Pre, reinterpret_cast<Function>(function), argument, flags, manager);
    }
    bool AddPostCallback(Callback function, std::intptr_t argument, std::uint32_t flags,
                         QXRenderManager* manager)
    {
        return Add(Kind::Post, reinterpret_cast<Function>(function), argument, flags, manager);
    }
    bool RemovePreCallback(Callback function, std::intptr_t argument)
    {
        return Remove(Kind::Pre, reinterpret_cast<Function>(function), argument);
    }
    bool RemovePostCallback(Callback function, std::intptr_t argument)
    {
        return Remove(Kind::Post, reinterpret_cast<Function>(function), argument);
    }
    /// The function that draws in place of the owner; null for none.
    void SetOverride(Callback function, std::intptr_t argument)
    {
        ClearOverride();
        if (function != nullptr)
            instead = Entry{reinterpret_cast<Function>(function), argument, Flags::DrawAlone};
    }

    void RunPreCallbacks(QXRenderContext* renderContext, Drawn... drawn)
    {
        ForEach(before, [&](const Entry& entry) { Call(entry, renderContext, drawn...); });
    }
    void RunPostCallbacks(QXRenderContext* renderContext, Drawn... drawn)
    {
        ForEach(after, [&](const Entry& entry) { Call(entry, renderContext, drawn...); });
    }
    /// Does nothing without an override.
    void RunOverride(QXRenderContext* renderContext, Drawn... drawn) const
    {
        if (HasOverride())
            Call(Entry(*instead), renderContext, drawn...);
    }

private:
    static void Call(const Entry& entry, QXRenderContext* renderContext, Drawn... drawn)
    {
        reinterpret_cast<Callback>(entry.function)(renderContext, drawn..., entry.argument);
    }
};
