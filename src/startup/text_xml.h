// The settings file as plain XML.
#pragma once

#include <memory>
#include <string_view>

#include "startup/settings_node.h"

// Puts the root element into `root`. False when the text is malformed or breaks off; the tree then
// holds what came before.
bool ReadTextXml(std::string_view text, std::unique_ptr<SettingsNode>& root);
