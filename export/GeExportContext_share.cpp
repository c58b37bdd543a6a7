// Finds textures, materials, meshes and animations that are the same and keeps one of each.

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "entities/RQX3dEntity.h"
#include "entities/sprites/RQX2dEntity.h"
#include "entities/sprites/RQXSprite3D.h"
#include "export/GeExportContext.h"
#include "export/GeLog.h"
#include "export/ObjectUsers.h"
#include "export/UnbuiltMeshes.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <unordered_set>

namespace {
// Turns a null name into an empty one, because the results go to printf-like calls as %s.
const char* NameOf(const QXObject& object)
{
    return object.GetName() ? object.GetName() : "";
}

/// The objects of exactly that class.
template <class T>
JxArray<T*> Pick(const JxArray<QXObject*>& objects, QXClassId classId)
{
    JxArray<T*> picked;
    for (QXObject* object : objects) {
        if (object->ClassId() == classId)
            picked.PushBack(static_cast<T*>(object));
    }
    return picked;
}

template <class T>
JxArray<T*> ListAll(QXEngineContext& context, QXClassId classId)
{
    JxArray<T*> objects;
    for (QXObject* object : context.ListObjectsOfClass(classId, true))
        objects.PushBack(static_cast<T*>(object));
    return objects;
}

/// Equal objects have equal marks, most others don't: so only few have to be compared.
struct Mark
{
    // Compared exactly, so it may only be made of values that don't suffer from rounding; those go
    // into the measure.
    std::size_t number = 0;
    double measure = 0.0; ///< equal up to rounding errors
};

constexpr float Tolerance = 1.1920929e-7f; // of two values
// Those of meshes add up the most values: a position, and coordinates of up to eight channels.
constexpr double MeasureTolerance = 128.0 * Tolerance;

// Hashes the pixels row by row, and the order counts: pixels 1, 2 give 31 * 1 + 2 = 33, but 2, 1
// give 63. Overflow just wraps around. The size isn't part of it, so images of 2x1 and 1x2 with
// the same pixels share a mark, and TexturesEqual has to tell them apart.
Mark MarkOf(const QXTexture& texture)
{
    std::size_t number = 0;
    for (int row = 0; row < texture.ImageHeight(); ++row) {
        for (int column = 0; column < texture.ImageWidth(); ++column)
            number = 31 * number + texture.PixelAt(column, row, 0);
    }
    return {number};
}

Mark MarkOf(const QXMaterial& material)
{
    // The number comes from the first texture's address, not its pixels. Equal materials with
    // separate copies of a texture therefore get different marks, so identical textures have to be
    // shared before materials are. The weights 1, 2 and 4 keep swapped colours apart: pure red
    // adds 1, pure green 2.
    const JxColor& diffuse = material.GetDiffuse();
    return {std::hash<const void*>{}(material.GetTexture(0)),
            diffuse.r + 2.0 * diffuse.g + 4.0 * diffuse.b + material.GetPower()};
}

/// How far the mesh reaches in one direction, coordinates included. Its radius would do for the positions,
/// but files tell whether that is known.
Mark MarkOf(const QXMesh& mesh)
{
    // The measure starts at the lowest double because reaches can be negative; starting at 0 would
    // hide them all. A mesh without vertices keeps that start value.
    Mark mark{std::hash<const void*>{}(mesh.GetFaceMaterial(0)) +
                  static_cast<std::size_t>(mesh.GetFaceCount()),
              std::numeric_limits<double>::lowest()};
    for (int i = 0; i < mesh.GetVertexCount(); ++i) {
        JxVec3 position;
        mesh.GetVertexPosition(i, position);
        // Different weights make the axes count differently: a vertex at (1, 0, 0) reaches 1, one
        // at (0, 1, 0) reaches 2. The mesh's measure is the greatest reach of its vertices.
        double reach = position.x + 2.0 * position.y + 4.0 * position.z;
        for (int channel = QXMesh::BaseChannel; channel < mesh.GetChannelCount(); ++channel) {
            float u = 0.0f;
            float v = 0.0f;
            mesh.GetVertexUV(i, u, v, channel);
            reach += 3.1 * u + 4.7 * v;
        }
        mark.measure = std::max(mark.measure, reach);
        mark.number = 31 * mark.number + mesh.GetVertexColor(i);
    }
    return mark;
}

// Scale and morph controllers aren't looked at. Animations that differ only there share a mark,
// and CompareAt has to decide. Two position keys and three rotation keys give the number 31 * 2 +
// 3 = 65.
Mark MarkOf(const QXObjectAnimation& animation)
{
    constexpr float Latest = std::numeric_limits<float>::max();
    Mark mark;
    for (QXAnimController* controller :
         {animation.FetchPositionController(), animation.FetchRotationController()}) {
        if (!controller)
            continue;
        JxVec4 last;
        // Sampling at the greatest float time saves looking for each controller's last key.
        controller->SampleAt(Latest, &last);
        mark.measure += double{last.x} + last.y + last.z;
        mark.number = 31 * mark.number + static_cast<std::size_t>(controller->GetKeyCount());
    }
    return mark;
}

// The index must lie between 0 and count - 1. AllBut(1, 4) gives 0, 2, 3: the first iota fills
// what lies before the index, the second goes on one past it.
std::vector<int> AllBut(int index, int count)
{
    std::vector<int> others(static_cast<std::size_t>(count - 1));
    std::iota(others.begin(), others.begin() + index, 0);
    std::iota(others.begin() + index, others.end(), index + 1);
    return others;
}

/// Tells which objects an object may equal.
class MarkTable
{
public:
    template <class T>
    explicit MarkTable(const JxArray<T*>& objects)
    {
        for (T* object : objects) {
            marks.push_back(MarkOf(*object));
            // A NaN compares as false with everything. That would break the ordering that
            // std::sort and std::equal_range rely on, so such marks get a plain 0.
            if (std::isnan(marks.back().measure))
                marks.back().measure = 0.0;
        }
        order.resize(marks.size());
        std::iota(order.begin(), order.end(), 0);
        // Sorts without a margin. With one, a could tie with b and b with c while a is below c,
        // which std::sort doesn't allow.
        std::sort(order.begin(), order.end(), [this](int a, int b) { return IsBelow(a, b, 0.0); });
    }

