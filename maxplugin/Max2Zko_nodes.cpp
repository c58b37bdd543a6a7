/*
 * Walks the scene tree and makes engine entities for its nodes, choosing the conversion by the
 * kind of object a node evaluates to. ConvertNode handles a parent before its children, so that
 * PlaceEntity can look up the parent's entity and hang the new one on it. Open groups, indentation
 * and progress live in the shared running state. Targets of cameras and lights are noted there
 * too, and AttachTargets settles what hangs on what around them, which needs the walk to be over.
 * The functions at the end turn host matrices into engine ones.
 */
#include "maxplugin/Max2Zko.h"

#include "animation/QXObjectAnimation.h"
#include "behavior/scenes/QXGroup.h"
#include "entities/RQX3dEntity.h"
#include "export/GeExportContext.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/PlaceInFile.h"
#include "maxplugin/ViewRotation.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostControllers.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostObjects.h"
#include "platform/host/HostScene.h"

namespace {
constexpr std::uint32_t Hidden = 0;
constexpr std::uint32_t Shown = 1;
constexpr int GroupIndentation = 2; // blanks

/// The entity stays where it is in the world.
void AttachEntity(const Node& node, RQX3dEntity& entity, RQX3dEntity* parent)
{
    entity.AttachToParent(parent, true);
    // Below what has vanished all places in the world are one.
    const PlaceInFile place(node, &entity);
    // Has to come after the attaching, which works out a local transform of its own to keep the
    // world place. Under a parent scaled to nothing that can't be done, so the local matrix is
    // written directly.
    if (place.IsLostAt(0))
        entity.AccessLocalTransform() = IsView(&entity) ? Max2Zko::ToEngineViewMatrix(place.LocalAt(0))
                                                        : Max2Zko::ToEngineMatrix(place.LocalAt(0));
}

bool IsController(const Node& node, ClassId classId)
{
    return node.transform != nullptr && node.transform->Class() == classId;
}

/// Whether the node is there for nothing but cameras and lights to look at.
bool IsTargetObject(const Node& node)
{
    const HostObject* object = node.Evaluate(0).object;
    return object != nullptr && object->Class() == TargetObjectClass;
}

/// Whether the node is a bone that isn't selected, or hangs on one. The body of a biped begins a figure of
/// its own.
bool BelongsToUnselectedBone(const Node& node)
{
    // These two end the climb through the parents. The root must be caught here, before its parent
    // is asked for.
    if (node.IsRoot() || IsController(node, BipedBodyControllerClass))
        return false;
    const bool isBone = IsController(node, BipedSlaveControllerClass) ||
                        (node.object != nullptr && node.object->Class() == BoneObjectClass);
    // The climb goes on past selected bones: a prop on a selected hand still belongs to an
    // unselected bone if the arm above isn't selected.
    return (isBone && !node.selected) || BelongsToUnselectedBone(*node.Parent());
}
} // namespace

bool Max2Zko::IsBiped(const Node& node)
{
    return IsController(node, FootstepControllerClass) || IsController(node, BipedSlaveControllerClass) ||
           IsController(node, BipedBodyControllerClass);
}

bool Max2Zko::TakesShape(const Node& node, const HostObject& object) const
{
    // saveBipedGeom lets everything through, plain bone objects included, not just the parts of a
    // biped.
    return options.saveBipedGeom || (!IsBiped(node) && object.Class() != BoneObjectClass);
}

