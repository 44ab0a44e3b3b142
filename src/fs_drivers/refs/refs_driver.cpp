/*
 * Opens a ReFS volume for reading by following a chain of checked structures. The boot sector
 * gives the page count, a superblock near the end of the volume lists the checkpoints, and the
 * newest sound checkpoint leads to the object table. OpenTable finds the other tables through that
 * one, including the volume information with the label and the upper-case table. Pages of tables
 * are accepted only when checksum, page number and owner agree with the reference that led to
 * them.
 */
#include "fs_drivers/refs/refs_driver.h"

#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/refs/checksums.h"
#include "fs_drivers/refs/refs_directory.h"
#include "kernel/bytes.h"

namespace {

// This table is not looked up in itself: its root page comes from the checkpoint.
constexpr TableId kObjectTable{0, 2};
constexpr TableId kVolumeInformation{0, 0x500};

// Superblocks and checkpoints carry a reference to themselves, made when it was still zeros.
// `place` is where the page says how far from its start that is, and how long.
bool RefersToItself(ByteSpan page, uint64_t number, uint32_t place, uint32_t least) {
  // The offset comes from the page, so it is checked against both ends before use; `least` keeps
  // the reference behind the fixed fields.
  const auto offset = LoadLe<uint32_t>(&page[place]);
  if (LoadLe<uint64_t>(page.data()) != number ||
      LoadLe<uint32_t>(&page[place + 4]) != kPageReferenceSize || offset < least ||
      offset > page.size() - kPageReferenceSize) {
    return false;
  }
  // The checksum was made with the reference zeroed, so that state is restored in a copy, leaving
  // the cached page as it was.
  std::vector<uint8_t> copy(page.begin(), page.end());
  std::fill_n(&copy[offset], kPageReferenceSize, uint8_t{0});
  try {
    const PageReference itself = ReadPageReference(page.subspan(offset, kPageReferenceSize));
    return itself.page == number && itself.checksum == TableChecksum64(copy);
  } catch (const Common::Error&) {
    return false;
  }
}

// An odd last byte is dropped: 5 bytes give 2 characters.
std::u16string TextFrom(ByteSpan bytes) {
  std::u16string text(bytes.size() / 2, u'\0');
  std::memcpy(text.data(), bytes.data(), text.size() * 2);
  return text;
}

}  // namespace

PageReference ReadPageReference(ByteSpan bytes) {
  // The length is tested first, since the other conditions read up to byte 15 and the result up to
  // byte 23.
  RequireSound(bytes.size() >= kPageReferenceSize && LoadLe<uint32_t>(&bytes[8]) == 0x08020000 &&
                   LoadLe<uint32_t>(&bytes[12]) == 8,
               Here());
  return {LoadLe<uint64_t>(&bytes[0]), LoadLe<uint64_t>(&bytes[16])};
}

// The 16 extra bytes of a block keep a page's checksum and whether it was worked out.
ReFSDriver::ReFSDriver(const DriverVolume& volume) : FileSystemDriverWindows(volume, 16) {
  // Nothing here is numbered as a filter needs it.
  RequireSound(volume.filter.bit_count == 0, Here());
  // The order matters: page_count_ from the boot sector bounds the search for checkpoints, and
  // objects_ must exist before OpenTable can find the volume information.
  ReadBootSector(volume.boot_sector);
  const PageReference root = FindObjectTable();
  objects_ =
      std::make_unique<ReFSTreeCursor>(*this, kObjectTable, LoadTablePage(kObjectTable, root));
  ReadVolumeInformation();
}

void ReFSDriver::ReadBootSector(ByteSpan sector) {
  constexpr uint32_t kClusterSize = 65536;
  constexpr uint64_t kMegabyte = 1 << 20;
  const uint32_t sector_size = SectorSize();
  RequireSound(sector_size >= 512 && sector_size <= kReFSPageSize && sector.size() >= sector_size,
               Here());
  // The header's length is bounded before the checksum below uses it. That sum runs over bytes 3
  // to 21 and from 24 to the header's end, passing over its own field at 22.
  const auto header_size = LoadLe<uint16_t>(&sector[20]);
  RequireSound(std::memcmp(&sector[3], "ReFS\0\0\0\0", 8) == 0 &&
                   std::memcmp(&sector[16], "FSRS", 4) == 0 && header_size >= 88 &&
                   header_size <= sector_size,
               Here());
  // All but the checksum itself.
  const uint16_t checksum =
      ReFSChecksum16(sector.subspan(24, header_size - 24), ReFSChecksum16(sector.subspan(3, 19)));
  // With 512-byte sectors the volume must have at least 1048576 sectors, a multiple of 131072, and
  // 128 sectors to a cluster. The minimum also keeps page_count_ - 3 from wrapping below zero.
  const auto sectors = LoadLe<uint64_t>(&sector[24]);
  RequireSound(LoadLe<uint16_t>(&sector[22]) == checksum && sectors <= SectorCount() &&
                   sectors >= 512 * kMegabyte / sector_size &&
                   sectors % (64 * kMegabyte / sector_size) == 0 &&
                   LoadLe<uint32_t>(&sector[32]) == sector_size &&
                   LoadLe<uint32_t>(&sector[36]) == kClusterSize / sector_size && sector[40] == 1,
               Here());
  page_count_ = sectors / PageSectors();
  SetUnits(PageSectors());
}

