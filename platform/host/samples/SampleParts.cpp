/*
 * Makes the building blocks of scenes: meshes with texture coordinates, transforms for nodes, and
 * images with the maps that show them. A mesh and its map channel are filled side by side, since
 * face number n of the one belongs to face number n of the other. Transforms are controllers made
 * through the scene and hung on the node; the one that looks at a target works out its matrix
 * whenever it is asked. An image is painted in memory, saved as a file and then handed to its
 * texture, which keeps the pixels even when the file could not be written.
 */
#include "platform/host/samples/SampleParts.h"

#include "platform/system/SystemFiles.h"

#include <cmath>
#include <cstdio>
#include <filesystem>

Mesh MakeBox(const Point3& low, const Point3& high)
{
    Mesh mesh;
    // The bits of the number choose the corner: bit 0 for x, bit 1 for y and bit 2 for z. Vertex 5
    // is thus high in x and z and low in y, and the table of sides relies on this.
    for (int i = 0; i < 8; i++)
        mesh.vertices.push_back({i & 1 ? high.x : low.x, i & 2 ? high.y : low.y, i & 4 ? high.z : low.z});
    MapChannel& coordinates = mesh.MakeMap(MapChannelNumber::DefaultCoordinates);
    coordinates.vertices = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};

    // The corners of each side, counter-clockwise seen from outside. Only the diagonal is hidden.
    constexpr std::uint32_t sides[6][4] = {{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 1, 5, 4},
                                           {3, 2, 6, 7}, {2, 0, 4, 6}, {1, 3, 7, 5}};
    for (int side = 0; side < 6; side++) {
        const auto& corners = sides[side];
        // A smoothing bit for each side keeps the edges between sides sharp. The quad is split
        // from corner 2 to corner 0, which is the third edge of both faces, so marking the first
        // two edges visible hides the diagonal.
        mesh.faces.push_back({{corners[0], corners[1], corners[2]}, 1u << side, side, 3});
        mesh.faces.push_back({{corners[2], corners[3], corners[0]}, 1u << side, side, 3});
        // Must follow the same split and order as the two faces above; the sides share the four
        // texture corners.
        coordinates.faces.push_back({0, 1, 2});
        coordinates.faces.push_back({2, 3, 0});
    }
    return mesh;
}

Mesh MakeSheet(int columns, int rows, float width, float depth)
{
    Mesh mesh;
    // Columns and rows must be at least 1, as both are divided by below.
    MapChannel& coordinates = mesh.MakeMap(MapChannelNumber::DefaultCoordinates);
    for (int row = 0; row <= rows; row++)
        for (int column = 0; column <= columns; column++) {
            float u = static_cast<float>(column) / static_cast<float>(columns);
            float v = static_cast<float>(row) / static_cast<float>(rows);
            mesh.vertices.push_back({(u - 0.5f) * width, (v - 0.5f) * depth, 0});
            coordinates.vertices.push_back({u, v, 0});
        }
    for (int row = 0; row < rows; row++)
        for (int column = 0; column < columns; column++) {
            // A row holds one vertex more than it has squares. With 2 columns, the first square of
            // row 1 starts at vertex 3, and the vertex above that is 6.
            auto corner = static_cast<std::uint32_t>(row * (columns + 1) + column);
            std::uint32_t above = corner + static_cast<std::uint32_t>(columns) + 1;
            mesh.faces.push_back({{corner, corner + 1, above + 1}, 1, 0, 3});
            mesh.faces.push_back({{above + 1, above, corner}, 1, 0, 3});
        }
    // Vertices and coordinates were added in pairs, so the same indices serve for both.
    for (const Face& face : mesh.faces)
        coordinates.faces.push_back(face.vertices);
    return mesh;
}

TransformController* Place(Scene& scene, Node* node, const Point3& position, const Quat& rotation,
                           const Point3& scale)
{
    auto transform = scene.Make<TransformController>();
    transform->position = position;
    transform->rotation = rotation;
    transform->scale.factors = scale;
    node->transform = transform;
    // Handed back so that the caller can go on to change the controller.
    return transform;
}

