/*
 * Puts the FAT driver through its paces on image files that mkfs.fat formats, and lets fsck.fat
 * and mtools judge what it leaves behind. FatVolume ties the three layers together: the image, a
 * disk that records accesses and can make them fail, and the mounted root that tests work with.
 * The usual path is to mount, change something, unmount so that the image has everything, and then
 * let another program look. Tests of failures keep a copy of the volume, put it back before each
 * round, arm the failure at the next access number, act, and mount again to see what is really
 * stored. Tests of cut writes replay a disk in memory up to each possible end. The last tests
 * damage volumes by hand and check what stays reachable.
 */
#include "fs_drivers/fat/fat_driver.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <set>

#include "fs_drivers/open_driver.h"
#include "fs_formats/fat/boot_sector.h"
#include "kernel/text/letter_case.h"
#include "kernel/text/utf.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/memory_disk.h"
#include "tests/fixtures/recording_disk.h"
#include "tests/fixtures/seeds.h"
#include "tests/fixtures/volume_model.h"

namespace {

// A parameter of FatWidths: the size of the image in bytes and the shell command that formats it.
// The name ends up in the names of the tests, so it has to be unique and made of letters and
// digits.
struct Width {
  const char* name;
  uint64_t size;
  const char* make;
};

// GoogleTest prints parameters with this, and PrintToStringParamName turns the result into the
// suffix of each test. Without it both would show the bytes of the struct.
std::ostream& operator<<(std::ostream& out, const Width& width) { return out << width.name; }

// Few clusters, so that a volume is full now and then.
const Width kWidths[] = {
    {"Fat12", 1 << 20, "mkfs.fat -F12 -s2 $img"},
    {"Fat16", 3 << 20, "mkfs.fat -F16 -s1 $img"},
    {"Fat32", 35 << 20,
     "mkfs.fat -F32 -s1 $img && truncate -s 32M big && mcopy -i $img big '::$big' && rm big"},
};

// With -n the checker changes nothing, and its exit status tells whether it found errors.
constexpr char kCheck[] = "fsck.fat -n $img";

// A volume that mkfs.fat made, and its files as the library sees them.
class FatVolume {
 public:
  // EXPECT instead of ASSERT, as the latter contains a return with a value, which a constructor
  // does not allow. A failed command therefore lets the test go on until its Mount.
  FatVolume(uint64_t size, const std::string& make) : image(size) {
    EXPECT_TRUE(image.Run(make)) << image.output();
  }

  // Starts with a new disk object each time, so that the list of writes is empty and armed
  // failures are gone. References to the earlier disk or root dangle afterwards; tests that keep a
  // reference to the disk call TryMountFileSystem themselves. A failed ASSERT in here leaves this
  // method, not the test.
  void Mount() {
    Unmount();
    disk = std::make_unique<fixtures::RecordingDisk>(image.path());
    root = TryMountFileSystem(*disk, 0, Fdisk::SectorCount(*disk));
    ASSERT_TRUE(root);
  }
  void Unmount() {
    // The root works on the disk until its destructor is through, so it has to go first.
    root = nullptr;
    disk = nullptr;
  }
  // Leaves the volume unmounted, since the checker should see what has reached the image. Call
  // Mount before the root is used again.
  bool IsSound() {
    Unmount();
    return image.Run(kCheck);
  }

  // Opens, writes and closes. When the file cannot be created, the ASSERT leaves just this method,
  // and the test goes on with a failure noted. An empty text is fine: nothing is written and done
  // stays 0.
  void Write(const std::string& path, const std::string& text) {
    const std::unique_ptr<rio_file> file(root->create_file(Utf8ToWide(path), true, nullptr));
    ASSERT_TRUE(file) << path << ": error " << root->take_error().Code();
    uint64_t done = 0;
    file->write(text.data(), text.size(), done);
    EXPECT_EQ(done, text.size());
  }
  // Gives the content, or a text such as "error 262161" when the file cannot be opened. Tests can
  // thus compare either outcome with one string, and a missing file is never mistaken for an empty
  // one. The error is taken from the root, so that it does not show up in a later check.
  std::string Read(const std::string& path) {
    const std::unique_ptr<ri_file> file(root->open_file(Utf8ToWide(path), true));
    if (!file) return "error " + std::to_string(root->take_error().Code());
    std::string text(file->size(), 0);
    uint64_t done = 0;
    file->read(text.data(), text.size(), done);
    EXPECT_EQ(done, text.size());
    return text;
  }

  // Members are destroyed from the last to the first: the root, then the disk under it, then the
  // image under both. Keep them in this order.
  fixtures::DiskImage image;
  std::unique_ptr<fixtures::RecordingDisk> disk;
  std::unique_ptr<rio_dir> root;
};

class FatWidths : public testing::TestWithParam<Width> {
 protected:
  // A random life on the volume as it is now, and what other programs say of it afterwards.
  void Live(uint32_t seed) {
    volume.Mount();
    fixtures::VolumeModel model(*volume.root, seed, 200000);
    model.Run(400);
    model.Check();
    // A life in which nothing was refused counts as a failure, as it would not have come to the
    // limits that the small volumes are there for.
    EXPECT_GT(model.refusals(), 0);
    EXPECT_TRUE(volume.IsSound()) << volume.image.output();

    // IsSound has destroyed the root that the model was given, so this has to work without it. The
    // folder lies next to the image because the command below names it by a relative path. That
    // command also removes both folders once they agree, so that the next life can create them
    // anew.
    model.SaveTo(std::filesystem::path(volume.image.path()).parent_path() / "expected");
    // The check refuses volumes that use their last cluster.
    EXPECT_TRUE(
        volume.image.Run("mkdir seen && MTOOLS_SKIP_CHECK=1 mcopy -s -i $img '::/*' seen && "
                         "diff -r -x '$big' expected seen && rm -r expected seen"))
        << volume.image.output();
  }

  // GoogleTest sets the parameter before it constructs the fixture, so it can be used here. Each
  // test gets a newly formatted volume.
  FatVolume volume{GetParam().size, GetParam().make};
};

INSTANTIATE_TEST_SUITE_P(Fat, FatWidths, testing::ValuesIn(kWidths),
                         testing::PrintToStringParamName());

TEST_P(FatWidths, LiveThroughAnythingUntilTheyAreFull) {
  // Formatting once and copying back for each seed is quicker than making the volume again, above
  // all with the large file on FAT32. Sparse copies leave out the long runs of zeros.
  ASSERT_TRUE(volume.image.Run("cp --sparse=always $img empty"));
  for (const uint32_t seed : fixtures::Seeds(5)) {
    SCOPED_TRACE(seed);
    ASSERT_TRUE(volume.image.Run("cp --sparse=always empty $img"));
    Live(seed);
    // After a failed comparison the folders "expected" and "seen" are still there, and the next
    // seed would stumble over them with an unrelated failure.
    if (HasFailure()) return;
  }
}

// One access to the device fails somewhere in a life, which goes on. Only what that operation wrote
// into a file may be there in part.
TEST_P(FatWidths, LoseNothingByOneFailedAccess) {
  ASSERT_TRUE(volume.image.Run("cp --sparse=always $img empty"));
  for (const uint32_t seed : fixtures::Seeds(3)) {
    for (const auto operation : {Fdisk::IoOperation::kRead, Fdisk::IoOperation::kWrite}) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", operation " << int(operation));
      ASSERT_TRUE(volume.image.Run("cp --sparse=always empty $img"));
      volume.Mount();
      fixtures::VolumeModel model(*volume.root, seed, 30'000);
      // From here on the model has to put up with operations that fail for the device's sake. It
      // is switched back before the final check, when nothing may be amiss any more.
      model.DeviceMayFail();
      // Spreads the failing access over the life by the seed. A seed of 3 gives 23757, so read 57
      // fails (23757 % 60) or, in the other round, write 157 (23757 % 400). Counting starts at 0
      // with the first such access after this call.
      volume.disk->Fail(operation,
                        seed * 7919 % (operation == Fdisk::IoOperation::kRead ? 60 : 400));
      model.Run(120);
      volume.disk->Heal();
      // The request goes out twice. The first one may still report the failure from before the
      // disk healed, and that error is dropped. The second one has no such excuse: an error now
      // would mean that the driver cannot recover while it stays mounted.
      DismountRequest flush;
      volume.root->control(flush);
      volume.root->take_error();  // may tell of what failed
      volume.root->control(flush);
      EXPECT_FALSE(volume.root->has_error());
      volume.Mount();
      // Mount has replaced the root, so the model needs the new one. Its check then reads what is
      // on the disk and not what the old root remembered.
      model.Remount(*volume.root);
      model.DeviceMayFail(false);
      model.Check();
      EXPECT_TRUE(volume.IsSound()) << volume.image.output();
      if (HasFailure()) return;
    }
  }
}

