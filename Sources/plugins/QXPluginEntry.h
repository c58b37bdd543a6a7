#pragma once

#include "Sources/QXTypes.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

/// Categories of plug-ins, in the order in which start-up declares them.
enum QXPluginCategoryIndex : std::int32_t
{
    QXBitmapReaders = 0,
    QXSoundReaders = 1,
    QXModelReaders = 2,
    QXManagers = 3,
    QXBuildingBlocks = 4,
    QXRenderEngines = 5,
    QXMovieReaders = 6,
    QXExtensions = 7,
};

/// A file extension without its dot, cut to the room that records have for it.
template <int Size>
struct QXExtensionText
{
    QXExtensionText() = default;
    explicit QXExtensionText(const char* from)
    {
        if (from == nullptr)
            return;
        if (*from == '.')
            ++from;
        for (int i = 0; i < Size - 1 && from[i] != 0; ++i)
            text[i] = from[i];
    }

    char text[Size] = {};
};

using QXShortExtension = QXExtensionText<4>;
using QXFileExtension = QXExtensionText<68>;

/// How a plug-in describes itself to the plug-in manager.
struct QXPluginEntry
{
    using ContextCallback = QXResult (*)(QXEngineContext* context);

    QXPluginEntry() = default;
    QXPluginEntry(const QXGuid& guid, const QXFileExtension& extension, const char* description,
                  const char* author, const char* summary, std::int32_t version, ContextCallback init,
                  ContextCallback exit, std::int32_t type);

    QXGuid guid{};
    QXShortExtension shortExtension;
    JxString description;
    JxString author;
    JxString summary; ///< managers and building blocks: the category's name
    std::int32_t version = 0;
    ContextCallback init = nullptr; ///< run for each new engine context
    std::int32_t type = 0;          ///< index of the plug-in's category
    ContextCallback exit = nullptr; ///< run for each context that ends
    QXFileExtension extension;
};
