#include "fs_drivers/ntfs/mft.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/update_sequence.h"
#include "kernel/rounding.h"

namespace ntfs {

namespace {

constexpr uint64_t kFirstAllocated = 24;  // below, records are for the system's own files
constexpr uint64_t kGrowth = 64;          // records

}  // namespace

Mft::Mft(NTFSDriver& driver) : driver_(driver), record_size_(driver.geometry().RecordBytes()) {}

Mft::~Mft() = default;

void Mft::Open() {
  file_ = driver_.OpenRecord(system_record::kMft);
  data_ = &file_->Require(AttributeType::kData);
}

void Mft::ReadRaw(uint64_t number, std::span<uint8_t> record) {
  if (number != system_record::kMft) {
    if (!data_ ||
        data_->Read(record.data(), number * record_size_, record.size()) < record.size()) {
      Fail(Here(), file_errors::kReadFailed);
    }
    return;
  }
  // What tells where all others are lies where the boot sector says.
  uint64_t lcn = driver_.geometry().mft_cluster;
  while (!record.empty()) {
    const size_t count = std::min<size_t>(record.size(), driver_.ClusterSize());
    driver_.ReadCluster(lcn++, 0, record.first(count));
    record = record.subspan(count);
  }
}

std::vector<uint8_t> Mft::Read(uint64_t number) {
  std::vector<uint8_t> record(record_size_);
  ReadRaw(number, record);
  if (!UnprotectFileRecord(record) || !IsSoundFileRecord(record)) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  return record;
}

void Mft::Write(uint64_t number, std::span<uint8_t> record) {
  std::vector<uint8_t> bytes(record.begin(), record.end());
  AddUpdateSequence(bytes);
  // The next writing counts on from there.
  const uint32_t sequence = update_sequence::kOffset.Get(bytes.data());
  std::copy_n(bytes.begin() + sequence, 2, record.begin() + sequence);

  if (number == system_record::kMft) {
    std::span<const uint8_t> rest = bytes;
    for (uint64_t lcn = driver_.geometry().mft_cluster; !rest.empty(); ++lcn) {
      const size_t count = std::min<size_t>(rest.size(), driver_.ClusterSize());
      driver_.WriteCluster(lcn, 0, rest.first(count));
      rest = rest.subspan(count);
    }
  } else {
    data_->WriteAll(bytes.data(), number * record_size_, bytes.size());
  }
  WriteMirror(number, bytes);
}

// Null when `number` has no copy. The mirror holds those of four records, or of as many as a larger
// cluster does.
Stream* Mft::MirrorOf(uint64_t number) {
  if (number * record_size_ >= std::max<uint64_t>(4 * record_size_, driver_.ClusterSize())) {
    return nullptr;
  }
  if (!mirror_) mirror_ = driver_.OpenRecord(system_record::kMirror);
  Stream* copies = mirror_->Open(AttributeType::kData);
  return copies && copies->GetSize() >= (number + 1) * record_size_ ? copies : nullptr;
}

void Mft::WriteMirror(uint64_t number, std::span<const uint8_t> record) {
  Stream* const copies = MirrorOf(number);
  if (copies) copies->WriteAll(record.data(), number * record_size_, record.size());
}

void Mft::RenewMirror() {
  std::vector<uint8_t> record(record_size_), copy(record_size_), whole;
  try {
    for (uint64_t number = 0; Stream* const copies = MirrorOf(number); ++number) {
      ReadRaw(number, record);
      copies->Read(copy.data(), number * record_size_, copy.size());
      whole = record;
      if (record == copy || !UnprotectFileRecord(whole) || !IsSoundFileRecord(whole)) continue;
      WriteMirror(number, record);
    }
  } catch (const Common::Error&) {  // nobody else needs it
  }
}

// --- Allocation ---------------------------------------------------------------------------------

uint64_t Mft::RecordCount() { return data_->GetSize() / record_size_; }

AllocationBitmap& Mft::Used() {
  if (!used_) {
    used_ = std::make_unique<AllocationBitmap>(driver_, file_->Require(AttributeType::kBitmap),
                                               RecordCount(), kFirstAllocated);
  }
  used_->SetLimit(RecordCount());
  return *used_;
}

// The last two free records are for the MFT itself, which may need them to grow.
Mft::New Mft::Allocate() {
  while (Used().CountFree() < 3) Grow();
  std::optional<New> fresh = TakeFree(RecordCount());
  if (!fresh) Fail(Here(), file_errors::kDiskFull);
  return std::move(*fresh);
}

// Records that files never get come first.
std::optional<Mft::New> Mft::AllocateForItself(uint64_t end) {
  std::vector<uint8_t> old(record_size_);
  const uint64_t first_others = std::min({end, RecordCount(), kFirstAllocated});
  for (uint64_t number = system_record::kMftExtension; number < first_others; ++number) {
    ReadRaw(number, old);
    const bool is_record = file_record::kMagicField.Get(old.data()) == file_record::kMagic;
    if (is_record && !IsForMft(number, FileRecord(old))) continue;
    Used().Take({number, number + 1});
    return Format(number, is_record ? FileRecord(old).sequence() : 0);
  }
  return TakeFree(end);
}

// Whether it is free, or was the MFT's until a host was killed. The first one is always in use.
bool Mft::IsForMft(uint64_t number, FileRecord record) {
  if (file_->Holds(number)) return false;
  return !record.in_use() || record.base_reference() == file_->reference() ||
         (number == system_record::kMftExtension && record.base_reference() == 0 &&
          file_record::kLinkCount.Get(record.bytes().data()) == 0);
}

std::optional<Mft::New> Mft::TakeFree(uint64_t end) {
  std::vector<uint8_t> old(record_size_);
  for (;;) {
    const std::vector<BitRun> taken = Used().Allocate(1);
    if (taken.empty()) return std::nullopt;
    const uint64_t number = taken[0].from;
    if (number >= end) {
      Used().Free(taken[0]);
      return std::nullopt;
    }
    ReadRaw(number, old);
    const bool is_record = file_record::kMagicField.Get(old.data()) == file_record::kMagic;
    // One that is in use though the bitmap did not know: now it does.
    if (is_record && FileRecord(old).in_use()) continue;
    return Format(number, is_record ? FileRecord(old).sequence() : 0);
  }
}

Mft::New Mft::Format(uint64_t number, uint16_t sequence) {
  New fresh{number, EmptyRecord(number, sequence)};
  Write(number, fresh.bytes);
  return fresh;
}

std::vector<uint8_t> Mft::EmptyRecord(uint64_t number, uint16_t sequence) {
  std::vector<uint8_t> record(record_size_);
  const FileRecord like = file_->header();
  FileRecord::Format(record, number, std::max<uint16_t>(sequence, 1), &like);
  StoreLe<uint16_t>(record.data() + update_sequence::kOffset.Get(record.data()), 1);
  return record;
}

// One write of the first record tells of all that is new: a killed host leaves it different from
// its copy at one moment only.
void Mft::Grow() {
  const uint64_t old_count = RecordCount();
  // As much at once as the volume easily gives, so that the MFT stays in few runs.
  const uint64_t growth = driver_.GetSpaceInfo().free > 4 * kGrowth * record_size_ ? kGrowth : 1;
  const uint64_t cluster = driver_.ClusterSize();
  const uint64_t size = RoundUp((old_count + growth) * record_size_, cluster);
  const uint64_t count = size / record_size_;
  std::vector<uint8_t> records;
  for (uint64_t number = old_count; number < count; ++number) {
    std::vector<uint8_t> record = EmptyRecord(number, 1);
    file_record::kFlags.Set(record.data(), 0);
    AddUpdateSequence(record);
    records.insert(records.end(), record.begin(), record.end());
  }

  Stream& bits = file_->Require(AttributeType::kBitmap);
  const uint64_t bitmap_size = (count + 63) / 64 * 8;
  file_->Together([&] {
    if (bits.GetSize() < bitmap_size) {
      const uint64_t old_size = bits.GetSize();
      bits.SetSize(bitmap_size);
      const std::vector<uint8_t> zeros(bitmap_size - old_size);
      bits.WriteAll(zeros.data(), old_size, zeros.size());
    }
    data_->SetSize(size);
    data_->WriteAll(records.data(), old_count * record_size_, records.size());
    file_->WaitForBlocks();
  });
  for (uint64_t number = old_count; number < count; ++number) {
    const uint64_t offset = (number - old_count) * record_size_;
    WriteMirror(number, std::span(records).subspan(offset, record_size_));
  }
  // Later changes count on the new records being found.
  driver_.StoreSteps();
}

void Mft::Free(uint64_t number) {
  if (number < system_record::kFirstUserFile) return;
  std::vector<uint8_t> bytes = Read(number);
  const FileRecord record(bytes);
  if (!record.in_use()) return;
  file_record::kFlags.Set(bytes.data(), record.flags() & ~file_record::kInUse);
  file_record::kSequence.Set(bytes.data(), NextSequence(record.sequence()));
  Write(number, bytes);
  Used().Free({number, number + 1});
}

}  // namespace ntfs
