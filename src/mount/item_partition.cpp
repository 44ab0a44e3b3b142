#include "mount/item_partition.h"

#include "mount/mount_errors.h"

namespace Kernel::Zar::Mount {

std::unique_ptr<VirtualPartitionImage> OpenItemPartition(BackupImageReaderBase& image,
                                                         uint32_t item_value) {
  if (image.GetItemCount() == 0 && image.IsEncrypted()) {
    throw Common::Error(Here(), kInvalidPartition.code, u"The archive needs its key",
                        {{"PartitionId", uint64_t{item_value}}});
  }
  if (image.GetItemKind(item_value) != resizer::ImageItemKind::kPartition) {
    throw Common::Error(Here(), kInvalidPartition.code,
                        u"The archive has no partition of that index",
                        {{"PartitionId", uint64_t{item_value}}});
  }
  std::unique_ptr<VirtualPartitionImage> partition;
  ThrowIfFailed(Here(), image.OpenPartitionDisk(item_value, partition));
  return partition;
}

}  // namespace Kernel::Zar::Mount
