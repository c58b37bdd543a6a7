/*
 * Queries the processor and accesses the x87 control word with x86 instructions, or gives fixed
 * answers on other processors. The guard saves the floating-point environment when made and
 * restores it at the end of its scope.
 */
#include "platform/system/SystemProcessor.h"

#if defined(__x86_64__) || defined(__i386__)

#include <cpuid.h>

bool SystemQueryProcessor(std::uint32_t query, SystemProcessorWords& words)
{
    words = {};
    // __get_cpuid writes no words for a query above the supported range, so the clearing before it
    // supplies the zeros.
    return __get_cpuid(query, &words[0], &words[1], &words[2], &words[3]) != 0;
}

std::uint16_t SystemGetFpuControlWord()
{
    std::uint16_t word = 0;
    __asm__ volatile("fnstcw %0" : "=m"(word));
    return word;
}

void SystemSetFpuControlWord(std::uint16_t word)
{
    __asm__ volatile("fldcw %0" : : "m"(word));
}

#else

bool SystemQueryProcessor(std::uint32_t, SystemProcessorWords& words)
{
    words = {};
    return false;
}

std::uint16_t SystemGetFpuControlWord()
{
    constexpr std::uint16_t initialWord = 0x037f;
    return initialWord;
}

void SystemSetFpuControlWord(std::uint16_t)
{}

#endif

SystemFloatingPointGuard::SystemFloatingPointGuard()
{
    std::fegetenv(&environment);
}

SystemFloatingPointGuard::~SystemFloatingPointGuard()
{
    std::fesetenv(&environment);
}
