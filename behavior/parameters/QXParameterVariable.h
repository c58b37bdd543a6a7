#pragma once

#include "behavior/parameters/QXParameterLocal.h"
#include "mathlib/containers/JxString.h"

class QXVariable;

/// A local parameter whose value is that of a named variable.
class QXParameterVariable final : public QXParameterLocal
{
public:
    explicit QXParameterVariable(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    QXResult StoreValue(const void* source, int size = 0) override;
    QXResult TakeValueFrom(QXParameter* other, bool refresh = true) override;
    void* ReadValueAddress(bool refresh = true) override;
    void* WriteValueAddress() override;

    /// Another type ends the binding.
    QXResult ChangeType(int typeIndex) override;

    QXResult BindVariable(const char* name);

private:
    /// Null while there is none. Brings the size up to date.
    QXVariable* FindVariable();
    void NotifyWritten();

    JxString variableName; ///< looked up at each use, since variables go with their owners
};
