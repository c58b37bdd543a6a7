/*
 * Reads a text file into a tree of sections and writes such a tree back. Reading goes line by
 * line: a small reader keeps the section that is open at the moment, steps into a child at an
 * opening tag, back to the parent at a closing one, and puts entries into the current section.
 * Writing walks the tree recursively. Dotted paths are resolved by one shared walk, which either
 * only looks for sections or also makes them. Each section owns its entries and children, while
 * pointers to the parent own nothing.
 */
#include "mathlib/files/JxSettingsTree.h"

#include "mathlib/files/JxFile.h"

#include <string>
#include <string_view>

JxSettingsSection::JxSettingsSection(JxSettingsSection* parent, const char* name)
    : parent(parent), depth(parent ? parent->depth + 1 : 0), name(name)
{}

JxSettingsSection::~JxSettingsSection() = default;

JxSettingsSection* JxSettingsSection::FindChild(const char* childName) const
{
    const auto* child = children.FindValue(childName);
    return child ? child->get() : nullptr;
}

JxSettingsSection* JxSettingsSection::FindOrCreateChild(const char* childName)
{
    if (JxSettingsSection* child = FindChild(childName))
        return child;
    // The root has depth 0, so a section at depth 199 can still get a child and one at depth 200
    // cannot. This also bounds the recursion of Write.
    if (depth >= MaxDepth)
        return nullptr;
    // Sections are held by pointer, so their addresses stay put when the map moves its items;
    // children and entries rely on this for their way back.
    return children.Insert(childName, std::make_unique<JxSettingsSection>(this, childName))->value.get();
}

JxSettingsEntry* JxSettingsSection::FindEntry(const char* key) const
{
    const auto* entry = entries.FindValue(key);
    return entry ? entry->get() : nullptr;
}

JxSettingsEntry* JxSettingsSection::SetEntry(const char* key, const char* value)
{
    JxSettingsEntry* entry = FindEntry(key);
    if (entry)
        entry->SetValue(value);
    else
        entries.Insert(key, std::make_unique<JxSettingsEntry>(this, key, value));
    // Still null after an insertion, so null tells the caller that the key is new, not that
    // something failed.
    return entry;
}

JxSettingsEntry* JxSettingsSection::EntryAt(int index) const
{
    return index >= 0 && index < entries.Count() ? entries.begin()[index].value.get() : nullptr;
}

JxSettingsSection* JxSettingsSection::ChildAt(int index) const
{
    return index >= 0 && index < children.Count() ? children.begin()[index].value.get() : nullptr;
}

void JxSettingsSection::Clear()
{
    entries.Clear();
    children.Clear();
}

bool JxSettingsSection::Write(JxFile& file, int indentation, int step) const
{
    for (const auto& entry : entries) {
        // A copy is changed, so the value in memory keeps its line feeds while the file gets
        // blanks.
        JxString value(entry.value->Value());
        value.ReplaceEvery("\n", " "); // a second line would make the file unreadable
        // "%*s" with an empty text prints just the indentation: 4 gives four blanks.
        if (file.WriteFormatted("%*s%s = %s\n", indentation, "", entry.value->Key(), value.CStr()) < 0)
            return false;
    }
    for (const auto& child : children) {
        const JxSettingsSection& section = *child.value;
        // The tags stand at this section's own indentation and the content one step further in.
        // The first failed write ends the whole recursion.
        if (file.WriteFormatted("%*s<%s>\n", indentation, "", section.Name()) < 0 ||
            !section.Write(file, indentation + step, step) ||
            file.WriteFormatted("%*s</%s>\n", indentation, "", section.Name()) < 0)
            return false;
    }
    return true;
}

namespace {

void Trim(JxString& text)
{
    const auto isBlank = [](char c) { return c == ' ' || c == '\t' || c == '\n'; };
    int start = 0;
    int end = text.Length();
    while (start < end && isBlank(text[start]))
        ++start;
    while (end > start && isBlank(text[end - 1]))
        --end;
    // Text of blanks alone leaves start equal to end and becomes empty.
    text.KeepRange(start, end - start);
}

JxString CutOut(JxString text, int start, int end)
{
    // The end is exclusive: 1 and 4 cut "abc" out of "<abc>".
    text.KeepRange(start, end - start);
    return text;
}

/// Reads a line of any length. False at the end of the file.
bool ReadLine(JxFile& file, JxString& line)
{
    constexpr std::size_t pieceSize = 1024;
    char piece[pieceSize];
    std::string text;
    bool isWhole = false;
    // Each piece holds up to 1023 characters, so a line of 1500 takes two rounds. The first piece
    // is full and lacks a line feed, which is the sign to go on.
    while (!isWhole && file.GetString(piece, pieceSize)) {
        const std::string_view added = piece;
        text += added;
        // A piece that leaves room is the last one, also where a zero byte hides the line feed.
        isWhole = added.size() < pieceSize - 1 || added.back() == '\n';
    }
    line = text.c_str();
    // The last line counts even without a line feed, as when it is exactly 1023 characters long
    // and the next read finds nothing.
    return isWhole || !text.empty();
}

/// Puts the lines of a settings file into sections, one after the other.
class SettingsReader
{
public:
    SettingsReader(JxSettingsSection& root, JxString& message) : section(&root), message(message) {}