// The setup treats FAT32 apart: there the 16-bit table size at byte 22 is 0, and dd puts
// 0xFFFFFFFF at byte 1000, which is byte 488 of the second sector, the count of free clusters.
// That value stands for "unknown". The driver then has to count by itself, but may not store the
// result. Without conv=notrunc, dd would cut the image off behind these four bytes.
TEST_P(FatWidths, StayUntouchedWhileTheyAreOnlyRead) {
  // Whoever wrote to the volume last did not know how much is free.
  ASSERT_TRUE(
      volume.image.Run("yes | head -c 5000 >file && mcopy -i $img file :: &&"
                       "printf '\\377\\377\\377\\377' >unknown &&"
                       "{ [ $(od -An -tu2 -j22 -N2 $img) != 0 ] ||"
                       "  dd if=unknown of=$img bs=1 seek=1000 conv=notrunc; }"));
  volume.Mount();
  EXPECT_EQ(volume.Read("FILE").size(), 5000u);
  const i_dir::space space = volume.root->free_space();
  EXPECT_GT(space.free, 0u);
  // Less than the total, strictly, because the file of 5000 bytes takes clusters.
  EXPECT_LT(space.free, space.total);
  volume.root->volume_label();
  // The request is taken by a non-const reference, which no temporary can bind to. Dereferencing a
  // new unique_ptr gives an lvalue that lives until the end of the statement.
  volume.root->control(*std::make_unique<DismountRequest>());
  EXPECT_TRUE(volume.disk->writes().empty());
  // Looked at twice, as both the request and the destructor are moments when a driver writes what
  // it has held back. The disk has to outlive the root here for its list of writes, hence no
  // Unmount.
  volume.root = nullptr;
  EXPECT_TRUE(volume.disk->writes().empty());
}

class Fat : public testing::Test {
 protected:
  // The listing of the root, names with their short ones.
  std::vector<std::string> List() {
    std::vector<std::string> names;
    const std::unique_ptr<i_dir::iterator> entry(volume.root->begin());
    // The end of the listing is an error too, so one condition stops at the end and at failures. A
    // listing cut short by a failure shows in the comparison with the expected names. An entry
    // without a separate short name gives its name and a trailing space.
    for (; entry && !entry->has_error(); entry->next()) {
      names.push_back(WideToUtf8(entry->name()) + " " + WideToUtf8(entry->short_name()));
    }
    return names;
  }

  // Clusters of two sectors, so 1024 bytes, which is 32 directory entries. The label takes the
  // first entry of the root, which moves the files behind it by one, but List is not expected to
  // show it.
  FatVolume volume{1 << 20, "mkfs.fat -F12 -s2 -n 'MY DISK' $img"};
};

TEST_F(Fat, NamesGetShortOnes) {
  volume.Mount();
  EXPECT_EQ(volume.root->volume_label(), u"MY DISK");
  // An empty short name means that the name itself is one. A mere difference in case needs no
  // number: NOTES.TXT. Otherwise spaces and inner dots go, six characters stay, and a number
  // follows; the second LONGFI gets ~2. The plus sign and each of the six Cyrillic letters become
  // underscores, while ü and σ are kept in upper case. A long entry holds 13 characters, so
  // "thirteen char" just fills one and "fourteen chars" needs a second.
  const std::pair<const char*, const char*> kNames[] = {
      {"README.TXT", ""},
      {"notes.txt", "NOTES.TXT"},
      {"Long File Name.txt", "LONGFI~1.TXT"},
      {"Long File Number.txt", "LONGFI~2.TXT"},
      {"a+b", "A_B~1"},
      {"x.tar.gz", "XTAR~1.GZ"},
      {".profile", "PROFIL~1"},
      {"thirteen char", "THIRTE~1"},
      {"fourteen chars", "FOURTE~1"},
      {"über.c", "ÜBER.C"},
      {"резерв.zar", "______~1.ZAR"},
      {"σ", "\u03a3"},
  };
  std::vector<std::string> expected;
  for (const auto& [name, short_name] : kNames) {
    volume.Write(name, name);
    expected.push_back(std::string(name) + " " + short_name);
  }
  EXPECT_EQ(List(), expected);
  // Each file contains its own name, so the content tells which one was found: by another case, by
  // its short name, and by another case of letters outside ASCII.
  EXPECT_EQ(volume.Read("NOTES.txt"), "notes.txt");
  EXPECT_EQ(volume.Read("longfi~2.TXT"), "Long File Number.txt");
  EXPECT_EQ(volume.Read("РЕЗЕРВ.ZAR"), "резерв.zar");

  EXPECT_FALSE(volume.root->create_file(u"x*.txt", true, nullptr));
  EXPECT_EQ(volume.root->take_error().Code(), file_errors::kCreateFailed.code);

  // More alike ones than there are digits.
  volume.root->create_dir(u"d", nullptr);
  // With the spaces gone, all 30 begin with ALIKEO, so a single digit behind the tilde cannot tell
  // them apart. IsSound then looks for duplicates, and mtools counts that none is missing.
  for (int i = 0; i < 30; ++i) volume.Write("d/alike or nearly " + std::to_string(i), "");
  EXPECT_TRUE(volume.IsSound()) << volume.image.output();
  EXPECT_TRUE(volume.image.Run("[ $(mdir -b -i $img ::/d | grep -c alike) = 30 ]"));
}

TEST_F(Fat, EntriesMoveWithAllThatTheyHave) {
  volume.Mount();
  volume.Write("letter.txt", "Dear reader");
  // The new name already finds a file, namely the one that is being renamed. That must not count
  // as a name that is taken.
  volume.root->move(u"letter.txt", u"LETTER.txt");
  EXPECT_EQ(List(), std::vector<std::string>{"LETTER.txt LETTER.TXT"});
  volume.root->create_dir(u"a", nullptr);
  volume.root->create_dir(u"b", nullptr);
  volume.root->move(u"letter.txt", u"a/old");
  volume.root->move(u"a", u"b/a");
  EXPECT_EQ(volume.Read("b/a/old"), "Dear reader");

  volume.Write("other", "");
  // Refused because "a/old" already went into that folder and names differ by more than case only
  // if the letters do. The file stays where it was and is used below.
  volume.root->move(u"other", u"b/a/OLD");
  EXPECT_EQ(volume.root->take_error().Code(), file_errors::kAlreadyExists.code);

  // A file in use can neither go nor leave its folder.
  const std::unique_ptr<ri_file> open(volume.root->open_file(u"other", true));
  volume.root->delete_file(u"other");
  EXPECT_EQ(volume.root->take_error().Code(), file_errors::kDeleteFailed.code);
  volume.root->move(u"other", u"b/other");
  EXPECT_EQ(volume.root->take_error().Code(), file_errors::kRenameFailed.code);
  // Unlike the two attempts above, this one is allowed: the file stays in its folder, though the
  // new name needs more entries than the old one. The last line opens it by that name while the
  // first handle is still open.
  volume.root->move(u"other", u"a longer name");
  EXPECT_FALSE(volume.root->has_error());
  EXPECT_TRUE(std::unique_ptr<ri_file>(volume.root->open_file(u"a longer name", true)));
}

TEST_F(Fat, TimesAreKeptAsFarAsTheyCanBeStored) {
  volume.Mount();
  volume.Write("file", "text");
  const auto created_now = std::unique_ptr<i_dir::iterator>(volume.root->find(u"file"));
  const int64_t created = created_now->created_time();
  // FAT keeps local time in coarse steps, and the test itself takes a while, so the two may differ
  // by up to 100 seconds.
  EXPECT_NEAR(static_cast<double>(created), time(nullptr) * 1000., 100000.);

  const std::unique_ptr<rio_file> file(volume.root->open_rw(u"file", true));
  SetFileTimesRequest times;
  // An even number of seconds, since FAT stores the time of modification in steps of two. An odd
  // one would not come back exactly.
  times.modified = 1234567890000;
  // FAT dates start in 1980, so this cannot be stored. It is passed over without an error: the
  // creation time stays as it was, and the other time in the same request is still set.
  times.created = -5;  // before there was FAT
  file->control(times);
  EXPECT_FALSE(file->has_error());
  // The file is still open here, so new times have to be visible before it is closed.
  const std::unique_ptr<i_dir::iterator> entry(volume.root->find(u"file"));
  EXPECT_EQ(entry->modified_time(), 1234567890000);
  EXPECT_EQ(entry->created_time(), created);
}

