// Folders of FAT, NTFS and ReFS volumes: the volume is drive C, and names are taken as Windows
// takes them. Names on other drives are refused.
#pragma once

#include "fs_drivers/adapters/dir_reference.h"

class FileSystemDriverWindows::DirReference final : public FileSystemDriver::DirReference {
 public:
  DirReference(std::shared_ptr<FileSystemDriver> driver, std::u16string path);

  // The '/' path of a name that starts from the folder `base`, which has the form "C:\a\b\".
  static std::optional<std::u16string> DriverPath(std::u16string_view base,
                                                  std::u16string_view name);

  const std::u16string* path() override { return &windows_path_; }
  rio_dir* open_parent(std::u16string_view& name) override;

 protected:
  std::optional<std::u16string> Resolve(std::u16string_view name) const override;
  std::optional<std::u16string> SingleName(std::u16string_view name) const override;
  std::u16string_view RootName() const override { return u"C:"; }
  rio_dir* Open(std::u16string path) const override;

 private:
  std::u16string windows_path_;  // "C:\a\b\"
};
