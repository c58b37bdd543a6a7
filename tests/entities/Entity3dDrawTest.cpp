/*
 * Checks drawing, culling, callbacks and ray tests of 3d entities without a real device. The
 * fixture holds a fake view whose projection and viewport give simple numbers, and helpers build
 * entities around one triangle. A test places such an entity, calls Draw and then reads what
 * arrived in the shared RasterizerRecorder or in the lists of the view. The recorder gathers draws
 * until they are cleared, so tests that count the draws of several passes clear it before each
 * one. Ray tests use the same triangles but need no view.
 */
#include "animation/QXSkin.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/mesh/RQXMesh.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/scene/RenderBatcher.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

namespace {

using DrawFlags = QX3dDrawFlags;
using RenderFlags = QX3dRenderFlags;

/// Looks along z from the origin at a square of 100 by 100 pixels, 45 degrees to each side.
class Entity3dDraw : public RenderEngineTest
{
protected:
    Entity3dDraw() : view(*manager, context)
    {
        view.rasterizerContext->ApplyViewport({0, 0, 100, 100, 0.0f, 1.0f});
        // The angle is 90 degrees in radians, with the near plane at 1 and the far plane at 100. A
        // point at x and depth z lands on pixel 50 + 50 * x / z, so x = -1 at z = 10 gives 45.
        view.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                             JxMat4::MakeProjection(1.5707964f, 1.0f, 1.0f, 100.0f));
    }

    /// One face of two units at z = 0 that looks back along z.
    QXMesh* CreateTriangle()
    {
        QXMesh* const mesh = Create<QXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(3);
        // The long side runs from (-1, 1) to (1, -1), so (-0.5, -0.5) is well inside. Mirrored in
        // x, the triangle has (0.5, -0.5) inside instead. The ray tests below aim at these two
        // points.
        mesh->SetVertexPosition(0, {-1.0f, -1.0f, 0.0f});
        mesh->SetVertexPosition(1, {-1.0f, 1.0f, 0.0f});
        mesh->SetVertexPosition(2, {1.0f, -1.0f, 0.0f});
        mesh->SetFaceCount(1);
        mesh->SetFaceVertexIndices(0, 0, 1, 2);
        return mesh;
    }

    RQX3dEntity* CreateShape(const JxVec3& position)
    {
        RQX3dEntity* const entity = CreateEntity("shape");
        entity->SelectMesh(CreateTriangle());
        entity->SetLocation(position);
        return entity;
    }

    /// The triangle, all of it moved by the bone.
    RQX3dEntity* CreateSkinned(RQX3dEntity* bone)
    {
        RQX3dEntity* const entity = CreateEntity("skinned");
        entity->SelectMesh(CreateTriangle());
        HangOnBone(*entity, bone);
        return entity;
    }

    // Built after the base fixture, whose manager and context its constructor uses.
    FakeRenderContext view;
};

/// Appends its argument to the test's text.
std::string calls;
// Each callback gets a letter as its argument, so the order of calls can be read as a word. The
// text outlives a single draw and has to be cleared before the next one is judged.
void Note(QXRenderContext*, RQXRenderObject*, std::intptr_t argument)
{
    calls += static_cast<char>(argument);
}