bool Max2Zko::ConvertNode(Node& node)
{
    // False comes only from GetCancel and is handed up through all levels at once. A node that
    // can't be converted is reported instead, and the walk goes on.
    const auto convertChildren = [&] {
        for (int i = 0; i < node.ChildCount(); ++i) {
            if (!ConvertNode(*node.Child(i)))
                return false;
        }
        return true;
    };
    // Passing over a node doesn't pass over its children, which may be selected themselves.
    if (onlySelected && !node.selected) {
        // A gesture moves a few bones of a character that has the others as well. Files hold none of these.
        if (options.exportAnimationOnly && node.object != nullptr && BelongsToUnselectedBone(node)) {
            RQX3dEntity& entity = *exportContext->CreateEntity(node.name.c_str(), GeKeyOf(&node));
            // The world place must be set before attaching, which preserves it.
            entity.SetWorldTransform(ToEngineMatrix(node.NodeMatrix(0)), true);
            AttachEntity(node, entity, FindNodeEntity(node.Parent()));
        }
        return convertChildren();
    }

    ++running.nodesDone;
    // The check for a count above 0 prevents a division by zero. With 25 of 200 nodes done, 12.5
    // is cut to 12 percent.
    if (running.progressShown && running.nodeCount > 0)
        hostInterface->ProgressUpdate(static_cast<int>(100.0f * static_cast<float>(running.nodesDone) /
                                                       static_cast<float>(running.nodeCount)));
    if (hostInterface->GetCancel())
        return false;

    const int outerIndent = running.indentDepth;
    const bool opensGroup = node.groupHead && !options.groupToPlace;
    // The group is on the stack before the head is converted, so PlaceEntity adds the head's own
    // entity to it as well. A group opened inside another becomes an object of the outer one.
    if (opensGroup) {
        QXGroup* group = exportContext->CreateGroup(node.name.c_str(), GeKeyOf(&node));
        if (!running.groupStack.IsEmpty())
            running.groupStack.Back()->AddObject(group);
        running.groupStack.PushBack(group);
    }
    if (const HostObject* object = node.Evaluate(0).object) {
        switch (object->SuperClass()) {
        case GeometrySuperClass:
            ConvertGeometryNode(node);
            break;
        case CameraSuperClass:
            ConvertCamera(node);
            break;
        case LightSuperClass:
            ConvertLight(node);
            break;
        case ShapeSuperClass:
            if (options.splinesAsDummies)
                ConvertHelperNode(node);
            else
                ConvertCurve(node);
            break;
        case HelperSuperClass:
            ConvertHelperNode(node);
            break;
        default:
            break;
        }
    }
    if (!convertChildren())
        return false;
    // Taken off only after the children, which join the group through PlaceEntity. What follows
    // then goes to the outer group, if there is one.
    if (opensGroup)
        running.groupStack.Resize(running.groupStack.Count() - 1);
    // ConvertHelperNode deepens the indentation for a group head. Restoring it here lines up the
    // head's next sibling with the head.
    running.indentDepth = outerIndent;
    return true;
}

void Max2Zko::ConvertGeometryNode(Node& node)
{
    const HostObject* object = node.Evaluate(0).object;
    if (object == nullptr || IsTargetObject(node))
        return; // targets are made with their camera or light

    const char* name = node.name.c_str();
    RQX3dEntity* entity = options.exportAsCharacter ? exportContext->CreateBodyPart(name, GeKeyOf(&node))
                                                    : exportContext->Create3dObject(name, GeKeyOf(&node));
    if (entity == nullptr) {
        ReportNotConverted("node", node.name);
        return;
    }
    PlaceEntity(node, *entity);

    if (TakesShape(node, *object)) {
        // Asked before CanConvertTo, since patches can be turned into triangles too and would lose
        // their form as patches.
        if (object->Class() == PatchObjectClass)
            ConvertPatchMesh(node, *entity);
        else if (object->CanConvertTo(TriangleObjectClass))
            ConvertMesh(node, *entity);
        else
            ReportPartNotConverted("shape of", node.name);
    } else {
        Report(ReportLevel::Steps, "%sBiped Object: %s.....", Indentation().CStr(), name);
    }
    // Must come after PlaceEntity, which sets the visibility from the node and would show the part
    // again.
    if (IsBiped(node) && !options.saveBipedGeom)
        entity->SetVisibility(Hidden);
    if (IsController(node, FootstepControllerClass))
        entity->SetName("FloorRef");
    if (options.exportAnimation)
        ConvertNodeAnimation(node, *entity);
    Report(ReportLevel::Steps, "...Done\r\n");
}

