// The settings file in its compact binary form; docs/formats/data_files.md describes it.
#pragma once

#include <memory>
#include <string_view>

#include "startup/settings_node.h"

inline constexpr std::string_view kBinaryXmlMarker = "BXML";

// Reads what follows the marker and puts the root element into `root`. False when the content is
// malformed or breaks off; the tree then holds what came before.
bool ReadBinaryXml(std::string_view content, std::unique_ptr<SettingsNode>& root);