TEST_F(Entity3dDraw, TellsWhetherAnythingIsInView)
{
    struct Case
    {
        JxVec3 position;
        bool visible, inside, outside;
    };
    // At z = 10 the view reaches 10 units to each side. The triangle reaches one unit from its
    // centre, so x = 0 is fully inside, x = 10 spans 9 to 11 and crosses the edge, and x = 30 is
    // outside. The last one is behind the viewpoint.
    for (const Case& test :
         {Case{{0.0f, 0.0f, 10.0f}, true, true, false}, Case{{10.0f, 0.0f, 10.0f}, true, false, false},
          Case{{30.0f, 0.0f, 10.0f}, false, false, true}, Case{{0.0f, 0.0f, -10.0f}, false, false, true}}) {
        SCOPED_TRACE(test.position.x);
        // With a mesh of its own, and as the only thing below a parent.
        RQX3dEntity* const entity = CreateShape(test.position);
        RQX3dEntity* const parent = CreateEntity();
        entity->AttachToParent(parent);
        EXPECT_EQ(entity->TestFrustum(&view, 0), test.visible);
        // The parent has no mesh, so its answer can only come from the child below it.
        EXPECT_EQ(parent->TestFrustumHierarchy(&view), test.visible);
        // Both calls leave their outcome on the entity they were made for. An entity across the
        // edge is neither fully inside nor fully outside.
        for (const RQX3dEntity* tested : {entity, parent}) {
            EXPECT_EQ(tested->WasFullyInside(), test.inside);
            EXPECT_EQ(tested->WasFullyOutside(), test.outside);
        }
    }
    EXPECT_FALSE(CreateShape({0.0f, 0.0f, 10.0f})->TestFrustum(nullptr, 0));

    RQX3dEntity* const empty = CreateShape({0.0f, 0.0f, 10.0f});
    empty->GetActiveMesh()->ClearGeometry(false);
    // Without vertices there is no box to test, so the entity counts as not in view although its
    // place is.
    EXPECT_FALSE(empty->TestFrustum(&view, 0));
    const JxBox box{{1.0f, 1.0f, 1.0f}, {-1.0f, -1.0f, -1.0f}};
    // A forced box takes the place of the missing geometry and makes the entity visible to the
    // test again.
    empty->ForceBox(&box, true);
    EXPECT_TRUE(empty->TestFrustum(&view, 0));
}

TEST_F(Entity3dDraw, KnowsWhereItIsOnTheScreen)
{
    RQX3dEntity* const entity = CreateShape({0.0f, 0.0f, 10.0f});
    EXPECT_TRUE(entity->Draw(&view, DrawFlags::ExtentsMask));
    JxRect extents;
    entity->GetScreenExtents(extents);
    // The left edge is 50 - 50 * 1 / 10 = 45. Pixel rows grow downwards, so the lower edge at y =
    // -1 lands on 50 + 5 = 55.
    EXPECT_NEAR(extents.left, 45.0f, 0.01f);
    EXPECT_NEAR(extents.bottom, 55.0f, 0.01f);
    ASSERT_EQ(view.extents.size(), 1u);
    EXPECT_EQ(view.extents[0].entity, entity);
    EXPECT_EQ(view.extents[0].screen, extents);

    // A view within the picture keeps a list instead.
    EXPECT_TRUE(entity->Draw(&view, 0));
    // Exactly one entry: the draw with the extents flag above has added nothing to this list.
    EXPECT_EQ(view.drawnObjects, std::vector{entity});
}

TEST_F(Entity3dDraw, SkipsWhatIsOutOfView)
{
    view.listsDraws = true;
    RQX3dEntity* const entity = CreateShape({0.0f, 0.0f, -10.0f});
    // Being out of view is not a failure. Draw returns false only in the two cases at the end of
    // this test: nothing to draw, and no context.
    EXPECT_TRUE(entity->Draw(&view, 0));
    EXPECT_TRUE(RasterizerRecorder::Instance().draws.empty());
    entity->SetForcedBlending(true);
    EXPECT_TRUE(entity->Draw(&view, 0));
    ASSERT_EQ(view.draws.size(), 2u);
    // The prefix lengths, 15 and 39, end right after the word "Skipped", so whatever the view
    // writes behind it does not matter.
    EXPECT_EQ(view.draws[0].substr(0, 15), "shape : Skipped");
    EXPECT_EQ(view.draws[1].substr(0, 39), "shape (as transparent Object) : Skipped");

    EXPECT_FALSE(CreateEntity()->Draw(&view, 0)) << "nothing to draw";
    EXPECT_FALSE(entity->Draw(nullptr, 0));
}

TEST_F(Entity3dDraw, CallbacksRunAroundTheMeshOrInItsPlace)
{
    RQX3dEntity* const entity = CreateShape({0.0f, 0.0f, 10.0f});
    // Returns the letters of the callbacks followed by the number of recorded draws: "ba1" means
    // before, after and one mesh drawn.
    const auto draw = [&] {
        RasterizerRecorder::Instance().draws.clear();
        calls.clear();
        EXPECT_TRUE(entity->Draw(&view, 0));
        return calls + std::to_string(RasterizerRecorder::Instance().draws.size());
    };
    EXPECT_EQ(draw(), "1");
    entity->AddBeforeDrawCallback(Note, 'b');
    entity->AddAfterDrawCallback(Note, 'a');
    EXPECT_EQ(draw(), "ba1");
    entity->SetDrawOverride(Note, 'o');
    // The override replaces the drawing of the mesh, hence no recorded draw, but the callbacks
    // around it still run.
    EXPECT_EQ(draw(), "boa0");
    entity->AddBeforeDrawCallback(
        [](QXRenderContext*, RQXRenderObject* object, std::intptr_t) { object->ClearDrawCallbacks(); }, 0);
    // The new callback runs after 'b' and removes every callback, itself included, in the middle
    // of the draw. The override and 'a' are gone by the time their turn comes, so the mesh is
    // drawn normally.
    EXPECT_EQ(draw(), "b1") << "the list may go while it is used";
    EXPECT_EQ(draw(), "1");
}

