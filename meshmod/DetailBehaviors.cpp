/*
 * Runs small behaviours that change the shape weights, meshes and detail settings of an entity or
 * mesh. The entity actions go through one shared helper that finds the target and runs a lambda on
 * it. The get and set behaviours for detail options walk the same two tables, so a parameter's
 * index is its place in those tables. A callback turns a bit mask into marks on the inputs, and
 * the setters leave a value alone when its input is marked. The last behaviour keeps running and
 * picks a mesh by the distance to the viewpoint.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXRenderContext.h"
#include "behavior/QXBehaviorContext.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/containers/JxString.h"
#include "meshmod/BehaviorAccess.h"
#include "meshmod/LODManager.h"
#include "meshmod/MeshBehaviors.h"

#include <algorithm>

namespace {
using Results = QXBehaviorResult;

/// The output starts whether there is a target or not.
template <class Act>
int ActOnEntity(const QXBehaviorContext& context, Act act)
{
    SignalDone(*context.behavior);
    RQX3dEntity* entity = FindTargetEntity(*context.behavior);
    if (entity == nullptr)
        return Results::NoTarget;
    // Runs only with a target, so the lambdas take references and need no null check of their own.
    act(*entity, *context.behavior);
    return Results::Done;
}

// The cast relies on the GUID belonging to a LODManager. Callers check the result for null before
// they use it.
LODManager* FindLODManager(const QXBehaviorContext& context)
{
    return static_cast<LODManager*>(context.context->GetManagerByGuid(LODManager::Guid));
}

// A set InputMark means the input is switched off; QXModifyParametersCallback sets and clears it.
// A missing parameter counts as off too.
bool IsInputEnabled(const QXBehavior& behavior, int index)
{
    const QXParameterIn* input = behavior.FetchInputParam(index);
    return input != nullptr && !input->HasObjectFlags(QXParameterFlags::InputMark);
}

// The parameter receives a 32-bit 1 or 0, not a C++ bool.
void WriteOutputFlag(const QXBehavior& behavior, int index, bool on)
{
    WriteValue(behavior.FetchOutputParam(index), std::int32_t{on ? 1 : 0});
}

/// The options' flags in the order of the behaviours' parameters.
constexpr std::uint32_t FlagOrder[] = {LODOptions::MultipleMeshes, LODOptions::CharacterAnimation,
                                       LODOptions::PatchMesh, LODOptions::Alpha};

/// The fractions behind them, with what an input gives that can't be read.
struct Fraction
{
    // A pointer to member lets the getter and the setter loop over the fields instead of naming
    // each one.
    float LODOptions::*field;
    // Used only when writing options; the getter ignores it.
    float fallback;
};
// These six follow the four flags, so screenMag is parameter 4 and screenAlphaMin is parameter 9.
// Reordering either table moves the parameters of both behaviours.
constexpr Fraction FractionOrder[] = {
    {&LODOptions::screenMag, 0.4f},      {&LODOptions::screenMin, 0.01f},
    {&LODOptions::facesMag, 1.0f},       {&LODOptions::facesMin, 0.03f},
    {&LODOptions::screenAlphaMag, 0.1f}, {&LODOptions::screenAlphaMin, 0.05f}};
} // namespace

int RunSetShapeWeightByIndex(QXBehaviorContext& context)
{
    // Input 0 picks the shape by index and input 1 gives its weight; both fall back to zero.
    return ActOnEntity(context, [](RQX3dEntity& entity, const QXBehavior& behavior) {
        entity.SetShapeWeight(ReadInput(behavior, 0, 0), ReadInput(behavior, 1, 0.0f));
    });
}

int RunSetShapeWeightByName(QXBehaviorContext& context)
{
    return ActOnEntity(context, [](RQX3dEntity& entity, const QXBehavior& behavior) {
        entity.SetShapeWeightByName(ReadInputText(behavior, 0).CStr(), ReadInput(behavior, 1, 0.0f));
    });
}

int RunSelectMesh(QXBehaviorContext& context)
{
    // The flag falls back to true here, while RunLevelOfDetail passes false for the same argument.
    return ActOnEntity(context, [](RQX3dEntity& entity, const QXBehavior& behavior) {
        entity.SelectMesh(ReadInputMesh(behavior, 0), ReadInputFlag(behavior, 1, true));
    });
}

int RunRemoveMesh(QXBehaviorContext& context)
{
    return ActOnEntity(context, [](RQX3dEntity& entity, const QXBehavior& behavior) {
        entity.DetachMesh(ReadInputMesh(behavior, 0));
    });
}

int RunAddMesh(QXBehaviorContext& context)
{
    return ActOnEntity(context, [](RQX3dEntity& entity, const QXBehavior& behavior) {
        entity.AttachMesh(ReadInputMesh(behavior, 0));
    });
}

// Works on a mesh rather than an entity, so it can't use ActOnEntity. Unlike there, the output
// stays silent when there is no target.
int RunSetProgressiveMeshOptions(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    QXMesh* mesh = FindTargetMesh(behavior);
    if (mesh == nullptr)
        return Results::Done;
    SignalDone(behavior);
    if (ReadInputFlag(behavior, 0, true))
        mesh->BuildProgressiveMesh();
    else
        mesh->DestroyProgressiveMesh();
    // The geomorph settings are applied after either branch, so they are also set when the
    // progressive mesh has just been destroyed.
    mesh->SetGeomorph(ReadInputFlag(behavior, 1, false));
    mesh->SetGeomorphSteps(ReadInput(behavior, 2, 0));
    return Results::Done;
}

int RunGetLODAttribute(QXBehaviorContext& context)
{
    constexpr int Found = 0;
    constexpr int NotFound = 1;

    QXBehavior& behavior = *context.behavior;
    RQX3dEntity* entity = FindTargetEntity(behavior);
    const LODManager* manager = FindLODManager(context);
    if (entity == nullptr || manager == nullptr)
        return Results::Done;
    behavior.SignalInput(0, false);
    const LODOptions* options = manager->GetObjectOptions(entity);
    // Exactly one of the two outputs starts. The parameters are written only on Found, so on
    // NotFound they keep their earlier values.
    behavior.SignalOutput(options != nullptr ? Found : NotFound, true);
    if (options == nullptr)
        return Results::Done;
    // The counter runs on from the flags into the fractions, giving outputs 0 to 3 and then 4 to
    // 9.
    int output = 0;
    for (const std::uint32_t flag : FlagOrder)
        WriteOutputFlag(behavior, output++, (options->flags & flag) != 0);
    for (const Fraction& fraction : FractionOrder)
        WriteValue(behavior.FetchOutputParam(output++), options->*fraction.field);
    return Results::Done;
}

int RunSetLODAttribute(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    RQX3dEntity* entity = FindTargetEntity(behavior);
    const LODManager* manager = FindLODManager(context);
    if (entity == nullptr || manager == nullptr)
        return Results::Done;
    SignalDone(behavior);
    // Must come before the options are fetched, as an entity without the attribute may have none
    // to change.
    entity->SetAttribute(manager->GetAttributeType());
    LODOptions* options = manager->GetObjectOptions(entity);
    if (options == nullptr)
        return Results::Done;
    int input = 0;
    for (const std::uint32_t flag : FlagOrder) {
        if (IsInputEnabled(behavior, input))
            options->flags =
                ReadInputFlag(behavior, input, false) ? options->flags | flag : options->flags & ~flag;
        // Counts switched-off inputs as well; otherwise the later flags and fractions would read
        // the wrong parameters.
        ++input;
    }
    for (const Fraction& fraction : FractionOrder) {
        if (IsInputEnabled(behavior, input))
            options->*fraction.field = ReadInput(behavior, input, fraction.fallback);
        ++input;
    }
    return Results::Done;
}

int RunLODManagerOptions(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    // Comes before the manager is looked up, so the output starts even when there is none.
    SignalDone(behavior);
    LODManager* manager = FindLODManager(context);
    if (manager == nullptr)
        return Results::Done;
    if (IsInputEnabled(behavior, 0))
        manager->SetActive(ReadInputFlag(behavior, 0, true));
    if (IsInputEnabled(behavior, 1))
        manager->globalFactor = ReadInput(behavior, 1, 1.0f);
    if (IsInputEnabled(behavior, 2))
        manager->buildNormals = ReadInputFlag(behavior, 2, false);
    // The outputs are written after the inputs are applied and so report the new state. With all
    // three inputs switched off, the behaviour just reads the settings.
    WriteOutputFlag(behavior, 0, manager->IsActive());
    WriteValue(behavior.FetchOutputParam(1), manager->globalFactor);
    WriteOutputFlag(behavior, 2, manager->buildNormals);
    return Results::Done;
}

int QXModifyParametersCallback(QXBehaviorContext& context)
{
    const auto message = static_cast<QXBehaviorMessage>(context.message);
    if (message != QXBehaviorMessage::AfterCopy && message != QXBehaviorMessage::SettingsEdition)
        return 0;
    const QXBehavior& behavior = *context.behavior;
    // Bit i stands for input i: a mask of 5 switches on inputs 0 and 2 and switches off input 1.
    // Without a readable mask, all of the first 32 are on.
    const std::uint32_t enabled = ReadLocal(behavior, 0, ~0u);
    constexpr int Bits = 32;
    // Shifting a 32-bit value by 32 or more is undefined, so inputs from index 32 on keep the mark
    // they have.
    for (int i = 0; i < std::min(behavior.CountInputParams(), Bits); ++i) {
        if ((enabled >> i & 1) != 0)
            behavior.FetchInputParam(i)->RemoveObjectFlags(QXParameterFlags::InputMark);
        else
            behavior.FetchInputParam(i)->AddObjectFlags(QXParameterFlags::InputMark);
    }
    return 0;
}

/// Runs until it is switched off. The entity's meshes stand from the finest to the coarsest.
int RunLevelOfDetail(QXBehaviorContext& context)
{
    constexpr int On = 0;
    constexpr int Off = 1;

    QXBehavior& behavior = *context.behavior;
    // Off is tested first and wins when both inputs are signalled.
    if (behavior.IsInputSignalled(Off)) {
        behavior.SignalInput(Off, false);
        behavior.SignalOutput(Off, true);
        return Results::Done;
    }
    behavior.SignalInput(On, false);
    // RunAgain brings each later frame through here, so this output starts every frame, not just
    // on the first.
    behavior.SignalOutput(On, true);
    RQX3dEntity* entity = FindTargetEntity(behavior);
    if (entity == nullptr)
        return Results::NoTarget;
    const RQX3dEntity* viewpoint =
        context.renderContext != nullptr ? context.renderContext->Viewpoint() : nullptr;
    // An empty mesh list has to stop here, since the last index would otherwise be -1.
    if (viewpoint == nullptr || entity->MeshCount() == 0 || ShowsWorkingMesh(*entity))
        return Results::RunAgain;

    const float nearest = ReadInput(behavior, 0, 100.0f);
    const float farthest = ReadInput(behavior, 1, 1000.0f);
    JxVec3 way;
    // The location is taken relative to the viewpoint, so its length is the distance between the
    // two.
    entity->GetLocation(way, viewpoint);
    const float distance = JxLengthVec3(way);
    const float range = farthest - nearest;
    // With the default limits, a distance of 550 gives (550 - 100) / 900 = 0.5. Equal limits would
    // divide by zero, so they act as a plain switch at that distance.
    const float share = range != 0.0f ? (distance - nearest) / range : distance > nearest ? 1.0f : 0.0f;
    const int last = entity->MeshCount() - 1;
    // Five meshes and a share of 0.5 give index 2. The cast rounds down, so the coarsest mesh
    // appears only at a share of 1 or more; anything nearer than the near limit gives index 0.
    const int index = share > 0.0f ? static_cast<int>(static_cast<float>(last) * std::min(share, 1.0f)) : 0;
    entity->SelectMesh(entity->MeshAt(index), false);
    return Results::RunAgain;
}
