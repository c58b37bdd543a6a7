#include "platform/system/SystemDebugOutput.h"

#include <cstdio>

static void WriteToStandardError(const char* text)
{
    std::fputs(text, stderr);
}

static void (*receiver)(const char* text) = WriteToStandardError;

void SystemDebugOutput(const char* text)
{
    receiver(text);
}

void SystemSetDebugOutput(void (*newReceiver)(const char* text))
{
    receiver = newReceiver ? newReceiver : WriteToStandardError;
}
