/*
 * Keeps a directory in memory as pages, one for each cluster or a single one for the fixed root,
 * and finds and changes entries in them by index. Load fills the pages; searches run through
 * NextVisible, which first reads anew if a change of the volume was undone. A change calls
 * BeginChange, then writes straight into the cached block through operator[], with KeepOrder
 * between steps that must reach the device one after the other. Sectors that cannot be read stand
 * in their page as deleted entries until ReadMissing gets them.
 */
#include "fs_drivers/fat/directory_entries.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <numeric>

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
  // Rounds up: with 13 characters to a part, a name of 14 takes two parts. An empty name takes
  // none, which leaves just the short entry.
  const size_t parts = (long_name.size() + fat::kLongNamePart - 1) / fat::kLongNamePart;
  std::vector<uint8_t> entries((parts + 1) * kEntrySize);
  for (size_t part = 1; part <= parts; ++part) {
    // Part 1 has to stand right before the short entry: of two parts, the second goes to place 0
    // and the first to place 1. The checksum ties each part to the short name;
    // CountLongNameEntries ignores parts where it differs.
    fat::MakeLongNameEntry(long_name, static_cast<uint32_t>(part), fat::NameChecksum(name),
                           &entries[(parts - part) * kEntrySize]);
  }
  fat::SetName(&entries[parts * kEntrySize], name);
  return entries;
}

}  // namespace

// Nothing of it has been read yet.
DirectoryEntries::Page::Page(uint64_t first, uint32_t sectors, uint32_t sector_size,
                             const Common::Error& why)
    : first_sector(first),
      readable(sectors * sector_size, entry::kDeleted),
      damage(why),
      missing(sectors),
      entries(readable.data()) {
  std::iota(missing.begin(), missing.end(), 0u);
}

DirectoryEntries::DirectoryEntries(FATDriver& driver, uint32_t first_cluster)
    : driver_(driver), first_cluster_(first_cluster) {
  Load();
}

// Pages that are known stay: they may have changed, and files are open in them.
void DirectoryEntries::Load() {
  const fat::Layout& layout = driver_.layout();
  std::vector<uint64_t> places;
  Common::Error damage;
  uint32_t sectors = layout.cluster_size, last_cluster = 0;
  // Without FAT32, the root lies in fixed sectors right before the data. With it, 0 stands for the
  // cluster that the layout names, and the root is a chain like any other.
  if (first_cluster_ == 0 && !driver_.IsFat32()) {
    sectors = layout.root_directory_sectors;
    places.push_back(layout.DataStart() - sectors);
  } else {
    const uint32_t start = first_cluster_ != 0 ? first_cluster_ : layout.root_cluster;
    const FATDriver::DirectoryChain chain = driver_.GetDirectoryChain(start);
    for (const uint32_t cluster : chain.clusters) places.push_back(driver_.SectorOf(cluster));
    damage = chain.damage;
    // Stays 0 for the fixed root and for a chain that could not be followed to its end, where a
    // new cluster could not be linked behind the true last one. CanGrow then refuses.
    if (!places.empty() && !damage) last_cluster = chain.clusters.back();
  }
  // The unread rest takes one page. With four pages known and a chain that now breaks off after
  // two clusters, three would be left, so this throws while the old pages are still untouched.
  if (damage && places.size() + 1 < pages_.size()) throw damage;  // more was known before

  // Pages are kept as long as they agree with the chain from its start. From the first difference
  // on they are replaced, so clusters that an undone change had added drop out here.
  const auto known = std::ranges::mismatch(places, pages_, {}, {}, &Page::first_sector).in1;
  std::vector<Page> more;
  for (auto place = known; place != places.end(); ++place) {
    more.push_back(ReadPage(*place, sectors));
  }
  // As if the rest were a cluster that cannot be read.
  if (damage) more.emplace_back(0, sectors, layout.sector_size, damage);
  const auto kept = known - places.begin();
  // All reading is done by now, so a failure there leaves the old pages as they were. The room is
  // reserved before anything is erased.
  pages_.reserve(kept + more.size());
  pages_.erase(pages_.begin() + kept, pages_.end());
  std::ranges::move(more, std::back_inserter(pages_));
  // With 8 sectors of 512 bytes, for example, 8 * 16 = 128 entries.
  page_entries_ = sectors * SectorEntries();
  last_cluster_ = last_cluster;
  undone_ = driver_.undone();
}

