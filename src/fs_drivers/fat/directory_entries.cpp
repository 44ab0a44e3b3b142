#include "fs_drivers/fat/directory_entries.h"

#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/fat/entry_times.h"
#include "kernel/random.h"
#include "kernel/text/letter_case.h"
#include "kernel/times.h"

namespace {

using fat::kEntrySize;
namespace entry = fat::entry;

constexpr size_t kLongestName = 255;

// The parts of a long name as they stand on the disk, the last one first, and an empty short entry.
std::vector<uint8_t> MakeEntries(std::u16string_view long_name, const fat::ShortName& name) {
  const size_t parts = (long_name.size() + fat::kLongNamePart - 1) / fat::kLongNamePart;
  std::vector<uint8_t> entries((parts + 1) * kEntrySize);
  for (size_t part = 1; part <= parts; ++part) {
    fat::MakeLongNameEntry(long_name, static_cast<uint32_t>(part), fat::NameChecksum(name),
                           &entries[(parts - part) * kEntrySize]);
  }
  fat::SetName(&entries[parts * kEntrySize], name);
  return entries;
}

}  // namespace

DirectoryEntries::DirectoryEntries(FATDriver& driver, uint32_t first_cluster)
    : driver_(driver), first_cluster_(first_cluster) {
  Load();
}

void DirectoryEntries::Load() {
  const fat::Layout& layout = driver_.layout();
  const uint32_t sector_entries = layout.sector_size / kEntrySize;
  std::vector<Page> pages;
  if (first_cluster_ == 0 && !driver_.IsFat32()) {
    const uint32_t sectors = layout.root_directory_sectors;
    pages.push_back(ReadPage(layout.DataStart() - sectors, sectors));
    page_entries_ = sectors * sector_entries;
  } else {
    const uint32_t start = first_cluster_ != 0 ? first_cluster_ : layout.root_cluster;
    const auto [clusters, damage] = driver_.GetDirectoryChain(start);
    for (const uint32_t cluster : clusters) {
      pages.push_back(ReadPage(driver_.SectorOf(cluster), layout.cluster_size));
    }
    if (damage) {  // as if the rest were a cluster that cannot be read
      pages.emplace_back(0, std::vector(driver_.ClusterBytes(), entry::kDeleted)).damage = damage;
    }
    page_entries_ = layout.cluster_size * sector_entries;
    last_cluster_ = clusters.empty() || damage ? 0 : clusters.back();
  }
  pages_ = std::move(pages);
  undone_ = driver_.undone();
}

DirectoryEntries::Page DirectoryEntries::ReadPage(uint64_t first_sector, uint32_t sectors) {
  try {
    return {first_sector, driver_.GetBlock(first_sector, sectors)};
  } catch (const Common::Error& error) {
    if (!error.Is(file_errors::kReadFailed)) throw;
  }
  const uint32_t size = driver_.SectorSize();
  Page page(first_sector, std::vector(sectors * size, entry::kDeleted));
  for (uint32_t i = 0; i < sectors; ++i) {
    try {
      driver_.ReadSectors(&page.readable[i * size], first_sector + i, 1);
    } catch (const Common::Error& error) {
      if (!error.Is(file_errors::kReadFailed)) throw;
      if (!page.damage) page.first_missing = i * size / kEntrySize;
      page.damage = error;
    }
  }
  if (page.damage) return page;
  return {first_sector, driver_.GetBlock(first_sector, sectors)};  // it was a moment's
}

Common::Error DirectoryEntries::DamageBefore(uint32_t index) const {
  for (uint32_t first = 0; const Page& page : pages_) {
    if (page.damage && first + page.first_missing < index) return page.damage;
    first += page_entries_;
  }
  return {};
}

uint64_t DirectoryEntries::PositionOnVolume(uint32_t index) const {
  return pages_[index / page_entries_].first_sector * driver_.SectorSize() +
         index % page_entries_ * kEntrySize;
}

// --- Finding ------------------------------------------------------------------------------------

