/*
 * Wraps a value that stays in its owner's memory, so that it can be read, written, reset and
 * turned into text without knowing its type. The int, float and string classes hold a pointer to
 * that memory and a default of their own. Constructing one writes nothing: the storage keeps its
 * content until a setter, RestoreDefault or SetFromText is called. The accessors neither check the
 * flags nor tell watchers; both are left to QXVariableManager, which also fills in the flags and
 * the description on registration.
 */
#pragma once

#include "mathlib/containers/JxString.h"

#include <cstdint>

/// Flags of a named variable.
struct QXVariableFlags
{
    enum : std::uint32_t
    {
        // The manager's typed stores, SetValueFromText and RestoreDefaults pass such a variable
        // over; reading it is allowed.
        ReadOnly = 1,
        SavedWithLevel = 4,
        /// Together with SavedWithLevel: saved only when modified, and not switched by loads or clear-alls.
        SavedWhenModified = 8,
    };
};

// Decides which class the manager casts to, so a subclass must report the type of the class it
// derives from: VariableIntRep answers Int and is handled as a VariableInt.
enum class QXVariableType
{
    Int = 1,
    Float = 2,
    String = 3,
};

/// A setting that lives in its owner's memory and is known by name. The description is borrowed.
class QXVariable
{
public:
    virtual ~QXVariable() = default;

    const char* Description() const { return description; }
    // Clearing is applied last, so a bit given in both masks ends up off. With flags 1,
    // ChangeFlags(4, 1) gives (1 | 4) & ~1 = 4.
    std::uint32_t ChangeFlags(std::uint32_t set, std::uint32_t clear)
    {
        return flags = (flags | set) & ~clear;
    }
    std::uint32_t Flags() const { return flags; }
    virtual bool IsModified() const = 0;
    virtual void RestoreDefault() = 0;
    virtual QXVariableType ValueType() const = 0;
    virtual void SetFromText(const char* text) = 0;
    virtual void GetAsText(JxString& out) const = 0;
    /// How an integer reads as text ("enum:0=Off;1=On"); null for plain values.
    virtual const char* Representation() const { return nullptr; }

private:
    friend class QXVariableManager;

    std::uint32_t flags = 0;
    const char* description = nullptr;
};

class VariableInt : public QXVariable
{
public:
    VariableInt(std::int32_t* storage, std::int32_t defaultValue)
        : storage(storage), defaultValue(defaultValue)
    {}

    bool IsModified() const override { return *storage != defaultValue; }
    void RestoreDefault() override { *storage = defaultValue; }
    QXVariableType ValueType() const override { return QXVariableType::Int; }
    void SetFromText(const char* text) override;
    void GetAsText(JxString& out) const override;

    std::int32_t* Storage() const { return storage; }
    std::int32_t Value() const { return *storage; }
    void SetValue(std::int32_t value) { *storage = value; }

private:
    // Borrowed; it has to outlive the variable, because the value is kept nowhere else.
    std::int32_t* storage;
    std::int32_t defaultValue;
};

/// An integer whose text form follows a representation: "enum:", "flag:", "bool:" or "range:".
class VariableIntRep : public VariableInt
{
public:
    VariableIntRep(std::int32_t* storage, std::int32_t defaultValue, const char* representation)
        : VariableInt(storage, defaultValue), representation(representation)
    {}

    void SetFromText(const char* text) override;
    void GetAsText(JxString& out) const override;
    const char* Representation() const override { return representation; }

private:
    const char* representation;
};

class VariableFloat : public QXVariable
{
public:
    VariableFloat(float* storage, float defaultValue) : storage(storage), defaultValue(defaultValue) {}

    // A NaN in the storage counts as modified, since it equals nothing, not even a NaN default.
    bool IsModified() const override { return !(defaultValue == *storage); }
    void RestoreDefault() override { *storage = defaultValue; }
    QXVariableType ValueType() const override { return QXVariableType::Float; }
    void SetFromText(const char* text) override;
    void GetAsText(JxString& out) const override;

    float* Storage() const { return storage; }
    float Value() const { return *storage; }
    void SetValue(float value) { *storage = value; }

private:
    float* storage;
    float defaultValue;
};

class VariableString : public QXVariable
{
public:
    VariableString(JxString* storage, const JxString& defaultValue)
        : storage(storage), defaultValue(defaultValue)
    {}

    bool IsModified() const override;
    void RestoreDefault() override { *storage = defaultValue; }
    QXVariableType ValueType() const override { return QXVariableType::String; }
    void SetFromText(const char* text) override;
    void GetAsText(JxString& out) const override { out = *storage; }

    const JxString& Value() const { return *storage; }
    void SetValue(const char* value) { *storage = value; }

private:
    JxString* storage;
    // A copy, so the text given to the constructor may go away afterwards, unlike the storage.
    JxString defaultValue;
};
