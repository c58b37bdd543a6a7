// The saved form of entities, word by word: a fault that saving and loading share would get through every
// test that only compares the two.

#include "Sources/objects/QXObjectState.h"
#include "animation/QXSkin.h"
#include "entities/RQXCamera.h"
#include "entities/curves/RQXCurve.h"
#include "entities/curves/RQXCurvePoint.h"
#include "geometry/mesh/QXMesh.h"
#include "tests/support/AnimationTest.h"
#include "tests/support/ChunkSections.h"

namespace {
// All bits set, so that no section is left out by the choice of what to save.
constexpr std::uint32_t WholeState = ~0u;

class SavedWords : public AnimationTest
{};

TEST_F(SavedWords, OfMeshesAnimationsAndSkins)
{
    RQX3dEntity* const entity = CreateEntity();
    QXMesh* const other = Create<QXMesh>(QXClassIds::Mesh);
    QXMesh* const mesh = Create<QXMesh>(QXClassIds::Mesh);
    mesh->SetVertexCount(1);
    QXBlendShapeData shapes;
    shapes.names.PushBack("Smile");
    mesh->SetBlendShapes(shapes);
    entity->AttachMesh(other);
    // The mesh was not attached before, yet it is expected in the saved list, so selecting also
    // adds it.
    entity->SelectMesh(mesh);
    entity->SetShapeWeight(0, 0.5f);
    const RQXObjectAnimation* const animation = CreateObjectAnimation(entity);

    RQX3dEntity* const bone = CreateEntity();
    QXSkin* const skin = entity->MakeSkin();
    skin->StoreObjectBindMatrix(JxMat4::Compose({1, 2, 3}, {1, 1, 1}, {}));
    skin->ResizeBones(1);
    skin->FetchBoneRecord(0)->AttachBoneEntity(bone);
    // Any number that stands out will do, as it only has to reappear behind the bone's id.
    skin->FetchBoneRecord(0)->StoreReservedWord(9);
    skin->FetchBoneRecord(0)->StoreBindMatrix(JxMat4::Compose({4, 5, 6}, {1, 1, 1}, {}));
    skin->ResizeVertices(1);
    QXSkinVertexData* const vertex = skin->FetchVertexRecord(0);
    vertex->StoreInitialPosition({7, 8, 9});
    vertex->ResizeInfluences(2);
    vertex->StoreWeight(0, 0.75f);
    vertex->StoreWeight(1, 0.25f);
    // Only the second influence gets a bone index; the first keeps 0, which the expected words
    // show as 0, 1.
    vertex->StoreBone(1, 1);
    skin->ResizeNormals(1);
    skin->StoreNormal(0, {0, 1, 0});
    skin->SetMatrixMode(QXSkinMatrixMode::World);

    const std::unique_ptr<QXChunk> chunk = QXSaveObjectState(entity, WholeState);
    // The selected mesh comes first, then the count of 2 and the meshes in the order they were
    // added.
    EXPECT_EQ(SectionOf(*chunk, 0x4000), WordsOf(mesh->GetId(), 2, other->GetId(), mesh->GetId()));
    EXPECT_EQ(SectionOf(*chunk, 0x4FAE17D7), WordsOf(1, 0.5f));
    EXPECT_EQ(SectionOf(*chunk, 0x2000), WordsOf(1, animation->GetId()));
    // The object's matrix takes 16 words, with the translation 1, 2, 3 in the last row. Then come
    // the bone count, the bone's id, its reserved word and its matrix. The last line has one
    // vertex with two influences: its position, both weights, then both bone indices.
    EXPECT_EQ(SectionOf(*chunk, 0x200000),
              WordsOf(1.0f, 0, 0, 0, 0, 1.0f, 0, 0, 0, 0, 1.0f, 0, 1.0f, 2.0f, 3.0f, 1.0f, // of the entity
                      1, bone->GetId(), 9,                                                 //
                      1.0f, 0, 0, 0, 0, 1.0f, 0, 0, 0, 0, 1.0f, 0, 4.0f, 5.0f, 6.0f, 1.0f, // of the bone
                      1, 2, 7.0f, 8.0f, 9.0f, 0.75f, 0.25f, 0, 1));
    // The single normal 0, 1, 0 is stored without a count in front.
    EXPECT_EQ(SectionOf(*chunk, 0x1000), WordsOf(0, 1.0f, 0));
    EXPECT_EQ(SectionOf(*chunk, 0x220000), WordsOf(QXSkinMatrixMode::World));
}

TEST_F(SavedWords, OfCurvesAndTheirPoints)
{
    auto* const curve = Create<RQXCurve>(QXClassIds::Curve);
    auto* const point = Create<RQXCurvePoint>(QXClassIds::CurvePoint);
    curve->AddPoint(point);
    curve->SetFitCoefficient(0.5f);
    curve->SetSegmentCount(20);
    point->SetAutoTangents(false);
    // The values set here all differ, so that two swapped fields would show in the saved words.
    point->SetTcbTension(0.25f);
    point->SetTcbContinuity(0.5f);
    point->SetTcbBias(0.75f);
    const JxVec3 in = {1, 2, 3}, out = {4, 5, 6};
    point->WriteTangents(&in, &out);
    const std::unique_ptr<QXChunk> ofCurve = QXSaveObjectState(curve, WholeState);
    // One point and its id come first, then the coefficient and the segment count. The test does
    // not set the last word itself.
    EXPECT_EQ(SectionOf(*ofCurve, 0xFFC00000), WordsOf(1, point->GetId(), 0.5f, 20, 1));
    const std::unique_ptr<QXChunk> ofPoint = QXSaveObjectState(point, WholeState);
    // Curve and point refer to each other by id, each in its own section. The incoming tangent is
    // stored ahead of the outgoing one.
    EXPECT_EQ(SectionOf(*ofPoint, 0x10000000),
              WordsOf(curve->GetId(), 1, 0, 0.25f, 0.5f, 0.75f, 1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f));
}

TEST_F(SavedWords, OfCamerasAndTheirTargets)
{
    auto* const camera = Create<RQXTargetCamera>(QXClassIds::TargetCamera);
    RQX3dEntity* const target = CreateEntity();
    camera->SetAimTarget(target);
    camera->SetAspect(1024, 768);
    camera->SetOrthoZoom(2);
    const std::unique_ptr<QXChunk> chunk = QXSaveObjectState(camera, WholeState);
    // Written as a plain number, so renumbering the classes, which would change the saved form,
    // fails here.
    EXPECT_EQ(chunk->OwnerClass(), 35);
    // The aspect shares one word, with the width in the low 16 bits and the height above: 768 *
    // 65536 + 1024 = 50332672. The zoom of 2 is set above, while 1, 0.5, 1 and 4000 are what a new
    // camera has, so changing those defaults breaks this line.
    EXPECT_EQ(SectionOf(*chunk, 0xFC00000), WordsOf(1, 0.5f, 2.0f, 768 << 16 | 1024, 1.0f, 4000.0f));
    EXPECT_EQ(SectionOf(*chunk, 0x10000000), WordsOf(target->GetId()));
}
} // namespace
