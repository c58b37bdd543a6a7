/*
 * Each seed draws a mesh and a list of steps, then plays the list in two fresh worlds: once whole,
 * and once without the steps of one companion, such as saving or copying. Both worlds must end in
 * the same picture. Look turns the recorded draw calls into triangles named by texture coordinates
 * instead of vertex numbers, so the twins can be compared even when their vertices were
 * renumbered. The whole world's picture is also held against the bounding box and a picking ray.
 * Steps and dice are drawn before anything is played, which keeps the twins in step.
 */
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectState.h"
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "animation/controllers/QXMorphController.h"
#include "behavior/scenes/QXScene.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "tests/meshmod/MeshBehaviorsTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <random>
#include <set>

namespace {
/// What a mesh can have, or go through, without looking different in the end.
enum class Companion
{
    Drawings, ///< in between
    // Fewer rendered vertices and geomorphing; Play goes back to the full count before it looks.
    Levels,
    Shapes,
    Renumbering,
    // The entity shows the mesh of a block for a while, until the block is destroyed.
    WorkingCopies,
    Copies,
    Files,
    Sharing, ///< with an entity that has a skin or an expression of its own
    Frames,
    Count
};
// Indexed by the value of Companion, so the order must be the same as there.
constexpr const char* CompanionNames[] = {"drawings",    "levels of detail", "blend shapes",
                                          "renumbering", "working copies",   "copies",
                                          "files",       "sharing",          "frames"};

/// What the mesh has from the beginning, in all twins.
enum class Nature
{
    Plain,
    // Has morph keys at 0 and 10; Play ends at time 10, whatever times were applied before.
    Animated,
    Skinned,
    Smiling,
    Count
};

struct Step
{
    int companion; ///< -1 for what all twins do
    int action;
    // Raw random numbers, drawn once with the step. Each action reduces them as it needs, and both
    // twins read the same ones.
    std::array<unsigned, 4> dice;
};

constexpr int Columns = 4;
// A grid of 4 by 4 cells: 25 vertices and 32 faces.
constexpr int Vertices = (Columns + 1) * (Columns + 1);

/// A corner is known by the texture coordinates of its vertex, which no other vertex has.
int KeyOf(const JxVec2& uv)
{
    // Coordinates are tenths, so column 3 in row 2 has (0.3, 0.2) and the key 203. Rounding
    // swallows the small errors of the floats.
    return static_cast<int>(std::lround(uv.x * 10)) + 100 * static_cast<int>(std::lround(uv.y * 10));
}

struct Corner
{
    int key;
    JxVec3 position; ///< in the world
    JxVec3 normal;
    std::uint32_t color;
};
/// The drawn triangles by their keys and the layer or material that they show.
using Picture = std::multimap<std::array<int, 4>, std::array<Corner, 3>>;

std::string Compare(const Picture& one, const Picture& other, bool withNormals)
{
    if (one.size() != other.size())
        return std::to_string(one.size()) + " triangles, not " + std::to_string(other.size());
    // Equal sizes let both be walked in step, and the ordering by key makes the twins' triangles
    // meet whatever order they were drawn in.
    for (auto a = one.begin(), b = other.begin(); a != one.end(); ++a, ++b) {
        if (a->first != b->first)
            return "corners " + std::to_string(a->first[0]) + "," + std::to_string(a->first[1]) + "," +
                   std::to_string(a->first[2]) + " of " + std::to_string(a->first[3]) + ", not " +
                   std::to_string(b->first[0]) + "," + std::to_string(b->first[1]) + "," +
                   std::to_string(b->first[2]) + " of " + std::to_string(b->first[3]);
        for (std::size_t i = 0; i < 3; ++i) {
            const Corner& left = a->second[i];
            const Corner& right = b->second[i];
            // The tolerance grows with the distance from the origin. Written as a negated "less
            // than", the test also reports positions that are not numbers.
            if (!(JxLengthVec3(left.position - right.position) < 0.002f * (1 + JxLengthVec3(right.position))))
                return "corner " + std::to_string(left.key) + " is " +
                       std::to_string(JxLengthVec3(left.position - right.position)) + " away";
            if (left.color != right.color)
                return "the colour of " + std::to_string(left.key) + " differs";
            if (withNormals && !(JxLengthVec3(left.normal - right.normal) < 0.03f))
                return "the normal of " + std::to_string(left.key) + " differs by " +
                       std::to_string(JxLengthVec3(left.normal - right.normal));
        }
    }
    return {};
}

class RandomMesh : public MeshBehaviorsTest, public testing::WithParamInterface<int>
{
protected:
    /// Does what the seed says, in a world of its own, but for the steps with that companion.
    Picture Play(int left);