TEST_F(Fat, ShortNamesAreGivenAwayOnRequest) {
  volume.Mount();
  volume.Write("first long name", "1");
  volume.Write("first long number", "2");
  // The request is made for the file that is to get the short name. The present holder must not be
  // left without one or with the same one, so it gets the next free number, ~2. Long names and the
  // order of the listing stay.
  SetShortNameRequest names;
  names.name = u"first long number";
  names.short_name = u"FIRSTL~1";  // the other one has it
  volume.root->control(names);
  EXPECT_FALSE(volume.root->has_error());
  EXPECT_EQ(List(),
            (std::vector<std::string>{"first long name FIRSTL~2", "first long number FIRSTL~1"}));
  EXPECT_TRUE(volume.IsSound()) << volume.image.output();
}

// Otherwise it would write into whoever has the place, or the clusters, by now.
TEST_F(Fat, AnIteratorOpensNoFileThatHasLeftItsPlace) {
  const auto remove = [&] { volume.root->delete_file(u"OLD"); };
  // LAST stands behind OLD, so removing OLD leaves a gap inside the directory. In the third case
  // NEW, which also needs a single entry, can take that gap. The iterator then points to a valid
  // entry, but of another file.
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"deleted", remove},
      {"renamed", [&] { volume.root->move(u"OLD", u"a long name in another place"); }},
      {"replaced", [&] { remove(), volume.Write("NEW", "new"); }},
  };
  for (const auto& [name, leave] : cases) {
    SCOPED_TRACE(name);
    // The image is not put back between the cases. OLD has gone by the end of each case and is
    // written anew; LAST is already there from the second one on.
    volume.Mount();
    volume.Write("OLD", "old");
    volume.Write("LAST", "last");
    const std::unique_ptr<i_dir::iterator> entry(volume.root->find(u"OLD"));
    // Shows that the iterator works as long as the file is in its place. The handle closes at
    // once, since a file in use could not be deleted by the step that follows.
    EXPECT_TRUE(std::unique_ptr<rio_file>(volume.root->open_rw(entry.get(), true)));
    leave();
    ASSERT_FALSE(volume.root->has_error());
    EXPECT_FALSE(std::unique_ptr<rio_file>(volume.root->open_rw(entry.get(), true)));
    EXPECT_EQ(volume.root->take_error().Code(), file_errors::kNotFound.code);
  }
}

// Its entry was to move for that, but is written to where it still is.
TEST_F(Fat, AnOpenFileKeepsItsEntryWhenItsShortNameCannotBeGivenAway) {
  volume.Mount();
  const auto name = [](int i) { return "a long name, number " + std::to_string(i); };
  for (int i = 10; i < 30; ++i) volume.Write(name(i), name(i));
  // Names of 22 characters take two long entries and a short one. The label has entry 0, so the
  // 16th file starts at 1 + 15 * 3 = 46 and ends at 48, while a sector ends after entry 47. One
  // failing read can therefore hit half of what belongs to this file.
  const std::string holder = name(25);  // a sector ends within its entries
  const std::u16string wanted(
      std::unique_ptr<i_dir::iterator>(volume.root->find(Utf8ToWide(holder)))->short_name());
  volume.Unmount();
  ASSERT_TRUE(volume.image.Run("cp $img before"));
  // Tries each read in turn as the failing one. Numbers beyond the last read leave the request
  // undisturbed, so the successful case is covered as well.
  for (uint64_t failing = 0; failing < 20; ++failing) {
    SCOPED_TRACE(failing);
    ASSERT_TRUE(volume.image.Run("cp before $img"));
    volume.Mount();
    {
      // The holder is open while another file asks for its short name. The handle knows where its
      // entry is, and must still know it whether the holder's entries move or the attempt breaks
      // off halfway.
      const std::unique_ptr<rio_file> file(volume.root->open_rw(Utf8ToWide(holder), true));
      const std::u16string other = Utf8ToWide(name(20));
      SetShortNameRequest names;
      names.name = other;
      names.short_name = wanted;
      volume.disk->Fail(Fdisk::IoOperation::kRead, failing);
      volume.root->control(names);
      // Depending on the read that fails there may be an error or none. What counts is the state
      // of the open file, so the error is dropped.
      volume.root->take_error();
      volume.disk->Heal();
      uint64_t done = 0;
      // Growing the file makes the driver write the new size into its entry. With a stale position
      // that would hit other entries, or the size would be lost. The block ends here so that the
      // file is closed before Mount destroys its root.
      file->seek_end(0);
      file->write("more", 4, done);
    }
    volume.Mount();
    EXPECT_EQ(volume.Read(holder), holder + "more");
    EXPECT_TRUE(volume.IsSound()) << volume.image.output();
  }
}

TEST_F(Fat, FilesCanBeMadeContiguousAndFirst) {
  volume.Mount();
  std::string text;
  {
    // Two files that grow in turn.
    const std::unique_ptr<rio_file> a(volume.root->create_file(u"a.sys", true, nullptr));
    const std::unique_ptr<rio_file> b(volume.root->create_file(u"Long name", true, nullptr));
    // 25 pieces of one cluster each, 'a' to 'y'. As the files take turns, neither gets a cluster
    // next to its last one, and the request below has something to do.
    for (char c = 'a'; c < 'z'; ++c) {
      const std::string piece(1024, c);
      uint64_t done = 0;
      a->write(piece.data(), piece.size(), done);
      b->write(piece.data(), piece.size(), done);
      text += piece;
    }
    MakeContiguousRequest contiguous;
    contiguous.size = 10 * 1024;
    a->control(contiguous);
    EXPECT_FALSE(a->has_error());
    VolumeSectorRequest place;
    // The writes have left the position at the end, while the run of sectors is asked for at the
    // current position. It has 10 * 1024 / 512 = 20 sectors: as much as was requested, not the 50
    // of the whole file.
    a->seek_set(0);
    a->control(place);
    EXPECT_EQ(place.count, 20u);
  }
  volume.Write("b.sys", "b");

  // Both names are found regardless of case, and both files come to stand before "Long name". They
  // are expected without a separate short name afterwards, unlike "notes.txt" in an earlier test.
  // The contents must survive, including the scattered rest of a.sys.
  MakeFirstFilesRequest first;
  first.first = u"b.sys";
  first.second = u"A.SYS";
  volume.root->control(first);
  EXPECT_FALSE(volume.root->has_error());
  EXPECT_EQ(List(), (std::vector<std::string>{"b.sys ", "a.sys ", "Long name LONGNA~1"}));
  EXPECT_EQ(volume.Read("a.sys"), text);
  EXPECT_EQ(volume.Read("Long name"), text);
  EXPECT_TRUE(volume.IsSound()) << volume.image.output();
}

TEST(FatEntries, FilesBecomeTheFirstOfAnAlmostFullRoot) {
  for (const int free : {0, 5}) {
    SCOPED_TRACE(free);
    FatVolume volume(1 << 20, "mkfs.fat -F12 -r64 $img");
    volume.Mount();
    // The root has 64 entries. With 0 free there are 62 files, F10 to F71, and the last file takes
    // two entries for its mixed case. With 5 free there are 57 and two, which makes 59.
    for (int i = 10; i < 72 - free; ++i) volume.Write("F" + std::to_string(i), "");
    volume.Write("Größe.sys", "text");
    MakeFirstFilesRequest first;
    first.first = u"GRÖßE.SYS";
    volume.root->control(first);
    EXPECT_FALSE(volume.root->has_error());
    // The name has lost its capital letter: a single entry can mark a name as lower case, but
    // cannot keep a mixture.
    EXPECT_EQ(std::unique_ptr<i_dir::iterator>(volume.root->begin())->name(), u"größe.sys");
    EXPECT_EQ(volume.Read("Größe.sys"), "text");
    EXPECT_TRUE(volume.IsSound()) << volume.image.output();
  }
}

