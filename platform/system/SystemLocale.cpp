/*
 * Swaps the calling thread's locale for a shared "C" one and later restores the previous.
 */
#include "platform/system/SystemLocale.h"

static locale_t PlainLocale()
{
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    return plain;
}

SystemPlainNumbers::SystemPlainNumbers() : previous(uselocale(PlainLocale()))
{}

SystemPlainNumbers::~SystemPlainNumbers()
{
    uselocale(previous);
}
