#pragma once

#include "entities/sprites/RQXSprite.h"
#include "mathlib/pictures/JxTextDrawing.h"

#include <optional>
#include <string>

/// A sprite whose picture is a text. The picture must be created before a text shows; where no character
/// covers it, it has the key colour.
class RQXSpriteText : public RQXSprite
{
public:
    explicit RQXSpriteText(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t saveFlags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void AfterLoad() override;
    int MemorySize() const override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;
    void Render2D(QXRenderContext* renderContext) override;
    bool Create(int width, int height, int bitsPerPixel = 32, int slot = 0) override;

    // Each change draws the text anew.

    /// Null for none.
    virtual void SetText(const char* newText);
    virtual const char* GetText() const { return text.has_value() ? text->CStr() : nullptr; }
    /// Drawn in place of the other text. Files don't keep it.
    virtual void SetTextW(const char16_t* newText);
    virtual const char16_t* GetTextW() const { return wideText.has_value() ? wideText->c_str() : nullptr; }
    /// Colours are A8R8G8B8.
    virtual void SetTextColor(std::uint32_t color);
    virtual std::uint32_t GetTextColor() const { return textColor; }
    virtual void SetBackgroundColor(std::uint32_t color);
    virtual std::uint32_t GetBackgroundColor() const { return backgroundColor; }
    virtual void SetFont(const char* faceName, int points, int weight, bool italic, bool underline);
    /// Takes JxTextOptions.
    virtual void SetAlign(std::uint32_t options);
    virtual std::uint32_t GetAlign() const { return align; }

    void RenderText();
    bool IsTextUpToDate() const { return isUpToDate; }
    void ReleaseFont() { font.reset(); }

private:
    std::optional<JxString> text;
    std::optional<std::u16string> wideText;
    std::uint32_t textColor = 0xFFFFFFFF;
    std::uint32_t backgroundColor = 0;
    std::unique_ptr<JxFontInfo> font;
    std::uint32_t align = JxTextOptions::CenterHorizontally;
    bool isUpToDate = false; ///< false while the picture doesn't show the text
};
