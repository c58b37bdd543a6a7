/*
 * Builds a world of objects, changes it at random, keeps the state of each object, changes it
 * again and sets the states back, then compares what the getters answer before and after. The
 * constructor makes the objects and fills a table of properties, each a pair of functions that
 * change and look at one thing of a class. Changing picks from this table, and looking goes
 * through all of it for each object in world, so a new property is tested by adding one entry. The
 * states are loaded in a random order, since objects refer to each other and none may depend on
 * another being ready.
 */
#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXParameter.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"
#include "entities/curves/RQXCurve.h"
#include "entities/curves/RQXCurvePoint.h"
#include "entities/sprites/RQXSprite3D.h"
#include "entities/sprites/RQXSpriteText.h"
#include "geometry/material/QXTexture.h"
#include "geometry/material/RQXMaterial.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxQuat.h"
#include "render/QXMaterialEffect.h"
#include "tests/support/RenderEngineTest.h"

#include <functional>
#include <numeric>
#include <random>

namespace {
using Numbers = std::vector<double>;
using RenderFlags = QX3dRenderFlags;

/// Something that callers can change of the objects of a class.
struct Property
{
    // Only used in the message of a failed comparison, and not unique: each render flag has the
    // same name, for example.
    const char* name;
    // Objects of derived classes are meant as well. Both functions cast to this class without a
    // check, so the class has to be tested before they are called.
    QXClassId classId;
    // Sets a random value, or does nothing where the object doesn't allow the change.
    std::function<void(QXObject&)> change;
    // What can be seen of the property as plain numbers, so that values of any type are compared
    // in the same way. The length may depend on the object.
    std::function<Numbers(QXObject&)> look;
};

/// A world whose states are kept, as scenes do it, and that looks as before after any changes and a reset.
class RandomReset : public RenderEngineTest, public testing::WithParamInterface<int>
{
protected:
    RandomReset();
    // The view was made from the manager and the context, so it goes while the base class still
    // has them.
    ~RandomReset() override { view.reset(); }

    // From 0 to limit - 1; limit must be above 0.
    int Below(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }
    /// Null now and then.
    template <class T>
    T* Any(QXClassId id, bool includeDerived = true)
    {
        const JxArray<QXObject*>& objects = context->ListObjectsOfClass(id, includeDerived);
        // One more than there are objects, and the last number stands for null: with 4 objects, 4
        // out of 0 to 4 gives null. An empty list gives null too.
        const int index = Below(objects.Count() + 1);
        return index < objects.Count() ? static_cast<T*>(objects[index]) : nullptr;
    }

    // Values for setters

    void Choose(bool& value) { value = Below(2) == 0; }
    // From 0 to 3. Setters that can't take 0, or have a smaller range, are given functions of
    // their own instead.
    void Choose(int& value) { value = Below(4); }
    // From 1 to 3. A caller that needs 0 as well subtracts 1, as the visibility does.
    void Choose(std::uint32_t& value) { value = static_cast<std::uint32_t>(1 + Below(3)); }
    void Choose(std::uint8_t& value) { value = static_cast<std::uint8_t>(Below(256)); }
    // Quarters from 0.25 to 2. They are exact in binary and never 0, so they can also serve as
    // sizes and distances.
    void Choose(float& value) { value = 0.25f * static_cast<float>(1 + Below(8)); }
    void Choose(JxVec2& value) { value = {Chosen<float>(), Chosen<float>()}; }
    void Choose(JxVec3& value) { value = {Chosen<float>(), Chosen<float>(), Chosen<float>()}; }
    void Choose(JxColor& value)
    {
        // Fifths survive being stored as bytes: 0.2 * 255 is 51, and so on up to 255. Alpha stays
        // 1.
        value = {0.2f * static_cast<float>(Below(6)), 0.2f * static_cast<float>(Below(6)),
                 0.2f * static_cast<float>(Below(6)), 1.0f};
    }
    void Choose(JxRect& value)
    {
        // Left and top are at most 2, right and bottom at least 3.25, so the rectangle has a width
        // and a height.
        value = {Chosen<float>(), Chosen<float>(), 3 + Chosen<float>(), 3 + Chosen<float>()};
    }
    void Choose(JxMat4& value)
    {
        // One matrix in three is mirrored. With the unequal scaling this tests that a state keeps
        // more than place and rotation.
        const float side = Below(3) == 0 ? -1.0f : 1.0f;
        value = JxMat4::Compose(Chosen<JxVec3>(), {side, 1.0f, 2.0f},
                                JxQuat::FromAxisAngle(JxAxisY, Chosen<float>()));
    }
    void Choose(QXMaterial*& value) { value = Any<QXMaterial>(QXClassIds::Material); }
    void Choose(QXTexture*& value) { value = Any<QXTexture>(QXClassIds::Texture); }
    // Plain 3D objects only, without derived classes, so lights, cameras or curves don't become
    // parents or targets.
    void Choose(RQX3dEntity*& value) { value = Any<RQX3dEntity>(QXClassIds::Object3d, false); }
    // Plain 2D entities only, so a sprite isn't chosen as a parent.
    void Choose(RQX2dEntity*& value) { value = Any<RQX2dEntity>(QXClassIds::Entity2d, false); }
    template <class T>
    T Chosen()
    {
        // The type selects the overload that fills it. A type without one doesn't compile, so no
        // value is left unset.
        T value;
        Choose(value);
        return value;
    }

