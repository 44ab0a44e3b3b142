// The entries of one directory: found by name, walked in their order, added and removed.
//
// Positions are bytes from the start of the directory. They stay valid as entries come and go:
// records are only ever divided.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "fs_drivers/cached_volume.h"
#include "fs_drivers/ext/inode.h"
#include "fs_formats/ext/directory_entry.h"

namespace extfs {

struct Entry {
  uint32_t inode = 0;  // index
  uint8_t type = 0;    // 0: not told
  std::string name;    // bytes, mostly UTF-8
  uint64_t position = 0;
  uint64_t next = 0;  // where the next record begins

  bool IsDot() const { return name == "." || name == ".."; }
};

class DirectoryEntries {
 public:
  // Throws "file corrupted" for an inode that is no directory.
  explicit DirectoryEntries(InodeRef directory);

  // Makes the first block of a new directory, with its entries for itself and its parent.
  static void Initialize(ExtfsInode& directory, const ExtfsInode& parent);

  const InodeRef& inode() const { return directory_; }

  // The first entry at or behind a position; nothing at the end. Unused records and hidden inodes
  // are passed by, and so is what cannot be read or cannot be right: `damage` tells the first such
  // thing, unless it tells one already.
  std::optional<Entry> FindNext(uint64_t position, Common::Error& damage) const;

  // By name, through the directory's index when it has one. `near` is a position in the block where
  // the entry may be. Throws what is damaged when the name may have been there.
  std::optional<Entry> Find(std::string_view name, uint64_t near = 0) const;

  // Room for one more entry, until the directory changes otherwise.
  class Place {
   public:
    void Put(const ExtfsInode& inode);
    // Whether the entry will be written together with a present one.
    bool IsBeside(const Entry& entry) const;

   private:
    friend class DirectoryEntries;

    BlockRef block_;
    uint64_t start_ = 0;  // of the block, in the directory
    size_t offset_ = 0;   // of the record that has the room, behind its own name when it has one
    std::string name_;
  };
  // Throws "create failed" for what is no name, "already exists" and "disk full".
  Place Reserve(std::u16string_view name);

  void Remove(const Entry& entry);
  // Gives what an entry names the name of a place beside it. Both are written at once, and before
  // the directory's inode from here on: what waits for that finds the old name gone.
  void Replace(const Entry& entry, Place& place, const ExtfsInode& inode);
  // Lets an entry name another inode, by its number.
  void Redirect(const Entry& entry, uint32_t number);

 private:
  ExtfsDriver& driver() const { return directory_->driver(); }
  BlockRef GetBlock(uint64_t position) const;
  bool IsSound(const ext::DirectoryEntry& entry) const;  // of a record that is used
  // The first entry in a range that `accept` takes.
  template <typename Accept>
  std::optional<Entry> Scan(uint64_t from, uint64_t to, Common::Error& damage, Accept accept) const;
  std::optional<Entry> Search(std::string_view name, uint64_t from, uint64_t to) const;
  // The blocks where a name can be. Nothing when there is no index, or none that can be used.
  std::optional<std::vector<uint32_t>> LookUpIndex(std::string_view name) const;
  Place FindRoom(std::string name);
  bool FindRoomIn(uint64_t start, uint32_t needed, Place& place) const;  // in one block

  InodeRef directory_;

  // The blocks before this position have no room for a record of this size.
  uint64_t full_until_ = 0;
  uint32_t full_for_ = ~0u;
  uint64_t undone_ = 0;  // changes of the volume, by then
};

}  // namespace extfs
