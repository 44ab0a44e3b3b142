#include "startup/binary_xml.h"

#include <cstdint>
#include <map>
#include <string>

#include "kernel/bytes.h"
#include "kernel/text/utf.h"

namespace {

class BinaryXmlReader {
 public:
  explicit BinaryXmlReader(std::string_view content)
      : input_({reinterpret_cast<const uint8_t*>(content.data()), content.size()}) {}

  bool ReadDocument(std::unique_ptr<SettingsNode>& root) {
    const auto version = input_.Read<uint8_t>();
    input_.Skip(1);
    if (!ok() || (version != 1 && version != 2)) return false;
    const uint32_t name = ReadNumber();
    if (!ok()) return false;
    if (version == 2 && name == 0) return true;  // no element at all
    root = std::make_unique<SettingsNode>(ReadName(name));
    if (version == 1) {
      ReadCountedElement(*root, 1);
    } else {
      ReadMarkedElement(*root, 1);
    }
    return ok();
  }

 private:
  bool ok() const { return valid_ && input_.ok(); }

  // 7 bits a byte, lowest first. 0 after any failure, which also ends every list.
  uint32_t ReadNumber() {
    uint32_t value = 0;
    for (int shift = 0; shift < 35; shift += 7) {
      const auto byte = input_.Read<uint8_t>();
      value |= static_cast<uint32_t>(byte & 0x7f) << shift;
      if ((byte & 0x80) == 0) return ok() ? value : 0;
    }
    valid_ = false;
    return 0;
  }

  std::string_view ReadBytes(uint32_t length) {
    const auto bytes = input_.ReadBytes(length);
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
  }

  // A name is spelled out where its number occurs first.
  std::string ReadName(uint32_t number) {
    const auto [name, is_new] = names_.try_emplace(number);
    if (is_new) name->second = ReadBytes(ReadNumber());
    return name->second;
  }

  std::u16string ReadText() { return Utf8ToWide(ReadBytes(ReadNumber())); }

  // Version 1 gives the number of attributes and of texts.
  void ReadCountedElement(SettingsNode& node, int depth) {
    valid_ = valid_ && depth <= SettingsNode::kMaximumDepth;
    const auto attribute_count = input_.Read<uint8_t>();
    for (int i = 0; i < attribute_count && ok(); ++i) {
      std::string name = ReadName(ReadNumber());
      node.attributes.emplace(std::move(name), ReadText());
    }
    const uint32_t text_count = ReadNumber();
    valid_ = valid_ && text_count != 0;
    if (!ok()) return;
    node.texts.back() = ReadText();
    for (uint32_t i = 1; i < text_count && ok(); ++i) {
      ReadCountedElement(node.AddChild(ReadName(ReadNumber())), depth + 1);
      node.texts.back() = ReadText();
    }
  }

  // Version 2 ends each list with the name number 0.
  void ReadMarkedElement(SettingsNode& node, int depth) {
    valid_ = valid_ && depth <= SettingsNode::kMaximumDepth;
    while (const uint32_t name_number = ReadNumber()) {
      std::string name = ReadName(name_number);
      node.attributes.emplace(std::move(name), Utf8ToWide(ReadBytes(ReadNumber() >> 1)));
    }
    node.texts.back() = ReadTextItem();
    while (const uint32_t name_number = ReadNumber()) {
      ReadMarkedElement(node.AddChild(ReadName(name_number)), depth + 1);
      node.texts.back() = ReadTextItem();
    }
  }

  // The lowest bit of the length marks binary data, which settings have no use for.
  std::u16string ReadTextItem() {
    const uint32_t length = ReadNumber();
    const std::string_view bytes = ReadBytes(length >> 1);
    return (length & 1) != 0 ? std::u16string() : Utf8ToWide(bytes);
  }

  ByteReader input_;
  bool valid_ = true;
  std::map<uint32_t, std::string> names_;
};

}  // namespace

bool ReadBinaryXml(std::string_view content, std::unique_ptr<SettingsNode>& root) {
  return BinaryXmlReader(content).ReadDocument(root);
}
