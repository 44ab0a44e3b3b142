#include "startup/text_xml.h"

#include "startup/xml_tokenizer.h"

namespace {

using Kind = XmlTokenizer::Kind;

bool ReadAttribute(SettingsNode& node, XmlTokenizer& tokenizer, bool& preserve) {
  const auto [attribute, is_new] = node.attributes.try_emplace(tokenizer.name());
  if (!is_new) return false;
  tokenizer.Next();
  if (tokenizer.kind() != Kind::kValue) return false;
  for (tokenizer.Next(); tokenizer.kind() == Kind::kText; tokenizer.Next()) {
    attribute->second += tokenizer.text();
  }
  if (attribute->first == "xml:space" && attribute->second == u"preserve") preserve = true;
  return true;
}

// Reads an element from behind its name to the token after its end. `preserve` is inherited.
bool ReadXmlElement(SettingsNode& node, XmlTokenizer& tokenizer, bool preserve, int depth) {
  if (depth > SettingsNode::kMaximumDepth) return false;
  while (tokenizer.kind() == Kind::kAttribute) {
    if (!ReadAttribute(node, tokenizer, preserve)) return false;
  }
  tokenizer.set_preserve(preserve);

  if (tokenizer.kind() == Kind::kCloseEmpty) {
    tokenizer.Next();
    return true;
  }
  if (tokenizer.kind() != Kind::kClose) return false;
  tokenizer.Next();

  while (tokenizer.kind() != Kind::kEndTag) {
    if (tokenizer.kind() == Kind::kText) {
      node.texts.back() += tokenizer.text();
      tokenizer.Next();
    } else if (tokenizer.kind() == Kind::kStartTag) {
      SettingsNode& child = node.AddChild(tokenizer.name());
      tokenizer.Next();
      if (!ReadXmlElement(child, tokenizer, preserve, depth + 1)) return false;
      tokenizer.set_preserve(preserve);
    } else {
      return false;
    }
  }

  if (tokenizer.name() != node.name) return false;
  tokenizer.Next();
  if (tokenizer.kind() != Kind::kClose) return false;
  tokenizer.Next();
  return true;
}

}  // namespace

bool ReadTextXml(std::string_view text, std::unique_ptr<SettingsNode>& root) {
  XmlTokenizer tokenizer(text);
  if (tokenizer.kind() != Kind::kStartTag) return false;
  root = std::make_unique<SettingsNode>(tokenizer.name());
  tokenizer.Next();
  return ReadXmlElement(*root, tokenizer, false, 1) && tokenizer.kind() == Kind::kEnd;
}
