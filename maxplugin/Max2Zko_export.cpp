// One export from start to end.

#include "maxplugin/Max2Zko.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObjectIdList.h"
#include "Sources/pictures/QXBitmapSettings.h"
#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "entities/RQX3dEntity.h"
#include "export/GeLog.h"
#include "export/GeMeshDesc.h"
#include "geometry/material/QXMaterial.h"
#include "maxplugin/AnimationAlignment.h"
#include "maxplugin/ExportDialogs.h"
#include "maxplugin/ExportEngine.h"
#include "maxplugin/PluginTexts.h"
#include "platform/host/HostDialogs.h"
#include "platform/host/HostScript.h"

#include <iterator>

// Lets the user settle the options, runs the export and tells what failed. The result is 1 even
// when the dialog is declined, so it says nothing about a written file.
int Max2Zko::HostExport(const char* targetFile, ExportInterface*, Interface* host, bool suppressPrompts,
                        std::uint32_t exportOptions)
{
    hostInterface = host;
    fileName = targetFile;
    LoadOptions();
    // Comes after loading, so that the file name can overrule the stored mode, and before the
    // dialog, so that the user sees the outcome.
    options.FitModeToFile(fileName);
    if (!suppressPrompts && !ShowOptionsDialog(*this))
        return 1;
    // Set after the dialog, so it holds whatever was loaded or chosen. A direct call of
    // ExportScene keeps the caller's value.
    options.forceAllUVs = true;
    ExportScene(targetFile, host, (exportOptions & ExportOption::SelectedOnly) != 0);
    const std::string failures = UntoldFailures();
    // Without prompts no window opens: the failures go to the script listener.
    if (suppressPrompts)
        GetScriptThread(thread_locals_index).listener.Print(failures);
    else if (!failures.empty())
        ShowMessage(failures, PluginTexts::MessageCaption);
    return 1;
}

// Can be called without HostExport, so it sets the file name and host again and takes the options
// as they are. The order is fixed: convert, finish the animation and character, collect what to
// save, run the passes, save, and only then release the scene.
int Max2Zko::ExportScene(const char* targetFile, Interface* host, bool selectedOnly)
{
    fileName = targetFile;
    hostInterface = host;
    onlySelected = selectedOnly;
    engineContext = OpenExportEngine(host->MainWindow());
    if (!engineContext) {
        ShowMessage("QX Initialisation Problems", PluginTexts::MessageCaption);
        return 1;
    }

    BeginExport();
    ConvertScene();
    SaveOptions();
    FinishScene();

    QXObjectIdList list;
    // Filled after FinishScene, which creates the animation and the character.
    exportContext->FillSaveList(&list, options.exportAnimationOnly, options.exportAsLevel);
    AddNamedSelections(list);
    QXAnimation* animation = exportContext->GetCurrentAnimation();
    // Runs before the passes, so the reduction of keys works on the aligned animation.
    if (animation && options.alignAnimOnZ && options.PlaysInTurn())
        AlignAnimation(*animation);
    RunPostPasses();
    SaveScene(list);
    if (options.reportLevel != 0)
        ShowReportDialog(*this);

    exportLog.reset();
    exportContext.reset();
    // The engine is emptied only after the export context that works on it is gone.
    engineContext->ClearAll();
    return 1;
}

void Max2Zko::BeginExport()
{
    // Drops the counters, unit scale and progress of the previous export. It must come before
    // anything below fills them.
    running = RunningExport();
    // The buffer isn't cleared here, so this marks where the text of this export begins.
    reportStart = reportBuffer.size();

    exportContext = std::make_unique<GeExportContext>(engineContext, true);
    if (options.ReportToFile) {
        exportLog = std::make_unique<GeFileLog>(options.ReportFilename.CStr());
        if (!exportLog->Open()) {
            Report(ReportLevel::Always, "Not written: report file %s\r\n", exportLog->GetFileName());
            // An unwritable report file doesn't stop the export: the context then gets a null log.
            exportLog.reset();
        }
    }
    exportContext->SetLog(exportLog.get());

    if (options.unitIsMeter) {
        ComputeUnitScale();
        Report(ReportLevel::Steps, "Scene rescaled to 1 unit = 1 meter\r\n");
    }
    const Interval range = hostInterface->AnimationRange();
    // Both ends are in ticks; FinishScene turns them into frames.
    running.animationStart = static_cast<float>(range.start);
    running.animationEnd = static_cast<float>(range.end);
    running.ticksPerFrame = static_cast<float>(GetTicksPerFrame());
}

