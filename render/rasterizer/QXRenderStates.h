#pragma once

#include <cstdint>

// The numbers that rasterizers and saved materials share. They are plain integers, since states take values
// of many kinds; floats go in as their bits.

struct QXRenderStateId
{
    enum : std::uint32_t
    {
        Antialias = 2,
        TexturePerspective = 4,
        DepthTest = 7,
        FillMode = 8,  ///< QXFillMode
        ShadeMode = 9, ///< QXShadeMode
        DepthWrite = 14,
        AlphaTest = 15,
        SourceBlend = 19,   ///< QXBlendFactor
        DestBlend = 20,     ///< QXBlendFactor
        CullMode = 22,      ///< QXCullMode
        DepthFunction = 23, ///< QXCompareFunction
        AlphaReference = 24,
        AlphaFunction = 25, ///< QXCompareFunction
        Dithering = 26,
        AlphaBlend = 27,
        Fog = 28,
        Specular = 29,
        FogColor = 34,
        PixelFogMode = 35, ///< QXFogMode
        FogStart = 36,     ///< float
        FogEnd = 37,       ///< float
        FogDensity = 38,   ///< float
        EdgeAntialias = 40,
        DepthBias = 47,
        RangeFog = 48,
        Stencil = 52,
        StencilFail = 53,      ///< QXStencilOperation
        StencilDepthFail = 54, ///< QXStencilOperation
        StencilPass = 55,      ///< QXStencilOperation
        StencilFunction = 56,  ///< QXCompareFunction
        StencilReference = 57,
        StencilMask = 58,
        StencilWriteMask = 59,
        TextureFactor = 60, ///< A8R8G8B8
        TextureWrap0 = 128,
        Clipping = 136,
        Lighting = 137,
        Ambient = 139,       ///< A8R8G8B8
        VertexFogMode = 140, ///< QXFogMode
        ColorVertex = 141,
        LocalViewer = 142,
        NormalizeNormals = 143,
        DiffuseSource = 145,
        SpecularSource = 146,
        AmbientSource = 147,
        EmissiveSource = 148,
        VertexBlend = 151,
        ClipPlanes = 152,   ///< one bit for each plane
        PointSize = 154,    ///< float
        PointSizeMin = 155, ///< float
        PointSprites = 156,
        PointScaling = 157,
        PointScaleA = 158,  ///< float
        PointScaleB = 159,  ///< float
        PointScaleC = 160,  ///< float
        PointSizeMax = 166, ///< float
        IndexedVertexBlend = 167,
        ColorWriteMask = 168,
        TwoSidedLighting = 175,
        MaterialLock = 252,  ///< while not 0 no material is taken
        TextureTarget = 253, ///< whether a texture is drawn into
        InverseWinding = 254,
    };
};

/// How a stage combines with the one before is said by ColorOperation with the five states behind it, by
/// TextureBlend or by StageBlend: what was written last holds.
struct QXTextureStageState
{
    enum : std::uint32_t
    {
        ColorOperation = 1,
        ColorArgument1 = 2,
        ColorArgument2 = 3,
        AlphaOperation = 4,
        AlphaArgument1 = 5,
        AlphaArgument2 = 6,
        BumpMatrix00 = 7, ///< floats, up to BumpMatrix11
        BumpMatrix01 = 8,
        BumpMatrix10 = 9,
        BumpMatrix11 = 10,
        CoordinateIndex = 11, ///< the set to use, or QXCoordinateSource + stage
        AddressMode = 12,     ///< QXAddressMode for both directions, also AddressU to AddressW
        AddressU = 13,
        AddressV = 14,
        BorderColor = 15,         ///< A8R8G8B8
        MagFilter = 16,           ///< QXFilterMode
        MinFilter = 17,           ///< QXFilterMode
        BumpLuminanceScale = 22,  ///< float
        BumpLuminanceOffset = 23, ///< float
        TransformFlags = 24,
        AddressW = 25,
        TextureBlend = 39, ///< QXTextureBlendMode
        /// Source factor << 4 | destination factor. 0 ends the stages before this one; at stage 0 nothing is
        /// textured then.
        StageBlend = 40,
    };
};

/// Where a stage takes its texture coordinates from when not from the vertices; all in the camera's frame.
struct QXCoordinateSource
{
    enum : std::uint32_t
    {
        Normals = 0x10000,
        Positions = 0x20000,
        Reflection = 0x30000,
    };
};

struct QXTextureCombineOp
{
    enum : std::uint32_t
    {
        Disable = 1,
        SelectArgument1 = 2,
        Modulate = 4,
        BlendDiffuseAlpha = 12,
        BumpEnvironment = 22,
        DotProduct3 = 24,
    };
};

struct QXTextureArgument
{
    enum : std::uint32_t
    {
        Diffuse = 0,
        Current = 1,
        Texture = 2,
        Factor = 3,
    };
};

struct QXTextureBlendMode
{
    enum : std::uint32_t
    {
        Decal = 1,
        Modulate = 2,
        DecalAlpha = 3,
        ModulateAlpha = 4,
        DecalMask = 5,
        ModulateMask = 6,
        Copy = 7,
        Add = 8,
    };
};

struct QXFillMode
{
    enum : std::uint32_t
    {
        Point = 1,
        Wireframe = 2,
        Solid = 3,
        OnlyDepth = 4,
    };
};

struct QXShadeMode
{
    enum : std::uint32_t
    {
        Flat = 1,
        Gouraud = 2,
    };
};

struct QXBlendFactor
{
    enum : std::uint32_t
    {
        Zero = 1,
        One = 2,
        SourceColor = 3,
        InverseSourceColor = 4,
        SourceAlpha = 5,
        InverseSourceAlpha = 6,
        DestAlpha = 7,
        InverseDestAlpha = 8,
        DestColor = 9,
        InverseDestColor = 10,
        SourceAlphaSaturation = 11,
        BothSourceAlpha = 12,
        BothInverseSourceAlpha = 13,
    };
};

/// Which triangles are left out, by the way their corners turn on the screen.
struct QXCullMode
{
    enum : std::uint32_t
    {
        None = 1,
        Clockwise = 2,
        CounterClockwise = 3,
    };
};

struct QXCompareFunction
{
    enum : std::uint32_t
    {
        Never = 1,
        Less = 2,
        Equal = 3,
        LessEqual = 4,
        Greater = 5,
        NotEqual = 6,
        GreaterEqual = 7,
        Always = 8,
    };
};

struct QXStencilOperation
{
    enum : std::uint32_t
    {
        Keep = 1,
        Zero = 2,
        Replace = 3,
        IncrementSaturated = 4,
        DecrementSaturated = 5,
        Invert = 6,
        Increment = 7,
        Decrement = 8,
    };
};

struct QXFilterMode
{
    enum : std::uint32_t
    {
        Nearest = 1,
        Linear = 2,
        MipNearest = 3,
        MipLinear = 4,
        LinearMipNearest = 5,
        LinearMipLinear = 6,
        Anisotropic = 7,
    };
};

struct QXAddressMode
{
    enum : std::uint32_t
    {
        Wrap = 1,
        Mirror = 2,
        Clamp = 3,
        Border = 4,
    };
};
