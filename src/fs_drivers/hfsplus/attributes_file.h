// Extended attributes of files and folders.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "fs_drivers/hfsplus/btree.h"

namespace hfsplus {

class HFSPlusMetadata;

class AttributesFile {
 public:
  // Either a value, or a fork that holds it.
  struct Attribute {
    std::u16string name;
    std::vector<uint8_t> value;
    ExtentsDescriptorArray extents;
    uint64_t fork_size = 0;
    bool has_fork = false;
  };

  AttributesFile(HFSPlusMetadata& metadata, SpecialFile& file)
      : metadata_(metadata), tree_(file, attributes_key::kOrder) {}

  // In the order of their names.
  std::vector<Attribute> ListAttributes(uint32_t file_id);

  // With the blocks that they use.
  void RemoveAllAttributes(uint32_t file_id);

  // Calls `visit` with every group of extents that stands in a record.
  void VisitGroups(const std::function<void(const uint8_t* group)>& visit);

  void Undo() { tree_.Undo(); }  // see BTree

 private:
  HFSPlusMetadata& metadata_;
  BTree tree_;
};

}  // namespace hfsplus
