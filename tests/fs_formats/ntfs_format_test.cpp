/*
 * Tests the NTFS structures first on hand-made bytes and then on a volume made by mkntfs. Run
 * lists, update sequences, attribute lists and file records are built, read back and damaged in
 * chosen places, while decompression is also fed random damage. The volume test joins the layers:
 * the boot sector leads to the file records, each is unprotected before its attributes are walked,
 * and the root directory's runs lead to an index whose names must be sorted. Random seeds are
 * fixed, so a failing round can be repeated.
 */
#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <algorithm>
#include <random>
#include <set>

#include "fs_formats/ntfs/attribute_list.h"
#include "fs_formats/ntfs/boot_sector.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/file_record.h"
#include "fs_formats/ntfs/file_time.h"
#include "fs_formats/ntfs/index.h"
#include "fs_formats/ntfs/lznt1.h"
#include "fs_formats/ntfs/run_list.h"
#include "fs_formats/ntfs/upcase.h"
#include "fs_formats/ntfs/update_sequence.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/hex.h"
#include "tests/fixtures/recording_disk.h"

namespace ntfs {
namespace {

using Bytes = std::vector<uint8_t>;
using Runs = std::vector<Run>;
using Found = Run;  // Test has a member of that name

// Size of the volume that decoded runs must stay within, 1048576 clusters.
constexpr uint64_t kClusters = 1 << 20;

TEST(NtfsFormat, RunListsAreReadAsWritten) {
  struct Case {
    const char* name;
    Bytes pairs;
    Runs runs;
  };
  // The low half of a header byte counts the length bytes, the high half the offset bytes. Offsets
  // are signed and relative to the last run that is no hole: 0xcc is -0x34, so 0x5634 becomes
  // 0x5600. 128 takes two length bytes because a lone 0x80 would read as negative.
  const Case cases[] = {
      {"none", {0}, {}},
      {"one", {0x21, 0x18, 0x34, 0x56, 0}, {{0, 0x5634, 0x18}}},
      {"a hole", {0x01, 5, 0}, {{0, kHole, 5}}},
      {"back", {0x21, 2, 0x34, 0x56, 0x11, 3, 0xcc, 0}, {{0, 0x5634, 2}, {2, 0x5600, 3}}},
      {"over a hole", {0x11, 1, 9, 1, 7, 0x11, 1, 1, 0}, {{0, 9, 1}, {1, kHole, 7}, {8, 10, 1}}},
      {"128 clusters", {0x12, 0x80, 0, 9, 0}, {{0, 9, 128}}},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.name);
    const std::optional<RunList> list = RunList::Decode(each.pairs, 0, kClusters);
    ASSERT_TRUE(list);
    EXPECT_EQ(list->runs(), each.runs);
    EXPECT_EQ(list->Encode(), each.pairs);
    // Starts at 1 for the zero that ends the list.
    size_t size = 1;
    uint64_t last_lcn = 0;
    for (const Found& run : list->runs()) {
      size += EncodedSizeOfRun(run, last_lcn);
      // A hole has no cluster of its own, so the run behind it is still measured from the one
      // before: 9 + 1 = 10.
      if (!run.is_hole()) last_lcn = run.lcn;
    }
    EXPECT_EQ(size, each.pairs.size());
  }
  // The run behind the volume starts at cluster 0x7fffff, far above the limit of 0x100000.
  const Bytes damaged[] = {
      {0x11, 0x80, 1, 0},              // a negative length
      {0x01, 0x80, 0},                 // the same of a hole
      {0x11, 0, 1, 0},                 // no length
      {0x10, 1, 0},                    // not even a field for it
      {0x31, 1, 0xff, 0xff, 0x7f, 0},  // behind the volume
      {0x11, 1, 1},                    // no end
      {0x1f, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0},
      {},
  };
  for (const Bytes& pairs : damaged) {
    EXPECT_FALSE(RunList::Decode(pairs, 0, kClusters));
  }
  // Wraps the number of the cluster within the file.
  EXPECT_FALSE(RunList::Decode(Bytes{0x01, 5, 0}, ~uint64_t{3}, kClusters));
}

TEST(NtfsFormat, RunListsCanBeCutAndSearched) {
  RunList list;
  list.Append(90, 10);
  list.Append(100, 5);
  list.Append(kHole, 8);
  list.Append(50, 1);
  // 90 to 99 and 100 to 104 are adjacent and become one run. The hole takes part in the numbering
  // but not in the allocated clusters, 15 + 1.
  EXPECT_EQ(list.runs(), (Runs{{0, 90, 15}, {15, kHole, 8}, {23, 50, 1}}));
  EXPECT_EQ(list.AllocatedClusters(), 16u);
  EXPECT_EQ(list.Find(14), (Found{14, 104, 1}));
  // Find gives the rest of a run from the requested cluster on, for a hole as well.
  EXPECT_EQ(list.Find(16), (Found{16, kHole, 7}));
  EXPECT_EQ(list.Find(24), std::nullopt);
  // The cut falls into the hole: 2 of its 8 clusters stay and 6 move to the rest, which keeps its
  // cluster numbers within the file.
  const RunList rest = list.SplitAt(17);
  EXPECT_EQ(list.runs(), (Runs{{0, 90, 15}, {15, kHole, 2}}));
  EXPECT_EQ(rest.runs(), (Runs{{17, kHole, 6}, {23, 50, 1}}));
  // The left side has to be evaluated first, as it is the split that empties the list.
  EXPECT_TRUE(list.SplitAt(0).end_vcn() == 17 && list.empty());
}

TEST(NtfsFormat, UpdateSequencesTellTornRecords) {
  Bytes record(4096);
  update_sequence::kOffset.Set(record.data(), update_sequence::kFirstInFileRecord);
  // One entry for the sequence number and one for each of the eight strides of 512 bytes.
  update_sequence::kCount.Set(record.data(), 9);
  // The number is at its largest, so the next one wraps; it has to become 1 and not 0.
  StoreLe<uint16_t>(&record[42], 0xffff);
  // The array takes 18 bytes from 42 on, so the data starts at 60.
  for (size_t i = 60; i < record.size(); ++i) record[i] = i * 7;
  Bytes written = record;
  AddUpdateSequence(written);
  EXPECT_EQ(LoadLe<uint16_t>(&written[42]), 1);
  // The last two bytes of each stride hold the number while the real ones wait in the array.
  EXPECT_EQ(LoadLe<uint16_t>(&written[1022]), 1);
  Bytes read = written;
  ASSERT_TRUE(RemoveUpdateSequence(read, 42));
  EXPECT_TRUE(std::equal(read.begin() + 60, read.end(), record.begin() + 60));

  // In turn: a wrong stride end, the same in the last byte, a changed number, an array that starts
  // too early, one that starts at 554 behind the first stride, a count one too small, and an array
  // from 496 to 514 that runs over the stride's end.
  const std::pair<size_t, uint8_t> faults[] = {{510, 2}, {4095, 1}, {42, 0},  {4, 41},
                                               {5, 2},   {6, 8},    {4, 0xf0}};
  for (const auto& [offset, value] : faults) {
    Bytes torn = written;
    torn[offset] = value;
    if (offset == 4 && value == 0xf0) torn[5] = 1;  // the array would end in the stride's end
    EXPECT_FALSE(RemoveUpdateSequence(torn, 42)) << offset;
  }
  // 301 entries take 602 bytes, more than the first stride holds.
  Bytes huge(512 * 300);  // more strides than an array has room for
  StoreLe<uint16_t>(&huge[4], 42);
  StoreLe<uint16_t>(&huge[6], 301);
  EXPECT_FALSE(RemoveUpdateSequence(huge, 42));
}

TEST(NtfsFormat, Lznt1) {
  const Bytes tune = fixtures::FromHex(
      "38 b0 88 46 23 20 00 20 47 20 41 00 10 a2 47 01 a0 45 20 44 00 08 45 01 50 79 00 c0 45 20 "
      "05 "
      "24 13 88 05 b4 02 4a 44 ef 03 58 02 8c 09 16 01 48 45 00 be 00 9e 00 04 01 18 90 00");
  const std::string text =
      "F# F# G A A G F# E D D E F# F# E E F# F# G A A G F# E D D E F# E D D E E F# D E F# G F# D E "
      "F# G F# E D E A F# F# G A A G F# E D D E F# E D D";
  // Filled with 0x55 so that the check for zeros behind the text proves they were written.
  Bytes output(4096 * 2, 0x55);
  DecompressLznt1(tune, output);
  EXPECT_EQ(std::string(output.begin(), output.begin() + text.size()), text);
  EXPECT_TRUE(std::all_of(output.begin() + text.size(), output.end(), [](int c) { return !c; }));

  // A stored chunk: the high bit of the header 0x3fff is clear, and its low 12 bits plus one give
  // 4096 bytes.
  Bytes plain{0xff, 0x3f};
  plain.insert(plain.end(), 4096, 'x');
  DecompressLznt1(plain, output);
  EXPECT_EQ(std::ranges::count(output, 'x'), 4096);
  plain[0] = 0xfe;  // no chunk has that size
  DecompressLznt1(plain, output);
  // The x bytes of the call before must be gone too, so a refused chunk still clears the whole
  // output.
  EXPECT_EQ(std::ranges::count(output, 0), 8192);

  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    Bytes damaged = tune;
    for (int i = 0; i < 4; ++i) damaged[random() % damaged.size()] = random();
    // Cut after the damage, so the positions above are drawn from the full length. Input and
    // output may both become empty; the result is not compared, the call merely has to return.
    damaged.resize(random() % damaged.size());
    output.resize(random() % 5000);
    DecompressLznt1(damaged, output);
  }
}