    // What getters answer

    template <class T>
    static Numbers List(T value) requires std::is_arithmetic_v<T>
    {
        // Restricted to numbers, as otherwise a pointer to a derived class would match this
        // template better than the overload for objects.
        return {static_cast<double>(value)};
    }
    // Objects are compared by their id, and null is listed as 0.
    static Numbers List(const QXObject* object) { return List(object != nullptr ? object->GetId() : 0u); }
    static Numbers List(const JxVec2& value) { return {value.x, value.y}; }
    static Numbers List(const JxVec3& value) { return {value.x, value.y, value.z}; }
    static Numbers List(const JxColor& value) { return {value.r, value.g, value.b, value.a}; }
    static Numbers List(const JxRect& value) { return {value.left, value.top, value.right, value.bottom}; }
    static Numbers List(const JxMat4& value)
    {
        Numbers numbers;
        // Row by row, so the last row of the listed numbers is the place.
        for (const auto& row : value.m)
            numbers.insert(numbers.end(), std::begin(row), std::end(row));
        return numbers;
    }

    template <class T>
    void Add(QXClassId classId, const char* name, std::function<void(T&)> change,
             std::function<Numbers(T&)> look)
    {
        // The table holds functions on QXObject, and the casts to T are made here. T has to be the
        // class of the id or one of its bases.
        properties.push_back({name, classId, [change](QXObject& object) { change(static_cast<T&>(object)); },
                              [look](QXObject& object) { return look(static_cast<T&>(object)); }});
    }
    // For the common pair of getter and setter. The value is chosen by the type the setter takes,
    // without const and reference; what the setter returns is ignored.
    template <class T, class Got, class Value, class Answer>
    void Add(QXClassId classId, const char* name, Got (T::*get)() const, Answer (T::*set)(Value))
    {
        Add<T>(
            classId, name, [this, set](T& object) { (object.*set)(Chosen<std::remove_cvref_t<Value>>()); },
            [get](T& object) { return List((object.*get)()); });
    }
    // The same for getters that write into a reference instead of returning the value.
    template <class T, class Value>
    void Add(QXClassId classId, const char* name, void (T::*get)(Value&) const, void (T::*set)(const Value&))
    {
        Add<T>(
            classId, name, [this, set](T& object) { (object.*set)(Chosen<Value>()); },
            [get](T& object) {
                Value value;
                (object.*get)(value);
                return List(value);
            });
    }

    void AddEntityProperties();
    void AddLightAndCameraProperties();
    void AddCurveProperties();
    void Add2dProperties();
    void AddMaterialProperties();

    void ChangeSomething();
    std::vector<Numbers> LookAtAll();

