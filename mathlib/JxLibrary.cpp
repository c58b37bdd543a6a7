/*
 * Brings the process-wide state up in a fixed order and takes part of it down again. The record in
 * mainThread doubles as the mark that the library is started.
 */
#include "mathlib/JxLibrary.h"

#include "mathlib/JxProcessor.h"
#include "mathlib/JxThread.h"
#include "mathlib/logs/JxLogListener.h"

#include <memory>

static std::unique_ptr<JxThread> mainThread;

static void RecordMainThread()
{
    mainThread = std::make_unique<JxThread>();
    // Must come before AttachToCurrentThread, which fixes the name: a later SetName would do
    // nothing.
    mainThread->SetName("QRKMAINTHREAD");
    mainThread->AttachToCurrentThread();
}

static void OpenLog()
{
    JxLogger& logger = JxLogger::Instance();
    JxLogSource = logger.RegisterSource("JxMath");
    if (JxLogListener* file = logger.AddListener(JxListenerKinds::File, "JxMath", JxLogSource)) {
        file->SetLevelMask(JxLogLevel::All);
        file->SetTimeStampMode(JxTimeStamp::ShortDate);
        file->SetFlags(0);
    }
    logger.AddListener(JxListenerKinds::DebugOutput, "OUTPUTDEBUG LISTENER", JxLogSource);
}

void JxStartLibrary()
{
    if (mainThread)
        return;
    JxDetectProcessor();
    JxForceFpuSinglePrecision();
    RecordMainThread();
    OpenLog();
}

void JxStopLibrary()
{
    // Destroying the record also takes it out of the thread table, and lets the next
    // JxStartLibrary pass its check.
    mainThread.reset();
}

JxThread* JxMainThread()
{
    return mainThread.get();
}
