#include "Sources/plugins/QXPluginManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXMediaObject.h"
#include "Sources/objects/QXObject.h"
#include "Sources/pictures/QXBitmapReader.h"
#include "Sources/pictures/QXMovieReader.h"
#include "Sources/plugins/QXDeclarations.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXObjectDeclaration.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/sounds/QXSoundInterfaces.h"
#include "mathlib/JxSharedLibrary.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/files/QXPathSplitter.h"

#include <cstring>

namespace {
constexpr int AllCategories = -1;
constexpr const char* AnyExtension = "*";
constexpr QXGuid InputManagerGuid = {0xF787C904, 0};
constexpr int DisableInput = 2; // of the starting flags

bool IsReaderCategory(int category)
{
    return category == QXBitmapReaders || category == QXSoundReaders || category == QXModelReaders ||
           category == QXMovieReaders;
}

/// Ends a reader when the scope does.
struct DisposeReader
{
    void operator()(QXDataReader* reader) const { reader->Dispose(); }
};
using OwnedReader = std::unique_ptr<QXDataReader, DisposeReader>;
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
    return record != nullptr || category < 0 ? record : handles(AnyExtension);
}

QXDataReader* QXPluginManager::CreateReaderByGuid(const QXGuid& guid, int category) const
{
    const QXPluginRecord* record =
        FindRecord(category, [&](const QXPluginEntry& entry) { return entry.guid == guid; });
    if (record == nullptr || record->fileIndex >= files.Count())
        return nullptr;
    const JxSharedLibrary& library = files[record->fileIndex]->library;
    if (library.Handle() == nullptr)
        return nullptr;
    const auto getReader = reinterpret_cast<QXReaderFactory>(library.FindFunction("QXGetReader"));
    return getReader != nullptr ? getReader(record->indexInFile) : nullptr;
}

QXDataReader* QXPluginManager::CreateReaderByExtension(const char* extension, int category) const
{
    const QXPluginRecord* record = FindReaderRecord(extension, category);
    const bool makesReaders =
        record != nullptr && record->reader != nullptr && record->reader->factory != nullptr;
    return makesReaders ? record->reader->factory(record->indexInFile) : nullptr;
}

QXDataReader* QXPluginManager::FindReader(const char* extension, const QXGuid* guid, int category) const
{
    QXDataReader* reader = guid != nullptr ? CreateReaderByGuid(*guid, category) : nullptr;
    return reader != nullptr ? reader : CreateReaderByExtension(extension, category);
}

QXBitmapReader* QXPluginManager::FindBitmapReader(const char* extension, const QXGuid* guid) const
{
    return static_cast<QXBitmapReader*>(FindReader(extension, guid, QXBitmapReaders));
}

QXSoundReader* QXPluginManager::FindSoundReader(const char* extension, const QXGuid* guid) const
{
    return static_cast<QXSoundReader*>(FindReader(extension, guid, QXSoundReaders));
}

