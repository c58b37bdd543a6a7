#pragma once

#include "Sources/QXTypes.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

#include <memory>

class QXBehaviorPrototype;

/// Builds the prototype of a declared building block; 0 for success.
using QXPrototypeFactory = int (*)(QXBehaviorPrototype*& prototype);

/// How a plug-in declares one building block. Texts given by pointer stay the plug-in's.
struct QXObjectDeclaration
{
    explicit QXObjectDeclaration(const char* name);
    ~QXObjectDeclaration();

    void SetDeclarationGuid(const QXGuid& value) { guid = value; }
    const QXGuid& GetGuid() const { return guid; }
    void SetDescriptionText(const char* text) { description = text; }
    void SetCategoryPath(const char* text) { categoryPath = text; }
    void SetPluginCategory(int index) { pluginCategory = index; }
    void SetAuthorKey(const QXGuid& value) { authorGuid = value; }
    void SetAuthorLabel(const char* text) { authorName = text; }
    void SetVersionNumber(std::uint32_t value) { version = value; }
    std::uint32_t GetVersionNumber() const { return version; }
    void SetTargetClass(QXClassId classId) { targetClass = classId; }
    QXClassId GetTargetClass() const { return targetClass; }
    void SetPrototypeFactory(QXPrototypeFactory factory) { prototypeFactory = factory; }

    /// Takes over all but the identity and the prototype of a newer declaration of the same object.
    void UpdateFrom(const QXObjectDeclaration& newer);

    QXGuid guid{};
    QXClassId targetClass = QXClassIds::Object; ///< of the objects that the block applies to
    QXPrototypeFactory prototypeFactory = nullptr;
    std::uint32_t version = ~0u;
    const char* description = nullptr;
    std::unique_ptr<QXBehaviorPrototype> prototype; ///< once it was asked for
    int pluginCategory = 4;
    QXGuid authorGuid{};
    const char* authorName = nullptr;
    const char* categoryPath = nullptr;
    JxString name;
    int pluginIndex = -1; ///< of the declaring plug-in within its category
    JxArray<QXGuid> neededManagers;
};