// Gives an empty reference when the page cannot be read or does not prove itself, so that callers
// can try the next copy.
BlockRef ReFSDriver::FindSoundPage(uint64_t number, uint32_t place, uint32_t least) {
  try {
    BlockRef block = GetPage(number);
    if (RefersToItself(block.bytes(), number, place, least)) return block;
  } catch (const Common::Error&) {  // a sector that cannot be read
  }
  return {};
}

std::vector<uint64_t> ReFSDriver::FindCheckpoints() {
  // With 32768 pages these are 32765 and 32766. The second is asked only if the first is not
  // sound; a sound one with a bad list fails at once.
  for (const uint64_t number : {page_count_ - 3, page_count_ - 2}) {
    const BlockRef block = FindSoundPage(number, 88, 160);
    if (!block) continue;
    const ByteSpan page = block.bytes();
    // Dividing the room left by 8 bounds the count without a product that could overflow.
    const auto list = LoadLe<uint32_t>(&page[80]), count = LoadLe<uint32_t>(&page[84]);
    RequireSound(
        list >= 160 && list <= page.size() && count >= 2 && count <= (page.size() - list) / 8,
        Here());
    std::vector<uint64_t> checkpoints(count);
    std::memcpy(checkpoints.data(), &page[list], count * 8);
    RequireSound(std::ranges::all_of(checkpoints, [&](uint64_t p) { return ArePages(p, 1); }),
                 Here());
    return checkpoints;
  }
  Fail(Here(), file_errors::kFileCorrupted);
}

PageReference ReFSDriver::FindObjectTable() {
  BlockRef newest;
  uint64_t generation = 0;
  for (const uint64_t number : FindCheckpoints()) {
    BlockRef block = FindSoundPage(number, 56, 96);
    if (!block) continue;
    const auto its_generation = LoadLe<uint64_t>(&block.bytes()[64]);
    // The highest generation wins, and of equal ones the later in the list. Of generations 7,
    // unreadable and 9, the third is taken.
    if (!newest || its_generation >= generation) {
      generation = its_generation;
      newest = std::move(block);
    }
  }
  RequireSound(static_cast<bool>(newest), Here());
  const ByteSpan page = newest.bytes();
  const auto offset = LoadLe<uint32_t>(&page[92]);
  // Six references are expected, and the offset of the first leads to the object table.
  RequireSound(LoadLe<uint32_t>(&page[88]) == 6 && offset >= 96 &&
                   offset <= page.size() - kPageReferenceSize,
               Here());
  return ReadPageReference(page.subspan(offset, kPageReferenceSize));
}

void ReFSDriver::ReadVolumeInformation() {
  constexpr uint64_t kLabel = 0x510;
  ReFSTreeCursor information = OpenTable(kVolumeInformation);
  // A volume may lack a label, but not the upper-case table, whose absence throws.
  if (const auto label = information.Seek(QWordComparison(kLabel))) label_ = TextFrom(label->value);
  ReadUpperCaseTable(information);
}

