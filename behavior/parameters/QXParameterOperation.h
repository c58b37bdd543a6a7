#pragma once

#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXObject.h"
#include "mathlib/containers/QXGuid.h"

#include <array>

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

    QXBehavior* GetOwner() const;
    void SetOwner(const QXBehavior* behavior);
    QXParameterIn* GetFirstInput() const;
    QXParameterIn* GetSecondInput() const;
    QXParameterOut* GetOutput() const;
    void SetParameters(const QXParameterIn* first, const QXParameterIn* second, const QXParameterOut* out);
    void SetOperationGuid(const QXGuid& guid) { operation = guid; }
    QXGuid GetOperationGuid() const { return operation; }
    /// For parameters that are about to be destroyed.
    void ForgetParameter(const QXObject* parameter);

private:
    using Types = std::array<QXGuid, 3>; ///< of the first input, the second input and the output

    void ChooseFunction(const Types& types);

    QXObjectId firstInput = 0;
    QXObjectId secondInput = 0;
    QXObjectId output = 0;
    QXObjectId owner = 0;
    QXGuid operation{};
    QXOperationFunction function = nullptr;
    Types chosenFor{};            ///< the types that the function was chosen for
    std::uint32_t chosenFrom = 0; ///< the stamp of the operations that there were then
    bool swapped = false;
    bool running = false;
};
