/*
 * Draws two views of one random world in between random changes, and checks that each view ends up
 * showing and picking the same as in a world of the same seed that went through the same changes
 * undrawn. SharedWorld builds and changes the objects, Describe turns recorded draws into a
 * Picture of shapes in screen coordinates, and Compare matches two pictures. Drawing must not
 * touch the generator inside SharedWorld, or the two worlds would drift apart, so the test picks
 * its frames with a generator of its own.
 */
#include "Sources/QXScopedValue.h"
#include "Sources/objects/QXObjectState.h"
#include "animation/QXSkin.h"
#include "behavior/scenes/QXLevel.h"
#include "entities/RQXCamera.h"
#include "entities/pointcloud/RQX3dPointCloud.h"
#include "entities/sprites/RQX2dEntity.h"
#include "entities/sprites/RQXSprite3D.h"
#include "geometry/material/RQXTexture.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "platform/system/SystemWindow.h"
#include "render/QXRenderSettings.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXRenderStates.h"
#include "tests/support/RenderEngineTest.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <sstream>

namespace {
using State = QXRenderStateId;

/// A triangle, line or point on the screen.
struct Shape
{
    // All that tells shapes apart besides their place: picture, states, material and colour,
    // written out as text.
    std::string look;
    // After the projection and the division by w, in the order of drawing.
    std::vector<JxVec4> corners;

    // The look and the number of corners have to agree exactly, while each coordinate may be off
    // by less than 0.002. w is left out, as Describe sets it to 1.
    bool IsNear(const Shape& other) const
    {
        constexpr float Tolerance = 2e-3f;
        return look == other.look &&
               std::ranges::equal(corners, other.corners, [](const JxVec4& a, const JxVec4& b) {
                   return std::abs(a.x - b.x) < Tolerance && std::abs(a.y - b.y) < Tolerance &&
                          std::abs(a.z - b.z) < Tolerance;
               });
    }
};

std::ostream& operator<<(std::ostream& text, const Shape& shape)
{
    text << shape.look;
    for (const JxVec4& corner : shape.corners)
        text << " (" << corner.x << ' ' << corner.y << ' ' << corner.z << ')';
    return text;
}

/// What one sees of a view. The shapes of one entity, and all opaque ones, may come in any order.
struct Picture
{
    std::vector<Shape> shapes;
    std::vector<JxVec3> blended; ///< where the entities stand, in their order
};

// Describe and DescribeStages both use this, so a layer reads the same to the letter whichever way
// it was drawn.
std::string LookOfLayer(std::size_t picture, std::uint32_t sourceBlend, std::uint32_t destBlend)
{
    return "layer " + std::to_string(picture) + " blended " + std::to_string(sourceBlend) + ' ' +
           std::to_string(destBlend);
}

/// A layer looks the same whether it is drawn over the materials of its mesh or together with them.
void DescribeStages(RecordedDraw& draw, std::vector<Shape> shapes, Picture& picture)
{
    using StageState = QXTextureStageState;
    // Stage 0 belongs to the draw itself, and layers follow from 1 without gaps: the first stage
    // with a blend of 0 ends the walk. Draws other than triangle lists are skipped.
    for (std::uint32_t stage = 1; draw.type == QXPrimitiveType::TriangleList; ++stage) {
        const std::uint32_t blend = draw.states.StageState(stage, StageState::StageBlend)->GetValue();
        if (blend == 0)
            return;
        for (Shape& shape : shapes) {
            // The low four bits hold the destination factor and those above them the source: 0x56
            // gives source 5 and destination 6. Depth becomes 0 below, as Describe does for a
            // layer drawn by itself.
            shape.look = LookOfLayer(draw.pictures[stage], blend >> 4, blend & 0xF);
            for (JxVec4& corner : shape.corners)
                corner.z = 0.0f;
        }
        picture.shapes.insert(picture.shapes.end(), shapes.begin(), shapes.end());
    }
}

/// Whether one sees the inner sides of the faces, which hang on a frame. Sprites lie in the world, mirrored
/// or not.
bool IsInsideOut(const RecordedDraw& draw, const JxMat4& frame)
{
    // One mirror in view and frame together turns the faces over, and two cancel out, so inverse
    // winding has to be on exactly when the product mirrors. An entity scaled by -1 along x needs
    // it under an ordinary camera, but not under one that is mirrored as well.
    JxMat4 toView;
    JxMultiplyMatrices(toView, draw.view, frame);
    const bool isMirrored = JxMatrixMirrors(toView);
    return draw.type == QXPrimitiveType::TriangleList && !(draw.world == JxIdentityMatrix) &&
           isMirrored != (draw.State(State::InverseWinding) != 0);
}

void Describe(RecordedDraw& draw, Picture& picture)
{
    // Blending without depth writing marks a layer, blending with it marks a blended material. A
    // draw cannot be both, and just the second kind enters the order of blended entities.
    const bool isLayer = draw.State(State::AlphaBlend) != 0 && draw.State(State::DepthWrite) == 0;
    const bool isBlended = draw.State(State::AlphaBlend) != 0 && !isLayer;
    const bool isLit = draw.State(State::Lighting) != 0;
    std::ostringstream look;
    if (isLayer) {
        look << LookOfLayer(draw.pictures[0], draw.State(State::SourceBlend), draw.State(State::DestBlend));
    } else {
        look << "picture " << draw.pictures[0] << " depth " << draw.State(State::DepthWrite);
        // Lines and points have no sides, so fill and cull are left out for them. For the rest,
        // cull reads 0 for none, 1 for the usual winding and 2 for the inverse one.
        if (draw.type != QXPrimitiveType::PointList && draw.type != QXPrimitiveType::LineList)
            look << " fill " << draw.State(State::FillMode) << " cull "
                 << (draw.State(State::CullMode) == QXCullMode::None ? 0
                                                                     : 1 + draw.State(State::InverseWinding));
    }
    // Red and green are enough, as ChangeMaterial varies no other part of the diffuse colour.
    if (isLit)
        look << " material " << draw.material.diffuse.r << ' ' << draw.material.diffuse.g;
    if (isBlended)
        look << " blended " << draw.State(State::SourceBlend) << ' ' << draw.State(State::DestBlend);

    // Built from the right as projection times view times world, so that one transformation takes
    // a vertex all the way.
    JxMat4 toClipSpace;
    JxMultiplyMatrices(toClipSpace, draw.view, draw.world);
    JxMultiplyMatrices(toClipSpace, draw.projection, toClipSpace);
    // With indexes the number counts places in the index list, without them it counts vertices. A
    // w of 0 is replaced by 1, which avoids the division by zero.
    const auto corner = [&](std::size_t index) {
        const RecordedVertex& vertex = draw.vertices[draw.indexes.empty() ? index : draw.indexes[index]];
        JxVec4 place;
        JxTransformPointToVec4(place, toClipSpace, {vertex.position.x, vertex.position.y, vertex.position.z});
        const float w = place.w != 0.0f ? place.w : 1.0f;
        return JxVec4{place.x / w, place.y / w, isLayer ? 0.0f : place.z / w, 1.0f};
    };
    const std::size_t count = draw.indexes.empty() ? draw.vertices.size() : draw.indexes.size();
    // Lists fall apart into single triangles, lines or points, so it does not matter how the
    // engine batches them: six indexes of a triangle list give shapes that start at 0 and 3. Any
    // other type stays one shape with all its corners.
    const std::size_t size = draw.type == QXPrimitiveType::TriangleList ? 3
                             : draw.type == QXPrimitiveType::LineList   ? 2
                             : draw.type == QXPrimitiveType::PointList  ? 1
                                                                        : count;
    std::vector<Shape> shapes;
    for (std::size_t first = 0; first + size <= count; first += size) {
        Shape shape;
        for (std::size_t i = first; i < first + size; ++i)
            shape.corners.push_back(corner(i));
        shape.look = look.str();
        // 0 for vertices without colours
        const std::uint32_t color = draw.vertices[draw.indexes.empty() ? first : draw.indexes[first]].diffuse;
        // The colour of the first corner stands for the whole shape. Lit draws have their material
        // in the look instead.
        if (color != 0 && !isLit)
            shape.look += " color " + std::to_string(color);
        shapes.push_back(std::move(shape));
    }
    // Copied before the vector is moved away, as DescribeStages rewrites the shapes that it gets.
    picture.shapes.insert(picture.shapes.end(), shapes.begin(), shapes.end());
    DescribeStages(draw, std::move(shapes), picture);
    // With an identity world matrix the vertices stand in world space already, so the first one
    // gives the place. Otherwise the last row of the matrix does. The draw needs at least one
    // vertex.
    const JxVec4& vertex = draw.vertices[0].position;
    const JxVec3 place =
        draw.world == JxIdentityMatrix ? JxVec3{vertex.x, vertex.y, vertex.z} : draw.world.GetRow(3);
    // Blended draws in a row at the same place count as one entity, so a mesh with several blended
    // materials enters once.
    if (isBlended && (picture.blended.empty() || !(picture.blended.back() == place)))
        picture.blended.push_back(place);
}

/// Things that two views share, and changes of them. Two worlds of the same seed are the same after equally
/// many changes, whatever has been drawn of them on the way.
class SharedWorld
{
public:
    static constexpr int ViewCount = 2;

