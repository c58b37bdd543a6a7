/*
 * Checks how entities keep their place while they are attached, moved, deleted and listed. Random
 * sequences of operations are compared with simple models that the tests compute themselves, and
 * small fixed trees cover single rules. The recurring question is which matrices may change: with
 * the keep argument an attached entity stays in place, while a moved one leaves its children
 * behind. Later tests look at the manager's node tree and at its list of moved entities, which
 * depends on the order of EndFrame and BeginFrame.
 */
#include "mathlib/math/JxTransform.h"
#include "tests/mathlib/RandomMath.h"
#include "tests/support/RenderEngineTest.h"

#include <algorithm>
#include <set>
#include <vector>

namespace {
using RenderFlags = QX3dRenderFlags;

// Without scale, which would grow beyond all bounds with each new parent.
JxMat4 Place(RandomMath& random)
{
    return JxMat4::Compose(random.Vec3(5.0f), {1.0f, 1.0f, 1.0f}, random.Rotation());
}

// The walk keeps no state but the last entity: null starts it, each result is passed back in, and
// null ends it. The top itself is not among the results.
std::vector<RQX3dEntity*> Below(const RQX3dEntity& top)
{
    std::vector<RQX3dEntity*> found;
    for (RQX3dEntity* entity = top.NextInHierarchy(nullptr); entity != nullptr;
         entity = top.NextInHierarchy(entity))
        found.push_back(entity);
    return found;
}

// Climbs from the entity to its root. An entity counts as standing below itself, and null stands
// below nothing, which is just what the cycle check further down needs.
bool StandsBelow(const RQX3dEntity* entity, const RQX3dEntity* top)
{
    for (; entity != nullptr; entity = entity->GetParentEntity()) {
        if (entity == top)
            return true;
    }
    return false;
}

class Entity3dHierarchy : public RenderEngineTest
{
protected:
    std::vector<RQX3dEntity*> CreateEntities(int count)
    {
        std::vector<RQX3dEntity*> entities;
        for (int i = 0; i < count; ++i)
            entities.push_back(CreateEntity());
        return entities;
    }
};

TEST_F(Entity3dHierarchy, MatricesAgreeAfterAnyOperation)
{
    RandomMath random;
    const std::vector<RQX3dEntity*> entities = CreateEntities(20);
    const auto any = [&] { return entities[random.Int(0, 19)]; };
    for (int step = 0; step < 3000; ++step) {
        RQX3dEntity* entity = any();
        // Null in about one case of five. For attaching it means no parent, for the other
        // operations no reference.
        RQX3dEntity* other = random.Int(0, 4) == 0 ? nullptr : any();
        const bool keep = random.Int(0, 1) == 1;
        // The places before the operation, by index, to tell afterwards who has moved.
        std::vector<JxMat4> worlds;
        for (const RQX3dEntity* each : entities)
            worlds.push_back(each->GetWorldTransform());
        const JxMat4 local = entity->GetLocalTransform();
        const int operation = random.Int(0, 6);
        switch (operation) {
        case 0:
        case 1: {
            // Attaching to itself or to one of its descendants would close a circle. Such a call
            // must return false and leave the parent as it was.
            const bool cycle = StandsBelow(other, entity);
            RQX3dEntity* const parent = entity->GetParentEntity();
            EXPECT_EQ(entity->AttachToParent(other, keep), !cycle);
            EXPECT_EQ(entity->GetParentEntity(), cycle ? parent : other);
            // A refused call changes nothing. An accepted one without keep leaves the local matrix
            // alone, so the entity jumps to a new place in the world under its new parent.
            if (cycle || !keep) {
                EXPECT_EQ(entity->GetLocalTransform(), local);
            }
            break;
        }
        case 2:
            entity->SetLocalTransform(Place(random), keep);
            break;
        case 3:
            entity->SetWorldTransform(Place(random), keep);
            break;
        case 4:
            entity->MoveBy(random.Vec3(1.0f), other, keep);
            break;
        case 5:
            // Asks for the inverse just before the move, so that an inverse remembered from the
            // old place would show up in the product check below.
            entity->GetWorldToLocal();
            entity->SetLocation(random.Vec3(5.0f), other, keep);
            break;
        case 6:
            entity->RotateAround(random.UnitVec3(), 1.0f, other, keep);
            break;
        }
        for (std::size_t i = 0; i < entities.size(); ++i) {
            const RQX3dEntity& each = *entities[i];
            // Nobody else moves when the children, or the place in the world, are to be kept.
            if (keep && (&each != entity || operation < 2)) {
                // When attaching, keep holds the entity itself in place; in the other operations
                // it holds all but the moved one. The comparison is exact, so a kept matrix may
                // not even pick up rounding errors.
                EXPECT_EQ(each.GetWorldTransform(), worlds[i]);
            }
            // The rule behind all operations: world equals local times the parent's world, and for
            // a root the two are the same.
            JxMat4 world = each.GetLocalTransform();
            if (const RQX3dEntity* parent = each.GetParentEntity())
                JxMultiplyAffineMatrices(world, parent->GetWorldTransform(), world);
            // Rounding errors add up over thousands of steps, so this check needs a tolerance.
            ExpectNear(world, each.GetWorldTransform(), 2e-3f);
            JxMat4 product;
            JxMultiplyAffineMatrices(product, each.GetWorldToLocal(), each.GetWorldTransform());
            ExpectNear(product, JxIdentityMatrix, 1e-3f);
        }
        // One wrong matrix would spoil all later steps, so the run ends at the first bad one and
        // names it.
        ASSERT_FALSE(HasFailure()) << "step " << step << ", operation " << operation;
    }
}

TEST_F(Entity3dHierarchy, WalkMeetsEveryDescendantOnceParentsFirst)
{
    RandomMath random;
    const std::vector<RQX3dEntity*> entities = CreateEntities(100);
    // Index 0 is never the child, so it stays a root. Attempts that would close a circle are
    // refused, and some entities may end up outside its tree.
    for (int step = 0; step < 400; ++step)
        entities[random.Int(1, 99)]->AttachToParent(entities[random.Int(0, 99)]);
    // Starts with the top, whose children are the first that the walk can meet.
    std::set<RQX3dEntity*> met = {entities[0]};
    for (RQX3dEntity* entity : Below(*entities[0])) {
        EXPECT_EQ(met.count(entity->GetParentEntity()), 1u);
        // A second meeting would make the insertion fail.
        EXPECT_TRUE(met.insert(entity).second);
    }
    // Works in both directions: descendants must have been met, and all others must not.
    for (RQX3dEntity* entity : entities)
        EXPECT_EQ(met.count(entity) == 1, StandsBelow(entity, entities[0]));
}

TEST_F(Entity3dHierarchy, ChildrenThatIgnoreTheirParentStay)
{
    const std::vector<RQX3dEntity*> entities = CreateEntities(3);
    entities[1]->AttachToParent(entities[0]);
    entities[2]->AttachToParent(entities[1]);
    entities[1]->ChangeRenderFlags(RenderFlags::IgnoresParent, 0);
    entities[0]->SetLocation({1.0f, 2.0f, 3.0f});
    JxVec3 position;
    // Entity 2 does not have the flag itself. It stays because its parent, entity 1, did not move.
    for (const int i : {1, 2}) {
        entities[i]->GetLocation(position);
        EXPECT_EQ(position, JxZeroVec3);
    }
}

TEST_F(Entity3dHierarchy, DeepHierarchiesMove)
{
    // A chain of 50000 levels. A move that called itself once per level could run out of stack
    // here.
    const std::vector<RQX3dEntity*> entities = CreateEntities(50000);
    for (std::size_t i = 1; i < entities.size(); ++i)
        entities[i]->AttachToParent(entities[i - 1]);
    entities[0]->MoveBy({1.0f, 0.0f, 0.0f});
    JxVec3 position;
    entities.back()->GetLocation(position);
    EXPECT_EQ(position, (JxVec3{1.0f, 0.0f, 0.0f}));
}

TEST_F(Entity3dHierarchy, ListedEntitiesBelowOthersKeepTheirParent)
{
    const std::vector<RQX3dEntity*> entities = CreateEntities(4);
    entities[1]->AttachToParent(entities[0]);
    entities[2]->AttachToParent(entities[1]);
    // Entity 2 comes before its own parent in the list. It must still stay below entity 1, which
    // takes it along, instead of becoming a direct child of entity 3.
    JxArray<QXObject*> list;
    for (const int i : {2, 1})
        list.PushBack(entities[i]);
    EXPECT_TRUE(entities[3]->AttachChildren(list));
    EXPECT_EQ(entities[1]->GetParentEntity(), entities[3]);
    EXPECT_EQ(entities[2]->GetParentEntity(), entities[1]);
}

TEST_F(Entity3dHierarchy, ShapesOfHierarchiesAreCompared)
{
    // Two roots with the children {leaf, parent of one} in different order, and a third with two leaves.
    const std::vector<RQX3dEntity*> e = CreateEntities(11);
    for (const auto& [child, parent] :
         {std::pair{1, 0}, {2, 0}, {3, 2}, {5, 4}, {6, 4}, {7, 5}, {9, 8}, {10, 8}})
        e[child]->AttachToParent(e[parent]);
    // The flag tells whether the order of children counts. Root 0 has the leaf first and root 4
    // has it second, so they match only while order is ignored.
    EXPECT_TRUE(e[0]->HasSameHierarchyShape(e[4], false));
    EXPECT_FALSE(e[0]->HasSameHierarchyShape(e[4], true));
    EXPECT_FALSE(e[0]->HasSameHierarchyShape(e[8], false));
    EXPECT_FALSE(e[0]->HasSameHierarchyShape(nullptr, false));
}

TEST_F(Entity3dHierarchy, DeletionsInAnyOrderLeaveRootsInPlace)
{
    RandomMath random;
    for (int round = 0; round < 20; ++round) {
        std::vector<RQX3dEntity*> entities = CreateEntities(30);
        for (std::size_t i = 1; i < entities.size(); ++i) {
            // The parent has a lower index, so no circle can arise and all 30 entities form one
            // tree.
            entities[i]->AttachToParent(entities[random.Int(0, static_cast<int>(i) - 1)]);
            entities[i]->MoveBy(random.Vec3(3.0f));
        }
        // Seeded with the round, so the order differs between rounds but not between runs of the
        // same library.
        std::shuffle(entities.begin(), entities.end(), std::mt19937(round));
        while (!entities.empty()) {
            const int count = random.Int(1, std::min<int>(5, entities.size()));
            JxArray<QXObjectId> ids;
            for (int i = 0; i < count; ++i) {
                // The id must be read now, as the entity is gone after the deletion.
                ids.PushBack(entities.back()->GetId());
                entities.pop_back();
            }
            std::vector<JxMat4> worlds;
            for (const RQX3dEntity* entity : entities)
                worlds.push_back(entity->GetWorldTransform());
            // A group of up to five goes at once and may hold parents together with their
            // children.
            context->DestroyObjects(ids.begin(), ids.Count());
            for (std::size_t i = 0; i < entities.size(); ++i) {
                EXPECT_EQ(entities[i]->GetWorldTransform(), worlds[i]);
                // The node tree must mirror the entities. Whoever lost its parent now hangs below
                // the root node of the manager and has kept its place in the world.
                EXPECT_EQ(entities[i]->GetNode().GetParent(), entities[i]->GetParentEntity() != nullptr
                                                                  ? &entities[i]->GetParentEntity()->GetNode()
                                                                  : &manager->GetRootNode());
            }
        }
        EXPECT_EQ(manager->GetRootNode().GetChildren().Count(), 0);
        // A frame begins with all entities of the round deleted, so nothing the manager remembers
        // may still point to them.
        manager->BeginFrame();
    }
}

TEST_F(Entity3dHierarchy, SurvivorsOfAClearAllStandAlone)
{
    const std::vector<RQX3dEntity*> entities = CreateEntities(3);
    RQX3dEntity* const survivor = entities[1];
    survivor->AddObjectFlags(QXObjectFlags::SurvivesClearAll);
    survivor->SetEntityFlags(QX3dEntityFlags::KeepsPreviousTransform);
    survivor->AttachToParent(entities[0]);
    entities[2]->AttachToParent(survivor);
    entities[0]->MoveBy({1.0f, 0.0f, 0.0f});
    // Deletes the entities above and below, which lack the flag.
    context->ClearAll();

    EXPECT_EQ(survivor->GetParentEntity(), nullptr);
    EXPECT_EQ(survivor->ChildCount(), 0);
    ASSERT_EQ(manager->GetRootNode().GetChildren().Count(), 1);
    EXPECT_EQ(manager->GetRootNode().GetChildren()[0], &survivor->GetNode());

    manager->BeginFrame();
    survivor->MoveBy({1.0f, 0.0f, 0.0f});
    // The parent's move had brought the survivor to x = 1. That is its place when the frame
    // begins, and the move to x = 2 afterwards must not overwrite it.
    EXPECT_EQ(survivor->GetPreviousWorldTransform().GetRow(3), (JxVec3{1.0f, 0.0f, 0.0f}));
    EXPECT_EQ(manager->GetMovedEntities().Count(), 1);
    // ClearAll spares this entity, so the test removes it explicitly.
    context->DestroyObject(survivor);
}

TEST_F(Entity3dHierarchy, MovedEntitiesAreListedUntilAFrameWithoutMove)
{
    RQX3dEntity* entity = CreateEntity();
    const auto frame = [&] {
        manager->EndFrame();
        manager->BeginFrame();
    };
    entity->MoveBy({1.0f, 0.0f, 0.0f});
    entity->MoveBy({1.0f, 0.0f, 0.0f});
    // Two moves in one frame give a single entry.
    EXPECT_EQ(manager->GetMovedEntities().Count(), 1);
    frame();
    EXPECT_EQ(manager->GetMovedEntities().Count(), 0);
    entity->MoveBy({1.0f, 0.0f, 0.0f});
    manager->EndFrame();
    // This move falls between the end of one frame and the start of the next. It must be noticed
    // although the entity is already listed, and so the entry survives BeginFrame once more.
    entity->MoveBy({1.0f, 0.0f, 0.0f});
    manager->BeginFrame();
    EXPECT_EQ(manager->GetMovedEntities().Count(), 1);
    frame();
    EXPECT_EQ(manager->GetMovedEntities().Count(), 0);
}

TEST_F(Entity3dHierarchy, VisibilityAndDrawOrderFollowTheFlags)
{
    const std::vector<RQX3dEntity*> entities = CreateEntities(2);
    entities[1]->AttachToParent(entities[0]);
    // The first argument names the flags to set, the second those to clear.
    entities[0]->ChangeRenderFlags(RenderFlags::HiddenWithChildren, RenderFlags::Shown);
    EXPECT_TRUE(entities[0]->HasObjectFlags(QXObjectFlags::HiddenWithChildren));
    EXPECT_FALSE(entities[0]->IsShown());
    EXPECT_FALSE(entities[1]->IsShown());
    entities[0]->SetVisibility(1);
    EXPECT_TRUE(entities[1]->IsShown());

    entities[0]->SetDrawOrder(20000);
    // The draw order is cut off at 10000.
    EXPECT_EQ(entities[0]->GetDrawOrder(), 10000);
    entities[0]->SetDrawOrder(5);
    entities[0]->ChangeRenderFlags(0, RenderFlags::DrawnFirst);
    // Draw order and flag are tied together: taking the flag away turns the 5 into 0.
    EXPECT_EQ(entities[0]->GetDrawOrder(), 0);
}
} // namespace
