/*
 * Changes rounding, control word and denormal handling inside a guard's scope and checks that they
 * are back once it ends.
 */
#include "platform/system/SystemProcessor.h"

#include <gtest/gtest.h>

#include <cfenv>

TEST(SystemFloatingPointGuard, BringsTheModeBack)
{
    const std::uint16_t word = SystemGetFpuControlWord();
    // Volatile makes each division happen at run time, under the mode then set.
    volatile float tiny = 1e-38f;
    {
        const SystemFloatingPointGuard guard;
        std::fesetround(FE_UPWARD);
        SystemSetFpuControlWord(0x007f);
#ifdef __SSE__
        __builtin_ia32_ldmxcsr(0x9fc0); // denormals count as 0, as some libraries have it
        EXPECT_EQ(tiny / 8.0f, 0.0f);
#endif
    }
    EXPECT_EQ(std::fegetround(), FE_TONEAREST);
    EXPECT_EQ(SystemGetFpuControlWord(), word);
    EXPECT_GT(tiny / 8.0f, 0.0f);
}
