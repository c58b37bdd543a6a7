#pragma once

#include "platform/host/HostInterface.h"

/// Lets the user pick a node whose shape another one shall take on.
class GetMorphNode : public PickModeCallback, public PickNodeCallback
{
public:
    PickNodeCallback* GetFilter() override;
    int RightClick(Interface* host, void* viewport) override;
};
