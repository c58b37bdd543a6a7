/*
 * Keeps pairs of textures, the second of which holds what the right eye sees, and exchanges their
 * contents around the drawing of that eye. Pairs are stored as object ids and looked up at each
 * use, so a pair with a missing texture is passed over in the exchange. The companions are objects
 * of the engine context, created and destroyed from here.
 */
#include "Sources/QXEngineContext.h"
#include "geometry/material/QXTexture.h"
#include "render/RQXRenderContext.h"
#include "render/StereoView.h"

#include <algorithm>

namespace {

/// Gives the target the size and formats of the source.
void MatchTextureFormat(const QXTexture& source, QXTexture& target)
{
    // MatchCompanions comes here before each drawing of a right eye, so equal formats have to end
    // it: the rest would create the companion's image anew every time.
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

bool StereoView::AddCompanion(const QXTexture& texture)
{
    if (GetCompanion(texture) != nullptr)
        return true;
    auto* const companion = static_cast<QXTexture*>(owner.GetContext()->CreateObject(QXClassIds::Texture));
    if (companion == nullptr)
        return false;
    MatchTextureFormat(texture, *companion);
    companions.PushBack({texture.GetId(), companion->GetId()});
    return true;
}

QXTexture* StereoView::GetCompanion(const QXTexture& texture) const
{
    for (const Companion& pair : companions) {
        if (pair.texture == texture.GetId())
            return FindTexture(pair.companion);
    }
    return nullptr;
}

void StereoView::DetachCompanion(const QXTexture& texture)
{
    const QXObjectId id = texture.GetId();
    const Companion* const found = std::ranges::find_if(
        companions, [id](const Companion& pair) { return pair.texture == id || pair.companion == id; });
    if (found == companions.end())
        return;
    const Companion pair = *found;
    // Removed before the companion is destroyed, since its deletion may lead back here and must
    // then find no pair. The copy outlives the element of the array.
    companions.RemoveAt(found);
    if (pair.texture == id)
        DestroyObject(pair.companion);
}

void StereoView::ClearCompanions()
{
    JxArray<Companion> dropped;
    // Emptied first, so that a DetachCompanion during the destroying can't change the list being
    // walked.
    dropped.Swap(companions);
    for (const Companion& pair : dropped)
        DestroyObject(pair.companion);
}

/// Shows the content that is meant for the other eye. The second call takes it back.
void StereoView::SwapCompanions()
{
    // Undoes itself only if the list is the same at both calls.
    for (const Companion& pair : companions) {
        QXTexture* const texture = FindTexture(pair.texture);
        QXTexture* const companion = FindTexture(pair.companion);
        if (texture != nullptr && companion != nullptr)
            texture->SwapContent(*companion);
    }
}

void StereoView::MatchCompanions()
{
    for (const Companion& pair : companions) {
        QXTexture* const texture = FindTexture(pair.texture);
        QXTexture* const companion = FindTexture(pair.companion);
        if (texture != nullptr && companion != nullptr)
            MatchTextureFormat(*texture, *companion);
    }
}
