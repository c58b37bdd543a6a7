#pragma once

#include "Sources/QXChunk.h"

#include <algorithm>
#include <vector>

/// The words of a section; none when the chunk doesn't have it.
inline std::vector<std::uint32_t> SectionOf(QXChunk& chunk, std::uint32_t tag)
{
    std::vector<std::uint32_t> words(std::max(chunk.FindSectionWithSize(tag) / 4, 0));
    for (std::uint32_t& word : words)
        word = chunk.FetchDword();
    return words;
}
