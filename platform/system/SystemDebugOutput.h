#pragma once

/// Sends a text to whoever watches the program: the standard error output.
void SystemDebugOutput(const char* text);

/// Puts another receiver in the place of the standard error output, for tests; null brings it back.
void SystemSetDebugOutput(void (*receiver)(const char* text));