// Wherever the host dies, each file has one name.
TEST(FatEntries, NamesChangeInAFullRoot) {
  FatVolume volume(1 << 20, "mkfs.fat -F12 -r64 $img");
  volume.Mount();
  // 26 characters, so two long entries and a short one. 14 files stand before it in entries 0 to
  // 13, and it takes 14 to 16, across the end of the first sector. The 47 files after it fill up
  // the 64 entries, and MORE is refused.
  const std::string kLong = "a long name in two sectors";
  std::set<std::string> all{kLong};
  const auto write = [&](int i) {
    const std::string name = "F" + std::to_string(i);
    volume.Write(name, name);
    all.insert(name);
  };
  for (int i = 10; i < 24; ++i) write(i);
  volume.Write(kLong, kLong);
  for (int i = 24; i < 71; ++i) write(i);
  const std::unique_ptr<rio_file> more(volume.root->create_file(u"MORE", true, nullptr));
  EXPECT_EQ(volume.root->take_error().Code(), file_errors::kCreateFailed.code);
  volume.root = nullptr;
  // Taken after the root is gone and has written everything. Both steps start from this snapshot,
  // not from each other's result.
  const std::vector<uint8_t> full = volume.disk->Read(0, Fdisk::SectorCount(*volume.disk));

  // The first step moves two files to the front without a free entry to move through. The second
  // one frees a single entry and then replaces three entries by one. It also takes F70 out of the
  // expected names, which the checks of the first step still need, so the order matters.
  const std::function<void()> kSteps[] = {
      [&] {
        MakeFirstFilesRequest first;
        first.first = u"ALONGN~1";
        first.second = u"F70";
        volume.root->control(first);
        EXPECT_FALSE(volume.root->has_error());
        const std::unique_ptr<i_dir::iterator> entry(volume.root->begin());
        EXPECT_EQ(ToUpper(entry->name()), first.first);
      },
      [&] {
        volume.root->delete_file(u"F70");
        all.erase("F70");
        volume.root->control(*std::make_unique<DismountRequest>());
        volume.root->move(Utf8ToWide(kLong), u"SHORT");
        EXPECT_FALSE(volume.root->has_error());
      },
  };
  for (const auto& step : kSteps) {
    SCOPED_TRACE(&step - kSteps);
    fixtures::MemoryDisk disk(full);
    const auto mount = [&] { return TryMountFileSystem(disk, 0, Fdisk::SectorCount(disk)); };
    volume.root = mount();
    disk.EndWritesAnywhere();
    step();
    volume.root = nullptr;
    // Goes through the states between the writes, from 0, where nothing has happened, to the last
    // one, where everything has. Mounting is part of the test, as it may have to clean up.
    for (size_t cut = 0; cut <= disk.writes(); ++cut) {
      disk.GoTo(cut);
      volume.root = mount();
      // Files contain their names, so contents identify them even when the name is half changed. A
      // multiset keeps duplicates: a file with two names appears twice and no longer equals the
      // set.
      std::multiset<std::string> contents;
      const std::unique_ptr<i_dir::iterator> entry(volume.root->begin());
      for (; !entry->has_error(); entry->next()) {
        contents.insert(volume.Read(WideToUtf8(entry->name())));
      }
      contents.erase(all.contains("F70") ? "" : "F70");  // it may still be there
      EXPECT_TRUE(std::ranges::equal(contents, all)) << cut;
      volume.root = nullptr;
    }
  }
}

TEST_F(Fat, AFailedWriteIsToldAndHarmsNothingElse) {
  ASSERT_TRUE(
      volume.image.Run("mkdir files && seq 2000 >files/kept && seq 5000 >files/deleted &&"
                       "seq 1000 >files/grown && mcopy -s -i $img files :: &&"
                       "cp $img before"));
  // Each round lets a later write fail, until one passes without any error, which means that the
  // failing number lies beyond the last write. The limit of 100 ends the loop if errors never
  // stop.
  bool failed = true;
  for (size_t n = 0; failed; ++n) {
    ASSERT_LT(n, 100u);
    volume.Unmount();
    ASSERT_TRUE(volume.image.Run("cp before $img"));
    volume.Mount();
    volume.disk->Fail(Fdisk::IoOperation::kWrite, n);
    failed = false;
    // Errors are taken from whichever object reports them, so one flag tells whether anybody was
    // informed. It does not matter which operation the failure hits.
    const auto note = [&](file_object& object) { failed |= !!object.take_error(); };

    volume.root->delete_file(u"files/deleted");
    note(*volume.root);
    const std::unique_ptr<rio_file> file(volume.root->open_rw(u"files/grown", true));
    const std::vector<uint8_t> data(20000, 'x');
    uint64_t done = 0;
    file->seek_end(0);
    file->write(data.data(), data.size(), done);
    note(*file);
    volume.root->create_dir(u"files/new", nullptr);
    note(*volume.root);
    DismountRequest flush;
    volume.root->control(flush);
    note(*volume.root);
    // When nobody reported an error, write n must not have taken place. Writes count from 0, so
    // there may then be n of them at most.
    EXPECT_TRUE(failed || volume.disk->writes().size() <= n) << "nobody heard of write " << n;

    // The flush has written everything, so mtools can look at the image while it is still mounted.
    // The numbers 1 to 1000 with line ends make 18 + 270 + 3600 + 5 = 3893 bytes, the old part of
    // the grown file. Nothing is said about the appended part, since its write may have failed.
    EXPECT_TRUE(
        volume.image.Run("mtype -i $img ::files/kept | cmp - files/kept &&"
                         "mtype -i $img ::files/grown | head -c 3893 | cmp - files/grown"))
        << "write " << n << ": " << volume.image.output();
  }
}

// Else who goes on with the file through one of two names destroys what the other one leads to.
TEST_F(Fat, WhatMovedWhenADeviceDiedHasOneName) {
  volume.Mount();
  volume.root->create_dir(u"from", nullptr);
  volume.root->create_dir(u"to", nullptr);
  volume.root->create_dir(u"from/folder", nullptr);
  volume.Write("from/file", "content");
  volume.Write("from/folder/file", "content");
  volume.Write("from/empty", "");
  // Each takes three entries of 32 bytes, 1920 bytes together, so the folder extends beyond its
  // first cluster of 1024.
  for (int i = 0; i < 20; ++i) volume.Write("from/a long name, " + std::to_string(i), "");
  volume.Unmount();
  ASSERT_TRUE(volume.image.Run("cp $img before"));

  // For a folder, "file" is the path from there to something whose content can be checked. An
  // empty file is recognised by reading as "", while a missing one reads as an error text.
  const struct {
    const char* from;
    const char* to;
    const char* file = "";  // in there
    const char* content = "content";
  } kMoves[] = {{"from/file", "from/a new name"},  // in another cluster
                {"from/file", "to/a new name"},
                {"from/file", "a new name"},
                {"from/folder", "to/folder", "/file"},
                {"from/empty", "to/empty", "", ""}};
  for (const auto& move : kMoves) {
    for (uint64_t last = 0; last < 10; ++last) {
      SCOPED_TRACE(testing::Message() << move.from << " to " << move.to << ", " << last);
      ASSERT_TRUE(volume.image.Run("cp before $img"));
      volume.Mount();
      // From this write on the device takes none, so whatever the old root tries while it is being
      // destroyed is lost too. Mount then opens the image through a new disk that works.
      volume.disk->FailForGood(Fdisk::IoOperation::kWrite, last);
      volume.root->move(Utf8ToWide(move.from), Utf8ToWide(move.to));
      volume.Mount();
      const std::string old_file = std::string(move.from) + move.file;
      const std::string new_file = std::string(move.to) + move.file;
      const bool moved = volume.Read(new_file) == move.content;
      // Exactly one of the two names leads to the content: not both, and not neither.
      EXPECT_NE(moved, volume.Read(old_file) == move.content);
      // Changes the file through the name that is left. If another entry still led to the same
      // clusters, the check would find them shared.
      volume.Write(moved ? new_file : old_file, "changed");
      volume.Unmount();
      EXPECT_TRUE(volume.image.Run(kCheck)) << volume.image.output();
    }
  }
}

// Where it is unknown whether a file has two names, nothing changes through either.
TEST_F(Fat, AMoveThatCannotBeReadAboutStaysAsItIs) {
  volume.Mount();
  volume.root->create_dir(u"from", nullptr);
  volume.root->create_dir(u"to", nullptr);
  volume.Write("from/file", "content");
  volume.Unmount();
  ASSERT_TRUE(volume.image.Run("cp $img before"));
  for (uint64_t last = 0; last < 6; ++last) {
    for (uint64_t failing = 1; failing < 8; ++failing) {  // 0 is the boot sector
      SCOPED_TRACE(testing::Message() << "write " << last << ", read " << failing);
      ASSERT_TRUE(volume.image.Run("cp before $img"));
      volume.Mount();
      volume.disk->FailForGood(Fdisk::IoOperation::kWrite, last);
      volume.root->move(u"from/file", u"to/file");
      // The root goes while writes still fail, so it cannot complete the move on its way out. Then
      // writes work again, and one read of the next mount fails instead, just when the driver
      // finds out how far the move came.
      volume.root = nullptr;
      volume.disk->Heal();
      volume.disk->Fail(Fdisk::IoOperation::kRead, failing);
      volume.root = TryMountFileSystem(*volume.disk, 0, Fdisk::SectorCount(*volume.disk));
      volume.disk->Heal();
      ASSERT_TRUE(volume.root);
      volume.root->delete_file(u"from/file");
      // If the deletion succeeded, no copy may be left under either name. If it was refused,
      // because the state is unknown or because the file has already moved, one has to remain.
      const int left = volume.root->take_error() ? 1 : 0;
      volume.Mount();
      // Takes clusters that are free. Had the deletion freed those of a file that still has a
      // name, this would overwrite its content and the count below would be short.
      volume.Write("new", "new");
      EXPECT_EQ((volume.Read("from/file") == "content") + (volume.Read("to/file") == "content"),
                left);
      EXPECT_TRUE(volume.IsSound()) << volume.image.output();
    }
  }
}

