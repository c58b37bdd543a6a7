#pragma once

#include <array>
#include <cfenv>
#include <cstdint>

/// Registers eax, ebx, ecx and edx after a processor query.
using SystemProcessorWords = std::array<std::uint32_t, 4>;

/// Asks the processor about itself. False, with all words 0, where it knows no such query.
bool SystemQueryProcessor(std::uint32_t query, SystemProcessorWords& words);

/// The control word of the x87 unit. Without such a unit it reads as the default and setting it does nothing.
std::uint16_t SystemGetFpuControlWord();
void SystemSetFpuControlWord(std::uint16_t word);

/// Puts the whole floating-point environment back when it goes out of scope.
class SystemFloatingPointGuard
{
public:
    SystemFloatingPointGuard();
    ~SystemFloatingPointGuard();
    SystemFloatingPointGuard(const SystemFloatingPointGuard&) = delete;
    SystemFloatingPointGuard& operator=(const SystemFloatingPointGuard&) = delete;

private:
    std::fenv_t environment;
};
