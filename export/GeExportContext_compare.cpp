// When one texture, material or mesh may stand in for another: it must look the same whatever it is used for,
// up to rounding errors. The first difference found is the reason given.

#include "export/GeExportContext.h"

#include "behavior/parameters/QXParameter.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxBox.h"

#include <cmath>
#include <cstdarg>
#include <cstring>

namespace {
// Compares two objects property by property and stops at the first mismatch. Each of the three
// member functions builds a Difference and hands it on; its In puts a mismatch into words and
// answers false, ready to be returned. Counts come before the loops that index by them, and the
// helpers for channels, faces and coordinates rely on those that MeshesEqual has checked. Textures
// in materials and materials in meshes must be the very same objects, so equal textures have to be
// merged before materials are compared, and equal materials before meshes. The objects' own names
// appear only in the reason.
bool IsNear(float a, float b)
{
    // The gap between 1 and the next float, used as a fixed distance whatever the size of the
    // values. From 2 on, neighbouring floats lie further apart than this, so only equal ones are
    // near.
    constexpr float Tolerance = 1.1920929e-7f;
    // A difference that is not-a-number isn't greater, so it counts as near. This covers two
    // infinities of the same sign.
    return !(std::fabs(a - b) > Tolerance);
}

bool IsNear(const JxVec3& a, const JxVec3& b)
{
    return IsNear(a.x, b.x) && IsNear(a.y, b.y) && IsNear(a.z, b.z);
}

/// Writes what differs between two objects, when someone wants to know.
class Difference
{
public:
    // Keeps references, so both objects must outlive it; here it lives no longer than one
    // comparison.
    Difference(JxString* reason, const char* firstLabel, const QXObject& first, const char* secondLabel,
               const QXObject& second)
        : reason(reason), firstLabel(firstLabel), first(first), secondLabel(secondLabel), second(second)
    {}

