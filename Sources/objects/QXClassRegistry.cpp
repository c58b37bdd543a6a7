/*
 * Keeps the process-wide table of classes, indexed by class id, and derives from it who descends
 * from whom, which options apply by default and which deletions a class hears about. Registration
 * only stores a record with its callbacks. QXBuildClassHierarchy then fills in the rest in a fixed
 * order: ancestors, descendants, the register callbacks, the shared option masks and last the
 * inherited notifications. The callbacks write into the records through the setters further down.
 * Until a build has run, a newly registered class has no ancestors, not even itself.
 */
#include "Sources/objects/QXClassRegistry.h"

#include "Sources/objects/QXClassDefinition.h"
#include "Sources/objects/QXObject.h"

#include <algorithm>

namespace {
struct Registry
{
    JxArray<QXClassRecord> table;
    QXClassId idCount = QXClassIds::FirstFree;
    QXDependencyOptions copy;
    QXDependencyOptions remove;
    QXDependencyOptions replace;
    QXDependencyOptions save;
};

Registry& TheRegistry()
{
    static Registry registry;
    return registry;
}

JxArray<QXClassRecord>& QXClassTable()
{
    return TheRegistry().table;
}

void Unite(JxBitSet& into, const JxBitSet& other)
{
    for (int i = 0; i < QXClassTable().Count(); ++i) {
        if (other.TestBit(i))
            into.SetBit(i);
    }
}

QXClassRecord* ParentOf(const QXClassRecord& record)
{
    // Parent 0 means a root class; a parent beyond the table is treated the same way.
    const bool known = record.parent != 0 && record.parent < static_cast<QXClassId>(QXClassTable().Count());
    return known ? &QXClassTable()[static_cast<int>(record.parent)] : nullptr;
}

void ComputeAncestors(QXClassId id)
{
    QXClassRecord& record = QXClassTable()[static_cast<int>(id)];
    if (id == 0 || record.buildMark)
        return;
    // Marked before the recursion, so that a circle of parents ends here instead of recursing
    // without end.
    record.buildMark = true;
    record.depth = 1;
    if (const QXClassRecord* parent = ParentOf(record)) {
        // The parent must be finished first, since its set is copied whole. With root 3, child 5
        // and grandchild 8, class 8 gets the ancestors {3, 5, 8} and depth 3.
        ComputeAncestors(record.parent);
        record.ancestors = parent->ancestors;
        record.depth = parent->depth + 1;
    }
    record.ancestors.SetBit(static_cast<int>(id));
}

void ComputeNotifications(QXClassId id)
{
    QXClassRecord& record = QXClassTable()[static_cast<int>(id)];
    if (id == 0 || record.buildMark)
        return;
    record.buildMark = true;
    record.notifications = record.ownNotifications;
    if (const QXClassRecord* parent = ParentOf(record)) {
        ComputeNotifications(record.parent);
        // The class keeps what its own callback asked for and adds the parent's finished set, so
        // it hears whatever its base hears.
        Unite(record.notifications, parent->notifications);
    }
}

void CollectDefaults()
{
    Registry& registry = TheRegistry();
    const int count = QXClassTable().Count();
    for (QXDependencyOptions* options : {&registry.copy, &registry.remove, &registry.replace, &registry.save})
        options->masks.Resize(count);
    // Only these two mode words are set by a build. Replace and save start with NoOptions from the
    // struct and keep the word they have.
    registry.copy.modeWord = QXDependencyOptions::UseMasks;
    registry.remove.modeWord = QXDependencyOptions::NoOptions;
    for (int i = 0; i < count; ++i) {
        const QXClassRecord& record = QXClassTable()[i];
        registry.copy.masks[i] = record.copyDefault;
        registry.remove.masks[i] = record.deleteDefault;
        registry.replace.masks[i] = record.replaceDefault;
        registry.save.masks[i] = record.saveDefault;
    }
}
} // namespace