// Only finds the factor; RunPostPasses applies it to the finished scene. A unit of 1 centimetre
// gives 0.01, so a length of 250 becomes 2.5.
void Max2Zko::ComputeUnitScale()
{
    const MasterUnit unit = GetMasterUnitInfo();
    // Inches, feet, miles, millimetres, centimetres, metres, kilometres.
    constexpr float Metres[] = {0.0254f, 0.3048f, 1609.344f, 0.001f, 0.01f, 1.0f, 1000.0f};
    // The type is an index into the table, whose order must be that of the host's unit types. An
    // unknown type counts as metres.
    const bool known = unit.type >= 0 && unit.type < static_cast<int>(std::size(Metres));
    running.unitScale = unit.scale * (known ? Metres[unit.type] : 1.0f);
}

// Counts the node and all below it, but collects materials only from nodes that take part in the
// export. It must run before the materials are converted.
void Max2Zko::CountNodesAndMaterials(const Node& node)
{
    running.nodeCount++;
    if (node.material && (!onlySelected || node.selected))
        running.sceneMaterials.Add(node.material);
    for (int i = 0; i < node.ChildCount(); i++)
        CountNodesAndMaterials(*node.Child(i));
}

void Max2Zko::ConvertScene()
{
    // The callback has nothing to do; the work runs in this function.
    running.progressShown = hostInterface->ProgressStart(
        PluginTexts::Exporting, true, [](void*) { return 0; }, nullptr);
    Node& root = *hostInterface->RootNode();
    CountNodesAndMaterials(root);

    if (options.exportAsLevel) {
        Report(ReportLevel::Steps, "---------Exporting Environment and Atmosphere Settings----------\r\n");
        ConvertEnvironment();
    }
    Report(ReportLevel::Steps, "---------Exporting materials----------\r\n");
    ConvertSceneMaterials();

    Report(ReportLevel::Steps, "\r\n-----------Exporting objects-----------\r\n");
    // A cancel left over from earlier would otherwise stop the export after the first object.
    hostInterface->SetCancel(false);
    for (int i = 0; i < root.ChildCount();) {
        // The index moves on before the test, so it is the number of objects begun. If the user
        // cancels during the third of five, "object 3" is reported. A cancel during the last one
        // is ignored if that object was converted whole.
        const bool isWhole = ConvertNode(*root.Child(i++));
        if (isWhole && (i == root.ChildCount() || !hostInterface->GetCancel()))
            continue;
        Report(ReportLevel::Steps, "Canceled by user at object %d\r\n", i);
        // Leaves only the loop: what has been converted so far is still finished and saved.
        break;
    }
    AttachTargets();
    GeEnvironment& environment = exportContext->GetEnvironment();
    // Can be judged only now, since the starting camera is set while the objects are converted.
    // Exponential fog keeps its mode here, with the density of 0 it got from ConvertEnvironment.
    if (environment.fogMode != QXFogMode::None && !environment.startingCamera) {
        ReportNotConverted("range of the fog, which needs the camera", options.startingCameraName.CStr());
        // Its shares of a range would count as distances, and hide all that is further than 1 unit away.
        if (environment.fogMode == QXFogMode::Linear)
            environment.fogMode = QXFogMode::None;
    } else if (options.exportAsLevel && !environment.startingCamera) {
        Report(ReportLevel::Steps, "Not in the file: starting camera %s\r\n",
               options.startingCameraName.CStr());
    }

    Report(ReportLevel::Steps, "\r\n------ Exporting animated meshes ------\r\n");
    ConvertAnimatedMeshes(root);

    // The materials that stand for channels without one are of no more use.
    if (options.forceAllUVs)
        for (GeSourceKey channel = 1; channel <= GeMeshDesc::MaxChannels; channel++)
            exportContext->DeleteObject(exportContext->FindMaterial(channel));
    if (running.progressShown)
        hostInterface->ProgressEnd();
    running.progressShown = false;
}

