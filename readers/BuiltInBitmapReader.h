#pragma once

#include "Sources/QXBitmapReader.h"
#include "mathlib/JxImageDesc.h"

#include <span>

struct QXPluginEntry;

/// What the readers of this folder share: they know their plug-in's record, the settings that a save starts
/// from, and the texts of their options.
class BuiltInBitmapReader : public QXBitmapReader
{
public:
    const QXPluginEntry* GetPluginEntry() const override { return &entry; }
    int CountOptions() const override { return static_cast<int>(optionTexts.size()); }
    /// Empty for an option that there isn't.
    const char* DescribeOption(int index) const override;

protected:
    BuiltInBitmapReader(const QXPluginEntry& entry, const QXBitmapSettings& defaults,
                        std::span<const char* const> optionTexts);

    /// The reader's defaults with the given record over them.
    QXBitmapSettings SettingsForSave(const QXBitmapSettings& given) const;

    /// Makes room for a picture of packed lines and describes it in the reader's record. False, with nothing
    /// changed, for a picture that is too large or has no pixels.
    bool MakePicture(std::int64_t width, std::int64_t height, JxPixelFormat format);

    /// The answer of a load that came to an end: hands out the reader's record, without a picture if it
    /// failed.
    int FinishLoad(int result, QXBitmapSettings** loaded);

private:
    const QXPluginEntry& entry;
    const QXBitmapSettings defaults;
    const std::span<const char* const> optionTexts;
};

/// The settings record of a reader whose options all are 0.
QXBitmapSettings MakeReaderSettings(const QXPluginEntry& entry, const char* extension, int size);
