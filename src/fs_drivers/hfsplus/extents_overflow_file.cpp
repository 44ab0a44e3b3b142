/*
 * Keeps the groups of extents that follow a fork's first eight, one tree record for each, under
 * the file's id, the kind of fork and the fork block where the group starts. Load follows these
 * keys from group to group to complete a list; Map goes straight to the one group that holds a
 * block. Store compares an old list with a new one and changes only the records that differ. Group
 * 0 stands in the file's own record, so Store leaves it out.
 */
#include "fs_drivers/hfsplus/extents_overflow_file.h"

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/metadata.h"

namespace hfsplus {

// The number of blocks known so far is the key of the next group. When the first eight extents
// cover 100 blocks, the next record is sought at 100; if it adds 40, the one after it at 140.
void ExtentsOverflowFile::Load(uint32_t file_id, extents_key::ForkType type, uint32_t total,
                               ExtentsDescriptorArray& extents) {
  while (extents.total() < total) {
    const auto group = tree_.Find(extents_key::Make(file_id, type, extents.total()));
    // A device may have died after this was gone, and before the file's own record told so.
    if (!group && metadata_.was_left_in_change()) return;
    const uint32_t before = extents.total();
    // A group that adds no blocks would give the same key again, and the loop would not end.
    RequireSound(group && group->size() >= ExtentsDescriptorArray::kGroupBytes &&
                     extents.AppendGroup(group->data(), metadata_.total_blocks()) &&
                     extents.total() > before,
                 Here());
  }
  // A device may have died before the file's own record told of its last blocks.
  extents.Truncate(total);
}

// A damaged tree cannot prove that a record is missing, so damage counts as yes. Other errors go
// on to the caller.
bool ExtentsOverflowFile::MayGoOn(uint32_t file_id, extents_key::ForkType type, uint32_t block) {
  try {
    return tree_.Find(extents_key::Make(file_id, type, block)).has_value();
  } catch (const Common::Error& error) {
    if (!IsDamage(error)) throw;
    return true;
  }
}

Extent ExtentsOverflowFile::Map(uint32_t file_id, extents_key::ForkType type, uint32_t total,
                                uint32_t block) {
  const BTree::Cursor record = tree_.SeekBack(extents_key::Make(file_id, type, block));
  RequireSound(!record.AtEnd() && record.data().size() >= ExtentsDescriptorArray::kGroupBytes,
               Here());
  // The record found may belong to another file or fork, so the key is made anew from its start
  // and compared as a whole.
  const uint32_t start = extents_key::kStartBlock.Get(&record.key()[0]);
  RequireSound(tree_.AreEqual(record.key(), extents_key::Make(file_id, type, start)), Here());
  ExtentsDescriptorArray group;
  RequireSound(group.AppendGroup(&record.data()[0], metadata_.total_blocks()), Here());
  const uint64_t end = uint64_t{start} + group.total();
  // A group that ends before the fork does must have a successor, otherwise it is not to be
  // believed either. The sum has 64 bits so that it cannot wrap.
  RequireSound(end >= total || MayGoOn(file_id, type, static_cast<uint32_t>(end)), Here());
  const std::optional<Extent> run = group.Map(block - start);
  RequireSound(run.has_value(), Here());
  return *run;
}

void ExtentsOverflowFile::Store(uint32_t file_id, extents_key::ForkType type,
                                const ExtentsDescriptorArray& before,
                                const ExtentsDescriptorArray& now) {
  const auto key = [&](const ExtentsDescriptorArray& extents, size_t group) {
    return extents_key::Make(file_id, type, extents.GroupStart(group));
  };
  // The start block is part of the key, so a group keeps its record only if its start is the same
  // in both lists.
  const auto both_have = [&](size_t group) {
    return group < before.GroupCount() && group < now.GroupCount() &&
           before.GroupStart(group) == now.GroupStart(group);
  };
  // Removal comes first because a key can pass from one group to another. With starts 0, 100, 140
  // before and 0, 140 now, the old record at 140 must go before the new one is inserted there.
  for (size_t group = 1; group < before.GroupCount(); ++group) {
    if (!both_have(group)) tree_.Remove(key(before, group));
  }
  for (size_t group = 1; group < now.GroupCount(); ++group) {
    if (!both_have(group)) {
      tree_.Insert(key(now, group), now.Group(group));
    } else if (before.Group(group) != now.Group(group)) {
      tree_.Replace(key(now, group), now.Group(group));
    }
  }
}

void ExtentsOverflowFile::VisitGroups(const std::function<void(const uint8_t* group)>& visit) {
  for (auto record = tree_.Seek(extents_key::Make(0, extents_key::ForkType::kData, 0));
       !record.AtEnd(); record.Next()) {
    RequireSound(record.data().size() >= ExtentsDescriptorArray::kGroupBytes, Here());
    visit(&record.data()[0]);
  }
}

}  // namespace hfsplus