    // Made before the objects and the table, with rectangles that the constructor sets later.
    std::unique_ptr<FakeRenderContext> view;
    std::mt19937 random;
    // Filled once in the constructor. LookAtAll and the test both count on its order and size
    // staying as they are.
    std::vector<Property> properties;
    // The objects whose states are kept. Curve points are not in it; they are seen through their
    // curves.
    std::vector<QXObject*> world;
};

RandomReset::RandomReset()
    : view(std::make_unique<FakeRenderContext>(*manager, context)), random(static_cast<unsigned>(GetParam()))
{
    // Two objects of each of 14 classes make 28, so an object can refer to another of its own
    // class.
    for (const QXClassId id :
         {QXClassIds::Texture, QXClassIds::Material, QXClassIds::Mesh, QXClassIds::Object3d,
          QXClassIds::Light, QXClassIds::TargetLight, QXClassIds::Camera, QXClassIds::TargetCamera,
          QXClassIds::Curve, QXClassIds::Sprite3d, QXClassIds::Place, QXClassIds::Entity2d,
          QXClassIds::Sprite, QXClassIds::SpriteText}) {
        for (int i = 0; i < 2; ++i)
            world.push_back(Create(id));
    }
    // Two shapes, because the shape weights below are set and read with the indices 0 and 1.
    for (QXObject* mesh : context->ListObjectsOfClass(QXClassIds::Mesh, false)) {
        QXBlendShapeData shapes;
        for (const char* name : {"Smile", "Frown"})
            shapes.names.PushBack(name);
        static_cast<QXMesh*>(mesh)->SetBlendShapes(shapes);
    }
    // All 3D entities start with a skin, since the table can only take it away. The points made
    // below come too late for this loop.
    for (QXObject* entity : context->ListObjectsOfClass(QXClassIds::Entity3d, true))
        static_cast<RQX3dEntity*>(entity)->MakeSkin();
    for (QXObject* curve : context->ListObjectsOfClass(QXClassIds::Curve, false)) {
        // Three points give each curve a shape from the start, before any are added or removed.
        for (int i = 0; i < 3; ++i) {
            auto* const point = Create<RQXCurvePoint>(QXClassIds::CurvePoint);
            point->SetLocation(Chosen<JxVec3>());
            static_cast<RQXCurve*>(curve)->AddPoint(point);
        }
    }
    // Sprites and text sprites get four slots of 16 by 8 pixels. The slot property chooses among
    // these four, and the picture of a text is read in this size.
    for (QXObject* object : context->ListObjectsOfClass(QXClassIds::Sprite, true)) {
        for (int slot = 0; slot < 4; ++slot)
            static_cast<RQXSprite*>(object)->Create(16, 8, 32, slot);
    }
    // Without derived classes: sprites have just been given their size.
    for (QXObject* object : context->ListObjectsOfClass(QXClassIds::Entity2d, false))
        static_cast<RQX2dEntity*>(object)->SetScreenRect(Chosen<JxRect>());
    // Draws the texts once, so that the first look at their pixels already finds a picture.
    for (QXObject* object : context->ListObjectsOfClass(QXClassIds::SpriteText, false))
        static_cast<RQXSpriteText*>(object)->RenderText();
    // The view and the window differ in size, so a place reckoned from the wrong one comes out
    // different.
    view->viewRectangle = {0, 0, 100, 80};
    view->windowRectangle = {0, 0, 200, 90};
    // The order decides which property a random number selects. Adding one changes what all seeds
    // do from then on.
    AddEntityProperties();
    AddLightAndCameraProperties();
    AddCurveProperties();
    Add2dProperties();
    AddMaterialProperties();
}

void RandomReset::AddEntityProperties()
{
    constexpr QXClassId id = QXClassIds::Entity3d;
    // Registered for the common base, so that it reaches the 2D and the 3D entities with one
    // entry.
    Add<QXObject>(
        QXClassIds::RenderObject, "visibility",
        [this](QXObject& object) { object.SetVisibility(Chosen<std::uint32_t>() - 1); },
        [](QXObject& object) {
            // The factor makes a double of each bool, as a list in braces accepts no narrowing
            // from whole numbers. The same is done below for ints and bytes.
            return Numbers{1.0 * object.HasObjectFlags(QXObjectFlags::Shown),
                           1.0 * object.HasObjectFlags(QXObjectFlags::HiddenWithChildren)};
        });
    Add(id, "picking", &RQX3dEntity::IsPickEnabled, &RQX3dEntity::SetPickEnabled);
    Add(id, "blend hint", &RQX3dEntity::GetBlendHint, &RQX3dEntity::SetBlendHint);
    Add(id, "draw order", &RQX3dEntity::GetDrawOrder, &RQX3dEntity::SetDrawOrder);
    // Each flag is a property of its own, so that a failure concerns one flag and the others can
    // be set independently.
    for (const std::uint32_t flag :
         {RenderFlags::BlendingForced, RenderFlags::DepthWriteOff, RenderFlags::DepthTestAlways,
          RenderFlags::DepthOnly, RenderFlags::DrawnFirst}) {
        Add<RQX3dEntity>(
            id, "render flag",
            [this, flag](RQX3dEntity& entity) {
                // Drawn once and kept, because both arguments depend on it: the flag is either
                // added or removed, not both or neither.
                const bool on = Chosen<bool>();
                entity.ChangeRenderFlags(on ? flag : 0, on ? 0 : flag);
            },
            [flag](RQX3dEntity& entity) { return List(entity.GetRenderFlags() & flag); });
    }
    Add<RQX3dEntity>(
        id, "parent",
        [this](RQX3dEntity& entity) {
            // Curve points stay with their curve and are not moved to another parent.
            if (!QXObjectDerivesFrom(&entity, QXClassIds::CurvePoint))
                entity.AttachToParent(Chosen<RQX3dEntity*>(), Chosen<bool>());
        },
        [](RQX3dEntity& entity) { return List(entity.GetParentEntity()); });
    // Set in the parent's space but looked at in the world's. So a parent that is loaded after its
    // child must still leave the child at the right place.
    Add<RQX3dEntity>(
        id, "place",
        [this](RQX3dEntity& entity) { entity.SetLocalTransform(Chosen<JxMat4>(), Chosen<bool>()); },
        [](RQX3dEntity& entity) { return List(entity.GetWorldTransform()); });

    Add<RQX3dEntity>(
        id, "meshes",
        [this](RQX3dEntity& entity) {
            // Can be null, and needn't be one that the entity has.
            auto* const mesh = Any<QXMesh>(QXClassIds::Mesh);
            if (QXObjectDerivesFrom(&entity, QXClassIds::Curve))
                return;
            if (Chosen<bool>())
                entity.SelectMesh(mesh);
            else
                entity.DetachMesh(mesh);
        },
        [](RQX3dEntity& entity) {
            if (entity.ClassId() == QXClassIds::Curve)
                return Numbers(); // it makes its own
            // The active mesh comes first, then the whole list in order, so a mesh that is back
            // but not selected is noticed.
            Numbers meshes = List(entity.GetActiveMesh());
            for (int i = 0; i < entity.MeshCount(); ++i)
                meshes.push_back(entity.MeshAt(i)->GetId());
            return meshes;
        });
    Add<RQX3dEntity>(
        id, "shape weights",
        [this](RQX3dEntity& entity) { entity.SetShapeWeight(Below(2), Chosen<float>()); },
        [](RQX3dEntity& entity) {
            // Both weights are read although a change sets only one, so a reset that mixes up the
            // two shows.
            return Numbers{entity.GetShapeWeight(0), entity.GetShapeWeight(1)};
        });
    // Can only be dropped. A skin dropped after the state was kept has to come back; one dropped
    // before has to stay away.
    Add<RQX3dEntity>(
        id, "skin", [](RQX3dEntity& entity) { entity.DropSkin(); },
        [](RQX3dEntity& entity) { return List(entity.GetSkinData() != nullptr); });

    constexpr QXClassId sprite = QXClassIds::Sprite3d;
    // From here the entries are for 3D sprites only; as entities they also have those above.
    Add(sprite, "material", &RQXSprite3D::GetSpriteMaterial, &RQXSprite3D::SetSpriteMaterial);
    Add(sprite, "size", &RQXSprite3D::GetSpriteSize, &RQXSprite3D::SetSpriteSize);
    Add(sprite, "offset", &RQXSprite3D::GetSpriteOffset, &RQXSprite3D::SetSpriteOffset);
    Add(sprite, "texture rectangle", &RQXSprite3D::GetSpriteUVRect, &RQXSprite3D::SetSpriteUVRect);
    Add(sprite, "facing mode", &RQXSprite3D::GetFacingMode, &RQXSprite3D::SetFacingMode);
}

void RandomReset::AddLightAndCameraProperties()
{
    constexpr QXClassId light = QXClassIds::Light;
    Add(light, "colour", &RQXLight::GetLightColour, &RQXLight::SetLightColour);
    Add(light, "constant", &RQXLight::GetAttenuationConstant, &RQXLight::SetAttenuationConstant);
    Add(light, "linear", &RQXLight::GetAttenuationLinear, &RQXLight::SetAttenuationLinear);
    Add(light, "quadratic", &RQXLight::GetAttenuationQuadratic, &RQXLight::SetAttenuationQuadratic);
    // Kinds run from 1 to 3, and the general choice for an int could give 0.
    Add<RQXLight>(
        light, "kind", [this](RQXLight& one) { one.SetLightKind(1 + Below(3)); },
        [](RQXLight& one) { return List(one.GetLightKind()); });
    Add(light, "reach", &RQXLight::GetReach, &RQXLight::SetReach);
    Add<RQXLight>(
        light, "cones",
        [this](RQXLight& one) {
            // Set whatever the kind, though only a spotlight shows them. So a light can become a
            // spot later with cones it got before.
            one.SetInnerCone(Chosen<float>());
            one.SetOuterCone(Chosen<float>());
            one.SetConeFalloff(Chosen<float>());
        },
        [](RQXLight& one) {
            // For other kinds the list is empty. A light that comes back as another kind fails
            // here by the length of the list as well.
            return one.GetLightKind() == QXLightDesc::Spot
                       ? Numbers{one.GetInnerCone(), one.GetOuterCone(), one.GetConeFalloff()}
                       : Numbers();
        });
    Add(light, "active", &RQXLight::IsActive, &RQXLight::SetActive);
    Add(light, "specular", &RQXLight::IsSpecularEnabled, &RQXLight::SetSpecularEnabled);
    Add(light, "power", &RQXLight::GetPower, &RQXLight::SetPower);
    // The target can be null. A light and the object it aims at are loaded in any order.
    Add(light, "target", &RQXLight::GetAimTarget, &RQXLight::SetAimTarget);

    constexpr QXClassId camera = QXClassIds::Camera;
    Add(camera, "near clip", &RQXCamera::GetNearClip, &RQXCamera::SetNearClip);
    Add(camera, "far clip", &RQXCamera::GetFarClip, &RQXCamera::SetFarClip);
    Add(camera, "view angle", &RQXCamera::GetViewAngle, &RQXCamera::SetViewAngle);
    Add(camera, "projection kind", &RQXCamera::GetProjectionKind, &RQXCamera::SetProjectionKind);
    Add(camera, "zoom", &RQXCamera::GetOrthoZoom, &RQXCamera::SetOrthoZoom);
    Add(camera, "target", &RQXCamera::GetAimTarget, &RQXCamera::SetAimTarget);
    // Both sides are from 1 to 9, so neither is 0.
    Add<RQXCamera>(
        camera, "aspect", [this](RQXCamera& one) { one.SetAspect(1 + Below(9), 1 + Below(9)); },
        [](RQXCamera& one) {
            int width, height;
            one.GetAspect(width, height);
            return Numbers{1.0 * width, 1.0 * height};
        });
}

void RandomReset::AddCurveProperties()
{
    constexpr QXClassId curve = QXClassIds::Curve;
    Add(curve, "fit", &RQXCurve::GetFitCoefficient, &RQXCurve::SetFitCoefficient);
    // From 1 to 9 segments; a curve with none isn't tried.
    Add<RQXCurve>(
        curve, "segments", [this](RQXCurve& one) { one.SetSegmentCount(1 + Below(9)); },
        [](RQXCurve& one) { return List(one.GetSegmentCount()); });
    // Both branches are calls made for their effect. Opening an open curve, or closing a closed
    // one, is tried as well.
    Add<RQXCurve>(
        curve, "ends", [this](RQXCurve& one) { Chosen<bool>() ? one.OpenCurve() : one.CloseCurve(); },
        [](RQXCurve& one) { return List(one.IsOpen()); });
    Add<RQXCurve>(
        curve, "points",
        [this](RQXCurve& one) {
            if (Chosen<bool>())
                one.RemovePoint(one.PointAt(Below(4)));
            else
                one.AddPoint(Create<RQXCurvePoint>(QXClassIds::CurvePoint));
        },
        [](RQXCurve& one) {
            Numbers shape;
            // The ids show which points the curve has and in what order; the places sampled after
            // them show the form that these give it.
            for (int i = 0; i < one.PointCount(); ++i)
                shape.push_back(one.PointAt(i)->GetId());
            for (const float parameter : {0.0f, 0.3f, 0.8f}) {
                // Set to zero first, so that the numbers are defined even if the curve writes
                // nothing.
                JxVec3 position{};
                one.EvaluateAt(parameter, &position);
                shape.insert(shape.end(), {position.x, position.y, position.z});
            }
            return shape;
        });

    // No point is in world, so these are changed but not looked at directly. What they do shows in
    // the places along the curve, which the points entry samples.
    constexpr QXClassId point = QXClassIds::CurvePoint;
    Add(point, "bias", &RQXCurvePoint::GetTcbBias, &RQXCurvePoint::SetTcbBias);
    Add(point, "tension", &RQXCurvePoint::GetTcbTension, &RQXCurvePoint::SetTcbTension);
    Add(point, "continuity", &RQXCurvePoint::GetTcbContinuity, &RQXCurvePoint::SetTcbContinuity);
    Add(point, "linear", &RQXCurvePoint::IsLinear, &RQXCurvePoint::SetLinear);
    Add(point, "tangents", &RQXCurvePoint::HasAutoTangents, &RQXCurvePoint::SetAutoTangents);
}

void RandomReset::Add2dProperties()
{
    constexpr QXClassId entity = QXClassIds::Entity2d;
    // Parents are plain 2D entities or null. The place in the next entry depends on the parent, so
    // the two are also tested together.
    Add<RQX2dEntity>(
        entity, "parent", [this](RQX2dEntity& one) { one.SetParent2D(Chosen<RQX2dEntity*>()); },
        [](RQX2dEntity& one) { return List(one.GetParent2D()); });
    Add<RQX2dEntity>(
        entity, "rectangle",
        [this](RQX2dEntity& one) { one.SetScreenRect(Chosen<JxRect>(), Chosen<bool>()); },
        [](RQX2dEntity& one) { return List(one.FindPlace()); });
    Add(entity, "fractions", &RQX2dEntity::UsesRelativeRect, &RQX2dEntity::SetUseRelativeRect);
    Add(entity, "texture window", &RQX2dEntity::GetTextureWindow, &RQX2dEntity::SetTextureWindow);
    Add(entity, "use of it", &RQX2dEntity::UsesTextureWindow, &RQX2dEntity::SetUseTextureWindow);
    Add(entity, "picking", &RQX2dEntity::IsPickEnabled, &RQX2dEntity::SetPickEnabled);
    Add(entity, "layer", &RQX2dEntity::IsBackLayer, &RQX2dEntity::SetBackLayer);
    Add(entity, "clipping", &RQX2dEntity::IsClippedByParent, &RQX2dEntity::SetClippedByParent);
    Add(entity, "view", &RQX2dEntity::IsViewportRelative, &RQX2dEntity::SetViewportRelative);
    Add(entity, "clipping by the view", &RQX2dEntity::ClipsToViewport, &RQX2dEntity::SetClipToViewport);
    Add(entity, "draw order", &RQX2dEntity::GetDrawOrder, &RQX2dEntity::SetDrawOrder);
    Add<RQX2dEntity>(
        entity, "material",
        [this](RQX2dEntity& one) {
            // All classes are still looked at, so a sprite whose own material is exchanged by a
            // reset is noticed.
            if (one.ClassId() == QXClassIds::Entity2d) // others show their own picture
                one.SetMaterial2D(Chosen<QXMaterial*>());
        },
        [](RQX2dEntity& one) { return List(one.GetMaterial2D()); });

    constexpr QXClassId sprite = QXClassIds::Sprite;
    Add<RQXSprite>(
        sprite, "key colour",
        [this](RQXSprite& one) {
            // Colour and switch are set in one change, and each is looked at by itself.
            one.SetKeyColor(Chosen<std::uint32_t>());
            one.EnableKeyColor(Chosen<bool>());
            if (one.ClassId() == QXClassIds::SpriteText)
                static_cast<RQXSpriteText&>(one).RenderText();
        },
        [](RQXSprite& one) {
            return Numbers{1.0 * one.KeyColor(), 1.0 * one.IsKeyColorEnabled()};
        });
    Add<RQXSprite>(
        sprite, "slot",
        [this](RQXSprite& one) {
            // Only plain sprites change the slot, among the four made in the constructor. Text
            // sprites are looked at but left alone.
            if (one.ClassId() == QXClassIds::Sprite)
                one.SelectSlot(Below(4));
        },
        [](RQXSprite& one) { return List(one.CurrentSlot()); });
    Add(sprite, "filtering", &RQXSprite::IsFilteringEnabled, &RQXSprite::SetFiltering);
    Add<RQXSprite>(
        sprite, "alpha test",
        [this](RQXSprite& one) {
            // Switch, reference and function go in together, so each is tested with the others at
            // any value, also while the test is off.
            one.SetAlphaTest(Chosen<bool>(), Chosen<std::uint8_t>(), Chosen<std::uint32_t>());
        },
        [](RQXSprite& one) {
            return Numbers{1.0 * one.IsAlphaTestEnabled(), 1.0 * one.GetAlphaReference(),
                           1.0 * one.GetAlphaFunction()};
        });
    Add<RQXSprite>(
        sprite, "blending",
        [this](RQXSprite& one) {
            // The factors are given even when blending is switched off, and they have to come back
            // all the same.
            one.SetBlending(Chosen<bool>(), Chosen<std::uint32_t>(), Chosen<std::uint32_t>());
        },
        [](RQXSprite& one) {
            return Numbers{1.0 * one.IsBlendingEnabled(), 1.0 * one.GetSourceBlend(),
                           1.0 * one.GetDestinationBlend()};
        });
    Add<RQXSprite>(
        sprite, "tint", [this](RQXSprite& one) { one.SetModulateColor(Chosen<bool>(), Chosen<JxColor>()); },
        [](RQXSprite& one) {
            // The four parts of the colour come first and the switch last, so the colour is
            // compared even when it isn't applied.
            Numbers tint = List(one.GetModulateColor());
            tint.push_back(one.IsModulateColorEnabled());
            return tint;
        });

    constexpr QXClassId text = QXClassIds::SpriteText;
    Add(text, "text colour", &RQXSpriteText::GetTextColor, &RQXSpriteText::SetTextColor);
    Add(text, "background", &RQXSpriteText::GetBackgroundColor, &RQXSpriteText::SetBackgroundColor);
    Add(text, "alignment", &RQXSpriteText::GetAlign, &RQXSpriteText::SetAlign);
    // Text and font are compared by the pixels they make, which also shows whether a reset draws
    // the text again.
    Add<RQXSpriteText>(
        text, "picture",
        [this](RQXSpriteText& one) {
            // Evenly a narrow text, a wide text or a font. Either text can be null, which tests a
            // sprite without any.
            switch (Below(3)) {
            case 0:
                return one.SetText(Chosen<bool>() ? "Start" : nullptr);
            case 1:
                return one.SetTextW(Chosen<bool>() ? u"Ende" : nullptr);
            default:
                // Sizes from 6 to 9, as the picture is only 8 pixels high.
                one.SetFont("Arial", 6 + Below(4), 400, Chosen<bool>(), Chosen<bool>());
            }
        },
        [](RQXSpriteText& one) {
            // All 128 pixels, row by row: i = 37 is column 5 of row 2.
            Numbers pixels;
            for (int i = 0; i < 16 * 8; ++i)
                pixels.push_back(one.PixelAt(i % 16, i / 16, -1));
            return pixels;
        });
}

void RandomReset::AddMaterialProperties()
{
    constexpr QXClassId id = QXClassIds::Material;
    using Material = QXMaterial;
    Add(id, "power", &Material::GetPower, &Material::SetPower);
    Add(id, "ambient", &Material::GetAmbient, &Material::SetAmbient);
    Add(id, "diffuse", &Material::GetDiffuse, &Material::SetDiffuse);
    Add(id, "specular", &Material::GetSpecular, &Material::SetSpecular);
    Add(id, "emissive", &Material::GetEmissive, &Material::SetEmissive);
    // One property for each texture of the material; i is captured by value, as the functions
    // outlive the loop.
    for (int i = 0; i < Material::TextureCount; ++i) {
        Add<Material>(
            id, "texture", [this, i](Material& one) { one.SetTexture(i, Chosen<QXTexture*>()); },
            [i](Material& one) { return List(one.GetTexture(i)); });
    }
    Add(id, "texture blending", &Material::GetTextureBlendMode, &Material::SetTextureBlendMode);
    Add(id, "min filter", &Material::GetTextureMinFilter, &Material::SetTextureMinFilter);
    Add(id, "mag filter", &Material::GetTextureMagFilter, &Material::SetTextureMagFilter);
    Add(id, "address mode", &Material::GetTextureAddressMode, &Material::SetTextureAddressMode);
    Add(id, "border", &Material::GetTextureBorderColor, &Material::SetTextureBorderColor);
    Add(id, "source blend", &Material::GetSourceBlend, &Material::SetSourceBlend);
    Add(id, "destination blend", &Material::GetDestBlend, &Material::SetDestBlend);
    Add(id, "two sides", &Material::IsTwoSided, &Material::SetTwoSided);
    Add(id, "their lighting", &Material::HasTwoSidedLighting, &Material::SetTwoSidedLighting);
    Add(id, "depth write", &Material::IsDepthWriteOn, &Material::SetDepthWrite);
    Add(id, "alpha blending", &Material::IsAlphaBlendOn, &Material::SetAlphaBlend);
    Add(id, "depth function", &Material::GetDepthFunc, &Material::SetDepthFunc);
    Add(id, "perspective", &Material::IsPerspectiveCorrectOn, &Material::SetPerspectiveCorrect);
    Add(id, "fill mode", &Material::GetFillMode, &Material::SetFillMode);
    // The bool adds 0 or 1, so the mode is 1 or 2.
    Add<Material>(
        id, "shade mode", [this](Material& one) { one.SetShadeMode(1 + Chosen<bool>()); },
        [](Material& one) { return List(one.GetShadeMode()); });
    Add(id, "alpha test", &Material::IsAlphaTestOn, &Material::SetAlphaTest);
    Add(id, "alpha function", &Material::GetAlphaFunc, &Material::SetAlphaFunc);
    Add(id, "alpha reference", &Material::GetAlphaRef, &Material::SetAlphaRef);
    // Has to be set back before its parameter means anything, as the next entry reads the
    // parameter by the effect in use.
    Add(id, "effect", &Material::GetEffect, &Material::SetEffect);
    Add<Material>(
        id, "effect parameter",
        [this](Material& one) {
            // The parameter is treated as an int only with this effect. With another, or with
            // none, it could hold something else or be missing, so it is left alone.
            if (one.GetEffectParameter() != nullptr && one.GetEffect() == QXMaterialEffect::TexGen) {
                const int mode = Below(4);
                one.GetEffectParameter()->StoreValue(&mode);
            }
        },
        [](Material& one) {
            // Stays 0 where there is no such parameter. The check has to match the one in the
            // change, or a value would be read as the wrong type.
            int mode = 0;
            if (one.GetEffectParameter() != nullptr && one.GetEffect() == QXMaterialEffect::TexGen)
                one.GetEffectParameter()->CopyValueOut(&mode);
            return List(mode);
        });
}

void RandomReset::ChangeSomething()
{
    // Properties are drawn evenly, not objects, so classes with many entries are changed more
    // often.
    const Property& property = properties[random() % properties.size()];
    // With null nothing happens this time. For a class with two objects that is one time in three.
    if (auto* const object = Any<QXObject>(property.classId))
        property.change(*object);
}

/// Of each object of the world all that can be changed.
std::vector<Numbers> RandomReset::LookAtAll()
{
    std::vector<Numbers> looks;
    for (QXObject* object : world) {
        // Each object gets an entry for each property, empty where the class doesn't fit. This
        // fixed grid lets the test find object and property again from the index.
        for (const Property& property : properties)
            looks.push_back(QXObjectDerivesFrom(object, property.classId) ? property.look(*object)
                                                                          : Numbers());
    }
    return looks;
}

TEST_P(RandomReset, BringsBackWhatWasThere)
{
    // From 0 to 999 changes, drawn once at the start of the loop. With few, the states are kept of
    // a world that is nearly new.
    for (int i = Below(1000); i > 0; --i)
        ChangeSomething();
    const std::vector<Numbers> before = LookAtAll();
    std::vector<std::unique_ptr<QXChunk>> states;
    // In the order of world, so that state i belongs to object i. All are kept before the first
    // further change.
    for (QXObject* object : world)
        states.push_back(QXSaveObjectState(object, ~0u));

    for (int i = Below(1000); i > 0; --i)
        ChangeSomething();
    // The numbers 0 to size - 1 are shuffled and not the objects, as object and state have to stay
    // paired.
    std::vector<std::size_t> order(world.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::shuffle(order, random);
    // A child can be loaded before its parent, or a material before its texture. Only after the
    // last one does the world have to be right.
    for (const std::size_t i : order)
        QXLoadObjectState(world[i], states[i].get());

    const std::vector<Numbers> after = LookAtAll();
    for (std::size_t i = 0; i < before.size(); ++i) {
        // Undoes the grid of LookAtAll: with 100 properties, entry 250 would be property 50 of
        // object 2.
        const QXObject& object = *world[i / properties.size()];
        // A byte moves a colour by up to half of 1/255, about 0.002, which passes. A whole step of
        // 0.0039 doesn't.
        const auto isNear = [](double a, double b) { return std::abs(a - b) < 0.003; }; // colours are bytes
        // Lists of different length are unequal as well, so a point or a mesh too many is found
        // even if the other numbers agree.
        EXPECT_TRUE(std::ranges::equal(before[i], after[i], isNear))
            << properties[i % properties.size()].name << " of class " << object.ClassId() << "\n"
            << testing::PrintToString(before[i]) << "\n"
            << testing::PrintToString(after[i]);
    }
}

// Forty seeds, and so forty worlds; the seed also decides how often each is changed and in what
// order it is loaded.
INSTANTIATE_TEST_SUITE_P(Worlds, RandomReset, testing::Range(0, 40));
} // namespace
