#pragma once

#include "Sources/managers/QXBaseManager.h"

inline constexpr const char* QXContentPasswordVariable = "File Options/Protect Content Password";

/// Owns the variable that holds the password of hidden content. Its data is an empty chunk in every file.
class QXHideContentManager final : public QXBaseManager
{
public:
    explicit QXHideContentManager(QXEngineContext* context);
    ~QXHideContentManager() override;

    std::unique_ptr<QXChunk> SaveData(QXSceneFile* file) override;
    std::uint32_t EventMask() const override;
};
