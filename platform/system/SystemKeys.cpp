#include "platform/system/SystemKeys.h"

static bool (*keyboard)(SystemKey key) = nullptr;

bool SystemIsKeyDown(SystemKey key)
{
    return keyboard && keyboard(key);
}

void SystemSetKeyboard(bool (*isKeyDown)(SystemKey key))
{
    keyboard = isKeyDown;
}
