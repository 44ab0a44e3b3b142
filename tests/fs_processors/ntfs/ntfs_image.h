// NTFS images with files of every shape, made and judged by other programs.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "fs_processors/partition_operation.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fs_processors/partition_on_disk.h"

namespace resizer {

class NtfsImage {
 public:
  explicit NtfsImage(uint64_t size) : image_(size) {}

  static constexpr uint64_t kSize = 20 << 20;

  // `names` files lie in one folder. Made once for each choice, then copied.
  static std::unique_ptr<NtfsImage> Filled(uint32_t cluster_size, uint32_t names = 200) {
    static std::map<std::string, std::unique_ptr<NtfsImage>> made;
    const std::string arguments = std::to_string(cluster_size) + " " + std::to_string(names);
    std::unique_ptr<NtfsImage>& first = made[arguments];
    if (!first) {
      first = std::make_unique<NtfsImage>(kSize);
      first->Run("mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c " + std::to_string(cluster_size) +
                 " $img");
      first->Run(Script() + " fill $img " + arguments);
    }
    auto copy = std::make_unique<NtfsImage>(kSize);
    copy->Run("cp --sparse=always '" + first->path() + "' $img");
    return copy;
  }

  // Succeeds when the programs find no fault in $img. The files that systems read first have but
  // one record each.
  static constexpr char kCheck[] =
      "{ ntfsresize --info --force $img || "
      "ntfsresize --info --force $img | grep -q 'Volume is full'; } && ntfsfix -n $img && "
      "ntfsls -R -f -s $img >/dev/null && ntfsinfo -f -m $img >/dev/null && "
      "for i in 1 2 3; do ! ntfsinfo -f -i $i $img | grep ATTRIBUTE_LIST || exit 1; done";

  // Empty without faults, else what the programs say.
  std::string FindFaults() { return image_.Run(kCheck) ? "" : image_.output(); }

  // Every file's path, size and hash; those with a stream of this name are taken together with it.
  std::string List(const std::string& stream = "") {
    return image_.Run(Script() + " list $img " + stream) ? image_.output()
                                                         : "cannot list: " + image_.output();
  }

  std::string Run(const std::string& command) {
    return image_.Run(command) ? "" : "failed: " + image_.output();
  }
  std::string path() const { return image_.path(); }
  const std::string& output() const { return image_.output(); }

  static std::string Script() { return "python3 '" ZAR_TESTS "/fixtures/ntfs_files.py'"; }

  fixtures::DiskImage image_;
};

}  // namespace resizer
