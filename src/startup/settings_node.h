// One element of the settings file.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

struct SettingsNode {
  // Deeper nesting makes a reader fail: it would exhaust the stack of the host that loads us.
  static constexpr int kMaximumDepth = 256;

  std::string name;
  std::map<std::string, std::u16string> attributes;
  std::vector<std::unique_ptr<SettingsNode>> children;
  // The text before the first child, then the one after each child.
  std::vector<std::u16string> texts{1};

  explicit SettingsNode(std::string element_name) : name(std::move(element_name)) {}

  SettingsNode& AddChild(std::string element_name) {
    children.push_back(std::make_unique<SettingsNode>(std::move(element_name)));
    texts.emplace_back();
    return *children.back();
  }
};
