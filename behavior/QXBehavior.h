#pragma once

#include "Sources/objects/QXSceneObject.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxCompactArray.h"
#include "mathlib/containers/QXGuid.h"

#include <memory>

class QXBehaviorIO;
class QXBehaviorLink;
class QXBehaviorPrototype;
class QXParameterIn;
class QXParameterLocal;
class QXParameterOperation;
class QXParameterOut;
struct QXBehaviorContext;

using QXBehaviorCallback = int (*)(QXBehaviorContext& context);

/// Flag word of a behaviour.
struct QXBehaviorFlags
{
    enum : std::uint32_t
    {
        ActiveScript = 0x00000001, ///< behaviours in it may be woken by messages
        Script = 0x00000002,
        HasPriorityWord = 0x00000004, ///< in saved data only
        FunctionData = 0x00000008,    ///< set together with BuildingBlock
        GraphToProcess = 0x00000010,
        HasClassWord = 0x00000010, ///< the same bit in saved data
        WaitsForMessage = 0x00000040,
        RelinkAfterLoad = 0x00004000,
        BuildingBlock = 0x00008000,
        HasTarget = 0x00040000,
        RunTimeBits = 0x00300000,
        InFrameList = 0x00200000,
        Deactivated = 0x00400000,
        ResetRequested = 0x00800000,
        Activated = 0x10000000,
        FromPrototype = 0x20000000,
        NeverSaved = 0x80000000,
    };
};

enum class QXBehaviorType
{
    BuildingBlock = 0,
    Script = 1,
    Graph = 4,
};

/// Messages that the callback of a building block receives.
enum class QXBehaviorMessage
{
    PreSave = 1,
    Delete = 2,
    Attach = 3,
    Detach = 4,
    Pause = 5,
    Resume = 6,
    AfterCopy = 7,
    Reset = 9,
    PostSave = 10,
    Load = 11,
    ParametersEdition = 12,
    SettingsEdition = 13,
    ReadState = 14,
    NewScene = 15,
    ActivateScript = 16,
    DeactivateScript = 17,
};

/// What makes a behaviour a building block.
struct QXBehaviorFunction
{
    QXGuid prototype{};
    QXBehaviorCallback execute = nullptr;
    QXBehaviorCallback callback = nullptr;
    std::uint32_t callbackMask = 0;
    void* callbackArgument = nullptr;
    std::uint32_t blockVersion = 0;
};

/// What makes a behaviour a graph. The objects belong to the engine context.
struct QXBehaviorGraph
{
    JxCompactArray<QXParameterOperation*> operations;
    JxCompactArray<QXBehavior*> subBehaviors;
    JxCompactArray<QXBehaviorLink*> links;
    JxArray<QXBehaviorLink*> activeLinks;
    JxArray<QXBehaviorLink*> delayedLinks;
};

/// A unit of interactive logic on a behavioural object: a building block, a graph of others, or the graph at
/// the top, called a script. Inputs, outputs, links and parameters are objects of their own.
class QXBehavior : public QXSceneObject
{
public:
    explicit QXBehavior(QXEngineContext* context, const char* name = nullptr);
    ~QXBehavior() override;

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t saveFlags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t saveFlags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void AfterLoad() override;
    void BeforeDestroy() override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    // Structure

    std::uint32_t GetFlagWord() const { return flags; }
    void ModifyFlags(std::uint32_t add, std::uint32_t remove) { flags = (flags | add) & ~remove; }
    QXBehaviorType GetType() const;
    int SetType(QXBehaviorType type);
    QXBeObject* FindOwnerObject() const;
    void SetOwner(const QXBeObject* object);
    QXBehavior* GetParent() const;
    void SetParent(const QXBehavior* behavior);
    QXBehavior* GetOwnerScript() const;
    /// The end of the chain of parents; the behaviour itself when it has none or stands in a ring of them.
    QXBehavior* GetTopMost() const;
    QXClassId GetCompatibleClass() const { return compatibleClass; }
    int GetPriority() const { return priority; }
    void SetPriority(int value) { priority = value; }
    void UseGraph();
    void UseFunction();
    QXBehaviorGraph* GetGraph() const { return graph.get(); }
    QXBehaviorFunction* GetFunction() const { return function.get(); }
    QXResult InitFromPrototype(const QXBehaviorPrototype* prototype);
    QXResult InitFromPrototypeGuid();
    QXBehaviorPrototype* GetPrototype() const;
    QXGuid GetPrototypeGuid() const;
    void SetExecuteFunction(QXBehaviorCallback execute);
    std::uint32_t GetBlockVersion() const;
    void SortSubBehaviors();
    bool IsActiveInScene(const QXScene* scene) const;
    void Relink();

