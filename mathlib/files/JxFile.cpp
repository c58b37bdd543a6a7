/*
 * Wraps a C stream: Open turns the mode into the runtime's mode text, and the other methods pass
 * their work to the stream it yields. That mode text also decides two later things: whether a
 * failed open is tried again with a changed name, and whether GetString converts line ends. Errors
 * stay recorded in the stream, where IsValid and Close look for them.
 */
#include "mathlib/files/JxFile.h"

#include "mathlib/containers/JxString.h"
#include "platform/system/SystemFiles.h"
#include "platform/system/SystemLocale.h"

#include <cstdarg>
#include <cstring>
#include <utility>

static const char* OpenText(std::uint32_t mode)
{
    // The letters matter beyond the runtime: a leading 'r' means that the file must exist, and a
    // missing 'b' makes it a text file to GetString.
    switch (mode) {
    case JxFileMode::Write:
        return "wb";
    case JxFileMode::Update:
        return "r+b";
    case JxFileMode::Append:
        return "ab";
    case JxFileMode::AppendAndRead:
        return "a+b";
    case JxFileMode::ReadText:
        return "r";
    case JxFileMode::WriteText:
        return "w";
    case JxFileMode::UpdateText:
        return "r+";
    case JxFileMode::AppendText:
        return "a";
    case JxFileMode::AppendAndReadText:
        return "a+";
    default:
        return "rb";
    }
}

static int RuntimeOrigin(JxSeekOrigin origin)
{
    switch (origin) {
    case JxSeekOrigin::Start:
        return SEEK_SET;
    case JxSeekOrigin::End:
        return SEEK_END;
    case JxSeekOrigin::Current:
        return SEEK_CUR;
    }
    return SEEK_SET;
}

JxFile::~JxFile()
{
    // Named with its class because a destructor no longer reaches overrides of derived classes.
    JxFile::Close();
}

bool JxFile::Open(const char* name, std::uint32_t mode)
{
    const JxString asGiven(name); // closing may end what the name belongs to
    Close();

    const char* openText = OpenText(mode);
    file = SystemOpenFile(asGiven.CStr(), openText);
    // Only modes beginning with 'r' get a second try; the others create a missing file, under the
    // name as given.
    if (!file && openText[0] == 'r') {
        // Systems that forbid some characters have written blanks in their place.
        JxString allowed = asGiven;
        allowed.BlankInvalidPathChars();
        if (allowed != asGiven)
            file = SystemOpenFile(allowed.CStr(), openText);
    }
    isText = std::strchr(openText, 'b') == nullptr;
    return file && !std::ferror(file);
}

bool JxFile::Close()
{
    // The member is cleared first, so a second Close, or the destructor after one, finds nothing
    // to do and cannot close the stream twice.
    std::FILE* closing = std::exchange(file, nullptr);
    if (!closing)
        return true;
    // Must be asked before fclose, which ends the stream; an earlier failed write need not show in
    // the result of fclose.
    const bool failedBefore = std::ferror(closing) != 0;
    return std::fclose(closing) == 0 && !failedBefore;
}

std::int64_t JxFile::Position() const
{
    return std::ftell(file);
}

std::int64_t JxFile::Size() const
{
    // Measured by going to the end and back. A successful fseek also clears the end-of-file mark,
    // so AtEnd is false after this call.
    const long position = std::ftell(file);
    std::fseek(file, 0, SEEK_END);
    const long size = std::ftell(file);
    std::fseek(file, position, SEEK_SET);
    return size;
}

bool JxFile::IsValid() const
{
    return file && !std::ferror(file);
}

bool JxFile::Seek(std::int64_t offset, JxSeekOrigin origin)
{
    return std::fseek(file, offset, RuntimeOrigin(origin)) == 0;
}

int JxFile::Read(void* buffer, int count)
{
    // The whole count is read as a single item, so fread answers 1 or 0. Asking for 10 bytes with
    // 4 left gives 0, though the file position has moved on.
    return count > 0 && std::fread(buffer, static_cast<std::size_t>(count), 1, file) == 1 ? count : 0;
}

int JxFile::Write(const void* buffer, int count)
{
    return count > 0 && std::fwrite(buffer, static_cast<std::size_t>(count), 1, file) == 1 ? count : 0;
}

bool JxFile::GetString(char* buffer, int size)
{
    if (!std::fgets(buffer, size, file))
        return false;
    if (!isText)
        return true;

    // Lines from other systems end with a carriage return too. The buffer may have been full before the line
    // feed.
    char* end = buffer + std::strlen(buffer);
    // Turns "ab\r\n" into "ab\n".
    if (end - buffer >= 2 && end[-1] == '\n' && end[-2] == '\r') {
        end[-2] = '\n';
        end[-1] = '\0';
    } else if (end > buffer && end[-1] == '\r') {
        // With a size of 5, "abc\r\n" arrives as "abc\r". The line feed is fetched here and
        // replaces the carriage return; any other character is put back for the next read, and the
        // carriage return stays.
        const int next = std::fgetc(file);
        if (next == '\n')
            end[-1] = '\n';
        else if (next != EOF)
            std::ungetc(next, file);
    }
    return true;
}

int JxFile::WriteFormatted(const char* format, ...)
{
    // Has to live until the call below is done, as it keeps the locale out of the numbers.
    const SystemPlainNumbers plain;
    std::va_list arguments;
    va_start(arguments, format);
    const int written = std::vfprintf(file, format, arguments);
    va_end(arguments);
    return written;
}

int JxFile::ReadFormatted(const char* format, ...)
{
    const SystemPlainNumbers plain;
    std::va_list arguments;
    va_start(arguments, format);
    const int assigned = std::vfscanf(file, format, arguments);
    va_end(arguments);
    return assigned;
}

int JxFile::Flush()
{
    return std::fflush(file);
}

bool JxFile::AtEnd() const
{
    return std::feof(file) != 0;
}

int JxFile::ReadItems(void* buffer, int itemSize, int count)
{
    if (itemSize <= 0 || count <= 0)
        return 0;
    // An item cut off by the end of the file is not counted, unlike in Read, where a short read
    // loses the whole result.
    return static_cast<int>(
        std::fread(buffer, static_cast<std::size_t>(itemSize), static_cast<std::size_t>(count), file));
}

std::uint32_t JxFileStatMode(const char* name)
{
    return name && *name ? SystemFileMode(name) : 0;
}
