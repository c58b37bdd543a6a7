#pragma once

#include "mathlib/containers/JxString.h"

/// Cuts a string into tokens in place: the delimiter behind each token becomes a zero byte. Delimiters in a
/// row make no empty tokens.
class JxStringTokenizer
{
public:
    /// Both must outlive the tokenizer.
    JxStringTokenizer(JxString& string, const char* delimiters) : string(string), delimiters(delimiters) {}

    /// The token behind `previous`, or the first one for null; null when there is none.
    char* NextToken(const char* previous);

private:
    JxString& string;
    const char* delimiters;
};
