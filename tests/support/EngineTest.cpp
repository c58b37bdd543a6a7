#include "tests/support/EngineTest.h"

#include "Sources/QXEngine.h"

static int KeepConsoleText(const QXInterfaceMessage& message, std::intptr_t data)
{
    if (message.command == QXInterfaceMessage::ConsoleText) {
        std::string& console = *reinterpret_cast<std::string*>(data);
        console += reinterpret_cast<const char*>(message.value1);
        console += '\n';
    }
    return 0;
}

EngineTest::EngineTest()
{
    QXStartEngine(nullptr);
    MakeContext();
}

EngineTest::~EngineTest()
{
    QXDeleteContext(context);
    QXStopEngine();
}

void EngineTest::MakeContext()
{
    QXDeleteContext(context);
    QXNewContext(context, nullptr, nullptr);
    context->SetInterfaceMode(0, KeepConsoleText, reinterpret_cast<std::intptr_t>(&console));
}
