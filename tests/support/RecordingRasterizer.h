#pragma once

#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <map>
#include <set>
#include <string>
#include <vector>

class QXRasterizer;

struct RecordedVertex
{
    JxVec4 position; ///< w is 1 when the vertices have none
    JxVec3 normal;
    std::uint32_t diffuse = 0;
    std::uint32_t specular = 0;
    JxVec2 coordinates[2]; ///< of texture sets 0 and 1
};

struct RecordedDraw
{
    std::uint32_t State(std::uint32_t state) const { return states.RenderState(state)->GetValue(); }

    QXPrimitiveType type;
    std::uint32_t flags; ///< QXDrawFlags
    std::vector<RecordedVertex> vertices;
    std::vector<std::uint16_t> indexes; ///< empty when the vertices are drawn in their order
    JxMat4 world;
    JxMat4 view;
    JxMat4 projection;
    QXLightingMaterial material;
    std::array<int, QXStateCache::StageCount> textures;         ///< bound to each stage, 0 for none
    std::array<std::size_t, QXStateCache::StageCount> pictures; ///< hashes of what these show
    std::map<int, JxMat4> textureMatrices;                      ///< of each stage
    QXStateCache states;
};

struct RecordedImage
{
    JxImageDesc desc; ///< its pixels stand in `pixels`
    std::vector<std::uint8_t> pixels;
};

/// What the recording rasterizer pretends to be, and what it was told. There is one for the process, since a
/// rasterizer is started without arguments of its own; reset it before each test.
struct RasterizerRecorder
{
    static RasterizerRecorder& Instance();
    static void Reset() { Instance() = {}; }

    /// How often an operation was called.
    int Count(const std::string& operation) const;

    // Taken over when the rasterizer starts
    QXRenderDriverInfo driver = DefaultDriver();
    bool stereo = false;
    // Read at each call
    std::set<std::string> refused; ///< names of operations that fail, "Start" included
    bool acceptsStageBlend = true;

    std::vector<std::string>
        calls; ///< names of operations in their order, states only when they reach the rasterizer
    std::vector<RecordedDraw> draws;
    std::map<int, RecordedImage> images;   ///< last image loaded into each texture
    std::map<int, JxMat4> textureMatrices; ///< of each stage

    /// Eight texture stages, textures from 1 to 256 pixels, no further abilities.
    static QXRenderDriverInfo DefaultDriver();
};

/// A rasterizer that draws into the recorder. It has the signatures of those that plug-ins describe.
QXRasterizer* StartRecordingRasterizer(void* window, JxLock* lock);
void CloseRecordingRasterizer(QXRasterizer* rasterizer);