    explicit SharedWorld(unsigned seed);
    ~SharedWorld() { QXDeleteContext(context); }
    // A copy would delete the context a second time, and the callbacks hold the address of this
    // world.
    SharedWorld(const SharedWorld&) = delete;
    SharedWorld& operator=(const SharedWorld&) = delete;

    void Change();
    void Draw(int view) { views[view]->RenderFrame(0); }
    /// Some things get callbacks, which may draw other frames. Nobody must see these.
    void AddCallbacks(bool drawFrames);
    void DrawAside();
    /// Whether one material takes the place of all others.
    bool HasOverride(int view) const
    {
        return views[view]->GetMaterialOverrideMode() != QXMaterialOverrideMode::None;
    }
    /// Draws the view.
    Picture Look(int view);
    /// What lies under some points of the view as it was drawn last, and in some rectangles.
    std::string Pick(int view);

private:
    int Below(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }
    // Steps of one eighth from low up to, but not including, high: Between(0, 1) gives 0 to 0.875.
    // Eighths are exact in a float. high has to be greater than low, or Below gets no positive
    // limit.
    float Between(int low, int high) { return static_cast<float>(low * 8 + Below((high - low) * 8)) / 8.0f; }
    // Braces evaluate from left to right, so x, y and z take their random numbers in that order.
    JxVec3 AnyPlace() { return {Between(-12, 12), Between(-6, 6), Between(5, 30)}; }
    template <class T>
    T* Any(const std::vector<T*>& list)
    {
        // The list must not be empty.
        return list[static_cast<std::size_t>(Below(static_cast<int>(list.size())))];
    }
    // The new object goes to the end of the list, which ReplaceObject relies on.
    template <class T>
    T* Create(QXClassId id, const std::string& name, std::vector<T*>& list)
    {
        auto* const object = static_cast<T*>(context->CreateObject(id, name.c_str()));
        list.push_back(object);
        return object;
    }
    // Puts the object into the level and into both views. An object that replaces another has to
    // go through this again.
    void Show(RQXRenderObject* object)
    {
        level->AddObject(object);
        for (RQXRenderContext* view : views)
            view->AttachObject(object);
    }
    QXMesh* MakeMesh(int index);
    void AddShapes(QXMesh& mesh);
    void MakeSkinned(RQX3dEntity& entity);
    const JxMat4& FindFrame(const RecordedDraw& draw) const;
    void BuildCloud(RQX3dPointCloud& cloud);

