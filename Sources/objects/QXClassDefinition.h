#pragma once

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObject.h"
#include "mathlib/containers/QXGuid.h"
#include "mathlib/memory/JxMemoryPools.h"

#include <new>
#include <utility>

/// A dependency option of a class, by which users choose what goes along in a copy, a deletion or a save.
struct QXDependencyOptionName
{
    const char* name = nullptr;
    bool copyOnly = false;
};

/// One class as data. Tables of these are registered with QXRegisterClassTable.
struct QXClassDefinition
{
    const char* name;
    QXClassId id;
    QXClassId parent;
    const char* typeName;
    QXGuid parameterGuid{};
    QXObject* (*create)(QXEngineContext* context) = nullptr; ///< null while the class can't make objects
    void (*release)(QXEngineContext* context, QXObject* object) = nullptr;
    std::uint32_t flags = 0;
    QXClassId toldOf[6] = {};                 ///< classes whose deletions this one hears about
    std::uint32_t dependencyDefaults[4] = {}; ///< copy, delete, replace, save
    int optionCounts[4] = {};                 ///< copy, delete, replace, save
    QXDependencyOptionName options[3] = {};
};

/// Makes an object in the context's pools, or on the heap without a context.
template <class T>
QXObject* QXCreateObjectOf(QXEngineContext* context)
{
    if (context == nullptr)
        return new T(nullptr);
    JxMemoryPools* pools = context->GetMemoryPools();
    void* block = pools->AllocateObject(sizeof(T));
    if (block == nullptr)
        return nullptr;
    try {
        return ::new (block) T(context);
    } catch (...) {
        pools->FreeObject(sizeof(T), block);
        throw;
    }
}

/// Ends an object made by QXCreateObjectOf with the same context.
template <class T>
void QXReleaseObjectOf(QXEngineContext* context, QXObject* object)
{
    if (object == nullptr)
        return;
    T* exact = static_cast<T*>(object);
    if (context == nullptr) {
        delete exact;
        return;
    }
    exact->~T();
    context->GetMemoryPools()->FreeObject(sizeof(T), exact);
}

void QXApplyClassDefinition(const QXClassDefinition& definition);
const char* QXDependencyOptionNameOf(const QXClassDefinition& definition, int option, QXDependencyMode mode);
int QXDependencyOptionCountOf(const QXClassDefinition& definition, QXDependencyMode mode);

/// Registers every row of a static table.
template <const auto& Table>
void QXRegisterClassTable()
{
    const auto registerRow = []<std::size_t Row>(std::integral_constant<std::size_t, Row>) {
        QXClassCallbacks callbacks;
        callbacks.registerClass = [] { QXApplyClassDefinition(Table[Row]); };
        callbacks.create = Table[Row].create;
        callbacks.release = Table[Row].release;
        callbacks.typeName = [] { return Table[Row].typeName; };
        callbacks.dependencyOptionName = [](int option, QXDependencyMode mode) {
            return QXDependencyOptionNameOf(Table[Row], option, mode);
        };
        callbacks.dependencyOptionCount = [](QXDependencyMode mode) {
            return QXDependencyOptionCountOf(Table[Row], mode);
        };
        QXRegisterClass(Table[Row].name, Table[Row].id, Table[Row].parent, callbacks);
    };
    [&]<std::size_t... Rows>(std::index_sequence<Rows...>)
    {
        (registerRow(std::integral_constant<std::size_t, Rows>{}), ...);
    }
    (std::make_index_sequence<std::size(Table)>{});
}
