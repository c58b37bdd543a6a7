/*
 * Keeps what gives an entity its form and motion: its meshes with the active one among them, its
 * animations, its skin and the weights of the blend shapes. A change of the active mesh goes
 * through SelectMesh, which carries the weights over and makes box and pose outdated. The weights
 * belong to the entity and not to the mesh, so entities that share a mesh can differ, and a
 * posedStamp of zero makes the vertices be moved again before picking.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXObjectHold.h"
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/ResizeFilled.h"

#include <algorithm>
#include <map>
#include <string_view>

using EntityFlags = QX3dEntityFlags;
using RenderFlags = QX3dRenderFlags;

QXMesh* RQX3dEntity::GetActiveMesh() const
{
    return activeMesh;
}

// Returns the mesh that was active before, or the given one when nothing changes. In that case the
// mesh is not added to the list either.
QXMesh* RQX3dEntity::SelectMesh(QXMesh* mesh, bool addToList)
{
    if (mesh == activeMesh)
        return mesh;
    // A box that a caller forced gives way to a real mesh, but stays when the active mesh is only
    // taken away.
    if (mesh != nullptr)
        ForceBox(nullptr, false);
    // This works on the active mesh, so it has to run before the pointer changes.
    if (skin != nullptr)
        KeepPositionsOutOfFiles(false);
    // Forms of one face share their shapes, and it keeps its expression. Of several shapes with one name,
    // each takes the weight of its counterpart.
    std::multimap<std::string_view, float> expression;
    for (int i = 0; activeMesh != nullptr && i < activeMesh->GetBlendShapeCount(); ++i)
        expression.emplace(activeMesh->GetBlendShapeName(i).CStr(), GetShapeWeight(i));
    JxArray<float> weights;
    for (int i = 0; mesh != nullptr && i < mesh->GetBlendShapeCount(); ++i) {
        // Taking the entry out leaves the next one of that name for the next shape. Old weights of
        // 0.2 and 0.7 for two shapes called "smile" go to the new "smile" shapes in that order,
        // and a name without a counterpart gets 0.
        const auto shape = expression.extract(mesh->GetBlendShapeName(i).CStr());
        weights.PushBack(shape ? shape.mapped() : 0.0f);
    }
    shapeWeights = std::move(weights);

    QXMesh* const previous = activeMesh;
    activeMesh = mesh;
    posedStamp = 0;
    InvalidateBox();
    if (mesh != nullptr && addToList)
        AttachMesh(mesh);
    return previous;
}

/// For an active mesh whose positions the skin knows.
void RQX3dEntity::KeepPositionsOutOfFiles(bool on) const
{
    if (activeMesh == nullptr)
        return;
    const std::uint32_t flags = activeMesh->GetMeshFlags();
    const std::uint32_t wanted =
        on ? flags | QXMeshFlags::PositionsNotSaved : flags & ~QXMeshFlags::PositionsNotSaved;
    if (wanted != flags)
        activeMesh->SetMeshFlags(wanted);
}

/// Whether the skin knows the positions of all vertices of the active mesh.
bool RQX3dEntity::SkinFitsMesh() const
{
    if (activeMesh == nullptr)
        return false;
    // Callers make sure that there is a skin.
    return skin->CountVertices() == activeMesh->GetDeformVertexCount();
}

int RQX3dEntity::MeshCount() const
{
    return meshes.Count();
}

QXMesh* RQX3dEntity::MeshAt(int index) const
{
    return static_cast<QXMesh*>(meshes.GetAt(index));
}

QXResult RQX3dEntity::AttachMesh(QXMesh* mesh)
{
    if (mesh != nullptr)
        meshes.AddIfAbsent(mesh);
    return QXResults::Ok;
}

QXResult RQX3dEntity::DetachMesh(QXMesh* mesh)
{
    if (meshes.EraseValue(mesh) == nullptr)
        return QXResults::InvalidParameter;
    // The first mesh left in the list takes over. The erased one is already gone from it and
    // cannot be chosen again.
    if (mesh == activeMesh)
        SelectMesh(MeshAt(0), true);
    return QXResults::Ok;
}

/// Puts copies in place of the meshes that other entities have, too. For an operation that holds the objects.
void RQX3dEntity::UnshareMeshes()
{
    if (GetContext() == nullptr)
        return;
    QXForEachLiving(meshes, [this](QXObject* mesh) {
        const JxArray<QXObject*>& entities = GetContext()->ListObjectsOfClass(QXClassIds::Entity3d, true);
        const bool isShared = std::any_of(entities.begin(), entities.end(), [&](const QXObject* object) {
            const auto* const entity = static_cast<const RQX3dEntity*>(object);
            return entity != this && (entity->activeMesh == mesh || entity->meshes.Contains(mesh));
        });
        auto* const copy = isShared ? static_cast<RQXMesh*>(GetContext()->CopyObject(mesh)) : nullptr;
        // The mesh is not shared or could not be copied, so it stays in the list as it is.
        if (copy == nullptr)
            return;
        copy->CompleteCopy(static_cast<const RQXMesh&>(*mesh));
        JoinSameScenes(copy);
        // The copy is not added to the list here, because the next step puts it in the place of
        // the original and it would stand there twice.
        if (mesh == activeMesh)
            SelectMesh(copy, false);
        std::replace(meshes.begin(), meshes.end(), mesh, static_cast<QXObject*>(copy));
    });
}

// Animations

void RQX3dEntity::AttachAnimation(QXObjectAnimation* animation)
{
    if (animation == nullptr)
        return;
    animation->FillMissingScaleKey(*this);
    animations.AddIfAbsent(animation);
    JoinSameScenes(animation);
}

void RQX3dEntity::DetachAnimation(QXObjectAnimation* animation)
{
    if (animations.EraseValue(animation) == nullptr)
        return;
    if (animations.IsEmpty())
        animations.Free();
    LeaveSameScenes(animation);
}

QXObjectAnimation* RQX3dEntity::AnimationAt(int index) const
{
    return static_cast<QXObjectAnimation*>(animations.GetAt(index));
}

int RQX3dEntity::AnimationCount() const
{
    return animations.Count();
}

// Skin

QXSkin* RQX3dEntity::MakeSkin()
{
    // Also lets files have the mesh's positions again, which nothing would do once the old skin is
    // gone.
    DropSkin();
    skin = QXSkin::Make();
    InvalidateBox();
    skin->DropMeshWeights(this);
    return skin.get();
}

bool RQX3dEntity::DropSkin()
{
    if (skin == nullptr)
        return false;
    KeepPositionsOutOfFiles(false);
    skin.reset();
    InvalidateBox();
    return true;
}

bool RQX3dEntity::RefreshSkin()
{
    return skin != nullptr && skin->DeformMesh(this, nullptr);
}

QXSkin* RQX3dEntity::GetSkinData() const
{
    return skin.get();
}

// Shape weights

void RQX3dEntity::SetShapeWeight(int index, float weight)
{
    FitShapeWeights();
    // Other indices are ignored. The weights were just fitted to the mesh, so a shape that it got
    // lately can be set at once.
    if (index >= 0 && index < shapeWeights.Count())
        shapeWeights[index] = weight;
    posedStamp = 0;
}

/// The mesh may have got other shapes.
void RQX3dEntity::FitShapeWeights()
{
    // New shapes begin with a weight of 0, and weights beyond the last shape are dropped.
    ResizeFilled(shapeWeights, activeMesh != nullptr ? activeMesh->GetBlendShapeCount() : 0, 0.0f);
}

void RQX3dEntity::SetShapeWeightByName(const char* name, float weight)
{
    if (activeMesh != nullptr)
        SetShapeWeight(activeMesh->FindBlendShape(name), weight);
}

float RQX3dEntity::GetShapeWeight(int index) const
{
    return index >= 0 && index < shapeWeights.Count() ? shapeWeights[index] : 0.0f;
}

float RQX3dEntity::GetShapeWeightByName(const char* name) const
{
    return activeMesh != nullptr ? GetShapeWeight(activeMesh->FindBlendShape(name)) : 0.0f;
}
