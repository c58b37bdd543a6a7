#include "Sources/plugins/QXPluginManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXScopedValue.h"
#include "Sources/plugins/QXDeclarations.h"
#include "behavior/QXObjectDeclaration.h"
#include "mathlib/JxSharedLibrary.h"
#include "mathlib/containers/JxHashMap.h"

#include <cstring>

namespace {
constexpr const char* AnyExtension = "*";
constexpr QXGuid InputManagerGuid = {0xF787C904, 0};
constexpr int DisableInput = 2; // of the starting flags

bool IsReaderCategory(int category)
{
    return category == QXBitmapReaders || category == QXSoundReaders || category == QXModelReaders ||
           category == QXMovieReaders;
}

/// The extension by which a reader calls files that have two.
const char* UsualExtension(const char* extension)
{
    if (JxStringRef(extension).CompareIgnoringCase("jpeg") == 0)
        return "jpg";
    return JxStringRef(extension).CompareIgnoringCase("tiff") == 0 ? "tif" : extension;
}
} // namespace

struct QXPluginManager::QXPluginCategory
{
    JxString name;
    JxArray<std::unique_ptr<QXPluginRecord>> plugins;
};

struct QXPluginManager::QXPluginFile
{
    JxString name;
    JxSharedLibrary library; // none for what is built in
    int pluginCount = 0;
};

QXPluginManager* QXGetPluginManager()
{
    static QXPluginManager manager;
    return &manager;
}

QXPluginManager::QXPluginManager() = default;

QXPluginManager::~QXPluginManager()
{
    Clear();
}

void QXPluginManager::Clear()
{
    categories.Free();
    files.Free();
    rasterizers.Free();
}

void QXPluginManager::UnloadAll()
{
    for (const std::unique_ptr<QXPluginFile>& file : files)
        file->library.Unload();
    Clear();
}

int QXPluginManager::AddCategory(const char* name)
{
    if (name == nullptr || *name == 0)
        return -1;
    const int known = GetCategoryIndex(name);
    if (known >= 0)
        return known;
    categories.PushBack(std::make_unique<QXPluginCategory>());
    categories.Back()->name = name;
    return categories.Count() - 1;
}

int QXPluginManager::GetCategoryIndex(const char* name) const
{
    for (int i = 0; i < categories.Count(); ++i) {
        if (categories[i]->name == name)
            return i;
    }
    return -1;
}

int QXPluginManager::GetCategoryCount() const
{
    return categories.Count();
}

int QXPluginManager::GetPluginCount(int category) const
{
    return category >= 0 && category < categories.Count() ? categories[category]->plugins.Count() : 0;
}

QXPluginRecord* QXPluginManager::GetPluginRecord(int category, int index) const
{
    return index >= 0 && index < GetPluginCount(category) ? categories[category]->plugins[index].get()
                                                          : nullptr;
}

void QXPluginManager::RegisterPlugin(int indexInFile, const QXPluginEntry* entry,
                                     QXDeclarationFunction declare, QXReaderFactory readerFactory)
{
    if (entry == nullptr || entry->type < 0 || entry->type >= categories.Count())
        return;
    auto record = std::make_unique<QXPluginRecord>();
    record->fileIndex = files.Count(); // the file is named after its plug-ins are registered
    record->indexInFile = indexInFile;
    record->entry = *entry;
    record->indexInCategory = GetPluginCount(entry->type);
    if (IsReaderCategory(entry->type)) {
        record->reader = std::make_unique<QXReaderPluginInfo>();
        record->reader->factory = readerFactory;
    } else if (entry->type == QXBuildingBlocks) {
        record->declarations = std::make_unique<JxArray<QXGuid>>();
        RegisterDeclarations(declare, *record);
    }
    AddPluginRecord(entry->type, std::move(record));
}

void QXPluginManager::RegisterDeclarations(QXDeclarationFunction declare, QXPluginRecord& record)
{
    if (declare == nullptr)
        return;
    JxArray<QXObjectDeclaration*> declarations;
    declare(declarations);
    for (QXObjectDeclaration* declaration : declarations) {
        declaration->pluginIndex = record.indexInCategory;
        if (declaration->pluginCategory != QXBuildingBlocks)
            continue;
        QXObjectDeclaration* filed = QXFindObjectDeclaration(declaration->GetGuid());
        if (filed == nullptr) {
            QXDeclarationTable().Insert(declaration->GetGuid(), declaration);
            record.declarations->PushBack(declaration->GetGuid());
            continue;
        }
        if (filed == declaration)
            continue;
        if (filed->name == declaration->name && declaration->version > filed->version)
            filed->UpdateFrom(*declaration);
        delete declaration;
    }
}

