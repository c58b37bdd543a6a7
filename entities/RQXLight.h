#pragma once

#include "entities/AimingEntity.h"
#include "entities/RQX3dEntity.h"
#include "render/rasterizer/QXRasterizerContext.h"

/// Lights the scene from its place along its z axis. Angles are in radians.
class RQXLight : public RQX3dEntity
{
public:
    explicit RQXLight(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    int MemorySize() const override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    virtual void SetLightColour(const JxColor& colour);
    virtual const JxColor& GetLightColour() const;
    virtual void SetAttenuationConstant(float value);
    virtual void SetAttenuationLinear(float value);
    virtual void SetAttenuationQuadratic(float value);
    virtual float GetAttenuationConstant() const;
    virtual float GetAttenuationLinear() const;
    virtual float GetAttenuationQuadratic() const;
    /// Point, Spot or Directional of QXLightDesc.
    virtual int GetLightKind() const;
    virtual void SetLightKind(int kind);
    /// How far the light goes.
    virtual float GetReach() const;
    virtual void SetReach(float value);
    // The cones of a spot: fully lit within the inner one, dark outside of the outer one.
    virtual float GetInnerCone() const;
    virtual float GetOuterCone() const;
    virtual void SetInnerCone(float angle);
    virtual void SetOuterCone(float angle);
    virtual float GetConeFalloff() const;
    virtual void SetConeFalloff(float value);
    virtual void SetActive(bool on);
    virtual bool IsActive() const;
    virtual void SetSpecularEnabled(bool on);
    virtual bool IsSpecularEnabled() const;
    /// What a target light aims at; null for other lights, which ignore a new one.
    virtual RQX3dEntity* GetAimTarget() const;
    virtual void SetAimTarget(RQX3dEntity* entity);
    /// Multiplies the colour.
    virtual float GetPower() const;
    virtual void SetPower(float value);

    /// Switches the light on under that index. False, and nothing happens, when it is hidden, off or without
    /// any strength.
    bool SetupRasterizerLight(QXRasterizerContext& rasterizer, std::uint32_t index) const;

private:
    void SetLightFlag(std::uint32_t flag, bool on);
    void LoadOldSettings(QXChunk& chunk);

    /// Without the place, the specular colour and the lighting model, which follow from other things.
    QXLightDesc settings;
    std::uint32_t lightFlags;
    float power = 1.0f;
};

extern template class AimingEntity<RQXLight>;

/// Turns towards its target before each frame, unless it is a point light.
class RQXTargetLight : public AimingEntity<RQXLight>
{
public:
    using AimingEntity::AimingEntity;
};
