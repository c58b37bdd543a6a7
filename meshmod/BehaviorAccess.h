#pragma once

#include "behavior/QXBehavior.h"
#include "behavior/QXParameterIn.h"
#include "behavior/QXParameterLocal.h"
#include "behavior/QXParameterOut.h"

#include <cstring>

class JxString;
class QXMesh;
class RQX3dEntity;

// How the run functions of the building blocks get at what they work on. Values come from parameters that
// files may have linked or typed in any way, so that they are read by their present size.

/// The value, or the fallback when the parameter is missing or holds less.
template <class T>
T ReadValueOr(QXParameter* parameter, T fallback)
{
    const void* value = parameter != nullptr ? parameter->ReadValueAddress(true) : nullptr;
    if (value != nullptr && parameter->GetDataSize() >= static_cast<int>(sizeof(T)))
        std::memcpy(&fallback, value, sizeof(T));
    return fallback;
}

template <class T>
T ReadInput(const QXBehavior& behavior, int index, T fallback)
{
    const QXParameterIn* input = behavior.FetchInputParam(index);
    return ReadValueOr(input != nullptr ? input->FindValueSource() : nullptr, fallback);
}
bool ReadInputFlag(const QXBehavior& behavior, int index, bool fallback);
JxString ReadInputText(const QXBehavior& behavior, int index);
QXMesh* ReadInputMesh(const QXBehavior& behavior, int index);
RQX3dEntity* ReadInputEntity(const QXBehavior& behavior, int index);

template <class T>
T ReadLocal(const QXBehavior& behavior, int index, T fallback)
{
    return ReadValueOr(behavior.FetchLocalParam(index), fallback);
}

/// Only into a parameter that holds exactly such a value.
template <class T>
void WriteValue(QXParameter* parameter, const T& value)
{
    if (parameter != nullptr && parameter->GetDataSize() == static_cast<int>(sizeof(T)))
        parameter->StoreValue(&value);
}

/// What the behaviour acts on; null when it is missing or of another class.
RQX3dEntity* FindTargetEntity(const QXBehavior& behavior);
QXMesh* FindTargetMesh(const QXBehavior& behavior);
/// The mesh that the target entity is drawn with.
QXMesh* FindActiveMesh(const QXBehavior& behavior);

/// Ends the first input and starts the first output.
void SignalDone(QXBehavior& behavior);
