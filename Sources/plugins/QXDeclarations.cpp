#include "Sources/plugins/QXDeclarations.h"

#include "behavior/QXBehaviorPrototype.h"
#include "behavior/QXObjectDeclaration.h"

#include <new>

JxHashMap<QXGuid, QXObjectDeclaration*>& QXDeclarationTable()
{
    static JxHashMap<QXGuid, QXObjectDeclaration*> table(16);
    return table;
}

QXObjectDeclaration* QXNewObjectDeclaration(const char* name)
{
    return new (std::nothrow) QXObjectDeclaration(name);
}

QXObjectDeclaration* QXFindObjectDeclaration(const QXGuid& guid)
{
    QXObjectDeclaration* const* declaration = QXDeclarationTable().FindValue(guid);
    return declaration != nullptr ? *declaration : nullptr;
}

QXBehaviorPrototype* QXNewBehaviorPrototype(const char* name)
{
    return new (std::nothrow) QXBehaviorPrototype(name);
}

QXBehaviorPrototype* QXGetPrototype(const QXGuid& guid)
{
    QXObjectDeclaration* declaration = QXFindObjectDeclaration(guid);
    if (declaration == nullptr || declaration->prototype != nullptr ||
        declaration->prototypeFactory == nullptr)
        return declaration != nullptr ? declaration->prototype.get() : nullptr;
    QXBehaviorPrototype* made = nullptr;
    const int result = declaration->prototypeFactory(made);
    std::unique_ptr<QXBehaviorPrototype> prototype(made);
    if (result != 0 || prototype == nullptr)
        return nullptr;
    prototype->Compact();
    prototype->SetDeclarationGuid(declaration->GetGuid());
    prototype->SetTargetClass(declaration->GetTargetClass());
    declaration->prototype = std::move(prototype);
    return declaration->prototype.get();
}

void QXDeleteObjectDeclarations()
{
    for (const auto& entry : QXDeclarationTable())
        delete entry.value;
    QXDeclarationTable().Clear();
}
