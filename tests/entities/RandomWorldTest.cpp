/*
 * Runs a long seeded chain of random operations on the objects of one context: creating, deleting,
 * copying, loading state, grouping, attaching, switching levels and clearing. At regular intervals
 * a walk over the whole world looks up, saves, measures and queries each object, so that leftover
 * pointers get followed. Both halves share the context of the fixture and one random generator.
 * Adding, dropping or moving a draw therefore changes the rest of the run.
 */
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "tests/support/RenderEngineTest.h"

#include <random>

namespace {
/// Objects of all classes that come and go. Whoever still points to one that has gone is found by the
/// sanitizer.
class RandomWorld : public RenderEngineTest
{
protected:
    RandomWorld()
    {
        // Classes without a create callback are left out, so that creation draws only from classes
        // that can be made. Id 0 is never tried.
        for (int id = 1; id < QXGetClassCount(); ++id) {
            if (QXGetClassRecord(id).callbacks.create != nullptr)
                classes.push_back(id);
        }
    }

    // Gives 0 to limit - 1. The limit must be above zero, as it is the divisor.
    int Below(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }

    /// Null when the class has no objects.
    template <class T = QXObject>
    T* Any(QXClassId id, bool includeDerived = true)
    {
        // The cast to T is unchecked, so the class id passed in must be that of T or of a class
        // derived from it.
        const JxArray<QXObject*>& objects = context->ListObjectsOfClass(id, includeDerived);
        return objects.IsEmpty() ? nullptr : static_cast<T*>(objects[Below(objects.Count())]);
    }

    QXDependencyOptions AnyOptions(QXDependencyMode mode)
    {
        QXDependencyOptions options = QXCopyDependencyOptions(mode);
        // The mode word becomes 0, 1 or 2 and each mask 0 to 7, so the three lowest bits of a mask
        // come up in varying combinations.
        options.modeWord = static_cast<std::uint32_t>(Below(3));
        for (std::uint32_t& mask : options.masks)
            mask = static_cast<std::uint32_t>(Below(8));
        return options;
    }

    void ChangeSomething();
    void LookAtEverything();

    // The fixed seed lets the same build repeat the same sequence after a failure.
    std::mt19937 random{1};
    std::vector<QXClassId> classes;
};

void RandomWorld::ChangeSomething()
{
    // All three picks are made before the case is known. In an empty world the object is null and
    // case 0 is forced, so the later cases can use it unchecked. The scene and the entity may
    // still be null.
    QXObject* object = Any(QXClassIds::Object);
    auto* entity = Any<RQX3dEntity>(QXClassIds::Entity3d);
    auto* scene = Any<QXScene>(QXClassIds::Scene);
    switch (object != nullptr ? Below(14) : 0) {
    // Four of the 14 values create, which lets the world grow against the deletions. Only the
    // names "0" to "8" are given, so many objects share one.
    case 0:
    case 1:
    case 2:
    case 3:
        context->CreateObject(classes[random() % classes.size()], std::to_string(Below(9)).c_str(),
                              static_cast<std::uint32_t>(Below(0x20)));
        break;
    case 4: {
        const QXDependencyOptions options = AnyOptions(QXDependencyMode::Delete);
        // Both ids may be of the same object, so the list can hold a duplicate. The count passed
        // on is 1 or 2.
        const QXObjectId ids[] = {object->GetId(), Any(QXClassIds::Object)->GetId()};
        context->DestroyObjects(ids, 1 + Below(2), static_cast<std::uint32_t>(Below(2)), &options);
        break;
    }
    case 5: {
        const QXDependencyOptions options = AnyOptions(QXDependencyMode::Copy);
        context->CopyObject(object, &options, QXCreationOptions::ActivateCopies, "_copy");
        break;
    }
    case 6:
    case 7:
    case 8: {
        // Others of the class refer to the same objects then.
        const std::unique_ptr<QXChunk> state = QXSaveObjectState(object, ~0u);
        // Derived classes are excluded because the state must go into an object of exactly the
        // same class. The pick may be the saved object itself.
        QXObject* other = Any(object->ClassId(), false);
        QXLoadObjectState(other, state.get());
        other->AfterLoad();
        break;
    }
    case 9:
        if (auto* group = Any<QXGroup>(QXClassIds::Group))
            group->AddObject(object);
        break;
    case 10:
        if (scene != nullptr && QXObjectDerivesFrom(object, QXClassIds::SceneObject))
            scene->InsertObject(static_cast<QXSceneObject*>(object), true);
        break;
    case 11:
        if (auto* level = Any<QXLevel>(QXClassIds::Level)) {
            context->SetCurrentLevel(level);
            level->AddScene(scene);
        }
        break;
    case 12:
        // The parent is drawn from the same entities, so it may be the entity itself or one of its
        // descendants.
        if (entity != nullptr)
            entity->AttachToParent(Any<RQX3dEntity>(QXClassIds::Entity3d));
        break;
    default:
        // Only the value 13 gets here. Without the id limit a clear comes about once in 14 * 40 =
        // 560 steps, or some 54 times in the run.
        if (Below(40) == 0 || context->GetObjectManager()->GetHighestId() > 3000) {
            object->AddObjectFlags(QXObjectFlags::SurvivesClearAll);
            context->ClearAll();
        }
    }
}

void RandomWorld::LookAtEverything()
{
    // Held by value, so the loop does not depend on the context's own list staying unchanged.
    const JxArray<QXObject*> objects = context->ListObjectsOfClass(QXClassIds::Object, true);
    for (QXObject* object : objects) {
        EXPECT_EQ(context->GetObject(object->GetId()), object);
        // Names are shared, so this asks only that some object is found when there is a name, and
        // none when there is not.
        EXPECT_EQ(context->FindObjectByName(object->GetName(), object->ClassId()) != nullptr,
                  object->GetName() != nullptr);
        // The results of these three calls are dropped; what counts is that they read the object
        // and what it points to.
        QXSaveObjectState(object, ~0u);
        object->MemorySize();
        object->ReferencesObject(objects[0], objects[0]->ClassId());
    }
}

TEST_F(RandomWorld, ForgetsWhatIsDeleted)
{
    for (int step = 1; step <= 30'000; ++step) {
        ChangeSomething();
        if (step % 250 == 0)
            LookAtEverything();
    }
}
} // namespace