DirectoryEntries::OptionalIndex DirectoryEntries::NextVisible(uint32_t index) {
  Refresh();
  for (; index < count(); ++index) {
    const uint8_t* data = (*this)[index];
    if (data[0] == entry::kEndOfDirectory) break;
    const uint8_t attributes = entry::kAttributes.Get(data);
    if (data[0] == entry::kDeleted || data[0] == '.' || (attributes & fat::kLabel) != 0) continue;
    const bool has_object = entry::kSize.Get(data) != 0 || (attributes & fat::kDirectory) != 0;
    if (!has_object || driver_.IsShown(GetFirstCluster(index))) return index;
  }
  if (const Common::Error damage = DamageBefore(index)) throw damage;  // there may be others
  return {};
}

DirectoryEntries::OptionalIndex DirectoryEntries::Find(const fat::ShortName& name) {
  for (OptionalIndex i = NextVisible(0); i; i = NextVisible(*i + 1)) {
    if (std::ranges::equal(name, std::span((*this)[*i], name.size()))) return i;
  }
  return {};
}

DirectoryEntries::OptionalIndex DirectoryEntries::Find(std::u16string_view name) {
  if (const auto short_name = ToShortName(name)) {
    if (const OptionalIndex found = Find(*short_name)) return found;
  }
  const std::u16string upper = ToUpper(name);
  for (OptionalIndex i = NextVisible(0); i; i = NextVisible(*i + 1)) {
    const std::u16string long_name = GetLongName(*i);
    if (long_name.empty() || long_name.size() != upper.size()) continue;
    if (ToUpper(long_name) == upper) return i;
  }
  return {};
}

std::optional<fat::ShortName> DirectoryEntries::FindLabel() {
  for (uint32_t i = 0; i < count() && (*this)[i][0] != entry::kEndOfDirectory; ++i) {
    const uint8_t* data = (*this)[i];
    const uint8_t attributes = entry::kAttributes.Get(data);
    if (data[0] != entry::kDeleted && (attributes & fat::kLabel) != 0 &&
        attributes != fat::kLongName) {
      return fat::GetName(data);
    }
  }
  return {};
}

uint32_t DirectoryEntries::CountLongNameEntries(uint32_t index) {
  const uint8_t checksum = fat::NameChecksum(fat::GetName((*this)[index]));
  for (uint32_t part = 1; part <= std::min(index, fat::kMostLongNameEntries); ++part) {
    const uint8_t* data = (*this)[index - part];
    const uint8_t order = entry::kOrder.Get(data);
    if (entry::kAttributes.Get(data) != fat::kLongName || entry::kClusterLow.Get(data) != 0 ||
        (order & ~entry::kLastPart) != static_cast<int>(part) ||
        entry::kChecksum.Get(data) != checksum) {
      return 0;
    }
    if ((order & entry::kLastPart) != 0) return part;
  }
  return 0;
}

std::u16string DirectoryEntries::GetLongName(uint32_t index) {
  const uint32_t parts = CountLongNameEntries(index);
  std::vector<uint8_t> entries((parts + 1) * kEntrySize);  // they may lie in two pages
  for (uint32_t i = 0; i <= parts; ++i) {
    std::memcpy(&entries[i * kEntrySize], (*this)[index - parts + i], kEntrySize);
  }
  return fat::Entry{index, parts, &entries[parts * kEntrySize]}.LongName();
}

// --- Changing -----------------------------------------------------------------------------------

bool DirectoryEntries::AreTogether(const Place& a, const Place& b) const {
  return std::min(a.first, b.first) / page_entries_ == std::max(a.index, b.index) / page_entries_;
}

void DirectoryEntries::BeginChange(uint32_t first, uint32_t change_count) {
  const uint32_t first_page = first / page_entries_;
  const uint32_t last_page = (first + change_count - 1) / page_entries_;
  const auto pages = std::span(pages_).subspan(first_page, last_page - first_page + 1);
  for (const Page& page : pages) {
    if (page.damage) throw page.damage;
  }
  for (const Page& page : pages) driver_.PrepareBlockWrite(page.block);  // it may write the others
  for (const Page& page : pages) page.block.MarkDirty();
}

