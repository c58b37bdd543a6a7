#pragma once

#include "platform/host/HostBase.h"
#include "platform/host/HostScene.h"

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// The named selection sets of the open scene.
class HOST_API SelectionSetManager : public BaseInterface
{
public:
    static constexpr Interface_ID Id{0x042A42B3, 0x01CF1CC5};

    int SetCount() const;
    const std::string& SetName(int set) const;
    int NodeCount(int set) const;
    Node* NodeAt(int set, int i) const;
};

/// Offered while the viewports draw through the graphics hardware. Without it no material shows a viewport
/// effect.
class HOST_API ViewportShaders : public BaseInterface
{
public:
    static constexpr Interface_ID Id{0x6dce7429, 0x200169ac};
};

/// Called once when a progress bar starts.
using ProgressCallback = int (*)(void* argument);

/// What the progress bar shows.
struct Progress
{
    bool running = false;
    std::string title;
    int percent = 0;
    bool showsPercent = false;
};

/// The host, as plug-ins see it.
class HOST_API Interface
{
public:
    /// Folders by number.
    enum FolderId : int
    {
        PluginConfigFolder = 9,
    };

    /// The host's window, a SystemWindow.
    void* MainWindow() const;
    /// Without a separator at its end; empty for a folder that the host doesn't have.
    std::string Folder(int id) const;

    Node* RootNode() const;
    Interval AnimationRange() const;

    bool ProgressStart(const std::string& title, bool show, ProgressCallback callback, void* argument);
    /// An empty title leaves the one that is shown.
    void ProgressUpdate(int percent, bool showPercent = true, const std::string& title = {});
    void ProgressEnd();
    const Progress& CurrentProgress() const { return progress; }

    /// Whether the user asked to stop.
    bool GetCancel() const { return cancelled; }
    void SetCancel(bool cancel) { cancelled = cancel; }

    /// Offers SelectionSetManager and ViewportShaders. InterfaceOf asks with the right type.
    BaseInterface* GetInterface(Interface_ID id);

    /// Copies of the nodes with objects and modifiers of their own, moved by the offset; with the hierarchy,
    /// their children too. Copies stand under the parent of what they were made from.
    std::vector<Node*> CloneNodes(const std::vector<Node*>& nodes, bool withHierarchy, const Point3& offset);

    // The scene's environment, which doesn't change with the time.
    Color AmbientColor() const;
    Color BackgroundColor() const;
    Color LightTint() const;
    float LightLevel() const;
    int AtmosphericEffectCount() const;
    /// May be null.
    const AtmosphericEffect* AtmosphericEffectAt(int i) const;

    // For the program that runs the host, and for tests.

    /// Closes the open scene and takes another one; null opens an empty scene.
    void OpenScene(std::unique_ptr<Scene> newScene);
    Scene& OpenedScene() const { return *scene; }
    void SetFolder(int id, std::string folder) { folders[id] = std::move(folder); }
    void ShowViewportShaders(bool show) { offersViewportShaders = show; }
    /// Hears of each step of a progress bar; may ask to stop.
    void WatchProgress(std::function<void(const Progress&)> watcher) { progressWatcher = std::move(watcher); }

private:
    friend HOST_API Interface* GetCOREInterface();
    Interface();
    ~Interface();

    std::unique_ptr<Scene> scene;
    std::map<int, std::string> folders;
    Progress progress;
    std::function<void(const Progress&)> progressWatcher;
    bool cancelled = false;
    bool offersViewportShaders = true;
    SelectionSetManager selectionSets;
    ViewportShaders viewportShaders;
};

HOST_API Interface* GetCOREInterface();

// Time and units of the open scene.
HOST_API int GetTicksPerFrame();
HOST_API int GetFrameRate();
HOST_API MasterUnit GetMasterUnitInfo();

/// Remembers what changes in the scene, so that it can be taken back: flags and weights of modifiers and new
/// nodes.
class HOST_API Hold
{
public:
    void SuperBegin();
    /// Everything that changed since the last SuperBegin is as before.
    void SuperCancel();

    /// For the host's own operations: how to take back what they are about to do. Nothing is kept outside of
    /// a hold.
    void Put(std::function<void()> restore);

private:
    std::vector<std::vector<std::function<void()>>> held;
};

HOST_API extern Hold theHold;

/// Decides which nodes the user may pick.
class HOST_API PickNodeCallback
{
public:
    virtual ~PickNodeCallback();
    virtual bool Filter(Node* node);
};

/// What the mouse does in the viewports while a plug-in waits for a pick.
class HOST_API PickModeCallback
{
public:
    virtual ~PickModeCallback();
    /// Null: every node may be picked.
    virtual PickNodeCallback* GetFilter();
    /// Whether a right click ends the mode.
    virtual int RightClick(Interface* host, void* viewport);
};
