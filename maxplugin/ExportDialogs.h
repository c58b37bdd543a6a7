#pragma once

class Max2Zko;

/// The edit box of the report dialog.
inline constexpr int ReportTextControl = 1527;

/// Lets the user change the exporter's options; false when the user cancels the export.
bool ShowOptionsDialog(Max2Zko& exporter);
/// Shows what the exporter has reported so far.
void ShowReportDialog(Max2Zko& exporter);
/// Answers 1.
int ShowAboutDialog();