    /// Indexes of those behind the object, in order.
    std::vector<int> FindAlikeBehind(int index) const
    {
        // Finds the neighbours with the same number and a measure within the margin, about
        // 0.000015. Beside 1.0, a measure of 1.00001 is found and 1.1 isn't. The margin is allowed
        // here because the indexes are already in exact order, so those found lie side by side.
        const auto [first, last] = std::equal_range(order.begin(), order.end(), index, [this](int a, int b) {
            return IsBelow(a, b, MeasureTolerance);
        });
        std::vector<int> alike;
        // Objects in front of this one have had their turn as the kept one and met it then.
        // Sorting brings back the order of the objects, which the marks had mixed up.
        std::copy_if(first, last, std::back_inserter(alike), [index](int other) { return other > index; });
        std::sort(alike.begin(), alike.end());
        return alike;
    }

private:
    bool IsBelow(int a, int b, double margin) const
    {
        const Mark& first = marks[static_cast<std::size_t>(a)];
        const Mark& second = marks[static_cast<std::size_t>(b)];
        // The margin makes it harder to be below: the first measure must be smaller by more than
        // that. The number decides first, without any margin.
        return first.number != second.number ? first.number < second.number
                                             : first.measure < second.measure - margin;
    }

    std::vector<Mark> marks; ///< one for each object
    std::vector<int> order;  ///< the objects, sorted by their marks
};

/// Finds the objects that equal an earlier one. `replace(kept, duplicate, user)` puts the one in the other's
/// place. The log tells of all pairs, also of those that are known to differ.
template <class Duplicate, class T, class User, class Equal, class Replace>
std::vector<Duplicate> FindDuplicates(GeLog* log, const char* kind, const char* userKind, JxArray<T*> objects,
                                      ObjectUsers<User>& users, Equal equal, Replace replace)
{
    std::vector<Duplicate> duplicates;
    // The marks are taken once, before anything is replaced, and need every entry to be non-null.
    // The object list is a copy, so the entries set to null further down don't touch the caller's
    // list.
    const MarkTable marks(objects);
    for (int i = 0; i < objects.Count(); ++i) {
        T* const kept = objects[i];
        // Null stands for an object already found to be a duplicate. It can't become the kept one
        // afterwards, and it can't be reported twice.
        if (!kept)
            continue;
        GeLogLines lines(log);
        lines.Printf("DASI%s %s\n", kind, NameOf(*kept));
        // With a log each object meets all others, so 100 different objects take 9900 comparisons.
        // Without one only likely partners are compared.
        for (const int j : log ? AllBut(i, objects.Count()) : marks.FindAlikeBehind(i)) {
            T* const current = objects[j];
            if (!current)
                continue;
            JxString reason;
            if (!equal(*kept, *current, log ? &reason : nullptr)) {
                lines.Printf("%s", reason.CStr());
                continue;
            }
            lines.Printf("Found Dupplicates: p=%s, cur=%s\nRelinking %s: ", NameOf(*kept), NameOf(*current),
                         userKind);
            for (User* user : users.Of(current)) {
                replace(*kept, *current, *user);
                // Keeps the table true: the user now belongs to the kept object and has to be
                // found there if that one is looked up later.
                users.Note(kept, user);
                lines.Printf("%s, ", NameOf(*user));
            }
            // The two backspaces go over the comma and blank after the last name, or over the
            // colon and blank when there are no users.
            lines.Printf("\b\b.\n");
            // Only noted here. The caller deletes the duplicates once it has dealt with other
            // references to them.
            duplicates.push_back({current, kept});
            objects[j] = nullptr;
        }
    }
    return duplicates;
}

void ReplaceTexture(QXTexture& kept, const QXTexture& duplicate, QXMaterial& material)
{
    // The same texture may sit in several places of one material, so the loop doesn't stop at the
    // first match.
    for (int i = 0; i < QXMaterial::TextureCount; ++i) {
        if (material.GetTexture(i) == &duplicate)
            material.SetTexture(i, &kept);
    }
}

void ReplaceMaterial(QXMaterial& kept, QXMaterial& duplicate, QXObject& user)
{
    if (auto* sprite = QXCastObject<RQX2dEntity>(&user, QXClassIds::Entity2d))
        return sprite->SetMaterial2D(&kept);
    if (auto* sprite = QXCastObject<RQXSprite3D>(&user, QXClassIds::Sprite3d))
        return sprite->SetSpriteMaterial(&kept);
    // Whatever is no sprite is taken for a mesh without a check. That holds because
    // ShareIdenticalMaterials notes only these three kinds as users.
    auto& mesh = static_cast<QXMesh&>(user);
    // Faces and channels refer to materials separately, so both have to be changed.
    mesh.ReplaceMaterial(&duplicate, &kept);
    const int channel = mesh.FindChannelOfMaterial(&duplicate);
    if (channel >= 0)
        mesh.SetChannelMaterial(channel, &kept);
}

// An entity that shows another of its meshes goes on showing it; the kept one is then only
// attached.
void ReplaceMesh(QXMesh& kept, QXMesh& duplicate, RQX3dEntity& entity)
{
    // The entity takes its expression from one to the other, so the duplicate goes last.
    if (entity.GetActiveMesh() == &duplicate)
        entity.SelectMesh(&kept);
    else
        entity.AttachMesh(&kept);
    entity.DetachMesh(&duplicate);
}

/// Whether something moves the vertices of the entity's meshes.
bool IsDeformed(const RQX3dEntity& entity)
{
    // One animation with a morph is enough, and so is a skin, whether or not anything moves its
    // bones.
    for (int i = 0; i < entity.AnimationCount(); ++i) {
        if (entity.AnimationAt(i)->HasMorph())
            return true;
    }
    return entity.GetSkinData() != nullptr;
}
} // namespace

