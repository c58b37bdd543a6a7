/*
 * Keeps a second texture of the same size and formats beside chosen textures, so that the contents
 * of a pair can be exchanged and later exchanged back. Pairs are stored as object ids and looked
 * up through the context at each use, so a pair with an object that can't be found is skipped.
 * Companions are created here and destroyed when their texture is detached or the list is cleared.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "geometry/material/QXTexture.h"
#include "render/RQXRenderContext.h"

#include <algorithm>

namespace {

QXTexture* FindTexture(const QXEngineContext& context, QXObjectId id)
{
    return QXCastObject<QXTexture>(context.GetObject(id), QXClassIds::Texture);
}

/// Gives the target the size and formats of the source.
void MatchTextureFormat(const QXTexture& source, QXTexture& target)
{
    // A target that already agrees in these five respects is left alone, so repeated calls
    // recreate nothing.
    if (target.ImageWidth() == source.ImageWidth() && target.ImageHeight() == source.ImageHeight() &&
        target.GetVideoPixelFormat() == source.GetVideoPixelFormat() &&
        target.GetMipmapMode() == source.GetMipmapMode() && target.StorageMode() == source.StorageMode())
        return;
    target.ReleaseVideoMemory();
    target.Create(source.ImageWidth(), source.ImageHeight(), 32, 0);
    target.SetStoredPixelFormat(source.StoredPixelFormat());
    target.SetMipmapped(source.GetMipmapMode() != 0);
    target.SetStorageMode(source.StorageMode());
}

} // namespace

bool RQXRenderContext::AddCompanionTexture(QXTexture& texture)
{
    if (GetCompanionTexture(texture) != nullptr)
        return true;
    auto* const companion = static_cast<QXTexture*>(GetContext()->CreateObject(QXClassIds::Texture));
    if (companion == nullptr)
        return false;
    MatchTextureFormat(texture, *companion);
    companions.PushBack({texture.GetId(), companion->GetId()});
    return true;
}

QXTexture* RQXRenderContext::GetCompanionTexture(const QXTexture& texture) const
{
    for (const Companion& pair : companions) {
        if (pair.texture == texture.GetId())
            return FindTexture(*GetContext(), pair.companion);
    }
    return nullptr;
}

void RQXRenderContext::DetachCompanionTexture(QXTexture* texture)
{
    const QXObjectId id = texture->GetId();
    // The redirection names its texture by id, so it has to end before that texture goes.
    if (redirection.texture == id)
        EndRedirection();
    // The texture may be either end of a pair.
    const Companion* const found = std::ranges::find_if(
        companions, [id](const Companion& pair) { return pair.texture == id || pair.companion == id; });
    if (found == companions.end())
        return;
    // Copied first, because removing the entry invalidates the pointer into the array.
    const Companion pair = *found;
    companions.RemoveAt(found);
    // If the companion itself is being detached, it isn't destroyed a second time from here.
    if (pair.texture == id)
        DestroyOwnObject(pair.companion);
}

void RQXRenderContext::ClearCompanionTextures()
{
    JxArray<Companion> dropped;
    // The member list is empty before the first companion is destroyed, so a detach reached from
    // there finds no pair and can't disturb this loop.
    dropped.Swap(companions);
    for (const Companion& pair : dropped)
        DestroyOwnObject(pair.companion);
}

/// Shows the content that is meant for the other eye. The second call takes it back.
void RQXRenderContext::SwapCompanionTextures()
{
    for (const Companion& pair : companions) {
        QXTexture* const texture = FindTexture(*GetContext(), pair.texture);
        QXTexture* const companion = FindTexture(*GetContext(), pair.companion);
        if (texture != nullptr && companion != nullptr)
            texture->SwapContent(*companion);
    }
}

void RQXRenderContext::SyncCompanionTextures()
{
    for (const Companion& pair : companions) {
        QXTexture* const texture = FindTexture(*GetContext(), pair.texture);
        QXTexture* const companion = FindTexture(*GetContext(), pair.companion);
        if (texture != nullptr && companion != nullptr)
            MatchTextureFormat(*texture, *companion);
    }
}
