/*
 * Creates files and keeps what is stored about them in step: the standard information in the
 * file's record, the copies in its names, and the entries that folders have for these names.
 * Update() carries times and attributes to all three, and sizes and reparse tags to the names and
 * entries. Security ids and reparse points also involve tables of the volume; there, KeepOrder()
 * stands between storing one side and the other.
 */
#include "fs_drivers/ntfs/file_object.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/folder_index.h"
#include "fs_drivers/ntfs/mft.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_drivers/ntfs/secure_file.h"
#include "fs_drivers/ntfs/volume_indexes.h"
#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "kernel/times.h"

namespace ntfs {

namespace {

namespace info = standard_information;

// Read-only, hidden, system, archive, temporary, offline, not indexed.
constexpr uint32_t kSettableAttributes = 0x3127;
constexpr uint64_t kLargestDescriptor = 0x40000;

// Full access for the system and the administrators, who own it.
constexpr uint8_t kDefaultDescriptor[] = {
    1,  0, 4,    0x80, 20,   0, 0,    0, 36, 0, 0, 0, 0,    0, 0,  0, 48, 0, 0,    0,  // header
    1,  2, 0,    0,    0,    0, 0,    5, 32, 0, 0, 0, 0x20, 2, 0,  0,                  // owner
    1,  1, 0,    0,    0,    0, 0,    5, 18, 0, 0, 0,                                  // group
    2,  0, 52,   0,    2,    0, 0,    0,  // access list
    0,  0, 20,   0,    0xff, 1, 0x1f, 0, 1,  1, 0, 0, 0,    0, 0,  5, 18, 0, 0,    0, 0, 0,
    24, 0, 0xff, 1,    0x1f, 0, 1,    2, 0,  0, 0, 0, 0,    5, 32, 0, 0,  0, 0x20, 2, 0, 0};
static_assert(sizeof(kDefaultDescriptor) == 100);

template <typename T>
void Apply(const fs_formats::Field<T>& field, uint8_t* bytes, const std::optional<T>& value) {
  if (value) field.Set(bytes, *value);
}

// The marks of a folder stay as they are, whatever is given: on some volumes, only names have them.
uint32_t Merge(uint32_t stored, uint32_t given, bool all) {
  constexpr uint32_t kMarks = file_name::kDirectory | file_name::kMoving;
  // Takes the bits of `given` under the mask and the rest from `stored`: 0x820 stored and 0x01
  // given differ in 0x821, of which the settable 0x21 are flipped, which makes 0x801. So 0x20
  // goes, 0x01 comes, and 0x800 stays.
  return ((given ^ stored) & (all ? ~kMarks : kSettableAttributes)) ^ stored;
}

}  // namespace

uint64_t CurrentFileTime() { return UnixMsToFileTime(CurrentTimeMilliseconds()); }

// Opens no change of its own, so the caller has to be within one. The record gets its information,
// name and contents before the folder gets its entry, so that the entry leads to a finished file.
NTFSFileObject NTFSFileObject::Create(NTFSDriver& driver, FolderIndex& parent,
                                      std::u16string_view name, bool is_directory,
                                      std::span<const uint8_t> reparse_point) {
  std::vector<uint8_t> value = MakeFileName(name);
  Mft::New fresh = driver.mft().Allocate();
  const auto record =
      std::make_shared<BaseFileRecord>(driver, fresh.number, std::move(fresh.bytes));
  driver.Register(record);
  NTFSFileObject object(driver, record);

  const uint64_t now = CurrentFileTime();
  const uint32_t attributes = (is_directory ? file_name::kDirectory : 0) |
                              (reparse_point.empty() ? 0 : file_name::kReparsePoint);
  std::vector<uint8_t> information(driver.IsVersion3() ? info::kSize : info::kShortSize);
  for (const auto& time :
       {info::kCreationTime, info::kModificationTime, info::kChangeTime, info::kAccessTime}) {
    time.Set(information.data(), now);
  }
  info::kAttributes.Set(information.data(), attributes);
  if (driver.IsVersion3()) {
    const NTFSFileObject folder(driver, driver.OpenRecord(parent.folder().number()));
    try {
      // A new file shares its folder's id. If that cannot be read, the id stays 0, and
      // GetSecurityDescriptor() ends at the default.
      info::kSecurityId.Set(information.data(), folder.GetSecurityId());
    } catch (const Common::Error&) {  // a damaged folder takes files, too
    }
  }
  record->Create(AttributeType::kStandardInformation).SetValue(information);

  file_name::kParent.Set(value.data(), parent.folder().reference());
  for (const auto& time : {file_name::kCreationTime, file_name::kModificationTime,
                           file_name::kChangeTime, file_name::kAccessTime}) {
    time.Set(value.data(), now);
  }
  file_name::kAttributes.Set(value.data(), attributes);
  if (!reparse_point.empty()) {
    file_name::kReparseTag.Set(value.data(), LoadLe<uint32_t>(reparse_point.data()));
  }
  record->AddFileName(value);
  if (is_directory) {
    Index::Create(driver, *record);
  } else {
    record->Create(AttributeType::kData);
  }
  // Not SetReparsePoint(): the attributes and the tag are set above already, and its Update()
  // would look for the folder entry that is added only below.
  if (!reparse_point.empty()) object.StoreReparsePoint(reparse_point);
  driver.KeepOrder();
  parent.Add(record->reference(), value);
  return object;
}

// --- Standard information -----------------------------------------------------------------------

std::vector<uint8_t> NTFSFileObject::ReadStandardInformation() const {
  std::vector<uint8_t> value =
      record_->Require(AttributeType::kStandardInformation).ReadAll(driver_.ClusterSize());
  RequireSound(value.size() >= info::kShortSize, Here());
  return value;
}

uint32_t NTFSFileObject::GetFileAttributes() const {
  return info::kAttributes.Get(ReadStandardInformation().data());
}

std::pair<uint64_t, uint64_t> NTFSFileObject::GetTimes() const {
  const std::vector<uint8_t> value = ReadStandardInformation();
  return {info::kCreationTime.Get(value.data()), info::kModificationTime.Get(value.data())};
}

// Works in steps that fail apart: the standard information is one change, and each name with its
// folder entry is another. A failure with one name undoes that name only. Called within a change,
// as by Clear(), all of it goes back if that outer change fails.
void NTFSFileObject::Update(const FileMetadataUpdate& asked, bool all_attributes) {
  FileMetadataUpdate update = asked;
  // ApplyTimes() leaves this flag false, so that times which later calls bring along, such as
  // those of TouchTimes(), no longer replace the ones it set. Attributes and sizes still pass.
  if (!maintains_times_) {
    update.creation_time = update.modification_time = update.access_time = std::nullopt;
  }
  driver_.Change([&] {
    std::vector<uint8_t> value = ReadStandardInformation();
    const std::vector<uint8_t> before = value;
    uint8_t* bytes = value.data();
    Apply(info::kCreationTime, bytes, update.creation_time);
    Apply(info::kModificationTime, bytes, update.modification_time);
    Apply(info::kChangeTime, bytes, update.modification_time);
    Apply(info::kAccessTime, bytes, update.access_time);
    if (update.attributes) {
      const uint32_t stored = info::kAttributes.Get(bytes);
      info::kAttributes.Set(bytes, Merge(stored, *update.attributes, all_attributes));
    }
    if (value != before) record_->Require(AttributeType::kStandardInformation).SetValue(value);
  });
  // A copy, so the loop is not disturbed when ReplaceFileName() changes the names it goes through.
  const std::vector<BaseFileRecord::FileName> names = record_->FileNames();
  if (names.empty()) Fail(Here(), file_errors::kFileCorrupted);
  // Sizes and times are the file's own, whatever its folders know of them. What kind of file it is,
  // who lists a folder sees only there.
  const bool may_stay = !update.attributes && !update.reparse_tag;
  Attempts attempts;
  for (const BaseFileRecord::FileName& name : names) {
    attempts.Try([&] {
      try {
        driver_.Change([&] { UpdateFileName(name, update, all_attributes); });
      } catch (const Common::Error& error) {
        // No folder shows such a name, today or later.
        if (error.Is(file_errors::kNotFound) || error.Is(file_errors::kFileCorrupted)) return;
        // A full disk is passed over only for times and sizes; attributes and the tag have to
        // arrive in the folder.
        if (!may_stay || !error.Is(file_errors::kDiskFull)) throw;
      }
    });
  }
  attempts.ThrowFailure();
}

// The folder's entry counts: other systems keep only that one up to date.
void NTFSFileObject::UpdateFileName(std::span<const uint8_t> value,
                                    const FileMetadataUpdate& update, bool all_attributes) {
  FolderIndex folder(driver_, driver_.GetFileRecord(file_name::kParent.Get(value.data())));
  const IndexCursor entry = folder.Find(NameOf(value.data()), record_->reference());
  std::vector<uint8_t> changed(value.begin(), value.end());
  uint8_t* bytes = changed.data();
  const auto facts = entry.key().first(file_name::kLength.offset);
  // Takes from the entry what lies between the parent and the name's length. Parent and name stay
  // the file's own, and the value keeps its length, as ReplaceFileName() demands.
  std::ranges::copy(facts.subspan(file_name::kCreationTime.offset),
                    bytes + file_name::kCreationTime.offset);
  Apply(file_name::kCreationTime, bytes, update.creation_time);
  Apply(file_name::kModificationTime, bytes, update.modification_time);
  Apply(file_name::kChangeTime, bytes, update.modification_time);
  Apply(file_name::kAccessTime, bytes, update.access_time);
  Apply(file_name::kDataSize, bytes, update.data_size);
  Apply(file_name::kAllocatedSize, bytes, update.allocated_size);
  Apply(file_name::kReparseTag, bytes, update.reparse_tag);
  if (update.attributes) {
    const uint32_t stored = file_name::kAttributes.Get(bytes);
    file_name::kAttributes.Set(bytes, Merge(stored, *update.attributes, all_attributes));
  }
  // Compared with the file's own copy, not with the entry: a copy that had fallen behind is
  // brought up to date here even if the update itself sets nothing new.
  if (!std::ranges::equal(changed, value)) record_->ReplaceFileName(value, changed);
  folder.Update(entry, changed);
}

void NTFSFileObject::TouchTimes(uint32_t attributes) {
  const uint64_t now = CurrentFileTime();
  Update({.modification_time = now, .access_time = now, .attributes = attributes});
}

// Raises the flag for its own call, so that a second ApplyTimes() still gets through, and lowers
// it against the times that follow.
void NTFSFileObject::ApplyTimes(const FileMetadataUpdate& times) {
  maintains_times_ = true;
  Update(times);
  maintains_times_ = false;
}

// --- Security and other attributes --------------------------------------------------------------

uint32_t NTFSFileObject::GetSecurityId() const {
  const std::vector<uint8_t> value = ReadStandardInformation();
  return value.size() < info::kSize ? 0 : info::kSecurityId.Get(value.data());
}

// Looks first in the volume's shared table, then at the file's own attribute, then takes the
// default. An id on a volume without the table counts as damage, not as a reason to go on.
std::vector<uint8_t> NTFSFileObject::GetSecurityDescriptor() const {
  if (const uint32_t id = GetSecurityId()) {
    SecureFile* secure = driver_.GetSecureFile();
    RequireSound(secure != nullptr, Here());
    return secure->GetDescriptor(id);
  }
  if (Stream* own = record_->Open(AttributeType::kSecurityDescriptor)) {
    return own->ReadAll(kLargestDescriptor);
  }
  return {std::begin(kDefaultDescriptor), std::end(kDefaultDescriptor)};
}

void NTFSFileObject::SetSecurity(std::span<const uint8_t> descriptor) {
  driver_.Change([&] {
    if (!driver_.IsVersion3() || record_->Open(AttributeType::kSecurityDescriptor)) {
      return record_->OpenOrCreate(AttributeType::kSecurityDescriptor).SetValue(descriptor);
    }
    std::vector<uint8_t> value = ReadStandardInformation();
    // A short form grows to hold the id, filled up with zeros; a longer one keeps its bytes.
    value.resize(std::max<size_t>(value.size(), info::kSize));
    info::kSecurityId.Set(value.data(), driver_.GetSecureFile()->GetSecurityId(descriptor));
    driver_.KeepOrder();
    record_->Require(AttributeType::kStandardInformation).SetValue(value);
  });
}

// With all_attributes, bits outside kSettableAttributes go, too, such as that of a reparse point
// whose data ReplaceContents() has dropped; a folder's marks stay. The outer change joins both
// steps, so a failure does not leave empty data under the old attributes.
void NTFSFileObject::Clear() {
  driver_.Change([&] {
    record_->ReplaceContents();
    Update({.attributes = 0, .data_size = 0, .allocated_size = 0, .reparse_tag = 0},
           /*all_attributes=*/true);
  });
}

bool NTFSFileObject::HasEfsStream() const {
  return record_->Open(AttributeType::kLoggedUtilityStream, kEncryptionData) != nullptr;
}

void NTFSFileObject::SetReparsePoint(std::span<const uint8_t> data) {
  driver_.Change([&] {
    StoreReparsePoint(data);
    driver_.KeepOrder();
    // Starts from the stored attributes, because all_attributes clears those not given. It is
    // needed here, as the reparse bit is not among the settable ones.
    Update({.attributes = GetFileAttributes() | file_name::kReparsePoint,
            .reparse_tag = LoadLe<uint32_t>(data.data())},
           /*all_attributes=*/true);
  });
}

void NTFSFileObject::StoreReparsePoint(std::span<const uint8_t> data) {
  ReparseIndex* table = driver_.GetReparsePoints();
  // Tested before the attribute is stored, as a reparse point has to be listed in the table, too.
  if (!table) Fail(Here(), file_errors::kCreateFailed);
  record_->OpenOrCreate(AttributeType::kReparsePoint).SetValue(data);
  driver_.KeepOrder();
  table->Add(LoadLe<uint32_t>(data.data()), record_->reference());
}

}  // namespace ntfs