TEST(NtfsFormat, UpcaseTable) {
  const std::vector<char16_t> table = MakeUpcaseTable();
  uint8_t digest[32];
  // The digest covers the table's bytes as they lie in memory, two for each unit.
  EVP_Digest(table.data(), table.size() * 2, digest, nullptr, EVP_sha256(), nullptr);
  EXPECT_EQ(Bytes(digest, digest + 32),
            fixtures::FromHex("19 44 2b dd 76 23 10 1d e9 e2 17 a9 43 b1 03 28 "
                              "34 06 ff 96 d3 32 f6 e7 ca 4e 1f e0 6e 11 1a 53"));
  EXPECT_TRUE(IsSoundUpcaseTable(table));
  std::vector<char16_t> circle = table;
  // With a still mapped to A, the two letters now map to each other and have no final capital.
  circle[u'A'] = u'a';
  EXPECT_FALSE(IsSoundUpcaseTable(circle));
  EXPECT_FALSE(IsSoundUpcaseTable({}));

  EXPECT_TRUE(CompareNames(u"\u00e4B", u"\u00c4b", table) == 0);
  EXPECT_TRUE(CompareNames(u"a_", u"AB", table) > 0);  // as capitals, "_" lies behind the letters
  // Without a table the plain units count, and a (0x61) is greater than A (0x41).
  EXPECT_TRUE(CompareNames(u"a", u"AB", {}) > 0);
  EXPECT_TRUE(CompareNames(u"a", u"ab", table) < 0);
  EXPECT_TRUE(NamesEqualIgnoringCase(u"$I30z", u"$i30Z"));
  // These differ by 0x20 just as the two cases of a letter do, but they are not letters.
  EXPECT_FALSE(NamesEqualIgnoringCase(u"[", u"{"));
}

