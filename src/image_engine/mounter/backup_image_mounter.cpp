/*
 * Collects changes to an image's list and makes them permanent with Commit. A change runs under
 * lock_ through Change, where BeginChange first provides an Addition; StartPointInTime then puts a
 * point in time in front of the first new item. Commit finishes the partitions, lets MakeNextInfo
 * add up sizes and merge copied items, appends the list and takes the result over into info_.
 * Before that, StoreShadowList can hand such a result to the shadow list.
 */
#include "image_engine/mounter/backup_image_mounter.h"

#include <utility>

#include "encryption/create_protection.h"
#include "encryption/decryptor.h"
#include "image_engine/list/image_list_writer.h"
#include "image_engine/records/item_records.h"
#include "kernel/random.h"
#include "kernel/times.h"

namespace resizer {

namespace {

// An item that cannot be read back would keep the whole list from being read.
void CheckReadable(const ImageItem& item) {
  // The item makes a round trip in memory. When ReadImageItem throws, AddItem ends before the list
  // was touched.
  StoreWriter writer;
  WriteImageItem(item, false, writer);
  const std::vector<uint8_t> store = writer.Sort();
  StoreReader reader(store);
  ReadImageItem(reader, false);
}

}  // namespace

BackupImageMounterImp::BackupImageMounterImp(std::unique_ptr<rio_file> stream)
    : ImageBase(std::move(stream)), writer_(*stream_) {}

uint64_t BackupImageMounterImp::StreamSize() {
  const uint64_t size = stream_->size();
  ThrowIfReadFailed(Here(), *stream_);
  return size;
}

uint64_t BackupImageMounterImp::GetDataSize() {
  CriticalSectionGuard guard(lock_);
  const uint64_t size = stream_->size();
  // The caller gets no error from here: a failure reads as 0, where StreamSize throws.
  return stream_->take_error() ? 0 : size;
}

// --- The key -------------------------------------------------------------------------------------

void BackupImageMounterImp::SetKey(const EncryptionKeyBlob& key) {
  ImageBase::SetKey(key);
  writer_.SetEncryption(key);
  shadow_list_.SetKey(key);
}

Common::Error BackupImageMounterImp::SetEncryptionParameters(
    const EncryptionParameters& parameters) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    if (StreamSize() != 0) {
      ThrowInternalError(Here(), "Internal error: changing encryption parameters is not allowed");
    }
    EncryptionKeyBlob key;
    std::vector<uint8_t> protection_info;
    Common::Error error = CreateProtectionHeader(parameters, key, protection_info);
    // The key and the protection info are taken over after both steps have succeeded, so a failure
    // here leaves neither of them set.
    if (!error) error = OpenFileDecryptor(stream_.get(), key, decryptor_);
    if (error) throw EncryptionError(Here(), std::move(error));
    SetKey(key);
    info_.protection_info = std::move(protection_info);
  });
}

// --- Changes -------------------------------------------------------------------------------------

// Without its key, an image seems to be empty, and its list would be replaced by an empty one.
void BackupImageMounterImp::BeginChange() {
  if (list_.IsEncrypted()) throw EncryptionError(Here());
  // The first change fixes where the new point in time begins, at the stream's present end. It
  // must run before the action, because addition() takes the back of additions_, which may not be
  // empty.
  if (additions_.empty()) additions_.emplace_back().start_offset = StreamSize();
}

Common::Error BackupImageMounterImp::SetText(std::u16string_view name) {
  return Change([&] { info_.name = name; });
}

Common::Error BackupImageMounterImp::AddItem(ImageItem item) {
  return Change([&] {
    CheckReadable(item);
    // The point in time has to be in the list first, as items belong to the nearest one in front
    // of them.
    StartPointInTime();
    info_.items.AppendItem(std::move(item));
  });
}

Common::Error BackupImageMounterImp::AddDiskItem(const DiskDescriptor& descriptor) {
  return AddItem(ImageItem(DiskItem{descriptor, {}}));
}

Common::Error BackupImageMounterImp::AddGroupItem(const GroupDescriptor& descriptor) {
  return AddItem(ImageItem(descriptor));
}

Common::Error BackupImageMounterImp::AddPartitionItem(const PartitionInfo& info,
                                                      const PartitionDescriptor& descriptor) {
  return AddItem(ImageItem(PartitionItem{info, descriptor, {}}));
}

