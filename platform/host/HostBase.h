#pragma once

#include "platform/host/HostApi.h"
#include "platform/host/HostClassIds.h"

/// Base of the interfaces that objects offer beside their own, asked for by id.
class HOST_API BaseInterface
{
public:
    virtual ~BaseInterface();
};

/// Base of all that a scene is made of. Everything belongs to its scene, which frees it when it is closed,
/// except for the temporaries that a conversion hands out: those are the caller's, to be ended with DeleteMe.
class HOST_API ReferenceMaker
{
public:
    ReferenceMaker() = default;
    virtual ~ReferenceMaker();
    ReferenceMaker(const ReferenceMaker&) = delete;
    ReferenceMaker& operator=(const ReferenceMaker&) = delete;

    /// Ends a temporary. The program is stopped with a message when the object belongs to a scene.
    void DeleteMe();

    /// Marks a new object as a temporary and gives it to the caller.
    template <typename T>
    static T* HandOut(T* object)
    {
        object->MarkTemporary();
        return object;
    }
    /// How many temporaries nobody has deleted yet.
    static int LiveTemporaries();

private:
    void MarkTemporary();

    bool temporary = false;
};

/// The interface of an object, modifier or material under the id that the interface's class names; null when
/// the owner doesn't offer it.
template <typename Wanted, typename Owner>
Wanted* InterfaceOf(Owner* owner)
{
    return owner ? static_cast<Wanted*>(owner->GetInterface(Wanted::Id)) : nullptr;
}
