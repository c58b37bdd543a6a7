/*
 * Implements the host that plug-ins talk to: one Interface that owns the open scene and answers
 * from it, and beside it an undo stack. The free functions and the selection set manager hold no
 * data; they ask GetCOREInterface for the scene at each call, so they follow when OpenScene puts
 * another one in place. theHold is a global of its own whose entries point into the scene: cloning
 * adds entries and opening a scene drops them. Progress is one shared record that goes to a
 * watcher at start, update and end.
 */
#include "platform/host/HostInterface.h"

#include "platform/system/SystemWindow.h"

Hold theHold;

void Hold::SuperBegin()
{
    held.emplace_back();
}

// Undoes the innermost hold only; outer ones stay open. The steps run last to first, so that each
// finds the scene as its own change left it. Without an open hold nothing happens.
void Hold::SuperCancel()
{
    if (held.empty())
        return;
    // The list leaves the stack before a step runs: a step that calls Put then adds to the outer
    // hold, if there is one, and can't alter the list being walked.
    auto restores = std::move(held.back());
    held.pop_back();
    for (auto restore = restores.rbegin(); restore != restores.rend(); ++restore)
        (*restore)();
}

void Hold::Put(std::function<void()> restore)
{
    if (!held.empty())
        held.back().push_back(std::move(restore));
}

Interface* GetCOREInterface()
{
    static Interface host;
    return &host;
}

Interface::Interface() : scene(std::make_unique<Scene>())
{}

Interface::~Interface() = default;

// The old scene is destroyed, so references from OpenedScene end here. Undo steps capture that
// scene by reference; they are dropped first and don't run. A request to stop doesn't carry over,
// while folders, progress and its watcher stay.
void Interface::OpenScene(std::unique_ptr<Scene> newScene)
{
    theHold = Hold(); // what it remembers is about the old scene
    scene = newScene ? std::move(newScene) : std::make_unique<Scene>();
    cancelled = false;
}

void* Interface::MainWindow() const
{
    static SystemWindow window{.width = 1280, .height = 960};
    return &window;
}

std::string Interface::Folder(int id) const
{
    auto found = folders.find(id);
    return found != folders.end() ? found->second : std::string();
}

Node* Interface::RootNode() const
{
    return scene->Root();
}

Interval Interface::AnimationRange() const
{
    return scene->animationRange;
}

// Only one bar runs at a time: a second start returns false and calls nobody. The record is filled
// before the callback, which can therefore already read it; the callback's result is ignored. With
// show false the bar runs under an empty title until an update brings one.
bool Interface::ProgressStart(const std::string& title, bool show, ProgressCallback callback, void* argument)
{
    if (progress.running)
        return false;
    progress = {true, show ? title : std::string(), 0, false};
    if (callback)
        callback(argument);
    if (progressWatcher)
        progressWatcher(progress);
    return true;
}

void Interface::ProgressUpdate(int percent, bool showPercent, const std::string& title)
{
    if (!progress.running)
        return;
    progress.percent = percent;
    progress.showsPercent = showPercent;
    if (!title.empty())
        progress.title = title;
    if (progressWatcher)
        progressWatcher(progress);
}

void Interface::ProgressEnd()
{
    if (!progress.running)
        return;
    // Title and percent keep their last values, so the watcher tells the end from an update by
    // this flag alone.
    progress.running = false;
    if (progressWatcher)
        progressWatcher(progress);
}

// The results are members of the host, so callers must not delete them. Null stands for an unknown
// id and for viewport shaders that are switched off at the time of the call.
BaseInterface* Interface::GetInterface(Interface_ID id)
{
    if (id == SelectionSetManager::Id)
        return &selectionSets;
    if (id == ViewportShaders::Id && offersViewportShaders)
        return &viewportShaders;
    return nullptr;
}

