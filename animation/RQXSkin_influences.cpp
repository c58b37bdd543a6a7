/*
 * Fits a skin's vertex weights and bone list to given limits, and carries them along when mesh
 * vertices are reordered or split. LimitInfluences is the centre: it merges, sorts and trims
 * influences, then rebuilds the vertex lists of the bones. ReduceBoneCount ranks bones by those
 * lists, so it needs that pass beforehand and runs it again afterwards. ReorderVertices inverts
 * its table and hands over to SplitVertices, which sets influenceLimit to 0 as the mark that the
 * pass is due again. The index bones.Count() stands for no bone.
 */
#include "animation/RQXSkin.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/QXVertexSplitMap.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float LeastWeight = 0.01f;
/// Least weight that is worth a place among the few bones that the rasterizer can take.
constexpr float LeastWeightInHardware = 0.05f;

/// Adds up influences of the same bone. Answers how many carry weight.
int MergeInfluences(RQXSkinVertexData& vertex)
{
    int carrying = 0;
    int kept = 0;
    for (const QXSkinInfluence influence : vertex) {
        QXSkinInfluence* const end = vertex.begin() + kept;
        // Only an earlier entry that carries weight takes in a later one, so a bone is counted
        // once: 0.5 and 0.2 become 0.7, while 0.005 followed by 0.5 stay two entries, of which one
        // carries.
        QXSkinInfluence* const same = std::find_if(vertex.begin(), end, [&](const QXSkinInfluence& earlier) {
            return earlier.bone == influence.bone && earlier.weight > LeastWeight;
        });
        if (same != end) {
            same->weight += influence.weight;
            continue;
        }
        *end = influence;
        ++kept;
        if (influence.weight > LeastWeight)
            ++carrying;
    }
    vertex.ResizeInfluences(kept);
    return carrying;
}

/// The strongest first; equal ones keep their order. Bears weights that are no numbers.
void QXSortInfluences(RQXSkinVertexData& vertex)
{
    // A NaN breaks the ordering that std::sort requires; here its comparison is false and the
    // entry just stops moving. Negative weights rank by magnitude.
    for (QXSkinInfluence* next = vertex.begin(); next != vertex.end(); ++next) {
        for (QXSkinInfluence* place = next; place != vertex.begin(); --place) {
            if (!(std::abs(place[-1].weight) < std::abs(place->weight)))
                break;
            std::swap(place[-1], *place);
        }
    }
}

/// Makes the sum of the first weights 1.
void NormalizeWeights(RQXSkinVertexData& vertex, int count)
{
    constexpr float tolerance = 1.1920929e-7f;
    float sum = 0.0f;
    for (int i = 0; i < count; ++i)
        sum += vertex.FetchWeight(i);
    // A zero, negative or NaN sum leaves the weights alone, as no useful factor follows from it.
    if (!(sum > 0.0f) || std::abs(sum - 1.0f) <= tolerance)
        return;
    const float factor = 1.0f / sum;
    for (int i = 0; i < count; ++i)
        vertex.StoreWeight(i, vertex.FetchWeight(i) * factor);
}

/// Gives the vertex so many influences: its strongest.
void FitInfluences(RQXSkinVertexData& vertex, int count, int noBone)
{
    QXSortInfluences(vertex);
    const int used = std::min(vertex.CountInfluences(), count);
    if (vertex.CountInfluences() > count) {
        for (int i = 0; i < count; ++i) {
            if (vertex.FetchWeight(i) < LeastWeight)
                vertex.StoreWeight(i, 0.0f);
        }
    }
    // Scaling comes before the resize cuts or pads the list. With count 2, weights 0.6, 0.3 and
    // 0.1 become 0.667 and 0.333. A vertex that already has count influences is not rescaled.
    if (vertex.CountInfluences() != count) {
        NormalizeWeights(vertex, used);
        vertex.ResizeInfluences(count);
    }

    // What no bone moves stays in place.
    if (std::none_of(vertex.begin(), vertex.end(),
                     [](const auto& influence) { return influence.weight > 0.0f; })) {
        // Writing the first entry needs a count of at least 1, which LimitInfluences ensures with
        // its clamp.
        std::fill(vertex.begin(), vertex.end(), QXSkinInfluence());
        *vertex.begin() = {noBone, 1.0f};
    }
}

} // namespace

int RQXSkin::LimitInfluences(int limit)
{
    int most = 1;
    for (RQXSkinVertexData& vertex : vertices) {
        for (QXSkinInfluence& influence : vertex) {
            if (influence.bone < 0 || influence.bone > bones.Count())
                influence.bone = bones.Count();
        }
        most = std::max(most, MergeInfluences(vertex));
    }
    // Needs the maximum over all vertices, so merging is a pass of its own: a limit of 4 drops to
    // 3 if no vertex has more than 3 carrying influences.
    influenceLimit = std::clamp(limit, 1, most);

    for (RQXSkinBoneData& bone : bones)
        bone.vertices.Clear();
    for (int i = 0; i < vertices.Count(); ++i) {
        FitInfluences(vertices[i], influenceLimit, bones.Count());
        for (const QXSkinInfluence& influence : vertices[i]) {
            if (influence.weight > 0.0f && influence.bone < bones.Count())
                bones[influence.bone].vertices.PushBack({i, influence.weight});
        }
    }
    RestChanged();
    return influenceLimit;
}

