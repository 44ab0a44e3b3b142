// What can be done with a file and a folder alike: their attributes, times and security. Each name
// of a file repeats some of that, in the file and in the folder that holds the name.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "fs_drivers/ntfs/base_file_record.h"

namespace ntfs {

class FolderIndex;

// What shall change; times are those of NTFS.
struct FileMetadataUpdate {
  std::optional<uint64_t> creation_time{};
  std::optional<uint64_t> modification_time{};  // of the file and of its record
  std::optional<uint64_t> access_time{};
  std::optional<uint32_t> attributes{};
  std::optional<uint64_t> data_size{};
  std::optional<uint64_t> allocated_size{};
  std::optional<uint32_t> reparse_tag{};
};

class NTFSFileObject {
 public:
  NTFSFileObject(NTFSDriver& driver, std::shared_ptr<BaseFileRecord> record)
      : driver_(driver), record_(std::move(record)) {}

  // A new file or folder in `parent`, with a reparse point if there is one. Within a change.
  static NTFSFileObject Create(NTFSDriver& driver, FolderIndex& parent, std::u16string_view name,
                               bool is_directory, std::span<const uint8_t> reparse_point = {});

  NTFSDriver& driver() const { return driver_; }
  BaseFileRecord& record() const { return *record_; }

  // Times change by themselves with the file until somebody sets them.
  void StopMaintainingTimes() { maintains_times_ = false; }

  uint32_t GetFileAttributes() const;
  // Creation and modification.
  std::pair<uint64_t, uint64_t> GetTimes() const;
  std::vector<uint8_t> GetSecurityDescriptor() const;
  void SetSecurity(std::span<const uint8_t> descriptor);
  bool HasEfsStream() const;

  // Of the attributes, only those change that users may set, unless `all_attributes`.
  void Update(const FileMetadataUpdate& update, bool all_attributes = false);
  void TouchTimes(uint32_t attributes);
  // From now on the file keeps these times.
  void ApplyTimes(const FileMetadataUpdate& times);

  // Makes a file one that was just created, but for its names, times and security.
  void Clear();

  // Gives the file a reparse point, and the volume's table an entry for it. Throws "create failed"
  // on a volume without that table.
  void SetReparsePoint(std::span<const uint8_t> data);

 private:
  std::vector<uint8_t> ReadStandardInformation() const;  // at least its short form
  uint32_t GetSecurityId() const;
  void StoreReparsePoint(std::span<const uint8_t> data);
  void UpdateFileName(std::span<const uint8_t> value, const FileMetadataUpdate& update,
                      bool all_attributes);

  NTFSDriver& driver_;
  std::shared_ptr<BaseFileRecord> record_;
  bool maintains_times_ = true;
};

uint64_t CurrentFileTime();

}  // namespace ntfs
