#pragma once

#include "maxplugin/options/ExportOptions.h"

#include <string>
#include <vector>

class Node;
class RQX3dEntity;

/// Says how the faces of the loaded entity, and of those that show further pieces of its mesh, look other
/// than those of the host's node: their images, where these lie, and the colours and numbers of their
/// corners. Empty when all is the same.
std::string CompareSurfaces(const Node& node, const ExportOptions& options,
                            const std::vector<RQX3dEntity*>& pieces);