/// Places hang on nothing and begin at the origin. So a group that is carried about can't be one, nor one
/// that has vanished then, nor one of a character.
bool Max2Zko::BecomesPlace(const Node& node) const
{
    if (!node.groupHead || !options.groupToPlace || options.PlaysInTurn() || HasVanished(node.NodeMatrix(0)))
        return false;
    // The parent's matrix is tested, not the head's own: it has to stay the same through the whole
    // animation range. A head under the root passes if the root's matrix does.
    const Interval range = hostInterface->AnimationRange();
    return node.Parent()->MatrixValidityAt(range.start).Covers(range);
}

void Max2Zko::ConvertHelperNode(Node& node)
{
    const HostObject* object = node.Evaluate(0).object;
    const char* name = node.name.c_str();
    const bool isPlace = BecomesPlace(node);
    // Used for the report alone. The choice of entity below depends only on isPlace and
    // exportAsCharacter.
    const std::string kind = [&]() -> std::string {
        if (isPlace)
            return "Place";
        if (node.groupHead && !options.groupToPlace)
            return "Group";
        return object != nullptr ? object->ClassName() : "Dummy";
    }();
    RQX3dEntity* entity = nullptr;
    if (isPlace)
        entity = exportContext->CreatePlace(name, GeKeyOf(&node));
    else if (options.exportAsCharacter)
        entity = exportContext->CreateBodyPart(name, GeKeyOf(&node));
    else
        entity = exportContext->CreateEntity(name, GeKeyOf(&node));

    Report(ReportLevel::Steps, "%s%s : %s.....", Indentation().CStr(), kind.c_str(), name);
    if (entity != nullptr) {
        PlaceEntity(node, *entity);
        if (isPlace)
            entity->SetWorldTransform(JxIdentityMatrix, true); // files would hold a rounding error
        if (options.exportAnimation)
            ConvertNodeAnimation(node, *entity);
        Report(ReportLevel::Steps, "Done\r\n");
    } else {
        ReportNotConverted("helper", node.name);
    }
    // Raised after the head's own line was reported, so the head stays at the outer depth and its
    // members appear two blanks further in.
    if (node.groupHead)
        running.indentDepth += GroupIndentation;
}

void Max2Zko::PlaceEntity(Node& node, RQX3dEntity& entity)
{
    const JxMat4 matrix = ToEngineMatrix(PlaceInFile(node, &entity).WorldAt(0));
    // Only a warning; the mirrored matrix is still used as it is.
    if (JxMatrixMirrors(matrix)) {
        Report(ReportLevel::Steps, "\r\nWarning Indirect Matrix detected for %s object...\r\n",
               entity.GetName());
        Report(ReportLevel::Steps, "\r\nAnimation may not be correct for this object...\r\n");
    }
    entity.SetWorldTransform(matrix, true);

    entity.SetVisibility(node.hidden ? Hidden : Shown);
    const HostObject* object = node.Evaluate(0).object;
    const bool isVisibleKind = object != nullptr && object->SuperClass() == GeometrySuperClass &&
                               object->Class() != BoneObjectClass && object->Class() != BipedObjectClass;
    // The engine passes over hidden lights, which would leave a level dark. The lamps of a character's scene
    // are hidden, or they would shine wherever the character goes.
    const bool lightsTheLevel =
        options.exportAsLevel && object != nullptr && object->SuperClass() == LightSuperClass;
    // With hideHelpers, a dummy, a camera or a bone is hidden and an ordinary mesh isn't. A light
    // escapes this in a level, but one whose node is hidden stays hidden from the line above.
    if (options.hideHelpers && !isVisibleKind && !lightsTheLevel)
        entity.SetVisibility(Hidden);
    if (!options.groupToPlace && !running.groupStack.IsEmpty())
        running.groupStack.Back()->AddObject(&entity);

    // Nodes right under the root stay unattached, at the world place just set.
    if (node.Parent() == nullptr || node.Parent()->IsRoot())
        return;
    // Riders go their own way where their horse is left out.
    if (onlySelected && !node.Parent()->selected && IsController(node, BipedBodyControllerClass))
        return;
    // Null is passed on if the parent has no entity, for example when it was left out of a
    // selection.
    AttachEntity(node, entity, FindNodeEntity(node.Parent()));
}

