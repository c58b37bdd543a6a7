#pragma once

#include "Sources/pictures/QXBitmapSettings.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

#include <vector>

class QXDataReader;

/// What the engine core asks of textures, sprites and wave sounds, whose classes it doesn't know: which
/// reader plug-ins and which other files a scene file that holds them needs.
class QXMediaObject
{
public:
    /// The reader that the object holds; null when it holds none.
    virtual const QXDataReader* GetMediaReader() const = 0;

    /// How its pictures are saved.
    virtual QXBitmapSaveMode GetPictureSaveOption() const { return QXBitmapSaveMode::RawData; }

    /// The reader of the object's own settings, for saves in a format of its own.
    virtual QXGuid GetPictureReaderGuid() const { return {}; }

    /// The names of the files that its pictures come from.
    virtual std::vector<JxString> GetPictureFiles() const { return {}; }

protected:
    ~QXMediaObject() = default;
};
