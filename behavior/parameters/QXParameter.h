#pragma once

#include "Sources/objects/QXObject.h"
#include "mathlib/containers/QXGuid.h"

struct QXParameterTypeRecord;

/// Bits of the object flag word that parameters use.
struct QXParameterFlags
{
    enum : std::uint32_t
    {
        ValueNotSaved = 0x1000,
        LocalMark = 0x400000,        ///< on locals; only saved and loaded
        ComputedOnDemand = 0x800000, ///< by the operation that owns the parameter
        InputMark = 0x1000000,       ///< on inputs; only saved and loaded
        Myself = 0x2000000,          ///< a local that stands for the object its behaviour acts for
        SharesInput = 0x4000000,     ///< an input whose source is another input
        CopiedBits = 0x0FC00000,
    };
};

/// An object that holds one typed value. Small values live in the parameter itself, all others in a block of
/// its own; the object stays the same when its type changes. Values are read and written through the
/// operations below only, which ask the type's callbacks.
class QXParameter : public QXObject
{
public:
    explicit QXParameter(QXEngineContext* context, const char* name = nullptr);
    ~QXParameter() override;

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropMissingReferences() override;
    int MemorySize() const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    /// With refresh, a value that is computed on demand is computed first.
    QXResult CopyValueOut(void* destination, bool refresh = true);
    /// Size 0 keeps the present size. The source may be null to size the value only, and may lie in the value
    /// itself.
    virtual QXResult StoreValue(const void* source, int size = 0);
    virtual QXResult TakeValueFrom(QXParameter* other, bool refresh = true);
    /// Null when there is no value.
    virtual void* ReadValueAddress(bool refresh = true);
    virtual void* WriteValueAddress();
    virtual QXResult ParseValueText(const char* text);
    /// Length with the terminator; the buffer may be null.
    virtual int FormatValueText(char* buffer, bool refresh = true);
    virtual void AssignOwner(QXObject* object);

    QXObject* GetOwner() const;
    const QXParameterTypeRecord* GetType() const { return type; }
    int GetTypeIndex() const;
    QXGuid GetTypeGuid() const;
    /// That of the parameter whose state this is.
    static QXGuid TypeOfState(QXChunk& state);
    QXClassId GetTypeClassId() const;
    int GetDataSize() const { return size; }
    bool IsCompatibleWith(const QXParameter* other) const;
    /// The object whose id the value holds.
    QXObject* ReadObjectValue(bool refresh = true);

    /// Keeps what it can of the value. An index that names no type leaves the parameter without one.
    virtual QXResult ChangeType(int typeIndex);
    QXResult ChangeTypeByGuid(const QXGuid& guid);
    static bool IsInPlaceType(const QXParameterTypeRecord* type);

protected:
    /// Leaves the parameter without type and value.
    void LoseType();

    QXObjectId owner = 0;
    const QXParameterTypeRecord* type = nullptr;
    int size = 0;

private:
    void* ValueAddress() { return inPlace ? word : static_cast<void*>(block.get()); }
    bool ReadWord(std::uint32_t& value, bool refresh);
    void SaveValue(QXChunk& chunk);
    void LoadValue(QXChunk& chunk, const QXGuid& savedType);
    void LoadBlock(QXChunk& chunk, const QXGuid& savedType);
    void TakeLoadedBytes(const void* bytes, int count);

    bool inPlace = false;
    alignas(void*) std::uint8_t word[sizeof(void*)] = {}; ///< the value when it lives in place
    std::unique_ptr<std::uint8_t[]> block;                ///< otherwise; with one zero byte behind it
};
