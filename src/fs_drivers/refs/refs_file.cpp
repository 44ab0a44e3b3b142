/*
 * Answers reads and layout questions for one open file from the table of its runs. The constructor
 * takes both sizes from the description before that table. Read, GetExtent and GetPhysicalLocation
 * turn an offset into a page and ask FindRun, which keeps the run it used last together with the
 * cursor's position behind it. Bytes from valid_size_ up to size_ have no data to read and count
 * as zeros. Requests to change the file fail as read-only.
 */
#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/refs/refs_directory.h"
#include "kernel/bytes.h"

namespace {

[[noreturn]] void RefuseChange(ErrorSiteId site) { Fail(site, file_errors::kReadOnly); }

}  // namespace

ReFSDriver::ReFSFile::ReFSFile(ReFSDriver& driver, TableId table, const PageBytes& stream)
    : driver_(driver), runs_(driver, table, stream) {
  const std::optional<ByteSpan> description = TableNode::FindDescription(stream.bytes);
  RequireSound(description && description->size() >= 44, Here());
  size_ = LoadLe<uint64_t>(&(*description)[20]);
  // Capped at size_, so that data never reaches past the end of the file.
  valid_size_ = std::min(size_, LoadLe<uint64_t>(&(*description)[28]));
}

const ReFSDriver::ReFSFile::Run& ReFSDriver::ReFSFile::FindRun(uint64_t page) {
  constexpr uint32_t kPlain = 0x08000000, kWithChecksums = 0x08020001;
  if (run_.Contains(page)) return run_;
  // Reading on in sequence takes the next record instead of searching from the root; the cursor
  // still stands behind the cached run.
  const bool follows = run_.count > 0 && page == run_.first + run_.count;
  run_ = {};  // the cursor leaves it, even if nothing can be read
  const auto record = follows ? runs_.Next() : runs_.Seek(RegionComparison(page));
  RequireSound(record && record->key.size() == 16 && record->value.size() >= 32, Here());
  const ByteSpan value = record->value;
  Run run;
  run.first = LoadLe<uint64_t>(&value[0]);
  run.count = LoadLe<uint64_t>(&value[8]);
  run.place = LoadLe<uint64_t>(&value[16]);
  const auto kind = LoadLe<uint32_t>(&value[24]), checksum_bytes = LoadLe<uint32_t>(&value[28]);
  // Next() does not look at the page, so a gap between runs shows up here. Comparing with
  // ~run.first keeps first + count from overflowing.
  RequireSound(std::ranges::equal(record->key, value.first(16)) && run.Contains(page) &&
                   run.count <= ~run.first && driver_.ArePages(run.place, run.count) &&
                   checksum_bytes <= value.size() - 32,
               Here());
  if (kind == kWithChecksums) {
    // The limit on the count also keeps the product by 8 from overflowing.
    RequireSound(run.count < 2048 && checksum_bytes == run.count * 8, Here());
  } else {
    RequireSound(kind == kPlain && checksum_bytes == 0, Here());
  }
  run.checksums = value.subspan(32, checksum_bytes);
  // The checksums point into this page, so the run must hold it for as long as it is cached.
  run.memory = record->page;
  return run_ = std::move(run);
}

uint64_t ReFSDriver::ReFSFile::Read(void* buffer, uint64_t offset, uint64_t size) {
  if (offset >= size_) return 0;
  size = std::min(size, size_ - offset);
  auto* to = static_cast<uint8_t*>(buffer);
  const uint64_t end = offset + size, valid_end = std::min(end, valid_size_);
  while (offset < valid_end) {
    const uint64_t page = offset / kReFSPageSize, start = offset % kReFSPageSize;
    const Run& run = FindRun(page);
    const uint64_t place = run.place + (page - run.first);
    // Without checksums one read can go to the end of the run; with them each page is fetched and
    // compared by itself. Offset 20000 is page 1 from byte 3616, so a checked step copies at most
    // 12768 bytes.
    const uint64_t pages = run.checksums.empty() ? run.first + run.count - page : 1;
    const uint64_t count = std::min(valid_end - offset, pages * kReFSPageSize - start);
    if (run.checksums.empty()) {
      driver_.ReadBytes(place * kReFSPageSize + start, {to, count});
    } else {
      const auto checksum = LoadLe<uint64_t>(&run.checksums[(page - run.first) * 8]);
      std::memcpy(to, &driver_.GetPage(place, checksum).bytes()[start], count);
    }
    to += count;
    offset += count;
  }
  // If the read began behind the valid data, the loop did not run and this fills all of it.
  std::memset(to, 0, end - offset);
  return size;
}

FileSystemDriver::FileObject::Extent ReFSDriver::ReFSFile::GetExtent(uint64_t offset) {
  const uint64_t sector_size = driver_.SectorSize();
  if (valid_size_ < size_ && valid_size_ % sector_size != 0) {
    Fail(Here(), file_errors::kNotSupported);  // data and zeros in one sector
  }
  if (offset >= size_ || offset % sector_size != 0) {
    Fail(Here(), file_errors::kEndOfFile);
  }
  // An extent ends where data turns into zeros, so it is wholly one or the other.
  const uint64_t end = offset < valid_size_ ? valid_size_ : size_;
  // Rounds up: 1000 bytes left are 2 sectors of 512.
  const uint64_t left = (end - offset - 1) / sector_size + 1;
  if (offset >= valid_size_) return {Extent::kHole, left};
  const Run& run = FindRun(offset / kReFSPageSize);
  const uint64_t in_run = offset / sector_size - run.first * driver_.PageSectors();
  return {run.place * driver_.PageSectors() + in_run,
          std::min(left, run.count * driver_.PageSectors() - in_run)};
}

uint64_t ReFSDriver::ReFSFile::GetPhysicalLocation() {
  // Without valid data there need not be a run for page 0.
  if (valid_size_ == 0) Fail(Here(), file_errors::kNotSupported);
  return FindRun(0).place * driver_.PageSectors();
}

uint64_t ReFSDriver::ReFSFile::Write(const void*, uint64_t, uint64_t) { RefuseChange(Here()); }
void ReFSDriver::ReFSFile::SetSize(uint64_t) { RefuseChange(Here()); }
void ReFSDriver::ReFSFile::SetTimes(const FileTimes&) { RefuseChange(Here()); }