/// Answers how many there were.
int GeExportContext::DeleteDuplicates(const std::vector<Duplicate>& duplicates)
{
    JxArray<QXObject*> objects;
    for (const Duplicate& duplicate : duplicates) {
        // Notes the names before the objects go, so that HasName still finds the kept object under
        // the name of each duplicate it replaced.
        formerNames.emplace(duplicate.kept, NameOf(*duplicate.object));
        objects.PushBack(duplicate.object);
    }
    DeleteObjects(objects);
    return objects.Count();
}

bool GeExportContext::HasName(const QXObject& object, JxStringRef name) const
{
    const auto [first, last] = formerNames.equal_range(&object);
    return name == object.GetName() ||
           std::any_of(first, last, [name](const auto& entry) { return name == entry.second; });
}

int GeExportContext::ShareIdenticalTextures()
{
    if (log)
        log->Printf("DASITexturesGlobal\n");
    ObjectUsers<QXMaterial> users;
    for (QXMaterial* material : ListAll<QXMaterial>(*engineContext, QXClassIds::Material)) {
        for (int i = 0; i < QXMaterial::TextureCount; ++i)
            users.Note(material->GetTexture(i), material);
    }
    // The duplicates come from the save list alone, but the users were gathered from the whole
    // engine context. A material that isn't saved must not go on pointing to a deleted texture
    // either.
    const std::vector<Duplicate> duplicates = FindDuplicates<Duplicate>(
        log, "Textures", "Materials", Pick<QXTexture>(saveList, QXClassIds::Texture), users, &TexturesEqual,
        &ReplaceTexture);

    const QXLevel* level = engineContext->GetCurrentLevel();
    QXScene* scene = level ? level->GetLevelScene() : nullptr;
    // The environment and the scene's background refer to textures without being in the table of
    // users. They have to be switched before the duplicates are deleted.
    for (const Duplicate& duplicate : duplicates) {
        if (environment.backgroundTexture == duplicate.object)
            environment.backgroundTexture = static_cast<QXTexture*>(duplicate.kept);
        if (scene && scene->GetBackgroundTexture() == duplicate.object)
            scene->SetBackgroundTexture(duplicate.kept);
    }
    return DeleteDuplicates(duplicates);
}

