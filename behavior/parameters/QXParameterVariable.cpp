/*
 * Gives a local parameter the value of a named variable in the variable manager instead of storage
 * of its own. While the name is empty, value calls fall through to QXParameterLocal; once
 * BindVariable has set it, they look the variable up again through FindVariable, which also
 * refreshes the size. Saving and copying pass on no value, because loading and copying end by
 * binding to the variable that bears the parameter's own name. BindVariable therefore keeps the
 * two names equal, and ChangeType empties the name to undo the binding.
 */
#include "behavior/parameters/QXParameterVariable.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXParameterTypes.h"

#include <cstring>

namespace {
constexpr int WordSize = 4;

bool IsReadOnly(const QXVariable& variable)
{
    return (variable.Flags() & QXVariableFlags::ReadOnly) != 0;
}

/// Where the variable keeps its number; null for texts.
void* WordOf(QXVariable& variable)
{
    // Also serves as the test for number or text: callers take null to mean a VariableString.
    switch (variable.ValueType()) {
    case QXVariableType::Int:
        return static_cast<VariableInt&>(variable).Storage();
    case QXVariableType::Float:
        return static_cast<VariableFloat&>(variable).Storage();
    default:
        return nullptr;
    }
}

const JxString& TextOf(const QXVariable& variable)
{
    return static_cast<const VariableString&>(variable).Value();
}
} // namespace

QXParameterVariable::QXParameterVariable(QXEngineContext* context, const char* name)
    : QXParameterLocal(context, name)
{}

QXClassId QXParameterVariable::ClassId() const
{
    return QXClassIds::ParameterVariable;
}

QXVariable* QXParameterVariable::FindVariable()
{
    if (variableName.IsEmpty())
        return nullptr;
    QXVariable* variable = GetContext()->GetVariableManager()->GetVariable(variableName.CStr());
    // A text counts its terminator: "door" gives 5, a number gives 4. Without a variable the last
    // size stays.
    if (variable != nullptr)
        size = WordOf(*variable) != nullptr ? WordSize : TextOf(*variable).Length() + 1;
    return variable;
}

void QXParameterVariable::NotifyWritten()
{
    GetContext()->GetVariableManager()->NotifyWriteWatcher(variableName.CStr());
}

QXResult QXParameterVariable::BindVariable(const char* name)
{
    QXVariableManager* variables = GetContext()->GetVariableManager();
    // This check and that of the GUID run before anything is changed, so a failed call leaves an
    // earlier binding as it was.
    if (name == nullptr || variables->GetVariable(name) == nullptr)
        return QXResults::NotFound;
    if (variableName == name)
        return QXResults::Ok;
    const QXGuid guid = variables->GetVariableParameterType(name);
    if (guid.first == 0 || guid.second == 0)
        return QXResults::InvalidParameter;

    LoseType();
    const QXParameterManager& types = *GetContext()->GetParameterManager();
    type = types.GetTypeRecordByGuid(guid);
    if (type == nullptr) // a range: its text is the plain number
        type = types.GetTypeRecordByGuid(QXParameterTypes::Integer);
    variableName = name;
    FindVariable();
    // LoadState and CopyFrom bind by this name, so it has to follow the variable's.
    if (GetName() == nullptr || std::strcmp(name, GetName()) != 0)
        SetName(name);
    return QXResults::Ok;
}

QXResult QXParameterVariable::ChangeType(int typeIndex)
{
    variableName = "";
    LoseType();
    return QXParameterLocal::ChangeType(typeIndex);
}

void* QXParameterVariable::ReadValueAddress(bool refresh)
{
    if (variableName.IsEmpty())
        return QXParameterLocal::ReadValueAddress(refresh);
    // The watcher runs ahead of the lookup, so what it does to the variable shows in this read.
    GetContext()->GetVariableManager()->NotifyReadWatcher(variableName.CStr());
    QXVariable* variable = FindVariable();
    if (variable == nullptr)
        return nullptr;
    void* word = WordOf(*variable);
    return word != nullptr ? word : const_cast<char*>(TextOf(*variable).CStr());
}

