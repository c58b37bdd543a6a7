#pragma once

#include "platform/host/HostDialogs.h"

#include <string>
#include <vector>

/// Shows dialogs and messages on the terminal, and fills dialogs in from settings that were given before.
class TerminalDialogs : public DialogDriver
{
public:
    /// What one control gets: a text, a number, the index or the name of a list's item, on or off. A button
    /// is pressed whatever the value.
    struct Setting
    {
        int control = 0;
        std::string value{};
        bool isUsed = false;
    };

    explicit TerminalDialogs(std::vector<Setting> settings);
    ~TerminalDialogs() override;

    /// Tells of settings whose control no dialog had.
    void ListUnusedSettings() const;

    void Use(Dialog& dialog) override;
    void Read(const std::string& text, const std::string& caption) override;

private:
    std::vector<Setting> settings;
};
