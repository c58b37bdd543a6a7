/*
 * Implements a node in a tree of behaviours, which holds either function data or a graph of
 * sub-behaviours. UseGraph and UseFunction switch between the two and drop the other, so many
 * methods first ask which pointer is set. Parent, owner and target are kept as object ids and
 * looked up through the context. A message enters at SendCallback, runs down through the graphs
 * and ends in InvokeCallback, which fills the context's shared record and calls the callback that
 * InitFromPrototype took from the prototype.
 */
#include "behavior/QXBehavior.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXBeObject.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/plugins/QXDeclarations.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/QXBehaviorIO.h"
#include "behavior/QXBehaviorPrototype.h"
#include "behavior/QXChain.h"
#include "behavior/parameters/QXParameterIn.h"
#include "behavior/parameters/QXParameterLocal.h"
#include "behavior/parameters/QXParameterOut.h"
#include "behavior/scenes/QXScene.h"

#include <iterator>

namespace {
// What a message is called in error reports and which bit a callback mask needs to receive it. A
// mask of 0 matches no callback, so InvokeCallback never delivers such a message.
struct MessageRow
{
    const char* name; // in reports
    std::uint32_t mask;
};

/// By message number. Messages without a name of their own are reported as "Execution".
constexpr MessageRow Messages[] = {
    {"Execution", 0},
    {"Pre Save", 0x1},
    {"Execution", 0x2},
    {"Attach", 0x4},
    {"Detach", 0x8},
    {"Pause", 0x10},
    {"Resume", 0x20},
    {"Execution", 0x40},
    {"Execution", 0},
    {"Reset", 0x1000},
    {"Post Save", 0x100},
    {"Load", 0x200},
    {"Parameters Edition", 0x400},
    {"Settings Edition", 0x800},
    {"Read State", 0x1000},
    {"New Scene", 0x2000},
    {"Activate Script", 0x4000},
    {"Deactivate Script", 0x8000},
    {"Execution", 0x10000},
    {"Execution", 0x20000},
};

const MessageRow& RowOf(QXBehaviorMessage message)
{
    // A number outside the table falls back to row 0, and a negative one becomes huge by the cast
    // and does the same. That row's mask is 0, so unknown messages reach no callback.
    const auto index = static_cast<std::size_t>(message);
    return Messages[index < std::size(Messages) ? index : 0];
}

// Gives null for an index outside the list, which spares the getters below a range check of their
// own.
template <class T>
T* At(const JxCompactArray<T*>& list, int index)
{
    return index >= 0 && index < list.Count() ? list[index] : nullptr;
}

template <class T>
void Append(JxCompactArray<T*>& list, T* item)
{
    list.InsertAt(list.Count(), item);
}

const char* NameOr(const QXObject* object, const char* fallback)
{
    return object->GetName() != nullptr ? object->GetName() : fallback;
}
} // namespace

// A new behaviour starts with function data and no graph, so InitFromPrototype works on it right
// away.
QXBehavior::QXBehavior(QXEngineContext* context, const char* name)
    : QXSceneObject(context, name), function(std::make_unique<QXBehaviorFunction>())
{}

QXBehavior::~QXBehavior() = default;

QXClassId QXBehavior::ClassId() const
{
    return QXClassIds::Behavior;
}

// The building block bit wins when the script bit is set as well.
QXBehaviorType QXBehavior::GetType() const
{
    if ((flags & QXBehaviorFlags::BuildingBlock) != 0)
        return QXBehaviorType::BuildingBlock;
    return (flags & QXBehaviorFlags::Script) != 0 ? QXBehaviorType::Script : QXBehaviorType::Graph;
}

int QXBehavior::SetType(QXBehaviorType type)
{
    if (type == QXBehaviorType::Script)
        flags |= QXBehaviorFlags::Script;
    return static_cast<int>(type) - 1;
}

QXBeObject* QXBehavior::FindOwnerObject() const
{
    QXObject* object = GetContext() != nullptr ? GetContext()->GetObject(owner) : nullptr;
    return QXCastObject<QXBeObject>(object, QXClassIds::BeObject);
}

// Null clears the owner, whereas SetParent ignores null and keeps the old parent.
void QXBehavior::SetOwner(const QXBeObject* object)
{
    owner = object != nullptr ? object->GetId() : 0;
}

