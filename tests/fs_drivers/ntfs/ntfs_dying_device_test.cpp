// The device dies at any write of a short life. Whoever goes on with the volume finds every file
// that is listed, and can delete them all.
#include <functional>
#include <random>
#include <set>
#include <sstream>

#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/attribute_values.h"
#include "tests/fixtures/memory_disk.h"
#include "tests/fixtures/seeds.h"
#include "tests/fs_drivers/ntfs/ntfs_volume.h"

namespace {

using namespace ntfs_volume;

// Runs a sequence of steps again and again, with the device dying one write later each time, and
// then lets a new mount list, read and delete what is left.
class NtfsDyingDevice : public NtfsVolume {
 protected:
  static constexpr uint64_t kSize = 3 << 20;

  // `steps` begin on a volume that holds what `older` made.
  void DieAnywhere(uint32_t cluster_size, const std::function<void()>& older,
                   const std::function<void()>& steps) {
    Make(kSize, cluster_size);
    older();
    volume_ = nullptr;
    // The whole image is kept and written back before each round, so that the same steps make the
    // same writes and the count moves through them one by one.
    const auto before = fixtures::RecordingDisk(image_->path()).Read(0, kSize / 512);
    bool died = true;
    // The first round that ends without an error had enough writes for all the steps, so no later
    // death is left to try.
    for (uint64_t writes = 1; died && !HasFailure(); ++writes) {
      SCOPED_TRACE(testing::Message() << "after " << writes << " writes");
      // The old mount must be closed before the image is put back, or it could still write into
      // the restored sectors.
      volume_ = nullptr;
      fixtures::RecordingDisk(image_->path()).Write(0, before);
      Mount();
      // Set after mounting, so that the count begins with the steps.
      volume_->disk.FailForGood(Fdisk::IoOperation::kWrite, writes);
      steps();
      // Pushes out what the driver still holds while the device can fail. Without it, a late write
      // would not count, and the loop might end too early.
      Flush();
      died = root().has_error();
      Mount();
      // The volume was mounted again on a device that works, so an error from here on comes from
      // what the dead one left behind.
      DeleteAll(root());
      EXPECT_FALSE(root().has_error()) << std::hex << TakeError();
    }
  }

  // The root remains usable after this request, and tests call it between two steps to separate
  // their writes.
  void Flush() { root().control(*std::make_unique<DismountRequest>()); }
  void CreateFolder(const std::u16string& name) { root().create_dir(name, nullptr); }
  // Deleting the result closes the file, and does nothing if the file could not be created.
  void CreateFile(const std::u16string& name) { delete root().create_file(name, true, nullptr); }
  // As other systems may leave the root's index: only so many of its clusters follow each other.
  void SplinterRoot(uint64_t length = 1) {
    // Copies the index into new runs of `length` clusters and makes the folder's record point to
    // them. The steps of 512 bytes mean that this works only on volumes with clusters of that
    // size.
    auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
    const auto folder = driver.OpenRecord(ntfs::system_record::kRoot);
    constexpr auto kType = ntfs::AttributeType::kIndexAllocation;
    ntfs::Stream& records = folder->Require(kType, ntfs::kFolderIndex);
    const std::vector<uint8_t> value = records.ReadAll(4 << 20);
    driver.Change([&] {
      const auto record = folder->Find(kType, ntfs::kFolderIndex)->attribute.record();
      // The attribute is copied because the record changes below, while `first` goes on pointing
      // into these bytes.
      std::vector<uint8_t> present(record.begin(), record.end());
      const ntfs::Attribute first(present.data());
      // What is to be freed begins with the index's old clusters. They stay allocated until the
      // copy is complete, so none of them can be given out as a new one.
      ntfs::RunList runs, unused = *first.ReadRuns(driver.geometry().ClusterCount());
      for (size_t offset = 0; offset < value.size(); offset += 512) {
        if (offset / 512 % length == 0) {
          // One cluster more than needed is taken and set aside, which keeps the next run from
          // joining this one. With a length of 9, ten are allocated and nine are used. The last
          // run may use fewer, and the remainder is set aside too.
          const uint64_t cluster = driver.AllocateClusters(length + 1, length + 1)[0].from;
          const uint64_t used = std::min(length, (value.size() - offset) / 512);
          runs.Append(cluster, used);
          unused.Append(cluster + used, length + 1 - used);
        }
        driver.WriteCluster(runs.Find(offset / 512)->lcn, 0, std::span(value).subspan(offset, 512));
      }
      // The runs may be too many for one attribute, so they are cut into pieces that each fit into
      // a record.
      const auto pieces = ntfs::MakePieces(first, runs, folder->LargestAttribute());
      // Repeated until the first piece has found room. The place is looked up for each try, so
      // that none works with an outdated one.
      while (!folder->Replace(*folder->Find(kType, ntfs::kFolderIndex), pieces[0])) {
      }
      for (size_t i = 1; i < pieces.size(); ++i) folder->AddPiece(pieces[i]);
      // The stream still remembers the old runs and has to drop them before their clusters are
      // freed and given to others.
      records.Forget();
      driver.FreeClusters(unused);
    });
  }
  void SetShortName(const std::u16string& name, const std::u16string& short_name) {
    SetShortNameRequest request;
    request.name = name;
    request.short_name = short_name;
    root().control(request);
  }

