// Brings a finished scene into another unit of length.

#include "Sources/QXEngineContext.h"
#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "animation/controllers/QXMorphController.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "entities/RQX3dEntity.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"
#include "entities/curves/RQXCurvePoint.h"
#include "export/GeExportContext.h"
#include "export/GeLog.h"
#include "geometry/mesh/QXMesh.h"

#include <cstddef>
#include <vector>

namespace {
// Only row 3, the translation, holds a length. The other rows stay, because the points they act on
// are scaled by themselves and would otherwise get the factor twice. With 0.01 a translation of
// (100, 0, 50) becomes (1, 0, 0.5).
JxMat4 ScaleTranslation(JxMat4 matrix, float factor)
{
    matrix.SetRow(3, matrix.GetRow(3) * factor);
    return matrix;
}

// Initial vertex positions, bone bind matrices and the object's own bind matrix must all change by
// the same factor, or the skin would no longer fit the bones it was bound to.
void RescaleSkin(QXSkin& skin, float factor)
{
    for (int i = 0; i < skin.CountVertices(); ++i)
        *skin.FetchVertexRecord(i)->FetchInitialPosition() *= factor;
    for (int i = 0; i < skin.CountBones(); ++i) {
        QXSkinBoneData& bone = *skin.FetchBoneRecord(i);
        bone.StoreBindMatrix(ScaleTranslation(*bone.FetchBindMatrix(), factor));
    }
    JxMat4 bind;
    skin.FetchObjectBindMatrix(bind);
    skin.StoreObjectBindMatrix(ScaleTranslation(bind, factor));
}

/// The world matrix is left to the caller.
int RescaleEntity(RQX3dEntity& entity, float factor)
{
    entity.AccessLocalTransform() = ScaleTranslation(entity.GetLocalTransform(), factor);
    if (!entity.GetSkinData())
        return 1;
    RescaleSkin(*entity.GetSkinData(), factor);
    // The skin counts as an object of its own.
    return 2;
}

int RescaleEntities(const JxArray<QXObject*>& entities, float factor)
{
    int count = 0;
    std::vector<JxMat4> places;
    for (QXObject* object : entities) {
        auto* entity = static_cast<RQX3dEntity*>(object);
        // Noted before this entity's local matrix changes and before the roots are recomputed. The
        // last loop finds each matrix again by its index in the list.
        places.push_back(ScaleTranslation(entity->GetWorldTransform(), factor));
        count += RescaleEntity(*entity, factor);
    }
    for (QXObject* object : entities) {
        auto* entity = static_cast<RQX3dEntity*>(object);
        if (!entity->GetParentEntity())
            entity->RecomputeWorldFromLocal();
    }
    // Below what has vanished the local matrices don't tell where things stand.
    for (int i = 0; i < entities.Count(); ++i)
        static_cast<RQX3dEntity*>(entities[i])->AccessWorldTransform() = places[static_cast<std::size_t>(i)];
    return count;
}

void RescaleMesh(QXMesh& mesh, float factor)
{
    // Shapes follow the vertices, and ask all entities how. These wait and are scaled by themselves.
    QXBlendShapeData shapes;
    // The copy has to be taken before the shapes are cleared, as it is all that is left to restore
    // them from.
    mesh.GetBlendShapes(shapes);
    if (mesh.GetBlendShapeCount() > 0)
        mesh.SetBlendShapes({});
    const QXVertexArray<JxVec3> positions = mesh.GetDeformPositions();
    for (int i = 0; positions && i < mesh.GetDeformVertexCount(); ++i)
        positions[i] *= factor;
    mesh.DeformPositionsDone(false, false);

    if (shapes.names.IsEmpty())
        return;
    for (QXBlendShapeVertex& vertex : shapes.baseVertices)
        vertex.position *= factor;
    // Deltas are offsets from the base, so both take the same factor: a base of 100 with a delta
    // of 20 becomes 1 and 0.2 at 0.01, and the sum goes from 120 to 1.2.
    for (QXBlendShapeTarget& target : shapes.targets) {
        for (QXBlendShapeVertex& delta : target.deltas)
            delta.position *= factor;
    }
    mesh.SetBlendShapes(shapes);
}

// Needs at least one key, since the first is put in again at the end; the caller checks this.
void RescalePositionKeys(QXAnimController& controller, float factor)
{
    for (int i = 0; i < controller.GetKeyCount(); ++i) {
        QXAnimKey* key = controller.FetchKey(i);
        static_cast<QXVectorKey*>(key)->value *= factor;
        // Bezier keys carry their tangents with them, and these are lengths like the value.
        if (controller.GetType() == QXControllerType::BezierPosition) {
            auto* bezier = static_cast<QXBezierVectorKey*>(key);
            bezier->inTangent *= factor;
            bezier->outTangent *= factor;
        }
    }
    // Makes the controller work out its own tangents again.
    controller.InsertKey(controller.FetchKey(0));
}

void RescaleKeys(const QXObjectAnimation& animation, float factor)
{
    // Animations can share the controllers of one owner. Without this test two sharers would scale
    // the same keys twice, giving 0.0001 instead of 0.01.
    const QXObjectAnimation* owner = animation.FetchControllerOwner();
    if (owner && owner != &animation)
        return; // it is the owner's turn
    QXAnimController* positions = animation.FetchPositionController();
    if (positions && positions->GetKeyCount() > 0)
        RescalePositionKeys(*positions, factor);
    QXMorphController* morph = animation.FetchMorphController();
    for (int key = 0; morph && key < morph->GetKeyCount(); ++key) {
        QXMorphKey& shape = *morph->FetchKey(key);
        // A key without positions is passed over.
        for (int vertex = 0; shape.GetPositions() && vertex < shape.GetVertexCount(); ++vertex)
            shape.GetPositions()[vertex] *= factor;
    }
}
} // namespace

