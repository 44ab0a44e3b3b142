/*
 * Reads and writes the bytes of one attribute, wherever they lie. Each operation looks the
 * attribute up in its file's records and then copies from the record itself or goes through the
 * run lists to the volume's clusters. Reads part into plain, encrypted and compressed ones, and
 * whatever lies behind the initialized size comes back as zeros. Writes first make the value
 * longer, then fill clusters, and raise the initialized size last. The run lists are kept between
 * calls and dropped when the driver has undone a change.
 */
#include "fs_drivers/ntfs/stream.h"

#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/encryption.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/lznt1.h"
#include "kernel/rounding.h"

namespace ntfs {

namespace {

// In bytes, 64 MiB. Reading a compressed value takes buffers of up to a unit, so this also bounds
// the memory that a number from the volume can ask for.
constexpr uint64_t kLargestUnit = 64 << 20;

// Never more than the data size, even if the volume says so: callers take differences between the
// two.
uint64_t InitializedSize(Attribute first) {
  return std::min(attribute::kInitializedSize.Get(first.bytes()), first.data_size());
}

}  // namespace

// Only notes which attribute is meant. Nothing is looked up before the first operation, and a
// missing attribute shows only then.
Stream::Stream(NTFSDriver& driver, BaseFileRecord& file, AttributeType type, std::u16string name)
    : driver_(driver), file_(file), type_(type), name_(std::move(name)) {}

// Stands here because the header only declares FileCipher, and the unique_ptr needs the whole type
// to delete it.
Stream::~Stream() = default;

// Looked up anew for each operation, as changes may replace the attribute or move it to another
// place.
Attribute Stream::First() {
  const auto place = file_.Find(type_, name_);
  RequireSound(place.has_value(), Here());
  return place->attribute;
}

// Resizing and moving change runs_ in memory before the records are stored. When a change is
// undone, the lists may tell of clusters that the value no longer has, so a different count in the
// driver makes them be read again.
void Stream::ForgetIfUndone() {
  if (undone_ == driver_.undone()) return;
  undone_ = driver_.undone();
  Forget();
}

const RunList& Stream::Runs() {
  ForgetIfUndone();
  if (!runs_known_) LoadRuns();
  return runs_;
}

// The MFT's own list may lie in records that are read through its first runs: those count as known
// while the others are on their way.
void Stream::LoadRuns() {
  runs_ = RunList();
  // Set before the loop, so that a read of the MFT within it finds the runs gathered so far
  // instead of starting over without end.
  runs_known_ = true;
  try {
    for (const uint64_t vcn : file_.PiecesOf(type_, name_)) {
      // The pieces must follow each other without a gap: after one that ends before cluster 100,
      // the next has to begin with 100. Append() counts on, so a gap would shift all later
      // clusters.
      RequireSound(vcn == runs_.end_vcn(), Here());
      const RunList piece = ReadPiece(vcn);
      for (const Run& run : piece.runs()) runs_.Append(run.lcn, run.length);
    }
  } catch (...) {
    // Half a list must not pass for the whole one in the next call.
    runs_known_ = false;
    throw;
  }
}

RunList Stream::ReadPiece(uint64_t first_vcn) {
  const auto place = file_.Find(type_, name_, first_vcn);
  RequireSound(place.has_value(), Here());
  auto piece = place->attribute.ReadRuns(driver_.geometry().ClusterCount());
  RequireSound(piece.has_value(), Here());
  return std::move(*piece);
}

const RunList& Stream::RunsAt(uint64_t vcn) {
  ForgetIfUndone();
  // The MFT takes the whole list, since looking for one of its pieces may itself need a read of
  // the MFT.
  if (runs_known_ || file_.number() == system_record::kMft) return Runs();
  // The piece before the first one that begins behind `vcn` is the only one that can hold it. With
  // pieces from 0, 100 and 250, cluster 120 leads to 250 and back to 100. Not all pieces need be
  // in the map, hence the look at its end.
  const auto next = pieces_.upper_bound(vcn);
  if (next != pieces_.begin() && std::prev(next)->second.end_vcn() > vcn) {
    return std::prev(next)->second;
  }
  const std::vector<uint64_t> all = file_.PiecesOf(type_, name_);
  const uint64_t first = *std::prev(std::ranges::upper_bound(all, vcn));
  return pieces_.insert_or_assign(first, ReadPiece(first)).first->second;
}

// The run begins with the cluster asked for, not where the stored run does: callers count its
// length from there. It is a copy, so it outlasts a Forget().
Run Stream::RunAt(uint64_t vcn) {
  const auto run = RunsAt(vcn).Find(vcn);
  RequireSound(run.has_value(), Here());
  return *run;
}

// --- Questions ----------------------------------------------------------------------------------

uint64_t Stream::GetSize() {
  const Attribute first = First();
  return first.resident() ? first.value().size() : first.data_size();
}

uint64_t Stream::GetAllocatedSize() {
  const Attribute first = First();
  // For a resident value, all room from its beginning to the end of the attribute, including what
  // only fills it up.
  return first.resident() ? first.length() - attribute::kValueOffset.Get(first.bytes())
                          : attribute::kAllocatedSize.Get(first.bytes());
}

uint64_t Stream::GetFirstSector() {
  if (First().resident()) return 0;
  const auto& runs = RunsAt(0).runs();
  const auto run = std::ranges::find_if(runs, [](const Run& each) { return !each.is_hole(); });
  // The geometry's cluster_size counts sectors, while ClusterSize() counts bytes. With 8 sectors
  // to a cluster, cluster 100 begins at sector 800.
  return run == runs.end() ? 0 : run->lcn * driver_.geometry().cluster_size;
}

uint64_t Stream::CompressionUnit() {
  const Attribute first = First();
  if (first.resident() || !(first.flags() & attribute::kHasHoles)) return 0;
  const uint8_t exponent = attribute::kCompressionUnit.Get(first.bytes());
  if (exponent == 0) return 0;
  // 1 << 26 is already the largest unit, so a greater exponent is refused before the shift, which
  // is undefined from 64 on. Clusters of 4096 bytes and an exponent of 4 give units of 65536.
  if (exponent > 26 || uint64_t{driver_.ClusterSize()} << exponent > kLargestUnit) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  return uint64_t{driver_.ClusterSize()} << exponent;
}

FileSystemDriver::FileObject::Extent Stream::GetExtent(uint64_t offset) {
  using Extent = FileSystemDriver::FileObject::Extent;
  const Attribute first = First();
  const bool has_place =
      !first.resident() && !(first.flags() & (attribute::kCompressionMask | attribute::kEncrypted));
  const uint64_t sector = driver_.SectorSize();
  const uint64_t size = GetSize();
  const uint64_t initialized = has_place ? InitializedSize(first) : 0;
  // If the initialized size ends within a sector, the rest of that sector has to read as zeros,
  // whatever the device holds there. No extent can say that.
  if (!has_place || (initialized < size && initialized % sector != 0)) {
    Fail(Here(), file_errors::kNotSupported);
  }
  if (offset >= size || offset % sector != 0) {
    Fail(Here(), file_errors::kEndOfFile);
  }
  // Clusters may be there, but nothing valid was written to them: to the reader it is a hole up to
  // the end.
  if (offset >= initialized) return {Extent::kHole, DivideUp(size - offset, sector)};

  const Run run = RunAt(offset / driver_.ClusterSize());
  const uint64_t cluster_sectors = driver_.geometry().cluster_size;
  // The sector within its cluster. With sectors of 512 bytes and 8 to a cluster, offset 5120 is
  // sector 10, which is sector 2 of cluster 1. If a run of 3 clusters begins there at 100, the
  // answer is sector 802 and at most 22 sectors.
  const uint64_t skipped = offset / sector % cluster_sectors;
  return {run.is_hole() ? Extent::kHole : run.lcn * cluster_sectors + skipped,
          std::min(run.length * cluster_sectors - skipped, DivideUp(initialized - offset, sector))};
}

std::vector<AllocatedRange> Stream::GetAllocatedRanges(uint64_t offset, uint64_t length) {
  const uint64_t size = GetSize();
  if (offset >= size || length == 0) return {};
  // The length is cut before the offset is added, so that a huge length cannot overflow.
  const uint64_t end = std::min(length, size - offset) + offset;
  const uint64_t unit = CompressionUnit();
  if (unit == 0) return {{offset, end - offset}};

  std::vector<AllocatedRange> ranges;
  // A unit that has clusters has data up to its end.
  const uint64_t cluster = driver_.ClusterSize();
  // Begins with the unit around `offset`, because the clusters of a unit may all lie before the
  // offset and still hold data for it.
  for (uint64_t vcn = offset / unit * unit / cluster; vcn < DivideUp(end, cluster);) {
    const Run run = RunAt(vcn);
    vcn = run.end();
    if (run.is_hole()) continue;
    const uint64_t from = std::max(run.vcn * cluster / unit * unit, offset);
    const uint64_t to = std::min(RoundUp(run.end() * cluster, unit), end);
    if (from >= to) continue;
    // Two runs in one unit both round to the whole unit, and neighbouring units touch. Either way
    // the last range gets longer instead of a second one being added.
    if (!ranges.empty() && from <= ranges.back().offset + ranges.back().length) {
      ranges.back().length = to - ranges.back().offset;
    } else {
      ranges.push_back({from, to - from});
    }
  }
  return ranges;
}

// --- Reading ------------------------------------------------------------------------------------

uint64_t Stream::Read(void* buffer, uint64_t offset, uint64_t size, Path path) {
  if (size == 0) return 0;
  auto* to = static_cast<uint8_t*>(buffer);
  const Attribute first = First();
  if (first.resident()) {
    const std::span<const uint8_t> value = first.value();
    if (offset >= value.size()) return 0;
    size = std::min<uint64_t>(size, value.size() - offset);
    std::memcpy(to, value.data() + offset, size);
    return size;
  }
  if (offset >= first.data_size()) return 0;
  size = std::min(size, first.data_size() - offset);
  ReadStored(to, offset, size, path);
  return size;
}

void Stream::ReadStored(uint8_t* buffer, uint64_t offset, uint64_t size, Path path) {
  const Attribute first = First();
  const uint64_t initialized = InitializedSize(first);
  // What was really written. With 6000 bytes initialized, a read of 4000 from 5000 takes 1000 from
  // the clusters and gets 3000 zeros; the clusters may still hold what was there before.
  const uint64_t stored = offset < initialized ? std::min(size, initialized - offset) : 0;
  const bool compressed = first.flags() & attribute::kCompressionMask;
  if (first.flags() & attribute::kEncrypted) {
    // A hole would be deciphered like data.
    if (first.flags() & attribute::kHasHoles) {
      Fail(Here(), file_errors::kNotSupported);
    }
    ReadEncrypted(buffer, offset, stored);
  } else if (compressed && CompressionUnit() > 0) {
    ReadCompressed(buffer, offset, stored);
  } else {
    ReadClusters(buffer, offset, stored, path);
  }
  std::memset(buffer + stored, 0, size - stored);
}

uint64_t Stream::ReadRaw(void* buffer, uint64_t offset, uint64_t size) {
  const Attribute first = First();
  if (first.resident()) Fail(Here(), file_errors::kNotSupported);
  const uint64_t sector = driver_.SectorSize();
  // The last sector is enciphered as a whole, so a value of 1000 bytes is given out as 1024 with
  // sectors of 512.
  const uint64_t end = RoundUp(first.data_size(), sector);
  const uint64_t initialized = RoundUp(InitializedSize(first), sector);
  if (offset >= end) return 0;
  size = std::min(size, end - offset);
  const uint64_t stored = offset < initialized ? std::min(size, initialized - offset) : 0;
  auto* to = static_cast<uint8_t*>(buffer);
  ReadClusters(to, offset, stored, Path::kDirect);
  std::memset(to + stored, 0, size - stored);
  return size;
}

std::vector<uint8_t> Stream::ReadAll(uint64_t largest) {
  const uint64_t size = GetSize();
  // Checked before the memory is taken, as the size comes from the volume.
  RequireSound(size <= largest, Here());
  std::vector<uint8_t> value(size);
  if (Read(value.data(), 0, size) != size) Fail(Here(), file_errors::kReadFailed);
  return value;
}

void Stream::ReadClusters(uint8_t* buffer, uint64_t offset, uint64_t size, Path path) {
  const uint64_t cluster = driver_.ClusterSize();
  while (size > 0) {
    const Run run = RunAt(offset / cluster);
    const uint64_t within = offset % cluster;
    uint64_t count = std::min(size, run.length * cluster - within);
    if (run.is_hole()) {
      std::memset(buffer, 0, count);
    } else if (path == Path::kDirect) {
      driver_.ReadBytes(run.lcn * cluster + within, {buffer, count});
    } else {
      // The cached way goes cluster by cluster, the direct one takes all that is left of the run
      // at once.
      count = std::min(count, cluster - within);
      driver_.ReadCluster(run.lcn, within, {buffer, count});
    }
    buffer += count;
    offset += count;
    size -= count;
  }
}

void Stream::ReadEncrypted(uint8_t* buffer, uint64_t offset, uint64_t size) {
  if (!cipher_) cipher_ = std::make_unique<FileCipher>(driver_.certificates(), file_);
  constexpr uint64_t kPiece = 64 << 10;
  const uint64_t sector = driver_.SectorSize();
  std::vector<uint8_t> piece;
  while (size > 0) {
    const uint64_t first = offset / sector * sector;
    // The piece begins at a sector's start and stays within 64 KiB. From offset 700, with sectors
    // of 512, it begins at 512 and yields at most 65348 bytes; the next one then begins on a
    // sector.
    const uint64_t count = std::min(size, kPiece - (offset - first));
    piece.resize(RoundUp(offset - first + count, sector));
    ReadClusters(piece.data(), first, piece.size(), Path::kDirect);
    cipher_->Decrypt(piece, first, sector);
    std::memcpy(buffer, piece.data() + (offset - first), count);
    buffer += count;
    offset += count;
    size -= count;
  }
}

void Stream::ReadCompressed(uint8_t* buffer, uint64_t offset, uint64_t size) {
  const uint64_t unit_size = CompressionUnit();
  const uint64_t unit_clusters = unit_size / driver_.ClusterSize();
  std::vector<uint8_t> unit;
  while (size > 0) {
    const uint64_t first_vcn = offset / unit_size * unit_clusters;
    const uint64_t within = offset % unit_size;
    const uint64_t count = std::min(size, unit_size - within);
    // The number of clusters tells the form of the unit: none means zeros, all of them mean plain
    // data, fewer mean packed data. With 5 of 16 clusters of 4096 bytes, 20480 bytes unpack to
    // 65536.
    const uint64_t allocated = AllocatedInUnit(first_vcn, unit_clusters);
    if (allocated == 0) {
      std::memset(buffer, 0, count);
    } else if (allocated == unit_clusters) {
      ReadClusters(buffer, offset, count, Path::kDirect);
    } else {
      std::vector<uint8_t> packed(allocated * driver_.ClusterSize());
      ReadClusters(packed.data(), first_vcn * driver_.ClusterSize(), packed.size(), Path::kDirect);
      // A whole unit is unpacked straight into the caller's buffer. Of any other the wanted part
      // is copied, since unpacking starts at the unit's beginning.
      if (count == unit_size) {
        DecompressLznt1(packed, {buffer, count});
      } else {
        unit.resize(unit_size);
        DecompressLznt1(packed, unit);
        std::memcpy(buffer, unit.data() + within, count);
      }
    }
    buffer += count;
    offset += count;
    size -= count;
  }
}

uint64_t Stream::AllocatedInUnit(uint64_t first_vcn, uint64_t clusters) {
  uint64_t allocated = 0;
  while (allocated < clusters) {
    const Run run = RunAt(first_vcn + allocated);
    // Clusters behind the first hole do not count: a unit's data fills it from the front. Runs of
    // 3 and 2 before a hole give 5.
    if (run.is_hole()) break;
    allocated += std::min(run.length, clusters - allocated);
  }
  return allocated;
}

// --- Writing ------------------------------------------------------------------------------------

void Stream::RequireWritable() {
  const Attribute first = First();
  if (first.resident()) return;
  if (first.flags() & attribute::kHasHoles) {
    Fail(Here(), file_errors::kWriteFailed);
  }
  if (first.flags() & attribute::kEncrypted) {
    Fail(Here(), file_errors::kNotSupported);
  }
}

uint64_t Stream::Write(const void* bytes, uint64_t offset, uint64_t size, Path path) {
  if (size == 0) return 0;
  RequireWritable();
  // ~offset is the most that can be added to `offset` without overflow.
  if (size > ~offset) return 0;
  const uint64_t old_size = GetSize();
  if (offset + size > old_size) {
    uint64_t end = 0;
    try {
      // May answer less than asked. If a value of 4096 bytes is to get 8192 more and only one
      // cluster of 4096 is free, the end is 8192 and 4096 bytes are written.
      end = driver_.Change([&] { return Resize(offset + size, WhenFull::kTakeWhatIsThere); });
    } catch (const Common::Error& error) {
      if (!error.Is(file_errors::kDiskFull)) throw;
      // The part that lies within the present size can still be written.
      end = GetSize();
    }
    if (end <= offset) return 0;
    size = std::min(size, end - offset);
  }
  try {
    WriteWithin(static_cast<const uint8_t*>(bytes), offset, size, path);
  } catch (const Common::Error&) {
    // What it grew by was never written.
    Attempts().Try([&] { SetSize(std::min(old_size, GetSize())); });
    throw;
  }
  return size;
}

void Stream::WriteWithin(const uint8_t* from, uint64_t offset, uint64_t size, Path path) {
  driver_.PrepareToWrite();
  // Comes before the attribute is looked up, because moving records replaces pieces of the run
  // list.
  if (IsMftData() && !KeepRecordsWhole(offset, size)) Fail(Here(), file_errors::kDiskFull);
  const BaseFileRecord::Place place = *file_.Find(type_, name_);
  if (place.attribute.resident()) {
    driver_.Change([&] {
      std::memcpy(place.attribute.value().data() + offset, from, size);
      file_.Store(place.record);
    });
    return;
  }
  const uint64_t initialized = InitializedSize(place.attribute);
  // Raising the initialized size past a gap would show old contents of the clusters, so the gap
  // gets zeros first. With 4096 initialized and a write at 10000, these are 5904 bytes.
  if (initialized < offset) {
    WriteClusters(nullptr, initialized, offset - initialized, initialized, path);
  }
  WriteClusters(from, offset, size, initialized, path);
  RaiseInitializedSize(offset + size);
}

// Without `bytes`, zeros. Clusters that begin at or behind `initialized` hold nothing to be kept.
void Stream::WriteClusters(const uint8_t* bytes, uint64_t offset, uint64_t size,
                           uint64_t initialized, Path path) {
  const uint64_t cluster = driver_.ClusterSize();
  static constexpr uint64_t kZeros = 256 << 10;
  const std::vector<uint8_t> zeros(bytes ? 0 : std::min(size, kZeros));
  while (size > 0) {
    // The whole list, which already has clusters that a running change added or moved to.
    const auto run = Runs().Find(offset / cluster);
    if (!run || run->is_hole()) Fail(Here(), file_errors::kFileCorrupted);
    const uint64_t within = offset % cluster;
    uint64_t count = std::min(size, run->length * cluster - within);
    if (!bytes) count = std::min<uint64_t>(count, zeros.size());
    const uint8_t* from = bytes ? bytes : zeros.data();
    if (path == Path::kDirect) {
      driver_.WriteBytes(
          run->lcn * cluster + within, {from, count},
          offset + count < initialized ? CachedVolume::Fill::kRead : CachedVolume::Fill::kNone);
    } else {
      count = std::min(count, cluster - within);
      // A write from within a cluster must keep what lies before it, such as zeros just put into a
      // gap. Only one that starts a cluster at or behind `initialized` may drop the rest.
      const bool keep_rest = within > 0 || offset < initialized;
      driver_.WriteCluster(run->lcn, within, {from, count}, keep_rest, IsAllocationMap());
    }
    if (bytes) bytes += count;
    offset += count;
    size -= count;
  }
}

// That of an index is none: it has its place in the order of the index's changes.
bool Stream::IsAllocationMap() const {
  return file_.number() == system_record::kMft      ? type_ == AttributeType::kBitmap
         : file_.number() == system_record::kBitmap ? type_ == AttributeType::kData
                                                    : false;
}

void Stream::RaiseInitializedSize(uint64_t size) {
  const BaseFileRecord::Place place = *file_.Find(type_, name_);
  if (attribute::kInitializedSize.Get(place.attribute.bytes()) >= size) return;
  driver_.Change([&] {
    // The data written so far goes to the device before the size that makes it visible. Otherwise
    // a killed host could leave a size that covers clusters never filled.
    driver_.KeepOrder();
    attribute::kInitializedSize.Set(place.attribute.bytes(), size);
    file_.Store(place.record);
  });
}

void Stream::WriteAll(const void* bytes, uint64_t offset, uint64_t size) {
  if (Write(bytes, offset, size) != size) Fail(Here(), file_errors::kDiskFull);
}

void Stream::SetValue(std::span<const uint8_t> value) {
  driver_.Change([&] {
    file_.Together([&] {
      // Write() never shortens a value, so the size is set first. An empty value ends there, as
      // writing nothing does nothing.
      SetSize(value.size());
      WriteAll(value.data(), 0, value.size());
    });
  });
}

}  // namespace ntfs