int GeExportContext::ShareIdenticalMaterials()
{
    if (log)
        log->Printf("DASIMaterialsGlobal\n");
    const JxArray<QXMesh*> allMeshes = ListAll<QXMesh>(*engineContext, QXClassIds::Mesh);
    const UnbuiltMeshes unbuilt(allMeshes);
    ObjectUsers<QXObject> users;
    for (QXMesh* mesh : allMeshes) {
        for (int i = 0; i < mesh->GetMaterialCount(); ++i)
            users.Note(mesh->GetMaterial(i), mesh);
        for (int i = 0; i < mesh->GetChannelCount(); ++i)
            users.Note(mesh->GetChannelMaterial(i), mesh);
    }
    for (auto* sprite : ListAll<RQX2dEntity>(*engineContext, QXClassIds::Entity2d))
        users.Note(sprite->GetMaterial2D(), sprite);
    for (auto* sprite : ListAll<RQXSprite3D>(*engineContext, QXClassIds::Sprite3d))
        users.Note(sprite->GetSpriteMaterial(), sprite);

    // A mesh with one channel for each of two equal materials keeps both apart, since merging
    // would leave it two channels of one material. Sprites never stand in the way. The test reads
    // the table of users, which FindDuplicates updates as it goes.
    const auto equal = [&](const QXMaterial& first, const QXMaterial& second, JxString* reason) {
        if (!MaterialsEqual(first, second, reason))
            return false;
        // Files keep one channel of a mesh for each material.
        return std::ranges::none_of(users.Of(&second), [&](QXObject* user) {
            const auto* mesh = QXCastObject<QXMesh>(user, QXClassIds::Mesh);
            return mesh && mesh->FindChannelOfMaterial(&first) >= 0 &&
                   mesh->FindChannelOfMaterial(&second) >= 0;
        });
    };
    return DeleteDuplicates(FindDuplicates<Duplicate>(log, "Materials", "Meshes",
                                                      Pick<QXMaterial>(saveList, QXClassIds::Material), users,
                                                      equal, &ReplaceMaterial));
}

int GeExportContext::ShareIdenticalMeshes()
{
    if (log)
        log->Printf("DASIMeshesGlobal\n");
    // A mesh whose vertices move has the shape of one entity alone.
    ObjectUsers<RQX3dEntity> users = FindMeshUsers(*engineContext);
    JxArray<QXMesh*> resting;
    for (QXMesh* mesh : Pick<QXMesh>(saveList, QXClassIds::Mesh)) {
        // A mesh without users counts as resting too, because none_of is true for an empty range.
        if (std::ranges::none_of(users.Of(mesh), [](const RQX3dEntity* user) { return IsDeformed(*user); }))
            resting.PushBack(mesh);
    }
    std::vector<Duplicate> duplicates;
    {
        // The block ends this object's life before DeleteDuplicates removes some of the meshes it
        // was given.
        const UnbuiltMeshes unbuilt(resting);
        duplicates = FindDuplicates<Duplicate>(log, "Meshes", "3DEntities", resting, users, &MeshesEqual,
                                               &ReplaceMesh);
    }
    return DeleteDuplicates(duplicates);
}

int GeExportContext::ShareIdenticalAnimations()
{
    if (log)
        log->Printf("DASIAnimationsGlobal\n");
    // Animations that already use another's controllers are passed over on both sides, so that
    // sharing doesn't form chains. It is asked anew at each visit because the loop itself changes
    // who shares.
    const auto usesOwnKeys = [](const QXObjectAnimation* animation) {
        return animation->FetchControllerOwner() == animation;
    };
    const MarkTable marks(objectAnimationList);
    int count = 0;
    for (int i = 0; i < objectAnimationList.Count(); ++i) {
        QXObjectAnimation* kept = objectAnimationList[i];
        GeLogLines lines(log);
        lines.Printf("DASIAnimations %s\n", NameOf(*kept));
        if (!usesOwnKeys(kept))
            continue;
        for (const int j : log ? AllBut(i, objectAnimationList.Count()) : marks.FindAlikeBehind(i)) {
            QXObjectAnimation* current = objectAnimationList[j];
            if (!usesOwnKeys(current))
                continue;
            // Each looks only at the channels that it has itself.
            const bool isEqual = kept->CompareAt(current, Tolerance) && current->CompareAt(kept, Tolerance);
            if (isEqual) {
                // Nothing is deleted here: both animations stay, and the answer counts those that
                // now share.
                current->ShareControllers(kept);
                ++count;
            }
            lines.Printf(isEqual ? "Sharing Object Animation from a1=%s to a2=%s\n"
                                 : "Not same Object Animation: a1=%s, a2=%s\n",
                         NameOf(*kept), NameOf(*current));
        }
    }
    return count;
}
