/*
 * Runs a dialog without a screen. RunDialog builds the controls from the Settings template and
 * sends events to SettingsProcedure, while an installed DialogDriver plays the user. ScriptedUser
 * is such a driver and hands the dialog to a function of the test; with no driver installed, the
 * dialog ends as if OK had been pressed.
 */
#include "platform/host/HostDialogs.h"

#include <gtest/gtest.h>

#include <functional>

enum : int
{
    ObjectsMode = 10,
    LevelMode = 11,
    OtherGroup = 12,
    Animation = 20,
    Name = 30,
    Step = 40,
    StepText = 41,
    Level = 50,
    Hidden = 60,
};

// Radio buttons exclude each other within their group number, so ObjectsMode and OtherGroup can
// both start checked.
static const DialogTemplate Settings = {
    .id = 1,
    .caption = "Settings",
    .controls = {{.id = ObjectsMode, .kind = ControlKind::Radio, .checked = true, .group = 1},
                 {.id = LevelMode, .kind = ControlKind::Radio, .group = 1},
                 {.id = OtherGroup, .kind = ControlKind::Radio, .checked = true, .group = 2},
                 {.id = Animation, .kind = ControlKind::Check},
                 {.id = Name, .kind = ControlKind::Edit},
                 {.id = StepText, .kind = ControlKind::Edit},
                 {.id = Step, .kind = ControlKind::Spinner},
                 {.id = Level, .kind = ControlKind::List, .items = {"None", "All"}},
                 {.id = Hidden, .kind = ControlKind::Check, .visible = false},
                 {.id = DialogButton::Ok, .kind = ControlKind::Button, .text = "OK"},
                 {.id = DialogButton::Cancel, .kind = ControlKind::Button, .text = "Cancel"}}};

/// The name can be given only while the animation is on.
static bool SettingsProcedure(Dialog& dialog, DialogEvent event, int control, void*)
{
    if (event == DialogEvent::Init) {
        // The spinner has to be given back with ReleaseISpinner, as the test counts those still
        // open after the dialog.
        ISpinnerControl* step = GetISpinner(dialog, Step);
        step->SetLimits(1, 100);
        step->LinkToEdit(StepText, SpinnerType::Integer);
        step->SetValue(3);
        ReleaseISpinner(step);
    }
    // RunDialog returns this answer as 1 for OK and 0 for Cancel.
    if (control == DialogButton::Ok || control == DialogButton::Cancel)
        dialog.End(control == DialogButton::Ok);
    // Runs on every event, Init included, so Name starts disabled and follows the check box from
    // then on.
    dialog.SetEnabled(Name, dialog.IsChecked(Animation));
    return true;
}

// Installs itself for as long as it lives, so it must be in scope while RunDialog runs. The driver
// is a single global pointer to this object: a copy would not be installed, yet its destructor
// would remove the driver.
struct ScriptedUser : DialogDriver
{
    explicit ScriptedUser(std::function<void(Dialog&)> use) : use(std::move(use)) { SetDialogDriver(this); }
    ~ScriptedUser() override { SetDialogDriver(nullptr); }
    void Use(Dialog& dialog) override { use(dialog); }
    std::function<void(Dialog&)> use;
};

TEST(HostDialogs, ControlsAnswerAsTheyWouldOnTheScreen)
{
    ScriptedUser user([](Dialog& dialog) {
        // The click clears ObjectsMode, which shares group 1, and leaves group 2 alone.
        EXPECT_TRUE(dialog.Click(LevelMode));
        EXPECT_FALSE(dialog.IsChecked(ObjectsMode));
        EXPECT_TRUE(dialog.IsChecked(OtherGroup));

        // Type reports false while Name is disabled; clicking Animation makes the procedure enable
        // it.
        EXPECT_FALSE(dialog.Type(Name, "refused"));
        EXPECT_TRUE(dialog.Click(Animation));
        EXPECT_TRUE(dialog.Type(Name, "Walk"));
        EXPECT_EQ(dialog.Text(Name), "Walk");
        EXPECT_FALSE(dialog.Click(Hidden));

        EXPECT_EQ(dialog.Text(StepText), "3");
        // The limits of 1 and 100 set at Init apply to spinning and to typing, and the linked text
        // shows the corrected number.
        EXPECT_TRUE(dialog.Spin(Step, 1000));
        EXPECT_EQ(dialog.Text(StepText), "100");
        EXPECT_TRUE(dialog.Type(StepText, "-7"));
        EXPECT_EQ(dialog.Text(StepText), "1");
        // Text that is no number is accepted as typing, but the spinner puts its 1 back.
        EXPECT_TRUE(dialog.Type(StepText, "much"));
        EXPECT_EQ(dialog.Text(StepText), "1");

        EXPECT_EQ(dialog.Selection(Level), -1);
        // The list has two items, so 1 is the last valid index.
        EXPECT_FALSE(dialog.Select(Level, 2));
        EXPECT_TRUE(dialog.Select(Level, 1));

        EXPECT_TRUE(dialog.Click(DialogButton::Cancel));
        // The driver is still running, but a dialog that has ended takes no more clicks.
        EXPECT_FALSE(dialog.Click(Animation));
    });
    EXPECT_EQ(RunDialog(Settings, SettingsProcedure, nullptr), 0);
    EXPECT_EQ(OpenSpinners(), 0);
}

TEST(HostDialogs, OkIsPressedWhenNobodyElseDoes)
{
    EXPECT_EQ(RunDialog(Settings, SettingsProcedure, nullptr), 1);
    EXPECT_EQ(ChooseFile(true), "");

    // Messages are collected globally, so they are cleared first to make this one number 0, and
    // again afterwards for the tests that follow.
    ForgetMessages();
    ShowMessage("No file", "Export");
    ASSERT_EQ(ShownMessages().size(), 1u);
    EXPECT_EQ(ShownMessages()[0].text, "No file");
    ForgetMessages();
}
