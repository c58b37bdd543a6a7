/*
 * Runs one-line script commands and holds the values they work with. Commands enter a shared list
 * as their Primitive objects are made and leave it when these end; the plug-in code tags them with
 * a module and allows or bars them. A line goes through ReadScript, which splits it into a command
 * name and typed arguments, and then RunScript, which finds the command and calls it with their
 * addresses. Wrong syntax, unknown names and failed conversions throw ScriptError.
 */
#include "platform/host/HostScript.h"

#include "platform/host/HostInterface.h"
#include "platform/host/HostScriptCommands.h"
#include "platform/host/HostText.h"

#include <algorithm>
#include <cctype>
#include <cstdio>

ScriptError::~ScriptError() = default;

Value ok{Value::Ok()};
Value empty{Value::Empty()};

Interface* const MAXScript_interface = GetCOREInterface();

bool Value::ToBool() const
{
    if (auto held = std::get_if<bool>(&content))
        return *held;
    throw ScriptError("Unable to convert: " + Print() + " to type: Boolean");
}

// Cuts the fraction off toward zero: 2.9 gives 2 and -2.9 gives -2. NaN fails both comparisons, so
// it ends in the error like numbers that are too large.
int Value::ToInt() const
{
    if (auto held = std::get_if<int>(&content))
        return *held;
    auto held = std::get_if<float>(&content);
    // Only these fit; anything else has no meaning as a whole number.
    if (held && *held > -2147483648.0f && *held < 2147483648.0f)
        return static_cast<int>(*held);
    throw ScriptError("Unable to convert: " + Print() + " to type: Integer");
}

float Value::ToFloat() const
{
    if (auto held = std::get_if<float>(&content))
        return *held;
    // A float has 24 bits of precision, so large integers may be rounded: 16777217 becomes
    // 16777216.
    if (auto held = std::get_if<int>(&content))
        return static_cast<float>(*held);
    throw ScriptError("Unable to convert: " + Print() + " to type: Float");
}

const std::string& Value::ToText() const
{
    if (auto held = std::get_if<std::string>(&content))
        return *held;
    throw ScriptError("Unable to convert: " + Print() + " to type: String");
}

std::string Value::Print() const
{
    struct Printer
    {
        std::string operator()(Empty) const { return "empty"; }
        std::string operator()(Ok) const { return "OK"; }
        std::string operator()(bool value) const { return value ? "true" : "false"; }
        std::string operator()(int value) const { return std::to_string(value); }
        std::string operator()(float value) const { return TextOfFloat(value); }
        std::string operator()(const std::string& value) const { return '"' + value + '"'; }
    };
    return std::visit(Printer(), content);
}

namespace {

struct Command
{
    const Primitive* primitive;
    void* module = nullptr;
    // Tells a command that was given to the host, whose module is null, from one that has no owner
    // yet.
    bool tagged = false;
    bool allowed = true;
};

/// Commands register themselves while modules are loaded, before anything else here is sure to be made.
std::vector<Command>& Commands()
{
    // Made at the latest in the first Primitive's constructor, so it is complete before that
    // object is and, for static objects, is destroyed after it; ~Primitive can still use it.
    static std::vector<Command> commands;
    return commands;
}

std::string Lowered(std::string text)
{
    std::transform(text.begin(), text.end(), text.begin(),
                   [](unsigned char letter) { return static_cast<char>(std::tolower(letter)); });
    return text;
}

} // namespace

Primitive::Primitive(const char* name, PrimitiveFunction function, int) : name(name), function(function)
{
    Commands().push_back({this});
}

Primitive::~Primitive()
{
    std::erase_if(Commands(), [this](const Command& command) { return command.primitive == this; });
}

