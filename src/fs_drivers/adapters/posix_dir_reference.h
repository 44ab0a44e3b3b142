// Folders of ext and HFS+ volumes: '/' parts names, every other character belongs to them.
#pragma once

#include "fs_drivers/adapters/dir_reference.h"

class FileSystemDriverPosix::DirReference final : public FileSystemDriver::DirReference {
 public:
  DirReference(std::shared_ptr<FileSystemDriver> driver, std::u16string path)
      : FileSystemDriver::DirReference(std::move(driver), std::move(path)),
        path_with_separator_(IsRoot() ? u"/" : driver_path() + u'/') {}

  // The '/' path, without "." and "..", of a name that starts from the folder `base`.
  static std::u16string DriverPath(std::u16string_view base, std::u16string_view name);

  const std::u16string* path() override { return &path_with_separator_; }
  rio_dir* open_parent(std::u16string_view& name) override;
  bool is_separator(char16_t c) override { return c == u'/'; }
  char16_t separator() override { return u'/'; }

 protected:
  std::optional<std::u16string> Resolve(std::u16string_view name) const override;
  std::optional<std::u16string> SingleName(std::u16string_view name) const override;
  std::u16string_view RootName() const override { return u"/"; }
  rio_dir* Open(std::u16string path) const override;

 private:
  const std::u16string path_with_separator_;
};
