/*
 * Runs dialogs without drawing a window. RunDialog gives a Dialog its own copy of the template's
 * controls, sends Init to the procedure, then hands the dialog to the current driver. What the
 * driver clicks, types or selects changes the control first and reaches the procedure as an event
 * afterwards. Spinners live inside their dialog and write their value into a linked edit box. The
 * driver, the record of message boxes and the count of taken spinners are shared by all dialogs.
 */
#include "platform/host/HostDialogs.h"

#include "platform/host/HostText.h"

#include <algorithm>
#include <cmath>

namespace {

int openSpinners = 0;
std::vector<ShownMessage> shownMessages;
DialogDriver pressesOk;
// Not null at any time: SetDialogDriver puts pressesOk in the place of null, so the calls below
// don't check.
DialogDriver* driver = &pressesOk;

} // namespace

void ISpinnerControl::SetLimits(float newLowest, float newHighest)
{
    lowest = newLowest;
    highest = newHighest;
    // Brings the current value inside the new limits and rewrites the linked edit box.
    SetValue(value);
}

void ISpinnerControl::LinkToEdit(int editId, SpinnerType newType)
{
    edit = editId;
    type = newType;
    SetValue(value);
}

void ISpinnerControl::SetValue(float newValue)
{
    // NaN leaves the value as it was. std::clamp needs ordered limits, so the lower one wins when
    // they are crossed: limits of 10 and 5 turn every number into 10.
    if (!std::isnan(newValue))
        value = std::clamp(newValue, lowest, std::max(lowest, highest));
    if (type == SpinnerType::Integer)
        value = std::round(value);
    if (edit != 0)
        dialog->SetText(edit, type == SpinnerType::Integer ? std::to_string(IntValue()) : TextOfFloat(value));
}

int ISpinnerControl::IntValue() const
{
    return static_cast<int>(std::lround(value));
}

// The template is held by reference and must outlive the dialog; changes go to the copied
// controls.
Dialog::Dialog(const DialogTemplate& source, DialogProcedure procedure, void* parameter)
    : source(source), procedure(procedure), parameter(parameter), controls(source.controls)
{}

DialogControl* Dialog::Find(int id)
{
    auto found = std::find_if(controls.begin(), controls.end(),
                              [id](const auto& control) { return control.id == id; });
    return found != controls.end() ? &*found : nullptr;
}

const DialogControl* Dialog::Find(int id) const
{
    return const_cast<Dialog*>(this)->Find(id);
}

bool Dialog::IsChecked(int id) const
{
    const DialogControl* control = Find(id);
    return control && control->checked;
}

void Dialog::SetChecked(int id, bool checked)
{
    DialogControl* control = Find(id);
    if (!control)
        return;
    if (checked && control->kind == ControlKind::Radio)
        for (DialogControl& other : controls)
            if (other.kind == ControlKind::Radio && other.group == control->group)
                other.checked = false;
    // Must follow the loop, which has cleared this button along with the rest of its group.
    control->checked = checked;
}

bool Dialog::IsEnabled(int id) const
{
    const DialogControl* control = Find(id);
    return control && control->enabled;
}

void Dialog::SetEnabled(int id, bool enabled)
{
    if (DialogControl* control = Find(id))
        control->enabled = enabled;
}

std::string Dialog::Text(int id) const
{
    const DialogControl* control = Find(id);
    return control ? control->text : std::string();
}

void Dialog::SetText(int id, const std::string& text)
{
    if (DialogControl* control = Find(id))
        control->text = text;
}

int Dialog::Selection(int id) const
{
    const DialogControl* control = Find(id);
    return control ? control->selection : -1;
}

void Dialog::SetSelection(int id, int selection)
{
    DialogControl* control = Find(id);
    if (control)
        control->selection =
            selection >= 0 && selection < static_cast<int>(control->items.size()) ? selection : -1;
}

// Only notes the result: the procedure runs on, and a later call replaces the result. From here on
// Usable refuses every control.
void Dialog::End(int newResult)
{
    ended = true;
    result = newResult;
}