std::vector<uint8_t> DirectoryEntries::MakeNamed(std::u16string_view name, OptionalIndex replaced) {
  if (name.size() > kLongestName) Fail(Here(), file_errors::kCreateFailed);
  const ShortNameBasis basis = MakeShortNameBasis(name);
  std::vector<uint8_t> entries = MakeEntries(basis.needs_long_name ? name : std::u16string_view(),
                                             MakeShortName(basis, replaced));
  driver_.NameComes(first_cluster_, ToUpper(name));
  driver_.NameComes(first_cluster_, fat::DisplayName(&entries[entries.size() - kEntrySize]));
  return entries;
}

void DirectoryEntries::NamesLeave(uint32_t index) {
  driver_.NameLeaves(first_cluster_, ToUpper(GetLongName(index)));
  driver_.NameLeaves(first_cluster_, ToUpper(fat::DisplayName((*this)[index])));
}

uint32_t DirectoryEntries::Add(std::u16string_view name, OptionalIndex replaced,
                               const Preparation& prepare) {
  const uint32_t index = Insert(MakeNamed(name, replaced), prepare);
  const int64_t now = CurrentTimeMilliseconds();
  SetTimes((*this)[index], {now, now, now});
  return index;
}

bool DirectoryEntries::RenameInPlace(uint32_t index, std::u16string_view name) {
  const std::vector<uint8_t> entries = MakeNamed(name, index);
  const auto parts = static_cast<uint32_t>(entries.size() / kEntrySize) - 1;
  if (parts > index) return false;
  const Place present = PlaceOf(index), wanted{index - parts, index};
  if (!AreTogether(present, wanted)) return false;
  for (uint32_t i = wanted.first; i < present.first; ++i) {
    if ((*this)[i][0] != entry::kDeleted) return false;
  }
  NamesLeave(index);
  const uint32_t first = std::min(present.first, wanted.first);
  BeginChange(first, index - first + 1);
  for (uint32_t i = first; i < wanted.first; ++i) (*this)[i][0] = entry::kDeleted;
  std::ranges::copy(std::span(entries).first(parts * kEntrySize), (*this)[wanted.first]);
  fat::SetName((*this)[index], fat::GetName(&entries[parts * kEntrySize]));
  entry::kLetterCase.Set((*this)[index], 0);
  return true;
}

bool DirectoryEntries::CanGrow() const {
  return last_cluster_ != 0 && (count() + page_entries_) * kEntrySize <= kMostBytes;
}

void DirectoryEntries::AddPage() {
  if (!CanGrow()) Fail(Here(), file_errors::kCreateFailed);
  const std::optional<uint32_t> cluster = driver_.FindFreeCluster();
  if (!cluster) Fail(Here(), file_errors::kDiskFull);
  pages_.emplace_back(driver_.SectorOf(*cluster), driver_.GetEmptyCluster(*cluster));
  driver_.KeepOrder();  // nobody may find there what was in it before
  driver_.TakeCluster(*cluster);
  if (!driver_.table().AreTogether(*cluster, last_cluster_)) driver_.KeepOrder();
  driver_.table().SetEntry(last_cluster_, *cluster);
  last_cluster_ = *cluster;
}

