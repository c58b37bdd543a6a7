#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "mathlib/containers/QXGuid.h"
#include "mathlib/pictures/JxColor.h"

/// Knows the types of grid layers. The system holds none: callers ask the engine context for the manager of
/// this GUID, and grids have no layers when there is none.
class QXGridManager : public QXBaseManager
{
public:
    static constexpr QXGuid Guid{0x7F004791, 0x00000000};

    /// Parameter types of layers whose values go up to 3.
    static constexpr QXGuid TwoBitValues{0x16A90C1B, 0x740D0F12};
    /// What the layers of old files hold.
    static constexpr QXGuid OldValues{0x5A5716FD, 0x44E276D7};

    using QXBaseManager::QXBaseManager;

    /// 0 when there is no type of that name.
    virtual int GetLayerTypeByName(const char* name) const = 0;
    /// Null when there is no such type.
    virtual const char* GetLayerTypeName(int type) const = 0;
    virtual int RegisterLayerType(const char* name) = 0;
    virtual void SetLayerTypeParameterGuid(int type, const QXGuid& guid) = 0;
    virtual QXGuid GetLayerTypeParameterGuid(int type) const = 0;
    virtual void SetLayerTypeColour(int type, const JxColor& colour) = 0;
    virtual JxColor GetLayerTypeColour(int type) const = 0;

    /// The category of the attributes that say which objects a grid accepts.
    virtual int GetClassificationCategory() const = 0;

    /// A layer of the type goes into the file that is being saved. The manager numbers these types in the
    /// order in which it hears of them.
    virtual void NoteSavedLayerType(int type) = 0;
};

/// Null without a context, too.
QXGridManager* QXGetGridManager(const QXEngineContext* context);
