#include "startup/settings.h"

#include "startup/binary_xml.h"
#include "startup/text_xml.h"

Settings::Settings(std::string_view file) {
  if (file.starts_with(kBinaryXmlMarker)) {
    ReadBinaryXml(file.substr(kBinaryXmlMarker.size()), root_);
  } else {
    ReadTextXml(file, root_);
  }
}

std::u16string Settings::Get(std::u16string_view key) const {
  if (!root_) return {};
  for (const auto& element : root_->children) {
    if (element->name != "string") continue;
    const auto name = element->attributes.find("name");
    if (name != element->attributes.end() && name->second == key) return element->texts.front();
  }
  return {};
}