void QXRegisterClass(const char* name, QXClassId id, QXClassId parent, const QXClassCallbacks& callbacks)
{
    if (id >= static_cast<QXClassId>(QXClassTable().Count()))
        QXClassTable().Resize(static_cast<int>(id) + 1);
    // A fresh record replaces the old one whole, so registering an id again also drops its flags,
    // defaults and ancestors until the next build.
    QXClassRecord record;
    record.name = name;
    record.parent = parent == id ? 0 : parent;
    record.callbacks = callbacks;
    QXClassTable()[static_cast<int>(id)] = record;
}

QXClassId QXAllocateClassId()
{
    QXClassId& idCount = TheRegistry().idCount;
    // The id gets no record here. Until the caller registers it, the table's count stays the same
    // and a second call answers the same id.
    const QXClassId id =
        std::max<QXClassId>(QXClassIds::FirstFree, static_cast<QXClassId>(QXClassTable().Count()));
    if (id >= idCount)
        idCount = id + 1;
    return id;
}

void QXBuildClassHierarchy()
{
    QXClassTable().Resize(std::max<int>(QXClassIds::FirstFree, QXClassTable().Count()));
    for (QXClassRecord& record : QXClassTable()) {
        record.buildMark = false;
        for (JxBitSet* set :
             {&record.ancestors, &record.descendants, &record.ownNotifications, &record.notifications})
            set->ClearAll();
        // Unlike the GUID, flags and default masks aren't reset: without a callback that sets
        // them, they keep their values from before.
        record.parameterGuid = QXGuid{};
    }

    const QXClassId count = static_cast<QXClassId>(QXClassTable().Count());
    for (QXClassId id = 0; id < count; ++id)
        ComputeAncestors(id);
    for (QXClassId id = 0; id < count; ++id) {
        QXClassRecord& record = QXClassTable()[static_cast<int>(id)];
        record.descendants.SetBit(static_cast<int>(id));
        // Turns the ancestor sets around: bit 3 in the ancestors of class 8 becomes bit 8 in the
        // descendants of class 3.
        for (QXClassId ancestor = 0; ancestor < count; ++ancestor) {
            if (record.ancestors.TestBit(static_cast<int>(ancestor)))
                QXClassTable()[static_cast<int>(ancestor)].descendants.SetBit(static_cast<int>(id));
        }
    }

    // The callbacks must wait until all descendant sets are complete, because
    // QXAddClassNotification expands a class to its descendants. The marks left by the ancestor
    // pass are cleared for ComputeNotifications, which uses the same field.
    for (int i = 0; i < QXClassTable().Count(); ++i) {
        QXClassTable()[i].buildMark = false;
        if (QXClassTable()[i].callbacks.registerClass != nullptr)
            QXClassTable()[i].callbacks.registerClass();
    }
    CollectDefaults();
    for (QXClassId id = 0; id < count; ++id)
        ComputeNotifications(id);
}

void QXClearClassTable()
{
    // Only the records go; the id count and the four option sets stay as they are.
    QXClassTable().Free();
}

bool QXClassDerivesFrom(QXClassId derived, QXClassId base)
{
    return derived < static_cast<QXClassId>(QXClassTable().Count()) &&
           QXClassTable()[static_cast<int>(derived)].ancestors.TestBit(static_cast<int>(base));
}

bool QXObjectDerivesFrom(const QXObject* object, QXClassId base)
{
    return object != nullptr && QXClassDerivesFrom(object->ClassId(), base);
}

bool QXIsSceneOrLevel(const QXObject* object)
{
    return QXObjectDerivesFrom(object, QXClassIds::Scene) || QXObjectDerivesFrom(object, QXClassIds::Level);
}

QXClassId QXGetClassIdCount()
{
    return TheRegistry().idCount;
}

int QXGetClassCount()
{
    return QXClassTable().Count();
}

QXClassRecord& QXGetClassRecord(QXClassId id)
{
    // There is no range check: the id must be below QXGetClassCount(). Registering a class may
    // resize the table, so don't keep the reference across that.
    return QXClassTable()[static_cast<int>(id)];
}