    void MakeWorld();
    void MakeMesh();
    void MakeAnimation();
    void MakeSkin(RQX3dEntity& of);
    void MakeShapes(unsigned die);
    void Do(const Step& step);
    void Change(int action, const std::array<unsigned, 4>& dice);
    void Accompany(Companion companion, int action, const std::array<unsigned, 4>& dice);
    void Reset(unsigned which);
    void ChangeFrame(unsigned die);
    int KeyOfFace(int face);
    int KeyOfVertex(int vertex);
    QXMaterial* MaterialOf(unsigned number);
    void Draw(RQX3dEntity& what);
    Picture Look(RQX3dEntity& what);
    std::string TryBoundsAndPicks(const Picture& picture);
    std::string TryWithout(int companion);

    // Asked for anew each time, because copies, files and working copies put another mesh, or even
    // another entity, in place.
    QXMesh& Mesh() { return *entity->GetActiveMesh(); }
    static std::string Number(unsigned die, float from, float to)
    {
        // Steps of a thousandth: a die of 1500 between -1 and 1 counts as 500 and gives 0. The
        // upper end itself is not reached.
        return std::to_string(from + (to - from) * static_cast<float>(die % 1000) * 0.001f);
    }
    // Goes through the text of Number, so a value used directly is the same as one that a block
    // reads from its input.
    static float Between(unsigned die, float from, float to) { return std::stof(Number(die, from, to)); }

