#pragma once

#include "platform/host/HostApi.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

/// Ids of the buttons that every dialog may have.
struct DialogButton
{
    enum : int
    {
        Ok = 1,
        Cancel = 2,
    };
};

enum class ControlKind
{
    Frame,
    Label,
    Button,
    Radio,
    Check,
    Edit,
    TextView, ///< several lines, to be read only
    List,     ///< a drop-down list
    Spinner,
};

struct DialogControl
{
    int id = 0;
    ControlKind kind = ControlKind::Label;
    std::string text{}; ///< the caption, or what an edit box holds
    bool enabled = true;
    bool visible = true;
    bool checked = false;
    int group = 0; ///< checking a radio button clears the others of its group
    std::vector<std::string> items{};
    int selection = -1; ///< index into the items, -1: none
    std::string toolTip{};
};

/// What a dialog is made from, as it stands in the plug-in's resources.
struct DialogTemplate
{
    int id = 0;
    std::string caption{};
    int width = 0;  ///< dialog units
    int height = 0; ///< dialog units
    std::string font{};
    int fontSize = 8;
    std::vector<DialogControl> controls{};
};

enum class DialogEvent
{
    Init,  ///< before the dialog is shown; the control is 0
    Click, ///< on a button, check box or radio button
    Change ///< of a text, a selection or a spinner
};

class Dialog;

/// Answers whether it handled the event. The parameter is the one that RunDialog got.
using DialogProcedure = bool (*)(Dialog& dialog, DialogEvent event, int control, void* parameter);

enum class SpinnerType
{
    Integer,
    Float,
};

/// A number with limits, shown in an edit box.
class HOST_API ISpinnerControl
{
public:
    /// Values outside of the limits move to the nearer one.
    void SetLimits(float lowest, float highest);
    void SetStep(float newStep) { step = newStep; }
    /// The edit box shows the value, and what the user types there is the value.
    void LinkToEdit(int editId, SpinnerType type);
    void SetValue(float newValue);

    int IntValue() const;
    float FloatValue() const { return value; }
    float Lowest() const { return lowest; }
    float Highest() const { return highest; }
    float Step() const { return step; }

private:
    friend class Dialog;
    friend HOST_API ISpinnerControl* GetISpinner(Dialog&, int);

    Dialog* dialog = nullptr;
    int edit = 0;
    SpinnerType type = SpinnerType::Integer;
    float lowest = 0;
    float highest = 100;
    float step = 1;
    float value = 0;
};

/// A dialog while it runs. Its procedure reads and changes the controls; its driver does what a user does.
class HOST_API Dialog
{
public:
    const DialogTemplate& Template() const { return source; }
    const std::vector<DialogControl>& Controls() const { return controls; }

    // For the dialog's procedure.

    /// Null when the dialog has no control of that id.
    DialogControl* Find(int id);
    const DialogControl* Find(int id) const;

    // Controls that aren't there read as empty, unchecked and disabled; changing them does nothing.
    bool IsChecked(int id) const;
    /// A radio button that gets checked clears the others of its group.
    void SetChecked(int id, bool checked);
    bool IsEnabled(int id) const;
    void SetEnabled(int id, bool enabled);
    std::string Text(int id) const;
    void SetText(int id, const std::string& text);
    int Selection(int id) const;
    void SetSelection(int id, int selection);

    /// Ends the dialog; RunDialog answers the result.
    void End(int newResult);
    void* userData = nullptr;

    // For the driver. False when the control can't be used: it isn't there, hidden, disabled or of another
    // kind, or the dialog has ended.
    bool Click(int id);
    bool Type(int id, const std::string& text);
    bool Select(int id, int item);
    bool Spin(int id, float value);

    bool HasEnded() const { return ended; }
    bool IsCentered() const { return centered; }

private:
    friend HOST_API int RunDialog(const DialogTemplate&, DialogProcedure, void*);
    friend HOST_API void CenterWindow(Dialog&);
    friend HOST_API ISpinnerControl* GetISpinner(Dialog&, int);
    friend HOST_API void ReleaseISpinner(ISpinnerControl*&);

    Dialog(const DialogTemplate& source, DialogProcedure procedure, void* parameter);
    DialogControl* Usable(int id);
    bool Send(DialogEvent event, int control);

    const DialogTemplate& source;
    DialogProcedure procedure;
    void* parameter;
    std::vector<DialogControl> controls;
    std::map<int, ISpinnerControl> spinners;
    bool ended = false;
    bool centered = false;
    int result = 0;
};

/// Shows a dialog over the host's main window until it ends, and answers its result.
HOST_API int RunDialog(const DialogTemplate& source, DialogProcedure procedure, void* parameter);
/// Puts the dialog into the middle of the window that it belongs to.
HOST_API void CenterWindow(Dialog& dialog);
/// Null when the dialog has no spinner of that id. Each spinner taken must be released; it keeps its value.
HOST_API ISpinnerControl* GetISpinner(Dialog& dialog, int id);
/// Sets the pointer to null.
HOST_API void ReleaseISpinner(ISpinnerControl*& spinner);
/// Spinners that were taken and not released.
HOST_API int OpenSpinners();

/// A message box with an OK button.
HOST_API void ShowMessage(const std::string& text, const std::string& caption);
/// Asks for a file to open or, to save, for a new one. Empty when the user cancels.
HOST_API std::string ChooseFile(bool toSave);

/// Does what a user does. This one presses OK everywhere and chooses no file.
class HOST_API DialogDriver
{
public:
    virtual ~DialogDriver();
    /// When the dialog hasn't ended afterwards, OK is pressed.
    virtual void Use(Dialog& dialog);
    virtual void Read(const std::string& text, const std::string& caption);
    virtual std::string Choose(bool toSave);
};

/// Null brings the one back that presses OK. The driver stays the caller's.
HOST_API void SetDialogDriver(DialogDriver* driver);

struct ShownMessage
{
    std::string text;
    std::string caption;
};

/// The message boxes since the last ForgetMessages.
HOST_API const std::vector<ShownMessage>& ShownMessages();
HOST_API void ForgetMessages();
