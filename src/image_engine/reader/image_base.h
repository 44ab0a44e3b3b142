// What every open image is built on: its stream, its list and its blocks, and the operations that
// are the same whether the image is only read or also written.
//
//   class Reader : public ImageBase<BackupImageReader, ri_file> { ... };
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "fs_processors/errors.h"
#include "image_engine/blocks/block_storage.h"
#include "image_engine/image_interfaces.h"
#include "image_engine/image_list.h"
#include "image_engine/list/image_list_reader.h"
#include "kernel/sync/critical_section.h"

namespace resizer {

template <typename Interface, typename Stream>
class ImageBase : public Interface {
 public:
  uint32_t GetItemCount() const override { return info_.items.count(); }
  ImageItemKind GetItemKind(uint32_t item) const override { return info_.items.GetItemKind(item); }

  Common::Error GetPartition(uint32_t item, PartitionInfo& info,
                             PartitionDescriptor& descriptor) override {
    return CatchErrors([&] {
      const auto& partition = Find<PartitionItem>(item);
      info = partition.info;
      descriptor = partition.descriptor;
    });
  }

  bool IsEncrypted() override { return list_.IsEncrypted(); }
  Common::Error GetProtectionInfo(std::vector<uint8_t>& info) override {
    return CatchErrors([&] { info = list_.protection_info(); });
  }
  Common::Error OpenWithKey(const EncryptionKeyBlob& key) override {
    return CatchErrors([&] {
      if (!list_.IsEncrypted()) return;
      list_.VerifyKey(key);
      SetKey(key);
      list_.OpenWithKey(key);
    });
  }

 protected:
  explicit ImageBase(std::unique_ptr<Stream> stream)
      : stream_(std::move(stream)), list_(*stream_, info_), blocks_(*stream_) {
    if (info_.block_size != 0) blocks_.SetBlockSize(info_.block_size);
  }

  // Gives the key to whatever is beside the list. May be called again with another one, as long as
  // the list has not been opened.
  virtual void SetKey(const EncryptionKeyBlob& key) { blocks_.SetKey(key); }

  // Throws InvalidFileSystem when the item is missing or something else.
  template <typename T>
  const T& Find(uint32_t item) const {
    const T* found = info_.items.template Get<T>(item);
    if (!found) throw InvalidFileSystem(Here());
    return *found;
  }

  const std::unique_ptr<Stream> stream_;  // as it is stored
  ImageStreamInfo info_;
  ImageListReader list_;  // its stream() is the image in the clear
  BlockStorage blocks_;
  CriticalSection lock_;  // of whatever uses the stream, partitions that were handed out included
};

// The body of an image's factory.
template <typename Image, typename Stream, typename Interface>
Common::Error CreateImage(std::unique_ptr<Stream> stream, std::unique_ptr<Interface>& image) {
  image.reset();
  return CatchErrors([&] {
    if (!stream) throw ReadError(Here());
    if (stream->has_error()) throw ReadError(Here(), stream->take_error());
    image = std::make_unique<Image>(std::move(stream));
  });
}

}  // namespace resizer
