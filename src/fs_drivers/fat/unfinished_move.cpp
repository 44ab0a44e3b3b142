#include "fs_drivers/fat/unfinished_move.h"

#include <algorithm>
#include <array>
#include <vector>

#include "fs_drivers/failure.h"
#include "fs_drivers/fat/fat_directory.h"

namespace entry = fat::entry;

namespace {

constexpr uint32_t kMark = 0x45564f4d;  // "MOVE"

// That a mount looks after. A killed host leaves one, and each takes two directories to read.
constexpr int kMostNotes = 16;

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

// Whether two entries are names of one file. Without a chain, they are when they differ in nothing
// else.
bool AreOneFile(const FATDriver& driver, const uint8_t* a, const uint8_t* b) {
  const FileSystemKind kind = driver.layout().kind;
  const uint32_t chain = fat::GetFirstCluster(kind, a);
  if (chain != fat::GetFirstCluster(kind, b)) return false;
  constexpr size_t kTimes = entry::kCreationHundredths.offset;
  return chain != 0 || (entry::kAttributes.Get(a) == entry::kAttributes.Get(b) &&
                        std::equal(a + kTimes, a + fat::kEntrySize, b + kTimes));
}

// A byte that is to change: where it lies on the volume, and what it becomes.
struct Patch {
  uint64_t position;
  uint8_t value;
};

class FinishedVolume final : public resizer::BlockRemapDisk {
 public:
  FinishedVolume(const DriverVolume& volume, std::vector<Patch> patches)
      : BlockRemapDisk(volume.device, volume.first_sector, 1, {}),
        start_(volume.first_sector),
        patches_(std::move(patches)) {}

  void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override {
    BlockRemapDisk::Io(status, operation, position, buffer, count);
    if (status) return;
    const uint64_t first = (position - start_) * GetSectorSize(), size = count * GetSectorSize();
    for (const Patch& patch : patches_) {
      if (patch.position >= first && patch.position - first < size) {
        static_cast<uint8_t*>(buffer)[patch.position - first] = patch.value;
      }
    }
  }

 private:
  // In their order: the note goes last.
  void FinishReplay() override {
    std::vector<uint8_t> bytes(GetSectorSize());
    for (auto patch = patches_.begin(); patch != patches_.end();) {
      const uint64_t sector = patch->position / bytes.size();
      ReadSectors(sector, 1, bytes.data());
      for (; patch != patches_.end() && patch->position / bytes.size() == sector; ++patch) {
        bytes[patch->position % bytes.size()] = patch->value;
      }
      WriteSectors(sector, 1, bytes.data());
    }
  }

  const uint64_t start_;
  const std::vector<Patch> patches_;
};

// Finds out what unfinished moves leave to do. It is done in the cache at once, which is read from
// then on.
class Finisher {
 public:
  explicit Finisher(FATDriver& driver) : driver_(driver) {}

  void FinishMove(const uint8_t* note) {
    FATDriver::FATDirectory source(driver_, kFromDirectory.Get(note));
    FATDriver::FATDirectory target(driver_, kToDirectory.Get(note));
    const uint32_t from = kFromIndex.Get(note), to = kToIndex.Get(note);
    RequireRead(source.entries(), from);
    RequireRead(target.entries(), to);
    if (HaveOneFile(source.entries(), from, target.entries(), to)) {
      const uint32_t first = source.entries().PlaceOf(from).first;
      for (uint32_t i = from + 1; i-- > first;) {  // the short one first, as always
        Set(source.entries(), i, 0, entry::kDeleted);
      }
    }
    LeadBack(source, from);
    LeadBack(target, to);
  }
  void RemoveNote(DirectoryEntries& root, uint32_t note) { Set(root, note, kMarkField.offset, 0); }

  std::vector<Patch> TakePatches() { return std::move(patches_); }

 private:
  static void RequireRead(const DirectoryEntries& entries, uint32_t index) {
    if (const Common::Error damage = entries.DamageWithin(index, index + 1)) throw damage;
  }

  // A write that ended early may have left a part of an entry behind the directory's end.
  static bool IsSeen(DirectoryEntries& entries, uint32_t index) {
    for (uint32_t i = 0; i < std::min(index, entries.count()); ++i) {
      if (entries[i][0] == entry::kEndOfDirectory) return false;
    }
    return entries.NextVisible(index) == index;
  }

