#pragma once

#include "platform/host/HostDialogs.h"

/// The controls of the options dialog, with their texts and tool tips.
const DialogTemplate& OptionsDialogTemplate();
