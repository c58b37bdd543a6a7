#pragma once

#include <locale.h>

/// While it lives, the calling thread prints and scans numbers with a point, whatever locale the program has
/// set.
class SystemPlainNumbers
{
public:
    SystemPlainNumbers();
    ~SystemPlainNumbers();
    SystemPlainNumbers(const SystemPlainNumbers&) = delete;
    SystemPlainNumbers& operator=(const SystemPlainNumbers&) = delete;

private:
    locale_t previous;
};
