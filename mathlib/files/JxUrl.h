#pragma once

class JxString;

/// Turns a file name into a URL, escaped up to its first "?". A text without any character that URLs forbid
/// stays as it is. 0, or -1 for a null text.
int JxPathToUrl(const char* text, JxString& out);

/// Replaces each "%" and its two hexadecimal digits by the character they stand for.
void JxUnescapeUrl(JxString& url);
