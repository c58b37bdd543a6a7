/*
 * Measures the processor's speed, asks it for its identity and keeps the answers in static
 * variables for the getters. JxDetectProcessor drives this: MeasureSpeed gives the MHz and sets
 * millisecondsPerCycle, IdentifyProcessor gives the name and sets kind and features, and
 * JxDescribeProcessor joins speed and name into one text. The getters don't start the detection
 * themselves; before it they answer Unknown, 0 or an empty text. The functions for the
 * floating-point control word use none of this state.
 */
#include "mathlib/JxProcessor.h"

#include "platform/system/SystemClock.h"
#include "platform/system/SystemLocale.h"
#include "platform/system/SystemProcessor.h"

#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>

// State of the whole process, written by JxDetectProcessor only.
static bool isDetected = false;
static std::uint32_t processorFeatures = 0;
static JxProcessorKind processorKind = JxProcessorKind::Unknown;
static char processorDescription[128] = "";
static float millisecondsPerCycle = 0.0f;

static const char* KindName(JxProcessorKind kind)
{
    switch (kind) {
    case JxProcessorKind::Unknown:
        return "Unknown Processor";
    case JxProcessorKind::Pentium:
        return "Pentium";
    case JxProcessorKind::PentiumMMX:
        return "Pentium MMX";
    case JxProcessorKind::PentiumPro:
        return "Pentium Pro";
    case JxProcessorKind::K6:
        return "AMD K6 3DNow";
    case JxProcessorKind::PentiumIIModel3:
        return "Pentium II (Model 3)";
    case JxProcessorKind::PentiumIIModel5:
        return "Pentium II (Xeon or Celeron Model 5)";
    case JxProcessorKind::PentiumIIModel6:
        return "Pentium II (Celeron Model 6)";
    case JxProcessorKind::PentiumIII:
        return "Pentium III";
    case JxProcessorKind::Unnamed:
        return "";
    case JxProcessorKind::Athlon:
        return "AMD Athlon";
    case JxProcessorKind::Pentium4:
        return "Pentium IV";
    }
    // Reached only by a value outside the enumeration, as the switch names every kind.
    return "";
}

// Picks the first step whose bound reaches the measured speed: 448 is above 430 but not above 455,
// so it becomes 450. Speeds below 64 or above the last bound, 1515, come back unchanged.
std::uint32_t JxNominalSpeed(std::uint32_t measured)
{
    struct Step
    {
        std::uint32_t bound;
        std::uint32_t nominal;
    };
    // Keep the bounds ascending: the search stops at the first one that is large enough, so a step
    // out of order would hide others.
    static constexpr Step steps[] = {
        {68, 66},     {77, 75},     {92, 90},     {102, 100},   {123, 120},   {136, 133},   {153, 150},
        {169, 166},   {183, 180},   {203, 200},   {227, 225},   {236, 233},   {255, 250},   {270, 266},
        {280, 275},   {286, 285},   {303, 300},   {328, 325},   {336, 333},   {351, 350},   {367, 366},
        {376, 375},   {405, 400},   {430, 425},   {455, 450},   {480, 475},   {505, 500},   {555, 550},
        {605, 600},   {655, 650},   {705, 700},   {736, 733},   {755, 750},   {770, 766},   {805, 800},
        {836, 833},   {855, 850},   {870, 866},   {905, 900},   {936, 933},   {955, 950},   {970, 966},
        {1008, 1000}, {1115, 1100}, {1215, 1200}, {1315, 1300}, {1415, 1400}, {1515, 1500},
    };
    constexpr std::uint32_t slowestSold = 64;
    if (measured < slowestSold)
        return measured;
    for (const Step& step : steps)
        if (measured <= step.bound)
            return step.nominal;
    return measured;
}

JxProcessorSignature JxProcessorSignature::FromWords(std::uint32_t signature, std::uint32_t features)
{
    // The low 14 bits hold three fields of four bits and one of two. The word 0x0673 gives
    // stepping 3, model 7, family 6 and type 0. Higher bits are dropped, so a family from here is
    // at most 15.
    return {signature & 0xf, (signature >> 4) & 0xf, (signature >> 8) & 0xf, (signature >> 12) & 0x3,
            features};
}