TEST(NtfsFormat, Times) {
  EXPECT_EQ(ToUnixMilliseconds(FromUnixSeconds(5)), 5000);
  // File times count steps of 100 ns from 1601, so zero lies far before the Unix epoch.
  EXPECT_EQ(ToUnixMilliseconds(0), -11644473600000);
  // 19999 steps are 1.9999 ms, and the fraction is cut off toward zero.
  EXPECT_EQ(ToUnixMilliseconds(kUnixEpoch - 19'999), -1);
}

TEST(NtfsFormat, AttributeLists) {
  const std::vector<AttributeListEntry> entries = {
      {AttributeType::kStandardInformation, u"", 0, MakeReference(30, 2), 0},
      {AttributeType::kData, u"stream", 77, MakeReference(0x123456789abc, 0xffff), 9},
  };
  const Bytes value = MakeAttributeList(entries);
  EXPECT_EQ(ParseAttributeList(value), entries);
  // The last entry now claims more bytes than are left.
  EXPECT_FALSE(ParseAttributeList(std::span(value).first(value.size() - 8)));
  Bytes damaged = value;
  damaged[4] = 0;  // no length
  EXPECT_FALSE(ParseAttributeList(damaged));
  damaged = value;
  // The first type becomes 0x90, above the 0x80 of the data entry that follows.
  damaged[0] = 0x90;  // out of order
  EXPECT_FALSE(ParseAttributeList(damaged));

  EXPECT_EQ(ParseAttributeList(*DropFromAttributeList(value, std::span(entries).first(1))),
            std::vector(1, entries[0]));
  EXPECT_FALSE(DropFromAttributeList(value, std::span(entries).last(1)));
  EXPECT_FALSE(DropFromAttributeList(value, std::vector{entries[0], entries[0]}));
}

TEST(NtfsFormat, AttributesInARecord) {
  Bytes bytes(1024);
  const FileRecord record = FileRecord::Format(bytes, 30, 5);
  RunList runs;
  runs.Append(100, 50);
  const Bytes value(20, 'v');
  ASSERT_TRUE(record.Insert(MakeNonResidentAttribute(AttributeType::kData, u"$Data", runs)));
  ASSERT_TRUE(record.Insert(MakeResidentAttribute(AttributeType::kFileName, u"", value)));
  ASSERT_TRUE(IsSoundFileRecord(bytes));
  Attribute name = *record.Find(AttributeType::kFileName);
  // A header of 24 bytes and 20 bytes of value make 44, rounded up to a multiple of 8.
  EXPECT_EQ(name.length(), 48u);
  EXPECT_TRUE(std::ranges::equal(name.value(), value));
  // The data attribute has a name, so a search without one must not return it.
  EXPECT_EQ(record.Find(AttributeType::kData), std::nullopt);
  EXPECT_EQ(record.Find(AttributeType::kData, u"$data", 0, FileRecord::NameMatch::kExact),
            std::nullopt);
  EXPECT_EQ(record.Find(AttributeType::kData, u"$data")->ReadRuns(kClusters)->runs(), runs.runs());
  // The run covers clusters 100 to 149 and does not fit into a volume of 120.
  EXPECT_FALSE(record.Find(AttributeType::kData, u"$data")->ReadRuns(120));

  EXPECT_FALSE(record.SetValue(name, Bytes(1000)));
  // The growing value pushes the data attribute back, so the record must stay sound and the
  // attribute must still be found with its name.
  EXPECT_TRUE(record.SetValue(name, Bytes(500, 'w')));
  EXPECT_TRUE(IsSoundFileRecord(bytes));
  EXPECT_EQ(record.Find(AttributeType::kData, u"$data")->name(), u"$Data");
  record.Remove(name);
  EXPECT_TRUE(IsSoundFileRecord(bytes));
  EXPECT_EQ(record.Find(AttributeType::kFileName), std::nullopt);
}

TEST(NtfsFormat, AttributeIdsAreFreeOnes) {
  Bytes bytes(1024);
  const FileRecord record = FileRecord::Format(bytes, 30, 5);
  std::set<uint16_t> ids;
  for (int i = 0; i < 6; ++i) {
    // With the counter at its end, the next ids have to be looked for among the free ones instead
    // of repeating those already given.
    if (i == 3) file_record::kNextAttributeId.Set(bytes.data(), 0xffff);
    ASSERT_TRUE(record.Insert(MakeResidentAttribute(AttributeType::kFileName, u"", {})));
  }
  for (const Attribute each : record.attributes()) ids.insert(each.id());
  EXPECT_EQ(ids.size(), 6u);
}

// Every record and index of a real volume is accepted; with damage, nothing is read outside of it.
TEST(NtfsFormat, RecordsOfAVolume) {
  fixtures::DiskImage image(4 << 20);
  ASSERT_TRUE(image.Run("mkntfs -F -Q -q -c 4096 $img")) << image.output();
  const fixtures::RecordingDisk disk(image.path());
  const std::optional<BootSector> boot = ParseBootSector(disk.Read(0, 1));
  ASSERT_TRUE(boot);
  std::mt19937 random(3);
  for (uint64_t number = 0; number < 16; ++number) {
    SCOPED_TRACE(number);
    // A cluster has 8 sectors and a file record 2.
    Bytes bytes = disk.Read(boot->mft_cluster * 8 + number * 2, 2);
    ASSERT_TRUE(UnprotectFileRecord(bytes));
    ASSERT_TRUE(IsSoundFileRecord(bytes));
    for (int round = 0; round < 500; ++round) {
      Bytes damaged = bytes;
      // Round 0 leaves the record as it is; the later ones change up to three of its first 500
      // bytes.
      for (int i = 0; i < 3 && round > 0; ++i) damaged[random() % 500] = random();
      // The accessors are used just on records that pass this check, which is why damage it lets
      // through must not lead them astray.
      if (!IsSoundFileRecord(damaged)) continue;
      for (const Attribute each : FileRecord(damaged).attributes()) {
        each.name();
        if (!each.resident()) {
          const auto runs = each.ReadRuns(boot->ClusterCount());
          // Damage may spoil a run list without making the record unsound, so success is required
          // in round 0 alone.
          EXPECT_TRUE(runs || round > 0);
        } else if (each.type() == AttributeType::kFileName) {
          if (IsSoundFileName(each.value())) NameOf(each.value().data());
        } else if (each.type() == AttributeType::kIndexRoot && each.value().size() > 16) {
          CountChildren(each.value().subspan(16), index_root::kRecordVcns.Get(each.value().data()));
        }
      }
    }
  }
  // Record 5 is the root directory.
  Bytes root = disk.Read(boot->mft_cluster * 8 + 5 * 2, 2);
  ASSERT_TRUE(UnprotectFileRecord(root));
  const FileRecord record(root);
  EXPECT_TRUE(record.is_directory());
  const auto runs = record.Find(AttributeType::kIndexAllocation, u"$I30")->ReadRuns(kClusters);
  Bytes index = disk.Read(runs->runs()[0].lcn * 8, 8);
  ASSERT_TRUE(UnprotectIndexRecord(index, 0));
  const std::span node = std::span(index).subspan(index_record::kNode);
  // No children means that the node is a leaf, so the walk below meets all names of this record.
  ASSERT_EQ(CountChildren(node, RecordVcns(4096, 4096)), 0u);
  std::vector<std::u16string> names;
  // The last entry just ends the node and has no name, so the loop stops before reading its key.
  for (IndexEntry each = FirstEntry(node.data()); !each.is_last(); each = each.next()) {
    ASSERT_TRUE(IsSoundFileName(each.key()));
    names.push_back(NameOf(each.key().data()));
  }
  EXPECT_EQ(names.size(), 12u);
  EXPECT_TRUE(std::ranges::is_sorted(names, [](const auto& a, const auto& b) {
    return CompareNames(a, b, MakeUpcaseTable()) < 0;
  }));
  for (int round = 0; round < 20000; ++round) {
    Bytes damaged = index;
    // Changes bytes 24 to 1223, which spares the start of the record and hits the node's header
    // and entries.
    for (int i = 0; i < 2; ++i) damaged[24 + random() % 1200] = random();
    CountChildren(std::span(damaged).subspan(index_record::kNode), 1);
  }
}

}  // namespace
}  // namespace ntfs
