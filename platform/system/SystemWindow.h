#pragma once

struct SystemBitmap;

/// A window as far as the engine knows it: where it stands, without border or title.
struct SystemWindow
{
    SystemWindow* parent = nullptr;

    /// Of the top left corner, from the parent's or without a parent from the screen's.
    int x = 0;
    int y = 0;

    int width = 0;
    int height = 0;

    /// What the window shows, for texts drawn over it; null where nobody sees it.
    SystemBitmap* picture = nullptr;
};

/// Corner of the window on the screen.
void SystemWindowOrigin(const SystemWindow& window, int& x, int& y);
