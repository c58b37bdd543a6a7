#pragma once

#include "mathlib/math/JxRect.h"

struct SystemWindow;

/// Each answers false for a null window.
bool JxQueryClientRect(const SystemWindow* window, JxIntRect& out);
bool JxQueryWindowRect(const SystemWindow* window, JxIntRect& out);
bool JxScreenToClientPoint(const SystemWindow* window, int& x, int& y);
bool JxClientToScreenPoint(const SystemWindow* window, int& x, int& y);

/// The window's old parent.
SystemWindow* JxReparentWindow(SystemWindow* window, SystemWindow* parent);
SystemWindow* JxParentWindow(const SystemWindow* window);

/// The position counts from the parent's client area, or from the screen's corner without one. A window that
/// shows nothing needs no repainting.
bool JxPlaceWindow(SystemWindow* window, int x, int y, int width, int height, bool repaint);
