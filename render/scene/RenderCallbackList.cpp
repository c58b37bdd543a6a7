/*
 * Keeps the entries of a callback list, each known by its function and argument together. Add
 * appends to the list of its kind, and Remove blanks an entry in its place. The blanks are closed
 * at once when the list isn't running, else when the outermost run ends.
 */
#include "render/scene/RenderCallbackList.h"

#include "render/QXRenderManager.h"

#include <algorithm>

// Flags don't count: the same pair with other flags is a duplicate, and the entry keeps its first
// flags.
static auto Matching(RenderCallbackList::Function function, std::intptr_t argument)
{
    return [=](const auto& entry) { return entry.function == function && entry.argument == argument; };
}

bool RenderCallbackList::Add(Kind kind, Function function, std::intptr_t argument, std::uint32_t flags,
                             QXRenderManager* manager)
{
    JxArray<Entry>& entries = kind == Kind::Pre ? before : after;
    if (function == nullptr || std::ranges::any_of(entries, Matching(function, argument)))
        return false;
    entries.PushBack({function, argument, flags});
    if ((flags & Flags::Temporary) != 0 && manager != nullptr)
        manager->AddTemporaryCallback(*this, kind, function, argument);
    return true;
}

bool RenderCallbackList::Remove(Kind kind, Function function, std::intptr_t argument)
{
    JxArray<Entry>& entries = kind == Kind::Pre ? before : after;
    Entry* const entry =
        function != nullptr ? std::ranges::find_if(entries, Matching(function, argument)) : entries.end();
    if (entry == entries.end())
        return false;
    *entry = {};
    // ForEach goes by index, so closing the gap during a run would make it skip the entry behind.
    hasGaps = true;
    if (runCount == 0)
        CloseGaps();
    return true;
}

void RenderCallbackList::CloseGaps()
{
    for (JxArray<Entry>* entries : {&before, &after}) {
        const Entry* const end = std::remove_if(entries->begin(), entries->end(),
                                                [](const Entry& entry) { return entry.function == nullptr; });
        entries->Resize(static_cast<int>(end - entries->begin()));
    }
    hasGaps = false;
}

bool RenderCallbackList::ForcesDrawingAlone() const
{
    // A blanked entry has no flags, so it doesn't count here.
    const auto drawsAlone = [](const Entry& entry) { return (entry.flags & Flags::DrawAlone) != 0; };
    return HasOverride() || std::ranges::any_of(before, drawsAlone) || std::ranges::any_of(after, drawsAlone);
}

void RenderCallbackList::Clear(QXRenderManager* manager)
{
    if (manager != nullptr)
        manager->RemoveTemporaryCallbacks(*this);
    before.Clear();
    instead.reset();
    after.Clear();
}
