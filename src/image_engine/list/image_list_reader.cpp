#include "image_engine/list/image_list_reader.h"

#include <optional>
#include <span>
#include <utility>

#include "archive_media/archive_requests.h"
#include "encryption/decryptor.h"
#include "encryption/key_recovery.h"
#include "encryption/md5.h"
#include "fs_processors/errors.h"
#include "image_engine/records/item_records.h"
#include "image_engine/records/point_in_time_records.h"
#include "image_engine/records/tagged_store.h"

namespace resizer {

namespace {

// Each item's store has its length in front, with the two bytes of the length itself. Nothing when
// the lengths do not fill the list exactly.
std::optional<std::vector<std::span<const uint8_t>>> SplitList(std::span<const uint8_t> list) {
  std::vector<std::span<const uint8_t>> stores;
  ByteReader bytes(list);
  while (bytes.remaining() > 0) {
    const auto length = bytes.Read<uint16_t>();
    if (length < 2) return std::nullopt;
    stores.push_back(bytes.ReadBytes(length - 2));
    if (!bytes.ok()) return std::nullopt;
  }
  return stores;
}

// Turns stores into items, and gives points in time what older images do not store.
class ListParser {
 public:
  explicit ListParser(ri_file& stream) : stream_(stream), stream_size_(stream.size()) {
    ThrowIfReadFailed(Here(), stream_);
  }

  // The newest point in time has the image's name, and not the one that it was stored with.
  ImageList Parse(std::span<const std::span<const uint8_t>> stores, const std::u16string& name) {
    CheckMemory(stores.size() * sizeof(ImageItem));
    for (const auto& bytes : stores) {
      StoreReader store(bytes);
      ImageItem item = ReadImageItem(store, items_.count() == 0);
      if (&bytes == &stores.back()) store.Find(kPaddingRecord);
      store.CheckAllRead();
      if (auto* point = item.As<PointInTime>()) {
        AddPointInTime(std::move(*point));
      } else {
        if (items_.count() == 0) AddDefaultPointInTime();
        items_.AppendItem(std::move(item));
      }
    }
    EndPointInTime(stream_size_);
    if (newest_) newest_->name = name;
    return std::move(items_);
  }

 private:
  void AddPointInTime(PointInTime point) {
    EndPointInTime(point.start_offset);
    if (point.identifier == Identifier{}) {
      point.identifier = MakeIdentifier(point.time, EncodeBias(point.bias));
    }
    newest_ = items_.AppendItem(ImageItem(std::move(point))).As<PointInTime>();
  }

  // Older images have no points in time: everything was stored when the archive was made.
  void AddDefaultPointInTime() {
    PointInTime point;
    point.time = static_cast<uint32_t>(ArchiveTime().time / 1000);
    point.identifier = MakeIdentifier(0, 0);
    newest_ = items_.AppendItem(ImageItem(std::move(point))).As<PointInTime>();
  }

  // The data of a point in time reaches to the next one, or to the end of the image.
  void EndPointInTime(uint64_t end) {
    if (newest_ && newest_->length == 0 && end > newest_->start_offset) {
      newest_->length = end - newest_->start_offset;
    }
  }

  Identifier MakeIdentifier(uint32_t time, uint32_t bias) {
    uint8_t bytes[20];
    StoreLe(&bytes[0], ArchiveTime().identity);
    StoreLe(&bytes[8], time);
    StoreLe(&bytes[12], bias);
    StoreLe(&bytes[16], items_.count());
    return Md5().Update(bytes).Finish();
  }

  const ArchiveTimeRequest& ArchiveTime() {
    if (!archive_time_) {
      SendOptionalRequest(Here(), stream_, archive_time_.emplace(), resizer_errors::kReadFailed);
    }
    return *archive_time_;
  }

  ri_file& stream_;
  const uint64_t stream_size_;
  std::optional<ArchiveTimeRequest> archive_time_;
  ImageList items_;
  PointInTime* newest_ = nullptr;
};

// What the host makes the key from.
std::vector<uint8_t> MakeKeyCheck(std::span<const uint8_t> protection_info) {
  std::unique_ptr<Crypto::RecoverKeyProcessor> processor;
  std::vector<uint8_t> key_check;
  Common::Error error = CreateRecoverKeyProcessor(protection_info, processor);
  if (!error) error = processor->GetProtectionInfo(key_check);
  if (error) throw EncryptionError(Here(), std::move(error));
  return key_check;
}

}  // namespace

ImageListReader::ImageListReader(ri_file& stream, ImageStreamInfo& info)
    : stream_(stream), info_(info) {
  info_ = {};
  const uint64_t size = stream_.size();
  ThrowIfReadFailed(Here(), stream_);
  if (size == 0) return;
  end_ = ReadImageEnd(stream_, info_);
  if (info_.protection_info.empty()) {
    ReadList();
  } else {
    key_check_ = MakeKeyCheck(info_.protection_info);
  }
}

ImageListReader::~ImageListReader() = default;

void ImageListReader::VerifyKey(const EncryptionKeyBlob& key) const {
  if (!IsEncrypted()) return;
  Common::Error error = VerifyKeyBlob(key_check_, key);
  if (error) throw EncryptionError(Here(), std::move(error));
}

void ImageListReader::OpenWithKey(const EncryptionKeyBlob& key) {
  if (!IsEncrypted()) return;
  VerifyKey(key);
  decryptor_.reset();
  Common::Error error = OpenFileDecryptor(&stream_, key, decryptor_);
  if (error) throw EncryptionError(Here(), std::move(error));
  ReadList();
  key_check_.clear();
}

// The list lies where the image's end says or, when it was moved, right in front of the end.
void ImageListReader::ReadList() {
  const uint64_t length = end_.list.length;
  if (length == 0) return;
  if (length > end_.position) throw CorruptImage(Here());
  const uint64_t last_start = end_.position - length;
  for (const uint64_t start : {end_.list.offset, last_start}) {
    if (start > last_start) continue;
    const std::vector<uint8_t> list = ReadBytes(stream(), {start, length});
    if (const auto stores = SplitList(list)) {
      info_.items = ListParser(stream_).Parse(*stores, info_.name);
      return;
    }
  }
  throw CorruptImage(Here());
}

}  // namespace resizer
