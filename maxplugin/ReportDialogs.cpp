// The dialogs that only tell something.

#include "maxplugin/ExportDialogs.h"
#include "maxplugin/Max2Zko.h"
#include "platform/host/HostDialogs.h"

namespace {

const DialogTemplate& AboutDialogTemplate()
{
    // Built at the first call and kept from then on, so the returned reference stays valid while
    // the dialog runs.
    static const DialogTemplate dialog{
        .id = 102,
        .caption = "About Quillmar Export",
        .width = 172,
        .height = 76,
        .font = "MS Sans Serif",
        .fontSize = 8,
        .controls = {
            {.id = DialogButton::Ok, .kind = ControlKind::Button, .text = "OK"},
            {.kind = ControlKind::Frame},
            {.text = "Quillmar File Exporter\nExports scenes to Quillmar files."},
        }};
    return dialog;
}

const DialogTemplate& ReportDialogTemplate()
{
    static const DialogTemplate dialog{
        .id = 109,
        .caption = "Report Dlg",
        .width = 347,
        .height = 233,
        .font = "Arial",
        .fontSize = 8,
        .controls = {
            {.id = ReportTextControl, .kind = ControlKind::TextView},
            {.id = DialogButton::Ok, .kind = ControlKind::Button, .text = "OK"},
        }};
    return dialog;
}

// Answers true for the events it handles and false for the rest. It ignores its parameter, so
// ReportDialogProc can pass on its own.
bool AboutDialogProc(Dialog& dialog, DialogEvent event, int control, void*)
{
    if (event == DialogEvent::Init)
        CenterWindow(dialog);
    else if (event == DialogEvent::Click && control == DialogButton::Ok)
        dialog.End(1);
    else
        return false;
    return true;
}

// Adds only the text and leaves the rest to AboutDialogProc. Init goes there as well, so this
// dialog is centred too and closes with the same button.
bool ReportDialogProc(Dialog& dialog, DialogEvent event, int control, void* parameter)
{
    if (event == DialogEvent::Init)
        dialog.SetText(ReportTextControl, static_cast<const Max2Zko*>(parameter)->ReportText());
    return AboutDialogProc(dialog, event, control, parameter);
}

} // namespace

int ShowAboutDialog()
{
    return RunDialog(AboutDialogTemplate(), AboutDialogProc, nullptr);
}

// The exporter travels as an untyped pointer that ReportDialogProc casts back to Max2Zko, so
// nothing else may be passed here. It is only read while the dialog runs.
void ShowReportDialog(Max2Zko& exporter)
{
    RunDialog(ReportDialogTemplate(), ReportDialogProc, &exporter);
}
