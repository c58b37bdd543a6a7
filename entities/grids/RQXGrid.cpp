/*
 * Lays a field of squares over the X and Z axes of an entity and keeps layers of data for it. A
 * square is 1 by 1 in the grid's own frame; its size in the world comes from the scaling, which
 * SetDimensions derives and the conversions between points and squares rely on. Layers are held by
 * id and looked up through the context, one for each type, while the grid manager translates
 * between type names and numbers. Changes to size or layers set isDisplayStale for the display
 * mesh.
 */
#include "entities/grids/RQXGrid.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/objects/QXObjectCast.h"
#include "behavior/scenes/QXScene.h"
#include "entities/grids/QXGridManager.h"
#include "entities/grids/RQXLayer.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr JxVec3 NewScaling{1.0f, 10.0f, 1.0f};

/// As saved chunks count it.
constexpr int OwnSize = 32;

int SquareOf(float coordinate)
{
    // A float beyond the range of int has no defined conversion, so it is limited first: 5e12
    // becomes 1000000000.
    constexpr float farAway = 1e9f;
    return std::isnan(coordinate) ? 0 : static_cast<int>(std::clamp(coordinate, -farAway, farAway));
}
} // namespace

QXGridManager* QXGetGridManager(const QXEngineContext* context)
{
    return context != nullptr ? static_cast<QXGridManager*>(context->GetManagerByGuid(QXGridManager::Guid))
                              : nullptr;
}

RQXGrid::RQXGrid(QXEngineContext* context, const char* name) : RQX3dEntity(context, name)
{
    // Named with its class because a constructor doesn't reach overrides of derived classes
    // anyway. The height scale thus begins at 10.
    RQX3dEntity::SetScaling(NewScaling);
    if (context != nullptr)
        SetAttribute(context->GetAttributeManager()->GetAttributeTypeByName("Grid"));
}

QXClassId RQXGrid::ClassId() const
{
    return QXClassIds::Grid;
}

int RQXGrid::MemorySize() const
{
    // Counts 4 bytes for each square of each layer and for each id there is room for. Two layers
    // of 10 by 10 squares with room for two ids add 4 * 202 + 32 = 840.
    return RQX3dEntity::MemorySize() + 4 * (layers.Count() * width * length + layers.Capacity()) + OwnSize;
}

QXGridManager* RQXGrid::GetManager() const
{
    return QXGetGridManager(GetContext());
}

void RQXGrid::SetVisibility(std::uint32_t mode)
{
    constexpr std::uint32_t show = 1;
    // Has to run before the base call, while IsShown still tells the former state: the mesh is
    // built only on the change from hidden to shown, and every mode but show destroys it.
    if (mode != show)
        DestroyDisplayMesh();
    else if (!IsShown())
        BuildDisplayMesh();
    RQX3dEntity::SetVisibility(mode);
}

bool RQXGrid::IsActiveInScene() const
{
    const QXScene* const scene = GetContext() != nullptr ? GetContext()->GetCurrentScene() : nullptr;
    return scene != nullptr && scene->IsEntryActive(this);
}

// Size and place

void RQXGrid::SetHeightScale(float scale)
{
    // The scaling is read first so that X and Z, which hold the size of the squares, survive.
    JxVec3 scaling;
    GetScaling(scaling);
    scaling.y = scale;
    SetScaling(scaling);
}

float RQXGrid::GetHeightScale() const
{
    JxVec3 scaling;
    GetScaling(scaling);
    return scaling.y;
}

int RQXGrid::GetWidth() const
{
    return width;
}

int RQXGrid::GetLength() const
{
    return length;
}

// Limits the count even when there is no context to print the warning. Negative counts become 0
// without one.
int RQXGrid::ClampSquares(int count, const char* warning) const
{
    if (count > MaxSquares && GetContext() != nullptr)
        GetContext()->OutputToConsole(warning, true);
    return std::clamp(count, 0, MaxSquares);
}

// The sizes are those of the whole grid: 20 squares over a sizeX of 100 give an X scaling of 5.
int RQXGrid::SetDimensions(int newWidth, int newLength, float sizeX, float sizeZ)
{
    width = ClampSquares(newWidth, "Grid width can not be larger than 128, clamping the value to 128");
    length = ClampSquares(newLength, "Grid height can not be larger than 128, clamping the value to 128");
    JxVec3 scaling;
    GetScaling(scaling);
    // Without squares there is nothing to divide by, and the axis keeps its scaling.
    if (width > 0)
        scaling.x = sizeX / static_cast<float>(width);
    if (length > 0)
        scaling.z = sizeZ / static_cast<float>(length);
    SetScaling(scaling);
    InvalidateBox();
    isDisplayStale = true;
    // Done after the new width and length are stored, so a layer that looks up its grid here finds
    // the new size.
    for (int i = 0; i < LayerCount(); ++i) {
        if (RQXLayer* const layer = LayerAt(i))
            layer->SetGrid(GetId());
    }
    return LayerCount();
}

// With an X scaling of 5 and no rotation, a point 12 along X from the origin of the grid lies at
// 2.4, in column 2. The square may lie outside the grid, so callers must compare it with width and
// length. The answer is the height in the grid's frame, before the height scale.
float RQXGrid::GetSquareAt(const JxVec3& point, int& column, int& row) const
{
    JxVec3 local;
    PointFromFrame(local, point);
    column = SquareOf(local.x);
    row = SquareOf(local.z);
    return local.y;
}

void RQXGrid::GetSquareCentre(JxVec3& out, int column, int row) const
{
    // Half a square leads from the corner to the middle: column 2 becomes 2.5, or 12.5 in the
    // world at a scaling of 5.
    PointToFrame(out, {static_cast<float>(column) + 0.5f, 0.0f, static_cast<float>(row) + 0.5f});
}

