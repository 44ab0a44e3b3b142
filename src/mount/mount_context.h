// What one call of the exported function works on.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "encryption/key_blob.h"
#include "file_access/folders.h"
#include "fs_formats/sector_device.h"
#include "zar_api.h"

namespace Kernel::Zar::Mount {

struct MountContext {
  // The volume with the archive and the root of its file system, opened for the call; both null
  // when the archive lies in ordinary folders. The volume outlives the context.
  Fdisk::SimpleDisk* volume = nullptr;
  std::unique_ptr<rio_dir> volume_root;
  std::vector<std::u16string> archive_names;  // as the host gave them
  std::u16string mount_folder;                // the same; empty when it gave none
  uint32_t mounter_option = 0;
  EncryptionKeyBlob key;         // empty: none
  std::vector<MountItem> items;  // their values may change

  // Otherwise what is written goes beside the archive.
  bool WritesToMountFolder() const {
    return std::ranges::all_of(items, [](const MountItem& item) { return item.flag != 0; });
  }
};

}  // namespace Kernel::Zar::Mount
