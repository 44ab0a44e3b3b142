// A position in a driver's directory as a folder iterator.
#pragma once

#include <memory>

#include "fs_drivers/driver_objects.h"

class FileSystemDriver::IteratorReference final : public i_dir::iterator {
 public:
  // Without a position, the iterator stands behind the last entry from the start.
  IteratorReference(std::shared_ptr<FileSystemDriver> driver,
                    std::unique_ptr<IteratorObject> position);
  ~IteratorReference() override;

  // The driver's position; throws "end of file" behind the last entry. To be used under the
  // driver's object lock.
  IteratorObject& GetObject();
  const FileSystemDriver& driver() const { return *driver_; }

  void next() override;
  file_identifier* identifier() override;
  std::u16string_view name() override;
  std::u16string_view short_name() override;
  uint64_t size() override;
  uint64_t allocated_size() override;
  object_kind kind() override;
  int64_t modified_time() override;
  int64_t changed_time() override;
  int64_t created_time() override;
  int64_t accessed_time() override;
  uint32_t attributes() override;
  uint32_t mode() override;
  bool is_hidden() override;
  uint32_t owner_id() override;
  uint32_t group_id() override;
  uint32_t link_count() override;
  uint32_t driver_value_a() override;
  uint32_t driver_value_b() override;
  uint64_t file_id() override;
  std::u16string_view link_target() override;
  void control(control_request& request) override;  // EntrySecurityRequest

 private:
  // What a getter of the position answers; the null value while an error is recorded.
  template <typename Result>
  Result Ask(Result (IteratorObject::*getter)());

  const std::shared_ptr<FileSystemDriver> driver_;
  std::unique_ptr<IteratorObject> position_;
  std::u16string name_;  // once it was asked for
};

// Stands on the root of a volume, which is nobody's entry.
class RootSelfIterator final : public i_dir::iterator {
 public:
  RootSelfIterator(uint64_t file_id, std::u16string_view name) : file_id_(file_id), name_(name) {}

  void next() override { set_error(Common::Error(Here(), file_errors::kNotSupported)); }
  file_identifier* identifier() override { return new the_identifier(u""); }
  std::u16string_view name() override { return name_; }
  uint64_t size() override { return 0; }
  object_kind kind() override { return object_kind::fixed_drive; }
  uint64_t file_id() override { return file_id_; }

 private:
  const uint64_t file_id_;
  const std::u16string name_;
};
