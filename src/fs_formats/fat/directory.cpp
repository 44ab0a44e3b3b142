/*
 * Reads and writes directory entries directly in the caller's bytes. DirectoryReader::Next walks
 * the entries, and where it meets a part of a long name, CountLongNameEntries checks the whole run
 * and the short entry behind it. The Entry that results only points into the directory, and
 * LongName walks backwards from there to collect the characters. MakeLongNameEntry builds parts in
 * the form that this check accepts, given the NameChecksum of the short name.
 */
#include "fs_formats/fat/directory.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "kernel/text/code_page.h"
#include "kernel/text/letter_case.h"

namespace fat {

namespace {

// Where the characters of a part of a long name stand.
constexpr uint8_t kLongNameCharacters[kLongNamePart] = {1,  3,  5,  7,  9,  14, 16,
                                                        18, 20, 22, 24, 28, 30};

// Attributes must match exactly, as a volume label shares one of the four bits. The cluster field
// lies between the character places and has to be zero.
bool IsPartOfLongName(const uint8_t* part) {
  return entry::kAttributes.Get(part) == kLongName && entry::kClusterLow.Get(part) == 0;
}

std::u16string DisplayPart(std::string_view padded, bool lower_case) {
  // For nothing but spaces this is npos, and npos + 1 wraps to 0, which gives an empty text.
  const size_t last = padded.find_last_not_of(' ');
  std::u16string text = OemToWide(padded.substr(0, last + 1));
  if (lower_case) text = ToLower(text);
  return text;
}

}  // namespace

ShortName GetName(const uint8_t* entry) {
  ShortName name;
  std::memcpy(name.data(), entry, name.size());
  return name;
}

void SetName(uint8_t* entry, const ShortName& name) {
  std::memcpy(entry, name.data(), name.size());
}

uint8_t NameChecksum(const ShortName& name) {
  uint8_t sum = 0;
  // Rotates the 8-bit sum right by one before adding; the assignment drops the higher bits. A sum
  // of 0x03 becomes 0x81, then c is added.
  for (const uint8_t c : name) sum = (sum << 7 | sum >> 1) + c;
  return sum;
}

uint32_t GetFirstCluster(FileSystemKind kind, const uint8_t* entry) {
  // Other kinds than FAT32 may hold something else in the upper field, so it is not read for them.
  const uint32_t high = kind == FileSystemKind::kFat32 ? entry::kClusterHigh.Get(entry) : 0;
  return high << 16 | entry::kClusterLow.Get(entry);
}

void MakeLongNameEntry(std::u16string_view name, uint32_t part, uint8_t checksum, uint8_t* entry) {
  constexpr uint16_t kFiller = 0xffff;  // behind the name and its NUL
  std::memset(entry, 0, kEntrySize);
  // A name of 13 characters fills part 1 exactly and gets no NUL. With 14, part 2 is the last: one
  // character, the NUL and 11 fillers.
  const bool last = part * kLongNamePart >= name.size();
  entry::kOrder.Set(entry, static_cast<uint8_t>(part | (last ? entry::kLastPart : 0)));
  entry::kAttributes.Set(entry, kLongName);
  entry::kChecksum.Set(entry, checksum);
  size_t position = (part - 1) * kLongNamePart;
  for (const uint8_t place : kLongNameCharacters) {
    const uint16_t c = position < name.size()    ? name[position]
                       : position == name.size() ? 0
                                                 : kFiller;
    StoreLe<uint16_t>(entry + place, c);
    ++position;
  }
}

std::u16string DisplayName(const uint8_t* entry) {
  ShortName name = GetName(entry);
  // A stored 0xe5 would mark the entry as deleted, so 0x05 takes its place. Only this copy is
  // changed; the checksum covers the bytes as stored.
  if (name[0] == entry::kStandsForE5) name[0] = entry::kDeleted;
  const std::string_view text(reinterpret_cast<const char*>(name.data()), name.size());
  const uint8_t letter_case = entry::kLetterCase.Get(entry);
  std::u16string display = DisplayPart(text.substr(0, 8), (letter_case & kLowerBase) != 0);
  const std::u16string extension =
      DisplayPart(text.substr(8), (letter_case & kLowerExtension) != 0);
  if (!extension.empty()) display += u'.' + extension;
  return display;
}

bool BeginsWithDots(std::span<const uint8_t> directory) {
  if (directory.size() < 2 * kEntrySize) return false;
  const auto is_directory = [](const uint8_t* entry) {
    return (entry::kAttributes.Get(entry) & (kDirectory | kLabel)) == kDirectory;
  };
  const uint8_t* self = directory.data();
  const uint8_t* parent = self + kEntrySize;
  return GetName(self) == kSelfName && is_directory(self) && GetName(parent) == kParentName &&
         is_directory(parent);
}

std::u16string Entry::LongName() const {
  std::u16string name;
  for (uint32_t part = 1; part <= long_entries; ++part) {
    for (const uint8_t place : kLongNameCharacters) {
      // Part 1 lies directly in front of the short entry, part 2 before that, so going backwards
      // yields the characters in order.
      const char16_t c = LoadLe<uint16_t>(data - part * kEntrySize + place);
      if (c == 0) return name;
      name.push_back(c);
    }
  }
  return name;
}

std::optional<Entry> DirectoryReader::Next() {
  for (; (next_ + 1) * kEntrySize <= directory_.size(); ++next_) {
    const uint8_t* entry = &directory_[next_ * kEntrySize];
    // next_ stays on the end mark, so further calls return nothing again.
    if (entry[0] == entry::kEndOfDirectory) break;
    if (entry[0] == entry::kDeleted) continue;
    uint32_t long_entries = 0;
    if (entry::kAttributes.Get(entry) == kLongName) {
      long_entries = CountLongNameEntries();
      if (long_entries == 0) {
        skipped_long_names_ = true;
        // Skips one entry only. The remaining parts of a broken run lack kLastPart and are dropped
        // one by one, while a short entry behind them is still shown.
        continue;
      }
      next_ += long_entries;
    }
    const size_t index = next_++;
    return Entry{index, long_entries, &directory_[index * kEntrySize]};
  }
  return std::nullopt;
}

uint32_t DirectoryReader::CountLongNameEntries() const {
  const uint8_t* first = &directory_[next_ * kEntrySize];
  const size_t available = directory_.size() / kEntrySize - next_;
  const uint32_t count = entry::kOrder.Get(first) & ~entry::kLastPart;
  // The owner needs an entry too, hence count >= available: three parts need at least four
  // entries. This also keeps the reads below within the directory.
  if ((entry::kOrder.Get(first) & entry::kLastPart) == 0 || !IsPartOfLongName(first) ||
      count == 0 || count > kMostLongNameEntries || count >= available) {
    return 0;
  }
  const uint8_t checksum = entry::kChecksum.Get(first);
  for (uint32_t i = 1; i < count; ++i) {
    const uint8_t* part = first + i * kEntrySize;
    // Orders descend to 1: after 0x43 come 2 and 1.
    if (entry::kOrder.Get(part) != count - i || !IsPartOfLongName(part) ||
        entry::kChecksum.Get(part) != checksum) {
      return 0;
    }
  }
  // Excluding kLabel also rules out another part of a long name, whose attributes include that
  // bit.
  const uint8_t* owner = first + count * kEntrySize;
  const bool has_owner = owner[0] != entry::kEndOfDirectory && owner[0] != entry::kDeleted &&
                         (entry::kAttributes.Get(owner) & kLabel) == 0 &&
                         NameChecksum(GetName(owner)) == checksum;
  return has_owner ? count : 0;
}

}  // namespace fat