// Tries the whole page as one block and goes sector by sector only after a failed read. Other
// errors pass through to the caller.
DirectoryEntries::Page DirectoryEntries::ReadPage(uint64_t first_sector, uint32_t sectors) {
  try {
    return {first_sector, driver_.GetBlock(first_sector, sectors)};
  } catch (const Common::Error& error) {
    if (!error.Is(file_errors::kReadFailed)) throw;
    Page page(first_sector, sectors, driver_.SectorSize(), error);
    ReadMissing(page);
    return page;
  }
}

// Leaves alone a page that is whole, and the one with sector 0, which stands for no known place on
// the volume. The answer is true as soon as one sector was gained, even if others are still
// missing.
bool DirectoryEntries::ReadMissing(Page& page) {
  if (!page.damage || page.first_sector == 0) return false;
  const uint32_t size = driver_.SectorSize();
  // Only a failed read counts as "still missing", and the latest one becomes the page's damage.
  // Any other error leaves the method.
  const auto succeeds = [&](auto read) {
    try {
      read();
      return true;
    } catch (const Common::Error& error) {
      if (!error.Is(file_errors::kReadFailed)) throw;
      page.damage = error;
      return false;
    }
  };
  const size_t found = std::erase_if(page.missing, [&](uint32_t sector) {
    return succeeds(
        [&] { driver_.ReadSectors(&page.readable[sector * size], page.first_sector + sector, 1); });
  });
  // Changes need a block, not a copy, so once all sectors were read the page is replaced by one,
  // which also clears the damage. If that fails, nothing is missing but the damage stays: all
  // entries can be read, yet BeginChange refuses.
  if (page.missing.empty()) {
    const auto sectors = static_cast<uint32_t>(page.readable.size() / size);
    succeeds([&] { page = {page.first_sector, driver_.GetBlock(page.first_sector, sectors)}; });
  }
  return found > 0;
}

// Goes through all pages, not just up to the first gain. If the chain itself broke off because of
// a failed read, Load then follows it again.
bool DirectoryEntries::ReadMissing() {
  bool has_more = false;
  for (Page& page : pages_) has_more |= ReadMissing(page);
  const auto ends_early = [&] {
    return !pages_.empty() && pages_.back().damage.Is(file_errors::kReadFailed) &&
           pages_.back().first_sector == 0;
  };
  if (!ends_early()) return has_more;
  const size_t known = pages_.size();
  Load();
  // The number of pages alone does not tell: two clusters and the page for the unread rest are
  // three, and so are three clusters when the third proves to be the last. Then the chain no
  // longer ends early.
  return has_more || pages_.size() > known || !ends_early();
}

// Looks for an overlap of [first, end) with the entries of a missing sector. If sector 1 of the
// first page is missing, at 16 entries each, those are 16 to 31: [10, 16) is whole, [10, 17) is
// not. The range may reach behind the last page.
Common::Error DirectoryEntries::DamageWithin(uint32_t first, uint32_t end) const {
  for (uint32_t i = first / page_entries_; i < pages_.size() && i * page_entries_ < end; ++i) {
    for (const uint32_t sector : pages_[i].missing) {
      const uint32_t missing = i * page_entries_ + sector * SectorEntries();
      if (missing < end && missing + SectorEntries() > first) return pages_[i].damage;
    }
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
    // The label's bit is also set in the parts of a long name, so this one test skips both.
    if (data[0] == entry::kDeleted || data[0] == '.' || (attributes & fat::kLabel) != 0) continue;
    // An empty file has nothing stored that the driver could be asked about, so it is always
    // shown.
    const bool has_object = entry::kSize.Get(data) != 0 || (attributes & fat::kDirectory) != 0;
    if (!has_object || driver_.IsShown(GetFirstCluster(index))) return index;
  }
  // The search ended without an entry, at the end mark or behind the last page. Only missing
  // sectors before that point matter, but those from the very start on, not just from the given
  // index.
  if (const Common::Error damage = DamageWithin(0, index)) throw damage;  // there may be others
  return {};
}

