#pragma once

#include "Sources/QXChunk.h"

#include <algorithm>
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
