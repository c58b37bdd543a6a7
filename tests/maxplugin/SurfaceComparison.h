#pragma once

#include "maxplugin/options/ExportOptions.h"

#include <string>

class Node;
class RQX3dEntity;

/// Says how the loaded entity's faces look other than those of the host's node: their images, where these
/// lie, and the colours and numbers of their corners. Empty when all is the same.
std::string CompareSurfaces(const Node& node, const ExportOptions& options, RQX3dEntity& entity);
