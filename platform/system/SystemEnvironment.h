#pragma once

#include <string>

/// Separates the folders in the variable PATH.
constexpr char SystemPathListSeparator = ':';

/// Value of an environment variable; empty when it is unset.
std::string SystemGetVariable(const char* name);

bool SystemSetVariable(const char* name, const char* value);