void Max2Zko::PlaceTarget(Node& node, RQX3dEntity& entity)
{
    PlaceEntity(node, entity);
    // The list is the only link from a target object to its entity: FindNodeEntity searches it,
    // and AttachTargets works through it.
    running.aimTargets.PushBack({&entity, &node});
}

void Max2Zko::AttachTargets()
{
    // What already hangs on the right parent is left alone. For the rest the transform keys are
    // made anew, since they are relative to the parent.
    const auto attach = [this](const Node* node, RQX3dEntity* entity, RQX3dEntity* parent) {
        if (entity == nullptr || parent == nullptr || entity->GetParentEntity() == parent)
            return;
        AttachEntity(*node, *entity, parent);
        // So far its keys were those of something that hangs on nothing.
        if (QXObjectAnimation* animation = entity->AnimationAt(0))
            ConvertTransform(*node, *animation);
    };
    JxArray<QXObject*> carried;
    // A camera may look at a target object or at an ordinary node. An ordinary node with an entity
    // simply carries the target, unless it has vanished at time 0; otherwise the target hangs
    // beside the node, on the parent of both.
    for (const auto& [target, node] : running.aimTargets) {
        RQX3dEntity* own = FindNodeEntity(node);
        if (own != nullptr && !IsTargetObject(*node) && !HasVanished(node->NodeMatrix(0))) {
            target->AttachToParent(own, true);
            // The node's movement now carries the target, so keys made for another parent are
            // dropped. They are gathered here and deleted together after the loop.
            if (QXObjectAnimation* animation = target->AnimationAt(0))
                carried.PushBack(animation);
            continue;
        }
        attach(node, target, FindNodeEntity(node->Parent()));
        // For a target object, own is the entity of a camera's or light's target, so things linked
        // to the target object in the scene end up on that one.
        for (int i = 0; i < node->ChildCount(); ++i)
            attach(node->Child(i), FindNodeEntity(node->Child(i)), own);
    }
    exportContext->DeleteObjects(carried);
}

RQX3dEntity* Max2Zko::FindNodeEntity(const Node* node) const
{
    const GeSourceKey key = GeKeyOf(node);
    // A node's own entity is preferred, then a camera, then a light. Null at the end tells callers
    // that the node was not exported.
    if (RQX3dEntity* entity = exportContext->FindEntity(key))
        return entity;
    if (RQX3dEntity* camera = exportContext->FindCamera(key))
        return camera;
    if (RQX3dEntity* light = exportContext->FindLight(key))
        return light;
    // Target objects have no other entities than those of the cameras and lights that look at them.
    for (int i = running.aimTargets.Count() - 1; i >= 0; --i)
        if (running.aimTargets[i].node == node)
            return IsTargetObject(*node) ? running.aimTargets[i].entity : nullptr;
    return nullptr;
}

// Rows 1 and 2 change places while SwapAxes converts the components within each row. Both are
// needed: one alone would leave the axis vectors in the wrong rows or in the wrong axes. Row 3,
// the position, keeps its row.
JxMat4 Max2Zko::ToEngineMatrix(const Matrix3& matrix)
{
    JxMat4 result;
    result.SetRow(0, SwapAxes(matrix.rows[0]));
    result.SetRow(1, SwapAxes(matrix.rows[2]));
    result.SetRow(2, SwapAxes(matrix.rows[1]));
    result.SetRow(3, SwapAxes(matrix.rows[3]));
    return result;
}

JxMat4 Max2Zko::ToEngineViewMatrix(const Matrix3& matrix)
{
    // ToViewMatrix works on the host's matrix, so it has to come before the change of axes.
    return ToEngineMatrix(ToViewMatrix(matrix));
}

// Each step is put in front of those before it, so a point is scaled first, then rotated, then
// moved. With a scale of 2 and an offset of 10 along x, a point at x = 1 goes to 12, not 22. The
// morph samplers put points through this matrix, which leaves the entity's transform free of the
// offset.
Matrix3 Max2Zko::ObjectOffsetMatrix(const Node& node)
{
    Matrix3 matrix;
    matrix.PreTranslate(node.offsetPosition);
    matrix.PreRotateMatrix(node.offsetRotation);
    matrix.ApplyScaling(node.offsetScale);
    return matrix;
}