namespace {

/// Which bones stay when there are too many, and who stands in for the others.
class BoneSelection
{
public:
    // Expects filled vertex lists and a keptCount no larger than the number of bones. Totals 2, 5
    // and 1 with two kept give the order 1, 0, 2 and the new indexes 1, 0, 2, where 2 means no
    // bone.
    BoneSelection(const JxArray<RQXSkinBoneData>& bones, int keptCount) : bones(bones), keptCount(keptCount)
    {
        JxArray<float> totals(bones.Count());
        for (const RQXSkinBoneData& bone : bones) {
            float total = 0.0f;
            for (const QXBoneVertex& vertex : bone.vertices)
                total += vertex.weight;
            totals.PushBack(total);
            order.PushBack(order.Count());
        }
        std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return totals[a] > totals[b]; });
        newIndexes.Resize(bones.Count());
        standIns.Resize(bones.Count());
        for (int i = 0; i < order.Count(); ++i) {
            newIndexes[order[i]] = std::min(i, keptCount);
            // FindKeptAbove searches the front of order, so the sort must be done by now.
            standIns[order[i]] = i < keptCount ? i : FindKeptAbove(bones[order[i]].FetchBoneEntity());
        }
    }

    JxArray<RQXSkinBoneData> CopyKept() const
    {
        JxArray<RQXSkinBoneData> kept(keptCount);
        for (int i = 0; i < keptCount; ++i)
            kept.PushBack(bones[order[i]]);
        return kept;
    }

    /// Leaves the vertex to the bones that stay, as far as they matter to it.
    void Apply(RQXSkinVertexData& vertex) const
    {
        if (vertex.CountInfluences() == 0)
            return;
        // Read before the loop overwrites it; FitInfluences has put the strongest influence first.
        const int strongest = vertex.FetchBone(0);
        float sum = 0.0f;
        for (QXSkinInfluence& influence : vertex) {
            influence.bone = Lookup(newIndexes, influence.bone);
            if (influence.bone == keptCount || influence.weight < LeastWeightInHardware)
                influence = {keptCount, 0.0f};
            sum += influence.weight;
        }
        if (sum > 0.0f) {
            for (QXSkinInfluence& influence : vertex)
                influence.weight /= sum;
        } else {
            *vertex.begin() = {Lookup(standIns, strongest), 1.0f};
        }
    }

private:
    int Lookup(const JxArray<int>& indexes, int bone) const
    {
        const int* const index = indexes.GetAt(bone);
        return index != nullptr ? *index : keptCount;
    }

    /// The new index of the nearest entity above this one that is a bone and stays.
    int FindKeptAbove(const RQX3dEntity* entity) const
    {
        while (entity != nullptr) {
            entity = entity->GetParentEntity();
            for (int i = 0; i < keptCount && entity != nullptr; ++i) {
                if (bones[order[i]].FetchBoneEntity() == entity)
                    return i;
            }
        }
        return keptCount;
    }

    // Refers to the skin's own array, so the selection must be used up before that array is
    // replaced.
    const JxArray<RQXSkinBoneData>& bones;
    int keptCount;      ///< as an index it stands for no bone
    JxArray<int> order; ///< the old indexes, the bone that moves most first
    JxArray<int> newIndexes;
    JxArray<int> standIns; ///< for vertices that only bones moved which go
};

} // namespace

void RQXSkin::ReduceBoneCount(int matrixCount)
{
    // Equal counts are reduced too: 20 matrices leave 19 bones, so index 19, no bone, still lies
    // below matrixCount.
    if (bones.Count() < matrixCount)
        return;
    if (influenceLimit == 0)
        LimitInfluences(MostBlendedBones);
    const BoneSelection selection(bones, std::max(matrixCount - 1, 0));
    for (RQXSkinVertexData& vertex : vertices)
        selection.Apply(vertex);
    // From here keptCount equals bones.Count(), so what Apply marked as no bone keeps that
    // meaning. The copied vertex lists are outdated until LimitInfluences rebuilds them.
    bones = selection.CopyKept();
    ResetBoneMatrices();
    LimitInfluences(MostBlendedBones);
}

// Following the mesh

void RQXSkin::ReorderVertices(const std::int32_t* newIndexes, int count)
{
    if (count != vertices.Count())
        return;
    const auto keptCount = static_cast<int>(
        std::count_if(newIndexes, newIndexes + count, [](std::int32_t index) { return index >= 0; }));
    JxArray<std::uint32_t> oldIndexes;
    oldIndexes.Resize(keptCount);
    for (int i = 0; i < count; ++i) {
        // Turns old-to-new into new-to-old: 1, -1, 0 gives 2, 0. A negative index finds no slot,
        // which drops the vertex.
        if (std::uint32_t* const oldIndex = oldIndexes.GetAt(newIndexes[i]))
            *oldIndex = static_cast<std::uint32_t>(i);
    }
    SplitVertices(QXVertexSplitMap(oldIndexes.begin(), keptCount, count));
}

void RQXSkin::SplitVertices(const QXVertexSplitMap& map)
{
    if (map.GetOldVertexCount() != vertices.Count())
        return;
    if (influenceLimit == 0)
        LimitInfluences(MostBlendedBones);
    const auto split = [&]<class T>(JxArray<T>& array) {
        JxArray<T> copies(map.GetNewVertexCount());
        copies.Resize(map.GetNewVertexCount());
        for (int i = 0; i < array.Count(); ++i) {
            // An old vertex can have several copies, so its element is copied, not moved.
            for (const std::uint32_t copy : map.GetSplitVertices(i))
                copies[static_cast<int>(copy)] = array[i];
        }
        array = std::move(copies);
    };
    if (HasNormals())
        split(normals);
    split(vertices);
    // The bones still list old vertex numbers; 0 makes the next Save, split or bone reduction
    // rebuild them first.
    influenceLimit = 0;
    RestChanged();
}
