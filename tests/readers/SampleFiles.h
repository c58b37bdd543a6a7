#pragma once

#include <string>
#include <vector>

/// The bytes that pairs of hexadecimal digits stand for.
std::string FromHex(const char* digits);

/// A small picture file, most of them written by other programs.
struct SampleFile
{
    const char* name;
    /// The picture as letters, line by line: red, green, blue, cyan, magenta, yellow, white and black (K).
    const char* picture;
    const char* hex;

    std::string Extension() const;
    std::string Bytes() const { return FromHex(hex); }
};

extern const std::vector<SampleFile> SampleFiles;
