/*
 * Answers questions about the current entry of a folder's listing from its catalog record. The
 * name comes from the entry itself, while size, dates, mode and link data come from content(),
 * which follows a hard link to the file behind it. That content and the text of a symbolic link
 * are fetched on first use and kept until Next moves on. KindOf and ReadLinkTarget work on a given
 * entry without an iterator.
 */
#include "fs_drivers/hfsplus/hfsplus_iterator.h"

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/hfsplus_file.h"
#include "fs_formats/hfsplus/date.h"
#include "kernel/text/utf.h"

namespace hfsplus {

using namespace catalog_record;

namespace {

// In bytes. The size comes from the disk, so it is limited before a buffer of that length is made.
constexpr uint64_t kLongestLinkTarget = 65536;

}  // namespace

object_kind KindOf(const CatalogEntry& entry) {
  // The record type decides first. The mode only tells files apart, and one with none of the types
  // below counts as a plain file.
  if (entry.IsFolder()) return object_kind::folder;
  switch (ModeTypeOf(entry.data())) {
    case kSymbolicLinkMode:
      return object_kind::file_symlink;
    case kCharacterDeviceMode:
      return object_kind::character_device;
    case kBlockDeviceMode:
      return object_kind::block_device;
    case kSocketMode:
      return object_kind::socket;
    case kFifoMode:
      return object_kind::fifo;
    default:
      return object_kind::file;
  }
}

std::u16string ReadLinkTarget(HFSPlusDriver& driver, const CatalogEntry& link) {
  const auto file = driver.OpenFile(link);
  const uint64_t size = file->GetSize();
  // An empty target counts as damage here; GetLinkTarget looks at the size beforehand to let it
  // pass.
  RequireSound(size > 0 && size <= kLongestLinkTarget, Here());
  std::string text(size, 0);
  file->Read(text.data(), 0, size);
  return Utf8ToWide(text.c_str());  // some end it with a NUL
}

// `position` must already stand on an entry. That one is taken as it is; only Next passes over
// hidden names.
HFSPlusIteratorObject::HFSPlusIteratorObject(HFSPlusDriver& driver, CatalogFile::Children position)
    : driver_(driver), position_(std::move(position)) {
  ReadName();
}

void HFSPlusIteratorObject::ReadName() {
  name_ = NativeName(position_.entry().name);
  // This and the link target belong to the entry before and would otherwise answer for the new
  // one.
  content_.reset();
  link_target_.clear();
}

bool HFSPlusIteratorObject::Next() {
  do {
    if (!position_.Next()) return false;
    // Comes before the test, which needs the new name. At the end of the folder the last name
    // stays.
    ReadName();
  } while (IsHiddenMetadataName(name_, position_.entry().parent));
  return true;
}

// The reference holds until the next move. A link whose content cannot be found stands for itself,
// so the result may still be a hard link.
const CatalogEntry& HFSPlusIteratorObject::content() {
  if (!position_.entry().IsHardLink()) return position_.entry();
  if (!content_) content_ = driver_.catalog().ResolveWherePossible(position_.entry());
  return *content_;
}

std::unique_ptr<the_identifier> HFSPlusIteratorObject::CreateReference() {
  return std::make_unique<the_identifier>(name_);
}

uint64_t HFSPlusIteratorObject::GetSize() {
  // A folder's record has no data fork, so the bytes at that place would mean nothing.
  if (content().IsFolder()) return 0;
  return fork::kLogicalSize.Get(content().data() + kDataFork);
}

uint64_t HFSPlusIteratorObject::GetAllocatedSize() {
  if (content().IsFolder()) return 0;
  // Widened before multiplying, since the product can exceed 32 bits: 1048576 blocks of 4096 bytes
  // are 4 GiB.
  return uint64_t{fork::kTotalBlocks.Get(content().data() + kDataFork)} *
         driver_.metadata().block_size();
}

object_kind HFSPlusIteratorObject::GetKind() { return KindOf(content()); }

int64_t HFSPlusIteratorObject::GetModificationTime() {
  return MillisecondsFromDate(kContentModifyDate.Get(content().data()));
}
int64_t HFSPlusIteratorObject::GetChangeTime() {
  return MillisecondsFromDate(kAttributeModifyDate.Get(content().data()));
}
int64_t HFSPlusIteratorObject::GetCreationTime() {
  return MillisecondsFromDate(kCreateDate.Get(content().data()));
}
int64_t HFSPlusIteratorObject::GetAccessTime() {
  return MillisecondsFromDate(kAccessDate.Get(content().data()));
}

bool HFSPlusIteratorObject::IsHidden() {
  // The dot is looked for in the entry's own name, the flag in the content, so a link can be
  // hidden while another name of its file is not.
  return name_.starts_with(u'.') || (kFinderFlags.Get(content().data()) & kInvisible) != 0;
}

uint64_t HFSPlusIteratorObject::GetPhysicalLocation() {
  if (content().IsFolder()) return 0;
  // The extents begin with the start block of the first one. Block 100 with blocks of 4096 bytes
  // and sectors of 512 gives sector 800 of the volume.
  const uint64_t block = LoadBe<uint32_t>(content().data() + kDataFork + fork::kExtents);
  return block * (driver_.metadata().block_size() / driver_.SectorSize());
}

uint32_t HFSPlusIteratorObject::GetMode() { return kMode.Get(content().data()); }
uint32_t HFSPlusIteratorObject::GetOwner() { return kOwner.Get(content().data()); }
uint32_t HFSPlusIteratorObject::GetGroup() { return kGroup.Get(content().data()); }

std::vector<uint8_t> HFSPlusIteratorObject::GetSecurity() {
  const uint8_t* const permissions = content().data() + kPermissions;
  return {permissions, permissions + kPermissionsSize};
}

uint32_t HFSPlusIteratorObject::GetLinkCount() {
  // Only a hard link with its content found has a stored count; everything else counts as 1.
  if (!position_.entry().IsHardLink() || content().IsHardLink()) return 1;
  // In the content of a hard link this field is the number of links; in a device's record it is
  // the device number.
  const uint32_t links = kSpecial.Get(content().data());
  RequireSound(links > 0, Here());
  return links;
}

uint32_t HFSPlusIteratorObject::DeviceNumber() {
  if (!IsDeviceObject(content().data())) Fail(Here(), file_errors::kNotSupported);
  return kSpecial.Get(content().data());
}
uint32_t HFSPlusIteratorObject::GetDeviceMajor() { return DeviceNumber() >> 16; }
uint32_t HFSPlusIteratorObject::GetDeviceMinor() { return DeviceNumber() & 0xffff; }

std::u16string_view HFSPlusIteratorObject::GetLinkTarget() {
  if (!IsSymbolicLink(content().data())) Fail(Here(), file_errors::kNotSupported);
  // A host may have been killed before it wrote the target.
  if (link_target_.empty() && GetSize() > 0) link_target_ = ReadLinkTarget(driver_, content());
  // The view points into link_target_, which the move to another entry clears.
  return link_target_;
}

}  // namespace hfsplus
