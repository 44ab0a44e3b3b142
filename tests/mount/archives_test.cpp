// The forms that an archive may have, and the ways in which a host may ask.
#include <gtest/gtest.h>

#include "tests/mount/backup.h"
#include "tests/mount/prepared_partition.h"

namespace {

struct Form {
  const char* name;
  const char* options;
  std::vector<uint8_t> key = {};
};

std::ostream& operator<<(std::ostream& out, const Form& form) { return out << form.name; }

std::vector<uint8_t> Key(uint8_t scheme, size_t size) {
  // One byte for the scheme stands before the key itself, so Key(1, 16) has 17 bytes.
  std::vector<uint8_t> key(size + 1, 0x5a);
  key[0] = scheme;
  return key;
}

const Form kForms[] = {
    {"Plain", ""},
    {"Stored", "--stored"},
    {"ZerosKept", "--keep-zeros"},
    {"OddChunks", "--reverse --sector-offset 7 --sectors-per-block 3 --blocks-per-chunk 13"},
    {"DeepBlockMap", "--container-block 512 --container-root 32"},
    {"Aes128", "", Key(1, 16)},
    {"Aes192", "", Key(1, 24)},
    {"Aes256", "--reverse", Key(1, 32)},
    {"Gost", "", Key(3, 32)},
};

class EveryForm : public testing::TestWithParam<Form> {};

INSTANTIATE_TEST_SUITE_P(Prepare, EveryForm, testing::ValuesIn(kForms),
                         testing::PrintToStringParamName());

std::string Hex(const std::vector<uint8_t>& bytes) {
  std::string text;
  for (const uint8_t byte : bytes) {
    // The upper half comes first: 0x5a gives 5 and then a.
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}

TEST_P(EveryForm, KeepsItsPartitions) {
  Backup backup;
  // The first partition is no file system: 90000 random bytes, then text up to 204800 bytes in
  // all. It therefore holds data that hardly shrinks as well as data that shrinks well. The second
  // is an empty FAT.
  ASSERT_TRUE(
      backup.Run("(head -c 90000 /dev/urandom; seq 50000) | head -c 200k >one &&"
                 "truncate -s 1M two && mkfs.fat two"));
  backup.key = GetParam().key;
  std::string options = GetParam().options;
  // The script that packs and the library that prepares must have the same key; the script takes
  // it as hexadecimal text.
  if (!backup.key.empty()) options += " --key " + Hex(backup.key);
  const std::string archive = backup.Path("archive"), mount = backup.Path("mount");

  for (const bool container : {true, false}) {
    SCOPED_TRACE(container);
    ASSERT_TRUE(backup.Run("rm -f archive/* mount/*"));
    ASSERT_TRUE(backup.Pack(options + (container ? "" : " --volumes 3"), "one two"))
        << backup.output();
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}, {Backup::kFirstPartition + 1, 1}};
    ASSERT_EQ(backup.Prepare(items), 0u);

    for (size_t i = 0; i < items.size(); ++i) {
      // The items come back in the order in which they were asked for, so the first belongs to
      // "one" and the second to "two".
      prepared_partition::Save(prepared_partition::Open(archive, mount, "backup.zar"), backup.key,
                               items[i].value, backup.Path("read"));
      EXPECT_TRUE(backup.Run(i == 0 ? "cmp read one" : "cmp read two")) << backup.output();
    }
  }
}

// An archive of three volumes with one FAT partition.
class Volumes : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(backup_.Run("truncate -s 1M part && mkfs.fat part"));
    ASSERT_TRUE(backup_.Pack("--volumes 3", "part")) << backup_.output();
    // The state before any preparation, with which the tests compare the archive's folder later.
    archive_ = backup_.FilesIn("archive");
  }

  void ExpectPartition(uint32_t item) {
    prepared_partition::Save(
        prepared_partition::Open(backup_.Path("archive"), backup_.Path("mount"), "backup.zar"), {},
        item, backup_.Path("read"));
    EXPECT_TRUE(backup_.Run("cmp read part")) << backup_.output();
  }

  Backup backup_;
  std::vector<MountItem> items_ = {{Backup::kFirstPartition, 1}};
  std::map<std::string, std::vector<uint8_t>> archive_;
};