TEST_F(Fat, ADamagedNoteOfAMoveTakesNoFileItsOnlyName) {
  volume.Mount();
  volume.Write("FILE", "content");
  const std::vector<uint8_t> boot = volume.disk->Read(0, 1);
  // The root directory of FAT12 follows the two tables. FILE is its second entry, behind the
  // label.
  const uint64_t root_start = fat::boot_sector::kReservedSectors.Get(&boot[0]) +
                              2 * fat::boot_sector::kSectorsPerFat.Get(&boot[0]);
  volume.root = nullptr;
  std::vector<uint8_t> sector = volume.disk->Read(root_start, 1);
  // The note sits in the last entry of the sector, at 512 - 32 = 480. It is marked as a deleted
  // part of a long name, which other programs skip, and carries the word MOVE in its last four
  // bytes. Byte 5 has the index of the old entry and byte 18 that of the new one.
  const size_t note = sector.size() - fat::kEntrySize;
  for (uint8_t file = 0; file < 6; ++file) {  // from each entry of the root to itself
    sector[note] = fat::entry::kDeleted;
    sector[note + fat::entry::kAttributes.offset] = fat::kLongName;
    sector[note + 5] = sector[note + 18] = file;
    sector[note + 3] = file == 4;  // of a folder behind the volume's end
    if (file == 5) {               // to what a cut write has left behind the directory's end
      sector[note + 5] = 1;
      std::copy_n(&sector[fat::kEntrySize], fat::kEntrySize, &sector[file * fat::kEntrySize]);
    }
    std::ranges::copy(std::string_view("MOVE"), sector.begin() + note + 28);
    // Writes the whole sector from memory, so what the mount of the round before did to it is
    // undone. The root has to be gone at this time.
    volume.disk->Write(root_start, sector);
    volume.Mount();
    EXPECT_EQ(volume.Read("FILE"), "content");
    volume.root = nullptr;
  }
}

// Others may have deleted the folder that a note names. What lies in its place one day was not
// moved.
TEST_F(Fat, ANoteOfAMoveEndsWithTheNextMount) {
  const std::vector<uint8_t> boot = fixtures::RecordingDisk(volume.image.path()).Read(0, 1);
  const uint64_t root_start = fat::boot_sector::kReservedSectors.Get(&boot[0]) +
                              2 * fat::boot_sector::kSectorsPerFat.Get(&boot[0]);
  // A sector of zeros except for the note, so the root is empty and even the label has gone. At
  // the first mount the note refers to a folder that does not exist.
  std::vector<uint8_t> sector(512);
  uint8_t* const note = &sector[sector.size() - fat::kEntrySize];
  note[0] = fat::entry::kDeleted;
  fat::entry::kAttributes.Set(note, fat::kLongName);
  note[1] = 2;  // from the third entry of the folder in cluster 2 to the root's second one
  note[5] = 2;
  note[18] = 1;
  std::ranges::copy(std::string_view("MOVE"), note + 28);
  fixtures::RecordingDisk(volume.image.path()).Write(root_start, sector);

  volume.Mount();
  // The volume now comes to match the note: the folder takes cluster 2 and the root's first entry,
  // FILE the second one. FOLDER/FILE stands third in the folder, behind the two dot entries.
  volume.root->create_dir(u"FOLDER", nullptr);
  for (const char16_t* name : {u"FILE", u"FOLDER/FILE"}) {
    const std::unique_ptr<rio_file> file(volume.root->create_file(name, true, nullptr));
    SetFileTimesRequest times;
    // Same name, same size, same times: the two entries look just as a move that was cut halfway
    // would leave them. Were the note still there, the next mount could take one of them for a
    // leftover.
    times.created = times.modified = times.accessed = 1'000'000'000'000;
    file->control(times);
    EXPECT_FALSE(file->has_error());
  }
  volume.Mount();
  EXPECT_EQ(volume.Read("FILE"), "");
  EXPECT_EQ(volume.Read("FOLDER/FILE"), "");
}

TEST(FatTables, AChainThatLeavesASectorOfTheTableHalfwayHasNotAllOfIt) {
  FatVolume volume(3 << 20, "mkfs.fat -F16 -s1 $img");
  volume.Mount();
  const auto append = [&](const char16_t* name, size_t clusters, char letter) {
    const std::unique_ptr<rio_file> file(volume.root->open_rw(name, true));
    const std::string data(clusters * 512, letter);
    uint64_t done = 0;
    file->seek_end(0);
    file->write(data.data(), data.size(), done);
  };
  // A sector of the table has 256 entries of 16 bits, and the first two belong to no cluster, so
  // 254 clusters fill it. A then gets 256 and 257, B the rest of the second sector, 258 to 511,
  // and A goes on at 512. Its chain thus leaves the second sector after two entries.
  volume.Write("BEFORE", std::string(254 * 512, '-'));  // up to the end of the first sector
  volume.Write("A", "");
  volume.Write("B", "");
  append(u"A", 2, 'a');
  append(u"B", 254, 'b');
  append(u"A", 2, 'a');  // from the start of the third sector
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(volume.Read("A") == std::string(4 * 512, 'a'));
  append(u"A", 300, 'a');
  // Compared inside EXPECT_TRUE, since EXPECT_EQ would print 150 KB on failure.
  EXPECT_TRUE(volume.Read("A") == std::string(304 * 512, 'a'));
  EXPECT_TRUE(volume.Read("B") == std::string(254 * 512, 'b'));
  EXPECT_TRUE(volume.IsSound()) << volume.image.output();
}

// Whichever access fails, once: a moved file has one name, and folders lose nothing that is created
// in them later.
TEST_F(Fat, AfterAFailureTheVolumeIsAsBeforeOrAfter) {
  ASSERT_TRUE(
      volume.image.Run("mkdir a b && seq 2000 >a/file && seq 3000 >a/folder && "
                       "mcopy -s -i $img a b :: && cp $img before"));
  for (const auto operation : {Fdisk::IoOperation::kRead, Fdisk::IoOperation::kWrite}) {
    for (uint64_t failing = 0; failing < 40; ++failing) {
      SCOPED_TRACE(failing);
      ASSERT_TRUE(volume.image.Run("cp before $img"));
      volume.Mount();
      volume.disk->Fail(operation, failing);
      volume.root->move(u"a/file", u"b/moved");
      // The error is what the caller goes by: with one, the file must still be at the old place;
      // without, at the new one. Nothing in between is accepted further down.
      const bool moved = !volume.root->take_error();
      for (int i = 0; i < 20; ++i) {  // more than a cluster takes
        const std::u16string name = u"b/a long name, " + Utf8ToWide(std::to_string(i));
        std::unique_ptr<rio_file> file(volume.root->create_file(name, true, nullptr));
        // The failure may come during one of these instead of the move. As it comes once, the
        // second attempt has to succeed.
        if (!file) file.reset(volume.root->create_file(name, true, nullptr));
        EXPECT_TRUE(file);
      }
      volume.root->take_error();
      volume.root->control(*std::make_unique<DismountRequest>());
      volume.Mount();
      // Sizes are enough to tell the cases apart and keep failures readable: the file has 8893
      // bytes, and the error text for a missing file 12.
      EXPECT_EQ(volume.Read("b/moved").size(), moved ? 8893u : std::string("error 262161").size());
      EXPECT_EQ(volume.Read("a/file").size(), moved ? std::string("error 262161").size() : 8893u);
      // The last of the created files. It is lost if the folder's new cluster was not linked
      // properly after the failure.
      EXPECT_EQ(volume.Read("b/a long name, 19"), "");
      EXPECT_TRUE(volume.IsSound()) << volume.image.output();
    }
  }
}

// Others read on behind the end, and would find files there whose clusters nobody keeps.
TEST(FatEntries, NoneStandBehindTheEndWhereverADeviceDies) {
  FatVolume volume(200 << 10, "mkfs.fat -F32 -s1 $img");
  volume.Mount();
  // The reference stays valid because the loop mounts with TryMountFileSystem and not with Mount,
  // which would replace the disk.
  fixtures::RecordingDisk& disk = *volume.disk;
  const std::vector<uint8_t> empty = disk.Read(0, Fdisk::SectorCount(disk));
  // On FAT32 the root is a chain of clusters like other folders. It starts with the first cluster
  // behind the tables, and the files here stay empty and take none.
  const uint64_t root_start = fat::boot_sector::kReservedSectors.Get(&empty[0]) +
                              2 * fat::boot_sector::kSectorsPerFat32.Get(&empty[0]);
  for (uint64_t failing = 0; failing < 30; ++failing) {
    SCOPED_TRACE(failing);
    volume.root = nullptr;
    disk.Write(0, empty);
    disk.FailForGood(Fdisk::IoOperation::kWrite, failing);
    volume.root = TryMountFileSystem(disk, 0, Fdisk::SectorCount(disk));
    for (int i = 0; i < 20; ++i) {  // of three entries each
      delete volume.root->create_file(u"a long name " + std::u16string(1, u'a' + i), true, nullptr);
      // Writes older entries again between the creations. For i = 4 and i = 5 this is the third
      // file, 'c', with attributes 1 and 2. Files that could not be created are null above, and
      // errors are ignored in both lines.
      volume.root->set_attributes(u"a long name " + std::u16string(1, u'a' + i / 2), 1 + i % 2);
    }
    volume.root = nullptr;
    disk.Heal();
    const std::vector<uint8_t> root = disk.Read(root_start, 4);
    // A first byte of 0 marks the end of a directory. From there on all bytes must be 0, since a
    // reader that goes on would take anything else for an entry.
    size_t end = 0;
    while (end < root.size() && root[end] != 0) end += fat::kEntrySize;
    EXPECT_TRUE(std::all_of(root.begin() + end, root.end(), [](uint8_t byte) { return !byte; }));
  }
}