QXBehavior* QXBehavior::GetParent() const
{
    return GetContext() != nullptr ? QXCastToBehavior(GetContext()->GetObject(parent)) : nullptr;
}

void QXBehavior::SetParent(const QXBehavior* behavior)
{
    if (behavior != nullptr)
        parent = behavior->GetId();
}

/// Visits this behaviour and all above it; false when damaged data tie them into a ring.
template <class Visit>
bool QXBehavior::VisitUpward(Visit visit) const
{
    return QXFollowChain(
        const_cast<QXBehavior*>(this), [](const QXBehavior* behavior) { return behavior->GetParent(); },
        visit);
}

// The last one visited is the top. In a ring there is no top, so the behaviour itself is returned
// instead of whichever came last.
QXBehavior* QXBehavior::GetTopMost() const
{
    auto* self = const_cast<QXBehavior*>(this);
    QXBehavior* top = self;
    return VisitUpward([&top](QXBehavior* behavior) { top = behavior; }) ? top : self;
}

// A behaviour counts as part of itself. The result of the walk is ignored, so a match found before
// a ring is noticed still holds.
bool QXBehavior::IsPartOf(const QXBehavior* other) const
{
    bool found = false;
    VisitUpward([&](const QXBehavior* behavior) { found = found || behavior == other; });
    return found;
}

// Null when the top-most behaviour is not marked as a script, even if one further down is.
QXBehavior* QXBehavior::GetOwnerScript() const
{
    QXBehavior* top = GetTopMost();
    return (top->flags & QXBehaviorFlags::Script) != 0 ? top : nullptr;
}

void QXBehavior::UseGraph()
{
    if (graph == nullptr)
        graph = std::make_unique<QXBehaviorGraph>();
    // The callback and the prototype's guid go with the function data, so GetPrototype gives null
    // from here on.
    function.reset();
    flags &= ~(QXBehaviorFlags::BuildingBlock | QXBehaviorFlags::FunctionData);
}

// Existing function data are kept, so a callback or execute function set before the call survives
// it. The graph is dropped.
void QXBehavior::UseFunction()
{
    if (function == nullptr)
        function = std::make_unique<QXBehaviorFunction>();
    graph.reset();
    flags |= QXBehaviorFlags::BuildingBlock | QXBehaviorFlags::FunctionData;
}

// Needs function data, so it fails on a behaviour that was switched to a graph. The prototype must
// not be null; InitFromPrototypeGuid checks that before it calls.
QXResult QXBehavior::InitFromPrototype(const QXBehaviorPrototype* prototype)
{
    if (function == nullptr)
        return QXResults::InvalidObject;
    function->callback = prototype->GetCallback();
    function->callbackMask = prototype->GetCallbackMask();
    function->callbackArgument = prototype->GetCallbackArgument();
    flags |= prototype->GetBehaviorFlagBits() | QXBehaviorFlags::BuildingBlock;
    // Without the bit only this behaviour loses the flag; with it, this one and everything above
    // it are marked, since the walk starts here.
    if ((prototype->GetBehaviorFlagBits() & QXBehaviorFlags::FromPrototype) == 0)
        flags &= ~QXBehaviorFlags::FromPrototype;
    else
        VisitUpward([](QXBehavior* behavior) { behavior->flags |= QXBehaviorFlags::FromPrototype; });
    if (prototype->GetExecuteFunction() != nullptr) {
        // The function data exist at this point, so UseFunction keeps what was just stored and
        // only drops a graph and sets the flags.
        SetExecuteFunction(prototype->GetExecuteFunction());
        UseFunction();
    }
    return QXResults::Ok;
}

QXResult QXBehavior::InitFromPrototypeGuid()
{
    const QXBehaviorPrototype* prototype = GetPrototype();
    return prototype != nullptr ? InitFromPrototype(prototype) : +QXResults::InvalidParameter;
}

QXBehaviorPrototype* QXBehavior::GetPrototype() const
{
    return function != nullptr ? QXGetPrototype(function->prototype) : nullptr;
}

QXGuid QXBehavior::GetPrototypeGuid() const
{
    return function != nullptr ? function->prototype : QXGuid{};
}

