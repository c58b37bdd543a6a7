#pragma once

#include "platform/host/HostApi.h"

#include <stdexcept>
#include <string>
#include <variant>
#include <vector>

class Interface;

/// Ends a script with a message.
class HOST_API ScriptError : public std::runtime_error
{
public:
    using std::runtime_error::runtime_error;
    ~ScriptError() override;
};

/// A value of the script language. The conversions throw a ScriptError when the value is of another type; a
/// whole number counts as a float too, and a float as a whole number without its fraction.
class HOST_API Value
{
public:
    struct Ok
    {};
    struct Empty
    {};
    using Content = std::variant<Empty, Ok, bool, int, float, std::string>;

    explicit Value(Content content) : content(std::move(content)) {}

    bool ToBool() const;
    int ToInt() const;
    float ToFloat() const;
    const std::string& ToText() const;
    bool IsText() const { return std::holds_alternative<std::string>(content); }

    /// As the listener shows it.
    std::string Print() const;

private:
    Content content;
};

// What commands answer when there is nothing more to say: done, and refused.
HOST_API extern Value ok;
HOST_API extern Value empty;

/// The arguments belong to the caller and are gone after the call; the result must outlive it: &ok or &empty.
using PrimitiveFunction = Value* (*)(Value** arguments, int count);

/// Adds a command to the script language for as long as the object lives. Names are found in any case.
class HOST_API Primitive
{
public:
    Primitive(const char* name, PrimitiveFunction function, int flags = 0);
    ~Primitive();
    Primitive(const Primitive&) = delete;
    Primitive& operator=(const Primitive&) = delete;

    const std::string& Name() const { return name; }
    Value* Call(Value** arguments, int count) const { return function(arguments, count); }

private:
    std::string name;
    PrimitiveFunction function;
};

/// The host, as scripts see it.
HOST_API extern Interface* const MAXScript_interface;

/// Where a command's messages go.
class HOST_API ScriptListener
{
public:
    void Print(const std::string& text);

    const std::string& Text() const { return text; }
    void Clear() { text.clear(); }
    /// Sends what is printed to the standard output as well.
    void ShowOnTerminal(bool show) { onTerminal = show; }

private:
    std::string text;
    bool onTerminal = false;
};

/// What the host keeps for one script thread.
struct ScriptThread
{
    ScriptListener listener;
};

/// Names the calling thread's data.
HOST_API extern const int thread_locals_index;
HOST_API ScriptThread& GetScriptThread(int index);

/// One command with its arguments, as in: export2zko "out/a.zko" false 1. Arguments are texts in quotes,
/// numbers, true, false, on and off.
struct ScriptCall
{
    std::string command;
    std::vector<Value> arguments{};
};

/// Throws a ScriptError for a line that can't be read.
HOST_API ScriptCall ReadScript(const std::string& line);
/// Throws a ScriptError for an unknown command, and when the command does.
HOST_API Value* RunScript(ScriptCall call);
HOST_API Value* RunScript(const std::string& line);
