#include "entities/sprites/RQXSpriteText.h"

#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectState.h"
#include "platform/system/SystemBitmap.h"

#include <cstring>
#include <utility>

namespace {

struct Sections
{
    enum : std::uint32_t
    {
        Text = 0x1000000,
        Font = 0x2000000,
        Colors = 0x4000000,
        WideTextAndAlign = 0x8000000, ///< only in states that are kept in memory
    };
};

/// In the section for wide texts.
struct TextFlags
{
    enum : std::uint32_t
    {
        HasWideText = 0x1,
        HasNoText = 0x2, ///< not even an empty one, which shows its background
    };
};

constexpr int OwnSize = 24;
constexpr std::uint32_t AlignMask = 0xFFFF;
/// Pixels along a side that a loaded text gets.
constexpr float LargestPicture = 8192.0f;

} // namespace

RQXSpriteText::RQXSpriteText(QXEngineContext* context, const char* name) : RQXSprite(context, name)
{
    SetViewportRelative(false);
    EnableKeyColor(true);
    SetStorageMode(QXBitmapStorageMode::Procedural);
}

QXClassId RQXSpriteText::ClassId() const
{
    return QXClassIds::SpriteText;
}

int RQXSpriteText::MemorySize() const
{
    return RQXSprite::MemorySize() + OwnSize;
}

QXResult RQXSpriteText::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    if (const QXResult result = RQXSprite::CopyFrom(source, walk))
        return result;
    const auto& sprite = static_cast<const RQXSpriteText&>(source);
    text = sprite.text;
    wideText = sprite.wideText;
    textColor = sprite.textColor;
    backgroundColor = sprite.backgroundColor;
    font = sprite.font != nullptr ? std::make_unique<JxFontInfo>(*sprite.font) : nullptr;
    align = sprite.align;
    isUpToDate = sprite.isUpToDate;
    return QXResults::Ok;
}

// The text

bool RQXSpriteText::Create(int width, int height, int bitsPerPixel, int slot)
{
    isUpToDate = false;
    return RQXSprite::Create(width, height, bitsPerPixel, slot);
}

void RQXSpriteText::SetText(const char* newText)
{
    text = newText != nullptr ? std::optional<JxString>(newText) : std::nullopt;
    RenderText();
}

void RQXSpriteText::SetTextW(const char16_t* newText)
{
    wideText = newText != nullptr ? std::optional<std::u16string>(newText) : std::nullopt;
    RenderText();
}

void RQXSpriteText::SetTextColor(std::uint32_t color)
{
    textColor = color;
    RenderText();
}

void RQXSpriteText::SetBackgroundColor(std::uint32_t color)
{
    backgroundColor = color;
    RenderText();
}

void RQXSpriteText::SetFont(const char* faceName, int points, int weight, bool italic, bool underline)
{
    font = JxCreateFont(faceName, points, weight, italic, underline);
    RenderText();
}

void RQXSpriteText::SetAlign(std::uint32_t options)
{
    align = options & AlignMask;
    RenderText();
}

void RQXSpriteText::RenderText()
{
    JxImageDesc image;
    DescribeSlotImage(image);
    image.image = SlotPixels(CurrentSlot());
    if (image.image == nullptr)
        return;
    if (image.bitsPerPixel == 32) {
        const std::uint32_t key = KeyColor();
        for (int y = 0; y < image.height; ++y)
            for (int x = 0; x < image.width; ++x)
                std::memcpy(image.image + std::ptrdiff_t{y} * image.bytesPerLine + std::ptrdiff_t{x} * 4,
                            &key, sizeof(key));
    }
    if (text.has_value() || wideText.has_value()) {
        // Letters of the key colour would be as transparent as what lies around them.
        const bool isKey = IsKeyColorEnabled() && IsKeyColor(textColor);
        const std::uint32_t shownColor = isKey ? textColor ^ 0x080808 : textColor;
        if (const std::unique_ptr<SystemBitmap> bitmap = JxImageToBitmap(image)) {
            const JxIntRect area{0, 0, image.width, image.height};
            if (wideText.has_value())
                JxDrawWideTextOnBitmap(bitmap.get(), font.get(), wideText->c_str(), area, align,
                                       backgroundColor, shownColor);
            else
                JxDrawTextOnBitmap(bitmap.get(), font.get(), text->CStr(), area, align, backgroundColor,
                                   shownColor);
            JxBitmapToImage(*bitmap, image);
        }
    }
    isUpToDate = true;
    MarkChanged(CurrentSlot());
}

