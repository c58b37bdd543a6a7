/*
 * Counts the temporaries that were handed out and not yet deleted: MarkTemporary adds one, the
 * destructor takes it off again, and DeleteMe aborts for an object that was never marked.
 */
#include "platform/host/HostBase.h"

#include <cstdio>
#include <cstdlib>

namespace {
int liveTemporaries = 0;
} // namespace

BaseInterface::~BaseInterface() = default;

ReferenceMaker::~ReferenceMaker()
{
    if (temporary)
        liveTemporaries--;
}

void ReferenceMaker::DeleteMe()
{
    if (!temporary) {
        std::fputs("The host was told to delete something that belongs to its scene.\n", stderr);
        std::abort();
    }
    delete this;
}

int ReferenceMaker::LiveTemporaries()
{
    return liveTemporaries;
}

void ReferenceMaker::MarkTemporary()
{
    temporary = true;
    liveTemporaries++;
}
