#include "Sources/QXEngineContext.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/objects/QXMediaObject.h"
#include "Sources/plugins/QXDataReader.h"
#include "Sources/plugins/QXDeclarations.h"
#include "Sources/plugins/QXPluginManager.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXObjectDeclaration.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypeRecord.h"
#include "mathlib/files/QXPathSplitter.h"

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
    for (int category = 0; category < GetCategoryCount(); ++category) {
        for (int i = 0; i < GetPluginCount(category); ++i)
            GetPluginRecord(category, i)->needed = false;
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
    for (int category = 0; category < GetCategoryCount(); ++category) {
        QXPluginDependency dependency;
        dependency.category = category;
        for (int i = 0; i < GetPluginCount(category); ++i) {
            if (GetPluginRecord(category, i)->needed)
                dependency.guids.PushBack(GetPluginRecord(category, i)->entry.guid);
        }
        if (category == QXBuildingBlocks)
            dependency.guids.AppendArray(usedDeclarations);
        if (!dependency.guids.IsEmpty())
            dependencies.PushBack(dependency);
    }
}
