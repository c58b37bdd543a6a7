#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

#include <cstdint>
#include <memory>

class JxLogListener;

/// Levels of a report. A listener's mask is a set of them.
struct JxLogLevel
{
    enum : std::uint32_t
    {
        Debug = 1,
        Trace = 2,
        Error = 4,
        Warning = 8,
        Info = 16,
        All = 31,
    };
};

/// Text of a single level, empty for every other value.
const char* JxLogLevelName(std::uint32_t level);

/// The listener kinds that exist from the start.
struct JxListenerKinds
{
    static constexpr QXGuid DebugOutput{0x51f155dd, 0x7aa77819};
    static constexpr QXGuid File{0x1fa732c0, 0x3bbe0666};
    static constexpr QXGuid Console{0x2ba41b30, 0x77a51b5d};
};

/// Source under which this library reports, 0 until it is started. The render engine sets its own later.
extern int JxLogSource;

/// Takes the reports of all modules and hands them to the listeners that want them:
///
///     JxLogger::Instance().SetContext(source, JxLogLevel::Error, __LINE__, __FILE__).Report("no %s", name);
///
/// One exists per process, for one thread.
class JxLogger
{
public:
    using ListenerFactory = std::unique_ptr<JxLogListener> (*)(const char* name);

    static JxLogger& Instance();

    /// Index of the source of that name, which is made when there is none; -1 for an empty or null name.
    int RegisterSource(const char* name);

    /// Null for an index that no source has.
    const char* SourceName(int source) const;

    /// False when the kind is known already.
    bool RegisterListenerKind(const QXGuid& kind, ListenerFactory factory);

    /// The listener of that name, made when there is none, which from now on accepts the source too. Null
    /// when the kind is unknown or the name belongs to a listener of another kind. The logger owns it.
    JxLogListener* AddListener(const QXGuid& kind, const char* name, int source);

    /// Says what the next reports are about.
    JxLogger& SetContext(int source, std::uint32_t level, int line, const char* sourceFile);

    /// 0, or -1 for a message of more than 65,535 characters, which is dropped.
    [[gnu::format(printf, 2, 3)]] int Report(const char* format, ...);

private:
    JxLogger();
    ~JxLogger();
    JxLogger(const JxLogger&) = delete;
    JxLogger& operator=(const JxLogger&) = delete;

    JxArray<char> buffer;
    int contextSource = 0;
    std::uint32_t contextLevel = JxLogLevel::Debug;
    int contextLine = 0;
    JxString contextFile;
    JxHashMap<JxString, std::unique_ptr<JxLogListener>> listeners;
    JxHashMap<QXGuid, ListenerFactory> kinds;
    JxArray<JxString> sources;
};
