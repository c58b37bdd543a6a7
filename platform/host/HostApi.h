#pragma once

/// Marks what the host's library offers to plug-ins. Everything else in it is hidden.
#define HOST_API __attribute__((visibility("default")))

/// Marks the functions by which the host knows a plug-in module.
#define HOST_PLUGIN_EXPORT extern "C" __attribute__((visibility("default")))
