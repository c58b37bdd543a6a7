/*
 * Checks places as containers and as neighbours: portal links, the passage computed where two
 * places touch, copying, and the way through a scene file. The fixture creates two places and a
 * door, and AddBox gives a place some extent through the vertices of a child's mesh. A link
 * belongs to both ends, so the tests change it on one place and read it from the other. The scene
 * file test makes a new context halfway; after that, objects are looked up by name.
 */
#include "entities/grids/RQXPlace.h"

#include "Sources/files/QXFile.h"
#include "Sources/objects/QXDependencyContext.h"
#include "entities/RQXCamera.h"
#include "geometry/mesh/QXMesh.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <limits>

namespace {
class Place : public RenderEngineTest
{
protected:
    Place() : hall(CreatePlace("Hall")), yard(CreatePlace("Yard")), door(CreateEntity("Door"))
    {
        // LinkPortal ignores an entity without this flag, as the first test shows with another
        // one.
        door->SetEntityFlags(QX3dEntityFlags::Portal);
    }

    RQXPlace* CreatePlace(const char* name) { return Create<RQXPlace>(QXClassIds::Place, name); }

    /// The corners of a box, as the vertices of a mesh somewhere inside the place.
    void AddBox(RQXPlace* place, const JxVec3& low, const JxVec3& high)
    {
        auto* const mesh = Create<QXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(8);
        // The low three bits of i choose between low and high for x, y and z: i = 5 is binary 101
        // and gives high.x, low.y, high.z. The corners are relative to low, and the location set
        // below moves them back, so the entity's transform counts in the result.
        for (int i = 0; i < 8; ++i)
            mesh->SetVertexPosition(
                i, JxVec3{i & 1 ? high.x : low.x, i & 2 ? high.y : low.y, i & 4 ? high.z : low.z} - low);
        mesh->PositionsChanged();
        RQX3dEntity* const entity = CreateEntity();
        entity->SelectMesh(mesh);
        entity->SetLocation(low);
        place->AttachChild(entity);
    }

