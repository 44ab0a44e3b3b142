// Volumes and devices that fail.
#include <gtest/gtest.h>

#include <random>

#include "tests/fixtures/code_of.h"
#include "tests/fixtures/hfsplus_volume.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint64_t kSize = 3 << 20;

// The number comes first, so 12 gives "12" and 80 letters n. Such a key takes more than 160 bytes,
// and a few dozen files already need several leaves of the catalog.
std::u16string Name(int i) {
  const std::string digits = std::to_string(i);
  return std::u16string(digits.begin(), digits.end()) + std::u16string(80, u'n');
}

// Whatever does not throw.
template <typename Steps>
void Try(Steps steps) {
  fixtures::CodeOf(steps);
}

// Leaves 40 files of 12 × 1000 = 12,000 bytes each, all of them the letter f, which the tests
// below compare with. Name(1) also gets a second name in the folder.
void Fill(hfsplus::HFSPlusDriver& driver) {
  const auto root = driver.GetDirectoryObject(0);
  std::vector<std::shared_ptr<FileSystemDriver::FileObject>> files;
  for (int i = 0; i < 40; ++i) files.push_back(root->CreateFile(Name(i)));
  const Bytes bytes(1000, 'f');
  for (int round = 0; round < 12; ++round) {
    for (const auto& file : files) file->Write(bytes.data(), file->GetSize(), bytes.size());
  }
  root->CreateDirectory(u"folder");
  const auto folder = driver.LookupDirectory(u"/folder");
  folder->CreateHardLink(u"link", *root, Name(1));
  folder->CreateSymbolicLink(u"symbolic", u"target");
}

// Reads and changes everything that can be reached.
void Use(hfsplus::HFSPlusDriver& driver) {
  Bytes buffer(70000);
  for (const auto* path : {u"/", u"/folder"}) {
    std::shared_ptr<FileSystemDriver::DirectoryObject> folder;
    Try([&] { folder = driver.LookupDirectory(path); });
    if (!folder) continue;
    // Names are gathered before anything is changed, because the loop below deletes files from the
    // folder that is being listed.
    std::vector<std::u16string> names;
    Try([&] {
      const auto entry = folder->CreateIterator();
      if (!entry) return;
      do {
        names.emplace_back(entry->GetName());
        // An entry whose details cannot be read does not end the listing. The limit of 200 names
        // does, should damaged links between leaves lead round in a circle.
        Try([&] { entry->GetSize(), entry->GetLinkCount(), entry->GetLinkTarget(); });
      } while (names.size() < 200 && entry->Next());
    });
    for (size_t i = 0; i < names.size(); ++i) {
      const std::u16string& name = names[i];
      Try([&] { folder->OpenFileByName(name)->Read(buffer.data(), 0, buffer.size()); });
      Try([&] {
        const auto entry = folder->CreateIteratorAtName(name);
        const auto backup = folder->CreateBackupObject(entry.get(), 0);
        while (backup->record() != backup_record_kind::none) backup->Fetch(buffer);
      });
      if (i % 3 == 0) Try([&] { folder->DeleteFile(name); });
      if (i % 3 == 1) Try([&] { folder->OpenFileByName(name)->Write("new", 5000, 3); });
    }
    for (int i = 100; i < 110; ++i) Try([&] { folder->CreateFile(Name(i)); });
    Try([&] { folder->Rename(Name(2), *folder, u"renamed"); });
  }
}