QXGuid QXGetClassParameterGuid(QXClassId id)
{
    return id < static_cast<QXClassId>(QXClassTable().Count()) ? QXGetClassRecord(id).parameterGuid
                                                               : QXGuid{};
}

void QXSetClassParameterGuid(QXClassId id, const QXGuid& guid)
{
    QXGetClassRecord(id).parameterGuid = guid;
}

void QXSetClassFlags(QXClassId id, std::uint32_t flags)
{
    QXGetClassRecord(id).flags = flags;
}

void QXSetClassDependencyDefault(QXClassId id, std::uint32_t mask, QXDependencyMode mode)
{
    // Changes only the record. The masks that walks read are refreshed from it by CollectDefaults,
    // at the next build.
    QXClassRecord& record = QXGetClassRecord(id);
    switch (mode) {
    case QXDependencyMode::Copy:
        record.copyDefault = mask;
        break;
    case QXDependencyMode::Delete:
        record.deleteDefault = mask;
        break;
    case QXDependencyMode::Replace:
        record.replaceDefault = mask;
        break;
    case QXDependencyMode::Save:
        record.saveDefault = mask;
        break;
    default:
        break;
    }
}

void QXAddClassNotification(QXClassId listener, QXClassId deleted)
{
    // Each descendant is entered by itself: if 5 and 8 derive from 3, listening to 3 sets bits 3,
    // 5 and 8. A build clears ownNotifications before it runs the callbacks, so an entry made
    // outside them is lost.
    Unite(QXGetClassRecord(listener).ownNotifications, QXGetClassRecord(deleted).descendants);
}

QXDependencyOptions* QXGetDependencyOptions(QXDependencyMode mode)
{
    Registry& registry = TheRegistry();
    switch (mode) {
    case QXDependencyMode::Copy:
    case QXDependencyMode::CopyDefaults:
        return &registry.copy;
    case QXDependencyMode::Delete:
        return &registry.remove;
    case QXDependencyMode::Replace:
        return &registry.replace;
    case QXDependencyMode::Save:
        return &registry.save;
    default:
        return nullptr;
    }
}

QXDependencyOptions QXCopyDependencyOptions(QXDependencyMode mode)
{
    const QXDependencyOptions* options = QXGetDependencyOptions(mode);
    return options != nullptr ? *options : QXDependencyOptions{};
}

void QXApplyClassDefinition(const QXClassDefinition& definition)
{
    QXSetClassParameterGuid(definition.id, definition.parameterGuid);
    QXSetClassFlags(definition.id, definition.flags);
    for (const QXClassId other : definition.toldOf) {
        if (other != 0)
            QXAddClassNotification(definition.id, other);
    }
    // Slot 0 goes with mode value 1 and slot 3 with mode value 4; QXDependencyOptionCountOf undoes
    // the same shift.
    for (std::uint32_t mode = 0; mode < std::size(definition.dependencyDefaults); ++mode) {
        QXSetClassDependencyDefault(definition.id, definition.dependencyDefaults[mode],
                                    static_cast<QXDependencyMode>(mode + 1));
    }
}

const char* QXDependencyOptionNameOf(const QXClassDefinition& definition, int option, QXDependencyMode mode)
{
    if (option < 0 || option >= static_cast<int>(std::size(definition.options)))
        return nullptr;
    const QXDependencyOptionName& entry = definition.options[option];
    return entry.copyOnly && mode != QXDependencyMode::Copy ? nullptr : entry.name;
}

int QXDependencyOptionCountOf(const QXClassDefinition& definition, QXDependencyMode mode)
{
    // The subtraction is unsigned: mode 0 wraps to 4294967295, fails the range test and gives 0,
    // as does mode 5 with index 4.
    const std::uint32_t index = static_cast<std::uint32_t>(mode) - 1;
    return index < std::size(definition.optionCounts) ? definition.optionCounts[index] : 0;
}
