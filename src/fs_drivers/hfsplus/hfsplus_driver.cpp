/*
 * Opens a volume, decides whether it may be changed, and keeps the state in its header and in the
 * header's copy true while it is open. The constructor reads the header, lets a journal be
 * replayed and reads the header again before the metadata is built from it. A commit marks the
 * volume as mounted on the disk; the destructor, once all is flushed, and a dismount request mark
 * it as unmounted again. marked_ links the two, so a volume without a commit gets no closing
 * header.
 */
#include "fs_drivers/hfsplus/hfsplus_driver.h"

#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/hfsplus_directory.h"
#include "fs_drivers/hfsplus/hfsplus_file.h"
#include "fs_formats/hfsplus/date.h"
#include "kernel/times.h"

namespace hfsplus {

using namespace volume_header;

namespace {

// The headers' fields that its copy takes over when a volume is closed: from, to.
constexpr std::pair<size_t, size_t> kCopiedFields[] = {
    {kModifyDate.offset, kModifyDate.offset + 4},
    {kFileCount.offset, kBlockSize.offset},
    {kFreeBlocks.offset, kNextAllocation.offset + 4},
    {kNextCatalogId.offset, kSize},
};

bool ForbidsChanges(const VolumeHeader& header) {
  return IsLocked(header) || GetState(header) == VolumeState::kTreesInChange;
}

}  // namespace

HFSPlusDriver::HFSPlusDriver(const DriverVolume& volume)
    : FileSystemDriverPosix(volume), read_only_(volume.filter.bit_count > 0) {
  VolumeHeader header = ReadHeader(kPosition);
  // Only the signature is checked yet: the journal may hold a newer header, so the full check
  // waits until that could be replayed.
  RequireSound(HasSoundSignature(header, SectorSize()), Here());
  HFSPlusJournal journal;
  if (kAttributes.Get(&header[0]) & kJournaled) {
    journal = ReadJournal(*this, volume.device, volume.first_sector, header);
    // Reads go through the replay from here on, so the header read next can be a newer one out of
    // the journal.
    if (journal.replay) ReadThrough(std::move(journal.replay));
    header = ReadHeader(kPosition);
  }
  RequireSound(IsSoundHeader(header, SectorSize(), SectorCount()), Here());
  // Reasons for read-only add up and are not taken back: a filter, a lock, trees in change, a copy
  // that cannot be used and, below, damaged metadata each suffice.
  read_only_ |= ForbidsChanges(header) || !HasUsableCopy();
  metadata_.emplace(*this, header, std::move(journal));
  read_only_ |= metadata_->is_damaged();
  SetUnits(metadata_->blocks().UnitBytes() / SectorSize());
}

// Of the header. Only who changes the volume needs one.
bool HFSPlusDriver::HasUsableCopy() {
  try {
    const VolumeHeader copy = ReadHeader(CopyPosition());
    return IsSoundHeader(copy, SectorSize(), SectorCount()) && !ForbidsChanges(copy);
  } catch (const Common::Error& error) {
    // Damage only means that the copy is of no use. Other errors do not answer the question, so
    // they go on to the caller.
    if (!IsDamage(error)) throw;
    return false;
  }
}

HFSPlusDriver::~HFSPlusDriver() {
  bool is_stored = false;
  try {
    Flush();
    is_stored = true;
  } catch (...) {
  }
  // Runs even when storing failed. A mark as mounted then stays on the volume, so that the next
  // driver sees that it was not finished.
  Close();
  if (!is_stored) return;
  try {
    MarkUnmounted();
  } catch (...) {
  }
}

uint64_t HFSPlusDriver::CopyPosition() const {
  const uint64_t end = SectorCount() * SectorSize();
  // Keeps the copy behind the header, which lies at byte 1024: in a volume of 2048 bytes the copy
  // would be the header itself, and below 1024 the subtraction would wrap.
  RequireSound(end > 2 * kPosition, Here());
  return end - kPosition;
}

// A header may take only a part of its sector.
VolumeHeader HFSPlusDriver::ReadHeader(uint64_t position) {
  std::vector<uint8_t> sector(SectorSize());
  ReadSectors(sector.data(), position / SectorSize(), 1);
  VolumeHeader header;
  // With sectors of 4096 bytes the header at byte 1024 lies inside sector 0, at offset 1024; with
  // 512 it starts sector 2.
  std::memcpy(header.data(), &sector[position % SectorSize()], kSize);
  return header;
}

void HFSPlusDriver::WriteHeader(uint64_t position, const VolumeHeader& header) {
  std::vector<uint8_t> sector(SectorSize());
  // The whole sector is read first, since the bytes around the header must survive the write.
  ReadSectors(sector.data(), position / SectorSize(), 1);
  std::memcpy(&sector[position % SectorSize()], header.data(), kSize);
  WriteDevice(sector.data(), position / SectorSize(), 1);
}

void HFSPlusDriver::Commit() {
  // Comes first, so that nothing is started on a read-only volume.
  if (read_only_) Fail(Here(), file_errors::kReadOnly);
  FileSystemDriverPosix::Commit();
  metadata_->RenewBitmap();
  MarkMounted();
}

// Whoever finds the mark knows that the volume was left in the middle of changes. Its trees are
// sound even then, and with a journal the bitmap, too.
void HFSPlusDriver::MarkMounted() {
  VolumeHeader& header = metadata_->header;
  // State, date and write count change once per mounted period; later commits write the header as
  // it then is.
  if (!marked_) {
    SetState(header, metadata_->HasJournal() ? VolumeState::kMounted : VolumeState::kOldBitmap);
    kModifyDate.Set(&header[0], DateFromMilliseconds(CurrentTimeMilliseconds()));
    kWriteCount.Set(&header[0], kWriteCount.Get(&header[0]) + 1);
    marked_ = true;
  }
  try {
    WriteHeader(kPosition, header);
    // A host that was killed between the two left trees behind the copy that are about to go.
    VolumeHeader copy = ReadHeader(CopyPosition());
    if (TakeForks(copy, header)) WriteHeader(CopyPosition(), copy);
  } catch (const Common::Error& error) {
    Fail(Here(), file_errors::kReadOnly, error);
  }
}

void HFSPlusDriver::MarkUnmounted() {
  if (!marked_) return;
  // Works on a copy, so the header in the metadata keeps its mounted state; MarkMounted sets it
  // anew once marked_ is cleared.
  VolumeHeader header = metadata_->header;
  SetState(header, VolumeState::kUnmounted);
  VolumeHeader copy = ReadHeader(CopyPosition());
  for (const auto& [from, to] : kCopiedFields) {
    std::copy(header.begin() + from, header.begin() + to, copy.begin() + from);
  }
  // The copy goes first. If the host dies between the two writes, the header still says mounted
  // and the volume does not pass for a finished one.
  WriteHeader(CopyPosition(), copy);
  WriteHeader(kPosition, header);
  marked_ = false;
  ExpectFirstChange();
}

void HFSPlusDriver::Flush() {
  FileSystemDriverPosix::Flush();
  metadata_->Store();
}

void HFSPlusDriver::Control(control_request& request) {
  FileSystemDriverPosix::Control(request);
  if (request.As<DismountRequest>()) MarkUnmounted();
}

i_dir::space HFSPlusDriver::GetSpaceInfo() {
  const VolumeHeader& header = metadata_->header;
  const uint64_t block_size = metadata_->block_size();
  const uint32_t free_blocks = kFreeBlocks.Get(&header[0]);
  // The reserve is not offered as free. With 10 blocks free and a reserve of 16 the minimum makes
  // this 0 instead of letting it wrap.
  const uint64_t free_space =
      (free_blocks - std::min(free_blocks, metadata_->allocation().Reserve())) * block_size;
  return {metadata_->total_blocks() * block_size, free_space, free_space};
}

std::u16string HFSPlusDriver::GetVolumeLabel() { return catalog().GetById(kRootFolderId).name; }

std::shared_ptr<FileSystemDriver::DirectoryObject> HFSPlusDriver::OpenObject(uint64_t id) {
  return std::make_shared<HFSPlusDirectoryObject>(*this, id);
}

std::shared_ptr<HFSPlusFileObject> HFSPlusDriver::OpenFile(const CatalogEntry& entry) {
  // The names of a hard link resolve to one id, by which the open objects are kept.
  const CatalogEntry file = catalog().Resolve(entry);
  return open_files_.Get(file.id(),
                         [&] { return std::make_shared<HFSPlusFileObject>(*this, file); });
}

}  // namespace hfsplus