QXMovieReader* QXPluginManager::FindMovieReader(const char* extension, const QXGuid* guid) const
{
    return static_cast<QXMovieReader*>(FindReader(extension, guid, QXMovieReaders));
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
    struct CurrentPlugin
    {
        CurrentPlugin(QXPluginRecord*& current, QXPluginRecord* record) : current(current)
        {
            current = record;
        }
        ~CurrentPlugin() { current = nullptr; }
        QXPluginRecord*& current;
    } scope(currentPlugin, &record);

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

// A reader's options become members of a structure type, so that they can be edited like any parameter.
void QXPluginManager::RegisterReaderOptions(QXPluginRecord& record, QXEngineContext* context)
{
    const OwnedReader reader(record.reader->factory(record.indexInFile));
    if (reader == nullptr)
        return;
    record.reader->optionCount = reader->CountOptions();
    record.reader->capabilities = reader->GetCapabilities();
    if (record.reader->optionCount == 0)
        return;

    QXParameterManager& parameters = *context->GetParameterManager();
    JxArray<QXGuid> members;
    JxString names;
    for (int i = 0; i < record.reader->optionCount; ++i) {
        const JxString text = reader->DescribeOption(i);
        const int typeEnd = text.FindCharFrom(':');
        if (typeEnd < 0)
            continue;
        JxString type = text;
        type.KeepRange(0, typeEnd);
        JxString name;
        name.AssignTailOf(text, typeEnd + 1);
        JxString values;
        const int nameEnd = name.FindCharFrom(':');
        if (nameEnd >= 0) {
            values.AssignTailOf(name, nameEnd + 1);
            name.KeepRange(0, nameEnd);
        }

        QXGuid member = parameters.GetTypeGuidByName(type.CStr());
        const bool isFlags = type.CompareIgnoringCase("Flags") == 0;
        if (isFlags || type.CompareIgnoringCase("Enum") == 0) {
            member = context->GenerateGuid();
            if (isFlags)
                parameters.RegisterFlagsType(member, name.CStr(), values.CStr());
            else
                parameters.RegisterEnumType(member, name.CStr(), values.CStr());
            parameters.GetTypeRecordByGuid(member)->flags |= QXParameterTypeFlags::Hidden;
        }
        if (!members.IsEmpty())
            names.AppendChar(',');
        members.PushBack(member);
        names.AppendString(name);
    }

    record.reader->optionsType = context->GenerateGuid();
    JxString typeName = record.entry.description;
    typeName.AppendText(" Options Parameter");
    parameters.RegisterStructType(record.reader->optionsType, typeName.CStr(), names.CStr(), members);
    if (QXParameterTypeRecord* type = parameters.GetTypeRecordByGuid(record.reader->optionsType))
        type->flags |= QXParameterTypeFlags::Hidden;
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
    if (record.reader == nullptr || record.reader->optionsType == QXGuid{})
        return;
    QXParameterManager& parameters = *context->GetParameterManager();
    const QXStructDescription* options =
        parameters.GetStructDescription(parameters.GetTypeIndex(record.reader->optionsType));
    if (options == nullptr)
        return;
    const JxArray<QXGuid> members = options->types;
    parameters.UnregisterType(record.reader->optionsType);
    for (const QXGuid& member : members) {
        constexpr std::uint32_t MadeForReader =
            QXParameterTypeFlags::FlagSet | QXParameterTypeFlags::Enumeration;
        const QXParameterTypeRecord* type = parameters.GetTypeRecordByGuid(member);
        if (type != nullptr && (type->flags & MadeForReader) != 0)
            parameters.UnregisterType(member);
    }
    record.reader->optionsType = QXGuid{};
}

namespace {
template <typename Visit>
void ForEachObject(QXSceneFile& file, QXClassId classId, Visit visit)
{
    for (const int index : file.GetIndicesOfClass(classId)) {
        if (QXObject* object = file.GetContext()->GetObject(file.GetEntry(index)->id))
            visit(object);
    }
}
} // namespace

void QXPluginManager::MarkMediaReaders(QXSceneFile& file)
{
    bool usesGlobalSetting = false;
    const auto markReader = [this](const QXDataReader* reader) {
        if (reader != nullptr)
            MarkPluginUsed(reader->GetPluginEntry()->guid, reader->GetPluginEntry()->type);
        return reader != nullptr;
    };
    for (const QXClassId classId : {+QXClassIds::Texture, +QXClassIds::Sprite}) {
        ForEachObject(file, classId, [&](const QXObject* object) {
            const auto* media = dynamic_cast<const QXMediaObject*>(object);
            if (media == nullptr || markReader(media->GetMediaReader()))
                return;
            if (media->GetPictureSaveOption() == QXBitmapSaveMode::Encoded)
                MarkPluginUsed(media->GetPictureReaderGuid(), QXBitmapReaders);
            usesGlobalSetting =
                usesGlobalSetting || media->GetPictureSaveOption() == QXBitmapSaveMode::UseGlobal;
        });
    }
    if (usesGlobalSetting && file.GetContext()->GetBitmapSaveOptions() == QXBitmapSaveMode::Encoded)
        MarkPluginUsed(file.GetContext()->GetDefaultBitmapSettings()->reader, QXBitmapReaders);
    ForEachObject(file, QXClassIds::WaveSound, [&](const QXObject* object) {
        if (const auto* media = dynamic_cast<const QXMediaObject*>(object))
            markReader(media->GetMediaReader());
    });
}

void QXPluginManager::CollectFileDependencies(QXSceneFile* file)
{
    for (const std::unique_ptr<QXPluginCategory>& category : categories) {
        for (const std::unique_ptr<QXPluginRecord>& record : category->plugins)
            record->needed = false;
    }

    for (const JxString& included : file->GetIncludedFiles()) {
        const QXFileExtension extension(QXPathSplitter(included.CStr()).ExtensionPart());
        for (const int category : {QXBitmapReaders, QXSoundReaders, QXMovieReaders}) {
            if (QXPluginRecord* record = FindReaderRecord(extension.text, category)) {
                record->needed = true;
                break;
            }
        }
    }
    MarkMediaReaders(*file);
    for (const QXClassId classId :
         {+QXClassIds::ParameterLocal, +QXClassIds::ParameterOut, +QXClassIds::Parameter}) {
        ForEachObject(*file, classId, [](const QXObject* object) {
            const QXParameterTypeRecord* type = static_cast<const QXParameter*>(object)->GetType();
            if (type != nullptr && type->plugin != nullptr)
                type->plugin->needed = true;
        });
    }
    const QXAttributeManager& attributes = *file->GetContext()->GetAttributeManager();
    for (int type = 0; type < attributes.GetAttributeTypeCount(); ++type) {
        if (attributes.WasSaved(type) && attributes.GetAttributePlugin(type) != nullptr)
            attributes.GetAttributePlugin(type)->needed = true;
    }

    JxArray<QXGuid> usedDeclarations;
    ForEachObject(*file, QXClassIds::Behavior, [&](const QXObject* object) {
        const auto* behavior = static_cast<const QXBehavior*>(object);
        if ((behavior->GetFlagWord() & QXBehaviorFlags::BuildingBlock) == 0)
            return;
        const QXObjectDeclaration* declaration = QXFindObjectDeclaration(behavior->GetPrototypeGuid());
        if (declaration == nullptr)
            return;
        usedDeclarations.AddIfAbsent(declaration->GetGuid());
        if (QXPluginRecord* record = GetPluginRecord(QXBuildingBlocks, declaration->pluginIndex))
            record->needed = true;
        for (const QXGuid& manager : declaration->neededManagers)
            MarkPluginUsed(manager, QXManagers);
    });
    for (int i = 0; i < file->GetManagerDataCount(); ++i)
        MarkPluginUsed(file->GetManagerDataGuid(i), QXManagers);

    JxArray<QXPluginDependency>& dependencies = file->GetPluginDependencies();
    dependencies.Clear();
    for (int i = 0; i < categories.Count(); ++i) {
        QXPluginDependency dependency;
        dependency.category = i;
        for (const std::unique_ptr<QXPluginRecord>& record : categories[i]->plugins) {
            if (record->needed)
                dependency.guids.PushBack(record->entry.guid);
        }
        if (i == QXBuildingBlocks)
            dependency.guids.AppendArray(usedDeclarations);
        if (!dependency.guids.IsEmpty())
            dependencies.PushBack(dependency);
    }
}
