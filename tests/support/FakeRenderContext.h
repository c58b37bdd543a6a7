/*
 * Gives drawing code a render context whose answers a test sets through public fields and whose
 * reports it reads back from others. Draw calls go straight to a rasterizer context made from the
 * manager's driver 0, while the calls for frames, windows and attached objects do nothing. The
 * manager has to outlive this object, because the destructor needs it to detach and drop that
 * rasterizer context.
 */
#pragma once

#include "Sources/objects/QXRenderContext.h"
#include "behavior/scenes/QXScene.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXShaderData.h"
#include "render/QXResolvedMaterial.h"
#include "render/RQXRenderManager.h"
#include "render/rasterizer/QXRasterizerContext.h"

#include <string>
#include <vector>

/// A render context that draws what draws itself, and nothing by itself.
class FakeRenderContext : public QXRenderContext
{
public:
    // The manager must already have a driver 0.
    explicit FakeRenderContext(RQXRenderManager& manager, QXEngineContext* context = nullptr)
        : QXRenderContext(context), manager(manager), rasterizerContext(manager.GetDriver(0)->MakeContext())
    {}
    ~FakeRenderContext() override
    {
        // Detaching comes first, while the pointer is still good; after DropContext it must not be
        // used.
        manager.DetachRasterizerContext(rasterizerContext);
        manager.GetDriver(0)->DropContext(rasterizerContext);
    }

    QXRasterizerContext* RasterizerContext() const override { return rasterizerContext; }
    bool IsTexturingOn() const override { return texturing; }
    std::uint32_t GetContextBit() const override { return contextBit; }
    std::uint32_t GetRenderOptions() const override { return 0; }
    void SetRenderOptions(std::uint32_t) override {}

    void GetViewRectangle(JxRect& out) const override { out = viewRectangle; }
    void GetWindowRectangle(JxRect& out, bool) const override { out = windowRectangle; }
    QXFogMode GetFogMode() const override { return fogMode; }
    // Fills out in either case and returns whether the material was exchanged. An override that
    // equals the given material therefore returns false, and so does Material mode without an
    // override material.
    bool ResolveMaterialOverride(QXMaterial* material, QXResolvedMaterial& out) const override
    {
        QXMaterial* const given = material;
        if (overrideMode == QXMaterialOverrideMode::Material && overrideMaterial != nullptr)
            material = overrideMaterial;
        // Without a material there is no shader either, and the technique becomes NoTechnique.
        QXShaderData* const shader = material != nullptr ? material->GetShaderData(true) : nullptr;
        out = {material, material, shader, shader != nullptr ? shader->technique : QXShaderData::NoTechnique};
        return material != given;
    }
    bool DrawPrimitives(QXPrimitiveType type, const std::uint16_t* indexes, int indexCount,
                        const QXDrawVertexData& data) override
    {
        return rasterizerContext->DrawPrimitive(type, indexes, indexCount, data);
    }

    QXResult Create(SystemWindow*, int, const JxIntRect*, bool, int, int, int, int) override { return 0; }
    SystemWindow* WindowHandle() const override { return nullptr; }
    bool SwitchDriver(int) override { return true; }
    QXResult RenderFrame(std::uint32_t) override { return 0; }
    int CopyToMemory(const JxRect*, int, JxImageDesc&) override { return 0; }
    void AttachObject(RQXRenderObject*) override {}
    void DetachObject(RQXRenderObject*) override {}
    void Reset() override {}
    void PrepareClearAll() override {}
    void BeginFrame(bool) override {}
    void EndFrame() override {}
    void InvalidateProjection() override {}
    bool Follows2dPlacement() const override { return false; }
    void ClearCompanionTextures() override {}
    void DetachCompanionTexture(QXTexture*) override {}
    void Add2dTime(float) override {}
    void Add3dTime(float) override {}
    void AddSkinTime(float) override {}
    void CountDrawnMesh() override { ++drawnMeshes; }

    QXMaterialOverrideMode GetMaterialOverrideMode() const override { return overrideMode; }
    QXMaterial* GetOverrideMaterial() const override { return overrideMaterial; }
    bool DrawsWireframeLayer() const override { return wireframeLayer; }
    RenderBatcher* GetActiveBatcher() override { return batcher; }
    RQX3dEntity* Viewpoint() const override { return viewpoint; }
    RQX3dEntity* GetCurrentEntity() const override { return currentEntity; }
    void SetCurrentEntity(RQX3dEntity* entity) override { currentEntity = entity; }
    void AddExtents(const JxRect& screen, RQX3dEntity* entity) override
    {
        // Reports are kept in the order of the calls, repeated ones too, and nothing here clears
        // them between frames.
        extents.push_back({screen, entity});
    }
    void RecordDrawnObject(RQX3dEntity* entity) override { drawnObjects.push_back(entity); }
    bool ListsDraws() const override { return listsDraws; }
    // The line is copied into a string, so the caller may reuse its buffer at once.
    void ListDraw(const char* line) override { draws.emplace_back(line); }

    RQXRenderManager& manager;
    // Made in the constructor and dropped in the destructor, so it must not be used after this
    // object is gone.
    QXRasterizerContext* const rasterizerContext;
    JxRect viewRectangle;
    JxRect windowRectangle;
    QXFogMode fogMode = QXFogMode::None;
    bool texturing = true;
    std::uint32_t contextBit = 1;
    QXMaterialOverrideMode overrideMode = QXMaterialOverrideMode::None;
    // ResolveMaterialOverride heeds it only while overrideMode is Material, but
    // GetOverrideMaterial returns it in every mode.
    QXMaterial* overrideMaterial = nullptr;
    bool wireframeLayer = false;
    // Only the answer of ListsDraws; ListDraw keeps its lines even while this is false.
    bool listsDraws = false;
    RenderBatcher* batcher = nullptr;
    RQX3dEntity* viewpoint = nullptr;

    // What it was told
    struct Extents
    {
        JxRect screen;
        RQX3dEntity* entity;
    };
    // The last entity given to SetCurrentEntity, unless a test has set the field itself.
    RQX3dEntity* currentEntity = nullptr;
    std::vector<Extents> extents;
    std::vector<RQX3dEntity*> drawnObjects;
    std::vector<std::string> draws;
    int drawnMeshes = 0;
};