void RQXGrid::RecomputeBox(bool world)
{
    // One unit high in its own frame, so the height scale alone decides how tall the box is in the
    // world.
    localBox = {{static_cast<float>(width), 1.0f, static_cast<float>(length)}, JxZeroVec3};
    if (world)
        worldBox.SetTransformed(localBox, GetWorldTransform());
    renderFlags |= QX3dRenderFlags::BoxCurrent;
}

// Classification

QXResult RQXGrid::AddClassificationByName(const char* attribute)
{
    if (GetContext() == nullptr)
        return QXResults::NotFound;
    return AddClassification(GetContext()->GetAttributeManager()->GetAttributeTypeByName(attribute));
}

// Takes attributes of other categories as well, but AcceptsObject doesn't count those.
QXResult RQXGrid::AddClassification(int attribute)
{
    return SetAttribute(attribute) ? QXResults::Ok : QXResults::NotFound;
}

QXResult RQXGrid::RemoveClassificationByName(const char* attribute)
{
    if (GetContext() == nullptr)
        return QXResults::NotFound;
    return RemoveClassification(GetContext()->GetAttributeManager()->GetAttributeTypeByName(attribute));
}

QXResult RQXGrid::RemoveClassification(int attribute)
{
    return RemoveAttribute(attribute) != 0 ? QXResults::Ok : QXResults::NotFound;
}

bool RQXGrid::AcceptsObject(const QXBeObject* object) const
{
    const QXGridManager* const manager = GetManager();
    if (object == nullptr || manager == nullptr)
        return false;
    const int category = manager->GetClassificationCategory();
    for (int i = 0; i < object->GetAttributeCount(); ++i) {
        const int attribute = object->GetAttributeType(i);
        // One attribute in common is enough, provided that it belongs to the classification
        // category; other shared attributes say nothing about acceptance.
        if (HasAttribute(attribute) &&
            GetContext()->GetAttributeManager()->GetAttributeCategory(attribute) == category)
            return true;
    }
    return false;
}

void RQXGrid::SetGridValue1(std::int32_t value)
{
    value1 = value;
}

std::int32_t RQXGrid::GetGridValue1() const
{
    return value1;
}

void RQXGrid::SetGridValue2(std::int32_t value)
{
    value2 = value;
}

std::int32_t RQXGrid::GetGridValue2() const
{
    return value2;
}

// Layers

int RQXGrid::LayerCount() const
{
    return layers.Count();
}

RQXLayer* RQXGrid::LayerAt(int index) const
{
    // The id is looked up anew on each call, so callers test for null before they use the layer.
    return QXCastObject<RQXLayer>(layers.GetObject(GetContext(), index), QXClassIds::Layer);
}

RQXLayer* RQXGrid::AddLayerByName(const char* type, int format)
{
    const QXGridManager* const manager = GetManager();
    return manager != nullptr ? AddLayer(manager->GetLayerTypeByName(type), format) : nullptr;
}

RQXLayer* RQXGrid::AddLayer(int type, int format)
{
    const QXGridManager* const manager = GetManager();
    const char* const name = manager != nullptr ? manager->GetLayerTypeName(type) : nullptr;
    // Refuses unknown types, formats other than 0 and a second layer of a type, which the search
    // by type could never reach. A name also proves that there is a context, since without one
    // there is no manager.
    if (name == nullptr || format != 0 || FindLayerByType(type) != nullptr)
        return nullptr;
    auto* const layer = static_cast<RQXLayer*>(
        GetContext()->CreateObject(QXClassIds::Layer, name, IsDynamic() ? +QXCreationOptions::Dynamic : 0));
    if (layer == nullptr)
        return nullptr;
    layer->SetGrid(GetId());
    layer->SetType(type);
    layer->SetFormat(format);
    layers.PushBack(layer->GetId());
    return layer;
}

RQXLayer* RQXGrid::FindLayerByName(const char* type) const
{
    const QXGridManager* const manager = GetManager();
    return manager != nullptr ? FindLayerByType(manager->GetLayerTypeByName(type)) : nullptr;
}

RQXLayer* RQXGrid::FindLayerByType(int type) const
{
    for (int i = 0; i < LayerCount(); ++i) {
        RQXLayer* const layer = LayerAt(i);
        if (layer != nullptr && layer->GetType() == type)
            return layer;
    }
    return nullptr;
}

QXResult RQXGrid::RemoveLayerByName(const char* type)
{
    const QXGridManager* const manager = GetManager();
    const int found = manager != nullptr ? manager->GetLayerTypeByName(type) : 0;
    // 0 stands for an unknown name and must not be searched for as a type.
    return found != 0 ? RemoveLayer(found) : QXResults::NotFound;
}

QXResult RQXGrid::RemoveLayer(int type)
{
    // Asking for the manager also makes sure of the context needed below.
    RQXLayer* const layer = GetManager() != nullptr ? FindLayerByType(type) : nullptr;
    if (layer == nullptr)
        return QXResults::NotFound;
    // The id leaves the list while the layer still exists to be asked for it.
    layers.EraseValue(layer->GetId());
    isDisplayStale = true;
    GetContext()->DestroyObject(layer);
    return QXResults::Ok;
}

QXResult RQXGrid::RemoveAllLayers()
{
    // The list is emptied before the layers are destroyed, so whatever looks at the grid meanwhile
    // finds none of them; the copy keeps the ids for the call.
    const QXObjectIdArray removed = layers;
    layers.Free();
    isDisplayStale = true;
    if (!removed.IsEmpty())
        GetContext()->DestroyObjects(removed.begin(), removed.Count());
    return QXResults::Ok;
}