void QXBehavior::SetExecuteFunction(QXBehaviorCallback execute)
{
    if (function != nullptr)
        function->execute = execute;
}

std::uint32_t QXBehavior::GetBlockVersion() const
{
    return function != nullptr ? function->blockVersion : 0;
}

// Puts higher priorities first by swapping neighbours until a pass changes nothing. Equal
// priorities keep their order: 1, 5, 5 becomes 5, 1, 5 and then 5, 5, 1. Were equal ones swapped
// too, the loop would never end. A null entry is not moved, and nothing moves past it.
void QXBehavior::SortSubBehaviors()
{
    if (graph == nullptr)
        return;
    JxCompactArray<QXBehavior*>& list = graph->subBehaviors;
    for (bool swapped = true; swapped;) {
        swapped = false;
        for (int i = 0; i + 1 < list.Count(); ++i) {
            if (list[i] == nullptr || list[i + 1] == nullptr || list[i]->priority >= list[i + 1]->priority)
                continue;
            std::swap(list[i], list[i + 1]);
            swapped = true;
        }
    }
}

bool QXBehavior::IsActiveInScene(const QXScene* scene) const
{
    const QXBeObject* object = FindOwnerObject();
    if (object == nullptr)
        return false;
    // Behaviours of a level count as active whatever scene is asked about.
    if (QXObjectDerivesFrom(object, QXClassIds::Level))
        return true;
    // The scene is asked about the top-most behaviour, so a nested one follows the state of the
    // tree it belongs to.
    return object->BelongsToScene(scene) && scene->IsEntryActive(GetTopMost());
}

QXBehaviorIO* QXBehavior::GetInput(int index) const
{
    return At(inputs, index);
}

QXBehaviorIO* QXBehavior::GetOutput(int index) const
{
    return At(outputs, index);
}

// The input must not be null, unlike the parameters below, where null is ignored. List and back
// link are set together.
void QXBehavior::AppendInput(QXBehaviorIO* input)
{
    Append(inputs, input);
    input->SetBehavior(this);
}

void QXBehavior::AppendOutput(QXBehaviorIO* output)
{
    Append(outputs, output);
    output->SetBehavior(this);
}

// Tries both lists, so the caller need not know which one holds it. The object itself is not
// deleted.
void QXBehavior::ForgetIO(const QXBehaviorIO* io)
{
    inputs.Remove(const_cast<QXBehaviorIO*>(io));
    outputs.Remove(const_cast<QXBehaviorIO*>(io));
}

void QXBehavior::SignalInput(int index, bool active)
{
    QXBehaviorIO* input = GetInput(index);
    if (input == nullptr)
        return;
    input->SetActive(active);
    // A graph is marked for processing even when the input is switched off. A wrong index returns
    // earlier and leaves the flag alone.
    if (graph != nullptr)
        flags |= QXBehaviorFlags::GraphToProcess;
}

void QXBehavior::SignalOutput(int index, bool active)
{
    if (QXBehaviorIO* output = GetOutput(index))
        output->SetActive(active);
}

bool QXBehavior::IsInputSignalled(int index) const
{
    const QXBehaviorIO* input = GetInput(index);
    return input != nullptr && input->IsActive();
}

QXParameterIn* QXBehavior::FetchInputParam(int index) const
{
    return At(inputParams, index);
}

QXResult QXBehavior::ReadInputParam(int index, void* out) const
{
    const QXParameterIn* parameter = FetchInputParam(index);
    return parameter != nullptr ? parameter->ReadValue(out) : +QXResults::InvalidParameter;
}

QXObject* QXBehavior::ReadInputParamObject(int index) const
{
    const QXParameterIn* parameter = FetchInputParam(index);
    // The object is read from the parameter that supplies the value, not from the input itself.
    QXParameter* source = parameter != nullptr ? parameter->FindValueSource() : nullptr;
    return source != nullptr ? source->ReadObjectValue(true) : nullptr;
}

void* QXBehavior::ReadInputParamAddress(int index) const
{
    const QXParameterIn* parameter = FetchInputParam(index);
    return parameter != nullptr ? parameter->ReadValueAddress() : nullptr;
}

QXParameterOut* QXBehavior::FetchOutputParam(int index) const
{
    return At(outputParams, index);
}

