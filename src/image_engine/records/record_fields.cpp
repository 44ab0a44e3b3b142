/*
 * Converts choices and texts between fields and records, as the larger operations of RecordReader
 * and RecordWriter. Writers cut texts to their limit, while readers throw when a stored text
 * exceeds it. Both sides count on the store trimming trailing zero bytes, so readers fill in what
 * is missing.
 */
#include "image_engine/records/record_fields.h"

#include <algorithm>

#include "fs_processors/errors.h"

namespace resizer {

std::u16string DecodeUtf16(std::span<const uint8_t> bytes) {
  std::u16string text;
  for (size_t i = 0; i < bytes.size(); i += 2) {
    // An odd length means that the last high byte was a trimmed zero: the single byte 0x41 reads
    // as "A".
    const uint8_t high = i + 1 < bytes.size() ? bytes[i + 1] : 0;
    text.push_back(static_cast<char16_t>(high << 8 | bytes[i]));
  }
  return text.substr(0, text.find(u'\0'));
}

void RecordReader::Value(const Choice& choice, uint32_t& field) {
  const auto found =
      std::ranges::find_if(choice.records, [this](uint16_t id) { return store_.ReadFlag(id); });
  // Position plus 1, so that 0 remains for "no record found".
  field = found == choice.records.end() ? 0 : found - choice.records.begin() + 1;
}

void RecordWriter::Value(const Choice& choice, uint32_t field) {
  if (field == 0) return;
  if (field <= choice.records.size()) {
    store_.AddFlag(choice.records[field - 1]);
  } else if (!choice.unknown.empty()) {
    ThrowInternalError(Here(), choice.unknown);
  }
}

// The count of units, their low bytes, and as many of their high bytes as are not all zero.
void RecordReader::Text(uint16_t id, std::u16string& field, size_t longest) {
  field.clear();
  const auto data = store_.Find(id);
  if (!data || data->empty()) return;
  const size_t count = data->front();
  const std::span<const uint8_t> bytes = data->subspan(1);
  // Too few bytes would lose low bytes, and more than two per unit cannot belong to the text.
  if (count > longest || bytes.size() < count || bytes.size() > 2 * count) {
    throw CorruptImage(Here());
  }
  for (size_t i = 0; i < count; ++i) {
    const uint8_t high = count + i < bytes.size() ? bytes[count + i] : 0;
    field.push_back(static_cast<char16_t>(high << 8 | bytes[i]));
  }
  field.resize(std::min(field.find(u'\0'), field.size()));
}

void RecordWriter::ForcedText(uint16_t id, std::u16string_view field, size_t longest) {
  field = field.substr(0, std::min(field.find(u'\0'), longest));
  // The count has one byte, so `longest` must not exceed 255. An empty text becomes a record
  // without data, which Text reads as empty.
  std::vector<uint8_t> data{static_cast<uint8_t>(field.size())};
  for (const char16_t unit : field) data.push_back(static_cast<uint8_t>(unit));
  // High bytes go last so that the store can trim them: "Ab" is stored as 02 41 62.
  for (const char16_t unit : field) data.push_back(static_cast<uint8_t>(unit >> 8));
  store_.AddForced(id, data);
}

void RecordReader::NarrowText(uint16_t id, std::string& field, size_t longest) {
  field.clear();
  const auto data = store_.Find(id);
  if (!data) return;
  if (data->size() > longest) throw UnsupportedImageVersion(Here());
  field.assign(data->begin(), std::ranges::find(*data, uint8_t{0}));
}

void RecordWriter::NarrowText(uint16_t id, std::string_view field, size_t longest) {
  field = field.substr(0, std::min(field.find('\0'), longest));
  store_.Add(id, {reinterpret_cast<const uint8_t*>(field.data()), field.size()});
}

}  // namespace resizer
