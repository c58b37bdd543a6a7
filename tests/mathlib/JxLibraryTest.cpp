/*
 * Exercises what touches the machine: start and stop of the library, processor names and kinds,
 * timers and shared libraries. Start and stop change state of the whole process, so the first test
 * puts the FPU control word back at its end, though it leaves the library running.
 */
#include "mathlib/JxLibrary.h"
#include "mathlib/JxProcessor.h"
#include "mathlib/JxSharedLibrary.h"
#include "mathlib/JxThread.h"
#include "mathlib/JxTimer.h"
#include "platform/system/SystemClock.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <string>

TEST(JxLibrary, StartsAgainAfterAStop)
{
    const std::uint16_t word = JxGetFpuControlWord();
    for (int round = 0; round < 2; ++round) {
        JxStartLibrary();
        JxThread* thread = JxMainThread();
        ASSERT_NE(thread, nullptr);
        EXPECT_EQ(JxThreadTable::Instance().Find(thread->Handle()), thread);
        thread->SetName("other");
        // The main thread keeps its name whatever SetName is given.
        EXPECT_STREQ(thread->Name(), "QRKMAINTHREAD");

        constexpr std::uint16_t precisionRoundingAndMasks = 0x0f3f;
        // Bits 0 to 5 mask the six exceptions; bits 8 and 9 at 0 mean single precision, bits 10
        // and 11 at 0 mean rounding to nearest.
        EXPECT_EQ(JxGetFpuControlWord() & precisionRoundingAndMasks, 0x003f);

        // A second start keeps the same thread, and starts are not counted: one stop ends both.
        JxStartLibrary();
        EXPECT_EQ(JxMainThread(), thread);
        // Fetched before the stop, since the thread must not be used after it.
        void* handle = thread->Handle();
        JxStopLibrary();
        EXPECT_EQ(JxMainThread(), nullptr);
        EXPECT_EQ(JxThreadTable::Instance().Find(handle), nullptr);
    }
    JxStartLibrary(); // and a process may end without a stop
    JxSetFpuControlWord(word);
}

TEST(JxProcessor, NamesSpeedsAsTheyAreSold)
{
    // A measured speed near a known one takes that number and shows the measured one in brackets,
    // as 64 becomes 66; 63 and 1516 stay as they are. From 1000 on the text is in Ghz.
    for (const auto& [measured, text] : {
             std::pair{0u, "X 0 Mhz"},
             {63u, "X 63 Mhz"},
             {64u, "X 66 Mhz (Estimated:64 Mhz)"},
             {1000u, "X 1 Ghz"},
             {1009u, "X 1.1 Ghz (Estimated:1.009 Ghz)"},
             {1516u, "X 1.516 Ghz"},
         }) {
        char description[64];
        JxDescribeProcessor(description, sizeof description, "X", measured);
        EXPECT_STREQ(description, text);
    }
}

TEST(JxProcessor, TellsKindsApart)
{
    struct Case
    {
        std::uint32_t signature, features;
        bool has3DNow;
        JxProcessorKind kind;
    };
    constexpr std::uint32_t sse = JxProcessorFeature::SSE;
    // The hex digits of a signature are family, model and stepping: 0x583 is family 5, model 8.
    // Features decide between kinds with the same signature: 0x681 is PentiumIII with SSE, Athlon
    // with 3DNow as well, and Unknown with neither.
    for (const auto& [signature, features, has3DNow, kind] : {
             Case{0x543, 0, false, JxProcessorKind::PentiumMMX},
             Case{0x583, 0, true, JxProcessorKind::K6},
             Case{0x583, 0, false, JxProcessorKind::Pentium},
             Case{0x612, sse, false, JxProcessorKind::PentiumPro},
             Case{0x681, sse, false, JxProcessorKind::PentiumIII},
             Case{0x681, 0, false, JxProcessorKind::Unknown},
             Case{0x681, sse, true, JxProcessorKind::Athlon},
             Case{0xf12, sse, false, JxProcessorKind::Pentium4},
             Case{0x480, 0, true, JxProcessorKind::Unknown},
         })
        EXPECT_EQ(JxClassifyProcessor(JxProcessorSignature::FromWords(signature, features), has3DNow), kind)
            << std::hex << signature;
}

TEST(JxTimer, AgreesWithTheCycleTimer)
{
    JxDetectProcessor();
    JxTimer timer;
    JxCycleTimer cycles;
    timer.Start();
    cycles.Start();
    SystemSleep(20);
    const float elapsed = timer.ElapsedMilliseconds();
    EXPECT_GE(elapsed, 20.0f);
    EXPECT_NEAR(cycles.ElapsedMilliseconds() / elapsed, 1.0f, 0.2f);
    // Reading the timer does not stop it, so a later reading is never smaller.
    EXPECT_GE(timer.ElapsedMilliseconds(), elapsed);
}

TEST(JxSharedLibrary, FindsFunctionsWhileItIsLoaded)
{
    JxSharedLibrary library;
    EXPECT_EQ(library.Load("missing.so"), nullptr);
    // After a failed load there is nothing to unload or to search.
    EXPECT_FALSE(library.Unload());
    EXPECT_EQ(library.FindFunction("cos"), nullptr);

    ASSERT_NE(library.Load("libm.so.6"), nullptr);
    EXPECT_NE(library.FindFunction("cos"), nullptr);
    EXPECT_EQ(library.FindFunction("no such function"), nullptr);
    char name[260];
    EXPECT_GT(JxModuleFileName(library.Handle(), name, sizeof name), 0);
    EXPECT_NE(std::string(name).find("/libm"), std::string::npos);
    // A path that does not fit gives 0 and an empty text, not a shortened one.
    EXPECT_EQ(JxModuleFileName(library.Handle(), name, 5), 0);
    EXPECT_STREQ(name, "");
    EXPECT_TRUE(library.Unload());
}
