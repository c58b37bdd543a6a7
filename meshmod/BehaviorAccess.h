#pragma once

#include "behavior/QXBehavior.h"
#include "behavior/parameters/QXParameterIn.h"
#include "behavior/parameters/QXParameterLocal.h"
#include "behavior/parameters/QXParameterOut.h"
#include "geometry/mesh/MeshTypes.h"

#include <cstring>
#include <optional>

class JxString;
class QXMesh;
class RQX3dEntity;

// How the run functions of the building blocks get at what they work on. Values come from parameters that
// files may have linked or typed in any way, so that they are read by their present size.

/// Empty when the parameter is missing or holds less.
template <class T>
std::optional<T> ReadValue(QXParameter* parameter)
{
    const void* value = parameter != nullptr ? parameter->ReadValueAddress(true) : nullptr;
    if (value == nullptr || parameter->GetDataSize() < static_cast<int>(sizeof(T)))
        return std::nullopt;
    T result;
    std::memcpy(&result, value, sizeof(T));
    return result;
}

template <class T>
std::optional<T> ReadInput(const QXBehavior& behavior, int index)
{
    const QXParameterIn* input = behavior.FetchInputParam(index);
    return ReadValue<T>(input != nullptr ? input->FindValueSource() : nullptr);
}
template <class T>
T ReadInput(const QXBehavior& behavior, int index, T fallback)
{
    return ReadInput<T>(behavior, index).value_or(fallback);
}
bool ReadInputFlag(const QXBehavior& behavior, int index, bool fallback);
JxString ReadInputText(const QXBehavior& behavior, int index);
QXMesh* ReadInputMesh(const QXBehavior& behavior, int index);
RQX3dEntity* ReadInputEntity(const QXBehavior& behavior, int index);

template <class T>
T ReadLocal(const QXBehavior& behavior, int index, T fallback)
{
    return ReadValue<T>(behavior.FetchLocalParam(index)).value_or(fallback);
}
QXMesh* ReadLocalMesh(const QXBehavior& behavior, int index);

/// Only into a parameter that holds exactly such a value.
template <class T>
void WriteValue(QXParameter* parameter, const T& value)
{
    if (parameter != nullptr && parameter->GetDataSize() == static_cast<int>(sizeof(T)))
        parameter->StoreValue(&value);
}

/// Into a parameter that names an object; null for none.
void WriteObject(QXParameter* parameter, const QXObject* object);

/// What the behaviour acts on; null when it is missing or of another class.
RQX3dEntity* FindTargetEntity(const QXBehavior& behavior);
QXMesh* FindTargetMesh(const QXBehavior& behavior);
/// The mesh that the target entity is drawn with.
QXMesh* FindActiveMesh(const QXBehavior& behavior);

/// Whether the entity shows a mesh that is shaped in place of its own, as by an explosion. Who chooses the
/// detail leaves it alone.
bool ShowsWorkingMesh(const RQX3dEntity& entity);

/// A mesh made of patches has its present vertices only when it is drawn. For whoever uses them earlier.
void EnsureVertices(QXMesh& mesh);

/// The vertices that are drawn, to be moved: of a mesh made of patches not its control points but what came
/// of them, until they are cut anew. DrawnPositionsDone follows the last change.
QXVertexArray<JxVec3> GetDrawnPositions(QXMesh& mesh);
void DrawnPositionsDone(QXMesh& mesh, bool rebuildNormals);

/// Ends the first input and starts the first output.
void SignalDone(QXBehavior& behavior);
