/*
 * Defines the parameter type that stores LODOptions and converts them to text and back. Format
 * writes four flags and six percentages separated by colons, and Parse reads them in the same
 * order, since both walk the same two tables. RegisterLODOptionsType hands the functions for
 * defaults and text to the parameter manager.
 */
#include "meshmod/LODOptions.h"

#include "Sources/QXResult.h"
#include "Sources/managers/QXParameterManager.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypeRecord.h"
#include "mathlib/containers/JxString.h"

#include <array>
#include <charconv>
#include <cstring>

namespace {

// Four bytes of flags and six floats.
static_assert(sizeof(LODOptions) == 28);

/// In the order of the text.
constexpr std::uint32_t FlagOrder[] = {LODOptions::MultipleMeshes, LODOptions::CharacterAnimation,
                                       LODOptions::PatchMesh, LODOptions::Alpha};
constexpr float LODOptions::*NumberOrder[] = {&LODOptions::screenMag,      &LODOptions::screenMin,
                                              &LODOptions::facesMag,       &LODOptions::facesMin,
                                              &LODOptions::screenAlphaMag, &LODOptions::screenAlphaMin};

// The first flag alone, with the numbers 0.5, 0.1, 1, 0.2, 0.05 and 0.01, gives
// TRUE:FALSE:FALSE:FALSE:50:10:100:20:5:1.
JxString Format(const LODOptions& options)
{
    JxString text;
    for (const std::uint32_t flag : FlagOrder)
        text.AppendText((options.flags & flag) != 0 ? "TRUE:" : "FALSE:");
    for (const auto number : NumberOrder) {
        JxString percent;
        percent.PrintFormatted("%g:", 100.0 * options.*number);
        text.AppendString(percent);
    }
    text.KeepRange(0, text.Length() - 1); // without the last colon
    return text;
}

/// False, and the options stay, unless the text begins with the four flags. Numbers that are missing keep
/// their defaults.
bool Parse(const char* text, LODOptions& options)
{
    LODOptions parsed;
    for (const std::uint32_t flag : FlagOrder) {
        const bool isSet = std::strncmp(text, "TRUE:", 5) == 0;
        if (!isSet && std::strncmp(text, "FALSE:", 6) != 0)
            return false;
        text += isSet ? 5 : 6;
        parsed.flags |= isSet ? flag : 0;
    }
    const char* const end = text + std::strlen(text);
    for (const auto number : NumberOrder) {
        float percent = 0.0f;
        const auto [next, error] = std::from_chars(text, end, percent);
        // Text that is no number ends the reading, so this value and those after it keep their
        // defaults.
        if (error != std::errc())
            break;
        // From percent back to a share: 50 becomes 0.5.
        parsed.*number = static_cast<float>(percent * double{0.01f});
        if (next == end || *next != ':')
            break;
        text = next + 1;
    }
    options = parsed;
    return true;
}

QXResult LODOptionsCreateDefault(QXParameter* parameter)
{
    const LODOptions options;
    return parameter->StoreValue(&options);
}

// Returns the length with the final zero, so a call with a null buffer tells how much room the
// text needs. Parsing returns 0, and text that Parse rejects leaves the parameter as it was.
int LODOptionsTextConvert(QXParameter* parameter, char* buffer, bool parse)
{
    LODOptions options;
    if (parse) {
        if (buffer && Parse(buffer, options))
            parameter->StoreValue(&options);
        return 0;
    }
    parameter->CopyValueOut(&options);
    const JxString text = Format(options);
    if (buffer)
        std::memcpy(buffer, text.CStr(), static_cast<std::size_t>(text.Length()) + 1);
    return text.Length() + 1;
}

} // namespace

void RegisterLODOptionsType(QXParameterManager& parameters)
{
    QXParameterTypeRecord record;
    record.guid = LODOptions::ParameterType;
    record.name = "LOD Options";
    record.valid = true;
    record.defaultSize = sizeof(LODOptions);
    record.create = LODOptionsCreateDefault;
    record.text = LODOptionsTextConvert;
    parameters.RegisterType(record);
}