void RQXSpriteText::Render2D(QXRenderContext* renderContext)
{
    if (!isUpToDate && IsShown())
        RenderText();
    RQXSprite::Render2D(renderContext);
}

// Saving and loading

std::unique_ptr<QXChunk> RQXSpriteText::SaveState(QXSceneFile* file, std::uint32_t saveFlags)
{
    // The picture is made from the text again.
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(RQX2dEntity::SaveState(file, saveFlags), QXClassIds::SpriteText, file);
    chunk->BeginSection(Sections::Text);
    chunk->PutText(GetText());
    const JxFontInfo described = font != nullptr ? *font : JxFontInfo();
    chunk->BeginSection(Sections::Font);
    chunk->PutText(described.faceName.CStr());
    for (const std::int32_t word :
         {described.height, described.weight, described.italic, described.underline})
        chunk->PutInt(word);
    chunk->BeginSection(Sections::Colors);
    chunk->PutDword(textColor);
    chunk->PutDword(backgroundColor);
    if (file == nullptr) {
        SaveKeyColorAndSlot(*chunk, saveFlags);
        SaveRenderOptions(*chunk, file);
        chunk->BeginSection(Sections::WideTextAndAlign);
        chunk->PutDword(align);
        chunk->PutDword((wideText.has_value() ? +TextFlags::HasWideText : 0) |
                        (text.has_value() ? 0 : +TextFlags::HasNoText));
        const std::u16string letters = wideText.value_or(u"");
        chunk->PutInt(static_cast<std::int32_t>(letters.size()));
        for (const char16_t letter : letters)
            chunk->PutDword(letter);
    }
    chunk->Finish();
    return chunk;
}

QXResult RQXSpriteText::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQXSprite::LoadState(chunk, file);
    if (chunk->FindSection(Sections::Text))
        text = chunk->FetchTextValue();
    if (chunk->FindSection(Sections::Font)) {
        // With the height that it had: its size in points isn't saved.
        font = std::make_unique<JxFontInfo>();
        font->faceName = chunk->FetchTextValue();
        for (std::int32_t* const word : {&font->height, &font->weight, &font->italic, &font->underline})
            *word = chunk->FetchInt();
        if (font->faceName.IsEmpty() && font->height == 0) // saved without one
            font.reset();
    }
    if (chunk->FindSection(Sections::Colors)) {
        textColor = chunk->FetchDword();
        backgroundColor = chunk->FetchDword();
    }
    if (chunk->FindSection(Sections::WideTextAndAlign)) {
        align = chunk->FetchDword();
        const std::uint32_t flags = chunk->FetchDword();
        std::u16string letters;
        for (int left = chunk->FetchCount(); left > 0; --left)
            letters.push_back(static_cast<char16_t>(chunk->FetchDword()));
        wideText = (flags & TextFlags::HasWideText) != 0 ? std::optional(std::move(letters)) : std::nullopt;
        if ((flags & TextFlags::HasNoText) != 0)
            text.reset();
    }
    RenderText();
    return chunk->LoadResult();
}

/// The picture isn't saved. By now what the entity stands in has its size.
void RQXSpriteText::AfterLoad()
{
    RQXSprite::AfterLoad();
    if (SlotPixels(CurrentSlot()) != nullptr)
        return;
    const JxRect place = FindPlace();
    const bool fits = place.Width() >= 1.0f && place.Height() >= 1.0f && place.Width() <= LargestPicture &&
                      place.Height() <= LargestPicture;
    if (fits &&
        CreateSlotImage(static_cast<int>(place.Width()), static_cast<int>(place.Height()), 32, CurrentSlot()))
        RenderText();
}
