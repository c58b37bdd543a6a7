#pragma once

#include <cstddef>
#include <cstdint>

/// Bits of JxProcessorFeatures.
struct JxProcessorFeature
{
    enum : std::uint32_t
    {
        MMX = 1u << 23,
        SSE = 1u << 25,
    };
};

enum class JxProcessorKind : std::int32_t
{
    Unknown = -1,
    Pentium = 0,
    PentiumMMX = 1,
    PentiumPro = 2,
    K6 = 3,
    PentiumIIModel3 = 4,
    PentiumIIModel5 = 5,
    PentiumIIModel6 = 6,
    PentiumIII = 7,
    Unnamed = 8,
    Athlon = 9,
    Pentium4 = 10,
};

/// What a processor answers to the query for its signature.
struct JxProcessorSignature
{
    std::uint32_t stepping = 0;
    std::uint32_t model = 0;
    std::uint32_t family = 0;
    std::uint32_t type = 0;
    std::uint32_t features = 0;

    /// Takes the fields out of the signature word.
    static JxProcessorSignature FromWords(std::uint32_t signature, std::uint32_t features);
};

/// Finds out kind, features and speed. Only the first call does something.
void JxDetectProcessor();

std::uint32_t JxProcessorFeatures();
JxProcessorKind JxProcessorType();

/// Name and speed, for reports.
const char* JxProcessorDescription();

/// Milliseconds that one count of JxReadCycleCounter takes, 0 until the processor was detected.
float JxMillisecondsPerCycle();

std::uint64_t JxReadCycleCounter();

std::uint16_t JxGetFpuControlWord();
void JxSetFpuControlWord(std::uint16_t word);

/// Single precision, round to nearest, all exceptions masked. Concerns the x87 unit only, that is long
/// double.
void JxForceFpuSinglePrecision();

/// The speed in MHz under which a processor is sold that was measured at this speed.
std::uint32_t JxNominalSpeed(std::uint32_t measured);

/// The kind by signature; has3DNow as answered by the maker's own query.
JxProcessorKind JxClassifyProcessor(const JxProcessorSignature& signature, bool has3DNow);

/// Writes a processor's name with its speed, both the one it is sold under and the measured one when they
/// differ.
void JxDescribeProcessor(char* out, std::size_t size, const char* name, std::uint32_t measuredSpeed);
