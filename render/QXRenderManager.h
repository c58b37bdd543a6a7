#pragma once

#include "Sources/QXRenderContextOwner.h"

class QXTexture;
struct QXMaterialEffectInfo;

/// The manager of the render engine, as the objects know it that it draws. A context may be without one: then
/// nothing is drawn, and objects have no rasterizer indexes. Every manager of QXRenderManagerGuid derives
/// from this class.
class QXRenderManager : public QXRenderContextOwner
{
public:
    using QXRenderContextOwner::QXRenderContextOwner;

    /// An index for objects of a QXRasterizerObjectKind, the same in all render contexts; 0 when there is no
    /// rasterizer.
    virtual int AllocateObjectIndex(std::uint32_t kind) = 0;
    virtual void FreeObjectIndex(int index, std::uint32_t kind) = 0;

    /// All render contexts forget the texture as a companion of others.
    virtual void DetachCompanionTexture(QXTexture* texture) = 0;

    virtual int EffectCount() const = 0;
    /// Null for a number that no effect has.
    virtual const QXMaterialEffectInfo* EffectInfo(int effect) const = 0;
    /// Answers the effect's number.
    virtual int AddEffect(const QXMaterialEffectInfo& info) = 0;
};

/// Null for a null context and while there is no render engine.
QXRenderManager* QXGetRenderManager(const QXEngineContext* context);

/// A setting of the render engine by its name; the given value while there is no render engine.
int QXGetRenderSetting(QXEngineContext* context, const char* name, int valueWithoutEngine);
