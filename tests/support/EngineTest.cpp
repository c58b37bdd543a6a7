/*
 * Starts the engine and a context for each test and takes both down in the reverse order, while a
 * console callback gathers text in the test's own string.
 */
#include "tests/support/EngineTest.h"

#include "Sources/QXEngine.h"
#include "Sources/files/QXFile.h"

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
    // The callback gets only an integer as its data, so the address of console travels in it. The
    // string outlives the context, which the destructor deletes first.
    context->SetInterfaceMode(0, KeepConsoleText, reinterpret_cast<std::intptr_t>(&console));
}

QXResult EngineTest::SaveObjects(const std::string& path, const std::vector<QXObject*>& objects)
{
    constexpr std::uint32_t Everything = ~0u;
    const std::unique_ptr<QXSceneFile> file = context->CreateSceneFile();
    const QXResult begun = file->BeginSave(path.c_str(), Everything);
    if (begun != 0)
        return begun;
    for (QXObject* object : objects)
        file->AddObject(object, Everything);
    return file->CompleteSave();
}