bool Dialog::Send(DialogEvent event, int control)
{
    return procedure(*this, event, control, parameter);
}

DialogControl* Dialog::Usable(int id)
{
    DialogControl* control = Find(id);
    return control && control->enabled && control->visible && !ended ? control : nullptr;
}

bool Dialog::Click(int id)
{
    DialogControl* control = Usable(id);
    if (!control)
        return false;
    switch (control->kind) {
    case ControlKind::Check:
        control->checked = !control->checked;
        break;
    case ControlKind::Radio:
        SetChecked(id, true);
        break;
    case ControlKind::Button:
        break;
    default:
        return false;
    }
    Send(DialogEvent::Click, id);
    return true;
}

bool Dialog::Type(int id, const std::string& text)
{
    DialogControl* control = Usable(id);
    if (!control || control->kind != ControlKind::Edit)
        return false;
    control->text = text;
    // A linked spinner takes the number and writes its own text back: with limits of 0 to 100, a
    // typed 250 becomes 100. Text that FloatOfText can't read restores the spinner's last value.
    for (auto& [spinnerId, spinner] : spinners)
        if (spinner.edit == id)
            spinner.SetValue(FloatOfText(text).value_or(spinner.value));
    Send(DialogEvent::Change, id);
    return true;
}

bool Dialog::Select(int id, int item)
{
    DialogControl* control = Usable(id);
    if (!control || control->kind != ControlKind::List || item < 0 ||
        item >= static_cast<int>(control->items.size()))
        return false;
    control->selection = item;
    Send(DialogEvent::Change, id);
    return true;
}

bool Dialog::Spin(int id, float value)
{
    auto found = spinners.find(id);
    // An entry exists once GetISpinner was called for this id, so a spinner that the procedure
    // didn't take can't be spun.
    if (!Usable(id) || found == spinners.end())
        return false;
    found->second.SetValue(value);
    Send(DialogEvent::Change, id);
    return true;
}

int RunDialog(const DialogTemplate& source, DialogProcedure procedure, void* parameter)
{
    Dialog dialog(source, procedure, parameter);
    dialog.Send(DialogEvent::Init, 0);
    if (!dialog.ended)
        driver->Use(dialog);
    // Without a usable OK button, or when the procedure doesn't call End, the result stays 0.
    if (!dialog.ended)
        dialog.Click(DialogButton::Ok);
    return dialog.result;
}

void CenterWindow(Dialog& dialog)
{
    dialog.centered = true;
}

ISpinnerControl* GetISpinner(Dialog& dialog, int id)
{
    const DialogControl* control = dialog.Find(id);
    if (!control || control->kind != ControlKind::Spinner)
        return nullptr;
    // Made on the first request and found again on later ones, which is how the value outlasts a
    // release. Map entries don't move, so earlier pointers hold until the dialog is gone.
    ISpinnerControl& spinner = dialog.spinners[id];
    spinner.dialog = &dialog;
    openSpinners++;
    return &spinner;
}

void ReleaseISpinner(ISpinnerControl*& spinner)
{
    // A pointer that is already null doesn't count, so releasing the same variable twice lowers
    // the count once.
    if (spinner)
        openSpinners--;
    spinner = nullptr;
}

int OpenSpinners()
{
    return openSpinners;
}

void ShowMessage(const std::string& text, const std::string& caption)
{
    shownMessages.push_back({text, caption});
    driver->Read(text, caption);
}

std::string ChooseFile(bool toSave)
{
    return driver->Choose(toSave);
}

DialogDriver::~DialogDriver() = default;

void DialogDriver::Use(Dialog&)
{}

void DialogDriver::Read(const std::string&, const std::string&)
{}

std::string DialogDriver::Choose(bool)
{
    return {};
}

void SetDialogDriver(DialogDriver* newDriver)
{
    driver = newDriver ? newDriver : &pressesOk;
}

const std::vector<ShownMessage>& ShownMessages()
{
    return shownMessages;
}

void ForgetMessages()
{
    shownMessages.clear();
}
