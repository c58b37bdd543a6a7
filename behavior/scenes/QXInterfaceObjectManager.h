#pragma once

#include "Sources/objects/QXObject.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/QXGuid.h"

/// Carries data of an authoring interface through files. It is an object, not a manager. Contexts without
/// such an interface don't load it.
class QXInterfaceObjectManager final : public QXObject
{
public:
    explicit QXInterfaceObjectManager(QXEngineContext* context, const char* name = nullptr);
    ~QXInterfaceObjectManager() override;

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;

    JxArray<std::unique_ptr<QXChunk>> chunks; ///< entries may be null
    QXGuid guid{};
};
