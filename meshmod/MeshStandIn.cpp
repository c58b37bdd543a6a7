#include "meshmod/MeshStandIn.h"

#include "Sources/QXEngineContext.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/QXMesh.h"
#include "meshmod/BehaviorAccess.h"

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
    WriteObject(behavior.FetchLocalParam(originalLocal), target->GetActiveMesh());
    target->SelectMesh(copy, listed);
}

void MeshStandIn::End()
{
    if (IsShown())
        ShowOriginal();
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
        // The copy that the source shows ends with the source.
        if (IsShown())
            ShowOriginal();
        return Reset();
    case QXBehaviorMessage::Load:
        return Reset();
    default:
        return;
    }
}

void MeshStandIn::BeforeSave()
{
    // Nobody misses a copy that isn't shown, and without it the end of the save has nothing to show again.
    if (IsShown())
        ShowOriginal();
    else
        End();
}

void MeshStandIn::AfterSave()
{
    if (QXMesh* copy = GetCopy(); copy != nullptr && target != nullptr)
        target->SelectMesh(copy, false);
}

bool MeshStandIn::IsShown() const
{
    const QXMesh* copy = GetCopy();
    return copy != nullptr && target != nullptr && target->GetActiveMesh() == copy;
}

void MeshStandIn::ShowOriginal()
{
    // The mesh before may have been the copy of another behaviour, which is gone.
    QXMesh* original = ReadLocalMesh(behavior, originalLocal);
    target->SelectMesh(original != nullptr ? original : target->MeshAt(0), true);
}