Common::Error BackupImageMounterImp::AddExtraFileItem(const ExtraFileDescriptor& descriptor) {
  return AddItem(ImageItem(ExtraFileItem{descriptor, {}}));
}

void BackupImageMounterImp::StartPointInTime(uint64_t cumulative_data_size) {
  if (addition().point) return;
  PointInTime point;
  point.time = static_cast<uint32_t>(CurrentTimeMilliseconds() / 1000);
  point.bias = static_cast<int32_t>(TimeZoneBiasMilliseconds() / 60'000);
  point.type = PointInTime::kMounted;
  GenerateRandom(point.identifier, false);
  point.start_offset = addition().start_offset;
  point.cumulative_data_size = cumulative_data_size;
  // The count before appending is the index that the new point gets.
  const uint32_t place = info_.items.count();
  info_.items.AppendItem(ImageItem(std::move(point)));
  addition().point = place;
}

// --- Commit --------------------------------------------------------------------------------------

// What `info` becomes when the point in time that is being made is complete.
ImageStreamInfo BackupImageMounterImp::MakeNextInfo(ImageStreamInfo info) {
  // The sums go into a copy. info_ keeps its old totals, so shadow lists can be made repeatedly
  // before Commit without counting the same sizes twice.
  if (addition().point) {
    auto& point = *info.items.Get<PointInTime>(*addition().point);
    point.data_size += addition().sizes.point_in_time;
    point.cumulative_data_size += addition().sizes.growth;
    // With a start at 4096 and a stream of 12288 bytes the length is 8192. Commit gets here before
    // it appends the list, which is therefore not counted.
    point.length = StreamSize() - point.start_offset;
  }
  // Copies must join before the deleted items go: they name their sources by the old indices,
  // which RemoveDeletedItems translates for the whole list at once.
  addition().copies.AppendTo(info.items);
  RemoveDeletedItems(info.items);
  return info;
}

void BackupImageMounterImp::CommitPartitions() {
  for (const auto& [item, partition] : addition().partitions) {
    if (Common::Error status = CommitDisk(*partition)) throw status;
  }
}

Common::Error BackupImageMounterImp::Commit() {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    // Before the first change additions_ is empty, and the calls to addition() below need an
    // element.
    if (!changed_) return;
    CommitPartitions();
    ImageStreamInfo next = MakeNextInfo(info_);
    if (auto& free_blocks = addition().free_blocks) {
      free_blocks->FlushAll();
      next.free_list_start = free_blocks->start();
    }
    // Allocated before anything is written. The splice below only relinks the element, so running
    // out of memory cannot strike there once the new list is in the stream.
    std::list<Addition> next_addition(1);
    writer_.BeginAppend(*stream_);
    WriteImageList(writer_, next);

    info_ = std::move(next);
    next_addition.back().start_offset = writer_.position();
    // A device may still hold its partition, which was given references to this Addition's free
    // blocks and sizes. So the Addition stays in the list, where neither splice nor later
    // additions move it.
    for (const auto& [item, partition] : addition().partitions) partition->EndWriting();
    addition().partitions.clear();  // devices keep theirs
    additions_.splice(additions_.end(), next_addition);
    // The new list is in force from here on. If a deletion below throws, its range stays in
    // unused_data_ for the next Commit that has a change to write.
    changed_ = false;
    // The list that named them is only out of force now.
    for (; !unused_data_.empty(); unused_data_.pop_back()) DeleteVolumes(unused_data_.back());
  });
}

void BackupImageMounterImp::Preserve() {
  if (!parameters_.preserve || preserving_) return;
  blocks_.Preserve();
  // An archive that goes on in its last volume loses that volume's end, and the list with it.
  if (parameters_.resume) StoreShadowList(info_);
  // Set last, so that after a failure above the next call tries again.
  preserving_ = true;
}

void BackupImageMounterImp::StoreShadowList(const ImageStreamInfo& info) {
  ImageStreamInfo next = MakeNextInfo(info);
  if (addition().free_blocks) next.free_list_start = kNoBlock;  // they are being used up
  shadow_list_.Store(*stream_, next);
}

}  // namespace resizer

Common::Error CreateBackupImageMounter(std::unique_ptr<rio_file> stream,
                                       std::unique_ptr<BackupImageMounter>& image) {
  return resizer::CreateImage<resizer::BackupImageMounterImp>(std::move(stream), image);
}
