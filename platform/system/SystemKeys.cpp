/*
 * Key queries go through one function pointer, which SystemSetKeyboard replaces. Waiting asks it
 * again after each sleep, and returns at once while no function is set.
 */
#include "platform/system/SystemKeys.h"

#include "platform/system/SystemClock.h"

#include <algorithm>

static bool (*keyboard)(SystemKey key) = nullptr;

bool SystemIsKeyDown(SystemKey key)
{
    return keyboard && keyboard(key);
}

bool SystemAreKeysDown(std::initializer_list<SystemKey> keys)
{
    return std::ranges::all_of(keys, SystemIsKeyDown);
}

void SystemWaitForRelease(std::initializer_list<SystemKey> keys)
{
    while (std::ranges::any_of(keys, SystemIsKeyDown))
        SystemSleep(1);
}

void SystemSetKeyboard(bool (*isKeyDown)(SystemKey key))
{
    keyboard = isKeyDown;
}
