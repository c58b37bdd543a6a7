/*
 * Keeps a cloud of points as an entity: an octree of their places, attributes by point index, and
 * the settings for drawing and picking them. BuildFromArrays measures the box and empties the
 * cloud, then Build fills attributes and tree under the same indexes. A new tree comes in through
 * SetTree, which drops the draw groups, the iterator and the contents of the selections, as they
 * belong to the old one. Later changes are noted in counters and a flag: streamsChange for vertex
 * contents, positionsChange for a moved pivot, areLevelsCurrent for the levels of detail.
 */
#include "entities/pointcloud/RQX3dPointCloud.h"

#include "Sources/QXEngineContext.h"
#include "entities/pointcloud/CloudTreeBuilder.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"

#include <algorithm>
#include <bit>
#include <limits>

using RenderFlags = QX3dRenderFlags;

namespace {
/// As saved chunks count it.
constexpr int OwnSize = 404;
} // namespace

RQX3dPointCloud::RQX3dPointCloud(QXEngineContext* context, const char* name) : RQX3dEntity(context, name)
{
    // Given again in SetTree and SetPivot, where the box changes.
    ForceBox(&tree.GetBox(), true);
}

QXClassId RQX3dPointCloud::ClassId() const
{
    return QXClassIds::PointCloud;
}

int RQX3dPointCloud::MemorySize() const
{
    // Adds a fixed size for the object itself; GetTreeMemory tells what the nodes take.
    return RQX3dEntity::MemorySize() + OwnSize;
}

/// Null while there is no render engine.
QXRenderSettings* RQX3dPointCloud::FindSettings() const
{
    QXRenderManager* const manager = QXGetRenderManager(GetContext());
    return manager != nullptr ? &manager->GetSettings() : nullptr;
}

void RQX3dPointCloud::ReportToConsole(const char* text, bool wantsAttention) const
{
    if (GetContext() != nullptr)
        GetContext()->OutputToConsole(text, wantsAttention);
}

bool RQX3dPointCloud::WantsDrawing() const
{
    return (renderFlags & RenderFlags::Shown) != 0;
}

bool RQX3dPointCloud::NeedsBlending() const
{
    // A cloud that is drawn first doesn't blend, even if blending is forced.
    return (renderFlags & RenderFlags::DrawnFirst) == 0 && (renderFlags & RenderFlags::BlendingForced) != 0;
}

void RQX3dPointCloud::RecomputeBox(bool)
{
    worldBox.SetTransformed(localBox, GetWorldTransform());
    renderFlags |= RenderFlags::BoxCurrent;
}

// Points

bool RQX3dPointCloud::CanHold(int pointCount)
{
    // A point's index shares its word with four level bits, which leaves 28 bits and so at most
    // 268435456 points. Negative counts are sorted out before the cast could make them large.
    return pointCount > 0 && static_cast<std::uint32_t>(pointCount) <= CloudNode::MaxPoints;
}

bool RQX3dPointCloud::BuildFromArrays(int count, const JxVec3* positions, const JxVec3* normals,
                                      const std::uint32_t* colors, const std::uint8_t* values,
                                      JxVec3& newPrecision)
{
    // Refused before anything is changed, so the present cloud stays.
    if (!CanHold(count))
        return false;
    JxBox box;
    for (int i = 0; i < count; ++i) {
        // A single position at a meaningless distance would stretch the box and with it the steps
        // of all codes.
        if (CloudTreeBuilder::IsPlace(positions[i]))
            box.GrowToPoint(positions[i]);
    }
    // If none of the positions is a place, the box has never grown, and one without extent at the
    // origin is used.
    if (!box.IsValid())
        box = {{}, {}};
    // The caller gets back the precision that is really used. One of almost no length counts as
    // not given.
    newPrecision = CompletePrecision(JxLengthVec3(newPrecision) < JxEpsilon ? JxZeroVec3 : newPrecision, box);
    Clear(true);
    // The new positions are taken as they come, so the scale and shift of the former points must
    // not stay.
    rescale = 1.0f;
    translation = {};
    return Build(box, newPrecision, count, positions, normals, colors, values);
}

