// Volumes of ext2, ext3 and ext4, fragmented, more or less full, and of every shape that mke2fs
// makes.
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "tests/fs_processors/random_volume.h"

namespace resizer {
namespace {

// Returns a shell command that still lacks the image, which the caller appends. mke2fs may refuse
// a combination; Make then returns false.
std::string ChooseFormat(Random& random, uint64_t sectors) {
  std::string options = "-t " + random.Pick({"ext2", "ext3", "ext4", "ext4"});
  const bool is_ext4 = options.ends_with('4');
  if (random.OneIn(3))
    options +=
        " -T " + random.Pick({"floppy", "small", "news", "largefile", "largefile4", "big", "huge"});
  std::string features = "^metadata_csum";
  // Three times in four the default stays; otherwise the feature is switched on or off with equal
  // chance.
  const auto toggle = [&](const char* feature) {
    if (random.OneIn(4)) features += std::string(",") + (random.OneIn(2) ? "^" : "") + feature;
  };
  for (const char* each : {"sparse_super", "filetype", "dir_index", "ext_attr", "large_file"}) {
    toggle(each);
  }
  if (is_ext4) {
    for (const char* each : {"64bit", "flex_bg", "uninit_bg", "extent", "huge_file", "dir_nlink",
                             "extra_isize", "mmp", "has_journal"}) {
      toggle(each);
    }
    if (features.find("^flex_bg") == std::string::npos && random.OneIn(4)) {
      options += " -G " + random.Pick({"2", "4", "8", "64"});
    }
  }
  // mke2fs reserves no room for growth without sparse_super or together with meta_bg, so
  // resize_inode has to go in both branches.
  if (features.find("^sparse_super") != std::string::npos || random.OneIn(3)) {
    features += random.OneIn(2) ? ",^resize_inode" : ",^resize_inode,meta_bg";
  }
  options += " -O " + features;
  const std::string block = random.Pick({"1024", "1024", "2048", "4096", "4096", "8192"});
  options += " -b " + block;
  if (random.OneIn(2)) options += " -I " + random.Pick({"128", "256", "512", "1024"});
  // A group must be a multiple of 8 blocks. The largest, 8192, is what a bitmap of one 1 KiB block
  // can describe.
  if (random.OneIn(3)) options += " -g " + std::to_string(random.Between(32, 1024) * 8);
  if (random.OneIn(3)) options += " -i " + std::to_string(1024 << random.Between(0, 6));
  if (random.OneIn(4)) options += " -m 0";
  if (random.OneIn(2)) {
    options += " -E " + random.Pick({"lazy_itable_init=0", "lazy_itable_init=1", "resize=9999999",
                                     "packed_meta_blocks=1", "stride=7"});
  }
  // This is 1024 blocks, the least a journal may have: 1 MiB for blocks of 1 KiB, 8 MiB for 8 KiB.
  if (random.OneIn(4)) options += " -J size=" + std::to_string(1024 * std::stoi(block) >> 20);
  if (random.OneIn(8)) {
    options += " -l bad";
    // The bad blocks must exist whatever the block size. 160000 sectors are only 10000 blocks of 8
    // KiB, and the list begins between 8000 and 9411 and ends by 9411.
    options = "seq " + std::to_string(random.Between(sectors / 20, sectors / 17)) + " " +
              std::to_string(random.Between(1, 30)) + " " + std::to_string(sectors / 17) +
              " > bad; mke2fs -q -F " + options;
    return options;
  }
  return "mke2fs -q -F " + options;
}

// Files written in turns, some of them deleted, and the room taken by others.
class Filler {
 public:
  Filler(Random& random, const std::filesystem::path& folder) : random_(random), folder_(folder) {}

  // Only collects commands for debugfs. The rounds write up to all, a half and a third of the
  // bytes. After each of the first two, about half of the files still there are removed, so that
  // later ones land in the gaps; those of the last round stay. The limit of 150 files ends a round
  // even if the sizes are tiny.
  void Fill(uint64_t bytes) {
    std::vector<std::string> written;
    for (int round = 0; round < 3; ++round) {
      for (uint64_t left = bytes / (round + 1), i = 0; left > 0 && i < 150; ++i) {
        const uint64_t size = std::min(left, random_.Size(bytes / 4 + 2));
        written.push_back(Write(size));
        left -= size;
      }
      if (round == 2) break;
      std::vector<std::string> stay;
      for (const std::string& file : written) {
        if (random_.OneIn(2)) {
          script_ += "rm " + file + "\n";
        } else {
          stay.push_back(file);
        }
      }
      written = stay;
    }
    for (const std::string& file : written) Change(file);
    // The short target fits into the 60 bytes an inode has for it, the long one needs a block.
    script_ += "cd /\nsymlink short f0\nsymlink long " + std::string(200, 'l') + "\n";
    script_ += "mknod pipe p\nmknod device c 3 4\n";
    std::ofstream(folder_ / "script") << script_;
  }

 private:
  std::string Write(uint64_t size) {
    if (random_.OneIn(10)) {
      const std::string parent = folders_[random_.Between(0, folders_.size() - 1)];
      folders_.push_back(parent + "d" + std::to_string(folders_.size()) + "/");
      script_ += "mkdir " + folders_.back() + "\n";
    }
    const std::string name = "f" + std::to_string(count_++);
    std::filesystem::create_directories(folder_ / "files");
    std::ofstream(folder_ / "files" / name, std::ios::binary) << random_.Bytes(size);
    const std::string& parent = folders_[random_.Between(0, folders_.size() - 1)];
    // debugfs writes into its current folder, hence the cd. Names are numbered throughout, so
    // files of all folders can lie side by side in one folder of the host.
    script_ += "cd " + parent + "\nwrite files/" + name + " " + name + "\n";
    return parent + name;
  }

