#pragma once

struct JxImageDesc;

/// Writes the picture through the reader that knows the file's extension. 1 when the file is there
/// afterwards, 0 when there is no reader or it could not write.
int QXSaveImageFile(const char* fileName, const JxImageDesc& image);