void LookAtTarget(Scene& scene, Node* node, const Point3& position)
{
    auto transform = scene.Make<FunctionController>();
    // Runs at each request and not now, so the target may be set later, but it must be there by
    // the first request. The node is held as a plain pointer.
    transform->transform = [node, position](TimeValue t, const Matrix3& parent) {
        Point3 eye = position * parent;
        // Points from the target to the eye, because the node looks along its -z axis.
        Point3 back = (eye - node->target->NodeMatrix(t).rows[3]).Normalized();
        // At a right angle to the world's z axis, which keeps the view level. Looking straight
        // down, back is (0, 0, 1) and the product is zero; the fallback (1, 0, 0) then gives (0,
        // 1, 0) as the second axis.
        Point3 right = CrossProduct({0, 0, 1}, back).Normalized();
        if (right == Point3{})
            right = {1, 0, 0}; // straight up or down
        return Matrix3{{right, CrossProduct(back, right), back, eye}};
    };
    // A moving target turns the node even while its position stays the same, so the validity comes
    // from the target.
    transform->validity = [node](TimeValue t) { return node->target->MatrixValidityAt(t); };
    node->transform = transform;
}

SampleImages::SampleImages(Scene& scene, std::string folder) : scene(scene), folder(std::move(folder))
{
    std::error_code ignored;
    // A folder that can't be made shows up later, when SaveBitmap can't open its file and leaves
    // without writing one.
    std::filesystem::create_directories(this->folder, ignored);
}

/// A BMP file of 24 bits a pixel. Its rows run from the bottom up and end on whole words.
static void SaveBitmap(const Bitmap& bitmap, const std::string& fileName)
{
    // Another host may be reading the file of the same sample scene.
    const std::string part = SystemMakePartFile(fileName.c_str());
    std::FILE* file = SystemOpenFile(part.c_str(), "wb");
    if (!file)
        return;
    // Writes the lowest byte first, as BMP wants it: 0x0102 in two bytes becomes 02 01.
    auto write = [file](std::uint32_t number, int bytes) {
        for (int i = 0; i < bytes; i++)
            std::fputc(static_cast<int>(number >> 8 * i & 0xFF), file);
    };
    constexpr std::uint32_t headerBytes = 14 + 40;
    auto width = static_cast<std::uint32_t>(bitmap.Width());
    auto height = static_cast<std::uint32_t>(bitmap.Height());
    // Rounds up to a multiple of four: a width of 10 needs 30 bytes and takes 32, and the two
    // extra zeros are written after the row's pixels.
    std::uint32_t rowBytes = (width * 3 + 3) / 4 * 4;
    std::fputs("BM", file);
    write(headerBytes + rowBytes * height, 4);
    write(0, 4);
    write(headerBytes, 4);
    write(40, 4);
    write(width, 4);
    write(height, 4);
    write(1, 2);
    write(24, 2);
    write(0, 4); // not compressed
    write(rowBytes * height, 4);
    for (int i = 0; i < 4; i++)
        write(0, 4); // no sizes in metres, no palette
    for (int y = bitmap.Height() - 1; y >= 0; y--) {
        // The three low bytes of a pixel go out as blue, green and red, the order of the format;
        // the alpha byte is left out.
        for (int x = 0; x < bitmap.Width(); x++)
            write(bitmap.Pixel(x, y), 3);
        write(0, static_cast<int>(rowBytes - width * 3));
    }
    std::fclose(file);
    // The file is closed first so that its last bytes are written, and takes its final name only
    // when it is complete.
    SystemReplaceFile(part.c_str(), fileName.c_str());
}

BitmapTexture* SampleImages::Paint(const std::string& name, int width, int height, const Painter& painter)
{
    // Expects 0 to 1: 0.5 becomes 128 and 1 becomes 255. A larger part would spill into the
    // neighbouring colour's bits.
    auto byte = [](float part) { return static_cast<std::uint32_t>(std::lround(part * 255)); };
    auto bitmap = std::make_unique<Bitmap>(width, height);
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
            // Samples the middle of the pixel: at a width of 64, u runs from about 0.008 to 0.992
            // and doesn't reach 0 or 1.
            Color color = painter((static_cast<float>(x) + 0.5f) / static_cast<float>(width),
                                  (static_cast<float>(y) + 0.5f) / static_cast<float>(height));
            bitmap->SetPixel(x, y, 0xFF000000 | byte(color.r) << 16 | byte(color.g) << 8 | byte(color.b));
        }
    SaveBitmap(*bitmap, PathOf(name));

    auto texture = scene.Make<BitmapTexture>();
    texture->name = name;
    texture->file.name = PathOf(name);
    // Comes after saving, because the bitmap is moved into the texture here.
    texture->bitmap = std::move(bitmap);
    return texture;
}
