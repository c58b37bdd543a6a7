#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "mathlib/containers/JxArray.h"
#include "meshmod/LODOptions.h"

#include <vector>

class QXBeObject;
class QXMesh;
class RQX3dEntity;
class RQXRenderObject;

/// Chooses how detailed entities with the attribute "LOD Object" are drawn: right before each is drawn, by
/// how much of the screen it covers.
class LODManager final : public QXBaseManager
{
public:
    static constexpr QXGuid Guid{0x314F3F83, 0x006F0E30};
    static constexpr const char* AttributeName = "LOD Object";
    static constexpr const char* CategoryName = "LOD (Level Of Detail)";

    explicit LODManager(QXEngineContext* context);

    QXResult PostClearAll() override;
    QXResult QXInit() override { return RegisterAttribute(); }
    QXResult OnEventBit17() override;
    /// All entities get their full detail back.
    QXResult OnPause() override;
    QXResult OnResume() override;
    QXResult EndFrame() override;
    QXResult PreRender(QXRenderContext* renderContext) override;
    std::uint32_t EventMask() const override;

    int GetAttributeType() const { return attributeType; }
    /// The object's own options; null when it doesn't have the attribute.
    LODOptions* GetObjectOptions(QXBeObject* object) const;
    void SetActive(bool on);
    bool IsActive() const { return active; }
    void RestoreFullDetail(QXBeObject* object);
    /// Level and alpha run from 0 to 1.
    void ChooseDetail(RQX3dEntity* entity, float level, float alpha, const LODOptions& options);
    /// 1 / (2 tan(half the view's angle))²; 1 without a camera.
    static float ComputeProjectionFactor(const QXRenderContext* renderContext);

    float globalFactor = 1.0f; ///< multiplies all levels of detail, and the sizes by which things fade
    bool buildNormals = false; ///< for progressive meshes, whenever their detail changes

private:
    /// What the fade changes of a material.
    struct MaterialState
    {
        QXObjectId material = 0;
        float alpha = 0.0f;
        std::uint32_t sourceBlend = 0;
        std::uint32_t destBlend = 0;
        bool alphaBlend = false;
    };
    /// What is taken back when the entity has been drawn.
    struct FadeState
    {
        QXObjectId entity = 0;
        QXObjectId mesh = 0;
        JxArray<float> shapeWeights; ///< which the entity forgets while it is drawn without its mesh
        JxArray<MaterialState> materials;
        JxArray<std::uint8_t> vertexAlpha;
    };

    static void LODChooseBeforeDraw(QXRenderContext* renderContext, RQXRenderObject* object,
                                    std::intptr_t manager);
    static void LODRestoreAfterDraw(QXRenderContext* renderContext, RQXRenderObject* object,
                                    std::intptr_t manager);
    static void LODAttributeCallback(int type, int set, QXBeObject* object, void* manager);

    QXResult RegisterAttribute();
    void AttachCallbacks(bool attach);
    /// The squared fraction of the screen that the entity covers; negative when it can't be told.
    float GetScreenPart(const QXRenderContext& renderContext, RQX3dEntity& entity) const;
    static void SelectMeshByFaces(RQX3dEntity& entity, float level);
    /// How opaque the entity is drawn in that view, from 0 to 1.
    float GetAlpha(float screenPart, const LODOptions& options) const;
    void DrawAlone(RQX3dEntity& entity);
    void DrawAmongBlended(RQX3dEntity& entity);
    void EndBlending();
    void ChooseLevel(QXMesh& mesh, float level, const LODOptions& options) const;
    static void Fade(QXMesh& mesh, float alpha, FadeState& before);
    void EndFade(const FadeState& before);
    void EndFades(std::size_t first);

    int attributeType = -1;
    bool active = false;
    bool isAttached = false; ///< whether the entities have their callbacks, which a pause takes away
    JxArray<QXObjectId> blendedEntities;  ///< drawn as such, since they fade in a view or in one within it
    int blendingDepth = 0;                ///< operations under way when the outer view began
    std::vector<FadeState> fadesUnderWay; ///< one within the other, when a callback draws
};