  // Gets only files that were not removed. The ln of debugfs does not raise the link count; the
  // e2fsck at the end of Make does.
  void Change(const std::string& file) {
    if (random_.OneIn(20)) script_ += "ln " + file + " " + file + "-again\n";
    if (random_.OneIn(20)) {
      script_ += "ea_set " + file + " user.a " + std::string(random_.Between(1, 800), 'v') + "\n";
    }
    const uint64_t from = random_.Between(0, 60);
    const std::string range = std::to_string(from) + " " + std::to_string(from + 3);
    if (random_.OneIn(20)) script_ += "punch " + file + " " + range + "\n";
    if (random_.OneIn(20)) script_ += "fallocate " + file + " " + range + "\n";
  }

  Random& random_;
  const std::filesystem::path folder_;
  std::vector<std::string> folders_ = {"/"};
  std::string script_;
  uint32_t count_ = 0;
};

class RandomExt : public RandomVolume {
 public:
  // The check replays the journal first, because Leave may have put blocks there; only the second
  // e2fsck decides the result.
  explicit RandomExt(uint32_t seed)
      : RandomVolume(seed, 4096, 300'000,
                     "e2fsck -fy -E journal_only $img >/dev/null; e2fsck -fn $img",
                     "debugfs -R 'rdump / out' $img") {}

 private:
  bool Make(Random& random, fixtures::DiskImage& image) override {
    const std::string format = ChooseFormat(random, sectors());
    description_ = std::to_string(sectors()) + " sectors, " + format;
    if (!image.Run(format + " $img")) return false;
    // The third word of either line is the number. Free blocks are listed before the block size,
    // and the stream below reads them in this order.
    image.Run("dumpe2fs -h $img 2>/dev/null | awk '/^Free blocks:|^Block size:/ { print $3 }'");
    uint64_t free = 0, block_size = 0;
    std::istringstream(image.output()) >> free >> block_size;
    Filler(random, std::filesystem::path(image.path()).parent_path())
        .Fill(free * block_size * random.Between(0, 99) / 100);
    image.Run("debugfs -w -f script $img; rm -rf files");
    // resize2fs wants a volume that was just checked, hence e2fsck before each call. Of 100000
    // sectors, 80 percent are 40000K. Shrinking also shortens the image file, so truncate restores
    // its length and leaves room behind the file system.
    if (random.OneIn(6)) {
      const auto resize = [&](uint64_t percent) {
        return "e2fsck -fy $img; resize2fs $img " + std::to_string(sectors() / 2 * percent / 100) +
               "K;";
      };
      image.Run(resize(random.Between(50, 99)) + resize(random.Between(50, 100)) + "truncate -s " +
                std::to_string(sectors() * 512) + " $img");
    }
    image.Run("e2fsck -fy" + std::string(random.OneIn(2) ? "D" : "") + " $img");
    return true;
  }

  // Some blocks of files and folders are nowhere but in the journal.
  void Leave(Random& random, fixtures::DiskImage& image) override {
    if (random.OneIn(2) || !image.Run("dumpe2fs -h $img | grep has_journal")) return;
    std::string paths;
    for (const std::string& file : files()) {
      if (random.OneIn(20)) paths += "blocks \"/" + file.substr(0, file.find('\t')) + "\"\n";
    }
    image.Run("printf '" + paths +
              "' | debugfs -f - $img 2>/dev/null | grep -v '^debugfs' | tr ' ' '\n' | sort -un");
    std::istringstream blocks(image.output());
    std::string script, losses;
    uint32_t count = 0;
    for (uint64_t block = 0; count < 100 && blocks >> block;) {
      // Holes are listed as 0. The first real block is always taken, so the journal gets something
      // whenever there is one.
      if (block == 0 || (count > 0 && !random.OneIn(5))) continue;
      ++count;
      const std::string number = std::to_string(block);
      script += "jw -b " + number + " b" + number + "\n";
      losses += " " + number;
    }
    if (losses.empty()) return;
    const std::string each = "for b in" + losses + "; do ";
    // The order matters: the blocks are saved to files, then logged from these, and only then
    // overwritten with 0xff on the volume, so their contents can come from the journal alone. The
    // last grep makes the command fail unless a replay is pending.
    EXPECT_TRUE(
        image.Run("size=$(dumpe2fs -h $img | awk '/^Block size:/ { print $3 }');" + each +
                  "dd if=$img of=b$b bs=$size skip=$b count=1; done; printf 'jo\\n" + script +
                  "jc\\n' | debugfs -w -f - $img;" + each +
                  "tr '\\0-\\377' '\\377' < b$b | dd of=$img bs=$size seek=$b conv=notrunc; done;"
                  "rm b*; dumpe2fs -h $img | grep needs_recovery"))
        << image.output();
    description_ += ", blocks in the journal:" + losses;
  }

  ResizeParameters ChooseTarget(Random& random) override {
    FileSystemKind to = kind();
    // ext4 is never turned into an older kind; ext2 and ext3 may become any of the three.
    if (to != FileSystemKind::kExt4 && random.OneIn(4)) {
      to = random.Pick({FileSystemKind::kExt2, FileSystemKind::kExt3, FileSystemKind::kExt4});
    }
    return {.kind = to};
  }
};

TEST(ExtRandom, NoFileIsLost) { RunRandomVolumes<RandomExt>(); }

}  // namespace
}  // namespace resizer
