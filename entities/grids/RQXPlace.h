#pragma once

#include "entities/RQX3dEntity.h"
#include "mathlib/math/JxRect.h"

class RQXCamera;

/// A zone of a level: what stands below it is inside. It never has a parent itself.
///
/// Places know which others one sees from them. Such a link may lead through a portal, an entity with
/// QX3dEntityFlags::Portal; both places have it.
class RQXPlace : public RQX3dEntity
{
public:
    explicit RQXPlace(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    /// Files hold neither its meshes nor its hierarchy.
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    void DropMissingReferences() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;
    /// Does nothing and answers false.
    bool AttachToParent(RQX3dEntity* parent, bool keepWorld = true) override;
    /// Encloses all that is inside.
    const JxBox& GetBox(bool local) override;

    /// Null when there is none.
    virtual RQXCamera* GetReferenceCamera() const;
    virtual void SetReferenceCamera(const RQXCamera* camera);

    /// Links both places. The portal may be null; after that no further link joins the two.
    virtual void LinkPortal(RQXPlace* other, RQX3dEntity* portal);
    /// False when the other place had no such link.
    virtual bool UnlinkPortal(RQXPlace* other, RQX3dEntity* portal);
    virtual int PortalLinkCount() const;
    /// Null out of range; the portal is left as it is then.
    virtual RQXPlace* PortalLinkAt(int index, RQX3dEntity*& portal) const;

    /// The part of the view through which everything inside is seen, in fractions; all 0 for the whole. No
    /// file keeps it.
    virtual const JxRect& GetPortalRectangle() const;
    virtual void SetPortalRectangle(const JxRect& rectangle);

    /// Looks for the region in which vertices of both places coincide. The matrix takes the cube from -1 to 1
    /// there. False when there is none.
    virtual bool ComputePassageTo(RQXPlace* other, JxMat4& passage);

private:
    /// Always takes out what is inside, too.
    void ExitScene(QXScene* scene, bool withDependencies) override;

    struct PortalLink
    {
        RQXPlace* place = nullptr;
        RQX3dEntity* portal = nullptr;

        friend bool operator==(const PortalLink&, const PortalLink&) = default;
    };

    bool HasLink(const PortalLink& link) const;
    bool RemoveLink(const PortalLink& link);
    void LoadOldContent(QXChunk& chunk);
    void LoadLinks(QXChunk& chunk);

    JxArray<PortalLink> links;
    QXObjectId linkedObject = 0; ///< kept for others
    QXObjectId referenceCamera = 0;
    JxRect portalRectangle;
};
