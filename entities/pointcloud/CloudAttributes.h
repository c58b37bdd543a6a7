#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/math/JxVector.h"

#include <cstdint>

class QXChunk;

struct CloudAttributeKind
{
    enum : std::int32_t
    {
        Integer = 0,
        Float = 1,
    };
};

struct CloudAttributeFlags
{
    enum : std::uint32_t
    {
        User1 = 0x1, ///< for whoever made the attribute, like the next
        User2 = 0x2,
        InVertexBuffer = 0x4, ///< shaders get the values
    };
};

/// What a number for each point of a cloud is.
struct CloudAttributeDesc
{
    std::int32_t kind = CloudAttributeKind::Integer;
    JxString name;
    int bits = 32; ///< of each value, 1 to 32; 0 stands for 32, and floats always have 32
    std::uint32_t flags = 0;
};

/// An attribute with its values, which stand bit by bit behind each other.
struct CloudAttribute : CloudAttributeDesc
{
    /// Brings `bits` into its range.
    void TakeDesc(const CloudAttributeDesc& desc);
    bool IsInVertexBuffer() const { return (flags & CloudAttributeFlags::InVertexBuffer) != 0; }

    /// 0 when there is no such value.
    std::uint32_t Read(int point) const;
    /// Leaves all other values as they are.
    void Write(int point, std::uint32_t value);

    /// Keeps the old values, as long as their bits stay as many; new ones are 0.
    void ResizeData(int pointCount);
    static std::int64_t DataSize(int bits, int pointCount);

    bool isEnabled = false; ///< has values
    JxArray<std::uint8_t> data;
};

/// The attributes of one cloud, each known by its index. Those before FirstFree never change their meaning.
class CloudAttributes
{
public:
    enum Index : int
    {
        Unused = 0,
        Colors = 1,  ///< red, green and blue in 5, 6 and 5 bits
        Normals = 2, ///< see CloudPackNormal
        Values = 3,  ///< of one byte; the first attribute that may be changed
        FirstFree = Values,
    };

    CloudAttributes();

    int Count() const { return attributes.Count(); }
    /// Null when there is none.
    const CloudAttribute* Find(int index) const;
    CloudAttribute* Find(int index);
    /// -1 when there is none of that name.
    int FindByName(const char* name) const;
    bool IsEnabled(int index) const;

    /// Answers the index. An attribute of that name stays as it is.
    int Add(const CloudAttributeDesc& desc);
    /// False for attributes that every cloud has.
    bool Remove(int index);
    /// True when the values were set to 0, since they have another size now.
    bool Change(int index, const CloudAttributeDesc& desc);
    void Enable(int index, bool on);

    /// The values of disabled attributes are 0 and can't be set.
    std::uint32_t Read(int index, int point) const;
    bool Write(int index, int point, std::uint32_t value);

    int PointCount() const { return pointCount; }
    void SetPointCount(int count);
    /// Until there are new ones, which take over the values.
    void ForgetPoints();

    void Save(QXChunk& chunk) const;
    void Load(QXChunk& chunk);

private:
    int pointCount = 0;
    JxArray<CloudAttribute> attributes;
};

/// From A8R8G8B8 to 5, 6 and 5 bits, and back.
constexpr std::uint32_t CloudPackColor(std::uint32_t argb)
{
    return ((argb >> 8) & 0xF800) | ((argb >> 5) & 0x07E0) | ((argb >> 3) & 0x001F);
}
constexpr std::uint32_t CloudUnpackColor(std::uint32_t packed)
{
    return 0xFF000000 | (packed & 0xF800) << 8 | (packed & 0x07E0) << 5 | (packed & 0x001F) << 3;
}

/// Five bits each for x and y of a unit vector. The sign of z is lost.
std::uint32_t CloudPackNormal(const JxVec3& normal);
const JxVec3& CloudUnpackNormal(std::uint32_t packed);