    RQXPlace* hall;
    RQXPlace* yard;
    RQX3dEntity* door;
};

TEST_F(Place, LinksJoinBothPlaces)
{
    // Not null at first, to show that PortalLinkAt leaves it alone when there is no such link.
    RQX3dEntity* portal = hall;
    hall->LinkPortal(yard, CreateEntity("No portal"));
    hall->LinkPortal(nullptr, door);
    EXPECT_EQ(hall->PortalLinkCount(), 0);
    EXPECT_EQ(hall->PortalLinkAt(0, portal), nullptr);
    EXPECT_EQ(portal, hall);

    for (int i = 0; i < 2; ++i)
        hall->LinkPortal(yard, door);
    EXPECT_EQ(hall->PortalLinkCount(), 1);
    // The hall made the link, and the yard has it too.
    EXPECT_EQ(yard->PortalLinkAt(0, portal), hall);
    EXPECT_EQ(portal, door);
    EXPECT_TRUE(hall->ReferencesObject(yard, QXClassIds::Place));

    EXPECT_TRUE(yard->UnlinkPortal(hall, door));
    EXPECT_FALSE(yard->UnlinkPortal(hall, door));
    // A null portal is accepted, unlike a null place. It joins the two directly, and this one link
    // then covers the door as well.
    yard->LinkPortal(hall, nullptr);
    yard->LinkPortal(hall, door); // they are open to each other already
    EXPECT_EQ(yard->PortalLinkCount(), 1);

    // The yard has to drop its link here, or it would keep pointing to a destroyed place.
    context->DestroyObject(hall);
    EXPECT_EQ(yard->PortalLinkCount(), 0);
}

TEST_F(Place, FindsWhereItMeetsAnother)
{
    JxMat4 passage;
    AddBox(hall, {0, 0, 0}, {200, 20, 10});
    AddBox(yard, {202, 0, 0}, {300, 20, 10});
    EXPECT_FALSE(hall->ComputePassageTo(nullptr, passage));
    EXPECT_FALSE(hall->ComputePassageTo(yard, passage)) << "there is a gap";
    AddBox(yard, {200.05f, 0, 0}, {210, 20, 10});
    AddBox(yard, {200, 0, 0}, {205, 20, 10});
    ASSERT_TRUE(hall->ComputePassageTo(yard, passage));

    const JxVec3 center = passage.GetRow(3);
    EXPECT_NEAR(center.x, 200, 0.1f);
    EXPECT_NEAR(center.y, 10, 1e-3f);
    EXPECT_NEAR(center.z, 5, 1e-3f);
    // Flat where the two touch, with a little room around.
    JxVec3 reach;
    // Rows 0 to 2 span half of the passage's box. Summing their absolute parts gives the half size
    // along an axis, whichever row points that way: for y, 20 / 2 and 0.1 of room make 10.1.
    for (int row = 0; row < 3; ++row)
        for (int axis = 0; axis < 3; ++axis)
            reach[axis] += std::abs(passage.GetRow(row)[axis]);
    EXPECT_NEAR(reach.x, 0.1f, 0.05f);
    EXPECT_NEAR(reach.y, 10.1f, 0.05f);
    EXPECT_NEAR(reach.z, 5.1f, 0.05f);
}

TEST_F(Place, LargePlacesFitTogetherLessExactly)
{
    JxMat4 passage;
    AddBox(hall, {0, 0, 0}, {400, 20, 10});
    AddBox(yard, {400.5f, 0, 0}, {1000, 20, 10});
    // A gap of 0.5 passes here, while 2 was too much between the smaller places.
    EXPECT_TRUE(hall->ComputePassageTo(yard, passage));
    // Nothing makes sense of a place without end.
    yard->ChildAt(0)->MoveBy({0, std::numeric_limits<float>::infinity(), 0});
    EXPECT_FALSE(hall->ComputePassageTo(yard, passage));
}

TEST_F(Place, CopiesTakeTheirThingsIn)
{
    RQX3dEntity* const table = CreateEntity("Table");
    RQX3dEntity* const cup = CreateEntity("Cup");
    hall->AttachChild(table);
    table->AttachChild(cup);
    // The cup gets its new table before the table gets its new hall.
    QXDependencyContext walk(context, QXDependencyMode::Copy);
    const QXObjectId ids[] = {cup->GetId(), table->GetId(), hall->GetId()};
    walk.AddObjects(ids, 3);
    walk.Copy(nullptr);
    const auto* const newCup = static_cast<RQX3dEntity*>(walk.GetCopy(cup));
    ASSERT_NE(newCup, cup);
    EXPECT_EQ(newCup->GetOwningPlace(), walk.GetCopy(hall));
    EXPECT_EQ(cup->GetOwningPlace(), hall);
}

TEST_F(Place, ComesBackFromASceneFileWithWhatIsInside)
{
    hall->SetLocation({5, 0, 0});
    RQX3dEntity* const table = CreateEntity("Table");
    table->SetLocation({7, 0, 0});
    hall->AttachChild(table);
    EXPECT_FALSE(yard->AttachChild(hall)) << "places have no parent";
    EXPECT_EQ(table->GetOwningPlace(), hall);
    hall->LinkPortal(yard, door);
    auto* const camera = Create<RQXCamera>(QXClassIds::Camera, "Eye");
    hall->SetReferenceCamera(camera);
    hall->SetVisibility(2);
    hall->SetPriority(0);

    const TempFolder folder;
    // The table is not listed; it has to come along as the hall's child.
    ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {hall, yard, door}), 0);
    MakeContext();
    SceneFileReader(folder.File("scene.zko")).LoadInto(*context);
    const auto find = [this](const char* name, QXClassId classId = QXClassIds::Entity3d) {
        return context->FindObjectByName(name, classId);
    };
    auto* const loaded = static_cast<RQXPlace*>(find("Hall", QXClassIds::Place));
    ASSERT_TRUE(loaded);
    ASSERT_EQ(loaded->ChildCount(), 1);
    EXPECT_EQ(loaded->ChildAt(0), find("Table"));
    EXPECT_EQ(loaded->ChildAt(0)->GetOwningPlace(), loaded);
    EXPECT_EQ(loaded->GetWorldTransform().GetRow(3), (JxVec3{5, 0, 0}));
    // Attaching kept the table's place in the world, so this is 7 and not 5 + 7 = 12.
    EXPECT_EQ(loaded->ChildAt(0)->GetWorldTransform().GetRow(3), (JxVec3{7, 0, 0}));
    EXPECT_FALSE(loaded->ChildAt(0)->IsShown());
    EXPECT_EQ(loaded->GetPriority(), 0);
    EXPECT_EQ(loaded->GetReferenceCamera(), find("Eye", QXClassIds::Camera));
    RQX3dEntity* portal = nullptr;
    EXPECT_EQ(loaded->PortalLinkAt(0, portal), find("Yard", QXClassIds::Place));
    EXPECT_EQ(portal, find("Door"));

    // It also comes back to the origin.
    loaded->SetWorldTransform(JxIdentityMatrix);
    QXSceneFile file(context);
    // Loading this state must undo the later move, so a transform equal to the identity still has
    // to take effect.
    const std::unique_ptr<QXChunk> atOrigin = loaded->SaveState(&file, ~0u);
    loaded->SetLocation({5, 0, 0});
    EXPECT_EQ(loaded->LoadState(atOrigin.get(), &file), 0);
    EXPECT_EQ(loaded->GetWorldTransform(), JxIdentityMatrix);
}
} // namespace