void* QXParameterVariable::WriteValueAddress()
{
    if (variableName.IsEmpty())
        return QXParameterLocal::WriteValueAddress();
    QXVariable* variable = FindVariable();
    // A text has no writable address: it changes through StoreValue, since a new length needs
    // SetValue.
    return variable != nullptr && !IsReadOnly(*variable) ? WordOf(*variable) : nullptr;
}

QXResult QXParameterVariable::StoreValue(const void* source, int newSize)
{
    if (variableName.IsEmpty())
        return QXParameterLocal::StoreValue(source, newSize);
    QXVariable* variable = FindVariable();
    if (variable == nullptr)
        return QXResults::NotInitialized;
    if (!IsReadOnly(*variable)) {
        if (void* word = WordOf(*variable)) {
            // Null leaves a number alone but empties a text below. newSize is ignored here, so the
            // source must hold four bytes.
            if (source != nullptr)
                std::memcpy(word, source, WordSize);
        } else {
            // The last byte is the terminator.
            const auto* text = static_cast<const char*>(source);
            // With newSize 5, "door" keeps its 4 characters; an earlier terminator ends the text
            // sooner. The size is at least 1 after FindVariable, so the subtraction can't wrap.
            const std::size_t most = static_cast<std::size_t>(newSize > 0 ? newSize : size) - 1;
            JxString value;
            if (text != nullptr)
                value.AssignText(text, static_cast<int>(strnlen(text, most)));
            static_cast<VariableString*>(variable)->SetValue(value.CStr());
            FindVariable();
        }
    }
    // Reached for a read-only variable too, which keeps its value while the call reports Ok.
    NotifyWritten();
    return QXResults::Ok;
}

QXResult QXParameterVariable::TakeValueFrom(QXParameter* other, bool refresh)
{
    if (variableName.IsEmpty())
        return QXParameterLocal::TakeValueFrom(other, refresh);
    QXVariable* variable = FindVariable();
    if (other == nullptr || variable == nullptr) {
        NotifyWritten();
        return QXResults::InvalidParameter;
    }
    // Numbers are taken as they are, whatever the other's type.
    const bool isNumber = WordOf(*variable) != nullptr;
    const void* value = other->ReadValueAddress(refresh);
    // The bits are copied without conversion: integer 1 put into a float variable becomes
    // 0x00000001, not 1.0.
    const bool fits =
        isNumber ? value != nullptr && other->GetDataSize() >= WordSize : IsCompatibleWith(other);
    // A misfit is an error only if the variable could be written. For a read-only one null goes to
    // StoreValue, which changes nothing and returns Ok.
    if (!fits && !IsReadOnly(*variable)) {
        NotifyWritten();
        return QXResults::InvalidParameterType;
    }
    return StoreValue(fits ? value : nullptr, other->GetDataSize());
}

std::unique_ptr<QXChunk> QXParameterVariable::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    // Goes straight to QXObject, past QXParameter::SaveState, which would write type and value.
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(QXObject::SaveState(file, flags), QXClassIds::ParameterVariable, file);
    chunk->Finish();
    return chunk;
}

QXResult QXParameterVariable::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    // Unbound first, so that a value in the chunk can't land in the variable bound before.
    ChangeType(-1);
    const QXResult result = QXParameterLocal::LoadState(chunk, file);
    // A name without a variable leaves the parameter unbound; the result tells of the loading
    // alone.
    BindVariable(GetName());
    return result;
}

QXResult QXParameterVariable::RemapReferences(QXDependencyContext&)
{
    return QXResults::Ok;
}

QXResult QXParameterVariable::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    const QXResult result = QXObject::CopyFrom(source, walk);
    BindVariable(GetName());
    return result;
}