void ReFSDriver::ReadUpperCaseTable(ReFSTreeCursor& information) {
  constexpr uint64_t kUpperCase = 0x530;
  constexpr uint32_t kPages = 8;
  const auto holder = information.Seek(QWordComparison(kUpperCase));
  RequireSound(holder.has_value(), Here());
  // The holder's value is a small tree of its own, whose first record must describe one region of
  // pages 0 to 7, in the key and again in the value.
  const auto place = ReFSTreeCursor(*this, kVolumeInformation, holder->Value()).Next();
  const auto is_first_region = [](ByteSpan bytes) {
    return LoadLe<uint64_t>(&bytes[0]) == 0 && LoadLe<uint64_t>(&bytes[8]) == kPages;
  };
  RequireSound(place && place->key.size() == 16 && is_first_region(place->key) &&
                   place->value.size() >= 32 + kPages * 8 && is_first_region(place->value) &&
                   LoadLe<uint32_t>(&place->value[24]) == 0x08020001 &&
                   LoadLe<uint32_t>(&place->value[28]) == kPages * 8,
               Here());
  // The value holds the first page at byte 16 and the checksums from byte 32 on, 8 bytes each:
  // that of page 3 is at byte 56.
  const auto first = LoadLe<uint64_t>(&place->value[16]);
  RequireSound(ArePages(first, kPages), Here());

  upper_case_.resize(0x10000);
  for (uint32_t i = 0; i < kPages; ++i) {
    const BlockRef page = GetPage(first + i, LoadLe<uint64_t>(&place->value[32 + i * 8]));
    std::memcpy(&upper_case_[i * kReFSPageSize / 2], page.bytes().data(), kReFSPageSize);
  }
}

bool ReFSDriver::ArePages(uint64_t first, uint64_t count) const {
  const uint64_t end = page_count_ - 3;  // superblocks follow
  // Subtracting avoids the overflow that first + count could have. With 32768 pages the end is
  // 32765, so from page 32760 on 5 pages fit and 6 do not. Page 0 is refused, as it holds the boot
  // sector.
  return first != 0 && first < end && count <= end - first;
}

BlockRef ReFSDriver::GetPage(uint64_t page, uint64_t checksum) {
  BlockRef block = GetPage(page);
  uint8_t* known = block.extra().data();
  // The sum is worked out once while the block keeps its extra bytes, which must start as zeros.
  // The comparison runs on each call, since another reference may expect another checksum.
  if (!known[0]) {
    StoreLe<uint64_t>(&known[8], TableChecksum64(block.bytes()));
    known[0] = 1;
  }
  RequireSound(LoadLe<uint64_t>(&known[8]) == checksum, Here());
  return block;
}

PageBytes ReFSDriver::LoadTablePage(TableId table, const PageReference& reference) {
  constexpr uint32_t kHeaderSize = 48;
  RequireSound(ArePages(reference.page, 1), Here());
  BlockRef block = GetPage(reference.page, reference.checksum);
  const ByteSpan page = block.bytes();
  const TableId owner{LoadLe<uint64_t>(&page[16]), LoadLe<uint64_t>(&page[24])};
  // A matching checksum does not suffice: the page must also name its own number and the table it
  // belongs to, or a reference could lead into a different table.
  RequireSound(LoadLe<uint64_t>(&page[0]) == reference.page && owner == table, Here());
  // The span was taken before the block is moved, and the block goes along with it to keep the
  // bytes in memory.
  return {std::move(block), page.subspan(kHeaderSize, kReFSPageSize - kHeaderSize)};
}

ReFSTreeCursor ReFSDriver::OpenTable(TableId table) {
  // The value of an object record is the reference to the root page of its table.
  const auto object = objects_->Seek(TreeIDComparison(table));
  if (!object) Fail(Here(), file_errors::kNotFound);
  return {*this, table, LoadTablePage(table, ReadPageReference(object->value))};
}

i_dir::space ReFSDriver::GetSpaceInfo() { return {page_count_ * kReFSPageSize, 0, 0}; }

int ReFSDriver::CompareText(std::u16string_view a, std::u16string_view b) const {
  // Finds the first place where the names differ after conversion to upper case. "ab" comes before
  // "ABC" because it ends first, and "abc" before "ABD" because C is less than D.
  const auto [in_a, in_b] = std::ranges::mismatch(
      a, b, {}, [&](char16_t c) { return ToUpper(c); }, [&](char16_t c) { return ToUpper(c); });
  if (in_a == a.end()) return in_b == b.end() ? 0 : -1;
  return in_b == b.end() ? 1 : ToUpper(*in_a) - ToUpper(*in_b);
}

int32_t ReFSDriver::CompareNames(const the_identifier& a, const the_identifier& b) {
  return CompareText(a.name(), b.name());
}

std::shared_ptr<FileSystemDriver::DirectoryObject> ReFSDriver::OpenObject(uint64_t id) {
  // Shared ownership is required here, because the directory hands itself to its iterators through
  // shared_from_this.
  return std::make_shared<ReFSDirectory>(*this, id);
}
