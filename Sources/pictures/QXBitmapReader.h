#pragma once

#include "Sources/pictures/QXBitmapSettings.h"
#include "Sources/plugins/QXDataReader.h"

class JxStream;

/// Loads pictures from files and memory, and saves them.
///
/// A load leaves picture and description in the reader's own record and hands out a pointer to it. The pixels
/// belong to the reader until its next load or its end, unless the user takes them by setting the record's
/// data to null; then they go back through JxAlignedFree. A load answers 0 for success.
class QXBitmapReader : public QXDataReader
{
public:
    ~QXBitmapReader() override;

    int GetCapabilities() const override;

    /// Whether a save with these settings keeps the alpha channel.
    virtual bool SavesAlpha(const QXBitmapSettings* settings) const;

    virtual void GetDefaultSettings(QXBitmapSettings** settings);
    /// Copies the settings over the reader's own; its options only when the record is of the reader's size. A
    /// reader that can choose loads pictures in the pixel format that they describe.
    virtual void SetDefaultSettings(const QXBitmapSettings* settings);

    virtual int LoadFromFile(const char* fileName, QXBitmapSettings** loaded) = 0;
    virtual int LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded) = 0;

    /// The settings hold the picture with its pixels in data. What is answered for success differs from
    /// reader to reader.
    virtual int SaveToFile(const char* fileName, const QXBitmapSettings* settings) = 0;
    /// The size of the new block, which goes back through FreeMemory; 0 for a failure.
    virtual int SaveToMemory(std::uint8_t** block, const QXBitmapSettings* settings) = 0;
    virtual void FreeMemory(void* block);

    /// Answers 7 in readers that can't load from streams.
    virtual int LoadFromStream(JxStream* stream, QXBitmapSettings** loaded);

protected:
    explicit QXBitmapReader(const QXBitmapSettings& defaults);

    /// Frees the picture of the last load, unless it was taken. Each load starts with it.
    void ReleasePicture();

    QXBitmapSettings settings;
};