uint32_t DirectoryEntries::Insert(const std::vector<uint8_t>& entries, const Preparation& prepare) {
  const auto needed = static_cast<uint32_t>(entries.size() / kEntrySize);
  // Deleted entries in a row, or what lies behind the last one in use.
  uint32_t first = 0, end = 0;
  for (; end < count() && end - first < needed; ++end) {
    const uint8_t mark = (*this)[end][0];
    if (mark == entry::kEndOfDirectory) break;
    if (mark != entry::kDeleted) first = end + 1;
  }
  const bool at_end = end - first < needed;
  while (first + needed > count()) AddPage();
  const uint32_t behind = first + needed;
  if (at_end && behind < count() && (*this)[behind][0] != entry::kEndOfDirectory) {
    BeginChange(behind);
    std::fill_n((*this)[behind], kEntrySize, entry::kEndOfDirectory);
    driver_.KeepOrder();  // nobody may read on behind the new entries
  }
  if (prepare) prepare({first, behind - 1});

  for (uint32_t i = 0; i < needed; ++i) {
    if ((at_end || i > 0) && first + i > 0 && (first + i) % page_entries_ == 0) {
      // On the device, too, no entry stands behind the end, or without its long name.
      BeginChange(first + i - 1);
      driver_.KeepOrder();
    }
    if (i == 0 || (first + i) % page_entries_ == 0) BeginChange(first + i);
    std::memcpy((*this)[first + i], &entries[i * kEntrySize], kEntrySize);
  }
  return first + needed - 1;
}

void DirectoryEntries::Delete(uint32_t index) {
  NamesLeave(index);
  // The short one first, on the device, too: without it the others mean nothing, but it means a
  // file without them.
  for (uint32_t parts = CountLongNameEntries(index) + 1; parts > 0; --parts, --index) {
    BeginChange(index);
    (*this)[index][0] = entry::kDeleted;
    if (parts > 1 && index % page_entries_ == 0) driver_.KeepOrder();
  }
}

void DirectoryEntries::SetShortName(uint32_t index, const fat::ShortName& name) {
  const uint32_t parts = CountLongNameEntries(index);
  BeginChange(index - parts, parts + 1);
  fat::SetName((*this)[index], name);
  for (uint32_t part = 1; part <= parts; ++part) {
    entry::kChecksum.Set((*this)[index - part], fat::NameChecksum(name));
  }
}

// --- Short names --------------------------------------------------------------------------------

fat::ShortName DirectoryEntries::MakeShortName(const ShortNameBasis& basis, OptionalIndex except) {
  if (basis.lossless) return basis.name;
  const auto with_tail = [&](uint32_t position) {
    fat::ShortName name = basis.name;
    std::fill(&name[position], &name[8], uint8_t{' '});
    name[position] = '~';
    return name;
  };
  fat::ShortName name = with_tail(basis.short_tail_position);
  if (ChooseTailDigit(name, basis.short_tail_position + 1, except)) return name;

  // "~", four hexadecimal digits that begin anywhere, so that many names of one kind are made
  // quickly, and a decimal one.
  constexpr uint32_t kNumbers = 0x8000;
  name = with_tail(basis.long_tail_position);
  uint8_t random[2];
  GenerateRandom(random, /*strong=*/false);
  for (uint32_t i = 0; i < kNumbers; ++i) {
    const uint32_t number = (LoadLe<uint16_t>(random) + i) % kNumbers;
    for (uint32_t digit = 0; digit < 4; ++digit) {
      name[basis.long_tail_position + 1 + digit] =
          static_cast<uint8_t>("0123456789ABCDEF"[number >> (12 - 4 * digit) & 15]);
    }
    if (ChooseTailDigit(name, basis.long_tail_position + 5, except)) return name;
  }
  Fail(Here(), file_errors::kCreateFailed);
}

bool DirectoryEntries::ChooseTailDigit(fat::ShortName& name, uint32_t position,
                                       OptionalIndex except) {
  bool taken[10] = {};
  for (OptionalIndex i = NextVisible(0); i; i = NextVisible(*i + 1)) {
    const std::span<const uint8_t> other((*this)[*i], name.size());
    if (i == except || other[position] < '1' || other[position] > '9') continue;
    name[position] = other[position];
    if (std::ranges::equal(name, other)) taken[other[position] - '0'] = true;
  }
  for (uint8_t digit = 1; digit <= 9; ++digit) {
    name[position] = '0' + digit;
    if (!taken[digit]) return true;
  }
  return false;
}