    /// False, with the reason as the message, when the line makes no sense.
    bool TakeLine(JxString line)
    {
        Trim(line);
        // Empty lines and those that begin with '#' are accepted, so they add to the line count as
        // well.
        if (line.IsEmpty() || line[0] == '#')
            return true;
        return line[0] == '<' ? TakeTag(line) : TakeEntry(line);
    }

private:
    bool TakeTag(const JxString& line)
    {
        // The last '>' ends the tag, so a name may contain one, and text behind it is ignored.
        // Since the line begins with '<', a hit lies at 1 or later and line[1] exists.
        const int end = line.FindLastCharBefore('>');
        if (end < 0) {
            message = "can't find end of section tag";
            return false;
        }
        const bool isClosing = line[1] == '/';
        const int start = isClosing ? 2 : 1;
        const JxString name = CutOut(line, start, end);
        return isClosing ? CloseSection(name) : OpenSection(name);
    }

    bool CloseSection(const JxString& name)
    {
        // Sections must close in the reverse order of opening; the comparison is by exact name.
        if (name != section->Name()) {
            message.PrintFormatted("closing bad section : %s != %s", name.CStr(), section->Name());
            return false;
        }
        // The root has no parent, so "</root>" at the top level is accepted and changes nothing.
        if (section->Parent())
            section = section->Parent();
        return true;
    }

    bool OpenSection(const JxString& name)
    {
        // A name that occurs twice within a section reopens the first one, so the entries of both
        // blocks end up together.
        JxSettingsSection* child = section->FindOrCreateChild(name.CStr());
        if (!child) {
            message.PrintFormatted("can't create subsection %s in %s", name.CStr(), section->Name());
            return false;
        }
        section = child;
        return true;
    }

    bool TakeEntry(const JxString& line)
    {
        // Only the first '=' separates: "a = b = c" gives the key "a" and the value "b = c".
        const int separator = line.FindCharFrom('=');
        if (separator < 0) {
            message = "can't find equal ('=') separator";
            return false;
        }
        JxString key = CutOut(line, 0, separator);
        JxString value = CutOut(line, separator + 1, line.Length());
        Trim(key);
        Trim(value);
        // A key that comes again replaces the earlier value but keeps its place in the order.
        section->SetEntry(key.CStr(), value.CStr());
        return true;
    }

    JxSettingsSection* section;
    JxString& message;
};

/// Walks a path of section names and takes each step by the given function.
template <class Step>
JxSettingsSection* WalkPath(JxSettingsSection& start, const char* path, bool isDotted, Step step)
{
    const JxString whole(path);
    JxSettingsSection* section = &start;
    int from = 0;
    while (section) {
        // For "a.b" the first round finds the dot at 1 and steps to "a"; the second starts at 2,
        // finds none and steps to "b". Without dots allowed, the whole path is one name.
        const int dot = isDotted ? whole.FindCharFrom('.', from) : -1;
        const int end = dot < 0 ? whole.Length() : dot;
        // An empty path still takes one step, with an empty name, so it does not lead to the start
        // itself. A null from the step ends the walk.
        section = step(*section, CutOut(whole, from, end).CStr());
        if (dot < 0)
            break;
        from = dot + 1;
    }
    return section;
}

} // namespace

JxSettingsTree::JxSettingsTree(std::uint16_t indentationStep) : step(indentationStep), root(nullptr, "root")
{}

bool JxSettingsTree::ReadFile(const char* fileName, int& lineCount, JxString& message)
{
    // Cleared before anything is checked, so the old settings are gone even when the file can't be
    // opened. Pointers to earlier sections and entries end here too.
    root.Clear();
    lineCount = 0;
    if (!fileName) {
        message = "null filename";
        return false;
    }
    JxFile file;
    if (!file.Open(fileName, JxFileMode::ReadText)) {
        message.PrintFormatted("can't open file : %s", fileName);
        return false;
    }

    SettingsReader reader(root, message);
    JxString line;
    while (ReadLine(file, line)) {
        // The reader has already set the message, and the bad line stays uncounted: a failure in
        // the third line leaves 2.
        if (!reader.TakeLine(line))
            return false;
        ++lineCount;
    }
    // ReadLine also stops on a read error, so only the state of the file tells a proper end from a
    // broken one.
    const bool isComplete = file.AtEnd() && file.IsValid();
    message = isComplete ? "OK" : "Fails at the end.";
    return isComplete;
}

bool JxSettingsTree::WriteFile(const char* fileName) const
{
    JxFile file;
    if (!fileName || !file.Open(fileName, JxFileMode::WriteText))
        return false;
    const bool isWritten = root.Write(file, 0, step);
    // Close stands first so that it runs even after a failed write; its result matters because
    // buffered text may fail to reach the disk only then.
    return file.Close() && isWritten;
}

bool JxSettingsTree::SetValue(const char* sectionPath, const char* key, const char* value,
                              JxSettingsEntry** previous)
{
    JxSettingsSection* section = sectionPath ? CreateSectionPath(root, sectionPath, true) : &root;
    // Happens when the path leads too deep; the sections made on the way there remain.
    if (!section)
        return false;
    JxSettingsEntry* existed = section->SetEntry(key, value);
    if (previous)
        *previous = existed;
    return true;
}

JxSettingsSection* JxSettingsTree::FindSection(JxSettingsSection& start, const char* path, bool isDotted)
{
    return WalkPath(start, path, isDotted,
                    [](JxSettingsSection& section, const char* name) { return section.FindChild(name); });
}

JxSettingsSection* JxSettingsTree::CreateSectionPath(JxSettingsSection& start, const char* path,
                                                     bool isDotted)
{
    return WalkPath(start, path, isDotted, [](JxSettingsSection& section, const char* name) {
        return section.FindOrCreateChild(name);
    });
}
