#pragma once

#include <optional>
#include <string>

// Numbers as texts, the same in every locale. For the host's own use.

/// The shortest text that reads back as the same number.
std::string TextOfFloat(float number);

/// No value when the text is no number, or more than one.
std::optional<float> FloatOfText(const std::string& text);
std::optional<int> IntOfText(const std::string& text);
