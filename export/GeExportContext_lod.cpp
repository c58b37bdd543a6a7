// Meshes whose names mark them as simpler forms of others join those in the entities that show them.

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "animation/controllers/QXAnimControllerSet.h"
#include "entities/RQX3dEntity.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"
#include "export/GeExportContext.h"
#include "export/GeLog.h"
#include "export/ObjectUsers.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxTransform.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <ranges>
#include <set>
#include <string>
#include <string_view>
#include <unordered_set>

/// Where meshes are forms of the same thing, their entities show one of them at a time. The others' own
/// entities go, unless they are instances that stand for themselves.
class GeExportContext::FormJoiner
{
public:
    FormJoiner(GeExportContext& scene, const char* suffix, int digitCount)
        : scene(scene), suffix(suffix), digitCount(digitCount), users(FindMeshUsers(*scene.engineContext))
    {}

    /// Answers how many pairs there are.
    int Run();

private:
    /// "Roof_LOD1_Mesh_SM2" is piece 2 of "Roof_LOD1_Mesh", whose base is "Roof_LOD1".
    struct Name
    {
        explicit Name(const char* text);

        std::string whole;
        std::string base; ///< what the names of simpler forms hold
        int piece = 0;
        int number = 0;    ///< among the meshes that have this name now
        int namesakes = 0; ///< how many these are
    };
    struct SimplerForm
    {
        std::size_t index;
        bool hasSamePieces; ///< as many as the full form is cut into
        bool isOwn;         ///< no other thing has more of its name
    };
    struct Form
    {
        QXMesh* mesh;
        std::vector<Name> names; ///< more than one for a mesh that was kept in the place of others
        std::vector<SimplerForm> simplerForms;
        int owners = 0;         ///< whose own simpler form it is
        bool isWanted = false;  ///< by one of them
        bool isSimpler = false; ///< than another one
        bool isTaken = false;   ///< from the entities that showed nothing else
        bool isShown = false;   ///< by others
    };

    void ListForms();
    void FindSimplerForms();
    bool IsMarkedSimpler(std::string_view name) const;
    bool StandsForForm(const RQX3dEntity* entity) const;
    bool IsSeen(const Form& full, const Form& simpler) const;
    void FitInto(const Form& full, const Form& simpler) const;
    bool Join(const Form& full, const SimplerForm& simpler, GeLogLines& lines);
    void TakeFromEntities(Form& simpler, GeLogLines& lines);
    void GiveToEntities(Form& simpler, const Form& full, bool hasSamePieces, GeLogLines& lines);
    std::unordered_set<const RQX3dEntity*> FindNeededEntities() const;
    void DeleteLeftovers();

    GeExportContext& scene;
    const std::string_view suffix;
    const int digitCount;
    const ObjectUsers<RQX3dEntity> users; ///< before anything was joined
    std::vector<Form> forms;
    std::vector<RQX3dEntity*> emptied; ///< that have lost their only mesh
};

GeExportContext::FormJoiner::Name::Name(const char* text) : whole(text)
{
    constexpr std::string_view Mesh = "_Mesh";
    constexpr std::string_view Piece = "_Mesh_SM";
    const std::size_t end = whole.rfind(Piece);
    if (end != std::string::npos &&
        whole.find_first_not_of("0123456789", end + Piece.size()) == std::string::npos) {
        piece = std::atoi(whole.c_str() + end + Piece.size());
        whole.resize(end + Mesh.size());
    }
    base = whole;
    const std::size_t place = base.rfind(Mesh);
    if (place != std::string::npos)
        base.erase(place, Mesh.size());
}

void GeExportContext::FormJoiner::ListForms()
{
    std::unordered_map<std::string, int> namesakes;
    for (QXObject* object : scene.saveList) {
        if (!QXObjectDerivesFrom(object, QXClassIds::Mesh))
            continue;
        Form form{static_cast<QXMesh*>(object), {Name(JxStringRef(object->GetName()).CStr())}, {}};
        const auto [first, last] = scene.formerNames.equal_range(object);
        for (auto entry = first; entry != last; ++entry) {
            if (entry->second != object->GetName())
                form.names.emplace_back(entry->second.CStr());
        }
        form.names.front().number = namesakes[JxStringRef(object->GetName()).CStr()]++;
        forms.push_back(std::move(form));
    }
    for (Form& form : forms)
        form.names.front().namesakes = namesakes[JxStringRef(form.mesh->GetName()).CStr()];
}