// Ignores case and passes over barred commands, so an older command of the same name comes back
// when a newer module's is barred.
const Primitive* FindScriptCommand(const char* name)
{
    std::string wanted = Lowered(name);
    // The newest one of a name counts.
    for (auto command = Commands().rbegin(); command != Commands().rend(); ++command)
        if (command->allowed && Lowered(command->primitive->Name()) == wanted)
            return command->primitive;
    return nullptr;
}

// Leaves a tagged command with its first owner, so call it with null before a module is loaded and
// with the handle after.
void TagNewScriptCommands(void* module)
{
    for (Command& command : Commands())
        if (!command.tagged) {
            command.module = module;
            command.tagged = true;
        }
}

void AllowScriptCommands(void* module, bool allow)
{
    for (Command& command : Commands())
        if (command.module == module)
            command.allowed = allow;
}

void ScriptListener::Print(const std::string& more)
{
    text += more;
    if (onTerminal)
        std::fwrite(more.data(), 1, more.size(), stdout);
}

const int thread_locals_index = 0;

ScriptThread& GetScriptThread(int)
{
    // Scripts run on the host's one thread.
    static ScriptThread thread;
    return thread;
}

namespace {

/// Takes a command line apart.
class ScriptReader
{
public:
    explicit ScriptReader(const std::string& line) : line(line) {}

    bool AtEnd()
    {
        while (at < line.size() && std::isspace(static_cast<unsigned char>(line[at])))
            at++;
        return at == line.size();
    }

    std::string Word()
    {
        std::size_t start = at;
        while (at < line.size() && !std::isspace(static_cast<unsigned char>(line[at])) && line[at] != '"')
            at++;
        return line.substr(start, at - start);
    }

    // Expects AtEnd to have just returned false, so that a letter other than white space is at
    // hand. Integers are tried before floats, so 3 stays an integer.
    Value Argument()
    {
        if (line[at] == '"')
            return Value(Text());
        std::string word = Word();
        std::string lowered = Lowered(word);
        if (lowered == "true" || lowered == "on")
            return Value(true);
        if (lowered == "false" || lowered == "off")
            return Value(false);
        if (auto number = IntOfText(word))
            return Value(*number);
        if (auto number = FloatOfText(word))
            return Value(*number);
        throw ScriptError("Syntax error: " + word);
    }

private:
    std::string Text()
    {
        std::string text;
        for (at++; at < line.size(); at++) {
            char letter = line[at];
            if (letter == '"') {
                at++;
                return text;
            }
            // A backslash before any other letter stays as it is: \maps keeps it, while \new
            // becomes a line break and "ew".
            if (letter == '\\' && at + 1 < line.size()) {
                char next = line[at + 1];
                bool known = next == '"' || next == '\\' || next == 'n' || next == 't';
                if (known) {
                    letter = next == 'n' ? '\n' : next == 't' ? '\t' : next;
                    at++;
                }
            }
            text += letter;
        }
        throw ScriptError("Syntax error: a text has no end");
    }

    const std::string& line;
    std::size_t at = 0;
};

} // namespace

ScriptCall ReadScript(const std::string& line)
{
    ScriptReader reader(line);
    if (reader.AtEnd())
        throw ScriptError("Syntax error: no command");
    ScriptCall call{reader.Word()};
    // AtEnd also skips the white space before each argument. None is needed around a text, since
    // Word stops at a quote: print"a"1 gives two arguments.
    while (!reader.AtEnd())
        call.arguments.push_back(reader.Argument());
    return call;
}

Value* RunScript(ScriptCall call)
{
    const Primitive* command = FindScriptCommand(call.command.c_str());
    if (!command)
        throw ScriptError("Unknown command: " + call.command);
    // The command gets pointers into this function's own copy of the call, so they are good only
    // until it returns.
    std::vector<Value*> addresses;
    for (Value& argument : call.arguments)
        addresses.push_back(&argument);
    return command->Call(addresses.data(), static_cast<int>(addresses.size()));
}

Value* RunScript(const std::string& line)
{
    return RunScript(ReadScript(line));
}