/// With the usual precision along the axes for which none is given.
JxVec3 RQX3dPointCloud::CompletePrecision(const JxVec3& wanted, const JxBox& box) const
{
    const QXRenderSettings* const settings = FindSettings();
    // The usual precision is a share of the box. With a share of 0.001, a box of 10 by 20 by 0 and
    // a wish for (0.5, 0, 0), the answer is (0.5, 0.02, 0).
    const JxVec3 usual =
        (box.max - box.min) *
        (settings != nullptr ? settings->pointsDefaultPrecision : QXRenderSettings{}.pointsDefaultPrecision);
    return {wanted.x > 0.0f ? wanted.x : usual.x, wanted.y > 0.0f ? wanted.y : usual.y,
            wanted.z > 0.0f ? wanted.z : usual.z};
}

bool RQX3dPointCloud::Build(const JxBox& box, const JxVec3& newPrecision, int count, const JxVec3* positions,
                            const JxVec3* normals, const std::uint32_t* colors, const std::uint8_t* values)
{
    precision = newPrecision;
    // Point count and enabled attributes are settled first, since the loop below writes the values
    // and ResetLevelCounts goes by the count.
    attributes.SetPointCount(count);
    EnableNormals(normals != nullptr);
    EnableColors(colors != nullptr);
    EnableAttribute(CloudAttributes::Values, values != nullptr);

    CloudTreeBuilder builder(box, precision);
    for (int i = 0; i < count; ++i) {
        // Positions that are no place are added too, so that index i means the same point in the
        // tree and in the attributes.
        builder.Add(positions[i]);
        if (normals != nullptr)
            attributes.Write(CloudAttributes::Normals, i, CloudPackNormal(normals[i]));
        if (colors != nullptr)
            attributes.Write(CloudAttributes::Colors, i, CloudPackColor(colors[i]));
        if (values != nullptr)
            attributes.Write(CloudAttributes::Values, i, values[i]);
    }
    SetTree(builder.Finish());
    ResetLevelCounts();
    pickTolerance = GetUsualPickTolerance(box);
    SetVisibility(1);
    return true;
}

void RQX3dPointCloud::SetTree(CloudTree&& newTree)
{
    groups.Clear();
    iterator.reset();
    tree = std::move(newTree);
    areLevelsCurrent = false;
    // The selections themselves stay and only lose their points.
    for (const auto& selection : selections)
        selection->Empty();
    ForceBox(&tree.GetBox(), true);
}

void RQX3dPointCloud::Clear(bool keepSelections)
{
    // Going through SetTree empties the selections even when they are kept.
    SetTree({});
    attributes.ForgetPoints();
    levelCounts = {};
    if (!keepSelections)
        selections.clear();
}

int RQX3dPointCloud::GetPointCount() const
{
    return attributes.PointCount();
}

int RQX3dPointCloud::GetTreeMemory() const
{
    // From 2^28 nodes of 8 bytes on, the size no longer fits an int, so it is cut off at the
    // largest one.
    return static_cast<int>(std::min<std::int64_t>(tree.GetMemory(), std::numeric_limits<int>::max()));
}

int RQX3dPointCloud::GetDrawGroupCount() const
{
    return static_cast<int>(groups.GetGroups().size());
}

std::int64_t RQX3dPointCloud::GetVertexDataSize() const
{
    // Counted in 64 bits: 100 million points of 36 bytes already make 3.6 billion.
    return std::int64_t{vertexLayout.GetSize()} * GetPointCount();
}

const JxVec3& RQX3dPointCloud::GetTranslation() const
{
    return translation;
}

float RQX3dPointCloud::GetRescale() const
{
    return rescale;
}

