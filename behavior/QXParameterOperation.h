#pragma once

#include "Sources/QXObject.h"
#include "Sources/QXParameterManager.h"
#include "mathlib/QXGuid.h"

class QXParameterIn;
class QXParameterOut;

/// Computes the value of its output from two inputs, each time the output is read.
class QXParameterOperation final : public QXObject
{
public:
    explicit QXParameterOperation(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void BeforeDestroy() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    /// Binds the parameters and chooses the function by their types.
    void Reconstruct();
    /// -24 without a function and while it is running already.
    QXResult DoOperation();

    QXBehavior* GetOwner() const { return owner; }
    void SetOwner(QXBehavior* behavior) { owner = behavior; }
    QXParameterIn* GetFirstInput() const { return firstInput; }
    QXParameterIn* GetSecondInput() const { return secondInput; }
    QXParameterOut* GetOutput() const { return output; }
    void SetParameters(QXParameterIn* first, QXParameterIn* second, QXParameterOut* out);
    void SetOperationGuid(const QXGuid& guid) { operation = guid; }
    QXGuid GetOperationGuid() const { return operation; }
    /// For parameters that are about to be destroyed.
    void ForgetParameter(const QXObject* parameter);

private:
    QXParameterIn* firstInput = nullptr;
    QXParameterIn* secondInput = nullptr;
    QXParameterOut* output = nullptr;
    QXBehavior* owner = nullptr;
    QXGuid operation{};
    QXOperationFunction function = nullptr;
    bool swapped = false;
    bool running = false;
};
