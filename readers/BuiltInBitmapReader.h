#pragma once

#include "Sources/pictures/QXBitmapReader.h"
#include "Sources/plugins/QXPluginEntry.h"
#include "mathlib/pictures/JxImageDesc.h"

#include <span>

class OutputBlock;

/// What the readers of this folder share: they know their plug-in's record, the settings that a save starts
/// from, and the texts of their options.
/// They make their files in memory, so that a picture that can't be saved leaves no file behind and no older
/// one damaged.
class BuiltInBitmapReader : public QXBitmapReader
{
public:
    const QXPluginEntry* GetPluginEntry() const override { return &entry; }
    int CountOptions() const override { return static_cast<int>(optionTexts.size()); }
    /// Empty for an option that there isn't.
    const char* DescribeOption(int index) const override;

    int SaveToMemory(std::uint8_t** block, const QXBitmapSettings* settings) override;

protected:
    BuiltInBitmapReader(const QXPluginEntry& entry, const QXBitmapSettings& defaults,
                        std::span<const char* const> optionTexts);

    /// The reader's defaults with the given record over them.
    virtual QXBitmapSettings SettingsForSave(const QXBitmapSettings& given) const;

    /// Writes the picture as a whole file; false when it can't be saved with these settings.
    virtual bool Encode(const QXBitmapSettings& settings, OutputBlock& file) const = 0;

    /// Encodes the picture of a save; false for null too.
    bool MakeFile(const QXBitmapSettings* given, OutputBlock& file) const;

    /// Makes room for a picture of packed lines and describes it in the reader's record. False, with nothing
    /// changed, for a picture that is too large or has no pixels.
    bool MakePicture(std::int64_t width, std::int64_t height, const JxImageDesc& layout);
    bool MakePicture(std::int64_t width, std::int64_t height, JxPixelFormat format);

    /// The answer of a load that came to an end: hands out the reader's record, without a picture if it
    /// failed.
    int FinishLoad(int result, QXBitmapSettings** loaded);

private:
    const QXPluginEntry& entry;
    const QXBitmapSettings defaults;
    const std::span<const char* const> optionTexts;
};

/// The record of a reader's plug-in.
QXPluginEntry MakeReaderEntry(const QXGuid& guid, const char* extension, const char* description,
                              const char* summary, QXPluginCategoryIndex category = QXBitmapReaders);

/// The settings record of a reader whose options all are 0.
QXBitmapSettings MakeReaderSettings(const QXPluginEntry& entry, const char* extension, int size);
