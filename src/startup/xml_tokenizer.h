// Cuts UTF-8 text into the tokens of a small subset of XML: elements, attributes, character data,
// CDATA sections, character references and the five named entities. Comments and processing
// instructions are skipped; a DOCTYPE is an error.
//
// Blanks at the start and the end of an element's text or an attribute's value are dropped, and
// every other run of them becomes one space, unless they are preserved.
#pragma once

#include <string>
#include <string_view>

class XmlTokenizer {
 public:
  enum class Kind {
    kEnd,
    kError,       // for good
    kStartTag,    // "<" and name()
    kEndTag,      // "</" and name()
    kAttribute,   // name() inside a tag
    kValue,       // "=" and the opening quote; the value follows as kText, in any number of pieces
    kClose,       // ">"
    kCloseEmpty,  // "/>"
    kText,        // text()
  };

  // Stands on the first token. `input` must outlive the tokenizer.
  explicit XmlTokenizer(std::string_view input);

  void Next();

  Kind kind() const { return kind_; }
  const std::string& name() const { return name_; }
  const std::u16string& text() const { return text_; }

  // Whether the blanks of the following content are kept. Never applies to attribute values.
  void set_preserve(bool preserve) { preserve_ = preserve; }

 private:
  enum class Place { kContent, kTag, kValue };
  // What becomes of blanks: between words one space is owed, elsewhere they vanish.
  enum class Blanks { kNone, kOneOwed, kDropped };

  bool AtEnd() const { return input_.empty(); }
  bool Accept(std::string_view literal);
  bool SkipBlanks();
  bool SkipThrough(std::string_view end);
  bool TakeName();
  bool TakeCharacter();
  bool TakeRun();
  bool TakeReference();

  Kind ReadContent();
  Kind ReadMarkup();
  Kind ReadCdata();
  Kind ReadTag();
  Kind ReadValue();
  Kind Text();

  std::string_view input_;  // what is left
  Place place_ = Place::kContent;
  Blanks blanks_ = Blanks::kDropped;
  char quote_ = 0;  // that ends the current value
  bool preserve_ = false;
  Kind kind_ = Kind::kEnd;
  std::string name_;
  std::u16string text_;
};
