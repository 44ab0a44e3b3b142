// A backup archive with what a host needs to have its partitions prepared.
//
//   Backup backup;
//   ASSERT_TRUE(backup.Run("truncate -s 3M part && mkfs.fat part"));
//   ASSERT_TRUE(backup.Pack("--volumes 3", "part"));
//   std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
//   ASSERT_EQ(backup.Prepare(items), 0u);
//
// The archive lies in the folder "archive", the folder "mount" waits for what the call writes, and
// partitions lie beside them.
#pragma once

#include <map>
#include <sstream>

#include "kernel/text/utf.h"
#include "platform/paths.h"
#include "tests/fixtures/disk_image.h"
#include "zar_api.h"

class Backup {
  fixtures::DiskImage shell_{0};  // for its folder

 public:
  static constexpr uint32_t kPointInTime = 0, kDisk = 1, kFirstPartition = 2;  // in each archive

  Backup() { Run("mkdir archive mount"); }

  // A shell command in the backup's folder; $fixtures has the writers of archives.
  bool Run(const std::string& command) {
    return shell_.Run("export PYTHONDONTWRITEBYTECODE=1 fixtures='" ZAR_TESTS "/fixtures'\n" +
                      command);
  }
  const std::string& output() const { return shell_.output(); }

  bool Pack(const std::string& options, const std::string& partitions) {
    const std::string files = " archive/backup.zar " + partitions;
    if (!Run("\"$fixtures/archive.py\" " + options + files)) return false;
    archive_names.clear();
    std::istringstream names(output());
    for (std::string name; std::getline(names, name);) archive_names.push_back(Path(name));
    return true;
  }

  std::string Path(const std::string& name) const { return Folder() / name; }

  uint32_t Prepare(std::vector<MountItem>& items) const {
    std::vector<std::u16string> texts;
    for (const std::string& name : archive_names) texts.push_back(Utf8ToWide(name));
    std::vector<const char16_t*> names;
    for (const std::u16string& text : texts) names.push_back(text.c_str());
    const std::u16string folder = Utf8ToWide(mount_folder), volume_name = Utf8ToWide(volume);

    PrepareForMountingParams params = {};
    if (!volume.empty()) params.volume = volume_name.c_str();
    params.mount_folder = folder.c_str();
    params.archive_names = names.data();
    params.archive_name_count = static_cast<uint32_t>(names.size());
    params.mounter_option = 12;
    params.key = key.data();
    params.key_length = static_cast<uint32_t>(key.size());
    return ZarPrepareForMounting(&params, static_cast<uint32_t>(items.size()), items.data());
  }

  // By their names.
  std::map<std::string, std::vector<uint8_t>> FilesIn(const std::string& folder) const {
    std::map<std::string, std::vector<uint8_t>> files;
    for (const auto& entry : std::filesystem::directory_iterator(Folder() / folder)) {
      std::ifstream file(entry.path(), std::ios::binary);
      files[entry.path().filename()].assign(std::istreambuf_iterator<char>(file), {});
    }
    return files;
  }

  // What the host says.
  std::string volume;  // empty: none
  std::vector<std::string> archive_names;
  std::string mount_folder = Path("mount");
  std::vector<uint8_t> key;

 private:
  std::filesystem::path Folder() const {
    return std::filesystem::path(shell_.path()).parent_path();
  }
};
