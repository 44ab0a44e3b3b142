// Reads ReFS volumes of version 1. They are never changed.
//
// Metadata and files lie in pages of 16 KiB. A page's checksum stands where a reference leads to
// it, and is compared whenever the page comes from the device.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/refs/tables.h"

inline constexpr uint32_t kReFSPageSize = 16384;
inline constexpr uint32_t kPageReferenceSize = 24;

// From one page of metadata to another.
struct PageReference {
  uint64_t page = 0;
  uint64_t checksum = 0;
};

// Throws "file corrupted" when there is none. Whether the page exists is not looked at.
PageReference ReadPageReference(ByteSpan bytes);

class ReFSDriver final : public FileSystemDriverWindows {
 public:
  explicit ReFSDriver(const DriverVolume& volume);
  ~ReFSDriver() override { Close(); }

  i_dir::space GetSpaceInfo() override;
  std::u16string GetVolumeLabel() override { return label_; }
  std::string_view GetName() const override { return "ReFS"; }
  uint64_t GetRootId() override { return 0; }
  int32_t CompareNames(const the_identifier& a, const the_identifier& b) override;

  class ReFSDirectory;
  class ReFSIterator;
  class ReFSFile;

  // --- For tables, directories and files ---

  uint32_t PageSectors() const { return kReFSPageSize / SectorSize(); }
  // Whether these pages exist and may belong to a table or a file.
  bool ArePages(uint64_t first, uint64_t count) const;
  BlockRef GetPage(uint64_t page) { return GetBlock(page * PageSectors(), PageSectors()); }
  // Throws "file corrupted" when the checksum differs.
  BlockRef GetPage(uint64_t page, uint64_t checksum);

  // A page of a table, checked, without its header.
  PageBytes LoadTablePage(TableId table, const PageReference& reference);
  ReFSTreeCursor OpenTable(TableId table);  // throws "not found"

  char16_t ToUpper(char16_t c) const { return upper_case_[c]; }
  // The order of names; the second one stands on the volume.
  int CompareText(std::u16string_view a, std::u16string_view b) const;

 private:
  std::shared_ptr<DirectoryObject> OpenObject(uint64_t id) override;

  // A page that refers to itself, see there; none when it is damaged. There are others like it.
  BlockRef FindSoundPage(uint64_t number, uint32_t place, uint32_t least);

  // Each of these throws "file corrupted" when it finds nothing sound.
  void ReadBootSector(ByteSpan sector);
  std::vector<uint64_t> FindCheckpoints();  // their pages
  PageReference FindObjectTable();
  void ReadVolumeInformation();
  void ReadUpperCaseTable(ReFSTreeCursor& information);

  uint64_t page_count_ = 0;
  std::unique_ptr<ReFSTreeCursor> objects_;  // the table of all tables
  std::u16string label_;
  std::vector<char16_t> upper_case_;  // for each character
};
