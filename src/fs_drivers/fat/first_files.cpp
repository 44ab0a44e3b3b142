#include <array>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/fat/fat_directory.h"
#include "kernel/text/letter_case.h"

namespace entry = fat::entry;

namespace {

using EntryBytes = std::array<uint8_t, fat::kEntrySize>;

bool HasLowerCase(std::u16string_view part) { return ToUpper(part) != part; }

// The entry as it is without its long name, whose letter case it keeps where it can.
EntryBytes CopyWithoutLongName(DirectoryEntries& entries, uint32_t index) {
  EntryBytes copy;
  std::memcpy(copy.data(), entries[index], copy.size());
  const std::u16string name = entries.GetLongName(index);
  if (name.empty()) return copy;
  const size_t dot = std::min(name.find(u'.'), name.size());
  const uint8_t base = HasLowerCase(name.substr(0, dot)) ? fat::kLowerBase : 0;
  const uint8_t extension = HasLowerCase(name.substr(dot)) ? fat::kLowerExtension : 0;
  entry::kLetterCase.Set(copy.data(), base | extension);
  return copy;
}

}  // namespace

// Where no entry is free, one that is not in `staying` makes room.
uint32_t FATDriver::FATDirectory::MoveToFirstSector(uint32_t index,
                                                    std::span<const uint32_t> staying) {
  const auto is_there = [&](uint32_t i) { return entries_.AreTogether({0, 0}, {i, i}); };
  if (is_there(index)) return index;
  DirectoryEntries::OptionalIndex last;
  bool has_room = false;
  for (uint32_t i = 0; is_there(i); ++i) has_room |= entries_[i][0] == entry::kDeleted;
  for (auto i = entries_.NextVisible(0); i && is_there(entries_.PlaceOf(*i).first);
       i = entries_.NextVisible(*i + 1)) {
    if (std::ranges::count(staying, *i) == 0) last = i;
  }
  if (!has_room && last) {
    const std::u16string name = entries_.GetLongName(*last);
    MoveEntry(*last, *this, name.empty() ? fat::DisplayName(entries_[*last]) : name);
  }
  index = MoveEntry(index, *this, {}, fat::GetName(entries_[index]));
  if (!is_there(index)) Fail(Here(), file_errors::kRenameFailed);
  return index;
}

void FATDriver::FATDirectory::MakeFirstFiles(std::u16string_view first,
                                             std::u16string_view second) {
  const auto find = [&](std::u16string_view name) {
    const auto short_name = ToShortName(name);
    const auto index = short_name ? entries_.Find(*short_name) : std::nullopt;
    if (!index) Fail(Here(), file_errors::kNotFound);
    return *index;
  };
  std::vector<uint32_t> files = {find(first)};
  if (!second.empty() && find(second) != files[0]) files.push_back(find(second));
  if (files[0] == 0 && files.back() <= 1) return;
  for (const uint32_t index : files) {
    if (open_files_.contains(index)) Fail(Here(), file_errors::kRenameFailed);
  }

  std::vector<EntryBytes> copies;
  for (const uint32_t index : files) copies.push_back(CopyWithoutLongName(entries_, index));
  // Their long names may be all that can make room.
  driver_.Change([&] {
    for (const uint32_t index : files) entries_.DeleteLongName(index);
  });
  // The rest happens in one sector, so that no file is without a name meanwhile. Where nothing can
  // move for that, one write has to be enough.
  for (uint32_t& index : files) {
    try {
      index = MoveToFirstSector(index, files);
    } catch (const Common::Error& error) {
      if (!IsFull(error) || !entries_.AreInOnePage({0, 0}, {index, index})) throw;
    }
  }
  driver_.Change([&] {
    for (const uint32_t index : files) entries_.Delete(index);

    // The others close the gaps up to where enough entries are free, and keep their order.
    uint32_t end = 0;
    for (size_t free = 0; free < files.size(); ++end) free += entries_[end][0] == entry::kDeleted;
    entries_.BeginChange(0, end);
    for (uint32_t from = end, to = end; from-- > 0;) {
      if (entries_[from][0] == entry::kDeleted) continue;
      if (--to == from) continue;
      std::memcpy(entries_[to], entries_[from], fat::kEntrySize);
      MoveOpenFile(from, to);
    }
    for (uint32_t i = 0; i < copies.size(); ++i) {
      std::memcpy(entries_[i], copies[i].data(), fat::kEntrySize);
    }
  });
}
