// What a folder entry is, or which drive or place a folder stands for.
#pragma once

#include <cstdint>

enum class object_kind : uint32_t {
  file = 0,
  character_device = 1,
  block_device = 2,
  fifo = 3,
  socket = 4,
  file_symlink = 5,
  shortcut = 6,

  folder = 128,
  floppy_drive = 129,
  removable_drive = 130,
  fixed_drive = 131,
  remote_drive = 132,
  cdrom_drive = 133,
  ram_disk = 136,
  other_drive = 137,

  // Places; also what i_dir::open_special takes.
  computer = 138,  // the root that lists the drives
  network = 139,
  network_server = 141,
  network_share = 142,
  common_application_data = 143,
  roaming_application_data = 144,
  local_application_data = 145,
  documents = 147,
  desktop = 148,
  temporary = 149,

  name_surrogate_folder = 150,
  folder_symlink = 151,
  cluster_shared_volume = 154,
};

// Folders, drives and places can be opened as folders.
constexpr bool IsFolderKind(object_kind kind) { return kind >= object_kind::folder; }
