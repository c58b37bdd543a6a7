#include "meshmod/MeshStandIn.h"

#include "Sources/QXEngineContext.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/QXMesh.h"
#include "meshmod/BehaviorAccess.h"

#include <algorithm>

MeshStandIn::MeshStandIn(const QXBehavior& behavior, RQX3dEntity* target, int originalLocal, int copyLocal)
    : behavior(behavior), target(target), originalLocal(originalLocal), copyLocal(copyLocal)
{}

QXMesh* MeshStandIn::GetCopy() const
{
    return ReadLocalMesh(behavior, copyLocal);
}

QXMesh* MeshStandIn::MakeCopy(QXMesh& mesh, const char* appendedText)
{
    constexpr std::uint32_t HelperFlags =
        QXObjectFlags::WorkingObject | QXObjectFlags::InterfaceObject | QXObjectFlags::NeverSaved;

    End();
    auto* copy = static_cast<QXMesh*>(behavior.GetContext()->CopyObject(&mesh));
    if (copy == nullptr)
        return nullptr;
    JxString name = mesh.GetName();
    name.AppendText(appendedText);
    copy->SetName(name.CStr());
    copy->AddObjectFlags(HelperFlags);
    WriteObject(behavior.FetchLocalParam(copyLocal), copy);
    return copy;
}

void MeshStandIn::Show(bool listed)
{
    QXMesh* copy = GetCopy();
    if (target == nullptr || copy == nullptr || IsShown())
        return;
    ShowOriginals(); // of the target before
    WriteObject(behavior.FetchLocalParam(originalLocal), target->GetActiveMesh());
    target->SelectMesh(copy, listed);
}

void MeshStandIn::End()
{
    ShowOriginals();
    if (QXMesh* copy = GetCopy())
        behavior.GetContext()->DestroyObject(copy);
    WriteObject(behavior.FetchLocalParam(copyLocal), nullptr);
}

void MeshStandIn::Reset()
{
    WriteObject(behavior.FetchLocalParam(originalLocal),
                target != nullptr ? target->GetActiveMesh() : nullptr);
    WriteObject(behavior.FetchLocalParam(copyLocal), nullptr);
}

void MeshStandIn::Follow(QXBehaviorMessage message)
{
    switch (message) {
    case QXBehaviorMessage::PreSave:
        return BeforeSave();
    case QXBehaviorMessage::PostSave:
        return AfterSave();
    case QXBehaviorMessage::Delete:
        return End();
    case QXBehaviorMessage::AfterCopy:
        return AfterCopy();
    case QXBehaviorMessage::Load:
        return Reset();
    default:
        return;
    }
}

void MeshStandIn::BeforeSave()
{
    const bool wasShown = IsShown();
    for (RQX3dEntity* entity : ListShowing())
        entity->SelectMesh(FindOwnMesh(*entity), true);
    // Nobody misses a copy that isn't shown, and without it the end of the save has nothing to show again.
    if (!wasShown)
        End();
}

void MeshStandIn::AfterSave()
{
    if (QXMesh* copy = GetCopy(); copy != nullptr && target != nullptr)
        target->SelectMesh(copy, false);
}

/// The behaviour has the parameters of its source.
void MeshStandIn::AfterCopy()
{
    const QXMesh* copy = GetCopy();
    if (copy == nullptr)
        return Reset();
    // Copied along with the target, the mesh is of no use to anybody else.
    if (!copy->HasObjectFlags(QXObjectFlags::WorkingObject))
        End();
    // What the source shows ends with it.
    else if (IsShown() && !IsTargetOfSource())
        target->SelectMesh(FindOwnMesh(*target), true);
    Reset();
}

/// Both may act on an entity that wasn't copied.
bool MeshStandIn::IsTargetOfSource() const
{
    const QXMesh* copy = GetCopy();
    const JxArray<QXObject*> behaviors =
        behavior.GetContext()->ListObjectsOfClass(QXClassIds::Behavior, false);
    return std::any_of(behaviors.begin(), behaviors.end(), [&](const QXObject* object) {
        const auto* other = static_cast<const QXBehavior*>(object);
        return other != &behavior && ReadLocalMesh(*other, copyLocal) == copy &&
               FindTargetEntity(*other) == target;
    });
}

bool MeshStandIn::IsShown() const
{
    const QXMesh* copy = GetCopy();
    return copy != nullptr && target != nullptr && target->GetActiveMesh() == copy;
}

/// Beside the target these are copies of it, and entities that were the target before.
JxArray<RQX3dEntity*> MeshStandIn::ListShowing() const
{
    JxArray<RQX3dEntity*> entities;
    const QXMesh* copy = GetCopy();
    if (copy == nullptr)
        return entities;
    for (QXObject* object : behavior.GetContext()->ListObjectsOfClass(QXClassIds::Entity3d, true)) {
        auto* entity = static_cast<RQX3dEntity*>(object);
        if (entity->GetActiveMesh() == copy)
            entities.PushBack(entity);
    }
    return entities;
}

QXMesh* MeshStandIn::FindOriginal(const RQX3dEntity& entity) const
{
    // The mesh before may have been the copy of another behaviour, which is gone or ends together with this.
    QXMesh* original = ReadLocalMesh(behavior, originalLocal);
    if (original == nullptr || behavior.GetContext()->IsCollectedForDeletion(original))
        return entity.MeshAt(0);
    // The copies of several behaviours may have one name, so these aren't looked for by it.
    if (original->HasObjectFlags(QXObjectFlags::WorkingObject) ||
        entity.ReferencesObject(original, QXClassIds::Mesh))
        return original;
    // Where others have it, too, the entity may have got a copy, which has the same name.
    for (int i = 0; i < entity.MeshCount(); ++i)
        if (JxString(entity.MeshAt(i)->GetName()) == original->GetName())
            return entity.MeshAt(i);
    return original;
}

QXMesh* MeshStandIn::FindOwnMesh(const RQX3dEntity& entity) const
{
    const auto isCopy = [](const QXMesh* mesh) { return mesh->HasObjectFlags(QXObjectFlags::WorkingObject); };
    QXMesh* original = FindOriginal(entity);
    if (original == nullptr || !isCopy(original))
        return original;
    for (int i = 0; i < entity.MeshCount(); ++i)
        if (!isCopy(entity.MeshAt(i)))
            return entity.MeshAt(i);
    return original; // the other behaviour may know the own mesh, which isn't listed
}

void MeshStandIn::ShowOriginals()
{
    for (RQX3dEntity* entity : ListShowing())
        entity->SelectMesh(FindOriginal(*entity), true);
}