// Makes the given position the origin of the cloud. The points shift by minus the pivot while the
// entity moves to it, so they keep their place in the world. Whatever holds positions of its own
// has to shift along: tree, iterator, draw groups and selections.
void RQX3dPointCloud::SetPivot(const JxVec3& position, const RQX3dEntity* reference)
{
    JxVec3 pivot;
    // Must come before SetLocation, which changes the frame that the pivot is given in.
    PointFromFrame(pivot, position, reference);
    const JxVec3 offset = JxZeroVec3 - pivot;
    tree.MoveBy(offset);
    if (iterator != nullptr)
        iterator->MovePoints(offset);
    groups.MovePoints(offset);
    ++positionsChange;
    for (const auto& selection : selections)
        selection->MovePoints(offset);
    // The translation is kept in units from before the rescaling: with a rescale of 2, an offset
    // of -2 along x adds -1.
    translation += offset / rescale;
    SetLocation(position, reference, true);
    ForceBox(&tree.GetBox(), true);
}

CloudIterator* RQX3dPointCloud::MakeIterator()
{
    // The cloud owns the iterator, and the pointer answered is good only until the next call or
    // the next SetTree.
    iterator = std::make_unique<CloudIterator>(tree, 1.0f / rescale, translation);
    return iterator.get();
}

// Looks

void RQX3dPointCloud::EnableLighting(bool on)
{
    if (on && !AreNormalsEnabled())
        ReportToConsole("Lighting can not be enabled on point cloud if no Normal attributes are used");
    // Lighting needs normals, so EnableAttribute also turns it off when they are disabled.
    isLit = on && AreNormalsEnabled();
}

bool RQX3dPointCloud::IsLightingEnabled() const
{
    return isLit;
}

void RQX3dPointCloud::SetPointSize(float size)
{
    pointSize = size;
}

float RQX3dPointCloud::GetPointSize() const
{
    return pointSize;
}

void RQX3dPointCloud::ShowPoints(bool on)
{
    arePointsShown = on;
}

bool RQX3dPointCloud::ArePointsShown() const
{
    return arePointsShown;
}

void RQX3dPointCloud::SetPickTolerance(float distance)
{
    pickTolerance = distance;
}

float RQX3dPointCloud::GetPickTolerance() const
{
    return pickTolerance;
}

void RQX3dPointCloud::SetPointSprites(bool on)
{
    usesPointSprites = on;
}

bool RQX3dPointCloud::UsesPointSprites() const
{
    return usesPointSprites;
}

void RQX3dPointCloud::SetMaterial(QXMaterial* newMaterial)
{
    // Vertices depend on the material only while its colour is used, so otherwise a new one leaves
    // them as they are.
    if (usesMaterialColor && material != newMaterial)
        VerticesChanged();
    material = newMaterial;
}

QXMaterial* RQX3dPointCloud::GetMaterial() const
{
    return material;
}

void RQX3dPointCloud::SetUseMaterialColor(bool on)
{
    if (usesMaterialColor != on)
        VerticesChanged();
    usesMaterialColor = on;
}

bool RQX3dPointCloud::UsesMaterialColor() const
{
    return usesMaterialColor;
}

void RQX3dPointCloud::SetDisplayLevel(int level)
{
    displayLevel = std::clamp(level, 0, CloudLevels::Coarsest);
}

int RQX3dPointCloud::GetDisplayLevel() const
{
    return displayLevel;
}

void RQX3dPointCloud::ResetLevelCounts()
{
    // Each level gets half the points of the one before, rounded down: 1001 points give 1001, 500,
    // 250, 125 and so on.
    for (int level = 0; level < CloudLevels::Count; ++level)
        levelCounts[level] = GetPointCount() >> level;
    areLevelsCurrent = false;
}

