#include "mathlib/JxThread.h"

#include "platform/system/SystemThread.h"

JxThread::~JxThread()
{
    JxThreadTable::Instance().Remove(this);
}

void JxThread::SetName(const char* text)
{
    if (!(state & State::NameFixed))
        name = text;
}

void JxThread::AttachToCurrentThread()
{
    handle = SystemCurrentThread();
    id = SystemCurrentThreadId();
    state = State::Running | State::NameFixed;
    JxThreadTable::Instance().Add(this);
}

JxThreadTable& JxThreadTable::Instance()
{
    static JxThreadTable table;
    return table;
}

namespace {
struct TableLifetime
{
    TableLifetime() { JxThreadTable::Instance(); }
};
} // namespace

// Begins before the other static objects of the module, since the records among them end with a look into the
// table.
[[gnu::init_priority(102)]] static const TableLifetime tableLifetime;

JxThread* JxThreadTable::Find(void* handle) const
{
    JxThread* const* thread = threads.FindValue(handle);
    return thread ? *thread : nullptr;
}

void JxThreadTable::Add(JxThread* thread)
{
    threads.Insert(thread->Handle(), thread);
}

void JxThreadTable::Remove(const JxThread* thread)
{
    if (Find(thread->Handle()) == thread)
        threads.Remove(thread->Handle());
}
