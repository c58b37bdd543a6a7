#pragma once

#include "Sources/files/QXChunk.h"

#include <algorithm>
#include <bit>
#include <concepts>
#include <memory>
#include <vector>

/// The words of a section; none when the chunk doesn't have it.
inline std::vector<std::uint32_t> SectionOf(QXChunk& chunk, std::uint32_t tag)
{
    std::vector<std::uint32_t> words(std::max(chunk.FindSectionWithSize(tag) / 4, 0));
    for (std::uint32_t& word : words)
        word = chunk.FetchDword();
    return words;
}

/// Floats and whole numbers as a chunk holds them.
template <class... Values>
std::vector<std::uint32_t> WordsOf(Values... values)
{
    constexpr auto wordOf = [](auto value) {
        if constexpr (std::same_as<decltype(value), float>)
            return std::bit_cast<std::uint32_t>(value);
        else
            return static_cast<std::uint32_t>(value);
    };
    return {wordOf(values)...};
}

/// A chunk of that object version with what `write` puts into it.
template <class Write>
std::unique_ptr<QXChunk> MakeChunk(int version, Write write)
{
    std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Object);
    chunk->BeginWriting();
    chunk->SetObjectVersion(version);
    write(*chunk);
    chunk->Finish();
    return chunk;
}
