#pragma once

#include "entities/AimingEntity.h"
#include "entities/RQX3dEntity.h"

/// A view of the scene: looks along its z axis. A render context takes the projection over as long as the
/// camera isn't marked as up to date (QXObjectFlags::UpToDate).
class RQXCamera : public RQX3dEntity
{
public:
    /// Projection kinds.
    enum : std::uint32_t
    {
        Orthographic = 0,
        Perspective = 1,
    };

    explicit RQXCamera(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    int MemorySize() const override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    virtual float GetNearClip() const;
    /// A distance that isn't above 0 becomes a tiny one.
    virtual void SetNearClip(float distance);
    virtual float GetFarClip() const;
    virtual void SetFarClip(float distance);
    /// Across the width of the view, in radians.
    virtual float GetViewAngle() const;
    virtual void SetViewAngle(float angle);
    virtual std::uint32_t GetProjectionKind() const;
    virtual void SetProjectionKind(std::uint32_t kind);
    /// The width of an orthographic view is 2 / zoom.
    virtual void SetOrthoZoom(float zoom);
    virtual float GetOrthoZoom() const;
    /// Proportions of the view: sizes from 1 to 32767, which is what files can keep.
    virtual void SetAspect(int width, int height);
    virtual void GetAspect(int& width, int& height) const;
    virtual void BuildProjection(JxMat4& out) const;
    /// The entity through whose box the camera looks, as an attribute of the camera says; null for none.
    RQX3dEntity* GetWindow() const;
    /// Makes the x axis horizontal and keeps the direction of the view.
    virtual void RemoveRoll();
    /// Turns about the direction of the view, by an angle in radians.
    virtual void RollBy(float angle);
    /// What a target camera aims at; null for other cameras, which ignore a new one.
    virtual RQX3dEntity* GetAimTarget() const;
    virtual void SetAimTarget(RQX3dEntity* entity);

private:
    struct Projection
    {
        float viewAngle = 0.5f;
        float nearClip = 1.0f;
        float farClip = 4000.0f;
        std::uint32_t kind = Perspective;
        float orthoZoom = 1.0f;
        int aspectWidth = 4;
        int aspectHeight = 3;
    };

    void ProjectionChanged();
    void LoadOldProjection(QXChunk& chunk);
    bool BuildWindowProjection(JxMat4& out) const;

    Projection projection;
};

extern template class AimingEntity<RQXCamera>;

/// Turns towards its target before each frame.
class RQXTargetCamera : public AimingEntity<RQXCamera>
{
public:
    using AimingEntity::AimingEntity;
};
