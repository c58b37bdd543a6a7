#pragma once

#include "Sources/objects/QXMediaObject.h"
#include "geometry/material/QXTexture.h"
#include "render/RasterizerIndex.h"

#include <optional>
#include <vector>

class QXRasterizerDriver;

/// The texture of the render engine.
class RQXTexture : public QXTexture, public QXMediaObject
{
public:
    explicit RQXTexture(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t saveFlags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void BeforeDestroy() override;
    int MemorySize() const override;
    QXResult CopyFrom(const QXObject& from, QXDependencyContext& walk) override;

    const QXDataReader* GetMediaReader() const override;
    QXBitmapSaveMode GetPictureSaveOption() const override { return SaveMode(); }
    QXGuid GetPictureReaderGuid() const override;
    std::vector<JxString> GetPictureFiles() const override { return ListFileNames(); }

    bool Create(int width, int height, int bitsPerPixel, int slot) override;
    bool LoadImage(const char* fileName, int slot) override;
    bool LoadMovie(const char* fileName) override;

    QXTextureBinding ApplyToStage(QXRenderContext* renderContext, bool clamp, int stage) override;
    bool RefreshVideoMemory(bool clamp) override;
    bool UploadToVideoMemory(QXRenderContext* renderContext, bool clamp) override;
    bool ReleaseVideoMemory() override;
    bool IsInVideoMemory() const override;
    bool CopyFromRenderTarget(QXRenderContext* renderContext, const JxRect* source, const JxRect* destination,
                              int face) override;

    bool SetMipmapped(bool mipmapped) override;
    int GetMipmapMode() const override { return mipmapMode; }
    bool GetVideoFormat(JxImageDesc& image) const override;
    JxPixelFormat GetVideoPixelFormat() const override;
    void GetSystemImageDesc(JxImageDesc& image) const override { DescribeSlotImage(image); }

    bool SetUserMipLevels(bool on) override;
    bool GetUserMipLevel(int level, JxImageDesc& image) const override;

    int GetRasterizerIndex() const override { return rasterizerIndex; }
    bool LockVideoMemory(JxImageDesc& image, int level, std::uint32_t lockFlags) override;
    bool UnlockVideoMemory(int level) override;
    bool ReadBackVideoMemory() override;
    const QXTextureDesc* GetRasterizerDesc() const override;
    bool EnsureInVideoMemory(QXRenderContext* renderContext, bool clamp) override;

    void SwapContent(QXTexture& other) override;
    bool ReadVideoMemoryOf(QXTexture& other, int slot) override;

    /// For the render manager, when a rasterizer context is about to end.
    void ForgetRasterizerContext(const QXRasterizerContext* ending);
    /// For the render context that draws into the texture. The rasterizer may draw into one level alone; a
    /// texture that still wanted others would be made anew, without what was drawn.
    void AcceptMipmapsOfTarget();

private:
    static constexpr int Mipmapped = -1;
    static constexpr int CubeFaceCount = 6;

    bool LoadDirectly(const char* fileName, bool isCubeMap, bool isVolume);
    void WarnOfMovie() const;

    void LoadMainSection(QXChunk& chunk);
    void LoadUserMipLevels(QXChunk& chunk);
    void LoadOldSections(QXChunk& chunk);
    void LoadSaveFormat(QXChunk& chunk);

    bool EnsureIn(QXRasterizerContext& target, bool clamp);
    bool NeedsNewVideoCopy(QXRasterizerContext& target, bool clamp);
    bool IsLeftToRasterizer() const;
    bool LoadIntoVideoMemory(QXRasterizerContext& target);
    bool UploadTo(QXRasterizerContext& target, bool clamp);
    bool LoadMissingPictures(QXTextureDesc& wanted);
    bool UploadCurrentSlot(QXTextureDesc& desc, bool clamp);
    template <class Load>
    bool UploadAllSlots(Load load);
    bool ReadVideoMemory(QXTexture& source, int slot);
    const std::vector<QXPicture>* FindUserMipLevels() const;
    bool IsCubeMap() const;
    QXTextureDesc* GetVideoDesc() const;
    void ReleaseOldVideoMemory();

    QXRasterizerContext* rasterizerContext = nullptr; ///< the one that it was last drawn in; borrowed
    int mipmapMode = Mipmapped;
    RasterizerIndex rasterizerIndex;
    std::optional<std::vector<QXPicture>> userMipLevels;
};

/// The driver's texture format with alpha whose depth is nearest to the image's, in place of the image's own.
/// False when the driver has none.
bool QXPickClosestAlphaFormat(const QXRasterizerDriver& driver, JxImageDesc& image);
