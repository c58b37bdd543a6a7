#pragma once

/// Follows links that files may have tied into a ring: visits every one from the start on and answers false
/// when the chain leads back into itself. `next(link)` answers the link behind, null at the end.
template <class T, class Next, class Visit>
bool QXFollowChain(T* start, Next next, Visit visit)
{
    T* slow = start; // at half the speed, so that it meets the walk in any ring
    bool step = false;
    for (T* link = start; link != nullptr; step = !step) {
        visit(link);
        link = next(link);
        if (step)
            slow = next(slow);
        if (link == slow)
            return false;
    }
    return true;
}