    /// Always false.
    [[gnu::format(printf, 2, 3)]] bool In(const char* property, ...) const
    {
        // Without a reason to fill, no text is built.
        if (!reason)
            return false;
        // The property is formatted first, with its own arguments, and then set into the whole
        // sentence: In("Vertex[%d]", 5) gives Not same Vertex[5]: p=A, cur=B for meshes named A
        // and B.
        JxString text;
        std::va_list arguments;
        va_start(arguments, property);
        text.PrintFormattedList(property, arguments);
        va_end(arguments);
        reason->PrintFormatted("Not same %s: %s=%s, %s=%s\n", text.CStr(), firstLabel,
                               JxStringRef(first.GetName()).CStr(), secondLabel,
                               JxStringRef(second.GetName()).CStr());
        return false;
    }

private:
    // Null when nobody asks for it.
    JxString* reason;
    const char* firstLabel;
    const QXObject& first;
    const char* secondLabel;
    const QXObject& second;
};

// Lets parameters be compared by what they hold instead of by which object they are. Null gives an
// empty text.
JxString ValueText(QXParameter* parameter)
{
    // The call with null only asks for the size; the second one writes into a text made that long.
    const int size = parameter ? parameter->FormatValueText(nullptr) : 0;
    JxString text(size);
    if (size > 0)
        parameter->FormatValueText(text.Data());
    return text;
}

/// Finds the first row that may differ, in pictures of one size and format. Most pictures begin alike.
int SkipEqualRows(QXTexture& a, QXTexture& b, int slot)
{
    // This layout is used for both pictures, so they must agree in it beforehand.
    JxImageDesc image;
    a.DescribeSlotImage(image);
    const std::uint8_t* rows = a.SlotPixels(slot);
    const std::uint8_t* others = b.SlotPixels(slot);
    // With 0 nothing is skipped, and the caller looks at every pixel itself.
    if (image.bitsPerPixel != 32 || !rows || !others)
        return 0;
    int row = 0;
    // As a size_t it keeps the offset of a row in a big picture from overflowing an int.
    const auto size = static_cast<std::size_t>(image.bytesPerLine);
    // Whole rows of bytes are compared. If the first different one is row 40 of 64, the answer is
    // 40; if all are equal it is 64, and the caller has no row left to look at.
    while (row < image.height && std::memcmp(rows + row * size, others + row * size, size) == 0)
        ++row;
    return row;
}

/// The flags that say something about the mesh itself, not about what has been worked out so far.
constexpr std::uint32_t OwnMeshFlags =
    QXMeshFlags::Visible | QXMeshFlags::Prelit | QXMeshFlags::LoopU | QXMeshFlags::LoopV |
    QXMeshFlags::ForcedTransparent | QXMeshFlags::DynamicBuffers | QXMeshFlags::ComputedNormals |
    QXMeshFlags::UVsNotSaved | QXMeshFlags::PositionsNotSaved | QXMeshFlags::BuildStrips |
    QXMeshFlags::KeepsTangents | QXMeshFlags::LitWithColors;

// Both meshes must have the same number of channels, as only the first is asked for it.
bool HaveSameChannels(QXMesh& a, QXMesh& b, const Difference& difference)
{
    for (int i = 0; i < a.GetChannelCount(); ++i) {
        if (a.GetChannelDestBlend(i) != b.GetChannelDestBlend(i))
            return difference.In("Channel[%d].DestBlend", i);
        if (a.GetChannelSourceBlend(i) != b.GetChannelSourceBlend(i))
            return difference.In("Channel[%d].SourceBlend", i);
        if (a.GetChannelFlags(i) != b.GetChannelFlags(i))
            return difference.In("Channel[%d].Flags", i);
        if (a.GetChannelDataType(i) != b.GetChannelDataType(i))
            return difference.In("Channel[%d].Type", i);
        if (a.GetChannelMaterial(i) != b.GetChannelMaterial(i))
            return difference.In("Channel[%d].Material", i);
    }
    return true;
}

// Faces are compared in their order, and so are the corners of each: 0 1 2 and 1 2 0 are the same
// triangle but count as different. The face counts must be equal beforehand.
bool HaveSameFaces(QXMesh& a, QXMesh& b, const Difference& difference)
{
    const int count = a.GetFaceCount();
    const std::uint32_t* indexes = a.GetFaceIndexArray();
    const std::uint32_t* otherIndexes = b.GetFaceIndexArray();
    for (int i = 0; i < 3 * count; ++i) {
        if (indexes[i] != otherIndexes[i])
            return difference.In("FaceIndice[%d]", i);
    }
    for (int i = 0; i < count; ++i) {
        if (!IsNear(a.GetFaceNormal(i), b.GetFaceNormal(i)))
            return difference.In("FaceNormal[%d]", i);
    }
    for (int i = 0; i < count; ++i) {
        if (a.GetFaceMaterial(i) != b.GetFaceMaterial(i))
            return difference.In("FaceMaterial[%d]", i);
    }
    return true;
}

// Reads both meshes by the channel types of the first, so HaveSameChannels must have passed
// before.
bool HaveSameCoordinates(QXMesh& a, QXMesh& b, const Difference& difference)
{
    // The loop starts at the base coordinates. A channel below 0 has no type to ask for and is
    // taken as UV.
    for (int channel = QXMesh::BaseChannel; channel < a.GetChannelCount(); ++channel) {
        const int type = channel >= 0 ? a.GetChannelDataType(channel) : +QXChannelDataType::UV;
        // UV stands for two values. Any other type is itself used as the number of values, which
        // must not exceed the 4 that the arrays hold.
        const int size = type == QXChannelDataType::UV ? 2 : type;
        for (int vertex = 0; vertex < a.GetVertexCount(); ++vertex) {
            float values[4] = {};
            float others[4] = {};
            if (type == QXChannelDataType::UV) {
                a.GetVertexUV(vertex, values[0], values[1], channel);
                b.GetVertexUV(vertex, others[0], others[1], channel);
            } else {
                a.GetChannelVertexData(vertex, channel, values);
                b.GetChannelVertexData(vertex, channel, others);
            }
            for (int i = 0; i < size; ++i) {
                if (!IsNear(values[i], others[i]))
                    return difference.In("Channel[%d].TextureCoord[%d][%d]", channel, vertex, i);
            }
        }
    }
    return true;
}

// Values are compared with plain operators here, not with IsNear. Each list is matched by place,
// so the same entries in another order count as different.
bool HaveSameBlendShapes(const QXMesh& a, const QXMesh& b, const Difference& difference)
{
    if (a.GetBlendShapeCount() != b.GetBlendShapeCount())
        return difference.In("blend shape count");
    // Both have none, so there is no data to fetch.
    if (a.GetBlendShapeCount() == 0)
        return true;
    QXBlendShapeData shapes;
    QXBlendShapeData others;
    a.GetBlendShapes(shapes);
    b.GetBlendShapes(others);
    for (int i = 0; i < shapes.names.Count(); ++i) {
        if (!(shapes.names[i] == others.names[i]))
            return difference.In("blend shape names");
    }
    // The loop below indexes both lists by the count of the first, so the counts must agree before
    // it starts.
    if (shapes.baseVertices.Count() != others.baseVertices.Count())
        return difference.In("blend shape initial vertices");
    for (int i = 0; i < shapes.baseVertices.Count(); ++i) {
        const QXBlendShapeVertex& vertex = shapes.baseVertices[i];
        const QXBlendShapeVertex& other = others.baseVertices[i];
        if (vertex.vertex != other.vertex)
            return difference.In("blend shape initial vertex index");
        if (vertex.normal != other.normal)
            return difference.In("blend shape initial vertex normal");
        if (vertex.position != other.position)
            return difference.In("blend shape initial vertex position");
    }
    if (shapes.targets.Count() != others.targets.Count())
        return difference.In("physical blend shape count");
    // The single numbers of a target are compared before its deltas, of which there may be many.
    for (int i = 0; i < shapes.targets.Count(); ++i) {
        const QXBlendShapeTarget& target = shapes.targets[i];
        const QXBlendShapeTarget& other = others.targets[i];
        if (target.peakWeight != other.peakWeight)
            return difference.In("physical blend shape weight");
        if (target.slopeBelow != other.slopeBelow)
            return difference.In("physical blend shape inslope");
        if (target.slopeAbove != other.slopeAbove)
            return difference.In("physical blend shape outslope");
        if (target.weightIndex != other.weightIndex)
            return difference.In("logical blend shape index");
        // A different number of deltas gets the same reason as a different vertex in one of them:
        // either way the targets don't list the same vertices.
        if (target.deltas.Count() != other.deltas.Count())
            return difference.In("blend shape delta index");
        for (int j = 0; j < target.deltas.Count(); ++j) {
            if (target.deltas[j].vertex != other.deltas[j].vertex)
                return difference.In("blend shape delta index");
            if (target.deltas[j].normal != other.deltas[j].normal)
                return difference.In("blend shape normal delta");
            if (target.deltas[j].position != other.deltas[j].position)
                return false;
        }
    }
    return true;
}
} // namespace

