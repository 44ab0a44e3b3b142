// Random lives of an image, held against a model of what each of its partitions must hold.
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "fs_processors/errors.h"
#include "tests/image_engine/mounted_images.h"

namespace resizer {
namespace {

using namespace mounted_images;

// Where the image lies: in volumes, of which only the last append can be changed, or in one file
// that can be changed everywhere.
class Place {
 public:
  // Both places get the same image at first, but has_volumes_ decides which one is used from then
  // on.
  explicit Place(bool has_volumes) : has_volumes_(has_volumes) {
    folder_.Restore(MakeArchive(false));
    file_->bytes = MakeImage(false);
  }

  // The single file is opened without preserving, whatever the caller asked for. The change is
  // made to a copy, so the caller's parameters keep their value.
  std::unique_ptr<BackupImageMounter> Open(Parameters parameters) {
    if (has_volumes_) return Mount(folder_, false, parameters);
    parameters.preserve = false;
    std::unique_ptr<BackupImageMounter> image;
    Throw(CreateBackupImageMounter(OpenFile(file_), image));
    image->SetParameters(parameters);
    return image;
  }

  std::vector<Item> Read() {
    return has_volumes_ ? ReadItems(folder_.Files()) : ReadItems(OpenFile(file_), false);
  }

  // What an archive does that goes without its last flush.
  void Keep() { kept_ = file_->bytes; }
  // Touches the single file only. Volumes are not put back: there the image must read as before
  // even though an append was left without a commit.
  void GoBack() { file_->bytes = kept_; }

 private:
  using Content = std::shared_ptr<fixtures::MemoryContent>;

  // Each call makes a new file object on the same shared content, so what a mounter writes is seen
  // by the next reader.
  static std::unique_ptr<fixtures::MemoryFile> OpenFile(const Content& content) {
    return std::make_unique<fixtures::MemoryFile>(std::make_shared<fixtures::DiskState>(), content,
                                                  u"", true, true);
  }

  const bool has_volumes_;
  MemoryDir folder_;
  const Content file_ = std::make_shared<fixtures::MemoryContent>();
  Bytes kept_;
};

class History {
 public:
  // Even seeds use volumes, odd ones the single file. Members are built in the order of their
  // declaration, and items_ reads from place_, so it must stay declared behind it.
  explicit History(uint32_t seed) : random_(seed), place_(seed % 2 == 0), items_(place_.Read()) {}

  void Run() {
    // Ends at the first failure, since later steps would compare with a model that no longer fits.
    for (int i = 0; i < 8 && !testing::Test::HasFailure(); ++i) {
      SCOPED_TRACE(i);
      if (Chance(5)) {
        Delete();
      } else {
        Change();
      }
    }
  }

  int resumed_writes() const { return resumed_writes_; }

 private:
  // An empty disk pointer means that the partition is closed for now. The content stays and holds
  // all writes since the last commit, so it can be opened again and checked.
  struct Device {
    std::unique_ptr<VirtualPartitionImage> disk;
    Bytes content;
  };

  // True in one of `of` cases on average. Each call draws one number, so adding or moving a call
  // changes the whole life that a seed leads to.
  bool Chance(uint32_t of) { return random_() % of == 0; }

  // Walks back from the end. It finds a point at the latest at item 0, which Delete does not offer
  // for removal.
  uint32_t FindNewestPoint() const {
    uint32_t point = static_cast<uint32_t>(items_.size()) - 1;
    while (items_[point].kind != ImageItemKind::kPointInTime) --point;
    return point;
  }

  // Mounts the image and writes to it, in one or two points in time.
  void Change() {
    Parameters parameters;
    parameters.preserve = Chance(2);
    parameters.reset_free_blocks = Chance(2);
    parameters.resume = Chance(2);
    resumes_ = parameters.resume;
    auto image = place_.Open(parameters);
    // The bool counts as 0 or 1: two commits in a third of the cases, otherwise one.
    const int commits = 1 + Chance(3);
    for (int i = 0; i < commits && !testing::Test::HasFailure(); ++i) {
      place_.Keep();
      for (int step = 0; step < 25; ++step) Step(*image);
      if (!resumes_ && !parameters.preserve && Chance(4)) {  // without a commit, all is lost
        // The disks came from the mounter, so they go first, and the file is put back when nobody
        // writes to it any more.
        devices_.clear();
        image.reset();
        place_.GoBack();
        break;
      }
      ASSERT_FALSE(image->Commit());
      Check();
      // Disks that are still open outlive the commit, but must refuse writes from then on.
      for (auto& [item, device] : devices_) {
        if (device.disk) CheckOnlyReads(*device.disk);
      }
      devices_.clear();
    }
    // devices_ is a member and would otherwise outlive the mounter, which is local to this method.
    devices_.clear();
    ASSERT_TRUE(place_.Read() == items_);
  }

