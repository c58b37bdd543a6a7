#pragma once

#include "platform/host/HostScene.h"

#include <functional>
#include <string>

// What the sample scenes and the tests' scenes are put together from.

/// Ticks of a frame at 30 frames a second.
constexpr TimeValue Frame(int number)
{
    return number * 160;
}

/// Radians.
constexpr float Degrees(float degrees)
{
    return degrees * 0.017453292f;
}

/// A box of 8 vertices and 12 faces. Each of its sides, in the order bottom, top, front, back, left, right,
/// is flat, has two faces, a material id of its own from 0 to 5 and the whole of channel 1.
HOST_API Mesh MakeBox(const Point3& low, const Point3& high);

/// A flat, smooth sheet of squares around the origin, with channel 1 over the whole of it.
HOST_API Mesh MakeSheet(int columns, int rows, float width, float depth);

/// Stands the node in its parent's space.
HOST_API TransformController* Place(Scene& scene, Node* node, const Point3& position,
                                    const Quat& rotation = {}, const Point3& scale = {1, 1, 1});

/// Stands the node in its parent's space and turns its -z axis to its target.
HOST_API void LookAtTarget(Scene& scene, Node* node, const Point3& position);

/// Writes images for a scene's materials.
class HOST_API SampleImages
{
public:
    using Painter = std::function<Color(float u, float v)>;

    SampleImages(Scene& scene, std::string folder);

    /// Paints an image file and the map that shows it. U runs to the right and v down, both from 0 to 1.
    BitmapTexture* Paint(const std::string& name, int width, int height, const Painter& painter);
    std::string PathOf(const std::string& name) const { return folder + "/" + name; }

private:
    Scene& scene;
    std::string folder;
};

// The scenes.
std::unique_ptr<Scene> MakeBasicScene();
std::unique_ptr<Scene> MakeWholeScene(const std::string& mapFolder);
std::unique_ptr<Scene> MakeLargeScene(const std::string& mapFolder);
