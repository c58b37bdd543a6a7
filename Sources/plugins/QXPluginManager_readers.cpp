#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/pictures/QXBitmapReader.h"
#include "Sources/pictures/QXMovieReader.h"
#include "Sources/plugins/QXPluginManager.h"
#include "behavior/sounds/QXSoundInterfaces.h"

QXDataReader* QXPluginManager::CreateReaderByGuid(const QXGuid& guid, int category) const
{
    const QXPluginRecord* record = FindPlugin(guid, category);
    const auto getReader =
        record != nullptr ? reinterpret_cast<QXReaderFactory>(FindFunction(*record, "QXGetReader")) : nullptr;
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

// A reader's options become members of a structure type, so that they can be edited like any parameter.
void QXPluginManager::RegisterReaderOptions(QXPluginRecord& record, QXEngineContext* context)
{
    const QXReaderPtr<QXDataReader> reader(record.reader->factory(record.indexInFile));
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

void QXPluginManager::UnregisterReaderOptions(QXPluginRecord& record, QXEngineContext* context)
{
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