// An entry that is found ahead of the damage is returned without complaint. Only a search that
// ends in an error leads to another reading, and it is repeated once, provided that more could be
// read.
template <typename Condition>
DirectoryEntries::OptionalIndex DirectoryEntries::FindIf(Condition is_wanted) {
  const auto find = [&] {
    OptionalIndex i = NextVisible(0);
    while (i && !is_wanted(*i)) i = NextVisible(*i + 1);
    return i;
  };
  try {
    return find();
  } catch (const Common::Error&) {
    if (!ReadMissing()) throw;
  }
  return find();
}

DirectoryEntries::OptionalIndex DirectoryEntries::Find(const fat::ShortName& name) {
  return FindIf(
      [&](uint32_t i) { return std::ranges::equal(name, std::span((*this)[i], name.size())); });
}

DirectoryEntries::OptionalIndex DirectoryEntries::Find(std::u16string_view name) {
  // Short names are compared first, but a miss does not settle it: an entry may carry a name of
  // this form as its long one.
  if (const auto short_name = ToShortName(name)) {
    if (const OptionalIndex found = Find(*short_name)) return found;
  }
  const std::u16string upper = ToUpper(name);
  return FindIf([&](uint32_t i) {
    const std::u16string long_name = GetLongName(i);
    // Comparing the lengths first spares converting names that cannot match. This counts on
    // ToUpper keeping the length.
    return !long_name.empty() && long_name.size() == upper.size() && ToUpper(long_name) == upper;
  });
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

// Goes backwards from the short entry, where part 1 must come first, and ends at the part with the
// mark kLastPart. With the short entry at 5, part 1 at 4 and a marked part 2 at 3, the answer is
// 2. A gap, a wrong number or checksum, or the start of the directory before that mark gives 0:
// half a long name counts as none.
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
  // The outermost entries decide for all between them. At 16 entries a sector, {14, 15} and {16,
  // 17} are not together, since 14 / 16 is 0 and 17 / 16 is 1. The same place given twice asks
  // whether it crosses a border itself.
  return std::min(a.first, b.first) / SectorEntries() ==
         std::max(a.index, b.index) / SectorEntries();
}

bool DirectoryEntries::AreInOnePage(const Place& a, const Place& b) const {
  return std::min(a.first, b.first) / page_entries_ == std::max(a.index, b.index) / page_entries_;
}

// The count must be at least 1. A page that was read in pieces may be replaced by a whole block
// here, so pointers taken from operator[] before this call must not be used after it.
void DirectoryEntries::BeginChange(uint32_t first, uint32_t change_count) {
  // Whoever chose a place that could not be read chose it because it looked deleted.
  if (const Common::Error damage = DamageWithin(first, first + change_count)) throw damage;
  const uint32_t first_page = first / page_entries_;
  const uint32_t last_page = (first + change_count - 1) / page_entries_;
  const auto pages = std::span(pages_).subspan(first_page, last_page - first_page + 1);
  for (Page& page : pages) {
    ReadMissing(page);
    if (page.damage) throw page.damage;
  }
  for (const Page& page : pages) driver_.PrepareBlockWrite(page.block);  // it may write the others
  // Marked only when all pages are prepared, so that a failure up to here leaves none of them
  // marked.
  for (const Page& page : pages) page.block.MarkDirty();
}