QXResult QXBehavior::WriteOutputParam(int index, const void* data, int size)
{
    QXParameterOut* parameter = FetchOutputParam(index);
    return parameter != nullptr ? parameter->StoreValue(data, size) : +QXResults::InvalidParameter;
}

QXParameterLocal* QXBehavior::FetchLocalParam(int index) const
{
    return At(localParams, index);
}

QXResult QXBehavior::WriteLocalParam(int index, const void* data, int size)
{
    QXParameterLocal* parameter = FetchLocalParam(index);
    return parameter != nullptr ? parameter->StoreValue(data, size) : +QXResults::InvalidParameter;
}

QXResult QXBehavior::ReadLocalParam(int index, void* out) const
{
    QXParameterLocal* parameter = FetchLocalParam(index);
    return parameter != nullptr ? parameter->CopyValueOut(out, true) : +QXResults::InvalidParameter;
}

// Objects are stored as ids, with 0 for none, so the parameter holds no pointer.
void QXBehavior::WriteLocalParamObject(int index, const QXObject* object)
{
    const QXObjectId id = object != nullptr ? object->GetId() : 0;
    WriteLocalParam(index, &id);
}

QXObject* QXBehavior::ReadLocalParamObject(int index) const
{
    QXParameterLocal* parameter = FetchLocalParam(index);
    return parameter != nullptr ? parameter->ReadObjectValue(true) : nullptr;
}

void* QXBehavior::ReadLocalParamAddress(int index) const
{
    QXParameterLocal* parameter = FetchLocalParam(index);
    return parameter != nullptr ? parameter->ReadValueAddress(true) : nullptr;
}

void* QXBehavior::WriteLocalParamAddress(int index)
{
    QXParameterLocal* parameter = FetchLocalParam(index);
    return parameter != nullptr ? parameter->WriteValueAddress() : nullptr;
}

void QXBehavior::AppendInputParameter(QXParameterIn* parameter)
{
    if (parameter == nullptr)
        return;
    Append(inputParams, parameter);
    parameter->SetOwner(this);
}

void QXBehavior::AppendOutputParameter(QXParameterOut* parameter)
{
    if (parameter == nullptr)
        return;
    Append(outputParams, parameter);
    parameter->AssignOwner(this);
}

void QXBehavior::AppendLocalParameter(QXParameterLocal* parameter)
{
    if (parameter == nullptr)
        return;
    Append(localParams, parameter);
    parameter->AssignOwner(this);
}

// Needs a context. If that gives no parameter, nothing is appended and the caller receives null.
QXParameterIn* QXBehavior::CreateInputParameter(const char* name, int typeIndex)
{
    auto* parameter =
        static_cast<QXParameterIn*>(GetContext()->CreateParameterIn(name, typeIndex, IsDynamic()));
    AppendInputParameter(parameter);
    return parameter;
}

QXParameterIn* QXBehavior::CreateInputParameterByGuid(const char* name, const QXGuid& type)
{
    return CreateInputParameter(name, GetContext()->GetParameterManager()->GetTypeIndex(type));
}

// Takes the parameter out of the list without deleting it and hands it to the caller; a wrong
// index gives null.
QXParameterIn* QXBehavior::RemoveInputParameter(int index)
{
    QXParameterIn* parameter = FetchInputParam(index);
    if (parameter != nullptr)
        inputParams.RemoveAt(index);
    return parameter;
}

void QXBehavior::ForgetParameter(const QXObject* parameter)
{
    const auto forget = [parameter](auto& list) {
        // Goes backwards, so removing an entry does not shift one that is still to be checked.
        // Every occurrence is removed.
        for (int i = list.Count() - 1; i >= 0; --i) {
            if (list[i] == parameter)
                list.RemoveAt(i);
        }
    };
    forget(inputParams);
    forget(outputParams);
    forget(localParams);
    // The target is an id apart from the lists and has to be cleared as well.
    if (parameter != nullptr && target == parameter->GetId())
        target = 0;
}

QXParameterIn* QXBehavior::GetTargetParameter() const
{
    QXObject* object = GetContext() != nullptr ? GetContext()->GetObject(target) : nullptr;
    return QXCastObject<QXParameterIn>(object, QXClassIds::ParameterIn);
}

void QXBehavior::SetTargetParameter(const QXParameterIn* parameter)
{
    target = parameter != nullptr ? parameter->GetId() : 0;
}

