#include "Sources/plugins/QXPluginEntry.h"

QXPluginEntry::QXPluginEntry(const QXGuid& guid, const QXFileExtension& extension, const char* description,
                             const char* author, const char* summary, std::int32_t version,
                             ContextCallback init, ContextCallback exit, std::int32_t type)
    : guid(guid), shortExtension(extension.text), description(description), author(author), summary(summary),
      version(version), init(init), type(type), exit(exit), extension(extension)
{}