    void ChangeMesh(QXMesh& mesh);
    void ChangeMaterial(QXMaterial& material);
    void ChangeEntity(RQX3dEntity& entity);
    void ChangeSprite(RQXSprite3D& sprite);
    void ChangeCloud(RQX3dPointCloud& cloud);
    void ChangeLabel(RQX2dEntity& label);
    void ReplaceObject();
    void ChangeCamera(RQXCamera& camera);
    void ChangeView(int view);

    std::mt19937 random;
    QXEngineContext* context = nullptr;
    QXLevel* level;
    // The two windows differ in aspect as well as in size, so views that share a camera still need
    // pictures of their own.
    SystemWindow windows[ViewCount] = {{nullptr, 0, 0, 200, 100, nullptr},
                                       {nullptr, 0, 0, 100, 150, nullptr}};
    RQXRenderContext* views[ViewCount] = {};
    std::vector<RQXTexture*> textures;
    std::vector<QXMaterial*> materials;
    std::vector<QXMesh*> meshes;
    std::vector<RQX3dEntity*> entities;
    std::vector<RQXSprite3D*> sprites;
    std::vector<RQX2dEntity*> labels;
    std::vector<RQX3dPointCloud*> clouds;
    QXMesh* skinned = nullptr; ///< of skinned entities only
    std::vector<RQXCamera*> cameras;
    // Not in the list of textures, so no material here gets it and no change writes into it.
    RQXTexture* reflection;
    // Chooses the view and options of frames drawn aside. A random number would not do, because
    // the number of such frames depends on how much was drawn.
    int framesAside = 0;
    // Set while such a frame is drawn, and for good in a world whose callbacks are to draw
    // nothing.
    bool isDrawingAside = false;
};

// Textures, materials, meshes and entities come in this order because each kind picks from the
// list filled before it.
SharedWorld::SharedWorld(unsigned seed) : random(seed)
{
    QXNewContext(context, nullptr, nullptr);
    auto& manager = *static_cast<RQXRenderManager*>(context->GetRenderManager());
    manager.GetSettings().pointsMaxFillTime = 1e6f;
    for (int i = 0; i < ViewCount; ++i)
        views[i] = static_cast<RQXRenderContext*>(manager.MakeRenderContext(&windows[i], 0));
    level = static_cast<QXLevel*>(context->CreateObject(QXClassIds::Level));
    level->CreateLevelScene();
    context->SetCurrentLevel(level);
    for (int i = 0; i < 2; ++i) {
        // 4 by 4 pixels of 32 bits make 64 bytes, the range from which ChangeMaterial picks one.
        Create(QXClassIds::Texture, "texture", textures)->Create(4, 4, 32, 0);
        RQXCamera* const camera = Create(QXClassIds::Camera, "camera", cameras);
        Show(camera);
        views[i]->AttachViewpointToCamera(camera);
    }
    for (int i = 0; i < 5; ++i) {
        QXMaterial* const material = Create(QXClassIds::Material, "material", materials);
        material->SetMainTexture(Any(textures));
        ChangeMaterial(*material);
    }
    for (int i = 0; i < 4; ++i)
        MakeMesh(i);
    for (int i = 0; i < 8; ++i) {
        // Numbered names tell entities, sprites and clouds apart in the text that Pick returns.
        RQX3dEntity* const entity = Create(QXClassIds::Entity3d, "e" + std::to_string(i), entities);
        entity->SelectMesh(Any(meshes));
        entity->SetLocation(AnyPlace());
        Show(entity);
    }
    for (int i = 0; i < 3; ++i) {
        RQXSprite3D* const sprite = Create(QXClassIds::Sprite3d, "s" + std::to_string(i), sprites);
        sprite->SetSpriteMaterial(Any(materials));
        sprite->SetLocation(AnyPlace());
        Show(sprite);
    }
    for (int i = 0; i < 4; ++i) {
        RQX2dEntity* const label = Create(QXClassIds::Entity2d, "label", labels);
        label->SetScreenRect({10.0f, 10.0f, 60.0f, 40.0f});
        label->SetMaterial2D(Any(materials));
        Show(label);
    }
    // Taken out of the list again, so that no change alters or destroys this mesh. The skins hold
    // one record for each of its vertices and depend on their number.
    skinned = MakeMesh(4);
    meshes.pop_back();
    for (int i = 0; i < 2; ++i)
        MakeSkinned(*entities[static_cast<std::size_t>(i)]);
    for (int i = 0; i < 2; ++i) {
        RQX3dPointCloud* const cloud = Create(QXClassIds::PointCloud, "c" + std::to_string(i), clouds);
        BuildCloud(*cloud);
        cloud->SetLocation(AnyPlace());
        Show(cloud);
    }
    reflection = static_cast<RQXTexture*>(context->CreateObject(QXClassIds::Texture));
    reflection->Create(64, 64, 32, 0);
}

void SharedWorld::AddCallbacks(bool drawFrames)
{
    // Without frames the flag stays set and DrawAside returns at once. The callbacks are
    // registered all the same, so both worlds hold the same things and differ just in the extra
    // frames.
    isDrawingAside = !drawFrames;
    // The callbacks below capture nothing, so the world travels as their argument.
    const auto argument = reinterpret_cast<std::intptr_t>(this);
    const auto ofObject = [](QXRenderContext*, RQXRenderObject*, std::intptr_t world) {
        reinterpret_cast<SharedWorld*>(world)->DrawAside();
    };
    const auto ofMesh = [](QXRenderContext*, RQX3dEntity*, QXMesh*, std::intptr_t world) {
        reinterpret_cast<SharedWorld*>(world)->DrawAside();
    };
    // Entities 0, 3 and 6, the first of which is skinned. The others stay without a callback.
    for (std::size_t i = 0; i < entities.size(); i += 3)
        entities[i]->AddBeforeDrawCallback(ofObject, argument);
    sprites[0]->AddBeforeDrawCallback(ofObject, argument);
    clouds[0]->AddBeforeDrawCallback(ofObject, argument);
    meshes[0]->AddPreRenderCallback(ofMesh, argument);
    skinned->AddPreRenderCallback(ofMesh, argument);
}

/// Draws one of the views into a texture, as for a mirror.
void SharedWorld::DrawAside()
{
    // The frame below runs the same callbacks, each of which would otherwise start another frame
    // without end.
    if (isDrawingAside)
        return;
    const QXScopedValue<bool> aside(isDrawingAside, true);
    // What the outer frame has recorded so far is set aside and put back at the end, so the draws
    // of this frame vanish from the record.
    const std::vector<RecordedDraw> shown = std::move(RasterizerRecorder::Instance().draws);
    // Begins with view 1 and alternates, so it can also be the view whose frame is under way.
    RQXRenderContext& view = *views[++framesAside % ViewCount];
    view.RedirectToTexture(reflection);
    const std::uint32_t usual = view.GetRenderOptions();
    const std::uint32_t opaqueOnly = usual | QXRenderOptions::OpaqueOnly;
    // Every third frame is limited through the options of the view and every fifth through the
    // argument of the call, so the fifteenth through both. The usual options come back afterwards,
    // or later frames of the view would miss things.
    view.SetRenderOptions(framesAside % 3 == 0 ? opaqueOnly : usual);
    view.RenderFrame(framesAside % 5 == 0 ? opaqueOnly & QXRenderOptions::GivenMask : 0);
    view.SetRenderOptions(usual);
    view.RedirectToTexture(nullptr);
    RasterizerRecorder::Instance().draws = shown;
}

/// Two entities have the same mesh, each with bones of its own.
void SharedWorld::MakeSkinned(RQX3dEntity& entity)
{
    entity.SelectMesh(skinned);
    QXSkin& skin = *entity.MakeSkin();
    skin.ResizeBones(2);
    for (int bone = 0; bone < 2; ++bone) {
        // Picks from entities 2 to 7, as 0 and 1 are the skinned ones.
        RQX3dEntity* const moved = entities[static_cast<std::size_t>(2 + Below(6))];
        skin.FetchBoneRecord(bone)->AttachBoneEntity(moved);
        skin.FetchBoneRecord(bone)->StoreBindMatrix(JxIdentityMatrix);
    }
    skin.ResizeVertices(skinned->GetVertexCount());
    for (int i = 0; i < skinned->GetVertexCount(); ++i) {
        QXSkinVertexData& vertex = *skin.FetchVertexRecord(i);
        JxVec3 place;
        skinned->GetVertexPosition(i, place);
        vertex.StoreInitialPosition(place);
        // One bone with full weight moves each vertex: the even ones follow bone 0, the odd ones
        // bone 1.
        vertex.ResizeInfluences(1);
        vertex.StoreBone(0, i % 2);
        vertex.StoreWeight(0, 1.0f);
    }
}

void SharedWorld::AddShapes(QXMesh& mesh)
{
    QXBlendShapeData shapes;
    shapes.names.PushBack("wide");
    shapes.targets.Resize(1);
    shapes.targets[0] = {{}, 0, 1.0f, 1.0f, -1.0f};
    // Vertices 0 and 1 get a random offset, and their present positions are stored as the base.
    // ChangeMesh therefore stops setting single positions once a mesh has shapes.
    for (int i = 0; i < 2; ++i) {
        JxVec3 place;
        JxVec3 normal;
        mesh.GetVertexPosition(i, place);
        mesh.GetVertexNormal(i, normal);
        shapes.baseVertices.PushBack({i, place, normal});
        shapes.targets[0].deltas.PushBack({i, {Between(-8, 8), Between(-4, 4), 0.0f}, {}});
    }
    mesh.SetBlendShapes(shapes);
}

void SharedWorld::BuildCloud(RQX3dPointCloud& cloud)
{
    std::vector<JxVec3> places;
    // All points lie within 3 units of the origin of the cloud. ChangeCloud counts on there being
    // 20 when it colours one.
    for (int i = 0; i < 20; ++i)
        places.push_back({Between(-3, 3), Between(-3, 3), Between(-3, 3)});
    JxVec3 precision;
    cloud.BuildFromArrays(20, places.data(), nullptr, nullptr, nullptr, precision);
}

QXMesh* SharedWorld::MakeMesh(int index)
{
    // Five corners carry three faces that share vertices. ChangeMesh relies on what is made here:
    // three faces, vertices 0 to 2 for its line, and channel 0.
    constexpr JxVec3 Corners[] = {{-2, -1, 0}, {-2, 1, 0}, {2, 1, 1}, {2, -1, 0}, {0, 2, 0}};
    QXMesh* const mesh = Create(QXClassIds::Mesh, "mesh", meshes);
    mesh->SetVertexCount(std::size(Corners));
    for (int i = 0; i < mesh->GetVertexCount(); ++i)
        mesh->SetVertexPosition(i, Corners[i]);
    mesh->SetFaceCount(3);
    mesh->SetFaceVertexIndices(0, 0, 1, 2);
    mesh->SetFaceVertexIndices(1, 0, 2, 3);
    mesh->SetFaceVertexIndices(2, 1, 4, 2);
    for (int i = 0; i < 3; ++i)
        mesh->SetFaceMaterial(i, Any(materials));
    // Meshes 0 and 2 start lit, 1 and 3 prelit. ReplaceObject passes the place in the list as the
    // index, so a new mesh starts in the same mode as the one it replaces.
    mesh->SetLitMode(index % 2 == 0 ? QXLitMode::Lit : QXLitMode::Prelit);
    mesh->AddChannel(Any(materials), true);
    return mesh;
}

void SharedWorld::ChangeMesh(QXMesh& mesh)
{
    // Taken ahead of the choice, so it uses up a random number even when the change needs no
    // vertex.
    const int vertex = Below(mesh.GetVertexCount());
    switch (Below(16)) {
    case 7:
        if (mesh.GetBlendShapeCount() == 0)
            AddShapes(mesh);
        break;
    case 8:
        mesh.BuildProgressiveMesh();
        break;
    case 9:
        // From 3 to 6. A mesh has five vertices or more, so the count may fall short of them or,
        // with five, go beyond.
        mesh.SetRenderedVertexCount(3 + Below(4));
        break;
    case 10:
        mesh.AddChannel(Any(materials), Below(2) == 0);
        break;
    case 14:
    case 15: {
        // The pairs multiply with what is there, in two ways of writing it, mix by alpha, and add.
        constexpr std::pair<std::uint32_t, std::uint32_t> Blendings[] = {
            {QXBlendFactor::Zero, QXBlendFactor::SourceColor},
            {QXBlendFactor::DestColor, QXBlendFactor::Zero},
            {QXBlendFactor::SourceAlpha, QXBlendFactor::InverseSourceAlpha},
            {QXBlendFactor::One, QXBlendFactor::One},
        };
        const auto& [source, dest] = Blendings[Below(std::size(Blendings))];
        mesh.SetChannelSourceBlend(0, source);
        mesh.SetChannelDestBlend(0, dest);
        break;
    }
    case 11:
        mesh.ReverseWinding();
        break;
    case 12:
        mesh.SetLineCount(1);
        mesh.SetLine(0, 0, 1 + Below(2));
        break;
    case 13:
        mesh.SplitVertices();
        break;
    case 0:
    case 1:
        mesh.TranslateVertices({Between(-9, 9), Between(-4, 4), 0.0f});
        break;
    case 2:
        if (mesh.GetBlendShapeCount() != 0)
            break; // which know where their vertices are
        mesh.SetVertexPosition(vertex, {Between(-4, 4), Between(-4, 4), Between(-1, 1)});
        break;
    case 3:
        // Full alpha keeps the colour from being 0, which Describe takes for a vertex without
        // colours.
        mesh.SetVertexColor(vertex, random() | 0xFF000000);
        break;
    case 4:
        mesh.SetVertexCount(mesh.GetVertexCount() + 1);
        break;
    case 5:
        mesh.SetLitMode(Below(2) == 0 ? QXLitMode::Lit : QXLitMode::Prelit);
        break;
    default:
        // One time in five the face is left without a material.
        mesh.SetFaceMaterial(Below(3), Below(5) == 0 ? nullptr : Any(materials));
        break;
    }
}

void SharedWorld::ChangeMaterial(QXMaterial& material)
{
    switch (Below(7)) {
    case 0:
    case 1:
        material.SetAlphaBlend(Below(2) == 0);
        material.SetSourceBlend(QXBlendFactor::SourceAlpha);
        material.SetDestBlend(QXBlendFactor::InverseSourceAlpha);
        break;
    case 2:
        material.SetMainTexture(Below(2) == 0 ? Any(textures) : nullptr);
        break;
    case 3:
        material.SetTwoSided(Below(2) == 0);
        break;
    case 4:
        // Makes the material a copy of another, or of itself, by way of a saved state. The
        // temporary state lives until the load has returned.
        QXLoadObjectState(&material, QXSaveObjectState(Any(materials), ~0u).get());
        break;
    case 5: {
        RQXTexture* const texture = Any(textures);
        // The byte is written straight into the pixels, so the texture has to be told afterwards
        // that its contents changed.
        texture->SlotPixels(0)[Below(64)] = static_cast<std::uint8_t>(random());
        texture->MarkChanged(0);
        break;
    }
    default:
        material.SetDiffuse({Between(0, 1), Between(0, 1), 0.0f, 1.0f});
        break;
    }
}

void SharedWorld::ChangeEntity(RQX3dEntity& entity)
{
    switch (Below(11)) {
    case 8:
        entity.SetShapeWeight(0, Between(0, 1));
        break;
    case 9:
        entity.SetForcedBlending(Below(2) == 0);
        break;
    case 10: {
        // A box takes its upper corner first and its lower one second.
        const JxBox box{{3, 3, 3}, {-3, -3, -3}};
        entity.ForceBox(Below(2) == 0 ? &box : nullptr, Below(2) == 0);
        break;
    }
    case 0:
        // A skin fits the vertices of the mesh it was made for, so a skinned entity keeps its
        // mesh.
        if (entity.GetSkinData() == nullptr)
            entity.SelectMesh(Any(meshes));
        break;
    case 1:
        entity.SetVisibility(static_cast<std::uint32_t>(Below(3)));
        break;
    case 2:
        entity.SetVisibility(1);
        break;
    case 3:
        // The parent may turn out to be the entity itself or something that hangs on it. Both
        // worlds make the same attempt.
        entity.AttachToParent(Any(entities), Below(2) == 0);
        break;
    case 4:
        entity.AttachToParent(nullptr);
        break;
    case 5:
        entity.SetDrawOrder(Below(3));
        break;
    case 6:
        // A negative factor mirrors the entity and turns its faces over. Look then checks that the
        // winding follows.
        entity.SetScaling({Below(2) == 0 ? -1.0f : 1.0f, 1.0f, 1.0f});
        break;
    default:
        entity.SetLocation(AnyPlace());
        break;
    }
}

void SharedWorld::ChangeSprite(RQXSprite3D& sprite)
{
    switch (Below(6)) {
    case 0:
        sprite.SetSpriteMaterial(Any(materials));
        break;
    case 1:
        sprite.SetSpriteSize({Between(1, 20), Between(1, 10)});
        break;
    case 2:
        // Takes the modes numbered below Orientable and leaves that one out.
        sprite.SetFacingMode(Below(QXSprite3DMode::Orientable));
        break;
    case 3:
    case 4:
        sprite.AttachToParent(Below(3) == 0 ? nullptr : Any(entities));
        break;
    default:
        sprite.SetLocation(AnyPlace());
        break;
    }
}

void SharedWorld::ChangeCloud(RQX3dPointCloud& cloud)
{
    switch (Below(12)) {
    case 0:
        cloud.EnableColors(true);
        cloud.SetPointColor(Below(20), random() | 0xFF000000);
        break;
    case 1:
        cloud.SetPivot(AnyPlace());
        break;
    case 2:
        cloud.SetMaterial(Any(materials));
        break;
    case 3:
        cloud.SetUseMaterialColor(Below(2) == 0);
        break;
    case 4:
        BuildCloud(cloud);
        break;
    case 5:
        cloud.ShowPoints(Below(2) == 0);
        break;
    case 6:
    case 7: {
        // Made on first use, and again after it has been removed by the case below. The upper x
        // lies between 0 and 2.875 and the lower between -3 and -0.125, so the box has some width
        // whatever the numbers.
        CloudSelection* selection = cloud.FindSelection("near");
        if (selection == nullptr)
            selection = cloud.AddSelection("near", 10);
        cloud.SelectInBox({{Between(0, 3), 3.0f, 3.0f}, {Between(-3, 0), -3.0f, -3.0f}}, selection,
                          Below(2) == 0);
        if (Below(2) == 0) {
            selection->SetMaterial(Any(materials));
            selection->SetUseMaterialColor(Below(2) == 0);
        }
        break;
    }
    case 8:
        cloud.RemoveSelectionByName("near");
        break;
    case 9:
        cloud.SetDisplayLevel(Below(4));
        break;
    case 10:
        // Levels 1 to 3 get between 1 and 20 points, which is at most the whole cloud. Level 0 is
        // left alone.
        cloud.SetLevelPointCount(1 + Below(3), 1 + Below(20));
        break;
    default:
        cloud.AttachToParent(Below(3) == 0 ? nullptr : Any(entities));
        break;
    }
}

void SharedWorld::ChangeLabel(RQX2dEntity& label)
{
    switch (Below(8)) {
    case 0:
        label.SetParent2D(Below(3) == 0 ? nullptr : Any(labels));
        break;
    case 1:
        label.SetBackLayer(Below(2) == 0);
        break;
    case 2:
        label.SetDrawOrder(Below(3));
        break;
    case 3:
        label.SetClippedByParent(Below(2) == 0);
        break;
    case 4:
        label.SetClipToViewport(Below(2) == 0);
        break;
    case 5:
        label.SetMaterial2D(Any(materials));
        break;
    case 6:
        label.SetVisibility(static_cast<std::uint32_t>(Below(3)));
        break;
    default: {
        const JxVec2 corner{static_cast<float>(Below(100)), static_cast<float>(Below(100))};
        // Corners go up to 99 and the size is 30 by 20, so in a window 100 wide a label can reach
        // past the edge.
        label.SetScreenRect({corner.x, corner.y, corner.x + 30.0f, corner.y + 20.0f});
        break;
    }
    }
}

/// A new object gets the number of one that is destroyed.
void SharedWorld::ReplaceObject()
{
    // Number and name are read while the object still exists. Create appends the new one, the swap
    // brings it to the place of the old, and the dangling pointer, now last, is dropped. The order
    // of the list stays, so later picks mean the same things in both worlds.
    const auto replace = [&](auto& list, int id) {
        const std::size_t place = static_cast<std::size_t>(Below(static_cast<int>(list.size())));
        const QXObjectId gone = list[place]->GetId();
        const std::string name = list[place]->GetName();
        // With the number used again, whatever a view still remembers by number alone would be
        // taken for the new object.
        context->DestroyObjects(&gone, 1, QXDeletionFlags::ReuseIds);
        const auto made = Create(id, name, list);
        std::swap(list[place], list.back());
        list.pop_back();
        return made;
    };
    switch (Below(5)) {
    case 0:
        ChangeMaterial(*replace(materials, QXClassIds::Material));
        break;
    case 1:
        replace(textures, QXClassIds::Texture)->Create(4, 4, 32, 0);
        break;
    case 2: {
        // Meshes go their own way because MakeMesh creates, fills and appends in one step. The
        // same swap then restores the order of the list.
        const auto place = static_cast<std::size_t>(Below(static_cast<int>(meshes.size())));
        context->DestroyObject(meshes[place]);
        MakeMesh(static_cast<int>(place));
        std::swap(meshes[place], meshes.back());
        meshes.pop_back();
        break;
    }
    case 3: {
        // An entity that was skinned comes back without a skin. The new one is in neither view
        // until it is shown.
        RQX3dEntity* const entity = replace(entities, QXClassIds::Entity3d);
        entity->SelectMesh(Any(meshes));
        entity->SetLocation(AnyPlace());
        Show(entity);
        break;
    }
    default: {
        RQX3dPointCloud* const cloud = replace(clouds, QXClassIds::PointCloud);
        BuildCloud(*cloud);
        cloud->SetLocation(AnyPlace());
        Show(cloud);
        break;
    }
    }
}

void SharedWorld::ChangeCamera(RQXCamera& camera)
{
    switch (Below(7)) {
    case 5:
        camera.SetScaling({1.0f, Below(2) == 0 ? -1.0f : 1.0f, 1.0f});
        break;
    case 6:
        // A camera that hangs on an entity moves, and is mirrored, along with it, so a change of
        // the entity can change the whole view.
        camera.AttachToParent(Below(3) == 0 ? nullptr : Any(entities), Below(2) == 0);
        break;
    case 0:
        camera.SetViewAngle(0.5f + Between(0, 1));
        break;
    case 1:
        camera.SetAspect(1 + Below(3), 1);
        break;
    case 2:
        camera.SetLocation({Between(-10, 10), 0.0f, Between(-5, 5)});
        break;
    case 3:
        camera.SetProjectionKind(Below(2) == 0 ? RQXCamera::Perspective : RQXCamera::Orthographic);
        camera.SetOrthoZoom(0.125f);
        break;
    default:
        camera.AimAt({Between(-5, 5), 0.0f, 20.0f});
        break;
    }
}

void SharedWorld::ChangeView(int view)
{
    RQXRenderContext& changed = *views[view];
    RQX3dEntity* const entity = Any(entities);
    switch (Below(5)) {
    case 0:
        // May be the camera that the other view uses too, so one camera can serve two windows of
        // different size.
        changed.AttachViewpointToCamera(Any(cameras));
        break;
    case 1:
        changed.DetachObject(entity);
        break;
    case 2:
        changed.AttachObject(entity);
        break;
    case 3:
        // Width and height are chosen separately, each 50, 100, 150 or 200.
        changed.ResizeWindow(0, 0, 50 + 50 * Below(4), 50 + 50 * Below(4));
        break;
    default:
        // One time in three a single material replaces the others, otherwise the replacement ends.
        // A material is picked either way.
        changed.SetMaterialOverride(Below(3) == 0 ? QXMaterialOverrideMode::Material
                                                  : QXMaterialOverrideMode::None,
                                    Any(materials), nullptr);
        break;
    }
}

void SharedWorld::Change()
{
    // Of the 14 numbers, entities get three, meshes, materials and clouds two each, and labels,
    // replacements, sprites, cameras and views one each.
    switch (Below(14)) {
    case 10:
    case 11:
        return ChangeCloud(*Any(clouds));
    case 12:
        return ChangeLabel(*Any(labels));
    case 13:
        return ReplaceObject();
    case 0:
    case 1:
        return ChangeMesh(*Any(meshes));
    case 2:
    case 3:
        return ChangeMaterial(*Any(materials));
    case 4:
    case 5:
    case 6:
        return ChangeEntity(*Any(entities));
    case 7:
        return ChangeSprite(*Any(sprites));
    case 8:
        return ChangeCamera(*Any(cameras));
    default:
        return ChangeView(Below(ViewCount));
    }
}

/// What is skinned hangs on its bones, of which the first one counts.
const JxMat4& SharedWorld::FindFrame(const RecordedDraw& draw) const
{
    // A draw belongs to a skinned entity if its world matrix equals that of the entity. The bone
    // may be gone, as ReplaceObject destroys entities, and then the search goes on. If nothing is
    // found, the matrix of the draw itself counts, as for things without a skin.
    for (const RQX3dEntity* entity : entities) {
        if (entity->GetSkinData() == nullptr || !(entity->GetWorldTransform() == draw.world))
            continue;
        if (const RQX3dEntity* bone = entity->GetSkinData()->FetchBoneRecord(0)->FetchBoneEntity())
            return bone->GetWorldTransform();
    }
    return draw.world;
}

Picture SharedWorld::Look(int view)
{
    RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    // Leaves just the coming frame in the record. Frames that callbacks draw meanwhile are kept
    // out by DrawAside.
    recorder.draws.clear();
    Draw(view);
    Picture picture;
    for (RecordedDraw& draw : recorder.draws) {
        EXPECT_FALSE(IsInsideOut(draw, FindFrame(draw)));
        Describe(draw, picture);
    }
    // Nothing is sorted then.
    if (HasOverride(view))
        picture.blended.clear();
    return picture;
}

std::string SharedWorld::Pick(int view)
{
    std::string picked;
    const auto width = static_cast<float>(views[view]->GetWidth());
    const auto height = static_cast<float>(views[view]->GetHeight());
    for (int i = 0; i < 30; ++i) {
        // A grid of 6 by 5 points, each in the middle of its cell. In a view 200 wide and 100
        // high, i = 7 gives (200 * 1.5 / 6, 100 * 1.5 / 5) = (50, 30).
        const JxVec2 place{width * (0.5f + static_cast<float>(i % 6)) / 6,
                           height * (0.5f + static_cast<float>(i / 6)) / 5};
        const RQX3dEntity* const entity = views[view]->PickAt(place);
        picked += entity != nullptr ? entity->GetName() : "-";
        picked += ' ';
        // Even and odd points try the two values of the last argument in turn. The names are
        // joined as they come, so another order of the same objects counts as a difference.
        for (const RQXRenderObject* object :
             views[view]->PickRectangle({place.x, place.y, place.x + 15.0f, place.y + 15.0f}, i % 2 == 0)) {
            if (QXObjectDerivesFrom(object, QXClassIds::Entity3d))
                picked += object->GetName();
        }
        picked += '\n';
    }
    return picked;
}

/// Empty when both look alike.
std::string Compare(const Picture& seen, const Picture& expected)
{
    std::ostringstream differences;
    std::vector<Shape> missing = expected.shapes;
    for (const Shape& shape : seen.shapes) {
        // A match is used up, so a shape that is drawn twice has to be expected twice. The order
        // of the shapes plays no part.
        const auto found = std::ranges::find_if(missing, [&](const Shape& one) { return one.IsNear(shape); });
        if (found != missing.end())
            missing.erase(found);
        else
            differences << "too many: " << shape << '\n';
    }
    for (const Shape& shape : missing)
        differences << "missing: " << shape << '\n';
    // For blended entities the order does count, and so does their number.
    const bool isSameOrder =
        std::ranges::equal(seen.blended, expected.blended,
                           [](const JxVec3& a, const JxVec3& b) { return JxLengthVec3(a - b) < 1e-3f; });
    if (!isSameOrder) {
        for (const Picture* picture : {&seen, &expected}) {
            differences << "blended:";
            for (const JxVec3& place : picture->blended)
                differences << ' ' << place.x << '/' << place.y << '/' << place.z;
            differences << '\n';
        }
    }
    return differences.str();
}

using RandomViews = RenderEngineTest;

TEST_F(RandomViews, LookAsIfMadeAnew)
{
    for (unsigned round = 0; round < 60; ++round) {
        std::mt19937 frames(round);
        SharedWorld world(round);
        // Callbacks are added ahead of the changes, here and in the fresh world, since an object
        // that is replaced later loses its own.
        if (round % 2 != 0)
            world.AddCallbacks(true);
        const int changes = 1 + static_cast<int>(frames() % 40);
        for (int i = 0; i < changes; ++i) {
            // About half of the changes come after a frame of a random view, so the other view may
            // be several changes behind when it is drawn next.
            if (frames() % 2 == 0)
                world.Draw(static_cast<int>(frames() % SharedWorld::ViewCount));
            world.Change();
        }
        for (int view = 0; view < SharedWorld::ViewCount; ++view) {
            // Each view gets a world of its own to compare with, because drawing one view could
            // leave traces that the next would show.
            SharedWorld fresh(round);
            if (round % 2 != 0)
                fresh.AddCallbacks(false);
            for (int i = 0; i < changes; ++i)
                fresh.Change();
            const Picture seen = world.Look(view);
            // Without an override, the fresh world draws with acceptsStageBlend off, so a layer
            // may be a draw of its own there and a texture stage in the other world.
            // DescribeStages makes the two read alike.
            RasterizerRecorder::Instance().acceptsStageBlend = fresh.HasOverride(view);
            const Picture expected = fresh.Look(view);
            // Set back before the comparison, as a failed assertion leaves the test at once and
            // the recorder is shared with other tests.
            RasterizerRecorder::Instance().acceptsStageBlend = true;
            ASSERT_EQ(Compare(seen, expected), "")
                << "round " << round << " view " << view << " after " << changes << " changes";
            // Puts a frame of the other view in between, so picking has to go by the last frame of
            // its own view and not by the latest one drawn.
            world.Draw(1 - view);
            ASSERT_EQ(world.Pick(view), fresh.Pick(view)) << "round " << round << " view " << view;
        }
    }
}
} // namespace
