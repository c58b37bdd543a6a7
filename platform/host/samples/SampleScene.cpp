/*
 * Picks one of the sample scenes by name and, for those with images, puts the map folder on the
 * manager's list before the scene is built.
 */
#include "platform/host/samples/SampleScene.h"

#include "platform/host/HostBitmaps.h"
#include "platform/host/samples/SampleParts.h"

#include <algorithm>

std::vector<std::string> SampleSceneNames()
{
    return {"basic", "whole", "large"};
}

std::unique_ptr<Scene> MakeSampleScene(const std::string& name, const std::string& mapFolder)
{
    if (name == "basic")
        return MakeBasicScene();
    if (name != "whole" && name != "large")
        return nullptr;

    std::vector<std::string> folders;
    for (int i = 0; i < TheManager->MapFolderCount(); i++)
        folders.push_back(TheManager->MapFolder(i));
    // A folder that is listed already is not added again, so repeated calls do not lengthen the
    // list.
    if (std::find(folders.begin(), folders.end(), mapFolder) == folders.end())
        folders.push_back(mapFolder);
    TheManager->SetMapFolders(folders);
    return name == "whole" ? MakeWholeScene(mapFolder) : MakeLargeScene(mapFolder);
}
