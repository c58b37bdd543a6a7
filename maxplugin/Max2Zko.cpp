/*
 * Answers what the host asks about the exporter: its file extensions, texts, version and supported
 * options. Only SetDefaultOptions changes the object's state.
 */
#include "maxplugin/Max2Zko.h"

#include "export/GeLog.h"
#include "maxplugin/ExportDialogs.h"
#include "maxplugin/PluginTexts.h"

#include <iterator>

// The header only declares GeFileLog, which a unique_ptr member owns, so both bodies stand where
// the type is complete.
Max2Zko::Max2Zko() = default;
Max2Zko::~Max2Zko() = default;

static constexpr const char* Extensions[] = {"Zko", "Zkw", "Zkc"};

int Max2Zko::ExtensionCount()
{
    return std::size(Extensions);
}

const char* Max2Zko::Extension(int index)
{
    // Indices 0 to 2 are valid; others, negative ones included, give an empty text.
    return index >= 0 && index < ExtensionCount() ? Extensions[index] : "";
}

const char* Max2Zko::LongDescription()
{
    return PluginTexts::LongDescription;
}

const char* Max2Zko::ShortDescription()
{
    return PluginTexts::ShortDescription;
}

const char* Max2Zko::AuthorText()
{
    return PluginTexts::Author;
}

const char* Max2Zko::NoticeText()
{
    return PluginTexts::Notice;
}

const char* Max2Zko::OtherMessage1()
{
    return "";
}

const char* Max2Zko::OtherMessage2()
{
    return "";
}

unsigned Max2Zko::ExporterVersion()
{
    return 100;
}

int Max2Zko::AboutBox(void*)
{
    return ShowAboutDialog();
}

bool Max2Zko::SupportsOption(int, std::uint32_t option)
{
    // Compared as a whole, so any other value, also a combination of flags, is refused.
    return option == ExportOption::SelectedOnly;
}

void Max2Zko::SetDefaultOptions()
{
    options = {};
    reportBuffer.clear();
}