  static void DeleteAll(rio_dir& folder) {
    // The names are collected before anything is deleted, so that deleting cannot disturb the
    // listing. The map also reveals a name that comes twice.
    std::map<std::u16string, bool> entries;
    const std::unique_ptr<i_dir::iterator> entry(folder.begin());
    ASSERT_TRUE(entry) << std::hex << folder.take_error().Code();
    for (; !entry->has_error(); entry->next()) {
      const bool is_new = entries.emplace(entry->name(), IsFolderKind(entry->kind())).second;
      EXPECT_TRUE(is_new) << WideToUtf8(entry->name()) << " is listed twice";
    }
    // The loop ends with any error, but only the end of the folder is a good one. A corrupted
    // index would otherwise look like a short list.
    EXPECT_EQ(entry->take_error().Code(), file_errors::kEndOfFile.code);
    for (const auto& [name, is_folder] : entries) {
      SCOPED_TRACE(WideToUtf8(name));
      if (is_folder) {
        const std::unique_ptr<rio_dir> inner(folder.open_dir(name));
        ASSERT_TRUE(inner) << std::hex << folder.take_error().Code();
        // Contents go first, since the folder itself is removed below. A fatal failure in there
        // ends only the inner call.
        DeleteAll(*inner);
      }
      // The file is opened before it is deleted and stays open meanwhile, so that its handle can
      // be tried afterwards.
      const std::unique_ptr<rio_file> file(is_folder ? nullptr : folder.open_rw(name, true));
      ASSERT_TRUE(file || is_folder) << std::hex << folder.take_error().Code();
      if (file && file->size() > 0) {
        uint8_t byte;
        uint64_t done = 0;
        // Reading the last byte needs the last of the runs, which are the first to be missing
        // after an interrupted append. An empty file has no such byte.
        file->seek_end(-1);
        file->read(&byte, 1, done);
        EXPECT_EQ(done, 1) << WideToUtf8(name) << std::hex << file->take_error().Code();
      }
      is_folder ? folder.remove_dir(name) : folder.delete_file(name);
      ASSERT_FALSE(folder.has_error()) << std::hex << folder.take_error().Code();
      if (!file) continue;
      // The handle now belongs to a deleted file. Flushing it must not fail.
      file->flush();
      EXPECT_FALSE(file->has_error()) << std::hex << file->take_error().Code();
    }
  }
};

// These run in the release build: with sanitizers they take minutes.
class NtfsDyingDeviceManyTimes : public NtfsDyingDevice {};

// Gives a name of exactly `length` characters: number 3 becomes "103" and 197 times x. Numbers
// below 900 keep three digits and so sort by value. The length must not be less than the digits,
// or the subtraction would wrap around.
std::u16string Long(int number, size_t length = 200) {
  std::u16string name = Numbered(u"", 100 + number);
  return name + std::u16string(length - name.size(), u'x');
}

TEST_F(NtfsDyingDevice, ShortNamesGoWithLongOnes) {
  DieAnywhere(
      4096,
      [&] {
        CreateFolder(u"folder");
        CreateFile(u"a long name");
        // One of the two names is in another node.
        for (int i = 0; i < 12; ++i) CreateFile(Long(i));
        SetShortName(u"a long name", u"ALONG~1");
      },
      [&] {
        // This begins with a letter and sorts behind all the names that begin with digits, so it
        // goes far from its long name in the index.
        SetShortName(Long(3), u"ZSHORT~1");
        // Completes the first change, so that the device can also die between it and the move.
        Flush();
        root().move(Long(3), u"folder\\other");
        root().delete_file(u"a long name");
      });
}

TEST_F(NtfsDyingDevice, AFileHasMoreNamesThanItsRecordHolds) {
  DieAnywhere(
      4096, [&] { CreateFile(u"file"); },
      [&] {
        // Six names of 200 characters need 2400 bytes, more than a file record of 1024 has, so
        // some must go to further records. Deleting them goes the same way back.
        for (int i = 0; i < 6; ++i) root().hard_link(Long(i), u"file");
        Flush();
        for (int i = 0; i < 6; ++i) root().delete_file(Long(i));
      });
}

TEST_F(NtfsDyingDeviceManyTimes, AFragmentedFileGetsAFurtherRecord) {
  DieAnywhere(
      512,
      [&] {
        CreateFile(u"one");
        CreateFile(u"other");
        // Each append adds a run of its own, which brings the run list close to the size that a
        // record can hold before the steps begin.
        AppendInTurn(u"one", u"other", 200);
      },
      [&] { AppendInTurn(u"one", u"other", 250); });
}

// Its attribute list takes several clusters, and finds no others.
TEST_F(NtfsDyingDeviceManyTimes, AFileLosesNamesAndContentsOnAFullVolume) {
  const auto older = [&] {
    CreateFile(u"file");
    CreateFile(u"other");
    AppendInTurn(u"file", u"other", 500);
    for (int i = 0; i < 30; ++i) root().hard_link(Long(i), u"file");
    // Asks for more than can be free, so the file takes whatever is left. The line below makes
    // sure that nothing remains.
    Write(u"the rest", kSize);
    ASSERT_EQ(root().free_space().free, 0);
  };
  const auto steps = [&] {
    // Six of the 30 names go, and then the contents are cut to 200 clusters. Both change the
    // attribute list while no free cluster can help.
    for (int i = 0; i < 30; i += 5) root().delete_file(Long(i));
    const std::unique_ptr<rio_file> file(root().open_rw(u"file", true));
    ASSERT_TRUE(file);
    file->set_size(200 * 512);
    file->flush();
  };
  DieAnywhere(512, older, steps);

  // Runs once more without a failing device, and lets other programs judge the result.
  Make(kSize, 512);
  older();
  steps();
  ExpectSound();
}

// The new records lie where only the MFT's own record tells.
TEST_F(NtfsDyingDevice, TheMftGrows) {
  const auto create = [&](const char16_t* name, int from, int to) {
    for (int i = from; i < to; ++i) CreateFile(Numbered(name, i));
  };
  DieAnywhere(
      65536,
      [&] {
        CreateFolder(u"first");
        CreateFolder(u"second");
        create(u"first\\a file ", 0, 15);
        create(u"second\\a file ", 0, 15);
      },
      [&] {
        for (int i = 0; i < 10; ++i) {
          // Two files go while ten come, so old records are reused in between the new ones.
          if (i < 2) root().delete_file(Numbered(u"first\\a file ", i));
          CreateFile(Numbered(u"first\\another file ", i));
        }
        create(u"second\\a file ", 15, 17);
      });
}

// The name of a file that has another's old record moves to a new node.
TEST_F(NtfsDyingDevice, AFolderSplits) {
  DieAnywhere(
      4096,
      [&] {
        for (int i = 0; i < 12; ++i) CreateFolder(Long(i));
      },
      [&] {
        for (int i = 20; i < 23; ++i) {
          // Numbers 20 and 21 are deleted again and leave free records, while 22 stays.
          CreateFile(Long(i));
          if (i < 22) root().delete_file(Long(i));
        }
        // These sort before number 22 and fill the node there until it splits. The first of them
        // get the records that have just become free.
        for (int i = 12; i < 20; ++i) CreateFile(Long(i));
      });
}

// Other systems list what is in all records of an index, also when the tree does not lead there.
// The host is killed while one splits; the next one to mount the volume fails to add a name, and
// then deletes files.
TEST_F(NtfsDyingDevice, OthersListOnlyWhatIsInAFolder) {
  Make(kSize);
  CreateFolder(u"folder");
  const auto name = [](int i) { return u"folder\\" + Long(i, 100); };
  for (int i = 0; i < 250; ++i) CreateFile(name(i));  // so that the MFT need not grow later
  for (int i = 120; i < 250; ++i) root().delete_file(name(i));
  volume_ = nullptr;
  // A disk in memory remembers its writes, so that it can be put into the state after any number
  // of them.
  fixtures::MemoryDisk disk(fixtures::RecordingDisk(image_->path()).Read(0, kSize / 512));
  {
    const auto volume = TryMountFileSystem(disk, 0, kSize / 512);
    for (int i = 120; i < 150; ++i) delete volume->create_file(name(i), true, nullptr);
  }
  const auto list = [&] {
    EXPECT_EQ(image_->Run("ntfsls -f -p /folder $img"), "");
    // A multiset keeps a name that is listed twice, which a set would hide.
    std::multiset<std::string> names;
    std::istringstream lines(image_->output());
    for (std::string line; std::getline(lines, line);) names.insert(line);
    names.erase(".");
    return names;
  };
  // Cut 0 is the volume before the first write, and the last cut has them all, hence the inclusive
  // end.
  for (size_t cut = 0; cut <= disk.writes() && !HasFailure(); ++cut) {
    SCOPED_TRACE(testing::Message() << "killed after " << cut);
    disk.GoTo(cut);
    fixtures::RecordingDisk(image_->path()).Write(0, {disk.bytes().begin(), disk.bytes().end()});
    const auto before = list();
    // Files that were there before the host was killed must be listed, whatever the split had done
    // so far.
    for (int i = 0; i < 120; ++i) EXPECT_TRUE(before.contains(WideToUtf8(Long(i, 100)))) << i;
    Mount();
    // The new name is already taken, so the call must fail without leaving anything behind.
    root().hard_link(name(0), name(1));
    EXPECT_EQ(TakeError(), file_errors::kAlreadyExists.code);
    // Numbers 100 and 110 exist. Those from 120 on do only if the cut came late enough, so errors
    // are not checked.
    for (int i = 100; i < 150; i += 10) root().delete_file(name(i));
    std::multiset<std::string> left;
    {
      const std::unique_ptr<rio_dir> folder(root().open_dir(u"folder"));
      const std::unique_ptr<i_dir::iterator> entry(folder->begin());
      for (; !entry->has_error(); entry->next()) left.insert(WideToUtf8(entry->name()));
    }
    volume_ = nullptr;
    // The tree as the driver walks it and the records as ntfsls reads them must give the same
    // names.
    EXPECT_TRUE(list() == left);
  }
}

TEST_F(NtfsDyingDevice, AFolderShrinks) {
  DieAnywhere(
      4096,
      [&] {
        // 7 and 60 have no common factor, so each number comes once, but not in order.
        for (int i = 0; i < 60; ++i) CreateFolder(Long(i * 7 % 60));
      },
      [&] {
        // Removes 30 neighbouring names from the middle, which empties whole nodes and leaves
        // others on both sides.
        for (int i = 10; i < 40; ++i) root().remove_dir(Long(i));
      });
}

TEST_F(NtfsDyingDevice, AFolderLiesInPieces) {
  const auto older = [&] {
    for (int i = 0; i < 12; ++i) CreateFile(Long(i));
    SplinterRoot();
  };
  const auto steps = [&] {
    // New names need room in an index whose clusters do not follow each other, and then every
    // third name goes again.
    for (int i = 12; i < 20; ++i) CreateFile(Long(i));
    for (int i = 0; i < 20; i += 3) root().delete_file(Long(i));
  };
  DieAnywhere(512, older, steps);
}

// Their list fills several records. Of the index's, some lie in two parts of the list; and where
// one is longer than a record, there is no room for yet another.
TEST_F(NtfsDyingDevice, AFolderLiesInManyPieces) {
  for (const uint64_t length : {1, 9}) {
    SCOPED_TRACE(length);
    const int names = length == 1 ? 300 : 1500;
    Make(12 << 20, 512);
    for (int i = 0; i < names; ++i) CreateFile(Long(i * 7 % names));
    SplinterRoot(length);
    for (int i = 0; i < names; ++i) {
      // Each round adds a name or takes one away. Their number stays about the same, while the old
      // names make way for ones behind them.
      i % 2 ? CreateFile(Long(names + i)) : root().delete_file(Long(i));
      ASSERT_FALSE(root().has_error()) << i << std::hex << TakeError();
    }
    ExpectSound();
  }
}

// And its records cannot move: nothing is free, or no two clusters that follow each other. Better
// no change than half a record.
TEST_F(NtfsDyingDevice, AFolderInPiecesLosesNoNameOnAFullVolume) {
  constexpr int kNames = 60;
  const auto name = [](int i) { return Long(i, 175); };
  // Ten names stay, the odd numbers from 21 to 39. They lie in the middle, with deleted names
  // between them and on both sides.
  const auto stays = [](int i) { return i >= 20 && i < 40 && i % 2; };
  for (const int free : {0, 60}) {
    SCOPED_TRACE(testing::Message() << free << " clusters are free");
    Make(kSize, 512);
    // Some records then lose all names beside one that is full.
    for (int i = 0; i < kNames; ++i) CreateFile(name(i * 7 % kNames));
    CreateFolder(u"folder");
    CreateFile(u"folder\\stays");
    CreateFile(u"folder\\goes");
    // The two files take clusters in turns. When one is deleted below, it leaves `free` single
    // clusters with no free neighbours.
    AppendInTurn(u"folder\\stays", u"folder\\goes", free);
    SplinterRoot();
    // Comes after the index has been splintered, so that the clusters set aside there are filled
    // as well.
    Write(u"the rest", kSize);
    root().delete_file(u"folder\\goes");
    ASSERT_EQ(root().free_space().free, 512 * free);
    volume_ = nullptr;
    fixtures::MemoryDisk disk(fixtures::RecordingDisk(image_->path()).Read(0, kSize / 512));
    const auto mount = [&] { return TryMountFileSystem(disk, 0, kSize / 512); };
    {
      const auto folder = mount();
      for (int i = 0; i < kNames; ++i) {
        // Goes from both ends towards the middle: 0 to 19 upwards, then 59 down to 20, as 60 + 19
        // - 20 = 59.
        const int goes = i < 20 ? i : kNames + 19 - i;
        if (stays(goes)) continue;
        folder->delete_file(name(goes));
        // With free clusters each deletion has to succeed. Without them it may be refused, and
        // taking the error lets the next one start afresh.
        EXPECT_TRUE(!folder->take_error() || free == 0) << goes;
      }
    }
    fixtures::RecordingDisk(image_->path()).Write(0, {disk.bytes().begin(), disk.bytes().end()});
    ExpectSound();
    for (size_t cut = 0; cut <= disk.writes(); ++cut) {
      SCOPED_TRACE(testing::Message() << "killed after " << cut);
      disk.GoTo(cut);
      const auto folder = mount();
      for (int i = 0; i < kNames; ++i) {
        // A name that was never to be deleted must lead to its file at every cut, also when
        // deletions beside it were refused.
        ASSERT_TRUE(!stays(i) || std::unique_ptr<ri_file>(folder->open_file(name(i), true))) << i;
      }
    }
  }
}

// What a folder repeats of its files finds no place there. All else does, and whoever asks for what
// only the folder shows is told.
TEST_F(NtfsDyingDevice, FilesOfAFolderInPiecesChangeOnAFullVolume) {
  Make(kSize, 512);
  for (int i = 0; i < 100; ++i) CreateFile(Long(i));
  CreateFolder(u"folder");
  Write(Long(7), 20'000, 1);
  root().hard_link(u"folder\\same", Long(7));
  SplinterRoot();
  Write(u"the rest", kSize);
  ASSERT_EQ(root().free_space().free, 0);
  const auto size = [&](const char16_t* folder, const std::u16string& name) {
    const std::unique_ptr<rio_dir> opened(root().open_dir(folder));
    // This is the size that the folder's entry shows, which is a copy. The file's own record may
    // already hold another.
    return std::unique_ptr<i_dir::iterator>(opened->find(name))->size();
  };
  const auto change = [&](uint64_t length, uint8_t seed) {
    const std::unique_ptr<rio_file> file(root().open_rw(Long(7), true));
    ASSERT_TRUE(file);
    file->set_size(length);
    EXPECT_FALSE(file->has_error()) << std::hex << file->take_error().Code();
    const std::vector<uint8_t> bytes = Contents(length, seed);
    uint64_t done = 0;
    file->seek_set(0);
    file->write(bytes.data(), length, done);
    file->flush();
    EXPECT_FALSE(file->has_error()) << std::hex << file->take_error().Code();
  };

  change(20'000, 2);
  root().set_attributes(Long(7), 0x2);
  EXPECT_EQ(TakeError(), file_errors::kDiskFull.code);
  change(19'900, 3);
  // The root's index lies in pieces and could not be written, so it shows the old size. The other
  // folder was never splintered and shows the new one.
  EXPECT_EQ(size(u".", Long(7)), 20'000);
  EXPECT_EQ(size(u"folder", u"same"), 19'900);
  Mount();
  // Reading goes by the file's own record and gives the right length, whatever the entry says.
  EXPECT_EQ(Read(Long(7)), Contents(19'900, 3));
  change(5'000, 4);  // and now there is room
  // The change before frees clusters, as 5,000 bytes need 10 where 19,900 needed 39. This one can
  // use them to bring the root's entry up to date.
  change(5'000, 5);
  EXPECT_EQ(size(u".", Long(7)), 5'000);
  ExpectSound();
}

// A host that is killed while a name moves between records leaves it in up to three of them. All
// others can still be deleted.
TEST_F(NtfsDyingDevice, NamesCanBeDeletedAfterAKill) {
  constexpr int kNames = 30;
  const auto name = [](int i) { return u"folder\\" + Long(i); };
  Make(kSize, 4096);
  CreateFolder(u"folder");
  for (int i = 0; i < kNames; ++i) CreateFile(name(i));  // four in a record, the fifth above
  volume_ = nullptr;
  fixtures::MemoryDisk disk(fixtures::RecordingDisk(image_->path()).Read(0, kSize / 512));
  const auto mount = [&] { return TryMountFileSystem(disk, 0, kSize / 512); };
  // Each deletion has its own mount, so its writes are complete before the next begins.
  for (const int i : {0, 1, 2, 4}) mount()->delete_file(name(i));
  for (size_t cut = 0; cut <= disk.writes(); ++cut) {
    SCOPED_TRACE(testing::Message() << "killed after " << cut);
    disk.GoTo(cut);
    // What the deletions write is undone afterwards, so the next cut starts again from the
    // recorded writes.
    disk.TakeBack([&] {
      const auto folder = mount();
      for (int i = 5; i < kNames; ++i) {
        folder->delete_file(name(i));
        EXPECT_FALSE(folder->take_error()) << i;
      }
      // Number 3 lies among the deleted names, and may have been moving when the host was killed.
      // It must be found at every cut.
      EXPECT_TRUE(std::unique_ptr<ri_file>(folder->open_file(name(3), true)));
    });
  }
}

// A host is killed where the system keeps what it writes in pages: a write may end between two.
TEST_F(NtfsDyingDevice, AWriteThatEndsBetweenPagesLosesNoFolder) {
  constexpr int kNames = 20;
  for (const uint32_t cluster_size : {512, 1024, 2048}) {
    SCOPED_TRACE(cluster_size);
    Make(kSize, cluster_size);
    volume_ = nullptr;
    fixtures::MemoryDisk disk(fixtures::RecordingDisk(image_->path()).Read(0, kSize / 512));
    // Pages have 4096 bytes, or 8 sectors, so a longer write may now also be cut at the borders
    // between them.
    disk.EndWritesAnywhere(4096 / 512);
    const auto mount = [&] { return TryMountFileSystem(disk, 0, kSize / 512); };
    for (int i = 0; i < kNames; ++i) {
      const std::unique_ptr<rio_file> file(mount()->create_file(Long(i), true, nullptr));
      const std::vector<uint8_t> bytes(900);  // so that no cluster begins on a border by chance
      uint64_t done = 0;
      file->write(bytes.data(), bytes.size(), done);
    }
    for (size_t cut = 0; cut <= disk.writes() && !HasFailure(); ++cut) {
      SCOPED_TRACE(testing::Message() << "killed after " << cut);
      disk.GoTo(cut);
      // DeleteAll also checks that names are listed once and files can be read to their last byte.
      // Its writes are taken back.
      disk.TakeBack([&] { DeleteAll(*mount()); });
    }
  }
}

// One write fails while a descriptor is stored, and later the host is killed: the next file gets
// it.
TEST_F(NtfsDyingDevice, DescriptorsAreThereWhenSomethingLeadsToThem) {
  Make(kSize, 512);
  for (int i = 0; i < 2; ++i) CreateFile(Numbered(u"file ", i));
  volume_ = nullptr;
  fixtures::MemoryDisk disk(fixtures::RecordingDisk(image_->path()).Read(0, kSize / 512));
  const std::vector<uint8_t> descriptor(1000, 3);
  const auto set = [&](rio_dir& folder, const std::u16string& name) {
    SetEntrySecurityRequest request;
    request.name = name;
    request.security = descriptor;
    folder.control(request);
    // 0 stands for success. Taking the error leaves the folder ready for the next request.
    return folder.take_error().Code();
  };
  const auto mount = [&] { return TryMountFileSystem(disk, 0, Fdisk::SectorCount(disk)); };
  bool failed = true;
  // Lets one write more succeed each time before one fails, until the failing one is no longer
  // reached.
  for (size_t failing = 0; failed; ++failing) {
    // Goes back to the first state and drops the writes of the round before, so that the cuts
    // below belong to this round alone.
    disk.GoTo(0);
    disk.Forget();
    auto folder = mount();
    disk.Fail(Fdisk::IoOperation::kWrite, failing);
    const size_t before = disk.Count(Fdisk::IoOperation::kWrite);
    set(*folder, u"file 0");
    DismountRequest flush;
    // The first flush may report the failed write. The second then has its chance to write what is
    // still missing.
    for (int i = 0; i < 2; ++i) {
      folder->control(flush);
      folder->take_error();
    }
    folder = nullptr;
    // The write that fails is counted too. If only as many came as were allowed to succeed, none
    // failed, and the loop is done.
    failed = disk.Count(Fdisk::IoOperation::kWrite) > before + failing;
    disk.Heal();
    for (size_t cut = 0; cut <= disk.writes(); ++cut) {
      SCOPED_TRACE(testing::Message() << "failing " << failing << ", killed after " << cut);
      disk.GoTo(cut);
      disk.TakeBack([&] {
        folder = mount();
        // The second file asks for the same descriptor. The driver may find it already stored, and
        // must not rely on one that never reached the disk.
        ASSERT_EQ(set(*folder, u"file 1"), 0);
        const std::unique_ptr<i_dir::iterator> entry(folder->find(u"file 1"));
        EntrySecurityRequest request;
        entry->control(request);
        EXPECT_TRUE(request.security == descriptor);
        // The mount must end before the disk takes back its writes, as `folder` itself lives on
        // outside.
        folder = nullptr;
      });
      if (HasFailure()) return;
    }
  }
}

// Names of every length come and go in two folders.
class NtfsShortLives : public NtfsDyingDevice, public testing::WithParamInterface<uint32_t> {};
// With these sizes an index record spans several clusters, fills just one, or shares one with
// others.
INSTANTIATE_TEST_SUITE_P(ClusterSizes, NtfsShortLives, testing::Values(512, 4096, 65536));

TEST_P(NtfsShortLives, LoseNothing) {
  for (const uint32_t seed : fixtures::Seeds(3)) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    std::mt19937 random(seed);
    const auto live = [&](int steps) {
      while (steps-- > 0) {
        // Half of the names go into the folder, whose own name has 220 characters. There are 30
        // numbers and two lengths, so names often meet again and are created twice or deleted
        // without being there.
        const std::u16string name = (random() % 2 ? u"" : Long(0, 220) + u"\\") +
                                    Long(random() % 30, random() % 3 ? 6 : 200);
        random() % 3 ? CreateFile(name) : root().delete_file(name);
        // Such errors are expected and must not stay, as the fixture takes an error left on the
        // root for a dead device. Its flush after the steps reports a device that really died.
        root().take_error();
      }
    };
    DieAnywhere(
        GetParam(),
        [&] {
          CreateFolder(Long(0, 220));
          live(random() % 60);
        },
        [&, first = random()] {
          // The seed was drawn once, before the first round. Starting from it each time makes
          // every round take the same steps, without which counting their writes would mean
          // nothing.
          random.seed(first);
          live(30);
        });
    if (HasFailure()) return;
  }
}

}  // namespace