TEST_F(Volumes, CanBePreparedAgain) {
  ASSERT_EQ(backup_.Prepare(items_), 0u);
  const auto first = backup_.FilesIn("mount");
  // The first item starts from the state that was just prepared, the second from the partition as
  // it was packed. Both must lead to a state of their own.
  std::vector<MountItem> again = {items_[0], {Backup::kFirstPartition, 1}};
  ASSERT_EQ(backup_.Prepare(again), 0u);

  auto second = backup_.FilesIn("mount");
  EXPECT_EQ(second.size(), 2u);
  // A file that an earlier call made may be in use as part of an older state, so a later call must
  // leave its bytes alone.
  for (const auto& [name, bytes] : first) EXPECT_TRUE(second[name] == bytes) << name;
  EXPECT_TRUE(backup_.FilesIn("archive") == archive_);
  EXPECT_NE(again[0].value, again[1].value);
  for (const MountItem& item : again) ExpectPartition(item.value);
}

TEST_F(Volumes, GrowBesideTheirOwnWithAClearFlag) {
  // Both items ask for the same partition, one with the flag set and one with it clear. A single
  // clear flag is enough to send the new volume to the archive's folder, so the mount folder stays
  // empty.
  items_.push_back({Backup::kFirstPartition, 0});
  ASSERT_EQ(backup_.Prepare(items_), 0u);
  EXPECT_EQ(items_[0].value, Backup::kFirstPartition);  // of two alike, the last gets the new one
  ExpectPartition(items_[1].value);

  EXPECT_TRUE(backup_.FilesIn("mount").empty());
  auto grown = backup_.FilesIn("archive");
  EXPECT_EQ(grown.size(), 4u);
  for (const auto& [name, bytes] : archive_) EXPECT_TRUE(grown[name] == bytes) << name;
}

TEST_F(Volumes, NeverReplaceAnotherArchivesFile) {
  for (const bool to_mount_folder : {true, false}) {
    const std::string stranger = to_mount_folder ? "mount/backup4.zar" : "archive/backup4.zar";
    // After three volumes, backup4.zar is the name that the new one needs. The flag below decides
    // in which of the two folders it is wanted, and so where the stranger has to lie.
    ASSERT_TRUE(backup_.Run("echo precious >" + stranger));
    items_[0].flag = to_mount_folder;
    EXPECT_EQ(backup_.Prepare(items_), 80u);
    // Removes the stranger too, so that the next round meets only its own.
    EXPECT_TRUE(backup_.Run("echo precious | cmp - " + stranger + " && rm " + stranger));
  }
  EXPECT_TRUE(backup_.FilesIn("archive") == archive_);
}

TEST_F(Volumes, AreFoundByAnyOfTheirNames) {
  // Goes through a copy, because the body replaces the list of names that it would otherwise be
  // walking over.
  for (const std::string& name : std::vector<std::string>(backup_.archive_names)) {
    backup_.archive_names = {name};
    items_ = {{Backup::kFirstPartition, 1}};
    ASSERT_TRUE(backup_.Run("rm -f mount/*"));
    EXPECT_EQ(backup_.Prepare(items_), 0u) << name;
    ExpectPartition(items_[0].value);
  }
}

// The current folder is the one of the test program; only ".." leads from there to the archive.
TEST(Archives, AreFoundFromTheCurrentFolderOn) {
  Backup backup;
  ASSERT_TRUE(backup.Run("truncate -s 1M part && mkfs.fat part"));
  const auto relative = [](const std::string& path) {
    return std::filesystem::relative(path).string();
  };
  for (const char* options : {"", "--volumes 3"}) {
    ASSERT_TRUE(backup.Pack(options, "part"));
    for (std::string& name : backup.archive_names) name = relative(name);
    backup.mount_folder = relative(backup.Path("mount"));
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
    EXPECT_EQ(backup.Prepare(items), 0u) << options;
    EXPECT_EQ(backup.FilesIn("mount").size(), 1u);
    ASSERT_TRUE(backup.Run("rm -f archive/* mount/*"));
  }
}

