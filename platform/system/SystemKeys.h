#pragma once

#include <initializer_list>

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
/// Whether all are held together.
bool SystemAreKeysDown(std::initializer_list<SystemKey> keys);
/// Blocks the thread until none of them is held.
void SystemWaitForRelease(std::initializer_list<SystemKey> keys);

/// Tells who knows the keyboard. Without one, as at the start and after null, no key is ever held.
void SystemSetKeyboard(bool (*isKeyDown)(SystemKey key));
