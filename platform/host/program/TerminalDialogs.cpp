/*
 * Prints dialogs and messages on the terminal and works the dialogs' controls from a prepared list
 * of settings, with nobody at the keyboard. The object is the dialog driver from its construction
 * to its destruction. A dialog handed to it is printed first and then offered the settings in
 * their given order. The settings remember whether a dialog had their control, so the list of
 * unused ones means something only once the dialogs have been shown.
 */
#include "platform/host/program/TerminalDialogs.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

TerminalDialogs::TerminalDialogs(std::vector<Setting> settings) : settings(std::move(settings))
{
    SetDialogDriver(this);
}

TerminalDialogs::~TerminalDialogs()
{
    // The driver was set as a plain pointer to this object, so it is withdrawn before the object
    // is gone.
    SetDialogDriver(nullptr);
}

template <typename Number>
static bool ReadNumber(const std::string& text, Number& number)
{
    const char* end = text.data() + text.size();
    auto [stop, error] = std::from_chars(text.data(), end, number);
    return error == std::errc() && stop == end;
}

static bool Apply(Dialog& dialog, const DialogControl& control, const std::string& value)
{
    switch (control.kind) {
    case ControlKind::Button:
        return dialog.Click(control.id);
    case ControlKind::Check:
    case ControlKind::Radio:
        if (value != "on" && value != "off")
            return false;
        // Clicks only when the control is not yet in the wanted state; a match counts as success
        // without a click.
        return control.checked == (value == "on") || dialog.Click(control.id);
    case ControlKind::Edit:
        return dialog.Type(control.id, value);
    case ControlKind::List: {
        auto named = std::find(control.items.begin(), control.items.end(), value);
        auto item = static_cast<int>(named - control.items.begin());
        // A name goes before an index: with the items "1" and "0", the value "0" selects item 1.
        // Only a value that names no item is read as a number, which then replaces the end
        // position in item.
        return (named != control.items.end() || ReadNumber(value, item)) && dialog.Select(control.id, item);
    }
    case ControlKind::Spinner: {
        float number = 0;
        return ReadNumber(value, number) && dialog.Spin(control.id, number);
    }
    default:
        return false;
    }
}

void TerminalDialogs::Use(Dialog& dialog)
{
    std::printf("[%s]\n", dialog.Template().caption.c_str());
    for (const DialogControl& control : dialog.Controls())
        if (control.kind == ControlKind::TextView && control.visible)
            std::printf("%s\n", control.text.c_str());

    for (Setting& setting : settings)
        if (const DialogControl* control = dialog.Find(setting.control)) {
            // Marked before the value is tried, so a refused value is reported here and not again
            // as unused. The setting stays in the list and also applies to later dialogs with that
            // control.
            setting.isUsed = true;
            if (!Apply(dialog, *control, setting.value))
                std::printf("Control %d can't be set to \"%s\".\n", setting.control, setting.value.c_str());
        }
}

void TerminalDialogs::ListUnusedSettings() const
{
    for (const Setting& setting : settings)
        if (!setting.isUsed)
            std::printf("No dialog with a control %d was shown.\n", setting.control);
}

void TerminalDialogs::Read(const std::string& text, const std::string& caption)
{
    std::printf("[%s] %s\n", caption.c_str(), text.c_str());
}
