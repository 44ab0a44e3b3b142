// Which clusters a non-resident attribute consists of.
//
// On disk that is a list of "mapping pairs": for each run a byte with the sizes of two signed
// numbers, the run's length and the distance of its first cluster from that of the run before.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace ntfs {

// The cluster of a run that has none: it reads as zeros.
inline constexpr uint64_t kHole = ~uint64_t{0};

struct Run {
  uint64_t vcn = 0;  // first cluster within the attribute
  uint64_t lcn = 0;  // first cluster of the volume, or kHole
  uint64_t length = 0;

  bool is_hole() const { return lcn == kHole; }
  uint64_t end() const { return vcn + length; }

  friend bool operator==(const Run&, const Run&) = default;
};

// Reads mapping pairs one run after the other:
//
//   RunDecoder decoder(pairs, first_vcn, cluster_count);
//   Run run;
//   while (decoder.Next(run)) ...
//   if (!decoder.ok()) ...
class RunDecoder {
 public:
  // `pairs` reaches to the end of the attribute. No run reaches behind `cluster_count`.
  RunDecoder(std::span<const uint8_t> pairs, uint64_t first_vcn, uint64_t cluster_count)
      : pairs_(pairs), vcn_(first_vcn), cluster_count_(cluster_count) {}

  bool Next(Run& run);  // false at the end and at a fault
  bool ok() const { return ok_; }
  uint64_t vcn() const { return vcn_; }          // behind the last run
  size_t consumed() const { return position_; }  // bytes, without the end mark

 private:
  bool Fail() {
    ok_ = false;
    return false;
  }

  std::span<const uint8_t> pairs_;
  size_t position_ = 0;
  uint64_t vcn_;
  uint64_t lcn_ = 0;
  const uint64_t cluster_count_;
  bool ok_ = true;
};

// Runs without a gap, in the order of the attribute. Neighbours that go on in one another are one.
class RunList {
 public:
  RunList() = default;
  explicit RunList(uint64_t first_vcn) : first_vcn_(first_vcn) {}

  // Nothing when the pairs are damaged.
  static std::optional<RunList> Decode(std::span<const uint8_t> pairs, uint64_t first_vcn,
                                       uint64_t cluster_count);

  // `length` clusters behind the last run; none changes nothing.
  void Append(uint64_t lcn, uint64_t length);

  const std::vector<Run>& runs() const { return runs_; }
  bool empty() const { return runs_.empty(); }
  uint64_t first_vcn() const { return first_vcn_; }
  uint64_t end_vcn() const { return runs_.empty() ? first_vcn_ : runs_.back().end(); }
  uint64_t AllocatedClusters() const;  // without holes

  // The part of its run from `vcn` on; nothing outside the list.
  std::optional<Run> Find(uint64_t vcn) const;

  RunList From(uint64_t vcn) const;
  // Keeps what lies before `vcn` and answers the rest.
  RunList SplitAt(uint64_t vcn);

  // The mapping pairs with their end mark.
  std::vector<uint8_t> Encode() const;

 private:
  uint64_t first_vcn_ = 0;
  std::vector<Run> runs_;
};

// Bytes that the mapping pair of a run takes. `last_lcn` is that of the last run before it that was
// no hole; 0 for the first.
size_t EncodedSizeOfRun(const Run& run, uint64_t last_lcn);

}  // namespace ntfs