// Goes from cheap to dear: counts, descriptions and flags first, and single pixels only when all
// of these agree.
bool GeExportContext::TexturesEqual(QXTexture& first, QXTexture& second, JxString* reason)
{
    const Difference difference(reason, "t1", first, "t2", second);
    if (first.SlotCount() != second.SlotCount())
        return difference.In("SlotCount");
    JxImageDesc image;
    JxImageDesc other;
    first.GetSystemImageDesc(image);
    second.GetSystemImageDesc(other);
    // Nothing is known of pictures that aren't loaded.
    if (image != other || !first.HasSlotPixels(0) || !second.HasSlotPixels(0))
        return difference.In("SystemTextureDesc");
    if (first.GetMipmapMode() != second.GetMipmapMode())
        return difference.In("MipmapCount");

    // Leaves those bits set that only one of the two has, so each test below finds one property in
    // which they differ. Flags that aren't tested here don't matter.
    const std::uint32_t flags = first.BitmapFlags() ^ second.BitmapFlags();
    if ((flags & QXBitmapDataFlags::CubeMap) != 0)
        return difference.In("IsCubeMap");
    if ((flags & QXBitmapDataFlags::Volume) != 0)
        return difference.In("IsVolumeMap");
    if ((flags & QXBitmapDataFlags::VideoHint) != 0)
        return difference.In("DynamicHint");
    if ((flags & QXBitmapDataFlags::KeyColor) != 0)
        return difference.In("IsTransparent");
    if (first.StoredPixelFormat() != second.StoredPixelFormat())
        return difference.In("DesiredVideoFormat");
    // Compared even when neither texture has the KeyColor flag.
    if (first.KeyColor() != second.KeyColor())
        return difference.In("TransparentColor");

    // Slot count and picture size of the first serve for both, as they have been found equal by
    // now. Rows that SkipEqualRows passes over aren't read again.
    for (int slot = 0; slot < first.SlotCount(); ++slot) {
        for (int row = SkipEqualRows(first, second, slot); row < first.ImageHeight(); ++row) {
            for (int column = 0; column < first.ImageWidth(); ++column) {
                if (first.PixelAt(column, row, slot) != second.PixelAt(column, row, slot))
                    return difference.In("Slot[%d].Pixel[%d][%d].Color", slot, row, column);
            }
        }
    }
    return true;
}

