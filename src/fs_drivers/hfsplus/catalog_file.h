// The folders and files of a volume.
//
// Each has a record under its folder and name, and a thread record under its own id that leads
// there. A file with several names lies in a folder that users do not see; its names are hard
// links, small files that refer to it.
//
// Changes belong into HFSPlusMetadata::Change. Names are stored ones.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "fs_drivers/hfsplus/btree.h"
#include "fs_formats/hfsplus/catalog_record.h"

namespace hfsplus {

class HFSPlusMetadata;

// A record of a folder or a file, and where it stands.
struct CatalogEntry {
  uint32_t parent = 0;
  std::u16string name;
  std::vector<uint8_t> record;

  const uint8_t* data() const { return record.data(); }
  uint8_t* data() { return record.data(); }
  uint32_t id() const { return catalog_record::kId.Get(data()); }
  bool IsFolder() const { return hfsplus::IsFolder(data()); }
  bool IsHardLink() const { return IsHardLinkFile(data()); }
  // A file that only tells whose the journal's blocks are. It stays as it is.
  bool IsOfJournal() const { return IsJournalFileName(name, parent); }
};

class CatalogFile {
 public:
  CatalogFile(HFSPlusMetadata& metadata, SpecialFile& file);

  // Both throw "not found".
  CatalogEntry Get(uint32_t parent, std::u16string_view name);
  CatalogEntry GetById(uint32_t id);
  std::optional<CatalogEntry> Find(uint32_t parent, std::u16string_view name);

  // The file that a hard link stands for; any other entry stands for itself.
  CatalogEntry Resolve(CatalogEntry entry);
  // Here, a link stands for itself as well when its file is missing or cannot be read.
  CatalogEntry ResolveWherePossible(const CatalogEntry& entry);

  // The folder of the files with several names; 0 when there is none yet.
  uint32_t GetPrivateDataFolderID();

  // The entries of a folder in the order of their names. Throws "file corrupted" at the end when
  // damage keeps some of them from being found; a wrong count in the folder alone is none.
  class Children {
   public:
    Children(CatalogFile& catalog, uint32_t folder);  // before the first entry
    Children(CatalogFile& catalog, CatalogEntry at);

    bool Next();
    const CatalogEntry& entry() const { return entry_; }

   private:
    CatalogFile* catalog_;
    CatalogEntry entry_;
    std::optional<BTree::Cursor> cursor_;
    uint64_t generation_ = 0;        // of the tree that the cursor has seen
    std::optional<uint32_t> count_;  // of entries so far, while it can tell anything
  };

  // Stores a changed record.
  void Store(const CatalogEntry& entry);
  // Somebody changed something in the folder.
  void TouchFolder(uint32_t folder);

  CatalogEntry CreateFile(uint32_t parent, std::u16string_view name);
  CatalogEntry CreateFolder(uint32_t parent, std::u16string_view name);
  CatalogEntry CreateSymbolicLink(uint32_t parent, std::u16string_view name);
  // Another name for a file. It may become a hard link itself by this.
  void CreateHardLink(uint32_t parent, std::u16string_view name, const CatalogEntry& target);

  void Move(CatalogEntry entry, uint32_t parent, std::u16string_view name);
  // With everything that the entry uses. Folders are empty.
  void Delete(const CatalogEntry& entry);

  // Calls `visit` with every group of extents that stands in a record.
  void VisitGroups(const std::function<void(const uint8_t* group)>& visit);

  void Undo() { tree_.Undo(); }  // see BTree

 private:
  CatalogEntry ReadEntry(const BTree::Cursor& record) const;
  template <typename Accept>
  std::optional<CatalogEntry> Search(Accept accept);
  CatalogEntry Create(RecordType type, uint32_t parent, std::u16string_view name);
  void Insert(const CatalogEntry& entry);
  void Remove(const CatalogEntry& entry);
  void CountSubfolders(CatalogEntry& folder);
  void ChangeValence(const CatalogEntry& entry, int change);
  void ChangeFileCount(const CatalogEntry& entry, int change);
  void FreeContents(const CatalogEntry& file);
  void DropLink(const CatalogEntry& link);
  // A new link comes first in its content's chain, and a link leaves it. Both change the content,
  // which the caller stores. Nothing happens where other systems made no chain.
  void Chain(CatalogEntry& link, CatalogEntry& content);
  void Unchain(const CatalogEntry& link, CatalogEntry& content);
  void SetNeighbour(uint32_t link, Field<uint32_t> side, uint32_t neighbour);
  uint32_t AllocateCatalogNodeID();

  HFSPlusMetadata& metadata_;
  BTree tree_;
};

}  // namespace hfsplus