/// Whether the name has the suffix somewhere with a number above 0 behind it. Only so many characters count
/// as the number.
bool GeExportContext::FormJoiner::IsMarkedSimpler(std::string_view name) const
{
    const auto digits = static_cast<std::size_t>(digitCount);
    for (std::size_t place = name.find(suffix);
         place != std::string_view::npos && place + digits < name.size();
         place = name.find(suffix, place + 1)) {
        if (std::atoi(std::string(name.substr(place + suffix.size(), digits)).c_str()) > 0)
            return true;
    }
    return false;
}

void GeExportContext::FormJoiner::FindSimplerForms()
{
    struct FullForm
    {
        std::size_t index;
        const Name* name;
    };
    std::unordered_multimap<std::string_view, FullForm> fullForms; // by base
    std::unordered_map<std::string_view, int> pieceCounts;         // of wholes
    std::set<std::size_t> lengths;                                 // of bases
    for (std::size_t i = 0; i < forms.size(); ++i) {
        for (const Name& name : forms[i].names) {
            int& count = pieceCounts[name.whole];
            count = std::max(count, name.piece + 1);
            if (name.base.empty())
                continue;
            fullForms.insert({name.base, {i, &name}});
            lengths.insert(name.base.size());
        }
    }

    const auto join = [&](const FullForm& full, std::size_t simpler, const Name& name, bool isOwn) {
        // Copies of a thing and of its simpler form have the same names in the same order.
        const bool arePaired = full.name->namesakes == name.namesakes;
        if (full.index == simpler || (arePaired && full.name->number != name.number))
            return;
        const bool hasSamePieces = pieceCounts[full.name->whole] == pieceCounts[name.whole];
        if (full.name->piece != (hasSamePieces ? name.piece : 0))
            return;
        std::vector<SimplerForm>& found = forms[full.index].simplerForms;
        if (found.empty() || found.back().index != simpler)
            found.push_back({simpler, hasSamePieces, isOwn});
        found.back().isOwn |= isOwn;
        forms[simpler].isSimpler = true;
    };
    for (std::size_t i = 0; i < forms.size(); ++i) {
        for (const Name& name : forms[i].names) {
            if (!IsMarkedSimpler(name.whole))
                continue;
            std::size_t ownLength = 0;
            for (const std::size_t length : std::views::reverse(lengths)) {
                for (std::size_t start = 0; start + length <= name.whole.size(); ++start) {
                    const auto [first, last] =
                        fullForms.equal_range(std::string_view(name.whole).substr(start, length));
                    for (auto full = first; full != last; ++full) {
                        if (ownLength == 0 && !IsMarkedSimpler(full->second.name->whole))
                            ownLength = length;
                        join(full->second, i, name, length == ownLength);
                    }
                }
            }
        }
    }
    const auto isOwn = [](const SimplerForm& simpler) { return simpler.isOwn; };
    for (Form& full : forms) {
        if (std::ranges::any_of(full.simplerForms, isOwn))
            std::erase_if(full.simplerForms, std::not_fn(isOwn));
        for (const SimplerForm& simpler : full.simplerForms) {
            Form& form = forms[simpler.index];
            form.owners += simpler.isOwn;
            form.isWanted |= simpler.isOwn && IsSeen(full, form);
        }
    }
}

/// Whether the entity looks right when it shows the simpler form from afar and the full one again from near.
static bool CanChangeForm(const RQX3dEntity& entity, const QXMesh& simpler)
{
    // Skins and morph keys know the vertices of the full form alone.
    if (entity.GetSkinData())
        return false;
    std::unordered_set<std::string_view> animatedShapes;
    for (int i = 0; i < entity.AnimationCount(); ++i) {
        const QXObjectAnimation& animation = *entity.AnimationAt(i);
        if (animation.HasMorph())
            return false;
        for (int j = 0; j < animation.CountNamedControllers(); ++j)
            animatedShapes.insert(animation.FetchNamedEntry(j).name.CStr());
    }
    // A mesh begins with all its shapes at 0 whenever it is selected.
    const QXMesh* full = entity.GetActiveMesh();
    for (int i = 0; full && i < full->GetBlendShapeCount(); ++i) {
        const char* shape = full->GetBlendShapeName(i).CStr();
        if (animatedShapes.contains(shape) ? simpler.FindBlendShape(shape) < 0
                                           : entity.GetShapeWeight(i) != 0.0f)
            return false;
    }
    return true;
}

