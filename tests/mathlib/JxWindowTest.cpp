/*
 * Checks that a child window's place counts from its parent: 10, 20 in a frame at 100, 50 is 110,
 * 70 on the screen.
 */
#include "mathlib/JxWindow.h"
#include "platform/system/SystemWindow.h"

#include <gtest/gtest.h>

TEST(JxWindow, CountsFromItsParent)
{
    SystemWindow frame;
    SystemWindow view;
    ASSERT_TRUE(JxPlaceWindow(&frame, 100, 50, 800, 600, false));
    ASSERT_TRUE(JxPlaceWindow(&view, 10, 20, 320, 200, false));
    EXPECT_EQ(JxReparentWindow(&view, &frame), nullptr);

    JxIntRect rect;
    ASSERT_TRUE(JxQueryWindowRect(&view, rect));
    EXPECT_EQ(rect, (JxIntRect{110, 70, 430, 270}));
    ASSERT_TRUE(JxQueryClientRect(&view, rect));
    EXPECT_EQ(rect, (JxIntRect{0, 0, 320, 200}));
    // The client area begins at 110, 70, which leaves 5, 10.
    int x = 115;
    int y = 80;
    ASSERT_TRUE(JxScreenToClientPoint(&view, x, y));
    EXPECT_EQ(x, 5);
    EXPECT_EQ(y, 10);

    // The former parent is returned, and without it 10 counts from the screen.
    EXPECT_EQ(JxReparentWindow(&view, nullptr), &frame);
    ASSERT_TRUE(JxQueryWindowRect(&view, rect));
    EXPECT_EQ(rect.left, 10);
}
