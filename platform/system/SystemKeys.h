#pragma once

/// Keys that the engine's developer tools ask for.
enum class SystemKey
{
    Up,
    Down,
    PageUp,
    Insert,
    Home,
    End,
    Control,
    Alt,
    R,
    F10,
    F11,
};

/// Whether a key is held at this moment, whatever window has the focus.
bool SystemIsKeyDown(SystemKey key);

/// Tells who knows the keyboard. Without one, as at the start and after null, no key is ever held.
void SystemSetKeyboard(bool (*isKeyDown)(SystemKey key));
