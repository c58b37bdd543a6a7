/*
 * Creates a declaration by name and refreshes one in place from another, field by field.
 */
#include "behavior/QXObjectDeclaration.h"

#include "behavior/QXBehaviorPrototype.h"

QXObjectDeclaration::QXObjectDeclaration(const char* name) : name(name)
{}

// Defined here because deleting the prototype needs the complete class, which the header only
// declares ahead.
QXObjectDeclaration::~QXObjectDeclaration() = default;

void QXObjectDeclaration::UpdateFrom(const QXObjectDeclaration& newer)
{
    targetClass = newer.targetClass;
    prototypeFactory = newer.prototypeFactory;
    version = newer.version;
    description = newer.description;
    pluginCategory = newer.pluginCategory;
    authorGuid = newer.authorGuid;
    authorName = newer.authorName;
    categoryPath = newer.categoryPath;
    name = newer.name;
    pluginIndex = newer.pluginIndex;
    neededManagers = newer.neededManagers;
}