// A usual ext4 has features that the library refuses to repair.
TEST(Archives, HoldPartitionsThatNobodyUnderstands) {
  Backup backup;
  ASSERT_TRUE(backup.Run("truncate -s 8M part && mke2fs -q -t ext4 -O metadata_csum part"));
  for (const char* options : {"", "--volumes 3"}) {
    ASSERT_TRUE(backup.Pack(std::string("--sector-by-sector ") + options, "part"));
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
    ASSERT_EQ(backup.Prepare(items), 0u) << options;
    prepared_partition::Save(
        prepared_partition::Open(backup.Path("archive"), backup.Path("mount"), "backup.zar"), {},
        items[0].value, backup.Path("read"));
    // Clears both folders for the next round, but only if the comparison succeeded.
    EXPECT_TRUE(backup.Run("cmp read part && rm archive/* mount/*")) << backup.output();
  }
}

TEST(Archives, MayBeCalledWhatLinuxAllows) {
  Backup backup;
  ASSERT_TRUE(backup.Run("truncate -s 1M part && mkfs.fat part && echo other >other"));
  ASSERT_TRUE(backup.Pack("", "part"));
  // A link already has the name of the side file, which is the archive's name followed by
  // ".2.mount". Prepare must replace the link itself; writing through it would overwrite "other",
  // which the last check below looks at.
  ASSERT_TRUE(backup.Run("mv archive/backup.zar archive/x. && ln -s ../other mount/x..2.mount"));
  std::string root;  // and more than enough steps up to it
  for (int i = 0; i < 50; ++i) root += "../";
  // Both spellings lead to the same folder, since ".." at the root stays at the root.
  for (const std::string& start : {"/.." + backup.Path(""), root + backup.Path("")}) {
    backup.archive_names = {start + "archive/x."};
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
    EXPECT_EQ(backup.Prepare(items), 0u) << start;
    EXPECT_TRUE(
        backup.Run("[ ! -L mount/x..2.mount ] && [ -s mount/x..2.mount ] && rm mount/* &&"
                   "[ $(cat other) = other ]"));
  }
}

// With what a name ends or holds, the archive's other files have names that Windows would not take.
TEST(Archives, OfVolumesMayBeCalledWhatLinuxAllows) {
  Backup backup;
  ASSERT_TRUE(backup.Run("truncate -s 1M part && mkfs.fat part"));
  for (const std::string name : {"b.", "b ", "b. ", "b..", "1.", "at 12:30 *?.zar", "b2."}) {
    SCOPED_TRACE(name);
    // The single quotes keep the shell from expanding the star and the question mark and from
    // splitting the name at its blanks.
    ASSERT_TRUE(
        backup.Run("rm -f archive/* mount/* &&"
                   "\"$fixtures/archive.py\" --volumes 3 'archive/" +
                   name + "' part"))
        << backup.output();
    backup.archive_names = {backup.Path("archive/" + name)};
    // The second call must recognise the volume that the first one made under such a name, and add
    // another beside it instead of failing or replacing it.
    for (const size_t volumes : {1, 2}) {
      std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
      ASSERT_EQ(backup.Prepare(items), 0u) << volumes;
      EXPECT_EQ(backup.FilesIn("mount").size(), volumes);
      prepared_partition::Save(
          prepared_partition::Open(backup.Path("archive"), backup.Path("mount"), name), {},
          items[0].value, backup.Path("read"));
      EXPECT_TRUE(backup.Run("cmp read part")) << backup.output();
    }
  }
}

// A mount folder serves one state; the state that it has must not come back as the newest.
TEST_F(Volumes, OfANewBackupNeedANewMountFolder) {
  ASSERT_EQ(backup_.Prepare(items_), 0u);
  std::vector<MountItem> in_place = {{Backup::kFirstPartition, 0}};
  // From here on both folders have a fourth volume, and the two hold different states.
  ASSERT_EQ(backup_.Prepare(in_place), 0u);  // the archive's folder has a new state of its own
  // The counts must fall, as resize would otherwise fill the list up with empty names.
  for (const size_t named : {3, 1}) {  // volumes that both states have
    // Asks for the state in the archive's folder, while the mount folder still belongs to the
    // other one. Prepare has to refuse instead of mixing the two.
    std::vector<MountItem> again = {{in_place[0].value, 1}};
    backup_.archive_names.resize(named);
    EXPECT_EQ(backup_.Prepare(again), 80u);
  }
}

}  // namespace
