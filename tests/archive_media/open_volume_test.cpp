#include <gtest/gtest.h>

#include "archive_media/archive_media.h"
#include "archive_media/volume_header.h"
#include "tests/fixtures/memory_dir.h"

namespace {

using backupmedia::VolumeHeader;
using fixtures::MemoryDir;

using Bytes = std::vector<uint8_t>;

Bytes Volume(uint32_t number, uint16_t flags, bool last) {
  VolumeHeader header = backupmedia::MakeVolumeHeader(77, number, 0);
  header.flags = flags;
  SealVolumeHeader(header);
  const auto start = VolumeHeaderBytes(header);
  Bytes bytes(start.begin(), start.end());
  bytes.resize(100);
  if (last) {
    const std::vector<backupmedia::VolumeEntry> table(number);
    const Bytes end = EndOfVolumeBytes(header, table);
    bytes.insert(bytes.end(), end.begin(), end.end());
  }
  return bytes;
}

TEST(OpenArchiveVolume, TellsWhatAFileIs) {
  using enum ArchiveSummary::Status;
  MemoryDir folder;
  folder.Put(u"b\\arc.ext", Volume(1, 0, false), 1234);
  folder.Put(u"b\\arc2.ext", Volume(2, 0, true));
  folder.Put(u"whole.ext", Volume(1, VolumeHeader::kContainerFlag, false));

  ArchiveSummary summary;
  ASSERT_FALSE(OpenArchiveVolume(folder, u"b\\arc.ext", summary));
  EXPECT_EQ(summary.kind, 3u);
  EXPECT_EQ(summary.volume_number, 1u);
  EXPECT_EQ(summary.archive_id, 77u);
  EXPECT_EQ(summary.status, kInnerVolume);
  EXPECT_EQ(summary.modified_time, 1234);

  ASSERT_FALSE(OpenArchiveVolume(folder, u"b\\arc2.ext", summary));
  EXPECT_EQ(summary.volume_number, 2u);
  EXPECT_EQ(summary.status, kLastVolume);

  ASSERT_FALSE(OpenArchiveVolume(folder, u"whole.ext", summary));
  EXPECT_EQ(summary.status, kContainer);
}

TEST(OpenArchiveVolume, FailsForWhatIsNoFinishedVolume) {
  MemoryDir folder;
  folder.Put(u"short", {1, 2, 3});
  folder.Put(u"foreign", Bytes(100, 7));
  folder.Put(u"busy", Volume(1, 0, true));
  const std::unique_ptr<rio_file> writer(folder.open_rw(u"busy", true));
  writer->lock_exclusive(0, 1000, false);

  ArchiveSummary summary;
  EXPECT_EQ(OpenArchiveVolume(folder, u"missing", summary).Code(), file_errors::kNotFound.code);
  EXPECT_EQ(OpenArchiveVolume(folder, u"short", summary).Code(), file_errors::kEndOfFile.code);
  EXPECT_EQ(OpenArchiveVolume(folder, u"foreign", summary).Code(),
            file_errors::kFileCorrupted.code);
  EXPECT_EQ(OpenArchiveVolume(folder, u"busy", summary).Code(), file_errors::kLockFailed.code);
  EXPECT_EQ(summary.kind, 0u);
}

}  // namespace