    Nature nature = Nature::Plain;
    bool hasLayer = false; ///< with triangles of its own, which copies and files don't have
    // Normals are compared only if this is set; positions and colours are compared in any case.
    bool keepsNormals = false;
    bool isPrelit = false;
    bool hasTangents = false;
    bool hasOwnNormals = false;
    bool resetsLevel = false; ///< copies and loaded objects have no first state
    bool resetsShape = false; ///< before deformations
    // Filled once for a seed and replayed from the start in each world.
    std::vector<Step> steps;
    QXObjectAnimation* animation = nullptr;
    // Renewed from the skin before each step, since a copied or loaded skin may point to another
    // bone.
    RQX3dEntity* bone = nullptr;
    RQX3dEntity* sharer = nullptr;
    // Belongs to the current context and is renewed with it.
    std::unique_ptr<FakeRenderContext> eye;
    std::array<QXMaterial*, 3> materials{};
    TempFolder folder;
};

void RandomMesh::MakeWorld()
{
    // The old context must let go of the render context before that is destroyed, and both have to
    // go before MakeContext sets up the next world.
    if (eye != nullptr)
        context->SetMainRenderContext(nullptr);
    eye.reset();
    MakeContext();
    level = Create<QXLevel>(QXClassIds::Level, "Level");
    context->SetCurrentLevel(level);
    entity = Create<RQX3dEntity>(QXClassIds::Object3d, "Entity");
    eye = std::make_unique<FakeRenderContext>(*static_cast<RQXRenderManager*>(context->GetRenderManager()));
    context->SetMainRenderContext(eye.get());
    // The tiny scale brings any position of the test close to the middle of the view, and 0.5 puts
    // the depth between the near and far ends, so nothing is left out for being out of sight.
    JxMat4 projection; // all is in view
    for (int axis = 0; axis < 3; ++axis)
        projection[axis][axis] = 1e-6f;
    projection[3][2] = 0.5f;
    eye->rasterizerContext->SetTransform(QXTransformKind::Projection, projection);
    // These pointers led into the world that was just given up.
    animation = nullptr;
    sharer = nullptr;
    auto* frame = Create<RQX3dEntity>(QXClassIds::Object3d, "Frame");
    frame->SetLocalTransform(
        JxMat4::Compose({3, 1, -2}, {1.5f, 1.5f, 1.5f}, JxQuat::FromAxisAngle(JxAxisY, 0.7f)));
    // The negative scale turns the winding around, which the change of frame and the picture have
    // to cope with.
    auto* mirror = Create<RQX3dEntity>(QXClassIds::Object3d, "Mirror");
    mirror->SetLocalTransform(JxMat4::Compose({-1, 2, 0}, {-1, 1, 1}, JxQuat::FromAxisAngle(JxAxisX, 0.4f)));
    bone = Create<RQX3dEntity>(QXClassIds::Object3d, "Bone");
    // The mesh comes first: the animation, the skin and the shapes are made from its vertices.
    MakeMesh();
    if (nature == Nature::Animated)
        MakeAnimation();
    if (nature == Nature::Skinned) {
        MakeSkin(*entity);
        // Moved after the skin was bound, so the skin really bends the mesh.
        bone->SetLocalTransform(JxMat4::Compose({1, 2, 3}, {1, 1, 1}, JxQuat::FromAxisAngle(JxAxisZ, 0.5f)));
    }
    if (nature == Nature::Smiling) {
        MakeShapes(0x5A5A5A);
        entity->SetShapeWeight(0, 0.5f);
        entity->SetShapeWeight(1, 0.8f);
    }
    Draw(*entity); // a skin keeps the normals of its first drawing
    if (!resetsShape)
        return;
    for (QXSceneObject* object : {static_cast<QXSceneObject*>(entity), static_cast<QXSceneObject*>(&Mesh()),
                                  static_cast<QXSceneObject*>(animation)}) {
        if (object == nullptr)
            continue;
        // The flag has to be set before the object enters the scene for its first state to be
        // stored then; Reset loads that state later.
        if (resetsLevel)
            context->GetObjectManager()->StoreSceneEntryFlags(object, QXSceneEntryFlags::CaptureStateNow);
        level->GetLevelScene()->InsertObject(object, false);
    }
}

void RandomMesh::MakeMesh()
{
    auto* mesh = Create<QXMesh>(QXClassIds::Mesh, "mesh");
    mesh->SetVertexCount(Vertices);
    mesh->SetFaceCount(2 * Columns * Columns);
    for (int i = 0; i < Vertices; ++i) {
        const auto x = static_cast<float>(i % (Columns + 1));
        const auto y = static_cast<float>(i / (Columns + 1));
        // Waves keep the sheet from being flat, so that normals differ from vertex to vertex.
        mesh->SetVertexPosition(i, {x - 1, y - 2, std::sin(0.7f * x) + std::cos(0.9f * y)});
        mesh->SetVertexUV(i, 0.1f * x, 0.1f * y);
        // A colour for each vertex: even for number 24 the parts are 72, 120 and 168, so none
        // spills over into the next.
        mesh->SetVertexColor(i, 0xFF000000 + 0x030507 * static_cast<std::uint32_t>(i));
    }
    for (int i = 0; i < 3; ++i) {
        materials[i] = Create<QXMaterial>(QXClassIds::Material, std::to_string(i).c_str());
        // The red part carries the number of the material: 0, 0.25 and 0.5. Look gets it back as
        // four times red, which survives copying and loading where pointers would not.
        materials[i]->SetDiffuse({0.25f * static_cast<float>(i), 1, 1, 1});
    }
    for (int i = 0; i < Columns * Columns; ++i) {
        // Cell 5 is column 1 in row 1 and starts at vertex 6; its faces are 6,7,11 and 7,12,11.
        const int corner = i / Columns * (Columns + 1) + i % Columns;
        mesh->SetFaceVertexIndices(2 * i, corner, corner + 1, corner + Columns + 1);
        mesh->SetFaceVertexIndices(2 * i + 1, corner + 1, corner + Columns + 2, corner + Columns + 1);
        mesh->SetFaceMaterial(2 * i, materials[i % 2]);
        mesh->SetFaceMaterial(2 * i + 1, materials[i % 2]);
    }
    mesh->BuildNormals();
    for (int i = 0; hasOwnNormals && i < Vertices; ++i) {
        JxVec3 normal;
        mesh->GetVertexNormal(i, normal);
        // Turned away from what BuildNormals makes, so that normals silently built anew would
        // show.
        mesh->SetVertexNormal(i, JxNormalizeVec3(normal + JxVec3{0.3f, 0, 0.2f}));
    }
    mesh->SetLitMode(isPrelit ? QXLitMode::Prelit : QXLitMode::Lit);
    if (hasTangents)
        mesh->SetMeshFlags(mesh->GetMeshFlags() | QXMeshFlags::KeepsTangents);
    entity->AttachMesh(mesh);
    entity->SelectMesh(mesh);
    if (!hasLayer)
        return;
    const int layer = mesh->AddChannel(materials[2], false);
    mesh->SetChannelFlags(layer, mesh->GetChannelFlags(layer) | QXChannelFlags::BaseUVs);
    // The three triangles lie over faces of the sheet, but show material 2 and so get keys of
    // their own in the picture.
    const std::uint32_t triangles[] = {0, 1, 5, 6, 7, 11, 18, 19, 23};
    mesh->SetChannelFaces(layer, 9, triangles);
}

void RandomMesh::MakeAnimation()
{
    animation = Create<QXObjectAnimation>(QXClassIds::ObjectAnimation, "animation");
    animation->SetEntity(entity);
    animation->SetLength(10);
    entity->AttachAnimation(animation);
    auto* controller = static_cast<QXMorphController*>(animation->MakeController(QXControllerType::Morph));
    controller->SetVertexCount(Vertices);
    for (int time : {0, 10}) {
        QXMorphKey key(static_cast<float>(time), Vertices, false);
        for (int i = 0; i < Vertices; ++i) {
            Mesh().GetVertexPosition(i, key.GetPositions()[i]);
            // At time 0 the factor is 1 and the key is the mesh as made. At time 10 it is 1, 1.2
            // or 1.4, depending on the vertex number modulo 3.
            key.GetPositions()[i] *= 1 + 0.02f * static_cast<float>(time * (i % 3));
        }
        controller->InsertMorphKey(&key, false);
    }
}

// Works on the given entity but reads the vertices of the tested one, so the sharer gets a skin
// for the mesh that both show.
void RandomMesh::MakeSkin(RQX3dEntity& of)
{
    QXSkin& skin = *of.MakeSkin();
    skin.StoreObjectBindMatrix(of.GetWorldTransform());
    skin.ResizeBones(1);
    skin.FetchBoneRecord(0)->AttachBoneEntity(bone);
    skin.FetchBoneRecord(0)->StoreBindMatrix(JxIdentityMatrix);
    const int count = Mesh().GetVertexCount();
    skin.ResizeVertices(count);
    for (int i = 0; i < count; ++i) {
        JxVec3 position;
        Mesh().GetVertexPosition(i, position);
        QXSkinVertexData& vertex = *skin.FetchVertexRecord(i);
        vertex.StoreInitialPosition(position);
        vertex.ResizeInfluences(2);
        float u = 0;
        float v = 0;
        Mesh().GetVertexUV(i, u, v);
        // Runs from 0.1 to 0.9 over the sheet, and the second influence takes the rest to 1. Taken
        // from the texture coordinates, it stays with the corner when a skin is made after
        // vertices were renumbered.
        const float share = 0.1f + u + v;
        vertex.StoreBone(0, 0);
        vertex.StoreWeight(0, share);
        vertex.StoreBone(1, 1);
        vertex.StoreWeight(1, 1 - share);
    }
}

/// That of the mesh, which copies and files replace.
QXMaterial* RandomMesh::MaterialOf(unsigned number)
{
    // Red above 0.1 tells the lighter materials from number 0. If the mesh has no match left, the
    // material made with the world is used.
    for (int i = 0; i < Mesh().GetMaterialCount(); ++i)
        if ((Mesh().GetMaterial(i)->GetDiffuse().r > 0.1f) == (number != 0))
            return Mesh().GetMaterial(i);
    return materials[number];
}

/// Of the mesh as it is now.
void RandomMesh::MakeShapes(unsigned die)
{
    QXMesh& mesh = Mesh();
    mesh.GetDeformPositions();
    QXBlendShapeData shapes;
    shapes.names.PushBack("smile");
    shapes.names.PushBack("frown");
    shapes.targets.Resize(2);
    for (int i = 0; i < mesh.GetVertexCount(); ++i) {
        QXBlendShapeVertex base{i, {}, {}};
        mesh.GetVertexPosition(i, base.position);
        mesh.GetVertexNormal(i, base.normal);
        // With a skin, the base is the initial position and the rest normal, not what the mesh
        // holds at the moment. Rest normals are captured first if the skin has none yet.
        if (QXSkin* const skin = entity->GetSkinData()) {
            base.position = *skin->FetchVertexRecord(i)->FetchInitialPosition();
            if (skin->CountNormals() == 0)
                skin->CaptureRestNormals(&mesh);
            base.normal = {skin->FetchNormal(i)->x, skin->FetchNormal(i)->y, skin->FetchNormal(i)->z};
        }
        float u = 0;
        float v = 0;
        mesh.GetVertexUV(i, u, v);
        const int key = KeyOf({u, v});
        // The die decides by key, not by vertex number, so renumbered twins choose the same
        // corners. With 0x5A5A5A, key 104 tests bit 12, which is set, and is taken; bits 2 and 3
        // then leave it still in the first shape and move it in the second.
        if ((die >> key % 23 & 1) == 0)
            continue;
        shapes.baseVertices.PushBack(base);
        for (int target = 0; target < 2; ++target)
            if ((die >> (key + target) % 17 & 1) != 0)
                shapes.targets[target].deltas.PushBack(
                    {i, {0.5f, u, v - 0.3f * static_cast<float>(target)}, {}});
    }
    for (int target = 0; target < 2; ++target) {
        shapes.targets[target].weightIndex = target;
        shapes.targets[target].peakWeight = 1;
        shapes.targets[target].slopeBelow = 1;
        shapes.targets[target].slopeAbove = 1;
    }
    mesh.SetBlendShapes(shapes);
}

// The low three bits choose among mesh, entity and animation, and the higher ones turn the order.
// With 11, the order starts at the entity: entity and mesh are reset, the animation between them
// is skipped.
void RandomMesh::Reset(unsigned which)
{
    if (!resetsLevel)
        return;
    QXObject* const objects[] = {&Mesh(), entity, animation};
    for (unsigned i = 0; i < 3; ++i) {
        QXObject* const object = objects[(i + which / 8) % 3];
        if (object != nullptr && (which >> (i + which / 8) % 3 & 1) != 0)
            QXLoadObjectState(object, level->GetLevelScene()->GetInitialStateChunk(object));
    }
}

void RandomMesh::Draw(RQX3dEntity& what)
{
    // The recorder is shared by everything that draws, so it is emptied first and holds this one
    // drawing afterwards.
    RasterizerRecorder::Instance().draws.clear();
    what.Draw(eye.get(), 0);
}

/// The sum of those of its corners.
int RandomMesh::KeyOfFace(int face)
{
    int corners[3];
    Mesh().GetFaceVertexIndices(face, corners[0], corners[1], corners[2]);
    // A sum does not depend on the winding or on which corner comes first, so a face is found
    // again after it was reversed: the first face has 0 + 1 + 100 = 101.
    int keys = 0;
    for (const int corner : corners)
        keys += KeyOfVertex(corner);
    return keys;
}

int RandomMesh::KeyOfVertex(int vertex)
{
    float u = 0;
    float v = 0;
    Mesh().GetVertexUV(vertex, u, v);
    return KeyOf({u, v});
}

void RandomMesh::ChangeFrame(unsigned die)
{
    const char* const frames[] = {"Frame", "Mirror", ""};
    // The change may alter the vertices of a mesh that the sharer shows as well, so its picture is
    // taken before and after and must be the same. Without a sharer two empty pictures are
    // compared.
    const Picture others = sharer != nullptr ? Look(*sharer) : Picture();
    RunNew("Change Referential", entity, {frames[die % 3]});
    EXPECT_EQ(Compare(others, sharer != nullptr ? Look(*sharer) : Picture(), true), "")
        << "where it is shared";
}

void RandomMesh::Change(int action, const std::array<unsigned, 4>& dice)
{
    QXMesh& mesh = Mesh();
    const JxVec3 vector{Between(dice[0], -1, 1), Between(dice[1], -1, 1), Between(dice[2], -1, 1)};
    const char* const axes[] = {"1,0,0", "0,1,0", "0,0,1"};
    const char* const axis = axes[dice[1] % 3];
    // Asked for only in worlds whose objects entered the scene with the mesh as first made;
    // elsewhere the block is told FALSE.
    const char* const reset = resetsShape && dice[2] % 2 == 0 ? "TRUE" : "FALSE";
    const std::string amount = Number(dice[0], -0.3f, 0.3f);
    switch (action) {
    case 0:
        return mesh.TranslateVertices(vector);
    case 1:
        // Factors lie between 0.6 and 1.4, so scaling neither flattens nor mirrors the mesh.
        return mesh.ScaleVertices(JxVec3{1, 1, 1} + vector * 0.4f, dice[3] % 2 == 0 ? &vector : nullptr);
    case 2:
        return mesh.RotateVertices(vector, 0.7f);
    case 3:
        RunNew("Twist", entity, {amount.c_str(), "0", axis, reset});
        return;
    case 4:
        RunNew("Stretch", entity, {amount.c_str(), "0", axis, reset});
        return;
    case 5:
        RunNew("Taper", entity, {amount.c_str(), "0", axis, "FALSE", "TRUE", "TRUE", reset});
        return;
    case 6:
        RunNew("Bend", entity, {amount.c_str(), "0", axis, reset});
        return;
    case 7:
        RunNew("Noise", entity, {"7", "0.3", "0.2,0.2,0.2", reset});
        return;
    case 8:
        return ChangeFrame(dice[0]);
    case 9:
        return mesh.ReverseWinding();
    case 10:
        return Reset(dice[0]);
    case 11:
        if (animation != nullptr)
            animation->ApplyAtTime(static_cast<float>(dice[0] % 11), nullptr);
        return;
    case 12:
        entity->MoveBy(vector);
        return;
    case 15: // hides a face
        // Faces are picked by their keys, since their numbers and corners may differ between the
        // twins. Three equal corners leave nothing to see, and Look drops such triangles. The null
        // keeps the material input at its default.
        for (int face = 0; face < mesh.GetFaceCount(); ++face) {
            if (KeyOfFace(face) % 16 == static_cast<int>(dice[0] % 16))
                RunNew("Set Face Properties", &mesh, {std::to_string(face).c_str(), nullptr, "0,0,0"});
        }
        return;
    case 13: // a vertex wherever it is
        // A die of 7 means key 102. The loop goes on after a match, because splitting can leave
        // several vertices with that key, and all of them have to move together.
        for (int i = 0; i < mesh.GetVertexCount(); ++i) {
            float u = 0;
            float v = 0;
            mesh.GetVertexUV(i, u, v);
            if (KeyOf({u, v}) == static_cast<int>(dice[3] % 5 + 100 * (dice[3] / 5 % 5))) {
                const QXVertexArray<JxVec3> positions = mesh.GetDeformPositions();
                JxVec3 way;
                // The move is taken through the entity's frame before it is added, since the twins
                // may have different frames by now but must look alike in the world.
                entity->VectorFromFrame(way, vector * 0.3f);
                positions[i] += way;
                mesh.DeformPositionsDone(true, true);
            }
        }
        return;
    case 16: // the reset alone
        if (resetsShape)
            RunNew(std::array{"Twist", "Bend", "Sine Deform"}[dice[0] % 3], entity,
                   {"0", "0", axis, "TRUE", dice[1] % 2 == 0 ? "TRUE" : "FALSE"});
        return;
    // Reached by action 14 alone. The materials are those the mesh has now, which may be copies,
    // and both may turn out to be the same one.
    default:
        mesh.ReplaceMaterial(MaterialOf(dice[0] % 2), MaterialOf(dice[1] % 2), dice[2] % 2 == 0);
    }
}

// Carries out what should leave no trace in the final picture. Unlike Change, it may exchange the
// entity, the mesh and the animation for others, so the pointers of the fixture have to be brought
// up to date here.
void RandomMesh::Accompany(Companion companion, int action, const std::array<unsigned, 4>& dice)
{
    QXMesh& mesh = Mesh();
    switch (companion) {
    case Companion::Drawings:
        return Draw(*entity);
    case Companion::Levels:
        if (action % 3 == 0)
            RunNew("Set Progressive Mesh Options", &mesh,
                   {dice[0] % 4 != 0 ? "TRUE" : "FALSE", dice[1] % 2 != 0 ? "TRUE" : "FALSE"});
        else
            mesh.SetRenderedVertexCount(static_cast<int>(dice[0] % (Vertices + 1)));
        return;
    case Companion::Shapes:
        if (action % 3 == 0)
            MakeShapes(dice[0]);
        else
            entity->SetShapeWeight(static_cast<int>(dice[0] % 2), Between(dice[1], 0, 1));
        return;
    case Companion::Renumbering:
        // Changes the vertex numbers and count, which is why the rest of the test goes by keys.
        return action % 2 == 0 ? mesh.SplitVertices() : mesh.MergeVertices();
    case Companion::WorkingCopies: {
        QXBehavior* block =
            action % 2 == 0 ? Make("Explode", entity) : Make("Mesh Morpher", entity, {"mesh", "mesh", "0.5"});
        Run(block);
        if (dice[0] % 2 == 0)
            Draw(*entity);
        // The pair swaps the own mesh in and the working copy back, as saving would, with drawings
        // thrown in by the dice. Destroying the block must then leave the entity with its own
        // mesh.
        context->NotifyAllBehaviors(QXBehaviorMessage::PreSave);
        context->NotifyAllBehaviors(QXBehaviorMessage::PostSave);
        if (dice[1] % 2 == 0)
            Draw(*entity);
        context->DestroyObject(block);
        return;
    }
    case Companion::Copies: {
        QXDependencyOptions everything;
        everything.modeWord = QXDependencyOptions::AllOptions;
        // Renamed before copying, so that the copy can take the name "mesh" without sharing it
        // with its source; the Mesh Morpher step finds its meshes by that name.
        mesh.SetName("source");
        entity = static_cast<RQX3dEntity*>(context->CopyObject(entity, &everything));
        animation = entity->AnimationAt(0);
        Mesh().SetName("mesh");
        return;
    }
    case Companion::Files: {
        const std::string file = folder.File("scene");
        // The bone is saved along with the entity, so the loaded skin does not lose it. Loading
        // goes into the same context, where the old objects remain, and the entity is picked out
        // of the loaded ones.
        EXPECT_EQ(SaveObjects(file, {entity, bone}), 0);
        mesh.SetName("source"); // blocks find the new one by its name
        for (QXObject* object : SceneFileReader(file).LoadInto(*context)) {
            if (object->GetName() != nullptr && object->ClassId() == QXClassIds::Object3d &&
                std::string(object->GetName()) == "Entity")
                entity = static_cast<RQX3dEntity*>(object);
        }
        animation = entity->AnimationAt(0);
        return;
    }
    case Companion::Frames: {
        // Even actions change the frame while the entity shows the working mesh of Explode, odd
        // ones with its own.
        QXBehavior* const block = action % 2 == 0 ? Make("Explode", entity) : nullptr;
        if (block != nullptr)
            Run(block);
        ChangeFrame(dice[0]);
        context->DestroyObject(block);
        return;
    }
    default:
        // Made at the first such step and kept. With a skin and a weight of its own it pulls the
        // shared mesh into another shape, from which the tested entity has to recover at its next
        // drawing.
        if (sharer == nullptr) {
            sharer = Create<RQX3dEntity>(QXClassIds::Object3d, "Sharer");
            sharer->SelectMesh(&mesh, dice[1] % 2 == 0);
            if (nature == Nature::Skinned)
                MakeSkin(*sharer);
        }
        sharer->SetShapeWeight(0, Between(dice[0], 0, 1));
        Draw(*sharer);
        return;
    }
}

void RandomMesh::Do(const Step& step)
{
    // The skin is the authority on the bone, because the entity may have been exchanged by the
    // step before.
    if (const QXSkin* skin = entity->GetSkinData())
        bone = const_cast<QXSkin*>(skin)->FetchBoneRecord(0)->FetchBoneEntity(); // copies have their own
    if (step.companion < 0)
        Change(step.action, step.dice);
    else
        Accompany(static_cast<Companion>(step.companion), step.action, step.dice);
}

Picture RandomMesh::Look(RQX3dEntity& what)
{
    Draw(what);
    Picture picture;
    for (const RecordedDraw& draw : RasterizerRecorder::Instance().draws) {
        EXPECT_EQ(draw.type, QXPrimitiveType::TriangleList);
        const int material = static_cast<int>(std::lround(4 * draw.material.diffuse.r));
        // Under inverse winding the corners are read backwards, so a mirrored drawing and a plain
        // one of the same surface give the same order.
        const bool isInverse = draw.State(QXRenderStateId::InverseWinding) != 0;
        for (std::size_t i = 0; i + 2 < draw.indexes.size(); i += 3) {
            std::array<Corner, 3> corners;
            for (std::size_t k = 0; k < 3; ++k) {
                const RecordedVertex& vertex = draw.vertices[draw.indexes[i + (isInverse ? 2 - k : k)]];
                corners[k].key = KeyOf(vertex.coordinates[0]);
                const JxVec3 local{vertex.position.x, vertex.position.y, vertex.position.z};
                JxTransformPoint(corners[k].position, draw.world, local);
                JxRotateVector(corners[k].normal, draw.world, vertex.normal);
                // A world matrix with scaling changes the length, which would otherwise count as a
                // difference between normals.
                corners[k].normal.Normalize();
                corners[k].color = vertex.diffuse;
            }
            // Turns the smallest key to the front and keeps the winding: 101, 2, 1 becomes 1, 101,
            // 2. A triangle facing the other way still gets a different key.
            std::rotate(corners.begin(),
                        std::min_element(corners.begin(), corners.end(),
                                         [](const Corner& a, const Corner& b) { return a.key < b.key; }),
                        corners.end());
            // Triangles with two equal corners cover no area, so it makes no difference whether
            // they were drawn.
            if (corners[0].key != corners[1].key && corners[1].key != corners[2].key &&
                corners[2].key != corners[0].key)
                picture.insert({{corners[0].key, corners[1].key, corners[2].key, material}, corners});
        }
    }
    return picture;
}

/// What is wrong with the box and with picking; empty for nothing.
std::string RandomMesh::TryBoundsAndPicks(const Picture& picture)
{
    JxBox box = entity->GetBox(false);
    // Leaves a margin of a hundredth of the diagonal and a little more, for rounding and for boxes
    // without thickness.
    box.Inflate(0.01f * (1 + JxLengthVec3(box.max - box.min)));
    for (const auto& [key, corners] : picture)
        for (const Corner& corner : corners)
            for (int axis = 0; axis < 3; ++axis)
                if (!(corner.position[axis] >= box.min[axis] && corner.position[axis] <= box.max[axis]))
                    return "vertices outside the box";
    if (picture.empty())
        return "nothing is drawn";
    // Picks find faces, not the triangles of layers.
    std::set<int> faces;
    for (int i = 0; i < Mesh().GetFaceCount(); ++i)
        faces.insert(KeyOfFace(i));
    const auto found = std::find_if(picture.begin(), picture.end(), [&](const auto& triangle) {
        return faces.count(triangle.first[0] + triangle.first[1] + triangle.first[2]) != 0;
    });
    if (found == picture.end())
        return {};
    const std::array<Corner, 3>& face = found->second;
    const JxVec3 middle = (face[0].position + face[1].position + face[2].position) * (1.0f / 3);
    const JxVec3 way = JxNormalizeVec3(
        JxCrossVec3(face[1].position - face[0].position, face[2].position - face[0].position));
    QXRayHit hit;
    // The ray runs from one unit in front of the middle of the triangle to one unit behind it.
    // Either direction may hit, as a face can be visible from one side only.
    if (entity->IntersectRay(middle - way, middle + way, &hit, nullptr, 0) == 0 &&
        entity->IntersectRay(middle + way, middle - way, &hit, nullptr, 0) == 0)
        return "a pick misses";
    return {};
}

Picture RandomMesh::Play(int left)
{
    MakeWorld();
    // -1 keeps all steps. Without the second test it would drop the common ones, which have -1 as
    // their companion.
    for (const Step& step : steps)
        if (step.companion != left || left < 0)
            Do(step);
    // What companions may leave switched on is taken back before looking: the level of detail, the
    // animation's time and, unless the shapes belong to the mesh by nature, their weights.
    Mesh().SetRenderedVertexCount(Mesh().GetVertexCount());
    Mesh().SetGeomorph(false);
    if (animation != nullptr)
        animation->ApplyAtTime(10, nullptr);
    for (int i = 0; i < 2 && nature != Nature::Smiling; ++i)
        entity->SetShapeWeight(i, 0);
    return Look(*entity);
}

std::string RandomMesh::TryWithout(int companion)
{
    // The picture holds values, not pointers, so it outlives this world, which is gone once the
    // second Play starts. Box and picks need the entity and are tried before that.
    const Picture whole = Play(-1);
    if (std::string fault = TryBoundsAndPicks(whole); !fault.empty())
        return fault;
    return Compare(whole, Play(companion), keepsNormals);
}

TEST_P(RandomMesh, EndsAsItsTwinWithoutACompanion)
{
    std::mt19937 random(static_cast<unsigned>(GetParam()));
    // A plain remainder of the generator gives the same numbers with any standard library, which
    // the distributions of the library do not promise. A seed can so be replayed elsewhere.
    const auto below = [&](int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); };
    nature = static_cast<Nature>(below(static_cast<int>(Nature::Count)));
    resetsLevel = below(2) == 0;
    resetsShape = resetsLevel || below(2) == 0;
    hasOwnNormals = below(3) == 0;
    isPrelit = below(3) == 0;
    hasTangents = below(3) == 0;
    std::vector<int> companions;
    for (int i = 0; i < static_cast<int>(Companion::Count); ++i) {
        const auto companion = static_cast<Companion>(i);
        // Leaves out pairs that cannot end alike. Copies and loaded objects have no first state to
        // reset to, and for a smiling mesh the weights belong to the final picture, so companions
        // that change the shapes are kept away.
        const bool suits =
            (!resetsLevel || (companion != Companion::Copies && companion != Companion::Frames)) &&
            (!resetsShape || companion != Companion::Files) &&
            (nature != Nature::Smiling ||
             (companion != Companion::Levels && companion != Companion::Shapes)) &&
            (nature != Nature::Animated || companion != Companion::Frames);
        if (suits && below(2) == 0)
            companions.push_back(i);
    }
    const auto has = [&](Companion companion) {
        return std::find(companions.begin(), companions.end(), static_cast<int>(companion)) !=
               companions.end();
    };
    hasLayer = !has(Companion::Copies) && !has(Companion::Files);
    keepsNormals = !has(Companion::Renumbering) && !isPrelit; // corners that part have normals of their own
    const int stepCount = 4 + below(20);
    for (int i = 0; i < stepCount; ++i) {
        // Steps that mean the same in any frame. Twisting or moving vertices along the axes of the
        // entity would differ in the world once a companion has changed its frame.
        constexpr int inAnyFrame[] = {9, 12, 13, 14, 15, 16};
        Step step{-1, has(Companion::Frames) ? inAnyFrame[below(6)] : below(17), {}};
        if (step.action == 8 && resetsLevel && has(Companion::Sharing))
            continue;
        // About half of the steps go to a companion, with an action from 0 to 5 in place of the
        // one just drawn.
        if (!companions.empty() && below(2) == 0)
            step = {companions[static_cast<std::size_t>(below(static_cast<int>(companions.size())))],
                    below(6),
                    {}};
        for (unsigned& die : step.dice)
            die = static_cast<unsigned>(random());
        steps.push_back(step);
    }
    // Each companion is tried on its own against the whole list, so a failure names the one that
    // left a trace, together with the nature of the mesh.
    for (const int companion : companions) {
        EXPECT_EQ(TryWithout(companion), "")
            << "without " << CompanionNames[companion] << ", nature " << static_cast<int>(nature);
    }
}

// Seeds 0 to 59; the end of the range is not included.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomMesh, testing::Range(0, 60));
} // namespace