// Without a target parameter the owner is the target. With one, its value decides, and there is no
// falling back to the owner: a missing object or one of the wrong class gives null.
QXObject* QXBehavior::ResolveTarget() const
{
    const QXParameterIn* parameter = GetTargetParameter();
    if (parameter == nullptr)
        return FindOwnerObject();
    QXParameter* source = parameter->FindValueSource();
    QXObject* object = source != nullptr ? source->ReadObjectValue(true) : nullptr;
    // The class comes from the target parameter's own type, not from the source that supplies the
    // value.
    const QXClassId wanted =
        GetContext()->GetParameterManager()->GetTypeClassIdByGuid(parameter->GetTypeGuid());
    return QXObjectDerivesFrom(object, wanted) ? object : nullptr;
}

// Gives 0 both when the callback does not want the message and when it throws. SendCallback takes
// that for an answer, as only negative results count as none.
int QXBehavior::InvokeCallback(QXBehaviorMessage message)
{
    if (function == nullptr || function->callback == nullptr ||
        (RowOf(message).mask & function->callbackMask) == 0)
        return 0;
    const QXObjectHold hold(GetContext());
    // The callback may cause another one; each finds its own record again afterwards.
    QXBehaviorContext& record = GetContext()->GetBehaviorContext();
    // The context has a single record for all behaviours, so a nested call would overwrite the
    // outer one's fields. The copy is put back at the end, and as exceptions are caught, it is put
    // back after a failure too.
    const QXBehaviorContext outer = record;
    record.behavior = this;
    record.currentScene = GetContext()->GetCurrentScene();
    record.message = static_cast<int>(message);
    record.callbackArgument = function->callbackArgument;
    int result = 0;
    try {
        result = function->callback(record);
    } catch (...) {
        ReportCallbackError("Error", message, true, true);
    }
    record = outer;
    return result;
}

// Sends the message to all blocks below a graph, or to this one if it is a block. A prototype
// restricts it to blocks made from that one; null means any. For a graph the last answer that is
// not negative wins: 3, -1, 0 gives 0, and -1 means that nobody answered.
int QXBehavior::SendCallback(QXBehaviorMessage message, const QXGuid* prototype)
{
    if (graph != nullptr) {
        const QXObjectHold hold(GetContext());
        int result = -1;
        QXForEachLiving(graph->subBehaviors, [&](QXBehavior* behavior) {
            const int answer = behavior->SendCallback(message, prototype);
            if (answer >= 0)
                result = answer;
        });
        return result;
    }
    const bool isMeant = function != nullptr && (prototype == nullptr || function->prototype == *prototype);
    return isMeant ? InvokeCallback(message) : -1;
}

void QXBehavior::ReportCallbackError(const char* text, QXBehaviorMessage message, bool withOwner,
                                     bool withScript)
{
    ReportError(text, RowOf(message).name, withOwner, withScript);
}

// Builds up to three lines, such as "Opener=>Error(Attach)", "Script:Main" and "Owner:Door". The
// labels are left out before the fallback texts for missing names. A context is needed to print
// the report.
void QXBehavior::ReportError(const char* text, const char* detail, bool withOwner, bool withScript)
{
    JxString report = NameOr(this, "Unnamed Behavior");
    report.AppendText("=>");
    report.AppendText(text);
    if (detail != nullptr) {
        report.AppendText("(");
        report.AppendText(detail);
        report.AppendText(")");
    }
    // This also decides whose owner is reported: the top-most behaviour's with the script line,
    // otherwise this one's.
    const QXBehavior* script = withScript ? GetTopMost() : this;
    if (withScript) {
        report.AppendText("\n");
        if (script->GetName() != nullptr)
            report.AppendText("Script:");
        report.AppendText(NameOr(script, "Unnamed Script"));
    }
    if (withOwner) {
        report.AppendText("\n");
        const QXBeObject* object = script->FindOwnerObject();
        if (object == nullptr) {
            report.AppendText("Not applied to any object");
        } else {
            if (object->GetName() != nullptr)
                report.AppendText("Owner:");
            report.AppendText(NameOr(object, "Unnamed Owner"));
        }
    }
    GetContext()->OutputToConsole(report.CStr(), true);
}