float RQX3dPointCloud::GetUsualPickTolerance(const JxBox& box)
{
    // A thousandth of the box's diagonal.
    return JxLengthVec3(box.max - box.min) / 1000.0f;
}

void RQX3dPointCloud::SetLevelPointCount(int level, int count)
{
    // Level 0 is the whole cloud, so its count can't be set.
    if (level < 1 || level >= CloudLevels::Count || levelCounts[level] == count)
        return;
    // A level can't have more points than the finer one before it. With 500 in level 1, asking for
    // 800 in level 2 gives 500.
    levelCounts[level] = std::clamp(count, 0, levelCounts[level - 1]);
    areLevelsCurrent = false;
}

int RQX3dPointCloud::GetLevelPointCount(int level) const
{
    return level >= 0 && level < CloudLevels::Count ? levelCounts[level] : 0;
}

void RQX3dPointCloud::SetClipPlaneCount(int count)
{
    clipPlaneCount = std::clamp(count, 0, MaxClipPlanes);
}

int RQX3dPointCloud::GetClipPlaneCount() const
{
    return clipPlaneCount;
}

void RQX3dPointCloud::SetClipPlane(int index, const JxPlane& plane)
{
    // The index is held against the room for planes and not against the count in use, so a plane
    // can be set before it is switched on.
    if (index >= 0 && index < MaxClipPlanes)
        clipPlanes[index] = plane;
}

void RQX3dPointCloud::GetClipPlane(int index, JxPlane& plane) const
{
    // For an index out of range the caller's plane stays as it was.
    if (index >= 0 && index < MaxClipPlanes)
        plane = clipPlanes[index];
}

// Attributes

void RQX3dPointCloud::VerticesChanged()
{
    ++streamsChange;
}

void RQX3dPointCloud::AttributeChanged(int index)
{
    const CloudAttribute* const attribute = attributes.Find(index);
    // What isn't in the vertex buffer can change without the vertices becoming outdated.
    if (attribute != nullptr && attribute->IsInVertexBuffer())
        VerticesChanged();
}

bool RQX3dPointCloud::AreNormalsEnabled() const
{
    return attributes.IsEnabled(CloudAttributes::Normals);
}

bool RQX3dPointCloud::AreColorsEnabled() const
{
    return attributes.IsEnabled(CloudAttributes::Colors);
}

void RQX3dPointCloud::EnableNormals(bool on)
{
    EnableAttribute(CloudAttributes::Normals, on);
}

void RQX3dPointCloud::EnableColors(bool on)
{
    EnableAttribute(CloudAttributes::Colors, on);
}

std::uint32_t RQX3dPointCloud::GetPointColor(int point) const
{
    // Disabled colours aren't read; the points then count as opaque white.
    return AreColorsEnabled() ? CloudUnpackColor(attributes.Read(CloudAttributes::Colors, point))
                              : 0xFFFFFFFF;
}

void RQX3dPointCloud::SetPointColor(int point, std::uint32_t argb)
{
    SetAttributeInt(point, CloudAttributes::Colors, CloudPackColor(argb));
}

JxVec3 RQX3dPointCloud::GetPointNormal(int point) const
{
    return AreNormalsEnabled() ? CloudUnpackNormal(attributes.Read(CloudAttributes::Normals, point))
                               : JxZeroVec3;
}

void RQX3dPointCloud::SetPointNormal(int point, const JxVec3& normal)
{
    SetAttributeInt(point, CloudAttributes::Normals, CloudPackNormal(normal));
}

std::uint8_t RQX3dPointCloud::GetPointValue(int point) const
{
    // Only the low byte of the stored value is answered.
    return static_cast<std::uint8_t>(attributes.Read(CloudAttributes::Values, point));
}

void RQX3dPointCloud::SetPointValue(int point, std::uint8_t value)
{
    SetAttributeInt(point, CloudAttributes::Values, value);
}

int RQX3dPointCloud::AddAttribute(const CloudAttributeDesc& desc)
{
    return attributes.Add(desc);
}