TEST(FatEntries, FilesThatBecomeTheFirstAreThereWhereverADeviceDies) {
  FatVolume volume(200 << 10, "mkfs.fat -F32 -s1 $img");
  volume.Mount();
  const auto name = [](int i) { return "F" + std::to_string(i); };
  for (int i = 10; i < 50; ++i) volume.Write(name(i), name(i));  // the root's clusters lie apart
  fixtures::RecordingDisk& disk = *volume.disk;
  volume.root = nullptr;
  const std::vector<uint8_t> before = disk.Read(0, Fdisk::SectorCount(disk));
  for (uint64_t last = 0; last < 20; ++last) {
    SCOPED_TRACE(last);
    disk.Write(0, before);
    volume.root = TryMountFileSystem(disk, 0, Fdisk::SectorCount(disk));
    disk.FailForGood(Fdisk::IoOperation::kWrite, last);
    MakeFirstFilesRequest first;
    // The root's clusters hold 16 entries each. F48 is entry 38, in the third one, and F31 is
    // entry 21, in the second, while both are to go to the start of the first. Several sectors
    // must change, and the device may die between them.
    first.first = u"F48";
    first.second = u"F31";
    volume.root->control(first);
    volume.root = nullptr;
    disk.Heal();
    volume.root = TryMountFileSystem(disk, 0, Fdisk::SectorCount(disk));
    for (int i = 10; i < 50; ++i) EXPECT_EQ(volume.Read(name(i)), name(i));
    const std::unique_ptr<i_dir::iterator> entry(volume.root->begin());
    // With 19 writes the change is expected to be complete. Earlier ends may show the old order,
    // but the checks around this one hold for both: each file can be read, and the listing has 40
    // entries without duplicates.
    if (last == 19) {
      EXPECT_EQ(entry->name(), u"F48");
    }
    int count = 0;
    for (; !entry->has_error(); entry->next()) ++count;
    EXPECT_EQ(count, 40);
    volume.root = nullptr;
  }
}

