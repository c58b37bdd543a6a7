/*
 * Fills the declaration lists of a prototype and answers names out of them. The Add operations all
 * end in one append that answers the new position, so the positions of a list run from 0 in the
 * order of the calls. Local parameters and settings share one list and thus one numbering. The
 * name lookups check the index and answer null outside the list, so a behaviour that has more
 * parts than were declared can still ask for each of them.
 */
#include "behavior/QXBehaviorPrototype.h"

#include "behavior/QXBehaviorIO.h"

namespace {
// The position is the count after the push less one, so the third declaration of a list answers 2.
template <class Declaration>
int Append(JxArray<Declaration>& list, Declaration declaration)
{
    list.PushBack(std::move(declaration));
    return list.Count() - 1;
}

int AppendParameter(JxArray<QXParamDecl>& list, QXParamDecl::Kind kind, const char* name, const QXGuid& type,
                    const char* defaultText)
{
    QXParamDecl declaration;
    declaration.name = name;
    declaration.type = type;
    declaration.kind = kind;
    declaration.defaultText = defaultText;
    return Append(list, std::move(declaration));
}

// Puts the declaration in with a null default text, then appends the bytes to the stored entry
// through its position. The bytes are copied, so the caller's buffer may go afterwards. A null
// pointer or a size of 0 leaves them empty.
int AppendParameterBytes(JxArray<QXParamDecl>& list, QXParamDecl::Kind kind, const char* name,
                         const QXGuid& type, const void* bytes, int size)
{
    const int index = AppendParameter(list, kind, name, type, nullptr);
    const auto* first = static_cast<const std::uint8_t*>(bytes);
    for (int i = 0; first != nullptr && i < size; ++i)
        list[index].defaultBytes.PushBack(first[i]);
    return index;
}

// Turns down negative positions as well as those at or past the count, so callers needn't check
// first.
template <class Declaration>
const char* NameAt(const JxArray<Declaration>& list, int index)
{
    return index >= 0 && index < list.Count() ? list[index].name : nullptr;
}
} // namespace

QXBehaviorPrototype::QXBehaviorPrototype(const char* name) : name(name)
{}

int QXBehaviorPrototype::AddInputDecl(const char* inputName)
{
    return Append(inputs, QXIODecl{inputName, QXBehaviorIOFlags::Input});
}

int QXBehaviorPrototype::AddOutputDecl(const char* outputName)
{
    return Append(outputs, QXIODecl{outputName, QXBehaviorIOFlags::Output});
}

int QXBehaviorPrototype::AddInParamDeclBytes(const char* paramName, const QXGuid& type, const void* bytes,
                                             int size)
{
    return AppendParameterBytes(inParams, QXParamDecl::Input, paramName, type, bytes, size);
}

int QXBehaviorPrototype::AddInParamDecl(const char* paramName, const QXGuid& type, const char* defaultText)
{
    return AppendParameter(inParams, QXParamDecl::Input, paramName, type, defaultText);
}

int QXBehaviorPrototype::AddOutParamDeclBytes(const char* paramName, const QXGuid& type, const void* bytes,
                                              int size)
{
    return AppendParameterBytes(outParams, QXParamDecl::Output, paramName, type, bytes, size);
}

int QXBehaviorPrototype::AddOutParamDecl(const char* paramName, const QXGuid& type, const char* defaultText)
{
    return AppendParameter(outParams, QXParamDecl::Output, paramName, type, defaultText);
}

int QXBehaviorPrototype::AddLocalParamDecl(const char* paramName, const QXGuid& type, const char* defaultText)
{
    return AppendParameter(localParams, QXParamDecl::Local, paramName, type, defaultText);
}

// Goes into the list of local parameters and differs from them only by its kind. After two local
// parameters the first setting answers 2, and GetLocalParamName(2) finds it.
int QXBehaviorPrototype::AddSettingDecl(const char* paramName, const QXGuid& type, const char* defaultText)
{
    return AppendParameter(localParams, QXParamDecl::Setting, paramName, type, defaultText);
}

void QXBehaviorPrototype::SetCallback(QXBehaviorCallback function, std::uint32_t mask, void* argument)
{
    callback = function;
    callbackMask = mask;
    callbackArgument = argument;
}

const char* QXBehaviorPrototype::GetInputName(int index) const
{
    return NameAt(inputs, index);
}

const char* QXBehaviorPrototype::GetOutputName(int index) const
{
    return NameAt(outputs, index);
}

const char* QXBehaviorPrototype::GetInParamName(int index) const
{
    return NameAt(inParams, index);
}

const char* QXBehaviorPrototype::GetOutParamName(int index) const
{
    return NameAt(outParams, index);
}

const char* QXBehaviorPrototype::GetLocalParamName(int index) const
{
    return NameAt(localParams, index);
}

void QXBehaviorPrototype::Compact()
{
    // Generic because the lists hold two different declaration types. Asking for room for the
    // count itself leaves nothing over for further declarations.
    const auto compact = [](auto& list) { list.Reserve(list.Count()); };
    compact(inputs);
    compact(outputs);
    compact(inParams);
    compact(outParams);
    compact(localParams);
}