// An unselected node is left out itself, but its children are still visited, as a selected one may
// hang below it.
void Max2Zko::ConvertAnimatedMeshes(Node& node)
{
    if (!onlySelected || node.selected)
        ConvertDeformation(node);
    for (int i = 0; i < node.ChildCount(); i++)
        ConvertAnimatedMeshes(*node.Child(i));
}

/// Everything stands as at time 0. A character walks on from where its root stands, which must be where the
/// animation begins.
void Max2Zko::PlaceRootAtStart()
{
    QXAnimation* animation = exportContext->GetCurrentAnimation();
    RQX3dEntity* root = animation ? animation->FindRootEntity() : nullptr;
    QXObjectAnimation* way = root ? animation->FindAnimationForEntity(root) : nullptr;
    JxVec3 start;
    // Time 0 of the animation is the start of the host's range. If that range starts at 0, the
    // root already stands right. Without an animation, a root, a track for it or a sampled
    // position, it stays where it is.
    if (running.animationStart != 0.0f && way && way->SamplePosition(0.0f, start))
        root->SetLocation(start, nullptr, false);
}

void Max2Zko::FinishScene()
{
    if (QXAnimation* animation = exportContext->CreateAnimation(options.animationName.CStr())) {
        // The length is in frames: ticks 800 to 16800 at 160 ticks per frame make 100.
        animation->ResizeLength((running.animationEnd - running.animationStart) / running.ticksPerFrame);
        animation->LockToFrameRate(true, static_cast<float>(GetFrameRate()));
    }
    if (options.exportAsCharacter) {
        Report(ReportLevel::Steps, "\r\nCreating character : %s\r\n", options.characterName.CStr());
        if (!exportContext->CreateCharacter(options.characterName.CStr()))
            Report(ReportLevel::Always, "Not created: character %s\r\n", options.characterName.CStr());
        PlaceRootAtStart();
    }
    exportContext->SetSplitByMultilayer(options.splitMesh);
}

// Makes a group of each named selection that has at least one exported member and adds it to the
// objects to save. It needs the entities of the converted nodes, so it runs after the scene is
// complete.
void Max2Zko::AddNamedSelections(QXObjectIdList& list)
{
    // An animation alone fits whatever character gets it, but not with the members of groups beside it.
    if (!options.SelectionAsGroup || options.exportAnimationOnly)
        return;
    Report(ReportLevel::Steps, "\r\n----------- Exporting Named Selections -----------\r\n");
    const auto* sets = InterfaceOf<SelectionSetManager>(hostInterface);
    // Without a selection manager the loop doesn't run.
    for (int i = 0; sets && i < sets->SetCount(); i++) {
        auto* group =
            static_cast<QXGroup*>(engineContext->CreateObject(QXClassIds::Group, sets->SetName(i).c_str()));
        if (!group)
            continue;
        for (int j = 0; j < sets->NodeCount(i); j++) {
            // Nodes that have no entity, such as those left out of the export, are passed over.
            if (RQX3dEntity* entity = FindNodeEntity(sets->NodeAt(i, j)))
                exportContext->AddToGroup(*group, *entity);
        }
        // An empty group isn't put on the list and so isn't saved.
        if (group->GetObjectCount() == 0)
            continue;
        list.PrependObject(group);
        if (options.exportAsLevel)
            engineContext->GetCurrentLevel()->AddObject(group);
    }
}

