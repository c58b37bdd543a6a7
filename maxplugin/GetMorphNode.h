#pragma once

#include "platform/host/HostInterface.h"

/// Lets the user pick a node whose shape another one shall take on. For other plug-ins, which find its
/// functions in the module.
class GetMorphNode : public PickModeCallback, public PickNodeCallback
{
public:
    HOST_API PickNodeCallback* GetFilter() override;
    HOST_API int RightClick(Interface* host, void* viewport) override;
};