JxProcessorKind JxClassifyProcessor(const JxProcessorSignature& signature, bool has3DNow)
{
    // Has to be asked first, because the family numbers overlap: family 6 means Athlon with 3DNow,
    // but one of the Pentium Pro to Pentium III line without it.
    if (has3DNow) {
        if (signature.family < 5)
            return JxProcessorKind::Unknown;
        return signature.family == 5 ? JxProcessorKind::K6 : JxProcessorKind::Athlon;
    }
    if (signature.family == 5)
        return signature.model == 4 ? JxProcessorKind::PentiumMMX : JxProcessorKind::Pentium;
    if (signature.family >= 15)
        return JxProcessorKind::Pentium4;
    if (signature.family != 6)
        return JxProcessorKind::Unknown;

    switch (signature.model) {
    case 1:
        return JxProcessorKind::PentiumPro;
    case 3:
        return JxProcessorKind::PentiumIIModel3;
    case 5:
        return JxProcessorKind::PentiumIIModel5;
    case 6:
        return JxProcessorKind::PentiumIIModel6;
    }
    // Models 7 and up count as Pentium III only with the SSE bit. Without it, and for the models
    // below 7 that the switch doesn't name, such as 4, the answer is Unknown.
    const bool hasSse = (signature.features & JxProcessorFeature::SSE) != 0;
    return signature.model >= 7 && hasSse ? JxProcessorKind::PentiumIII : JxProcessorKind::Unknown;
}

// Runs a loop of known length between two readings of both clocks. Answers the speed in MHz, 0 when a clock
// stands.
static std::uint32_t MeasureSpeed()
{
    SystemSleep(10); // begin with a fresh slice of time

    const std::int64_t clockStart = SystemClockCount();
    const std::uint64_t cycleStart = SystemCycleCount();
    // Being volatile, the sum has to be read and written in each round. Otherwise the compiler
    // could drop the loop, and there would be nothing left to time.
    volatile std::uint32_t sum = 0;
    for (std::uint32_t round = 0; round < 500000; ++round)
        sum = sum + round;
    // The clocks are read in the same order as at the start, so both spans include about the same
    // overhead.
    const std::int64_t clockCounts = SystemClockCount() - clockStart;
    const std::int64_t cycles = static_cast<std::int64_t>(SystemCycleCount() - cycleStart);
    // Keeps zero out of both divisions below. millisecondsPerCycle then stays 0, and JxCycleTimer
    // answers 0 milliseconds.
    if (clockCounts <= 0 || cycles <= 0)
        return 0;

    const float seconds = static_cast<float>(clockCounts) / static_cast<float>(SystemClockFrequency);
    // With 2,000,000 cycles in 0.004 seconds, one cycle takes 0.000002 milliseconds and the speed
    // is about 500 MHz. The conversion to an integer cuts off the fraction.
    millisecondsPerCycle = seconds * 1000.0f / static_cast<float>(cycles);
    return static_cast<std::uint32_t>(static_cast<float>(cycles) / seconds / 1000000.0f);
}

static std::string TextOfWords(const std::uint32_t* words, std::size_t count)
{
    // One byte longer than a full answer and filled with zeros, so the text is terminated even
    // when all words are used. The count must not exceed the words of one answer. The string ends
    // at the first zero byte.
    char text[sizeof(SystemProcessorWords) + 1] = {};
    std::memcpy(text, words, count * sizeof(std::uint32_t));
    return text;
}

// The name that the processor gives itself, empty when it has none.
static std::string ReadBrandName()
{
    std::string name;
    // Each query yields the next piece of the name, so their order matters.
    for (const std::uint32_t query : {0x80000002u, 0x80000003u, 0x80000004u}) {
        SystemProcessorWords words;
        // One refused query discards the pieces read so far; a partial name is never returned.
        if (!SystemQueryProcessor(query, words))
            return {};
        name += TextOfWords(words.data(), words.size());
    }
    return name;
}