std::vector<uint8_t> DirectoryEntries::MakeNamed(std::u16string_view name, OptionalIndex replaced,
                                                 const OptionalShortName& short_name) {
  if (name.size() > kLongestName) Fail(Here(), file_errors::kCreateFailed);
  const ShortNameBasis basis = MakeShortNameBasis(name);
  // An empty long name yields the short entry alone. A given short name is taken as it is; whether
  // another entry has it is for the caller to know.
  std::vector<uint8_t> entries =
      MakeEntries(basis.needs_long_name ? name : std::u16string_view(),
                  short_name ? *short_name : MakeShortName(basis, replaced));
  driver_.NameComes(first_cluster_, ToUpper(name));
  driver_.NameComes(first_cluster_, fat::DisplayName(&entries[entries.size() - kEntrySize]));
  return entries;
}

// Reads the names from the entry itself, so it has to run before they are overwritten or marked as
// deleted.
void DirectoryEntries::NamesLeave(uint32_t index) {
  driver_.NameLeaves(first_cluster_, ToUpper(GetLongName(index)));
  driver_.NameLeaves(first_cluster_, ToUpper(fat::DisplayName((*this)[index])));
}

uint32_t DirectoryEntries::Add(std::u16string_view name, OptionalIndex replaced,
                               const OptionalShortName& short_name, const Preparation& prepare) {
  // Insert has begun the change of the page where the short entry lies, so the times, and whatever
  // callers set right afterwards, need no BeginChange of their own.
  const uint32_t index = Insert(MakeNamed(name, replaced, short_name), prepare);
  const int64_t now = CurrentTimeMilliseconds();
  SetTimes((*this)[index], {now, now, now});
  return index;
}

bool DirectoryEntries::RenameInPlace(uint32_t index, std::u16string_view name, Most most) {
  const std::vector<uint8_t> entries = MakeNamed(name, index);
  const auto parts = static_cast<uint32_t>(entries.size() / kEntrySize) - 1;
  // The parts would have to begin before the directory's first entry.
  if (parts > index) return false;
  const Place present = PlaceOf(index), wanted{index - parts, index};
  const bool is_small =
      most == Most::kSector ? AreTogether(present, wanted) : AreInOnePage(present, wanted);
  if (!is_small) return false;
  // A longer name needs more room in front, which must already be free.
  for (uint32_t i = wanted.first; i < present.first; ++i) {
    if ((*this)[i][0] != entry::kDeleted) return false;
  }
  NamesLeave(index);
  const uint32_t first = std::min(present.first, wanted.first);
  BeginChange(first, index - first + 1);
  // A shorter name leaves parts over. With the entry at 9, three old parts from 6 on and one new
  // one, 6 and 7 are deleted here and 8 is overwritten.
  for (uint32_t i = first; i < wanted.first; ++i) (*this)[i][0] = entry::kDeleted;
  std::ranges::copy(std::span(entries).first(parts * kEntrySize), (*this)[wanted.first]);
  fat::SetName((*this)[index], fat::GetName(&entries[parts * kEntrySize]));
  // These flags described the old short name and would show the new one in the wrong case.
  entry::kLetterCase.Set((*this)[index], 0);
  return true;
}

// The limit is 65536 entries: with 128 in a page, the 512th page is the last one allowed.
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
  // The new cluster's own entry must be stored before the chain leads to it. In one sector, both
  // are stored by the same write.
  if (!driver_.table().AreTogether(*cluster, last_cluster_)) driver_.KeepOrder();
  driver_.table().SetEntry(last_cluster_, *cluster);
  last_cluster_ = *cluster;
}

