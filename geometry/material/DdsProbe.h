#pragma once

class JxStream;

/// What the header of a DDS file says about its textures.
struct QXDdsKind
{
    bool isCubeMap = false;
    bool isVolume = false;
    bool isFloat = false;

    /// Whether only a rasterizer can make use of the file.
    bool NeedsRasterizer() const { return isCubeMap || isVolume || isFloat; }
};

/// All false for any other file.
QXDdsKind QXProbeDdsFile(JxStream& file);
