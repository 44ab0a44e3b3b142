/*
 * Chooses by a flag of the inode which of the two processors finds and changes the blocks of a
 * file.
 */
#include "fs_drivers/ext/location.h"

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/ext/extents_location.h"
#include "fs_drivers/ext/inode.h"
#include "fs_drivers/ext/legacy_location.h"
#include "fs_drivers/failure.h"

namespace extfs {

std::unique_ptr<InodeLocationProcessor> MakeLocationProcessor(ExtfsInode& inode) {
  if ((inode.Get(ext::inode::kFlags) & ext::inode::kHasExtents) == 0) {
    return std::make_unique<LegacyLocationProcessor>(inode);
  }
  // Extents in an inode contradict a superblock without that feature: "file corrupted".
  RequireSound(inode.driver().superblock().Has(ext::kExtents), Here());
  return std::make_unique<ExtentsLocationProcessor>(inode);
}

}  // namespace extfs