// Fills in kind and features; answers the processor's name.
static std::string IdentifyProcessor()
{
    std::string name;
    bool has3DNow = false;

    SystemProcessorWords words;
    SystemQueryProcessor(0, words);
    // The vendor's text is spread over the second, fourth and third word, in that order; taken in
    // sequence the words would not spell it.
    const std::uint32_t vendor[] = {words[1], words[3], words[2]};
    if (TextOfWords(vendor, std::size(vendor)) == "AuthenticAMD") {
        SystemQueryProcessor(0x80000001u, words);
        // The top bit of the fourth word reports 3DNow. It is only looked at for this vendor, so
        // has3DNow stays false for all others.
        has3DNow = (words[3] & 0x80000000u) != 0;
        name = ReadBrandName();
    }

    // When the query is refused, the kind stays Unknown and the features stay 0.
    if (SystemQueryProcessor(1, words)) {
        const JxProcessorSignature signature = JxProcessorSignature::FromWords(words[0], words[3]);
        processorFeatures = signature.features;
        processorKind = JxClassifyProcessor(signature, has3DNow);
    }
    // Only the branch above fills in a name. Other vendors, and a processor without a brand name,
    // are called after their kind.
    return name.empty() ? KindName(processorKind) : name;
}

void JxDescribeProcessor(char* out, std::size_t size, const char* name, std::uint32_t measured)
{
    const SystemPlainNumbers plain;
    const std::uint32_t nominal = JxNominalSpeed(measured);
    // The unit follows the nominal speed, and the measured one is shown in the same unit. So 980
    // reads "1 Ghz (Estimated:0.98 Ghz)", and 448 reads "450 Mhz (Estimated:448 Mhz)". A speed
    // equal to its nominal one is written once. A text too long for the buffer is cut off.
    const bool inGigahertz = nominal >= 1000;
    if (nominal == measured && inGigahertz)
        std::snprintf(out, size, "%s %g Ghz", name, measured / 1000.0);
    else if (nominal == measured)
        std::snprintf(out, size, "%s %u Mhz", name, measured);
    else if (inGigahertz)
        std::snprintf(out, size, "%s %g Ghz (Estimated:%g Ghz)", name, nominal / 1000.0, measured / 1000.0);
    else
        std::snprintf(out, size, "%s %u Mhz (Estimated:%u Mhz)", name, nominal, measured);
}

void JxDetectProcessor()
{
    if (isDetected)
        return;
    const std::uint32_t speed = MeasureSpeed();
    const std::string name = IdentifyProcessor();
    JxDescribeProcessor(processorDescription, sizeof processorDescription, name.c_str(), speed);
    isDetected = true;
}

std::uint32_t JxProcessorFeatures()
{
    return processorFeatures;
}

JxProcessorKind JxProcessorType()
{
    return processorKind;
}

const char* JxProcessorDescription()
{
    return processorDescription;
}

float JxMillisecondsPerCycle()
{
    return millisecondsPerCycle;
}

std::uint64_t JxReadCycleCounter()
{
    return SystemCycleCount();
}

std::uint16_t JxGetFpuControlWord()
{
    return SystemGetFpuControlWord();
}

void JxSetFpuControlWord(std::uint16_t word)
{
    SystemSetFpuControlWord(word);
}

void JxForceFpuSinglePrecision()
{
    constexpr std::uint16_t exceptionMasks = 0x003f;
    constexpr std::uint16_t precisionBits = 0x0300; // 0 is single precision
    constexpr std::uint16_t roundingBits = 0x0c00;  // 0 is to the nearest
    const std::uint16_t word = JxGetFpuControlWord();
    // Clears the precision and rounding fields, sets the six exception masks and passes the other
    // bits through: 0x027f becomes 0x007f.
    JxSetFpuControlWord(
        static_cast<std::uint16_t>((word & ~(precisionBits | roundingBits)) | exceptionMasks));
}
