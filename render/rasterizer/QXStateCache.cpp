/*
 * Filters state writes so that a rasterizer applies only those that change something. Lookups give
 * null for numbers outside the tables and Write refuses null, so a lookup's result can be passed
 * on unchecked.
 */
#include "render/rasterizer/QXStateCache.h"

QXStateCache::Entry* QXStateCache::RenderState(std::uint32_t state)
{
    return state < RenderStateCount ? &renderStates[state] : nullptr;
}

const QXStateCache::Entry* QXStateCache::RenderState(std::uint32_t state) const
{
    return state < RenderStateCount ? &renderStates[state] : nullptr;
}

QXStateCache::Entry* QXStateCache::StageState(std::uint32_t stage, std::uint32_t state)
{
    return stage < StageCount && state < StageStateCount ? &stageStates[stage][state] : nullptr;
}

bool QXStateCache::Write(Entry* entry, std::uint32_t value)
{
    if (!entry || entry->IsLocked())
        return false;
    // An equal value is skipped only while Known is set; after Forget or Invalidate it passes
    // again.
    if (entry->IsKnown() && entry->value == value) {
        ++skipped;
        return false;
    }
    ++passed;
    entry->value = value;
    entry->flags |= Entry::Known;
    return true;
}

void QXStateCache::Invalidate()
{
    const auto invalidate = [](Entry& entry) {
        entry.value = entry.defaultValue;
        // LockedForGood stays set, so such an entry gets its default value here and still refuses
        // writes.
        entry.flags &= ~(Entry::Known | Entry::Locked);
    };
    for (Entry& entry : renderStates)
        invalidate(entry);
    for (auto& stage : stageStates)
        for (Entry& entry : stage)
            invalidate(entry);
}
