#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "mathlib/math/JxRect.h"

#include <cstdint>

class QXTexture;

/// Draws texts with fonts that are pictures of characters. The system holds none: callers ask the engine
/// context for the manager of this GUID and draw no texts when there is none.
class QXFontManager : public QXBaseManager
{
public:
    static constexpr QXGuid Guid{0x64FB5810, 0x73262D3B};

    using QXBaseManager::QXBaseManager;

    /// The rectangle, in pixels of the texture, holds a grid of characters. Answers the font's index.
    virtual int MakeFont(const char* name, QXTexture* texture, const JxRect& rectangle, int columns,
                         int rows) = 0;
    /// Colours are A8R8G8B8, at the top and at the bottom of the characters.
    virtual void DrawText(QXRenderContext* renderContext, int font, const char* text, const JxVec2& position,
                          const JxVec2& scale, std::uint32_t topColor, std::uint32_t bottomColor) = 0;
};
