// The entries at the top of the Windows folders: the drives, and the computer that holds them.
#pragma once

#include "file_access/folders.h"
#include "platform/folders.h"

object_kind DriveTypeToKind(platform::DriveType type);

// Lists the drives that exist, as "C:". Stands before the first one until next() or Select().
class letter_iterator : public i_dir::iterator {
 public:
  letter_iterator() : drives_(platform::GetLogicalDrives()) {}

  // Stands on one drive. Records "end of file" when there is none of that letter.
  void Select(char16_t letter);

  void next() override;
  file_identifier* identifier() override;
  std::u16string_view name() override;
  uint64_t size() override { return 0; }
  object_kind kind() override;
  uint32_t level() override { return 2; }
  uint64_t file_id() override;

 private:
  static constexpr uint32_t kLetters = 26;

  void StandOn(uint32_t drive);

  uint32_t drives_;          // bit n: drive 'A' + n
  uint32_t next_drive_ = 0;  // where the search for the next one begins
  std::u16string name_;
};

// The root above all drives: one entry without a name.
class root_iterator : public i_dir::iterator {
 public:
  void next() override;
  file_identifier* identifier() override { return nullptr; }
  std::u16string_view name() override { return u""; }
  uint64_t size() override { return 0; }
  object_kind kind() override { return object_kind::computer; }
};
