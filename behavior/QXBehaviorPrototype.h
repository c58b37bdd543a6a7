/*
 * Describes a building block once for the behaviours made from it: its inputs and outputs, its
 * parameters with their types and defaults, and the functions and flags that go with them. The Add
 * and Set operations fill the object, and Compact follows when nothing more is to be added.
 * Behaviours then read it, for instance to share its names when they are relinked. Their parts are
 * matched to the declarations by position, so the order of the Add calls matters.
 */
#pragma once

#include "Sources/QXTypes.h"
#include "behavior/QXBehavior.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

/// A declared input or output.
struct QXIODecl
{
    // Only the pointer is kept, so the text has to outlive the prototype.
    const char* name = nullptr;
    std::uint32_t flags = 0; ///< QXBehaviorIOFlags
};

/// A declared parameter.
struct QXParamDecl
{
    enum Kind
    {
        Local = 0,
        Input = 1,
        Output = 2,
        // Kept in the same list as Local; the kind alone tells them apart.
        Setting = 3,
    };

    const char* name = nullptr;
    QXGuid type{};
    Kind kind = Local;
    // Null if the default was given as bytes or not at all.
    const char* defaultText = nullptr;
    // A copy of the caller's bytes, empty if the default was given as text.
    JxArray<std::uint8_t> defaultBytes;
};

/// What every instance of a building block has. Texts given by pointer stay the plug-in's. The Add operations
/// answer the position of what they added.
class QXBehaviorPrototype
{
public:
    explicit QXBehaviorPrototype(const char* name);
    virtual ~QXBehaviorPrototype() = default;

    // Inputs, outputs and the parameters that lead in or out can be declared differently by a
    // derived class. Local parameters and settings can't, as their operations aren't virtual.
    virtual int AddInputDecl(const char* name);
    virtual int AddOutputDecl(const char* name);
    // The bytes are copied during the call, unlike the name, which stays the caller's.
    virtual int AddInParamDeclBytes(const char* name, const QXGuid& type, const void* bytes, int size);
    virtual int AddInParamDecl(const char* name, const QXGuid& type, const char* defaultText = nullptr);
    virtual int AddOutParamDeclBytes(const char* name, const QXGuid& type, const void* bytes, int size);
    virtual int AddOutParamDecl(const char* name, const QXGuid& type, const char* defaultText = nullptr);
    int AddLocalParamDecl(const char* name, const QXGuid& type, const char* defaultText = nullptr);
    int AddSettingDecl(const char* name, const QXGuid& type, const char* defaultText = nullptr);

    void SetDeclarationGuid(const QXGuid& value) { guid = value; }
    const QXGuid& GetGuid() const { return guid; }
    const char* GetName() const { return name.CStr(); }
    void SetPrototypeFlags(std::uint32_t value) { prototypeFlags = value; }
    std::uint32_t GetPrototypeFlags() const { return prototypeFlags; }
    /// Flags that every behaviour made from the prototype gets.
    void SetBehaviorFlagBits(std::uint32_t value) { behaviorFlags = value; }
    std::uint32_t GetBehaviorFlagBits() const { return behaviorFlags; }
    void SetTargetClass(QXClassId value) { targetClass = value; }
    QXClassId GetTargetClass() const { return targetClass; }
    void SetExecuteFunction(QXBehaviorCallback function) { executeFunction = function; }
    QXBehaviorCallback GetExecuteFunction() const { return executeFunction; }
    // Sets all three values together. The argument is kept as a bare pointer and isn't deleted
    // here.
    void SetCallback(QXBehaviorCallback function, std::uint32_t mask, void* argument);
    QXBehaviorCallback GetCallback() const { return callback; }
    std::uint32_t GetCallbackMask() const { return callbackMask; }
    void* GetCallbackArgument() const { return callbackArgument; }

    /// Null outside the lists.
    const char* GetInputName(int index) const;
    const char* GetOutputName(int index) const;
    const char* GetInParamName(int index) const;
    const char* GetOutParamName(int index) const;
    const char* GetLocalParamName(int index) const;

    // Refers to the list itself, so it also shows what is declared later.
    const JxArray<QXIODecl>& GetInputs() const { return inputs; }
    const JxArray<QXIODecl>& GetOutputs() const { return outputs; }
    const JxArray<QXParamDecl>& GetInParams() const { return inParams; }
    const JxArray<QXParamDecl>& GetOutParams() const { return outParams; }
    const JxArray<QXParamDecl>& GetLocalParams() const { return localParams; }

    /// Gives back the spare room of the lists once the prototype is complete.
    void Compact();

private:
    QXGuid guid{};
    std::uint32_t prototypeFlags = 1;
    std::uint32_t behaviorFlags = 0;
    QXClassId targetClass = 0;
    QXBehaviorCallback executeFunction = nullptr;
    QXBehaviorCallback callback = nullptr;
    // Starts with every bit set until SetCallback replaces it.
    std::uint32_t callbackMask = ~0u;
    void* callbackArgument = nullptr;
    JxArray<QXIODecl> inputs;
    JxArray<QXIODecl> outputs;
    JxArray<QXParamDecl> inParams;
    JxArray<QXParamDecl> outParams;
    // Local parameters and settings in the order they were declared.
    JxArray<QXParamDecl> localParams;
    JxString name;
};
