/*
 * Answers questions about a window's place and size from its fields and its screen origin, and
 * changes its parent and position by writing the fields. For a null window the output arguments
 * stay untouched.
 */
#include "mathlib/JxWindow.h"

#include "platform/system/SystemWindow.h"

#include <utility>

bool JxQueryClientRect(const SystemWindow* window, JxIntRect& out)
{
    if (!window)
        return false;
    out = {0, 0, window->width, window->height};
    return true;
}

bool JxQueryWindowRect(const SystemWindow* window, JxIntRect& out)
{
    int x = 0;
    int y = 0;
    // Takes the client corner (0, 0) to the screen, so the rectangle has the same size as the
    // client one.
    if (!JxClientToScreenPoint(window, x, y))
        return false;
    out = JxIntRect::FromSize(x, y, window->width, window->height);
    return true;
}

bool JxScreenToClientPoint(const SystemWindow* window, int& x, int& y)
{
    if (!window)
        return false;
    int originX = 0;
    int originY = 0;
    SystemWindowOrigin(*window, originX, originY);
    // Inverse of JxClientToScreenPoint: with the origin at (100, 50), the screen point (130, 70)
    // becomes (30, 20).
    x -= originX;
    y -= originY;
    return true;
}

bool JxClientToScreenPoint(const SystemWindow* window, int& x, int& y)
{
    if (!window)
        return false;
    int originX = 0;
    int originY = 0;
    SystemWindowOrigin(*window, originX, originY);
    x += originX;
    y += originY;
    return true;
}

SystemWindow* JxReparentWindow(SystemWindow* window, SystemWindow* parent)
{
    // Null means either no window or no parent before.
    return window ? std::exchange(window->parent, parent) : nullptr;
}

SystemWindow* JxParentWindow(const SystemWindow* window)
{
    return window ? window->parent : nullptr;
}

bool JxPlaceWindow(SystemWindow* window, int x, int y, int width, int height, bool)
{
    if (!window)
        return false;
    window->x = x;
    window->y = y;
    window->width = width;
    window->height = height;
    return true;
}
