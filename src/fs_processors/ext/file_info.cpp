#include "fs_processors/ext/file_info.h"

#include "fs_formats/ext/directory_entry.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/inode_rules.h"

namespace resizer {

namespace inode = ext::inode;

const uint8_t* ExtFileInfo::Record() {
  if (!record_) {
    record_.emplace();
    (void)CatchErrors([&] {
      const std::span<const uint8_t> found = volume_.ReadInode(inode_);
      record_->assign(found.begin(), found.end());
    });
  }
  return record_->empty() ? nullptr : record_->data();
}

void ExtFileInfo::next() { set_error(Common::Error(Here(), file_errors::kNotSupported)); }

std::u16string_view ExtFileInfo::name() {
  const std::u16string_view path = path_;
  return path.substr(path.rfind(u'/') + 1);
}

uint64_t ExtFileInfo::size() {
  const uint8_t* record = Record();
  return record ? inode::kFileSize.Get(record, TypeOf(record) == inode::kRegularFile) : 0;
}

uint64_t ExtFileInfo::allocated_size() {
  const uint8_t* record = Record();
  uint64_t blocks = 0;
  if (record) (void)CatchErrors([&] { blocks = volume_.GetBlockCount(record); });
  return blocks * volume_.block_size();
}

object_kind ExtFileInfo::kind() {
  constexpr object_kind kByType[] = {object_kind::file,         object_kind::file,
                                     object_kind::folder,       object_kind::character_device,
                                     object_kind::block_device, object_kind::fifo,
                                     object_kind::socket,       object_kind::file_symlink};
  if (type_ > 0 && type_ < std::size(kByType)) return kByType[type_];
  const uint8_t* record = Record();
  return kByType[record ? ext::DirectoryEntry::TypeFor(TypeOf(record)) : 0];
}

int64_t ExtFileInfo::Time(ext::TimeField field) {
  return Record() ? ext::GetTime(*record_, field) : 0;
}

uint32_t ExtFileInfo::mode() {
  const uint8_t* record = Record();
  return record ? inode::kMode.Get(record) : kNoValue;
}

uint32_t ExtFileInfo::owner_id() {
  const uint8_t* record = Record();
  return record ? static_cast<uint32_t>(inode::kUid.Get(record)) : kNoValue;
}

uint32_t ExtFileInfo::group_id() {
  const uint8_t* record = Record();
  return record ? static_cast<uint32_t>(inode::kGid.Get(record)) : kNoValue;
}

uint32_t ExtFileInfo::link_count() {
  const uint8_t* record = Record();
  return record ? inode::kLinkCount.Get(record) : 1;
}

ext::DeviceNumber ExtFileInfo::Device() {
  const uint8_t* record = Record();
  return record ? ext::DeviceNumber::Read(record) : ext::DeviceNumber{};
}

}  // namespace resizer
