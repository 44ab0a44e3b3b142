// A file as the volume holds it: its first record, the records that its other attributes had to
// move to, and the attribute list that then says where each is.
//
// Everything that changes a file stores it at once, and runs within NTFSDriver::Change(). A file
// without any name left is freed when its last user lets it go.
//
// How attributes find room, and the list that follows them, are in attribute_placement.cpp; what is
// different in the MFT's own file, in mft_placement.cpp.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "fs_drivers/ntfs/mft.h"
#include "fs_drivers/ntfs/stream.h"
#include "fs_formats/ntfs/attribute_list.h"
#include "fs_formats/ntfs/file_record.h"

namespace ntfs {

class NTFSDriver;

class BaseFileRecord {
 public:
  // `bytes`: of a record that was just allocated.
  BaseFileRecord(NTFSDriver& driver, uint64_t number, std::vector<uint8_t> bytes = {});
  ~BaseFileRecord();
  BaseFileRecord(const BaseFileRecord&) = delete;
  BaseFileRecord& operator=(const BaseFileRecord&) = delete;

  uint64_t number() const { return number_; }
  uint64_t reference();
  FileRecord header();  // the first record
  bool is_directory() { return header().is_directory(); }

  // Null when the file has no such attribute. Names are matched exactly.
  Stream* Open(AttributeType type, std::u16string_view name = {});
  Stream& Require(AttributeType type, std::u16string_view name = {});  // throws "file corrupted"
  // A new attribute with an empty value, or the smallest one that its type may have.
  Stream& Create(AttributeType type, std::u16string_view name = {});
  Stream& OpenOrCreate(AttributeType type, std::u16string_view name = {});
  // With the clusters of its value.
  void Remove(AttributeType type, std::u16string_view name = {});
  // The types and names of all attributes, in their order, and the names of those of one type.
  std::vector<std::pair<AttributeType, std::u16string>> Attributes();
  std::vector<std::u16string> NamesOf(AttributeType type);

  // Reads the values of all attributes but the main data, and drops them.
  void ReadStreams();

  // The file's names, each the value of an attribute, which is the key of an entry in its folder,
  // too. The number of links follows.
  using FileName = std::vector<uint8_t>;
  std::vector<FileName> FileNames();
  bool HasFileName(std::span<const uint8_t> value);
  void AddFileName(std::span<const uint8_t> value);
  void RemoveFileName(std::span<const uint8_t> value);
  // Both of the same length.
  void ReplaceFileName(std::span<const uint8_t> value, std::span<const uint8_t> by);
  uint16_t LinkCount();

  // Says in the record that the file has an index of names, or another one.
  void MarkIndexed(uint16_t flag);

  // Puts empty data in place of everything but a file's standard information, names and security.
  // Within a change.
  void ReplaceContents();

  // Gives everything back that the file consists of. Within a change, and only without names. Of a
  // damaged file, what cannot be found stays in use.
  void Free();

  // --- For streams, and for the arrangement of attributes ---

  // An attribute record in the file record that holds it; valid until the file is changed.
  struct Place {
    uint64_t record;
    Attribute attribute;
  };
  std::optional<Place> Find(AttributeType type, std::u16string_view name, uint64_t first_vcn = 0);
  // Where the pieces of an attribute begin.
  std::vector<uint64_t> PiecesOf(AttributeType type, std::u16string_view name);
  void Store(uint64_t record);  // after its bytes were changed

  // The file's records as they are after all of `steps`, each stored once: new ones before the
  // first record, whose list names them, and then those that gave attributes away.
  template <typename Steps>
  void Together(Steps steps) {
    ++together_;
    try {
      steps();
    } catch (...) {
      if (--together_ == 0) unsaved_ = {};
      throw;
    }
    if (--together_ == 0) StoreAll();
  }
  // To be called there when the records lead to blocks that were just written.
  void WaitForBlocks() { unsaved_.wait_for_blocks = true; }

  // The longest attribute record that a file record can hold.
  uint32_t LargestAttribute() const;
  // Gives an attribute another length. False when room had to be made for it, by which everything
  // may have moved: look again.
  [[nodiscard]] bool Resize(const Place& place, uint32_t length);
  // Replaces an attribute record, likewise.
  [[nodiscard]] bool Replace(const Place& place, std::span<const uint8_t> attribute);
  bool HasRoomFor(const Place& place, uint32_t more) const;
  // Whether it takes so much of a record that it rather leaves than others.
  bool IsLarge(Attribute attribute) const;
  // Moves the value into clusters. Its record does not grow by that, or room was made: look again.
  void MakeNonResident(const Place& place);
  void AddPiece(std::span<const uint8_t> attribute);  // in a record of its own
  void RemovePiece(AttributeType type, std::u16string_view name, uint64_t first_vcn);

  // Of the MFT: whether some of its attributes are in this record.
  bool Holds(uint64_t record);
  // Leaves only so much of its data in the first record as has to be there, unless that has room
  // for `needed` bytes.
  void ShortenMftData(uint32_t needed);
  // Puts a piece of its data, now longer, into another record. False when there is none.
  [[nodiscard]] bool MoveMftData(std::span<const uint8_t> piece);

 private:
  bool IsMft() const { return number_ == system_record::kMft; }
  FileRecord Record(uint64_t number);
  void Refresh();
  void StoreAll();
  void LoadList();
  void LoadAll();
  void DropUnlisted(uint64_t record);
  Place Resolve(const AttributeListEntry& entry);
  // Of all attributes, or those of one type, without the list itself.
  std::vector<Place> Places(std::optional<AttributeType> type = std::nullopt);

  void Insert(std::span<const uint8_t> attribute);
  void RemoveAt(const Place& place);
  void TakeOut(const Place& place);
  void MakeRoom(uint64_t record, uint32_t needed);
  void MoveOut(const Place& place);
  void Split(uint64_t record, uint32_t needed);
  void NewExtension(const std::vector<std::vector<uint8_t>>& attributes);
  void AddExtension(Mft::New fresh, const std::vector<std::vector<uint8_t>>& attributes);
  void MakeRoomInMft(uint64_t record);
  std::optional<Mft::New> AllocateBefore(uint64_t vcn);
  Mft::New AllocateForMft(Attribute attribute);
  void Arranged();
  void StoreList(std::span<const uint8_t> value);
  // The record of an attribute whose value now lies in new clusters; null when there are too few.
  std::optional<std::vector<uint8_t>> PutIntoClusters(AttributeType type, std::u16string_view name,
                                                      std::span<const uint8_t> value);
  void FreeClustersOf(Attribute attribute);
  std::vector<AttributeListEntry> MakeList();
  void SetLinkCount(uint16_t count);
  void LeaveTables();
  std::optional<Place> FindFileName(std::span<const uint8_t> value);

  NTFSDriver& driver_;
  const uint64_t number_;
  std::map<uint64_t, std::vector<uint8_t>> records_;  // by number
  std::optional<std::vector<AttributeListEntry>> list_;
  bool list_known_ = false;
  bool saving_list_ = false;
  bool list_moved_on_ = false;  // while it was being saved
  uint64_t undone_;

  // What Together() still has to store.
  struct Unsaved {
    std::set<uint64_t> changed;
    std::vector<uint64_t> added;
    std::vector<uint64_t> emptied;
    bool wait_for_blocks = false;
  };
  Unsaved unsaved_;
  uint32_t together_ = 0;  // calls that are under way

  std::map<std::pair<AttributeType, std::u16string>, std::unique_ptr<Stream>> streams_;
};

}  // namespace ntfs
