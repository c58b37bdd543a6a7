#pragma once

#include <cstdint>

/// Name of a plug-in, manager, reader, parameter type or prototype that never changes.
struct QXGuid
{
    std::uint32_t first = 0;
    std::uint32_t second = 0;

    constexpr QXGuid() = default;
    constexpr QXGuid(std::uint32_t first, std::uint32_t second) : first(first), second(second) {}

    constexpr bool operator==(const QXGuid&) const = default;
};