TEST(HfsPlusDamage, HarmsNobody) {
  fixtures::HfsPlusVolume volume(kSize, "--block 512 --clump 8192 --attributes");
  Fill(*volume.Mount());
  volume.Check();
  fixtures::RecordingDisk& disk = volume.disk();
  const Bytes sound = disk.Read(0, kSize / 512);
  const Bytes header = disk.Read(2, 1);
  // The volume's own files, without the header's copy of their places.
  std::vector<uint64_t> places;
  // The forks of the extents overflow, catalog and attributes files in the volume header. The
  // extents follow 16 bytes into each, behind its size, clump size and block count.
  for (const size_t fork : {192, 272, 352}) {
    hfsplus::ExtentsDescriptorArray extents;
    ASSERT_TRUE(extents.AppendGroup(&header[fork + 16], kSize / 512));
    for (const auto& extent : extents.extents()) {
      for (uint64_t sector = extent.start; sector < extent.End(); ++sector) {
        const bool is_used = std::ranges::any_of(disk.Read(sector, 1), std::identity());
        if (is_used) places.push_back(sector);
      }
    }
  }
  places.insert(places.end(), 10, 2);

  std::mt19937 random(11);
  for (int round = 0; round < 50; ++round) {
    Bytes damaged = sound;
    for (int i = random() % 4; i >= 0; --i) {
      const uint64_t sector = places[random() % places.size()];
      constexpr uint8_t kExtremes[] = {0, 1, 0x7f, 0x80, 0xff};
      // At most 510 into the sector, so that the byte after it, which may be changed too, is still
      // in the same one.
      const uint64_t offset = sector * 512 + random() % 511;
      // Either a value from the edges of a byte's range or one flipped bit; the shift binds
      // tighter than the exclusive or.
      damaged[offset] =
          random() % 2 ? kExtremes[random() % 5] : damaged[offset] ^ 1 << random() % 8;
      if (random() % 2) damaged[offset + 1] = damaged[offset];
    }
    disk.Write(0, damaged);
    SCOPED_TRACE(round);
    // Nothing is expected of the results; it is enough that mounting and use come to an end, by an
    // error or without one.
    Try([&] { Use(*volume.Mount()); });
  }
}

// A life in which a device fails: files are made, renamed and extended.
class HfsPlusFailure : public testing::Test {
 protected:
  // Copies the filled volume, then lets Live run once undisturbed to learn how many writes it
  // makes. Tests take that count as the bound for the write that fails, and the copy to start
  // anew.
  void Prepare(uint64_t size, const std::string& options) {
    volume.emplace(size, "--clump 8192 " + options);
    Fill(*volume->Mount());
    before = disk().Read(0, size / 512);
    Live();
    writes = disk().writes().size();
  }

  // Each step stands in its own Try, so that the driver is used further after a failure. The list
  // of writes is emptied before mounting, so that its length counts this life alone.
  void Live() {
    disk().ForgetWrites();
    auto driver = volume->Mount();
    const auto root = driver->GetDirectoryObject(0);
    for (int i = 100; i < 160; ++i) Try([&] { root->CreateFile(Name(i)); });
    // Files 0 to 9 become 200 to 209, which is why older files are later sought by two names.
    for (int i = 0; i < 10; ++i) Try([&] { root->Rename(Name(i), *root, Name(i + 200)); });
    Try([&] { driver->Flush(); });
    Try([&] { root->OpenFileByName(Name(20))->Write(expected.data(), 12000, 12000); });
  }

  void ExpectAllOlderFiles() {
    disk().Heal();
    auto driver = volume->Mount();
    const auto root = driver->GetDirectoryObject(0);
    for (int i = 0; i < 40; ++i) {
      std::shared_ptr<FileSystemDriver::FileObject> file;
      Try([&] { file = root->OpenFileByName(Name(i)); });
      // Outside of Try: a file that has neither its old name nor its new one throws here and fails
      // the test.
      if (!file) file = root->OpenFileByName(Name(i + 200));
      Bytes bytes(12000);
      ASSERT_EQ(file->Read(bytes.data(), 0, bytes.size()), bytes.size());
      EXPECT_TRUE(bytes == expected) << i;
    }
  }

  fixtures::RecordingDisk& disk() { return volume->disk(); }

  std::optional<fixtures::HfsPlusVolume> volume;
  Bytes before;
  uint64_t writes = 0;
  const Bytes expected = Bytes(12000, 'f');
};

TEST_F(HfsPlusFailure, OfOneWriteLosesNothingOlder) {
  Prepare(kSize, "--block 512");
  // Goes from 0 to 8 one by one, then to 10, 12, 14, 16, 19 and on, so early writes are tried
  // densely and later ones by sample.
  for (uint64_t failing = 0; failing < writes; failing += 1 + failing / 8) {
    SCOPED_TRACE(failing);
    disk().Write(0, before);
    disk().Fail(Fdisk::IoOperation::kWrite, failing);
    Live();
    ExpectAllOlderFiles();
  }
}

