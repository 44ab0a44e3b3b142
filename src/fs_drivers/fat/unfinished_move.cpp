#include "fs_drivers/fat/unfinished_move.h"

#include <algorithm>

#include "fs_drivers/fat/fat_directory.h"

namespace entry = fat::entry;

namespace {

constexpr uint32_t kMark = 0x45564f4d;  // "MOVE"

using fs_formats::Field;
constexpr Field<uint32_t> kFromDirectory{1};
constexpr Field<uint16_t> kFromIndex{5};
constexpr Field<uint32_t> kToDirectory{14};
constexpr Field<uint16_t> kToIndex{18};
constexpr Field<uint32_t> kMarkField{28};

bool IsNote(const uint8_t* data) {
  return data[0] == entry::kDeleted && entry::kAttributes.Get(data) == fat::kLongName &&
         kMarkField.Get(data) == kMark;
}

class FinishedMoves final : public resizer::BlockRemapDisk {
 public:
  FinishedMoves(const DriverVolume& volume, std::vector<uint64_t> deleted)
      : BlockRemapDisk(volume.device, volume.first_sector, 1, {}),
        start_(volume.first_sector),
        deleted_(std::move(deleted)) {}

  void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override {
    BlockRemapDisk::Io(status, operation, position, buffer, count);
    if (!status) MarkDeleted(position - start_, count, static_cast<uint8_t*>(buffer));
  }

 private:
  void MarkDeleted(uint64_t first, uint64_t count, uint8_t* sectors) const {
    const uint64_t start = first * GetSectorSize();
    for (const uint64_t position : deleted_) {
      if (position >= start && position - start < count * GetSectorSize()) {
        sectors[position - start] = entry::kDeleted;
      }
    }
  }

  void FinishReplay() override {
    std::vector<uint8_t> sector(GetSectorSize());
    for (const uint64_t position : deleted_) {
      ReadSectors(position / sector.size(), 1, sector.data());
      MarkDeleted(position / sector.size(), 1, sector.data());
      WriteSectors(position / sector.size(), 1, sector.data());
    }
  }

  const uint64_t start_;
  const std::vector<uint64_t> deleted_;  // entries: where they lie on the volume, in bytes
};

}  // namespace

void NoteMove(DirectoryEntries& root, const MovePlace& from, const MovePlace& to) {
  // The last free entry: it stays so for long.
  std::optional<uint32_t> place;
  bool is_behind_end = false;
  for (uint32_t i = 0; i < root.count(); ++i) {
    is_behind_end |= root[i][0] == entry::kEndOfDirectory;
    const bool is_taken = to.directory == 0 && i >= to.entry.first && i <= to.entry.index;
    if ((is_behind_end || root[i][0] == entry::kDeleted) && !is_taken) place = i;
  }
  if (!place) return;
  root.BeginChange(*place);
  uint8_t* note = root[*place];
  std::fill_n(note, fat::kEntrySize, uint8_t{0});
  note[0] = entry::kDeleted;
  entry::kAttributes.Set(note, fat::kLongName);
  kFromDirectory.Set(note, from.directory);
  kFromIndex.Set(note, static_cast<uint16_t>(from.entry.index));
  kToDirectory.Set(note, to.directory);
  kToIndex.Set(note, static_cast<uint16_t>(to.entry.index));
  kMarkField.Set(note, kMark);
}

std::unique_ptr<resizer::BlockRemapDisk> FinishMoves(FATDriver& driver,
                                                     const DriverVolume& volume) {
  std::vector<uint64_t> deleted;
  const auto finish = [&](const uint8_t* note) {
    FATDriver::FATDirectory source(driver, kFromDirectory.Get(note));
    FATDriver::FATDirectory target(driver, kToDirectory.Get(note));
    DirectoryEntries& entries = source.entries();
    const uint32_t from = kFromIndex.Get(note), to = kToIndex.Get(note);
    if (entries.NextVisible(from) != from || target.entries().NextVisible(to) != to) return;
    if (entries.PositionOnVolume(from) == target.entries().PositionOnVolume(to)) return;
    const uint32_t chain = entries.GetFirstCluster(from);
    if (!driver.table().IsCluster(chain) || target.entries().GetFirstCluster(to) != chain) return;
    const uint32_t first = entries.PlaceOf(from).first;
    for (uint32_t i = from + 1; i-- > first;) {  // the short one first, as always
      deleted.push_back(entries.PositionOnVolume(i));
      entries[i][0] = entry::kDeleted;  // in the cache, which is read from now on
    }
  };

  try {
    DirectoryEntries root(driver, 0);
    for (uint32_t i = 0; i < root.count(); ++i) {
      if (!IsNote(root[i])) continue;
      try {
        finish(root[i]);
      } catch (const Common::Error&) {
        // The note is older than the directories.
      }
    }
  } catch (const Common::Error&) {
    // Who opens the root directory hears of it.
  }
  if (deleted.empty()) return nullptr;
  return std::make_unique<FinishedMoves>(volume, std::move(deleted));
}
