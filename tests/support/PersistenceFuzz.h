#pragma once

#include <cstdint>

/// One round each with data that follow from the seed alone. Faults show as reports of the sanitizers, or as
/// an end of the program with a message.

/// Stores a random chunk, damages it and reads, translates, merges and stores what is left of it.
void FuzzDamagedChunk(std::uint32_t seed);

/// The same for a buffer and its packed form.
void FuzzDamagedBuffer(std::uint32_t seed);
