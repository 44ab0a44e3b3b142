// Which archive a name opens among the files of a folder, and that growing it leaves all of them as
// they were.
#include <gtest/gtest.h>

#include "file_access/join_path.h"
#include "file_access/windows/winnt_dir.h"
#include "kernel/errors/status.h"
#include "platform/paths.h"
#include "tests/archive_media/multi_file/archives.h"
#include "tests/fixtures/temp_folder.h"

namespace backupmedia::testing {
namespace {

using fixtures::Access;
using fixtures::MemoryDir;
using fixtures::Operation;

constexpr uint32_t kExists = file_errors::kAlreadyExists.code;

// One set of files, the name to open and what has to come of it. GrowInItsFolder() and
// GrowInAnotherFolder() both run each case.
struct Case {
  std::string_view what;
  FileMap files;
  std::u16string_view name;
  // The archive's data, or "error " and a hexadecimal code. A case that starts with "error" is
  // opened but not made to grow.
  std::string_view content;
  // An error code; 0 means that the data was added.
  uint32_t result_of_adding = 0;  // in the same folder
  // Takes its default from the member above, so it must stay behind it. The two differ where a
  // name is taken in the archive's folder but free in the other one.
  uint32_t result_in_another = result_of_adding;
  // What may go when the archive grows in the same folder.
  std::vector<std::u16string> leftovers = {};
};

// An archive of one volume, complete in itself.
Bytes Single(uint64_t archive_id, std::string_view data) {
  return VolumeMaker(archive_id).Next(data, true);
}

// Takes the file by value, so the caller's volume stays intact and can serve other cases.
Bytes Damaged(Bytes file, size_t position) {
  file[position] ^= 1;
  return file;
}

// The size and all that follows the header stay as they were.
Bytes Overwritten(Bytes file) {
  std::fill_n(file.begin(), VolumeHeader::kSize, 'x');
  return file;
}

std::vector<Case> Cases() {
  // Volumes that one maker makes in turn continue each other. The flag says whether the archive is
  // complete with this volume: a1 and a2 alone read as "one.", and only a3 brings "two." and
  // "three." to light.
  VolumeMaker a(1);
  const Bytes a1 = a.Next("one.", true);
  const Bytes a2 = a.Next("two.", false);
  const Bytes a3 = a.Next("three.", true);
  const Bytes a4 = a.Unfinished("unfinished");
  // Has the same id as `a`, but no volume that completes it. Its third volume can thus stand
  // behind a1 and a2 without making them readable to the end.
  VolumeMaker without_end(1);
  without_end.Next("-", false);
  without_end.Next("-", false);
  const Bytes other3 = without_end.Next("unfinished", false);
  const Bytes other1 = Single(2, "other");
  const Bytes other2 = Single(3, "stranger");
  // b2 is complete but is the second volume of a foreign archive; b1 alone is the start of an
  // archive whose end is missing.
  VolumeMaker b(4);
  const Bytes b1 = b.Next("-", false);
  const Bytes b2 = b.Next("2", true);

  // Fields that a case leaves out keep their defaults: adding succeeds in both folders and no file
  // may go. "kExists, 0" stands for a next name that is taken here, but not in a mount folder. A
  // description that begins with "..." continues the one before it.
  return {
      {"named by any of its volumes: the first",
       {{u"a.ext", a1}, {u"a2.ext", a2}, {u"a3.ext", a3}},
       u"a.ext",
       "one.two.three."},
      {"... the last",
       {{u"a.ext", a1}, {u"a2.ext", a2}, {u"a3.ext", a3}},
       u"a3.ext",
       "one.two.three."},
      {"... an inner one",
       {{u"a.ext", a1}, {u"a2.ext", a2}, {u"a3.ext", a3}},
       u"a2.ext",
       "one.two.three."},
      {"the first volume has its number, too",
       {{u"a1.ext", a1}, {u"a2.ext", a2}, {u"a3.ext", a3}},
       u"a1.ext",
       "one.two.three."},
      {"... and is named without it",
       {{u"a1.ext", a1}, {u"a2.ext", a2}, {u"a3.ext", a3}},
       u"a.ext",
       "one.two.three."},
      {"a number that belongs to the name", {{u"a1.ext", a1}}, u"a1.ext", "one."},

      {"three backups whose names look like one archive",
       {{u"b.ext", other1}, {u"b1.ext", a1}, {u"b2.ext", other2}},
       u"b1.ext",
       "one."},
      {"the next name is taken by another backup",
       {{u"a.ext", a1}, {u"a2.ext", other1}},
       u"a.ext",
       "one.",
       kExists,
       0},
      {"... by the second volume of another backup",
       {{u"a.ext", a1}, {u"a2.ext", b2}},
       u"a.ext",
       "one.",
       kExists,
       0},
      {"another backup has a higher number",
       {{u"a.ext", a1}, {u"a7.ext", other1}, {u"a8.ext", b2}},
       u"a.ext",
       "one."},
      {"a renamed copy of a newer volume",
       {{u"a.ext", a1}, {u"a-copy.ext", a3}, {u"a9.ext", a3}},
       u"a.ext",
       "one."},
      {"an append that was never finished",
       {{u"a.ext", a1}, {u"a2.ext", a2}, {u"a3.ext", a3}, {u"a4.ext", a4}},
       u"a.ext",
       "one.two.three.",
       0,
       0,
       {u"a4.ext"}},
      {"... which is named",
       {{u"a.ext", a1}, {u"a2.ext", a2}, {u"a3.ext", a3}, {u"a4.ext", a4}},
       u"a4.ext",
       "one.two.three.",
       0,
       0,
       {u"a4.ext"}},
      {"the last volume of a continued archive is away, or another program never made it",
       {{u"a.ext", a1}, {u"a2.ext", a2}},
       u"a.ext",
       "one.",
       kExists,
       0},
      {"... and the others are named",
       {{u"a.ext", a1}, {u"a2.ext", a2}},
       u"a2.ext",
       "one.",
       kExists,
       0},
      {"... of several",
       {{u"a.ext", a1}, {u"a2.ext", a2}, {u"a3.ext", other3}},
       u"a3.ext",
       "one.",
       kExists,
       0},
      {"a copy of the first volume has the next name",
       {{u"a.ext", a1}, {u"a2.ext", a1}},
       u"a.ext",
       "one.",
       kExists,
       0},
      {"an empty file has the next name",
       {{u"a.ext", a1}, {u"a2.ext", {}}},
       u"a.ext",
       "one.",
       0,
       0,
       {u"a2.ext"}},

      {"a file that is no archive has the next name",
       {{u"a.ext", a1}, {u"a2.ext", Bytes(100, 'x')}},
       u"a.ext",
       "one.",
       kExists,
       0},
      {"a file that is no archive has the first volume's number",
       {{u"a.ext", a1}, {u"a1.ext", Bytes(100, 'x')}, {u"a2.ext", a2}, {u"a3.ext", a3}},
       u"a.ext",
       "one.two.three."},
      {"a damaged volume stands where the one after the next would",
       {{u"a.ext", a1}, {u"a3.ext", Damaged(a3, 20)}},
       u"a.ext",
       "one.",
       file_errors::kFileCorrupted.code},

      {"the newest volume's table is damaged",
       {{u"a.ext", a1}, {u"a2.ext", a2}, {u"a3.ext", Damaged(a3, a3.size() - 10)}},
       u"a.ext",
       "error 4000d"},
      {"the newest volume's header is damaged",
       {{u"a.ext", a1}, {u"a2.ext", a2}, {u"a3.ext", Damaged(a3, 20)}},
       u"a.ext",
       "error 4000d"},
      {"something else was written over the newest volume's header",
       {{u"a.ext", a1}, {u"a2.ext", a2}, {u"a3.ext", Overwritten(a3)}},
       u"a.ext",
       "error 4000d"},
      {"a power cut left zeros of the newest volume",
       {{u"a.ext", a1}, {u"a2.ext", Bytes(a2.size(), 0)}},
       u"a.ext",
       "error 4000d"},
      {"the volume before an unfinished one is missing",
       {{u"a.ext", a1}, {u"a2.ext", a2}, {u"a4.ext", a4}},
       u"a.ext",
       "error 40011"},
      {"the last volume is missing", {{u"b.ext", b1}}, u"b.ext", "error 40012"},
      {"no volume at all", {{u"other.ext", a1}}, u"a.ext", "error 40011"},
      {"no archive", {{u"a.ext", Bytes(100, 'x')}}, u"a.ext", "error 4000d"},
  };
}

void GrowInItsFolder(const Case& c) {
  MemoryDir folder;
  folder.Restore(c.files);
  EXPECT_EQ(Content(folder, c.name), c.content);
  // Opening must not even remove a leftover; that is left to the first write.
  EXPECT_EQ(folder.Files(), c.files) << "opening changed something";
  if (c.content.starts_with("error")) return;

  Common::Error error;
  auto archive = Open(folder, c.name, error);
  EXPECT_EQ(Add(*archive, "new"), c.result_of_adding);
  // The archive has to be closed before it is opened again, as a volume that is being written
  // cannot be read through a second opening.
  archive.reset();
  // With "one.two.three." and a result of 0 this is "one.two.three.new"; after a refusal the old
  // content must still be there.
  const std::string grown = std::string(c.content) + (c.result_of_adding ? "" : "new");
  EXPECT_EQ(Content(folder, c.name), grown);
  for (const auto& [name, bytes] : c.files) {
    // The new volume may take the place of a leftover, such as a4.ext, so its old bytes are not
    // expected.
    if (std::ranges::count(c.leftovers, name) > 0) continue;
    EXPECT_EQ(folder.Bytes(name), bytes);
  }
}

// Turns a Linux path into the form that winnt_dir takes. value() throws if the path cannot be
// joined, which fails the test.
std::u16string FolderPath(const std::filesystem::path& path) {
  return JoinPath(u"", platform::PathFromLinux(path.native())).value();
}

// As a mount folder does it, in two calls. Leftovers stay, too.
void GrowInAnotherFolder(const Case& c) {
  MemoryDir archive_folder;
  archive_folder.Restore(c.files);
  MemoryDir mount_folder;
  // New volumes go to the first folder, and volumes are looked for in both. Declared after the two
  // folders, the union is destroyed before them.
  const auto folders = Unite(mount_folder, archive_folder);

  EXPECT_EQ(Content(*folders, c.name), c.content);
  if (!c.content.starts_with("error")) {
    std::string content(c.content);
    // The archive is opened anew for each addition, so the second one has to find the volume that
    // the first one left in the mount folder.
    for (const char* addition : {"new.", "newer."}) {
      Common::Error error;
      auto archive = Open(*folders, c.name, error);
      ASSERT_TRUE(archive);
      EXPECT_EQ(Add(*archive, addition), c.result_in_another);
      archive.reset();
      if (!c.result_in_another) content += addition;
      EXPECT_EQ(Content(*folders, c.name), content);
    }
    // One new volume for each of the two additions, or no file at all if they were refused.
    EXPECT_EQ(mount_folder.Files().size(), c.result_in_another ? 0u : 2u);
  }
  EXPECT_EQ(archive_folder.Files(), c.files);
}

TEST(ArchiveFolder, GrowsWithoutChangingTheFilesThatItHeld) {
  for (const Case& c : Cases()) {
    SCOPED_TRACE(c.what);
    GrowInItsFolder(c);
    GrowInAnotherFolder(c);
  }
}

// A mount folder that served another archive of the same name.
TEST(ArchiveFolder, OldFilesInAMountFolderHideNoVolumes) {
  VolumeMaker other(2);
  // Makes `old` a second volume, so that it has the right name and place in the mount folder and
  // only its archive is another one.
  other.Next("-", true);
  const Bytes old = other.Next("other", true);
  MemoryDir mount_folder;
  mount_folder.Put(u"a2.ext", old);
  VolumeMaker a(1);
  MemoryDir archive_folder;
  archive_folder.Put(u"a.ext", a.Next("one.", true));
  archive_folder.Put(u"a2.ext", a.Next("two.", true));
  const auto folders = Unite(mount_folder, archive_folder);

  EXPECT_EQ(Content(*folders, u"a2.ext"), "one.two.");
  Common::Error error;
  auto archive = Open(*folders, u"a2.ext", error);
  EXPECT_EQ(Add(*archive, "three."), 0u);
  archive.reset();
  EXPECT_EQ(Content(*folders, u"a2.ext"), "one.two.three.");
  EXPECT_EQ(mount_folder.Bytes(u"a2.ext"), old);
  // The old file and the new volume: the latter had to take a name that the mount folder did not
  // have yet.
  EXPECT_EQ(mount_folder.Files().size(), 2u);
}

// Separate backups side by side, mounted from one folder: the second one's name is there already,
// for a volume of the first.
TEST(ArchiveFolder, ServesTwoBackupsWithOneMountFolder) {
  MemoryDir archive_folder;
  archive_folder.Put(u"b1.ext", Single(1, "first."));
  archive_folder.Put(u"b12.ext", Single(2, "second."));
  const FileMap before = archive_folder.Files();
  MemoryDir mount_folder;
  const auto folders = Unite(mount_folder, archive_folder);
  Common::Error error;
  // The second round has to tell apart the volumes that both backups put into the mount folder in
  // the first. Each archive is a temporary and is closed at the end of its statement, before the
  // next one is opened.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Add(*Open(*folders, u"b1.ext", error), "1"), 0u);
    EXPECT_EQ(Add(*Open(*folders, u"b12.ext", error), "2"), 0u);
  }
  EXPECT_EQ(Content(*folders, u"b1.ext"), "first.11");
  EXPECT_EQ(Content(*folders, u"b12.ext"), "second.22");
  EXPECT_EQ(mount_folder.Files().size(), 4u);
  EXPECT_EQ(archive_folder.Files(), before);
}

// It may hold what a user wrote. What an interrupted mount left there holds nothing.
TEST(ArchiveFolder, AMountedVolumeEndsTheFoldersUseOnceTheArchiveHasGoneOnWithoutIt) {
  VolumeMaker a(1);
  const Bytes a1 = a.Next("one.", true);
  // A copy of the maker goes on from a1 without moving `a` itself. So `mounted` and the next
  // volume of `a` are rivals: both claim to follow a1.
  const Bytes mounted = VolumeMaker(a).Next("mounted", true);
  const Bytes leftover = VolumeMaker(a).Unfinished("mounted");
  MemoryDir mount_folder, archive_folder;
  const auto folders = Unite(mount_folder, archive_folder);
  archive_folder.Put(u"a.ext", a1);
  // The files add up: the archive has two, three and then four volumes, while the mounted one
  // still follows the first.
  for (const char16_t* newest : {u"a2.ext", u"a3.ext", u"a4.ext"}) {
    archive_folder.Put(newest, a.Next("more.", true));
    for (const char16_t* name : {u"a.ext", newest}) {
      // Has to be put there again, as the last round ended with the leftover in its place.
      mount_folder.Put(u"a2.ext", mounted);
      Common::Error error;
      EXPECT_FALSE(Open(*folders, name, error));
      EXPECT_EQ(HostResult(error), 80u);
    }
    mount_folder.Put(u"a2.ext", leftover);
    // The number of "more." grows with each round, so only the beginning is compared.
    EXPECT_TRUE(Content(*folders, newest).starts_with("one.more."));
  }
}

// Until they come back, it serves the archive that others lack the end of.
TEST(ArchiveFolder, AMountFolderThatWentOnWithoutTheLastVolumesIsRefusedWhenTheyComeBack) {
  VolumeMaker a(1);
  MemoryDir mount_folder, archive_folder;
  archive_folder.Put(u"a.ext", a.Next("one.", true));
  // Not complete without the next volume, so the archive reads as "one." for now and additions
  // follow that state.
  archive_folder.Put(u"a2.ext", a.Next("two.", false));
  const auto folders = Unite(mount_folder, archive_folder);
  Common::Error error;
  for (int calls = 1; calls <= 3; ++calls) {
    ASSERT_EQ(Add(*Open(*folders, u"a2.ext", error), "new."), 0u);
    const FileMap mounted = mount_folder.Files();
    const FileMap incomplete = archive_folder.Files();
    // Made by a copy, so that `a` stays behind its second volume and each pass brings the same
    // third one.
    archive_folder.Put(u"a3.ext", VolumeMaker(a).Next("three.", true));
    const FileMap complete = archive_folder.Files();
    for (const char16_t* name : {u"a.ext", u"a2.ext", u"a3.ext"}) {
      EXPECT_FALSE(Open(*folders, name, error));
      EXPECT_EQ(HostResult(error), 80u);
    }
    // A refused opening must not tidy up in either folder, for both states may hold data that
    // exists nowhere else.
    EXPECT_EQ(mount_folder.Files(), mounted);
    EXPECT_EQ(archive_folder.Files(), complete);
    // Takes the third volume away again, so that the next pass can add to the mount folder once
    // more.
    archive_folder.Restore(incomplete);
  }
}

// Named by a volume that both states have, it must not come back as it was.
TEST(ArchiveFolder, AMountFolderDoesNotBringAnOldStateBack) {
  VolumeMaker a(1);
  const Bytes a1 = a.Next("one.", true);
  MemoryDir mount_folder;
  mount_folder.Put(u"a2.ext", VolumeMaker(a).Next("mounted", true));
  MemoryDir archive_folder;
  archive_folder.Put(u"a.ext", a1);
  const auto folders = Unite(mount_folder, archive_folder);
  EXPECT_EQ(Content(*folders, u"a.ext"), "one.mounted");

  // A second volume that follows a1 just as the mounted one does. From now on the two folders
  // contradict each other, and the first volume alone does not show which of them is meant.
  archive_folder.Put(u"a2.ext", VolumeMaker(a).Next("two.", true));
  Common::Error error;
  EXPECT_FALSE(Open(*folders, u"a.ext", error));
  EXPECT_EQ(HostResult(error), 80u);
  archive_folder.Put(u"a3.ext", Damaged(a.Next("three.", true), 20));  // it may be newer
  EXPECT_EQ(Content(*folders, u"a.ext"), "error 4000d");
}

// The second volume completes the archive, so leaving it out would show "one." as if that were the
// current state. The failure has to be reported, whether it comes from listing, opening or
// reading.
TEST(ArchiveFolder, AnUnreadableNewestVolumeIsNotPassedOver) {
  MemoryDir folder;
  VolumeMaker a(1);
  folder.Put(u"a.ext", a.Next("one.", true));
  folder.Put(u"a2.ext", a.Next("two.", true));
  for (const Operation operation : {Operation::kOpen, Operation::kRead, Operation::kList}) {
    folder.disk().fail = [&](const Access& access) {
      const bool fails = access.operation == operation && access.name.ends_with(u"a2.ext");
      return fails ? Common::Error(Here(), file_errors::kReadFailed) : Common::Error();
    };
    EXPECT_EQ(Content(folder, u"a.ext"), "error 40001");
  }
}

// It may still know each file by its name.
TEST(ArchiveFolder, ADamagedOneThatDoesNotListAllVolumesIsReadButDoesNotChange) {
  VolumeMaker a(1);
  MemoryDir folder, mount_folder;
  folder.Put(u"a.ext", a.Next("one.", true));
  folder.Put(u"a2.ext", a.Next("two.", true));
  folder.Put(u"a3.ext", a.Next("three.", true));
  const auto folders = Unite(mount_folder, folder);
  // The listing breaks off at the start or at one of the three files.
  for (const std::u16string_view last_listed : {u"", u"a.ext", u"a2.ext", u"a3.ext"}) {
    for (const char16_t* name : {u"a.ext", u"a2.ext", u"a3.ext"}) {
      bool hides_names = false;
      folder.disk().fail = [&](const Access& access) {
        // Listing fails at the chosen entry. Once `hides_names` is set, any other operation on a
        // fourth volume fails as well, and then nothing can tell whether the archive goes on.
        const bool fails = access.operation == Operation::kList
                               ? access.name == last_listed
                               : hides_names && access.name.ends_with(u"4.ext");
        return fails ? Common::Error(Here(), file_errors::kReadFailed) : Common::Error();
      };
      EXPECT_EQ(Content(*folders, name), "one.two.three.");
      // Without a mount folder, the broken listing alone is an error.
      EXPECT_EQ(Content(folder, name), "error 40001");
      // The hook holds a reference to this variable, so the change takes effect at once.
      hides_names = true;
      EXPECT_EQ(Content(*folders, name), "error 40001");
    }
  }
  const auto cannot_list = [](const Access& access) {
    const bool fails = access.operation == Operation::kList;
    return fails ? Common::Error(Here(), file_errors::kReadFailed) : Common::Error();
  };
  folder.disk().fail = nullptr;
  // Only the archive's folder may have a damaged listing; for the mount folder, which can hold
  // files under other names, it is an error.
  mount_folder.disk().fail = cannot_list;
  EXPECT_EQ(Content(*folders, u"a.ext"), "error 40001");
  // An older state never stands in for a newer one that lacks a volume.
  mount_folder.disk().fail = nullptr;
  folder.disk().fail = cannot_list;
  // The third volume shows that the second existed. The result must be an error about the gap, not
  // the content "one.".
  folder.delete_file(u"a2.ext");
  EXPECT_EQ(Content(*folders, u"a.ext"), "error 40011");
}

// Whether the archive has left a mounted volume is not known before its end was read.
TEST(ArchiveFolder, AnUnreadableMountedVolumeIsNotTakenForAnother) {
  VolumeMaker a(1);
  MemoryDir mount_folder, archive_folder;
  archive_folder.Put(u"a.ext", a.Next("one.", true));
  mount_folder.Put(u"a2.ext", VolumeMaker(a).Unfinished("mounted"));
  archive_folder.Put(u"a2.ext", a.Next("two.", true));
  const auto folders = Unite(mount_folder, archive_folder);
  mount_folder.disk().fail = [](const Access& access) {
    // The header can be read but nothing behind it. The volume is thus known to follow a1, but not
    // whether it is a mere leftover or holds data.
    const bool fails = access.operation == Operation::kRead && access.offset >= VolumeHeader::kSize;
    return fails ? Common::Error(Here(), file_errors::kReadFailed) : Common::Error();
  };
  EXPECT_EQ(Content(*folders, u"a2.ext"), "error 40001");
}

// Two hosts open the archive in the same state; the first one to finish has won.
TEST(ArchiveFolder, AVolumeThatSomebodyFinishedMeanwhileStays) {
  MemoryDir folder;
  folder.Put(u"a.ext", VolumeMaker(1).Next("one.", true));
  Common::Error error;
  // Both are opened before either one writes, so both mean to make the second volume.
  auto first = Open(folder, u"a.ext", error);
  auto second = Open(folder, u"a.ext", error);
  EXPECT_EQ(Add(*first, "first"), 0u);
  EXPECT_EQ(Add(*second, "second"), file_errors::kLockFailed.code);
  first.reset();
  // A repeated write must fail, too; the loser may not go on behind a volume that it never read.
  second->seek_end(0);
  WriteExact(*second, "second", 6);
  EXPECT_EQ(HostResult(second->take_error()), 32u);
  second.reset();
  EXPECT_EQ(Content(folder, u"a.ext"), "one.first");
}

// A new volume is closed for a moment while it gets its name, and again before it is written to.
// Then another host may take it for a leftover, and bring its own.
TEST(ArchiveFolder, IsInUseWhenANewVolumeGoesWhileNobodyHoldsIt) {
  VolumeMaker a(1);
  const Bytes a1 = a.Next("one.", true);
  const Bytes a2 = a.Next("other", true);
  struct Moment {
    Operation operation;
    std::u16string_view name;
    FileMap files;  // from then on
  };
  // The new volume is gone before it is renamed; it is still there, but another a2.ext has taken
  // its name; it is gone after it was renamed, before it is opened again.
  for (const auto& [operation, name, files] :
       {Moment{Operation::kMove, u"a$3.ext", {{u"a.ext", a1}}},
        Moment{Operation::kMove, u"a$3.ext", {{u"a.ext", a1}, {u"a2.ext", a2}, {u"a$3.ext", a2}}},
        Moment{Operation::kOpen, u"a2.ext", {{u"a.ext", a1}}}}) {
    MemoryDir folder;
    folder.Put(u"a.ext", a1);
    Common::Error error;
    const auto archive = Open(folder, u"a.ext", error);
    folder.disk().fail = [&](const Access& access) {
      const bool is_now = access.operation == operation && access.name == name;
      // a2.ext may also be looked for before it exists. The files are exchanged only once the
      // named one is there, which is the moment that is meant.
      if (is_now && folder.Files().contains(access.name)) folder.Restore(files);
      return Common::Error();
    };
    archive->seek_end(0);
    WriteExact(*archive, "new", 3);
    EXPECT_EQ(HostResult(archive->take_error()), 32u);
    // a2.ext must be there just when the other host brought it: the writer neither removes that
    // one nor leaves its own behind.
    EXPECT_EQ(folder.Files().contains(u"a2.ext"), files.contains(u"a2.ext"));
  }
}

// What seems to be a leftover may be the volume that another host has just made.
TEST(ArchiveFolder, AVolumeThatSomebodyFinishesAfterTheFirstLookStays) {
  VolumeMaker a(1);
  MemoryDir folder;
  folder.Put(u"a.ext", a.Next("one.", true));
  folder.Put(u"a2.ext", VolumeMaker(a).Unfinished("other"));
  const Bytes finished = a.Next("other", true);
  Common::Error error;
  const auto archive = Open(folder, u"a.ext", error);
  // Counts from here on, as the archive is already open: its first look at a2.ext finds the
  // leftover, and just before the second the file becomes a finished volume.
  int looks = 0;
  folder.disk().fail = [&](const Access& access) {
    const bool is_look = access.name == u"a2.ext" && (access.operation == Operation::kOpen ||
                                                      access.operation == Operation::kDelete);
    if (is_look && ++looks == 2) folder.Bytes(u"a2.ext") = finished;
    return Common::Error();
  };
  EXPECT_EQ(Add(*archive, "new"), file_errors::kLockFailed.code);
  EXPECT_EQ(folder.Bytes(u"a2.ext"), finished);
}

// With real files, named by an absolute path.
TEST(ArchiveFolder, GrowsOnDisk) {
  const fixtures::TempFolder root;
  VolumeMaker a(1);
  const Bytes first = a.Next("one.", true);
  // Creates the folder; the file itself is counted at the end.
  root.Write("mount/other", {});
  root.Write("archive/a.ext", first);
  winnt_dir mount_folder(FolderPath(root.path() / "mount"));
  winnt_dir archive_folder(FolderPath(root.path() / "archive"));
  const auto folders = Unite(mount_folder, archive_folder);
  const std::u16string name = *archive_folder.path() + u"a.ext";

  Common::Error error;
  auto archive = Open(*folders, name, error);
  ASSERT_TRUE(archive) << std::hex << error.Code();
  EXPECT_EQ(Add(*archive, "two."), 0u);
  EXPECT_EQ(Add(*archive, "three."), 0u);
  // The additions are made, but the writer still holds its volume until it is closed below.
  EXPECT_EQ(Content(*folders, name), "error 40017");  // while it is open for writing
  archive.reset();
  EXPECT_EQ(Content(*folders, name), "one.two.three.");
  EXPECT_EQ(root.Read("archive/a.ext"), first);
  const std::filesystem::directory_iterator files(root.path() / "mount");
  // The file "other" and one volume for each addition.
  EXPECT_EQ(std::distance(begin(files), end(files)), 3);
}

TEST(ArchiveFolder, OfManyVolumesNeedsFewDescriptors) {
  const fixtures::TempFolder root;
  VolumeMaker a(1);
  std::string all;
  for (int number = 1; number <= 200; ++number) {
    const std::string text = std::to_string(number) + ".";
    all += text;
    // Only the last volume completes the archive, so it can be read only if all 200 are found.
    root.Write(number == 1 ? "a.ext" : "a" + std::to_string(number) + ".ext",
               a.Next(text, number == 200));
  }
  winnt_dir folder(FolderPath(root.path()));
  Common::Error error;
  const auto archive = Open(folder, u"a.ext", error);
  ASSERT_TRUE(archive);
  EXPECT_EQ(ReadAll(*archive), all);
  // Counted after everything was read, so each volume has been needed by then. One descriptor kept
  // for each of the 200 would exceed the limit of 100.
  const std::filesystem::directory_iterator open_files("/proc/self/fd");
  EXPECT_LT(std::distance(begin(open_files), end(open_files)), 100);
  EXPECT_EQ(Add(*archive, "new"), 0u);
  EXPECT_EQ(ReadAll(*archive), all + "new");
}

// Volumes of an archive without an extension have names that folders have, too.
TEST(ArchiveFolder, MayHoldFoldersWithNamesOfVolumes) {
  const fixtures::TempFolder root;
  root.Write("mount/other", {});
  root.Write("archive/backup", VolumeMaker(1).Next("one.", true));
  // Writing a file below them makes backup1 and backup2 folders, on the very names that volumes of
  // "backup" would have.
  root.Write("archive/backup1/file", {});
  root.Write("archive/backup2/file", {});
  winnt_dir mount_folder(FolderPath(root.path() / "mount"));
  winnt_dir archive_folder(FolderPath(root.path() / "archive"));
  const auto folders = Unite(mount_folder, archive_folder);

  Common::Error error;
  // In the mount folder the name for the second volume is free, so the folders in the archive's
  // place do no harm.
  EXPECT_EQ(Add(*Open(*folders, u"backup", error), "two."), 0u);
  EXPECT_EQ(Content(*folders, u"backup"), "one.two.");
  EXPECT_EQ(Content(archive_folder, u"backup"), "one.");
  // Opening succeeds, since the folders are not taken for volumes. Only the write fails, as the
  // new volume would need a name that a folder has.
  const auto archive = Open(archive_folder, u"backup", error);
  archive->seek_end(0);
  WriteExact(*archive, "two.", 4);
  EXPECT_EQ(HostResult(archive->take_error()), 80u);
}

}  // namespace
}  // namespace backupmedia::testing
