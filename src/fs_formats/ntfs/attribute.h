// An attribute of a file: its name, its data, its index. It lies in a file record, and with it
// either its value (resident) or the list of the clusters that hold the value.
//
// A long list of clusters is cut into pieces, each an attribute record of its own, which may lie in
// other file records. Only the first piece, that of cluster 0, has sizes.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs_formats/fields.h"
#include "fs_formats/ntfs/boot_sector.h"
#include "fs_formats/ntfs/run_list.h"

namespace ntfs {

enum class AttributeType : uint32_t {
  kStandardInformation = 0x10,
  kAttributeList = 0x20,
  kFileName = 0x30,
  kObjectId = 0x40,
  kSecurityDescriptor = 0x50,
  kVolumeName = 0x60,
  kVolumeInformation = 0x70,
  kData = 0x80,
  kIndexRoot = 0x90,
  kIndexAllocation = 0xa0,
  kBitmap = 0xb0,
  kReparsePoint = 0xc0,
  kEaInformation = 0xd0,
  kEa = 0xe0,
  kLoggedUtilityStream = 0x100,
  kEnd = 0xffffffff,  // behind a record's last attribute
};

namespace attribute {

using fs_formats::Field;

inline constexpr Field<uint32_t> kType{0x00};
inline constexpr Field<uint32_t> kLength{0x04};
inline constexpr Field<uint8_t> kNonResident{0x08};
inline constexpr Field<uint8_t> kNameLength{0x09};  // UTF-16 units
inline constexpr Field<uint16_t> kNameOffset{0x0a};
inline constexpr Field<uint16_t> kFlags{0x0c};
inline constexpr Field<uint16_t> kId{0x0e};  // unique within the file record

// Resident.
inline constexpr Field<uint32_t> kValueLength{0x10};
inline constexpr Field<uint16_t> kValueOffset{0x14};
inline constexpr Field<uint8_t> kIndexed{0x16};
inline constexpr uint32_t kResidentHeader = 0x18;

// Not resident.
inline constexpr Field<uint64_t> kFirstVcn{0x10};
inline constexpr Field<uint64_t> kLastVcn{0x18};  // all ones without clusters
inline constexpr Field<uint16_t> kPairsOffset{0x20};
inline constexpr Field<uint8_t> kCompressionUnit{0x22};  // power of two, in clusters
inline constexpr Field<uint64_t> kAllocatedSize{0x28};
inline constexpr Field<uint64_t> kDataSize{0x30};
inline constexpr Field<uint64_t> kInitializedSize{0x38};
inline constexpr uint32_t kNonResidentHeader = 0x40;
inline constexpr Field<uint64_t> kCompressedSize{0x40};  // with kHasHoles
inline constexpr uint32_t kHolesHeader = 0x48;

// kFlags
inline constexpr uint16_t kCompressionMask = 0x00ff;
inline constexpr uint16_t kLznt1 = 0x0001;
inline constexpr uint16_t kEncrypted = 0x4000;
inline constexpr uint16_t kSparse = 0x8000;
inline constexpr uint16_t kHasHoles = kCompressionMask | kSparse;

}  // namespace attribute

// An attribute record inside a file record's bytes, which must have passed IsSoundAttribute. Valid
// until the file record is changed before it.
class Attribute {
 public:
  explicit Attribute(uint8_t* bytes) : bytes_(bytes) {}

  uint8_t* bytes() const { return bytes_; }
  std::span<const uint8_t> record() const { return {bytes_, length()}; }
  AttributeType type() const { return AttributeType{attribute::kType.Get(bytes_)}; }
  uint32_t length() const { return attribute::kLength.Get(bytes_); }
  bool resident() const { return attribute::kNonResident.Get(bytes_) == 0; }
  uint16_t flags() const { return attribute::kFlags.Get(bytes_); }
  uint16_t id() const { return attribute::kId.Get(bytes_); }
  bool unnamed() const { return attribute::kNameLength.Get(bytes_) == 0; }
  std::u16string name() const;
  bool IsNamed(std::u16string_view name) const;  // exactly so

  // Of a resident one.
  std::span<uint8_t> value() const {
    return {bytes_ + attribute::kValueOffset.Get(bytes_), attribute::kValueLength.Get(bytes_)};
  }

  // Of one that is not, but for the first: 0 when resident.
  uint64_t first_vcn() const { return resident() ? 0 : attribute::kFirstVcn.Get(bytes_); }
  uint64_t end_vcn() const { return attribute::kLastVcn.Get(bytes_) + 1; }
  uint64_t data_size() const { return attribute::kDataSize.Get(bytes_); }
  std::span<const uint8_t> mapping_pairs() const {
    return record().subspan(attribute::kPairsOffset.Get(bytes_));
  }
  // Nothing when the list is damaged or does not cover exactly the piece's clusters.
  std::optional<RunList> ReadRuns(uint64_t cluster_count) const;

 private:
  uint8_t* bytes_;
};

// Whether `bytes`, of at least 24, begin with an attribute whose parts all lie within it.
bool IsSoundAttribute(std::span<const uint8_t> bytes);

// Clusters that are compressed together, of the piece of an attribute at cluster 0; 1 when it is
// not compressed, 0 for a compression that is not known here.
uint32_t CompressionUnit(const Attribute& attribute, uint32_t cluster_bytes);

// The records of new attributes. Their lengths are multiples of 8; the id is 0.
std::vector<uint8_t> MakeResidentAttribute(AttributeType type, std::u16string_view name,
                                           std::span<const uint8_t> value);

// `first`, when there is one, gives the piece its sizes, flags and compression unit: the record of
// an attribute's first piece, whose runs do not matter. A piece that does not begin at cluster 0
// keeps only the flags.
std::vector<uint8_t> MakeNonResidentAttribute(AttributeType type, std::u16string_view name,
                                              const RunList& runs, const uint8_t* first = nullptr);

// Pieces of the attribute that begins with `first`: all of `runs`, in records of at most `largest`
// bytes.
std::vector<std::vector<uint8_t>> MakePieces(const Attribute& first, const RunList& runs,
                                             size_t largest);

// The first piece of the MFT's data, cut behind the record that is to hold the rest: it must be
// found without it. One piece when there are no others, none when the runs are damaged.
std::vector<std::vector<uint8_t>> SplitMftData(const Attribute& data, const BootSector& volume,
                                               uint64_t record);

}  // namespace ntfs