TEST_F(Entity3dDraw, SkinnedEntitiesAreWhereTheirBonesTakeThem)
{
    RQX3dEntity* const bone = CreateEntity();
    RQX3dEntity* const entity = CreateSkinned(bone);
    // Only the bone moves. The entity itself stays at the origin, so culling by the entity's own
    // place would give the wrong answer.
    bone->SetLocation({0.0f, 0.0f, -50.0f});
    entity->Draw(&view, 0);
    EXPECT_TRUE(RasterizerRecorder::Instance().draws.empty()) << "behind the viewpoint";
    bone->SetLocation({0.0f, 0.0f, 10.0f});
    entity->Draw(&view, 0);
    ASSERT_EQ(RasterizerRecorder::Instance().draws.size(), 1u);
    // The mesh has z = 0, and the bone adds 10.
    EXPECT_EQ(RasterizerRecorder::Instance().draws[0].vertices.at(0).position.z, 10.0f);

    const auto isHitAt = [&](float z) {
        // With the segment flag only hits between the two points count, so a hit proves that the
        // triangle is within one unit of z.
        return entity->IntersectRay({-0.5f, -0.5f, z - 1}, {-0.5f, -0.5f, z + 1}, nullptr, nullptr,
                                    QXRayFlags::Segment) != 0;
    };
    EXPECT_TRUE(isHitAt(10.0f));
    bone->SetLocation({0.0f, 0.0f, -50.0f});
    // The last draw had the bone at 10. The ray test must therefore work out the vertices from the
    // present bones and not reuse those of the last draw.
    EXPECT_TRUE(isHitAt(-50.0f)) << "whether it has been drawn there or not";
}

TEST_F(Entity3dDraw, SkinnedEntitiesShowTheirOuterSideWhateverIsMirrored)
{
    const TempFolder folder;
    const std::string file = folder.File("scene");
    const auto expectSeen = [&](RQX3dEntity& entity, bool isMirrored) {
        RasterizerRecorder::Instance().draws.clear();
        entity.Draw(&view, 0);
        ASSERT_EQ(RasterizerRecorder::Instance().draws.size(), 1u);
        // Mirroring turns the order of the corners around. The inverse winding state makes up for
        // it, so that the same side stays the visible one.
        EXPECT_EQ(RasterizerRecorder::Instance().draws[0].State(QXRenderStateId::InverseWinding), isMirrored);
        const float x = isMirrored ? 0.5f : -0.5f;
        EXPECT_EQ(entity.IntersectRay({x, -0.5f, 0.0f}, {x, -0.5f, 1.0f}, nullptr), 1);
        // This ray starts at z = 20 and runs back towards the triangle at 10, meeting the side
        // that faces away.
        EXPECT_EQ(entity.IntersectRay({x, -0.5f, 20.0f}, {x, -0.5f, 19.0f}, nullptr), 0) << "from behind";
    };
    struct Case
    {
        bool entity, bone, parent; ///< which are mirrored
        bool isSeen;
    };
    // The last value is passed on as the expected mirroring. It is true when exactly one of bone
    // and parent is mirrored, since the parent's scale also acts on the bone. The entity's own
    // scale changes nothing, because the bones alone place the vertices.
    for (const Case& test :
         {Case{false, false, false, false}, Case{true, false, false, false}, Case{false, true, false, true},
          Case{true, true, false, true}, Case{false, false, true, true}, Case{true, true, true, false}}) {
        SCOPED_TRACE(testing::Message() << test.entity << test.bone << test.parent);
        RQX3dEntity* const parent = CreateEntity();
        RQX3dEntity* const bone = CreateEntity();
        RQX3dEntity* const entity = CreateSkinned(bone);
        // The bone is placed and scaled only after the skin hangs on it, so these changes move the
        // vertices.
        bone->SetLocation({0.0f, 0.0f, 10.0f});
        parent->AttachChild(bone);
        parent->AttachChild(entity);
        const auto mirror = [](RQX3dEntity* what, bool isMirrored) {
            what->SetScalingXYZ(isMirrored ? -1.0f : 1.0f, 1.0f, 1.0f);
        };
        mirror(entity, test.entity);
        mirror(bone, test.bone);
        mirror(parent, test.parent);
        expectSeen(*entity, test.isSeen);

        ASSERT_EQ(SaveObjects(file, {parent, bone, entity}), 0);
        RQX3dEntity* loaded = nullptr;
        for (QXObject* object : SceneFileReader(file).LoadInto(*context)) {
            // Parent and bone have no name, and a std::string must not be made from a null
            // pointer.
            if (object->GetName() != nullptr && std::string(object->GetName()) == "skinned")
                loaded = static_cast<RQX3dEntity*>(object);
        }
        ASSERT_NE(loaded, nullptr);
        expectSeen(*loaded, test.isSeen);
    }
}