  bool HaveOneFile(DirectoryEntries& source, uint32_t from, DirectoryEntries& target, uint32_t to) {
    return IsSeen(source, from) && IsSeen(target, to) &&
           source.PositionOnVolume(from) != target.PositionOnVolume(to) &&
           AreOneFile(driver_, source[from], target[to]);
  }

  // A moved folder may still, or already, say that it lies in the other one.
  void LeadBack(FATDriver::FATDirectory& parent, uint32_t index) {
    DirectoryEntries& entries = parent.entries();
    if (!IsSeen(entries, index)) return;
    if ((entry::kAttributes.Get(entries[index]) & fat::kDirectory) == 0) return;
    const uint32_t id = entries.GetFirstCluster(index);
    if (id == 0) return;
    FATDriver::FATDirectory folder(driver_, id);
    std::array<uint8_t, fat::kEntrySize> wanted;
    std::copy_n(folder.entries()[1], wanted.size(), wanted.begin());
    driver_.SetFirstCluster(wanted.data(), static_cast<uint32_t>(parent.Id()));
    for (size_t i = 0; i < wanted.size(); ++i) Set(folder.entries(), 1, i, wanted[i]);
  }

  void Set(DirectoryEntries& entries, uint32_t index, size_t offset, uint8_t value) {
    if (entries[index][offset] == value) return;
    patches_.push_back({entries.PositionOnVolume(index) + offset, value});
    entries[index][offset] = value;
  }

  FATDriver& driver_;
  std::vector<Patch> patches_;
};

}  // namespace

uint32_t NoteMove(DirectoryEntries& root, const MovePlace& from, const MovePlace& to) {
  root.Refresh();
  // The last free entry, so that the directory's end stays where it is.
  std::optional<uint32_t> place;
  do {
    bool is_behind_end = false;
    place.reset();
    for (uint32_t i = 0; i < root.count(); ++i) {
      is_behind_end |= root[i][0] == entry::kEndOfDirectory;
      const bool is_taken = to.directory == 0 && i >= to.entry.first && i <= to.entry.index;
      if ((is_behind_end || root[i][0] == entry::kDeleted) && !is_taken) place = i;
    }
  } while (place && root.DamageWithin(*place, *place + 1) && root.ReadMissing());
  if (!place) {
    if (!root.CanGrow()) Fail(Here(), file_errors::kDiskFull);
    root.AddPage();
    place = root.count() - 1;
  }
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
  return *place;
}

void RemoveNote(DirectoryEntries& root, uint32_t note) {
  root.BeginChange(note);
  kMarkField.Set(root[note], 0);
}

bool MayHaveNote(DirectoryEntries& root) {
  if (!root.IsWholeUpTo(root.count())) return true;
  for (uint32_t i = 0; i < root.count(); ++i) {
    if (IsNote(root[i])) return true;
  }
  return false;
}

FinishedMoves FinishMoves(FATDriver& driver, const DriverVolume& volume) {
  Finisher finisher(driver);
  FinishedMoves result;
  try {
    DirectoryEntries root(driver, 0);
    result.all_read = root.IsWholeUpTo(root.count());
    int notes = 0;
    for (uint32_t i = 0; i < root.count() && notes < kMostNotes; ++i) {
      if (!IsNote(root[i])) continue;
      ++notes;
      try {
        finisher.FinishMove(root[i]);
      } catch (const Common::Error& error) {
        if (error.Is(file_errors::kReadFailed)) {
          result.all_read = false;
          continue;
        }
        // Otherwise the note is older than the directories.
      }
      // It has served, unless the file is one that this volume does not show. Left there, it could
      // one day be taken for a move of others.
      if (volume.filter.bit_count == 0) finisher.RemoveNote(root, i);
    }
  } catch (const Common::Error&) {
    result.all_read = false;  // who opens the root directory hears of it
  }
  std::vector<Patch> patches = finisher.TakePatches();
  if (!patches.empty()) {
    result.volume = std::make_unique<FinishedVolume>(volume, std::move(patches));
  }
  return result;
}
