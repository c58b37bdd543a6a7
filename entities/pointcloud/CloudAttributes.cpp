/*
 * Packs a number for each point of a cloud bit by bit into byte arrays, one for each attribute,
 * and saves and loads them. CloudAttributes holds the point count, and SetPointCount, Enable and
 * Change fit the arrays to it through ResizeData. Reading and writing go by index to an attribute,
 * where BitPlace finds the bytes. Load needs the point count beforehand, since it doesn't read one
 * from the chunk. The functions at the end turn unit vectors into the ten bits of a packed normal
 * and back.
 */
#include "entities/pointcloud/CloudAttributes.h"

#include "Sources/files/QXChunk.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "values are copied as they are stored");

// One attribute

void CloudAttribute::TakeDesc(const CloudAttributeDesc& desc)
{
    constexpr int mostBits = 32;
    // Assigns the description alone; the data stays, so whoever changes the bits has to refit it
    // as Change does. Widths of 0 or 40 become 32, and so does a float of 16 bits.
    static_cast<CloudAttributeDesc&>(*this) = desc;
    if (kind == CloudAttributeKind::Float || bits < 1 || bits > mostBits)
        bits = mostBits;
}

namespace {
/// Where a value stands: up to 39 bits from the first byte on.
struct BitPlace
{
    // Ten bits at point 3 begin at bit 30: first is 3, shift 6, size (6 + 10 + 7) / 8 = 2 and the
    // mask 0x3FF. With 31 bits, point 1 has shift 7 and spans 5 bytes, so 32-bit words wouldn't
    // do.
    BitPlace(const CloudAttribute& attribute, int point)
        : first(std::int64_t{attribute.bits} * point / 8), shift(std::int64_t{attribute.bits} * point % 8),
          size((shift + attribute.bits + 7) / 8), mask((std::uint64_t{1} << attribute.bits) - 1),
          exists(point >= 0 && first + size <= attribute.data.Count())
    {}

    std::int64_t first;
    int shift;
    int size;
    std::uint64_t mask;
    bool exists;
};
} // namespace

std::uint32_t CloudAttribute::Read(int point) const
{
    const BitPlace place(*this, point);
    if (!place.exists)
        return 0;
    std::uint64_t bytes = 0;
    std::memcpy(&bytes, data.begin() + place.first, place.size);
    return static_cast<std::uint32_t>(bytes >> place.shift & place.mask);
}

void CloudAttribute::Write(int point, std::uint32_t value)
{
    const BitPlace place(*this, point);
    if (!place.exists)
        return;
    std::uint64_t bytes = 0;
    std::memcpy(&bytes, data.begin() + place.first, place.size);
    // Neighbouring points can share a byte, as points 2 and 3 do with ten bits, so the old bytes
    // are put back around the new bits. Bits of the value beyond the mask are dropped.
    bytes = (bytes & ~(place.mask << place.shift)) | (value & place.mask) << place.shift;
    std::memcpy(data.begin() + place.first, &bytes, place.size);
}

std::int64_t CloudAttribute::DataSize(int bits, int pointCount)
{
    constexpr int spareBits = 31; // others read whole words
    // Four values of 10 bits need 5 bytes and get (40 + 31) / 8 = 8; even 0 points take 3. Save
    // and Load both count with this size, so changing it changes the file format.
    return (std::int64_t{bits} * pointCount + spareBits) / 8;
}

void CloudAttribute::ResizeData(int pointCount)
{
    const int oldSize = data.Count();
    const int size = static_cast<int>(DataSize(bits, pointCount));
    data.Resize(size);
    if (size > oldSize)
        std::fill(data.begin() + oldSize, data.end(), 0);
}

// All attributes

CloudAttributes::CloudAttributes()
{
    using Flags = CloudAttributeFlags;
    // The order of these calls gives the indexes of the enum. The attributes start disabled and
    // have no bytes until they are enabled.
    Add({CloudAttributeKind::Integer, "Unused", 8, 0});
    Add({CloudAttributeKind::Integer, "Colors", 16, Flags::InVertexBuffer | Flags::User2});
    Add({CloudAttributeKind::Integer, "Normals", 10, Flags::InVertexBuffer});
    Add({CloudAttributeKind::Integer, "I", 8, Flags::User2});
}