// The result counts entities, their skins, meshes and keyed animations; the rest is scaled but not
// counted. One skinned entity with one mesh and one keyed animation gives 4.
int GeExportContext::RescaleScene(float factor)
{
    // Builds up over several calls: 0.01 followed by 100 leads back to the unit at the start.
    lengthUnit *= factor;
    const auto list = [this](QXClassId classId) {
        // The engine context uses its own list again while objects change.
        return JxArray<QXObject*>(engineContext->ListObjectsOfClass(classId, true));
    };
    int count = RescaleEntities(list(QXClassIds::Entity3d), factor);
    for (QXObject* object : list(QXClassIds::CurvePoint)) {
        auto* point = static_cast<RQXCurvePoint*>(object);
        JxVec3 in;
        JxVec3 out;
        point->ReadTangents(&in, &out);
        in *= factor;
        out *= factor;
        point->WriteTangents(&in, &out);
    }
    for (QXObject* object : list(QXClassIds::Mesh)) {
        RescaleMesh(*static_cast<QXMesh*>(object), factor);
        ++count;
    }
    for (QXObject* object : list(QXClassIds::ObjectAnimation))
        RescaleKeys(*static_cast<QXObjectAnimation*>(object), factor);
    for (QXObject* object : list(QXClassIds::KeyedAnimation)) {
        auto* animation = static_cast<QXAnimation*>(object);
        // Comes after the loop over the object animations, so the position keys already have their
        // new size when the reference frame is set again.
        if (animation->QueryCharacter())
            animation->SetRootReferenceFrame(animation->QueryFrame());
        ++count;
    }

    for (QXObject* object : list(QXClassIds::Light)) {
        auto* light = static_cast<RQXLight*>(object);
        light->SetReach(light->GetReach() * factor);
    }
    for (QXObject* object : list(QXClassIds::Camera)) {
        auto* camera = static_cast<RQXCamera*>(object);
        // Both clip distances take the same factor, which keeps their ratio.
        camera->SetNearClip(camera->GetNearClip() * factor);
        camera->SetFarClip(camera->GetFarClip() * factor);
    }
    // Without a starting camera the fog's range isn't given as distances.
    const QXLevel* level = engineContext->GetCurrentLevel();
    if (QXScene* scene = level && environment.startingCamera ? level->GetLevelScene() : nullptr) {
        scene->SetFogStart(scene->GetFogStart() * factor);
        scene->SetFogEnd(scene->GetFogEnd() * factor);
        // Density is per length and so is divided, which keeps density times distance: 0.02 at 50
        // and 2 at 0.5 both give 1. The factor must not be 0.
        scene->SetFogDensity(scene->GetFogDensity() / factor);
    }
    if (log)
        log->Printf("RescaleScene with factor of %f, %d objects rescaled\n", static_cast<double>(factor),
                    count);
    return count;
}
