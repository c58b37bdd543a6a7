/*
 * Reports that movie readers load from files and memory but don't save.
 */
#include "Sources/pictures/QXMovieReader.h"

int QXMovieReader::GetCapabilities() const
{
    return QXReaderCapabilities::LoadsFiles | QXReaderCapabilities::LoadsMemory;
}
