/*
 * Reads and changes the chain of variable-length records that fills each block of a directory.
 * Lookups ask the hash index for candidate blocks where it can be used, else they walk all blocks;
 * either way Scan does the walking and decides what counts as damage. An entry is added in two
 * steps: Reserve checks the name and finds room, then Put on the resulting Place writes the
 * record, and the directory must not change otherwise in between. Removal only zeroes an inode
 * number, so records keep their places. The index is not maintained: Reserve switches it off.
 * FindRoom remembers which blocks are full, and Remove resets that memory.
 */
#include "fs_drivers/ext/directory_entries.h"

#include <algorithm>

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/failure.h"
#include "fs_formats/ext/directory_index.h"
#include "fs_formats/ext/name_hash.h"
#include "kernel/text/utf.h"

namespace extfs {

using ext::DirectoryEntry;

namespace {

// Counted in bytes of UTF-8, not in characters: 128 letters of two bytes each are already too
// long.
constexpr size_t kLongestName = 255;

// Rounds up to a multiple of four. With the 8-byte head of ext, a name of 1 byte takes 12 bytes,
// and one of 5 takes 16.
uint32_t RecordSize(size_t name_length) {
  return static_cast<uint32_t>(DirectoryEntry::kHeadSize + name_length + 3) & ~3u;
}

// What of a record its own entry needs.
uint32_t UsedSize(const DirectoryEntry& entry) {
  // An unused record needs nothing, so its whole length counts as room.
  return entry.inode == 0 ? 0 : RecordSize(entry.name.size());
}

// Without the file type feature the byte must be 0, because it is then the high half of a 16-bit
// name length.
uint8_t TypeIn(const ExtfsInode& inode) {
  const bool has_types = inode.driver().superblock().Has(ext::kFileTypes);
  return has_types ? DirectoryEntry::TypeFor(inode.GetType()) : 0;
}

// Throws when the record cannot be read. The walks below rely on its length to get to the next
// one.
DirectoryEntry ReadRecord(const BlockRef& block, size_t offset) {
  const auto entry = DirectoryEntry::Read(block.bytes(), offset);
  RequireSound(entry.has_value(), Here());
  return *entry;
}

// What a node says of a hash. A block may hold only some of its names; then the next goes on.
std::vector<uint32_t> BlocksFor(const ext::IndexNode& node, uint32_t hash) {
  // The search begins at the second entry because the first one covers everything below the
  // second's hash and has none of its own. The block wanted is that of the last entry not above
  // the hash: with 0x100 and 0x200 after the first entry, 0x180 leads to the block of 0x100, and
  // 0x80 to the first. The node must have at least one entry.
  auto entry = std::upper_bound(
      node.entries.begin() + 1, node.entries.end(), hash,
      [](uint32_t value, const ext::IndexNode::Entry& other) { return value < other.hash; });
  std::vector<uint32_t> blocks{std::prev(entry)->block};
  // The lowest bit of an entry's hash marks a block that continues the names of the block before.
  // For hash 0x200, the entries 0x200 and 0x201 both count.
  for (; entry != node.entries.end() && entry->hash == (hash | 1); ++entry) {
    blocks.push_back(entry->block);
  }
  return blocks;
}

// One more block at the end, which begins with these records.
BlockRef AppendBlock(ExtfsInode& directory, std::initializer_list<DirectoryEntry> entries) {
  ExtfsDriver& driver = directory.driver();
  const uint32_t block_size = driver.block_size();
  const uint64_t size = directory.GetSize();
  // Keeps the size within 32 bits. It is tested before the allocation, so a refusal leaves no
  // block to give back.
  if ((size + block_size) >> 32 != 0) Fail(Here(), file_errors::kDiskFull);
  const uint64_t number = driver.block_allocator().Allocate(1).first;
  const BlockRef block = driver.MakeBlock(number);
  // The lengths of the entries have to add up to the block size, because readers follow them to
  // the end of the block.
  size_t offset = 0;
  for (const DirectoryEntry& entry : entries) {
    entry.Store(block.bytes(), offset);
    offset += entry.length;
  }
  directory.location().MapWritten(size / block_size, number, 1, size + block_size);
  return block;
}

}  // namespace

DirectoryEntries::DirectoryEntries(InodeRef directory) : directory_(std::move(directory)) {
  const uint64_t size = directory_->GetSize();
  // Whole blocks, and at least one: the walks here step by blocks and would otherwise run past the
  // end.
  RequireSound(directory_->IsDirectory() && size > 0 && size % driver().block_size() == 0, Here());
}

// The second record gets all the rest, which later entries are cut from. In a block of 4096 bytes
// "." takes 12 and ".." 4084. Both name directories, so one type serves both.
void DirectoryEntries::Initialize(ExtfsInode& directory, const ExtfsInode& parent) {
  const uint32_t own_size = RecordSize(1);
  const uint32_t rest = directory.driver().block_size() - own_size;
  const uint8_t type = TypeIn(directory);
  AppendBlock(directory,
              {{directory.number(), own_size, type, "."}, {parent.number(), rest, type, ".."}});
}

// --- Searches -----------------------------------------------------------------------------------

BlockRef DirectoryEntries::GetBlock(uint64_t position) const {
  // Takes any position inside the block. A directory has no holes, so a block without data is
  // damage.
  const BlockRun run = directory_->MapBlock(position / driver().block_size());
  RequireSound(run.HasData(), Here());
  return driver().GetBlock(run.physical);
}

// Inode numbers start at 1, so the count itself is still a valid number, and the index is the
// number less one. Only "." can be checked against this directory.
bool DirectoryEntries::IsSound(const DirectoryEntry& entry) const {
  return entry.inode <= driver().geometry().InodeCount() && !entry.name.empty() &&
         entry.name.find('/') == entry.name.npos && entry.name.find('\0') == entry.name.npos &&
         (entry.name != "." || entry.inode == directory_->number());
}

// Walks the records of a range. `from` must be the start of a record, since nothing but the
// lengths tells where records begin. An error costs the rest of its block: it is noted, and the
// walk goes on at the next block, where a record is known to begin.
template <typename Accept>
std::optional<Entry> DirectoryEntries::Scan(uint64_t from, uint64_t to, Common::Error& damage,
                                            Accept accept) const {
  const uint32_t block_size = driver().block_size();
  const auto note = [&](const Common::Error& found) {
    if (!damage) damage = found;
  };
  to = std::min(to, directory_->GetSize());
  for (uint64_t position = from; position < to;) {
    uint64_t end = position - position % block_size + block_size;
    try {
      // Only damage makes a hole, and then one of any size.
      const BlockRun run = directory_->MapBlock(position / block_size);
      // Passes a hole in one step instead of failing once for each block. At position 4096 with
      // blocks of 4096, a hole of 3 blocks moves the end from 8192 to 16384. GetBlock then throws,
      // and the handler continues from there.
      if (!run.HasData()) end += (run.count - 1) * block_size;
      const BlockRef block = GetBlock(position);
      while (position < end) {
        const DirectoryEntry entry = ReadRecord(block, position % block_size);
        const uint64_t next = position + entry.length;
        // `accept` is asked before the entry is checked, so a search by name takes note of an
        // unsound entry only when it bears that name.
        if (entry.inode != 0 && accept(entry)) {
          if (!IsSound(entry)) {
            note(Common::Error(Here(), file_errors::kFileCorrupted));
          } else if (!driver().IsFilteredOut(entry.inode - 1) &&
                     !driver().folder_moves().IsHidden(*directory_, position)) {
            return Entry{entry.inode - 1, entry.type, std::string(entry.name), position, next};
          }
        }
        position = next;
      }
    } catch (const Common::Error& error) {
      note(error);
      position = end;
    }
  }
  return std::nullopt;
}

std::optional<Entry> DirectoryEntries::FindNext(uint64_t position, Common::Error& damage) const {
  return Scan(position, directory_->GetSize(), damage, [](const DirectoryEntry&) { return true; });
}

// A found entry counts more than damage elsewhere in the range. Without one, damage is thrown,
// because the name may have been in the part that was not readable.
std::optional<Entry> DirectoryEntries::Search(std::string_view name, uint64_t from,
                                              uint64_t to) const {
  Common::Error damage;
  auto entry =
      Scan(from, to, damage, [&](const DirectoryEntry& each) { return each.name == name; });
  if (!entry && damage) throw damage;
  return entry;
}

std::optional<Entry> DirectoryEntries::Find(std::string_view name, uint64_t near) const {
  const uint64_t block_size = driver().block_size();
  if (near > 0) {
    // Rounding down gives the start of a record, and the whole block is searched. With blocks of
    // 4096, a hint of 5000 searches 4096 to 8192.
    const uint64_t start = near - near % block_size;
    if (auto entry = Search(name, start, start + block_size)) return entry;
  }
  std::optional<std::vector<uint32_t>> blocks;
  try {
    blocks = LookUpIndex(name);
  } catch (const Common::Error&) {  // the name may be found without it
  }
  if (!blocks) return Search(name, 0, directory_->GetSize());
  // A usable index is final: when the name is in none of its blocks, the others are not searched.
  for (const uint64_t block : *blocks) {
    if (auto entry = Search(name, block * block_size, (block + 1) * block_size)) return entry;
  }
  return std::nullopt;
}

std::optional<std::vector<uint32_t>> DirectoryEntries::LookUpIndex(std::string_view name) const {
  const ext::Superblock& superblock = driver().superblock();
  const uint64_t block_size = driver().block_size();
  if ((directory_->Get(ext::inode::kFlags) & ext::inode::kIndexedDirectory) == 0) {
    return std::nullopt;
  }
  // These two are in the first block and are not found by hash.
  if (name == "." || name == "..") return std::vector<uint32_t>{0};
  const auto root = ext::IndexNode::ReadRoot(GetBlock(0).bytes());
  if (!root) return std::nullopt;
  const auto hash = ext::HashName(name, ext::SelectHashVersion(superblock, root->hash_version),
                                  superblock.HashSeed());
  if (!hash) return std::nullopt;

  std::vector<uint32_t> blocks = BlocksFor(*root, *hash);
  // A block behind the end of the directory shows that the index is wrong. It is then ignored as a
  // whole, and Find walks the directory.
  const auto is_inside = [&](uint32_t block) { return block < directory_->GetSize() / block_size; };
  if (!std::ranges::all_of(blocks, is_inside)) return std::nullopt;
  if (root->levels == 0) return blocks;

  std::vector<uint32_t> leaves;
  // Here the blocks from the root hold nodes, not names. Several can apply when equal hashes run
  // across a border, so the leaves of all of them are collected.
  for (const uint32_t block : blocks) {
    const auto node = ext::IndexNode::Read(GetBlock(block * block_size).bytes());
    if (!node) return std::nullopt;
    std::ranges::copy(BlocksFor(*node, *hash), std::back_inserter(leaves));
  }
  if (!std::ranges::all_of(leaves, is_inside)) return std::nullopt;
  return leaves;
}

// --- Changes ------------------------------------------------------------------------------------

DirectoryEntries::Place DirectoryEntries::Reserve(std::u16string_view name) {
  std::string bytes = WideToUtf8(name);
  const bool is_name = !bytes.empty() && bytes.size() <= kLongestName && bytes != "." &&
                       bytes != ".." && name.find(u'/') == name.npos &&
                       name.find(u'\0') == name.npos;
  if (!is_name) Fail(Here(), file_errors::kCreateFailed);
  // A damaged index might not lead to it.
  if (Search(bytes, 0, directory_->GetSize())) Fail(Here(), file_errors::kAlreadyExists);

  Place place = FindRoom(std::move(bytes));
  const uint32_t flags = directory_->Get(ext::inode::kFlags);
  // The flag is cleared ahead of the entry that Put writes. From then on LookUpIndex answers
  // nothing for this directory, and each lookup without a good hint walks it from the start.
  if ((flags & ext::inode::kIndexedDirectory) != 0) {  // the index would not know of the entry
    directory_->Set(ext::inode::kFlags, flags & ~ext::inode::kIndexedDirectory);
    driver().KeepOrder();
  }
  directory_->Touch({ext::kModified, ext::kChanged, ext::kAccessed});
  return place;
}

// Takes the first block with room, or appends one. Blocks known to be full for some size are full
// for larger ones too. If a search for 16 bytes stopped at 8192, one for 24 starts there and
// leaves the memory as it is, while one for 12 starts at 0 and replaces it.
DirectoryEntries::Place DirectoryEntries::FindRoom(std::string name) {
  const uint32_t needed = RecordSize(name.size());
  Place place;
  place.name_ = std::move(name);
  // Undone changes may have given room back or taken blocks away, and the remembered position
  // could then lie behind the end.
  if (undone_ != driver().undone()) full_until_ = 0;
  undone_ = driver().undone();
  uint64_t start = needed >= full_for_ ? full_until_ : 0;
  const uint64_t end = directory_->GetSize();
  while (start < end && !FindRoomIn(start, needed, place)) start += driver().block_size();
  if (needed <= full_for_) {
    full_for_ = needed;
    full_until_ = start;
  }
  place.start_ = start;
  if (start == end) {
    // The new block is one unused record of full length, which Put then takes over entirely.
    place.block_ = AppendBlock(*directory_, {{0, driver().block_size(), 0, {}}});
    place.offset_ = 0;
  }
  return place;
}

// On success the place stands on the record that has the room. In a fresh directory of one
// 4096-byte block that is "..", which uses 12 of its 4084 bytes and leaves 4072.
bool DirectoryEntries::FindRoomIn(uint64_t start, uint32_t needed, Place& place) const {
  place.block_ = GetBlock(start);
  for (place.offset_ = 0; place.offset_ < driver().block_size();) {
    const DirectoryEntry entry = ReadRecord(place.block_, place.offset_);
    if (entry.length - UsedSize(entry) >= needed) return true;
    place.offset_ += entry.length;
  }
  return false;
}

void DirectoryEntries::Place::Put(const ExtfsInode& inode) {
  inode.driver().PrepareBlockWrite(block_);
  const std::span<uint8_t> bytes = block_.bytes();
  DirectoryEntry host = ReadRecord(block_, offset_);
  // The new record takes what the host does not need, and the host shrinks to what it uses, so the
  // lengths still fill the block: 4084 becomes 12 + 4072. An unused host has `used` 0 and is
  // overwritten, its full length kept.
  const uint32_t used = UsedSize(host);
  DirectoryEntry{inode.number(), host.length - used, TypeIn(inode), name_}.Store(bytes,
                                                                                 offset_ + used);
  if (used > 0) DirectoryEntry::kLength.Set(&bytes[offset_], static_cast<uint16_t>(used));
  block_.MarkDirty();
}

bool DirectoryEntries::Place::IsBeside(const Entry& entry) const {
  return entry.position >= start_ && entry.position - start_ < block_.bytes().size();
}

void DirectoryEntries::Remove(const Entry& entry) {
  Redirect(entry, 0);
  // The freed record may lie in a block that was remembered as full.
  full_until_ = 0;
}

void DirectoryEntries::Replace(const Entry& entry, Place& place, const ExtfsInode& inode) {
  // The place may have been cut from the very record that goes. Put leaves the start and inode
  // number of that record alone, so Remove still finds it at its position.
  place.Put(inode);
  Remove(entry);
  driver().KeepOrder(place.block_.first_sector(), 1);
}

// Number 0 makes the record unused. Name, length and type byte stay as they are, and the entry's
// position must still be that of its record.
void DirectoryEntries::Redirect(const Entry& entry, uint32_t number) {
  const BlockRef block = GetBlock(entry.position);
  driver().PrepareBlockWrite(block);
  DirectoryEntry::kInode.Set(&block.bytes()[entry.position % driver().block_size()], number);
  block.MarkDirty();
}

}  // namespace extfs
