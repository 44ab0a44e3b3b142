// The entries of a directory on a FAT volume, 32 bytes each: in the clusters of a chain or, for the
// root of FAT12 and FAT16, in a fixed place.
//
// Entries are known by their index. The short entry of a file or directory carries everything but
// the long name, whose parts stand in front of it: "an entry" is the short one.
//
// Of a damaged directory, all that can be read is there, and what cannot be looks deleted. Who
// looks for an entry behind the last one that was found hears of the damage; but as it may have
// been a moment's failure, what is missing is read once more before.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "fs_drivers/fat/fat_driver.h"
#include "fs_drivers/fat/short_names.h"

class DirectoryEntries {
 public:
  using OptionalIndex = std::optional<uint32_t>;

  static constexpr uint32_t kMostBytes = 65536 * fat::kEntrySize;

  // Of the directory that starts at a cluster; 0 is the root.
  DirectoryEntries(FATDriver& driver, uint32_t first_cluster);

  // An entry's bytes, valid until something is looked for or changed.
  uint8_t* operator[](uint32_t index) {
    return pages_[index / page_entries_].entries + index % page_entries_ * fat::kEntrySize;
  }
  uint32_t count() const { return page_entries_ * static_cast<uint32_t>(pages_.size()); }
  uint64_t PositionOnVolume(uint32_t index) const;  // in bytes
  // Why not all entries in [first, end) could be read, if so.
  Common::Error DamageWithin(uint32_t first, uint32_t end) const;
  bool IsWholeUpTo(uint32_t index) const { return !DamageWithin(0, index); }
  // Reads what could not be read once more. Answers whether there is more of it than before.
  bool ReadMissing();

  uint32_t GetFirstCluster(uint32_t index) {
    return fat::GetFirstCluster(driver_.layout().kind, (*this)[index]);
  }
  std::u16string GetLongName(uint32_t index);  // empty when there is none

  // Reads the directory again when a change was undone since. All that finds entries does so.
  void Refresh() {
    if (undone_ != driver_.undone()) Load();
  }

  // The first entry that users see, at or after `index`.
  OptionalIndex NextVisible(uint32_t index);
  OptionalIndex Find(std::u16string_view name);  // letter case does not count
  OptionalIndex Find(const fat::ShortName& name);
  std::optional<fat::ShortName> FindLabel();

  // To be called right before entries are changed through operator[]. Throws what is wrong with a
  // cluster that cannot be read whole.
  void BeginChange(uint32_t first, uint32_t count = 1);

  // Where an entry lies with its long name in front of it.
  struct Place {
    uint32_t first;
    uint32_t index;
  };
  Place PlaceOf(uint32_t index) { return {index - CountLongNameEntries(index), index}; }
  // Whether two entries, with their long names, lie in one sector. A write that ends early has
  // stored those before it, and none behind.
  bool AreTogether(const Place& a, const Place& b) const;
  // Whether they are at least stored by one write.
  bool AreInOnePage(const Place& a, const Place& b) const;

  // Makes room for more entries by another cluster, if it may have one.
  bool CanGrow() const;
  void AddPage();

  // Makes an entry with its names and the present time; all else is 0. It may take the short name
  // of `replaced`, which is to be deleted, or gets a given one, which is all when `name` is empty.
  // `prepare` runs when its place is known and still free.
  using Preparation = std::function<void(const Place&)>;
  using OptionalShortName = std::optional<fat::ShortName>;
  uint32_t Add(std::u16string_view name, OptionalIndex replaced = {},
               const OptionalShortName& short_name = {}, const Preparation& prepare = {});
  // Gives an entry this name where it stands, so that it never has two. False, and nothing changes,
  // when there is no room for that, or it would take more than one sector, or `most`.
  enum class Most { kSector, kPage };
  bool RenameInPlace(uint32_t index, std::u16string_view name, Most most = Most::kSector);
  // With the long name. Clusters stay as they are.
  void Delete(uint32_t index);
  void DeleteLongName(uint32_t index);  // of an entry that stays

  // Another short name for an entry with a long one.
  void SetShortName(uint32_t index, const fat::ShortName& name);
  // A short name for `name` that no entry but `except` has.
  fat::ShortName MakeShortName(const ShortNameBasis& basis, OptionalIndex except);

 private:
  // A cluster, or the whole fixed root.
  struct Page {
    Page(uint64_t first, BlockRef whole)
        : first_sector(first), block(std::move(whole)), entries(block.bytes().data()) {}
    Page(uint64_t first, uint32_t sectors, uint32_t sector_size, const Common::Error& why);
    Page(Page&&) = default;  // a copy's entries would be those of the first one
    Page& operator=(Page&&) = default;

    uint64_t first_sector;  // 0: all that lies behind where the table could be followed to
    BlockRef block;
    // In place of a block that cannot be read whole, and why it cannot.
    std::vector<uint8_t> readable;
    Common::Error damage;
    std::vector<uint32_t> missing;  // sectors of it
    uint8_t* entries;               // of either
  };

  void Load();
  Page ReadPage(uint64_t first_sector, uint32_t sectors);
  bool ReadMissing(Page& page);
  template <typename Condition>
  OptionalIndex FindIf(Condition is_wanted);
  uint32_t SectorEntries() const { return driver_.SectorSize() / fat::kEntrySize; }
  std::vector<uint8_t> MakeNamed(std::u16string_view name, OptionalIndex replaced,
                                 const OptionalShortName& short_name = {});
  void NamesLeave(uint32_t index);
  uint32_t CountLongNameEntries(uint32_t index);
  bool ChooseTailDigit(fat::ShortName& name, uint32_t position, OptionalIndex except);
  uint32_t Insert(const std::vector<uint8_t>& entries, const Preparation& prepare);

  FATDriver& driver_;
  const uint32_t first_cluster_;
  uint64_t undone_ = 0;  // changes of the volume, when the pages were read
  std::vector<Page> pages_;
  uint32_t page_entries_ = 0;
  uint32_t last_cluster_ = 0;  // 0: the directory cannot grow
};
