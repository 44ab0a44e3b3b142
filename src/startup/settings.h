// The named texts of the settings file, zar_api.xml.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "startup/settings_node.h"

class Settings {
 public:
  // Takes the file's content, as text XML or binary XML. Of a damaged file, the settings before the
  // damage count.
  explicit Settings(std::string_view file);

  // Empty when there is no such setting.
  std::u16string Get(std::u16string_view key) const;

 private:
  std::unique_ptr<SettingsNode> root_;  // null without a single element
};
