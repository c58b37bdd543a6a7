#pragma once

#include <memory>

struct QXPluginEntry;

/// What a reader can do.
struct QXReaderCapabilities
{
    enum : int
    {
        LoadsFiles = 0x01,
        SavesFiles = 0x02,
        LoadsMemory = 0x04,
        SavesMemory = 0x08,
        LoadsStreams = 0x40,
    };
};

/// Turns media files into what the engine uses, and back. The plug-in manager makes a reader for one use;
/// whoever asked for it ends it with Dispose.
class QXDataReader
{
public:
    virtual ~QXDataReader() = default;
    QXDataReader(const QXDataReader&) = delete;
    QXDataReader& operator=(const QXDataReader&) = delete;

    /// Deletes the reader.
    virtual void Dispose() { delete this; }

    /// The record under which the reader is registered.
    virtual const QXPluginEntry* GetPluginEntry() const = 0;

    virtual int CountOptions() const { return 0; }
    /// Kind and label of an option with the values it can have, as in "Enum:Interlace Mode:None=0,Adam7=1".
    /// The kinds are Enum, Flags, Percentage and Boolean.
    virtual const char* DescribeOption(int /*index*/) const { return nullptr; }

    /// Bits of QXReaderCapabilities.
    virtual int GetCapabilities() const = 0;

protected:
    QXDataReader() = default;
};

/// Ends readers, which belong to whoever asked for them.
struct QXReaderDeleter
{
    template <class Reader>
    void operator()(Reader* reader) const
    {
        reader->Dispose();
    }
};

template <class Reader>
using QXReaderPtr = std::unique_ptr<Reader, QXReaderDeleter>;
