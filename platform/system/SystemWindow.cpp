/*
 * Adds up offsets along the parents: x = 10 in a parent at 100 gives 110.
 */
#include "platform/system/SystemWindow.h"

void SystemWindowOrigin(const SystemWindow& window, int& x, int& y)
{
    x = 0;
    y = 0;
    for (const SystemWindow* each = &window; each; each = each->parent) {
        x += each->x;
        y += each->y;
    }
}
