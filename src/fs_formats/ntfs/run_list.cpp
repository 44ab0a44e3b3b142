#include "fs_formats/ntfs/run_list.h"

#include <algorithm>

namespace ntfs {

namespace {

// `size` is 1 to 8.
int64_t LoadSigned(const uint8_t* bytes, size_t size) {
  uint64_t value = 0;
  for (size_t i = 0; i < size; ++i) value |= uint64_t{bytes[i]} << (8 * i);
  const unsigned unused = 64 - 8 * size;
  return static_cast<int64_t>(value << unused) >> unused;
}

// Seven bytes are never used: eight take their place.
size_t SignedSize(int64_t value) {
  for (size_t size = 1; size <= 6; ++size) {
    const int64_t rest = value >> (8 * size - 1);
    if (rest == 0 || rest == -1) return size;
  }
  return 8;
}

void AppendSigned(std::vector<uint8_t>& bytes, int64_t value, size_t size) {
  for (size_t i = 0; i < size; ++i) bytes.push_back(static_cast<uint64_t>(value) >> (8 * i));
}

}  // namespace

bool RunDecoder::Next(Run& run) {
  if (!ok_ || position_ >= pairs_.size()) return Fail();
  const uint8_t header = pairs_[position_];
  if (header == 0) return false;
  const size_t length_size = header & 15;
  const size_t offset_size = header >> 4;
  const size_t size = 1 + length_size + offset_size;
  // An end mark must follow.
  if (length_size == 0 || length_size > 8 || offset_size > 8 || size >= pairs_.size() - position_) {
    return Fail();
  }
  const uint8_t* fields = pairs_.data() + position_ + 1;
  const int64_t length = LoadSigned(fields, length_size);
  if (length <= 0 || vcn_ + length < vcn_) return Fail();
  run = {vcn_, kHole, static_cast<uint64_t>(length)};
  if (offset_size > 0) {
    lcn_ += static_cast<uint64_t>(LoadSigned(fields + length_size, offset_size));
    if (lcn_ != kHole) {
      if (lcn_ >= cluster_count_ || run.length > cluster_count_ - lcn_) return Fail();
      run.lcn = lcn_;
    }
  }
  vcn_ += run.length;
  position_ += size;
  return true;
}

std::optional<RunList> RunList::Decode(std::span<const uint8_t> pairs, uint64_t first_vcn,
                                       uint64_t cluster_count) {
  RunList list(first_vcn);
  RunDecoder decoder(pairs, first_vcn, cluster_count);
  for (Run run; decoder.Next(run);) list.Append(run.lcn, run.length);
  if (!decoder.ok()) return std::nullopt;
  return list;
}

void RunList::Append(uint64_t lcn, uint64_t length) {
  if (length == 0) return;
  if (!runs_.empty()) {
    Run& last = runs_.back();
    const bool goes_on =
        last.is_hole() ? lcn == kHole : lcn != kHole && lcn == last.lcn + last.length;
    if (goes_on) {
      last.length += length;
      return;
    }
  }
  runs_.push_back({end_vcn(), lcn, length});
}

uint64_t RunList::AllocatedClusters() const {
  uint64_t clusters = 0;
  for (const Run& run : runs_) clusters += run.is_hole() ? 0 : run.length;
  return clusters;
}

std::optional<Run> RunList::Find(uint64_t vcn) const {
  if (vcn < first_vcn_ || vcn >= end_vcn()) return std::nullopt;
  const auto next = std::ranges::upper_bound(runs_, vcn, {}, &Run::vcn);
  const Run& run = *std::prev(next);
  const uint64_t skipped = vcn - run.vcn;
  return Run{vcn, run.is_hole() ? kHole : run.lcn + skipped, run.length - skipped};
}

RunList RunList::From(uint64_t vcn) const {
  RunList rest(vcn);
  for (auto run = std::ranges::upper_bound(runs_, vcn, {}, &Run::end); run != runs_.end(); ++run) {
    const uint64_t skipped = vcn > run->vcn ? vcn - run->vcn : 0;
    rest.Append(run->is_hole() ? kHole : run->lcn + skipped, run->length - skipped);
  }
  return rest;
}

RunList RunList::SplitAt(uint64_t vcn) {
  RunList rest = From(vcn);
  while (!runs_.empty() && runs_.back().vcn >= vcn) runs_.pop_back();
  if (end_vcn() > vcn) runs_.back().length = vcn - runs_.back().vcn;
  return rest;
}

std::vector<uint8_t> RunList::Encode() const {
  std::vector<uint8_t> pairs;
  uint64_t last_lcn = 0;
  for (const Run& run : runs_) {
    const int64_t offset = static_cast<int64_t>(run.lcn - last_lcn);
    const size_t length_size = SignedSize(run.length);
    const size_t offset_size = run.is_hole() ? 0 : SignedSize(offset);
    pairs.push_back(offset_size << 4 | length_size);
    AppendSigned(pairs, run.length, length_size);
    AppendSigned(pairs, offset, offset_size);
    if (!run.is_hole()) last_lcn = run.lcn;
  }
  pairs.push_back(0);
  return pairs;
}

size_t EncodedSizeOfRun(const Run& run, uint64_t last_lcn) {
  const size_t offset_size =
      run.is_hole() ? 0 : SignedSize(static_cast<int64_t>(run.lcn - last_lcn));
  return 1 + SignedSize(run.length) + offset_size;
}

}  // namespace ntfs