// Changes the finished scene before it is saved, as the options ask. The order matters: the scene
// is rescaled first, so the thresholds for keys apply to the new unit, and textures are shared
// before the materials that use them.
void Max2Zko::RunPostPasses()
{
    Report(ReportLevel::Steps, "\n---------- Post Process ------------\n");
    const auto check = [this](const char* pass, int changes) {
        // A negative number means that the pass failed. That is reported and the next pass still
        // runs; zero or more is a success.
        if (changes < 0)
            Report(ReportLevel::Always, "Not done: %s\r\n", pass);
    };
    GeExportContext& scene = *exportContext;
    // A factor of 1 would change nothing, so the pass is skipped.
    if (running.unitScale != 1.0f)
        check("rescaling of the scene", scene.RescaleScene(running.unitScale));
    if (options.usePower2)
        check("resizing of textures",
              scene.ResizeTexturesToPowerOfTwo(options.resizeMethod, options.force1x1Ratio));
    if (options.DASITexture)
        check("sharing of identical textures", scene.ShareIdenticalTextures());
    if (options.DASIMaterial)
        check("sharing of identical materials", scene.ShareIdenticalMaterials());
    if (options.DASIMesh)
        check("sharing of identical meshes", scene.ShareIdenticalMeshes());
    if (options.DASIAnimation)
        check("sharing of identical animations", scene.ShareIdenticalAnimations());
    if (options.LOD)
        check("levels of detail", scene.FindNamedLODGlobal("LOD", 1));
    if (options.ReadChannels && !options.exportAnimationOnly) {
        const std::string file = options.ReadChannelsFilename.CStr();
        check(("channel settings of " + file).c_str(), scene.ReadChannelSettings(file.c_str()));
    }

    QXAnimation* animation = scene.GetCurrentAnimation();
    if (!animation)
        return; // nothing in the scene is animated
    if (options.ignore1KeyAnimation)
        check("removal of animations with one key", scene.RemoveSingleKeyControllers(animation));
    if (options.reduceRedondantKeys)
        check("reduction of keys", scene.ReduceKeys(animation, options.reduceKeysThreshold));
    if (options.reduceRedondantBlendShapesKeys)
        check("reduction of blend-shape keys",
              scene.ReduceBlendShapeKeys(animation, options.reduceBlendShapesKeysThreshold));
}

// Writes the listed objects to the file and notes in the running export whether that worked.
// Failure to begin and failure to complete end in the same result and the same report.
void Max2Zko::SaveScene(QXObjectIdList& list)
{
    engineContext->SetBitmapSaveOptions(options.storeOnlyTextureFileName ? QXBitmapSaveMode::ReferenceFiles
                                                                         : QXBitmapSaveMode::RawData);
    constexpr int Compressed = 8;
    engineContext->SetFileWriteMode(options.compressionLevel != 0 ? Compressed : 0);
    // Kept because the level belongs to the engine context, not to this one file.
    const int usualLevel = engineContext->GetCompressionLevel();
    if (options.compressionLevel != 0)
        engineContext->SetCompressionLevel(options.compressionLevel);

    constexpr std::uint32_t SaveAll = 0xFFFFFFFF;
    const std::unique_ptr<QXSceneFile> file = engineContext->CreateSceneFile();
    QXResult result = file->BeginSave(fileName.CStr(), SaveAll);
    if (result == QXResults::Ok) {
        // Objects are added only to a file that could be begun; otherwise the first error is kept
        // for the report.
        file->AddObjects(list, SaveAll);
        result = file->CompleteSave();
    }
    engineContext->SetCompressionLevel(usualLevel); // or later levels would save this one
    Report(ReportLevel::Steps, "\r\n");
    running.isSaved = result == QXResults::Ok;
    if (running.isSaved) {
        Report(ReportLevel::Steps, "File saved succesfully\r\n");
        // This still counts as saved: the file exists, but no node was converted or nothing was
        // listed.
        if (running.nodesDone == 0 || list.IsEmpty())
            Report(ReportLevel::Always, "Nothing exported: the file is empty\r\n");
        return;
    }
    Report(ReportLevel::Always, "Error while saving file: %s\r\n", QXErrorMessage(result));
    if (result == QXResults::OutOfMemory)
        Report(ReportLevel::Always, "A file holds 2 GB at most. "
                                    "\"Store only texture filenames\" keeps images out of it.\r\n");
}
