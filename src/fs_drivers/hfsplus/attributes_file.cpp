/*
 * Reads and removes attributes from a B-tree whose keys hold a file id, a name and a start block.
 * An attribute is one record with its value, or a fork record followed by records with further
 * extents. ListAttributes puts these together and refuses what does not fit; RemoveAllAttributes
 * relies on it to find the blocks to free. VisitGroups looks at single records and does not check
 * how they belong together.
 */
#include "fs_drivers/hfsplus/attributes_file.h"

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/metadata.h"

namespace hfsplus {

namespace {

// What a record holds: the value itself, the fork with the value, or further extents of that fork.
constexpr uint32_t kInlineData = 0x10, kForkData = 0x20, kExtents = 0x30;

constexpr Field<uint32_t> kRecordType{0};
constexpr Field<uint32_t> kInlineSize{12};
constexpr size_t kInlineValue = 16;
constexpr size_t kFork = 8;          // of a record with a fork
constexpr size_t kFurtherGroup = 8;  // of one with extents
constexpr size_t kLargestInlineValue = 32768;

}  // namespace

std::vector<AttributesFile::Attribute> AttributesFile::ListAttributes(uint32_t file_id) {
  std::vector<Attribute> attributes;
  uint32_t blocks = 0;  // that the last attribute's fork should have
  // Runs before a new attribute begins and once at the end, since only then is it clear that no
  // further extents follow.
  const auto check_complete = [&] {
    RequireSound(attributes.empty() || attributes.back().extents.total() == blocks, Here());
  };
  for (auto record = tree_.Seek(attributes_key::Make(file_id, u"", 0));
       !record.AtEnd() && attributes_key::kFileId.Get(&record.key()[0]) == file_id; record.Next()) {
    const BTree::Data data = record.data();
    RequireSound(data.size() >= kInlineValue, Here());
    const uint32_t type = kRecordType.Get(&data[0]);
    std::u16string name = attributes_key::Name(record.key()).Text();

    if (type == kExtents) {
      // Further extents must continue the attribute just read: if its fork record covers 60 of 100
      // blocks, this one has to start at block 60.
      RequireSound(
          !attributes.empty() && attributes.back().name == name &&
              attributes_key::kStartBlock.Get(&record.key()[0]) ==
                  attributes.back().extents.total() &&
              data.size() >= kFurtherGroup + ExtentsDescriptorArray::kGroupBytes &&
              attributes.back().extents.AppendGroup(&data[kFurtherGroup], metadata_.total_blocks()),
          Here());
      continue;
    }
    check_complete();
    // Stays 0 for a value within the record, so extents that wrongly follow it fail the check.
    blocks = 0;
    Attribute& attribute = attributes.emplace_back();
    attribute.name = std::move(name);
    if (type == kInlineData) {
      const uint32_t size = kInlineSize.Get(&data[0]);
      // The subtraction cannot wrap, because the record was found to have at least kInlineValue
      // bytes.
      RequireSound(size <= kLargestInlineValue && size <= data.size() - kInlineValue, Here());
      const auto value = data.subspan(kInlineValue, size);
      attribute.value.assign(value.begin(), value.end());
    } else {
      RequireSound(type == kForkData && data.size() >= kFork + fork::kSize &&
                       attribute.extents.AppendGroup(&data[kFork + fork::kExtents],
                                                     metadata_.total_blocks()),
                   Here());
      attribute.has_fork = true;
      attribute.fork_size = fork::kLogicalSize.Get(&data[kFork]);
      blocks = fork::kTotalBlocks.Get(&data[kFork]);
      // With 4096-byte blocks, a fork of 3 blocks can hold at most 12288 bytes.
      RequireSound(attribute.fork_size <= uint64_t{blocks} * metadata_.block_size(), Here());
    }
  }
  check_complete();
  return attributes;
}

void AttributesFile::RemoveAllAttributes(uint32_t file_id) {
  // The whole list is read before the first block is freed, so damage found in it throws while
  // nothing has changed.
  for (const Attribute& attribute : ListAttributes(file_id)) {
    metadata_.allocation().Free(attribute.extents.extents());
  }
  const Key first = attributes_key::Make(file_id, u"", 0);
  for (;;) {
    // Searched anew each time, because a removal may rewrite or free the leaf. The cursor holds
    // its node, which keeps the key valid during Remove().
    const auto record = tree_.Seek(first);
    if (record.AtEnd() || attributes_key::kFileId.Get(&record.key()[0]) != file_id) return;
    tree_.Remove(record.key());
  }
}

void AttributesFile::VisitGroups(const std::function<void(const uint8_t* group)>& visit) {
  for (auto record = tree_.Seek(attributes_key::Make(0, u"", 0)); !record.AtEnd(); record.Next()) {
    const BTree::Data data = record.data();
    RequireSound(data.size() >= kInlineValue, Here());
    const uint32_t type = kRecordType.Get(&data[0]);
    if (type == kInlineData) continue;
    // An unknown type gets an offset here, too, but the check that follows refuses it.
    const size_t group = type == kForkData ? kFork + fork::kExtents : kFurtherGroup;
    RequireSound((type == kForkData || type == kExtents) &&
                     data.size() >= group + ExtentsDescriptorArray::kGroupBytes,
                 Here());
    // Points into the node that the cursor holds, so it is good only during the call.
    visit(&data[group]);
  }
}

}  // namespace hfsplus
