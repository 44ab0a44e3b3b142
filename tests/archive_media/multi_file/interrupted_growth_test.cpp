// Growing an archive fails at every possible place in turn. Each time the files that existed are
// untouched, and the archive is either the old one or the complete new one.
#include <gtest/gtest.h>

#include "archive_media/archive_requests.h"
#include "tests/archive_media/multi_file/archives.h"

namespace backupmedia::testing {
namespace {

using fixtures::Access;
using fixtures::MemoryDir;
using fixtures::Operation;

constexpr int64_t kSmallVolumes = 1600;

struct Start {
  FileMap files;
  std::string content;
  bool has_reserved_data = false;
};

Start FinishedArchive() {
  VolumeMaker maker(1);
  return {{{u"a.ext", maker.Next("one.", false)}, {u"a2.ext", maker.Next("two.", true)}},
          "one.two."};
}

Start ArchiveWithReservedData() {
  MemoryDir folder;
  folder.Restore(FinishedArchive().files);
  Common::Error error;
  auto archive = Open(folder, u"a.ext", error);
  PreserveRequest preserve;
  archive->control(preserve);
  archive->seek_end(0);
  WriteExact(*archive, "kept.", 5);
  const Bytes data = Text("reserved.");
  ReservedDataRequest reserve;
  reserve.data = data;
  archive->control(reserve);
  archive.reset();
  return {folder.Files(), "one.two.kept.reserved.", true};
}

// Opens the archive and adds enough data for several volumes.
bool Grow(rio_dir& folder, const std::string& data) {
  Common::Error error;
  const auto archive = Open(folder, u"a.ext", error, kSmallVolumes);
  return archive && Add(*archive, data) == 0;
}

void ExpectOldVolumes(const Start& start, MemoryDir& folder) {
  const FileMap files = folder.Files();
  for (const auto& [name, bytes] : start.files) {
    if (name.find(u'$') != name.npos && !files.contains(name)) continue;  // taken up
    ASSERT_TRUE(files.contains(name));
    ASSERT_EQ(files.at(name), bytes);
  }
}

// Lets the run fail in ever later places until it succeeds. `prepare` gets the number of the place.
void FailEverywhere(const Start& start, bool with_mount_folder,
                    const std::function<void(fixtures::DiskState&, uint64_t place)>& prepare) {
  const std::string data(1300, 'n');
  bool succeeded = false;
  for (uint64_t place = 0; !succeeded; ++place) {
    ASSERT_LT(place, 10'000u);
    SCOPED_TRACE(place);
    MemoryDir archive_folder;
    archive_folder.Restore(start.files);
    MemoryDir mount_folder;
    const auto both = Unite(mount_folder, archive_folder);
    rio_dir& folder = with_mount_folder ? static_cast<rio_dir&>(*both) : archive_folder;
    fixtures::DiskState& disk = with_mount_folder ? mount_folder.disk() : archive_folder.disk();

    prepare(disk, place);
    succeeded = Grow(folder, data);
    disk.fail = nullptr;
    disk.budget = ~uint64_t{0};

    if (with_mount_folder) {
      ASSERT_EQ(archive_folder.Files(), start.files);
    } else {
      ExpectOldVolumes(start, archive_folder);
    }
    const size_t file_count = archive_folder.Files().size() + mount_folder.Files().size();
    const std::string content = Content(folder, u"a.ext");
    const std::string grown = start.content + data;
    if (succeeded || content.size() == grown.size()) {
      ASSERT_EQ(content, grown);
    } else {
      ASSERT_EQ(content, start.content);
      // Volumes that were never finished go. Reserved data may have become a volume before.
      ASSERT_TRUE(start.has_reserved_data || file_count == start.files.size());
    }
  }
}

// At each write: nothing of it fits, or a part, or all but one byte.
void RunOutOfSpace(fixtures::DiskState& disk, uint64_t place) {
  disk.fail = [&disk, place, writes = uint64_t{0}](const Access& access) mutable {
    if (access.operation == Operation::kWrite && writes++ == place / 3) {
      const uint64_t budgets[] = {0, access.count / 2, access.count - 1};
      disk.budget = budgets[place % 3];
    }
    return Common::Error();
  };
}

void FailOnce(fixtures::DiskState& disk, uint64_t place) {
  disk.fail = [left = place](const Access&) mutable {
    return left-- == 0 ? Common::Error(Here(), file_errors::kWriteFailed) : Common::Error();
  };
}

TEST(InterruptedGrowth, KeepsTheOldStateWhenTheDiskIsFull) {
  for (const bool with_mount_folder : {false, true}) {
    FailEverywhere(FinishedArchive(), with_mount_folder, RunOutOfSpace);
    FailEverywhere(ArchiveWithReservedData(), with_mount_folder, RunOutOfSpace);
  }
}

TEST(InterruptedGrowth, KeepsTheOldStateWhenAnAccessFails) {
  for (const bool with_mount_folder : {false, true}) {
    FailEverywhere(FinishedArchive(), with_mount_folder, FailOnce);
    FailEverywhere(ArchiveWithReservedData(), with_mount_folder, FailOnce);
  }
}

// A process that is killed cleans nothing up.
TEST(InterruptedGrowth, CanBeRepeatedAfterAKill) {
  const Start start = FinishedArchive();
  MemoryDir folder;
  folder.Restore(start.files);
  std::vector<FileMap> moments;
  folder.disk().fail = [&](const Access&) {
    moments.push_back(folder.Files());
    return Common::Error();
  };
  Common::Error error;
  auto archive = Open(folder, u"a.ext", error);
  archive->seek_end(0);
  WriteExact(*archive, "new.", 4);
  CommitRequest commit;
  archive->control(commit);
  ASSERT_EQ(Add(*archive, "newer."), 0u);
  folder.disk().fail = nullptr;

  for (const FileMap& files : moments) {
    MemoryDir killed;
    killed.Restore(files);
    const std::string content = Content(killed, u"a.ext");
    ASSERT_TRUE(content == start.content || content == start.content + "new.newer.") << content;
    archive = Open(killed, u"a.ext", error);
    ASSERT_EQ(Add(*archive, "again."), 0u);
    archive.reset();
    ASSERT_EQ(Content(killed, u"a.ext"), content + "again.");
  }
}

// Another host does the same while this one looks for reserved data, or is about to name the volume
// with it.
TEST(InterruptedGrowth, IsTakenUpByOneOfTwoHosts) {
  const Start start = ArchiveWithReservedData();
  MemoryDir folder;
  folder.Restore(start.files);
  Common::Error error;
  Open(folder, u"a.ext", error).reset();
  const FileMap taken_up = folder.Files();

  folder.Restore(start.files);
  folder.disk().fail = [&](const Access& access) {
    if (access.name == u"a$1.ext") folder.Restore(taken_up);
    return Common::Error();
  };
  EXPECT_FALSE(Open(folder, u"a.ext", error));
  EXPECT_TRUE(error.Is(file_errors::kLockFailed));

  folder.Restore(start.files);
  folder.disk().fail = [&](const Access& access) {
    if (access.operation == Operation::kMove) folder.Bytes(access.name) = taken_up.at(u"a4.ext");
    return Common::Error();
  };
  EXPECT_FALSE(Open(folder, u"a.ext", error));
  EXPECT_TRUE(error.Is(file_errors::kLockFailed));
  folder.disk().fail = nullptr;
  EXPECT_EQ(Content(folder, u"a.ext"), start.content);
}

// A power cut can take away what was written to a new volume before it had its name.
TEST(InterruptedGrowth, CanBeRepeatedAfterATornWrite) {
  for (const Bytes& torn : {Bytes(5, 'x'), Bytes(31, 0), Bytes(2'000'000, 0)}) {
    MemoryDir folder;
    folder.Restore(FinishedArchive().files);
    folder.Put(u"a$3.ext", torn);
    EXPECT_TRUE(Grow(folder, "new."));
    EXPECT_EQ(Content(folder, u"a.ext"), "one.two.new.");
  }
}

// Of several unfinished volumes none may go while a later one stays: the archive would seem to lack
// a volume. They go when a change is given up, and when the next one takes their names.
TEST(InterruptedGrowth, LeavesNoGapBehind) {
  const Start start = FinishedArchive();
  MemoryDir folder;
  folder.Restore(start.files);
  const auto begin = [&] {
    Common::Error error;
    auto archive = Open(folder, u"a.ext", error, kSmallVolumes);
    archive->seek_end(0);
    const std::string data(1300, 'n');
    WriteExact(*archive, data.data(), data.size());
    return archive;
  };
  auto archive = begin();
  const FileMap unfinished = folder.Files();
  ASSERT_GT(unfinished.size(), start.files.size() + 1);

  std::vector<FileMap> moments;
  folder.disk().fail = [&](const Access&) {
    moments.push_back(folder.Files());
    return Common::Error();
  };
  archive.reset();
  folder.Restore(unfinished);
  archive = begin();
  folder.disk().fail = nullptr;

  for (const FileMap& files : moments) {
    MemoryDir killed;
    killed.Restore(files);
    ASSERT_EQ(Content(killed, u"a.ext"), start.content);
  }
}

}  // namespace
}  // namespace backupmedia::testing