    // Inputs and outputs

    QXBehaviorIO* GetInput(int index) const;
    QXBehaviorIO* GetOutput(int index) const;
    void AppendInput(QXBehaviorIO* input);
    void AppendOutput(QXBehaviorIO* output);
    void ForgetIO(const QXBehaviorIO* io);
    void SignalInput(int index, bool active);
    void SignalOutput(int index, bool active);
    bool IsInputSignalled(int index) const;

    // Parameters

    int CountInputParams() const { return inputParams.Count(); }
    QXParameterIn* FetchInputParam(int index) const;
    QXResult ReadInputParam(int index, void* out) const;
    QXObject* ReadInputParamObject(int index) const;
    void* ReadInputParamAddress(int index) const;
    int CountOutputParams() const { return outputParams.Count(); }
    QXParameterOut* FetchOutputParam(int index) const;
    QXResult WriteOutputParam(int index, const void* data, int size = 0);
    int CountLocalParams() const { return localParams.Count(); }
    QXParameterLocal* FetchLocalParam(int index) const;
    QXResult WriteLocalParam(int index, const void* data, int size = 0);
    QXResult ReadLocalParam(int index, void* out) const;
    void WriteLocalParamObject(int index, const QXObject* object);
    QXObject* ReadLocalParamObject(int index) const;
    void* ReadLocalParamAddress(int index) const;
    void* WriteLocalParamAddress(int index);
    void AppendInputParameter(QXParameterIn* parameter);
    void AppendOutputParameter(QXParameterOut* parameter);
    void AppendLocalParameter(QXParameterLocal* parameter);
    QXParameterIn* CreateInputParameter(const char* name, int typeIndex);
    QXParameterIn* CreateInputParameterByGuid(const char* name, const QXGuid& type);
    QXParameterIn* RemoveInputParameter(int index);
    /// Takes a parameter out of whatever list holds it.
    void ForgetParameter(const QXObject* parameter);
    QXParameterIn* GetTargetParameter() const;
    void SetTargetParameter(const QXParameterIn* parameter);
    /// The object that the behaviour acts on: its target's value or its owner.
    QXObject* ResolveTarget() const;

    // Callbacks and reports

    int InvokeCallback(QXBehaviorMessage message);
    /// A graph passes the message on; with a GUID only blocks of that prototype hear it.
    int SendCallback(QXBehaviorMessage message, const QXGuid* prototype = nullptr);
    void ReportCallbackError(const char* text, QXBehaviorMessage message, bool withOwner, bool withScript);
    void ReportError(const char* text, const char* detail, bool withOwner, bool withScript);

    QXChunk* GetExtraChunk() const { return extraChunk.get(); }

private:
    void SaveToFile(QXChunk& chunk, const QXSceneFile& file) const;
    void SaveNestedStates(QXChunk& chunk, std::uint32_t saveFlags) const;
    void LoadFromFile(QXChunk& chunk);
    void LoadOldLayout(QXChunk& chunk);
    void LoadOldestLayout(QXChunk& chunk);
    template <class Find>
    void LoadLists(QXChunk& chunk, Find find);
    void LoadNestedStates(QXChunk& chunk);
    void TakePrototype(const QXGuid& prototype, std::uint32_t blockVersion);
    void RelinkGraph();
    void DropRings();
    /// Whether the other is this behaviour or one that stands in it. What was seen isn't searched again.
    bool HasPart(const QXBehavior* other, JxBitSet& seen) const;
    template <class Visit>
    bool VisitUpward(Visit visit) const;
    /// Whether the other is this behaviour or one that it stands in.
    bool IsPartOf(const QXBehavior* other) const;

    QXObjectId owner = 0;
    QXObjectId parent = 0;
    JxCompactArray<QXBehaviorIO*> inputs;
    JxCompactArray<QXBehaviorIO*> outputs;
    JxCompactArray<QXParameterIn*> inputParams;
    JxCompactArray<QXParameterOut*> outputParams;
    JxCompactArray<QXParameterLocal*> localParams;
    QXClassId compatibleClass = QXClassIds::BeObject;
    int priority = 0;
    std::uint32_t flags = 0xC008;
    std::unique_ptr<QXChunk> extraChunk; ///< kept for an authoring interface
    std::unique_ptr<QXBehaviorGraph> graph;
    std::unique_ptr<QXBehaviorFunction> function;
    QXObjectId target = 0;
};