TEST(HfsPlusDamage, AFileThatWasJustCutKeepsItsBeginning) {
  fixtures::HfsPlusVolume volume(kSize, "--block 512 --clump 8192");
  Fill(*volume.Mount());
  const Bytes before = volume.disk().Read(0, kSize / 512);
  for (uint64_t failing = 0; failing < 12; ++failing) {
    SCOPED_TRACE(failing);
    volume.disk().Write(0, before);
    volume.disk().FailForGood(Fdisk::IoOperation::kWrite, failing);
    // The cut from 12,000 to 3000 bytes may succeed, fail or break off; in each case the first
    // 3000 bytes must be readable.
    Try([&] { volume.Mount()->GetDirectoryObject(0)->OpenFileByName(Name(30))->SetSize(3000); });
    volume.disk().Heal();
    const auto driver = volume.Mount();
    Bytes bytes(3000);
    const auto file = driver->GetDirectoryObject(0)->OpenFileByName(Name(30));
    EXPECT_EQ(file->Read(bytes.data(), 0, bytes.size()), bytes.size());
    EXPECT_EQ(bytes, Bytes(3000, 'f'));
  }
}

// Where a file lies is told in many places. Each of them is asked only for what it tells.
TEST(HfsPlusDamage, OfAMapTakesOnlyWhatItLeadsTo) {
  fixtures::HfsPlusVolume volume(kSize, "--block 512 --node 512");
  // More pieces than the catalog can map: a file's record there holds eight extents, and with two
  // files growing by turns the others go to the extents overflow tree.
  constexpr size_t kPieces = 60;
  {
    const auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    const std::shared_ptr<FileSystemDriver::FileObject> files[] = {root->CreateFile(u"a"),
                                                                   root->CreateFile(u"b")};
    for (size_t piece = 0; piece < kPieces; ++piece) {
      for (const auto& file : files) file->Write(Bytes(512, piece).data(), piece * 512, 512);
    }
  }
  const Bytes header = volume.disk().Read(2, 1);
  const uint64_t tree = hfsplus::LoadBe<uint32_t>(&header[192 + 16]);
  int damaged = 0;
  // Nodes, blocks and sectors are all 512 bytes here, so a node's number is added to the tree's
  // first block as it is. Node 0 is the tree's header.
  for (uint64_t node = tree + 1; node < tree + 10; ++node) {
    if (volume.disk().Read(node, 1)[8] != 0xff) continue;  // no leaf
    SCOPED_TRACE(node);
    volume.disk().Spoil(node);
    const auto driver = volume.Mount();
    size_t lost = 0;
    for (const auto* name : {u"a", u"b"}) {
      const auto file = driver->GetDirectoryObject(0)->OpenFileByName(name);
      for (size_t piece = 0; piece < kPieces; ++piece) {
        Bytes bytes(512);
        const uint32_t code =
            fixtures::CodeOf([&] { file->Read(bytes.data(), piece * 512, bytes.size()); });
        lost += code != 0;
        if (code == 0) {
          EXPECT_EQ(bytes, Bytes(512, piece));
        }
      }
      if (lost > 0) {
        // Shortening would free blocks that only the unreadable leaf names, so it has to be
        // refused. The loop ends here, and the count of losses stays that of a single file.
        EXPECT_NE(fixtures::CodeOf([&] { file->SetSize(100); }), 0u);
        break;
      }
    }
    EXPECT_GT(lost, 0u);
    // A group takes 12 bytes of key, 64 of extents and 2 of offset; (512 - 14 - 2) / 78 gives six,
    // each with eight pieces of one block.
    EXPECT_LE(lost, 6 * 8u);  // a leaf has room for six groups
    ++damaged;
    volume.disk().Heal();
  }
  EXPECT_GT(damaged, 1);
}

TEST(HfsPlusDamage, OfWhatOnlyChangesNeedKeepsNobodyFromReading) {
  fixtures::HfsPlusVolume volume(kSize, "--block 512 --clump 8192 --attributes");
  Fill(*volume.Mount());
  const Bytes header = volume.disk().Read(2, 1);
  const auto start = [&](size_t fork) { return hfsplus::LoadBe<uint32_t>(&header[fork + 16]); };
  const uint32_t root = hfsplus::LoadBe<uint32_t>(&volume.disk().Read(start(272), 1)[16]);
  // The root need not lie in the catalog's first extent, so its place in the file, eight sectors
  // to a node, is mapped through the extents.
  hfsplus::ExtentsDescriptorArray catalog;
  ASSERT_TRUE(catalog.AppendGroup(&header[272 + 16], kSize / 512));
  // The header's copy, the beginnings of two trees, and the catalog's root above its leaves.
  for (const uint64_t sector :
       {uint32_t{kSize / 512 - 2}, start(192), start(352), catalog.Map(root * 8)->start}) {
    SCOPED_TRACE(sector);
    volume.disk().Spoil(sector);
    const auto driver = volume.Mount();
    const auto folder = driver->GetDirectoryObject(0);
    for (int i = 0; i < 40; ++i) {
      Bytes bytes(500);
      EXPECT_EQ(folder->OpenFileByName(Name(i))->Read(&bytes[0], 0, bytes.size()), bytes.size());
      EXPECT_EQ(bytes, Bytes(500, 'f'));
    }
    EXPECT_NE(fixtures::CodeOf([&] { folder->CreateFile(u"new"); }), 0u);
    volume.disk().Heal();
  }
}

