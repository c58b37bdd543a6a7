/*
 * Turns file names into URLs and resolves the escapes in URLs, each in one pass that builds a new
 * string. The two directions are not exact opposites: a backslash comes back as a slash, and an
 * added scheme stays. Both write to the JxString only once the result is complete.
 */
#include "mathlib/files/JxUrl.h"

#include "mathlib/containers/JxString.h"

#include <algorithm>
#include <string>
#include <string_view>

static constexpr std::string_view fileScheme = "file://";

static bool MustBeEscaped(char c)
{
    return std::string_view(" \\+,;=@[]^{}").find(c) != std::string_view::npos;
}

static bool IsFileUrl(std::string_view text)
{
    JxString start(std::string(text.substr(0, fileScheme.size())).c_str());
    return start.CompareIgnoringCase(fileScheme.data()) == 0;
}

int JxPathToUrl(const char* text, JxString& out)
{
    if (!text) {
        out = "";
        return -1;
    }
    const std::string_view path = text;
    if (IsFileUrl(path) || std::none_of(path.begin(), path.end(), MustBeEscaped)) {
        out = text;
        return 0;
    }

    std::string url;
    if (path.find("://") == std::string_view::npos)
        url = fileScheme;
    const std::size_t query = std::min(path.find('?'), path.size());
    for (const char c : path.substr(0, query)) {
        constexpr char digits[] = "0123456789abcdef";
        // Comes before the general test, since the backslash is in the forbidden set too and would
        // otherwise turn into %5c.
        if (c == '\\')
            url += '/';
        else if (MustBeEscaped(c))
            url += {'%', digits[c >> 4], digits[c & 0xf]};
        else
            url += c;
    }
    url += path.substr(query);
    out = url.c_str();
    return 0;
}

static int HexDigit(char c)
{
    if (c >= '0' && c <= '9')
        return c - '0';
    if (c >= 'a' && c <= 'f')
        return c - 'a' + 10;
    if (c >= 'A' && c <= 'F')
        return c - 'A' + 10;
    return -1;
}

void JxUnescapeUrl(JxString& url)
{
    const std::string_view escaped(url.CStr(), static_cast<std::size_t>(url.Length()));
    std::string plain;
    // Each escape is resolved once: %2541 gives %41, not A. A % without two hexadecimal digits
    // behind it is copied as it is.
    for (std::size_t i = 0; i < escaped.size(); ++i) {
        const bool hasDigits = escaped[i] == '%' && i + 2 < escaped.size();
        const int high = hasDigits ? HexDigit(escaped[i + 1]) : -1;
        const int low = hasDigits ? HexDigit(escaped[i + 2]) : -1;
        if (high >= 0 && low >= 0) {
            plain += static_cast<char>(high << 4 | low);
            i += 2;
        } else {
            plain += escaped[i];
        }
    }
    // The view named escaped looks into the text of url, which therefore may change only now.
    url.AssignText(plain.data(), static_cast<int>(plain.size()));
}
