/*
 * Keeps one logger for the process, which formats a report once and hands the text to each
 * listener that accepts its source and level. RegisterSource gives out the index that AddListener
 * ties to a listener; SetContext followed by Report then sends a message. The context and the text
 * buffer are shared by all callers and change without a lock, so another thread's calls must not
 * come between or overlap these two.
 */
#include "mathlib/logs/JxLogger.h"

#include "mathlib/logs/JxConsoleListener.h"
#include "mathlib/logs/JxFileListener.h"
#include "mathlib/logs/JxOutputDebugListener.h"
#include "platform/system/SystemLocale.h"

#include <cstdarg>
#include <cstdio>

int JxLogSource = 0;

const char* JxLogLevelName(std::uint32_t level)
{
    switch (level) {
    case JxLogLevel::Debug:
        return "DEBUG";
    case JxLogLevel::Trace:
        return "TRACE";
    case JxLogLevel::Error:
        return "ERROR";
    case JxLogLevel::Warning:
        return "WARNING";
    case JxLogLevel::Info:
        return "INFO";
    default:
        return "";
    }
}

template <class Listener>
static std::unique_ptr<JxLogListener> MakeListener(const char* name)
{
    return std::make_unique<Listener>(name);
}

JxLogger& JxLogger::Instance()
{
    static JxLogger logger;
    return logger;
}

namespace {
struct LoggerLifetime
{
    // Instance builds its static object on the first call, and static objects end in the reverse
    // order of their construction.
    LoggerLifetime() { JxLogger::Instance(); }
};
} // namespace

// Begins before the other static objects of the module, so that they can report while they end.
[[gnu::init_priority(102)]] static const LoggerLifetime loggerLifetime;

JxLogger::JxLogger()
{
    buffer.Resize(256);
    RegisterListenerKind(JxListenerKinds::DebugOutput, MakeListener<JxOutputDebugListener>);
    RegisterListenerKind(JxListenerKinds::File, MakeListener<JxFileListener>);
    RegisterListenerKind(JxListenerKinds::Console, MakeListener<JxConsoleListener>);
}

JxLogger::~JxLogger() = default;

// An index is the position in sources plus 1, so 0 never names a source. The first name gets 1,
// and registering it again gives 1 once more.
int JxLogger::RegisterSource(const char* name)
{
    if (!name || !*name)
        return -1;
    const int known = sources.IndexOf(name);
    if (known >= 0)
        return known + 1;
    sources.PushBack(name);
    return sources.Count();
}

const char* JxLogger::SourceName(int source) const
{
    const JxString* name = sources.GetAt(source - 1);
    return name ? name->CStr() : nullptr;
}

bool JxLogger::RegisterListenerKind(const QXGuid& kind, ListenerFactory factory)
{
    if (kinds.Contains(kind))
        return false;
    kinds.Insert(kind, factory);
    return true;
}

JxLogListener* JxLogger::AddListener(const QXGuid& kind, const char* name, int source)
{
    // A name belongs to one listener whatever its kind, so the name is looked up before a factory
    // is.
    if (const auto* filed = listeners.FindValue(name)) {
        JxLogListener* listener = filed->get();
        if (listener->KindGuid() != kind)
            return nullptr;
        listener->AddSource(source);
        return listener;
    }

    const ListenerFactory* factory = kinds.FindValue(kind);
    std::unique_ptr<JxLogListener> made = factory ? (*factory)(name) : nullptr;
    // A factory may answer null, too. Nothing is filed under the name then, and a later call can
    // try again.
    if (!made)
        return nullptr;
    made->AddSource(source);
    return listeners.Insert(name, std::move(made))->value.get();
}

// The context stays until the next call, so several reports in a row can share it.
JxLogger& JxLogger::SetContext(int source, std::uint32_t level, int line, const char* sourceFile)
{
    contextSource = source;
    contextLevel = level;
    contextLine = line;
    contextFile = sourceFile;
    return *this;
}

int JxLogger::Report(const char* format, ...)
{
    constexpr int largestBuffer = 65536;
    if (listeners.IsEmpty())
        return 0;

    std::va_list arguments;
    va_start(arguments, format);
    int length = 0;
    // vsnprintf answers the length that the whole text needs without its terminator, so the text
    // fits only when that is less than the buffer. For example 300 characters don't fit the first
    // 256 bytes; the buffer doubles to 512 and the second pass succeeds. The larger buffer is kept
    // for later reports.
    while (true) {
        const SystemPlainNumbers plain;
        std::va_list pass; // each print uses its arguments up
        va_copy(pass, arguments);
        length = std::vsnprintf(buffer.begin(), static_cast<std::size_t>(buffer.Count()), format, pass);
        va_end(pass);
        if (length < buffer.Count() || buffer.Count() >= largestBuffer)
            break;
        buffer.Resize(2 * buffer.Count());
    }
    va_end(arguments);
    // A negative length means that formatting failed; it is below any buffer size and so has ended
    // the loop as well.
    if (length < 0 || length >= buffer.Count())
        return -1;

    for (const auto& entry : listeners) {
        JxLogListener& listener = *entry.value;
        // The mask is tested bit by bit: Error and Warning make 4 | 8 = 12, and 12 & 16 is 0, so
        // an Info report is skipped.
        if (listener.AcceptsSource(contextSource) && (listener.LevelMask() & contextLevel) != 0)
            listener.WriteMessage(contextSource, contextLevel, contextLine, contextFile.CStr(),
                                  buffer.begin());
    }
    return 0;
}
