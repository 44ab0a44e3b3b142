/*
 * Checks the HFS+ driver on small volumes: through rio_dir and rio_file, through its own folder
 * and file objects, and below these by changes to catalog records. Often one driver fills a volume
 * and is destroyed, so that its changes are stored; then the volume is checked, and a second
 * driver reads it. Where a host or device dies, writes are made to fail, or a copy in memory is
 * taken back to the state after some number of writes, and a fresh driver has to cope with what is
 * there.
 */
#include "fs_drivers/hfsplus/hfsplus_driver.h"

#include <gtest/gtest.h>

#include <random>

#include "fs_drivers/open_driver.h"
#include "kernel/text/utf.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/hfsplus_volume.h"
#include "tests/fixtures/memory_disk.h"
#include "tests/fixtures/seeds.h"
#include "tests/fixtures/volume_model.h"

namespace {

using fixtures::CodeOf;
using fixtures::HfsPlusVolume;

// Copies byte by byte, which is right for ASCII only; Names goes the other way in the same manner.
std::u16string Wide(std::string_view text) { return {text.begin(), text.end()}; }

// An error comes back as text, "error" and its code, so that a comparison with the expected
// content shows it. The text is cut to what was really read, and a short read therefore differs
// too.
std::string ReadFile(rio_dir& folder, std::u16string_view name) {
  const std::unique_ptr<ri_file> file(folder.open_file(name, true));
  if (!file) return "error " + std::to_string(folder.take_error().Code());
  std::string text(file->size(), 0);
  uint64_t done = 0;
  file->read(text.data(), text.size(), done);
  text.resize(done);
  return text;
}

void WriteFile(rio_dir& folder, std::u16string_view name, std::string_view text) {
  const std::unique_ptr<rio_file> file(folder.create_file(name, true, nullptr));
  ASSERT_TRUE(file) << folder.take_error().Code();
  uint64_t done = 0;
  file->write(text.data(), text.size(), done);
  EXPECT_EQ(done, text.size()) << file->take_error().Code();
}

std::vector<std::string> Names(rio_dir& folder, std::u16string_view path = u".") {
  std::vector<std::string> names;
  const std::unique_ptr<rio_dir> listed(folder.open_dir(path));
  const std::unique_ptr<i_dir::iterator> entry(listed->begin());
  // The listing ends by an error in any case. Only the end of the folder is the right one; any
  // other means that names may be missing and fails the expectation below.
  for (; !entry->has_error(); entry->next()) {
    names.emplace_back(entry->name().begin(), entry->name().end());
  }
  EXPECT_EQ(entry->take_error().Code(), file_errors::kEndOfFile.code);
  return names;
}

struct Kind {
  const char* options;
  uint32_t sector_size = 512;
};

class HfsPlusLife : public testing::TestWithParam<Kind> {};

TEST_P(HfsPlusLife, VolumeKeepsWhatItWasGiven) {
  for (const uint32_t seed : fixtures::Seeds(2)) {
    SCOPED_TRACE(seed);
    HfsPlusVolume volume(24 << 20, GetParam().options, GetParam().sector_size);
    auto driver = volume.Mount();
    auto root = driver->OpenRootDirectory();
    fixtures::VolumeModel model(*root, seed);
    model.FullFoldersStay();
    model.MakeHardLinks();
    model.Run(250);
    model.Check();
    // The state the model expects, written out for comparison. The Sleuth Kit's tsk_recover then
    // extracts the volume without any of this driver's code, and the two trees are compared.
    model.SaveTo(volume.image().path() + ".expected");
    // The root goes first, then the driver, whose end stores what is left. Only then do the check
    // and the outside reader see the whole volume.
    root = nullptr;
    driver = nullptr;
    volume.Check();
    // Which leaves out what is empty.
    EXPECT_TRUE(volume.image().Run(R"(
        mkdir read && tsk_recover -a -f hfs $img read && rm -rf read/[\$^]* read/.journal* &&
        find $img.expected -empty -delete && diff -r read $img.expected)"))
        << volume.image().output();
    if (HasFailure()) return;
  }
}

INSTANTIATE_TEST_SUITE_P(Kinds, HfsPlusLife,
                         testing::Values(Kind{""}, Kind{"--block 512"}, Kind{"--exact --journal"},
                                         Kind{"--journal 524288"},
                                         Kind{"--hfsx --block 16384 --node 8192"},
                                         Kind{"--block 4096", 4096}));

TEST(HfsPlusDriver, ThousandsOfNamesComeAndGo) {
  HfsPlusVolume volume(24 << 20);
  std::mt19937 random(3);
  std::set<std::string> names;
  {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    for (int step = 0; step < 1500; ++step) {
      if (names.empty() || random() % 3 > 0) {
        std::string name = std::to_string(random()) + std::string(random() % 120, 'x');
        root->CreateFile(Wide(name));
        names.insert(std::move(name));
      } else {
        const auto name = names.lower_bound(std::to_string(random()));
        if (name == names.end()) continue;
        root->DeleteFile(Wide(*name));
        names.erase(name);
      }
    }
    driver->Flush();
  }
  volume.Check();
  // Names with $ or ^, as fls shows the volume's own files, are filtered out. LC_ALL=C sorts by
  // bytes, as std::set does, so the two lists can be compared as they are.
  EXPECT_TRUE(volume.image().Run("fls -f hfs $img | grep -v '[$^]' | cut -f 2 | LC_ALL=C sort"));
  std::string expected;
  for (const std::string& name : names) expected += name + "\n";
  EXPECT_EQ(volume.image().output(), expected);

  auto driver = volume.Mount();
  const auto root = driver->GetDirectoryObject(0);
  EXPECT_EQ(Names(*driver->OpenRootDirectory()), std::vector(names.begin(), names.end()));
  for (const std::string& name : names) root->DeleteFile(Wide(name));
  EXPECT_FALSE(root->CreateIterator());
  driver = nullptr;
  volume.Check();
}

// Nodes for one or two names each; their header has no room to tell of so many.
TEST(HfsPlusDriver, TreesGrowDeep) {
  HfsPlusVolume volume(8 << 20, "--block 512 --node 512");
  {
    auto driver = volume.Mount();
    driver->metadata().Change([&] {
      // The factor and the modulus have no common divisor, so the 2500 names are distinct and come
      // in scattered order: 0, 7919, 5831. Two file records of more than 248 bytes do not fit into
      // a node of 512, so at least 2500 leaves are needed, while the header node's map covers (512
      // - 248 - 8) * 8 = 2048 nodes.
      for (int i = 0; i < 2500; ++i) {
        driver->catalog().CreateFile(hfsplus::kRootFolderId,
                                     Wide(std::to_string(i * 7919 % 10007)));
      }
    });
  }
  volume.Check();
  {
    auto driver = volume.Mount();
    EXPECT_EQ(Names(*driver->OpenRootDirectory()).size(), 2500);
    driver->metadata().Change([&] {
      // Every second file goes, by the same formula, so leaves empty all over the tree and not
      // just at one end.
      for (int i = 0; i < 2500; i += 2) {
        const std::u16string name = Wide(std::to_string(i * 7919 % 10007));
        driver->catalog().Delete(driver->catalog().Get(hfsplus::kRootFolderId, name));
      }
    });
  }
  volume.Check();
}

// Where an index node holds only a few keys.
TEST(HfsPlusDriver, SmallNodesTakeLongNames) {
  HfsPlusVolume volume(8 << 20, "--block 512 --node 512 --label " + std::string(75, 'v'));
  {
    auto driver = volume.Mount();
    // The key of the next name takes 8 + 2 * 190 = 388 bytes. An index node of 512 bytes could
    // hold just one of that size, and the tree could not branch there.
    const auto root = driver->GetDirectoryObject(0);
    // Beside this name there is no room for another.
    EXPECT_EQ(CodeOf([&] { root->CreateDirectory(std::u16string(190, u'n')); }),
              file_errors::kNotSupported.code);
    driver->metadata().Change([&] {
      for (int i = 0; i < 200; ++i) {
        // Numbers from 100 to 299, each once, with 0 to 112 letters behind them. The longest name
        // gives an index record of 8 + 230 + 4 bytes and 2 of offset, 244 in all, and two of these
        // fit into the 496 bytes a node has for records.
        const std::string name = std::to_string(100 + i * 37 % 200) + std::string(i % 5 * 28, 'n');
        driver->catalog().CreateFolder(hfsplus::kRootFolderId, Wide(name));
      }
    });
  }
  volume.Check();
  EXPECT_EQ(Names(*volume.Mount()->OpenRootDirectory()).size(), 200);
}

// A wrong count in a folder is common, and says nothing of its entries. But none may be missing
// without a word.
TEST(HfsPlusDriver, ListingsTellWhenTheyAreNotWhole) {
  HfsPlusVolume volume(8 << 20);
  auto driver = volume.Mount();
  const auto root = driver->GetDirectoryObject(0);
  for (int i = 100; i < 200; ++i) root->CreateFile(u"file " + Utf8ToWide(std::to_string(i)));
  const auto count = [&] {
    // A new iterator already stands on the first entry, hence the count starts at 1. Each count
    // mounts the volume anew and sees only what was stored, which is why the loop below flushes
    // first.
    int entries = 1;
    const auto now = volume.Mount();
    const uint32_t code = CodeOf([&] {
      const auto entry = now->GetDirectoryObject(0)->CreateIterator();
      while (entry->Next()) ++entries;
    });
    return std::pair(entries, code);
  };
  for (const uint32_t valence : {99, 101, 100}) {
    driver->metadata().Change([&] {
      auto folder = driver->catalog().GetById(hfsplus::kRootFolderId);
      hfsplus::catalog_record::kValence.Set(folder.data(), valence);
      driver->catalog().Store(folder);
    });
    driver->Flush();
    EXPECT_EQ(count(), std::pair(100, 0u));
  }

  // A leaf that leads nowhere.
  const std::vector<uint8_t> header = volume.disk().Read(2, 1);
  // A block is eight sectors here. Bytes 24 to 27 of the tree's header node name its first leaf.
  const uint64_t catalog = hfsplus::LoadBe<uint32_t>(&header[272 + 16]) * 8;
  const uint32_t leaf =
      hfsplus::LoadBe<uint32_t>(&volume.disk().Read(catalog, 1)[24]);  // the first one
  std::vector<uint8_t> node = volume.disk().Read(catalog + leaf * 8, 1);
  // The first four bytes of a node lead to the next one on its level; zero makes this leaf look
  // like the last.
  hfsplus::StoreBe(&node[0], uint32_t{0});
  volume.disk().Write(catalog + leaf * 8, node);
  const auto [entries, code] = count();
  EXPECT_LT(entries, 100);
  EXPECT_EQ(code, file_errors::kFileCorrupted.code);
}

TEST(HfsPlusDriver, ReadsWhatOthersMade) {
  fixtures::DiskImage image(512);
  ASSERT_TRUE(image.Run(R"(
    mkdir -p files/folder && cd files
    seq 100000 > numbers && echo hello > folder/hello.txt && ln -s folder/hello.txt link
    for i in $(seq 300); do echo $i > folder/$i; done
    xorriso -as mkisofs -hfsplus -o ../$img . && cat numbers > ../numbers)"))
      << image.output();
  fixtures::RecordingDisk disk(image.path());
  // The volume is the third partition.
  const std::vector<uint8_t> partition = disk.Read(3, 1);
  // In an entry of the Apple partition map the start is at byte 8 and the length at byte 12, both
  // big-endian and in blocks.
  const auto root = TryMountFileSystem(disk, hfsplus::LoadBe<uint32_t>(&partition[8]),
                                       hfsplus::LoadBe<uint32_t>(&partition[12]));
  ASSERT_TRUE(root);
  EXPECT_EQ(Names(*root), (std::vector<std::string>{"folder", "link", "numbers"}));
  EXPECT_EQ(Names(*root, u"folder").size(), 301);
  EXPECT_EQ(ReadFile(*root, u"folder/hello.txt"), "hello\n");
  EXPECT_EQ(ReadFile(*root, u"folder/300"), "300\n");
  ASSERT_TRUE(image.Run("cat numbers"));
  EXPECT_EQ(ReadFile(*root, u"numbers"), image.output());
  EXPECT_EQ(disk.writes(), std::vector<fixtures::SectorRange>());
}

TEST(HfsPlusDriver, HardLinksShareTheirContent) {
  HfsPlusVolume volume(20 << 20);
  {
    auto driver = volume.Mount();
    const auto root = driver->OpenRootDirectory();
    WriteFile(*root, u"first", "content");
    root->create_dir(u"folder", nullptr);
    // Held open across the steps below: new names may be given to an open file, but replacing it
    // through another of its names is refused.
    const std::unique_ptr<ri_file> open(root->open_file(u"first", true));
    root->hard_link(u"folder/second", u"first");
    root->hard_link(u"third", u"folder/second");
    EXPECT_FALSE(root->has_error()) << root->take_error().Code();
    EXPECT_EQ(ReadFile(*root, u"third"), "content");
    const std::unique_ptr<rio_file> over(root->create_file(u"third", true, nullptr));
    EXPECT_EQ(root->take_error().Code(), file_errors::kDeleteFailed.code) << "it is open";
    const std::unique_ptr<rio_file> third(root->open_rw(u"third", true));
    uint64_t done = 0;
    third->write("CONTENT", 7, done);
    EXPECT_EQ(ReadFile(*root, u"first"), "CONTENT");
  }
  volume.Check();
  auto driver = volume.Mount();
  const auto root = driver->OpenRootDirectory();
  EXPECT_EQ(Names(*root), (std::vector<std::string>{"first", "folder", "third"}));
  const std::unique_ptr<i_dir::iterator> entry(root->begin());
  EXPECT_EQ(entry->link_count(), 3);
  EXPECT_EQ(entry->size(), 7);

  const auto folder = driver->GetDirectoryObject(0);
  // The mode belongs to the content, not to the name, so a change by one name shows at the others.
  // 0100000 in the result is the type of a regular file.
  folder->SetMode(u"first", 0600);
  EXPECT_EQ(folder->CreateIteratorAtName(u"third")->GetMode(), 0100600);
  root->delete_file(u"first");
  EXPECT_EQ(ReadFile(*root, u"folder/second"), "CONTENT");
  {
    const std::unique_ptr<ri_file> open(root->open_file(u"third", true));
    // Two names are left at this point. While the file is open one of them can go, but not the
    // last, since that would take the content as well.
    root->delete_file(u"folder/second");
    EXPECT_FALSE(root->has_error());
    root->delete_file(u"third");
    EXPECT_EQ(root->take_error().Code(), file_errors::kDeleteFailed.code) << "the last name";
  }
  root->delete_file(u"third");
  EXPECT_FALSE(root->has_error());
  driver->Flush();
}

// Other systems chain the links of a file, the newest first.
TEST(HfsPlusDriver, AHardLinkWithoutContentHidesNoOthers) {
  HfsPlusVolume volume(8 << 20);
  const auto driver = volume.Mount();
  const auto root = driver->GetDirectoryObject(0);
  for (const auto* name : {u"a", u"c"}) root->CreateFile(name);
  // This turns "a" into a link too; both names then lead to one record with the content, which the
  // change below deletes.
  root->CreateHardLink(u"b", *root, u"a");
  driver->metadata().Change([&] {
    auto& catalog = driver->catalog();
    catalog.Delete(catalog.Resolve(catalog.Get(hfsplus::kRootFolderId, u"b")));
  });
  const auto entry = root->CreateIterator();
  // Neither name may stop the listing: without content they count as files of size 0 with one
  // link, and "c" behind them is still reached.
  for (const auto* name : {u"a", u"b", u"c"}) {
    EXPECT_EQ(entry->GetName(), name);
    EXPECT_EQ(entry->GetKind(), object_kind::file);
    EXPECT_EQ(entry->GetSize(), 0u);
    EXPECT_EQ(entry->GetLinkCount(), 1u);
    EXPECT_EQ(entry->Next(), *name != u'c');
  }
  // Opening needs the content and tells that it is gone, while renaming touches only the name and
  // works.
  EXPECT_EQ(CodeOf([&] { root->OpenFileByName(u"b"); }), file_errors::kFileCorrupted.code);
  root->Rename(u"b", *root, u"d");
  EXPECT_EQ(root->CreateIteratorAtName(u"d")->GetName(), u"d");
}

TEST(HfsPlusDriver, HardLinksStayChained) {
  using namespace hfsplus::catalog_record;
  HfsPlusVolume volume(20 << 20);
  {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    root->CreateFile(u"1");
    for (const auto* name : {u"2", u"3", u"4"}) root->CreateHardLink(name, *root, u"1");
    hfsplus::CatalogFile& catalog = driver->catalog();
    driver->metadata().Change([&] {
      // Builds the chain by hand as content, 4, 3, 2, 1. In the first pass there is no previous
      // link, so the content's record gets the first link; later passes set the next link of the
      // one before.
      uint32_t previous = 0;
      for (const auto* name : {u"4", u"3", u"2", u"1"}) {
        auto link = catalog.Get(hfsplus::kRootFolderId, name);
        auto before = previous != 0 ? catalog.GetById(previous) : catalog.Resolve(link);
        (previous != 0 ? kNextLink : kFirstLink).Set(before.data(), link.id());
        kFlags.Set(before.data(), kHasThread | kHasLinkChain);
        catalog.Store(before);
        kPreviousLink.Set(link.data(), previous);
        kFlags.Set(link.data(), kHasThread | kHasLinkChain);
        // Stored within the pass, because the next one fetches this link again by its id and adds
        // the link that follows.
        catalog.Store(link);
        previous = link.id();
      }
    });
  }
  volume.Check();
  {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    root->CreateHardLink(u"5", *root, u"3");
    // "3" had neighbours on both sides and "1" was the end of the chain, so links are taken out of
    // the middle and off the end, after a new one has been added.
    for (const auto* name : {u"3", u"1"}) root->DeleteFile(name);
  }
  volume.Check();
  {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    for (const auto* name : {u"5", u"2"}) root->DeleteFile(name);
    EXPECT_EQ(root->CreateIterator()->GetLinkCount(), 1);
  }
  volume.Check();
}

TEST(HfsPlusDriver, TheJournalKeepsItsFiles) {
  HfsPlusVolume volume(20 << 20, "--journal");
  {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    // The volume ignores case, so the journal's files must be recognized in whatever mixture of
    // capitals they are asked for.
    for (const auto* name : {u".JOURNAL", u".journal_INFO_block"}) {
      const auto refuses = [&](auto steps) { return CodeOf(steps) != 0; };
      EXPECT_TRUE(refuses([&] { root->DeleteFile(name); }));
      EXPECT_TRUE(refuses([&] { root->Rename(name, *root, u"other"); }));
      EXPECT_TRUE(refuses([&] { root->CreateHardLink(u"other", *root, name); }));
      // Making a file that exists yields the present one, and that is allowed here. What must fail
      // is each way of changing it: cutting, overwriting and appending.
      const auto file = root->CreateFile(name);
      EXPECT_TRUE(refuses([&] { file->SetSize(100); }));
      EXPECT_TRUE(refuses([&] { file->Write("x", 0, 1); }));
      EXPECT_TRUE(refuses([&] { file->Write("x", file->GetSize(), 1); }));
    }
  }
  volume.Check();
}

TEST(HfsPlusDriver, EntriesTellWhatTheyAre) {
  HfsPlusVolume volume(20 << 20);
  auto driver = volume.Mount();
  const auto root = driver->GetDirectoryObject(0);
  root->CreateSymbolicLink(u"link", u"folder/\u00fcber");
  root->CreateDirectory(u"folder");
  root->CreateFile(u".hidden");
  root->SetMode(u"folder", 0700);
  root->SetOwner(u"folder", 5, 6);
  root->SetTimes(u"folder", {1000, 2000, 3000});

  auto entry = root->CreateIterator();
  EXPECT_EQ(entry->GetName(), u".hidden");
  EXPECT_TRUE(entry->IsHidden());
  EXPECT_EQ(entry->GetKind(), object_kind::file);
  EXPECT_EQ(CodeOf([&] { entry->GetLinkTarget(); }), file_errors::kNotSupported.code);
  ASSERT_TRUE(entry->Next());
  EXPECT_EQ(entry->GetKind(), object_kind::folder);
  EXPECT_EQ(entry->GetMode(), 040700);
  EXPECT_EQ(entry->GetOwner(), 5);
  EXPECT_EQ(entry->GetGroup(), 6);
  EXPECT_EQ(entry->GetModificationTime(), 1000);
  EXPECT_EQ(entry->GetCreationTime(), 2000);
  EXPECT_EQ(entry->GetAccessTime(), 3000);
  ASSERT_TRUE(entry->Next());
  EXPECT_EQ(entry->GetKind(), object_kind::file_symlink);
  EXPECT_EQ(entry->GetLinkTarget(), u"folder/\u00fcber");
  EXPECT_FALSE(entry->Next());
  EXPECT_EQ(driver->GetVolumeLabel(), u"Volume");

  // The format's first and last second.
  root->SetTimes(u"folder", {-2'082'844'801'000, 2'212'122'496'000, 0});
  // Dates are 32-bit seconds since 1904. One second too early is raised to -2,082,844,800 and one
  // too late is lowered to 4,294,967,295 - 2,082,844,800 = 2,212,122,495.
  EXPECT_EQ(root->CreateIteratorAtName(u"folder")->GetModificationTime(), -2'082'844'800'000);
  EXPECT_EQ(root->CreateIteratorAtName(u"folder")->GetCreationTime(), 2'212'122'495'000);

  const auto open = root->OpenFileByName(u".hidden");
  open->Write("new", 0, 3);
  open->Write("old", 0, 3);
  root->SetTimes(u".hidden", {1000, 2000, 3000});
  // Writing changes the time of modification, but a time set afterwards wins: the flush of the
  // open file must not replace it with that of the writes.
  open->Flush();
  EXPECT_EQ(root->CreateIteratorAtName(u".hidden")->GetModificationTime(), 1000);
}

// A host that was killed while it made one may have left a link without a target.
TEST(HfsPlusDriver, LinksHaveTheirTargetsFromTheStart) {
  HfsPlusVolume volume(400 << 10, "--clump 8192");  // so small that each change is stored at once
  {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    // Sorts behind "empty" and "full", so finding it proves that the listing gets past both links.
    root->CreateFile(u"last");
    driver->metadata().Change(
        [&] { driver->catalog().CreateSymbolicLink(hfsplus::kRootFolderId, u"empty"); });
  }
  const std::string target(5000, 't');
  const std::vector<uint8_t> before = volume.disk().Read(0, volume.disk().LastSector() + 1);
  bool made = false;
  // Lets one more write through in each round, until the link is made without an error. That round
  // ends the loop, after it has been examined like the others.
  for (uint64_t writes = 0; !made; ++writes) {
    SCOPED_TRACE(writes);
    volume.disk().Write(0, before);
    volume.disk().FailForGood(Fdisk::IoOperation::kWrite, writes);
    CodeOf([&] {
      volume.Mount()->GetDirectoryObject(0)->CreateSymbolicLink(u"full", Wide(target));
      made = true;
    });
    volume.disk().Heal();

    const auto root = volume.Mount()->OpenRootDirectory();
    const std::unique_ptr<i_dir::iterator> entry(root->begin());
    std::map<std::string, std::u16string> targets;
    for (; !entry->has_error(); entry->next()) {
      const std::u16string_view name = entry->name();
      auto& found = targets[{name.begin(), name.end()}];
      if (entry->kind() == object_kind::file_symlink) found = entry->link_target();
    }
    EXPECT_EQ(entry->take_error().Code(), file_errors::kEndOfFile.code);
    EXPECT_TRUE(targets.contains("last"));
    // There are two right outcomes, no link at all or the link with its whole target; one with an
    // empty or partial target fails.
    EXPECT_TRUE(!targets.contains("full") || targets["full"] == Wide(target));
  }
}

TEST(HfsPlusDriver, RefusesWhatWouldLoseSomething) {
  HfsPlusVolume volume(20 << 20);
  auto driver = volume.Mount();
  const auto root = driver->GetDirectoryObject(0);
  root->CreateDirectory(u"empty");
  root->CreateDirectory(u"full");
  const auto full = driver->LookupDirectory(u"/full");
  full->CreateFile(u"file");
  root->CreateFile(u"File");
  const auto open = root->CreateFile(u"open");

  const auto refusal = [&](auto steps) { return CodeOf(steps); };
  using namespace file_errors;
  // A refused step must leave everything as it was, because later steps and the moves at the end
  // use the same files.
  EXPECT_EQ(refusal([&] { root->DeleteDirectory(u"full"); }), kDeleteFailed.code);
  EXPECT_EQ(refusal([&] { root->DeleteFile(u"empty"); }), kDeleteFailed.code);
  EXPECT_EQ(refusal([&] { root->DeleteFile(u"open"); }), kDeleteFailed.code);
  EXPECT_EQ(refusal([&] { root->DeleteFile(u"missing"); }), kDeleteFailed.code);
  EXPECT_EQ(refusal([&] { root->CreateFile(u"empty"); }), kDeleteFailed.code);
  EXPECT_EQ(refusal([&] { root->CreateDirectory(u"empty"); }), kCreateFailed.code);
  EXPECT_EQ(refusal([&] { root->CreateDirectory(u"FILE"); }), kAlreadyExists.code);
  EXPECT_EQ(refusal([&] { root->CreateFile(u".."); }), kCreateFailed.code);
  // The format allows 255 units in a name; at the end of the test that length is accepted.
  EXPECT_EQ(refusal([&] { root->CreateFile(std::u16string(256, u'n')); }), kNotSupported.code);
  EXPECT_EQ(refusal([&] { root->Rename(u"File", *root, std::u16string(256, u'n')); }),
            kNotSupported.code);
  EXPECT_EQ(refusal([&] { root->Rename(u"File", *root, u"EMPTY"); }), kAlreadyExists.code);
  EXPECT_EQ(refusal([&] { root->Rename(u"File", *root, u"FILE"); }), kRenameFailed.code);
  EXPECT_EQ(refusal([&] { root->Rename(u"open", *full, u"open"); }), kRenameFailed.code);
  EXPECT_EQ(refusal([&] { root->CreateHardLink(u"link", *root, u"full"); }), kCreateFailed.code);
  EXPECT_EQ(refusal([&] { root->SetSecurity(u"File", {}); }), kFileCorrupted.code);
  EXPECT_EQ(refusal([&] { root->OpenFileAt(*full->CreateIteratorAtName(u"file")); }),
            kOpenFailed.code);

  root->Rename(u"File", *full, u"moved");
  root->Rename(u"empty", *full, u"moved too");
  EXPECT_EQ(Names(*driver->OpenRootDirectory(), u"full"),
            (std::vector<std::string>{"file", "moved", "moved too"}));
  root->CreateFile(std::u16string(255, u'n'));
}

TEST(HfsPlusDriver, CaseCountsWhereTheVolumeSaysSo) {
  for (const bool exact : {false, true}) {
    HfsPlusVolume volume(20 << 20, exact ? "--exact" : "--hfsx");
    {
      const auto driver = volume.Mount();
      const auto root = driver->GetDirectoryObject(0);
      // Where case does not count, the last two calls find "b" and "a" and add no names. Where it
      // does, capitals sort first, by their codes.
      for (const auto* name : {u"b", u"a", u"B", u"A"}) root->CreateFile(name);
    }
    volume.Check();
    const auto names = Names(*volume.Mount()->OpenRootDirectory());
    EXPECT_EQ(names, exact ? (std::vector<std::string>{"A", "B", "a", "b"})
                           : (std::vector<std::string>{"a", "b"}));
  }
}

TEST(HfsPlusDriver, AVolumeThatIsOnlyReadStaysAsItIs) {
  HfsPlusVolume volume(20 << 20);
  EXPECT_EQ(Names(*volume.Mount()->OpenRootDirectory()), std::vector<std::string>());
  EXPECT_EQ(volume.disk().writes(), std::vector<fixtures::SectorRange>());

  // Some objects shown only; then locked; then left in the middle of changes.
  const uint8_t shown[] = {0xff};
  const auto refuses = [&](ObjectFilterBitmap filter) {
    auto driver = volume.Mount(filter);
    const auto code = CodeOf([&] { driver->GetDirectoryObject(0)->CreateFile(u"x"); });
    return code == file_errors::kReadOnly.code;
  };
  EXPECT_TRUE(refuses({shown, 8}));
  const std::vector<uint8_t> header = volume.disk().Read(2, 1);
  namespace field = hfsplus::volume_header;
  std::vector<uint8_t> changed = header;
  field::kLastMountedVersion.Set(&changed[0], 0x564e544c);
  // Bit 8 marks a volume left in order, 7 and 15 are the locks and 11 tells of an inconsistent
  // volume. So 0x8100 and 0x180 are locked but in order, and 0x900 is refused although bit 8 is
  // set.
  for (const uint32_t attributes : {0x8100, 0x180, 0x800, 0x900}) {
    field::kAttributes.Set(&changed[0], attributes);
    volume.disk().Write(2, changed);
    EXPECT_TRUE(refuses({})) << attributes;
  }
  EXPECT_EQ(volume.disk().writes(), std::vector<fixtures::SectorRange>());

  // Another system has checked it since.
  field::kLastMountedVersion.Set(&changed[0], 0x6673636b);
  // The attributes are still the last ones, 0x900; only the version differs, and now changes are
  // accepted.
  volume.disk().Write(2, changed);
  auto driver = volume.Mount();
  driver->GetDirectoryObject(0)->CreateFile(u"x");
  driver = nullptr;
  EXPECT_FALSE(refuses({}));
  volume.Check();
}

// Whoever asks for it hears of a failure, and nothing is left to fail behind.
TEST(HfsPlusDriver, ADismountedVolumeIsClean) {
  HfsPlusVolume volume(20 << 20);
  DismountRequest request;
  auto driver = volume.Mount();
  for (const auto* name : {u"first", u"second"}) {
    driver->GetDirectoryObject(0)->CreateFile(name);
    driver->Flush();
    // One write fails, in the first request; the second request runs on a working device and has
    // to finish what was left.
    volume.disk().Fail(Fdisk::IoOperation::kWrite);
    EXPECT_NE(CodeOf([&] { driver->Control(request); }), 0);
    driver->Control(request);
    volume.Check();
  }
  // No write gets through from here on. As the last request left nothing to store, the driver's
  // end cannot lose anything, and the volume still takes a change.
  volume.disk().FailForGood(Fdisk::IoOperation::kWrite);
  driver = nullptr;
  volume.disk().Heal();
  volume.Mount()->GetDirectoryObject(0)->CreateFile(u"third");
  volume.Check();
}

// Files that take turns to grow fill the volume with small pieces.
TEST(HfsPlusDriver, FragmentedFilesGrowAndShrink) {
  HfsPlusVolume volume(20 << 20, "--block 512 --node 512 --clump 1024");
  std::mt19937 random(1);
  std::vector<std::string> contents(40);
  const auto name = [](size_t i) { return Wide("file" + std::to_string(i)); };
  {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    for (int round = 0; round < 60; ++round) {
      for (size_t i = 0; i < contents.size(); ++i) {
        const auto file = root->CreateFile(name(i));
        // In rounds 19, 39 and 59 each third file is cut to a third of its length, and grows again
        // from there.
        if (round % 20 == 19 && i % 3 == 0) {
          contents[i].resize(contents[i].size() / 3);
          file->SetSize(contents[i].size());
        }
        const std::string more(random() % 1500, static_cast<char>('a' + random() % 26));
        ASSERT_EQ(file->Write(more.data(), contents[i].size(), more.size()), more.size());
        contents[i] += more;
      }
    }
  }
  volume.Check();
  auto driver = volume.Mount();
  const auto root = driver->OpenRootDirectory();
  for (size_t i = 0; i < contents.size(); ++i) EXPECT_TRUE(ReadFile(*root, name(i)) == contents[i]);
  for (size_t i = 0; i < contents.size(); i += 2) root->delete_file(name(i));
  EXPECT_FALSE(root->has_error());
  driver->Flush();
}

// A new file may take several nodes, each of them the next extent of the catalog.
TEST(HfsPlusDriver, TheCatalogMayBeFragmented) {
  HfsPlusVolume volume(1 << 20, "--block 512 --node 512 --clump 512");
  {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    for (int i = 0; i < 60; ++i) {
      const auto file =
          root->CreateFile(std::u16string(100, u'n') + Wide(std::to_string(i * 37 % 60)));
      // The content takes a block of its own between two growths of the catalog, so the next node
      // may lie apart from the last.
      EXPECT_EQ(file->Write("content", 0, 7), 7u);
    }
  }
  volume.Check();
}

TEST(HfsPlusDriver, AFullVolumeTakesWhatFits) {
  HfsPlusVolume volume(3 << 20);
  {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    const auto file = root->CreateFile(u"file");
    const std::vector<uint8_t> bytes(4 << 20, 7);
    // A write that fits in part stores what it can and returns that count. One that cannot store a
    // single byte fails, as the attempt at one more byte shows.
    const uint64_t written = file->Write(bytes.data(), 0, bytes.size());
    EXPECT_GT(written, 2 << 20);
    EXPECT_LT(written, bytes.size());
    EXPECT_EQ(file->GetSize(), written);
    EXPECT_EQ(driver->GetSpaceInfo().free, 0);
    EXPECT_EQ(hfsplus::volume_header::kNextAllocation.Get(&driver->metadata().header[0]), 0);
    const auto more = [&] { file->Write(bytes.data(), written, 1); };
    EXPECT_EQ(CodeOf(more), file_errors::kDiskFull.code);
    // Names still fit into the catalog, until it would have to grow.
    uint32_t code = 0;
    for (int i = 0; code == 0; ++i) {
      code = CodeOf([&] { root->CreateFile(std::u16string(200, u'n') + Wide(std::to_string(i))); });
    }
    EXPECT_EQ(code, file_errors::kDiskFull.code);
    file->SetSize(100);
    root->CreateDirectory(u"now");
  }
  volume.Check();
}

// The header's copy lies behind all blocks, and yet the last one is kept for it.
TEST(HfsPlusDriver, NoFileGetsTheLastBlock) {
  // 2048 bytes are too few for another block of 4096. The header's copy, 1024 bytes before the
  // end, lies in that rest.
  HfsPlusVolume volume((3 << 20) + 2048);
  {
    const auto driver = volume.Mount();
    driver->GetDirectoryObject(0)->CreateFile(u"old")->Write("old", 0, 3);
    driver->Flush();
    // The driver can store nothing more and leaves the volume as it was in the middle of its work.
    volume.disk().FailForGood(Fdisk::IoOperation::kWrite);
  }
  volume.disk().Heal();
  {
    // It has to find out what is free.
    const auto driver = volume.Mount();
    const std::vector<uint8_t> bytes(4 << 20, 7);
    driver->GetDirectoryObject(0)->CreateFile(u"new")->Write(bytes.data(), 0, bytes.size());
  }
  volume.Check();

  // Where a file has it all the same, that file can go.
  {
    const auto driver = volume.Mount();
    hfsplus::HFSPlusMetadata& metadata = driver->metadata();
    metadata.Change([&] {
      hfsplus::CatalogEntry entry = metadata.catalog().Get(hfsplus::kRootFolderId, u"old");
      uint8_t* const fork = entry.data() + hfsplus::catalog_record::kDataFork;
      // A second extent of one block is added to the file, at the volume's last block. Its length
      // in bytes stays 3, so the content still reads as "old".
      hfsplus::fork::kTotalBlocks.Set(fork, 2);
      hfsplus::StoreBe<uint32_t>(fork + hfsplus::fork::kExtents + 8, metadata.total_blocks() - 1);
      hfsplus::StoreBe<uint32_t>(fork + hfsplus::fork::kExtents + 12, 1);
      metadata.catalog().Store(entry);
    });
  }
  EXPECT_EQ(ReadFile(*volume.Mount()->OpenRootDirectory(), u"old"), "old");
  volume.Mount()->GetDirectoryObject(0)->DeleteFile(u"old");
  volume.Check();
}

// It has no room to change its trees beside their old state.
TEST(HfsPlusDriver, AFullVolumeIsOnlyReadWhenAChangeBrokeOff) {
  HfsPlusVolume volume(1 << 20, "--block 512 --node 1024");
  const auto name = [](int i) { return Wide("file " + std::to_string(100 + i)); };
  constexpr int kFiles = 40;
  {
    auto driver = volume.Mount();
    for (int i = 0; i < kFiles; ++i) {
      driver->GetDirectoryObject(0)->CreateFile(name(i))->Write("content", 0, 7);
    }
    // Others also use what this driver leaves free.
    hfsplus::HFSPlusMetadata& metadata = driver->metadata();
    // One bit for each block: 2048 blocks make 256 bytes, all set, so nothing is free for a second
    // copy of a changed node.
    const std::vector<uint8_t> all_used(metadata.total_blocks() / 8, 0xff);
    metadata.Change([&] { metadata.allocation_file().Write(0, all_used); });
  }
  const uint64_t sectors = volume.disk().LastSector() + 1;
  // The rest runs in memory, where the device can be taken to the state after a chosen number of
  // its writes.
  fixtures::MemoryDisk disk(volume.disk().Read(0, sectors));
  const auto mount = [&] {
    return std::make_shared<hfsplus::HFSPlusDriver>(DriverVolume{disk, 0, sectors, {}, {}});
  };
  {
    auto driver = mount();
    const auto root = driver->GetDirectoryObject(0);
    for (int i = 0; i < kFiles; i += 4) {
      root->CreateFile(name(i) + std::u16string(100, u'n'));
      // File 0 becomes "file 140 moved" and file 4 "file 136 moved"; the numbers that are no
      // multiple of four keep their names.
      root->Rename(name(i), *root, name(kFiles - i) + u" moved");
    }
  }
  int refusals = 0;
  const size_t writes = disk.writes();
  for (size_t write = 0; write <= writes; ++write) {
    SCOPED_TRACE(write);
    disk.GoTo(write);
    disk.TakeBack([&] {
      const auto driver = mount();
      const auto root = driver->GetDirectoryObject(0);
      for (int i = 0; i < kFiles; ++i) {
        const auto is_whole = [&](const std::u16string& any) {
          uint64_t size = 0;
          return CodeOf([&] { size = root->OpenFileByName(any)->GetSize(); }) == 0 && size == 7;
        };
        // A rename that broke off may show the old name or the new one, but one of them has to
        // lead to the whole content.
        EXPECT_TRUE(is_whole(name(i)) || is_whole(name(kFiles - i) + u" moved")) << i;
      }
      int listed = 0;
      CodeOf([&] {
        const auto entry = root->CreateIterator();
        do ++listed;
        while (entry->Next());
      });
      EXPECT_GE(listed, kFiles);
      // File 1 was not renamed, so it is there in every state. Its deletion is either done or
      // refused as read-only, with no other error.
      const uint32_t code = CodeOf([&] { root->DeleteFile(name(1)); });
      EXPECT_TRUE(code == 0 || code == file_errors::kReadOnly.code) << code;
      refusals += code != 0;
    });
  }
  EXPECT_GT(refusals, 0);
}

// Others find the trees by the header's copy when the header is damaged, whenever hosts were
// killed.
TEST(HfsPlusDriver, TheHeadersCopyLeadsToSoundTrees) {
  HfsPlusVolume volume(400 << 10, "--block 512 --node 1024 --clump 4096");
  {
    const auto driver = volume.Mount();
    for (int i = 0; i < 40; ++i) {
      driver->GetDirectoryObject(0)->CreateFile(Wide("old" + std::to_string(i)));
    }
  }
  const uint64_t sectors = volume.disk().LastSector() + 1;
  fixtures::MemoryDisk disk(volume.disk().Read(0, sectors));
  const auto mount = [&] {
    return std::make_shared<hfsplus::HFSPlusDriver>(DriverVolume{disk, 0, sectors, {}, {}});
  };
  const auto count_by_copy = [&] {
    std::vector<uint8_t> copy(512);
    Common::Error status;
    // Puts the copy from the last sector but one in the header's place, so the driver has to find
    // the trees by it.
    disk.Io(status, Fdisk::IoOperation::kRead, sectors - 2, copy.data(), 1);
    disk.Io(status, Fdisk::IoOperation::kWrite, 2, copy.data(), 1);
    int count = 0;
    CodeOf([&] {
      const auto driver = mount();
      const auto entry = driver->GetDirectoryObject(0)->CreateIterator();
      do ++count;
      while (entry->Next());
    });
    return count;
  };
  const auto touch = [&] {
    const auto driver = mount();
    // Eight files are changed, none is made or deleted, so all 40 must be found in whatever state
    // the device is.
    for (int i = 0; i < 40; i += 5) {
      driver->GetDirectoryObject(0)->SetMode(Wide("old" + std::to_string(i)), 0600);
    }
  };
  touch();
  for (size_t first = 0; first <= disk.writes(); ++first) {
    disk.GoTo(first);
    disk.TakeBack([&] {
      // A second life begins where the first was killed. The loop below then kills that one too,
      // after each of its writes, so the two deaths are tried in all pairs.
      touch();
      for (size_t second = first; second <= disk.writes(); ++second) {
        disk.GoTo(second);
        // Counting writes to the device itself, the header at least, so this is undone before the
        // next state.
        disk.TakeBack([&] {
          EXPECT_EQ(count_by_copy(), 40) << "killed after " << first << " and " << second;
        });
      }
    });
  }
}

// The device may die before it hears of the deletion.
TEST(HfsPlusDriver, DeletedFilesAreWholeUntilTheyAreGone) {
  HfsPlusVolume volume(8 << 20);
  const std::string old_text(1 << 20, 'o'), new_text(1 << 20, 'n');
  {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    root->CreateFile(u"old")->Write(old_text.data(), 0, old_text.size());
    driver->Flush();
    // The device may still have the catalog in which "old" exists. Until the deletion is stored,
    // "new" must not be written over its blocks.
    root->DeleteFile(u"old");
    root->CreateFile(u"new")->Write(new_text.data(), 0, new_text.size());
    volume.disk().FailForGood(Fdisk::IoOperation::kWrite);
  }
  volume.disk().Heal();
  EXPECT_TRUE(ReadFile(*volume.Mount()->OpenRootDirectory(), u"old") == old_text);
}

TEST(HfsPlusDriver, DeletedFilesTakeTheirAttributesAlong) {
  HfsPlusVolume volume(8 << 20);
  ASSERT_TRUE(volume.image().Run(
      "mkdir files && echo text >files/file && "
      "python3 '" ZAR_TESTS "/fixtures/hfsplus.py' format $img --attributes --files files"));
  // Shows that the volume passed before, so an error found below comes from the deletion.
  volume.Check();
  volume.Mount()->GetDirectoryObject(0)->DeleteFile(u"file");
  volume.Check();
}

// All bytes of each kind of record.
std::map<backup_record_kind, std::string> Records(FileSystemDriver::BackupObject& backup) {
  std::map<backup_record_kind, std::string> records;
  while (backup.record() != backup_record_kind::none) {
    const backup_record_kind kind = backup.record();
    std::vector<uint8_t> piece(backup.piece_size());
    const uint64_t size = backup.Fetch(piece);
    // Fetch tells how much of the buffer it filled; the rest is not part of the record.
    records[kind].append(piece.begin(), piece.begin() + static_cast<ptrdiff_t>(size));
  }
  return records;
}

TEST(HfsPlusDriver, BackupsHoldAllThatAFileHas) {
  HfsPlusVolume volume(20 << 20, "--attributes");
  auto driver = volume.Mount();
  const auto root = driver->GetDirectoryObject(0);
  const auto folder = Records(*root->CreateBackupObject(nullptr, 0));
  using enum backup_record_kind;
  const auto text = [](auto... parts) { return (std::string() + ... + parts); };
  // The bytes as they lie in memory, so on a little-endian host the lowest comes first.
  const auto number = [](auto value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof(value));
  };
  // Each value stands behind the lengths of its name and itself, and the name.
  const auto value = [&](std::string name, std::string bytes) {
    // For "short" with "value" these are 2 + 8 + 5 + 1 + 5 = 21 bytes; the length of the name
    // leaves out the zero behind it.
    return text(number(static_cast<uint16_t>(name.size())), number(uint64_t{bytes.size()}), name,
                std::string(1, 0), bytes);
  };
  EXPECT_EQ(folder.at(attributes), number(uint32_t{0x10}));
  // The first number equals the size of this fixed part, 4 + 4 + 8 + 4 = 20 bytes, and the last is
  // the type and mode of a folder.
  EXPECT_EQ(folder.at(posix_attributes), text(number(uint32_t{20}), number(uint32_t{128}),
                                              number(uint64_t{0}), number(uint32_t{040755})));
  EXPECT_TRUE(folder.at(named_data) == text(value("com.apple.FinderInfo", std::string(32, 0)),
                                            value("long", std::string(5000, 'x')),
                                            value("short", "value")));

  const std::string content(200'001, 'c');
  const auto file = root->CreateFile(u"file");
  file->Write(content.data(), 0, content.size());
  file->SetTimes({5000, 7000, 0});
  const auto records = Records(*file->CreateBackupObject(0));
  EXPECT_TRUE(records.at(plain_data) == content);
  EXPECT_EQ(records.at(times), text(number(int64_t{5000}), number(int64_t{7000})));
  // With 4 in place of 0 the content is left out.
  EXPECT_FALSE(Records(*file->CreateBackupObject(4)).contains(plain_data));

  root->CreateSymbolicLink(u"link", u"ab");
  const auto entry = root->CreateIteratorAtName(u"link");
  const auto link = Records(*root->CreateBackupObject(entry.get(), 0));
  // The 20 bytes as above, then 2 for the target's length and 6 for "ab" in UTF-16 with a closing
  // zero. The length, 4, does not count that zero.
  EXPECT_EQ(link.at(posix_attributes).size(), 28);
  EXPECT_EQ(link.at(posix_attributes).substr(20),
            text(number(uint16_t{4}), std::string("a\0b\0\0\0", 6)));
  EXPECT_FALSE(link.contains(plain_data));
}

}  // namespace
