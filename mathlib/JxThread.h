#pragma once

#include "mathlib/containers/JxHashMap.h"
#include "mathlib/containers/JxString.h"

#include <cstdint>

/// Record of a thread: its name, and how the system knows it. Makes no thread.
class JxThread
{
public:
    struct State
    {
        enum : std::uint32_t
        {
            Running = 1,
            NameFixed = 2,
            Initial = 8,
        };
    };

    JxThread() = default;

    /// Takes the record out of the thread table.
    virtual ~JxThread();
    JxThread(const JxThread&) = delete;
    JxThread& operator=(const JxThread&) = delete;

    virtual int TypeCode() const { return 53; }

    const char* Name() const { return name.CStr(); }

    /// Does nothing once the name is fixed.
    void SetName(const char* text);

    /// Makes this the record of the calling thread, running and with its name fixed, and files it in the
    /// table.
    void AttachToCurrentThread();

    void* Handle() const { return handle; }
    std::uint32_t Id() const { return id; }
    std::uint32_t StateWord() const { return state; }

private:
    JxString name;
    void* handle = nullptr;
    std::uint32_t id = 0;
    std::uint32_t state = State::Initial;
};

/// The known threads of the process by handle. Borrows the records.
class JxThreadTable
{
public:
    static JxThreadTable& Instance();

    JxThread* Find(void* handle) const;
    void Add(JxThread* thread);

    /// Does nothing when another record stands under its handle.
    void Remove(const JxThread* thread);

private:
    JxThreadTable() = default;

    JxHashMap<void*, JxThread*> threads;
};

/// The record of the thread that started the library; null while the library is stopped.
JxThread* JxMainThread();
