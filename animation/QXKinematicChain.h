#pragma once

#include "Sources/objects/QXObject.h"

class RQX3dEntity;
struct JxVec3;

/// Bodies of one hierarchy, from a start body down to an end body. It turns the joints between them so that
/// the end body comes to a target.
class QXKinematicChain : public QXObject
{
public:
    using QXObject::QXObject;

    /// The way from the start body to the given one or, for null, to the end body.
    virtual float MeasureChainLength(const RQX3dEntity* from = nullptr) const = 0;
    /// The bodies on that way, both ends included; 0 when the start body isn't above the other.
    virtual int CountJoints(const RQX3dEntity* from = nullptr) const = 0;

    virtual RQX3dEntity* FetchStartBody() const = 0;
    virtual QXResult SetStartBody(RQX3dEntity* entity) = 0;
    /// Counted from the start body; null out of range.
    virtual RQX3dEntity* FetchJoint(int index) const = 0;
    virtual RQX3dEntity* FetchEndBody() const = 0;
    virtual QXResult SetEndBody(RQX3dEntity* entity) = 0;

    /// Brings the end body, or another one in its place, as near to the target as the joints allow. The
    /// target is a point of the reference's frame or, for null, of the world.
    virtual QXResult SolveToward(const JxVec3* target, const RQX3dEntity* reference = nullptr,
                                 RQX3dEntity* otherEnd = nullptr) = 0;
};
