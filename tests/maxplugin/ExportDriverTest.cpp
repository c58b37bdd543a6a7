/*
 * Runs whole exports of one small scene and compares what comes out: the objects read back from
 * the file, the report, the messages. Tests set options on the exporter member and call it
 * directly, or save the options first and go through the plugin, as the host's menu does.
 * Googletest builds the fixture anew for each test, so changes to the scene or the selection don't
 * reach the next one.
 */
#include "tests/maxplugin/ExporterTest.h"

#include "maxplugin/ExportDialogs.h"
#include "platform/host/HostScript.h"
#include "tests/support/SceneFileReader.h"

/// A scene of three nodes that share a triangle; the second stands below the first.
class ExportDriver : public ExporterTest
{
protected:
    ExportDriver()
    {
        auto scene = std::make_unique<Scene>();
        auto* triangle = scene->Make<TriObject>();
        triangle->mesh.vertices = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
        triangle->mesh.faces = {{{0, 1, 2}, 1}};
        first = scene->AddNode("First", triangle);
        second = scene->AddNode("Second", triangle, first);
        third = scene->AddNode("Third", triangle);
        // Taken before the move below, which leaves the local pointer empty. From then on the host
        // owns the scene, and the raw pointers to it and its nodes hold only as long as it stays
        // open.
        opened = scene.get();
        GetCOREInterface()->OpenScene(std::move(scene));
    }

    // Uses the options as they stand in the exporter, not the saved ones. The result isn't checked
    // here, since some tests export to see a failure or a cancel.
    void Export(const std::string& file, bool onlySelected = false)
    {
        exporter.ExportScene(file.c_str(), GetCOREInterface(), onlySelected);
    }

    /// Class and name of each object in the file.
    static std::vector<std::string> Content(const std::string& file)
    {
        std::vector<std::string> content;
        // Naming a data member of the temporary reader keeps the whole reader alive for the loop.
        // A getter in its place wouldn't do so before C++23.
        for (const SceneFileReader::Object& object : SceneFileReader(file).objects)
            content.push_back(std::to_string(object.classId) + " " + object.name);
        return content;
    }

    Max2Zko exporter;
    Scene* opened;
    Node* first;
    Node* second;
    Node* third;
};

// The shared triangle is written once, named after the first node exported with it: First in a
// whole scene, Second when only that is selected. The order counts too: a child comes before its
// parent, and a level's own object comes last.
TEST_F(ExportDriver, ModeAndSelectionDecideWhatTheFileHolds)
{
    second->selected = true;
    const struct
    {
        ExportMode mode;
        const char* file;
        bool onlySelected;
        std::vector<std::string> content;
    } cases[] = {
        {ExportMode::Objects, "a.zko", false, {"32 First_Mesh", "41 Second", "41 First", "41 Third"}},
        {ExportMode::Objects, "b.zko", true, {"32 Second_Mesh", "41 Second"}},
        {ExportMode::Level,
         "c.zkc",
         false,
         {"32 First_Mesh", "41 Second", "41 First", "41 Third", "21 Level"}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.file);
        exporter.options.SetMode(one.mode);
        Export(folder.File(one.file), one.onlySelected);
        EXPECT_EQ(Content(folder.File(one.file)), one.content);
    }
}

// The first export is in meters and the second isn't, so a scale left over from the first would
// show. A new exporter that never used meters gives the file to compare with.
TEST_F(ExportDriver, EachExportBeginsAnew)
{
    exporter.options.unitIsMeter = true;
    Export(folder.File("first.zko"));
    exporter.options.unitIsMeter = false;
    Export(folder.File("again.zko"));
    EXPECT_EQ(exporter.running.unitScale, 1.0f);
    Max2Zko another;
    another.ExportScene(folder.File("another.zko").c_str(), GetCOREInterface(), false);

    const SceneFileReader again(folder.File("again.zko"));
    const SceneFileReader other(folder.File("another.zko"));
    ASSERT_EQ(again.objects.size(), other.objects.size());
    // One shared mesh and three nodes. The count also keeps two equally empty files from passing.
    EXPECT_EQ(again.objects.size(), 4u);
    for (std::size_t i = 0; i < again.objects.size(); i++) {
        EXPECT_EQ(again.objects[i].name, other.objects[i].name);
        EXPECT_EQ(again.objects[i].state, other.objects[i].state) << again.objects[i].name;
    }
}

TEST_F(ExportDriver, LevelsDontDependOnEarlierExports)
{
    exporter.options.SetMode(ExportMode::Level);
    std::vector<std::string> files;
    // The two exports at 0 must match byte for byte although one at 9 lies between them. The 9
    // must differ, or the option would have no effect and the match would prove nothing.
    for (const int level : {0, 9, 0}) {
        exporter.options.compressionLevel = level;
        Export(folder.File("a.zkc"));
        // Read at once, because the next round writes to the same name.
        files.push_back(TempFolder::Read(folder.File("a.zkc")));
    }
    EXPECT_NE(files[0], files[1]);
    EXPECT_EQ(files[0], files[2]);
}