// No tolerance is applied to any property, unlike the geometry of meshes.
bool GeExportContext::MaterialsEqual(const QXMaterial& first, const QXMaterial& second, JxString* reason)
{
    const Difference difference(reason, "m1", first, "m2", second);
    // Runs one getter on both materials. As In answers false, the chain below ends at the first
    // getter whose results differ, and later ones aren't called. The property is passed as an
    // argument of %s, so it is never read as a format itself.
    const auto same = [&](const char* property, const auto& get) {
        return get(first) == get(second) || difference.In("%s", property);
    };
    using Material = const QXMaterial&;
    // The effect is checked twice, first itself and then the text of its parameter. Two materials
    // may so have parameters of their own, as long as these hold the same.
    return same("Ambient", [](Material m) { return m.GetAmbient(); }) &&
           same("Diffuse", [](Material m) { return m.GetDiffuse(); }) &&
           same("Emissive", [](Material m) { return m.GetEmissive(); }) &&
           same("Power", [](Material m) { return m.GetPower(); }) &&
           same("Specular", [](Material m) { return m.GetSpecular(); }) &&
           same("Effect", [](Material m) { return m.GetEffect(); }) &&
           same("Effect", [](Material m) { return ValueText(m.GetEffectParameter()); }) &&
           same("Texture", [](Material m) { return m.GetTexture(0); }) &&
           same("Texture", [](Material m) { return m.GetTexture(1); }) &&
           same("Texture", [](Material m) { return m.GetTexture(2); }) &&
           same("Texture", [](Material m) { return m.GetTexture(3); }) &&
           same("TextureAddressMode", [](Material m) { return m.GetTextureAddressMode(); }) &&
           same("TextureBlendMode", [](Material m) { return m.GetTextureBlendMode(); }) &&
           same("TextureBorderColor", [](Material m) { return m.GetTextureBorderColor(); }) &&
           same("TextureMagMode", [](Material m) { return m.GetTextureMagFilter(); }) &&
           same("TextureMinMode", [](Material m) { return m.GetTextureMinFilter(); }) &&
           same("PerspectiveCorrectionEnabled", [](Material m) { return m.IsPerspectiveCorrectOn(); }) &&
           same("AlphaBlendEnabled", [](Material m) { return m.IsAlphaBlendOn(); }) &&
           same("DestBlend", [](Material m) { return m.GetDestBlend(); }) &&
           first.GetSourceBlend() == second.GetSourceBlend() &&
           same("IsAlphaTransparent", [](Material m) { return m.IsTransparent(); }) &&
           same("FillMode", [](Material m) { return m.GetFillMode(); }) &&
           same("ShadeMode", [](Material m) { return m.GetShadeMode(); }) &&
           same("ZFunc", [](Material m) { return m.GetDepthFunc(); }) &&
           same("IsTwoSided", [](Material m) { return m.IsTwoSided(); }) &&
           same("ZWriteEnabled", [](Material m) { return m.IsDepthWriteOn(); }) &&
           same("AlphaTestEnabled", [](Material m) { return m.IsAlphaTestOn(); }) &&
           same("AlphaFunc", [](Material m) { return m.GetAlphaFunc(); }) &&
           same("AlphaRef", [](Material m) { return m.GetAlphaRef(); });
}

