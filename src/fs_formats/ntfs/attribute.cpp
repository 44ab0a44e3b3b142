/*
 * Reads, checks and builds attribute records, both those that hold their value and those that hold
 * an encoded list of cluster runs. The readers follow offsets in the record without testing them,
 * so bytes from a disk have to pass IsSoundAttribute first. Both makers get header, name and room
 * for the contents from MakeAttribute and then add their own fields. MakePieces and SplitMftData
 * spread one run list over several records, of which only one that starts at VCN 0 carries the
 * sizes.
 */
#include "fs_formats/ntfs/attribute.h"

#include <cstring>

#include "fs_formats/ntfs/file_reference.h"
#include "kernel/bytes.h"
#include "kernel/rounding.h"

namespace ntfs {

namespace {

// Sets only the fields that both kinds share. With a header of 24 bytes, a name of 3 units and 5
// bytes of contents, the contents begin at 32 (30 rounded up) and the record takes 40 (37 rounded
// up). The padding stays 0.
std::vector<uint8_t> MakeAttribute(AttributeType type, std::u16string_view name, size_t header,
                                   size_t contents) {
  const size_t contents_offset = RoundUp(header + 2 * name.size(), 8);
  std::vector<uint8_t> record(RoundUp(contents_offset + contents, 8));
  attribute::kType.Set(record.data(), static_cast<uint32_t>(type));
  attribute::kLength.Set(record.data(), record.size());
  attribute::kNameLength.Set(record.data(), name.size());
  attribute::kNameOffset.Set(record.data(), header);
  if (!name.empty()) std::memcpy(record.data() + header, name.data(), 2 * name.size());
  return record;
}

// Handing over the first record's bytes lets the piece take on its flags and, from VCN 0, its
// sizes.
std::vector<uint8_t> MakePiece(const Attribute& first, const RunList& runs) {
  return MakeNonResidentAttribute(first.type(), first.name(), runs, first.bytes());
}

}  // namespace

std::u16string Attribute::name() const {
  std::u16string name(attribute::kNameLength.Get(bytes_), u'\0');
  // The units are copied as they lie on disk, which suits a little-endian machine.
  std::memcpy(name.data(), bytes_ + attribute::kNameOffset.Get(bytes_), 2 * name.size());
  return name;
}

// An exact match, in which capital and small letters differ.
bool Attribute::IsNamed(std::u16string_view name) const {
  if (attribute::kNameLength.Get(bytes_) != name.size()) return false;
  const uint8_t* own = bytes_ + attribute::kNameOffset.Get(bytes_);
  return name.empty() || std::memcmp(own, name.data(), 2 * name.size()) == 0;
}

std::optional<RunList> Attribute::ReadRuns(uint64_t cluster_count) const {
  if (resident()) return std::nullopt;
  std::optional<RunList> runs = RunList::Decode(mapping_pairs(), first_vcn(), cluster_count);
  // The runs have to end just where the header says; a list that is too short or too long counts
  // as unreadable. The caller gets the same nullopt as for a resident attribute.
  if (runs && runs->end_vcn() != end_vcn()) return std::nullopt;
  return runs;
}

// `bytes` must reach beyond the length field, which is read before any size is compared.
bool IsSoundAttribute(std::span<const uint8_t> bytes) {
  using namespace attribute;
  const uint8_t* record = bytes.data();
  const uint64_t length = kLength.Get(record);
  if (length < kResidentHeader || length > bytes.size()) return false;

  uint64_t header = kResidentHeader;
  uint64_t contents = 0;
  // What a non-resident attribute needs at least: the byte that ends its list of runs. A resident
  // one puts its value's length here, which may be 0.
  uint64_t contents_size = 1;
  if (kNonResident.Get(record) == 0) {
    contents = kValueOffset.Get(record);
    contents_size = kValueLength.Get(record);
  } else {
    header = kNonResidentHeader;
    if (length < header) return false;
    const uint64_t first = kFirstVcn.Get(record);
    // One without clusters ends in front of its first: at all ones.
    if (first > kLastVcn.Get(record)) return false;
    // Pieces that start further on have no sizes to check.
    if (first == 0) {
      if (kInitializedSize.Get(record) > kAllocatedSize.Get(record)) return false;
      if (kFlags.Get(record) & kHasHoles) {
        header = kHolesHeader;
        if (length < header || kCompressedSize.Get(record) > kAllocatedSize.Get(record)) {
          return false;
        }
      }
    }
    contents = kPairsOffset.Get(record);
  }
  // The order matters: once `contents` is known to be within `length`, the subtraction cannot
  // wrap. With a length of 72 and contents at 64, a size of 8 passes and 9 does not.
  if (contents < header || contents > length || contents_size > length - contents) return false;
  const uint64_t name = kNameOffset.Get(record);
  const uint64_t name_size = 2 * uint64_t{kNameLength.Get(record)};
  // The name has to lie between header and contents; without a name its offset is ignored.
  return name_size == 0 || (name >= header && name + name_size <= contents);
}

// In clusters: 1 for an attribute that is not compressed, 0 for a method or unit that is not
// supported. Clusters of 4096 bytes with exponent 4 make 64 KiB, the largest allowed, and give 16.
uint32_t CompressionUnit(const Attribute& attribute, uint32_t cluster_bytes) {
  constexpr uint64_t kSmallest = 8 << 10;
  constexpr uint64_t kLargest = 64 << 10;
  const uint16_t method = attribute.flags() & attribute::kCompressionMask;
  if (method == 0) return 1;
  const uint8_t exponent = attribute::kCompressionUnit.Get(attribute.bytes());
  if (method != attribute::kLznt1 || exponent == 0 || exponent > 7) return 0;
  const uint64_t bytes = uint64_t{cluster_bytes} << exponent;
  return bytes >= kSmallest && bytes <= kLargest ? 1u << exponent : 0;
}

std::vector<uint8_t> MakeResidentAttribute(AttributeType type, std::u16string_view name,
                                           std::span<const uint8_t> value) {
  std::vector<uint8_t> record = MakeAttribute(type, name, attribute::kResidentHeader, value.size());
  // Must be the same sum as in MakeAttribute, which sized the record by it.
  const size_t offset = RoundUp(attribute::kResidentHeader + 2 * name.size(), 8);
  attribute::kValueLength.Set(record.data(), value.size());
  attribute::kValueOffset.Set(record.data(), offset);
  if (!value.empty()) std::memcpy(record.data() + offset, value.data(), value.size());
  return record;
}

// `first` may be null; flags are then 0 and the sizes stay 0.
std::vector<uint8_t> MakeNonResidentAttribute(AttributeType type, std::u16string_view name,
                                              const RunList& runs, const uint8_t* first) {
  using namespace attribute;
  const uint16_t flags = first ? kFlags.Get(first) : 0;
  const bool has_sizes = runs.first_vcn() == 0;
  // The longer header is needed only where the sizes are stored, so later pieces do without it
  // even when the attribute has holes.
  const size_t header = has_sizes && (flags & kHasHoles) ? kHolesHeader : kNonResidentHeader;
  const std::vector<uint8_t> pairs = runs.Encode();
  std::vector<uint8_t> record = MakeAttribute(type, name, header, pairs.size());
  const size_t offset = RoundUp(header + 2 * name.size(), 8);
  kNonResident.Set(record.data(), 1);
  kFlags.Set(record.data(), flags);
  kFirstVcn.Set(record.data(), runs.first_vcn());
  // An empty list from VCN 0 wraps to all ones here, the form that IsSoundAttribute accepts for an
  // attribute without clusters.
  kLastVcn.Set(record.data(), runs.end_vcn() - 1);
  kPairsOffset.Set(record.data(), offset);
  if (first && has_sizes) {
    kCompressionUnit.Set(record.data(), kCompressionUnit.Get(first));
    // Copies all sizes up to the end of the header. If the flags tell of holes, `first` must have
    // the longer header too.
    std::memcpy(record.data() + kAllocatedSize.offset, first + kAllocatedSize.offset,
                header - kAllocatedSize.offset);
  }
  std::memcpy(record.data() + offset, pairs.data(), pairs.size());
  return record;
}

std::vector<std::vector<uint8_t>> MakePieces(const Attribute& first, const RunList& runs,
                                             size_t largest) {
  // A piece without runs shows what header, name and end of list take; the rest is for runs.
  // `largest` must not be below that, or the subtraction wraps.
  const size_t room = largest - MakePiece(first, {}).size();
  std::vector<std::vector<uint8_t>> pieces;
  RunList piece(runs.first_vcn());
  size_t size = 0;
  uint64_t last_lcn = 0;
  for (const Run& run : runs.runs()) {
    if (size + EncodedSizeOfRun(run, last_lcn) > room) {
      pieces.push_back(MakePiece(first, piece));
      piece = RunList(run.vcn);
      // A run stores its distance from the last run that has clusters, and each record counts from
      // 0 again. After one at 1000, a run at 1010 stores 10, but at the start of a new piece it
      // stores 1010. So its size is worked out anew below.
      size = last_lcn = 0;
    }
    size += EncodedSizeOfRun(run, last_lcn);
    // A hole has no place on the volume, so the next distance still counts from the run before it.
    if (!run.is_hole()) last_lcn = run.lcn;
    piece.Append(run.lcn, run.length);
  }
  // Also leaves one piece when there are no runs at all.
  pieces.push_back(MakePiece(first, piece));
  return pieces;
}

// The first piece covers the clusters of all records up to and including `record`, the second one
// the rest. An empty result means that the runs could not be read.
std::vector<std::vector<uint8_t>> SplitMftData(const Attribute& data, const BootSector& volume,
                                               uint64_t record) {
  std::optional<RunList> runs = data.ReadRuns(volume.ClusterCount());
  if (!runs) return {};
  // Rounded up, so that the cluster in which `record` ends stays in the first piece. With 2
  // sectors per record and 8 per cluster, record 15 ends at sector 32 and gives 4 clusters; record
  // 16 ends at 34 and gives 5.
  const RunList rest =
      runs->SplitAt(DivideUp((record + 1) * volume.record_sectors, volume.cluster_size));
  if (rest.empty()) return {MakePiece(data, *runs)};
  return {MakePiece(data, *runs), MakePiece(data, rest)};
}

}  // namespace ntfs