// A canceled export still leaves a readable file with the objects finished so far. Canceling at 50
// percent keeps the mesh and First; at 75 percent Second is there as well. The second round also
// shows that the first cancel doesn't carry over.
TEST_F(ExportDriver, CancelKeepsWhatIsConverted)
{
    const struct
    {
        int percent; ///< at which the user cancels
        std::vector<std::string> content;
        const char* message;
    } cases[] = {
        {50, {"32 First_Mesh", "41 First"}, "Canceled by user at object 1\r\n"},
        {75, {"32 First_Mesh", "41 Second", "41 First"}, "Canceled by user at object 2\r\n"},
    };
    Interface* host = GetCOREInterface();
    for (const auto& one : cases) {
        SCOPED_TRACE(one.percent);
        exporter.SetDefaultOptions();
        exporter.options.reportLevel = ReportLevel::Steps;
        host->WatchProgress([&](const Progress& progress) {
            if (progress.percent >= one.percent)
                host->SetCancel(true);
        });
        Export(folder.File("a.zko"));
        // The callback refers to locals of this test and would cancel later exports too, so it
        // goes before anything else runs.
        host->WatchProgress(nullptr);
        EXPECT_EQ(Content(folder.File("a.zko")), one.content);
        EXPECT_NE(exporter.ReportText().find(one.message), std::string::npos) << exporter.ReportText();
        EXPECT_FALSE(host->CurrentProgress().running);
    }
}

TEST_F(ExportDriver, FailuresAreToldOnceAtEveryReportLevel)
{
    exporter.options.ReadChannels = true;
    exporter.options.ReadChannelsFilename = folder.File("no settings.txt").c_str();
    std::string report;
    use = [&](Dialog& dialog) { report = dialog.Text(ReportTextControl); };
    ScriptListener& listener = GetScriptThread(thread_locals_index).listener;
    const struct
    {
        int reportLevel;
        bool suppressPrompts;
        // A reference, so that it shows what messages and report hold after the export, not when
        // the table was made.
        const std::string& told;
    } cases[] = {{0, false, messages}, {0, true, listener.Text()}, {1, false, report}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.reportLevel);
        exporter.options.reportLevel = one.reportLevel;
        // The plugin works with the saved options, so changes to the member alone wouldn't reach
        // it.
        exporter.SaveOptions();
        messages.clear();
        listener.Clear();
        report.clear();
        plugin->ExportScene(folder.File("no such folder/a.zko"), one.suppressPrompts, false);
        // The three places joined equal the expected one only if the other two are empty, so
        // nothing is told twice.
        EXPECT_EQ(messages + listener.Text() + report, one.told);
        for (const char* failure :
             {"Not done: channel settings of ", "no settings.txt", "Error while saving file: "})
            EXPECT_NE(one.told.find(failure), std::string::npos) << failure << " in " << one.told;
        EXPECT_EQ(one.told.find("File saved"), std::string::npos);
    }
    exporter.SetDefaultOptions();
    Export(folder.File("a.zko"));
    EXPECT_EQ(exporter.UntoldFailures(), "");
    exporter.options.ReportToFile = true;
    exporter.options.ReportFilename = folder.File("no such folder/log.txt").c_str();
    Export(folder.File("a.zko"));
    EXPECT_TRUE(exporter.UntoldFailures().starts_with("Not written: report file "));
}

TEST_F(ExportDriver, ReportAndLogHoldTheSameText)
{
    // Long enough to overrun a text buffer of fixed size, and the %s would be replaced if the name
    // were ever taken for a format string.
    third->name = std::string(20000, 'n') + "%s";
    exporter.options.reportLevel = ReportLevel::Verbose;
    exporter.options.ReportToFile = true;
    exporter.options.ReportFilename = folder.File("log.txt").c_str();
    std::string shown;
    use = [&](Dialog& dialog) { shown = dialog.Text(ReportTextControl); };
    Export(folder.File("a.zko"));

    EXPECT_NE(shown.find("Mesh Instance : " + third->name), std::string::npos);
    EXPECT_NE(shown.find("File saved succesfully\r\n"), std::string::npos);
    // Only the end is compared, as the log may have more in front of the report.
    EXPECT_TRUE(TempFolder::Read(folder.File("log.txt")).ends_with(shown));
}

TEST_F(ExportDriver, NamedSelectionsBecomeGroupsInFront)
{
    opened->selectionSets = {{"A", {first, third}}, {"Nothing", {}}, {"B", {second}}};
    exporter.options.SelectionAsGroup = true;
    Export(folder.File("a.zko"));
    std::vector<std::string> groups;
    for (const std::string& object : Content(folder.File("a.zko")))
        if (object.starts_with("23 "))
            groups.push_back(object);
    // The groups come in the reverse order of the sets, and the set without members gives none.
    EXPECT_EQ(groups, (std::vector<std::string>{"23 B", "23 A"}));

    // They would bring their members along.
    exporter.options.SetMode(ExportMode::AnimationOnly);
    Export(folder.File("a.zko"));
    EXPECT_EQ(Content(folder.File("a.zko")), std::vector<std::string>{});
    EXPECT_EQ(exporter.UntoldFailures(), "Nothing exported: the file is empty\r\n");
}

TEST_F(ExportDriver, HostsMenuUsesSavedOptionsAndTheFilesKind)
{
    exporter.options.SetMode(ExportMode::Level);
    exporter.options.compressionLevel = 5;
    exporter.SaveOptions();

    use = [](Dialog& dialog) { dialog.Click(DialogButton::Cancel); };
    // Canceling the dialog returns 1 as a finished export does; only the absent file tells them
    // apart.
    EXPECT_EQ(plugin->ExportScene(folder.File("a.zko"), false, false), 1);
    EXPECT_FALSE(std::filesystem::exists(folder.File("a.zko")));

    // Without a dialog a level still doesn't get into an object file.
    EXPECT_EQ(plugin->ExportScene(folder.File("a.zko"), true, false), 1);
    EXPECT_EQ(SceneFileReader(folder.File("a.zko")).Count(QXClassIds::Level), 0);
    Max2Zko reader;
    reader.LoadOptions();
    EXPECT_TRUE(reader.options.exportAsObjects);
    EXPECT_TRUE(reader.options.forceAllUVs);
    EXPECT_EQ(reader.options.compressionLevel, 5);
}