// Vertices are compared by index, so the same shape with its vertices in another order counts as
// different. The order of the checks matters: counts guard the loops that follow, and the channels
// must come before the coordinates, which are read by the channels' types.
bool GeExportContext::MeshesEqual(QXMesh& first, QXMesh& second, JxString* reason)
{
    const Difference difference(reason, "p", first, "cur", second);
    if (first.GetVertexCount() != second.GetVertexCount())
        return difference.In("VertexCount");
    if (first.GetFaceCount() != second.GetFaceCount())
        return difference.In("FaceCount");
    if (first.GetLineCount() != second.GetLineCount())
        return difference.In("LineCount");
    if (first.GetMaterialCount() != second.GetMaterialCount())
        return difference.In("MaterialCount");
    if (first.GetChannelCount() != second.GetChannelCount())
        return difference.In("ChannelCount");
    if (first.GetVertexWeightCount() != second.GetVertexWeightCount())
        return difference.In("WeightsCount");
    // Meshes of different extent part here, before any single vertex is read.
    if (!IsNear(first.GetRadius(), second.GetRadius()))
        return difference.In("Radius");
    if (!IsNear(first.GetBoxCenter(), second.GetBoxCenter()))
        return difference.In("BaryCenter");
    if (!IsNear(first.GetLocalBox().min, second.GetLocalBox().min) ||
        !IsNear(first.GetLocalBox().max, second.GetLocalBox().max))
        return difference.In("LocalBox");
    // The exclusive or leaves the bits that differ, and the mask drops those that only record what
    // has been worked out so far. A mesh that has been prepared further can still match.
    if (((first.GetMeshFlags() ^ second.GetMeshFlags()) & OwnMeshFlags) != 0)
        return difference.In("Flags");
    // Matched by place: the same materials listed in another order make a difference.
    for (int i = 0; i < first.GetMaterialCount(); ++i) {
        if (first.GetMaterial(i) != second.GetMaterial(i))
            return difference.In("Material[%d]", i);
    }
    if (!HaveSameChannels(first, second, difference))
        return false;

    const int vertexCount = first.GetVertexCount();
    JxVec3 vector;
    JxVec3 other;
    for (int i = 0; i < vertexCount; ++i) {
        first.GetVertexPosition(i, vector);
        second.GetVertexPosition(i, other);
        if (!IsNear(vector, other))
            return difference.In("Vertex[%d]", i);
    }
    for (int i = 0; i < vertexCount; ++i) {
        first.GetVertexNormal(i, vector);
        second.GetVertexNormal(i, other);
        if (!IsNear(vector, other))
            return difference.In("Normal[%d]", i);
    }
    if (!HaveSameFaces(first, second, difference) || !HaveSameCoordinates(first, second, difference))
        return false;

    // Weights may differ by rounding, while the colours after them must be equal.
    for (int i = 0; i < first.GetVertexWeightCount(); ++i) {
        if (!IsNear(first.GetVertexWeight(i), second.GetVertexWeight(i)))
            return difference.In("VertexWeight[%d]", i);
    }
    for (int i = 0; i < vertexCount; ++i) {
        if (first.GetVertexColor(i) != second.GetVertexColor(i) ||
            first.GetVertexSpecularColor(i) != second.GetVertexSpecularColor(i))
            return difference.In("VertexColor[%d]", i);
    }
    // Two indexes make a line, so 3 lines are compared at the places 0 to 5. Without lines neither
    // array is touched.
    const std::uint32_t* lines = first.GetLineIndexArray();
    const std::uint32_t* otherLines = second.GetLineIndexArray();
    for (int i = 0; i < 2 * first.GetLineCount(); ++i) {
        if (lines[i] != otherLines[i])
            return difference.In("LineIndice[%d]", i);
    }
    // Comes last, so that shape data is fetched only for meshes that agree in everything above.
    return HaveSameBlendShapes(first, second, difference);
}