TEST(HfsPlusDamage, OfTheBitmapGivesNoFileAway) {
  fixtures::HfsPlusVolume volume(kSize, "--block 512 --clump 8192");
  Fill(*volume.Mount());
  const Bytes header = volume.disk().Read(2, 1);
  const auto bitmap = hfsplus::LoadBe<uint32_t>(&header[112 + 16]);
  // One sector of zeros calls the first 512 × 8 = 4096 of the volume's 6144 blocks free, whatever
  // they hold.
  volume.disk().Write(bitmap, Bytes(512));
  {
    const auto driver = volume.Mount();
    const Bytes bytes(500'000, 'n');
    driver->GetDirectoryObject(0)->CreateFile(u"new")->Write(&bytes[0], 0, bytes.size());
  }
  volume.Check();
  const auto driver = volume.Mount();
  for (int i = 0; i < 40; ++i) {
    Bytes bytes(12000);
    driver->GetDirectoryObject(0)->OpenFileByName(Name(i))->Read(&bytes[0], 0, bytes.size());
    EXPECT_TRUE(bytes == Bytes(12000, 'f')) << i;
  }
}

// Whoever makes files where one field above the catalog's leaves is wrong, or the map of its nodes,
// is refused or does it without harm.
TEST(HfsPlusDamage, OfTheCatalogLetsNoChangeHideOlderFiles) {
  // The map of nodes is the third record of the header node, behind 14 bytes of descriptor, 106 of
  // header and 128 of user data.
  constexpr size_t kNode = 1024, kMap = 248;
  fixtures::HfsPlusVolume volume(1 << 20, "--block 512 --node 1024");
  {
    const auto driver = volume.Mount();
    for (int i = 0; i < 80; i += 2) driver->GetDirectoryObject(0)->CreateFile(Name(i));
  }
  const Bytes sound = volume.disk().Read(0, 2048);
  const size_t catalog = hfsplus::LoadBe<uint32_t>(&sound[1024 + 272 + 16]) * 512;

  const auto find_files = [&] {
    const auto driver = volume.Mount();
    std::vector<int> found;
    for (int i = 0; i < 80; i += 2) {
      const auto open = [&] { driver->GetDirectoryObject(0)->OpenFileByName(Name(i)); };
      if (fixtures::CodeOf(open) == 0) found.push_back(i);
    }
    return found;
  };
  const auto damage = [&](const char* what, auto change) {
    SCOPED_TRACE(what);
    Bytes damaged = sound;
    // The change counts its offsets from the catalog's first byte, which holds as long as the
    // catalog lies in one piece.
    change(&damaged[catalog]);
    volume.disk().Write(0, damaged);
    // What the damage alone hides is not held against the driver; only files found now must still
    // be found after the changes. Both lists ascend, as includes requires.
    const std::vector<int> before = find_files();
    {
      const auto driver = volume.Mount();
      for (int i = 1; i < 80; i += 2) {
        Try([&] { driver->GetDirectoryObject(0)->CreateFile(Name(i)); });
      }
    }
    EXPECT_TRUE(std::ranges::includes(find_files(), before));
  };

  int index_nodes = 0;
  // The highest bit stands for the lowest node: node 10 has the bit 0x20 of the map's second byte.
  // The walk ends at the first free node.
  for (size_t i = 1; sound[catalog + kMap + i / 8] & 0x80 >> i % 8; ++i) {
    SCOPED_TRACE(i);
    damage("free", [&](uint8_t* tree) { tree[kMap + i / 8] &= ~(0x80 >> i % 8); });
    const size_t place = i * kNode;
    const hfsplus::BTreeNode node(Bytes(&sound[catalog + place], &sound[catalog + place + kNode]));
    if (node.kind() != hfsplus::BTreeNode::Kind::kIndex) continue;
    ++index_nodes;
    // Byte 11 of a node is the low byte of its record count, so "short" hides the last record.
    // Byte 9 of a record is the low byte of its name's first letter, and its last byte that of the
    // child's number.
    const auto last = node.record(node.record_count() - 1);
    const size_t record = place + (last.data() - node.bytes().data());
    damage("short", [&](uint8_t* tree) { --tree[place + 11]; });
    damage("key", [&](uint8_t* tree) { tree[record + 9] ^= 1; });
    damage("child", [&](uint8_t* tree) { tree[record + last.size() - 1] ^= 1; });
  }
  EXPECT_GT(index_nodes, 3);
  damage("all free", [&](uint8_t* tree) { std::fill_n(&tree[kMap], kNode / 8, uint8_t{0}); });
  volume.Check();
}

// A lock says nothing about the volume's state.
TEST(HfsPlusDamage, ADamagedFileOfALockedVolumeIsNotShortened) {
  fixtures::HfsPlusVolume volume(kSize);
  {
    const auto driver = volume.Mount();
    driver->metadata().Change([&] {
      auto file = driver->catalog().CreateFile(hfsplus::kRootFolderId, u"file");
      uint8_t* const fork = file.data() + hfsplus::catalog_record::kDataFork;
      hfsplus::fork::kLogicalSize.Set(fork, 5000);  // and no blocks
      driver->catalog().Store(file);
    });
  }
  Bytes header = volume.disk().Read(2, 1);
  // Bit 15 is the lock and bit 8 says that the volume was left in order. The size beyond the
  // blocks must be reported all the same, and not be mended by cutting the file.
  hfsplus::volume_header::kAttributes.Set(&header[0], 0x8100);
  volume.disk().Write(2, header);
  EXPECT_EQ(
      fixtures::CodeOf([&] { volume.Mount()->GetDirectoryObject(0)->OpenFileByName(u"file"); }),
      file_errors::kFileCorrupted.code);
}

TEST(HfsPlusDamage, ARenamedFolderKeepsWhatIsInIt) {
  fixtures::HfsPlusVolume volume(1 << 20, "--block 512 --node 512 --clump 4096");
  // Lengths differ, so a renamed record needs other room than before: folder 0 is "a", folder 11
  // has 38 letters l, and number 23 is two letters x.
  const auto name = [](int i) { return std::u16string(1 + i * 7 % 40, u'a' + i); };
  {
    const auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    for (int i = 0; i < 12; ++i) {
      root->CreateDirectory(name(i));
      driver->LookupDirectory(u"/" + name(i))->CreateFile(u"file");
    }
  }
  const Bytes before = volume.disk().Read(0, 2048);
  for (uint64_t failing = 0; failing < 100; ++failing) {
    SCOPED_TRACE(failing);
    volume.disk().Write(0, before);
    volume.disk().FailForGood(Fdisk::IoOperation::kWrite, failing);
    {
      const auto driver = volume.Mount();
      const auto root = driver->GetDirectoryObject(0);
      for (int i = 0; i < 12; ++i) Try([&] { root->Rename(name(i), *root, name(23 - i)); });
    }
    volume.disk().Heal();
    const auto driver = volume.Mount();
    for (int i = 0; i < 12; ++i) {
      // A break in the middle of a rename may leave both names or one of them, but not none.
      int found = 0;
      for (const int now : {i, 23 - i}) {
        Try([&] {
          driver->LookupDirectory(u"/" + name(now))->OpenFileByName(u"file");
          ++found;
        });
      }
      EXPECT_GT(found, 0) << i;
    }
  }
}

TEST_F(HfsPlusFailure, ForGoodLeavesAVolumeWithAJournalSound) {
  Prepare(12 << 20, "--journal");
  // Takes 0, 1, 3, 7, 15 and so on, as each round costs a whole life on a larger volume.
  for (uint64_t failing = 0; failing < writes; failing += 1 + failing) {
    SCOPED_TRACE(failing);
    disk().Write(0, before);
    disk().FailForGood(Fdisk::IoOperation::kWrite, failing);
    Live();
    ExpectAllOlderFiles();
    volume->Mount()->GetDirectoryObject(0)->CreateFile(u"later");
    volume->Check();
  }
}

}  // namespace
