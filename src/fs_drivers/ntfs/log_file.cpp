#include "fs_drivers/ntfs/log_file.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>
#include <vector>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/stream.h"
#include "fs_formats/fields.h"
#include "fs_formats/ntfs/update_sequence.h"

namespace ntfs {

namespace {

using fs_formats::Field;

constexpr uint32_t kRestart = 0x52545352;  // "RSTR"
constexpr uint32_t kChecked = 0x444b4843;  // "CHKD": a disk check was here; nothing is to be done
constexpr uint32_t kRecords = 0x44524352;  // "RCRD": pages behind those that are searched for

constexpr Field<uint32_t> kMagic{0x00};
constexpr Field<uint32_t> kSystemPageSize{0x10};
constexpr Field<uint32_t> kLogPageSize{0x14};
constexpr Field<uint16_t> kAreaOffset{0x18};
constexpr Field<uint16_t> kMinorVersion{0x1a};
constexpr Field<uint16_t> kMajorVersion{0x1c};
constexpr uint32_t kFirstUpdateSequence = 30;

// Of the restart area.
constexpr Field<uint64_t> kCurrentLsn{0x00};
constexpr Field<uint16_t> kClientCount{0x08};
constexpr Field<uint16_t> kFirstFree{0x0a};
constexpr Field<uint16_t> kFirstInUse{0x0c};
constexpr Field<uint32_t> kSequenceBits{0x10};
constexpr Field<uint16_t> kAreaLength{0x14};
constexpr Field<uint16_t> kClientsOffset{0x16};
constexpr Field<uint64_t> kFileSize{0x18};
constexpr Field<uint16_t> kRecordHeaderLength{0x24};
constexpr Field<uint16_t> kPageDataOffset{0x26};
constexpr uint32_t kOldClientsOffset = 0x28;
constexpr uint32_t kAreaHeader = 0x28;

// Of a client.
constexpr Field<uint64_t> kOldestLsn{0x00};
constexpr Field<uint64_t> kRestartLsn{0x08};
constexpr Field<uint16_t> kPrevious{0x10};
constexpr Field<uint16_t> kNext{0x12};
constexpr Field<uint32_t> kNameLength{0x1c};
constexpr uint32_t kName = 0x20;
constexpr uint32_t kClientSize = 160;
constexpr uint16_t kNoClient = 0xffff;

constexpr uint32_t kSector = 512;
constexpr uint32_t kSectorEnd = kSector - 2;  // where the update sequence stands
constexpr uint32_t kLargestPage = 1 << 20;

struct RestartPage {
  uint64_t offset = 0;
  std::vector<uint8_t> bytes;