const CloudAttribute* CloudAttributes::Find(int index) const
{
    return attributes.GetAt(index);
}

CloudAttribute* CloudAttributes::Find(int index)
{
    return attributes.GetAt(index);
}

int CloudAttributes::FindByName(const char* name) const
{
    for (int i = 0; i < attributes.Count(); ++i) {
        if (attributes[i].name == name)
            return i;
    }
    return -1;
}

bool CloudAttributes::IsEnabled(int index) const
{
    const CloudAttribute* const attribute = Find(index);
    return attribute != nullptr && attribute->isEnabled;
}

int CloudAttributes::Add(const CloudAttributeDesc& desc)
{
    const int existing = FindByName(desc.name.CStr());
    if (existing >= 0)
        return existing;
    CloudAttribute added;
    added.TakeDesc(desc);
    attributes.PushBack(std::move(added));
    return attributes.Count() - 1;
}

bool CloudAttributes::Remove(int index)
{
    // The attribute at FirstFree itself may be changed but not removed. After a removal, an index
    // kept elsewhere may stand for another attribute.
    return index > FirstFree && attributes.RemoveAt(index) != nullptr;
}

bool CloudAttributes::Change(int index, const CloudAttributeDesc& desc)
{
    CloudAttribute* const attribute = Find(index);
    if (attribute == nullptr)
        return false;
    if (index < FirstFree) {
        attribute->flags = desc.flags;
        return false;
    }
    const int formerBits = attribute->bits;
    attribute->TakeDesc(desc);
    // An equal width keeps the stored bits even if the kind changes: 32-bit integers made floats
    // are the same bits read differently.
    if (attribute->bits == formerBits)
        return false;
    // Cleared first so that ResizeData finds an old size of 0 and zeroes the whole array. Values
    // packed in the former width would be meaningless in the new one.
    attribute->data.Clear();
    if (attribute->isEnabled)
        attribute->ResizeData(pointCount);
    return attribute->isEnabled;
}

void CloudAttributes::Enable(int index, bool on)
{
    CloudAttribute* const attribute = Find(index);
    if (attribute == nullptr)
        return;
    attribute->isEnabled = on;
    // Disabling leaves the data in place, so values can return here. SetPointCount passes over
    // disabled attributes, so their size has to catch up now.
    if (on)
        attribute->ResizeData(pointCount);
}

std::uint32_t CloudAttributes::Read(int index, int point) const
{
    return IsEnabled(index) ? attributes[index].Read(point) : 0;
}

bool CloudAttributes::Write(int index, int point, std::uint32_t value)
{
    if (!IsEnabled(index))
        return false;
    attributes[index].Write(point, value);
    return true;
}

void CloudAttributes::ForgetPoints()
{
    // The data stays for the next SetPointCount. Enabling an attribute in between would cut its
    // data to the 3 bytes of 0 points.
    pointCount = 0;
}

void CloudAttributes::SetPointCount(int count)
{
    pointCount = count;
    for (CloudAttribute& attribute : attributes) {
        if (attribute.isEnabled)
            attribute.ResizeData(count);
    }
}

// Saving and loading

void CloudAttributes::Save(QXChunk& chunk) const
{
    chunk.PutInt(attributes.Count());
    for (const CloudAttribute& attribute : attributes) {
        const std::uint64_t mask = (std::uint64_t{1} << attribute.bits) - 1;
        chunk.PutInt(attribute.kind);
        chunk.PutText(attribute.name.CStr());
        chunk.PutText("");
        chunk.PutInt(attribute.bits);
        chunk.PutDword(attribute.flags);
        chunk.PutInt(0);
        chunk.PutInt(attribute.isEnabled ? 1 : 0);
        chunk.PutDword(static_cast<std::uint32_t>(mask));
        // A cleared cloud still has the values of its former points.
        if (attribute.isEnabled)
            chunk.PutRawBytes(static_cast<int>(attribute.DataSize(attribute.bits, pointCount)),
                              attribute.data.begin());
    }
}

