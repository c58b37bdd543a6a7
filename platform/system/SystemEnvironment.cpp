#include "platform/system/SystemEnvironment.h"

#include <cstdlib>

std::string SystemGetVariable(const char* name)
{
    const char* value = std::getenv(name);
    return value ? value : "";
}

bool SystemSetVariable(const char* name, const char* value)
{
    return setenv(name, value, 1) == 0;
}
