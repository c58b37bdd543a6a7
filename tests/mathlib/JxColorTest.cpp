/*
 * Checks that float colours pack into ARGB and ABGR words, and that bytes survive the way there
 * and back.
 */
#include "mathlib/pictures/JxColor.h"

#include <gtest/gtest.h>

#include <limits>

TEST(JxColor, PacksClampedComponents)
{
    const float nan = std::numeric_limits<float>::quiet_NaN();
    // Components are clamped to 0 and 1, NaN becomes 0, and fractions are cut off: 0.5 * 255 =
    // 127.5 gives 0x7F.
    const struct
    {
        JxColor color;
        std::uint32_t argb;
        std::uint32_t abgr;
    } cases[] = {
        {{1, 0.5f, 0, 1}, 0xFFFF7F00, 0xFF007FFF},
        {{-0.5f, 2, 0.999f, 0}, 0x0000FFFE, 0x00FEFF00},
        {{nan, 1e30f, -1e30f, 0.25f}, 0x3F00FF00, 0x3F00FF00},
    };
    for (const auto& [color, argb, abgr] : cases) {
        EXPECT_EQ(JxColorToArgb(color), argb);
        EXPECT_EQ(JxColorToAbgr(color), abgr);
    }
    EXPECT_EQ(JxComponentsToArgb(0.5f, 0.5f, 0.5f, 1), 0xFF7F7F80u);
    for (std::uint32_t byte = 0; byte < 256; ++byte)
        EXPECT_EQ(JxColorToArgb(JxColor::FromARGB(byte * 0x01010101)), byte * 0x01010101);
}
