// Damaged files give an error or the data that was stored, and nothing worse. Run it under the
// sanitizers.
#include <gtest/gtest.h>

#include <random>

#include "archive_media/archive_media.h"
#include "archive_media/container/container_writer.h"
#include "tests/fixtures/container_image.h"
#include "tests/fixtures/memory_dir.h"

namespace backupmedia {
namespace {

using fixtures::MemoryDir;

using Bytes = std::vector<uint8_t>;

// So scattered that its block map has pages below the root.
Bytes ScatteredContainer() {
  MemoryDir folder;
  folder.Put(u"arc.ext", fixtures::ContainerImage({}, {}, 3));
  std::unique_ptr<rio_file> writer;
  OpenContainerWriter(folder, u"arc.ext", nullptr, true, writer);
  for (uint64_t i = 0; i < 400; ++i) {
    writer->seek_set((i * 7919 % 600) * 1024);
    WriteExact(*writer, &i, sizeof(i));
  }
  writer->flush();
  EXPECT_FALSE(writer->has_error());
  return folder.Bytes(u"arc.ext");
}

// Empty when the file was refused.
Bytes ReadArchive(Bytes file) {
  MemoryDir folder;
  folder.Put(u"arc.ext", std::move(file));
  ArchiveSummary summary;
  OpenArchiveVolume(folder, u"arc.ext", summary);
  std::unique_ptr<ri_file> archive;
  if (CreateContainerArchive(folder, u"arc.ext", nullptr, true, archive)) return {};
  Bytes data(archive->size());
  ReadExact(*archive, data.data(), data.size());
  return archive->has_error() ? Bytes() : data;
}

TEST(DamagedContainer, IsRefusedOrReadAsFarAsItGoes) {
  const Bytes file = ScatteredContainer();
  const Bytes data = ReadArchive(file);
  ASSERT_FALSE(data.empty());

  std::mt19937 random(4);
  for (int round = 0; round < 300; ++round) {
    Bytes damaged = file;
    const bool in_headers = round % 2 == 0;
    const size_t place = random() % (in_headers ? 3 * fixtures::kContainerBlock : file.size());
    damaged[place] ^= 1 << random() % 8;
    const Bytes found = ReadArchive(std::move(damaged));
    // Blocks of data and of the map have no checksum; what is wrong there can go unnoticed here.
    if (in_headers) {
      ASSERT_TRUE(found.empty() || found == data) << place;
    } else {
      ASSERT_TRUE(found.empty() || found.size() == data.size()) << place;
    }
  }
  for (size_t length = 0; length < file.size(); length += 1 + file.size() / 100) {
    ASSERT_TRUE(ReadArchive(Bytes(file.begin(), file.begin() + length)).empty()) << length;
  }
}

}  // namespace
}  // namespace backupmedia
