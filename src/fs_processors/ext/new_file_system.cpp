#include "fs_processors/ext/new_file_system.h"

#include "fs_formats/ext/directory_entry.h"
#include "fs_formats/ext/name_hash.h"
#include "fs_processors/ext/inode_tables.h"
#include "fs_processors/ext/metadata_places.h"
#include "fs_processors/ext/new_inode.h"
#include "fs_processors/ext/new_journal.h"
#include "fs_processors/ext/volume_bitmaps.h"
#include "kernel/random.h"

namespace resizer {

namespace superblock = ext::superblock;
namespace inode = ext::inode;

namespace {

constexpr uint32_t kLostAndFound = 10;

class NewFileSystem {
 public:
  NewFileSystem(ExtVolume& volume, const ExtTarget& layout)
      : volume_(volume), layout_(layout), used_(PlaceMetadata(volume)), allocator_(used_) {}

  void Run() {
    FillSuperblock();
    NewJournal journal;
    if (layout_.new_journal_blocks > 0) {
      journal = AllocateJournal(volume_, allocator_, layout_.new_journal_blocks,
                                layout_.new_journal_mapping);
    }
    Bitmap inodes(volume_.geometry().InodeCount());
    inodes.SetRange(0, kLostAndFound + 1, true);
    WriteBitmaps(volume_, used_, inodes);
    for (uint32_t group = 0; group < volume_.geometry().group_count; ++group) {
      if (volume_.descriptors().HasFlag(group, ext::descriptor::kInodeBitmapUnused)) continue;
      ClearTable(volume_, group, {0, volume_.geometry().InodeTableBlocks()});
    }
    WriteDirectories();
    if (!journal.blocks.empty()) WriteJournal(volume_, journal);
    BackUpJournalInode(volume_);
    volume_.WriteAllGroupHeads();
  }

 private:
  void FillSuperblock() {
    constexpr uint32_t kHalfYear = 180 * 24 * 60 * 60;
    ext::Superblock& to = volume_.superblock();
    to.Set(superblock::kMostMounts, uint16_t{20});
    to.Set(superblock::kOnError, superblock::kContinue);
    to.Set(superblock::kCheckInterval, kHalfYear);
    to.Set(superblock::kReservedBlocks, layout_.geometry.block_count / 20);
    to.Set(superblock::kCreationTime, to.Get(superblock::kWriteTime));
    to.Set(superblock::kHashVersion, static_cast<uint8_t>(ext::NameHash::kHalfMd4));
    to.Set(superblock::kFlags, superblock::kSignedHash);
    GenerateRandom(std::span(to.bytes).subspan<superblock::kHashSeed, 16>(), false);
  }

  void WriteDirectories() {
    const uint32_t root = ext_inodes::kRoot;
    const uint32_t size = volume_.block_size();
    AlignedBuffer block(size);
    const auto add = [&](size_t position, uint32_t target, uint32_t length, std::string_view name) {
      const uint8_t type =
          volume_.superblock().Has(ext::kFileTypes) ? ext::DirectoryEntry::kDirectory : 0;
      ext::DirectoryEntry{target + 1, length, type, name}.Store(block, position);
    };
    add(0, root, 12, ".");
    add(12, root, 12, "..");
    add(24, kLostAndFound, size - 24, "lost+found");
    WriteDirectory(root, 0755, 3, block);

    std::ranges::fill(std::span<uint8_t>(block), 0);
    add(0, kLostAndFound, 12, ".");
    add(12, root, size - 12, "..");
    WriteDirectory(kLostAndFound, 0700, 2, block);
    volume_.descriptors().Set(0, ext::descriptor::kUsedDirectories, 2);
  }

  void WriteDirectory(uint32_t number, uint16_t permissions, uint16_t links,
                      const AlignedBuffer& contents) {
    const uint64_t block = directories_[number == ext_inodes::kRoot ? 0 : 1];
    volume_.WriteBlocks(block, 1, contents.data());
    std::vector<uint8_t> record =
        MakeInode(volume_, inode::kDirectory | permissions, links, volume_.block_size());
    volume_.SetBlockCount(record.data(), 1);
    StoreLe(&record[inode::kBlockMap], static_cast<uint32_t>(block));
    volume_.WriteInode(number, record);
  }

  ExtVolume& volume_;
  const ExtTarget& layout_;
  Bitmap used_;
  ExtBlockAllocator allocator_;
  const std::vector<uint64_t> directories_ = allocator_.Take(2);
};

}  // namespace

void WriteNewFileSystem(ExtVolume& volume, const ExtTarget& layout) {
  NewFileSystem(volume, layout).Run();
}

}  // namespace resizer
