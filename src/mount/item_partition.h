// The partition that an item of the host names.
#pragma once

#include <memory>

#include "image_engine/image_interfaces.h"

namespace Kernel::Zar::Mount {

// As a disk. An image mounter makes a writable copy of the partition for that.
std::unique_ptr<VirtualPartitionImage> OpenItemPartition(BackupImageReaderBase& image,
                                                         uint32_t item_value);

}  // namespace Kernel::Zar::Mount