/// Whether the entity is there for a simpler form's sake alone.
bool GeExportContext::FormJoiner::StandsForForm(const RQX3dEntity* entity) const
{
    return IsMarkedSimpler(JxStringRef(entity->GetName()).CStr());
}

/// Who works with the simpler form has hidden the full one, which stays hidden.
bool GeExportContext::FormJoiner::IsSeen(const Form& full, const Form& simpler) const
{
    const auto isShown = [](const RQX3dEntity* entity) { return entity->IsShown(); };
    const std::vector<RQX3dEntity*>& holders = users.Of(full.mesh);
    return std::ranges::any_of(holders, isShown) ||
           (!holders.empty() && std::ranges::none_of(users.Of(simpler.mesh), isShown));
}

/// Around the mesh in the frame to which the matrix leads.
static JxBox BoxIn(const JxMat4& matrix, const QXMesh& mesh)
{
    JxBox box;
    for (int i = 0; i < mesh.GetDeformVertexCount(); ++i) {
        JxVec3 position;
        mesh.GetDeformPosition(i, position);
        box.GrowToPoint(JxTransformPoint(position, matrix, position));
    }
    return box;
}

static float Distance(const JxBox& a, const JxBox& b)
{
    return JxLengthVec3(a.max - b.max) + JxLengthVec3(a.min - b.min);
}

/// What stands where the full form does, but has another pivot or scale, takes over the frame of the full
/// one. What was put aside to be seen keeps its own.
void GeExportContext::FormJoiner::FitInto(const Form& full, const Form& simpler) const
{
    const std::vector<RQX3dEntity*>& holders = users.Of(simpler.mesh);
    const auto standsForForm = [this](const RQX3dEntity* entity) { return StandsForForm(entity); };
    if (holders.empty() || !std::ranges::all_of(holders, standsForForm))
        return;
    const JxMat4& place = holders.front()->GetWorldTransform();
    const JxBox box = BoxIn(JxIdentityMatrix, *full.mesh);
    // Where both fit, it does stand in the other's place.
    float leastDistance =
        Distance(box, BoxIn(JxIdentityMatrix, *simpler.mesh)) + 0.001f * JxLengthVec3(box.HalfSize());
    JxMat4 change;
    for (const RQX3dEntity* holder : users.Of(full.mesh)) {
        if (holder->GetWorldTransform() == place)
            return;
        JxMat4 matrix;
        JxMultiplyAffineMatrices(matrix, holder->GetWorldToLocal(), place);
        const float distance = Distance(box, BoxIn(matrix, *simpler.mesh));
        if (distance < leastDistance) {
            leastDistance = distance;
            change = matrix;
        }
    }
    if (change == JxIdentityMatrix)
        return;
    auto& mesh = static_cast<RQXMesh&>(*simpler.mesh);
    if (JxMatrixMirrors(change))
        mesh.TurnFaces();
    mesh.ChangeFrame(change, true);
}

bool GeExportContext::FormJoiner::Join(const Form& full, const SimplerForm& simpler, GeLogLines& lines)
{
    Form& form = forms[simpler.index];
    lines.Printf("Found LOD suffix: p=%s, cur=%s\n", full.mesh->GetName(), form.mesh->GetName());
    const bool isLeft = form.owners > 0 && !form.isWanted;
    if (full.isSimpler || isLeft || !IsSeen(full, form)) {
        lines.Printf("Left as they are: p=%s, cur=%s\n", full.mesh->GetName(), form.mesh->GetName());
        return false;
    }
    if (simpler.isOwn && form.owners == 1)
        FitInto(full, form);
    TakeFromEntities(form, lines);
    GiveToEntities(form, full, simpler.hasSamePieces, lines);
    return true;
}

void GeExportContext::FormJoiner::TakeFromEntities(Form& simpler, GeLogLines& lines)
{
    const std::vector<RQX3dEntity*>& holders = users.Of(simpler.mesh);
    const bool areNamed =
        std::ranges::any_of(holders, [this](const RQX3dEntity* entity) { return StandsForForm(entity); });
    lines.Printf("Removing Unused 3DEntities: ");
    for (RQX3dEntity* entity : holders) {
        if (simpler.isTaken)
            break;
        if (areNamed && !StandsForForm(entity)) {
            simpler.isShown = true;
            continue;
        }
        entity->DetachMesh(simpler.mesh);
        if (entity->MeshCount() > 0)
            continue;
        emptied.push_back(entity);
        lines.Printf("%s, ", entity->GetName());
    }
    simpler.isTaken = true;
    lines.Printf("\b\b.\n");
}

