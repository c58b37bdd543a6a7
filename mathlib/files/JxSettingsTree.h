#pragma once

#include "mathlib/containers/JxHashMap.h"
#include "mathlib/containers/JxString.h"

#include <cstdint>
#include <memory>

class JxFile;
class JxSettingsSection;

/// One named value of a section.
class JxSettingsEntry
{
public:
    JxSettingsEntry(JxSettingsSection* section, const char* key, const char* value)
        : key(key), section(section), value(value)
    {}

    const char* Key() const { return key.CStr(); }
    const char* Value() const { return value.CStr(); }
    void SetValue(const char* text) { value = text; }
    JxSettingsSection* Section() const { return section; }

private:
    JxString key;
    JxSettingsSection* section;
    JxString value;
};

/// Named values and sections within a section. Both keep the order in which they were first set; names are
/// told apart by case.
class JxSettingsSection
{
public:
    /// Sections may stand within each other this deep.
    static constexpr int MaxDepth = 200;

    JxSettingsSection(JxSettingsSection* parent, const char* name);
    ~JxSettingsSection();
    JxSettingsSection(const JxSettingsSection&) = delete;
    JxSettingsSection& operator=(const JxSettingsSection&) = delete;

    const char* Name() const { return name.CStr(); }

    /// Null for the root.
    JxSettingsSection* Parent() const { return parent; }

    JxSettingsSection* FindChild(const char* childName) const;

    /// Null only when the new section would stand too deep.
    JxSettingsSection* FindOrCreateChild(const char* childName);

    JxSettingsEntry* FindEntry(const char* key) const;

    /// Sets or adds a value. Answers the entry when it existed before, null when it is new.
    JxSettingsEntry* SetEntry(const char* key, const char* value);

    int CountEntries() const { return entries.Count(); }
    int CountChildren() const { return children.Count(); }
    JxSettingsEntry* EntryAt(int index) const;
    JxSettingsSection* ChildAt(int index) const;

    /// Deletes all entries and all sections within.
    void Clear();

    /// Writes entries and sections, moved in by so many blanks and each further section by step more.
    bool Write(JxFile& file, int indentation, int step) const;

private:
    JxSettingsSection* parent;
    int depth; ///< 0 for the root
    JxString name;
    JxHashMap<JxString, std::unique_ptr<JxSettingsEntry>> entries;
    JxHashMap<JxString, std::unique_ptr<JxSettingsSection>> children;
};

/// Settings as a text file keeps them: "key = value" lines in sections, which "<name>" opens and "</name>"
/// closes.
class JxSettingsTree
{
public:
    /// The step is the number of blanks by which a section's lines are moved in when written.
    explicit JxSettingsTree(std::uint16_t indentationStep);

    JxSettingsSection& Root() { return root; }
    const JxSettingsSection& Root() const { return root; }

    /// Replaces all settings by those of the file. On failure the tree holds what stood before the bad line,
    /// lineCount says how many lines that were, and message why it ended.
    bool ReadFile(const char* fileName, int& lineCount, JxString& message);

    /// False when not everything arrived in the file.
    bool WriteFile(const char* fileName) const;

    /// The section is a path like "a.b", made where it is missing; null means the root. previous, when given,
    /// takes the entry that existed before, or null.
    bool SetValue(const char* sectionPath, const char* key, const char* value,
                  JxSettingsEntry** previous = nullptr);

    /// With isDotted, each "." of the path leads from a section to one within it.
    static JxSettingsSection* FindSection(JxSettingsSection& start, const char* path, bool isDotted);

    /// The same, with every missing section made.
    static JxSettingsSection* CreateSectionPath(JxSettingsSection& start, const char* path, bool isDotted);

private:
    int step;
    JxSettingsSection root;
};
