/*
 * Walks the index of a folder and answers most questions about the current file from the file name
 * value kept in its index entry, without opening the file. Physical location, short name,
 * security, link count and link target need the file record, which is fetched for each such call.
 * Take copies the name and reference out of the entry, and these two let Value find the entry
 * again once the driver's count of index changes has moved on. Methods therefore go through Value
 * before they use the cursor.
 */
#include "fs_drivers/ntfs/ntfs_iterator.h"

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/folder_moves.h"
#include "fs_drivers/ntfs/ntfs_directory.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_drivers/ntfs/reparse_point.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/file_time.h"
#include "platform/folders.h"

namespace ntfs {

bool NTFSIterator::IsShown(NTFSDriver& driver, const IndexCursor& entry) {
  const uint64_t record = RecordNumber(entry.reference());
  const uint64_t parent = RecordNumber(file_name::kParent.Get(entry.key().data()));
  return !driver.IsRecordFiltered(record) && !NTFSDriver::IsSystemFile(record, parent) &&
         !IsShortName(entry.key()) && !IsLeftOver(driver, entry);
}

NTFSIterator::NTFSIterator(NTFSDriver& driver, std::shared_ptr<NTFSDirectory> directory,
                           IndexCursor entry)
    : driver_(driver),
      directory_(std::move(directory)),
      entry_(std::move(entry)),
      changes_(driver.index_changes()) {
  // Next passes over hidden entries, but the first one comes from the caller and has to be tested
  // here.
  if (!IsShown(driver_, entry_)) Fail(Here(), file_errors::kNotFound);
  Take();
}

void NTFSIterator::Take() {
  reference_ = entry_.reference();
  name_ = NameOf(entry_.key().data());
  // Both strings are filled on demand and belong to one entry; left in place, they would be given
  // out for the next one.
  short_name_.clear();
  link_target_.clear();
}

const uint8_t* NTFSIterator::Value() {
  if (changes_ != driver_.index_changes()) {
    entry_ = directory_->entries().Find(name_, reference_);
    // Noted only after the search, so that if Find throws, the next call searches again. The
    // pointer returned below leads into entry_ and is good only until the entry is replaced or
    // moved.
    changes_ = driver_.index_changes();
  }
  return entry_.key().data();
}

bool NTFSIterator::Next() {
  // Called for its effect alone: the step below must start from a cursor that fits the index as it
  // is now.
  Value();
  do {
    entry_.Next();
  } while (entry_.valid() && !IsShown(driver_, entry_));
  // At the end the name and reference stay those of the last entry shown, while entry_ is no
  // longer valid.
  if (entry_.valid()) Take();
  return entry_.valid();
}

std::unique_ptr<the_identifier> NTFSIterator::CreateReference() {
  return std::make_unique<the_identifier>(name_);
}

uint64_t NTFSIterator::GetSize() { return file_name::kDataSize.Get(Value()); }
uint64_t NTFSIterator::GetAllocatedSize() { return file_name::kAllocatedSize.Get(Value()); }

object_kind NTFSIterator::GetKind() {
  const uint32_t attributes = file_name::kAttributes.Get(Value());
  const bool folder = attributes & file_name::kDirectory;
  if (attributes & file_name::kReparsePoint) {
    const uint32_t tag = file_name::kReparseTag.Get(Value());
    // Tested before the surrogate bit, which this tag has as well: 0xa000000c & 0x20000000 is not
    // zero. A folder with the mount point tag 0xa0000003 gets past both tag tests and becomes a
    // name_surrogate_folder. Other tags leave a plain file or folder.
    if (tag == kSymbolicLink)
      return folder ? object_kind::folder_symlink : object_kind::file_symlink;
    if (tag == kSharedVolume) return object_kind::cluster_shared_volume;
    if (folder && (tag & kNameSurrogate)) return object_kind::name_surrogate_folder;
  }
  return folder ? object_kind::folder : object_kind::file;
}

int64_t NTFSIterator::GetModificationTime() {
  return ToUnixMilliseconds(file_name::kModificationTime.Get(Value()));
}
int64_t NTFSIterator::GetChangeTime() {
  return ToUnixMilliseconds(file_name::kChangeTime.Get(Value()));
}
int64_t NTFSIterator::GetCreationTime() {
  return ToUnixMilliseconds(file_name::kCreationTime.Get(Value()));
}
int64_t NTFSIterator::GetAccessTime() {
  return ToUnixMilliseconds(file_name::kAccessTime.Get(Value()));
}

bool NTFSIterator::IsHidden() { return file_name::kAttributes.Get(Value()) & file_name::kHidden; }

uint64_t NTFSIterator::GetFileId() {
  Value();
  return reference_;
}

uint32_t NTFSIterator::GetAttributes() {
  // kMoving is not shown to callers, and the folder bit of the index is exchanged for the
  // platform's own.
  const uint32_t attributes = file_name::kAttributes.Get(Value()) & ~file_name::kMoving;
  return attributes & file_name::kDirectory
             ? (attributes & ~file_name::kDirectory) | platform::FILE_ATTRIBUTE_DIRECTORY
             : attributes;
}

uint64_t NTFSIterator::GetPhysicalLocation() {
  Value();
  const auto record = driver_.GetFileRecord(reference_);
  Stream* data = record->Open(AttributeType::kData);
  return data ? data->GetFirstSector() : 0;
}

std::u16string_view NTFSIterator::GetShortName() {
  const uint8_t* value = Value();
  // Only a name in the kWin32 namespace is looked up further; for others the answer is empty. An
  // empty answer is not remembered, so the record is searched again on the next call.
  if (!short_name_.empty() || file_name::kNamespace.Get(value) != file_name::kWin32) {
    return short_name_;
  }
  try {
    for (const BaseFileRecord::FileName& name : driver_.GetFileRecord(reference_)->FileNames()) {
      // A file linked into several folders can have a short name in each, so the parent must match
      // that of this entry.
      if (file_name::kParent.Get(name.data()) == file_name::kParent.Get(value) &&
          IsShortName(name)) {
        // The result is not used. The call stands before the assignment, so that if it throws,
        // this name is not taken.
        directory_->entries().Find(NameOf(name.data()), reference_);
        short_name_ = NameOf(name.data());
      }
    }
  } catch (const Common::Error&) {  // as good as none
  }
  return short_name_;
}

std::vector<uint8_t> NTFSIterator::GetSecurity() {
  Value();
  return NTFSFileObject(driver_, driver_.GetFileRecord(reference_)).GetSecurityDescriptor();
}

// A long name and its short one are one link.
uint32_t NTFSIterator::GetLinkCount() {
  Value();
  uint32_t links = 0;
  for (const BaseFileRecord::FileName& name : driver_.GetFileRecord(reference_)->FileNames()) {
    // With a long name, its short one and a second hard link, this gives 2.
    links += !IsShortName(name);
  }
  return links;
}

std::u16string_view NTFSIterator::GetLinkTarget() {
  Value();
  if (!link_target_.empty()) return link_target_;
  const auto record = driver_.GetFileRecord(reference_);
  Stream* data = record->Open(AttributeType::kReparsePoint);
  // Data above the limit gives an empty target, just as a missing attribute does, while data that
  // cannot be parsed fails below.
  if (!data || data->GetSize() > kLargestReparsePoint) return {};
  const auto target = ReadLinkTarget(data->ReadAll(kLargestReparsePoint));
  if (!target) Fail(Here(), file_errors::kOpenFailed);
  // The view returned points into link_target_ and holds until Take clears it. The empty target of
  // something that is no link is worked out anew each time.
  return link_target_ = *target;
}

}  // namespace ntfs
