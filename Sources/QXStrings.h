#pragma once

class JxString;

/// Texts of objects and managers, kept in the memory pools. A null text stays null.
char* QXDuplicateString(const char* text);

/// The first characters of the text, terminated.
char* QXDuplicateStringN(const char* text, int length);

/// Gives back a text of the two operations above; null is ignored.
void QXFreeString(const char* text);

/// The path from its file name on.
const char* QXFileNameIn(const char* path);

/// Cuts a path down to its file name and extension, and answers it.
const char* QXStripPath(JxString& path);
