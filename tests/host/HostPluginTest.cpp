/*
 * Drives the plug-in host with a fake exporter and a script command that are both part of the
 * test. Plugin::Attach takes a table of entry points; ExportScene then creates the exporter,
 * chooses the extension and calls HostExport, and the fakes log what happens in the shared string
 * calls. The script test sends lines through RunScript and reads what the command printed from the
 * thread's listener. Destroying the Plugin unloads it, and from then on its command can't be run.
 */
#include "platform/host/HostPlugin.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostScript.h"

#include <gtest/gtest.h>

namespace {

/// What the plug-in below was asked to do.
std::string calls;

class FakeExporter : public SceneExport
{
public:
    ~FakeExporter() override { calls += "deleted "; }
    int ExtensionCount() override { return 2; }
    const char* Extension(int index) override { return index == 0 ? "One" : "Two"; }
    const char* LongDescription() override { return ""; }
    const char* ShortDescription() override { return ""; }
    const char* AuthorText() override { return ""; }
    const char* NoticeText() override { return ""; }
    const char* OtherMessage1() override { return ""; }
    const char* OtherMessage2() override { return ""; }
    unsigned ExporterVersion() override { return 100; }
    int AboutBox(void*) override { return 1; }
    int HostExport(const char* fileName, ExportInterface* exportInterface, Interface* host,
                   bool suppressPrompts, std::uint32_t options) override
    {
        EXPECT_EQ(host, GetCOREInterface());
        // The log holds the file name, the index of the extension, the prompt flag and the
        // options, so "a.one 0 1 0" is the first extension, without prompts and without options.
        calls += std::string(fileName) + " " + std::to_string(exportInterface->extension) + " " +
                 std::to_string(suppressPrompts) + " " + std::to_string(options) + " ";
        return 1;
    }
    // True for the second extension only: a request for the selection alone reaches HostExport as
    // option 1 with "Two", but as 0 with "One".
    bool SupportsOption(int extension, std::uint32_t) override { return extension == 1; }
};

class FakeDescription : public ClassDesc
{
public:
    int IsPublic() override { return 1; }
    SceneExport* Create() override { return new FakeExporter; }
    const char* ClassName() override { return "Fake"; }
    std::uint32_t SuperClass() override { return SceneExportSuperClass; }
    ClassId Class() override { return {1, 2}; }
    const char* Category() override { return "Tests"; }
} fakeDescription;

Value* Count(Value** arguments, int count)
{
    std::string text;
    for (int i = 0; i < count; i++)
        text += arguments[i]->Print() + ";";
    GetScriptThread(thread_locals_index).listener.Print(text);
    // ToText throws for a value that is no text. This is how "countArguments 5" fails inside the
    // command, after the argument has been parsed and printed.
    if (count > 0)
        arguments[0]->ToText();
    // RunScript hands this pointer on to its caller, so the tests compare addresses.
    return count > 0 ? &ok : &empty;
}
Primitive countArguments("countArguments", Count);

const PluginEntryPoints Fake = {
    .load =
        [](void*) {
            calls += "load ";
            return 1;
        },
    .unload = [] { calls += "unload "; },
    .description = [] { return "Fake exporter"; },
    .classCount = [] { return 1; },
    .classDesc = [](int i) -> ClassDesc* { return i == 0 ? &fakeDescription : nullptr; },
    .version = []() -> std::uint32_t { return 1; },
    .canAutoDefer = [] { return 0; },
};

} // namespace

TEST(HostPlugin, ExportGoesToTheExporterOfTheExtension)
{
    // Extensions match in any case, and only what follows the last dot counts, so "b/a.b.TWO"
    // finds "Two". In "a.one/two" the dot belongs to a folder and nothing matches; the exporter is
    // still created and deleted, but HostExport isn't called and the result is 0.
    struct Case
    {
        const char* fileName;
        bool selectedOnly;
        int result;
        const char* calls;
    } cases[] = {{"a.one", false, 1, "a.one 0 1 0 deleted "},
                 {"a.one", true, 1, "a.one 0 1 0 deleted "},
                 {"b/a.b.TWO", true, 1, "b/a.b.TWO 1 1 1 deleted "},
                 {"a.three", false, 0, "deleted "},
                 {"a.one/two", false, 0, "deleted "}};
    std::string error;
    calls.clear();
    std::unique_ptr<Plugin> plugin = Plugin::Attach(Fake, error);
    ASSERT_TRUE(plugin) << error;
    EXPECT_EQ(calls, "load ");
    for (const Case& one : cases) {
        calls.clear();
        EXPECT_EQ(plugin->ExportScene(one.fileName, true, one.selectedOnly), one.result);
        EXPECT_EQ(calls, one.calls);
    }
    calls.clear();
    plugin.reset();
    EXPECT_EQ(calls, "unload ");
}

TEST(HostPlugin, FileThatIsNoPluginIsRefusedWithAReason)
{
    std::string error;
    EXPECT_EQ(Plugin::Load("no such module", error), nullptr);
    EXPECT_NE(error, "");
}

TEST(HostScript, CommandGetsItsArgumentsAndErrorsReachTheCaller)
{
    std::string error;
    std::unique_ptr<Plugin> plugin = Plugin::Attach(Fake, error);
    ScriptListener& listener = GetScriptThread(thread_locals_index).listener;
    listener.Clear();
    // The command name matches in any case, an escaped quote becomes a plain one, ON counts as
    // true, and 1e3 prints as 1000.
    EXPECT_EQ(RunScript("countarguments \"out/a \\\"b\\\".zko\" false ON 1 -2.5 1e3"), &ok);
    EXPECT_EQ(listener.Text(), "\"out/a \"b\".zko\";false;true;1;-2.5;1000;");
    EXPECT_EQ(RunScript(" countArguments "), &empty);

    // In turn: an argument of the wrong type, a string without an end, a word that is no value,
    // and an unknown command.
    for (const char* line : {"countArguments 5", "countArguments \"a", "countArguments what", "unknown 1"}) {
        SCOPED_TRACE(line);
        EXPECT_THROW(RunScript(line), ScriptError);
    }
    plugin.reset();
    EXPECT_THROW(RunScript("countArguments"), ScriptError);
}
