// Calls that must end in a result code, with the archive and the host's items as they were.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <thread>

#include "tests/mount/backup.h"

namespace {

constexpr char kMakeFat[] = "truncate -s 1M part && mkfs.fat part";
// Spells the 17 bytes that the test puts into backup.key: 01, then 00 to 0f. Change both together:
// if the keys differed, the cases that expect 31 would still pass, as WrongKey does.
constexpr char kKey[] = "01000102030405060708090a0b0c0d0e0f";  // AES

// No file may grow beyond `bytes`.
void LimitFiles(rlim_t bytes) {
  // By default this signal ends the process; when it is ignored, a write beyond the limit fails
  // with an error instead.
  std::signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit moves. With the hard one unlimited, a later call can raise it again.
  const rlimit limit = {bytes, RLIM_INFINITY};
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &limit), 0);
}

struct Failure {
  const char* name;
  uint32_t result;
  void (*spoil)(Backup& backup, MountItem& item);
  // Ends the test after its first round, for a result that is expected with "--volumes 0" alone.
  bool only_side_files = false;
};

// googletest takes the end of the test's name from this text, as in
// LeavesArchiveAndItemsAlone/NoKey, so names must be unique and made of letters, digits and
// underscores.
std::ostream& operator<<(std::ostream& out, const Failure& failure) { return out << failure.name; }

// Each row spoils one thing and leaves the rest sound. WrongKey turns the last byte from 15 into
// 14, KeyOfWrongLength keeps 16 of the 17 bytes, and FullDisk is played by a limit of 1000 bytes
// for a file.
const Failure kFailures[] = {
    {"NoNames", 31, [](Backup& backup, MountItem&) { backup.archive_names.clear(); }},
    {"MissingArchive", 2,
     [](Backup& backup, MountItem&) { backup.archive_names.back() += ".gone"; }},
    {"MissingArchiveFolder", 3,
     [](Backup& backup, MountItem&) { backup.archive_names.back() = backup.Path("gone/backup"); }},
    {"NoArchive", 31,
     [](Backup& backup, MountItem&) { backup.archive_names = {backup.Path("part")}; }},
    {"MissingMountFolder", 2,
     [](Backup& backup, MountItem&) { backup.mount_folder = backup.Path("gone"); }},
    {"MountFolderThatIsAFile", 267,
     [](Backup& backup, MountItem&) { backup.mount_folder = backup.Path("part"); }},
    {"NoMountFolder", 31, [](Backup& backup, MountItem&) { backup.mount_folder.clear(); }},
    {"Disk", 31, [](Backup&, MountItem& item) { item.value = Backup::kDisk; }},
    {"NoItem", 31, [](Backup&, MountItem& item) { item.value = 99; }},
    {"NoKey", 31, [](Backup& backup, MountItem&) { backup.key.clear(); }},
    {"WrongKey", 31, [](Backup& backup, MountItem&) { backup.key.back() ^= 1; }},
    {"KeyOfWrongLength", 31, [](Backup& backup, MountItem&) { backup.key.pop_back(); }},
    {"FullDisk", 31, [](Backup&, MountItem&) { LimitFiles(1000); }},
    {"ClearFlag", 31, [](Backup&, MountItem& item) { item.flag = 0; }, true},
    {"SideFileThatIsAFolder", 5,
     [](Backup& backup, MountItem&) { backup.Run("mkdir mount/backup.zar.2.mount"); }, true},
};

class EveryFailure : public testing::TestWithParam<Failure> {};

INSTANTIATE_TEST_SUITE_P(Prepare, EveryFailure, testing::ValuesIn(kFailures),
                         testing::PrintToStringParamName());

TEST_P(EveryFailure, LeavesArchiveAndItemsAlone) {
  for (const char* volumes : {"--volumes 0", "--volumes 2"}) {
    SCOPED_TRACE(volumes);
    Backup backup;
    ASSERT_TRUE(backup.Run(kMakeFat));
    ASSERT_TRUE(backup.Pack(std::string(volumes) + " --key " + kKey, "part")) << backup.output();
    backup.key = {1, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    const auto archive = backup.FilesIn("archive");

    // The first item is sound: its value must come back unchanged, too.
    std::vector<MountItem> items(2, {Backup::kFirstPartition, 1});
    GetParam().spoil(backup, items[1]);
    // The value must come back as it was after spoiling: 1 for Disk, 99 for NoItem.
    const MountItem spoiled = items[1];
    const uint32_t result = backup.Prepare(items);
    // Lifted whatever the row did: child processes inherit the limit, and 1000 bytes would stop
    // mkfs.fat in the next round.
    LimitFiles(RLIM_INFINITY);
    EXPECT_EQ(result, GetParam().result);
    EXPECT_EQ(items[0].value, Backup::kFirstPartition);
    EXPECT_EQ(items[1].value, spoiled.value);
    EXPECT_TRUE(backup.FilesIn("archive") == archive);
    if (GetParam().only_side_files) break;
  }
}

class DamagedArchives : public testing::TestWithParam<const char*> {};

INSTANTIATE_TEST_SUITE_P(Prepare, DamagedArchives,
                         testing::Values("", "--volumes 2", "--stored --container-block 512"));

// One structure of each is damaged, under checksums that hold.
TEST_P(DamagedArchives, EndInAResultWithinSeconds) {
  Backup backup;
  ASSERT_TRUE(backup.Run(kMakeFat));
  ASSERT_TRUE(backup.Pack(std::string("--damaged 200 ") + GetParam(), "part")) << backup.output();
  // A copy, as the loop overwrites archive_names. Pack splits at line ends only, so one entry may
  // hold several file names with tabs between them.
  const std::vector<std::string> archives = backup.archive_names;
  const auto files = backup.FilesIn("archive");
  ASSERT_GE(archives.size(), 200u);

  size_t successes = 0;
  for (const std::string& names : archives) {
    SCOPED_TRACE(names.substr(names.rfind('/')));
    backup.archive_names.clear();
    std::istringstream list(names);
    for (std::string name; std::getline(list, name, '\t');) backup.archive_names.push_back(name);
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
    ::alarm(30);  // ends the test program
    successes += backup.Prepare(items) == 0;
    ::alarm(0);
    ASSERT_TRUE(backup.Run("rm -f mount/*"));
  }
  EXPECT_TRUE(backup.FilesIn("archive") == files);
  // Some damage may do no harm, but if every archive could be prepared, none of it was noticed.
  EXPECT_LT(successes, archives.size());
}

TEST(Prepare, TwoThreadsPrepareTwoArchives) {
  const auto prepare_often = [](const char* options) {
    Backup backup;
    ASSERT_TRUE(backup.Run(kMakeFat));
    ASSERT_TRUE(backup.Pack(options, "part part")) << backup.output();
    // The mount folder is not emptied between rounds, so later calls meet whatever earlier ones
    // left there.
    for (int i = 0; i < 10; ++i) {
      std::vector<MountItem> items = {{Backup::kFirstPartition, 1},
                                      {Backup::kFirstPartition + 1, 1}};
      EXPECT_EQ(backup.Prepare(items), 0u);
    }
  };
  // Each thread has a Backup and a folder of its own, so the two share only what belongs to the
  // whole process.
  std::thread side_files(prepare_often, "");
  std::thread mapping(prepare_often, "--volumes 2");
  side_files.join();
  mapping.join();
}

}  // namespace