void GeExportContext::FormJoiner::GiveToEntities(Form& simpler, const Form& full, bool hasSamePieces,
                                                 GeLogLines& lines)
{
    std::string unchanging;
    lines.Printf("Adding LOD Mesh to 3DEntities: ");
    for (RQX3dEntity* entity : users.Of(full.mesh)) {
        if (!hasSamePieces || !CanChangeForm(*entity, *simpler.mesh)) {
            unchanging.append(JxStringRef(entity->GetName()).CStr()).append(", ");
            continue;
        }
        entity->AttachMesh(simpler.mesh);
        simpler.isShown = true;
        lines.Printf("%s, ", entity->GetName());
        if (!scene.SetObjectAttribute(entity, "LOD Object", "TRUE:FALSE:FALSE:FALSE:40:1:100:0:10:5",
                                      "LOD Options", "LOD (Level Of Detail)"))
            lines.Printf("(without its options) ");
    }
    lines.Printf("\b\b.\n");
    if (!unchanging.empty())
        lines.Printf("In full at all distances: %s\b\b.\n", unchanging.c_str());
}

/// All that something hangs on which stays: as a child, by its skin or by aiming at it.
std::unordered_set<const RQX3dEntity*> GeExportContext::FormJoiner::FindNeededEntities() const
{
    const std::unordered_set<const RQX3dEntity*> goes(emptied.begin(), emptied.end());
    std::unordered_set<const RQX3dEntity*> needed;
    const auto need = [&needed](const RQX3dEntity* entity) {
        while (entity && needed.insert(entity).second)
            entity = entity->GetParentEntity();
    };
    for (QXObject* object : scene.engineContext->ListObjectsOfClass(QXClassIds::Entity3d, true)) {
        const auto* entity = static_cast<RQX3dEntity*>(object);
        if (goes.contains(entity))
            continue;
        need(entity->GetParentEntity());
        QXSkin* skin = entity->GetSkinData();
        for (int i = 0; skin && i < skin->CountBones(); ++i)
            need(skin->FetchBoneRecord(i)->FetchBoneEntity());
        if (const auto* light = QXCastObject<RQXLight>(object, QXClassIds::Light))
            need(light->GetAimTarget());
        if (const auto* camera = QXCastObject<RQXCamera>(object, QXClassIds::Camera))
            need(camera->GetAimTarget());
    }
    return needed;
}

void GeExportContext::FormJoiner::DeleteLeftovers()
{
    JxArray<QXObject*> leftovers;
    const std::unordered_set<const RQX3dEntity*> needed = FindNeededEntities();
    for (RQX3dEntity* entity : emptied) {
        if (needed.contains(entity))
            continue;
        // What moves it stood for the simpler form alone, too.
        leftovers.PushBack(entity);
        for (int i = 0; i < entity->AnimationCount(); ++i)
            leftovers.PushBack(entity->AnimationAt(i));
    }
    for (const Form& form : forms) {
        if (form.isTaken && !form.isShown)
            leftovers.PushBack(form.mesh);
    }
    scene.DeleteObjects(leftovers);
}

int GeExportContext::FormJoiner::Run()
{
    ListForms();
    FindSimplerForms();
    int joined = 0;
    for (std::size_t i = 0; i < forms.size(); ++i) {
        const Form& full = forms[i];
        GeLogLines lines(scene.log);
        lines.Printf("FindNamedLOD %s\n", full.mesh->GetName());
        std::size_t next = 0;
        const auto reportOthers = [&](std::size_t end) {
            for (; scene.log && next < end; ++next) {
                if (next != i)
                    lines.Printf("Suffix Not Found: p=%s, cur=%s\n", full.mesh->GetName(),
                                 forms[next].mesh->GetName());
            }
            next = end + 1;
        };
        for (const SimplerForm& simpler : full.simplerForms) {
            reportOthers(simpler.index);
            joined += Join(full, simpler, lines);
        }
        reportOthers(forms.size());
    }
    DeleteLeftovers();
    return joined;
}

int GeExportContext::FindNamedLODGlobal(const char* suffix, int digitCount)
{
    if (log)
        log->Printf("FindNamedLODGlobal\n");
    return FormJoiner(*this, suffix, digitCount).Run();
}
