#pragma once

#include "Sources/QXTypes.h"
#include "mathlib/containers/JxBitSet.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

#include <memory>

struct QXPluginRecord;

struct QXParameterTypeFlags
{
    enum : std::uint32_t
    {
        Boxed = 0x1, ///< never lives in the parameter's storage word, whatever its size
        Hidden = 0x4,
        FlagSet = 0x8,
        Structure = 0x10,
        Enumeration = 0x20,
        LoadedFromFile = 0x40,
        ByteData = 0x80, ///< text or buffers instead of 32-bit words
        SavedWithFile = 0x100,
    };
};

/// What can be done with the values of a type. Any of the callbacks may be null.
struct QXValueCallbacks
{
    using ParameterCallback = QXResult (*)(QXParameter* parameter);

    ParameterCallback create = nullptr;
    ParameterCallback destroy = nullptr;
    /// Puts the value into the slot as a new chunk, or with load set reads it back from there. The slot may
    /// stay null.
    void (*saveLoad)(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load) = nullptr;
    /// Drops references to objects that are gone.
    ParameterCallback check = nullptr;
    QXResult (*copy)(QXParameter* destination, QXParameter* source) = nullptr;
    /// Parses the text, or writes the value's text into the buffer, if there is one, and answers its length
    /// with the terminator.
    int (*text)(QXParameter* parameter, char* buffer, bool parse) = nullptr;
};

/// What one parameter type is.
struct QXParameterTypeRecord : QXValueCallbacks
{
    int index = -1; ///< set by the manager
    QXGuid guid{};
    QXGuid parent{}; ///< (0, 0) for none
    JxString name;
    bool valid = false;
    int defaultSize = 0; ///< bytes of a value; 0 when it varies
    /// Values are pointers of this process, as wide as the machine's: files hold what they point at.
    bool holdsPointer = false;
    QXPluginRecord* plugin = nullptr; ///< the plug-in that declared the type
    int tableIndex = 0;               ///< into the manager's table of enumerations, flag sets or structures
    std::uint32_t flags = 0;
    QXClassId classId = 0; ///< of the objects that values name; 0 for all other values
    JxBitSet relatedTypes; ///< types that this one derives from, itself included
    /// Whose numbering the value follows, so that files translate it; (0, 0) for none.
    QXGuid owningManager{};
};
