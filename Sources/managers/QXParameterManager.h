#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "behavior/parameters/QXParameterTypeRecord.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/containers/JxString.h"

#include <array>

class QXParameterIn;
class QXParameterOut;

/// Computes a parameter from two others.
using QXOperationFunction = void (*)(QXEngineContext* context, QXParameterOut* out, QXParameterIn* in1,
                                     QXParameterIn* in2);

/// Names and values of an enumeration or a flag set.
struct QXValueList
{
    JxArray<std::int32_t> values;
    JxArray<JxString> names;
};

/// Members of a structure type.
struct QXStructDescription
{
    JxArray<QXGuid> types;
    JxArray<JxString> names;
};

/// An operation on parameters, with a function for each combination of types.
struct QXOperationRecord
{
    struct FunctionEntry
    {
        std::array<QXGuid, 3> types; ///< of the first input, the second input and the output
        QXOperationFunction function = nullptr;
    };

    JxString name;
    QXGuid guid;
    JxArray<FunctionEntry> functions; ///< sorted by their types
};

/// The table of parameter types of one engine context, and of the operations on parameters. A type is known
/// by its index, which is good for this context only, or by its GUID.
class QXParameterManager final : public QXBaseManager
{
public:
    explicit QXParameterManager(QXEngineContext* context);
    ~QXParameterManager() override;

    std::unique_ptr<QXChunk> SaveData(QXSceneFile* file) override;
    QXResult LoadSavedData(QXChunk* chunk, QXSceneFile* file) override;

    // Types

    int GetTypeCount() const { return types.Count(); }
    bool IsValidTypeIndex(int index) const { return GetTypeRecord(index) != nullptr; }
    QXParameterTypeRecord* GetTypeRecord(int index) const;
    int GetTypeIndex(const QXGuid& guid) const;
    QXParameterTypeRecord* GetTypeRecordByGuid(const QXGuid& guid) const;
    QXGuid GetTypeGuid(int index) const;
    QXClassId GetTypeClassId(int index) const;
    QXClassId GetTypeClassIdByGuid(const QXGuid& guid) const;
    int FindTypeByName(const char* name) const;
    QXGuid GetTypeGuidByName(const char* name) const;
    QXGuid GetClassTypeGuid(QXClassId classId) const;
    int GetClassTypeIndex(QXClassId classId) const;
    bool GetParentGuid(const QXGuid& guid, QXGuid& parent) const;
    bool IsDerivedFrom(int derived, int base) const;
    /// Whether one of the two derives from the other.
    bool IsCompatible(int first, int second);
    const QXValueList* GetEnumDescription(int index) const;
    const QXValueList* GetFlagsDescription(int index) const;
    const QXStructDescription* GetStructDescription(int index) const;
    /// "name=value,name=value"
    QXResult FormatEnumText(int index, JxString& text) const;
    QXResult FormatFlagsText(int index, JxString& text) const;

    // Registration

    /// Stores a copy and writes its index into the record.
    QXResult RegisterType(QXParameterTypeRecord& record);
    QXResult RegisterEnumType(const QXGuid& guid, const char* name, const char* text);
    QXResult RegisterFlagsType(const QXGuid& guid, const char* name, const char* text);
    /// The names are separated by commas, one for each member.
    QXResult RegisterStructType(const QXGuid& guid, const char* name, const char* memberNames,
                                const JxArray<QXGuid>& memberTypes);
    QXResult SetEnumText(const QXGuid& guid, const char* text);
    QXResult SetFlagsText(const QXGuid& guid, const char* text);
    /// Types that derive from it go too; parameters of these types lose theirs.
    QXResult UnregisterType(const QXGuid& guid);
    QXResult RetypeParameters(const QXGuid& oldGuid, const QXGuid& newGuid);
    void RefreshRegisteredParameterEnum();

    // Operations

    int FindOperationIndex(const QXGuid& guid) const;
    bool IsValidOperationIndex(int index) const;
    /// Null for an index that isn't valid, as GetOperationByGuid for an unknown operation.
    const QXOperationRecord* GetOperationRecord(int index) const;
    const QXOperationRecord* GetOperationByGuid(const QXGuid& guid) const;
    const char* GetOperationName(int index) const;
    QXGuid GetOperationGuid(int index) const;
    /// Adds the function for these types; the operation is made when it is new.
    void RegisterOperationFunction(const QXGuid& operation, const char* name, const QXGuid& outType,
                                   const QXGuid& in1Type, const QXGuid& in2Type,
                                   QXOperationFunction function);
    /// The function for these types or the nearest of their ancestors; null when there is none.
    QXOperationFunction FindOperationFunction(const QXGuid& operation, const QXGuid& outType,
                                              const QXGuid& in1Type, const QXGuid& in2Type) const;
    QXResult UnregisterOperation(int index);
    void ClearOperations();
    /// Another number whenever operations or the types they go by have changed.
    std::uint32_t GetOperationsStamp() const { return operationsStamp; }

private:
    void RegisterDefaultTypes();
    QXPluginRecord* FindDeclaringPlugin() const;
    int ParentIndex(int index) const;
    void BuildRelatedTypes();
    void TypesChanged();
    QXResult RegisterListType(const QXGuid& guid, const char* name, std::uint32_t kind,
                              JxArray<QXValueList>& table, QXValueList list);
    /// Sorts the entries and writes them with commas between them.
    static JxString JoinEntries(JxArray<JxString>& entries);
    void LoadUserType(QXChunk& chunk, std::uint32_t kind);

    bool registeredListUpToDate = false;
    std::uint32_t operationsStamp = 1;
    JxArray<std::unique_ptr<QXParameterTypeRecord>> types;  ///< slots of unregistered types are empty
    JxArray<std::unique_ptr<QXOperationRecord>> operations; ///< the same
    JxHashMap<QXGuid, int> typeIndexes;
    JxHashMap<QXGuid, int> operationIndexes;
    bool relatedTypesBuilt = false;
    JxArray<QXValueList> flagSets;
    JxArray<QXStructDescription> structures;
    JxArray<QXValueList> enumerations;
    std::int32_t replaceDuplicates = 0;
};
