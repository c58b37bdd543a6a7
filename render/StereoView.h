#pragma once

#include "Sources/QXTypes.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/math/JxMat4.h"
#include "mathlib/math/JxRect.h"

#include <array>

class QXMaterial;
class QXShader;
class QXTexture;
class RQXRenderContext;

enum class QXStereoMode : std::int32_t
{
    None = 0,
    LeftEye = 1,
    RightEye = 2,
    Anaglyph = 4,    ///< for glasses with coloured filters
    Interleaved = 5, ///< the pixels belong to the eyes in turn, like the fields of a chessboard
};

enum class QXEye : std::int32_t
{
    Left = 0,
    Right = 1,
    Both = 2, ///< outside stereo
};

/// What each eye sees through its filter: for each eye the red, green and blue row. The colour shown is the
/// sum over both eyes of the products of their colour with the rows.
using QXEyeColorRows = std::array<std::array<JxVec3, 3>, 2>;

/// Rows for certain filters, by number.
struct QXAnaglyphMode
{
    enum : int
    {
        Grey = 0,
        Color = 1,
        HalfColor = 2, ///< grey for the left eye
        Optimized = 3, ///< spares the left eye its red
        Custom = 4,    ///< the rows stay
    };
};

/// Draws the frames of a render context for two eyes, which stand apart along the x axis of the viewpoint.
/// Belongs to the render context.
class StereoView
{
public:
    explicit StereoView(RQXRenderContext& owner);

    QXStereoMode mode = QXStereoMode::None;
    QXEye eye = QXEye::Both;      ///< being drawn
    float separation = 0.0f;      ///< between the eyes
    float focalDistance = 100.0f; ///< at which both see the same

    /// Red, green and blue that the filters let through; used by the next SetAnaglyphMode.
    std::array<JxVec3, 2> filterColors{{{1.0f, 0.0f, 0.0f}, {0.0f, 1.0f, 1.0f}}};
    QXEyeColorRows colorRows;
    void SetAnaglyphMode(int anaglyphMode);

    /// The mode as far as it can be had now.
    QXStereoMode GetFrameMode() const;
    /// Clears and paints for both eyes, or for one.
    QXResult DrawFrame(QXStereoMode frameMode, std::uint32_t options);

    /// After each frame: ends textures that it didn't need.
    void ReleaseUnusedTextures();
    void Reset();

    // A companion of a texture holds what the right eye sees where that differs.

    /// Makes one, unless the texture has one.
    bool AddCompanion(const QXTexture& texture);
    /// Null when there is none.
    QXTexture* GetCompanion(const QXTexture& texture) const;
    /// The texture, or companion, is going to be deleted.
    void DetachCompanion(const QXTexture& texture);
    void ClearCompanions();

private:
    struct Companion
    {
        QXObjectId texture = 0;
        QXObjectId companion = 0;
    };
    /// Pictures of the eyes, as large as the view.
    struct EyeTextures
    {
        std::array<QXObjectId, 2> textures{};
        int width = 0;
        int height = 0;
        bool isUsed = false;
    };
    struct RowTexture
    {
        QXObjectId texture = 0;
        JxVec3 row;
    };

    class EyeFrame;
    class Composition;

    /// Whether each eye has a back buffer of its own.
    bool HasTwoBuffers() const;
    QXResult DrawEye(QXEye drawn, std::uint32_t options);
    void DrawEyeIntoTexture(QXEye drawn, QXTexture& texture, std::uint32_t options);
    /// Gives the companions the present sizes and formats of their textures.
    void MatchCompanions();
    void SwapCompanions();
    QXTexture* FindTexture(QXObjectId id) const;
    /// For objects that this one has made, and that somebody may have destroyed.
    void DestroyObject(QXObjectId id) const;
    QXTexture* MakeTexture(const char* name, int width, int height, bool keepsPixels) const;
    std::array<QXTexture*, 2> GetEyeTextures(int count);

    void DrawAnaglyph(std::uint32_t options);
    void ComposeWithStages(const std::array<QXTexture*, 2>& pictures);
    bool ComposeWithShader(const std::array<QXTexture*, 2>& pictures);
    QXMaterial* PrepareShader();
    QXTexture* NeedRowTexture(int eyeIndex, int channel);
    void DrawInterleaved(std::uint32_t options);
    QXTexture* NeedDitherTexture();
    void DrawQuad(const JxRect& first, const JxRect& second, std::uint32_t color);

    RQXRenderContext& owner;

    JxArray<Companion> companions;
    JxArray<EyeTextures> eyeTextures;
    JxRect pictureCoordinates; ///< of the part of an eye's texture that was drawn
    std::array<std::array<RowTexture, 3>, 2> rowTextures;
    QXObjectId ditherTexture = 0;
    QXShader* shader = nullptr;
    QXObjectId shaderMaterial = 0;
    std::uint32_t shaderStamp = 0; ///< change counter of the shader manager at the last compilation
    bool isShaderCompiled = false;
};
