/*
 * Turns numbers into text and back through the standard library's locale-free character
 * conversions, with one shared template for both readers.
 */
#include "platform/host/HostText.h"

#include <charconv>

template <typename Number>
static std::optional<Number> Read(const std::string& text)
{
    Number number{};
    const char* end = text.data() + text.size();
    auto [stop, error] = std::from_chars(text.data(), end, number);
    // The parse must use up the whole text: "12" gives 12, while "12 " and an empty text give no
    // value.
    return error == std::errc() && stop == end ? std::optional(number) : std::nullopt;
}

std::string TextOfFloat(float number)
{
    char text[64];
    return {text, std::to_chars(text, text + sizeof text, number).ptr};
}

std::optional<float> FloatOfText(const std::string& text)
{
    return Read<float>(text);
}

std::optional<int> IntOfText(const std::string& text)
{
    return Read<int>(text);
}