void QXPluginManager::AddPluginFile(const char* name, int pluginCount)
{
    files.PushBack(std::make_unique<QXPluginFile>());
    files.Back()->name = name;
    files.Back()->pluginCount = pluginCount;
}

int QXPluginManager::AddPluginRecord(int category, std::unique_ptr<QXPluginRecord> record)
{
    categories[category]->plugins.PushBack(std::move(record));
    return GetPluginCount(category) - 1;
}

template <typename Matches>
QXPluginRecord* QXPluginManager::FindRecord(int category, Matches matches) const
{
    const int first = category < 0 ? 0 : category;
    const int last = category < 0 ? categories.Count() - 1 : category;
    for (int i = first; i <= last; ++i) {
        for (int k = 0; k < GetPluginCount(i); ++k) {
            if (matches(categories[i]->plugins[k]->entry))
                return categories[i]->plugins[k].get();
        }
    }
    return nullptr;
}

QXPluginRecord* QXPluginManager::FindPlugin(const QXGuid& guid, int category) const
{
    QXPluginRecord* record =
        FindRecord(category, [&](const QXPluginEntry& entry) { return entry.guid == guid; });
    if (record != nullptr || category != QXBuildingBlocks)
        return record;
    const QXObjectDeclaration* declaration = QXFindObjectDeclaration(guid);
    return declaration != nullptr ? GetPluginRecord(QXBuildingBlocks, declaration->pluginIndex) : nullptr;
}

QXPluginRecord* QXPluginManager::MarkPluginUsed(const QXGuid& guid, int category)
{
    QXPluginRecord* record =
        FindRecord(category, [&](const QXPluginEntry& entry) { return entry.guid == guid; });
    if (record != nullptr)
        record->needed = true;
    return record;
}

QXPluginRecord* QXPluginManager::FindReaderRecord(const char* extension, int category) const
{
    const auto handles = [this, category](const char* wanted) {
        return FindRecord(category, [wanted](const QXPluginEntry& entry) {
            return JxStringRef(entry.extension.text).CompareIgnoringCase(wanted) == 0;
        });
    };
    QXPluginRecord* record = handles(extension);
    if (record == nullptr)
        record = handles(UsualExtension(extension));
    return record != nullptr || category < 0 ? record : handles(AnyExtension);
}

void* QXPluginManager::FindFunction(const QXPluginRecord& record, const char* name) const
{
    const bool hasFile =
        record.fileIndex < files.Count() && files[record.fileIndex]->library.Handle() != nullptr;
    return hasFile ? files[record.fileIndex]->library.FindFunction(name) : nullptr;
}

void QXPluginManager::InitContext(QXEngineContext* context)
{
    for (int i = 0; i < categories.Count(); ++i) {
        for (int k = 0; k < GetPluginCount(i); ++k)
            InitPluginForContext(*categories[i]->plugins[k], context);
    }
}

void QXPluginManager::InitPluginForContext(QXPluginRecord& record, QXEngineContext* context)
{
    if ((context->GetStartingFlags() & DisableInput) != 0 && record.entry.guid == InputManagerGuid)
        return;
    const QXScopedValue<QXPluginRecord*> scope(currentPlugin, &record);

    const int managersBefore = context->GetManagerCount();
    const bool isChosenEngine = record.indexInCategory == context->GetRenderEngineIndex();
    if (record.entry.init != nullptr && (record.entry.type != QXRenderEngines || isChosenEngine))
        record.entry.init(context);
    record.active = true;
    if (record.entry.type == QXManagers)
        record.active = context->GetManagerCount() != managersBefore;
    else if (record.entry.type == QXRenderEngines)
        record.active = isChosenEngine;
    if (record.reader != nullptr && record.reader->factory != nullptr)
        RegisterReaderOptions(record, context);
}

void QXPluginManager::ExitContext(QXEngineContext* context)
{
    for (int i = 0; context != nullptr && i < categories.Count(); ++i) {
        for (int k = 0; k < GetPluginCount(i); ++k)
            ExitPluginForContext(*categories[i]->plugins[k], context);
    }
}

void QXPluginManager::ExitPluginForContext(QXPluginRecord& record, QXEngineContext* context)
{
    if (record.entry.exit != nullptr)
        record.entry.exit(context);
    if (record.reader != nullptr && record.reader->optionsType != QXGuid{})
        UnregisterReaderOptions(record, context);
}
