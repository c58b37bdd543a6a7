/*
 * Finds each token from the one before it: the zero byte that closed that token marks where the
 * scan resumes, so no position is stored.
 */
#include "mathlib/containers/JxStringTokenizer.h"

#include <cstring>

char* JxStringTokenizer::NextToken(const char* previous)
{
    char* const begin = string.Data();
    if (!begin)
        return nullptr;
    char* token = begin;
    if (previous) {
        token += previous - begin + std::strlen(previous);
        // The last token ends at the string's own zero, which must not be stepped over.
        if (token == string.end())
            return nullptr;
        ++token;
    }
    token += std::strspn(token, delimiters);
    if (*token == 0)
        return nullptr;
    token[std::strcspn(token, delimiters)] = 0;
    return token;
}
