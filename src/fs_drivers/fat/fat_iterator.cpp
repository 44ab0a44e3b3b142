/*
 * Walks the visible entries of a FAT directory and describes the one it stands on. Attributes,
 * sizes and times come from the entry at each call, while the names are decoded on first request
 * and dropped by Next. Damage found before or between entries is held back until no further entry
 * follows, so that the readable ones come first.
 */
#include "fs_drivers/fat/entry_times.h"
#include "fs_drivers/fat/fat_directory.h"
#include "kernel/rounding.h"

namespace entry = fat::entry;

FATDriver::FATIterator::FATIterator(std::shared_ptr<FATDirectory> directory, uint32_t index)
    : directory_(std::move(directory)),
      index_(index),
      entry_name_(fat::GetName(Entry())),
      missed_(directory_->entries().DamageWithin(0, index)) {}

bool FATDriver::FATIterator::Next() {
  short_name_.clear();
  long_name_.clear();
  const auto next = directory_->entries().NextVisible(index_ + 1);
  if (!missed_ && next) missed_ = directory_->entries().DamageWithin(index_, *next);
  // The index stays on the last entry here, so that another call throws again instead of reporting
  // a plain end.
  if (missed_ && !next) throw missed_;
  if (!next) return false;
  index_ = *next;
  entry_name_ = fat::GetName(Entry());
  return true;
}

// The index alone proves little, since another file may have taken a freed entry, so the short
// name has to match too.
bool FATDriver::FATIterator::IsThere() {
  return directory_->entries().NextVisible(index_) == index_ &&
         fat::GetName(Entry()) == entry_name_;
}

std::unique_ptr<the_identifier> FATDriver::FATIterator::CreateReference() {
  const fat::ShortName name = fat::GetName(Entry());
  const bool is_folder = IsFolderKind(GetKind());
  return std::make_unique<the_identifier>(is_folder ? GetName() : std::u16string_view(),
                                          std::vector<uint8_t>(name.begin(), name.end()));
}

void FATDriver::FATIterator::ReadNames() {
  // An empty long name cannot show that nothing was read yet, as many entries have none.
  if (!short_name_.empty()) return;
  short_name_ = fat::DisplayName(Entry());
  long_name_ = directory_->entries().GetLongName(index_);
}

// The view points into this object's own strings and ends with the next call of Next.
std::u16string_view FATDriver::FATIterator::GetName() {
  ReadNames();
  return long_name_.empty() ? short_name_ : long_name_;
}

std::u16string_view FATDriver::FATIterator::GetShortName() {
  ReadNames();
  return long_name_.empty() ? std::u16string_view() : short_name_;
}

object_kind FATDriver::FATIterator::GetKind() {
  return GetAttributes() & fat::kDirectory ? object_kind::folder : object_kind::file;
}

uint64_t FATDriver::FATIterator::GetSize() { return entry::kSize.Get(Entry()); }

// A folder's clusters are counted along its chain. A file's space follows from its size: with
// clusters of 4096 bytes, 5000 bytes take 8192, and an empty file takes 0.
uint64_t FATDriver::FATIterator::GetAllocatedSize() {
  FATDriver& driver = directory_->driver();
  const uint64_t cluster = driver.ClusterBytes();
  const uint32_t first = directory_->entries().GetFirstCluster(index_);
  return IsFolderKind(GetKind()) ? driver.GetDirectoryChain(first).clusters.size() * cluster
                                 : RoundUp(GetSize(), cluster);
}

int64_t FATDriver::FATIterator::GetModificationTime() { return GetTimes(Entry()).modified; }
int64_t FATDriver::FATIterator::GetCreationTime() { return GetTimes(Entry()).created; }
int64_t FATDriver::FATIterator::GetAccessTime() { return GetTimes(Entry()).accessed; }

uint32_t FATDriver::FATIterator::GetAttributes() { return entry::kAttributes.Get(Entry()); }
bool FATDriver::FATIterator::IsHidden() { return (GetAttributes() & fat::kHidden) != 0; }

// The entry's place serves as the id, which therefore changes when the entry moves.
uint64_t FATDriver::FATIterator::GetFileId() {
  return directory_->entries().PositionOnVolume(index_);
}

uint64_t FATDriver::FATIterator::GetPhysicalLocation() {
  FATDriver& driver = directory_->driver();
  const uint32_t cluster = directory_->entries().GetFirstCluster(index_);
  return driver.table().IsCluster(cluster) ? driver.SectorOf(cluster) : 0;
}
