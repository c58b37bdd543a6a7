/*
 * Converts settings records to and from the byte block that files hold, and copies them in memory.
 * The Transfer templates fix the order of the fields once for both directions: with a Packer they
 * write the block, with an Unpacker they read it. A change to that order or to a field's width
 * therefore changes both ways together, and blocks that are already saved no longer fit. Options
 * follow the header as raw bytes, and the size word tells how many there are.
 */
#include "Sources/pictures/QXBitmapSettings.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>

namespace {

// Blocks from before there were long extensions ended their header with the data word. The oldest of them had
// a description of eight words only.
constexpr int OldHeaderSize = 72;
constexpr int OldestHeaderSize = 52;

/// Walks over a stored block and copies each field out of the record...
class Packer
{
public:
    // Writes without looking for an end, so the block must have room for the whole header.
    explicit Packer(std::uint8_t* block) : at(block) {}

    template <class Field>
    void operator()(const Field& field)
    {
        // Copying bytes lets the fields follow one another without padding, at addresses that
        // needn't be aligned.
        std::memcpy(at, &field, sizeof(field));
        at += sizeof(field);
    }

    // A stored address is four zero bytes whatever the width of a pointer, so the layout is the
    // same in 32-bit and 64-bit programs.
    void AddressWord() { operator()(std::uint32_t{0}); }

private:
    std::uint8_t* at;
};

/// ... or into it.
class Unpacker
{
public:
    explicit Unpacker(const std::uint8_t* block) : at(block) {}

    template <class Field>
    void operator()(Field& field)
    {
        std::memcpy(&field, at, sizeof(field));
        at += sizeof(field);
    }

    // A stored address means nothing in this process, so it is stepped over and the record's own
    // pointer isn't touched.
    void AddressWord() { at += sizeof(std::uint32_t); }

private:
    const std::uint8_t* at;
};

template <class Transfer, class Settings>
void TransferReader(Transfer& transfer, Settings& settings)
{
    transfer(settings.size);
    transfer(settings.reader);
    transfer(settings.shortExtension.text);
}

template <class Transfer, class Desc>
void TransferSizesAndMasks(Transfer& transfer, Desc& desc)
{
    transfer(desc.width);
    transfer(desc.height);
    transfer(desc.bytesPerLine);
    transfer(desc.bitsPerPixel);
    transfer(desc.redMask);
    transfer(desc.greenMask);
    transfer(desc.blueMask);
    transfer(desc.alphaMask);
}

template <class Transfer, class Settings>
void TransferOldHeader(Transfer& transfer, Settings& settings)
{
    TransferReader(transfer, settings);
    transfer(settings.desc.size);
    transfer(settings.desc.format);
    TransferSizesAndMasks(transfer, settings.desc);
    transfer(settings.desc.bytesPerPaletteEntry);
    transfer(settings.desc.paletteEntryCount);
    transfer.AddressWord(); // palette
    transfer.AddressWord(); // image
    transfer.AddressWord(); // data
}

template <class Transfer, class Settings>
void TransferHeader(Transfer& transfer, Settings& settings)
{
    TransferOldHeader(transfer, settings);
    transfer(settings.extension.text);
}

template <int Size>
void EndText(QXExtensionText<Size>& extension)
{
    // A text that fills its array has no end of its own; its last character is given up for one.
    extension.text[Size - 1] = 0;
}

// An index runs from 0 to 27, as the 115 bytes of options hold 28 whole words. Index 27 starts at
// byte 108.
int OptionOffset(int index)
{
    assert(index >= 0 && index < QXBitmapSettings::MaxOptions);
    return index * 4;
}

} // namespace

std::int32_t QXBitmapSettings::GetOption(int index) const
{
    std::int32_t value;
    std::memcpy(&value, options + OptionOffset(index), sizeof(value));
    return value;
}

void QXBitmapSettings::SetOption(int index, std::int32_t value)
{
    std::memcpy(options + OptionOffset(index), &value, sizeof(value));
}

float QXBitmapSettings::GetFloatOption(int index) const
{
    return std::bit_cast<float>(GetOption(index));
}

void QXBitmapSettings::SetFloatOption(int index, float value)
{
    SetOption(index, std::bit_cast<std::int32_t>(value));
}

void QXBitmapSettings::CopyFrom(const QXBitmapSettings& other)
{
    if (other.size == size) {
        *this = other;
        return;
    }
    // With size 148 here and 156 there, the description, reader, extensions and pointers come
    // over, while size 148 and this record's own options stay.
    QXBitmapSettings merged = other;
    merged.size = size;
    std::copy(std::begin(options), std::end(options), merged.options);
    *this = merged;
}

void QXBitmapSettings::ClearPointers()
{
    desc.palette = nullptr;
    desc.image = nullptr;
    data = nullptr;
}

QXStoredBitmapSettings QXPackBitmapSettings(const QXBitmapSettings& settings)
{
    QXBitmapSettings packed = settings;
    // Keeps the number of option bytes copied below between 0 and 115: a size word of 20 becomes
    // 140, one of 300 becomes 255. The stored size word is the clamped one too.
    packed.size = std::clamp(settings.size, QXBitmapSettings::BaseSize, QXBitmapSettings::MaxSize);

    QXStoredBitmapSettings stored;
    stored.size = packed.size;
    Packer packer(stored.bytes);
    TransferHeader(packer, packed);
    std::copy_n(packed.options, packed.size - QXBitmapSettings::BaseSize,
                stored.bytes + QXBitmapSettings::BaseSize);
    return stored;
}

std::unique_ptr<QXBitmapSettings> QXConvertSavedBitmapSettings(const void* block, int size)
{
    if (block == nullptr || size < OldestHeaderSize || size > QXBitmapSettings::MaxSize)
        return nullptr;
    const auto* const bytes = static_cast<const std::uint8_t*>(block);
    auto settings = std::make_unique<QXBitmapSettings>();
    Unpacker unpacker(bytes);
    int headerSize;
    // The length alone tells which header the block has. Only in the present form must the size
    // word agree with it.
    if (size >= QXBitmapSettings::BaseSize) {
        TransferHeader(unpacker, *settings);
        if (settings->size != size)
            return nullptr;
        headerSize = QXBitmapSettings::BaseSize;
    } else if (size >= OldHeaderSize) {
        TransferOldHeader(unpacker, *settings);
        headerSize = OldHeaderSize;
    } else {
        TransferReader(unpacker, *settings);
        TransferSizesAndMasks(unpacker, settings->desc);
        headerSize = OldestHeaderSize;
    }
    EndText(settings->shortExtension);
    EndText(settings->extension);
    // Has to follow EndText, since the short text is handed on as a string.
    if (headerSize != QXBitmapSettings::BaseSize)
        settings->extension = QXFileExtension(settings->shortExtension.text);
    // The size is restated for the present header: an old block of 80 bytes has 80 - 72 = 8 bytes
    // of options and gets size 148. The options are taken from behind headerSize, wherever the
    // unpacker stopped.
    settings->size = QXBitmapSettings::BaseSize + size - headerSize;
    std::copy(bytes + headerSize, bytes + size, settings->options);
    return settings;
}

std::unique_ptr<QXBitmapSettings> QXCopyBitmapSettings(const QXBitmapSettings* settings)
{
    if (settings == nullptr || settings->size < 1 || settings->size > QXBitmapSettings::MaxSize)
        return nullptr;
    auto copy = std::make_unique<QXBitmapSettings>(*settings);
    // The pixels still belong to the owner of the original; with the same data pointer in two
    // records, both could be freed.
    copy->ClearPointers();
    return copy;
}