// Gives the copy an object of its own but lets it share material, transform controller and target
// with the source.
static Node* CloneNode(Scene& scene, const Node& source, Node* parent, bool withHierarchy)
{
    Node* clone = scene.AddNode(source.name + "_Copy", nullptr, parent);
    // The node has to exist before its object, because Clone is handed both nodes.
    if (source.object)
        clone->object = scene.Keep(source.object->Clone(&source, clone));
    clone->material = source.material;
    clone->transform = source.transform;
    clone->target = source.target;
    clone->hidden = source.hidden;
    clone->groupHead = source.groupHead;
    clone->showsVertexColors = source.showsVertexColors;
    clone->offsetPosition = source.offsetPosition;
    clone->offsetRotation = source.offsetRotation;
    clone->offsetScale = source.offsetScale;
    clone->userProperties = source.userProperties;

    // Recorded before the children are copied, so that a cancel, which runs backwards, removes the
    // children first and this node last. The step still reads the node after RemoveNode, which
    // must therefore leave it alive.
    theHold.Put([&scene, clone] {
        scene.RemoveNode(clone);
        if (clone->object)
            clone->object->DropContent();
    });
    for (int i = 0; withHierarchy && i < source.ChildCount(); i++)
        CloneNode(scene, *source.Child(i), clone, true);
    return clone;
}

// Root nodes are skipped, so the result can be shorter than the input and its indices needn't
// match. A node listed twice gives two copies. Only the top copy gets the offset; copied children
// keep their sources' controllers.
std::vector<Node*> Interface::CloneNodes(const std::vector<Node*>& nodes, bool withHierarchy,
                                         const Point3& offset)
{
    std::vector<Node*> clones;
    for (const Node* node : nodes) {
        if (node->IsRoot())
            continue;
        Node* clone = CloneNode(*scene, *node, node->Parent(), withHierarchy);
        if (!(offset == Point3{})) {
            // Controllers are shared, so the copy moves along with its source.
            auto* moved = scene->Make<FunctionController>();
            // Holds the controller that the source has now; one given to the source later doesn't
            // reach the copy. The offset is added to the finished matrix, so the source's rotation
            // and scale don't bend it. Without a controller the parent's matrix is the start.
            moved->transform = [source = node->transform, offset](TimeValue t, const Matrix3& parent) {
                Matrix3 matrix = source ? source->TransformAt(t, parent) : parent;
                matrix.rows[3] += offset;
                return matrix;
            };
            clone->transform = moved;
        }
        clones.push_back(clone);
    }
    return clones;
}

Color Interface::AmbientColor() const
{
    return scene->environment.ambient;
}

Color Interface::BackgroundColor() const
{
    return scene->environment.background;
}

Color Interface::LightTint() const
{
    return scene->environment.lightTint;
}

float Interface::LightLevel() const
{
    return scene->environment.lightLevel;
}

int Interface::AtmosphericEffectCount() const
{
    return static_cast<int>(scene->environment.effects.size());
}

// The index isn't checked: it must be at least 0 and below AtmosphericEffectCount.
const AtmosphericEffect* Interface::AtmosphericEffectAt(int i) const
{
    return scene->environment.effects[static_cast<std::size_t>(i)].get();
}

// Both this index and the one in NodeAt go unchecked, so callers stay below SetCount and
// NodeCount. The reference points into the open scene and ends with it.
static const SelectionSet& SetAt(int set)
{
    return GetCOREInterface()->OpenedScene().selectionSets[static_cast<std::size_t>(set)];
}

int SelectionSetManager::SetCount() const
{
    return static_cast<int>(GetCOREInterface()->OpenedScene().selectionSets.size());
}

const std::string& SelectionSetManager::SetName(int set) const
{
    return SetAt(set).name;
}

int SelectionSetManager::NodeCount(int set) const
{
    return static_cast<int>(SetAt(set).nodes.size());
}

Node* SelectionSetManager::NodeAt(int set, int i) const
{
    return SetAt(set).nodes[static_cast<std::size_t>(i)];
}

// Whole-number division: a frame rate that doesn't divide TicksPerSecond loses the fraction, and
// the scene's rate must not be 0.
int GetTicksPerFrame()
{
    return TicksPerSecond / GetFrameRate();
}

int GetFrameRate()
{
    return GetCOREInterface()->OpenedScene().frameRate;
}

MasterUnit GetMasterUnitInfo()
{
    return GetCOREInterface()->OpenedScene().masterUnit;
}

PickNodeCallback::~PickNodeCallback() = default;

bool PickNodeCallback::Filter(Node*)
{
    return true;
}

PickModeCallback::~PickModeCallback() = default;

PickNodeCallback* PickModeCallback::GetFilter()
{
    return nullptr;
}

int PickModeCallback::RightClick(Interface*, void*)
{
    return 0;
}