  void Step(BackupImageMounter& image) {
    // A resumed point can change only its own items. If the newest point is item 6 of 12, items 6
    // to 11 are drawn from, else all 12.
    const uint32_t first = resumes_ ? FindNewestPoint() : 0;
    const uint32_t item = first + random_() % (items_.size() - first);
    if (items_[item].kind != ImageItemKind::kPartition) return;
    Device& device = devices_[item];
    if (!device.disk) {
      const Common::Error error = image.OpenPartitionDisk(item, device.disk);
      if (error) {  // not one that a mounter made
        EXPECT_EQ(error.Code(), resizer_errors::kInvalidFormat.code);
        EXPECT_TRUE(resumes_);
        // The lookup above has already made an entry. Left in place, it would make Check expect
        // written data for this item.
        devices_.erase(item);
        return;
      }
      // Filled on the first opening since the last commit. A partition that is opened again keeps
      // the writes made before. The damaged FAT partition is expected with its tables repaired as
      // soon as it is opened.
      if (device.content.empty()) {
        device.content = items_[item].sectors;
        if (device.content == Fat().sectors) device.content = Fat().repaired;
      }
    }
    const uint64_t sectors = device.content.size() / kSector;
    const uint64_t count = 1 + random_() % 60;
    // The partition must have more sectors than count, or the modulus would be zero: 300 against
    // at most 60.
    const uint64_t sector = random_() % (sectors - count);
    Bytes data(count * kSector, static_cast<uint8_t>(random_()));
    if (Chance(4)) {
      ASSERT_FALSE(Io(*device.disk, IoOperation::kRead, sector, data));
      ASSERT_TRUE(std::equal(data.begin(), data.end(), &device.content[sector * kSector]));
      return;
    }
    for (size_t i = 0; i < data.size(); i += 7) data[i] = static_cast<uint8_t>(random_());
    ASSERT_FALSE(Io(*device.disk, IoOperation::kWrite, sector, data));
    // The model changes after the write has succeeded, so a failed one leaves it as it was.
    std::ranges::copy(data, &device.content[sector * kSector]);
    resumed_writes_ += resumes_;
    if (Chance(4)) {
      ASSERT_FALSE(Io(*device.disk, IoOperation::kCommit, 0, data));
    }
    if (Chance(6)) device.disk.reset();  // and is opened again later, or not
  }

  // What was committed is in the list: in its place when a point in time goes on, else in copies.
  void Check() {
    const std::vector<Item> read = place_.Read();
    ASSERT_GE(read.size(), items_.size());
    std::map<uint32_t, bool> found;
    for (uint32_t i = 0; i < read.size(); ++i) {
      SCOPED_TRACE(i);
      if (read[i].kind != ImageItemKind::kPartition) continue;
      // Items that were there before stand for themselves, and new ones name the item that they
      // copy. If item 2 was written without resuming, item 2 must still hold its old sectors, and
      // a new item with source 2 the written ones.
      const uint32_t source = i < items_.size() ? i : read[i].source;
      const auto device = devices_.find(source);
      const bool written = device != devices_.end() && (resumes_ || i >= items_.size());
      ASSERT_TRUE(read[i].sectors == (written ? device->second.content : items_[source].sectors));
      found[source] |= written;
    }
    // Every partition that was opened must turn up, even if it was only read.
    for (const auto& [item, device] : devices_) EXPECT_TRUE(found[item]) << item;
    items_ = read;
  }

  static void CheckOnlyReads(VirtualPartitionImage& disk) {
    Bytes data(kSector);
    EXPECT_EQ(Io(disk, IoOperation::kWrite, 0, data).Code(), kInternalError);
    EXPECT_FALSE(Io(disk, IoOperation::kRead, 0, data));
  }

  void Delete() {
    std::vector<uint32_t> points;
    for (uint32_t i = 1; i < items_.size(); ++i) {
      if (items_[i].kind == ImageItemKind::kPointInTime) points.push_back(i);
    }
    if (points.empty()) return;
    const uint32_t point = points[random_() % points.size()];
    const auto image = place_.Open({});
    if (image->DeletePit(point)) return;  // others are built upon it
    ASSERT_FALSE(image->Commit());
    // A point reaches up to the next point or the end of the list. With points at items 0, 6 and
    // 12, removing the one at 6 erases items 6 to 11.
    uint32_t end = point + 1;
    while (end < items_.size() && items_[end].kind != ImageItemKind::kPointInTime) ++end;
    items_.erase(items_.begin() + point, items_.begin() + end);
    const std::vector<Item> read = place_.Read();
    ASSERT_EQ(read.size(), items_.size());
    // Only sectors are compared, because a source is an item number and the numbers behind the
    // removed point shift. The model then takes over the new ones.
    for (size_t i = 0; i < read.size(); ++i) ASSERT_TRUE(read[i].sectors == items_[i].sectors);
    items_ = read;
  }

  std::mt19937 random_;
  Place place_;
  std::vector<Item> items_;  // of the image as it was committed last
  std::map<uint32_t, Device> devices_;
  bool resumes_ = false;
  int resumed_writes_ = 0;
};

TEST(ImageHistoryTest, HoldsWhatWasWritten) {
  int resumed_writes = 0;
  // Seed 2 runs in volumes and seed 3 in a single file. The check at the end makes sure that
  // resumed points were really written to.
  for (const uint32_t seed : {2, 3}) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    History history(seed);
    history.Run();
    resumed_writes += history.resumed_writes();
  }
  EXPECT_GT(resumed_writes, 0);
}

}  // namespace
}  // namespace resizer