void RQX3dPointCloud::RemoveAttribute(int index)
{
    // The attribute is gone by now, so AttributeChanged could no longer tell whether it was in the
    // vertex buffer.
    if (attributes.Remove(index))
        VerticesChanged();
}

int RQX3dPointCloud::FindAttribute(const char* name) const
{
    return attributes.FindByName(name);
}

int RQX3dPointCloud::GetAttributeCount() const
{
    return attributes.Count();
}

const CloudAttributeDesc* RQX3dPointCloud::GetAttributeDesc(int index) const
{
    return attributes.Find(index);
}

void RQX3dPointCloud::SetAttributeDesc(int index, const CloudAttributeDesc& desc)
{
    if (attributes.Change(index, desc))
        AttributeChanged(index);
}

bool RQX3dPointCloud::IsAttributeEnabled(int index) const
{
    return attributes.IsEnabled(index);
}

void RQX3dPointCloud::EnableAttribute(int index, bool on)
{
    // Setting the state that an attribute already has leaves the vertices current.
    if (attributes.IsEnabled(index) != on)
        AttributeChanged(index);
    attributes.Enable(index, on);
    if (index == CloudAttributes::Normals && !on)
        isLit = false;
}

bool RQX3dPointCloud::IsAttributeInVertexBuffer(int index) const
{
    const CloudAttribute* const attribute = attributes.Find(index);
    return attribute != nullptr && attribute->IsInVertexBuffer();
}

void RQX3dPointCloud::SetAttributeInVertexBuffer(int index, bool on)
{
    CloudAttribute* const attribute = attributes.Find(index);
    if (attribute == nullptr || attribute->IsInVertexBuffer() == on)
        return;
    // The early return has made sure that the flag differs from what is wanted, so flipping it is
    // enough.
    attribute->flags ^= CloudAttributeFlags::InVertexBuffer;
    // AttributeChanged would miss an attribute that has just left the buffer.
    VerticesChanged();
}

std::uint32_t RQX3dPointCloud::GetAttributeInt(int point, int index) const
{
    return attributes.Read(index, point);
}

float RQX3dPointCloud::GetAttributeFloat(int point, int index) const
{
    // Takes the bits as they are: 0x3F800000 is 1.0, but a stored integer 1 comes out as a tiny
    // fraction and not as 1.0.
    return std::bit_cast<float>(attributes.Read(index, point));
}

void RQX3dPointCloud::SetAttributeInt(int point, int index, std::uint32_t value)
{
    // Setters for colours, normals, values and floats all end here, so one check decides for them
    // whether the vertices are outdated.
    if (attributes.Write(index, point, value))
        AttributeChanged(index);
}

void RQX3dPointCloud::SetAttributeFloat(int point, int index, float value)
{
    SetAttributeInt(point, index, std::bit_cast<std::uint32_t>(value));
}

// Other objects

void RQX3dPointCloud::DropPendingDeletions()
{
    RQX3dEntity::DropPendingDeletions();
    // Goes through SetMaterial so that vertices with the material's colour count as changed.
    if (material != nullptr && material->IsMarkedForDeletion())
        SetMaterial(nullptr);
    for (const auto& selection : selections)
        selection->DropPendingDeletions();
}

bool RQX3dPointCloud::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    // The class decides whether a selection's material or its mesh is compared.
    const auto isUsed = [&](const auto& selection) {
        return (classId == QXClassIds::Material && selection->GetMaterial() == object) ||
               (classId == QXClassIds::Mesh && selection->GetMesh() == object);
    };
    // Null has to be sorted out first, or a cloud without a material would seem to reference it.
    if (object != nullptr && ((classId == QXClassIds::Material && material == object) ||
                              std::any_of(selections.begin(), selections.end(), isUsed)))
        return true;
    return RQX3dEntity::ReferencesObject(object, classId);
}