// A power cut, or a killed host where the system keeps writes in pages.
TEST(FatEntries, AWriteThatEndsEarlyTakesNothingOlder) {
  const std::pair<uint64_t, const char*> kVolumes[] = {
      {300 << 10, "mkfs.fat -a -F32 -s1 $img"},   // the table has several sectors
      {800 << 10, "mkfs.fat -a -F32 -s8 $img"}};  // and so has a cluster of the root
  const auto name = [](int i) { return "a long name, " + std::to_string(i); };
  const std::function<void(rio_dir&)> kSteps[] = {
      [&](rio_dir& root) {
        const std::unique_ptr<rio_file> file(root.open_rw(Utf8ToWide(name(10)), true));
        // On the first volume this takes 176 clusters. A sector of the table has room for 128, so
        // the chain is spread over more than one.
        const std::string more(90'000, 'm');
        uint64_t done = 0;
        file->seek_end(0);
        file->write(more.data(), more.size(), done);
      },
      [&](rio_dir& root) {
        for (int i = 10; i < 16; ++i) root.delete_file(Utf8ToWide(name(i)));
      },
      [&](rio_dir& root) {
        // A negative number gives the same name with a hyphen, "a long name, -20" for 20. The
        // check removes the hyphen and can then compare without knowing whether the change was
        // made.
        for (const int i : {15, 20, 36}) root.move(Utf8ToWide(name(i)), Utf8ToWide(name(-i)));
      },
      [&](rio_dir& root) {
        MakeFirstFilesRequest first;
        const std::unique_ptr<i_dir::iterator> entry(root.find(Utf8ToWide(name(20))));
        first.first = entry->short_name();
        root.control(first);
      },
  };
  for (const auto& [size, make] : kVolumes) {
    FatVolume volume(size, make);
    volume.Mount();
    for (int i = 10; i < 80; ++i) volume.Write(name(i), name(i));
    volume.root = nullptr;
    for (size_t step = 0; step < std::size(kSteps); ++step) {
      // Every step gets its own copy of the volume. Writes are recorded after mounting, so the
      // cuts fall into the step and the closing of the root.
      fixtures::MemoryDisk disk(volume.disk->Read(0, size / 512));
      const auto mount = [&] { return TryMountFileSystem(disk, 0, Fdisk::SectorCount(disk)); };
      volume.root = mount();
      disk.EndWritesAnywhere();
      kSteps[step](*volume.root);
      volume.root = nullptr;
      for (size_t cut = 0; cut <= disk.writes() && !HasFailure(); ++cut) {
        SCOPED_TRACE(testing::Message() << make << ", step " << step << ", cut " << cut);
        disk.GoTo(cut);
        // The check itself writes to the disk. That is taken back afterwards, as the next cut
        // needs the recorded states as they were.
        disk.TakeBack([&] {
          volume.root = mount();
          std::map<std::string, int> contents;  // how many names lead there
          const std::unique_ptr<i_dir::iterator> entry(volume.root->begin());
          for (; !entry->has_error(); entry->next()) {
            std::string shown = WideToUtf8(entry->name());
            // Each file starts with its name, and all names have the same length. Cutting at 15
            // characters drops what the first step has appended.
            const std::string text = volume.Read(shown).substr(0, name(10).size());
            ++contents[text];
            std::erase(shown, '-');
            // In the last step the file that becomes the first may have lost its long name and
            // show its short one, so there the content alone identifies it.
            EXPECT_TRUE(shown == text || (step == 3 && text == name(20))) << shown;
          }
          for (int i = step == 1 ? 16 : 10; i < 80; ++i) EXPECT_EQ(contents[name(i)], 1) << name(i);
          // A new file takes what is free; an older one that grows leaves it alone.
          const std::string text(30'000, 'n');
          volume.Write("new", text);
          // Grows the same file once more, after "new" has taken free clusters. If the cut left a
          // chain or the table in disorder, one of them would get clusters of the other, and the
          // line below would notice.
          if (step == 0) kSteps[0](*volume.root);
          EXPECT_TRUE(volume.Read("new") == text);
          volume.root = nullptr;
        });
      }
    }
  }
}

TEST(FatTables, OnlyTheActiveCopyIsWrittenWhenTheyAreNotMirrored) {
  FatVolume volume(35 << 20, "mkfs.fat -F32 -s1 $img");
  {
    fixtures::RecordingDisk disk(volume.image.path());
    std::vector<uint8_t> boot = disk.Read(0, 1);
    // Byte 40 of a FAT32 boot sector has the flags for the tables: 0x80 turns mirroring off, and
    // the low bits give the number of the active one, here 1.
    boot[40] = 0x81;  // the second one
    disk.Write(0, boot);
  }
  const uint64_t table = 32, size = 550;  // of the first copy
  volume.Mount();
  volume.Write("file", std::string(5000, 'x'));
  volume.root = nullptr;
  EXPECT_FALSE(volume.disk->writes().empty());
  // Neither the tables' first copy nor a part of it may be the start of a write. That there are
  // writes at all is checked before, or this loop would prove nothing.
  for (const fixtures::SectorRange& write : volume.disk->writes()) {
    EXPECT_TRUE(write.position < table || write.position >= table + size) << write.position;
  }
}

// Then the first change reads it, in another part of the table than it is about to change.
TEST(FatTables, ChangeWhereTheyShouldWhenTheRootWasUnreadableAtFirst) {
  FatVolume volume(3 << 20, "mkfs.fat -a -F32 -s1 $img");
  volume.Mount();
  // 5000 clusters at 128 entries per sector fill about 39 sectors of the table. FILE's part of the
  // table then lies far from that of the root.
  volume.Write("BIG", std::string(5000 * 512, 'b'));
  volume.Write("FILE", "text");
  for (uint64_t failing = 1; failing < 8; ++failing) {  // 0 is the boot sector
    SCOPED_TRACE(failing);
    volume.root = nullptr;
    // Four reads in a row fail, so trying once more does not help and the mount has to do without
    // what it could not read. Each round appends 1000 bytes, which makes 7000 after the seven.
    volume.disk->Fail(Fdisk::IoOperation::kRead, failing, 4);
    volume.root = TryMountFileSystem(*volume.disk, 0, Fdisk::SectorCount(*volume.disk));
    volume.disk->Heal();
    const std::unique_ptr<rio_file> file(volume.root->open_rw(u"FILE", true));
    ASSERT_TRUE(file);
    uint64_t done = 0;
    file->seek_end(0);
    file->write(std::string(1000, 'x').data(), 1000, done);
    EXPECT_FALSE(file->has_error());
  }
  EXPECT_EQ(volume.Read("FILE"), "text" + std::string(7000, 'x'));
  EXPECT_TRUE(volume.IsSound()) << volume.image.output();
}

// Where a folder has two names, a repair leaves one of them without any clusters.
TEST(DamagedFat, AFolderWithoutClustersIsEmptyAndCanGo) {
  for (const char* make : {"mkfs.fat -F16 -s1 $img", "mkfs.fat -F32 -s1 $img"}) {
    SCOPED_TRACE(make);
    FatVolume volume(8 << 20, make);
    volume.Mount();
    for (const char16_t* name : {u"A", u"B", u"C"}) volume.root->create_dir(name, nullptr);
    volume.Write("A/FILE", "content");
    volume.Unmount();
    {
      fixtures::RecordingDisk disk(volume.image.path());
      uint64_t root = 0;
      while (disk.Read(root, 1)[0] != 'A') ++root;
      std::vector<uint8_t> entries = disk.Read(root, 1);
      // Gives B and C the first cluster of A by copying the 16 bits at byte 26 of its entry. A, B
      // and C are the first three entries of the root, in this order.
      uint8_t* const copy = &entries[fat::kEntrySize];
      for (int i = 0; i < 2; ++i) {
        std::copy_n(&entries[26], 2, copy + i * fat::kEntrySize + 26);  // the first cluster
      }
      disk.Write(root, entries);
    }
    // The result is not checked, as fsck.fat reports by its exit status that it has corrected
    // something. It leaves the cluster to A and takes it from the others.
    volume.image.Run("fsck.fat -a $img");

    volume.Mount();
    EXPECT_EQ(volume.Read("A/FILE"), "content");
    {
      const std::unique_ptr<rio_dir> folder(volume.root->open_dir(u"B"));
      const std::unique_ptr<i_dir::iterator> entry(folder->begin());
      ASSERT_TRUE(entry) << std::hex << folder->take_error().Code();
      // Empty is not the same as unreadable: there is an iterator, and it is at its end from the
      // start.
      EXPECT_EQ(entry->take_error().Code(), file_errors::kEndOfFile.code);
    }
    // Such a folder has no entry for its parent that a move could adapt, and no room for a new
    // file. Moving and removing must work all the same, and creating something inside must be
    // refused.
    volume.root->move(u"B", u"A/MOVED");
    EXPECT_FALSE(volume.root->has_error());
    delete volume.root->create_file(u"A/MOVED/NEW", true, nullptr);
    EXPECT_EQ(volume.root->take_error().Code(), file_errors::kCreateFailed.code);
    for (const char16_t* name : {u"A/MOVED", u"C"}) {
      volume.root->remove_dir(name);
      EXPECT_FALSE(volume.root->has_error());
    }
    EXPECT_TRUE(volume.IsSound()) << volume.image.output();
  }
}

// Of the table and of folders, a sector leads to a few files.
TEST(DamagedFat, AnUnreadableSectorTakesNoOtherFiles) {
  for (const char* make : {"mkfs.fat -F16 -s1 $img", "mkfs.fat -F32 -s1 $img"}) {
    SCOPED_TRACE(make);
    FatVolume volume(8 << 20, make);
    volume.Mount();
    const auto name = [](int i) { return "F" + std::to_string(i); };
    for (const std::string folder : {"", "FOLDER/"}) {
      for (int i = 10; i < 90; ++i) volume.Write(folder + name(i), std::string(20000, 'x'));
      // Comes at the end of the first pass, in time for the second one, which fills the folder.
      // There it is asked for again although it exists, which does no harm.
      volume.root->create_dir(u"FOLDER", nullptr);
    }
    volume.root = nullptr;
    const std::vector<uint8_t> boot = volume.disk->Read(0, 1);
    const uint64_t table = fat::boot_sector::kReservedSectors.Get(&boot[0]);
    const uint64_t copy = table + (fat::boot_sector::kSectorsPerFat.Get(&boot[0])
                                       ? fat::boot_sector::kSectorsPerFat.Get(&boot[0])
                                       : fat::boot_sector::kSectorsPerFat32.Get(&boot[0]));
    // Mounts anew, so that nothing is remembered from before the sector was spoiled. A file counts
    // as lost if it cannot be opened or gives fewer than its 20000 bytes.
    const auto count_lost = [&] {
      volume.root = TryMountFileSystem(*volume.disk, 0, Fdisk::SectorCount(*volume.disk));
      int lost = 0;
      for (const std::string folder : {"", "FOLDER/"}) {
        for (int i = 10; i < 90; ++i) {
          const std::unique_ptr<ri_file> file(
              volume.root->open_file(Utf8ToWide(folder + name(i)), true));
          std::string text(20000, 0);
          uint64_t done = 0;
          if (file) file->read(text.data(), text.size(), done);
          lost += done < text.size();
        }
      }
      volume.root = nullptr;
      return lost;
    };
    std::vector<uint64_t> sectors;
    for (uint64_t sector = 1; sector < 5; ++sector) {
      volume.disk->Spoil(table + sector);
      EXPECT_EQ(count_lost(), 0);  // the table has a copy
      volume.disk->Heal();
      sectors.push_back(table + sector);
    }
    for (uint64_t sector = 0; sector < Fdisk::SectorCount(*volume.disk); ++sector) {
      const std::vector<uint8_t> bytes = volume.disk->Read(sector, 1);
      // Finds the directory sectors by a name such as "F10" padded with spaces at the start. The
      // files consist of 'x' and cannot be mistaken for one.
      if (bytes[0] == 'F' && bytes[3] == ' ') sectors.push_back(sector);
    }
    EXPECT_GT(sectors.size(), 10u);
    for (const uint64_t sector : sectors) {
      SCOPED_TRACE(sector);
      volume.disk->Spoil(sector);
      // For a sector of the table the same one in the second copy is spoiled too, since the copy
      // would save everything otherwise.
      if (sector < copy) volume.disk->Spoil(sector - table + copy);
      const int lost = count_lost();
      EXPECT_GT(lost, 0);
      // A directory sector has 16 entries. A file takes 40 clusters, so a sector of the table,
      // with 256 entries at most, concerns fewer files than that.
      EXPECT_LE(lost, 16);
      volume.disk->Heal();
    }
  }
}

// A disk that wakes up answers some reads in a row with errors. These may be told while that lasts;
// afterwards everything is there, also for who has had a file, a folder or a listing open
// meanwhile.
TEST(DamagedFat, AMomentWithoutReadsIsOverWhenItIsOver) {
  for (const char* make : {"mkfs.fat -F12 -s2 $img", "mkfs.fat -a -F32 -s8 $img"}) {
    FatVolume volume(600 << 10, make);
    volume.Mount();
    volume.root->create_dir(u"FOLDER", nullptr);
    const auto name = [](int i) { return "FOLDER/a long name, " + std::to_string(i); };
    std::set<std::u16string> names;
    for (int i = 10; i < 60; ++i) {
      volume.Write(name(i), name(i));
      names.insert(Utf8ToWide(name(i).substr(7)));
    }
    volume.root = nullptr;
    fixtures::RecordingDisk& disk = *volume.disk;
    const std::vector<uint8_t> before = disk.Read(0, Fdisk::SectorCount(disk));
    // Goes on with a listing. False when that ends with an error.
    const auto list = [](i_dir::iterator& entry, std::set<std::u16string>& listed) {
      for (; !entry.has_error(); entry.next()) listed.emplace(entry.name());
      return entry.take_error().Code() == file_errors::kEndOfFile.code;
    };
    for (const uint64_t count : {2, 3, 5, 8}) {
      // Has no end of its own: the loop stops after the first round in which the failing reads
      // were not used up, as later ones would lie even further behind the last read.
      for (uint64_t first = 1;; ++first) {  // 0 is the boot sector
        SCOPED_TRACE(testing::Message() << make << ": " << count << " reads from " << first);
        volume.root = nullptr;
        disk.Write(0, before);
        disk.Fail(Fdisk::IoOperation::kRead, first, count);
        volume.root = TryMountFileSystem(disk, 0, Fdisk::SectorCount(disk));
        ASSERT_TRUE(volume.root);
        const std::unique_ptr<rio_file> file(volume.root->open_rw(Utf8ToWide(name(40)), true));
        const std::unique_ptr<rio_dir> folder(volume.root->open_dir(u"FOLDER"));
        const std::unique_ptr<i_dir::iterator> entry(folder ? folder->begin() : nullptr);
        std::set<std::u16string> listed;
        // Goes through 20 of the 50 files, so that the listing is halfway when the disk recovers
        // and has to continue from there.
        for (int i = 0; i < 20 && entry && !entry->has_error(); ++i, entry->next()) {
          listed.emplace(entry->name());
        }
        const bool can_go_on = entry && !entry->has_error();
        volume.root->take_error();
        // Has to be asked before Heal, which ends the failures whether or not they were met.
        const bool is_met = disk.HasHealed();
        disk.Heal();

        // Has to be the error of a missing file. The error of a failed read, 262145, would mean
        // that the driver still holds on to the trouble of before.
        EXPECT_EQ(volume.Read("FOLDER/missing"), "error 262161");
        // A listing that broke off earlier, or ends with an error now, is excused. One that claims
        // to have reached the end must have shown all names. The comparison comes last because
        // list adds to the set.
        EXPECT_TRUE(!can_go_on || !list(*entry, listed) || listed == names) << listed.size();
        const std::unique_ptr<rio_dir> present(volume.root->open_dir(u"FOLDER"));
        ASSERT_TRUE(present);
        listed.clear();
        EXPECT_TRUE(list(*std::unique_ptr<i_dir::iterator>(present->begin()), listed));
        EXPECT_EQ(listed, names);
        // The file may not have been opened during the failures, and then there is nothing to
        // append. If it was, the handle must work fully now.
        if (file) {
          uint64_t done = 0;
          file->seek_end(0);
          file->write("more", 4, done);
          EXPECT_FALSE(file->has_error());
        }
        volume.Write("FOLDER/new", "new");
        volume.Write("new", "new");
        volume.root->move(Utf8ToWide(name(20)), u"moved");
        EXPECT_FALSE(volume.root->has_error());
        EXPECT_EQ(volume.Read(name(40)), name(40) + (file ? "more" : ""));
        EXPECT_EQ(volume.Read("FOLDER/new") + volume.Read("new"), "newnew");
        EXPECT_EQ(volume.Read("moved"), name(20));
        if (HasFailure()) return;
        if (!is_met) break;
      }
    }
    EXPECT_TRUE(volume.IsSound()) << volume.image.output();
  }
}

// Each error costs one read, and nothing else does: a dead sector may take seconds for it.
TEST(DamagedFat, ADeadSectorIsReadOnlyForWhomItMayConcern) {
  FatVolume volume(600 << 10, "mkfs.fat -a -F32 -s8 $img");
  volume.Mount();
  const auto name = [](int i) { return "a long name, " + std::to_string(i); };
  for (int i = 10; i < 99; ++i) volume.Write(name(i), name(i));
  volume.root = nullptr;
  // Looks for the first sector that starts with a part of a long name, which is the start of the
  // root.
  uint64_t root_start = 1;
  while (volume.disk->Read(root_start, 1)[fat::entry::kAttributes.offset] != fat::kLongName) {
    ++root_start;
  }
  // The third sector of the root has the entries 32 to 47, those of the files 20 to 25. The file
  // 98 is far behind, at entry 264, in another cluster of the root.
  volume.disk->Spoil(root_start + 2);
  volume.root = TryMountFileSystem(*volume.disk, 0, Fdisk::SectorCount(*volume.disk));
  volume.Read(name(98));
  // The first look-up has to pass the dead sector and may fail there once. After that it is known
  // where the file 98 is, and five more look-ups cost no further error.
  const uint64_t before = volume.disk->failed_reads();
  for (int i = 0; i < 5; ++i) EXPECT_EQ(volume.Read(name(98)), name(98));
  EXPECT_EQ(volume.disk->failed_reads(), before);
  // A name that is not found elsewhere might be in the dead sector. So each look-up tries it once
  // more and reports a failed read, not a missing file.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(volume.Read("missing"), "error 262145");
  EXPECT_EQ(volume.disk->failed_reads(), before + 5);
}

// What only the table's copy tells can be read, but not changed.
TEST(DamagedFat, AnUnreadableSectorOfTheTableStaysAsItIs) {
  FatVolume volume(8 << 20, "mkfs.fat -F16 -s1 $img");
  volume.Mount();
  const std::string text(500 * 512, 'x');  // through the table's first three sectors
  volume.Write("FILE", text);
  volume.Unmount();
  // A new mount, so that the table has to be read again from the disk that is about to be spoiled.
  volume.Mount();
  const std::vector<uint8_t> boot = volume.disk->Read(0, 1);
  // The table's second sector, with the entries 256 to 511. The chain of 500 clusters does not fit
  // into the first one and has to pass it.
  const uint64_t spoiled = fat::boot_sector::kReservedSectors.Get(&boot[0]) + 1;
  volume.disk->Spoil(spoiled);
  EXPECT_TRUE(volume.Read("FILE") == text);
  volume.root->delete_file(u"FILE");
  // Deleting would have to write a sector whose present content this copy cannot tell. The refusal
  // comes before anything has changed: the file is still complete below.
  EXPECT_EQ(volume.root->take_error().Code(), file_errors::kReadFailed.code);
  EXPECT_TRUE(volume.Read("FILE") == text);
  volume.disk->Heal();  // it was a moment's failure
  volume.root->delete_file(u"FILE");
  EXPECT_FALSE(volume.root->has_error());
  EXPECT_TRUE(volume.IsSound()) << volume.image.output();
}

// Reads all there is, a few folders deep, then changes something.
void Use(rio_dir& folder, int depth) {
  const std::unique_ptr<i_dir::iterator> entry(folder.begin());
  // Both limits are needed on damaged volumes, where a folder can contain itself or have a chain
  // that runs in circles. 50 entries bound the listing, and the depth bounds the descent.
  for (int count = 0; entry && !entry->has_error() && count < 50; entry->next(), ++count) {
    entry->allocated_size();
    entry->short_name();
    if (IsFolderKind(entry->kind())) {
      const std::unique_ptr<rio_dir> below(folder.open_dir(entry.get()));
      if (below && depth > 0) Use(*below, depth - 1);
    } else if (const std::unique_ptr<rio_file> file{folder.open_rw(entry.get(), true)}) {
      std::vector<uint8_t> bytes(30000);
      // Results and errors are ignored, as a damaged volume may answer anything. The write follows
      // the read, so it starts where that has ended.
      uint64_t done = 0;
      file->read(bytes.data(), bytes.size(), done);
      file->take_error();
      file->write(bytes.data(), 3000, done);
    }
  }
  delete folder.create_file(u"a new file", true, nullptr);
  folder.delete_file(u"one");
  folder.create_dir(u"new", nullptr);
}

TEST(DamagedFat, IsReadAndWrittenWithoutHarm) {
  for (const char* make : {"mkfs.fat -F12 $img", "mkfs.fat -F32 -s1 $img"}) {
    FatVolume volume(200 << 10, make);
    volume.Mount();
    volume.root->create_dir(u"files", nullptr);
    volume.Write("one", std::string(20000, '1'));
    volume.Write("files/a long name", std::string(5000, '2'));
    volume.Unmount();
    fixtures::RecordingDisk disk(volume.image.path());
    const std::vector<uint8_t> sound = disk.Read(0, Fdisk::SectorCount(disk));
    // Bytes of 0 and of the two files' contents are left out, so that the damage hits the boot
    // sector, the tables and the directories rather than empty space.
    std::vector<uint32_t> used;  // where there is something to damage
    for (uint32_t i = 0; i < sound.size(); ++i) {
      if (sound[i] != 0 && sound[i] != '1' && sound[i] != '2') used.push_back(i);
    }
    int mounted = 0;
    // A fixed seed, so that every run damages the same bytes and a failure can be repeated.
    std::mt19937 random(5);
    for (int round = 0; round < 300; ++round) {
      std::vector<uint8_t> damaged = sound;
      for (int i = 0; i < 4; ++i) damaged[used[random() % used.size()]] = random();
      disk.Write(0, damaged);
      const auto root = TryMountFileSystem(disk, 0, Fdisk::SectorCount(disk));
      // Refusing to mount is a proper answer to a damaged boot sector. The count at the end makes
      // sure that enough rounds got further than that.
      if (!root) continue;
      ++mounted;
      // No expectation follows: a round passes when it comes to an end without a crash. The root
      // is gone before the next round overwrites the disk.
      Use(*root, 4);
    }
    EXPECT_GT(mounted, 50);
  }
}

}  // namespace