uint32_t DirectoryEntries::Insert(const std::vector<uint8_t>& entries, const Preparation& prepare) {
  const auto needed = static_cast<uint32_t>(entries.size() / kEntrySize);
  // Deleted entries in a row, or what lies behind the last one in use.
  uint32_t first, end;
  do {
    // A used entry restarts the row behind it. For three entries and the row used, deleted, used,
    // deleted, deleted, deleted, `first` ends at 3 and `end` at 6.
    for (first = end = 0; end < count() && end - first < needed; ++end) {
      const uint8_t mark = (*this)[end][0];
      if (mark == entry::kEndOfDirectory) break;
      if (mark != entry::kDeleted) first = end + 1;
    }
  } while (DamageWithin(first, first + needed + 1) && ReadMissing());
  // The row was cut short by the end mark or the last page. Everything from `first` on is free
  // then, and what is lacking comes from new pages.
  const bool at_end = end - first < needed;
  while (first + needed > count()) AddPage();
  const uint32_t behind = first + needed;
  // The new entries overwrite the old end mark, and behind it may stand remains of earlier ones.
  // If they end with the last page, no mark is needed.
  if (at_end && behind < count() && (*this)[behind][0] != entry::kEndOfDirectory) {
    BeginChange(behind);
    std::fill_n((*this)[behind], kEntrySize, entry::kEndOfDirectory);
    driver_.KeepOrder();  // nobody may read on behind the new entries
  }
  if (prepare) prepare({first, behind - 1});

  for (uint32_t i = 0; i < needed; ++i) {
    // At a page's border, the page before is stored first. If the new entries begin right on it,
    // this matters only at the directory's end; index 0 has no page before it.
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
    // The next part lies in the sector before. With the short entry at 17 and parts at 16 and 15,
    // this happens after 16.
    if (parts > 1 && index % SectorEntries() == 0) driver_.KeepOrder();
  }
}

void DirectoryEntries::DeleteLongName(uint32_t index) {
  NamesLeave(index);
  // Starts with the part farthest away, which bears kLastPart. Once it is gone,
  // CountLongNameEntries finds no long name, so stopping half way does no harm to the short entry.
  for (uint32_t i = PlaceOf(index).first; i < index; ++i) {
    BeginChange(i);
    (*this)[i][0] = entry::kDeleted;
  }
}

void DirectoryEntries::SetShortName(uint32_t index, const fat::ShortName& name) {
  // Counted before the name changes, as the parts still carry the old checksum. Without the new
  // one they would no longer count as its long name.
  const uint32_t parts = CountLongNameEntries(index);
  BeginChange(index - parts, parts + 1);
  fat::SetName((*this)[index], name);
  for (uint32_t part = 1; part <= parts; ++part) {
    entry::kChecksum.Set((*this)[index - part], fat::NameChecksum(name));
  }
}

// --- Short names --------------------------------------------------------------------------------

fat::ShortName DirectoryEntries::MakeShortName(const ShortNameBasis& basis, OptionalIndex except) {
  // Not searched for here: CreateFile, CreateDirectory and Rename have looked for the name itself
  // before they come this far.
  if (basis.lossless) return basis.name;
  // Blanks the rest of the first eight characters and leaves the extension: "LONGNAME" at position
  // 6 becomes "LONGNA~ ", and the digit goes to position 7.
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
  // This tail takes six characters, so its position may be 2 at most. After "AB", number 0x1A2F
  // and digit 1 give "AB~1A2F1".
  name = with_tail(basis.long_tail_position);
  uint8_t random[2];
  GenerateRandom(random, /*strong=*/false);
  for (uint32_t i = 0; i < kNumbers; ++i) {
    // Counts on from a random start with wrap-around, so each of the 32768 numbers is tried once
    // before giving up.
    const uint32_t number = (LoadLe<uint16_t>(random) + i) % kNumbers;
    for (uint32_t digit = 0; digit < 4; ++digit) {
      name[basis.long_tail_position + 1 + digit] =
          static_cast<uint8_t>("0123456789ABCDEF"[number >> (12 - 4 * digit) & 15]);
    }
    if (ChooseTailDigit(name, basis.long_tail_position + 5, except)) return name;
  }
  Fail(Here(), file_errors::kCreateFailed);
}

// One pass over the directory notes which of the nine digits are taken, by putting each entry's
// digit into `name` and comparing the whole. On success `name` holds the lowest free one. The
// entry `except` does not count, so its name may be taken over.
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
