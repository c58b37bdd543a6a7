/*
 * Answers two capability flags combined: loading from files and from memory.
 */
#include "Sources/QXMovieReader.h"

int QXMovieReader::GetCapabilities() const
{
    return QXReaderCapabilities::LoadsFiles | QXReaderCapabilities::LoadsMemory;
}
