/*
 * Fills a cloud, or one of its attributes, from text files and data arrays. For a file of points,
 * the first line settles the LineFormat, PointArrays reads the lines into parallel arrays, and
 * Build or BuildFromArrays makes the tree from these. A description beside the file supplies
 * placement, box and precision beforehand; without one, positions are taken as they stand. Text is
 * read through NumberReader straight from the mapped file, which must stay open until the numbers
 * are out.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/scenes/QXDataArray.h"
#include "entities/pointcloud/CloudTreeBuilder.h"
#include "entities/pointcloud/RQX3dPointCloud.h"
#include "mathlib/files/JxFile.h"
#include "mathlib/files/JxMappedFile.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <optional>

// Text files of points have a line for each: x, z and y, then what the number of values on the first line
// says. A description beside the file may tell the precision and how to place the points.

namespace {
/// Reads numbers with white space between them. They have a decimal point in every locale.
class NumberReader
{
public:
    // Keeps pointers into the text instead of a copy, so the text must outlive the reader.
    explicit NumberReader(std::string_view text) : next(text.data()), end(next + text.size()) {}

    /// False, and nothing is read, when no number follows.
    bool Read(double& value) { return ReadAny(value); }
    bool Read(float& value)
    {
        // Reading straight into a float would fail on 1e40 as out of range and look like a missing
        // number. It would also fail on 1e-60, which becomes 0 this way.
        double exact = 0.0; // numbers too large for a float become infinite
        if (!ReadAny(exact))
            return false;
        value = static_cast<float>(exact);
        return true;
    }
    /// Wider than what is stored, which keeps the low bits.
    bool Read(std::int64_t& value) { return ReadAny(value); }

    /// Whether nothing but white space follows.
    bool IsAtEnd() const { return SkipSpace() == end; }
    /// Whether the whole number read last is only the beginning of one with a fraction or an exponent.
    bool IsInNumber() const { return next != end && (*next == '.' || *next == 'e' || *next == 'E'); }

private:
    // Returns the place without moving there, so that IsAtEnd can look ahead and a failed read
    // leaves the reader where it was.
    const char* SkipSpace() const
    {
        const char* start = next;
        // The search includes the zero that ends the list, so zero bytes in the text count as
        // white space too.
        while (start != end && std::strchr(" \t\r\n\v\f", *start) != nullptr)
            ++start;
        return start;
    }

    template <class T>
    bool ReadAny(T& value)
    {
        const char* start = SkipSpace();
        // The library's from_chars accepts a minus sign but no plus sign.
        if (start != end && *start == '+')
            ++start;
        const auto [stop, error] = std::from_chars(start, end, value);
        if (error != std::errc())
            return false;
        // Stands directly behind the last digit used, which is what IsInNumber looks at. Moved
        // only on success.
        next = stop;
        return true;
    }

    const char* next;
    const char* end;
};

// A view of the mapped bytes, valid as long as the file is mapped.
std::string_view TextOf(const JxMappedFile& file)
{
    return {reinterpret_cast<const char*>(file.Data()), file.Size()};
}

/// The text goes on behind the line.
std::string_view TakeLine(std::string_view& text)
{
    // Without a line break, find returns npos and the line is all that is left. A carriage return
    // stays in the line, where the reader treats it as white space.
    const std::string_view line = text.substr(0, text.find('\n'));
    // The last line may lack its break, so one more than its length could exceed the text. Every
    // call on a text that isn't empty shortens it, which lets the callers' loops end.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    return line;
}

/// In files z stands before y.
template <class T>
bool ReadVector(NumberReader& reader, T& x, T& y, T& z)
{
    // The line "1 2 3" gives x=1, z=2 and y=3. Reading stops at the first value that fails, and
    // those before it have been stored.
    return reader.Read(x) && reader.Read(z) && reader.Read(y);
}

/// Whether bytes follow the positions. Black and the axes may be colours as well as normals, so the first
/// line with something else tells.
bool HasBytes(std::string_view text)
{
    while (!text.empty()) {
        NumberReader line(TakeLine(text));
        if (line.IsAtEnd())
            continue;
        // Takes all three coordinates in turn, as their values don't matter here.
        double place = 0.0;
        std::int64_t red = 0, green = 0, blue = 0;
        // A fraction shows that these are normals. In "0 0.5 0" the second whole number stops at
        // the point and the third can't be read; in "0 0 0.7" all three are read, and IsInNumber
        // notices the rest.
        if (!ReadVector(line, place, place, place) || !ReadVector(line, red, green, blue) ||
            line.IsInNumber())
            return false;
        // Lines such as "0 1 0" fit both readings and leave the question to the next one, while "0
        // 128 0" can only be a colour. If no line decides, they are normals.
        if (std::max({red, green, blue}) > 1)
            return true;
    }
    return false;
}

/// What each line holds behind the position.
struct LineFormat
{
    bool hasColor = false;
    bool hasNormal = false;
    bool hasValue = false;
};

/// False when the first line is none of a point.
bool FindLineFormat(const JxMappedFile& file, LineFormat& format)
{
    constexpr std::size_t shortestFile = 256;
    constexpr std::size_t longestLine = 256;
    if (!file.IsValid() || file.Size() < shortestFile)
        return false;
    const std::string_view text = TextOf(file);
    // One character more than the longest line is searched, so that the break behind a line of
    // exactly 256 characters is still found.
    const std::size_t length = text.substr(0, longestLine + 1).find('\n');
    if (length == std::string_view::npos)
        return false;
    NumberReader line(text.substr(0, length));
    float values[10];
    int count = 0;
    // Stops at ten, so a line with more numbers is taken for one with ten.
    while (count < 10 && line.Read(values[count]))
        ++count;

    // Three numbers behind the position are a unit vector or a colour of bytes.
    constexpr float largestSum = 2.0f;
    // The sum of a unit vector's parts is at most about 1.73, so anything above 2 is a colour
    // without reading on. Dark colours like "1 1 0" don't exceed it, which is why HasBytes then
    // looks at the text. The count is tested first because the later values may be unset.
    const bool isColor = count >= 6 && (values[3] + values[4] + values[5] > largestSum || HasBytes(text));
    switch (count) {
    case 3:
    case 4:
        // Members that aren't named become false, so nothing of an earlier format remains.
        format = {.hasValue = count == 4};
        return true;
    case 6:
    case 7:
        format = {.hasColor = isColor, .hasNormal = !isColor, .hasValue = count == 7};
        return true;
    case 9:
    case 10:
        // With nine or more numbers there is no doubt: the colour comes first and the normal after
        // it, as ReadPoint expects.
        format = {.hasColor = true, .hasNormal = true, .hasValue = count == 10};
        return true;
    default:
        return false;
    }
}

std::uint32_t MakeColor(std::int64_t red, std::int64_t green, std::int64_t blue)
{
    // Keeps the low byte, so that a value out of range can't spill into its neighbours: 300
    // becomes 44. The colour 255, 128, 0 makes 0xFFFF8000.
    const auto byteOf = [](std::int64_t value) { return static_cast<std::uint32_t>(value) & 0xFF; };
    return 0xFF000000 | byteOf(red) << 16 | byteOf(green) << 8 | byteOf(blue);
}

/// How the points of a file become those of a cloud.
struct FileDescription
{
    JxVec3 precision;
    JxBox box;
    JxVec3 translation;
    float rescale = 1.0f;

    /// Floats are too coarse for national coordinates, so these become floats at their new place.
    JxVec3 Place(double x, double y, double z) const
    {
        // Moves first and scales after, both before rounding to float. For x = 4500000.25 and a
        // translation of -4500000 this gives 0.25, while a float of that size has steps of 0.5 and
        // would have lost it.
        return {static_cast<float>((x + translation.x) * rescale),
                static_cast<float>((y + translation.y) * rescale),
                static_cast<float>((z + translation.z) * rescale)};
    }
    JxVec3 Place(const JxVec3& position) const { return Place(position.x, position.y, position.z); }
};

struct PointArrays
{
    /// Up to the first line that isn't complete. What a line has too much doesn't count, and neither do blank
    /// lines.
    PointArrays(std::string_view text, const LineFormat& format, const FileDescription& description)
    {
        // A line that can't be read ends the loading without an error, and the points before it
        // are kept.
        while (!text.empty()) {
            NumberReader line(TakeLine(text));
            if (!line.IsAtEnd() && !ReadPoint(line, format, description))
                return;
        }
    }

    bool ReadPoint(NumberReader& line, const LineFormat& format, const FileDescription& description)
    {
        double x = 0.0, y = 0.0, z = 0.0;
        JxVec3 normal;
        std::int64_t red = 0, green = 0, blue = 0, value = 0;
        // Everything on the line is read before anything is stored. So each array in use has
        // exactly one entry for each position, and an incomplete line leaves no trace in any of
        // them.
        if (!ReadVector(line, x, y, z) ||
            (format.hasColor && !(line.Read(red) && line.Read(green) && line.Read(blue))) ||
            (format.hasNormal && !ReadVector(line, normal.x, normal.y, normal.z)) ||
            (format.hasValue && !line.Read(value)))
            return false;
        positions.PushBack(description.Place(x, y, z));
        if (format.hasColor)
            colors.PushBack(MakeColor(red, green, blue));
        if (format.hasNormal)
            normals.PushBack(normal);
        if (format.hasValue)
            values.PushBack(static_cast<std::uint8_t>(value));
        return true;
    }

    JxArray<JxVec3> positions;
    JxArray<JxVec3> normals;
    JxArray<std::uint32_t> colors;
    JxArray<std::uint8_t> values;
};

/// Nothing for a description that is missing or makes no sense.
std::optional<FileDescription> ReadDescription(const char* path)
{
    FileDescription description;
    JxFile file;
    if (!file.Open(path, JxFileMode::ReadText))
        return {};
    // The names are bound by position, so they must follow the order of the members in
    // FileDescription.
    auto& [precision, box, translation, rescale] = description;
    int ignored = 0;
    // Each line must match in this order and deliver all its numbers, and the first that doesn't
    // ends the reading. The version, the number of points and the format are read past and not
    // used.
    const bool isWhole =
        file.ReadFormatted("Version %d\n", &ignored) == 1 &&
        file.ReadFormatted("Points %d\n", &ignored) == 1 &&
        file.ReadFormatted("Format %d\n", &ignored) == 1 &&
        file.ReadFormatted("Precision (%g,%g,%g)\n", &precision.x, &precision.z, &precision.y) == 3 &&
        file.ReadFormatted("BoxMin (%f,%f,%f)\n", &box.min.x, &box.min.z, &box.min.y) == 3 &&
        file.ReadFormatted("BoxMax (%f,%f,%f)\n", &box.max.x, &box.max.z, &box.max.y) == 3 &&
        file.ReadFormatted("Translate (%f,%f,%f)\n", &translation.x, &translation.z, &translation.y) == 3 &&
        file.ReadFormatted("Rescale %f\n", &rescale) == 1;
    // A scale of zero would put all points in one place, and numbers that aren't usable as places
    // would spoil the box.
    const bool isSound = CloudTreeBuilder::IsPlace(box.min) && CloudTreeBuilder::IsPlace(box.max) &&
                         CloudTreeBuilder::IsPlace(translation) && std::isfinite(rescale) && rescale != 0.0f;
    return isWhole && isSound ? std::optional(description) : std::nullopt;
}
} // namespace

bool RQX3dPointCloud::LoadTextFile(const char* path)
{
    // The old content goes before the file is looked at, so a failed load leaves an empty cloud
    // with neutral placement.
    Clear(true);
    rescale = 1.0f;
    translation = {};
    // The ending is appended to the whole name: for "a.asc" the description is "a.asc.desc".
    JxString descriptionPath(path);
    descriptionPath.AppendText(".desc");
    const std::optional<FileDescription> description = ReadDescription(descriptionPath.CStr());
    JxString message;
    if (!description) {
        message.PrintFormatted("Warning : No .Desc File found :%s, loading cloud in two steps",
                               descriptionPath.CStr());
        ReportToConsole(message.CStr(), false);
    }
    const JxMappedFile file(path);
    LineFormat format;
    if (!FindLineFormat(file, format)) {
        message.PrintFormatted("Invalid Asc File:%s", path);
        ReportToConsole(message.CStr(), false);
        return false;
    }

    // Without a description, a default one leaves the positions as they are apart from rounding to
    // float.
    PointArrays points(TextOf(file), format, description.value_or(FileDescription()));
    // Null tells the builder that the file has no such values.
    const auto arrayOf = [](auto& array) { return array.IsEmpty() ? nullptr : array.begin(); };
    JxVec3 newPrecision;
    // With no box known beforehand, the positions go to BuildFromArrays, which gets no more than a
    // default precision.
    if (!description)
        return BuildFromArrays(points.positions.Count(), arrayOf(points.positions), arrayOf(points.normals),
                               arrayOf(points.colors), arrayOf(points.values), newPrecision);

    // Checked before the placement is taken over, so that a refusal leaves translation and scale
    // neutral.
    if (!CanHold(points.positions.Count()))
        return false;
    translation = description->translation;
    rescale = description->rescale;
    // The described box is in the file's coordinates and has to be placed like the points. Both
    // corners are grown into it because a negative scale swaps them: 1 and 3 scaled by -1 become
    // -1 and -3, and the box runs from -3 to -1.
    const JxVec3 corner = description->Place(description->box.min);
    JxBox box{corner, corner};
    box.GrowToPoint(description->Place(description->box.max));
    // The description may be too tight, so the points widen the box. Those without a usable place
    // are passed over, as one of them could make it useless.
    for (const JxVec3& position : points.positions) {
        if (CloudTreeBuilder::IsPlace(position))
            box.GrowToPoint(position);
    }
    // The precision is in the file's units too. It is a size, so the scale's sign is dropped.
    newPrecision = CompletePrecision(description->precision * std::abs(rescale), box);
    return Build(box, newPrecision, points.positions.Count(), arrayOf(points.positions),
                 arrayOf(points.normals), arrayOf(points.colors), arrayOf(points.values));
}

// Attributes

bool RQX3dPointCloud::LoadAttributesFromTextFile(int index, const char* path, float offset, float scale)
{
    // Comes first, as the result of Find is used below without a check.
    if (!attributes.IsEnabled(index) || path == nullptr)
        return false;
    const JxMappedFile file(path);
    if (file.State() == SystemMappingState::NotOpen) {
        JxString message;
        message.PrintFormatted("Cloud::LoadAttributesFromTextFile : Could not load %s", path);
        ReportToConsole(message.CStr(), false);
        return false;
    }
    NumberReader reader(TextOf(file));
    const bool isFloat = attributes.Find(index)->kind == CloudAttributeKind::Float;
    // Numbers are matched to points by order alone, and line breaks count as any other white
    // space. If there are too few, the result is false, but the points before the gap keep their
    // new values.
    for (int point = 0; point < GetPointCount(); ++point) {
        float real = 0.0f;
        std::int64_t integer = 0;
        if (isFloat ? !reader.Read(real) : !reader.Read(integer))
            return false;
        // The offset is added before scaling: 2 with offset 1 and scale 3 becomes 9. Integers are
        // stored without either.
        if (isFloat)
            SetAttributeFloat(point, index, (real + offset) * scale);
        else
            SetAttributeInt(point, index, static_cast<std::uint32_t>(integer));
    }
    return true;
}

bool RQX3dPointCloud::LoadAttributesFromArray(int index, const QXDataArray* array, int column, float offset,
                                              float scale)
{
    if (!attributes.IsEnabled(index) || array == nullptr || column < 0 || column >= array->GetColumnCount())
        return false;
    // Rows are matched to points by index, so the counts must be equal.
    if (array->CountRows() != GetPointCount()) {
        JxString message;
        message.PrintFormatted("Cloud::LoadAttributesFromArray : Array does not have the correct size (%d "
                               "points instead of expected %d)",
                               array->CountRows(), GetPointCount());
        ReportToConsole(message.CStr(), false);
        return false;
    }
    const int kind = attributes.Find(index)->kind;
    const QXColumnType type = array->GetColumnKind(column);
    // A numeric mismatch is reported and the loading goes on. Only an attribute that is neither
    // float nor integer ends it here.
    if (kind == CloudAttributeKind::Float && type != QXColumnType::Float)
        ReportToConsole("Cloud::LoadAttributesFromArray : Unsupported data type in array (expecting floats)");
    else if (kind == CloudAttributeKind::Integer && type != QXColumnType::Integer)
        ReportToConsole(
            "Cloud::LoadAttributesFromArray : Unsupported data type in array (expecting integers)");
    else if (kind != CloudAttributeKind::Float && kind != CloudAttributeKind::Integer) {
        ReportToConsole("Cloud::LoadAttributesFromArray : Unsupported data type in array");
        return false;
    }
    // Other cells have numbers at least.
    if (type == QXColumnType::String)
        return false;
    for (int point = 0; point < GetPointCount(); ++point) {
        const QXArrayCell& cell = *array->GetElement(point, column);
        // The same formula as for text files, so both sources give equal results for equal
        // numbers.
        if (kind == CloudAttributeKind::Float)
            SetAttributeFloat(point, index, scale * (offset + cell.real));
        else
            SetAttributeInt(point, index, static_cast<std::uint32_t>(cell.integer));
    }
    return true;
}

// Positions in a data array

namespace {
/// False when the columns can't hold positions. Cells without a place keep that of the row before.
bool ReadPositions(const QXDataArray& array, const int (&columns)[3], JxArray<JxVec3>& positions)
{
    // The first column decides. Strings and parameters hold a whole position in one cell, so the
    // other two columns aren't read for them.
    const QXColumnType type = array.GetColumnKind(columns[0]);
    const bool isFloat = std::ranges::all_of(
        columns, [&](int column) { return array.GetColumnKind(column) == QXColumnType::Float; });
    if (type != QXColumnType::String && type != QXColumnType::Parameter && !isFloat)
        return false;
    // Lives outside the loop, which is how a cell without a place repeats the position of the row
    // before.
    JxVec3 position;
    for (int row = 0; row < array.CountRows(); ++row) {
        const QXArrayCell& cell = *array.GetElement(row, columns[0]);
        if (isFloat) {
            position = {cell.real, array.GetElement(row, columns[1])->real,
                        array.GetElement(row, columns[2])->real};
        } else if (type == QXColumnType::String) {
            // Text has the order of the files, x, z and y, while float columns are given as x, y
            // and z. A cell with just "5" changes x and keeps the rest. A null text reads as
            // empty.
            NumberReader reader(cell.text != nullptr ? cell.text : "");
            ReadVector(reader, position.x, position.y, position.z);
        } else {
            auto* const parameter = QXCastObject<QXParameter>(array.GetContext()->GetObject(cell.objectId),
                                                              QXClassIds::Parameter);
            // The type is checked first because CopyValueOut writes the raw value into the vector.
            if (parameter != nullptr && parameter->GetTypeGuid() == QXParameterTypes::Vector)
                parameter->CopyValueOut(&position);
        }
        positions.PushBack(position);
    }
    return true;
}
} // namespace

bool RQX3dPointCloud::CreateFromArray(const QXDataArray* array, int columnX, int columnY, int columnZ)
{
    if (array == nullptr || array->CountRows() == 0)
        return false;
    JxArray<JxVec3> positions(array->CountRows());
    // The cloud isn't touched until the columns have proved usable, so a refusal keeps its old
    // content.
    if (!ReadPositions(*array, {columnX, columnY, columnZ}, positions)) {
        ReportToConsole("Cloud::CreateFromArray : Unsupported data type in array (expecting floats , vector "
                        "parameters or string)");
        return false;
    }
    JxVec3 usualPrecision;
    // An array supplies positions alone, so normals, colours and values are null, and the
    // precision is a default one as for a text file without a description.
    return BuildFromArrays(positions.Count(), positions.begin(), nullptr, nullptr, nullptr, usualPrecision);
}