/// For a cloud whose point count is known.
void CloudAttributes::Load(QXChunk& chunk)
{
    constexpr int wordsPerAttribute = 8;
    // A separate list, so that a damaged chunk leaves the present attributes untouched.
    JxArray<CloudAttribute> loaded;
    for (int count = chunk.FetchCount(wordsPerAttribute); count > 0; --count) {
        CloudAttributeDesc desc;
        desc.kind = chunk.FetchInt();
        desc.name = chunk.FetchTextValue();
        chunk.FetchTextValue();
        desc.bits = chunk.FetchInt();
        desc.flags = chunk.FetchDword();
        chunk.SkipWords(1);
        CloudAttribute attribute;
        attribute.TakeDesc(desc);
        attribute.isEnabled = chunk.FetchInt() != 0;
        chunk.SkipWords(1); // the mask follows from the bits
        if (attribute.isEnabled) {
            const std::int64_t size = CloudAttribute::DataSize(attribute.bits, pointCount);
            // If TakeDesc had to correct the width, the size computed here can't be relied on for
            // the stored values. Comparing it with the bytes left, before allocating, keeps a huge
            // point count from demanding memory that the chunk can't fill.
            if (attribute.bits != desc.bits || size > std::int64_t{4} * chunk.WordsLeft())
                chunk.MarkDamaged();
            else
                attribute.ResizeData(pointCount);
            chunk.FetchRawBytes(attribute.data.Count(), attribute.data.begin());
        }
        if (chunk.IsDamaged())
            return;
        loaded.PushBack(std::move(attribute));
    }
    // Every cloud has the first ones, whatever the file says.
    const CloudAttributes fresh;
    for (int i = loaded.Count(); i <= FirstFree; ++i)
        loaded.PushBack(fresh.attributes[i]);
    loaded[Unused] = fresh.attributes[Unused];
    // The packing functions count on 16 and 10 bits, so another layout gives way to the fresh
    // attribute, which is disabled and has no values.
    for (const int index : {Colors, Normals}) {
        const CloudAttribute& expected = fresh.attributes[index];
        if (loaded[index].bits != expected.bits || loaded[index].kind != expected.kind)
            loaded[index] = expected;
    }
    attributes = std::move(loaded);
}

// Colours and normals

namespace {
constexpr int NormalBits = 5;
constexpr std::uint32_t NormalMask = (1 << NormalBits) - 1;

std::uint32_t PackComponent(float value)
{
    // Maps -1 to 0 and 1 to 31 and cuts off the fraction: 0 gives 15.5 and so 15. Clamping
    // precedes the conversion, which is undefined for floats out of range; NaN fails the
    // comparison and gives 0.
    const float code = (value + 1.0f) * 0.5f * static_cast<float>(NormalMask);
    return code > 0.0f ? static_cast<std::uint32_t>(std::min(code, static_cast<float>(NormalMask))) : 0;
}

std::array<JxVec3, 1 << 2 * NormalBits> BuildNormals()
{
    constexpr float step = 2.0f / static_cast<float>(NormalMask);
    std::array<JxVec3, 1 << 2 * NormalBits> normals;
    for (std::uint32_t i = 0; i < normals.size(); ++i) {
        const float x = static_cast<float>(i & NormalMask) * step - 1.0f;
        const float y = static_cast<float>(i >> NormalBits) * step - 1.0f;
        // Corners of the square lie outside the unit circle, where the root would be of a negative
        // number: codes 31 and 31 give x and y of 1, and z becomes 0.
        normals[i] = {x, y, std::sqrt(std::max(1.0f - x * x - y * y, 0.0f))};
    }
    return normals;
}
} // namespace

std::uint32_t CloudPackNormal(const JxVec3& normal)
{
    return PackComponent(normal.x) | PackComponent(normal.y) << NormalBits;
}

const JxVec3& CloudUnpackNormal(std::uint32_t packed)
{
    // Built on the first call and kept until the program ends, so returned references stay valid.
    // The remainder by 1024 keeps larger inputs inside the table.
    static const auto normals = BuildNormals();
    return normals[packed % normals.size()];
}