  uint8_t* area() { return bytes.data() + kAreaOffset.Get(bytes.data()); }
  uint8_t* client(uint16_t index);
};

bool IsNewStyle(const uint8_t* page) {
  return kMajorVersion.Get(page) == 1 && kMinorVersion.Get(page) > 0;
}

uint32_t ClientsOffset(const uint8_t* page) {
  return IsNewStyle(page) ? kClientsOffset.Get(page + kAreaOffset.Get(page)) : kOldClientsOffset;
}

uint8_t* RestartPage::client(uint16_t index) {
  return area() + ClientsOffset(bytes.data()) + index * kClientSize;
}

// `page` holds the page's first sector. Afterwards everything that it points to lies within it.
bool IsSoundHeader(const uint8_t* page, uint64_t offset) {
  const uint64_t size = kSystemPageSize.Get(page);
  const uint32_t log_page = kLogPageSize.Get(page);
  const uint64_t area = kAreaOffset.Get(page);
  if (size < kSector || size > kLargestPage || log_page < kSector || !std::has_single_bit(size) ||
      !std::has_single_bit(log_page) || (offset != 0 && offset != size) ||
      kMajorVersion.Get(page) > 1 ||
      update_sequence::kCount.Get(page) != size / update_sequence::kStride + 1 || area % 8 != 0 ||
      area + kAreaHeader > kSectorEnd ||
      area < update_sequence::kOffset.Get(page) + 2 * (size / update_sequence::kStride + 1)) {
    return false;
  }
  const uint8_t* bytes = page + area;
  const uint64_t clients = ClientsOffset(page);
  const uint64_t clients_end = clients + uint64_t{kClientSize} * kClientCount.Get(bytes);
  if (clients % 8 != 0 || area + clients > kSectorEnd || area + clients_end > size) return false;
  if (IsNewStyle(page) &&
      (area + kAreaLength.Get(bytes) > size || clients_end > kAreaLength.Get(bytes) ||
       kPageDataOffset.Get(bytes) % 8 != 0 || kRecordHeaderLength.Get(bytes) % 8 != 0)) {
    return false;
  }
  for (const uint16_t first : {kFirstFree.Get(bytes), kFirstInUse.Get(bytes)}) {
    if (first != kNoClient && first >= kClientCount.Get(bytes)) return false;
  }
  return kSequenceBits.Get(bytes) == 67u - std::bit_width(kFileSize.Get(bytes));
}

// Without one in use, nobody looks at the others.
bool AreSoundClients(RestartPage& page) {
  if (kFirstInUse.Get(page.area()) == kNoClient) return true;
  const uint16_t count = kClientCount.Get(page.area());
  for (const uint16_t first : {kFirstFree.Get(page.area()), kFirstInUse.Get(page.area())}) {
    uint16_t visited = 0;
    for (uint16_t index = first; index != kNoClient; index = kNext.Get(page.client(index))) {
      if (visited == count || index >= count) return false;
      if (visited++ == 0 && kPrevious.Get(page.client(index)) != kNoClient) return false;
    }
  }
  return true;
}

// Whether the area lies where a page that was not written whole is still right.
bool EndsInFirstSector(RestartPage& page) {
  return kAreaOffset.Get(page.bytes.data()) + kAreaLength.Get(page.area()) <= kSectorEnd;
}

// The first one at or behind `offset`; "CHKD" pages count.
std::optional<RestartPage> FindRestartPage(Stream& log, uint64_t offset) {
  const uint64_t size = std::min<uint64_t>(log.GetSize(), 2 * kLargestPage);
  for (; offset < size; offset = offset == 0 ? kSector : 2 * offset) {
    RestartPage page{offset, std::vector<uint8_t>(kSector)};
    if (log.Read(page.bytes.data(), offset, kSector) < kSector) continue;
    const uint32_t magic = kMagic.Get(page.bytes.data());
    if (magic == kRecords) break;
    if (magic == kChecked) return page;
    if (magic != kRestart || !IsSoundHeader(page.bytes.data(), offset)) continue;

    page.bytes = std::vector<uint8_t>(kSystemPageSize.Get(page.bytes.data()));
    if (log.Read(page.bytes.data(), offset, page.bytes.size()) < page.bytes.size()) continue;
    const bool whole = RemoveUpdateSequence(page.bytes, kFirstUpdateSequence);
    if ((whole || EndsInFirstSector(page)) && AreSoundClients(page)) return page;
  }
  return std::nullopt;
}

// True when a client had something to do.
bool ResetClients(RestartPage& page) {
  static constexpr char16_t kNtfs[] = u"NTFS";
  static constexpr uint32_t kNtfsLength = 8;
  bool changed = false;
  for (uint16_t index = kFirstInUse.Get(page.area()); index != kNoClient;
       index = kNext.Get(page.client(index))) {
    uint8_t* client = page.client(index);
    if (kNameLength.Get(client) != kNtfsLength ||
        std::memcmp(client + kName, kNtfs, kNtfsLength) != 0) {
      continue;
    }
    const uint64_t oldest = kOldestLsn.Get(client), restart = kRestartLsn.Get(client);
    if (oldest == 0 && restart == 0) continue;
    if (const uint64_t lsn = std::min(oldest, restart)) kCurrentLsn.Set(page.area(), lsn);
    kOldestLsn.Set(client, 0);
    kRestartLsn.Set(client, 0);
    changed = true;
  }
  return changed;
}

}  // namespace

bool ResetLogFile(Stream& log) {
  bool changed = false;
  uint64_t offset = 0;
  for (int copy = 0; copy < 2; ++copy) {
    std::optional<RestartPage> page = FindRestartPage(log, offset);
    if (!page) break;
    if (kMagic.Get(page->bytes.data()) == kRestart && ResetClients(*page)) {
      AddUpdateSequence(page->bytes);
      log.WriteAll(page->bytes.data(), page->offset, page->bytes.size());
      changed = true;
    }
    if (page->offset != 0) return changed;
    offset = page->bytes.size();
  }
  uint8_t magic[4] = {};
  log.Read(magic, 0, sizeof(magic));
  if (offset == 0 && kMagic.Get(magic) == kRestart) {
    Fail(Here(), file_errors::kReadOnly);
  }
  return changed;
}

}  // namespace ntfs