TEST_F(Entity3dDraw, MirroredEntitiesTurnTheWindingForTheirOwnDrawing)
{
    RQX3dEntity* const entity = CreateShape({0.0f, 0.0f, 10.0f});
    entity->ChangeRenderFlags(RenderFlags::Mirrored, 0);
    // The flag has to invert whatever state is set, not simply switch it on, and the old value has
    // to be back after the draw.
    for (const std::uint32_t winding : {0u, 1u}) {
        view.rasterizerContext->WriteRenderState(QXRenderStateId::InverseWinding, winding);
        RasterizerRecorder::Instance().draws.clear();
        entity->Draw(&view, 0);
        ASSERT_EQ(RasterizerRecorder::Instance().draws.size(), 1u);
        EXPECT_EQ(RasterizerRecorder::Instance().draws[0].State(QXRenderStateId::InverseWinding),
                  1u - winding);
        // Neither of the valid values, so a read that wrote nothing would be noticed.
        std::uint32_t after = 2;
        view.rasterizerContext->ReadRenderState(QXRenderStateId::InverseWinding, after);
        EXPECT_EQ(after, winding);
    }
}

TEST_F(Entity3dDraw, RaysMeasureInTheFrameTheyAreGivenIn)
{
    RQX3dEntity* const entity = CreateShape({0.0f, 0.0f, 10.0f});
    entity->SetScalingXYZ(2.0f, 2.0f, 2.0f);
    RQX3dEntity* const reference = CreateEntity();
    reference->SetScalingXYZ(5.0f, 5.0f, 5.0f);
    struct Case
    {
        const RQX3dEntity* reference;
        JxVec3 origin, end;
        float distance;
    };
    // The plane is at world z = 10. The reference scaled by 5 makes that 10 / 5 = 2, and in the
    // entity's own frame the ray runs from z = -5 to the triangle at 0, which is 5. The second
    // point gives only the direction: its distance from the origin is 4 or 9 and does not enter
    // the result.
    for (const Case& test : {Case{nullptr, {-0.5f, -0.5f, 0.0f}, {-0.5f, -0.5f, 4.0f}, 10.0f},
                             Case{reference, {-0.1f, -0.1f, 0.0f}, {-0.1f, -0.1f, 4.0f}, 2.0f},
                             Case{entity, {-0.25f, -0.25f, -5.0f}, {-0.25f, -0.25f, 4.0f}, 5.0f}}) {
        QXRayHit hit;
        EXPECT_EQ(entity->IntersectRay(test.origin, test.end, &hit, test.reference), 1);
        EXPECT_EQ(hit.entity, entity);
        EXPECT_EQ(hit.viewpoint, test.reference);
        EXPECT_NEAR(hit.distance, test.distance, 1e-4f);
        // The hit record is optional; the count of hits must be the same without it.
        EXPECT_EQ(entity->IntersectRay(test.origin, test.end, nullptr, test.reference), 1);
    }
    EXPECT_EQ(entity->IntersectRay({5.0f, 5.0f, 0.0f}, {5.0f, 5.0f, 1.0f}, nullptr), 0);
    EXPECT_EQ(CreateEntity()->IntersectRay({}, {0.0f, 0.0f, 1.0f}, nullptr), 0);
}

} // namespace
